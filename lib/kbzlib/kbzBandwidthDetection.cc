/*
 * Measures how fast a session may send and turns that into a byte budget for the send loop. Sent
 * bytes are recorded as events. Acknowledgements complete them in order, and each completed event
 * updates the rate and steps a state machine that probes upwards, watches for slowdown or drains a
 * backlog. The budget is computed from that rate, times the state's multiplier, or from the
 * transport's own statistics. The state hangs on the session: it must be enabled before the other
 * calls have an effect, and the timer callbacks take the session lock to reach it. Log settings
 * are read at the end.
 */
#include "lib/kbzlib/kbzBandwidthDetection.h"

#include <strings.h>

#include <algorithm>

#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/kbzTrace.h"

namespace {

// Rates are in bytes per second. This is the floor for the minimum rate and for a maximum other
// than 0.
constexpr double kLeastRate = 20000;
constexpr double kKilobyte = 1.0 / 1024;
// Multipliers stay above 1 so that a probing state sends faster than the rate it has measured.
constexpr double kMinMultiplier = 1.3;
constexpr uint64_t kUnlimited = UINT64_MAX;
constexpr uint64_t kMinStatsBudget = 4096;  // of a period on a transport that measures itself

double Seconds(uint64_t microseconds) { return static_cast<double>(microseconds) / 1e6; }

// Null both when the config turns detection off and when it hasn't been enabled, so callers need
// one test for the two cases.
KbzBandwidthDetection* Detection(KbzSession* session) {
    return session->config.disableBandwidthDetection ? nullptr : session->detection.bwd.get();
}

// The factor between the stored rate and the rate sent at. With a stored rate of 100000, draining
// sends at 50000. A fixed rate is sent as it is, whatever the state.
double Multiplier(const KbzBandwidthDetection& bwd) {
    if (bwd.config.fixedRate > 0) {
        return 1;
    }
    switch (bwd.state) {
        case KbzBwdState::ProbingBandwidth:
            return bwd.config.bandwidthMultiplier;
        case KbzBwdState::Probing:
            return bwd.config.bandwidthProbeMultiplier;
        case KbzBwdState::Draining:
            return 0.5;
        default:
            return 1;
    }
}

double AtLeastMinimum(const KbzBandwidthDetection& bwd, double rate) {
    return std::max(rate, bwd.config.minimumRate);
}
// A maximum of 0 means no limit. Callers apply this after the minimum, so the maximum wins when
// the two conflict.
double AtMostMaximum(const KbzBandwidthDetection& bwd, double rate) {
    return bwd.config.maximumRate > 0 ? std::min(rate, bwd.config.maximumRate) : rate;
}

// The smallest sample in the window, in seconds. Unfilled places hold UINT32_MAX, so before the
// first sample the answer is about 4295 seconds. The history must not be empty, since the result
// of min_element is dereferenced.
double MinRtt(const KbzBandwidthDetection& bwd) {
    return Seconds(*std::ranges::min_element(bwd.rttHistory));
}

// The history is a ring, and the new sample replaces the oldest. An old minimum thus drops out
// after a full round, which lets the estimate rise when the line gets slower.
void AddRttSample(KbzBandwidthDetection* bwd, uint64_t rttUs) {
    bwd->rttHistory[bwd->rttIndex] = static_cast<uint32_t>(std::min<uint64_t>(rttUs, UINT32_MAX));
    bwd->rttIndex = (bwd->rttIndex + 1) % bwd->rttHistory.size();
}

// Answers 0 when more was acknowledged than sent, as the unsigned difference would otherwise wrap
// to a huge number.
uint64_t OutstandingBytes(const KbzSession* session) {
    const KbzSessionDetection& detection = session->detection;
    return detection.bweSentBytes > detection.bweAckedBytes
               ? detection.bweSentBytes - detection.bweAckedBytes
               : 0;
}

}  // namespace

// ---- Settings --------------------------------------------------------------------------------

