// The entries of a disk's database that the library itself reads or writes.
#pragma once

// Entries are found by these strings, so a changed spelling would no longer match what existing
// disks have stored. The constants are arrays and not pointers, so sizeof counts the closing NUL
// too: 12 for "adapterType", which has 11 letters.
inline constexpr char DDB_ADAPTER_TYPE[] = "adapterType";
inline constexpr char DDB_HW_VERSION[] = "virtualHWVersion";
inline constexpr char DDB_TOOLS_VERSION[] = "toolsVersion";
inline constexpr char DDB_ENCODING[] = "encoding";
inline constexpr char DDB_UUID[] = "uuid";
inline constexpr char DDB_LONG_CONTENT_ID[] = "longContentID";
inline constexpr char DDB_DELETABLE_FLAG[] = "deletable";
inline constexpr char DDB_THIN_PROVISIONED[] = "thinProvisioned";
inline constexpr char DDB_GRAIN[] = "grain";
inline constexpr char DDB_LOGICAL_SECTOR_SIZE[] = "logicalSectorSize";
inline constexpr char DDB_PHYSICAL_SECTOR_SIZE[] = "physicalSectorSize";

// Keeps the three names of one geometry together, so that the same code can handle either of the
// two sets below. Both sets are initialised by position and the members share one type, so a
// swapped pair would still compile.
struct DiskLibGeometryNames {
    const char* cylinders;
    const char* heads;
    const char* sectors;
};
inline constexpr DiskLibGeometryNames DDB_GEOMETRY = {"geometry.cylinders", "geometry.heads",
                                                      "geometry.sectors"};
inline constexpr DiskLibGeometryNames DDB_BIOS_GEOMETRY = {
    "geometry.biosCylinders", "geometry.biosHeads", "geometry.biosSectors"};

// While links are being combined.
inline constexpr char DDB_ALTERNATE_PARENT_CID[] = "alternateParentCID";
inline constexpr char DDB_RESUME_CONSOLIDATE_SECTOR[] = "resumeConsolidateSector";
inline constexpr char DDB_CONSOLIDATE_DEST_FILENAME[] = "consolidateDestFileName";

inline constexpr char DDB_DIGEST_FILENAME[] = "digestFilename";
inline constexpr char DDB_DIGEST_TYPE[] = "digestType";
inline constexpr char DDB_IS_DIGEST[] = "isDigest";

// Snapshots that the storage takes by itself.
inline constexpr char DDB_NATIVE_PARENT_HINT[] = "nativeParentHint";
inline constexpr char DDB_NATIVE_PARENT_CID[] = "nativeParentCID";
inline constexpr char DDB_NATIVE_DELTA_BYTES[] = "nativeDeltaBytes";
inline constexpr char DDB_NATIVE_DELTA_IS_ESTIMATE[] = "nativeDeltaBytesIsEstimate";
inline constexpr char DDB_NATIVE_LINKED_CLONE_FLAG[] = "isNativeLinkedClone";
inline constexpr char DDB_NATIVE_UNMANAGED_CLONE[] = "nativeUnmanagedLinkedClone";
inline constexpr char DDB_NATIVE_COPY_PREPARE_ID[] = "nativeCopyPrepareID";
inline constexpr char DDB_OBJECT_PARENT_URI[] = "objectParentUri";
inline constexpr char DDB_ABANDONED_PARENT_URI[] = "abandonedNativeParentUri";
inline constexpr char DDB_IMMUTABLE_LENGTH[] = "immutableLength";

// Filters. A descriptor can't hold the last three.
inline constexpr char DDB_KM_FILTERS[] = "KMFilters";
inline constexpr char DDB_IOFILTERS_DIRTY[] = "iofilters.dirty";
// This is also how iofilters.dirty and iofilters.copy begin, so a comparison has to take in the
// whole name.
inline constexpr char DDB_IOFILTERS[] = "iofilters";
inline constexpr char DDB_IOFILTERS_COPY[] = "iofilters.copy";
inline constexpr char DDB_SIDECARS[] = "sidecars";

// Managed disks.
inline constexpr char DDB_FCD_PREFIX[] = "fcd.";
// Names with this prefix begin with DDB_FCD_PREFIX as well. Code that tells the two groups apart
// has to try the longer prefix first: "fcd.snap.1" matches both, "fcd.uuid" just the shorter one.
inline constexpr char DDB_FCD_SNAPSHOT_PREFIX[] = "fcd.snap.";
inline constexpr char DDB_FCD_UUID[] = "fcd.uuid";
