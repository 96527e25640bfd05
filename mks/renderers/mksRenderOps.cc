/*
 * Keeps the global state behind all drawing: the active operation table, the id pools, the surface
 * table and a ring of fences. Installing or removing a renderer, or setting a recorder, rebuilds
 * the active table, and the wrappers here call through that one. Defining a surface takes an id,
 * fills the table entry and then tells the renderer; destroying goes the other way and gives the
 * id back last. Fences are numbered by two counters over the ring, so waiting and polling retire
 * them from the oldest on. The last part translates between the guest's flag word and the
 * renderers' smaller fields. PowerOn must run before the rest, as it sets up the pools.
 */
#include "mks/renderers/mksRenderOps.h"

#include <algorithm>
#include <bit>

#include "lib/panic/panic.h"
#include "lib/raster/rasterops.h"
#include "mks/main/mks.h"
#include "mks/main/mksModules.h"
#include "mks/renderers/mksRenderRecord.h"

MKSRenderOps mksRenderOps;

namespace {

// Pools double from here: 16, 32, 64, 128, 256 for software objects, but just 16 and 32 for video.
constexpr uint32_t kFirstPoolSize = 16;
constexpr uint32_t kMaxSoftwareObjects = 256;
constexpr uint32_t kMaxVideoObjects = 32;

// What a renderer leaves out stays out while it is recorded: its callers look for it.
void RefreshActiveTable() {
    using Slots = std::array<void (*)(), MKS_NUM_RENDER_OPS>;
    // The table is nothing but function pointers, as the assertion on its size checks, so it can
    // be handled as an array of slots and cast back.
    Slots slots = std::bit_cast<Slots>(mksRenderOps.installed);
    if (mksRenderOps.recorder) {
        const Slots recorder = std::bit_cast<Slots>(*mksRenderOps.recorder);
        // With A, null, C installed and a, b, c in the recorder, the result is a, null, c. With no
        // renderer installed all slots stay null, even while a recorder is set.
        std::transform(
            slots.begin(), slots.end(), recorder.begin(), slots.begin(),
            [](auto installed, auto recorded) { return installed ? recorded : nullptr; });
    }
    mksRenderOps.active = std::bit_cast<MKSRenderOpsTable>(slots);
}

// The caller has taken the fence that is at the head.
void AdvanceFences() {
    // The sum of numRetired and numOutstanding doesn't change here. It is the number of the newest
    // fence, so retiring one never renumbers the others.
    auto& ring = mksRenderOps.fences;
    ring.head = (ring.head + 1) % ring.fences.size();
    ring.numOutstanding--;
    ring.numRetired++;
}

void RetireOldestFence() {
    const auto& ring = mksRenderOps.fences;
    // DestroyFence waits until the fence is passed, so this may block.
    mksRenderOps.active.DestroyFence(ring.fences[ring.head]);
    AdvanceFences();
}

}  // namespace

// ---- Ids --------------------------------------------------------------------------------------

void MKSRenderOpsIDPool_Init(MKSRenderOpsIDPool* pool, uint32_t size, uint32_t maxSize) {
    *pool = {.size = size, .maxSize = maxSize, .used = BitVector_AllocOrPanic(size), .next = 0};
}

// Searches from `next` to the end, then once more from 0, which finds ids freed behind `next`. The
// pool grows only when both searches fail.
uint32_t MKSRenderOpsIDPool_Alloc(MKSRenderOpsIDPool* pool) {
    uint32_t id;
    if (!BitVector_NextBit(pool->used.get(), pool->next, false, &id) &&
        !BitVector_NextBit(pool->used.get(), 0, false, &id)) {
        if (pool->size == pool->maxSize) {
            Panic("MKSRenderOps: Unable to assign new ID: reached maxSize=%d\n", pool->maxSize);
        }
        // All ids below the old size are in use, so the first new one is the old size itself. A
        // full pool of 256 gives id 256, grows to 512 and searches from 257 next time.
        id = pool->size;
        // The limit needn't be a power of two: surface ids go from 32768 to 64153, not to 65536.
        pool->size = std::min(pool->maxSize, pool->size * 2);
        VERIFY(BitVector_Resize(&pool->used, pool->size));
    }
    BitVector_SetRange(pool->used.get(), id, 1, true);
    pool->next = (id + 1) % pool->size;
    return id;
}

