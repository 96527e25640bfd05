// What all translations of legacy guest shaders (models 1 to 3) have in common.
//
// A translator walks the guest's instructions (mks/lib/shaders/legacyShaderReader.h) and writes an
// intermediate program with the emitter:
//
//     shaderTransMain.h   vertex shaders, and pixel shaders from 2.0 on: what they share
//     shaderTransVS.cc, shaderTransPS.cc    what differs: registers and some instructions
//     shaderTransPS1x.h   pixel shaders 1.0 to 1.4
//
// They share instructions that need more than one of ours:
//
//     shaderTransArith.h  arithmetic
//     shaderTransFlow.h   conditions and subroutines
//     shaderTransLoop.h   loops, for renderers without loops that count
//     shaderTransInst.h   textures and texkill, also for the fixed pipeline
//
// A translator returns false for a shader that breaks a rule. The program is then of no use.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "mks/lib/vmgi/vmgiEmit.h"

// The machine's configuration.
struct ShaderTransOptions {
    bool emulateLegacyTex = false;  // textures are sampled like those of model 4
    bool strictSM3 = false;         // lit clamps its exponent
};

// A subroutine by its number. Calls come before it.
struct ShaderTransLabel {
    std::vector<uint32_t> calls;  // that wait for it: positions for VMGIEmit_PatchLabel
    bool resolved = false;        // calls have got it
};

struct ShaderTransBase {
    VMGIProgram* program = nullptr;
    ShaderTransOptions options;
    std::map<uint32_t, ShaderTransLabel> labels;
    bool inSubroutine = false;
    bool scalarsReadW = false;  // vertex shaders 1.0: not a component of the guest's choice
    std::array<VMGIEmitOperand, 16> scratch{};
    uint32_t scratchCount = 0;  // given out for the current instruction
};

// A temporary until the end of the instruction. There are 16: then the last one is given again.
VMGIEmitOperand ShaderTrans_GetScratch(ShaderTransBase* context);
// After each instruction.
void ShaderTrans_ResetScratch(ShaderTransBase* context);

bool ShaderTrans_AllCallsResolved(const ShaderTransBase& context);

// ---- A guest's tokens ----

// Of a register token.
enum LegacyRegister : uint8_t {
    LEGACY_REG_TEMP = 0,
    LEGACY_REG_INPUT = 1,
    LEGACY_REG_CONST = 2,
    LEGACY_REG_ADDR = 3,     // of vertex shaders
    LEGACY_REG_TEXTURE = 3,  // of pixel shaders
    LEGACY_REG_RASTOUT = 4,  // position, fog, point size
    LEGACY_REG_ATTROUT = 5,
    LEGACY_REG_TEXCRDOUT = 6,  // before model 3
    LEGACY_REG_OUTPUT = 6,
    LEGACY_REG_CONSTINT = 7,
    LEGACY_REG_COLOROUT = 8,
    LEGACY_REG_DEPTHOUT = 9,
    LEGACY_REG_SAMPLER = 10,
    LEGACY_REG_CONSTBOOL = 14,
    LEGACY_REG_LOOP = 15,
    LEGACY_REG_MISCTYPE = 17,  // position and face
    LEGACY_REG_LABEL = 18,
    LEGACY_REG_PREDICATE = 19,
};

enum LegacyModifier : uint8_t {
    LEGACY_MOD_NONE = 0,
    LEGACY_MOD_NEG = 1,
    LEGACY_MOD_BIAS = 2,
    LEGACY_MOD_BIASNEG = 3,
    LEGACY_MOD_SIGN = 4,
    LEGACY_MOD_SIGNNEG = 5,
    LEGACY_MOD_COMP = 6,
    LEGACY_MOD_X2 = 7,
    LEGACY_MOD_X2NEG = 8,
    LEGACY_MOD_DZ = 9,
    LEGACY_MOD_DW = 10,
    LEGACY_MOD_ABS = 11,
    LEGACY_MOD_ABSNEG = 12,
    LEGACY_MOD_NOT = 13,
};

constexpr uint32_t Legacy_RegisterType(uint32_t token) {
    return (token >> 28 & 7) | (token >> 8 & 0x18);
}
constexpr uint32_t Legacy_RegisterNumber(uint32_t token) { return token & 0x7FF; }
constexpr uint8_t Legacy_Swizzle(uint32_t token) { return static_cast<uint8_t>(token >> 16); }
constexpr uint32_t Legacy_SourceModifier(uint32_t token) { return token >> 24 & 0xF; }
constexpr uint8_t Legacy_WriteMask(uint32_t token) { return token >> 16 & 0xF; }
constexpr bool Legacy_IsSaturated(uint32_t token) { return (token >> 20 & 1) != 0; }
constexpr bool Legacy_IsRelative(uint32_t token) { return (token >> 13 & 1) != 0; }
// Of an instruction token: the comparison, or the kind of a sample.
constexpr uint32_t Legacy_Control(uint32_t token) { return token >> 16 & 7; }
constexpr bool Legacy_IsPredicated(uint32_t token) { return (token >> 28 & 1) != 0; }
// Of a declaration's first token.
constexpr uint32_t Legacy_Usage(uint32_t token) { return token & 0x1F; }
constexpr uint32_t Legacy_UsageIndex(uint32_t token) { return token >> 16 & 0xF; }

// One component of an operand in all places.
constexpr VMGIEmitOperand ShaderTrans_Replicated(const VMGIEmitOperand& operand, unsigned c) {
    return VMGI_Swizzled(operand, VMGI_Swizzle(c, c, c, c));
}
