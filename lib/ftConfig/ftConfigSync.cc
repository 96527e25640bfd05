// The configurations of a fault-tolerant pair.
//
// The metadata file, a dictionary, holds
//
//     primary.qevFilePath               the primary's configuration file
//     secondary.secondary0.qevFilePath  the backup's
#include <strings.h>

#include <algorithm>

#include "lib/config/cfgView.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

constexpr const char* kPrimaryKey = "primary.qevFilePath";
constexpr const char* kSecondaryKey = "secondary.secondary0.qevFilePath";

// What stays the backup's own where it has it.
struct PreservedKey {
    const char* key;
    bool neverCopied = false;  // also where the backup doesn't have it
};
constexpr PreservedKey preserveTable[] = {
    {"vc.uuid"},
    {"RemoteDisplay.vnc.enabled"},
    {"RemoteDisplay.vnc.port"},
    {"extendedConfigFile"},
    {"log.fileName"},
    {"nvram"},
    {"sched.swap.dir"},
    {"sched.swap.file"},
    {"sched.swap.derivedName"},
    {"sched.cpu.min"},
    {"sched.cpu.max"},
    {"sched.cpu.units"},
    {"sched.cpu.shares"},
    {"sched.mem.minsize"},
    {"sched.mem.max"},
    {"sched.mem.shares"},
    {"uuid.ft"},
    {"uuid.location"},
    {"migrate.hostlog", true},
};

// State of the primary alone.
constexpr const char* unsetTable[] = {
    "checkpoint.vmState",
    "checkpoint.vmState.readOnly",
    "checkpointFBSize",
};

// Files that the two machines must not share.
struct ConfigPath {
    const char* key;
    bool isRequired;
};
constexpr ConfigPath configPathTable[] = {
    {"log.fileName", true},
    {"nvram", true},
    {"extendedConfigFile", false},
    {"statslog.filename", false},
};

std::optional<std::string> SetValue(Dictionary* dict, const char* key) {
    return Dictionary_NotSet(dict, key) ? std::nullopt : Dictionary_GetAsString(dict, key);
}

std::string DirectoryOf(const std::string& path) {
    std::string directory;
    File_GetPathName(path, &directory, nullptr);
    return directory;
}

std::string BesideFile(const std::string& file, const std::string& path) {
    return File_IsFullPath(path) ? path : File_PathJoin(DirectoryOf(file), path);
}

bool IsLocked(Dictionary* dict) {
    return Dictionary_IsEncrypted(dict) && Dictionary_GetKeySafe(dict) == nullptr;
}

// --- Dictionaries ---

bool IsDiskFileName(Dictionary* dict, const std::string& name) {
    constexpr std::string_view kFileName = ".fileName";
    const size_t dot = name.size() - std::min(name.size(), kFileName.size());
    if (strcasecmp(name.c_str() + dot, kFileName.data()) != 0) {
        return false;
    }
    const std::string node = name.substr(0, dot);
    FTConfigDevice device;
    if (!FTConfig_ParseDeviceName(node, &device) && !StrUtil_StartsWithNoCase(node, "nvdimm0:")) {
        return false;
    }
    const std::string type =
        Dictionary_GetString(dict, "disk", "%s.deviceType", node.c_str()).value_or("");
    return (FTConfig_GetDeviceTypeFlag(type) & FTCONFIG_CDROMS) == 0;
}

std::vector<std::string> SetNames(const Dictionary* dict) {
    std::vector<std::string> names;
    Dictionary_Iterate(
        dict,
        [&names](const std::string& name, const std::string&, int) {
            names.push_back(name);
            return true;
        },
        false);
    return names;
}

// The names that stay the backup's own, of those that it has.
std::vector<std::string> OwnNames(FTDiskNames diskNames, Dictionary* primary, Dictionary* backup) {
    std::vector<std::string> own;
    for (const PreservedKey& row : preserveTable) {
        if (!Dictionary_NotSet(backup, row.key)) {
            own.push_back(row.key);
        }
    }
    if (diskNames == FTDiskNames::Own) {
        for (const std::string& name : SetNames(backup)) {
            if (IsDiskFileName(backup, name)) {
                own.push_back(name);
            }
        }
    }
    if (Dictionary_GetBool(primary, false, "ft.allowUniqueName") &&
        !Dictionary_NotSet(backup, "displayName")) {
        own.push_back("displayName");
    }
    return own;
}

