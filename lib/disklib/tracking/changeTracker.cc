/*
 * Remembers which blocks of a disk were written since given moments, so that a caller can ask for
 * the changes after an earlier one. Writes mark bits in the newest set of an in-memory log; a
 * flush unites the sets since the last flush, stamps their blocks in the tracking file with the
 * current epoch, and starts a new flush epoch. A query joins the log with the stamps that are
 * newer than the epoch asked about. While a tracker is open for writing its file isn't marked
 * clean; only `ChangeTracker_Close` marks it so, and a file left unclean normally starts a new
 * history when it is next opened. Cloning, resizing and combining therefore flush first, so that
 * the file has the whole history.
 */
#include "lib/disklib/tracking/changeTracker.h"

#include <algorithm>
#include <list>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/tracking/changeTrackerFile.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

constexpr uint64_t kMinBlockSectors = 128;
// Counts the unforced calls of `ChangeTracker_Flush`, not writes or time.
constexpr int32_t kCallsPerFlush = 100000;
// One below the largest 32-bit number: the last epoch that `Push` hands out raises the counter to
// 0xFFFFFFFF, and it never wraps to 0, which would make new stamps look old.
constexpr uint32_t kMaxEpoch = 0xFFFFFFFE;
// Stamps are read and written in pieces of this many, which keeps the buffers on the stack at 16
// KiB.
constexpr size_t kChunkBlocks = 4096;
constexpr char kTemporarySuffix[] = "-tmp";

}  // namespace

// The log of a writable tracker always holds the flush epoch, which starts at `flushedEpoch`. It
// and the newer ones have every change that the file lacks. Writes mark the newest; an epoch that
// leaves the log hands its blocks to the next older one.
struct ChangeTracker {
    // False for a tracker that lives only in memory, which has an empty path.
    bool HasFileToWrite() const { return !readOnly && !path.empty(); }
    ChangeId IdOf(uint32_t epoch) const { return {UUID_FormatSpaced(header.uuid), epoch}; }

    std::string path;
    FileIODescriptor file;
    // The counter in here runs ahead of the one in the file, since `Push` raises it after the
    // header was written.
    ChangeTrackerHeader header;
    // The stamps in the file cover what changed before this epoch; the log covers what came after.
    uint32_t flushedEpoch = 0;
    int32_t flushCountdown = kCallsPerFlush;
    bool readOnly = false;
    bool unclean = false;               // the file can't be trusted, and is never marked clean
    std::list<ChangeTrackerEpoch> log;  // the newest first
};

// Deletes without a flush, so the file keeps its mark of being in use. `ChangeTracker_Close` is
// the way to keep the changes; `ChangeTracker_EndCombine` relies on this one.
void std::default_delete<ChangeTracker>::operator()(ChangeTracker* tracker) const {
    delete tracker;
}

