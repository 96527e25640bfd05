// The PCI function of an e1000 adapter: its configuration space, and the windows and ports that it
// places.
//
//     window     82545EM  82574  pages of the adapter's region
//     registers  BAR 0/1  BAR 0  the first 32
//     flash      BAR 2/3  BAR 1  as many as the flash has
//     boot ROM   ROM      ROM    as many again
//     MSI-X      -        BAR 3  4
//     ports      BAR 4    BAR 2  -
#include <algorithm>
#include <utility>

#include "devices/e1000/e1000Int.h"
#include "devices/pci/pci.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/string/str.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

constexpr uint8_t k82545Revision = 1;
constexpr uint8_t kCacheLineSize = 0x10;

constexpr int kNoBar = -1;
// By model.
constexpr struct Layout {
    uint16_t commandBits;
    int flashBar, ioBar, msixBar;
    uint32_t ioSize;
    uint8_t powerOffset, msiOffset;
} kLayouts[] = {
    {0x0157, 2, 4, kNoBar, 64, 0xDC, 0xF0},
    {0x0547, 1, 2, 3, 32, 0xC8, 0xD0},
};
constexpr int kRegisterBar = 0;
constexpr uint8_t kPCIXOffset = 0xE4;
constexpr uint8_t kMSIXOffset = 0xA0;
constexpr uint8_t kExpressOffset = 0xE0;

// The bytes of each capability.
constexpr uint32_t kMSISize = 16;
constexpr uint32_t kMSIXSize = 12;
constexpr uint32_t kExpressSize = 20;

constexpr uint32_t kMSIXWindowSize = 0x4000;
constexpr uint32_t kMSIXPendingOffset = 0x2000;

constexpr uint16_t kAddressPort = 0;
constexpr uint16_t kDataPort = 4;
constexpr PCIPorts::Range kPorts[] = {{kAddressPort, "E1000 IOADDR"}, {kDataPort, "E1000 IODATA"}};

constexpr uint16_t kPMDataSelect = 0x1E00;
constexpr uint16_t kPMDataScale = 0x6000;
constexpr uint16_t kPMDataInTenthsOfWatts = 0x2000;

const Layout& LayoutOf(const E1000Adapter& adapter) { return kLayouts[adapter.IsExpress()]; }
const char* ModelName(const E1000Adapter& adapter) {
    return adapter.IsExpress() ? "e1000e" : "e1000";
}
uint32_t FlashSize(const E1000Adapter& adapter) {
    return static_cast<uint32_t>(adapter.flash.data.size());
}

// ---- Accesses to windows and ports -------------------------------------------------------------

void AccessMSIX(E1000Adapter* adapter, uint32_t offset, bool isWrite, std::span<uint8_t> bytes) {
    E1000PCI& pci = adapter->pci;
    const PCIMemoryFlags flags = isWrite ? PCIMemoryFlags::Write : PCIMemoryFlags::Read;
    const auto size = static_cast<uint32_t>(bytes.size());
    if (offset < kMSIXPendingOffset) {
        PCI_MSIXTableAccess(&pci.msix, adapter->sources, pci.header.command, offset, flags, size,
                            bytes.data());
        if (isWrite) {
            E1000UpdateIntrMode(adapter);
        }
    } else if (!pci.msix.pending.empty()) {
        pci.msix.pending[0] =
            adapter->Reg(E1000_ICR) >> kE1000FirstGroupBit & ((1u << kE1000Vectors) - 1);
        PCI_MSIXPBAAccess(&pci.msix, offset - kMSIXPendingOffset, flags, size, bytes.data());
    }
}

void AccessRegion(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                  void* buffer) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    const auto offset = static_cast<uint32_t>(busAddress & kPhysMemBusOffsetMask);
    const bool isWrite = (direction & PHYSMEM_DIRECTION_READ) == 0;
    const std::span bytes(static_cast<uint8_t*>(buffer), size);
    const uint32_t romStart = E1000_WINDOW_SIZE + FlashSize(*adapter);
    const uint32_t msixStart = romStart + FlashSize(*adapter);
    adapter->changed = true;
    if (offset < E1000_WINDOW_SIZE) {
        E1000RegisterCommon(adapter, offset, isWrite, bytes);
    } else if (offset < romStart) {
        E1000AccessFlash(adapter, offset - E1000_WINDOW_SIZE, isWrite, bytes);
    } else if (offset < msixStart) {
        E1000AccessOptionROM(adapter, offset - romStart, isWrite, bytes);
    } else {
        AccessMSIX(adapter, offset - msixStart, isWrite, bytes);
    }
}

