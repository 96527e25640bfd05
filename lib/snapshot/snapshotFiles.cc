// The files of a machine beside its disks: state files, NVRAM, and what is left to delete.
#include <algorithm>

#include "lib/checkpointdumper/dumperStorage.h"
#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/log/log.h"
#include "lib/snapshot/dependents.h"
#include "lib/snapshot/snapshotInt.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/snapshot/vmEncryptor.h"

namespace {

constexpr DumperKey kConfigItem = {"config"};
constexpr DumperKey kNvramItem = {"nvram"};
constexpr uint64_t kMaxItemBytes = 16 << 20;

bool WriteBlock(Dumper* dumper, DumperKey key, std::string_view data) {
    if (!Dumper_BeginWriteBlock(dumper, key, data.size(), 0)) {
        return false;
    }
    Dumper_WriteBlockData(dumper, data.data(), data.size());
    return Dumper_EndWriteBlock(dumper);
}

bool ReadBlock(Dumper* dumper, DumperKey key, std::string* data) {
    uint64_t size = kDumperAnySize;
    if (!Dumper_HasItem(dumper, key) || !Dumper_BeginReadBlock(dumper, key, &size)) {
        return false;
    }
    bool read = size <= kMaxItemBytes;
    if (read) {
        data->resize(size);
        read = Dumper_ReadBlockData(dumper, data->data(), size);
    }
    Dumper_EndBlock(dumper);
    return read;
}

// That of a running guest is in the state file, or in one beside it.
bool HasMemory(Dumper* dumper, const std::string& path) {
    if (!Dumper_BeginReadGroup(dumper, "memory")) {
        return true;  // no guest was running
    }
    const bool isInside = Dumper_HasItem(dumper, {"Memory", 0, 0});
    Dumper_EndReadGroup(dumper);
    return isInside || File_Exists(Snapshot_MemFileName(path));
}

SnapshotError ErrorOf(const Dumper* dumper) {
    const uint64_t code = Dumper_GetErrorCode(dumper);
    return code == 0 || code >= kDumperCorruption
               ? SnapshotError{SNAPSHOT_E_DUMPER}
               : Snapshot_ErrFromObjLib(static_cast<ObjLibError>(code));
}

std::string NvramPath(const SnapshotSession& session) {
    const std::string name = session.Setting("nvram");
    return session.Resolve(name.empty() ? "nvram" : name);
}

SnapshotError SaveConfig(const SnapshotSession& session, Dumper* dumper) {
    std::string config;
    if (!Dictionary_WriteToBuffer(session.config.get(), DictionaryEncrypt::No, &config)) {
        return {SNAPSHOT_E_CONFIG};
    }
    bool written = WriteBlock(dumper, kConfigItem, config);
    Dictionary_Wipe(&config);
    const std::string nvramPath = NvramPath(session);
    if (File_Exists(nvramPath)) {
        const std::optional<std::string> nvram = SnapshotReadFile(nvramPath);
        if (!nvram) {
            return {SNAPSHOT_E_NONVRAM};
        }
        written = written && WriteBlock(dumper, kNvramItem, *nvram);
    }
    return written ? SnapshotError{} : SnapshotError{SNAPSHOT_E_DUMPER};
}

void AddExisting(const std::string& path, std::vector<std::string>* paths) {
    if (File_Exists(path)) {
        paths->push_back(path);
    }
}

bool Delete(const SnapshotSession& session, const std::string& path) {
    if (VMEncryptor_IsDiskName(path) && !File_IsSymbolicLink(path)) {
        const DiskLibError error = DiskLib_Unlink(path, session.DiskKeys());
        if (!DiskLib_Failed(error)) {
            return true;
        }
        Log("SNAPSHOT: Can't delete the disk '%s': %s.\n", path.c_str(), DiskLib_Err2String(error));
        if (error == DiskLib_MakeErrorFromFileIO(FIO_LOCK_FAILED)) {
            return false;
        }
        // A process that died while it made the disk has left something that is none yet.
    }
    if (File_UnlinkIfExists(path) != 0) {
        return false;
    }
    // A process that died while it wrote the guest's memory has left its lock.
    static_cast<void>(FileLock_RemoveLockDirectory(path, nullptr, nullptr));
    return true;
}

// A disk's digest is made before it and deleted after it, so that it may be there alone.
bool DeleteWithDigest(const SnapshotSession& session, const std::string& path) {
    if (File_Exists(path) && !Delete(session, path)) {
        return false;
    }
    const std::string digest = DiskLib_DigestFileName(path);
    return !VMEncryptor_IsDiskName(path) || !File_Exists(digest) || Delete(session, digest);
}

// ---- Whose a file is ----------------------------------------------------------------------------
//
// A machine may come from elsewhere, and its settings and its database can name any file of its new
// user's. So only such files are deleted as snapshots make, and only where they make them; and none
// that may belong to another machine, whose directory this one can name as its own workingDir.

constexpr std::string_view kStateExtensions[] = {".vmsn", ".vmss", ".vmem"};

bool IsStateName(const std::string& name) {
    return std::ranges::any_of(
        kStateExtensions, [&](std::string_view extension) { return name.ends_with(extension); });
}

// As this machine names its states and the children of its disks.
bool IsNamedLikeOurs(const SnapshotSession& session, const std::set<std::string>& links,
                     const std::string& name) {
    if (VMEncryptor_IsDiskName(name)) {
        const auto isOfThatDisk = [base = SnapshotBaseDiskName(name)](const std::string& disk) {
            return SnapshotBaseDiskName(disk) == base;
        };
        return std::ranges::any_of(links, isOfThatDisk) ||
               std::ranges::any_of(session.database.baseDisks, isOfThatDisk);
    }
    std::string ours;
    File_GetPathName(File_DropExtension(session.machine.configPath), nullptr, &ours);
    return IsStateName(name) && (name.starts_with(ours + "-") || name.starts_with(ours + "."));
}

// Whether another machine's configuration or database is there that names the file, or that can't
// be read.
bool IsNamedByAnother(const SnapshotSession& session, const std::string& directory,
                      const std::string& name) {
    const std::string stem = File_DropExtension(name) + ".";  // of a state and its memory
    const std::vector<std::string> neighbours =
        File_ListDirectory(directory).value_or(std::vector<std::string>());
    return std::ranges::any_of(neighbours, [&](const std::string& neighbour) {
        const std::string path = File_PathJoin(directory, neighbour);
        if ((!neighbour.ends_with(".qev") && !neighbour.ends_with(".vmsd")) ||
            File_IsSameFile(path, session.machine.configPath) ||
            File_IsSameFile(path, Snapshot_GetDatabasePath(session.machine))) {
            return false;
        }
        const std::optional<std::string> text = SnapshotReadFile(path);
        return !text || text->find(stem) != text->npos ||
               text->find("encryption.data") != text->npos;
    });
}

// A link in the middle of another machine's chain is named by nothing but the disk above it.
bool IsBuiltOnElsewhere(const SnapshotSession& session, const std::string& path) {
    return VMEncryptor_IsDiskName(path) && DiskLibPathDirectory(path) != session.directory &&
           !Snapshot_FindDependentOf(path, {}, SnapshotDependents::All).empty();
}

bool IsSnapshotFile(const SnapshotSession& session, const std::set<std::string>& links,
                    const std::string& path) {
    std::string directory;
    std::string name;
    File_GetPathName(path, &directory, &name);
    const bool isKnownKind = VMEncryptor_IsDiskName(name)
                                 ? SnapshotIsChildDiskName(name)
                                 : name.find("nvram") != std::string::npos || IsStateName(name);
    if (!isKnownKind) {
        return false;
    }
    const bool isNamedLikeOurs = IsNamedLikeOurs(session, links, name);
    if (directory == session.directory) {
        return isNamedLikeOurs || !IsNamedByAnother(session, directory, name);
    }
    const bool isPlaceForOurs =
        directory == session.workingDir || std::ranges::any_of(links, [&](const std::string& link) {
            return DiskLibPathDirectory(link) == directory;
        });
    return isPlaceForOurs && isNamedLikeOurs && !IsNamedByAnother(session, directory, name);
}

}  // namespace

