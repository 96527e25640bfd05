// A legacy context's state in guest memory, and what of it is taken from there.
//
// The guest may write anything into that memory. What a renderer couldn't take is replaced when the
// context is loaded, so that the commands that follow find values as they set them themselves.
#include <cstddef>
#include <cstring>
#include <memory>
#include <type_traits>

#include "devices/svga/dx/svgaDXContext.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/screen/svgaScreenCheck.h"

namespace {

// ---- Layout ------------------------------------------------------------------------------------

struct PackedElement {
    uint16_t offset;
    // An element has 6 bytes in memory where SVGA3dVertexElement has 8: method and usage share a
    // byte, and there is no reserved byte.
    uint8_t stream;
    uint8_t type;
    uint8_t methodAndUsage;  // 3 and 5 bits, from the lowest
    uint8_t usageIndex;
};
static_assert(sizeof(PackedElement) == 6);

struct PackedStream {
    // Halves and not a 32-bit word: a uint32_t member would need alignment to 4 bytes and padding
    // after the stride, and the struct would have 12 bytes instead of 10.
    uint16_t surface[2];  // the lower half first
    uint16_t stride;
    uint16_t offset[2];
};
static_assert(sizeof(PackedStream) == 10);

constexpr uint32_t kStatesTogether = 31;  // of a texture stage; the last two came later

// Little-endian, like the guest. Unused words are 0.
struct StateBlock {
    // Guests read and write these bytes, so no member can be moved or resized. A number in a name
    // is the index of the first element or state kept there, as in elements22 and textureState32,
    // or a byte offset, as in reserved2852.
    Svga3dRect viewport;
    Svga3dRect scissorRect;
    std::array<float, 2> depthRange;
    std::array<Svga3dImageId, kSVGA3dRenderTargets> renderTargets;
    PackedElement elements0[4];  // the 32 elements are in three places
    std::array<uint32_t, kSVGA3dRenderStates> renderStates;
    PackedElement elements4[18];
    uint32_t reserved688[2];
    uint32_t materialFace;
    Svga3dMaterial material;
    std::array<Svga3dVector, kSVGA3dClipPlanes> clipPlanes;
    std::array<Svga3dMatrix, kSVGA3dTransforms> transforms;
    uint32_t lightEnabled[kSVGA3dLights];
    Svga3dLightData lights[kSVGA3dLights];
    // By SVGALegacyStage itself, unlike the constants further down, which go through
    // kStageOfConstants.
    uint32_t shaders[kSVGALegacyShaderStages];
    PackedElement elements22[10];
    uint32_t reserved2852[3];
    uint32_t isQueryActive;
    uint32_t queryResult;
    // The pixel shader's constants come before the vertex shader's.
    decltype(SVGALegacyConstants::ints) ints[kSVGALegacyShaderStages];
    uint16_t bools[kSVGALegacyShaderStages];  // the first constant in the highest bit
    PackedStream streams[kSVGA3dStreams];
    std::array<uint32_t, kSVGA3dStreams> divisors;
    uint32_t numElements;
    uint32_t numStreams;
    uint32_t numDivisors;
    uint32_t reserved3848[30];
    uint32_t textureState32[kSVGA3dTextureStages];
    uint32_t textureStates[kSVGA3dTextureStages][kStatesTogether];
    uint32_t textureState31[kSVGA3dTextureStages];
    decltype(SVGALegacyConstants::floats) floats[kSVGALegacyShaderStages];
};
// A changed count or structure in a header would shift all that follows it here, and these checks
// stop the build then. 184, for example, is 32 bytes of rectangles, 8 of depth range, 120 for ten
// targets and 24 for four elements.
static_assert(offsetof(StateBlock, renderStates) == 184 &&
              offsetof(StateBlock, materialFace) == 696 &&
              offsetof(StateBlock, lightEnabled) == 1824 && offsetof(StateBlock, shaders) == 2784);
static_assert(offsetof(StateBlock, isQueryActive) == 2864 && offsetof(StateBlock, bools) == 3384 &&
              offsetof(StateBlock, divisors) == 3708 && offsetof(StateBlock, numElements) == 3836);
static_assert(offsetof(StateBlock, textureState32) == 3968 &&
              offsetof(StateBlock, textureState31) == 8064 &&
              offsetof(StateBlock, floats) == 8192 && sizeof(StateBlock) == kSVGA3dContextBytes);

// Element 3 is elements0[3], 4 is elements4[0], 21 is elements4[17] and 22 is elements22[0].
// Whatever is left goes to the last array, so `i` must be below kSVGA3dElements.
PackedElement* FindElement(StateBlock* block, uint32_t i) {
    constexpr uint32_t kSecond = std::extent_v<decltype(block->elements0)>;
    constexpr uint32_t kThird = kSecond + std::extent_v<decltype(block->elements4)>;
    return i < kSecond  ? &block->elements0[i]
           : i < kThird ? &block->elements4[i - kSecond]
                        : &block->elements22[i - kThird];
}

// States 0 to 30 are in the stage's row of the table, 31 and 32 in arrays of their own. A greater
// number would land on state 32, so callers must stay below kSVGA3dTextureStates.
uint32_t* FindTextureState(StateBlock* block, uint32_t stage, uint32_t state) {
    return state < kStatesTogether    ? &block->textureStates[stage][state]
           : state == kStatesTogether ? &block->textureState31[stage]
                                      : &block->textureState32[stage];
}

constexpr uint32_t kMethodBits = 3;

// The usage goes above the method's three bits: usage 13 with method 6 is 13 * 8 + 6 = 110, from
// which Unpack gets 110 & 7 = 6 and 110 >> 3 = 13.
PackedElement Pack(const SVGA3dVertexElement& element) {
    return {element.offset, element.stream, element.type,
            static_cast<uint8_t>(element.usage << kMethodBits | element.method),
            element.usageIndex};
}
// The bits leave room for method 7 and for usages up to 31, more than the greatest valid ones, 6
// and 13. What comes out of here still has to go through CheckValues.
SVGA3dVertexElement Unpack(const PackedElement& element) {
    return {.offset = element.offset,
            .stream = element.stream,
            .type = element.type,
            .method = static_cast<uint8_t>(element.methodAndUsage & ((1u << kMethodBits) - 1)),
            .usage = static_cast<uint8_t>(element.methodAndUsage >> kMethodBits),
            .usageIndex = element.usageIndex,
            .reserved = 0};
}

// 0x12345678 becomes 0x5678 and 0x1234, which are the bytes of a little-endian word without its
// alignment.
void Store(uint32_t value, uint16_t (*halves)[2]) {
    (*halves)[0] = static_cast<uint16_t>(value);
    (*halves)[1] = static_cast<uint16_t>(value >> 16);
}
// The upper half is widened before the shift. As a uint16_t it would become a signed int, and
// 0x8000 or more would run into the sign.
uint32_t Fetch(const uint16_t (&halves)[2]) { return uint32_t{halves[1]} << 16 | halves[0]; }

// By the order of the constants in the block.
constexpr SVGALegacyStage kStageOfConstants[] = {SVGA_LEGACY_PIXEL, SVGA_LEGACY_VERTEX};

// ---- To and from a context ---------------------------------------------------------------------

void ToBlock(const SVGA3dContext& context, StateBlock* block) {
    const SVGALegacyContextState& state = context.state;
    *block = {};
    block->viewport = state.viewport;
    block->scissorRect = state.scissorRect;
    block->depthRange = state.depthRange;
    // Targets, textures and streams are written by the guest's ids. Those in the state are the
    // renderer's and mean nothing to the guest or to a later load.
    for (uint32_t i = 0; i < kSVGA3dRenderTargets; i++) {
        const Svga3dImageId& target = state.renderTargets[i];
        block->renderTargets[i] = {context.targetIds[i], target.face, target.mipLevel};
    }
    block->renderStates = state.renderStates;
    // The inner loop copies the bound texture too, by the renderer's id. The guest's id is put
    // over it afterwards, so the order of the two matters.
    for (uint32_t i = 0; i < kSVGA3dTextureStages; i++) {
        for (uint32_t n = 0; n < kSVGA3dTextureStates; n++) {
            *FindTextureState(block, i, n) = state.textureStages[i][n];
        }
        *FindTextureState(block, i, SVGA3D_TS_BOUND_TEXTURE) = context.textureIds[i];
    }
    block->materialFace = state.materialFace;
    block->material = state.material;
    block->clipPlanes = state.clipPlanes;
    block->transforms = state.transforms;
    for (uint32_t i = 0; i < kSVGA3dLights; i++) {
        block->lightEnabled[i] = state.lights[i].enabled;
        block->lights[i] = state.lights[i].data;
    }
    for (uint32_t i = 0; i < kSVGALegacyShaderStages; i++) {
        block->shaders[i] = context.shaderKeys[i];
        // For the shader keys `i` is a stage, for the constants only a place in the block: place 0
        // has the pixel shader's.
        const SVGALegacyConstants& constants = state.constants[kStageOfConstants[i]];
        block->floats[i] = constants.floats;
        block->ints[i] = constants.ints;
        // Each turn moves the earlier bits up by one, so of 16 constants the first ends in bit 15.
        // With only the first and the last true the result is 0x8001. The bits must start as 0,
        // which clearing the block has seen to.
        for (const uint32_t value : constants.bools) {
            block->bools[i] = static_cast<uint16_t>(block->bools[i] << 1 | (value != 0 ? 1 : 0));
        }
    }
    // All 32 are written, also those from numElements on, so that a load brings back the ones not
    // in use.
    for (uint32_t i = 0; i < kSVGA3dElements; i++) {
        *FindElement(block, i) = Pack(context.elements[i]);
    }
    for (uint32_t i = 0; i < kSVGA3dStreams; i++) {
        const Svga3dVertexBuffer& buffer = state.streamSources[i];
        Store(context.streamIds[i], &block->streams[i].surface);
        block->streams[i].stride = static_cast<uint16_t>(buffer.stride);
        Store(buffer.offset, &block->streams[i].offset);
    }
    block->divisors = context.divisors;
    block->numElements = context.numElements;
    block->numStreams = context.numStreams;
    block->numDivisors = context.numDivisors;
    block->isQueryActive = context.isQueryActive;
    // SVGA3dContext_Save ends the renderer's query before this, so that its count is included.
    block->queryResult = context.queryResult;
}

// A wrong count becomes 0 and isn't cut down to the limit: 32 of 32 stays, 33 gives 0. CheckValues
// goes through numElements elements and relies on this bound.
uint32_t AtMost(uint32_t most, uint32_t count) { return count <= most ? count : 0; }

// Fills a context that has just been created. Surfaces and shaders go through the binding
// functions, which know both names of an object and mark what has changed. Other values are copied
// as the guest left them, apart from the counts, so SVGA3dContext_Validate has to follow.
void FromBlock(StateBlock* block, SVGA3dContext* context) {
    SVGALegacyContextState& state = context->state;
    state.viewport = block->viewport;
    state.scissorRect = block->scissorRect;
    state.depthRange = block->depthRange;
    state.renderStates = block->renderStates;
    for (uint32_t i = 0; i < kSVGA3dTextureStages; i++) {
        for (uint32_t n = 0; n < kSVGA3dTextureStates; n++) {
            state.textureStages[i][n] = *FindTextureState(block, i, n);
        }
        // The loop has left the guest's id where the state has the renderer's, so the binding
        // comes after it.
        SVGA3dContext_BindTexture(context, i, state.textureStages[i][SVGA3D_TS_BOUND_TEXTURE]);
    }
    for (uint32_t i = 0; i < kSVGA3dRenderTargets; i++) {
        SVGA3dContext_BindTarget(context, i, block->renderTargets[i]);
    }
    state.materialFace = block->materialFace;
    state.material = block->material;
    state.clipPlanes = block->clipPlanes;
    state.transforms = block->transforms;
    for (uint32_t i = 0; i < kSVGA3dLights; i++) {
        state.lights[i] = {block->lightEnabled[i], block->lights[i]};
    }
    for (uint32_t i = 0; i < kSVGALegacyShaderStages; i++) {
        SVGA3dContext_BindShader(context, static_cast<SVGALegacyStage>(i), block->shaders[i]);
        SVGALegacyConstants& constants = state.constants[kStageOfConstants[i]];
        constants.floats = block->floats[i];
        constants.ints = block->ints[i];
        for (uint32_t n = 0; n < kSVGA3dBoolConstants; n++) {
            // Undoes the shifting of ToBlock: constant 0 comes from bit 15, constant 15 from bit
            // 0. A constant that was any nonzero number when it was saved is 1 from here on.
            constants.bools[n] = block->bools[i] >> (kSVGA3dBoolConstants - 1 - n) & 1;
        }
    }
    for (uint32_t i = 0; i < kSVGA3dElements; i++) {
        context->elements[i] = Unpack(*FindElement(block, i));
    }
    for (uint32_t i = 0; i < kSVGA3dStreams; i++) {
        const PackedStream& stream = block->streams[i];
        SVGA3dContext_BindStream(context, i,
                                 {Fetch(stream.surface), stream.stride, Fetch(stream.offset)});
    }
    context->divisors = block->divisors;
    context->numElements = AtMost(kSVGA3dElements, block->numElements);
    context->numStreams = AtMost(kSVGA3dStreams, block->numStreams);
    context->numDivisors = AtMost(kSVGA3dStreams, block->numDivisors);
    context->isQueryActive = block->isQueryActive != 0;
    context->queryResult = block->queryResult;
}

// The entry must name this very context, so an undefined one gives an empty mapping. Load then
// returns null, and Save leaves out the writing.
SVGAMobMapping MapBlock(uint32_t cid, SVGAMobAccess access) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAContextEntry>(cid);
    return entry && entry->cid == cid
               ? SVGAMob_MapRange(entry->mobid, access, 0, kSVGA3dContextBytes)
               : SVGAMobMapping();
}

