/*
 * Keeps records of the guest's queries in one table, keyed by context and id, and moves their
 * counts between guest memory and the renderer. SVGADXQuery_Get makes a record from the guest's
 * entry, the begin and end commands change its state, and SVGADXQuery_Realize brings the
 * renderer's query to that state before a draw. An ended query goes through a fence effect that
 * first stores the result and later writes the word that announces it. Unloading takes the count
 * back into the record, so a query can go on later with another renderer's query. The table and
 * the pending list are shared by all contexts.
 */
#include "devices/svga/dx/svgaDXQuery.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/dx/svgaDXKind.h"
#include "devices/svga/svga.h"
#include "lib/panic/panic.h"
#include "lib/svga/svgaObjectTable.h"
#include "mks/main/mksLocks.h"

namespace {

constexpr uint32_t kMaxQueries = 4096;
constexpr uint32_t kStateBytes = sizeof(uint32_t);  // in front of the result

SVGAObjectTable<SVGADXQuery> queries;

// The function may delete the query it is given, as SVGADXQuery_Remove does, so the iteration must
// not depend on that record afterwards.
template <typename Function>
void ForEachQuery(Function function) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(queries);
    while (SVGADXQuery* const query = SVGAObjectTable_IterNext(queries, &iter)) {
        function(query);
    }
}
template <typename Function>
void ForEachQueryOf(uint32_t cid, Function function) {
    ForEachQuery([=](SVGADXQuery* query) {
        if (query->cid == cid) {
            function(query);
        }
    });
}

uint32_t ResultSize(const SVGADXQuery& query) { return SVGA3dQuery_ResultSize(query.entry.type); }

// ---- Results that the guest waits for ----------------------------------------------------------

// With more than this, commands wait.
constexpr uint32_t kMaxPending = 956;

// Queries that have ended, in that order. The token is that of the entry which will tell the guest.
struct Pending {
    uint32_t key;
    SVGAFenceToken token;
};
std::vector<Pending> pending;
bool hasEnded;  // one of them has since the last look at the queues

// ---- The result's place ------------------------------------------------------------------------

SVGAMobMapping MapResult(const SVGADXQuery& query, SVGAMobAccess access) {
    // The state word lies at the entry's offset and the result directly behind it, so a result of
    // 8 bytes needs a range of 4 + 8 = 12. Without a mapping, the callers leave memory and record
    // as they are.
    return SVGAMob_MapRange(query.entry.mobid, access, query.entry.offset,
                            kStateBytes + ResultSize(query));
}

void LoadResult(SVGADXQuery* query) {
    if (const SVGAMobMapping mapping = MapResult(*query, SVGA_MOB_READ)) {
        memcpy(query->result.data(), mapping.Data() + kStateBytes, ResultSize(*query));
    }
}

void StoreResult(const SVGADXQuery& query) {
    if (const SVGAMobMapping mapping = MapResult(query, SVGA_MOB_READ_WRITE)) {
        // Only the bytes behind the state word are written. The guest could otherwise take a
        // result for complete before its turn.
        memcpy(mapping.Data() + kStateBytes, query.result.data(), ResultSize(query));
    }
}

void WriteState(const SVGADXQuery& query, uint32_t state) {
    if (const SVGAMobMapping mapping = SVGAMob_MapRange(query.entry.mobid, SVGA_MOB_READ_WRITE,
                                                        query.entry.offset, kStateBytes)) {
        memcpy(mapping.Data(), &state, sizeof state);
    }
}

// ---- The renderer's query ----------------------------------------------------------------------

void ReadHostResult(SVGADXQuery* query) {
    // Fetch holds this lock already, so the scope has to nest. If the result isn't there at the
    // first try, a fence is inserted and waited for, and the result is asked for again.
    const MKSLockScope lock;
    query->result = {};
    if (!mksRenderOps.active.DXGetQueryResult(query->hostId, query->result.data())) {
        MKSRenderOps_WaitFence(MKSRenderOps_InsertFence());
        (void)mksRenderOps.active.DXGetQueryResult(query->hostId, query->result.data());
    }
}

