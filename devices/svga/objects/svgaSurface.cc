/*
 * Keeps a record for each surface number in use, and moves surfaces into the renderer and out
 * again. SVGASurface_Get finds a record or makes it from the guest's table. SVGASurface_Realize
 * then defines the renderer's surface or takes a parked one, points the bindings at it and fills
 * it; SVGASurface_ReleaseHost reads back and undoes this. They share `surfaces`, whose totals
 * decide whether there is room and when maintenance is requested. Binding another mob changes the
 * memory behind a record, and marks the guest's entry to be written later. SVGASurface_Init has to
 * run first.
 */
#include "devices/svga/objects/svgaSurface.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaDiscard.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaShared.h"
#include "lib/svga/svga3dSize.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/renderMain.h"
#include "qev/calls/graphics.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

// With fewer slots that were never used, the table is cleared.
struct TableSize {
    uint32_t capacity;
    uint32_t minUnused;
};
// The limit is about a third of the slots here and in the next: with 10924 of 16384 used, 5460 are
// left, which is under 5461, and maintenance is requested.
constexpr TableSize kSize3DGuestBacked = {16384, 5461};
constexpr TableSize kSize3D = {131072, 43690};
constexpr TableSize kSizeGuestBacked = {256, 106};

// Surfaces that one command uses aren't taken from one another, as long as they need no more than
// so many times the adapter's memory.
constexpr uint64_t kMaxOvercommit = 2;

// The three realized totals change together, in CountRealized and SVGASurface_ForgetParked.
// Parking a surface leaves them alone, since the renderer still holds its memory.
struct Surfaces {
    SVGAObjectTable<SVGASurface> table;  // without 3D and guest-backed objects it has no slots
    uint32_t minUnused = 0;
    uint64_t definedBytes = 0;   // of active surfaces, unless guest-backed
    uint64_t realizedBytes = 0;  // this and the next two with those that are parked
    uint32_t numRealized = 0;
    uint32_t numRealizedSimple = 0;
    bool isFlushed = false;  // for a command that waits for room: see SVGASurface_MakeReady
};
Surfaces surfaces;

// Every search, creation and deletion in the table has to begin at this same slot for a number.
uint32_t Start(uint32_t sid) { return sid * 3; }

// Halving goes on until the largest side is 1: for 256 x 64 x 1 the bit width of 256 gives 9
// levels.
uint32_t CountAllLevels(const Svga3dExtent& extent) {
    return static_cast<uint32_t>(
        std::bit_width(std::max({extent.width, extent.height, extent.depth})));
}

// The renderer makes the other levels of a surface that generates them.
uint32_t CountHostLevels(const SVGASurface& surface) {
    return surface.Has(SVGA3D_SURFACE_AUTOGENMIPMAPS) ? CountAllLevels(surface.extent)
                                                      : surface.numMipLevels;
}

// Renderers begin each row of blocks on a boundary, and keep some rows at least: an image of one
// pixel's width takes many times its size.
uint64_t GetPaddedBytes(const SVGASurface& surface) {
    // One level of 1 x 100 pixels with 4 bytes each has rows of 4 bytes, padded to 64. That makes
    // 6400 bytes instead of 400.
    constexpr uint64_t kRowBytes = 64;
    constexpr uint64_t kRows = 4;
    const auto align = [](uint64_t size, uint64_t unit) { return (size + unit - 1) / unit * unit; };
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(surface.format);
    uint64_t bytes = 0;
    for (uint32_t level = 0; level < CountHostLevels(surface); level++) {
        // A side stops at 1 while the longer ones still shrink.
        const auto size = [=](uint32_t extent) { return std::max(extent >> level, 1u); };
        const uint64_t row =
            uint64_t{SVGA3dSize_CeilDivide(size(surface.extent.width), info.block.width)} *
            info.bytesPerBlock;
        const uint32_t rows = SVGA3dSize_CeilDivide(size(surface.extent.height), info.block.height);
        bytes += align(row, kRowBytes) * align(rows, kRows) * size(surface.extent.depth);
    }
    return bytes * surface.arraySize * surface.NumSamples();
}

