/*
 * Serves requests from clients on a Unix socket and sends them replies, progress and change
 * notices. AddClient wraps an accepted descriptor in an async socket and lists it; Receive and
 * HaveBytes then take turns, reading a header, reading its payload, handing the request on and
 * posting the next header. Outgoing frames are built whole and queued, with a count per client of
 * the bytes not yet taken. One recursive lock guards the shared state and is given up only around
 * the request function. Initialization comes first; after it, listening can be stopped, paused and
 * resumed until destruction closes the clients.
 */
#include "qev/zorad/zoradTransport.h"

#include <protobuf-c/protobuf-c.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory_resource>
#include <string>
#include <utility>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/connect/cnx.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "lib/ssl/ssl.h"
#include "qev/zorad/zoradMsgList.h"

namespace {

// Bounds the sum of the four lengths in a header, not each one, so that a payload's size also fits
// the int the socket calls take.
constexpr uint64_t kMaxPayload = 64 << 20;
// A client that has left more than this unread gets no more, and is dropped.
constexpr size_t kMaxUnread = 16 << 20;
constexpr int kDrainMs = 20'000;
// Registering and removing the accept callback must name the same flags for the poll to match
// them, so both use this constant.
constexpr uint32_t kAcceptFlags = PollFlagPeriodic | PollFlagRead;

// Numbers are little-endian, as this host's are.
struct Header {
    uint64_t opcode;
    uint64_t sequence;
    // The payload holds these four parts in this order, without gaps. A name's length counts its
    // NUL, and 0 means that the name is left out.
    uint64_t deviceLength;
    uint64_t operationLength;
    uint64_t operationIdLength;
    uint64_t dataLength;
};
// The struct is received and sent as raw bytes, so padding or a changed field would break the
// framing with the other side.
static_assert(sizeof(Header) == 48);

// Taken before the sockets' own calls, and given up while a request is carried out, which may take
// any other lock.
MXUserRecLock* ListLock() {
    // The first call creates the lock and stores it here; later calls get the same one. It is
    // recursive, which lets functions that hold it call others that take it again.
    static MXUserRecLock* lock = nullptr;
    return MXUser_GetOrCreateRecLock(&lock, "zoradTransportListLock", 0xf0007010);
}

}  // namespace

// Guarded by the list's lock. Requests keep the record of a client that has gone.
struct ZoradTransportClient {
    AsyncSocket* socket;  // null once closed
    bool isUI;
    bool receiving = true;  // false while paused
    Header header = {};
    // Null while a header is received. Not filled beforehand: a client that announces much and
    // sends nothing must not cost memory.
    std::unique_ptr<uint8_t[]> payload;
    size_t payloadSize = 0;
    int received = 0;        // of the header or the payload, before a pause
    size_t queuedBytes = 0;  // that its socket hasn't taken yet

    // Closing gives the unsent frames back, and each of them lowers queuedBytes. That works
    // because members outlive the destructor's body.
    ~ZoradTransportClient() { AsyncSocket_Close(socket); }
    // A socket can have lost its peer while the client is still listed, so a pointer that isn't
    // null is not enough.
    bool IsConnected() const {
        return socket != nullptr && AsyncSocket_GetState(socket) == AsyncSocketConnected;
    }
};

