// What the files of the fixed pipeline's vertex program share.
//
// An operand of VMGI_FILE_NULL is empty: the vertex has no such element, or the value hasn't been
// computed. A value that several steps read is computed when the first one asks, and then kept.
#pragma once

#include <array>
#include <initializer_list>

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/vmgiEmit.h"

struct StateFFPVertexContext {
    VMGIProgram* program;
    const StateFFPVertexKey* key;

    // Elements of the vertex.
    VMGIEmitOperand positionTIn;  // in the window, with the reciprocal of w
    VMGIEmitOperand positionIn;
    VMGIEmitOperand normalIn;
    std::array<VMGIEmitOperand, 2> colorIn;
    VMGIEmitOperand blendWeightIn;
    VMGIEmitOperand fogIn;
    VMGIEmitOperand pointSizeIn;
    std::array<VMGIEmitOperand, STATEFFP_TEXTURE_STAGES> texCoordIn;
    std::array<uint32_t, STATEFFP_TEXTURE_STAGES> texCoordComponents;

    // Temporaries.
    VMGIEmitOperand eyePosition;
    VMGIEmitOperand clipPosition;
    VMGIEmitOperand eyeNormal;
    VMGIEmitOperand viewVector;  // towards the eye; in w the reciprocal distance
    VMGIEmitOperand reflectionVector;
    VMGIEmitOperand sphereMapCoord;

    // Sums over all lights, in xyz.
    VMGIEmitOperand ambientSum;
    VMGIEmitOperand diffuseSum;
    VMGIEmitOperand specularSum;
};

inline bool StateFFPVertexIsSet(const VMGIEmitOperand& operand) {
    return operand.file != VMGI_FILE_NULL;
}
inline VMGIEmitOperand StateFFPVertexReplicate(const VMGIEmitOperand& operand, unsigned c) {
    return VMGI_Swizzled(operand, VMGI_Swizzle(c, c, c, c));
}
inline void StateFFPVertexEmit(StateFFPVertexContext* context, VMGIOpcode opcode,
                               const VMGIEmitOperand& dst,
                               std::initializer_list<VMGIEmitOperand> src) {
    VMGIEmit_Instruction(context->program, opcode, {dst}, src);
}
inline VMGIEmitOperand StateFFPVertexLiteral(StateFFPVertexContext* context, float value) {
    return VMGIEmit_ImmFloat(context->program, {value});
}
// Frees the temporary, if there is one, and empties the slot.
void StateFFPVertexReleaseSlot(StateFFPVertexContext* context, VMGIEmitOperand* slot);

enum class StateFFPSpace { Eye, Clip };
VMGIEmitOperand StateFFPVertexPosition(StateFFPVertexContext* context, StateFFPSpace space);
// Vectors in eye space. Without a normal it is (0, 0, 1).
VMGIEmitOperand StateFFPVertexEyeNormal(StateFFPVertexContext* context);
VMGIEmitOperand StateFFPVertexViewVector(StateFFPVertexContext* context);
VMGIEmitOperand StateFFPVertexReflection(StateFFPVertexContext* context);

// Adds a light to the sums. The ordinal is its number among all lights.
void StateFFPVertexLight(StateFFPVertexContext* context, uint32_t type, uint32_t ordinal);

// Writes the coordinates of all texture stages that the pixel program reads.
void StateFFPVertexTexCoords(StateFFPVertexContext* context);
