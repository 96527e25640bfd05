// Requests of clients, and the execution state.
//
// A client asks for a change of state by making an element of the state's array "req/#" and
// pointing its node "new" at it. The process carries out one such request at a time, the busy
// operation, and writes the outcome into the element's "status". Meanwhile all further requests
// wait, since the callbacks of QEVVmdb_GetRequestCtx are held.
//
// Main thread.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "lib/vmdb/vmdb.h"

// Starts the busy operation for the request that the "new" node of `updates` points to. Returns a
// context at the request element, and its absolute path. Null when there is nothing to carry out: a
// path that can't be is taken back.
std::unique_ptr<VmdbCtx> QEVVmdbBeginBusyOpFromVmdbUpdate(std::span<const VmdbUpdate> updates,
                                                          std::string* request);

// Writes the outcome: a negative `error` with `ok` is a success with warnings, without it the
// reason. VMDB_FALSE when the request isn't the busy one.
VmdbError QEVVmdbEndBusyOp(const std::string& request, VmdbError error, bool ok);

// Whether a machine in that execution state is as a client wants it. A fast suspend saves the
// machine like any other where no process takes it over.
bool QEVVmdbIsReached(const std::string& wanted, const std::string& state);

// The request won't be carried out any more. One that has its outcome keeps it.
void QEVVmdbRefuseRequest(const std::string& request);

// Notes what the user has been told during the busy operation: a failure then ends with that text.
void QEVVmdb_SetBusyOpError(const std::string& text);
// The request that is being carried out, or none.
std::optional<std::string> QEVVmdb_GetBusyRequest();

// The command element of the snapshot that is being taken, absolute and with a final "/": its
// progress shows there, too. Empty without one.
void QEVVmdb_SetSnapshotCommand(const std::string& element);
const std::string& QEVVmdb_GetSnapshotCommand();

// Asks for a suspend, as a client would. `softOption` may be null. False on failure.
bool QEVVmdb_QueueSuspend(const char* softOption);
// A request for an execution state is being carried out.
bool QEVVmdb_InExecRequest();
