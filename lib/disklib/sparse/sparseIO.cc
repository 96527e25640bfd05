// Requests to a sparse extent: finding where a range lives, moving the data of grains that exist,
// and allocating those that don't.
//
// A request that lies in one run of a loaded table is served in the call, without any allocation of
// its own. All others become tasks.
#include <algorithm>
#include <cstring>

#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"

namespace {

// Sectors from the start of a request on that have one source and, in the file, follow each other.
struct Run {
    // The grains behind it follow from it: in a run from the extent, each lies one grain further
    // on in the file, and in the other two kinds, all entries hold this same value.
    uint32_t gte;  // of the first grain
    // Counted from the request's first sector, not from the start of its grain. With grains of 128
    // sectors, a run of two grains that begins 44 sectors into the first has at most 212.
    uint64_t sectors;

    DiskPieceSource Source() const {
        return gte == UNALLOCATED_GTE ? DiskPieceSource::Parent
               : gte == MAGIC_GTE     ? DiskPieceSource::Zeros
                                      : DiskPieceSource::Extent;
    }
};

// Both sizes are powers of two.
uint64_t OffsetInGrain(const SparseGeometry& geometry, uint64_t sector) {
    // With grains of 128 sectors, sector 300 is 300 & 127 = 44 sectors into its grain.
    return sector & (geometry.grainSectors - 1);
}
uint64_t GrainOf(const SparseGeometry& geometry, uint64_t sector) {
    // The shift divides by the grain size: sector 300 lies in grain 300 >> 7 = 2.
    return sector >> std::countr_zero(geometry.grainSectors);
}
uint32_t TableOf(const SparseGeometry& geometry, uint64_t sector) {
    // Tables are numbered from the extent's start. With 512 entries each, grain 1000 belongs to
    // table 1.
    return GrainOf(geometry, sector) >> std::countr_zero(geometry.numGTEsPerGT);
}
uint32_t EntryOf(const SparseGeometry& geometry, uint64_t sector) {
    // The place within that table: grain 1000 has entry 1000 & 511 = 488.
    return GrainOf(geometry, sector) & (geometry.numGTEsPerGT - 1);
}

// At least 1. A negative option would otherwise turn into a huge limit when it becomes unsigned.
uint64_t MappingLimit() { return std::max(diskLibMiscOptions.maxNumGrainsCoalesced, 1); }
// Compressed grains are stored as records of varying length, each of which is read or built by
// itself, so a transfer takes one grain at a time there.
uint64_t TransferLimit(const SparseExtent& extent) {
    return diskLibMiscOptions.grainCoalescing && !extent.IsCompressed() ? MappingLimit() : 1;
}

// `table` is null where the file has none.
Run FindRun(const SparseExtent& extent, const GTCache::Table* table, const IOVector& request,
            uint64_t maxGrains) {
    const SparseGeometry& geometry = extent.md->geometry;
    const uint64_t grain = geometry.grainSectors;
    const uint64_t offset = OffsetInGrain(geometry, request.startSector);
    const uint32_t entry = EntryOf(geometry, request.startSector);
    uint64_t wanted = request.numSectors;
    // The option only makes runs shorter. A request longer than that no longer fits one run, so it
    // goes through a task in many small pieces.
    if (diskLibMiscOptions.sparseSplitStress != 0) {
        wanted = std::min<uint64_t>(wanted, diskLibMiscOptions.sparseSplitStress);
    }
    // A run never goes beyond its table, since the next table's entries may not be loaded. At
    // entry 510 of 512, two grains are left; from offset 44 in grains of 128 sectors, that makes
    // at most 212 sectors.
    const uint64_t inTable = geometry.numGTEsPerGT - entry;
    if (table == nullptr) {
        // Without a table, all its grains are unallocated, so the run reaches to the table's end.
        // `maxGrains` doesn't apply to this case.
        return {UNALLOCATED_GTE, std::min(wanted, inTable * grain - offset)};
    }
    const uint32_t first = SparseGetGTE(table->Data(), entry);
    // Entries of stored grains have to rise by one grain to continue the run, as 5000, 5128, 5256
    // do with grains of 128 sectors. The two special values, which aren't above MAGIC_GTE, have to
    // repeat.
    const uint64_t step = first > MAGIC_GTE ? grain : 0;
    uint64_t grains = 1;
    // The bound on the grains is tested before the entry is read, which keeps the index inside the
    // table. For 300 sectors from offset 44, one grain covers 84, two cover 212 and three cover
    // 340, where the search ends. The expected value is computed in 64 bits, so that it can't wrap
    // round to a small entry.
    while (grains * grain - offset < wanted && grains < std::min(maxGrains, inTable) &&
           SparseGetGTE(table->Data(), entry + grains) == first + grains * step) {
        grains++;
    }
    // The last grain may hold more than was asked for: of the 340 sectors in that example, 300 are
    // returned.
    return {first, std::min(wanted, grains * grain - offset)};
}

// The run of a request that is a single one, in a table that is at hand.
std::optional<Run> FindWholeRun(const SparseExtent& extent, const IOVector& request,
                                uint64_t maxGrains) {
    // A table that isn't in the cache says nothing about the file. The caller then starts a task,
    // which looks into the directory and loads what is needed.
    const GTCache::Table* const table =
        extent.md->cache.Find(TableOf(extent.md->geometry, request.startSector));
    if (table == nullptr) {
        return std::nullopt;
    }
    const Run run = FindRun(extent, table, request, maxGrains);
    // A shorter run would mean splitting the request, which takes memory of its own, so that is
    // left to the tasks.
    return run.sectors == request.numSectors ? std::optional(run) : std::nullopt;
}

// Pins and loads the table of a sector. The pin stays empty where the file has no table.
ExtentStep GetTable(SparseExtent* extent, uint64_t sector, GTCache::Pin* table) {
    const uint32_t number = TableOf(extent->md->geometry, sector);
    // A missing table is no error: FindRun takes the null table that results for a range without
    // any grains.
    if (extent->md->directory[number] == 0) {
        co_return DISKLIB_SUCCESS;
    }
    *table = extent->md->cache.Acquire(number);
    // The pin is already set while this waits, and stays set if the load fails, so the caller has
    // to let go of it in both cases.
    co_return co_await SparseExtentLoadTable(extent, table->Get());
}

// Widens a range to whole grains. With grains of 128 sectors, 100 sectors from sector 300 have
// offset 44; the 144 sectors from the grain's start round up to two grains, which gives sector 256
// and count 256.
SparseGrainAlloc GrainsAround(const SparseGeometry& geometry, uint64_t sector, uint64_t sectors) {
    const uint64_t offset = OffsetInGrain(geometry, sector);
    return {sector - offset,
            DivideRoundingUp(offset + sectors, geometry.grainSectors) * geometry.grainSectors};
}

// Ranges that only touch don't meet: an allocation of sectors 256 to 511 leaves a write at sector
// 512 free to go on.
bool MeetsAllocation(const SparseGrainMD& md, uint64_t sector, uint64_t sectors) {
    return std::ranges::any_of(md.allocations, [=](const SparseGrainAlloc& allocation) {
        return sector < allocation.sector + allocation.count &&
               allocation.sector < sector + sectors;
    });
}

// Makes the error for an entry that can't be right, so that the request fails instead of moving
// data at a wrong place in the file. The counter that limits the log lines is one for all extents.
DiskLibError RefuseEntry(const SparseExtent& extent, uint64_t sector, uint32_t gte) {
    static uint32_t logged;
    LogThrottled(&logged, "DISKLIB-SPARSE: \"%s\" : invalid GTE %u for sector %lu.\n",
                 extent.path.c_str(), gte, sector);
    return DISKLIB_NEEDSREPAIR;
}

// ---- Grains that exist --------------------------------------------------------------------------

void TransferPlain(SparseExtent* extent, const IOVector& piece, uint32_t gte,
                   DiskLibIOCounter* counter) {
    const uint64_t offset = OffsetInGrain(extent->md->geometry, piece.startSector);
    // The check covers everything from the first grain's start to the piece's end. Since the
    // grains of a run lie one behind the other in the file, this one check is enough for all of
    // them.
    if (!SparseExtentIsGrainSector(*extent, gte, offset + piece.numSectors)) {
        // Each piece has to report its bytes to the counter, also when it is refused, or the
        // request would never be complete.
        DiskLibIOCounter_Done(counter, piece.numBytes,
                              RefuseEntry(*extent, piece.startSector, gte));
        return;
    }
    // An entry of 5000 and an offset of 44 lead to sector 5044 of the file.
    ExtentFile_Queue(extent, extent->dataKey, piece, gte + offset, counter);
}

// A record doesn't say how long it is before it is read, so the longest one is.
size_t BytesToReadForRecord(const SparseExtent& extent, uint32_t gte) {
    // The subtraction needs an entry below endSector. ServePiece puts the entry through
    // SparseExtentIsGrainSector before it calls either of the functions that get here.
    return SectorsToBytes(
        std::min(GrainRecord_MaxSectors(extent.RecordFormat()), extent.endSector - gte));
}

// Where the data of the grain at `first` ends: the last grain may reach beyond the capacity.
uint64_t EndOfGrainData(const SparseExtent& extent, uint64_t first) {
    // With a capacity of 1000 and grains of 128 sectors, the data of the grain at 896 ends at 1000
    // and not at 1024.
    return std::min(first + extent.header->grainSize, extent.header->capacity);
}

// Other records may be on their way to the end of the file, so that a read of the longest record
// can meet the end although its own record is whole.
ExtentStep ReadRecord(SparseExtent* extent, uint32_t gte, std::span<uint8_t> stored) {
    // A read that stops early leaves the rest of the buffer alone. Cleared first, that part holds
    // zeros and no leftovers of other memory.
    memset(stored.data(), 0, stored.size());
    const DiskLibError error = co_await ExtentTask_Read(extent, extent->object.Get(), stored.data(),
                                                        stored.size(), SectorsToBytes(gte));
    // Success and all other errors go straight back; only a read that met the end of the file gets
    // a second try.
    if (error != DiskLib_MakeErrorFromObjLib(OBJLIB_READ_EOF)) {
        co_return error;
    }
    uint64_t fileBytes = 0;
    // If the size can't be found, or the record would start at or behind the end, there is nothing
    // more to read and the first error stands.
    if (DiskLib_Failed(ExtentFile_GetSize(extent->object.Get(), &fileBytes)) ||
        fileBytes <= SectorsToBytes(gte)) {
        co_return error;
    }
    // The second read asks only for what the file has now. If that cuts into the record itself, it
    // is left to GrainRecord_Extract to find out.
    const size_t bytes = std::min<uint64_t>(stored.size(), fileBytes - SectorsToBytes(gte));
    co_return ExtentFile_Read(extent->object.Get(), stored.data(), bytes, SectorsToBytes(gte));
}

// The task owns the piece and its buffer, because the call that started it returns while the read
// is still on its way.
ExtentTask ReadCompressed(SparseExtent* extent, std::unique_ptr<IOVector> piece, uint32_t gte,
                          DiskLibIOCounter* counter) {
    const size_t bytes = BytesToReadForRecord(*extent, gte);
    const DiskLibSectorBuffer buffer(bytes);
    const std::span<uint8_t> stored(buffer.Data(), bytes);
    DiskLibError error = co_await ReadRecord(extent, gte, stored);
    const uint64_t offset = OffsetInGrain(extent->md->geometry, piece->startSector);
    const uint64_t first = piece->startSector - offset;
    std::vector<iovec> output;
    ExtentFile_AppendEntries(*piece, &output);
    // The record belongs to the whole grain, so it is named by the grain's first sector on the
    // disk, and the offset tells how much of it to pass over. The last argument says whether the
    // piece reaches the end of the grain's data. With a capacity of 1000, a piece that ends at
    // sector 1000 does, although its grain would go on to 1024.
    if (!DiskLib_Failed(error) &&
        !GrainRecord_Extract(
            extent->RecordFormat(), extent->startSector + first, stored, SectorsToBytes(offset),
            output, piece->startSector + piece->numSectors == EndOfGrainData(*extent, first))) {
        error = DiskLib_MakeErrorFromObjLib(OBJLIB_CORRUPT);
    }
    // A read error is passed on as it is; a record that was read but couldn't be extracted counts
    // as corrupt.
    DiskLibIOCounter_Done(counter, piece->numBytes, error);
}

// Only the last record can change its length. This serves a writer that fills a grain in several
// pieces, one after the other.
DiskLibError RewriteCompressed(SparseExtent* extent, const IOVector& piece, uint32_t gte) {
    const ObjLibHandle object = extent->object.Get();
    // A grain that is being added takes its place behind the last record, and this one may be
    // about to grow into that place. All reads and writes below finish within the call, so none
    // can be added meanwhile.
    if (!extent->md->allocations.empty()) {
        Log("DISKLIB-SPARSE: \"%s\" : can't RMW compressed disk with async AIOMgr.\n",
            extent->path.c_str());
        return DISKLIB_IOMGR;
    }
    const size_t oldBytes = BytesToReadForRecord(*extent, gte);
    // These bytes stay as they were read until the end, since they are what goes back into the
    // file if the new record can't be written.
    const DiskLibSectorBuffer old(oldBytes);
    DiskLibError error = ExtentFile_Read(object, old.Data(), oldBytes, SectorsToBytes(gte));
    if (DiskLib_Failed(error)) {
        return error;
    }
    const GrainRecordFormat format = extent->RecordFormat();
    const uint64_t offset = OffsetInGrain(extent->md->geometry, piece.startSector);
    const uint64_t first = piece.startSector - offset;
    // This buffer serves twice: first for a copy of the old record to extract from, then for the
    // new record. It has room for the longest record, so the old bytes fit as well.
    const DiskLibSectorBuffer record(SectorsToBytes(GrainRecord_MaxSectors(format)));
    memcpy(record.Data(), old.Data(), oldBytes);
    // Starts as zeros, so that in a last grain that is cut off by the capacity, the part behind
    // the data is zero in the new record.
    std::vector<uint8_t> grain(SectorsToBytes(format.grainSectors));
    iovec entry = {grain.data(), SectorsToBytes(EndOfGrainData(*extent, first) - first)};
    // On success this is the number of sectors that the old record really takes, which was unknown
    // until now.
    const auto oldSectors = GrainRecord_Extract(format, extent->startSector + first,
                                                {record.Data(), oldBytes}, 0, {&entry, 1}, true);
    if (!oldSectors) {
        return DiskLib_MakeErrorFromObjLib(OBJLIB_CORRUPT);
    }
    // Only if the record ends where the file's data ends can the new one have another length. A
    // record at 9000 that takes 5 sectors passes if endSector is 9005; otherwise a longer one
    // would run into its neighbour.
    if (gte + *oldSectors != extent->endSector) {
        Log("DISKLIB-SPARSE: \"%s\" : can't RMW interior of compressed sparse disk.\n",
            extent->path.c_str());
        return DISKLIB_IOMGR;
    }
    // The new data goes over the old contents at its place in the grain, and the whole grain is
    // then built again.
    IOV_GatherToBuffer({piece.entries, piece.numEntries}, &grain[SectorsToBytes(offset)],
                       piece.numBytes);
    // Extraction stopped at the capacity, but a record is built from a full grain.
    entry.iov_len = grain.size();
    const auto sectors =
        GrainRecord_Build(format, extent->startSector + first, {&entry, 1}, record.Data());
    if (!sectors) {
        return DiskLib_MakeErrorFromCrypto(CryptoError::Failed);
    }
    // The file has to be marked before its contents change, so that a crash in the middle of the
    // write is noticed later.
    if (error = SparseExtentMarkUnclean(extent); DiskLib_Failed(error)) {
        return error;
    }
    extent->appended = true;
    // The new record begins where the old one did. The grain's entry therefore stays right, and no
    // table has to be written.
    error = ExtentFile_Write(object, record.Data(), SectorsToBytes(*sectors), SectorsToBytes(gte));
    if (!DiskLib_Failed(error)) {
        // The end follows the new record, whether it became longer or shorter, and the next grain
        // is added there.
        extent->endSector = gte + *sectors;
    } else if (DiskLib_Failed(
                   ExtentFile_Write(object, old.Data(), oldBytes, SectorsToBytes(gte)))) {
        // A full disk takes the start of a longer record; the old one was to go back over it.
        extent->needsCheck = true;
    }
    // The write's own error is returned even if the old record could be put back: the grain is
    // whole then, but the new data isn't in it.
    return error;
}

// ---- New grains ---------------------------------------------------------------------------------

// The contents of the grains that a write allocates: its data, and what the sectors around it held.
struct NewGrains {
    // Holds what was read from the parent. The entries below point into it, so it has to live
    // until the grains are written.
    std::optional<DiskLibSectorBuffer> surroundings;
    // In the order of the disk, and as long as the whole span. Some of them point to the memory of
    // the request itself.
    std::vector<iovec> entries;
    bool zeros = false;  // known to be all zeros
    // If the entry outlived a power cut without the grains, zeros would take the place of data.
    bool hidesData = false;
};

// Puts together full grains from the parent's data, zeros and the piece, then decides whether they
// need to be stored at all and whether they must reach the disk before their entries do. The
// pointers have to stay good while it waits, which they do because the caller waits for it.
ExtentStep ComposeGrains(SparseExtent* extent, const DiskRoute* route, const IOVector* piece,
                         SparseGrainAlloc span, uint32_t oldGTE, NewGrains* grains) {
    const uint64_t pieceEnd = piece->startSector + piece->numSectors;
    const uint64_t spanEnd = span.sector + span.count;
    // A piece of sectors 300 to 399 in a span of 256 to 511 has a head of 44 sectors and a tail of
    // 112.
    const uint64_t head = piece->startSector - span.sector;
    // Zeroed grains hide the parent, which also has nothing behind the extent's end.
    const bool inherits = oldGTE == UNALLOCATED_GTE;
    const uint64_t parentHead = inherits ? head : 0;
    // In an extent of 1000 sectors, a piece of 900 to 949 lies in the grain 896 to 1023. The
    // parent gives the tail up to sector 999, which is 50 sectors, and the last 24 become zeros.
    const uint64_t parentTail = inherits ? std::min(spanEnd, extent->numSectors) - pieceEnd : 0;
    // Both stay empty if nothing is read, so that the test for zeros further down can look at them
    // in either case.
    iovec around[2] = {};
    if (parentHead + parentTail != 0) {
        // Around a small write one read costs less than two.
        const bool readsThrough =
            parentHead != 0 && parentTail != 0 &&
            piece->numSectors < diskLibMiscOptions.sparseRFPWriteSizeThreshold;
        // In one read, the sectors under the piece are read too and then not used. With a head of
        // 44, a piece of 100 and a tail of 112, the tail is at 144 in a buffer of 256 sectors;
        // with two reads, it is at 44 in a buffer of 156.
        const uint64_t tailAt = parentHead + (readsThrough ? piece->numSectors : 0);
        uint8_t* const data =
            grains->surroundings.emplace(SectorsToBytes(tailAt + parentTail)).Data();
        around[0] = {data, SectorsToBytes(parentHead)};
        around[1] = {data + SectorsToBytes(tailAt), SectorsToBytes(parentTail)};
        // If only one side is needed, the other one's read still takes place, with a count of 0,
        // so ExtentTask_ReadParent has to accept that.
        const uint64_t firstRead = readsThrough ? tailAt + parentTail : parentHead;
        DiskLibError error =
            co_await ExtentTask_ReadParent(extent, *route, span.sector, firstRead, data);
        if (!DiskLib_Failed(error) && !readsThrough) {
            error = co_await ExtentTask_ReadParent(extent, *route, pieceEnd, parentTail,
                                                   around[1].iov_base);
        }
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSE: Failed to read grain from parent: %s (%d)\n",
                DiskLib_Err2String(error), error);
            co_return error;
        }
    }
    std::vector<iovec>& entries = grains->entries;
    if (parentHead != 0) {
        entries.push_back(around[0]);
    }
    // Where the parent isn't asked, the whole head is zeros; otherwise this adds nothing. The
    // entries must be added in this order, since they are written one behind the other.
    ExtentFile_AppendZeros(SectorsToBytes(head - parentHead), &entries);
    ExtentFile_AppendEntries(*piece, &entries);
    if (parentTail != 0) {
        entries.push_back(around[1]);
    }
    // Brings the length up to the span's: a tail that the parent doesn't provide, and what lies
    // behind the extent's end.
    ExtentFile_AppendZeros(SectorsToBytes(spanEnd - pieceEnd - parentTail), &entries);
    // Without the flag, the format can't express a zeroed grain, and the zeros are stored like
    // other data.
    grains->zeros = extent->HasFlag(FLAG_MAGIC_GTE) && ExtentFile_IsZero(entries);
    // A hole reads as zeros only where the file has the sectors as they are.
    const bool isEncoded = extent->dataKey != nullptr || extent->IsCompressed();
    // A write of whole grains has no surroundings to lose. Where there are some, they matter if
    // they aren't zeros, or if a hole in the file would not come out as zeros.
    grains->hidesData =
        span.count != piece->numSectors && (isEncoded || !ExtentFile_IsZero(around));
    if (!grains->zeros && !grains->hidesData) {
        // A repair clears an entry whose grain is missing, also one that was to read as zeros.
        const uint64_t first = inherits ? piece->startSector : span.sector;
        const uint64_t end = inherits ? pieceEnd : std::min(spanEnd, extent->numSectors);
        // This search is needed only if nothing above has decided the matter, and not for zeroed
        // grains, as no data is written for them. Over unallocated entries, only the piece's own
        // sectors are of interest; over zeroed ones, the whole span, because all of it hides the
        // parent now.
        grains->hidesData = co_await ExtentTask_ParentHasData(extent, *route, first, end - first);
    }
    co_return DISKLIB_SUCCESS;
}