// This is computed once when a surface is counted and again when it is taken off, so both times
// must give the same number. Buffers have no rows to pad, and keep their plain size.
uint64_t GetRealizedBytes(const SVGASurface& surface) {
    const uint64_t bytes = SVGA3dSurface_GetSizeForFlags(
        surface.format, surface.flags, surface.extent, CountHostLevels(surface), surface.arraySize,
        surface.multisampleCount);
    return surface.format == SVGA3D_BUFFER ? bytes : std::max(bytes, GetPaddedBytes(surface));
}

// The pitch is an argument and its flag is masked out, so SVGASurface_BindMob can ask for the size
// with a pitch that the surface doesn't have yet.
uint32_t GetMobBytes(const SVGASurface& surface, uint32_t pitch) {
    return SVGA3dSurface_GetBackingSize(
        surface.format, surface.flags & ~uint64_t{SVGA3D_SURFACE_MOB_PITCH}, surface.extent,
        surface.numMipLevels, surface.arraySize, surface.multisampleCount, pitch);
}

// Only a request is posted, since callers such as SVGASurface_Create still use or return a record
// that reclaiming could drop.
void CheckMaintenance() {
    if (SVGASurface_NeedsMaintenance()) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
}

// The function may delete the surface it is given, as SVGASurface_Evict does: the iterator has
// moved on by then.
template <typename Function>
void ForEach(Function function) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(surfaces.table);
    while (SVGASurface* const surface = SVGAObjectTable_IterNext(surfaces.table, &iter)) {
        function(surface);
    }
}

// The counterpart of SVGASurface_ForgetParked, for a surface that the renderer has just defined.
// One reused from the parked ones is in the totals already.
void CountRealized(const SVGASurface& surface) {
    surfaces.realizedBytes += GetRealizedBytes(surface);
    surfaces.numRealized++;
    surfaces.numRealizedSimple += SVGASurface_IsSimple(surface);
}

// ---- The renderer's surface --------------------------------------------------------------------

void DefineHostSurface(SVGASurface* surface) {
    uint64_t flags = surface->flags;
    // Either flag is enough to add both binds. They go into the copy for the renderer alone; the
    // record keeps the guest's flags.
    if (surface->Has(SVGA3D_SURFACE_SCREENTARGET | SVGA3D_SURFACE_AUTOGENMIPMAPS)) {
        flags |= SVGA3D_SURFACE_BIND_SHADER_RESOURCE | SVGA3D_SURFACE_BIND_RENDER_TARGET;
    }
    const bool has3D = svga3dGuestCaps.guest.values[SVGA3D_CAP_3D] != 0;
    const MKSLockScope lock;
    surface->hostSid = MKSRenderOps_DefineSurface(
        {.format = surface->format,
         .extent = surface->extent,
         .mipLevels = CountHostLevels(*surface),
         .arraySize = surface->arraySize,
         .usageClass = has3D ? MKS_SURFACE_GUEST_ALTERNATE : MKS_SURFACE_GUEST,
         .flags = MKSRenderOps_SurfaceFlagsFromSVGA(flags),
         .miscFlags = MKSRenderOps_MiscFlagsFromSVGA(flags),
         .bindKind = MKSRenderOps_BindKindFromSVGA(flags),
         .usageKind = MKSRenderOps_UsageKindFromSVGA(flags, surface->format),
         .sampleCount = surface->NumSamples(),
         .samplePattern = surface->multisamplePattern,
         .qualityLevel = surface->qualityLevel});
}

// How full a stream output's buffer is, is behind its contents.
void RestoreFillState(const SVGASurface& surface) {
    if (!surface.Has(SVGA3D_SURFACE_BIND_STREAM_OUTPUT)) {
        return;
    }
    // Without readable memory the state stays zero, which the renderer gets as well.
    MKSRenderStreamOutState state = {};
    if (const SVGAMobMapping mob =
            SVGAMob_MapRange(surface.backingMob, SVGA_MOB_READ, 0, surface.mobBytes)) {
        // The state takes up the last bytes of mobBytes.
        memcpy(&state, mob.Data() + surface.mobBytes - sizeof state, sizeof state);
    }
    const MKSLockScope lock;
    mksRenderOps.active.SetBufferStreamOutState(surface.hostSid, state);
}

