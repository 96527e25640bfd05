// What all kinds of sockets share: the public calls, references, the posted receive and errors.
#include "lib/asyncsocket/asyncSocket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdarg>
#include <utility>

#include "lib/asyncsocket/asyncSocketKind.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msgFmt.h"

namespace {

std::atomic<uint32_t> nextId = 1;

// Calls a slot with the lock held, or returns `absent` when there is no socket or no such slot.
template <typename Slot, typename Result, typename... Arguments>
Result Call(AsyncSocket* asock, Slot slot, Result absent, Arguments... arguments) {
    if (asock == nullptr || asock->ops->*slot == nullptr) {
        return absent;
    }
    AsyncSocketScope hold(asock);
    return (asock->ops->*slot)(asock, arguments...);
}

bool RaiseBuffer(AsyncSocket* asock, int option, int size) {
    int current = 0;
    uint32_t length = sizeof current;
    if (AsyncSocket_GetOption(asock, SOL_SOCKET, option, &current, &length) != ASOCKERR_SUCCESS) {
        return false;
    }
    return current >= size ||
           AsyncSocket_SetOption(asock, SOL_SOCKET, option, &size, sizeof size) == ASOCKERR_SUCCESS;
}

}  // namespace

// ---- For the kinds ---------------------------------------------------------------------------

void AsyncSocketInitSocket(AsyncSocket* asock, const AsyncSocketPollParams* poll,
                           const AsyncSocketVTable* ops) {
    asock->id = nextId++;
    asock->refCount = 1;
    asock->pollParams = poll != nullptr ? *poll : AsyncSocketPollParams{};
    asock->ops = ops;
}

void AsyncSocketTeardown(AsyncSocket* asock) { AsyncSocket_Release(asock); }

void AsyncSocketLock(AsyncSocket* asock) {
    if (asock->pollParams.lock != nullptr) {
        MXUser_AcquireRecLock(asock->pollParams.lock);
    }
    asock->refCount++;
}

void AsyncSocketUnlock(AsyncSocket* asock) {
    const bool last = --asock->refCount == 0;
    MXUserRecLock* lock = asock->pollParams.lock;
    if (lock != nullptr) {
        MXUser_ReleaseRecLock(lock);
    }
    if (last) {
        asock->ops->destroy(asock);
    }
}

bool AsyncSocketIsLocked(AsyncSocket* asock) {
    return asock->pollParams.lock == nullptr || !Poll_LockingEnabled() ||
           MXUser_IsCurThreadHoldingRecLock(asock->pollParams.lock);
}

int AsyncSocketGetStateImpl(AsyncSocket* asock) { return asock->state; }
void AsyncSocketSetState(AsyncSocket* asock, AsyncSocketState state) { asock->state = state; }
const AsyncSocketPollParams* AsyncSocketGetPollParams(AsyncSocket* asock) {
    return &asock->pollParams;
}

void AsyncSocketHandleError(AsyncSocket* asock, AsyncSocketError error) {
    asock->errorSeen = true;
    if (asock->errorFn != nullptr) {
        asock->errorFn(error, asock, asock->errorClientData);
    } else {
        AsyncSocket_Close(asock);
    }
}

AsyncSocketError AsyncSocketSetRecvBuf(AsyncSocket* asock, void* buffer, int length,
                                       bool fireOnPartial, AsyncSocketRecvFn recvFn,
                                       void* clientData) {
    if (asock->errorFn == nullptr) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "%s: no registered error handler!\n", __func__);
        return ASOCKERR_INVALID;
    }
    if (buffer == nullptr || recvFn == nullptr || length <= 0) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "Recv called with invalid arguments!\n");
        return ASOCKERR_INVALID;
    }
    if (asock->state != AsyncSocketConnected) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "recv called but state is not connected!\n");
        return ASOCKERR_NOTCONNECTED;
    }
    if (asock->recvBuf != nullptr && asock->recvPos > 0) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING,
                       "Recv called -- partially read buffer discarded.\n");
    }
    asock->recvBuf = buffer;
    asock->recvPos = 0;
    asock->recvLen = length;
    asock->recvFireOnPartial = fireOnPartial;
    asock->recvFn = recvFn;
    asock->recvClientData = clientData;
    return ASOCKERR_SUCCESS;
}

