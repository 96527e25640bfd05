// Transactions, and the commit: the only place that changes tuples.
#include <cinttypes>
#include <utility>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbInt.h"

namespace {

struct ActionInfo {
    const char* call;
    const char* verb;
    uint32_t peerFlag;
};
constexpr ActionInfo kActions[] = {
    {"Vmdb_Get", "Reading", VMDB_PEER_READ},
    {"Vmdb_Set", "Setting", VMDB_PEER_SET},
    {"Vmdb_Unset", "Unsetting", VMDB_PEER_UNSET},
};

VmdbError CheckUpdate(const VmdbDb* db, const VmdbUpdate& update, VmdbOrigin origin) {
    const auto number = static_cast<uint32_t>(update.action);
    if (number >= std::size(kActions)) {
        Warning("%s: Invalid update action: %u\n", "VmdbDbCommitUpdates", number);
        return VMDB_PIPE_BAD_TOKEN;
    }
    const ActionInfo& action = kActions[number];
    const char* const path = update.path.c_str();
    const VmdbSchemaNode* node = VmdbDbLookupSchema(db, update.path);
    if (node == nullptr) {
        Warning("[%s] %s unknown path: %s\n", action.call, action.verb, path);
        return VMDB_NO_SCHEMA;
    }
    const VmdbTupleState tuple = VmdbDbGetTuple(db, update.path);
    if (update.seq != tuple.generation + 1) {
        Warning("[%s] Stale data for path: %s (current value '%s' -> new value '%s') [%" PRIu64
                "->%" PRIu64 "]\n",
                action.call, path,
                tuple.isSet ? VmdbLoggedValue(node, tuple.value).c_str() : "_UNSET_",
                VmdbLoggedValue(node, update.value).c_str(), tuple.generation, update.seq);
        return VMDB_STALE;
    }
    if (origin == VmdbOrigin::Peer && (node->flags & action.peerFlag) == 0) {
        Warning("Attempt to violate field protection bit: %s\n", path);
        return VMDB_NO_PERMISSION;
    }
    return update.action == VmdbAction::Set
               ? VmdbDbCheckDataType(db, *node, update.path, update.value)
               : VMDB_SUCCESS;
}

void Apply(VmdbDb* db, const VmdbUpdate& update) {
    if (update.action == VmdbAction::Unset && VmdbUtil_IsElementPath(update.path)) {
        const auto element = VmdbSubtree(db->tuples, update.path);
        db->tuples.erase(element.begin(), element.end());
    } else if (update.action != VmdbAction::Get) {
        VmdbTuple& tuple = db->tuples[update.path];
        tuple.generation = update.seq;
        tuple.isSet = update.action == VmdbAction::Set;
        tuple.value.Assign(&db->pool, tuple.isSet ? update.value.value_or("") : "");
    }
}

// An element's removal must follow the unsets inside it, which would bring it back, and come
// before the sets that make it anew.
enum Stage { PlainUnsets, ElementUnsets, SetsAndReads, LocalOnly, StageCount };

Stage StageOf(const std::string& path, const VmdbPending& pending) {
    if (pending.localOnly) {
        return LocalOnly;
    }
    if (pending.action != VmdbAction::Unset) {
        return SetsAndReads;
    }
    return VmdbUtil_IsElementPath(path) ? ElementUnsets : PlainUnsets;
}

VmdbError CommitPending(VmdbCtx* context) {
    std::vector<VmdbUpdate> updates;
    updates.reserve(context->pending.size());
    for (int stage = 0; stage < StageCount; stage++) {
        for (auto& [path, pending] : context->pending) {
            if (StageOf(path, pending) == stage) {
                updates.push_back({pending.action, path, std::move(pending.tuple.value),
                                   pending.tuple.generation + 1, pending.localOnly,
                                   pending.readFirst});
            }
        }
    }
    return VmdbDbCommitUpdates(context, updates, VmdbOrigin::Local);
}

}  // namespace

VmdbTupleState VmdbDbGetTuple(const VmdbDb* db, std::string_view path) {
    const auto found = db->tuples.find(path);
    return found == db->tuples.end() ? VmdbTupleState() : found->second.State();
}

VmdbError VmdbDbCommitUpdates(VmdbCtx* context, std::span<const VmdbUpdate> updates,
                              VmdbOrigin origin) {
    const VmdbLockScope locked(context);
    for (const VmdbUpdate& update : updates) {
        VMDB_TRY(CheckUpdate(context->db, update, origin));
    }
    for (const VmdbUpdate& update : updates) {
        VMDB_TRY(VmdbCtxCheckAccess(context, update.path, update.action));
    }
    for (const VmdbUpdate& update : updates) {
        Apply(context->db, update);
    }
    VmdbDbNotifyUpdates(context, updates);
    return VMDB_SUCCESS;
}

VmdbError Vmdb_BeginTransaction(VmdbCtx* context) {
    const VmdbLockScope locked(context);
    return std::exchange(context->inTransaction, true) ? VMDB_IN_TRANSACTION : VMDB_SUCCESS;
}

VmdbError Vmdb_EndTransaction(VmdbCtx* context, VmdbEnd end) {
    const VmdbLockScope locked(context);
    if (!std::exchange(context->inTransaction, false)) {
        return end == VmdbEnd::Commit ? VMDB_NOT_IN_TRANSACTION : VMDB_FALSE;
    }
    const bool dirty = std::exchange(context->dirty, false);
    const VmdbError result =
        dirty && end == VmdbEnd::Commit ? CommitPending(context) : VMDB_SUCCESS;
    context->pending.clear();
    return result;
}

bool Vmdb_NotInTransaction(const VmdbCtx* context) {
    const VmdbLockScope locked(context);
    return !context->inTransaction;
}

VmdbPending& VmdbCtxTouch(VmdbCtx* context, const std::string& path) {
    const auto [record, isNew] = context->pending.try_emplace(path);
    if (isNew) {
        record->second.tuple = VmdbDbGetTuple(context->db, path);
    }
    return record->second;
}
