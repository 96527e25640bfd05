// The configuration space of a PCI function, as the PCI specification lays it out, and how its
// accesses are described.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint16_t kPCIVendorSystem = 0xC9B1;  // the maker of this machine
inline constexpr uint16_t kPCIVendorIntel = 0x8086;

// ---- The header --------------------------------------------------------------------------------

// Offsets of its dwords.
enum PCIConfigRegister : uint32_t {
    PCI_REG_IDS = 0x00,
    PCI_REG_COMMAND = 0x04,     // and the status
    PCI_REG_CLASS = 0x08,       // and the revision
    PCI_REG_CACHE_LINE = 0x0C,  // and latency timer, header type and BIST
    PCI_REG_BAR0 = 0x10,
    PCI_REG_BAR1 = 0x14,
    PCI_REG_BAR2 = 0x18,
    PCI_REG_BAR3 = 0x1C,
    PCI_REG_BAR4 = 0x20,
    PCI_REG_BAR5 = 0x24,
    PCI_REG_SUBSYSTEM = 0x2C,
    PCI_REG_ROM = 0x30,
    PCI_REG_CAPABILITIES = 0x34,
    PCI_REG_INTERRUPT = 0x3C,  // line and pin; of a bridge also its control

    // Of a bridge.
    PCI_REG_BUS_NUMBERS = 0x18,
    PCI_REG_IO_WINDOW = 0x1C,
    PCI_REG_MEMORY_WINDOW = 0x20,
    PCI_REG_PREFETCH_WINDOW = 0x24,
    PCI_REG_PREFETCH_BASE_HIGH = 0x28,
    PCI_REG_PREFETCH_LIMIT_HIGH = 0x2C,
};
inline constexpr uint32_t kPCIHeaderSize = 0x40;
inline constexpr uint32_t kPCIConfigSize = 0x100;  // extended capabilities begin here

inline constexpr uint16_t kPCICommandIO = 0x0001;
inline constexpr uint16_t kPCICommandMemory = 0x0002;
inline constexpr uint16_t kPCICommandBusMaster = 0x0004;
inline constexpr uint16_t kPCICommandINTxDisable = 0x0400;

inline constexpr uint16_t kPCIStatusINTx = 0x0008;
inline constexpr uint16_t kPCIStatusCapabilities = 0x0010;
inline constexpr uint16_t kPCIStatus66MHz = 0x0020;
inline constexpr uint16_t kPCIStatusFastBackToBack = 0x0080;
inline constexpr uint16_t kPCIStatusDevselMedium = 0x0200;

inline constexpr uint8_t kPCIHeaderTypeBridge = 0x01;
inline constexpr uint8_t kPCIHeaderTypeMultiFunction = 0x80;

inline constexpr uint32_t kPCIBarIO = 0x1;
inline constexpr uint32_t kPCIBarMemory64 = 0x4;
inline constexpr uint32_t kPCIBarPrefetchable = 0x8;
inline constexpr uint32_t kPCIROMEnable = 0x1;

// Type 0: of every function that is no bridge.
struct PCIConfigHeader {
    uint16_t vendorId;
    uint16_t deviceId;
    uint16_t command;
    uint16_t status;
    uint32_t classRevision;  // the class code above the revision's byte
    uint8_t cacheLineSize;
    uint8_t latencyTimer;
    uint8_t headerType;
    uint8_t bist;
    uint32_t bars[6];
    uint32_t cardBusCIS;
    uint16_t subsystemVendorId;
    uint16_t subsystemId;
    uint32_t romBase;
    uint8_t capabilities;
    uint8_t reserved[7];
    uint8_t interruptLine;
    uint8_t interruptPin;  // 1 is INTA; 0: none
    uint8_t minGrant;
    uint8_t maxLatency;
};
static_assert(offsetof(PCIConfigHeader, romBase) == PCI_REG_ROM &&
              sizeof(PCIConfigHeader) == kPCIHeaderSize);

// Type 1.
struct PCIBridgeHeader {
    uint16_t vendorId;
    uint16_t deviceId;
    uint16_t command;
    uint16_t status;
    uint32_t classRevision;
    uint8_t cacheLineSize;
    uint8_t latencyTimer;
    uint8_t headerType;
    uint8_t bist;
    uint32_t bars[2];
    uint8_t primaryBus;
    uint8_t secondaryBus;
    uint8_t subordinateBus;
    uint8_t secondaryLatencyTimer;
    uint8_t ioBase;
    uint8_t ioLimit;
    uint16_t secondaryStatus;
    uint16_t memoryBase;
    uint16_t memoryLimit;
    uint16_t prefetchBase;
    uint16_t prefetchLimit;
    uint32_t prefetchBaseHigh;
    uint32_t prefetchLimitHigh;
    uint32_t ioHigh;
    uint8_t capabilities;
    uint8_t reserved[3];
    uint32_t romBase;
    uint8_t interruptLine;
    uint8_t interruptPin;
    uint16_t bridgeControl;
};
static_assert(offsetof(PCIBridgeHeader, memoryBase) == PCI_REG_MEMORY_WINDOW &&
              sizeof(PCIBridgeHeader) == kPCIHeaderSize);

// The dword at a dword's offset of a record that is laid out as the guest reads it; 0 beyond it.
template <typename Image>
uint32_t PCI_ReadImage(const Image& image, uint32_t offset) {
    static_assert(sizeof image % sizeof(uint32_t) == 0);
    uint32_t value = 0;
    if (offset <= sizeof image - sizeof value) {
        __builtin_memcpy(&value, reinterpret_cast<const uint8_t*>(&image) + offset, sizeof value);
    }
    return value;
}

// ---- Accesses ----------------------------------------------------------------------------------

// A configuration access is for one whole dword. Bits 4 to 7 tell which of its bytes the guest
// meant; the others hold what a read has just returned, which matters to bits that a 1 clears.
enum class PCIConfigFlags : uint32_t {
    Write = 0x1,
    Read = 0x2,
    WriteDword = 0xF1,
    ReadDword = 0xF2,
};
inline constexpr uint32_t kPCIByteEnableShift = 4;

constexpr bool PCI_IsWrite(PCIConfigFlags flags) {
    return (static_cast<uint32_t>(flags) & static_cast<uint32_t>(PCIConfigFlags::Write)) != 0;
}

// 0xFF for each byte of the dword that the guest meant.
constexpr uint32_t PCI_ByteEnableMask(PCIConfigFlags flags) {
    uint32_t mask = 0;
    for (uint32_t byte = 0; byte < 4; byte++) {
        if ((static_cast<uint32_t>(flags) >> (kPCIByteEnableShift + byte) & 1) != 0) {
            mask |= 0xFFu << 8 * byte;
        }
    }
    return mask;
}

// The offset of the dword that a handler is called for: 0 to 0xFFC.
constexpr uint32_t PCI_DwordOffset(uint32_t address) { return address & 0xFFC; }

// Accesses to memory have their direction bits the other way round.
enum class PCIMemoryFlags : uint32_t {
    Read = 0x1,
    Write = 0x2,
};
