// The calls that wait for a socket, for callers that can't return to the poll loop.
//
// While one waits, the poll loop leaves alone what the call does itself. The wait gives up one hold
// of the lock, that of the public call: other threads get in unless the caller has its own.
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "lib/asyncsocket/asyncTCPSocket.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/misc/host/hostinfo.h"

namespace {

// A point on the monotonic clock, fixed once per public call, so that repeated waits share one
// limit instead of starting it anew. A negative timeout means no limit, and 0 has passed from the
// start.
class Deadline {
  public:
    explicit Deadline(int timeoutMs)
        : endless_(timeoutMs < 0), end_(NowMs() + std::max(timeoutMs, 0)) {}

    // For poll(2): -1 without a limit.
    int LeftMs() const {
        // Cut off at 0, because poll(2) takes a negative value as a wait without end. With 250 ms
        // given and 300 ms gone this yields 0, not -50.
        return endless_ ? -1 : static_cast<int>(std::max<int64_t>(end_ - NowMs(), 0));
    }
    bool Passed() const { return !endless_ && NowMs() >= end_; }

  private:
    static int64_t NowMs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1'000'000); }

    const bool endless_;
    const int64_t end_;
};

// Counts a caller in for the time of a scope; the poll loop changes its mind at both ends.
class [[nodiscard]] TakeOver {
  public:
    // The reference keeps the record alive until the destructor, even if the socket is closed
    // during the wait. The count must go up before the rearm, which decides by it what the poll
    // loop may still watch.
    TakeOver(AsyncTCPSocket* sock, int AsyncTCPSocket::*count) : sock_(sock), count_(count) {
        AsyncSocket_AddRef(sock_);
        sock_->*count_ += 1;
        (void)AsyncTCPSocketRearm(sock_);  // only removes
    }
    ~TakeOver() {
        // Nobody is left to take a result here, so a failed rearm is reported through the socket.
        // After an early GiveBack this does nothing but release the reference: that caller has
        // seen the result itself.
        if (!GiveBack()) {
            AsyncTCPSocketRearmOrReport(sock_);
        }
        AsyncSocket_Release(sock_);
    }
    TakeOver(const TakeOver&) = delete;
    TakeOver& operator=(const TakeOver&) = delete;

    // Early, for callers that want to know whether the poll loop took it.
    [[nodiscard]] bool GiveBack() {
        if (count_ == nullptr) {
            return true;
        }
        // Clearing count_ in the same step makes a second call harmless, so the count drops once
        // however the scope ends.
        sock_->*std::exchange(count_, nullptr) -= 1;
        return AsyncTCPSocketRearm(sock_);
    }

  private:
    AsyncTCPSocket* const sock_;
    int AsyncTCPSocket::*count_;
};

// ---- Waiting for readiness -------------------------------------------------------------------

struct Waiting {
    AsyncTCPSocket* sock;
    short events;
};

// What to poll and what to unlock are kept apart, because they differ for a listener with two
// members: `waits` then has two entries, and `locked` just the one socket around them.
struct WaitSet {
    std::vector<Waiting> waits;
    // The sockets that the public call has locked, each once. A listener for both families is
    // locked as a whole while its members wait.
    std::vector<AsyncSocket*> locked;
};

// Under TLS a read can be stuck until the socket takes output, and a write until input arrives.
// AsyncTCPSocketRead and AsyncTCPSocketWrite note that in these flags; waiting for the usual event
// would then miss the one that matters.
short EventsOf(const AsyncTCPSocket* sock, AsyncSocketSide side) {
    if (side == AsyncSocketSide::Read) {
        return sock->readWantsWrite ? POLLOUT : POLLIN;
    }
    return sock->writeWantsRead ? POLLIN : POLLOUT;
}