namespace {

using ClientPtr = std::shared_ptr<ZoradTransportClient>;

// Guarded by the list's lock.
bool initialized = false;
ZoradFrameFn requestFn = nullptr;
// Null when not listening. With a listener but accepting false, listening is paused and can go on
// with the same socket.
std::unique_ptr<CnxConnection> listener;
bool accepting = false;                       // else new clients wait in the listener's queue
std::unique_ptr<CnxConnection> lastListener;  // takes nobody any more who hasn't connected before
std::vector<ClientPtr> clients;               // newest last

// Socket callbacks carry only a raw pointer. This turns it into an owning one, so the record
// outlives a CloseClient made during the callback.
ClientPtr Find(const ZoradTransportClient* client) {
    const auto found = std::ranges::find(clients, client, &ClientPtr::get);
    return found == clients.end() ? nullptr : *found;
}

// A second call for the same client does nothing, as only the one that removes it from the list
// closes the socket. The reference must not be to an element of the list itself, which the erasing
// moves or destroys; loops that may close clients therefore walk a copy.
void CloseClient(const ClientPtr& client, int error) {
    const RecLockScope lock(ListLock());
    if (std::erase(clients, client) != 0) {
        Log("%s: Closing transport %p (err = %d)\n", "ZoradTransport_ServerCloseClient",
            static_cast<void*>(client.get()), error);
        AsyncSocket_Close(std::exchange(client->socket, nullptr));
    }
}

// ---- Receiving -------------------------------------------------------------------------------

void HaveBytes(void*, int, AsyncSocket*, void* data);

// Posts the receive of what is missing of the header or the payload; closes the client on failure.
bool Receive(const ClientPtr& client) {
    // The payload pointer doubles as the state: null means that the header is being read. After a
    // pause at 20 of the header's 48 bytes, received is 20, and the receive asks for the other 28
    // at offset 20.
    const bool inHeader = client->payload == nullptr;
    uint8_t* const buffer =
        inHeader ? reinterpret_cast<uint8_t*>(&client->header) : client->payload.get();
    const int length = static_cast<int>(inHeader ? sizeof(Header) : client->payloadSize);
    const AsyncSocketError error =
        AsyncSocket_Recv(client->socket, buffer + client->received, length - client->received,
                         HaveBytes, client.get());
    if (error != ASOCKERR_SUCCESS) {
        Warning("%s: Error registering recv callback: %s\n", "ZoradTransport",
                AsyncSocket_Err2String(error));
        CloseClient(client, error);
    }
    // The record may have left the list by now, but the caller's pointer still holds it.
    client->receiving = error == ASOCKERR_SUCCESS;
    return client->receiving;
}

// False for a frame that can't be trusted.
bool GetPayloadSize(const Header& header, size_t* size) {
    *size = 0;
    for (const uint64_t length : {header.deviceLength, header.operationLength,
                                  header.operationIdLength, header.dataLength}) {
        // Comparing with what is left avoids a sum that could wrap, since the size so far never
        // exceeds the maximum. After lengths of 60 MiB and 3 MiB, 1 MiB is left, and a third
        // length of 2 MiB is refused.
        if (length > kMaxPayload - *size) {
            return false;
        }
        *size += length;
    }
    return true;
}

// Takes a name off the front of the payload. False when it doesn't end with its NUL.
bool TakeName(std::span<const uint8_t>* payload, uint64_t length, std::string_view* name) {
    // A name left out stays empty and is no error; the caller decides whether it is needed.
    if (length == 0) {
        return true;
    }
    // The length lies within the payload, because the payload's size is the sum of the header's
    // lengths.
    const auto* const text = reinterpret_cast<const char*>(payload->data());
    *payload = payload->subspan(length);
    // The view made below ends at the first NUL, which this check guarantees to exist. Eight bytes
    // "abc\0def\0" give "abc", and all eight are still taken off. The names can thus be logged as
    // C strings too.
    if (text[length - 1] != '\0') {
        return false;
    }
    *name = text;
    return true;
}

// Expects the list's lock to be held, as it is in socket callbacks. While it is released, other
// threads may close this client or change the list, so nothing read before the call may be relied
// on after it.
void CallRequestFn(const ClientPtr& client, const ZoradFrame& frame) {
    const bool unlock = Poll_LockingEnabled();
    if (unlock) {
        MXUser_ReleaseRecLock(ListLock());
    }
    // The frame's names and data point into the payload, which HaveBytes frees when it returns.
    // They are valid only during this call.
    requestFn(client, frame);
    if (unlock) {
        MXUser_AcquireRecLock(ListLock());
    }
}

// False for a frame that breaks the rules.
bool Process(const ClientPtr& client, const Header& header, std::span<const uint8_t> payload) {
    const char* const name = "ZoradTransportProcessClientPayload";
    // Only the UI mark comes without a payload. An unknown opcode is dropped but returns true, so
    // the connection stays: the framing is intact and the next header can be read.
    if (payload.empty()) {
        if (header.opcode == ZORAD_IS_UI) {
            client->isUI = true;
        } else {
            Warning("%s: Dropping message with invalid opcode from client %d\n", name,
                    static_cast<int>(header.opcode));
        }
        return true;
    }
    ZoradFrame frame = {.opcode = static_cast<ZoradOpcode>(header.opcode),
                        .sequence = header.sequence};
    // The order must match the payload's layout, as each call moves the front on. What remains
    // after the third name is exactly the data.
    if (!TakeName(&payload, header.deviceLength, &frame.device) ||
        !TakeName(&payload, header.operationLength, &frame.operation) ||
        !TakeName(&payload, header.operationIdLength, &frame.operationId)) {
        return false;
    }
    if (frame.device.empty()) {
        Warning("%s: dropping message with empty device name.\n", name);
        return true;
    }
    switch (header.opcode) {
        case ZORAD_CALL:
            if (frame.operation.empty()) {
                Warning("%s: dropping message with empty cmd name.\n", name);
                return true;
            }
            if (!frame.operationId.empty()) {
                Log("%s: opID=%s seq=%ld: Receiving %s.%s request.\n", name,
                    frame.operationId.data(), static_cast<long>(frame.sequence),
                    frame.device.data(), frame.operation.data());
            }
            frame.data = payload;
            break;
        // The operation is fixed here, and whatever the client sent as a name, ID or data is
        // ignored.
        case ZORAD_GET_FIELDS:
            frame.operation = "queryFields";
            frame.operationId = {};
            break;
        case ZORAD_NOTIFY:
            frame.operation = {};
            frame.operationId = {};
            break;
        default:
            Warning("%s: Dropping message with invalid opcode from client %d\n", name,
                    static_cast<int>(header.opcode));
            return true;
    }
    CallRequestFn(client, frame);
    return true;
}

// Runs once the whole header or payload has arrived. A header with a payload leads to another
// receive; a header alone is processed at once, with an empty payload.
void HaveBytes(void*, int, AsyncSocket*, void* data) {
    const ClientPtr client = Find(static_cast<ZoradTransportClient*>(data));
    // The next receive starts at the front of its buffer; only a pause leaves an offset.
    client->received = 0;
    if (client->payload == nullptr) {
        if (!GetPayloadSize(client->header, &client->payloadSize)) {
            Warning("%s: Invalid header received\n", "ZoradTransportProcessClientHeader");
            return CloseClient(client, ASOCKERR_INVALID);
        }
        if (client->payloadSize != 0) {
            client->payload = std::make_unique_for_overwrite<uint8_t[]>(client->payloadSize);
            Receive(client);
            return;
        }
    }
    // Moving the payload out makes the client's pointer null, so the next Receive reads a header.
    // The local owner keeps the bytes alive through Process.
    const std::unique_ptr<uint8_t[]> payload = std::move(client->payload);
    if (!Process(client, client->header, {payload.get(), client->payloadSize})) {
        Warning("%s: Invalid payload received\n", "ZoradTransportProcessClientPayload");
        CloseClient(client, ASOCKERR_INVALID);
    } else if (!client->IsConnected()) {
        // The header still holds the request just handled, since no new receive has been posted.
        const uint64_t opcode = client->header.opcode;
        Warning("%s: The recent %s callback disconnected the transport.\n",
                "ZoradTransportProcessClientPayload",
                opcode == ZORAD_CALL     ? "RPC"
                : opcode == ZORAD_NOTIFY ? "NOTIFY"
                                         : "QUERY");
    } else {
        Receive(client);
    }
}

// A paused client isn't drained, as it has no receive posted that could take the bytes.
void HaveError(AsyncSocketError error, AsyncSocket* socket, void* data) {
    const char* const name = "ZoradTransportServerProcessError";
    const ClientPtr client = Find(static_cast<ZoradTransportClient*>(data));
    // What the client has sent before it went still counts.
    const bool drain = client->receiving && error == ASOCKERR_REMOTE_DISCONNECT;
    Log("%s: asyncsocket error %s; %sclosing connection.\n", name, AsyncSocket_Err2String(error),
        drain ? "draining read and " : "");
    if (drain) {
        const AsyncSocketError result = AsyncSocket_TCPDrainRecv(socket, kDrainMs);
        if (result == ASOCKERR_TIMEOUT) {
            Warning("%s: could not drain socket buffer in reasonable time\n", name);
        }
    }
    // Harmless if the client was already closed while draining, since it is then no longer in the
    // list.
    CloseClient(client, error);
}

// ---- Sending ---------------------------------------------------------------------------------

// A header and the module's name, with room for the data behind them.
std::vector<uint8_t> MakeFrame(ZoradOpcode opcode, uint64_t sequence, std::string_view device,
                               size_t dataLength) {
    const Header header = {.opcode = opcode,
                           .sequence = sequence,
                           .deviceLength = device.size() + 1,
                           .operationLength = 0,
                           .operationIdLength = 0,
                           .dataLength = dataLength};
    // The vector starts zeroed, which supplies the NUL after the name. For "usb" and 10 bytes of
    // data the frame has 48 + 4 + 10 = 62 bytes, and the data starts at 52.
    std::vector<uint8_t> frame(sizeof header + header.deviceLength + dataLength);
    memcpy(frame.data(), &header, sizeof header);
    std::ranges::copy(device, frame.begin() + sizeof header);
    return frame;
}

struct Outgoing {
    ZoradTransportClient* client;  // whose socket gives all of them back when it closes
    std::vector<uint8_t> frame;

