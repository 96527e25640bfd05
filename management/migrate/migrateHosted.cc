// The connection of a migration: the messages' way, the source, and the destination.
#include "management/migrate/migrateHosted.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <list>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "devices/mainmem/backing.h"
#include "devices/mainmem/mainMem.h"
#include "lib/asyncsocket/asyncSocket.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "management/migrate/migrateWire.h"

namespace {

constexpr int kSliceMs = 100;  // clients are served in between
constexpr uint64_t kBlockBytes = 16 * kPageSize;
constexpr int64_t kIntroductionTimeUs = 30'000'000;

// Served also while the machine is paused or saved.
constexpr AsyncSocketPollParams kPoll = {.pollClass = PollMaskMainThread};

// Of a process that is the source, its connection to the destination; else the one from the source.
AsyncSocket* connection = nullptr;
MigrateSpec spec;

int64_t NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }

uint64_t GuestBytes() { return MainMem_GetSizeMB() * kMainMemPagesPerMB * kPageSize; }

void CloseConnection() {
    if (AsyncSocket* const old = std::exchange(connection, nullptr)) {
        AsyncSocket_Close(old);
    }
}

// False when the connection has ended meanwhile.
bool ServeClients() {
    const AsyncSocket* const socket = connection;
    Poll_LoopTimeout(false, nullptr, PollClassPump, 0);
    return connection == socket;
}

template <typename Step>
AsyncSocketError RepeatUntil(int64_t deadlineUs, size_t length, Step step) {
    size_t done = 0;
    while (done < length) {
        if (NowUs() >= deadlineUs) {
            return ASOCKERR_TIMEOUT;
        }
        int moved = 0;
        const AsyncSocketError error = step(done, static_cast<int>(length - done), &moved);
        done += static_cast<size_t>(std::max(moved, 0));
        if (error != ASOCKERR_SUCCESS && error != ASOCKERR_TIMEOUT) {
            return error;
        }
        if (error == ASOCKERR_TIMEOUT && !ServeClients()) {
            return ASOCKERR_CLOSED;
        }
    }
    return ASOCKERR_SUCCESS;
}

AsyncSocketError SendAll(std::span<const uint8_t> data, int64_t deadlineUs) {
    return RepeatUntil(deadlineUs, data.size(), [&](size_t done, int length, int* moved) {
        return AsyncSocket_SendBlocking(connection, &data[done], length, moved, kSliceMs);
    });
}

AsyncSocketError ReceiveAll(std::span<uint8_t> data, int64_t deadlineUs) {
    return RepeatUntil(deadlineUs, data.size(), [&](size_t done, int length, int* moved) {
        return AsyncSocket_RecvBlocking(connection, &data[done], length, moved, kSliceMs);
    });
}

AsyncSocketError ReceiveHeader(MigrateHeader* header, int64_t deadlineUs) {
    MigrateHeaderBytes bytes;
    const AsyncSocketError error = ReceiveAll(bytes, deadlineUs);
    if (error == ASOCKERR_SUCCESS) {
        *header = MigrateHeader_Decode(bytes);
    }
    return error;
}

bool IsOurs(const MigrateHeader& header) {
    if (header.version >> kMigrateMajorShift != kMigrateVersion >> kMigrateMajorShift) {
        Log("MIGRATE: Bad version %d message %d (I am version %d)\n",
            static_cast<int>(header.version), static_cast<int>(header.type),
            static_cast<int>(kMigrateVersion));
        return false;
    }
    if (header.migrationId != spec.migrationId) {
        Log("MIGRATE: Refused a message of another migration.\n");
        return false;
    }
    return true;
}

// ---- The source --------------------------------------------------------------------------------

struct {
    MigrateConnectedFn connected = nullptr;  // until it has been called
    uint32_t worldId = 0;
    int64_t deadlineUs = INT64_MAX;
} source;

void OnNoAnswer(void*);

void ForgetConnecting() {
    Poll_CallbackRemove(PollMaskMainThread, 0, OnNoAnswer, nullptr, PollRTime);
    source.connected = nullptr;
}