void MKSRenderOpsIDPool_Free(MKSRenderOpsIDPool* pool, uint32_t id) {
    BitVector_SetRange(pool->used.get(), id, 1, false);
}

// ---- State ------------------------------------------------------------------------------------

void MKSRenderOps_PowerOn() {
    MKS_LogArea(mks.config.logLevelRenderOps, 1, "MKSRenderOps: Powering on MKSRenderOps\n");
    // Fence numbers start again from 1, and the pools set up below replace empty ones.
    mksRenderOps = {};
    MKSRenderOpsIDPool_Init(&mksRenderOps.surfaceIds, 256, MKS_MAX_SURFACES);
    MKSRenderOpsIDPool_Init(&mksRenderOps.softwareIds, kFirstPoolSize, kMaxSoftwareObjects);
    MKSRenderOpsIDPool_Init(&mksRenderOps.videoDecoderIds, kFirstPoolSize, kMaxVideoObjects);
    MKSRenderOpsIDPool_Init(&mksRenderOps.videoProcessorIds, kFirstPoolSize, kMaxVideoObjects);
    // Entries never move, and pages that aren't needed are never touched.
    mksRenderOps.surfaces.reserve(MKS_MAX_SURFACES);
    if (mks.config.recordFromPowerOn) {
        MKSRenderRecord_Request(MKSRecordRequest::Start);
    }
}

void MKSRenderOps_PowerOff() {
    // The recording has to be closed before the state is reset below, which also drops the
    // recorder's table.
    MKSRenderRecord_Request(MKSRecordRequest::Close);
    if (MKSRenderRecord_IsChangePending()) {
        MKSRenderRecord_Apply();  // a recording is complete, however the machine ended
    }
    mksRenderOps = {};
}

MKS_MODULE_ROW(12, "MKSRenderOps", .powerOn = MKSRenderOps_PowerOn,
               .powerOff = MKSRenderOps_PowerOff);

void MKSRenderOps_InstallRenderer(const MKSRenderOpsTable& table) {
    // The table is copied, whereas SetRecording keeps a pointer: a recorder's table must live
    // until another or null is set.
    mksRenderOps.installed = table;
    RefreshActiveTable();
}

void MKSRenderOps_UninstallRenderer() {
    mksRenderOps.installed = {};
    RefreshActiveTable();
}

void MKSRenderOps_SetRecording(const MKSRenderOpsTable* recorder) {
    mksRenderOps.recorder = recorder;
    RefreshActiveTable();
}

// ---- Surfaces ---------------------------------------------------------------------------------

uint32_t MKSRenderOps_DefineSurface(const MKSRenderSurface& surface, void* memory) {
    // Format 0 marks a free entry, so a surface with it would count as missing. The class is an
    // index into surfacesOfClass.
    VERIFY(surface.usageClass < MKS_NUM_SURFACE_CLASSES && surface.format != 0);
    const uint32_t sid = MKSRenderOpsIDPool_Alloc(&mksRenderOps.surfaceIds);
    if (sid >= mksRenderOps.surfaces.size()) {
        // Grows to the pool's size, at first from 0 to 256 entries. That never exceeds what
        // PowerOn reserved, so pointers from GetSurface stay valid.
        mksRenderOps.surfaces.resize(mksRenderOps.surfaceIds.size);
    }
    // The entry must be complete before the renderer is called, which may look it up by id.
    mksRenderOps.surfaces[sid] = surface;
    mksRenderOps.surfacesOfClass[surface.usageClass]++;
    mksRenderOps.active.DefineSurface(sid, surface, memory);
    return sid;
}

