// The device "MemoryOverwriteRequest": where EFI firmware keeps the operating system's request to
// clear memory at the next start, and the lock with which the system protects it, with or without a
// key.
//
// It lies in the extended configuration space (devices/chipset/extCfg.h):
//
//     offset  length
//     0x470   1       version
//     0x471   1       the request, which can be written while the lock is open
//     0x478   8       state of the lock
//
// A write of 8 bytes to the lock is its key, which closes it or, the second time, opens it. A
// shorter write of another value than 0 closes it without a key. Without the right key it stays
// closed until the machine is reset.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "devices/chipset/extCfg.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"

namespace {

constexpr uint32_t kOffset = 0x470;

struct Registers {
    uint8_t version;
    uint8_t request;
    uint8_t reserved[6];
    uint64_t lock;
};
static_assert(sizeof(Registers) == 16);

enum LockState : uint64_t { LOCK_OPEN = 0, LOCK_CLOSED = 1, LOCK_CLOSED_WITH_KEY = 2 };

// Guarded by the default device lock.
struct MOR : Device {
    explicit MOR(const DeviceOps* deviceOps) : Device("MemoryOverwriteRequest", deviceOps) {}

    Registers registers = {.version = 0x80};
    uint64_t key = 0;  // while it is closed with one
    ExtCfgRegionPtr window;
};

uint32_t Read(void* data, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(static_cast<const MOR*>(data)->registers, offset, length,
                                   buffer);
}

uint32_t Write(void* data, uint32_t offset, uint32_t length, void* buffer) {
    auto* const mor = static_cast<MOR*>(data);
    Registers& registers = mor->registers;
    const uint8_t first = *static_cast<const uint8_t*>(buffer);
    if (offset == offsetof(Registers, request)) {
        if (registers.lock == LOCK_OPEN) {
            registers.request = first;
        }
        return 1;
    }
    if (offset != offsetof(Registers, lock)) {
        return 1;
    }
    uint64_t key;
    if (length < sizeof key) {
        if (registers.lock == LOCK_OPEN && first != 0) {
            registers.lock = LOCK_CLOSED;
        }
        return length;
    }
    memcpy(&key, buffer, sizeof key);
    if (registers.lock == LOCK_CLOSED_WITH_KEY) {
        registers.lock = std::exchange(mor->key, 0) == key ? LOCK_OPEN : LOCK_CLOSED;
    } else if (registers.lock == LOCK_OPEN) {
        registers.lock = LOCK_CLOSED_WITH_KEY;
        mor->key = key;
    }
    return sizeof key;
}

void Reset(Device* device) { static_cast<MOR*>(device)->registers.lock = LOCK_OPEN; }

int32_t Checkpoint(CheckpointState* state, void* data) {
    auto* const mor = static_cast<MOR*>(static_cast<Device*>(data));
    Registers& registers = mor->registers;
    Checkpoint_Uint8(state, "state", &registers.request);
    Checkpoint_Uint64(state, "lockState", &registers.lock);
    if (registers.lock > LOCK_CLOSED_WITH_KEY) {
        return CHECKPOINT_FAILED;
    }
    if (registers.lock == LOCK_CLOSED_WITH_KEY) {
        Checkpoint_Uint64(state, "lockPassword", &mor->key);
    }
    return CHECKPOINT_DONE;
}

constexpr DeviceOps kDeviceOps = {.powerOff = Device_DefaultPowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool PowerOn() {
    if (!HWVersionQEV_ConfigGetBool("windows.vbs.mor") || Firmware_IsBIOS()) {
        return true;
    }
    if (Chipset_GetVersion() == 0) {
        Log("MOR: Too old virtual hardware.\n");
        return false;
    }
    auto mor = std::make_unique<MOR>(&kDeviceOps);
    mor->window = ExtCfgRegionPtr(
        ExtCfgDevice_RegisterRegion("MOR", kOffset, sizeof(Registers), Read, Write, mor.get()));
    if (mor->window == nullptr) {
        return false;
    }
    mor->lock = Device_GetDefaultLock();
    mor->checkpointOps = &kCheckpointOps;
    Device_Register(mor.release());
    return true;
}

}  // namespace

POWERON_ROW(149, "MOR", PowerOn, nullptr);
