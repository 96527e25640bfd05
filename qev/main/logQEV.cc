// The log's way from a temporary file to the machine's directory, and its part in power-on.
#include "qev/main/logQEV.h"

#include <memory>

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/encoding/digest.h"
#include "lib/misc/encoding/url.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/device/device.h"
#include "qev/main/host/host.h"
#include "zorad/modules/LogQEV.h"

namespace {

// Takes the log of the process through its stages. LogQEV_EarlyInit starts a temporary file and,
// if configured, the system's log. LogQEV_UpdateStateAndSwitchFile runs once the configuration is
// loaded: it builds the permanent output, swaps it in with the temporary file's contents and
// announces the path, or ends these outputs when "logging" is off. Three pointers record which
// outputs are registered, and each function picks its action by them. At power-on, facts about
// host and configuration are logged, and a device is registered through which management clients
// see the log's settings and add lines.
constexpr char kAppPrefix[] = "qev";
constexpr char kLogFileName[] = "zorvan.log";

// Each is null while it isn't registered. At most one of the files is.
LogOutput* temporaryLog = nullptr;
LogOutput* permanentLog = nullptr;
LogOutput* systemLog = nullptr;
// Set once a log file has a name to announce, even if recording it then fails, and never cleared.
// From then on LogQEV_HasTemporaryLog is false, though the temporary file may still be in use.
bool isAnnounced = false;

// What stands for the machine in the system's log: the same at every start.
std::string HashPath(const std::string& path) {
    Sha1Digest digest;
    Sha1Digest_Init(&digest);
    Sha1Digest_Update(&digest, path.data(), path.size());
    std::string text;
    for (uint8_t byte : Sha1Digest_Final(&digest)) {
        // Two digits for each byte, with leading zeros, so the 20 bytes of SHA-1 give 40
        // characters: 0x0a becomes "0A".
        text += Str_AsprintfOrPanic("%02X", byte);
    }
    return text;
}

// False when the system's log is wanted and can't be had.
bool LogQEVSetupSyslog(const std::string& path) {
    std::optional<std::string> id = ConfigDB_GetString(nullptr, "qev.log.syslogID");
    if (!id) {
        // No id means that the system's log isn't wanted, which is no failure.
        return true;
    }
    if (*id == "$VM_HASH") {
        id = HashPath(path);
    }
    const std::unique_ptr<CfgView> settings = CfgView_NewDictionary();
    settings->SetString(id->c_str(), "log.syslogID");
    systemLog =
        Log_RegisterOutput(Log_NewSyslogOutput(kAppPrefix, "syslog", settings.get(), nullptr));
    if (systemLog == nullptr) {
        return false;
    }
    Log("syslog data: path = '%s' syslogID = '%s'\n", path.c_str(), id->c_str());
    return true;
}

std::unique_ptr<LogOutput> NewPermanentLog(const std::string& directory) {
    // Used when there is no configuration file to take the permissions from.
    uint32_t permissions = 0640;
    if (const auto config = ConfigDB_GetConfigFilePath()) {
        (void)File_GetFilePermissions(*config, &permissions);
    }
    const std::unique_ptr<CfgView> settings = CfgView_NewDictionary();
    // This names a key, not a file: the key under which a configured file name is looked up. The
    // one with the "qev." prefix wins when it is set.
    settings->SetString(ConfigDB_NotSet("qev.log.fileName") ? "log.filename" : "qev.log.fileName",
                        "log.config");
    settings->SetString(File_PathJoin(directory, kLogFileName).c_str(), "log.fileName");
    // Keeps the read and write bits and drops execute and set-id bits: a machine file with 0754
    // gives a log with 0644.
    settings->SetInt32(permissions & 0666, "log.permissions");
    return Log_NewFileOutput(kAppPrefix, "file", settings.get(), ConfigDB_GetCfgView());
}

// Makes `output` the permanent log. A temporary log is replaced and its contents are taken over;
// an earlier permanent log is replaced without that; with neither, the output is simply
// registered. On failure both pointers keep their values, so the old file still counts as the log.
bool SwitchTo(std::unique_ptr<LogOutput> output) {
    // Taken now because `output` is empty once it has been moved from.
    LogOutput* const next = output.get();
    if (temporaryLog != nullptr) {
        if (!Log_SwapOutput(temporaryLog, std::move(output), LogTakeOver::Contents)) {
            Warning("%s: Failed to transition temporary to permanent log file.\n",
                    "LogQEV_UpdateStateAndSwitchFile");
            return false;
        }
        // Cleared only after the swap has worked. This keeps at most one of the two file pointers
        // set.
        temporaryLog = nullptr;
    } else if (permanentLog != nullptr
                   ? !Log_SwapOutput(permanentLog, std::move(output), LogTakeOver::No)
                   : Log_RegisterOutput(std::move(output)) == nullptr) {
        Warning("%s: Permanent log file initialization failed.\n",
                "LogQEV_UpdateStateAndSwitchFile");
        return false;
    }
    permanentLog = next;
    return true;
}

// Clients and help pages are told where the log is.
void AnnounceFile() {
    const std::string name = Log_GetFileName();
    // No output writes to a file, so there is nothing to tell and isAnnounced stays as it was.
    if (name.empty()) {
        return;
    }
    isAnnounced = true;
    const auto path = File_FullPath(name);
    if (!path) {
        Warning("LOG failed to get full log file path.\n");
        return;
    }
    // A failure is only logged; the help pages' parameter is set all the same.
    if (!QEVVmdb_SetLogFileName(*path)) {
        Warning("LOG failed to record new log file (%s) with VMDB.\n", path->c_str());
    }
    URL_SetParamValue(URLParam::LogFile, path->c_str());
}

// Swapping an output for null takes it out of the log. The pointer is cleared with it, so a second
// call for the same output does nothing.
void Remove(LogOutput** output) {
    if (*output != nullptr) {
        Log_SwapOutput(*output, nullptr, LogTakeOver::No);
        *output = nullptr;
    }
}

void EndLogging() {
    Remove(&systemLog);
    if (temporaryLog != nullptr) {
        // Asked for before the removal, which clears the pointer; without the name the file
        // couldn't be deleted. A permanent file is closed but stays on the disk.
        const std::string name = Log_GetOutputFileName(temporaryLog);
        Remove(&temporaryLog);
        File_Unlink(name);
    }
    Remove(&permanentLog);
}

// --- What management clients see and do ---

void FieldsGet(Device*, LogQEVFields* fields) {
    std::string name = ConfigDB_GetString(nullptr, "qev.log.fileName")
                           .value_or(ConfigDB_GetString("", "log.fileName").value());
    if (name.empty()) {
        name = kLogFileName;
    }
    // A relative name belongs to the configuration's directory: "a.log" with "/vm" gives
    // "/vm/a.log".
    if (!File_IsFullPath(name)) {
        name = File_PathJoin(ConfigDB_GetConfigDir().value_or("."), name);
    }
    *fields = {.logFileName = File_FullPath(name).value_or(name),
               .enableLogging = ConfigDB_GetBool(true, "logging")};
}

bool LogMessage(Device*, const std::optional<std::string>& message) {
    if (message && !message->empty()) {
        // The client's text is an argument, not the format, so a percent sign in it is logged as
        // it stands.
        Log("%s", message->c_str());
    }
    return true;
}

// Refuses whatever it is asked; the pending message tells the client why.
bool SetLogLevel(Device*, const std::optional<std::string>&, const std::optional<std::string>&,
                 int32_t) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.LogQEV.noLogLevels)Log levels are disabled on this build type.");
    return false;
}

