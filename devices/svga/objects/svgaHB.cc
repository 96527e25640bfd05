/*
 * Keeps the tables of surfaces, memory objects and shaders for a guest without guest-backed
 * objects, in one record that lives from SVGAHB_Init to SVGAHB_Exit. Defining a surface makes its
 * record, writes its table entry and, unless it is inactive, gives it a memory object with zeroed
 * bytes in this process. A buffer that is overwritten keeps these bytes and moves them to another
 * memory object's id, while the old id waits in a list for its renderer's surface to be free
 * again. Shaders are found by context, type and id through small arrays of slots, and a second
 * table leads from the slot back to the name.
 */
#include "devices/svga/objects/svgaHB.h"

#include <algorithm>
#include <array>
#include <bit>
#include <deque>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaDiscard.h"
#include "devices/svga/objects/svgaSurface.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "mks/main/mksMemMgr.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint32_t kSurfaces = 32768;
constexpr uint32_t kShaders = 40000;
// One for each surface, and as many again for buffers that change theirs.
constexpr uint32_t kMobs = 73024;
constexpr size_t kMaxParked = 64;  // memory objects of one buffer

// Numbers below a limit, handed out in a circle: one that is freed isn't used again before the
// others.
class Numbers {
  public:
    explicit Numbers(uint32_t count) : free_(count) {
        for (uint32_t i = 0; i < count; i++) {
            free_[i] = i;
        }
    }
    // With three numbers, taking 0 and giving it back leaves the queue at 1, 2, 0.
    uint32_t Take() {  // kSVGA3dNoId when there is none
        if (free_.empty()) {
            return kSVGA3dNoId;
        }
        const uint32_t number = free_.front();
        free_.pop_front();
        return number;
    }
    // The number must have been taken and not given back since: twice in the queue, it would go to
    // two owners.
    void Release(uint32_t number) { free_.push_back(number); }

  private:
    std::deque<uint32_t> free_;
};

// A context's shaders of one type: their slots by id.
constexpr uint16_t kNoShader = 0xFFFF;
// Slots run from 0 to 39999, so they fit into 16 bits and none of them equals kNoShader. The cast
// in SVGAHB_DefineShader relies on this.
static_assert(kShaders < kNoShader);
using ShaderSlots = std::array<uint16_t, kSVGAHBMaxShaderId + 1>;

// The vectors of entries get their full size here and must not grow later, because SVGAOTable_Set
// is given the address of their data.
struct HostBacked {
    std::vector<SVGAMobEntry> mobs = std::vector<SVGAMobEntry>(kMobs);
    std::vector<SVGASurfaceEntry> surfaces = std::vector<SVGASurfaceEntry>(kSurfaces);
    Numbers mobIds{kMobs};
    // Memory objects that a buffer had, with the renderer's surfaces that are parked under them.
    std::unordered_map<uint32_t, std::vector<uint32_t>> parked;

    Numbers shaderSlots{kShaders};
    std::vector<SVGAHBShaderName> shaderNames = std::vector<SVGAHBShaderName>(kShaders);
    // By context, and then by SVGALegacyStage. Null for a context without shaders.
    std::array<std::array<std::unique_ptr<ShaderSlots>, kSVGALegacyShaderStages>, kSVGAHBMaxCid + 1>
        shaders;
};
std::unique_ptr<HostBacked> hb;

template <typename Entry>
void SetTable(std::vector<Entry>* entries) {
    SVGAOTable_Set(Entry::kTable, std::bit_cast<uintptr_t>(entries->data()),
                   entries->size() * sizeof(Entry), SVGA_MOB_HOST);
}

void* MemoryOf(const SVGAMobEntry& mob) { return std::bit_cast<void*>(mob.Base()); }

// The memory goes from the one to the other.
void MoveMemory(uint32_t from, uint32_t to) {
    // The entry at "to" is overwritten without being freed, so it must own no bytes. The entry at
    // "from" is left with size and base 0, so freeing that id later doesn't touch the bytes that
    // moved.
    if (from != to) {
        hb->mobs[to] = std::exchange(hb->mobs[from], SVGAMobEntry::Make(SVGA_MOB_HOST, 0, 0));
    }
}

