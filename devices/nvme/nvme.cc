// The life of NVMe controllers and their namespaces, their resets, and what their register halves
// ask for.
#include <algorithm>
#include <bit>

#include "devices/nvme/nvmeInt.h"
#include "devices/scsi/adapterClasses.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDisk.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "vmcore/channel.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kFirstLockRank = 634;

NVMEController* FindController(uint32_t number) {
    return number >= kStorageAdaptersPerKind
               ? nullptr
               : static_cast<NVMEController*>(
                     HBACommon_GetAdapter(HBACommon_AdapterIndex(StorageKind::NVMe, number)));
}

// ---- Namespaces --------------------------------------------------------------------------------

std::optional<uint32_t> FindNamespace(const NVMEShared& shared, uint32_t unit) {
    for (uint32_t index = 0; index < kNVMEMaxNamespaces; index++) {
        if (shared.namespaces[index].present != 0 && shared.namespaces[index].target == unit) {
            return index;
        }
    }
    return {};
}

void HotAdd(NVMEController* controller, uint32_t unit) {
    // Of several disks that come at once, the last may find no id left.
    if (controller->HasRoomFor(unit) &&
        NVMEShowNamespace(controller, controller->numNamespaces, unit)) {
        controller->numNamespaces++;
        Log("NVME-CORE:Successfully hot-added the device: %s\n",
            Disk_FormatName(StorageKind::NVMe, controller->number, unit).c_str());
    }
}

void HotRemove(NVMEController* controller, uint32_t unit) {
    if (const auto index = FindNamespace(*controller->shared, unit)) {
        controller->shared->namespaces[*index].present = 0;
        Log("NVME-CORE:Successfully hot-removed the device : nvme%u:%u\n", controller->number,
            unit);
    } else {
        Log("NVME-CORE:Failed to find NSID for device at nvme%u:%u\n", controller->number, unit);
    }
    HBACommon_RemoveTarget(controller, unit);
}

// ---- Resets ------------------------------------------------------------------------------------

enum class ResetDepth { KeepAdminQueues, Full };

void ResetQueues(NVMEShared* shared, ResetDepth depth) {
    constexpr uint64_t kNoQueue = 1;
    shared->registers = {};
    for (NVMEQueueRecord* const queues : {shared->sQueues, shared->cQueues}) {
        const NVMEQueueRecord admin = queues[kNVMEAdminQueue];
        std::fill_n(queues, kNVMEQueues,
                    NVMEQueueRecord{.base = kNoQueue, .flags = NVMEQueueRecord::kPhase});
        if (depth == ResetDepth::KeepAdminQueues) {
            queues[kNVMEAdminQueue].base = admin.base;
            queues[kNVMEAdminQueue].size = admin.size;
        }
    }
    shared->numIOSQAllowed = shared->numIOCQAllowed = kNVMEQueues - 1;
    shared->heldRequests = {};
    shared->queuedEvents = {};
    shared->eventMask = 0;
}

void Reset(NVMEController* controller, ResetDepth depth) {
    // No queue may be served while the flush has given the lock up.
    controller->shared->registers.configuration = 0;
    SCSI_FlushBus(controller->bus, SCSIReset::Yes);
    GUEST_LOG("NVME-CORE: Doing a %s reset of controller regs and queues.\n",
              depth == ResetDepth::Full ? "full" : "partial");
    ResetQueues(controller->shared, depth);
    controller->features.writeCacheOff = 0;
    NVMEUpdateInterrupt(controller->shared);
}

// ---- Requests ----------------------------------------------------------------------------------

