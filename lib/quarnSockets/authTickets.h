// Who may connect to a remote display: tickets for the first connection, and cookies for those
// after a break of the network.
//
// The embedding program asks for a ticket, the vAuth, and passes it on to the client. The client
// comes with it and a route specifier, and gets a cookie. When it comes again, all three must be
// the same. Connections hold their cookie (Grab, Drop); 120 seconds after the last one let go of
// it, cookie and ticket are invalid.
//
//     QuarnSocketContext context;
//     context.onCookieCreated = ...; context.onCookieDeleted = ...;
//     QuarnSocketInitAuthMgr(&context);
//     QuarnSocket_HandleNewAuthRequest(false, &context, &vAuth);
//         a client comes: cookie = QuarnSocketProcessAuthRequest(vAuth, route, nullptr, &context);
//                         QuarnSocketGrabCookie(cookie, &context);
//         it leaves:      QuarnSocketDropCookie(cookie, &context);
//         it comes again: QuarnSocketProcessAuthRequest(vAuth, route, &cookie, &context);
//
// Threads: every call may be made on any thread once the context is initialised. Callbacks run in
// the calling thread, or in the poll loop when a cookie expires, with none of the locks here held.
// Texts of any length and content may come from the peer. The log shows the first six characters of
// a secret at most.
//
// For the server of a remote display over virtual channels. This program doesn't link it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "lib/hashMap/hashMap.h"
#include "lib/lock/userLock.h"

inline constexpr size_t QUARN_VAUTH_LENGTH = 40;   // characters
inline constexpr size_t QUARN_COOKIE_LENGTH = 32;  // characters

// Why a cookie is deleted, as its callback hears it. Embedding programs have further numbers.
enum QuarnDeleteReason : int {
    QUARN_DELETE_DISCONNECTED = 2,  // nobody came back to a session that had waited for it
    QUARN_DELETE_EXPIRED = 10,
};
// Reasons for QuarnSocketStopKbzSession that mean the network, not the client.
enum QuarnStopReason : int {
    QUARN_STOP_NETWORK_LOST = 4,
    QUARN_STOP_NETWORK_TIMEOUT = 5,
};

// The virtual-channel session of a client.
struct QuarnClientSession {
    int32_t kbzSessionId = 0;
    bool networkContinuity = false;  // both ends agreed that it outlives its connection
    bool networkFailure = false;     // and it is doing so now
};

struct QuarnAuthTicket;
struct QuarnCookieInfo;

struct QuarnSocketContext {
    // Set by the embedding program before QuarnSocketInitAuthMgr, constant afterwards.
    void (*onCookieCreated)(const std::string& vAuth, void* clientData) = nullptr;
    void (*onCookieDeleted)(const std::string& vAuth, int reason, void* clientData) = nullptr;
    // Closes a virtual-channel session; may be null where there are none.
    void (*closeKbzSession)(int32_t kbzSessionId, int reason, void* clientData) = nullptr;
    void* clientData = nullptr;

    // The rest belongs to the calls below.
    bool initialized = false;
    std::unique_ptr<MXUserExclLock> sessionsLock;
    std::map<std::string, QuarnClientSession, std::less<>> sessions;  // by vAuth
    std::unique_ptr<MXUserExclLock> cookiesLock;
    std::unique_ptr<HashMap> cookies;             // QuarnCookieInfo* by cookie, with cookiesLock
    std::unique_ptr<MXUserExclLock> ticketsLock;  // taken after cookiesLock
    std::unique_ptr<HashMap> tickets;             // QuarnAuthTicket* by vAuth, with ticketsLock
};

// Starts and ends the service, in the thread of the poll loop. Init is false when a callback is
// missing. Uninit forgets all tickets without callbacks.
[[nodiscard]] bool QuarnSocketInitAuthMgr(QuarnSocketContext* context);
void QuarnSocketUninitAuthMgr(QuarnSocketContext* context);

// ---- Tickets ---------------------------------------------------------------------------------

// A new ticket. Refused while a client has a cookie, but for a shadow session, which joins it.
[[nodiscard]] bool QuarnSocket_HandleNewAuthRequest(bool shadow, QuarnSocketContext* context,
                                                    std::string* vAuth);
// A ticket that was made elsewhere, of 1 to 40 characters. False for other lengths, and for one
// that is known already.
[[nodiscard]] bool QuarnSocket_AddAuthTicket(const std::string& vAuth, QuarnSocketContext* context);

// A client's request: the cookie that it has from now on, or nothing when it isn't admitted.
// `requestCookie` is null for one that brings none.
[[nodiscard]] std::optional<std::string> QuarnSocketProcessAuthRequest(
    const std::string& vAuth, const std::string& routeSpecifier, const std::string* requestCookie,
    QuarnSocketContext* context);

// Of a ticket; nothing, 0 and false when there is none. Failed requests count as claims too.
std::optional<std::string> QuarnSocketGetCookieFromOrrelAuthToken(const std::string& vAuth,
                                                                  QuarnSocketContext* context);
int32_t QuarnSocketGetOrrelAuthTokenClaimCount(const std::string& vAuth,
                                               QuarnSocketContext* context);
bool QuarnSocketIsShadowSession(const std::string& vAuth, QuarnSocketContext* context);

// Forgets the ticket, its cookie and a session that waits for its client. False when there was no
// such ticket.
bool QuarnSocket_InvalidateAuth(const std::string& vAuth, QuarnSocketContext* context, int reason);

// ---- Cookies ---------------------------------------------------------------------------------

// False for an unknown cookie, and for a Drop without its Grab.
bool QuarnSocketGrabCookie(const std::string& cookie, QuarnSocketContext* context);
bool QuarnSocketDropCookie(const std::string& cookie, QuarnSocketContext* context);

// Invalidates the tickets whose cookies have expired, as a timer does every second; with `force`,
// of all cookies.
void QuarnSocketTossExpiredCookies(bool force, QuarnSocketContext* context, int reason);

// ---- Sessions --------------------------------------------------------------------------------

// Notes the session of a client whose ticket is claimed.
void QuarnSocketAddKbzSession(const std::string& vAuth, const QuarnClientSession& session,
                              QuarnSocketContext* context);
// The client is gone. After a failure of the network, a session with network continuity waits for
// it to come back. Every other one is over: it is closed (unless it is already, `close` false), its
// cookie dropped and the ticket invalidated.
void QuarnSocketStopKbzSession(QuarnSocketContext* context, int32_t kbzSessionId,
                               const std::string& vAuth, bool close, int reason);

bool QuarnSocketIsNetworkFailure(QuarnSocketContext* context, const std::string& vAuth);
bool QuarnSocketIsNegotiatedNCEnabled(QuarnSocketContext* context, const std::string& vAuth);
std::optional<int32_t> QuarnSocketGetKbzSessionIdFromVAuth(QuarnSocketContext* context,
                                                           const std::string& vAuth);

// ---- Secrets ---------------------------------------------------------------------------------

// Letters and digits from the host's random device; nothing when that fails.
std::optional<std::string> QuarnSocketGenerateRandomString(size_t length);
