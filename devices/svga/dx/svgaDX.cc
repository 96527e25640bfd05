/*
 * Caches the objects that DX contexts define in guest tables and keeps the renderer's copies in
 * step with them. Get copies an entry, checks the copy and puts a record into its type's table;
 * Realize has the renderer define it and writes the new id wherever the context's ids name the
 * object; Unload undoes that, and Delete also drops the record. Differences between types come
 * from the rows in kKinds. Two counts run alongside, of shader bytes and of views by surface, and
 * must change together with the tables.
 */
#include "devices/svga/dx/svgaDX.h"

#include <array>
#include <memory>
#include <utility>

#include "devices/svga/dx/svgaDXKind.h"
#include "devices/svga/dx/svgaDXQuery.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/svga.h"
#include "lib/panic/panic.h"
#include "mks/main/mksLocks.h"

namespace {

using Table = SVGAObjectTable<SVGADXObject>;

// By SVGACOTableType; those of queries are elsewhere.
constexpr std::array<const SVGADXKind*, kSVGACOTables> kKinds = {
    &svgaDXRTViewKind,          &svgaDXDSViewKind,
    &svgaDXSRViewKind,          &svgaDXElementLayoutKind,
    &svgaDXBlendStateKind,      &svgaDXDepthStencilKind,
    &svgaDXRasterizerStateKind, &svgaDXSamplerKind,
    &svgaDXStreamOutputKind,    nullptr,
    &svgaDXShaderKind,
};

std::array<Table, kSVGACOTables> tables;
bool isEnabled;

// The bytecode that all records of shaders hold. Above the limit they are dropped soon.
constexpr uint64_t kMaxShaderBytes = 0xD00000;
uint64_t shaderBytes;

// A negative change works through unsigned wraparound: adding -16 as a uint64_t takes 16 off.
// Pages are rounded up, so a single byte beyond a page counts as another one.
void CountShaderBytes(int64_t change) {
    shaderBytes += static_cast<uint64_t>(change);
    SVGADXKind_CountPages(OvhdUser_SvgaDXShaderText,
                          static_cast<uint32_t>((shaderBytes + kPageSize - 1) / kPageSize));
}
int64_t BytecodeSize(const SVGADXObject& object) {
    return static_cast<int64_t>(object.bytecode.size() * sizeof object.bytecode[0]);
}

// How many views there are of surfaces with the same rest: for most surfaces none, which saves a
// walk each time that one enters or leaves the renderer.
std::array<uint32_t, 4096> viewCounts;

// Surfaces 5 and 4101 share a counter, as 4101 % 4096 is 5. So 0 proves that a surface has no
// views, while another value only says that a walk is worth it.
uint32_t& ViewCount(uint32_t sid) { return viewCounts[sid % viewCounts.size()]; }
uint32_t SurfaceOf(const SVGADXObject& view) { return view.As<SVGADXViewEntry>().sid; }

bool NeedsMaintenance(SVGACOTableType type) {
    return SVGADXKind_IsHalfUsed(tables[type]) ||
           (type == SVGA_COTABLE_DXSHADER && shaderBytes > kMaxShaderBytes);
}

template <typename Function>
void ForEachType(Function function) {
    for (uint32_t type = 0; type < kSVGACOTables; type++) {
        if (kKinds[type] != nullptr && tables[type].capacity != 0) {
            function(static_cast<SVGACOTableType>(type));
        }
    }
}

template <typename Function>
void ForEachObject(SVGACOTableType type, Function function) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(tables[type]);
    // Delete is among the functions passed here, so the iterator has to bear that the object it
    // has just returned goes away.
    while (SVGADXObject* const object = SVGAObjectTable_IterNext(tables[type], &iter)) {
        function(object);
    }
}

template <typename Function>
void ForEachView(uint32_t sid, Function function) {
    if (ViewCount(sid) == 0) {
        return;
    }
    for (const SVGACOTableType type :
         {SVGA_COTABLE_RTVIEW, SVGA_COTABLE_DSVIEW, SVGA_COTABLE_SRVIEW}) {
        ForEachObject(type, [=](SVGADXObject* view) {
            if (SurfaceOf(*view) == sid) {
                function(view);
            }
        });
    }
}

// Every place in which the context has bound the object. Places of a context that isn't loaded have
// no renderer's ids.
template <typename Function>
void ForEachBinding(SVGACOTableType type, uint32_t cid, uint32_t id, Function function) {
    SVGADXContext* const context = SVGADXContext_Lookup(cid);
    if (context == nullptr) {
        return;
    }
    const SVGADXKind& kind = *kKinds[type];
    for (uint32_t stage = 0; stage < kind.stages; stage++) {
        for (uint32_t slot = 0; slot < kind.slots; slot++) {
            // The comparison is with the guest's ids, which stay when a record is dropped; a
            // record made later finds its places again this way.
            if (kind.binding(&context->ids, stage, slot) == id) {
                function(context, stage, slot);
            }
        }
    }
}

