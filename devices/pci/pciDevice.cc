#include "devices/pci/pciDevice.h"

#include <bit>
#include <cstring>
#include <utility>

#include "devices/chipset/chipset.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"

namespace {

constexpr uint32_t kResetCommand = 0xFFFF0000;  // as the bus writes it at a reset
constexpr uint32_t kMSIXDwords = 3;
constexpr uint32_t kPlaceBar = 7;  // of the places of MSI-X's table and pending bits

uint32_t BarRegister(uint32_t bar) { return PCI_REG_BAR0 + bar * sizeof(uint32_t); }

// ---- Windows -----------------------------------------------------------------------------------

void AccessPort(void* data, uint32_t offset, bool isWrite, uint32_t size, uint32_t* value) {
    auto* const pci = static_cast<PCIDevice*>(data);
    for (const PCIWindow& window : pci->windows) {
        if (window.IsPorts()) {
            return pci->ops.access(pci, window, offset, isWrite, size, value);
        }
    }
}

uint32_t AccessPortString(void* data, uint32_t offset, bool isWrite, uint32_t count, uint32_t size,
                          void* buffer) {
    auto* const pci = static_cast<PCIDevice*>(data);
    return pci->ops.accessString(pci, offset, isWrite, count, size, buffer);
}

void AccessRegion(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                  void* buffer) {
    auto* const pci = static_cast<PCIDevice*>(data);
    const uint64_t offset = busAddress & kPhysMemBusOffsetMask;
    const bool isWrite = (direction & PHYSMEM_DIRECTION_READ) == 0;
    for (const PCIWindow& window : pci->windows) {
        const uint64_t first = uint64_t{window.firstPage} * kPageSize;
        if (!window.IsPorts() && offset >= first && offset - first < window.size) {
            if (PCIDevice_AccessMSIX(pci, window.bar, offset - first, isWrite, size, buffer)) {
                return;
            }
            if (pci->ops.access != nullptr) {
                pci->ops.access(pci, window, offset - first, isWrite, size, buffer);
            } else if (!isWrite) {
                memset(buffer, 0, size);  // beside the MSI-X tables
            }
            return;
        }
    }
}

// Windows that the process serves share a region.
bool CreateRegion(PCIDevice* pci) {
    uint32_t numPages = 0;
    for (PCIWindow& window : pci->windows) {
        if (!window.IsPorts() && window.size != 0 && window.region == kPhysMemNoRegion) {
            window.firstPage = numPages;
            numPages += static_cast<uint32_t>(window.size / kPageSize);
        }
    }
    if (numPages == 0) {
        return true;
    }
    const uint32_t region =
        PhysMem_CreateUserMMIORegion(numPages, PHYSMEM_REGION_NO_VM_LOCK, pci->owner->name.c_str(),
                                     AccessRegion, pci->owner->lock, pci);
    for (PCIWindow& window : pci->windows) {
        if (!window.IsPorts() && window.size != 0 && window.region == kPhysMemNoRegion) {
            window.region = region;
        }
    }
    return region != kPhysMemNoRegion;
}

void PlaceWindows(PCIDevice* pci) {
    const PCIConfigHeader& header = pci->header;
    for (const PCIWindow& window : pci->windows) {
        const uint16_t decoding = window.IsPorts() ? kPCICommandIO : kPCICommandMemory;
        const bool decodes = (header.command & decoding) != 0 && window.size != 0 &&
                             (window.IsPorts() || !pci->memoryHidden);
        uint64_t base = header.bars[window.bar];
        if ((window.type & kPCIBarMemory64) != 0) {
            base |= uint64_t{header.bars[window.bar + 1]} << 32;
        }
        base = decodes ? base & -window.size : 0;
        PCIPorts& ports = pci->ports[window.bar];
        if (!window.IsPorts()) {
            pci->memory[window.bar].Place(window.region, window.firstPage, window.size / kPageSize,
                                          base);
        } else if (window.monitorHandler != nullptr) {
            ports.PlaceInMonitor(base, window.ports, window.monitorHandler, window.monitorData,
                                 pci->owner->lock);
        } else if (pci->ops.accessString != nullptr) {
            ports.PlaceStrings(base, window.ports, AccessPortString, pci, pci->owner->lock);
        } else {
            ports.Place(base, window.ports, AccessPort, pci, pci->owner->lock);
        }
    }
    OPROM_UpdateMapping(pci->rom.get(), header.command, header.romBase);
}

// ---- Interrupts --------------------------------------------------------------------------------

void ProgramSources(PCIDevice* pci) {
    if (pci->sources.empty()) {
        return;
    }
    const PCIIntrType type = pci->msix.IsEnabled()  ? PCIIntrType::MSIX
                             : pci->msi.IsEnabled() ? PCIIntrType::MSI
                                                    : PCIIntrType::INTx;
    if (std::exchange(pci->intrType, type) != type) {
        for (IntrSource& source : pci->sources) {
            IntrSource_Set(&source, 0);
            IntrSource_SetINTx(&source, true);  // until its vector is programmed
        }
    }
    if (type == PCIIntrType::MSIX) {
        PCI_MSIXApply(&pci->msix, pci->sources.data(), pci->header.command);
    } else {
        PCI_MSICapApply(&pci->msi, pci->sources.data(), pci->header.command);
    }
    if (pci->ops.interruptsChanged != nullptr && !Checkpoint_IsRestoring()) {
        pci->ops.interruptsChanged(pci);
    }
}

void FollowCommand(PCIDevice* pci, uint16_t before) {
    PlaceWindows(pci);
    ProgramSources(pci);
    if (pci->ops.commandChanged != nullptr) {
        pci->ops.commandChanged(pci, before);
    }
}

// ---- Configuration space -----------------------------------------------------------------------

void WriteBar(PCIDevice* pci, uint32_t offset, uint32_t value) {
    uint32_t* const bars = pci->header.bars;
    for (const PCIWindow& window : pci->windows) {
        const uint64_t mask = window.size == 0 ? 0 : -window.size;
        if (offset == BarRegister(window.bar)) {
            bars[window.bar] =
                window.size == 0 ? 0 : (value & static_cast<uint32_t>(mask)) | window.type;
        } else if ((window.type & kPCIBarMemory64) != 0 && offset == BarRegister(window.bar + 1)) {
            bars[window.bar + 1] = value & static_cast<uint32_t>(mask >> 32);
        }
    }
}

void WriteHeader(PCIDevice* pci, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = pci->header;
    switch (offset) {
        case PCI_REG_COMMAND:
            if (value == kResetCommand && pci->ops.reset != nullptr) {
                pci->ops.reset(pci);
            }
            return FollowCommand(
                pci,
                std::exchange(header.command, static_cast<uint16_t>(value & pci->writableCommand)));
        case PCI_REG_CACHE_LINE:
            header.cacheLineSize = static_cast<uint8_t>(value & pci->writableCacheLine);
            header.latencyTimer = static_cast<uint8_t>((value & pci->writableCacheLine) >> 8);
            return;
        case PCI_REG_ROM:
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(pci->rom.get()))) {
                header.romBase = value & (-size | kPCIROMEnable);
            }
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(value);
            return;
        default:
            WriteBar(pci, offset, value);
    }
    PlaceWindows(pci);
}