void MKSRenderOps_DestroySurface(uint32_t sid) {
    VERIFY(MKSRenderOps_GetSurface(sid));
    MKSRenderSurface& surface = mksRenderOps.surfaces[sid];
    mksRenderOps.surfacesOfClass[surface.usageClass]--;
    // The slot is null once the renderer is uninstalled; the entry and the id are still released
    // then.
    if (mksRenderOps.active.DestroySurface) {
        mksRenderOps.active.DestroySurface(sid);
    }
    // Cleared after the renderer's call, so that it still finds the entry, and before the id can
    // be handed out again.
    surface = {};
    MKSRenderOpsIDPool_Free(&mksRenderOps.surfaceIds, sid);
}

const MKSRenderSurface* MKSRenderOps_GetSurface(uint32_t sid) {
    return sid < mksRenderOps.surfaces.size() && mksRenderOps.surfaces[sid].format != 0
               ? &mksRenderOps.surfaces[sid]
               : nullptr;
}

void MKSRenderOps_BlitRect(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const miBox& srcRect, const miBox& dstRect, uint32_t filter) {
    // Coordinates become unsigned, so they must not be negative: -1 would turn into 4294967295.
    const auto box = [](const miBox& rect) {
        return MKSRenderBox{
            static_cast<uint32_t>(rect.x1),          static_cast<uint32_t>(rect.y1),           0,
            static_cast<uint32_t>(Rect_Width(rect)), static_cast<uint32_t>(Rect_Height(rect)), 1};
    };
    const MKSRenderBox from = box(srcRect);
    const MKSRenderBox to = box(dstRect);
    if (from.width == to.width && from.height == to.height) {
        // The destination's position comes first. Copying 100 x 50 pixels from (10, 20) to (0, 0)
        // gives {0, 0, 0, 100, 50, 1, 10, 20, 0}. `filter` plays no part at equal sizes.
        mksRenderOps.active.SurfaceCopy(src, dst,
                                        {to.x, to.y, 0, to.width, to.height, 1, from.x, from.y, 0});
    } else {
        mksRenderOps.active.SurfaceStretchBlt(src, dst, from, to, filter);
    }
}

void MKSRenderOps_ReadSurfaceToBuffer(const MKSRenderImageId& image, void* pixels, uint32_t pitch) {
    MKSRenderImageMap map;
    // Counted for as long as the image is mapped; each increment needs its decrement after the
    // unmapping.
    mksRenderOps.numMapped++;
    mksRenderOps.active.MapImage(image, MKS_MAP_READ, &map);
    // Copies the whole mapped extent at 4 bytes a pixel, so a width of 640 needs a `pitch` of at
    // least 2560.
    Raster_CopyRect(pixels, pitch, map.data, map.rowPitch, sizeof(uint32_t), 0, 0, 0, 0,
                    map.extent.width, map.extent.height);
    mksRenderOps.active.UnmapImage(&map);
    mksRenderOps.numMapped--;
}

// ---- Fences -----------------------------------------------------------------------------------

uint64_t MKSRenderOps_InsertFence() {
    auto& ring = mksRenderOps.fences;
    // A full ring has its tail at its head, so the new fence would overwrite the oldest. With 256
    // outstanding, this call waits for that one first.
    if (ring.numOutstanding == ring.fences.size()) {
        RetireOldestFence();
    }
    ring.fences[ring.tail] = mksRenderOps.active.CreateFence();
    ring.tail = (ring.tail + 1) % ring.fences.size();
    ring.numOutstanding++;
    // With 3 retired and 2 outstanding before the call, the new fence is number 6. Fence n sits at
    // index (n - 1) % 256.
    return ring.numRetired + ring.numOutstanding;
}

void MKSRenderOps_WaitFence(uint64_t fence) {
    const auto& ring = mksRenderOps.fences;
    // A number that was never handed out would make the loop run past the newest fence into an
    // empty ring.
    VERIFY(fence <= ring.numRetired + ring.numOutstanding);
    // Retires all older fences on the way. A fence that is already retired, or 0, returns at once.
    while (ring.numRetired < fence) {
        RetireOldestFence();
    }
}

