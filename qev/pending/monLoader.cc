// The monitor's page tables: there are none that its loader could fill.
#include "vmcore/loader/monLoader.h"

#include "qev/pending/pending.h"

PENDING bool MonitorPT_EnsurePageTable(int, uint64_t) { return false; }
PENDING void* Monitor_GetRootPage(int) { return nullptr; }

PENDING bool MonLoaderCallout_Init() {
    LOG_PENDING_ONCE();
    return false;
}
PENDING void MonLoaderCallout_Cleanup() {}
PENDING uint64_t MonLoaderCallout_GetRootMPN(int) { return kMonLoaderNoMPN; }
PENDING bool MonLoaderCallout_AddPageTableMPN(uint64_t, int) { return false; }
PENDING uint64_t MonLoaderCallout_AllocPage(int) { return kMonLoaderNoMPN; }
PENDING uint64_t MonLoaderCallout_AllocZeroPage(int) { return kMonLoaderNoMPN; }
PENDING bool MonLoaderCallout_GetPTE(uint64_t, uint32_t, int, uint64_t*) { return false; }
PENDING bool MonLoaderCallout_MapMPNInPTE(uint64_t, uint32_t, uint64_t, uint64_t, int) {
    return false;
}
PENDING bool MonLoaderCallout_FillPage(uint8_t, uint64_t, int) { return false; }
PENDING bool MonLoaderCallout_CopyFromBlob(uint64_t, uint64_t, uint64_t, int) { return false; }
PENDING uint64_t MonLoaderCallout_SharedAreaMPN(uint64_t, uint64_t, int) { return kMonLoaderNoMPN; }
PENDING uint64_t MonLoaderCallout_SharedAreaMPNClass5(uint64_t, uint64_t, int) {
    return kMonLoaderNoMPN;
}
PENDING bool MonLoaderCallout_ConditionHolds() { return false; }
PENDING bool MonLoaderCallout_Validate(uint16_t, uint64_t, uint16_t, uint64_t) { return false; }
