// The module "Bootstrap", which clients reach as long as the process lives, also without a machine.
//
// Through it a client powers the machine on, and is told why that fails. It also sees the messages
// of the user (qev/zorad/userMessages.h).
//
// Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/user/msgList.h"

enum class MsgSeverity : int;
struct BootstrapFields;
struct ZoradRequest;

// ---- For the power cycle ---------------------------------------------------------------------

// A state of the process has changed (qev/main/appState.h). Answers the client that has powered the
// machine on, or reset it.
void Zorad_AppStateChanged(int variable, int oldCode, int newCode);
// The process ends because it couldn't start the machine. Waits for a client that asks for the
// power-on, where one may come, and tells it.
void Zorad_ReportExitError(int status);
// Every message that is posted, shown or not: warnings and errors tell why a power-on fails. Any
// thread.
void Zorad_MsgPostHook(MsgSeverity severity, const MsgList& messages);

// How far the power-on is, in steps, and how far the restoring of a saved state in it. True when
// the client has cancelled the power-on.
bool Zorad_SetPowerOnProgress(uint64_t done, uint64_t total);
bool Zorad_SetRestoreProgress(uint64_t done, uint64_t total);
bool Zorad_RefreshPowerOnProgress();  // reports it again
void Zorad_CancelPowerOn();           // as a client does

// The request is answered when the machine is on again.
void Zorad_Reset(const ZoradRequest& request);
void Zorad_SetMigrateReady(bool ready, bool flush);  // `flush`: the process ends soon
// The machine has stopped. Clients wait while it is off between two runs.
void Zorad_StopListen();
// The machine runs again, or won't: answers requests that have waited for fields, and those for
// modules that haven't come back.
void Zorad_EndRestart();

// ---- For the server --------------------------------------------------------------------------

void ZoradBootstrap_Attach();
void ZoradBootstrap_Detach();
// Null while the process starts or ends.
BootstrapFields* ZoradBootstrap_GetFields();
bool ZoradBootstrap_Publish();
// A request has come. The first that asks for a power-on which has failed already gets its outcome.
void ZoradBootstrap_NoteRequest(const ZoradRequest& request, std::string_view module,
                                std::string_view operation);
// The request waits for the outcome of a power-on.
bool ZoradBootstrap_IsPowerOnRequest(const ZoradRequest& request);
