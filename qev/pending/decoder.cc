// The instruction decoder: nothing is decoded.
#include "vmcore/decoder/decoder.h"

#include "qev/pending/pending.h"

PENDING void Decoder_LoadOpcodePatchSet() { LOG_PENDING_ONCE(); }
