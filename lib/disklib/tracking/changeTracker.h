// Which blocks of a disk have been written since an earlier moment, for backups and snapshots.
//
// A moment is named by a change id: the tracker's UUID and an epoch, a number that only rises.
// Recent changes are bit maps in memory, one for each epoch of a log. A flush stamps them into a
// file beside the disk (changeTrackerFile.h), which holds for each block the epoch at which it last
// changed.
//
// An answer may name too many blocks, never too few. A file that wasn't closed in order may lack
// changes, so the next writer starts a new history under a new UUID.
//
// A tracker has no lock: its disk's serves. Calls that touch the file block.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/misc/containers/bitVector.h"

// Passed on as numbers, inside DISKLIB_CHANGETRACK.
enum [[nodiscard]] ChangeTrackerError : uint32_t{
    CHANGETRACK_OK = 0,
    CHANGETRACK_ALREADYTRACKING = 1,
    CHANGETRACK_NOTRACKING = 2,
    CHANGETRACK_NOMEM = 3,
    CHANGETRACK_MAPTOOBIG = 4,
    CHANGETRACK_INVALIDUUID = 5,
    CHANGETRACK_INVALIDEPOCH = 6,
    CHANGETRACK_PASTEND = 7,
    CHANGETRACK_NOTOPEN = 8,
    CHANGETRACK_IO = 9,
    CHANGETRACK_CTKUNLINK = 10,
    CHANGETRACK_INVALIDRANGE = 11,
    CHANGETRACK_INVSIGNATURE = 12,
    CHANGETRACK_UNKNOWNVERSION = 13,
    CHANGETRACK_NEEDREINIT = 14,
    CHANGETRACK_FILEEXISTS = 15,
    CHANGETRACK_RENAME = 16,
    CHANGETRACK_NOATTACH = 17,
    CHANGETRACK_NEEDRESIZE = 18,
    CHANGETRACK_NOFILTER = 19,
    CHANGETRACK_ERRFILTER = 20,
    CHANGETRACK_LEGACYDISK = 21,
    CHANGETRACK_INVALIDSIZE = 22,
    CHANGETRACK_INVALID = 23,
};

// Texts that live as long as the process: a message string (lib/user/msg.h), and its English text.
const char* ChangeTracker_Err2MsgString(ChangeTrackerError error);
const char* ChangeTracker_Err2String(ChangeTrackerError error);

struct ChangeTracker;

// Lets go as a crash would. ChangeTracker_Close is the orderly end.
template <>
struct std::default_delete<ChangeTracker> {
    void operator()(ChangeTracker* tracker) const;
};

struct ChangeId {
    std::string uuid;  // in the spaced form
    uint32_t epoch = 0;
};

// A set of changed blocks: an epoch of the log, or the answer to a query. Sizes are in sectors.
struct ChangeTrackerEpoch {
    uint64_t capacity = 0;
    uint64_t blockSize = 0;
    uint32_t changedCount = 0;
    uint32_t startEpoch = 0;
    std::unique_ptr<BitVector> changedBlocks;
    uint32_t unflushedCount = 0;  // an estimate of those that aren't in the file yet
    uint32_t endEpoch = 0;
};

struct ChangeTrackerArea {
    uint64_t startSector;
    uint64_t numSectors;

    bool operator==(const ChangeTrackerArea&) const = default;
};

// ---- Trackers. On failure an output tracker is null. --------------------------------------------

// "/a/disk.vuvu" has "/a/disk-ctk.vuvu".
std::string ChangeTracker_GetFileName(const std::string& diskPath);

// A new history, in a file that replaces any other; in memory only when the path is empty. A block
// size of 0 leaves the choice to the tracker. The disk's path also gives the file's permissions.
ChangeTrackerError ChangeTracker_Init(const std::string& diskPath, uint64_t capacity,
                                      uint64_t blockSize, std::unique_ptr<ChangeTracker>* tracker);
ChangeTrackerError ChangeTrackerInitOnDisk(const std::string& path, const std::string& diskPath,
                                           uint64_t capacity, uint64_t blockSize,
                                           std::unique_ptr<ChangeTracker>* tracker);
// `openFlags` are the disk's. A file that is missing, damaged, still in use or for another capacity
// is made anew; a tracker that may only read opens all the same, and fails every query.
ChangeTrackerError ChangeTracker_Open(const std::string& path, const std::string& diskPath,
                                      uint32_t openFlags, uint64_t capacity,
                                      std::unique_ptr<ChangeTracker>* tracker);
