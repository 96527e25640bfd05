// Subscribers: the greeting, the requests to mount and unmount, and the commits that they forward.
//
// A request is made by filling an element of "mountState/req/" below the connection's type with
// val/path/#n/{local, remote, present, doUnset}, and setting "mountState/new" to it. Its "status"
// becomes "done" or "error", and "mountState/new" is unset again.
#include <algorithm>
#include <cinttypes>

#include "lib/log/log.h"
#include "lib/vmdb/cnxInt.h"

namespace {

// Both limits are in microseconds: 600'000'000 is ten minutes, and 1'200'000'000 below is twenty.
constexpr int64_t kVersionTimeoutUs = 600'000'000;
constexpr int64_t kSubscribeTimeoutUs = 1'200'000'000;

// A section outside the mask that is passed as `accepted` is refused like an unknown name, and
// WaitForAnswer then closes the connection.
constexpr uint32_t kWhileGreeting = VMDB_SECTION_VERSION | VMDB_SECTION_STATUS;
constexpr uint32_t kWhileCommitting =
    VMDB_SECTION_SCHEMA | VMDB_SECTION_TUPLES | VMDB_SECTION_STATUS | VMDB_SECTION_END;

// Gets the connection by its number and not by a pointer. A `versionDone` that is still set means
// that no answer came, since Answer empties it before calling it. SubscribeTimeout tests
// `subscribeDone` in the same way.
void VersionTimeout(void* number) {
    VmdbCnxEnter(number, [](VmdbCnx* cnx) {
        if (cnx->versionDone) {
            Warning("%s: connection %u timed out on VERSION\n", "VmdbAsyncVersionTimeoutHandler",
                    cnx->number);
            VmdbCnxDisconnect(cnx, VMDB_TIMED_OUT);
        }
    });
}

void SubscribeTimeout(void* number) {
    VmdbCnxEnter(number, [](VmdbCnx* cnx) {
        if (cnx->subscribeDone) {
            Warning("%s: connection %u timed out on SUBSCRIBE\n",
                    "VmdbAsyncSubscribeTimeoutHandler", cnx->number);
            VmdbCnxDisconnect(cnx, VMDB_TIMED_OUT);
        }
    });
}

// Empties the slot before the call. So a handler that starts a new request, or that ends in
// another cancellation, finds no old callback, and none is called twice.
void Answer(std::function<void(VmdbError)>* done, VmdbError status) {
    if (*done) {
        std::exchange(*done, nullptr)(status);
    }
}

// Receives until `answered`. A failure closes the connection.
VmdbError WaitForAnswer(VmdbCnx* cnx, uint32_t accepted, const bool* answered) {
    while (!*answered) {
        // The copy keeps the pipe alive while a section is handled, even if its handler
        // disconnects. It is taken anew in each round, so such a disconnect shows as null in the
        // next one.
        const std::shared_ptr<VmdbPipe2OnPipe> pipe = cnx->pipe;
        if (pipe == nullptr) {
            return VMDB_PIPE_BROKEN;
        }
        VmdbError result = pipe->Recv(kVmdbCnxTimeoutMs);
        // When receiving fails but whole input is still readable, that input is handled first and
        // replaces the failure. An answer that the peer sent just before it closed still counts.
        if (result >= 0 || pipe->IsReadable()) {
            result = VmdbCnxRecvSection(cnx, accepted);
        }
        if (result < 0) {
            VmdbCnxDisconnect(cnx, result);
            return result;
        }
    }
    return VMDB_SUCCESS;
}

// ---- Mounts ----------------------------------------------------------------------------------

struct Request {
    std::vector<VmdbMount> mounts;
    // Index 0 is Kept and 1 is Unset, as Unmount passes them on. ReadRequest indexes with the
    // "doUnset" flag itself.
    std::set<std::string> unmounts[2];  // by VmdbLocalData
};

// Walks the siblings from "#" on until the next one is no element path. It only collects, so a
// request with a bad path fails before anything is unmounted or sent.
VmdbError ReadRequest(VmdbCnx* cnx, Request* request) {
    VmdbCtx* const context = cnx->trusted.get();
    std::string element = cnx->typePath + "mountState/new/val/path/#";
    for (;;) {
        VMDB_TRY(Vmdb_GetNextSibling(context, element, &element));
        if (!VmdbUtil_IsElementPath(element)) {
            return VMDB_SUCCESS;
        }
        VmdbMount mount{cnx, "", ""};
        bool present;
        bool unset;
        VMDB_TRY(Vmdb_Get(context, element + "local", &mount.local));
        VMDB_TRY(Vmdb_Get(context, element + "remote", &mount.remote));
        VMDB_TRY(Vmdb_GetBool(context, element + "present", &present));
        VMDB_TRY(Vmdb_GetBool(context, element + "doUnset", &unset));
        for (std::string* path : {&mount.local, &mount.remote}) {
            *path = VmdbUtil_JoinPath("/", *path).value_or("");
            if (path->empty()) {
                return VMDB_BAD_PATH;
            }
        }
        // Only differences from the present state are kept: mounting what is mounted, or
        // unmounting what isn't, does nothing. The local path alone decides, so another remote
        // path for a mounted one is no change.
        const bool isMounted = std::ranges::count(cnx->mounts, mount.local, &VmdbMount::local) != 0;
        if (present && !isMounted) {
            request->mounts.push_back(mount);
        } else if (!present && isMounted) {
            request->unmounts[unset].insert(mount.local);
        }
    }
}

// Takes the paths out of the hands of this database.
VmdbError Reserve(VmdbCnx* cnx, const std::vector<VmdbMount>& mounts) {
    VmdbDb* const db = cnx->db;
    // One lock covers the tests and the entries, so no other connection can take a path in
    // between. A conflict returns at once and leaves the earlier paths entered;
    // VmdbCnxStartMountRequest takes them back. As each path is entered before the next is tested,
    // "/a/b/" followed by "/a/" in one request conflicts too.
    const VmdbLockScope locked(db);
    for (const VmdbMount& mount : mounts) {
        const auto nested = VmdbSubtree(db->mounts, mount.local);
        if (VmdbDbFindMount(db, mount.local) != nullptr || nested.begin() != nested.end()) {
            return VMDB_ALREADY_SUBSCRIBED;
        }
        VmdbCnxClearMount(cnx, mount.local);
        db->mounts[mount.local] = cnx;
        cnx->mounts.push_back(mount);
    }
    return VMDB_SUCCESS;
}

std::set<std::string> LocalPathsOf(const std::vector<VmdbMount>& mounts) {
    std::set<std::string> paths;
    for (const VmdbMount& mount : mounts) {
        paths.insert(mount.local);
    }
    return paths;
}

void FinishRequest(VmdbCnx* cnx, VmdbError status) {
    VmdbCtx* const context = cnx->trusted.get();
    const std::string request = cnx->typePath + "mountState/new";
    // The status is written through the reference "mountState/new", so it must be set before that
    // is unset. One transaction holds both: watchers never see the request gone without its
    // status, and a failed step aborts all of it. A request that was withdrawn meanwhile is passed
    // over.
    const VmdbLockScope locked(context);
    if (Vmdb_IsSet(context, request) == VMDB_SUCCESS && Vmdb_BeginTransaction(context) >= 0) {
        VmdbError result = Vmdb_Set(context, request + "/status", status < 0 ? "error" : "done");
        if (result >= 0 && status < 0) {
            result = Vmdb_SetInt(context, request + "/status/error", status);
        }
        if (result >= 0) {
            result = Vmdb_Unset(context, request);
        }
        static_cast<void>(
            Vmdb_EndTransaction(context, result < 0 ? VmdbEnd::Abort : VmdbEnd::Commit));
    }
    VmdbCnxUpdateMountStateVal(cnx);
}

// Collects the remote paths first, because the removal below takes the mounts out of the list that
// it reads. The mounts go even when END couldn't be sent; the caller gets that failure.
VmdbError Unmount(VmdbCnx* cnx, const Request& request) {
    std::vector<std::string> remote;
    for (const VmdbMount& mount : cnx->mounts) {
        if (request.unmounts[0].contains(mount.local) ||
            request.unmounts[1].contains(mount.local)) {
            remote.push_back(mount.remote);
        }
    }
    const VmdbError result = remote.empty() ? VMDB_SUCCESS : VmdbCnxSendPaths(cnx, "END", remote);
    VmdbCnxRemoveMounts(cnx, request.unmounts[0], VmdbLocalData::Kept);
    VmdbCnxRemoveMounts(cnx, request.unmounts[1], VmdbLocalData::Unset);
    return result;
}

// Success only means that SUBSCRIBE is written and the timer runs; the outcome comes through
// `subscribeDone`. The paths are reserved before sending, so that the sections that answer find
// their mounts.
VmdbError Mount(VmdbCnx* cnx, const std::vector<VmdbMount>& mounts) {
    VMDB_TRY(Reserve(cnx, mounts));
    std::vector<std::string> remote;
    for (const VmdbMount& mount : mounts) {
        remote.push_back(mount.remote);
    }
    VMDB_TRY(VmdbCnxSendPaths(cnx, "SUBSCRIBE", remote));
    return static_cast<VmdbError>(
        cnx->poll->AddTimerCallback(SubscribeTimeout, VmdbCnxClientData(cnx), kSubscribeTimeoutUs));
}

// ---- Commits ---------------------------------------------------------------------------------

bool HasRequest(const VmdbCnx* cnx) {
    // STATUS doesn't say what it answers, and VmdbCnxRecvStatus gives it to a version or subscribe
    // request first. A commit sent meanwhile could have its answer taken for theirs.
    const char* const request = cnx->versionDone     ? "version"
                                : cnx->subscribeDone ? "subscribe"
                                                     : nullptr;
    if (request != nullptr) {
        Log("%s: commit transaction not supported when an async %s request is outstanding.\n",
            "VmdbCnxCommitUpdates", request);
    }
    return request != nullptr;
}

// Takes the first mount whose local path begins `path`. The commits pass only the path of their
// first update, so they need at least one update, and its mount stands for the whole commit.
const VmdbMount* FindMount(const VmdbCnx* cnx, std::string_view path) {
    for (const VmdbMount& mount : cnx->mounts) {
        if (path.starts_with(mount.local)) {
            return &mount;
        }
    }
    return nullptr;
}

VmdbError CommitAwaited(VmdbCnx* cnx, const VmdbCtx* committer,
                        std::span<const VmdbUpdate> updates) {
    // Answers are matched by order alone, and a queued commit would get the next STATUS before
    // this one. So nothing else may be outstanding.
    if (HasRequest(cnx) || !cnx->commits.empty() || cnx->commitDone) {
        return VMDB_COMMIT_PENDING;
    }
    const VmdbMount* const mount = FindMount(cnx, updates[0].path);
    if (mount == nullptr) {
        return VMDB_NOT_SUBSCRIBED;
    }
    const std::shared_ptr<VmdbPipe2OnPipe> pipe = cnx->pipe;
    VmdbError status = VMDB_SUCCESS;
    bool answered = false;
    cnx->commitDone = [&](VmdbError answer) {
        status = answer;
        answered = true;
    };
    VmdbError sent = pipe->WaitSend(kVmdbCnxTimeoutMs);
    if (sent >= 0) {
        sent = VmdbCnxSendTuples(cnx, *mount, updates);
    }
    if (sent >= 0) {
        sent = pipe->Send(kVmdbCnxTimeoutMs);
    }
    // What the peer sent before the pipe broke is taken in now, since the disconnect below ends
    // the receiving.
    if (sent == VMDB_PIPE_WRITE_FAILED) {
        Log("%s: pipe lost, pumping recv before unmounting\n", "VmdbCnxCommitUpdates");
        static_cast<void>(VmdbCnxRecvAndPump(cnx));
    }
    if (sent < 0) {
        VmdbCnxDisconnect(cnx, sent);
    }
    const VmdbError waited = sent < 0 ? sent : WaitForAnswer(cnx, kWhileCommitting, &answered);
    // The callback refers to locals of this call, so it must be gone before any return.
    cnx->commitDone = nullptr;
    if (waited < 0) {
        // After a time-out nobody here knows whether the peer made the changes, and the connection
        // is closed already. The committer gets the same error as for a lost pipe.
        return waited == VMDB_TIMED_OUT ? VMDB_PIPE_BROKEN : waited;
    }
    // The local database follows only once the peer has accepted. A refusal leaves it as it was.
    if (status >= 0) {
        VmdbDb_ApplyUpdates(cnx->db, committer, VmdbOrigin::Local, updates);
    }
    static_cast<void>(VmdbCnxRecvAndPump(cnx));
    return status;
}

// Returns before the peer answers. VMDB_SUCCESS means queued or sent, and FinishQueuedCommit deals
// with the outcome.
VmdbError CommitLater(VmdbCnx* cnx, const VmdbCtx* committer, std::span<const VmdbUpdate> updates) {
    if (HasRequest(cnx)) {
        return VMDB_BAD_STATE;
    }
    const VmdbMount* const mount = FindMount(cnx, updates[0].path);
    if (mount == nullptr) {
        return VMDB_NOT_SUBSCRIBED;
    }
    // Holds copies of the updates, which belong to the caller, and the mount's path, since the
    // mount may be gone when its turn comes. The committer is held weakly, so waiting doesn't keep
    // it alive.
    VmdbQueuedCommit commit{
        mount->local, {updates.begin(), updates.end()}, committer->weak_from_this()};
    // Each change counts on those before it, which the peer hasn't answered yet.
    for (VmdbUpdate& update : commit.updates) {
        if (update.action == VmdbAction::Get || update.testAndSet) {
            continue;
        }
        const VmdbLockScope locked(cnx->db);
        // With a local generation of 5, the first queued change of a path gets 6. A second one
        // starts at 6 too, finds the first in the queue and becomes 7. The queue runs from old to
        // new, so the latest earlier change decides.
        update.seq = VmdbDbGetTuple(cnx->db, update.path).generation + 1;
        for (const VmdbQueuedCommit& earlier : cnx->commits) {
            const auto same = std::ranges::find(earlier.updates, update.path, &VmdbUpdate::path);
            if (same != earlier.updates.end()) {
                update.seq = same->seq + 1;
            }
        }
    }
    cnx->commits.push_back(std::move(commit));
    if (cnx->commits.size() > 1 || cnx->pipe->IsSending()) {
        return VMDB_SUCCESS;
    }
    VMDB_TRY(VmdbCnxSendQueuedCommit(cnx));
    // Positive results become VMDB_SUCCESS, while failures are negative and pass through.
    return cnx->pipe->HasUnsent() ? std::min(VmdbCnxAsyncSend(cnx), VMDB_SUCCESS) : VMDB_SUCCESS;
}

void FinishQueuedCommit(VmdbCnx* cnx, VmdbError status) {
    // Takes the commit off the queue before anything is applied or notified, so the code called
    // from there finds the next one in front. Needs a queue that isn't empty; the commit needn't
    // have been sent.
    VmdbQueuedCommit commit = std::move(cnx->commits.front());
    cnx->commits.pop_front();
    cnx->commitInFlight = false;
    const std::shared_ptr<const VmdbCtx> committer = commit.committer.lock();
    if (status == VMDB_SUCCESS) {
        VmdbDb_ApplyUpdates(cnx->db, committer.get(), VmdbOrigin::Local, commit.updates);
        return;
    }
    Warning("%s: Vmdb error %d sending asynchronous update\n", "VmdbCnxRecvStatus", status);
    if (commit.updates[0].cookie == 0) {
        Warning("Unhandled async transaction failure. %d %s\n", status, Vmdb_GetErrorText(status));
    }
    // Nothing is applied. The updates go to the notification with the failure as their status.
    for (VmdbUpdate& update : commit.updates) {
        Log("%s action:%d, testAndSet:%d, seq:%" PRIu64 "\n", update.path.c_str(),
            static_cast<int>(update.action), update.testAndSet, update.seq);
        update.status = status;
    }
    const VmdbLockScope locked(cnx->db);
    VmdbDbNotifyUpdates(cnx->db, committer.get(), VmdbOrigin::Local, commit.updates);
}

}  // namespace

