// Calls into the disk layer for growing a disk of the running machine, which is named as in the
// configuration ("sata0:1"). Main thread.
#pragma once

#include <cstdint>
#include <string>

#include "lib/disklib/diskLibError.h"
#include "lib/disklib/ioCounter.h"

// Whether the disk may grow while the machine runs.
DiskLibError Disk_HotExtend(const std::string& disk, uint64_t newSectors);
// After that has agreed, while the machine is paused: closes the disk, grows its files and tells
// its controller. The disk is opened again when the machine runs on.
DiskLibError Disk_GrowStunned(const std::string& disk, uint64_t newSectors,
                              DiskLibProgressCallback progress);
