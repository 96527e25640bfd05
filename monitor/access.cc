// What the guest does to ports and device registers, one element at a time. Whatever nobody serves
// reads as all ones.
#include <cstring>

#include "monitor/vcpu.h"
#include "vmcore/qev/main/memory/physMemShared.h"
#include "vmcore/qev/main/ports/ioSpaceShared.h"
#include "vmcore/qev/main/sharedArea.h"

namespace {

constexpr int kUserPortCall = 327;
constexpr uint32_t kFirstUserMMIO = 4096;  // of a region's callback value

// ---- Ports -------------------------------------------------------------------------------------

// What the guest writes is kept for the monitor's own answers, too.
void StoreWrite(const IOSpaceEntry& entry, uint32_t value, uint32_t size) {
    if ((entry.flags & IOSPACE_STORE_WRITES) == 0 || entry.sharedValue == 0) {
        return;
    }
    if ((entry.flags & IOSPACE_ENTRY_SLOT) != 0) {
        SharedArea_FromRef<IOSpaceSharedPort>(entry.sharedValue)->value = value;
    } else {
        memcpy(SharedArea_FromRef<uint8_t>(entry.sharedValue), &value, size);
    }
}

void AccessPort(MonitorVCPU* vcpu, uint16_t port, uint32_t size, bool out, uint8_t* data) {
    const IOSpaceAccessScope access(port, &vcpu->ports);
    const IOSpaceEntry* const entry = access.Entry();
    if (entry == nullptr || (entry->flags & IOSPACE_ENTRY_USER) == 0) {
        if (!out) {
            memset(data, 0xFF, size);
        }
        return;
    }
    uint32_t value = UINT32_MAX;
    if (out) {
        value = 0;
        memcpy(&value, data, size);
        StoreWrite(*entry, value, size);
    }
    auto* const request = vcpu->block->As<IOSpaceUserRequest>();
    *request = {.portOrValue = port,
                .handler = entry->handler,
                .count = 1,
                .size = size,
                .direction = out ? IOSPACE_OUT : IOSPACE_IN,
                .offsetOrValue = value};
    Monitor_Call(vcpu, kUserPortCall);
    if (!out) {
        memcpy(data, &request->portOrValue, size);
    }
}

// ---- Registers in memory -----------------------------------------------------------------------

bool IsServedByProcess(const MonitorVCPU& vcpu, const PhysMemRegion& region) {
    return (region.flags & PHYSMEM_REGION_MMIO) != 0 && region.callbackValue >= kFirstUserMMIO &&
           region.callback == vcpu.processCallback;
}

}  // namespace

void MonitorAccess_ServePort(MonitorVCPU* vcpu) {
    kvm_run* const run = vcpu->run;
    const auto io = run->io;  // handlers may make KVM reuse the record
    uint8_t* data = reinterpret_cast<uint8_t*>(run) + io.data_offset;
    for (uint32_t i = 0; i < io.count; i++, data += io.size) {
        AccessPort(vcpu, io.port, io.size, io.direction == KVM_EXIT_IO_OUT, data);
    }
}

void MonitorAccess_ServeMMIO(MonitorVCPU* vcpu) {
    auto& access = vcpu->run->mmio;
    const bool write = access.is_write != 0;
    const MonitorMemoryPlace place = MonitorMemory_Find(access.phys_addr);
    const PhysMemRegion* const region =
        place.region == 0 ? nullptr : &thePhysMem->regions[place.region];
    if (region == nullptr || !IsServedByProcess(*vcpu, *region)) {
        if (!write) {
            memset(access.data, 0xFF, sizeof access.data);
        }
        return;  // a write to memory that is protected, or to nothing
    }
    auto* const request = Monitor_NewArguments<PhysMemRequest>(vcpu);
    request->type = PHYSMEM_REQUEST_USER_MMIO;
    request->mmio.busAddress = uint64_t{place.region} << 44 | place.offset;
    request->mmio.index = region->callbackValue - kFirstUserMMIO;
    request->mmio.size = access.len;
    request->mmio.direction = write ? 0 : PHYSMEM_DIRECTION_READ;
    memcpy(request->mmio.data, access.data, access.len);
    Monitor_Call(vcpu, kMonitorPhysMemCall);
    if (!write) {
        memcpy(access.data, request->mmio.data, access.len);
    }
}
