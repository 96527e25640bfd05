// The machine's configuration as management clients see and change it.
//
// Clients fetch and set entries by name through the ConfigParams module. Any thread may call,
// without "configDBLock".
#pragma once

#include <string>

#include "qev/calls/zorad.h"

// Registers the module's device and publishes the fields once. Main thread, while powering on.
void ConfigParams_Register();

// The fields as they are now. Afterwards every change is published. The keys that encrypt the
// machine's files aren't among them.
ConfigParamsFields ConfigParams_GetFields();
// Publishes the fields if a client has asked for them since the module was registered.
void ConfigParams_Refresh();

// Set an entry, or remove it when the value is null, and write the machine's file. The first
// changes the file's own settings and returns false when there were messages, which are pending.
// The other changes a setting wherever it stands, also for this run only.
bool ConfigDBZoradSetEntry(const std::string& name, const char* value);
bool ConfigDBZoradSetVolatileEntry(const std::string& name, const char* value);
