// How fast an estimating socket sends.
//
// Each acknowledgement brings a round trip and the rate at which packets were delivered. The best
// of both in the last while give what fits on the line; a little more than that may be on its way
// (the window), and packets leave at the rate of the line (the pacing), times a gain that depends
// on the mode. Queues in the network thus stay short, which matters for input and pictures.
//
// The two ends tell each other when they empty the line, so that neither measures a round trip
// through the other's queue.
#include <algorithm>
#include <cmath>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/quarnSockets/asyncBweSocketInt.h"

namespace {

// 2 / ln 2: the least gain that doubles the rate in each round trip.
constexpr double kStartupGain = 2.885;
constexpr double kWindowGain = 2;
constexpr double kProbeRttTarget = 2;  // packets
constexpr double kMinRttAge = 10;      // seconds until the line is emptied again
constexpr double kSampleAge = 8;       // seconds without a sample until the estimate is old
constexpr double kFirstRate = 500;
constexpr double kGrowth = 1.25;  // of the rate, that counts as such
constexpr uint32_t kTripsWithoutGrowth = 3;
constexpr int kPhases = 8;

struct Line {
    double bandwidth;
    double product;
    double variation;
};

// The least bandwidth that is assumed: two packets in a round trip.
double Floor(const AsyncBweSocket* sock) {
    return std::max(kBweMinBandwidth, 2.0 * sock->packetSize / std::max(0.001, sock->cc.minRtt));
}

Line MeasureLine(const AsyncBweSocket* sock) {
    const BweCC& cc = sock->cc;
    const double size = sock->packetSize;
    const double bandwidth = std::max(Floor(sock), cc.delivery.Value());
    const double rtt = std::max(cc.minRtt, size / std::max(bandwidth, cc.bandwidth));
    const double product = std::clamp(rtt * bandwidth / size, 2.0, double{kBweMaxWindow});
    const double variation =
        std::min(product, std::max(cc.rttDeviation, sock->rto.variance) * bandwidth / size);
    return {bandwidth, product, variation};
}

double ClampWindow(double packets) { return std::clamp(packets, 2.0, double{kBweMaxWindow}); }

// Brings rate and window into line with what is known. `acked` packets were just acknowledged.
void Recompute(AsyncBweSocket* sock, uint32_t acked) {
    BweCC& cc = sock->cc;
    const Line line = MeasureLine(sock);
    cc.product = line.product;
    cc.variation = line.variation;
    double windowGain = kStartupGain;
    switch (cc.mode) {
        case BweMode::Startup:
            cc.pacingGain = kStartupGain;
            break;
        case BweMode::Drain:
            cc.pacingGain = 1 / kStartupGain;
            break;
        case BweMode::ProbeBw:
            cc.pacingGain = cc.phaseGain;
            windowGain = kWindowGain;
            break;
        case BweMode::ProbeRtt:
            cc.pacingGain = 1;
            break;
        case BweMode::AppLimited:
            cc.pacingGain = cc.appLimitedGain;
            break;
    }
    if (cc.mode == BweMode::ProbeRtt) {
        cc.target = cc.window = kProbeRttTarget;
    } else {
        cc.target = ClampWindow((cc.product + cc.variation) * windowGain + 2);
        // A window that is too large shrinks with the packets that leave it.
        cc.window = std::max(cc.target, cc.window - 0.5 * acked);
        if (sock->flight.InFlight() > cc.target) {
            cc.pacingGain = std::min(cc.pacingGain, 0.75);
        }
    }
    sock->pacing.rate = line.bandwidth / sock->packetSize * cc.pacingGain;
}

// What the peer should know about ProbeRtt. It hears of the beginning and the end at once, by a
// probe, whose answer also measures the nearly empty line.
void SetLocalFlags(AsyncBweSocket* sock, bool probesRtt, bool drained) {
    const bool probedRtt = std::exchange(sock->cc.probesRtt, probesRtt);
    const bool wasDrained = std::exchange(sock->cc.drained, drained);
    const bool ended = probedRtt && !probesRtt;
    const bool isDrained = probesRtt && drained && !(probedRtt && wasDrained);
    if ((ended || isDrained) && sock->owed.probes == 0 && sock->probeSendTime == 0) {
        sock->owed.probes = 1;
    }
}

void SetMode(BweCC* cc, BweMode mode) {
    cc->modeBeforeThat = cc->previousMode;
    cc->previousMode = std::exchange(cc->mode, mode);
}

void ReturnToPreviousMode(BweCC* cc) {
    cc->mode = std::exchange(cc->previousMode, cc->modeBeforeThat);
}

void EnterProbeBw(AsyncBweSocket* sock) {
    BweCC& cc = sock->cc;
    SetMode(&cc, BweMode::ProbeBw);
    do {  // connections that start together shouldn't try for more together, nor begin with less
        cc.cycleOffset = Random_ParkMillerNext(cc.cycleOffset);
    } while (cc.cycleOffset % kPhases == 1);
    cc.phase = 0;
    cc.phaseEnd = sock->flight.lastSent;
    Recompute(sock, 0);
}

// Once few enough packets are on their way, one that is sent now measures the empty line.
void LookForDrainedLine(AsyncBweSocket* sock, bool drained) {
    BweCC& cc = sock->cc;
    if (cc.probeRttEnd.has_value()) {
        return;
    }
    if (drained) {
        cc.probeRttEnd = sock->flight.lastSent;
        SetLocalFlags(sock, true, true);
    } else if (!cc.probesRtt && cc.product >= sock->flight.InFlight()) {
        SetLocalFlags(sock, true, false);
    }
}

void EnterProbeRtt(AsyncBweSocket* sock) {
    SetMode(&sock->cc, BweMode::ProbeRtt);
    LookForDrainedLine(sock, sock->flight.InFlight() < kProbeRttTarget);
    Recompute(sock, 0);
}

void LeaveProbeRtt(AsyncBweSocket* sock, double now) {
    BweCC& cc = sock->cc;
    cc.minRttTime = now;
    cc.probeRttEnd.reset();
    cc.referenceTrips = cc.fullTrips;
    SetLocalFlags(sock, false, true);
    ReturnToPreviousMode(&cc);
    Recompute(sock, 0);
}

void ResetRates(BweCC* cc, double rate, double now) {
    cc->delivery.Reset(rate, now);
    cc->cleanDelivery.Reset(rate, now);
}

// An owner that sends little for long leaves an estimate that nothing confirms. It then starts
// again from what was seen lately.
void CheckAppLimited(AsyncBweSocket* sock, double now) {
    BweCC& cc = sock->cc;
    if (cc.mode == BweMode::Drain || cc.mode == BweMode::ProbeRtt ||
        now - cc.lastSampleTime <= kSampleAge) {
        return;
    }
    const double rate = std::max(Floor(sock), cc.cleanDelivery.Value());
    cc.appLimitedGain = std::clamp(cc.bandwidth / rate, kStartupGain / 2, kStartupGain);
    ResetRates(&cc, rate, now);
    cc.referenceTrips = cc.fullTrips;
    cc.referenceRate = rate;
    cc.lastSampleTime = now;
    if (cc.mode != BweMode::AppLimited) {
        SetMode(&cc, BweMode::AppLimited);
    }
    Recompute(sock, 0);
    cc.window = cc.target;
}

// ---- The steps of an acknowledgement ---------------------------------------------------------

void TakeSample(AsyncBweSocket* sock, const BweRateSample& sample, double now) {
    BweCC& cc = sock->cc;
    const bool probeRtt = sample.limited[BweLimitProbeRtt];
    const bool limited = sample.limited[BweLimitApplication] || probeRtt;
    // With a full window and full packets the rate is the line's, whatever else was the matter.
    const bool filledWindow =
        !probeRtt && sample.limited[BweLimitWindow] &&
        static_cast<double>(sample.deliveredBytes) >= 0.8 * sock->packetSize * sample.seqSpan;
    const bool counts = filledWindow || !limited;
    if (counts || sample.rate >= cc.delivery.Value()) {
        cc.delivery.Update(sample.rate, now);
        cc.lastSampleTime = now;
    }
    if (!cc.tripIsFull && (counts || sample.rate > 1.3 * cc.referenceRate)) {
        cc.tripIsFull = true;
        cc.fullTrips++;
    }
    if (!probeRtt) {
        cc.cleanDelivery.Update(sample.rate, now);
        if (cc.mode == BweMode::Startup || cc.mode == BweMode::Drain ||
            cc.mode == BweMode::ProbeBw) {
            cc.bandwidth = std::max(kBweMinBandwidth, cc.delivery.Value());
        }
    }
    if (sample.limited[BweLimitApplication]) {
        CheckAppLimited(sock, now);
    }
}

void EndRoundTrip(AsyncBweSocket* sock, double now) {
    BweCC& cc = sock->cc;
    cc.tripStart.reset();
    cc.tripIsFull = false;
    const double rate = cc.delivery.Value();
    const bool fell =
        cc.mode == BweMode::AppLimited && rate > kBweMinBandwidth && rate < 0.75 * cc.referenceRate;
    if (rate > kGrowth * cc.referenceRate || fell) {
        cc.referenceRate = rate;
        cc.referenceTrips = cc.fullTrips;
    }
    const bool full = cc.fullTrips >= cc.referenceTrips + kTripsWithoutGrowth;
    if (cc.mode == BweMode::Startup && full) {
        SetMode(&cc, BweMode::Drain);
    } else if (cc.mode == BweMode::AppLimited && full) {
        cc.bandwidth = std::max(kBweMinBandwidth, rate);
        SetMode(&cc, BweMode::Drain);
    } else if (cc.mode == BweMode::AppLimited && rate > cc.bandwidth) {
        cc.bandwidth = rate;
        cc.delivery.Update(rate, now);
        ReturnToPreviousMode(&cc);
    }
}

bool IsMinRttOld(const BweCC& cc, double now) { return now >= cc.minRttTime + kMinRttAge; }

// The next phase of ProbeBw, once the current one has done its work: to fill the line a little more
// than it bears, to let that drain, or just to keep the rate.
void StepPhase(AsyncBweSocket* sock, uint32_t ackedSeq, double now) {
    BweCC& cc = sock->cc;
    const Line line = MeasureLine(sock);
    const double goal = std::trunc(ClampWindow((line.product + line.variation) * cc.pacingGain));
    const bool reached = BweSeqBefore(cc.phaseEnd, ackedSeq);
    const bool atGoal = sock->flight.InFlight() + 1 >= goal;
    bool ends = reached;
    if (cc.phaseGain > 1) {
        const bool queued =
            cc.latestRtt > std::max(kGrowth * cc.rttThreshold, cc.rttThreshold + 0.01);
        ends = reached && (queued || atGoal);
    } else if (cc.phaseGain < 0.8) {
        ends = reached || sock->flight.InFlight() + 1 <= goal;
    }
    if (!ends) {
        return;
    }
    if (cc.phase + 1 >= kPhases) {
        if (IsMinRttOld(cc, now)) {
            EnterProbeRtt(sock);
        } else {
            EnterProbeBw(sock);
        }
        return;
    }
    cc.phase++;
    cc.phaseEnd = sock->flight.lastSent;
    const int place = static_cast<int>((int64_t{cc.cycleOffset} + cc.phase) % kPhases);
    cc.phaseGain = place == 0 ? 1.25 : place == 1 ? 0.75 : 1.0;
}

const char* ModeName(BweMode mode) {
    switch (mode) {
        case BweMode::Startup:
            return "STARTUP";
        case BweMode::Drain:
            return "DRAIN";
        case BweMode::ProbeBw:
            return "PROBE_BW";
        case BweMode::ProbeRtt:
            return "PROBE_RTT";
        case BweMode::AppLimited:
            return "APP_LIMITED";
    }
    NOT_REACHED();
}

}  // namespace