void EndConnecting(const char* error) {
    if (error != nullptr) {
        CloseConnection();
    }
    if (const MigrateConnectedFn connected = source.connected) {
        ForgetConnecting();
        connected(error);
    }
}

void OnNoAnswer(void*) { EndConnecting("The destination doesn't answer"); }

// Later failures show in the calls that wait.
void OnSourceError(AsyncSocketError error, AsyncSocket* asock, void*) {
    Log("MIGRATE: Error %d on socket %p!\n", error, static_cast<void*>(asock));
    if (source.connected != nullptr) {
        EndConnecting(AsyncSocket_Err2String(error));
    }
}

bool SendMessage(MigrateMessage type, std::span<const uint8_t> data = {}, uint64_t offset = 0) {
    const char* const name = MigrateMessage_Name(type);
    const MigrateHeaderBytes header =
        MigrateHeader_Encode({.type = type,
                              .offset = offset,
                              .length = static_cast<uint32_t>(data.size()),
                              .address = spec.source.s_addr,
                              .migrationId = spec.migrationId,
                              .worldId = source.worldId});
    AsyncSocketError error = SendAll(header, source.deadlineUs);
    if (error == ASOCKERR_SUCCESS) {
        error = SendAll(data, source.deadlineUs);
    }
    if (error != ASOCKERR_SUCCESS) {
        Log("MIGRATE: Unable to send data for %s: %s\n", name, AsyncSocket_Err2String(error));
        CloseConnection();
    }
    return error == ASOCKERR_SUCCESS;
}

bool IsAnswerTo(MigrateMessage type, const MigrateHeader& answer, size_t dataLength = 0) {
    const char* const name = MigrateMessage_Name(type);
    if (answer.replyLength != dataLength) {
        Log("MIGRATE: Received %d bytes wanting a %d byte response to %s\n",
            static_cast<int>(answer.replyLength), static_cast<int>(dataLength), name);
        return false;
    }
    if (answer.type != type) {
        Log("MIGRATE: Received a response to %d when I sent %s(%d)!\n",
            static_cast<int>(answer.type), name, type);
        return false;
    }
    return true;
}

bool AwaitAnswer(MigrateMessage type) {
    MigrateHeader answer;
    const AsyncSocketError error = ReceiveHeader(&answer, source.deadlineUs);
    if (error != ASOCKERR_SUCCESS) {
        Log("MIGRATE: Failure waiting for response to %s\n", MigrateMessage_Name(type));
    }
    if (error != ASOCKERR_SUCCESS || !IsAnswerTo(type, answer)) {
        CloseConnection();
        return false;
    }
    return true;
}

// ---- The source introduces itself --------------------------------------------------------------
//
// The guest runs meanwhile and needs this thread, in the middle of an access to a disk, say. So
// nothing here waits: the answer comes through the poll loop, and there is always room for the two
// short messages that are sent.

struct {
    MigrateHello hello;
    MigrateHeaderBytes answerHeader;
    MigrateHelloAnswer answer;
} introduction;

void EndWithStranger() { EndConnecting("The process that answers there isn't the destination"); }

// False unless whoever has answered knows the secret, and may know that we do.
bool ProveOurselves() {
    const auto random = std::span(introduction.answer).first<kMigrateRandomBytes>();
    const auto prove = [&](MigrateSide side) {
        return MigrateProof_Make(side, spec.secret, spec.migrationId, introduction.hello, random);
    };
    const std::optional<MigrateProof> theirs = prove(MigrateSide::Destination);
    const std::optional<MigrateProof> ours = prove(MigrateSide::Source);
    if (!theirs || !ours ||
        !CryptoKeyedHash_Equal(*theirs,
                               std::span(introduction.answer).subspan<kMigrateRandomBytes>())) {
        Log("MIGRATE: The destination doesn't know the migration's secret.\n");
        return false;
    }
    if (!SendMessage(MIGRATE_PRECOPY_END, *ours)) {
        Log("MIGRATE: Couldn't end precopy!\n");
        return false;
    }
    return true;
}

void OnAnswer(void*, int, AsyncSocket* asock, void*) {
    AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);  // AwaitAnswer reads on
    if (ProveOurselves()) {
        EndConnecting(nullptr);
    } else {
        EndWithStranger();
    }
}

