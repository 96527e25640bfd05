// DX contexts and the memory of their object tables.
#include <optional>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXQuery.h"
#include "devices/svga/memory/svgaOTable.h"

namespace {

// ---- Contexts ----------------------------------------------------------------------------------

struct ContextId {
    uint32_t cid;
};

// An id above kSVGADXMaxId gives nothing without the table being read; kSVGADXMaxId itself is
// still allowed.
std::optional<SVGADXContextEntry> GetEntry(uint32_t cid) {
    return cid <= kSVGADXMaxId ? SVGAOTable_GetEntry<SVGADXContextEntry>(cid) : std::nullopt;
}
// A readable entry isn't enough: a free one has kSVGA3dNoId where a defined one has its own id.
bool IsDefined(uint32_t cid) {
    const std::optional entry = GetEntry(cid);
    return entry && entry->cid != kSVGA3dNoId;
}
bool HasMemory(uint32_t cid) {
    const std::optional entry = GetEntry(cid);
    return entry && entry->cid != kSVGA3dNoId && entry->mobid != kSVGA3dNoId;
}

SVGACmdStatus Define(const ContextId& c) {
    const std::optional entry = GetEntry(c.cid);
    // Only a free entry is written, so defining an id twice is refused and leaves the first
    // context alone. The new context has no memory until Bind gives it some.
    return SVGACmd_DoneIf(entry && entry->cid == kSVGA3dNoId &&
                          SVGAOTable_SetEntry(c.cid, SVGADXContextEntry{c.cid, kSVGA3dNoId}));
}

SVGACmdStatus Destroy(const ContextId& c) {
    // Waiting comes before any change, so a command that returns Retry has left the context as it
    // was.
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    // Evicted while the table still has the context's entry, and with it the mobid; the next line
    // wipes both.
    SVGADXContext_Evict(c.cid);
    return SVGACmd_DoneIf(IsDefined(c.cid) && SVGAOTable_SetEntry(c.cid, SVGADXContextEntry()));
}

struct BindContext {
    uint32_t cid;
    uint32_t mobid;
    // Zero asks for the default image; with any other value the bytes already in the memory are
    // left as they are.
    uint32_t hasContents;
};
SVGACmdStatus Bind(const BindContext& c) {
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    if (!IsDefined(c.cid)) {
        return SVGACmdStatus::Refused;
    }
    // kSVGA3dNoId is a valid argument: it takes the context's memory away, and there is no object
    // to check.
    if (c.mobid != kSVGA3dNoId) {
        const std::optional mob = SVGAOTable_GetEntry<SVGAMobEntry>(c.mobid);
        if (!mob || !mob->IsDefined() || mob->sizeInBytes < kSVGADXContextBytes) {
            return SVGACmdStatus::Refused;
        }
    }
    // By now the arguments have been checked, so a refused mobid doesn't cost the context its
    // record. Eviction has to precede the new entry, as after that the table no longer tells the
    // old memory.
    SVGADXContext_Evict(c.cid);
    if (!SVGAOTable_SetEntry(c.cid, SVGADXContextEntry{c.cid, c.mobid})) {
        return SVGACmdStatus::Refused;
    }
    if (c.mobid == kSVGA3dNoId) {
        return SVGACmdStatus::Done;
    }
    const SVGAMobMapping image =
        SVGAMob_MapRange(c.mobid, SVGA_MOB_READ_WRITE, 0, kSVGADXContextBytes);
    if (image && c.hasContents == 0) {
        SVGADX_WriteDefaultContextImage(image.Data());
    }
    return SVGACmd_DoneIf(static_cast<bool>(image));
}

SVGACmdStatus Readback(const ContextId& c) {
    const SVGADXContext* const context = SVGADXContext_Lookup(c.cid);
    // Without a record there is nothing to write back, and the command succeeds if the context is
    // defined and has memory.
    return SVGACmd_DoneIf(context != nullptr ? SVGADXContext_Readback(*context) : HasMemory(c.cid));
}

SVGACmdStatus Invalidate(const ContextId& c) {
    SVGADXContext_Invalidate(c.cid);
    return SVGACmd_DoneIf(IsDefined(c.cid));
}

// ---- Tables ------------------------------------------------------------------------------------

struct SetTable {
    uint32_t cid;
    uint32_t mobid;
    uint32_t type;       // SVGACOTableType
    uint32_t validSize;  // bytes of entries that are the guest's own; the rest begin free
};

// The size of an object in memory; nothing for one that isn't defined.
std::optional<uint32_t> GetMobSize(uint32_t mobid) {
    const std::optional mob = SVGAOTable_GetEntry<SVGAMobEntry>(mobid);
    return mob && SVGAMob_ValidateEntry(mobid, *mob, SVGAMobEmpty::Allow)
               ? std::optional(mob->sizeInBytes)
               : std::nullopt;
}

bool FreeEntries(const SetTable& c, uint32_t size) {
    // This also covers a table without memory: SetCOTable then has a size of 0 and lets only a
    // validSize of 0 through, so kSVGA3dNoId is never mapped here.
    if (c.validSize == size) {
        return true;
    }
    const SVGAMobMapping mapping = SVGAMob_MapRange(c.mobid, SVGA_MOB_READ_WRITE, 0, size);
    if (!mapping) {
        return false;
    }
    const uint32_t entrySize = SVGA3dCOTable_EntrySize(c.type);
    // SetCOTable has made sure that both ends are multiples of the entry size, so the last entry
    // ends exactly at size. With entries of 32 bytes, a validSize of 64 and a size of 128, those
    // at 64 and 96 are freed.
    for (uint32_t offset = c.validSize; offset < size; offset += entrySize) {
        SVGADX_InitCOTableEntry(static_cast<SVGACOTableType>(c.type),
                                mapping.Bytes().subspan(offset, entrySize));
    }
    return true;
}

// Whether the table can go on in other memory, with its objects as they are.
bool CanGrow(const SetTable& c, uint32_t size) {
    const SVGADXContext* const context = SVGADX_GetContext(c.cid);
    if (context == nullptr) {
        return false;
    }
    const uint32_t old = context->tableMobs[c.type];
    if (old == kSVGA3dNoId) {
        return true;
    }
    const std::optional oldSize = GetMobSize(old);
    // All of the old table has to be carried over, no more and no less. If the old memory has 4096
    // bytes and the new 8192, validSize must be 4096, and FreeEntries then frees the upper half.
    return oldSize && size >= *oldSize && c.validSize == *oldSize;
}

// Drop evicts the context before its table changes; Keep leaves its objects alone, but only if
// CanGrow agrees.
enum class Objects { Drop, Keep };

template <Objects objects>
SVGACmdStatus SetCOTable(const SetTable& c) {
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    // Has to come before the type is used to get an entry size and, in CanGrow, as an index into
    // tableMobs.
    if (c.type >= kSVGACOTables) {
        return SVGACmdStatus::Refused;
    }
    const uint32_t entrySize = SVGA3dCOTable_EntrySize(c.type);
    const std::optional size = c.mobid == kSVGA3dNoId ? 0 : GetMobSize(c.mobid);
    // Both sizes are whole numbers of entries. With entries of 64 bytes and memory of 4096, a
    // validSize of 128 is accepted, 100 is refused as a fraction of an entry, and 4160 as more
    // than there is.
    if (!size || *size % entrySize != 0 || c.validSize % entrySize != 0 || c.validSize > *size ||
        *size / entrySize > kSVGACOTableMaxEntries) {
        return SVGACmdStatus::Refused;
    }
    if constexpr (objects == Objects::Keep) {
        if (!CanGrow(c, *size)) {
            return SVGACmdStatus::Refused;
        }
    } else {
        SVGADXContext_Evict(c.cid);
    }
    // Entries are freed before the context gets the memory, so it doesn't see leftover bytes as
    // objects. If that fails, the table's memory isn't switched.
    return SVGACmd_DoneIf(
        FreeEntries(c, *size) &&
        SVGADXContext_SetTableMob(c.cid, static_cast<SVGACOTableType>(c.type), c.mobid));
}

struct ReadbackTable {
    uint32_t cid;
    uint32_t type;
};
// Entries in the guest's memory are up to date, but for those of queries.
SVGACmdStatus ReadbackCOTable(const ReadbackTable& c) {
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    if (c.type >= kSVGACOTables) {
        return SVGACmdStatus::Refused;
    }
    // No record means nothing to bring up to date; the answer then depends only on whether the
    // context is defined.
    if (SVGADXContext_Lookup(c.cid) == nullptr) {
        return SVGACmd_DoneIf(IsDefined(c.cid));
    }
    if (c.type == SVGA_COTABLE_DXQUERY) {
        SVGADXQuery_ReadbackContext(c.cid);
    }
    return SVGACmdStatus::Done;
}

constexpr SVGACmdRow kRows[] = {
    SVGACmd_ExactRow<Define>(SVGA_CMD_DX_DEFINE_CONTEXT, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Destroy>(SVGA_CMD_DX_DESTROY_CONTEXT, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Bind>(SVGA_CMD_DX_BIND_CONTEXT, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Readback>(SVGA_CMD_DX_READBACK_CONTEXT, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Invalidate>(SVGA_CMD_DX_INVALIDATE_CONTEXT, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetCOTable<Objects::Drop>>(SVGA_CMD_DX_SET_COTABLE, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<ReadbackCOTable>(SVGA_CMD_DX_READBACK_COTABLE, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetCOTable<Objects::Keep>>(SVGA_CMD_DX_GROW_COTABLE, SVGACmdNeeds::GrowOTable),
};
const SVGACmdRows rows(kRows);

}  // namespace
