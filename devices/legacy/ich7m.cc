// The device "ich7m": as much of an ICH7-M as guests need that look for the HPET through it.
// Function 00:1F.0 has no ids, only the base of the root complex's registers, and those say where
// the HPET is.
#include <cstring>

#include "devices/chipset/extCfg.h"
#include "devices/legacy/hpet.h"
#include "devices/pci/pci.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/log/log.h"
#include "qev/main/device/device.h"

namespace {

constexpr uint32_t kLPCDevice = 31;
constexpr uint32_t kRCBA = 0xF0;  // of the configuration space
constexpr uint32_t kRCBAEnable = 0x1;
constexpr uint32_t kMMIOBaseFlags = 0xF;

// In the extended configuration space.
constexpr uint32_t kRootComplexOffset = 0x4000;
constexpr uint32_t kRootComplexSize = 0x4000;

constexpr struct {
    uint32_t offset;
    uint32_t value;
} kRegisters[] = {
    {0x3404, 0x80},  // HPTC: the HPET is enabled, at the first of its addresses
    {0x3410, 0x40},  // GCS
};

struct ICH7M : Device {
    using Device::Device;
    ExtCfgRegion* rootComplex = nullptr;
};

void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void*) {
    if (!PCI_IsWrite(flags)) {
        *value =
            PCI_DwordOffset(address) == kRCBA
                ? (ExtCfgDevice_GetMMIOBase() & ~kMMIOBaseFlags) + kRootComplexOffset + kRCBAEnable
                : UINT32_MAX;
    }
}

const uint32_t* FindRegister(uint32_t offset) {
    for (const auto& reg : kRegisters) {
        if (offset - reg.offset < sizeof reg.value) {
            return &reg.value;
        }
    }
    return nullptr;
}

uint32_t ICH7MRootComplexRead(void*, uint32_t offset, uint32_t length, void* buffer) {
    static uint32_t complaints;
    if (const uint32_t* const value = FindRegister(offset)) {
        return ExtCfgDevice_ReadRecord(*value, offset % sizeof *value, length, buffer);
    }
    LogThrottled(&complaints, "%s: unknown Root Complex offset %04X -> %u zero bytes.\n", __func__,
                 offset, length);
    memset(buffer, 0, length);
    return length;
}

uint32_t ICH7MRootComplexWrite(void*, uint32_t offset, uint32_t length, void*) {
    static uint32_t complaints;
    if (FindRegister(offset) == nullptr) {
        LogThrottled(&complaints, "%s: %u bytes -> unknown Root Complex offset %04X.\n", __func__,
                     length, offset);
    }
    return length;
}

void PowerOff(Device* device) {
    ExtCfgDevice_UnregisterRegion(static_cast<ICH7M*>(device)->rootComplex);
    PCI_UnregisterDevice(device);
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};

// After a failure the device goes with the machine.
bool ICH7M_Create(const std::string&, int, Device** device) {
    auto* const ich = new ICH7M("ich7m", &kDeviceOps);
    ich->lock = Device_GetDefaultLock();
    Device_Register(ich);
    if (PCI_RegisterFunctionAtSlot(PCI_GetRootBus(), kLPCDevice, AccessConfig, nullptr, ich,
                                   PCIHandle::None()) == nullptr) {
        return false;
    }
    ich->rootComplex =
        ExtCfgDevice_RegisterRegion("ICH7-M Root Complex", kRootComplexOffset, kRootComplexSize,
                                    ICH7MRootComplexRead, ICH7MRootComplexWrite, nullptr);
    if (ich->rootComplex == nullptr) {
        Log("%s: ExtCfgDevice not enabled.\n", __func__);
        return false;
    }
    Device* hpet;
    if (!HPET_Create("hpet0", &hpet)) {
        Log("%s: Failed to create HPET.\n", __func__);
        return false;
    }
    *device = ich;
    return true;
}

}  // namespace

ADAPTER_CLASS_FUNCTIONS(ich7m, nullptr, ICH7M_Create, nullptr);
