// A sparse extent from its open to its close: the header, the modes, and what it tells about
// itself.
#include "lib/disklib/sparse/sparseExtent.h"

#include <algorithm>
#include <bit>

#include "lib/disklib/common/extentFormats.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

// Takes a sparse extent of either generation from open to close: header is set for the newer kind,
// legacy for the older, and the code branches on which it is. ExtentFile_Open is given
// SparseExtentLoad, which reads the header, finds the end of the data and, unless only information
// is wanted, has PrepareForIO set up the tables, check the file and settle redundancy. The
// uncleanShutdown mark reaches the disk before redundant tables are rewritten and is cleared at
// close, after a sync. A failed sync raises needsCheck, which keeps the mark, so the next open
// checks in full.
constexpr char kLogPrefix[] = "DISKLIB-SPARSE:";
// The footer is the last sector but one, with the end-of-stream marker behind it: in a file of 10
// sectors it is sector 8.
constexpr uint64_t kFooterFromEndBytes = 2 * DISKLIB_SECTOR_SIZE;
constexpr uint64_t kLegacyDescriptorSector = 5;

// Carries what SparseExtentCheck found to SparseExtentRepair, which recognizes the record by this
// type.
struct SparseProblems : DiskExtentProblems {
    DiskCheckSummary found;
};

DiskLibError CheckFile(SparseExtent* extent, DiskCheckDepth depth, DiskCheckSummary* found) {
    return extent->header ? SparseChecker_Check(extent, depth, found)
                          : LegacySparseChecker_Check(extent, found);
}

// ---- Opening ------------------------------------------------------------------------------------

// What decides whether this program understands the file at all.
ExtentOpenResult CheckFeatures(SparseExtent* extent) {
    SparseExtentHeader& header = *extent->header;
    if (header.version > SPARSE_MAX_VERSION) {
        return {DISKLIB_UNSUPPORTEDDISKVERSION, "Unsupported file header version."};
    }
    // In a header older than SPARSE_MAX_VERSION these flags have no meaning yet, so they are
    // cleared in memory, and headerDirty takes the change to the file later. At exactly that
    // version they are kept, and an unknown one fails the open just below.
    if (header.version < SPARSE_MAX_VERSION && (header.flags & SPARSE_INCOMPATIBLE_FLAGS) != 0) {
        Log("DISKLIB-SPARSE: Dropping incompatible flags from disk whose version pre-dates "
            "incompatible flags.\n");
        header.flags &= ~SPARSE_INCOMPATIBLE_FLAGS;
        extent->headerDirty = true;
    }
    if ((header.flags & SPARSE_INCOMPATIBLE_FLAGS & ~SPARSE_KNOWN_FLAGS) != 0) {
        return {DISKLIB_UNSUPPORTEDFEATURE, "Unsupported incompatible flags."};
    }
    if (extent->IsCompressed() && header.compressAlgorithm != COMPRESSION_DEFLATE) {
        Log("DISKLIB-SPARSE: \"%s\" : unknown compression algorithm %d.\n", extent->path.c_str(),
            header.compressAlgorithm);
        return {DISKLIB_CMPUNSUP, "Unknown compression algorithm."};
    }
    return {};
}

ExtentOpenResult ReadHeader(SparseExtent* extent, uint64_t fileBytes) {
    const ObjLibHandle object = extent->object.Get();
    SparseExtentHeader header;
    DiskLibError error = SparseFormat_ReadHeader(object, 0, &header);
    // DISKLIB_INVAL is taken to mean that this isn't the newer format, and the legacy reader gets
    // its turn. Other errors end the open.
    if (error == DISKLIB_INVAL) {
        error = SparseFormat_ReadLegacyHeader(object, &extent->legacy);
        return {extent->legacy ? error : DiskLib_FirstError(error, DISKLIB_INVALIDDISK),
                "Failed to load header."};
    }
    if (DiskLib_Failed(error)) {
        return {error, "Failed to load header."};
    }
    extent->header = header;
    // The hint from the extent line gives way to the header that was found, so klfsSparse stays
    // set only for a legacy file. SparseExtentLoad relies on that when it dereferences legacy.
    extent->klfsSparse = false;
    const ExtentOpenResult result = CheckFeatures(extent);
    if (result.Failed() || !extent->HasFlag(FLAG_MARKERS) || header.gdOffset != GD_AT_END) {
        return result;
    }
    // The size test comes first, as the subtraction would wrap around in a file shorter than the
    // footer's distance from the end. A footer that itself says GD_AT_END leads nowhere and is
    // refused.
    if (fileBytes < SPARSE_HEADER_BYTES + kFooterFromEndBytes ||
        DiskLib_Failed(SparseFormat_ReadHeader(object, fileBytes - kFooterFromEndBytes, &header)) ||
        header.gdOffset == GD_AT_END) {
        return {DISKLIB_INVALIDDISK, "Unable to read footer."};
    }
    extent->header = header;
    // The next header write puts the footer's contents at the start of the file, and the directory
    // can then be found without the footer.
    extent->headerDirty = true;
    return CheckFeatures(extent);
}

