// The PCI Express function of a qevnet3 adapter: its configuration space, and the windows, ports
// and boot ROM that it places.
#include <cstring>
#include <utility>

#include "devices/qevnet3/qevnet3Int.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/memory/ovhdMem.h"

namespace {

constexpr uint8_t kRevision = 1;
constexpr uint16_t kCommandBits =
    kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster | kPCICommandINTxDisable;
constexpr uint32_t kResetCommand = 0xFFFF0000;  // as the bus writes it at a reset
constexpr size_t kROMSize = 0x10000;

// The memory windows follow each other in the adapter's region.
constexpr uint32_t kBarSizes[] = {kPageSize, kPageSize, 2 * kPageSize, 16};
constexpr uint32_t kMSIXBar = 2;
constexpr uint32_t kIOBar = 3;

constexpr uint16_t kAddressPort = 0;
constexpr uint16_t kDataPort = 4;
constexpr AdapterPorts::Range kPorts[] = {{kAddressPort, "Qevnet3 IOADDR"},
                                          {kDataPort, "Qevnet3 IODATA"}};

constexpr uint16_t kPowerCapabilities = 0xFE03;  // version 3, with all states and events from each

// ---- Windows and ports -------------------------------------------------------------------------

void Access(Qevnet3Adapter* adapter, uint32_t offset, bool isWrite, uint32_t size, void* buffer) {
    Qevnet3PCI& pci = adapter->pci;
    const PCIMemoryFlags flags = isWrite ? PCIMemoryFlags::Write : PCIMemoryFlags::Read;
    uint32_t value = 0;
    adapter->changed = true;
    if (offset >= QEVNET3_MSIX_PENDING) {
        pci.msix.pending[0] = adapter->setup.posted;
        PCI_MSIXPBAAccess(&pci.msix, offset - QEVNET3_MSIX_PENDING, flags, size, buffer);
    } else if (offset >= QEVNET3_MSIX_TABLE) {
        PCI_MSIXTableAccess(&pci.msix, adapter->sources, pci.header.command,
                            offset - QEVNET3_MSIX_TABLE, flags, size, buffer);
    } else if (size != sizeof value || offset % sizeof value != 0) {
        if (!isWrite) {
            memset(buffer, 0, size);
        }
    } else if (isWrite) {
        memcpy(&value, buffer, size);
        Qevnet3_WriteRegister(adapter, offset, value);
    } else {
        value = Qevnet3_ReadRegister(adapter, offset);
        memcpy(buffer, &value, size);
    }
}

void AccessRegion(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                  void* buffer) {
    Access(static_cast<Qevnet3Adapter*>(data), busAddress & kPhysMemBusOffsetMask,
           (direction & PHYSMEM_DIRECTION_READ) == 0, size, buffer);
}

void AccessPort(void* data, uint32_t offset, bool isWrite, uint32_t size, uint32_t* value) {
    auto* const adapter = static_cast<Qevnet3Adapter*>(data);
    if (offset == kDataPort) {
        Access(adapter, adapter->pci.ioAddress, isWrite, size, value);
    } else if (isWrite) {
        adapter->pci.ioAddress = *value;
    } else {
        *value = adapter->pci.ioAddress;
    }
}

void Place(Qevnet3Adapter* adapter) {
    Qevnet3PCI& pci = adapter->pci;
    const auto baseOf = [&](uint32_t bar, uint16_t decoding) {
        return (pci.header.command & decoding) != 0 ? pci.header.bars[bar] & -kBarSizes[bar] : 0;
    };
    for (uint32_t bar = 0; bar < std::size(pci.windows); bar++) {
        pci.windows[bar].Place(pci.region, bar, kBarSizes[bar] / kPageSize,
                               baseOf(bar, kPCICommandMemory));
    }
    pci.ports.Place(baseOf(kIOBar, kPCICommandIO), kPorts, AccessPort, adapter, adapter->lock);
    OPROM_UpdateMapping(pci.rom.get(), pci.header.command, pci.header.romBase);
}

// ---- Configuration space -----------------------------------------------------------------------

void WriteCommand(Qevnet3Adapter* adapter, uint32_t value) {
    if (value == kResetCommand) {
        Qevnet3_Reset(adapter, true);
    }
    const uint16_t before = std::exchange(adapter->pci.header.command, value & kCommandBits);
    const uint16_t changed = before ^ adapter->pci.header.command;
    if ((changed & kPCICommandBusMaster) != 0) {
        Qevnet3_BusMasterChanged(adapter);
    }
    if ((changed & (kPCICommandBusMaster | kPCICommandINTxDisable)) != 0) {
        ExpressFunction_ProgramSources(&adapter->pci);
        Qevnet3_DeliverIntrs(adapter);
    }
}

void WriteHeader(Qevnet3Adapter* adapter, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = adapter->pci.header;
    const auto romSize = static_cast<uint32_t>(OPROM_GetSize(adapter->pci.rom.get()));
    if (offset == PCI_REG_COMMAND) {
        WriteCommand(adapter, value);
    } else if (offset == offsetof(PCIConfigHeader, cacheLineSize)) {
        header.cacheLineSize = static_cast<uint8_t>(value);
    } else if (const uint32_t bar = (offset - PCI_REG_BAR0) / sizeof value; bar <= kIOBar) {
        header.bars[bar] = (value & -kBarSizes[bar]) | (bar == kIOBar ? kPCIBarIO : 0);
    } else if (offset == PCI_REG_ROM && romSize != 0) {
        header.romBase = value & (-romSize | kPCIROMEnable);
    } else if (offset == PCI_REG_INTERRUPT) {
        header.interruptLine = static_cast<uint8_t>(value);
    }
    Place(adapter);
}

void ConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const adapter = static_cast<Qevnet3Adapter*>(context);
    Qevnet3PCI& pci = adapter->pci;
    const uint32_t offset = PCI_DwordOffset(address);
    const bool isWrite = PCI_IsWrite(flags);
    adapter->changed |= isWrite;
    if (offset < kPCIHeaderSize) {
        if (isWrite) {
            WriteHeader(adapter, offset, *value);
        } else {
            *value = PCI_ReadImage(pci.header, offset);
        }
    } else if (ExpressFunction_AccessCap(&pci, adapter, offset, flags, value)) {
        if (isWrite) {
            Qevnet3_DeliverIntrs(adapter);
        }
    } else if (offset - kPCIConfigSize < sizeof pci.serial) {
        PCI_DevSerialCapConfigAccess(&pci.serial, (offset - kPCIConfigSize) / sizeof *value, flags,
                                     value);
    } else if (!isWrite) {
        *value = 0;
    }
}