// ---- The greeting ----------------------------------------------------------------------------

VmdbError VmdbCnxVersionSendRecv(VmdbCnx* cnx) {
    VmdbError status = VMDB_SUCCESS;
    bool answered = false;
    // `status` is the peer's verdict and `result` the fate of the transfer. Both must be good. The
    // callback refers to these locals, so it is cleared below before the first return.
    cnx->versionDone = [&](VmdbError answer) {
        status = answer;
        answered = true;
    };
    VmdbError result = VmdbCnxSendVersion(cnx);
    if (result >= 0) {
        result = cnx->pipe->Send(kVmdbCnxTimeoutMs);
    }
    if (result >= 0) {
        result = WaitForAnswer(cnx, kWhileGreeting, &answered);
    }
    cnx->versionDone = nullptr;
    VMDB_TRY(result);
    VMDB_TRY(status);
    return VmdbCnxRecvAndPump(cnx);
}

VmdbError VersionAsyncSendRecv(VmdbCnx* cnx, std::function<void(VmdbError)> done) {
    cnx->versionDone = [cnx, done = std::move(done)](VmdbError status) {
        cnx->poll->RemoveTimerCallback(VersionTimeout, VmdbCnxClientData(cnx));
        done(status);
        // Removing the connection comes last, after `done` had its turn with it still there.
        if (status < 0) {
            static_cast<void>(VmdbDbRemoveCnx(cnx->db, cnx->path));
        }
    };
    // From here on the answer tells of failures.
    const VmdbError written = VmdbCnxSendVersion(cnx);
    if (written < 0) {
        VmdbCnxDisconnect(cnx, written);
        return VMDB_SUCCESS;
    }
    cnx->poll->AddTimerCallback(VersionTimeout, VmdbCnxClientData(cnx), kVersionTimeoutUs);
    static_cast<void>(VmdbCnxRecvAndPump(cnx));
    return VMDB_SUCCESS;
}