KbzBwdConfig KbzBandwidthReadConfig() {
    // Negative settings become 0 before the cast. Without that, -1 would turn into 4294967295.
    const auto getInt = [](uint32_t defaultValue, const char* key) {
        return static_cast<uint32_t>(std::max(
            0, ConfigDB_GetInt32(static_cast<int32_t>(defaultValue), "%s.%s", "kbz", key)));
    };
    const auto getDouble = [](double defaultValue, const char* key) {
        return ConfigDB_GetDouble(defaultValue, "%s.%s", "kbz", key);
    };
    KbzBwdConfig c;
    c.bandwidthMultiplier =
        std::max(kMinMultiplier, getDouble(c.bandwidthMultiplier, "bandwidthMultiplier"));
    c.rttIntervalMS = std::max(getInt(c.rttIntervalMS, "rttIntervalMS"), 1u);
    // At least one place, because MinRtt needs an element to look at.
    c.rttHistorySize = std::clamp(getInt(c.rttHistorySize, "rttHistorySize"), 1u, 60u);
    c.minimumRate = std::max(kLeastRate, getDouble(c.minimumRate, "minimumBandwidthBitRate"));
    c.maximumRate = getDouble(0, "maximumBandwidthBitRate");
    // 0 or less means no maximum. A small positive value is raised to the least rate, not taken as
    // "none".
    c.maximumRate = c.maximumRate > 0 ? std::max(kLeastRate, c.maximumRate) : 0;
    // Given in bits and kept in bytes: 8000000 becomes 1000000. A value above 0 switches off the
    // measured rate and the state machine.
    c.fixedRate = std::max(0.0, getDouble(0, "fixedBandwidthBitRate") / 8);
    // At least 2, because a full history in OnBytesSent joins its first event into the second.
    c.eventHistorySize = std::clamp(getInt(c.eventHistorySize, "eventHistorySize"), 2u, 12000u);
    c.stableEventCountThreshold =
        std::max(getInt(c.stableEventCountThreshold, "stableEventCountThreshold"), 1u);
    c.bandwidthProbeMultiplier =
        std::max(kMinMultiplier, getDouble(c.bandwidthProbeMultiplier, "bandwidthProbeMultiplier"));
    // The 64-bit factor keeps the product from overflowing: 5000 seconds are 5000000000
    // microseconds, more than 32 bits hold.
    c.probeIntervalUS = getInt(10, "probeIntervalSec") * 1'000'000ull;
    c.rateReduceProbeIntervalUS = getInt(5, "rateReduceProbeIntervalSec") * 1'000'000ull;
    c.probeRateReduction = getDouble(c.probeRateReduction, "ProbeRateReduction");
    c.averageEventSendTimeMaxIncrease =
        static_cast<int32_t>(getInt(2, "averageEventSendTimeMaxIncrease"));
    c.minAverageEventTimeSize = getInt(c.minAverageEventTimeSize, "MinAverageEventTimeSize");
    c.statsLoggingPeriodSec = getInt(c.statsLoggingPeriodSec, "BandwidthStatsLoggingPeriodSec");
    c.maxEventSendTimeIncrease = getInt(c.maxEventSendTimeIncrease, "MaxEventSendTimeIncrease");
    c.initialEventSendTimeAvgWeightThreshold =
        getInt(c.initialEventSendTimeAvgWeightThreshold, "initialEventSendTimeAvgWeightThreshold");
    c.initialProbeEventCount = getInt(c.initialProbeEventCount, "initialProbeEventCount");
    c.lowBwProbeEnabled = getInt(1, "lowBwProbeEnabled") != 0;
    // At least 1 above the minimum, so that a session stuck at the minimum rate still counts as
    // being below the floor and can start a low-bandwidth probe. SetOption keeps the same rule.
    c.lowBwProbeRateFloor =
        std::max(1 + c.minimumRate, getDouble(c.lowBwProbeRateFloor, "lowBwProbeRateFloor"));
    c.lowBwProbeMsgLen =
        std::clamp(getInt(c.lowBwProbeMsgLen, "lowBwProbeMsgLen"), 1u, KBZ_MAX_MESSAGE);
    c.lowBwProbeMsgCount = getInt(c.lowBwProbeMsgCount, "lowBwProbeMsgCount");
    c.lowBwProbeSendPeriodMs =
        std::max(getInt(c.lowBwProbeSendPeriodMs, "lowBwProbeSendPeriodMs"), 1u);
    c.lowBwProbeMinPeriodMs = getInt(c.lowBwProbeMinPeriodMs, "lowBwProbeMinPeriodMs");
    c.minProbePeriodBytesToSend = getInt(512, "minProbePeriodBytesToSend");
    c.maxEventSendTimeIncreaseThreshold =
        getInt(c.maxEventSendTimeIncreaseThreshold, "MaxEventSendTimeIncreaseThreshold");
    return c;
}

namespace {

void LogConfig(const KbzBwdConfig& c) {
    KBZ_LOG(
        KBZ_LOG_INFO,
        "KBZ: b/w multiplier: %f, b/w probe multiplier: %f, minimum byte rate: %fKBps, maximum "
        "byte rate: %fKBps, event history count %u, stable event count threshold %u, probe "
        "interval: %uus, rate reduction probe interval: %uus, probe rate reduction: %f, average "
        "event send time max increase: %d, min average event time size: %u, bandwidth stats "
        "logging period sec: %u, fixed rate: %fKBps, max event send time increase %u, low b/w "
        "probe probe enabled: %s, low b/w probe rate floor: %fKBps, low b/w probe msg size "
        "bytes: %u, low b/w probe msg count: %u, low b/w probe msg period ms: %u, low b/w probe "
        "min period ms: %u, min probe period bytes to send: %lu, max event send time increase "
        "stable event count %u\n",
        c.bandwidthMultiplier, c.bandwidthProbeMultiplier, c.minimumRate * kKilobyte,
        c.maximumRate * kKilobyte, c.eventHistorySize, c.stableEventCountThreshold,
        static_cast<uint32_t>(c.probeIntervalUS),
        static_cast<uint32_t>(c.rateReduceProbeIntervalUS), c.probeRateReduction,
        c.averageEventSendTimeMaxIncrease, c.minAverageEventTimeSize, c.statsLoggingPeriodSec,
        c.fixedRate * kKilobyte, c.maxEventSendTimeIncrease, c.lowBwProbeEnabled ? "true" : "false",
        c.lowBwProbeRateFloor * kKilobyte, c.lowBwProbeMsgLen, c.lowBwProbeMsgCount,
        c.lowBwProbeSendPeriodMs, c.lowBwProbeMinPeriodMs, c.minProbePeriodBytesToSend,
        c.maxEventSendTimeIncreaseThreshold);
}

// ---- Round trips -----------------------------------------------------------------------------

void SendRttRequest(KbzSession* session) {
    KbzBandwidthDetection* const bwd = Detection(session);
    // One request is under way at a time, and a send time other than 0 marks it. A timer tick
    // during the wait does nothing; otherwise it would overwrite the send time and the awaited
    // answer would be measured from the wrong moment.
    if (bwd == nullptr || bwd->rttSendTimeUS != 0 || session->state != KBZ_SESSION_ESTABLISHED) {
        return;
    }
    // Taken before the message is queued, so the measured time includes waiting in queues.
    // OnRttAck takes that part off again.
    bwd->rttSendTimeUS = KbzNowUs();
    KbzQueueCtrlMsg(session, KbzCtrlBuildHeader(KBZ_CTRL_OP_RTT, 0));
    KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) Scheduling RTT, send time (us): %ld\n",
            static_cast<long>(bwd->rttSendTimeUS));
    KbzPostWork(session->instance.Get(), session);
}

// Timer callback. It takes the session lock, which SendRttRequest itself does not, and does
// nothing once estimation has been disabled.
void KbzBandwidthScheduleRTTRequest(KbzObject* object) {
    auto* const session = static_cast<KbzSession*>(object);
    KbzSessionLockScope lock(session->lock.get());
    SendRttRequest(session);
}

