// Conditions and subroutines of legacy guest shaders.
//
// Comparisons give all ones or 0 in each component. An operand that is such a truth value has its
// testNonZero set; the guest's "not" clears it.
#pragma once

#include "mks/lib/shaders/shaderTransBase.h"

// Bits 16 to 18 of the instruction token say how; also for setp, whose destination is the
// predicate.
void ShaderTransInst_Compare(ShaderTransBase* context, uint32_t token, const VMGIEmitOperand& a,
                             const VMGIEmitOperand& b, const VMGIEmitOperand& dst);
// On a boolean constant or a component of the predicate.
void ShaderTransInst_If(ShaderTransBase* context, const VMGIEmitOperand& condition);
void ShaderTransInst_Ifc(ShaderTransBase* context, uint32_t token, const VMGIEmitOperand& a,
                         const VMGIEmitOperand& b);
void ShaderTransInst_BreakC(ShaderTransBase* context, uint32_t token, const VMGIEmitOperand& a,
                            const VMGIEmitOperand& b);
void ShaderTransInst_BreakP(ShaderTransBase* context, const VMGIEmitOperand& predicate);

// `label` is the guest's register token. Subroutines follow the calls; see
// ShaderTrans_AllCallsResolved. False for a token that isn't a label.
[[nodiscard]] bool ShaderTransInst_Call(ShaderTransBase* context, uint32_t label);
// Opens the subroutine. False if calls have found it already.
[[nodiscard]] bool ShaderTransInst_Label(ShaderTransBase* context, uint32_t label);
