// The record of an open sparse extent, and what the files of the format share.
//
//     sparseExtent.cc          open, close, the header, information, the table of operations
//     sparseCreate.cc          new files
//     sparseTables.cc          the directory, the tables and their write-back, the end of the file
//     sparseIO.cc              requests
//     sparseShrink.cc          queries over all grains, compaction, rewriting
//     sparseChecker.cc         check and repair, and legacySparseChecker.cc for legacy files
//
// What keeps a file sound through a crash:
// - The unclean mark is on stable storage before anything is appended or any table changes, and is
//   cleared only after all that is on stable storage too. An open that finds it checks everything.
// - A grain is written before its entry, and the redundant entry before the main one. So the two
//   copies differ at most in that one of them doesn't know a grain yet.
// - A grain is never moved while both copies name it.
// - A grain that takes the place of data, its own surroundings or the parent's, is on stable
//   storage before its entry. So is one that takes the place of zeros that hide the parent's data.
// - After a sync that has failed, the tables that it was to save are written again.
// - The file has nothing but zeros where the next grain or table goes.
// Other grains are not synced before their entries. When the host loses power, the sectors of a
// write that allocated them since the last sync may read as zeros, which they held before, too; or
// on an encrypted disk as what zeros decrypt to.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <optional>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/common/grainTableCache.h"
#include "lib/disklib/common/syncLedger.h"
#include "lib/disklib/sparse/grainRecord.h"
#include "lib/disklib/sparse/sparseFormat.h"
#include "lib/misc/containers/bitVector.h"
#include "lib/misc/encoding/littleEndian.h"

// The two places of a table, in the order in which they are written.
enum SparseCopy : size_t { SPARSE_RGT = 0, SPARSE_GT = 1 };

enum class SparsePreallocMode { Preempt, OnDemand, Off };

// Whole grains, in extent sectors, from the moment that a write has claimed them until their
// entries are in the file. Other writes to them wait.
struct SparseGrainAlloc {
    uint64_t sector;
    uint64_t count;
};

// Exists once the header has passed its rules.
struct SparseGrainMD {
    SparseGrainMD(FileExtent* extent, const SparseGeometry& sizes)
        : geometry(sizes), cache(extent, &waiters, SectorsToBytes(sizes.gtSectors)) {}

    const SparseGeometry geometry;
    uint64_t gdOffset = 0;
    uint64_t firstTableSector = 0;  // nothing before these may be taken for a table, or for a grain
    uint64_t firstGrainSector = 0;
    std::vector<uint32_t> directory;  // padded to whole sectors
    bool directoryDirty = false;      // after a failed write

    ExtentWaiters waiters;
    GTCache cache;
    // By SparseCopy: the DiskLibWritePolicy, and the tables that the file doesn't have as they are.
    uint32_t policy[GTCache::kMaxCopies] = {};
    std::map<uint32_t, GTCache::Pin> dirty[GTCache::kMaxCopies];
    // The dirty ones name grains that must get there first: the number of failed syncs before these
    // were written. After one more failure they may be lost, and the tables are never written.
    std::optional<uint64_t> syncBeforeTables;
    std::list<SparseGrainAlloc> allocations;
    // Space whose write failed while later space was in use: its length by its first sector.
    std::map<uint64_t, uint64_t> holes;
};

struct SparseExtent : FileExtent {
    using FileExtent::FileExtent;

    bool HasFlag(SparseFlags flag) const { return header && (header->flags & flag) != 0; }
    bool IsCompressed() const { return HasFlag(FLAG_COMPRESSED) && header->compressAlgorithm != 0; }
    bool IsRedundant() const { return HasFlag(FLAG_REDUNDANT_GT) && !HasFlag(FLAG_MARKERS); }
    // Whether the file is nothing but whole grains behind its metadata, so that they can be moved.
    bool HasGrainGrid() const { return header && !IsCompressed() && !HasFlag(FLAG_MARKERS); }
    uint64_t Capacity() const {
        return header ? header->capacity : SparseFormat_LegacyCapacity(*legacy, startSector);
    }
    // Where the next grain or table goes.
    uint64_t NextSector() const { return klfsSparse ? legacy->freeSector : endSector; }
    GrainRecordFormat RecordFormat() const {
        return {header->grainSize, HasFlag(FLAG_MARKERS), dataKey.get()};
    }