void FillHostSurface(SVGASurface* surface) {
    // Contents are uploaded only if the surface isn't whole and some image is defined. In the
    // other cases, and when the upload fails, the renderer's surface is zeroed or cleared, so it
    // doesn't keep what was in it before.
    const bool isUndefined = SVGAImageState_AllUndefined(*surface);
    if (!SVGAImageState_IsWhole(*surface) && !isUndefined && SVGASurface_UploadAll(surface)) {
        return;
    }
    const MKSLockScope lock;
    SVGAImageState_IsWhole(*surface) ? mksRenderOps.active.ZeroSurface(surface->hostSid)
                                     : mksRenderOps.active.ClearSurface(surface->hostSid);
}

void GenerateMipmaps(const SVGASurface& surface) {
    if (surface.Has(SVGA3D_SURFACE_AUTOGENMIPMAPS)) {
        const MKSLockScope lock;
        mksRenderOps.active.GenerateMipmaps(surface.hostSid, surface.autogenFilter);
    }
}

// ---- Loading -----------------------------------------------------------------------------------

SVGASurface* LoadFromOTable(uint32_t sid) {
    // Makes a record from the guest's entry, or gives null if the entry is missing, has no format
    // or describes no active surface.
    std::optional<SVGASurfaceEntry> entry = SVGAOTable_GetEntry<SVGASurfaceEntry>(sid);
    if (!entry || entry->format == SVGA3D_FORMAT_INVALID) {
        return nullptr;
    }
    const bool hasSM41 = svga3dGuestCaps.guest.values[SVGA3D_CAP_SM41] != 0;
    // Without SM4.1 the multisample part is treated as missing from the entry, and is derived from
    // the rest.
    SVGASurface_NormalizeDesc(&*entry, hasSM41 ? 0 : uint32_t{SVGA_DESC_MULTISAMPLE});
    if (svgaUser.gbObjects && !SVGASurface_IsActiveDesc(sid, *entry)) {
        return nullptr;
    }
    SVGASurface* const surface = SVGASurface_Create(sid, *entry);
    if (surface == nullptr) {
        return nullptr;
    }
    // SVGASurface_Create leaves the memory out, so it is taken from the entry here. The record
    // isn't stale, as it was just read from there.
    surface->backingMob = entry->mobid;
    // Contexts and screens may have bound another surface of that number, which could be bound
    // there. They lose this one.
    if (SVGASurface_IsReferenced(sid)) {
        SVGA3dContext_CheckAll();
    }
    return surface;
}

}  // namespace

void SVGASurface_Init() {
    surfaces = {};
    const bool has3D = SVGAConfig_3DEnabled();
    const bool isGuestBacked = SVGAConfig_GBObjects();
    // The table then keeps a capacity of 0. SVGASurface_EvictAll checks for that, and the slot
    // test for maintenance doesn't hold, as 0 - 0 isn't less than 0.
    if (!has3D && !isGuestBacked) {
        return;
    }
    const TableSize& size = !has3D          ? kSizeGuestBacked
                            : isGuestBacked ? kSize3DGuestBacked
                                            : kSize3D;
    SVGAObjectTable_Init(&surfaces.table, size.capacity, SVGA3d_SetPages,
                         OvhdUser_SvgaSurfaceTable);
    surfaces.minUnused = size.minUnused;
}

void SVGASurface_Exit() {
    SVGAObjectTable_Destroy(&surfaces.table);
    surfaces = {};
}

// ---- Finding -----------------------------------------------------------------------------------

SVGASurface* SVGASurface_Lookup(uint32_t sid) {
    return SVGAObjectTable_Lookup(surfaces.table, sid, Start(sid));
}

// A record that exists is used as it is, without another look at the guest's entry. Only a missing
// one is loaded, and only with guest-backed objects or 3D.
SVGASurface* SVGASurface_Get(uint32_t sid) {
    SVGASurface* const surface = SVGASurface_Lookup(sid);
    const bool hasTable = svgaUser.gbObjects || svga3dGuestCaps.guest.values[SVGA3D_CAP_3D] != 0;
    return surface == nullptr && hasTable ? LoadFromOTable(sid) : surface;
}

SVGASurface* SVGASurface_GetActive(uint32_t sid) {
    SVGASurface* const surface = SVGASurface_Get(sid);
    return surface != nullptr && !surface->Has(SVGA3D_SURFACE_INACTIVE) ? surface : nullptr;
}

const SVGAObjectTable<SVGASurface>& SVGASurface_GetAll() { return surfaces.table; }

