// Queries of DX contexts. Commands without a context's id act on the context that their buffer
// names. One that would change a query whose result is still to come waits for it.
#include <cstring>
#include <optional>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXQuery.h"

namespace {

// Handles the guest's commands for DX queries, from definition to readback. Define, Destroy, Bind
// and SetOffset edit the entry in the context's query table through ChangeEntry, which first drops
// the adapter's own copy of the query. Begin, End, Readback and Move work on the copy that
// SVGADXQuery_Get returns instead. BindAll and ReadbackAll name their context by cid and reach all
// of its queries at once. A handler that returns Retry has changed nothing yet, so it can be run
// again from its start.
constexpr uint32_t kStateBytes = sizeof(uint32_t);  // in front of a result

std::span<const uint8_t> AsBytes(const SVGADXQueryEntry& entry) {
    return {reinterpret_cast<const uint8_t*>(&entry), sizeof entry};
}

// The state and the result lie together from the offset on, so both have to fit: a result of 8
// bytes needs 12 bytes in the mob.
bool IsRoomForResult(uint32_t type, uint32_t mobid, uint32_t offset) {
    return SVGAMob_CoversRange(mobid, offset, kStateBytes + SVGA3dQuery_ResultSize(type));
}

struct QueryId {
    uint32_t id;
};

// Has change(entry) work on the guest's entry, and writes it if that is true. The adapter has
// nothing of the query then.
template <typename Change>
SVGACmdStatus ChangeEntry(uint32_t id, Change change) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // Nothing has been touched up to here, so the repeated command starts from the same entry.
    if (SVGADXQuery_WaitIfPending(context->cid, id)) {
        return SVGACmdStatus::Retry;
    }
    // The copy goes before the entry is read. If it stayed, it would still hold the values from
    // before the change. It goes even if the change is then refused.
    if (SVGADXQuery* const query = SVGADXQuery_Lookup(context->cid, id)) {
        SVGADXQuery_Remove(query);
    }
    std::optional entry = SVGADX_ReadEntry<SVGADXQueryEntry>(*context, SVGA_COTABLE_DXQUERY, id);
    // The order of the conditions matters. Without an entry, change isn't called, and when change
    // returns false, nothing is written. That is why a change may edit the entry first and judge
    // it afterwards, as Bind does.
    return SVGACmd_DoneIf(entry && change(&*entry) &&
                          SVGADX_WriteEntry(*context, SVGA_COTABLE_DXQUERY, id, AsBytes(*entry)));
}

struct DefineQuery {
    uint32_t id;
    uint32_t type;  // SVGA3dQuery
    uint32_t flags;
};
SVGACmdStatus Define(const DefineQuery& c) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    // The type is narrowed to a byte below. Without this limit, 256 would be stored as type 0.
    if (context == nullptr || c.type > SVGA3D_QUERY_OCCLUSION64 || c.flags > 1) {
        return SVGACmdStatus::Refused;
    }
    return ChangeEntry(c.id, [&](SVGADXQueryEntry* entry) {
        // A slot is free while its type is that of a default entry, so a query must be destroyed
        // before its id can be defined again. The assignment below replaces the whole entry, and
        // the fields that it doesn't name get their defaults, so nothing of an earlier query
        // stays.
        if (entry->type != SVGADXQueryEntry().type) {
            return false;
        }
        *entry = {
            .type = static_cast<uint8_t>(c.type), .state = SVGADX_QUERY_IDLE, .flags = c.flags};
        return true;
    });
}

SVGACmdStatus Destroy(const QueryId& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // ChangeEntry waits too, but SVGADXQuery_Destroy comes before it and must not meet a query
    // whose result is still to come.
    if (SVGADXQuery_WaitIfPending(context->cid, c.id)) {
        return SVGACmdStatus::Retry;
    }
    SVGADXQuery_Destroy(context, c.id);
    return ChangeEntry(c.id, [](SVGADXQueryEntry* entry) {
        // Read before the entry is cleared. For an id that was never defined this is false, and
        // the command is refused without a write.
        const bool isDefined = entry->type != SVGADXQueryEntry().type;
        *entry = {};
        return isDefined;
    });
}

// ---- Where the result goes ---------------------------------------------------------------------

struct BindQuery {
    uint32_t id;
    uint32_t mobid;
};
SVGACmdStatus Bind(const BindQuery& c) {
    return ChangeEntry(c.id, [&](SVGADXQueryEntry* entry) {
        entry->mobid = c.mobid;
        // The type comes from the guest's memory, so it is checked before SVGA3dQuery_ResultSize
        // gets it. On refusal the guest's entry keeps its old mob, as only the local copy was
        // changed.
        return entry->type <= SVGA3D_QUERY_OCCLUSION64 && IsRoomForResult(entry->type, c.mobid, 0);
    });
}

struct SetQueryOffset {
    uint32_t id;
    uint32_t offset;
};
SVGACmdStatus SetOffset(const SetQueryOffset& c) {
    return ChangeEntry(c.id, [&](SVGADXQueryEntry* entry) {
        entry->offset = c.offset;
        return entry->type <= SVGA3D_QUERY_OCCLUSION64;
    });
}

struct MoveQuery {
    uint32_t id;
    uint32_t mobid;
    uint32_t offset;
};
SVGACmdStatus Move(const MoveQuery& c) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    SVGADXQuery* const query = context == nullptr ? nullptr : SVGADXQuery_Get(*context, c.id);
    // The type in the entry decides how much room the new place must have. A move can't be used to
    // unbind: it needs a mob.
    if (query == nullptr || c.mobid == kSVGA3dNoId ||
        !IsRoomForResult(query->entry.type, c.mobid, c.offset)) {
        return SVGACmdStatus::Refused;
    }
    SVGADXQuery_Move(query, c.mobid, c.offset);
    return SVGACmdStatus::Done;
}

