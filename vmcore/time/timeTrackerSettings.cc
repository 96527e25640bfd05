/*
 * Reads the time tracker's configuration and makes sure that each number lies in its range.
 * Switches and the two alignment times go straight into the shared block, while the other values
 * are returned in the units of their keys, for the caller to convert. Numbers with a fixed default
 * pass through one helper and those that depend on the guest's settings through another; they
 * treat a bad value differently, but both post the valid range to the user.
 */
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "vmcore/time/timeTrackerInt.h"

namespace {

// One upper bound for all the keys read by ReadForGuest, whatever their units.
constexpr int32_t kGuestSettingMax = 10'000'000;

// Both bounds are themselves valid. This only judges and posts the message; the caller picks the
// replacement.
bool InRange(int32_t value, const char* key, int32_t least, int32_t most) {
    if (value >= least && value <= most) {
        return true;
    }
    Msg_AppendAndPost(MsgSeverity::Info,
                      "@&!*@*@(msg.timeTracker.range)Valid range for '%s' is [%d,%d].\n", key,
                      least, most);
    return false;
}

// A value out of range is replaced by the default, not by the nearest bound: a catchupPercentage
// of 1200 becomes 200, not 1000. `least` must not be negative, or the cast would turn a negative
// setting into a huge one.
uint32_t Read(const char* key, int32_t defaultValue, int32_t least, int32_t most) {
    const int32_t value = ConfigDB_GetInt32(defaultValue, "%s", key);
    return static_cast<uint32_t>(InRange(value, key, least, most) ? value : defaultValue);
}

uint32_t ReadForGuest(const char* key) {
    int32_t value = GuestOS_ConfigGetInt32(key);
    // With no default at hand, the value is moved to the nearer bound: 0 becomes 1, and 20,000,000
    // becomes 10,000,000. The result is therefore never zero.
    if (!InRange(value, key, 1, kGuestSettingMax)) {
        value = value < 1 ? 1 : kGuestSettingMax;
    }
    Log("%s: %d\n", key, value);
    return static_cast<uint32_t>(value);
}

// Has no upper limit of its own, and 0 is accepted. A negative value gives 10,000 and is only
// logged, with no message to the user.
uint32_t ReadMinTSCDifference() {
    constexpr uint32_t kDefaultUs = 10'000;
    const int32_t value = ConfigDB_GetInt32(kDefaultUs, "monitor.minTSCDiffUsec");
    if (value < 0) {
        Log("monitor.minTSCDiffUsec is invalid. Using the default value of %u microseconds.\n",
            kDefaultUs);
        return kDefaultUs;
    }
    return static_cast<uint32_t>(value);
}

}  // namespace

// Writes to `shared` as it goes and takes no lock, so the block must exist before the call.
TimeTrackerSettings TimeTracker_ReadSettings(TimeTrackerShared* shared) {
    shared->ignoresInterrupts =
        ConfigDB_GetBool(false, "timeTracker.apparentTimeIgnoresInterrupts");
    shared->hideLateness = ConfigDB_GetBool(false, "timeTracker.hideLateness");
    shared->lazyApic = GuestOS_ConfigGetBool("timeTracker.lazyApic");
    shared->solarisGTC = GuestOS_ConfigGetBool("timeTracker.solarisGTC");
    shared->smoothDelivery = GuestOS_ConfigGetBool("timetracker.smooth_interrupt_delivery");
    shared->unboundedCatchup = ConfigDB_GetBool(false, "timeTracker.unboundedCatchup");
    shared->globalProgress = ConfigDB_GetBool(true, "timeTracker.globalProgressEnable");
    shared->globalProgressClient = GuestOS_ConfigGetBool("timeTracker.globalProgressClient");
    shared->alignEnabled = ConfigDB_GetBool(true, "timeTracker.align.enable");
    // Both alignment times stay in seconds, the unit in which the shared block holds them.
    shared->alignInitialDelay = Read("timeTracker.align.initialDelay", 10, 0, INT32_MAX);
    shared->alignLargeStepInterval =
        Read("timeTracker.align.largeStepInterval", 3600, 0, INT32_MAX);
    // Each key is checked on its own, so a bad value costs only that key its setting. The
    // initializers run in the order written, which must match the order of the fields in the
    // struct; messages about bad values appear in that order too.
    return {
        .catchupPercentage = Read("timeTracker.catchupPercentage", 200, 0, 1000),
        .catchupLimitPercentage = Read("timeTracker.catchupLimitPercentage", 300, 100, 1000),
        .catchupIfBehindByUs = Read("timeTracker.catchupIfBehindByUsec", 50'000, 1, 10'000'000),
        .giveupIfBehindByUs =
            Read("timeTracker.giveupIfBehindByUsec", 60'000'000, 1, 1'000'000'000),
        .catchupLimitMaxAllowanceUs =
            Read("timeTracker.catchupLimitMaxAllowanceUS", 500'000, 1, 10'000'000),
        .minATIncrement = ReadForGuest("timeTracker.minATIncrement"),
        .gradualApproach = Read("timeTracker.gradualApproach", 8, 1, 1'000'000),
        .lazyApicMinPeriodUs = Read("timeTracker.lazyApicMinPeriodUsec", 100, 0, INT32_MAX),
        .maxLagMs = Read("pref.timeLagInMilliseconds", 1000, 0, 600'000),
        .minTSCDifferenceUs = ReadMinTSCDifference(),
        .gpBackoffUs = Read("timeTracker.globalProgressBackoffUS", 15'625, 1, 10'000'000),
        .gpMaxAllowanceMs = ReadForGuest("timeTracker.globalProgressMaxAllowanceMS"),
        .gpClientHz = Read("timeTracker.globalProgressClientHz", 5, 1, 1000),
        .gpToAllowanceNs = ReadForGuest("timeTracker.globalProgressToAllowanceNS"),
        .alignMaxAdjustmentUs = Read("timeTracker.align.maxAdjustmentUsec", 20, 0, 1'000'000),
        .stopAllDelayNs = Read("timeTracker.vtsc.stopAllDelayNS", 50'000, 0, INT32_MAX),
        .stopAllDelayRelaxedNs =
            Read("timeTracker.vtsc.stopAllDelayRelaxedNS", 10'000'000, 0, INT32_MAX),
        .allowedDivergenceNs =
            Read("timeTracker.vtsc.allowedDivergenceNS", 50'000, 0, 1'000'000'000),
    };
}
