// The registrations of a socket in the poll loop, or with the adaptor that its poll parameters
// name.
#include <mutex>
#include <unordered_map>
#include <utility>

#include "lib/asyncsocket/asyncTCPSocket.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/poll/vmdbPollInterface.h"

namespace {

constexpr int64_t kAcceptRetryUs = 100'000;

constexpr unsigned Bit(AsyncTCPWatch watch) { return 1u << watch; }

// How soon AsyncTCPSoon is.
int64_t DelayUs(const AsyncTCPSocket* sock) { return sock->acceptFailed ? kAcceptRetryUs : 0; }

// ---- What a socket waits for -----------------------------------------------------------------

unsigned Wanted(const AsyncTCPSocket* sock) {
    unsigned wanted = 0;
    const auto want = [&](AsyncTCPWatch watch, bool condition) {
        wanted |= condition ? Bit(watch) : 0;
    };
    if (sock->state == AsyncSocketListening) {
        want(sock->acceptFailed ? AsyncTCPSoon : AsyncTCPReadable,
             sock->fd >= 0 && sock->waitingForConnection == 0);
    } else if (sock->state == AsyncSocketConnecting) {
        want(sock->connectedAtOnce ? AsyncTCPSoon : AsyncTCPWritable,
             sock->waitingForConnection == 0 && !sock->connectFailed);
    } else if (sock->state != AsyncSocketConnected) {
        return 0;
    } else if (sock->handshakeStep != nullptr) {
        const bool writes = SSL_SockWantsWrite(sock->sslSock);
        want(writes ? AsyncTCPWritable : AsyncTCPReadable, true);
    } else {
        const bool reads = sock->recvFn != nullptr && !sock->recvEnded && !sock->recvHeldUp &&
                           sock->blockingRecvs == 0;
        const bool writes =
            !sock->sendQueue.empty() && !sock->sendFailed && sock->blockingSends == 0;
        want(AsyncTCPReadable, reads && !sock->readWantsWrite);
        want(AsyncTCPReadable, writes && sock->writeWantsRead);
        want(AsyncTCPWritable, reads && sock->readWantsWrite);
        want(AsyncTCPWritable, writes && !sock->writeWantsRead);
        want(AsyncTCPSoon, reads && sock->recvLoops == 0 && SSL_SockPending(sock->sslSock) > 0);
    }
    return wanted;
}

// ---- What it does then -----------------------------------------------------------------------

void Report(AsyncTCPSocket* sock, AsyncSocketError result) {
    if (result != ASOCKERR_SUCCESS && sock->state != AsyncSocketClosed) {
        AsyncSocketHandleError(sock, result);
    }
}

// With the socket's lock held.
void Serve(AsyncTCPSocket* sock, AsyncTCPWatch watch) {
    AsyncSocketReference keep(sock);
    if (sock->state == AsyncSocketListening) {
        Report(sock, AsyncTCPSocketAccept(sock));
    } else if (sock->state == AsyncSocketConnecting) {
        Report(sock, AsyncTCPSocketFinishConnect(sock));
    } else if (sock->handshakeStep != nullptr) {
        AsyncTCPSocketHandshake(sock);
    } else if (watch == AsyncTCPWritable) {
        if (sock->readWantsWrite) {
            AsyncTCPSocketReceive(sock);
        }
        AsyncTCPSocketWriteQueue(sock);
    } else {
        if (sock->writeWantsRead) {
            AsyncTCPSocketWriteQueue(sock);
        }
        AsyncTCPSocketReceive(sock);
    }
    AsyncTCPSocketRearmOrReport(sock);
}

// ---- The poll loop ---------------------------------------------------------------------------

template <AsyncTCPWatch watch>
void Fired(void* clientData) {
    auto sock = static_cast<AsyncTCPSocket*>(clientData);
    if (watch != AsyncTCPReadable) {
        sock->watches &= ~Bit(watch);  // it fires once
    }
    Serve(sock, watch);
}

struct Registration {
    uint32_t flags;
    PollCallbackType type;
    PollCallbackFn fired;
};
constexpr Registration kRegistrations[AsyncTCPWatches] = {
    {PollFlagRead | PollFlagPeriodic, PollDevice, Fired<AsyncTCPReadable>},
    {PollFlagWrite, PollDevice, Fired<AsyncTCPWritable>},
    {0, PollRTime, Fired<AsyncTCPSoon>},
};

bool AddToLoop(AsyncTCPSocket* sock, AsyncTCPWatch watch) {
    const Registration& r = kRegistrations[watch];
    const AsyncSocketPollParams& poll = sock->pollParams;
    return Poll_Callback(poll.pollClass, r.flags | poll.flags, r.fired, sock, r.type,
                         r.type == PollDevice ? sock->fd : DelayUs(sock), poll.lock) == PollSuccess;
}

void RemoveFromLoop(AsyncTCPSocket* sock, AsyncTCPWatch watch) {
    const Registration& r = kRegistrations[watch];
    const AsyncSocketPollParams& poll = sock->pollParams;
    Poll_CallbackRemove(poll.pollClass, r.flags | poll.flags, r.fired, sock, r.type);
}

// ---- An adaptor ------------------------------------------------------------------------------
//
// Its callbacks run without the socket's lock, and one may have begun when it is removed on another
// thread. They therefore carry a ticket instead of the socket. A ticket exists as long as its
// registration, and only a thread with the socket's lock destroys it: one that still exists once
// the lock is held belongs to a living socket.

struct Ticket {
    AsyncTCPSocket* sock;
    AsyncTCPWatch watch;
    std::shared_ptr<MXUserRecLock> lock;  // may be null
};
std::mutex ticketMutex;
std::unordered_map<uint64_t, Ticket>& Tickets() {  // with the mutex
    static auto tickets = new std::unordered_map<uint64_t, Ticket>;
    return *tickets;
}

std::shared_ptr<MXUserRecLock> Share(MXUserRecLock* lock) {
    if (lock != nullptr) {
        MXUser_AddRefRecLock(lock);
    }
    return {lock, MXUser_DestroyRecLock};
}

std::optional<Ticket> FindTicket(uint64_t number) {
    std::lock_guard hold(ticketMutex);
    const auto found = Tickets().find(number);
    return found != Tickets().end() ? std::optional(found->second) : std::nullopt;
}

void AdaptorFired(void* clientData);

int AdaptorKind(AsyncTCPWatch watch) {
    return watch == AsyncTCPReadable ? VmdbPollInterface::ReadOnce : VmdbPollInterface::WriteOnce;
}

void RemoveFromAdaptor(AsyncTCPSocket* sock, AsyncTCPWatch watch) {
    const uint64_t number = std::exchange(sock->tickets[watch], 0);
    void* clientData = reinterpret_cast<void*>(number);
    if (watch == AsyncTCPSoon) {
        sock->pollParams.iPoll->RemoveTimerCallback(AdaptorFired, clientData);
    } else {
        sock->pollParams.iPoll->RemoveFdCallback(AdaptorKind(watch), AdaptorFired, clientData);
    }
    std::lock_guard hold(ticketMutex);
    Tickets().erase(number);
}

void AdaptorFired(void* clientData) {
    const auto number = reinterpret_cast<uint64_t>(clientData);
    const std::optional<Ticket> ticket = FindTicket(number);
    if (!ticket) {
        return;
    }
    RecLockScope hold(ticket->lock.get());
    if (!FindTicket(number)) {
        return;
    }
    ticket->sock->watches &= ~Bit(ticket->watch);
    RemoveFromAdaptor(ticket->sock, ticket->watch);
    Serve(ticket->sock, ticket->watch);
}

bool AddToAdaptor(AsyncTCPSocket* sock, AsyncTCPWatch watch) {
    static uint64_t lastNumber = 0;
    uint64_t number;
    {
        std::lock_guard hold(ticketMutex);
        number = ++lastNumber;
        Tickets().emplace(number, Ticket{sock, watch, Share(sock->pollParams.lock)});
    }
    sock->tickets[watch] = number;
    void* clientData = reinterpret_cast<void*>(number);
    VmdbPollInterface* poll = sock->pollParams.iPoll;
    const bool delayed = watch == AsyncTCPSoon;
    const int error =
        delayed ? poll->AddTimerCallback(AdaptorFired, clientData, DelayUs(sock))
                : poll->AddFdCallback(AdaptorKind(watch), AdaptorFired, clientData, sock->fd);
    if (error < 0) {
        Log("SOCKET failed to register callback (%s %d): error %d\n", delayed ? "delay" : "socket",
            delayed ? static_cast<int>(DelayUs(sock)) : sock->fd, error);
        RemoveFromAdaptor(sock, watch);
        return false;
    }
    return true;
}

}  // namespace

bool AsyncTCPSocketRearm(AsyncTCPSocket* sock) {
    const unsigned wanted = Wanted(sock);
    const bool adaptor = sock->pollParams.iPoll != nullptr;
    bool complete = true;
    for (AsyncTCPWatch watch : {AsyncTCPReadable, AsyncTCPWritable, AsyncTCPSoon}) {
        const unsigned bit = Bit(watch);
        if ((sock->watches & bit) == (wanted & bit)) {
            continue;
        }
        if ((wanted & bit) == 0) {
            sock->watches &= ~bit;
            (adaptor ? RemoveFromAdaptor : RemoveFromLoop)(sock, watch);
        } else if ((adaptor ? AddToAdaptor : AddToLoop)(sock, watch)) {
            sock->watches |= bit;
        } else {
            complete = false;
        }
    }
    return complete;
}

void AsyncTCPSocketRearmOrReport(AsyncTCPSocket* sock) {
    if (!AsyncTCPSocketRearm(sock) && sock->state != AsyncSocketClosed) {
        AsyncSocketHandleError(sock, ASOCKERR_POLL);
    }
}
