/*
 * Drives the ticket, cookie and session calls through one fixture whose callbacks write down what
 * they are told, so that a test can compare the whole history at its end. Time isn't slept
 * through: Wait moves the skipped clock and turns the poll loop, where expiry takes place. The
 * tests go from admitting a client, through refusal of tickets, expiry and sessions that wait, to
 * what the log may show.
 */
#include "lib/quarnSockets/authTickets.h"

#include <algorithm>
#include <vector>

#include "gtest/gtest.h"
#include "lib/file/skippedSleep.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/pollDefault/pollDefault.h"

namespace {

class QuarnAuthTest : public testing::Test {
  protected:
    struct Deleted {
        std::string vAuth;
        int reason;
        // Lets EXPECT_EQ compare whole vectors, so a test checks number, order and reasons of the
        // deletions at once.
        bool operator==(const Deleted&) const = default;
    };

    // The poll loop has to exist before the service starts and until it has ended, because cookies
    // expire in it. TearDown therefore goes the opposite way.
    void SetUp() override {
        PollDefault_Init();
        // The callbacks are plain function pointers, so the lambdas can't capture; the fixture
        // reaches them through clientData.
        context_.onCookieCreated = [](const std::string& vAuth, void* test) {
            static_cast<QuarnAuthTest*>(test)->created_.push_back(vAuth);
        };
        context_.onCookieDeleted = [](const std::string& vAuth, int reason, void* test) {
            static_cast<QuarnAuthTest*>(test)->deleted_.push_back({vAuth, reason});
        };
        context_.closeKbzSession = [](int32_t id, int, void* test) {
            static_cast<QuarnAuthTest*>(test)->closed_.push_back(id);
        };
        context_.clientData = this;
        ASSERT_TRUE(QuarnSocketInitAuthMgr(&context_));
    }
    void TearDown() override {
        QuarnSocketUninitAuthMgr(&context_);
        Poll_Exit();
    }

    std::string NewTicket(bool shadow = false) {
        std::string vAuth;
        EXPECT_TRUE(QuarnSocket_HandleNewAuthRequest(shadow, &context_, &vAuth));
        return vAuth;
    }
    std::optional<std::string> Request(const std::string& vAuth, const std::string& route,
                                       const std::optional<std::string>& cookie = {}) {
        // An empty optional becomes a null pointer, the sign of a client that brings no cookie,
        // which differs from bringing an empty one.
        return QuarnSocketProcessAuthRequest(vAuth, route, cookie ? &*cookie : nullptr, &context_);
    }
    static void Wait(int seconds) {
        // The cast comes before the multiplication because 1000 seconds are 10^12 ns, too many for
        // an int. The clock jumps in one step, and the loop then turns with a timeout of 0,
        // without real waiting.
        skippedNs += static_cast<uint64_t>(seconds) * 1'000'000'000;
        for (int i = 0; i < 3; i++) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    }

