// The metadata of an open sparse extent: its directory, its tables, and the end of its file.
#include <linux/magic.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"

namespace {

// A flush starts once the longer of the two lists holds more than this, so at 101 tables, and
// SparseExtentWriteGT looks before it adds another.
constexpr size_t kMaxDirtyTables = 100;
// With tables of 512 entries, thus 4 sectors each, 32 of them fit into one write. A table that is
// larger than this limit still goes out, alone.
constexpr uint64_t kFlushBatchSectors = 128;
constexpr uint32_t kWalkBatchTables = 32;
constexpr uint64_t kKlfsGrowthSectors = 0x8000;
constexpr uint32_t kEntriesPerSector = DISKLIB_SECTOR_SIZE / sizeof(uint32_t);

size_t TableBytes(const SparseExtent& extent) {
    return SectorsToBytes(extent.md->geometry.gtSectors);
}

// Keeps a damaged directory from leading to a read outside the tables. A zero, which stands for a
// table that doesn't exist, fails too, because firstTableSector is at least 1, and so does a table
// that begins before the end of the file but runs past it.
bool IsTableSector(const SparseExtent& extent, uint64_t sector) {
    return sector >= extent.md->firstTableSector &&
           RangeLiesWithin(sector, extent.md->geometry.gtSectors, extent.endSector);
}

void LogTableFailure(const SparseExtent& extent, SparseCopy copy, uint32_t table,
                     DiskLibError error) {
    Log("DISKLIB-SPARSE: \"%s\" : Failed to write %sGT %d. Requested %lu bytes, returned %lu "
        "byte(s). %s (%lx).\n",
        extent.path.c_str(), copy == SPARSE_RGT ? "R" : "", table, TableBytes(extent), uint64_t{0},
        DiskLib_Err2String(error), uint64_t{error});
}

// `first` and `count` are sectors of the directory, not of the file. So `first` is added to
// gdOffset for the place in the file, and multiplied by the 128 entries of a sector for the place
// in memory.
DiskLibError WriteDirectorySectors(SparseExtent* extent, uint64_t first, uint64_t count) {
    SparseGrainMD& md = *extent->md;
    const DiskLibError error =
        ExtentFile_Write(extent->object.Get(), md.directory.data() + first * kEntriesPerSector,
                         SectorsToBytes(count), SectorsToBytes(md.gdOffset + first));
    if (DiskLib_Failed(error)) {
        // SparseExtentFlushDirtyGTs looks at this flag and then writes the whole directory, so a
        // sector that failed here is written again by a later flush.
        md.directoryDirty = true;
        Log("DISKLIB-SPARSE: \"%s\" : failed to write GD to disk. %lu byte(s) processed. %s "
            "(%lx).\n",
            extent->path.c_str(), uint64_t{0}, DiskLib_Err2String(error), uint64_t{error});
    }
    return error;
}

// Tables that follow each other in the file go out in one write.
DiskLibError FlushCopy(SparseExtent* extent, SparseCopy copy) {
    auto& dirty = extent->md->dirty[copy];
    const uint64_t gtSectors = extent->md->geometry.gtSectors;
    std::vector<iovec> entries;
    // A batch grows while the next table of the list lies right behind the last one in the file.
    // With tables of 4 sectors, numbers 5, 6 and 7 at sectors 100, 104 and 108 make one write of
    // 12 sectors, while number 9 at 116 starts another.
    for (auto next = dirty.begin(); next != dirty.end();) {
        const uint32_t first = next->first;
        const uint64_t sector = SparseExtentTableSector(*extent, first, copy);
        uint64_t sectors = 0;
        auto end = next;
        entries.clear();
        do {
            entries.push_back({end->second->Data(), TableBytes(*extent)});
            sectors += gtSectors;
        } while (++end != dirty.end() && sectors + gtSectors <= kFlushBatchSectors &&
                 SparseExtentTableSector(*extent, end->first, copy) == sector + sectors);
        const DiskLibError error = DiskLib_MakeErrorFromObjLib(
            ObjLib_Queue(extent->object.Get(), {.entries = entries,
                                                .write = true,
                                                .offset = SectorsToBytes(sector),
                                                .size = SectorsToBytes(sectors)}));
        if (DiskLib_Failed(error)) {
            LogTableFailure(*extent, copy, first, error);
            return error;
        }
        // An older state of a table that is still on its way may land on top of this one.
        while (next != end) {
            extent->syncs.Wrote(next->first, extent->syncs.NumFailures());
            next = next->second->storing[copy] ? std::next(next) : dirty.erase(next);
        }
    }
    return DISKLIB_SUCCESS;
}

// What the tables name may be gone, so that they must not reach the file.
DiskLibError CheckGrains(const SparseExtent& extent) {
    // No number is set while no grains wait for a sync. Otherwise it is the count of failed syncs
    // that was noted for the first of them, and a failure since then may have cost grains.
    const std::optional<uint64_t>& numFailures = extent.md->syncBeforeTables;
    return numFailures ? extent.syncs.FailureSince(*numFailures) : DISKLIB_SUCCESS;
}

// The host may have lost the file's length with the data at its end. Requests may be writing there,
// so that this must not write any data again, nor cut off what they append.
DiskLibError RestoreLength(SparseExtent* extent) {
    const ObjLibHandle object = extent->object.Get();
    uint64_t end;
    DiskLibError error = ExtentFile_GetSize(object, &end);
    end = std::max(end, SectorsToBytes(extent->endSector));
    if (!DiskLib_Failed(error)) {
        // With an end of 1000 sectors the file becomes 1001 and then 1000 sectors long, so the
        // host has a real change of length to record.
        error = ExtentFile_Truncate(object, end + DISKLIB_SECTOR_SIZE);  // or the next does nothing
    }
    return DiskLib_Failed(error) ? error : ExtentFile_Truncate(object, end);
}

// Writes both copies again, after a sync that has failed.
DiskLibError RestoreTable(SparseExtent* extent, uint32_t table) {
    const size_t bytes = TableBytes(*extent);
    const uint64_t offset = SectorsToBytes(SparseExtentTableSector(*extent, table, SPARSE_GT));
    const DiskLibSectorBuffer buffer(bytes);
    DiskLibError error = DISKLIB_SUCCESS;
    if (const GTCache::Table* const cached = extent->md->cache.Find(table)) {
        memcpy(buffer.Data(), cached->Data(), bytes);
    } else {
        error = ExtentFile_Read(extent->object.Get(), buffer.Data(), bytes, offset);
    }
    if (!DiskLib_Failed(error) && extent->IsRedundant()) {
        error =
            ExtentFile_Write(extent->object.Get(), buffer.Data(), bytes,
                             SectorsToBytes(SparseExtentTableSector(*extent, table, SPARSE_RGT)));
    }
    return DiskLib_Failed(error)
               ? error
               : ExtentFile_Write(extent->object.Get(), buffer.Data(), bytes, offset);
}

// ---- Preallocation ------------------------------------------------------------------------------

void PreallocationDone(void* data, uint32_t, uint64_t, ObjLibError error) {
    auto* const extent = static_cast<SparseExtent*>(data);
    const DiskChainLockScope scope(extent->lock);
    extent->preallocating = false;
    if (!ObjLib_Failed(error)) {
        // Lets an extent that fell back to OnDemand when the host was full reserve ahead again,
        // now that there was room. With another setting the mode stays as it is.
        if (diskLibMiscOptions.sparsePreallocMode == "preempt") {
            extent->preallocMode = SparsePreallocMode::Preempt;
        }
        return;
    }
    extent->preallocMode = SparsePreallocMode::Off;
    if (error == ObjLib_MakeErrnoError(ENOSPC)) {
        extent->preallocMode = SparsePreallocMode::OnDemand;
        SparseExtentReleaseRoom(extent);  // the host may have reserved a part
    }
    // Preallocate had entered its target before the host agreed to it. After a failure, what the
    // host reports as allocated takes its place, rounded up: 4097 bytes count as 9 sectors.
    ObjLibSizeInfo sizes;
    static_cast<void>(ObjLib_GetAllocSize(extent->object.Get(), 0, &sizes));
    extent->preallocatedEnd = DivideRoundingUp(sizes.allocatedBytes, DISKLIB_SECTOR_SIZE);
}

// Asks the host for storage ahead of the file's end, so that the file lies in few pieces. What
// would be much of the free space is left to those who need it at once, such as the machine's other
// disks.
void Preallocate(SparseExtent* extent) {
    if (extent->preallocating || extent->preallocMode == SparsePreallocMode::Off) {
        return;
    }
    const uint64_t step =
        std::min<uint64_t>(diskLibMiscOptions.sparsePreallocSectors, SPARSE_MAX_SECTORS);
    // The larger of the two, because appends may have passed the reserved part, or there is none;
    // otherwise `ahead` would wrap around below zero.
    const uint64_t have = std::max(extent->preallocatedEnd, extent->endSector);
    const uint64_t ahead = have - extent->endSector;
    const bool preempts = extent->preallocMode == SparsePreallocMode::Preempt;
    // With a step of 2048 sectors and a file that ends at 10000 with nothing ahead, OnDemand asks
    // for storage up to 12048 and Preempt up to 14096. Preempt asks again as soon as fewer than
    // 2048 are left, OnDemand only when none are. The target never passes the disk's own size.
    const uint64_t target =
        std::min(have + (preempts && ahead == 0 ? 2 * step : step), extent->numSectors);
    if (ahead >= (preempts ? step : 1) || target <= have) {
        return;
    }
    constexpr uint64_t kMinFreeSpaceShare = 4;
    const int64_t freeBytes = ObjLib_GetFreeSpace(extent->path);
    // Takes no more than a quarter of the free space: 1 GB ahead needs 4 GB free. The part that is
    // reserved already counts too, as the distance is taken from endSector. A negative result
    // skips the test.
    if (freeBytes >= 0 && static_cast<uint64_t>(freeBytes) / kMinFreeSpaceShare <
                              SectorsToBytes(target - extent->endSector)) {
        return;
    }
    // Both must be set before the request, since PreallocationDone may run inside the call. It
    // clears the flag and may correct the end; setting them afterwards would undo that and block
    // later requests.
    extent->preallocatedEnd = target;
    extent->preallocating = true;
    const ObjLibHandle object = extent->object.Get();
    if (diskLibMiscOptions.sparseDoSyncPrealloc) {
        PreallocationDone(extent, 0, 0,
                          ObjLib_SetAllocSize(object, SectorsToBytes(target), nullptr, nullptr));
    } else {
        static_cast<void>(
            ObjLib_SetAllocSize(object, SectorsToBytes(target), PreallocationDone, extent));
    }
}

// What lay behind the new end must be gone for good before the space is used again, or a power cut
// could show it in another grain, or in a table.
DiskLibError CutFile(SparseExtent* extent, uint64_t end) {
    DiskLibError error = ExtentFile_Truncate(extent->object.Get(), SectorsToBytes(end));
    if (!DiskLib_Failed(error)) {
        error = SparseExtentSyncFile(extent);
    }
    if (!DiskLib_Failed(error)) {
        extent->endSector = end;
        extent->preallocatedEnd = 0;
    }
    return error;
}

// Such a file grows in large steps, and its header tells how much of it is used. That must be in
// the file before an entry names the new space, or the space would be handed out again after a
// crash.
DiskLibError GrowKlfsSparse(SparseExtent* extent, uint64_t end) {
    if (!extent->appended) {
        // A power cut may have kept what was written there, but not the header.
        if (const DiskLibError error = CutFile(extent, extent->NextSector());
            DiskLib_Failed(error)) {
            return error;
        }
        extent->appended = true;
    }
    if (end > extent->endSector) {
        // From 1000 sectors to an end of 1008 takes one step, and the file becomes 33768 sectors
        // long. The limit can't make it shorter than `end`, since SparseExtentGrowDisk has refused
        // a larger one.
        const uint64_t steps = DivideRoundingUp(end - extent->endSector, kKlfsGrowthSectors);
        const uint64_t length =
            std::min(extent->endSector + steps * kKlfsGrowthSectors, SPARSE_MAX_SECTORS);
        if (const DiskLibError error =
                ExtentFile_Truncate(extent->object.Get(), SectorsToBytes(length));
            DiskLib_Failed(error)) {
            return error;
        }
        extent->endSector = length;
    }
    // The number is changed in memory for the header that is written next, and put back if that
    // fails. The next growth then gets the same sectors again, which no entry names yet.
    const uint32_t previous = std::exchange(extent->legacy->freeSector, end);
    const DiskLibError error = SparseExtentWriteHeader(extent);
    if (DiskLib_Failed(error)) {
        extent->legacy->freeSector = previous;
    }
    return error;
}

}  // namespace

