// Calls into the PCI bus, for the layers below, which can't include the owner's own headers. Main
// thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <optional>

struct Device;

// Tells the guest that a device was plugged in, or asks it to give the device up. False when the
// device sits in no slot that can do that.
[[nodiscard]] bool PCI_SendHotPlugEvent(bool add, Device* device);

// Calls the panic callback of every loaded PCI device plug-in.
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void PCIPlugin_PanicAll();

// Devices of the host that are passed through. On a virtual CPU's thread, with the VM lock held.
bool PCIPassthru_IsActive();
enum class PCIPassthruDMAMaps { Drop, Restore };  // around a change of the guest's memory map
void PCIPassthru_SuspendDMAMaps(PCIPassthruDMAMaps step);
// Where the host has the base register at that configuration address of the guest.
std::optional<uint64_t> PCIPassthru_GetActualBAR(uint32_t configAddress);
