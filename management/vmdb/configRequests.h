// Changes of the configuration that clients ask for through the tree database.
//
// Main thread.
#pragma once

#include <functional>
#include <string>

#include "lib/config/cfgView.h"
#include "lib/vmdb/vmdb.h"

// Lets `change` set keys, and takes all of them over or, when it fails or the rules refuse one,
// none; the user has then been told. The machine's file isn't written yet.
VmdbError QEVVmdb_ChangeConfig(const std::function<VmdbError(CfgView*)>& change);
// Writes what a client has changed in its copy of the tree, which is at the context's current path.
// For the above.
VmdbError QEVVmdb_WriteChanges(VmdbCtx* context, CfgView* view, bool* changed);
// Writes the file after a client's change. False when that failed, of which the user has been told:
// the settings are in force, and the next write saves them.
bool QEVVmdb_SaveConfig();
// Publishes what has been changed without a word, before a client's request for the whole
// configuration is read: it takes from there what the client leaves out.
void QEVVmdb_RefreshConfig();
// Publishes the configuration again after a client's change, which the caller then counts.
void QEVVmdb_AnnounceConfigChange();

// Sets the keys that the request element at `request` lists ("val", as in lib/vmdbvmcfg/rawCfg.h).
// VMDB_MESSAGE_SHOWN when they are in force but not saved.
VmdbError QEVVmdb_SetRawCfgState(const std::string& request);
