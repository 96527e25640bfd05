// Calls into the chipset and the platform's devices, for the layers below, which can't include the
// owner's own headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

struct VCPUSet;

enum ChipsetVersionFlags : uint32_t {
    CHIPSET_HOTPLUG = 0x1,         // the chipset has slots that can be hot-plugged
    CHIPSET_DEVICE_HOTPLUG = 0x2,  // hot-plugging devices is allowed
    CHIPSET_VCPU_HOTADD = 0x4,
    CHIPSET_VCPU_HOTREMOVE = 0x8,
    CHIPSET_MEMORY_HOTPLUG = 0x10,
};
uint32_t Chipset_GetVersion();

bool Firmware_IsBIOS();  // rather than EFI. Any thread

// The register with which the guest closes memory to devices: bits 4 to 11 give the size in MB,
// bits 20 to 31 the end of the range. Any thread.
uint32_t TXT_GetProtectedRange();

// The chipset protects its registers: the first registration of a port counts. Main thread, while
// the machine powers on.
bool ACPI_SRPModeEnabled();

// Records which virtual CPUs an SMI goes to, for the firmware to read. Any thread.
void VCPUHotPlug_SetSMISet(const VCPUSet& vcpus);

// The machine has Intel's IOMMU, which can remap interrupts.
extern bool vvtdLoaded;
