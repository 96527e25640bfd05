// An AHCI adapter's life: resets, the requests of its register half, and its power-on.
#include <algorithm>
#include <bit>
#include <cstring>

#include "devices/ahci/ahciInt.h"
#include "devices/cdrom/scsiCdrom.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDisk.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "vmcore/channel.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/time/vtDelay.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kFirstLockRank = 629;
constexpr int kDelayQueue = 0;  // the virtual CPU whose queue has the delayed FISes

AHCIAdapter* FindAdapter(uint32_t number) {
    return static_cast<AHCIAdapter*>(
        HBACommon_GetAdapter(HBACommon_AdapterIndex(StorageKind::SATA, number)));
}

// ---- Ports -------------------------------------------------------------------------------------

void NoteLinkChange(AHCIPort* port) {
    AHCIPortRegs* const regs = port->Regs();
    AHCIUpdateSStatus(port);
    regs->serr |= kAHCIDiagN | (port->present != 0 ? kAHCIDiagX : 0);
    regs->is |= kAHCIIntrPRCS | (port->present != 0 ? kAHCIIntrPCS : 0);
}

void AHCIDeliverDelayedFis(void* data, int) {
    auto* const port = static_cast<AHCIPort*>(data);
    const bool due = port->delayFisDelivery != 0;
    port->delayFisDelivery = 0;
    port->delayFisPostTime = 0;
    if (due && port->present != 0) {
        NoteLinkChange(port);
        AHCIPostSignature(port);
        AHCIUpdateIntr(port->Adapter(), 1u << port->number);
    }
}

void CancelDelayedFis(AHCIPort* port) {
    AHCIUnscheduleDelayedFis(port);
    port->delayFisDelivery = 0;
    port->delayFisPostTime = 0;
}

// Some guests miss a device that is back at once.
void ComReset(const AHCIAdapter& adapter, AHCIPort* port) {
    AHCIPortRegs* const regs = port->Regs();
    regs->sctl &= ~kAHCIDetMask;
    if (port->present == 0) {
        AHCIUpdateSStatus(port);
        return;
    }
    regs->tfd |= kATAStatusBSY;
    regs->ssts = kAHCIDetNoLinkYet;
    port->delayFisDelivery = 1;
    port->delayFisPostTime =
        VmTime_ReadVirtualTime() + ConfigDB_GetInt32(8000, "ahci.delayFisTime");
    AHCIScheduleDelayedFis(adapter, port);
}

void ShowDevice(AHCIAdapter* adapter, AHCIPort* port, const DiskHandle* disk) {
    ATAIdentity& identity = adapter->identities[port->number];
    identity = ATAIdentity_Build(ATAController::AHCI, disk);
    port->present = 1;
    port->isATAPI = Disk_IsCDROM(disk);
    port->sectorShift = static_cast<uint8_t>(std::countr_zero(disk->logicalSectorSize));
    port->geometry = ATAIdentity_GetGeometry(identity);
    port->Regs()->sig = port->isATAPI != 0 ? kAHCISigPacket : kAHCISigDisk;
    adapter->dirty = true;
}

void HotPlug(AHCIAdapter* adapter, AHCIPort* port, uint32_t kind) {
    if (kind == HBA_HOTPLUG_REMOVE) {
        HBACommon_RemoveTarget(adapter, port->number);
        CancelDelayedFis(port);
        port->present = 0;
        port->Regs()->sig = kAHCISigNone;
        adapter->identities[port->number] = {};
    } else if (const SCSIDevice* const device = SCSI_GetDevice(adapter->bus, port->number)) {
        ShowDevice(adapter, port, device->disk);
    }
    NoteLinkChange(port);
}

// ---- Resets ------------------------------------------------------------------------------------

void ResetInterrupts(AHCIShared* shared) {
    shared->Regs()->ghc &= ~kAHCIGhcIE;
    shared->Regs()->is = 0;
    AHCIUpdateIntr(shared, kAHCIAllPorts);
}