    // Runs for a frame that was sent, given back by a closing socket or refused, so the count is
    // corrected in each case.
    ~Outgoing() { client->queuedBytes -= frame.size(); }
};

// Takes the frame over, whatever the result. The limit is checked before the new frame is added,
// so a single large frame may go past it; it is the next one that drops the client. Other errors
// leave closing to the caller or the error callback.
AsyncSocketError Send(const ClientPtr& client, std::vector<uint8_t> frame) {
    if (client->queuedBytes > kMaxUnread) {
        Warning("%s: transport %p doesn't read what it gets\n", "ZoradTransport",
                static_cast<void*>(client.get()));
        CloseClient(client, ASOCKERR_TIMEOUT);
        return ASOCKERR_CLOSED;
    }
    // Counted before the send, because the frame's destructor takes the bytes off again. The frame
    // lives on the heap as the socket may need its bytes long after this returns.
    client->queuedBytes += frame.size();
    auto* const outgoing = new Outgoing{client.get(), std::move(frame)};
    const AsyncSocketError error = AsyncSocket_Send(
        client->socket, outgoing->frame.data(), static_cast<int>(outgoing->frame.size()),
        [](const void*, int, AsyncSocket*, void* sent) { delete static_cast<Outgoing*>(sent); },
        outgoing);
    if (error != ASOCKERR_SUCCESS) {
        delete outgoing;
    }
    return error;
}

// ---- Clients ---------------------------------------------------------------------------------

// Takes the descriptor over. Null when it can't be used.
ClientPtr AddClient(int fd, bool isSSL, bool isUI) {
    const char* const name = "ZoradTransportAddAccepted";
    const RecLockScope lock(ListLock());
    const AsyncSocketPollParams poll = {.lock = ListLock(), .pollClass = PollMaskMainThread};
    SSLSock* const sslSock = SSL_SockNew(fd, true);
    AsyncSocketError error = ASOCKERR_SUCCESS;
    AsyncSocket* const socket = AsyncSocket_AttachToSSLSock(sslSock, &poll, &error);
    if (socket == nullptr) {
        Warning("%s: Failed to attach asyncsocket to SSL socket (%s)\n", name,
                AsyncSocket_Err2String(error));
        // No async socket owns the SSL socket yet, so it must be closed here. On the later
        // failures the client's record does that.
        SSL_SockClose(sslSock);
        return nullptr;
    }
    const auto client = std::make_shared<ZoradTransportClient>(socket, isUI);
    AsyncSocket_SetErrorFn(socket, HaveError, client.get());
    if (isSSL && !AsyncSocket_AcceptSSL(socket, nullptr)) {
        Warning("%s: Failed to accept new SSL socket\n", name);
        return nullptr;
    }
    // Listed before the first receive is posted, because HaveBytes looks the client up in the
    // list.
    clients.push_back(client);
    Log("%s: transport %p established\n", name, static_cast<void*>(client.get()));
    return Receive(client) ? client : nullptr;
}

// Clients from the listener start as ordinary ones and become UI clients only by sending
// ZORAD_IS_UI.
void TakeClient(void*, std::unique_ptr<CnxConnection> connection) {
    if (connection == nullptr) {
        Warning("%s: Failed to complete connection\n", "ZoradTransportAccept");
        return;
    }
    AddClient(Cnx_GetPeerFD(connection.get(), true), Cnx_IsSSL(connection.get()), false);
}

CnxReceiver Receiver() { return {.receive = TakeClient, .lock = ListLock()}; }

void ZoradTransportAccept(void*) { Cnx_Accept(listener.get(), Receiver()); }

bool StartAccepting() {
    const PollStatus status =
        Poll_Callback(PollMaskMainThread, kAcceptFlags, ZoradTransportAccept, nullptr, PollDevice,
                      Cnx_GetWaitFD(listener.get(), false), ListLock());
    if (status != PollSuccess) {
        Warning("Error registering callback for zoradTransport server connection: %d\n", status);
    }
    // Left false on failure, so that a later resume tries again instead of returning early.
    accepting = status == PollSuccess;
    return accepting;
}

bool StartListen() {
    const char* const name = "ZoradTransportStartListen";
    const std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
    Cnx_SetUnixSocketParams(params.get(), "qev-zorad", nullptr, nullptr, 3);
    Cnx_StopListening(params.get());  // removes the socket's file if a stop has left it
    std::unique_ptr<CnxConnection> connection = Cnx_NewConnection();
    if (!Cnx_PrepareToListen(params.get(), connection.get())) {
        Warning("%s: failed to prepare to listen on the listener\n", name);
        return false;
    }
    // Set first, as StartAccepting takes the descriptor to wait on from it.
    listener = std::move(connection);
    if (!StartAccepting()) {
        listener.reset();
        return false;
    }
    Log("ZoradTransport listening on fd %d\n", Cnx_GetWaitFD(listener.get(), false));
    return true;
}

}  // namespace

