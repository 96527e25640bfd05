// The module "VMVariable": a client sets single variables, of the configuration or for the guest.
#include <strings.h>

#include <string>

#include "lib/log/log.h"
#include "lib/mirraneMsg/jolError.h"
#include "lib/user/msg.h"
#include "qev/automation/zoradModules.h"
#include "qev/calls/tools.h"
#include "qev/main/config/configDB.h"
#include "qev/main/device/device.h"
#include "zorad/modules/VMVariable.h"

namespace {

constexpr char kGuestPrefix[] = "guestinfo.";

bool Report(JolError error) {
    if (error != JOL_OK) {
        Msg_Reset(false);
        Msg_AppendString(Jol_GetErrorText(error));
    }
    return error == JOL_OK;
}

JolError SetConfig(std::string key, const std::string& value) {
    // As the configuration reads the key.
    key.erase(0, key.find_first_not_of(" \t"));
    if (key.empty() || key.find('=') != std::string::npos) {
        return JOL_E_INVALID_ARG;
    }
    if (strncasecmp(key.c_str(), kGuestPrefix, sizeof kGuestPrefix - 1) == 0) {
        Log("VMAutomation: SetConfig is trying to modify a guestinfo variable (%s)\n", key.c_str());
        return JOL_E_INVALID_ARG;
    }
    return ConfigDB_SetAny(value, key) ? JOL_OK : JOL_E_INVALID_ARG;
}

bool ZoradVMVariable_SetConfig(Device*, const std::optional<std::string>& key,
                               const std::optional<std::string>& value) {
    return Report(key ? SetConfig(*key, value.value_or("")) : JOL_E_INVALID_ARG);
}

JolError VMAutomationTranslateGuestVarsError(int error) {
    switch (error) {
        case 0:
            return JOL_OK;
        case 1:
            return JOL_E_OUT_OF_MEMORY;
        case 2:
            return JOL_E_INVALID_ARG;
        default:
            return JOL_E_FAIL;
    }
}

bool ZoradVMVariable_WriteGuestVariable(Device*, const std::optional<std::string>& key,
                                        const std::optional<std::string>& value) {
    return Report(key ? VMAutomationTranslateGuestVarsError(
                            GuestVars_Set(kGuestPrefix + *key, value.value_or(""), 0))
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
