/*
 * Describes each texture combiner as a recipe, an opcode with up to three arguments and a scale,
 * and turns recipes into instructions. A stage is first analysed, which tells the caller whether a
 * texel is needed; once that is in the context, the colour and alpha passes are emitted. The
 * context keeps the running colour in one register, with masks for the components already written
 * and those being written. Where nothing has been written yet, the previous colour is the diffuse
 * one. Bump stages leave the colour alone and store an offset, and perhaps a luminance, for the
 * stage after them.
 */
#include "mks/lib/stateFFP/stateFFPTransTSS.h"

#include <algorithm>
#include <optional>

#include "lib/svga/svga3dNames.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"

namespace {

// Of an argument's six bits.
constexpr uint32_t kSourceMask = 0xF;
constexpr uint32_t kAlphaReplicate = 0x10;
constexpr uint32_t kComplement = 0x20;

using Arg = StateFFPRecipeArg;
using Source = StateFFPArgSource;
using Recipe = StateFFPCombinerRecipe;

constexpr Arg arg0{.source = Source::Arg0};
constexpr Arg arg1{.source = Source::Arg1};
constexpr Arg arg2{.source = Source::Arg2};
constexpr Arg arg1Alpha{.source = Source::Arg1, .alphaReplicate = true};
constexpr Arg arg1Rest{.source = Source::Arg1, .complement = true};
constexpr Arg arg1AlphaRest{.source = Source::Arg1, .alphaReplicate = true, .complement = true};
// The bias only subtracts 0.5; the doubling to a range of -1 to 1 is left to a recipe's scale.
constexpr Arg arg1Signed{.source = Source::Arg1, .bias = true};
constexpr Arg arg2Signed{.source = Source::Arg2, .bias = true};

// Arguments must be filled from the front, because StateFFP_EmitCombiner stops at the first one
// without a source.
constexpr Recipe Instruction(VMGIOpcode opcode, Arg a, Arg b = {}, Arg c = {}, float scale = 1) {
    return {.kind = StateFFPCombinerKind::Instruction,
            .opcode = opcode,
            .args = {a, b, c},
            .scale = scale};
}
// Gives factor * arg1 + (1 - factor) * arg2, with the factor taken from the source's alpha.
constexpr Recipe Blend(Source factor) {
    return Instruction(VMGI_OP_LRP, {.source = factor, .alphaReplicate = true}, arg1, arg2);
}
// The texture argument is never emitted as an operand. It is listed so that ReadsTexture reports
// it and the stage gets sampled.
constexpr Recipe Bump(StateFFPCombinerKind kind) {
    return {.kind = kind, .args = {Arg{.source = Source::Texture}}};
}

// By SVGA3dTextureCombiner. Those without a recipe select the first argument.
constexpr std::array<Recipe, SVGA3D_TC_LERP + 1> recipes = [] {
    std::array<Recipe, SVGA3D_TC_LERP + 1> table{};
    table[SVGA3D_TC_INVALID] = Instruction(VMGI_OP_MOV, arg1);
    table[SVGA3D_TC_SELECTARG1] = Instruction(VMGI_OP_MOV, arg1);
    table[SVGA3D_TC_SELECTARG2] = Instruction(VMGI_OP_MOV, arg2);
    table[SVGA3D_TC_MODULATE] = Instruction(VMGI_OP_MUL, arg1, arg2);
    table[SVGA3D_TC_ADD] = Instruction(VMGI_OP_ADD, arg1, arg2);
    table[SVGA3D_TC_ADDSIGNED] = Instruction(VMGI_OP_ADD, arg1, arg2Signed);
    table[SVGA3D_TC_SUBTRACT] =
        Instruction(VMGI_OP_ADD, arg1, {.source = Source::Arg2, .negate = true});
    table[SVGA3D_TC_BLENDTEXTUREALPHA] = Blend(Source::Texture);
    table[SVGA3D_TC_BLENDDIFFUSEALPHA] = Blend(Source::Diffuse);
    table[SVGA3D_TC_BLENDCURRENTALPHA] = Blend(Source::Previous);
    table[SVGA3D_TC_BLENDFACTORALPHA] = Blend(Source::Factor);
    table[SVGA3D_TC_MODULATE2X] = Instruction(VMGI_OP_MUL, arg1, arg2, {}, 2);
    table[SVGA3D_TC_MODULATE4X] = Instruction(VMGI_OP_MUL, arg1, arg2, {}, 4);
    table[SVGA3D_TC_DSDT] = Bump(StateFFPCombinerKind::BumpOffset);
    // The scale of 4 makes up for two biased arguments, as 4 * (a - 0.5) * (b - 0.5) = (2a - 1) *
    // (2b - 1). Two arguments of (1, 0.5, 0.5) give 0.25 * 4 = 1.
    table[SVGA3D_TC_DOTPRODUCT3] = Instruction(VMGI_OP_DP3, arg1Signed, arg2Signed, {}, 4);
    table[SVGA3D_TC_DOTPRODUCT3].writesAlpha = true;
    // Here arg1 is added whole, as a colour already multiplied by its alpha; only arg2 is
    // weighted, by 1 - the texture's alpha.
    table[SVGA3D_TC_BLENDTEXTUREALPHAPM] =
        Instruction(VMGI_OP_MAD, arg2,
                    {.source = Source::Texture, .alphaReplicate = true, .complement = true}, arg1);
    table[SVGA3D_TC_ADDSIGNED2X] = Instruction(VMGI_OP_ADD, arg1, arg2Signed, {}, 2);
    // arg1 + arg2 * (1 - arg1): two halves give 0.75, and inputs from 0 to 1 can't exceed 1.
    table[SVGA3D_TC_ADDSMOOTH] = Instruction(VMGI_OP_MAD, arg2, arg1Rest, arg1);
    table[SVGA3D_TC_PREMODULATE] = Instruction(VMGI_OP_MOV, arg1);
    // In its own stage the operation merely selects arg1. The flag makes the next stage multiply
    // that result by its texel, and its references to the previous colour then read the product.
    table[SVGA3D_TC_PREMODULATE].premodulate = true;
    table[SVGA3D_TC_MODULATEALPHA_ADDCOLOR] = Instruction(VMGI_OP_MAD, arg1Alpha, arg2, arg1);
    table[SVGA3D_TC_MODULATECOLOR_ADDALPHA] = Instruction(VMGI_OP_MAD, arg1, arg2, arg1Alpha);
    table[SVGA3D_TC_MODULATEINVALPHA_ADDCOLOR] =
        Instruction(VMGI_OP_MAD, arg1AlphaRest, arg2, arg1);
    table[SVGA3D_TC_MODULATEINVCOLOR_ADDALPHA] =
        Instruction(VMGI_OP_MAD, arg1Rest, arg2, arg1Alpha);
    table[SVGA3D_TC_BUMPENVMAPLUMINANCE] = Bump(StateFFPCombinerKind::BumpLuminance);
    // arg0 is the summand here, but in the next entry it is the blend factor.
    table[SVGA3D_TC_MULTIPLYADD] = Instruction(VMGI_OP_MAD, arg1, arg2, arg0);
    table[SVGA3D_TC_LERP] = Instruction(VMGI_OP_LRP, arg0, arg1, arg2);
    return table;
}();

// Operations beyond the table fall back to entry 0, so a value from the key can't index past the
// end.
const Recipe& RecipeOf(uint32_t op) { return recipes[op < recipes.size() ? op : 0]; }

// The argument's six bits.
uint32_t ResolveArg(Source source, const StateFFPPixelStage& stage, StateFFPPass pass) {
    // Only arguments 0 to 2 bring modifier bits from the key. The fixed sources are returned bare,
    // so the recipe's own flags alone apply to them.
    const bool color = pass == StateFFPPass::Color;
    switch (source) {
        case Source::Arg0:
            return color ? stage.colorArg0 : stage.alphaArg0;
        case Source::Arg1:
            return color ? stage.colorArg1 : stage.alphaArg1;
        case Source::Arg2:
            return color ? stage.colorArg2 : stage.alphaArg2;
        case Source::Diffuse:
            return SVGA3D_TA_DIFFUSE;
        case Source::Texture:
            return SVGA3D_TA_TEXTURE;
        case Source::Factor:
            return SVGA3D_TA_TFACTOR;
        case Source::Previous:
            return SVGA3D_TA_PREVIOUS;
        case Source::None:
            break;
    }
    return SVGA3D_TA_INVALID;
}

bool ReadsTexture(const Recipe& recipe, const StateFFPPixelStage& stage, StateFFPPass pass) {
    return std::any_of(recipe.args.begin(), recipe.args.end(), [&](const Arg& arg) {
        // The modifier bits are masked off first, so a complemented or alpha-replicated texture
        // counts as well.
        return (ResolveArg(arg.source, stage, pass) & kSourceMask) == SVGA3D_TA_TEXTURE;
    });
}

VMGIEmitOperand Sum(VMGIProgram* program, VMGIEmitOperand a, VMGIEmitOperand b) {
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    VMGIEmit_Instruction(program, VMGI_OP_ADD, {temp}, {a, b});
    return temp;
}

// Modifiers are applied in a fixed order: alpha replication, complements, bias, negation. Nothing
// is returned for an unknown source, which makes the whole pixel program fail.
std::optional<VMGIEmitOperand> EmitArg(StateFFPPixelContext* context, const Arg& arg,
                                       uint32_t value, uint32_t stage, uint8_t mask,
                                       uint8_t premodulateMask) {
    VMGIProgram* program = context->program;
    const bool alphaReplicate = arg.alphaReplicate || (value & kAlphaReplicate) != 0;
    VMGIEmitOperand source;
    switch (value & kSourceMask) {
        case SVGA3D_TA_TFACTOR:
            source = VMGIEmit_StateRef(program, DERIVED_TEXTUREFACTOR);
            break;
        case SVGA3D_TA_PREVIOUS:
            // A replicated alpha depends on w whatever the pass, so w decides which register is
            // read. After a stage that has written only x, y and z, the alpha still comes from the
            // diffuse colour.
            source = StateFFP_PreviousSource(*context, alphaReplicate ? uint8_t{VMGI_MASK_W} : mask,
                                             premodulateMask);
            break;
        case SVGA3D_TA_DIFFUSE:
            source = StateFFP_ColorInput(program, 0);
            break;
        case SVGA3D_TA_TEXTURE:
            source = context->texel;
            break;
        case SVGA3D_TA_SPECULAR:
            source = StateFFP_ColorInput(program, 1);
            break;
        case SVGA3D_TA_CONSTANT:
            source = VMGIEmit_StateRefIndexed(program, COMBINER_CONSTANT, stage);
            break;
        default:
            return std::nullopt;
    }
    if (alphaReplicate) {
        source = VMGI_Swizzled(source, VMGI_SWIZZLE_WWWW);
    }
    // The guest's complement and the recipe's are applied one after the other.
    for (const bool complement : {(value & kComplement) != 0, arg.complement}) {
        // If both are set, the value comes back: 1 - (1 - 0.3) = 0.3.
        if (complement) {
            source = Sum(program, VMGIEmit_ImmFloat(program, {1.0f}), VMGI_Negated(source));
        }
    }
    // The bias follows the complement: a complemented 0.2 becomes 0.8 and then 0.3.
    if (arg.bias) {
        source = Sum(program, source, VMGIEmit_ImmFloat(program, {-0.5f}));
    }
    return arg.negate ? VMGI_Negated(source) : source;
}

// The texel is a difference in u and v, and perhaps a luminance.
void EmitBump(StateFFPPixelContext* context, StateFFPCombinerKind kind, uint32_t stage) {
    VMGIProgram* program = context->program;
    const VMGIEmitOperand& texel = context->texel;
    const VMGIEmitOperand offset = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand xy = VMGI_Masked(offset, VMGI_MASK_XY);
    const VMGIEmitOperand matrix = VMGIEmit_StateRefIndexed(program, COMBINER_BUMPENVMAT, stage);
    // Ownership passes to the next stage, which takes the operand out of the context and frees it.
    // The slot must be empty at this point, or the register in it would be lost.
    context->bumpOffset = offset;
    // offset = matrix.xy * texel.x + matrix.zw * texel.y. A matrix of (0.5, 0, 0, 0.25) and a
    // texel of (0.2, 0.4) give (0.1, 0.1).
    VMGIEmit_Instruction(program, VMGI_OP_MUL, {xy},
                         {matrix, VMGI_Swizzled(texel, VMGI_SWIZZLE_XXXX)});
    VMGIEmit_Instruction(program, VMGI_OP_MAD, {xy},
                         {VMGI_Swizzled(matrix, VMGI_Swizzle(2, 3, 2, 3)),
                          VMGI_Swizzled(texel, VMGI_SWIZZLE_YYYY), offset});
    // The next stage adds all four components to its coordinates, so z and w must be 0 to leave
    // those unchanged.
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Masked(offset, VMGI_MASK_Z | VMGI_MASK_W)},
                         {VMGIEmit_ImmFloat(program, {0.0f})});
    if (kind == StateFFPCombinerKind::BumpLuminance) {
        context->luminance = VMGIEmit_AllocTemp(program);
        const VMGIEmitOperand scale = VMGIEmit_StateRefIndexed(program, COMBINER_BUMPENVL, stage);
        // Luminance = scale.x * texel.z + scale.y, clamped to 0 to 1: a scale of (0.5, 0.25) and a
        // texel z of 1 give 0.75.
        VMGIEmit_Instruction(
            program, VMGI_OP_MAD, {VMGI_Saturated(VMGI_Masked(context->luminance, VMGI_MASK_X))},
            {VMGI_Swizzled(scale, VMGI_SWIZZLE_XXXX), VMGI_Swizzled(texel, VMGI_SWIZZLE_ZZZZ),
             VMGI_Swizzled(scale, VMGI_SWIZZLE_YYYY)});
    }
}

}  // namespace

