// The names and properties of create types and adapters.
#include "lib/disklib/createType.h"

#include <iterator>
#include <string>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

// Answers questions about create types and adapters from two constant tables. The enum value is
// the index into its table, so going from a number to a name or property takes a bounds check and
// one array access, while going from a name to a number walks the table. Numbers without a type of
// their own still have a row, which keeps the later rows in place.
struct CreateType {
    // Used in both directions, returned for a type and matched against text. Changing a spelling
    // would make descriptors that hold the old one unreadable.
    const char* name;
    // DiskLibTypeProperty bits joined with OR. The highest is bit 16, so a 16-bit field would lose
    // it.
    uint32_t properties;
};

// A flag added here reaches each row that names kOrdinary. Rows such as fullDevice leave it out
// and list DISKLIB_MAY_BE_PARENT alone, without digest or filters.
constexpr uint32_t kOrdinary =
    DISKLIB_MAY_BE_PARENT | DISKLIB_MAY_HAVE_DIGEST | DISKLIB_MAY_HAVE_FILTERS;

// By number.
constexpr CreateType kCreateTypes[] = {
    {"", 0},
    {"custom", kOrdinary | DISKLIB_MAY_SHRINK | DISKLIB_MAY_SHRINK_REDO},
    {"monolithicSparse", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP |
                             DISKLIB_MAY_GROW | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT |
                             DISKLIB_MAY_SHRINK | DISKLIB_MAY_SHRINK_REDO |
                             DISKLIB_MAY_TRACK_CHANGES | DISKLIB_MAY_COMBINE},
    {"monolithicFlat", kOrdinary | DISKLIB_MAY_GROW | DISKLIB_OWNS_EXTENTS |
                           DISKLIB_IS_SINGLE_EXTENT | DISKLIB_IS_HOSTED_FLAT |
                           DISKLIB_MAY_TRACK_CHANGES | DISKLIB_MAY_COMBINE},
    {"legacySparse", kOrdinary | DISKLIB_IS_LEGACY | DISKLIB_IS_SPARSE |
                         DISKLIB_HAS_ALLOCATION_MAP | DISKLIB_OWNS_EXTENTS | DISKLIB_MAY_SHRINK},
    {"legacyPlain", kOrdinary | DISKLIB_IS_LEGACY | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_HOSTED_FLAT |
                        DISKLIB_HAS_NO_CONTENT_ID},
    {"legacySafeRaw", DISKLIB_IS_LEGACY | DISKLIB_IS_DEVICE_BACKED | DISKLIB_HAS_NO_CONTENT_ID |
                          DISKLIB_MAY_BE_PARENT},
    {"twoGbMaxExtentSparse", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP |
                                 DISKLIB_MAY_GROW | DISKLIB_OWNS_EXTENTS | DISKLIB_MAY_SHRINK |
                                 DISKLIB_MAY_SHRINK_REDO | DISKLIB_MAY_TRACK_CHANGES |
                                 DISKLIB_MAY_COMBINE},
    {"twoGbMaxExtentFlat", kOrdinary | DISKLIB_MAY_GROW | DISKLIB_OWNS_EXTENTS |
                               DISKLIB_IS_HOSTED_FLAT | DISKLIB_MAY_TRACK_CHANGES |
                               DISKLIB_MAY_COMBINE},
    {"fullDevice", DISKLIB_IS_DEVICE_BACKED | DISKLIB_MAY_BE_PARENT | DISKLIB_MAY_TRACK_CHANGES},
    {"partitionedDevice",
     DISKLIB_IS_DEVICE_BACKED | DISKLIB_MAY_BE_PARENT | DISKLIB_MAY_TRACK_CHANGES},
    {"klfs", kOrdinary | DISKLIB_MAY_GROW | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT |
                 DISKLIB_IS_KLFS | DISKLIB_MAY_TRACK_CHANGES},
    {"klfsSparse", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP |
                       DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT | DISKLIB_IS_KLFS |
                       DISKLIB_MAY_TRACK_CHANGES},
    {"klfsLegacy", kOrdinary | DISKLIB_IS_LEGACY | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_KLFS},
    {"klfsLegacySparse", kOrdinary | DISKLIB_IS_LEGACY | DISKLIB_IS_SPARSE |
                             DISKLIB_HAS_ALLOCATION_MAP | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_KLFS},
    {"", DISKLIB_IS_LEGACY | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_KLFS | DISKLIB_IS_DEVICE_BACKED |
             DISKLIB_MAY_BE_PARENT | DISKLIB_MAY_HAVE_FILTERS},
    {"klfsRawDeviceMap", DISKLIB_OWNS_EXTENTS | DISKLIB_IS_KLFS | DISKLIB_IS_DEVICE_BACKED |
                             DISKLIB_MAY_BE_PARENT | DISKLIB_MAY_TRACK_CHANGES |
                             DISKLIB_MAY_HAVE_FILTERS},
    {"klfsPassthroughRawDeviceMap",
     DISKLIB_OWNS_EXTENTS | DISKLIB_IS_KLFS | DISKLIB_IS_DEVICE_BACKED},
    {"", 0},
    {"klfsRaw", DISKLIB_IS_KLFS | DISKLIB_IS_DEVICE_BACKED},
    {"vpcFlat",
     kOrdinary | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT | DISKLIB_IS_HOSTED_FLAT},
    {"vpcSparse", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP |
                      DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT},
    {"streamOptimized", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP |
                            DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT | DISKLIB_MAY_SHRINK |
                            DISKLIB_MAY_SHRINK_REDO | DISKLIB_MAY_TRACK_CHANGES},
    {"parallels", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_OWNS_EXTENTS | DISKLIB_IS_HOSTED_FLAT},
    {"plugin", kOrdinary},
    {"", 0},
    {"seSparse", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP | DISKLIB_OWNS_EXTENTS |
                     DISKLIB_IS_SINGLE_EXTENT | DISKLIB_IS_KLFS | DISKLIB_MAY_SHRINK |
                     DISKLIB_MAY_SHRINK_REDO | DISKLIB_MAY_TRACK_CHANGES},
    {"zelkSparse", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP |
                       DISKLIB_OWNS_EXTENTS | DISKLIB_IS_SINGLE_EXTENT | DISKLIB_IS_KLFS |
                       DISKLIB_MAY_TRACK_CHANGES},
    {"vhdx", kOrdinary | DISKLIB_IS_SPARSE | DISKLIB_HAS_ALLOCATION_MAP | DISKLIB_OWNS_EXTENTS |
                 DISKLIB_IS_SINGLE_EXTENT},
};
// There are 29 rows for the numbers 0 to 28. This catches a missing or surplus row but not two
// rows in the wrong order. A new type needs its row at the index equal to its number.
static_assert(std::size(kCreateTypes) == DISKLIB_TYPE_INVALID);