    std::optional<SparseExtentHeader> header;  // exactly one of these two
    std::optional<LegacySparseHeader> legacy;
    bool headerDirty = false;
    bool klfsSparse = false;
    std::shared_ptr<CryptoDataKey> dataKey;

    // The file's length, with what is being appended and without the end-of-stream marker.
    uint64_t endSector = 0;
    bool appended = false;       // since the open
    bool needsCheck = false;     // something failed, so that the unclean mark stays at the close
    SyncLedger syncs;            // its blocks are tables
    uint32_t syncModeDepth = 0;  // of DISK_IO_MODE_SYNC, which must outlast a change of object
    std::unique_ptr<SparseGrainMD> md;

    // While a shrink copies the extent: the grains that requests have begun to write.
    std::unique_ptr<BitVector> written;

    SparsePreallocMode preallocMode = SparsePreallocMode::Off;
    uint64_t preallocatedEnd = 0;
    bool preallocating = false;
};

inline SparseExtent& AsSparse(DiskExtent* extent) { return *static_cast<SparseExtent*>(extent); }

inline uint32_t SparseGetGTE(const uint8_t* table, size_t index) {
    return LoadLittleEndian<uint32_t>(table + index * sizeof(uint32_t));
}
inline void SparseSetGTE(uint8_t* table, size_t index, uint32_t value) {
    StoreLittleEndian(table + index * sizeof(uint32_t), value);
}

// Unless they say otherwise, the calls below block and need the chain's lock or an extent without
// requests.

// ---- sparseExtent.cc ----------------------------------------------------------------------------

// Reads and checks the open object, as an open does.
ExtentOpenResult SparseExtentLoad(FileExtent* extent);
[[nodiscard]] DiskLibError SparseExtentWriteHeader(SparseExtent* extent);
// Nothing may be changed when this fails.
[[nodiscard]] DiskLibError SparseExtentMarkUnclean(SparseExtent* extent);
// Syncs first. The caller vouches that the file is sound.
[[nodiscard]] DiskLibError SparseExtentMarkClean(SparseExtent* extent);
[[nodiscard]] DiskLibError SparseExtentSyncFile(SparseExtent* extent);
[[nodiscard]] DiskLibError SparseExtentWriteEOS(SparseExtent* extent);

// ---- sparseCreate.cc ----------------------------------------------------------------------------

DiskLibError SparseExtentCheckCreateParam(const DiskLibExtentCreateParam& entry);
bool SparseExtentSpaceNeededForCreate(const DiskLibExtentCreateParam& entry,
                                      DiskLibSpaceNeededList* tally);
DiskLibError SparseExtentCreate(DiskLibExtentCreateParam* entry,
                                const std::shared_ptr<CryptoDataKey>& dataKey, uint64_t startSector,
                                DiskLibProgress* progress);
// Writes a directory at `sector` that names the tables right behind it.
[[nodiscard]] DiskLibError SparseExtentWriteDirectory(ObjLibHandle object,
                                                      const SparseGeometry& geometry,
                                                      uint64_t sector);

// ---- sparseTables.cc ----------------------------------------------------------------------------

// Makes extent->md unless it is there. NEEDSREPAIR for a header that breaks the rules.
[[nodiscard]] DiskLibError SparseExtentInitMetadata(SparseExtent* extent);
uint64_t SparseExtentTableSector(const SparseExtent& extent, uint32_t table, SparseCopy copy);
// Whether an entry may be followed: damage must never lead a write into the metadata.
bool SparseExtentIsGrainSector(const SparseExtent& extent, uint64_t sector, uint64_t sectors);

// The table is loaded when the step succeeds.
ExtentStep SparseExtentLoadTable(SparseExtent* extent, GTCache::Table* table);
// Appends an empty table for an entry of the directory that is 0.
[[nodiscard]] DiskLibError SparseExtentCreateTable(SparseExtent* extent, uint32_t table);
// Sees to it that the grains written so far are on stable storage before any table that changes
// from now on. `numFailures` is that of the ledger before they were written.
ExtentStep SparseExtentOrderGrainsFirst(SparseExtent* extent, uint64_t numFailures);
// Writes a changed table, or leaves it dirty, as the policies say. It is dirty after a failure.
ExtentStep SparseExtentWriteGT(SparseExtent* extent, GTCache::Pin table);
[[nodiscard]] DiskLibError SparseExtentFlushDirtyGTs(SparseExtent* extent);

