// What the guest's tools do, as the automation clients' commands depend on it.
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "qev/automation/automationInt.h"
#include "qev/calls/automation.h"

namespace {

void HaveServiceChange(bool running) {
    vmAutomation.toolsServiceRuns = running;
    Log("%s: Tools daemon appears to have %s.\n", "VMAutomation_ToolsStatusCallback",
        running ? "started" : "stopped");
    VMAutomation_ReportResetPowerOn();
}

void HaveUserChange(bool running) {
    vmAutomation.toolsUserRuns = running;
    Log("%s: Tools user appears to have %s.\n", "VMAutomation_ToolsStatusCallback",
        running ? "started" : "stopped");
}

}  // namespace

void VMAutomation_ToolsStatusCallback(const std::string& program, bool running) {
    if (program == "daemon" && running != vmAutomation.toolsServiceRuns) {
        HaveServiceChange(running);
    } else if (program == "userProc" && running != vmAutomation.toolsUserRuns) {
        HaveUserChange(running);
    }
}
