// The PCI Express function of an NVMe controller.
#include <utility>

#include "devices/nvme/nvmeInt.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "qev/main/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kDeviceId = 0x07F0;
constexpr uint32_t kClassNVMe = 0x010802;
constexpr uint16_t kWritableCommand =
    kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster | kPCICommandINTxDisable;
constexpr uint32_t kResetCommand = 0xFFFF0000;  // as the whole dword of command and status
constexpr int kPortBar = 2;
// Above these the guest only asks for the size.
constexpr uint32_t kHighestLowBar = 0xFFEFFFFE;
constexpr uint32_t kHighestUpperDword = 2047;

// The capabilities, by their offsets.
constexpr uint32_t kPowerCap = 0x40;
constexpr uint32_t kMSICap = 0x50;
constexpr uint32_t kMSIXCap = 0x70;
constexpr uint32_t kExpressCap = 0x80;
constexpr uint32_t kExpressEnd = 0xB0;
constexpr uint32_t kErrorCap = kPCIConfigSize;
constexpr uint32_t kPowerControl = kPowerCap + 4;
constexpr uint16_t kPowerCapabilities = 0xC803;

void BuildConfigSpace(NVMEController* controller) {
    controller->header = {.vendorId = kPCIVendorSystem,
                          .deviceId = kDeviceId,
                          .status = kPCIStatusCapabilities,
                          .classRevision = kClassNVMe << 8,
                          .bars = {kPCIBarMemory64, 0, kPCIBarIO},
                          .subsystemVendorId = kPCIVendorSystem,
                          .subsystemId = kDeviceId,
                          .capabilities = kPowerCap,
                          .interruptLine = 0xFF,
                          .interruptPin = 1,
                          .minGrant = 6,
                          .maxLatency = 0xFF};
    PCI_PMCapInit(&controller->powerManagement, kPowerCapabilities);
    controller->powerManagement.next = kMSICap;
    PCI_MSICapInit(&controller->msi, kPCIMSI64Bit);
    controller->msi.next = kMSIXCap;
    PCI_MSIXCapInit(&controller->msix, kNVMEVectors, kNVMEMSIXTable, kNVMEMSIXPending);
    controller->msix.next = kExpressCap;
    PCI_PCIeCapInit(&controller->express, PCIePortType::Endpoint);
    PCI_AERCapInit(&controller->errorReporting);
}

void ApplyInterruptMode(NVMEController* controller) {
    NVMEShared* const shared = controller->shared;
    const NVMEInterruptType type = controller->msix.IsEnabled()  ? NVME_MSIX
                                   : controller->msi.IsEnabled() ? NVME_MSI
                                                                 : NVME_INTX;
    if (std::exchange(shared->intrType, type) != type) {
        for (IntrSource& source : shared->interrupts) {
            IntrSource_Set(&source, 0);
            IntrSource_SetINTx(&source, true);  // until its vector is programmed
        }
    }
    if (type == NVME_MSIX) {
        PCI_MSIXApply(&controller->msix, shared->interrupts, controller->header.command);
    } else {
        PCI_MSICapApply(&controller->msi, shared->interrupts, controller->header.command);
    }
    if (type == NVME_INTX) {
        NVMEUpdateInterrupt(shared);
    }
}

void ApplyPorts(NVMEController* controller) {
    controller->ports.Apply(controller->header.command, controller->header.bars[kPortBar],
                            controller->lock, controller->shared);
}

// All that the command register decides, but for the register region.
void ApplyCommand(NVMEController* controller) {
    const PCIConfigHeader& header = controller->header;
    controller->shared->busMaster = (header.command & kPCICommandBusMaster) != 0;
    ApplyPorts(controller);
    OPROM_UpdateMapping(controller->rom.get(), header.command, header.romBase);
    ApplyInterruptMode(controller);
}

void Remap(NVMEController* controller) {
    NVMEUnmapBar(controller);
    NVMEMapBar(controller);
}