// ---- The directory ------------------------------------------------------------------------------

DiskLibError SparseExtentInitMetadata(SparseExtent* extent) {
    if (extent->md != nullptr) {
        return DISKLIB_SUCCESS;
    }
    const std::optional<SparseGeometry> geometry = extent->header
                                                       ? SparseChecker_CheckHeader(*extent)
                                                       : LegacySparseChecker_CheckHeader(*extent);
    if (!geometry) {
        return DISKLIB_NEEDSREPAIR;
    }
    // Built aside and handed to the extent only when the directory has been read. A failed call
    // thus leaves `md` null and can be repeated.
    auto md = std::make_unique<SparseGrainMD>(extent, *geometry);
    if (const auto& header = extent->header) {
        md->gdOffset = header->gdOffset;
        // Files with markers may have tables anywhere behind the descriptor, and the 1 keeps the
        // header's sector out even if both numbers are zero. In others the tables come after the
        // directory: one of a single sector at 11 gives 12.
        md->firstTableSector =
            extent->HasFlag(FLAG_MARKERS)
                ? std::max<uint64_t>(1, header->descriptorOffset + header->descriptorSize)
                : header->gdOffset + geometry->gdSectors;
        md->firstGrainSector = header->overHead;
    } else {
        md->gdOffset = extent->legacy->rootOffset;
        md->firstTableSector = md->firstGrainSector = md->gdOffset + geometry->gdSectors;
    }
    md->policy[SPARSE_GT] = diskLibMiscOptions.gtWritePolicy;
    md->policy[SPARSE_RGT] = diskLibMiscOptions.rgtWritePolicy;
    md->directory.resize(size_t{geometry->gdSectors} * kEntriesPerSector);
    const DiskLibError error =
        ExtentFile_Read(extent->object.Get(), md->directory.data(),
                        SectorsToBytes(geometry->gdSectors), SectorsToBytes(md->gdOffset));
    if (!DiskLib_Failed(error)) {
        extent->md = std::move(md);
    }
    return error;
}

