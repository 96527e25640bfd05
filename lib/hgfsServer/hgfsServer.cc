/*
 * Takes a guest's request from raw bytes to a packed reply. HgfsTransport::Receive unpacks the
 * header, finds or begins the session, lets Run check the packet's size and call the operation,
 * and has CompleteRequest put header and payload together. A transport keeps its sessions in a map
 * under one lock, which isn't held while files are read or written. Open files, searches and the
 * shares' directories belong to HgfsServerState, which the transports of a server have in common.
 * A counter of share changes there makes a running request repeat the closing of what is no longer
 * allowed.
 */
#include "lib/hgfsServer/hgfsServer.h"

#include <errno.h>
#include <fcntl.h>
#include <x86intrin.h>

#include <algorithm>

#include "lib/hgfsServer/hgfsServerInt.h"
#include "lib/log/guestLog.h"

struct HgfsSession {
    HgfsSession(std::shared_ptr<HgfsServerState> state, uint64_t number, uint32_t packetSize)
        : server(std::move(state)), id(number), maxPacketSize(packetSize) {
        GUEST_LOG("%s: init session %p id %lx\n", "HgfsServerAllocateSession",
                  static_cast<const void*>(this), id);
    }
    ~HgfsSession() {
        GUEST_LOG("%s: teardown session %p id 0x%lx\n", "HgfsServerExitSessionInternal",
                  static_cast<const void*>(this), id);
        // Files and searches name their session by its address. They must go before this memory is
        // free, or a later session at the same address would find them as its own.
        server->nodes.CloseAll([this](const HgfsNode& node) { return node.session == this; });
        server->searches.CloseAll([this](const HgfsSearch& each) { return each.session == this; });
    }
    HgfsSession(const HgfsSession&) = delete;
    HgfsSession& operator=(const HgfsSession&) = delete;

    // Held here so that the destructor can still close files when the HgfsServer itself has gone.
    const std::shared_ptr<HgfsServerState> server;
    const uint64_t id;
    const uint32_t maxPacketSize;
};

struct HgfsTransport::Sessions {
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("HgfsSessionArrayLock", 0xf0004010)};
    // Under the lock. A request that runs holds its session, which is torn down after the last.
    std::unordered_map<uint64_t, std::shared_ptr<HgfsSession>> byId;
    uint64_t defaultId = HGFS_NO_SESSION;  // of requests before V4, which name none
    bool isClosed = false;
};

