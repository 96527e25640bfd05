// Arithmetic of legacy guest shaders that takes more than one instruction of ours.
//
// Operands come with the guest's masks, swizzles and modifiers. Where a function of 0 is infinite,
// the guest gets the largest float.
#pragma once

#include <span>

#include "mks/lib/shaders/shaderTransBase.h"

// One component of the result for each row, by a dot product of 3 or 4 components.
void ShaderTransInst_Matrix(ShaderTransBase* context, uint32_t dotSize,
                            std::span<const VMGIEmitOperand> rows, const VMGIEmitOperand& dst,
                            const VMGIEmitOperand& src);
void ShaderTransInst_Nrm(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src);
void ShaderTransInst_Rcp(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src);
void ShaderTransInst_Rsq(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src);
void ShaderTransInst_Log(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src);
void ShaderTransInst_SinCos(ShaderTransBase* context, const VMGIEmitOperand& dst,
                            const VMGIEmitOperand& src);
void ShaderTransInst_Crs(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& a, const VMGIEmitOperand& b);
void ShaderTransInst_Lit(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src);