void InitConfigSpace(Qevnet3PCI* pci, const MACAddress& mac) {
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kQevnet3DeviceId,
                   .status = kPCIStatusCapabilities,
                   .classRevision = kAdapterClass | kRevision,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kQevnet3DeviceId,
                   .capabilities = kExpressFunctionFirstCap,
                   .interruptLine = UINT8_MAX,
                   .interruptPin = kAdapterInterruptPin};
    pci->header.bars[kIOBar] = kPCIBarIO;
    ExpressFunction_InitCaps(pci, kPowerCapabilities, kMSIXBar,
                             (QEVNET3_MSIX_PENDING - QEVNET3_MSIX_TABLE) | kMSIXBar);

    // The upper dword comes first.
    const uint8_t serial[] = {0xFF, mac[2], mac[1], mac[0], mac[5], mac[4], mac[3], 0xFF};
    const uint8_t olderSerial[] = {mac[0], mac[1], mac[2], 0xFF, 0xFE, mac[3], mac[4], mac[5]};
    PCI_DevSerialCapInit(
        &pci->serial, HWVersionQEV_ConfigGetBool("vorivi3.serialNumberV2") ? serial : olderSerial);
}

}  // namespace

bool Qevnet3_InitPCI(Qevnet3Adapter* adapter) {
    Qevnet3PCI& pci = adapter->pci;
    InitConfigSpace(&pci, adapter->mac->configuredAddress);
    pci.region =
        PhysMem_CreateUserMMIORegion(QEVNET3_REGION_SIZE / kPageSize, PHYSMEM_REGION_NO_VM_LOCK,
                                     adapter->name.c_str(), AccessRegion, adapter->lock, adapter);
    if (pci.region == kPhysMemNoRegion) {
        return false;
    }
    PCISlot* const slot = PCI_AllocPCIeSlot(adapter->name);
    if (slot == nullptr) {
        Log("Qevnet3 PCI: failed to reserve slot for qevnet3 PCIe device\n");
        return false;
    }
    uint32_t& requester = adapter->mac->callbacks.dmaRequester;
    pci.function = PCI_RegisterFunction(slot, 0, ConfigAccess, adapter, adapter,
                                        PCIHandle::Dynamic(&requester));
    if (pci.function == nullptr) {
        Log("Qevnet3 PCI: failed to register qevnet3 PCIe device\n");
        PCI_FreeSlot(slot);
        return false;
    }
    ExpressFunction_InitSources(&pci, requester);
    pci.rom = OPROM_Create(ConfigDB_GetBool(false, "vorivi3.noOprom") ? 0 : kROMSize, "VnicGuest",
                           "nx3bios", OvhdUser_VnicGuest);
    return true;
}

void Qevnet3_ExitPCI(Qevnet3Adapter* adapter) {
    adapter->pci.header.command = 0;
    Place(adapter);
    ExpressFunction_Unregister(&adapter->pci);
}

void Qevnet3_PostPowerOn(Qevnet3Adapter* adapter) {
    constexpr uint16_t kWaking = kPCIPMEStatus | kPCIPMEEnable;
    adapter->changed = true;
    if ((adapter->pci.power.controlStatus & kWaking) == kWaking) {
        Log("Qevnet3 PCI: XXX: There is a possibility that qevnet3 needed to trigger MSI but it "
            "missed.\n");
    }
}

bool Qevnet3_CheckpointPCI(CheckpointState* state, Qevnet3Adapter* adapter) {
    Qevnet3PCI& pci = adapter->pci;
    if (!ExpressFunction_CheckpointConfig(state, &pci) ||
        !OPROM_Checkpoint(state, pci.rom.get(), -1, pci.header.command, &pci.header.romBase,
                          "pciRomBaseAddr")) {
        return false;
    }
    std::ignore = PCI_DevSerialCapCheckpoint(state, &pci.serial);
    if (Adapter_IsRestoring()) {
        Place(adapter);
    }
    ExpressFunction_CheckpointSources(state, &pci);
    AdapterItems{state}("ioAddress", &pci.ioAddress);
    return true;
}
