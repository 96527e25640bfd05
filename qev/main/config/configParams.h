// The machine's configuration as management clients see and change it.
//
// Clients fetch and set entries by name through the ConfigParams module. Any thread may call,
// without "configDBLock".
#pragma once

// Registers the module's device and publishes the fields once. Main thread, while powering on.
void ConfigParams_Register();
// Publishes the fields, soon, if a client has asked for them since the module was registered.
void ConfigParams_Refresh();