void OnAnswerHeader(void*, int, AsyncSocket* asock, void*) {
    const MigrateHeader header = MigrateHeader_Decode(introduction.answerHeader);
    if (!IsAnswerTo(MIGRATE_PRECOPY_START, header, introduction.answer.size()) ||
        AsyncSocket_Recv(asock, introduction.answer.data(),
                         static_cast<int>(introduction.answer.size()), OnAnswer,
                         nullptr) != ASOCKERR_SUCCESS) {
        EndWithStranger();
    }
}

void OnConnected(AsyncSocket* asock, void*) {
    AsyncSocket_UseNodelay(asock, true);
    source.deadlineUs = NowUs() + kIntroductionTimeUs;
    const uint64_t numPages = GuestBytes() / kPageSize;
    memcpy(introduction.hello.data(), &numPages, sizeof numPages);
    if (CryptoRandom_GetBytes(std::span(introduction.hello).subspan(sizeof numPages)) !=
            CryptoError::Success ||
        !SendMessage(MIGRATE_PRECOPY_START, introduction.hello) ||
        AsyncSocket_Recv(asock, introduction.answerHeader.data(), kMigrateHeaderBytes,
                         OnAnswerHeader, nullptr) != ASOCKERR_SUCCESS) {
        Log("MIGRATE: Couldn't initiate precopy!\n");
        EndWithStranger();
        return;
    }
    VERIFY(Poll_Callback(PollMaskMainThread, 0, OnNoAnswer, nullptr, PollRTime, kIntroductionTimeUs,
                         nullptr) == PollSuccess);
}

// True when the other end has gone for certain, after reading nothing more than has been answered.
bool HasPeerEnded(AsyncSocketError error) {
    const int osError = error == ASOCKERR_GENERIC ? AsyncSocket_GetOSError(connection) : 0;
    return error == ASOCKERR_REMOTE_DISCONNECT || osError == ECONNRESET || osError == EPIPE;
}

// ---- The destination ---------------------------------------------------------------------------

// While a move waits for its source, every user of the host can connect as often as he likes.
constexpr size_t kMaxCandidates = 1000;
constexpr uint32_t kMaxBodyBytes = 1 << 20;
constexpr uint32_t kMaxHelloBytes = 64;
constexpr uint64_t kFirstCheckpointBytes = 2 << 20;
constexpr uint64_t kMaxCheckpointBytes = uint64_t{2} << 30;
constexpr int64_t kAnswerTimeUs = 10'000'000;

// Somebody who has connected. The first who proves that he knows the secret is the source.
struct Peer {
    AsyncSocket* socket;
    MigrateHeaderBytes headerBytes;
    MigrateHeader header;
    std::vector<uint8_t> body;
    std::optional<MigrateProof> expected;  // once he has said hello
    bool hasSentInit = false;
    bool knowsMigration = false;  // has sent its id, which only a client of both sides can tell
};

struct {
    AsyncSocket* listener = nullptr;
    std::list<Peer> peers;
    MigrateReceived received = MigrateReceived::Nothing;
    uint64_t bytes = 0;
    uint64_t memoryEnd = 0;  // of the last pages that have come; they come in order
    std::vector<uint8_t> checkpoint;
} destination;

void StopListening() {
    if (AsyncSocket* const listener = std::exchange(destination.listener, nullptr)) {
        AsyncSocket_Close(listener);
    }
}

void DropPeer(Peer* peer) {
    if (peer->socket == connection) {
        connection = nullptr;
        destination.received = MigrateReceived::Failed;
    }
    AsyncSocket_Close(peer->socket);
    destination.peers.remove_if([peer](const Peer& other) { return &other == peer; });
}

void AdoptSource(Peer* peer) {
    Log("MIGRATE: Starting migration in of world 0x%x.\n", peer->header.worldId);
    connection = peer->socket;
    destination.received = MigrateReceived::Some;
    destination.bytes += kMigrateHeaderBytes + peer->body.size();
    StopListening();
    for (auto it = destination.peers.begin(); it != destination.peers.end();) {
        Peer* const other = &*it++;
        if (other != peer) {
            DropPeer(other);
        }
    }
}

