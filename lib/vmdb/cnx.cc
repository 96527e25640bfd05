// Connections: their life, the pump that moves everything, and what a publisher sends.
#include "lib/vmdb/cnx.h"

#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/vmdb/cnxInt.h"

namespace {

constexpr int64_t kWatchdogUs = 120'000'000;
// The count may reach 2 without harm; the look that makes it 3 closes the connection.
constexpr int kStuckSendsAllowed = 2;
// For all connections that are flushed together. The process flushes them when it ends, and peers
// that don't read must not keep it.
constexpr int64_t kFlushTimeoutMs = 10'000;
constexpr int64_t kNsPerMs = 1'000'000;
// What one run takes from its peer before the poll loop's other callbacks have their turn.
constexpr int kSectionsPerRun = 64;
constexpr int64_t kRunNs = 20 * kNsPerMs;

// The two roles mirror each other: a SUBSCRIBE goes to a publisher, while PUBLISH and STATUS go to
// a subscriber. The pump passes the mask of its own side for every section it receives.
constexpr uint32_t kPublisherAccepts = VMDB_SECTION_SUBSCRIBE | VMDB_SECTION_SCHEMA |
                                       VMDB_SECTION_TUPLES | VMDB_SECTION_END |
                                       VMDB_SECTION_VERSION;
constexpr uint32_t kSubscriberAccepts = VMDB_SECTION_PUBLISH | VMDB_SECTION_SCHEMA |
                                        VMDB_SECTION_TUPLES | VMDB_SECTION_STATUS |
                                        VMDB_SECTION_END | VMDB_SECTION_VERSION;

// Finds connections by number for the poll callbacks. The pointers are weak, so a row doesn't keep
// its connection alive; the database's own map does that.
struct Table {
    MXUserExclLock* const lock = MXUser_CreateExclLock("vmdbCnxTableLock", kLeafRank);
    std::map<uint32_t, std::weak_ptr<VmdbCnx>> connections;
    uint32_t lastNumber = 0;
};

Table& TheTable() {
    static Table* const table = new Table;  // poll callbacks may come while the process exits
    return *table;
}

void Register(const std::shared_ptr<VmdbCnx>& cnx) {
    Table& table = TheTable();
    const ExclLockScope locked(table.lock);
    // Rows aren't removed when a connection ends, so the expired ones are swept out here, at the
    // next registration.
    std::erase_if(table.connections, [](const auto& row) { return row.second.expired(); });
    // After 4294967295 the counter wraps to 0, which is skipped because it marks a connection
    // without a number, and goes on with 1. Numbers that still have a row are skipped too, or a
    // late callback could reach the wrong connection.
    do {
        table.lastNumber++;
    } while (table.lastNumber == 0 || table.connections.contains(table.lastNumber));
    cnx->number = table.lastNumber;
    table.connections[cnx->number] = cnx;
}

void Pump(VmdbCnx* cnx) { static_cast<void>(VmdbCnxRecvAndPump(cnx)); }

template <VmdbPipeDirection direction>
void IOReady(void* number) {
    VmdbCnxEnter(number, [](VmdbCnx* cnx) {
        // The connection may have been closed after the pipe scheduled this callback, while an
        // owner still keeps the record alive.
        if (cnx->pipe == nullptr) {
            return;
        }
        const VmdbError result = cnx->pipe->CheckIOCompletion(direction);
        if (result < 0) {
            VmdbCnxDisconnect(cnx, result);
        } else {
            // The end of a write leads here as well as the end of a read: sections, changes and
            // commits that waited for the write can go on now.
            Pump(cnx);
        }
    });
}

void SendWatchdog(void* number) {
    VmdbCnxEnter(number, [](VmdbCnx* cnx) {
        // A look that finds no write under way leaves the count as it is, so the stuck looks
        // needn't follow one another.
        if (cnx->pipe != nullptr && cnx->pipe->IsSending() &&
            ++cnx->stuckSends > kStuckSendsAllowed) {
            VmdbCnxDisconnect(cnx, VMDB_TIMED_OUT);
        }
    });
}

bool NodeExists(const VmdbCnx* cnx) {
    const VmdbLockScope locked(cnx->db);
    return VmdbDbElementExists(cnx->trusted.get(), cnx->path);
}

// For changes at and below the connection's node.
void ControlCb(void* connection, std::span<const VmdbUpdate>) {
    // The raw pointer holds because the registration belongs to the connection's own context. An
    // element that is gone means that somebody unset it to close the connection; otherwise a
    // change can be a request for mounts, which concerns subscribers alone.
    VmdbCnx* const cnx = static_cast<VmdbCnx*>(connection);
    if (!NodeExists(cnx)) {
        static_cast<void>(VmdbDbRemoveCnx(cnx->db, cnx->path));
    } else if (!cnx->IsPublisher()) {
        VmdbCnxStartMountRequest(cnx);
    }
}

void Deliver(VmdbCnx* cnx) {
    // Callbacks can lead back into the pump, and so to here. The flag makes such an inner call do
    // nothing and leaves the delivery to the outer one.
    if (!std::exchange(cnx->delivering, true)) {
        VmdbCtxFireCallbacks(cnx->context.get());
        cnx->delivering = false;
    }
}

// Writes the connection's own nodes. Nobody can come between, so that it never is stale.
template <typename Write>
VmdbError WriteNodes(VmdbCnx* cnx, Write write) {
    VmdbCtx* const context = cnx->trusted.get();
    const VmdbLockScope locked(context);
    VMDB_TRY(Vmdb_BeginTransaction(context));
    const VmdbError result = write(context);
    // A failed write is rolled back and its own error returned, unless ending the transaction
    // fails too: then that error is returned instead.
    VMDB_TRY(Vmdb_EndTransaction(context, result < 0 ? VmdbEnd::Abort : VmdbEnd::Commit));
    return result;
}

VmdbError CreateNode(VmdbCnx* cnx, std::optional<std::string_view> user) {
    return WriteNodes(cnx, [&](VmdbCtx* context) {
        VMDB_TRY(Vmdb_NewArrayIndex(context, "/db/connection/#", &cnx->path));
        VMDB_TRY(Vmdb_GetAbsPath(context, cnx->path, &cnx->path));
        const char* const type = cnx->IsPublisher() ? "pub" : "sub";
        cnx->typePath = cnx->path + "type/" + type + "/";
        // For "/db/connection/#1a/" the last component is "#1a", and without its first character
        // it gives "1a_". VmdbCmdGetCnxId relies on this underscore to get the number back out of
        // a command's name.
        cnx->prefix = std::string(VmdbUtil_GetLastComponent(cnx->path).substr(1)) + "_";
        VMDB_TRY(Vmdb_Set(context, cnx->path + "type", type));
        return user ? Vmdb_Set(context, cnx->path + "user", *user) : VMDB_SUCCESS;
    });
}

// Ends a connection that the database has forgotten.
void Close(VmdbCnx* cnx) {
    // The pipe goes first, so that the removals below have no peer to be sent to. For a publisher
    // this step has normally unset the element already, hence the check at the end.
    VmdbCnxDisconnect(cnx, VMDB_SUCCESS);
    // The names are copied, because VmdbCnxRemoveMounts erases the mounts that hold them.
    std::set<std::string> all;
    for (const VmdbMount& mount : cnx->mounts) {
        all.insert(mount.local);
    }
    VmdbCnxRemoveMounts(cnx, all, VmdbLocalData::Unset);
    if (NodeExists(cnx)) {
        static_cast<void>(Vmdb_Unset(cnx->trusted.get(), cnx->path));
    }
}

using Handshake = std::function<VmdbError(VmdbCnx*)>;

VmdbError Add(VmdbDb* db, VmdbCnxType type, std::unique_ptr<VmdbPipe> pipe,
              std::shared_ptr<VmdbOnPoll> poll, std::optional<std::string_view> user,
              uint32_t options, const Handshake& start, std::string* path) {
    const auto cnx = std::make_shared<VmdbCnx>();
    // Locked before the connection can be found by its number, so that no other thread enters it
    // half built. Declared after `cnx`, the lock is also released before the last reference can
    // go.
    const RecLockScope locked(cnx->lock.get());
    cnx->type = type;
    cnx->options = options;
    cnx->db = db;
    cnx->poll = poll;
    // This moves `poll` away, so the connection's own copy must be taken before it; later steps
    // use that copy.
    cnx->pipe = std::make_shared<VmdbPipe2OnPipe>(std::move(pipe), std::move(poll));
    VMDB_TRY(Vmdb_AllocCtx(db, user, &cnx->context));
    VMDB_TRY(Vmdb_AllocCtx(db, std::nullopt, &cnx->trusted));
    Vmdb_SetCtxParam(cnx->context.get(), {.name = "connection"});
    Vmdb_SetCtxParam(cnx->trusted.get(), {.trusted = true, .name = "connection's own"});
    VMDB_TRY(CreateNode(cnx.get(), user));
    // From here on the client data of callbacks leads to this connection, so it must come before
    // the timer and the handshake that use the number.
    Register(cnx);
    {
        const VmdbLockScope lockedDb(db);
        // This reference keeps the connection alive until VmdbDbRemoveCnx erases it. Failures
        // above can simply return; those below must go through that call.
        db->connections[cnx->path] = cnx;
    }
    Log("%s: cnxPath=%s, cnxIx=%u\n", "VmdbAddConnection", cnx->path.c_str(), cnx->number);

    // The connection owns the context that gets this function, so a strong pointer in it would
    // make a circle and keep both alive for good.
    const auto pump = [weak = std::weak_ptr(cnx)] {
        if (const std::shared_ptr<VmdbCnx> alive = weak.lock()) {
            const RecLockScope lockedAgain(alive->lock.get());
            if (alive->pipe != nullptr) {
                Pump(alive.get());
            } else {
                // A closed connection still has its element, if it is a subscriber. Delivery has
                // to go on, or ControlCb wouldn't notice when that element is unset.
                Deliver(alive.get());
            }
        }
    };
    VmdbError result = VmdbCtxAddRegistration(
        cnx->context.get(), cnx->path, VMDB_CB_SUBTREE | VMDB_CB_UPDATES, ControlCb, cnx.get());
    if (result >= 0) {
        result = VmdbCtxSetPollFn(cnx->context.get(), cnx->poll, pump);
    }
    if (result >= 0 && (options & VMDB_CNX_LIMIT_SENDS)) {
        result = static_cast<VmdbError>(
            cnx->poll->AddTimerCallback(SendWatchdog, VmdbCnxClientData(cnx.get()), kWatchdogUs));
    }
    // The handshake comes last, when changes to the element and wakeups already have their
    // handlers.
    if (result >= 0) {
        result = start(cnx.get());
    }
    if (result < 0) {
        static_cast<void>(VmdbDbRemoveCnx(db, cnx->path));
        return result;
    }
    if (path != nullptr) {
        *path = cnx->path;
    }
    return VMDB_SUCCESS;
}

VmdbError Flush(VmdbCnx* cnx, int64_t timeoutMs) {
    const RecLockScope locked(cnx->lock.get());
    // A round waits for the write under way, pumps, and waits for what the pump has sent. Changes
    // that the first pump had to hold back behind its own write get their turn in the second.
    for (int round = 0; round < 2 && cnx->pipe != nullptr; round++) {
        const std::shared_ptr<VmdbPipe2OnPipe> pipe = cnx->pipe;
        if (const VmdbError result = pipe->WaitSend(timeoutMs); result < 0) {
            VmdbCnxDisconnect(cnx, result);
            return result;
        }
        // No disconnect is needed here: the pump has closed the connection itself when it returns
        // a failure.
        VMDB_TRY(VmdbCnxRecvAndPump(cnx));
        if (const VmdbError result = pipe->WaitSend(timeoutMs); result < 0) {
            VmdbCnxDisconnect(cnx, result);
            return result;
        }
    }
    return VMDB_SUCCESS;
}

VmdbError EndReading(VmdbCnx* cnx, int64_t timeoutMs) {
    const RecLockScope locked(cnx->lock.get());
    if (cnx->pipe != nullptr) {
        cnx->pipe->EndReading();
    }
    do {  // one run takes a limited number of sections, and none while an answer is being written
        const std::shared_ptr<VmdbPipe2OnPipe> pipe = cnx->pipe;
        // With the pipe gone the loop ends as broken, and the disconnect below finds nothing to
        // do. Otherwise the write must end first, since the pump takes no section during it.
        VmdbError result = pipe == nullptr ? VMDB_PIPE_BROKEN : pipe->WaitSend(timeoutMs);
        if (result >= 0 && pipe->IsReceiving()) {  // the poll loop would read
            result = pipe->CheckIOCompletion(VmdbPipeDirection::Read);
        }
        if (result < 0) {
            VmdbCnxDisconnect(cnx, result);
            return result;
        }
        VMDB_TRY(VmdbCnxRecvAndPump(cnx));
    } while (cnx->pipe->IsReadable());
    return VMDB_SUCCESS;
}

// The connection at the path, or all of them.
std::vector<std::shared_ptr<VmdbCnx>> Find(const VmdbDb* db, std::optional<std::string_view> path) {
    // The database's lock covers the copying only. Callers lock the connections afterwards, which
    // the lock order forbids while this one is held; the shared pointers keep the connections
    // alive meanwhile.
    const VmdbLockScope locked(db);
    std::vector<std::shared_ptr<VmdbCnx>> found;
    for (const auto& [key, cnx] : db->connections) {
        if (!path || VmdbUtil_SamePath(key, *path)) {
            found.push_back(cnx);
        }
    }
    return found;
}

// All of them share the time, and the first failure is returned.
VmdbError ForEachPublisher(VmdbDb* db, std::optional<std::string_view> path,
                           VmdbError (*work)(VmdbCnx* cnx, int64_t timeoutMs)) {
    // With a path the answer stays VMDB_FALSE until a publisher turns up. Both assignments in the
    // loop need a result that isn't negative, so the first failure sticks while the others are
    // still worked on.
    VmdbError result = path ? VMDB_FALSE : VMDB_SUCCESS;
    const int64_t startNs = Hostinfo_MonotonicTimeNS();
    for (const std::shared_ptr<VmdbCnx>& cnx : Find(db, path)) {
        if (cnx->IsPublisher() && result >= 0) {
            result = VMDB_SUCCESS;
        }
        const int64_t passedMs = (Hostinfo_MonotonicTimeNS() - startNs) / kNsPerMs;
        // If the first publisher takes 4000 ms, the next gets 6000. Once the time is used up, the
        // rest are called with 0 rather than a negative timeout.
        const int64_t leftMs = std::max<int64_t>(0, kFlushTimeoutMs - passedMs);
        if (const VmdbError done = cnx->IsPublisher() ? work(cnx.get(), leftMs) : VMDB_SUCCESS;
            done < 0 && result >= 0) {
            result = done;
        }
    }
    return result;
}

}  // namespace