// Indexed by DiskLibAdapterType. Slot 0 is null for DISKLIB_ADAPTER_UNKNOWN, and
// DISKLIB_ADAPTER_NONE, which is 5, lies just past the end and gets its null from the bounds
// check.
constexpr const char* kAdapterNames[] = {nullptr, "ide", "buslogic", "lsilogic", "legacyZUL"};

}  // namespace

const char* DiskLib_CreateTypeName(DiskLibCreateType type) {
    // The number may be anything, DISKLIB_TYPE_INVALID included. It is unsigned, so one comparison
    // covers the whole range.
    return type < std::size(kCreateTypes) ? kCreateTypes[type].name : "";
}

DiskLibCreateType DiskLib_CreateTypeFromName(std::string_view name) {
    // The index of the first match is the type: "KLFSSPARSE" stops at row 12 and gives
    // DISKLIB_TYPE_KLFS_SPARSE.
    for (uint32_t type = 0; type < std::size(kCreateTypes); type++) {
        if (StrUtil_EqualsNoCase(name, kCreateTypes[type].name)) {
            return static_cast<DiskLibCreateType>(type);
        }
    }
    // A string_view need not end in a null character, which %s relies on, hence the copy.
    Log("DISKLIB-LIB_CREATE   : Unknown type of disk '%s'\n", std::string(name).c_str());
    return DISKLIB_TYPE_INVALID;
}

bool DiskLib_CreateTypeHas(DiskLibCreateType type, DiskLibTypeProperty property) {
    // The range test comes first and keeps the table from being read out of bounds. Ask for one
    // property at a time: with several bits joined, one match would be enough for true. Monolithic
    // flat, for example, has DISKLIB_MAY_GROW but not DISKLIB_MAY_SHRINK.
    return type < std::size(kCreateTypes) && (kCreateTypes[type].properties & property) != 0;
}

const char* DiskLib_AdapterTypeName(DiskLibAdapterType type) {
    return type < std::size(kAdapterNames) ? kAdapterNames[type] : nullptr;
}

DiskLibAdapterType DiskLib_AdapterTypeFromName(std::string_view name) {
    // Starts at 1 because slot 0 holds a null pointer, which must not reach the comparison.
    for (uint32_t type = DISKLIB_ADAPTER_IDE; type < std::size(kAdapterNames); type++) {
        if (StrUtil_EqualsNoCase(name, kAdapterNames[type])) {
            return static_cast<DiskLibAdapterType>(type);
        }
    }
    // Unlike an unknown create type this is not logged. DiskLib_IsValidAdapterType rejects the
    // value.
    return DISKLIB_ADAPTER_UNKNOWN;
}
