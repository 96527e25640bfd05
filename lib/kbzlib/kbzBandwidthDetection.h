// What the line bears: round trips and the sending rate, measured from the session's own traffic,
// and the budget that follows for the scheduler.
//
// Each send of payload is an event. The peer acknowledges bytes; how long an event took, and how
// many bytes were acknowledged together, gives the rate. A state machine tries higher rates
// (probing), keeps to one that holds (monitoring) and lets a backlog drain. Rates are bytes a
// second.
//
// All calls need the session lock. Without detection (not started yet, switched off, or a session
// that measures otherwise) they do nothing and answer 0.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "lib/kbzlib/kbzSession.h"

struct KbzBwdEvent {
    uint32_t bytes;
    bool first;       // nothing was unacknowledged before it
    bool backlogged;  // more was waiting to be sent
    double sendTime;  // seconds
};

// Settings, with the prefix "kbz.".
struct KbzBwdConfig {
    double bandwidthMultiplier = 2;
    uint32_t rttIntervalMS = 2000;
    uint32_t rttHistorySize = 30;
    double minimumRate = 20000;
    double maximumRate = 0;  // 0: none
    double fixedRate = 0;    // 0: none
    uint32_t eventHistorySize = 2000;
    uint32_t stableEventCountThreshold = 50;
    double bandwidthProbeMultiplier = 1.4;
    uint64_t probeIntervalUS = 10'000'000;
    uint64_t rateReduceProbeIntervalUS = 5'000'000;
    double probeRateReduction = 0.8;
    int32_t averageEventSendTimeMaxIncrease = 2;
    uint32_t minAverageEventTimeSize = 500;
    uint32_t statsLoggingPeriodSec = 20;  // 0: no statistics
    uint32_t maxEventSendTimeIncrease = 20;
    uint32_t initialEventSendTimeAvgWeightThreshold = 20;
    uint32_t initialProbeEventCount = 30;
    bool lowBwProbeEnabled = true;
    double lowBwProbeRateFloor = 65536;
    uint32_t lowBwProbeMsgLen = 65536;
    uint32_t lowBwProbeMsgCount = 1;
    uint32_t lowBwProbeSendPeriodMs = 100;
    uint32_t lowBwProbeMinPeriodMs = 30000;
    uint64_t minProbePeriodBytesToSend = 512;
    uint32_t maxEventSendTimeIncreaseThreshold = 5;
};
KbzBwdConfig KbzBandwidthReadConfig();  // without the session lock

enum class KbzBwdState : uint8_t {
    Measuring = 0,
    ProbingBandwidth = 1,  // with bandwidthMultiplier
    Probing = 2,           // with bandwidthProbeMultiplier
    Monitoring = 3,
    Draining = 4,
};

struct KbzBandwidthDetection {
    KbzBwdConfig config;
    bool started = false;
    KbzBwdState state = KbzBwdState::Measuring;
    bool reduced = false;  // the last drain came from monitoring
    double rate = 125000;
    double targetRate = 0;
    double probeFloorRate = 0;

    std::vector<KbzBwdEvent> events;  // oldest first
    size_t acked = 0;                 // of them
    uint64_t bytesUnacked = 0;        // of the oldest event that isn't acknowledged
    uint64_t totalAckedBytes = 0;
    uint64_t extraAckAllowance = 0;
    double lastMaxMsgsOutLog = 0;

    double averageTime = -1;  // seconds; -1: none yet
    double savedAverageTime = -1;
    uint32_t initialWeights = 0;
    uint32_t remainingInitialEvents = 0;
    uint32_t slowEvents = 0;
    uint32_t bigIncreases = 0;
    double firstBigIncrease = 0;

    uint64_t probeEndUS = 0;
    uint64_t nextLowBwProbeUS = 0;
    bool lowBwProbeAllowed = true;

    uint64_t rttSendTimeUS = 0;  // 0: no request is on its way
    std::vector<uint32_t> rttHistory;
    size_t rttIndex = 0;

    KbzRef<KbzChannel> probeChannel;  // kbzProbe.cc
    uint32_t probeMessagesLeft = 0;
};

void KbzEnableBandwidthEstimation(KbzSession* session);
void KbzDisableBandwidthEstimation(KbzSession* session);

enum KbzBwdRateFlags : uint32_t {
    KBZ_RATE_MULTIPLIED = 1,  // by the multiplier of the state
    KBZ_RATE_AT_LEAST_MINIMUM = 2,
    KBZ_RATE_AT_MOST_MAXIMUM = 4,
};
double KbzBandwidthDetection_GetRate(KbzSession* session, uint32_t flags);
double KbzBandwidthDetection_GetTargetRate(KbzSession* session);
// 4294.967295 seconds before the first sample.
double KbzBandwidthDetection_GetMinRtt(KbzSession* session);
void KbzBandwidthDetection_OnBytesSent(KbzSession* session, uint32_t bytes);
void KbzBandwidthDetection_OnBytesAcked(KbzSession* session, uint32_t bytes);
// The peer's question is answered in any case.
void KbzBandwidthDetection_OnRttRequest(KbzSession* session);
void KbzBandwidthDetection_OnRttAck(KbzSession* session);

enum class KbzBwdOption { MinimumRate, MaximumRate, AllowLowBwProbe, ExtraAckBytes };
int32_t KbzBandwidthDetection_SetOption(KbzSession* session, KbzBwdOption option, double value);

// How many bytes of the channels may be sent now. `stats` are those of a transport that measures
// its line itself.
uint64_t KbzBandwidthComputeBytesToSend(KbzSession* session, KbzDispatchContext reason,
                                        const std::optional<KbzNetworkStats>& stats);

// ---- The low-bandwidth probe: kbzProbe.cc ----------------------------------------------------
//
// Filler on a channel of its own, for lines with too little traffic to be measured. Both ends have
// the channel from the start, without opening it; the receiver only drops what comes.

void KbzProbeInit(KbzSession* session);
void KbzProbeStart(KbzSession* session);
void KbzProbeStop(KbzSession* session);
void KbzProbeUninit(KbzSession* session);

// ---- The library's log settings --------------------------------------------------------------

inline constexpr int32_t KBZ_MEM_LOG_NONE = 1;
inline constexpr int32_t KBZ_MEM_LOG_ALL = 2;
extern "C" int32_t gCurMemLogLevel;
extern "C" bool gLogPerfData;
extern "C" int32_t gLogIntervalSec;
extern "C" bool gKbzCfgUseNative;

void KbzLogLoadConfig();  // once; with "kbz.logPerfData" it starts the performance log
// 0 when the beginning of no name agrees.
int32_t KbzLogParseLevel(std::string_view value);
int32_t KbzLogParseMemLevel(std::string_view value);
bool KbzCfgSetUseNative();
