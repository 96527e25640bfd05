// The graphics adapter's half in the process, for the VGA and the adapter's own files. See
// svgaShared.h for the map. What layers below call is in qev/calls/graphics.h.
#pragma once

#include <cstdint>

#include "devices/svga/svgaShared.h"
#include "qev/calls/graphics.h"

// Whether the machine has the adapter. From its power-on on.
bool SVGA_IsPresent();

// The lock of everything that the thread works on. Ranked behind the GL lock and the VM lock, and
// before the MKS lock. Not recursive. The shadow lock keeps a thread that gives the lock up and
// takes it again at once from overtaking the others for ever.
void SVGA_SVGAUserLock();
void SVGA_SVGAUserUnlock();

class [[nodiscard]] SVGAUserLockScope {
  public:
    SVGAUserLockScope() { SVGA_SVGAUserLock(); }
    ~SVGAUserLockScope() { SVGA_SVGAUserUnlock(); }
    SVGAUserLockScope(const SVGAUserLockScope&) = delete;
    SVGAUserLockScope& operator=(const SVGAUserLockScope&) = delete;
};

// Shows the VGA's picture (0, or SVGA_ENABLE_HIDE set) or the adapter's. On the thread, with the
// user lock held.
void SVGA_SetDisplayMode(uint32_t enable);

// Sets bits of SVGAIrqFlag; the monitor raises the interrupt if the guest wants it. Any thread.
void SVGA_RaiseIrq(uint32_t flags);

// Makes the display mode of the registers WIDTH, HEIGHT and BITS_PER_PIXEL, with a pitch of at
// least `pitch` bytes if it fits (0: none is wanted), and the screens for it. False, with nothing
// changed, for a mode that the adapter doesn't have. With the user lock held.
[[nodiscard]] bool SVGAMode_Apply(uint32_t pitch);
