// The snapshot database, and the tree that clients see of it.
#include "lib/snapshot/snapshotInt.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <unordered_set>

#include "lib/config/configDB.h"
#include "lib/disklib/diskLib.h"
#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/snapshot/vmEncryptor.h"
#include "lib/string/strUtil.h"
#include "lib/user/msgList.h"

namespace {

const SnapshotConfigStore* configStore = nullptr;

// ---- The file ----------------------------------------------------------------------------------

constexpr const char* kPrefixes[] = {"snapshot", "baseDisk", "leftover"};

std::vector<int32_t> ParseUids(std::string_view text) {
    std::vector<int32_t> uids;
    int32_t uid;
    for (const char* at = text.data(); at < text.data() + text.size(); at++) {
        const auto [end, error] = std::from_chars(at, text.data() + text.size(), uid);
        if (error != std::errc()) {
            break;
        }
        uids.push_back(uid);
        at = end;
    }
    return uids;
}

std::string FormatUids(std::span<const int32_t> uids) {
    std::string text;
    for (const int32_t uid : uids) {
        text += (text.empty() ? "" : ",") + std::to_string(uid);
    }
    return text;
}

// Moves the database between its record and the dictionary; one function serves both directions, so
// that they can't differ.
class Mover {
  public:
    Mover(Dictionary* dict, bool save) : dict_(dict), save_(save) {}

    void Move(const std::string& name, int32_t* value) {
        if (save_) {
            Dictionary_SetInt32(dict_, *value, "%s", name.c_str());
        } else {
            *value = Dictionary_GetInt32(dict_, 0, "%s", name.c_str());
        }
    }
    void Move(const std::string& name, int64_t* value) {
        if (save_) {
            Dictionary_SetInt64(dict_, *value, "%s", name.c_str());
        } else {
            *value = Dictionary_GetInt64(dict_, 0, "%s", name.c_str());
        }
    }
    void Move(const std::string& name, bool* value) {
        if (save_) {
            Dictionary_SetBool(dict_, *value, "%s", name.c_str());
        } else {
            *value = Dictionary_GetBool(dict_, false, "%s", name.c_str());
        }
    }
    void Move(const std::string& name, std::string* value) {
        if (!save_) {
            *value = Dictionary_GetString(dict_, "", "%s", name.c_str()).value_or("");
        } else if (!value->empty()) {
            Dictionary_SetString(dict_, value->c_str(), "%s", name.c_str());
        }
    }
    void Move(const std::string& name, std::vector<int32_t>* uids) {
        std::string text = FormatUids(*uids);
        Move(name, &text);
        *uids = ParseUids(text);
    }
    void Move(const std::string& prefix, std::vector<std::string>* list) {
        for (size_t i = 0; !save_ || i < list->size(); i++) {
            std::string item = save_ ? (*list)[i] : "";
            Move(prefix + std::to_string(i), &item);
            if (item.empty()) {
                break;
            }
            if (!save_) {
                list->push_back(item);
            }
        }
    }