void BweWindowedFilter::Update(double value, double now) {
    const Sample sample = {value, std::max(now, third_.time)};
    if (IsAsGood(value, best_)) {
        best_ = second_ = third_ = sample;
    } else if (IsAsGood(value, second_)) {
        second_ = third_ = sample;
    } else if (IsAsGood(value, third_)) {
        third_ = sample;
    }
    const double age = now - best_.time;
    if (age > window_) {
        best_ = second_;
        second_ = third_;
        third_ = sample;
        if (now - best_.time > window_) {
            best_ = second_;
            second_ = sample;
            if (now - best_.time > window_) {
                best_ = sample;
            }
        }
    } else if (best_.time == second_.time && age > window_ / 4) {
        second_ = third_ = sample;
    } else if (second_.time == third_.time && age > window_ / 2) {
        third_ = sample;
    }
}

void BweCCInit(AsyncBweSocket* sock, double now) {
    BweCC& cc = sock->cc = BweCC();
    const BweRto& rto = sock->rto;
    cc.shortRtt.Reset(1, now - 10);
    cc.longRtt.Reset(1, now - 20);
    cc.latestRtt = cc.minRtt = rto.rtt;
    cc.rttDeviation = rto.variance;
    cc.rttThreshold = cc.minRtt + rto.variance + 0.025;
    cc.minRttTime = cc.lastSampleTime = now;
    cc.inFlight.Reset(100, now);
    ResetRates(&cc, kFirstRate, now);
    cc.bandwidth = cc.referenceRate = kBweMinBandwidth;
    cc.phaseEnd = sock->flight.lastSent;
    Recompute(sock, 0);
}