// The entry in hb->surfaces isn't written here; the flag records that it lags behind the surface.
void SetBackingMob(SVGASurface* surface, uint32_t mobid) {
    surface->backingMob = mobid;
    surface->state |= SVGA_SURFACE_ENTRY_STALE;
}

// Any type but the vertex shader's counts as a pixel shader, and cid is used as an index
// unchecked, so callers must have checked both.
std::unique_ptr<ShaderSlots>& SlotsOf(uint32_t type, uint32_t cid) {
    return hb->shaders[cid][type == SVGA3D_SHADERTYPE_VS ? SVGA_LEGACY_VERTEX : SVGA_LEGACY_PIXEL];
}

}  // namespace

void SVGAHB_Init(bool has3D, bool isGuestBacked) {
    if (!has3D || isGuestBacked) {
        return;
    }
    hb = std::make_unique<HostBacked>();
    SetTable(&hb->mobs);
    SetTable(&hb->surfaces);
    // Counts the entries and four bytes for each number in the two queues, rounded down to whole
    // pages. The bytes that surfaces get from SVGAHB_AllocMob aren't included.
    constexpr size_t kBytes = kMobs * (sizeof(SVGAMobEntry) + sizeof(uint32_t)) +
                              kSurfaces * sizeof(SVGASurfaceEntry) +
                              kShaders * (sizeof(SVGAHBShaderName) + sizeof(uint32_t));
    OvhdMem_SetPages(OvhdUser_SvgaHBTables, kBytes / kPageSize);
}

void SVGAHB_Exit() {
    if (hb == nullptr) {
        return;
    }
    // The entries hold the only addresses of the surfaces' bytes, so these are freed before the
    // tables. The tables are then withdrawn from SVGAOTable before their vectors go.
    for (uint32_t id = 0; id < kMobs; id++) {
        MKSMemMgrFree(MKSMemTag::SVGAHBMobs, MemoryOf(hb->mobs[id]));
    }
    SVGAOTable_Reset();
    hb.reset();
    OvhdMem_SetPages(OvhdUser_SvgaHBTables, 0);
}

// ---- Memory objects ----------------------------------------------------------------------------

uint32_t SVGAHB_AllocMob(uint32_t size, SVGAHBMemory memory) {
    void* const bytes =
        memory == SVGAHBMemory::Zeroed ? MKSMemMgrCalloc(MKSMemTag::SVGAHBMobs, 1, size) : nullptr;
    // An id is taken only after the memory was had, so a failed allocation uses up no id. If the
    // ids have run out instead, the bytes are given back below.
    const uint32_t id =
        bytes != nullptr || memory == SVGAHBMemory::None ? hb->mobIds.Take() : kSVGA3dNoId;
    if (id == kSVGA3dNoId) {
        MKSMemMgrFree(MKSMemTag::SVGAHBMobs, bytes);
        return kSVGA3dNoId;
    }
    hb->mobs[id] = SVGAMobEntry::Make(SVGA_MOB_HOST, size, std::bit_cast<uintptr_t>(bytes));
    return id;
}

void SVGAHB_FreeMob(uint32_t mobid) {
    SVGAMob_Evict(mobid);
    MKSMemMgrFree(MKSMemTag::SVGAHBMobs, MemoryOf(std::exchange(hb->mobs[mobid], {})));
    hb->mobIds.Release(mobid);
}

// ---- Surfaces ----------------------------------------------------------------------------------

