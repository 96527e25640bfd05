/*
 * Translates a fixed-function pixel key into a complete pixel program. EmitStages walks the
 * texture stages up to the first inactive one, samples where needed and combines the results into
 * one running colour. EmitEnd then fills in components that no stage wrote, applies the alpha
 * test, specular, fog and gamma, and writes the output. The stage context carries the colour, bump
 * offsets and premodulated values from step to step, so EmitStages has to succeed before EmitEnd
 * runs.
 */
#include "mks/lib/stateFFP/stateFFPTransPS.h"

#include <utility>

#include "mks/lib/shaders/shaderTransInst.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"
#include "mks/lib/stateFFP/stateFFPTransTSS.h"

namespace {

// What a bump-map stage has left for the next one.
struct Bump {
    // An operand with a null file means that nothing was left; SampleStage tests each of the two
    // separately.
    VMGIEmitOperand offset;
    VMGIEmitOperand luminance;
};

class PixelProgram {
  public:
    PixelProgram(VMGIProgram* program, const StateFFPPixelKey& key,
                 const ShaderTransOptions& options)
        : program_(program), key_(key) {
        // The sampling helpers and the combiner code append to the same program, so their
        // instructions come out in the order of the calls here.
        trans_.program = program;
        trans_.options = options;
        context_.program = program;
    }

    bool EmitStages();
    void EmitEnd();

  private:
    void SampleStage(uint32_t stage, const StateFFPStageRecipes& recipes, uint8_t carried,
                     const Bump& bump);
    // Returns `offset` itself, overwritten with the sum. The register still belongs to the caller,
    // which frees it after the stage.
    VMGIEmitOperand OffsetCoordinates(const VMGIEmitOperand& coordinates,
                                      const VMGIEmitOperand& offset, bool projected);

