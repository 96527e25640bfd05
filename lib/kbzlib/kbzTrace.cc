/*
 * Writes a session's trace rows to CSV files and a periodic performance line to the log.
 * KbzTraceOpenFiles opens the files chosen by the session's flags and puts them in a map in
 * session->detection.trace; each row function looks its file up there through Get, and does
 * nothing if it isn't found. A row must match the columns of its header in kFiles, so a format and
 * its header change together. The performance log is separate: KbzPerfRingAdd puts a session's
 * numbers into a global ring, and a thread run between KbzPerfLogStart and KbzPerfLogStop takes
 * them out and logs them.
 */
#include "lib/kbzlib/kbzTrace.h"

#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "lib/file/file.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"

// ---- Files -----------------------------------------------------------------------------------

namespace {

// Shared by the two send period files, since KbzTraceSendPeriod writes both with the same format.
// The first two columns come from KbzTraceWrite, the other 19 from the row itself.
constexpr char kSendPeriodHeader[] =
    "Ticks (us), Thread Id, Start, Elapsed (us), Duration (us), Duration Slop (us), Rate (Bps), "
    "Max "
    "Bytes, Sent Bytes, Control Sent Bytes, Bandwidth Multiplier, Deadline Missed, Outstanding, "
    "Trigger, Remaining, Previous Sent Bytes, Previous Sent Ctrl Bytes, Bytes to Send, Data "
    "Queued, "
    "Send Thread, Send Command\n";

// One row for each file that can be opened. A new file needs its flag here, or Get never finds it,
// and the flag's numeric value matters too: KbzTraceOpenFiles compares it with
// KBZ_TRACE_MSG_DISPATCH to tell which files depend on bandwidth detection.
constexpr struct {
    uint32_t flag;
    const char* name;
    const char* header;
    const char* failure;
} kFiles[] = {
    {KBZ_TRACE_RTT, "rtt-history", "Ticks (us), Thread Id, RTT (us)\n",
     "KBZ: Failed to open RTT history trace file\n"},
    {KBZ_TRACE_SEND_PERIOD, "dispatch-send-period-history", kSendPeriodHeader,
     "KBZ: Failed to open send dispatch period history trace file\n"},
    {KBZ_TRACE_SEND_NEW_PERIOD, "dispatch-send-new-period-history", kSendPeriodHeader,
     "KBZ: Failed to open send dispatch new period history trace file\n"},
    {KBZ_TRACE_SEND_POLL, "dispatch-send-poll-history",
     "Ticks (us), Thread Id, Period Start, Action, Command, Timeout (us), Reason, Deadline Missed "
     "(us)\n",
     "KBZ: Failed to open send dispatch poll history trace file\n"},
    {KBZ_TRACE_SEND_COMPLETION, "send-completion-history",
     "Ticks (us), Thread Id, Period Start, Batch, Start, Queued Duration (us), Complete Duration "
     "(us)\n",
     "KBZ: Failed to open send completion history trace file\n"},
    {KBZ_TRACE_ACK_EVENT, "ack-event-history",
     "Ticks (us), Thread Id, Rate, Train Length, Now, Start Time, Event Bytes, RTT,Rate "
     "Cache,Event "
     "Send Time Avg,Stable Event Count,Unacked Events,Busy,Bandwidth Multiplier,Event Used, Event "
     "Idle, Event Rate, Train Rate, Max Event Send Time Increase Stable Event Count, State, "
     "Unacked "
     "Bytes\n",
     "KBZ: Failed to open ack event history trace file\n"},
    {KBZ_TRACE_MSG_DISPATCH, "msg-dispatch-history",
     "Ticks (us), Thread Id, Sent Bytes, Useful Sent Bytes\n",
     "KBZ: Failed to open message dispatch history trace file\n"},
    {KBZ_TRACE_SEND_RECV, "send-recv-history",
     "Ticks (us), Thread Id, Time, Period Start, Action, Channel, Bytes, Dump\n",
     "KBZ: Failed to open send and recv history trace file\n"},
    {KBZ_TRACE_GET_NW_STATS, "XBe-GetNwStats-history",
     "Ticks (us), Thread Id, Time, KbzXBeGetNwStatsQueryReason, CanXBeEstimateBw, "
     "xBeBwRateBytesPerSecond, Dispatch Period, bytesToSend\n",
     "KBZ: Failed to open XBe  getNetworkStats history trace file\n"},
    {KBZ_TRACE_CHAN_NW_STATS, "chan-NwStats-history",
     "Ticks (us), Thread Id, Time, ChanName, ChanState, ChanCurrentQueuedBytes, "
     "CurrentBeSendSizeAvg, CanXBeEstimateBw, xBeBwRateBytesPerSecond, xBeQueuedBytes, "
     "xBeRttSeconds, xBeRttVarianceSeconds, allowedBwConsumption, "
     "allowedBwConsumptionPercentage\n",
     "KBZ: Failed to open channel network stats history trace file\n"},
};

// Bit of a session id that marks a shadow session; OpenFile takes the shadow's index from bits 24
// to 27 and the session number from the low 24 bits.
constexpr uint32_t kShadowSession = 0x40000000;

// Returns null if the name can't be expanded or the file can't be opened, and the caller reports
// it. An id of 0x42000007 gives "shadow-2-7" in the name, and an id of 7 gives "primary-0-7". The
// caller owns the file.
FILE* OpenFile(const std::string& folder, const KbzSession* session, const char* traceName) {
    const time_t now = time(nullptr);
    tm local;
    localtime_r(&now, &local);
    const auto id = static_cast<uint32_t>(session->sessionId);
    const bool shadow = (id & kShadowSession) != 0;
    std::string instance = session->instance->name;
    // A slash in the instance name would otherwise act as a directory separator in the path.
    std::ranges::replace(instance, '/', '_');
    // $PID is left for Util_ExpandString to fill in. Process id, instance, session and time of day
    // keep the files of different runs and peers apart, which matters because mode "w" empties a
    // file that already exists.
    const std::optional<std::string> name = Util_ExpandString(Str_AsprintfOrPanic(
        "zorvan-kbz-%s-%s-%d-%d-%s-$PID-%02d%02d%02d.csv", instance.c_str(),
        shadow ? "shadow" : "primary", shadow ? static_cast<int>(id >> 24 & 0xF) : 0,
        static_cast<int>(id & 0xFFFFFF), traceName, local.tm_hour, local.tm_min, local.tm_sec));
    if (!name.has_value()) {
        return nullptr;
    }
    const std::string path = folder + "/" + *name;
    FILE* const file = Posix_Fopen(path, "w");
    if (file != nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Tracing to %s\n", path.c_str());
    }
    return file;
}

// Null means that the row isn't wanted: either no files were opened for the session, or this one
// was not chosen or failed to open. The lookup uses find, because operator[] would add an empty
// entry for each missing flag.
FILE* Get(const KbzSession* session, uint32_t flag) {
    const KbzTraceFiles* const trace = session->detection.trace.get();
    if (trace == nullptr) {
        return nullptr;
    }
    const auto it = trace->files.find(flag);
    return it != trace->files.end() ? it->second.get() : nullptr;
}

// Text of the peer in a column of its own.
std::string Column(const char* text) {
    // Commas, quotes and control characters would shift or break the columns, so "test,odd"
    // becomes "test_odd". The test for c >= 0 keeps the bytes of UTF-8 text, which are negative
    // where char is signed and would otherwise count as control characters.
    std::string column = text;
    std::ranges::replace_if(
        column, [](char c) { return c == ',' || c == '"' || (c >= 0 && c < ' '); }, '_');
    return column;
}

// Puts the time and the thread id, the first two columns of each header, before the caller's
// columns. The format must bring its own newline. Nothing is flushed here, so a row may stay in
// the stdio buffer until the caller flushes or the file is closed.
__attribute__((format(printf, 2, 3))) void KbzTraceWrite(FILE* file, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    fprintf(file, "%lu, %u, %s", KbzNowUs(), static_cast<uint32_t>(gettid()), text.c_str());
}

const char* TrueFalse(bool value) { return value ? "true" : "false"; }

}  // namespace

