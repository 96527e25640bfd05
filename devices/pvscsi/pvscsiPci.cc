// The PCI Express function of a PVSCSI adapter.
#include <cstring>
#include <utility>

#include "devices/pvscsi/pvscsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kDeviceId = 0x07C0;
constexpr uint32_t kClassSAS = 0x010700;
constexpr uint16_t kWritableCommand =
    kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster | kPCICommandINTxDisable;
constexpr uint32_t kRegisterBar = 1;  // and 2
// Above these the guest only asks for the size.
constexpr uint32_t kHighestLowBar = 0xFFEFFFFE;
constexpr uint32_t kHighestUpperDword = 2047;

// The capabilities, by their offsets.
constexpr uint32_t kExpressCap = 0x40;
constexpr uint32_t kMSICap = 0x7C;
constexpr uint32_t kPowerCap = 0x94;
constexpr uint32_t kMSIXCap = 0x9C;
constexpr uint32_t kMSIXEnd = 0xA8;
constexpr uint32_t kSerialCap = kPCIConfigSize;

void BuildConfigSpace(PVSCSIAdapter* adapter) {
    adapter->header = {.vendorId = kPCIVendorSystem,
                       .deviceId = kDeviceId,
                       .status = kPCIStatusCapabilities,
                       .classRevision = kClassSAS << 8 | adapter->shared->revision,
                       .bars = {kPCIBarIO, kPCIBarMemory64},
                       .subsystemVendorId = kPCIVendorSystem,
                       .subsystemId = kDeviceId,
                       .capabilities = kExpressCap,
                       .interruptLine = 0xFF,
                       .interruptPin = 1};
    PCI_PCIeCapInit(&adapter->express, PCIePortType::Endpoint);
    adapter->express.next = kMSICap;
    if (HWVersionQEV_ConfigGetBool("pvscsi.supportsFLR")) {
        adapter->express.deviceCapabilities |= kPCIeDeviceFLRCapable;
    }
    PCI_MSICapInit(&adapter->msi, kPCIMSI64Bit);
    adapter->msi.next = kPowerCap;
    PCI_PMCapInit(&adapter->powerManagement, 0);
    adapter->powerManagement.next = kMSIXCap;
    PCI_MSIXCapInit(&adapter->msix, kPVSCSIVectors, PVSCSI_REG_MSIX_TABLE | kRegisterBar,
                    PVSCSI_REG_MSIX_PENDING | kRegisterBar);
    uint8_t serial[sizeof adapter->sasWWID];
    memcpy(serial, &adapter->sasWWID, sizeof serial);
    PCI_DevSerialCapInit(&adapter->serialNumber, serial);
}

// Programming the interrupt takes it back, so its level is set again. Only the first source is
// used.
void ApplyInterruptMode(PVSCSIAdapter* adapter) {
    IntrSource* const sources = adapter->shared->interrupts;
    if (adapter->msix.IsEnabled()) {
        IntrSource_Set(sources, 0);
        IntrSource_SetINTx(sources, true);  // until its vector is programmed
        PCI_MSIXApply(&adapter->msix, sources, adapter->header.command);
    } else {
        PCI_MSICapApply(&adapter->msi, sources, adapter->header.command);
    }
    adapter->shared->UpdateInterrupt();
}

void ApplyPorts(PVSCSIAdapter* adapter) {
    adapter->ports.Apply(adapter->header.command, adapter->header.bars[0], adapter->lock,
                         adapter->shared);
}

// All that the command register decides, but for the register region.
void ApplyCommand(PVSCSIAdapter* adapter) {
    const PCIConfigHeader& header = adapter->header;
    adapter->shared->busMaster = (header.command & kPCICommandBusMaster) != 0;
    ApplyPorts(adapter);
    OPROM_UpdateMapping(adapter->rom.get(), header.command, header.romBase);
    ApplyInterruptMode(adapter);
}

