// What looks at or rearranges all grains of a sparse extent: counting them, closing the gaps
// between them in place, and rewriting them into a new file.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/disklib/common/extentFormats.h"
#include "lib/disklib/encryptedIO.h"
#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/containers/bitVector.h"
#include "lib/misc/err.h"

namespace {

// Each round of a compaction costs five syncs.
constexpr size_t kGrainsPerRound = 2048;
// Stands for a slot that no entry points to.
constexpr uint32_t kNoGrain = UINT32_MAX;

// Shows each entry of the range that isn't 0, with the number of its grain in the extent.
template <typename Visitor>
DiskLibError WalkEntries(SparseExtent* extent, uint64_t sector, uint64_t count, Visitor visit) {
    // The walk goes by whole tables. If the range begins or ends inside one, the visitor also sees
    // the entries next to the range. Zeroed grains are shown too, so a visitor that wants a place
    // in the file has to sort out MAGIC_GTE itself.
    return SparseExtentWalkTables(
        extent, sector, count, [&](uint32_t table, const uint8_t* entries) {
            const uint32_t perTable = extent->md->geometry.numGTEsPerGT;
            for (uint32_t i = 0; i < perTable; i++) {
                if (const uint32_t gte = SparseGetGTE(entries, i); gte != UNALLOCATED_GTE) {
                    // Widened before it is multiplied. With 512 entries per table, entry 5 of
                    // table 2 is grain 1029.
                    visit(uint64_t{table} * perTable + i, gte);
                }
            }
        });
}

// Ends the requests that are under way and writes what is dirty, so that the file is the extent.
DiskLibError Settle(SparseExtent* extent) {
    // The jobs below change the file directly, so the extent has to be open, loaded and writable.
    if (!extent->object || extent->md == nullptr || extent->IsReadOnly() ||
        extent->IsForInfoOnly()) {
        return DISKLIB_INVAL;
    }
    // Goes on until there is nothing left to wait for. The lock is taken only after that, for the
    // flush.
    while (ExtentFile_Poll(extent)) {
    }
    const DiskChainLockScope scope(extent->lock);
    return SparseExtentFlushDirtyGTs(extent);
}

// Reads from the start of a grain that lies at that sector of the file. Requests may go on
// meanwhile, since they move no grain.
DiskLibError ReadGrain(SparseExtent* extent, uint64_t grain, uint64_t fileSector, uint64_t sectors,
                       uint8_t* buffer) {
    const iovec entry = {buffer, SectorsToBytes(sectors)};
    // Two places matter here: the data is found by its sector in the file, but it is decrypted by
    // its sector on the disk, which stays the same wherever the grain lies. `sectors` can be less
    // than a grain, for the last one.
    return DiskLib_MakeErrorFromObjLib(DiskLibEncryptedQueue(
        extent->dataKey, extent->object.Get(),
        {.entries = {&entry, 1}, .offset = SectorsToBytes(fileSector), .size = entry.iov_len},
        extent->startSector + grain * extent->md->geometry.grainSectors));
}

// ---- Compaction ---------------------------------------------------------------------------------

// The file is a row of slots, each of one grain. Working from both ends, the first slot whose grain
// is unwanted takes the last grain that is wanted. After each round the file has no gaps below its
// new end, so that the work can stop there.
class Compaction {
  public:
    // Says whether to drop the grain of that number, which lies at that sector of the file.
    using Verdict = std::function<DiskLibError(uint64_t grain, uint64_t fileSector, bool* drop)>;

    Compaction(SparseExtent* extent, const char* job, Verdict verdict, DiskLibProgress* progress)
        : extent_(extent),
          job_(job),
          verdict_(std::move(verdict)),
          progress_(progress),
          grainSectors_(extent->header->grainSize) {}

    // Does the whole extent in one go. The place where it stops is of no use afterwards.
    DiskLibError Run() {
        uint64_t front = 0;
        return RunFrom(&front, UINT64_MAX);
    }

    // Begins behind the slots that an earlier call has dealt with, and ends after it has looked at
    // about that many. Requests may change the extent between two calls: they only add slots at the
    // end, and leave all grains where they are.
    DiskLibError RunFrom(uint64_t* front, uint64_t mostSlots) {
        // The owners are collected anew in each call, because requests may have added grains since
        // the last one.
        DiskLibError error = FindOwners();
        // Slots from `back` on are given up: they were empty, were dropped, or have their grain
        // moved forward. The file will end there after the next commit.
        uint64_t back = owners_.size();
        bool isOver = false;
        while (!DiskLib_Failed(error) && *front < back && !isOver && !IsCancelled()) {
            bool kept = false;
            error = Examine(*front, &kept);
            // Slot `*front` is free now, and this looks for a grain to put there. With six slots
            // of which 1 is unwanted and 5 is empty, the grain of slot 4 goes to slot 1; `back` is
            // then 4, and the work goes on at slot 2.
            while (!DiskLib_Failed(error) && !kept && back - 1 > *front && !isOver) {
                if (error = Examine(--back, &kept); kept) {
                    moves_.push_back({owners_[back], SectorOf(back), SectorOf(*front)});
                }
                // Tested in here as well, since a long stretch of unwanted slots at the end could
                // go far past the limit.
                isOver = numExamined_ >= mostSlots;
            }
            // The slot holds a wanted grain, either its own or one that will be moved there.
            if (kept) {
                ++*front;
            } else if (back - 1 > *front) {
                // The search ended early, so a slot with data would become a gap. Its grain keeps
                // its entry for now, and `*front` stays, so that the next call looks at it again.
                dropped_.erase(owners_[*front]);  // stays until something is found to fill its slot
            } else {
                // No slot is left behind this one that could fill it, so the file ends before it.
                back = *front;
            }
            isOver = numExamined_ >= mostSlots;
            // Only moves count towards the size of a round. `owners_` needn't be updated after a
            // commit: the slots that have changed lie before `*front` or from `back` on, and
            // neither are looked at again.
            if (!DiskLib_Failed(error) && moves_.size() >= kGrainsPerRound) {
                error = Commit(back);
            }
        }
        if (!DiskLib_Failed(error)) {
            // Whatever has been collected is finished also after a cancellation or when the limit
            // is reached, so that the extent is left in order.
            error = Commit(back);
        }
        isDone_ = *front >= back;
        // A cancellation that comes when all slots are done doesn't count as one. Stopping at the
        // limit is a success too, and IsDone tells the two apart.
        return DiskLib_FirstError(error,
                                  isDone_ || !IsCancelled() ? DISKLIB_SUCCESS : DISKLIB_CANCELLED);
    }
    bool IsDone() const { return isDone_; }