// poll(2) over the sockets without their locks.
int PollUnlocked(const WaitSet& set, std::vector<pollfd>* descriptors, int timeoutMs) {
    // This must happen before the locks go. A Close by another thread sees fdWaiters above zero
    // and shuts the descriptor down instead of closing it, so its number can't be reused under
    // poll(2). The references stay held on return, for PollWork to release.
    for (const Waiting& wait : set.waits) {
        AsyncSocket_AddRef(wait.sock);
        wait.sock->fdWaiters++;
        descriptors->push_back({wait.sock->fd, wait.events, 0});
    }
    for (const AsyncSocket* asock : set.locked) {
        if (asock->pollParams.lock != nullptr) {
            MXUser_ReleaseRecLock(asock->pollParams.lock);
        }
    }
    const int ready = poll(descriptors->data(), descriptors->size(), timeoutMs);
    // Taking the locks again may change errno, so the value from poll(2) is carried across and
    // restored at the end.
    const int error = errno;
    for (const AsyncSocket* asock : set.locked) {
        if (asock->pollParams.lock != nullptr) {
            MXUser_AcquireRecLock(asock->pollParams.lock);
        }
    }
    // The count is lowered with the locks held again, since Close reads it under the lock.
    for (const Waiting& wait : set.waits) {
        wait.sock->fdWaiters--;
    }
    errno = error;
    return ready;
}

// Waits until one of the sockets is ready, and tells which.
AsyncSocketError PollWork(const WaitSet& set, const Deadline& deadline, size_t* readyIndex) {
    const std::vector<Waiting>& waits = set.waits;
    const char* const name = "AsyncTCPSocketPollWork";
    AsyncTCPSocket* const first = waits.front().sock;
    for (;;) {
        // PollUnlocked appends to the list, so each round starts with an empty one. The time left
        // is worked out anew too, and a series of signals can't stretch the wait.
        std::vector<pollfd> descriptors;
        const int ready = PollUnlocked(set, &descriptors, deadline.LeftMs());
        const int error = errno;
        // The locks were open during the wait, so another thread may have closed a socket. The
        // references taken in PollUnlocked still hold the records, which makes the look at their
        // state possible.
        const bool closed = std::any_of(waits.begin(), waits.end(), [](const Waiting& wait) {
            return wait.sock->state == AsyncSocketClosed;
        });
        AsyncSocketError result = ASOCKERR_GENERIC;
        bool again = false;
        // This comes before the result of poll(2), because the shutdown in Close makes a closed
        // socket look ready.
        if (closed) {
            result = ASOCKERR_CLOSED;
        } else if (ready < 0 && error == EINTR) {
            AsyncSocketLog(first, LOG_LEVEL_INFO, "%s: Socket interrupted by a signal.\n", name);
            again = true;
        } else if (ready < 0) {
            // The failure belongs to the whole call and not to one descriptor, so every socket
            // waited for gets the error number.
            for (const Waiting& wait : waits) {
                wait.sock->genericErrno = error;
            }
            AsyncSocketLog(first, LOG_LEVEL_WARNING, "%s: Failed with error %d: %s\n", name, error,
                           Err_ErrnoToString(error));
        } else if (ready == 0) {
            AsyncSocketLog(first, LOG_LEVEL_VERBOSE, "%s: Timeout waiting for a ready socket.\n",
                           name);
            result = ASOCKERR_TIMEOUT;
        } else {
            // A socket that failed is ready too, and what is done with it then tells the error
            // behind the data that came before.
            const auto found = std::find_if(descriptors.begin(), descriptors.end(),
                                            [](const pollfd& each) { return each.revents != 0; });
            *readyIndex = static_cast<size_t>(found - descriptors.begin());
            if ((found->revents & POLLNVAL) != 0) {
                AsyncSocketLog(first, LOG_LEVEL_WARNING, "%s: Last socket error %d: %s\n", name,
                               EBADF, Err_ErrnoToString(EBADF));
            } else {
                result = ASOCKERR_SUCCESS;
            }
        }
        // Released after the last use of the sockets in this round, the log lines included. When a
        // signal interrupted the wait, the next round takes new references, for which the caller's
        // own hold keeps the records alive.
        for (const Waiting& wait : waits) {
            AsyncSocket_Release(wait.sock);
        }
        if (!again) {
            return result;
        }
    }
}

AsyncSocketError Wait(AsyncTCPSocket* sock, AsyncSocketSide side, const Deadline& deadline) {
    // Bytes that the TLS library has already taken from the descriptor no longer make it readable.
    // Polling for them could wait until the timeout with the data at hand.
    if (side == AsyncSocketSide::Read && SSL_SockPending(sock->sslSock) > 0) {
        return ASOCKERR_SUCCESS;
    }
    size_t ignored;
    const AsyncSocketError result =
        PollWork({{{sock, EventsOf(sock, side)}}, {sock}}, deadline, &ignored);
    // The stream belongs to a TLS handshake that began meanwhile.
    return result == ASOCKERR_SUCCESS && sock->handshakeStep != nullptr ? ASOCKERR_BUSY : result;
}