struct CapabilityView {
    uint8_t* next;
    uint32_t size;
};
CapabilityView ViewOf(PCIDevice* pci, PCIDeviceCap capability) {
    switch (capability) {
        case PCIDeviceCap::Power:
            return {&pci->power.next, sizeof pci->power};
        case PCIDeviceCap::Express:
            return {&pci->express.next, sizeof pci->express};
        case PCIDeviceCap::MSI:
            return {&pci->msi.next, sizeof pci->msi};
        case PCIDeviceCap::MSIX:
            return {&pci->msix.next, kMSIXDwords * sizeof(uint32_t)};
    }
    NOT_REACHED();
}

void AccessCapability(PCIDevice* pci, PCIDeviceCap capability, uint32_t index, PCIConfigFlags flags,
                      uint32_t* value) {
    IntrSource* const sources = pci->sources.data();
    const uint16_t command = pci->header.command;
    switch (capability) {
        case PCIDeviceCap::Power:
            return PCI_PMCapConfigAccess(&pci->power, index, flags, value);
        case PCIDeviceCap::Express:
            return PCI_PCIeCapConfigAccess(&pci->express, pci->owner, index, flags, value,
                                           PCIePortType::Endpoint, nullptr);
        case PCIDeviceCap::MSI:
            PCI_MSICapConfigAccess(&pci->msi, sources, command, index, flags, value);
            break;
        case PCIDeviceCap::MSIX:
            PCI_MSIXCapConfigAccess(&pci->msix, sources, command, index, flags, value);
            break;
    }
    if (PCI_IsWrite(flags)) {
        ProgramSources(pci);
    }
}