void NVMEHandleMonitorRequest(UserCallBlock* block) {
    auto* const request = block->As<NVMERequest>();
    NVMEController* const controller = FindController(request->controller);
    if (controller == nullptr) {
        return;  // removed since the guest began its access
    }
    VERIFY(request->sqId < kNVMEQueues);
    const HBALockScope scope(controller->lock);
    switch (request->action) {
        case NVME_ACTION_EXECUTE:
            request->result = NVMEExecute(controller, request->sqId, request->slot);
            return;
        case NVME_ACTION_RESET:
            return Reset(controller, ResetDepth::KeepAdminQueues);
        case NVME_ACTION_FLUSH:
            return NVMEShutDown(controller);
        case NVME_ACTION_FLUSH_UNIT:
            return SCSI_FlushDevice(controller->bus, request->unit);
        case NVME_ACTION_FIRST_WRITE:
            return HBACommon_HandleFirstWrite(controller, request->unit);
        case NVME_ACTION_POWER_RESET:
            Reset(controller, ResetDepth::Full);
            return NVMEPCIApplyPowerWrite(controller, request->configWrite);
        case NVME_ACTION_MSIX:
            return NVMEPCIAccessMSIX(controller, request);
        case NVME_ACTION_HOT_PLUG:
            return request->hotPlugKind == HBA_HOTPLUG_ADD ? HotAdd(controller, request->unit)
                                                           : HotRemove(controller, request->unit);
    }
    NOT_REACHED();
}

// ---- Power-on and power-off --------------------------------------------------------------------

// Controllers with a number below `end`.
uint32_t CountControllers(uint32_t end = kStorageAdaptersPerKind) {
    uint32_t count = 0;
    for (uint32_t number = 0; number < end; number++) {
        count += ConfigDB_GetBool(false, "nvme%d.present", number);
    }
    return count;
}

const char* NVME_SelectModule() {
    const uint32_t count = CountControllers();
    if (count == 0) {
        return nullptr;
    }
    Log("nvmeShared size: %lu, numAdapters: %u\n", sizeof(NVMEShared), count);
    SharedArea_Reserve("nvmeShared", count * sizeof(NVMEShared));
    SharedArea_Reserve("numNvmeAdapters", sizeof(uint32_t));
    return "nvme-nvme";
}

NVMEShared* InitSharedRecord(uint32_t number) {
    const uint32_t count = CountControllers(), rank = CountControllers(number);
    VERIFY(rank < count);
    *kSharedNumNVMEAdapters.Get() = count;
    NVMEShared* const shared = &NVMEGetSharedRecords()[rank];
    shared->ready = 1;
    shared->busMaster = 0;
    shared->number = number;
    shared->rank = rank;
    shared->adapterIndex = HBACommon_AdapterIndex(StorageKind::NVMe, number);
    shared->supportedNamespaces = static_cast<uint32_t>(
        std::clamp<int>(Disk_GetMaxTargetsOnAdapter(static_cast<int>(shared->adapterIndex)), 1,
                        kNVMEMaxNamespaces));
    std::ranges::fill(shared->namespaces,
                      NVMENamespace{.controllerRef = SharedArea_GetRef(shared)});
    ResetQueues(shared, ResetDepth::Full);
    return shared;
}

void PowerOff(Device* device) {
    auto* const controller = static_cast<NVMEController*>(device);
    HBACommon_UnregisterAdapter(controller);
    PCIDevice_Unregister(&controller->pci);
    controller->shared->ready = 0;
    Device_DefaultPowerOff(controller);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = NVME_Reset,
    .hotRemoveEarly = HBACommon_ForEachDisk,
};

bool ConnectToMonitor(NVMEController* controller) {
    controller->channel = Channel_Register(controller->name, 0);
    if (controller->channel < 0) {
        return false;
    }
    controller->shared->channel = static_cast<uint16_t>(controller->channel);
    if (!NVMEPCIInit(controller)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.NVME.badPCI)Unable to allocate a PCI NVME nvme%u adapter. Too many PCI "
            "devices are already configured.\n",
            controller->number);
        return false;
    }
    return true;
}

bool NVMECreateController(const std::string& name, int instance, Device** device) {
    const auto number = static_cast<uint32_t>(instance);
    NVMEShared* const shared = InitSharedRecord(number);
    auto controller = std::make_unique<NVMEController>(name, number, shared);
    HBACommon_RegisterAdapter(controller.get(), &shared->lock, kFirstLockRank + number);
    HBAHosted_Init(controller.get());
    if (!ConnectToMonitor(controller.get())) {
        HBACommon_UnregisterAdapter(controller.get());
        shared->ready = 0;
        Msg_AppendFormatted(
            "@&!*@*@(msg.NVME.configFailed)Failed to configure virtual device '%s'.\n",
            name.c_str());
        return false;
    }
    *device = controller.release();
    Device_Register(*device);
    Log("NVME-CORE:Successfully created adapter '%s' as num %u\n", name.c_str(), number);
    return true;
}