// ---- Validation --------------------------------------------------------------------------------

// Calls repair() for each value that is wrong, and is false then.
class Checker {
  public:
    // The condition is worked out before the call and the repair runs at once, so a later check of
    // the same object sees the repaired value.
    template <typename Repair>
    void Expect(bool isGood, Repair repair) {
        if (!isGood) {
            repair();
            isGood_ = false;
        }
    }
    bool IsGood() const { return isGood_; }

  private:
    bool isGood_ = true;
};

// A limit is one past the greatest value, whatever the tables' names say, and 0 means that there
// is none. With a limit of 5 the values 0 to 4 pass.
bool IsBelow(uint32_t limit, uint32_t value) { return limit == 0 || value < limit; }

void CheckValues(SVGA3dContext* context, Checker* checker) {
    SVGALegacyContextState& state = context->state;
    for (uint32_t i = 1; i < kSVGA3dRenderStates; i++) {
        uint32_t& value = state.renderStates[i];
        checker->Expect(IsBelow(svga3dRenderStateMaxValues[i], value), [&] { value = 0; });
    }
    for (Svga3dTextureStage& stage : state.textureStages) {
        // The bound texture is left to CheckBindings. No checks are asked for, because
        // SVGA3D_CHECK_COMMAND would refuse the last states outright for guests without the
        // capability, and each of their contexts would count as repaired.
        for (uint32_t i = SVGA3D_TS_BOUND_TEXTURE + 1; i < kSVGA3dTextureStates; i++) {
            checker->Expect(SVGA3dContext_ValidateTextureState(i, stage[i], 0),
                            [&] { stage[i] = 0; });
        }
    }
    // Subtracting 1 turns 0 into the greatest unsigned number, so one comparison refuses 0 along
    // with all that is above SVGA3D_FACE_FRONT_BACK. The light types below are checked likewise.
    checker->Expect(state.materialFace - 1 < SVGA3D_FACE_FRONT_BACK,
                    [&] { state.materialFace = SVGA3D_FACE_NONE; });
    for (Svga3dLight& light : state.lights) {
        checker->Expect(light.data.type - 1 < SVGA3D_LIGHTTYPE_DIRECTIONAL,
                        [&] { light.data.type = SVGA3D_LIGHTTYPE_POINT; });
    }
    for (uint32_t i = 0; i < context->numElements; i++) {
        SVGA3dVertexElement& element = context->elements[i];
        // The stream is repaired first and by itself: stream 40 with type 3 becomes stream 0 and
        // keeps the type. A wrong type, method or usage clears the whole element.
        checker->Expect(element.stream < kSVGA3dStreams, [&] { element.stream = 0; });
        checker->Expect(SVGA3dContext_IsElementValid(element), [&] { element = {}; });
    }
}

