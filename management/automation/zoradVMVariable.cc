// The module "VMVariable": a client sets single variables, of the configuration or for the guest.
#include <string>

#include "lib/mirraneMsg/jolError.h"
#include "lib/user/msg.h"
#include "management/automation/variableCommands.h"
#include "management/automation/zoradModules.h"
#include "qev/main/device/device.h"
#include "zorad/modules/VMVariable.h"

namespace {

bool Report(JolError error) {
    if (error != JOL_OK) {
        Msg_Reset(false);
        Msg_AppendString(Jol_GetErrorText(error));
    }
    return error == JOL_OK;
}

bool ZoradVMVariable_SetConfig(Device*, const std::optional<std::string>& key,
                               const std::optional<std::string>& value) {
    return Report(key ? VMAutomation_SetConfig(*key, value.value_or("")) : JOL_E_INVALID_ARG);
}

bool ZoradVMVariable_WriteGuestVariable(Device*, const std::optional<std::string>& key,
                                        const std::optional<std::string>& value) {
    return Report(key ? VMAutomation_WriteGuestVariable(*key, value.value_or(""))
                      : JOL_E_INVALID_ARG);
}

}  // namespace

const ZoradVTable_VMVariable _zoradvtable_VMVariable = {
    .SetConfig = {.sync = ZoradVMVariable_SetConfig},
    .WriteGuestVariable = {.sync = ZoradVMVariable_WriteGuestVariable},
};

void ZoradVMVariable_Register() {
    auto* const device = new Device("VMVariable", &Device_DefaultOps);
    device->zoradClass = VMVariable_GetZoradClass();
    Device_Register(device);
}
