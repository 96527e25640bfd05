// The contexts, shaders and surfaces of guests without guest-backed objects in a checkpoint.
//
// One routine moves each object in both directions: items are written from the same variables into
// which they are read. Values from a checkpoint are taken as if a guest had sent them.
#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3dCheckpoint.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/objects/svgaSurface.h"
#include "lib/log/log.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

// Context numbers start at 0, so there is one more than the highest.
constexpr uint32_t kMaxContexts = kSVGAHBMaxCid + 1;
// Surface numbers run from 0 to 0x7FFF.
constexpr uint32_t kMaxSurfaces = 0x8000;
// Of one surface, over all faces: 192 levels for a plain surface, 192 / 6 = 32 per face for a cube
// map.
constexpr uint32_t kMaxImages = 192;
constexpr uint32_t kCubeFaces = 6;
constexpr uint64_t kMaxShaderBytes = 8u << 20;  // of all shaders, as for commands

// The items of one object.
class Items {
  public:
    // Of the object with that number among its kind; -1 where objects aren't numbered.
    Items(CheckpointState* state, int ordinal) : state_(state), ordinal_(ordinal) {}

    // Elements are numbered from 0 on.
    template <typename Value>
    bool operator()(const char* name, Value* value, uint32_t element) const {
        // The value is written when saving and replaced when restoring, so callers fill it in
        // beforehand in either case.
        return Checkpoint_Item(state_, Name(name, static_cast<int>(element)), value);
    }
    template <typename Value>
    bool operator()(const char* name, Value* value) const {
        return Checkpoint_Item(state_, Name(name, -1), value);
    }
    // Floats have the width of a double.
    void operator()(const char* name, float* value, uint32_t element) const {
        // Being no template, this overload wins for pointers to float, so numbered float elements
        // take this way. Every float fits a double exactly, so saving leaves the value unchanged.
        double wide = *value;
        (*this)(name, &wide, element);
        *value = static_cast<float>(wide);
    }
    template <typename Value>
    bool Block(const char* name, Value* value, size_t bytes, int element = -1) const {
        return Checkpoint_Block(state_, Name(name, element), value, bytes);
    }
    template <typename Value>
    bool Block(const char* name, Value* value) const {
        // The bytes of the object are the format: changing the layout of such a type breaks
        // existing checkpoints.
        return Block(name, value, sizeof *value);
    }
    int32_t LargeBlock(const char* name, void* bytes, uint64_t size) const {
        return Checkpoint_BlockWithProgress(state_, Name(name, -1), bytes, size);
    }
    // How many elements follow. Those past `most` aren't read.
    uint32_t Count(const char* name, uint32_t most) const {
        // Starts as `most`, which is what saving writes. The caller can use the result as an array
        // bound without a further check.
        uint32_t count = most;
        (*this)(name, &count);
        return std::min(count, most);
    }
    bool Has(const char* name, int element = -1) const {
        return Checkpoint_HasItem(state_, Name(name, element));
    }
    bool AreNumbered() const { return ordinal_ >= 0; }

  private:
    // Without an ordinal the element is dropped, too: element 2 of "TS" in object 5 is named by
    // both numbers, or else is just another "TS". Then only the order of calls tells items apart,
    // so it must be the same in both directions.
    CheckpointItem Name(const char* name, int element) const {
        return AreNumbered() ? CheckpointItem(name, ordinal_, element) : CheckpointItem(name);
    }

    CheckpointState* const state_;
    const int ordinal_;
};

bool IsSaving() { return Checkpoint_IsSaving(); }

// ---- A context's state -------------------------------------------------------------------------

void MoveRenderStates(const Items& item, SVGA3dContext* context) {
    auto& states = context->state.renderStates;
    // A shorter list from a checkpoint leaves the later states as the context has them.
    const uint32_t count = item.Count("numRS", kSVGA3dRenderStates);
    item.Block("RS", states.data(), count * sizeof(uint32_t));
    // A restored value hasn't passed through a command, so it is checked here. This runs when
    // saving as well, but after the block has been written.
    if (states[SVGA3D_RS_COORDINATE_TYPE] > 1) {
        Warning("SVGA: Resetting invalid coordinateType during checkpoint.\n");
        states[SVGA3D_RS_COORDINATE_TYPE] = 1;
    }
}

