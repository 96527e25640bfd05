// The data path of TCP, local and vsock sockets: the posted receive, the queue of buffers to send,
// closing, cancelling, and the upgrade to TLS. Nothing here waits but Close, when told to.
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "lib/asyncsocket/asyncTCPSocket.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/panic/panic.h"

namespace {

// Reads in one turn of a socket, each of which saves a pass of the poll loop. Other sockets wait
// meanwhile.
constexpr int kReadsInARow = 8;

// False for a socket that is closed and also for one whose callbacks were cancelled, which keeps
// its descriptor but must not transfer data.
bool IsConnected(AsyncTCPSocket* sock) { return sock->state == AsyncSocketConnected; }

// The result of the TLS library in terms of errno. An end of the stream leaves errno alone there,
// so whatever an earlier call left in it must not count.
int ErrorOfSession(AsyncTCPSocket* sock, int error, bool* wantsOther, SSLSockError other) {
    const int last = SSL_SockGetLastError(sock->sslSock);
    *wantsOther = last == other;
    // The session wants to wait, in whichever direction; *wantsOther has already recorded whether
    // that is the unusual one. Callers see the same EAGAIN as from a plain socket.
    if (error == EAGAIN && (last == SSL_SOCK_WANT_READ || last == SSL_SOCK_WANT_WRITE)) {
        return EAGAIN;
    }
    // At an end that the peer didn't announce the library tries to tell it so, which breaks the
    // pipe.
    if (last == SSL_SOCK_CLOSED || (last == SSL_SOCK_SYSCALL && (error == 0 || error == EPIPE))) {
        return 0;
    }
    // A protocol failure can leave errno at 0 or EAGAIN, which callers would read as an end of the
    // stream or a reason to wait. EPROTO makes it a real error.
    return error != 0 && error != EAGAIN ? error : EPROTO;
}

AsyncSocketError AppendSend(AsyncTCPSocket* sock, const AsyncTCPSocket::QueuedSend& send) {
    // Worked out before the push. A send made from inside a send callback isn't idle, because the
    // loop that called it will pick the new buffer up.
    const bool idle = sock->sendQueue.empty() && sock->sendLoops == 0;
    sock->sendQueue.push_back(send);
    // Writing at once is limited to an idle socket, which keeps the order of the queue. A failure
    // goes to the error handler and not to the caller, whose buffer was accepted.
    if (idle && sock->sendLowLatency && sock->handshakeStep == nullptr) {
        AsyncTCPSocketWriteQueue(sock);
        AsyncTCPSocketRearmOrReport(sock);
        return ASOCKERR_SUCCESS;
    }
    // Without a poll callback nobody would send the buffer, so it is taken out again and the
    // caller keeps it. When other sends were there already, it stays queued behind them.
    if (!AsyncTCPSocketRearm(sock) && idle) {
        sock->sendQueue.pop_back();
        return ASOCKERR_POLL;
    }
    return ASOCKERR_SUCCESS;
}

// Gives every queued buffer back, with what of it was written.
void ReturnSends(AsyncTCPSocket* sock) {
    // The callbacks may drop the owner's last reference while the loop still needs the queue.
    AsyncSocketReference keep(sock);
    while (!sock->sendQueue.empty()) {
        // Copied and removed before the callback, which may itself change the queue or get here
        // again through Close.
        const AsyncTCPSocket::QueuedSend send = sock->sendQueue.front();
        sock->sendQueue.pop_front();
        // sendPos belongs to the front buffer alone. If 300 of its 1000 bytes are out, its
        // callback gets 300 and those behind it get 0.
        const int written = std::exchange(sock->sendPos, 0);
        if (send.sendFn != nullptr) {
            send.sendFn(send.buffer, written, sock, send.clientData);
        }
    }
}

// The temporary Descriptor takes the number over and closes it at the end of the statement, while
// the field already says -1.
void ClosePassedFd(AsyncTCPSocket* sock) { Descriptor(std::exchange(sock->passFd, -1)); }

// ---- TLS -------------------------------------------------------------------------------------

AsyncSocketError CheckStartSSL(AsyncTCPSocket* sock) {
    if (!IsConnected(sock)) {
        return ASOCKERR_NOTCONNECTED;
    }
    // A socket gets one TLS session at most, so a second start is refused, also after a finished
    // handshake.
    if (SSL_SockGetSession(sock->sslSock) != nullptr) {
        AsyncSocketLog(sock, LOG_LEVEL_INFO, "An SSL operation was already initiated.\n");
        return ASOCKERR_GENERIC;
    }
    // The rest of a buffer can't be encrypted when its beginning is out in plain.
    return sock->sendPos == 0 ? ASOCKERR_SUCCESS : ASOCKERR_BUSY;
}

// `ready` tells whether the set-up worked.
void StartHandshake(AsyncTCPSocket* sock, bool ready, int (*step)(SSLSock*),
                    AsyncSocketSslConnectFn doneFn, void* clientData) {
    // A failed set-up is told through the callback, before the starting call returns. That call
    // still returns success, since it was allowed to start.
    if (!ready) {
        doneFn(false, sock, clientData);
        return;
    }
    // Set before the first step runs, because the sending and blocking calls take a non-null step
    // as the sign to keep off the stream. The first step runs right here, so doneFn may be called
    // before this returns.
    sock->handshakeStep = step;
    sock->handshakeFn = doneFn;
    sock->handshakeClientData = clientData;
    AsyncTCPSocketHandshake(sock);
}

}  // namespace

