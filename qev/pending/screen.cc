// The display and its presentation: a machine has no screen.
#include "qev/calls/screen.h"
#include "qev/pending/pending.h"

PENDING unsigned SWBWindow_GetCount() { return 0; }
PENDING void MKS_SetOutputGPUCaps() { LOG_PENDING_ONCE(); }