// The header of a legacy file records what its last check found.
void RecordLegacyVerdict(SparseExtent* extent, bool consistent) {
    LegacySparseHeader& header = *extent->legacy;
    const uint32_t flags =
        consistent ? header.flags & ~LEGACY_INCONSISTENT : header.flags | LEGACY_INCONSISTENT;
    // savedGeneration equals generation in a consistent file and differs in one that needs repair:
    // with generation 7 it becomes 7 or 8. A header that already says so isn't written again.
    const uint32_t saved = consistent ? header.generation : header.generation + 1;
    if (flags == header.flags && saved == header.savedGeneration) {
        return;
    }
    header.flags = flags;
    header.savedGeneration = saved;
    if (DiskLib_Failed(SparseExtentWriteHeader(extent))) {
        Log("DISKLIB-SPARSE: Failed to write header to update consistency info\n");
    }
}

// A file that was cut between two grains, as by a copy that stopped, passes the quick check. New
// grains would go where its entries still point, and two parts of the disk would share them.
DiskLibError CheckForLostEnd(SparseExtent* extent, DiskCheckSummary* found) {
    uint32_t highest = 0;
    const DiskLibError error = SparseExtentWalkTables(
        extent, 0, extent->Capacity(), [&](uint32_t, const uint8_t* entries) {
            for (uint32_t i = 0; i < extent->md->geometry.numGTEsPerGT; i++) {
                highest = std::max(highest, SparseGetGTE(entries, i));
            }
        });
    // Entries up to MAGIC_GTE don't count as grain positions, so a disk without data passes. With
    // the end at sector 1000, an entry of 1000 or more asks for repair.
    if (highest > MAGIC_GTE && highest >= extent->endSector) {
        Log("DISKLIB-SPARSE: \"%s\" : GTE %u lies beyond the end of the file (%lu).\n",
            extent->path.c_str(), highest, extent->endSector);
        found->needsRepair = true;
    }
    return error;
}

ExtentOpenResult CheckAtOpen(SparseExtent* extent) {
    const bool full = diskLibMiscOptions.sparseOpenForceCheck ||
                      (extent->header && extent->header->uncleanShutdown != 0);
    // A cleanly closed file of the newer kind that is only read skips the check, unless the option
    // forces it. A legacy file is checked even then, as this test has no unclean mark to go by.
    if (!full && extent->header && extent->IsReadOnly()) {
        return {};
    }
    DiskCheckSummary found;
    DiskLibError error =
        CheckFile(extent, full ? DiskCheckDepth::Full : DiskCheckDepth::Quick, &found);
    if (!DiskLib_Failed(error) && !full && !found.needsRepair && extent->header &&
        !diskLibMiscOptions.disableSparseChecker) {
        error = CheckForLostEnd(extent, &found);
    }
    if (DiskLib_Failed(error)) {
        return {error, full ? "Failed trying to check disk for errors (regular check)."
                            : "Failed trying to check disk for errors (quick check)."};
    }
    // A file that nothing can repair is left exactly as it is.
    if (extent->legacy && !extent->IsReadOnly() && !found.unrepairable) {
        RecordLegacyVerdict(extent, !found.needsRepair);
    }
    return {found.needsRepair ? DISKLIB_NEEDSREPAIR : DISKLIB_SUCCESS, "Disk needs repair."};
}

