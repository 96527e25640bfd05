// Callbacks: their registration, how a commit queues its changes on them, and their delivery.
#include <utility>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/vmdb/vmdbInt.h"

namespace {

// Takes what the next call gets. False when no call is due.
bool TakeBatch(VmdbCallback* callback, std::vector<VmdbUpdate>* batch, VmdbCtxParams* params) {
    const VmdbCtx* context = callback->context;
    const VmdbLockScope locked(context);
    // The lock is held from here to the return. `removed` must be tested again because
    // VmdbCtxFireCallbacks works on a copy of the registrations. A hold leaves `pending` set, so
    // the call is put off and not lost.
    if (!callback->pending || callback->removed ||
        (context->holdCount > 0 && (callback->flags & VMDB_CB_HOLDABLE))) {
        return false;
    }
    *params = context->params;
    batch->clear();
    auto& queue = callback->updates;
    // Replaced values are older than what `updates` holds, so they go out first, one to a call.
    // With VMDB_CB_EACH_VALUE, setting a path to 1, 2 and 3 before a delivery gives three calls: 1
    // and 2 from here, then 3 from `updates`.
    if (!callback->replaced.empty()) {
        batch->push_back(std::move(callback->replaced.front()));
        callback->replaced.pop_front();
    } else if (!queue.empty()) {
        // One call gets the changes below a single ancestor, cut at the depth of the callback's
        // own path. Changes below other ancestors wait for the next round of the loop in
        // VmdbCtxFireCallbacks.
        const auto range = VmdbSubtree(
            queue, VmdbUtil_Ancestor(queue.begin()->first, VmdbUtil_Depth(callback->path)));
        for (auto& [path, update] : range) {
            batch->push_back(std::move(update));
        }
        queue.erase(range.begin(), range.end());
    }
    // Without VMDB_CB_UPDATES nothing is ever queued, so this clears the mark and the call gets an
    // empty batch.
    callback->pending = !queue.empty() || !callback->replaced.empty();
    return true;
}

void Queue(VmdbCallback* callback, const VmdbUpdate& update) {
    VmdbUpdate& latest = callback->updates[update.path];
    // Only a set that follows a set with another value is kept apart. An equal value merges with
    // the earlier one, and an unset overwrites the set before it even for callbacks that want each
    // value.
    if ((callback->flags & VMDB_CB_EACH_VALUE) != 0 && latest.action == VmdbAction::Set &&
        update.action == VmdbAction::Set && latest.value != update.value) {
        callback->replaced.push_back(std::move(latest));
    }
    latest = update;
}

// The committer has removed an element. What it hasn't heard of yet has gone along.
void ForgetRemoved(VmdbCallback* callback, const VmdbUpdate& update) {
    if ((callback->flags & VMDB_CB_UPDATES) && update.action == VmdbAction::Unset &&
        VmdbUtil_IsElementPath(update.path)) {
        const auto below = VmdbSubtree(callback->updates, update.path);
        callback->updates.erase(below.begin(), below.end());
        // `replaced` is in order of arrival and not sorted by path, so it has to be searched from
        // end to end.
        std::erase_if(callback->replaced, [&](const VmdbUpdate& replaced) {
            return replaced.path.starts_with(update.path);
        });
        // If the removal emptied both queues, a mark left standing would cause a call with nothing
        // in it.
        callback->pending = !callback->updates.empty() || !callback->replaced.empty();
    }
}

}  // namespace

// A context without a poll entry isn't signalled. Its callbacks stay pending until
// VmdbCtxFireCallbacks runs or VmdbCtxSetPollFn attaches a poll, which wakes it again.
void VmdbDbWakeCtx(const VmdbCtx* context) {
    if (context->workEntry != nullptr) {
        WQPoolSignal(context->workEntry.get());
    }
}