// Timer callback. A tick that comes after estimation was disabled finds no state and returns.
void KbzBandwidthStatPollLogger(KbzObject* object) {
    auto* const session = static_cast<KbzSession*>(object);
    KbzSessionLockScope lock(session->lock.get());
    KbzBandwidthDetection* const bwd = Detection(session);
    if (bwd == nullptr) {
        return;
    }
    KBZ_LOG(KBZ_LOG_INFO,
            "KBZ: Bandwidth stat poll logger: Rate %.1f KBps. Multiplier %.2f. RTT %.2f ms.\n",
            bwd->rate * kKilobyte, Multiplier(*bwd), MinRtt(*bwd) * 1000);
    KbzPerfRingAdd(session, bwd->config.statsLoggingPeriodSec);
}

}  // namespace

// Answers without looking at the local detection state, so the peer can measure even when this
// side has detection turned off.
void KbzBandwidthDetection_OnRttRequest(KbzSession* session) {
    KbzQueueCtrlMsg(session, KbzCtrlBuildHeader(KBZ_CTRL_OP_RTT_ACK, 0));
}

void KbzBandwidthDetection_OnRttAck(KbzSession* session) {
    KbzBandwidthDetection* const bwd = Detection(session);
    // An answer without an open request has no start time to measure from and is ignored.
    if (bwd == nullptr || bwd->rttSendTimeUS == 0) {
        return;
    }
    // Clearing the send time also allows the next request to go out.
    uint64_t rttUs = KbzNowUs() - std::exchange(bwd->rttSendTimeUS, 0);
    const uint64_t localUs = session->detection.queueTimeLocal;
    const uint64_t remoteUs = session->detection.queueTimeRemote;
    // Time spent in the queues of both ends is not the line's. With 5000 us measured, 1000 local
    // and 500 remote, 3500 remain. If the queue times add up to more than the whole, the
    // subtraction would wrap, so the full time is kept.
    if (localUs + remoteUs > rttUs) {
        KBZ_LOG(
            KBZ_LOG_INFO,
            "KBZ: Queue times would make rtt go negative; rtt = %luus,  queueTimeLocal = %luus,  "
            "queueTimeRemote = %luus)\n",
            rttUs, localUs, remoteUs);
    } else {
        rttUs -= localUs + remoteUs;
    }
    AddRttSample(bwd, rttUs);
    KbzTraceRtt(session, rttUs);
    KBZ_LOG(
        KBZ_LOG_TRACE,
        "KBZ: (TRACE) Received RTT ack, rtt (us): %d. Bandwidth rate %fKBps. Bandwidth multiplier "
        "%f.\n",
        static_cast<int>(rttUs), bwd->rate * kKilobyte, Multiplier(*bwd));
}

// ---- Beginning and end -----------------------------------------------------------------------

void KbzEnableBandwidthEstimation(KbzSession* session) {
    const KbzAsockBackend* const active = KbzGetAsockBackend(session);
    // A second call while estimation is running changes nothing, so the rate already learned is
    // kept. End-to-end connections get no estimation.
    if (session->config.disableBandwidthDetection || session->detection.bwd != nullptr ||
        (active != nullptr && active->socket.isEndToEndConnection)) {
        return;
    }
    auto bwd = std::make_unique<KbzBandwidthDetection>();
    // A copy: options set later through SetOption change this copy and end with it.
    bwd->config = *session->detection.config;
    const KbzBwdConfig& config = bwd->config;
    LogConfig(config);
    // After a reconnect the line is most likely the same. Beginning anew each time, a session whose
    // connections are short would never send faster than at the first moment.
    if (session->detection.lastRate > 0) {
        bwd->rate = AtMostMaximum(*bwd, AtLeastMinimum(*bwd, session->detection.lastRate));
    }
    // A fixed rate overrides both the initial rate and the one remembered from the last
    // connection.
    bwd->rate = config.fixedRate > 0 ? config.fixedRate : bwd->rate;
    bwd->probeFloorRate = config.lowBwProbeRateFloor;
    // Any real round trip is smaller than this filler, so the first sample becomes the minimum at
    // once.
    bwd->rttHistory.assign(config.rttHistorySize, UINT32_MAX);
    bwd->initialWeights = config.initialEventSendTimeAvgWeightThreshold;
    // At least 1, since StateStep decrements this unsigned count before testing it for 0; starting
    // from 0 it would wrap and the measuring state would hardly end.
    bwd->remainingInitialEvents = std::max(config.initialProbeEventCount, 1u);
    bwd->events.reserve(config.eventHistorySize);
    bwd->started = true;
    // Must come before SendRttRequest, which looks the state up through the session. The object
    // itself doesn't move, so `config` stays valid below.
    session->detection.bwd = std::move(bwd);
    // What was on its way over the last connection is never acknowledged.
    session->detection.bweSentBytes = session->detection.bweAckedBytes = 0;
    KbzProbeInit(session);

    KbzInstance* const instance = session->instance.Get();
    // The first round trip is measured now and not one interval later. If the session isn't
    // established yet, the timer will try again.
    SendRttRequest(session);
    // A failed start is logged and estimation goes on: quick acknowledgements also give round-trip
    // samples in Estimate.
    if (!KbzStartTimer(instance, KbzBandwidthScheduleRTTRequest, session, KbzRefTag::RttPoll,
                       KbzTimerKind::Periodic, config.rttIntervalMS * 1000ull)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to start RTT dispatch poll, inst: %s, session:%p, sessionId: "
                "%d, transportBe: %p\n",
                instance->name.c_str(), static_cast<void*>(session), session->sessionId,
                session->transport.clientData);
    }
    // A period of 0 turns this logging off.
    if (config.statsLoggingPeriodSec != 0 &&
        !KbzStartTimer(instance, KbzBandwidthStatPollLogger, session,
                       KbzRefTag::BandwidthStatsLoggingPoll, KbzTimerKind::Periodic,
                       config.statsLoggingPeriodSec * 1'000'000ull)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to start bandwidth stats logging poll, inst: %s, session: %p, "
                "sessionId: %d, transportBe: %p\n",
                instance->name.c_str(), static_cast<void*>(session), session->sessionId,
                session->transport.clientData);
    }
}

