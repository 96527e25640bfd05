// Disks in checkpoints. A checkpoint has no sectors: it is good only with the disk as it was, which
// the content id tells.
#include <utility>

#include "devices/cdrom/cdromDevice.h"
#include "devices/disk/diskInt.h"
#include "devices/disk/qevAioMgr.h"
#include "lib/disklib/storage/filters.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/statusMessages.h"
#include "qev/main/vm.h"
#include "vmcore/time/vmTime.h"
#include "zorad/modules/Disk.h"

namespace {

// CheckContentID gives this when the disk's id differs from the stored one, and CHECKPOINT_FAILED
// when the id can't be read at all. Continue passes the difference on to its caller; MoveHardDisk
// turns both into CHECKPOINT_FAILED.
constexpr int32_t kDiskHasChanged = -1;  // a result after which no retry can help

// The pointer must have been handed over as a Device*. Going through Device lets the compiler
// adjust the address if the base isn't at the start of DiskHandle.
DiskHandle* DiskOf(void* data) { return static_cast<DiskHandle*>(static_cast<Device*>(data)); }

// ---- Items -------------------------------------------------------------------------------------

bool MovePacing(CheckpointState* state, DiskHandle* disk) {
    // The same calls write when saving and read otherwise, so both directions must take the same
    // branches. That is why each count or flag is moved before the items that depend on it.
    DiskPacing& pacing = disk->pacing;
    // The branches below may skip items, so a restore first gives the fields values that mean an
    // idle disk: nothing running, nothing queued, a finish time of now.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING) {
        pacing.numActiveAsyncOps = 0;
        pacing.delayQueued = false;
        pacing.minFinishTime = VmTime_ReadVirtualTime();
        pacing.mustDelay = DiskGetMustDelay();
    }
    Checkpoint_Int32(state, "numActiveAsyncOps", &pacing.numActiveAsyncOps);
    if (pacing.numActiveAsyncOps != 0) {
        Checkpoint_Int64(state, "startVTime", &pacing.startVTime);
        Checkpoint_Uint32(state, "vcpuid", &pacing.vcpuid);
    }
    Checkpoint_Bool(state, "delayQueued", &pacing.delayQueued);
    // An operation needs its finish time both while it runs and while its delayed completion
    // waits, so either state brings these two items in.
    if (pacing.delayQueued || pacing.numActiveAsyncOps != 0) {
        Checkpoint_Int64(state, "minFinishTime", &pacing.minFinishTime);
        Checkpoint_Bool(state, "mustDelay", &pacing.mustDelay);
    }
    // The continuation is kept as an index into pacing.continuations, since an address would mean
    // nothing in another process. The order of that list is therefore part of the checkpoint's
    // format.
    if (pacing.delayQueued) {
        Checkpoint_Uint32(state, "continuationIndex", &pacing.continuationIndex);
        Checkpoint_Int32(state, "savedResult", &pacing.savedResult);
    }
    if (pacing.delayQueued && Disk_IsCDROM(disk)) {
        Checkpoint_Uint8(state, "action.sense_key", &pacing.action.sense.key);
        Checkpoint_Uint8(state, "action.asc", &pacing.action.sense.asc);
        Checkpoint_Uint8(state, "action.ascq", &pacing.action.sense.ascq);
        Checkpoint_Uint16(state, "action.num_bytes", &pacing.action.numBytes);
        Checkpoint_Uint8(state, "action.ifID", &pacing.action.channel);
    }
    // With 4 virtual CPUs, vcpuid may be 0 to 3. It is tested even when it wasn't read, while the
    // index counts only if a delay is queued.
    if (pacing.numActiveAsyncOps < 0 ||
        pacing.vcpuid >= static_cast<uint32_t>(theCurrentVM->numVCPUs) ||
        (pacing.delayQueued && pacing.continuationIndex >= pacing.continuations.size())) {
        Log("DISK: Corrupt checkpoint: the pending operation of '%s' is impossible.\n",
            disk->name.c_str());
        // With delayQueued false, the bad index no longer counts, so the handle is left idle
        // rather than half restored.
        pacing.numActiveAsyncOps = 0;
        pacing.vcpuid = 0;
        pacing.delayQueued = false;
        return false;
    }
    // This has to wait until the items are read: a file that counts 2 operations also holds
    // startVTime, vcpuid, minFinishTime and mustDelay, and a count cleared earlier would skip
    // them.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING) {
        // Nothing here would ever end an operation that the file counts, and the watchdog would
        // stop the machine for it. The guest's driver has its own timeout.
        pacing.numActiveAsyncOps = 0;
    }
    return true;
}

