#include "devices/chipset/acpiGpe.h"

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"

namespace {

constexpr uint32_t kEvents = 64;
constexpr uint32_t kLastOffset = 5;
constexpr uint32_t kSavedWords = 2;
constexpr uint32_t kRestoredWords = 8;  // other versions may know more events

// Bit n of each bank belongs to event n.
struct AcpiGPEState : Device {
    explicit AcpiGPEState(const DeviceOps* deviceOps) : Device("acpiGPE", deviceOps) {}

    uint64_t status = 0;
    uint64_t enable = 0;
    uint64_t asserted = 0;
    uint64_t implemented = 0;
    uint64_t wakeCapable = 0;
    void (*callback)(void*) = nullptr;
    void* callbackData = nullptr;
    bool modified = false;
};
AcpiGPEState* gpe = nullptr;

// For a call that changes the event.
uint64_t Touch(uint32_t event) {
    VERIFY(event < kEvents);
    gpe->modified = true;
    return uint64_t{1} << event;
}

uint32_t WindowOf(uint64_t bank, uint32_t offset) {
    return offset <= kLastOffset ? static_cast<uint32_t>(bank >> 8 * offset) : 0;
}

uint64_t BankOf(uint32_t window, uint32_t offset) {
    return offset <= kLastOffset ? uint64_t{window} << 8 * offset : 0;
}

void Notify() {
    if (gpe->callback != nullptr) {
        gpe->callback(gpe->callbackData);
    }
}

void Save(CheckpointState* state) {
    for (uint32_t i = 0; i < kSavedWords; i++) {
        uint32_t status = WindowOf(gpe->status, 4 * i);
        uint32_t enable = WindowOf(gpe->enable, 4 * i);
        Checkpoint_Uint32(state, {"gpe.status", i}, &status);
        Checkpoint_Uint32(state, {"gpe.enable", i}, &enable);
    }
}

// An unknown event stays pending, so that the guest's handler for it runs if it has one.
void Restore(CheckpointState* state) {
    uint64_t statusBank = 0;
    uint64_t enableBank = 0;
    for (uint32_t i = 0; i < kRestoredWords; i++) {
        const uint32_t known = WindowOf(gpe->implemented, 4 * i);
        uint32_t status = WindowOf(gpe->status, 4 * i);
        uint32_t enable = WindowOf(gpe->enable, 4 * i) & known;
        Checkpoint_Uint32(state, {"gpe.status", i}, &status);
        if ((status & ~known) != 0) {
            Warning(
                "AcpiGPE: An unknown ACPI notification is pending in this virtual machine "
                "(index=%u, pending=%08X, known=%08X)\n",
                i, status, known);
        }
        Checkpoint_Uint32(state, {"gpe.enable", i}, &enable);
        if ((enable & ~known) != 0) {
            Warning(
                "AcpiGPE: Ignoring unknown notification bits (index=%u, enabled=%08X, "
                "known=%08X)\n",
                i, enable, known);
        }
        statusBank |= BankOf(status, 4 * i);
        enableBank |= BankOf(enable & known, 4 * i);
    }
    gpe->status = statusBank;
    gpe->enable = enableBank;
    if ((gpe->status & ~gpe->implemented) != 0) {
        Notify();
    }
}

void PowerOff(Device* device) {
    gpe = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = [](CheckpointState* state, void*) -> int32_t {
        AcpiGPE_Checkpoint(state);
        return CHECKPOINT_DONE;
    },
    .saveNeeded = [](void*) { return AcpiGPE_IsModified(); },
};

bool PowerOn() {
    gpe = new AcpiGPEState(&kDeviceOps);
    gpe->lock = Device_GetDefaultLock();
    gpe->checkpointOps = &kCheckpointOps;
    Device_Register(gpe);
    return true;
}

}  // namespace

POWERON_ROW(91, "AcpiGPE", PowerOn, nullptr);

void AcpiGPE_RegisterEvent(uint32_t event, AcpiGPEWake wake) {
    const uint64_t bit = Touch(event);
    gpe->implemented |= bit;
    gpe->wakeCapable |= wake == AcpiGPEWake::Yes ? bit : 0;
}

void AcpiGPE_UnregisterEvent(uint32_t event) {
    const uint64_t bit = Touch(event);
    for (uint64_t* bank :
         {&gpe->status, &gpe->enable, &gpe->asserted, &gpe->implemented, &gpe->wakeCapable}) {
        *bank &= ~bit;
    }
}

void AcpiGPE_Assert(uint32_t event) {
    const uint64_t bit = Touch(event);
    gpe->asserted |= bit;
    if ((gpe->status & bit) == 0) {
        gpe->status |= bit;
        Notify();
    }
}

void AcpiGPE_Deassert(uint32_t event) { gpe->asserted &= ~Touch(event); }

uint32_t AcpiGPE_ReadStatus(uint32_t offset) { return WindowOf(gpe->status, offset); }

uint32_t AcpiGPE_ReadEnable(uint32_t offset) { return WindowOf(gpe->enable, offset); }

void AcpiGPE_WriteStatus(uint32_t offset, uint32_t value) {
    gpe->modified = true;
    if (const uint64_t cleared = BankOf(value, offset) & gpe->status & ~gpe->asserted) {
        gpe->status &= ~cleared;
        Notify();
    }
}

void AcpiGPE_WriteEnable(uint32_t offset, uint32_t value, uint32_t size) {
    gpe->modified = true;
    const uint32_t bytes = size >= 1 && size < 4 ? (1u << 8 * size) - 1 : UINT32_MAX;
    const uint64_t writable = BankOf(bytes, offset) & gpe->implemented;
    const auto isPending = [=] { return WindowOf(gpe->status & gpe->enable, offset) != 0; };
    const bool wasPending = isPending();
    gpe->enable = (gpe->enable & ~writable) | (BankOf(value, offset) & writable);
    if (isPending() != wasPending) {
        Notify();
    }
}

void AcpiGPE_SetSCICallback(void (*callback)(void* data), void* data) {
    gpe->callback = callback;
    gpe->callbackData = data;
}

bool AcpiGPE_SCIPending() { return (gpe->status & gpe->enable) != 0; }

bool AcpiGPE_AnyStatus() { return gpe->status != 0; }

bool AcpiGPE_WakePending() { return (gpe->status & gpe->wakeCapable & UINT8_MAX) != 0; }

void AcpiGPE_Checkpoint(CheckpointState* state) {
    const bool saving = Checkpoint_IsSaving();
    gpe->modified = false;
    // Older versions have only these 16 events.
    auto status = static_cast<uint16_t>(saving ? gpe->status : 0);
    auto enable = static_cast<uint16_t>(saving ? gpe->enable : 0);
    Checkpoint_Uint16(state, "pm.gpSts", &status);
    Checkpoint_Uint16(state, "pm.gpEn", &enable);
    if (saving) {
        Save(state);
    } else {
        gpe->status = status;
        gpe->enable = enable;
        Restore(state);
    }
}

bool AcpiGPE_IsModified() { return gpe->modified; }
