// Maps of the disk space that a guest has given up: what its disks' files hold although the guest
// uses it no more. They go into a snapshot's state (DiskHandle::allocationMap), for whoever copies
// the disks.
//
//     ToolsAllocMap_RequestBitmaps   the machine is stopped for a moment, in which tracking of its
//                                    disks' changes begins; then the guest is asked
//     (the machine is stopped for the snapshot)
//     ToolsAllocMap_RetrieveAll      what the guest has written since it was asked counts as used
//     ToolsAllocMap_Done
//
// Main thread.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "lib/disklib/tracking/changeTracker.h"
#include "lib/misc/containers/bitVector.h"
#include "management/tools/backup/guestDiskMap.h"

// `done` is called once, whether there are maps or not.
void ToolsAllocMap_RequestBitmaps(void (*done)(void* data), void* data);
void ToolsAllocMap_RetrieveAll();
// Also gives up a request, whose `done` isn't called then.
void ToolsAllocMap_Done();

// A bit for each chunk of `allocated`, set if the disk's file holds it and the guest neither uses
// any of it nor has changed it.
std::vector<uint8_t> ToolsAllocMapCombine(const GuestDiskBitmap& guest,
                                          std::span<const ChangeTrackerArea> changed,
                                          const BitVector& allocated, uint64_t chunkSectors,
                                          uint64_t capacitySectors);
