// Transactions, and the commit: the only place that changes tuples.
#include <cinttypes>
#include <utility>

#include "lib/log/log.h"
#include "lib/vmdb/cnxInt.h"

namespace {

// How the log words an action, and the flag that a schema node needs before a peer may do it.
struct ActionInfo {
    const char* call;
    const char* verb;
    uint32_t peerFlag;
};
// CheckUpdate indexes this by the number of the VmdbAction, so the order must follow that
// enumeration.
constexpr ActionInfo kActions[] = {
    {"Vmdb_Get", "Reading", VMDB_PEER_READ},
    {"Vmdb_Set", "Setting", VMDB_PEER_SET},
    {"Vmdb_Unset", "Unsetting", VMDB_PEER_UNSET},
};

// A peer that removes an element removes all that it can see there, and needs the right to.
VmdbError CheckRemoval(const VmdbCtx* context, std::string_view element) {
    for (const auto& [path, tuple] : VmdbSubtree(context->db->tuples, element)) {
        const VmdbSchemaNode* node = VmdbDbLookupSchema(context->db, path);
        // Skips what the peer doesn't have to answer for: entries without a value, the element
        // itself, values that it can't read, and commands inside the element. The cut keeps the
        // slash that ends the element, so that command arrays above it don't count: for element
        // /a/b/ and path /a/b/c/ it leaves /c/.
        if (!tuple.isSet || path == element || (node->flags & VMDB_PEER_READ) == 0 ||
            !VmdbUtil_FindCmdArray(path.substr(element.size() - 1)).empty()) {
            continue;
        }
        if ((node->flags & VMDB_PEER_UNSET) == 0) {
            Warning("Attempt to violate field protection bit: %s\n", std::string(path).c_str());
            return VMDB_NO_PERMISSION;
        }
        VMDB_TRY(VmdbCtxCheckAccess(context, path, VmdbAction::Unset));
    }
    return VMDB_SUCCESS;
}

// Whether an update's `seq` must directly follow the generation of the stored tuple.
enum class Generations { Checked, Ignored };

// Checks one update without changing anything, so that VmdbDbCommitUpdates can test the whole list
// before the first change.
VmdbError CheckUpdate(const VmdbCtx* context, const VmdbUpdate& update, VmdbOrigin origin,
                      Generations generations) {
    const VmdbDb* const db = context->db;
    // Unsigned, so that a negative number also fails the range check and can't index the table.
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
    // A tuple at generation 4 accepts only an update with `seq` 5. Reads are tested as well, so a
    // commit fails when something that it merely read has changed since.
    if (generations == Generations::Checked && update.seq != tuple.generation + 1) {
        Warning("[%s] Stale data for path: %s (current value '%s' -> new value '%s') [%" PRIu64
                "->%" PRIu64 "]\n",
                action.call, path,
                tuple.isSet ? VmdbLoggedValue(node, tuple.value).c_str() : "_UNSET_",
                VmdbLoggedValue(node, update.value).c_str(), tuple.generation, update.seq);
        return VMDB_STALE;
    }
    if (origin == VmdbOrigin::Peer) {
        // The schema flags bind peers alone. Local and publisher commits pass here, whatever the
        // flags say.
        if ((node->flags & action.peerFlag) == 0) {
            Warning("Attempt to violate field protection bit: %s\n", path);
            return VMDB_NO_PERMISSION;
        }
        if (update.action == VmdbAction::Unset && VmdbUtil_IsElementPath(update.path)) {
            VMDB_TRY(CheckRemoval(context, update.path));
        }
    }
    // The value of an unset isn't looked at, since nothing stores it.
    return update.action == VmdbAction::Set
               ? VmdbDbCheckDataType(db, *node, update.path, update.value)
               : VMDB_SUCCESS;
}

// An unset without a generation starts the count anew for the whole subtree. The values stay.
void ResetGenerations(VmdbDb* db, std::string_view path) {
    const auto subtree = VmdbSubtree(db->tuples, path);
    for (auto at = subtree.begin(); at != subtree.end();) {
        // The iterator moves on before the entry may be erased, which would invalidate it.
        const auto entry = at++;
        entry->second.generation = 0;
        // Such an entry was kept just for its generation and has no more use.
        if (!entry->second.isSet) {
            db->tuples.erase(entry, at);
        }
    }
}

bool RemovesElement(const VmdbUpdate& update) {
    // A `seq` of 0 marks the other kind of unset, which resets generations and leaves the values.
    return update.action == VmdbAction::Unset && update.seq != 0 &&
           VmdbUtil_IsElementPath(update.path);
}

void Apply(VmdbDb* db, const VmdbUpdate& update) {
    if (update.action == VmdbAction::Unset && update.seq == 0) {
        ResetGenerations(db, update.path);
    } else if (RemovesElement(update)) {
        const auto element = VmdbSubtree(db->tuples, update.path);
        // The generations below the element go too, so paths in an element made anew don't
        // continue the old count.
        db->tuples.erase(element.begin(), element.end());
    } else if (update.action != VmdbAction::Get) {
        VmdbTuple& tuple = db->tuples[update.path];
        // A plain unset leaves the entry in place with its new generation. If an unset took it
        // from 4 to 5, another writer who had seen 4 also comes with 5, where 6 is needed, and is
        // refused as stale.
        tuple.generation = update.seq;
        tuple.isSet = update.action == VmdbAction::Set;
        tuple.value.Assign(&db->pool, tuple.isSet ? update.value.value_or("") : "");
    }
}

// An element's removal must follow the unsets inside it, which would bring it back, and come
// before the sets that make it anew.
enum Stage { PlainUnsets, ElementUnsets, SetsAndReads, LocalOnly, StageCount };

// `localOnly` is tested first, so local changes come last whatever their action is.
Stage StageOf(const std::string& path, const VmdbPending& pending) {
    if (pending.localOnly) {
        return LocalOnly;
    }
    if (pending.action != VmdbAction::Unset) {
        return SetsAndReads;
    }
    return VmdbUtil_IsElementPath(path) ? ElementUnsets : PlainUnsets;
}

// Moves the values out of `context->pending`, which must be cleared afterwards.
std::vector<VmdbUpdate> TakePending(VmdbCtx* context, uintptr_t cookie) {
    std::vector<VmdbUpdate> updates;
    updates.reserve(context->pending.size());
    // One pass for each stage; within a stage the order of `pending` is kept.
    for (int stage = 0; stage < StageCount; stage++) {
        for (auto& [path, pending] : context->pending) {
            if (StageOf(path, pending) == stage) {
                // The generation is the one seen when the path was first touched. Seen at 4, it
                // gives 5; if someone else has brought the tuple to 5 by now, CheckUpdate wants 6
                // and the commit is stale.
                updates.push_back({pending.action, path, std::move(pending.tuple.value),
                                   pending.tuple.generation + 1, pending.localOnly,
                                   pending.readFirst, VMDB_SUCCESS, cookie});
            }
        }
    }
    return updates;
}

// The connection that the list goes to, or null for this database.
VmdbError FindTarget(const VmdbCtx* context, std::span<const VmdbUpdate> updates,
                     VmdbCnx** target) {
    *target = updates.empty() ? nullptr : VmdbDbFindMount(context->db, updates[0].path);
    // A commit goes to one place as a whole, since nothing here could undo one part if the other
    // failed.
    for (const VmdbUpdate& update : updates) {
        if (VmdbDbFindMount(context->db, update.path) != *target) {
            Warning("Distributed commit between %s and %s\n", updates[0].path.c_str(),
                    update.path.c_str());
            return VMDB_DISTRIBUTED_COMMIT;
        }
    }
    // TakePending puts local changes last, so when the first one is local, the whole list is. An
    // empty list has no target, and its first element isn't touched.
    if (*target != nullptr && (updates[0].localOnly || VmdbCnxServes(*target, context))) {
        *target = nullptr;
    }
    return VMDB_SUCCESS;
}

// Without the lock, so that the connection can wait for its peer.
VmdbError Forward(VmdbCnx* target, const VmdbCtx* context, std::span<const VmdbUpdate> updates,
                  VmdbCompletion completion) {
    // The lock is recursive, so the caller's thread may still hold it through Vmdb_Lock or an
    // outer scope after the scopes known here were released. Waiting for the peer would then block
    // the other users of the database.
    if (MXUser_IsCurThreadHoldingRecLock(context->db->lock.get())) {
        Warning("%s: %s is mounted and can't be changed under the lock\n", "VmdbDbCommitUpdates",
                updates[0].path.c_str());
        return VMDB_ALREADY_LOCKED;
    }
    const VmdbError result = VmdbCnxCommit(target, context, updates, completion);
    if (result == VMDB_NOT_SUBSCRIBED) {
        Warning("%s: Lost subscription.\n", "VmdbDbCommitUpdates");
        return VMDB_STALE;
    }
    return result;
}

}  // namespace

