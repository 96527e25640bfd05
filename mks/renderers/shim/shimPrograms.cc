/*
 * Builds the vertex, geometry and pixel programs of legacy draws, caches them, and binds them with
 * the constants that they take from legacy state. A draw first makes its context current, which
 * looks up the three entries, then invalidates what changed state touches, and then validates.
 * Validation builds only what has no entry, in the order vertex, geometry, pixel, because a
 * geometry program is built from the vertex program's outputs. The looked-up entries are shared by
 * all contexts, while the valid flags and the constants belong to each context. Eviction clears
 * both the shared pointer and the bindings of all contexts.
 */
#include "mks/renderers/shim/shimPrograms.h"

#include "mks/lib/vmgi/vmgiReader.h"
#include "mks/main/mks.h"
#include "mks/renderers/shim/stateFFPBuild.h"

// A program and its key. One that can't be built has an entry as well, without a shader, so that it
// isn't tried again with each draw.
template <typename Key>
struct Shim3DProgram : Shim3DMemory {
    // The cache is handed the address of this member, so it must keep its value while the entry is
    // cached.
    Key key;
    uint32_t shader = MKS_RENDER_NO_ID;
    StateRefTable refs;
};

struct Shim3DVertexProgram : Shim3DProgram<StateFFPVertexKey> {
    VMGIInputMap inputs = {};
    std::vector<VMGIOutputSemantic> outputs;
};
// The key is the whole block rather than its geometry part, since the program also depends on the
// vertex program whose outputs it takes.
struct Shim3DGeometryProgram : Shim3DProgram<StateFFPKeyBlock> {};
struct Shim3DPixelProgram : Shim3DProgram<StateFFPPixelKey> {};