    QuarnSocketContext context_;
    std::vector<std::string> created_;
    std::vector<Deleted> deleted_;
    std::vector<int32_t> closed_;
};

TEST_F(QuarnAuthTest, AdmitsAClientAgainOnlyWithAllThree) {
    const std::string vAuth = NewTicket();
    EXPECT_EQ(QUARN_VAUTH_LENGTH, vAuth.size());
    EXPECT_TRUE(std::ranges::all_of(vAuth, [](unsigned char c) { return isalnum(c); }));
    // An empty route is refused without using up the ticket: the next request still counts as the
    // first and gets the cookie.
    EXPECT_FALSE(Request(vAuth, ""));  // stays unclaimed
    EXPECT_TRUE(created_.empty());
    const std::optional<std::string> cookie = Request(vAuth, "route");
    ASSERT_TRUE(cookie);
    EXPECT_EQ(QUARN_COOKIE_LENGTH, cookie->size());
    EXPECT_EQ(std::vector{vAuth}, created_);
    EXPECT_EQ(cookie, QuarnSocketGetCookieFromOrrelAuthToken(vAuth, &context_));

    // A second client with a cookie of its own.
    const std::string shadow = NewTicket(true);
    EXPECT_TRUE(QuarnSocketIsShadowSession(shadow, &context_));
    const std::optional<std::string> other = Request(shadow, "route");
    ASSERT_TRUE(other);

    struct Case {
        const char* name;
        std::string vAuth, route;
        std::optional<std::string> cookie;
        bool admitted;
    };
    // The longer cookie and the one with a NUL match the right one in all of its 32 characters, so
    // they catch a comparison that stops at the shorter length or at a NUL.
    const Case kCases[] = {
        {"all three", vAuth, "route", cookie, true},
        {"another route", vAuth, "elsewhere", cookie, false},
        {"no cookie", vAuth, "route", {}, false},
        {"another client's cookie", vAuth, "route", other, false},
        {"an unknown cookie", vAuth, "route", std::string(32, 'x'), false},
        {"a longer cookie", vAuth, "route", *cookie + "x", false},
        {"a cookie with a NUL", vAuth, "route", *cookie + std::string(1, '\0'), false},
        {"a longer ticket", vAuth + "x", "route", cookie, false},
        {"no ticket", "", "route", cookie, false},
    };
    for (const Case& c : kCases) {
        EXPECT_EQ(c.admitted, Request(c.vAuth, c.route, c.cookie).has_value()) << c.name;
    }
    // One claim by the first request and seven by the rows that name this ticket, admitted or not.
    // The last two rows name other tickets, and the request with the empty route didn't count. A
    // refusal doesn't remove the ticket either, or this would be 0.
    EXPECT_EQ(1 + 7, QuarnSocketGetOrrelAuthTokenClaimCount(vAuth, &context_));
}

TEST_F(QuarnAuthTest, GivesNoTicketWhileAClientHasACookie) {
    const std::string vAuth = NewTicket();
    ASSERT_TRUE(Request(vAuth, "route"));
    std::string second;
    EXPECT_FALSE(QuarnSocket_HandleNewAuthRequest(false, &context_, &second));
    EXPECT_TRUE(QuarnSocket_HandleNewAuthRequest(true, &context_, &second));
    EXPECT_TRUE(QuarnSocket_InvalidateAuth(vAuth, &context_, 7));
    // The second call finds nothing and must not run the callback again: deleted_ holds a single
    // entry.
    EXPECT_FALSE(QuarnSocket_InvalidateAuth(vAuth, &context_, 7));
    EXPECT_EQ((std::vector<Deleted>{{vAuth, 7}}), deleted_);
    // The shadow ticket from above still exists, but no client claimed it, so it has no cookie
    // that could stand in the way.
    EXPECT_TRUE(QuarnSocket_HandleNewAuthRequest(false, &context_, &second));
    // Refused as already known; the next one has 41 characters, one above the limit. The last
    // shows that a ticket from outside may be shorter and contain a space.
    EXPECT_FALSE(QuarnSocket_AddAuthTicket(second, &context_));
    EXPECT_FALSE(QuarnSocket_AddAuthTicket(std::string(41, 'x'), &context_));
    EXPECT_TRUE(QuarnSocket_AddAuthTicket("from elsewhere", &context_));
}

TEST_F(QuarnAuthTest, ForgetsClientsThatStayAway) {
    const std::string vAuth = NewTicket();
    const std::string cookie = Request(vAuth, "route").value();
    EXPECT_FALSE(QuarnSocketDropCookie(cookie, &context_));
    ASSERT_TRUE(QuarnSocketGrabCookie(cookie, &context_));
    // Far beyond the 120 seconds, yet the cookie lives on because it is held. The time counts from
    // the Drop below.
    Wait(1000);
    ASSERT_TRUE(QuarnSocketDropCookie(cookie, &context_));
    // One second short of the limit; three more make 122, which leaves room for a timer that looks
    // once a second.
    Wait(119);
    EXPECT_TRUE(deleted_.empty());
    Wait(3);
    EXPECT_EQ((std::vector<Deleted>{{vAuth, QUARN_DELETE_EXPIRED}}), deleted_);
    EXPECT_FALSE(QuarnSocketGrabCookie(cookie, &context_));
    EXPECT_FALSE(Request(vAuth, "route", cookie));

    // More at once than any fixed list would hold.
    deleted_.clear();
    // Shadow tickets again, since each of these clients keeps its cookie while the next one asks.
    for (int i = 0; i < 600; i++) {
        ASSERT_TRUE(Request(NewTicket(true), "route"));
    }
    QuarnSocketTossExpiredCookies(true, &context_, 3);
    EXPECT_EQ(600u, deleted_.size());
    EXPECT_EQ(3, deleted_.back().reason);
    // The check is inside NewTicket: a plain ticket is granted only if none of the 600 cookies is
    // left.
    NewTicket();
}

TEST_F(QuarnAuthTest, KeepsASessionThatWaitsForItsClient) {
    const std::string vAuth = NewTicket();
    const std::string cookie = Request(vAuth, "route").value();
    ASSERT_TRUE(QuarnSocketGrabCookie(cookie, &context_));
    QuarnSocketAddKbzSession(vAuth, {.kbzSessionId = 5, .networkContinuity = true}, &context_);
    EXPECT_EQ(5, QuarnSocketGetKbzSessionIdFromVAuth(&context_, vAuth));

    // Even with `close` true nothing is closed, since the session has continuity and the reason is
    // the network.
    QuarnSocketStopKbzSession(&context_, 5, vAuth, true, QUARN_STOP_NETWORK_LOST);
    EXPECT_TRUE(QuarnSocketIsNetworkFailure(&context_, vAuth));
    EXPECT_TRUE(closed_.empty());
    EXPECT_EQ(cookie, Request(vAuth, "route", cookie));  // it may come back
    // Succeeds because the stop left the Grab in place; only from here does the cookie's time run.
    ASSERT_TRUE(QuarnSocketDropCookie(cookie, &context_));
    Wait(122);
    EXPECT_EQ(std::vector<int32_t>{5}, closed_);
    // The reason is DISCONNECTED, not EXPIRED as for a cookie without a session, because a session
    // was waiting.
    EXPECT_EQ((std::vector<Deleted>{{vAuth, QUARN_DELETE_DISCONNECTED}}), deleted_);
    EXPECT_FALSE(Request(vAuth, "route", cookie));

    // Without continuity it is over at once.
    const std::string next = NewTicket();
    ASSERT_TRUE(Request(next, "route"));
    // networkContinuity stays false by default, so the same reason as above now ends the session
    // at once. closed_ and deleted_ still hold the first client's entries.
    QuarnSocketAddKbzSession(next, {.kbzSessionId = 6}, &context_);
    QuarnSocketStopKbzSession(&context_, 6, next, true, QUARN_STOP_NETWORK_LOST);
    EXPECT_EQ((std::vector<int32_t>{5, 6}), closed_);
    EXPECT_FALSE(QuarnSocketGetKbzSessionIdFromVAuth(&context_, next));
    EXPECT_EQ(2u, deleted_.size());
}

TEST_F(QuarnAuthTest, LogsNoSecretWhole) {
    // Static, so that the lambda can use it without a capture.
    static std::string log;
    Log_StartCustomOutput([](int, const char* line) { log += line; }, LOG_LEVEL_DEBUG);
    const std::string vAuth = NewTicket();
    const std::string cookie = Request(vAuth, "a secret route").value();
    (void)Request(vAuth, "a secret route", cookie);
    (void)Request(vAuth, "a secret route", std::string("another secret"));
    QuarnSocketTossExpiredCookies(true, &context_, 0);
    Log_Shutdown();
    // Proves that the ticket was logged at all; otherwise the searches below would pass on an
    // empty log.
    EXPECT_NE(std::string::npos, log.find("vAuth:" + vAuth.substr(0, 6) + "*****"));
    // Seven characters each, one more than the log may show, so a longer piece of a secret from
    // its start is found.
    for (const std::string& secret : {vAuth.substr(0, 7), cookie.substr(0, 7),
                                      std::string("a secre"), std::string("another")}) {
        EXPECT_EQ(std::string::npos, log.find(secret)) << log;
    }
}

}  // namespace