// Entries are replaced in place, so that they stay in the section and on the line where the
// backup's file has them.
bool CopyEntries(FTDiskNames diskNames, Dictionary* primary, Dictionary* backup) {
    const std::vector<std::string> own = OwnNames(diskNames, primary, backup);
    const DictionaryPtr shared = Dictionary_Clone(primary);
    if (shared == nullptr) {
        return false;
    }
    for (const std::string& name : own) {
        Dictionary_Unset(shared.get(), name);
    }
    for (const PreservedKey& row : preserveTable) {
        if (row.neverCopied && Dictionary_Unset(shared.get(), row.key)) {
            Log("%s is not present in dict, resetting.\n", row.key);
        }
    }
    for (const char* key : unsetTable) {
        Dictionary_Unset(shared.get(), key);
    }
    for (const std::string& name : SetNames(backup)) {
        const bool isOwn = std::any_of(own.begin(), own.end(), [&name](const std::string& other) {
            return strcasecmp(name.c_str(), other.c_str()) == 0;
        });
        if (!isOwn && Dictionary_NotSet(shared.get(), name)) {
            Dictionary_Unset(backup, name);
        }
    }
    Dictionary_CopySet(shared.get(), backup);
    return true;
}

// --- Names of files ---

struct Side {
    Dictionary* dict;
    const std::string& baseName;  // may be empty
    const std::string& path;
};

bool DifferentFiles(const std::string& a, const std::string& b) {
    const std::string fullA = File_FullPath(a).value_or(a);
    const std::string fullB = File_FullPath(b).value_or(b);
    if (fullA != fullB) {
        Log("%s: no collision: %s != %s\n", __func__, fullA.c_str(), fullB.c_str());
        return true;
    }
    Log("%s: collision requires unique names: %s == %s\n", __func__, fullA.c_str(), fullB.c_str());
    return false;
}

// The primary's file name with the backup's base name in it.
std::string BackupFileName(const std::string& value, const std::string& primaryBaseName,
                           const std::string& backupBaseName) {
    std::string directory;
    std::string name;
    File_SplitName(value, &directory, &name);
    std::string base = File_DropExtension(name);
    const std::string extension = name.substr(base.size());
    const size_t found = primaryBaseName.empty() ? std::string::npos : base.find(primaryBaseName);
    if (found != std::string::npos && !backupBaseName.empty() &&
        backupBaseName != primaryBaseName) {
        base.replace(found, primaryBaseName.size(), backupBaseName);
    } else {
        base += "-" + (backupBaseName.empty() ? "snd" : backupBaseName);
    }
    return directory + base + extension;
}

bool SyncConfigPaths(const Side& primary, const Side& backup) {
    for (const ConfigPath& row : configPathTable) {
        const std::optional<std::string> value = SetValue(primary.dict, row.key);
        if (!value && row.isRequired) {
            Log("Config path %s not set on primary\n", row.key);
            return false;
        }
        if (!value) {
            continue;
        }
        const std::string current = SetValue(backup.dict, row.key).value_or("");
        if (current.empty()) {
            Log("%s: key %s empty in %s\n", __func__, row.key, backup.path.c_str());
        } else if (DifferentFiles(BesideFile(backup.path, current),
                                  BesideFile(primary.path, *value))) {
            continue;
        }
        const std::string own = BackupFileName(*value, primary.baseName, backup.baseName);
        Log("Config value changed on backup: %s=%s\n", row.key, own.c_str());
        Dictionary_SetText(backup.dict, own.c_str(), "%s", row.key);
    }
    return true;
}

// --- Files ---

DictionaryPtr LoadFile(const std::string& path) {
    DictionaryPtr dict = Dictionary_Create();
    return File_Exists(path) && Dictionary_LoadMsgs(dict.get(), path.c_str(), nullptr)
               ? std::move(dict)
               : nullptr;
}