void KbzDisableBandwidthEstimation(KbzSession* session) {
    if (session->detection.bwd == nullptr) {
        return;
    }
    // The probe and both timers are stopped before the state they work with is freed.
    KbzProbeStop(session);
    KbzProbeUninit(session);
    KbzStopTimer(KbzBandwidthScheduleRTTRequest, session);
    KbzStopTimer(KbzBandwidthStatPollLogger, session);
    // Without an acknowledgement nothing was learned here, so the rate of an earlier connection is
    // left standing.
    if (session->detection.bwd->totalAckedBytes > 0) {
        // The multiplier is included because the stored rate was divided by it on entering a
        // probing state. This has to be read before the state is dropped, since GetRate then
        // answers 0.
        session->detection.lastRate = KbzBandwidthDetection_GetRate(session, KBZ_RATE_MULTIPLIED);
    }
    session->detection.bwd = nullptr;
}

// Changes a running estimation and fails when there is none. Values are brought into the same
// ranges as when the settings are read.
int32_t KbzBandwidthDetection_SetOption(KbzSession* session, KbzBwdOption option, double value) {
    KbzBandwidthDetection* const bwd = Detection(session);
    if (bwd == nullptr) {
        return KBZ_FAILURE;
    }
    switch (option) {
        case KbzBwdOption::MinimumRate:
            bwd->config.minimumRate = std::max(kLeastRate, value);
            // Raises the probe floor along with the minimum but doesn't lower it: a minimum of
            // 50000 gives a floor of at least 50001.
            bwd->probeFloorRate = std::max(bwd->probeFloorRate, 1 + bwd->config.minimumRate);
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: Session minimum rate: %fKBps   Session low bw probe rate: %fKBps\n",
                    bwd->config.minimumRate * kKilobyte, bwd->probeFloorRate * kKilobyte);
            break;
        case KbzBwdOption::MaximumRate:
            bwd->config.maximumRate = value > 0 ? std::max(kLeastRate, value) : 0;
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: Session maximum rate: %fKBps\n",
                    bwd->config.maximumRate * kKilobyte);
            break;
        case KbzBwdOption::AllowLowBwProbe:
            bwd->lowBwProbeAllowed = value != 0;
            break;
        case KbzBwdOption::ExtraAckBytes:
            // OnBytesAcked draws this allowance down when more is acknowledged than was recorded
            // as sent.
            bwd->extraAckAllowance = static_cast<uint64_t>(std::max(0.0, value));
            break;
    }
    return KBZ_SUCCESS;
}

// ---- Answers ---------------------------------------------------------------------------------

double KbzBandwidthDetection_GetRate(KbzSession* session, uint32_t flags) {
    const KbzBandwidthDetection* const bwd = Detection(session);
    if (bwd == nullptr) {
        // 0 stands for "not measured", and the budget treats it as no limit.
        return 0;
    }
    double rate = bwd->rate;
    if ((flags & KBZ_RATE_MULTIPLIED) != 0) {
        rate *= Multiplier(*bwd);
    }
    // The limits come after the multiplier, so they bound what is really sent. The maximum comes
    // last and wins over the minimum.
    if ((flags & KBZ_RATE_AT_LEAST_MINIMUM) != 0) {
        rate = AtLeastMinimum(*bwd, rate);
    }
    if ((flags & KBZ_RATE_AT_MOST_MAXIMUM) != 0) {
        rate = AtMostMaximum(*bwd, rate);
    }
    return rate;
}

// The rate the states fall back to after a probe or a drain, within the limits; 0 without
// estimation. During a probe it can differ from the current rate.
double KbzBandwidthDetection_GetTargetRate(KbzSession* session) {
    const KbzBandwidthDetection* const bwd = Detection(session);
    return bwd != nullptr ? AtMostMaximum(*bwd, AtLeastMinimum(*bwd, bwd->targetRate)) : 0;
}

// In seconds; 0 without estimation, but very large while no sample has come in.
double KbzBandwidthDetection_GetMinRtt(KbzSession* session) {
    const KbzBandwidthDetection* const bwd = Detection(session);
    return bwd != nullptr ? MinRtt(*bwd) : 0;
}

// ---- Events ----------------------------------------------------------------------------------

void KbzBandwidthDetection_OnBytesSent(KbzSession* session, uint32_t bytes) {
    KbzBandwidthDetection* const bwd = Detection(session);
    if (bwd == nullptr || bytes == 0) {
        return;
    }
    KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) %s: %u\n", __func__, bytes);
    const double now = Seconds(KbzNowUs());
    // The first `acked` events are acknowledged and the rest wait, oldest first. `bytesUnacked` is
    // what is still missing of the event at index `acked`. Each change to the list must keep these
    // two in step.
    std::vector<KbzBwdEvent>& events = bwd->events;
    // Makes room by giving up the oldest event. If it is acknowledged, it can simply go, and the
    // index moves down with the list.
    if (events.size() >= bwd->config.eventHistorySize) {
        if (bwd->acked > 0) {
            bwd->acked--;
        } else {
            // Nothing is acknowledged, so dropping the oldest event would lose bytes that
            // acknowledgements will still cover. It is joined into the next one instead. With 400
            // of 1000 bytes missing and a second event of 600, 1000 are then missing of a
            // 1600-byte event that keeps the earlier send time.
            KbzBwdEvent& second = events[1];
            bwd->bytesUnacked += second.bytes;
            second.bytes += events[0].bytes;
            second.first |= events[0].first;
            second.backlogged |= events[0].backlogged;
            second.sendTime = events[0].sendTime;
            if (now - bwd->lastMaxMsgsOutLog >= 1) {
                bwd->lastMaxMsgsOutLog = now;
                KBZ_LOG(KBZ_LOG_DEBUG,
                        "KBZ: (DEBUG) Event history is full, combining messages - %d outstanding "
                        "unacked messages, instance: %s, sessionId: %d\n",
                        static_cast<int>(events.size()), session->instance->name.c_str(),
                        session->sessionId);
            }
        }
        events.erase(events.begin());
    }
    // True when no other event is waiting, so this one meets an idle line and may begin a new
    // train of measurements.
    const bool first = bwd->acked == events.size();
    if (first) {
        // The new event is now the oldest one waiting, so the missing bytes are its own.
        bwd->bytesUnacked = bytes;
    }
    // `backlogged` records that more data was waiting to be sent. Estimate and WatchStep use it to
    // judge whether a small event says something about the line.
    events.push_back({.bytes = bytes,
                      .first = first,
                      .backlogged = !session->send.tree.empty(),
                      .sendTime = now});
}

