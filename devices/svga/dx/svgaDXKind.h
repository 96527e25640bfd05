// What sets the kinds of DX objects apart: a row for each, for svgaDX.cc, which does the rest.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "devices/svga/dx/svgaDX.h"
#include "lib/svga/svgaObjectTable.h"
#include "mks/renderers/mksRenderOps.h"
#include "vmcore/memory/ovhdMem.h"

struct SVGADXKind {
    uint32_t maxRecords;  // a power of two
    OvhdMemCategoryIndex memoryCategory;
    SVGADXPrepared prepared;

    // Where contexts bind objects of the kind: `slots` places, in each stage or in one. The same
    // function finds the guest's id and the renderer's.
    uint32_t stages;
    uint32_t slots;
    uint32_t& (*binding)(SVGADXContextState* state, uint32_t stage, uint32_t slot);
    // The renderer's id in a place has changed; `object` is null when there is none.
    void (*changed)(SVGADXContext* context, uint32_t stage, uint32_t slot,
                    const SVGADXObject* object);

    // An entry: whether it is in use, and whether it may be.
    bool (*isDefined)(const uint8_t* entry);
    bool (*check)(uint32_t id, const uint8_t* entry);
    // Completes a record from what else the guest has of the object; may be null.
    bool (*load)(SVGADXObject* object);

    // The renderer's object; kSVGA3dNoId if it has no room for one or can't make it. `hostSid` is
    // that of a view's surface. With the MKS lock held.
    uint32_t (*define)(const SVGADXObject& object, uint32_t hostSid);
    void (*MKSRenderOpsTable::*destroy)(uint32_t hostId);

    bool isView = false;
};

extern const SVGADXKind svgaDXRTViewKind;
extern const SVGADXKind svgaDXDSViewKind;
extern const SVGADXKind svgaDXSRViewKind;
extern const SVGADXKind svgaDXElementLayoutKind;
extern const SVGADXKind svgaDXBlendStateKind;
extern const SVGADXKind svgaDXDepthStencilKind;
extern const SVGADXKind svgaDXRasterizerStateKind;
extern const SVGADXKind svgaDXSamplerKind;
extern const SVGADXKind svgaDXStreamOutputKind;
extern const SVGADXKind svgaDXShaderKind;

// Null for queries and for types that don't exist.
const SVGADXKind* SVGADXKind_Get(uint32_t type);

namespace svgaDXKind {

template <typename Entry>
Entry Read(const uint8_t* bytes) {
    Entry entry;
    memcpy(static_cast<void*>(&entry), bytes, sizeof entry);
    return entry;
}

// Functions over the typed entry, as the row has them.
template <typename Entry, auto check>
bool Check(uint32_t id, const uint8_t* entry) {
    return check(id, Read<Entry>(entry));
}
template <typename Entry, auto member>
bool IsNotZero(const uint8_t* entry) {
    return Read<Entry>(entry).*member != 0;
}

// For kinds that a context binds in one place.
template <auto member>
uint32_t& Only(SVGADXContextState* state, uint32_t, uint32_t) {
    return state->*member;
}
template <SVGADXDirtyGroup group>
void MarkGroup(SVGADXContext* context, uint32_t, uint32_t, const SVGADXObject*) {
    context->dirty.groups |= group;
}

}  // namespace svgaDXKind

// The records of queries are found in the same way.
inline uint32_t SVGADXKind_Key(uint32_t cid, uint32_t id) { return cid << 16 | id; }
inline uint32_t SVGADXKind_Hash(uint32_t key) { return (key & 0xFFFF) * 5 + (key >> 16) * 131; }
// Reports the memory of a table of records.
inline void SVGADXKind_CountPages(uint32_t category, uint32_t pages) {
    OvhdMem_SetPages(static_cast<int>(category), pages);
}
// Half of the table has been used: it is emptied soon.
template <typename Record>
bool SVGADXKind_IsHalfUsed(const SVGAObjectTable<Record>& table) {
    return table.capacity != 0 && table.used >= table.capacity / 2;
}