// With no flags set, detection.trace stays null and each later row call ends in Get. A file that
// fails to open costs only its own rows, as the loop goes on with the next.
void KbzTraceOpenFiles(KbzSession* session) {
    const KbzSessionConfig& config = session->config;
    if (config.debugTraceFlags == 0) {
        return;
    }
    const std::optional<std::string> folder =
        config.debugTraceFolder.has_value() ? config.debugTraceFolder : File_GetSafeTmpDir(true);
    if (!folder.has_value()) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Failed to open trace files, cannot get temporary directory\n");
        return;
    }
    session->detection.trace = std::make_unique<KbzTraceFiles>();
    for (const auto& row : kFiles) {
        // The flags up to KBZ_TRACE_MSG_DISPATCH are the ones that bandwidth detection feeds. With
        // flags 0xC0 and detection off, 0x40 is skipped and 0x80 is still opened.
        if ((config.debugTraceFlags & row.flag) == 0 ||
            (row.flag <= KBZ_TRACE_MSG_DISPATCH && config.disableBandwidthDetection)) {
            continue;
        }
        FILE* const file = OpenFile(*folder, session, row.name);
        if (file == nullptr) {
            KBZ_LOG(KBZ_LOG_WARN, "%s", row.failure);
            continue;
        }
        fputs(row.header, file);
        // The map takes ownership here, and its deleter calls fclose.
        session->detection.trace->files[row.flag].reset(file);
    }
}