namespace {

// Settles on the target rate and sets the time of the next probe. After a rate reduction a
// separate interval applies, by default 5 seconds and not 10, so that a lost rate is tried again
// sooner.
void EnterMonitoring(KbzBandwidthDetection* bwd) {
    bwd->slowEvents = bwd->bigIncreases = 0;
    bwd->state = KbzBwdState::Monitoring;
    bwd->rate = AtLeastMinimum(*bwd, bwd->targetRate);
    bwd->probeEndUS = KbzNowUs() + (bwd->reduced ? bwd->config.rateReduceProbeIntervalUS
                                                 : bwd->config.probeIntervalUS);
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Entering a monitoring state using a rate of %fKBps.\n",
            bwd->rate * kKilobyte);
}

// A negative average means there is none yet, and the first sample is taken whole. The next few
// weigh half and later ones a tenth: with an average of 10 ms, a sample of 20 ms gives 15 ms early
// on and 11 ms later.
void UpdateAverage(KbzBandwidthDetection* bwd, double time) {
    if (bwd->averageTime < 0) {
        bwd->averageTime = time;
    } else if (bwd->initialWeights > 0) {
        bwd->initialWeights--;
        bwd->averageTime = 0.5 * bwd->averageTime + 0.5 * time;
    } else {
        bwd->averageTime = 0.9 * bwd->averageTime + 0.1 * time;
    }
}

// A slowdown while monitoring means the kept rate itself is too high, so it and the target drop by
// a tenth: 100000 becomes 90000, sent at 45000 while draining. After a failed probe only the
// attempt was too fast, and the old target is taken up again.
void EnterDraining(KbzBandwidthDetection* bwd) {
    // Reads the state being left, so it must come before the state is changed below. It also
    // decides the kind and time of the next probe.
    bwd->reduced = bwd->state == KbzBwdState::Monitoring;
    if (bwd->reduced) {
        bwd->rate = AtLeastMinimum(*bwd, 0.9 * bwd->rate);
        bwd->targetRate = bwd->rate;
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Reducing rate to %fKBps and entering a drain backlog state.\n",
                bwd->rate * kKilobyte);
    } else {
        bwd->rate = AtLeastMinimum(*bwd, bwd->targetRate);
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Entering a drain backlog state using a rate of %fKBps.\n",
                bwd->rate * kKilobyte);
    }
    bwd->state = KbzBwdState::Draining;
    // Goes back to the average saved at the last good event, so that the slow events just seen
    // don't raise the standard for leaving the drain.
    bwd->averageTime = bwd->savedAverageTime;
    bwd->slowEvents = bwd->bigIncreases = 0;
}

// The backlog counts as gone when an event is no slower than the average, or when less is
// outstanding than the line holds in a round trip. A target of 1000000 and 0.05 s give 50000
// bytes, so 40000 outstanding ends the drain.
void DrainStep(KbzBandwidthDetection* bwd, double time, double rtt, double outstanding) {
    if (time <= bwd->averageTime || bwd->targetRate * rtt > outstanding) {
        EnterMonitoring(bwd);
    } else if (bwd->rate > bwd->config.minimumRate &&
               ++bwd->slowEvents > bwd->config.stableEventCountThreshold) {
        // Half speed didn't clear the backlog within the threshold, so the rate goes down to the
        // minimum. Slow events are no longer counted once it is there.
        bwd->rate = bwd->config.minimumRate;
        bwd->averageTime = bwd->savedAverageTime;
        bwd->slowEvents = bwd->bigIncreases = 0;
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Drain backlog event threshold hit reducing rate to %fKBps.\n",
                bwd->rate * kKilobyte);
    }
}

// States that try or keep a rate: it is too high when event after event is slower than the average.
void WatchStep(KbzBandwidthDetection* bwd, const KbzBwdEvent& event, double time, double rtt,
               double outstanding) {
    // Measuring and draining are handled by the caller, so a state other than monitoring is one of
    // the two probing states here.
    const bool probing = bwd->state != KbzBwdState::Monitoring;
    if (time > bwd->averageTime) {
        bwd->slowEvents++;
        if (time / bwd->averageTime > bwd->config.maxEventSendTimeIncrease) {
            if (bwd->bigIncreases == 0) {
                bwd->firstBigIncrease = time;
            }
            // The count is compared before it goes up: with a threshold of 2, the fourth big
            // increase is the first to pass. The second condition asks that the slowdown is still
            // at least near the size of the first one.
            if (bwd->bigIncreases++ > bwd->config.maxEventSendTimeIncreaseThreshold &&
                time > 0.5 * bwd->firstBigIncrease) {
                // Skips the usual count of slow events, so a heavy slowdown leads to draining
                // sooner.
                bwd->slowEvents = std::max(bwd->slowEvents, bwd->config.stableEventCountThreshold);
            }
        }
    } else if (!event.backlogged || event.bytes >= bwd->config.minAverageEventTimeSize) {
        // An event that is fast enough ends the run of slow ones. Small events sent with a backlog
        // don't reach this point, as their times say too little.
        bwd->slowEvents = bwd->bigIncreases = 0;
        if (probing) {
            // A probe that goes well moves the target up, a little below the speed tried. With a
            // multiplier of 1.5, a rate of 100000 and a reduction of 0.9 the target is 135000, and
            // at least the rate held before the probe.
            bwd->targetRate = AtMostMaximum(
                *bwd, std::max(Multiplier(*bwd) * bwd->rate * bwd->config.probeRateReduction,
                               bwd->probeFloorRate));
        }
        bwd->savedAverageTime = bwd->averageTime;
    }
    // Slow events alone are not enough: more must also be outstanding than the line holds at the
    // target rate, which points to a queue.
    if (bwd->slowEvents >= bwd->config.stableEventCountThreshold &&
        bwd->targetRate * rtt < outstanding) {
        EnterDraining(bwd);
    } else if (!probing && bwd->probeEndUS != 0 && bwd->slowEvents <= 9 && bwd->bigIncreases == 0 &&
               KbzNowUs() >= bwd->probeEndUS) {
        bwd->slowEvents = 0;
        bwd->probeEndUS = 0;
        // The rate that worked so far becomes the floor for the target during the probe.
        bwd->probeFloorRate = bwd->rate;
        bwd->state = bwd->reduced ? KbzBwdState::ProbingBandwidth : KbzBwdState::Probing;
        // Uses the multiplier of the state just set, so the state must change first. Dividing
        // keeps the sending speed unchanged at the start: 130000 / 1.3 is 100000, sent at 130000.
        // It then rises as acknowledgements raise the rate.
        bwd->rate /= Multiplier(*bwd);
        KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Entering a probing state due to %s.\n",
                bwd->reduced ? "rate reduction" : "probe poll");
    }
}

