// Events of the connection come on virtual CPUs' threads; they only have the poll loop run Serve,
// which moves the data and calls the owner.
#include "devices/vsock/asyncVmciSocket.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "devices/vsock/vsockSocket.h"
#include "lib/asyncsocket/asyncSocketKind.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"

namespace {

// Gives VSock stream sockets the interface of an AsyncSocket, whether they listen, connect or are
// connected. Events, sends and receives just note what is wanted and call Schedule; the poll loop
// then runs Serve, which accepts, finishes a connect or moves data until nothing more goes
// through. The owner's callbacks run from there or from a cancel and may close the socket, so the
// loops check its state on each round. Serve runs with the device lock, which NewSocket puts into
// the poll parameters. A checkpoint keeps unsent and undelivered bytes, and AsyncSocketQEV_Sync
// sets things moving again.
constexpr uint32_t kBacklog = 5;

// The bytes aren't copied: data points into the caller's buffer, which must last until done is
// called. After a resume it points into restored instead. Moving the struct keeps that pointer
// valid, since a moved vector hands over its storage.
struct QueuedSend {
    const uint8_t* data;
    int length;
    AsyncSocketSendFn done;
    void* clientData;
    std::vector<uint8_t> restored;  // holds the data after a resume
};

struct AsyncVmciSocket : AsyncSocket {
    VSockRef socket;
    AsyncSocketConnectFn accept = nullptr;  // or hears that the socket itself is connected
    void* acceptData = nullptr;
    std::deque<QueuedSend> sends;
    // How much of the first queued send the connection has taken. It stays below that send's
    // length between rounds, as a finished send leaves the queue at once.
    int headWritten = 0;
    std::vector<uint8_t> held;  // read from the connection before a suspend, but not delivered
    // Whether the last attempt to send took nothing; ServeSend alone updates it.
    bool isFull = false;
    bool isScheduled = false;
    bool hasEnded = false;  // the peer sends no more
    int osError = 0;
};

AsyncVmciSocket* Get(AsyncSocket* asock) { return static_cast<AsyncVmciSocket*>(asock); }

void Serve(void* data);

// At most one run of Serve is pending, however many events come. False means that the poll loop
// didn't take the callback.
bool Schedule(AsyncVmciSocket* sock) {
    if (!sock->isScheduled) {
        const AsyncSocketPollParams& poll = sock->pollParams;
        sock->isScheduled = Poll_Callback(poll.pollClass, poll.flags | PollFlagRemoveAtPowerOff,
                                          Serve, sock, PollRTime, 0, poll.lock) == PollSuccess;
    }
    return sock->isScheduled;
}

void Unschedule(AsyncVmciSocket* sock) {
    if (std::exchange(sock->isScheduled, false)) {
        // The class, flags, function and data must be those that Schedule used, or the entry
        // wouldn't be found.
        const AsyncSocketPollParams& poll = sock->pollParams;
        Poll_CallbackRemove(poll.pollClass, poll.flags | PollFlagRemoveAtPowerOff, Serve, sock,
                            PollRTime);
    }
}

void OnEvent(void* data, uint32_t events) {
    auto* const sock = static_cast<AsyncVmciSocket*>(data);
    // Later events without this flag must not undo it, hence the |=.
    sock->hasEnded |= (events & VSOCK_EVENT_CLOSED) != 0;
    Schedule(sock);
}

// ---- Receiving ---------------------------------------------------------------------------------

int64_t Read(AsyncVmciSocket* sock, std::span<uint8_t> buffer) {
    // Held bytes are older than what is in the connection, so they go first. One call takes from
    // one of the two and may return less than the buffer has room for; ServeReceive then asks
    // again.
    if (sock->held.empty()) {
        return VSockSocket_Recv(sock->socket.get(), buffer);
    }
    const size_t length = std::min(buffer.size(), sock->held.size());
    std::copy_n(sock->held.begin(), length, buffer.begin());
    sock->held.erase(sock->held.begin(), sock->held.begin() + static_cast<ptrdiff_t>(length));
    return static_cast<int64_t>(length);
}

// False when there is no more data, and there won't be any.
bool ServeReceive(AsyncVmciSocket* sock) {
    // The dispatch can run the owner's callback, which may close the socket or set another buffer,
    // so both are looked at again before each read.
    while (sock->state == AsyncSocketConnected && sock->recvBuf != nullptr) {
        const int64_t length = Read(sock, {static_cast<uint8_t*>(sock->recvBuf) + sock->recvPos,
                                           static_cast<size_t>(sock->recvLen - sock->recvPos)});
        if (length < 0) {
            sock->osError = static_cast<int>(-length);
            return false;
        }
        sock->recvPos += static_cast<int>(length);
        AsyncSocketError result;
        // A length of 0 means that nothing is there for now; a later event has Serve run again.
        if (length == 0 || AsyncSocketDispatchRecv(sock, &result)) {
            break;
        }
    }
    return true;
}

// ---- Sending -----------------------------------------------------------------------------------

void CompleteHead(AsyncVmciSocket* sock, int length) {
    // The entry leaves the queue before done is called, because done may queue another send or
    // close the socket. The local variable keeps the entry alive meanwhile.
    const QueuedSend send = std::move(sock->sends.front());
    sock->sends.pop_front();
    sock->headWritten = 0;
    if (send.done != nullptr) {
        send.done(send.data, length, sock, send.clientData);
    }
}

bool ServeSend(AsyncVmciSocket* sock) {
    while (sock->state == AsyncSocketConnected && !sock->sends.empty()) {
        const QueuedSend& head = sock->sends.front();
        const int64_t length = VSockSocket_Send(
            sock->socket.get(),
            {head.data + sock->headWritten, static_cast<size_t>(head.length - sock->headWritten)});
        if (length < 0) {
            sock->osError = static_cast<int>(-length);
            return false;
        }
        // Taking 0 bytes means that there is no room, and the rest waits for another run of Serve.
        // If 600 of 1000 bytes are taken, headWritten becomes 600 and the next round offers the
        // other 400.
        sock->isFull = length == 0;
        if (sock->isFull) {
            break;
        }
        sock->headWritten += static_cast<int>(length);
        if (sock->headWritten == head.length) {
            CompleteHead(sock, head.length);
        }
    }
    return true;
}

// ---- The poll loop -----------------------------------------------------------------------------

AsyncVmciSocket* NewSocket(VSockRef socket, const AsyncSocketPollParams& poll,
                           AsyncSocketState state);

void AcceptAll(AsyncVmciSocket* listener) {
    VSockRef socket;
    // The accept function may close the listener, so the state is checked before another
    // connection is taken.
    while (listener->state == AsyncSocketListening &&
           VSockSocket_Accept(listener->socket.get(), &socket) == 0) {
        listener->accept(NewSocket(std::move(socket), listener->pollParams, AsyncSocketConnected),
                         listener->acceptData);
    }
}

// False when there is no connection, or no socket any more.
bool ServeConnecting(AsyncVmciSocket* sock) {
    if (sock->state != AsyncSocketConnecting) {
        return true;
    }
    if (sock->socket->error != 0) {
        sock->osError = sock->socket->error;
        Log("VSOCKET: Disconnected: %s (%d)\n", Err_ErrnoToString(sock->osError), sock->osError);
        AsyncSocketHandleError(sock, ASOCKERR_REMOTE_DISCONNECT);
        return false;
    }
    if (sock->socket->state == VSockState::Connecting) {
        return false;
    }
    // The state changes before the callback, so the owner can send and receive from inside it. If
    // it closes the socket there, ServeSend and ServeReceive see that from the state and do
    // nothing.
    AsyncSocketSetState(sock, AsyncSocketConnected);
    sock->accept(sock, sock->acceptData);
    return true;
}

void Serve(void* data) {
    auto* const sock = static_cast<AsyncVmciSocket*>(data);
    // The callbacks run below may close the socket, and its fields are still read afterwards, so
    // the scope spans the whole function.
    const AsyncSocketScope scope(sock);
    // Cleared before the work, so that an event or a new send during it schedules another run
    // instead of relying on this one.
    sock->isScheduled = false;
    if (sock->state == AsyncSocketListening) {
        return AcceptAll(sock);
    }
    if (!ServeConnecting(sock)) {
        return;
    }
    const bool ok = ServeSend(sock) && ServeReceive(sock);
    // What has come is read before the owner hears of the end, if it reads at all. A peer that has
    // said all can still wait for the answer.
    const bool isDone = sock->hasEnded && sock->recvBuf == nullptr && sock->sends.empty() &&
                        sock->held.empty() && sock->socket->restRead == sock->socket->rest.size();
    // The owner hears of an end or failure once, as errorSeen shows. While a receive is
    // outstanding isDone is false, and the end is reported only when sending or reading fails.
    // EPIPE counts as a plain disconnect, like an end without any error.
    if (sock->state == AsyncSocketConnected && (!ok || isDone) && !sock->errorSeen) {
        AsyncSocketHandleError(sock, sock->osError == 0 || sock->osError == EPIPE
                                         ? ASOCKERR_REMOTE_DISCONNECT
                                         : ASOCKERR_GENERIC);
    }
}

// ---- Operations --------------------------------------------------------------------------------

AsyncSocketError AsyncVmciSocketRecv(AsyncSocket* asock, void* buffer, int length, bool partial,
                                     AsyncSocketRecvFn recvFn, void* clientData) {
    AsyncVmciSocket* const sock = Get(asock);
    // A failure after this call returns is reported through the error handler, so a receive
    // without one is refused.
    if (sock->errorFn == nullptr) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "%s: no registered error handler!\n", __func__);
        return ASOCKERR_INVALID;
    }
    if (sock->state != AsyncSocketConnected) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "recv called but state is not connected!\n");
        return ASOCKERR_NOTCONNECTED;
    }
    const AsyncSocketError result =
        AsyncSocketSetRecvBuf(asock, buffer, length, partial, recvFn, clientData);
    // There may be data that came before anybody asked for it.
    return result == ASOCKERR_SUCCESS && !Schedule(sock) ? ASOCKERR_POLL : result;
}

