// How the library's jobs take a disk's digest along. Inside the library only.
//
// A job does the digest's share first. A digest that is left behind or half done is harmless, since
// it doesn't match its data disk's content id.
#pragma once

#include <cstdint>
#include <string>

#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/progressPhase.h"

// Opens the digest that the disk names, if any, or ends an open that was deferred. A failure is
// logged, and leaves the handle without a digest.
void DiskLibDigestOpen(DiskLibHandle* handle);
[[nodiscard]] DiskLibError DiskLibDigestClose(DiskLibHandle* handle);

// A job on a disk with a digest reports the digest's share as its first half.
class DiskLibDigestProgress {
  public:
    DiskLibDigestProgress(const DiskLibHandle& handle, DiskLibProgressCallback caller);

    DiskLibProgressCallback ForDigest() { return digest_.Callback(); }
    DiskLibProgressCallback ForDisk() { return hasDigest_ ? disk_.Callback() : disk_.caller; }

  private:
    const bool hasDigest_;
    DiskLibPhase digest_;
    DiskLibPhase disk_;
};

// Marks a disk that was just made as a digest, or deletes it.
[[nodiscard]] DiskLibError DiskLibDigestMark(const std::string& digestPath);
// Names the digest of its standard name in the disk's database.
[[nodiscard]] DiskLibError DiskLibDigestRecord(DiskLibHandle* handle);
// Deletes the disk at the path unless it holds data: FILEEXISTS then. Succeeds if there is none.
[[nodiscard]] DiskLibError DiskLibDigestDelete(const std::string& digestPath);

// These make the digest for a child or clone that is yet to be made at the path, and leave nothing
// after a failure. The handle has a digest.
[[nodiscard]] DiskLibError DiskLibDigestCreateChild(DiskLibHandle* parent,
                                                    const std::string& childPath,
                                                    DiskLibProgressCallback progress);
[[nodiscard]] DiskLibError DiskLibDigestClone(DiskLibHandle* source, const std::string& clonePath,
                                              DiskLibProgressCallback progress);

// Before and after the disk itself grows to the capacity. They succeed without a digest.
[[nodiscard]] DiskLibError DiskLibDigestMakeRoom(DiskLibHandle* handle, uint64_t capacity,
                                                 DiskLibProgressCallback progress);
[[nodiscard]] DiskLibError DiskLibDigestFollowGrowth(DiskLibHandle* handle);