void VmdbCnxEnter(void* number, void (*work)(VmdbCnx*)) {
    std::shared_ptr<VmdbCnx> cnx;
    {
        // The table's lock is given up before the connection's is taken. The shared pointer
        // bridges the gap, and outlives the lock scope below, so the connection can't be freed
        // while it is locked.
        Table& table = TheTable();
        const ExclLockScope locked(table.lock);
        const auto found = table.connections.find(reinterpret_cast<uintptr_t>(number));
        cnx = found != table.connections.end() ? found->second.lock() : nullptr;
    }
    if (cnx != nullptr) {
        const RecLockScope locked(cnx->lock.get());
        work(cnx.get());
    }
}

// ---- The pump --------------------------------------------------------------------------------

VmdbError VmdbCnxAsyncSend(VmdbCnx* cnx) {
    const std::shared_ptr<VmdbPipe2OnPipe> pipe = cnx->pipe;
    const VmdbError result = pipe != nullptr ? pipe->SendInitiate(IOReady<VmdbPipeDirection::Write>,
                                                                  VmdbCnxClientData(cnx))
                                             : VMDB_PIPE_BROKEN;
    if (result < 0) {
        VmdbCnxDisconnect(cnx, result);
    }
    return result;
}

VmdbError VmdbCnxRecvAndPump(VmdbCnx* cnx) {
    // This copy keeps the pipe's object alive when something below closes the connection.
    // Comparing it with `cnx->pipe` afterwards shows that this has happened.
    const std::shared_ptr<VmdbPipe2OnPipe> pipe = cnx->pipe;
    if (pipe == nullptr) {
        return VMDB_PIPE_BROKEN;
    }
    const uint64_t endNs = Hostinfo_MonotonicTimeNS() + kRunNs;
    for (int sections = 0;;) {
        while (pipe->IsReadable() && !pipe->IsSending() && sections < kSectionsPerRun) {
            sections++;
            const VmdbError result = VmdbCnxRecvSection(
                cnx, cnx->IsPublisher() ? kPublisherAccepts : kSubscriberAccepts);
            if (result < 0) {
                // Sections handled before the bad one may have left answers in the buffer. They
                // get a chance to go out before the pipe is closed, unless a write is already
                // under way.
                if (cnx->pipe == pipe && pipe->HasUnsent() && !pipe->IsSending()) {
                    static_cast<void>(VmdbCnxAsyncSend(cnx));  // the answers so far
                }
                VmdbCnxDisconnect(cnx, result);
                return result;
            }
            if (cnx->pipe != pipe) {
                return VMDB_PIPE_BROKEN;
            }
            // Running out of time is turned into a full count, so that both limits end the run
            // through the same exit below.
            if (Hostinfo_MonotonicTimeNS() >= endNs) {
                sections = kSectionsPerRun;
            }
        }
        if (!pipe->IsSending()) {
            // Declarations go ahead of the changes that Deliver adds, so that the peer knows them
            // before it gets values that depend on them.
            if (const VmdbError result = VmdbCnxSendNewSchemas(cnx); result < 0) {
                VmdbCnxDisconnect(cnx, result);
                return result;
            }
            Deliver(cnx);
        }
        // Delivery can close the connection or start a write, so both are tested again before a
        // commit is sent.
        if (cnx->pipe == pipe && !cnx->IsPublisher() && !pipe->IsSending()) {
            VMDB_TRY(VmdbCnxSendQueuedCommit(cnx));
        }
        if (cnx->pipe != pipe) {
            return VMDB_PIPE_BROKEN;
        }
        // What the steps above have gathered goes out in one write.
        if (pipe->HasUnsent() && !pipe->IsSending()) {
            VMDB_TRY(VmdbCnxAsyncSend(cnx));
        }
        if (sections == kSectionsPerRun) {
            const VmdbLockScope locked(cnx->db);
            // Sections may already lie in the buffer, and no read is started on this exit. Waking
            // the context has the poll loop call the pump again after its other callbacks.
            VmdbDbWakeCtx(cnx->context.get());
            return VMDB_SUCCESS;
        }
        if (pipe->IsReceiving()) {
            return VMDB_SUCCESS;
        }
        const bool wasSending = pipe->IsSending();
        const VmdbError result =
            pipe->RecvInitiate(IOReady<VmdbPipeDirection::Read>, VmdbCnxClientData(cnx));
        if (result < 0) {
            VmdbCnxDisconnect(cnx, result);
            return result;
        }
        // Messages and changes wait for the end of an answer that is being written. Whoever notices
        // that end goes on with them, and it may have been noticed just now.
        if (pipe->IsSending() || (result == VMDB_FALSE && !wasSending)) {
            return VMDB_SUCCESS;
        }
    }
}

