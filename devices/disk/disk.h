// The machine's disks: one handle for each configured hard disk and CD-ROM drive.
//
// Handles are made and hard disks opened while the machine powers on, before any controller exists;
// controllers find them by name ("sata0:1") and read and write through Disk_RWv. The calls that the
// layers below make are defined in qev/calls/disk.h.
//
// The VM lock guards the list of handles, each handle and its disk. Every call here needs it unless
// it says otherwise, and every completion runs with it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/diskgeo/diskGeo.h"
#include "lib/disklib/diskLibError.h"
#include "lib/misc/containers/blockPool.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/scsiCdb/scsiDefs.h"
#include "lib/uuid/uuid.h"
#include "qev/calls/disk.h"
#include "qev/main/device/device.h"
#include "qev/main/device/lockPause.h"

class SCSIDevice;
struct CDROMDevice;
struct DiskHandle;
struct DiskLibHandle;
struct LED;
struct SnapshotWorkItem;

// ---- Adapters ----------------------------------------------------------------------------------
//
// Every storage adapter has an index: scsi0 to scsi3, ide0 and ide1, sata0 to sata3, nvme0 to
// nvme3, in this order. These calls need no lock.

enum class StorageKind { SCSI, IDE, SATA, NVMe };

inline constexpr uint32_t kStorageAdapters = 14;
inline constexpr uint32_t kStorageAdaptersPerKind = 4;  // IDE has two

const char* Disk_GetKindPrefix(StorageKind kind);  // "scsi"
std::optional<StorageKind> Disk_ParseKindPrefix(std::string_view prefix);
uint32_t Disk_GetFirstAdapterIndex(StorageKind kind);
std::string Disk_FormatName(StorageKind kind, uint32_t adapter, uint32_t unit);  // "scsi0:1"

// Those that the configuration has, of this type.
uint32_t Disk_CountSCSIAdapters(DiskAdapterType type);
uint32_t Disk_CountSATAAdapters(DiskAdapterType type);
uint32_t Disk_CountNVMeAdapters();

// ---- Handles -----------------------------------------------------------------------------------

// "NAME.mode". The legacy modes are recognised and can't be opened.
enum class DiskMode {
    Persistent = 1,
    NonPersistent = 2,  // legacy
    Undoable = 3,       // legacy
    IndependentPersistent = 4,
    IndependentNonPersistent = 5,
    Append = 6,  // legacy
};

enum class DiskUUIDState { None = 0, Hidden = 1, Exposed = 2 };  // to the guest

// Runs when a paced operation is over, with what Disk_CompleteAsyncOp was given.
using DiskContinuationFn = void (*)(DiskHandle* disk, int32_t result, uint32_t index);

// See "Pacing" below. Times are in microseconds of the machine's time.
struct DiskPacing {
    // Set by the controller that paces its operations; the lock is held around delayed ones.
    std::span<const DiskContinuationFn> continuations;
    MXUserRecLock* delayLock = nullptr;

    uint32_t asyncTimeoutMs = 0;
    int32_t minVirtualTimeUs = 0;
    int32_t numActiveAsyncOps = 0;
    int64_t startVTime = 0;
    int64_t minFinishTime = 0;
    uint32_t vcpuid = 0;  // that began the last operation
    bool mustDelay = false;

    bool watchdogArmed = false;
    int64_t watchdogDeadline = 0;
    bool monitorPaused = false;  // once for each operation in flight

    bool delayQueued = false;  // a continuation waits for its time
    uint32_t continuationIndex = 0;
    int32_t savedResult = 0;
    struct {  // what a CD-ROM drive's command has come to, for its continuation
        SCSISense sense;
        uint16_t numBytes;
        uint8_t channel;
    } action = {};
};

// Which parts of the disk are allocated, handed in by whoever quiesces the guest; it goes into the
// next checkpoint.
struct DiskAllocationMap {
    int32_t version = 0;
    int32_t kbPerBit = 0;
    std::vector<uint8_t> bits;  // empty: there is no map
};

struct DiskHandle : Device {
    using Device::Device;

