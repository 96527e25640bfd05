// Reading undo points, and bringing them to the form of version 7.
#include "lib/undopoint/undopoint.h"

#include <algorithm>
#include <cerrno>

#include "lib/dict/dictionary.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/diskPath.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/snapshot/vmEncryptor.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

using Mode = UndopointDiskMode;

constexpr int32_t kLastLegacyVersion = 6;
constexpr char kRedoExtension[] = ".REDO";

constexpr struct {
    const char* name;
    Mode mode;
} kModes[] = {
    {"persistent", Mode::Persistent},
    {"nonpersistent", Mode::NonPersistent},
    {"undoable", Mode::Undoable},
    {"append", Mode::Undoable},
    {"independent-persistent", Mode::IndependentPersistent},
    {"independent-nonpersistent", Mode::IndependentNonPersistent},
};

std::string GetText(const UndopointInfo& info, const std::string& key, const char* value = "") {
    return Dictionary_GetString(info.dict, value, "%s", key.c_str()).value_or(value);
}

bool GetBool(const UndopointInfo& info, const std::string& key) {
    return Dictionary_GetBool(info.dict, false, "%s", key.c_str());
}

int32_t ConfigVersion(const UndopointInfo& info) {
    return Dictionary_GetInt32(info.dict, 1, "config.version");
}

std::string Absolute(const UndopointInfo& info, const std::string& name) {
    return File_IsFullPath(name) ? name : info.directory + "/" + name;
}

// ---- Disks -------------------------------------------------------------------------------------

bool IsDisk(const UndopointInfo& info, const std::string& node, const char* controllerType) {
    const std::string type = GetText(info, node + ".deviceType", "disk");
    return GetBool(info, node + ".present") && !GetText(info, node + ".fileName").empty() &&
           std::ranges::any_of(
               std::initializer_list<const char*>{"disk", controllerType, "plainDisk", "rawDisk"},
               [&](const char* name) { return StrUtil_EqualsNoCase(type, name); });
}

std::vector<std::string> ListDisks(const UndopointInfo& info) {
    constexpr int kIDE = 2;
    constexpr int kSCSIBuses = 4;
    constexpr int kSCSITargets = 16;
    std::vector<std::string> nodes;
    const auto add = [&](const std::string& bus, int units, const char* type) {
        for (int unit = 0; unit < units; unit++) {
            const std::string node = bus + ":" + std::to_string(unit);
            if (IsDisk(info, node, type)) {
                nodes.push_back(node);
            }
        }
    };
    for (int bus = 0; bus < kIDE; bus++) {
        add("ide" + std::to_string(bus), kIDE, "ata-hardDisk");
    }
    for (int bus = 0; bus < kSCSIBuses; bus++) {
        const std::string name = "scsi" + std::to_string(bus);
        if (GetBool(info, name + ".present")) {
            add(name, kSCSITargets, "scsi-hardDisk");
        }
    }
    return nodes;
}

bool Inspect(const std::string& path, uint32_t flags, const KeySafeUserRing& ring,
             DiskLibInfo* result) {
    DiskLibHandle* handle;
    const DiskLibError error = DiskLib_OpenWithInfo(path, flags, &ring, &handle, result);
    if (DiskLib_Failed(error)) {
        Msg_AppendFormatted("@&!*@*@(msg.disk.getRedo.open)Cannot open disk \"%s\": %s\n",
                            path.c_str(), DiskLib_Err2String(error));
        return false;
    }
    DiskLib_Close(handle);
    return true;
}

// The redo log that was made on this very disk.
std::string FindRedoLogIn(const std::string& directory, const UndopointDisk& disk) {
    DiskLibInfo info;
    if (!Inspect(disk.path, OPEN_NOIO | OPEN_RDONLY, disk.ring, &info)) {
        return "";
    }
    std::optional<std::vector<std::string>> names = File_ListDirectory(directory);
    if (!names) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.badredodir)Cannot open the redo log directory \"%s\": %s.\n",
            directory.c_str(), "it can't be read");
        return "";
    }
    std::ranges::sort(*names);
    const std::string start = DiskLibBaseName(disk.path) + kRedoExtension;
    for (const std::string& name : *names) {
        const std::string path = directory + "/" + name;
        DiskLibInfo redo;
        if (name.starts_with(start) && Inspect(path, OPEN_NOIO, disk.ring, &redo) &&
            redo.parentContentID == info.contentID) {
            return path;
        }
    }
    return "";
}