// ---- Blocking reads and writes ---------------------------------------------------------------

AsyncSocketError CheckBlocking(AsyncTCPSocket* sock, const void* buffer, int length) {
    // Sends use these checks too, and repeat them after the flush. The order matters to callers:
    // bad arguments are reported ahead of a missing connection, and that ahead of a running
    // handshake.
    if (buffer == nullptr || length <= 0) {
        Warning("SOCKET Recv called with invalid arguments!\n");
        return ASOCKERR_INVALID;
    }
    if (sock->state != AsyncSocketConnected) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "recv called but state is not connected!\n");
        return ASOCKERR_NOTCONNECTED;
    }
    return sock->handshakeStep != nullptr ? ASOCKERR_BUSY : ASOCKERR_SUCCESS;
}

// `move` reads or writes the bytes from a position on, as AsyncTCPSocketRead does.
template <typename Move>
AsyncSocketError BlockingWork(AsyncTCPSocket* sock, AsyncSocketSide side, int length, int* done,
                              const Deadline& deadline, bool partial, Move move) {
    const char* const name = side == AsyncSocketSide::Read ? "recv" : "send";
    for (;;) {
        int error;
        // `move` returns a positive count, or 0 with the reason in `error`, where 0 stands for the
        // end of the stream. After a positive count `error` isn't set and must not be read.
        const int moved = move(*done, &error);
        if (moved > 0) {
            *done += moved;
            // With length 10 and 4 bytes moved, a partial call returns with *done at 4. A full one
            // goes on from position 4 and asks for the other 6.
            if (*done == length || partial) {
                return ASOCKERR_SUCCESS;
            }
        } else if (error == 0) {
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "blocking %s detected peer closed connection\n",
                           name);
            return ASOCKERR_REMOTE_DISCONNECT;
        } else if (error != EAGAIN && error != EINTR) {
            sock->genericErrno = error;
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "blocking %s error %d: %s\n", name, error,
                           Err_ErrnoToString(error));
            return ASOCKERR_GENERIC;
        }
        // The check follows the attempt, so a timeout of 0 still moves what can be moved at once.
        // *done keeps that count, also when the result is a timeout or an error.
        if (deadline.Passed()) {
            return ASOCKERR_TIMEOUT;
        }
        // Waiting comes after trying, so data that is already there costs no poll(2). If the
        // socket gets closed meanwhile, this result ends the loop before `move` touches it again.
        const AsyncSocketError ready = Wait(sock, side, deadline);
        if (ready != ASOCKERR_SUCCESS) {
            return ready;
        }
    }
}

AsyncSocketError RecvWork(AsyncSocket* asock, void* buffer, int length, int* received,
                          int timeoutMs, bool partial) {
    AsyncTCPSocket* sock = TCP(asock);
    int ignored;
    // Callers may pass no counter; the work below still needs one to know its position. It is
    // zeroed before the checks, so a refused call reports 0 bytes.
    int* done = received != nullptr ? received : &ignored;
    *done = 0;
    const AsyncSocketError mayRead = CheckBlocking(sock, buffer, length);
    if (mayRead != ASOCKERR_SUCCESS) {
        return mayRead;
    }
    // While this count is up, AsyncTCPSocketReceive leaves the stream alone. Otherwise the poll
    // loop could take bytes from the middle of this read into a posted buffer.
    TakeOver reads(sock, &AsyncTCPSocket::blockingRecvs);
    return BlockingWork(sock, AsyncSocketSide::Read, length, done, Deadline(timeoutMs), partial,
                        [&](int from, int* error) {
                            return AsyncTCPSocketRead(sock, static_cast<char*>(buffer) + from,
                                                      length - from, error);
                        });
}