// Further calls do nothing until the server is destroyed. A descriptor of -1 means that there is
// no client to start with.
void ZoradTransport_ServerInit(int fd, bool isUI, ZoradFrameFn request) {
    const RecLockScope lock(ListLock());
    if (std::exchange(initialized, true)) {
        return;
    }
    // Must be set before a client is added, whose requests would need it.
    requestFn = request;
    const ClientPtr client = fd == -1 ? nullptr : AddClient(fd, false, isUI);
    if (client != nullptr) {
        // The first client learns that the server is up from a header of zeros, with no payload
        // behind it.
        const AsyncSocketError error = Send(client, std::vector<uint8_t>(sizeof(Header)));
        if (error != ASOCKERR_SUCCESS) {
            Warning("%s: Failed to send qev started msg to client (%s)\n", __func__,
                    AsyncSocket_Err2String(error));
            CloseClient(client, error);
        }
    }
    StartListen();
}

void ZoradTransport_ServerDestroy() {
    const RecLockScope lock(ListLock());
    if (!std::exchange(initialized, false)) {
        Log("%s: server has never been initialized before.\n", __func__);
        return;
    }
    // Stopping moves the listener to lastListener, which is released below once the clients are
    // closed.
    ZoradTransport_ServerStopListen(false);
    for (const ClientPtr& client : std::vector(clients)) {
        CloseClient(client, ASOCKERR_SUCCESS);
    }
    lastListener.reset();
    Log("%s: server destroyed.\n", __func__);
}