std::optional<std::string> SnapshotReadFile(const std::string& path) {
    FileIODescriptor file;
    const int64_t size = File_GetSize(path);
    if (size < 0 || static_cast<uint64_t>(size) > kMaxItemBytes ||
        FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        return std::nullopt;
    }
    std::string contents(size, '\0');
    return FileIO_Read(file, contents.data(), contents.size()) == FIO_SUCCESS
               ? std::optional(contents)
               : std::nullopt;
}

bool SnapshotWriteNewFile(const std::string& path, std::string_view contents) {
    constexpr mode_t kOwnerOnly = 0600;
    FileIODescriptor file;
    const bool written =
        FileIO_Create(&file, path, FIO_WRITE, FIO_ACT_CREATE_NEW, kOwnerOnly) == FIO_SUCCESS &&
        FileIO_Write(file, contents.data(), contents.size()) == FIO_SUCCESS &&
        FileIO_Sync(file) == FIO_SUCCESS;
    File_SyncDirectoryOf(path);
    return written;
}

std::string SnapshotNewStateFile(const SnapshotSession& session, int32_t uid) {
    std::string name;
    File_GetPathName(File_DropExtension(session.machine.configPath), nullptr, &name);
    return File_PathJoin(session.workingDir, name + "-Snapshot" + std::to_string(uid) + ".vmsn");
}