void BweCCOnSend(AsyncBweSocket* sock, double now) {
    BweCC& cc = sock->cc;
    if (cc.mode == BweMode::ProbeRtt) {
        BweSetLimited(sock, BweLimitProbeRtt);
    }
    if (!cc.tripStart.has_value()) {
        cc.tripStart = sock->flight.lastSent;
    }
    cc.inFlight.Update(sock->flight.InFlight(), now);
}

void BweCCOnAck(AsyncBweSocket* sock, uint32_t count, uint32_t lastAcked,
                const std::optional<BweRateSample>& sample, double now) {
    BweCC& cc = sock->cc;
    const uint32_t inFlight = sock->flight.InFlight();
    cc.inFlight.Update(inFlight, now);
    if (sample.has_value()) {
        TakeSample(sock, *sample, now);
    }
    if (cc.tripStart.has_value() && !BweSeqBefore(lastAcked, *cc.tripStart)) {
        EndRoundTrip(sock, now);
    }
    if (cc.mode != BweMode::ProbeRtt && IsMinRttOld(cc, now)) {
        EnterProbeRtt(sock);
    }
    if (cc.mode == BweMode::Drain) {
        if (inFlight <= std::trunc(cc.window) / kStartupGain) {
            EnterProbeBw(sock);
        }
    } else if (cc.mode == BweMode::ProbeBw) {
        if (sample.has_value()) {
            StepPhase(sock, sample->seq, now);
        }
    } else if (cc.mode == BweMode::ProbeRtt) {
        if (!cc.probeRttEnd.has_value()) {
            LookForDrainedLine(sock, cc.window > inFlight);
        } else if (sample.has_value() && BweSeqBefore(*cc.probeRttEnd, sample->seq)) {
            LeaveProbeRtt(sock, now);
        }
    }
    Recompute(sock, count);
}

