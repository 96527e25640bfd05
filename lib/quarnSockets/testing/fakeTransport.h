// A connected stream without a peer: the test sees what is written, and says what is received.
#pragma once

#include <algorithm>
#include <cstring>
#include <deque>
#include <string>
#include <string_view>
#include <utility>

#include "lib/asyncsocket/asyncSocketKind.h"

// Stands in for a connected AsyncSocket by keeping what is sent in memory. A send joins a queue,
// which Resume empties into `written` in order, at once unless `full` is set; a flush calls Resume
// too. Receive goes the other way, copying bytes into the posted receive buffer and dispatching
// them. Closing or cancelling runs the callbacks of the writes that still wait, with a length of
// 0, so their owners get the buffers back.
struct FakeTransport : AsyncSocket {
    // Holds the sender's pointer, not a copy, so the buffer must stay valid until sendFn is called
    // with it.
    struct Write {
        const void* buffer;
        int length;
        AsyncSocketSendFn sendFn;
        void* clientData;
    };

    std::string written;
    size_t largestWrite = 0;
    bool full = false;  // takes buffers, but writes none until Resume
    std::deque<Write> waiting;

    // A new one, with a reference for the test, which must Release it.
    static FakeTransport* Create() {
        static constexpr AsyncSocketVTable kOps = {
            .getState = AsyncSocketGetStateImpl,
            .setCloseOptions = [](AsyncSocket*, int,
                                  AsyncSocketCloseFn) { return ASOCKERR_SUCCESS; },
            .flush =
                [](AsyncSocket* asock, int) {
                    Of(asock)->Resume();
                    return ASOCKERR_SUCCESS;
                },
            .recv = AsyncSocketSetRecvBuf,
            .send =
                [](AsyncSocket* asock, const void* buffer, int length, AsyncSocketSendFn sendFn,
                   void* clientData) {
                    // Queued even when it is written at once, so that it can't overtake writes
                    // that already wait.
                    Of(asock)->waiting.push_back({buffer, length, sendFn, clientData});
                    if (!Of(asock)->full) {
                        Of(asock)->Resume();
                    }
                    return ASOCKERR_SUCCESS;
                },
            .isSendBufferFull = [](AsyncSocket* asock) { return int{Of(asock)->full}; },
            .close =
                [](AsyncSocket* asock) {
                    asock->state = AsyncSocketClosed;
                    // The state changes first, so callbacks that look at it see a closed socket,
                    // and the teardown comes last because the callbacks are still handed this
                    // socket.
                    Of(asock)->GiveBack();
                    AsyncSocketTeardown(asock);
                    return ASOCKERR_SUCCESS;
                },
            .cancelRecv =
                [](AsyncSocket* asock, int* received, void** buffer, AsyncSocketRecvFn* recvFn,
                   bool) {
                    AsyncSocketCancelRecvState(asock, received, buffer, recvFn);
                    return ASOCKERR_SUCCESS;
                },
            .cancelCbForClose =
                [](AsyncSocket* asock) {
                    asock->state = AsyncSocketCBCancelled;
                    AsyncSocketCancelRecvState(asock, nullptr, nullptr, nullptr);
                    Of(asock)->GiveBack();
                    return ASOCKERR_SUCCESS;
                },
            .destroy = [](AsyncSocket* asock) { delete Of(asock); },
        };
        auto transport = new FakeTransport;
        AsyncSocketInitSocket(transport, nullptr, &kOps);
        transport->state = AsyncSocketConnected;
        AsyncSocket_AddRef(transport);
        return transport;
    }

    // Writes all that waits.
    void Resume() {
        full = false;
        while (!waiting.empty()) {
            const Write write = waiting.front();
            // Removed before its callback runs: the callback may send again, which enters Resume
            // anew and must not find this write a second time.
            waiting.pop_front();
            // The bytes are copied before sendFn, which may free the buffer.
            written.append(static_cast<const char*>(write.buffer),
                           static_cast<size_t>(write.length));
            largestWrite = std::max(largestWrite, static_cast<size_t>(write.length));
            write.sendFn(write.buffer, write.length, this, write.clientData);
        }
    }
    // Has the bytes arrive in one piece. Returns how many of them the posted receive took.
    size_t Receive(std::string_view bytes) {
        if (recvBuf == nullptr || state != AsyncSocketConnected) {
            return 0;
        }
        // With recvLen 10 and recvPos 4, 20 bytes are cut to 6. The rest isn't kept, so the caller
        // has to offer it again.
        const size_t length = std::min(bytes.size(), static_cast<size_t>(recvLen - recvPos));
        memcpy(static_cast<char*>(recvBuf) + recvPos, bytes.data(), length);
        recvPos += static_cast<int>(length);
        AsyncSocketError ignored;
        (void)AsyncSocketDispatchRecv(this, &ignored);
        return length;
    }
    std::string TakeWritten() { return std::exchange(written, {}); }

  private:
    static FakeTransport* Of(AsyncSocket* asock) { return static_cast<FakeTransport*>(asock); }
    void GiveBack() {
        // Emptying the member first keeps a callback that sends from changing the queue this loop
        // walks.
        for (const Write& write : std::exchange(waiting, {})) {
            write.sendFn(write.buffer, 0, this, write.clientData);
        }
    }
};