// ---- Requests --------------------------------------------------------------------------------

void VmdbCnxStartMountRequest(VmdbCnx* cnx) {
    if (cnx->subscribeDone || cnx->pipe == nullptr ||
        Vmdb_IsSet(cnx->trusted.get(), cnx->typePath + "mountState/new") != VMDB_SUCCESS) {
        return;
    }
    Request request;
    VmdbError result = ReadRequest(cnx, &request);
    // Unmounting goes first, so that one request can replace a mount of "/a/" by one of "/a/b/",
    // which Reserve would otherwise refuse as overlapping.
    if (result >= 0) {
        result = Unmount(cnx, request);
    }
    if (result >= 0 && !request.mounts.empty()) {
        const size_t before = cnx->mounts.size();
        // Set before SUBSCRIBE goes out, so that no answer can find the slot empty. The request
        // itself stays set until this callback finishes it. By then values may have arrived, so a
        // failure unsets the local data.
        cnx->subscribeDone = [cnx, local = LocalPathsOf(request.mounts)](VmdbError status) {
            cnx->poll->RemoveTimerCallback(SubscribeTimeout, VmdbCnxClientData(cnx));
            if (status < 0) {
                VmdbCnxRemoveMounts(cnx, local, VmdbLocalData::Unset);
            }
            FinishRequest(cnx, status);
        };
        result = Mount(cnx, request.mounts);
        if (result >= 0) {
            Log("%s: registered SUBSCRIBE completion callback, cnx = %s\n",
                "VmdbCnxStartMountRequest", cnx->path.c_str());
            return;
        }
        // Only the paths that were reserved are this connection's to clear.
        std::set<std::string> reserved;
        // Reserve appends, so the new mounts start at `before`. With two mounts before and a
        // conflict at the second of three new paths, just the one at index 2 is removed.
        for (size_t at = before; at < cnx->mounts.size(); at++) {
            reserved.insert(std::next(cnx->mounts.begin(), at)->local);
        }
        VmdbCnxRemoveMounts(cnx, reserved, VmdbLocalData::Kept);
        // Dropped without a call, as FinishRequest below reports the failure and would otherwise
        // run twice.
        cnx->subscribeDone = nullptr;
    }
    FinishRequest(cnx, result);
}