// ---- Reads and writes ------------------------------------------------------------------------

int AsyncTCPSocketRead(AsyncTCPSocket* sock, void* buffer, int length, int* error) {
    // Returns the bytes read, or 0 with the reason in *error: 0 there means the end of the stream.
    // *error is left untouched when bytes came.
    ssize_t got;
    errno = 0;
    // A descriptor travels beside ordinary bytes and needs the message call. Once one has come,
    // passFd is no longer negative and later reads take the plain way.
    if (sock->passFdExpected) {
        got = SSL_SockRecvMsg(sock->sslSock, buffer, static_cast<size_t>(length), &sock->passFd);
        sock->passFdExpected = sock->passFd < 0;
    } else {
        got = SSL_SockRead(sock->sslSock, buffer, length);
    }
    // What this read took in may be what a write waited for.
    sock->readWantsWrite = sock->writeWantsRead = false;
    if (got > 0) {
        return static_cast<int>(got);
    }
    *error = got == 0 ? 0 : errno;
    if (got < 0 && SSL_SockIsEncrypted(sock->sslSock)) {
        *error = ErrorOfSession(sock, *error, &sock->readWantsWrite, SSL_SOCK_WANT_WRITE);
    }
    return 0;
}

int AsyncTCPSocketWrite(AsyncTCPSocket* sock, const void* data, int length, int* error) {
    errno = 0;
    const ssize_t written = SSL_SockWrite(sock->sslSock, data, length);
    sock->readWantsWrite = sock->writeWantsRead = false;
    if (written > 0) {
        return static_cast<int>(written);
    }
    // Unlike a read, a write of 0 bytes has no meaning here, and callers would mistake it for a
    // failure without a reason.
    VERIFY(written < 0);  // a stream takes something or fails
    *error = errno;
    if (SSL_SockIsEncrypted(sock->sslSock)) {
        *error = ErrorOfSession(sock, *error, &sock->writeWantsRead, SSL_SOCK_WANT_READ);
        // For a write the end of the stream is an error. EPIPE gives it the same treatment that a
        // plain socket gets, which AsyncTCPSocketWriteBuffers turns into a remote disconnect.
        if (*error == 0) {
            *error = EPIPE;
        }
    }
    return 0;
}

// ---- Receiving -------------------------------------------------------------------------------