namespace {

using EpochLog = std::list<ChangeTrackerEpoch>;

// ---- Sets of blocks -----------------------------------------------------------------------------

ChangeTrackerEpoch EmptySet(const ChangeTracker& tracker, uint32_t startEpoch) {
    // The size comes from the header as it is now, so a resize has to update the header before it
    // makes new sets.
    return {.capacity = tracker.header.capacity,
            .blockSize = tracker.header.blockSize,
            .startEpoch = startEpoch,
            .changedBlocks = BitVector_AllocOrPanic(tracker.header.blockCount)};
}

// Blocks from `first` up to `end`, as far as the set reaches.
void MarkBlocks(ChangeTrackerEpoch* set, uint64_t first, uint64_t end, bool value) {
    // A caller may pass an `end` far beyond the set, as `ChangeTracker_SetRanges` does with
    // `UINT64_MAX`. `changedCount` follows what the bit vector returns, so bits must not be
    // changed without updating it.
    end = std::min(end, set->changedBlocks->numBits);
    if (first < end) {
        set->changedCount +=
            BitVector_SetRange(set->changedBlocks.get(), first, end - first, value);
    }
}

// A block that is touched at all counts as changed: with blocks of 128 sectors, 100 sectors from
// sector 100 on end at 199 and mark blocks 0 and 1. The count is cut to the capacity before it is
// added, so a huge one can't overflow.
void MarkSectors(ChangeTrackerEpoch* set, uint64_t start, uint64_t count) {
    if (count != 0 && start < set->capacity) {
        const uint64_t last = start + std::min(count, set->capacity - start) - 1;
        MarkBlocks(set, start / set->blockSize, last / set->blockSize + 1, true);
    }
}

// Shows each run of changed blocks from `block` on, until the visitor returns false.
template <typename Visitor>
void ForEachRun(const ChangeTrackerEpoch& set, uint64_t block, Visitor visit) {
    uint64_t length;
    // `FindRun` moves `block` to the start of the run it finds; the loop then goes on behind that
    // run.
    while (BitVector_FindRun(set.changedBlocks.get(), block, true, &block, &length) &&
           visit(block, length)) {
        block += length;
    }
}

// ---- The log ------------------------------------------------------------------------------------

ChangeTrackerError Push(ChangeTracker* tracker) {
    if (tracker->readOnly || tracker->header.epochCounter > kMaxEpoch) {
        return CHANGETRACK_INVALIDRANGE;
    }
    tracker->log.push_front(EmptySet(*tracker, tracker->header.epochCounter++));
    return CHANGETRACK_OK;
}

// The blocks of an epoch and of all newer ones.
ChangeTrackerEpoch Gather(const ChangeTracker& tracker, uint32_t startEpoch) {
    ChangeTrackerEpoch all = EmptySet(tracker, startEpoch);
    all.endEpoch = tracker.header.epochCounter;
    for (const ChangeTrackerEpoch& epoch : tracker.log) {
        if (epoch.startEpoch >= startEpoch) {
            ChangeTracker_OrChanges(epoch, &all);
        }
        // The newest sets come first, so this count stops growing at the flush epoch. With sets at
        // 7, 5 and 3 and the flush epoch at 5, a query from 3 counts the blocks of 7 and 5 as
        // unflushed, and those found only in 3 just in `changedCount`.
        if (epoch.startEpoch >= std::max(startEpoch, tracker.flushedEpoch)) {
            all.unflushedCount = all.changedCount;
        }
    }
    return all;
}

// Finds only an epoch that is still in the log. One that was folded is refused, as its blocks can
// no longer be told from those of the older one.
ChangeTrackerError FindEpoch(ChangeTracker* tracker, const ChangeId& id,
                             EpochLog::iterator* epoch) {
    if (id.uuid != tracker->IdOf(0).uuid) {
        return CHANGETRACK_INVALIDUUID;
    }
    *epoch = std::ranges::find(tracker->log, id.epoch, &ChangeTrackerEpoch::startEpoch);
    return *epoch != tracker->log.end() ? CHANGETRACK_OK : CHANGETRACK_INVALIDEPOCH;
}

// The flush epoch stays, whoever asks: the file needs it.
void ChangeTrackerFoldEpoch(ChangeTracker* tracker, EpochLog::iterator epoch) {
    if (epoch->startEpoch == tracker->flushedEpoch) {
        return;
    }
    // A set without an older one can be dropped with its blocks: the flush epoch is then newer, so
    // the file already has them.
    if (const auto older = std::next(epoch); older != tracker->log.end()) {
        ChangeTracker_OrChanges(*epoch, &*older);
    }
    tracker->log.erase(epoch);
}

// Makes the present moment that of the last flush.
void ReplaceFlushEpoch(ChangeTracker* tracker) {
    const auto old =
        std::ranges::find(tracker->log, tracker->flushedEpoch, &ChangeTrackerEpoch::startEpoch);
    // Read before `Push` raises the counter, so it is the start of the new set and also the stamp
    // that the flush has just written.
    const uint32_t now = tracker->header.epochCounter;
    // With the epochs used up the old one goes on, which only makes answers larger.
    if (Push(tracker) == CHANGETRACK_OK) {
        // Must come before the fold, which leaves the set at `flushedEpoch` alone. The old set's
        // blocks still go to an older one if somebody holds it. The iterator survives the push
        // because the log is a list.
        tracker->flushedEpoch = now;
        ChangeTrackerFoldEpoch(tracker, old);
    }
}

// ---- The file -----------------------------------------------------------------------------------

enum class Closing { No, Yes };

// Any write but the closing one leaves the file marked as in use, so a program that dies leaves a
// file that the clean check refuses. The other flags are kept.
ChangeTrackerError WriteHeader(ChangeTracker* tracker, Closing closing) {
    uint32_t& flags = tracker->header.flags;
    flags &= ~(CTK_CLEAN | CTK_INVALID);
    flags |= closing == Closing::Yes && !tracker->unclean ? CTK_CLEAN : 0u;
    return ChangeTrackerWriteHeader(tracker->file, tracker->header);
}

// Chunks without a change are neither read nor written.
ChangeTrackerError StampChanges(ChangeTracker* tracker, const ChangeTrackerEpoch& changes) {
    const uint64_t blockCount = tracker->header.blockCount;
    uint32_t buffer[kChunkBlocks];
    uint64_t block = 0;
    while (BitVector_FindNextBit(changes.changedBlocks.get(), block, true, &block)) {
        // The whole chunk is read first, so that blocks without a change keep their stamps. Block
        // 5000 is in the chunk that starts at 4096.
        const uint64_t first = block - block % kChunkBlocks;
        const std::span stamps(buffer, std::min(kChunkBlocks, blockCount - first));
        if (ChangeTrackerFile_ReadStamps(tracker->file, first, stamps) != CHANGETRACK_OK) {
            return CHANGETRACK_IO;
        }
        // Leaves `block` at the end of the chunk, where the next search starts.
        for (; block < first + stamps.size(); block++) {
            if (BitVector_IsSet(changes.changedBlocks.get(), block)) {
                // The counter is above the start of each epoch in the log, so a later query since
                // one of those finds this block.
                stamps[block - first] = tracker->header.epochCounter;
            }
        }
        if (ChangeTrackerFile_WriteStamps(tracker->file, first, stamps) != CHANGETRACK_OK) {
            return CHANGETRACK_IO;
        }
    }
    return CHANGETRACK_OK;
}

// Stamps go first, then the header, then the new flush epoch. If either write fails the log still
// has the changes, and the next flush writes them again. With sets at 4 and 5 and the counter at
// 6, the blocks are stamped 6, the file's header says 6, and the new flush epoch starts at 6 with
// the counter at 7.
ChangeTrackerError ChangeTrackerFlush(ChangeTracker* tracker, Closing closing) {
    if (!tracker->HasFileToWrite()) {
        return CHANGETRACK_OK;
    }
    const ChangeTrackerEpoch changes = Gather(*tracker, tracker->flushedEpoch);
    ChangeTrackerError error = StampChanges(tracker, changes);
    if (error != CHANGETRACK_OK) {
        return error;
    }
    if (changes.changedCount != 0) {
        tracker->header.lastChangeEpoch = tracker->header.epochCounter;
    }
    // On closing no new epoch is needed, as the tracker is about to go.
    if (error = WriteHeader(tracker, closing); error == CHANGETRACK_OK && closing == Closing::No) {
        ReplaceFlushEpoch(tracker);
    }
    return error;
}

ChangeTrackerError AddStampedBlocks(const ChangeTracker& tracker, ChangeTrackerEpoch* changes) {
    uint32_t buffer[kChunkBlocks];
    for (uint64_t first = 0; first < tracker.header.blockCount; first += kChunkBlocks) {
        const std::span stamps(buffer,
                               std::min<uint64_t>(kChunkBlocks, tracker.header.blockCount - first));
        if (ChangeTrackerFile_ReadStamps(tracker.file, first, stamps) != CHANGETRACK_OK) {
            return CHANGETRACK_IO;
        }
        for (size_t i = 0; i < stamps.size(); i++) {
            // A stamp equal to the start was written by the flush that made that moment, so its
            // change came before it. For a query since 6, a stamp of 6 is left out and one of 7
            // counts.
            if (stamps[i] > changes->startEpoch) {
                MarkBlocks(changes, first + i, first + i + 1, true);
            }
        }
    }
    return CHANGETRACK_OK;
}

// Shared by opening and renaming, so that a renamed file is opened again in the same mode.
FileIOResult OpenFile(ChangeTracker* tracker) {
    return FileIO_Open(&tracker->file, tracker->path,
                       FIO_READ | (tracker->readOnly ? FIO_LOCKFILE : FIO_WRITE), FIO_ACT_OPEN);
}

// `No` is for a file that may rightly be marked as in use, such as the copy of one whose tracker
// is open.
enum class CleanCheck { No, Yes };

ChangeTrackerError ChangeTrackerOpenOnDisk(ChangeTracker* tracker, uint64_t capacity,
                                           CleanCheck check) {
    const char* const path = tracker->path.c_str();
    ChangeTrackerHeader& header = tracker->header;
    ChangeTrackerError error = CHANGETRACK_NOTOPEN;
    if (const FileIOResult result = OpenFile(tracker); result == FIO_NOT_FOUND) {
        Log("DISKLIB-CTK   : %s: Change tracking file %s is missing.\n", __func__, path);
        error = CHANGETRACK_NEEDREINIT;
    } else if (result != FIO_SUCCESS) {
        Log("DISKLIB-CTK   : %s: Could not open tracking file %s (%d).\n", __func__, path, result);
    } else {
        error = ChangeTrackerFile_ReadHeader(tracker->file, &header);
    }
    // The clean check wants the clean flag set and the invalid one not set. A writer also refuses
    // a file whose epochs are used up, because its `Push` below would fail.
    if (error == CHANGETRACK_OK &&
        ((check == CleanCheck::Yes && (header.flags & (CTK_CLEAN | CTK_INVALID)) != CTK_CLEAN) ||
         (!tracker->readOnly && header.epochCounter > kMaxEpoch))) {
        error = CHANGETRACK_NEEDREINIT;
    }
    if (error != CHANGETRACK_OK) {
        Log("DISKLIB-CTK   : Could not open change tracking file \"%s\": %s.\n", path,
            ChangeTracker_Err2String(error));
        // A reader leaves the files on disk as they are.
        if (!tracker->readOnly) {
            File_Unlink(tracker->path + kTemporarySuffix);  // of a combine that was cut short
        }
        return error;
    }
    // The stamps belong to a disk of another size, so they can't be matched to this one.
    if (header.capacity != capacity) {
        Log("DISKLIB-CTK   : Change tracking info size mismatch. Need re-init\n");
        return CHANGETRACK_NEEDREINIT;
    }
    // What the file knows ends at its counter, so the log begins there.
    tracker->flushedEpoch = header.epochCounter;
    if (tracker->readOnly) {
        return CHANGETRACK_OK;
    }
    // The header is written before `Push` raises the counter, so the file and `flushedEpoch` name
    // the same epoch. It also marks the file as in use before the first write is recorded.
    error = WriteHeader(tracker, Closing::No);
    return error != CHANGETRACK_OK ? error : Push(tracker);
}

ChangeTrackerError ChangeTrackerOpen(const std::string& path, const std::string& diskPath,
                                     bool readOnly, CleanCheck check, uint64_t capacity,
                                     std::unique_ptr<ChangeTracker>* tracker) {
    tracker->reset();
    std::unique_ptr<ChangeTracker> opened(new ChangeTracker{.path = path, .readOnly = readOnly});
    const ChangeTrackerError error = ChangeTrackerOpenOnDisk(opened.get(), capacity, check);
    const bool isInvalid = error == CHANGETRACK_INVSIGNATURE || error == CHANGETRACK_NEEDREINIT;
    // A writer replaces a bad file by a new, empty history with a UUID of its own, so ids from the
    // old one are refused. The old descriptor goes first, as the new file takes the same path.
    if (isInvalid && !readOnly) {
        Log("DISKLIB-CTK   : Change tracking invalid; reinitializing.\n");
        opened.reset();
        return ChangeTrackerInitOnDisk(path, diskPath, capacity, 0, tracker);
    }
    if (isInvalid) {
        Log("DISKLIB-CTK   : Change tracking info is unclean. Queries will fail.\n");
        // A reader still gets a tracker, so the disk can be opened. The header is reset because a
        // bad file may have filled it, and `unclean` makes queries answer
        // `CHANGETRACK_NEEDREINIT`.
        opened->header = {.capacity = capacity};
        opened->unclean = true;
    } else if (error != CHANGETRACK_OK) {
        return error;
    }
    *tracker = std::move(opened);
    return CHANGETRACK_OK;
}

void LogLeftover(const char* caller, const std::string& path) {
    if (File_Exists(path)) {
        Log("DISKLIB-CTK   : %s: clobbering leftover CTK file %s\n", caller, path.c_str());
    }
}

ChangeTrackerError ChangeTrackerCloneFD(uint64_t capacity, const std::string& newDiskPath,
                                        const FileIODescriptor& source, CleanCheck check,
                                        std::unique_ptr<ChangeTracker>* clone) {
    const std::string path = ChangeTracker_GetFileName(newDiskPath);
    // Copying a file onto itself would destroy the source.
    if (!FileIO_IsValid(source) || File_IsSameFile(source.fileName, path)) {
        Log("DISKLIB-CTK   : %s: invalid source CTK file descriptor.\n", __func__);
        return CHANGETRACK_INVALID;
    }
    LogLeftover(__func__, path);
    FileIODescriptor copy;
    ChangeTrackerError error = ChangeTrackerFile_Copy(__func__, source, path, newDiskPath, &copy);
    if (error != CHANGETRACK_OK) {
        return error;
    }
    // The copy is closed and opened anew, so it passes the same checks as any tracking file, and
    // is made anew if it fails them.
    error = FileIO_Close(&copy) == FIO_SUCCESS
                ? ChangeTrackerOpen(path, newDiskPath, false, check, capacity, clone)
                : CHANGETRACK_IO;
    // A copy that can't be opened must not stay beside the new disk.
    if (error != CHANGETRACK_OK) {
        File_Unlink(path);
    }
    return error;
}

// Doubles until the blocks fit, so the result is the given size times a power of two and
// `ChangeTracker_Resize` gets a whole factor. The given size must not be 0, which doubling never
// changes.
uint64_t SmallestBlockSize(uint64_t capacity, uint64_t blockSize) {
    while (ChangeTrackerFile_HasTooManyBlocks(capacity, blockSize)) {
        blockSize *= 2;
    }
    return blockSize;
}

// Each new block has the latest stamp of the `factor` old ones that it covers.
ChangeTrackerError Reblock(ChangeTracker* tracker, uint64_t factor) {
    std::vector<uint32_t> stamps(tracker->header.blockCount);
    std::vector<uint32_t> merged(stamps.size());
    ChangeTrackerError error = ChangeTrackerFile_ReadStamps(tracker->file, 0, stamps);
    for (size_t i = 0; i < stamps.size(); i++) {
        // The latest stamp wins, since an older one would hide a change from a query. With a
        // factor of 2, the stamps 3, 7, 0 and 5 become 7 and 5, and the two places left over
        // become 0.
        merged[i / factor] = std::max(merged[i / factor], stamps[i]);
    }
    if (error == CHANGETRACK_OK) {
        error = ChangeTrackerFile_WriteStamps(tracker->file, 0, merged);
    }
    if (error != CHANGETRACK_OK) {
        Warning("DISKLIB-CTK   : Reblocking change info failed: %s.\n",
                ChangeTracker_Err2String(error));
    }
    return error;
}

ChangeTrackerError ResizeFile(ChangeTracker* tracker, uint64_t blockSize, uint32_t blockCount) {
    const uint64_t oldSize = tracker->header.blockSize;
    // Merging comes before the change of the block count, because it reads the old stamps with the
    // old count, which the header still has.
    if (blockSize != oldSize) {
        if (const ChangeTrackerError error = Reblock(tracker, blockSize / oldSize);
            error != CHANGETRACK_OK) {
            return error;
        }
        Log("DISKLIB-CTK   : Resized change tracking block size from %ld to %ld\n", oldSize,
            blockSize);
    }
    if (!ChangeTrackerFile_SetBlockCount(tracker->file, blockCount)) {
        Warning("DISKLIB-CTK   : %s: Could not extend tracking info to %d; invalidating.\n",
                "ChangeTracker_Resize", blockCount);
        return CHANGETRACK_IO;
    }
    return CHANGETRACK_OK;
}

// The copy is whole and clean before it takes the target's name.
ChangeTrackerError ReplaceWithCopy(const std::string& path, ChangeTracker* live) {
    constexpr const char* caller = "ChangeTracker_EndCombine";
    // Puts the blocks of the log into the file, which is what gets copied.
    if (const ChangeTrackerError error = ChangeTrackerFlush(live, Closing::No);
        error != CHANGETRACK_OK) {
        return error;
    }
    const std::string temporary = path + kTemporarySuffix;
    FileIODescriptor copy;
    ChangeTrackerHeader header;
    if (ChangeTrackerFile_Copy(caller, live->file, temporary, path, &copy) != CHANGETRACK_OK) {
        return CHANGETRACK_NOTOPEN;
    }
    Log("DISKLIB-CTK   : resuming %s\n", temporary.c_str());
    ChangeTrackerError error = ChangeTrackerFile_ReadHeader(copy, &header);
    if (error == CHANGETRACK_OK) {
        // The copy comes from a file in use and so isn't marked clean. Nobody writes to it any
        // more, so it gets the mark here.
        header.flags |= CTK_CLEAN;
        error = ChangeTrackerWriteHeader(copy, header);
    }
    if (error == CHANGETRACK_OK) {
        Log("DISKLIB-CTK   : %s: Renaming %s to %s\n", caller, temporary.c_str(), path.c_str());
        if (File_Rename(temporary, path) == 0) {
            return CHANGETRACK_OK;
        }
        Log("DISKLIB-CTK   : %s: Failed to rename %s to %s.\n", caller, temporary.c_str(),
            path.c_str());
        error = CHANGETRACK_NOTOPEN;
    }
    Log("DISKLIB-CTK   : %s: Attempting to unlink %s\n", caller, temporary.c_str());
    // The target keeps its old file, which is still marked as in use.
    File_Unlink(temporary);
    return error;
}

}  // namespace