// Appends the grains, and tells where the first one lies. A compressed extent takes one at a time.
ExtentStep AppendGrains(SparseExtent* extent, SparseGrainAlloc span, const NewGrains* grains,
                        uint64_t* fileSector) {
    std::span<const iovec> entries = grains->entries;
    const uint64_t diskSector = extent->startSector + span.sector;
    // A copy, so that it can be dropped for a record without touching the extent's own key.
    std::shared_ptr<CryptoDataKey> dataKey = extent->dataKey;
    uint64_t sectors = span.count;
    std::optional<DiskLibSectorBuffer> record;
    // Declared out here because `entries` points to it until the transfer is over.
    iovec recordEntry;
    if (extent->IsCompressed()) {
        const GrainRecordFormat format = extent->RecordFormat();
        record.emplace(SectorsToBytes(GrainRecord_MaxSectors(format)));
        sectors = GrainRecord_Build(format, diskSector, entries, record->Data()).value_or(0);
        if (sectors == 0) {
            co_return DiskLib_MakeErrorFromCrypto(CryptoError::Failed);
        }
        recordEntry.iov_base = record->Data();
        recordEntry.iov_len = SectorsToBytes(sectors);
        entries = std::span(&recordEntry, 1);
        // The record goes into the file just as it was built, so the transfer gets no key.
        dataKey = nullptr;
    }
    // Gives the grains their place at the end of the file before the data moves, so that others
    // that are added during the transfer go behind them.
    DiskLibError error = SparseExtentGrowDisk(extent, sectors, fileSector);
    if (!DiskLib_Failed(error)) {
        // Taken before the transfer, so that a sync that fails from here on shows up as a
        // difference.
        const uint64_t numFailures = extent->syncs.NumFailures();
        error = co_await ExtentTask_Transfer(extent, extent->object.Get(), entries, true,
                                             SectorsToBytes(*fileSector), SectorsToBytes(sectors),
                                             dataKey, diskSector);
        // Putting the grains on the disk first costs time, so it is done only where a lost grain
        // would hide data.
        if (!DiskLib_Failed(error) && grains->hidesData) {
            error = co_await SparseExtentOrderGrainsFirst(extent, numFailures);
        }
        if (DiskLib_Failed(error)) {
            // Only growth that took place is undone; if the file couldn't grow, there is nothing
            // to give back.
            SparseExtentUndoGrowth(extent, *fileSector, sectors);
        }
    }
    if (DiskLib_Failed(error)) {
        GUEST_LOG("DISKLIB-SPARSE: \"%s\" : failed to grow disk: %s (%lx).\n", extent->path.c_str(),
                  DiskLib_Err2String(error), uint64_t{error});
    }
    co_return error;
}

