// New sparse files, of both generations.
#include "lib/disklib/createFile.h"
#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/log/log.h"

namespace {

// Turns a creation request into a sparse file that holds metadata but no grains yet. PlanFile vets
// the request and works out the size of the metadata; the check, the space estimate and the
// creation itself all start from that plan, so they agree on what can be made. SparseExtentCreate
// then makes the file, and FillNewFile opens it, has WriteFile put down the directories and the
// header, syncs and closes it. A failure after the file was made removes it again.
constexpr uint32_t kLegacyVersion = 3;
constexpr uint32_t kDefaultLegacyHWVersion = 2;

struct Plan {
    SparseGeometry geometry;
    uint64_t fileSectors;  // without an end-of-stream marker
};

// Empty for an entry that no file can be made of.
std::optional<Plan> PlanFile(const DiskLibExtentCreateParam& entry) {
    const bool isLegacy = entry.layout == SPARSE_LAYOUT_LEGACY;
    const auto geometry =
        SparseFormat_Geometry(entry.length, entry.grainSize,
                              isLegacy ? LEGACY_GTES_PER_GT : diskLibMiscOptions.defaultGTEsPerGT);
    // The legacy values must be there exactly when the layout is legacy, which MakeLegacyHeader
    // relies on when it dereferences them. A newer layout that carries them is refused too.
    if (!geometry || entry.grainSize < SPARSE_MIN_GRAIN_SECTORS ||
        isLegacy != entry.legacy.has_value() || entry.embeddedDescSize > SPARSE_MAX_SECTORS) {
        return std::nullopt;
    }
    Plan plan = {*geometry, 0};
    if (isLegacy) {
        if (entry.embeddedDescSize != 0 || entry.grainSize > LEGACY_MAX_GRAIN_SECTORS ||
            entry.legacy->parentFileName.size() > LEGACY_MAX_PARENT_NAME) {
            return std::nullopt;
        }
        // With dynamic grain tables only the directory gets room in the new file; otherwise the
        // tables do as well.
        plan.fileSectors =
            LEGACY_SPARSE_HEADER_SECTORS +
            (entry.dynamicGrainTables ? geometry->gdSectors : geometry->MetaSectors());
    } else if (entry.layout == SPARSE_LAYOUT_NEW && !entry.dynamicGrainTables) {
        plan.fileSectors = SparseFormat_OverHead(*geometry, entry.embeddedDescSize);
    } else {
        return std::nullopt;
    }
    // The limit applies to the file with every grain filled, not to its size at creation. With
    // 2048 sectors of data and 128 of metadata, 2176 has to fit.
    return entry.length + plan.fileSectors <= SPARSE_MAX_SECTORS ? std::optional(plan)
                                                                 : std::nullopt;
}

SparseExtentHeader MakeHeader(const DiskLibExtentCreateParam& entry, const Plan& plan) {
    uint32_t flags = FLAG_NL_CHECK;
    if (entry.streamOptimized) {
        flags |= FLAG_MARKERS;
    }
    if (entry.compressAlgorithm != COMPRESSION_NONE) {
        flags |= FLAG_COMPRESSED;
    } else if (diskLibMiscOptions.redundantGrainMetadata && !entry.streamOptimized) {
        flags |= FLAG_REDUNDANT_GT;
    }
    // The header fills sector 0, and a descriptor starts at sector 1. With a descriptor of 20
    // sectors and 100 sectors of metadata per copy, first is 21: rgdOffset becomes 21 and gdOffset
    // 121, but in a stream-optimized file gdOffset is 21 and rgdOffset 0.
    const uint64_t first = 1 + entry.embeddedDescSize;
    return {.version = SparseFormat_VersionOfFlags(flags),
            .flags = flags,
            .capacity = entry.length,
            .grainSize = entry.grainSize,
            .descriptorOffset = entry.embeddedDescSize != 0 ? 1u : 0u,
            .descriptorSize = entry.embeddedDescSize,
            .numGTEsPerGT = plan.geometry.numGTEsPerGT,
            .rgdOffset = entry.streamOptimized ? 0 : first,
            .gdOffset = entry.streamOptimized ? first : first + plan.geometry.MetaSectors(),
            .overHead = plan.fileSectors,
            .compressAlgorithm = static_cast<uint16_t>(entry.compressAlgorithm)};
}

// A root records its own length in numSectors, a child the capacity of the whole disk. The file's
// own geometry, length by 1 by 1, multiplies out to the length, and the disk's geometry goes to
// the total fields, which SparseExtentGetLegacyInfo reads for a root because LEGACY_BIG is set.
// Equal generation and savedGeneration mark the file as consistent, and freeSector points just
// behind the metadata.
LegacySparseHeader MakeLegacyHeader(const DiskLibExtentCreateParam& entry, const Plan& plan) {
    const LegacySparseCreateValues& values = *entry.legacy;
    const auto length = static_cast<uint32_t>(entry.length);
    return {
        .version = kLegacyVersion,
        .flags = (values.isRoot ? LEGACY_ROOT : 0u) | LEGACY_CHECKCAPABLE | LEGACY_BIG |
                 LEGACY_VERSIONED,
        .numSectors = values.isRoot ? length : values.totalCapacity,
        .grainSize = static_cast<uint32_t>(entry.grainSize),
        .rootOffset = LEGACY_SPARSE_HEADER_SECTORS,
        .numRootEntries = plan.geometry.numGTs,
        .freeSector = static_cast<uint32_t>(plan.fileSectors),
        .cylinders = length,
        .heads = 1,
        .sectors = 1,
        .parentFileName = values.parentFileName,
        .parentGeneration = values.isRoot ? 0 : values.parentGeneration,
        .generation = values.generation,
        .name = "nothing",
        .description = "nothing",
        .savedGeneration = values.generation,
        .driveType = values.driveType,
        .diskNum = values.diskNum,
        .numDisks = values.numDisks,
        .totalCylinders = values.cylinders,
        .totalHeads = values.heads,
        .totalSectors = values.sectors,
        .totalCapacity = values.totalCapacity,
        .singleCOWDiskSize =
            values.singleCOWDiskSize != 0 ? values.singleCOWDiskSize : LEGACY_SPARSE_MEMBER_SECTORS,
        .virtualHWVersion =
            values.virtualHWVersion != 0 ? values.virtualHWVersion : kDefaultLegacyHWVersion,
        .toolsVersion = values.toolsVersion,
    };
}

DiskLibError LogFailure(DiskLibError error, const char* what) {
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: Failed to %s: %d\n", what, error);
    }
    return error;
}