// To somebody who hasn't proved anything: it never waits, and there is always room for the few
// answers that he gets.
bool AnswerStranger(const Peer& peer, std::span<const uint8_t> data) {
    MigrateHeader header = peer.header;
    header.replyLength = static_cast<uint32_t>(data.size());
    const MigrateHeaderBytes bytes = MigrateHeader_Encode(header);
    std::vector<uint8_t> answer(bytes.begin(), bytes.end());
    answer.insert(answer.end(), data.begin(), data.end());
    int moved = 0;
    return AsyncSocket_SendBlocking(peer.socket, answer.data(), static_cast<int>(answer.size()),
                                    &moved, kSliceMs) == ASOCKERR_SUCCESS;
}

// Of those who have shown nothing yet, the one who has had the longest time to.
void MakeRoom() {
    std::list<Peer>& peers = destination.peers;
    if (peers.size() < kMaxCandidates) {
        return;
    }
    const auto leaver = std::ranges::find(peers, false, &Peer::knowsMigration);
    DropPeer(leaver != peers.end() ? &*leaver : &peers.front());
}

bool AnswerHello(Peer* peer) {
    MigrateHello hello;
    if (peer->expected || peer->body.size() != hello.size()) {
        return false;
    }
    std::copy(peer->body.begin(), peer->body.end(), hello.begin());
    uint64_t numPages;
    memcpy(&numPages, hello.data(), sizeof numPages);
    const uint64_t ownPages = GuestBytes() / kPageSize;
    if (numPages != ownPages) {
        Log("MIGRATE: Guest RAM is %lu pages, but we migrated %lu!\n", ownPages, numPages);
        return false;
    }
    MigrateHelloAnswer answer;
    const auto random = std::span(answer).first<kMigrateRandomBytes>();
    if (CryptoRandom_GetBytes(random) != CryptoError::Success) {
        return false;
    }
    const auto prove = [&](MigrateSide side) {
        return MigrateProof_Make(side, spec.secret, spec.migrationId, hello, random);
    };
    const std::optional<MigrateProof> ours = prove(MigrateSide::Destination);
    peer->expected = prove(MigrateSide::Source);
    if (!ours || !peer->expected) {
        return false;
    }
    std::copy(ours->begin(), ours->end(), answer.begin() + kMigrateRandomBytes);
    return AnswerStranger(*peer, answer);
}

// What comes before the proof, and the proof.
bool HandleStranger(Peer* peer) {
    switch (peer->header.type) {
        case MIGRATE_INIT:
            return !std::exchange(peer->hasSentInit, true) && AnswerStranger(*peer, {});
        case MIGRATE_PRECOPY_START:
            return AnswerHello(peer);
        case MIGRATE_PRECOPY_END:
            if (!peer->expected || !CryptoKeyedHash_Equal(*peer->expected, peer->body)) {
                Log("MIGRATE: Refused a source that doesn't know the migration's secret.\n");
                return false;
            }
            AdoptSource(peer);
            return true;
        default:
            Log("MIGRATE: Refused a message from somebody who hasn't proved to be the source.\n");
            return false;
    }
}

bool TakeCheckpointData(const Peer& peer) {
    const uint64_t offset = peer.header.offset;
    const uint64_t length = peer.body.size();
    std::vector<uint8_t>& checkpoint = destination.checkpoint;
    if (offset > kMaxCheckpointBytes || length > kMaxCheckpointBytes - offset) {
        Log("MIGRATE: Received checkpoint data at %lu, which is out of range!\n", offset);
        return false;
    }
    if (offset + length > checkpoint.size()) {
        const uint64_t capacity =
            std::max<uint64_t>(checkpoint.size() + checkpoint.size() / 2, offset + length);
        Log("MIGRATE: Growing migrate CPT buffer to %ld bytes.\n", static_cast<long>(capacity));
        checkpoint.resize(capacity);
    }
    std::copy(peer.body.begin(), peer.body.end(),
              checkpoint.begin() + static_cast<ptrdiff_t>(offset));
    return true;
}