// The main copy's place is looked up in the directory and is 0 for a table that doesn't exist. The
// redundant one is reckoned from the geometry, without its directory. That takes a header, so ask
// for it only when the extent is redundant.
uint64_t SparseExtentTableSector(const SparseExtent& extent, uint32_t table, SparseCopy copy) {
    const SparseGrainMD& md = *extent.md;
    return copy == SPARSE_GT ? md.directory[table]
                             : md.geometry.TableSector(extent.header->rgdOffset, table);
}

// A grain below the first grain sector would be a write into the header or the directory, and one
// that is only partly in the file counts as damaged too.
bool SparseExtentIsGrainSector(const SparseExtent& extent, uint64_t sector, uint64_t sectors) {
    return sector >= extent.md->firstGrainSector &&
           RangeLiesWithin(sector, sectors, extent.endSector);
}

// ---- Tables in the cache ------------------------------------------------------------------------

ExtentStep SparseExtentLoadTable(SparseExtent* extent, GTCache::Table* table) {
    const uint64_t sector = SparseExtentTableSector(*extent, table->key, SPARSE_GT);
    // This error stands if the directory has 0 or an impossible sector for the table, so a missing
    // table has to be created before it can be loaded.
    DiskLibError error = DISKLIB_NEEDSREPAIR;
    if (IsTableSector(*extent, sector)) {
        error = co_await extent->md->cache.Load(table, sector);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : failed to load GT cache entry %d.\n", extent->path.c_str(),
            table->key);
    }
    co_return error;
}

