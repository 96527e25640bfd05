// What the machine tells its management: calls that the control server, the automation server, the
// published state and the guest variables implement.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lib/misc/secret.h"

struct MiscOptsFields;
struct MsgList;

// --- Changes of the application's state (qev/main/appState.h), on the thread that makes them ---

void ZoradControl_AppStateChanged(int variable, int oldCode, int newCode);
// Completes the pending power requests that the change answers.
void VMAutomation_ReportPowerOpFinished(int variable, int code, bool success, int error);
void QEVVmdb_ChangeStateCallback(int variable, int code);
// A reset request is being carried out.
void QEVVmdb_SetRequestReset(bool on);

// --- Start of the process ---

// Takes the connections that the process was started with ("-@"); an empty text has none. False
// when the arguments can't be used.
bool QEVVmdb_ParseInstanceArgs(const std::string& arguments, const std::string& configPath);
// Publishes the machine's configuration and accepts connections, once the file is loaded.
bool QEVVmdb_LateInit();
unsigned QEVVmdb_GetNumConnections(const char* tag);  // "ui": user interfaces; null: all
// Asks the user interface for the keys that its user has unlocked: a text of
// KeyLocator_ExportCache. Blocks for up to "qev.keylocator.timeout.ms" (60,000) milliseconds. Empty
// when it doesn't answer.
std::optional<SecretText> QEVVmdb_GetKeyLocatorCache();
// Publishes where the log is.
bool QEVVmdb_SetLogFileName(const std::string& path);
// The process ends because it couldn't start the machine. Waits for a client that asks for the
// power-on, where one may come, and tells it.
void Zorad_ReportExitError(int status);

// --- Power-on and power-off ---

// Step `done` of `total` of the power-on. True when the user cancelled it.
bool Zorad_SetPowerOnProgress(uint64_t done, uint64_t total);
void Zorad_FailHotPlugRequest();           // the power-on that completes a hot-plug request failed
void Zorad_StopListen();                   // the machine has stopped
void ZoradTransport_ServerResumeListen();  // the machine runs
// False with a message when no hot-plug batch is open.
bool ZoradHotPlugManager_IsBatchActive(MsgList* messages);
// Appends that the operation isn't supported on this platform.
void Zorad_ErrNotOnThisPlatform(MsgList* messages);

enum VMAutomationEvent : int {
    VMAUTOMATION_EVENT_POWERED_ON = 0,
};
void VMAutomation_ReportEvent(int event);
void VMAutomation_ReportResetPowerOn();  // a reset has powered the machine on again

// --- The configuration ---

// Publishes the machine's configuration again. Without "configDBLock".
void QEVVmdb_LoadConfig();

struct ConfigParamsFields {
    using Entries = std::vector<std::pair<std::string, std::string>>;  // name, value
    Entries values;                                                    // the machine's file
    Entries volatileValues;  // the configuration in effect
};
// Publishes the fields of the ConfigParams module.
bool ConfigParams_Put(const ConfigParamsFields& fields);

// Publishes the fields of the MiscOpts module (qev/main/miscOpts.h).
bool MiscOpts_Put(const MiscOptsFields& fields);

// --- Guest variables ---

enum GuestVarsFlags : int {
    GUESTVARS_FROM_GUEST = 1,
    GUESTVARS_FROM_CONFIG = 2,  // through the host's configuration view
    GUESTVARS_FROM_CHECKPOINT = 4,
};
// Sets a variable ("guestinfo.NAME"). 0 on success.
int GuestVars_Set(const std::string& key, const std::string& value, int flags);
