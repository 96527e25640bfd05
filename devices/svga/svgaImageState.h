// Which copy of an image is the newer one.
//
// A surface has a copy of each image in the guest's memory, and, while the renderer has the
// surface, another there. Their states are kept in a table that all surfaces share, since most need
// none: a surface without a record has all copies in step.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>

#include "lib/svga/svga3dState.h"

struct SVGASurface;

enum class SVGAImageState : uint8_t {
    InStep = 0,
    HostNewer = 1,   // read it back before the guest sees it
    Undefined = 2,   // nobody needs the contents
    GuestNewer = 3,  // upload it before the renderer uses it

    // States of a whole surface.
    Zeros = 4,  // the renderer's next copy begins with zeros, whatever the guest's has
    Rect = 5,   // of a screen target: the guest's copy is newer in one rectangle
};

void SVGAImageState_Init();
void SVGAImageState_Exit();

SVGAImageState SVGAImageState_Get(const SVGASurface& surface, uint32_t face, uint32_t mipLevel);
// One of the first four. A state of the whole surface is forgotten.
void SVGASurface_SetImageState(SVGASurface* surface, uint32_t face, uint32_t mipLevel,
                               SVGAImageState state);
void SVGAImageState_SetAllHostNewer(SVGASurface* surface);
void SVGASurface_ResetStateRecord(SVGASurface* surface);  // Zeros
// Rect, with the smallest rectangle that covers this one and the last.
void SVGAImageState_AddRect(SVGASurface* surface, const Svga3dRect& rect);
Svga3dRect SVGAImageState_GetRect(const SVGASurface& surface);
void SVGAImageState_Free(SVGASurface* surface);  // all in step

bool SVGAImageState_IsClean(const SVGASurface& surface);  // all in step
bool SVGAImageState_IsRect(const SVGASurface& surface);
bool SVGAImageState_IsWhole(const SVGASurface& surface);  // Zeros
bool SVGAImageState_AllUndefined(const SVGASurface& surface);
bool SVGAImageState_AnyHostNewer(const SVGASurface& surface);

// The table runs short: SVGAImageState_Reclaim makes room, by taking surfaces out of the renderer
// if nothing else helps.
bool SVGAImageState_NearlyFull();
void SVGAImageState_Reclaim();
