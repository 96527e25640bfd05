// The ways in which a disk's contents can be laid out in files, and the adapters a disk is made
// for.
#pragma once

#include <cstdint>
#include <string_view>

enum DiskLibCreateType : uint32_t {
    DISKLIB_TYPE_NONE = 0,
    DISKLIB_TYPE_CUSTOM = 1,
    DISKLIB_TYPE_MONOLITHIC_SPARSE = 2,
    DISKLIB_TYPE_MONOLITHIC_FLAT = 3,
    DISKLIB_TYPE_LEGACY_SPARSE = 4,
    DISKLIB_TYPE_LEGACY_PLAIN = 5,
    DISKLIB_TYPE_LEGACY_SAFE_RAW = 6,
    DISKLIB_TYPE_SPLIT_SPARSE = 7,
    DISKLIB_TYPE_SPLIT_FLAT = 8,
    DISKLIB_TYPE_FULL_DEVICE = 9,
    DISKLIB_TYPE_PARTITIONED_DEVICE = 10,
    DISKLIB_TYPE_KLFS = 11,
    DISKLIB_TYPE_KLFS_SPARSE = 12,
    DISKLIB_TYPE_KLFS_LEGACY = 13,
    DISKLIB_TYPE_KLFS_LEGACY_SPARSE = 14,
    DISKLIB_TYPE_KLFS_LEGACY_RDM = 15,
    DISKLIB_TYPE_KLFS_RDM = 16,
    DISKLIB_TYPE_KLFS_PASSTHROUGH_RDM = 17,
    DISKLIB_TYPE_KLFS_RAW = 19,
    DISKLIB_TYPE_VPC_FLAT = 20,
    DISKLIB_TYPE_VPC_SPARSE = 21,
    DISKLIB_TYPE_STREAM_OPTIMIZED = 22,
    DISKLIB_TYPE_PARALLELS = 23,
    DISKLIB_TYPE_PLUGIN = 24,
    DISKLIB_TYPE_SESPARSE = 26,
    DISKLIB_TYPE_ZELK_SPARSE = 27,
    DISKLIB_TYPE_VHDX = 28,
    DISKLIB_TYPE_INVALID = 29,
};

constexpr bool DiskLib_IsValidCreateType(uint32_t type) {
    return type > DISKLIB_TYPE_NONE && type < DISKLIB_TYPE_INVALID;
}

// The name in descriptors; empty for a number that has none.
const char* DiskLib_CreateTypeName(DiskLibCreateType type);
// Without regard to case. An unknown name is logged and gives DISKLIB_TYPE_INVALID.
DiskLibCreateType DiskLib_CreateTypeFromName(std::string_view name);

enum DiskLibTypeProperty : uint32_t {
    DISKLIB_IS_LEGACY = 1 << 0,
    DISKLIB_IS_SPARSE = 1 << 1,  // space comes on demand; only such a type can be a child
    DISKLIB_HAS_ALLOCATION_MAP = 1 << 2,
    DISKLIB_MAY_GROW = 1 << 3,
    DISKLIB_OWNS_EXTENTS = 1 << 4,  // deleting the disk deletes its extent files
    DISKLIB_IS_SINGLE_EXTENT = 1 << 5,
    DISKLIB_IS_HOSTED_FLAT = 1 << 6,
    DISKLIB_IS_KLFS = 1 << 7,  // lives on the cluster file system
    DISKLIB_IS_DEVICE_BACKED = 1 << 8,
    DISKLIB_MAY_SHRINK = 1 << 9,
    DISKLIB_MAY_SHRINK_REDO = 1 << 10,
    DISKLIB_HAS_NO_CONTENT_ID = 1 << 11,
    DISKLIB_MAY_BE_PARENT = 1 << 12,
    DISKLIB_MAY_TRACK_CHANGES = 1 << 13,
    DISKLIB_MAY_COMBINE = 1 << 14,
    DISKLIB_MAY_HAVE_DIGEST = 1 << 15,
    DISKLIB_MAY_HAVE_FILTERS = 1 << 16,
};
// False for numbers that are no type.
bool DiskLib_CreateTypeHas(DiskLibCreateType type, DiskLibTypeProperty property);

inline bool DiskLib_CreateTypeMayShrink(DiskLibCreateType type) {
    return DiskLib_CreateTypeHas(type, DISKLIB_MAY_SHRINK);
}
inline bool DiskLib_CreateTypeMayShrinkRedo(DiskLibCreateType type) {
    return DiskLib_CreateTypeHas(type, DISKLIB_MAY_SHRINK_REDO);
}
inline bool DiskLib_CreateTypeIsDeviceBacked(DiskLibCreateType type) {
    return DiskLib_CreateTypeHas(type, DISKLIB_IS_DEVICE_BACKED);
}

// The numbers are stored in the headers of legacy disks.
enum DiskLibAdapterType : uint32_t {
    DISKLIB_ADAPTER_UNKNOWN = 0,
    DISKLIB_ADAPTER_IDE = 1,
    DISKLIB_ADAPTER_BUSLOGIC = 2,
    DISKLIB_ADAPTER_LSILOGIC = 3,
    DISKLIB_ADAPTER_LEGACY_ZUL = 4,
    DISKLIB_ADAPTER_NONE = 5,  // valid, and recorded nowhere
};

constexpr bool DiskLib_IsValidAdapterType(uint32_t type) {
    return type >= DISKLIB_ADAPTER_IDE && type <= DISKLIB_ADAPTER_NONE;
}
const char* DiskLib_AdapterTypeName(DiskLibAdapterType type);           // null when it has none
DiskLibAdapterType DiskLib_AdapterTypeFromName(std::string_view name);  // without regard to case
