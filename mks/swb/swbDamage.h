// Regions that gather what must be drawn again.
#pragma once

#include <cstdint>

#include "lib/region/miRegion.h"

// Adds the box. A region of more than `maxRects` boxes becomes one box around them, which costs
// less than it saves; one that has run out of memory becomes all of `whole`.
void SWBDamage_Add(miRegion* damage, const miBox& box, uint32_t maxRects, const miBox& whole);

// Widened to multiples of `size`, a power of two.
miBox SWBDamage_Align(const miBox& box, int32_t size);
