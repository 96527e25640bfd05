// The guest's memory map as the monitor sees it: there is none.
#include "vmcore/qev/main/physMemShared.h"
#include "qev/pending/pending.h"

PENDING PhysMemShared* thePhysMem = nullptr;
