/*
 * Gathers damage in regions with a limited number of boxes, and widens boxes to a grid.
 */
#include "mks/swb/swbDamage.h"

#include <algorithm>

void SWBDamage_Add(miRegion* damage, const miBox& box, uint32_t maxRects, const miBox& whole) {
    if (!miRegionOpRect(damage, damage, box, miUnion)) {
        miRegionReset(damage, whole);
    } else if (miRegionBoxes(*damage).size() > maxRects) {
        miRegionReset(damage, miRegionExtents(damage));
    }
}

miBox SWBDamage_Align(const miBox& box, int32_t size) {
    // For size 16, edge 17 becomes (17 + 15) & -16 = 32; near INT32_MAX the sum needs 64 bits.
    const auto up = [size](int32_t edge) {
        return static_cast<int32_t>(
            std::min<int64_t>((int64_t{edge} + size - 1) & -int64_t{size}, INT32_MAX));
    };
    return {box.x1 & -size, box.y1 & -size, up(box.x2), up(box.y2)};
}
