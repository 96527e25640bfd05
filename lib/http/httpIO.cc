// A connection has either a receive posted on its socket, and the poll loop serves it, or a call
// that blocks (AnswerPending) has taken it over. Requests are in `pending` from their call to
// their answer, in the order in which they are sent.
#include "lib/http/httpIO.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <memory>
#include <utility>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/http/httpAnswer.h"
#include "lib/http/httpUtil.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "lib/ssl/ssl.h"
#include "lib/string/strUtil.h"

namespace {

// Limits one blocking write and the flush at a takeover, not a whole request: SendNow grants this
// time anew to each piece.
constexpr int kSendTimeoutMs = 4000;
// For a step of a call that blocks, once the server is known: the machine may be stopped meanwhile.
constexpr int kMaxWaitMs = 5000;
// What a byte of an answer that isn't complete adds to that time. A server that sends them slower
// than 2 KB/s is as good as silent.
constexpr uint64_t kNsPerByte = 500'000;
// A full piece has to leave within kSendTimeoutMs, so the peer must take at least 65536 bytes in 4
// s, about 16 KB/s, or SendNow fails.
constexpr size_t kSendPiece = 65536;
constexpr int kMaxRetries = 4;

// Atomic because calls read it before they take a connection's lock.
std::atomic<bool> ready;
// Shared by all connections, which may have different locks or none, hence atomic. The first
// request gets 1.
std::atomic<uint64_t> lastRequestId;

// A parsed URL of a request.
struct Target {
    bool isHTTPS = false;
    std::string host;  // decoded
    // Decoded too. When absent, it stays absent, and OpenSocket falls back to 443 or 80.
    std::optional<std::string> port;
    std::string thumbprint, peerName;  // empty when not given
    bool verify = false;
    HttpURI uri;
};

// Shared ownership lets a request outlive its place in `pending`: Ask still reads the result from
// it, and a send that is under way still needs its text.
struct Request {
    HttpQuestion question;
    std::string text;
    // Counts the further attempts after the first. With 1, the first Break at the head of the
    // queue lowers it to 0 and the request stays; the second finds 0 and completes it with the
    // error.
    int retriesLeft;
    HttpError result = HTTP_IO;  // also why it isn't answered, while it is pending
    uint64_t bodyLength = 0;
    // Null for a call that blocks; Complete then queues no callback, and Ask reads `result`
    // itself.
    HttpIODoneFn done = nullptr;
    void* clientData = nullptr;
};
using RequestPtr = std::shared_ptr<Request>;

// ---- URLs ---------------------------------------------------------------------------------------

bool TakeOption(const std::string& name, const std::string* value, void* data) {
    // Called by HttpUtil_ParseOptions for the options in a URL's fragment. False makes ParseTarget
    // refuse the whole URL, so a misspelt option isn't silently ignored.
    auto* const target = static_cast<Target*>(data);
    if (name == "verify") {
        if (value != nullptr) {
            Log("HTTPIO: \"%s\" does not allow the value to be set.\n", name.c_str());
        } else if (std::exchange(target->verify, true)) {
            Log("HTTPIO: \"%s\" is specified multiple times.\n", name.c_str());
        } else {
            return true;
        }
        return false;
    }
    // Both options with a value share the checks below. Refusing an empty value keeps "empty" free
    // to mean "not given", on which the test for duplicates relies.
    std::string* const option = name == "thumbprint" ? &target->thumbprint
                                : name == "peerName" ? &target->peerName
                                                     : nullptr;
    if (option == nullptr) {
        Log("HTTPIO: Unknown option \"%s\".\n", name.c_str());
    } else if (value == nullptr || value->empty()) {
        Log("HTTPIO: \"%s\" requires a value.\n", name.c_str());
    } else if (!option->empty()) {
        Log("HTTPIO: \"%s\" is specified multiple times.\n", name.c_str());
    } else {
        *option = *value;
        return true;
    }
    return false;
}

// Gives nothing for a URL that can't be used, after logging why in the cases decided here. Used
// for the URL of a connection and again for that of each request, so both sides of Reaches are
// decoded alike.
std::optional<Target> ParseTarget(const std::string& url) {
    Target target = {.uri = HttpURI_Parse(HttpUtil_NormalizeURL(url))};
    const HttpURI& uri = target.uri;
    if (!uri.scheme) {
        Log("HTTPIO: Scheme must be part of URI.\n");
        return {};
    }
    target.isHTTPS = StrUtil_EqualsNoCase(*uri.scheme, "https");
    if (!target.isHTTPS && !StrUtil_EqualsNoCase(*uri.scheme, "http")) {
        Log("HTTPIO: Only http and https are supported.\n");
        return {};
    }
    if (uri.user || uri.password) {
        Log("HTTPIO: Username and password are not supported.\n");
        return {};
    }
    target.host = uri.host.value_or("");
    target.port = uri.port;
    if (target.host.empty()) {
        Log("HTTPIO: Absolute URI must be specified.\n");
        return {};
    }
    // Decodes host and port in place, so that later comparisons and the connect see plain text.
    // `uri` keeps its own copies as they were parsed, and requests are built from those.
    if (HttpUtil_PercentDecode(&target.host) != HttpDecodeResult::Decoded ||
        (target.port && HttpUtil_PercentDecode(&*target.port) != HttpDecodeResult::Decoded) ||
        !HttpUtil_ParseOptions(uri.fragment.value_or(""), TakeOption, &target)) {
        return {};
    }
    // The options concern the TLS session, so plain http with a fragment that isn't empty is
    // refused even when TakeOption accepted what is in it.
    if (!target.isHTTPS && !uri.fragment.value_or("").empty()) {
        Log("HTTPIO: SSL verification was requested without using SSL.\n");
        return {};
    }
    return target;
}

}  // namespace