void AHCIResetHBARegs(AHCIShared* shared) {
    AHCIRegs* const regs = shared->Regs();
    const auto speed = static_cast<uint32_t>(GuestOS_ConfigGetInt32("ahci.iss")) & kAHCISpeedMask;
    regs->cap = kAHCICapFixed | speed << kAHCICapSpeedShift | (shared->numPorts - 1);
    regs->ghc = kAHCIGhcAE;
    regs->pi = (1u << shared->numPorts) - 1;
    regs->vs = kAHCIVersion;
    regs->cap2 = 0;
    ResetInterrupts(shared);
}

void ResetAll(AHCIAdapter* adapter, AHCIResetDepth depth) {
    // No port may issue commands while the flush has given the lock up.
    for (AHCIPort& port : adapter->Ports()) {
        port.Regs()->cmd &= ~(kAHCICmdST | kAHCICmdCR);
    }
    SCSI_FlushBus(adapter->bus, SCSIReset::Yes);
    for (AHCIPort& port : adapter->Ports()) {
        AHCIResetPort(&port, depth);
    }
    AHCIResetHBARegs(adapter->shared);
}

void AHCI_Reset(Device* device) {
    auto* const adapter = static_cast<AHCIAdapter*>(device);
    adapter->dirty = true;
    ResetAll(adapter, AHCIResetDepth::Full);
    AHCIPCIReset(adapter);
}

// ---- Requests ----------------------------------------------------------------------------------

void AHCIHandleFirstWrite(const AHCIAdapter& adapter, uint32_t port) {
    if (const SCSIDevice* const device = SCSI_GetDevice(adapter.bus, port)) {
        Disk_NotifyFirstWrite(device->disk, __func__);
    } else {
        Log("%s: First write on non-disk device\n", __func__);
    }
}

void AHCIHandleMonitorRequest(UserCallBlock* block) {
    auto* const request = block->As<AHCIRequest>();
    AHCIAdapter* const adapter = FindAdapter(request->adapter);
    if (adapter == nullptr) {
        return;  // removed since the guest began its access
    }
    VERIFY(request->port < adapter->shared->numPorts);
    const HBALockScope scope(adapter->lock);
    AHCIPort* const port = &adapter->shared->ports[request->port];
    adapter->dirty = true;
    switch (request->type) {
        case AHCI_REQUEST_HOT_PLUG:
            return HotPlug(adapter, port, request->hotPlugKind);
        case AHCI_REQUEST_DISK_QUESTION:
            return HBACommon_DiskErrorDialog(SCSI_GetDevice(adapter->bus, request->question.target),
                                             static_cast<HBADiskError>(request->question.error));
        case AHCI_REQUEST_EXECUTE:
            request->result = AHCIProcessCommand(adapter, port, request->slot, request->transfer);
            return;
        case AHCI_REQUEST_HBA_RESET:
            return ResetAll(adapter, AHCIResetDepth::KeepAddresses);
        case AHCI_REQUEST_FLUSH:
            return SCSI_FlushBus(adapter->bus, SCSIReset::Yes);
        case AHCI_REQUEST_FLUSH_PORT:
            return SCSI_FlushDevice(adapter->bus, port->number);
        case AHCI_REQUEST_FIRST_WRITE:
            return AHCIHandleFirstWrite(*adapter, port->number);
        case AHCI_REQUEST_COMRESET:
            return ComReset(*adapter, port);
        case AHCI_REQUEST_POWER_RESET:
            ResetAll(adapter, AHCIResetDepth::Full);
            return AHCIPCIApplyPowerWrite(adapter, request->configWrite);
    }
    NOT_REACHED();
}

// ---- Power-on and power-off --------------------------------------------------------------------

// Adapters with a number below `end`.
uint32_t CountAdapters(uint32_t end = kStorageAdaptersPerKind) {
    uint32_t count = 0;
    for (uint32_t number = 0; number < end; number++) {
        count += ConfigDB_GetBool(false, "sata%d.present", number) &&
                 Disk_GetSATAAdapterType(number) == DISK_ADAPTER_SATA;
    }
    return count;
}

const char* AHCI_SelectModule() {
    const uint32_t count = CountAdapters();
    if (count == 0) {
        return nullptr;
    }
    SharedArea_ReserveAligned("ahciRegs", count * sizeof(AHCIRegs), sizeof(AHCIRegs));
    SharedArea_Reserve("ahciShared", count * sizeof(AHCIShared));
    SharedArea_Reserve("numAhciAdapters", sizeof(uint32_t));
    return "ahci-ahci";
}