// While the tables are rewritten the flag is set: a check then takes an empty redundant entry for
// one that wasn't written yet, whereas without the flag it would take a filled one for damage.
DiskLibError ToggleRedundancy(SparseExtent* extent, bool on) {
    uint32_t& flags = extent->header->flags;
    flags |= FLAG_REDUNDANT_GT;
    // SparseExtentMarkUnclean returns early when the mark is already set. Resetting it here makes
    // sure that the header, with the flag just added, is written and synced before any table
    // changes.
    extent->header->uncleanShutdown = 0;
    DiskLibError error = SparseExtentMarkUnclean(extent);
    if (!DiskLib_Failed(error)) {
        error = SparseExtentRewriteRGTs(extent,
                                        on ? SparseRedundancy::Mirror : SparseRedundancy::Empty);
    }
    if (DiskLib_Failed(error) || on) {
        return error;
    }
    // The emptied tables must be on disk before the flag leaves the header. In the other order a
    // crash could leave filled entries without the flag, which a check takes for damage.
    if (error = SparseExtentSyncFile(extent); DiskLib_Failed(error)) {
        return error;
    }
    flags &= ~FLAG_REDUNDANT_GT;
    if (error = SparseExtentWriteHeader(extent); DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : ToggleRedundant failed to write header\n",
            extent->path.c_str());
    }
    return error;
}

ExtentOpenResult PrepareForIO(SparseExtent* extent, uint64_t fileBytes) {
    DiskLibError error = SparseExtentInitMetadata(extent);
    if (DiskLib_Failed(error)) {
        return {error, error == DISKLIB_NEEDSREPAIR ? "Disk needs repair."
                                                    : "Failed to initialize GD cache."};
    }
    const SparseGeometry& geometry = extent->md->geometry;
    // The tables must reach the end of the disk. Two tables of 65536 sectors each cover 131072, so
    // a numSectors of 131073 is refused.
    if (extent->numSectors > geometry.numGTs * geometry.SectorsPerGT()) {
        return {DISKLIB_INVALIDDISK, "Failed to check header."};
    }
    // A file that is only read has all the size that it will ever need.
    const uint64_t fullBytes = SectorsToBytes(extent->Capacity() + extent->md->firstGrainSector);
    if (diskLibMiscOptions.sparseMaxFileSizeCheck && !extent->IsReadOnly() &&
        fullBytes > fileBytes && ObjLib_Failed(ObjLib_SupportsSize(extent->path, fullBytes))) {
        return {DiskLib_MakeErrorFromFileIO(FIO_FILE_TOO_BIG),
                "Underlying file system does not support files that large."};
    }
    // Readers stop here, since what follows prepares for writing or rewrites tables.
    if (const ExtentOpenResult result = CheckAtOpen(extent);
        result.Failed() || extent->IsReadOnly()) {
        return result;
    }
    extent->preallocMode = SparseExtentChoosePreallocMode(extent->path);
    const bool wanted = diskLibMiscOptions.redundantGrainMetadata;
    // Legacy files and streams with markers are left as they are. For the others the option
    // decides, so a file changes over when it is opened for writing under another setting.
    if (extent->header && !extent->HasFlag(FLAG_MARKERS) && extent->IsRedundant() != wanted) {
        if (error = ToggleRedundancy(extent, wanted); DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSE: \"%s\" : Grain MD init failed : %s\n", extent->path.c_str(),
                DiskLib_Err2String(error));
        }
    }
    return {error, "Failed to init meta data cache."};
}

DiskLibError SparseExtentOpen(const DiskExtentOpenParams& params, std::string_view line,
                              const std::string& descriptorDir,
                              std::unique_ptr<DiskExtent>* extent) {
    auto sparse = std::make_unique<SparseExtent>(&sparseExtentInterface, params);
    sparse->dataKey = params.dataKey;
    sparse->klfsSparse = line.ends_with("\"klfsSparse");
    return ExtentFile_Open(kLogPrefix, std::move(sparse), line, descriptorDir, SparseExtentLoad,
                           extent);
}

// ---- Closing ------------------------------------------------------------------------------------

