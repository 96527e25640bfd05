#include "qev/main/config/configFile.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/hwversion/hwversion.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/panic/panicSupport.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configDBFT.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configParams.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"

namespace {

// Each is copied, logged, and published to clients. Real machines have some hundreds.
constexpr int kMostSettings = 20'000;

constexpr int32_t kNewestConfigVersion = 8;
constexpr double kSlowWriteSeconds = 10;

Dictionary* Config() { return Dictionaries[static_cast<int>(ConfigLayer::Config)]; }

// --- Loading ---

// The file comes from a product that knows more than this one.
bool IsFromTheFuture(Dictionary* dict) {
    if (Dictionary_GetInt32(dict, 1, "config.version") > kNewestConfigVersion) {
        return true;
    }
    const auto version = static_cast<uint32_t>(Dictionary_GetInt32(dict, 1, "virtualHW.version"));
    return Dictionary_NotSet(dict, "virtualHW.future")
               ? HWVersion_IsSupported(version, ADAPTER_PRODUCT_HOSTED, "virtualHW.future")
               : Dictionary_GetBool(dict, false, "virtualHW.future");
}

bool ReadConfig(Dictionary* dict, const std::string& path) {
    if (Posix_EuidAccess(path, R_OK) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.configdb.open)An error occurred while opening "
            "configuration file \"%s\": %s.\n",
            path.c_str(), Err_LastErrnoString());
        return false;
    }
    MsgList messages;
    if (!Dictionary_LoadAndUnlock(dict, path.c_str(), ConfigDB_GetKeyLocator(), nullptr,
                                  &messages)) {
        Log("ConfigDB: Failed to load %s\n", path.c_str());
        Msg_AppendMsgList(messages);
        return false;
    }
    if (Dictionary_IsEncrypted(dict)) {
        Panic_ForbidCoreDumps();
    }
    if (Dictionary_NotSet(dict, "config.version")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.config.noversion)Invalid configuration file. The file "
            "\"%s\" does not contain a version number and might not be a %s "
            "configuration file.\n",
            path.c_str(), ProductState_GetName());
        return false;
    }
    if (IsFromTheFuture(dict)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.config.newerversion2)The configuration file \"%s\" was "
            "created by a %s product that is incompatible with this version of %s "
            "and cannot be used.\n",
            path.c_str(), "Zorvan", ProductState_GetName());
        return false;
    }
    return true;
}

// A machine that runs with a part of its keys would write files that nobody can open again.
bool ReadKeys(Dictionary* dict, const std::string& path, ConfigDBKeys* keys) {
    const bool read = ConfigDBReadKeys(dict, keys);
    if (!read) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.configdb.badKeys)The keys of the virtual machine's files are missing or "
            "damaged in the configuration file \"%s\".\n",
            path.c_str());
    }
    return read;
}

// --- Writing ---

enum class WriteResult { Unchanged, Written, Failed };

// The program that a file made executable runs. The machine's own file has no say in it, nor has
// the user's: others may start the file.
std::optional<std::string> InterpreterPath() {
    for (const ConfigLayer layer : {ConfigLayer::Global, ConfigLayer::Host, ConfigLayer::Site}) {
        const std::optional<std::string> path =
            ConfigDB_GetAsStringInDictionary(layer, "zorvan.fullpath", CfgSection::Current);
        if (path) {
            return Util_ExpandString(*path);
        }
    }
    return std::nullopt;
}

