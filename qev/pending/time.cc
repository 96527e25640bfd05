// The machine's time: it stands still.
#include "qev/pending/pending.h"
#include "vmcore/qev/main/timeTracker.h"
#include "vmcore/qev/main/vmTime.h"
#include "vmcore/qev/main/vtDelay.h"

PENDING int64_t VmTime_ReadVirtualTime() { return 0; }
PENDING uint64_t Stats_GetTickPeriodCycles() { return 0; }

PENDING void VTDelay_Add(VTDelayCallback, void*, uint32_t, int, MXUserRecLock*, VTDelayNotify) {
    LOG_PENDING_ONCE();
}
PENDING bool VTDelay_Remove(VTDelayCallback, void*, int) { return false; }

PENDING TimeTrackerShared* ttpriv;
PENDING uint64_t* ttApparentHz;
PENDING uint32_t* ttApicBusHz;
PENDING std::atomic<uint32_t> ttApparentMHz;
PENDING uint64_t TimeTracker_GetApparentTime() { return 0; }
PENDING void TimeTracker_InitClient(TimeTrackerClient*, const char*, int64_t, uint64_t) {}
PENDING TimeTrackerClient* TimeTracker_GetClient(int) { return nullptr; }
PENDING bool TimeTracker_HasLazyApic() { return false; }
PENDING void TimeTracker_OverrideClientProgress(uint32_t, bool) {}
PENDING void TimeTracker_CopyClientProgress() {}
PENDING void TimeTracker_ReserveShared() {}
PENDING uint32_t TimeTracker_BackdoorEnableLazyTimerEmulation(void*) { return 0; }