void MoveRenderTargets(const Items& item, SVGA3dContext* context) {
    const uint32_t count = item.Count("numRenderTargets", kSVGA3dRenderTargets);
    for (uint32_t i = 0; i < count; i++) {
        // Face and level come from the state, but the surface from targetIds, where the context
        // keeps the number separately.
        Svga3dImageId image = context->state.renderTargets[i];
        image.surfaceId = context->targetIds[i];
        item.Block("renderTargets.images[i]", &image, sizeof image, static_cast<int>(i));
        if (!IsSaving()) {
            // Contexts are restored before surfaces, so the surface named here isn't defined yet.
            // Restore validates the contexts once both are there.
            SVGA3dContext_BindTarget(context, i, image);
        }
    }
}

bool MoveTextureStages(const Items& item, SVGA3dContext* context) {
    uint32_t count = kSVGA3dTextureStages;
    item("numTextureStages", &count);
    // Too many stages fail the restore, unlike render states or targets, whose counts are cut.
    if (count > kSVGA3dTextureStages) {
        return false;
    }
    constexpr uint32_t kMaxStates = SVGA3D_TS_UNUSED_30;  // from the first on, which is 1
    for (uint32_t i = 0; i < count; i++) {
        Svga3dTextureStage& stage = context->state.textureStages[i];
        std::array<uint32_t, kMaxStates> values;
        // values[n] is state n + 1, so values[0] is the bound texture. Filling the array first
        // means that states past a short saved count get back what the context had.
        std::copy_n(&stage[SVGA3D_TS_BOUND_TEXTURE], kMaxStates, values.begin());
        // The number the context keeps for the texture is the one saved, not the copy in the
        // stage.
        values[0] = context->textureIds[i];
        uint32_t states = kMaxStates;
        item("numTS", &states, i);
        // Keeps the block within `values` whatever count was saved.
        states = std::min(states, kMaxStates);
        item.Block("TS", values.data(), states * sizeof(uint32_t), static_cast<int>(i));
        if (!IsSaving()) {
            std::ranges::copy(values, &stage[SVGA3D_TS_BOUND_TEXTURE]);
            // Copying the states alone doesn't bind anything; the context has to be told of the
            // texture, too.
            SVGA3dContext_BindTexture(context, i, values[0]);
        }
    }
    return true;
}

// A block, or its floats one by one.
template <typename Matrix>
void MoveFloats(const Items& item, const char* name, const char* floatName, Matrix* matrix,
                uint32_t element) {
    // Numbered objects hold the matrix as one block of raw floats. Otherwise each float is an item
    // with the width of a double: a matrix of 16 floats gives 16 items under `floatName`.
    if (item.AreNumbered()) {
        item.Block(name, matrix, sizeof *matrix, static_cast<int>(element));
        return;
    }
    auto* const values = reinterpret_cast<float*>(matrix);
    for (size_t i = 0; i < sizeof *matrix / sizeof(float); i++) {
        item(floatName, &values[i], element);
    }
}

bool MoveLights(const Items& item, SVGA3dContext* context) {
    uint32_t count = kSVGA3dLights;
    item("numLights", &count);
    // As with texture stages, a count beyond the array is refused rather than cut.
    if (count > kSVGA3dLights) {
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        // References into the context's state: the items below are read straight into it.
        auto& [enabled, data] = context->state.lights[i];
        item("lights[i].enabled", &enabled, i);
        item("lights[i].data.type", &data.type, i);
        item("lights[i].data.inWorldSpace", &data.inWorldSpace, i);
        // These names lack the prefix of the others. They are part of the format, so they have to
        // stay as they are.
        for (const auto& [name, color] : {std::pair{"diffuse", &data.diffuse},
                                          {"specular", &data.specular},
                                          {"ambient", &data.ambient},
                                          {"position", &data.position},
                                          {"direction", &data.direction}}) {
            item.Block(name, color, sizeof *color, static_cast<int>(i));
        }
        item("lights[i].data.range", &data.range, i);
        item("lights[i].data.falloff", &data.falloff, i);
        item("lights[i].data.attenuation0", &data.attenuation0, i);
        item("lights[i].data.attenuation1", &data.attenuation1, i);
        item("lights[i].data.attenuation2", &data.attenuation2, i);
        item("lights[i].data.theta", &data.theta, i);
        item("lights[i].data.phi", &data.phi, i);
    }
    return true;
}

