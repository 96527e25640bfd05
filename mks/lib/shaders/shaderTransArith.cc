/*
 * Emits the instruction sequences for matrix products, normalizing, reciprocals, logarithms, sine
 * and cosine, cross products and lighting coefficients. The functions append to the context's
 * program and keep intermediate values in scratch registers. Narrow splits a destination by
 * components, so that parts with different formulas get their own instructions and unwanted parts
 * get none. Constant components are written last, after the sources have been read.
 */
#include "mks/lib/shaders/shaderTransArith.h"

#include <bit>
#include <limits>

namespace {

// Takes the place of infinity where a reciprocal or a logarithm has its pole.
constexpr float kLargest = std::numeric_limits<float>::max();
// What lit's exponent is clamped to.
constexpr float kLitLimit = std::bit_cast<float>(0x42FFFE01);

// The destination's components that are in the mask too. Null if there are none.
bool Narrow(const VMGIEmitOperand& dst, uint8_t mask, VMGIEmitOperand* narrowed) {
    *narrowed = VMGI_Masked(dst, dst.writeMask & mask);
    // On false the caller must leave the instruction out, as it would write nothing.
    return narrowed->writeMask != 0;
}

// One value serves several components: Lit compares two of them with the same 0.
VMGIEmitOperand Literal(ShaderTransBase* context, float value) {
    return VMGIEmit_ImmFloat(context->program, {value});
}

void MoveLiteral(ShaderTransBase* context, const VMGIEmitOperand& dst, uint8_t mask, float value) {
    VMGIEmitOperand narrowed;
    if (Narrow(dst, mask, &narrowed)) {
        VMGIEmit_Instruction(context->program, VMGI_OP_MOV, {narrowed}, {Literal(context, value)});
    }
}

// Emits the opcode, then replaces its result by `atZero` wherever the source is 0. The comparison
// also holds for -0, so a reciprocal of -0 gives the positive limit. `dst` is written only by the
// last instruction, so it may be the register that `src` reads.
void EmitWithPole(ShaderTransBase* context, VMGIOpcode opcode, const VMGIEmitOperand& dst,
                  const VMGIEmitOperand& src, float atZero) {
    const VMGIEmitOperand result = ShaderTrans_GetScratch(context);
    const VMGIEmitOperand isZero = ShaderTrans_GetScratch(context);
    VMGIEmit_Instruction(context->program, opcode, {result}, {src});
    VMGIEmit_Instruction(context->program, VMGI_OP_EQ, {isZero}, {src, Literal(context, 0)});
    VMGIEmit_Instruction(context->program, VMGI_OP_MOVC, {dst},
                         {isZero, Literal(context, atZero), result});
}

// With `scalarsReadW` the operand is its w in all components; otherwise it keeps its own
// selection.
VMGIEmitOperand ScalarSource(const ShaderTransBase& context, const VMGIEmitOperand& src) {
    return context.scalarsReadW ? ShaderTrans_Replicated(src, 3) : src;
}

}  // namespace

// Row i gives component i of the result, so three rows never touch w. `src` is read again for each
// row after earlier components were written, so `dst` must be a different register.
void ShaderTransInst_Matrix(ShaderTransBase* context, uint32_t dotSize,
                            std::span<const VMGIEmitOperand> rows, const VMGIEmitOperand& dst,
                            const VMGIEmitOperand& src) {
    for (size_t i = 0; i < rows.size(); i++) {
        VMGIEmitOperand component;
        if (Narrow(dst, static_cast<uint8_t>(1u << i), &component)) {
            VMGIEmit_Instruction(context->program, dotSize == 3 ? VMGI_OP_DP3 : VMGI_OP_DP4,
                                 {component}, {src, rows[i]});
        }
    }
}

