// The adapter's locks and display mode.
#include "devices/svga/svga.h"
#include "qev/pending/pending.h"

PENDING void SVGA_SVGAUserLock() {}
PENDING void SVGA_SVGAUserUnlock() {}
PENDING void SVGA_SetDisplayMode(uint32_t) {}