    DiskHandle* next = nullptr;  // of theCurrentVM->disks
    DiskAdapterType adapterType = DISK_ADAPTER_UNKNOWN;
    uint32_t bus = 0;  // the adapter's number among those of its kind
    uint32_t target = 0;
    SCSIDevice* vscsiDevice = nullptr;        // the target that presents the disk, if any
    MXUserRecLock* controllerLock = nullptr;  // which that target's completions take
    LED* led = nullptr;
    CDROMDevice* cdrom = nullptr;  // of a CD-ROM drive, which has none of a hard disk's fields

    DiskLibHandle* diskLib = nullptr;  // null while the disk is closed
    std::string fileName;              // of the top link: the disk, or the redo log over it
    // Links of the disk that are to be combined: the next opening makes them writable, and leaves
    // its result. Null for none; borrowed.
    const SnapshotWorkItem* consolidation = nullptr;
    DiskLibError consolidationError = DISKLIB_SUCCESS;
    DiskLibError openError = DISKLIB_SUCCESS;  // of the last opening that has failed
    uint64_t capacity = 0;                     // in logical sectors
    uint32_t logicalSectorSize = 0;
    uint32_t physicalSectorSize = 0;
    uint8_t logicalToDiskLibSectorShift = 0;
    DiskGeometry geometry = {};
    DiskGeometry biosGeometry = {};  // zeros: unknown
    UUID uuid = {};
    DiskUUIDState uuidState = DiskUUIDState::None;
    uint32_t contentID = 0;  // when the machine was saved; 0: not to be compared
    DiskAllocationMap allocationMap;

    bool canShrink = false;  // the guest may be offered to shrink the disk
    bool isShrinkable = false;
    bool virtualSSD = false;
    bool extentsOnSSD = false;
    bool filtersDeferred = false;  // opened without its I/O filters; counts as shared
    bool hasDigest = false;
    bool encrypted = false;
    bool synchronous = false;  // requests are completed before the guest goes on
    bool denyAllPartitionAccess = false;
    bool hotRemoveOnFailAllowed = false;
    bool firstWritePending = false;  // the content id must change with the guest's next write
    bool hasLostWrites = false;      // untold; the guest's next flush fails for that
    std::atomic<bool> dirty = true;  // since the last checkpoint of changed groups

    uint32_t numRequests = 0;          // in flight, with flushes
    uint32_t numVCPUDrains = 0;        // virtual CPUs inside Disk_DrainIO
    std::optional<uint64_t> flushTag;  // of its flushes on worker threads; empty before the first
    BlockPool requestPool;
    DiskPacing pacing;
};

// Names are compared without regard to case. Null when there is no such disk.
DiskHandle* Disk_HandleLookupFromName(std::string_view name);
DiskLibHandle* Disk_HandleLookupFromID(std::string_view name);
DiskHandle* Disk_FindByDiskLib(const DiskLibHandle* diskLib);
// Newest first, until the function answers false, which is then the result.
bool Disk_ForEach(const std::function<bool(DiskHandle*)>& function);
// Records the target that presents the disk, or with nulls that it has gone.
DiskHandle* Disk_AttachSCSIDevice(std::string_view name, SCSIDevice* device,
                                  MXUserRecLock* controllerLock);

// All are false for null.
inline bool Disk_IsCDROM(const DiskHandle* disk) { return disk && disk->cdrom != nullptr; }
inline bool Disk_IsHardDisk(const DiskHandle* disk) { return disk && disk->cdrom == nullptr; }
inline bool Disk_IsOpen(const DiskHandle* disk) { return disk && disk->diskLib != nullptr; }
inline bool Disk_IsEncrypted(const DiskHandle* disk) { return disk && disk->encrypted; }
inline bool Disk_IsVirtualSSD(const DiskHandle* disk) { return disk && disk->virtualSSD; }
inline bool Disk_IsIDE(const DiskHandle* disk) {
    return disk && disk->adapterType == DISK_ADAPTER_IDE;
}
inline bool Disk_IsSATA(const DiskHandle* disk) {
    return disk && disk->adapterType == DISK_ADAPTER_SATA;
}
inline bool Disk_IsSCSI(const DiskHandle* disk) {
    return disk && disk->adapterType >= DISK_ADAPTER_BUSLOGIC &&
           disk->adapterType <= DISK_ADAPTER_PVSCSI;
}
bool Disk_NameIsCDROM(std::string_view name);
bool Disk_NameIsIDE(std::string_view name);
bool Disk_NameIsSCSI(std::string_view name);

