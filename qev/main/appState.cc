#include "qev/main/appState.h"

#include <atomic>

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/zorad/zoradBootstrap.h"

namespace {

std::atomic<int> codes[] = {APPSTATE_POWERED_OFF, APPSTATE_NO_CHECKPOINT, APPSTATE_STARTING,
                            APPSTATE_NOT_CONSOLIDATING};

// Announces the codes that the process starts with.
bool AppState_Init() {
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_OFF);
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_NO_CHECKPOINT);
    AppState_Set(AppStateVariable::Startup, APPSTATE_STARTING);
    AppState_Set(AppStateVariable::Consolidation, APPSTATE_NOT_CONSOLIDATING);
    return true;
}

}  // namespace

void AppState_Set(AppStateVariable variable, int code) {
    const int index = static_cast<int>(variable);
    const int old = codes[index].exchange(code);
    Zorad_AppStateChanged(index, old, code);
    VMAutomation_ReportPowerOpFinished(index, code, true, 0);
    QEVVmdb_ChangeStateCallback(index, code);
}

int AppState_Get(AppStateVariable variable) { return codes[static_cast<int>(variable)]; }

INIT_ROW(10, "AppState", AppState_Init, nullptr);