DiskLibError FinishWriting(SparseExtent* extent) {
    // The header goes last: holes are trimmed, tables flushed and the end of the file put right
    // before it, and an error on the way returns without touching it. The test for null covers an
    // open for information only, which ends before PrepareForIO.
    if (extent->md != nullptr) {
        SparseExtentTrimHoles(extent);
    }
    DiskLibError error = SparseExtentFlushDirtyGTs(extent);
    // The end only needs work when something was appended. A stream with markers gets its marker
    // anew, as new records went over the old one; other compressed files are cut to the end of
    // their data.
    if (!DiskLib_Failed(error) && extent->appended && extent->HasFlag(FLAG_MARKERS)) {
        error = SparseExtentWriteEOS(extent);
    } else if (!DiskLib_Failed(error) && extent->appended && extent->IsCompressed()) {
        // The last record may have become shorter.
        error = ExtentFile_Truncate(extent->object.Get(), SectorsToBytes(extent->endSector));
    }
    if (DiskLib_Failed(error)) {
        return error;
    }
    // Decides whether the unclean mark may go. A failed sync, or holes left in a file with a grain
    // grid, keep it, and the next open then runs the full check.
    const bool isSound = !extent->IsForInfoOnly() && !extent->needsCheck && extent->md != nullptr &&
                         (extent->md->holes.empty() || !extent->HasGrainGrid());
    if (isSound && extent->header && extent->header->uncleanShutdown != 0) {
        error = SparseExtentMarkClean(extent);
    } else if (extent->headerDirty && !extent->IsForInfoOnly()) {
        SparseExtentReleaseRoom(extent);
        error = SparseExtentWriteHeader(extent);
    }
    if (!DiskLib_Failed(error) && extent->needsCheck) {
        error = SparseExtentSyncFile(extent);  // what a failed sync has left in doubt
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: Failed to write out header: %s (%d).\n", DiskLib_Err2String(error),
            error);
    }
    return error;
}

