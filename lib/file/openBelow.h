// Opening directories below another one, by paths that others can change meanwhile.
#pragma once

#include <string>

#include "lib/misc/descriptor.h"

// Opens the directory at `path` below `root`, "" for `root` itself, as a place for the *at calls
// (O_PATH). Nothing on the way may be a symbolic link or lead upwards: errno is then ELOOP or
// EXDEV. The descriptor is empty on failure.
Descriptor File_OpenDirectoryBelow(int root, const std::string& path);
