// What the virtual CPUs of a software machine share.
#pragma once

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <optional>
#include <shared_mutex>

#include "vmmon/soft/chips/chips.h"
#include "vmmon/soft/codePool.h"
#include "vmmon/soft/codeWatch.h"
#include "vmmon/soft/slots.h"

namespace soft {

struct Machine {
    explicit Machine(bool watchWaits) : codeWatch(watchWaits) {}

    // A processor holds `executing` shared while it may use slots or its translations. Whoever
    // changes the slots holds `changing`, raises Attention::kMemory on all processors, and takes
    // `executing` for itself; the processors let go and queue up at `changing`.
    std::mutex changing;
    std::shared_mutex executing;
    Slots slots;
    CodeWatch codeWatch;
    CodePool codePool;

    Chips chips;

    uint64_t firstTSCOffset;  // the counters begin at 0 with the machine
    std::mutex tscLock;
    std::optional<uint64_t> lastTSCOffset;  // that a request has set; guarded by `tscLock`
};

// Inside the engine, requests return their result or a negative error number.
template <typename Record>
int Give(const Record& record, void* argument) {
    memcpy(argument, &record, sizeof record);
    return 0;
}
template <typename Record>
Record& RecordAt(void* argument) {
    return *static_cast<Record*>(argument);
}

}  // namespace soft