SnapshotError SnapshotWriteStateFile(SnapshotSession* session, const std::string& path) {
    const DumperPtr dumper = Dumper_Create(
        Dumper_OpenDefault, session->dataFileRing ? &*session->dataFileRing : nullptr);
    if (!Dumper_BeginSaveDefault(dumper.get(), 1, path)) {
        return ErrorOf(dumper.get());
    }
    SnapshotError error = {SNAPSHOT_E_DUMPER};
    if (Dumper_BeginWriteGroup(dumper.get(), kSnapshotCheckpointGroup)) {
        error = SaveConfig(*session, dumper.get());
        Dumper_EndWriteGroup(dumper.get());
    }
    if (error.Failed()) {
        Dumper_SetComplete(dumper.get(), false);
    }
    const bool ended = Dumper_EndSave(dumper.get(), 1);
    if (error.type == SNAPSHOT_E_DUMPER || (!ended && !error.Failed())) {
        error = ErrorOf(dumper.get());
    }
    if (error.Failed()) {
        File_UnlinkIfExists(path);
    }
    return error;
}

SnapshotError SnapshotReadStateFile(const SnapshotSession& session, const std::string& path,
                                    SnapshotSavedConfig* saved) {
    std::optional<KeySafeUserRing> ring = session.diskRing;
    const DumperPtr dumper = Dumper_Create(Dumper_OpenDefault, ring ? &*ring : nullptr);
    if (const DumperError error = Dumper_BeginRestore(dumper.get(), path);
        error != DUMPER_ERROR_SUCCESS) {
        Log("SNAPSHOT: Can't open the state file '%s': %s.\n", path.c_str(),
            Dumper_ErrorString(error));
        return {SNAPSHOT_E_DUMPER};
    }
    bool read = Dumper_BeginReadGroup(dumper.get(), kSnapshotCheckpointGroup);
    if (read) {
        read = ReadBlock(dumper.get(), kConfigItem, &saved->config);
        if (read && Dumper_HasItem(dumper.get(), kNvramItem)) {
            read = ReadBlock(dumper.get(), kNvramItem, &saved->nvram.emplace());
        }
        Dumper_EndReadGroup(dumper.get());
    }
    const bool hasMemory = HasMemory(dumper.get(), path);
    const bool closed = Dumper_EndRestore(dumper.get());
    if (!hasMemory) {
        Log("SNAPSHOT: The state file '%s' lacks the guest's memory.\n", path.c_str());
        return {SNAPSHOT_E_NOTFOUND};
    }
    return read && closed ? SnapshotError{} : SnapshotError{SNAPSHOT_E_DUMPER};
}

