// The life of LSI Logic adapters, and what their register halves ask for.
#include <algorithm>
#include <memory>

#include "devices/lsilogic/lsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/channel.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kFirstLockRank = 625;
constexpr uint32_t kParallelFrameSize = 96, kSASFrameSize = 128;
constexpr uint32_t kInitialisedByROM = 2 << kLSIWhoInitShift;
constexpr int32_t kDefaultPhys = 16;
// Linux takes half a second to remove a SAS disk, and overlooks one that comes meanwhile.
constexpr int32_t kEventSpacingUs = 500'000;

void NoteTarget(LSIAdapter* adapter, uint32_t target) {
    uint64_t& word = adapter->shared->targets[target / 64];
    const uint64_t bit = uint64_t{1} << target % 64;
    word = adapter->HasTarget(target) ? word | bit : word & ~bit;
}

void LSILogicUserChannelHandler(UserCallBlock* block) {
    const LSIRequest request = *block->As<LSIRequest>();
    auto* const adapter = static_cast<LSIAdapter*>(HBACommon_GetAdapter(request.adapterIndex));
    if (adapter == nullptr) {
        return;  // removed since the guest began its access
    }
    const HBALockScope scope(adapter->lock);
    switch (request.type) {
        case LSI_REQUEST_DOORBELL_WRITE:
            return LSILogicWriteDoorbell(adapter, request.value);
        case LSI_REQUEST_DOORBELL_READ:
            return LSILogicReadDoorbell(adapter);
        case LSI_REQUEST_MESSAGE:
            return LSILogicProcessRequest(adapter, request.frame);
        case LSI_REQUEST_SEND_PENDING:
            return LSILogicSendPendingReplies(adapter);
        case LSI_REQUEST_TARGET_CHANGE:
            LSILogicDeviceChange(adapter, request.change.target,
                                 request.change.kind == HBA_HOTPLUG_REMOVE);
            return NoteTarget(adapter, request.change.target);
        case LSI_REQUEST_RESET:
            return LSILogicResetIOC(adapter);
    }
    Log("LSI: UserChannelHandler: Unhandled reqType [%d]\n", request.type);
}

void Reset(Device* device) {
    auto* const adapter = static_cast<LSIAdapter*>(device);
    adapter->shared->dirty = 1;
    adapter->shared->interruptMask = kLSIInterrupts;
    LSILogicResetIOC(adapter);
    LSILogicPCIReset(adapter);
}

void PowerOff(Device* device) {
    auto* const adapter = static_cast<LSIAdapter*>(device);
    HBACommon_UnregisterAdapter(adapter);
    LSILogicUnscheduleEvents(adapter);
    LSILogicUnscheduleDoorbellInterrupt(adapter);
    LSILogicPCIExit(adapter);
    adapter->shared->inUse = 0;
    Device_DefaultPowerOff(adapter);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
    .hotRemoveEarly = HBACommon_ForEachDisk,
};

// The fewest expanders through which the phys reach all targets.
bool PlanExpanders(const std::string& name, uint32_t numTargets, LSITopology* sas) {
    const int32_t expanderPhys = ConfigDB_GetInt32(36, "%s.expanderPhys", name.c_str());
    int32_t phys = ConfigDB_GetInt32(0, "%s.adapterPhys", name.c_str());
    phys = phys != 0 ? phys : GuestOS_ConfigGetInt32("lsilogic.adapterPhys");
    phys = phys != 0 ? phys : kDefaultPhys;
    if (expanderPhys < 3 || expanderPhys > UINT8_MAX || phys < 1 || phys > UINT8_MAX) {
        return false;
    }
    sas->adapterPhys = static_cast<uint32_t>(phys);
    for (int32_t count = 1; count <= phys && numTargets > sas->adapterPhys; count++) {
        if (count * (expanderPhys - phys / count) >= static_cast<int32_t>(numTargets)) {
            sas->numExpanders = static_cast<uint32_t>(count);
            sas->expanderPhys = static_cast<uint32_t>(expanderPhys);
            sas->portWidth = static_cast<uint32_t>(phys / count);
            return true;
        }
    }
    return numTargets <= sas->adapterPhys;
}