std::string Undopoint_FindRedoLog(const UndopointInfo& info, const UndopointDisk& disk) {
    if (ConfigVersion(info) > kLastLegacyVersion) {
        return FindRedoLogIn(info.workingDir, disk);
    }
    const std::string directory = GetText(info, "redoLogDir");
    return directory.empty() ? disk.path + kRedoExtension
                             : FindRedoLogIn(Absolute(info, directory), disk);
}

bool AllNonPersistent(const UndopointInfo& info) {
    return !info.disks.empty() && std::ranges::all_of(info.disks, [](const UndopointDisk& disk) {
        return disk.mode == Mode::NonPersistent;
    });
}

// ---- Upgrading ---------------------------------------------------------------------------------

const char* MigratedMode(Mode mode, bool isMixed) {
    if (!isMixed || mode == Mode::Undoable) {
        return "persistent";
    }
    return mode == Mode::NonPersistent ? "independent-nonpersistent" : "independent-persistent";
}

// A machine may come from elsewhere. Its settings can name any file as its own, and what the copy
// of that would replace isn't the machine's.
void Backup(const UndopointInfo& info, const std::string& from, const std::string& to) {
    if (!File_Copy(
            from, to,
            DiskLibLiesBeside(info.configPath, to) ? FileOverwrite::Yes : FileOverwrite::No)) {
        Warning("Undo: %s: failed to copy from %s to %s.\n", "Undopoint_CreateBackupFiles",
                from.c_str(), to.c_str());
    }
}

std::string BaseName(const UndopointInfo& info) {
    std::string name;
    File_GetPathName(info.configPath, nullptr, &name);
    return File_ReplaceExtension(name, "", {".qev", ".cfg"});
}

// The file itself is written with the rest of the upgrade, and its copy is what it was before.
void Record(const UndopointInfo& info) {
    const UndopointFileNames names = Undopoint_GetFileNames(info);
    const std::string stem = info.workingDir + "/" + BaseName(info);
    Dictionary_SetBool(info.dict, false, "undopoint.restoreFromCheckpoint");
    Dictionary_SetBool(info.dict, false, "undopoint.checkpointedOnline");
    for (const UndopointDisk& disk : info.disks) {
        const std::string mode = GetText(info, disk.node + ".mode", "persistent");
        if (!mode.starts_with("independent-")) {
            Dictionary_SetString(info.dict, "undoable", "%s.mode", disk.node.c_str());
        }
        if (!disk.redoPath.empty()) {
            Dictionary_SetString(info.dict, disk.redoPath.c_str(), "%s.redo", disk.node.c_str());
        }
    }
    Dictionary_SetInt32(info.dict, 0, "undopoints.seqNum");

    const std::string nvram = Absolute(info, GetText(info, "nvram", "nvram"));
    const std::string screenshot = stem + ".png";
    Backup(info, info.configPath, names.configBackup);
    if (File_Exists(nvram)) {
        Backup(info, nvram, names.nvramBackup);
    }
    if (File_Exists(screenshot)) {
        Backup(info, screenshot, names.screenshotBackup);
    }
}

}  // namespace

std::unique_ptr<UndopointInfo> Undopoint_Init(const std::string& configPath, Dictionary* dict) {
    const std::optional<std::string> fullPath =
        configPath.empty() ? std::nullopt : File_FullPath(configPath);
    if (!fullPath) {
        Warning("Undo: Unable to get full path name for '%s'.\n", configPath.c_str());
        return nullptr;
    }
    auto info = std::make_unique<UndopointInfo>();
    info->configPath = configPath;
    info->dict = dict;
    File_GetPathName(*fullPath, &info->directory, nullptr);
    info->workingDir = info->directory;
    for (const char* key : {"workingDir", "redoLogDir"}) {
        const std::string directory = GetText(*info, key);
        if (!directory.empty() && File_IsDirectory(Absolute(*info, directory))) {
            info->workingDir = Absolute(*info, directory);
            break;
        }
    }
    for (const std::string& node : ListDisks(*info)) {
        std::optional<UndopointDisk> disk = UndopointGetDataFileKey(*info, node);
        if (!disk) {
            return nullptr;
        }
        if (!File_Exists(disk->redoPath)) {
            disk->redoPath.clear();
        }
        info->disks.push_back(std::move(*disk));
    }
    const bool throwsAway = ConfigVersion(*info) <= kLastLegacyVersion && AllNonPersistent(*info);
    info->autoRevert =
        throwsAway || StrUtil_EqualsNoCase(GetText(*info, "undopoint.action"), "autoRevert");
    info->isProtected = throwsAway || GetBool(*info, "undopoint.protected");
    return info;
}