AsyncSocketError FlushWork(AsyncTCPSocket* sock, const Deadline& deadline) {
    // Each round waits first and then writes as much as the socket takes. The send callbacks run
    // inside the write and may queue more, which this loop then sends as well.
    while (!sock->sendQueue.empty()) {
        const AsyncSocketError ready = Wait(sock, AsyncSocketSide::Write, deadline);
        if (ready != ASOCKERR_SUCCESS) {
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "flush failed\n");
            return ready;
        }
        const AsyncSocketError written = AsyncTCPSocketWriteBuffers(sock);
        if (written != ASOCKERR_SUCCESS) {
            return written;
        }
        // The deadline counts only while something is left: a queue that got empty late is still a
        // success.
        if (!sock->sendQueue.empty() && deadline.Passed()) {
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "flush timed out\n");
            return ASOCKERR_TIMEOUT;
        }
    }
    return ASOCKERR_SUCCESS;
}

// ---- One step --------------------------------------------------------------------------------

AsyncSocketError ReadStep(AsyncTCPSocket* sock, const char* name, const Deadline& deadline) {
    const AsyncSocketError ready = Wait(sock, AsyncSocketSide::Read, deadline);
    if (ready == ASOCKERR_SUCCESS) {
        // Wait rules out a closed socket, but the state may also have left Connected because its
        // callbacks were cancelled, and then nothing may be read. The 1 allows a single turn,
        // after which just what the TLS session still holds is delivered.
        return sock->state == AsyncSocketConnected ? AsyncTCPSocketFillRecvBuffer(sock, 1)
                                                   : ASOCKERR_CLOSED;
    }
    if (ready == ASOCKERR_GENERIC) {
        AsyncSocketLog(sock, LOG_LEVEL_INFO, "%s: failed to poll on the socket during read.\n",
                       name);
    }
    return ready;
}

void ForgetRecv(AsyncTCPSocket* sock) {
    AsyncSocketCancelRecvState(sock, nullptr, nullptr, nullptr);
}

AsyncSocketError ReadOneMsg(AsyncTCPSocket* sock, int timeoutMs) {
    // Both threads would fill the same posted buffer at the same position.
    if (sock->ReceivesElsewhere()) {
        AsyncSocketLog(sock, LOG_LEVEL_INFO, "busy: another thread in recv loop\n");
        return ASOCKERR_BUSY;
    }
    TakeOver reads(sock, &AsyncTCPSocket::blockingRecvs);
    const AsyncSocketError result = ReadStep(sock, "AsyncTCPSocketDoOneMsg", Deadline(timeoutMs));
    // The receive callback, or another thread during the wait, may have closed the socket. Close
    // has dropped the posted receive by then, so nothing is left to forget.
    if (sock->state == AsyncSocketClosed) {
        return result;
    }
    // After these two the stream is of no more use to the posted receive. A timeout leaves it
    // posted, and the poll loop carries on with it.
    if (result == ASOCKERR_GENERIC || result == ASOCKERR_REMOTE_DISCONNECT) {
        ForgetRecv(sock);
        return result;
    }
    // Given back by hand, so that a failed rearm becomes the result of this call. The destructor
    // would report it elsewhere.
    if (!reads.GiveBack()) {
        ForgetRecv(sock);
        return ASOCKERR_POLL;
    }
    return result;
}

AsyncSocketError WriteOneMsg(AsyncTCPSocket* sock, int timeoutMs) {
    // PollWork drops its reference on return, and the callbacks in the write may close the socket,
    // yet it is used afterwards.
    AsyncSocketReference keep(sock);
    AsyncSocketError result = Wait(sock, AsyncSocketSide::Write, Deadline(timeoutMs));
    if (result == ASOCKERR_GENERIC) {
        AsyncSocketLog(sock, LOG_LEVEL_INFO, "%s: failed to poll on the socket during write.\n",
                       "AsyncTCPSocketDoOneMsg");
    } else if (result == ASOCKERR_SUCCESS) {
        // The sends aren't taken over here, so the poll loop may have emptied the queue during the
        // wait. The write then finds nothing and succeeds.
        result = AsyncTCPSocketWriteBuffers(sock);
        AsyncTCPSocketRearmOrReport(sock);
    }
    return result;
}

// ---- Connections -----------------------------------------------------------------------------

