// Finding the links that can be combined, and what follows a combine.
#include "lib/snapshot/consolidation.h"

#include <algorithm>
#include <map>

#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/jobs/reparent.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/snapshot/snapshotInt.h"

namespace {

// All links of the machine and its snapshots, of which there can be hundreds, each on the one
// before.
struct Links {
    explicit Links(const SnapshotSession& session) : reader(session) {}

    SnapshotChainReader reader;
    struct Disk {
        std::string node;
        bool isCurrent;
        std::span<const std::string> chain;
    };
    std::vector<Disk> disks;  // the machine's, then those of the snapshots, the oldest first
    std::map<std::string, std::set<std::string>> children;
    std::set<std::string> ofSnapshots;  // the files that they name
    std::set<std::string> bases;
    std::set<std::string> pinned;  // of disks that no longer take part in snapshots
};

SnapshotError ReadLinks(const SnapshotSession& session, Links* links) {
    const auto add = [&](const SnapshotDisk& disk, bool isCurrent) -> SnapshotError {
        const std::string path = session.FindDisk(disk.fileName);
        if (!isCurrent) {
            links->ofSnapshots.insert(path);
        }
        std::span<const std::string> chain;
        if (!File_Exists(path)) {
            return {};
        }
        SNAPSHOT_TRY(links->reader.Get(path, &chain));
        for (size_t i = 1; i < chain.size(); i++) {
            if (!links->children[chain[i]].insert(chain[i - 1]).second) {
                break;  // those below it are known, too
            }
        }
        links->disks.push_back({disk.node, isCurrent, chain});
        return {};
    };
    for (const SnapshotConfiguredDisk& disk : SnapshotListDisks(session)) {
        if (disk.persistent && !disk.shared) {
            SNAPSHOT_TRY(add(disk, true));
        } else if (const std::string path = session.FindDisk(disk.fileName); File_Exists(path)) {
            std::span<const std::string> chain;
            SNAPSHOT_TRY(links->reader.Get(path, &chain));
            links->pinned.insert(chain.begin(), chain.end());
        }
    }
    for (const SnapshotChain& chain : session.unplugged) {
        links->pinned.insert(chain.begin(), chain.end());
    }
    const auto numCurrent = static_cast<ptrdiff_t>(links->disks.size());
    const std::vector<SnapshotRecord>& snapshots = session.database.snapshots;
    for (auto record = snapshots.rbegin(); record != snapshots.rend(); ++record) {
        for (const SnapshotDisk& disk : record->disks) {
            SNAPSHOT_TRY(add(disk, false));
        }
    }
    std::reverse(links->disks.begin() + numCurrent, links->disks.end());
    for (const std::string& base : session.database.baseDisks) {
        links->bases.insert(session.FindDisk(base));
    }
    return {};
}

SnapshotError FindItems(const SnapshotSession& session, std::vector<SnapshotWorkItem>* items) {
    items->clear();
    Links links(session);
    SNAPSHOT_TRY(ReadLinks(session, &links));
    std::set<std::string> seen;
    for (const Links::Disk& disk : links.disks) {
        const std::span<const std::string> chain = disk.chain;
        const size_t base =
            std::ranges::find_if(chain,
                                 [&](const auto& link) { return links.bases.contains(link); }) -
            chain.begin();
        if (base == chain.size()) {
            continue;
        }
        // A run that another disk has had is followed by the same ones.
        for (size_t first = 0; first < base && seen.insert(chain[first]).second;) {
            size_t next = first + 1;
            while (next <= base && !links.pinned.contains(chain[next]) &&
                   !links.ofSnapshots.contains(chain[next]) &&
                   links.children[chain[next]].size() == 1) {
                next++;
            }
            if (next - first > 1) {
                items->push_back({.node = disk.node,
                                  .isCurrent = disk.isCurrent,
                                  .links = {chain.begin(), chain.end()},
                                  .firstLink = static_cast<uint32_t>(first),
                                  .linkCount = static_cast<uint32_t>(next - first),
                                  .ring = session.diskRing});
            }
            first = next;
        }
    }
    return {};
}

SnapshotError Finish(SnapshotSession* session, const SnapshotWorkItem& item) {
    Links links(*session);
    SNAPSHOT_TRY(ReadLinks(*session, &links));
    const std::string& top = item.links[item.firstLink];
    const std::string& lowest = item.links[item.firstLink + item.linkCount - 1];
    SnapshotDatabase& database = session->database;
    const std::string name = session->NameOf(lowest);
    for (SnapshotRecord& record : database.snapshots) {
        for (SnapshotDisk& disk : record.disks) {
            if (session->FindDisk(disk.fileName) == top) {
                disk.fileName = name;
            }
        }
    }
    for (uint32_t i = 0; i + 1 < item.linkCount; i++) {
        database.leftovers.push_back(session->NameOf(item.links[item.firstLink + i]));
    }
    // Both show the same now, so that everything can change over one by one.
    SNAPSHOT_TRY(SnapshotSaveDatabase(session));
    for (const std::string& child : links.children[top]) {
        const DiskLibError error = DiskLib_Reparent(child, lowest, session->DiskKeys());
        if (DiskLib_Failed(error)) {
            return Snapshot_ErrFromDiskLib(error);
        }
    }
    for (const SnapshotConfiguredDisk& disk : SnapshotListDisks(*session)) {
        if (session->FindDisk(disk.fileName) == top) {
            SNAPSHOT_TRY(
                SnapshotChangeConfig(session, SnapshotDiskSettings({{{disk.node, name}}})));
        }
    }
    SnapshotDeleteLeftovers(session);
    return {};
}

SnapshotError Branch(const SnapshotMachine& machine, const std::string& node) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpenToDelete(machine, &session));
    const std::vector<SnapshotConfiguredDisk> disks = SnapshotListDisks(session);
    const auto disk = std::ranges::find(disks, node, &SnapshotConfiguredDisk::node);
    if (disk == disks.end()) {
        return {SNAPSHOT_E_NOTFOUND};
    }
    if (!disk->persistent || disk->shared) {
        return {disk->shared ? SNAPSHOT_E_SHAREDDISK : SNAPSHOT_E_INDEPDISK};
    }
    // Without a base below it, no consolidation would ever combine the new link.
    SNAPSHOT_TRY(SnapshotNoteBaseDisks(&session, {{*disk}}));
    session.database.leftovers.push_back(SnapshotNextChild(session, *disk));
    SNAPSHOT_TRY(SnapshotSaveDatabase(&session));
    std::vector<SnapshotDisk> children;
    SNAPSHOT_TRY(SnapshotCreateChildren(&session, {{*disk}}, &children));
    const SnapshotError error = SnapshotChangeConfig(&session, SnapshotDiskSettings(children));
    if (error.Failed()) {
        SnapshotDeleteDisks(session, children);
        return error;
    }
    std::erase(session.database.leftovers, children.front().fileName);
    SNAPSHOT_TRY(SnapshotUpdateNeedConsolidate(&session));
    return SnapshotSaveDatabase(&session);
}

}  // namespace