void Remap(PVSCSIAdapter* adapter) {
    PVSCSIUnmapBar(adapter);
    PVSCSIMapBar(adapter);
}

void WriteHeader(PVSCSIAdapter* adapter, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = adapter->header;
    switch (offset) {
        case PCI_REG_COMMAND:
            if (adapter->shared->busMaster != 0 && (value & kPCICommandBusMaster) == 0) {
                adapter->shared->busMaster = 0;  // before the flush gives the lock up
                SCSI_FlushBus(adapter->bus, SCSIReset::No);
            }
            header.command = value & kWritableCommand;
            ApplyCommand(adapter);
            Remap(adapter);
            break;
        case PCI_REG_BAR0:
            header.bars[0] = (value & -kHBAPorts) | kPCIBarIO;
            ApplyPorts(adapter);
            break;
        case PCI_REG_BAR1:
            value = (value & -PVSCSI_REG_END) | kPCIBarMemory64;
            [[fallthrough]];
        case PCI_REG_BAR2:
            header.bars[offset == PCI_REG_BAR1 ? 1 : 2] = value;
            Remap(adapter);
            break;
        case PCI_REG_ROM:
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(adapter->rom.get()))) {
                header.romBase = value & (-size | kPCIROMEnable);
                OPROM_UpdateMapping(adapter->rom.get(), header.command, header.romBase);
            }
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(value);
            break;
    }
}

void PVSCSIPCIConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const adapter = static_cast<PVSCSIAdapter*>(context);
    IntrSource* const sources = adapter->shared->interrupts;
    const uint16_t command = adapter->header.command;
    const uint32_t offset = PCI_DwordOffset(address);
    if (offset >= kSerialCap) {
        PCI_DevSerialCapConfigAccess(&adapter->serialNumber, (offset - kSerialCap) / 4, flags,
                                     value);
    } else if (offset >= kMSIXEnd) {
        *value = PCI_IsWrite(flags) ? *value : 0;
    } else if (offset >= kMSIXCap) {
        PCI_MSIXCapConfigAccess(&adapter->msix, sources, command, (offset - kMSIXCap) / 4, flags,
                                value);
    } else if (offset >= kPowerCap) {
        PCI_PMCapConfigAccess(&adapter->powerManagement, (offset - kPowerCap) / 4, flags, value);
    } else if (offset >= kMSICap) {
        PCI_MSICapConfigAccess(&adapter->msi, sources, command, (offset - kMSICap) / 4, flags,
                               value);
    } else if (offset >= kExpressCap) {
        PCI_PCIeCapConfigAccess(&adapter->express, adapter, (offset - kExpressCap) / 4, flags,
                                value, PCIePortType::Endpoint, nullptr);
    } else if (PCI_IsWrite(flags)) {
        WriteHeader(adapter, offset, *value);
    } else {
        *value = PCI_ReadImage(adapter->header, offset);
    }
    if (PCI_IsWrite(flags) && offset >= kMSICap && offset < kMSIXEnd) {
        ApplyInterruptMode(adapter);
    }
}

}  // namespace

void PVSCSIMapBar(PVSCSIAdapter* adapter) {
    const PCIConfigHeader& header = adapter->header;
    const uint32_t lower = header.bars[1] & -PVSCSI_REG_END, upper = header.bars[2];
    const bool placed =
        upper == 0 ? lower != 0 && lower <= kHighestLowBar : upper <= kHighestUpperDword;
    if (adapter->mapping == 0 && (header.command & kPCICommandMemory) != 0 && placed) {
        adapter->mapping = PhysMem_MapRegion(
            adapter->region, (uint64_t{upper} << 32 | lower) / kPageSize, PHYSMEM_PRIORITY_DEVICE);
    }
}

void PVSCSIUnmapBar(PVSCSIAdapter* adapter) {
    if (adapter->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(adapter->mapping, 0));
    }
}