AsyncSocketError AsyncTCPSocketFillRecvBuffer(AsyncTCPSocket* sock, int reads) {
    // A receive can be posted without a buffer at the moment; the data then stays in the socket.
    if (sock->recvBuf == nullptr) {
        return ASOCKERR_SUCCESS;
    }
    AsyncSocketReference keep(sock);
    // The count and the thread mark a receive loop as running. The callbacks run inside it and may
    // post or cancel, which other threads may not do during a blocking receive.
    sock->recvLoops++;
    sock->recvThread = pthread_self();
    AsyncSocketError result = ASOCKERR_SUCCESS;
    int want = sock->recvLen - sock->recvPos;
    do {
        int error;
        const int got = AsyncTCPSocketRead(sock, static_cast<char*>(sock->recvBuf) + sock->recvPos,
                                           want, &error);
        if (got > 0) {
            sock->recvPos += got;
            // Cleared before the dispatch and set by AsyncTCPSocketRecv, so afterwards it tells
            // whether the callback has posted a new receive.
            sock->recvPosted = false;
            if (AsyncSocketDispatchRecv(sock, &result) || !IsConnected(sock) ||
                sock->recvBuf == nullptr) {
                break;
            }
            // Who posts the next receive at once expects more, and a full buffer promises it.
            const bool goOn = got == want && --reads > 0 && sock->recvPosted && !sock->recvEnded &&
                              sock->handshakeStep == nullptr;
            want = sock->recvLen - sock->recvPos;
            // Otherwise just what the TLS session has already decrypted is read, as poll(2) won't
            // announce it. Say 65536 bytes were asked for and 20000 came: with nothing pending
            // `want` becomes 0, and the `continue` ends the loop at its condition.
            if (!goOn) {
                want = std::min(want, SSL_SockPending(sock->sslSock));
            }
            continue;
        }
        if (error == 0) {
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "recv detected client closed connection\n");
            result = ASOCKERR_REMOTE_DISCONNECT;
            // Keeps AsyncTCPSocketReceive from meeting the same end or error over and over.
            // Posting a new receive clears it.
            sock->recvEnded = true;
        } else if (error != EAGAIN && error != EINTR) {
            sock->genericErrno = error;
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "recv error %d: %s\n", error,
                           Err_ErrnoToString(error));
            result = ASOCKERR_GENERIC;
            sock->recvEnded = true;
        }
        break;
    } while (want > 0);
    sock->recvLoops--;
    sock->recvHeldUp = false;
    return result;
}

void AsyncTCPSocketReceive(AsyncTCPSocket* sock) {
    if (!IsConnected(sock) || sock->recvFn == nullptr || sock->recvEnded ||
        sock->blockingRecvs > 0) {
        return;
    }
    // Noted when data is there but no buffer to put it in. AsyncTCPSocketFillRecvBuffer then
    // returns at once, and the mark stays until a receive is posted.
    sock->recvHeldUp = sock->recvBuf == nullptr;
    const AsyncSocketError result = AsyncTCPSocketFillRecvBuffer(sock, kReadsInARow);
    // A closed socket isn't an error to report, since its owner closed it in the callback.
    if (result != ASOCKERR_SUCCESS && result != ASOCKERR_CLOSED) {
        AsyncSocketHandleError(sock, result);
    }
}

AsyncSocketError AsyncTCPSocketRecv(AsyncSocket* asock, void* buffer, int length,
                                    bool fireOnPartial, AsyncSocketRecvFn recvFn,
                                    void* clientData) {
    AsyncTCPSocket* sock = TCP(asock);
    // The receive is served later by the poll loop, where errors have no caller to return to, so a
    // handler must be in place first.
    if (sock->errorFn == nullptr) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "%s: no registered error handler!\n", __func__);
        return ASOCKERR_INVALID;
    }
    if (buffer == nullptr || recvFn == nullptr || length <= 0) {
        Warning("SOCKET Recv called with invalid arguments!\n");
        return ASOCKERR_INVALID;
    }
    if (!IsConnected(sock)) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "recv called but state is not connected!\n");
        return ASOCKERR_NOTCONNECTED;
    }
    // During a blocking receive new ones may come just from a callback running in this thread's
    // own receive loop. Others would change the buffer under the blocked thread.
    if (sock->blockingRecvs > 0 && !sock->ReceivesHere()) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "Recv called while a blocking recv is pending.\n");
        return ASOCKERR_INVALID;
    }
    const AsyncSocketError result =
        AsyncSocketSetRecvBuf(sock, buffer, length, fireOnPartial, recvFn, clientData);
    if (result != ASOCKERR_SUCCESS) {
        return result;
    }
    // A new receive starts afresh, even after an error. These marks must be right before the
    // rearm, which takes the socket's state into account.
    sock->recvEnded = false;
    sock->recvPosted = true;
    sock->recvHeldUp = false;
    if (!AsyncTCPSocketRearm(sock)) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "failed to install recv callback!\n");
        // The caller hears of the failure and gets its buffer back, so nothing here may still
        // point to it.
        AsyncSocketCancelRecvState(sock, nullptr, nullptr, nullptr);
        return ASOCKERR_POLL;
    }
    return ASOCKERR_SUCCESS;
}