// Tables, the descriptor area and an end-of-stream marker are zeros, which the length provides. The
// header comes last, so that a file that was left half-made isn't taken for an extent.
DiskLibError WriteFile(ObjLibHandle object, const DiskLibExtentCreateParam& entry,
                       const Plan& plan) {
    const bool isLegacy = entry.layout == SPARSE_LAYOUT_LEGACY;
    // The marker sector is added here and not in the plan, so overHead in the header and the space
    // estimate leave it out.
    const uint64_t sectors = plan.fileSectors + (entry.streamOptimized && !isLegacy ? 1 : 0);
    DiskLibError error =
        LogFailure(ExtentFile_Truncate(object, SectorsToBytes(sectors)), "grow file");
    uint64_t directory = isLegacy ? LEGACY_SPARSE_HEADER_SECTORS : 1 + entry.embeddedDescSize;
    // The newer layout gets two directories, MetaSectors apart, each followed by its tables. A
    // legacy file skips this block and has its single directory written by the next one, or none
    // with dynamic grain tables, where it stays zero.
    if (!DiskLib_Failed(error) && !isLegacy) {
        error = LogFailure(SparseExtentWriteDirectory(object, plan.geometry, directory),
                           "create primary GD");
        directory += plan.geometry.MetaSectors();
    }
    if (!DiskLib_Failed(error) && !entry.dynamicGrainTables) {
        error = LogFailure(SparseExtentWriteDirectory(object, plan.geometry, directory),
                           "create secondary GD");
    }
    if (DiskLib_Failed(error)) {
        return error;
    }
    if (isLegacy) {
        uint8_t bytes[LEGACY_SPARSE_HEADER_BYTES];
        SparseFormat_EncodeLegacyHeader(MakeLegacyHeader(entry, plan), bytes);
        return LogFailure(ExtentFile_Write(object, bytes, sizeof bytes, 0),
                          "create legacy sparse header");
    }
    uint8_t bytes[SPARSE_HEADER_BYTES];
    SparseFormat_EncodeHeader(MakeHeader(entry, plan), bytes);
    return LogFailure(ExtentFile_Write(object, bytes, sizeof bytes, 0), "create sparse header");
}