bool ZoradTransport_ServerIsInitialized() {
    const RecLockScope lock(ListLock());
    return initialized;
}

// With pauseClients, the listener is kept and the clients' receives are cancelled. Without it, the
// listener is retired and the present clients go on being served.
bool ZoradTransport_ServerStopListen(bool pauseClients) {
    const RecLockScope lock(ListLock());
    if (listener == nullptr) {
        return true;
    }
    // When accepting is already off, no callback is registered and removing one would fail, so the
    // removal is skipped.
    bool ok = !std::exchange(accepting, false) ||
              Poll_CallbackRemove(PollMaskMainThread, kAcceptFlags, ZoradTransportAccept, nullptr,
                                  PollDevice);
    if (!ok) {
        Log("%s: Accept callback for ZoradTransport connection not found\n", __func__);
    }
    if (!pauseClients) {
        lastListener = std::move(listener);
        Cnx_AcceptLast(lastListener.get(), Receiver());
    }
    // Nothing in this loop closes a client, so it can walk the list itself.
    for (const ClientPtr& client : clients) {
        if (!pauseClients || !client->receiving) {
            continue;
        }
        int received = 0;
        const AsyncSocketError error =
            AsyncSocket_CancelRecvEx(client->socket, &received, nullptr, nullptr, true);
        if (error == ASOCKERR_SUCCESS) {
            // Added, not assigned, because a client can be paused more than once within one
            // message: 20 bytes before the first pause and 10 before the second make 30.
            client->received += received;
            client->receiving = false;
        } else {
            Log("%s: Error canceling recv for transport %p: %d\n", __func__,
                static_cast<void*>(client.get()), error);
            // The client still counts as receiving, so a resume won't post a second receive.
            ok = false;
        }
    }
    return ok;
}