bool SVGASurface_IsRenderable(const SVGASurface& surface) {
    // A renderer without 3D takes simple surfaces only. SVGASurface_MakeReady asks for 3D for the
    // others.
    return renderMainIn.has3D || SVGASurface_IsSimple(surface);
}

// ---- Descriptions ------------------------------------------------------------------------------

SVGASurfaceEntry SVGASurface_GetDesc(const SVGASurface& surface) {
    // The reverse of SVGASurface_Create, with the memory added. SVGASurface_BindMob checks a
    // changed record through it.
    SVGASurfaceEntry desc = {
        .format = surface.format,
        .numMipLevels = surface.numMipLevels,
        .multisampleCount = surface.multisampleCount,
        .autogenFilter = surface.autogenFilter,
        .extent = surface.extent,
        .mobid = surface.backingMob,
        .arraySize = surface.arraySize,
        .mobPitch = surface.mobPitch,
        .multisamplePattern = surface.multisamplePattern,
        .qualityLevel = surface.qualityLevel,
    };
    desc.SetFlags(surface.flags);
    return desc;
}

// The guest-backed limit is in KiB: 262144 gives 268435456 bytes. Otherwise it is the adapter's
// memory without the part for VRAM.
uint64_t SVGASurface_GetMemoryLimit() {
    constexpr uint64_t kKiB = 1024;
    const SVGAShared& svga = *svgaUser.shared;
    return svgaUser.gbObjects
               ? svga.Get(SVGA_REG_SUGGESTED_GBOBJECT_MEM_SIZE_KB) * kKiB
               : uint64_t{svga.Get(SVGA_REG_MEMORY_SIZE)} - svga.Get(SVGA_REG_VRAM_SIZE);
}

bool SVGASurface_HasRoom(const SVGASurface& surface) {
    // The surface must not be realized yet, or its bytes would count twice.
    return surfaces.realizedBytes + GetRealizedBytes(surface) <= SVGASurface_GetMemoryLimit();
}

// ---- Life --------------------------------------------------------------------------------------

SVGASurface* SVGASurface_Create(uint32_t sid, const SVGASurfaceEntry& desc) {
    SVGASurface* const surface = SVGAObjectTable_Create(&surfaces.table, sid, Start(sid));
    if (surface == nullptr) {
        return nullptr;
    }
    surface->sid = sid;
    surface->flags = desc.Flags();
    surface->format = desc.format;
    // The casts cut off higher bits, so the description has to be validated before.
    surface->autogenFilter = static_cast<uint8_t>(desc.autogenFilter);
    surface->numMipLevels = static_cast<uint8_t>(desc.numMipLevels);
    surface->multisampleCount = static_cast<uint8_t>(desc.multisampleCount);
    surface->multisamplePattern = desc.multisamplePattern;
    surface->qualityLevel = desc.qualityLevel;
    surface->arraySize = static_cast<uint16_t>(desc.arraySize);
    surface->extent = desc.extent;
    surface->mobPitch = desc.mobPitch;
    // Both sizes are computed from the fields set above, and so come after them.
    surface->hostBytes = SVGA3dSurface_GetSizeForFlags(
        surface->format, surface->flags, surface->extent, surface->numMipLevels, surface->arraySize,
        surface->multisampleCount);
    surface->mobBytes = GetMobBytes(*surface, surface->mobPitch);
    // SVGASurface_Destroy makes the same test before it subtracts, which keeps the total balanced.
    if (!svgaUser.gbObjects && !surface->Has(SVGA3D_SURFACE_INACTIVE)) {
        surfaces.definedBytes += surface->hostBytes;
    }
    // Contexts can have bound the number before this record was made, so its render target
    // bindings are counted now.
    SVGASurface_RecountRTBindings(surface);
    CheckMaintenance();
    return surface;
}