// ---- Trackers -----------------------------------------------------------------------------------

std::string ChangeTracker_GetFileName(const std::string& diskPath) {
    std::string directory;
    std::string name;
    File_GetPathName(diskPath, &directory, &name);
    // The suffix goes before the last dot: "disk.vmdk" becomes "disk-ctk.vmdk". Without a dot
    // `rfind` gives the largest number, which is cut to the length, so the suffix goes to the end.
    name.insert(std::min(name.rfind('.'), name.size()), "-ctk");
    directory = File_TrimTrailingSlashes(directory);
    // Trimming turns the root directory into an empty string. The check for a full path tells
    // "/disk.vmdk", which needs its slash, from "disk.vmdk", which must not get one.
    return directory.empty() && !File_IsFullPath(diskPath) ? name : directory + "/" + name;
}

// An empty disk path makes a tracker that lives only in memory.
ChangeTrackerError ChangeTracker_Init(const std::string& diskPath, uint64_t capacity,
                                      uint64_t blockSize, std::unique_ptr<ChangeTracker>* tracker) {
    return ChangeTrackerInitOnDisk(diskPath.empty() ? "" : ChangeTracker_GetFileName(diskPath),
                                   diskPath, capacity, blockSize, tracker);
}

ChangeTrackerError ChangeTrackerInitOnDisk(const std::string& path, const std::string& diskPath,
                                           uint64_t capacity, uint64_t blockSize,
                                           std::unique_ptr<ChangeTracker>* tracker) {
    tracker->reset();
    const std::optional<UUID> uuid = UUID_ParseSpaced(UUID_CreateRandom());
    if (!uuid) {
        Warning("%s: UUID generation failure\n", "ChangeTrackerInitInternal");
        return CHANGETRACK_INVALID;
    }
    // With 0 the block size grows until the blocks fit. A size that the caller names is only
    // raised to the minimum, and is refused below if it gives too many blocks.
    if (blockSize == 0) {
        blockSize = SmallestBlockSize(capacity, kMinBlockSectors);
        Log("DISKLIB-CTK   : Auto blocksize for size %ld is %ld.\n", capacity, blockSize);
    } else if (blockSize < kMinBlockSectors) {
        Log("DISKLIB-CTK   : Rounding block size up to minimum of %ld sectors.\n",
            kMinBlockSectors);
        blockSize = kMinBlockSectors;
    }
    if (blockSize > UINT32_MAX || ChangeTrackerFile_HasTooManyBlocks(capacity, blockSize)) {
        return CHANGETRACK_MAPTOOBIG;
    }
    std::unique_ptr<ChangeTracker> made(new ChangeTracker{.path = path});
    // The last block may be partly beyond the disk: 1000 sectors in blocks of 128 give 8 blocks,
    // and the last has 104 sectors.
    made->header = {.capacity = capacity,
                    .blockSize = static_cast<uint32_t>(blockSize),
                    .blockCount = static_cast<uint32_t>(DivideRoundingUp(capacity, blockSize)),
                    .uuid = *uuid};
    // This set becomes the flush epoch, so the new header's counter has to equal the initial
    // `flushedEpoch` of 0.
    ChangeTrackerError error = Push(made.get());
    if (!path.empty()) {
        if (error = ChangeTrackerFile_Create(__func__, path, diskPath, &made->file);
            error != CHANGETRACK_OK) {
            return error;
        }
        const bool sized = ChangeTrackerFile_SetBlockCount(made->file, made->header.blockCount);
        if (!sized || WriteHeader(made.get(), Closing::No) != CHANGETRACK_OK) {
            Log("DISKLIB-CTK   : %s: Failed to %s tracker file \"%s\".\n", __func__,
                sized ? "update header of" : "set size of", path.c_str());
            // A file without its full size or header is removed, not left for a later open.
            static_cast<void>(FileIO_CloseAndUnlink(&made->file));
            return CHANGETRACK_IO;
        }
    }
    *tracker = std::move(made);
    return error;
}