DiskLibError SparseExtentClose(DiskExtent* base) {
    SparseExtent* const extent = &AsSparse(base);
    while (ExtentFile_Poll(extent)) {
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if (extent->object) {
        const DiskChainLockScope scope(extent->lock);
        if (!extent->IsReadOnly()) {
            error = FinishWriting(extent);
        }
        // What this finds only goes to the log: the next open finds it again.
        const bool forced = diskLibMiscOptions.sparseOpenForceCheck;
        if (!DiskLib_Failed(error) && !extent->IsForInfoOnly() &&
            (forced || !extent->IsReadOnly())) {
            DiskCheckSummary found;
            error =
                CheckFile(extent, forced ? DiskCheckDepth::Full : DiskCheckDepth::Quick, &found);
            if (DiskLib_Failed(error)) {
                Log("DISKLIB-SPARSE: Failed trying to check disk for errors on close.\n");
            }
        }
    }
    // Fetched before ExtentFile_Close is called on the extent. The close runs whatever failed
    // before, because it is evaluated as an argument, and the first error of the three is
    // returned.
    const DiskLibError news = extent->syncs.TakeNews();
    return DiskLib_FirstError(
        error, DiskLib_FirstError(news, ExtentFile_Close(extent, kLogPrefix, __func__)));
}

// ---- Modes --------------------------------------------------------------------------------------

DiskLibError Flush(SparseExtent* extent) {
    const DiskChainLockScope scope(extent->lock);
    return SparseExtentFlushDirtyGTs(extent);
}

bool SparseExtentPoll(DiskExtent* base) {
    SparseExtent* const extent = &AsSparse(base);
    const bool waited = ExtentFile_Poll(extent);
    bool isAsync = false;
    if (extent->object && !ObjLib_Failed(ObjLib_IsHandleAsync(extent->object.Get(), &isAsync)) &&
        isAsync) {
        // Tables that can't be written stay dirty, and fail the next sync.
        static_cast<void>(Flush(extent));
    }
    return waited;
}

DiskLibError SparseExtentSetIOMode(DiskExtent* base, uint32_t mode) {
    SparseExtent* const extent = &AsSparse(base);
    if (!extent->object) {
        return DISKLIB_INVAL;
    }
    // A table must not be on its way under one policy while it is flushed under the other.
    while (ExtentFile_Poll(extent)) {
    }
    const DiskLibError error = Flush(extent);
    if (mode == DISK_IO_MODE_SYNC || mode == DISK_IO_MODE_ASYNC) {
        // These are counted, so they take effect even when the flush has failed.
        extent->syncModeDepth += mode == DISK_IO_MODE_SYNC    ? 1
                                 : extent->syncModeDepth != 0 ? -1
                                                              : 0;
        return DiskLib_FirstError(error, ExtentFile_SetIOMode(extent, mode));
    }
    const DiskChainLockScope scope(extent->lock);
    // These modes choose the write policies for both kinds of tables, big job or normal, even if
    // the flush has failed. A mode above DISK_IO_MODE_BIG_JOB that isn't sync or async has no
    // effect beyond that flush.
    if (extent->md != nullptr && mode <= DISK_IO_MODE_BIG_JOB) {
        const DiskLibMiscOptions& options = diskLibMiscOptions;
        const bool big = mode == DISK_IO_MODE_BIG_JOB;
        extent->md->policy[SPARSE_GT] = big ? options.bigJobGTWritePolicy : options.gtWritePolicy;
        extent->md->policy[SPARSE_RGT] =
            big ? options.bigJobRGTWritePolicy : options.rgtWritePolicy;
    }
    return error;
}

void SparseExtentRestoreIOMode(DiskExtent* base) {
    SparseExtent* const extent = &AsSparse(base);
    // Tables under a periodic policy may still be waiting for their turn, so they are written out
    // here. Without such a policy nothing is done, and the policies themselves stay.
    if (extent->md != nullptr &&
        std::ranges::count(extent->md->policy, DISKLIB_WRITE_PERIODIC) != 0) {
        static_cast<void>(SparseExtentFlushDirtyGTs(extent));
    }
}

DiskLibError SparseExtentSync(DiskExtent* base) {
    SparseExtent* const extent = &AsSparse(base);
    const DiskLibError error = extent->syncs.SyncForCaller(
        extent, [](FileExtent* file) { return SparseExtentFlushDirtyGTs(&AsSparse(file)); });
    const DiskChainLockScope scope(extent->lock);
    // A later success doesn't clear this, since it doesn't prove that what an earlier sync failed
    // on has arrived.
    extent->needsCheck |= DiskLib_Failed(error);
    return error;
}

// ---- Information --------------------------------------------------------------------------------

std::string SparseExtentCreateExtentLine(const DiskLibExtentCreateParam& entry,
                                         const std::string& descriptorDir) {
    return Str_AsprintfOrPanic("SPARSE \"%s\"\n",
                               ExtentFile_NameInLine(entry.path, descriptorDir).c_str());
}

uint64_t SparseExtentGetDescriptorOffset(const DiskLibExtentCreateParam& entry) {
    return entry.layout == SPARSE_LAYOUT_NEW ? 1 : kLegacyDescriptorSector;
}

DiskLibError SparseExtentGetInfo(DiskExtent* base, DiskExtentInfo* info) {
    const SparseExtent& extent = AsSparse(base);
    const DiskLibError error = ExtentFile_GetInfo(extent, EXTENT_SPARSE, info);
    info->capacity = extent.Capacity();
    info->grainSize = extent.header ? extent.header->grainSize : extent.legacy->grainSize;
    info->compressAlgorithm = extent.header ? extent.header->compressAlgorithm : 0;
    return error;
}

DiskLibError SparseExtentGetSizeInfo(DiskExtent* base, DiskExtentSizeInfo* sizes) {
    // All three figures are the same and come from memory, not from the file system. Room reserved
    // ahead of the data counts: an end of 1000 and a preallocated end of 1128 give 1128 sectors.
    const SparseExtent& extent = AsSparse(base);
    sizes->logicalBytes = sizes->allocatedBytes = sizes->uniqueBytes =
        SectorsToBytes(std::max(extent.endSector, extent.preallocatedEnd));
    return DISKLIB_SUCCESS;
}

DiskLibError SparseExtentGetLegacyInfo(DiskExtent* base, DescriptorLegacyInfo* info) {
    const SparseExtent& extent = AsSparse(base);
    if (!extent.legacy) {
        return DISKLIB_INVAL;
    }
    const LegacySparseHeader& header = *extent.legacy;
    const bool isRoot = (header.flags & LEGACY_ROOT) != 0;
    const bool isSplit = (header.flags & LEGACY_BIG) != 0;
    // An empty type counts as IDE. SparseExtentSetLegacyInfo stores both SCSI adapters as scsi, so
    // a disk that was set to LSI Logic is reported as BusLogic here.
    const bool isScsi = StrUtil_EqualsNoCase(header.driveType, "scsi");
    if (!isScsi && !header.driveType.empty() && !StrUtil_EqualsNoCase(header.driveType, "ide")) {
        return DISKLIB_INVALIDDISK;
    }
    *info = {.capacity = extent.Capacity(),
             .memberCapacity = extent.Capacity(),
             .contentID = header.generation,
             .toolsVersion = header.toolsVersion,
             .virtualHWVersion = header.virtualHWVersion,
             .adapter = isScsi ? LEGACY_ADAPTER_BUSLOGIC : LEGACY_ADAPTER_IDE,
             .hasParent = !isRoot};
    // With LEGACY_BIG the file is one member of a larger disk, and the disk's size and geometry
    // come from the total fields. Without it the file is the whole disk, and the values set above
    // hold.
    if (isSplit) {
        info->numMembers = header.numDisks;
        info->memberNumber = header.diskNum;
        info->capacity =
            isRoot ? header.totalCapacity : std::max(header.numSectors, header.totalCapacity);
        info->memberCapacity =
            header.singleCOWDiskSize != 0 ? header.singleCOWDiskSize : LEGACY_SPARSE_MEMBER_SECTORS;
    }
    if (isRoot) {
        info->cylinders = isSplit ? header.totalCylinders : header.cylinders;
        info->heads = isSplit ? header.totalHeads : header.heads;
        info->sectors = isSplit ? header.totalSectors : header.sectors;
    } else {
        info->parentFileName = header.parentFileName;
        info->parentContentID = header.parentGeneration;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SparseExtentSetLegacyInfo(DiskExtent* base, const DescriptorLegacyInfo& info) {
    SparseExtent* const extent = &AsSparse(base);
    if (!extent->legacy || info.adapter < LEGACY_ADAPTER_IDE ||
        info.adapter > LEGACY_ADAPTER_LSILOGIC ||
        info.parentFileName.size() > LEGACY_MAX_PARENT_NAME) {
        return DISKLIB_INVAL;
    }
    // Edited as a copy, so that a refusal further down leaves the extent as it was.
    LegacySparseHeader header = *extent->legacy;
    // Compared before generation changes. Given a contentID of 9, a consistent file with 7 and 7
    // moves to 9 and 9, while one with generation 7 and savedGeneration 8 keeps its 8 and the two
    // still differ.
    if (header.savedGeneration == header.generation) {
        header.savedGeneration = info.contentID;
    }
    header.generation = info.contentID;
    if ((header.flags & LEGACY_ROOT) == 0) {
        header.parentGeneration = info.parentContentID;
        header.parentFileName = info.parentFileName;
    } else if ((header.flags & LEGACY_BIG) != 0) {
        header.totalCylinders = info.cylinders;
        header.totalHeads = info.heads;
        header.totalSectors = info.sectors;
    } else {
        header.cylinders = info.cylinders;
        header.heads = info.heads;
        header.sectors = info.sectors;
        // Here the geometry is the capacity, and a header with another one would never open again.
        if (SparseFormat_LegacyCapacity(header, extent->startSector) != extent->Capacity()) {
            return DISKLIB_INVAL;
        }
    }
    if (info.adapter == LEGACY_ADAPTER_LSILOGIC) {
        Log("DISKLIB-SPARSE: Using an lsilogic adapter with a legacy disk.\n");
    }
    header.driveType = info.adapter == LEGACY_ADAPTER_IDE ? "ide" : "scsi";
    header.toolsVersion = info.toolsVersion;
    header.virtualHWVersion = info.virtualHWVersion;
    extent->legacy = std::move(header);
    // The generation tells children that their parent has changed, so it goes before any change.
    const DiskLibError error = SparseExtentWriteHeader(extent);
    return DiskLib_Failed(error) ? error : SparseExtentSyncFile(extent);
}

// ---- Checking -----------------------------------------------------------------------------------

DiskLibError SparseExtentCheck(DiskExtent* base, DiskCheckDepth depth, DiskCheckSummary* summary,
                               std::unique_ptr<DiskExtentProblems>* problems) {
    auto record = std::make_unique<SparseProblems>();
    const DiskCheckSummary& found = record->found;
    const DiskLibError error = CheckFile(&AsSparse(base), depth, &record->found);
    // The summary is added to, not replaced, so one summary can gather the results of several
    // extents. A record is handed out just when repair is needed; otherwise problems stays
    // untouched.
    if (!DiskLib_Failed(error) && found.needsRepair) {
        summary->needsRepair = true;
        summary->unrepairable |= found.unrepairable;
        summary->mayLoseData |= found.mayLoseData;
        summary->lostSectors += found.lostSectors;
        *problems = std::move(record);
    }
    return error;
}

DiskLibError SparseExtentRepair(DiskExtent* base, const DiskExtentProblems& problems) {
    SparseExtent* const extent = &AsSparse(base);
    const auto* const record = dynamic_cast<const SparseProblems*>(&problems);
    if (record == nullptr) {
        return DISKLIB_INVAL;
    }
    if (extent->IsReadOnly()) {
        return DISKLIB_RDONLY;
    }
    // Tables still dirty in memory go to the file first, so the repair starts with no table change
    // outstanding.
    if (const DiskLibError error = SparseExtentFlushDirtyGTs(extent); DiskLib_Failed(error)) {
        return error;
    }
    return extent->header ? SparseChecker_Repair(extent, record->found)
                          : LegacySparseChecker_Repair(extent, record->found);
}

}  // namespace

ExtentOpenResult SparseExtentLoad(FileExtent* base) {
    SparseExtent* const extent = &AsSparse(base);
    uint64_t fileBytes;
    if (const DiskLibError error = ExtentFile_GetSize(extent->object.Get(), &fileBytes);
        DiskLib_Failed(error)) {
        return {error, "Failed to determine file size."};
    }
    if (const ExtentOpenResult result = ReadHeader(extent, fileBytes); result.Failed()) {
        return result;
    }
    const uint64_t grain = extent->header ? extent->header->grainSize : extent->legacy->grainSize;
    // A grain of 0 fails as well, since it has no bit set. Small grains are let through for
    // klfsSparse alone, and a stream with markers must know its directory by now, from the header
    // or the footer.
    if (!std::has_single_bit(grain) || (grain < SPARSE_MIN_GRAIN_SECTORS && !extent->klfsSparse) ||
        (extent->HasFlag(FLAG_MARKERS) && extent->header->gdOffset == 0)) {
        return {DISKLIB_NEEDSREPAIR, "Failed to check header."};
    }
    // A stream that wasn't closed may end in a record instead of its marker.
    const bool endsInMarker = extent->HasFlag(FLAG_MARKERS) && extent->header->uncleanShutdown == 0;
    // New data goes over the marker: a cleanly closed stream of 1000 sectors ends at 999, one left
    // open at 1000. An incomplete last sector is rounded away and doesn't count as data.
    extent->endSector = fileBytes / DISKLIB_SECTOR_SIZE - (endsInMarker ? 1 : 0);
    if (extent->klfsSparse) {
        // A power cut may have kept the header, but not the length.
        extent->legacy->freeSector =
            std::min<uint64_t>(extent->legacy->freeSector, extent->endSector);
    }
    const ExtentOpenResult result = ExtentFile_TakeCapacity(extent, extent->Capacity());
    // An open for information stops here, without tables, which is why other methods test md for
    // null.
    return result.Failed() || extent->IsForInfoOnly() ? result : PrepareForIO(extent, fileBytes);
}

// Doesn't sync, so callers that depend on the order on disk do that themselves. A failure leaves
// headerDirty set, which has FinishWriting try again at close.
DiskLibError SparseExtentWriteHeader(SparseExtent* extent) {
    alignas(DISKLIB_SECTOR_SIZE) uint8_t bytes[LEGACY_SPARSE_HEADER_BYTES];
    if (extent->header) {
        SparseFormat_EncodeHeader(*extent->header, std::span(bytes).first<SPARSE_HEADER_BYTES>());
    } else {
        // The next free sector is tracked in memory and enters the legacy header just before it is
        // encoded.
        extent->legacy->freeSector = extent->NextSector();
        SparseFormat_EncodeLegacyHeader(*extent->legacy, bytes);
    }
    const DiskLibError error = ExtentFile_Write(
        extent->object.Get(), bytes, extent->header ? SPARSE_HEADER_BYTES : sizeof bytes, 0);
    extent->headerDirty = DiskLib_Failed(error);
    return error;
}

// Remembers a failed sync in needsCheck, which stops FinishWriting from clearing the unclean mark.
DiskLibError SparseExtentSyncFile(SparseExtent* extent) {
    const DiskLibError error = extent->syncs.Sync(extent);
    extent->needsCheck |= DiskLib_Failed(error);
    return error;
}

// Has to come before the changes it covers: once the mark is on disk, a crash leads to a full
// check at the next open. Legacy files have no such mark, and one that is already set stays; both
// cases succeed without a write.
DiskLibError SparseExtentMarkUnclean(SparseExtent* extent) {
    if (!extent->header || extent->header->uncleanShutdown != 0) {
        return DISKLIB_SUCCESS;
    }
    extent->header->uncleanShutdown = 1;
    DiskLibError error = SparseExtentWriteHeader(extent);
    if (!DiskLib_Failed(error)) {
        error = extent->syncs.Sync(extent);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPUTIL:  Failed to mark disk as unclean : %s (%d).\n",
            DiskLib_Err2String(error), error);
        // The write may have gone through although the sync failed, so file and memory can
        // disagree, and headerDirty has the header written again. Resetting the mark lets the next
        // call try once more instead of returning early.
        extent->header->uncleanShutdown = 0;
        extent->headerDirty = true;
    }
    return error;
}

// Two syncs keep the order. The first puts tables and data on disk before the mark goes; the
// second makes the cleared mark last. Without the first, a crash could leave a file marked clean
// whose tables had not arrived.
DiskLibError SparseExtentMarkClean(SparseExtent* extent) {
    SparseExtentReleaseRoom(extent);
    if (const DiskLibError error = SparseExtentSyncFile(extent); DiskLib_Failed(error)) {
        return error;
    }
    extent->header->uncleanShutdown = 0;
    const DiskLibError error = SparseExtentWriteHeader(extent);
    return DiskLib_Failed(error) ? error : SparseExtentSyncFile(extent);
}

// Puts one sector of zeros at endSector and cuts the file right behind it. With endSector at 999
// the file becomes 1000 sectors long, and SparseExtentLoad gets back to 999. endSector itself
// isn't moved, so data appended later replaces the marker.
DiskLibError SparseExtentWriteEOS(SparseExtent* extent) {
    const uint64_t offset = SectorsToBytes(extent->endSector);
    DiskLibError error =
        ExtentFile_Write(extent->object.Get(), DiskLibZeroBuffer(), DISKLIB_SECTOR_SIZE, offset);
    if (!DiskLib_Failed(error)) {
        // The last record may have become shorter.
        error = ExtentFile_Truncate(extent->object.Get(), offset + DISKLIB_SECTOR_SIZE);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: Failed to write EOS marker: %s (%d).\n", DiskLib_Err2String(error),
            error);
    }
    return error;
}