void ZoradTransport_ServerEndIntake() {
    const RecLockScope lock(ListLock());
    for (const ClientPtr& client : std::vector(clients)) {
        // A paused client has no receive to end, so one is posted first. If that fails, Receive
        // has closed the client and it is passed over.
        if (client->receiving || Receive(client)) {
            (void)AsyncSocket_TCPEndRecv(client->socket, kDrainMs);
            client->receiving = false;
        }
    }
}

bool ZoradTransport_ServerResumeListen() {
    const RecLockScope lock(ListLock());
    if (!initialized || accepting) {
        return true;
    }
    // A paused listener is used again, along with the clients waiting in its queue; after a full
    // stop a new one is made.
    bool ok = listener != nullptr ? StartAccepting() : StartListen();
    for (const ClientPtr& client : std::vector(clients)) {
        if (!client->receiving && !Receive(client)) {
            ok = false;
        }
    }
    Log("%s: Resumed listening for new Zorad connections\n", __func__);
    return ok;
}

// Tells whether the client is still listed, which can be true for a moment after its socket has
// lost the connection.
bool ZoradTransport_ServerIsConnected(const std::shared_ptr<ZoradTransportClient>& client) {
    const RecLockScope lock(ListLock());
    return std::ranges::find(clients, client) != clients.end();
}

unsigned ZoradTransport_ServerNumClients() {
    const RecLockScope lock(ListLock());
    return static_cast<unsigned>(clients.size());
}

// Paused UI clients aren't counted.
unsigned ZoradTransport_ServerNumUIClients() {
    const RecLockScope lock(ListLock());
    return static_cast<unsigned>(std::ranges::count_if(
        clients, [](const ClientPtr& client) { return client->isUI && client->receiving; }));
}

