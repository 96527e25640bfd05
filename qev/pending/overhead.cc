// The accounts of overhead memory: nothing is counted.
#include "qev/main/ovhdMem.h"

#include "qev/pending/pending.h"

PENDING void OvhdMem_AllocPages(int, uint32_t) {}
PENDING void OvhdMem_FreePages(int, uint32_t) {}
