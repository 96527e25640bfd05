// Targets that come and go while the guest runs.
#include <utility>
#include <vector>

#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msgList.h"
#include "qev/calls/disk.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/operations/operations.h"
#include "vmcore/monitorAction.h"
#include "zorad/modules/Disk.h"

namespace {

// A target that has left its bus, usually on a virtual CPU's thread. The list of devices and the
// clients of hot plug belong to the main thread.
struct Removal {
    // A copy, because the name is needed after the device has left its bus.
    std::string name;
    HotPlugDoneFn done;
    void* data;
};
std::vector<Removal> removals;  // guarded by the VM lock

void Finish(const Removal& removal) {
    // There may be no entry of that name in the list, and the rest is done all the same.
    if (Device* const disk = Device_Lookup(removal.name)) {
        Device_Remove(disk);
    }
    // The settings go before the file is written, so that the target isn't in it any more.
    HardwareSettings_Remove(removal.name);
    ConfigDB_WriteConfig();
    Disk_Publish();
    Devices_HotPlugNoteChange(removal.name, false);
    if (removal.done != nullptr) {
        // The client hears last, when the list, the configuration and the published disks already
        // show the removal.
        removal.done(removal.data, HOTPLUG_DONE, {});
    }
}

// Others may be working on the disks.
void FinishFromPoll(void*) {
    Operations_Request({.operation = Operation::Remove,
                        .begin = [](OperationTicket) { HBACommon_FinishRemovals(); }});
}

// Registering and removing the callback must name the same classes, so both use this constant.
constexpr PollClassMask kClasses = PollMaskMain | PollMaskPaused;

HBAAdapter* FindAdapter(StorageKind kind, uint32_t number) {
    // The number is tested before an index is made from it. Null stands for a bad number as well
    // as a missing adapter, so callers test the number again to tell them apart.
    return number < kStorageAdaptersPerKind
               ? HBACommon_GetAdapter(HBACommon_AdapterIndex(kind, number))
               : nullptr;
}

}  // namespace

bool HBACommon_NotifyHotPlug(const HBAAdapter* adapter, uint32_t target, HBAHotPlugKind kind) {
    // Without a channel there is nobody to tell, and HBACommon_HotRemoveTarget then removes the
    // target itself. True only means that the message was posted.
    if (adapter->channel < 0) {
        return false;
    }
    const HBAHotPlugMessage message = {.target = target, .kind = kind};
    MonitorAction_PostMsg(adapter->channel, kHBAHotPlugMessage, &message, sizeof message, false);
    return true;
}

bool HBACommon_HotAddTarget(StorageKind kind, uint32_t number, uint32_t target) {
    HBAAdapter* const adapter = FindAdapter(kind, number);
    // The order of these tests matters: a bad number gives a null adapter too, and the later
    // branches use the adapter.
    if (number >= kStorageAdaptersPerKind) {
        Log("HotAdd: Bad adapter id: %d\n", Disk_GetFirstAdapterIndex(kind) + number);
    } else if (adapter == nullptr) {
        Log("HotAdd: No adapter present at %d\n", HBACommon_AdapterIndex(kind, number));
    } else if (target >= adapter->bus->targets.size()) {
        Log("HotAdd: Bad target: %d\n", target);
    } else if (const SCSIDevice* const device = adapter->HasRoomFor(target)
                                                    ? HBACommon_CreateTarget(adapter, target)
                                                    : nullptr) {
        if (Device* const disk = Device_Lookup(device->name)) {
            Device_PostHotAdd(disk);
        }
        HBACommon_NotifyHotPlug(adapter, target, HBA_HOTPLUG_ADD);
        return true;
    } else {
        Log("HotAdd: Failed to add device '%s%d:%d'.\n", Disk_GetKindPrefix(kind), number, target);
    }
    return false;
}