AsyncSocketError AsyncTCPSocketRecvPassedFd(AsyncSocket* asock, void* buffer, int length,
                                            AsyncSocketRecvFn recvFn, void* clientData) {
    AsyncTCPSocket* sock = TCP(asock);
    if (sock->errorFn == nullptr) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "%s: no registered error handler!\n", __func__);
        return ASOCKERR_INVALID;
    }
    // A descriptor that came earlier and wasn't fetched would be overwritten by the next one, and
    // stay open.
    ClosePassedFd(sock);
    const AsyncSocketError result =
        AsyncTCPSocketRecv(asock, buffer, length, false, recvFn, clientData);
    // Set just when the receive was posted, so that a refused call doesn't turn later reads into
    // message reads.
    sock->passFdExpected = result == ASOCKERR_SUCCESS;
    return result;
}

int AsyncTCPSocketGetReceivedFd(AsyncSocket* asock) {
    AsyncTCPSocket* sock = TCP(asock);
    if (!IsConnected(sock)) {
        Warning("SOCKET Failed to receive fd on disconnected socket!\n");
        return -1;
    }
    // The caller owns the result and must close it. A second call returns -1, and also ends the
    // wait for a descriptor that hasn't come.
    sock->passFdExpected = false;
    return std::exchange(sock->passFd, -1);
}

AsyncSocketError AsyncTCPSocketCancelRecv(AsyncSocket* asock, int* received, void** buffer,
                                          AsyncSocketRecvFn* recvFn, bool force) {
    AsyncTCPSocket* sock = TCP(asock);
    if (!IsConnected(sock)) {
        Warning("SOCKET Failed to cancel request on disconnected socket!\n");
        return ASOCKERR_INVALID;
    }
    if (sock->blockingRecvs > 0 && !sock->ReceivesHere()) {
        Warning("SOCKET Cannot cancel request while a blocking recv is pending.\n");
        return ASOCKERR_INVALID;
    }
    // A cancel in the middle of sending is refused unless forced. The sends themselves aren't
    // touched in either case.
    if (!sock->sendQueue.empty() && !force) {
        Warning("SOCKET Can't cancel request as socket has send operation pending.\n");
        return ASOCKERR_INVALID;
    }
    // Hands back through the pointers how far the receive had got, for callers that want to go on
    // with it. It comes before the rearm, so that the poll loop stops watching for input.
    AsyncSocketCancelRecvState(sock, received, buffer, recvFn);
    ClosePassedFd(sock);
    sock->passFdExpected = false;
    AsyncTCPSocketRearmOrReport(sock);
    return ASOCKERR_SUCCESS;
}

// ---- Sending ---------------------------------------------------------------------------------

AsyncSocketError AsyncTCPSocketWriteBuffers(AsyncTCPSocket* sock) {
    if (sock->sendQueue.empty()) {
        return ASOCKERR_SUCCESS;
    }
    if (!IsConnected(sock)) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "write buffers on a disconnected socket!\n");
        return ASOCKERR_GENERIC;
    }
    AsyncSocketReference keep(sock);
    sock->sendLoops++;
    AsyncSocketError result = ASOCKERR_SUCCESS;
    // A callback may begin a TLS handshake, whose end the rest of the queue must wait for.
    while (!sock->sendQueue.empty() && IsConnected(sock) && sock->handshakeStep == nullptr) {
        // A copy, since the entry is gone from the queue by the time its callback is called.
        const AsyncTCPSocket::QueuedSend send = sock->sendQueue.front();
        int error;
        const int written =
            AsyncTCPSocketWrite(sock, static_cast<const char*>(send.buffer) + sock->sendPos,
                                send.length - sock->sendPos, &error);
        // AsyncTCPSocketWrite returns 0 on failure alone. With EAGAIN or EINTR the buffer stays in
        // front and sendPos keeps its place for the next attempt.
        if (written == 0) {
            sock->sendBufFull = error == EAGAIN;
            if (error == EAGAIN || error == EINTR) {
                break;
            }
            sock->genericErrno = error;
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "send error %d: %s\n", error,
                           Err_ErrnoToString(error));
            result = error == ECONNRESET || error == EPIPE ? ASOCKERR_REMOTE_DISCONNECT
                                                           : ASOCKERR_GENERIC;
            // AsyncTCPSocketWriteQueue won't try again after this. The unsent buffers remain
            // queued until closing gives them back.
            sock->sendFailed = true;
            break;
        }
        sock->sendBufFull = false;
        sock->sendPos += written;
        // Of a 1000-byte buffer with 600 bytes taken, sendPos is 600 and the next write offers the
        // other 400.
        if (sock->sendPos < send.length) {
            continue;
        }
        // Removed before the callback runs. If that closes the socket, ReturnSends would otherwise
        // give this buffer back a second time.
        sock->sendQueue.pop_front();
        sock->sendPos = 0;
        if (send.sendFn == nullptr) {
            continue;
        }
        send.sendFn(send.buffer, send.length, sock, send.clientData);
        if (sock->state == AsyncSocketClosed) {
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "owner closed connection in send callback\n");
            result = ASOCKERR_CLOSED;
        }
    }
    sock->sendLoops--;
    return result;
}

