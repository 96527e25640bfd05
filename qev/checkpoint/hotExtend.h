// Growing a disk of the running machine, which stands meanwhile. Main thread.
#pragma once

#include <cstdint>
#include <string>

#include "lib/disklib/diskLibError.h"
#include "lib/disklib/ioCounter.h"

struct CheckpointHotExtendResult {
    DiskLibError error;
    bool stunned;  // false when the machine couldn't be stunned, or couldn't run on afterwards
};
using CheckpointHotExtendDoneFn = void (*)(void* data, CheckpointHotExtendResult result);

// The disk is "`prefix``bus`:`target`". `done` is called once, possibly before this returns; the
// user has been told of a refusal.
void Checkpoint_HotExtendDisk(const std::string& prefix, int bus, int target, uint64_t newSectors,
                              DiskLibProgressCallback progress, CheckpointHotExtendDoneFn done,
                              void* data);