AsyncSocketError AcceptOne(const WaitSet& listeners, int timeoutMs) {
    // One deadline covers all attempts, so failed accepts don't prolong the call.
    const Deadline deadline(timeoutMs);
    for (;;) {
        size_t ready;
        const AsyncSocketError waited = PollWork(listeners, deadline, &ready);
        if (waited != ASOCKERR_SUCCESS) {
            return waited;
        }
        AsyncTCPSocket* const listener = listeners.waits[ready].sock;
        // Success is judged by whether the listener's counter moved, not by the returned code,
        // which serves below just to choose the pause.
        const unsigned before = listener->accepted;
        const AsyncSocketError accepted = AsyncTCPSocketAccept(listener);
        if (listener->accepted != before) {
            return ASOCKERR_SUCCESS;
        }
        AsyncSocketLog(listener, LOG_LEVEL_INFO, "wait for connection: accept failed\n");
        if (deadline.Passed()) {
            return ASOCKERR_TIMEOUT;
        }
        if (accepted != ASOCKERR_SUCCESS) {
            poll(nullptr, 0, 10);  // the connection is still there, and descriptors may get free
        }
    }
}

// ---- The end of the stream -------------------------------------------------------------------

// Serves the posted receive for as long as there is more, to the end of the stream at most.
template <typename HasMore>
AsyncSocketError ServeRecv(AsyncSocket* asock, const char* name, int timeoutMs, HasMore hasMore) {
    // The operation table tells whether this is a TCP socket. The check must precede TCP(), which
    // is meant for that type alone.
    if (asock == nullptr || asock->ops->waitForReadMultiple != AsyncTCPSocketWaitForReadMultiple) {
        return ASOCKERR_INVALID;
    }
    // A caller that holds the lock lends it to the waits here, so that another thread which is
    // receiving can go on.
    MXUserRecLock* const lock = asock->pollParams.lock;
    const bool held = lock == nullptr || MXUser_IsCurThreadHoldingRecLock(lock);
    // The lock is taken only if this thread lacks it. A second hold would stay behind when the
    // wait gives up one, and keep other threads out.
    RecLockScope hold(held ? nullptr : lock);
    AsyncTCPSocket* sock = TCP(asock);
    if (sock->state != AsyncSocketConnected) {
        return ASOCKERR_NOTCONNECTED;
    }
    if (sock->handshakeStep != nullptr) {
        return ASOCKERR_BUSY;
    }
    TakeOver reads(sock, &AsyncTCPSocket::blockingRecvs);
    const Deadline deadline(timeoutMs);
    // The pause doubles from 100 microseconds: 200, 400, 800, 1600, 3200, 6400, and then stays at
    // 10000.
    int pauseUs = 100;
    // Looked at anew in each round, because a callback may close the socket or post no further
    // receive. Either one ends the work with success.
    while (sock->state == AsyncSocketConnected && sock->recvFn != nullptr && hasMore(sock)) {
        if (sock->ReceivesElsewhere()) {
            AsyncSocketLog(sock, LOG_LEVEL_INFO, "busy: another thread in recv loop\n");
            // The other thread needs the lock to finish its receive loop, so the sleep happens
            // without it.
            if (lock != nullptr) {
                MXUser_ReleaseRecLock(lock);
            }
            usleep(static_cast<useconds_t>(pauseUs));
            pauseUs = std::min(pauseUs * 2, 10'000);
            if (lock != nullptr) {
                MXUser_AcquireRecLock(lock);
            }
        } else {
            const AsyncSocketError result = ReadStep(sock, name, deadline);
            // The end of the stream is what the callers are waiting for, so it counts as success;
            // the receive that can't be filled any more is dropped.
            if (result == ASOCKERR_REMOTE_DISCONNECT) {
                ForgetRecv(sock);
                return ASOCKERR_SUCCESS;
            }
            if (result == ASOCKERR_GENERIC) {
                ForgetRecv(sock);
                return result;
            }
            if (result == ASOCKERR_BUSY) {
                return result;
            }
        }
        // A timeout from ReadStep has no case of its own above. It arrives here, where the
        // deadline decides.
        if (deadline.Passed()) {
            return ASOCKERR_TIMEOUT;
        }
    }
    return ASOCKERR_SUCCESS;
}

}  // namespace

AsyncSocketError AsyncTCPSocketFlush(AsyncSocket* asock, int timeoutMs) {
    AsyncTCPSocket* sock = TCP(asock);
    if (sock->state != AsyncSocketConnected) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "flush called but state is not connected!\n");
        return ASOCKERR_INVALID;
    }
    // One blocking sender at a time: two of them would take turns at the stream and mix their
    // bytes.
    if (sock->handshakeStep != nullptr || sock->blockingSends > 0) {
        return ASOCKERR_BUSY;
    }
    TakeOver writes(sock, &AsyncTCPSocket::blockingSends);
    return FlushWork(sock, Deadline(timeoutMs));
}