// The order of the calls is part of the format where items aren't numbered. Fails only for too
// many texture stages or lights.
bool MoveState(const Items& item, SVGA3dContext* context) {
    SVGALegacyContextState& state = context->state;
    uint32_t noVideo = 0;
    item.Block("viewport", &state.viewport);
    item.Block("scissorRect", &state.scissorRect);
    item.Block("zRange", &state.depthRange);
    for (const char* const name : {"numVideoDecoders", "numVideoProcessors"}) {
        // Saved as 0. Another count in a checkpoint is logged, and the restore goes on without
        // those objects.
        if (item(name, &noVideo) && noVideo != 0) {
            Log("SVGA3dCheckpoint: Checkpoint contains unsupported video decoders/processors.\n");
        }
    }
    MoveRenderStates(item, context);
    MoveRenderTargets(item, context);
    if (!MoveTextureStages(item, context)) {
        return false;
    }
    item("material.face", &state.materialFace);
    item.Block("material", &state.material);
    // For clip planes and transforms an excessive count is cut to what the state can hold.
    const uint32_t planes = item.Count("numClipPlanes", kSVGA3dClipPlanes);
    for (uint32_t i = 0; i < planes; i++) {
        MoveFloats(item, "clipPlanes[i]", "clipPlanes[i].values[j]", &state.clipPlanes[i], i);
    }
    const uint32_t transforms = item.Count("numTransforms", kSVGA3dTransforms);
    for (uint32_t i = 0; i < transforms; i++) {
        MoveFloats(item, "matrices[i]", "matrices[i].values[j][k]", &state.transforms[i], i);
    }
    return MoveLights(item, context);
}

// ---- A context's shaders -----------------------------------------------------------------------

constexpr uint32_t kShaderTypes[] = {SVGA3D_SHADERTYPE_VS, SVGA3D_SHADERTYPE_PS};

// Searches all numbers of both types, since a shader is found by number, type and context. No
// count is saved: RestoreShaders stops at the first number without an item, so `number` may have
// no gaps. Vertex shaders 0 and 4 and pixel shader 2 become numbers 0, 1 and 2.
void SaveShaders(const Items& item, uint32_t cid) {
    uint32_t number = 0;
    for (uint32_t type : kShaderTypes) {
        for (uint32_t id = 0; id <= kSVGAHBMaxShaderId; id++) {
            const uint32_t slot = SVGAHB_LookupShaderSlot(id, type, cid);
            SVGA3dShader* const shader =
                slot != kSVGAHBNoSlot ? SVGA3dShader_Lookup(slot) : nullptr;
            if (shader == nullptr) {
                continue;
            }
            // The size is saved in words, while the block takes bytes: 100 words are a block of
            // 400 bytes.
            auto words = static_cast<uint32_t>(shader->bytecode.size());
            item("shaderProgId", &id, number);
            item("shaderProgType", &type, number);
            item("shaderProgSize", &words, number);
            item.Block("shaderProgData", shader->bytecode.data(), words * sizeof(uint32_t),
                       static_cast<int>(number));
            number++;
        }
    }
}

