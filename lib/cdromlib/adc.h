// Decompression of the ADC format, which disk images use for some of their extents.
//
// The data is a sequence of codes. The tag byte t tells which:
//
//     tag        bytes   meaning
//     80 to FF   1 + n   n = (t & 7F) + 1 literal bytes, 1 to 128, follow
//     00 to 3F   2       repeat n = (t >> 2) + 3 bytes, 3 to 18, from (t & 3) << 8 | b1, plus 1,
//                        bytes back
//     40 to 7F   3       repeat n = (t & 3F) + 4 bytes, 4 to 67, from b1 << 8 | b2, plus 1, bytes
//                        back
//
// A distance shorter than the run repeats the bytes between.
#pragma once

#include <cstdint>

// Filled by the caller, advanced past everything that was decoded.
struct ADCStream {
    const uint8_t* in;
    uint64_t inLeft;
    uint8_t* out;
    uint64_t outLeft;
};

enum ADCResult : int32_t {
    ADC_DONE = 0,            // the whole input; outLeft tells whether it filled the output
    ADC_CUT_SHORT = -1,      // the input ends inside a code, or a run doesn't fit the output
    ADC_BAD_REFERENCE = -2,  // a repetition from before the output
};

// Decodes until the input is used up. After a failure nothing of the failing run has been written.
[[nodiscard]] ADCResult ADC_Decompress(ADCStream* stream);