AsyncSocketError Send(AsyncSocket* asock, const void* buffer, int length, AsyncSocketSendFn sendFn,
                      void* clientData) {
    AsyncVmciSocket* const sock = Get(asock);
    if (buffer == nullptr || length <= 0) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING,
                       "Send called with invalid arguments! asynchSock: %p buffer: %p length: %d\n",
                       static_cast<void*>(asock), buffer, length);
        return ASOCKERR_INVALID;
    }
    if (sock->state != AsyncSocketConnected) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "send called but state is not connected!\n");
        return ASOCKERR_NOTCONNECTED;
    }
    // Scheduling comes first, so that a refused call leaves nothing queued: the buffer stays the
    // caller's and sendFn won't be called. Writing is left to Serve.
    if (!Schedule(sock)) {
        return ASOCKERR_POLL;
    }
    sock->sends.push_back({static_cast<const uint8_t*>(buffer), length, sendFn, clientData, {}});
    return ASOCKERR_SUCCESS;
}

// Each queued send is completed with the number of bytes taken. With 300 of the first 1000
// written, its done function hears 300 and the later ones hear 0, since CompleteHead resets
// headWritten.
AsyncSocketError CancelForClose(AsyncSocket* asock) {
    AsyncVmciSocket* const sock = Get(asock);
    Unschedule(sock);
    AsyncSocketCancelRecvState(sock, nullptr, nullptr, nullptr);
    while (!sock->sends.empty()) {
        CompleteHead(sock, sock->headWritten);
    }
    return ASOCKERR_SUCCESS;
}