bool AsyncSocketDispatchRecv(AsyncSocket* asock, AsyncSocketError* result) {
    *result = ASOCKERR_SUCCESS;
    if (asock->recvPos != asock->recvLen && !asock->recvFireOnPartial) {
        return false;
    }
    void* buffer = std::exchange(asock->recvBuf, nullptr);
    asock->recvFn(buffer, asock->recvPos, asock, asock->recvClientData);
    if (asock->state == AsyncSocketClosed) {
        AsyncSocketLog(asock, LOG_LEVEL_INFO, "owner closed connection in recv callback\n");
        *result = ASOCKERR_CLOSED;
        return true;
    }
    if (asock->recvFn == nullptr && asock->recvLen == 0) {  // cancelled
        return true;
    }
    // Nothing new was posted. (What was may have got its first bytes already: a callback can wait.)
    if (asock->recvBuf == nullptr && asock->recvPos > 0) {
        asock->recvBuf = buffer;
        asock->recvPos = 0;
    }
    return false;
}

void AsyncSocketCancelRecvState(AsyncSocket* asock, int* received, void** buffer,
                                AsyncSocketRecvFn* recvFn) {
    if (received != nullptr) {
        *received = asock->recvPos;
    }
    if (buffer != nullptr) {
        *buffer = asock->recvBuf;
    }
    if (recvFn != nullptr) {
        *recvFn = asock->recvFn;
    }
    asock->recvBuf = nullptr;
    asock->recvFn = nullptr;
    asock->recvPos = 0;
    asock->recvLen = 0;
}

void AsyncSocketLog(AsyncSocket* asock, int level, const char* format, ...) {
    if (!Log_LevelIsOn(level)) {
        return;
    }
    va_list args;
    va_start(args, format);
    const std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    const int fd = asock->ops->getFd != nullptr ? asock->ops->getFd(asock) : -1;
    Log_Level(level, "SOCKET %d (%d) %s", static_cast<int>(asock->id), fd, text.c_str());
}

// ---- All sockets -----------------------------------------------------------------------------

AsyncSocketError AsyncSocket_Init() { return ASOCKERR_SUCCESS; }

int AsyncSocket_GetID(AsyncSocket* asock) {
    return asock != nullptr ? static_cast<int>(asock->id) : ASOCKERR_INVALID;
}

int AsyncSocket_GetState(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getState, int{ASOCKERR_INVALID});
}

int AsyncSocket_GetFd(AsyncSocket* asock) { return Call(asock, &AsyncSocketVTable::getFd, -1); }

int AsyncSocket_GetOSError(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getOSError, -1);
}

const char* AsyncSocket_MsgError(int error) {
    switch (error) {
        case ASOCKERR_SUCCESS:
            return "@&!*@*@(msg.asyncsocket.success)Success";
        case ASOCKERR_GENERIC:
            return "@&!*@*@(msg.asyncsocket.generic)Asyncsocket error";
        case ASOCKERR_TIMEOUT:
            return "@&!*@*@(msg.asyncsocket.timeout)Time-out error";
        case ASOCKERR_NOTCONNECTED:
            return "@&!*@*@(msg.asyncsocket.notconnected)Local socket not connected";
        case ASOCKERR_REMOTE_DISCONNECT:
            return "@&!*@*@(msg.asyncsocket.remotedisconnect)Remote disconnected";
        case ASOCKERR_INVALID:
            return "@&!*@*@(msg.asyncsocket.invalid)Invalid parameters";
        case ASOCKERR_CONNECT:
            return "@&!*@*@(msg.asyncsocket.connect)Connection error";
        case ASOCKERR_POLL:
            return "@&!*@*@(msg.asyncsocket.poll)Poll registration error";
        case ASOCKERR_CLOSED:
            return "@&!*@*@(msg.asyncsocket.closed)Closed socket";
        case ASOCKERR_BIND:
            return "@&!*@*@(msg.asyncsocket.bind)Socket bind error";
        case ASOCKERR_BINDADDRINUSE:
            return "@&!*@*@(msg.asyncsocket.bindaddrinuse)Socket bind address already in use";
        case ASOCKERR_LISTEN:
            return "@&!*@*@(msg.asyncsocket.listen)Socket listen error";
        case ASOCKERR_CONNECTSSL:
            return "@&!*@*@(msg.asyncsocket.connectssl)Connection error: could not negotiate SSL";
        case ASOCKERR_NETUNREACH:
            return "@&!*@*@(msg.asyncsocket.netunreach)Network unreachable";
        case ASOCKERR_ADDRUNRESV:
            return "@&!*@*@(msg.asyncsocket.addrunresv)Address unresolvable";
        case ASOCKERR_BUSY:
            return "@&!*@*@(msg.asyncsocket.busy)Concurrent operations on socket";
        default:
            Warning("%s was passed bad code %d\n", __func__, error);
            return "@&!*@*@(msg.asyncsocket.unknown)Unknown error";
    }
}

