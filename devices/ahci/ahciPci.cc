// The PCI function of an AHCI adapter.
#include <utility>

#include "devices/ahci/ahciInt.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kDeviceId = 0x07E0;
constexpr uint32_t kClassAHCI = 0x010601;
constexpr uint16_t kWritableCommand =
    kPCICommandMemory | kPCICommandBusMaster | kPCICommandINTxDisable;
constexpr int kRegisterBar = 5;
constexpr uint32_t kHighestBar = 0xFFEFFFFF;  // above it the guest only asks for the size

// The capabilities, by their offsets.
constexpr uint8_t kPowerCap = 0x40;
constexpr uint8_t kMSICap = 0x48;
constexpr uint8_t kSATACap = 0x60;
constexpr uint8_t kAFCap = 0x70;
constexpr uint8_t kCapsEnd = 0x78;
constexpr uint8_t kPowerControl = kPowerCap + 4;

constexpr uint16_t kPowerCapabilities = 0x4003;  // version 3, events from D3hot
constexpr uint32_t kSATACapIdAndRevision = 0x00100012;
constexpr uint32_t kSATACapPairFollows = 0xF;  // the index and data registers are the next dwords

void BuildConfigSpace(AHCIAdapter* adapter) {
    adapter->header = {.vendorId = kPCIVendorSystem,
                       .deviceId = kDeviceId,
                       .status = kPCIStatusCapabilities | kPCIStatus66MHz,
                       .classRevision = kClassAHCI << 8,
                       .subsystemVendorId = kPCIVendorSystem,
                       .subsystemId = kDeviceId,
                       .capabilities = kPowerCap,
                       .interruptLine = 0xFF,
                       .interruptPin = 1};
    PCI_PMCapInit(&adapter->powerManagement, kPowerCapabilities);
    adapter->powerManagement.next = kMSICap;
    PCI_MSICapInit(&adapter->msi, kPCIMSI64Bit);
    adapter->msi.next = kSATACap;
    if (HWVersionQEV_ConfigGetBool("ahci.supportsFLR")) {
        PCI_AFCapInit(&adapter->advancedFeatures);
    }
    adapter->shared->configIndex = 0;
}

// Programming the interrupt takes it back, so its level is set again.
void ApplyInterruptMode(AHCIAdapter* adapter) {
    PCI_MSICapApply(&adapter->msi, &adapter->shared->interrupt, adapter->header.command);
    AHCIUpdateIntr(adapter->shared, 0);
}

void WriteCommand(AHCIAdapter* adapter, uint16_t value) {
    PCIConfigHeader& header = adapter->header;
    const uint16_t changed = header.command ^ value;
    if ((changed & kPCICommandIO) != 0) {
        GUEST_LOG("AHCI: Tried to enable/disable IO space.\n");
    }
    if ((changed & header.command & kPCICommandBusMaster) != 0) {
        SCSI_FlushBus(adapter->bus, SCSIReset::No);
    }
    header.command = value & kWritableCommand;
    adapter->shared->busMaster = (value & kPCICommandBusMaster) != 0;
    if ((changed & value & kPCICommandBusMaster) != 0) {
        AHCIResumeIssuing(*adapter);
    }
    if ((changed & kPCICommandMemory) != 0) {
        AHCIUnmapBar(adapter);
        AHCIMapBar(adapter);
        OPROM_UpdateMapping(adapter->rom.get(), header.command, header.romBase);
    }
    ApplyInterruptMode(adapter);
}

