// Operations that take a drive's time as the guest sees it: neither too little nor too much.
#include <algorithm>
#include <utility>

#include "devices/disk/diskInt.h"
#include "lib/panic/panic.h"
#include "qev/main/device/led.h"
#include "qev/main/pollQEV.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/time/vtDelay.h"

namespace {

// A watchdog that wakes within a millisecond of the deadline counts as expired and isn't set again
// for so short a rest.
constexpr int64_t kWatchdogSlackUs = 1000;

void WatchdogExpired(void* data);

// If the timer can't be added, watchdogArmed stays false and the next Disk_BeginAsyncOp tries
// again.
void ArmWatchdog(DiskHandle* disk, int64_t delayUs) {
    disk->pacing.watchdogArmed =
        PollQEV_AddVTimeTimer(WatchdogExpired, disk, delayUs, nullptr) == PollSuccess;
}

// The timer isn't moved for each operation; it finds out here that there was a later one.
void WatchdogExpired(void* data) {
    auto* const disk = static_cast<DiskHandle*>(data);
    DiskPacing& pacing = disk->pacing;
    disk->dirty = true;
    pacing.watchdogArmed = false;
    if (pacing.numActiveAsyncOps == 0 || pacing.monitorPaused) {
        return;
    }
    // Armed at 0 for 100 ms, with a second operation begun at 60 ms, the timer wakes at 100 ms,
    // finds the deadline at 160 ms and is set for the remaining 60 ms.
    const int64_t remainingUs = pacing.watchdogDeadline - VmTime_ReadVirtualTime();
    if (remainingUs > kWatchdogSlackUs) {
        ArmWatchdog(disk, remainingUs);
        return;
    }
    // One pause for each operation under way, as Disk_EndAsyncOp lifts one for each that ends.
    for (int32_t i = 0; i < pacing.numActiveAsyncOps; i++) {
        MonitorLoop_Pause(true);
    }
    pacing.monitorPaused = true;
}

void RunContinuation(void* data, int) {
    auto* const disk = static_cast<DiskHandle*>(data);
    DiskPacing& pacing = disk->pacing;
    disk->dirty = true;
    // Cleared before the call, because the continuation may complete another operation and queue a
    // delay of its own.
    pacing.delayQueued = false;
    pacing.continuations[pacing.continuationIndex](disk, std::exchange(pacing.savedResult, 0),
                                                   pacing.continuationIndex);
}

}  // namespace

void Disk_BeginAsyncOp(DiskHandle* disk) {
    DiskPacing& pacing = disk->pacing;
    disk->dirty = true;
    pacing.startVTime = VmTime_ReadVirtualTime();
    pacing.vcpuid = static_cast<uint32_t>(std::max(QEV_GetCurrentVCPU(), 0));
    if (!disk->synchronous) {
        const int64_t timeoutUs = int64_t{pacing.asyncTimeoutMs} * 1000;
        pacing.watchdogDeadline = pacing.startVTime + timeoutUs;
        if (!pacing.watchdogArmed) {
            ArmWatchdog(disk, timeoutUs);
        }
    }
    pacing.minFinishTime = pacing.startVTime + pacing.minVirtualTimeUs;
    pacing.mustDelay = pacing.minVirtualTimeUs > 0 && DiskGetMustDelay();
    // An operation begun during a pause adds its own, which keeps the number of pauses equal to
    // numActiveAsyncOps.
    if (pacing.monitorPaused) {
        MonitorLoop_Pause(true);
    }
    pacing.numActiveAsyncOps++;
    LED_SetActive(disk->led, true);
}

void Disk_ExtendAsyncOp(DiskHandle* disk, bool mustDelay, uint32_t minDelayUs) {
    DiskPacing& pacing = disk->pacing;
    pacing.mustDelay |= mustDelay;
    // Counts from the start of the operation and can only move the finish later: start 1000 and
    // finish 1500 stay at 1500 with a minDelayUs of 300.
    pacing.minFinishTime = std::max(pacing.minFinishTime, pacing.startVTime + minDelayUs);
}

void Disk_EndAsyncOp(DiskHandle* disk) {
    DiskPacing& pacing = disk->pacing;
    VERIFY(pacing.numActiveAsyncOps >= 1);
    disk->dirty = true;
    pacing.numActiveAsyncOps--;
    if (pacing.monitorPaused) {
        MonitorLoop_Pause(false);
    }
    if (pacing.numActiveAsyncOps == 0) {
        pacing.monitorPaused = false;
        LED_SetActive(disk->led, false);
    }
}

void Disk_CompleteAsyncOp(DiskHandle* disk, uint32_t index, int32_t result) {
    DiskPacing& pacing = disk->pacing;
    VERIFY(index < pacing.continuations.size());
    // Comes first, so that a continuation that begins the next operation doesn't find this one
    // still counted.
    Disk_EndAsyncOp(disk);
    pacing.continuationIndex = index;
    pacing.savedResult = result;
    // With a start of 1000 and a finish of 1500, the continuation runs at once at 1500 or, unless
    // mustDelay is set, at 1000; at 1200 it is put off by 300.
    const int64_t now = VmTime_ReadVirtualTime();
    // A guest that hasn't run since it issued the command can't tell how long that took.
    if (now >= pacing.minFinishTime || (now == pacing.startVTime && !pacing.mustDelay)) {
        RunContinuation(disk, 0);
        return;
    }
    // Set even when the power cycle has stopped, so that a later DiskResumeContinuation finds a
    // delay to queue.
    pacing.delayQueued = true;
    if (!PowerCycle_HasStopped()) {
        DiskResumeContinuation(disk);
    }
}

void Disk_CancelDelayedContinuation(DiskHandle* disk) {
    DiskSuspendContinuation(disk);
    disk->dirty = true;
    disk->pacing.delayQueued = false;
    disk->pacing.savedResult = 0;
}

// Leaves delayQueued set, which lets DiskResumeContinuation queue the same delay again.
void DiskSuspendContinuation(DiskHandle* disk) {
    if (disk->pacing.delayQueued) {
        VTDelay_Remove(RunContinuation, disk, static_cast<int>(disk->pacing.vcpuid));
    }
}

void DiskResumeContinuation(DiskHandle* disk) {
    const DiskPacing& pacing = disk->pacing;
    if (!pacing.delayQueued) {
        return;
    }
    DiskSuspendContinuation(disk);
    // A finish time that has passed meanwhile gives a delay of 0, not a negative one that would
    // wrap in the cast.
    const int64_t delayUs =
        std::clamp<int64_t>(pacing.minFinishTime - VmTime_ReadVirtualTime(), 0, UINT32_MAX);
    VTDelay_Add(RunContinuation, disk, static_cast<uint32_t>(delayUs),
                static_cast<int>(pacing.vcpuid), pacing.delayLock, VTDelayNotify::No);
}

// Both callbacks get the bare handle, so PowerOffDisk calls this before it gives the handle up.
void DiskStopPacing(DiskHandle* disk) {
    Disk_CancelDelayedContinuation(disk);
    if (std::exchange(disk->pacing.watchdogArmed, false)) {
        PollQEV_RemoveVTimeTimer(WatchdogExpired, disk);
    }
}
