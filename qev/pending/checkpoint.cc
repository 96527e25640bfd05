// Snapshots until they are built: the machine has none.
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/pending/pending.h"

PENDING int SnapshotQEV_Revert(uint32_t) {
    LOG_PENDING_ONCE();
    return 1;
}
PENDING bool SnapshotQEV_IsConsolidating() { return false; }
PENDING bool SnapshotQEV_CancelConsolidateIfRunning() { return true; }
PENDING void SnapshotQEV_SetPowerOffActionEnabled(bool) {}
PENDING bool SnapshotQEV_IsPowerOffActionEnabled() { return true; }
PENDING void SnapshotQEVTakeOnPowerOff(const std::string&) { LOG_PENDING_ONCE(); }