// A surface or shader that isn't there now is kept: it is looked for when something is drawn.
void CheckBindings(SVGA3dContext* context, Checker* checker) {
    for (const SVGALegacyStage stage : {SVGA_LEGACY_VERTEX, SVGA_LEGACY_PIXEL}) {
        const SVGA3dShader* const shader = SVGA3dShader_Lookup(context->shaderKeys[stage]);
        const uint32_t type =
            stage == SVGA_LEGACY_VERTEX ? SVGA3D_SHADERTYPE_VS : SVGA3D_SHADERTYPE_PS;
        checker->Expect(shader == nullptr || shader->type == type,
                        [=] { SVGA3dContext_BindShader(context, stage, kSVGA3dNoId); });
    }
    for (uint32_t i = 0; i < kSVGA3dTextureStages; i++) {
        checker->Expect(
            SVGA3dContext_ValidateTextureState(SVGA3D_TS_BOUND_TEXTURE, context->textureIds[i], 0),
            [=] { SVGA3dContext_BindTexture(context, i, kSVGA3dNoId); });
    }
    for (uint32_t i = 0; i < kSVGA3dStreams; i++) {
        const SVGASurface* const surface = SVGASurface_Lookup(context->streamIds[i]);
        checker->Expect(surface == nullptr || surface->Has(SVGA3D_SURFACE_BIND_VERTEX_BUFFER), [=] {
            SVGA3dContext_BindStream(context, i, {kSVGA3dNoId, 0, 0});
        });
    }
    for (uint32_t i = 0; i < kSVGA3dRenderTargets; i++) {
        const SVGASurface* const surface = SVGASurface_Lookup(context->targetIds[i]);
        // Face and mip level are the same under both names and are kept in the state alone.
        const Svga3dImageId& target = context->state.renderTargets[i];
        checker->Expect(surface == nullptr || SVGA3dContext_CanRenderTo(*surface, i, target), [=] {
            SVGA3dContext_BindTarget(context, i, {kSVGA3dNoId, 0, 0});
        });
    }
}

}  // namespace