namespace {

// For one transport. The session that AddSession makes for requests before V4 takes one of these
// places too.
constexpr size_t MAX_SESSIONS = 1024;
constexpr uint32_t SESSION_FLAG = 1;  // every session has it
constexpr uint32_t NUM_CAPABILITIES = 65;

int NotSupported(HgfsRequest* /*request*/) { return EOPNOTSUPP; }

// Gives the same answer as Run does for a number beyond the table, so the guest can't tell these
// operations from ones that don't exist.
int NotKnown(HgfsRequest* /*request*/) { return EPROTO; }

// By operation. Sessions are the transport's, which looks here for the size alone.
constexpr struct {
    int (*run)(HgfsRequest* request);
    size_t minSize;  // of the whole packet
} operations[] = {
    {HgfsServerOpen, 22},           // Open
    {HgfsServerRead, 24},           // Read
    {HgfsServerWrite, 26},          // Write
    {HgfsServerClose, 12},          // Close
    {HgfsServerSearchOpen, 13},     // SearchOpen
    {HgfsServerSearchRead, 16},     // SearchRead
    {HgfsServerSearchClose, 12},    // SearchClose
    {HgfsServerGetattr, 13},        // GetAttr
    {HgfsServerSetattr, 59},        // SetAttr
    {HgfsServerCreateDir, 14},      // CreateDir
    {HgfsServerDeleteFile, 13},     // DeleteFile
    {HgfsServerDeleteDir, 13},      // DeleteDir
    {HgfsServerRename, 18},         // Rename
    {HgfsServerQueryVolume, 13},    // QueryVolumeInfo
    {HgfsServerOpen, 77},           // OpenV2
    {HgfsServerGetattr, 25},        // GetAttrV2
    {HgfsServerSetattr, 129},       // SetAttrV2
    {HgfsServerSearchRead, 16},     // SearchReadV2
    {HgfsServerCreateSymlink, 18},  // CreateSymlink
    {NotSupported, 16},             // ServerLockChange
    {HgfsServerCreateDir, 25},      // CreateDirV2
    {HgfsServerDeleteFile, 25},     // DeleteFileV2
    {HgfsServerDeleteDir, 25},      // DeleteDirV2
    {HgfsServerRename, 34},         // RenameV2
    {HgfsServerOpen, 89},           // OpenV3
    {HgfsServerRead, 32},           // ReadV3
    {HgfsServerWrite, 34},          // WriteV3
    {HgfsServerClose, 20},          // CloseV3
    {HgfsServerSearchOpen, 33},     // SearchOpenV3
    {HgfsServerSearchRead, 28},     // SearchReadV3
    {HgfsServerSearchClose, 20},    // SearchCloseV3
    {HgfsServerGetattr, 41},        // GetAttrV3
    {HgfsServerSetattr, 145},       // SetAttrV3
    {HgfsServerCreateDir, 45},      // CreateDirV3
    {HgfsServerDeleteFile, 41},     // DeleteFileV3
    {HgfsServerDeleteDir, 41},      // DeleteDirV3
    {HgfsServerRename, 58},         // RenameV3
    {HgfsServerQueryVolume, 33},    // QueryVolumeInfoV3
    {HgfsServerCreateSymlink, 50},  // CreateSymlinkV3
    {NotSupported, 16},             // ServerLockChangeV3
    {NotKnown, 33},                 // WriteWin32StreamV3
    {NotKnown, 24},                 // CreateSessionV4
    {NotKnown, 8},                  // DestroySessionV4
    {HgfsServerRead, 24},           // ReadFastV4
    {HgfsServerWrite, 26},          // WriteFastV4
    {NotKnown, 37},                 // SetWatchV4
    {NotKnown, 8},                  // RemoveWatchV4
    {NotKnown, 0},                  // NotifyV4, which only a server sends
    {HgfsServerSearchRead, 33},     // SearchReadV4
};
// The operation's number is the index, so a row left out would shift all that follow. This finds a
// missing or surplus row, but not two that have changed places.
static_assert(std::size(operations) == HGFS_OP_SEARCH_READ_V4 + 1);

// What CreateSession tells the guest; Run goes by the table instead. The default case takes V1 to
// V3 without the lock changes, and says no to numbers beyond the table, since those are larger
// than the bound. The fast operations need a channel with a data buffer.
bool IsSupported(uint32_t operation, uint32_t channelFlags) {
    switch (operation) {
        case HGFS_OP_CREATE_SESSION_V4:
        case HGFS_OP_DESTROY_SESSION_V4:
            return true;
        case HGFS_OP_READ_FAST_V4:
        case HGFS_OP_WRITE_FAST_V4:
        case HGFS_OP_SEARCH_READ_V4:
            return (channelFlags & HGFS_CHANNEL_HAS_DATA) != 0;
        default:
            return operation < HGFS_OP_SERVER_LOCK_CHANGE_V3 &&
                   operation != HGFS_OP_SERVER_LOCK_CHANGE;
    }
}

// Packs the reply and returns its size.
size_t CompleteRequest(HgfsRequest* request, int error) {
    const size_t headerSize = HgfsReplyHeaderSize(request->header);
    const std::span<uint8_t> out = request->packet->reply;
    size_t payload = std::max(request->reply.size(), request->sizeInPlace);
    // The first comparison keeps the subtraction from wrapping. With a header of 8 bytes and a
    // buffer of 100, a payload of up to 92 fits, and a longer one turns the success into an error.
    if (error == 0 && (out.size() < headerSize || out.size() - headerSize < payload)) {
        error = HGFS_INTERNAL_ERROR;
    }
    if (error != 0) {
        payload = 0;
        // An operation may have put data there before it failed; none of it is to be delivered.
        request->packet->dataSize = 0;
    } else if (request->sizeInPlace == 0) {
        std::copy(request->reply.begin(), request->reply.end(),
                  out.begin() + static_cast<ptrdiff_t>(headerSize));
    }
    // Comes after the copy. V1 and V2 have their header in the first 8 bytes of the payload, which
    // Reply() leaves zero, so copying later would wipe it out.
    if (!HgfsPackReplyHeader(request->header, error, payload, out)) {
        static uint32_t count;
        LogThrottled(&count, "%s: Error packing header!\n", "HgfsServerCompleteRequest");
        return 0;
    }
    // After an error the payload is 0, and with it the room that V1 and V2 count for their header.
    // The reply still has to include those 8 bytes.
    return std::max(headerSize + payload, HGFS_OLD_HEADER_SIZE);
}

}  // namespace

