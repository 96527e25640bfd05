// The check and the repair of legacy sparse files.
//
// Such a file has nothing to compare its tables with. The check lists its blocks, which are tables
// and grains, and looks for entries that name no possible place, for blocks that overlap, and for
// gaps. Only the first kind, and a gap at the end, can be repaired.
#include <algorithm>
#include <unordered_set>

#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/log/log.h"

namespace {

constexpr uint32_t kMaxVersion = 3;
constexpr uint32_t kMaxHeads = 255;
constexpr uint32_t kMaxSectorsPerTrack = 63;
constexpr uint32_t kTableBlock = UINT32_MAX;

// A stretch of the file together with the entry that names it. Its length isn't kept, as it
// follows from the kind of block.
struct Block {
    bool IsTable() const { return entry == kTableBlock; }

    uint32_t sector;
    uint32_t table;
    uint32_t entry;  // or kTableBlock
};

// What one run has found. The summary is for callers, while the repair needs the exact entries and
// the length of the tail.
struct Findings {
    DiskCheckSummary summary;
    std::vector<uint32_t> badTables;
    // Keyed by the entry's number counted over all tables: with 4096 entries in a table, entry 5
    // of table 2 is 8197.
    SparseEntryChanges badEntries;
    uint64_t trailingSectors = 0;
    uint32_t holes = 0;
    uint32_t overlaps = 0;
};

void DumpHeader(const SparseExtent& extent) {
    const LegacySparseHeader& header = *extent.legacy;
    const auto flag = [&](uint32_t bit, const char* name) {
        return (header.flags & bit) != 0 ? name : "";
    };
    Warning("****** Dumping legacy header of \"%s\" ******\n", extent.path.c_str());
    // Prints the constant, not bytes from the file.
    Warning("\tmagicNumber: %#x (%c%c%c%c)\n", LEGACY_SPARSE_MAGIC, 'C', 'O', 'W', 'D');
    Warning("\tversion: %u\n", header.version);
    Warning("\tflags: %#x : %s%s%s%s%s\n", header.flags, flag(LEGACY_ROOT, "ROOT "),
            flag(LEGACY_BIG, "BIG "), flag(LEGACY_VERSIONED, "VERSIONED "),
            flag(LEGACY_CHECKCAPABLE, "CHECKCAPABLE "), flag(LEGACY_INCONSISTENT, "INCONSISTENT"));
    Warning("\tnumSectors: %u\n", header.numSectors);
    Warning("\tgrainSize: %u\n", header.grainSize);
    Warning("\trootOffset: %u\n", header.rootOffset);
    Warning("\tnumRootEntries: %u\n", header.numRootEntries);
    Warning("\tfreeSector (useless): %u\n", header.freeSector);
    // The flag decides which fields are shown: a geometry for a root disk, the link to a parent
    // for others.
    if ((header.flags & LEGACY_ROOT) != 0) {
        Warning("\t  cylinders: %u\n", header.cylinders);
        Warning("\t  heads: %u\n", header.heads);
        Warning("\t  sectors: %u\n", header.sectors);
    } else {
        Warning("\t  parentFileName: %s\n", header.parentFileName.c_str());
        Warning("\t  parentGeneration: %u\n", header.parentGeneration);
    }
    Warning("\tgeneration: %u\n", header.generation);
    Warning("\tname: %s\n", header.name.c_str());
    Warning("\tdescription: %s\n", header.description.c_str());
    Warning("\tsavedGeneration: %u\n", header.savedGeneration);
    Warning("\tdriveType: %s\n", header.driveType.c_str());
    Warning("\tdiskNum: %u\n", header.diskNum);
    Warning("\tnumDisks: %u\n", header.numDisks);
    Warning("\ttotalCylinders: %u\n", header.totalCylinders);
    Warning("\ttotalHeads: %u\n", header.totalHeads);
    Warning("\ttotalSectors: %u\n", header.totalSectors);
    Warning("\ttotalCapacity: %u\n", header.totalCapacity);
    Warning("\tsequenceNumber: %u\n", header.sequenceNumber);
    Warning("\tsingleCOWDiskSize: %u\n", header.singleCOWDiskSize);
    Warning("\tvirtualHWVersion: %u\n", header.virtualHWVersion);
    Warning("\ttoolsVersion: %u\n", header.toolsVersion);
    Warning("****** end of legacy header dump ******\n");
}

// What is unusual and does no harm.
void LogOddities(const SparseExtent& extent) {
    const LegacySparseHeader& header = *extent.legacy;
    if (header.flags > LEGACY_KNOWN_FLAGS) {
        Log("DISKLIB-LEGCHK: Invalid flags %d found during virtual disk header analysis.\n",
            header.flags);
    }
    if (header.heads > kMaxHeads) {
        Log("DISKLIB-LEGCHK: Number of heads too large: %d\n", header.heads);
    }
    if (header.sectors > kMaxSectorsPerTrack) {
        Log("DISKLIB-LEGCHK: Number of sectors too large: %d\n", header.sectors);
    }
    // Only worth a note here, because GeometryOf has its own limits for the offset: behind the
    // header and with the whole directory inside the file.
    if (header.rootOffset != LEGACY_SPARSE_HEADER_SECTORS) {
        Log("DISKLIB-LEGCHK: Non-default offset to the grain directory: %d -ok\n",
            header.rootOffset);
    }
    if (header.freeSector != extent.NextSector()) {
        Log("DISKLIB-LEGCHK: Invalid offset of next sector to allocate: %d (should be %d) -ok\n",
            header.freeSector, static_cast<int>(extent.endSector));
    }
}

// Works the tables out from the capacity and the grain size, and then holds the header's other
// fields against them. It needs the header and the end of the file, but none of the tables. Empty
// when the header can't be used.
std::optional<SparseGeometry> GeometryOf(const SparseExtent& extent) {
    const LegacySparseHeader& header = *extent.legacy;
    if (header.version < 1 || header.version > kMaxVersion) {
        Log("DISKLIB-LEGCHK: Invalid header version %d\n", header.version);
        return std::nullopt;
    }
    const uint32_t perTable = extent.klfsSparse ? KLFS_SPARSE_GTES_PER_GT : LEGACY_GTES_PER_GT;
    auto geometry = SparseFormat_Geometry(header.numSectors, header.grainSize, perTable);
    if (!geometry || header.grainSize > LEGACY_MAX_GRAIN_SECTORS) {
        Log("DISKLIB-LEGCHK: Cannot handle grainSize: %d\n", header.grainSize);
        return std::nullopt;
    }
    // Only such a disk must have a capacity that is the product of its geometry, and exactly the
    // computed number of tables. For the others the number only has an upper limit.
    const bool isExact = (header.flags & LEGACY_ROOT) != 0 && !extent.klfsSparse;
    // For example, 1024 cylinders, 16 heads and 63 sectors demand a capacity of 1,032,192 sectors.
    if (isExact && header.numSectors != header.cylinders * header.heads * header.sectors) {
        Log("DISKLIB-LEGCHK: Capacity/Geometry mismatch %d vs. %d (%d/%d/%d)\n", header.numSectors,
            header.cylinders * header.heads * header.sectors, header.cylinders, header.heads,
            header.sectors);
        return std::nullopt;
    }
    // Whole sectors: 200 entries are 800 bytes and take 2.
    const uint64_t gdSectors =
        DivideRoundingUp(uint64_t{header.numRootEntries} * sizeof(uint32_t), DISKLIB_SECTOR_SIZE);
    if ((isExact && header.numRootEntries != geometry->numGTs) ||
        header.numRootEntries > SPARSE_MAX_GTS ||
        header.rootOffset < LEGACY_SPARSE_HEADER_SECTORS ||
        !RangeLiesWithin(header.rootOffset, gdSectors, extent.NextSector()) ||
        extent.endSector > SPARSE_MAX_SECTORS) {
        Log("DISKLIB-LEGCHK: Invalid number of root entries: %d\n", header.numRootEntries);
        return std::nullopt;
    }
    // The header's own number prevails over the computed one, since it says how long the directory
    // in the file is.
    geometry->numGTs = header.numRootEntries;
    geometry->gdSectors = gdSectors;
    return geometry;
}

// One run of the check, good for one call of Run since its lists are never emptied. It lists the
// blocks, compares them in the order of their places, and sums up into the Findings, which must
// outlive it, as must the extent.
class Checker {
  public:
    Checker(SparseExtent* extent, Findings* findings) : extent_(*extent), findings_(*findings) {}