bool SVGASurface_Realize(SVGASurface* surface) {
    if (surface->IsRealized()) {
        // The renderer has it already, and only lacks what the guest has changed since.
        SVGASurface_UploadPending(surface);
        return true;
    }
    // A lack of room isn't final yet: a parked surface that can be reused takes no new memory.
    const bool hasRoom = SVGADiscard_MakeRoom(*surface);
    if (!SVGADiscard_Reuse(surface, SVGADiscardBusy::Take)) {
        // With a limit of 256 MiB, this refuses only once more than 512 MiB are realized. The new
        // surface's own bytes aren't in that sum.
        if (!hasRoom && surfaces.realizedBytes > kMaxOvercommit * SVGASurface_GetMemoryLimit()) {
            return false;
        }
        DefineHostSurface(surface);
        CountRealized(*surface);
    }
    SVGA3d_UpdateIdleTimer();
    CheckMaintenance();
    // The bindings need the new hostSid, whether it was defined or taken from the parked ones.
    SVGASurface_RepointBindings(*surface);
    RestoreFillState(*surface);
    FillHostSurface(surface);
    // The image states tell FillHostSurface what to upload, so they are freed after it. Mipmaps
    // come last, as they are made from the uploaded contents.
    SVGAImageState_Free(surface);
    GenerateMipmaps(*surface);
    return true;
}

bool SVGASurface_RealizeIfRoom(SVGASurface* surface) {
    // If something is parked for this mob, the room isn't checked, as reusing it needs no more
    // memory.
    if (!surface->IsRealized() && !SVGADiscard_HasEntry(surface->backingMob) &&
        !SVGADiscard_MakeRoom(*surface)) {
        return false;
    }
    return SVGASurface_Realize(surface);
}

bool SVGASurface_MakeReady(SVGASurface* surface) {
    if (!surface->IsRealized() && !SVGASurface_IsRenderable(*surface)) {
        // The command is retried once a renderer with 3D runs; nothing has been changed for it
        // here.
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_3D_ACTIVE);
        return false;
    }
    if (SVGASurface_RealizeIfRoom(surface)) {
        return true;
    }
    // The command may need more surfaces at once than there is room for. They have all been taken
    // from the renderer for it already, so another time is no use.
    if (std::exchange(surfaces.isFlushed, false) && SVGASurface_Realize(surface)) {
        return true;
    }
    // On a first try without room, this request is posted and the command waits.
    // SVGASurface_ReleaseAllHost then sets isFlushed, and the retry may exceed the limit through
    // SVGASurface_Realize. The exchange uses the flag up, so a later lack of room asks for a flush
    // again.
    SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_FLUSH_SURFACES);
    return false;
}

void SVGASurface_ReleaseHost(SVGASurface* surface) {
    if (!surface->IsRealized()) {
        return;
    }
    (void)SVGASurface_ReadbackAll(surface);
    SVGAImageState_Free(surface);
    // The readback above still needs hostSid. It is cleared before the bindings are updated, and
    // they are updated before the surface is destroyed, so none of them names a surface that is
    // gone.
    const uint32_t hostSid = std::exchange(surface->hostSid, kSVGA3dNoId);
    SVGASurface_RepointBindings(*surface);
    {
        const MKSLockScope lock;
        MKSRenderOps_DestroySurface(hostSid);
    }
    SVGASurface_ForgetParked(GetRealizedBytes(*surface), SVGASurface_IsSimple(*surface));
}

// Takes the numbers instead of a surface, because a parked one may no longer belong to a record.
// They must be those that were once added.
void SVGASurface_ForgetParked(uint64_t hostBytes, bool isSimple) {
    surfaces.realizedBytes -= hostBytes;
    surfaces.numRealized--;
    surfaces.numRealizedSimple -= isSimple;
    SVGA3d_UpdateIdleTimer();
}

void SVGASurface_Destroy(SVGASurface* surface, SVGASurfaceUnbind unbind) {
    const uint32_t sid = surface->sid;
    SVGASurface_ReleaseHost(surface);
    // Parked surfaces of this number go too, besides the one just released.
    SVGADiscard_EvictSurface(sid);
    // Without unbinding, only the DX views are destroyed, and other bindings can find the next
    // surface of that number.
    unbind == SVGASurfaceUnbind::Yes ? SVGASurface_ClearBindings(sid) : SVGADX_DestroyViews(sid);
    if (!svgaUser.gbObjects && !surface->Has(SVGA3D_SURFACE_INACTIVE)) {
        surfaces.definedBytes -= surface->hostBytes;
    }
    // SVGASurface_ReleaseHost returns early for a surface that isn't realized, and leaves its
    // image states behind.
    SVGAImageState_Free(surface);
    SVGAObjectTable_Delete(&surfaces.table, sid, Start(sid));
    CheckMaintenance();
}