void WriteCommand(NVMEController* controller, uint32_t value) {
    if (value == kResetCommand) {
        GUEST_LOG("NVME-PCI: PCI reset on controller nvme%u.\n", controller->number);
        return NVME_Reset(controller);
    }
    if (controller->shared->busMaster != 0 && (value & kPCICommandBusMaster) == 0) {
        controller->shared->busMaster = 0;
        SCSI_FlushBus(controller->bus, SCSIReset::No);
    }
    const uint32_t changed = controller->header.command ^ value;
    controller->header.command = value & kWritableCommand;
    ApplyCommand(controller);
    if ((changed & kPCICommandMemory) != 0) {
        Remap(controller);
    }
    if ((changed & value & kPCICommandBusMaster) != 0) {
        MonitorAction_PostMsg(controller->channel, NVME_MESSAGE_ISSUE, nullptr, 0, false);
    }
}

void WriteHeader(NVMEController* controller, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = controller->header;
    switch (offset) {
        case PCI_REG_COMMAND:
            WriteCommand(controller, value);
            break;
        case PCI_REG_BAR0:
            value = (value & -kNVMERegionSize) | kPCIBarMemory64;
            [[fallthrough]];
        case PCI_REG_BAR1:
            if (std::exchange(header.bars[offset == PCI_REG_BAR1], value) != value) {
                Remap(controller);
            }
            break;
        case PCI_REG_BAR2:
            header.bars[kPortBar] = (value & -kHBAPorts) | kPCIBarIO;
            ApplyPorts(controller);
            break;
        case PCI_REG_ROM:
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(controller->rom.get()))) {
                header.romBase = value & (-size | kPCIROMEnable);
                OPROM_UpdateMapping(controller->rom.get(), header.command, header.romBase);
            }
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(value);
            break;
    }
}

// The return to full power resets the controller. The write takes effect after that.
void AccessPowerManagement(NVMEController* controller, uint32_t offset, PCIConfigFlags flags,
                           uint32_t* value) {
    if (offset == kPowerControl && PCI_IsWrite(flags) && (*value & kPCIPMStateMask) == 0 &&
        (controller->powerManagement.controlStatus & kPCIPMStateMask) != 0) {
        SCSI_FlushBus(controller->bus, SCSIReset::Yes);
        const NVMEConfigWrite write = {*value, offset / 4, static_cast<uint32_t>(flags)};
        MonitorAction_PostMsg(controller->channel, NVME_MESSAGE_POWER_RESET, &write, sizeof write,
                              false);
        return;
    }
    PCI_PMCapConfigAccess(&controller->powerManagement, (offset - kPowerCap) / 4, flags, value);
}

void AccessInterrupts(NVMEController* controller, uint32_t offset, PCIConfigFlags flags,
                      uint32_t* value) {
    IntrSource* const sources = controller->shared->interrupts;
    const uint16_t command = controller->header.command;
    if (offset >= kMSIXCap) {
        PCI_MSIXCapConfigAccess(&controller->msix, sources, command, (offset - kMSIXCap) / 4, flags,
                                value);
    } else {
        PCI_MSICapConfigAccess(&controller->msi, sources, command, (offset - kMSICap) / 4, flags,
                               value);
    }
    if (PCI_IsWrite(flags)) {
        ApplyInterruptMode(controller);
    }
}

void NVMEPCIConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const controller = static_cast<NVMEController*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    if (offset >= kErrorCap) {
        PCI_AERCapConfigAccess(&controller->errorReporting, (offset - kErrorCap) / 4, flags, value);
    } else if (offset >= kExpressCap && offset < kExpressEnd) {
        PCI_PCIeCapConfigAccess(&controller->express, controller, (offset - kExpressCap) / 4, flags,
                                value, PCIePortType::Endpoint, nullptr);
    } else if (offset >= kMSICap && offset < kExpressCap) {
        AccessInterrupts(controller, offset, flags, value);
    } else if (offset >= kPowerCap && offset < kMSICap) {
        AccessPowerManagement(controller, offset, flags, value);
    } else if (PCI_IsWrite(flags)) {
        WriteHeader(controller, offset, *value);
    } else {
        *value = offset < kPCIHeaderSize ? PCI_ReadImage(controller->header, offset) : 0;
    }
}

}  // namespace

void NVMEMapBar(NVMEController* controller) {
    const PCIConfigHeader& header = controller->header;
    const uint32_t lower = header.bars[0] & -kNVMERegionSize, upper = header.bars[1];
    const bool placed =
        upper == 0 ? lower != 0 && lower <= kHighestLowBar : upper <= kHighestUpperDword;
    if (controller->mapping == 0 && (header.command & kPCICommandMemory) != 0 && placed) {
        controller->mapping =
            PhysMem_MapRegion(controller->region, (uint64_t{upper} << 32 | lower) / kPageSize,
                              PHYSMEM_PRIORITY_DEVICE);
    }
}

