// The module "PCIBridge": the configured bridges, as management clients see them.
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "qev/main/device/device.h"
#include "zorad/modules/PCIBridge.h"

namespace {

constexpr int kMaxBridges = 15;
constexpr CfgEnumEntry kKinds[] = {
    {"pciBridge", PCIBridgeFields::PCIBRIDGE_VIRTUALDEV_PCIBRIDGE},
    {"pcieRootPort", PCIBridgeFields::PCIBRIDGE_VIRTUALDEV_PCIEROOTPORT},
    {nullptr, -1}};

void FieldsGet(Device*, PCIBridgeFields* fields) {
    CfgView* const view = ConfigDB_GetCfgView();
    fields->perDevice.clear();
    for (int i = 0; i < kMaxBridges; ++i) {
        const std::string name = "pciBridge" + std::to_string(i);
        if (view->GetBool(false, name + ".present")) {
            fields->perDevice.push_back(
                {.label = name,
                 .functions = view->GetInt32(1, name + ".functions"),
                 .pciSlotNumber = view->GetInt32(-1, name + ".pciSlotNumber"),
                 .virtualDev = static_cast<PCIBridgeFields::VirtualDev>(
                     CfgView_GetEnum(view, name + ".virtualDev", kKinds))});
        }
    }
}

// Only now do the bridges have their slots.
void PostPowerOn(Device*) { PCIBridge_Publish(); }

constexpr DeviceOps kDeviceOps = {
    .powerOff = Device_DefaultPowerOff,
    .postPowerOn = PostPowerOn,
};

bool Init() {
    auto* const device = new Device("PCIBridgeClass", &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = PCIBridge_GetZoradClass();
    Device_Register(device);
    return true;
}

}  // namespace

const ZoradVTable_PCIBridge _zoradvtable_PCIBridge = {.fieldsGet = FieldsGet};

ADAPTER_CLASS_FUNCTIONS(pciBridge, Init, nullptr, nullptr);
