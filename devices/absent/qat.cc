// Compression and encryption accelerators, "qat0" to "qat3". This build has no model of them: a
// machine that is configured with one doesn't power on.
#include <string>

#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"
#include "vmcore/deviceCensus.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/sharedArea.h"
#include "zorad/modules/QAT.h"

namespace {

constexpr int kMaxDevices = 4;

// What each device shares with the monitor.
constexpr uint32_t kSharedWithBoth = 488;
constexpr uint32_t kSharedWithProcess = 88;

const char* QAT_SelectMonitorModule() {
    const uint32_t count = Net_GetNumAdapters().qat;
    if (count == 0) {
        return nullptr;
    }
    SharedArea_Reserve("qatSharedUMK", count * kSharedWithBoth);
    SharedArea_Reserve("qatSharedUM", count * kSharedWithProcess);
    return "qat-qat";
}

bool QAT_PowerOn(const std::string& name, int, Device**) {
    Warning("The VQAT feature is not available\n");
    Msg_AppendFormatted(
        "@&!*@*@(msg.qat.notAvailable)%s has no accelerators for compression and encryption. "
        "Remove \"%s\" from the virtual machine.\n",
        ProductState_GetName(), name.c_str());
    return false;
}

void QATGetFields(Device*, QATFields* fields) {
    fields->perDevice.clear();
    for (int i = 0; i < kMaxDevices; i++) {
        if (ConfigDB_GetBool(false, "qat%d.present", i)) {
            fields->perDevice.push_back(
                {.label = "qat" + std::to_string(i),
                 .pciSlotNumber = ConfigDB_GetInt32(-1, "qat%d.pciSlotNumber", i),
                 .capabilities = ConfigDB_GetInt32(0, "qat%d.capabilities", i)});
        }
    }
}

bool QATClassNew() {
    auto* const device = new Device("QATClass", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = QAT_GetZoradClass();
    Device_Register(device);
    QAT_Publish();
    return true;
}

}  // namespace

const ZoradVTable_QAT _zoradvtable_QAT = {.fieldsGet = QATGetFields};

MONITOR_MODULE_CHOOSER(VQAT, QAT_SelectMonitorModule);
ADAPTER_CLASS_FUNCTIONS(qat, QATClassNew, QAT_PowerOn, nullptr);
