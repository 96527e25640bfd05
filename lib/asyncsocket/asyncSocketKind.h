// What a kind of asynchronous sockets is made of.
//
// A kind derives its record from AsyncSocket, fills a table of operations, and builds on the calls
// below, which do what all kinds share: references, the posted receive and the report of errors.
// The public calls (lib/asyncsocket/asyncSocket.h) reach the table with the socket's lock held and
// one reference taken; so do poll callbacks, which take theirs themselves.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/asyncsocket/asyncSocket.h"

// One slot an operation of asyncSocket.h. A null slot isn't offered. `asock` is never null.
struct AsyncSocketVTable {
    int (*getState)(AsyncSocket* asock);
    AsyncSocketError (*setOption)(AsyncSocket* asock, int layer, int option, const void* value,
                                  uint32_t length);
    AsyncSocketError (*getOption)(AsyncSocket* asock, int layer, int option, void* value,
                                  uint32_t* length);
    int (*getOSError)(AsyncSocket* asock);
    int (*getFd)(AsyncSocket* asock);
    AsyncSocketError (*getRemoteIPStr)(AsyncSocket* asock, std::string* address);
    AsyncSocketError (*getINETIPStr)(AsyncSocket* asock, int family, std::string* address);
    int (*getPort)(AsyncSocket* asock);
    AsyncSocketError (*setCloseOptions)(AsyncSocket* asock, int flushTimeoutMs,
                                        AsyncSocketCloseFn closeFn);
    bool (*connectSSL)(AsyncSocket* asock, SSLVerifyParam* verify, SSL_CTX* context, int timeoutMs);
    AsyncSocketError (*startSslConnect)(AsyncSocket* asock, SSLVerifyParam* verify,
                                        SSL_CTX* context, AsyncSocketSslConnectFn connectFn,
                                        void* clientData);
    bool (*acceptSSL)(AsyncSocket* asock, SSL_CTX* context);
    AsyncSocketError (*startSslAccept)(AsyncSocket* asock, SSL_CTX* context,
                                       AsyncSocketSslAcceptFn acceptFn, void* clientData);
    AsyncSocketError (*flush)(AsyncSocket* asock, int timeoutMs);
    AsyncSocketError (*recv)(AsyncSocket* asock, void* buffer, int length, bool fireOnPartial,
                             AsyncSocketRecvFn recvFn, void* clientData);
    AsyncSocketError (*recvPassedFd)(AsyncSocket* asock, void* buffer, int length,
                                     AsyncSocketRecvFn recvFn, void* clientData);
    int (*getReceivedFd)(AsyncSocket* asock);
    AsyncSocketError (*send)(AsyncSocket* asock, const void* buffer, int length,
                             AsyncSocketSendFn sendFn, void* clientData);
    int (*isSendBufferFull)(AsyncSocket* asock);
    AsyncSocketError (*getNetworkStats)(AsyncSocket* asock, AsyncSocketNetworkStats* stats);
    AsyncSocketError (*close)(AsyncSocket* asock);  // ends with AsyncSocketTeardown
    AsyncSocketError (*cancelRecv)(AsyncSocket* asock, int* received, void** buffer,
                                   AsyncSocketRecvFn* recvFn, bool force);
    AsyncSocketError (*cancelCbForClose)(AsyncSocket* asock);
    AsyncSocketError (*getLocalVsockAddr)(AsyncSocket* asock, uint32_t* contextId, uint32_t* port);
    AsyncSocketError (*getRemoteVsockAddr)(AsyncSocket* asock, uint32_t* contextId, uint32_t* port);
    int (*getWebSocketError)(AsyncSocket* asock);
    std::optional<std::string> (*getWebSocketURI)(AsyncSocket* asock);
    std::optional<std::string> (*getWebSocketCookie)(AsyncSocket* asock);
    uint16_t (*getWebSocketCloseStatus)(AsyncSocket* asock);
    std::optional<std::string> (*getWebSocketProtocol)(AsyncSocket* asock);
    int (*setWebSocketCookie)(AsyncSocket* asock, void* clientData, const char* path,
                              const char* sessionId);
    AsyncSocketError (*recvBlocking)(AsyncSocket* asock, void* buffer, int length, int* received,
                                     int timeoutMs);
    AsyncSocketError (*recvPartialBlocking)(AsyncSocket* asock, void* buffer, int length,
                                            int* received, int timeoutMs);
    AsyncSocketError (*sendBlocking)(AsyncSocket* asock, const void* buffer, int length, int* sent,
                                     int timeoutMs);
    AsyncSocketError (*doOneMsg)(AsyncSocket* asock, AsyncSocketSide side, int timeoutMs);
    AsyncSocketError (*waitForConnection)(AsyncSocket* asock, int timeoutMs);
    AsyncSocketError (*waitForReadMultiple)(AsyncSocket* const* asocks, int count, int timeoutMs,
                                            int* readyIndex);
    void (*destroy)(AsyncSocket* asock);  // frees the record; perhaps with the lock held
};