void AccessPort(void* data, uint32_t offset, bool isWrite, uint32_t size, uint32_t* value) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    adapter->changed = true;
    if (offset == kDataPort) {
        E1000RegisterCommon(adapter, adapter->pci.ioAddress, isWrite,
                            {reinterpret_cast<uint8_t*>(value), size});
    } else if (isWrite) {
        adapter->pci.ioAddress = *value;
    } else {
        *value = adapter->pci.ioAddress;
    }
}

// ---- Placing them ------------------------------------------------------------------------------

// What a base address register decodes: its size, 0 for nothing, and the bits that tell its kind.
struct Bar {
    uint32_t size;
    uint32_t kind;
};
Bar DescribeBar(const E1000Adapter& adapter, int number) {
    const Layout& layout = LayoutOf(adapter);
    const uint32_t memory = adapter.IsExpress() ? 0 : kPCIBarMemory64;
    if (number == kRegisterBar) {
        return {E1000_WINDOW_SIZE, memory};
    }
    if (number == layout.flashBar && FlashSize(adapter) != 0) {
        return {FlashSize(adapter), memory};
    }
    if (number == layout.ioBar) {
        return {adapter.pci.ioSize, kPCIBarIO};
    }
    return {number != kNoBar && number == layout.msixBar ? kMSIXWindowSize : 0, 0};
}

// 0 while the function doesn't decode it.
uint64_t BaseOf(const E1000Adapter& adapter, int number) {
    const PCIConfigHeader& header = adapter.pci.header;
    const Bar bar = DescribeBar(adapter, number);
    if (bar.size == 0 ||
        (header.command & (bar.kind == kPCIBarIO ? kPCICommandIO : kPCICommandMemory)) == 0) {
        return 0;
    }
    const uint64_t high = bar.kind == kPCIBarMemory64 ? header.bars[number + 1] : 0;
    return high << 32 | (header.bars[number] & ~(bar.size - 1));
}

void PlaceWindows(E1000Adapter* adapter) {
    E1000PCI& pci = adapter->pci;
    const Layout& layout = LayoutOf(*adapter);
    const uint32_t flashSize = FlashSize(*adapter);
    const bool showsROM =
        (pci.header.command & kPCICommandMemory) != 0 && (pci.header.romBase & kPCIROMEnable) != 0;
    uint64_t page = 0;
    const auto place = [&](PCIMemoryWindow* window, uint32_t size, uint64_t base) {
        window->Place(pci.region, page, size / kPageSize, base);
        page += size / kPageSize;
    };
    place(&pci.registerWindow, E1000_WINDOW_SIZE, BaseOf(*adapter, kRegisterBar));
    place(&pci.flashWindow, flashSize, BaseOf(*adapter, layout.flashBar));
    place(&pci.romWindow, flashSize, showsROM ? pci.header.romBase & ~(flashSize - 1) : 0);
    place(&pci.msixWindow, kMSIXWindowSize, BaseOf(*adapter, layout.msixBar));
    pci.ports.Place(BaseOf(*adapter, layout.ioBar), kPorts, AccessPort, adapter, adapter->lock);
}

void ProgramSources(E1000Adapter* adapter) {
    E1000PCI& pci = adapter->pci;
    // The first would take back a message that waits for its MSI-X vector.
    if (!pci.msix.IsEnabled()) {
        PCI_MSICapApply(&pci.msi, adapter->sources, pci.header.command);
    }
    PCI_MSIXApply(&pci.msix, adapter->sources, pci.header.command);
}

// ---- Configuration space -----------------------------------------------------------------------

void WriteCommand(E1000Adapter* adapter, uint16_t value) {
    E1000PCI& pci = adapter->pci;
    value &= LayoutOf(*adapter).commandBits;
    const uint16_t changed = std::exchange(pci.header.command, value) ^ value;
    if (changed == 0) {
        return;
    }
    PlaceWindows(adapter);
    if ((changed & kPCICommandBusMaster) != 0) {
        E1000UpdateRxFilter(adapter);
    }
    if (value == 0) {
        E1000Reset(adapter);
        PCI_MSICapReset(&pci.msi);
    }
    ProgramSources(adapter);
    E1000UpdateIntrMode(adapter);
}

