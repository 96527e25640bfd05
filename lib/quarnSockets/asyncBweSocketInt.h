// The record of an estimating socket, and the calls between the files that work on it. Private to
// this directory.
//
//     asyncBweSocket.cc        the socket: queue, pacing, receiving, timers
//     asyncBweSocketPacket.cc  words on the wire, and the books about packets
//     asyncBweSocketCC.cc      rate and window
//
// Everything runs with the socket's lock held. The last two do no I/O and have no clock: `now` is
// in seconds of the monotonic clock. Bandwidths are bytes per second, windows and pacing rates
// count packets.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "lib/asyncsocket/asyncSocketKind.h"
#include "lib/quarnSockets/asyncBweSocket.h"

inline constexpr uint32_t kBweRingSlots = 2048;               // a power of two
inline constexpr uint32_t kBweMaxWindow = kBweRingSlots - 1;  // packets on their way
inline constexpr uint32_t kBweBurstBytes = 65200;             // most that is sent at once
inline constexpr uint32_t kBweMaxPacketSize = 4095;           // as the wire can tell
inline constexpr double kBweMinBandwidth = 7000;

// Whether a sequence number comes before another, around the end of the numbers.
inline bool BweSeqBefore(uint32_t a, uint32_t b) { return static_cast<int32_t>(a - b) < 0; }

// ---- Packets ---------------------------------------------------------------------------------

// Why less may have been sent than the line bears. A sample of the rate that was taken meanwhile
// only counts when it is high.
enum BweLimit : int {
    BweLimitApplication = 0,  // there was nothing more to send
    BweLimitWindow = 1,       // the window was full
    BweLimitProbeRtt = 2,     // the line was emptied to measure its round trip
    BweLimits = 3,
};

// The newest acknowledged packet.
struct BweAckPoint {
    double sendTime = 0;
    double ackTime = 0;  // 0: none since the line was last empty
    uint64_t bytesSent = 0;
    uint32_t seq = 0;  // 0: none ever
};

struct BwePacketInfo {
    double sendTime = 0;
    uint64_t bytesSent = 0;       // of all packets up to this one
    uint32_t inFlightBefore = 0;  // packets on their way when it was sent
    std::array<bool, BweLimits> limited = {};
    BweAckPoint previous;  // what was acknowledged when it was sent
};

// What a line delivered between two acknowledged packets.
struct BweRateSample {
    uint32_t seq;  // the later packet
    uint32_t seqSpan;
    uint64_t deliveredBytes;
    double rate;
    std::array<bool, BweLimits> limited;
};

// Packets that the peer acknowledges. They are numbered from 1 on both ends; the numbers aren't on
// the wire, since the transport loses nothing and keeps the order.
struct BweFlight {
    uint32_t lastSent = 0;
    uint32_t lastAcked = 0;
    uint64_t bytesSent = 0;
    uint64_t bytesAcked = 0;
    uint32_t largestSpan = 0;  // most packets that were on their way at once
    BweAckPoint newest;
    // While set, packets are sent as limited; until one after `endSeq` is acknowledged.
    struct {
        bool set = false;
        uint32_t endSeq = 0;
    } limits[BweLimits];
    std::array<BwePacketInfo, kBweRingSlots> packets;  // by number, modulo the size

    uint32_t InFlight() const { return lastSent - lastAcked; }
    BwePacketInfo& At(uint32_t seq) { return packets[seq % kBweRingSlots]; }
};

// Words that wait to be sent.
struct BweOwed {
    uint32_t acks = 0;  // in packets
    uint32_t probeAcks = 0;
    uint32_t probes = 0;

    bool Any() const { return acks + uint64_t{probeAcks} + probes > 0; }
};

struct BweSegment {
    const uint8_t* data;
    size_t length;
};

// The stream from the peer, which may be cut anywhere.
struct BweParser {
    bool inPayload = false;
    bool wantsAck = false;   // the packet whose payload is coming
    size_t payloadLeft = 0;  // of it
    bool haveFirst = false;  // the first byte of a word came alone
    uint8_t first = 0;
    std::vector<BweSegment> segments;  // payload in the receive buffer
    size_t segment = 0;                // the one that is read next
    size_t offset = 0;                 // in it
    size_t unread = 0;                 // bytes in all of them
};