// Dropping the map closes each file and writes out what is still buffered. Row calls that come
// later find no trace and do nothing.
void KbzTraceCloseFiles(KbzSession* session) { session->detection.trace = nullptr; }

std::string KbzTraceTimestamp(bool withMs) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    std::string text =
        Str_AsprintfOrPanic("%04d-%02d-%02dT%02d:%02d:%02d", local.tm_year + 1900, local.tm_mon + 1,
                            local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
    if (withMs) {
        text += Str_AsprintfOrPanic(".%03d", static_cast<int>(now.tv_nsec / 1'000'000));
    }
    // tm_gmtoff is in seconds east of UTC. An offset of -12600 gives -210 minutes, which prints as
    // "-03:30": the sign comes from the hours, and std::abs keeps a second one out of the minutes.
    const int minutes = static_cast<int>(local.tm_gmtoff / 60);
    return text + (minutes == 0
                       ? "Z"
                       : Str_AsprintfOrPanic("%+03d:%02d", minutes / 60, std::abs(minutes % 60)));
}

// ---- Rows ------------------------------------------------------------------------------------

void KbzTraceRtt(KbzSession* session, uint64_t rttUs) {
    if (FILE* const file = Get(session, KBZ_TRACE_RTT)) {
        KbzTraceWrite(file, "%d\n", static_cast<int>(rttUs));
    }
}

void KbzTraceSendRecv(KbzSession* session, const char* action, const char* channel,
                      const void* data, size_t length) {
    // Looked up first so that the hex text, costly for large blocks, is built only when there is a
    // file for it.
    FILE* const file = Get(session, KBZ_TRACE_SEND_RECV);
    if (file == nullptr) {
        return;
    }
    std::string hex;
    // Limits the dump and not the Bytes column: with a limit of 16, a message of 300 bytes shows
    // 300 in Bytes and its first 16 bytes in hex.
    const size_t shown = std::min<size_t>(length, session->config.debugTraceDumpLen);
    for (const uint8_t byte : std::span(static_cast<const uint8_t*>(data), shown)) {
        hex += Str_AsprintfOrPanic("%02hhx ", byte);
    }
    KbzTraceWrite(file, "%s, %lu, %s, %s, %u, %s\n", KbzTraceTimestamp(true).c_str(),
                  session->send.period.startUs, action, Column(channel).c_str(),
                  static_cast<uint32_t>(length), hex.c_str());
    // Flushed after each row, so the file is up to date even if the process ends abruptly, at the
    // price of a write for each message.
    fflush(file);
}

void KbzTraceMsgDispatch(KbzSession* session, size_t sentBytes, uint32_t usefulBytes) {
    if (FILE* const file = Get(session, KBZ_TRACE_MSG_DISPATCH)) {
        KbzTraceWrite(file, "%zu, %u\n", sentBytes, usefulBytes);
    }
}