namespace {

// This limits each cache by itself, so the three together may want more shaders than that. Keep
// deals with a definition that fails.
constexpr uint32_t kMaxCacheSize = SHIM3D_MAX_SHADERS;

// No context is left with the shader, whose id may soon be another's.
void Unbind(VMGIProgramKind stage, uint32_t shader) {
    Shim3DForEachContext([&](Shim3DContext& context) {
        if (context.state.shaders[stage] == shader) {
            context.state.shaders[stage] = MKS_RENDER_NO_ID;
            context.dirty.groups |= SHIM3D_DIRTY_SHADERS;
            context.dirty.stages |= 1 << stage;
        }
    });
}

template <typename Program, Program* Shim3DState::*current, VMGIProgramKind stage>
void Evict(void*, void* value) {
    // The entry is owned here and deleted on return. Before that, the shared pointer and the
    // contexts' bindings must go, or a later draw would use a deleted entry or a destroyed shader.
    std::unique_ptr<Program> program(static_cast<Program*>(value));
    if (shim3D.*current == program.get()) {
        shim3D.*current = nullptr;
    }
    if (program->shader != MKS_RENDER_NO_ID) {
        Unbind(stage, program->shader);
        Shim3DDestroyShader(program->shader);
    }
}

void LookUpCurrent(const StateFFPKeyBlock& keys) {
    // A key without an entry gives null, which has the next validation build the program. The
    // vertex hash is passed on to the geometry hash, so that the vertex key is hashed only once.
    const uint64_t vertexHash = StateFFP_HashVertexKey(&keys.vertex);
    shim3D.vertexProgram = static_cast<Shim3DVertexProgram*>(
        HashCache_Lookup(shim3D.vertexPrograms.get(), &keys.vertex, vertexHash));
    shim3D.geometryProgram = static_cast<Shim3DGeometryProgram*>(HashCache_Lookup(
        shim3D.geometryPrograms.get(), &keys, StateFFP_HashGeometryExtension(keys, vertexHash)));
    shim3D.pixelProgram = static_cast<Shim3DPixelProgram*>(HashCache_Lookup(
        shim3D.pixelPrograms.get(), &keys.pixel, StateFFP_HashPixelKey(&keys.pixel)));
}

// Takes a program that was just built, or failed to be, into its cache.
template <typename Program>
Program* Keep(std::unique_ptr<Program> program, bool isBuilt, VMGIProgramKind kind,
              VMGIProgramResult* result, HashCache* cache) {
    if (isBuilt) {
        program->shader = Shim3DDefineShader(kind, result->tokens);
        // When no shader can be defined, the oldest programs of this cache go one by one until it
        // works or the cache is empty. Only this stage's cache is touched, so programs that the
        // same validation has already bound for other stages stay. If even an empty cache doesn't
        // help, the program is kept without a shader, like one that couldn't be built.
        while (program->shader == MKS_RENDER_NO_ID && HashCache_GetNumUsed(cache) > 0) {
            HashCache_EvictOldest(cache);
            program->shader = Shim3DDefineShader(kind, result->tokens);
        }
        program->refs = std::move(result->stateRefs);
    }
    // The program goes in only now, so the loop above can't evict it. From here on the cache owns
    // it, and Evict deletes it.
    HashCache_Insert(cache, &program->key, program.get());
    return program.release();
}

// The words of the guest's bytecode, or an empty span if it has no shader at this stage. A size
// that isn't a multiple of 4 is rounded down: 10 bytes give 2 words.
std::span<const uint32_t> GuestShader(const SVGALegacyContextState& state, SVGALegacyStage stage) {
    const SVGALegacyShader& shader = state.shaders[stage];
    if (shader.id == MKS_RENDER_NO_ID || !shader.bytecode) {
        return {};
    }
    return {shader.bytecode, shader.byteSize / sizeof(uint32_t)};
}

void Bind(Shim3DContext* context, VMGIProgramKind stage, uint32_t shader) {
    // Only a real change is marked, so binding the same program again gives the renderer nothing
    // to do.
    if (context->state.shaders[stage] != shader) {
        context->state.shaders[stage] = shader;
        context->dirty.groups |= SHIM3D_DIRTY_SHADERS;
        context->dirty.stages |= 1 << stage;
    }
}

void Widen(Svga3dRange* range, uint32_t lowest, uint32_t highest) {
    // A range whose lowest is above its highest is empty and must be skipped: a lowest of
    // UINT32_MAX, for example, would turn into -1 and pull the range down. Otherwise 4 to 7,
    // widened by 2 to 5, becomes 2 to 7.
    if (lowest <= highest) {
        range->lowest = std::min(range->lowest, static_cast<int32_t>(lowest));
        range->highest = std::max(range->highest, static_cast<int32_t>(highest));
    }
}

void UpdateConstants(Shim3DContext* context, VMGIProgramKind stage, const StateRefTable& refs,
                     const SVGALegacyContextState& state) {
    // A program without dependencies has no constants from legacy state, so there is nothing to
    // compute or to mark.
    if (refs.deps == 0) {
        return;
    }
    // The results go into the context's own state, so another context's draws don't overwrite
    // them. The ranges below tell the renderer which of them to load.
    StateFFP_ComputeStateRefs(refs, state, context->keys, &context->matrixCache,
                              context->state.ffpConstants[stage]);
    Shim3DDirtySet& dirty = context->dirty;
    dirty.groups |= SHIM3D_DIRTY_CONSTANTS;
    auto& ranges = dirty.constantRanges[stage];
    Widen(&ranges[SVGA3D_CONST_FLOAT], refs.floatMin, refs.floatMax);
    Widen(&ranges[SVGA3D_CONST_INT], refs.intMin, refs.intMax);
    Widen(&ranges[SVGA3D_CONST_BOOL], refs.boolMin, refs.boolMax);
    Widen(&dirty.stateConstantRanges[stage], refs.slotMin, refs.slotMax);
}

// Binds a program of the cache. False for the entry of one that couldn't be built.
template <typename Program>
bool Use(Shim3DContext* context, VMGIProgramKind stage, const Program& program,
         const SVGALegacyContextState& state) {
    // The caller's valid flag then stays false, so each draw with these keys fails here quickly,
    // without another build.
    if (program.shader == MKS_RENDER_NO_ID) {
        return false;
    }
    Bind(context, stage, program.shader);
    UpdateConstants(context, stage, program.refs, state);
    return true;
}

bool ValidateVertexProgram(Shim3DContext* context, const SVGALegacyContextState& state) {
    // Null means that the keys were never built or that the entry was evicted. The build also
    // fills the input map, for Shim3DPrograms_FindInput, and the outputs, for the geometry
    // program.
    if (!shim3D.vertexProgram) {
        auto program = std::make_unique<Shim3DVertexProgram>();
        program->key = context->keys.vertex;
        VMGIProgramResult result;
        const bool isBuilt =
            StateFFP_BuildVertexProgram(context->keys, GuestShader(state, SVGA_LEGACY_VERTEX),
                                        shim3D.caps, &result, &program->inputs, &program->outputs);
        shim3D.vertexProgram = Keep(std::move(program), isBuilt, VMGI_PROGRAM_VERTEX, &result,
                                    shim3D.vertexPrograms.get());
    }
    return Use(context, VMGI_PROGRAM_VERTEX, *shim3D.vertexProgram, state);
}

// Geometry programs make points larger, and wrap texture coordinates.
bool NeedsGeometryProgram(const StateFFPGeometryExtension& key) {
    // Wrapping is of no concern to points: with no other reason, a nonzero wrapMasks asks for a
    // program with lines or triangles, but not with points. Without the capability the answer is
    // no, even if the configuration asks for one.
    return shim3D.caps.geometryPrograms &&
           (mks.config.glAlwaysUsePassThroughGeometryShader || key.pointSprite || key.pointExpand ||
            (key.primClass != STATEFFP_PRIM_POINTS && key.wrapMasks != 0));
}

bool ValidateGeometryProgram(Shim3DContext* context, const SVGALegacyContextState& state) {
    if (!NeedsGeometryProgram(context->keys.geometry)) {
        // A program of an earlier draw may still be bound and has to go. Having none counts as
        // valid.
        Bind(context, VMGI_PROGRAM_GEOMETRY, MKS_RENDER_NO_ID);
        return true;
    }
    // The build reads the current vertex program's outputs, so ValidateVertexProgram must have
    // succeeded before.
    if (!shim3D.geometryProgram) {
        auto program = std::make_unique<Shim3DGeometryProgram>();
        program->key = context->keys;
        VMGIProgramResult result;
        const bool isBuilt =
            StateFFP_BuildGeometryProgram(context->keys, shim3D.vertexProgram->outputs, &result);
        shim3D.geometryProgram = Keep(std::move(program), isBuilt, VMGI_PROGRAM_GEOMETRY, &result,
                                      shim3D.geometryPrograms.get());
    }
    return Use(context, VMGI_PROGRAM_GEOMETRY, *shim3D.geometryProgram, state);
}

bool ValidatePixelProgram(Shim3DContext* context, const SVGALegacyContextState& state) {
    if (!shim3D.pixelProgram) {
        auto program = std::make_unique<Shim3DPixelProgram>();
        program->key = context->keys.pixel;
        VMGIProgramResult result;
        const bool isBuilt = StateFFP_BuildPixelProgram(
            context->keys, GuestShader(state, SVGA_LEGACY_PIXEL), shim3D.caps, &result);
        shim3D.pixelProgram = Keep(std::move(program), isBuilt, VMGI_PROGRAM_PIXEL, &result,
                                   shim3D.pixelPrograms.get());
    }
    return Use(context, VMGI_PROGRAM_PIXEL, *shim3D.pixelProgram, state);
}

template <typename Program, typename Matches>
void RemoveIf(HashCache* cache, Matches matches) {
    // Entries are removed during the walk, so HashCache_ForEach has to allow the removal of the
    // entry that it is visiting.
    HashCache_ForEach(cache, [&](void* key, void* value) {
        if (matches(static_cast<const Program*>(value)->key)) {
            HashCache_Remove(cache, key);
        }
    });
}

}  // namespace

