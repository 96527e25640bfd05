// The objects of DX contexts: views, state objects, shaders and stream outputs. Queries are in
// svgaDXQuery.h.
//
// The guest defines objects in its tables (svgaDXEntries.h). The adapter keeps records of those
// that a context uses, and has the renderer make its own objects when they are first drawn with.
// All kinds go the same way, which is written once in svgaDX.cc:
//
//     entry ──Get──► record ──Realize──► the renderer's object
//
// A kind's row (svgaDXKind.h) says how its entries are checked, what the renderer makes of them and
// where contexts bind them. Records are only a cache: any of them may be dropped and is made again
// from the entry. So a pointer to one is good until the next Get.
//
//     svgaDXContext   contexts, their state and their memory
//     svgaDXPrepare   brings what a context binds into the renderer before a draw
//     svgaDXView, svgaDXState, svgaDXShader   the kinds
//     svgaDXQuery     queries
//
// On the adapter's thread with the user lock held, or while the thread is stopped. The MKS lock is
// taken here, around calls of the renderer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <type_traits>
#include <vector>

#include "devices/svga/dx/svgaDXContext.h"
#include "devices/svga/dx/svgaDXEntries.h"
#include "devices/svga/memory/svgaMob.h"

// ---- The guest's tables ------------------------------------------------------------------------

// One entry, while this exists. The guest may change it at any time.
SVGAMobMapping SVGADX_GetCOTableEntry(const SVGADXContext& context, SVGACOTableType type,
                                      uint32_t id, SVGAMobAccess access);

// A copy of the entry, free or not. Nothing when the table has no such place.
template <typename Entry>
std::optional<Entry> SVGADX_ReadEntry(const SVGADXContext& context, SVGACOTableType type,
                                      uint32_t id) {
    static_assert(std::is_trivially_copyable_v<Entry>);
    const SVGAMobMapping mapping = SVGADX_GetCOTableEntry(context, type, id, SVGA_MOB_READ);
    if (!mapping || mapping.Size() != sizeof(Entry)) {
        return {};
    }
    Entry entry;
    memcpy(static_cast<void*>(&entry), mapping.Data(), sizeof entry);
    return entry;
}

// False when the table has no such place. Here and below, `entry` has the size of the type's
// entries.
[[nodiscard]] bool SVGADX_WriteEntry(const SVGADXContext& context, SVGACOTableType type,
                                     uint32_t id, std::span<const uint8_t> entry);

// Writes a free entry.
void SVGADX_InitCOTableEntry(SVGACOTableType type, std::span<uint8_t> entry);
// Whether the guest has defined the object; not for queries.
bool SVGADX_IsEntryDefined(SVGACOTableType type, std::span<const uint8_t> entry);

// ---- Objects -----------------------------------------------------------------------------------

struct SVGADXObject {
    SVGACOTableType type;
    uint32_t cid;
    uint32_t id;
    uint32_t hostId = kSVGA3dNoId;
    std::vector<uint32_t> entry;     // a copy that has been checked
    std::vector<uint32_t> bytecode;  // of a shader

    template <typename Entry>
    Entry As() const {
        Entry result;
        memcpy(static_cast<void*>(&result), entry.data(), sizeof result);
        return result;
    }
};

// Whether a guest may define such an object.
bool SVGADXObject_Check(SVGACOTableType type, uint32_t id, std::span<const uint8_t> entry);

SVGADXObject* SVGADXObject_Lookup(SVGACOTableType type, uint32_t cid, uint32_t id);
// The same, and makes a record if the guest has defined the object and it can be used.
SVGADXObject* SVGADXObject_Get(const SVGADXContext& context, SVGACOTableType type, uint32_t id);

// Has the renderer make the object, if it hasn't. The context gets the renderer's id wherever it
// has bound the object. False when the renderer can't.
[[nodiscard]] bool SVGADXObject_Realize(SVGADXObject* object);
// Takes it out of the renderer.
void SVGADXObject_Unload(SVGADXObject* object);
// The same, and drops the record if there is one. Remove leaves the guest's bindings as they are,
// Destroy clears them.
void SVGADXObject_Remove(SVGACOTableType type, uint32_t cid, uint32_t id);
void SVGADXObject_Destroy(SVGACOTableType type, uint32_t cid, uint32_t id);
void SVGADXObject_RemoveAll(SVGACOTableType type, uint32_t cid);  // of one context

// Binds an object, or none for kSVGA3dNoId, and marks what has changed. `stage` is a shader type
// from 1 on for what each stage has of its own, and else 1.
void SVGADXObject_Bind(SVGADXContext* context, SVGACOTableType type, uint32_t stage, uint32_t slot,
                       uint32_t id);

// ---- The adapter's part ------------------------------------------------------------------------

void SVGADX_Init(bool enable);  // if not, there are no contexts
void SVGADX_Exit();

// SVGAOTable_InvalidateDXObject: drops the record of an object of any type. Unknown types and ids
// are ignored.
void SVGADX_InvalidateObject(uint32_t type, uint32_t cid, uint32_t id);
// All views of a surface: drops them, or takes them out of the renderer.
void SVGADX_DestroyViews(uint32_t sid);
void SVGADX_UnloadViews(uint32_t sid);
bool SVGADX_HasViews(uint32_t sid);

// Clears bits of `prepared` in every loaded context.
void SVGADX_ClearPrepared(uint32_t parts);

// Writes everything that only the adapter knows to the guest's memory, for a checkpoint.
void SVGADX_ReadbackAll();
// Writes everything back and drops it.
void SVGADX_EvictAll();
// Drops everything: the adapter is reset.
void SVGADX_DestroyAll();
// Takes everything out of the renderer, which makes it anew when it is needed.
void SVGADX_ReleaseHostResources();
uint32_t SVGADX_CountHostContexts();

// Part of SVGA_REQUEST_RECLAIM. It is posted when a table of records is half full.
void SVGADX_MaintainTables();