// Moves the state machine by one acknowledged event. `time` is the whole time from sending to
// acknowledgement, round trip included.
void StateStep(KbzSession* session, KbzBandwidthDetection* bwd, const KbzBwdEvent& event,
               double time, double rtt) {
    const auto outstanding = static_cast<double>(OutstandingBytes(session));
    const bool counts = event.bytes > bwd->config.minAverageEventTimeSize && time > 0;
    // Compares by the order of the enumerators. Reordering KbzBwdState would change this test and
    // those in Estimate and in the budget.
    if (bwd->state <= KbzBwdState::Probing && counts) {
        UpdateAverage(bwd, time);
    }
    if (bwd->state == KbzBwdState::Measuring) {
        // Small events don't use up the initial ones, so the measuring state lasts until enough
        // events of a useful size have come back.
        if (counts && --bwd->remainingInitialEvents == 0) {
            bwd->state = KbzBwdState::ProbingBandwidth;
            bwd->targetRate = AtMostMaximum(*bwd, bwd->rate);
            bwd->savedAverageTime = bwd->averageTime;
            bwd->rate /= bwd->config.bandwidthMultiplier;
        }
    } else if (bwd->state == KbzBwdState::Draining) {
        DrainStep(bwd, time, rtt, outstanding);
    } else if (bwd->averageTime >= 0) {
        WatchStep(bwd, event, time, rtt, outstanding);
    }

    const uint64_t now = KbzNowUs();
    // A session sending below the floor may lack traffic to show what the line can do, so a probe
    // on its own channel is started. This needs the peer's consent, an empty probe queue and the
    // waiting time to be over.
    if (bwd->state != KbzBwdState::Draining && bwd->probeFloorRate > Multiplier(*bwd) * bwd->rate &&
        bwd->config.lowBwProbeEnabled && bwd->lowBwProbeAllowed &&
        session->detection.probeNegotiated && bwd->probeChannel &&
        bwd->probeChannel->queue.empty() && now >= bwd->nextLowBwProbeUS) {
        KbzProbeStart(session);
        bwd->rate /= Multiplier(*bwd);
        bwd->state = KbzBwdState::Measuring;
        bwd->slowEvents = bwd->bigIncreases = 0;
        bwd->remainingInitialEvents = std::max(bwd->config.initialProbeEventCount, 1u);
        // Counts the time the probe itself takes on top of the pause. With 20 messages 100 ms
        // apart and a pause of 30000 ms, the next one may start after 32 seconds.
        bwd->nextLowBwProbeUS =
            now + bwd->config.lowBwProbeMinPeriodMs * 1000ull +
            1000ull * bwd->config.lowBwProbeSendPeriodMs * bwd->config.lowBwProbeMsgCount;
    }
}

