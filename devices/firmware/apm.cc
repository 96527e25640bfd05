// The backdoor command through which a BIOS passes on calls of Advanced Power Management.
#include "devices/chipset/chipset.h"
#include "devices/firmware/backdoor.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/device/device.h"
#include "vmcore/cpu/vcpuRegisters.h"

namespace {

enum Function : uint32_t { APM_SET_POWER_STATE = 0x07, APM_GET_CAPABILITIES = 0x10 };
constexpr uint16_t kPowerOff = 7;  // in BX

constexpr char kGroup[] = "BackdoorAPM";

uint32_t ServeAPM(void*) {
    switch (Backdoor_GetSubcommand()) {
        case APM_SET_POWER_STATE:
            if (static_cast<uint16_t>(VC_GetReg32(VCPU_RBX)) == kPowerOff) {
                Chipset_GuestInitiatedPowerOff();
            }
            return kBackdoorUnavailable;
        case APM_GET_CAPABILITIES:  // DX had to hold the port: gives the BIOS its own back
            VC_SetReg32(VCPU_RDX, VC_GetReg32(VCPU_RDX) >> 16);
            return 0;
        default:
            return kBackdoorUnavailable;
    }
}

// There is no state, but older versions expect the item.
int32_t Checkpoint(CheckpointState* state, void*) {
    if (Checkpoint_IsSaving()) {
        int32_t value = 1;
        Checkpoint_Int32(state, "state", &value);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = [](void*) { return false; },
};

bool PowerOn() {
    Checkpoint_RegisterGroup(kGroup, kCheckpointOps, nullptr, nullptr);
    Backdoor_RegisterCommand(BACKDOOR_CMD_APM, "apmFunctionDisable", ServeAPM, nullptr,
                             Device_GetDefaultLock(), BACKDOOR_VM_LOCK);
    return true;
}

void PowerOff(Device*) { Checkpoint_UnregisterGroup(kGroup); }

}  // namespace

POWERON_ROW(131, "APM", PowerOn, PowerOff);