  private:
    // A grain's number, and two sectors of the file, not slots.
    struct Move {
        uint64_t grain;
        uint64_t from;
        uint64_t to;
    };

    uint64_t SectorOf(uint64_t slot) const {
        // With an overhead of 1280 sectors and grains of 128, slot 3 begins at sector 1664.
        return extent_->header->overHead + slot * grainSectors_;
    }
    // Jobs without a progress record can't be cancelled.
    bool IsCancelled() const { return progress_ != nullptr && progress_->cancelled; }

    DiskLibError FindOwners() {
        const uint64_t first = SectorOf(0);
        // Only full slots count. If slots of 128 sectors begin at 1280 and the file's data ends at
        // 1700, there are three; the end at 1664 then differs from the old one, and the commit
        // cuts off the rest.
        owners_.assign((std::min(extent_->endSector, SPARSE_MAX_SECTORS) - first) / grainSectors_,
                       kNoGrain);
        bool isSound = true;
        const DiskLibError error =
            WalkEntries(extent_, 0, extent_->Capacity(), [&](uint64_t grain, uint32_t gte) {
                // A zeroed grain takes no slot in the file.
                if (gte == MAGIC_GTE) {
                    return;
                }
                const uint64_t slot = (gte - first) / grainSectors_;
                // An entry must point exactly to the start of a slot that exists and that no other
                // entry has. One below the first slot wraps round to a huge number and fails the
                // comparison with the size. With slots from 1280 on, an entry of 1300 gives slot 0
                // but isn't its start. Once one entry is wrong, no more are stored, which also
                // keeps the index in range.
                isSound = isSound && slot < owners_.size() && SectorOf(slot) == gte &&
                          owners_[slot] == kNoGrain;
                if (isSound) {
                    owners_[slot] = grain;
                }
            });
        if (DiskLib_Failed(error) || !isSound) {
            Log("DISKLIB-SPARSE: %s: could not iterate GTEs\n", "SparseExtentLookupInfoInit");
        }
        // Moving grains on the strength of such entries could destroy data, so the job ends before
        // anything has been changed.
        return DiskLib_FirstError(error, isSound ? DISKLIB_SUCCESS : DISKLIB_NEEDSREPAIR);
    }

    // Leaves `*kept` alone when the slot is empty or the verdict fails, so the caller has to pass
    // it in as false.
    DiskLibError Examine(uint64_t slot, bool* kept) {
        // The return value isn't needed, since the loop looks at the progress record's own mark
        // for a cancellation.
        DiskLibProgress_Update(progress_, SectorsToBytes(grainSectors_));
        numExamined_++;
        if (owners_[slot] == kNoGrain) {
            return DISKLIB_SUCCESS;
        }
        bool drop = false;
        const DiskLibError error = verdict_(owners_[slot], SectorOf(slot), &drop);
        if (DiskLib_Failed(error)) {
            return LogGrain("read", owners_[slot], error);
        }
        if (drop) {
            // Only noted here; the tables change in Commit.
            dropped_.emplace(owners_[slot], UNALLOCATED_GTE);
        }
        *kept = !drop;
        return DISKLIB_SUCCESS;
    }

    DiskLibError LogGrain(const char* verb, uint64_t grain, DiskLibError error) const {
        Log("DISKLIB-SPARSE: %s: Could not %s grain %d in \"%s\": %s (%d).\n", job_, verb,
            static_cast<int>(grain), extent_->path.c_str(), DiskLib_Err2String(error), error);
        return error;
    }

    // A grain is encrypted by its place in the disk, so it moves in the file as it is.
    DiskLibError CopyGrains() const {
        const size_t bytes = SectorsToBytes(grainSectors_);
        const DiskLibSectorBuffer buffer(bytes);
        // The order of the moves doesn't matter: all targets lie before `*front` and all sources
        // from `back` on, so no write hits a grain that is still to be read.
        for (const Move& move : moves_) {
            DiskLibError error = ExtentFile_Read(extent_->object.Get(), buffer.Data(), bytes,
                                                 SectorsToBytes(move.from));
            if (DiskLib_Failed(error)) {
                return LogGrain("read", move.grain, error);
            }
            error = ExtentFile_Write(extent_->object.Get(), buffer.Data(), bytes,
                                     SectorsToBytes(move.to));
            if (DiskLib_Failed(error)) {
                return LogGrain("write", move.grain, error);
            }
        }
        return DISKLIB_SUCCESS;
    }