// A path without an entry gives a default state and no error.
VmdbTupleState VmdbDbGetTuple(const VmdbDb* db, std::string_view path) {
    const auto found = db->tuples.find(path);
    return found == db->tuples.end() ? VmdbTupleState() : found->second.State();
}

// Appends an unset for each value at or below the path, with the old value and the next
// generation. Entries that are already unset are left out.
void VmdbDbListUnsets(const VmdbDb* db, std::string_view path, std::vector<VmdbUpdate>* unsets) {
    for (const auto& [key, tuple] : VmdbSubtree(db->tuples, path)) {
        if (tuple.isSet) {
            unsets->push_back(
                {VmdbAction::Unset, std::string(key), tuple.State().value, tuple.generation + 1});
        }
    }
}

// The mount's own path counts as inside it, because `upper_bound` stops behind an equal key. With
// mounts /a/ and /c/, the path /b/x/ steps back to /a/, which isn't a prefix of it, so the result
// is null.
VmdbCnx* VmdbDbFindMount(const VmdbDb* db, std::string_view path) {
    // No mount lies below another, so that only the last one before the path can hold it.
    auto at = db->mounts.upper_bound(path);
    return at != db->mounts.begin() && path.starts_with((--at)->first) ? at->second : nullptr;
}

// Either all updates are applied or none: both check loops run over the whole list before anything
// changes. `held` is the caller's own scope, which is released too when the commit goes to a
// connection, so the caller can't count on the lock afterwards.
VmdbError VmdbDbCommitUpdates(VmdbCtx* context, std::span<const VmdbUpdate> updates,
                              VmdbOrigin origin, VmdbCompletion completion, VmdbLockScope* held) {
    VmdbLockScope locked(context);
    VmdbCnx* found;
    VMDB_TRY(FindTarget(context, updates, &found));
    // Shared, because the mount may go away once the lock is released.
    const std::shared_ptr<VmdbCnx> target = found != nullptr ? VmdbCnxShare(found) : nullptr;
    const Generations generations = target != nullptr || origin == VmdbOrigin::Publisher
                                        ? Generations::Ignored
                                        : Generations::Checked;
    for (const VmdbUpdate& update : updates) {
        VMDB_TRY(CheckUpdate(context, update, origin, generations));
    }
    // A loop of its own, so that a bad or stale update anywhere in the list is reported before a
    // denied access.
    for (const VmdbUpdate& update : updates) {
        VMDB_TRY(VmdbCtxCheckAccess(context, update.path, update.action));
    }
    if (target == nullptr) {
        VmdbDb_ApplyUpdates(context->db, context, origin, updates);
        return VMDB_SUCCESS;
    }
    // The lock counts its holders, so this scope and the caller's must both let go before Forward
    // may wait.
    locked.Release();
    if (held != nullptr) {
        held->Release();
    }
    return Forward(target.get(), context, updates, completion);
}

