// The PCI Express function of an NVMe controller.
#include "devices/nvme/nvmeInt.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kDeviceId = 0x07F0;
// Mass storage, non-volatile memory, NVMe interface. BuildConfigSpace shifts it by 8 because the
// register's low byte is the revision.
constexpr uint32_t kClassNVMe = 0x010802;
constexpr uint8_t kRegisterBar = 0;  // and 1
// The 64-bit memory BAR takes up two registers, so the next free one is 2.
constexpr uint8_t kPortBar = 2;
constexpr PCIPorts::Range kPorts[] = {{0, "NVME I/O Offset Register"},
                                      {4, "NVME I/O Data Register"}};

constexpr uint32_t kPowerCap = 0x40;
constexpr uint32_t kPowerControl = kPowerCap + 4;
constexpr uint16_t kPowerCapabilities = 0xC803;

// The cast is unchecked: owner has to be the NVMEController that holds this function.
NVMEController* ControllerOf(PCIDevice* pci) { return static_cast<NVMEController*>(pci->owner); }

// Runs before registration and again at each NVMEPCIReset, so whatever the guest changed in the
// header goes back to these values.
void BuildConfigSpace(PCIDevice* pci) {
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kDeviceId,
                   .classRevision = kClassNVMe << 8,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kDeviceId,
                   .interruptLine = 0xFF,
                   .interruptPin = 1,
                   .minGrant = 6,
                   .maxLatency = 0xFF};
    // The low three bits of the MSI-X words select the BAR. The offsets are multiples of a page,
    // so the BAR number can be ORed in.
    PCIDevice_InitCapabilities(pci, {.power = kPowerCapabilities,
                                     .msixTable = kNVMEMSIXTable | kRegisterBar,
                                     .msixPending = kNVMEMSIXPending | kRegisterBar});
    PCI_AERCapInit(&pci->errorReporting);
}

void CommandChanged(PCIDevice* pci, uint16_t) {
    NVMEController* const controller = ControllerOf(pci);
    // The old value has to be read before the next line replaces it, as just the transitions
    // matter; a write that leaves the bit alone does nothing more.
    const bool was = controller->shared->busMaster != 0, is = pci->IsBusMaster();
    controller->shared->busMaster = is;
    // Without bus mastering the controller may not reach guest memory, so outstanding commands are
    // flushed. When it comes back, a message has the queues looked at again for entries that had
    // to wait, except during a restore.
    if (was && !is) {
        SCSI_FlushBus(controller->bus, SCSIReset::No);
    } else if (!was && is && !Checkpoint_IsRestoring()) {
        MonitorAction_PostMsg(controller->channel, NVME_MESSAGE_ISSUE, nullptr, 0, false);
    }
}

void InterruptsChanged(PCIDevice* pci) {
    NVMEShared* const shared = ControllerOf(pci)->shared;
    shared->intrType = pci->intrType == PCIIntrType::MSIX  ? NVME_MSIX
                       : pci->intrType == PCIIntrType::MSI ? NVME_MSI
                                                           : NVME_INTX;
    // INTx is a level, which has to match the queues as soon as it is in use. For the message
    // kinds nothing is sent here.
    if (shared->intrType == NVME_INTX) {
        NVMEUpdateInterrupt(shared);
    }
}

void BusReset(PCIDevice* pci) {
    NVMEController* const controller = ControllerOf(pci);
    GUEST_LOG("NVME-PCI: PCI reset on controller nvme%u.\n", controller->number);
    NVME_Reset(controller);
}

// The return to full power resets the controller. The write takes effect after that.
bool WriteCapability(PCIDevice* pci, uint32_t offset, PCIConfigFlags flags, uint32_t value) {
    // Takes over just the step from a low-power state to state 0. A write of 0 in state 3
    // qualifies; 0 in state 0, or 3 in any state, returns false.
    if (offset != kPowerControl || (value & kPCIPMStateMask) != 0 ||
        (pci->power.controlStatus & kPCIPMStateMask) == 0) {
        return false;
    }
    NVMEController* const controller = ControllerOf(pci);
    SCSI_FlushBus(controller->bus, SCSIReset::Yes);
    // The register's number counts dwords from the start of configuration space: 0x44 / 4 = 17.
    // NVMEPCIApplyPowerWrite makes it relative to the capability again.
    const NVMEConfigWrite write = {value, offset / 4, static_cast<uint32_t>(flags)};
    MonitorAction_PostMsg(controller->channel, NVME_MESSAGE_POWER_RESET, &write, sizeof write,
                          false);
    return true;
}

}  // namespace