    DiskLibError Truncate(uint64_t end) const {
        const DiskLibError error = ExtentFile_Truncate(extent_->object.Get(), SectorsToBytes(end));
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSE: %s: Could not truncate extent \"%s\": %s (%lx).\n", job_,
                extent_->path.c_str(), DiskLib_Err2String(error), uint64_t{error});
            return error;
        }
        // These change only when the file has really been cut, so that after a failure they still
        // describe the longer one.
        extent_->endSector = end;
        extent_->preallocatedEnd = 0;
        extent_->md->holes.clear();
        return DISKLIB_SUCCESS;
    }

    // Whatever part of a step reaches the disk, a main entry names its grain's data or nothing, and
    // the redundant one agrees or is 0. Two entries that named different places couldn't be
    // repaired.
    DiskLibError Commit(uint64_t slots) {
        // Every drop and every move brings the end down by at least one slot. If the end is the
        // same, there is nothing to write.
        if (SectorOf(slots) == extent_->endSector) {
            return DISKLIB_SUCCESS;
        }
        // The redundant entries of moved grains are cleared as well, because they would name the
        // old place while the main entry already names the new one.
        SparseEntryChanges forgotten = dropped_;
        SparseEntryChanges moved;
        for (const Move& move : moves_) {
            forgotten.emplace(move.grain, UNALLOCATED_GTE);
            moved.emplace(move.grain, move.to);
        }
        // A grain that moves from 9088 to 5000 goes through these states: the redundant entry
        // becomes 0 while the main one still says 9088; the data is copied to 5000; the main entry
        // becomes 5000, and then the redundant one. Dropped grains lose their main entries before
        // the copying, since their slots are written over by it.
        const std::function<DiskLibError()> steps[] = {
            [&] { return SparseExtentPatchTables(extent_, SPARSE_RGT, forgotten); },
            [&] { return SparseExtentPatchTables(extent_, SPARSE_GT, dropped_); },
            [&] { return CopyGrains(); },
            [&] { return SparseExtentPatchTables(extent_, SPARSE_GT, moved); },
            [&] {
                const DiskLibError error = SparseExtentPatchTables(extent_, SPARSE_RGT, moved);
                // The cut can share a step with the redundant entries: by now the main entries on
                // the disk name the new places, and nothing points behind the new end any more.
                return DiskLib_Failed(error) ? error : Truncate(SectorOf(slots));
            },
        };
        DiskLibError error = SparseExtentMarkUnclean(extent_);
        for (const auto& step : steps) {
            // The sync between two steps keeps their order on the disk. After the first failure,
            // none of the later steps runs.
            if (!DiskLib_Failed(error) && !DiskLib_Failed(error = step())) {
                error = SparseExtentSyncFile(extent_);
            }
        }
        // A job that stopped between the steps may leave redundant entries that are 0 or differ
        // from what is wanted, so the extent has to be checked.
        extent_->needsCheck |= DiskLib_Failed(error);
        // The tables were changed in the file, so what the cache holds may be out of date, also
        // after a failure.
        extent_->md->cache.Clear();
        dropped_.clear();
        moves_.clear();
        return error;
    }

    SparseExtent* const extent_;
    const char* const job_;
    const Verdict verdict_;
    DiskLibProgress* const progress_;
    const uint64_t grainSectors_;
    std::vector<uint32_t> owners_;  // the grain in each slot when the work began
    SparseEntryChanges dropped_;    // these two of the current round
    std::vector<Move> moves_;
    // Counted over the life of the object, not for each call, so a limit per call needs a new
    // object each time.
    uint64_t numExamined_ = 0;
    bool isDone_ = false;
};

// Drops grains that are all zeros, a limited number of slots at a time, so that requests can run
// between two calls of Advance.
class InPlaceShrink : public DiskExtentShrink {
  public:
    InPlaceShrink(SparseExtent* extent, DiskLibProgress* progress)
        : extent_(extent), progress_(progress) {}

    DiskLibError Advance(bool* done) override {
        if (const DiskLibError error = Settle(extent_); DiskLib_Failed(error)) {
            return error;
        }
        const uint64_t grainSectors = extent_->header->grainSize;
        const DiskLibSectorBuffer buffer(SectorsToBytes(grainSectors));
        const iovec entry = {buffer.Data(), SectorsToBytes(grainSectors)};
        // The answer means nothing if the read failed, but Examine looks at the error first.
        const auto isZero = [&](uint64_t grain, uint64_t fileSector, bool* drop) {
            const DiskLibError error =
                ReadGrain(extent_, grain, fileSector, grainSectors, buffer.Data());
            *drop = ExtentFile_IsZero({&entry, 1});
            return error;
        };
        // Each round reads all tables, so that of a large file looks at more.
        const uint64_t slots = extent_->endSector / grainSectors;
        Compaction compaction(extent_, "SparseExtentInPlaceShrink", isZero, progress_);
        // An extent of 8388608 slots is done in steps of 8388608 / 4096 = 2048. Up to 4194304
        // slots, the step is 1024.
        const DiskLibError error =
            compaction.RunFrom(&front_, std::max(kSlotsPerStop, slots / kMostStops));
        *done = compaction.IsDone();
        return error;
    }

  private:
    static constexpr uint64_t kSlotsPerStop = 1024;
    static constexpr uint64_t kMostStops = 4096;

    SparseExtent* const extent_;
    DiskLibProgress* const progress_;
    // The first slot that hasn't been dealt with. It can be kept between the calls because
    // requests leave all grains where they are.
    uint64_t front_ = 0;
};

DiskLibError CheckInPlaceShrink(const SparseExtent& extent, bool hasParent) {
    // In place, a zero grain gets an entry of 0. Over a parent, that would bring the parent's data
    // back to view.
    if (hasParent) {
        Log("DISKLIB-SPARSE: Shrink: \"%s\": SHRINK_IN_PLACE not implemented for child links, "
            "falling back to SHRINK_COPY.\n",
            extent.path.c_str());
        return DISKLIB_INVAL;
    }
    if (extent.legacy) {
        Log("DISKLIB-SPARSE:Shrink: \"%s\": in-place shrink not supported for legacy disks.\n",
            extent.path.c_str());
        return DISKLIB_INVAL;
    }
    // Slots exist only where grains lie at regular distances.
    return extent.HasGrainGrid() ? DISKLIB_SUCCESS : DISKLIB_NOTSUPPORTED;
}

