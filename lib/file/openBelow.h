// Opening files by paths that others can change meanwhile.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "lib/misc/descriptor.h"

// Opens the directory at `path` below `root`, "" for `root` itself, as a place for the *at calls
// (O_PATH). Nothing on the way may be a symbolic link or lead upwards: errno is then ELOOP or
// EXDEV. The descriptor is empty on failure.
Descriptor File_OpenDirectoryBelow(int root, const std::string& path);

enum class FileWalkKind { Missing, Link, Other };
// Called for each name that is looked up, with the directory where it is. An errno value other than
// 0 ends the walk with it; for a link, 0 means to follow it.
using FileWalkStep = std::function<int(int directory, const std::string& name, FileWalkKind kind)>;

// Where a path leads: `leaf` is no link and may be missing. It is "." where a path ends with one,
// with ".." or with a slash.
struct FileWalkEnd {
    Descriptor directory;  // O_PATH
    std::string leaf;
};

// Goes along `path` from the directory `start`, or from the root if it begins with a slash, like
// the kernel, but a name at a time. 0 or an errno value.
[[nodiscard]] int File_WalkPath(int start, std::string_view path, const FileWalkStep& step,
                                FileWalkEnd* end);