AsyncSocketError AsyncVmciSocketClose(AsyncSocket* asock) {
    AsyncVmciSocket* const sock = Get(asock);
    if (sock->state == AsyncSocketClosed) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "%s() called on already closed asock!\n",
                       __func__);
        return ASOCKERR_CLOSED;
    }
    // Closed comes first, so that Send refuses what a done function might try to queue while the
    // cancel empties the list. The connection is released when no request refers to it any more,
    // and the teardown comes last.
    AsyncSocketSetState(asock, AsyncSocketClosed);
    CancelForClose(asock);
    VSockSocket_Release(sock->socket);
    AsyncSocketTeardown(asock);
    return ASOCKERR_SUCCESS;
}

AsyncSocketError CancelRecv(AsyncSocket* asock, int* received, void** buffer,
                            AsyncSocketRecvFn* recvFn, bool force) {
    AsyncVmciSocket* const sock = Get(asock);
    if (sock->state != AsyncSocketConnected) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING,
                       "Failed to cancel request on disconnected socket!\n");
        return ASOCKERR_INVALID;
    }
    // Pending sends block the cancel unless it is forced. They stay queued either way; just the
    // receive is dropped.
    if (!sock->sends.empty() && !force) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING,
                       "Can't cancel request as socket has send operation pending.\n");
        return ASOCKERR_INVALID;
    }
    AsyncSocketCancelRecvState(sock, received, buffer, recvFn);
    return ASOCKERR_SUCCESS;
}

