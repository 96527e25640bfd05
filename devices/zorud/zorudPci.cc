// The PCI Express function of a paravirtual RDMA adapter: its configuration space, and the windows
// that it places.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"

namespace {

constexpr uint16_t kDeviceId = 0x0820;
constexpr uint32_t kClassRevision = 0x02070001;  // InfiniBand, revision 1
constexpr uint8_t kMultiFunction = 0x80;
constexpr uint8_t kMinGrant = 6;
constexpr uint8_t kLatencyMask = 0xF0;
constexpr uint16_t kCommandBits = kPCICommandMemory | kPCICommandBusMaster;
constexpr uint32_t kResetCommand = 0xFFFF0000;  // as the bus writes it at a reset

// The windows follow each other in the adapter's region. The last has a 64-bit address, and a page
// of doorbells for each user context.
enum Bar : uint32_t { BAR_MSIX, BAR_REGISTERS, BAR_DOORBELLS, BAR_DOORBELLS_HIGH, BAR_COUNT };
constexpr uint32_t kBarSizes[] = {0x2000, 0x2000, 0x100000};
constexpr uint32_t kRegistersStart = kBarSizes[BAR_MSIX];
constexpr uint32_t kDoorbellsStart = kRegistersStart + kBarSizes[BAR_REGISTERS];
constexpr uint32_t kRegionSize = kDoorbellsStart + kBarSizes[BAR_DOORBELLS];
constexpr uint32_t kMSIXPending = 0x1000;

constexpr uint8_t kPowerOffset = 0x40;
constexpr uint8_t kExpressOffset = 0x48;
constexpr uint8_t kMSIOffset = 0x84;
constexpr uint8_t kMSIXOffset = 0x9C;
constexpr uint32_t kMSIXEnd = kMSIXOffset + 12;
constexpr uint16_t kPowerCapabilities = 0xC803;

// ---- Windows -----------------------------------------------------------------------------------

void AccessRegion(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                  void* buffer) {
    auto* const device = static_cast<ZORUDDevice*>(data);
    const uint64_t offset = busAddress & kPhysMemBusOffsetMask;
    const bool isRead = (direction & PHYSMEM_DIRECTION_READ) != 0;
    if (offset < kRegistersStart) {
        const PCIMemoryFlags flags = isRead ? PCIMemoryFlags::Read : PCIMemoryFlags::Write;
        PCIMSIXCapability& msix = device->pci.msix;
        if (offset >= kMSIXPending) {
            msix.pending[0] = device->shared->pending;
            PCI_MSIXPBAAccess(&msix, offset - kMSIXPending, flags, size, buffer);
        } else {
            PCI_MSIXTableAccess(&msix, device->sources, device->pci.header.command, offset, flags,
                                size, buffer);
        }
        return;
    }
    uint32_t value = 0;
    if (size != sizeof value || offset % sizeof value != 0) {
        if (isRead) {
            memset(buffer, 0, size);
        }
    } else if (isRead) {
        value = offset < kDoorbellsStart ? ZORUD_ReadRegister(device, offset - kRegistersStart) : 0;
        memcpy(buffer, &value, sizeof value);
    } else {
        memcpy(&value, buffer, sizeof value);
        if (offset < kDoorbellsStart) {
            ZORUD_WriteRegister(device, offset - kRegistersStart, value);
        } else {
            ZORUD_WriteDoorbell(device, offset % kPageSize, value);
        }
    }
}

void Place(ZORUDPCI* pci) {
    const bool decodes = (pci->header.command & kPCICommandMemory) != 0;
    for (uint32_t bar = 0, page = 0; bar < std::size(kBarSizes); bar++) {
        uint64_t base = pci->header.bars[bar] & -kBarSizes[bar];
        if (bar == BAR_DOORBELLS) {
            base |= uint64_t{pci->header.bars[BAR_DOORBELLS_HIGH]} << 32;
        }
        constexpr uint64_t kEnd = uint64_t{0x7FFFFFFF} << kPageShift;  // of what can be mapped
        const uint32_t numPages = kBarSizes[bar] / kPageSize;
        pci->windows[bar].Place(pci->region, page, numPages, decodes && base < kEnd ? base : 0);
        page += numPages;
    }
}

// ---- Configuration space -----------------------------------------------------------------------

void ProgramSources(ZORUDDevice* device) {
    ZORUDPCI& pci = device->pci;
    const ZORUDIntrMode mode = pci.msix.IsEnabled()  ? ZORUD_INTR_MSIX
                               : pci.msi.IsEnabled() ? ZORUD_INTR_MSI
                                                     : ZORUD_INTR_INTX;
    if (std::exchange(device->shared->intrMode, mode) != mode) {
        for (IntrSource& source : device->sources) {
            IntrSource_Set(&source, 0);
        }
    }
    if (mode == ZORUD_INTR_MSIX) {
        PCI_MSIXApply(&pci.msix, device->sources, pci.header.command);
    } else {
        PCI_MSICapApply(&pci.msi, device->sources, pci.header.command);
    }
}

void WriteHeader(ZORUDDevice* device, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = device->pci.header;
    switch (offset) {
        case PCI_REG_COMMAND:
            if (value == kResetCommand) {
                ZORUD_Reset(device);
            }
            header.command = value & kCommandBits;
            ProgramSources(device);
            break;
        case PCI_REG_CACHE_LINE:
            header.latencyTimer = value >> 8 & kLatencyMask;
            break;
        case PCI_REG_BAR0:
        case PCI_REG_BAR1:
            header.bars[(offset - PCI_REG_BAR0) / sizeof value] = value & -kBarSizes[BAR_MSIX];
            break;
        case PCI_REG_BAR2:
            header.bars[BAR_DOORBELLS] = (value & -kBarSizes[BAR_DOORBELLS]) | kPCIBarMemory64;
            break;
        case PCI_REG_BAR3:
            header.bars[BAR_DOORBELLS_HIGH] = value;
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(value);
            break;
        default:
            return;
    }
    Place(&device->pci);
}

void ConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const device = static_cast<ZORUDDevice*>(context);
    ZORUDPCI& pci = device->pci;
    const uint32_t offset = PCI_DwordOffset(address);
    const auto index = [offset](uint32_t first) { return (offset - first) / sizeof(uint32_t); };
    const bool isWrite = PCI_IsWrite(flags);
    if (offset < kPCIHeaderSize) {
        if (isWrite) {
            WriteHeader(device, offset, *value);
        } else {
            *value = PCI_ReadImage(pci.header, offset);
        }
    } else if (offset < kExpressOffset) {
        PCI_PMCapConfigAccess(&pci.power, index(kPowerOffset), flags, value);
    } else if (offset < kMSIOffset) {
        PCI_PCIeCapConfigAccess(&pci.express, device, index(kExpressOffset), flags, value,
                                PCIePortType::Endpoint, nullptr);
    } else if (offset < kMSIXEnd) {
        if (offset < kMSIXOffset) {
            PCI_MSICapConfigAccess(&pci.msi, device->sources, pci.header.command, index(kMSIOffset),
                                   flags, value);
        } else {
            PCI_MSIXCapConfigAccess(&pci.msix, device->sources, pci.header.command,
                                    index(kMSIXOffset), flags, value);
        }
        if (isWrite) {
            ProgramSources(device);
        }
    } else if (!isWrite) {
        *value = 0;
    }
}

