// The process's own tree database: what the rest of qev/vmdb shares. Everybody else includes
// qev/calls/vmdb.h.
//
// The machine's state lies below "/vm/#_QEV", and relative paths start there. Clients write
// requests into the tree; the callback sets carry them out.
//
// Main thread, unless said otherwise.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"

inline constexpr char kVmPath[] = "/vm/#_QEV";
// Counts the changes of the configuration. A client's request names the count of the tree that it
// has copied.
inline constexpr char kConfigGeneration[] = "/vm/#_QEV/qev/cfgState/val/generationNo";

VmdbDb* QEVVmdb_GetDb();  // null outside the process's life

// The context whose callbacks carry out requests. It is served while the machine runs or is paused,
// and holds its requests back while one is being carried out.
VmdbCtx* QEVVmdb_GetRequestCtx();
// The context that stands for the guest's tools. It has no callbacks.
VmdbCtx* QEVVmdb_GetGuestCtx();
// The adaptor that serves the connections, also in nested waits.
std::shared_ptr<VmdbOnPoll> QEVVmdb_GetPumpedPoll();

// A context at the machine's root for another user; its callbacks run on the main thread. Null on
// failure. Any thread.
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtxForUser(std::optional<std::string_view> user);

// The last client has gone, or will not come: the process may end when it is idle.
void QEVVmdb_EnableIdleExit();

// Runs `write` in one transaction, with a context at the machine's root; again when another thread
// has come between. False on failure, which is logged and has changed nothing. Any thread.
bool QEVVmdb_Publish(const char* name, const std::function<VmdbError(VmdbCtx*)>& write);

// Adds 1 to a number.
VmdbError QEVVmdb_Increment(VmdbCtx* context, const std::string& path);
// Outdates the requests of clients that have copied the configuration before.
VmdbError QEVVmdb_CountConfigChange(VmdbCtx* context);

// Logs a failure as "NAME failed: ret = TEXT". Any thread.
void QEVVmdb_LogFailure(const char* name, VmdbError error);
// For failures that only an inconsistent database brings about: ends the process.
void QEVVmdb_Require(const char* name, VmdbError error);

// ---- Connections (connections.cc) ------------------------------------------------------------

// Opens the socket through which further clients connect.
bool QEVVmdb_ListenForClients();

// The client that has written the command at or above `path`. Empty for this process's own.
std::string QEVVmdb_GetClient(std::string_view path);
// `lost` is called with every client that goes, once, however often it is registered. A command
// that holds something for its client ends then: nobody else knows of it.
void QEVVmdb_OnClientLost(void (*lost)(const std::string& client));

// The process ends: answers the commands and requests in the tree that have no answer yet.
void QEVVmdbRefuseRequests();

// ---- Callback sets, which management/vmdb fills ----------------------------------------------

// Each registers one set for the life of the process.
VmdbError QEVVmdbCb_RegisterEarlyCallbacks(VmdbCtx* context);
VmdbError QEVVmdbCb_RegisterOBCallbacks(VmdbCtx* context);