struct BweCounters {
    uint64_t dataSent, dataReceived;  // packets
    uint64_t acksSent, acksReceived;  // packets
    uint64_t bytesSent, bytesReceived;
    uint32_t probesSent, probesReceived;
    uint32_t probeAcksSent, probeAcksReceived;
    uint32_t keepAlives;
};

// ---- Congestion control ----------------------------------------------------------------------

// The least or largest value of the last while, kept in three samples instead of a history: the
// best one, and the two that take over when it is too old.
class BweWindowedFilter {
  public:
    enum class Keep { Least, Largest };

    BweWindowedFilter(Keep keep, double windowSeconds) : keep_(keep), window_(windowSeconds) {}
    void Reset(double value, double time) { best_ = second_ = third_ = {value, time}; }
    void Update(double value, double now);
    double Value() const { return best_.value; }

  private:
    struct Sample {
        double value = 0;
        double time = 0;
    };
    bool IsAsGood(double value, const Sample& than) const {
        return keep_ == Keep::Least ? value <= than.value : value >= than.value;
    }

    Keep keep_;
    double window_;
    Sample best_, second_, third_;
};

enum class BweMode {
    Startup,     // sends ever faster until the rate stops growing
    Drain,       // empties the queue that this has built up
    ProbeBw,     // keeps the rate, and now and then tries a little more
    ProbeRtt,    // nearly empties the line to measure its round trip
    AppLimited,  // the estimate is old, because the owner sends too little
};

struct BweCC {
    BweMode mode = BweMode::Startup;
    BweMode previousMode = BweMode::Startup;
    BweMode modeBeforeThat = BweMode::Startup;

    // Round trips, clamped; the second from packets that met a short queue.
    BweWindowedFilter shortRtt{BweWindowedFilter::Keep::Least, 10};
    BweWindowedFilter longRtt{BweWindowedFilter::Keep::Least, 20};
    double latestRtt = 0;
    double minRtt = 0;  // smoothed
    double rttDeviation = 0;
    double rttThreshold = 0;  // longer ones tell of a queue
    double minRttTime = 0;    // when the line was last emptied for it

    BweWindowedFilter inFlight{BweWindowedFilter::Keep::Least, 10};
    BweWindowedFilter delivery{BweWindowedFilter::Keep::Largest, 2};
    BweWindowedFilter cleanDelivery{BweWindowedFilter::Keep::Largest, 2};  // without ProbeRtt
    double bandwidth = 0;                                                  // the estimate
    double lastSampleTime = 0;
    double lastRefreshTime = 0;

    // A round trip is full when the line had enough to do in it. Several of them since the
    // reference was taken, without a rate that is a quarter higher, mean that there is no more.
    std::optional<uint32_t> tripStart;  // a packet whose acknowledgement ends the trip
    bool tripIsFull = false;
    uint32_t fullTrips = 0;
    uint32_t referenceTrips = 0;
    double referenceRate = 0;

    // ProbeRtt. `drained` decides when a probe goes out; the peer is told what is true when a word
    // is written.
    std::optional<uint32_t> probeRttEnd;  // a packet after this one ends it
    bool probesRtt = false;               // as the peer is told
    bool drained = false;
    bool peerProbesRtt = false;
    bool peerDrained = false;

    // The phases of ProbeBw.
    double phaseGain = 1;
    int phase = 0;
    int32_t cycleOffset = 0;
    uint32_t phaseEnd = 0;

    double appLimitedGain = 1;

    // What follows from all this, in packets.
    double product = 0;    // what fits on the line: bandwidth times round trip
    double variation = 0;  // what a varying round trip adds
    double target = 2;
    double window = 2;
    double pacingGain = 1;
};

// Round trips for time-outs.
struct BweRto {
    bool started = false;
    double rawRtt = 0;
    double rawVariance = 0;
    double rtt = 0.1;  // the same, clamped
    double variance = 0.025;
    double timeout = 1;
};

struct BwePacing {
    double rate = 20;
    double credit = 0;
    double cap = 0;
    double creditTime = 0;
    double interval = 0;  // between drains, smoothed
    uint32_t capHits = 0;
    uint32_t transportFull = 0;
};

// ---- The socket ------------------------------------------------------------------------------

