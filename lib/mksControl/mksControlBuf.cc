/*
 * Zeroes both counters together, so consumed cannot stay beyond length.
 */
#include "lib/mksControl/mksControlBuf.h"

void MKSControlBuf_Reset(MKSControlBuf* buffer) {
    buffer->length = 0;
    buffer->consumed = 0;
}
