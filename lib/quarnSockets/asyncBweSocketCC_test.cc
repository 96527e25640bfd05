// Rate and window from made-up packets and times: a simulated line, and the rules one by one.
#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "lib/quarnSockets/asyncBweSocketInt.h"

namespace {

// Calls the estimation with packets and times that are computed here, without a transport or a
// real clock. Some tests call one function and check the fields it leaves. The others let a
// Simulation run for some seconds, which plays the line, the peer and the socket's own loop: it
// acknowledges, answers probes, refills pacing credit and sends while the window has room. What
// `cc` holds afterwards is compared with the line's true rate and delay.
constexpr double kStart = 1000;
// The same as the default `packetSize`, so each simulated packet costs exactly one pacing credit.
constexpr double kSize = 1210;

std::unique_ptr<AsyncBweSocket> NewSocket() {
    auto sock = std::make_unique<AsyncBweSocket>();
    sock->estimating = true;
    sock->pacing.cap = sock->pacing.credit = kBweBurstBytes / kSize;
    BweCCInit(sock.get(), kStart);
    return sock;
}

TEST(BweWindowedFilterTest, KeepsTheBestOfItsWindow) {
    struct Step {
        double time, value, least;
    };
    // The 4 comes at time 4: at 13.9 it is 9.9 seconds old and still counts, at 14.1 it is 10.1
    // and doesn't.
    constexpr Step kSteps[] = {
        {0, 5, 5},    {1, 7, 5},    {3, 6, 5},    {4, 4, 4},
        {8, 9, 4},    {13.9, 8, 4}, {14.1, 9, 8},  // 4 is too old; 8 was the best since
        {40, 20, 20},                              // all are
    };
    BweWindowedFilter least(BweWindowedFilter::Keep::Least, 10);
    BweWindowedFilter largest(BweWindowedFilter::Keep::Largest, 10);
    least.Reset(100, 0);
    largest.Reset(-100, 0);
    for (const Step& step : kSteps) {
        least.Update(step.value, step.time);
        largest.Update(-step.value, step.time);
        EXPECT_EQ(step.least, least.Value()) << "at " << step.time;
        EXPECT_EQ(-step.least, largest.Value()) << "at " << step.time;
    }
}

TEST(BweCCTest, TimesOutByWhatRoundTripsVary) {
    const auto sock = NewSocket();
    // The first round trip is taken as it is, and a quarter of it as variance: 3 / 4 = 0.75.
    BweRtoUpdate(sock.get(), 3);
    EXPECT_DOUBLE_EQ(3, sock->rto.rtt);
    EXPECT_DOUBLE_EQ(0.75, sock->rto.variance);
    EXPECT_DOUBLE_EQ(5, sock->rto.timeout);  // and no longer
    sock->cc.window = 4;
    BweRtoUpdate(sock.get(), 2);
    EXPECT_DOUBLE_EQ(2.9, sock->rto.rtt);
    EXPECT_DOUBLE_EQ(0.95 * 0.75 + 0.05 * 1, sock->rto.variance);
    // A larger window makes each round trip count less: the step was 0.1 of the difference with
    // window 4, and is 0.025 with 40.
    sock->cc.window = 40;
    BweRtoUpdate(sock.get(), 1.9);
    EXPECT_DOUBLE_EQ(2.9 - 0.025 * 1, sock->rto.rtt);
}

// A line with a rate, a delay and an endless queue, and a sender that fills window and pacing.
class Simulation {
  public:
    Simulation(double rate, double delay) : rate(rate), delay_(delay) {}

    void Run(double seconds) {
        for (const double end = now + seconds; now < end; now += 0.0005) {
            uint32_t acked = 0;
            // A packet's acknowledgement is back half a delay after its arrival. nextAcks_ doesn't
            // change in this loop, so when a pause is over, all that are due go to BwePacketAcked
            // as one count.
            while (now >= nextAcks_ && !onLine_.empty() &&
                   onLine_.front().arrival + delay_ / 2 <= now) {
                delivered += onLine_.front().size;
                onLine_.pop_front();
                acked++;
            }
            if (acked > 0) {
                BwePacketAcked(sock.get(), acked, now);
                nextAcks_ = now + ackPause * std::generate_canonical<double, 32>(random_);
            }
            if (sock->probeSendTime != 0 && now >= sock->probeSendTime + delay_ + queue_) {
                const double rtt = now - std::exchange(sock->probeSendTime, 0);
                BweMinRttUpdate(sock.get(), 0, BweRttSource::Probe, rtt, now);
            }
            if (std::exchange(sock->owed.probes, 0) > 0) {
                sock->probeSendTime = now;
            }
            BwePacing& pacing = sock->pacing;
            pacing.credit = std::min(pacing.credit + pacing.rate * 0.0005, pacing.cap);
            offered += offer * 0.0005;
            while (offered >= kSize && pacing.credit >= 1 && BweSendAllowance(sock.get()) > 0) {
                offered -= kSize;
                // An idle line starts on the packet now, a busy one when it is done with those
                // before. At 1.25e6 bytes/s a packet takes 1210 / 1.25e6 = 0.97 ms.
                free_ = std::max(free_, now) + kSize / rate;
                queue_ = free_ - now;
                onLine_.push_back({free_ + delay_ / 2, kSize});
                BwePacketSent(sock.get(), static_cast<uint32_t>(kSize), now);
            }
            offered = std::min(offered, 100 * kSize);
            // Less than a packet is left although the window has room: the owner is what limits
            // the rate, and samples from packets sent next must say so.
            if (offered < kSize && BweSendAllowance(sock.get()) > 0) {
                BweSetLimited(sock.get(), BweLimitApplication);
            }
            longestQueue = std::max(longestQueue, queue_);
        }
    }

