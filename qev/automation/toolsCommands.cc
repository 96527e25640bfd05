// A client upgrades the machine's virtual hardware.
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/automation/automationInt.h"
#include "qev/main/config/upgrade.h"

namespace {

JolError VMAutomation_UpgradeHardware(VMAutomationCommand*, JolCursor*) {
    MsgList messages;
    bool cancelled = false;
    Log("%s\n", __func__);
    if (Upgrade_DoUpgrade(0, 0, &cancelled, &messages)) {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.upgrade.success)You have successfully upgraded the virtual "
                          "machine.");
        return JOL_OK;
    }
    Msg_PostMsgList(MsgSeverity::Error, messages);
    return JOL_E_FAIL;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_UPGRADE_VIRTUAL_HARDWARE, kJolHeaderSize, VMAutomation_UpgradeHardware,
     VMAutomationAnswer::ByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationToolsHandlers = kHandlers;