// Multiplies by 1 / sqrt(x² + y² + z²). For (3, 0, 4) the scratch w holds 25, then 0.2, and the
// result is (0.6, 0, 0.8). If `dst` includes w, the source's w is scaled by the same factor.
void ShaderTransInst_Nrm(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src) {
    const VMGIEmitOperand length = ShaderTrans_GetScratch(context);
    const VMGIEmitOperand w = VMGI_Masked(length, VMGI_MASK_W);
    // Reads the component that `w` writes, so it stands for the squared length at first and for
    // the factor after RSQ.
    const VMGIEmitOperand value = ShaderTrans_Replicated(length, 3);
    VMGIEmit_Instruction(context->program, VMGI_OP_DP3, {w}, {src, src});
    VMGIEmit_Instruction(context->program, VMGI_OP_RSQ, {w}, {value});
    VMGIEmit_Instruction(context->program, VMGI_OP_MUL, {dst}, {value, src});
}

// Unlike Rsq and Log, this picks one component in either mode: w or the first.
void ShaderTransInst_Rcp(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src) {
    EmitWithPole(context, VMGI_OP_RCP, dst,
                 ShaderTrans_Replicated(src, context->scalarsReadW ? 3 : 0), kLargest);
}

// The sign is dropped first, so -4 gives 0.5 like 4, and 0 gives the largest float.
void ShaderTransInst_Rsq(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src) {
    EmitWithPole(context, VMGI_OP_RSQ, dst, VMGI_Absolute(ScalarSource(*context, src)), kLargest);
}

// Takes the logarithm of the magnitude: -8 gives 3. The pole is negative here, so 0 gives the
// lowest finite float.
void ShaderTransInst_Log(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src) {
    EmitWithPole(context, VMGI_OP_LG2, dst, VMGI_Absolute(ScalarSource(*context, src)), -kLargest);
}

// Cosine goes to x and sine to y, while z and w get 0 and 1. An angle of 0 gives (1, 0, 0, 1).
void ShaderTransInst_SinCos(ShaderTransBase* context, const VMGIEmitOperand& dst,
                            const VMGIEmitOperand& src) {
    VMGIEmitOperand sine;
    VMGIEmitOperand cosine;
    const bool hasSine = Narrow(dst, VMGI_MASK_Y, &sine);
    const bool hasCosine = Narrow(dst, VMGI_MASK_X, &cosine);
    if (hasSine || hasCosine) {
        // Both are computed before either is written. The first one's flag is the instruction's.
        const VMGIEmitOperand nowhere = {.saturate = dst.saturate};
        // Sine is the first destination and cosine the second. If only cosine is wanted, the empty
        // first operand still has to carry the saturate flag.
        VMGIEmit_Instruction(context->program, VMGI_OP_SINCOS,
                             {hasSine ? sine : nowhere, hasCosine ? cosine : nowhere},
                             {ShaderTrans_Replicated(src, 0)});
    }
    MoveLiteral(context, dst, VMGI_MASK_Z, 0);
    MoveLiteral(context, dst, VMGI_MASK_W, 1);
}

// Computes a.yzx * b.zxy - a.zxy * b.yzx. For a = (1, 0, 0) and b = (0, 1, 0) the product to
// subtract is 0 and the result is (0, 0, 1). The fourth entry of both swizzles has no effect,
// since w isn't written from them.
void ShaderTransInst_Crs(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& a, const VMGIEmitOperand& b) {
    constexpr uint8_t kZxy = VMGI_Swizzle(2, 0, 1, 1);
    constexpr uint8_t kYzx = VMGI_Swizzle(1, 2, 0, 0);
    VMGIEmitOperand xyz;
    if (Narrow(dst, VMGI_MASK_XYZ, &xyz)) {
        // The first product can't go to `dst`, as MAD reads both sources again and `dst` may be
        // one of them.
        const VMGIEmitOperand product = ShaderTrans_GetScratch(context);
        VMGIEmit_Instruction(context->program, VMGI_OP_MUL, {VMGI_Masked(product, VMGI_MASK_XYZ)},
                             {VMGI_Swizzled(a, kZxy), VMGI_Swizzled(b, kYzx)});
        VMGIEmit_Instruction(
            context->program, VMGI_OP_MAD, {xyz},
            {VMGI_Swizzled(a, kYzx), VMGI_Swizzled(b, kZxy), VMGI_Negated(product)});
    }
    MoveLiteral(context, dst, VMGI_MASK_W, 1);
}

