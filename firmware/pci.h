// The PCI buses: their numbers, the places of their devices' registers, and interrupt lines.
#pragma once

#include "firmware/base.h"

using PCIAddress = uint16_t;  // bus << 8 | device << 3 | function

inline constexpr PCIAddress kHostBridge = 0;
inline constexpr PCIAddress kIDEFunction = 7 << 3 | 1;

inline constexpr uint32_t kPCIClassVGA = 0x030000;

struct PCIFunction {
    PCIAddress address;
    uint16_t vendor;
    uint16_t device;
    uint32_t classCode;  // class << 16 | subclass << 8 | programming interface
};

// Registers by their offset, a multiple of 4.
uint32_t PCI_Read32(PCIAddress function, uint8_t offset);
void PCI_Write32(PCIAddress function, uint8_t offset, uint32_t value);
// Registers of 1, 2 or 4 bytes, by a multiple of their size.
uint32_t PCI_Read(PCIAddress function, uint8_t offset, uint32_t bytes);
void PCI_Write(PCIAddress function, uint8_t offset, uint32_t bytes, uint32_t value);

void PCI_Init();
// All functions, depth first.
using PCIFunctions = List<PCIFunction, 512>;
const PCIFunctions& PCI_GetFunctions();
uint8_t PCI_GetLastBus();
// The port or address of a base address register, 0 to 5; 0 when there was no room for it.
uint32_t PCI_GetBar(PCIAddress function, int bar);
// The function's ROM appears at the address that is returned, until it is hidden; 0 when it has
// none or there was no room. Not for functions behind bridges.
uint32_t PCI_ShowROM(PCIAddress function);
void PCI_HideROM(PCIAddress function);