// ---- The connection -----------------------------------------------------------------------------

// Every function is called with the connection's lock held, if it has one.
struct HttpIOConnection {
    // Runs when the last reference goes. The socket and the callbacks of the poll loop must be
    // gone by then, since nothing here removes them. The caller's Entry has its own reference to
    // the lock, so the lock can still be released afterwards.
    ~HttpIOConnection() {
        SSL_FreeContext(sslContext);
        if (lock != nullptr) {
            MXUser_ReleaseRecLockRef(lock);
        }
    }

    Target target;
    HttpProxy proxy;  // its host is empty when there is none
    int numRetries = 0;
    // The longest silence that the poll loop's timer allows. Received stops the timer and Serve
    // arms it again, so an answer that keeps arriving may take longer in total.
    int timeoutMs = 0;
    // Equal to `timeoutMs` while HttpIO_Open connects, then at most kMaxWaitMs: 15000 becomes
    // 5000, while 3000 stays 3000.
    int waitMs = 0;  // the same for calls that block
    MXUserRecLock* lock = nullptr;
    std::optional<std::vector<std::string>> trustedCAs;
    // Made by the first PrepareTLS that needs it and kept for later sessions; the destructor frees
    // it.
    SSL_CTX* sslContext = nullptr;  // with `trustedCAs` alone

    // One belongs to whoever opened the connection, and HttpIO_Close drops it. Each Hold adds one
    // for its lifetime.
    int references = 1;
    // Tells Dispatch and HttpIO_Drain, which may be further up the stack, that a callback has
    // closed the connection.
    bool closed = false;
    AsyncSocket* socket = nullptr;
    // `socket` is already set meanwhile, so a test for a socket alone doesn't show that requests
    // may be sent; MaySend looks at both.
    bool connecting = false;  // the poll loop is still making it, and it takes no requests
    std::string address;      // numeric, where the last connection led
    SSLVerifyParam verify;    // of its TLS session
    // Kept here and not in a local variable because AsyncSocket_Send may still read it after
    // OpenTunnelLater has returned.
    std::string tunnelRequest;
    bool http11 = true;  // what the server spoke last
    bool timerArmed = false;
    bool reconnectScheduled = false;
    bool dispatchScheduled = false;

    // The first `sent` entries are on the socket and the rest wait, so `sent` must not exceed the
    // size. Answers carry no id here: the next one belongs to the front entry, so the order must
    // not change while requests are under way.
    std::deque<RequestPtr> pending;
    size_t sent = 0;  // of them, on this socket
    // The server has answered on this socket and kept it open. Until then one request is sent at a
    // time: a server that closes with requests unread resets the connection, and the answer that it
    // has just sent can be lost with it.
    bool keptOpen = false;
    HttpAnswer answer;
    std::deque<RequestPtr> completed;  // whose callbacks haven't run yet
    // Serves the posted receive as well as the receives that block. AnswerPending therefore
    // cancels the posted one before it reads.
    uint8_t buffer[65536];
};

namespace {

using Connection = HttpIOConnection;

// May delete the connection, so the caller must not touch it afterwards unless it has another
// reference.
void Release(Connection* c) {
    if (--c->references == 0) {
        delete c;
    }
}

// Keeps a connection while callbacks run that may close it.
class Hold {
  public:
    explicit Hold(Connection* c) : c_(c) { c->references++; }
    ~Hold() { Release(c_); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

  private:
    Connection* const c_;
};

// A call from outside: the lock is held, and outlives the connection.
class Entry {
  public:
    // The lock's pointer is copied because the connection may be deleted before this object ends.
    // The reference is taken before the lock is acquired and dropped after it is released, so the
    // lock exists throughout.
    explicit Entry(Connection* c) : lock_(c->lock) {
        if (lock_ != nullptr) {
            MXUser_AddRefRecLock(lock_);
            MXUser_AcquireRecLock(lock_);
        }
    }
    ~Entry() {
        if (lock_ != nullptr) {
            MXUser_ReleaseRecLock(lock_);
            MXUser_ReleaseRecLockRef(lock_);
        }
    }
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;

