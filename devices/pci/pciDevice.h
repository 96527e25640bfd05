// The one PCI function of an adapter: its header, capabilities, windows and ports, interrupts,
// option ROM, and their checkpoint. A device lists its windows and capabilities, and gets two
// calls: when the command register has changed, and for each access to a window that the process
// serves.
//
//     constexpr PCIDeviceOps kOps = {.commandChanged = CommandChanged, .access = Access};
//     constexpr PCICapabilityPlace kCapabilities[] = {{PCIDeviceCap::Power, 0x40},
//                                                     {PCIDeviceCap::MSI, 0x48}};
//
//     pci = {card, kOps, kCapabilities, card->interrupts};
//     pci.windows = {{.bar = 0, .type = kPCIBarIO, .size = 16, .ports = kPorts},
//                    {.bar = 1, .size = 0x1000}};
//     pci.header = {.vendorId = …, .deviceId = …, .classRevision = …, .interruptPin = 1};
//     if (!PCIDevice_Register(&pci, PCIPlace::Conventional, &card->requester)) …
//
// The device's lock guards the record and is held for all calls.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "devices/firmware/oprom.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciCap.h"
#include "devices/pci/pciMsix.h"
#include "devices/pci/pciWindow.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMem.h"

struct PCIDevice;

// A base address register, and what it shows.
struct PCIWindow {
    uint8_t bar;        // one with kPCIBarMemory64 takes the next register, too
    uint32_t type = 0;  // the register's low bits: kPCIBarIO, kPCIBarMemory64, kPCIBarPrefetchable
    uint64_t size;      // a power of two; of memory at least a page. 0: the register reads as 0
    // Of memory: pages from `firstPage` on. Windows without a region get one that the process
    // serves, in which they follow each other.
    uint32_t region = kPhysMemNoRegion;
    uint32_t firstPage = 0;
    // Of ports: those that exist, served by the process or by this function of the monitor.
    std::span<const PCIPorts::Range> ports = {};
    const char* monitorHandler = nullptr;
    const void* monitorData = nullptr;  // in the shared area

    bool IsPorts() const { return (type & kPCIBarIO) != 0; }
};

enum class PCIDeviceCap : uint8_t { Power, Express, MSI, MSIX };
struct PCICapabilityPlace {  // in the order in which the guest finds them
    PCIDeviceCap capability;
    uint8_t offset;
};
// What is at the start of the extended configuration space.
enum class PCIExtendedCap : uint8_t { None, SerialNumber, ErrorReporting };

enum class PCIIntrType : uint8_t { INTx = 1, MSI, MSIX };

// Every slot may be empty.
struct PCIDeviceOps {
    // Windows, ports, ROM and interrupts follow the new command register already; `before` is the
    // old one. Also after a reset and a restore.
    void (*commandChanged)(PCIDevice* pci, uint16_t before);
    // An access of 1 to 8 bytes to a window that the process serves: ports come one by one. MSI-X
    // tables don't come here. On a virtual CPU's thread, without the VM lock.
    void (*access)(PCIDevice* pci, const PCIWindow& window, uint64_t offset, bool isWrite,
                   uint32_t size, void* buffer);
    // Takes the accesses to ports in place of `access`, as PCIPorts::StringFn.
    uint32_t (*accessString)(PCIDevice* pci, uint32_t offset, bool isWrite, uint32_t count,
                             uint32_t size, void* buffer);
    // The sources have been programmed anew: the device sets their levels again. Not while it is
    // restored, since their levels follow.
    void (*interruptsChanged)(PCIDevice* pci);
    // The bus is reset: the device resets itself. Its command register is 0 after that.
    void (*reset)(PCIDevice* pci);
    // Takes a write to a capability over; false leaves it to the capability.
    bool (*writeCapability)(PCIDevice* pci, uint32_t offset, PCIConfigFlags flags, uint32_t value);
    // The vectors whose interrupts wait, for MSI-X's pending bits.
    uint64_t (*pendingVectors)(PCIDevice* pci);
};

