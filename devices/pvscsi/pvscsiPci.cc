// The PCI Express function of a PVSCSI adapter.
#include <cstring>

#include "devices/pvscsi/pvscsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/config/configDB.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kDeviceId = 0x07C0;
constexpr uint32_t kClassSAS = 0x010700;
constexpr uint8_t kPortBar = 0;
// A 64-bit window takes two base address registers, so BAR 2 holds the upper half of the address.
constexpr uint8_t kRegisterBar = 1;  // and 2
constexpr PCIPorts::Range kPorts[] = {{0, "PVSCSI I/O Offset Register"},
                                      {4, "PVSCSI I/O Data Register"}};

PVSCSIAdapter* AdapterOf(PCIDevice* pci) { return static_cast<PVSCSIAdapter*>(pci->owner); }

// Fills in what the guest finds before it has programmed anything. Init and each reset use it, and
// both need `revision` and `sasWWID` to be set by then.
void BuildConfigSpace(PVSCSIAdapter* adapter) {
    PCIDevice* const pci = &adapter->pci;
    // The revision takes the lowest byte below the class: revision 2 gives 0x01070002.
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kDeviceId,
                   .classRevision = kClassSAS << 8 | adapter->shared->revision,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kDeviceId,
                   .interruptLine = 0xFF,
                   .interruptPin = 1};
    // PCI keeps the number of the BAR in the low 3 bits of these offsets, so both offsets have to
    // be multiples of 8.
    PCIDevice_InitCapabilities(pci, {.msixTable = PVSCSI_REG_MSIX_TABLE | kRegisterBar,
                                     .msixPending = PVSCSI_REG_MSIX_PENDING | kRegisterBar});
    if (HWVersionQEV_ConfigGetBool("pvscsi.supportsFLR")) {
        pci->express.deviceCapabilities |= kPCIeDeviceFLRCapable;
    }
    uint8_t serial[sizeof adapter->sasWWID];
    memcpy(serial, &adapter->sasWWID, sizeof serial);
    PCI_DevSerialCapInit(&pci->serial, serial);
}

// Keeps the shared copy of the bus master bit, which TakesRequests() reads. Commands are flushed
// only when the bit goes from set to clear; other writes to the command register just refresh the
// copy.
void CommandChanged(PCIDevice* pci, uint16_t) {
    PVSCSIShared* const shared = AdapterOf(pci)->shared;
    // Has to be worked out before the next line overwrites the old value.
    const bool stops = shared->busMaster != 0 && !pci->IsBusMaster();
    shared->busMaster = pci->IsBusMaster();  // before the flush gives the lock up
    if (stops) {
        SCSI_FlushBus(AdapterOf(pci)->bus, SCSIReset::No);
    }
}

// The upper 30 bits are an item of their own.
void MoveLevel(CheckpointState* state, int vector, uint32_t* level) {
    PVSCSICheckpointBits(state, "intrLevel", vector, level);
}

}  // namespace

const std::array<PCICapabilityPlace, 4> pvscsiCapabilities = {{{PCIDeviceCap::Express, 0x40},
                                                               {PCIDeviceCap::MSI, 0x7C},
                                                               {PCIDeviceCap::Power, 0x94},
                                                               {PCIDeviceCap::MSIX, 0x9C}}};

const PCIDeviceOps pvscsiPCIOps = {
    .commandChanged = CommandChanged,
    .interruptsChanged = [](PCIDevice* pci) { AdapterOf(pci)->shared->UpdateInterrupt(); },
};

void PVSCSIPCIAccessMSIX(PVSCSIAdapter* adapter, PVSCSIRequest* request) {
    auto& access = request->msix;
    PCIDevice_AccessMSIX(&adapter->pci, kRegisterBar, access.offset, access.isWrite != 0,
                         access.size, access.data);
}

bool PVSCSIPCICheckpoint(CheckpointState* state, PVSCSIAdapter* adapter) {
    if (!PCIDevice_Checkpoint(state, &adapter->pci)) {
        return false;
    }
    // Replaces what the PCI checkpoint brought with the adapter's own revision, so the registers
    // must have been restored before.
    adapter->pci.header.classRevision = kClassSAS << 8 | adapter->shared->revision;
    PCIDevice_CheckpointSources(state, &adapter->pci, MoveLevel);
    return true;
}

void PVSCSIPCIReset(PVSCSIAdapter* adapter) {
    BuildConfigSpace(adapter);
    PCIDevice_Reset(&adapter->pci);
}

bool PVSCSIPCIInit(PVSCSIAdapter* adapter) {
    PVSCSIShared* const shared = adapter->shared;
    // The region has as many pages as the window registered below has bytes for, so PVSCSI_REG_END
    // must be a whole number of pages. The handler gets a reference to the shared record, not the
    // process's pointer.
    const uint32_t region = PhysMem_CreateMMIORegion(
        PVSCSI_REG_END / kPageSize, 0, adapter->name.c_str(),
        SCB_GetHandle("PVSCSIMemSpaceHandler"), SharedArea_GetRef(shared), nullptr);
    // Numbers from kPhysMemRegions on aren't regions and mean that none could be created.
    if (region >= kPhysMemRegions) {
        return false;
    }
    // The windows, capabilities and header all have to be in place before PCIDevice_Register.
    adapter->pci.windows = {
        {.bar = kPortBar,
         .type = kPCIBarIO,
         .size = 8,
         .ports = kPorts,
         .monitorHandler = "PVSCSIIoSpaceHandler",
         .monitorData = shared},
        {.bar = kRegisterBar, .type = kPCIBarMemory64, .size = PVSCSI_REG_END, .region = region}};
    adapter->pci.extended = PCIExtendedCap::SerialNumber;
    BuildConfigSpace(adapter);
    if (!PCIDevice_Register(&adapter->pci, PCIPlace::Express(), &shared->requester)) {
        return false;
    }
    adapter->pci.rom =
        OPROM_Create(static_cast<uint32_t>(ConfigDB_GetInt32(0x10000, "pvscsi.opromSize")),
                     "PVSCSIBIOS", "pvscsibios", OvhdUser_PVSCSIBIOS);
    // The lambda captures nothing and so converts to a plain function pointer; it finds the
    // adapter through the PCI device's owner.
    PCI_SetOptionROMInitHook(adapter->pci.function, [](void* context) {
        auto* const pci = static_cast<PCIDevice*>(context);
        return HBACommon_OPROMInit(*AdapterOf(pci), pci->rom.get(), pci->header);
    });
    return true;
}
