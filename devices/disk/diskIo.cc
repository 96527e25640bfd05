// The way of a transfer to the disk library and back.
#include <cerrno>
#include <memory>
#include <new>
#include <utility>

#include "devices/cdrom/cdromDevice.h"
#include "devices/disk/diskInt.h"
#include "lib/aioManagers/aioGeneric.h"
#include "lib/config/configDB.h"
#include "lib/lock/lockRanks.h"
#include "lib/log/guestLog.h"
#include "lib/misc/memUtil.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "lib/vprobe/fire.h"
#include "lib/workerLib/workerLib.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"

namespace {

struct DiskRequest {
    ~DiskRequest() { free(iov.allocEntries); }

    DiskHandle* disk;
    MXUserRecLock* lock;
    DiskIODoneFn done;
    void* data;
    uint64_t id;
    bool hasWaited;  // for room on the host
    IOVector iov;    // in the disk library's sectors
    iovec entries[256];
};

// A read that the host's cache answers takes the virtual CPU less time up to this length than a
// worker thread's wake-up does.
constexpr uint64_t kMaxInCall = 64 << 10;

uint64_t nextRequestId = 0;  // guarded by the VM lock
std::atomic<bool> lastReadWasMBR = false;

void DiskRWvDone(void* data, DiskLibError error);

template <typename... More>
void FireProbe(VProbeStatic probe, const DiskRequest& request, More... more) {
    const DiskHandle& disk = *request.disk;
    const int64_t adapter = disk.adapterType <= DISK_ADAPTER_PVSCSI ? disk.adapterType : -1;
    const IOVector& iov = request.iov;
    VProbe_FireStatic(probe, adapter, disk.bus, disk.target, iov.read, request.id, iov.startSector,
                      iov.numSectors, iov.numEntries, more...);
}

// ---- Partitions of the host that the guest may not touch ---------------------------------------

enum Permission : unsigned { kAllow, kAllowAll, kDeny, kDenyAll };

const char* const kPermissionButtons[] = {
    "@&!*@*@(button.disk.allow)_Allow", "@&!*@*@(button.disk.allowAll)Allo_w All",
    "@&!*@*@(button.disk.deny)_Deny", "@&!*@*@(button.disk.denyAll)De_ny All", nullptr};

Permission AskForPermission(bool read) {
    constexpr unsigned kYes = 0, kNo = 1;
    std::string label[4];
    for (size_t i = 0; i < std::size(label); i++) {
        label[i] = Msg_LocalizeButtonLabel(kPermissionButtons[i]);
    }
    for (;;) {
        const unsigned answer =
            read ? MsgQuestion(kPermissionButtons, kDeny,
                               "@&!*@*@(msg.disk.permission.read)You do not have read access to a "
                               "partition.\nSelect %s to override access rights for this read.\n"
                               "Select %s to override access rights for this and subsequent reads "
                               "to all raw disk partitions during this run of the virtual machine."
                               "\nSelect %s to refuse this read.\nSelect %s to refuse this and "
                               "subsequent reads to all disk partitions which do not have read "
                               "access during this run of the virtual machine.\n",
                               label[0].c_str(), label[1].c_str(), label[2].c_str(),
                               label[3].c_str())
                 : MsgQuestion(
                       kPermissionButtons, kDeny,
                       "@&!*@*@(msg.disk.permission.write)You do not have write access to a "
                       "partition.\nSelect %s to override access rights for this write.\n"
                       "Select %s to override access rights for this and subsequent writes "
                       "to all raw disk partitions during this run of the virtual machine."
                       "\nSelect %s to refuse this write.\nSelect %s to refuse this and "
                       "subsequent writes to all safe raw disk partitions which do not have "
                       "write access during this run of the virtual machine.\n",
                       label[0].c_str(), label[1].c_str(), label[2].c_str(), label[3].c_str());
        if (answer == kAllow || answer == kAllowAll ||
            MsgQuestion(Msg_YesNoButtons, kYes,
                        "@&!*@*@(msg.disk.deny.access)Selecting %s or %s will return a fatal disk "
                        "error to the boot program (e.g., LILO) or guest operating system running "
                        "in the virtual machine. The boot program or guest operating system might "
                        "not be able to handle the errors. This might prevent the virtual machine "
                        "from powering on or continuing to run. Do you want to continue?\n",
                        label[kDeny].c_str(), label[kDenyAll].c_str()) != kNo) {
            return static_cast<Permission>(answer);
        }
    }
}

// True when the request is on its way again.
bool RetryWithPermission(DiskRequest* request) {
    DiskHandle* const disk = request->disk;
    if (disk->denyAllPartitionAccess || diskLibMiscOptions.ignorePermissions) {
        return false;
    }
    switch (AskForPermission(request->iov.read)) {
        case kAllow:
            DiskLib_RWvUnchecked(disk->diskLib, &request->iov, DiskRWvDone, request);
            return true;
        case kAllowAll:
            diskLibMiscOptions.ignorePermissions = true;
            DiskLib_RWv(disk->diskLib, &request->iov, DiskRWvDone, request);
            return true;
        case kDenyAll:
            disk->denyAllPartitionAccess = true;
            return false;
        default:
            return false;
    }
}

// ---- Completion --------------------------------------------------------------------------------

void RequestRemoval(void* data) {
    const std::unique_ptr<std::string> name(static_cast<std::string*>(data));
    Devices_HotRemove(
        *name, [](void*, int, const MsgList& messages) { MsgList_Log(messages); }, nullptr);
}

// Asked for once, and from the poll loop: a removal waits for this very completion.
void RemoveFailedDisk(DiskHandle* disk) {
    if (ConfigDB_GetBool(false, "disk.hotRemoveOnFail") &&
        std::exchange(disk->hotRemoveOnFailAllowed, false)) {
        static_cast<void>(Poll_Callback(PollMaskMain, PollFlagRemoveAtPowerOff, RequestRemoval,
                                        new std::string(disk->name), PollRTime, 0, nullptr));
    }
}

void RetryRWv(void* data, DiskRetry retry);

void FinishRWv(DiskRequest* request, DiskLibError error) {
    DiskHandle* const disk = request->disk;
    DiskIOStatus status = DISK_IO_SUCCESS;
    if (DiskLib_Failed(error)) {
        GUEST_LOG("DISK: Disk I/O on '%s' failed: %s (%d)\n", disk->name.c_str(),
                  DiskLib_Err2String(error), error);
        GUEST_CAUSED(IOV_Log, &request->iov);
        if (DiskLib_ErrorCode(error) == DISKLIB_PERMISSIONS && RetryWithPermission(request)) {
            return;
        }
        if (DiskLib_ErrorCode(error) == DISKLIB_OUTOFRANGE) {
            status = DISK_IO_OUT_OF_RANGE;
        } else {
            status = request->iov.read ? DISK_IO_READ_ERROR : DISK_IO_WRITE_ERROR;
            RemoveFailedDisk(disk);
        }
    }
    FireProbe(VProbeStatic::Disk_IOFinish, *request, status);
    const DiskIODoneFn done = request->done;
    void* const doneData = request->data;
    const bool hasWaited = request->hasWaited;
    const RecLockScope scope(request->lock);
    request->~DiskRequest();
    BlockPool_Free(request);
    disk->dirty = true;
    disk->numRequests--;
    done(status, doneData);
    if (hasWaited) {
        DiskEndWait(disk);
    }
}

void DiskRWvDone(void* data, DiskLibError error) {
    auto* const request = static_cast<DiskRequest*>(data);
    if (DiskLib_ErrorCode(error) != DISKLIB_NOSPACE || request->iov.read ||
        !DiskAwaitRoom(request->disk, RetryRWv, request, &request->hasWaited)) {
        FinishRWv(request, error);
    }
}

void RetryRWv(void* data, DiskRetry retry) {
    auto* const request = static_cast<DiskRequest*>(data);
    if (retry == DiskRetry::Yes) {
        DiskLib_RWv(request->disk->diskLib, &request->iov, DiskRWvDone, request);
    } else {
        FinishRWv(request, DISKLIB_NOSPACE);
    }
}

// ---- Flushing ----------------------------------------------------------------------------------

// The host takes its time, so a worker thread waits for it.
constexpr uint32_t kFlushThreads = 4;
WorkerGroup* flushers;  // guarded by the VM lock; null before the first flush

struct DiskFlush {
    DiskHandle* disk;
    DiskFlushPurpose purpose;
    DiskFlushDoneFn done;
    void* data;
    DiskLibError error = DISKLIB_SUCCESS;
    bool hasWaited = false;  // for room on the host
};

void SyncDisk(void* data) {
    auto* const flush = static_cast<DiskFlush*>(data);
    flush->error = DiskLib_FirstError(flush->error, DiskLib_Sync(flush->disk->diskLib));
}

void StartFlush(DiskFlush* flush);

void FinishFlush(DiskFlush* flush) {
    DiskHandle* const disk = flush->disk;
    if (DiskLib_Failed(flush->error)) {
        GUEST_LOG("DISK: Flushing '%s' failed: %s (%d)\n", disk->name.c_str(),
                  DiskLib_Err2String(flush->error), flush->error);
        disk->hasLostWrites |= flush->purpose == DiskFlushPurpose::OneWrite;
        disk->dirty = true;
    }
    disk->numRequests--;
    flush->done(!DiskLib_Failed(flush->error), flush->data);
    if (flush->hasWaited) {
        DiskEndWait(disk);
    }
    delete flush;
}

void RetryFlush(void* data, DiskRetry retry) {
    auto* const flush = static_cast<DiskFlush*>(data);
    if (retry == DiskRetry::Yes) {
        flush->error = DISKLIB_SUCCESS;
        StartFlush(flush);
    } else {
        FinishFlush(flush);
    }
}

// What lacks room is the disk's own metadata: nothing is lost yet.
void DiskFlushDone(void* data) {
    auto* const flush = static_cast<DiskFlush*>(data);
    if (DiskLib_ErrorCode(flush->error) != DISKLIB_NOSPACE ||
        !DiskAwaitRoom(flush->disk, RetryFlush, flush, &flush->hasWaited)) {
        FinishFlush(flush);
    }
}

void StartFlush(DiskFlush* flush) {
    DiskHandle* const disk = flush->disk;
    if (disk->synchronous) {
        SyncDisk(flush);
        return DiskFlushDone(flush);
    }
    if (flushers == nullptr) {
        flushers = Worker_CreateGroup(kFlushThreads, 0, "Disk_Flush");
    }
    if (!disk->flushTag) {
        disk->flushTag = Worker_NewTag();
    }
    Worker_Dispatch(flushers, *disk->flushTag, SyncDisk, flush, DiskFlushDone, flush);
}

bool Drain(DiskHandle* disk) {
    if (Disk_IsCDROM(disk)) {
        CDROMDevice_Drain(disk);
        return true;
    }
    if (!Disk_IsOpen(disk)) {
        return true;
    }
    bool polled;
    do {
        polled = !DiskLib_Failed(DiskLib_PollIO(disk->diskLib));
        // The end of a flush can start other requests, as those that have awaited room with it.
    } while (disk->flushTag && Worker_WaitTag(*disk->flushTag) && disk->numRequests != 0);
    return polled;
}

}  // namespace

