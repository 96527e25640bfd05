// The emitter: the one way in which a program (vmgiProgram.h) is written.
//
// Ask for an input, an output, a constant, a sampler or a literal as often as you like: the same
// question gets the same register, and what was asked for is declared. An instruction takes the
// operands that these calls return:
//
//     const VMGIEmitOperand position = VMGIEmit_DeclareInput(p, VMGI_SEMANTIC_POSITION, 0);
//     const VMGIEmitOperand temp = VMGIEmit_AllocTemp(p);
//     VMGIEmit_Instruction(p, VMGI_OP_DP4, {VMGI_Masked(temp, VMGI_MASK_X)},
//                          {position, VMGIEmit_StateRefKind2(p, MATRIX_WVP, 0)});
//
// Operands are changed with VMGI_Masked, VMGI_Swizzled, VMGI_Negated and their like (vmgiTokens.h),
// and serve as destination and as source.
//
// Where a limit of the program is passed, the program fails (VMGIProgram_Finalize) and the call
// returns the first register that was declared, or register 0.
#pragma once

#include <initializer_list>
#include <span>

#include "mks/lib/vmgi/vmgiOpcodes.h"
#include "mks/lib/vmgi/vmgiProgram.h"

// For producers that find for themselves that a shader can't be translated.
void VMGIEmit_Fail(VMGIProgram* program);

// ---- Instructions ----

// Added to the texel's coordinates, from -8 to 7.
struct VMGITexelOffset {
    int8_t u = 0;
    int8_t v = 0;
    int8_t w = 0;
};

// A whole instruction. It saturates if its first destination says so, and tests for non-zero if its
// first source does.
void VMGIEmit_Instruction(VMGIProgram* program, VMGIOpcode opcode,
                          std::span<const VMGIEmitOperand> dst,
                          std::span<const VMGIEmitOperand> src, VMGITexelOffset offset = {});
inline void VMGIEmit_Instruction(VMGIProgram* program, VMGIOpcode opcode,
                                 std::initializer_list<VMGIEmitOperand> dst,
                                 std::initializer_list<VMGIEmitOperand> src,
                                 VMGITexelOffset offset = {}) {
    VMGIEmit_Instruction(program, opcode, std::span(dst.begin(), dst.size()),
                         std::span(src.begin(), src.size()), offset);
}

// Or in steps: begin, then a label or an extra token if it has one, every destination, every
// source, end. Positions are places in the body of the current phase.
uint32_t VMGIEmit_BeginInstruction(VMGIProgram* program, VMGIOpcode opcode, bool saturate,
                                   bool testNonZero, uint32_t dstCount, uint32_t srcCount,
                                   VMGITexelOffset offset = {});
// Returns the label's own position, for VMGIEmit_PatchLabel.
uint32_t VMGIEmit_ReserveLabel(VMGIProgram* program, uint32_t position);
// The texture target of a legacy texture instruction. Not with texel offsets.
void VMGIEmit_ExtraToken(VMGIProgram* program, uint32_t position, uint8_t value);
void VMGIEmit_DstOperand(VMGIProgram* program, const VMGIEmitOperand& operand);
void VMGIEmit_SrcOperand(VMGIProgram* program, const VMGIEmitOperand& operand);
void VMGIEmit_EndInstruction(VMGIProgram* program, uint32_t position);

// Labels are numbers of instructions. A label may be patched until its phase ends.
void VMGIEmit_PatchLabel(VMGIProgram* program, uint32_t labelPosition, uint32_t instruction);
uint32_t VMGIEmit_InstructionCount(const VMGIProgram* program);  // the number of the next one

// Writes a clip distance for each user clip plane in the mask (bits 0 to 5), numbered from 0
// without gaps. The position is the operand that the program has computed it in.
void VMGIEmit_ClipDistances(VMGIProgram* program, uint32_t planeMask,
                            const VMGIEmitOperand& position);

// Begins a phase of a hull program: all declarations but the literals start anew.
void VMGIEmit_BeginPhase(VMGIProgram* program, VMGIPhase phase);

// ---- Inputs and outputs ----
//
// The mask's components are added to those that were asked for before. An input has one
// interpolation and a register one semantic index: another one fails the program. Only pixel
// programs interpolate.

// In the next free register, if the semantic is new.
VMGIEmitOperand VMGIEmit_DeclareInput(VMGIProgram* program, VMGISemantic semantic,
                                      uint32_t semanticIndex,
                                      VMGIInterpolation interpolation = VMGI_INTERPOLATION_CONSTANT,
                                      uint8_t mask = VMGI_MASK_XYZW);