DiskLibError SparseExtentCreateTable(SparseExtent* extent, uint32_t table) {
    SparseGrainMD& md = *extent->md;
    if (extent->header && !extent->HasFlag(FLAG_MARKERS)) {
        return DISKLIB_NEEDSREPAIR;  // such a file has all its tables from birth
    }
    uint64_t sector;
    DiskLibError error = SparseExtentGrowDisk(extent, md.geometry.gtSectors, &sector);
    if (DiskLib_Failed(error)) {
        return error;
    }
    // The zeros are written before the directory names the table. The other way round, whatever
    // was in that space could be taken for entries.
    error = ExtentFile_Write(extent->object.Get(), DiskLibZeroBuffer(), TableBytes(*extent),
                             SectorsToBytes(sector));
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : failed to create GT #%d.\n", extent->path.c_str(), table);
        SparseExtentUndoGrowth(extent, sector, md.geometry.gtSectors);
        return error;
    }
    // The entry stays in memory even if the write of its sector fails; directoryDirty is set then,
    // and a flush repeats it. Table 300 leads to sector 2 of the directory.
    md.directory[table] = sector;
    return WriteDirectorySectors(extent, table / kEntriesPerSector, 1);
}

// `numFailures` must have been read before the grains were written, or a sync that failed in
// between would go unnoticed. If either copy is written without delay the sync happens here, else
// it is put off until SparseExtentFlushDirtyGTs.
ExtentStep SparseExtentOrderGrainsFirst(SparseExtent* extent, uint64_t numFailures) {
    if (std::ranges::count(extent->md->policy, DISKLIB_WRITE_NO_DELAY) != 0) {
        const DiskLibError error = co_await extent->syncs.SyncTogether(extent);
        extent->needsCheck |= DiskLib_Failed(error);
    } else if (!extent->md->syncBeforeTables) {
        // The first number is kept: with 3 noted and 4 offered, a look at the failures since 3
        // covers both groups of grains.
        extent->md->syncBeforeTables = numFailures;
    }
    // Another sync may have failed for these grains, and this one hasn't saved them then.
    co_return extent->syncs.FailureSince(numFailures);
}

