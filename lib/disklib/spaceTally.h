// Space that new files will need, and that existing ones use, by file system.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct DiskLibSpaceNeeded {
    std::string fileSystem;  // the device or share that is mounted
    std::string path;        // one of the files there
    uint64_t sectors;
};
using DiskLibSpaceNeededList = std::vector<DiskLibSpaceNeeded>;

// Only warns when the path's file system can't be found.
void DiskLibAddSpaceNeeded(DiskLibSpaceNeededList* list, const std::string& path, uint64_t sectors);

struct DiskLibSpaceUsed {
    std::string name;  // of a file system or a device
    uint64_t bytes;
};
using DiskLibSpaceUsedList = std::vector<DiskLibSpaceUsed>;

void DiskLibAddSpaceUsed(DiskLibSpaceUsedList* list, const std::string& name, uint64_t bytes);
void DiskLibMergeSpaceUsed(const DiskLibSpaceUsedList& from, DiskLibSpaceUsedList* into);

// Whether an object at the path could have that size.
bool DiskLibFSSupportsSize(const std::string& path, uint64_t bytes);