void VmdbDbNotifyUpdates(VmdbDb* db, const VmdbCtx* committer, VmdbOrigin origin,
                         std::span<const VmdbUpdate> updates) {
    // The committer isn't told of its own changes when they came from elsewhere than a local
    // commit, or when it asked for that. With a null committer nobody is left out.
    const VmdbCtx* const unconcerned =
        committer != nullptr && (origin != VmdbOrigin::Local || committer->params.ignoreOwnCommits)
            ? committer
            : nullptr;
    for (const VmdbUpdate& update : updates) {
        if (update.action == VmdbAction::Get) {
            continue;
        }
        const bool commandUnset =
            update.action == VmdbAction::Unset && !VmdbUtil_FindCmdArray(update.path).empty();
        db->callbacks.ForEachMatch(update.path, [&](VmdbCallback* callback, bool exact) {
            if ((commandUnset && !(callback->flags & VMDB_CB_CMD_UNSETS)) ||
                (!exact && !(callback->flags & VMDB_CB_SUBTREE))) {
                return;
            }
            if (callback->context == unconcerned) {
                ForgetRemoved(callback, update);
                return;
            }
            if (callback->flags & VMDB_CB_UPDATES) {
                Queue(callback, update);
            }
            // Only the change from idle to pending wakes the context; further updates join the
            // delivery that is already due. That is why whatever holds a delivery back must wake
            // the context itself afterwards, as Vmdb_HoldCallbacks does.
            if (!std::exchange(callback->pending, true)) {
                VmdbDbWakeCtx(callback->context);
            }
        });
    }
    // Waiting contexts are woken whatever the paths are, even by an empty list, so they have to
    // look for themselves whether their change has come.
    for (const VmdbCtx* context : db->waiting) {
        VmdbDbWakeCtx(context);
    }
}

// Runs the due callbacks on the calling thread. False means that the context was freed meanwhile,
// and the caller must not touch it again.
bool VmdbCtxFireCallbacks(VmdbCtx* context) {
    // A callback may free the context or remove registrations.
    const std::shared_ptr<VmdbCtx> keptAlive = context->shared_from_this();
    VmdbLockScope locked(context);
    // The copy lets callbacks register and unregister while the loop runs, and keeps the entries
    // alive. A registration added meanwhile isn't in it.
    const auto registrations = context->registrations;
    locked.Release();

    std::vector<VmdbUpdate> batch;
    VmdbCtxParams params;
    // The latest registration is served first.
    for (const auto& callback : std::views::reverse(registrations)) {
        while (TakeBatch(callback.get(), &batch, &params)) {
            // `params` was read along with the batch, so a callback that changes the context's
            // parameters affects the very next call.
            void* const clientData =
                callback->clientData != nullptr ? callback->clientData : params.clientData;
            if (params.dispatch != nullptr) {
                params.dispatch(clientData, callback->function, batch);
            } else {
                callback->function(clientData, batch);
            }
            // One call tells such a callback all there is. Leaving the loop also keeps one whose
            // own commit marks it pending again from being called here without end.
            if (!(callback->flags & VMDB_CB_UPDATES)) {
                break;
            }
        }
    }
    const VmdbLockScope lockedAgain(context);
    // Vmdb_FreeCtx takes `self` away. `keptAlive` was declared first and so goes last, after this
    // lock is released.
    return context->self != nullptr;
}

VmdbError Vmdb_RegisterCallback(VmdbCtx* context, std::string_view path, uint32_t flags,
                                VmdbCallbackFn callback) {
    return VmdbCtxAddRegistration(context, path, flags, callback, nullptr);
}

// The path is joined to the current one but not resolved through cross references. The same path
// and function may be registered twice and then get two calls. A null `clientData` stands for the
// one in the context's parameters at delivery.
VmdbError VmdbCtxAddRegistration(VmdbCtx* context, std::string_view path, uint32_t flags,
                                 VmdbCallbackFn callback, void* clientData) {
    const VmdbLockScope locked(context);
    const auto whole = VmdbUtil_JoinPath(context->currentPath, path);
    if (!whole || VmdbDbLookupSchema(context->db, *whole) == nullptr) {
        const VmdbError error = whole ? VMDB_NO_SCHEMA : VMDB_BAD_PATH;
        Warning("Vmdb_RegisterCallback failed: %s (%s)\n", std::string(path).c_str(),
                Vmdb_GetErrorText(error));
        return error;
    }
    context->registrations.emplace_back(
        new VmdbCallback{context, *whole, flags, callback, clientData});
    // The database keeps a bare pointer, while the context's list owns the entry. Whoever drops an
    // entry from the list must remove it here first.
    context->db->callbacks.Add(*whole, context->registrations.back().get());
    return VMDB_SUCCESS;
}

