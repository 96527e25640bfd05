// Texture instructions of pixel shaders 1.0 to 1.4.
//
// A texture matrix takes two or three instructions that follow each other. Each gives a row: the
// dot product of its own coordinates and of a texture register. The last one samples with them, or
// writes them.
#include "mks/lib/shaders/shaderTransPS1xInt.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"

// The sampler's kind comes from the pipeline key, not from the shader. A depth texture makes both
// the declaration and the sample comparing ones; the same flag feeds both so that they can't
// disagree. The caller decides whether the coordinates are divided by w.
void ShaderTransPS1x::Sample(uint32_t stage, const VMGIEmitOperand& dst,
                             const VMGIEmitOperand& coordinates, bool projected) {
    const StateFFPSamplerKind kind = StateFFP_SamplerKind(key_, stage);
    const bool comparison = kind == STATEFFP_SAMPLER_DEPTH;
    ShaderTransInst_TexSample(&base_, LEGACY_OP_TEX,
                              projected ? SHADERTRANS_SAMPLE_PROJECTED : SHADERTRANS_SAMPLE_PLAIN,
                              ShaderTransInst_SamplerTarget(base_.options, kind), comparison,
                              {.coordinates = coordinates,
                               .sampler = VMGIEmit_DeclareSampler(program_, stage, comparison)},
                              dst);
}

// For versions 1.0 to 1.3, where the stage's state and not the instruction asks for projection.
// Bit n of the mask belongs to stage n: with a mask of 4, stage 2 is projected and stages 0, 1 and
// 3 aren't. Version 1.4 calls Sample itself.
void ShaderTransPS1x::SampleStage(uint32_t stage, const VMGIEmitOperand& dst,
                                  const VMGIEmitOperand& coordinates) {
    Sample(stage, dst, coordinates, (key_.shared.projectedMask >> stage & 1) != 0);
}

// Tests a texel that has been sampled already, so it has to come after the sample that writes the
// register.
void ShaderTransPS1x::ColorKey(uint32_t stage, const VMGIEmitOperand& texel) {
    StateFFP_EmitColorKeyDiscard(program_, key_.stages[stage], stage, texel);
}

// Moves the coordinates by the stage's matrix and the perturbation's first two components.
void ShaderTransPS1x::Bump(uint32_t stage, const VMGIEmitOperand& dst,
                           const VMGIEmitOperand& coordinates,
                           const VMGIEmitOperand& perturbation) {
    // The first half goes to a scratch register, so dst isn't written before the last read of the
    // coordinates and the perturbation. In version 1.4 dst may be the same register as either of
    // them.
    const VMGIEmitOperand moved = Scratch();
    const VMGIEmitOperand matrix = VMGIEmit_StateRefIndexed(program_, COMBINER_BUMPENVMAT, stage);
    // With the matrix (a, b, c, d) and the perturbation (u, v), x becomes x + a u + c v and y
    // becomes y + b u + d v. This is the u half. For (1, 0, 0, 2), (0.1, 0.2) and coordinates
    // (0.5, 0.5) the result is (0.6, 0.9).
    Emit(VMGI_OP_MAD, VMGI_Masked(moved, VMGI_MASK_XY),
         {matrix, ShaderTrans_Replicated(perturbation, 0), coordinates});
    // The v half takes the matrix's last two components. Only x and y of dst are written, whatever
    // its mask, so its z and w keep what they held.
    Emit(VMGI_OP_MAD, VMGI_Masked(dst, dst.writeMask & VMGI_MASK_XY),
         {VMGI_Swizzled(matrix, VMGI_Swizzle(2, 3, 2, 3)), ShaderTrans_Replicated(perturbation, 1),
          moved});
}

