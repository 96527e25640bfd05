// The graphics adapter's 3D.
#include "devices/svga/svga3d.h"
#include "qev/pending/pending.h"

PENDING uint64_t SVGA3d_GetCheckpointSize() { return 0; }