// The first stage for which this is false ends the chain, even if later ones are set up. Only the
// colour operation and its arguments decide, not those of alpha.
bool StateFFP_IsStageActive(const StateFFPPixelKey& key, uint32_t stage) {
    const StateFFPPixelStage& entry = key.stages[stage];
    if (entry.colorOp == SVGA3D_TC_DISABLE) {
        return false;
    }
    if (StateFFP_SamplerKind(key, stage) != STATEFFP_SAMPLER_NONE) {
        return true;
    }
    // Without a texture the operation must do without it.
    const bool arg1Textured = (entry.colorArg1 & kSourceMask) == SVGA3D_TA_TEXTURE;
    const bool arg2Textured = (entry.colorArg2 & kSourceMask) == SVGA3D_TA_TEXTURE;
    // Selecting one argument ignores the other, so a texture in the unused one does no harm.
    // SELECTARG2 with a texture in arg1 and diffuse in arg2 stays active.
    return (entry.colorOp == SVGA3D_TC_SELECTARG2 || !arg1Textured) &&
           (entry.colorOp == SVGA3D_TC_SELECTARG1 || !arg2Textured);
}

StateFFPStageRecipes StateFFP_AnalyzeStage(const StateFFPPixelKey& key, uint32_t stage) {
    const StateFFPPixelStage& entry = key.stages[stage];
    StateFFPStageRecipes result{};
    result.color = RecipeOf(entry.colorOp);
    result.usesTexture = ReadsTexture(result.color, entry, StateFFPPass::Color);
    result.premodulateMask = result.color.premodulate ? VMGI_MASK_XYZ : 0;
    // If the colour recipe writes alpha, the alpha recipe stays empty, and its texture use and
    // premodulation don't count.
    if (!result.color.writesAlpha) {
        result.alpha = RecipeOf(entry.alphaOp);
        result.usesTexture |= ReadsTexture(result.alpha, entry, StateFFPPass::Alpha);
        result.premodulateMask |= result.alpha.premodulate ? VMGI_MASK_W : 0;
    }
    return result;
}