void BweRtoUpdate(AsyncBweSocket* sock, double rtt) {
    BweRto& rto = sock->rto;
    if (!std::exchange(rto.started, true)) {
        rto.rawRtt = rtt;
        rto.rawVariance = rtt / 4;
    } else {
        // The more packets in a round trip, the less each one counts.
        const double part = std::min(0.5 / BweCCWindow(sock), 0.05);
        rto.rawVariance += part * (std::abs(rto.rawRtt - rtt) - rto.rawVariance);
        rto.rawRtt += 2 * part * (rtt - rto.rawRtt);
    }
    rto.rtt = std::clamp(rto.rawRtt, 0.0001, 60.0);
    rto.variance = std::clamp(rto.rawVariance, 0.0, 60.0);
    rto.timeout = std::clamp(1.25 * (rto.rtt + 4 * rto.variance), 1.0, 5.0);
}

void BweMinRttUpdate(AsyncBweSocket* sock, uint32_t inFlightBefore, BweRttSource source, double rtt,
                     double now) {
    BweCC& cc = sock->cc;
    const double clamped = std::clamp(rtt, 0.0001, 1.0);
    cc.latestRtt = clamped;
    cc.shortRtt.Update(clamped, now);
    if (inFlightBefore <= 2 || cc.longRtt.Value() >= clamped) {
        cc.longRtt.Update(clamped, now);
        const double least = (cc.shortRtt.Value() + cc.longRtt.Value()) / 2;
        cc.minRtt = 0.25 * cc.minRtt + 0.75 * least;
        cc.rttDeviation = 0.25 * cc.rttDeviation + 0.75 * std::abs(cc.minRtt - clamped);
    }
    if (cc.mode == BweMode::ProbeRtt && source == BweRttSource::Probe) {
        LeaveProbeRtt(sock, now);
    }
    cc.rttThreshold = cc.minRtt + sock->rto.variance + 0.025;
}