SVGASurface* SVGAHB_DefineSurface(uint32_t sid, const SVGASurfaceEntry& desc) {
    const bool isRedefined = SVGASurface_Get(sid) != nullptr;
    if (isRedefined) {
        // Read before the surface is destroyed, since its record is gone afterwards.
        const uint32_t mobid = SVGASurface_Lookup(sid)->backingMob;
        SVGASurface_DestroyKeepBindings(sid);
        if (mobid != kSVGA3dNoId) {
            SVGAHB_FreeMob(mobid);
        }
        hb->surfaces[sid] = {};
    }
    SVGASurface* const surface = SVGASurface_Create(sid, desc);
    if (surface == nullptr) {
        return nullptr;
    }
    hb->surfaces[sid] = desc;
    // An inactive surface starts without memory and gets it from SVGAHB_ActivateSurface later. If
    // there is none, backingMob is kSVGA3dNoId, and SVGAHB_DestroySurface then frees no memory
    // object.
    if (!surface->Has(SVGA3D_SURFACE_INACTIVE) && !SVGAHB_ActivateSurface(surface)) {
        SVGAHB_DestroySurface(sid);
        return nullptr;
    }
    if (isRedefined) {
        SVGA3dContext_CheckAll();
    }
    return surface;
}

void SVGAHB_DestroySurface(uint32_t sid) {
    const SVGASurface* const surface = SVGASurface_Get(sid);
    if (surface == nullptr) {
        return;
    }
    const uint32_t mobid = surface->backingMob;
    SVGASurface_DestroyGB(sid);
    if (mobid != kSVGA3dNoId) {
        SVGAHB_FreeMob(mobid);
    }
    hb->surfaces[sid] = {};
}

// The surface must have no memory object yet, as the old id would be overwritten and lost.
bool SVGAHB_ActivateSurface(SVGASurface* surface) {
    const uint32_t mobid = SVGAHB_AllocMob(surface->mobBytes, SVGAHBMemory::Zeroed);
    SetBackingMob(surface, mobid);
    return mobid != kSVGA3dNoId;
}

void SVGAHB_DeactivateSurface(SVGASurface* surface) {
    // Parked surfaces lie under earlier memory objects, which the lines below don't free.
    SVGADiscard_EvictSurface(surface->sid);
    if (surface->backingMob != kSVGA3dNoId) {
        SVGAHB_FreeMob(surface->backingMob);
        SetBackingMob(surface, kSVGA3dNoId);
    }
}

uint8_t* SVGAHB_SurfaceMemory(const SVGASurface& surface) {
    return surface.backingMob != kSVGA3dNoId
               ? static_cast<uint8_t*>(MemoryOf(hb->mobs[surface.backingMob]))
               : nullptr;
}

// Say a buffer has object 5 and nothing parked: 5 goes into the list and the bytes move to a fresh
// 9. At the next call 9 is parked and 5 is tried. If the renderer has finished with 5, the bytes
// move there and the list holds 9; if not, the list holds 5 and 9 and the bytes move to another
// fresh object.
bool SVGAHB_RenameSurfaceMob(SVGASurface* surface) {
    std::vector<uint32_t>& parked = hb->parked[surface->sid];
    const uint32_t before = surface->backingMob;
    // Taken before parking, so that running out of ids is noticed while nothing has changed. With
    // 64 objects in the list the renaming is refused here.
    const uint32_t fresh = parked.size() < kMaxParked && before != kSVGA3dNoId
                               ? SVGAHB_AllocMob(0, SVGAHBMemory::None)
                               : kSVGA3dNoId;
    if (fresh == kSVGA3dNoId || !SVGADiscard_Park(surface)) {
        if (fresh != kSVGA3dNoId) {
            SVGAHB_FreeMob(fresh);
        }
        return false;
    }
    for (uint32_t& mobid : parked) {
        // SVGADiscard_Reuse looks under the surface's present memory, so each parked id is put in
        // for a trial. If none fits, the fresh id replaces the last one tried.
        surface->backingMob = mobid;
        if (SVGADiscard_Reuse(surface, SVGADiscardBusy::Leave)) {
            SVGAHB_FreeMob(fresh);
            // Must come before the exchange, which writes "before" into the list's element: both
            // ids would then be the same and no memory would move.
            MoveMemory(before, mobid);
            SetBackingMob(surface, std::exchange(mobid, before));
            SVGASurface_RepointBindings(*surface);
            return true;
        }
    }
    parked.push_back(before);
    MoveMemory(before, fresh);
    SetBackingMob(surface, fresh);
    return true;
}