void Disk_RWv(DiskHandle* disk, const IOVector& vector, MXUserRecLock* lock, DiskIODoneFn done,
              void* data) {
    disk->requestPool.blockSize = sizeof(DiskRequest);
    auto* const request = new (BlockPool_Alloc(&disk->requestPool)) DiskRequest;
    request->disk = disk;
    request->lock = lock;
    request->done = done;
    request->data = data;
    request->id = nextRequestId++;
    request->hasWaited = false;
    IOV_DuplicateInto(&vector, request->entries, &request->iov);
    disk->dirty = true;
    disk->numRequests++;

    const uint32_t shift = disk->logicalToDiskLibSectorShift;
    request->iov.startSector <<= shift;
    request->iov.numSectors <<= shift;
    FireProbe(VProbeStatic::Disk_IOStart, *request);
    if (request->iov.startSector >> shift != vector.startSector) {
        GUEST_LOG("%s: bad IO request. startSector=%lu, logicalToDiskLibSectorShift=%u\n", __func__,
                  vector.startSector, shift);
        DiskRWvDone(request, DISKLIB_INVAL);
    } else {
        const AIOGenericCachedReads cachedReads(vector.read && vector.numBytes <= kMaxInCall);
        DiskLib_RWv(disk->diskLib, &request->iov, DiskRWvDone, request);
    }
}

