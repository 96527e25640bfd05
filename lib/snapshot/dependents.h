// Who relies on the file of a disk. The disk doesn't tell: a machine's snapshots put its new disks
// beside the old ones or beside the machine's file, which may have moved since.
#pragma once

#include <span>
#include <string>
#include <vector>

// The files of machines beside the disk and beside the file to which it leads if it is a link, and
// `known` ones, which come first; with where each of these has moved.
std::vector<std::string> Snapshot_FindMachinesOf(const std::string& diskPath,
                                                 std::span<const std::string> known);

// What builds on the disk, over any number of others. Looked for beside the disk, beside the
// machines' files, and among their disks and those of their snapshots.
enum class SnapshotDependents {
    All,
    WithData,  // that was written since, and is lost when somebody writes to the disk itself
};
// Empty when there is none, but for `except`, a full path, and what builds on that.
std::string Snapshot_FindDependentOf(const std::string& diskPath,
                                     std::span<const std::string> machines,
                                     SnapshotDependents which, const std::string& except = "");