  private:
    MXUserRecLock* const lock_;
};

void Serve(Connection* c);

// One-shot callbacks of the poll loop, whose registration `scheduled` tells.
void Schedule(Connection* c, bool* scheduled, PollCallbackFn fn, int64_t delayUs) {
    // While a callback is registered, a further call changes nothing and the earlier deadline
    // stands: a second request doesn't extend the wait for the first. The callback must clear the
    // flag itself when it runs.
    if (!*scheduled) {
        // Timers are never refused.
        (void)Poll_Callback(PollMaskMain, 0, fn, c, PollRTime, delayUs, c->lock);
        *scheduled = true;
    }
}
// The arguments must match those of Schedule, since they identify the registration. Without this a
// callback could run later with a connection that has been deleted.
void Unschedule(Connection* c, bool* scheduled, PollCallbackFn fn) {
    if (*scheduled) {
        Poll_CallbackRemove(PollMaskMain, 0, fn, c, PollRTime);
        *scheduled = false;
    }
}

// ---- Answers ------------------------------------------------------------------------------------

void Complete(Connection* c, const RequestPtr& request, HttpError result) {
    // Records the result and queues the callback, but doesn't run it. It can thus be called in the
    // middle of a change to the queue; Dispatch follows once the state is consistent.
    const HttpQuestion& question = request->question;
    request->result = result;
    if (result == HTTP_ERROR_RESPONSE) {
        Log("HTTPIO: Failed to complete request ioId = %lu, offset = %lu, count = %lu : Error "
            "response from server.\n",
            question.id, question.offset, question.count);
    } else if (result != HTTP_SUCCESS) {
        Log("HTTPIO: Failed to complete request ioID = %lu, err = %u, count = %lu.\n", question.id,
            static_cast<unsigned>(result), question.count);
    }
    if (request->done != nullptr) {
        c->completed.push_back(request);
    }
}

// Runs the callbacks of what is completed. The connection may be closed then.
void Dispatch(Connection* c) {
    // A callback may call HttpIO_Close, which drops the owner's reference. Without this one the
    // loop would then test `closed` in freed memory.
    const Hold hold(c);
    while (!c->closed && !c->completed.empty()) {
        // Taken out of the queue before the callback runs, because the callback may drain or close
        // the connection or add requests. A nested Dispatch then can't run it twice.
        const RequestPtr request = std::move(c->completed.front());
        c->completed.pop_front();
        // A request that failed reports 0 bytes, even if part of the body has reached the buffer.
        request->done(request->clientData,
                      request->result == HTTP_SUCCESS ? request->question.count : 0,
                      request->result);
    }
}

void CloseSocket(Connection* c);

bool MaySend(const Connection* c) {
    // With three requests waiting on a fresh socket, the first goes out alone. Once its answer
    // leaves the socket open, `keptOpen` lets the other two go together without waiting for each
    // other.
    return !c->connecting && c->sent < c->pending.size() && (c->keptOpen || c->sent == 0);
}

// The connection is of no use any more. The oldest request pays for it with one of its retries.
void Break(Connection* c, HttpError reason) {
    // Also sets `sent` to 0, so that whatever was under way is sent again on the next socket.
    // Requests behind the front one lose no retry, although they are repeated too.
    CloseSocket(c);
    if (c->pending.empty()) {
        return;
    }
    // A copy, since pop_front would otherwise drop the reference that Complete still uses.
    const RequestPtr request = c->pending.front();
    if (request->retriesLeft-- == 0) {
        c->pending.pop_front();
        Complete(c, request, reason);
    }
}

// One block may end in the middle of an answer or hold several. Feed tells how much belongs to the
// current answer; the loop goes on with the rest for the next request, and `c->answer` keeps an
// unfinished one until more arrives.
void TakeData(Connection* c, const uint8_t* data, size_t length) {
    while (length > 0) {
        // Such data can't be assigned to a request, and what follows it couldn't either. Requests
        // that wait unsent remain in the queue and lose no retry.
        if (c->sent == 0) {  // nobody has asked
            CloseSocket(c);
            return;
        }
        const RequestPtr request = c->pending.front();
        const size_t used = c->answer.Feed(request->question, data, length);
        data += used;
        length -= used;
        const HttpAnswer& answer = c->answer;
        if (answer.GetState() == HttpAnswer::State::Corrupt) {
            Log("HTTPIO: Corrupt server response for ioId = %lu.\n", request->question.id);
            Break(c, HTTP_CORRUPT_DATA);
            return;
        }
        if (answer.GetState() != HttpAnswer::State::Complete) {
            return;
        }
        // Whatever is still needed from the answer is read before `c->answer` is reset, because
        // `answer` only refers to it.
        const bool closes = answer.ClosesConnection();
        c->http11 = answer.IsHTTP11();
        request->bodyLength = answer.BodyLength();
        // The entry and its share in `sent` must go together, or the next answer would be matched
        // against a wrong count.
        c->pending.pop_front();
        c->sent--;
        // An error response from the server is an answer too: the request completes and isn't
        // tried again.
        Complete(c, request, answer.IsSuccess() ? HTTP_SUCCESS : HTTP_ERROR_RESPONSE);
        c->answer = {};
        // Requests sent behind this one won't be answered here. CloseSocket makes them unsent
        // again, and since the server did nothing wrong, no retry is charged.
        if (closes) {
            CloseSocket(c);
            return;
        }
        c->keptOpen = true;
    }
}

// ---- The poll loop's side -----------------------------------------------------------------------

void TryAgain(Connection* c) {
    // The common end of failures in the poll loop. `connecting` has to be read before Break, which
    // clears it. Serve then plans the next attempt if a request is left, and Dispatch comes last
    // because its callbacks may close the connection and `c` may be gone.
    if (c->connecting) {
        Log("HTTPIO: Failed to reconnect!\n");
    }
    Break(c, HTTP_IO);
    Serve(c);
    Dispatch(c);
}

void TimedOut(void* data) {
    auto* const c = static_cast<Connection*>(data);
    // The timer has fired and is no longer registered. Clearing the flag first keeps CloseSocket
    // from removing it once more and lets Serve arm a new one.
    c->timerArmed = false;
    TryAgain(c);
}

// Also reached when an idle connection fails. `pending` is empty then, so the socket is merely
// closed, and the next request makes a new one.
void SocketFailed(AsyncSocketError, AsyncSocket*, void* data) {
    TryAgain(static_cast<Connection*>(data));
}

void Received(void* data, int length, AsyncSocket*, void* clientData) {
    auto* const c = static_cast<Connection*>(clientData);
    // Data has arrived, so the silence is over; Serve starts the full time again if requests are
    // still pending.
    Unschedule(c, &c->timerArmed, TimedOut);
    TakeData(c, static_cast<uint8_t*>(data), static_cast<size_t>(length));
    Serve(c);
    Dispatch(c);
}

void DispatchLater(void* data) {
    auto* const c = static_cast<Connection*>(data);
    c->dispatchScheduled = false;
    Dispatch(c);
}

// Resets what belongs to one socket and leaves the queues alone. With `sent` at 0, requests under
// way count as unsent; callers that want to charge a retry use Break instead.
void CloseSocket(Connection* c) {
    Unschedule(c, &c->timerArmed, TimedOut);
    if (c->socket != nullptr) {
        AsyncSocket_Close(std::exchange(c->socket, nullptr));
    }
    c->connecting = false;
    c->sent = 0;
    c->answer = {};
    c->keptOpen = false;
}

// ---- Connecting ---------------------------------------------------------------------------------

// Towards the server or its proxy. `address` is that of an earlier connection, or empty.
bool OpenSocket(Connection* c, const std::string& address, AsyncSocketConnectFn connected) {
    // Whatever the old socket left behind must not reach the new one: neither a half-read answer
    // nor the count of requests sent.
    CloseSocket(c);
    const bool viaProxy = !c->proxy.host.empty();
    const std::string& host = viaProxy ? c->proxy.host : c->target.host;
    const std::string portText = viaProxy
                                     ? std::to_string(c->proxy.port)
                                     : c->target.port.value_or(c->target.isHTTPS ? "443" : "80");
    uint32_t port;
    // Refuses text that isn't a number as well as numbers such as 70000, which no TCP port can
    // have.
    if (!StrUtil_ParseUint32(&port, portText) || port > 65535) {
        Log("HTTPIO: Cannot parse port number %s.\n", portText.c_str());
        return false;
    }
    const AsyncSocketPollParams poll = {.lock = c->lock};
    AsyncSocketError error;
    // A known address spares the lookup of the name. With a proxy, both the host and that address
    // are the proxy's.
    c->socket = AsyncSocket_Connect(address.empty() ? host.c_str() : address.c_str(), port,
                                    connected, c, &poll, &error);
    if (c->socket == nullptr) {
        Log("HTTPIO: Failed to connect to '%s'.\n", host.c_str());
        return false;
    }
    AsyncSocket_SetErrorFn(c->socket, SocketFailed, c);
    return true;
}

// What asks the proxy for a way to the server.
bool MakeTunnelRequest(Connection* c) {
    auto text = HttpUtil_BuildRequest(
        c->target.uri, {.method = HttpMethod::Connect, .http11 = c->http11, .viaProxy = true});
    // A request that couldn't be built becomes an empty text, which the next line reports as
    // failure.
    c->tunnelRequest = std::move(text).value_or("");
    return !c->tunnelRequest.empty();
}

// Takes what the proxy has sent. Nothing while its answer isn't complete.
std::optional<bool> IsTunnelOpen(Connection* c, int received) {
    const size_t length = static_cast<size_t>(received);
    const size_t used = c->answer.Feed({.method = HttpMethod::Connect}, c->buffer, length);
    // The proxy's head may come in several blocks. The parser keeps its state in `c->answer`, so
    // the caller just feeds the next one.
    if (c->answer.GetState() == HttpAnswer::State::Head) {
        return {};
    }
    const bool granted =
        c->answer.GetState() == HttpAnswer::State::Complete && c->answer.IsSuccess();
    // The parser has to start afresh for the server's own first answer.
    c->answer = {};
    if (!granted) {
        Log("HTTPIO: CONNECT was rejected.\n");
    } else if (used != length) {
        Log("HTTPIO: Data received before SSL negotiation started.\n");
    }
    // Bytes behind the proxy's answer came before the TLS session and can't be part of it. If 45
    // bytes arrive and the answer ends after 39, `used` is 39 and the tunnel is given up.
    return granted && used == length;
}

void PrepareTLS(Connection* c) {
    // Clears what an earlier session left, including its `problemText`. The structure is a member
    // because the handshake in the poll loop still uses it after the function that started it has
    // returned.
    c->verify = {};
    // `peerName` replaces the host in the check of the certificate, not in the connect: OpenSocket
    // still goes to `target.host`.
    c->verify.hostName = c->target.peerName.empty() ? c->target.host : c->target.peerName;
    c->verify.thumbprint = c->target.thumbprint;
    c->verify.trustedCerts = c->trustedCAs;
    if (c->trustedCAs && c->sslContext == nullptr) {
        c->sslContext = SSL_NewDefaultContext();
    }
}

void LogTLSFailure(const Connection* c) {
    Log("HTTPIO: Cannot negotiate SSL.\n");
    Log("HTTPIO:%s\n", c->verify.problemText.c_str());
}

// ---- Connecting; blocks -------------------------------------------------------------------------

bool OpenTunnel(Connection* c) {
    if (!MakeTunnelRequest(c) ||
        AsyncSocket_SendBlocking(c->socket, c->tunnelRequest.data(),
                                 static_cast<int>(c->tunnelRequest.size()), nullptr,
                                 kSendTimeoutMs) != ASOCKERR_SUCCESS) {
        return false;
    }
    // Each receive may take `waitMs`; the loop ends when IsTunnelOpen has a verdict or a receive
    // fails.
    for (;;) {
        int received = 0;
        const AsyncSocketError error = AsyncSocket_RecvPartialBlocking(
            c->socket, c->buffer, sizeof c->buffer, &received, c->waitMs);
        if (error != ASOCKERR_SUCCESS) {
            Log("HTTPIO: Failed to receive the proxy's answer : %s.\n",
                AsyncSocket_Err2String(error));
            return false;
        }
        if (const std::optional<bool> open = IsTunnelOpen(c, received)) {
            return *open;
        }
    }
}

bool NegotiateTLS(Connection* c) {
    PrepareTLS(c);
    if (AsyncSocket_ConnectSSL(c->socket, &c->verify, c->sslContext, c->waitMs)) {
        return true;
    }
    LogTLSFailure(c);
    return false;
}

bool Connect(Connection* c) {
    // The callback has nothing to do, since the wait below reports the outcome. The empty address
    // forces a lookup of the name, so a server that has moved is found again and `address` is
    // renewed for the poll loop.
    if (!OpenSocket(c, "", [](AsyncSocket*, void*) {})) {
        return false;
    }
    const AsyncSocketError error = AsyncSocket_WaitForConnection(c->socket, c->waitMs);
    if (error != ASOCKERR_SUCCESS) {
        Log("HTTPIO: Failed to wait for connection success : %s (%d).\n",
            AsyncSocket_Err2String(error), int{error});
    } else if (!c->target.isHTTPS ||
               ((c->proxy.host.empty() || OpenTunnel(c)) && NegotiateTLS(c))) {
        // An unknown address is no failure: it is left empty, and a later OpenSocket then uses the
        // name.
        if (AsyncSocket_GetRemoteIPStr(c->socket, &c->address) != ASOCKERR_SUCCESS) {
            c->address.clear();
        }
        return true;
    }
    CloseSocket(c);
    return false;
}

// ---- Both sides ---------------------------------------------------------------------------------

// Posts the receive that hands a fresh or taken-over socket to the poll loop.
void PostReceive(Connection* c) {
    // Does nothing without a socket. On failure it closes the socket, and that is how callers
    // learn of it: they test `c->socket` afterwards.
    if (c->socket != nullptr && AsyncSocket_RecvPartial(c->socket, c->buffer, sizeof c->buffer,
                                                        Received, c) != ASOCKERR_SUCCESS) {
        Log("HTTPIO: Failed to register recv callback.\n");
        CloseSocket(c);
    }
}

// ---- Connecting in the poll loop ----------------------------------------------------------------
//
// A server that has vanished must not hold up the loop, nor must the search for its address: the
// connection leads where the last one did. The timer of requests limits all steps together.

void BecomeReady(Connection* c) {
    // Must come before Serve, since MaySend refuses requests while this is set.
    c->connecting = false;
    // The time for connecting ends here. Serve starts a new period for the answer to the first
    // request.
    Unschedule(c, &c->timerArmed, TimedOut);
    PostReceive(c);
    if (c->socket == nullptr) {
        TryAgain(c);
        return;
    }
    Serve(c);
    Dispatch(c);
}

void NegotiateTLSLater(Connection* c) {
    PrepareTLS(c);
    // Captures nothing, so that it converts to a plain function pointer; the connection comes back
    // through `data`.
    const auto done = [](bool ok, AsyncSocket*, void* data) {
        auto* const self = static_cast<Connection*>(data);
        if (ok) {
            BecomeReady(self);
        } else {
            LogTLSFailure(self);
            TryAgain(self);
        }
    };
    if (AsyncSocket_StartSslConnect(c->socket, &c->verify, c->sslContext, done, c) !=
        ASOCKERR_SUCCESS) {
        TryAgain(c);
    }
}

void TunnelAnswered(void*, int length, AsyncSocket* socket, void* data) {
    auto* const c = static_cast<Connection*>(data);
    const std::optional<bool> open = IsTunnelOpen(c, length);
    // The receive is still posted, so the next block of the proxy's answer arrives here as well.
    if (!open) {
        return;
    }
    // The receive must be gone before the handshake starts, or it would compete for the server's
    // first bytes on the same socket.
    AsyncSocket_CancelRecvEx(socket, nullptr, nullptr, nullptr, true);
    if (*open) {
        NegotiateTLSLater(c);
    } else {
        TryAgain(c);
    }
}

void OpenTunnelLater(Connection* c) {
    // The parts of the condition run in order, and the first that fails goes to TryAgain, which
    // closes the socket whatever state it is in.
    if (!MakeTunnelRequest(c) ||
        AsyncSocket_Send(c->socket, c->tunnelRequest.data(),
                         static_cast<int>(c->tunnelRequest.size()), nullptr,
                         nullptr) != ASOCKERR_SUCCESS ||
        AsyncSocket_RecvPartial(c->socket, c->buffer, sizeof c->buffer, TunnelAnswered, c) !=
            ASOCKERR_SUCCESS) {
        TryAgain(c);
    }
}

// Chooses the same steps as Connect does for calls that block: nothing more for http, TLS for
// https, and a tunnel before TLS when there is a proxy.
void Connected(AsyncSocket*, void* data) {
    auto* const c = static_cast<Connection*>(data);
    if (!c->target.isHTTPS) {
        BecomeReady(c);
    } else if (c->proxy.host.empty()) {
        NegotiateTLSLater(c);
    } else {
        OpenTunnelLater(c);
    }
}

void Reconnect(void* data) {
    auto* const c = static_cast<Connection*>(data);
    c->reconnectScheduled = false;
    if (c->socket == nullptr && !c->pending.empty()) {
        // From here the Serve below sends nothing but arms the timer, which is what limits the
        // connecting. If the attempt fails at once, Break charges a retry, and Serve schedules
        // this function again while requests are left.
        c->connecting = OpenSocket(c, c->address, Connected);
        if (!c->connecting) {
            Log("HTTPIO: Failed to reconnect!\n");
            Break(c, HTTP_IO);
        }
    }
    Serve(c);
    Dispatch(c);
}

// ---- Sending ------------------------------------------------------------------------------------

bool SendLater(Connection* c) {
    while (MaySend(c)) {
        // The text lives until the socket has written it, which an early answer can precede.
        auto* const request = new RequestPtr(c->pending[c->sent]);
        const std::string& text = (*request)->text;
        const AsyncSocketError error = AsyncSocket_Send(
            c->socket, text.data(), static_cast<int>(text.size()),
            [](const void*, int, AsyncSocket*, void* sent) {
                delete static_cast<RequestPtr*>(sent);
            },
            request);
        if (error != ASOCKERR_SUCCESS) {
            // No send has begun that would give the reference back, so it is dropped here.
            delete request;
            return false;
        }
        c->sent++;
    }
    return true;
}

// Lets the poll loop do what is to be done next: connect, send, receive.
void Serve(Connection* c) {
    if (c->socket != nullptr) {
        if (SendLater(c)) {
            // An idle connection gets no timer; it may stay open without traffic for as long as
            // the server allows.
            if (!c->pending.empty()) {
                Schedule(c, &c->timerArmed, TimedOut, int64_t{c->timeoutMs} * 1000);
            }
            return;
        }
        // Leads on to the code below: the socket is closed now, and if Break has left a request, a
        // reconnect is scheduled.
        Break(c, HTTP_IO);
    }
    if (!c->pending.empty()) {
        // Runs from the loop and not at once, so that Serve doesn't call itself through Reconnect
        // while attempts keep failing.
        Schedule(c, &c->reconnectScheduled, Reconnect, 0);
    }
}

// At the end of a call whose caller expects no callbacks.
void ServeLater(Connection* c) {
    Serve(c);
    // Serve or an earlier AnswerPending may have completed requests. Their callbacks run from the
    // loop once the caller has returned.
    if (!c->completed.empty()) {
        Schedule(c, &c->dispatchScheduled, DispatchLater, 0);
    }
}

bool SendNow(Connection* c) {
    while (MaySend(c)) {
        const Request& request = *c->pending[c->sent];
        const std::string& text = request.text;
        // Each piece has its own time: a long body may take any.
        for (size_t i = 0; i < text.size(); i += kSendPiece) {
            const size_t length = std::min(kSendPiece, text.size() - i);
            if (AsyncSocket_SendBlocking(c->socket, text.data() + i, static_cast<int>(length),
                                         nullptr, kSendTimeoutMs) != ASOCKERR_SUCCESS) {
                Log("HTTPIO: Failed to send ioId = %lu in http sync mode.\n", request.question.id);
                return false;
            }
        }
        // Counted once the whole text is out. After a failure the caller breaks the connection, so
        // a text sent in part is repeated from its start.
        c->sent++;
    }
    return true;
}

// Blocks until every pending request is answered or has failed. Runs no callbacks.
void AnswerPending(Connection* c) {
    // The loop's callbacks must not act on the connection while this call drives it, nor find it
    // changed afterwards.
    Unschedule(c, &c->reconnectScheduled, Reconnect);
    Unschedule(c, &c->timerArmed, TimedOut);
    if (c->connecting) {
        // Not by Break: the attempt hasn't failed, so no request loses a retry.
        CloseSocket(c);  // and begin anew
    }
    if (c->socket != nullptr) {
        AsyncSocket_CancelRecvEx(c->socket, nullptr, nullptr, nullptr, true);
        // Texts that the poll loop handed to the socket must be written before SendNow adds more.
        // They stay counted in `sent`, so they aren't sent twice.
        const AsyncSocketError error = AsyncSocket_Flush(c->socket, kSendTimeoutMs);
        if (error != ASOCKERR_SUCCESS) {
            Log("HTTPIO: Failed to flush pending requests : %s (%d).\n",
                AsyncSocket_Err2String(error), int{error});
            Break(c, HTTP_IO);
        }
    }
    // Time for one more connection, since the old one may have been forgotten on the way.
    const uint64_t waitNs = uint64_t{1'000'000} * static_cast<uint64_t>(c->waitMs);
    uint64_t endNs = Hostinfo_MonotonicTimeNS() + 2 * waitNs;
    while (!c->pending.empty()) {
        if (Hostinfo_MonotonicTimeNS() >= endNs) {
            Log("HTTPIO: Giving up a server that is silent.\n");
            for (const RequestPtr& request : c->pending) {
                // With no retries left, each Break below removes one request, so the loop that
                // follows ends.
                request->retriesLeft = 0;
            }
            while (!c->pending.empty()) {
                Break(c, HTTP_IO);
            }
            break;
        }
        // An open socket is used as it is. Every failure in this loop goes through Break, which
        // takes a retry from the front request or removes it, so attempts can't go on for ever.
        if ((c->socket == nullptr && !Connect(c)) || !SendNow(c)) {
            Break(c, HTTP_IO);
            continue;
        }
        int received = 0;
        const AsyncSocketError error = AsyncSocket_RecvPartialBlocking(
            c->socket, c->buffer, sizeof c->buffer, &received, c->waitMs);
        if (error != ASOCKERR_SUCCESS) {
            Log("HTTPIO: Failed to sync read : %s, only %d bytes ioId = %lu\n",
                AsyncSocket_Err2String(error), received, c->pending.front()->question.id);
            Break(c, HTTP_IO);
            continue;
        }
        const size_t before = c->pending.size();
        TakeData(c, c->buffer, static_cast<size_t>(received));
        // A request that leaves the queue earns the full wait, a partial answer 0.5 ms per byte.
        const uint64_t earnedNs =
            c->pending.size() < before ? waitNs : kNsPerByte * static_cast<uint64_t>(received);
        // The end moves forward or stays, and an extension reaches at most one wait from now. With
        // a wait of 5 s and an end at 10 s, an answer completed at 2 s changes nothing, as 7 s is
        // earlier; one at 9 s moves it to 14 s. 1000 bytes of an unfinished answer at 9 s move it
        // to 10.5 s.
        endNs = std::max(endNs, std::min(endNs + earnedNs, Hostinfo_MonotonicTimeNS() + waitNs));
    }
    // Returns the socket, if one is left, to the poll loop.
    PostReceive(c);
}

// ---- Requests -----------------------------------------------------------------------------------

bool Reaches(const Connection* c, const Target& target) {
    const Target& own = c->target;
    // A proxy for plain http is told the server with each request, so one connection serves them
    // all. A tunnel leads to a single server, hence the test of both schemes.
    const bool anyServer = !c->proxy.host.empty() && !own.isHTTPS && !target.isHTTPS;
    // A port that is given doesn't match one that is absent, even if it is the scheme's default.
    const bool samePort = own.port && target.port ? StrUtil_EqualsNoCase(*own.port, *target.port)
                                                  : own.port == target.port;
    if (anyServer || (own.isHTTPS == target.isHTTPS &&
                      StrUtil_EqualsNoCase(own.host, target.host) && samePort)) {
        return true;
    }
    Log("HTTPIO: Attempt to use connection %s:%s for accessing %s:%s.\n", own.host.c_str(),
        own.port.value_or("?").c_str(), target.host.c_str(), target.port.value_or("?").c_str());
    return false;
}

// Null when the connection can't serve the URL.
RequestPtr MakeRequest(Connection* c, const std::string& url, HttpQuestion question,
                       std::optional<std::span<const uint8_t>> body = {}) {
    const auto target = ParseTarget(url);
    if (!target || !Reaches(c, *target)) {
        return nullptr;
    }
    // Built once; retries send the same text, even if the server's HTTP version turns out
    // different on a later connection.
    auto text = HttpUtil_BuildRequest(target->uri,
                                      {.method = question.method,
                                       .http11 = c->http11,
                                       .viaProxy = !c->proxy.host.empty() && !c->target.isHTTPS,
                                       .noCache = question.date != nullptr,
                                       .offset = question.offset,
                                       .count = question.count,
                                       .body = body});
    if (!text) {
        return nullptr;
    }
    question.id = ++lastRequestId;
    return std::make_shared<Request>(
        Request{.question = question, .text = std::move(*text), .retriesLeft = c->numRetries});
}

// Blocks.
HttpError Ask(Connection* c, const std::string& url, const HttpQuestion& question,
              uint64_t* bodyLength, std::optional<std::span<const uint8_t>> body = {}) {
    // Both checks come before Entry, which reads the lock from `c`. A call refused here or for its
    // URL leaves `*bodyLength` untouched.
    if (!ready) {
        return HTTP_NOT_INITIALIZED;
    }
    if (c == nullptr) {
        return HTTP_INVALID;
    }
    const Entry entry(c);
    const RequestPtr request = MakeRequest(c, url, question, body);
    if (request == nullptr) {
        return HTTP_INVALID;
    }
    if (body) {
        AnswerPending(c);  // a server that is still sending answers may not read a long body
    }
    c->pending.push_back(request);
    // Also answers requests with callbacks that were queued earlier. ServeLater schedules those
    // callbacks, so none runs inside this call.
    AnswerPending(c);
    ServeLater(c);
    // Set after a failure as well: 0 if no answer was completed, otherwise the length of the error
    // response's body.
    if (bodyLength != nullptr) {
        *bodyLength = request->bodyLength;
    }
    if (request->result != HTTP_SUCCESS) {
        Log("HTTPIO: Failed to complete SYNC request after exhausting all attempts, ioID = %lu, "
            "count = %lu\n",
            request->question.id, question.count);
    }
    return request->result;
}

// The answer's body goes to the caller's buffer.
HttpError AskForBody(Connection* c, const std::string& url, HttpMethod method, void* buffer,
                     uint64_t* count, std::optional<std::span<const uint8_t>> body = {}) {
    // `count` goes both ways: the size of the buffer on entry, the length of the answer's body on
    // return. Without a buffer or a count the size is 0.
    return Ask(c, url,
               {.method = method,
                .buffer = static_cast<uint8_t*>(buffer),
                .bufferSize = buffer == nullptr || count == nullptr ? 0 : *count},
               count, body);
}

// The connection keeps its own reference, which the destructor drops. With a null lock, Entry does
// nothing, and the caller has to keep calls apart.
void UseLock(Connection* c, MXUserRecLock* lock) {
    if (lock != nullptr) {
        MXUser_AddRefRecLock(lock);
        c->lock = lock;
    }
}

}  // namespace

// ---- Calls --------------------------------------------------------------------------------------

bool HttpIO_Init() {
    // The static variable makes AsyncSocket_Init run once, even with concurrent first calls. Its
    // outcome is final: a failure isn't tried again by later calls.
    static const bool initialized = AsyncSocket_Init() == ASOCKERR_SUCCESS;
    ready = initialized;
    return initialized;
}

HttpError HttpIO_Open(const std::string& url, int numRetries, int timeoutMs, MXUserRecLock* lock,
                      const std::optional<std::vector<std::string>>& trustedCAs,
                      HttpIOConnection** connection) {
    *connection = nullptr;
    if (!ready) {
        return HTTP_NOT_INITIALIZED;
    }
    if (numRetries < 1 || numRetries > kMaxRetries) {
        Log("HTTPIO: Invalid value of numRetries '%d'.\n", numRetries);
        return HTTP_INVALID;
    }
    auto target = ParseTarget(url);
    if (!target) {
        Log("HTTPIO: Invalid url '%s'.\n", HttpUtil_HideLogin(url).c_str());
        return HTTP_INVALID;
    }
    auto* const c = new Connection;
    // Read before the next line moves `target` away. The choice of proxy depends on the scheme.
    c->proxy = HttpUtil_GetProxy(target->isHTTPS).value_or(HttpProxy{});
    c->target = std::move(*target);
    c->numRetries = numRetries;
    c->timeoutMs = c->waitMs = timeoutMs;
    c->trustedCAs = trustedCAs;
    UseLock(c, lock);
    // Keeps the lock alive past the Release below, which deletes the connection when no attempt
    // has succeeded.
    const Entry entry(c);
    // Whoever hasn't answered in all this time won't answer to the next try either.
    const uint64_t endNs =
        Hostinfo_MonotonicTimeNS() + static_cast<uint64_t>(timeoutMs) * 1'000'000;
    // The first attempt runs in any case. With 4 tries and 15 s, a server that refuses at once is
    // asked four times, while one that stays silent for 15 s isn't asked again.
    for (int i = 0; i < numRetries && (i == 0 || Hostinfo_MonotonicTimeNS() < endNs); i++) {
        if (Connect(c)) {
            PostReceive(c);
        }
        // Covers both failures: Connect and PostReceive each leave no socket behind.
        if (c->socket != nullptr) {
            c->waitMs = std::min(timeoutMs, kMaxWaitMs);
            *connection = c;
            return HTTP_SUCCESS;
        }
    }
    Release(c);
    return HTTP_CONNECT;
}

// Copies the settings and connects nothing: the first request does that, in the poll loop with the
// copied address. `connection` must not be null, and its own lock is held while it is read. The
// new one makes its own TLS context.
HttpIOConnection* HttpIO_OpenAnother(HttpIOConnection* connection, MXUserRecLock* lock) {
    auto* const c = new Connection;
    UseLock(c, lock);
    const Entry entry(connection);
    c->target = connection->target;
    c->proxy = connection->proxy;
    c->numRetries = connection->numRetries;
    c->timeoutMs = connection->timeoutMs;
    c->waitMs = connection->waitMs;
    c->trustedCAs = connection->trustedCAs;
    c->address = connection->address;
    c->http11 = connection->http11;
    return c;
}

HttpError HttpIO_Close(HttpIOConnection* c) {
    if (c == nullptr) {
        Log("HTTPIO: Can't close a non-existent connection.\n");
        return HTTP_INVALID;
    }
    const Entry entry(c);
    // Requests that aren't answered yet are dropped and their callbacks don't run. Texts still
    // being written have their own references from SendLater.
    c->pending.clear();
    c->completed.clear();
    // The registrations hold a bare pointer to the connection, so they must go before Release.
    // CloseSocket removes the third one, the timer.
    Unschedule(c, &c->reconnectScheduled, Reconnect);
    Unschedule(c, &c->dispatchScheduled, DispatchLater);
    CloseSocket(c);
    // Needed when this call comes from a callback: a Hold keeps the object for now, and the
    // Dispatch that holds it must stop.
    c->closed = true;
    Release(c);
    return HTTP_SUCCESS;
}

bool HttpIO_Drain(HttpIOConnection* c) {
    if (!ready || c == nullptr) {
        return false;
    }
    const Entry entry(c);
    // Declared after `entry`, so it ends first: if it deletes the connection, the lock is still
    // held and referenced.
    const Hold hold(c);
    bool any = false;
    // Goes round again because callbacks may add requests. It ends when nothing is left or a
    // callback has closed the connection.
    while (!c->closed && (!c->pending.empty() || !c->completed.empty())) {
        any = true;
        if (!c->pending.empty()) {
            AnswerPending(c);
        }
        Dispatch(c);
    }
    return any;
}

HttpError HttpIO_Read(HttpIOConnection* c, const std::string& url, uint64_t offset, void* buffer,
                      uint64_t count, HttpIODoneFn done, void* clientData) {
    if (!ready) {
        return HTTP_NOT_INITIALIZED;
    }
    // The sum wraps round when the range passes the end of 64 bits: offset 2^64 - 1 with count 2
    // gives 1, which is less than the offset.
    if (c == nullptr || buffer == nullptr || count == 0 || offset + count < offset) {
        return HTTP_INVALID;
    }
    const HttpQuestion question = {.offset = offset,
                                   .count = count,
                                   .buffer = static_cast<uint8_t*>(buffer),
                                   .bufferSize = count};
    if (done == nullptr) {
        const HttpError result = Ask(c, url, question, nullptr);
        if (result != HTTP_SUCCESS) {
            Log("HTTPIO: Read failed '%s' off = %lu n = %lu\n", HttpUtil_HideLogin(url).c_str(),
                offset, count);
        }
        return result;
    }
    const Entry entry(c);
    const RequestPtr request = MakeRequest(c, url, question);
    if (request == nullptr) {
        return HTTP_INVALID;
    }
    // Must be set before ServeLater, which may already complete the request after a failed send.
    request->done = done;
    request->clientData = clientData;
    c->pending.push_back(request);
    ServeLater(c);
    // Means that the request is queued; its outcome comes through `done`. The question holds a
    // bare pointer, so the buffer must stay valid until then or until the connection is closed.
    return HTTP_SUCCESS;
}

HttpError HttpIO_GetSize(HttpIOConnection* c, const std::string& url, uint64_t* size) {
    // A HEAD request brings the size without the body; the answer is written through the pointer
    // in the question.
    const HttpError result = Ask(c, url, {.method = HttpMethod::Head, .size = size}, nullptr);
    if (result != HTTP_SUCCESS) {
        Log("HTTPIO: Failed to get file size of url '%s'\n", HttpUtil_HideLogin(url).c_str());
    }
    return result;
}

HttpError HttpIO_GetDate(HttpIOConnection* c, const std::string& url, std::string* date) {
    // The date pointer also makes MakeRequest set `noCache`.
    return Ask(c, url, {.method = HttpMethod::Head, .date = date}, nullptr);
}

HttpError HttpIO_Get(HttpIOConnection* c, const std::string& url, void* buffer, uint64_t* count) {
    return AskForBody(c, url, HttpMethod::Get, buffer, count);
}

HttpError HttpIO_Put(HttpIOConnection* c, const std::string& url, const void* body,
                     size_t bodyLength, void* buffer, uint64_t* count) {
    // A span is passed even for a length of 0, so Ask first waits for the answers to earlier
    // requests in that case too.
    return AskForBody(c, url, HttpMethod::Put, buffer, count,
                      std::span(static_cast<const uint8_t*>(body), bodyLength));
}

HttpError HttpIO_Delete(HttpIOConnection* c, const std::string& url, void* buffer,
                        uint64_t* count) {
    return AskForBody(c, url, HttpMethod::Delete, buffer, count);
}