void SVGASurface_DestroyGB(uint32_t sid) {
    if (SVGASurface* const surface = SVGASurface_Lookup(sid)) {
        SVGAImageState_Free(surface);  // nothing is read back
        SVGASurface_Destroy(surface, SVGASurfaceUnbind::Yes);
    } else if (SVGASurface_IsReferenced(sid)) {
        SVGASurface_ClearBindings(sid);  // the record has been dropped, and not the bindings
    }
}

// Like SVGASurface_DestroyGB, but a number that is still bound can be filled by a new surface.
void SVGASurface_DestroyKeepBindings(uint32_t sid) {
    if (SVGASurface* const surface = SVGASurface_Lookup(sid)) {
        SVGAImageState_Free(surface);  // nothing is read back
        SVGASurface_Destroy(surface, SVGASurfaceUnbind::No);
    }
}

void SVGASurface_Evict(uint32_t sid) {
    SVGASurface* const surface = SVGASurface_Lookup(sid);
    if (surface == nullptr) {
        return;
    }
    // A stale entry lacks the latest change of memory, which only the record knows. It has to be
    // written before the record goes, or SVGASurface_Get would load the old state.
    if ((surface->state & SVGA_SURFACE_ENTRY_STALE) != 0) {
        (void)SVGAOTable_GetEntry<SVGASurfaceEntry>(sid);  // writes it
    }
    SVGASurface_Destroy(surface, SVGASurfaceUnbind::No);
}

// An active surface is refused too, so its bytes can't be added twice. Nothing changes on a
// refusal.
bool SVGASurface_CountActive(SVGASurface* surface) {
    if (!surface->Has(SVGA3D_SURFACE_INACTIVE) ||
        surfaces.definedBytes + surface->hostBytes > SVGASurface_GetMemoryLimit()) {
        return false;
    }
    surfaces.definedBytes += surface->hostBytes;
    surface->flags &= ~uint64_t{SVGA3D_SURFACE_INACTIVE};
    return true;
}

// There is no check here: the surface has to be active, or its bytes would be subtracted without
// having been added.
void SVGASurface_CountInactive(SVGASurface* surface) {
    surfaces.definedBytes -= surface->hostBytes;
    surface->flags |= SVGA3D_SURFACE_INACTIVE;
}

// Frees slots without touching the renderer's surfaces, whose records have to stay.
void SVGASurface_EvictUnrealized() {
    ForEach([](const SVGASurface* surface) {
        if (!surface->IsRealized()) {
            SVGASurface_Evict(surface->sid);
        }
    });
}

void SVGASurface_EvictAll() {
    // Without slots there are no records to drop.
    if (surfaces.table.capacity == 0) {
        return;
    }
    SVGADiscard_Clear();
    ForEach([](const SVGASurface* surface) { SVGASurface_Evict(surface->sid); });
    // Deleting records doesn't make their slots count as never used. Clearing the table does,
    // which ends the need for maintenance on that account.
    SVGAObjectTable_Clear(&surfaces.table);
}

void SVGASurface_DestroyAll() {
    ForEach([](const SVGASurface* surface) {
        svgaUser.gbObjects ? SVGASurface_DestroyGB(surface->sid)
                           : SVGAHB_DestroySurface(surface->sid);
    });
}

void SVGASurface_ReleaseAllHost() {
    // Parked surfaces take up the renderer's memory as well, so they go along with those in use.
    SVGADiscard_Clear();
    ForEach(SVGASurface_ReleaseHost);
    surfaces.isFlushed = true;
}

void SVGASurface_ReadbackAllSurfaces() {
    // The surfaces stay in the renderer; only the guest's memory is brought up to date.
    ForEach([](SVGASurface* surface) { (void)SVGASurface_ReadbackAll(surface); });
}

bool SVGASurface_NeedsMaintenance() {
    // Two separate shortages: of slots that were never used, or, with guest-backed objects, of
    // memory. With 131072 slots the first begins at 87383 used, which leaves 43689.
    return surfaces.table.capacity - surfaces.table.used < surfaces.minUnused ||
           (svgaUser.gbObjects && surfaces.realizedBytes > SVGASurface_GetMemoryLimit());
}

uint32_t SVGASurface_CountRealized() { return surfaces.numRealized; }
uint32_t SVGASurface_CountRealizedSimple() { return surfaces.numRealizedSimple; }
uint64_t SVGASurface_GetDefinedBytes() { return surfaces.definedBytes; }