MKSRenderFenceStatus MKSRenderOps_PollFences(uint64_t fence) {
    const auto& ring = mksRenderOps.fences;
    // Stops at the first fence that isn't signalled, even if later ones are. The check of
    // numOutstanding ends the loop for numbers not handed out yet, which are simply reported as
    // not passed.
    while (ring.numRetired < fence && ring.numOutstanding > 0 &&
           mksRenderOps.active.IsFenceSignalled(ring.fences[ring.head])) {
        // Not RetireOldestFence: IsFenceSignalled has already freed the fence, so it must not be
        // destroyed again.
        AdvanceFences();
    }
    return {.isPassed = ring.numRetired >= fence, .lastPassed = ring.numRetired};
}

// ---- The guest's surface flags ----------------------------------------------------------------

namespace {

struct FlagPair {
    uint32_t render;
    uint64_t svga;
};

// Read in both directions, so a new flag needs one row here and no other change in the
// conversions.
constexpr FlagPair kSurfaceFlags[] = {
    {MKS_SURFACE_VERTEX_BUFFER, SVGA3D_SURFACE_BIND_VERTEX_BUFFER},
    {MKS_SURFACE_INDEX_BUFFER, SVGA3D_SURFACE_BIND_INDEX_BUFFER},
    {MKS_SURFACE_CONSTANT_BUFFER, SVGA3D_SURFACE_BIND_CONSTANT_BUFFER},
    {MKS_SURFACE_SHADER_RESOURCE, SVGA3D_SURFACE_BIND_SHADER_RESOURCE},
    {MKS_SURFACE_STREAM_OUTPUT, SVGA3D_SURFACE_BIND_STREAM_OUTPUT},
    {MKS_SURFACE_RENDER_TARGET, SVGA3D_SURFACE_BIND_RENDER_TARGET},
    {MKS_SURFACE_DEPTH_STENCIL, SVGA3D_SURFACE_BIND_DEPTH_STENCIL},
    {MKS_SURFACE_TRANSFER_SOURCE, SVGA3D_SURFACE_TRANSFER_FROM_BUFFER},
    {MKS_SURFACE_UA_VIEW, SVGA3D_SURFACE_BIND_UAVIEW},
};

constexpr FlagPair kMiscFlags[] = {
    {MKS_MISC_GENERATE_MIPMAPS, SVGA3D_SURFACE_AUTOGENMIPMAPS},
    {MKS_MISC_VIDEO_DECODE, SVGA3D_SURFACE_VADECODE},
    {MKS_MISC_SCREEN_TARGET, SVGA3D_SURFACE_SCREENTARGET},
    {MKS_MISC_MULTISAMPLE, SVGA3D_SURFACE_MULTISAMPLE},
};

template <size_t N>
constexpr uint32_t ToRender(const FlagPair (&pairs)[N], uint64_t svgaFlags) {
    uint32_t flags = 0;
    for (const FlagPair& pair : pairs) {
        // Guest bits without a row in the table are dropped.
        flags |= svgaFlags & pair.svga ? pair.render : 0;
    }
    return flags;
}

template <size_t N>
constexpr uint64_t ToSVGA(const FlagPair (&pairs)[N], uint32_t flags) {
    uint64_t svgaFlags = 0;
    for (const FlagPair& pair : pairs) {
        svgaFlags |= flags & pair.render ? pair.svga : 0;
    }
    return svgaFlags;
}

constexpr uint64_t kStagingBoth = SVGA3D_SURFACE_STAGING_UPLOAD | SVGA3D_SURFACE_STAGING_DOWNLOAD;

// By bind kind, and in the order in which they are looked for after the first two hints.
constexpr uint64_t kBindKindFlags[] = {
    0,
    SVGA3D_SURFACE_HINT_STATIC,
    SVGA3D_SURFACE_HINT_DYNAMIC,
    kStagingBoth,
    SVGA3D_SURFACE_HINT_INDIRECT_UPDATE,
    SVGA3D_SURFACE_STAGING_UPLOAD,
    SVGA3D_SURFACE_STAGING_DOWNLOAD,
};

// Indexed by usage kind, so the order must match the MKS_USAGE values. A kind with 0 here leaves
// no mark in the guest's word.
constexpr uint64_t kUsageKindFlags[] = {
    0, SVGA3D_SURFACE_1D, 0, SVGA3D_SURFACE_VOLUME, SVGA3D_SURFACE_CUBEMAP,
};

}  // namespace