ChangeTrackerError ChangeTracker_Open(const std::string& path, const std::string& diskPath,
                                      uint32_t openFlags, uint64_t capacity,
                                      std::unique_ptr<ChangeTracker>* tracker) {
    // Without I/O the clean check is left out too, so a file that is in use can be opened to look
    // at it.
    return ChangeTrackerOpen(path, diskPath, (openFlags & (OPEN_NOIO | OPEN_RDONLY)) != 0,
                             (openFlags & OPEN_NOIO) != 0 ? CleanCheck::No : CleanCheck::Yes,
                             capacity, tracker);
}

ChangeTrackerError ChangeTracker_Close(std::unique_ptr<ChangeTracker> tracker) {
    // If stamping fails the header isn't written, so the file stays marked as in use and the next
    // writer starts anew. The tracker goes either way.
    const ChangeTrackerError error = ChangeTrackerFlush(tracker.get(), Closing::Yes);
    if (error != CHANGETRACK_OK) {
        Log("DISKLIB-CTK   : Could not flush change tracking info into file \"%s\".\n",
            tracker->path.c_str());
    }
    return error;
}

ChangeTrackerError ChangeTracker_Delete(std::unique_ptr<ChangeTracker> tracker,
                                        const std::string& path) {
    // A path that is given wins over the tracker's own, which is copied here because the tracker
    // goes before the file does.
    const std::string doomed = path.empty() && tracker != nullptr ? tracker->path : path;
    tracker.reset();
    // A file that wasn't there counts as deleted.
    if (!doomed.empty() && File_Unlink(doomed) != 0 && File_Exists(doomed)) {
        Log("DISKLIB-CTK   : Could not unlink tracking file \"%s\".\n", doomed.c_str());
        return CHANGETRACK_CTKUNLINK;
    }
    return CHANGETRACK_OK;
}