VmdbError Vmdb_UnregisterCallback(VmdbCtx* context, std::string_view path, VmdbCallbackFn callback,
                                  std::vector<VmdbUpdate>* undelivered) {
    const VmdbLockScope locked(context);
    const auto whole = VmdbUtil_JoinPath(context->currentPath, path);
    if (!whole) {
        return VMDB_BAD_PATH;
    }
    auto& list = context->registrations;
    // The search runs backwards, so of several equal registrations the latest goes, and just that
    // one.
    for (auto at = list.end(); at != list.begin();) {
        VmdbCallback* const entry = (--at)->get();
        if (entry->path == *whole && entry->function == callback) {
            // A delivery under way may still have this entry in its copy; the mark stops its next
            // batch.
            entry->removed = true;
            context->db->callbacks.Remove(*whole, entry);
            if (undelivered != nullptr) {
                // Older values come before the latest ones, as in a delivery. Without
                // `undelivered` they are dropped with the entry.
                for (VmdbUpdate& update : entry->replaced) {
                    undelivered->push_back(std::move(update));
                }
                for (auto& [changed, update] : entry->updates) {
                    undelivered->push_back(std::move(update));
                }
            }
            list.erase(at);
            return VMDB_SUCCESS;
        }
    }
    return VMDB_FALSE;
}

// Removes all registrations with this pointer. Null would match those made through
// Vmdb_RegisterCallback.
void VmdbCtxRemoveRegistration(VmdbCtx* context, const void* clientData) {
    const VmdbLockScope locked(context);
    std::erase_if(context->registrations, [&](const auto& entry) {
        if (entry->clientData != clientData) {
            return false;
        }
        entry->removed = true;
        context->db->callbacks.Remove(entry->path, entry.get());
        return true;
    });
}

// The context owns the poll entry, and the entry owns this function. A shared pointer in it would
// keep the context alive forever, hence the weak one.
VmdbError Vmdb_SetCtxPoll(VmdbCtx* context, std::shared_ptr<VmdbOnPoll> poll) {
    return VmdbCtxSetPollFn(context, std::move(poll), [weak = context->weak_from_this()] {
        if (const std::shared_ptr<VmdbCtx> alive = weak.lock()) {
            VmdbCtxFireCallbacks(alive.get());
        }
    });
}

VmdbError VmdbCtxSetPollFn(VmdbCtx* context, std::shared_ptr<VmdbOnPoll> poll,
                           std::function<void()> deliver) {
    // Declared before the lock, so that the old entry, swapped in below, is destroyed after the
    // lock is released. If the allocation fails, the old entry stays in use.
    std::unique_ptr<WQPollEntry> entry;
    if (poll != nullptr) {
        VMDB_TRY(WQPoolAllocPoll(poll, std::move(deliver), &entry));
    }
    const VmdbLockScope locked(context);
    context->workEntry.swap(entry);
    VmdbDbWakeCtx(context);  // changes may be queued already
    return VMDB_SUCCESS;
}

std::shared_ptr<VmdbOnPoll> Vmdb_GetCtxPoll(const VmdbCtx* context) {
    const VmdbLockScope locked(context);
    return context->workEntry != nullptr ? WQPoolGetEntryPoll(context->workEntry.get()) : nullptr;
}

// Holds nest: after two holds, the first release changes nothing and the second wakes the context.
// A release without a hold is a fatal error.
void Vmdb_HoldCallbacks(VmdbCtx* context, VmdbHold hold) {
    const VmdbLockScope locked(context);
    context->holdCount += hold == VmdbHold::Hold ? 1 : -1;
    VERIFY(context->holdCount >= 0);
    if (context->holdCount == 0) {
        VmdbDbWakeCtx(context);
    }
}