void InitConfigSpace(ZORUDPCI* pci) {
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kDeviceId,
                   .status = kPCIStatusCapabilities,
                   .classRevision = kClassRevision,
                   .headerType = kMultiFunction,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kDeviceId,
                   .capabilities = kPowerOffset,
                   .interruptLine = UINT8_MAX,
                   .interruptPin = kAdapterInterruptPin,
                   .minGrant = kMinGrant,
                   .maxLatency = UINT8_MAX};
    pci->header.bars[BAR_DOORBELLS] = kPCIBarMemory64;
    PCI_PMCapInit(&pci->power, kPowerCapabilities);
    pci->power.next = kExpressOffset;
    PCI_PCIeCapInit(&pci->express, PCIePortType::Endpoint);
    pci->express.next = kMSIOffset;
    PCI_MSICapInit(&pci->msi, kPCIMSI64Bit);
    pci->msi.next = kMSIXOffset;
    PCI_MSIXCapInit(&pci->msix, kZORUDVectors, BAR_MSIX, kMSIXPending | BAR_MSIX);
}

}  // namespace

bool ZORUD_PCIInit(ZORUDDevice* device) {
    ZORUDPCI& pci = device->pci;
    InitConfigSpace(&pci);
    device->shared->intrMode = ZORUD_INTR_INTX;
    pci.region =
        PhysMem_CreateUserMMIORegion(kRegionSize / kPageSize, PHYSMEM_REGION_NO_VM_LOCK,
                                     device->name.c_str(), AccessRegion, device->lock, device);
    if (pci.region == kPhysMemNoRegion) {
        return false;
    }
    pci.function = PCI_RegisterPCIeDevice(ConfigAccess, device, device,
                                          PCIHandle::Dynamic(&device->requester));
    if (pci.function == nullptr) {
        return false;
    }
    for (IntrSource& source : device->sources) {
        const bool isFirst = &source == device->sources;
        IntrSource_Init(&source, isFirst ? PCI_GetIntxRoute(pci.function) : kIntrNoLine,
                        device->requester);
    }
    return true;
}

void ZORUD_PCIDestroy(ZORUDDevice* device) {
    device->pci.header.command = 0;
    Place(&device->pci);
    for (IntrSource& source : device->sources) {
        IntrSource_Detach(&source);
    }
    PCI_UnregisterFunctionAndSlot(std::exchange(device->pci.function, nullptr));
}

bool ZORUD_PCICheckpoint(CheckpointState* state, ZORUDDevice* device) {
    ZORUDPCI& pci = device->pci;
    const bool restoring = Adapter_IsRestoring();
    if (!PCI_CheckpointConfigHeader(state, &pci.header) ||
        !PCI_PMCapCheckpoint(state, &pci.power) || !PCI_PCIeCapCheckpoint(state, &pci.express) ||
        !PCI_MSICapCheckpoint(state, &pci.msi) || !PCI_MSIXCapCheckpoint(state, &pci.msix) ||
        pci.msix.pending.empty()) {
        return false;
    }
    if (restoring) {
        Place(&pci);
        ProgramSources(device);
    }
    for (int vector = 0; IntrSource & source : device->sources) {
        const AdapterItems item(state, vector++);
        uint32_t level = restoring ? 0 : source.level;
        uint8_t pending = !restoring && IntrSource_IsPending(&source);
        item("intrLevel", &level);
        item("intrPending", &pending);
        if (restoring) {
            IntrSource_Restore(&source, level, pending != 0);
        }
    }
    return true;
}