// ---- Memory behind a surface -------------------------------------------------------------------

namespace {

// Whatever the surface has bound from now on is new to the renderer.
void ChangeMob(SVGASurface* surface, uint32_t mobid) {
    SVGASurface_MarkGuestChanged(surface);
    // Parking comes before the new number is stored, as parked surfaces are looked up by their
    // mob. The same mob again needs no parking.
    if (mobid != surface->backingMob) {
        (void)SVGADiscard_Park(surface);
    }
    surface->backingMob = mobid;
}

// False, as the callers' answer.
bool RefuseMob(SVGASurface* surface) {
    // The memory is taken away first, so the release that follows runs with no mob behind the
    // surface.
    SVGASurface_UnbindMob(surface);
    SVGASurface_ReleaseHost(surface);
    return false;
}

// Pitch, flag and mobBytes depend on one another and are only changed together. A pitch of 0
// clears the flag and means the smallest one.
void SetPitch(SVGASurface* surface, uint32_t pitch) {
    surface->mobPitch = pitch;
    surface->flags = pitch != 0 ? surface->flags | SVGA3D_SURFACE_MOB_PITCH
                                : surface->flags & ~uint64_t{SVGA3D_SURFACE_MOB_PITCH};
    surface->mobBytes = GetMobBytes(*surface, pitch);
}

}  // namespace

bool SVGASurface_BindMob(SVGASurface* surface, uint32_t mobid, uint32_t pitch) {
    const uint32_t least =
        SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(surface->format), surface->extent);
    // If the smallest pitch is 400, then 400 and 0 both become 0, 512 is kept, and 256 is refused
    // below.
    const uint32_t ownPitch = mobid == kSVGA3dNoId || pitch == least ? 0 : pitch;
    if ((ownPitch != 0 && (ownPitch < least || surface->Has(SVGA3D_SURFACE_BIND_STREAM_OUTPUT))) ||
        !SVGAMob_CoversRange(mobid, 0, GetMobBytes(*surface, ownPitch))) {
        return RefuseMob(surface);
    }
    // The record is changed before its description is checked, since the check reads the record. A
    // refusal doesn't bring the old mob back: the surface ends up with none.
    ChangeMob(surface, mobid);
    SetPitch(surface, ownPitch);
    surface->state |= SVGA_SURFACE_ENTRY_STALE;
    if (!SVGASurface_IsActiveDesc(surface->sid, SVGASurface_GetDesc(*surface))) {
        return RefuseMob(surface);
    }
    // A surface without memory loses its place in the renderer, too.
    if (mobid == kSVGA3dNoId) {
        SVGASurface_ReleaseHost(surface);
    }
    return true;
}

bool SVGASurface_RebindMob(SVGASurface* surface, uint32_t mobid, uint32_t oldMobid, uint32_t how) {
    // This command brings no pitch along, so a surface with one of its own is refused and loses
    // its memory.
    if (surface->Has(SVGA3D_SURFACE_MOB_PITCH)) {
        return RefuseMob(surface);
    }
    if (surface->backingMob != oldMobid) {
        return true;
    }
    // The readback has to come before ChangeMob, while the old memory is still bound.
    if ((how & SVGA_REBIND_READBACK) != 0) {
        (void)SVGASurface_ReadbackAll(surface);
    }
    // The size stays as it was, so the new mob only has to cover the present mobBytes.
    if (!SVGAMob_CoversRange(mobid, 0, surface->mobBytes)) {
        return RefuseMob(surface);
    }
    ChangeMob(surface, mobid);
    surface->state |= SVGA_SURFACE_ENTRY_STALE;
    // Without SVGA_REBIND_UPDATE the new contents are only marked as changed, and are uploaded
    // when the surface is next realized.
    if (mobid == kSVGA3dNoId) {
        SVGASurface_ReleaseHost(surface);
    } else if ((how & SVGA_REBIND_UPDATE) != 0) {
        (void)SVGASurface_UploadAll(surface);
    }
    return true;
}

// The renderer's surface isn't released here; RefuseMob does that as its next step.
void SVGASurface_UnbindMob(SVGASurface* surface) {
    surface->backingMob = kSVGA3dNoId;
    SetPitch(surface, 0);
    surface->state |= SVGA_SURFACE_ENTRY_STALE;
}
