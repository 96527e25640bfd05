// Blocking files of the host that are still on their way.
//
// A drag out of the guest gives the host's desktop the names of files in a staging directory before
// the files are there. Hosts with the blocking file system have every program that opens one wait
// until the directory is unblocked. The file system is a FUSE program or an older kernel driver;
// each has a control device, to which directories are written:
//
//     FUSE     "a" or "d", then the path; reading gives an identity
//     driver   the path, with 98 or 99 as the length of the write
//
// Main thread.
#pragma once

#include <string>

#include "lib/misc/descriptor.h"

struct DnDBlockControl {
    Descriptor fd;          // empty: there is no such file system
    std::string blockRoot;  // where blocked directories are seen
    bool isFuse = false;
};

// False when the host has no blocking file system.
bool DnD_InitializeBlocking(DnDBlockControl* control);
// Takes a device that the caller has opened.
void DnD_SetupBlockingFromFd(Descriptor fd, DnDBlockControl* control);
bool DnD_UninitializeBlocking(DnDBlockControl* control);

// Without a device there is nothing to remove, and nothing can be added. errno tells of a failure.
[[nodiscard]] bool DnD_AddBlock(const DnDBlockControl& control, const std::string& directory);
bool DnD_RemoveBlock(const DnDBlockControl& control, const std::string& directory);