// A completion on another thread may be waiting for the controller's lock, having given the VM lock
// up for that; it can't go on until we let go. A lock that ranks above the VM lock can stay.
bool DiskDrainForNow(DiskHandle* disk) {
    const DiskLockPause deviceLockPause(disk->lock);
    const DiskLockPause controllerLockPause(disk->controllerLock);
    return Drain(disk);
}

bool Disk_DrainIO(DiskHandle* disk) {
    constexpr uint64_t kPollUs = 200;
    constexpr uint64_t kRoomPollUs = 10'000;
    const DiskLockPause deviceLockPause(disk->lock);
    const DiskLockPause controllerLockPause(disk->controllerLock);
    if (QEV_GetCurrentVCPU() >= 0) {
        // Other virtual CPUs and the main thread go on.
        const WorkerPatientWaits patientWaits;
        disk->numVCPUDrains++;
        bool drained = Drain(disk);
        while (Disk_AwaitsRoom(disk)) {
            if (DiskMayAwaitRoom()) {
                const DiskLockPause vmLockPause(VM_GetLock());
                Util_SleepUsec(kRoomPollUs);
            } else {
                DiskFailWaiting(disk);
            }
            drained = Drain(disk);
        }
        disk->numVCPUDrains--;
        return drained;
    }
    bool drained = Drain(disk);
    while (Disk_AwaitsRoom(disk)) {
        if (DiskMayAwaitRoom() && Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING) {
            return false;
        }
        DiskFailWaiting(disk);
        drained = Drain(disk);
    }
    // The caller may be about to close the files that they are waiting for.
    while (disk->numVCPUDrains != 0) {
        const DiskLockPause vmLockPause(VM_GetLock());
        Util_SleepUsec(kPollUs);
    }
    return drained;
}