    DiskLibError Run() {
        DiskLibError error = SparseExtentInitMetadata(&extent_);
        // Metadata that needs repair is a result and not an error of the check. There are no
        // tables to go through then, so the run ends here with a summary that rules a repair out.
        if (error == DISKLIB_NEEDSREPAIR) {
            findings_.summary = {.needsRepair = true, .unrepairable = true, .mayLoseData = true};
            return DISKLIB_SUCCESS;
        }
        if (DiskLib_Failed(error)) {
            Log("Unable to read the grain directory.\n");
            return error;
        }
        LogOddities(extent_);
        geometry_ = extent_.md->geometry;
        // The order matters: neighbours can only be compared once all blocks are listed, and the
        // summary needs the counts of both steps. When a table can't be read, the summary keeps
        // its defaults.
        if (error = ListBlocks(); !DiskLib_Failed(error)) {
            CompareNeighbours();
            Conclude();
        }
        return error;
    }

  private:
    // `kind` is "root" for a table's place and "leaf" for a grain's.
    bool IsPossible(const char* kind, uint32_t sector, uint64_t sectors, uint64_t lowest) {
        if (sector < lowest) {
            LogThrottled(
                &logged_,
                "DISKLIB-LEGCHK:  The %s offset [%u] points to an invalid block of sectors\n", kind,
                sector);
            return false;
        }
        // `sectors` has 64 bits, so the sum doesn't wrap even for an entry near the top of the
        // 32-bit range.
        if (sector + sectors > extent_.NextSector()) {
            LogThrottled(
                &logged_,
                "DISKLIB-LEGCHK:  The %s offset [%u] points to a block of sectors beyond EOF\n",
                kind, sector);
            return false;
        }
        return true;
    }

