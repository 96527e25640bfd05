// What the machine tells its management: calls that the control server, the automation server, the
// published state and the guest variables implement.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lib/misc/secret.h"
#include "lib/vmdb/vmdb.h"

enum class MsgSeverity : int;
struct MiscOptsFields;
struct MsgList;
struct UpgradeFields;
struct UUIDQEVFields;
struct ZoradClass;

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
// A new context at the root of the machine's state in the tree database (lib/vmdb/vmdb.h), and the
// path of that root. Null on failure.
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx();
std::string QEVVmdb_GetVmPath();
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
// The guest has halted for good. True when a client wanted the machine to power off then, which has
// been requested. On a virtual CPU's thread with the VM lock held.
bool VMAutomation_HandleCLIHLTEvent();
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

// --- Messages (qev/main/vui.h). Any thread. ---

unsigned ZoradTransport_ServerNumClients();  // connected clients of the control server
// False when the process was started as one of several instances for the same user interface.
bool QEVVmdb_IsInstanceZero();
// Runs the poll loop of nested waits once; with `wait` for up to a second when nothing is due.
void QEVVmdb_PumpPoll(bool wait);

enum class VUIDialogType : int { Post = 0, Hint = 1, Question = 2 };
// Show a dialog. `detail` is the post's severity, the hint's type or the question's default button;
// the question's buttons end with a null.
void QEVVmdb_DialogQueue(VUIDialogType type, int detail, const MsgList& messages,
                         const char* const* buttons, int id);
void Zorad_MessageQueue(VUIDialogType type, int detail, const MsgList& messages,
                        const char* const* buttons, int id);
// The dialog has been answered elsewhere.
void QEVVmdb_DialogReply(int id, int answer);
void Zorad_MessageDismiss(int id, int answer);
// Every message that is posted, shown or not.
void Zorad_MsgPostHook(MsgSeverity severity, const MsgList& messages);
// Count the dialogs and, with `blocking`, those that somebody waits for.
void VMAutomation_OpenUIDialog(bool blocking);
void VMAutomation_CloseUIDialog(bool blocking);

// Progress, as for the callbacks of lib/user/msg.h. True when the user has cancelled.
bool QEVVmdb_Progress(const char* id, const std::string& text, int percent, bool cancellable);
// The path that stands for the operation in the other two calls; empty when it can't be shown.
std::optional<std::string> QEVVmdb_LazyProgressStart(const char* id, const std::string& text,
                                                     bool cancellable);
bool QEVVmdb_LazyProgress(const std::string& path, const char* id, const std::string& text,
                          bool cancellable, int percent);
void QEVVmdb_LazyProgressEnd(const std::string& path);

void QEVVmdb_AddStatusMessage(const std::string& text, int id);  // or replaces it
void QEVVmdb_RemoveStatusMessage(int id);
void QEVVmdb_SetToolsVersionStatus(bool installable, int status);

// --- Statistics and identity ---

bool QEVVmdb_UpdateMStat(const std::string& group, const std::string& name,
                         const std::string& value);
bool QEVVmdb_SetUUIDLocation(const std::string& uuid);
bool QEVVmdb_SetUUIDBios(const std::string& uuid);
// Publishes the fields of the UUIDQEV module (qev/main/uuidQEV.h).
bool UUIDQEV_Put(const UUIDQEVFields& fields);

// Publishes the fields of the Upgrade module (qev/main/upgrade.h).
bool Upgrade_Put(const UpgradeFields& fields);
const ZoradClass* Upgrade_GetZoradClass();  // its management interface; null: none

// --- Guest variables ---

enum GuestVarsFlags : int {
    GUESTVARS_FROM_GUEST = 1,
    GUESTVARS_FROM_CONFIG = 2,  // through the host's configuration view
    GUESTVARS_FROM_CHECKPOINT = 4,
};
// Sets a variable ("guestinfo.NAME"). 0 on success.
int GuestVars_Set(const std::string& key, const std::string& value, int flags);