bool Undopoint_Exists(const UndopointInfo& info) {
    return File_Exists(Undopoint_GetFileNames(info).configBackup) ||
           std::ranges::any_of(info.disks, [](const UndopointDisk& disk) {
               return disk.mode == Mode::NonPersistent || disk.mode == Mode::Undoable;
           });
}

UndopointFileNames Undopoint_GetFileNames(const UndopointInfo& info) {
    const std::string stem = info.workingDir + "/" + BaseName(info);
    return {
        .checkpoint = stem + ".vmsn",
        .configBackup = info.configPath + ".sav",
        .nvramBackup = Absolute(info, GetText(info, "nvram", "nvram")) + ".sav",
        .screenshotBackup = stem + ".png.sav",
    };
}

std::optional<UndopointDisk> UndopointGetDataFileKey(const UndopointInfo& info,
                                                     const std::string& node) {
    const std::string fileName = GetText(info, node + ".fileName");
    const std::string modeName = GetText(info, node + ".mode", "persistent");
    const auto mode = std::ranges::find_if(
        kModes, [&](const auto& row) { return StrUtil_EqualsNoCase(modeName, row.name); });
    if (fileName.empty()) {
        return std::nullopt;
    }
    if (mode == std::end(kModes)) {
        Warning("Undo: Got invalid disk mode '%s' for '%s'\n", modeName.c_str(), node.c_str());
        return std::nullopt;
    }
    std::optional<KeySafeUserRing> ring;
    if (VMEncryptor_GetDataFileKey(info.dict, VMDataFileKey::Current, nullptr, &ring) !=
        VMEncryptorError::Success) {
        return std::nullopt;
    }
    UndopointDisk disk = {
        .path = Absolute(info, fileName),
        .ring = ring.value_or(KeySafeUserRing()),
        .node = node,
        .mode = mode->mode,
    };
    const std::string redo = GetText(info, node + ".redo");
    disk.redoPath = !redo.empty() && File_Exists(Absolute(info, redo))
                        ? Absolute(info, redo)
                        : Undopoint_FindRedoLog(info, disk);
    return disk;
}

UndopointLegacyMode Undopoint_GetLegacyMode(const UndopointInfo& info) {
    using enum UndopointLegacyMode;
    if (ConfigVersion(info) > kLastLegacyVersion) {
        return NotLegacy;
    }
    if (info.disks.empty()) {
        return NoDisks;
    }
    const Mode first = info.disks.front().mode;
    bool isMixed = false;
    for (const UndopointDisk& disk : info.disks) {
        if (disk.mode == Mode::IndependentPersistent ||
            disk.mode == Mode::IndependentNonPersistent) {
            Warning("Undo: %s has illegal mode \"%s\" for legacy vm\n", disk.path.c_str(),
                    GetText(info, disk.node + ".mode").c_str());
            return Invalid;
        }
        isMixed |= disk.mode != first;
    }
    return isMixed                        ? Mixed
           : first == Mode::NonPersistent ? NonPersistent
           : first == Mode::Undoable      ? Undoable
                                          : Persistent;
}

bool Undopoint_MigrateLegacy(const std::string& configPath, Dictionary* dict) {
    const std::unique_ptr<UndopointInfo> info = Undopoint_Init(configPath, dict);
    if (info == nullptr) {
        return false;
    }
    const UndopointLegacyMode mode = Undopoint_GetLegacyMode(*info);
    const bool hasLegacyModes = std::ranges::any_of(info->disks, [](const UndopointDisk& disk) {
        return disk.mode == Mode::NonPersistent || disk.mode == Mode::Undoable;
    });
    if (mode == UndopointLegacyMode::NoDisks ||
        (mode == UndopointLegacyMode::Invalid && !hasLegacyModes)) {
        return true;
    }
    if (mode == UndopointLegacyMode::NotLegacy || mode == UndopointLegacyMode::Invalid) {
        Warning("Undo: Cannot migrate: invalid legacy mode.\n");
        return false;
    }
    bool hasUndopoint = mode == UndopointLegacyMode::NonPersistent;
    for (const UndopointDisk& disk : info->disks) {
        hasUndopoint |= disk.mode == Mode::Undoable;
        Dictionary_SetString(dict, MigratedMode(disk.mode, mode == UndopointLegacyMode::Mixed),
                             "%s.mode", disk.node.c_str());
    }
    if (mode == UndopointLegacyMode::NonPersistent) {
        Dictionary_SetString(dict, "autoRevert", "undopoint.action");
    }
    if (hasUndopoint) {
        Record(*info);
    }
    return true;
}
