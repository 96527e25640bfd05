// Changes of the configuration that clients ask for through the tree database.
//
// Main thread.
#pragma once

#include <functional>
#include <string>

#include "lib/config/cfgView.h"
#include "lib/vmdb/vmdb.h"

// Lets `change` set keys, and takes all of them over or, when it fails or the rules refuse one,
// none; the user has then been told. QEVVmdb_EndConfigChange comes next.
VmdbError QEVVmdb_ChangeConfig(const std::function<VmdbError(CfgView*)>& change);
// Writes what a client has changed in its copy of the tree, which is at the context's current path.
// For the above.
VmdbError QEVVmdb_WriteChanges(VmdbCtx* context, CfgView* view, bool* changed);
// Saves and shows what has come of it, and outdates the requests of clients that have copied the
// configuration before. `isSaved` is false when the file couldn't be written, of which the user has
// been told: the settings are in force, and the next write saves them.
VmdbError QEVVmdb_EndConfigChange(VmdbCtx* context, bool* isSaved);

// Sets the keys that the request element at `request` lists ("val", as in lib/vmdbvmcfg/rawCfg.h).
// VMDB_MESSAGE_SHOWN when they are in force but not saved.
VmdbError QEVVmdb_SetRawCfgState(const std::string& request);
