// What desktops give and take for files that are dragged or copied: lists of URIs, and directories
// that hold the files meanwhile.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// The next file of a list with a URI on each line ("file:///tmp/a%20b"), without the percent signs,
// and its scheme where it isn't "file". Moves `*index` to the line behind. Empty at the end, and
// where a line is none of these.
std::optional<std::string> DnD_UriListGetNextFile(std::string_view list, size_t* index);

// Below it each drag has a directory of its own.
inline constexpr char kDnDStagingRoot[] = "/tmp/ZorvanDnD/";
// Deletes all that is in the directory. True when there is none, or nothing is left.
bool DnD_ClearStagingDir(const std::string& directory);
// Users share the root of their staging directories, as they do /tmp.
bool DnD_IsSharedStagingDir(const std::string& directory);
bool DnD_MakeStagingDirShared(const std::string& directory);
bool DnD_IsStagingDirOwned(const std::string& directory);
bool DnD_MakeStagingDirPrivate(const std::string& directory);
