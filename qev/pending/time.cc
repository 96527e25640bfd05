// The time tracker: the machine's time stands still.
#include "qev/pending/pending.h"
#include "vmcore/qev/main/timeTracker.h"

// Gives zero as the time and tracks no client: TimeTracker_InitClient leaves its client as it was,
// and the lookup returns null. The variables have static storage and no initializer, so the
// pointers start null and the frequency at zero.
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
