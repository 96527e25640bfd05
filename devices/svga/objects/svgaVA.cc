/*
 * Keeps one record for each video decoder and processor of the guest that has been asked for, and
 * ties it to an object of the active renderer. A getter looks in its table first, and on a miss
 * reads the guest's entry, checks it and stores a copy. It then asks the renderer for an object if
 * the record has none. Records and renderer objects have separate lives: the latter can be dropped
 * alone, and a later get makes them anew from the stored values.
 */
#include "devices/svga/objects/svgaVA.h"

#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/svgaShared.h"
#include "devices/svga/svgaThread.h"
#include "lib/svga/svgaObjectTable.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint32_t kCapacity = 64;  // of each table: renderers have 32 objects of a kind
constexpr uint32_t kFull = 48;      // slots in use at which all is dropped, soon
constexpr uint32_t kMaxId = 0xFFFF;
constexpr uint32_t kProfileH264 = 2;
constexpr uint32_t kMaxRenderTargets = 128;

struct State {
    bool isEnabled = false;
    SVGAObjectTable<SVGAVADecoder> decoders;
    SVGAObjectTable<SVGAVAProcessor> processors;
};
State state;

// Where the search for an id begins, the same for create, lookup and delete, or a record would not
// be found again. Id 3 gives 15. The getters refuse ids above 0xFFFF, so the second term is zero
// for what they store.
uint32_t StartOf(uint32_t id) { return (id & 0xFFFF) * 5 + (id >> 16) * 131; }

// One table at the mark is enough: 48 decoders and a single processor count as nearly full.
bool IsNearlyFull() { return state.decoders.used >= kFull || state.processors.used >= kFull; }

template <typename Object>
Object* Create(SVGAObjectTable<Object>* table, const Object& values) {
    Object* const object = SVGAObjectTable_Create(table, values.id, StartOf(values.id));
    if (object != nullptr) {
        *object = values;
    }
    // The reclaim is posted and not done here, since it would drop the very record that is about
    // to be returned. The 16 slots above the mark serve creations until it runs.
    if (IsNearlyFull()) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    return object;
}

SVGAVADecoder* ReadDecoder(uint32_t id) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAVADecoderEntry>(id);
    // Checked only when the record is made: later gets use the copy, and see a changed entry only
    // after the record is destroyed. 128 render targets pass, 129 do not.
    if (!entry || entry->profile != kProfileH264 || entry->width == 0 || entry->height == 0 ||
        (entry->outputFormat != SVGA3D_YUY2 && entry->outputFormat != SVGA3D_NV12 &&
         entry->outputFormat != SVGA3D_YV12) ||
        entry->numRenderTargets > kMaxRenderTargets) {
        return nullptr;
    }
    return Create(&state.decoders, {.id = id,
                                    .profile = entry->profile,
                                    .width = entry->width,
                                    .height = entry->height,
                                    .outputFormat = entry->outputFormat,
                                    .numRenderTargets = entry->numRenderTargets});
}

SVGAVAProcessor* ReadProcessor(uint32_t id) {
    constexpr uint8_t kMinFrames = 2, kMaxFrames = 7;
    const std::optional entry = SVGAOTable_GetEntry<SVGAVAProcessorEntry>(id);
    if (!entry || entry->width == 0 || entry->height == 0 || entry->framesPerSecond < kMinFrames ||
        entry->framesPerSecond > kMaxFrames ||
        (entry->outputFormat != SVGA3D_X8R8G8B8 && entry->outputFormat != SVGA3D_A8R8G8B8 &&
         entry->outputFormat != SVGA3D_B8G8R8A8_UNORM &&
         entry->outputFormat != SVGA3D_B8G8R8X8_UNORM)) {
        return nullptr;
    }
    return Create(&state.processors, {.id = id,
                                      .width = entry->width,
                                      .height = entry->height,
                                      .framesPerSecond = entry->framesPerSecond,
                                      .outputFormat = entry->outputFormat});
}

void DropHost(SVGAVADecoder* decoder) {
    if (decoder->hostId != kSVGA3dNoId) {
        const MKSLockScope lock;
        mksRenderOps.active.DestroyVideoDecoder(decoder->hostId);
        // With the id reset, a second drop does nothing, and the next get asks for a new object.
        decoder->hostId = kSVGA3dNoId;
    }
}