bool Disk_DrainIOIfSynchronous(DiskHandle* disk) { return disk->synchronous && Disk_DrainIO(disk); }

void Disk_Flush(DiskHandle* disk, DiskFlushPurpose purpose, DiskFlushDoneFn done, void* data) {
    auto* const flush = new DiskFlush{disk, purpose, done, data};
    if (purpose == DiskFlushPurpose::AllWrites && std::exchange(disk->hasLostWrites, false)) {
        flush->error = DiskLib_MakeErrorFromErrno(EIO);
    }
    disk->numRequests++;
    StartFlush(flush);
}

void DiskStopFlushing() { Worker_FreeGroup(std::exchange(flushers, nullptr)); }

void Disk_NotifyFirstWrite(DiskHandle* disk, const char* logPrefix) {
    if (!std::exchange(disk->firstWritePending, false)) {
        return;
    }
    Log("%s: First write on %s.fileName='%s'\n", logPrefix, disk->name.c_str(),
        disk->fileName.c_str());
    if (const DiskLibError error = DiskLib_UpdateContentID(disk->diskLib); DiskLib_Failed(error)) {
        Warning("Couldn't update CID: %s\n", DiskLib_Err2String(error));
    }
}

// ---- A boot record that isn't one --------------------------------------------------------------

void Disk_SetBogusMBR(bool wasMBR) { lastReadWasMBR.store(wasMBR, std::memory_order_relaxed); }

bool Disk_LastIOWasMBR() { return lastReadWasMBR; }

bool Disk_CheckMBR() {
    if (!lastReadWasMBR) {
        return false;
    }
    Msg_AppendAndPost(
        MsgSeverity::Error,
        "@&!*@*@(msg.mbr.bogus)The master boot record (MBR) on this virtual machine's "
        "hard disk does not contain valid bootstrap code. MBR corruption is usually "
        "the result of a failure while installing the guest operating system. The "
        "virtual machine will power off when you click OK.");
    QEVRequestPowerOff();
    return true;
}