void Shim3DPrograms_Start() {
    // A configured size of 0 or less becomes 1, so that each cache can hold at least the program
    // in use.
    const uint32_t size = std::clamp<int64_t>(mks.config.stateFFPCacheSize, 1, kMaxCacheSize);
    shim3D.vertexPrograms = HashCache_Create(
        size, StateFFP_HashVertexKey, StateFFP_CompareVertexKeys,
        Evict<Shim3DVertexProgram, &Shim3DState::vertexProgram, VMGI_PROGRAM_VERTEX>);
    shim3D.geometryPrograms = HashCache_Create(
        size, StateFFP_HashGeometryKey, StateFFP_CompareGeometryKeys,
        Evict<Shim3DGeometryProgram, &Shim3DState::geometryProgram, VMGI_PROGRAM_GEOMETRY>);
    shim3D.pixelPrograms =
        HashCache_Create(size, StateFFP_HashPixelKey, StateFFP_ComparePixelKeys,
                         Evict<Shim3DPixelProgram, &Shim3DState::pixelProgram, VMGI_PROGRAM_PIXEL>);
}

void Shim3DPrograms_Stop() {
    shim3D.vertexPrograms.reset();
    shim3D.geometryPrograms.reset();
    shim3D.pixelPrograms.reset();
}

Shim3DContext& Shim3DPrograms_SetContext(uint32_t cid) {
    Shim3DContext& context = Shim3DGetContext(cid);
    // For the context that is already current no lookup is needed: KeysChanged, Evict and the
    // validation keep its three pointers up to date.
    if (shim3D.currentContext != cid) {
        shim3D.currentContext = cid;
        LookUpCurrent(context.keys);
    }
    return context;
}

void Shim3DPrograms_KeysChanged(Shim3DContext* context) {
    context->vertexProgramValid = false;
    context->geometryProgramValid = false;
    context->pixelProgramValid = false;
    // The lookup overwrites the shared pointers, so the context must be the current one. Otherwise
    // they would be one context's entries while currentContext names another.
    LookUpCurrent(context->keys);
}