bool SVGA3dContext_ValidateTextureState(uint32_t state, uint32_t value, uint32_t checks) {
    const bool hasAll =
        (checks & SVGA3D_CHECK_COMMAND) == 0 || SVGA3d_GetDevCap(SVGA3D_CAP_TS_COLOR_KEY) != 0;
    // Without the capability a command can't set the states from SVGA3D_TS_UNUSED_30 on. Callers
    // that don't check a command get the full range.
    const uint32_t end = hasAll ? kSVGA3dTextureStates : uint32_t{SVGA3D_TS_UNUSED_30};
    if (state == 0 || state >= end || !IsBelow(svga3dTextureStateMaxValues[state], value)) {
        return false;
    }
    if (state != SVGA3D_TS_BOUND_TEXTURE || value == kSVGA3dNoId) {
        return true;
    }
    // A surface that isn't found is refused only with SVGA3D_CHECK_LOAD. Without it the id passes,
    // since the surface may be there by the time of a draw.
    const bool mustExist = (checks & SVGA3D_CHECK_LOAD) != 0;
    const SVGASurface* const surface =
        mustExist ? SVGASurface_Get(value) : SVGASurface_Lookup(value);
    if (surface == nullptr) {
        return !mustExist;
    }
    const bool isRefused =
        (checks & SVGA3D_CHECK_INACTIVE) != 0 && surface->Has(SVGA3D_SURFACE_INACTIVE);
    return !isRefused && surface->format != SVGA3D_BUFFER &&
           surface->Has(SVGA3D_SURFACE_BIND_SHADER_RESOURCE);
}