void KbzTraceSendPoll(KbzSession* session, const char* action, uint64_t timeoutUs) {
    if (FILE* const file = Get(session, KBZ_TRACE_SEND_POLL)) {
        const KbzSendPeriod& period = session->send.period;
        const uint64_t now = KbzNowUs();
        // The period's deadline. With a start of 1000, a length of 500 and a present time of 1700,
        // the last column is 200; before the deadline it is 0, because the unsigned difference
        // would wrap.
        const uint64_t endUs = period.startUs + period.lengthUs;
        KbzTraceWrite(file, "%lu, %s, %s, %lu, %s, %lu\n", period.startUs, action,
                      session->send.command, timeoutUs, "budget spent",
                      now > endUs ? now - endUs : 0);
    }
}

void KbzTraceSendCompletion(KbzSession* session, const KbzSendContext& context) {
    if (FILE* const file = Get(session, KBZ_TRACE_SEND_COMPLETION)) {
        // Queued Duration is measured from the start of the current period. A block sent before
        // that period began completes with 0 there instead of a wrapped difference, while Complete
        // Duration still counts from its own send time.
        const uint64_t start = session->send.period.startUs;
        KbzTraceWrite(file, "%lu, %zu, %lu, %lu, %lu\n", start, context.bytes.size(),
                      context.sentUs, context.sentUs > start ? context.sentUs - start : 0,
                      KbzNowUs() - context.sentUs);
    }
}

void KbzTraceAckEvent(KbzSession* session, const KbzAckEventRow& row) {
    if (FILE* const file = Get(session, KBZ_TRACE_ACK_EVENT)) {
        // The values follow the header's order, which isn't grouped by meaning, so a new field has
        // to go to the same place in the header, the format and the arguments.
        KbzTraceWrite(file,
                      "%f, %u, %f, %f, %u, %f, %f, %f, %u, %u, %s, %f, %s, %s, %f, %f, %u, %u, "
                      "%lu\n",
                      row.rate, row.trainLength, row.now, row.startTime, row.eventBytes, row.rtt,
                      row.rateCache, row.averageTime, row.slowEvents, row.unackedEvents,
                      TrueFalse(row.busy), row.multiplier, row.used ? "TRUE" : "FALSE",
                      row.idle ? "TRUE" : "FALSE", row.eventRate, row.trainRate, row.bigIncreases,
                      row.state, row.outstanding);
    }
}

// Each call adds a row to the send period file, and one that begins a new period adds the same row
// to the new period file as well. The current period is read from the session, while the previous
// one comes in the row, so the session must already hold the period to be shown.
void KbzTraceSendPeriod(KbzSession* session, bool newPeriod, const KbzSendPeriodRow& row) {
    const KbzSendPeriod& period = session->send.period;
    // Takes a null file so that the two files can be chosen independently of each other.
    const auto write = [&](FILE* file) {
        if (file == nullptr) {
            return;
        }
        const uint64_t endUs = period.startUs + period.lengthUs;
        KbzTraceWrite(
            file,
            "%lu, %lu, %f, %f, %f, %u, %u, %u, %f, %ld, %u, %s, %f, %lu, %lu, %lu, %s, %s, "
            "%s\n",
            period.startUs, row.nowUs - period.startUs, static_cast<double>(period.lengthUs),
            static_cast<double>(period.leadUs), period.rate, static_cast<uint32_t>(period.budget),
            static_cast<uint32_t>(period.sentBytes), static_cast<uint32_t>(period.controlSentBytes),
            0.0, static_cast<long>(row.missedUs), static_cast<uint32_t>(row.outstanding),
            KbzDispatchContextName(static_cast<uint32_t>(row.reason)),
            endUs > row.nowUs ? static_cast<double>(endUs - row.nowUs) : 0.0,
            row.previous.sentBytes, row.previous.controlSentBytes, row.bytesToSend,
            TrueFalse(!session->send.tree.empty()), session->send.sending ? "running" : "waiting",
            session->send.command);
    };
    write(Get(session, KBZ_TRACE_SEND_PERIOD));
    if (newPeriod) {
        write(Get(session, KBZ_TRACE_SEND_NEW_PERIOD));
    }
}