AsyncSocketError GetAddress(const VSockAddress& address, uint32_t* context, uint32_t* port) {
    if (context != nullptr) {
        *context = address.context;
    }
    if (port != nullptr) {
        *port = address.port;
    }
    return ASOCKERR_SUCCESS;
}

constexpr AsyncSocketVTable kOps = {
    .getState = AsyncSocketGetStateImpl,
    .getOSError = [](AsyncSocket* asock) { return Get(asock)->osError; },
    .recv = AsyncVmciSocketRecv,
    .send = Send,
    .isSendBufferFull = [](AsyncSocket* asock) { return Get(asock)->isFull ? 1 : 0; },
    .close = AsyncVmciSocketClose,
    .cancelRecv = CancelRecv,
    .cancelCbForClose = CancelForClose,
    .getLocalVsockAddr =
        [](AsyncSocket* asock, uint32_t* context, uint32_t* port) {
            return GetAddress(Get(asock)->socket->local, context, port);
        },
    .getRemoteVsockAddr =
        [](AsyncSocket* asock, uint32_t* context, uint32_t* port) {
            // A listener has no peer, so it has no remote address to give.
            return asock->state == AsyncSocketListening
                       ? ASOCKERR_GENERIC
                       : GetAddress(Get(asock)->socket->remote, context, port);
        },
    .destroy = [](AsyncSocket* asock) { delete Get(asock); },
};

AsyncVmciSocket* NewSocket(VSockRef socket, const AsyncSocketPollParams& poll,
                           AsyncSocketState state) {
    auto* const sock = new AsyncVmciSocket;
    // A copy, because the lock is replaced whatever the caller passed: Listen and Connect count on
    // Serve waiting for the device lock.
    AsyncSocketPollParams params = poll;
    params.lock = Device_GetDefaultLock();
    AsyncSocketInitSocket(sock, &params, &kOps);
    sock->state = state;
    sock->socket = std::move(socket);
    // The peer may have shut down before there was a callback to hear of it.
    sock->hasEnded = sock->socket->peerShutdown != 0;
    // Comes last, since events arrive on other threads and OnEvent uses the fields set above.
    VSockSocket_SetEventCallback(sock->socket.get(), OnEvent, sock);
    return sock;
}

// Callers tell failure by the null socket. ENETUNREACH is a failure too, just one without a
// warning.
VSockRef Create(int* error) {
    VSockRef socket;
    *error = VSockSocket_Create(VSockType::Stream, &socket);
    if (*error != 0 && *error != ENETUNREACH) {  // most machines have no device "vmci0"
        Warning("VSOCKET: Failed to create socket: %s (%d)\n", Err_ErrnoToString(*error), *error);
    }
    return socket;
}

// ---- Checkpoint --------------------------------------------------------------------------------

