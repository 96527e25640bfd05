// The module "DizoBridge": applies configuration states that a client has stored in the tree
// database.
#include "zorad/modules/DizoBridge.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/device/device.h"

namespace {

// VMDB_MESSAGE_SHOWN is a success of which the user has been told more.
bool DizoBridgeReport(VmdbError error) {
    if (error >= 0 || error == VMDB_MESSAGE_SHOWN) {
        return true;
    }
    if (error == VMDB_STALE) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmhsbridge.reconfig.inprogress)An internal reconfiguration was in "
            "progress.");
    } else {
        Msg_AppendFormatted("@&!*@*@(msg.zorad.transport.vmdb)Transport (VMDB) error %d: %s.",
                            error, Vmdb_GetErrorText(error));
    }
    return false;
}

bool DizoBridgeSetCfgStateHandler(Device*, const std::optional<std::string>& path) {
    return DizoBridgeReport(QEVVmdb_SetCfgState(path.value_or("")));
}

bool DizoBridgeSetRawCfgStateHandler(Device*, const std::optional<std::string>& path) {
    return DizoBridgeReport(QEVVmdb_SetRawCfgState(path.value_or("")));
}

bool DizoBridge_PowerOn() {
    auto* const device = new Device("DizoBridge", &Device_DefaultOps);
    device->zoradClass = DizoBridge_GetZoradClass();
    Device_Register(device);
    return true;
}

}  // namespace

const ZoradVTable_DizoBridge _zoradvtable_DizoBridge = {
    .SetCfgState = {.sync = DizoBridgeSetCfgStateHandler},
    .SetRawCfgState = {.sync = DizoBridgeSetRawCfgStateHandler},
};

POWERON_ROW(179, "DizoBridge", DizoBridge_PowerOn, nullptr);