VMGIEmitOperand VMGIEmit_DeclareOutput(VMGIProgram* program, VMGISemantic semantic,
                                       uint32_t semanticIndex, uint8_t mask = VMGI_MASK_XYZW);
// In this register, if the semantic is new.
VMGIEmitOperand VMGIEmit_DeclareInputAt(
    VMGIProgram* program, VMGISemantic semantic, uint32_t semanticIndex, uint32_t reg,
    VMGIInterpolation interpolation = VMGI_INTERPOLATION_CONSTANT, uint8_t mask = VMGI_MASK_XYZW);
VMGIEmitOperand VMGIEmit_DeclareOutputAt(VMGIProgram* program, VMGISemantic semantic,
                                         uint32_t semanticIndex, uint32_t reg,
                                         uint8_t mask = VMGI_MASK_XYZW);
// By register: whether it is declared already doesn't depend on the semantic.
VMGIEmitOperand VMGIEmit_DeclareInputRegister(VMGIProgram* program, uint32_t reg,
                                              VMGISemantic semantic, uint32_t semanticIndex,
                                              uint8_t mask = VMGI_MASK_XYZW);
// An input with two indices: index 0 is the register, index 1 the vertex.
void VMGIEmit_DeclareInputArray(VMGIProgram* program, uint32_t arraySize, uint32_t reg,
                                VMGISemantic semantic, uint32_t semanticIndex,
                                uint8_t mask = VMGI_MASK_XYZW);
VMGIEmitOperand VMGIEmit_DeclarePatchConstantInput(VMGIProgram* program, uint32_t reg,
                                                   VMGISemantic semantic, uint32_t semanticIndex,
                                                   uint8_t mask = VMGI_MASK_XYZW);
void VMGIEmit_DeclareInputControlPoint(VMGIProgram* program, uint32_t controlPoints, uint32_t reg,
                                       uint8_t mask = VMGI_MASK_XYZW);

VMGIEmitOperand VMGIEmit_DepthOutput(VMGIProgram* program);         // x only
VMGIEmitOperand VMGIEmit_CoverageMaskOutput(VMGIProgram* program);  // x only
VMGIEmitOperand VMGIEmit_PrimitiveID(VMGIProgram* program);
VMGIEmitOperand VMGIEmit_OutputControlPointID(VMGIProgram* program);
VMGIEmitOperand VMGIEmit_ForkInstanceID(VMGIProgram* program);
VMGIEmitOperand VMGIEmit_DomainPoint(VMGIProgram* program, uint8_t mask);  // replaces the mask
VMGIEmitOperand VMGIEmit_LoopCounter(VMGIProgram* program);

// ---- Constants, samplers and resources ----

VMGIEmitOperand VMGIEmit_FloatConstant(VMGIProgram* program, uint32_t reg);
VMGIEmitOperand VMGIEmit_IntConstant(VMGIProgram* program, uint32_t reg);
VMGIEmitOperand VMGIEmit_BoolConstant(VMGIProgram* program, uint32_t reg);
VMGIEmitOperand VMGIEmit_StateConstant(VMGIProgram* program, uint32_t slot);

// A buffer or an array that is declared again gets the new size.
void VMGIEmit_DeclareConstantBuffer(VMGIProgram* program, uint32_t slot, uint32_t vectors);
void VMGIEmit_DeclareIndexableTemp(VMGIProgram* program, uint32_t array, uint32_t registers,
                                   uint8_t mask);
void VMGIEmit_SetImmediateConstantBuffer(VMGIProgram* program, std::span<const uint32_t> words);

// Samplers and resources keep what they were first declared with. One more than a program holds
// isn't declared, and the first one is returned: this doesn't fail the program.
VMGIEmitOperand VMGIEmit_DeclareSampler(VMGIProgram* program, uint32_t index, bool comparison);
VMGIEmitOperand VMGIEmit_Sampler(VMGIProgram* program, uint32_t index);  // doesn't compare
VMGIEmitOperand VMGIEmit_DeclareResource(VMGIProgram* program, uint32_t index,
                                         const VMGIResourceInfo& info);

// Registers that the program reaches with a relative index. With two indices, `first` is index 0.
void VMGIEmit_DeclareIndexRange(VMGIProgram* program, VMGIRegFile file, uint8_t mask,
                                uint32_t first, uint32_t count);
