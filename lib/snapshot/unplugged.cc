// Disks that were taken out of the machine. Nothing names their newest file any more, but it builds
// on files of snapshots, and a user who plugs the disk in again expects to find everything there.
#include <algorithm>
#include <iterator>
#include <ranges>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/diskPath.h"
#include "lib/file/file.h"
#include "lib/snapshot/snapshotInt.h"
#include "lib/snapshot/vmEncryptor.h"

namespace {

// What the configuration and the database name, and where children of it would be.
struct NamedFiles {
    std::set<std::string> paths;
    std::set<std::string> stems;
    std::set<std::string> directories;

    void Add(const std::string& path) {
        paths.insert(path);
        stems.insert(SnapshotBaseDiskName(path));
        directories.insert(DiskLibPathDirectory(path));
    }
};

NamedFiles GetNamedFiles(const SnapshotSession& session) {
    NamedFiles named;
    const auto add = [&](const SnapshotDisk& disk) { named.Add(session.FindDisk(disk.fileName)); };
    std::ranges::for_each(SnapshotListDisks(session), add);
    for (const SnapshotRecord& record : session.database.snapshots) {
        std::ranges::for_each(record.disks, add);
    }
    for (const std::string& base : session.database.baseDisks) {
        named.Add(session.FindDisk(base));
    }
    named.directories.insert({session.directory, session.workingDir});
    for (const std::string& leftover : session.database.leftovers) {
        named.paths.insert(session.Resolve(leftover));
    }
    return named;
}

std::vector<std::string> ListOtherChildren(const NamedFiles& named) {
    std::vector<std::string> found;
    for (const std::string& directory : named.directories) {
        for (const std::string& name :
             File_ListDirectory(directory).value_or(std::vector<std::string>())) {
            const std::string path = File_PathJoin(directory, name);
            if (VMEncryptor_IsDiskName(name) && SnapshotIsChildDiskName(name) &&
                named.stems.contains(SnapshotBaseDiskName(path)) && !named.paths.contains(path)) {
                found.push_back(path);
            }
        }
    }
    return found;
}

// A child that nobody has written to, such as a dead process may leave, shows what is below it.
bool IsWritten(const SnapshotSession& session, const std::string& path) {
    DiskLibHandle* handle = nullptr;
    DiskLibInfo info;
    if (DiskLib_Failed(DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_RDONLY, session.DiskKeys(),
                                            &handle, &info))) {
        return true;
    }
    DiskLib_Close(handle);
    return info.contentID != info.parentContentID;
}

// Whether the machine has run on a snapshot's own file since, as after a user has combined the
// links by hand: the snapshot's state is gone then, and the machine's is the only one. The database
// is written after each change that snapshots make to disks.
bool HasLostItsState(const SnapshotSession& session, const std::string& path) {
    const int64_t saved = File_GetModTime(Snapshot_GetDatabasePath(session.machine));
    return saved >= 0 && File_GetModTime(path) > saved;
}

}  // namespace

void SnapshotFindUnpluggedDisks(SnapshotSession* session) {
    const SnapshotDatabase& database = session->database;
    session->unplugged.clear();
    if (database.baseDisks.empty()) {
        return;  // no snapshot has ever made a child
    }
    std::vector<std::string> others = ListOtherChildren(GetNamedFiles(*session));
    if (others.empty()) {
        return;
    }
    // If it fails, over a damaged snapshot for example, more files stay than need to.
    std::set<std::string> used;
    static_cast<void>(SnapshotGetUsedLinks(*session, &used));
    std::erase_if(others, [&](const std::string& path) { return used.contains(path); });
    std::vector<SnapshotChain> chains;
    for (const std::string& path : others) {
        SnapshotChain chain;
        if (!SnapshotGetChain(*session, path, &chain).Failed() &&
            std::ranges::any_of(database.baseDisks, [&](const std::string& base) {
                return std::ranges::find(chain, session->FindDisk(base)) != chain.end();
            })) {
            chains.push_back(std::move(chain));
        }
    }
    const auto isBelowAnother = [&](const SnapshotChain& chain) {
        return std::ranges::any_of(chains, [&](const SnapshotChain& other) {
            return std::find(other.begin() + 1, other.end(), chain.front()) != other.end();
        });
    };
    std::ranges::copy_if(chains, std::back_inserter(session->unplugged),
                         [&](const SnapshotChain& chain) { return !isBelowAnother(chain); });
}

SnapshotError SnapshotOpenToDelete(const SnapshotMachine& machine, SnapshotSession* session) {
    SNAPSHOT_TRY(SnapshotOpenForChange(machine, session));
    SnapshotFindUnpluggedDisks(session);
    return {};
}

SnapshotError Snapshot_GetNeededDisks(const SnapshotMachine& machine,
                                      std::map<std::string, std::string>* needed) {
    needed->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    SnapshotFindUnpluggedDisks(&session);
    std::ranges::sort(session.unplugged, std::ranges::greater(),
                      [](const SnapshotChain& chain) { return File_GetModTime(chain.front()); });
    std::map<std::string, std::string> newest;  // of the links below
    for (const SnapshotChain& chain : session.unplugged) {
        bool written = false;
        for (size_t i = 1; i < chain.size(); i++) {
            newest.emplace(chain[i], chain.front());
            written = written || IsWritten(session, chain[i - 1]);
            if (written) {
                needed->emplace(chain[i], chain.front());
            }
        }
    }
    std::set<std::string> parents;
    for (const SnapshotDisk& disk : SnapshotListDisks(session)) {
        SnapshotChain chain;
        if (!SnapshotGetChain(session, session.FindDisk(disk.fileName), &chain).Failed()) {
            std::ranges::copy(chain | std::views::drop(1), std::inserter(parents, parents.end()));
        }
    }
    const std::vector<SnapshotRecord>& snapshots = session.database.snapshots;
    for (auto record = snapshots.rbegin(); record != snapshots.rend(); ++record) {
        if (!File_Exists(session.Resolve(record->stateFile))) {
            continue;  // nobody can go back to it
        }
        for (const SnapshotDisk& disk : record->disks) {
            const std::string path = session.FindDisk(disk.fileName);
            if (needed->contains(path)) {
                continue;  // and so are the links below it
            }
            SnapshotChain chain;
            // One that can't be read is needed all the same.
            if (File_Exists(path) && !SnapshotGetChain(session, path, &chain).Failed()) {
                for (const std::string& link : chain | std::views::drop(1)) {
                    needed->emplace(link, newest[link]);
                }
            }
            if (parents.contains(path) || !HasLostItsState(session, path)) {
                needed->emplace(path, newest[path]);
            }
        }
    }
    return {};
}