void PVSCSIPCIAccessMSIX(PVSCSIAdapter* adapter, PVSCSIRequest* request) {
    auto& access = request->msix;
    const PCIMemoryFlags flags = access.isWrite != 0 ? PCIMemoryFlags::Write : PCIMemoryFlags::Read;
    if (access.offset >= PVSCSI_REG_MSIX_PENDING) {
        PCI_MSIXPBAAccess(&adapter->msix, access.offset - PVSCSI_REG_MSIX_PENDING, flags,
                          access.size, access.data);
    } else {
        PCI_MSIXTableAccess(&adapter->msix, adapter->shared->interrupts, adapter->header.command,
                            access.offset - PVSCSI_REG_MSIX_TABLE, flags, access.size, access.data);
    }
}

bool PVSCSIPCICheckpoint(CheckpointState* state, PVSCSIAdapter* adapter) {
    PCIConfigHeader& header = adapter->header;
    if (!PCI_CheckpointConfigHeader(state, &header) ||
        !PCI_PCIeCapCheckpoint(state, &adapter->express) ||
        !PCI_MSICapCheckpoint(state, &adapter->msi) ||
        !PCI_PMCapCheckpoint(state, &adapter->powerManagement) ||
        !OPROM_Checkpoint(state, adapter->rom.get(), -1, header.command, &header.romBase,
                          "pciRomBaseAddr") ||
        !PCI_MSIXCapCheckpoint(state, &adapter->msix) ||
        !PCI_DevSerialCapCheckpoint(state, &adapter->serialNumber)) {
        return false;
    }
    if (Checkpoint_IsRestoring()) {
        header.classRevision = kClassSAS << 8 | adapter->shared->revision;
        ApplyCommand(adapter);
    }
    for (uint32_t i = 0; i < kPVSCSIVectors; i++) {
        IntrSource* const source = &adapter->shared->interrupts[i];
        uint8_t pending = IntrSource_IsPending(source);
        uint32_t level = source->level;
        Checkpoint_Uint8(state, {"intrPending", i}, &pending);
        PVSCSICheckpointBits(state, "intrLevel", static_cast<int>(i), &level);
        if (Checkpoint_IsRestoring()) {
            IntrSource_Restore(source, level, pending != 0);
        }
    }
    return true;
}

void PVSCSIPCIReset(PVSCSIAdapter* adapter) {
    PVSCSIUnmapBar(adapter);
    BuildConfigSpace(adapter);
    ApplyCommand(adapter);
}

bool PVSCSIPCIInit(PVSCSIAdapter* adapter) {
    PVSCSIShared* const shared = adapter->shared;
    BuildConfigSpace(adapter);
    adapter->function = PCI_RegisterPCIeDevice(PVSCSIPCIConfigAccess, adapter, adapter,
                                               PCIHandle::Dynamic(&shared->requester));
    if (adapter->function == nullptr) {
        Log("PVSCSI:  Failed to register PCI slot.\n");
        return false;
    }
    for (uint32_t i = 0; i < kPVSCSIVectors; i++) {
        IntrSource_Init(&shared->interrupts[i],
                        i == 0 ? PCI_GetIntxRoute(adapter->function) : kIntrNoLine,
                        shared->requester);
    }
    adapter->rom =
        OPROM_Create(static_cast<uint32_t>(ConfigDB_GetInt32(0x10000, "pvscsi.opromSize")),
                     "PVSCSIBIOS", "pvscsibios", OvhdUser_PVSCSIBIOS);
    return true;
}

void PVSCSIPCIExit(PVSCSIAdapter* adapter) {
    PVSCSIUnmapBar(adapter);
    adapter->header.command = 0;
    ApplyPorts(adapter);
    for (IntrSource& source : adapter->shared->interrupts) {
        IntrSource_Detach(&source);
    }
    PCI_UnregisterFunctionAndSlot(adapter->function);
}