  private:
    Dictionary* const dict_;
    const bool save_;
};

void MoveRecord(Mover* mover, const std::string& prefix, SnapshotRecord* record) {
    auto type = static_cast<int32_t>(record->type);
    mover->Move(prefix + "uid", &record->uid);
    mover->Move(prefix + "parentUID", &record->parentUid);
    mover->Move(prefix + "displayName", &record->info.displayName);
    mover->Move(prefix + "description", &record->info.description);
    mover->Move(prefix + "clientFlags", &record->info.clientFlags);
    mover->Move(prefix + "type", &type);
    mover->Move(prefix + "createTime", &record->createTime);
    mover->Move(prefix + "backupManifest", &record->backupManifest);
    mover->Move(prefix + "clone", &record->clones);
    mover->Move(prefix + "tiers", &record->tiers);
    mover->Move(prefix + "stateFile", &record->stateFile);
    record->type = static_cast<SnapshotType>(type);
}

void MoveDatabase(Dictionary* dict, bool save, SnapshotDatabase* database) {
    Mover mover(dict, save);
    auto count = static_cast<int32_t>(database->snapshots.size());
    mover.Move("snapshot.lastUID", &database->lastUid);
    mover.Move("snapshot.currentUID", &database->currentUid);
    mover.Move("snapshot.unfinishedUID", &database->unfinishedUid);
    mover.Move("snapshot.needConsolidate", &database->needConsolidate);
    mover.Move("snapshot.mruItems", &database->mru);
    mover.Move("snapshot.count", &count);
    for (int32_t i = 0; i < count; i++) {
        const std::string prefix = "snapshot" + std::to_string(i) + ".";
        // The prefix is looked up in all of the file: only where a record has no number.
        if (!save && !Dictionary_IsDefined(dict, prefix + "uid")) {
            if (Dictionary_HasPrefix(dict, prefix)) {
                database->snapshots.emplace_back();  // which is no part of a tree
            }
            break;
        }
        SnapshotRecord& record = save ? database->snapshots[i] : database->snapshots.emplace_back();
        MoveRecord(&mover, prefix, &record);
        for (size_t j = 0; !save || j < record.disks.size(); j++) {
            const std::string diskPrefix = prefix + "disk" + std::to_string(j) + ".";
            SnapshotDisk disk = save ? record.disks[j] : SnapshotDisk();
            mover.Move(diskPrefix + "node", &disk.node);
            mover.Move(diskPrefix + "fileName", &disk.fileName);
            if (disk.node.empty()) {
                break;
            }
            if (!save) {
                record.disks.push_back(disk);
            }
        }
    }
    mover.Move("baseDisk", &database->baseDisks);
    mover.Move("leftover", &database->leftovers);
}

// A parent that the tree doesn't have, or a circle, would hang whoever walks it.
bool IsTree(const SnapshotDatabase& database) {
    std::unordered_set<int32_t> before = {0};  // a child is made after its parent
    return std::ranges::all_of(database.snapshots, [&](const SnapshotRecord& record) {
        return record.uid > 0 && record.uid <= database.lastUid &&
               before.contains(record.parentUid) && before.insert(record.uid).second;
    });
}

SnapshotError LoadDatabase(SnapshotSession* session) {
    session->databaseFile = Dictionary_Create();
    const std::string path = Snapshot_GetDatabasePath(session->machine);
    if (!File_Exists(path) || File_GetSize(path) == 0) {
        return {};
    }
    MsgList messages;
    if (!Dictionary_LoadAndUnlock(
            session->databaseFile.get(), path.c_str(), session->machine.keyLocator,
            session->dataFileRing ? &*session->dataFileRing : nullptr, &messages)) {
        MsgList_Log(messages);
        return {SNAPSHOT_E_DICTIONARY};
    }
    const int32_t count = Dictionary_GetInt32(session->databaseFile.get(), 0, "snapshot.count");
    if (count > int32_t{kMostSnapshots}) {
        Log("SNAPSHOT: '%s' has %d snapshots, more than %zu.\n", path.c_str(), count,
            kMostSnapshots);
        return {SNAPSHOT_E_MAXSNAPSHOTS};
    }
    MoveDatabase(session->databaseFile.get(), false, &session->database);
    if (!IsTree(session->database)) {
        Log("SNAPSHOT: The snapshots in '%s' are no tree.\n", path.c_str());
        return {SNAPSHOT_E_INCONSISTENT};
    }
    return {};
}

// ---- The configuration -------------------------------------------------------------------------

SnapshotError LoadConfig(SnapshotSession* session) {
    const std::string& path = session->machine.configPath;
    if (configStore != nullptr && configStore->path() == path) {
        session->store = configStore;
        session->config = configStore->clone();
        return session->config == nullptr ? SnapshotError{SNAPSHOT_E_CONFIG} : SnapshotError{};
    }
    if (!File_Exists(path)) {
        return {SNAPSHOT_E_NOTFOUND};
    }
    MsgList messages;
    session->config = Dictionary_Create();
    if (!Dictionary_LoadAndUnlock(session->config.get(), path.c_str(), session->machine.keyLocator,
                                  session->machine.ring, &messages)) {
        MsgList_Log(messages);
        return {SNAPSHOT_E_CONFIG};
    }
    return {};
}

SnapshotError LoadKeys(SnapshotSession* session) {
    std::optional<KeySafeUserRing> ancestors;
    if (VMEncryptor_GetDataFileKey(session->config.get(), VMDataFileKey::Current, nullptr,
                                   &session->dataFileRing) != VMEncryptorError::Success ||
        VMEncryptor_GetAncestorDataFileRings(session->config.get(), &ancestors,
                                             &session->diskRing) != VMEncryptorError::Success) {
        return {SNAPSHOT_E_CRYPTO};
    }
    return {};
}

bool HasIndependentDisks(const SnapshotSession& session) {
    return std::ranges::any_of(SnapshotListDisks(session),
                               [](const auto& disk) { return !disk.persistent; });
}

// Changes one snapshot.
template <typename Change>
SnapshotError ChangeSnapshot(const SnapshotMachine& machine, int32_t uid, const Change& change) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    SnapshotRecord* const record = session.database.Find(uid);
    if (record == nullptr) {
        return {SNAPSHOT_E_UNKNOWNUID};
    }
    change(&session.database, record);
    return SnapshotSaveDatabase(&session);
}

}  // namespace

