#include "monitor/devices/access.h"

#include <cstring>

#include "monitor/devices/halves.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kFirstUserMMIO = 4096;  // of a region's callback value
constexpr uint32_t kBusAddressRegionShift = 44;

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

// Serves the regions of PhysMem_CreateUserMMIORegion.
void AskProcess(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    auto* const request = Monitor_GetCallBlock(vcpu)->As<PhysMemRequest>();
    request->type = PHYSMEM_REQUEST_USER_MMIO;
    request->mmio.busAddress = uint64_t{access->region} << kBusAddressRegionShift | access->offset;
    request->mmio.index = access->regionValue - kFirstUserMMIO;
    request->mmio.size = access->size;
    request->mmio.direction = access->isWrite ? 0 : PHYSMEM_DIRECTION_READ;
    memcpy(request->mmio.data, &access->value, sizeof access->value);
    Monitor_Call(vcpu, USERCALL_PHYS_MEM);
    memcpy(&access->value, request->mmio.data, sizeof access->value);
}
MONITOR_MMIO_HANDLER("PhysMemIOUserCallback", AskProcess);

}  // namespace

uint32_t MonitorHalves_AccessPort(MonitorVCPU* vcpu, IOSpaceLookups* lookups, uint16_t port,
                                  uint32_t size, bool isWrite, uint32_t value) {
    IOSpaceAccessScope scope(port, lookups);
    const IOSpaceEntry* const entry = scope.Entry();
    if (entry == nullptr) {
        return UINT32_MAX;
    }
    if (isWrite) {
        StoreWrite(*entry, value, size);
    } else {
        value = UINT32_MAX;
    }
    if ((entry->flags & IOSPACE_ENTRY_USER) != 0) {
        auto* const request = Monitor_GetCallBlock(vcpu)->As<IOSpaceUserRequest>();
        *request = {.portOrValue = port,
                    .handler = entry->handler,
                    .count = 1,
                    .size = size,
                    .direction = isWrite ? IOSPACE_OUT : IOSPACE_IN,
                    .offsetOrValue = value};
        Monitor_Call(vcpu, USERCALL_PORT_ACCESS);
        return request->portOrValue;
    }
    MonitorPortAccess access = {.port = port,
                                .size = size,
                                .isWrite = isWrite,
                                .value = value,
                                .data = SharedArea_FromRef<uint8_t>(entry->data),
                                .locks = &scope};
    if (const MonitorPortFn handler = MonitorHalves_FindPortHandler(entry->handler)) {
        handler(vcpu, &access);
    }
    return access.value;
}

bool MonitorHalves_AccessPortString(MonitorVCPU* vcpu, IOSpaceLookups* lookups,
                                    const MonitorPortString& string) {
    const IOSpaceAccessScope scope(string.port, lookups);
    const IOSpaceEntry* const entry = scope.Entry();
    if (entry == nullptr || (entry->flags & IOSPACE_ENTRY_USER) == 0) {
        return false;
    }
    UserCallBlock* const block = Monitor_GetCallBlock(vcpu);
    constexpr size_t kPagesOffset = offsetof(IOSpaceUserRequest, pages);
    static_assert(kPagesOffset + kMonitorPortStringPages * sizeof(uint64_t) <=
                  sizeof block->arguments);
    *block->As<IOSpaceUserRequest>() = {.portOrValue = string.port,
                                        .handler = entry->handler,
                                        .count = string.count,
                                        .size = string.size,
                                        .direction = string.isWrite ? IOSPACE_OUT : IOSPACE_IN,
                                        .numPages = static_cast<uint32_t>(string.pages.size()),
                                        .offsetOrValue = string.offset,
                                        .isString = 1};
    memcpy(block->arguments + kPagesOffset, string.pages.data(),
           string.pages.size() * sizeof(uint64_t));
    Monitor_Call(vcpu, USERCALL_PORT_ACCESS);
    return true;
}

void MonitorHalves_AccessRegion(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    if (!access->isWrite) {
        access->value = UINT64_MAX;
    }
    if (access->region == kPhysMemBusError) {
        return;
    }
    const PhysMemRegion& region = thePhysMem->regions[access->region];
    if ((region.flags & PHYSMEM_REGION_MMIO) == 0) {
        if (access->isWrite) {
            MonitorFlash_ServeWrite(vcpu, *access);
        }
        return;
    }
    access->regionValue = region.callbackValue;
    if (const MonitorMMIOFn handler = MonitorHalves_FindMMIOHandler(region.callback)) {
        handler(vcpu, access);
    }
}