// The order of these tests decides whose answer a STATUS is. With nothing outstanding the status
// becomes the result of the section, so an unasked failure fails it.
VmdbError VmdbCnxRecvStatus(VmdbCnx* cnx, VmdbError status) {
    if (cnx->versionDone) {
        Answer(&cnx->versionDone, status);
    } else if (cnx->subscribeDone) {
        Answer(&cnx->subscribeDone, status);
    } else if (cnx->commitInFlight) {
        FinishQueuedCommit(cnx, status);
    } else if (cnx->commitDone) {
        Answer(&cnx->commitDone, status);
    } else {
        return status;
    }
    return VMDB_SUCCESS;
}

// An awaited commit isn't answered here: CommitAwaited learns of the failure from its own sending
// or waiting.
void VmdbCnxCancelRequests(VmdbCnx* cnx, VmdbError reason) {
    Answer(&cnx->versionDone, reason);
    Answer(&cnx->subscribeDone, reason);
    while (!cnx->commits.empty()) {
        FinishQueuedCommit(cnx, reason);
    }
}

VmdbError VmdbCnxSendQueuedCommit(VmdbCnx* cnx) {
    // At most one commit is under way, so that the next STATUS belongs to the front one. The loop
    // goes round again only when the front one has lost its mount and is dropped, which also ends
    // the life of `commit`.
    while (!cnx->commits.empty() && !cnx->commitInFlight) {
        const VmdbQueuedCommit& commit = cnx->commits.front();
        const VmdbMount* const mount = FindMount(cnx, commit.mount);
        if (mount == nullptr) {
            FinishQueuedCommit(cnx, VMDB_NOT_SUBSCRIBED);
            continue;
        }
        if (const VmdbError result = VmdbCnxSendTuples(cnx, *mount, commit.updates); result < 0) {
            VmdbCnxDisconnect(cnx, result);
            return result;
        }
        cnx->commitInFlight = true;
    }
    return VMDB_SUCCESS;
}

// ---- For the commit --------------------------------------------------------------------------

VmdbError VmdbCnxCommit(VmdbCnx* cnx, const VmdbCtx* committer, std::span<const VmdbUpdate> updates,
                        VmdbCompletion completion) {
    const RecLockScope locked(cnx->lock.get());
    if (cnx->pipe == nullptr) {
        return VMDB_PIPE_BROKEN;
    }
    return completion == VmdbCompletion::Awaited ? CommitAwaited(cnx, committer, updates)
                                                 : CommitLater(cnx, committer, updates);
}

std::shared_ptr<VmdbCnx> VmdbCnxShare(VmdbCnx* cnx) { return cnx->shared_from_this(); }

bool VmdbCnxServes(const VmdbCnx* cnx, const VmdbCtx* context) {
    return context == cnx->context.get() || context == cnx->trusted.get();
}
