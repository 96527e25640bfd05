// Which copy of an image is the newer one.
//
// A surface has a copy of each image in the guest's memory, and, while the renderer has the
// surface, another there. Most surfaces have all copies in step, which takes no memory.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>
#include <vector>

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

// A surface's states. Only svgaImageState.cc looks inside.
struct SVGAImageStates {
    SVGAImageState whole = SVGAImageState::InStep;  // else Zeros or Rect
    Svga3dRect rect = {};
    std::vector<uint32_t> faces;  // two bits for each mip level; empty: all in step
};
inline constexpr uint32_t kSVGAMaxMipLevels = 16;

SVGAImageState SVGAImageState_Get(const SVGASurface& surface, uint32_t face, uint32_t mipLevel);
// One of the first four. A state of the whole surface is forgotten.
void SVGASurface_SetImageState(SVGASurface* surface, uint32_t face, uint32_t mipLevel,
                               SVGAImageState state);
void SVGAImageState_SetAllHostNewer(SVGASurface* surface);
void SVGASurface_ResetStateRecord(SVGASurface* surface);  // Zeros
// Rect, with the smallest rectangle that covers this one and the last.
void SVGAImageState_AddRect(SVGASurface* surface, const Svga3dRect& rect);
void SVGAImageState_Free(SVGASurface* surface);  // all in step

bool SVGAImageState_IsClean(const SVGASurface& surface);  // all in step
bool SVGAImageState_IsRect(const SVGASurface& surface);
bool SVGAImageState_IsWhole(const SVGASurface& surface);  // Zeros
bool SVGAImageState_AllUndefined(const SVGASurface& surface);
bool SVGAImageState_AnyHostNewer(const SVGASurface& surface);