bool Disk_IsOnSharedBus(const DiskHandle* disk);
bool Disk_IsShared(const DiskHandle* disk);  // other machines may write it
bool Disk_IsChangeTrackingEnabled(const DiskHandle* disk);

struct DiskCapacity {
    uint64_t sectors;  // 0 for a CD-ROM drive
    uint32_t logicalSectorSize;
    uint32_t physicalSectorSize;
};
DiskCapacity Disk_GetCapacity(const DiskHandle* disk);
DiskGeometry Disk_GetGeometry(const DiskHandle* disk);  // the BIOS's, where it is known

// The world-wide name, made from the UUID; empty without one.
std::optional<uint64_t> Disk_GetWWN(std::string_view name);

struct DiskInquiryIDs {
    std::string product;
    std::string vendor;
};
DiskInquiryIDs Disk_GetInquiryIDs(const DiskHandle* disk);

// ---- Configuration -----------------------------------------------------------------------------
//
// These need no lock.

struct DiskBacking {
    std::string fileName;  // as found in the machine's search path, else as configured
    DiskMode mode;
    std::string redoLog;  // empty: none
};
// Empty, with a pending message, when the file name is missing or the mode is none.
std::optional<DiskBacking> Disk_GetConfiguredBacking(const std::string& name);
// No disk may be written whose file a snapshot needs, but for this one: the guest's tools bring a
// new snapshot into order. Empty for none. Main thread.
void Disk_SetWritableSnapshotFile(const std::string& path);
// Where redo logs of non-persistent disks go.
std::string Disk_GetWorkingDir();
// Publishes what came of connecting a removable device, or of disconnecting it.
void Disk_SetConnectionStatus(const std::string& name, bool connect, DeviceConnectResult result);

// ---- The guest's tools -------------------------------------------------------------------------

// Each hard disk records which tools the guest has installed, so that this travels with it.
struct DiskToolsVersion {
    int32_t version = 0;  // 0: none
    int32_t installType = 0;
};
// The newest on any disk. Without a running machine the disks are opened for it.
DiskToolsVersion Disk_GetToolsVersion();
void Disk_SetToolsVersion(const DiskToolsVersion& tools);

// A text that a disk keeps when it is copied, from its partition table; empty without one.
std::optional<std::string> Disk_GetIdentification(DiskLibHandle* diskLib);

// ---- Upkeep ------------------------------------------------------------------------------------

// Gives back what the disk holds only zeros of. The user can cancel it, and is told of a failure.
// The guest is paused meanwhile. Main thread; the VM lock is given up for the time.
[[nodiscard]] DiskLibError Disk_Shrink(DiskHandle* disk);

// ---- Closing and opening again -----------------------------------------------------------------

using DiskFilter = std::function<bool(DiskHandle*)>;

// No request may be in flight. If what the guest has written since its last flush may be lost, it
// learns of that by its next one.
DiskLibError Disk_Close(DiskHandle* disk);
void Disk_CloseSome(const DiskFilter& filter);
// Open the hard disks that are closed, up to the first that fails.
[[nodiscard]] bool Disk_OpenAll(MsgList* messages);
[[nodiscard]] bool Disk_OpenSome(const DiskFilter& filter, MsgList* messages);

// Whether another process has one of the closed hard disks. Doesn't wait for it.
bool Disk_AnyIsLocked();

// Counted. In between, disks that are opened for writing are made ready for native snapshots.
void Disk_NativeSnapshotBegin();
void Disk_NativeSnapshotEnd();

// Closes and opens a disk whose files another process has changed. After a failure it is closed.
[[nodiscard]] bool Disk_Resync(DiskHandle* disk);
// Loads the I/O filters that have been put off, up to the first disk that fails.
[[nodiscard]] bool DiskDelayedFilterAttachAll();
bool Disk_AllFiltersAttached();
void Disk_MarkAllDirty();