// ---- Rewriting ----------------------------------------------------------------------------------

enum class ZeroGrains {
    // Copied like any others. The new file can have MAGIC_GTE only if the old one could.
    Keep,
    Drop,  // nothing lies underneath
    Mark,  // with MAGIC_GTE, where the format has it
};

// Requests to the extent are completed inside their calls while this lives.
class SyncModeScope {
  public:
    explicit SyncModeScope(FileExtent* extent) : extent_(extent) {
        // The result isn't looked at here; Transfer makes sure that its request has really ended.
        static_cast<void>(ExtentFile_SetIOMode(extent_, DISK_IO_MODE_SYNC));
    }
    ~SyncModeScope() { static_cast<void>(ExtentFile_SetIOMode(extent_, DISK_IO_MODE_ASYNC)); }
    // A copy would switch the mode back while the first one still relies on it.
    SyncModeScope(const SyncModeScope&) = delete;
    SyncModeScope& operator=(const SyncModeScope&) = delete;

  private:
    FileExtent* const extent_;
};

// For an extent whose requests are completed inside their calls.
DiskLibError Transfer(SparseExtent* extent, uint64_t sector, uint64_t count, void* buffer,
                      bool read) {
    // The request, its entry and the counter live on the stack, so all of it has to be over before
    // this returns.
    IOVector request;
    iovec entry;
    IOV_InitSingleEntry(&request, &entry, sector, count, DISKLIB_SECTOR_SIZE, buffer, read);
    DiskLibIOCounter counter;
    DiskLibIOCounter_Init(&counter, request.numBytes, nullptr, nullptr);
    DiskExtent_RWv(extent, diskRouteWithoutParent, request, &counter);
    // Bytes that are still open here would mean a request that goes on using this function's
    // memory.
    VERIFY(counter.remainingBytes == 0);
    return counter.result;
}

DiskLibError CopyDescriptor(const SparseExtent& from, const SparseExtent& to) {
    constexpr uint64_t kChunkSectors = 2048;
    const DiskLibSectorBuffer buffer(SectorsToBytes(kChunkSectors));
    const uint64_t sectors = from.header->descriptorSize;
    DiskLibError error = DISKLIB_SUCCESS;
    // 5000 sectors are copied as 2048, 2048 and 904. The target needs as much room for the
    // descriptor as the source, which CreateCopy asks for. With a size of 0, nothing happens.
    for (uint64_t done = 0; done < sectors && !DiskLib_Failed(error); done += kChunkSectors) {
        const size_t bytes = SectorsToBytes(std::min(sectors - done, kChunkSectors));
        error = ExtentFile_Read(from.object.Get(), buffer.Data(), bytes,
                                SectorsToBytes(from.header->descriptorOffset + done));
        if (!DiskLib_Failed(error)) {
            error = ExtentFile_Write(to.object.Get(), buffer.Data(), bytes,
                                     SectorsToBytes(to.header->descriptorOffset + done));
        }
    }
    return error;
}

// All but the descriptor.
void CopyHeader(const SparseExtent& from, SparseExtent* to, ZeroGrains zeros) {
    to->headerDirty = true;
    if (from.legacy) {
        // The copy gets the whole old header, except for the place and size of its root, which
        // have to describe the new file.
        const LegacySparseHeader layout = std::exchange(*to->legacy, *from.legacy);
        to->legacy->rootOffset = layout.rootOffset;
        to->legacy->numRootEntries = layout.numRootEntries;
    } else if (zeros == ZeroGrains::Mark ||
               (zeros == ZeroGrains::Keep && from.HasFlag(FLAG_MAGIC_GTE))) {
        // The version depends on the flags, so the two are changed together.
        to->header->flags |= FLAG_MAGIC_GTE;
        to->header->version = SparseFormat_VersionOfFlags(to->header->flags);
    } else if (from.HasFlag(FLAG_MAGIC_GTE)) {
        Log("DISKLIB-SPARSE: Removed MAGIC_GTE from older sparse base disk.\n");
    }
}

bool HasRoom(const std::string& path, uint64_t bytes) {
    const int64_t free = File_GetFreeSpace(path, FileMissing::UseParent);
    // A negative answer means that the free space isn't known, and the work is tried then.
    if (free >= 0 && static_cast<uint64_t>(free) < bytes) {
        Log("DISKLIB-SPARSE: Not enough space for '%s'\n", path.c_str());
        return false;
    }
    return true;
}

void RemoveTemporary(const std::string& path) {
    const int error = File_Delete(path);
    // A file that isn't there is what was wanted.
    if (error != 0 && error != ENOENT) {
        Log("DISKLIB-SPARSE: Failed to unlink '%s': %s\n", path.c_str(), Err_ErrnoToString(error));
    }
}

// The record, which the link points at, takes the file that now has the extent's name.
DiskLibError Reopen(SparseExtent* extent) {
    const DiskChainLockScope scope(extent->lock);
    static_cast<void>(extent->object.Close());  // nothing of the old file matters any more
    // Kept until the end, because the policy is taken over from it.
    const std::unique_ptr<SparseGrainMD> old = std::move(extent->md);
    // All of this described the old file and must not be carried over to the new one.
    extent->headerDirty = extent->appended = extent->needsCheck = false;
    extent->preallocatedEnd = 0;
    extent->syncs = {};
    DiskLibError error = ExtentFile_OpenObject(extent).error;
    if (!DiskLib_Failed(error)) {
        error = SparseExtentLoad(extent).error;
    }
    // With neither an object nor metadata, later requests are refused with DISKLIB_NOIO instead of
    // working on a file that is half open.
    if (DiskLib_Failed(error)) {
        extent->md.reset();
        static_cast<void>(extent->object.Close());
        return error;
    }
    std::ranges::copy(old->policy, extent->md->policy);
    for (uint32_t i = 0; i < extent->syncModeDepth; i++) {
        static_cast<void>(ExtentFile_SetIOMode(extent, DISK_IO_MODE_SYNC));
    }
    return DISKLIB_SUCCESS;
}