void SaveAllocationMap(CheckpointState* state, DiskHandle* disk) {
    // Taking the map out of the handle means it is written once. The next save finds the bits
    // empty and leaves these items out.
    DiskAllocationMap map = std::exchange(disk->allocationMap, {});
    auto length = static_cast<int32_t>(map.bits.size());
    Checkpoint_Int32(state, "allocMapVersion", &map.version);
    Checkpoint_Int32(state, "allocMapKbPerBit", &map.kbPerBit);
    Checkpoint_Int32(state, "allocMapLength", &length);
    Checkpoint_Block(state, "allocMap", map.bits.data(), map.bits.size());
    // The group as just written holds a map that the handle no longer has, so saveNeeded must ask
    // for another save. MoveHardDisk clears the flag before it calls this, so the new value
    // survives.
    disk->dirty = true;
}

int32_t CheckContentID(const DiskHandle* disk) {
    // The caller must have the disk open and a nonzero contentID; 0 stands for no id to compare
    // with. Both failures leave a message for the user.
    const char* const path = disk->fileName.c_str();
    uint32_t current = 0;
    if (DiskLib_Failed(DiskLib_GetCID(disk->diskLib, &current))) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.Failed.getContent)Unable to get information for disk '%s'.\n",
            path);
        return CHECKPOINT_FAILED;
    }
    if (current != disk->contentID) {
        Log("DISK:%s:%d contentID mismatch on '%s' - was 0x%X, is 0x%X\n", __func__, __LINE__, path,
            disk->contentID, current);
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.notCheckpointed3)Resuming virtual disk '%s' failed. The disk has "
            "been modified since a snapshot was taken or the virtual machine was suspended.\n",
            path);
        return kDiskHasChanged;
    }
    return CHECKPOINT_DONE;
}

int32_t MoveHardDisk(CheckpointState* state, void* data) {
    DiskHandle* const disk = DiskOf(data);
    const bool saving = Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;
    // Only a save of changed groups clears the flag, and it does so first, so that anything below
    // can set it again for the next round.
    if (saving && Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        disk->dirty = false;
    }
    // The item called "generation" carries the content id. Without it the id becomes 0, which
    // turns off the comparison both below and in Continue.
    if (!Checkpoint_Uint32(state, "generation", &disk->contentID)) {
        Log("DISK:Not verifying the contentID of disk '%s'\n", disk->name.c_str());
        disk->contentID = 0;
    }
    Checkpoint_Bool(state, "isVirtualSSD", &disk->virtualSSD);
    // A save writes this item only when it is true, while a restore looks for it each time.
    if (!saving || disk->hasLostWrites) {
        Checkpoint_Bool(state, "hasLostWrites", &disk->hasLostWrites);
    }
    if (!MovePacing(state, disk)) {
        return CHECKPOINT_FAILED;
    }
    // Now, while the user can still keep the state. A migrated machine's disks are opened later.
    if (!saving && Disk_IsOpen(disk) && !Disk_IsShared(disk) && disk->contentID != 0) {
        // A shared disk is left out because its other users may write to it. Here a changed disk
        // counts as a plain failure.
        if (CheckContentID(disk) != CHECKPOINT_DONE) {
            return CHECKPOINT_FAILED;
        }
        // Continue would otherwise compare again. A disk that isn't open yet keeps its id, and
        // Continue checks it after opening.
        disk->contentID = 0;
    }
    // The map only goes outwards; a restore doesn't look for its items here.
    if (saving && !disk->allocationMap.bits.empty()) {
        SaveAllocationMap(state, disk);
    }
    return CHECKPOINT_DONE;
}

int32_t MoveCDROM(CheckpointState* state, void* data) {
    // A drive has no content id to check. If the pacing items are bad, the drive's own state isn't
    // moved at all.
    DiskHandle* const disk = DiskOf(data);
    return MovePacing(state, disk) && CDROMDevice_Checkpoint(state, disk) ? CHECKPOINT_DONE
                                                                          : CHECKPOINT_FAILED;
}

// ---- Stopping and going on ---------------------------------------------------------------------

int32_t Stun(DiskHandle* disk) {
    const char* const name = disk->name.c_str();
    if (!Disk_IsOpen(disk)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.Failed)Cannot take a snapshot of unconfigured disk '%s'.\n",
            name);
        return CHECKPOINT_FAILED;
    }
    const int status = VUI_AddStatusMessage(
        "@&!*@*@(msg.disk.checkpoint.syncing)Syncing disk '%s' for the snapshot", name);
    // Everything below judges or freezes the disk's state, so operations in flight must have ended
    // first.
    Disk_DrainIO(disk);
    VUI_RemoveStatusMessage(status);
    // Asked after the drain, because the drained operations may themselves be what ran out of
    // room.
    if (Disk_AwaitsRoom(disk)) {
        DiskAppendNoRoom(*disk);
        return CHECKPOINT_FAILED;
    }
    if (const DiskLibError error = DiskLib_VDFMNotifyStun(disk->diskLib); DiskLib_Failed(error)) {
        Log("DISK: DiskLib_VDFMNotifyStun failed for disk '%s': %s (%u).\n", name,
            DiskLib_Err2String(error), error);
        return CHECKPOINT_FAILED;
    }
    // A nonzero id may already stand in a saved group. Dropping it makes that group out of date,
    // hence the flag; an id that was 0 changes nothing.
    if (std::exchange(disk->contentID, 0) != 0) {
        disk->dirty = true;
    }
    return CHECKPOINT_DONE;
}