struct BweSendRequest {
    const void* buffer;
    int length;
    int consumed;  // bytes that are in packets
    AsyncSocketSendFn sendFn;
    void* clientData;
};

struct AsyncBweSocket : AsyncSocket {
    AsyncSocket* transport = nullptr;  // null once closed
    AsyncBweSocketOptions options;
    uint32_t packetSize = 1210;  // from the options
    int flushOnCloseMs = 0;
    bool sendLowLatency = false;

    std::deque<BweSendRequest> queue;
    uint64_t unsentBytes = 0;     // of the queue
    uint32_t transportSends = 0;  // buffers that the transport has
    bool waitsForRoom = false;    // until one of them comes back
    bool draining = false;
    bool pacingArmed = false;  // with a reference

    std::array<uint8_t, 65536> receiveBuffer;
    bool receivePosted = false;  // on the transport; never while `parser` has unread payload
    bool delivering = false;

    // Estimation runs while receivePosted, and has a timer of its own.
    bool estimating = false;
    bool unmeasuredLogged = false;  // that data went out before it ran
    double estimationStart = 0;     // earlier packets aren't measured
    bool refreshPending = false;
    double lastCheckTime = 0;
    double lastSendTime = 0;  // of a packet or probe
    double lastDataSendTime = 0;
    double lastReceiveTime = 0;
    double nextStatsTime = 0;
    double quietUntil = 0;
    double ackedRateTime = 0;
    uint64_t ackedRateBytes = 0;
    double ackedRateKbps = 0;

    BweParser parser;
    BweOwed owed;
    double probeSendTime = 0;  // 0: no probe on its way
    BweFlight flight;
    BweCounters counters = {};
    uint32_t badAcks = 0;  // logged, throttled
    BwePacing pacing;
    BweRto rto;
    BweCC cc;
};

// A line of the log that begins with the socket's id and descriptor.
void BweLog(AsyncBweSocket* sock, int level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// ---- asyncBweSocketPacket.cc -----------------------------------------------------------------

inline constexpr size_t kBweWordSize = 2;

// Writes owed words while there is room; returns the bytes written.
size_t BweComposeControlWords(AsyncBweSocket* sock, std::span<uint8_t> room, double now);
// Writes the word before a packet's payload.
void BweComposeDataHeader(AsyncBweSocket* sock, uint8_t* to, size_t length, bool wantsAck);
// Takes what the transport received. Payload stays where it is, and `parser` points to it.
void BweParseReceived(AsyncBweSocket* sock, std::span<const uint8_t> bytes, double now);

void BwePacketSent(AsyncBweSocket* sock, uint32_t size, double now);
void BwePacketAcked(AsyncBweSocket* sock, uint32_t count, double now);
// How many bytes may be sent now, in whole packets. UINT32_MAX while nothing is measured.
uint32_t BweSendAllowance(AsyncBweSocket* sock);
void BweSetLimited(AsyncBweSocket* sock, BweLimit limit);

// ---- asyncBweSocketCC.cc ---------------------------------------------------------------------

void BweCCInit(AsyncBweSocket* sock, double now);
void BweCCOnSend(AsyncBweSocket* sock, double now);
// `count` packets up to `lastAcked` were acknowledged.
void BweCCOnAck(AsyncBweSocket* sock, uint32_t count, uint32_t lastAcked,
                const std::optional<BweRateSample>& sample, double now);
void BweRtoUpdate(AsyncBweSocket* sock, double rtt);
enum class BweRttSource { Packet, Probe };
void BweMinRttUpdate(AsyncBweSocket* sock, uint32_t inFlightBefore, BweRttSource source, double rtt,
                     double now);
void BwePeerFlags(AsyncBweSocket* sock, bool probesRtt, bool drained, double now);
// Forgets old rates step by step. True while there is something left to forget.
bool BweCCRefresh(AsyncBweSocket* sock, double now);
// True when a probe is due now.
bool BweCCKeepAlive(AsyncBweSocket* sock, double now);
uint32_t BweCCWindow(const AsyncBweSocket* sock);
bool BweCCIsDrained(const AsyncBweSocket* sock);    // few enough packets on their way for ProbeRtt
double BweCCBandwidth(const AsyncBweSocket* sock);  // for statistics
void BweCCLogLine(AsyncBweSocket* sock);