    void ListGrains(uint32_t table, uint32_t tableSector, const uint8_t* entries) {
        // The map collects the bad entries of all tables, so this table's share is the difference.
        const size_t before = findings_.badEntries.size();
        for (uint32_t i = 0; i < geometry_.numGTEsPerGT; i++) {
            const uint32_t gte = SparseGetGTE(entries, i);
            if (gte == UNALLOCATED_GTE) {
                continue;
            }
            // A grain must lie behind the table that names it. For a table at sector 100 that
            // takes 4 sectors, 104 is the lowest possible place.
            if (IsPossible("leaf", gte, geometry_.grainSectors,
                           uint64_t{tableSector} + geometry_.gtSectors)) {
                blocks_.push_back({gte, table, i});
            } else {
                LogThrottled(&logged_, "DISKLIB-LEGCHK: The GTE [%u] in GT [%u] is invalid (%u)\n",
                             i, table, gte);
                // The value is what the repair will write over the entry. A bad entry doesn't join
                // the blocks, where its impossible place would upset the comparison.
                findings_.badEntries[uint64_t{table} * geometry_.numGTEsPerGT + i] =
                    UNALLOCATED_GTE;
            }
        }
        if (findings_.badEntries.size() != before) {
            Log("DISKLIB-LEGCHK: Found %zu unambiguous errors in GT [%u]\n",
                findings_.badEntries.size() - before, table);
        }
    }

    DiskLibError ListBlocks() {
        const size_t tableBytes = SectorsToBytes(geometry_.gtSectors);
        // One buffer serves all the tables, as ListGrains is done with it before the next one is
        // read.
        const DiskLibSectorBuffer buffer(tableBytes);
        for (uint32_t table = 0; table < geometry_.numGTs; table++) {
            const uint32_t sector = extent_.md->directory[table];
            // Zero stands for a table that doesn't exist, which is no fault.
            if (sector == 0) {
                continue;
            }
            if (!IsPossible("root", sector, geometry_.gtSectors, extent_.md->firstTableSector)) {
                LogThrottled(&logged_, "DISKLIB-LEGCHK: The GDE [%u] is invalid (%u)\n", table,
                             sector);
                // The table isn't read, so grains that only it names are missing from the list and
                // their places can turn up as holes.
                findings_.badTables.push_back(table);
                continue;
            }
            // Listed even when the same sector has come before, because two blocks at one place
            // are how CompareNeighbours notices a table that is named twice. Its grains aren't
            // listed again, or each of them would count as an overlap too.
            blocks_.push_back({sector, table, kTableBlock});
            if (!tableSectors_.insert(sector).second) {
                continue;
            }
            const DiskLibError error = ExtentFile_Read(extent_.object.Get(), buffer.Data(),
                                                       tableBytes, SectorsToBytes(sector));
            if (DiskLib_Failed(error)) {
                Log("Unable to read a GT.\n");
                return error;
            }
            ListGrains(table, sector, buffer.Data());
        }
        if (!findings_.badEntries.empty()) {
            Log("DISKLIB-LEGCHK: Found unambiguous errors in %zu leafBlocks\n",
                findings_.badEntries.size());
        }
        if (!findings_.badTables.empty()) {
            Log("DISKLIB-LEGCHK: Found %zu unambiguous errors in grain directory\n",
                findings_.badTables.size());
        }
        return DISKLIB_SUCCESS;
    }

