// The machine's configuration as management clients see and change it.
//
// Clients fetch and set entries by name through the ConfigParams module. Any thread may call,
// without "configDBLock".
#pragma once

#include <functional>

// Registers the module's device and publishes the fields once. Main thread, while powering on.
void ConfigParams_Register();
// Publishes the fields, soon, if a client has asked for them since the module was registered.
void ConfigParams_Refresh();

// A machine that is suspended and resumed within its process, as for a hot plug, takes up what
// clients have set meanwhile, and can't resume with some of it.
//
// Gives the entries of the machine's file that clients have changed since the last power-on their
// old values, but for those that have been changed again by others, and tells the user. False when
// there are none. Main thread, with the VM lock.
bool ConfigParams_TakeBackChanges();
// Notes for it what `change` does to the file's entries, for a client that doesn't use the module.
// Returns its result. Main thread.
bool ConfigParams_NoteChanges(const std::function<bool()>& change);
void ConfigParams_KeepChanges();  // the machine has powered on with them