// The piece lies in grains of one table whose entries are all `oldGTE`, and meets no allocation.
ExtentTask SparseExtentAllocGrains(SparseExtent* extent, DiskRoute route,
                                   std::unique_ptr<IOVector> piece, GTCache::Pin table,
                                   uint32_t oldGTE, DiskLibIOCounter* counter) {
    SparseGrainMD& md = *extent->md;
    const SparseGrainAlloc span = GrainsAround(md.geometry, piece->startSector, piece->numSectors);
    // The claim is made before the first wait, so that each later write to these grains finds it.
    // The iterator is used again after all the waits, so it must stay valid while other claims
    // come and go.
    const auto claim = md.allocations.insert(md.allocations.end(), span);
    NewGrains grains;
    uint64_t gte = MAGIC_GTE;
    DiskLibError error = co_await ComposeGrains(extent, &route, piece.get(), span, oldGTE, &grains);
    if (!DiskLib_Failed(error) && grains.zeros) {
        // Zeroed grains need no room in the file, but their table is about to change, so the file
        // is marked all the same.
        error = SparseExtentMarkUnclean(extent);
    } else if (!DiskLib_Failed(error)) {
        error = co_await AppendGrains(extent, span, &grains, &gte);
    }
    if (!DiskLib_Failed(error)) {
        const uint32_t entry = EntryOf(md.geometry, span.sector);
        // The span consists of whole grains, so its length gives their number. Two new grains at
        // 5000 get the entries 5000 and 5128 with grains of 128 sectors, while zeroed ones all get
        // MAGIC_GTE.
        for (uint64_t i = 0; i < GrainOf(md.geometry, span.count); i++) {
            SparseSetGTE(table->Data(), entry + i,
                         grains.zeros ? gte : gte + i * md.geometry.grainSectors);
        }
        // The entries are written only after the grains' data, so that no table in the file names
        // a place that hasn't been written.
        error = co_await SparseExtentWriteGT(extent, table);
    }
    // Only now may others write into these grains: were one of them acknowledged and flushed while
    // the entries were still on their way, a crash would lose it.
    md.allocations.erase(claim);
    table = GTCache::Pin();
    // All waiters look at the table again, whether this worked or not; after a failure, one of
    // them may try to allocate the same grains itself.
    md.waiters.WakeAll();
    DiskLibIOCounter_Done(counter, piece->numBytes, error);
}