AsyncSocketError AsyncTCPSocketRecvBlocking(AsyncSocket* asock, void* buffer, int length,
                                            int* received, int timeoutMs) {
    return RecvWork(asock, buffer, length, received, timeoutMs, false);
}

AsyncSocketError AsyncTCPSocketRecvPartialBlocking(AsyncSocket* asock, void* buffer, int length,
                                                   int* received, int timeoutMs) {
    return RecvWork(asock, buffer, length, received, timeoutMs, true);
}

AsyncSocketError AsyncTCPSocketSendBlocking(AsyncSocket* asock, const void* buffer, int length,
                                            int* sent, int timeoutMs) {
    AsyncTCPSocket* sock = TCP(asock);
    int ignored;
    int* done = sent != nullptr ? sent : &ignored;
    *done = 0;
    // Checked before the count goes up, so a refused call leaves the poll loop's work on the queue
    // undisturbed.
    const AsyncSocketError mayWrite = CheckBlocking(sock, buffer, length);
    if (mayWrite != ASOCKERR_SUCCESS) {
        return mayWrite;
    }
    if (sock->blockingSends > 0) {
        return ASOCKERR_BUSY;
    }
    TakeOver writes(sock, &AsyncTCPSocket::blockingSends);
    const Deadline deadline(timeoutMs);
    // What was queued before goes first: half of it may be out already. Its callbacks can begin a
    // TLS handshake.
    AsyncSocketError flushed = FlushWork(sock, deadline);
    // The flush opened the lock and ran callbacks, so the earlier check no longer proves anything
    // about the state.
    if (flushed == ASOCKERR_SUCCESS) {
        flushed = CheckBlocking(sock, buffer, length);
    }
    if (flushed != ASOCKERR_SUCCESS) {
        return flushed;
    }
    // The bytes go out directly from the caller's buffer. Sends queued by others meanwhile stay in
    // the queue, since the raised count holds AsyncTCPSocketWriteQueue back, and follow after this
    // one.
    return BlockingWork(
        sock, AsyncSocketSide::Write, length, done, deadline, false, [&](int from, int* error) {
            return AsyncTCPSocketWrite(sock, static_cast<const char*>(buffer) + from, length - from,
                                       error);
        });
}

AsyncSocketError AsyncTCPSocketDoOneMsg(AsyncSocket* asock, AsyncSocketSide side, int timeoutMs) {
    AsyncTCPSocket* sock = TCP(asock);
    if (sock->state != AsyncSocketConnected) {
        return ASOCKERR_NOTCONNECTED;
    }
    if (sock->handshakeStep != nullptr ||
        (side == AsyncSocketSide::Write && sock->blockingSends > 0)) {
        return ASOCKERR_BUSY;
    }
    return side == AsyncSocketSide::Read ? ReadOneMsg(sock, timeoutMs)
                                         : WriteOneMsg(sock, timeoutMs);
}

AsyncSocketError AsyncTCPSocketWaitForConnection(AsyncSocket* asock, int timeoutMs) {
    AsyncTCPSocket* sock = TCP(asock);
    if (sock->state == AsyncSocketConnected) {
        return ASOCKERR_SUCCESS;
    }
    if (sock->state == AsyncSocketConnecting) {
        // Keeps the poll loop from finishing the connection at the same time as this call.
        TakeOver connects(sock, &AsyncTCPSocket::waitingForConnection);
        // A failure already noticed needs no wait; the code below turns it into an error.
        const AsyncSocketError ready =
            sock->connectFailed ? ASOCKERR_SUCCESS
                                : Wait(sock, AsyncSocketSide::Write, Deadline(timeoutMs));
        if (sock->state == AsyncSocketConnected) {  // another thread waited too, and was faster
            return ASOCKERR_SUCCESS;
        }
        if (ready != ASOCKERR_SUCCESS) {
            return ready;
        }
        return sock->connectFailed ? ASOCKERR_GENERIC : AsyncTCPSocketFinishConnect(sock);
    }
    if (sock->state != AsyncSocketListening) {
        return ASOCKERR_GENERIC;
    }
    // A listener for both families accepts through its two members, so they are polled and
    // counted, while the lock given up is that of the socket around them.
    const bool dual = sock->listenAsock4 != nullptr;
    AsyncTCPSocket* const first = dual ? sock->listenAsock4 : sock;
    WaitSet listeners = {{{first, POLLIN}}, {sock}};
    if (dual) {
        listeners.waits.push_back({sock->listenAsock6, POLLIN});
    }
    TakeOver accepts(first, &AsyncTCPSocket::waitingForConnection);
    // For a single listener back() is the same socket as `first`. Its count then goes up by two
    // and comes down by two.
    TakeOver acceptsToo(listeners.waits.back().sock, &AsyncTCPSocket::waitingForConnection);
    const AsyncSocketError result = AcceptOne(listeners, timeoutMs);
    // If the first rearm fails the second isn't tried here, and the destructor of `accepts` gives
    // that count back.
    if (!acceptsToo.GiveBack() || !accepts.GiveBack()) {
        AsyncSocketLog(sock, LOG_LEVEL_WARNING, "failed to install listen accept callback!\n");
        return ASOCKERR_POLL;
    }
    return result;
}

