// The host's mounts, as far as they show a directory in several places.
//
// The way up from a directory that the host has mounted a second time ("mount --bind") leads out of
// that mount, and not through the directories that really hold it. These calls find those.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "lib/misc/descriptor.h"

struct HgfsMount {
    int id;
    dev_t device;
    std::string root;   // the directory of the file system that is mounted
    std::string point;  // where
    bool isRemote;      // by its type: somebody else answers, or nobody
};

// In the order in which they were mounted. The kernel tells them without asking any file system.
std::vector<HgfsMount> HgfsMounts_Read();

// The first mount on the way to `path` whose file system is somewhere else, unless that is
// `device`. Null if there is none.
const HgfsMount* HgfsMounts_FindRemote(const std::vector<HgfsMount>& mounts,
                                       const std::string& path, dev_t device);

// Where directories that are mounted a second time really are, which is where a guest could move
// them. Those on other file servers than `device` are left out.
std::vector<std::string> HgfsMounts_FindSources(const std::vector<HgfsMount>& mounts, dev_t device);

// The directory that really holds this one, whichever mount it was opened by. Empty, with errno, on
// failure. The root is its own.
Descriptor HgfsMounts_OpenAbove(int directory);