ExtentStep SparseExtentWriteGT(SparseExtent* extent, GTCache::Pin table) {
    SparseGrainMD& md = *extent->md;
    table->changes++;
    // Read before the tables are written, because the coroutine can be suspended in Store and a
    // sync may fail meanwhile. With a later number the table would seem to have been written after
    // that failure.
    const uint64_t numFailures = extent->syncs.NumFailures();
    DiskLibError error = CheckGrains(*extent);
    if (!DiskLib_Failed(error) &&
        std::max(md.dirty[SPARSE_GT].size(), md.dirty[SPARSE_RGT].size()) > kMaxDirtyTables) {
        error = SparseExtentFlushDirtyGTs(extent);
    }
    // Counts upwards from the redundant copy to the main one, which relies on SPARSE_RGT coming
    // just before SPARSE_GT. Without redundancy only the main one is left.
    for (size_t index = extent->IsRedundant() ? SPARSE_RGT : SPARSE_GT; index <= SPARSE_GT;
         index++) {
        const auto copy = static_cast<SparseCopy>(index);
        // After a change of the policies there may be grains that still have to get there first.
        const bool writesNow = md.policy[copy] == DISKLIB_WRITE_NO_DELAY && !md.syncBeforeTables &&
                               !DiskLib_Failed(error);
        if (writesNow) {
            error = co_await md.cache.Store(table.Get(), copy,
                                            SparseExtentTableSector(*extent, table->key, copy));
            if (DiskLib_Failed(error)) {
                LogTableFailure(*extent, copy, table->key, error);
            } else {
                extent->syncs.Wrote(table->key, numFailures);
            }
        }
        // Whatever isn't known to be in the file goes on the list, also after an error. The list
        // holds a pin and not a copy of the entries, so a table that is there already needs no
        // second place, and a flush writes its latest state.
        if (!writesNow || DiskLib_Failed(error)) {
            md.dirty[copy].emplace(table->key, table);
        }
    }
    co_return error;
}