void ShaderTransPS1x::BumpedSample(const Instruction& instruction, uint32_t stage,
                                   const VMGIEmitOperand& source, const VMGIEmitOperand& dst) {
    const VMGIEmitOperand moved = Scratch();
    // What the matrix doesn't move: w divides where the stage is projected.
    Emit(VMGI_OP_MOV, moved, {TexCoord(stage)});
    Bump(stage, moved, TexCoord(stage), source);
    SampleStage(stage, dst, moved);
    // The texel is multiplied by source.z * scale.x + scale.y, clamped to 0 to 1. With a scale of
    // (0.5, 0.25), a source z of 1 gives 0.75, and a z of 2 gives 1.25, which becomes 1.
    if (instruction.Opcode() == LEGACY_OP_TEXBEML) {
        const VMGIEmitOperand luminance = Scratch();
        const VMGIEmitOperand scale = VMGIEmit_StateRefIndexed(program_, COMBINER_BUMPENVL, stage);
        Emit(VMGI_OP_MAD, VMGI_Saturated(VMGI_Masked(luminance, VMGI_MASK_X)),
             {ShaderTrans_Replicated(scale, 0), ShaderTrans_Replicated(source, 2),
              ShaderTrans_Replicated(scale, 1)});
        // dst carries the instruction's write mask. To be read as a source it is opened to all
        // four components.
        Emit(VMGI_OP_MUL, dst,
             {VMGI_Masked(dst, VMGI_MASK_XYZW), ShaderTrans_Replicated(luminance, 0)});
    }
    ColorKey(stage, dst);
}

// 2 (N * E) / (N * N) N - E
VMGIEmitOperand ShaderTransPS1x::Reflected(const VMGIEmitOperand& normal,
                                           const VMGIEmitOperand& eye) {
    // One scratch register holds everything: w the reciprocal of N * N, x the factor that grows
    // step by step. The normal needn't have unit length because of the division. For N = (0, 0, 2)
    // and E = (0, 1, 1), w is 0.25, x goes from 2 to 0.5 to 1, and the result is (0, -1, 1).
    const VMGIEmitOperand result = Scratch();
    const VMGIEmitOperand x = VMGI_Masked(result, VMGI_MASK_X);
    const VMGIEmitOperand w = VMGI_Masked(result, VMGI_MASK_W);
    const VMGIEmitOperand factor = ShaderTrans_Replicated(result, 0);
    Emit(VMGI_OP_DP3, w, {normal, normal});
    Emit(VMGI_OP_RCP, w, {ShaderTrans_Replicated(result, 3)});
    Emit(VMGI_OP_DP3, x, {normal, eye});
    Emit(VMGI_OP_MUL, x, {ShaderTrans_Replicated(result, 3), factor});
    Emit(VMGI_OP_ADD, x, {factor, factor});
    // This overwrites the factor in x, so it must be the last instruction to read it.
    Emit(VMGI_OP_MAD, VMGI_Masked(result, VMGI_MASK_XYZ), {factor, normal, VMGI_Negated(eye)});
    return result;
}

// The depth is x / y; 1 where y is 0.
void ShaderTransPS1x::EmitDepthRatio(const VMGIEmitOperand& ratio, uint8_t numerator,
                                     uint8_t denominator) {
    const VMGIEmitOperand result = Scratch();
    const VMGIEmitOperand isZero = Scratch();
    const VMGIEmitOperand x = VMGI_Masked(result, VMGI_MASK_X);
    const VMGIEmitOperand divisor = ShaderTrans_Replicated(ratio, denominator);
    // The test is made on the divisor itself, before the division. Whatever the reciprocal of 0
    // gives is then dropped by the selection at the end.
    Emit(VMGI_OP_EQ, isZero, {divisor, Literal(0)});
    Emit(VMGI_OP_RCP, x, {divisor});
    // The clamp keeps the depth in 0 to 1: 0.3 / 0.6 gives 0.5, while 3 / 2 gives 1.
    Emit(VMGI_OP_MUL, VMGI_Saturated(x),
         {ShaderTrans_Replicated(ratio, numerator), ShaderTrans_Replicated(result, 0)});
    Emit(VMGI_OP_MOVC, VMGIEmit_DepthOutput(program_), {isZero, Literal(1), result});
}

