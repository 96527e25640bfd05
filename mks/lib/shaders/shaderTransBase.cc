/*
 * Hands out temporaries that last for one guest instruction, and tells whether every subroutine
 * call has got its target.
 */
#include "mks/lib/shaders/shaderTransBase.h"

#include <algorithm>

VMGIEmitOperand ShaderTrans_GetScratch(ShaderTransBase* context) {
    const size_t slot = std::min<size_t>(context->scratchCount, context->scratch.size() - 1);
    context->scratchCount = static_cast<uint32_t>(slot) + 1;
    VMGIEmitOperand& operand = context->scratch[slot];
    // A reset only zeroes the count, so a slot keeps its temporary and the program gets at most
    // 16.
    if (operand.file == VMGI_FILE_NULL) {
        operand = VMGIEmit_AllocTemp(context->program);
    }
    return operand;
}

void ShaderTrans_ResetScratch(ShaderTransBase* context) { context->scratchCount = 0; }

bool ShaderTrans_AllCallsResolved(const ShaderTransBase& context) {
    return std::all_of(context.labels.begin(), context.labels.end(),
                       [](const auto& label) { return label.second.calls.empty(); });
}
