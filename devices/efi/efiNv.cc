// The device "efinv": 64 KiB of memory that outlives the machine's power cycles, in which the EFI
// firmware of old machines keeps its variables by itself. Newer ones have "pvnvram".
//
// It lies in the extended configuration space (devices/chipset/extCfg.h):
//
//     offset  length
//     0x280   4       "VNv", 0
//     0x284   4       0x8000: where the memory is
//     0x288   4       0x10000: its length
//     0x28C   4       command; reads as 0
//     0x8000          the memory
//
// The upper byte of a command says what to do, the rest is its operand.
#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "devices/chipset/extCfg.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/nvram/nvman.h"

namespace {

constexpr uint32_t kControlOffset = 0x280;
constexpr uint32_t kCommandRegister = 12;
constexpr uint32_t kMemoryOffset = 0x8000;
constexpr uint32_t kMemorySize = 0x10000;
constexpr std::array<uint32_t, 4> kRegisters = {0x00764E56, kMemoryOffset, kMemorySize, 0};

enum Command : uint32_t {
    COMMAND_COPY_FROM = 0x55,
    COMMAND_COPY_TO = 0x5D,
    COMMAND_COMMIT = 0xC0,
    COMMAND_COPY = 0xCB,
};
constexpr uint32_t kOperandMask = 0xFFFFFF;
constexpr uint32_t kUnset = UINT32_MAX;

constexpr char kEntry[] = "EFI_NV";

// Guarded by the default device lock.
struct EfiNv : Device {
    explicit EfiNv(const DeviceOps* deviceOps) : Device("efinv", deviceOps) { memory.fill(0xFF); }

    std::array<uint8_t, kMemorySize> memory;
    uint32_t copySource = kUnset;
    uint32_t copyDestination = kUnset;
    bool dirty = true;
    ExtCfgRegionPtr control;
    ExtCfgRegionPtr window;
};
EfiNv* efiNv = nullptr;

void Copy(uint32_t length) {
    if (length <= kMemorySize && efiNv->copySource < kMemorySize &&
        efiNv->copyDestination < kMemorySize && efiNv->copySource <= kMemorySize - length &&
        efiNv->copyDestination <= kMemorySize - length) {
        uint8_t* const memory = efiNv->memory.data();
        memmove(memory + efiNv->copyDestination, memory + efiNv->copySource, length);
        efiNv->copySource = efiNv->copyDestination = kUnset;
    }
}

void RunCommand(uint32_t value) {
    const uint32_t operand = value & kOperandMask;
    switch (value >> 24) {
        case COMMAND_COPY_FROM:
            efiNv->copySource = operand;
            break;
        case COMMAND_COPY_TO:
            efiNv->copyDestination = operand;
            break;
        case COMMAND_COMMIT:
            if (!Nvman_WriteEntry(kEntry, efiNv->memory)) {
                Log("%s: NVMAN failed putmemory.\n", efiNv->name.c_str());
            }
            break;
        case COMMAND_COPY:
            Copy(operand);
            break;
        default:
            break;
    }
}

uint32_t ReadControl(void*, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(kRegisters, offset, length, buffer);
}

uint32_t WriteControl(void*, uint32_t offset, uint32_t length, void* buffer) {
    efiNv->dirty = true;
    uint32_t value;
    if (offset == kCommandRegister && length == sizeof value) {
        memcpy(&value, buffer, sizeof value);
        RunCommand(value);
    }
    return length;
}

// Accesses lie within the region, which is as long as the memory.
uint32_t ReadMemory(void*, uint32_t offset, uint32_t length, void* buffer) {
    memcpy(buffer, &efiNv->memory[offset], length);
    return length;
}

uint32_t WriteMemory(void*, uint32_t offset, uint32_t length, void* buffer) {
    efiNv->dirty = true;
    memcpy(&efiNv->memory[offset], buffer, length);
    return length;
}

void Load(EfiNv* device) {
    if (!Nvman_ReadEntry(kEntry, device->memory, NvmanOnFailure::Fail)) {
        device->memory.fill(0xFF);
        if (!Nvman_WriteEntry(kEntry, device->memory)) {
            Log("%s: Cannot create non-volatile store, EFI settings will not persist.\n",
                device->name.c_str());
        }
    }
}

void Reset(Device*) {
    efiNv->dirty = true;
    efiNv->copySource = efiNv->copyDestination = kUnset;
}

int32_t Checkpoint(CheckpointState* state, void*) {
    if (!Checkpoint_IsSaving() && Checkpoint_IsGroupMissing(state)) {
        Load(efiNv);
        Reset(efiNv);
        return CHECKPOINT_DONE;
    }
    uint32_t size = kMemorySize;
    Checkpoint_Uint32(state, "nvSize", &size);
    if (size > kMemorySize) {
        return CHECKPOINT_FAILED;
    }
    if (!Checkpoint_IsSaving()) {
        efiNv->memory.fill(0xFF);
    }
    if (!Checkpoint_Block(state, "nvData", efiNv->memory.data(), size)) {
        return CHECKPOINT_FAILED;
    }
    Checkpoint_Uint32(state, "copySrc", &efiNv->copySource);
    Checkpoint_Uint32(state, "copyDest", &efiNv->copyDestination);
    efiNv->dirty = false;
    return Checkpoint_IsSaving() || Nvman_FlushAfterFTFailover(state, kEntry, efiNv->memory)
               ? CHECKPOINT_DONE
               : CHECKPOINT_FAILED;
}

void PowerOff(Device* device) {
    efiNv = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = [](void*) { return efiNv->dirty; },
};

bool PowerOn() {
    if (Firmware_IsBIOS() || HWVersionQEV_ConfigGetBool("efi.pvnvram.present")) {
        return true;
    }
    auto device = std::make_unique<EfiNv>(&kDeviceOps);
    device->control = ExtCfgRegionPtr(
        ExtCfgDevice_RegisterRegion("EFI NVRAM Control", kControlOffset, sizeof kRegisters,
                                    ReadControl, WriteControl, nullptr));
    device->window = ExtCfgRegionPtr(ExtCfgDevice_RegisterRegion(
        "EFI NVRAM", kMemoryOffset, kMemorySize, ReadMemory, WriteMemory, nullptr));
    if (device->control == nullptr || device->window == nullptr) {
        return false;
    }
    if (!Checkpoint_IsRestoring()) {
        Load(device.get());
    }
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    efiNv = device.release();
    Device_Register(efiNv);
    return true;
}

}  // namespace

POWERON_ROW(125, "EfiNv", PowerOn, nullptr);