// ---- Requests -----------------------------------------------------------------------------------

ExtentTask MapRequest(SparseExtent* extent, DiskRoute route, std::unique_ptr<IOVector> rest,
                      DiskLibIOCounter* counter) {
    while (rest->numSectors != 0) {
        GTCache::Pin table;
        const DiskLibError error = co_await GetTable(extent, rest->startSector, &table);
        // The bytes that are left are reported together. Pieces that were already passed on report
        // their own.
        if (DiskLib_Failed(error)) {
            table = GTCache::Pin();
            DiskLibIOCounter_Done(counter, rest->numBytes, error);
            break;
        }
        const Run run = FindRun(*extent, table.Get(), *rest, MappingLimit());
        // The run is a copy of all that is needed, so the table needn't stay pinned while the
        // piece is served elsewhere.
        table = GTCache::Pin();
        // Takes the run off the front of `rest`. A run has at least one sector here, so the loop
        // comes to an end.
        const std::unique_ptr<IOVector> piece =
            IOV_Split(rest.get(), run.sectors, DISKLIB_SECTOR_SIZE);
        route.forward(route, extent, *piece, counter, run.Source());
    }
}

// Sends a run where it belongs. Each branch sees to it that the piece's bytes are reported to the
// counter, either at once or when its task ends.
void ServePiece(SparseExtent* extent, DiskRoute route, std::unique_ptr<IOVector> piece,
                const GTCache::Pin& table, const Run& run, DiskLibIOCounter* counter) {
    if (run.Source() != DiskPieceSource::Extent && piece->read) {
        route.forward(route.WithoutHook(), extent, *piece, counter, run.Source());
    } else if (run.Source() != DiskPieceSource::Extent) {
        // The task gets a pin of its own, because the caller lets go of its pin while the
        // allocation is still under way.
        SparseExtentAllocGrains(extent, route, std::move(piece), table, run.gte, counter);
    } else if (!extent->IsCompressed()) {
        // No check is needed here, since TransferPlain tests the entry itself.
        TransferPlain(extent, *piece, run.gte, counter);
    } else if (!SparseExtentIsGrainSector(*extent, run.gte, 1)) {
        // How long the record is can't be known yet, so only its first sector is tested.
        DiskLibIOCounter_Done(counter, piece->numBytes,
                              RefuseEntry(*extent, piece->startSector, run.gte));
    } else if (piece->read) {
        ReadCompressed(extent, std::move(piece), run.gte, counter);
    } else {
        DiskLibIOCounter_Done(counter, piece->numBytes, RewriteCompressed(extent, *piece, run.gte));
    }
}