struct PCIDevice {
    PCIDevice(Device* device, const PCIDeviceOps& deviceOps,
              std::span<const PCICapabilityPlace> places, std::span<IntrSource> intrSources)
        : owner(device), ops(deviceOps), capabilities(places), sources(intrSources) {}

    bool IsBusMaster() const { return (header.command & kPCICommandBusMaster) != 0; }

    Device* const owner;
    const PCIDeviceOps& ops;
    const std::span<const PCICapabilityPlace> capabilities;
    const std::span<IntrSource> sources;  // by vector; borrowed

    // The device fills these before it registers the function. The capabilities of `places` are in
    // their usual form then, and can be changed (FLR, a serial number).
    std::vector<PCIWindow> windows;
    PCIConfigHeader header = {};
    uint16_t writableCommand =
        kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster | kPCICommandINTxDisable;
    uint32_t writableCacheLine = 0;  // of the dword at PCI_REG_CACHE_LINE
    PCIExtendedCap extended = PCIExtendedCap::None;
    // A dword beside header and capabilities that reads as this. At offset 0 there is none.
    struct {
        uint32_t offset = 0;
        uint32_t value = 0;
    } fixed;
    std::unique_ptr<OPROM> rom;

    PCIPMCapability power = {};
    PCIeCapability express = {};
    PCIMSICapability msi = {};
    PCIMSIXCapability msix;
    PCIDevSerialCapability serial = {};
    PCIAERCapability errorReporting = {};

    // This module's.
    PCIFunction* function = nullptr;
    PCIIntrType intrType = PCIIntrType::INTx;
    bool memoryHidden = false;
    PCIMemoryWindow memory[6];  // by BAR
    PCIPorts ports[6];
};

struct PCICapabilitySettings {
    uint16_t power = 0;      // as for PCI_PMCapInit
    uint32_t msixTable = 0;  // an offset, and in bits 0 to 2 its BAR
    uint32_t msixPending = 0;
    uint16_t msi = kPCIMSI64Bit;  // as for PCI_MSICapInit
};
// Brings the capabilities into the form that they have after a reset, chained as their places say.
void PCIDevice_InitCapabilities(PCIDevice* pci, const PCICapabilitySettings& settings);

// Where the function goes: the slot that the configuration names, or the first free one of its
// kind, or a device number of the root bus, or a function of the chipset's south bridge
// (ChipsetFunction), which has a fixed requester id.
struct PCIPlace {
    static constexpr PCIPlace Express() { return {-1, true}; }
    static constexpr PCIPlace Conventional() { return {-1, false}; }
    static constexpr PCIPlace Root(int device) { return {device, false}; }
    static constexpr PCIPlace SouthBridge(int function, uint32_t requester) {
        return {-1, false, function, requester};
    }

    int device;
    bool isExpress;
    int chipsetFunction = -1;
    uint32_t chipsetRequester = 0;
};
// Registers the function and its interrupts; `*requester` gets the id for accesses to guest memory.
// False, with a line in the log, when the machine has no room for it.
[[nodiscard]] bool PCIDevice_Register(PCIDevice* pci, PCIPlace place, uint32_t* requester);
void PCIDevice_Unregister(PCIDevice* pci);  // does nothing for one that isn't registered

// After a reset: `header` and the capabilities have been set anew, and all follows them.
void PCIDevice_Reset(PCIDevice* pci);

// Hides the windows in memory while the machine is paused, or shows them again.
void PCIDevice_HideMemory(PCIDevice* pci, bool hide);

// For windows that the monitor serves: accesses MSI-X's table or pending bits. False when neither
// is there.
bool PCIDevice_AccessMSIX(PCIDevice* pci, uint32_t bar, uint64_t offset, bool isWrite,
                          uint32_t size, void* buffer);

// Header, capabilities and ROM; restored, the function is placed and its interrupts are programmed.
[[nodiscard]] bool PCIDevice_Checkpoint(CheckpointState* state, PCIDevice* pci);
// Then the interrupts' levels. `moveLevel` moves that of a vector; null for an item "intrLevel".
void PCIDevice_CheckpointSources(CheckpointState* state, PCIDevice* pci,
                                 void (*moveLevel)(CheckpointState* state, int vector,
                                                   uint32_t* level) = nullptr);
