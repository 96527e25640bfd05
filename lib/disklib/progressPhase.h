// One phase's progress as a share of the whole job's.
#pragma once

#include <cstdint>

#include "lib/disklib/ioCounter.h"

// The phase is the stretch of `length` from `start` on, in a job that is `whole` long.
struct DiskLibPhase {
    // Good for as long as this record lives.
    DiskLibProgressCallback Callback() { return {Report, this}; }

    static bool Report(void* clientData, uint64_t done, uint64_t total) {
        const auto* phase = static_cast<const DiskLibPhase*>(clientData);
        const uint64_t share =
            total == 0 ? phase->length
                       : static_cast<uint64_t>(static_cast<unsigned __int128>(phase->length) *
                                               done / total);
        return phase->caller.function == nullptr ||
               phase->caller.function(phase->caller.clientData, phase->start + share, phase->whole);
    }

    DiskLibProgressCallback caller;
    uint64_t start;
    uint64_t length;
    uint64_t whole;
};