void VmdbDb_ApplyUpdates(VmdbDb* db, const VmdbCtx* committer, VmdbOrigin origin,
                         std::span<const VmdbUpdate> updates) {
    const VmdbLockScope locked(db);
    // Whoever removes an element also unsets the values there, as far as he knows them. Callbacks
    // hear of the others too, or they would keep them. Nobody follows what becomes of a command.
    std::vector<VmdbUpdate> unlisted;
    for (const VmdbUpdate& update : updates) {
        // The list must be made before Apply erases the values.
        if (RemovesElement(update) && VmdbUtil_FindCmdArray(update.path).empty()) {
            VmdbDbListUnsets(db, update.path, &unlisted);
        }
        Apply(db, update);
    }
    // These go first. If the element is removed and made anew in one commit, a callback's queue
    // keeps the latest update of a path, which must be the new set and not this unset. The lock
    // keeps other threads from taking a batch between the two calls.
    VmdbDbNotifyUpdates(db, committer, origin, unlisted);
    VmdbDbNotifyUpdates(db, committer, origin, updates);
}

VmdbError Vmdb_BeginTransaction(VmdbCtx* context) {
    const VmdbLockScope locked(context);
    // A second begin reports the open transaction and leaves it as it is.
    return std::exchange(context->inTransaction, true) ? VMDB_IN_TRANSACTION : VMDB_SUCCESS;
}