    // `a` comes before `b` in the sorted list, so its sector is lower or the same.
    void LogOverlap(const Block& a, const Block& b) {
        if (a.IsTable() && b.IsTable()) {
            LogThrottled(
                &logged_,
                "DISKLIB-LEGCHK: The GDEs [%u] and [%u] overlap with the same GT (%u and %u)\n",
                a.table, b.table, a.sector, b.sector);
        } else if (a.IsTable()) {
            LogThrottled(
                &logged_,
                "DISKLIB-LEGCHK: The GDE [%u] and the GTE [%u] of block [%u] overlap (%u and %u)\n",
                a.table, b.entry, b.table, a.sector, b.sector);
        } else if (b.IsTable()) {
            LogThrottled(
                &logged_,
                "DISKLIB-LEGCHK: The GTE [%u] of block [%u] and the GDE [%u] overlap (%u and %u)\n",
                a.entry, a.table, b.table, a.sector, b.sector);
        } else {
            LogThrottled(&logged_,
                         "DISKLIB-LEGCHK: The GTE [%u] of block [%u] and GTE [%u] of block [%u] "
                         "overlap (%u and %u)\n",
                         a.entry, a.table, b.entry, b.table, a.sector, b.sector);
        }
    }

    void LogHole(const Block& block, uint64_t sectors) {
        if (block.IsTable()) {
            LogThrottled(&logged_, "DISKLIB-LEGCHK: There is a hole of %lu sectors after GT [%u]\n",
                         sectors, block.table);
        } else {
            LogThrottled(&logged_,
                         "DISKLIB-LEGCHK: There is a hole of %lu sectors after grain [%u][%u]\n",
                         sectors, block.table, block.entry);
        }
    }

    // Sorted by place, each block is held against the end of the one before. After a grain at 128
    // with 128 sectors, a block at 200 overlaps, one at 256 fits, and one at 300 leaves a hole of
    // 44 sectors. Space before the first block isn't looked at.
    void CompareNeighbours() {
        std::ranges::sort(blocks_, {}, &Block::sector);
        const Block* previous = nullptr;
        uint64_t end = 0;
        for (const Block& block : blocks_) {
            if (previous != nullptr && block.sector < end) {
                LogOverlap(*previous, block);
                findings_.overlaps++;
            } else if (previous != nullptr && block.sector > end) {
                LogHole(*previous, block.sector - end);
                findings_.holes++;
            }
            previous = &block;
            end = block.sector + (block.IsTable() ? geometry_.gtSectors : geometry_.grainSectors);
        }
        // The tail is kept apart from the holes, since cutting the file shorter removes it. It is
        // recorded only behind a grain, not when the last block is a table or when there are no
        // blocks.
        if (previous != nullptr && !previous->IsTable() && end < extent_.NextSector()) {
            findings_.trailingSectors = extent_.NextSector() - end;
            Log("DISKLIB-LEGCHK: Repairable hole of %lu sectors after the last block.\n",
                findings_.trailingSectors);
        }
        if (findings_.holes != 0) {
            Log("DISKLIB-LEGCHK: Found %d hole%s\n", findings_.holes,
                findings_.holes > 1 ? "s" : "");
        }
    }

    void Conclude() {
        // Has to come before the sums: with the count at zero, tolerated holes neither ask for a
        // repair nor keep LegacySparseChecker_Repair from doing one.
        if (findings_.holes != 0 && diskLibMiscOptions.legacyCheckerTolerateHoles) {
            Log("DISKLIB-LEGCHK:  Ignoring holes in extent. --Ok\n");
            findings_.holes = 0;
        }
        // A bad table counts as one error however many grains it had, and a tail of any length as
        // one.
        const uint64_t errors = findings_.badTables.size() + findings_.badEntries.size() +
                                (findings_.trailingSectors != 0 ? 1 : 0);
        DiskCheckSummary& summary = findings_.summary;
        summary.needsRepair = errors != 0 || findings_.overlaps != 0 || findings_.holes != 0;
        // An estimate, with one grain for each error. Two bad entries and a tail of 50 sectors
        // make 3 errors, and with grains of 128 sectors 434 lost sectors.
        summary.lostSectors = errors * geometry_.grainSectors + findings_.trailingSectors;
        // The hole may be the very block that a bad entry ought to name, and clearing the entry
        // would give that block up.
        if (errors != 0 && findings_.holes != 0) {
            Log("DISKLIB-LEGCHK: Unrepairable disk due to unambiguous errors with holes\n");
            summary.unrepairable = true;
        }
        // Nothing in the file tells which of two entries has the right to a block they share.
        if (findings_.overlaps != 0) {
            Log("DISKLIB-LEGCHK: Unrepairable disk due to ambiguous errors\n");
            summary.unrepairable = true;
        }
    }

