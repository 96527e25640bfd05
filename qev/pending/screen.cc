// The display and its presentation: a machine has no screen.
#include "qev/calls/screen.h"
#include "qev/pending/pending.h"

PENDING unsigned SWBWindow_GetCount() { return 0; }
PENDING void MKS_SetTypematicRates(uint32_t, uint32_t) {}
PENDING int64_t MKS_GetLastInputTime() { return 0; }
PENDING void MKS_SetGuestLEDsAsync(uint8_t) {}
PENDING void MKSThread_Stop() {}
PENDING void MKS_SetOutputGPUCaps() { LOG_PENDING_ONCE(); }
