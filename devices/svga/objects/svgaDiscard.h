// Buffers that the renderer still reads while the guest fills them anew.
//
// A guest that overwrites a buffer for each draw gives the surface other memory each time, from a
// few pieces that it uses in turn. The renderer's surface is then "parked" under the memory that it
// belonged to, instead of being destroyed once the renderer has finished with it, and is taken
// again when the same surface gets the same memory.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>

struct SVGASurface;

void SVGADiscard_Init();  // without 3D nothing is ever parked
void SVGADiscard_Exit();

// Takes the surface out of the renderer, as far as anyone can tell. False, with nothing done, when
// it doesn't qualify: then SVGASurface_ReleaseHost is called for.
[[nodiscard]] bool SVGADiscard_Park(SVGASurface* surface);

// Gives the surface back what was parked for it under its present memory. With Leave it stays
// parked while the renderer works on it.
enum class SVGADiscardBusy { Take, Leave };
[[nodiscard]] bool SVGADiscard_Reuse(SVGASurface* surface, SVGADiscardBusy busy);

// Something is parked under the surface's memory.
bool SVGADiscard_HasEntry(uint32_t mobid);

// Destroys what other surfaces have parked and the renderer has finished with, until the surface
// fits into the adapter's memory. False if it doesn't.
bool SVGADiscard_MakeRoom(const SVGASurface& surface);

void SVGADiscard_EvictSurface(uint32_t sid);
bool SVGADiscard_EvictMob(uint32_t mobid);  // false when there was nothing
void SVGADiscard_Clear();
bool SVGADiscard_NeedsTrim();
