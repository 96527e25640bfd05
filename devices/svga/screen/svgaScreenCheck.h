// Which screens the guest may define: together they must fit into the adapter's memory and into the
// plane of its desktop. With the user lock held.
#pragma once

#include <cstdint>

#include "devices/svga/screen/svgaScreen.h"

// The limits of all types.
bool SVGAScreen_CheckGeometry(uint32_t id, uint32_t width, uint32_t height, int32_t x, int32_t y,
                              SVGAScreenType type);
bool SVGAScreen_CheckObject(const SVGAScreenObject& definition);
bool SVGAScreen_CheckTarget(uint32_t id, const SVGAScreenTarget& definition);
// Screen targets lose surfaces that have another description now, so that they don't fit any more.
// True if there were none.
bool SVGAScreen_CheckTargets();

// The bytes of a backing store of whole pages; 0 when it can't be.
uint32_t SVGAScreen_BackingSize(const SVGAScreenObject& definition);

// The bytes of the surfaces of screen objects, which a checkpoint saves.
uint64_t SVGAScreen_PrimaryBytes();