// Gives x = 1, y = max(src.x, 0), z = src.y to the power src.w if src.x and src.y are positive and
// else 0, and w = 1.
void ShaderTransInst_Lit(ShaderTransBase* context, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& src) {
    VMGIProgram* program = context->program;
    const auto emit = [program](VMGIOpcode opcode, const VMGIEmitOperand& to,
                                std::initializer_list<VMGIEmitOperand> from) {
        VMGIEmit_Instruction(program, opcode, {to}, from);
    };
    VMGIEmitOperand yz;
    if (Narrow(dst, VMGI_MASK_Y | VMGI_MASK_Z, &yz)) {
        const VMGIEmitOperand temp = ShaderTrans_GetScratch(context);
        const VMGIEmitOperand x = VMGI_Masked(temp, VMGI_MASK_X);
        const VMGIEmitOperand y = VMGI_Masked(temp, VMGI_MASK_Y);
        const VMGIEmitOperand z = VMGI_Masked(temp, VMGI_MASK_Z);
        // Must come before y is computed, because temp.y holds a comparison's flag here.
        if ((dst.writeMask & VMGI_MASK_Z) != 0) {
            VMGIEmitOperand exponent = ShaderTrans_Replicated(src, 3);
            // The clamped exponent lives in temp.w, which nothing else here uses; the source is
            // left alone.
            if (context->options.strictSM3) {
                const VMGIEmitOperand w = VMGI_Masked(temp, VMGI_MASK_W);
                emit(VMGI_OP_MIN, w, {exponent, Literal(context, kLitLimit)});
                exponent = ShaderTrans_Replicated(temp, 3);
                emit(VMGI_OP_MAX, w, {exponent, Literal(context, -kLitLimit)});
            }
            // The power is 2^(w * log2(y)): for y = 0.5 and w = 2 that is 2^-2 = 0.25. A y of 0 or
            // less gives no usable logarithm, but the flags below discard it.
            emit(VMGI_OP_LG2, x, {ShaderTrans_Replicated(src, 1)});
            emit(VMGI_OP_MUL, x, {ShaderTrans_Replicated(temp, 0), exponent});
            emit(VMGI_OP_EX2, x, {ShaderTrans_Replicated(temp, 0)});
            // The power counts where both x and y are positive.
            emit(VMGI_OP_LT, VMGI_Masked(temp, VMGI_MASK_Y | VMGI_MASK_Z),
                 {Literal(context, 0), VMGI_Swizzled(src, VMGI_Swizzle(0, 0, 1, 0))});
            // temp.y tells whether src.x is positive, temp.z whether src.y is; now temp.y holds
            // both.
            emit(VMGI_OP_AND, y,
                 {ShaderTrans_Replicated(temp, 1), ShaderTrans_Replicated(temp, 2)});
            // A flag is all ones or all zeros, so AND keeps the power's bits or leaves 0.0.
            emit(VMGI_OP_AND, z,
                 {ShaderTrans_Replicated(temp, 0), ShaderTrans_Replicated(temp, 1)});
        }
        if ((dst.writeMask & VMGI_MASK_Y) != 0) {
            emit(VMGI_OP_MAX, y, {ShaderTrans_Replicated(src, 0), Literal(context, 0)});
        }
        // Copies only the wanted components, so one that wasn't computed in `temp` isn't read.
        emit(VMGI_OP_MOV, yz, {temp});
    }
    MoveLiteral(context, dst, VMGI_MASK_X | VMGI_MASK_W, 1);
}