void WriteHeader(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = adapter->pci.header;
    if (offset == PCI_REG_COMMAND) {
        WriteCommand(adapter, static_cast<uint16_t>(value));
    } else if (offset >= PCI_REG_BAR0 && offset <= PCI_REG_BAR5) {
        const int number = static_cast<int>((offset - PCI_REG_BAR0) / sizeof(uint32_t));
        if (const Bar bar = DescribeBar(*adapter, number); bar.size != 0) {
            header.bars[number] = (value & ~(bar.size - 1)) | bar.kind;
        } else if (DescribeBar(*adapter, number - 1).kind == kPCIBarMemory64) {
            header.bars[number] = value;
        }
        PlaceWindows(adapter);
    } else if (offset == PCI_REG_ROM && FlashSize(*adapter) != 0) {
        header.romBase = value & (~(FlashSize(*adapter) - 1) | kPCIROMEnable);
        PlaceWindows(adapter);
    } else if (offset == PCI_REG_INTERRUPT) {
        header.interruptLine = static_cast<uint8_t>(value);
    }
}

// The data register tells what the adapter consumes or dissipates in a state.
void SelectPowerData(E1000Adapter* adapter) {
    enum Select { USED_D0 = 0, USED_D3 = 3, DISSIPATED_D0 = 4, DISSIPATED_D3 = 7, COMMON = 8 };
    E1000PCI::PowerManagement& power = adapter->pci.power;
    const uint32_t select = E1000_Field(power.controlStatus, kPMDataSelect);
    const bool inD0 = select == USED_D0 || select == DISSIPATED_D0;
    power.controlStatus &= ~kPMDataScale;
    power.data = 0;
    if (inD0 || select == USED_D3 || select == DISSIPATED_D3) {
        power.data = adapter->Setting(inD0 ? E1000Setting::PowerInD0 : E1000Setting::PowerInD3);
        power.controlStatus |= kPMDataInTenthsOfWatts;
    } else if (select == COMMON && !adapter->IsExpress()) {
        power.data = adapter->Setting(E1000Setting::CommonPower);
    }
}

void WritePowerControl(E1000Adapter* adapter, PCIConfigFlags flags, uint32_t value) {
    uint16_t& control = adapter->pci.power.controlStatus;
    if (adapter->Setting(E1000Setting::PowerManagement) != 0) {
        const uint32_t state = value & kPCIPMStateMask;
        const bool hasState = state == 0 || state == kPCIPMStateD3;
        const uint16_t stored = kPCIPMEEnable | kPMDataSelect | hasState * kPCIPMStateMask;
        control = (control & ~stored) | (value & stored);
        SelectPowerData(adapter);
    }
    control &= ~(value & PCI_ByteEnableMask(flags) & kPCIPMEStatus);
}

// False where neither is, which reads as 0.
bool AccessCommonCapabilities(E1000Adapter* adapter, uint32_t offset, PCIConfigFlags flags,
                              uint32_t* value) {
    E1000PCI& pci = adapter->pci;
    const Layout& layout = LayoutOf(*adapter);
    if (const uint32_t within = offset - layout.powerOffset; within < sizeof pci.power) {
        if (!PCI_IsWrite(flags)) {
            *value = PCI_ReadImage(pci.power, within);
        } else if (within != 0) {
            WritePowerControl(adapter, flags, *value);
        }
        return true;
    }
    if (const uint32_t within = offset - layout.msiOffset; within < kMSISize) {
        PCI_MSICapConfigAccess(&pci.msi, adapter->sources, pci.header.command,
                               within / sizeof *value, flags, value);
        if (PCI_IsWrite(flags)) {
            ProgramSources(adapter);
            E1000UpdateIntrMode(adapter);
        }
        return true;
    }
    return false;
}

bool AccessPCIX(E1000Adapter* adapter, uint32_t offset, PCIConfigFlags flags, uint32_t* value) {
    constexpr uint32_t kCommandBits = 0x007F0000;
    E1000PCI::PCIX& pcix = adapter->pci.pcix;
    const uint32_t within = offset - kPCIXOffset;
    if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(pcix, within);
    } else if (within == 0) {
        pcix.command = static_cast<uint16_t>(E1000_Field(*value, kCommandBits));
    }
    return within < sizeof pcix;
}

bool AccessExpressCapabilities(E1000Adapter* adapter, uint32_t offset, PCIConfigFlags flags,
                               uint32_t* value) {
    E1000PCI& pci = adapter->pci;
    const auto index = [offset](uint32_t first) { return (offset - first) / sizeof(uint32_t); };
    if (offset - kMSIXOffset < kMSIXSize) {
        PCI_MSIXCapConfigAccess(&pci.msix, adapter->sources, pci.header.command, index(kMSIXOffset),
                                flags, value);
        if (PCI_IsWrite(flags)) {
            E1000UpdateIntrMode(adapter);
        }
    } else if (offset - kExpressOffset < kExpressSize) {
        PCI_PCIeCapConfigAccess(&pci.express, adapter, index(kExpressOffset), flags, value,
                                PCIePortType::Endpoint, nullptr);
    } else if (offset - kPCIConfigSize < sizeof pci.serial) {
        PCI_DevSerialCapConfigAccess(&pci.serial, index(kPCIConfigSize), flags, value);
    } else {
        return false;
    }
    return true;
}