void VmdbCnxDisconnect(VmdbCnx* cnx, VmdbError reason) {
    // Makes repeated calls harmless: the first reason is the one that is recorded, and requests
    // are cancelled once.
    if (cnx->pipe == nullptr) {
        return;
    }
    cnx->poll->RemoveTimerCallback(SendWatchdog, VmdbCnxClientData(cnx));
    // The pipe is dropped before the nodes are written, so that whatever the write sets off
    // already sees a closed connection.
    cnx->pipe.reset();
    Log("%s: Disconnect: closed pipe for %s cnx '%s' (%d)\n", "VmdbCnxDisconnect",
        cnx->IsPublisher() ? "pub" : "sub", cnx->path.c_str(), reason);
    static_cast<void>(WriteNodes(cnx, [&](VmdbCtx* context) {
        // Without this check, writing "lastError" would bring back an element that somebody has
        // just removed.
        if (reason < 0 && NodeExists(cnx)) {
            VMDB_TRY(Vmdb_SetInt(context, cnx->path + "lastError", reason));
        }
        return cnx->IsPublisher() && NodeExists(cnx) ? Vmdb_Unset(context, cnx->path)
                                                     : VMDB_SUCCESS;
    }));
    // Those who wait must get a failure, so an orderly end, with reason VMDB_SUCCESS, reaches them
    // as a broken pipe.
    VmdbCnxCancelRequests(cnx, reason < 0 ? reason : VMDB_PIPE_BROKEN);
}