void SetHostBindings(const SVGADXObject& object) {
    const SVGADXKind& kind = *kKinds[object.type];
    const auto set = [&](SVGADXContext* context, uint32_t stage, uint32_t slot) {
        // The id in `state` follows the object: a new one after Realize, none after Unload. A
        // place that already has it is left alone, so `changed` hears only of real changes.
        uint32_t& bound = kind.binding(&context->state, stage, slot);
        if (bound != object.hostId) {
            bound = object.hostId;
            kind.changed(context, stage, slot, object.hostId == kSVGA3dNoId ? nullptr : &object);
        }
    };
    ForEachBinding(object.type, object.cid, object.id, set);
}

// Undoes what Get has counted. Unloading comes first, while the record still has the renderer's
// id, and the sizes and the surface are read before the table deletes the record.
void Delete(SVGADXObject* object) {
    SVGADXObject_Unload(object);
    CountShaderBytes(-BytecodeSize(*object));
    if (kKinds[object->type]->isView) {
        ViewCount(SurfaceOf(*object))--;
    }
    const uint32_t key = SVGADXKind_Key(object->cid, object->id);
    SVGAObjectTable_Delete(&tables[object->type], key, SVGADXKind_Hash(key));
}

void Flush(SVGACOTableType type) {
    // Each object goes through Delete, or the renderer would keep its objects and both counts
    // would be off.
    ForEachObject(type, Delete);
    SVGAObjectTable_Clear(&tables[type]);
}

}  // namespace

const SVGADXKind* SVGADXKind_Get(uint32_t type) {
    return type < kSVGACOTables ? kKinds[type] : nullptr;
}

// ---- The guest's tables ------------------------------------------------------------------------

SVGAMobMapping SVGADX_GetCOTableEntry(const SVGADXContext& context, SVGACOTableType type,
                                      uint32_t id, SVGAMobAccess access) {
    if (id > kSVGADXMaxId || context.tableMobs[type] == kSVGA3dNoId) {
        return {};
    }
    const uint32_t size = SVGA3dCOTable_EntrySize(type);
    return SVGAMob_MapRange(context.tableMobs[type], access, id * size, size);
}

bool SVGADX_WriteEntry(const SVGADXContext& context, SVGACOTableType type, uint32_t id,
                       std::span<const uint8_t> entry) {
    const SVGAMobMapping place = SVGADX_GetCOTableEntry(context, type, id, SVGA_MOB_READ_WRITE);
    if (!place) {
        return false;
    }
    VERIFY(place.Size() == entry.size());
    memcpy(place.Data(), entry.data(), entry.size());
    return true;
}

bool SVGADX_IsEntryDefined(SVGACOTableType type, std::span<const uint8_t> entry) {
    return kKinds[type]->isDefined(entry.data());
}

// Free isn't the same for all types: state objects and stream outputs are zeroed, the others take
// the defaults of their entry's struct, whose size has to match exactly.
void SVGADX_InitCOTableEntry(SVGACOTableType type, std::span<uint8_t> entry) {
    const auto fill = [&](const auto& free) {
        VERIFY(entry.size() == sizeof free);
        memcpy(entry.data(), &free, sizeof free);
    };
    switch (type) {
        case SVGA_COTABLE_RTVIEW:
        case SVGA_COTABLE_DSVIEW:
        case SVGA_COTABLE_SRVIEW:
            return fill(SVGADXViewEntry());
        case SVGA_COTABLE_ELEMENTLAYOUT:
            return fill(SVGADXElementLayoutEntry());
        case SVGA_COTABLE_BLENDSTATE:
        case SVGA_COTABLE_DEPTHSTENCIL:
        case SVGA_COTABLE_RASTERIZERSTATE:
        case SVGA_COTABLE_SAMPLER:
        case SVGA_COTABLE_STREAMOUTPUT:
            memset(entry.data(), 0, entry.size());
            return;
        case SVGA_COTABLE_DXQUERY:
            return fill(SVGADXQueryEntry());
        case SVGA_COTABLE_DXSHADER:
            return fill(SVGADXShaderEntry());
    }
    NOT_REACHED();
}

// ---- Objects -----------------------------------------------------------------------------------