const std::string& ChangeTracker_GetPath(const ChangeTracker* tracker) { return tracker->path; }
uint64_t ChangeTracker_GetBlockSize(const ChangeTracker* tracker) {
    return tracker->header.blockSize;
}

void ChangeTracker_RecordWrite(ChangeTracker* tracker, uint64_t startSector, uint64_t numSectors) {
    // The log of a read-only tracker is empty, so nothing is recorded there.
    if (!tracker->log.empty()) {
        MarkSectors(&tracker->log.front(), startSector, numSectors);
    }
}

ChangeTrackerError ChangeTracker_Flush(ChangeTracker* tracker, ChangeTrackerFlushing when) {
    if (!tracker->HasFileToWrite()) {
        return CHANGETRACK_OK;
    }
    if (when == ChangeTrackerFlushing::Forced) {
        // Each unforced call counts down, and the 100000th in a row flushes.
        Log("DISKLIB-CTK   : Forcing flush of change info for \"%s\".\n", tracker->path.c_str());
    } else if (--tracker->flushCountdown <= 0) {
        Log("DISKLIB-CTK   : Periodic flush was triggered for \"%s\".\n", tracker->path.c_str());
    } else {
        return CHANGETRACK_OK;
    }
    // Reset before the flush, so after a failure the next periodic try is again 100000 calls away.
    tracker->flushCountdown = kCallsPerFlush;
    return ChangeTrackerFlush(tracker, Closing::No);
}

