// What the log says about how well the guest keeps up ("timeTracker.periodicStats").
#include <algorithm>
#include <cmath>
#include <optional>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/vm.h"
#include "vmcore/time/timeTrackerInt.h"
#include "vmcore/vcpuProgress.h"

namespace {

enum Mode : int {
    MODE_STEP_BY_STEP = 0,  // apparent time stops at every deadline
    MODE_SMOOTH = 1,
    MODE_SMOOTHING = 2,
    MODE_FREE = 3,  // deadlines don't matter
    MODE_REAL_TIME = 4,
};

struct Report {
    int64_t apparentTime;
    uint64_t realNs;
    uint64_t catchupLimited;
};
std::optional<Report> last;

Mode GetMode() {
    return ttpriv->realTimeMode != 0        ? MODE_REAL_TIME
           : ttpriv->ignoresInterrupts != 0 ? MODE_FREE
           : ttpriv->smoothDelivery == 0    ? MODE_STEP_BY_STEP
           : ttpriv->smoothingActive != 0   ? MODE_SMOOTHING
                                            : MODE_SMOOTH;
}

bool IsOwnApicTimer(const TimeTrackerClient* client) {
    int found = -1;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        if (client->targets.words[vcpu / 64] >> (vcpu % 64) & 1) {
            if (found != -1) {
                return false;
            }
            found = vcpu;
        }
    }
    return found != -1 && TimeTracker_GetClient(found) == client;
}

// The apparent cycles since apparent time was computed that the guest may already have seen.
uint64_t CyclesSinceUpdate(Mode mode) {
    const int64_t elapsed = static_cast<int64_t>(PTSC_Get() - ttpriv->lastPTSC);
    if (mode == MODE_REAL_TIME || elapsed <= 0) {
        return 0;
    }
    uint64_t bound =
        RateConv_Convert(RateConv_Ratio{ttpriv->hostToGuest.multiplier, ttpriv->hostToGuest.shift},
                         static_cast<uint64_t>(elapsed));
    if (ttpriv->ignoresInterrupts != 0) {
        return bound;
    }
    for (const TimeTrackerNamedClient& named : timeTrackerClients) {
        const TimeTrackerClient* client = named.client;
        const int64_t left = static_cast<int64_t>(client->deadline - ttpriv->apparentTime);
        if (client->period != kTimeTrackerAperiodic && left > 0 &&
            !(ttpriv->lazyApic != 0 && IsOwnApicTimer(client))) {
            bound = std::min(bound, static_cast<uint64_t>(left));
        }
    }
    return bound;
}

void LogClient(const TimeTrackerNamedClient& named, double seconds) {
    TimeTrackerClient* const client = named.client;
    const uint32_t total = client->interrupts;
    const uint32_t fresh = total - client->reported;
    client->reported = total;
    const double hz = static_cast<double>(*ttApparentHz);
    if (client->period == kTimeTrackerAperiodic || client->period == 0) {
        if (fresh != 0) {
            Log("TimeTrackerStats %s aperiodic %u ints, %3.2f/sec; %u tot; %u loprg, %u rtry\n",
                named.name.c_str(), fresh, fresh / seconds, total, client->lowProgress,
                client->retries);
        }
        return;
    }
    const double age = static_cast<double>(VCPUProgress_GetCycles(0) - client->registeredAt) / hz;
    const int64_t behind = static_cast<int64_t>(ttpriv->apparentTime - client->deadline);
    Log("TimeTrackerStats %s %u ints, %3.2f/sec, %3.2f avg, %3.2f req; %u tot, %u req; %u loprg, "
        "%u rtry; behind %ld us\n",
        named.name.c_str(), fresh, fresh / seconds, age > 0 ? total / age : 0,
        hz / static_cast<double>(client->period), total, client->requested, client->lowProgress,
        client->retries,
        client->deadline == 0 ? 0 : TimeTracker_CyclesToUs(std::max<int64_t>(behind, 0)));
}

void LogStats(void*) {
    const Mode mode = GetMode();
    RecLockScope scope(timeTrackerLock);
    const int64_t lag = TimeTracker_GetLag();
    const Report now = {
        .apparentTime = static_cast<int64_t>(ttpriv->apparentTime + CyclesSinceUpdate(mode)),
        .realNs = Hostinfo_MonotonicTimeNS(),
        .catchupLimited = ttpriv->catchupLimited};
    const int64_t offset = ttpriv->hostToGuest.addend;
    scope.Release();

    const std::optional<Report> before = last;
    last = now;
    if (!before) {
        return;
    }
    const double seconds = static_cast<double>(now.realNs - before->realNs) / 1e9;
    if (seconds <= 0) {
        return;
    }
    const double guestSeconds = static_cast<double>(now.apparentTime - before->apparentTime) /
                                static_cast<double>(*ttApparentHz);
    const int permille = static_cast<int>(std::lround(guestSeconds / seconds * 1000));
    Log("TimeTrackerStats behind by %ld us; running at %d.%d%%; mode %d; catchup limited %lu us; "
        "%u stops, %u giveups, %u steps, %u large steps; apparentOffset %ld\n",
        TimeTracker_CyclesToUs(lag), permille / 10, std::abs(permille % 10), mode,
        static_cast<uint64_t>(TimeTracker_CyclesToUs(
            static_cast<int64_t>(now.catchupLimited - before->catchupLimited))),
        ttpriv->stops, ttpriv->giveups, ttpriv->steps, ttpriv->largeSteps, offset);
    for (auto named = timeTrackerClients.rbegin(); named != timeTrackerClients.rend(); ++named) {
        LogClient(*named, seconds);
    }
}

}  // namespace

void TimeTracker_StartStats() {
    last.reset();
    if (!ConfigDB_GetBool(false, "timeTracker.periodicStats")) {
        return;
    }
    const int32_t seconds = std::max(ConfigDB_GetInt32(60, "timeTracker.statInterval"), 1);
    Log("TimeTrackerStats every %d seconds\n", seconds);
    Poll_CallbackRTime(LogStats, nullptr, int64_t{seconds} * 1'000'000, true, nullptr);
}

void TimeTracker_StopStats() { Poll_CallbackRemoveRTime(LogStats, nullptr, true); }
