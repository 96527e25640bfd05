#include "devices/hotplug/vmGenCtr.h"

#include <array>
#include <cstring>

#include "devices/chipset/acpiNotify.h"
#include "devices/chipset/extCfg.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/random.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// The one register: the guest-physical address of the value, a multiple of 16.
constexpr uint64_t kAddressEnable = 0x1;
constexpr uint64_t kAddressReserved = 0xE;

struct VMGenCtr : Device {
    explicit VMGenCtr(const DeviceOps* deviceOps) : Device("VMGenCtr", deviceOps) {}

    std::array<uint64_t, 2> value = {};
    uint64_t address = 0;
    bool locked = false;
    ExtCfgRegionPtr region;
    AcpiNotifyClientPtr client;
};
VMGenCtr* counter = nullptr;

bool IsConfigured() { return GuestOS_ConfigGetBool("vmGenCounter.enable"); }

void VMGenCtrUpdateCount() {
    if ((counter->address & kAddressEnable) == 0) {
        return;
    }
    const uint64_t address = counter->address & ~kAddressEnable;
    if (PhysMem_IsValidRange(address, sizeof counter->value)) {
        PhysMem_Write(address, counter->value.data(), sizeof counter->value, PHYSMEM_WRITE,
                      PHYSMEM_REQUESTER_CPU);
    } else {
        static uint32_t logged;
        LogThrottled(&logged, "%s: failed to write PA %#lx\n", __func__, address);
    }
}

// Guests may look at either half alone.
void VMGenCtrNewGeneration() {
    for (uint64_t& word : counter->value) {
        const uint64_t old = word;
        while (word == old || word == 0) {
            VERIFY(Random_Crypto(sizeof word, &word));
        }
    }
    ConfigDB_SetInt64(static_cast<int64_t>(counter->value[0]), "vm.genid");
    ConfigDB_SetInt64(static_cast<int64_t>(counter->value[1]), "vm.genidX");
    ConfigDB_WriteConfig();
}

uint32_t VMGenCtrAddrRead(void*, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(counter->address, offset, length, buffer);
}

uint32_t VMGenCtrAddrWrite(void*, uint32_t offset, uint32_t length, void* buffer) {
    if (counter->locked) {
        return length;
    }
    memcpy(reinterpret_cast<uint8_t*>(&counter->address) + offset, buffer, length);
    if ((counter->address & kAddressReserved) != 0) {
        static uint32_t logged;
        LogThrottled(&logged, "%s: reserved bits set: addr reg=%#lx disabling device.\n", __func__,
                     counter->address);
        counter->address &= ~(kAddressReserved | kAddressEnable);
    }
    VMGenCtrUpdateCount();
    return length;
}

void VMGenCtr_Reset(Device*) {
    counter->locked = false;
    counter->address = 0;
}

int32_t VMGenCtrCheckpoint(CheckpointState* state, void*) {
    Checkpoint_Uint64(state, "AddrReg", &counter->address);
    Checkpoint_Uint64(state, "CtrCount", &counter->value[0]);
    if (!Checkpoint_Uint64(state, "CtrCountX", &counter->value[1]) && IsConfigured()) {
        Log("%s: Failing restore from old Win8 checkpoint\n", __func__);
        return CHECKPOINT_FAILED;
    }
    Checkpoint_Bool(state, "vmGenCtrAddrLocked", &counter->locked);
    return CHECKPOINT_DONE;
}

// A guest that goes on from a snapshot, or in a copy of the machine, has had this state before.
int32_t VMGenCtrStunEvent(CheckpointState* state, void*) {
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORE_SYNC &&
        (Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_SNAPSHOT || UUIDQEV_WasCopied())) {
        VMGenCtrNewGeneration();
        VMGenCtrUpdateCount();
        if ((counter->address & kAddressEnable) != 0) {
            AcpiNotifyClient_Post(counter->client.get(), ACPI_NOTIFY_GENERATION, {});
        }
    }
    return CHECKPOINT_DONE;
}

void VMGenCtr_PowerOff(Device* device) {
    counter = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = VMGenCtr_PowerOff,
    .reset = VMGenCtr_Reset,
};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = VMGenCtrCheckpoint,
    .sync = VMGenCtrStunEvent,
};

bool PowerOn() {
    if (!IsConfigured() || Chipset_GetVersion() == 0) {
        return true;
    }
    counter = new VMGenCtr(&kDeviceOps);
    counter->lock = Device_GetDefaultLock();
    counter->checkpointOps = &kCheckpointOps;
    counter->value = {static_cast<uint64_t>(ConfigDB_GetInt64(0, "vm.genid")),
                      static_cast<uint64_t>(ConfigDB_GetInt64(0, "vm.genidX"))};
    if (counter->value[0] == 0 || UUIDQEV_WasCopied()) {
        VMGenCtrNewGeneration();
    }
    counter->region.reset(ExtCfgDevice_RegisterRegion("vmGenCtrAddr", 0x408,
                                                      sizeof counter->address, VMGenCtrAddrRead,
                                                      VMGenCtrAddrWrite, nullptr));
    counter->client = AcpiNotifyQueue_AddClient(nullptr, ACPI_NOTIFY_GENERATION, nullptr, nullptr);
    Device_Register(counter);
    return true;
}

}  // namespace

POWERON_ROW(104, "VMGenCtr", PowerOn, nullptr);

void VMGenCtr_LockAddr() {
    if (counter != nullptr) {
        counter->locked = true;
    }
}
