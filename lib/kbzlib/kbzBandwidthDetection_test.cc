// The estimates of a session on an imagined line, whose time is the test's.
#include "lib/kbzlib/kbzBandwidthDetection.h"

#include "gtest/gtest.h"
#include "lib/misc/host/hostinfo.h"

// Drives the bandwidth estimate of a bare session by hand, with no socket and no real clock. The
// tests report bytes as sent and acknowledged, move nowUs forward themselves, and compare the
// event list or the send budget with known numbers. The value of nowUs carries over between tests
// in the same process, so work with differences and not with absolute times.
static uint64_t nowUs = 1'000'000'000;

uint64_t Hostinfo_MonotonicTimeNS() { return nowUs * 1000; }
namespace {

class KbzBandwidth : public testing::Test {
  protected:
    KbzBandwidth() {
        session.detection.bwd = std::make_unique<KbzBandwidthDetection>();
        KbzBandwidthDetection& bwd = Bwd();
        // UINT32_MAX microseconds are the 4294.967295 seconds that stand for "no sample yet".
        bwd.rttHistory.assign(30, UINT32_MAX);
        bwd.initialWeights = 20;
        bwd.remainingInitialEvents = 30;
        bwd.probeFloorRate = 65536;
        bwd.config.lowBwProbeEnabled = false;
    }
    KbzBandwidthDetection& Bwd() { return *session.detection.bwd; }
    void Sent(uint32_t bytes) {
        session.detection.bweSentBytes += bytes;
        KbzBandwidthDetection_OnBytesSent(&session, bytes);
    }
    void Acked(uint32_t bytes) {
        KbzBandwidthDetection_OnBytesAcked(&session, bytes);
        session.detection.bweAckedBytes += bytes;
    }
    KbzSession session;
};

TEST_F(KbzBandwidth, AcknowledgementsCompleteEventsInOrder) {
    for (int i = 0; i < 3; i++) {
        Sent(300);
    }
    nowUs += 10'000;
    // This leaves 1 byte of the first event open. The next 2 bytes close it and take 1 from the
    // second, so 299 remain; totalAckedBytes shows 300 and not 301, since it grows by whole
    // events.
    Acked(299);
    EXPECT_EQ(0u, Bwd().acked);
    EXPECT_EQ(1u, Bwd().bytesUnacked);
    Acked(2);
    EXPECT_EQ(299u, Bwd().bytesUnacked);
    EXPECT_EQ(300u, Bwd().totalAckedBytes);
    Acked(1000);  // more than was sent
    EXPECT_EQ(900u, Bwd().totalAckedBytes);
    EXPECT_EQ(Bwd().events.size(), Bwd().acked);
    Sent(50);
    EXPECT_EQ(50u, Bwd().bytesUnacked);
    // The first answer that comes sooner than any round trip is one.
    EXPECT_LT(KbzBandwidthDetection_GetMinRtt(&session), 0.011);
}

TEST_F(KbzBandwidth, FullHistoryKeepsTheBytesThatAreUnderWay) {
    Bwd().config.eventHistorySize = 4;
    for (int i = 0; i < 20; i++) {
        Sent(100);
    }
    EXPECT_EQ(4u, Bwd().events.size());
    nowUs += 10'000;
    // Twenty sends make 2000 bytes in 4 entries, so the bytes of entries that were given up must
    // still be waited for: 1999 can't complete them all, the last byte must.
    Acked(1999);
    EXPECT_LT(Bwd().totalAckedBytes, 2000u);
    Acked(1);
    EXPECT_EQ(2000u, Bwd().totalAckedBytes);
}

// A line of 2 MB/s with a round trip of 20 ms, on which the scheduler sends as much as it may.
TEST_F(KbzBandwidth, FindsTheRateOfALine) {
    constexpr double kLine = 2e6;
    constexpr uint64_t kRttUs = 20'000;
    struct UnderWay {
        uint64_t ackUs;
        uint32_t bytes;
    };
    std::deque<UnderWay> line;
    double freeAtUs = 0;
    session.send.tree.emplace(0, 2);  // there is always more
    uint64_t sent = 0;
    for (const uint64_t end = nowUs + 30'000'000; nowUs < end; nowUs += 1000) {
        while (!line.empty() && line.front().ackUs <= nowUs) {
            Acked(line.front().bytes);
            line.pop_front();
        }
        const uint64_t allowed = std::min<uint64_t>(
            KbzBandwidthComputeBytesToSend(&session, KbzDispatchContext::PollCallback, {}), 65536);
        if (allowed > 0) {
            const auto bytes = static_cast<uint32_t>(allowed);
            Sent(bytes);
            session.send.period.sentBytes += bytes;
            sent += bytes;
            // 65536 bytes keep the line busy for 32768 us, counted from now or from when it is
            // free, whichever is later.
            freeAtUs = std::max(freeAtUs, static_cast<double>(nowUs)) + bytes / kLine * 1e6;
            line.push_back({static_cast<uint64_t>(freeAtUs) + kRttUs, bytes});
        }
    }
    const double used = static_cast<double>(sent) / 30 / kLine;
    // Bytes still waiting in front of the line count as sent, so the share may pass 1.
    EXPECT_GT(used, 0.3);
    EXPECT_LT(used, 1.1);
    // What waits in front of the line is bounded.
    EXPECT_LT(freeAtUs - static_cast<double>(nowUs), 1e6);
}

TEST_F(KbzBandwidth, BudgetOfATransportThatMeasuresItself) {
    KbzNetworkStats stats = {.bandwidthBytesPerSecond = 1000};
    const auto allowed = [&] {
        return KbzBandwidthComputeBytesToSend(&session, KbzDispatchContext::Deferred, stats);
    };
    // 20 ms at this rate would be 20 bytes, so a floor of 4096 holds. Queued bytes come off it,
    // down to 0 and no further.
    EXPECT_EQ(4096u, allowed());
    stats.queuedBytes = 4000;
    EXPECT_EQ(96u, allowed());
    stats.queuedBytes = 5000;
    EXPECT_EQ(0u, allowed());
    stats = {.bandwidthBytesPerSecond = 1e6};
    EXPECT_EQ(20000u, allowed());  // twice what the line takes in 10 ms
}

}  // namespace