// ---- Mounts ----------------------------------------------------------------------------------

void VmdbCnxRemoveMounts(VmdbCnx* cnx, const std::set<std::string>& local, VmdbLocalData data) {
    VmdbDb* const db = cnx->db;
    const VmdbLockScope locked(db);
    std::erase_if(cnx->mounts, [&](const VmdbMount& mount) {
        if (!local.contains(mount.local)) {
            return false;
        }
        if (cnx->IsPublisher()) {
            // The registration is known by the mount's address, so it must go before erase_if
            // frees the mount. A publisher's data is its own and stays, whatever `data` says.
            VmdbCtxRemoveRegistration(cnx->context.get(), &mount);
            return true;
        }
        db->mounts.erase(mount.local);
        if (data == VmdbLocalData::Unset) {
            VmdbCnxClearMount(cnx, mount.local);
        }
        return true;
    });
}

void VmdbCnxClearMount(VmdbCnx* cnx, const std::string& local) {
    VmdbDb* const db = cnx->db;
    const VmdbLockScope locked(db);
    std::vector<VmdbUpdate> unsets;
    // The list is made from the tuples, so it must be complete before they are erased. Only then
    // are the watchers told, when the database no longer holds the values.
    VmdbDbListUnsets(db, local, &unsets);
    const auto subtree = VmdbSubtree(db->tuples, local);
    db->tuples.erase(subtree.begin(), subtree.end());
    VmdbDbNotifyUpdates(db, cnx->context.get(), VmdbOrigin::Publisher, unsets);
}