    VMGIProgram* program_;
    const StateFFPPixelKey& key_;
    ShaderTransBase trans_;
    StateFFPPixelContext context_{};
};

// The offset is in the units of the finished coordinates, so they are divided first.
VMGIEmitOperand PixelProgram::OffsetCoordinates(const VMGIEmitOperand& coordinates,
                                                const VMGIEmitOperand& offset, bool projected) {
    if (!projected) {
        VMGIEmit_Instruction(program_, VMGI_OP_ADD, {offset}, {offset, coordinates});
        return offset;
    }
    const VMGIEmitOperand divided = VMGIEmit_AllocTemp(program_);
    // w briefly holds the reciprocal, and the multiplication then overwrites it. Coordinates (2,
    // 4, 0, 2) become (1, 2, 0, 1), and an offset of (0.1, 0) moves them to (1.1, 2).
    VMGIEmit_Instruction(program_, VMGI_OP_RCP, {VMGI_Masked(divided, VMGI_MASK_W)},
                         {VMGI_Swizzled(coordinates, VMGI_SWIZZLE_WWWW)});
    VMGIEmit_Instruction(program_, VMGI_OP_MUL, {divided},
                         {coordinates, VMGI_Swizzled(divided, VMGI_SWIZZLE_WWWW)});
    VMGIEmit_Instruction(program_, VMGI_OP_ADD, {offset}, {offset, divided});
    VMGIEmit_FreeTemp(program_, divided);
    return offset;
}

void PixelProgram::SampleStage(uint32_t stage, const StateFFPStageRecipes& recipes, uint8_t carried,
                               const Bump& bump) {
    // If only the premodulation needs the texel, its register goes straight into the premodulated
    // slot and is multiplied in place further down. If the stage reads the texture too, a second
    // register is allocated there, so that the plain texel survives.
    const VMGIEmitOperand texel = VMGIEmit_AllocTemp(program_);
    (recipes.usesTexture ? context_.texel : context_.premodulated) = texel;

    bool projected = (key_.shared.projectedMask >> stage & 1) != 0;
    ShaderTransSampleSources sources;
    sources.coordinates =
        VMGIEmit_DeclareInput(program_, VMGI_SEMANTIC_GENERIC, stage, VMGI_INTERPOLATION_LINEAR);
    if (bump.offset.file != VMGI_FILE_NULL) {
        sources.coordinates = OffsetCoordinates(sources.coordinates, bump.offset, projected);
        // The division has already happened, and sampling with projection would divide again.
        projected = false;
    }
    const StateFFPSamplerKind kind = StateFFP_SamplerKind(key_, stage);
    const bool comparison = kind == STATEFFP_SAMPLER_DEPTH;
    sources.sampler = VMGIEmit_DeclareSampler(program_, stage, comparison);
    ShaderTransInst_TexSample(
        &trans_, LEGACY_OP_TEX, projected ? SHADERTRANS_SAMPLE_PROJECTED : SHADERTRANS_SAMPLE_PLAIN,
        ShaderTransInst_SamplerTarget(trans_.options, kind), comparison, sources, texel);
    ShaderTrans_ResetScratch(&trans_);
    // The key is compared with the texel as sampled, so this must come before the luminance
    // changes it.
    StateFFP_EmitColorKeyDiscard(program_, key_.stages[stage], stage, texel);
    if (bump.luminance.file != VMGI_FILE_NULL) {
        VMGIEmit_Instruction(program_, VMGI_OP_MUL, {texel},
                             {texel, VMGI_Swizzled(bump.luminance, VMGI_SWIZZLE_XXXX)});
    }
    if (carried != 0) {
        if (context_.premodulated.file == VMGI_FILE_NULL) {
            context_.premodulated = VMGIEmit_AllocTemp(program_);
        }
        // The mask of 0 makes PreviousSource return the real previous colour instead of the
        // premodulated register that is being written.
        VMGIEmit_Instruction(program_, VMGI_OP_MUL, {context_.premodulated},
                             {texel, StateFFP_PreviousSource(context_, carried, 0)});
    }
}

bool PixelProgram::EmitStages() {
    uint8_t carried = 0;  // components that the previous stage premodulates
    for (uint32_t i = 0; i < STATEFFP_TEXTURE_STAGES && StateFFP_IsStageActive(key_, i); i++) {
        const StateFFPStageRecipes recipes = StateFFP_AnalyzeStage(key_, i);
        // This stage may leave others.
        Bump bump{std::exchange(context_.bumpOffset, {}), std::exchange(context_.luminance, {})};
        // A stage that doesn't read its texture is still sampled if the previous one premodulates,
        // since the product needs this stage's texel.
        if (recipes.usesTexture || carried != 0) {
            SampleStage(i, recipes, carried, bump);
        }
        // Colour goes before alpha: it writes only x, y and z, so both passes still find the
        // previous stage's alpha in w. A recipe that writes alpha itself makes the second pass
        // unnecessary.
        if (!StateFFP_EmitCombiner(&context_, recipes.color, key_, i, StateFFPPass::Color,
                                   carried) ||
            (!recipes.color.writesAlpha && !StateFFP_EmitCombiner(&context_, recipes.alpha, key_, i,
                                                                  StateFFPPass::Alpha, carried))) {
            return false;
        }
        // The bump operands freed here are those taken over from the previous stage. What this
        // stage left in the context stays allocated for the next one.
        for (VMGIEmitOperand* slot :
             {&context_.premodulated, &context_.texel, &bump.offset, &bump.luminance}) {
            StateFFP_ReleaseTemp(&context_, slot);
        }
        carried = recipes.premodulateMask;
    }
    return true;
}

void PixelProgram::EmitEnd() {
    // Components that no stage has written take the diffuse colour. Without an active stage that
    // is all four; after a lone bump stage whose alpha operation does write, it is x, y and z.
    const uint8_t missing = ~context_.writtenMask & VMGI_MASK_XYZW;
    if (missing != 0) {
        const VMGIEmitOperand diffuse = StateFFP_PreviousSource(context_, missing, 0);
        VMGIEmit_Instruction(program_, VMGI_OP_MOV, {StateFFP_CurrentDest(&context_, missing)},
                             {diffuse});
        StateFFP_FinishWrites(&context_);
    }
    const VMGIEmitOperand& color = context_.current;
    // The test sees the colour as the stages left it. Everything after it modifies the same
    // register in place, so the order of these calls is the order of the effects.
    StateFFP_EmitAlphaTest(program_, key_, color);
    if (StateFFP_NeedsFogOrSpecular(key_.shared)) {
        StateFFP_EmitSpecularAndFog(program_, key_.shared, color, StateFFP_ColorInput(program_, 1));
    }
    StateFFP_EmitOutputGamma(program_, key_, color);
    VMGIEmit_Instruction(program_, VMGI_OP_MOV,
                         {VMGIEmit_DeclareOutput(program_, VMGI_SEMANTIC_COLOR, 0)}, {color});
    VMGIEmit_Instruction(program_, VMGI_OP_END, {}, {});
}

}  // namespace

bool StateFFP_EmitPixelProgram(VMGIProgram* program, const StateFFPPixelKey& key,
                               const ShaderTransOptions& options) {
    PixelProgram pixel(program, key, options);
    if (!pixel.EmitStages()) {
        return false;
    }
    pixel.EmitEnd();
    return true;
}