// The id names the moment of the last flush, not the present one. A caller who wants the present
// has to force a flush first.
ChangeTrackerError ChangeTracker_GetChangeId(const ChangeTracker* tracker, ChangeId* id) {
    *id = tracker->unclean ? ChangeId() : tracker->IdOf(tracker->flushedEpoch);
    return tracker->unclean ? CHANGETRACK_NEEDREINIT : CHANGETRACK_OK;
}

ChangeTrackerError ChangeTracker_GetChanges(ChangeTracker* tracker, const ChangeId& since,
                                            ChangeTrackerEpoch* changes) {
    *changes = {};
    if (tracker->unclean) {
        return CHANGETRACK_NEEDREINIT;
    }
    if (since.uuid != tracker->IdOf(0).uuid) {
        return CHANGETRACK_INVALIDUUID;
    }
    // Epochs after the last flush can be in the log, but only `ChangeTracker_CollectEpoch` answers
    // for them.
    if (since.epoch > tracker->flushedEpoch) {
        return CHANGETRACK_INVALIDRANGE;
    }
    if (since.epoch == 0 && (tracker->header.flags & CTK_EPOCH_ZERO_KNOWN) == 0) {
        return CHANGETRACK_INVALIDEPOCH;
    }
    ChangeTrackerEpoch found = Gather(*tracker, since.epoch);
    // The log alone is enough when the question starts at the last flush. A tracker in memory
    // stays at flush epoch 0, so it never gets to reading its missing file.
    if (since.epoch < tracker->flushedEpoch &&
        AddStampedBlocks(*tracker, &found) != CHANGETRACK_OK) {
        return CHANGETRACK_IO;
    }
    *changes = std::move(found);
    return CHANGETRACK_OK;
}

// The sum is made in 64 bits, so it can't wrap. The counter is handed out even on failure, and an
// increment of 0 just reads it.
ChangeTrackerError ChangeTracker_AdvanceEpoch(ChangeTracker* tracker, uint32_t increment,
                                              uint32_t* epochCounter) {
    const bool fits = uint64_t{tracker->header.epochCounter} + increment <= kMaxEpoch;
    tracker->header.epochCounter += fits ? increment : 0;
    *epochCounter = tracker->header.epochCounter;
    return fits ? CHANGETRACK_OK : CHANGETRACK_INVALIDRANGE;
}

ChangeTrackerError ChangeTrackerPushEpoch(ChangeTracker* tracker, ChangeId* id) {
    const ChangeTrackerError error = Push(tracker);
    *id = error == CHANGETRACK_OK ? tracker->IdOf(tracker->log.front().startEpoch) : ChangeId();
    return error;
}

ChangeTrackerError ChangeTracker_CollectEpoch(ChangeTracker* tracker, const ChangeId& id,
                                              ChangeTrackerEpoch* changes, ChangeId* next) {
    *changes = {};
    EpochLog::iterator epoch;
    ChangeTrackerError error = FindEpoch(tracker, id, &epoch);
    if (error != CHANGETRACK_OK) {
        return error;
    }
    // Gathered before the push, so the answer ends where the `next` epoch starts and no write
    // falls between them.
    ChangeTrackerEpoch found = Gather(*tracker, id.epoch);
    if (error = ChangeTrackerPushEpoch(tracker, next); error == CHANGETRACK_OK) {
        // The blocks move to the next older set, whose holder still needs them. If the push fails
        // the epoch stays, and the caller can ask again with the same id.
        ChangeTrackerFoldEpoch(tracker, epoch);
        *changes = std::move(found);
    }
    return error;
}

