// Change tracking of an open disk: which blocks were written since an earlier moment.
//
// A disk is tracked in memory, until it is closed, or with a file that its descriptor names and
// every open for I/O takes up again. Failures of the tracker (tracking/changeTracker.h) come as
// DISKLIB_CHANGETRACK with its code. The calls may run beside the disk's requests.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/tracking/changeTracker.h"

using DiskLibChangeId = ChangeId;

struct DiskLibChangeInfo {
    DiskLibChangeId from;
    DiskLibChangeId to;
    ChangeTrackerEpoch changes;

    uint64_t ChangedSectors() const { return changes.changedCount * changes.blockSize; }
};

inline void DiskLib_BlockTrackChangeInfoSetRanges(DiskLibChangeInfo* info,
                                                  std::span<const ChangeTrackerArea> ranges,
                                                  ChangeTrackerMark mark) {
    ChangeTracker_SetRanges(&info->changes, ranges, mark);
}
inline void DiskLib_BlockTrackChangeInfoMerge(const DiskLibChangeInfo& source,
                                              DiskLibChangeInfo* destination) {
    ChangeTracker_OrChanges(source.changes, &destination->changes);
}

bool DiskLib_BlockTrackIsActive(DiskLibHandle* handle);
std::string DiskLib_BlockTrackFileName(DiskLibHandle* handle);  // empty without a file

enum class DiskLibTracking { InMemory, WithFile };
// A block size of 0 is chosen to suit the disk. LEGACYDISK for a type that can't name a file.
[[nodiscard]] DiskLibError DiskLib_BlockTrackActivate(
    DiskLibHandle* handle, uint64_t blockSectors = 0,
    DiskLibTracking tracking = DiskLibTracking::WithFile);
// Deletes the file.
[[nodiscard]] DiskLibError DiskLib_BlockTrackDeactivate(DiskLibHandle* handle);
// Starts a new history, in which no earlier change id is valid.
[[nodiscard]] DiskLibError DiskLib_BlockTrackReset(DiskLibHandle* handle);

[[nodiscard]] DiskLibError DiskLib_BlockTrackFlush(DiskLibHandle* handle);
// The moment of the last flush.
[[nodiscard]] DiskLibError DiskLib_BlockTrackGetInfo(DiskLibHandle* handle, DiskLibChangeId* id);
[[nodiscard]] DiskLibError DiskLib_BlockTrackGetBlockSize(DiskLibHandle* handle, uint64_t* sectors);
[[nodiscard]] DiskLibError DiskLib_BlockTrackAdvanceEpoch(DiskLibHandle* handle,
                                                          uint64_t increment);

[[nodiscard]] DiskLibError DiskLib_BlockTrackQueryChanges(DiskLibHandle* handle,
                                                          const DiskLibChangeId& since,
                                                          DiskLibChangeInfo* info);
// Changes since the disk was made aren't kept: always UNSUPPORTEDFEATURE.
[[nodiscard]] DiskLibError DiskLib_BlockTrackQueryAllChanges(DiskLibHandle* handle,
                                                             DiskLibChangeInfo* info);

// Each query of a session tells what was written since the one before. After one has failed all do.
struct DiskLibTrackSession {
    DiskLibChangeId id;
    DiskLibError status = DISKLIB_SUCCESS;
};
[[nodiscard]] DiskLibError DiskLib_BlockTrackStartSession(DiskLibHandle* handle,
                                                          DiskLibTrackSession* session);
[[nodiscard]] DiskLibError DiskLib_BlockTrackQuerySession(DiskLibHandle* handle,
                                                          DiskLibTrackSession* session,
                                                          DiskLibChangeInfo* info);
[[nodiscard]] DiskLibError DiskLib_BlockTrackEndSession(DiskLibHandle* handle,
                                                        const DiskLibTrackSession& session);

// The next call starts `scannedSectors` further. Answers are edited and joined with
// ChangeTracker_SetRanges and ChangeTracker_OrChanges.
[[nodiscard]] DiskLibError DiskLib_BlockTrackGetChangedAreas(const DiskLibChangeInfo& info,
                                                             uint64_t startSector, size_t maxAreas,
                                                             std::vector<ChangeTrackerArea>* areas,
                                                             uint64_t* scannedSectors);

// Records in the destination what has changed in the source since that epoch. Both have one
// history.
[[nodiscard]] DiskLibError DiskLib_BlockTrackMerge(DiskLibHandle* source, uint32_t sinceEpoch,
                                                   DiskLibHandle* destination);

// Records the tracking file's usual name in the descriptor.
[[nodiscard]] DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle* handle);
// Takes up a copy of another disk's tracking file.
[[nodiscard]] DiskLibError DiskLib_BlockTrackRdmClone(const std::string& sourceFile,
                                                      DiskLibHandle* handle);

// Around a combine of `count` links from `offset` on: the lowest of them gets the disk's history.
// `target` may stay null.
[[nodiscard]] DiskLibError DiskLib_BlockTrackStartCombine(DiskLibHandle* handle, uint32_t offset,
                                                          uint32_t count,
                                                          std::unique_ptr<ChangeTracker>* target);
[[nodiscard]] DiskLibError DiskLib_BlockTrackEndCombine(DiskLibHandle* handle, bool succeeded,
                                                        std::unique_ptr<ChangeTracker> target);

// ---- Inside the library ----------------------------------------------------------------------

[[nodiscard]] DiskLibError DiskLibBlockTrackResume(DiskLibHandle* handle);
// The file stays, for the next open.
DiskLibError DiskLibBlockTrackSuspend(DiskLibHandle* handle);
// INVAL when the disk is tracked and a new disk of that type couldn't carry on.
[[nodiscard]] DiskLibError DiskLibBlockTrackCheckCreateType(DiskLibHandle* handle,
                                                            DiskLibCreateType type);
// Copies the disk's history, with what is still in memory, for a new disk. `file` gets the path of
// the copy, and stays empty when there is nothing to copy.
[[nodiscard]] DiskLibError DiskLibBlockTrackCloneToDisk(DiskLibHandle* source,
                                                        const std::string& newDiskPath,
                                                        uint64_t newCapacity, std::string* file);