// SparseExtentOpen ties each new extent to this table, through which the methods above are reached
// although they are local to this file. Entries that need nothing specific to sparse files go
// straight to ExtentFile_ functions, and cancelling a shrink is refused.
const DiskExtentInterface sparseExtentInterface = {
    .name = "sparse",
    .open = SparseExtentOpen,
    .close = SparseExtentClose,
    .issueIO = SparseExtentLoadGT,
    .rwv = SparseExtentRWv,
    .checkCreateParam = SparseExtentCheckCreateParam,
    .spaceNeededForCreate = SparseExtentSpaceNeededForCreate,
    .create = SparseExtentCreate,
    .createExtentLine = SparseExtentCreateExtentLine,
    .getDescriptorOffset = SparseExtentGetDescriptorOffset,
    .getInfo = SparseExtentGetInfo,
    .setInfo = ExtentFile_SetInfo,
    .getFragmentation = SparseExtentGetFragmentation,
    .defragment = SparseExtentDefragment,
    .beginShrink = SparseExtentBeginShrink,
    .getAllocatedSectors = SparseExtentGetAllocatedSectors,
    .check = SparseExtentCheck,
    .repair = SparseExtentRepair,
    .getLegacyInfo = SparseExtentGetLegacyInfo,
    .setLegacyInfo = SparseExtentSetLegacyInfo,
    .poll = SparseExtentPoll,
    .setIOMode = SparseExtentSetIOMode,
    .restoreIOMode = SparseExtentRestoreIOMode,
    .invalidateGrains = SparseExtentInvalidateGrains,
    .getAllocatedSectorChunks = SparseExtentGetAllocatedSectorChunks,
    .sync = SparseExtentSync,
    .getSizeInfo = SparseExtentGetSizeInfo,
    .getSpaceUsedInfo = ExtentFile_GetSpaceUsedInfo,
    .shrinkCancel = [](DiskExtent*) { return DISKLIB_NOTSUPPORTED; },
};
