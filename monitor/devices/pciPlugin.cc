// The monitor's half of PCI device plug-ins: it answers reads of the registers that a plug-in keeps
// in shared memory, and passes everything else on.
#include "devices/pcipassthru/pciPluginShared.h"
#include "monitor/devices/halves.h"

namespace {

bool ReadDirect(const PCIPluginRegionDesc& region, MonitorMMIOAccess* access) {
    constexpr uint32_t kSize = sizeof region.directValues[0];
    if (access->size != kSize) {
        return false;
    }
    for (uint32_t i = 0; i < kPCIPluginDirectRegisters; i++) {
        if (region.directOffsets[i] == access->offset) {
            access->value = __atomic_load_n(&region.directValues[i], __ATOMIC_ACQUIRE);
            return true;
        }
    }
    return false;
}

void AccessRegion(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    const auto* const region = SharedArea_FromRef<PCIPluginRegionDesc>(access->regionValue);
    if (!access->isWrite && ReadDirect(*region, access)) {
        return;
    }
    auto* const request = Monitor_NewArguments<PCIPluginRequest>(vcpu);
    *request = {.adapter = region->adapter,
                .offset = access->offset,
                .length = access->size,
                .isRead = !access->isWrite,
                .slot = region->slot,
                .data = access->value};
    Monitor_Call(vcpu, USERCALL_PCI_PLUGIN);
    access->value = request->data;
}

}  // namespace

MONITOR_MMIO_HANDLER("PCIPluginMMIOHandler", AccessRegion);
