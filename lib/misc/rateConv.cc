/*
 * Turns two frequencies into a multiplier and a shift, and a pair of matching counts into an
 * addend. The floating-point division happens only here, while RateConv_Convert gets by with
 * integers. RateConv_ComputeParams builds on RateConv_ComputeRatio and fails when it does.
 */
#include "lib/misc/rateConv.h"

#include "lib/log/log.h"

#include <cmath>

bool RateConv_ComputeRatio(uint64_t sourceHz, uint64_t targetHz, RateConv_Ratio* ratio) {
    int exponent;
    // The mantissa is at least 0.5 and below 1, so the multiplier uses all 32 bits. From 1 MHz to
    // 1 GHz the ratio 1000 is 0.9765625 * 2^10, which gives 4194304000 and the shift 22.
    const double mantissa =
        std::frexp(static_cast<double>(targetHz) / static_cast<double>(sourceHz), &exponent);
    // Keeps the shift within 0 to 63.
    if (exponent < -31 || exponent > 32) {
        return false;
    }
    uint32_t shift = static_cast<uint32_t>(32 - exponent);
    uint64_t multiplier = static_cast<uint64_t>(std::ldexp(mantissa, 32) + 0.5);
    // 2^32 doesn't fit the field. Half of it with a shift smaller by one is the same ratio, unless
    // the shift is already 0.
    if (multiplier == uint64_t{1} << 32) {  // a mantissa just below 1
        if (shift == 0) {
            return false;
        }
        multiplier >>= 1;
        shift--;
    }
    *ratio = {static_cast<uint32_t>(multiplier), shift};
    return true;
}

bool RateConv_ComputeParams(uint64_t sourceHz, uint64_t sourceBase, uint64_t targetHz,
                            uint64_t targetBase, RateConv_Params* params) {
    RateConv_Ratio ratio;
    if (!RateConv_ComputeRatio(sourceHz, targetHz, &ratio)) {
        return false;
    }
    // 64 by 32 bits can take 96.
    const unsigned __int128 product = static_cast<unsigned __int128>(sourceBase) * ratio.multiplier;
    uint64_t converted = static_cast<uint64_t>(product >> ratio.shift);
    // Adds the highest bit that was shifted out, which rounds to the nearest. A shift of 0 drops
    // no bit.
    if (ratio.shift > 0) {
        converted += static_cast<uint64_t>(product >> (ratio.shift - 1)) & 1;
    }
    *params = {ratio.multiplier, ratio.shift, static_cast<int64_t>(targetBase - converted)};
    return true;
}

void RateConv_LogRatio(const char* prefix, uint64_t sourceHz, uint64_t targetHz,
                       const RateConv_Ratio& ratio) {
    Log("%s %luHz -> %luHz\n", prefix, sourceHz, targetHz);
    Log("%s ((x * %u) >> %u)\n", prefix, ratio.multiplier, ratio.shift);
}

// A negative addend appears as "+ -1900".
void RateConv_LogParams(const char* prefix, uint64_t sourceHz, uint64_t sourceBase,
                        uint64_t targetHz, uint64_t targetBase, const RateConv_Params& params) {
    Log("%s %lu @ %luHz -> %lu @ %luHz\n", prefix, sourceBase, sourceHz, targetBase, targetHz);
    Log("%s ((x * %u) >> %u) + %ld\n", prefix, params.multiplier, params.shift, params.addend);
}
