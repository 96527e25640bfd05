// The PCI buses. One depth-first pass numbers them and places every register window.
#include "firmware/pci.h"

#include "firmware/platform.h"

namespace {

constexpr uint16_t kConfigAddressPort = 0xCF8;
constexpr uint16_t kConfigDataPort = 0xCFC;
constexpr uint32_t kConfigEnable = 0x80000000;

// The header of a function.
constexpr uint8_t kIds = 0x00;
constexpr uint8_t kCommand = 0x04;
constexpr uint8_t kClassAndRevision = 0x08;
constexpr uint8_t kHeaderType = 0x0C;
constexpr uint8_t kFirstBar = 0x10;
constexpr uint8_t kROM = 0x30;
constexpr uint8_t kInterrupt = 0x3C;  // line, pin
// That of a bridge.
constexpr uint8_t kBusNumbers = 0x18;  // primary, secondary, subordinate
constexpr uint8_t kPortWindow = 0x1C;
constexpr uint8_t kMemoryWindow = 0x20;
constexpr uint8_t kPrefetchWindow = 0x24;
constexpr uint8_t kPrefetchBaseHigh = 0x28;
constexpr uint8_t kPrefetchLimitHigh = 0x2C;

constexpr uint16_t kNoVendor = 0xFFFF;
constexpr uint32_t kDecodePorts = 0x1;
constexpr uint32_t kDecodeMemory = 0x2;
constexpr uint32_t kBusMaster = 0x4;
constexpr uint32_t kHeaderBridge = 0x01 << 16;
constexpr uint32_t kHeaderMultiFunction = 0x80 << 16;
constexpr uint32_t kBarIsPorts = 0x1;
constexpr uint32_t kBarIs64Bit = 0x4;
constexpr uint32_t kPortBarMask = 0xFFFC;
constexpr uint32_t kMemoryBarMask = ~0xFu;
constexpr uint32_t kROMMask = 0xFFFFF800;
constexpr uint32_t kROMEnable = 0x1;
constexpr uint32_t kClosedPortWindow = 0x00F0;  // the base lies above the limit
constexpr uint32_t kClosedMemoryWindow = 0xFFF0;

constexpr uint32_t kFirstPort = 0x2000;
constexpr uint32_t kBackdoorPortsStart = 0x5000;
constexpr uint32_t kBackdoorPortsEnd = 0x6000;
constexpr uint32_t kEndOfPorts = 0x10000;
constexpr uint32_t kPortWindowUnit = 0x1000;
constexpr uint32_t kHotPlugRoom = 2 * MiB;  // in each bridge's window
constexpr uint8_t kFirstIRQ = 10;           // and the next one

PCIFunctions functions;
uint32_t nextPort;
uint32_t nextMemory;
uint32_t lastBus;

bool IsBridge(PCIAddress function) { return PCI_Read32(function, kHeaderType) & kHeaderBridge; }

template <typename Visit>
void ForEachFunction(uint32_t bus, const Visit& visit) {
    for (uint32_t device = 0; device < 32; device++) {
        const PCIAddress first = bus << 8 | device << 3;
        for (PCIAddress function = first; function < first + 8; function++) {
            const bool exists = (PCI_Read32(function, kIds) & 0xFFFF) != kNoVendor;
            if (exists) {
                visit(function);
            }
            if (function == first &&
                !(exists && PCI_Read32(function, kHeaderType) & kHeaderMultiFunction)) {
                break;
            }
        }
    }
}

// A bus can't get a number that another still has from before the reset.
void ForgetBusNumbers(uint32_t bus) {
    ForEachFunction(bus, [bus](PCIAddress function) {
        if (IsBridge(function)) {
            if (const uint32_t secondary = PCI_Read32(function, kBusNumbers) >> 8 & 0xFF;
                secondary > bus) {
                ForgetBusNumbers(secondary);
            }
            PCI_Write32(function, kBusNumbers, 0);
        }
    });
}

uint32_t FindPorts(uint32_t size) {
    const uint32_t port = AlignUp(nextPort, size);
    const bool hitsBackdoor = port < kBackdoorPortsEnd && port + size > kBackdoorPortsStart;
    return hitsBackdoor ? AlignUp(kBackdoorPortsEnd, size) : port;
}

// Both answer 0 when there is no room.
uint32_t TakePorts(uint32_t size) {
    const uint32_t port = FindPorts(size);
    if (port + size > kEndOfPorts) {
        return 0;
    }
    nextPort = port + size;
    return port;
}

uint32_t TakeMemory(uint32_t size) {
    const uint32_t address = AlignUp(nextMemory, size);
    if (size == 0 || address < nextMemory || uint64_t{address} + size > kPCIeConfigWindow) {
        return 0;
    }
    nextMemory = address + size;
    return address;
}

// The kinds of decoding whose windows all have a place.
uint32_t PlaceBars(PCIAddress function, int count) {
    uint32_t placed = 0;
    uint32_t unplaced = 0;
    for (uint8_t offset = kFirstBar; offset < kFirstBar + 4 * count; offset += 4) {
        PCI_Write32(function, offset, UINT32_MAX);
        const uint32_t bits = PCI_Read32(function, offset);
        if (bits == 0) {
            continue;
        }
        const bool ports = bits & kBarIsPorts;
        const uint32_t mask = bits & (ports ? kPortBarMask : kMemoryBarMask);
        const uint32_t size = mask & -mask;
        const uint32_t place = size == 0 ? 0 : ports ? TakePorts(size) : TakeMemory(size);
        PCI_Write32(function, offset, place);
        (place != 0 ? placed : unplaced) |= ports ? kDecodePorts : kDecodeMemory;
        if (!ports && bits & kBarIs64Bit) {
            PCI_Write32(function, offset += 4, 0);
        }
    }
    return placed & ~unplaced;
}

// `devices` is the sum of the device numbers of the function and of the bridges above it.
void RouteInterrupt(PCIAddress function, uint32_t devices) {
    const uint32_t value = PCI_Read32(function, kInterrupt);
    if (const uint32_t pin = value >> 8 & 0xFF) {
        PCI_Write32(function, kInterrupt, (value & ~0xFFu) | (kFirstIRQ + (pin + devices) % 2));
    }
}

void SetUpBus(uint32_t bus, uint32_t devicesAbove);

// The kinds of decoding that the bridge needs.
uint32_t SetUpBridge(PCIAddress bridge, uint32_t devices) {
    const uint32_t portsBefore = nextPort;
    const uint32_t firstPort = nextPort = FindPorts(kPortWindowUnit);
    const uint32_t firstAddress = nextMemory = AlignUp(nextMemory, MiB);
    if (lastBus < kLastPCIBus) {
        const uint32_t bus = ++lastBus;
        const uint32_t numbers = bridge >> 8 | bus << 8;
        PCI_Write32(bridge, kBusNumbers, numbers | kLastPCIBus << 16);
        SetUpBus(bus, devices);
        PCI_Write32(bridge, kBusNumbers, numbers | lastBus << 16);
    }

    const bool hasPorts = nextPort != firstPort;
    nextPort = hasPorts ? AlignUp(nextPort, kPortWindowUnit) : portsBefore;
    PCI_Write32(bridge, kPortWindow,
                hasPorts ? firstPort >> 8 | ((nextPort - 1) & 0xF000) : kClosedPortWindow);
    nextMemory = Min(AlignUp(nextMemory, MiB) + kHotPlugRoom, kPCIeConfigWindow);
    PCI_Write32(bridge, kMemoryWindow, firstAddress >> 16 | ((nextMemory - 1) & -MiB));
    PCI_Write32(bridge, kPrefetchWindow, kClosedMemoryWindow);
    PCI_Write32(bridge, kPrefetchBaseHigh, 0);
    PCI_Write32(bridge, kPrefetchLimitHigh, 0);
    return kDecodeMemory | (hasPorts ? kDecodePorts : 0);
}

void SetUpBus(uint32_t bus, uint32_t devicesAbove) {
    ForEachFunction(bus, [devicesAbove](PCIAddress function) {
        const uint32_t ids = PCI_Read32(function, kIds);
        functions.Add({.address = function,
                       .vendor = static_cast<uint16_t>(ids),
                       .device = static_cast<uint16_t>(ids >> 16),
                       .classCode = PCI_Read32(function, kClassAndRevision) >> 8});
        if (function == kHostBridge) {
            return;
        }
        const uint32_t devices = devicesAbove + (function >> 3 & 31);
        const bool isBridge = IsBridge(function);
        PCI_Write32(function, kCommand, 0);
        uint32_t decoding = PlaceBars(function, isBridge ? 2 : 6);
        if (isBridge) {
            decoding |= SetUpBridge(function, devices);
        }
        if (PCI_Read32(function, kClassAndRevision) >> 8 == kPCIClassVGA) {
            decoding |= kDecodePorts | kDecodeMemory;  // it has places that no register tells
        }
        RouteInterrupt(function, devices);
        PCI_Write32(function, kCommand, decoding | kBusMaster);
    });
}

}  // namespace