// The format is used as an index, so the caller must bring one that the tables have.
bool SVGA3dContext_IsRTFormat(uint32_t format, uint32_t slot) {
    const SVGA3dFormatSupport& formats = svga3dGuestCaps.formats;
    return SVGA3dContext_GetTargetBind(slot) == SVGA3D_SURFACE_BIND_DEPTH_STENCIL
               ? formats.depthStencil[format]
               : formats.renderTarget[format];
}

// Format, flag and image must all fit. A surface with a single mip level fails for level 1, and a
// volume is refused whatever its format is.
bool SVGA3dContext_CanRenderTo(const SVGASurface& surface, uint32_t slot,
                               const Svga3dImageId& image) {
    return SVGA3dContext_IsRTFormat(surface.format, slot) &&
           surface.Has(SVGA3dContext_GetTargetBind(slot)) && !surface.Has(SVGA3D_SURFACE_VOLUME) &&
           surface.HasImage(image.face, image.mipLevel);
}

bool SVGA3dContext_IsElementValid(const SVGA3dVertexElement& element) {
    return element.type <= kSVGA3dMaxElementType && element.method <= kSVGA3dMaxElementMethod &&
           element.usage <= kSVGA3dMaxElementUsage && element.stream < kSVGA3dStreams;
}

bool SVGA3dContext_Validate(SVGA3dContext* context) {
    Checker checker;
    CheckValues(context, &checker);
    CheckBindings(context, &checker);
    if (!checker.IsGood()) {
        // CheckValues writes into the state directly, past the functions that mark changes. So
        // everything counts as changed and unprepared.
        context->prepared = context->preparedTargets = context->preparedTextures = 0;
        SVGA3dState_MarkAllChanged(&context->dirty);
    }
    return checker.IsGood();
}

