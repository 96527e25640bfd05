// Shaders by stage.
//
// A program is translated when it is defined; the rasterizer's own shader is made when it is first
// bound. A geometry shader has a second one with a stream output.
#include <bit>

#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/st/stContext.h"

namespace {

constexpr uint32_t kOpcodeEnd = 117;
constexpr uint32_t kGap = UINT32_MAX;  // the register of an entry that only skips bytes

void BindObject(st_context* context, SWPStage stage, SWPShader* object) {
    (stage == SWP_PIXEL    ? swPlugin->BindPixelShader
     : stage == SWP_VERTEX ? swPlugin->BindVertexShader
                           : swPlugin->BindGeometryShader)(context->state, object);
}

// Packs an entry into one word: 6 bits of register, 2 of first component, 3 of component count, 3
// of buffer and 16 of offset. Register 3 with mask 0b0110, for buffer 0 at word 4, gives 3 | 1 <<
// 6 | 2 << 8 | 4 << 14.
SWPStreamLayout MakeStreamLayout(const st_so_declaration& declaration) {
    SWPStreamLayout layout = {};
    std::array<uint32_t, 4> offsets = {};  // in words
    bool usesOneBuffer = true;
    for (const MKSRenderStreamOutputEntry& entry : declaration.entries) {
        const uint32_t mask = entry.registerMask & 0xF;
        // std::countr_zero of 0 is 32, which would make the count below wrap; an empty mask must
        // give 0 for both.
        const uint32_t first = mask ? std::countr_zero(mask) : 0;
        // The span from the lowest to the highest bit: 0b0110 gives 2, and 0b1001 gives 4, with
        // the components between.
        const uint32_t count = std::bit_width(mask) - first;
        const uint32_t buffer = entry.outputSlot & 3;
        if (entry.registerIndex != kGap && layout.numOutputs < std::size(layout.outputs)) {
            layout.outputs[layout.numOutputs++] = (entry.registerIndex & 0x3F) | first << 6 |
                                                  count << 8 | buffer << 11 |
                                                  (offsets[buffer] & 0xFFFF) << 14;
            usesOneBuffer &= buffer == 0;
        }
        // Gaps move the offset too, so that the next entry lands behind the bytes they skip.
        offsets[buffer] += count;
    }
    for (uint32_t i = 0; i < offsets.size(); i++) {
        // The declaration has a single stride, in bytes. It serves when the outputs all go to
        // buffer 0; otherwise each buffer is as wide as its own entries.
        layout.strides[i] = usesOneBuffer ? declaration.stride / 4 : offsets[i];
    }
    return layout;
}

SWPShader* GetObject(st_context* context, st_shader* shader) {
    SWPShaderDesc desc = {.tokens = shader->tokens, .stream = {}};
    const auto create = [&] {
        return context->pipe->ops->createShader(context->pipe, shader->stage, &desc);
    };
    const st_so_declaration_ref& declaration = context->streamDeclaration;
    if (shader->stage != SWP_GEOMETRY || !declaration) {
        if (!shader->object) {
            shader->object = create();
        }
        return shader->object;
    }
    // Compared by pointer. The shader holds a reference, so the old declaration's address can't
    // pass to a new one while this comparison depends on it.
    if (shader->streamDeclaration != declaration) {
        st_delete_object(context, shader->stage, std::exchange(shader->streamObject, nullptr));
        desc.stream = MakeStreamLayout(*declaration);
        shader->streamObject = create();
        shader->streamDeclaration = declaration;
    }
    return shader->streamObject;
}

void ValidateStage(st_context* context, SWPStage stage) {
    st_shader* shader = context->shaders[stage];
    // Streaming out needs a geometry shader object even when the guest has bound none.
    if (!shader && stage == SWP_GEOMETRY && context->streamDeclaration) {
        shader = context->emptyGeometryShader.get();
    }
    SWPShader* const none = stage == SWP_PIXEL    ? context->defaultPixelShader
                            : stage == SWP_VERTEX ? context->defaultVertexShader
                                                  : nullptr;
    BindObject(context, stage, shader ? GetObject(context, shader) : none);
}

}  // namespace