bool TakePages(const Peer& peer) {
    static constexpr uint8_t kZeroPage[kPageSize] = {};
    const uint64_t offset = peer.header.offset;
    const std::span<const uint8_t> pages =
        peer.body.size() < kPageSize ? std::span<const uint8_t>(kZeroPage) : peer.body;
    if (offset > GuestBytes() || pages.size() > GuestBytes() - offset) {
        Log("MIGRATE: Received RAM at %ld, which is out of range!\n", static_cast<long>(offset));
        return false;
    }
    destination.memoryEnd = offset + pages.size();
    if (!MainMem_GetPageFile()->Write(offset, pages)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.migrate.writeMemory)Couldn't write the memory of the virtual machine: "
            "%s.\n",
            Err_LastErrnoString());
        return false;
    }
    return true;
}

bool HandleMessage(const Peer& peer) {
    const uint32_t type = peer.header.type;
    switch (type) {
        case MIGRATE_INIT:
            return true;
        case MIGRATE_SAVE_END:
            Log("MIGRATE: migID 0x%x is all done.\n", peer.header.worldId);
            destination.received = MigrateReceived::All;
            return true;
        case MIGRATE_WRITE_DATA:
            return TakeCheckpointData(peer);
        case MIGRATE_WRITE_PAGE:
            return TakePages(peer);
        default:
            Log("MIGRATE: Received unknown message %d.  Aborting.\n", static_cast<int>(type));
            return false;
    }
}

bool Answer(const MigrateHeader& header) {
    const AsyncSocketError error = SendAll(MigrateHeader_Encode(header), NowUs() + kAnswerTimeUs);
    if (error != ASOCKERR_SUCCESS) {
        Log("MIGRATE: Unable to send reply: %s\n", AsyncSocket_Err2String(error));
    }
    return error == ASOCKERR_SUCCESS;
}

void OnHeader(void* buffer, int length, AsyncSocket* asock, void* clientData);

void FinishMessage(Peer* peer) {
    const uint32_t type = peer->header.type;
    const bool isSource = peer->socket == connection;
    if (isSource) {
        destination.bytes += kMigrateHeaderBytes + peer->body.size();
    }
    if (!(isSource ? HandleMessage(*peer) : HandleStranger(peer))) {
        Log("MIGRATE: Failed while handling message %d.  Aborting.\n", static_cast<int>(type));
        DropPeer(peer);
        return;
    }
    if (isSource && type == MIGRATE_INIT && !Answer(peer->header)) {
        if (connection != nullptr) {  // else a client has cancelled meanwhile, and the peer is gone
            DropPeer(peer);
        }
        return;
    }
    if (isSource && type == MIGRATE_SAVE_END) {  // MigrateHosted_TakeOver reads on
        AsyncSocket_CancelRecvEx(peer->socket, nullptr, nullptr, nullptr, true);
    } else if (AsyncSocket_Recv(peer->socket, peer->headerBytes.data(), kMigrateHeaderBytes,
                                OnHeader, peer) != ASOCKERR_SUCCESS) {
        DropPeer(peer);
    }
}

void OnBody(void*, int, AsyncSocket*, void* clientData) {
    FinishMessage(static_cast<Peer*>(clientData));
}

void OnHeader(void*, int, AsyncSocket*, void* clientData) {
    auto* const peer = static_cast<Peer*>(clientData);
    peer->header = MigrateHeader_Decode(peer->headerBytes);
    if (!IsOurs(peer->header)) {
        DropPeer(peer);
        return;
    }
    peer->knowsMigration = true;
    if (peer->header.length > (peer->socket == connection ? kMaxBodyBytes : kMaxHelloBytes)) {
        Log("MIGRATE: Refused a message of %u bytes.\n", peer->header.length);
        DropPeer(peer);
        return;
    }
    peer->body.resize(peer->header.length);
    if (peer->body.empty()) {
        FinishMessage(peer);
    } else if (AsyncSocket_Recv(peer->socket, peer->body.data(),
                                static_cast<int>(peer->body.size()), OnBody,
                                peer) != ASOCKERR_SUCCESS) {
        DropPeer(peer);
    }
}

