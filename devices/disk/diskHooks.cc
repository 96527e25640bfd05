// What checkpoints, snapshots and migrations do to all disks.
#include <utility>

#include "devices/disk/diskInt.h"
#include "lib/log/log.h"
#include "lib/user/msgList.h"
#include "qev/calls/disk.h"
#include "qev/calls/diskExtend.h"
#include "qev/main/config/configFile.h"
#include "zorad/modules/Disk.h"

namespace {

bool Any(DiskHandle*) { return true; }

bool DiskOpenDiskInt(DiskHandle* disk) {
    Log("DISK: %s: reopening %s%s\n", __func__, disk->name.c_str(),
        disk->vscsiDevice != nullptr ? " (with VSCSI)" : "");
    if (!DiskDDB(disk, DiskWriteThrough::AsConfigured)) {
        Log("DISK: %s: Error reopening disk '%s'\n", __func__, disk->name.c_str());
        return false;
    }
    return true;
}

}  // namespace

void Disk_CloseSome(const DiskFilter& filter) {
    Disk_ForEach([&](DiskHandle* disk) {
        if (Disk_IsOpen(disk) && filter(disk)) {
            Disk_Close(disk);
        }
        return true;
    });
}

bool Disk_CloseAll(MsgList* messages) {
    Log("Closing all the disks of the VM.\n");
    bool closed = true;
    Disk_ForEach([&](DiskHandle* disk) {
        const std::string path = disk->fileName;
        // A failed close doesn't stop the loop: the callback still returns true, so the disks
        // after it are closed as well, and only the result and the messages tell of the failure.
        if (const DiskLibError error = Disk_Close(disk); DiskLib_Failed(error)) {
            closed = false;
            MsgList_Append(messages,
                           "@&!*@*@(msg.disk.lostWrites)What the guest has written to the disk "
                           "'%s' could not be saved: %s.\n",
                           path.c_str(), DiskLib_Err2String(error));
        }
        return true;
    });
    return closed;
}

bool Disk_OpenSome(const DiskFilter& filter, MsgList* messages) {
    // CD-ROM drives, disks that are open and disks the filter turns down count as done. The filter
    // is asked last, and so only about closed disks; Disk_AwaitsSpace relies on this, since its
    // filter changes the disk.
    if (Disk_ForEach([&](DiskHandle* disk) {
            return Disk_IsCDROM(disk) || Disk_IsOpen(disk) || !filter(disk) ||
                   DiskOpenDiskInt(disk);
        })) {
        return true;
    }
    DiskTakeMessages(messages);
    return false;
}

bool Disk_OpenAll(MsgList* messages) {
    Log("DISK: Opening all the disks of the VM.\n");
    if (!Disk_OpenSome(Any, messages)) {
        Warning("DISK: %s: Error opening VM disks.\n", __func__);
        return false;
    }
    return true;
}

// Tries to open again what is closed, and returns true when a disk is still closed for want of
// space, so that another call may help. When only other causes are left the result is false, just
// as after success; the caller has to look at the disks to tell these apart.
bool Disk_AwaitsSpace() {
    bool opened = false;
    MsgList messages;
    const bool allOpen = Disk_OpenSome(
        [&](DiskHandle* disk) {
            if (Device_Lookup(disk->name) == nullptr) {
                return false;  // it has left the machine, and is powered off soon
            }
            // An error from an earlier try must not pass for one of this try in the test at the
            // end.
            disk->openError = DISKLIB_SUCCESS;
            return opened = true;
        },
        &messages);
    if (opened) {
        ConfigDB_WriteConfig();  // a disk may have a new top link
        Disk_Publish();
    }
    MsgList_Log(messages);
    // The callback is false for a closed disk with DISKLIB_NOSPACE, so one such disk makes the
    // negated loop true.
    return !allOpen && !Disk_ForEach([](DiskHandle* disk) {
        return Disk_IsOpen(disk) || DiskLib_ErrorCode(disk->openError) != DISKLIB_NOSPACE;
    });
}

bool Disk_Resync(DiskHandle* disk) {
    Log("DISK: Resync'ing disk '%s'.\n", disk->name.c_str());
    DiskLibInfo info;
    // The flags have to be read while the chain is open, so that it comes back opened the same
    // way.
    const uint32_t flags = DiskLib_Failed(DiskLib_GetInfo(disk->diskLib, &info))
                               ? uint32_t{OPEN_LOCK | OPEN_PARENT}
                               : info.openFlags;
    // Requests under way still need the chain, so they are finished before it is closed. The
    // handle is cleared before the close, and a failed close leaves the disk without one.
    Disk_DrainIO(disk);
    if (DiskLib_Failed(DiskLib_Close(std::exchange(disk->diskLib, nullptr)))) {
        return false;
    }
    DiskLibPtr chain;
    const DiskLibError error = Disk_OpenWithRetries(disk->fileName, flags, &chain);
    if (DiskLib_Failed(error)) {
        Log("DISK: Failed to re-open disk '%s' : %s (%d).\n", disk->fileName.c_str(),
            DiskLib_Err2String(error), error);
    }
    disk->diskLib = chain.release();
    return Disk_IsOpen(disk);
}

bool DiskDelayedFilterAttachAll() {
    return Disk_ForEach([](DiskHandle* disk) {
        if (!disk->filtersDeferred) {
            return true;
        }
        const DiskLibError error = DiskLib_ForceLoadFilters(disk->diskLib);
        if (DiskLib_Failed(error)) {
            Warning("%s Disk '%s' force load filters error: %s.\n", "DiskDelayedFilterAttachAll",
                    disk->name.c_str(), DiskLib_Err2String(error));
            return false;
        }
        // Cleared only after the load, so a disk that failed is tried again by the next call,
        // while those that are done are skipped.
        disk->filtersDeferred = false;
        return true;
    });
}

bool Disk_AllFiltersAttached() {
    return Disk_ForEach([](const DiskHandle* disk) { return !disk->filtersDeferred; });
}

void Disk_MarkAllDirty() {
    Disk_ForEach([](DiskHandle* disk) { return disk->dirty = true; });
}

// A count, not a flag: after two begins and one end it is still 1 higher than before, so each
// begin needs its end.
void Disk_NativeSnapshotBegin() { readyToNativeSnapshot++; }
void Disk_NativeSnapshotEnd() { readyToNativeSnapshot--; }

// Disks are ready once they are open, and this host has no cache of their contents to attach.
void Disk_PostPowerOn() {}
bool Disk_AttachDEZAFilter() { return true; }

DiskLibError Disk_HotExtend(const std::string&, uint64_t) {
    Log("HotExtend: Hot extend is only supported on ZUL Server.\n");
    return DISKLIB_UNSUPPORTEDFEATURE;
}

// Disk_HotExtend never agrees on this kind of host.
DiskLibError Disk_GrowStunned(const std::string&, uint64_t, DiskLibProgressCallback) {
    return DISKLIB_UNSUPPORTEDFEATURE;
}
