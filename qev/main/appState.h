// What the process is doing, announced to its management clients.
//
// Written by the thread that makes the transition, read by any, without a lock.
#pragma once

enum class AppStateVariable : int {
    Power = 0,
    Checkpoint = 1,
    Startup = 2,
    Consolidation = 3,
};

// The numbers are shared with the management clients.
enum AppStateCode : int {
    APPSTATE_POWERED_OFF = 1870,
    APPSTATE_POWERING_ON = 1871,
    APPSTATE_POWERED_ON = 1872,

    APPSTATE_NO_CHECKPOINT = 1873,
    APPSTATE_SUSPENDED_READ_ONLY = 1874,  // the state file may not be changed
    APPSTATE_SUSPENDED = 1875,
    APPSTATE_SUSPENDED_OTHER = 1876,
    APPSTATE_HANDED_OVER = 1972,  // to another process, by a fast suspend or a migration

    APPSTATE_STARTING = 1877,  // also after a fast hand-over has completed
    APPSTATE_STARTED = 1878,   // the configuration file is known

    APPSTATE_CONSOLIDATING = 1880,
    APPSTATE_NOT_CONSOLIDATING = 1881,
};

// Stores the code and tells the control server, the automation server and the published state, in
// this order, also when the code is the same as before.
void AppState_Set(AppStateVariable variable, int code);
int AppState_Get(AppStateVariable variable);