const char* AsyncSocket_Err2String(int error) {
    return MsgFmt_English(AsyncSocket_MsgError(error));
}

AsyncSocketError AsyncSocket_SetErrorFn(AsyncSocket* asock, AsyncSocketErrorFn errorFn,
                                        void* clientData) {
    if (asock == nullptr) {
        return ASOCKERR_INVALID;
    }
    AsyncSocketScope hold(asock);
    asock->errorFn = errorFn;
    asock->errorClientData = clientData;
    return ASOCKERR_SUCCESS;
}

void AsyncSocket_AddRef(AsyncSocket* asock) { asock->refCount++; }

void AsyncSocket_Release(AsyncSocket* asock) {
    if (--asock->refCount == 0) {
        asock->ops->destroy(asock);
    }
}

AsyncSocketError AsyncSocket_Close(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::close, ASOCKERR_INVALID);
}

AsyncSocketError AsyncSocket_SetCloseOptions(AsyncSocket* asock, int flushTimeoutMs,
                                             AsyncSocketCloseFn closeFn) {
    return Call(asock, &AsyncSocketVTable::setCloseOptions, ASOCKERR_INVALID, flushTimeoutMs,
                closeFn);
}

AsyncSocketError AsyncSocket_CancelCbForClose(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::cancelCbForClose, ASOCKERR_INVALID);
}

// ---- Data ------------------------------------------------------------------------------------

AsyncSocketError AsyncSocket_Recv(AsyncSocket* asock, void* buffer, int length,
                                  AsyncSocketRecvFn recvFn, void* clientData) {
    return Call(asock, &AsyncSocketVTable::recv, ASOCKERR_INVALID, buffer, length, false, recvFn,
                clientData);
}

AsyncSocketError AsyncSocket_RecvPartial(AsyncSocket* asock, void* buffer, int length,
                                         AsyncSocketRecvFn recvFn, void* clientData) {
    return Call(asock, &AsyncSocketVTable::recv, ASOCKERR_INVALID, buffer, length, true, recvFn,
                clientData);
}

AsyncSocketError AsyncSocket_CancelRecvEx(AsyncSocket* asock, int* received, void** buffer,
                                          AsyncSocketRecvFn* recvFn, bool force) {
    return Call(asock, &AsyncSocketVTable::cancelRecv, ASOCKERR_INVALID, received, buffer, recvFn,
                force);
}

AsyncSocketError AsyncSocket_CancelRecv(AsyncSocket* asock, int* received, void** buffer,
                                        AsyncSocketRecvFn* recvFn) {
    return AsyncSocket_CancelRecvEx(asock, received, buffer, recvFn, false);
}

AsyncSocketError AsyncSocket_Send(AsyncSocket* asock, const void* buffer, int length,
                                  AsyncSocketSendFn sendFn, void* clientData) {
    return Call(asock, &AsyncSocketVTable::send, ASOCKERR_INVALID, buffer, length, sendFn,
                clientData);
}

int AsyncSocket_IsSendBufferFull(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::isSendBufferFull, int{ASOCKERR_INVALID});
}

AsyncSocketError AsyncSocket_Flush(AsyncSocket* asock, int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::flush, ASOCKERR_INVALID, timeoutMs);
}