void AsyncTCPSocketWriteQueue(AsyncTCPSocket* sock) {
    // After a failure nothing more may follow in the stream, and during a blocking send the queue
    // would cut into its bytes.
    if (!IsConnected(sock) || sock->sendFailed || sock->blockingSends > 0) {
        return;
    }
    const AsyncSocketError result = AsyncTCPSocketWriteBuffers(sock);
    if (result != ASOCKERR_SUCCESS && result != ASOCKERR_CLOSED) {
        AsyncSocketHandleError(sock, result);
    }
}

AsyncSocketError AsyncTCPSocketSend(AsyncSocket* asock, const void* buffer, int length,
                                    AsyncSocketSendFn sendFn, void* clientData) {
    AsyncTCPSocket* sock = TCP(asock);
    if (buffer == nullptr || length <= 0) {
        Warning("SOCKET Send called with invalid arguments!buffer: %p length: %d\n", buffer,
                length);
        return ASOCKERR_INVALID;
    }
    if (!IsConnected(sock)) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "send called but state is not connected!\n");
        return ASOCKERR_NOTCONNECTED;
    }
    // The queue holds the pointer and not the bytes, so the buffer must stay valid and unchanged
    // until sendFn has been called.
    return AppendSend(sock, {buffer, length, sendFn, clientData});
}

// ---- Closing ---------------------------------------------------------------------------------

AsyncSocketError AsyncTCPSocketSetCloseOptions(AsyncSocket* asock, int flushTimeoutMs,
                                               AsyncSocketCloseFn closeFn) {
    // Closing finishes within the call, so there is no later moment for a callback, and asking for
    // one is a mistake in the program.
    VERIFY(closeFn == nullptr);
    // 0 closes without a flush, and a negative value waits without limit.
    TCP(asock)->flushOnCloseMs = flushTimeoutMs;
    return ASOCKERR_SUCCESS;
}

AsyncSocketError AsyncTCPSocketCancelCbForClose(AsyncSocket* asock) {
    AsyncTCPSocket* sock = TCP(asock);
    // Close comes here with the state already at Closed, which must not be turned back. In a
    // direct call the new state stops reads and writes while the callbacks below run.
    if (IsConnected(sock)) {
        sock->state = AsyncSocketCBCancelled;
    }
    AsyncTCPSocketRearmOrReport(sock);
    AsyncSocketCancelRecvState(sock, nullptr, nullptr, nullptr);
    ReturnSends(sock);
    return ASOCKERR_SUCCESS;
}

AsyncSocketError AsyncTCPSocketClose(AsyncSocket* asock) {
    AsyncTCPSocket* sock = TCP(asock);
    // After an error the peer probably takes nothing more, and the flush would just hold up the
    // close.
    if (sock->flushOnCloseMs != 0 && IsConnected(sock) && !sock->errorSeen) {
        const AsyncSocketError flushed = AsyncTCPSocketFlush(sock, sock->flushOnCloseMs);
        if (flushed != ASOCKERR_SUCCESS) {
            AsyncSocketLog(sock, LOG_LEVEL_WARNING,
                           "AsyncTCPSocket_Flush failed: %s. Closing now.\n",
                           AsyncSocket_Err2String(flushed));
        }
    }
    if (sock->state == AsyncSocketClosed) {  // perhaps by another thread during the flush
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "%s() called on already closed asock!\n", __func__);
        return ASOCKERR_CLOSED;
    }
    // Set before any callback runs: one that closes the socket again then meets the check above
    // and gets ASOCKERR_CLOSED.
    sock->state = AsyncSocketClosed;
    if (sock->listenAsock4 != nullptr) {
        AsyncSocket_Close(std::exchange(sock->listenAsock4, nullptr));
        AsyncSocket_Close(std::exchange(sock->listenAsock6, nullptr));
    }
    // Must come before the descriptor is given up, because the poll loop still has to be told to
    // stop watching it.
    AsyncTCPSocketCancelCbForClose(sock);
    ClosePassedFd(sock);
    if (sock->fdWaiters > 0) {
        // Another thread is, or is about to be, in poll(2) on the descriptor. This wakes it; the
        // descriptor goes with the record, which that thread keeps until it is out.
        shutdown(sock->fd, SHUT_RDWR);
    } else if (sock->sslSock != nullptr) {
        SSL_SockClose(std::exchange(sock->sslSock, nullptr));
        sock->fd = -1;
    }
    // Comes last, since the steps above still use the record and its callbacks.
    AsyncSocketTeardown(sock);
    return ASOCKERR_SUCCESS;
}

