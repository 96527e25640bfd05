// Conversion of one clock's counts into another's, without a division.
//
// Counts convert many times a second, so a pair of frequencies is turned once into a multiplier
// and a shift: x becomes ((x * multiplier) >> shift), and with an addend a point in time becomes
// the same point on the other clock.
#pragma once

#include <cstdint>

struct RateConv_Ratio {
    uint32_t multiplier;
    uint32_t shift;  // 0 to 63
};

struct RateConv_Params {
    uint32_t multiplier;
    uint32_t shift;  // 0 to 63
    int64_t addend;
};

// Both are false, with nothing written, when one clock runs 2^32 times as fast as the other. The
// parameters map the source count `sourceBase` to `targetBase`. Frequencies are in Hz, above 0.
[[nodiscard]] bool RateConv_ComputeRatio(uint64_t sourceHz, uint64_t targetHz,
                                         RateConv_Ratio* ratio);
[[nodiscard]] bool RateConv_ComputeParams(uint64_t sourceHz, uint64_t sourceBase, uint64_t targetHz,
                                          uint64_t targetBase, RateConv_Params* params);

inline uint64_t RateConv_Convert(const RateConv_Ratio& ratio, uint64_t count) {
    return static_cast<uint64_t>(static_cast<unsigned __int128>(count) * ratio.multiplier >>
                                 ratio.shift);
}
// Rounded to the nearest; the others round down.
inline uint64_t RateConv_ConvertNearest(const RateConv_Ratio& ratio, uint64_t count) {
    const auto half = ratio.shift == 0 ? 0 : static_cast<unsigned __int128>(1) << (ratio.shift - 1);
    return static_cast<uint64_t>(
        (static_cast<unsigned __int128>(count) * ratio.multiplier + half) >> ratio.shift);
}
inline uint64_t RateConv_Convert(const RateConv_Params& params, uint64_t count) {
    return RateConv_Convert(RateConv_Ratio{params.multiplier, params.shift}, count) +
           static_cast<uint64_t>(params.addend);
}

// To the log, each line behind `prefix`.
void RateConv_LogRatio(const char* prefix, uint64_t sourceHz, uint64_t targetHz,
                       const RateConv_Ratio& ratio);
void RateConv_LogParams(const char* prefix, uint64_t sourceHz, uint64_t sourceBase,
                        uint64_t targetHz, uint64_t targetBase, const RateConv_Params& params);
