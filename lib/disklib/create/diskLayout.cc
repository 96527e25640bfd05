// The extents of each layout.
#include <algorithm>

#include "lib/disklib/create/linkCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/host/devicePartitions.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

constexpr uint64_t kMaxLegacyIdeSectors = 0x10000000;
constexpr uint64_t kMaxLegacyScsiSectors = 0x20000000;

uint64_t GrainOrDefault(uint64_t grainSize) {
    return grainSize != 0 ? grainSize : DISKLIB_DEFAULT_GRAIN;
}

DiskLibAllocType AllocTypeOrDefault(DiskLibAllocType type) {
    if (type != DISKLIB_ALLOC_UNSET) {
        return type;
    }
    Log("DISKLIB-LIB_CREATE   : Invalid allocation type: switching to zeroedthick.\n");
    return DISKLIB_ALLOC_SCRUBBED_PRE_ALLOCATE;
}

DiskLibExtentCreateParam& AddExtent(DiskLinkPlan* plan, DescriptorExtentKind kind,
                                    const std::string& path, uint64_t length) {
    return plan->extents.emplace_back(DiskLibPlanExtent(*plan, kind, path, length));
}

DiskLibError AddSplitExtents(DiskLinkPlan* plan, DescriptorExtentKind kind, const char* tag,
                             uint64_t splitSize) {
    const DiskLibCreateParam& param = plan->param;
    if (splitSize == 0) {
        DISKLIB_TRY(DiskLib_GetMaxExtentSize(param.path, param.capacity, &splitSize));
    }
    for (uint64_t left = param.capacity; left != 0; left -= plan->extents.back().length) {
        AddExtent(plan, kind,
                  DiskLibExtentName(param.path, tag, static_cast<uint32_t>(plan->extents.size())),
                  std::min(splitSize, left));
    }
    return DISKLIB_SUCCESS;
}

void TakeFacts(DiskLinkPlan* plan, const BlockDeviceFacts& facts) {
    DiskLibCreateParam& param = plan->param;
    const bool isIDE = param.adapterType == DISKLIB_ADAPTER_IDE;
    if (param.adapterType != DISKLIB_ADAPTER_NONE && isIDE != facts.isIDE) {
        Log("DISKLIB-LIB_CREATE   : Mismatched adapter type (adapter is %s, device is %s)\n",
            isIDE ? "IDE" : "SCSI", facts.isIDE ? "IDE" : "SCSI");
    }
    param.capacity = facts.capacityBytes / DISKLIB_SECTOR_SIZE;
    param.logicalSectorSize = param.physicalSectorSize = DISKLIB_SECTOR_SIZE;
    param.geometry = facts.physicalGeometry;
    plan->biosGeometry = facts.biosGeometry;
}