// Ends an epoch without an answer. Releasing the flush epoch succeeds but leaves it in the log.
ChangeTrackerError ChangeTracker_ReleaseEpoch(ChangeTracker* tracker, const ChangeId& id) {
    EpochLog::iterator epoch;
    const ChangeTrackerError error = FindEpoch(tracker, id, &epoch);
    if (error == CHANGETRACK_OK) {
        ChangeTrackerFoldEpoch(tracker, epoch);
    }
    return error;
}

ChangeTrackerError ChangeTracker_Merge(ChangeTracker* source, uint32_t sinceEpoch,
                                       ChangeTracker* destination) {
    ChangeTrackerEpoch changes;
    // The id is made from the source's own UUID, so only the epoch can be refused, for example one
    // after its last flush.
    ChangeTrackerError error = ChangeTracker_GetChanges(source, source->IdOf(sinceEpoch), &changes);
    if (error != CHANGETRACK_OK) {
        Log("DISKLIB-CTK   :%s: Could not compute changes from %d to %d: %s.\n", __func__,
            sinceEpoch, source->flushedEpoch, ChangeTracker_Err2String(error));
        return error;
    }
    Log("DISKLIB-CTK   : ChangeTracker_Merge: Merging %u changes.\n", changes.changedCount);
    if (error = Push(destination); error != CHANGETRACK_OK) {
        Log("DISKLIB-CTK   : Could not apply merged changes to destination disk: %s.\n",
            ChangeTracker_Err2String(error));
        return error;
    }
    // The merged blocks get a set of their own, and the fold hands them to the set that was the
    // newest before. The destination's next flush brings them to its file.
    // `ChangeTracker_OrChanges` allows for different block sizes.
    ChangeTracker_OrChanges(changes, &destination->log.front());
    ChangeTrackerFoldEpoch(destination, destination->log.begin());
    return CHANGETRACK_OK;
}

ChangeTrackerError ChangeTracker_Resize(ChangeTracker* tracker, uint64_t capacity) {
    ChangeTrackerHeader& header = tracker->header;
    if (tracker->readOnly) {
        return CHANGETRACK_IO;
    }
    // Starts from the present size, so blocks grow when there would be too many but never shrink.
    const uint64_t blockSize = SmallestBlockSize(capacity, header.blockSize);
    if (blockSize > UINT32_MAX) {
        return CHANGETRACK_MAPTOOBIG;
    }
    const auto blockCount = static_cast<uint32_t>(DivideRoundingUp(capacity, blockSize));
    // The stamps must be complete in the old layout before the file is rearranged.
    ChangeTrackerError error = ChangeTrackerFlush(tracker, Closing::No);
    if (error != CHANGETRACK_OK) {
        return error;
    }
    if (tracker->HasFileToWrite() &&
        (error = ResizeFile(tracker, blockSize, blockCount)) != CHANGETRACK_OK) {
        // The file may be half converted, so it must not be marked clean later, and queries are
        // refused from here on.
        tracker->unclean = true;
        return error;
    }
    header.capacity = capacity;
    header.blockSize = blockSize;
    header.blockCount = blockCount;
    for (ChangeTrackerEpoch& epoch : tracker->log) {
        // `EmptySet` reads the sizes from the header, which is why that was updated first. The old
        // bits are then carried over into the new blocks.
        const ChangeTrackerEpoch old = std::exchange(epoch, EmptySet(*tracker, epoch.startEpoch));
        ChangeTracker_OrChanges(old, &epoch);
    }
    // The new size counts as a change even when no block is marked.
    header.lastChangeEpoch = header.epochCounter;
    return ChangeTrackerFlush(tracker, Closing::No);
}

ChangeTrackerError ChangeTracker_Rename(ChangeTracker* tracker, const std::string& newDiskPath) {
    const std::string path = ChangeTracker_GetFileName(newDiskPath);
    if (tracker->path.empty() || tracker->path == path) {
        return CHANGETRACK_OK;
    }
    LogLeftover(__func__, path);
    // The move may be a copy, and the lock of a reader goes by the name.
    const bool wasOpen = FileIO_IsValid(tracker->file);
    const bool moved =
        (!wasOpen || FileIO_Close(&tracker->file) == FIO_SUCCESS) && File_Move(tracker->path, path);
    // The path changes only if the file moved, so after a failed move the file is opened again
    // under its old name and tracking can go on, though the call reports an error.
    if (moved) {
        tracker->path = path;
    }
    const bool reopened = !wasOpen || OpenFile(tracker) == FIO_SUCCESS;
    return moved && reopened ? CHANGETRACK_OK : CHANGETRACK_RENAME;
}

ChangeTrackerError ChangeTracker_Clone(ChangeTracker* source, const std::string& newDiskPath,
                                       std::unique_ptr<ChangeTracker>* clone) {
    clone->reset();
    // A copy would make a history with gaps look whole.
    if (source->unclean) {
        return ChangeTracker_Init(newDiskPath, source->header.capacity, 0, clone);
    }
    // The copy is made from the file, so the blocks in the log have to get there first.
    const ChangeTrackerError error = ChangeTrackerFlush(source, Closing::No);
    return error != CHANGETRACK_OK ? error
                                   : ChangeTrackerCloneFD(source->header.capacity, newDiskPath,
                                                          source->file, CleanCheck::No, clone);
}