// ---- TLS -------------------------------------------------------------------------------------

void AsyncTCPSocketHandshake(AsyncTCPSocket* sock) {
    AsyncSocketReference keep(sock);
    // A positive outcome means done, 0 that the session has to wait for the peer, and a negative
    // one that it failed.
    int outcome = sock->handshakeStep(sock->sslSock);
    if (outcome == 0) {
        // The step stays set, so a later call of this function goes on from here. If the rearm
        // fails nothing would bring that call about, and the handshake is ended as failed.
        if (AsyncTCPSocketRearm(sock)) {
            return;
        }
        AsyncSocketLog(sock, LOG_LEVEL_WARNING,
                       sock->handshakeStep == SSL_TryCompleteConnect
                           ? "failed to reinstall ssl connect callback!\n"
                           : "failed to reinstall ssl accept callback!\n");
        outcome = -1;
    }
    // Cleared first, so that the callback may already send and receive. The rearm afterwards lets
    // the queue go that was held up during the handshake.
    sock->handshakeStep = nullptr;
    sock->handshakeFn(outcome > 0, sock, sock->handshakeClientData);
    AsyncTCPSocketRearmOrReport(sock);
}

AsyncSocketError AsyncTCPSocketStartSslConnect(AsyncSocket* asock, SSLVerifyParam* verify,
                                               SSL_CTX* context, AsyncSocketSslConnectFn connectFn,
                                               void* clientData) {
    AsyncTCPSocket* sock = TCP(asock);
    const AsyncSocketError mayStart = CheckStartSSL(sock);
    // The returned code tells just whether a handshake could begin. How it went is told to
    // connectFn alone.
    if (mayStart == ASOCKERR_SUCCESS) {
        StartHandshake(sock, SSL_SetupConnect(sock->sslSock, verify, context),
                       SSL_TryCompleteConnect, connectFn, clientData);
    }
    return mayStart;
}

AsyncSocketError AsyncTCPSocketStartSslAccept(AsyncSocket* asock, SSL_CTX* context,
                                              AsyncSocketSslAcceptFn acceptFn, void* clientData) {
    AsyncTCPSocket* sock = TCP(asock);
    const AsyncSocketError mayStart = CheckStartSSL(sock);
    if (mayStart == ASOCKERR_SUCCESS) {
        StartHandshake(sock, SSL_SetupAccept(sock->sslSock, context), SSL_TryCompleteAccept,
                       acceptFn, clientData);
    }
    return mayStart;
}

// Done within the call, without the poll loop or a callback. A socket that may not start TLS
// yields the same false as a failed handshake.
bool AsyncTCPSocketConnectSSL(AsyncSocket* asock, SSLVerifyParam* verify, SSL_CTX* context,
                              int timeoutMs) {
    AsyncTCPSocket* sock = TCP(asock);
    return CheckStartSSL(sock) == ASOCKERR_SUCCESS &&
           SSL_ConnectAndVerifyWithContext(sock->sslSock, verify, context, timeoutMs);
}

bool AsyncTCPSocketAcceptSSL(AsyncSocket* asock, SSL_CTX* context) {
    AsyncTCPSocket* sock = TCP(asock);
    if (CheckStartSSL(sock) != ASOCKERR_SUCCESS || !SSL_AcceptWithContext(sock->sslSock, context)) {
        return false;
    }
    // The accept itself worked, and a session that merely waits for more input or output counts as
    // good too. Other last errors turn the result into false.
    const int last = SSL_SockGetLastError(sock->sslSock);
    return last == SSL_SOCK_OK || last == SSL_SOCK_WANT_READ || last == SSL_SOCK_WANT_WRITE;
}
