// Configuration accesses between the monitor, which takes them from the guest, and the process.
#pragma once

#include <cstddef>
#include <cstdint>

#include "devices/pci/pciRegs.h"
#include "vmcore/sharedArea.h"

// ---- Addresses ---------------------------------------------------------------------------------
//
// The flat form is that of an offset in the PCI Express window: bus << 20 | device << 15 |
// function << 12 | register.

inline constexpr uint16_t kPCIAddressPort = 0xCF8;
inline constexpr uint16_t kPCIDataPort = 0xCFC;  // the first of four
inline constexpr uint32_t kPCIAddressEnable = 0x80000000;
inline constexpr uint32_t kPCIFlatBDFShift = 12;
inline constexpr uint32_t kPCIFlatRegisterMask = 0xFFF;

// From the form of the address port. Its reserved bits make a bus number that doesn't exist.
constexpr uint32_t PCI_FlatAddress(uint32_t portValue) {
    return portValue >> 8 << kPCIFlatBDFShift | (portValue & 0xFF);
}

// ---- Shared variables --------------------------------------------------------------------------

// A function that the guest can reach, and whose lock the monitor takes or whose accesses it sees
// first.
struct PCISharedEntry {
    uint32_t bdf;
    SharedAreaRef lock;  // an MXRecLock of a lower rank than the VM lock, or none
    SharedAreaRef monitorData;
    uint32_t padding;
    uint64_t monitorHandler;
};
static_assert(sizeof(PCISharedEntry) == 24);

inline constexpr uint32_t kPCISharedEntries = 45;

struct PCIShared {
    SharedAreaRef lock;         // the PCI lock, which guards the entries and the address register
    SharedAreaRef addressSlot;  // an IOSpaceSharedPort, whose `data` is the address register
    uint32_t numEntries;
    uint32_t numDynamicHandles;
    PCISharedEntry entries[kPCISharedEntries];  // in no order
};
static_assert(offsetof(PCIShared, entries) == 16 && sizeof(PCIShared) == 1096);
inline constexpr SharedPerVM<PCIShared> kSharedPCI{"pciShared"};

inline constexpr uint32_t kPCIHandles = 70;
inline constexpr uint32_t kPCIFirstDynamicHandle = 12;

struct PCIHandleTable {
    uint16_t bdfs[kPCIHandles];
};
static_assert(sizeof(PCIHandleTable) == 140);
inline constexpr SharedPerVM<PCIHandleTable> kSharedPCIHandles{"pciHandleToBdf"};

// ---- The monitor's call ------------------------------------------------------------------------

enum PCIConfigMechanism : uint32_t {
    PCI_MECHANISM_PORTS = 0,
    PCI_MECHANISM_WINDOW = 1,  // the address is flat
};

// The monitor holds the lock that the target's entry names.
struct PCIConfigRequest {
    PCIConfigMechanism mechanism;
    uint32_t address;
    uint32_t size;         // 1, 2 or 4
    PCIConfigFlags flags;  // Read or Write
    uint32_t data;
};
static_assert(sizeof(PCIConfigRequest) == 20);
