// What makeDisk does with disks that exist. Their machines are off, which the disks' locks make
// sure of. Calls print why they fail, and then leave everything as it was, also when they are
// interrupted.
#pragma once

#include <signal.h>

#include <cstdint>
#include <string>

#include "lib/disklib/diskLibError.h"

// A sparse file numbers its sectors with 32 bits, and its tables need some of them.
inline constexpr uint64_t kMaxSingleFileBytes = (2ull << 40) - (1ull << 30);

inline volatile sig_atomic_t interrupted;  // the user wants an end

// Prints a failure behind the file's name.
[[nodiscard]] bool Succeeded(DiskLibError error, const std::string& path);

// Refuses a disk on which others build, and one of a suspended machine, whose guest goes on with
// the size that it knows. A disk doesn't tell who builds on it: those of the machines beside it are
// looked at, and of `machine`, a configuration file, which is empty only if there is one beside it
// or nobody has written to the disk yet. An encrypted machine doesn't tell its disks and states
// either: then what is beside its file decides, and the user is told so.
[[nodiscard]] bool GrowDisk(const std::string& path, uint64_t bytes, const std::string& machine);

// What the disk shows through all its links. The image has holes where that is nothing.
[[nodiscard]] bool CopyToRawImage(const std::string& path, const std::string& imagePath);