AHCIShared* InitSharedRecord(uint32_t number) {
    const uint32_t count = CountAdapters();
    const uint32_t place = CountAdapters(number);
    VERIFY(place < count);
    *kSharedNumAHCIAdapters.Get() = count;
    auto* const regs =
        static_cast<AHCIRegs*>(SharedArea_GetPerVM("ahciRegs", count * sizeof(AHCIRegs))) + place;
    AHCIShared* const shared = &AHCIGetSharedRecords()[place];
    shared->number = number;
    shared->adapterIndex = HBACommon_AdapterIndex(StorageKind::SATA, number);
    shared->numPorts = static_cast<uint32_t>(std::clamp<int>(
        Disk_GetMaxTargetsOnAdapter(static_cast<int>(shared->adapterIndex)), 1, kAHCIMaxPorts));
    shared->busMaster = 0;
    shared->disksAllowed = 1;
    shared->regsRef = SharedArea_GetRef(regs);
    for (uint32_t i = 0; i < kAHCIMaxPorts; i++) {
        shared->ports[i] = {.number = i,
                            .adapterRef = SharedArea_GetRef(shared),
                            .reserved24 = kPhysMemNoMPN,
                            .regsRef = SharedArea_GetRef(&regs->ports[i])};
        regs->ports[i].sig = kAHCISigNone;
    }
    return shared;
}

void PowerOff(Device* device) {
    auto* const adapter = static_cast<AHCIAdapter*>(device);
    HBACommon_UnregisterAdapter(adapter);
    for (AHCIPort& port : adapter->Ports()) {
        CancelDelayedFis(&port);
    }
    AHCIPCIExit(adapter);
    adapter->shared->numPorts = 0;  // for messages that are still on their way
    Device_DefaultPowerOff(adapter);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = AHCI_Reset,
    .hotRemoveEarly = HBACommon_ForEachDisk,
};

bool ConnectToMonitor(AHCIAdapter* adapter) {
    AHCIShared* const shared = adapter->shared;
    const std::string name = Str_AsprintfOrPanic("ahci%u", adapter->number);
    adapter->channel = Channel_Register(name, 0);
    if (adapter->channel < 0) {
        return false;
    }
    shared->channel = static_cast<uint16_t>(adapter->channel);
    const bool directRead = !ConfigDB_GetBool(false, "ahci.noDirectRead");
    adapter->region =
        PhysMem_CreateMMIORegion(1, directRead ? uint32_t{PHYSMEM_REGION_MONITOR_40} : 0,
                                 name.c_str(), SCB_GetHandle("AHCIMemSpaceHandler"),
                                 SharedArea_GetRef(shared), directRead ? shared->Regs() : nullptr);
    if (adapter->region >= kPhysMemRegions) {
        Log("AHCI: %s: Failed to allocate mem IO space in VMM\n", adapter->name.c_str());
        return false;
    }
    if (!AHCIPCIInit(adapter)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.AHCI.badPCI)Unable to allocate a PCI SATA adapter. Too many PCI devices "
            "are already configured.\n");
        return false;
    }
    return true;
}

bool AHCICreateController(const std::string& name, int instance, Device** device) {
    const auto number = static_cast<uint32_t>(instance);
    AHCIShared* const shared = InitSharedRecord(number);
    auto adapter = std::make_unique<AHCIAdapter>(name, number, shared);
    HBACommon_RegisterAdapter(adapter.get(), &shared->lock, kFirstLockRank + number);
    if (!ConnectToMonitor(adapter.get())) {
        HBACommon_UnregisterAdapter(adapter.get());
        Msg_AppendFormatted(
            "@&!*@*@(msg.AHCI.configFailed)Failed to configure virtual device '%s'.\n",
            name.c_str());
        return false;
    }
    AHCIResetHBARegs(shared);
    for (AHCIPort& port : adapter->Ports()) {
        AHCIResetPort(&port, AHCIResetDepth::Full);
    }
    *device = adapter.release();
    Device_Register(*device);
    Log("AHCI:Successfully created adapter '%s' as num %u\n", name.c_str(), number);
    return true;
}