uint16_t MKSRenderOps_SurfaceFlagsFromSVGA(uint64_t svgaFlags) {
    // The cast keeps 16 bits, so the render flags of the table must fit in them; those of
    // kMiscFlags must fit in 8.
    return static_cast<uint16_t>(ToRender(kSurfaceFlags, svgaFlags));
}

// A word may carry several hints, and the first match wins: static, dynamic, staging, then
// indirect update. Static with upload gives MKS_BIND_STATIC, and converting back yields the static
// hint alone.
uint32_t MKSRenderOps_BindKindFromSVGA(uint64_t svgaFlags) {
    if (svgaFlags & SVGA3D_SURFACE_HINT_STATIC) {
        return MKS_BIND_STATIC;
    }
    if (svgaFlags & SVGA3D_SURFACE_HINT_DYNAMIC) {
        return MKS_BIND_DYNAMIC;
    }
    // Both staging bits together are a kind of their own, so they are compared as a pair and not
    // tested one by one.
    switch (svgaFlags & kStagingBoth) {
        case kStagingBoth:
            return MKS_BIND_STAGING;
        case SVGA3D_SURFACE_STAGING_UPLOAD:
            return MKS_BIND_STAGING_UPLOAD;
        case SVGA3D_SURFACE_STAGING_DOWNLOAD:
            return MKS_BIND_STAGING_DOWNLOAD;
        default:
            return svgaFlags & SVGA3D_SURFACE_HINT_INDIRECT_UPDATE ? MKS_BIND_INDIRECT_UPDATE
                                                                   : MKS_BIND_DEFAULT;
    }
}

uint32_t MKSRenderOps_UsageKindFromSVGA(uint64_t svgaFlags, uint32_t format) {
    // The format decides before the flags do, so a buffer with a stray cube flag is still a
    // buffer.
    if (format == SVGA3D_BUFFER) {
        return MKS_USAGE_BUFFER;
    }
    // The order matters if several flags are set: cube wins over volume, and volume over 1D.
    for (const uint32_t kind : {MKS_USAGE_CUBE, MKS_USAGE_3D, MKS_USAGE_1D}) {
        if (svgaFlags & kUsageKindFlags[kind]) {
            return kind;
        }
    }
    return MKS_USAGE_2D;
}

uint8_t MKSRenderOps_MiscFlagsFromSVGA(uint64_t svgaFlags) {
    return static_cast<uint8_t>(ToRender(kMiscFlags, svgaFlags));
}

uint64_t MKSRenderOps_SurfaceFlagsToSVGA(uint16_t flags) { return ToSVGA(kSurfaceFlags, flags); }

uint64_t MKSRenderOps_BindKindToSVGA(uint32_t bindKind) {
    // Kinds outside the table give 0, the same as one without a hint.
    return bindKind < std::size(kBindKindFlags) ? kBindKindFlags[bindKind] : 0;
}

uint64_t MKSRenderOps_UsageKindToSVGA(uint32_t usageKind) {
    return usageKind < std::size(kUsageKindFlags) ? kUsageKindFlags[usageKind] : 0;
}

// The multisample bit is masked out first, so a trip from the guest's word and back loses it.
uint64_t MKSRenderOps_MiscFlagsToSVGA(uint8_t miscFlags) {
    // A recording has the number of samples, which says it too.
    return ToSVGA(kMiscFlags, miscFlags & ~MKS_MISC_MULTISAMPLE);
}
