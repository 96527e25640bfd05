// The capabilities that many PCI functions have. MSI-X is defined in pciMsix.h.
//
// A device embeds the records, chains them by their `next` fields, and passes on the configuration
// accesses that fall on them; `index` counts dwords from the capability's start. A record whose id
// is 0 is absent: it reads as 0 and ignores writes. All calls are made with the device's lock held.
//
// The checkpoint calls take the indices under which their items are saved, -1 for none, and return
// false on failure.
#pragma once

#include <cstdint>
#include <span>

#include "devices/pci/pciRegs.h"

struct CheckpointState;
struct Device;
struct IntrSource;
struct PCIBus;

enum PCICapabilityId : uint8_t {
    PCI_CAP_PM = 0x01,
    PCI_CAP_MSI = 0x05,
    PCI_CAP_BRIDGE_SUBSYSTEM = 0x0D,
    PCI_CAP_EXPRESS = 0x10,
    PCI_CAP_MSIX = 0x11,
    PCI_CAP_AF = 0x13,
};

// ---- Message-signalled interrupts --------------------------------------------------------------
//
// `sources` has one element for each vector that the function is capable of; the first one is also
// its INTx source. `command` is the function's command register.

inline constexpr uint16_t kPCIMSIEnable = 0x0001;
inline constexpr uint16_t kPCIMSI64Bit = 0x0080;
inline constexpr uint16_t kPCIMSIMaskable = 0x0100;

struct PCIMSICapability {
    uint8_t id;
    uint8_t next;
    uint16_t control;  // bits 1 to 3 and 4 to 6: log2 of the vectors that are capable and enabled
    uint32_t addressLow;
    uint32_t addressHigh;
    uint16_t data;
    uint16_t reserved14;
    uint32_t mask;
    uint32_t reserved20;

    bool IsEnabled() const { return (control & kPCIMSIEnable) != 0; }
};
static_assert(sizeof(PCIMSICapability) == 24);

void PCI_MSICapInit(PCIMSICapability* cap, uint16_t control);
void PCI_MSICapInitEmpty(PCIMSICapability* cap);
void PCI_MSICapReset(PCIMSICapability* cap);  // leaves the sources alone
void PCI_MSICapConfigAccess(PCIMSICapability* cap, IntrSource* sources, uint16_t command,
                            uint32_t index, PCIConfigFlags flags, uint32_t* value);
// Programs the sources for messages or, while MSI is off or absent, takes their interrupts back and
// programs them for INTx. The device calls it when its command register changes, and after a
// restore.
void PCI_MSICapApply(const PCIMSICapability* cap, IntrSource* sources, uint16_t command);
[[nodiscard]] bool PCI_MSICapCheckpoint(CheckpointState* state, PCIMSICapability* cap,
                                        int index1 = -1, int index2 = -1);

// ---- Power management --------------------------------------------------------------------------

inline constexpr uint16_t kPCIPMStateMask = 0x0003;  // of the control register
inline constexpr uint16_t kPCIPMStateD3 = 0x0003;
inline constexpr uint16_t kPCIPMEEnable = 0x0100;
inline constexpr uint16_t kPCIPMEStatus = 0x8000;

struct PCIPMCapability {
    uint8_t id;
    uint8_t next;
    uint16_t capabilities;
    uint16_t controlStatus;
    uint16_t reserved;
};
static_assert(sizeof(PCIPMCapability) == 8);

// `capabilities` 0 stands for version 3 with events from D0, D3hot and D3cold.
void PCI_PMCapInit(PCIPMCapability* cap, uint16_t capabilities);
void PCI_PMCapConfigAccess(PCIPMCapability* cap, uint32_t index, PCIConfigFlags flags,
                           uint32_t* value);
[[nodiscard]] bool PCI_PMCapCheckpoint(CheckpointState* state, PCIPMCapability* cap,
                                       int index1 = -1, int index2 = -1);

// ---- PCI Express -------------------------------------------------------------------------------

enum class PCIePortType : uint8_t {  // as in the capabilities register
    Endpoint = 0x00,
    RootPort = 0x40,
    DownstreamPort = 0x60,
    ExpressToPCIBridge = 0x80,
    IntegratedEndpoint = 0x90,
    EventCollector = 0xA0,
};

// Of the device capabilities; a device that has it sets it after PCI_PCIeCapInit.
inline constexpr uint32_t kPCIeDeviceFLRCapable = 1u << 28;

// Control and status registers share a dword, with the status in its upper half.
struct PCIeCapability {
    uint8_t id;
    uint8_t next;
    uint16_t capabilities;
    uint32_t deviceCapabilities;
    uint32_t deviceControlStatus;
    uint32_t linkCapabilities;
    uint32_t linkControlStatus;
    uint32_t slotCapabilities;
    uint32_t slotControlStatus;
    uint32_t rootControlCapabilities;
    uint32_t rootStatus;
    uint32_t version2[6];  // always 0
};
static_assert(sizeof(PCIeCapability) == 60);

void PCI_PCIeCapInit(PCIeCapability* cap, PCIePortType type);
// A function-level reset goes to `owner`. `secondaryBus` is a port's, else null.
void PCI_PCIeCapConfigAccess(PCIeCapability* cap, Device* owner, uint32_t index,
                             PCIConfigFlags flags, uint32_t* value, PCIePortType type,
                             PCIBus* secondaryBus);
[[nodiscard]] bool PCI_PCIeCapCheckpoint(CheckpointState* state, PCIeCapability* cap,
                                         int index1 = -1, int index2 = -1);

// ---- Advanced Features: the function-level reset of conventional PCI ---------------------------

struct PCIAFCapability {
    uint8_t id;
    uint8_t next;
    uint8_t length;
    uint8_t capabilities;
    uint8_t control;
    uint8_t status;
    uint16_t reserved;
};
static_assert(sizeof(PCIAFCapability) == 8);

void PCI_AFCapInit(PCIAFCapability* cap);
void PCI_AFCapConfigAccess(const PCIAFCapability* cap, Device* owner, uint32_t index,
                           PCIConfigFlags flags, uint32_t* value);

// ---- The device's serial number: an extended capability ----------------------------------------

struct PCIDevSerialCapability {
    uint16_t id;
    uint16_t nextAndVersion;  // the next one's offset above 4 bits of version
    uint32_t lower;
    uint32_t upper;
};
static_assert(sizeof(PCIDevSerialCapability) == 12);

// The first four bytes become the upper dword.
void PCI_DevSerialCapInit(PCIDevSerialCapability* cap, std::span<const uint8_t, 8> serial);
void PCI_DevSerialCapConfigAccess(const PCIDevSerialCapability* cap, uint32_t index,
                                  PCIConfigFlags flags, uint32_t* value);
[[nodiscard]] bool PCI_DevSerialCapCheckpoint(CheckpointState* state, PCIDevSerialCapability* cap,
                                              int index1 = -1, int index2 = -1);

// ---- Advanced error reporting: an extended capability ------------------------------------------

// No error is ever reported; the guest can set which ones would be.
struct PCIAERCapability {
    uint32_t dwords[20];
};

void PCI_AERCapInit(PCIAERCapability* cap);
void PCI_AERCapConfigAccess(PCIAERCapability* cap, uint32_t index, PCIConfigFlags flags,
                            uint32_t* value);
void PCI_AERCapCheckpoint(CheckpointState* state, PCIAERCapability* cap);