// Works through a request run by run. It doesn't wait for the pieces that it starts, so they can
// finish in any order, and the counter brings them together.
ExtentTask ServeRequest(SparseExtent* extent, DiskRoute route, std::unique_ptr<IOVector> rest,
                        DiskLibIOCounter* counter) {
    SparseGrainMD& md = *extent->md;
    DiskLibError error = DISKLIB_SUCCESS;
    while (rest->numSectors != 0) {
        const uint32_t number = TableOf(md.geometry, rest->startSector);
        GTCache::Pin table;
        // A write needs a table to put its new entries in. A read leaves the file as it is and
        // finds an empty range instead.
        if (!rest->read && md.directory[number] == 0) {
            error = SparseExtentCreateTable(extent, number);
        }
        if (!DiskLib_Failed(error)) {
            error = co_await GetTable(extent, rest->startSector, &table);
        }
        if (DiskLib_Failed(error)) {
            break;
        }
        const Run run = FindRun(*extent, table.Get(), *rest, TransferLimit(*extent));
        // Reads needn't wait: until the data of a new grain is written, the table still has the
        // old entry, which leads to the old contents.
        if (!rest->read && MeetsAllocation(md, rest->startSector, run.sectors)) {
            // `rest` is still whole, so the next round looks everything up again. By then, the
            // grains have normally been allocated and can be written in place.
            co_await md.waiters.Wait();
        } else {
            ServePiece(extent, route, IOV_Split(rest.get(), run.sectors, DISKLIB_SECTOR_SIZE),
                       table, run, counter);
        }
    }
    // Only what hasn't been split off fails here.
    if (DiskLib_Failed(error)) {
        DiskLibIOCounter_Done(counter, rest->numBytes, error);
    }
}

}  // namespace

