#include "lib/quarnSockets/authTickets.h"

#include <cstdarg>
#include <utility>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/random.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"

struct QuarnAuthTicket {
    bool shadow = false;
    bool claimed = false;
    int32_t claimCount = 0;
    std::string cookie;  // once claimed
};

struct QuarnCookieInfo {
    std::string routeSpecifier;
    uint64_t time = 0;  // seconds of the monotonic clock; of its creation, or of the latest Drop
    uint64_t refCount = 0;
};

namespace {

constexpr uint32_t kFirstEntries = 255;
constexpr int64_t kExpiryTimerUs = 1'000'000;
constexpr uint64_t kCookieLifeSeconds = 120;

uint64_t Now() { return Hostinfo_MonotonicTimeNS() / 1'000'000'000; }

void AuthLog(const char* function, const char* format, ...) __attribute__((format(printf, 2, 3)));
void AuthLog(const char* function, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    Log("[Authentication] %s: %s\n", function, text.c_str());
}

// ---- The maps --------------------------------------------------------------------------------
//
// Keys are secrets with NULs up to a fixed size, and are compared in constant time.

template <size_t length>
struct Key {
    char text[length + 1] = {};
};

template <size_t length>
std::optional<Key<length>> MakeKey(const std::string& secret) {
    Key<length> key;
    if (secret.empty() || secret.size() > length || secret.find('\0') != std::string::npos) {
        return std::nullopt;
    }
    secret.copy(key.text, length);
    return key;
}

// A map and its lock, held for a scope.
template <typename Value, size_t length>
class Entries {
  public:
    Entries(MXUserExclLock* lock, HashMap* map) : hold_(lock), map_(map) {}

    Value* Find(const std::string& secret) {
        const auto key = MakeKey<length>(secret);
        void* const found = key ? HashMap_ConstTimeGet(map_, &*key) : nullptr;
        return found != nullptr ? *static_cast<Value**>(found) : nullptr;
    }
    // False for a key that can't be, or is there already, and without memory.
    [[nodiscard]] bool Add(const std::string& secret, Value value) {
        const auto key = MakeKey<length>(secret);
        if (!key || HashMap_ConstTimeGet(map_, &*key) != nullptr) {
            return false;
        }
        auto entry = std::make_unique<Value>(std::move(value));
        Value* const data = entry.get();
        if (!HashMap_Put(map_, &*key, &data)) {
            return false;
        }
        (void)entry.release();  // the map's
        return true;
    }
    bool Remove(const std::string& secret) {
        const std::unique_ptr<Value> entry(Find(secret));
        const auto key = MakeKey<length>(secret);
        return entry != nullptr && HashMap_Remove(map_, &*key);
    }
    uint32_t Count() const { return HashMap_Count(map_); }

    template <typename Visitor>  // (const char* secret, const Value&)
    void ForEach(const Visitor& visit) {
        HashMap_Iterate(map_, [&](const void* key, void* data) {
            visit(static_cast<const char*>(key), **static_cast<Value**>(data));
        });
    }
    void Clear() {
        const auto free = [](const void*, void* data) { delete *static_cast<Value**>(data); };
        HashMap_Iterate(map_, free, true);
    }

  private:
    ExclLockScope hold_;
    HashMap* const map_;
};

class Tickets : public Entries<QuarnAuthTicket, QUARN_VAUTH_LENGTH> {
  public:
    explicit Tickets(QuarnSocketContext* context)
        : Entries(context->ticketsLock.get(), context->tickets.get()) {}
};

class Cookies : public Entries<QuarnCookieInfo, QUARN_COOKIE_LENGTH> {
  public:
    explicit Cookies(QuarnSocketContext* context)
        : Entries(context->cookiesLock.get(), context->cookies.get()) {}
};

// ---- Claims ----------------------------------------------------------------------------------

// What a request comes to, as long as nobody else changes the ticket.
struct Claim {
    std::string cookie;  // empty when refused
    bool isFirst = false;
};

Claim ClaimFirst(const std::string& vAuth, const std::string& routeSpecifier,
                 QuarnAuthTicket* ticket, Cookies* cookies) {
    const std::optional<std::string> cookie =
        routeSpecifier.empty() ? std::nullopt
                               : QuarnSocketGenerateRandomString(QUARN_COOKIE_LENGTH);
    if (routeSpecifier.empty()) {
        AuthLog("QuarnSocketCreateCookie", "Cannot create cookie with an empty routeSpecifier.");
    } else if (!cookie) {
        AuthLog("QuarnSocketCreateCookie", "Failed to generate cookie.");
    } else if (!cookies->Add(*cookie, {.routeSpecifier = routeSpecifier, .time = Now()})) {
        AuthLog("QuarnSocketCreateCookie", "Error putting cookie cookieInfo pair into map.");
    } else {
        ticket->claimed = true;
        ticket->claimCount = 1;
        ticket->cookie = *cookie;
        return {*cookie, true};
    }
    AuthLog("QuarnSocketClaimAuthTicket",
            "Unable to create ReconnectCookie for routeSpecifier:%.6s*****, vAuth:%.6s*****.",
            routeSpecifier.c_str(), vAuth.c_str());
    return {};
}

Claim ClaimAgain(const std::string& vAuth, const std::string& routeSpecifier,
                 const std::string* requestCookie, QuarnAuthTicket* ticket, Cookies* cookies) {
    static constexpr char kName[] = "QuarnSocketProcessAuthRequest";
    const std::string& cookie = ticket->cookie;
    ticket->claimCount++;
    AuthLog(kName, "vAuth:%.6s***** already claimed, cookieOut:%.6s*****.", vAuth.c_str(),
            cookie.c_str());
    if (requestCookie == nullptr) {
        AuthLog(kName,
                "vAuth:%.6s***** is a valid ticket that was already claimed, but no requestCookie "
                "found in request.",
                vAuth.c_str());
        return {};
    }
    // Finding both compares them in constant time.
    const QuarnCookieInfo* const info = cookies->Find(cookie);
    if (info != nullptr && cookies->Find(*requestCookie) != info) {
        AuthLog(kName,
                "vAuth:%.6s***** is a valid ticket that was already claimed, cookieOut:%.6s*****.",
                vAuth.c_str(), cookie.c_str());
        return {};
    }
    if (info == nullptr || info->routeSpecifier != routeSpecifier) {
        AuthLog(kName,
                "vAuth:%.6s***** is a valid ticket that was already claimed but the cookie is no "
                "longer valid.",
                vAuth.c_str());
        return {};
    }
    return {cookie, false};
}

// ---- Invalidation ----------------------------------------------------------------------------

// Forgets the session of a client. Nothing when there is none.
std::optional<QuarnClientSession> TakeSession(QuarnSocketContext* context,
                                              const std::string& vAuth) {
    ExclLockScope hold(context->sessionsLock.get());
    const auto found = context->sessions.find(vAuth);
    if (found == context->sessions.end()) {
        return std::nullopt;
    }
    const QuarnClientSession session = found->second;
    context->sessions.erase(found);
    return session;
}

std::optional<QuarnClientSession> FindSession(QuarnSocketContext* context,
                                              const std::string& vAuth) {
    ExclLockScope hold(context->sessionsLock.get());
    const auto found = context->sessions.find(vAuth);
    return found != context->sessions.end() ? std::optional(found->second) : std::nullopt;
}

void CloseSession(QuarnSocketContext* context, int32_t kbzSessionId, int reason) {
    if (context->closeKbzSession != nullptr) {
        context->closeKbzSession(kbzSessionId, reason, context->clientData);
    }
}

bool Invalidate(const std::string& vAuth, QuarnSocketContext* context, int reason) {
    static constexpr char kName[] = "QuarnSocketInvalidateAuthentication";
    if (QuarnSocketIsNetworkFailure(context, vAuth)) {
        if (const auto session = TakeSession(context, vAuth)) {
            CloseSession(context, session->kbzSessionId, reason);
        }
    }
    std::string cookie;
    bool erased;
    {
        Cookies cookies(context);
        Tickets tickets(context);
        const QuarnAuthTicket* const ticket = tickets.Find(vAuth);
        cookie = ticket != nullptr ? ticket->cookie : "";
        if (!cookie.empty()) {
            cookies.Remove(cookie);
        }
        erased = tickets.Remove(vAuth);
    }
    if (!erased) {
        AuthLog(kName, "Failed to remove vAuth:%.6s*****.", vAuth.c_str());
        return false;
    }
    AuthLog(kName, "Erased vAuth:%.6s*****.", vAuth.c_str());
    if (!cookie.empty()) {
        AuthLog("QuarnSocketRemoveCookie",
                "Removing reconnectCookie:%.6s***** from CookieInfo map succeeded, "
                "vAuth:%.6s*****. Triggering callback for cookie on expired event.",
                cookie.c_str(), vAuth.c_str());
        context->onCookieDeleted(vAuth, reason, context->clientData);
    }
    return true;
}

void ExpiryFired(void* context) {
    QuarnSocketTossExpiredCookies(false, static_cast<QuarnSocketContext*>(context),
                                  QUARN_DELETE_EXPIRED);
}

}  // namespace

// ---- The service -----------------------------------------------------------------------------

bool QuarnSocketInitAuthMgr(QuarnSocketContext* context) {
    if (context->initialized) {
        AuthLog(__func__, "Authentication module is already initialized.");
        return true;
    }
    if (context->onCookieCreated == nullptr || context->onCookieDeleted == nullptr) {
        AuthLog(__func__, "Application should provide cookie creation and deletion callbacks");
        return false;
    }
    context->tickets =
        HashMap_AllocMap(kFirstEntries, QUARN_VAUTH_LENGTH + 1, sizeof(QuarnAuthTicket*));
    context->cookies =
        HashMap_AllocMap(kFirstEntries, QUARN_COOKIE_LENGTH + 1, sizeof(QuarnCookieInfo*));
    if (context->tickets == nullptr || context->cookies == nullptr) {
        AuthLog(__func__, "Error initializing authentication module.");
        context->tickets.reset();
        context->cookies.reset();
        return false;
    }
    context->sessionsLock.reset(MXUser_CreateExclLock("quarnSessionsLock", kLeafRank - 2));
    context->cookiesLock.reset(MXUser_CreateExclLock("cookieInfoMapLock", kLeafRank - 1));
    context->ticketsLock.reset(MXUser_CreateExclLock("authTicketsMapLock", kLeafRank));
    context->initialized = true;
    Poll_CallbackRTime(ExpiryFired, context, kExpiryTimerUs, true, nullptr);
    AuthLog(__func__, "Authentication module initialized.");
    return true;
}

void QuarnSocketUninitAuthMgr(QuarnSocketContext* context) {
    if (!std::exchange(context->initialized, false)) {
        AuthLog(__func__, "Authentication module not initialized.");
        return;
    }
    Poll_CallbackRemoveRTime(ExpiryFired, context, true);
    Tickets(context).Clear();
    Cookies(context).Clear();
    context->sessions.clear();
    context->tickets.reset();
    context->cookies.reset();
    context->sessionsLock.reset();
    context->cookiesLock.reset();
    context->ticketsLock.reset();
    AuthLog(__func__, "Authentication module has been released.");
}

std::optional<std::string> QuarnSocketGenerateRandomString(size_t length) {
    std::string bytes(length + 1, '\0');
    if (!Random_Crypto(bytes.size(), bytes.data())) {
        AuthLog(__func__, "Failed to generate the random string.");
        return std::nullopt;
    }
    std::string text = Base64_EasyEncode(bytes.data(), bytes.size());
    text.resize(length);
    for (size_t i = 0; i < length; i++) {
        if (text[i] == '+' || text[i] == '/') {
            text[i] = static_cast<char>('a' + i % 26);
        }
    }
    return text;
}

// ---- Tickets ---------------------------------------------------------------------------------

bool QuarnSocket_HandleNewAuthRequest(bool shadow, QuarnSocketContext* context,
                                      std::string* vAuth) {
    vAuth->clear();
    if (shadow) {
        AuthLog(__func__, "For shadow session, skip checking empty CookieInfoMap");
    } else {
        const uint32_t count = Cookies(context).Count();
        AuthLog("QuarnSocketGetCookieCount", "Cookie count is %d", static_cast<int>(count));
        if (count != 0) {
            AuthLog(__func__, "The cookie map isn't empty, denying new ticket request");
            return false;
        }
    }
    const std::optional<std::string> token = QuarnSocketGenerateRandomString(QUARN_VAUTH_LENGTH);
    if (!token) {
        AuthLog(__func__, "Failed to generate vAuth.");
        return false;
    }
    if (!Tickets(context).Add(*token, {.shadow = shadow})) {
        AuthLog(__func__, "Error adding vauth ticket pair into hashmap");
        return false;
    }
    *vAuth = *token;
    AuthLog(__func__, "Successfully generated vAuth:%.6s*****.", vAuth->c_str());
    return true;
}

bool QuarnSocket_AddAuthTicket(const std::string& vAuth, QuarnSocketContext* context) {
    if (!Tickets(context).Add(vAuth, {})) {
        AuthLog(__func__, "Error adding vauth ticket pair into hashmap");
        return false;
    }
    return true;
}

std::optional<std::string> QuarnSocketProcessAuthRequest(const std::string& vAuth,
                                                         const std::string& routeSpecifier,
                                                         const std::string* requestCookie,
                                                         QuarnSocketContext* context) {
    AuthLog(__func__, "vAuth:%.6s***** routeSpecifier:%.6s*****.", vAuth.c_str(),
            routeSpecifier.c_str());
    if (requestCookie != nullptr) {
        AuthLog(__func__, "RequestCookie:%.6s*****.", requestCookie->c_str());
    } else {
        AuthLog(__func__, "No cookie found in Authentication request.");
    }
    Claim claim;
    {
        Cookies cookies(context);
        Tickets tickets(context);
        QuarnAuthTicket* const ticket = tickets.Find(vAuth);
        if (ticket == nullptr) {
            AuthLog(__func__, "vAuth:%.6s***** is not a valid ticket.", vAuth.c_str());
        } else if (ticket->claimed) {
            claim = ClaimAgain(vAuth, routeSpecifier, requestCookie, ticket, &cookies);
        } else {
            claim = ClaimFirst(vAuth, routeSpecifier, ticket, &cookies);
        }
    }
    if (claim.cookie.empty()) {
        AuthLog(
            __func__,
            "Error processing authentication request for vAuth:%.6s*****. Returning empty cookie.",
            vAuth.c_str());
        return std::nullopt;
    }
    if (claim.isFirst) {
        AuthLog("QuarnSocketClaimAuthTicket",
                "New reconnectCookie:%.6s***** created and added for vAuth:%.6s*****. Triggering "
                "callback for cookie on first use event.",
                claim.cookie.c_str(), vAuth.c_str());
        context->onCookieCreated(vAuth, context->clientData);
    }
    AuthLog(__func__,
            "Completed processing authentication request for vAuth:%.6s***** returning "
            "cookie:%.6s*****.",
            vAuth.c_str(), claim.cookie.c_str());
    return claim.cookie;
}

std::optional<std::string> QuarnSocketGetCookieFromOrrelAuthToken(const std::string& vAuth,
                                                                  QuarnSocketContext* context) {
    Tickets tickets(context);
    const QuarnAuthTicket* const ticket = tickets.Find(vAuth);
    return ticket != nullptr && ticket->claimed ? std::optional(ticket->cookie) : std::nullopt;
}

int32_t QuarnSocketGetOrrelAuthTokenClaimCount(const std::string& vAuth,
                                               QuarnSocketContext* context) {
    Tickets tickets(context);
    const QuarnAuthTicket* const ticket = tickets.Find(vAuth);
    return ticket != nullptr ? ticket->claimCount : 0;
}

bool QuarnSocketIsShadowSession(const std::string& vAuth, QuarnSocketContext* context) {
    Tickets tickets(context);
    const QuarnAuthTicket* const ticket = tickets.Find(vAuth);
    return ticket != nullptr && ticket->shadow;
}

bool QuarnSocket_InvalidateAuth(const std::string& vAuth, QuarnSocketContext* context, int reason) {
    AuthLog(__func__, "Invalidate authentication for vAuth:%.6s*****.", vAuth.c_str());
    return Invalidate(vAuth, context, reason);
}

// ---- Cookies ---------------------------------------------------------------------------------

bool QuarnSocketGrabCookie(const std::string& cookie, QuarnSocketContext* context) {
    Cookies cookies(context);
    QuarnCookieInfo* const info = cookies.Find(cookie);
    if (info == nullptr) {
        AuthLog(__func__, "Failed to grab cookie, no such cookie in the map.");
        return false;
    }
    info->refCount++;
    AuthLog(__func__, "Cookie:%.6s***** grabbed. Ref Count = %lu.", cookie.c_str(), info->refCount);
    return true;
}

bool QuarnSocketDropCookie(const std::string& cookie, QuarnSocketContext* context) {
    Cookies cookies(context);
    QuarnCookieInfo* const info = cookies.Find(cookie);
    if (info == nullptr) {
        AuthLog(__func__, "Failed to drop cookie:%.6s*****. No such cookie found in map.",
                cookie.c_str());
        return false;
    }
    if (info->refCount == 0) {
        AuthLog(__func__, "Dropping cookie with no refcount!");
        return false;
    }
    info->refCount--;
    info->time = Now();
    AuthLog(__func__, "Cookie:%.6s***** dropped. Ref Count = %lu.", cookie.c_str(), info->refCount);
    return true;
}

void QuarnSocketTossExpiredCookies(bool force, QuarnSocketContext* context, int reason) {
    if (force) {
        AuthLog(__func__, "Force expiring cookies.");
    }
    std::vector<std::string> expired;  // vAuths
    {
        Cookies cookies(context);
        Tickets tickets(context);
        const uint64_t now = Now();  // not before a time that a Drop has just noted
        tickets.ForEach([&](const char* vAuth, const QuarnAuthTicket& ticket) {
            const QuarnCookieInfo* const info = cookies.Find(ticket.cookie);
            if (info == nullptr) {
                return;
            }
            const bool isOld = info->refCount == 0 && now - info->time > kCookieLifeSeconds;
            if (isOld && !force) {
                AuthLog(__func__, "Timer expired for cookie:%.6s*****.", ticket.cookie.c_str());
            }
            if (isOld || force) {
                AuthLog(__func__, "Mark session with vAuth:%.6s*****for invalidation.", vAuth);
                expired.emplace_back(vAuth);
            }
        });
    }
    for (const std::string& vAuth : expired) {
        const std::optional<QuarnClientSession> session = FindSession(context, vAuth);
        if (session && session->networkContinuity) {
            QuarnSocketStopKbzSession(context, session->kbzSessionId, vAuth, true,
                                      QUARN_DELETE_DISCONNECTED);
        } else {
            Invalidate(vAuth, context, reason);
        }
    }
}

// ---- Sessions --------------------------------------------------------------------------------

void QuarnSocketAddKbzSession(const std::string& vAuth, const QuarnClientSession& session,
                              QuarnSocketContext* context) {
    ExclLockScope hold(context->sessionsLock.get());
    context->sessions.insert_or_assign(vAuth, session);
}

void QuarnSocketStopKbzSession(QuarnSocketContext* context, int32_t kbzSessionId,
                               const std::string& vAuth, bool close, int reason) {
    {
        ExclLockScope hold(context->sessionsLock.get());
        const auto found = context->sessions.find(vAuth);
        if (found == context->sessions.end() || found->second.kbzSessionId != kbzSessionId) {
            return;  // a later session of the client, or none
        }
        if (reason == QUARN_STOP_NETWORK_LOST || reason == QUARN_STOP_NETWORK_TIMEOUT) {
            found->second.networkFailure = true;
            if (found->second.networkContinuity) {
                return;
            }
        }
        context->sessions.erase(found);
    }
    if (close) {
        CloseSession(context, kbzSessionId, reason);
    }
    if (const auto cookie = QuarnSocketGetCookieFromOrrelAuthToken(vAuth, context)) {
        QuarnSocketDropCookie(*cookie, context);
    }
    Invalidate(vAuth, context, reason);
}

bool QuarnSocketIsNetworkFailure(QuarnSocketContext* context, const std::string& vAuth) {
    const std::optional<QuarnClientSession> session = FindSession(context, vAuth);
    return session && session->networkFailure;
}

bool QuarnSocketIsNegotiatedNCEnabled(QuarnSocketContext* context, const std::string& vAuth) {
    const std::optional<QuarnClientSession> session = FindSession(context, vAuth);
    return session && session->networkContinuity;
}

std::optional<int32_t> QuarnSocketGetKbzSessionIdFromVAuth(QuarnSocketContext* context,
                                                           const std::string& vAuth) {
    const std::optional<QuarnClientSession> session = FindSession(context, vAuth);
    return session ? std::optional(session->kbzSessionId) : std::nullopt;
}