void OnPeerError(AsyncSocketError error, AsyncSocket* asock, void* clientData) {
    Log("MIGRATE: Error %d on socket %p!\n", error, static_cast<void*>(asock));
    DropPeer(static_cast<Peer*>(clientData));
}

void OnAccepted(AsyncSocket* asock, void*) {
    std::string address;
    if (AsyncSocket_GetRemoteIPStr(asock, &address) != ASOCKERR_SUCCESS ||
        address != MigrateSpec_AddressText(spec.source)) {
        Log("MIGRATE: Refused a connection from %s.\n", address.c_str());
        AsyncSocket_Close(asock);
        return;
    }
    MakeRoom();
    Peer* const peer = &destination.peers.emplace_back(Peer{.socket = asock});
    AsyncSocket_SetErrorFn(asock, OnPeerError, peer);
    AsyncSocket_UseNodelay(asock, true);
    if (AsyncSocket_Recv(asock, peer->headerBytes.data(), kMigrateHeaderBytes, OnHeader, peer) !=
        ASOCKERR_SUCCESS) {
        DropPeer(peer);
    }
}

void OnListenerError(AsyncSocketError error, AsyncSocket* asock, void*) {
    Log("MIGRATE: Error %d on socket %p!\n", error, static_cast<void*>(asock));
}

bool AwaitFromSource(MigrateMessage type, int64_t deadlineUs) {
    MigrateHeader header;
    const AsyncSocketError error = ReceiveHeader(&header, deadlineUs);
    if (error != ASOCKERR_SUCCESS) {
        Log("MIGRATE: Failure waiting for %s: %s\n", MigrateMessage_Name(type),
            AsyncSocket_Err2String(error));
        return false;
    }
    if (!IsOurs(header) || header.type != type || header.length != 0) {
        Log("MIGRATE: Received %s in the place of %s.\n", MigrateMessage_Name(header.type),
            MigrateMessage_Name(type));
        return false;
    }
    return Answer(header);
}

}  // namespace

void MigrateHosted_Connect(const MigrateSpec& migration, uint32_t worldId,
                           MigrateConnectedFn done) {
    spec = migration;
    source = {.connected = done, .worldId = worldId};
    AsyncSocketError error = ASOCKERR_SUCCESS;
    connection = AsyncSocket_Connect(MigrateSpec_AddressText(spec.destination).c_str(),
                                     kMigratePort, OnConnected, nullptr, &kPoll, &error);
    if (connection == nullptr) {
        EndConnecting(AsyncSocket_Err2String(error));
        return;
    }
    AsyncSocket_SetErrorFn(connection, OnSourceError, nullptr);
}

void MigrateHosted_SetDeadline(int64_t deadlineUs) { source.deadlineUs = deadlineUs; }
bool MigrateHosted_IsLate() { return NowUs() >= source.deadlineUs; }

bool MigrateHosted_WriteData(uint64_t offset, const void* data, size_t length) {
    if (length == 0) {
        return true;
    }
    if (!SendMessage(MIGRATE_WRITE_DATA, {static_cast<const uint8_t*>(data), length}, offset)) {
        Log("MIGRATE: Couldn't write %lu bytes of CPT data at offset %lu\n", length, offset);
        return false;
    }
    return true;
}

// The destination's memory begins with zeros, and these aren't sent. The last block always is: it
// completes the progress there.
bool MigrateHosted_SendMemory(void (*progress)(int percent)) {
    const uint64_t size = GuestBytes();
    std::vector<uint8_t> block(kBlockBytes);
    int lastPercent = 0;
    for (uint64_t offset = 0; offset < size; offset += block.size()) {
        block.resize(std::min(kBlockBytes, size - offset));
        const uint64_t end = offset + block.size();
        const bool isRead = MainMem_GetPageFile()->Read(offset, block);
        const bool isZero = block[0] == 0 && memcmp(&block[0], &block[1], block.size() - 1) == 0;
        if (!isRead ||
            ((!isZero || end == size) && !SendMessage(MIGRATE_WRITE_PAGE, block, offset))) {
            Log("MIGRATE: Couldn't write pages %ld-%ld!\n", static_cast<long>(offset / kPageSize),
                static_cast<long>(end / kPageSize - 1));
            return false;
        }
        const int percent = static_cast<int>(end * 100 / size);
        if (std::exchange(lastPercent, percent) != percent) {
            progress(percent);
            if (!ServeClients()) {
                return false;
            }
        }
    }
    return true;
}

