// What core dumps tell about the guest: it has reported nothing.
#include "qev/calls/backdoor.h"

#include "qev/pending/pending.h"

PENDING uint64_t Backdoor_GetZulkEntryPoint() { return 0; }