void NVMEUnmapBar(NVMEController* controller) {
    if (controller->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(controller->mapping, 0));
    }
}

void NVMEPCIApplyPowerWrite(NVMEController* controller, const NVMEConfigWrite& write) {
    uint32_t value = write.value;
    PCI_PMCapConfigAccess(&controller->powerManagement, write.dword - kPowerCap / 4,
                          static_cast<PCIConfigFlags>(write.flags), &value);
}

void NVMEPCIAccessMSIX(NVMEController* controller, NVMERequest* request) {
    auto& access = request->msix;
    const PCIMemoryFlags flags = access.isWrite != 0 ? PCIMemoryFlags::Write : PCIMemoryFlags::Read;
    if (access.offset >= kNVMEMSIXPending) {
        PCI_MSIXPBAAccess(&controller->msix, access.offset - kNVMEMSIXPending, flags, access.size,
                          access.data);
    } else {
        PCI_MSIXTableAccess(&controller->msix, controller->shared->interrupts,
                            controller->header.command, access.offset - kNVMEMSIXTable, flags,
                            access.size, access.data);
    }
}

bool NVMEPCICheckpoint(CheckpointState* state, NVMEController* controller) {
    PCIConfigHeader& header = controller->header;
    if (!PCI_CheckpointConfigHeader(state, &header) ||
        !PCI_PCIeCapCheckpoint(state, &controller->express) ||
        !PCI_MSICapCheckpoint(state, &controller->msi)) {
        return false;
    }
    PCI_AERCapCheckpoint(state, &controller->errorReporting);
    if (!PCI_PMCapCheckpoint(state, &controller->powerManagement) ||
        !PCI_MSIXCapCheckpoint(state, &controller->msix) ||
        !OPROM_Checkpoint(state, controller->rom.get(), -1, header.command, &header.romBase,
                          "pciRomBaseAddr")) {
        return false;
    }
    if (Checkpoint_IsRestoring()) {
        ApplyCommand(controller);
    }
    for (uint32_t i = 0; i < kNVMEVectors; i++) {
        IntrSource* const source = &controller->shared->interrupts[i];
        uint8_t pending = IntrSource_IsPending(source);
        uint32_t level = source->level;
        Checkpoint_Uint8(state, {"intrPending", i}, &pending);
        Checkpoint_Uint32(state, {"irqBits", i}, &level);
        if (Checkpoint_IsRestoring()) {
            IntrSource_Restore(source, level, pending != 0);
        }
    }
    return true;
}

void NVMEPCIReset(NVMEController* controller) {
    NVMEUnmapBar(controller);
    BuildConfigSpace(controller);
    ApplyCommand(controller);
}

bool NVMEPCIInit(NVMEController* controller) {
    NVMEShared* const shared = controller->shared;
    BuildConfigSpace(controller);
    controller->function = PCI_RegisterPCIeDevice(NVMEPCIConfigAccess, controller, controller,
                                                  PCIHandle::Dynamic(&shared->requester));
    if (controller->function == nullptr) {
        Log("NVME-PCI:  Failed to register PCI slot.\n");
        return false;
    }
    for (uint32_t i = 0; i < kNVMEVectors; i++) {
        IntrSource_Init(&shared->interrupts[i],
                        i == 0 ? PCI_GetIntxRoute(controller->function) : kIntrNoLine,
                        shared->requester);
    }
    controller->rom =
        OPROM_Create(static_cast<uint32_t>(ConfigDB_GetInt32(0x2000, "nvme.opromSize")), "NVMEBIOS",
                     "nvmebios", OvhdUser_NVMEBIOS);
    return true;
}

void NVMEPCIExit(NVMEController* controller) {
    NVMEUnmapBar(controller);
    controller->header.command = 0;
    ApplyPorts(controller);
    for (IntrSource& source : controller->shared->interrupts) {
        IntrSource_Detach(&source);
    }
    PCI_UnregisterFunctionAndSlot(controller->function);
}
