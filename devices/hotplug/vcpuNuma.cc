// The device "vcpuNUMA", which tells the firmware the virtual NUMA node of every virtual CPU: by
// APIC id in a window of the extended configuration space, and by number in its ROM.
#include <array>

#include "devices/chipset/extCfg.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/numa.h"
#include "vmmon/requests.h"

namespace {

struct VCPUNUMA : Device {
    VCPUNUMA() : Device("vcpuNUMA", &Device_DefaultOps) {}

    std::array<uint8_t, 256> nodesByApicId = {};
    ExtCfgRegionPtr region;
};

uint32_t VCPUNUMARead(void* data, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadBytes(static_cast<const VCPUNUMA*>(data)->nodesByApicId, offset, length,
                                  buffer);
}

void VCPUNUMAFillTables(VCPUNUMA* device) {
    std::array<uint8_t, kVMMonMaxVCPUs> nodes;
    for (int vcpu = 0; vcpu < kVMMonMaxVCPUs; vcpu++) {
        const uint8_t node = nodes[static_cast<size_t>(vcpu)] = NUMA_GetNodeOfVCPU(vcpu);
        if (const uint32_t id = Intr_VCPUToApicId(vcpu); id < device->nodesByApicId.size()) {
            device->nodesByApicId[id] = node;
        }
    }
    if (VCPUHotPlug_UseROMTables()) {
        ExtCfgDevice_WriteROM(kExtCfgROM1, nodes);
    }
}

bool PowerOn() {
    if (Chipset_GetVersion() == 0 || !HWVersionQEV_ConfigGetBool("numa.available")) {
        return true;
    }
    auto* const device = new VCPUNUMA;
    device->lock = Device_GetDefaultLock();
    VCPUNUMAFillTables(device);
    device->region.reset(ExtCfgDevice_RegisterRegion(
        "vcpuNUMA", 0x3100, sizeof device->nodesByApicId, VCPUNUMARead, nullptr, device));
    Device_Register(device);
    return true;
}

}  // namespace

POWERON_ROW(142, "VCPUNUMA", PowerOn, nullptr);