bool MigrateHosted_OfferMachine() {
    if (!SendMessage(MIGRATE_SAVE_END)) {
        Log("MIGRATE: Couldn't send SAVE_END!\n");
        return false;
    }
    return SendMessage(MIGRATE_RESTORE_START) && AwaitAnswer(MIGRATE_RESTORE_START);
}

MigrateHandOver MigrateHosted_HandOver(int64_t patienceS) {
    const int64_t deadlineUs = NowUs() + patienceS * 1'000'000;
    const MigrateHeaderBytes header = MigrateHeader_Encode({.type = MIGRATE_RESTORE_END,
                                                            .address = spec.source.s_addr,
                                                            .migrationId = spec.migrationId,
                                                            .worldId = source.worldId});
    AsyncSocketError error = SendAll(header, deadlineUs);
    MigrateHeader answer;
    if (error == ASOCKERR_SUCCESS) {
        error = ReceiveHeader(&answer, deadlineUs);
    }
    MigrateHandOver result = MigrateHandOver::Unknown;
    if (error == ASOCKERR_SUCCESS) {
        result = IsAnswerTo(MIGRATE_RESTORE_END, answer) ? MigrateHandOver::Taken
                                                         : MigrateHandOver::Unknown;
    } else if (HasPeerEnded(error)) {
        result = MigrateHandOver::NotTaken;
    }
    CloseConnection();
    return result;
}

bool MigrateHosted_Listen(const MigrateSpec& migration) {
    spec = migration;
    destination.received = MigrateReceived::Nothing;
    destination.bytes = 0;
    destination.memoryEnd = 0;
    destination.checkpoint.assign(kFirstCheckpointBytes, 0);
    AsyncSocketError error = ASOCKERR_SUCCESS;
    destination.listener =
        AsyncSocket_Listen("0.0.0.0", kMigratePort, OnAccepted, nullptr, &kPoll, &error);
    if (destination.listener == nullptr) {
        Log("MIGRATE: failed to %s to IP %d port %d, error %d: %s\n", "listen",
            static_cast<int>(spec.destination.s_addr), static_cast<int>(kMigratePort), error,
            AsyncSocket_Err2String(error));
        return false;
    }
    AsyncSocket_SetErrorFn(destination.listener, OnListenerError, nullptr);
    return true;
}

MigrateProgress MigrateHosted_GetProgress() {
    return {destination.received, destination.bytes,
            static_cast<int>(destination.memoryEnd * 100 / GuestBytes())};
}

size_t MigrateHosted_ReadData(uint64_t offset, void* buffer, size_t length) {
    const std::vector<uint8_t>& checkpoint = destination.checkpoint;
    if (offset >= checkpoint.size()) {
        Log("MIGRATE: Request for %d bytes at %d (beyond %ld)\n", static_cast<int>(length),
            static_cast<int>(offset), static_cast<long>(checkpoint.size()));
        return 0;
    }
    const size_t count = std::min<size_t>(length, checkpoint.size() - offset);
    memcpy(buffer, &checkpoint[offset], count);
    return count;
}

bool MigrateHosted_TakeOver(int timeoutMs) {
    const int64_t deadlineUs = NowUs() + int64_t{timeoutMs} * 1000;
    return connection != nullptr && AwaitFromSource(MIGRATE_RESTORE_START, deadlineUs) &&
           AwaitFromSource(MIGRATE_RESTORE_END, deadlineUs);
}

void MigrateHosted_Close() {
    ForgetConnecting();
    StopListening();
    while (!destination.peers.empty()) {
        DropPeer(&destination.peers.front());
    }
    CloseConnection();
    destination.checkpoint = {};
}
