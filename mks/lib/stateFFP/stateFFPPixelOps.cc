#include "mks/lib/stateFFP/stateFFPPixelOps.h"

void StateFFP_EmitColorKeyTest(VMGIProgram* program, ColorKeyDiscard discard,
                               const VMGIEmitOperand& color, const VMGIEmitOperand& key,
                               const VMGIEmitOperand& epsilon) {
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand x = VMGI_Masked(temp, VMGI_MASK_X);
    VMGIEmit_Instruction(program, VMGI_OP_ADD, {temp}, {color, VMGI_Negated(key)});
    VMGIEmit_Instruction(program, VMGI_OP_SLT, {temp}, {epsilon, VMGI_Absolute(temp)});
    // The number of components that differ.
    VMGIEmit_Instruction(program, VMGI_OP_DP4, {x}, {temp, temp});
    VMGIEmit_Instruction(program, VMGI_OP_EQ, {x},
                         {temp, VMGIEmit_ImmFloat(program, {0.0f, 0.0f, 0.0f, 0.0f})});
    VMGIEmitOperand matches = VMGI_Swizzled(temp, VMGI_SWIZZLE_XXXX);
    matches.testNonZero = discard == ColorKeyDiscard::Match;
    VMGIEmit_Instruction(program, VMGI_OP_DISCARDC, {}, {matches});
    VMGIEmit_FreeTemp(program, temp);
}