// --- Power-on ---

bool LogQEV_PowerOn() {
    // The user is asked only when the log has no output at all. Cancel makes this function return
    // false; with any other answer it goes on without a log.
    if (!Log_HasOutputs() &&
        Msg_Hint(MsgHintType::OkCancel,
                 "@&!*@*@(msg.noLogOutput)%s is running with no logging output. Logs improve %s's "
                 "ability to provide technical support if a problem occurs.\nSelect %s to continue "
                 "or %s to cancel.\n",
                 ProductState_GetName(), "Zorvan, Inc.",
                 Msg_LocalizeButtonLabel(Msg_OKCancelButtons[0]).c_str(),
                 Msg_LocalizeButtonLabel(Msg_OKCancelButtons[1]).c_str()) ==
            MsgHintAnswer::Cancel) {
        return false;
    }
    GuestLog_ReadConfig(ConfigDB_GetCfgView());
    Host_LogUname();
    ConfigDB_Log();
    Preference_Log();
    auto* device = new Device("LogQEV", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = LogQEV_GetZoradClass();
    Device_Register(device);
    LogQEV_Publish();
    return true;
}

// Levels of single modules would be reset at power-off: this build has none.
bool LogLate_PowerOn() { return true; }
void LogLate_PowerOff(Device*) {}

}  // namespace

