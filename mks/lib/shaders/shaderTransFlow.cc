/*
 * Writes comparisons, conditional blocks, breaks and subroutine calls into the program. The
 * conditional forms build on each other: a comparison writes a truth value to a scratch, an IF
 * tests it, and a break is put between that IF and its ENDIF. Calls are written before their
 * target is known, so their positions collect in the context's labels until the subroutine opens
 * and patches them.
 */
#include "mks/lib/shaders/shaderTransFlow.h"

namespace {

struct Comparison {
    VMGIOpcode opcode;
    // The operands change places, as the table has no opcode for greater: a > b becomes b < a.
    bool swapped;
};
// Greater, equal, greater or equal, less, not equal, less or equal. 0 and 7 don't exist.
constexpr Comparison comparisons[8] = {
    {VMGI_OP_LT, false}, {VMGI_OP_LT, true},  {VMGI_OP_EQ, false}, {VMGI_OP_GE, false},
    {VMGI_OP_LT, false}, {VMGI_OP_NE, false}, {VMGI_OP_GE, true},  {VMGI_OP_LT, false}};

void EmitBreakAndEndIf(VMGIProgram* program) {
    VMGIEmit_Instruction(program, VMGI_OP_BRK, {}, {});
    VMGIEmit_Instruction(program, VMGI_OP_ENDIF, {}, {});
}

}  // namespace

void ShaderTransInst_Compare(ShaderTransBase* context, uint32_t token, const VMGIEmitOperand& a,
                             const VMGIEmitOperand& b, const VMGIEmitOperand& dst) {
    const Comparison& comparison = comparisons[Legacy_Control(token)];
    VMGIEmit_Instruction(context->program, comparison.opcode, {dst},
                         {comparison.swapped ? b : a, comparison.swapped ? a : b});
}

void ShaderTransInst_If(ShaderTransBase* context, const VMGIEmitOperand& condition) {
    // A predicate or the result of a comparison is in a temporary and holds all ones or 0. That
    // needs the integer test, because all ones is a NaN as a float.
    const bool isPredicate = condition.file == VMGI_FILE_TEMP;
    VMGIEmit_Instruction(context->program, isPredicate ? VMGI_OP_UIF : VMGI_OP_IF, {},
                         {ShaderTrans_Replicated(condition, 0)});
}

void ShaderTransInst_Ifc(ShaderTransBase* context, uint32_t token, const VMGIEmitOperand& a,
                         const VMGIEmitOperand& b) {
    VMGIEmitOperand result = ShaderTrans_GetScratch(context);
    ShaderTransInst_Compare(context, token, a, b, result);
    // Without this the IF would be taken where the comparison fails.
    result.testNonZero = true;
    ShaderTransInst_If(context, result);
}

void ShaderTransInst_BreakC(ShaderTransBase* context, uint32_t token, const VMGIEmitOperand& a,
                            const VMGIEmitOperand& b) {
    ShaderTransInst_Ifc(context, token, a, b);
    EmitBreakAndEndIf(context->program);
}

void ShaderTransInst_BreakP(ShaderTransBase* context, const VMGIEmitOperand& predicate) {
    ShaderTransInst_If(context, predicate);
    EmitBreakAndEndIf(context->program);
}

bool ShaderTransInst_Call(ShaderTransBase* context, uint32_t label) {
    if (Legacy_RegisterType(label) != LEGACY_REG_LABEL) {
        return false;
    }
    VMGIProgram* program = context->program;
    const uint32_t position = VMGIEmit_BeginInstruction(program, VMGI_OP_CAL, false, false, 0, 0);
    context->labels[Legacy_RegisterNumber(label)].calls.push_back(
        VMGIEmit_ReserveLabel(program, position));
    VMGIEmit_EndInstruction(program, position);
    return true;
}

bool ShaderTransInst_Label(ShaderTransBase* context, uint32_t label) {
    VMGIProgram* program = context->program;
    if (const auto found = context->labels.find(Legacy_RegisterNumber(label));
        found != context->labels.end()) {
        ShaderTransLabel& subroutine = found->second;
        // Once calls are patched, a second label of the same number is refused. A call that comes
        // after its label stays unpatched, and ShaderTrans_AllCallsResolved then fails.
        if (subroutine.resolved) {
            return false;
        }
        for (const uint32_t call : subroutine.calls) {
            // The count is the index that BGNSUB gets below, so the calls must be patched before
            // it is written.
            VMGIEmit_PatchLabel(program, call, VMGIEmit_InstructionCount(program));
        }
        subroutine.calls.clear();
        subroutine.resolved = true;
    }
    VMGIEmit_Instruction(program, VMGI_OP_BGNSUB, {}, {});
    context->inSubroutine = true;
    return true;
}