void VMGIEmit_DeclareIndexRange2D(VMGIProgram* program, VMGIRegFile file, uint8_t mask,
                                  uint32_t first, uint32_t index1, uint32_t count);

// ---- Literals ----
//
// One to four values. Where there are fewer, the first one fills the rest: a single value is in all
// components. Equal values share their place, so read a literal as it comes or through
// VMGI_Swizzled.

VMGIEmitOperand VMGIEmit_ImmFloat(VMGIProgram* program, std::span<const float> values);
VMGIEmitOperand VMGIEmit_ImmInt(VMGIProgram* program, std::span<const int32_t> values);
VMGIEmitOperand VMGIEmit_ImmBool(VMGIProgram* program, bool value);
VMGIEmitOperand VMGIEmit_ImmDouble(VMGIProgram* program, double xy, double zw);
inline VMGIEmitOperand VMGIEmit_ImmFloat(VMGIProgram* program,
                                         std::initializer_list<float> values) {
    return VMGIEmit_ImmFloat(program, std::span(values.begin(), values.size()));
}
inline VMGIEmitOperand VMGIEmit_ImmInt(VMGIProgram* program,
                                       std::initializer_list<int32_t> values) {
    return VMGIEmit_ImmInt(program, std::span(values.begin(), values.size()));
}

// ---- Temporaries ----

// The first of n that follow each other.
uint32_t VMGIEmit_AllocTemps(VMGIProgram* program, uint32_t n);
inline VMGIEmitOperand VMGIEmit_AllocTemp(VMGIProgram* program) {
    return VMGI_Register(VMGI_FILE_TEMP, VMGIEmit_AllocTemps(program, 1));
}
void VMGIEmit_FreeTemp(VMGIProgram* program, const VMGIEmitOperand& temp);

// ---- Properties: see VMGIPropertyId ----

void VMGIEmit_SetGSInputPrimitive(VMGIProgram* program, VMGIPrimitive primitive);
void VMGIEmit_SetGSOutputTopology(VMGIProgram* program, VMGIPrimitive primitive);
void VMGIEmit_SetGSMaxOutputVertices(VMGIProgram* program, uint32_t vertices);
void VMGIEmit_SetPixelProperty3(VMGIProgram* program, uint32_t usesPosition);
void VMGIEmit_SetPixelProperty5(VMGIProgram* program, uint32_t knownShader);
void VMGIEmit_SetInputControlPointCount(VMGIProgram* program, uint32_t count);
void VMGIEmit_SetOutputControlPointCount(VMGIProgram* program, uint32_t count);
void VMGIEmit_SetTessDomain(VMGIProgram* program, uint32_t domain);
void VMGIEmit_SetTessPartitioning(VMGIProgram* program, uint32_t partitioning);
void VMGIEmit_SetTessOutputPrimitive(VMGIProgram* program, uint32_t primitive);
void VMGIEmit_SetMaxTessFactor(VMGIProgram* program, float factor);
void VMGIEmit_SetForkInstanceCount(VMGIProgram* program, uint32_t count);

// ---- State references: stateRef.h ----

VMGIEmitOperand VMGIEmit_StateRef(VMGIProgram* program, uint32_t id);  // StateRefDerived
VMGIEmitOperand VMGIEmit_StateRefIndexed(VMGIProgram* program, StateRefCombiner id, uint32_t stage);
VMGIEmitOperand VMGIEmit_StateRefKind2(VMGIProgram* program, uint32_t id,
                                       uint32_t row);  // a matrix
VMGIEmitOperand VMGIEmit_StateRefKind3(VMGIProgram* program, StateRefLight id, uint32_t light);

// Constants that the guest sets for its legacy vertex shader, and for its legacy pixel shader.
VMGIEmitOperand VMGIEmit_StateRefLegacy(VMGIProgram* program, StateRefConstFile file, uint32_t reg);
VMGIEmitOperand VMGIEmit_StateRefKind5(VMGIProgram* program, StateRefConstFile file, uint32_t reg);
// Float constants that a legacy vertex shader reaches with a relative index.
void VMGIEmit_StateRefLegacyRange(VMGIProgram* program, uint32_t first, uint32_t count);
// A constant that a legacy vertex shader defines itself.
void VMGIEmit_PushStateRef(VMGIProgram* program, uint32_t reg, const std::array<float, 4>& value);