WriteResult WriteFile(const std::optional<std::string>& interpreter) {
    const std::string path = ConfigDB_GetConfigFilePath().value_or("");
    MsgList messages;
    std::unique_ptr<FileLockToken> fileLock;
    if (!path.empty() && ConfigDB_IsModified()) {
        // Never waited for with "configDBLock", which every query needs.
        fileLock = Dictionary_LockFile(path, &messages);
        if (fileLock == nullptr) {
            MsgList_Log(messages);
            return WriteResult::Failed;
        }
    }
    const ExclLockScope lock(ConfigDBLock());
    Dictionary* config = Config();
    const bool isLoaded = config != nullptr && ConfigDBGetState().path == path;
    if (fileLock == nullptr || !isLoaded || !Dictionary_IsModified(config)) {
        Log_Level(LOG_LEVEL_VERBOSE, "ConfigDB: No data written - no change detected.\n");
        return WriteResult::Unchanged;
    }
    Log_Level(LOG_LEVEL_VERBOSE, "ConfigDB: Updating config file on storage.\n");
    ConfigDBSettleAtPowerOn(config, path);
    ConfigDBState& state = ConfigDBGetState();
    state.mustBecomeExecutable |=
        interpreter && Dictionary_AddInterpreterLine(config, *interpreter);
    if (!Dictionary_WriteMsgs(config, path, &messages)) {
        MsgList_Log(messages);
        return WriteResult::Failed;
    }
    if (std::exchange(state.mustBecomeExecutable, false)) {
        Dictionary_MakeExecutable(path);
    }
    return WriteResult::Written;
}

// Devices change their settings together with their state, which the VM lock guards.
void CheckVMLock() {
    if (MXUserRecLock* const lock = VM_GetLock(); lock != nullptr && PowerCycle_IsRunning()) {
        VERIFY(MXUser_IsCurThreadHoldingRecLock(lock));
    }
}

std::optional<std::string> GetPath(std::string (*choose)(const ConfigDBState&)) {
    const ExclLockScope lock(ConfigDBLock());
    const ConfigDBState& state = ConfigDBGetState();
    return state.path.empty() ? std::nullopt : std::optional<std::string>(choose(state));
}

void SetVersion(const char* key, int32_t version) {
    ConfigDB_Set(DictionaryValue::Int32(version), ConfigLayer::Config, key);
}

// --- The machine powers on ---

bool ConfigQEV_PowerOn() {
    // No guest can have it any more, but one with a saved state needs what it was saved with.
    if (!Checkpoint_IsRestoring() && ConfigDB_GetBool(false, "vmi.present")) {
        ConfigDB_Unset("vmi.present");
        ConfigDB_WriteConfig();
    }
    ConfigParams_Register();
    return true;
}

void ConfigQEV_PowerOff(Device*) { ConfigDB_ClearDictionary(ConfigLayer::Recording); }

}  // namespace

bool ConfigDB_Load(const std::string& path) {
    DictionaryPtr dict = Dictionary_Create();
    ConfigDBKeys keys;
    if (!ReadConfig(dict.get(), path) || !ReadKeys(dict.get(), path, &keys)) {
        Warning("Failed to load config\n");
        return false;
    }
    if (const int count = Dictionary_CountSet(dict.get()); count > kMostSettings) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.config.tooManySettings)The file \"%s\" has %d settings, more than the %d "
            "that a virtual machine can have.\n",
            path.c_str(), count, kMostSettings);
        Warning("Failed to load config\n");
        return false;
    }
    ConfigDBSettleAtPowerOn(dict.get(), path);
    const std::optional<std::string> fullPath = File_FullPath(path);
    if (!fullPath) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.configCheckFilePath.realpathFailed)Cannot resolve file path %s: %s\n",
            path.c_str(), Err_LastErrnoString());
        Warning("Failed to load config\n");
        return false;
    }
    {
        const ExclLockScope lock(ConfigDBLock());
        ConfigDBState& state = ConfigDBGetState();
        state.path = *fullPath;
        state.givenName = path.find('/') == std::string::npos ? path : state.path;
        state.mustBecomeExecutable = false;
        state.settingLogLevel = Dictionary_GetBool(dict.get(), true, "configdb.audit")
                                    ? LOG_LEVEL_INFO
                                    : LOG_LEVEL_VERBOSE;
        state.keys = std::move(keys);
        ConfigDBSetLayer(ConfigLayer::Config, std::move(dict), state.path);
    }
    ConfigDBFT_MarkStale();
    return true;
}