SnapshotError SnapshotUpdateNeedConsolidate(SnapshotSession* session) {
    std::vector<SnapshotWorkItem> items;
    SNAPSHOT_TRY(FindItems(*session, &items));
    session->database.needConsolidate = !items.empty();
    if (items.empty() && session->database.snapshots.empty()) {
        // Disks that are plugged in again are to be combined then.
        std::erase_if(session->database.baseDisks, [&](const std::string& base) {
            return std::ranges::none_of(session->unplugged, [&](const SnapshotChain& chain) {
                return std::ranges::find(chain, session->FindDisk(base)) != chain.end();
            });
        });
    }
    return {};
}

SnapshotError Snapshot_GetConsolidateWorkItems(const SnapshotMachine& machine,
                                               std::vector<SnapshotWorkItem>* items) {
    items->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    SnapshotFindUnpluggedDisks(&session);
    return FindItems(session, items);
}

SnapshotError Snapshot_ConsolidateWorkItemGet(const SnapshotMachine& machine,
                                              const std::set<std::string>& skippedNodes,
                                              std::optional<SnapshotWorkItem>* item) {
    item->reset();
    SnapshotSession session;
    std::vector<SnapshotWorkItem> items;
    SNAPSHOT_TRY(SnapshotOpenToDelete(machine, &session));
    SNAPSHOT_TRY(FindItems(session, &items));
    std::erase_if(items,
                  [&](const SnapshotWorkItem& each) { return skippedNodes.contains(each.node); });
    const std::set<std::string> missing = SnapshotListMissingDisks(session);
    const auto found = std::ranges::find_if(items, [&](const SnapshotWorkItem& each) {
        return !missing.contains(SnapshotBaseDiskName(each.links.front()));
    });
    if (found != items.end()) {
        *item = std::move(*found);
    } else if (!items.empty()) {
        Log("SNAPSHOT: A snapshot lacks its disk, which may need the links of '%s'.\n",
            items.front().links.front().c_str());
        return {SNAPSHOT_E_NOTFOUND};
    }
    return {};
}

SnapshotError Snapshot_BranchWorkItem(const SnapshotMachine& machine,
                                      const SnapshotWorkItem& item) {
    return item.isCurrent ? Branch(machine, item.node) : SnapshotError{SNAPSHOT_E_INVAL};
}