const ZoradVTable_LogQEV _zoradvtable_LogQEV = {
    .fieldsGet = FieldsGet,
    .SetLogLevel = {.sync = SetLogLevel},
    .Log = {.sync = LogMessage},
};

// The file comes first, so that a warning about the system's log already has a place to go.
bool LogQEV_EarlyInit(const std::string& configPath) {
    const std::unique_ptr<CfgView> settings = CfgView_NewDictionary();
    settings->SetString("qev.log.temporaryFileName", "log.config");
    settings->SetString("qev", "log.suffix");
    settings->SetInt32(0, "log.rotateSize");
    settings->SetInt32(0, "log.keepOld");
    Log_SetProductInfo(ProductState_GetName(), ProductState_GetVersion(),
                       ProductState_GetBuildNumberString(), ProductState_GetBuildType());
    temporaryLog = Log_StartFileOutput(kAppPrefix, settings.get(), ConfigDB_GetCfgView(), false);
    if (temporaryLog == nullptr) {
        Warning("%s: Failed to establish temporary log file.\n", __func__);
        return false;
    }
    if (!LogQEVSetupSyslog(configPath)) {
        Warning("%s: Failed to establish the syslog.\n", __func__);
        // The temporary log stays registered here, and temporaryLog still points to it.
        return false;
    }
    return true;
}

// May be called again: a changed file name moves the log, an unchanged one leaves it alone.
void LogQEV_UpdateStateAndSwitchFile(const std::string& configDirectory) {
    if (!ConfigDB_GetBool(true, "logging")) {
        EndLogging();
        return;
    }
    std::unique_ptr<LogOutput> output = NewPermanentLog(configDirectory);
    if (output == nullptr) {
        Warning("%s: Failed to create log output.\n", __func__);
        return;
    }
    const std::string name = Log_GetOutputFileName(output.get());
    // The log is already there. The new output is dropped unused, as swapping a file for itself
    // would gain nothing.
    if (permanentLog != nullptr && Log_GetOutputFileName(permanentLog) == name) {
        return;
    }
    // Where the log can't go, it stays in the file that it has.
    if (File_IsSameFile(name, ConfigDB_GetConfigFilePath().value_or(""))) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.log.isConfigFile)The log file \"%s\" is the virtual "
                          "machine's configuration file. The log is not written there.\n",
                          name.c_str());
    } else if (Log_IsForeignFile(name)) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.log.isForeignFile)The file \"%s\" is not a log. The log is "
                          "not written there.\n",
                          name.c_str());
    } else if (!SwitchTo(std::move(output))) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.log.cannotOpen)The log file \"%s\" can't be written. The log "
            "is in \"%s\" instead.\n",
            name.c_str(), Log_GetFileName().c_str());
    }
    // A second chance: the id may be in the machine's configuration, which wasn't loaded at the
    // early start. The result is ignored, so a failure doesn't keep the file from being announced.
    if (systemLog == nullptr) {
        LogQEVSetupSyslog(name);
    }
    // Reached after a refusal, too. What is announced is the file that the log is really in, which
    // can be the temporary one.
    AnnounceFile();
}

bool LogQEV_HasTemporaryLog() { return temporaryLog != nullptr && !isAnnounced; }

POWERON_ROW(4, "Log", LogQEV_PowerOn, nullptr);
POWERON_ROW(40, "LogLate", LogLate_PowerOn, LogLate_PowerOff);

std::string LogQEV_FailedLogPath() {
    // The setting counts as on when it is missing. Once the log has left its temporary file or has
    // been announced, its path is known to others and it mustn't move.
    if (!LogQEV_HasTemporaryLog() || !HostConfig_GetBool(true, "qev.singlePanicFile")) {
        return "";
    }
    const auto directory = File_GetSafeTmpDir(true);
    return directory ? *directory + "/zorvan-panic.log" : "";
}
