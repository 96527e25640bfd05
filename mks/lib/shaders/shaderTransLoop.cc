/*
 * Builds the guest's counted loops from an endless loop that breaks when its rounds are used up.
 * Begin and end must pair up in nesting order; the level stack keeps what the end needs, the
 * counter and the guest's integers. The loops share one register for aL, whose outer value is
 * saved before a loop and put back after it.
 */
#include "mks/lib/shaders/shaderTransLoop.h"

#include <utility>

bool ShaderTransInst_LoopBegin(ShaderTransLoopState* state, VMGIProgram* program,
                               ShaderTransLoopKind kind, const VMGIEmitOperand& rounds) {
    if (state->depth == state->levels.size()) {
        return false;
    }
    const VMGIEmitOperand counter = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand x = VMGI_Masked(counter, VMGI_MASK_X);
    state->levels[state->depth++] = {counter, rounds, kind};
    if (kind == ShaderTransLoopKind::Loop) {
        const VMGIEmitOperand aL = ShaderTrans_GetLoopCounter(state, program);
        // The outer aL must be saved before the loop's first value replaces it.
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Masked(counter, VMGI_MASK_Y)}, {aL});
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Masked(aL, VMGI_MASK_X)},
                             {VMGI_Swizzled(rounds, VMGI_SWIZZLE_YYYY)});
    }
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {x}, {rounds});
    VMGIEmit_Instruction(program, VMGI_OP_BGNLOOP, {}, {});
    // testNonZero isn't set, so the break is taken on 0. The test comes before the body: with 2
    // rounds it sees 2, 1 and 0 and the body runs twice, with 0 rounds not at all.
    VMGIEmit_Instruction(program, VMGI_OP_UIF, {}, {VMGI_Swizzled(counter, VMGI_SWIZZLE_XXXX)});
    VMGIEmit_Instruction(program, VMGI_OP_BRK, {}, {});
    VMGIEmit_Instruction(program, VMGI_OP_ENDIF, {}, {});
    VMGIEmit_Instruction(program, VMGI_OP_UADD, {x}, {counter, VMGIEmit_ImmInt(program, {-1})});
    return true;
}

bool ShaderTransInst_LoopEnd(ShaderTransLoopState* state, VMGIProgram* program,
                             ShaderTransLoopKind kind) {
    if (state->depth == 0 || state->levels[state->depth - 1].kind != kind) {
        return false;
    }
    const ShaderTransLoopState::Level level = std::exchange(state->levels[--state->depth], {});
    const VMGIEmitOperand aL = VMGI_Masked(state->loopRegister, VMGI_MASK_X);
    if (kind == ShaderTransLoopKind::Loop) {
        // The step is added at the end of a round: a first value of 3 and a step of 2 give 3, 5,
        // 7.
        VMGIEmit_Instruction(program, VMGI_OP_UADD, {aL},
                             {aL, VMGI_Swizzled(level.rounds, VMGI_SWIZZLE_ZZZZ)});
    }
    VMGIEmit_Instruction(program, VMGI_OP_ENDLOOP, {}, {});
    if (kind == ShaderTransLoopKind::Loop) {
        // This stands behind ENDLOOP so that a break by the guest passes it too.
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {aL},
                             {VMGI_Swizzled(level.counter, VMGI_SWIZZLE_YYYY)});
    }
    return true;
}

VMGIEmitOperand ShaderTrans_GetLoopCounter(ShaderTransLoopState* state, VMGIProgram* program) {
    if (state->loopRegister.file == VMGI_FILE_NULL) {
        state->loopRegister = VMGIEmit_AllocTemp(program);
    }
    return VMGI_Swizzled(state->loopRegister, VMGI_SWIZZLE_XXXX);
}
