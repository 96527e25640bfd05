// The module "DizoBridge": applies configuration states that a client has stored in the tree
// database.
#include "zorad/modules/DizoBridge.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/device/device.h"

namespace {

bool DizoBridgeReportVmdbError(VmdbError error) {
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
    const VmdbError error = QEVVmdb_SetCfgState(path.value_or(""));
    return error >= 0 || error == VMDB_MESSAGE_SHOWN || DizoBridgeReportVmdbError(error);
}

bool DizoBridgeSetRawCfgStateHandler(Device*, const std::optional<std::string>& path) {
    const VmdbError error = QEVVmdb_SetRawCfgState(path.value_or(""));
    return error >= 0 || DizoBridgeReportVmdbError(error);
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
