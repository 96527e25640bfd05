// Logarithms without floating point.
#include "lib/misc/fixedPoint.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

constexpr int32_t kOne = 65'536;  // log2 of 2
constexpr int32_t kLog2OfTen = 217'705;

// log2(1 + i/256) in units of 1/65,536, rounded down.
constexpr auto kFractions = [] {
    std::array<uint16_t, 256> table{};
    for (int i = 0; i < 256; i++) {
        table[i] = static_cast<uint16_t>(kOne * __builtin_log2(1 + i / 256.0));
    }
    return table;
}();

int32_t Log2(uint64_t value) {
    if (value == 0) {
        return -kOne;
    }
    const int highest = std::bit_width(value) - 1;
    const int32_t whole = highest * kOne;
    if (highest <= 8) {
        return whole + kFractions[(value << (8 - highest)) & 255];
    }
    // 8 bits below the highest one choose a row of the table, up to 16 more the place between it
    // and the next.
    const int fineBits = std::min(highest - 8, 16);
    const auto bits = static_cast<uint32_t>(value >> (highest - 8 - fineBits)) &
                      ((uint32_t{1} << (fineBits + 8)) - 1);
    const uint32_t row = bits >> fineBits;
    const uint32_t fine = bits & ((uint32_t{1} << fineBits) - 1);
    const uint32_t step = row < 255 ? kFractions[row + 1] - kFractions[row] : 0;
    return whole + static_cast<int32_t>(kFractions[row] + (fine * step >> fineBits));
}

}  // namespace

void FixedPoint_Log2(uint64_t value, int32_t* numerator, int32_t* denominator) {
    *numerator = Log2(value);
    *denominator = kOne;
}

void FixedPoint_Log10(uint64_t value, int32_t* numerator, int32_t* denominator) {
    *numerator = Log2(value);
    *denominator = kLog2OfTen;
}
