// Giving a disk's unused storage back to the host.
//
// These block, and but for the steps the disk takes no requests meanwhile. After a failure, a
// cancel or a crash it has the contents that it had.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/extent.h"

bool DiskLib_IsShrinkable(DiskLibHandle* handle);

// Drops the top link's grains that hold only zeros. A copy is built beside each file, or in
// `temporaryDir` (may be empty) when there is no room.
[[nodiscard]] DiskLibError DiskLib_Shrink(DiskLibHandle* handle,
                                          DiskLibProgressCallback progress = {},
                                          DiskShrinkMode mode = SHRINK_DEFAULT,
                                          const std::string& temporaryDir = {});

// The same in steps, for a disk that stays in use. See DiskExtentShrink: requests are stopped for
// each Advance, and go on during Work. The disk must be open as long as this lives. Letting go of
// it cancels what isn't done.
class DiskLibShrinkSteps {
  public:
    DiskLibShrinkSteps(DiskLibHandle* handle, DiskLibProgressCallback progress, DiskShrinkMode mode,
                       std::string temporaryDir);
    bool Advance();  // false when no step is left
    void Work();
    // An extent that fails doesn't keep the others from their turn; a cancel does.
    DiskLibError Result() const { return result_; }

  private:
    DiskLibError Begin();
    DiskLibError AdvanceExtent(bool* done);

    DiskLibHandle* const handle_;
    const DiskLibProgressCallback callback_;
    const DiskShrinkMode mode_;
    const std::string temporaryDir_;
    std::vector<DiskExtent*> extents_;  // that are still to come, the next one last
    std::optional<DiskLibProgress> progress_;
    std::unique_ptr<DiskExtentShrink> current_;
    DiskLibError result_ = DISKLIB_SUCCESS;
};

// NOTSUPPORTED for sparse disks, whose shrink is cancelled by its progress callback.
[[nodiscard]] DiskLibError DiskLib_ShrinkCancel(DiskLibHandle* handle);

// Puts the grains of every writable link in order. RDONLY when there is none.
[[nodiscard]] DiskLibError DiskLib_Defragment(DiskLibHandle* handle,
                                              DiskLibProgressCallback progress = {},
                                              const std::string& temporaryDir = {});

// Discards the grains of a range of links (upkeep/allocation.h) in which the guest uses no chunk.
// Chunks beyond the map count as used. What the others held is gone.
[[nodiscard]] DiskLibError DiskLib_ShrinkWithAllocMap(DiskLibHandle* handle, uint32_t offset,
                                                      uint32_t count, uint64_t chunkSectors,
                                                      const BitVector* usedChunks,
                                                      DiskLibProgressCallback progress = {});

// No format of this host can release single sectors: the range is checked, and keeps its data. The
// information is all zeros.
[[nodiscard]] DiskLibError DiskLib_Unmap(DiskLibHandle* handle, uint64_t startSector,
                                         uint64_t numSectors);
[[nodiscard]] DiskLibError DiskLib_GetUnmapInfo(DiskLibHandle* handle, DiskExtentUnmapInfo* info);
