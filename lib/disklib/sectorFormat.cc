/*
 * Tests a capacity and two sector sizes by arithmetic alone, with the minimum first, so that a
 * logical size of zero never reaches a division.
 */
#include "lib/disklib/sectorFormat.h"

#include <bit>

bool SectorFormat_IsValid(uint64_t capacity, uint32_t logicalSectorSize,
                          uint32_t physicalSectorSize) {
    constexpr uint32_t kMinSectorSize = 512;
    constexpr uint32_t kMaxRatio = 32768;
    if (logicalSectorSize < kMinSectorSize || !std::has_single_bit(logicalSectorSize) ||
        physicalSectorSize % logicalSectorSize != 0) {
        return false;
    }
    const uint32_t ratio = physicalSectorSize / logicalSectorSize;
    // A physical size of 0 comes this far with a ratio of 0, which has no bit set and is refused.
    return std::has_single_bit(ratio) && ratio <= kMaxRatio && capacity != 0 &&
           capacity % logicalSectorSize == 0;
}