bool Snapshot_Init(const SnapshotConfigStore* store) {
    configStore = store;
    return DiskLib_Init();
}

void Snapshot_Exit() { DiskLib_Exit(); }

SnapshotRecord* SnapshotDatabase::Find(int32_t uid) {
    const auto record = std::ranges::find(snapshots, uid, &SnapshotRecord::uid);
    return record == snapshots.end() ? nullptr : &*record;
}

std::string SnapshotSession::Setting(const char* name) const {
    return Dictionary_GetString(config.get(), "", "%s", name).value_or("");
}

std::string SnapshotSession::FindDisk(const std::string& fileName) const {
    const std::string searchPath = Setting("fileSearchPath");
    const std::string path =
        File_FindFileInSearchPath(
            fileName, (searchPath.empty() ? "." : searchPath) + ";" + workingDir, directory)
            .value_or(Resolve(fileName));
    return File_FullPath(path).value_or(path);
}

std::string SnapshotSession::Resolve(const std::string& fileName) const {
    return File_IsFullPath(fileName) ? fileName : File_PathJoin(directory, fileName);
}

std::string SnapshotSession::NameOf(const std::string& path) const {
    std::string parent;
    std::string name;
    File_GetPathName(path, &parent, &name);
    return parent == directory ? name : path;
}

std::string SnapshotSession::FindStateFile() const {
    const std::string name = Setting(kSnapshotStateFileKey);
    if (name.empty()) {
        return "";
    }
    const std::string path =
        File_FindFileInSearchPath(name,
                                  workingDir + ";" + Resolve(Setting("suspend.directory")) + ";" +
                                      Setting("fileSearchPath"),
                                  directory)
            .value_or(Resolve(name));
    return File_FullPath(path).value_or(path);
}

std::string Snapshot_GetDatabasePath(const SnapshotMachine& machine) {
    return File_ReplaceExtension(machine.configPath, ".vmsd", {".qev", ".cfg"});
}

SnapshotError SnapshotOpen(const SnapshotMachine& machine, SnapshotSession* session) {
    const std::optional<std::string> path = File_FullPath(machine.configPath);
    if (machine.configPath.empty() || !path) {
        return {SNAPSHOT_E_NOTFOUND};
    }
    session->machine = machine;
    session->machine.configPath = *path;
    File_GetPathName(*path, &session->directory, nullptr);
    SNAPSHOT_TRY(LoadConfig(session));
    SNAPSHOT_TRY(LoadKeys(session));
    const std::string workingDir = session->Resolve(session->Setting("workingDir"));
    session->workingDir = File_IsDirectory(workingDir)
                              ? File_FullPath(workingDir).value_or(session->directory)
                              : session->directory;
    return LoadDatabase(session);
}

SnapshotError SnapshotOpenForChange(const SnapshotMachine& machine, SnapshotSession* session) {
    SNAPSHOT_TRY(SnapshotOpen(machine, session));
    if (Dictionary_GetBool(session->config.get(), false, "config.readOnly") ||
        (session->store != nullptr && ConfigDB_GetBool(false, "config.readOnly"))) {
        return {SNAPSHOT_E_NOPERM};
    }
    return Dictionary_GetBool(session->config.get(), false, "templateVM")
               ? SnapshotError{SNAPSHOT_E_TEMPLATE}
               : SnapshotError{};
}

SnapshotError SnapshotSaveDatabase(SnapshotSession* session) {
    Dictionary* const dict = session->databaseFile.get();
    for (const char* prefix : kPrefixes) {
        Dictionary_UnsetByPrefix(dict, prefix);
    }
    MoveDatabase(dict, true, &session->database);
    if (Dictionary_IsEncrypted(dict) != session->dataFileRing.has_value() &&
        !Dictionary_Rekey(dict, session->dataFileRing ? &*session->dataFileRing : nullptr)) {
        return {SNAPSHOT_E_CRYPTO};
    }
    MsgList messages;
    const std::string path = Snapshot_GetDatabasePath(session->machine);
    File_UnlinkIfSymbolicLink(path);
    if (!Dictionary_WriteMsgs(dict, path, &messages)) {
        const int error = errno;
        MsgList_Log(messages);
        // Users hear of the one reason that they can do something about.
        return {error == ENOSPC || error == EDQUOT ? SNAPSHOT_E_NOSPACE : SNAPSHOT_E_DICTIONARY};
    }
    return {};
}