bool HBACommon_HotRemoveTarget(MsgList* messages, StorageKind kind, uint32_t number,
                               uint32_t target, HotPlugDoneFn done, void* data) {
    HBAAdapter* const adapter = FindAdapter(kind, number);
    // The lock is held from the lookup to the end, so two requests can't both find beingRemoved
    // unset.
    const HBALockScope scope(adapter == nullptr ? nullptr : adapter->lock);
    SCSIDevice* const device = adapter == nullptr ? nullptr : SCSI_GetDevice(adapter->bus, target);
    if (number >= kStorageAdaptersPerKind) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.hbacommon.hotremove.badadapter)Invalid storage adapter "
                       "requested.");
    } else if (adapter == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.hbacommon.hotremove.noadapter)Storage adapter is not present.");
    } else if (target >= adapter->bus->targets.size()) {
        MsgList_Append(
            messages, "@&!*@*@(msg.hbacommon.hotremove.badtarget)Invalid target number requested.");
    } else if (device == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.hbacommon.hotremove.notarget)Storage device does not exist.");
    } else if (device->beingRemoved) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.hbacommon.hotremove.inprogress)Hot removal is already in "
                       "progress.");
    } else {
        // These are set before anything is started, because HBACommon_RemoveTarget copies the
        // function and its data from the device.
        device->beingRemoved = true;
        device->removedFn = done;
        device->removedData = data;
        // With a channel the guest is told and the target stays for now; without one it leaves the
        // bus at once. The caller gets true for both, and the done function tells when the removal
        // is complete.
        if (HBACommon_NotifyHotPlug(adapter, target, HBA_HOTPLUG_REMOVE) ||
            HBACommon_RemoveTarget(adapter, target)) {
            return true;
        }
        // Both ways failed and the device is still on its bus, so the mark is taken back to let a
        // later request try again.
        device->beingRemoved = false;
        device->removedFn = nullptr;
        MsgList_Append(messages, "@&!*@*@(msg.hbacommon.hotremove.failed)Hot removal failed.");
    }
    return false;
}

bool HBACommon_RemoveTarget(HBAAdapter* adapter, uint32_t target) {
    // The lock is recursive, as HBACommon_HotRemoveTarget calls this while it holds it.
    const HBALockScope scope(adapter->lock);
    SCSIDevice* const device = SCSI_GetDevice(adapter->bus, target);
    if (device == nullptr || !ConfigDB_GetBool(false, "%s.present", device->name.c_str())) {
        return false;
    }
    // What Finish will need is copied while the device is still on the bus.
    Removal removal = {device->name, device->removedFn, device->removedData};
    SCSI_RemoveDevice(adapter->bus, target);
    // Only the first removal in an empty list registers the callback. Three removals before it
    // runs share one call, so this test has to stay ahead of the push_back.
    if (removals.empty()) {
        VERIFY(Poll_Callback(kClasses, PollFlagRemoveAtPowerOff, FinishFromPoll, nullptr, PollRTime,
                             0, nullptr) == PollSuccess);
    }
    removals.push_back(std::move(removal));
    return true;
}

// The target just leaves its bus: no Removal is queued, so the configuration stays as it is and no
// client is told.
void HBACommon_DetachDisk(const DiskHandle* disk) {
    if (const SCSIDevice* const device = disk->vscsiDevice) {
        HBAAdapter* const adapter = device->Adapter();
        const HBALockScope scope(adapter->lock);
        SCSI_RemoveDevice(adapter->bus, device->target);
    }
}

void HBACommon_FinishRemovals() {
    // The list is finished below whoever called, so a callback that is still waiting has nothing
    // left to do.
    Poll_CallbackRemove(kClasses, PollFlagRemoveAtPowerOff, FinishFromPoll, nullptr, PollRTime);
    // The list is emptied before the first Finish. A removal that a done function starts goes into
    // a new list and registers its own callback, and the loop isn't disturbed.
    for (const Removal& removal : std::exchange(removals, {})) {
        Finish(removal);
    }
}