int32_t Continue(DiskHandle* disk) {
    // The disk may have been closed while the guest was stopped. The steps below use diskLib, so
    // it has to be open before them.
    if (!Disk_IsOpen(disk)) {
        if (!DiskDDB(disk, DiskWriteThrough::AsConfigured)) {
            return CHECKPOINT_FAILED;
        }
        ConfigDB_WriteConfig();  // the disk may have a new top link
        Disk_Publish();
    }
    // Other users may have changed a shared disk meanwhile, so its descriptors are read afresh and
    // no id is compared.
    if (Disk_IsShared(disk)) {
        const DiskLibError error = DiskLib_ReopenDescriptors(disk->diskLib, DiskKeys().Get());
        if (DiskLib_Failed(error)) {
            Log("DISK: Could not refresh descriptor data: %s (%d)\n", DiskLib_Err2String(error),
                error);
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.Failed.getContent2)Unable to get information for disk "
                "'%s'.\n",
                disk->fileName.c_str());
            return CHECKPOINT_FAILED;
        }
    } else if (disk->contentID != 0) {
        // The result goes back as it is, so that the caller can tell a changed disk from a failure
        // worth another try.
        if (const int32_t result = CheckContentID(disk); result != CHECKPOINT_DONE) {
            return result;
        }
    }
    // It also makes a second call harmless: when the controller's group follows the disk's own,
    // the disk is open and there is no id left to compare.
    disk->contentID = 0;  // the guest may write from here on
    if (const DiskLibError error = DiskLib_VDFMNotifyUnstun(disk->diskLib); DiskLib_Failed(error)) {
        Log("DISK: DiskLib_VDFMNotifyUnstunFailed for disk '%s': %s (%u).\n", disk->name.c_str(),
            DiskLib_Err2String(error), error);
        return CHECKPOINT_FAILED;
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void* data) {
    return Disk_SyncWithPacing(DiskOf(data), Checkpoint_GetMode());
}

}  // namespace

// Most operations close the disks while the guest is stopped. If they couldn't be opened again, the
// guest would be lost.
bool DiskMayStun(CheckpointOperation operation) {
    if (operation == CHECKPOINT_OPERATION_RESET) {
        return true;
    }
    // Room is tested first, and a failure here ends the matter without a search for lost files.
    if (!DiskTryForRoom()) {
        return false;
    }
    // An operation on changed groups needs the room but not the search, so for it no file counts
    // as lost.
    const std::optional<std::string> lost =
        operation == CHECKPOINT_OPERATION_CHANGED_GROUPS ? std::nullopt : QevAIOMgr_FindLostFile();
    if (lost) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.lostFile)The virtual machine's disk \"%s\" can't be found any more. "
            "If its directory has been moved or renamed, give it its old name and place again; if "
            "its medium is away, bring it back. Until then the virtual machine can only run on.\n",
            lost->c_str());
    }
    return !lost;
}

// Both the disk's own group and its controller come here, in either order.
int32_t Disk_SyncWithPacing(DiskHandle* disk, CheckpointMode mode) {
    // Modes other than the three below do nothing and succeed.
    int32_t result = CHECKPOINT_DONE;
    if (mode == CHECKPOINT_MODE_STUNNING) {
        if (Disk_IsCDROM(disk)) {
            Disk_DrainIO(disk);
        } else {
            result = Stun(disk);
        }
        // The continuation is suspended after the drain, and even if Stun failed. The resume below
        // is its counterpart.
        DiskSuspendContinuation(disk);
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC || mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        // After a restore only the continuation is resumed; the disk itself is not reopened or
        // checked here.
        if (mode == CHECKPOINT_MODE_CONTINUE_SYNC && Disk_IsHardDisk(disk)) {
            result = Continue(disk);
        }
        DiskResumeContinuation(disk);
    }
    return result;
}

const CheckpointGroupOps diskCheckpointOps = {
    .checkpoint = MoveHardDisk,
    .sync = Sync,
    .saveNeeded = [](void* data) -> bool { return DiskOf(data)->dirty; },
};

// saveNeeded stays null, as nothing here tracks whether a drive's state has changed.
const CheckpointGroupOps diskCDROMCheckpointOps = {
    .checkpoint = MoveCDROM,
    .sync = Sync,
};