// ---- Texture matrices ----

bool ShaderTransPS1x::MatrixRow(const Instruction& instruction, uint32_t stage,
                                const VMGIEmitOperand& source) {
    // Two rows are the most that come before the last instruction.
    const uint32_t most = instruction.Opcode() == LEGACY_OP_TEXM3X2PAD ? 1 : 2;
    // A two row matrix has one row before its last instruction, a three row matrix two. One more
    // is refused, and so is a TEXM3X2PAD after any other row.
    if (matrixRows_ >= most) {
        return false;
    }
    // The first row starts the matrix. The register has to last until MatrixEnd, several
    // instructions later, so it is allocated here and freed there. Starting from (0, 0, 0, 1)
    // leaves z at 0 if there are only two rows, and makes a division by w harmless.
    if (matrixRows_ == 0) {
        matrix_ = VMGIEmit_AllocTemp(program_);
        Emit(VMGI_OP_MOV, matrix_, {VMGIEmit_ImmFloat(program_, {0.0f, 0.0f, 0.0f, 1.0f})});
    }
    // Row 0 goes to x and row 1 to y: the masks are 1 and 2. The coordinates are those of this
    // instruction's own stage, so each row uses another set if the stages differ.
    Emit(VMGI_OP_DP3, VMGI_Masked(matrix_, static_cast<uint8_t>(1u << matrixRows_++)),
         {TexCoord(stage), source});
    return true;
}

bool ShaderTransPS1x::MatrixEnd(const Instruction& instruction, uint32_t stage,
                                const VMGIEmitOperand& source) {
    const LegacyOpcode opcode = instruction.Opcode();
    const bool hasTwoRows = opcode == LEGACY_OP_TEXM3X2TEX || opcode == LEGACY_OP_TEXM3X2DEPTH;
    // The rows before this one must be exactly as many as the instruction needs. The last form
    // also reads the coordinates of the two stages before its own, and a stage below 2 would make
    // that unsigned subtraction wrap.
    if (matrixRows_ != (hasTwoRows ? 1 : 2) || (opcode == LEGACY_OP_TEXM3X3VSPEC && stage < 2)) {
        return false;
    }
    // The last row goes to y (mask 2) after one row, or to z (mask 4) after two. The count isn't
    // raised, as it is reset below.
    Emit(VMGI_OP_DP3, VMGI_Masked(matrix_, static_cast<uint8_t>(1u << matrixRows_)),
         {TexCoord(stage), source});
    switch (opcode) {
        case LEGACY_OP_TEXM3X2DEPTH:
            EmitDepthRatio(matrix_, 0, 1);
            break;
        // Here the three dot products are the result themselves, with the 1 from the start in w.
        case LEGACY_OP_TEXM3X3:
            Emit(VMGI_OP_MOV, Destination(instruction.dst), {matrix_});
            break;
        // The eye is the instruction's second source, one vector for all pixels if that is a
        // constant.
        case LEGACY_OP_TEXM3X3SPEC:
            SampleStage(stage, Destination(instruction.dst),
                        Reflected(matrix_, Source(instruction.src[1].token)));
            break;
        case LEGACY_OP_TEXM3X3VSPEC: {
            // The eye is in the fourth coordinates of the three rows.
            const VMGIEmitOperand eye = Scratch();
            // At stage 3 the eye is made of the w of coordinates 1, 2 and 3, in that order.
            for (uint32_t i = 0; i < 3; i++) {
                Emit(VMGI_OP_MOV, VMGI_Masked(eye, static_cast<uint8_t>(1u << i)),
                     {ShaderTrans_Replicated(TexCoord(stage - 2 + i), 3)});
            }
            SampleStage(stage, Destination(instruction.dst), Reflected(matrix_, eye));
            break;
        }
        // TEXM3X2TEX and TEXM3X3TEX use the rows as coordinates directly.
        default:
            SampleStage(stage, Destination(instruction.dst), matrix_);
    }
    // Without the reset the next matrix would be refused or would go on in a freed register.
    VMGIEmit_FreeTemp(program_, matrix_);
    matrixRows_ = 0;
    return true;
}