std::unique_ptr<st_shader> st_shader_create(SWPStage stage, std::span<const uint32_t> tokens) {
    SWPBuilder* const builder = swPlugin->CreateProgram(stage);
    if (!builder) {
        return nullptr;
    }
    auto shader = std::make_unique<st_shader>();
    shader->stage = stage;
    st_vmgi_result result;
    if (st_vmgi_translate(builder, stage, tokens, &result)) {
        // The finished tokens are copied before the builder goes; st_shader_delete frees the copy.
        if (const uint32_t* built = swPlugin->FinalizeProgram(builder)) {
            shader->tokens = swPlugin->DuplicateTokens(built);
        }
    }
    swPlugin->DestroyProgram(builder);
    // Still null after a failed translation too, and then `result` isn't read.
    if (!shader->tokens) {
        return nullptr;
    }
    shader->layout = result.layout;
    shader->outputClass = result.knownShader;
    shader->writesPointSize = stage == SWP_VERTEX && result.writesPointSize;
    return shader;
}

void st_delete_object(st_context* context, SWPStage stage, SWPShader* object) {
    if (object) {
        (stage == SWP_PIXEL    ? swPlugin->DeletePixelShader
         : stage == SWP_VERTEX ? swPlugin->DeleteVertexShader
                               : swPlugin->DeleteGeometryShader)(context->state, object);
    }
}

// Leaves context->shaders alone: the shader must have been unbound first, or st_validate_shaders
// would read it after it is gone.
void st_shader_delete(st_context* context, std::unique_ptr<st_shader> shader) {
    if (!shader) {
        return;
    }
    st_delete_object(context, shader->stage, shader->object);
    st_delete_object(context, shader->stage, shader->streamObject);
    if (shader->tokens) {
        swPlugin->FreeTokens(shader->tokens);
    }
}

// Builds a program of nothing but an end instruction, with no inputs or outputs.
SWPShader* st_make_default_shader(SWPPipe* pipe, SWPStage stage) {
    SWPBuilder* const builder = swPlugin->CreateProgram(stage);
    if (!builder) {
        return nullptr;
    }
    const SWPInstruction end = swPlugin->EmitInstruction(builder, kOpcodeEnd, false, 0, 0, 0);
    swPlugin->FixupInstructionSize(builder, end.position);
    uint32_t count;
    // Unlike those of FinalizeProgram, these tokens are used after the builder is destroyed, and
    // go back through FreeProgramTokens.
    const uint32_t* const tokens = swPlugin->GetTokens(builder, &count);
    swPlugin->DestroyProgram(builder);
    if (!tokens) {
        return nullptr;
    }
    const SWPShaderDesc desc = {.tokens = tokens, .stream = {}};
    SWPShader* const shader = pipe->ops->createShader(pipe, stage, &desc);
    swPlugin->FreeProgramTokens(tokens);
    return shader;
}

void st_bind_shader(st_context* context, SWPStage stage, st_shader* shader) {
    if (context->shaders[stage] != shader) {
        context->shaders[stage] = shader;
        context->dirtyStages |= 1u << stage;
    }
    if (!shader) {
        return;
    }
    // The legacy constants of all kinds lie in one buffer per stage, so it must reach to the end
    // of the layout before the shader draws.
    if (shader->layout.HasConstants()) {
        st_reserve_constants(context, stage, shader->layout.End());
    }
    // Whether the point size comes from the shader is rasterizer state, so a change marks that
    // state dirty. Binding null keeps the last value.
    if (stage == SWP_VERTEX && shader->writesPointSize != context->vertexShaderWritesPointSize) {
        context->vertexShaderWritesPointSize = shader->writesPointSize;
        context->rasterizerDirty = true;
    }
}

void st_set_stream_output(st_context* context, st_so_declaration_ref declaration) {
    if (context->streamDeclaration != declaration) {
        context->streamDeclaration = std::move(declaration);
        // The declaration decides which object GetObject returns, and whether the empty geometry
        // shader steps in, so the stage is bound again though its shader is the same.
        context->dirtyStages |= 1u << SWP_GEOMETRY;
    }
}

void st_validate_shaders(st_context* context) {
    // dirtyStages has a bit per stage and starts as 7, so the first draw binds all three.
    for (const SWPStage stage : {SWP_VERTEX, SWP_PIXEL, SWP_GEOMETRY}) {
        if (context->dirtyStages >> stage & 1) {
            ValidateStage(context, stage);
        }
    }
    context->dirtyStages = 0;
}