bool PlanTopology(const std::string& name, LSIAdapter* adapter) {
    const std::optional<uint64_t> wwid = HBACommon_GetSASWWID(adapter->index);
    if (!wwid) {
        Warning("LSI: Unable to obtain sas WWID for %s\n", name.c_str());
        return false;
    }
    const auto numTargets = static_cast<uint32_t>(adapter->bus->targets.size());
    const auto portId = static_cast<uint32_t>(ConfigDB_GetInt32(0, "%s.portID", name.c_str()));
    adapter->sas = {.wwid = *wwid,
                    .adapterPhys = kDefaultPhys,
                    .portSCSIID = portId != 0 ? portId : numTargets};
    return HWVersionQEV_ConfigGetBool("lsilogic.expanderAvail")
               ? PlanExpanders(name, numTargets, &adapter->sas)
               : numTargets <= kDefaultPhys;
}

bool Connect(const std::string& name, LSIAdapter* adapter) {
    adapter->channel = Channel_Register(Str_AsprintfOrPanic("LSILogic%d", adapter->index),
                                        sizeof(HBAHotPlugMessage));
    adapter->shared->channel = static_cast<int16_t>(adapter->channel);
    if (adapter->channel < 0 || (adapter->IsSAS() && !PlanTopology(name, adapter))) {
        return false;
    }
    if (!LSILogicPCIInit(adapter)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.lsilogic.badPCI)Unable to allocate a PCI SCSI adapter.\nToo many PCI "
            "devices are already configured.\n");
        return false;
    }
    return true;
}

template <bool isSAS>
bool LSILogicCreateAdapter(const std::string& name, int instance, Device** device) {
    const auto number = static_cast<uint32_t>(instance);
    LSILogicShared* const shared = &kSharedLSILogic.Get()->at(number);
    shared->adapterIndex = number;
    shared->abortTaskContext = shared->abortTaskMsgContext = kLSINoContext;
    shared->whoInit = kInitialisedByROM;
    shared->state = kLSIStateOperational;
    shared->fwVersion = static_cast<uint32_t>(ConfigDB_GetInt32(0x01032920, "lsilogic.fwVersion"));
    shared->requestFrameSize = isSAS ? kSASFrameSize : kParallelFrameSize;
    shared->replyFrameSize = kParallelFrameSize;
    shared->isSAS = isSAS;
    shared->interruptMask = kLSIInterrupts;
    shared->dirty = 1;

    auto adapter = std::make_unique<LSIAdapter>(number, shared);
    adapter->eventSpacingUs =
        std::max(ConfigDB_GetInt32(kEventSpacingUs, "lsilogic.eventSpacing"), 0);
    HBACommon_RegisterAdapter(adapter.get(), &shared->lock, kFirstLockRank + number);
    if (!Connect(name, adapter.get())) {
        HBACommon_UnregisterAdapter(adapter.get());
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.qevlsilogic.poweronFailed)Failed to configure '%s'.\n",
                          name.c_str());
        return false;
    }
    HBAHosted_Init(adapter.get());
    LSILogicSetDoorbell(adapter.get(), 0, false);
    shared->inUse = 1;
    *device = adapter.release();
    Device_Register(*device);
    return true;
}

bool LSILogicAttachTarget(const std::string&, int child, Device* parent, Device** device) {
    auto* const adapter = static_cast<LSIAdapter*>(parent);
    const SCSIDevice* const target = HBACommon_CreateTarget(adapter, static_cast<uint32_t>(child));
    if (target == nullptr) {
        return ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk");
    }
    NoteTarget(adapter, target->target);
    *device = target->disk;
    return true;
}

}  // namespace

LSIAdapter::LSIAdapter(uint32_t adapterNumber, LSILogicShared* record)
    : HBAAdapter(Str_AsprintfOrPanic("SCSI%d", adapterNumber), &kDeviceOps, StorageKind::SCSI,
                 adapterNumber),
      shared(record) {
    checkpointOps = &LSILogic_CheckpointOps;
}

USER_CALL(USERCALL_LSILOGIC, UserCallVMLock::Held, LSILogicUserChannelHandler);
ADAPTER_TYPE_FUNCTIONS(scsi, lsilogic, LSILogicCreateAdapter<false>, LSILogicAttachTarget);
ADAPTER_TYPE_FUNCTIONS(scsi, qevlsilogic, LSILogicCreateAdapter<false>, LSILogicAttachTarget);
ADAPTER_TYPE_FUNCTIONS(scsi, lsisas1068, LSILogicCreateAdapter<true>, LSILogicAttachTarget);