bool SVGAHB_ReleaseParkedMob(uint32_t sid, uint32_t mobid) {
    const auto list = hb->parked.find(sid);
    if (list == hb->parked.end() || std::erase(list->second, mobid) == 0) {
        return false;
    }
    // Only surfaces with something parked keep a list.
    if (list->second.empty()) {
        hb->parked.erase(list);
    }
    SVGAHB_FreeMob(mobid);
    return true;
}

// ---- Contexts ----------------------------------------------------------------------------------

SVGA3dContext* SVGAHB_DefineContext(uint32_t cid) {
    VERIFY(cid <= kSVGAHBMaxCid);
    return SVGA3dContext_Create(cid);
}

void SVGAHB_DestroyContext(uint32_t cid) {
    SVGA3dContext_Destroy(cid);
    for (std::unique_ptr<ShaderSlots>& slots : hb->shaders[cid]) {
        if (slots == nullptr) {
            continue;
        }
        for (const uint16_t slot : *slots) {
            if (slot != kNoShader) {
                SVGAHB_DestroyShader(SVGA3dShader_Lookup(slot));
            }
        }
        // Freed after the loop, because SVGAHB_DestroyShader still finds and clears its entry in
        // this array.
        slots.reset();
    }
}

// ---- Shaders -----------------------------------------------------------------------------------

SVGA3dShader* SVGAHB_DefineShader(uint32_t shaderId, uint32_t type, uint32_t cid,
                                  std::span<const uint32_t> bytecode) {
    std::unique_ptr<ShaderSlots>& slots = SlotsOf(type, cid);
    if (slots == nullptr) {
        // An array has 5000 slots of two bytes, so a context pays 10000 bytes for a type only once
        // it defines a shader of it.
        slots = std::make_unique<ShaderSlots>();
        slots->fill(kNoShader);
    }
    uint16_t& slot = (*slots)[shaderId];
    if (slot != kNoShader) {
        // The old shader goes first and gives its slot back, so a shader can be replaced even when
        // the table was full. It clears the entry too, so a failure below leaves the name without
        // a shader.
        SVGAHB_DestroyShader(SVGA3dShader_Lookup(slot));
    }
    const uint32_t taken = hb->shaderSlots.Take();
    if (taken == kSVGA3dNoId) {
        return nullptr;
    }
    SVGA3dShader* const shader = SVGA3dShader_Create(taken, type, bytecode);
    if (shader == nullptr) {
        hb->shaderSlots.Release(taken);
        return nullptr;
    }
    slot = static_cast<uint16_t>(taken);
    hb->shaderNames[taken] = {shaderId, type, cid};
    return shader;
}

void SVGAHB_DestroyShader(SVGA3dShader* shader) {
    const uint32_t slot = shader->key;
    // The name stays in the table after the shader is gone, until the slot is used again, so it
    // means something only for a slot in use.
    const SVGAHBShaderName& name = hb->shaderNames[slot];
    uint16_t& entry = (*SlotsOf(name.type, name.cid))[name.shaderId];
    VERIFY(entry == slot);
    entry = kNoShader;
    SVGA3dShader_Destroy(shader, SVGA3dUnbind::Yes);
    hb->shaderSlots.Release(slot);
}

uint32_t SVGAHB_LookupShaderSlot(uint32_t shaderId, uint32_t type, uint32_t cid) {
    // Checked before SlotsOf, which would index past its arrays or take an unknown type for a
    // pixel shader.
    const bool isName = (type == SVGA3D_SHADERTYPE_VS || type == SVGA3D_SHADERTYPE_PS) &&
                        shaderId <= kSVGAHBMaxShaderId && cid <= kSVGAHBMaxCid;
    const ShaderSlots* const slots = isName ? SlotsOf(type, cid).get() : nullptr;
    return slots != nullptr && (*slots)[shaderId] != kNoShader ? (*slots)[shaderId] : kSVGAHBNoSlot;
}

SVGAHBShaderName SVGAHB_GetShaderName(uint32_t slot) { return hb->shaderNames[slot]; }
