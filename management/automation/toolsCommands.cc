// A client installs the guest's tools, and upgrades the machine's virtual hardware.
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "management/automation/guestCommands.h"
#include "qev/calls/tools.h"
#include "qev/main/config/upgrade.h"

namespace {

// ---- The tools' installation -------------------------------------------------------------------

constexpr size_t kInstallSize = 59;

void VMAutomationOnFinishToolInstall(void* data, int result) {
    VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    const JolError error = VMAutomation_TranslateToolInstallError(result);
    if (command == nullptr) {
        Log("VMAutomation: Ignoring Tools install finish callback.\n");
        return;
    }
    Log("%s: Tools install finished %s (tools err %d, jol err %ld).\n", __func__,
        result == 0 ? "successfully" : "unsuccessfully", result, static_cast<long>(error));
    VMAutomation_SendResponse(command, error);
}

JolError VMAutomation_InstallTools(VMAutomationCommand* command, JolCursor* body) {
    constexpr uint32_t kUpgradeOnly = 0x1;
    constexpr uint32_t kSynchronous = 0x2;  // the client only waits for the start
    const auto options = JolMsg_Read<uint32_t>(body);
    const auto length = JolMsg_Read<uint32_t>(body);
    const std::string arguments = JolMsg_ReadFixedString(body, length);
    if (body->error != JOL_OK) {
        return body->error;
    }
    const bool waits = (command->request.flags & kSynchronous) == 0;
    const std::optional<std::string> given =
        arguments.empty() ? std::nullopt : std::optional(arguments);
    const uint64_t id = command->id;
    const int result = ToolInstall_Begin(given, waits ? VMAutomationOnFinishToolInstall : nullptr,
                                         VMAutomation_ToData(id), TOOL_INSTALL_DEFAULT, {},
                                         (options & kUpgradeOnly) != 0);
    if (result != 0 && Msg_HasPending()) {
        Msg_Post(MsgSeverity::Warning);
    }
    if (!waits && result == 0) {
        VMAutomationOnFinishToolInstall(VMAutomation_ToData(id), result);
    }
    // Who waits is answered by the installer, also of a failure to start.
    return waits ? JOL_OK : VMAutomation_TranslateToolInstallError(result);
}

JolError VMAutomation_CancelInstallTools(VMAutomationCommand*, JolCursor*) {
    ToolInstall_Cancel();
    return JOL_OK;
}

// ---- The virtual hardware ----------------------------------------------------------------------

JolError VMAutomation_UpgradeHardware(VMAutomationCommand*, JolCursor*) {
    MsgList messages;
    bool cancelled = false;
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
    {JOL_COMMAND_INSTALL_TOOLS, kInstallSize, VMAutomation_InstallTools},
    {JOL_COMMAND_CANCEL_INSTALL_TOOLS, kJolHeaderSize, VMAutomation_CancelInstallTools,
     VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_UPGRADE_VIRTUAL_HARDWARE, kJolHeaderSize, VMAutomation_UpgradeHardware,
     VMAutomationAnswer::ByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationToolsHandlers = kHandlers;

JolError VMAutomation_TranslateToolInstallError(int result) {
    constexpr JolError kErrors[] = {
        JOL_OK,
        JOL_E_TOOLS_INSTALL_NO_IMAGE,
        JOL_E_TOOLS_INSTALL_IMAGE_INACCESIBLE,
        JOL_E_TOOLS_INSTALL_NO_DEVICE,
        JOL_E_TOOLS_INSTALL_DEVICE_NOT_CONNECTED,
        JOL_E_TOOLS_INSTALL_CANCELLED,
        JOL_E_TOOLS_INSTALL_INIT_FAILED,
        JOL_E_TOOLS_INSTALL_AUTO_NOT_SUPPORTED,
        JOL_E_TOOLS_INSTALL_ALREADY_UP_TO_DATE,
        JOL_E_TOOLS_INSTALL_GUEST_NOT_READY,
        JOL_E_TOOLS_INSTALL_IN_PROGRESS,
        JOL_E_TOOLS_INSTALL_SIG_CHECK_FAILED,
        JOL_E_TOOLS_INSTALL_ERROR,
        JOL_E_TOOLS_INSTALL_IMAGE_COPY_FAILED,
    };
    return result >= 0 && result < static_cast<int>(std::size(kErrors)) ? kErrors[result]
                                                                        : JOL_E_TOOLS_INSTALL_ERROR;
}