bool SVGADXObject_Check(SVGACOTableType type, uint32_t id, std::span<const uint8_t> entry) {
    VERIFY(entry.size() == SVGA3dCOTable_EntrySize(type));
    const SVGADXKind* const kind = kKinds[type];
    return id <= kSVGADXMaxId && kind != nullptr && kind->check(id, entry.data());
}

SVGADXObject* SVGADXObject_Lookup(SVGACOTableType type, uint32_t cid, uint32_t id) {
    if (cid > kSVGADXMaxId || id > kSVGADXMaxId) {
        return nullptr;
    }
    const uint32_t key = SVGADXKind_Key(cid, id);
    return SVGAObjectTable_Lookup(tables[type], key, SVGADXKind_Hash(key));
}

SVGADXObject* SVGADXObject_Get(const SVGADXContext& context, SVGACOTableType type, uint32_t id) {
    if (SVGADXObject* const object = SVGADXObject_Lookup(type, context.cid, id)) {
        return object;
    }
    auto object = std::make_unique<SVGADXObject>();
    object->type = type;
    object->cid = context.cid;
    object->id = id;
    {
        // The checks below run on this copy, because the guest can rewrite its entry at any
        // moment; the mapping ends with the block.
        const SVGAMobMapping entry = SVGADX_GetCOTableEntry(context, type, id, SVGA_MOB_READ);
        if (!entry) {
            return nullptr;
        }
        object->entry.resize(entry.Size() / sizeof object->entry[0]);
        memcpy(object->entry.data(), entry.Data(), entry.Size());
    }
    const SVGADXKind& kind = *kKinds[type];
    const auto* const copy = reinterpret_cast<const uint8_t*>(object->entry.data());
    // `load` gets only entries that are defined and have passed the check. Until the Put the
    // record belongs to this function, so a refusal frees it with nothing counted.
    if (!kind.isDefined(copy) || !kind.check(id, copy) ||
        (kind.load != nullptr && !kind.load(object.get()))) {
        return nullptr;
    }
    // The table is emptied between two passes over the guest's commands, or here if one of them
    // fills it.
    Table& table = tables[type];
    // Emptying waits until the entry has passed, so a bad id costs the other records nothing.
    // Pointers to records of this type end here.
    if (table.used == table.capacity) {
        Flush(type);
    }
    const uint32_t key = SVGADXKind_Key(context.cid, id);
    SVGADXObject* const result =
        SVGAObjectTable_Put(&table, key, SVGADXKind_Hash(key), std::move(object));
    if (result == nullptr) {
        return nullptr;
    }
    // Counted only once the record is in the table, since Delete takes the same amounts off again.
    CountShaderBytes(BytecodeSize(*result));
    if (kind.isView) {
        ViewCount(SurfaceOf(*result))++;
    }
    // The request comes early, while there is still room, so that the table is seldom emptied in
    // the middle of a command.
    if (NeedsMaintenance(type)) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    return result;
}

bool SVGADXObject_Realize(SVGADXObject* object) {
    const SVGADXKind& kind = *kKinds[object->type];
    uint32_t hostSid = kSVGA3dNoId;
    if (kind.isView) {
        // The surface's record has gone with its views, or is there.
        SVGASurface* const surface = SVGASurface_Lookup(SurfaceOf(*object));
        VERIFY(surface != nullptr);
        // The surface goes first, as a view is defined from the surface's id in the renderer. This
        // is done even for a view that has its object already.
        if (!SVGASurface_Realize(surface)) {
            return false;
        }
        hostSid = surface->hostSid;
    }
    if (object->hostId == kSVGA3dNoId) {
        const MKSLockScope lock;
        object->hostId = kind.define(*object, hostSid);
        SetHostBindings(*object);
    }
    return object->hostId != kSVGA3dNoId;
}

void SVGADXObject_Unload(SVGADXObject* object) {
    if (object->hostId == kSVGA3dNoId) {
        return;
    }
    const SVGADXKind& kind = *kKinds[object->type];
    // The id is taken out of the record first: SetHostBindings then writes none into the places
    // that had it, and only after that does the renderer destroy the object. So the state doesn't
    // name an id that is gone.
    const uint32_t hostId = std::exchange(object->hostId, kSVGA3dNoId);
    SetHostBindings(*object);
    if (SVGADXContext* const context = SVGADXContext_Lookup(object->cid)) {
        context->prepared &= ~kind.prepared;
    }
    const MKSLockScope lock;
    (mksRenderOps.active.*kind.destroy)(hostId);
}

void SVGADXObject_Remove(SVGACOTableType type, uint32_t cid, uint32_t id) {
    if (SVGADXObject* const object = SVGADXObject_Lookup(type, cid, id)) {
        Delete(object);
    }
}