// Defines each shader in the context, which must exist already. On failure the shaders defined so
// far stay.
bool RestoreShaders(const Items& item, uint32_t cid) {
    for (uint32_t number = 0; item.Has("shaderProgId", static_cast<int>(number)); number++) {
        uint32_t id = 0, type = 0, words = 0;
        item("shaderProgId", &id, number);
        item("shaderProgType", &type, number);
        item("shaderProgSize", &words, number);
        // Computed in 64 bits: 0x40000001 words would wrap to 4 bytes in 32 bits and pass the
        // checks below.
        const uint64_t bytes = uint64_t{words} * sizeof(uint32_t);
        // The order matters: the size is bounded before it is narrowed for CheckSize, and
        // everything is checked before the allocation. The total includes shaders that exist
        // already, so many small ones can't exceed the limit together.
        if (id > kSVGAHBMaxShaderId || bytes > kSVGA3dMaxShaderBytes ||
            !SVGA3dShader_CheckSize(type, static_cast<uint32_t>(bytes)) ||
            SVGA3dShader_GetTotalBytes() + bytes > kMaxShaderBytes ||
            SVGA3dShader_Count(type) >= kSVGAHBMaxShadersOfType) {
            return false;
        }
        std::vector<uint32_t> bytecode(words);
        if (!item.Block("shaderProgData", bytecode.data(), bytes, static_cast<int>(number)) ||
            SVGAHB_DefineShader(id, type, cid, bytecode) == nullptr) {
            return false;
        }
    }
    return true;
}

// Slots are internal and may differ after a restore, so the guest's shader number is saved and
// looked up again. That needs the shaders defined first.
void MoveBoundShaders(const Items& item, SVGA3dContext* context) {
    // Indexed by stage, like kShaderTypes: both arrays must keep the vertex stage first and the
    // pixel stage second.
    constexpr const char* kNames[] = {"vertexShader", "pixelShader"};
    for (const SVGALegacyStage stage : {SVGA_LEGACY_VERTEX, SVGA_LEGACY_PIXEL}) {
        const uint32_t slot = context->shaderKeys[stage];
        uint32_t id = slot != kSVGA3dNoId ? SVGAHB_GetShaderName(slot).shaderId : kSVGA3dNoId;
        item(kNames[stage], &id);
        if (!IsSaving()) {
            SVGA3dContext_BindShader(
                context, stage, SVGAHB_LookupShaderSlot(id, kShaderTypes[stage], context->cid));
        }
    }
}

// ---- Shader constants --------------------------------------------------------------------------

struct SavedConstant {
    // Written as 1 and ignored when read.
    uint32_t one;
    std::array<uint32_t, 4> value;
};
// Arrays of this struct are written as raw bytes, 4 for the first word and 16 for the value, so
// padding would change the format.
static_assert(sizeof(SavedConstant) == 20);

// `number` tells the six kinds of constants of a context apart.
template <typename Constants, typename Save, typename Load>
void MoveConstants(const Items& item, int number, Constants* constants, Save save, Load load) {
    const auto most = static_cast<uint32_t>(constants->size());
    std::vector<SavedConstant> saved(most);
    for (uint32_t i = 0; i < most; i++) {
        // Filled when restoring, too: if no block is read, loading puts back the values that the
        // context already had.
        saved[i] = {1, save((*constants)[i])};
    }
    uint32_t count = most;
    item("numShaderConsts", &count, static_cast<uint32_t>(number));
    // Too many constants are cut with a warning, so the block can't run past `saved`.
    if (count > most) {
        Warning("Too many shader consts (%d); stopping at %d\n", count, most);
        count = most;
    }
    // A failure isn't passed on: the context is restored with the constants it has.
    if (!item.Block("shaderConsts", saved.data(), count * sizeof(SavedConstant), number)) {
        Warning("Failed to checkpoint shader consts\n");
    }
    for (uint32_t i = 0; i < count && !IsSaving(); i++) {
        (*constants)[i] = load(saved[i].value);
    }
}

void MoveAllConstants(const Items& item, SVGALegacyContextState* state) {
    using Words = std::array<uint32_t, 4>;
    // Follows the order floats, ints, bools within each stage: the first stage has 0 to 2, the
    // second 3 to 5. Reordering the calls would mix up the kinds in existing checkpoints.
    int number = 0;
    for (SVGALegacyConstants& stage : state->constants) {
        MoveConstants(
            item, number++, &stage.floats,
            [](const Svga3dVector& value) { return std::bit_cast<Words>(value); },
            [](const Words& words) { return std::bit_cast<Svga3dVector>(words); });
        MoveConstants(
            item, number++, &stage.ints,
            [](const std::array<int32_t, 4>& value) { return std::bit_cast<Words>(value); },
            [](const Words& words) { return std::bit_cast<std::array<int32_t, 4>>(words); });
        // A bool takes the first of four words, the others being 0. Any nonzero word is read as 1,
        // so a saved 5 becomes 1.
        MoveConstants(
            item, number++, &stage.bools, [](uint32_t value) { return Words{value}; },
            [](const Words& words) { return uint32_t{words[0] != 0}; });
    }
}

