// A program's own transport of a virtual-channel session, over a connected descriptor.
#pragma once

#include <memory>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/kbzlib/kbzLib.h"
#include "lib/lock/userLock.h"

class SocketTransport {
  public:
    explicit SocketTransport(int fd) {
        const AsyncSocketPollParams poll = {.lock = lock_.get()};
        RecLockScope lock(lock_.get());
        asock_ = AsyncSocket_AttachToFd(fd, &poll, nullptr);
        AsyncSocket_SetErrorFn(asock_, Failed, this);
    }
    ~SocketTransport() { Close(this); }

    KbzTransport Get() { return {.clientData = this, .send = Send, .recv = Recv, .close = Close}; }

  private:
    static SocketTransport* Me(void* me) { return static_cast<SocketTransport*>(me); }
    static int32_t Send(const void* buffer, uint32_t length, void* context, void* me) {
        RecLockScope lock(Me(me)->lock_.get());
        return AsyncSocket_Send(Me(me)->asock_, buffer, static_cast<int>(length), Sent, context);
    }
    static void Sent(const void* buffer, int length, AsyncSocket*, void* context) {
        KBZLIB_SessionTransportSendComplete(context, 0, buffer, static_cast<uint32_t>(length));
    }
    static int32_t Recv(void* buffer, uint32_t length, void* context, void* me) {
        RecLockScope lock(Me(me)->lock_.get());
        Me(me)->receiving_ = context;
        const int status =
            AsyncSocket_RecvPartial(Me(me)->asock_, buffer, static_cast<int>(length), Received, me);
        Me(me)->receiving_ = status == ASOCKERR_SUCCESS ? context : nullptr;
        return status;
    }
    static void Received(void* buffer, int length, AsyncSocket* asock, void* me) {
        AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
        Me(me)->CompleteRecv(0, buffer, static_cast<uint32_t>(length));
    }
    static void Failed(AsyncSocketError, AsyncSocket* asock, void* me) {
        AsyncSocket_CancelCbForClose(asock);
        Me(me)->CompleteRecv(KBZ_CLOSED, nullptr, 0);
    }
    static void Close(void* me) {
        RecLockScope lock(Me(me)->lock_.get());
        if (AsyncSocket* const asock = std::exchange(Me(me)->asock_, nullptr)) {
            AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
            AsyncSocket_Close(asock);
        }
        Me(me)->CompleteRecv(KBZ_CLOSED, nullptr, 0);
    }
    void CompleteRecv(int32_t status, void* buffer, uint32_t length) {
        if (void* const context = std::exchange(receiving_, nullptr)) {
            KBZLIB_SessionTransportRecvComplete(context, status, buffer, length);
        }
    }

    const std::unique_ptr<MXUserRecLock> lock_{MXUser_CreateRecLock("transport", 0xf0006000)};
    AsyncSocket* asock_ = nullptr;
    void* receiving_ = nullptr;
};
