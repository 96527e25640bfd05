// What the guest's tools do, as the automation clients' commands depend on it.
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "management/automation/guestCommands.h"
#include "qev/calls/automation.h"

namespace {

// A program that the tools have started can't be reported any more once they have stopped. They may
// only be starting anew, which takes them less than an answer.
void OnServiceGone(void*) { VMAutomation_DiscardPrograms(JOL_E_TOOLS_NOT_RUNNING, false); }
void OnUserGone(void*) { VMAutomation_DiscardPrograms(JOL_E_TOOLS_NOT_RUNNING, true); }

void VMAutomationScheduleToolsStopCheck(PollCallbackFn check) {
    if (!VMAutomation_QEVIsShuttingDown()) {
        Poll_CallbackRTime(check, nullptr,
                           static_cast<int64_t>(VMAutomation_GetRPCTimeoutInUSecs()), false,
                           nullptr);
    }
}

void NoteChange(const char* program, bool running, PollCallbackFn check) {
    Log("%s: Tools %s appears to have %s.\n", "VMAutomation_ToolsStatusCallback", program,
        running ? "started" : "stopped");
    Poll_CallbackRemoveRTime(check, nullptr, false);
    if (!running) {
        VMAutomationScheduleToolsStopCheck(check);
    }
}

}  // namespace

void VMAutomation_ToolsStatusCallback(const std::string& program, bool running) {
    if (program == "daemon" && running != vmAutomation.toolsServiceRuns) {
        vmAutomation.toolsServiceRuns = running;
        NoteChange("daemon", running, OnServiceGone);
        VMAutomation_ReportResetPowerOn();
    } else if (program == "userProc" && running != vmAutomation.toolsUserRuns) {
        vmAutomation.toolsUserRuns = running;
        NoteChange("user", running, OnUserGone);
        if (running) {
            VMAutomationCompleteUserActionWaits(JOL_OK);
        }
    }
}

void VMAutomation_ReportToolsVersion(uint32_t version) {
    Log("%s, capabilities set, version=%u\n", __func__, version);
    if (version != 0) {
        vmAutomation.toolsHaveCapabilities = true;
        VMAutomation_CompleteCapabilityWaits();
    }
}

uint64_t VMAutomation_GetRPCTimeoutInUSecs() {
    constexpr int32_t kMost = 2'147;
    constexpr int32_t kDefault = 60;
    const int32_t value = ConfigDB_GetInt32(kDefault, "guest.commands.rpc.timeout");
    if (value >= 0 && value <= kMost) {
        return uint64_t{1'000'000} * static_cast<uint32_t>(value);
    }
    Log("%s: Invalid timeout value %d specified. Must be in the range [0-%d]. Using default value "
        "%d seconds.\n",
        __func__, value, kMost, kDefault);
    return uint64_t{1'000'000} * kDefault;
}
