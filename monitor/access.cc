// Takes what the guest does to ports and device registers out of KVM's run record, one element at a
// time.
#include "monitor/devices/access.h"

#include <cstring>

#include "devices/firmware/backdoor.h"
#include "monitor/vcpu.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/memory/physMemShared.h"

namespace {

bool TakesStrings(MonitorVCPU* vcpu, uint16_t port) {
    IOSpaceEntry entry;
    return port == kBackdoorHBPort ||
           (vcpu->ports.Find(port, theIOSpace->changes.load(std::memory_order_acquire), &entry) &&
            (entry.flags & IOSPACE_ENTRY_STRINGS) != 0);
}

}  // namespace

void MonitorAccess_ServePort(MonitorVCPU* vcpu) {
    kvm_run* const run = vcpu->run;
    const auto io = run->io;  // handlers may make KVM reuse the record
    MonitorVProbe_Fire(vcpu, io.direction == KVM_EXIT_IO_OUT ? VProbeStatic::Out : VProbeStatic::In,
                       io.port, io.size, io.count);
    if (TakesStrings(vcpu, io.port) && MonitorPortString_Serve(vcpu)) {
        return;
    }
    const bool isWrite = io.direction == KVM_EXIT_IO_OUT;
    uint8_t* data = reinterpret_cast<uint8_t*>(run) + io.data_offset;
    for (uint32_t i = 0; i < io.count; i++, data += io.size) {
        uint32_t value = 0;
        memcpy(&value, data, io.size);
        value = MonitorHalves_AccessPort(vcpu, &vcpu->ports, io.port, io.size, isWrite, value);
        if (!isWrite) {
            memcpy(data, &value, io.size);
        }
    }
}

void MonitorAccess_ServeMMIO(MonitorVCPU* vcpu) {
    auto& exit = vcpu->run->mmio;
    const MonitorMemoryPlace place = MonitorMemory_Find(exit.phys_addr);
    if (place.isInAperture &&
        (thePhysMem->regions[place.region].flags & PHYSMEM_REGION_MMIO) == 0) {
        // Memory that has found no room in the engine's map.
        exit.is_write != 0
            ? PhysMem_Write(exit.phys_addr, exit.data, exit.len, 0, PHYSMEM_REQUESTER_CPU)
            : PhysMem_Read(exit.phys_addr, exit.data, exit.len, 0, PHYSMEM_REQUESTER_CPU);
        return;
    }
    MonitorMMIOAccess access = {.region = place.region,
                                .offset = place.offset,
                                .size = exit.len,
                                .isWrite = exit.is_write != 0};
    memcpy(&access.value, exit.data, access.size);
    MonitorHalves_AccessRegion(vcpu, &access);
    if (!access.isWrite) {
        memcpy(exit.data, &access.value, access.size);
    }
}