void AccessExtended(PCIDevice* pci, uint32_t index, PCIConfigFlags flags, uint32_t* value) {
    if (pci->extended == PCIExtendedCap::SerialNumber) {
        PCI_DevSerialCapConfigAccess(&pci->serial, index, flags, value);
    } else if (pci->extended == PCIExtendedCap::ErrorReporting) {
        PCI_AERCapConfigAccess(&pci->errorReporting, index, flags, value);
    } else if (!PCI_IsWrite(flags)) {
        *value = 0;
    }
}

void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const pci = static_cast<PCIDevice*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    const bool isWrite = PCI_IsWrite(flags);
    if (offset < kPCIHeaderSize) {
        if (isWrite) {
            WriteHeader(pci, offset, *value);
        } else {
            *value = PCI_ReadImage(pci->header, offset);
        }
        return;
    }
    if (offset >= kPCIConfigSize) {
        return AccessExtended(pci, (offset - kPCIConfigSize) / sizeof *value, flags, value);
    }
    // The chain tells where each one is: a restored machine's may be elsewhere than a new one's.
    uint32_t place = pci->header.capabilities;
    for (const PCICapabilityPlace& item : pci->capabilities) {
        const CapabilityView view = ViewOf(pci, item.capability);
        if (offset >= place && offset - place < view.size) {
            if (!isWrite || pci->ops.writeCapability == nullptr ||
                !pci->ops.writeCapability(pci, offset, flags, *value)) {
                AccessCapability(pci, item.capability, (offset - place) / sizeof *value, flags,
                                 value);
            }
            return;
        }
        place = *view.next;
    }
    if (!isWrite) {
        *value = offset == pci->fixed.offset ? pci->fixed.value : 0;
    }
}

bool Has(const PCIDevice& pci, PCIDeviceCap capability) {
    for (const PCICapabilityPlace& item : pci.capabilities) {
        if (item.capability == capability) {
            return true;
        }
    }
    return false;
}

}  // namespace

void PCIDevice_InitCapabilities(PCIDevice* pci, const PCICapabilitySettings& settings) {
    if (pci->capabilities.empty()) {
        return;
    }
    PCI_PMCapInit(&pci->power, settings.power);
    PCI_PCIeCapInit(&pci->express, PCIePortType::Endpoint);
    if (Has(*pci, PCIDeviceCap::MSI)) {
        PCI_MSICapInit(&pci->msi, settings.msi);
    }
    if (Has(*pci, PCIDeviceCap::MSIX)) {
        PCI_MSIXCapInit(&pci->msix, pci->sources.size(), settings.msixTable, settings.msixPending);
    }
    pci->header.status |= kPCIStatusCapabilities;
    uint8_t* next = &pci->header.capabilities;
    for (const PCICapabilityPlace& item : pci->capabilities) {
        *next = item.offset;
        next = ViewOf(pci, item.capability).next;
    }
    *next = 0;
}

bool PCIDevice_Register(PCIDevice* pci, PCIPlace place, uint32_t* requester) {
    for (const PCIWindow& window : pci->windows) {
        VERIFY(std::has_single_bit(window.size) || window.size == 0);
        pci->header.bars[window.bar] = window.size == 0 ? 0 : window.type;
    }
    if (!CreateRegion(pci)) {
        return false;
    }
    const PCIHandle handle = PCIHandle::Dynamic(requester);
    if (place.chipsetFunction >= 0) {
        *requester = place.chipsetRequester;
        pci->function = Chipset_RegisterPCIFunction({AccessConfig, pci, pci->owner},
                                                    static_cast<uint32_t>(place.chipsetFunction),
                                                    PCIHandle::Fixed(place.chipsetRequester));
    } else if (place.device >= 0) {
        pci->function =
            PCI_RegisterFunctionAtSlot(PCI_GetRootBus(), static_cast<uint32_t>(place.device),
                                       AccessConfig, pci, pci->owner, handle);
    } else if (place.isExpress) {
        pci->function = PCI_RegisterPCIeDevice(AccessConfig, pci, pci->owner, handle);
    } else {
        uint32_t line = kIntrNoLine;
        pci->function = PCI_RegisterDevice(AccessConfig, pci, pci->owner, &line, handle);
    }
    if (pci->function == nullptr) {
        Log("PCI: %s has no place in this machine.\n", pci->owner->name.c_str());
        return false;
    }
    for (IntrSource& source : pci->sources) {
        const bool isFirst = &source == pci->sources.data();
        IntrSource_Init(&source, isFirst ? PCI_GetIntxRoute(pci->function) : kIntrNoLine,
                        *requester);
    }
    return true;
}