DiskLibError FillNewFile(const DiskLibExtentCreateParam& entry, const Plan& plan) {
    OwnedObject object;
    DiskLibError error = DiskLib_MakeErrorFromObjLib(ObjLib_Open(
        {.path = entry.path, .flags = FIO_READ | FIO_WRITE, .directory = entry.basePath},
        object.Out()));
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-SPARSE: failed to open backing file \"%s\" (%d)\n", entry.path.c_str(), error);
        return error;
    }
    error = WriteFile(object.Get(), entry, plan);
    if (!DiskLib_Failed(error)) {
        error = DiskLib_MakeErrorFromObjLib(ObjLib_Sync(object.Get()));
    }
    // Closed by hand so that an error from the close is seen. An earlier error from the write or
    // the sync goes first in the result.
    const DiskLibError closed = DiskLib_MakeErrorFromObjLib(object.Close());
    if (DiskLib_Failed(closed)) {
        Log("DISKLIB-SPARSE: Error while closing descriptor for \"%s\": %s (%d)\n",
            entry.path.c_str(), DiskLib_Err2String(closed), closed);
    }
    return DiskLib_FirstError(error, closed);
}

}  // namespace

DiskLibError SparseExtentWriteDirectory(ObjLibHandle object, const SparseGeometry& geometry,
                                        uint64_t sector) {
    // The vector starts as zeros, so entries behind the last table stay 0. Entry n holds the
    // sector of table n, counted from where this directory lies, so each copy points to its own
    // tables.
    std::vector<uint8_t> directory(SectorsToBytes(geometry.gdSectors));
    for (uint32_t table = 0; table < geometry.numGTs; table++) {
        SparseSetGTE(directory.data(), table, geometry.TableSector(sector, table));
    }
    return ExtentFile_Write(object, directory.data(), directory.size(), SectorsToBytes(sector));
}

DiskLibError SparseExtentCheckCreateParam(const DiskLibExtentCreateParam& entry) {
    return PlanFile(entry) ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

bool SparseExtentSpaceNeededForCreate(const DiskLibExtentCreateParam& entry,
                                      DiskLibSpaceNeededList* tally) {
    const std::optional<Plan> plan = PlanFile(entry);
    if (!plan) {
        return false;
    }
    // Only the metadata counts as needed now, while the file system is asked about the fully grown
    // file. A refused request leaves the tally untouched.
    DiskLibAddSpaceNeeded(tally, entry.path, plan->fileSectors);
    return DiskLibFSSupportsSize(entry.path, SectorsToBytes(plan->fileSectors + entry.length));
}

DiskLibError SparseExtentCreate(DiskLibExtentCreateParam* entry,
                                const std::shared_ptr<CryptoDataKey>&, uint64_t, DiskLibProgress*) {
    const std::optional<Plan> plan = PlanFile(*entry);
    if (!plan) {
        return DISKLIB_INVAL;
    }
    // Tested before the file exists, so nothing has to be removed.
    if (entry->layout == SPARSE_LAYOUT_NEW && entry->compressAlgorithm > COMPRESSION_DEFLATE) {
        Log("DISKLIB-SPARSE: Unsupported compression algorithm %d.\n", entry->compressAlgorithm);
        return DISKLIB_CMPUNSUP;
    }
    // An existing file is refused, so the unlink below is left for a file that was made here. For
    // the same reason a failure at this point returns without removing anything.
    DiskLibError error = DiskLibCreateFile(entry->path, &entry->objParams, entry->permissionHint,
                                           DiskLibExisting::Refuse);
    if (DiskLib_Failed(error)) {
        return error;
    }
    if (error = FillNewFile(*entry, *plan); DiskLib_Failed(error)) {
        if (const ObjLibError removed = ObjLib_Unlink(entry->path, 0, entry->basePath);
            ObjLib_Failed(removed)) {
            Log("DISKLIB-SPARSE: Failed to unlink '%s': %s\n", entry->path.c_str(),
                ObjLib_Err2String(removed));
        }
    }
    return error;
}