bool AttachDevice(const std::string& name, int child, Device* parent, Device** device) {
    auto* const adapter = static_cast<AHCIAdapter*>(parent);
    const auto number = static_cast<uint32_t>(child);
    if (number >= adapter->shared->numPorts) {
        Log("AHCI:Ignoring %s, adapter supports only %u ports.\n", name.c_str(),
            adapter->shared->numPorts);
        return true;
    }
    DiskHandle* const disk = Disk_HandleLookupFromName(name);
    if (disk == nullptr) {
        Log("AHCI:Failed to lookup the device: %s\n", name.c_str());
        return ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk");
    }
    std::unique_ptr<SCSIDevice> target;
    if (Disk_IsCDROM(disk)) {
        Log("AHCI:Creating ATAPI CDROM on SATA adapter.\n");
        target = ATAPICdrom_Create(name, adapter->bus, number);
    } else if (adapter->shared->disksAllowed != 0) {
        Log("AHCI:Creating Hard Disk on SATA adapter.\n");
        target = SCSIDisk_CreateDisk(name, adapter->bus, number);
    }
    if (target == nullptr) {
        Log("AHCI:Failed to create the SCSI device: %s.\n", name.c_str());
        return false;
    }
    SCSI_SetDevice(adapter->bus, number, std::move(target));
    ShowDevice(adapter, &adapter->shared->ports[number], disk);
    AHCIResetPort(&adapter->shared->ports[number], AHCIResetDepth::Full);
    Log("AHCI:Successfully created device: %s\n", name.c_str());
    *device = disk;
    return true;
}

}  // namespace

AHCIAdapter::AHCIAdapter(const std::string& deviceName, uint32_t adapterNumber, AHCIShared* record)
    : HBAAdapter(deviceName, &kDeviceOps, StorageKind::SATA, adapterNumber), shared(record) {
    checkpointOps = &AHCI_CheckpointOps;
}

void AHCIResetPort(AHCIPort* port, AHCIResetDepth depth) {
    AHCIPortRegs* const regs = port->Regs();
    CancelDelayedFis(port);
    AHCIClearNcqState(port);
    port->state = 0;
    port->cmdsToIssue = 0;
    port->initRfisPending = 0;
    port->powerMode = ATA_POWER_ACTIVE;
    if (depth == AHCIResetDepth::Full) {
        regs->clb = regs->clbu = regs->fb = regs->fbu = 0;
    }
    regs->cmd = kAHCICmdSUD | kAHCICmdPOD |
                (GuestOS_ConfigGetBool("ahci.port.hotplug.enabled") ? kAHCICmdHPCP : 0);
    regs->tfd = port->present != 0 ? kATAStatusDRDY | kATAStatusDSC : kAHCITfdNoDevice;
    regs->is = regs->ie = regs->serr = regs->sctl = regs->sact = regs->ci = regs->sntf = 0;
    AHCIUpdateSStatus(port);
}

void AHCIScheduleDelayedFis(const AHCIAdapter& adapter, AHCIPort* port) {
    AHCIUnscheduleDelayedFis(port);
    const int64_t delayUs =
        std::clamp<int64_t>(port->delayFisPostTime - VmTime_ReadVirtualTime(), 0, UINT32_MAX);
    VTDelay_Add(AHCIDeliverDelayedFis, port, static_cast<uint32_t>(delayUs), kDelayQueue,
                adapter.lock, VTDelayNotify::No);
}

void AHCIUnscheduleDelayedFis(AHCIPort* port) {
    if (port->delayFisDelivery != 0) {
        VTDelay_Remove(AHCIDeliverDelayedFis, port, kDelayQueue);
    }
}

void AHCIResumeIssuing(const AHCIAdapter& adapter) {
    if (std::ranges::any_of(adapter.Ports(),
                            [](const AHCIPort& port) { return port.cmdsToIssue != 0; })) {
        MonitorAction_PostMsg(adapter.channel, AHCI_MESSAGE_ISSUE, nullptr, 0, false);
    }
}

USER_CALL(USERCALL_AHCI, UserCallVMLock::Held, AHCIHandleMonitorRequest);
MONITOR_MODULE_CHOOSER(AHCI, AHCI_SelectModule);
ADAPTER_TYPE_FUNCTIONS(sata, ahci, AHCICreateController, AttachDevice);
