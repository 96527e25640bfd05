// The statistics that every machine has: how long it has run and been suspended, and since when.
#include <array>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/timeUtil.h"
#include "lib/panic/panic.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/mstat.h"
#include "qev/main/mstatInt.h"

namespace {

// Shared by the three statistics below. As they go at power-off, MStatCommon_Init can create them
// again for the next machine without meeting a duplicate name, which its VERIFY wouldn't accept.
constexpr uint32_t kFlags = MSTAT_UNTIL_POWER_OFF | MSTAT_CHECKPOINTED;
constexpr char kUnits[] = "seconds";

bool IsRestoring() { return Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING; }

// Two numbers of 8 bytes.
template <typename First, typename Second>
bool MovePair(CheckpointState* state, const std::string& key, First* first, Second* second) {
    // The record is filled before the call and decoded after it in both directions: a save gets
    // its own numbers back, a restore gets the saved ones. On failure the caller's variables keep
    // their values.
    std::array<uint8_t, 16> record;
    StoreLittleEndian(&record[0], *first);
    StoreLittleEndian(&record[8], *second);
    if (!Checkpoint_Block(state, key, record.data(), record.size())) {
        return false;
    }
    *first = LoadLittleEndian<First>(&record[0]);
    *second = LoadLittleEndian<Second>(&record[8]);
    return true;
}

// ---- vm.uptime ----------------------------------------------------------------------------------

double GetMonotonicSeconds() { return static_cast<double>(Hostinfo_MonotonicTimeNS()) / 1e9; }

struct Uptime {
    // Keeps the fraction, so that cutting off to whole seconds doesn't add up over the samples.
    double seconds = 0;  // up to the last sample
    // On the host's monotonic clock, in seconds; it means nothing to another run of the host.
    double lastSample = GetMonotonicSeconds();
} uptime;

// Adds the time since the last sample. With 59.6 seconds so far, a last sample at 100.0 and the
// clock at 160.5, the sum is 120.1 and the sample 120.
uint64_t SampleUptime(void*) {
    const double now = GetMonotonicSeconds();
    uptime.seconds += now - std::exchange(uptime.lastSample, now);
    return static_cast<uint64_t>(uptime.seconds);
}

bool CheckpointUptime(CheckpointState* state, const std::string& key, void*, uint64_t*) {
    if (!IsRestoring()) {
        // Counts the time since the last sample too, or up to a whole interval would be lost with
        // each suspend.
        SampleUptime(nullptr);
    }
    const bool moved = MovePair(state, key, &uptime.seconds, &uptime.lastSample);
    if (IsRestoring()) {
        uptime.lastSample = GetMonotonicSeconds();  // the time in between doesn't count
    }
    return moved;
}

// ---- vm.suspendTime -----------------------------------------------------------------------------

struct Suspension {
    // Doesn't include a suspension that is still going on: its length is known at the restore.
    int64_t seconds = 0;  // in all
    int64_t since = 0;    // Unix time
} suspension;

bool MStatChkPtVMSuspendTime(CheckpointState* state, const std::string& key, void*,
                             uint64_t* value) {
    const int64_t now = TimeUtil_GetTimeOfDay().seconds;
    if (!IsRestoring()) {
        // Only the start can be saved here; the restore adds what has passed since then.
        suspension.since = now;
        return MovePair(state, key, &suspension.seconds, &suspension.since);
    }
    if (!MovePair(state, key, &suspension.seconds, &suspension.since)) {
        Log("%s: Couldn't find suspendTime info\n", __func__);
        // Still a success, so that a checkpoint without this item can be restored. The value
        // becomes -1, cast to unsigned.
        suspension = {-1, -1};
    } else if (now < suspension.since) {
        // The difference would be negative, so the total stays what it was before this suspension.
        Log("%s: Host time has been modified in between suspend and restore! Suspend time is "
            "bogus!\n",
            __func__);
    } else {
        // Saved as 30 seconds in all and suspended at 1000, a machine restored at 1500 has been
        // suspended for 530 seconds.
        suspension = {suspension.seconds + (now - suspension.since), 0};
    }
    *value = static_cast<uint64_t>(suspension.seconds);
    return true;
}

// ---- vm.powerOnTimeStamp ------------------------------------------------------------------------

bool MStatChkPtVMPowerOnTimeStamp(CheckpointState* state, const std::string& key, void*,
                                  uint64_t* value) {
    // Until a restore this is the time at which MStatCommon_Init ran; the restore puts the first
    // power-on of the machine in its place.
    auto unixTime = static_cast<int64_t>(*value);
    const bool moved = Checkpoint_Int64(state, key, &unixTime);
    if (!IsRestoring()) {
        return moved;
    }
    if (!moved) {
        Log("%s: Couldn't find power-on timestamp in suspend file\n", __func__);
        unixTime = -1;
    }
    *value = static_cast<uint64_t>(unixTime);
    // The statistic has no interval, so no later sample would bring the restored value to the
    // clients.
    QEVVmdb_UpdateMStat("vm", "powerOnTimeStamp", std::to_string(unixTime));
    return true;
}

}  // namespace

void MStatCommon_Init() {
    // Both variables outlive a machine in the process. The assignment also reads the clock anew
    // for lastSample, so the time before this power-on doesn't count.
    uptime = {};
    suspension = {};
    // 720 data points at 60 seconds each reach back twelve hours.
    VERIFY(MStat_CreateStat({.flags = kFlags,
                             .units = kUnits,
                             .dataPoints = 720,
                             .intervalSeconds = 60,
                             .sample = SampleUptime,
                             .checkpoint = CheckpointUptime},
                            "vm.uptime"));
    VERIFY(
        MStat_CreateStat({.flags = kFlags, .units = kUnits, .checkpoint = MStatChkPtVMSuspendTime},
                         "vm.suspendTime"));
    VERIFY(MStat_CreateStat({.flags = kFlags,
                             .units = kUnits,
                             .value = static_cast<uint64_t>(TimeUtil_GetTimeOfDay().seconds),
                             .checkpoint = MStatChkPtVMPowerOnTimeStamp},
                            "vm.powerOnTimeStamp"));
}
