// The adapters "pciBridge0" to "pciBridge14": a conventional PCI-to-PCI bridge with 31 slots, or up
// to eight PCI Express root ports, the functions of one device, with a slot each.
//
// Bridges use the default device lock. They decode nothing: what lies behind them is mapped
// wherever its BARs say, whatever their windows do.
#pragma once

#include <cstdint>

struct Device;
struct PCIBridgeHeader;
struct PCIBus;

// Null when the device is neither kind of bridge.
PCIBus* PCIBridge_GetSecondaryBus(const Device* device);

// Has every device below the bus reset (PCI_ResetDevice), but no bridge.
void PCIBridge_ResetSecondaryBus(const PCIBus* bus);

// For other bridges: the guest writes the dword of the I/O, memory or prefetchable window. The low
// four bits of each limit tell its width, and stay. Other dwords are ignored.
void PCIBridge_WriteWindow(PCIBridgeHeader* header, uint32_t offset, uint32_t value);
