// The names of a disk's files, and the way from a child to its parent.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "lib/disklib/diskLibError.h"

// "user@host:path".
bool DiskLibIsNbdAddress(std::string_view path);
// That, or anything with "://": no file of this host.
bool DiskLibIsURI(std::string_view path);
// Without the tickets and passwords that an address may carry.
std::string DiskLibPathForLog(const std::string& path);

std::string DiskLibPathDirectory(std::string_view path);  // "." for a bare name
std::string DiskLibBaseName(std::string_view path);
// A name that a descriptor has recorded: a relative one starts from its directory.
std::string DiskLibPathBeside(std::string_view descriptorPath, const std::string& name);
// Whether the file, with symbolic links resolved, is in the descriptor's own directory. A
// descriptor may name any file of the host, and only these are deleted, renamed or lengthened with
// it.
bool DiskLibLiesBeside(const std::string& descriptorPath, const std::string& file);

// "a/disk.vuvu" with the tag "flat" is "a/disk-flat.vuvu".
std::string DiskLibExtentName(std::string_view path, std::string_view tag);
// With the tag "s" and the index 0 it is "a/disk-s001.vuvu".
std::string DiskLibExtentName(std::string_view path, std::string_view tag, uint32_t index);
// The files of a legacy sparse disk: index 0 is the path itself, 1 "a/disk-02.vuvu".
std::string DiskLibLegacyMemberName(std::string_view path, uint32_t index);

inline constexpr char DISKLIB_TAG_FLAT[] = "flat";
inline constexpr char DISKLIB_TAG_SPLIT_FLAT[] = "f";
inline constexpr char DISKLIB_TAG_SPLIT_SPARSE[] = "s";
inline constexpr char DISKLIB_TAG_PARTITION_TABLE[] = "pt";
inline constexpr char DISKLIB_TAG_DIGEST[] = "digest";

// What a child records of its parent: the bare name within one directory, else the full path.
[[nodiscard]] DiskLibError DiskLib_ParentHintForChild(const std::string& childPath,
                                                      const std::string& parentPath,
                                                      std::string* hint);
// And back. A relative hint needs the child's full path. The first form also resolves symbolic
// links.
[[nodiscard]] DiskLibError DiskLib_ResolveParentPath(const std::string& childPath,
                                                     const std::string& hint, std::string* path);
[[nodiscard]] DiskLibError DiskLib_ResolveParentPathNoFull(const std::string& childPath,
                                                           const std::string& hint,
                                                           std::string* path);

// FILEEXISTS when one of them is there.
[[nodiscard]] DiskLibError DiskLib_CheckFilesAbsent(std::span<const std::string> paths);

// Whether the path holds a disk, by the look of its first bytes.
bool DiskLib_CanOpenAsDisk(const std::string& path);