struct BindAllQueries {
    uint32_t cid;
    uint32_t mobid;
};
SVGACmdStatus BindAll(const BindAllQueries& c) {
    // Many queries may change here, so this waits for all fences instead of asking after a single
    // query.
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    const std::optional table = SVGADXContext_GetTableMob(c.cid, SVGA_COTABLE_DXQUERY);
    // The same mob goes to queries of different types. One check with the pipeline statistics
    // stands for them all, since the loop doesn't measure each entry.
    if (!table || !IsRoomForResult(SVGA3D_QUERY_PIPELINE_STATS, c.mobid, 0)) {
        return SVGACmdStatus::Refused;
    }
    // The copies would miss the new mob, which is written straight into the table's memory below.
    SVGADXQuery_RemoveContext(c.cid);
    const SVGAMobMapping mapping = SVGAMob_Map(*table, SVGA_MOB_READ_WRITE);
    if (!mapping) {
        return SVGACmdStatus::Refused;
    }
    // The division leaves out an incomplete entry at the end of the mob.
    for (uint32_t id = 0; id < mapping.Size() / sizeof(SVGADXQueryEntry); id++) {
        uint8_t* const place = mapping.Data() + id * sizeof(SVGADXQueryEntry);
        if (place[offsetof(SVGADXQueryEntry, type)] != SVGADXQueryEntry().type) {
            // Only the mob changes; the state, flags and offset of each defined query stay as they
            // are.
            memcpy(place + offsetof(SVGADXQueryEntry, mobid), &c.mobid, sizeof c.mobid);
        }
    }
    return SVGACmdStatus::Done;
}

// ---- Counting ----------------------------------------------------------------------------------

SVGACmdStatus Begin(const QueryId& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    if (SVGADXQuery_WaitIfPending(context->cid, c.id)) {
        return SVGACmdStatus::Retry;
    }
    SVGADXQuery* const query = SVGADXQuery_Get(*context, c.id);
    // A query needs a mob for its result, can't be begun twice, and can't be restarted while it is
    // the one that predicates drawing. SVGADXQuery_Begin stands last, so that it runs only when
    // all of this holds.
    if (query == nullptr || query->entry.mobid == kSVGA3dNoId ||
        query->entry.state == SVGADX_QUERY_ACTIVE || context->ids.predicationQueryId == c.id ||
        !SVGADXQuery_Begin(context, query)) {
        return SVGACmdStatus::Refused;
    }
    // Others begin with the next draw. These tell the time.
    const bool isTimer = query->entry.type == SVGA3D_QUERY_TIMESTAMP ||
                         query->entry.type == SVGA3D_QUERY_TIMESTAMP_DISJOINT;
    // No draw has to follow a timer, so the context is prepared for it at once. For other types
    // SVGADXContext_Prepare isn't called.
    return SVGACmd_DoneIf(!isTimer || SVGADXContext_Prepare(context, SVGADX_PREPARE_QUERY));
}

SVGACmdStatus End(const QueryId& c) {
    SVGADXContext* const context = SVGADX_GetCurrentContext();
    SVGADXQuery* const query = context == nullptr ? nullptr : SVGADXQuery_Get(*context, c.id);
    // Only a query that has begun and not yet ended can end.
    if (query == nullptr || query->entry.state != SVGADX_QUERY_ACTIVE) {
        return SVGACmdStatus::Refused;
    }
    SVGADXQuery_End(context, query);
    return SVGACmdStatus::Done;
}

SVGACmdStatus Readback(const QueryId& c) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    SVGADXQuery* const query = context == nullptr ? nullptr : SVGADXQuery_Get(*context, c.id);
    if (query == nullptr) {
        return SVGACmdStatus::Refused;
    }
    SVGADXQuery_Readback(query);
    return SVGACmdStatus::Done;
}

struct ContextId {
    uint32_t cid;
};
SVGACmdStatus ReadbackAll(const ContextId& c) {
    SVGADXQuery_ReadbackContext(c.cid);
    // The status tells only whether the context has a table of queries, not what became of each
    // one.
    return SVGACmd_DoneIf(SVGADXContext_GetTableMob(c.cid, SVGA_COTABLE_DXQUERY).has_value());
}

constexpr SVGACmdRow kRows[] = {
    SVGACmd_ExactRow<Define>(SVGA_CMD_DX_DEFINE_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Destroy>(SVGA_CMD_DX_DESTROY_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Bind>(SVGA_CMD_DX_BIND_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<SetOffset>(SVGA_CMD_DX_SET_QUERY_OFFSET, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Begin>(SVGA_CMD_DX_BEGIN_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<End>(SVGA_CMD_DX_END_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Readback>(SVGA_CMD_DX_READBACK_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<Move>(SVGA_CMD_DX_MOVE_QUERY, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<BindAll>(SVGA_CMD_DX_BIND_ALL_QUERIES, SVGACmdNeeds::DXContext),
    SVGACmd_ExactRow<ReadbackAll>(SVGA_CMD_DX_READBACK_ALL_QUERIES, SVGACmdNeeds::DXContext),
};
// The constructor links the rows into the list from which the reader's table is made, so nothing
// else has to mention this object.
const SVGACmdRows rows(kRows);

}  // namespace