    double rate;
    double ackPause = 0;  // seconds for which the peer may hold acknowledgements back
    double offer = 1e9;   // bytes per second that the owner sends
    double offered = 0;
    double now = kStart;
    double delivered = 0;
    double longestQueue = 0;  // seconds
    const std::unique_ptr<AsyncBweSocket> sock = NewSocket();

  private:
    struct Packet {
        double arrival;
        double size;
    };
    double delay_;
    double free_ = 0;  // when the line is
    double queue_ = 0;
    double nextAcks_ = 0;
    // Default seed: the pauses are the same in every run.
    std::mt19937 random_;
    std::deque<Packet> onLine_;
};

TEST(BweCCTest, FindsRateAndRoundTripOfALine) {
    struct Case {
        double rate, delay;
    };
    constexpr Case kCases[] = {
        {1.25e5, 0.02}, {1.25e6, 0.02}, {1.25e6, 0.2}, {1.25e7, 0.005}, {1.25e7, 0.1}};
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.rate << " bytes/s, " << c.delay << " s");
        Simulation line(c.rate, c.delay);
        line.ackPause = std::min(0.02, c.delay);
        line.Run(15);
        // Startup may build up a queue, so both are counted anew after 15 seconds.
        line.delivered = line.longestQueue = 0;
        line.Run(15);
        EXPECT_EQ(BweMode::ProbeBw, line.sock->cc.mode);
        EXPECT_NEAR(c.rate, line.sock->cc.bandwidth, 0.15 * c.rate);
        // A packet's round trip includes its own time on the line: at 1.25e5 bytes/s, 0.02 +
        // 0.00968 s.
        EXPECT_NEAR(c.delay + kSize / c.rate, line.sock->cc.minRtt, 0.002);
        EXPECT_GT(line.delivered, 0.8 * 15 * c.rate);
        EXPECT_LT(line.longestQueue, 0.15);
    }
}

TEST(BweCCTest, FollowsALineThatChanges) {
    Simulation line(1.25e6, 0.05);
    line.Run(12);
    for (const double rate : {2.5e5, 5e6}) {
        line.rate = rate;
        line.Run(12);
        EXPECT_NEAR(rate, line.sock->cc.bandwidth, 0.15 * rate);
    }
}

TEST(BweCCTest, DoubtsAnEstimateThatNothingConfirms) {
    Simulation line(1.25e6, 0.05);
    line.Run(12);
    line.offer = 20'000;
    for (int i = 0; i < 30; i++) {
        line.Run(1);
        BweCCRefresh(line.sock.get(), line.now);
    }
    EXPECT_EQ(BweMode::AppLimited, line.sock->cc.mode);
    // At the true rate, 1.25e6 * 0.05 / 1210 = 52 packets would fit on the line.
    EXPECT_GT(10u, BweCCWindow(line.sock.get()));
    line.offer = 1e9;
    line.Run(8);
    EXPECT_EQ(BweMode::ProbeBw, line.sock->cc.mode);
    EXPECT_NEAR(line.rate, line.sock->cc.bandwidth, 0.15 * line.rate);
}

TEST(BweCCTest, EmptiesTheLineTogetherWithThePeer) {
    struct Case {
        double secondsSince;  // this end did so last
        int packets;          // on their way
        bool peerProbes, peerDrained, follows;
    };
    // Three packets on their way are too many after 5 seconds but not after 9; two will do after 5
    // but not after 0.5. A peer that probes but isn't drained yet is followed after 9.5 seconds,
    // and not after 5, even with nothing on its way.
    constexpr Case kCases[] = {
        {5, 3, true, true, false},  {5, 2, true, true, true},     {0.5, 2, true, true, false},
        {9, 3, true, true, true},   {9.5, 3, false, true, false}, {9.5, 3, true, false, true},
        {5, 0, true, false, false},
    };
    for (const Case& c : kCases) {
        const auto sock = NewSocket();
        for (int i = 0; i < c.packets; i++) {
            BwePacketSent(sock.get(), 100, kStart);
        }
        BwePeerFlags(sock.get(), c.peerProbes, c.peerDrained, kStart + c.secondsSince);
        EXPECT_EQ(c.follows, sock->cc.mode == BweMode::ProbeRtt) << &c - kCases;
    }
}

}  // namespace