// Walks the stages with the same conditions as PixelProgram::EmitStages, so the mask names exactly
// the stages sampled there; the two must change together. If stage 0 premodulates its diffuse
// colour and stage 1 is active without reading a texture, the mask is still 2.
uint8_t StateFFP_AnalyzeTextureStages(const StateFFPPixelKey& key, uint32_t* count) {
    uint8_t mask = 0;
    uint8_t carried = 0;
    uint32_t i = 0;
    for (; i < STATEFFP_TEXTURE_STAGES && StateFFP_IsStageActive(key, i); i++) {
        const StateFFPStageRecipes recipes = StateFFP_AnalyzeStage(key, i);
        if (recipes.usesTexture || carried != 0) {
            mask = static_cast<uint8_t>(mask | 1u << i);
        }
        carried = recipes.premodulateMask;
    }
    *count = i;
    return mask;
}

VMGIEmitOperand StateFFP_CurrentDest(StateFFPPixelContext* context, uint8_t mask) {
    // The components are only marked as pending. Until StateFFP_FinishWrites,
    // StateFFP_PreviousSource goes on answering by what earlier passes wrote.
    context->pendingMask |= mask;
    if (context->current.file == VMGI_FILE_NULL) {
        context->current = VMGIEmit_AllocTemp(context->program);
    }
    return VMGI_Masked(context->current, mask);
}

