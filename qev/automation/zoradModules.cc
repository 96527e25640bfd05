#include "qev/automation/zoradModules.h"

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/automation/powerCommands.h"
#include "qev/main/device/device.h"
#include "qev/zorad/zorad.h"
#include "zorad/modules/VMAutomation.h"

namespace {

void PublishPause() {
    Device* const device = Zorad_LookupDevice("VMAutomation");
    VMAutomation_GetFields(device)->pauseState = VMAutomation_IsPaused();
    VMAutomation_Put(device);
}

bool ZoradVMAutomation_PauseVM(Device*) {
    VMAutomation_PauseVCPUs(true, "ZoradVMAutomationPause");
    PublishPause();
    return true;
}

bool ZoradVMAutomation_UnpauseVM(Device*) {
    VMAutomation_PauseVCPUs(false, "ZoradVMAutomationPause");
    PublishPause();
    return true;
}

bool VMAutomation_EarlyPowerOn() {
    VMAutomation_InitPause();
    auto* const device = new Device("VMAutomation", &Device_DefaultOps);
    device->zoradClass = VMAutomation_GetZoradClass();
    Device_Register(device);
    PublishPause();
    ZoradHotPlugManager_Register();
    ZoradVMVariable_Register();
    ZoradPowerState_Register();
    return true;
}

}  // namespace

const ZoradVTable_VMAutomation _zoradvtable_VMAutomation = {
    .PauseVM = {.sync = ZoradVMAutomation_PauseVM},
    .UnpauseVM = {.sync = ZoradVMAutomation_UnpauseVM},
};

POWERON_ROW(53, "VMAutomationEarly", VMAutomation_EarlyPowerOn, nullptr);
