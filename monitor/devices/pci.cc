// Configuration accesses, through the data ports and through the PCI Express window.
//
// A function's lock may rank below the VM lock and the PCI lock, so it is taken with neither held.
#include <algorithm>
#include <optional>
#include <span>

#include "devices/pci/pciShared.h"
#include "monitor/devices/halves.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/ports/ioSpaceShared.h"

namespace {

// The function's entry; zeros when it has none.
PCISharedEntry FindEntry(const PCIShared& shared, uint32_t flatAddress) {
    const MXRecLockScope scope(SharedArea_FromRef<MXRecLock>(shared.lock));
    const std::span entries(shared.entries, shared.numEntries);
    const auto found =
        std::ranges::find(entries, flatAddress >> kPCIFlatBDFShift, &PCISharedEntry::bdf);
    return found == entries.end() ? PCISharedEntry{} : *found;
}

// Returns what a read yields.
uint32_t Access(MonitorVCPU* vcpu, const PCIShared& shared, const PCIConfigRequest& request) {
    const uint32_t flatAddress = request.mechanism == PCI_MECHANISM_PORTS
                                     ? PCI_FlatAddress(request.address)
                                     : request.address;
    const PCISharedEntry entry = FindEntry(shared, flatAddress);
    std::optional<MXRecLockScope> scope;
    if (entry.lock != 0) {
        scope.emplace(SharedArea_FromRef<MXRecLock>(entry.lock));
    }
    if (entry.monitorHandler != 0) {
        MonitorConfigAccess access = {.offset = flatAddress & kPCIFlatRegisterMask,
                                      .size = request.size,
                                      .isWrite = PCI_IsWrite(request.flags),
                                      .value = request.data,
                                      .data = SharedArea_FromRef<uint8_t>(entry.monitorData)};
        const MonitorConfigFn handler = MonitorHalves_FindConfigHandler(entry.monitorHandler);
        if (handler != nullptr && handler(vcpu, &access)) {
            return access.value;
        }
    }
    auto* const arguments = Monitor_NewArguments<PCIConfigRequest>(vcpu);
    *arguments = request;
    Monitor_Call(vcpu, USERCALL_PCI_CONFIG);
    return arguments->data;
}

PCIConfigFlags Direction(bool isWrite) {
    return isWrite ? PCIConfigFlags::Write : PCIConfigFlags::Read;
}

void AccessDataPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    const auto& shared = *static_cast<const PCIShared*>(access->data);
    const uint32_t address = SharedArea_FromRef<IOSpaceSharedPort>(shared.addressSlot)->data;
    access->locks->ReleaseLocks();
    if ((address & kPCIAddressEnable) == 0) {
        return;  // an ordinary access to a port that nobody has
    }
    access->value = Access(vcpu, shared,
                           {.mechanism = PCI_MECHANISM_PORTS,
                            .address = (address & ~3u) | (access->port - kPCIDataPort),
                            .size = access->size,
                            .flags = Direction(access->isWrite),
                            .data = access->value});
}
MONITOR_PORT_HANDLER("PCIConfData", AccessDataPort);

// Sizes that configuration space doesn't know are served in pieces.
void AccessWindow(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    const auto& shared = *SharedArea_FromRef<PCIShared>(access->regionValue);
    const uint32_t piece = access->size % 4 == 0 ? 4 : access->size == 2 ? 2 : 1;
    const uint64_t mask = (uint64_t{1} << 8 * piece) - 1;
    uint64_t result = 0;
    for (uint32_t done = 0; done < access->size; done += piece) {
        const uint32_t data =
            Access(vcpu, shared,
                   {.mechanism = PCI_MECHANISM_WINDOW,
                    .address = static_cast<uint32_t>(access->offset) + done,
                    .size = piece,
                    .flags = Direction(access->isWrite),
                    .data = static_cast<uint32_t>(access->value >> 8 * done & mask)});
        result |= (data & mask) << 8 * done;
    }
    access->value = result;
}
MONITOR_MMIO_HANDLER("PCIeMMIO", AccessWindow);

}  // namespace
