// Changing the shape of a chain: combining links, and putting one chain on another.
//
// A range is `count` links from `offset` on, where 0 is the top. A combine copies the data of all
// but the lowest into the lowest, which then has the contents and the content id of the topmost;
// deleting the others, and giving their child its new parent (reparent.h), is left to the caller.
// The two lowest links must be writable: OPEN_FIRST_PARENT_RW or OPEN_NO_RDONLY_PARENTS.
//
// However a combine ends, the chain shows what it showed before. One that was cancelled or crashed
// is taken up about where it stopped. Until one has succeeded, the links of the range below the
// topmost no longer show their own old contents. They get new content ids at the start, so that
// their other children are refused from then on.
#pragma once

#include <cstdint>

#include "lib/disklib/diskLib.h"

[[nodiscard]] DiskLibError DiskLib_Combine(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                           DiskLibProgressCallback progress = {});

// The same beside the disk's requests. It returns ASYNC, and `done` runs once. In between, each
// call of `chunkReady` asks for a call of DiskLib_CombineNextChunk, at the caller's pace. A write
// to a link of the range makes the job fail with BUSY.
struct DiskLibCombineCallbacks {
    void (*chunkReady)(void* clientData);
    DiskLibDoneFn done;
    void* clientData;
};
DiskLibError DiskLibCombine(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                            DiskLibProgressCallback progress,
                            const DiskLibCombineCallbacks& callbacks);
DiskLibError DiskLib_CombineNextChunk(DiskLibHandle* handle);  // ASYNC, or INVAL when none is due
// `done` has run when this returns. Not from the progress callback, which has its own way.
DiskLibError DiskLib_CombineCancel(DiskLibHandle* handle);

// By how many bytes the destination grows at most. The precise answer reads the allocation maps.
enum class DiskLibEstimate { Quick, Precise };
[[nodiscard]] DiskLibError DiskLib_SpaceNeededForCombine(DiskLibHandle* handle, uint32_t offset,
                                                         uint32_t count, DiskLibEstimate estimate,
                                                         DiskLibProgressCallback progress,
                                                         uint64_t* bytes);
// NOSPACE, with the need in units of 64 KiB as its extra value, when the host lacks the room.
[[nodiscard]] DiskLibError DiskLib_IsCombinePossible(DiskLibHandle* handle, uint32_t offset,
                                                     uint32_t count,
                                                     DiskLibProgressCallback progress = {});
// What a combine does to the descriptors, for data that has been copied by other means.
[[nodiscard]] DiskLibError DiskLib_FixDescriptorAfterCombine(DiskLibHandle* handle, uint32_t offset,
                                                             uint32_t count);

// Puts the parent's links below those of the child, which was opened without its parents. Neither
// has requests running. The parent's handle is gone afterwards, also on failure.
[[nodiscard]] DiskLibError DiskLib_Attach(DiskLibHandle* parent, DiskLibHandle* child);
