#include "vmcore/memory/a20.h"

#include <atomic>

#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"

namespace {

struct Lines {
    uint8_t gate;
    uint8_t fast;  // of port 0x92
    bool operator==(const Lines&) const = default;
};

void PowerOff(Device* device);
void Reset(Device*);
constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
};

struct A20Device : Device {
    A20Device() : Device("A20", &kDeviceOps) {}

    Lines* const lines = SharedArea_GetPerVM<Lines>("a20Lines");
    const std::atomic<uint8_t>* const enabled = kSharedA20Enabled.Get();
    Lines saved = {};  // as the last checkpoint has them
};
A20Device* a20 = nullptr;

void PowerOff(Device* device) {
    a20 = nullptr;
    Device_DefaultPowerOff(device);
}

void TellMonitor() {
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_A20), MonitorAction_TargetVCPU());
}

void Reset(Device*) {
    constexpr Lines kAfterReset = {.gate = 1, .fast = 0};
    if (*a20->lines != kAfterReset) {
        *a20->lines = kAfterReset;
        TellMonitor();
    }
}

int32_t Checkpoint(CheckpointState* state, void*) {
    a20->saved = *a20->lines;
    Checkpoint_Uint8(state, "gate", &a20->lines->gate);
    Checkpoint_Uint8(state, "fast", &a20->lines->fast);
    return CHECKPOINT_DONE;
}

bool SaveNeeded(void*) { return *a20->lines != a20->saved; }

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = SaveNeeded,
};

bool PowerOn() {
    a20 = new A20Device;
    a20->lines->gate = 1;
    a20->checkpointOps = &kCheckpointOps;
    a20->lock = Device_GetDefaultLock();
    Device_Register(a20);
    return true;
}

}  // namespace

uint8_t A20_GetGate() { return a20->lines->gate; }

void A20_SetGate(uint8_t value) {
    if (a20->lines->gate != value) {
        a20->lines->gate = value;
        TellMonitor();
    }
}

bool A20_GetFastGate() { return a20->lines->fast != 0; }

void A20_SetFastGate(bool on) {
    if (A20_GetFastGate() != on) {
        a20->lines->fast = on;
        TellMonitor();
    }
}

bool A20_IsEnabled() { return *a20->enabled != 0; }

POWERON_ROW(135, "A20", PowerOn, nullptr);