bool HasAny(const BitVector* bits, uint64_t start, uint64_t end) {
    uint64_t found;
    // The search may find a bit behind the range, so its place has to be compared with the end.
    return BitVector_FindNextBit(bits, start, true, &found) && found < end;
}

// Builds a new file beside the old one, while requests go on, and puts it in the old one's place.
// All grains are copied first, in the order of the disk, and then, over and over, those that have
// been written meanwhile, until they are few. The old file is whole until one rename ends its time.
class Rewriting : public DiskExtentShrink {
  public:
    Rewriting(SparseExtent* extent, ZeroGrains zeros, DiskLibProgress* progress,
              std::string temporaryDir)
        : extent_(extent),
          zeros_(zeros),
          progress_(progress),
          temporaryDir_(std::move(temporaryDir)) {}

    // The copy is closed before its file is deleted. The name is empty if the work never got as
    // far as a file or if the rename is done; nothing may be deleted then. Otherwise both names
    // are tried, because a failure may have come after the move from one to the other.
    ~Rewriting() override {
        StopRecording();
        copy_.reset();
        if (!temporary_.empty()) {
            RemoveTemporary(temporary_);
            RemoveTemporary(beside_);
        }
    }

    // Copies the pending grains.
    DiskLibError Work() override {
        const SparseGeometry& geometry = extent_->md->geometry;
        const uint64_t perTable = geometry.numGTEsPerGT;
        std::vector<std::pair<uint64_t, uint32_t>> grains;  // and where they lie
        for (uint64_t first = 0; first < pending_->numBits; first += perTable) {
            // In later rounds, few tables have anything to copy, and the others needn't be walked
            // under the lock.
            if (!HasAny(pending_.get(), first, first + perTable)) {
                continue;
            }
            grains.clear();
            // The lock is held for the list only. The copying, which takes longer, goes on without
            // it.
            DiskLibError error = ListPending(first, &grains);
            for (size_t i = 0; i < grains.size() && !DiskLib_Failed(error); i++) {
                error = CopyGrain(grains[i].first, grains[i].second);
            }
            if (DiskLib_Failed(error)) {
                return error;
            }
        }
        // From the second pass on, grains are copied that the progress has already counted.
        isRepeated_ = true;
        return DISKLIB_SUCCESS;
    }

    DiskLibError Advance(bool* done) override {
        DiskLibError error = Settle(extent_);
        if (!DiskLib_Failed(error) && copy_ == nullptr) {
            // For a file that can be read while requests go on, the first call only prepares the
            // work, and Work is called later to do the copying. `*done` isn't set yet.
            if (error = Begin(); DiskLib_Failed(error) || CanCopyLive()) {
                return error;
            }
            // Everything else is copied within this one call, through requests to the old extent
            // that end inside their calls.
            const SyncModeScope reading(extent_);
            error = Work();
        } else if (!DiskLib_Failed(error)) {
            {
                const DiskChainLockScope scope(extent_->lock);
                // The marks so far become the next work, and an empty map takes their place under
                // the same lock, so that no write is missed in between.
                pending_ =
                    std::exchange(extent_->written, BitVector_AllocOrPanic(pending_->numBits));
            }
            // At most seven rounds end here. The eighth goes on to the end, however much is left.
            if (BitVector_CountSetBits(pending_.get()) > kGrainsForStop &&
                ++rounds_ < kMostRounds) {
                return DISKLIB_SUCCESS;
            }
            // Grains that were written after the exchange above would be missing from the new
            // file, so no requests may run from there until this call returns.
            error = Work();
        }
        *done = true;
        // After a failure, the job is over as well, and the old file is still in use unless the
        // rename had already taken place.
        return DiskLib_Failed(error) ? error : Finish();
    }

  private:
    static constexpr uint64_t kGrainsForStop = 512;
    // Without a limit, such a guest could keep the job going for ever.
    static constexpr int kMostRounds = 8;  // for guests that write as fast as this copies
    // A copy must never take the room that the guest's own writes need.
    static constexpr uint64_t kSpareBytes = 64 << 20;
    static constexpr uint64_t kGrainsPerLook = 128;

    // Other files need their requests' help to be read.
    bool CanCopyLive() const { return extent_->HasGrainGrid(); }

    void StopRecording() {
        // Requests look at this map, so it may only go away under the lock.
        const DiskChainLockScope scope(extent_->lock);
        extent_->written.reset();
    }