// ---- Versions 1.0 to 1.3 ----

bool ShaderTransPS1x::TextureInstruction(const Instruction& instruction) {
    const uint32_t stage = Legacy_RegisterNumber(instruction.dst);
    const LegacyOpcode opcode = instruction.Opcode();
    // The number indexes arrays of kRegisters entries further on, so it is checked before anything
    // uses it.
    if (instruction.info.dstCount == 0 || stage >= kRegisters) {
        return false;
    }
    const VMGIEmitOperand source =
        instruction.info.srcCount != 0 ? Source(instruction.src[0].token) : VMGIEmitOperand{};
    // These are handled before Destination is called: the pads, the depth form and texkill write
    // no texture register, and MatrixEnd asks for its destination itself where it has one.
    switch (opcode) {
        case LEGACY_OP_TEXM3X2PAD:
        case LEGACY_OP_TEXM3X3PAD:
            return MatrixRow(instruction, stage, source);
        case LEGACY_OP_TEXM3X2TEX:
        case LEGACY_OP_TEXM3X2DEPTH:
        case LEGACY_OP_TEXM3X3TEX:
        case LEGACY_OP_TEXM3X3:
        case LEGACY_OP_TEXM3X3SPEC:
        case LEGACY_OP_TEXM3X3VSPEC:
            return MatrixEnd(instruction, stage, source);
        case LEGACY_OP_TEXKILL:
            // Only x, y and z can kill the pixel; w is masked out. What is tested is the stage's
            // coordinates, not a sampled colour.
            ShaderTransInst_Kill(&base_, Legacy_WriteMask(instruction.dst) & VMGI_MASK_XYZ,
                                 TexCoord(stage));
            return true;
        case LEGACY_OP_TEXDEPTH:
        case LEGACY_OP_BEM:
            return true;
        default:
            break;
    }

    const VMGIEmitOperand dst = Destination(instruction.dst);
    switch (opcode) {
        case LEGACY_OP_TEXCOORD:
            // Coordinates read as a colour are clamped to 0 to 1 and get an alpha of 1: (1.5,
            // -0.2, 0.5, 3) becomes (1, 0, 0.5, 1).
            Emit(VMGI_OP_MOV, VMGI_Saturated(VMGI_Masked(dst, dst.writeMask & VMGI_MASK_XYZ)),
                 {TexCoord(stage)});
            Emit(VMGI_OP_MOV, VMGI_Masked(dst, dst.writeMask & VMGI_MASK_W), {Literal(1)});
            return true;
        case LEGACY_OP_TEX:
            SampleStage(stage, dst, TexCoord(stage));
            ColorKey(stage, dst);
            return true;
        case LEGACY_OP_TEXBEM:
        case LEGACY_OP_TEXBEML:
            BumpedSample(instruction, stage, source, dst);
            return true;
        // Alpha becomes the x coordinate and red the y coordinate. The next case does the same
        // with green and blue.
        case LEGACY_OP_TEXREG2AR:
            SampleStage(stage, dst, VMGI_Swizzled(source, VMGI_Swizzle(3, 0, 2, 3)));
            return true;
        case LEGACY_OP_TEXREG2GB:
            SampleStage(stage, dst, VMGI_Swizzled(source, VMGI_Swizzle(1, 2, 2, 3)));
            return true;
        case LEGACY_OP_TEXREG2RGB:
            SampleStage(stage, dst, source);
            return true;
        case LEGACY_OP_TEXDP3:
            Emit(VMGI_OP_DP3, dst, {TexCoord(stage), source});
            return true;
        // The dot product is x of a lookup in one dimension. The other components are set first,
        // to y = z = 0 and w = 1, so that a projected stage divides by 1.
        case LEGACY_OP_TEXDP3TEX: {
            const VMGIEmitOperand coordinates = Scratch();
            Emit(VMGI_OP_MOV, coordinates, {VMGIEmit_ImmFloat(program_, {0.0f, 0.0f, 0.0f, 1.0f})});
            Emit(VMGI_OP_DP3, VMGI_Masked(coordinates, VMGI_MASK_X), {TexCoord(stage), source});
            SampleStage(stage, dst, coordinates);
            return true;
        }
        default:
            return false;
    }
}

