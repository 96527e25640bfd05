// Files and directories by path.
//
// Paths are UTF-8. Calls leave errno as the host set it, may be made on any thread and block as the
// host does. What goes wrong is logged, save where a missing file is a plain answer.
#pragma once

#include <optional>
#include <string>
#include <vector>

bool File_IsDirectory(const std::string& path);

// The names in a directory, in no particular order, without "." and "..". A name that isn't text
// in the host's encoding is logged and left out. Empty when the directory can't be read.
std::optional<std::vector<std::string>> File_ListDirectory(const std::string& directory);

// The canonical absolute path, links resolved as far as the path exists. Empty when the path is
// relative and the current directory is gone.
std::optional<std::string> File_FullPath(const std::string& path);

// Makes sure that every part of a path is a directory. What was created before a failure stays.
[[nodiscard]] bool File_CreateDirectoryHierarchy(const std::string& path);

enum class FileRotation {
    Shift,     // NAME-0.EXT is the newest copy; each rotation renames them all
    Renumber,  // the newest copy has the highest number; nothing else is renamed
};
// Moves a file out of the way to a numbered copy and deletes the oldest copies, so that `keep` are
// left; with 0 the file itself is deleted, below that nothing happens. Returns the file's new name;
// empty when there was no file or it couldn't be renamed.
std::optional<std::string> File_Rotate(const std::string& path, int keep, FileRotation rotation);

// The directory for the user's temporary files: private, shared by the user's processes, created
// when needed. With `useConfiguration` the preference "tmpDirectory" decides where it is.
std::optional<std::string> File_GetSafeTmpDir(bool useConfiguration);