void VmdbCnxUpdateMountStateVal(VmdbCnx* cnx) {
    const VmdbError result = WriteNodes(cnx, [&](VmdbCtx* context) {
        if (!NodeExists(cnx)) {
            return VMDB_SUCCESS;
        }
        const std::string list = cnx->typePath + "mountState/val/path/";
        // The list is written anew, so that elements of removed mounts don't linger. As it is one
        // transaction, readers don't see it half filled. The first mount becomes "#1".
        VMDB_TRY(Vmdb_Unset(context, list));
        uint64_t number = 0;
        for (const VmdbMount& mount : cnx->mounts) {
            const std::string element = list + "#" + VmdbUtil_FormatIndex(++number) + "/";
            VMDB_TRY(Vmdb_Set(context, element + "local", mount.local));
            if (!cnx->IsPublisher()) {
                VMDB_TRY(Vmdb_Set(context, element + "remote", mount.remote));
            }
        }
        return VMDB_SUCCESS;
    });
    if (result < 0) {
        Warning("%s failed: %s\n", "VmdbCnxUpdateMountStateVal", Vmdb_GetErrorText(result));
    }
}

// ---- The interface ---------------------------------------------------------------------------

VmdbError VmdbAddConnectionOnPipe(VmdbDb* db, VmdbCnxType type, std::unique_ptr<VmdbPipe> pipe,
                                  std::shared_ptr<VmdbOnPoll> poll,
                                  std::optional<std::string_view> user, uint32_t options,
                                  std::string* path) {
    // A publisher has no greeting to send, so its first run of the pump takes the place of the
    // handshake.
    return Add(db, type, std::move(pipe), std::move(poll), user, options,
               type == VmdbCnxType::Publisher ? VmdbCnxRecvAndPump : VmdbCnxVersionSendRecv, path);
}