void E1000ConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const adapter = static_cast<E1000Adapter*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    const bool isWrite = PCI_IsWrite(flags);
    adapter->changed |= isWrite;
    if (offset < kPCIHeaderSize) {
        if (isWrite) {
            WriteHeader(adapter, offset, *value);
        } else {
            *value = PCI_ReadImage(adapter->pci.header, offset);
        }
        return;
    }
    const auto accessOfModel = adapter->IsExpress() ? AccessExpressCapabilities : AccessPCIX;
    if (!AccessCommonCapabilities(adapter, offset, flags, value) &&
        !accessOfModel(adapter, offset, flags, value) && !isWrite) {
        *value = 0;
    }
}

// ---- At power-on -------------------------------------------------------------------------------

void InitPowerManagement(E1000Adapter* adapter, uint8_t next) {
    constexpr uint16_t kVersion2WithOwnInit = 0x0022;
    constexpr uint16_t kNeedsClock = 0x0008;
    constexpr uint16_t kWakesFromD0AndD3Hot = 0x4800;
    constexpr uint16_t kWakesFromD3Cold = 0x8000;
    uint16_t capabilities = kVersion2WithOwnInit;
    if (!adapter->IsExpress() && adapter->Setting(E1000Setting::PMEClock) != 0) {
        capabilities |= kNeedsClock;
    }
    if (adapter->Setting(E1000Setting::PowerManagement) != 0) {
        capabilities |= kWakesFromD0AndD3Hot | adapter->auxPower * kWakesFromD3Cold;
    }
    adapter->pci.power = {.id = PCI_CAP_PM, .next = next, .capabilities = capabilities};
}

void Init82545(E1000Adapter* adapter) {
    constexpr uint8_t kPCIXId = 0x07;
    constexpr uint16_t kRelaxedOrdering = 0x0002;
    constexpr uint32_t kNoBusAndDevice = 0xFFF8;
    E1000PCI& pci = adapter->pci;
    pci.header.status |= kPCIStatus66MHz | kPCIStatusDevselMedium;
    pci.header.classRevision |= k82545Revision;
    pci.header.minGrant = UINT8_MAX;
    InitPowerManagement(adapter, kPCIXOffset);

    const bool hasMSI = adapter->Setting(E1000Setting::MSIDisable) == 0;
    // The largest single read and the largest sum of reads, as the status register encodes them.
    const uint32_t readSize = 2 + adapter->Setting(E1000Setting::LargeReads);
    const uint32_t cumulativeSize = readSize - 1;
    pci.pcix = {.id = kPCIXId,
                .next = hasMSI ? LayoutOf(*adapter).msiOffset : uint8_t{0},
                .command = kRelaxedOrdering,
                .status = kNoBusAndDevice | adapter->Setting(E1000Setting::Bus64Bit) << 16 |
                          adapter->Setting(E1000Setting::Bus133MHz) << 17 | readSize << 21 |
                          cumulativeSize << 26};
    if (hasMSI) {
        PCI_MSICapInit(&pci.msi, kPCIMSI64Bit);
    } else {
        PCI_MSICapInitEmpty(&pci.msi);
    }
}

void Init82574(E1000Adapter* adapter) {
    constexpr uint16_t kVersionBits = 0x000F;
    constexpr uint32_t kRoleBasedErrors = 0x8000;
    E1000PCI& pci = adapter->pci;
    const Layout& layout = LayoutOf(*adapter);
    pci.header.classRevision |= adapter->Setting(E1000Setting::Revision);
    InitPowerManagement(adapter, layout.msiOffset);

    PCI_MSICapInit(&pci.msi, kPCIMSI64Bit);
    pci.msi.next = kExpressOffset;

    PCI_PCIeCapInit(&pci.express, PCIePortType::Endpoint);
    pci.express.next = kMSIXOffset;
    pci.express.capabilities = (pci.express.capabilities & ~kVersionBits) | 1;
    pci.express.deviceCapabilities =
        adapter->Setting(E1000Setting::MaxPayloadSize) |
        adapter->Setting(E1000Setting::L0sLatency) << 6 |
        adapter->Setting(E1000Setting::L1Latency) << 9 | kRoleBasedErrors |
        HWVersionQEV_ConfigGetBool("e1000e.supportsFLR") * kPCIeDeviceFLRCapable;

    PCI_MSIXCapInit(&pci.msix, kE1000Vectors, layout.msixBar, kMSIXPendingOffset | layout.msixBar);

    // The address as an EUI-64, each half a little-endian dword.
    const MACAddress mac = E1000EepromGetMac(adapter->eeprom);
    const uint8_t serial[] = {0xFF, mac[2], mac[1], mac[0], mac[5], mac[4], mac[3], 0xFF};
    PCI_DevSerialCapInit(&pci.serial, serial);
}

}  // namespace