void DropHost(SVGAVAProcessor* processor) {
    if (processor->hostId != kSVGA3dNoId) {
        const MKSLockScope lock;
        mksRenderOps.active.DestroyVideoProcessor(processor->hostId);
        processor->hostId = kSVGA3dNoId;
    }
}

// A new kind of object needs its DropHost above this template: its type is in the global
// namespace, and lookup by argument does not search the unnamed one.
template <typename Object>
void Destroy(SVGAObjectTable<Object>* table, uint32_t id) {
    if (Object* const object = SVGAObjectTable_Lookup(*table, id, StartOf(id))) {
        // Must come before the delete, as the renderer's id is held only in the record.
        DropHost(object);
        SVGAObjectTable_Delete(table, id, StartOf(id));
    }
}

template <typename Object>
void DropAllHosts(const SVGAObjectTable<Object>& table) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(table);
    while (Object* const object = SVGAObjectTable_IterNext(table, &iter)) {
        DropHost(object);
    }
}

}  // namespace

void SVGAVA_Init(bool isEnabled) {
    // Forgets ids without releasing their objects, so SVGAVA_Exit has to come before another init.
    state = {};
    state.isEnabled = isEnabled;
    if (isEnabled) {
        SVGAObjectTable_Init(&state.decoders, kCapacity, SVGA3d_SetPages,
                             OvhdUser_SvgaVADecoderTable);
        SVGAObjectTable_Init(&state.processors, kCapacity, SVGA3d_SetPages,
                             OvhdUser_SvgaVAProcessorTable);
    }
}

void SVGAVA_Exit() {
    // Calls the active renderer, which must still be there at this point.
    SVGAVA_DropRendererObjects();
    SVGAObjectTable_Destroy(&state.decoders);
    SVGAObjectTable_Destroy(&state.processors);
    state = {};
}

bool SVGAVA_IsEnabled() { return state.isEnabled; }

SVGAVADecoder* SVGAVA_GetDecoder(uint32_t id) {
    if (!state.isEnabled || id > kMaxId) {
        return nullptr;
    }
    SVGAVADecoder* decoder = SVGAObjectTable_Lookup(state.decoders, id, StartOf(id));
    if (decoder == nullptr) {
        decoder = ReadDecoder(id);
    }
    // Also reached for records found in the table, so a decoder that got no object, or lost it, is
    // tried again at each get. A renderer without the function leaves hostId at none, and the
    // record is still returned.
    if (decoder != nullptr && decoder->hostId == kSVGA3dNoId &&
        mksRenderOps.active.CreateVideoDecoder) {
        const MKSLockScope lock;
        decoder->hostId = mksRenderOps.active.CreateVideoDecoder(
            decoder->profile, decoder->width, decoder->height, decoder->outputFormat,
            decoder->numRenderTargets);
    }
    return decoder;
}

SVGAVAProcessor* SVGAVA_GetProcessor(uint32_t id) {
    if (!state.isEnabled || id > kMaxId) {
        return nullptr;
    }
    SVGAVAProcessor* processor = SVGAObjectTable_Lookup(state.processors, id, StartOf(id));
    if (processor == nullptr) {
        processor = ReadProcessor(id);
    }
    if (processor != nullptr && processor->hostId == kSVGA3dNoId &&
        mksRenderOps.active.CreateVideoProcessor) {
        const MKSLockScope lock;
        processor->hostId = mksRenderOps.active.CreateVideoProcessor(
            processor->width, processor->height, processor->framesPerSecond,
            processor->outputFormat);
    }
    return processor;
}

void SVGAVA_DestroyDecoder(uint32_t id) { Destroy(&state.decoders, id); }
void SVGAVA_DestroyProcessor(uint32_t id) { Destroy(&state.processors, id); }

void SVGAVA_DestroyAll() {
    // The renderer's objects go first, because clearing the tables loses their ids.
    SVGAVA_DropRendererObjects();
    if (state.isEnabled) {
        SVGAObjectTable_Clear(&state.decoders);
        SVGAObjectTable_Clear(&state.processors);
    }
}

void SVGAVA_DropRendererObjects() {
    DropAllHosts(state.decoders);
    DropAllHosts(state.processors);
}

void SVGAVA_Reclaim() {
    // Looks again, as records may have been destroyed since the request was posted, or an earlier
    // request may have done the work. Pointers from the getters must not be kept across this call.
    if (IsNearlyFull()) {
        SVGAVA_DestroyAll();
    }
}