void KbzTraceGetNwStats(KbzSession* session, const KbzNetworkStats& stats, uint64_t bytesToSend) {
    // A rate of 0 stands for no estimate: both files then show "false" in their CanXBeEstimateBw
    // column.
    const double rate = stats.bandwidthBytesPerSecond;
    if (FILE* const file = Get(session, KBZ_TRACE_GET_NW_STATS)) {
        KbzTraceWrite(file, "%s, %s, %s, %.2f, %.2f, %lu\n", KbzTraceTimestamp(true).c_str(),
                      KbzNwStatsQueryReasonName(4), TrueFalse(rate > 0), rate,
                      static_cast<double>(session->send.period.lengthUs), bytesToSend);
        fflush(file);
    }
    FILE* const file = Get(session, KBZ_TRACE_CHAN_NW_STATS);
    if (file == nullptr) {
        return;
    }
    // Sum of the priorities of the channels in the send tree, needed before any share can be
    // worked out. Each id in the tree must belong to a channel that still exists, since the result
    // of the lookup is used at once.
    double priorities = 0;
    for (const auto& [_, channelId] : session->send.tree) {
        priorities += KbzFindChannelById(session, channelId)->priority;
    }
    for (const auto& [_, channelId] : session->send.tree) {
        const KbzChannel* const channel = KbzFindChannelById(session, channelId);
        // With priorities 1 and 3 and a rate of 1000000, the channels are shown with 250000 and
        // 750000 bytes per second, or 25 and 75 percent. An empty tree gives no rows, so the
        // division isn't reached.
        const double share = channel->priority / priorities;
        KbzTraceWrite(file, "%s, %s, %s, %lu, %lu, %s, %.2f, %u, %.2f, %.2f, %.2f, %.2f\n",
                      KbzTraceTimestamp(true).c_str(), Column(channel->name.c_str()).c_str(),
                      KbzChannelStateName(channel->state), channel->queuedBytes,
                      channel->queuedBytes / std::max<size_t>(channel->queue.size(), 1),
                      TrueFalse(rate > 0), rate, stats.queuedBytes, stats.rttSeconds,
                      stats.rttVarianceSeconds, rate * share, 100 * share);
    }
    fflush(file);
}

// ---- The performance log ---------------------------------------------------------------------

extern "C" {
// The ring starts out empty: the slot behind readIndex is the one the writer fills next. The two
// indexes must never be equal, or the reader would hold the slot being written.
KbzPerfRing gSessionPerf = {.readIndex = 0, .writeIndex = 1, .slots = {}};
VThreadID gLogTID = 0;
// The lock and the condition variable exist only from KbzPerfLogStart to KbzPerfLogStop, and are
// null otherwise.
MXUserExclLock* gLogThreadLock = nullptr;
MXUserCondVar* gLogCondVar = nullptr;
bool gIsIxit = false;  // under gLogThreadLock: the thread is to end
}

// Runs on the writer's side of the ring, which takes no lock, so calls must not overlap even for
// different sessions.
void KbzPerfRingAdd(KbzSession* session, uint32_t periodSec) {
    if (!gLogPerfData) {
        return;
    }
    KbzSessionDetection& detection = session->detection;
    // Reads the old mark and moves it to the present total in one step. With 1000 bytes at the
    // last call, 5000 now and a period of 2 seconds, 4000 bytes are new and the rate is 2000 bytes
    // per second.
    const uint64_t sent =
        session->sentBytes - std::exchange(detection.perfSentBytes, session->sentBytes);
    const uint64_t recved =
        session->recvedBytes - std::exchange(detection.perfRecvedBytes, session->recvedBytes);
    uint64_t sendQueue = 0;
    uint64_t recvQueue = 0;
    for (const auto& [_, channel] : session->channels) {
        sendQueue += channel->queuedBytes;
        for (const auto& [_, message] : channel->pendingRecvMsgs) {
            recvQueue += message->length;
        }
    }
    const uint32_t index = gSessionPerf.writeIndex;
    gSessionPerf.slots[index] = {
        .inBps = static_cast<double>(recved) / std::max(periodSec, 1u),
        .sendBps = static_cast<double>(sent) / std::max(periodSec, 1u),
        .inQueueBytes = recvQueue,
        .sendQueueBytes = sendQueue,
        .msgSchedulePeriodAvg = session->send.period.lengthUs,
        .bandwidthAvg = static_cast<uint64_t>(KbzBandwidthDetection_GetRate(session, 0)),
        .maxInFlightAvg = session->send.maxInFlight,
        .bytesToSendAvg = session->send.period.budget,
        .inFlightBytesAvg =
            detection.bweSentBytes - std::min(detection.bweSentBytes, detection.bweAckedBytes),
        .rttAvg = static_cast<uint64_t>(KbzBandwidthDetection_GetMinRtt(session) * 1e6),
    };
    // The slot is filled before writeIndex moves on, so the reader sees only finished slots. If
    // the ring is full the index stays, and the next call overwrites the same slot: with readIndex
    // 0, the first call fills slot 1 and moves to 2, the second fills slot 2 but stays, because
    // the next index is 0.
    const uint32_t next = KbzPerfRingNext(index);
    if (next != gSessionPerf.readIndex) {
        gSessionPerf.writeIndex = next;
    }
}

