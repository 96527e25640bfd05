// The records of connections, for the files that run them: cnx.cc (life, pump, publishing),
// cnxWire.cc (the protocol) and cnxSubscriber.cc (what only a subscriber does).
//
// A connection is locked before its database, never the other way round. Calls here need the
// connection's lock unless they say otherwise. Callbacks of the poll loop know a connection by its
// number only, so that one that comes late finds nothing.
#pragma once

#include <deque>
#include <list>
#include <set>

#include "lib/vmdb/cnx.h"
#include "lib/vmdb/pipe2OnPipe.h"
#include "lib/vmdb/vmdbInt.h"

// Its address is the client data of a publisher's registration.
struct VmdbMount {
    VmdbCnx* connection;
    std::string local;   // absolute, with its final "/"
    std::string remote;  // what the peer calls it
};

struct VmdbQueuedCommit {
    std::string mount;
    std::vector<VmdbUpdate> updates;
    std::weak_ptr<const VmdbCtx> committer;
};

struct VmdbCnx : std::enable_shared_from_this<VmdbCnx> {
    bool IsPublisher() const { return type == VmdbCnxType::Publisher; }

    uint32_t number = 0;
    VmdbCnxType type = VmdbCnxType::Publisher;
    uint32_t options = 0;
    VmdbDb* db = nullptr;  // kept alive by the contexts
    const std::unique_ptr<MXUserRecLock> lock{MXUser_CreateRecLock("vmdbCnxLock", 0xf0005530)};

    std::string path;      // "/db/connection/#1a/"
    std::string typePath;  // "/db/connection/#1a/type/pub/"
    std::string prefix;    // "1a_": begins the names of the commands that the peer creates

    std::shared_ptr<VmdbOnPoll> poll;
    std::shared_ptr<VmdbPipe2OnPipe> pipe;  // null once the connection is closed
    std::unique_ptr<VmdbCtx> context;       // acts for the peer
    std::unique_ptr<VmdbCtx> trusted;       // writes the connection's own nodes
    bool delivering = false;
    int stuckSends = 0;           // seen by the watchdog
    bool reportedDenial = false;  // a value that the policy withholds from the peer

    std::list<VmdbMount> mounts;       // changed under both locks
    std::set<std::string> newSchemas;  // a publisher's peer hasn't been told; the database's lock

    // A subscriber's requests. Each is called once, with the peer's answer or the reason why there
    // will be none.
    std::function<void(VmdbError)> versionDone;
    std::function<void(VmdbError)> subscribeDone;
    std::function<void(VmdbError)> commitDone;  // while a thread waits for it
    std::deque<VmdbQueuedCommit> commits;       // oldest first
    bool commitInFlight = false;                // the oldest has been sent
};

// ---- cnx.cc ----------------------------------------------------------------------------------

// Runs `work` under the connection's lock, unless the connection has gone.
void VmdbCnxEnter(void* number, void (*work)(VmdbCnx*));
inline void* VmdbCnxClientData(const VmdbCnx* cnx) {
    return reinterpret_cast<void*>(uintptr_t{cnx->number});
}

// Receives, delivers and sends all that can be done now. A failure has closed the connection.
VmdbError VmdbCnxRecvAndPump(VmdbCnx* cnx);
VmdbError VmdbCnxAsyncSend(VmdbCnx* cnx);
void VmdbCnxDisconnect(VmdbCnx* cnx, VmdbError reason);

enum class VmdbLocalData { Kept, Unset };
void VmdbCnxRemoveMounts(VmdbCnx* cnx, const std::set<std::string>& local, VmdbLocalData data);
// Removes the local copy of a subscriber's mount, with its generations.
void VmdbCnxClearMount(VmdbCnx* cnx, const std::string& local);
void VmdbCnxUpdateMountStateVal(VmdbCnx* cnx);

// ---- cnxWire.cc ------------------------------------------------------------------------------

enum VmdbSection : uint32_t {
    VMDB_SECTION_PUBLISH = 1,
    VMDB_SECTION_SUBSCRIBE = 2,
    VMDB_SECTION_SCHEMA = 4,
    VMDB_SECTION_TUPLES = 8,
    VMDB_SECTION_STATUS = 16,
    VMDB_SECTION_END = 32,
    VMDB_SECTION_VERSION = 128,
};
// Receives one section, which must be among the accepted ones, and does what it asks for.
VmdbError VmdbCnxRecvSection(VmdbCnx* cnx, uint32_t accepted);

VmdbError VmdbCnxSendVersion(VmdbCnx* cnx);
// The paths of a SUBSCRIBE or an END.
VmdbError VmdbCnxSendPaths(VmdbCnx* cnx, const char* section,
                           const std::vector<std::string>& paths);
VmdbError VmdbCnxSendTuples(VmdbCnx* cnx, const VmdbMount& mount,
                            std::span<const VmdbUpdate> updates);
// Peers learn of declarations that follow their mounts: Note remembers one, under the database's
// lock alone, and Send writes them all.
void VmdbCnxNoteSchema(VmdbDb* db, std::string_view path);
VmdbError VmdbCnxSendNewSchemas(VmdbCnx* cnx);

// ---- cnxSubscriber.cc ------------------------------------------------------------------------

VmdbError VmdbCnxVersionSendRecv(VmdbCnx* cnx);
VmdbError VersionAsyncSendRecv(VmdbCnx* cnx, std::function<void(VmdbError)> done);
void VmdbCnxStartMountRequest(VmdbCnx* cnx);
VmdbError VmdbCnxSendQueuedCommit(VmdbCnx* cnx);
VmdbError VmdbCnxRecvStatus(VmdbCnx* cnx, VmdbError status);
// Tells whoever waits for an answer that none will come.
void VmdbCnxCancelRequests(VmdbCnx* cnx, VmdbError reason);

// For the commit. Any thread, without locks.
VmdbError VmdbCnxCommit(VmdbCnx* cnx, const VmdbCtx* committer, std::span<const VmdbUpdate> updates,
                        VmdbCompletion completion);
// These two need the database's lock only.
std::shared_ptr<VmdbCnx> VmdbCnxShare(VmdbCnx* cnx);
bool VmdbCnxServes(const VmdbCnx* cnx, const VmdbCtx* context);  // the context acts for its peer