void BwePeerFlags(AsyncBweSocket* sock, bool probesRtt, bool drained, double now) {
    BweCC& cc = sock->cc;
    const bool probedRtt = std::exchange(cc.peerProbesRtt, probesRtt);
    const bool wasDrained = std::exchange(cc.peerDrained, drained);
    const bool news = probesRtt && (!probedRtt || (drained && !wasDrained));
    const uint32_t inFlight = sock->flight.InFlight();
    if (news && cc.mode != BweMode::ProbeRtt && now >= cc.minRttTime + (inFlight > 2 ? 9 : 1) &&
        (drained || 0.5 * cc.product < inFlight)) {
        EnterProbeRtt(sock);
    }
}

bool BweCCRefresh(AsyncBweSocket* sock, double now) {
    BweCC& cc = sock->cc;
    const double floor = Floor(sock);
    const double faded = 0.9 * cc.cleanDelivery.Value();
    if (now - cc.lastRefreshTime > 1) {
        CheckAppLimited(sock, now);
        if (cc.mode == BweMode::AppLimited) {
            ResetRates(&cc, std::max(floor, faded), now);
            Recompute(sock, 0);
            cc.window = cc.target;
        }
        cc.lastRefreshTime = now;
    }
    return 0.9 * cc.cleanDelivery.Value() > floor;
}

bool BweCCKeepAlive(AsyncBweSocket* sock, double now) {
    if (sock->cc.mode == BweMode::ProbeRtt || now <= sock->cc.minRttTime + kMinRttAge) {
        return false;
    }
    EnterProbeRtt(sock);
    return true;
}

uint32_t BweCCWindow(const AsyncBweSocket* sock) { return static_cast<uint32_t>(sock->cc.window); }

bool BweCCIsDrained(const AsyncBweSocket* sock) {
    return sock->flight.InFlight() <= kProbeRttTarget;
}

double BweCCBandwidth(const AsyncBweSocket* sock) {
    return sock->cc.bandwidth * (sock->cc.mode == BweMode::Startup ? 1.25 : 1);
}

void BweCCLogLine(AsyncBweSocket* sock) {
    const BweCC& cc = sock->cc;
    const auto ms = [](double seconds) { return seconds * 1000; };
    const auto kbps = [](double bytes) { return bytes * 8 / 1000; };
    Warning(
        "BweSock: cc mode %s mnr %.1f/%.1f/%.1f mnp %.1f mxb %.1f/%.1f/%.1f b %.1f g %.1f x %.1f "
        "t %.1f sb %.1f\n",
        ModeName(cc.mode), ms(cc.shortRtt.Value()), ms(cc.longRtt.Value()), ms(cc.minRtt),
        cc.inFlight.Value(), kbps(cc.delivery.Value()), kbps(cc.cleanDelivery.Value()),
        kbps(cc.bandwidth), cc.product, cc.pacingGain, cc.variation, cc.target, sock->pacing.cap);
}
