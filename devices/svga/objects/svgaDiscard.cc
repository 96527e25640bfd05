/*
 * Keeps the renderer's copies of buffers for later instead of destroying them. Park takes the copy
 * from a surface and files it under the memory object that backs it, with a fence; Reuse gives it
 * back when the same surface is on that memory object again. Whatever can't be reused goes through
 * Evict, which destroys it. All of this shares one table and a sum of bytes, set up by Init, and
 * while the feature is off the calls change nothing and report false.
 */
#include "devices/svga/objects/svgaDiscard.h"

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaShared.h"
#include "lib/config/configDB.h"
#include "lib/svga/svgaObjectTable.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "qev/calls/graphics.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint32_t kBuckets = 512;
// Three quarters of the buckets: trimming is wanted from 384 entries on.
constexpr uint32_t kManyBuckets = 383;
constexpr uint32_t kFeatureDiscard = 14;

struct Parked {
    uint32_t mobid = kSVGA3dNoId;
    uint32_t sid = kSVGA3dNoId;
    uint32_t hostSid = kSVGA3dNoId;
    uint32_t hostBytes = 0;
    bool isSimple = false;
    SVGAFenceToken fence = 0;  // done when the renderer has finished with it
};

struct Discard {
    bool isEnabled = false;
    SVGAObjectTable<Parked> table;  // by mobid
    // The sum of hostBytes over the table: Park adds and Remove subtracts.
    uint64_t parkedBytes = 0;
};
Discard discard;

// Where a search in the table begins. Lookup, creation and deletion must use the same value, or
// entries aren't found.
uint32_t Start(uint32_t mobid) { return mobid * 3; }

Parked* Find(uint32_t mobid) {
    return discard.isEnabled ? SVGAObjectTable_Lookup(discard.table, mobid, Start(mobid)) : nullptr;
}

void Remove(const Parked& parked) {
    discard.parkedBytes -= parked.hostBytes;
    SVGAObjectTable_Delete(&discard.table, parked.mobid, Start(parked.mobid));
}

void Evict(const Parked& entry) {
    // The entry lies in the table and is gone after Remove, so the rest works on a copy.
    const Parked parked = entry;
    Remove(entry);
    {
        const MKSLockScope lock;
        MKSRenderOps_DestroySurface(parked.hostSid);
    }
    SVGASurface_ForgetParked(parked.hostBytes, parked.isSimple);
    if (!svgaUser.gbObjects) {
        SVGAHB_ReleaseParkedMob(parked.sid, parked.mobid);
    }
}

template <typename Condition>
void EvictIf(Condition condition) {
    if (!discard.isEnabled) {
        return;
    }
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(discard.table);
    // Evict deletes the entry that the iterator has just returned, so the iterator must cope with
    // that.
    while (const Parked* const parked = SVGAObjectTable_IterNext(discard.table, &iter)) {
        if (condition(*parked)) {
            Evict(*parked);
        }
    }
}

}  // namespace

void SVGADiscard_Init() {
    discard = {};
    if (!SVGAConfig_3DEnabled() && !SVGAConfig_GBObjects()) {
        return;
    }
    // The renderer is asked only if the first setting is false and the second true.
    discard.isEnabled = ConfigDB_GetBool(true, "svga.forceDiscardEnabled") ||
                        (ConfigDB_GetBool(true, "svga.discardEnabled") &&
                         mksRenderOps.active.QueryFeature(kFeatureDiscard));
    if (discard.isEnabled) {
        SVGAObjectTable_Init(&discard.table, kBuckets, SVGA3d_SetPages,
                             OvhdUser_SvgaBESurfaceTable);
    }
}

void SVGADiscard_Exit() {
    // Only the table goes here; the renderer's surfaces are destroyed by SVGADiscard_Clear.
    if (discard.isEnabled) {
        SVGAObjectTable_Destroy(&discard.table);
    }
    discard = {};
}

bool SVGADiscard_Park(SVGASurface* surface) {
    const uint32_t mobid = surface->backingMob;
    if (!discard.isEnabled || !surface->IsRealized() || surface->format != SVGA3D_BUFFER ||
        mobid == kSVGA3dNoId) {
        return false;
    }
    // A memory object has at most one entry. If there is one already, it goes, and this surface
    // keeps its copy.
    if (const Parked* const other = Find(mobid)) {
        Evict(*other);
        return false;
    }
    Parked* const parked = SVGAObjectTable_Create(&discard.table, mobid, Start(mobid));
    if (parked == nullptr) {
        return false;
    }
    *parked = {.mobid = mobid,
               .sid = surface->sid,
               .hostSid = surface->hostSid,
               .hostBytes = surface->hostBytes,
               .isSimple = SVGASurface_IsSimple(*surface),
               .fence = SVGAFence_AddHostSync()};
    discard.parkedBytes += surface->hostBytes;
    if (SVGADiscard_NeedsTrim()) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    SVGAImageState_Free(surface);
    // From here the entry owns the renderer's surface. The bindings are updated afterwards, so
    // that they no longer find it here.
    surface->hostSid = kSVGA3dNoId;
    SVGASurface_RepointBindings(*surface);
    return true;
}

bool SVGADiscard_Reuse(SVGASurface* surface, SVGADiscardBusy busy) {
    const Parked* const parked = Find(surface->backingMob);
    if (parked == nullptr) {
        return false;
    }
    if (parked->sid != surface->sid) {
        Evict(*parked);
        return false;
    }
    // Still in use by the renderer: the entry stays for a later try.
    if (busy == SVGADiscardBusy::Leave && !SVGAFence_IsDone(parked->fence)) {
        return false;
    }
    surface->hostSid = parked->hostSid;
    // Not Evict, because the renderer's surface lives on.
    Remove(*parked);
    return true;
}

bool SVGADiscard_HasEntry(uint32_t mobid) { return Find(mobid) != nullptr; }

bool SVGADiscard_MakeRoom(const SVGASurface& surface) {
    if (SVGASurface_HasRoom(surface)) {
        return true;
    }
    // If all parked bytes together are fewer than needed, nothing is evicted. Otherwise room is
    // checked again before each entry, so evicting ends as soon as there is enough.
    if (discard.parkedBytes >= surface.hostBytes) {
        EvictIf([&](const Parked& parked) {
            return parked.sid != surface.sid && SVGAFence_IsDone(parked.fence) &&
                   !SVGASurface_HasRoom(surface);
        });
    }
    return SVGASurface_HasRoom(surface);
}

void SVGADiscard_EvictSurface(uint32_t sid) {
    // The table is ordered by memory object, so all of it is searched; one surface may have left
    // several entries.
    EvictIf([=](const Parked& parked) { return parked.sid == sid; });
}

bool SVGADiscard_EvictMob(uint32_t mobid) {
    const Parked* const parked = Find(mobid);
    if (parked == nullptr) {
        return false;
    }
    Evict(*parked);
    return true;
}

void SVGADiscard_Clear() {
    EvictIf([](const Parked&) { return true; });
    if (discard.isEnabled) {
        SVGAObjectTable_Clear(&discard.table);
    }
}

bool SVGADiscard_NeedsTrim() { return discard.isEnabled && discard.table.used > kManyBuckets; }