// The oldest unacknowledged event is acknowledged.
void Estimate(KbzSession* session, KbzBandwidthDetection* bwd) {
    // The caller makes sure that an event is waiting. Afterwards the index points at the next one,
    // unless a new train begins below.
    const size_t before = bwd->acked++;  // events acknowledged before this one
    // A copy, since the front of the list may be erased below while the event is still needed.
    const KbzBwdEvent event = bwd->events[before];
    const double now = Seconds(KbzNowUs());
    // Taken before StateStep can change the state, so the trace shows the multiplier that was in
    // force.
    const double multiplier = Multiplier(*bwd);
    double rtt = MinRtt(*bwd);
    const double bytes = event.bytes;
    const auto total = static_cast<double>(bwd->totalAckedBytes);
    // The more has been acknowledged, the less one sample counts. With nothing acknowledged the
    // weight is 0, and with 30000 bytes before an event of 10000 it is 0.75. Events of 0 bytes are
    // not recorded, so there is no division of 0 by 0.
    const double weight = std::min(0.95, total / (total + bytes));
    const auto blend = [&](double sample) {
        // Limits the step a sample can cause. With a weight of 0.75 and a rate of 100000, a sample
        // of 400000 would give 175000 but is held at 125000. At a weight of 0 the rate can at most
        // double.
        return std::clamp(weight * bwd->rate + (1 - weight) * sample, weight * bwd->rate,
                          (2 - weight) * bwd->rate);
    };

    double trainBytes = 0;
    double trainRate = 0;
    // The events kept up to this one form a train and are measured together: 90000 bytes
    // acknowledged 0.08 s after the first was sent, with a round trip of 0.05 s, are a sample of
    // 3000000 per second.
    if (before > 0) {
        for (size_t i = 0; i <= before; i++) {
            trainBytes += bwd->events[i].bytes;
        }
        const double elapsed = std::max(now - bwd->events[0].sendTime, 1e-6);
        trainRate = blend(trainBytes / (elapsed > rtt ? elapsed - rtt : elapsed / 2));
    }
    double eventTime = std::max(now - event.sendTime, 1e-6);
    if (eventTime > rtt) {
        eventTime -= rtt;
    } else {
        // An acknowledgement faster than the known round trip shows that the round trip is
        // shorter, so it becomes a sample and the minimum is read again. Half the time then stands
        // for the transfer, as subtracting would leave nothing.
        AddRttSample(bwd, static_cast<uint64_t>(eventTime * 1e6));
        rtt = MinRtt(*bwd);
        KBZ_LOG(
            KBZ_LOG_TRACE,
            "KBZ: (TRACE) Received ack event in less than calculated RTT time %u. Bandwidth rate "
            "%fKBps.\n",
            static_cast<uint32_t>(eventTime * 1e6), bwd->rate * kKilobyte);
        eventTime /= 2;
    }
    const double eventRate = blend(bytes / eventTime);

    // Taken before the train may be cut below, so it still fits `trainBytes`.
    const auto trainLength = static_cast<double>(bwd->acked);
    // An event that met an idle line and did better than the train starts a new one. The older
    // events would only pull its result down.
    if (before > 0 && event.first && eventRate > trainRate) {
        bwd->events.erase(bwd->events.begin(),
                          bwd->events.begin() + static_cast<ptrdiff_t>(before));
        bwd->acked = 1;
    }
    // The next event was sent less than a round trip ago, so it too may begin a new train.
    if (bwd->acked < bwd->events.size() && bwd->events[bwd->acked].sendTime > now - rtt) {
        bwd->events[bwd->acked].first = true;
    }

    const double measured = before > 0 ? trainBytes : bytes;
    // Leaves out results that are too short and small to mean much. A single event must take over
    // 5 ms or be large enough, and events averaging 1024 bytes or less count only when data was
    // waiting. Outside the measuring and probing states the rate stays put.
    const bool used =
        (eventTime > 0.005 || measured > std::min(bwd->rate / 10, 16384.0) || trainLength > 1) &&
        (trainLength * 1024 < measured || event.backlogged) && bwd->state <= KbzBwdState::Probing;
    if (used) {
        // A slower result doesn't lower the rate. Slowing down is left to the drain steps, which
        // look at a run of events and not at one.
        bwd->rate =
            bwd->config.fixedRate > 0
                ? bwd->config.fixedRate
                : AtMostMaximum(*bwd,
                                AtLeastMinimum(
                                    *bwd, std::max(bwd->rate, before > 0 ? trainRate : eventRate)));
    }
    // Added after the weight was computed, so an event doesn't reduce its own influence.
    bwd->totalAckedBytes += event.bytes;
    if (bwd->config.fixedRate <= 0) {
        // Passes the time with the round trip in it, unlike `eventTime` above.
        StateStep(session, bwd, event, now - event.sendTime, rtt);
    }
    KbzTraceAckEvent(session,
                     {.rate = bwd->rate,
                      .trainLength = static_cast<uint32_t>(trainLength),
                      .now = now,
                      .startTime = event.sendTime,
                      .eventBytes = event.bytes,
                      .rtt = rtt,
                      .rateCache = bwd->targetRate,
                      .averageTime = bwd->averageTime,
                      .slowEvents = bwd->slowEvents,
                      .unackedEvents = static_cast<uint32_t>(bwd->events.size() - bwd->acked),
                      .busy = event.backlogged,
                      .multiplier = multiplier,
                      .used = used,
                      .idle = event.first,
                      .eventRate = eventRate,
                      .trainRate = trainRate,
                      .bigIncreases = bwd->bigIncreases,
                      .state = static_cast<uint32_t>(bwd->state),
                      .outstanding = OutstandingBytes(session)});
}

}  // namespace

void KbzBandwidthDetection_OnBytesAcked(KbzSession* session, uint32_t bytes) {
    KbzBandwidthDetection* const bwd = Detection(session);
    if (bwd == nullptr) {
        return;
    }
    KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) %s: %u\n", __func__, bytes);
    uint64_t left = bytes;
    // Spreads the bytes over the waiting events, oldest first. With events of 1000 and 500, an
    // acknowledgement of 1200 completes the first and leaves 300 missing of the second.
    while (left > 0 && bwd->acked < bwd->events.size()) {
        if (left < bwd->bytesUnacked) {
            bwd->bytesUnacked -= left;
            return;
        }
        left -= bwd->bytesUnacked;
        Estimate(session, bwd);
        // Estimate has moved the index and may have cut the list, so the next event is looked up
        // afresh.
        bwd->bytesUnacked = bwd->acked < bwd->events.size() ? bwd->events[bwd->acked].bytes : 0;
    }
    // More was acknowledged than recorded. The surplus is logged and taken from the allowance,
    // which stops at 0.
    if (left > 0) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Got extra ackBytes of %u out of %u allowed\n",
                "KbzBandwidthOnRecvAck", static_cast<uint32_t>(left),
                static_cast<uint32_t>(bwd->extraAckAllowance));
        bwd->extraAckAllowance -= std::min(bwd->extraAckAllowance, left);
    }
}

// ---- The budget ------------------------------------------------------------------------------