void SparseExtentLoadGT(DiskExtent* base, const DiskRoute& route, const IOVector& request,
                        DiskLibIOCounter* counter) {
    SparseExtent* const extent = &AsSparse(base);
    // Tells the route where each part of a request comes from, without moving any data of this
    // extent itself.
    if (extent->md == nullptr || extent->IsForInfoOnly()) {
        DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_NOIO);
    } else if (const std::optional<Run> run = FindWholeRun(*extent, request, MappingLimit())) {
        route.forward(route, extent, request, counter, run->Source());
    } else {
        // The task gets a copy, since it may still be working when the caller's request is gone.
        MapRequest(extent, route, IOV_Duplicate(&request), counter);
    }
}

void SparseExtentRWv(DiskExtent* base, const DiskRoute& route, const IOVector& request,
                     DiskLibIOCounter* counter) {
    SparseExtent* const extent = &AsSparse(base);
    if (extent->md == nullptr) {
        DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_NOIO);
        return;
    }
    // A rewriting that is under way has to copy these grains again. They are marked before any
    // data moves; if the write then fails, the cost is one needless copy. An empty request is left
    // out because its last sector would lie before its first.
    if (extent->written != nullptr && !request.read && request.numSectors != 0) {
        const SparseGeometry& geometry = extent->md->geometry;
        const uint64_t first = GrainOf(geometry, request.startSector);
        // The last sector counts, not the one behind it: 100 sectors from sector 300 end at 399,
        // so with grains of 128 sectors, grains 2 and 3 are marked.
        const uint64_t last = GrainOf(geometry, request.startSector + request.numSectors - 1);
        BitVector_FillRange(extent->written.get(), first, last - first + 1);
    }
    const std::optional<Run> run = FindWholeRun(*extent, request, TransferLimit(*extent));
    // New entries appear in the table in memory before they are in the file. A run that looks
    // allocated can therefore still be claimed, and a write to it has to take the way through the
    // task and wait.
    if (run && run->Source() == DiskPieceSource::Extent && !extent->IsCompressed() &&
        (request.read || !MeetsAllocation(*extent->md, request.startSector, request.numSectors))) {
        TransferPlain(extent, request, run->gte, counter);
    } else {
        ServeRequest(extent, route, IOV_Duplicate(&request), counter);
    }
}