ChangeTrackerError ChangeTracker_CloneFile(const std::string& sourcePath, uint64_t capacity,
                                           const std::string& newDiskPath,
                                           std::unique_ptr<ChangeTracker>* clone) {
    clone->reset();
    FileIODescriptor source;
    if (FileIO_Open(&source, sourcePath, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        Log("DISKLIB-CTK   : %s: Failed to open source CTK file %s.\n", __func__,
            sourcePath.c_str());
    }
    // A source that didn't open is refused in there. The clean check is on because no tracker has
    // flushed this file; if it fails, the copy becomes a new, empty history.
    return ChangeTrackerCloneFD(capacity, newDiskPath, source, CleanCheck::Yes, clone);
}

ChangeTrackerError ChangeTracker_StartCombine(const ChangeTracker* live,
                                              const ChangeTrackerCombineTarget& link,
                                              std::unique_ptr<ChangeTracker>* target) {
    target->reset();
    const std::string path = ChangeTracker_GetFileName(link.diskPath);
    if (live == nullptr || live->path.empty()) {
        // The link takes over data whose changes nobody tracked, so its old history would have
        // gaps and is deleted.
        return link.hasFile ? ChangeTracker_Delete(nullptr, path) : CHANGETRACK_OK;
    }
    const ChangeTrackerHeader& header = live->header;
    // Opening for writing marks the target's file as in use, and the mark stays if the combine is
    // cut short.
    if (link.hasFile) {
        return ChangeTrackerOpen(path, link.diskPath, false, CleanCheck::No, header.capacity,
                                 target);
    }
    return link.supportsTracking ? ChangeTrackerInitOnDisk(path, link.diskPath, header.capacity,
                                                           header.blockSize, target)
                                 : CHANGETRACK_OK;
}

ChangeTrackerError ChangeTracker_EndCombine(std::unique_ptr<ChangeTracker> target,
                                            ChangeTracker* live, bool succeeded) {
    Log("DISKLIB-CTK   : %s()\n", __func__);
    if (target == nullptr) {
        return CHANGETRACK_OK;
    }
    // Its file stays marked as in use, so that it isn't trusted unless the copy replaces it.
    const std::string path = target->path;
    target.reset();
    // After a failed combine, or with a live history that has gaps, the target's file isn't
    // replaced, so the next writer starts it anew.
    return succeeded && !live->unclean ? ReplaceWithCopy(path, live) : CHANGETRACK_OK;
}

// ---- Answers ------------------------------------------------------------------------------------

void ChangeTracker_SetRanges(ChangeTrackerEpoch* changes, std::span<const ChangeTrackerArea> ranges,
                             ChangeTrackerMark mark) {
    for (const auto& [start, count] : ranges) {
        // Setting rounds outwards and clearing inwards, so a change is never lost. With blocks of
        // 128, the 200 sectors from 100 on set blocks 0 to 2 but clear only block 1.
        if (mark == ChangeTrackerMark::Set) {
            MarkSectors(changes, start, count);
        } else if (start < changes->capacity) {
            // The last block is covered when the range reaches the end of the disk.
            const bool toEnd = count >= changes->capacity - start;
            // The sum can't overflow, as it is below the capacity whenever it is used. With 1000
            // sectors, clearing from 896 to the end would stop before block 7 without `toEnd`,
            // because 1000 / 128 is 7.
            MarkBlocks(changes, DivideRoundingUp(start, changes->blockSize),
                       toEnd ? UINT64_MAX : (start + count) / changes->blockSize, false);
        }
    }
}

void ChangeTracker_OrChanges(const ChangeTrackerEpoch& source, ChangeTrackerEpoch* destination) {
    if (source.blockSize == destination->blockSize) {
        destination->changedCount +=
            BitVector_OrCountNew(source.changedBlocks.get(), destination->changedBlocks.get());
        return;
    }
    // With different sizes the runs go over as sectors and are rounded outwards: block 1 of 128
    // sectors marks block 0 of 256, and block 1 of 256 marks blocks 2 and 3 of 128.
    ForEachRun(source, 0, [&](uint64_t block, uint64_t length) {
        MarkSectors(destination, block * source.blockSize, length * source.blockSize);
        return true;
    });
}

ChangeTrackerError ChangeTracker_GetChangedAreas(const ChangeTrackerEpoch& changes,
                                                 uint64_t startSector, size_t maxAreas,
                                                 std::vector<ChangeTrackerArea>* areas,
                                                 uint64_t* scannedSectors) {
    areas->clear();
    *scannedSectors = 0;
    if (startSector >= changes.capacity) {
        return CHANGETRACK_PASTEND;
    }
    // Needed because the visitor adds an area before it looks at the limit.
    if (maxAreas == 0) {
        return CHANGETRACK_OK;
    }
    uint64_t end = 0;
    // The search starts at the block that contains `startSector`, so the first area can begin
    // before it: with blocks of 128, a start at 300 looks from sector 256 on.
    ForEachRun(changes, startSector / changes.blockSize, [&](uint64_t block, uint64_t length) {
        const uint64_t first = block * changes.blockSize;
        // The last block may reach beyond the disk, so the area is cut at the capacity.
        end = std::min((block + length) * changes.blockSize, changes.capacity);
        areas->push_back({first, end - first});
        return areas->size() < maxAreas;
    });
    *scannedSectors = (areas->size() == maxAreas ? end : changes.capacity) - startSector;
    return CHANGETRACK_OK;
}