uint64_t KbzBandwidthComputeBytesToSend(KbzSession* session, KbzDispatchContext reason,
                                        const std::optional<KbzNetworkStats>& stats) {
    const KbzBandwidthDetection* const bwd = Detection(session);
    // A rate measured by the transport goes before the library's own estimate.
    const double rate = stats.has_value() && stats->bandwidthBytesPerSecond > 0
                            ? stats->bandwidthBytesPerSecond
                            : KbzBandwidthDetection_GetRate(session, KBZ_RATE_MULTIPLIED |
                                                                         KBZ_RATE_AT_LEAST_MINIMUM |
                                                                         KBZ_RATE_AT_MOST_MAXIMUM);
    if (rate <= 0) {
        // No rate from either side: sending isn't limited, and the send period is left untouched.
        return kUnlimited;
    }
    KbzSendPeriod& period = session->send.period;
    uint64_t outstanding = OutstandingBytes(session);
    // The peer's acknowledgements haven't been counted, so the transport's figures are used. With
    // statistics this value only reaches the trace, since a new period is forced anyway.
    if (stats.has_value() && session->detection.bweAckedBytes == 0) {
        outstanding = static_cast<uint64_t>(stats->inFlightBytes) + stats->queuedBytes;
    }
    const bool mayRise =
        bwd == nullptr || bwd->config.maximumRate <= 0 || rate < bwd->config.maximumRate;
    // With nothing outstanding, waiting for the period to end would leave the line idle. At the
    // maximum rate that isn't allowed, because each early period brings a fresh budget and the
    // maximum would be exceeded.
    const bool forced = stats.has_value() || (outstanding == 0 && mayRise);

    const uint64_t now = KbzNowUs();
    const bool timed = reason <= KbzDispatchContext::PollThread;  // the period's own timer
    const uint64_t endUs = period.startUs + period.lengthUs;
    // A copy for the trace, as the period may be overwritten below.
    const KbzSendPeriod previous = period;
    uint64_t allowed;
    // The period's timer may fire a little early. The lead lets such a call open the next period
    // and not find the old one used up.
    const bool newPeriod = forced || now + (timed ? period.leadUs : 0) >= endUs;
    if (!newPeriod) {
        const uint64_t left = period.budget - std::min(period.budget, period.sentBytes);
        // Late in a period the remaining time limits the rest of the budget: of 10000 bytes 4000
        // are sent, but at 1000000 per second and with 2 ms to go only 2000 may follow. `endUs` is
        // after `now` here, so the difference can't wrap.
        allowed = std::min(left, static_cast<uint64_t>(rate * Seconds(endUs - now)));
    } else {
        // The lead carries over; fields not named here, such as the bytes sent, start afresh.
        period = {.startUs = now,
                  .lengthUs = KbzGetSchedulePeriodUs(session, rate),
                  .rate = rate,
                  .leadUs = period.leadUs};
        const double bytes = rate * Seconds(period.lengthUs);
        // A transport that measures itself gets twice the amount, and what it still has queued is
        // taken off below. At 10000 bytes per period with 5000 queued, 15000 may be sent.
        period.budget = stats.has_value()
                            ? std::max(static_cast<uint64_t>(2 * bytes), kMinStatsBudget)
                            : static_cast<uint64_t>(bytes);
        // Even at a very low rate the budget covers one quantum of the send tree.
        period.budget = std::max(period.budget, KbzSendTreeQuantum(session));
        if (bwd != nullptr && bwd->state <= KbzBwdState::Probing) {
            // Measuring needs some traffic, so slow sessions get a least amount while they measure
            // or probe.
            period.budget = std::max(period.budget, bwd->config.minProbePeriodBytesToSend);
        }
        allowed = period.budget;
    }
    if (stats.has_value()) {
        // Taking off no more than is allowed keeps the unsigned value from wrapping when the queue
        // is longer than the budget.
        allowed -= std::min<uint64_t>(allowed, stats->queuedBytes);
        KbzTraceGetNwStats(session, *stats, allowed);
    }
    KbzTraceSendPeriod(session, newPeriod,
                       {.nowUs = now,
                        .previous = previous,
                        .missedUs = now > endUs ? now - endUs : 0,
                        .outstanding = outstanding,
                        .reason = reason,
                        .bytesToSend = allowed});
    return allowed;
}

// ---- Log settings ----------------------------------------------------------------------------

extern "C" {
int32_t gCurLogLevel = 0;  // 0: not read yet
int32_t gCurMemLogLevel = 0;
bool gLogPerfData = false;
int32_t gLogIntervalSec = 10;
bool gKbzCfgUseNative = false;
}

namespace {

// The place of the first name that begins with the value, from 1 on; at most 10 characters count.
int32_t ParseName(std::string_view value, std::span<const std::string_view> names) {
    // A prefix is enough and case doesn't matter, so "inf" finds "info". A value longer than the
    // name doesn't match, and an empty one gives 0.
    value = value.substr(0, 10);
    for (size_t i = 0; i < names.size() && !value.empty(); i++) {
        if (value.size() <= names[i].size() &&
            strncasecmp(value.data(), names[i].data(), value.size()) == 0) {
            return static_cast<int32_t>(i) + 1;
        }
    }
    return 0;
}

}  // namespace

// The place in the list is the level, so the order of the names matters: "warn" gives 3 and "all"
// 7. 0 means unknown and leaves the choice to the caller.
int32_t KbzLogParseLevel(std::string_view value) {
    static constexpr std::string_view kNames[] = {"fatal", "error", "warn", "info",
                                                  "debug", "trace", "all"};
    return ParseName(value, kNames);
}

// Turns the place into the KBZ_MEM_LOG constants; 0 again means unknown.
int32_t KbzLogParseMemLevel(std::string_view value) {
    static constexpr std::string_view kNames[] = {"all", "none"};
    const int32_t place = ParseName(value, kNames);
    return place == 0 ? 0 : place == 1 ? KBZ_MEM_LOG_ALL : KBZ_MEM_LOG_NONE;
}

void KbzLogLoadConfig() {
    // A level other than 0 shows that the settings were read, so later calls do nothing.
    if (gCurLogLevel != 0) {
        return;
    }
    const auto getName = [](const char* key) {
        return ConfigDB_GetString("", "%s.%s", "kbz", key).value_or("");
    };
    const int32_t memLevel = KbzLogParseMemLevel(getName("memLogLevel"));
    gCurMemLogLevel = memLevel != 0 ? memLevel : KBZ_MEM_LOG_NONE;
    // At least one second, also when 0 or a negative number is configured.
    gLogIntervalSec = std::max(1, ConfigDB_GetInt32(10, "%s.%s", "kbz", "perfDataIntervalSec"));
    gLogPerfData = ConfigDB_GetBool(false, "%s.%s", "kbz", "logPerfData");
    const int32_t level = KbzLogParseLevel(getName("logLevel"));
    // Set after the other settings, because this value marks them as read. An unknown or missing
    // name gives the info level.
    gCurLogLevel = level != 0 ? level : static_cast<int32_t>(KBZ_LOG_INFO);
    if (gLogPerfData) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Starting performance data logging at %d seconds intervals\n",
                gLogIntervalSec);
        KbzPerfLogStart();
    }
}

// True for the first call only: the exchange returns the old value and leaves the flag set.
bool KbzCfgSetUseNative() { return !std::exchange(gKbzCfgUseNative, true); }