enum class Then { Stop, GoOn };

// Takes over what the renderer has counted. With GoOn an active query counts further.
void Fetch(SVGADXQuery* query, Then then) {
    // Without a renderer's query the record already has the latest count.
    if (query->hostId == kSVGA3dNoId) {
        return;
    }
    const MKSLockScope lock;
    // A running query has to be ended before its result can be read. One that was only defined has
    // counted nothing new, so the record's result stays.
    if (query->host == SVGADXHostQuery::Begun) {
        mksRenderOps.active.DXEndQuery(query->hostId);
        query->host = SVGADXHostQuery::Ended;
    }
    if (query->host == SVGADXHostQuery::Ended) {
        ReadHostResult(query);
    }
    query->host = SVGADXHostQuery::Fetched;
    if (then == Then::GoOn && query->entry.state == SVGADX_QUERY_ACTIVE) {
        mksRenderOps.active.DXBeginQuery(query->hostId);
        query->host = SVGADXHostQuery::Begun;
    }
}

// The same, and the guest gets the result of a query that has ended. Only the word that tells it so
// follows in its turn.
void Complete(SVGADXQuery* query, Then then) {
    Fetch(query, then);
    // This also holds without a renderer's query: the count in the record then becomes the result.
    // The state changes here, so a second call doesn't store it again.
    if (query->entry.state == SVGADX_QUERY_PENDING) {
        query->entry.state = SVGADX_QUERY_FINISHED;
        StoreResult(*query);
    }
}

void Delete(SVGADXQuery* query) {
    const uint32_t key = SVGADXKind_Key(query->cid, query->id);
    SVGAObjectTable_Delete(&queries, key, SVGADXKind_Hash(key));
}

// The query isn't active any more.
void Forget(SVGADXContext* context, uint32_t id) {
    // Each place that holds the id is emptied, and nothing happens if there is none.
    std::ranges::replace(context->activeQueryIds, id, kSVGA3dNoId);
}

// ---- Ended queries -----------------------------------------------------------------------------

SVGADXQuery* GetQueryOf(const SVGAFenceEffect& effect) {
    // Undoes SVGADXKind_Key: context 3 and query 5 give the key 0x30005, from which 3 and 5 are
    // taken again. The effect carries the key and not a pointer, since the record may be gone by
    // then. A record that was removed meanwhile has been written back as finished, so it can be
    // made anew.
    const auto key = static_cast<uint32_t>(effect.data[0]);
    const SVGADXContext* const context = SVGADX_GetContext(key >> 16);
    return context == nullptr ? nullptr : SVGADXQuery_Get(*context, key & kSVGADXMaxId);
}

void FetchEnded(SVGAFenceEffect* effect) {
    // The query leaves the list before its result is taken over, even if its context or record
    // can't be found any more.
    const auto entry = std::ranges::find(pending, effect->data[0], &Pending::key);
    if (entry != pending.end()) {
        pending.erase(entry);
    }
    if (SVGADXQuery* const query = GetQueryOf(*effect)) {
        Complete(query, Then::Stop);
    }
}

void DeliverEnded(const SVGAFenceEffect& effect) {
    constexpr uint32_t kResultIsThere = 1;
    const SVGADXQuery* const query = GetQueryOf(effect);
    // A query that was begun again or destroyed since then isn't finished, and its state word must
    // not be set.
    if (query != nullptr && query->entry.state == SVGADX_QUERY_FINISHED) {
        WriteState(*query, kResultIsThere);
    }
}

void AddPending(uint32_t key) {
    // The renderer's sync is added before the effect that relies on it.
    SVGAFence_AddHostSync();
    SVGAFenceEffect effect;
    effect.fetch = FetchEnded;
    effect.deliver = DeliverEnded;
    effect.data[0] = key;
    pending.push_back({key, SVGAFence_AddEffect(effect)});
    if (pending.size() > kMaxPending) {
        // The entry just added may be the 957th. Waiting for the oldest one lets FetchEnded take
        // it off the list, which keeps the list bounded.
        SVGAFence_WaitToken(pending.front().token);
    }
    hasEnded = true;
}

}  // namespace