void WriteHeader(AHCIAdapter* adapter, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = adapter->header;
    switch (offset) {
        case PCI_REG_COMMAND:
            WriteCommand(adapter, static_cast<uint16_t>(value));
            break;
        case PCI_REG_CACHE_LINE:
            header.latencyTimer = value >> 8 & 0xF0;
            break;
        case PCI_REG_BAR5:
            value &= ~uint32_t{sizeof(AHCIRegs) - 1};
            if (std::exchange(header.bars[kRegisterBar], value) != value) {
                AHCIUnmapBar(adapter);
                AHCIMapBar(adapter);
            }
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

// The return to full power resets the adapter. The write takes effect after that.
void AccessPowerManagement(AHCIAdapter* adapter, uint32_t offset, PCIConfigFlags flags,
                           uint32_t* value) {
    if (offset == kPowerControl && PCI_IsWrite(flags) && (*value & kPCIPMStateMask) == 0 &&
        (adapter->powerManagement.controlStatus & kPCIPMStateMask) != 0) {
        SCSI_FlushBus(adapter->bus, SCSIReset::Yes);
        const AHCIConfigWrite write = {*value, offset / 4, static_cast<uint32_t>(flags)};
        MonitorAction_PostMsg(adapter->channel, AHCI_MESSAGE_POWER_RESET, &write, sizeof write,
                              false);
        return;
    }
    PCI_PMCapConfigAccess(&adapter->powerManagement, (offset - kPowerCap) / 4, flags, value);
}

uint32_t ReadSATACapability(const AHCIAdapter& adapter, uint32_t offset) {
    const uint32_t next = adapter.advancedFeatures.id != 0 ? kAFCap : 0;
    return offset == kSATACap       ? kSATACapIdAndRevision | next << 8
           : offset == kSATACap + 4 ? kSATACapPairFollows
                                    : 0;
}

void AHCIPCIConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const adapter = static_cast<AHCIAdapter*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    adapter->dirty = true;
    if (offset >= kPowerCap && offset < kMSICap) {
        AccessPowerManagement(adapter, offset, flags, value);
    } else if (offset >= kMSICap && offset < kSATACap) {
        PCI_MSICapConfigAccess(&adapter->msi, &adapter->shared->interrupt, adapter->header.command,
                               (offset - kMSICap) / 4, flags, value);
        AHCIUpdateIntr(adapter->shared, 0);
    } else if (offset >= kAFCap && offset < kCapsEnd) {
        PCI_AFCapConfigAccess(&adapter->advancedFeatures, adapter, (offset - kAFCap) / 4, flags,
                              value);
    } else if (PCI_IsWrite(flags)) {
        WriteHeader(adapter, offset, *value);
    } else {
        *value = offset < kPCIHeaderSize ? PCI_ReadImage(adapter->header, offset)
                                         : ReadSATACapability(*adapter, offset);
    }
}

}  // namespace

void AHCIMapBar(AHCIAdapter* adapter) {
    const uint32_t address = adapter->header.bars[kRegisterBar];
    if (adapter->mapping == 0 && (adapter->header.command & kPCICommandMemory) != 0 &&
        address != 0 && address <= kHighestBar) {
        adapter->mapping =
            PhysMem_MapRegion(adapter->region, address / kPageSize, PHYSMEM_PRIORITY_DEVICE);
    }
}

void AHCIUnmapBar(AHCIAdapter* adapter) {
    if (adapter->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(adapter->mapping, 0));
    }
}

void AHCIPCIApplyPowerWrite(AHCIAdapter* adapter, const AHCIConfigWrite& write) {
    uint32_t value = write.value;
    PCI_PMCapConfigAccess(&adapter->powerManagement, write.dword - kPowerCap / 4,
                          static_cast<PCIConfigFlags>(write.flags), &value);
}

void AHCIPCIReset(AHCIAdapter* adapter) {
    AHCIUnmapBar(adapter);
    adapter->shared->busMaster = 0;
    BuildConfigSpace(adapter);
    ApplyInterruptMode(adapter);
    OPROM_UpdateMapping(adapter->rom.get(), adapter->header.command, adapter->header.romBase);
}

bool AHCIPCIInit(AHCIAdapter* adapter) {
    AHCIShared* const shared = adapter->shared;
    BuildConfigSpace(adapter);
    uint32_t line;
    adapter->function = PCI_RegisterDevice(AHCIPCIConfigAccess, adapter, adapter, &line,
                                           PCIHandle::Dynamic(&shared->requester));
    if (adapter->function == nullptr) {
        Log("AHCI:  Failed to register PCI slot.\n");
        return false;
    }
    PCI_SetMonitorConfigHandler(adapter->function, SCB_GetHandle("AHCIPCIHandler"),
                                SharedArea_GetRef(shared));
    IntrSource_Init(&shared->interrupt, line, shared->requester);
    adapter->rom = OPROM_Create(static_cast<uint32_t>(ConfigDB_GetInt32(0x10000, "ahci.opromSize")),
                                "AHCIBIOS", "ahcibios", OvhdUser_AHCIBIOS);
    return true;
}

void AHCIPCIExit(AHCIAdapter* adapter) {
    AHCIUnmapBar(adapter);
    IntrSource_Detach(&adapter->shared->interrupt);
    PCI_UnregisterFunctionAndSlot(adapter->function);
}