void SnapshotDeleteLeftovers(SnapshotSession* session) {
    std::vector<std::string>& leftovers = session->database.leftovers;
    std::set<std::string> used;
    if (leftovers.empty() || SnapshotGetUsedLinks(*session, &used).Failed()) {
        return;  // the next operation tries again
    }
    // The next power-on may go on from the state of a snapshot that has been deleted.
    used.insert(NvramPath(*session));
    std::set<std::string> kept;
    if (const std::string state = session->FindStateFile(); !state.empty()) {
        kept = {state, Snapshot_MemFileName(state)};
    }
    const std::set<std::string> missing = SnapshotListMissingDisks(*session);
    const size_t before = leftovers.size();
    std::erase_if(leftovers, [&](const std::string& name) {
        const std::string path = session->Resolve(name);
        if (used.contains(path)) {
            return true;
        }
        if (!IsSnapshotFile(*session, used, path)) {
            Log("SNAPSHOT: '%s' isn't a snapshot's to delete.\n", path.c_str());
            return true;
        }
        if (kept.contains(path) ||
            (VMEncryptor_IsDiskName(path) && missing.contains(SnapshotBaseDiskName(path))) ||
            IsBuiltOnElsewhere(*session, path)) {
            return false;
        }
        return DeleteWithDigest(*session, path);
    });
    if (leftovers.size() != before) {
        // Without this write the files are looked for once more.
        static_cast<void>(SnapshotSaveDatabase(session));
    }
}

SnapshotError Snapshot_SaveConfigToCheckpoint(const SnapshotMachine& machine, Dumper* dumper) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    return SaveConfig(session, dumper);
}

SnapshotError Snapshot_GetSuspendFiles(const SnapshotMachine& machine,
                                       std::vector<std::string>* paths) {
    paths->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    const std::string state = session.FindStateFile();
    if (!state.empty() &&
        !Dictionary_GetBool(session.config.get(), false, "%s", kSnapshotStateReadOnlyKey)) {
        AddExisting(state, paths);
        AddExisting(Snapshot_MemFileName(state), paths);
    }
    return {};
}

SnapshotError Snapshot_GetConfigFiles(const SnapshotMachine& machine,
                                      std::vector<std::string>* paths) {
    paths->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    AddExisting(Snapshot_GetDatabasePath(session.machine), paths);
    AddExisting(NvramPath(session), paths);
    return {};
}

SnapshotError Snapshot_GetBaseDisks(const SnapshotMachine& machine,
                                    std::vector<std::string>* paths) {
    paths->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    for (const SnapshotDisk& disk : SnapshotListDisks(session)) {
        AddExisting(session.FindDisk(disk.fileName), paths);
    }
    return {};
}

SnapshotError Snapshot_GetFilesForSnapshot(const SnapshotMachine& machine, int32_t uid,
                                           std::vector<std::string>* paths) {
    paths->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    const SnapshotRecord* const record = session.database.Find(uid);
    if (record == nullptr) {
        return {SNAPSHOT_E_UNKNOWNUID};
    }
    AddExisting(session.Resolve(record->stateFile), paths);
    AddExisting(Snapshot_MemFileName(session.Resolve(record->stateFile)), paths);
    for (const SnapshotDisk& disk : record->disks) {
        AddExisting(session.FindDisk(disk.fileName), paths);
    }
    return {};
}

CfgSection Snapshot_GetConfigKeySection(std::string_view key) {
    constexpr std::string_view kPlain[] = {"displayName", "policy.vm.sourcevmid"};
    constexpr std::string_view kEncrypted[] = {
        "ancestorDataFileKeys", "cryptoState",         "dataFileKey",
        "oldNewDataFileKey",    "encryption.required", "encryption.unspecified.default",
        "guestinfo.",
    };
    const auto begins = [key](std::string_view start) { return key.starts_with(start); };
    return std::ranges::any_of(kPlain, begins)       ? CfgSection::Plain
           : std::ranges::any_of(kEncrypted, begins) ? CfgSection::Encrypted
                                                     : CfgSection::Current;
}
