// The named texts that a disk carries in its descriptors.
//
// A read asks the links from the top down, except for a few names that belong to one link; a write
// goes to the top link, whose descriptor is stored before the call returns unless that is deferred.
// A chain that was opened without its base can't know or shadow what its parents hold: strict calls
// answer PARTIALCHAIN then, except for the names that parents have no say in.
//
// Names and values that a descriptor can't hold (line ends, for one) are refused with INVAL. A
// write that fails leaves the database as it was.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/diskgeo/diskGeo.h"
#include "lib/disklib/diskLib.h"

enum class DiskLibDBRule { Lenient, Strict };
enum class DiskLibDBWrite { Now, Deferred };  // Deferred: with the next write, or the close

struct DiskLibDBEntry {
    std::string name;
    std::string value;
};

// A missing entry is no failure.
[[nodiscard]] DiskLibError DiskLib_DBGet(DiskLibHandle* handle, const std::string& name,
                                         DiskLibDBRule rule, std::optional<std::string>* value);
[[nodiscard]] DiskLibError DiskLib_DBGetStrict(DiskLibHandle* handle, const std::string& name,
                                               std::optional<std::string>* value);
// False, with `*value` untouched, unless the entry is a decimal number and nothing else.
bool DiskLib_DBGetUint(DiskLibHandle* handle, const std::string& name, uint32_t* value);
// Top link first; a name that several links hold is there several times.
std::vector<std::string> DiskLib_DBListNames(DiskLibHandle* handle);

[[nodiscard]] DiskLibError DiskLib_DBSet(DiskLibHandle* handle, const std::string& name,
                                         const std::string& value);
[[nodiscard]] DiskLibError DiskLibDBSet(DiskLibHandle* handle, const std::string& name,
                                        const std::string& value, DiskLibDBRule rule,
                                        DiskLibDBWrite write);
[[nodiscard]] DiskLibError DiskLib_DBRemove(DiskLibHandle* handle, const std::string& name);
[[nodiscard]] DiskLibError DiskLibDBRemove(DiskLibHandle* handle, const std::string& name,
                                           DiskLibDBWrite write);
// All or none, in one write.
[[nodiscard]] DiskLibError DiskLibDBEntriesSet(DiskLibHandle* handle,
                                               std::span<const DiskLibDBEntry> entries);
[[nodiscard]] DiskLibError DiskLibDBEntriesRemove(DiskLibHandle* handle,
                                                  std::span<const std::string> names);

// ---- Copying ---------------------------------------------------------------------------------

// Entries that a copy leaves out unless it is asked for them.
enum DiskLibDBCopyFlags : uint32_t {
    DISKLIB_COPY_THIN = 0x1,
    DISKLIB_COPY_IDENTITY = 0x2,  // the UUID, and what names a managed disk
    DISKLIB_COPY_DIGEST = 0x4,
    DISKLIB_COPY_NATIVE_PARENT = 0x8,
    DISKLIB_COPY_NATIVE_DELTA = 0x10,
    DISKLIB_COPY_OBJECT_PARENT = 0x20,
    DISKLIB_COPY_LINKED_CLONE = 0x40,
    DISKLIB_COPY_SIDECARS = 0x80,
    DISKLIB_COPY_FILTERS = 0x100,
    DISKLIB_COPY_DIRTY_FILTERS = 0x200,
};

[[nodiscard]] DiskLibError DiskLibDBCopyEntry(DiskLibHandle* source, DiskLibHandle* destination,
                                              const std::string& name, DiskLibDBRule rule,
                                              DiskLibDBWrite write);
[[nodiscard]] DiskLibError DiskLib_DBCopyAll(DiskLibHandle* source, DiskLibHandle* destination,
                                             DiskLibDBWrite write, uint32_t copyFlags);
[[nodiscard]] DiskLibError DiskLib_DBCopy(DiskLibHandle* source, DiskLibHandle* destination,
                                          uint32_t copyFlags);
// The write is deferred.
[[nodiscard]] DiskLibError DiskLib_CopySectorSizeKeys(DiskLibHandle* source,
                                                      DiskLibHandle* destination);

// ---- Lists in one entry ----------------------------------------------------------------------

// The items without surrounding white space, each once whatever its case.
std::vector<std::string> DiskLibDBSplitList(std::string_view list, char delimiter);

// The entry goes with its last item, and with an empty `item`.
enum class DiskLibListChange { Remove, Add };
[[nodiscard]] DiskLibError DiskLib_DBSetDelimited(DiskLibHandle* handle, DiskLibListChange change,
                                                  const std::string& name, char delimiter,
                                                  const std::string& item);

// ---- Properties that are kept there ----------------------------------------------------------

[[nodiscard]] DiskLibError DiskLib_GetAdapterType(DiskLibHandle* handle, DiskLibAdapterType* type);

enum class DiskLibGeometryKind { Physical, Bios };
// All zeros when the disk has no valid one.
DiskLibError DiskLib_GetGeometry(DiskLibHandle* handle, DiskLibGeometryKind kind,
                                 DiskGeometry* geometry);
[[nodiscard]] DiskLibError DiskLib_SetGeometry(DiskLibHandle* handle, DiskLibGeometryKind kind,
                                               const DiskGeometry& geometry,
                                               DiskLibDBRule rule = DiskLibDBRule::Strict,
                                               DiskLibDBWrite write = DiskLibDBWrite::Now);

// INVALIDDISK when the entry is neither "true" nor "false".
[[nodiscard]] DiskLibError DiskLib_IsDeletable(DiskLibHandle* handle, bool* deletable);

// Whether any I/O filter, or this one, has left the disk in a state that only it can read.
[[nodiscard]] DiskLibError DiskLibIsDirty(DiskLibHandle* handle, bool* dirty);
[[nodiscard]] DiskLibError DiskLibIsDirtyByFilter(DiskLibHandle* handle, std::string_view filter,
                                                  bool* dirty);

// In the spaced form of lib/uuid/uuid.h.
std::string DiskLib_GenerateUUID();
bool DiskLib_IsValidUUID(const std::string& text);
// Gives a base disk the UUID, or a new one for an empty text.
enum class DiskLibExistingUUID { Keep, Replace };
[[nodiscard]] DiskLibError DiskLib_AddUUID(const std::string& path, const std::string& uuid,
                                           DiskLibExistingUUID existing);
