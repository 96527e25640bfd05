// The clients of the machine's tree database: who they are, and how they come in.
//
// The process is started with a first client's socket ("-@"); further ones connect through the
// socket "qev-vmdb" of the process's socket directory.
//
// Main thread.
#pragma once

#include <optional>
#include <string>

const std::string& QEVVmdb_GetConfigPath();  // as the command line names it, made absolute

// Sends every client now what it has to hear.
void QEVVmdb_FlushConnections();

// While a machine moves between two processes of the host, both serve its configuration file. Only
// the primary one shows dialogs. False when the role can't be changed.
bool QEVVmdb_SetPrimaryInstance(bool primary);