AsyncSocketError AsyncTCPSocketWaitForReadMultiple(AsyncSocket* const* asocks, int count,
                                                   int timeoutMs, int* readyIndex) {
    WaitSet set = {{}, {asocks, asocks + count}};
    // Leads from an entry in set.waits to the caller's index. With a two-member listener at 0 and
    // a connection at 1, places is {0, 0, 1}, and a ready entry 2 gives *readyIndex 1.
    std::vector<int> places;
    for (int i = 0; i < count; i++) {
        AsyncTCPSocket* sock = TCP(asocks[i]);
        if (sock->state == AsyncSocketClosed) {
            return ASOCKERR_CLOSED;
        }
        // Decrypted bytes are invisible to poll(2), so they settle the call at once, whatever the
        // other sockets do.
        if (sock->sslSock != nullptr && SSL_SockPending(sock->sslSock) > 0) {
            *readyIndex = i;
            return ASOCKERR_SUCCESS;
        }
        for (AsyncTCPSocket* each : {sock, sock->listenAsock4, sock->listenAsock6}) {
            if (each != nullptr && each->fd >= 0) {
                set.waits.push_back({each, EventsOf(each, AsyncSocketSide::Read)});
                places.push_back(i);
            }
        }
    }
    if (set.waits.empty()) {
        Warning("%s: Failed to find listener socket.\n", "AsyncTCPSocketPoll");
        return ASOCKERR_GENERIC;
    }
    size_t ready;
    const AsyncSocketError result = PollWork(set, Deadline(timeoutMs), &ready);
    if (result == ASOCKERR_SUCCESS) {
        *readyIndex = places[ready];
    }
    return result;
}

AsyncSocketError AsyncSocket_TCPDrainRecv(AsyncSocket* asock, int timeoutMs) {
    // With no limit on what counts as more, this goes on until the stream ends, no receive is
    // posted or the time is up.
    return ServeRecv(asock, __func__, timeoutMs, [](const AsyncTCPSocket*) { return true; });
}

AsyncSocketError AsyncSocket_TCPEndRecv(AsyncSocket* asock, int timeoutMs) {
    // Not to the end of the stream: a TLS session that meets it unannounced can't send any more.
    const auto hasMore = [](const AsyncTCPSocket* sock) {
        return SSL_SockPending(sock->sslSock) > 0 || FdUtil_CountReadable(sock->fd) > 0;
    };
    const int fd = AsyncSocket_GetFd(asock);
    if (fd < 0) {
        return ASOCKERR_INVALID;
    }
    const RecLockScope hold(asock->pollParams.lock);  // the poll loop must not see the end
    // From here on a read that finds nothing reports the end of the stream instead of EAGAIN.
    // hasMore therefore has to stop the loop before such a read.
    shutdown(fd, SHUT_RD);
    const AsyncSocketError result = ServeRecv(asock, __func__, timeoutMs, hasMore);
    // The receive is cancelled whether or not the data ran out. Forced, because queued sends would
    // otherwise make the cancel fail; an error from the reading takes precedence in the result.
    const AsyncSocketError ended = AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
    return result != ASOCKERR_SUCCESS ? result : ended;
}