bool CreateNamespace(const std::string& name, int child, Device* parent, Device** device) {
    auto* const controller = static_cast<NVMEController*>(parent);
    const auto unit = static_cast<uint32_t>(child);
    if (unit >= controller->shared->supportedNamespaces) {
        Log("NVME-CORE:Ignoring %s, adapter supports only %u namespaces.\n", name.c_str(),
            controller->shared->supportedNamespaces);
        return true;
    }
    DiskHandle* const disk = Disk_HandleLookupFromName(name);
    if (!Disk_IsHardDisk(disk)) {
        Log("NVME-CORE:Failed to lookup the device: %s\n", name.c_str());
        return ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk");
    }
    Log("NVME-CORE:Creating Hard Disk (devIdx:%d) on NVME adapter.\n", child);
    std::unique_ptr<SCSIDevice> target = SCSIDisk_CreateDisk(name, controller->bus, unit);
    if (target == nullptr) {
        Log("NVME-CORE:Failed to create the SCSI device: %s.\n", name.c_str());
        return false;
    }
    SCSI_SetDevice(controller->bus, unit, std::move(target));
    NVMEShowNamespace(controller, controller->numNamespaces++, unit);
    Log("NVME-CORE:Successfully created device: %s\n", name.c_str());
    *device = disk;
    return true;
}

}  // namespace

NVMEController::NVMEController(const std::string& deviceName, uint32_t controllerNumber,
                               NVMEShared* record)
    : HBAAdapter(deviceName, &kDeviceOps, StorageKind::NVMe, controllerNumber), shared(record) {
    checkpointOps = &NVME_CheckpointOps;
}

bool NVMEController::HasRoomFor(uint32_t unit) const {
    if (numNamespaces < kNVMEMaxNamespaces) {
        return true;
    }
    Log("NVME-CORE:Cannot hot-add %s as all the NSIDs have been allocated. If the number of disks "
        "is below max on this controller, then a VM power-cycle would help.\n",
        Disk_FormatName(StorageKind::NVMe, number, unit).c_str());
    return false;
}

void NVME_Reset(Device* device) {
    auto* const controller = static_cast<NVMEController*>(device);
    Reset(controller, ResetDepth::Full);
    NVMEPCIReset(controller);
}

bool NVMEShowNamespace(NVMEController* controller, uint32_t index, uint32_t unit) {
    const SCSIDevice* const device = SCSI_GetDevice(controller->bus, unit);
    if (device == nullptr || !Disk_IsHardDisk(device->disk)) {
        return false;
    }
    const DiskCapacity capacity = Disk_GetCapacity(device->disk);
    NVMENamespace& space = controller->shared->namespaces[index];
    space.present = 1;
    space.sectorShift = static_cast<uint8_t>(std::countr_zero(capacity.logicalSectorSize));
    space.target = unit;
    space.capacity = capacity.sectors;
    return true;
}

void NVMEShowNewDisks(NVMEController* controller) {
    for (uint32_t unit = 0; unit < kNVMEMaxNamespaces; unit++) {
        if (SCSI_GetDevice(controller->bus, unit) != nullptr &&
            !FindNamespace(*controller->shared, unit)) {
            HotAdd(controller, unit);
        }
    }
}

std::optional<uint32_t> NVMe_GetNamespaceId(uint32_t number, uint32_t unit) {
    const NVMEController* const controller = FindController(number);
    if (controller == nullptr || unit >= kNVMEMaxNamespaces) {
        Log("NVME-CORE:Nvme device nvme%u:%u is either invalid or absent.\n", number, unit);
        return {};
    }
    const HBALockScope scope(controller->lock);
    const std::optional<uint32_t> index = FindNamespace(*controller->shared, unit);
    if (!index) {
        Log("NVME-CORE:Nvme device nvme%u:%u doesn't exist.\n", number, unit);
        return {};
    }
    return *index + 1;
}

USER_CALL(USERCALL_NVME, UserCallVMLock::Held, NVMEHandleMonitorRequest);
MONITOR_MODULE_CHOOSER(NVME, NVME_SelectModule);
ADAPTER_CLASS_FUNCTIONS(nvme, AdapterClasses_CreateNVMe, NVMECreateController, CreateNamespace);
