// Texture coordinates of the fixed pipeline: from the vertex or generated, then transformed.
#include <algorithm>

#include "mks/lib/stateFFP/stateFFPVertexInt.h"

namespace {

// Only the first `components` components of `value` hold coordinates. Transform treats whatever
// follows them as a single 1, so the count decides which matrix row is added as the translation.
struct Coordinates {
    VMGIEmitOperand value;
    uint32_t components;
};

// (R + (0, 0, -1)) / length * 0.5 + 0.5
VMGIEmitOperand SphereMap(StateFFPVertexContext* context) {
    // The result is cached in the context, so several stages with sphere mapping share one
    // register. It isn't freed here, because later stages may still read it.
    VMGIEmitOperand* coord = &context->sphereMapCoord;
    if (!StateFFPVertexIsSet(*coord)) {
        const VMGIEmitOperand reflection = StateFFPVertexReflection(context);
        *coord = VMGIEmit_AllocTemp(context->program);
        const VMGIEmitOperand xyz = VMGI_Masked(*coord, VMGI_MASK_XYZ);
        const VMGIEmitOperand w = VMGI_Masked(*coord, VMGI_MASK_W);
        // It reads w of the register being built, so its value changes with each write: the
        // squared length after DP3, the reciprocal of the length after RSQ. The MUL that follows
        // therefore normalizes.
        const VMGIEmitOperand length = StateFFPVertexReplicate(*coord, 3);
        const VMGIEmitOperand half = StateFFPVertexLiteral(context, 0.5f);
        StateFFPVertexEmit(
            context, VMGI_OP_ADD, xyz,
            {reflection, VMGIEmit_ImmFloat(context->program, {0.0f, 0.0f, -1.0f, 0.0f})});
        StateFFPVertexEmit(context, VMGI_OP_DP3, w, {*coord, *coord});
        StateFFPVertexEmit(context, VMGI_OP_RSQ, w, {length});
        StateFFPVertexEmit(context, VMGI_OP_MUL, xyz, {*coord, length});
        // For a reflection of (0, 0, -1) the sum is (0, 0, -2), the squared length 4 and the
        // reciprocal 0.5. That normalizes to (0, 0, -1), and x and y both end at 0.5, the middle
        // of the map.
        StateFFPVertexEmit(context, VMGI_OP_MAD, VMGI_Masked(*coord, VMGI_MASK_XY),
                           {*coord, half, half});
    }
    return *coord;
}

Coordinates Source(StateFFPVertexContext* context, const StateFFPTexCoordState& state) {
    // When positionTIn is set, generation is skipped and the vertex's own set is used, just as
    // StateFFPVertexTexCoords then skips the matrix.
    if (!StateFFPVertexIsSet(context->positionTIn)) {
        switch (state.gen) {
            case STATEFFP_GEN_EYE_POSITION:
                return {StateFFPVertexPosition(context, StateFFPSpace::Eye), 3};
            case STATEFFP_GEN_EYE_NORMAL:
                return {StateFFPVertexEyeNormal(context), 3};
            case STATEFFP_GEN_REFLECTION:
                return {StateFFPVertexReflection(context), 3};
            case STATEFFP_GEN_SPHERE:
                return {SphereMap(context), 2};
            default:
                break;
        }
    }
    const VMGIEmitOperand& input = context->texCoordIn[state.index];
    return {StateFFPVertexIsSet(input)
                ? input
                : VMGIEmit_ImmFloat(context->program, {0.0f, 0.0f, 0.0f, 1.0f}),
            context->texCoordComponents[state.index]};
}

// How many components the texture's matrix gives; 0 without a transform.
uint32_t TransformedCount(const StateFFPTexCoordState& state) {
    // The highest bits are tested first, and the two lowest aren't in numeric order: bit 1 stands
    // for two components, bit 2 for one. A value of 5 has bits 4 and 1 and gives 3.
    return (state.transform & 8) != 0   ? 4
           : (state.transform & 4) != 0 ? 3
           : (state.transform & 1) != 0 ? 2
           : (state.transform & 2) != 0 ? 1
                                        : 0;
}

// The components are a point, with a 1 behind them.
void Transform(StateFFPVertexContext* context, uint32_t stage, const Coordinates& source,
               uint32_t count, const VMGIEmitOperand& output) {
    VMGIProgram* program = context->program;
    const auto row = [&](uint32_t r) {
        return VMGIEmit_StateRefKind2(program, MATRIX_TEXTURE + stage, r);
    };
    // A count of 2 gives (1 << 2) - 1 = 3, which is x and y.
    const uint8_t mask = static_cast<uint8_t>((1u << count) - 1);
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand result = VMGI_Masked(temp, mask);
    // At most three components are multiplied; a fourth is replaced by the implied 1. Two
    // components give x * row 0 + y * row 1 + row 2, three give the same with z * row 2 and then
    // row 3.
    const uint32_t rows = std::min(source.components, 3u);
    StateFFPVertexEmit(context, VMGI_OP_MUL, result,
                       {StateFFPVertexReplicate(source.value, 0), row(0)});
    for (uint32_t i = 1; i < rows; i++) {
        StateFFPVertexEmit(context, VMGI_OP_MAD, result,
                           {StateFFPVertexReplicate(source.value, i), row(i), temp});
    }
    StateFFPVertexEmit(context, VMGI_OP_ADD, result, {row(rows), temp});
    // With a count of 3, z is copied to w; with a count of 2, y goes to both z and w. A count of 4
    // has already computed its own w.
    if ((context->key->shared.projectedMask >> stage & 1) != 0 && count < 4) {
        // The pixel program divides by w, which is then the last one.
        StateFFPVertexEmit(context, VMGI_OP_MOV,
                           VMGI_Masked(temp, static_cast<uint8_t>(~mask & VMGI_MASK_XYZW)),
                           {StateFFPVertexReplicate(temp, count - 1)});
        StateFFPVertexEmit(context, VMGI_OP_MOV, output, {temp});
    } else {
        StateFFPVertexEmit(context, VMGI_OP_MOV, VMGI_Masked(output, mask), {temp});
    }
    VMGIEmit_FreeTemp(program, temp);
}

}  // namespace

void StateFFPVertexTexCoords(StateFFPVertexContext* context) {
    for (uint32_t stage = 0; stage < STATEFFP_TEXTURE_STAGES; stage++) {
        if ((context->key->texCoordMask >> stage & 1) == 0) {
            continue;
        }
        const StateFFPTexCoordState& state = context->key->texCoordState[stage];
        const Coordinates source = Source(context, state);
        // The output is numbered by stage while the input set comes from state.index, so two
        // stages can read the same set and still get separate outputs.
        const VMGIEmitOperand output =
            VMGIEmit_DeclareOutput(context->program, VMGI_SEMANTIC_GENERIC, stage);
        const uint32_t count = TransformedCount(state);
        if (count != 0 && !StateFFPVertexIsSet(context->positionTIn)) {
            Transform(context, stage, source, count, output);
        } else {
            StateFFPVertexEmit(context, VMGI_OP_MOV, output, {source.value});
        }
    }
}