// ---- Contexts ----------------------------------------------------------------------------------

bool MoveContext(const Items& item, SVGA3dContext* context) {
    if (!MoveState(item, context)) {
        return false;
    }
    if (IsSaving()) {
        SaveShaders(item, context->cid);
    } else if (!RestoreShaders(item, context->cid)) {
        return false;
    }
    // Only after the shaders, which are looked up here by number.
    MoveBoundShaders(item, context);
    MoveAllConstants(item, &context->state);
    // The count so far; earlier adapters have neither.
    item("queryActive", &context->isQueryActive);
    item("queryResult", &context->queryResult);
    return true;
}

bool RestoreContext(const Items& item) {
    uint32_t cid = kSVGA3dNoId;
    item("svgaCid", &cid);
    // A number used twice would replace a context already restored, so the checkpoint is refused.
    if (cid > kSVGAHBMaxCid || SVGA3dContext_Lookup(cid) != nullptr) {
        return false;
    }
    SVGA3dContext* const context = SVGAHB_DefineContext(cid);
    return context != nullptr && MoveContext(item, context);
}

// ---- Surfaces ----------------------------------------------------------------------------------

// A surface's size is that of its first image. The others follow from it, but are saved, too.
struct SavedSurface {
    uint32_t sid;
    SVGASurfaceEntry desc;
    // For each face. A cube map with 10 levels has 10 six times; any other surface has 10 and then
    // five zeros, which ReadExtents insists on.
    std::array<uint32_t, kCubeFaces> numMipLevels;
};

// Size and number of levels in `desc` aren't moved here: ReadExtents derives them from the faces
// and images. The surface number has to be read first, as RestoreEach looks for it to find the
// next surface.
void MoveDescription(const Items& item, SavedSurface* saved) {
    item("svgaSid", &saved->sid);
    item("surfaceFlags", &saved->desc.flagsLow);
    item("surfaceFormat", &saved->desc.format);
    item("multisampleCount", &saved->desc.multisampleCount);
    item("autogenFilter", &saved->desc.autogenFilter);
    for (uint32_t face = 0; face < kCubeFaces; face++) {
        item("numMipLevels", &saved->numMipLevels[face], face);
    }
}

// Writes the description, the size of every image, the length of the contents, and then the
// contents, in the order in which RestoreSurface reads them. The surface may have no more than six
// array elements, the room in numMipLevels.
int32_t SaveSurface(const Items& item, SVGASurface* surface) {
    SavedSurface saved = {surface->sid, SVGASurface_GetDesc(*surface), {}};
    for (uint32_t face = 0; face < surface->arraySize; face++) {
        saved.numMipLevels[face] = surface->numMipLevels;
    }
    MoveDescription(item, &saved);
    for (uint32_t i = 0; i < surface->NumImages(); i++) {
        // Images go level by level within a face: with 3 levels, image 7 is level 1 of face 2. For
        // a surface of 64 by 64 that is 32 by 32.
        Svga3dExtent extent =
            SVGA3dExtent_MipLevel(surface->extent, i % uint32_t{surface->numMipLevels});
        item("width", &extent.width, i);
        item("height", &extent.height, i);
        item("depth", &extent.depth, i);
    }
    uint8_t* const bytes = SVGAHB_SurfaceMemory(*surface);
    // A surface without memory is saved with length 0 and no block, which RestoreSurface accepts
    // only if it has no memory there either.
    uint32_t size = bytes != nullptr ? surface->mobBytes : 0;
    item("dataLen", &size);
    if (size == 0) {
        return CHECKPOINT_DONE;
    }
    // The renderer may have drawn to its own copy, so that is brought back into memory before the
    // bytes are written. If it fails, the surface is saved with what memory holds.
    if (surface->IsRealized() && !SVGASurface_ReadbackAll(surface)) {
        Log("SVGA3dCheckpoint: The renderer's contents of surface %u are lost.\n", surface->sid);
    }
    const int32_t result = item.LargeBlock("data", bytes, size);
    if (result != CHECKPOINT_DONE) {
        Log("SVGA3dCheckpoint: Checkpoint error with surface contents: %d\n", result);
    }
    return result;
}