void Shim3DPrograms_Invalidate(Shim3DContext* context, uint32_t legacyGroups) {
    // The guest's own constants are passed on by their ranges.
    const uint32_t groups = legacyGroups & ~uint32_t{SVGA_LEGACY_DIRTY_CONSTANTS};
    // A program stays valid if it still has an entry and depends on none of the changed groups.
    // With deps 0b0110 and groups 0b0100 it doesn't; its constants are then computed again, but
    // the cached program isn't rebuilt. A null pointer catches programs that were evicted during
    // another context's draws, though this context's flag is still set.
    const auto stays = [&](const auto* program) {
        return program && !(program->refs.deps & groups);
    };
    context->vertexProgramValid &= stays(shim3D.vertexProgram);
    context->pixelProgramValid &= stays(shim3D.pixelProgram);
    // A missing entry doesn't matter where no geometry program is needed.
    context->geometryProgramValid &=
        !NeedsGeometryProgram(context->keys.geometry) || stays(shim3D.geometryProgram);
}

bool Shim3DPrograms_Validate(Shim3DContext* context, const SVGALegacyContextState& state) {
    // A flag that is set skips its function altogether, including the constants. This is why
    // Shim3DPrograms_Invalidate has to see all state changes first.
    const auto validate = [&](bool* isValid, auto function) {
        *isValid = *isValid || function(context, state);
        return *isValid;
    };
    // The order matters, and the first failure ends it: the geometry stage dereferences the vertex
    // program. The flags of stages that weren't reached stay as they were.
    const bool isValid = validate(&context->vertexProgramValid, ValidateVertexProgram) &&
                         validate(&context->geometryProgramValid, ValidateGeometryProgram) &&
                         validate(&context->pixelProgramValid, ValidatePixelProgram);
    if (isValid) {
        // These come from the vertex program and are set after each success, even if all three
        // flags were already set.
        context->state.vertexConstantOverrides = shim3D.vertexProgram->refs.literals;
    }
    return isValid;
}

uint32_t Shim3DPrograms_FindInput(uint32_t usage, uint32_t usageIndex) {
    // The input map is kept by semantic, so the declaration's usage is converted first. The
    // position in the map is the register: a match at entry 3 gives 3. There must be a current
    // vertex program, as after a successful validation.
    const VMGISemanticName name = VMGI_SemanticFromDeclUsage(usage, usageIndex);
    const VMGIInputMap& inputs = shim3D.vertexProgram->inputs;
    const auto input = std::find_if(inputs.begin(), inputs.end(), [&](const VMGIInputMapEntry& i) {
        return i.present && i.semantic == name.semantic && i.semanticIndex == name.index;
    });
    return input == inputs.end() ? SHIM3D_NO_REGISTER : input - inputs.begin();
}

void Shim3DPrograms_RemoveContext(uint32_t cid) {
    // A new context may get the same id. Without this, SetContext would take it for the current
    // one and skip the lookup.
    if (shim3D.currentContext == cid) {
        shim3D.currentContext = MKS_RENDER_NO_ID;
    }
    const auto isOfContext = [&](const auto& key) { return key.contextId == cid; };
    RemoveIf<Shim3DVertexProgram>(shim3D.vertexPrograms.get(), isOfContext);
    RemoveIf<Shim3DGeometryProgram>(
        shim3D.geometryPrograms.get(),
        [&](const StateFFPKeyBlock& keys) { return isOfContext(keys.vertex); });
    RemoveIf<Shim3DPixelProgram>(shim3D.pixelPrograms.get(), isOfContext);
}

void Shim3DPrograms_RemoveShader(uint32_t cid, uint32_t guestShader, VMGIProgramKind stage) {
    const auto isOfShader = [&](const auto& key) {
        // The context is part of the match, because another context may use the same shader id for
        // a different shader.
        return key.contextId == cid && key.shaderId == guestShader;
    };
    if (stage == VMGI_PROGRAM_VERTEX) {
        RemoveIf<Shim3DVertexProgram>(shim3D.vertexPrograms.get(), isOfShader);
        // Geometry programs take this vertex shader's outputs.
        RemoveIf<Shim3DGeometryProgram>(
            shim3D.geometryPrograms.get(),
            [&](const StateFFPKeyBlock& keys) { return isOfShader(keys.vertex); });
    } else {
        RemoveIf<Shim3DPixelProgram>(shim3D.pixelPrograms.get(), isOfShader);
    }
}

void Shim3D_DefineShader(uint32_t, uint32_t, uint32_t, std::span<const uint8_t>) {
    // A legacy shader is translated when a draw needs it.
}

void Shim3D_DestroyShader(uint32_t cid, uint32_t shader, uint32_t type) {
    Shim3DPrograms_RemoveShader(cid, shader, static_cast<VMGIProgramKind>(type));
}