// Shows each table that covers a part of the range, as it is in memory or else in the file. Tables
// that the file lacks are left out.
using SparseTableVisitor = std::function<void(uint32_t table, const uint8_t* entries)>;
[[nodiscard]] DiskLibError SparseExtentWalkTables(SparseExtent* extent, uint64_t sector,
                                                  uint64_t count, const SparseTableVisitor& visit);
// Changes entries, by the number of their grain, in one copy in the file and not in the cache.
using SparseEntryChanges = std::map<uint64_t, uint32_t>;
[[nodiscard]] DiskLibError SparseExtentPatchTables(SparseExtent* extent, SparseCopy copy,
                                                   const SparseEntryChanges& changes);
// Makes the redundant tables equal to the main ones, or empty.
enum class SparseRedundancy { Mirror, Empty };
[[nodiscard]] DiskLibError SparseExtentRewriteRGTs(SparseExtent* extent, SparseRedundancy contents);

// Claims space at the end of the file, and gives it back when nothing could be written there.
[[nodiscard]] DiskLibError SparseExtentGrowDisk(SparseExtent* extent, uint64_t sectors,
                                                uint64_t* sector);
void SparseExtentUndoGrowth(SparseExtent* extent, uint64_t sector, uint64_t sectors);
// Gives back what holes the file ends in, unless the host refuses once more.
void SparseExtentTrimHoles(SparseExtent* extent);
// Gives back what was reserved behind the file's end, also by a process that was killed. A file
// whose unclean mark is cleared has none.
void SparseExtentReleaseRoom(SparseExtent* extent);
SparsePreallocMode SparseExtentChoosePreallocMode(const std::string& path);

// ---- sparseIO.cc --------------------------------------------------------------------------------

void SparseExtentLoadGT(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                        DiskLibIOCounter* counter);
void SparseExtentRWv(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                     DiskLibIOCounter* counter);

// ---- sparseShrink.cc ----------------------------------------------------------------------------

DiskLibError SparseExtentGetFragmentation(DiskExtent* extent, uint32_t* fragmented,
                                          uint32_t* allocated);
std::optional<uint64_t> SparseExtentGetAllocatedSectors(DiskExtent* extent);
DiskLibError SparseExtentGetAllocatedSectorChunks(DiskExtent* extent, uint64_t chunkSectors,
                                                  uint64_t start, uint64_t count,
                                                  uint64_t bitmapSector, BitVector* bitmap);
DiskLibError SparseExtentBeginShrink(DiskExtent* extent, DiskLibProgress* progress, bool hasParent,
                                     uint32_t mode, const std::string& temporaryDir,
                                     std::unique_ptr<DiskExtentShrink>* shrink);
DiskLibError SparseExtentDefragment(DiskExtent* extent, DiskLibProgress* progress,
                                    const std::string& temporaryDir);
DiskLibError SparseExtentInvalidateGrains(DiskExtent* extent, uint64_t chunkSectors,
                                          DiskLibProgress* progress, const BitVector* unusedChunks);
// Moves grains from the end of the file into the space that no entry names, and cuts the file.
[[nodiscard]] DiskLibError SparseExtentRemoveOrphans(SparseExtent* extent);

// ---- sparseChecker.cc, legacySparseChecker.cc ---------------------------------------------------

// The rules without which no number of the header may be used. Logs what is broken, and returns the
// geometry of a header that meets them.
std::optional<SparseGeometry> SparseChecker_CheckHeader(const SparseExtent& extent);
std::optional<SparseGeometry> LegacySparseChecker_CheckHeader(const SparseExtent& extent);

// `found` starts out empty. A repair looks again, since the file may have changed after the check,
// and refuses to lose data where the check hadn't said so.
[[nodiscard]] DiskLibError SparseChecker_Check(SparseExtent* extent, DiskCheckDepth depth,
                                               DiskCheckSummary* found);
[[nodiscard]] DiskLibError SparseChecker_Repair(SparseExtent* extent,
                                                const DiskCheckSummary& found);
[[nodiscard]] DiskLibError LegacySparseChecker_Check(SparseExtent* extent, DiskCheckSummary* found);
[[nodiscard]] DiskLibError LegacySparseChecker_Repair(SparseExtent* extent,
                                                      const DiskCheckSummary& found);