// The size of the surface, if all images have the sizes that follow from it.
bool ReadExtents(const Items& item, SavedSurface* saved) {
    const auto& levels = saved->numMipLevels;
    const bool isCube = (saved->desc.flagsLow & SVGA3D_SURFACE_CUBEMAP) != 0;
    // The level count that all faces but the first must have.
    const uint32_t others = isCube ? levels[0] : 0;
    // The limit is checked before the count is multiplied by the faces, so the product stays at
    // 192 or less and the vector small.
    if (std::any_of(levels.begin() + 1, levels.end(), [=](uint32_t n) { return n != others; }) ||
        levels[0] > kMaxImages / (isCube ? kCubeFaces : 1)) {
        return false;
    }
    std::vector<Svga3dExtent> sizes(levels[0] * (isCube ? kCubeFaces : 1));
    for (uint32_t i = 0; i < sizes.size(); i++) {
        item("width", &sizes[i].width, i);
        item("height", &sizes[i].height, i);
        item("depth", &sizes[i].depth, i);
    }
    // No levels means no images, and sizes[0] below needs one.
    if (sizes.empty() || !SVGA3dExtent_CheckMipSizes(sizes, levels[0], isCube)) {
        return false;
    }
    saved->desc.numMipLevels = levels[0];
    saved->desc.extent = sizes[0];
    return true;
}

// Returns false for anything a guest couldn't have defined, and for contents whose length doesn't
// fit the surface.
bool RestoreSurface(const Items& item) {
    SavedSurface saved = {kSVGA3dNoId, {}, {}};
    MoveDescription(item, &saved);
    // Format 0 means that there is no surface under this ordinal, which isn't an error.
    if (saved.desc.format == 0) {
        return true;
    }
    // The number must be in range and free, or an already restored surface would be hit.
    if (saved.sid >= kMaxSurfaces || SVGASurface_Get(saved.sid) != nullptr ||
        !ReadExtents(item, &saved)) {
        return false;
    }
    // Done before CanDefine and DefineSurface, so the description checked is the one that gets
    // defined.
    SVGASurface_NormalizeDesc(&saved.desc,
                              SVGA_DESC_BINDS | SVGA_DESC_VOLUME | SVGA_DESC_MULTISAMPLE);
    uint32_t size = 0;
    item("dataLen", &size);
    if (!SVGASurface_CanDefine(saved.sid, saved.desc)) {
        return false;
    }
    const SVGASurface* const surface = SVGAHB_DefineSurface(saved.sid, saved.desc);
    if (surface == nullptr) {
        return false;
    }
    uint8_t* const bytes = SVGAHB_SurfaceMemory(*surface);
    // Without memory there is nowhere to put contents, so only an empty surface is right.
    if (bytes == nullptr) {
        return size == 0;
    }
    // Generated mip levels may have been saved, too.
    const bool isSize = surface->Has(SVGA3D_SURFACE_AUTOGENMIPMAPS) ? size >= surface->mobBytes
                                                                    : size == surface->mobBytes;
    // Reads the size of the memory, not the saved length: with 5000 bytes of memory and 6000 saved
    // for generated levels, the last 1000 are left out.
    return isSize && item.LargeBlock("data", bytes, surface->mobBytes) == CHECKPOINT_DONE;
}

// ---- All of them -------------------------------------------------------------------------------