namespace {

bool IsStaging() {
    const ExclLockScope lock(ConfigDBLock());
    return ConfigDBIsStagingThread();
}

bool SaveFile() {
    if (ConfigDB_GetBool(false, "config.readOnly")) {
        Log("ConfigDB: Ignoring request to write config file\n");
        return true;
    }
    const std::optional<std::string> interpreter = InterpreterPath();
    const auto start = std::chrono::steady_clock::now();
    WriteResult result = WriteFile(interpreter);
    if (result == WriteResult::Failed) {
        result = WriteFile(interpreter);
    }
    const double seconds =
        std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (result == WriteResult::Written) {
        ConfigParams_Refresh();
    }
    Log_Level(LOG_LEVEL_VERBOSE, "ConfigDB: VM config file was %s with latest dictionary edits.\n",
              result == WriteResult::Written ? "updated" : "not updated");
    const bool succeeded = result != WriteResult::Failed;
    if (seconds > kSlowWriteSeconds) {
        Warning("Unusually slow (%f sec) %s write on %s\n", seconds,
                succeeded ? "successful" : "failed",
                ConfigDB_GetConfigFilePath().value_or("").c_str());
    }
    return succeeded;
}

}  // namespace

bool ConfigDB_WriteConfig() {
    CheckVMLock();
    if (IsStaging()) {
        return true;
    }
    const bool isSaved = SaveFile();
    QEVVmdb_LoadConfig();
    return isSaved;
}

bool ConfigDB_IsConfigWritable() {
    const std::optional<std::string> path = ConfigDB_GetConfigFilePath();
    return path && Posix_EuidAccess(*path, W_OK) == 0;
}

bool ConfigDB_IsModified() {
    const ExclLockScope lock(ConfigDBLock());
    return Config() != nullptr && Dictionary_IsModified(Config());
}

bool ConfigDB_HasConfigFile() { return ConfigDB_GetConfigFilePath().has_value(); }

std::optional<std::string> ConfigDB_GetConfigFilePath() {
    return GetPath([](const ConfigDBState& state) { return state.path; });
}

std::optional<std::string> ConfigDB_GetConfigFileArg() {
    return GetPath([](const ConfigDBState& state) { return state.givenName; });
}

std::optional<std::string> ConfigDB_GetConfigDir() {
    return GetPath([](const ConfigDBState& state) {
        return std::filesystem::path(state.path).parent_path().string();
    });
}

std::optional<std::string> ConfigDB_GetConfigFileName() {
    return GetPath([](const ConfigDBState& state) {
        return std::filesystem::path(state.path).filename().string();
    });
}

void ConfigDB_Touch(const std::string& key) {
    const ExclLockScope lock(ConfigDBLock());
    if (Config() != nullptr) {
        Dictionary_Touch(Config(), key);
    }
}

void ConfigDB_SetConfigVersion(int32_t version) { SetVersion("config.version", version); }
void ConfigDB_SetVirtualHWVersion(int32_t version) { SetVersion("virtualHW.version", version); }

DictionaryPtr ConfigDB_CopyConfig() {
    DictionaryPtr copy = Dictionary_Create();
    const ExclLockScope lock(ConfigDBLock());
    if (Config() != nullptr) {
        Dictionary_CopySet(Config(), copy.get());
    }
    return copy;
}

DictionaryPtr ConfigDB_CloneConfig() {
    const ExclLockScope lock(ConfigDBLock());
    return Config() == nullptr ? nullptr : Dictionary_Clone(Config());
}

bool ConfigDB_ReplaceConfig(Dictionary* dict) {
    const std::string path = ConfigDB_GetConfigFilePath().value_or("");
    bool written = false;
    if (!path.empty()) {
        MsgList messages;
        ConfigDBSettleAtPowerOn(dict, path);
        const std::unique_ptr<FileLockToken> fileLock = Dictionary_LockFile(path, &messages);
        written = fileLock != nullptr && Dictionary_WriteMsgs(dict, path, &messages);
        Msg_AppendMsgList(messages);
    }
    if (!written) {
        Log("ConfigDB: Failed to write dictionary to config file: %s\n", path.c_str());
        return false;
    }
    const bool isLoaded = ConfigDB_Load(path);
    QEVVmdb_LoadConfig();
    return isLoaded;
}

POWERON_ROW(15, "ConfigQEV", ConfigQEV_PowerOn, ConfigQEV_PowerOff);
