// Sizes that saturate: 0xFFFFFFFF is more than any surface's memory, and stays so in further sums
// and products. For the sources of lib/svga.
#pragma once

#include <algorithm>
#include <cstdint>

inline constexpr uint32_t SVGA3dSize_Saturate(uint64_t size) {
    return static_cast<uint32_t>(std::min<uint64_t>(size, UINT32_MAX));
}

inline constexpr uint32_t SVGA3dSize_Add(uint32_t a, uint32_t b) {
    return SVGA3dSize_Saturate(uint64_t{a} + b);
}

inline constexpr uint32_t SVGA3dSize_Multiply(uint32_t a, uint32_t b) {
    return SVGA3dSize_Saturate(uint64_t{a} * b);
}

inline constexpr uint32_t SVGA3dSize_CeilDivide(uint32_t value, uint32_t divisor) {
    return static_cast<uint32_t>((uint64_t{value} + divisor - 1) / divisor);
}

// The next multiple of 1 << shift.
inline constexpr uint32_t SVGA3dSize_Align(uint32_t size, uint32_t shift) {
    const uint64_t rest = (uint64_t{1} << shift) - 1;
    return uint64_t{size} + rest > UINT32_MAX ? UINT32_MAX
                                              : static_cast<uint32_t>((size + rest) & ~rest);
}