    DiskLibError Begin() {
        const std::string& suffix = diskLibMiscOptions.tmpShrinkDefragExtension;
        // Of a symbolic link, the file behind it is replaced.
        const std::optional<std::string> target = File_FullPath(extent_->path);
        // The replacement works by renaming, so the extent has to be an ordinary file, and the
        // suffix has to make a second name for it.
        if (!ObjLib_IsFilePath(extent_->path) || !target || suffix.empty()) {
            return DISKLIB_NOTSUPPORTED;
        }
        target_ = *target;
        beside_ = target_ + suffix;
        // The copy is assumed to need no more than the old file has now, with some room to spare.
        const uint64_t bytes = SectorsToBytes(extent_->endSector) + kSpareBytes;
        std::string temporary = beside_;
        // What an earlier job left behind goes first, so that the space it took counts as free.
        RemoveTemporary(beside_);
        if (!HasRoom(beside_, bytes)) {
            std::string name;
            File_GetPathName(beside_, nullptr, &name);
            // The same name in the other directory. Finish then has to bring the file back beside
            // the old one before it can replace it.
            temporary = File_PathJoin(temporaryDir_, name);
            if (temporaryDir_.empty() || !HasRoom(temporary, bytes)) {
                Log("DISKLIB-SPARSE: Not enough space.  You need %lu bytes free.\n", bytes);
                return DISKLIB_NOSPACE;
            }
            RemoveTemporary(temporary);
        }
        // Set only now, when the job is about to make the file; from here on, the destructor
        // removes it.
        temporary_ = temporary;
        const uint64_t grains =
            DivideRoundingUp(extent_->numSectors, extent_->md->geometry.grainSectors);
        pending_ = BitVector_AllocOrPanic(grains);
        held_ = BitVector_AllocOrPanic(grains);
        // In the first pass, each grain is pending.
        BitVector_FillRange(pending_.get(), 0, grains);
        const DiskChainLockScope scope(extent_->lock);
        // Recording starts before the first grain is read, so a write that comes after its grain
        // was copied is seen in the next round.
        extent_->written = BitVector_AllocOrPanic(grains);
        return CreateCopy();
    }

    DiskLibError CreateCopy() {
        DiskLibExtentCreateParam entry = {.path = temporary_,
                                          .permissionHint = extent_->path,
                                          .length = extent_->Capacity(),
                                          .grainSize = extent_->md->geometry.grainSectors};
        if (extent_->header) {
            entry.embeddedDescSize = extent_->header->descriptorSize;
            entry.streamOptimized = extent_->HasFlag(FLAG_MARKERS);
            entry.compressAlgorithm =
                extent_->IsCompressed() ? COMPRESSION_DEFLATE : COMPRESSION_NONE;
        } else {
            // Enough to open it; it gets the old header afterwards.
            entry.layout = SPARSE_LAYOUT_LEGACY;
            entry.legacy = {
                .totalCapacity = static_cast<uint32_t>(extent_->startSector + entry.length),
                .singleCOWDiskSize = static_cast<uint32_t>(entry.length)};
        }
        DiskLibError error = DiskExtent_Create(&entry, nullptr, 0, nullptr);
        if (!DiskLib_Failed(error)) {
            // With the same place on the disk and the same key, the copy encrypts its data for the
            // sectors where it will be read later.
            error = DiskExtent_Open({.flags = extent_->flags,
                                     .startSector = extent_->startSector,
                                     .numSectors = extent_->numSectors,
                                     .dataKey = extent_->dataKey},
                                    '"' + temporary_ + '"', "", &copy_);
        }
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSE: failed to create extent from extent.\n");
            return error;
        }
        SparseExtent* const copy = &AsSparse(copy_.get());
        copy->preallocMode = SparsePreallocMode::Off;
        CopyHeader(*extent_, copy, zeros_);
        // Transfer depends on the synchronous mode: it expects each request to be over when the
        // call returns.
        return DiskLib_FirstError(DiskExtent_SetIOMode(copy, DISK_IO_MODE_BIG_JOB),
                                  ExtentFile_SetIOMode(copy, DISK_IO_MODE_SYNC));
    }

    // A grain that the file doesn't have needs no copy. Those that requests add are pending later.
    DiskLibError ListPending(uint64_t first, std::vector<std::pair<uint64_t, uint32_t>>* grains) {
        const SparseGeometry& geometry = extent_->md->geometry;
        bool isSound = true;
        const DiskChainLockScope scope(extent_->lock);
        const DiskLibError error = WalkEntries(
            extent_, first * geometry.grainSectors, geometry.SectorsPerGT(),
            [&](uint64_t grain, uint32_t gte) {
                // The last table may have more entries than the extent has grains, so the number
                // is compared before the bit is read.
                if (grain < pending_->numBits && BitVector_IsSet(pending_.get(), grain)) {
                    // ReadGrain doesn't check where it reads, so that has to be done here.
                    isSound = isSound &&
                              (gte == MAGIC_GTE || SparseExtentIsGrainSector(*extent_, gte, 1));
                    grains->emplace_back(grain, gte);
                }
            });
        // The list may hold wrong entries in this case, but Work stops at the error and doesn't
        // use it.
        return DiskLib_FirstError(error, isSound ? DISKLIB_SUCCESS : DISKLIB_NEEDSREPAIR);
    }

    // The new extent turns a write of zeros into MAGIC_GTE by itself.
    DiskLibError CopyGrain(uint64_t grain, uint32_t gte) {
        // The look at the free space comes before grains 0, 128, 256 and so on.
        if (numCopied_++ % kGrainsPerLook == 0 && !HasRoom(temporary_, kSpareBytes)) {
            return DISKLIB_NOSPACE;
        }
        const uint64_t grainSectors = extent_->md->geometry.grainSectors;
        const uint64_t start = grain * grainSectors;
        // In an extent of 1000 sectors with grains of 128, the last grain begins at 896 and has
        // 104 sectors.
        const uint64_t count = std::min(grainSectors, extent_->numSectors - start);
        const DiskLibSectorBuffer buffer(SectorsToBytes(count));
        const iovec data = {buffer.Data(), SectorsToBytes(count)};
        DiskLibError error = DISKLIB_SUCCESS;
        if (!CanCopyLive()) {
            // Here the entry isn't used: the old extent finds the data itself, as for any other
            // read.
            error = Transfer(extent_, start, count, buffer.Data(), true);
        } else if (gte == MAGIC_GTE) {
            memset(data.iov_base, 0, data.iov_len);
        } else {
            error = ReadGrain(extent_, grain, gte, count, buffer.Data());
        }
        // A grain of zeros can be left out only if the copy hasn't got it. If an earlier round
        // copied data into it and the guest has zeroed it since, the zeros must be written over
        // that data.
        const bool isNeeded = zeros_ != ZeroGrains::Drop || BitVector_IsSet(held_.get(), grain) ||
                              !ExtentFile_IsZero({&data, 1});
        if (!DiskLib_Failed(error) && isNeeded) {
            // Marked before the write, so a grain counts as held even if only part of it arrived.
            BitVector_FillRange(held_.get(), grain, 1);
            error = Transfer(&AsSparse(copy_.get()), start, count, buffer.Data(), false);
        }
        // An error goes before a cancellation.
        return !DiskLib_Failed(error) && !ReportProgress(data.iov_len) ? DISKLIB_CANCELLED : error;
    }

    // Grains that are copied again don't count, but can be cancelled.
    bool ReportProgress(uint64_t bytes) {
        if (!isRepeated_ || progress_ == nullptr || progress_->callback.function == nullptr) {
            return DiskLibProgress_Update(progress_, bytes);
        }
        // The callback gets the old numbers once more, so that it can still answer with a
        // cancellation.
        return progress_->callback.function(progress_->callback.clientData, progress_->done,
                                            progress_->total);
    }

    // The copy takes the old file's place by one rename, so that the name never leads to anything
    // but a whole extent.
    DiskLibError Finish() {
        StopRecording();
        // Under the lock, only what is written from here on is left to bring to the disk.
        DiskLibError error = DiskExtent_Sync(copy_.get());  // most of it, while the lock is free
        // Other threads may change the disk's database at any time, in the one file or the other.
        const DiskChainLockScope scope(extent_->lock);
        if (!DiskLib_Failed(error) && extent_->header) {
            // Copied under the same lock as the rename, so that no change to the descriptor can
            // end up in the old file alone.
            error = CopyDescriptor(*extent_, AsSparse(copy_.get()));
        }
        if (!DiskLib_Failed(error)) {
            error = DiskExtent_Close(std::move(copy_));
        }
        // A copy in the other directory is first moved beside the old file, which may take long
        // and may fail half way. Only then does the replacing rename take place, within one
        // directory.
        if (!DiskLib_Failed(error) && !((temporary_ == beside_ || File_Move(temporary_, beside_)) &&
                                        File_ReplaceFile(target_, beside_))) {
            error = DiskLib_MakeErrorFromFileIO(FIO_ERROR);
            Log("DISKLIB-SPARSE: Failed to rename from '%s' to '%s': %s (%d)\n", temporary_.c_str(),
                target_.c_str(), DiskLib_Err2String(error), error);
        }
        // The old file hasn't been touched, and `temporary_` is still set, so the destructor
        // removes the copy.
        if (DiskLib_Failed(error)) {
            return error;
        }
        // The copy now has the extent's own name. This has to be cleared before Reopen, whose
        // failure must not lead to any deletion.
        temporary_.clear();
        return Reopen(extent_);
    }

    SparseExtent* const extent_;
    const ZeroGrains zeros_;
    DiskLibProgress* const progress_;
    const std::string temporaryDir_;
    // The file to replace and the copy's last name before that, which is the same with the suffix
    // added.
    std::string target_;
    std::string beside_;
    std::string temporary_;  // the copy's file while there is one
    std::unique_ptr<DiskExtent> copy_;
    std::unique_ptr<BitVector> pending_;  // grains that the next work copies
    std::unique_ptr<BitVector> held_;     // that the copy has
    uint64_t numCopied_ = 0;
    // Counts only the rounds that left too much for the last stop.
    int rounds_ = 0;
    bool isRepeated_ = false;
};

}  // namespace