HgfsServer::HgfsServer(std::shared_ptr<const HgfsShareSource> shares,
                       const HgfsServerConfig& config)
    : state_(std::make_shared<HgfsServerState>(std::move(shares), config)) {}

// A shared_ptr that shares ownership with an empty one owns nothing, so the caller's object isn't
// deleted with the last copy.
HgfsServer::HgfsServer(const HgfsShareSource* shares, const HgfsServerConfig& config)
    : HgfsServer(std::shared_ptr<const HgfsShareSource>(std::shared_ptr<void>(), shares), config) {}

std::unique_ptr<HgfsTransport> HgfsServer::Connect(uint32_t channelFlags, uint32_t maxPacketSize) {
    return std::make_unique<HgfsTransport>(state_, channelFlags, maxPacketSize);
}

HgfsEndedFiles HgfsServerState::CloseForbidden() {
    std::vector<HgfsShare> allowed;
    std::vector<std::string> paths;
    for (const std::string& name : shares->Names()) {
        // A share can vanish between the two calls, and then counts as not allowed.
        if (std::optional<HgfsShare> share = shares->Find(name)) {
            share->path = share->path.empty() ? "/" : share->path;
            paths.push_back(share->path);
            allowed.push_back(*std::move(share));
        }
    }
    // The same folder can be shared under another name now, or only to be read.
    const auto find = [&](const HgfsShare& former) {
        const HgfsShare* found = nullptr;
        for (const HgfsShare& share : allowed) {
            // The first share with the same path is taken, and one that also has the former name
            // replaces it. If "a" was at /x and now "b" and "a" both are, the file stays with "a".
            if (share.path == former.path && (found == nullptr || share.name == former.name)) {
                found = &share;
            }
        }
        return found;
    };
    std::vector<HgfsDescriptor> closed = nodes.CloseAll([&](HgfsNode& node) {
        const HgfsShare* const share = find(node.place.share);
        if (share == nullptr || !share->mayRead || (node.access != O_RDONLY && !share->mayWrite)) {
            return true;
        }
        // What stays open goes on with the share's present name, rights and options, not with
        // those from when it was opened.
        node.place.share = *share;
        return false;
    });
    searches.CloseAll([&](const HgfsSearch& search) {
        const HgfsShare* const share = search.isShareList ? nullptr : find(search.place.share);
        return !search.isShareList && (share == nullptr || !share->mayRead);
    });
    roots.KeepOnly(paths);
    // The descriptors go to the caller, who decides when letting go of them may block.
    return std::make_shared<std::vector<HgfsDescriptor>>(std::move(closed));
}

HgfsEndedFiles HgfsServer::InvalidateObjects() {
    // Counted before closing. A request that adds a file by the old shares either does so before
    // CloseAll looks, or sees the new count at its end and closes the file itself. In the other
    // order it could end between the two steps and leave the file open.
    state_->changes++;
    return state_->CloseForbidden();
}

uint32_t HgfsServer::GetHandleCounter() const { return state_->handles; }

void HgfsServer::SetHandleCounter(uint32_t counter) { state_->handles = counter; }

HgfsTransport::HgfsTransport(std::shared_ptr<HgfsServerState> server, uint32_t channelFlags,
                             uint32_t maxPacketSize)
    : server_(std::move(server)),
      channelFlags_(channelFlags),
      maxPacketSize_(maxPacketSize),
      sessions_(std::make_unique<Sessions>()) {}

HgfsTransport::~HgfsTransport() { Disconnect(); }

HgfsEndedFiles HgfsTransport::Disconnect() {
    auto ended = std::make_shared<decltype(sessions_->byId)>();
    const ExclLockScope scope(sessions_->lock.get());
    sessions_->isClosed = true;
    // The sessions leave the map under the lock but are torn down when the caller drops the
    // result, since closing their files can block. A second call, such as the destructor's, finds
    // the map empty.
    ended->swap(sessions_->byId);
    return ended;
}

bool HgfsTransport::IsConnected() const {
    const ExclLockScope scope(sessions_->lock.get());
    return !sessions_->isClosed;
}

