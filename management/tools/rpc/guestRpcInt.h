// What the files of guest RPC share. All with the default device lock.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "qev/calls/guestRpc.h"

struct CheckpointState;

// ---- The command table (guestRpcTable.cc) ------------------------------------------------------

// Runs the guest's command line. `answered` gets the whole answer, "1 " or "0 " and the handler's
// reply: before this returns, or after the command's work.
using GuestRpcAnsweredFn = std::function<void(std::string answer)>;
void GuestRpcRunCommand(const GuestRpcChannelInfo& channel, std::string_view commandLine,
                        const GuestRpcAnsweredFn& answered);

// ---- Messages to the guest (guestRpcTclo.cc) ---------------------------------------------------

void GuestRpcTclo_PowerOn();
void GuestRpcTclo_Reset();
// All messages are done, and their owners have been told.
void GuestRpcTclo_PowerOff();
// The guest's programs aren't saved with the machine: they register again when it runs on.
void GuestRpcTclo_Save();
void GuestRpcTclo_Continue();  // the machine itself does, after a save
// Calls the completions that wait for the poll loop. Main thread, without the default device lock.
void GuestRpcTclo_FlushCompletions();

// ---- vSockets (guestRpcVsock.cc) ---------------------------------------------------------------

void GuestRpcVsock_Start();  // when the guest starts
void GuestRpcVsock_CloseConnections();
void GuestRpcVsock_Stop();
// Connections for commands of the guest are saved with the machine. Resume: it runs on from there.
[[nodiscard]] bool GuestRpcVsock_Checkpoint(CheckpointState* state);
void GuestRpcVsock_Resume();

// Connections for messages to the guest have numbers of their own.
inline constexpr unsigned kGuestRpcVsockChannels = 8;
bool GuestRpcVsock_Send(unsigned channel, std::string_view text);
void GuestRpcVsock_Close(unsigned channel);  // does nothing when it is closed
int64_t GuestRpcVsock_GetLastActivity(unsigned channel);
// Tell guestRpcTclo.cc of a connection, of what comes there, and of its end.
void GuestRpcTclo_Connected(unsigned channel);
void GuestRpcTclo_Receive(unsigned channel, std::string_view message);
void GuestRpcTclo_ConnectionClosed(unsigned channel);

// ---- Auditing (guestRpc.cc) --------------------------------------------------------------------

// Logs the beginning of a message when the configuration asks for it. `peer`: the command or the
// application, or empty.
enum class GuestRpcDirection { Incoming, Outgoing };
void GuestRpcAudit(const char* protocol, unsigned channel, GuestRpcDirection direction,
                   std::string_view peer, std::string_view payload);