bool SVGA3dContext_CheckAll() {
    bool isGood = SVGADXContext_CheckAll();
    // With &= the checks that follow still run, and repair, after an earlier one has found
    // something wrong.
    isGood &= SVGAScreen_CheckTargets();
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(SVGA3dContext_GetAll());
    while (SVGA3dContext* context = SVGAObjectTable_IterNext(SVGA3dContext_GetAll(), &iter)) {
        Checker checker;
        // Values don't depend on a surface's description, so bindings are enough here. Their
        // repairs go through the binding functions, which mark the changes.
        CheckBindings(context, &checker);
        isGood &= checker.IsGood();
    }
    return isGood;
}

// ---- Memory ------------------------------------------------------------------------------------

bool SVGA3dContext_IsDefinedGB(uint32_t cid) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAContextEntry>(cid);
    // This says nothing about memory: a context can be defined and SVGA3dContext_Load still return
    // null, because no memory has been bound to it.
    return entry && entry->cid != kSVGA3dNoId;
}

void SVGA3dContext_InitStateBlock(std::span<uint8_t, kSVGA3dContextBytes> bytes) {
    auto context = std::make_unique<SVGA3dContext>();
    // The guest's defaults replace the texture states of a new context. The bound texture among
    // them doesn't count, as ToBlock writes textureIds over it.
    for (Svga3dTextureStage& stage : context->state.textureStages) {
        stage = svga3dTextureStateDefaultValues;
    }
    auto block = std::make_unique<StateBlock>();
    ToBlock(*context, block.get());
    memcpy(bytes.data(), block.get(), sizeof *block);
}

SVGA3dContext* SVGA3dContext_Load(uint32_t cid) {
    auto block = std::make_unique<StateBlock>();
    {
        // The mapping ends with this scope, before other contexts are saved, which maps memory as
        // well. All that follows works on the copy, so later writes of the guest can't change a
        // value after it has been checked.
        const SVGAMobMapping memory = MapBlock(cid, SVGA_MOB_READ);
        if (!memory) {
            return nullptr;
        }
        memcpy(block.get(), memory.Data(), sizeof *block);
    }
    SVGA3dContext* context = SVGA3dContext_Create(cid);
    if (context == nullptr) {
        // One pass over the guest's commands can load more than there is room for.
        SVGA3dContext_SaveAndDestroyAll();
        // Contexts that a caller has looked up before this are gone and must be looked up again.
        // Without room even now, the result is null.
        context = SVGA3dContext_Create(cid);
    }
    if (context != nullptr) {
        FromBlock(block.get(), context);
        // Repairs don't make the load fail. The guest's memory keeps the wrong values until the
        // context is saved.
        SVGA3dContext_Validate(context);
    }
    return context;
}

void SVGA3dContext_Save(SVGA3dContext* context) {
    // This comes first because it changes queryResult, which ToBlock writes. It is done even if
    // there turns out to be no memory.
    SVGA3dContext_SuspendQuery(context);
    if (const SVGAMobMapping memory = MapBlock(context->cid, SVGA_MOB_WRITE)) {
        // Built outside the guest's memory, because ToBlock reads the booleans back while it
        // shifts them in.
        auto block = std::make_unique<StateBlock>();
        ToBlock(*context, block.get());
        memcpy(memory.Data(), block.get(), sizeof *block);
    }
}
