// The instruction decoder: there are no tables yet.
#include "qev/pending/pending.h"
#include "vmcore/decoder/patchDecoder.h"

PENDING void PatchSet_ApplyToDecoder() { LOG_PENDING_ONCE(); }