void PCIDevice_Unregister(PCIDevice* pci) {
    if (pci->function == nullptr) {
        return;
    }
    pci->header.command = 0;
    PlaceWindows(pci);
    for (IntrSource& source : pci->sources) {
        IntrSource_Detach(&source);
    }
    PCIFunction* const function = std::exchange(pci->function, nullptr);
    if (function->number == 0) {
        PCI_UnregisterFunctionAndSlot(function);
    } else {  // the slot is the south bridge's
        PCI_UnregisterFunction(function);
    }
}

void PCIDevice_Reset(PCIDevice* pci) {
    for (const PCIWindow& window : pci->windows) {
        pci->header.bars[window.bar] = window.size == 0 ? 0 : window.type;
    }
    FollowCommand(pci, 0);
}

void PCIDevice_HideMemory(PCIDevice* pci, bool hide) {
    pci->memoryHidden = hide;
    PlaceWindows(pci);
}

bool PCIDevice_AccessMSIX(PCIDevice* pci, uint32_t bar, uint64_t offset, bool isWrite,
                          uint32_t size, void* buffer) {
    PCIMSIXCapability& msix = pci->msix;
    const uint64_t tableSize = msix.table.size() * sizeof(PCIMSIXCapability::Vector);
    const uint64_t pendingSize = msix.pending.size() * sizeof(uint64_t);
    const auto isAt = [&](uint32_t place, uint64_t length) {
        const uint32_t start = place & ~kPlaceBar;
        return length != 0 && (place & kPlaceBar) == bar && offset >= start &&
               offset - start < length;
    };
    const PCIMemoryFlags flags = isWrite ? PCIMemoryFlags::Write : PCIMemoryFlags::Read;
    if (isAt(msix.tablePlace, tableSize)) {
        PCI_MSIXTableAccess(&msix, pci->sources.data(), pci->header.command,
                            offset - (msix.tablePlace & ~kPlaceBar), flags, size, buffer);
        return true;
    }
    if (isAt(msix.pendingPlace, pendingSize)) {
        if (pci->ops.pendingVectors != nullptr) {
            msix.pending[0] = pci->ops.pendingVectors(pci);
        }
        PCI_MSIXPBAAccess(&msix, offset - (msix.pendingPlace & ~kPlaceBar), flags, size, buffer);
        return true;
    }
    return false;
}

bool PCIDevice_Checkpoint(CheckpointState* state, PCIDevice* pci) {
    const auto move = [&](PCIDeviceCap capability) {
        switch (capability) {
            case PCIDeviceCap::Power:
                return PCI_PMCapCheckpoint(state, &pci->power);
            case PCIDeviceCap::Express:
                return PCI_PCIeCapCheckpoint(state, &pci->express);
            case PCIDeviceCap::MSI:
                return PCI_MSICapCheckpoint(state, &pci->msi);
            case PCIDeviceCap::MSIX:
                return PCI_MSIXCapCheckpoint(state, &pci->msix) && !pci->msix.pending.empty();
        }
        NOT_REACHED();
    };
    if (!PCI_CheckpointConfigHeader(state, &pci->header)) {
        return false;
    }
    for (const PCICapabilityPlace& item : pci->capabilities) {
        if (!move(item.capability)) {
            return false;
        }
    }
    // Older checkpoints lack these, and then the device's own hold.
    if (pci->extended == PCIExtendedCap::SerialNumber) {
        std::ignore = PCI_DevSerialCapCheckpoint(state, &pci->serial);
    } else if (pci->extended == PCIExtendedCap::ErrorReporting) {
        PCI_AERCapCheckpoint(state, &pci->errorReporting);
    }
    if (pci->rom != nullptr && !OPROM_Checkpoint(state, pci->rom.get(), -1, pci->header.command,
                                                 &pci->header.romBase, "pciRomBaseAddr")) {
        return false;
    }
    if (Checkpoint_IsRestoring()) {
        FollowCommand(pci, 0);
    }
    return true;
}

void PCIDevice_CheckpointSources(CheckpointState* state, PCIDevice* pci,
                                 void (*moveLevel)(CheckpointState* state, int vector,
                                                   uint32_t* level)) {
    const bool restoring = Checkpoint_IsRestoring();
    for (int vector = 0; IntrSource & source : pci->sources) {
        uint32_t level = restoring ? 0 : source.level;
        bool pending = !restoring && IntrSource_IsPending(&source);
        if (moveLevel != nullptr) {
            moveLevel(state, vector, &level);
        } else {
            Checkpoint_Item(state, {"intrLevel", vector}, &level);
        }
        Checkpoint_Item(state, {"intrPending", vector}, &pending);
        if (restoring) {
            IntrSource_Restore(&source, level, pending);
        }
        vector++;
    }
}