// The name of a configuration file without directory and extension; nothing for another file.
std::optional<std::string> ConfigBaseName(const std::string& path) {
    std::string name;
    File_GetPathName(path, nullptr, &name);
    std::string base = File_DropExtension(name);
    const std::string extension = name.substr(base.size());
    if (strcasecmp(extension.c_str(), ".qev") == 0 || strcasecmp(extension.c_str(), ".cfg") == 0) {
        return base;
    }
    Log("Bad extension for config file\n");
    return {};
}

// Names the files that must differ between the two, so that there is something to tell apart.
bool CompletePrimary(Dictionary* primary, const std::string& path) {
    bool isChanged = false;
    for (const auto& [key, value] : {std::pair{"log.fileName", "zorvan.log"}, {"nvram", "nvram"}}) {
        if (Dictionary_NotSet(primary, key)) {
            Dictionary_SetString(primary, value, "%s", key);
            isChanged = true;
        }
    }
    if (isChanged && !Dictionary_WriteLocked(primary, path)) {
        Log("Unable to update source config\n");
        return false;
    }
    return true;
}

bool SyncFiles(const std::string& primaryPath, std::string* backupPath) {
    const std::optional<std::string> primaryName = ConfigBaseName(primaryPath);
    if (!primaryName) {
        return false;
    }
    const DictionaryPtr primary = LoadFile(primaryPath);
    if (primary == nullptr) {
        Log("Could not load source config %s\n", primaryPath.c_str());
        return false;
    }
    CfgView* config = ConfigDB_GetCfgView();
    const std::string metadataPath = FT_GetMetadataPath(config, primaryPath).value_or("");
    const DictionaryPtr metadata = LoadFile(metadataPath);
    if (metadata == nullptr) {
        Log("Could not load FT config %s\n", metadataPath.c_str());
        return false;
    }
    *backupPath = SetValue(metadata.get(), kSecondaryKey).value_or("");
    if (backupPath->empty()) {
        Log("No backup config files synced\n");
        return false;
    }
    const std::optional<std::string> backupName = ConfigBaseName(*backupPath);
    if (!backupName || !CompletePrimary(primary.get(), primaryPath)) {
        return false;
    }
    if (*backupPath == primaryPath || File_IsSameFile(*backupPath, primaryPath)) {
        Log("Cannot sync config file with itself!\n");
        return false;
    }
    Log("Syncing config files %s -> %s\n", primaryPath.c_str(), backupPath->c_str());
    const DictionaryPtr backup = LoadFile(*backupPath);
    if (backup == nullptr) {
        Log("%s: Error loading %s\n", "SyncCfgFiles", backupPath->c_str());
        return false;
    }
    const std::optional<std::string> identity = SetValue(primary.get(), "uuid.ft");
    if (identity && identity != SetValue(backup.get(), "uuid.ft")) {
        Log("uuid.ft mismatch between primary and backup, aborting\n");
        return false;
    }
    const bool hasOwnDisks = config->GetBool(false, "ftcpt.enabled");
    if (!FT_SyncConfigDicts(hasOwnDisks ? FTDiskNames::Own : FTDiskNames::Copied,
                            FTUniqueNames::Yes, primary.get(), *primaryName, primaryPath,
                            backup.get(), *backupName, *backupPath)) {
        Log("%s: Error syncing configs\n", "SyncCfgFiles");
        return false;
    }
    if (!Dictionary_WriteLocked(backup.get(), *backupPath)) {
        Log("Unable to write destination config %s\n", backupPath->c_str());
        return false;
    }
    Log("Config synced successfully\n");
    return true;
}

}  // namespace

int SyncCfgFiles(const std::string& directory, const std::string& primaryPath) {
    const std::string path =
        File_IsFullPath(primaryPath) ? primaryPath : File_PathJoin(directory, primaryPath);
    std::string backupPath;
    if (SyncFiles(path, &backupPath)) {
        return 0;
    }
    Log("Config sync failed\n");
    if (!backupPath.empty()) {
        Log("Failed to sync config files %s -> %s\n", path.c_str(), backupPath.c_str());
    }
    return -1;
}