    SparseExtent& extent_;
    Findings& findings_;
    // Set by Run once the metadata is loaded; the other methods rely on it.
    SparseGeometry geometry_;
    std::vector<Block> blocks_;
    std::unordered_set<uint32_t> tableSectors_;  // a table that is named twice is read once
    uint32_t logged_ = 0;                        // a ruined file has millions of faults
};

// Takes the impossible entries out of the tables first and then out of the directory. The caller
// must have made sure that the findings can be repaired.
DiskLibError ClearEntries(SparseExtent* extent, const Findings& findings) {
    SparseGrainMD& md = *extent->md;
    // Splits the key into table and entry again: 8197 with 4096 entries in a table is entry 5 of
    // table 2.
    for (const auto& change : findings.badEntries) {
        const uint32_t perTable = md.geometry.numGTEsPerGT;
        Log("DISKLIB-LEGCHK: Clearing GTE [%lu] in GT [%lu]\n", change.first % perTable,
            change.first / perTable);
    }
    // Nothing that was cached before the patch may be used after it.
    md.cache.Clear();
    // This is also the way out on success when no table is bad; the directory isn't touched then.
    if (const DiskLibError error = SparseExtentPatchTables(extent, SPARSE_GT, findings.badEntries);
        DiskLib_Failed(error) || findings.badTables.empty()) {
        return error;
    }
    for (const uint32_t table : findings.badTables) {
        Log("DISKLIB-LEGCHK: Clearing GDE [%u]\n", table);
        // Zero makes ListBlocks pass over the table from now on, so all its grains are given up.
        md.directory[table] = 0;
    }
    Log("DISKLIB-LEGCHK: Repaired %zu unambiguous errors in the grain directory.\n",
        findings.badTables.size());
    // So far the change is only in memory, and the flush has to find it marked.
    md.directoryDirty = true;
    return SparseExtentFlushDirtyGTs(extent);
}

}  // namespace

std::optional<SparseGeometry> LegacySparseChecker_CheckHeader(const SparseExtent& extent) {
    const std::optional<SparseGeometry> geometry = GeometryOf(extent);
    if (!geometry) {
        Log("DISKLIB-LEGCHK: Corrupt legacy header\n");
        DumpHeader(extent);
    }
    return geometry;
}

// The summary is handed over after an error too, but then it has only its defaults.
DiskLibError LegacySparseChecker_Check(SparseExtent* extent, DiskCheckSummary* found) {
    Findings findings;
    const DiskLibError error = Checker(extent, &findings).Run();
    *found = findings.summary;
    return error;
}

// Runs the whole check again, because the summary doesn't name the entries to clear. `found` only
// serves to tell whether the caller already knew that the repair loses data.
DiskLibError LegacySparseChecker_Repair(SparseExtent* extent, const DiskCheckSummary& found) {
    Findings findings;
    DiskLibError error = Checker(extent, &findings).Run();
    const DiskCheckSummary& summary = findings.summary;
    if (DiskLib_Failed(error) || !summary.needsRepair) {
        return error;
    }
    // Holes that the options tolerate are no longer counted here.
    if (findings.holes != 0) {
        Log("DISKLIB-LEGCHK: Unable to fix internal holes.  Please run defragment.\n");
    }
    // Nothing has been written up to this point. A loss that the earlier check didn't announce
    // stops the repair, so that the caller can decide anew.
    if (summary.unrepairable || findings.holes != 0 ||
        (summary.RepairLosesData() && !found.RepairLosesData())) {
        return DISKLIB_NEEDSREPAIR;
    }
    if (error = ClearEntries(extent, findings); DiskLib_Failed(error)) {
        return error;
    }
    // Without a tail this is the present end. With the next sector at 1000 and a tail of 44, the
    // file is cut at 956.
    const uint64_t end = extent->NextSector() - findings.trailingSectors;
    if (error = ExtentFile_Truncate(extent->object.Get(), SectorsToBytes(end));
        DiskLib_Failed(error)) {
        return error;
    }
    // The extent takes over the new end only after the file has really been cut.
    extent->endSector = end;
    if (extent->klfsSparse) {
        extent->legacy->freeSector = end;
    }
    // The header is written after the tables and the new length, and the sync at the end covers
    // all of these writes.
    error = SparseExtentWriteHeader(extent);
    return DiskLib_Failed(error) ? error : SparseExtentSyncFile(extent);
}