void Save(CheckpointState* state, int index, AsyncVmciSocket* sock) {
    const CheckpointItems item(state, index);
    const bool hasReceive = sock->recvBuf != nullptr;
    bool isConnected = sock->state == AsyncSocketConnected;
    item("AsyncVmciSocket.localPort", &sock->socket->local.port);
    item("AsyncVmciSocket.connected", &isConnected);
    if (isConnected) {
        item("AsyncVmciSocket.remotePort", &sock->socket->remote.port);
    }
    std::vector<uint8_t> held;
    // A receive in progress isn't saved as such. Its bytes so far go in front of the held ones, so
    // 30 received and 10 held are saved as 40, and the owner has to ask again after the resume.
    if (hasReceive) {
        const auto* const start = static_cast<const uint8_t*>(sock->recvBuf);
        held.assign(start, start + sock->recvPos);
    }
    held.insert(held.end(), sock->held.begin(), sock->held.end());
    auto length = static_cast<uint32_t>(held.size());
    item("AsyncVmciSocket.recvLen", &length);
    if (length != 0) {
        Checkpoint_Block(state, {"AsyncVmciSocket.recvBuf", index}, held.data(), length);
    }
    auto count = static_cast<uint32_t>(sock->sends.size());
    item("AsyncVmciSocket.numSendBuf", &count);
    int written = sock->headWritten;
    for (int i = 0; const QueuedSend& send : sock->sends) {
        // Just the first send can be partly written. With 40 of its 100 bytes gone, 60 are saved,
        // and the exchange makes the offset 0 for the sends after it.
        std::vector<uint8_t> data(send.data + std::exchange(written, 0), send.data + send.length);
        length = static_cast<uint32_t>(data.size());
        Checkpoint_Item(state, {"AsyncVmciSocket.sendLen", index, i}, &length);
        Checkpoint_Block(state, {"AsyncVmciSocket.sendBuf", index, i++}, data.data(), length);
    }
}

// A socket that has an event callback already belongs to another AsyncVmciSocket and is passed
// over, so two with equal ports don't end up sharing one. A listener is matched by its local port
// alone.
VSockRef FindRestored(uint32_t localPort, uint32_t remotePort, bool isConnected) {
    for (const VSockRef& socket : VSockSockets()) {
        const bool isListener = socket->state == VSockState::Listening;
        if (socket->local.port == localPort && isListener != isConnected &&
            (isListener || socket->remote.port == remotePort) && socket->onEvent == nullptr) {
            return socket;
        }
    }
    return nullptr;
}

bool RestoreBytes(CheckpointState* state, CheckpointItem lengthItem, CheckpointItem dataItem,
                  std::vector<uint8_t>* bytes) {
    // 64 MiB, checked before the resize so that a damaged length can't ask for a huge buffer.
    constexpr uint32_t kMaxLength = 64 << 20;
    uint32_t length = 0;
    if (!Checkpoint_Item(state, lengthItem, &length) || length > kMaxLength) {
        return false;
    }
    bytes->resize(length);
    return length == 0 || Checkpoint_Block(state, dataItem, bytes->data(), length);
}

}  // namespace

AsyncSocket* AsyncSocketQEV_Listen(uint32_t port, AsyncSocketConnectFn accept, void* clientData,
                                   const AsyncSocketPollParams* poll, int* error) {
    // Held to the end, because Serve needs the same lock and must not run before accept and
    // acceptData are set.
    const RecLockScope lock(Device_GetDefaultLock());
    VSockRef socket = Create(error);
    if (socket == nullptr) {
        return nullptr;
    }
    *error = port == kVMCINoId ? EINVAL : VSockSocket_Bind(socket, port);
    if (*error != 0) {
        Warning("VSOCKET: Failed to bind socket: %s (%d)\n", Err_ErrnoToString(*error), *error);
        return nullptr;
    }
    *error = VSockSocket_Listen(socket, kBacklog);
    if (*error != 0) {
        Warning("VSOCKET: Failed to listen on socket: %s (%d)\n", Err_ErrnoToString(*error),
                *error);
        VSockSocket_Release(socket);
        return nullptr;
    }
    AsyncVmciSocket* const sock = NewSocket(
        std::move(socket), poll == nullptr ? AsyncSocketPollParams{} : *poll, AsyncSocketListening);
    sock->accept = accept;
    sock->acceptData = clientData;
    return sock;
}