// The tracker is gone also on failure, and its history with it.
ChangeTrackerError ChangeTracker_Close(std::unique_ptr<ChangeTracker> tracker);
// Deletes the file at `path`, or the tracker's when that is empty. The tracker may be null.
ChangeTrackerError ChangeTracker_Delete(std::unique_ptr<ChangeTracker> tracker,
                                        const std::string& path);

const std::string& ChangeTracker_GetPath(const ChangeTracker* tracker);  // empty without a file
uint64_t ChangeTracker_GetBlockSize(const ChangeTracker* tracker);

// In memory only. What lies beyond the capacity is left out.
void ChangeTracker_RecordWrite(ChangeTracker* tracker, uint64_t startSector, uint64_t numSectors);

enum class ChangeTrackerFlushing {
    Periodic,  // each 100,000th call flushes
    Forced,
};
// Does nothing without a file that may be written. After a failure the next flush does it all.
ChangeTrackerError ChangeTracker_Flush(ChangeTracker* tracker, ChangeTrackerFlushing when);

// The moment of the last flush.
ChangeTrackerError ChangeTracker_GetChangeId(const ChangeTracker* tracker, ChangeId* id);
// Every block that was written after that id was taken.
ChangeTrackerError ChangeTracker_GetChanges(ChangeTracker* tracker, const ChangeId& since,
                                            ChangeTrackerEpoch* changes);
ChangeTrackerError ChangeTracker_AdvanceEpoch(ChangeTracker* tracker, uint32_t increment,
                                              uint32_t* epochCounter);

// Epochs of a caller's own, which need no file. Collect ends one and tells what was written since
// it began, and begins the next; Release only ends it.
ChangeTrackerError ChangeTrackerPushEpoch(ChangeTracker* tracker, ChangeId* id);
ChangeTrackerError ChangeTracker_CollectEpoch(ChangeTracker* tracker, const ChangeId& id,
                                              ChangeTrackerEpoch* changes, ChangeId* next);
ChangeTrackerError ChangeTracker_ReleaseEpoch(ChangeTracker* tracker, const ChangeId& id);

// Records in the destination what has changed in the source since that epoch of the source's.
ChangeTrackerError ChangeTracker_Merge(ChangeTracker* source, uint32_t sinceEpoch,
                                       ChangeTracker* destination);
// The blocks grow when there would be too many. The tracker goes on recording afterwards.
ChangeTrackerError ChangeTracker_Resize(ChangeTracker* tracker, uint64_t capacity);
ChangeTrackerError ChangeTracker_Rename(ChangeTracker* tracker, const std::string& newDiskPath);

// A copy of the history for another disk, on which the source's change ids stay valid.
ChangeTrackerError ChangeTracker_Clone(ChangeTracker* source, const std::string& newDiskPath,
                                       std::unique_ptr<ChangeTracker>* clone);
// The same from a file that nobody has open. One that wasn't closed in order may lack changes, and
// gives the clone a new history.
ChangeTrackerError ChangeTracker_CloneFile(const std::string& sourcePath, uint64_t capacity,
                                           const std::string& newDiskPath,
                                           std::unique_ptr<ChangeTracker>* clone);

// Around a combine that writes into another link. Meanwhile that link's file is marked as in use;
// after a success it is a copy of the live tracker's. `live` may be null, and `*target` may stay
// so.
struct ChangeTrackerCombineTarget {
    std::string diskPath;
    bool supportsTracking;
    bool hasFile;
};
ChangeTrackerError ChangeTracker_StartCombine(const ChangeTracker* live,
                                              const ChangeTrackerCombineTarget& link,
                                              std::unique_ptr<ChangeTracker>* target);
ChangeTrackerError ChangeTracker_EndCombine(std::unique_ptr<ChangeTracker> target,
                                            ChangeTracker* live, bool succeeded);

// ---- Answers ------------------------------------------------------------------------------------

// Setting takes every block that a range touches; clearing only those that it covers.
enum class ChangeTrackerMark { Set, Clear };
void ChangeTracker_SetRanges(ChangeTrackerEpoch* changes, std::span<const ChangeTrackerArea> ranges,
                             ChangeTrackerMark mark);
// The two may differ in block size and capacity.
void ChangeTracker_OrChanges(const ChangeTrackerEpoch& source, ChangeTrackerEpoch* destination);
// Up to `maxAreas` runs of changed blocks, from the block of `startSector` on. The next call starts
// `scannedSectors` further.
ChangeTrackerError ChangeTracker_GetChangedAreas(const ChangeTrackerEpoch& changes,
                                                 uint64_t startSector, size_t maxAreas,
                                                 std::vector<ChangeTrackerArea>* areas,
                                                 uint64_t* scannedSectors);
