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

void Place(ExpressFunction* pci) {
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

void NoteIntrMode(ZORUDDevice* device) {
    device->shared->intrMode = device->pci.intrType == ExpressIntrType::MSIX  ? ZORUD_INTR_MSIX
                               : device->pci.intrType == ExpressIntrType::MSI ? ZORUD_INTR_MSI
                                                                              : ZORUD_INTR_INTX;
}

void WriteHeader(ZORUDDevice* device, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = device->pci.header;
    switch (offset) {
        case PCI_REG_COMMAND:
            if (value == kResetCommand) {
                ZORUD_Reset(device);
            }
            header.command = value & kCommandBits;
            ExpressFunction_ProgramSources(&device->pci);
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
    ExpressFunction& pci = device->pci;
    const uint32_t offset = PCI_DwordOffset(address);
    const bool isWrite = PCI_IsWrite(flags);
    if (offset < kPCIHeaderSize) {
        if (isWrite) {
            WriteHeader(device, offset, *value);
        } else {
            *value = PCI_ReadImage(pci.header, offset);
        }
    } else if (ExpressFunction_AccessCap(&pci, device, offset, flags, value)) {
        NoteIntrMode(device);
    } else if (!isWrite) {
        *value = 0;
    }
}

void InitConfigSpace(ExpressFunction* pci) {
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kDeviceId,
                   .status = kPCIStatusCapabilities,
                   .classRevision = kClassRevision,
                   .headerType = kMultiFunction,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kDeviceId,
                   .capabilities = kExpressFunctionFirstCap,
                   .interruptLine = UINT8_MAX,
                   .interruptPin = kAdapterInterruptPin,
                   .minGrant = kMinGrant,
                   .maxLatency = UINT8_MAX};
    pci->header.bars[BAR_DOORBELLS] = kPCIBarMemory64;
    ExpressFunction_InitCaps(pci, kPowerCapabilities, BAR_MSIX, kMSIXPending | BAR_MSIX);
}

}  // namespace

bool ZORUD_PCIInit(ZORUDDevice* device) {
    ExpressFunction& pci = device->pci;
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
    ExpressFunction_InitSources(&pci, device->requester);
    return true;
}

void ZORUD_PCIDestroy(ZORUDDevice* device) { ExpressFunction_Unregister(&device->pci); }

bool ZORUD_PCICheckpoint(CheckpointState* state, ZORUDDevice* device) {
    ExpressFunction& pci = device->pci;
    if (!ExpressFunction_CheckpointConfig(state, &pci)) {
        return false;
    }
    if (Adapter_IsRestoring()) {
        Place(&pci);
    }
    ExpressFunction_CheckpointSources(state, &pci);
    NoteIntrMode(device);
    return true;
}