// A socket returned here means just that the attempt has begun. The outcome comes through Serve,
// which calls connected on success and the error handler on failure.
AsyncSocket* AsyncSocketQEV_Connect(uint32_t port, AsyncSocketConnectFn connected, void* clientData,
                                    const AsyncSocketPollParams* poll, int* error) {
    const RecLockScope lock(Device_GetDefaultLock());
    VSockRef socket = Create(error);
    if (socket == nullptr) {
        return nullptr;
    }
    *error = VSockSocket_Connect(socket, port);
    if (*error != 0) {
        Warning("VSOCKET: Failed to connect socket: %s (%d)\n", Err_ErrnoToString(*error), *error);
        VSockSocket_Release(socket);
        return nullptr;
    }
    AsyncVmciSocket* const sock =
        NewSocket(std::move(socket), poll == nullptr ? AsyncSocketPollParams{} : *poll,
                  AsyncSocketConnecting);
    sock->accept = connected;
    sock->acceptData = clientData;
    return sock;
}

// Saving reads *asock. Restoring stores a new socket there, possibly even when the result is
// false, and needs a poll that isn't null. Callbacks aren't part of the checkpoint, so the caller
// passes them again.
bool AsyncSocketQEV_Checkpoint(AsyncSocket** asock, AsyncSocketConnectFn accept, void* clientData,
                               const AsyncSocketPollParams* poll, CheckpointState* state,
                               int index) {
    if (!Checkpoint_IsRestoring()) {
        Save(state, index, Get(*asock));
        return true;
    }
    uint32_t localPort = 0;
    uint32_t remotePort = 0;
    bool isConnected = false;
    const CheckpointItems item(state, index);
    if (!item("AsyncVmciSocket.localPort", &localPort) ||
        !item("AsyncVmciSocket.connected", &isConnected) ||
        (isConnected && !item("AsyncVmciSocket.remotePort", &remotePort))) {
        return false;
    }
    VSockRef socket = FindRestored(localPort, remotePort, isConnected);
    if (socket == nullptr) {
        if (isConnected) {
            Log("Failed to find connected vSocket on restore (local: %u:%u, remote: %u:%u).\n",
                kVMCIHostContext, localPort, VMCIDevice_GetContextId(), remotePort);
        } else {
            Log("Failed to find listening vSocket on restore (local: %u:%u).\n", kVMCIHostContext,
                localPort);
        }
        return false;
    }
    AsyncVmciSocket* const sock = NewSocket(
        std::move(socket), *poll, isConnected ? AsyncSocketConnected : AsyncSocketListening);
    *asock = sock;
    sock->accept = accept;
    sock->acceptData = clientData;
    uint32_t count = 0;
    bool ok = RestoreBytes(state, {"AsyncVmciSocket.recvLen", index},
                           {"AsyncVmciSocket.recvBuf", index}, &sock->held) &&
              item("AsyncVmciSocket.numSendBuf", &count);
    // Ends at the first item that can't be read, so a count that is too high makes the restore
    // fail.
    for (uint32_t i = 0; ok && i < count; i++) {
        std::vector<uint8_t> data;
        ok = RestoreBytes(state, {"AsyncVmciSocket.sendLen", index, i},
                          {"AsyncVmciSocket.sendBuf", index, i}, &data);
        if (ok && !data.empty()) {
            // Taken before the move, which leaves the storage where it is, so the address stays
            // right in the queue. There is no done function, since the buffer that the owner once
            // passed is no longer in use.
            const uint8_t* const start = data.data();
            const auto length = static_cast<int>(data.size());
            sock->sends.push_back({start, length, nullptr, nullptr, std::move(data)});
        }
    }
    return ok;
}

void AsyncSocketQEV_Sync(AsyncSocket* asock) {
    const CheckpointMode mode = Checkpoint_GetMode();
    AsyncVmciSocket* const sock = Get(asock);
    // After a restore or when the machine just goes on, a run of Serve is requested for restored
    // sends and held bytes. In other modes a pending run is taken out of the poll loop and done
    // right here.
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        Schedule(sock);
    } else if (sock->isScheduled) {
        Unschedule(sock);
        Serve(sock);
    }
}