VMGIEmitOperand StateFFP_PreviousSource(const StateFFPPixelContext& context, uint8_t mask,
                                        uint8_t premodulateMask) {
    // One shared component is enough for either choice, so a mask should hold components that are
    // written together: x, y and z, or w. The premodulated register comes before the running
    // colour.
    if ((mask & premodulateMask) != 0) {
        return context.premodulated;
    }
    return (mask & context.writtenMask) != 0 ? context.current
                                             : StateFFP_ColorInput(context.program, 0);
}

void StateFFP_FinishWrites(StateFFPPixelContext* context) {
    context->writtenMask |= context->pendingMask;
    context->pendingMask = 0;
}

void StateFFP_ReleaseTemp(StateFFPPixelContext* context, VMGIEmitOperand* slot) {
    // The slot is emptied after the release, so releasing it again does nothing.
    if (slot->file != VMGI_FILE_NULL) {
        VMGIEmit_FreeTemp(context->program, *slot);
        *slot = {};
    }
}

bool StateFFP_EmitCombiner(StateFFPPixelContext* context, const StateFFPCombinerRecipe& recipe,
                           const StateFFPPixelKey& key, uint32_t stage, StateFFPPass pass,
                           uint8_t premodulateMask) {
    VMGIProgram* program = context->program;
    const uint8_t passMask = pass == StateFFPPass::Color ? VMGI_MASK_XYZ : VMGI_MASK_W;
    if (recipe.kind != StateFFPCombinerKind::Instruction) {
        // A bump stage is emitted once, in the colour pass. Neither pass of such a recipe touches
        // the running colour, so the previous result carries on.
        if (recipe.kind != StateFFPCombinerKind::None && pass == StateFFPPass::Color) {
            EmitBump(context, recipe.kind, stage);
        }
        return true;
    }

    // A dot product reads x, y and z whichever pass it is in, so the previous colour must be
    // looked up by those.
    const uint8_t readMask = recipe.opcode == VMGI_OP_DP3 ? uint8_t{VMGI_MASK_XYZ} : passMask;
    std::array<VMGIEmitOperand, 3> sources;
    size_t count = 0;
    for (const StateFFPRecipeArg& arg : recipe.args) {
        if (arg.source == StateFFPArgSource::None) {
            break;
        }
        const auto source = EmitArg(context, arg, ResolveArg(arg.source, key.stages[stage], pass),
                                    stage, readMask, premodulateMask);
        if (!source) {
            return false;
        }
        sources[count++] = *source;
    }

    // A recipe that writes alpha covers all four components here, which is why the caller leaves
    // out the alpha pass.
    const VMGIEmitOperand dst =
        StateFFP_CurrentDest(context, recipe.writesAlpha ? uint8_t{VMGI_MASK_XYZW} : passMask);
    const bool scaled = recipe.scale != 1;
    // A scaled result is clamped after the multiplication instead, since scaling can lift it above
    // 1: 0.75 * 0.5 * 4 = 1.5 becomes 1.
    const VMGIEmitOperand result = scaled ? dst : VMGI_Saturated(dst);
    VMGIEmit_Instruction(program, recipe.opcode, {&result, 1}, {sources.data(), count});
    if (scaled) {
        VMGIEmit_Instruction(program, VMGI_OP_MUL, {VMGI_Saturated(dst)},
                             {context->current, VMGIEmit_ImmFloat(program, {recipe.scale})});
    }
    StateFFP_FinishWrites(context);
    return true;
}
