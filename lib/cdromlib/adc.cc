/*
 * Expands ADC codes in one loop: each pass reads a tag and its distance, checks the run against
 * the room and the bytes written so far, and copies only then. `written` starts at zero in each
 * call, so a repetition can't reach back into the output of an earlier call.
 */
#include "lib/cdromlib/adc.h"

#include <cstring>

ADCResult ADC_Decompress(ADCStream* stream) {
    uint64_t written = 0;
    const auto take = [stream] {
        stream->inLeft--;
        return *stream->in++;
    };

    while (stream->inLeft > 0) {
        const uint8_t tag = take();
        uint64_t length;
        uint64_t distance = 0;
        if (tag >= 0x80) {
            length = (tag & 0x7F) + 1;
            if (stream->inLeft < length) {
                return ADC_CUT_SHORT;
            }
        } else if (tag < 0x40) {
            if (stream->inLeft < 1) {
                return ADC_CUT_SHORT;
            }
            length = (tag >> 2) + 3;
            distance = ((tag & 0x03) << 8 | take()) + 1;
        } else {
            if (stream->inLeft < 2) {
                return ADC_CUT_SHORT;
            }
            length = (tag & 0x3F) + 4;
            distance = take() << 8;
            distance = (distance | take()) + 1;
        }
        if (length > stream->outLeft) {
            return ADC_CUT_SHORT;
        }
        if (distance > written) {
            return ADC_BAD_REFERENCE;
        }

        // Coded distances are at least 1, so 0 stands for literal bytes.
        if (distance == 0) {
            memcpy(stream->out, stream->in, length);
            stream->in += length;
            stream->inLeft -= length;
        } else {
            const uint8_t* const from = stream->out - distance;  // may overlap what is written
            // Going forward byte by byte lets a run read its own output: after "ab", distance 2
            // and length 4 give "abab".
            for (uint64_t i = 0; i < length; i++) {
                stream->out[i] = from[i];
            }
        }
        stream->out += length;
        stream->outLeft -= length;
        written += length;
    }
    return ADC_DONE;
}
