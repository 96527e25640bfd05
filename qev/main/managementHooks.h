// What the machine tells its management: calls that the control server, the automation server, the
// published state and the guest variables implement.
#pragma once

#include <string>
#include <utility>
#include <vector>

// --- Changes of the application's state (qev/main/appState.h), on the thread that makes them ---

void ZoradControl_AppStateChanged(int variable, int oldCode, int newCode);
// Completes the pending power requests that the change answers.
void VMAutomation_ReportPowerOpFinished(int variable, int code, bool success, int error);
void QEVVmdb_ChangeStateCallback(int variable, int code);
// A reset request is being carried out.
void QEVVmdb_SetRequestReset(bool on);

// --- The configuration ---

// Publishes the machine's configuration again. Without "configDBLock".
void QEVVmdb_LoadConfig();

struct ConfigParamsFields {
    using Entries = std::vector<std::pair<std::string, std::string>>;  // name, value
    Entries values;                                                    // the machine's file
    Entries volatileValues;  // the configuration in effect
};
// Publishes the fields of the ConfigParams module.
bool ConfigParams_Put(const ConfigParamsFields& fields);

// --- Guest variables ---

enum GuestVarsFlags : int {
    GUESTVARS_FROM_GUEST = 1,
    GUESTVARS_FROM_CONFIG = 2,  // through the host's configuration view
    GUESTVARS_FROM_CHECKPOINT = 4,
};
// Sets a variable ("guestinfo.NAME"). 0 on success.
int GuestVars_Set(const std::string& key, const std::string& value, int flags);