std::shared_ptr<HgfsSession> HgfsTransport::AddSession(uint32_t maxPacketSize, int* error) {
    // Both callers hold the lock, so the count and the choice of the id below can't be overtaken
    // by another request.
    if (sessions_->byId.size() >= MAX_SESSIONS) {
        *error = ECONNREFUSED;
        return nullptr;
    }
    uint64_t id = __rdtsc();
    while (id == HGFS_NO_SESSION || sessions_->byId.contains(id)) {
        id++;
    }
    auto session =
        std::make_shared<HgfsSession>(server_, id, std::min(maxPacketSize, maxPacketSize_));
    sessions_->byId[id] = session;
    return session;
}

std::shared_ptr<HgfsSession> HgfsTransport::FindSession(const HgfsHeader& header, int* error) {
    const ExclLockScope scope(sessions_->lock.get());
    // defaultId starts as HGFS_NO_SESSION, which AddSession never gives out. The first request
    // before V4 therefore finds nothing and gets a new session below.
    const auto found = sessions_->byId.find(header.isV4 ? header.sessionId : sessions_->defaultId);
    if (found != sessions_->byId.end()) {
        return found->second;
    }
    if (header.isV4) {
        *error = ENETRESET;
        return nullptr;
    }
    std::shared_ptr<HgfsSession> session = AddSession(maxPacketSize_, error);
    if (session != nullptr) {
        sessions_->defaultId = session->id;
    }
    return session;
}

int HgfsTransport::CreateSession(HgfsRequest* request) {
    const std::optional<HgfsSessionRequest> wanted = HgfsUnpackCreateSession(request->header);
    if (!wanted) {
        return EPROTO;
    }
    int error = 0;
    const ExclLockScope scope(sessions_->lock.get());
    const std::shared_ptr<HgfsSession> session = AddSession(wanted->maxPacketSize, &error);
    if (session == nullptr) {
        return error;
    }
    HgfsWriter writer = request->Reply();
    writer.Put(session->id).Put(NUM_CAPABILITIES).Put(session->maxPacketSize);
    writer.Put<uint32_t>(0).Put(SESSION_FLAG).Put<uint32_t>(0);
    // Each operation takes 8 bytes, its number and whether it is supported: 65 of them are 520
    // bytes behind the 28 above.
    for (uint32_t operation = 0; operation < NUM_CAPABILITIES; operation++) {
        writer.Put(operation).Put<uint32_t>(IsSupported(operation, channelFlags_) ? 1 : 0);
    }
    return 0;
}

int HgfsTransport::DestroySession(HgfsRequest* request) {
    const ExclLockScope scope(sessions_->lock.get());
    const uint64_t id = request->session->id;
    // Otherwise a later session that happened to get the same number would be taken for the
    // default one.
    if (sessions_->defaultId == id) {
        sessions_->defaultId = HGFS_NO_SESSION;
    }
    // Only the map's reference goes here. Receive still holds the session, so its files are closed
    // after this lock has been released.
    sessions_->byId.erase(id);
    return request->Done();
}

int HgfsTransport::Run(HgfsRequest* request) {
    const uint32_t operation = request->header.operation;
    if (operation >= std::size(operations) ||
        request->packet->request.size() < operations[operation].minSize) {
        return EPROTO;
    }
    switch (operation) {
        case HGFS_OP_CREATE_SESSION_V4:
            return CreateSession(request);
        case HGFS_OP_DESTROY_SESSION_V4:
            return DestroySession(request);
        default:
            return operations[operation].run(request);
    }
}

size_t HgfsTransport::Receive(HgfsPacket* packet) {
    packet->dataSize = 0;
    HgfsHeader header;
    int error = HgfsUnpackHeaderV4(packet->request, &header);
    if (error == HGFS_INTERNAL_ERROR) {
        return 0;
    }
    if (!IsConnected()) {
        return 0;
    }
    std::shared_ptr<HgfsSession> session;
    // A request to create a session can't name one yet, and looking for it would be answered as a
    // stale session.
    if (error == 0 && header.operation != HGFS_OP_CREATE_SESSION_V4) {
        session = FindSession(header, &error);
    }
    if (session == nullptr) {
        header.sessionId = HGFS_NO_SESSION;
    }
    HgfsRequest request = {server_.get(), session.get(), header, packet, {}};
    // Read before the operation looks at any share, so that a change during Run shows as a
    // difference afterwards.
    const uint64_t changes = server_->changes;
    if (error == 0) {
        error = Run(&request);
    }
    if (server_->changes != changes) {
        server_->CloseForbidden();
    }
    return CompleteRequest(&request, error);
}