// Ends the transaction in any case. After a failed commit the pending changes are gone as well,
// and the caller has to begin again and repeat them.
VmdbError VmdbCtxEnd(VmdbCtx* context, VmdbEnd end, VmdbCompletion completion, uintptr_t cookie,
                     VmdbLockScope* held) {
    if (!std::exchange(context->inTransaction, false)) {
        // Ending without a transaction is an error for a commit, but just VMDB_FALSE otherwise.
        return end == VmdbEnd::Commit ? VMDB_NOT_IN_TRANSACTION : VMDB_FALSE;
    }
    const std::vector<VmdbUpdate> updates = TakePending(context, cookie);
    context->pending.clear();
    // The exchange stands first, so that an abort clears `dirty` too. If it wasn't set, a commit
    // has nothing to do, even when paths were touched.
    return std::exchange(context->dirty, false) && end == VmdbEnd::Commit
               ? VmdbDbCommitUpdates(context, updates, VmdbOrigin::Local, completion, held)
               : VMDB_SUCCESS;
}

// Hands its own lock scope down, so that a commit to a mounted path can release it.
VmdbError Vmdb_EndTransaction(VmdbCtx* context, VmdbEnd end) {
    VmdbLockScope locked(context);
    return VmdbCtxEnd(context, end, VmdbCompletion::Awaited, 0, &locked);
}

// The cookie is put into all updates of the commit, and the connection is told not to wait for
// completion.
VmdbError VmdbCtxEndAsync(VmdbCtx* context, VmdbEnd end, uintptr_t cookie) {
    VmdbLockScope locked(context);
    return VmdbCtxEnd(context, end, VmdbCompletion::Later, cookie, &locked);
}

bool Vmdb_NotInTransaction(const VmdbCtx* context) {
    const VmdbLockScope locked(context);
    return !context->inTransaction;
}

// The first touch in a transaction records the tuple, and later ones return the same record. The
// stale check thus compares with what the transaction saw first. The reference holds until the
// transaction ends. Takes no lock itself.
VmdbPending& VmdbCtxTouch(VmdbCtx* context, const std::string& path) {
    const auto [record, isNew] = context->pending.try_emplace(path);
    if (isNew) {
        record->second.tuple = VmdbDbGetTuple(context->db, path);
    }
    return record->second;
}