void SVGADXObject_Destroy(SVGACOTableType type, uint32_t cid, uint32_t id) {
    // Removing comes before the ids are cleared, because Unload finds the places through them. The
    // other way round, the state would keep the renderer's id of a destroyed object.
    SVGADXObject_Remove(type, cid, id);
    ForEachBinding(type, cid, id, [=](SVGADXContext* context, uint32_t stage, uint32_t slot) {
        kKinds[type]->binding(&context->ids, stage, slot) = kSVGA3dNoId;
    });
}

void SVGADXObject_RemoveAll(SVGACOTableType type, uint32_t cid) {
    ForEachObject(type, [=](SVGADXObject* object) {
        if (object->cid == cid) {
            Delete(object);
        }
    });
}

void SVGADXObject_Bind(SVGADXContext* context, SVGACOTableType type, uint32_t stage, uint32_t slot,
                       uint32_t id) {
    const SVGADXKind& kind = *kKinds[type];
    // Stage 0 wraps to 0xFFFFFFFF in the subtraction and fails this check as well; stage 1 is
    // index 0.
    VERIFY(stage - 1 < kind.stages && slot < kind.slots);
    kind.binding(&context->ids, stage - 1, slot) = id;
    const SVGADXObject* object = SVGADXObject_Lookup(type, context->cid, id);
    // A record that the renderer hasn't made yet counts as none; Realize fills the place in later.
    if (object != nullptr && object->hostId == kSVGA3dNoId) {
        object = nullptr;
    }
    kind.binding(&context->state, stage - 1, slot) =
        object == nullptr ? kSVGA3dNoId : object->hostId;
    kind.changed(context, stage - 1, slot, object);
    context->prepared &= ~kind.prepared;
}

// ---- The adapter's part ------------------------------------------------------------------------

void SVGADX_Init(bool enable) {
    isEnabled = enable;
    if (!enable) {
        return;
    }
    for (uint32_t type = 0; type < kSVGACOTables; type++) {
        if (const SVGADXKind* const kind = kKinds[type]) {
            SVGAObjectTable_Init(&tables[type], kind->maxRecords, SVGADXKind_CountPages,
                                 kind->memoryCategory);
        }
    }
    SVGADXContext_Init();
    SVGADXQuery_Init();
}

void SVGADX_Exit() {
    if (!std::exchange(isEnabled, false)) {
        return;
    }
    SVGADXQuery_Exit();
    SVGADXContext_Exit();
    for (Table& table : tables) {
        if (table.capacity != 0) {
            SVGAObjectTable_Destroy(&table);
        }
    }
    // The tables were destroyed without Delete, so the bytes are taken off in one step and the
    // reported pages fall to 0.
    CountShaderBytes(-static_cast<int64_t>(shaderBytes));
}

void SVGADX_InvalidateObject(uint32_t type, uint32_t cid, uint32_t id) {
    if (type < kSVGACOTables && kKinds[type] != nullptr) {
        SVGADXObject_Remove(static_cast<SVGACOTableType>(type), cid, id);
    }
}

void SVGADX_DestroyViews(uint32_t sid) { ForEachView(sid, Delete); }
void SVGADX_UnloadViews(uint32_t sid) { ForEachView(sid, SVGADXObject_Unload); }
bool SVGADX_HasViews(uint32_t sid) {
    bool result = false;
    // The shared counter alone won't do here; only a walk tells whether a view is of this very
    // surface.
    ForEachView(sid, [&](SVGADXObject*) { result = true; });
    return result;
}

void SVGADX_ReadbackAll() {
    SVGADXQuery_ReadbackAll();
    SVGADXContext_ReadbackAll();
}

void SVGADX_EvictAll() { SVGADXContext_EvictAll(); }

// With their contexts, all objects are gone.
void SVGADX_DestroyAll() { SVGADXContext_InvalidateAll(); }

void SVGADX_ReleaseHostResources() {
    // Objects go before contexts. Their records stay, with the checked entries, so Realize can
    // make them anew without reading the guest's tables.
    ForEachType([](SVGACOTableType type) { ForEachObject(type, SVGADXObject_Unload); });
    SVGADXContext_DestroyAllHost();
}

void SVGADX_MaintainTables() {
    ForEachType([](SVGACOTableType type) {
        // Only the types in need are emptied: a table at half, or shaders above 13 MiB of
        // bytecode. No pointer to a record may be held across this.
        if (NeedsMaintenance(type)) {
            Flush(type);
        }
    });
    SVGADXContext_Maintain();
    SVGADXQuery_Maintain();
}