void SVGADXQuery_Init() {
    SVGAObjectTable_Init(&queries, kMaxQueries, SVGADXKind_CountPages, OvhdUser_SvgaDXQueryTable);
    pending.clear();
    hasEnded = false;
}

void SVGADXQuery_Exit() { SVGAObjectTable_Destroy(&queries); }

bool SVGADXQuery_Check(uint32_t id, const SVGADXQueryEntry& entry) {
    // A pending state is refused because this code doesn't write one to the guest's entry:
    // Complete turns it into a finished one before SVGADXQuery_Readback copies the entry.
    return id <= kSVGADXMaxId && entry.type <= SVGA3D_QUERY_OCCLUSION64 &&
           entry.state <= SVGADX_QUERY_FINISHED && entry.state != SVGADX_QUERY_PENDING &&
           entry.flags <= 1 && entry.reserved[0] == 0 && entry.reserved[1] == 0;
}

SVGADXQuery* SVGADXQuery_Lookup(uint32_t cid, uint32_t id) {
    if (cid > kSVGADXMaxId || id > kSVGADXMaxId) {
        return nullptr;
    }
    const uint32_t key = SVGADXKind_Key(cid, id);
    return SVGAObjectTable_Lookup(queries, key, SVGADXKind_Hash(key));
}

SVGADXQuery* SVGADXQuery_Get(const SVGADXContext& context, uint32_t id) {
    if (SVGADXQuery* const query = SVGADXQuery_Lookup(context.cid, id)) {
        return query;
    }
    const std::optional entry =
        SVGADX_ReadEntry<SVGADXQueryEntry>(context, SVGA_COTABLE_DXQUERY, id);
    // The entry and the context must agree: an active query has to be among the context's active
    // ids, and one that isn't active must not be.
    if (!entry || !SVGADXQuery_Check(id, *entry) ||
        (entry->state == SVGADX_QUERY_ACTIVE) !=
            (std::ranges::find(context.activeQueryIds, id) != context.activeQueryIds.end())) {
        return nullptr;
    }
    // Makes room by removing all queries, so pointers to other records are invalid after a call of
    // SVGADXQuery_Get. A table of capacity 0 passes this test too, and SVGADXQuery_RemoveAll then
    // skips the clearing.
    if (queries.used == queries.capacity) {
        SVGADXQuery_RemoveAll();
    }
    const uint32_t key = SVGADXKind_Key(context.cid, id);
    SVGADXQuery* const query = SVGAObjectTable_Create(&queries, key, SVGADXKind_Hash(key));
    if (query == nullptr) {
        return nullptr;
    }
    query->cid = context.cid;
    query->id = id;
    query->entry = *entry;
    // An active query continues from the count stored earlier, and a finished one keeps its
    // result. An idle one starts with zeros.
    if (entry->state != SVGADX_QUERY_IDLE) {
        LoadResult(query);
    }
    if (SVGADXKind_IsHalfUsed(queries)) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    return query;
}