VmdbError Vmdb_AddConnectionAsync_Secure(VmdbDb* db, std::unique_ptr<VmdbPipe> pipe,
                                         std::shared_ptr<VmdbOnPoll> poll,
                                         std::optional<std::string_view> user,
                                         std::function<void(VmdbError)> done, std::string* path) {
    bool started = false;
    const Handshake start = [&](VmdbCnx* cnx) {
        started = true;
        return VersionAsyncSendRecv(cnx, done);
    };
    const VmdbError result =
        Add(db, VmdbCnxType::Subscriber, std::move(pipe), std::move(poll), user, 0, start, path);
    // Once the handshake has begun, calling `done` is up to VersionAsyncSendRecv. If Add failed
    // earlier, nobody else would call it, so it happens here.
    if (!started) {
        done(result);
    }
    return result;
}

VmdbError VmdbDbFlushCnx(VmdbDb* db, std::optional<std::string_view> path) {
    return ForEachPublisher(db, path, Flush);
}

void VmdbDbEndReading(VmdbDb* db) {
    static_cast<void>(ForEachPublisher(db, std::nullopt, EndReading));
}

VmdbError VmdbDbRemoveCnx(VmdbDb* db, std::optional<std::string_view> path) {
    for (const std::shared_ptr<VmdbCnx>& cnx : Find(db, path)) {
        {
            const VmdbLockScope locked(db);
            // Erasing the row decides which thread closes the connection. The scope ends before
            // the connection's lock is taken, to keep the lock order, and `cnx` still holds the
            // record after its row has gone.
            if (db->connections.erase(cnx->path) == 0) {
                continue;  // another thread is doing it
            }
        }
        Log("%s: Removing Cnx from Db for '%s'\n", "VmdbDbRemoveCnx", cnx->path.c_str());
        const RecLockScope locked(cnx->lock.get());
        Close(cnx.get());
    }
    return VMDB_SUCCESS;
}

VmdbError VmdbDbGetCnxPath(VmdbDb* db, std::string_view path, std::string* connectionPath) {
    // VmdbDbFindMount returns a plain pointer, so the lock is held until the path has been copied.
    const VmdbLockScope locked(db);
    const VmdbCnx* const cnx = VmdbDbFindMount(db, path);
    *connectionPath = cnx != nullptr ? cnx->path : "";
    return cnx != nullptr ? VMDB_SUCCESS : VMDB_FALSE;
}