AsyncSocketError AsyncSocket_RecvPassedFd(AsyncSocket* asock, void* buffer, int length,
                                          AsyncSocketRecvFn recvFn, void* clientData) {
    return Call(asock, &AsyncSocketVTable::recvPassedFd, ASOCKERR_INVALID, buffer, length, recvFn,
                clientData);
}

int AsyncSocket_GetReceivedFd(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getReceivedFd, -1);
}

// ---- Waiting ---------------------------------------------------------------------------------

AsyncSocketError AsyncSocket_RecvBlocking(AsyncSocket* asock, void* buffer, int length,
                                          int* received, int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::recvBlocking, ASOCKERR_INVALID, buffer, length, received,
                timeoutMs);
}

AsyncSocketError AsyncSocket_RecvPartialBlocking(AsyncSocket* asock, void* buffer, int length,
                                                 int* received, int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::recvPartialBlocking, ASOCKERR_INVALID, buffer, length,
                received, timeoutMs);
}

AsyncSocketError AsyncSocket_SendBlocking(AsyncSocket* asock, const void* buffer, int length,
                                          int* sent, int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::sendBlocking, ASOCKERR_INVALID, buffer, length, sent,
                timeoutMs);
}

AsyncSocketError AsyncSocket_DoOneMsg(AsyncSocket* asock, AsyncSocketSide side, int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::doOneMsg, ASOCKERR_INVALID, side, timeoutMs);
}

AsyncSocketError AsyncSocket_WaitForConnection(AsyncSocket* asock, int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::waitForConnection, ASOCKERR_INVALID, timeoutMs);
}

AsyncSocketError AsyncSocket_WaitForReadMultiple(AsyncSocket* const* asocks, int count,
                                                 int timeoutMs, int* readyIndex) {
    if (count <= 0 || asocks[0] == nullptr || asocks[0]->ops->waitForReadMultiple == nullptr) {
        return ASOCKERR_INVALID;
    }
    for (int i = 0; i < count; i++) {
        AsyncSocketLock(asocks[i]);
    }
    const AsyncSocketError result =
        asocks[0]->ops->waitForReadMultiple(asocks, count, timeoutMs, readyIndex);
    for (int i = count; i-- > 0;) {
        AsyncSocketUnlock(asocks[i]);
    }
    return result;
}

// ---- TLS -------------------------------------------------------------------------------------

AsyncSocketError AsyncSocket_StartSslConnect(AsyncSocket* asock, SSLVerifyParam* verify,
                                             SSL_CTX* context, AsyncSocketSslConnectFn connectFn,
                                             void* clientData) {
    return Call(asock, &AsyncSocketVTable::startSslConnect, ASOCKERR_INVALID, verify, context,
                connectFn, clientData);
}

AsyncSocketError AsyncSocket_StartSslAccept(AsyncSocket* asock, SSL_CTX* context,
                                            AsyncSocketSslAcceptFn acceptFn, void* clientData) {
    return Call(asock, &AsyncSocketVTable::startSslAccept, ASOCKERR_INVALID, context, acceptFn,
                clientData);
}

bool AsyncSocket_ConnectSSL(AsyncSocket* asock, SSLVerifyParam* verify, SSL_CTX* context,
                            int timeoutMs) {
    return Call(asock, &AsyncSocketVTable::connectSSL, false, verify, context, timeoutMs);
}

bool AsyncSocket_AcceptSSL(AsyncSocket* asock, SSL_CTX* context) {
    return Call(asock, &AsyncSocketVTable::acceptSSL, false, context);
}

// ---- Addresses and options -------------------------------------------------------------------

AsyncSocketError AsyncSocket_GetRemoteIPStr(AsyncSocket* asock, std::string* address) {
    return Call(asock, &AsyncSocketVTable::getRemoteIPStr, ASOCKERR_INVALID, address);
}

AsyncSocketError AsyncSocket_GetINETIPStr(AsyncSocket* asock, int family, std::string* address) {
    return Call(asock, &AsyncSocketVTable::getINETIPStr, ASOCKERR_INVALID, family, address);
}