namespace {

// Logs at most one slot each time it wakes, then waits up to gLogIntervalSec. The lock is held
// except during the wait, so a stop request can't slip in between the test of gIsIxit and the wait
// and have its signal lost.
void _LoggerThreadFunc(void* /*clientData*/) {
    ExclLockScope lock(gLogThreadLock);
    while (!gIsIxit) {
        const uint32_t next = KbzPerfRingNext(gSessionPerf.readIndex);
        if (next != gSessionPerf.writeIndex) {
            // Moving readIndex first claims the slot: the writer doesn't advance onto readIndex,
            // so the slot stays unchanged while it is logged.
            gSessionPerf.readIndex = next;
            const KbzPerfSlot& slot = gSessionPerf.slots[next];
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: [KBZ_PERF:01] InBps=%f   SendBps=%f   InQueueBytes=%lu   "
                    "SendQueueBytes=%lu   MsgSchedulePeriodAvg=%lu   BandwidthAvg=%lu   "
                    "MaxInFlightAvg=%lu   BytesToSendAvg=%lu   InFlightBytesAvg=%lu   RttAvg=%lu\n",
                    slot.inBps, slot.sendBps, slot.inQueueBytes, slot.sendQueueBytes,
                    slot.msgSchedulePeriodAvg, slot.bandwidthAvg, slot.maxInFlightAvg,
                    slot.bytesToSendAvg, slot.inFlightBytesAvg, slot.rttAvg);
        }
        MXUser_TimedWaitCondVarExclLock(gLogThreadLock, gLogCondVar,
                                        static_cast<uint32_t>(gLogIntervalSec) * 1000);
    }
}

}  // namespace

// Does nothing while a thread exists. gLogTID is tested without the lock, so start and stop calls
// must not overlap.
void KbzPerfLogStart() {
    if (gLogTID != 0) {
        return;
    }
    // Both must be there before the thread is created, since it takes the lock at once. If
    // creation fails they are destroyed again in reverse order, the condition variable before the
    // lock it was made from.
    gLogThreadLock = MXUser_CreateExclLock("KbzPerfLog", 0);
    gLogCondVar = MXUser_CreateCondVarExclLock(gLogThreadLock);
    gIsIxit = false;
    if (!VThread_CreateThread(_LoggerThreadFunc, nullptr, "KbzPerfLog", &gLogTID)) {
        MXUser_DestroyCondVar(std::exchange(gLogCondVar, nullptr));
        MXUser_DestroyExclLock(std::exchange(gLogThreadLock, nullptr));
    }
}

void KbzPerfLogStop() {
    if (gLogTID == 0) {
        return;
    }
    {
        // The lock is released before the thread is waited for. The thread needs it to return from
        // its wait, so holding it any longer would block both sides for good.
        ExclLockScope lock(gLogThreadLock);
        gIsIxit = true;
        MXUser_SignalCondVar(gLogCondVar);
    }
    // Only after the thread has ended can the condition variable and the lock go, as it uses both
    // until its last step.
    VThread_DestroyThread(std::exchange(gLogTID, 0));
    MXUser_DestroyCondVar(std::exchange(gLogCondVar, nullptr));
    MXUser_DestroyExclLock(std::exchange(gLogThreadLock, nullptr));
    // Makes KbzPerfRingAdd return early, now that nobody empties the ring.
    gLogPerfData = false;
}