// ---- Hot plug ----------------------------------------------------------------------------------
//
// Requests as those of qev/main/device/hotPlug.h, for callers that have no dictionary. Main thread.

// Empty texts leave their settings at the defaults.
void Disk_HotAddFile(StorageKind kind, uint32_t adapter, uint32_t unit, const std::string& fileName,
                     const std::string& mode, const std::string& deviceType, HotPlugDoneFn done,
                     void* data);
void Disk_HotRemoveByName(StorageKind kind, uint32_t adapter, uint32_t unit, HotPlugDoneFn done,
                          void* data);

// ---- Reading and writing -----------------------------------------------------------------------

// The numbers are stored in checkpoints and go on in those of the CD-ROM library.
enum DiskIOStatus : int32_t {
    DISK_IO_SUCCESS = 1975,
    DISK_IO_OUT_OF_RANGE = 1978,
    DISK_IO_READ_ERROR = 1979,
    DISK_IO_WRITE_ERROR = 1980,
};
using DiskIODoneFn = void (*)(DiskIOStatus status, void* data);

// Starts a transfer of logical sectors. The vector and its entries are copied; the memory that they
// name must stay until `done` runs, which it does exactly once, possibly before this returns, and
// with `lock` (may be null) held.
void Disk_RWv(DiskHandle* disk, const IOVector& vector, MXUserRecLock* lock, DiskIODoneFn done,
              void* data);

// Completes what is in flight; false when the disk library failed at that. Before a checkpoint,
// requests may be left that await room on the host. The controller's lock
// and the default device lock are given up meanwhile, and the VM lock may be: whatever they guard
// can have changed on return. On the main thread, no virtual CPU is within such a call either when
// it returns, so that the files can be closed.
bool Disk_DrainIO(DiskHandle* disk);
// Whether requests are left that the host has no room for (diskRoom.cc). With the VM lock held.
bool Disk_AwaitsRoom(const DiskHandle* disk);
bool Disk_DrainIOIfSynchronous(DiskHandle* disk);  // false for any other disk
// Sees to it that all writes that have been completed survive a power cut of the host. `done` runs
// exactly once, possibly before this returns; `flushed` is false when they may not. Other requests
// go on meanwhile.
using DiskFlushDoneFn = void (*)(bool flushed, void* data);
enum class DiskFlushPurpose {
    AllWrites,  // the guest's flush, which also fails for writes that were lost earlier
    OneWrite,   // a failure is told as that write's own, so the next flush fails, too
};
void Disk_Flush(DiskHandle* disk, DiskFlushPurpose purpose, DiskFlushDoneFn done, void* data);

// Around waits for completions, which may need the lock.
using DiskLockPause = DeviceLockPause;

// The guest is about to write a disk with firstWritePending: gives it a new content id. Logged
// behind `logPrefix`; a failure is only logged.
void Disk_NotifyFirstWrite(DiskHandle* disk, const char* logPrefix);

// The guest's last command was a read of the boot record, or not. Any thread.
void Disk_SetBogusMBR(bool lastReadWasMBR);

// ---- Pacing ------------------------------------------------------------------------------------
//
// For guests that expect a real drive's timing. An operation between Begin and Complete takes a
// minimum of the machine's time, and when the host is too slow the machine's time is paused.

void Disk_BeginAsyncOp(DiskHandle* disk);
void Disk_ExtendAsyncOp(DiskHandle* disk, bool mustDelay, uint32_t minDelayUs);
void Disk_EndAsyncOp(DiskHandle* disk);  // without a continuation
// Runs pacing.continuations[index], at once or when the operation's time is over.
void Disk_CompleteAsyncOp(DiskHandle* disk, uint32_t index, int32_t result);
void Disk_CancelDelayedContinuation(DiskHandle* disk);

// What the disk does when a checkpoint reaches `mode`; a delayed continuation rests while the
// machine is paused. Returns a CheckpointResult.
int32_t Disk_SyncWithPacing(DiskHandle* disk, CheckpointMode mode);
