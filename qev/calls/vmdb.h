// What the machine publishes in its tree database (qev/vmdb), for everybody who has something to
// tell the clients. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "lib/misc/secret.h"
#include "lib/vmdb/vmdb.h"

struct MsgList;

void QEVVmdb_RegisterConfigurableDevice(const std::string& name);
void QEVVmdb_UnregisterConfigurableDevice(const std::string& name);
// Publishes a device as connected to `client`, or as disconnected with null. Any thread.
void QEVVmdb_Connect(const std::string& name, const char* client);
// Publishes whether a device could be connected when the guest started: a DeviceConnectResult. Any
// thread.
void QEVVmdb_SetDevPresent(const std::string& name, int connectResult);

// Publishes the device "memory" with its size.
bool QEVVmdb_SetMemorySize(uint32_t sizeMB);
// And by what steps and up to what size it can grow.
bool QEVVmdb_SetMemoryHotAdd(uint32_t granuleMB, uint32_t maxMB);

void QEVVmdb_AddLED(int id, const std::string& deviceName, int type);  // LEDType
void QEVVmdb_UpdateLED(int id, int state);                             // LEDState
void QEVVmdb_RemoveLED(int id);

void QEVVmdb_ChangeStateCallback(int variable, int code);
// Completes the request of a client that waits for a change of the execution state.
void QEVVmdb_EndCurrentExecReq();

// Takes the connections that the process was started with ("-@"); an empty text has none. False
// when the arguments can't be used.
bool QEVVmdb_ParseInstanceArgs(const std::string& arguments, const std::string& configPath);
// The descriptor of the management socket that the process was started with, and whether its peer
// is the user interface; -1 when there is none.
int QEVVmdb_GetTransportSocket(bool* isUI);
// Publishes the machine's configuration and accepts connections, once the file is loaded.
bool QEVVmdb_LateInit();
// The process ends. New clients are refused by the host from now on; those that have connected are
// still taken.
void QEVVmdb_StopListen();
// Clients can't send any more, and all that they have sent has come in when this returns.
void QEVVmdb_EndIntake();
unsigned QEVVmdb_GetNumConnections(const char* tag);  // "ui": user interfaces; null: all
// Asks the user interface for the keys that its user has unlocked: a text of
// KeyLocator_ExportCache. Blocks for up to "qev.keylocator.timeout.ms" (60,000) milliseconds. Empty
// when it doesn't answer.
std::optional<SecretText> QEVVmdb_RequestKeyLocatorCache();
// A new context at the root of the machine's state in the tree database (lib/vmdb/vmdb.h), and the
// path of that root. Null on failure. Callbacks run, on the main thread, only for the second kind.
// Any thread.
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx();
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtxWithCallbacks();
std::string QEVVmdb_GetVmPath();
// Apply the configuration state that a client has stored at the path of a request: the settings of
// devices, or those of the machine's file.
VmdbError QEVVmdb_SetCfgState(const std::string& requestPath);
VmdbError QEVVmdb_SetRawCfgState(const std::string& requestPath);
// Publishes where the log is.
bool QEVVmdb_SetLogFileName(const std::string& path);

// Publishes the machine's configuration again, as ConfigDB_WriteConfig does after each change
// (qev/main/config/configFile.h), which is what other modules call. Any thread: the main thread
// does it. Without "configDBLock".
void QEVVmdb_LoadConfig();
void QEVVmdb_LoadRawConfig();  // only the list of the keys. Any thread
// Publishes where the image with the tools for the guest system is, or that there is none.
void QEVVmdbGuest_SetToolsImagePath(const std::optional<std::string>& path);
// False when the process was started as one of several instances for the same user interface.
bool QEVVmdb_IsPrimaryInstance();
// Runs the poll loop of nested waits once; with `wait` for up to a second when nothing is due.
void QEVVmdb_PumpPoll(bool wait);

enum class VUIDialogType : int { Post = 0, Hint = 1, Question = 2 };
// Show a dialog. `detail` is the post's severity, the hint's type or the question's default button;
// the question's buttons end with a null.
void QEVVmdb_DialogQueue(VUIDialogType type, int detail, const MsgList& messages,
                         const char* const* buttons, int id);
// The dialog has been answered elsewhere.
void QEVVmdb_DialogReply(int id, int answer);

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

bool QEVVmdb_UpdateMStat(const std::string& group, const std::string& name,
                         const std::string& value);
bool QEVVmdb_SetUUIDLocation(const std::string& uuid);
bool QEVVmdb_SetUUIDBios(const std::string& uuid);

// The device of the host that clients have chosen for one whose backing is to be detected.
std::optional<std::string> QEVVmdb_GetAutodetectHostDevice(const std::string& device);