int AsyncSocket_GetPort(AsyncSocket* asock) { return Call(asock, &AsyncSocketVTable::getPort, -1); }

AsyncSocketError AsyncSocket_GetLocalVsockAddr(AsyncSocket* asock, uint32_t* contextId,
                                               uint32_t* port) {
    return Call(asock, &AsyncSocketVTable::getLocalVsockAddr, ASOCKERR_INVALID, contextId, port);
}

AsyncSocketError AsyncSocket_GetRemoteVsockAddr(AsyncSocket* asock, uint32_t* contextId,
                                                uint32_t* port) {
    return Call(asock, &AsyncSocketVTable::getRemoteVsockAddr, ASOCKERR_INVALID, contextId, port);
}

AsyncSocketError AsyncSocket_SetOption(AsyncSocket* asock, int layer, int option, const void* value,
                                       uint32_t length) {
    return Call(asock, &AsyncSocketVTable::setOption, ASOCKERR_INVALID, layer, option, value,
                length);
}

AsyncSocketError AsyncSocket_GetOption(AsyncSocket* asock, int layer, int option, void* value,
                                       uint32_t* length) {
    return Call(asock, &AsyncSocketVTable::getOption, ASOCKERR_INVALID, layer, option, value,
                length);
}

AsyncSocketError AsyncSocket_SetKeepAliveParams(AsyncSocket* asock, int idleSeconds,
                                                int intervalSeconds, int count) {
    if (asock == nullptr) {
        return ASOCKERR_INVALID;
    }
    AsyncSocketScope hold(asock);
    for (auto [option, value] : {std::pair{TCP_KEEPIDLE, idleSeconds},
                                 {TCP_KEEPINTVL, intervalSeconds},
                                 {TCP_KEEPCNT, count}}) {
        const AsyncSocketError result =
            AsyncSocket_SetOption(asock, IPPROTO_TCP, option, &value, sizeof value);
        if (result != ASOCKERR_SUCCESS) {
            return result;
        }
    }
    return ASOCKERR_SUCCESS;
}

bool AsyncSocket_SetBufferSizes(AsyncSocket* asock, int sendSize, int recvSize) {
    if (asock == nullptr) {
        return false;
    }
    AsyncSocketScope hold(asock);
    return RaiseBuffer(asock, SO_SNDBUF, sendSize) && RaiseBuffer(asock, SO_RCVBUF, recvSize);
}

AsyncSocketError AsyncSocket_SetSendLowLatencyMode(AsyncSocket* asock, bool on) {
    const uint8_t value = on;
    return AsyncSocket_SetOption(asock, ASYNCSOCKET_LAYER, ASYNCSOCKET_SEND_LOW_LATENCY, &value,
                                 sizeof value);
}

void AsyncSocket_UseNodelay(AsyncSocket* asock, bool on) {
    const int value = on;
    AsyncSocket_SetOption(asock, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value);
}

AsyncSocketError AsyncSocket_GetNetworkStats(AsyncSocket* asock, AsyncSocketNetworkStats* stats) {
    return Call(asock, &AsyncSocketVTable::getNetworkStats, ASOCKERR_INVALID, stats);
}

// ---- WebSockets ------------------------------------------------------------------------------

int AsyncSocket_GetWebSocketError(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getWebSocketError, -1);
}

std::optional<std::string> AsyncSocket_GetWebSocketURI(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getWebSocketURI, std::optional<std::string>());
}

std::optional<std::string> AsyncSocket_GetWebSocketCookie(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getWebSocketCookie, std::optional<std::string>());
}

std::optional<std::string> AsyncSocket_GetWebSocketProtocol(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getWebSocketProtocol, std::optional<std::string>());
}

uint16_t AsyncSocket_GetWebSocketCloseStatus(AsyncSocket* asock) {
    return Call(asock, &AsyncSocketVTable::getWebSocketCloseStatus, uint16_t{0});
}

int AsyncSocket_SetWebSocketCookie(AsyncSocket* asock, void* clientData, const char* path,
                                   const char* sessionId) {
    return Call(asock, &AsyncSocketVTable::setWebSocketCookie, 1, clientData, path, sessionId);
}
