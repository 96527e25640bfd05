// Trace files: comma-separated rows for a spreadsheet or sqlite3, one file for each question, and
// the periodic performance line.
//
// "kbz.debugTraceFlags" chooses the files of a session, which lie in "kbz.debugTraceFolder" or the
// user's private temporary folder. Those up to 0x40 belong to bandwidth detection and aren't
// written where it is off. The calls need the session lock, and do nothing for a file that isn't
// open.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>

#include "lib/kbzlib/kbzSession.h"

enum KbzTraceFlags : uint32_t {
    KBZ_TRACE_RTT = 0x1,
    KBZ_TRACE_SEND_PERIOD = 0x2,
    KBZ_TRACE_SEND_NEW_PERIOD = 0x4,
    KBZ_TRACE_SEND_POLL = 0x8,
    KBZ_TRACE_SEND_COMPLETION = 0x10,
    KBZ_TRACE_ACK_EVENT = 0x20,
    KBZ_TRACE_MSG_DISPATCH = 0x40,
    // Also the messages of the channels whose own "debugTraceFlags" have it.
    KBZ_TRACE_SEND_RECV = 0x80,
    KBZ_TRACE_GET_NW_STATS = 0x200,
    KBZ_TRACE_CHAN_NW_STATS = 0x400,
};

struct KbzTraceFiles {
    struct Close {
        void operator()(FILE* file) const { fclose(file); }
    };
    std::map<uint32_t, std::unique_ptr<FILE, Close>> files;  // by flag
};

void KbzTraceOpenFiles(KbzSession* session);  // before others know the session
void KbzTraceCloseFiles(KbzSession* session);

void KbzTraceRtt(KbzSession* session, uint64_t rttUs);
// A message ("msg send", "msg recv") or a whole block of the transport ("tp send", "tp recv").
void KbzTraceSendRecv(KbzSession* session, const char* action, const char* channel,
                      const void* data, size_t length);
void KbzTraceMsgDispatch(KbzSession* session, size_t sentBytes, uint32_t usefulBytes);
void KbzTraceSendPoll(KbzSession* session, const char* action, uint64_t timeoutUs);
void KbzTraceSendCompletion(KbzSession* session, const KbzSendContext& context);

struct KbzAckEventRow {
    double rate;
    uint32_t trainLength;
    double now;
    double startTime;
    uint32_t eventBytes;
    double rtt;
    double rateCache;
    double averageTime;
    uint32_t slowEvents;
    uint32_t unackedEvents;
    bool busy;
    double multiplier;
    bool used;
    bool idle;
    double eventRate;
    double trainRate;
    uint32_t bigIncreases;
    uint32_t state;
    uint64_t outstanding;
};
void KbzTraceAckEvent(KbzSession* session, const KbzAckEventRow& row);

struct KbzSendPeriodRow {
    uint64_t nowUs;
    KbzSendPeriod previous;
    uint64_t missedUs;
    uint64_t outstanding;
    KbzDispatchContext reason;
    uint64_t bytesToSend;
};
void KbzTraceSendPeriod(KbzSession* session, bool newPeriod, const KbzSendPeriodRow& row);

// A budget that comes from the transport's own statistics, for the session and each channel that
// waits.
void KbzTraceGetNwStats(KbzSession* session, const KbzNetworkStats& stats, uint64_t bytesToSend);

// Local time with its offset from UTC: "2026-03-01T09:05:07.250+01:00", or "...Z".
std::string KbzTraceTimestamp(bool withMs);

// ---- The performance log ---------------------------------------------------------------------

inline constexpr uint32_t kKbzPerfSlots = 3;
struct KbzPerfSlot {
    double inBps;
    double sendBps;
    uint64_t inQueueBytes;
    uint64_t sendQueueBytes;
    uint64_t msgSchedulePeriodAvg;  // microseconds
    uint64_t bandwidthAvg;
    uint64_t maxInFlightAvg;
    uint64_t bytesToSendAvg;
    uint64_t inFlightBytesAvg;
    uint64_t rttAvg;  // microseconds
};
// One writer and one reader: the reader takes the slot behind readIndex unless the writer is there.
struct KbzPerfRing {
    std::atomic<uint32_t> readIndex;
    std::atomic<uint32_t> writeIndex;
    KbzPerfSlot slots[kKbzPerfSlots];
};
extern "C" KbzPerfRing gSessionPerf;
inline uint32_t KbzPerfRingNext(uint32_t index) { return (index + 1) % kKbzPerfSlots; }

// A session's numbers since it was last asked, `periodSec` ago.
void KbzPerfRingAdd(KbzSession* session, uint32_t periodSec);
void KbzPerfLogStart();
void KbzPerfLogStop();  // waits for the thread; does nothing when there is none