// The power entry shares kPowerCap with WriteCapability, which compares offsets against it. The
// guest finds the MSI-X control word at 0x70 + 2.
const std::array<PCICapabilityPlace, 4> nvmeCapabilities = {{{PCIDeviceCap::Power, kPowerCap},
                                                             {PCIDeviceCap::MSI, 0x50},
                                                             {PCIDeviceCap::MSIX, 0x70},
                                                             {PCIDeviceCap::Express, 0x80}}};

const PCIDeviceOps nvmePCIOps = {
    .commandChanged = CommandChanged,
    .interruptsChanged = InterruptsChanged,
    .reset = BusReset,
    .writeCapability = WriteCapability,
};

// With kPowerCap / 4 = 16, dword 17 becomes 1, the control and status register. The value is
// copied because the access takes a pointer to it and the write is const.
void NVMEPCIApplyPowerWrite(NVMEController* controller, const NVMEConfigWrite& write) {
    uint32_t value = write.value;
    PCI_PMCapConfigAccess(&controller->pci.power, write.dword - kPowerCap / 4,
                          static_cast<PCIConfigFlags>(write.flags), &value);
}

// The request's data array serves both directions and has 8 bytes, so size must not exceed that.
void NVMEPCIAccessMSIX(NVMEController* controller, NVMERequest* request) {
    auto& access = request->msix;
    PCIDevice_AccessMSIX(&controller->pci, kRegisterBar, access.offset, access.isWrite != 0,
                         access.size, access.data);
}

bool NVMEPCICheckpoint(CheckpointState* state, NVMEController* controller) {
    if (!PCIDevice_Checkpoint(state, &controller->pci)) {
        return false;
    }
    // The item name and the vector identify each saved interrupt level, so changing them would
    // make existing checkpoints unreadable here.
    PCIDevice_CheckpointSources(state, &controller->pci,
                                [](CheckpointState* item, int vector, uint32_t* level) {
                                    Checkpoint_Item(item, {"irqBits", vector}, level);
                                });
    return true;
}

// The header is rebuilt first, then the generic reset runs. Windows and ROM, set up once in
// NVMEPCIInit, are not assigned again.
void NVMEPCIReset(NVMEController* controller) {
    BuildConfigSpace(&controller->pci);
    PCIDevice_Reset(&controller->pci);
}

bool NVMEPCIInit(NVMEController* controller) {
    PCIDevice& pci = controller->pci;
    NVMEShared* const shared = controller->shared;
    const uint32_t region = PhysMem_CreateMMIORegion(
        kNVMERegionSize / kPageSize, 0, controller->name.c_str(),
        SCB_GetHandle("NVMEMemSpaceHandler"), SharedArea_GetRef(shared), nullptr);
    // A number outside the valid regions reports the failure.
    if (region >= kPhysMemRegions) {
        Log("NVME-CORE: %s: Failed to allocate mem IO space in VMM\n", "NVMECreateController");
        return false;
    }
    // The memory window refers to the region, which is why that is created first. Accesses to both
    // windows go to handlers in the monitor, with the shared record as their data.
    pci.windows = {
        {.bar = kRegisterBar, .type = kPCIBarMemory64, .size = kNVMERegionSize, .region = region},
        {.bar = kPortBar,
         .type = kPCIBarIO,
         .size = 8,
         .ports = kPorts,
         .monitorHandler = "NVMEIoSpaceHandler",
         .monitorData = shared}};
    pci.extended = PCIExtendedCap::ErrorReporting;
    BuildConfigSpace(&pci);
    // Fills in shared->requester, which accompanies the controller's accesses to guest memory.
    // Header and windows have to be complete by now.
    if (!PCIDevice_Register(&pci, PCIPlace::Express(), &shared->requester)) {
        return false;
    }
    pci.rom = OPROM_Create(static_cast<uint32_t>(ConfigDB_GetInt32(0x2000, "nvme.opromSize")),
                           "NVMEBIOS", "nvmebios", OvhdUser_NVMEBIOS);
    return true;
}
