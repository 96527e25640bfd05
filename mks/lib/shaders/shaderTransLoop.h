// Loops of legacy guest shaders, for renderers that don't have loops with a counter.
//
// The guest's loop register aL is a temporary. Each loop has another one, with the rounds that are
// left in x and the outer loop's aL in y; so aL is also right in subroutines and after them.
#pragma once

#include <array>

#include "mks/lib/vmgi/vmgiEmit.h"

enum class ShaderTransLoopKind : uint8_t { Rep, Loop };  // only a loop changes aL

struct ShaderTransLoopState {
    struct Level {
        VMGIEmitOperand counter;
        VMGIEmitOperand rounds;  // the guest's integers: how often, the first aL, its step
        ShaderTransLoopKind kind;
    };
    VMGIEmitOperand loopRegister;  // aL, in x
    std::array<Level, 4> levels{};
    uint32_t depth = 0;
};

// False if four are open.
[[nodiscard]] bool ShaderTransInst_LoopBegin(ShaderTransLoopState* state, VMGIProgram* program,
                                             ShaderTransLoopKind kind,
                                             const VMGIEmitOperand& rounds);
// False if the innermost one is of the other kind, or none is open.
[[nodiscard]] bool ShaderTransInst_LoopEnd(ShaderTransLoopState* state, VMGIProgram* program,
                                           ShaderTransLoopKind kind);
VMGIEmitOperand ShaderTrans_GetLoopCounter(ShaderTransLoopState* state, VMGIProgram* program);