CheckpointResult Save(CheckpointState* state) {
    // Decides between the two formats. Ordinals are places in the lists below, not the guest's
    // numbers: contexts 3 and 7 become 0 and 1.
    const bool areNumbered = HWVersionQEV_ConfigGetBool("svga.checkpointUnique3d");
    const auto items = [=](uint32_t ordinal) {
        return Items(state, areNumbered ? static_cast<int>(ordinal) : -1);
    };
    // Collected first because the count has to be written ahead of the contexts.
    std::vector<SVGA3dContext*> contexts;
    for (uint32_t cid = 0; cid < kMaxContexts; cid++) {
        if (SVGA3dContext* const context = SVGA3dContext_Lookup(cid)) {
            contexts.push_back(context);
        }
    }
    // A record may be gone while the surface exists, and the next search may drop records.
    std::vector<uint32_t> surfaces;
    for (uint32_t sid = 0; sid < kMaxSurfaces; sid++) {
        const std::optional entry = SVGAOTable_GetEntry<SVGASurfaceEntry>(sid);
        // An entry with format 0 is a number that isn't in use.
        if (entry && entry->format != 0) {
            surfaces.push_back(sid);
        }
    }
    auto numContexts = static_cast<uint32_t>(contexts.size());
    auto numSurfaces = static_cast<uint32_t>(surfaces.size());
    // Written only for numbered objects: RestoreEach tells the two formats apart by whether the
    // count is there.
    if (areNumbered) {
        Checkpoint_Uint32(state, "numContexts", &numContexts);
    }
    for (uint32_t i = 0; i < numContexts; i++) {
        items(i)("svgaCid", &contexts[i]->cid);
        if (!MoveContext(items(i), contexts[i])) {
            return CHECKPOINT_IO_ERROR;
        }
    }
    if (areNumbered) {
        Checkpoint_Uint32(state, "numSurfaces", &numSurfaces);
    }
    for (uint32_t i = 0; i < numSurfaces; i++) {
        SVGASurface* const surface = SVGASurface_Get(surfaces[i]);
        // A surface that can't be had is passed over without failing the checkpoint, although it
        // has been counted. Its ordinal has no items then, and RestoreSurface skips a surface
        // whose format stays 0.
        const int32_t result = surface != nullptr ? SaveSurface(items(i), surface) : 0;
        if (result != CHECKPOINT_DONE) {
            return static_cast<CheckpointResult>(result);
        }
    }
    return CHECKPOINT_DONE;
}

// The objects of one kind: as many as the count says, or until one is missing.
template <typename Function>
bool RestoreEach(CheckpointState* state, const char* countName, uint32_t most, const char* idName,
                 Function restore) {
    // Without a count, items repeat the same names, and the loop goes on while another number can
    // be found. It ends only because `restore` reads the item `idName` each time.
    if (!Checkpoint_HasItem(state, countName)) {
        while (Checkpoint_HasItem(state, idName)) {
            if (!restore(Items(state, -1))) {
                return false;
            }
        }
        return true;
    }
    uint32_t count = 0;
    Checkpoint_Uint32(state, countName, &count);
    // Refused rather than cut, as there can't be more objects than numbers.
    if (count > most) {
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        if (!restore(Items(state, static_cast<int>(i)))) {
            return false;
        }
    }
    return true;
}

// Reads contexts before surfaces, as Save writes them. Objects restored before a failure aren't
// removed here.
bool Restore(CheckpointState* state) {
    if (!RestoreEach(state, "numContexts", kMaxContexts, "svgaCid", RestoreContext) ||
        !RestoreEach(state, "numSurfaces", kMaxSurfaces, "svgaSid", RestoreSurface)) {
        return false;
    }
    // Validated only now, since the contexts were bound to surfaces that weren't defined yet. Each
    // context gets its turn even after one has failed.
    bool isGood = true;
    for (uint32_t cid = 0; cid < kMaxContexts; cid++) {
        if (SVGA3dContext* const context = SVGA3dContext_Lookup(cid)) {
            isGood &= SVGA3dContext_Validate(context);
        }
    }
    return isGood;
}

}  // namespace

CheckpointResult SVGA3dCheckpoint_State(CheckpointState* state) {
    // Saved as true. A false value in a checkpoint is only logged, and the restore is tried all
    // the same.
    bool isConsistent = true;
    Checkpoint_Bool(state, "is3DStateConsistent", &isConsistent);
    if (IsSaving()) {
        return Save(state);
    }
    if (!isConsistent) {
        Log("SVGA3dCheckpoint: 3d state inconsistent at checkpoint restore time.\n");
    }
    return Restore(state) ? CHECKPOINT_DONE : CHECKPOINT_IO_ERROR;
}