DiskLibError SparseExtentFlushDirtyGTs(SparseExtent* extent) {
    SparseGrainMD* const md = extent->md.get();
    if (md == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // After a failed sync the noted number stays set, so later flushes end here with the error as
    // well, and tables that name lost grains aren't written.
    DiskLibError error = CheckGrains(*extent);
    if (!DiskLib_Failed(error) && md->syncBeforeTables) {
        error = SparseExtentSyncFile(extent);
    }
    if (DiskLib_Failed(error)) {
        return error;
    }
    md->syncBeforeTables.reset();
    error = FlushCopy(extent, SPARSE_RGT);
    if (!DiskLib_Failed(error)) {
        error = FlushCopy(extent, SPARSE_GT);
    }
    if (!DiskLib_Failed(error) && extent->syncs.IsInDoubt()) {
        // Where tables are added, so are their entries in the directory.
        md->directoryDirty |= extent->legacy || extent->HasFlag(FLAG_MARKERS);
        extent->headerDirty |= extent->klfsSparse;
    }
    if (!DiskLib_Failed(error)) {
        // Comes after the flush, so that RestoreTable finds the latest entries also when it has to
        // read them from the file.
        error =
            extent->syncs.Restore([extent] { return RestoreLength(extent); },
                                  [extent](uint32_t table) { return RestoreTable(extent, table); });
    }
    // The flag is cleared before the write, because WriteDirectorySectors sets it again when it
    // fails.
    if (!DiskLib_Failed(error) && std::exchange(md->directoryDirty, false)) {
        error = WriteDirectorySectors(extent, 0, md->geometry.gdSectors);
    }
    if (!DiskLib_Failed(error) && extent->klfsSparse && extent->headerDirty) {
        error = SparseExtentWriteHeader(extent);  // or the grains would count as lost
    }
    return error;
}

// ---- Tables in the file -------------------------------------------------------------------------

DiskLibError SparseExtentWalkTables(SparseExtent* extent, uint64_t sector, uint64_t count,
                                    const SparseTableVisitor& visit) {
    if (const DiskLibError error = SparseExtentInitMetadata(extent); DiskLib_Failed(error)) {
        return error;
    }
    SparseGrainMD& md = *extent->md;
    const SparseGeometry& geometry = md.geometry;
    const size_t tableBytes = TableBytes(*extent);
    // Whole tables are visited, even if the range covers only a part. With 128 sectors to a table,
    // 100 sectors from sector 100 on touch tables 0 and 1, as 200 / 128 rounds up to 2.
    const uint64_t end = std::min<uint64_t>(
        DivideRoundingUp(sector + count, geometry.SectorsPerGT()), geometry.numGTs);
    const DiskLibSectorBuffer buffer(kWalkBatchTables * tableBytes);
    for (uint64_t first = sector / geometry.SectorsPerGT(), batch; first < end; first += batch) {
        const uint64_t start = md.directory[first];
        batch = 1;
        // A table that doesn't exist is skipped without a call, so a visitor can't count on seeing
        // every number.
        if (start == 0) {
            continue;
        }
        while (batch < kWalkBatchTables && first + batch < end &&
               md.directory[first + batch] == start + batch * geometry.gtSectors) {
            batch++;
        }
        const DiskLibError error = IsTableSector(*extent, start)
                                       ? ExtentFile_Read(extent->object.Get(), buffer.Data(),
                                                         batch * tableBytes, SectorsToBytes(start))
                                       : DISKLIB_NEEDSREPAIR;
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPUTIL:  failed to read %d GTs, starting from #%d\n",
                static_cast<int>(batch), static_cast<int>(first));
            return error;
        }
        for (uint64_t i = 0; i < batch; i++) {
            // The cache may hold changes that the file hasn't got yet, so its state is shown
            // instead of what was just read.
            const GTCache::Table* const cached = md.cache.Find(first + i);
            visit(first + i, cached != nullptr ? cached->Data() : buffer.Data() + i * tableBytes);
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SparseExtentPatchTables(SparseExtent* extent, SparseCopy copy,
                                     const SparseEntryChanges& changes) {
    if (copy == SPARSE_RGT && !extent->IsRedundant()) {
        return DISKLIB_SUCCESS;
    }
    const uint32_t perTable = extent->md->geometry.numGTEsPerGT;
    const size_t tableBytes = TableBytes(*extent);
    const char* const name = copy == SPARSE_RGT ? "RGT" : "GT";
    const DiskLibSectorBuffer buffer(tableBytes);
    // Changes of one table must be neighbours, as they share one read and one write. With 16
    // entries to a table, the changes 3, 5 and 20 patch table 0 twice and then entry 4 of table 1.
    for (auto change = changes.begin(); change != changes.end();) {
        const uint32_t table = change->first / perTable;
        const uint64_t offset = SectorsToBytes(SparseExtentTableSector(*extent, table, copy));
        DiskLibError error =
            ExtentFile_Read(extent->object.Get(), buffer.Data(), tableBytes, offset);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPUTIL: [%s] Unable to read in %s.\n", extent->path.c_str(), name);
            return error;
        }
        for (; change != changes.end() && change->first / perTable == table; ++change) {
            SparseSetGTE(buffer.Data(), change->first % perTable, change->second);
        }
        if (error = ExtentFile_Write(extent->object.Get(), buffer.Data(), tableBytes, offset);
            DiskLib_Failed(error)) {
            Log("DISKLIB-SPUTIL: [%s] Unable to write out %s.\n", extent->path.c_str(), name);
            return error;
        }
        extent->syncs.Wrote(table, extent->syncs.NumFailures());
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SparseExtentRewriteRGTs(SparseExtent* extent, SparseRedundancy contents) {
    const size_t tableBytes = TableBytes(*extent);
    const DiskLibSectorBuffer buffer(tableBytes);
    // Stays zero for the whole loop unless Mirror reads the main tables into it, so that without
    // Mirror the redundant tables are emptied.
    memset(buffer.Data(), 0, tableBytes);
    for (uint32_t table = 0; table < extent->md->geometry.numGTs; table++) {
        DiskLibError error = DISKLIB_SUCCESS;
        if (contents == SparseRedundancy::Mirror) {
            error =
                ExtentFile_Read(extent->object.Get(), buffer.Data(), tableBytes,
                                SectorsToBytes(SparseExtentTableSector(*extent, table, SPARSE_GT)));
        }
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSE: \"%s\" : toggle grain MD failed to read GT #%d (%d)\n",
                extent->path.c_str(), table, error);
            return error;
        }
        error =
            ExtentFile_Write(extent->object.Get(), buffer.Data(), tableBytes,
                             SectorsToBytes(SparseExtentTableSector(*extent, table, SPARSE_RGT)));
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSE: \"%s\" : toggle grain MD failed to write RGT #%d (%d)\n",
                extent->path.c_str(), table, error);
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// ---- The end of the file ------------------------------------------------------------------------

DiskLibError SparseExtentGrowDisk(SparseExtent* extent, uint64_t sectors, uint64_t* sector) {
    *sector = extent->NextSector();
    if (extent->header && !extent->IsCompressed()) {
        // Only a file that hasn't been checked, or has tables between its grains, ends elsewhere.
        const uint64_t grain = extent->header->grainSize;
        *sector = DivideRoundingUp(*sector, grain) * grain;
    }
    const uint64_t end = *sector + sectors;
    if (end > SPARSE_MAX_SECTORS) {
        return DiskLib_MakeErrorFromFileIO(FIO_FILE_TOO_BIG);
    }
    // The mark has to come before the growth, so that a crash in the middle leaves a file that is
    // known to need a check.
    if (const DiskLibError error = SparseExtentMarkUnclean(extent); DiskLib_Failed(error)) {
        return error;
    }
    if (extent->klfsSparse) {
        return GrowKlfsSparse(extent, end);
    }
    Preallocate(extent);
    // Only the number moves. The caller's own write to the sectors it was given makes the file
    // longer.
    extent->endSector = end;
    extent->appended = true;
    extent->headerDirty |= extent->legacy.has_value();  // it holds the file's length
    return DISKLIB_SUCCESS;
}

void SparseExtentUndoGrowth(SparseExtent* extent, uint64_t sector, uint64_t sectors) {
    // Other space may have been handed out behind it meanwhile, so it is noted as a hole, and cut
    // off once nothing in use follows.
    extent->md->holes[sector] = sectors;
    SparseExtentTrimHoles(extent);
}

void SparseExtentTrimHoles(SparseExtent* extent) {
    auto& holes = extent->md->holes;
    uint64_t end = extent->NextSector();
    auto first = holes.end();
    // Goes back from the last hole as long as each one touches the end. With the end at 1000 and
    // holes of 8 sectors at 960, 984 and 992, the file is cut to 984 and the hole at 960 stays.
    while (first != holes.begin() && std::prev(first)->first + std::prev(first)->second == end) {
        end = (--first)->first;
    }
    if (first == holes.end()) {
        return;
    }
    if (DiskLib_Failed(CutFile(extent, end))) {  // a part of the write may have arrived
        extent->needsCheck = true;
        return;
    }
    if (extent->klfsSparse) {
        extent->legacy->freeSector = end;
        extent->headerDirty = true;
    }
    holes.erase(first, holes.end());
}

void SparseExtentReleaseRoom(SparseExtent* extent) {
    // The extent's own mode isn't asked, because a failure may have switched that off while a part
    // of the room is still reserved.
    if (SparseExtentChoosePreallocMode(extent->path) == SparsePreallocMode::Off) {
        return;
    }
    // To cut a file to its own length frees what lies behind it.
    uint64_t end;
    // endSector runs ahead of the file's length until the data is written, so the longer of the
    // two keeps space that has been handed out.
    if (DiskLib_Failed(ExtentFile_GetSize(extent->object.Get(), &end)) ||
        DiskLib_Failed(ExtentFile_Truncate(extent->object.Get(),
                                           std::max(end, SectorsToBytes(extent->endSector))))) {
        Log("DISKLIB-SPARSE: \"%s\" : can't give back the room behind the file's end.\n",
            extent->path.c_str());
    }
    extent->preallocatedEnd = 0;
}

SparsePreallocMode SparseExtentChoosePreallocMode(const std::string& path) {
    const std::string& mode = diskLibMiscOptions.sparsePreallocMode;
    if (diskLibMiscOptions.sparsePreallocSectors <= 0 || !FileIO_CanPreallocate(nullptr)) {
        return SparsePreallocMode::Off;
    }
    if (mode == "preempt") {
        return SparsePreallocMode::Preempt;
    }
    struct statfs fileSystem;
    // "ondemand" is taken at its word, while "auto" asks the file system and gives Off if that
    // fails. ext2 and ext3 share ext4's magic number, so they count too.
    const bool onDemand =
        mode == "ondemand" || (mode == "auto" && Posix_Statfs(path, &fileSystem) == 0 &&
                               fileSystem.f_type == EXT4_SUPER_MAGIC);
    return onDemand ? SparsePreallocMode::OnDemand : SparsePreallocMode::Off;
}
