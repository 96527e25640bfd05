// What stuns and checkpoints ask of devices and clients that aren't built yet.
#include "qev/calls/screen.h"
#include "qev/calls/vmdb.h"
#include "qev/pending/pending.h"

PENDING void SVGA_CheckpointSyncRequest() {}
PENDING void SVGA_CheckpointSyncWait() {}
PENDING uint64_t SVGA_GetCheckpointSize() { return 0; }
PENDING bool SVGA_HasExtendedCaps() { return false; }
PENDING uint32_t SVGA_GetMaxFBSize() { return 0; }
