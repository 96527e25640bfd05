/*
 * Writes texture samples and pixel discards. A sample first becomes one of the legacy opcodes,
 * chosen by the guest's opcode and its kind. The machine's options then decide whether that
 * instruction is written as it is, with the sampler alone, or turned into the model 4 form, for
 * which a resource is declared and the division by w takes instructions of its own.
 */
#include "mks/lib/shaders/shaderTransInst.h"

#include "lib/panic/panic.h"

namespace {

using Sources = ShaderTransSampleSources;

// Only tex looks at the kind; one that is neither projected nor biased samples plainly.
VMGIOpcode LegacySample(LegacyOpcode opcode, uint32_t kind) {
    switch (opcode) {
        case LEGACY_OP_TEX:
            return kind == SHADERTRANS_SAMPLE_PROJECTED ? VMGI_OP_TXP
                   : kind == SHADERTRANS_SAMPLE_BIASED  ? VMGI_OP_TXB
                                                        : VMGI_OP_TEX;
        case LEGACY_OP_TEXLDD:
            return VMGI_OP_TXD;
        case LEGACY_OP_TEXLDL:
            return VMGI_OP_TXL;
        default:
            NOT_REACHED();
    }
}

void EmitLegacy(VMGIProgram* program, VMGIOpcode opcode, ShaderTransTarget target,
                const Sources& sources, const VMGIEmitOperand& dst) {
    const bool gradients = opcode == VMGI_OP_TXD;
    // The counts must match the operands written below: coordinates and sampler, and two gradients
    // more for TXD. The order counts too: the extra token with the target, the destination, then
    // the sources with the sampler last.
    const uint32_t position =
        VMGIEmit_BeginInstruction(program, opcode, dst.saturate, false, 1, gradients ? 4 : 2);
    VMGIEmit_ExtraToken(program, position, target);
    VMGIEmit_DstOperand(program, dst);
    VMGIEmit_SrcOperand(program, sources.coordinates);
    if (gradients) {
        VMGIEmit_SrcOperand(program, sources.gradientX);
        VMGIEmit_SrcOperand(program, sources.gradientY);
    }
    VMGIEmit_SrcOperand(program, sources.sampler);
    VMGIEmit_EndInstruction(program, position);
}

void EmitResource(ShaderTransBase* context, VMGIOpcode opcode, ShaderTransTarget target,
                  bool comparison, const Sources& sources, const VMGIEmitOperand& dst) {
    VMGIProgram* program = context->program;
    VMGIResourceInfo info;
    // The depth target has no dimension of its own and is declared as 2D; the other targets'
    // numbers carry over unchanged.
    info.dimension = target == SHADERTRANS_TARGET_DEPTH
                         ? VMGI_RESOURCE_2D
                         : static_cast<VMGIResourceDimension>(target);
    info.returnType.fill(VMGI_RETURN_FLOAT);
    // The resource gets the sampler's number, as a legacy shader has one texture for each sampler.
    VMGIEmitOperand resource = VMGIEmit_DeclareResource(program, sources.sampler.index0, info);
    if (comparison) {
        resource = VMGI_Swizzled(resource, VMGI_SWIZZLE_XXXX);  // there is one result
    }

    VMGIEmitOperand coordinates = sources.coordinates;
    // The model 4 samples have no projected form. 1/w goes to divided.w and then scales x, y and
    // z, so (2, 4, 1, 2) becomes (1, 2, 0.5, 0.5). z has to be scaled as well, because it is the
    // reference value of a comparison.
    if (opcode == VMGI_OP_TXP) {
        const VMGIEmitOperand divided = ShaderTrans_GetScratch(context);
        VMGIEmit_Instruction(program, VMGI_OP_RCP, {VMGI_Masked(divided, VMGI_MASK_W)},
                             {ShaderTrans_Replicated(coordinates, 3)});
        VMGIEmit_Instruction(program, VMGI_OP_MUL, {VMGI_Masked(divided, VMGI_MASK_XYZ)},
                             {coordinates, ShaderTrans_Replicated(divided, 3)});
        coordinates = divided;
    }
    const VMGIEmitOperand reference = ShaderTrans_Replicated(coordinates, 2);
    const VMGIEmitOperand level = ShaderTrans_Replicated(coordinates, 3);
    const VMGIEmitOperand& sampler = sources.sampler;
    switch (opcode) {
        case VMGI_OP_TXB:
            VMGIEmit_Instruction(program, VMGI_OP_SAMPLE_B, {dst},
                                 {coordinates, resource, sampler, level});
            break;
        case VMGI_OP_TXD:
            VMGIEmit_Instruction(
                program, VMGI_OP_SAMPLE_D, {dst},
                {coordinates, resource, sampler, sources.gradientX, sources.gradientY});
            break;
        case VMGI_OP_TXL:
            // SAMPLE_C_LZ takes the reference value but no level: it reads level 0, and w isn't
            // used.
            VMGIEmit_Instruction(program, comparison ? VMGI_OP_SAMPLE_C_LZ : VMGI_OP_SAMPLE_L,
                                 {dst},
                                 {coordinates, resource, sampler, comparison ? reference : level});
            break;
        default:
            if (comparison) {
                VMGIEmit_Instruction(program, VMGI_OP_SAMPLE_C, {dst},
                                     {coordinates, resource, sampler, reference});
            } else {
                VMGIEmit_Instruction(program, VMGI_OP_SAMPLE, {dst},
                                     {coordinates, resource, sampler});
            }
    }
}

}  // namespace