SnapshotError Snapshot_BranchDisk(const SnapshotMachine& machine, const std::string& node) {
    return Branch(machine, node);
}

DiskLibError Snapshot_WorkItemOpenDisk(const SnapshotWorkItem& item, uint32_t flags,
                                       DiskLibHandle** handle) {
    *handle = nullptr;
    const uint32_t end = item.firstLink + item.linkCount;
    flags = (flags & ~(OPEN_PARENT | OPEN_FIRST_PARENT_RW)) | OPEN_REPAIR;
    std::unique_ptr<DiskLibHandle> chain;
    for (size_t i = std::min<size_t>(end + 1, item.links.size()); i-- > 0;) {
        // What is below the run is opened with its parents, and all else link by link.
        const bool writable = i == 0 || (i >= item.firstLink && i < end);
        DiskLibHandle* link = nullptr;
        DiskLibError error = DiskLib_Open(
            item.links[i],
            flags | (writable ? 0 : uint32_t{OPEN_RDONLY}) | (i == end ? uint32_t{OPEN_PARENT} : 0),
            item.Keys(), &link);
        std::unique_ptr<DiskLibHandle> opened(link);
        if (!DiskLib_Failed(error) && chain != nullptr) {
            error = DiskLib_Attach(chain.release(), opened.get());
        }
        if (DiskLib_Failed(error)) {
            return error;
        }
        chain = std::move(opened);
    }
    *handle = chain.release();
    return DISKLIB_SUCCESS;
}

SnapshotError Snapshot_ConsolidateWorkItemDone(const SnapshotMachine& machine,
                                               const SnapshotWorkItem& item) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpenToDelete(machine, &session));
    return Finish(&session, item);
}

SnapshotError Snapshot_ConsolidateWorkItem(const SnapshotMachine& machine,
                                           const SnapshotWorkItem& item,
                                           DiskLibProgressCallback progress) {
    DiskLibHandle* disk;
    DiskLibError error = Snapshot_WorkItemOpenDisk(item, OPEN_LOCK, &disk);
    if (!DiskLib_Failed(error)) {
        error = DiskLib_Combine(disk, item.firstLink, item.linkCount, progress);
        error = DiskLib_FirstError(error, DiskLib_Close(disk));
    }
    return DiskLib_Failed(error) ? Snapshot_ErrFromDiskLib(error)
                                 : Snapshot_ConsolidateWorkItemDone(machine, item);
}

SnapshotError Snapshot_Consolidate(const SnapshotMachine& machine,
                                   DiskLibProgressCallback progress) {
    for (;;) {
        std::optional<SnapshotWorkItem> item;
        SNAPSHOT_TRY(Snapshot_ConsolidateWorkItemGet(machine, {}, &item));
        if (!item) {
            return Snapshot_OnlineConsolidateDone(machine);
        }
        SNAPSHOT_TRY(Snapshot_ConsolidateWorkItem(machine, *item, progress));
    }
}

SnapshotError Snapshot_OnlineConsolidateDone(const SnapshotMachine& machine) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpenToDelete(machine, &session));
    SNAPSHOT_TRY(SnapshotUpdateNeedConsolidate(&session));
    return SnapshotSaveDatabase(&session);
}

SnapshotError Snapshot_EstimateWorkItemConsolidate(const SnapshotWorkItem& item,
                                                   DiskLibHandle* handle,
                                                   std::vector<SnapshotSpaceEstimate>* estimates) {
    std::unique_ptr<DiskLibHandle> opened;
    DiskLibError error = DISKLIB_SUCCESS;
    if (handle == nullptr) {
        error = DiskLib_Open(item.links.front(), OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY, item.Keys(),
                             &handle);
        opened.reset(handle);
    }
    uint64_t needed = 0;
    DiskExtentSizeInfo freed;
    if (!DiskLib_Failed(error)) {
        error = DiskLib_SpaceNeededForCombine(handle, item.firstLink, item.linkCount,
                                              DiskLibEstimate::Quick, {}, &needed);
    }
    if (!DiskLib_Failed(error)) {
        error = DiskLib_GetSpaceUsed(handle, item.firstLink, item.linkCount - 1, &freed);
    }
    if (DiskLib_Failed(error)) {
        return Snapshot_ErrFromDiskLib(error);
    }
    const std::string volume = DiskLibPathDirectory(item.links[item.firstLink]);
    auto estimate = std::ranges::find(*estimates, volume, &SnapshotSpaceEstimate::volumeName);
    if (estimate == estimates->end()) {
        estimate = estimates->insert(estimate, {.volumeName = volume});
    }
    estimate->bytesNeeded += needed;
    estimate->bytesFreed += freed.allocatedBytes;
    return {};
}