SnapshotError SnapshotChangeConfig(SnapshotSession* session,
                                   std::span<const SnapshotConfigStore::Setting> settings) {
    for (const auto& [name, value] : settings) {
        Dictionary_SetString(session->config.get(), value.c_str(), "%s", name.c_str());
    }
    const bool written =
        session->store != nullptr
            ? session->store->change(settings)
            : Dictionary_WriteLocked(session->config.get(), session->machine.configPath);
    return written ? SnapshotError{} : SnapshotError{SNAPSHOT_E_CONFIG};
}

SnapshotError SnapshotReplaceConfig(SnapshotSession* session, Dictionary* config) {
    const bool written = session->store != nullptr
                             ? session->store->replace(config)
                             : Dictionary_WriteLocked(config, session->machine.configPath);
    return written ? SnapshotError{} : SnapshotError{SNAPSHOT_E_CONFIG};
}

SnapshotError Snapshot_GetTree(const SnapshotMachine& machine, SnapshotTree* tree) {
    *tree = {};
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    const SnapshotDatabase& database = session.database;
    const auto indexOf = [&](int32_t uid) {
        const auto node = std::ranges::find(tree->nodes, uid, &SnapshotTree::Node::uid);
        return node == tree->nodes.end() ? SnapshotTree::kNone
                                         : static_cast<int>(node - tree->nodes.begin());
    };
    for (const SnapshotRecord& record : database.snapshots) {
        if (database.IsHalfMade(record)) {
            continue;
        }
        SnapshotTree::Node node = {
            .uid = record.uid,
            .displayName = record.info.displayName,
            .description = record.info.description,
            .backupManifest = record.backupManifest,
            .clones = record.clones,
            .type = record.type,
            .clientFlags = record.info.clientFlags,
            .tiers = record.tiers,
            .createTime = record.createTime,
            .parent = indexOf(record.parentUid),
        };
        for (const SnapshotDisk& disk : record.disks) {
            node.diskFiles.push_back(disk.fileName);
        }
        const auto index = static_cast<int>(tree->nodes.size());
        const auto sibling = std::ranges::find(tree->nodes.rbegin(), tree->nodes.rend(),
                                               node.parent, &SnapshotTree::Node::parent);
        if (sibling != tree->nodes.rend()) {
            sibling->nextSibling = index;
        } else if (node.parent != SnapshotTree::kNone) {
            tree->nodes[node.parent].firstChild = index;
        }
        tree->nodes.push_back(std::move(node));
    }
    tree->current = indexOf(database.currentUid);
    tree->helperUid = database.unfinishedUid;
    tree->mru = database.mru;
    tree->needConsolidate = database.needConsolidate;
    tree->hasIndependentDisks = HasIndependentDisks(session);
    return {};
}

SnapshotError Snapshot_SetInfo(const SnapshotMachine& machine, int32_t uid,
                               const SnapshotInfo& info,
                               const std::optional<std::vector<int32_t>>& tiers) {
    return ChangeSnapshot(machine, uid, [&](SnapshotDatabase*, SnapshotRecord* record) {
        record->info = info;
        record->tiers = tiers.value_or(record->tiers);
    });
}

SnapshotError Snapshot_PushMRU(const SnapshotMachine& machine, int32_t uid, int32_t maxItems) {
    if (uid <= 0 || maxItems <= 0) {
        return {SNAPSHOT_E_INVAL};
    }
    return ChangeSnapshot(machine, uid, [&](SnapshotDatabase* database, SnapshotRecord*) {
        std::vector<int32_t>& mru = database->mru;
        std::erase(mru, uid);
        mru.insert(mru.begin(), uid);
        mru.resize(std::min<size_t>(mru.size(), maxItems));
    });
}

SnapshotError Snapshot_SetBackupManifest(const SnapshotMachine& machine, int32_t uid,
                                         const std::string& fileName) {
    return ChangeSnapshot(machine, uid, [&](SnapshotDatabase*, SnapshotRecord* record) {
        record->backupManifest = fileName;
    });
}