DiskLibError Build(const DiskLibMonolithicSparse& layout, DiskLinkPlan* plan) {
    DiskLibExtentCreateParam& extent =
        AddExtent(plan, EXTENT_SPARSE, plan->param.path, plan->param.capacity);
    extent.grainSize = GrainOrDefault(layout.grainSize);
    extent.compressAlgorithm = layout.compressAlgorithm;
    extent.embeddedDescSize = diskLibMiscOptions.defaultEmbeddedDescSize;
    plan->ownDescriptorFile = false;
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibStreamOptimized& layout, DiskLinkPlan* plan) {
    DISKLIB_TRY(Build(DiskLibMonolithicSparse{layout.grainSize, COMPRESSION_DEFLATE}, plan));
    plan->extents.front().streamOptimized = true;
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibSplitSparse& layout, DiskLinkPlan* plan) {
    DISKLIB_TRY(AddSplitExtents(
        plan, EXTENT_SPARSE, DISKLIB_TAG_SPLIT_SPARSE,
        layout.singleExtent && layout.splitSize == 0 ? plan->param.capacity : layout.splitSize));
    for (DiskLibExtentCreateParam& extent : plan->extents) {
        extent.grainSize = GrainOrDefault(layout.grainSize);
        extent.compressAlgorithm = layout.compressAlgorithm;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibMonolithicFlat& layout, DiskLinkPlan* plan) {
    AddExtent(plan, EXTENT_FLAT, DiskLibExtentName(plan->param.path, DISKLIB_TAG_FLAT),
              plan->param.capacity)
        .allocType = AllocTypeOrDefault(layout.allocType);
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibSplitFlat& layout, DiskLinkPlan* plan) {
    DISKLIB_TRY(AddSplitExtents(plan, EXTENT_FLAT, DISKLIB_TAG_SPLIT_FLAT, layout.splitSize));
    for (DiskLibExtentCreateParam& extent : plan->extents) {
        extent.allocType =
            layout.preallocate ? DISKLIB_ALLOC_ZERO_PRE_ALLOCATE : DISKLIB_ALLOC_ON_DEMAND;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibLegacySparse& layout, DiskLinkPlan* plan) {
    DiskLibCreateParam& param = plan->param;
    const DescriptorContents& contents = plan->contents;
    const bool isIDE = param.adapterType == DISKLIB_ADAPTER_IDE;
    if (!isIDE && param.adapterType != DISKLIB_ADAPTER_BUSLOGIC) {
        Log("DISKLIB-LIB_CREATE   : Invalid adapter type (%d)\n", param.adapterType);
        return DISKLIB_INVAL;
    }
    if (param.capacity > (isIDE ? kMaxLegacyIdeSectors : kMaxLegacyScsiSectors)) {
        Log("DISKLIB-LIB_CREATE   : Too big a disk for legacy use (%lu)\n", param.capacity);
        return DISKLIB_INVAL;
    }
    const bool isRoot = contents.parentCID == DISKLIB_CID_NO_PARENT;
    if (isRoot && !DiskGeo_ComputeForCreate(param.adapterType, param.capacity, &param.capacity,
                                            &param.geometry)) {
        Log("DISKLIB-LIB_CREATE   : Disk is too small\n");
        return DISKLIB_INVAL;
    }
    LegacySparseCreateValues header = {
        .isRoot = isRoot,
        .driveType = isIDE ? "ide" : "scsi",
        .numDisks = static_cast<uint32_t>((param.capacity + LEGACY_SPARSE_MEMBER_SECTORS - 1) /
                                          LEGACY_SPARSE_MEMBER_SECTORS),
        .totalCapacity = static_cast<uint32_t>(param.capacity),
        .cylinders = param.geometry.cylinders,
        .heads = param.geometry.heads,
        .sectors = param.geometry.sectors,
        .parentFileName = contents.parentFileNameHint,
        .parentGeneration = isRoot ? 0 : contents.parentCID,
        .generation = contents.cid,
        .virtualHWVersion = static_cast<uint32_t>(contents.db.GetNumber(DDB_HW_VERSION)),
    };
    for (uint64_t left = param.capacity; left != 0; header.diskNum++) {
        DiskLibExtentCreateParam& extent =
            AddExtent(plan, EXTENT_SPARSE, DiskLibLegacyMemberName(param.path, header.diskNum),
                      std::min<uint64_t>(left, LEGACY_SPARSE_MEMBER_SECTORS));
        extent.layout = SPARSE_LAYOUT_LEGACY;
        extent.legacy = header;
        extent.dynamicGrainTables = layout.dynamicGrainTables;
        left -= extent.length;
    }
    plan->ownDescriptorFile = false;
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibFullDevice& layout, DiskLinkPlan* plan) {
    BlockDeviceFacts facts;
    DISKLIB_TRY(DiskLib_MakeErrorFromObjLib(BlockDevice_GetFacts(layout.devicePath, &facts)));
    TakeFacts(plan, facts);
    AddExtent(plan, EXTENT_FLAT, layout.devicePath, plan->param.capacity).create = false;
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibPartitionedDevice& layout, DiskLinkPlan* plan) {
    if (layout.partitions == nullptr) {
        return DISKLIB_INVAL;
    }
    TakeFacts(plan, layout.partitions->facts);
    std::vector<DevCreatWindow> windows;
    DISKLIB_TRY(DevCreat_LayOut(*layout.partitions, layout.hideLeadingArea, &windows,
                                &plan->partitionTables));
    for (const DevCreatWindow& window : windows) {
        // No file can be opened by the name of a zero extent.
        const std::string path =
            window.source == DevCreatSource::Zeros ? "*!?\\/@#$"
            : window.source == DevCreatSource::Tables
                ? DiskLibExtentName(plan->param.path, DISKLIB_TAG_PARTITION_TABLE)
                : layout.partitions->devicePath;
        DiskLibExtentCreateParam& extent =
            AddExtent(plan, window.source == DevCreatSource::Zeros ? EXTENT_ZERO : EXTENT_FLAT,
                      path, window.length);
        extent.create = false;
        extent.fileOffset = window.offset;
        extent.access = window.source == DevCreatSource::ReadOnlyDevice ? ACCESS_RDONLY : ACCESS_RW;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibKlfsLayout& layout, DiskLinkPlan* plan) {
    const DiskLibCreateParam& param = plan->param;
    if (DiskLib_CreateTypeHas(layout.type, DISKLIB_IS_LEGACY)) {
        Log("DISKLIB-LIB_CREATE   :CreateKLFS: creation of legacy disks not supported\n");
        return DISKLIB_NOTSUPPORTED;
    }
    if (DiskLib_CreateTypeIsDeviceBacked(layout.type) && param.crypto.enabled) {
        Log("DISKLIB-LIB_CREATE   : Encrypted disks are not compatible with create type %s.\n",
            DiskLib_CreateTypeName(layout.type));
        return DISKLIB_INVAL;
    }
    DescriptorExtentKind kind;
    switch (layout.type) {
        case DISKLIB_TYPE_KLFS:
            kind = EXTENT_KLFS;
            break;
        case DISKLIB_TYPE_KLFS_SPARSE:
            kind = EXTENT_KLFSSPARSE;
            break;
        case DISKLIB_TYPE_KLFS_RDM:
        case DISKLIB_TYPE_KLFS_PASSTHROUGH_RDM:
            kind = EXTENT_KLFSRDM;
            break;
        case DISKLIB_TYPE_KLFS_RAW:
            kind = EXTENT_KLFSRAW;
            break;
        case DISKLIB_TYPE_SESPARSE:
            kind = EXTENT_SESPARSE;
            break;
        case DISKLIB_TYPE_ZELK_SPARSE:
            kind = EXTENT_ZELKSPARSE;
            break;
        default:
            return DISKLIB_INVAL;
    }
    const std::string name = kind == EXTENT_KLFSRAW
                                 ? layout.devicePath
                                 : DiskLibExtentName(param.path, DiskLibExtentTag(layout.type));
    const bool named = DiskLib_CreateTypeIsDeviceBacked(layout.type) ||
                       ObjLib_IsCapabilitySupported(param.objParams->type, "namespaceFileNeeded");
    DiskLibExtentCreateParam& extent = AddExtent(plan, kind, named ? name : "", param.capacity);
    extent.objParams.extensions["obj.backingFileNameHint"] = name;
    extent.cowGranularity = layout.cowGranularity;
    extent.devicePath = layout.devicePath;
    if (!DiskLib_CreateTypeHas(layout.type, DISKLIB_IS_SPARSE)) {
        extent.allocType = AllocTypeOrDefault(layout.allocType);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Build(const DiskLibCustomLayout& layout, DiskLinkPlan* plan) {
    for (DiskLibExtentCreateParam extent : layout.extents) {
        // A descriptor's relative names start from its own directory, not from ours.
        if (extent.kind != EXTENT_ZERO && !extent.path.empty() && !File_IsFullPath(extent.path) &&
            !DiskLibIsURI(extent.path)) {
            extent.path = File_FullPath(extent.path).value_or("");
        }
        extent.basePath = DiskLibPathDirectory(plan->param.path);
        plan->extents.push_back(std::move(extent));
    }
    return DISKLIB_SUCCESS;
}

DiskLibCreateType TypeOf(const DiskLibMonolithicSparse&) { return DISKLIB_TYPE_MONOLITHIC_SPARSE; }
DiskLibCreateType TypeOf(const DiskLibStreamOptimized&) { return DISKLIB_TYPE_STREAM_OPTIMIZED; }
DiskLibCreateType TypeOf(const DiskLibSplitSparse&) { return DISKLIB_TYPE_SPLIT_SPARSE; }
DiskLibCreateType TypeOf(const DiskLibMonolithicFlat&) { return DISKLIB_TYPE_MONOLITHIC_FLAT; }
DiskLibCreateType TypeOf(const DiskLibSplitFlat&) { return DISKLIB_TYPE_SPLIT_FLAT; }
DiskLibCreateType TypeOf(const DiskLibLegacySparse&) { return DISKLIB_TYPE_LEGACY_SPARSE; }
DiskLibCreateType TypeOf(const DiskLibFullDevice&) { return DISKLIB_TYPE_FULL_DEVICE; }
DiskLibCreateType TypeOf(const DiskLibPartitionedDevice&) {
    return DISKLIB_TYPE_PARTITIONED_DEVICE;
}
DiskLibCreateType TypeOf(const DiskLibKlfsLayout& layout) { return layout.type; }
DiskLibCreateType TypeOf(const DiskLibCustomLayout&) { return DISKLIB_TYPE_CUSTOM; }

}  // namespace

DiskLibCreateType DiskLib_LayoutCreateType(const DiskLibLayout& layout) {
    return std::visit([](const auto& chosen) { return TypeOf(chosen); }, layout);
}

std::optional<DiskLibLayout> DiskLib_LayoutOfCreateType(DiskLibCreateType type) {
    if (DiskLib_CreateTypeHas(type, DISKLIB_IS_KLFS)) {
        return DiskLibKlfsLayout{.type = type};
    }
    const DiskLibLayout layouts[] = {
        DiskLibMonolithicSparse{}, DiskLibStreamOptimized{},   DiskLibSplitSparse{},
        DiskLibMonolithicFlat{},   DiskLibSplitFlat{},         DiskLibLegacySparse{},
        DiskLibFullDevice{},       DiskLibPartitionedDevice{}, DiskLibCustomLayout{}};
    const auto* found = std::ranges::find(layouts, type, DiskLib_LayoutCreateType);
    return found == std::end(layouts) ? std::nullopt : std::optional(*found);
}

const char* DiskLibExtentTag(DiskLibCreateType type) {
    switch (type) {
        case DISKLIB_TYPE_MONOLITHIC_FLAT:
        case DISKLIB_TYPE_KLFS:
            return DISKLIB_TAG_FLAT;
        case DISKLIB_TYPE_KLFS_SPARSE:
            return "delta";
        case DISKLIB_TYPE_KLFS_RDM:
            return "rdm";
        case DISKLIB_TYPE_KLFS_PASSTHROUGH_RDM:
            return "rdmp";
        case DISKLIB_TYPE_SESPARSE:
            return "sesparse";
        case DISKLIB_TYPE_ZELK_SPARSE:
            return "zelksparse";
        default:
            return nullptr;
    }
}

DiskLibExtentCreateParam DiskLibPlanExtent(const DiskLinkPlan& plan, DescriptorExtentKind kind,
                                           const std::string& path, uint64_t length) {
    return {
        .kind = kind,
        .path = path,
        .basePath = DiskLibPathDirectory(plan.param.path),
        .permissionHint = plan.param.permissionHint,
        .length = length,
        .objParams = *plan.param.objParams,
        .sizeOnly = plan.sizeOnly,
    };
}

DiskLibError DiskLibLayOut(DiskLinkPlan* plan) {
    return std::visit([&](const auto& layout) { return Build(layout, plan); }, plan->param.layout);
}
