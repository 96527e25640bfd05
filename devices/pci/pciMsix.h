// The MSI-X capability: its three dwords of configuration space, and the vector table and pending
// bit array that lie behind one of the function's BARs.
//
// The conventions are those of pciCap.h. `sources` has one element for each vector.
#pragma once

#include <cstdint>
#include <vector>

#include "devices/pci/pciCap.h"

inline constexpr uint16_t kPCIMSIXFunctionMask = 0x4000;
inline constexpr uint16_t kPCIMSIXEnable = 0x8000;

struct PCIMSIXCapability {
    struct Vector {
        uint32_t addressLow;
        uint32_t addressHigh;
        uint32_t data;
        uint32_t control;  // bit 0: masked
    };

    uint8_t id = 0;
    uint8_t next = 0;
    uint16_t control = 0;     // bits 0 to 10: one less than the number of vectors
    uint32_t tablePlace = 0;  // the offset within a BAR, whose number is in bits 0 to 2
    uint32_t pendingPlace = 0;
    std::vector<Vector> table;
    std::vector<uint64_t> pending;  // for the device to set; nothing here does

    bool IsEnabled() const { return (control & kPCIMSIXEnable) != 0; }
};

// 1 to 2,048 vectors, all masked.
void PCI_MSIXCapInit(PCIMSIXCapability* cap, uint32_t numVectors, uint32_t tablePlace,
                     uint32_t pendingPlace);
void PCI_MSIXCapInitEmpty(PCIMSIXCapability* cap);
void PCI_MSIXCapDestroy(PCIMSIXCapability* cap);  // frees the tables before the record goes

void PCI_MSIXCapConfigAccess(PCIMSIXCapability* cap, IntrSource* sources, uint16_t command,
                             uint32_t index, PCIConfigFlags flags, uint32_t* value);

// Both accept any offset and size, and return how many bytes lie within the table or the array. The
// rest reads as 0.
uint32_t PCI_MSIXTableAccess(PCIMSIXCapability* cap, IntrSource* sources, uint16_t command,
                             uint64_t offset, PCIMemoryFlags flags, uint32_t size, void* buffer);
uint32_t PCI_MSIXPBAAccess(const PCIMSIXCapability* cap, uint64_t offset, PCIMemoryFlags flags,
                           uint32_t size, void* buffer);

// Programs the sources of the vectors that have an address. While MSI-X is off it does nothing:
// going back to INTx is the device's business. The device calls it when its command register
// changes, and after a restore.
void PCI_MSIXApply(const PCIMSIXCapability* cap, IntrSource* sources, uint16_t command);

// Refuses a checkpoint with more vectors than the device has.
[[nodiscard]] bool PCI_MSIXCapCheckpoint(CheckpointState* state, PCIMSIXCapability* cap,
                                         int index1 = -1, int index2 = -1);