// ---- Queries ------------------------------------------------------------------------------------

DiskLibError SparseExtentGetFragmentation(DiskExtent* base, uint32_t* fragmented,
                                          uint32_t* allocated) {
    SparseExtent* const extent = &AsSparse(base);
    uint32_t fragments = 0;
    uint32_t grains = 0;
    const DiskLibError error = SparseExtentWalkTables(
        extent, 0, extent->Capacity(), [&](uint32_t, const uint8_t* entries) {
            const SparseGeometry& geometry = extent->md->geometry;
            for (uint32_t i = 0; i < geometry.numGTEsPerGT; i++) {
                const uint32_t gte = SparseGetGTE(entries, i);
                // The last entry of a table has no successor here, so a jump from one table to the
                // next isn't counted.
                const uint32_t next =
                    i + 1 < geometry.numGTEsPerGT ? SparseGetGTE(entries, i + 1) : 0;
                grains += gte > MAGIC_GTE;
                // With grains of 128 sectors, the entries 5000, 5128 and 9000 make three grains
                // and one fragment, which is logged as 33%. Pairs with an unallocated or zeroed
                // grain don't count.
                fragments +=
                    gte > MAGIC_GTE && next > MAGIC_GTE && next != gte + geometry.grainSectors;
            }
        });
    if (DiskLib_Failed(error)) {
        return error;
    }
    Log("DISKLIB-SPARSE: FRAGMENTATION=%d%% ngt=%d ngf=%d nga=%d\n",
        grains != 0 ? static_cast<int>(uint64_t{fragments} * 100 / grains) : 0,
        extent->md->geometry.numGTs, fragments, grains);
    *fragmented = extent->IsCompressed() ? 0 : fragments;
    *allocated = grains;
    return DISKLIB_SUCCESS;
}