bool FT_SyncConfigDicts(FTDiskNames diskNames, FTUniqueNames uniqueNames, Dictionary* primary,
                        const std::string& primaryBaseName, const std::string& primaryPath,
                        Dictionary* backup, const std::string& backupBaseName,
                        const std::string& backupPath) {
    Log("Syncing config dicts\n");
    if (IsLocked(primary) || IsLocked(backup)) {
        Log("%s: an encrypted configuration is locked\n", __func__);
        return false;
    }
    if (!CopyEntries(diskNames, primary, backup)) {
        return false;
    }
    if (diskNames == FTDiskNames::Own && uniqueNames == FTUniqueNames::No) {
        Log("%s: skipping unique filename pass\n", __func__);
        return true;
    }
    if (!SyncConfigPaths({primary, primaryBaseName, primaryPath},
                         {backup, backupBaseName, backupPath})) {
        Log("%s: Error syncing config paths\n", __func__);
        return false;
    }
    return true;
}

std::optional<std::string> FT_GetMetadataPath(CfgView* config, const std::string& configPath) {
    if (!config->GetBool(false, "ftcpt.enabled")) {
        return BesideFile(configPath, "shared.vmft");
    }
    constexpr const char* kKey = "ft.metadataFile";
    const std::string path = config->GetString("", kKey).value_or("");
    if (path.empty()) {
        Warning("Error: no value for \"%s\".\n", kKey);
        return {};
    }
    if (!File_IsFullPath(path)) {
        Warning("Error: \"%s\" = \"%s\" is not a full path.\n", kKey, path.c_str());
        return {};
    }
    std::optional<std::string> canonical = File_FullPath(path);
    if (!canonical) {
        Warning("Error getting canonical value for \"%s\".\n", path.c_str());
    }
    return canonical;
}

FTRole FT_GetRole(CfgView* config, const std::string& configPath, std::string* metadataPath,
                  DictionaryPtr* metadata) {
    const std::optional<std::string> path = FT_GetMetadataPath(config, configPath);
    DictionaryPtr dict = path ? LoadFile(*path) : nullptr;
    if (dict == nullptr) {
        return FTRole::None;
    }
    const FTRole role = SetValue(dict.get(), kPrimaryKey) == configPath     ? FTRole::Primary
                        : SetValue(dict.get(), kSecondaryKey) == configPath ? FTRole::Secondary
                                                                            : FTRole::None;
    if (metadataPath != nullptr) {
        *metadataPath = *path;
    }
    if (metadata != nullptr) {
        *metadata = std::move(dict);
    }
    return role;
}

FTRole FT_GetVMRole(CfgView* config, const std::string& configPath) {
    return FT_GetRole(config, configPath, nullptr, nullptr);
}

bool FT_CheckSentinel(const std::string& configPath) {
    const DictionaryPtr metadata = LoadFile(BesideFile(configPath, "shared.vmft"));
    if (metadata == nullptr) {
        Log("Unable to load FT config\n");
        return false;
    }
    const std::string peer = SetValue(metadata.get(), kSecondaryKey).value_or("");
    if (peer.empty() || peer == File_FullPath(configPath)) {
        Log("FT config error\n");
        return false;
    }
    const DictionaryPtr peerConfig = LoadFile(peer);
    if (peerConfig == nullptr) {
        Log("Unable to load peer FT config\n");
        return false;
    }
    const std::string sentinel = SetValue(peerConfig.get(), "sched.swap.derivedName").value_or("");
    if (sentinel.empty()) {
        Log("No sentinel file is defined.\n");
        return true;
    }
    if (!File_Exists(sentinel)) {
        Log("No sentinel file exists at %s.\n", sentinel.c_str());
        return true;
    }
    Log("Testing sentinel file at %s\n", sentinel.c_str());
    FileIODescriptor file;
    if (FileIO_Open(&file, sentinel, FIO_READ | FIO_WRITE | FIO_LOCKFILE, FIO_ACT_OPEN) !=
        FIO_SUCCESS) {
        Log("Unable to exclusively lock sentinel file %s\n", sentinel.c_str());
        return false;
    }
    return true;
}
