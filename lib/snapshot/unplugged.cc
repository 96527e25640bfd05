// Disks that were taken out of the machine. Nothing names their newest file any more, but it builds
// on files of snapshots, and a user who plugs the disk in again expects to find everything there.
#include <algorithm>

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
    for (const SnapshotChain& chain : session.unplugged) {
        for (auto link = chain.begin() + 1; link != chain.end(); ++link) {
            needed->emplace(*link, chain.front());
        }
    }
    const std::vector<SnapshotRecord>& snapshots = session.database.snapshots;
    for (auto record = snapshots.rbegin(); record != snapshots.rend(); ++record) {
        if (!File_Exists(session.Resolve(record->stateFile))) {
            continue;  // nobody can go back to it
        }
        for (const SnapshotDisk& disk : record->disks) {
            const std::string path = session.FindDisk(disk.fileName);
            SnapshotChain chain;
            // The links below a known one are known. One that can't be read is needed all the same.
            if (needed->emplace(path, "").second && File_Exists(path) &&
                !SnapshotGetChain(session, path, &chain).Failed()) {
                for (const std::string& link : chain) {
                    needed->emplace(link, "");
                }
            }
        }
    }
    return {};
}