std::optional<uint64_t> SparseExtentGetAllocatedSectors(DiskExtent* base) {
    SparseExtent* const extent = &AsSparse(base);
    if (DiskLib_Failed(SparseExtentInitMetadata(extent))) {
        return std::nullopt;
    }
    const SparseGrainMD& md = *extent->md;
    // Here the result is the size of the grains' contents, not of the records that hold them: each
    // stored grain counts in full.
    if (extent->IsCompressed()) {
        uint64_t sectors = 0;
        const DiskLibError error =
            WalkEntries(extent, 0, extent->Capacity(), [&](uint64_t, uint32_t gte) {
                sectors += gte > MAGIC_GTE ? md.geometry.grainSectors : 0;
            });
        return DiskLib_Failed(error) ? std::nullopt : std::optional(sectors);
    }
    // For plain files nothing needs to be walked. If the data ends at sector 10000 and the first
    // grain is at 1280, 8720 sectors are allocated, including any gaps between the grains.
    uint64_t metadata = md.firstGrainSector;
    // In a legacy file, the tables that exist are taken off as well, each of which has an entry
    // other than 0 in the directory.
    if (extent->legacy) {
        metadata +=
            (md.directory.size() - std::ranges::count(md.directory, 0u)) * md.geometry.gtSectors;
    }
    // Never falls below 0, even if the metadata reaches beyond the recorded end.
    return extent->endSector - std::min(extent->endSector, metadata);
}

DiskLibError SparseExtentGetAllocatedSectorChunks(DiskExtent* base, uint64_t chunkSectors,
                                                  uint64_t start, uint64_t count,
                                                  uint64_t bitmapSector, BitVector* bitmap) {
    SparseExtent* const extent = &AsSparse(base);
    const ExtentChunkMarker marker = {chunkSectors, start, count, bitmapSector, bitmap};
    // A zeroed grain counts: it hides the parent's data, so whoever copies a link must copy it too.
    return WalkEntries(extent, start, count, [&](uint64_t grain, uint32_t) {
        const uint64_t sectors = extent->md->geometry.grainSectors;
        // The visitor may be shown grains outside the range, so the marker is given the range too.
        marker.Mark(grain * sectors, sectors);
    });
}

// ---- Jobs ---------------------------------------------------------------------------------------

DiskLibError SparseExtentBeginShrink(DiskExtent* base, DiskLibProgress* progress, bool hasParent,
                                     uint32_t mode, const std::string& temporaryDir,
                                     std::unique_ptr<DiskExtentShrink>* shrink) {
    SparseExtent* const extent = &AsSparse(base);
    // Besides the two known ways, smaller values of `mode` pass this test and are treated like a
    // copy.
    if (extent->klfsSparse || mode > SHRINK_COPY) {
        return extent->klfsSparse ? DISKLIB_NOTSUPPORTED : DISKLIB_INVAL;
    }
    // Over a parent, zero grains have to stay visible as zeros, so they are marked; without one,
    // leaving them out reads the same. No file is touched until the job's first Advance.
    if (mode != SHRINK_IN_PLACE) {
        *shrink = std::make_unique<Rewriting>(
            extent, hasParent ? ZeroGrains::Mark : ZeroGrains::Drop, progress, temporaryDir);
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = CheckInPlaceShrink(*extent, hasParent);
    if (!DiskLib_Failed(error)) {
        *shrink = std::make_unique<InPlaceShrink>(extent, progress);
    }
    return error;
}

DiskLibError SparseExtentDefragment(DiskExtent* base, DiskLibProgress* progress,
                                    const std::string& temporaryDir) {
    SparseExtent* const extent = &AsSparse(base);
    if (extent->klfsSparse) {
        return DISKLIB_NOTSUPPORTED;
    }
    // The copying goes in the order of the disk, and that is what puts the grains in order. If it
    // fails, the object's end removes the new file.
    Rewriting rewriting(extent, ZeroGrains::Keep, progress, temporaryDir);
    return DiskExtentShrink_Run(&rewriting);
}

DiskLibError SparseExtentInvalidateGrains(DiskExtent* base, uint64_t chunkSectors,
                                          DiskLibProgress* progress,
                                          const BitVector* unusedChunks) {
    SparseExtent* const extent = &AsSparse(base);
    // Requests are ended and tables written first, because the compaction works on the file
    // itself.
    const DiskLibError error = extent->HasGrainGrid() ? Settle(extent) : DISKLIB_NOTSUPPORTED;
    if (DiskLib_Failed(error)) {
        return error;
    }
    const uint64_t grainSectors = extent->header->grainSize;
    const auto isUnused = [&](uint64_t grain, uint64_t, bool* drop) {
        const uint64_t first = grain * grainSectors;
        // The last grain may reach beyond the extent, and only the sectors inside it are looked
        // at. A grain that lies wholly behind the end has `last` before `first` and is kept.
        const uint64_t last = std::min(first + grainSectors, extent->numSectors) - 1;
        *drop = first <= last;
        // A grain goes only if all chunks that it touches are unused. With grains of 128 sectors
        // and chunks of 64, grain 2 of an extent at the disk's start covers chunks 4 and 5. Chunks
        // are counted from the start of the disk, hence the extent's own start is added.
        for (uint64_t chunk = (extent->startSector + first) / chunkSectors;
             *drop && chunk <= (extent->startSector + last) / chunkSectors; chunk++) {
            *drop = chunk < unusedChunks->numBits && BitVector_IsSet(unusedChunks, chunk);
        }
        return DISKLIB_SUCCESS;
    };
    return Compaction(extent, __func__, isUnused, progress).Run();
}

DiskLibError SparseExtentRemoveOrphans(SparseExtent* extent) {
    // The answer is left at false, which Examine has set before. Slots without an owner never get
    // to this question, so they alone are closed up.
    const auto keepsAll = [](uint64_t, uint64_t, bool*) { return DISKLIB_SUCCESS; };
    // Settle isn't called here, so the caller has to make sure that no requests are under way and
    // no tables are dirty.
    return Compaction(extent, __func__, keepsAll, nullptr).Run();
}