// Guarded by pollParams.lock, but for the fields that never change.
struct AsyncSocket {
    uint32_t id = 0;  // constant, as are pollParams and ops
    int refCount = 0;
    AsyncSocketPollParams pollParams;
    AsyncSocketState state = AsyncSocketListening;
    bool errorSeen = false;  // an error was reported
    AsyncSocketErrorFn errorFn = nullptr;
    void* errorClientData = nullptr;
    // The posted receive. While its callback runs, recvBuf is null and the rest still stands.
    void* recvBuf = nullptr;
    int recvPos = 0;
    int recvLen = 0;
    AsyncSocketRecvFn recvFn = nullptr;
    void* recvClientData = nullptr;
    bool recvFireOnPartial = false;
    const AsyncSocketVTable* ops = nullptr;
};

// Fills the record of a new socket with one reference, which AsyncSocketTeardown drops.
void AsyncSocketInitSocket(AsyncSocket* asock, const AsyncSocketPollParams* poll,
                           const AsyncSocketVTable* ops);
void AsyncSocketTeardown(AsyncSocket* asock);

// Each Lock also takes a reference, so that the record outlives whatever happens before Unlock.
void AsyncSocketLock(AsyncSocket* asock);
void AsyncSocketUnlock(AsyncSocket* asock);
bool AsyncSocketIsLocked(AsyncSocket* asock);  // true also when nothing needs locking

class [[nodiscard]] AsyncSocketScope {
  public:
    explicit AsyncSocketScope(AsyncSocket* asock) : asock_(asock) { AsyncSocketLock(asock_); }
    ~AsyncSocketScope() { AsyncSocketUnlock(asock_); }
    AsyncSocketScope(const AsyncSocketScope&) = delete;
    AsyncSocketScope& operator=(const AsyncSocketScope&) = delete;

  private:
    AsyncSocket* const asock_;
};

// Keeps the record while callbacks run that may close the socket.
class [[nodiscard]] AsyncSocketReference {
  public:
    explicit AsyncSocketReference(AsyncSocket* asock) : asock_(asock) { AsyncSocket_AddRef(asock); }
    ~AsyncSocketReference() { AsyncSocket_Release(asock_); }
    AsyncSocketReference(const AsyncSocketReference&) = delete;
    AsyncSocketReference& operator=(const AsyncSocketReference&) = delete;

  private:
    AsyncSocket* const asock_;
};

int AsyncSocketGetStateImpl(AsyncSocket* asock);  // the getState of every kind
void AsyncSocketSetState(AsyncSocket* asock, AsyncSocketState state);
const AsyncSocketPollParams* AsyncSocketGetPollParams(AsyncSocket* asock);

// Tells the owner about an error that no call can return. The socket may be closed afterwards.
void AsyncSocketHandleError(AsyncSocket* asock, AsyncSocketError error);

// Records a posted receive, after checking it.
[[nodiscard]] AsyncSocketError AsyncSocketSetRecvBuf(AsyncSocket* asock, void* buffer, int length,
                                                     bool fireOnPartial, AsyncSocketRecvFn recvFn,
                                                     void* clientData);
// After the kind has added bytes at recvBuf + recvPos: runs the receive callback if it is due. True
// when the kind must stop receiving, with the reason in `result`.
[[nodiscard]] bool AsyncSocketDispatchRecv(AsyncSocket* asock, AsyncSocketError* result);
// Takes the posted receive back; each output may be null.
void AsyncSocketCancelRecvState(AsyncSocket* asock, int* received, void** buffer,
                                AsyncSocketRecvFn* recvFn);

// A line of the log that begins with the socket's id and descriptor.
void AsyncSocketLog(AsyncSocket* asock, int level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
