// Calls into the control server and the management classes, for the layers below, which can't
// include the owner's own headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

enum class VUIDialogType : int;
enum class MsgSeverity : int;
struct MsgList;

// Forgets what the adapter was to do after a migration. Any thread.
void QEVZoradClassEthernet_SetMigrateConnect(int adapter, int value);

void ZoradControl_AppStateChanged(int variable, int oldCode, int newCode);
// The process ends because it couldn't start the machine. Waits for a client that asks for the
// power-on, where one may come, and tells it.
void Zorad_ReportExitError(int status);

// Step `done` of `total` of the power-on. True when the user cancelled it.
bool Zorad_SetPowerOnProgress(uint64_t done, uint64_t total);
void Zorad_FailHotPlugRequest();           // the power-on that completes a hot-plug request failed
void Zorad_StopListen();                   // the machine has stopped
void ZoradTransport_ServerResumeListen();  // the machine runs
// False with a message when no hot-plug batch is open.
bool ZoradHotPlugManager_IsBatchActive(MsgList* messages);

unsigned ZoradTransport_ServerNumClients();  // connected clients of the control server
void Zorad_MessageQueue(VUIDialogType type, int detail, const MsgList& messages,
                        const char* const* buttons, int id);
void Zorad_MessageDismiss(int id, int answer);
// Every message that is posted, shown or not.
void Zorad_MsgPostHook(MsgSeverity severity, const MsgList& messages);