ShaderTransTarget ShaderTransInst_SamplerTarget(const ShaderTransOptions& options,
                                                StateFFPSamplerKind kind) {
    switch (kind) {
        case STATEFFP_SAMPLER_VOLUME:
            return SHADERTRANS_TARGET_VOLUME;
        case STATEFFP_SAMPLER_CUBE:
            return SHADERTRANS_TARGET_CUBE;
        case STATEFFP_SAMPLER_DEPTH:
            // The depth target makes the legacy instruction compare. The model 4 form says so by
            // its opcode, and its target stays 2D.
            return options.emulateLegacyTex ? SHADERTRANS_TARGET_2D : SHADERTRANS_TARGET_DEPTH;
        default:
            return SHADERTRANS_TARGET_2D;
    }
}

void ShaderTransInst_TexSample(ShaderTransBase* context, LegacyOpcode opcode, uint32_t kind,
                               ShaderTransTarget target, bool comparison,
                               const ShaderTransSampleSources& sources,
                               const VMGIEmitOperand& dst) {
    const VMGIOpcode legacy = LegacySample(opcode, kind);
    if (context->options.emulateLegacyTex) {
        EmitResource(context, legacy, target, comparison, sources, dst);
    } else {
        EmitLegacy(context->program, legacy, target, sources, dst);
    }
}

void ShaderTransInst_Kill(ShaderTransBase* context, uint8_t mask, const VMGIEmitOperand& source) {
    // A component that reads the same value as an earlier one adds nothing.
    uint8_t seen = 0;
    std::array<unsigned, 4> tested{};
    size_t count = 0;
    uint8_t testedMask = 0;
    for (unsigned c = 0; c < 4; c++) {
        // With swizzle xyzz and mask xyzw, w selects z again and is skipped: testedMask is 7 and
        // tested holds 0, 1 and 2, so one LT and two ORs follow.
        const unsigned selector = source.swizzle >> 2 * c & 3;
        if ((mask >> c & 1) != 0 && (seen >> selector & 1) == 0) {
            seen = static_cast<uint8_t>(seen | 1u << selector);
            testedMask = static_cast<uint8_t>(testedMask | 1u << c);
            tested[count++] = c;
        }
    }
    // With an empty mask nothing can be negative, and tested[0] below would name a component that
    // was never tested.
    if (count == 0) {
        return;
    }
    VMGIProgram* program = context->program;
    const VMGIEmitOperand negative = ShaderTrans_GetScratch(context);
    VMGIEmit_Instruction(program, VMGI_OP_LT, {VMGI_Masked(negative, testedMask)},
                         {source, VMGIEmit_ImmFloat(program, {0.0f})});
    VMGIEmitOperand any = ShaderTrans_Replicated(negative, tested[0]);
    for (size_t i = 1; i < count; i++) {
        // The OR writes the component that `any` reads, so each round adds one more truth value to
        // those before.
        VMGIEmit_Instruction(program, VMGI_OP_OR,
                             {VMGI_Masked(negative, static_cast<uint8_t>(1u << tested[0]))},
                             {any, ShaderTrans_Replicated(negative, tested[i])});
    }
    any.testNonZero = true;
    VMGIEmit_Instruction(program, VMGI_OP_DISCARDC, {}, {any});
}