void E1000InitConfigSpace(E1000Adapter* adapter) {
    E1000PCI& pci = adapter->pci;
    pci.ioSize = LayoutOf(*adapter).ioSize;
    // A new image always has the ids loaded from it.
    pci.header = {.vendorId = adapter->Setting(E1000Setting::VendorId),
                  .deviceId = adapter->Setting(E1000Setting::DeviceId),
                  .status = kPCIStatusCapabilities,
                  .classRevision = kAdapterClass,
                  .cacheLineSize = kCacheLineSize,
                  .subsystemVendorId = adapter->Setting(E1000Setting::SubsystemVendorId),
                  .subsystemId = adapter->Setting(E1000Setting::SubsystemId),
                  .capabilities = LayoutOf(*adapter).powerOffset,
                  .interruptLine = UINT8_MAX,
                  .interruptPin = kAdapterInterruptPin};
    for (int number = 0; number < std::ssize(pci.header.bars); number++) {
        pci.header.bars[number] = DescribeBar(*adapter, number).kind;
    }
    (adapter->IsExpress() ? Init82574 : Init82545)(adapter);
}

bool E1000CreateRegion(E1000Adapter* adapter) {
    const std::string name = Str_AsprintfOrPanic("E1000_%u.%u", adapter->number, 0);
    const uint32_t size =
        E1000_WINDOW_SIZE + 2 * FlashSize(*adapter) + adapter->IsExpress() * kMSIXWindowSize;
    adapter->pci.region =
        PhysMem_CreateUserMMIORegion(size / kPageSize, PHYSMEM_REGION_NO_VM_LOCK, name.c_str(),
                                     AccessRegion, adapter->lock, adapter);
    if (adapter->pci.region == kPhysMemNoRegion) {
        Log("E1000: Failed to allocated memory region %s\n", name.c_str());
        return false;
    }
    return true;
}

bool E1000RegisterPCI(E1000Adapter* adapter) {
    E1000PCI& pci = adapter->pci;
    PCISlot* const slot =
        adapter->IsExpress() ? PCI_AllocPCIeSlot(adapter->name) : PCI_AllocSlot(adapter->name);
    if (slot == nullptr) {
        Log("E1000PCI: failed to register %s device.\n", ModelName(*adapter));
        return false;
    }
    uint32_t& requester = adapter->mac->callbacks.dmaRequester;
    pci.function = PCI_RegisterFunction(slot, 0, E1000ConfigAccess, adapter, adapter,
                                        PCIHandle::Dynamic(&requester));
    if (pci.function == nullptr) {
        Log("E1000PCI: failed to register %s function.\n", ModelName(*adapter));
        PCI_FreeSlot(slot);
        return false;
    }
    for (IntrSource& source : adapter->sources) {
        const bool first = &source == adapter->sources;
        IntrSource_Init(&source, first ? PCI_GetIntxRoute(pci.function) : kIntrNoLine, requester);
    }
    return true;
}

void E1000UnregisterPCI(E1000Adapter* adapter) {
    E1000PCI& pci = adapter->pci;
    if (pci.function == nullptr) {
        return;
    }
    for (IntrSource& source : adapter->sources) {
        IntrSource_Detach(&source);
    }
    pci.header.command = 0;
    PlaceWindows(adapter);
    PCI_UnregisterFunctionAndSlot(std::exchange(pci.function, nullptr));
}

void E1000ApplyConfigSpace(E1000Adapter* adapter) {
    PlaceWindows(adapter);
    ProgramSources(adapter);
    adapter->intrMode = E1000GetConfiguredIntrMode(*adapter);
}

void E1000SignalWake(E1000Adapter* adapter) {
    constexpr uint16_t kWaitsForWake = kPCIPMStateD3 | kPCIPMEEnable;
    uint16_t& control = adapter->pci.power.controlStatus;
    if (adapter->IsExpress() && (control & kWaitsForWake) == kWaitsForWake) {
        control |= kPCIPMEStatus;
        PCI_SignalPME(adapter->pci.function);
    }
}
