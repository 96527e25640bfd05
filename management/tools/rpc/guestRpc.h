// Guest RPC, whole: what modules beside management/tools need is in qev/calls/guestRpc.h.
//
//     guestRpc.cc        both directions, over guest messages (guestMsg.h)
//     guestRpcTable.cc   the table of the guest's commands
//     guestRpcVsock.cc   commands over vSockets
//
// RPCI, from the guest: a command line, answered by "1 " or "0 " and a text. TCLO, to the guest: a
// program asks for work by an empty message, or by the answer to the last one. First it is handed
// "reset" and registers with "OK ATR NAME"; answers are "OK TEXT" or "ERROR TEXT". Programs are
// asked now and then whether they still live ("ping").
//
// Calls take the default device lock themselves. It comes behind the VM lock.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "qev/calls/guestRpc.h"

// Who may run a command beyond what the configuration says ("guest_rpc.rpci.auth…").
struct GuestRpcAccess {
    bool privilegedOnly = false;        // the guest's administrator, over a vSocket
    const char* application = nullptr;  // whose commands the configuration can restrict together
};
void GuestRpc_RegisterCommandEx(GuestRpcRow row, const char* isolation, const char* command,
                                GuestRpcHandler handler, void* data, const GuestRpcAccess& access);
bool GuestRpc_IsCommandRegistered(GuestRpcRow row);

// Sends to every application that has registered.
void GuestRpc_BroadcastTCLOMsg(std::string_view message);
// The guest is still to answer it. When it has, `done` may be yet to come.
bool GuestRpc_IsPending(GuestRpcMessageId message);
// Gives a message up; its `done` is called as for any other. Does nothing when it is done already.
void GuestRpc_CancelTCLOMsg(GuestRpcMessageId message);
// The first one for the application that begins with the prefix. False when there is none.
bool GuestRpc_CancelTCLOMsgByPrefix(const std::string& application, std::string_view prefix);
