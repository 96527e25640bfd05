// The guest's shaders of models 4.0 and 4.1: checked, and taken apart into plain records.
//
// **The tokens come from the guest.** This is the one place that reads them, and it trusts nothing:
// whatever they hold, a shader is accepted or refused, and nothing else happens. What is accepted
// is safe for the translation (shaderTransSM4.h): registers are declared and within their limits,
// blocks are closed, and operands are of the kinds that an instruction may have.
//
// The stream, in 32-bit tokens:
//
//     0  bits 0-7    version, 0x40 or 0x41; bits 16-31 stage: 0 pixel, 1 vertex, 2 geometry
//     1              number of tokens, these two included
//     instruction    bits 0-10 opcode; 11-23 by opcode; 24-30 length in tokens; 31 an extended
//                    token follows, which has texel offsets. A data block has its length in the
//                    next token
//     operand        bits 0-1 components: 0 none, 1 one, 2 four; 2-3 selection: 0 mask, 1 swizzle,
//                    2 one component; 4-11 the selection; 12-19 type; 20-21 number of indices;
//                    22-24 and 25-27 the form of each; 31 an extended token follows, which has
//                    modifiers
//     index          a number, the operand of an address register, or both
//
// Model 5 adds hull and domain shaders. No renderer offers it, so only tests ask for it.
//
// Calls may be made on any thread. The tokens mustn't change meanwhile: copy them out of guest
// memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "mks/lib/shaders/sm4Opcodes.h"
#include "mks/lib/vmgi/vmgiTokens.h"
#include "mks/main/mksMemAllocator.h"

enum SM4OperandType : uint8_t {
    SM4_OPERAND_TEMP = 0,
    SM4_OPERAND_INPUT = 1,
    SM4_OPERAND_OUTPUT = 2,
    SM4_OPERAND_INDEXABLE_TEMP = 3,
    SM4_OPERAND_IMMEDIATE32 = 4,
    SM4_OPERAND_IMMEDIATE64 = 5,
    SM4_OPERAND_SAMPLER = 6,
    SM4_OPERAND_RESOURCE = 7,
    SM4_OPERAND_CONSTANT_BUFFER = 8,
    SM4_OPERAND_IMMEDIATE_CONSTANT_BUFFER = 9,
    SM4_OPERAND_LABEL = 10,
    SM4_OPERAND_PRIMITIVE_ID = 11,
    SM4_OPERAND_OUTPUT_DEPTH = 12,
    SM4_OPERAND_NULL = 13,
    SM4_OPERAND_RASTERIZER = 14,
    SM4_OPERAND_OUTPUT_COVERAGE = 15,
    // Model 5.
    SM4_OPERAND_STREAM = 16,
    SM4_OPERAND_OUTPUT_CONTROL_POINT_ID = 22,
    SM4_OPERAND_FORK_INSTANCE_ID = 23,
    SM4_OPERAND_JOIN_INSTANCE_ID = 24,
    SM4_OPERAND_INPUT_CONTROL_POINT = 25,
    SM4_OPERAND_INPUT_PATCH_CONSTANT = 27,
    SM4_OPERAND_DOMAIN_POINT = 28,
    SM4_OPERAND_UAV = 30,
    SM4_OPERAND_GS_INSTANCE_ID = 37,
    SM4_OPERAND_COUNT = 41,
};

enum SM4SystemValue : uint8_t {
    SM4_SYSTEM_UNDEFINED = 0,
    SM4_SYSTEM_POSITION = 1,
    SM4_SYSTEM_CLIP_DISTANCE = 2,
    SM4_SYSTEM_CULL_DISTANCE = 3,
    SM4_SYSTEM_TARGET_INDEX = 4,
    SM4_SYSTEM_VIEWPORT_INDEX = 5,
    SM4_SYSTEM_VERTEX_ID = 6,
    SM4_SYSTEM_PRIMITIVE_ID = 7,
    SM4_SYSTEM_INSTANCE_ID = 8,
    SM4_SYSTEM_IS_FRONT_FACE = 9,
    SM4_SYSTEM_SAMPLE_INDEX = 10,
    SM4_SYSTEM_TESS_FIRST = 11,  // tessellation factors, model 5
    SM4_SYSTEM_TESS_LAST = 22,
};

constexpr uint32_t SM4_MAX_INSTRUCTIONS = 28926;

// The register whose component is added to a relative index.
struct SM4Address {
    SM4OperandType type;
    uint8_t component;
    uint8_t indexDim;  // 1 or 2
    uint32_t index0;
    uint32_t index1;
};

struct SM4Index {
    uint32_t value;  // 0 if it is relative without a number
    bool relative;
    SM4Address address;
};

struct SM4Operand {
    SM4OperandType type;
    uint8_t components;  // 0, 1 or 4
    uint8_t indexDim;    // 0 to 2
    uint8_t mask;        // of a destination or a declaration
    uint8_t swizzle;     // of a source, as in VMGI_Swizzle; XYZW if it selects nothing
    bool negate;
    bool absolute;  // applied before `negate`
    std::array<SM4Index, 2> index;
    std::array<uint32_t, 4> immediate;  // one or four values, by `components`
};

// Fields that an opcode doesn't use are 0.
struct SM4Instruction {
    SM4Opcode opcode;
    uint8_t dstCount;
    uint8_t srcCount;
    bool saturate;
    bool testNonZero;  // of a condition; otherwise it holds for zero
    std::array<int8_t, 3> texelOffset;
    SM4SystemValue systemValue;  // of declarations for system values

    // The declaration's own value, numbered as the guest does: the dimension of a resource, the
    // mode of a sampler (1 compares), the interpolation of an input, the topology or primitive, the
    // number of temporaries, vertices, registers in a range or control points, the number of an
    // indexable array. Of RESINFO and SAMPLE_INFO the form of the result.
    uint32_t control;
    uint32_t size;                      // of an indexable array: registers; of a resource: samples
    uint32_t components;                // of an indexable array
    std::array<uint8_t, 4> returnType;  // of a resource

    std::array<SM4Operand, 2> dst;
    std::array<SM4Operand, 5> src;
};

struct SM4Shader {
    VMGIProgramKind kind = VMGI_PROGRAM_VERTEX;
    uint32_t version = 0;  // 40, 41 or 50
    std::vector<SM4Instruction, MKSMemAllocator<SM4Instruction, MKSMemTag::Shim3D>> instructions;
    // The immediate constant buffer, four words a vector.
    std::vector<uint32_t, MKSMemAllocator<uint32_t, MKSMemTag::Shim3D>> constants;
};

enum class SM4Models { Four, FourAndFive };

// False for a shader that is refused; then the result holds nothing of use.
[[nodiscard]] bool ShaderParseSM4_Parse(std::span<const uint32_t> tokens, SM4Shader* shader,
                                        SM4Models models = SM4Models::Four);

// Whether a guest may define this shader for the stage. It keeps nothing, and reads nothing if the
// length isn't a multiple of 4.
[[nodiscard]] bool ShaderParseSM4_Validate(VMGIProgramKind kind, const uint32_t* tokens,
                                           size_t lengthBytes);