bool SVGADXQuery_Realize(SVGADXContext* context, SVGADXQuery* query) {
    if (!SVGADXContext_EnsureHost(context)) {
        return false;
    }
    const MKSLockScope lock;
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    if (query->hostId == kSVGA3dNoId) {
        // The earlier count is handed over with the new query. That is why ReadHostResult can
        // replace the record's result instead of adding to it.
        query->hostId = ops.DXCreateQuery(context->hostCid, query->entry.type, query->entry.flags,
                                          query->result.data());
        if (query->hostId == kSVGA3dNoId) {
            return false;
        }
        query->host = SVGADXHostQuery::Defined;
    }
    const bool isActive = query->entry.state == SVGADX_QUERY_ACTIVE;
    const bool hasEndedQuery =
        query->entry.state == SVGADX_QUERY_PENDING || query->entry.state == SVGADX_QUERY_FINISHED;
    // An active query is begun unless it is running already. One that has ended but was just
    // created is begun and ended at once, so that the renderer has a completed query, for
    // predication for example.
    if ((isActive && query->host != SVGADXHostQuery::Begun) ||
        (hasEndedQuery && query->host == SVGADXHostQuery::Defined)) {
        ops.DXBeginQuery(query->hostId);
        query->host = SVGADXHostQuery::Begun;
    }
    if (hasEndedQuery && query->host == SVGADXHostQuery::Begun) {
        ops.DXEndQuery(query->hostId);
        query->host = SVGADXHostQuery::Ended;
    }
    // The context's predicate has to follow the renderer's id, which is another one after the
    // query was unloaded and created again.
    if (context->ids.predicationQueryId == query->id &&
        context->state.predicationQueryId != query->hostId) {
        context->state.predicationQueryId = query->hostId;
        context->dirty.groups |= SVGADX_DIRTY_PREDICATION;
    }
    return true;
}

void SVGADXQuery_Unload(SVGADXQuery* query) {
    if (query->hostId == kSVGA3dNoId) {
        return;
    }
    // The count is taken over while the renderer's query still exists. If the query had ended, its
    // result goes to the guest here as well.
    Complete(query, Then::Stop);
    if (SVGADXContext* const context = SVGADXContext_Lookup(query->cid)) {
        // The next draw has to realize the query again, and the context must not keep the id of a
        // predicate that is about to be destroyed.
        context->prepared &= ~(SVGADX_PREPARED_QUERIES | SVGADX_PREPARED_PREDICATION);
        if (context->state.predicationQueryId == query->hostId) {
            context->state.predicationQueryId = kSVGA3dNoId;
            context->dirty.groups |= SVGADX_DIRTY_PREDICATION;
        }
    }
    query->host = SVGADXHostQuery::None;
    const MKSLockScope lock;
    mksRenderOps.active.DXDestroyQuery(std::exchange(query->hostId, kSVGA3dNoId));
}

void SVGADXQuery_Readback(SVGADXQuery* query) {
    Complete(query, Then::GoOn);
    if (const SVGADXContext* const context = SVGADXContext_Lookup(query->cid)) {
        if (const SVGAMobMapping entry = SVGADX_GetCOTableEntry(*context, SVGA_COTABLE_DXQUERY,
                                                                query->id, SVGA_MOB_READ_WRITE)) {
            memcpy(entry.Data(), &query->entry, sizeof query->entry);
        }
    }
    // Complete has stored the result if the query was pending, and that of a finished one is in
    // place. For an active query this saves the count so far, from which SVGADXQuery_Get can go
    // on.
    if (query->entry.state != SVGADX_QUERY_FINISHED) {
        StoreResult(*query);
    }
}

void SVGADXQuery_Remove(SVGADXQuery* query) {
    SVGADXQuery_Unload(query);
    SVGADXQuery_Readback(query);
    Delete(query);
}

void SVGADXQuery_Destroy(SVGADXContext* context, uint32_t id) {
    if (SVGADXQuery* const query = SVGADXQuery_Lookup(context->cid, id)) {
        SVGADXQuery_Unload(query);
        Delete(query);
    }
    // This is done even without a record, because the context can name a query that hasn't been
    // looked up yet.
    Forget(context, id);
    if (context->ids.predicationQueryId == id) {
        context->ids.predicationQueryId = kSVGA3dNoId;
    }
}

// ---- Commands ----------------------------------------------------------------------------------

