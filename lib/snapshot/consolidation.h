// Combining the links of disks that no snapshot needs any more.
//
// A work item is a run of links that become one. Only the topmost may belong to a snapshot or be
// the machine's disk, and no other has a second child. A combine copies everything into the lowest;
// what has named the topmost then names that, and the others are deleted. The links below the file
// that a disk had at its first snapshot are left alone: another machine may have them, too.
//
//     std::optional<SnapshotWorkItem> item;
//     while (!Snapshot_ConsolidateWorkItemGet(machine, skip, &item).Failed() && item) {
//         error = Snapshot_ConsolidateWorkItem(machine, *item, progress);
//     }
//
// combines everything while the disks are closed. For a disk that is in use, the machine writes to
// a link above the run (Snapshot_BranchWorkItem), and opens the disk with
// Snapshot_WorkItemOpenDisk.
//
// Main thread. All calls but Snapshot_WorkItemOpenDisk, and those that only list, need the
// machine's disks closed.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/snapshot/snapshot.h"

struct SnapshotWorkItem {
    std::string node;        // "scsi0:0"; with `isCurrent` false that of the snapshot's disk
    bool isCurrent = false;  // the machine's disk has these links
    std::vector<std::string> links;  // of the whole disk, top first
    uint32_t firstLink = 0;          // the run
    uint32_t linkCount = 0;
    std::optional<KeySafeUserRing> ring;  // opens them

    const KeySafeUserRing* Keys() const { return ring ? &*ring : nullptr; }
};

// The first one of a disk that isn't to be skipped, the machine's own disks first; none when
// nothing is left to do.
SnapshotError Snapshot_ConsolidateWorkItemGet(const SnapshotMachine& machine,
                                              const std::set<std::string>& skippedNodes,
                                              std::optional<SnapshotWorkItem>* item);
SnapshotError Snapshot_GetConsolidateWorkItems(const SnapshotMachine& machine,
                                               std::vector<SnapshotWorkItem>* items);

// Gives the machine's disk a new top link, which belongs to no snapshot. The item is then out of
// date.
SnapshotError Snapshot_BranchWorkItem(const SnapshotMachine& machine, const SnapshotWorkItem& item);
// The same for one disk of the machine. UNKNOWNUID when there is none of that name.
SnapshotError Snapshot_BranchDisk(const SnapshotMachine& machine, const std::string& node);

// Opens the whole disk, with the links of the run writable. `flags` are those of the top link.
[[nodiscard]] DiskLibError Snapshot_WorkItemOpenDisk(const SnapshotWorkItem& item, uint32_t flags,
                                                     DiskLibHandle** handle);
// The run has been combined.
SnapshotError Snapshot_ConsolidateWorkItemDone(const SnapshotMachine& machine,
                                               const SnapshotWorkItem& item);
// Both.
SnapshotError Snapshot_ConsolidateWorkItem(const SnapshotMachine& machine,
                                           const SnapshotWorkItem& item,
                                           DiskLibProgressCallback progress);
// Every item, one after the other.
SnapshotError Snapshot_Consolidate(const SnapshotMachine& machine,
                                   DiskLibProgressCallback progress);
// Notes that nothing is left to do, unless there is.
SnapshotError Snapshot_OnlineConsolidateDone(const SnapshotMachine& machine);

struct SnapshotSpaceEstimate {
    std::string volumeName;  // the directory
    uint64_t bytesNeeded = 0;
    uint64_t bytesFreed = 0;
};
// Adds what the item takes. `handle` is the disk, if it is open; may be null.
SnapshotError Snapshot_EstimateWorkItemConsolidate(const SnapshotWorkItem& item,
                                                   DiskLibHandle* handle,
                                                   std::vector<SnapshotSpaceEstimate>* estimates);