uint32_t PCI_Read32(PCIAddress function, uint8_t offset) {
    Out32(kConfigAddressPort, kConfigEnable | function << 8 | offset);
    return In32(kConfigDataPort);
}

void PCI_Write32(PCIAddress function, uint8_t offset, uint32_t value) {
    Out32(kConfigAddressPort, kConfigEnable | function << 8 | offset);
    Out32(kConfigDataPort, value);
}

uint32_t PCI_Read(PCIAddress function, uint8_t offset, uint32_t bytes) {
    const uint32_t value = PCI_Read32(function, offset & ~3) >> 8 * (offset & 3);
    return bytes == 4 ? value : value & ((1u << 8 * bytes) - 1);
}

// What lies beside the register isn't written: some bits are cleared by a 1.
void PCI_Write(PCIAddress function, uint8_t offset, uint32_t bytes, uint32_t value) {
    Out32(kConfigAddressPort, kConfigEnable | function << 8 | (offset & ~3));
    const uint16_t port = kConfigDataPort + (offset & 3);
    if (bytes == 1) {
        Out8(port, value);
    } else if (bytes == 2) {
        Out16(port, value);
    } else {
        Out32(port, value);
    }
}

void PCI_Init() {
    nextPort = kFirstPort;
    nextMemory = kPCIMemoryStart;
    ForgetBusNumbers(0);
    SetUpBus(0, 0);
}

const PCIFunctions& PCI_GetFunctions() { return functions; }
uint8_t PCI_GetLastBus() { return lastBus; }

uint32_t PCI_GetBar(PCIAddress function, int bar) {
    const uint32_t value = PCI_Read32(function, kFirstBar + 4 * bar);
    const bool ports = value & kBarIsPorts;
    const bool decodes = PCI_Read32(function, kCommand) & (ports ? kDecodePorts : kDecodeMemory);
    return !decodes ? 0 : value & (ports ? kPortBarMask : kMemoryBarMask);
}

uint32_t PCI_ShowROM(PCIAddress function) {
    PCI_Write32(function, kROM, kROMMask);
    const uint32_t mask = PCI_Read32(function, kROM) & kROMMask;
    const uint32_t place = TakeMemory(mask & -mask);
    PCI_Write32(function, kROM, place == 0 ? 0 : place | kROMEnable);
    return place;
}

void PCI_HideROM(PCIAddress function) {
    PCI_Write32(function, kROM, PCI_Read32(function, kROM) & ~kROMEnable);
}