bool SVGADXQuery_Begin(SVGADXContext* context, SVGADXQuery* query) {
    // A free place is looked for before anything is changed, so a refusal leaves the query as it
    // was.
    const auto place = std::ranges::find(context->activeQueryIds, kSVGA3dNoId);
    if (place == context->activeQueryIds.end()) {
        return false;
    }
    // The renderer's query has counted for the last time.
    query->entry.state = SVGADX_QUERY_IDLE;
    SVGADXQuery_Unload(query);
    *place = query->id;
    query->entry.state = SVGADX_QUERY_ACTIVE;
    query->result = {};
    WriteState(*query, 0);
    // SVGADXQuery_Unload clears this bit only if there was a renderer's query, so it is cleared
    // here in any case.
    context->prepared &= ~SVGADX_PREPARED_QUERIES;
    return true;
}

void SVGADXQuery_End(SVGADXContext* context, SVGADXQuery* query) {
    // If nothing was drawn since the begin command, there may be no running query. The record's
    // result, set to zeros by SVGADXQuery_Begin, is then what the guest gets.
    if (query->host == SVGADXHostQuery::Begun) {
        const MKSLockScope lock;
        mksRenderOps.active.DXEndQuery(query->hostId);
        query->host = SVGADXHostQuery::Ended;
    }
    Forget(context, query->id);
    query->entry.state = SVGADX_QUERY_PENDING;
    AddPending(SVGADXKind_Key(query->cid, query->id));
}

bool SVGADXQuery_WaitIfPending(uint32_t cid, uint32_t id) {
    if (cid > kSVGADXMaxId || id > kSVGADXMaxId) {
        return false;
    }
    const auto entry = std::ranges::find(pending, SVGADXKind_Key(cid, id), &Pending::key);
    if (entry == pending.end()) {
        return false;
    }
    SVGAFence_WaitToken(entry->token);
    return true;
}

void SVGADXQuery_Move(SVGADXQuery* query, uint32_t mobid, uint32_t offset) {
    constexpr uint32_t kUnknown = 2;
    uint32_t state = kUnknown;
    // The state word is read from the old place before the entry changes, and is carried to the
    // new one. If the old place can't be mapped, the new one gets 2.
    if (const SVGAMobMapping mapping = MapResult(*query, SVGA_MOB_READ)) {
        memcpy(&state, mapping.Data(), sizeof state);
    }
    query->entry.mobid = mobid;
    query->entry.offset = offset;
    if (query->entry.state == SVGADX_QUERY_IDLE || query->entry.state == SVGADX_QUERY_FINISHED) {
        StoreResult(*query);
    }
    WriteState(*query, state);
}

void SVGADXQuery_DeliverEnded() {
    // The flag is cleared by the look itself, so further draws don't sync again until another
    // query has ended.
    if (std::exchange(hasEnded, false) && !pending.empty()) {
        SVGAFence_SyncAndProcess();
    }
}

// ---- All of them -------------------------------------------------------------------------------

void SVGADXQuery_ReadbackAll() { ForEachQuery(SVGADXQuery_Readback); }

void SVGADXQuery_RemoveAll() {
    ForEachQuery(SVGADXQuery_Remove);
    // Deleting the records one by one isn't taken to make the table unused, so it is cleared too.
    // A table without capacity has nothing to clear.
    if (queries.capacity != 0) {
        SVGAObjectTable_Clear(&queries);
    }
}

void SVGADXQuery_ReadbackContext(uint32_t cid) { ForEachQueryOf(cid, SVGADXQuery_Readback); }
void SVGADXQuery_RemoveContext(uint32_t cid) { ForEachQueryOf(cid, SVGADXQuery_Remove); }
void SVGADXQuery_DropContext(uint32_t cid) {
    ForEachQueryOf(cid, [](SVGADXQuery* query) {
        query->entry.mobid = kSVGA3dNoId;  // nothing is written any more
        SVGADXQuery_Unload(query);
        Delete(query);
    });
}
void SVGADXQuery_UnloadContext(uint32_t cid) { ForEachQueryOf(cid, SVGADXQuery_Unload); }

void SVGADXQuery_Maintain() {
    if (SVGADXKind_IsHalfUsed(queries)) {
        SVGADXQuery_RemoveAll();
    }
}