bool ZoradTransport_ServerSendResponse(const ClientPtr& client, const ZoradReply& reply) {
    std::array<std::byte, 4096> space;
    // Small replies need no heap for their messages; larger ones spill over to it. All of it is
    // released on return, after the packing.
    std::pmr::monotonic_buffer_resource memory(space.data(), space.size());
    ZoradTransportStatus status;
    zorad_transport_status__init(&status);
    status.cmdstatus = static_cast<ZoradTransportStatus__CmdStatus>(reply.status);
    ZoradTransportStatus__ProgressInfo progress;
    zorad_transport_status__progress_info__init(&progress);
    if (reply.status == ZoradReplyStatus::InProgress) {
        progress.current = reply.current;
        progress.maximum = reply.maximum;
        status.progress = &progress;
    }
    if (reply.messages != nullptr) {
        const auto messages = VTServerProtobufSetMsgList(*reply.messages, &memory);
        status.n_msg = messages.size();
        status.msg = messages.data();
    }
    if (!reply.data.empty()) {  // which packing leaves as it is
        status.has_data = 1;
        status.data = {reply.data.size(), const_cast<uint8_t*>(reply.data.data())};
    }
    const size_t size = zorad_transport_status__get_packed_size(&status);
    // Built before the lock is taken, since it needs only the reply, so packing a large one
    // doesn't hold up other threads. The opcode tells the client whether the status carries
    // fields.
    std::vector<uint8_t> frame = MakeFrame(reply.data.empty() ? ZORAD_STATUS : ZORAD_FIELDS,
                                           reply.sequence, reply.device, size);
    // The packed status fills the frame's last bytes, right behind the header and the device's
    // name.
    zorad_transport_status__pack(&status, frame.data() + frame.size() - size);

    const RecLockScope lock(ListLock());
    // A view need not end with a NUL, so the log calls get a copy that does.
    const std::string device(reply.device);
    if (!client->IsConnected()) {
        Warning("%s: could not find valid transport %p to send status for device %s\n", __func__,
                static_cast<void*>(client.get()), device.c_str());
        return false;
    }
    if (reply.status != ZoradReplyStatus::InProgress && !reply.operationId.empty()) {
        Log("%s opID=%s seq=%ld: Completed %s request%s.\n", __func__,
            std::string(reply.operationId).c_str(), static_cast<long>(reply.sequence),
            device.c_str(), reply.status == ZoradReplyStatus::Error ? " with messages" : "");
    }
    const AsyncSocketError error = Send(client, std::move(frame));
    if (error != ASOCKERR_SUCCESS) {
        Warning("%s: failed to send status to conn %p (%s)\n", __func__,
                static_cast<void*>(client.get()), AsyncSocket_Err2String(error));
    }
    return error == ASOCKERR_SUCCESS;
}

bool ZoradTransport_ServerSendPublish(std::string_view device) {
    const RecLockScope lock(ListLock());
    bool ok = true;
    // A copy, because Send closes a client that has too much unread and so changes the list.
    for (const ClientPtr& client : std::vector(clients)) {
        if (!client->IsConnected()) {
            Warning("%s: not publishing to invalid transport %p\n", __func__,
                    static_cast<void*>(client.get()));
            // A client whose connection is lost doesn't count as a failure; only a send that fails
            // makes the result false.
            continue;
        }
        // Each client gets its own frame, as Send takes it over. The notice answers no request, so
        // its sequence is 0.
        const AsyncSocketError error = Send(client, MakeFrame(ZORAD_CHANGED, 0, device, 0));
        if (error != ASOCKERR_SUCCESS) {
            Warning("%s: failed to publish for device %s to conn %p (%s)\n", __func__,
                    std::string(device).c_str(), static_cast<void*>(client.get()),
                    AsyncSocket_Err2String(error));
            ok = false;
        }
    }
    return ok;
}

// The timeout covers all clients together: of 500 ms, a first client that uses 400 leaves 100 for
// the rest. The lock is held throughout.
void ZoradTransport_ServerFlush(int timeoutMs) {
    const auto nowMs = [] { return Hostinfo_MonotonicTimeNS() / 1'000'000; };
    const uint64_t endMs = nowMs() + static_cast<uint64_t>(timeoutMs);
    const RecLockScope lock(ListLock());
    // All get what their sockets take at once, before the first waits for one that doesn't read.
    for (const bool wait : {false, true}) {
        for (const ClientPtr& client : std::vector(clients)) {
            // Capping the present time at the end keeps the unsigned difference from wrapping.
            // With an end of 1000 and a time of 1200, 0 ms are left, and the client still gets a
            // flush without waiting.
            const uint64_t leftMs = wait ? endMs - std::min(nowMs(), endMs) : 0;
            if (client->IsConnected() &&
                AsyncSocket_Flush(client->socket, static_cast<int>(leftMs)) != ASOCKERR_SUCCESS &&
                wait) {
                Log("%s: Unable to flush all pending messages for transport %p.\n", __func__,
                    static_cast<void*>(client.get()));
            }
        }
    }
}