// ---- Version 1.4 ----

// texcrd divides by z or w if the source says so.
void ShaderTransPS1x::Coordinates14(const Instruction& instruction, const VMGIEmitOperand& source,
                                    const VMGIEmitOperand& dst) {
    // The division is done here with instructions, as no sample follows that could do it. With DZ,
    // (2, 4, 2) becomes (1, 2, 1).
    const uint32_t modifier = Legacy_SourceModifier(instruction.src[0].token);
    if (modifier != LEGACY_MOD_DZ && modifier != LEGACY_MOD_DW) {
        Emit(VMGI_OP_MOV, dst, {source});
        return;
    }
    const VMGIEmitOperand reciprocal = Scratch();
    Emit(VMGI_OP_RCP, VMGI_Masked(reciprocal, VMGI_MASK_X),
         {ShaderTrans_Replicated(source, modifier == LEGACY_MOD_DZ ? 2 : 3)});
    Emit(VMGI_OP_MUL, dst, {source, ShaderTrans_Replicated(reciprocal, 0)});
}

// The destination's number is also the stage to sample, while the coordinates come from the
// source, which may be another register. Unlike in the older versions, the division is asked for
// by the source's modifier and not by the stage's state.
bool ShaderTransPS1x::TextureInstruction14(const Instruction& instruction) {
    const uint32_t number = Legacy_RegisterNumber(instruction.dst);
    if (instruction.info.dstCount == 0 || number >= kRegisters) {
        return false;
    }
    const VMGIEmitOperand source =
        instruction.info.srcCount != 0 ? Source(instruction.src[0].token) : VMGIEmitOperand{};
    switch (instruction.Opcode()) {
        case LEGACY_OP_TEXCOORD:
            Coordinates14(instruction, source, Destination(instruction.dst));
            return true;
        case LEGACY_OP_TEX: {
            // The division is the sample's, which divides by w.
            const uint32_t modifier = Legacy_SourceModifier(instruction.src[0].token);
            // A projected sample divides by w only, so for DZ the z component is copied into w.
            // For DW the source is right as it is.
            const bool byZ = modifier == LEGACY_MOD_DZ;
            const VMGIEmitOperand dst = Destination(instruction.dst);
            Sample(number, dst, byZ ? VMGI_Swizzled(source, VMGI_Swizzle(0, 1, 2, 2)) : source,
                   byZ || modifier == LEGACY_MOD_DW);
            ColorKey(number, dst);
            return true;
        }
        // The first source is the coordinates and the second the perturbation. The matrix is that
        // of the stage with the destination's number.
        case LEGACY_OP_BEM:
            Bump(number, Destination(instruction.dst), source, Source(instruction.src[1].token));
            return true;
        // In this version the register itself is tested, not the coordinates of a stage.
        case LEGACY_OP_TEXKILL:
            ShaderTransInst_Kill(&base_, Legacy_WriteMask(instruction.dst) & VMGI_MASK_XYZ,
                                 Register(Legacy_RegisterType(instruction.dst), number));
            return true;
        case LEGACY_OP_TEXDEPTH:
            // The depth is r divided by g. For other registers the instruction is accepted and
            // emits nothing.
            if (number == 5) {  // r5 alone can be the depth
                EmitDepthRatio(Register(LEGACY_REG_TEMP, number), 0, 1);
            }
            return true;
        default:  // the older versions' instructions do nothing here
            // Other opcodes, those below TEXBEM or with another mapping, make the translation
            // fail.
            return instruction.Opcode() >= LEGACY_OP_TEXBEM &&
                   instruction.info.mapping == LegacyMapping::Own;
    }
}
