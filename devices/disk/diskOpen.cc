// From a disk's settings to an open chain and a handle that describes it, and back.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <utility>

#include "devices/disk/diskInt.h"
#include "lib/config/configDB.h"
#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/sectorFormat.h"
#include "lib/disklib/tracking/changeTracker.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/page.h"
#include "lib/misc/util.h"
#include "lib/productState/productState.h"
#include "lib/snapshot/consolidation.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"

std::atomic<uint32_t> readyToNativeSnapshot;

namespace {

// One attempt to open a disk.
struct Opening {
    DiskHandle* const disk;
    DiskBacking backing;
    uint32_t flags = 0;
    std::string path;  // of the top link
    DiskLibPtr chain;
    bool madeRedoLog = false;
    DiskLibInfo info;

    const char* Name() const { return disk->name.c_str(); }
};

std::string Label(const char* button) { return Msg_LocalizeButtonLabel(button); }

// ---- The chain ---------------------------------------------------------------------------------

bool WantsUnbuffered(const char* name) {
    const std::string policy = *ConfigDB_GetString("automatic", "hard-disk.hostBuffer");
    if (ConfigDB_GetBool(false, "%s.buffered", name) || StrUtil_EqualsNoCase(policy, "enabled")) {
        return false;
    }
    return StrUtil_EqualsNoCase(policy, "disabled") ||
           ConfigDB_GetBool(false, "hard-disk.useUnbuffered");
}

uint32_t GetOpenFlags(const DiskHandle* disk, DiskWriteThrough writeThrough) {
    const char* const name = disk->name.c_str();
    uint32_t flags = OPEN_LOCK;
    if (writeThrough == DiskWriteThrough::Always ||
        ConfigDB_GetBool(false, "%s.writeThrough", name)) {
        flags |= OPEN_OBJLIB_FLAG4;
    }
    if (WantsUnbuffered(name)) {
        flags |= OPEN_DIRECT;
    }
    if (ConfigDB_GetBool(false, "%s.readOnlyNbd", name)) {
        flags |= OPEN_RDONLY;
    }
    if (Disk_IsIDE(disk) ? ConfigDB_GetBool(false, "%s.hostedEmulation", name)
                         : ConfigDB_GetBool(false, "scsi%d.hostedEmulation", disk->bus)) {
        flags |= OPEN_HOSTED_IO;
    }
    if (Disk_IsShared(disk)) {
        flags |= OPEN_NO_RDONLY_PARENTS | (disk->filtersDeferred ? uint32_t{OPEN_NOFILTERS} : 0);
    }
    if (readyToNativeSnapshot != 0 && (flags & (OPEN_RDONLY | OPEN_NO_RDONLY_PARENTS)) == 0) {
        flags |= OPEN_FIRST_PARENT_RW;
    }
    return flags;
}

DiskLibError OpenUnderRedoLog(Opening* opening) {
    DiskBacking& backing = opening->backing;
    if (!backing.redoLog.empty()) {
        opening->path = backing.redoLog;
        return Disk_OpenWithRetries(opening->path, opening->flags | OPEN_PARENT, &opening->chain);
    }
    DiskLibError error = Disk_OpenWithRetries(
        opening->path, (opening->flags & ~OPEN_FIRST_PARENT_RW) | OPEN_PARENT | OPEN_RDONLY,
        &opening->chain);
    if (!DiskLib_Failed(error)) {
        error = DiskCreateRedoLog(opening->flags, DiskRedoPlace::WorkingDirectory, &opening->path,
                                  &opening->chain);
    }
    if (!DiskLib_Failed(error)) {
        opening->madeRedoLog = true;
        backing.redoLog = opening->path;
        ConfigDB_SetString(backing.redoLog.c_str(), "%s.redo", opening->Name());
        // What changes now will be gone, and its epochs are used again: a backup of this time must
        // not pass for one of the disk.
        if ((opening->flags & OPEN_RDONLY) == 0 &&
            DiskLib_BlockTrackIsActive(opening->chain.get())) {
            error = DiskLib_BlockTrackReset(opening->chain.get());
        }
    }
    return error;
}

// Fails where there is nothing to consolidate.
DiskLibError OpenForConsolidation(Opening* opening) {
    DiskHandle* const disk = opening->disk;
    if (disk->consolidation == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLibHandle* chain;
    const DiskLibError error =
        Snapshot_WorkItemOpenDisk(*disk->consolidation, opening->flags, &chain);
    opening->chain.reset(chain);
    disk->consolidationError = error;
    if (DiskLib_Failed(error)) {
        Log("DISK: Failed to open disk for consolidate '%s' : %s (%d)\n", opening->path.c_str(),
            DiskLib_Err2String(error), error);
    }
    return error;
}

// A disk into which a consolidation was merging must not be written before that has been resumed.
DiskLibError DiskConsolidateBranchIfNeeded(Opening* opening) {
    std::optional<std::string> text;
    DiskLibError error =
        DiskLib_DBGetStrict(opening->chain.get(), "resumeConsolidateSector", &text);
    if (DiskLib_Failed(error)) {
        Log("DISK: %s: Failed to get DDB_RESUME_SECTOR. Error was '%s' (%d).\n", __func__,
            DiskLib_Err2String(error), error);
        return error;
    }
    uint64_t sector = 0;
    if (!text || !StrUtil_ParseUint64(&sector, *text) || sector == 0) {
        return DISKLIB_SUCCESS;
    }
    error = DiskCreateRedoLog(opening->flags, DiskRedoPlace::WithParent, &opening->path,
                              &opening->chain);
    if (error == DISKLIB_TOOMANYREDO) {
        return DISKLIB_SUCCESS;  // the first write makes the consolidation begin anew
    }
    if (!DiskLib_Failed(error)) {
        ConfigDB_SetString(opening->path.c_str(), "%s.fileName", opening->Name());
    }
    return error;
}

DiskLibError OpenChain(Opening* opening) {
    const DiskMode mode = opening->backing.mode;
    DiskLibError error;
    opening->path = opening->backing.fileName;
    if (mode == DiskMode::Persistent || mode == DiskMode::IndependentPersistent) {
        error = OpenForConsolidation(opening);
        if (DiskLib_Failed(error)) {
            error =
                Disk_OpenWithRetries(opening->path, opening->flags | OPEN_PARENT, &opening->chain);
        }
    } else if (mode == DiskMode::IndependentNonPersistent) {
        error = OpenUnderRedoLog(opening);
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.legacyModeInNewVM)Invalid %s.mode Cannot use legacy disk "
            "modes (undoable, append, nonpersistent) in new VM.\n",
            opening->disk->name.c_str());
        error = DISKLIB_INVAL;
    }
    if (!DiskLib_Failed(error)) {
        error = DiskConsolidateBranchIfNeeded(opening);
    }
    return DiskLib_Failed(error) ? error : DiskLib_GetInfo(opening->chain.get(), &opening->info);
}

// ---- Whether the machine can use it ------------------------------------------------------------

void AdviseOnChain(const Opening& opening) {
    const DiskLibInfo& info = opening.info;
    const ExclLockScope scope(DiskGetDialogLock());
    if (info.createType == DISKLIB_TYPE_PARTITIONED_DEVICE) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.disk.boot.partitioned)A raw disk has been detected.\nVirtual disks "
                 "representing raw devices cache the partition table and bootloader, and will not "
                 "reflect any updates to those parts of the underlying disk. Recreate the virtual "
                 "disk if the partition tables or bootloader change.");
    }
    const int32_t maxLinks = ConfigDB_GetInt32(100, "disk.maxNumLinks");
    if (int64_t{info.numLinks} > maxLinks) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.disklib.numLinksInfo.ws)This virtual machine has more than %d redo logs "
            "in a single branch of its snapshot tree. If you take more snapshots of this virtual "
            "machine in this branch, the guest operating system might not boot again. You can "
            "delete some snapshots or clone the virtual machine.",
            maxLinks);
    }
    // A descriptor has room for the keys of some 36 links.
    constexpr uint32_t kManyEncryptedLinks = 25;
    if (info.hasDataKeys && info.numLinks > kManyEncryptedLinks) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.disk.manyEncryptedLinks)The encrypted disk '%s' builds on %u snapshots, "
            "and there is room for only a few more. Delete some snapshots before you take others.",
            opening.path.c_str(), info.numLinks - 1);
    }
}

DiskLibError CheckChain(Opening* opening) {
    constexpr uint64_t kBusLogicMaxSectors = UINT32_MAX;
    const DiskHandle* const disk = opening->disk;
    const DiskLibInfo& info = opening->info;
    const char* const path = opening->path.c_str();
    AdviseOnChain(*opening);
    // Disks that others build on are marked as not to be deleted.
    if ((opening->flags & OPEN_RDONLY) == 0 && !info.deletable &&
        !ConfigDB_GetBool(false, "disk.writableNonDeletable")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disklib.readOnly)Disk '%s' cannot be opened for writing. It might be "
            "shared with some other VM.",
            path);
        return DISKLIB_OPENRDONLY;
    }
    if (disk->adapterType == DISK_ADAPTER_BUSLOGIC && info.capacity > kBusLogicMaxSectors) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disklib.bigdiskOnBuslogic)Disks of size >= 2TB are not supported on "
            "buslogic adapters. Use a different adapter type for such disks.");
    } else if (info.numLinks > 1 && Disk_IsOnSharedBus(disk)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disklib.clusterConf)Cannot open snapshot disk '%s' with busShared as "
            "virtual or shared.",
            path);
    } else if (info.numLinks > 1 && Disk_IsShared(disk)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disklib.sharedDiskConf)Cannot open snapshot disk '%s' as a shared disk.",
            path);
    } else if ((info.hasDataKeys || info.encryptedDescriptor) && !ConfigDB_IsEncrypted()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.configEncrypted)Encrypted disk '%s' cannot be configured to an "
            "unencrypted virtual machine.",
            path);
    } else {
        return DISKLIB_SUCCESS;
    }
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError TakeSectorSizes(Opening* opening) {
    constexpr uint32_t kAdvancedFormat = 4096;
    DiskHandle* const disk = opening->disk;
    const char* const path = opening->path.c_str();
    const uint64_t bytes = opening->info.capacity * DISKLIB_SECTOR_SIZE;
    const uint32_t logical = opening->info.logicalSectorSize;
    uint32_t physical = opening->info.physicalSectorSize;
    if (bytes == 0 || !SectorFormat_IsValid(bytes, logical, physical)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.unsupportedSectorSizeInfo)Disk at %s has unsupported capacity (%lu "
            "bytes), logical (%u) and physical (%u) sector size combination.\n",
            path, bytes, logical, physical);
        return DISKLIB_INVAL;
    }
    if (ConfigDB_GetBool(false, "%s.emulate512e", opening->Name())) {
        if (logical != DISKLIB_SECTOR_SIZE) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.disk.cannotEmulate512e)Disk at %s cannot emulate 512e with %u bytes "
                "logical sector size and %lu bytes capacity.\n",
                path, logical, bytes);
            return DISKLIB_INVAL;
        }
        if (physical != kAdvancedFormat) {
            Log("Overriding physical sector size (%u bytes) to 4K to emulate 512e for disk at "
                "%s.\n",
                physical, path);
        }
        physical = kAdvancedFormat;
    }
    disk->logicalSectorSize = logical;
    disk->physicalSectorSize = physical;
    disk->logicalToDiskLibSectorShift =
        static_cast<uint8_t>(std::countr_zero(logical / DISKLIB_SECTOR_SIZE));
    disk->capacity = opening->info.capacity >> disk->logicalToDiskLibSectorShift;
    return DISKLIB_SUCCESS;
}

DiskLibError AdviseOnRemoteFiles(Opening* opening) {
    const CheckpointMode mode = Checkpoint_GetMode();
    if (mode == CHECKPOINT_MODE_SAVING || mode == CHECKPOINT_MODE_CONTINUE_SYNC ||
        DiskLib_CreateTypeIsDeviceBacked(opening->info.topCreateType) ||
        !File_IsRemote(opening->path)) {
        return DISKLIB_SUCCESS;
    }
    const ExclLockScope scope(DiskGetDialogLock());
    MsgHintAnswer answer;
    if (opening->backing.redoLog.empty()) {
        answer = Msg_Hint(
            MsgHintType::OkCancel,
            "@&!*@*@(msg.nfsmounted.persistent)Product %s is running with a disk file %s on a "
            "remote file system. Consequently, disk writes might be much slower than writes to a "
            "disk stored on a local file system. You can improve performance by copying your disk "
            "file to a local file system.\nClick OK to continue or Cancel to cancel.\n",
            ProductState_GetName(), opening->path.c_str());
    } else {
        answer = Msg_Hint(
            MsgHintType::OkCancel,
            "@&!*@*@(msg.nfsmounted.undoable)Your virtual machine is running with a snapshot. The "
            "snapshot files are located on a remote file system, which slows virtual machine "
            "performance. To improve performance, store the files on the %s host.\nTo change the "
            "location of snapshot files, choose %s > %s > %s > %s. Then under %s, select a "
            "location for the files.\nIf you change the location of the snapshot files, any "
            "changes made in the virtual machine since you last took a snapshot are lost. Make "
            "sure that you remove the snapshot before you change the location of these "
            "files.\nSelect %s to continue or %s to cancel.\n",
            ProductState_GetName(), Label("@&!*@*@(button.vmMenu.notApple)VM").c_str(),
            Label("@&!*@*@(button.settings)Settings").c_str(),
            Label("@&!*@*@(button.configEd.options)Options").c_str(),
            Label("@&!*@*@(button.configEd.options.general)General").c_str(),
            Label("@&!*@*@(button.configEd.options.general.workingDir)Working Directory").c_str(),
            Label(Msg_OKCancelButtons[0]).c_str(), Label(Msg_OKCancelButtons[1]).c_str());
    }
    return answer == MsgHintAnswer::Cancel ? DISKLIB_CANCELLED : DISKLIB_SUCCESS;
}

// ---- Describing it -----------------------------------------------------------------------------

// False when the disk has none stored.
bool FitCylinders(DiskGeometry* geometry, uint64_t capacity) {
    if (geometry->heads == 0 || geometry->sectors == 0) {
        return false;
    }
    geometry->cylinders = static_cast<uint32_t>(
        std::min<uint64_t>(capacity / geometry->heads / geometry->sectors, UINT32_MAX));
    return true;
}

void DiskGetGeometry(DiskHandle* disk) {
    const DiskLibError error =
        DiskLib_GetGeometry(disk->diskLib, DiskLibGeometryKind::Physical, &disk->geometry);
    if (DiskLib_Failed(error)) {
        Log("DiskDDB: Could not retrieve physical geometry: %s.\n", DiskLib_Err2String(error));
    }
    if (!FitCylinders(&disk->geometry, disk->capacity)) {
        DiskGeo_Compute(DISKLIB_ADAPTER_LSILOGIC, disk->capacity, &disk->geometry);
    }
    DiskLib_GetGeometry(disk->diskLib, DiskLibGeometryKind::Bios, &disk->biosGeometry);
    if (FitCylinders(&disk->biosGeometry, disk->capacity)) {
        return;
    }
    Log("%s: Reading of disk partition table\n", __func__);
    disk->biosGeometry = {};
    const HeapPtr<uint8_t> sector(static_cast<uint8_t*>(
        aligned_alloc(kPageSize, std::max<size_t>(disk->logicalSectorSize, kPageSize))));
    if (sector != nullptr &&
        !DiskLib_Failed(DiskLib_Read(
            disk->diskLib, 0, disk->logicalSectorSize / DISKLIB_SECTOR_SIZE, sector.get()))) {
        static_cast<void>(
            DiskGeo_GuessFromPartitionTable(sector.get(), disk->capacity, &disk->biosGeometry));
    }
}

void OverrideBiosGeometry(DiskHandle* disk) {
    const auto text = ConfigDB_GetString(nullptr, "%s.biosGeometry", disk->name.c_str());
    if (!text) {
        return;
    }
    int cylinders, heads, sectors;
    if (sscanf(text->c_str(), "%d/%d/%d", &cylinders, &heads, &sectors) == 3 && cylinders > 0 &&
        heads > 0 && sectors > 0) {
        disk->biosGeometry = {static_cast<uint32_t>(cylinders), static_cast<uint32_t>(heads),
                              static_cast<uint32_t>(sectors)};
        return;
    }
    const ExclLockScope scope(DiskGetDialogLock());
    Msg_AppendAndPost(MsgSeverity::Warning,
                      "@&!*@*@(msg.disk.badBiosGeometry)Incorrect biosGeometry ('%s') for disk "
                      "'%s'.\n",
                      text->c_str(), disk->name.c_str());
}

void TakeUUID(DiskHandle* disk) {
    std::optional<UUID> uuid =
        UUID_ParseSpaced(*ConfigDB_GetString("", "%s.uuid", disk->name.c_str()));
    const bool exposed =
        uuid || ConfigDB_GetBool(false, "disk.EnableUUID") ||
        (HWVersionQEV_ConfigGetBool("disk.uuidPossible") &&
         (Disk_IsOnSharedBus(disk) || GuestOS_ConfigGetBool("disk.EnableUUIDHW7")));
    std::optional<std::string> stored;
    if (!uuid && !DiskLib_Failed(DiskLib_DBGetStrict(disk->diskLib, "uuid", &stored)) && stored) {
        uuid = UUID_ParseSpaced(*stored);
    }
    if (!uuid) {
        disk->uuidState = DiskUUIDState::None;
        Log("DISK: Disk '%s' has no UUID\n", disk->fileName.c_str());
        return;
    }
    disk->uuid = *uuid;
    disk->uuidState = exposed ? DiskUUIDState::Exposed : DiskUUIDState::Hidden;
    Log("DISK: Disk '%s' has UUID '%s'\n", disk->fileName.c_str(),
        UUID_FormatSpaced(*uuid).c_str());
}

bool MayGuestShrink(const DiskLibInfo& info) {
    if (info.numLinks == 1 && info.parentFileNameHint.empty()) {
        return DiskLib_CreateTypeMayShrink(info.createType);
    }
    return HWVersionQEV_ConfigGetBool("disk.canShrinkRedo") &&
           ConfigDB_GetBool(false, "disk.shrinkredo") &&
           DiskLib_CreateTypeMayShrinkRedo(info.createType);
}

void Adopt(Opening* opening) {
    DiskHandle* const disk = opening->disk;
    const DiskLibInfo& info = opening->info;
    disk->diskLib = opening->chain.release();
    disk->fileName = opening->path;
    disk->hasDigest = !info.digestFileName.empty();
    disk->encrypted = info.hasDataKeys || info.encryptedDescriptor;
    disk->canShrink = MayGuestShrink(info);
    disk->isShrinkable = DiskLib_CreateTypeHas(info.createType, DISKLIB_HAS_ALLOCATION_MAP);
    disk->synchronous = ConfigDB_GetBool(false, "hard-disk.synchronous");
    disk->pacing.asyncTimeoutMs =
        static_cast<uint32_t>(std::max(ConfigDB_GetInt32(200, "hard-disk.asyncTimeout"), 0));
    disk->dirty = true;
    DiskGetGeometry(disk);
    TakeUUID(disk);
    Log("DISK: OPEN '%s' Geo (%d/%d/%d) BIOS Geo (%d/%d/%d)\n", disk->fileName.c_str(),
        disk->geometry.cylinders, disk->geometry.heads, disk->geometry.sectors,
        disk->biosGeometry.cylinders, disk->biosGeometry.heads, disk->biosGeometry.sectors);
    OverrideBiosGeometry(disk);
    DiskUpdateChangeTracking(disk);
    if (ConfigDB_GetBool(false, "%s.lazy", opening->Name())) {
        DiskLib_SetIOMode(disk->diskLib, DISKLIB_IO_BIG_JOB);
    }
}

void GiveUp(Opening* opening, DiskLibError error) {
    const DiskBacking& backing = opening->backing;
    opening->disk->openError = error;
    opening->chain.reset();
    if (opening->madeRedoLog) {
        static_cast<void>(DiskUnlink(backing.redoLog));
        ConfigDB_SetString("", "%s.redo", opening->Name());
    }
    Msg_AppendString(DiskLib_Err2MsgString(error));
    if (DiskIsNonPersistent(backing.mode) && !backing.redoLog.empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.noBackEnd2)Cannot open either the disk '%s' or the redo log '%s'.\n",
            backing.fileName.c_str(), backing.redoLog.c_str());
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.noBackEnd)Cannot open the disk '%s' or one of the snapshot disks it "
            "depends on.\n",
            backing.fileName.c_str());
    }
}

bool IsOnSSD(const std::string& path) {
    if (File_IsRemote(path)) {
        return false;
    }
    const std::optional<std::string> device = File_GetBlockDevice(path);
    if (!device) {
        Log("DISK:%s: Failed to retrieve file system ID:(%s)\n", "DiskCheckIfExtentsOnSSD",
            path.c_str());
    }
    return device && Util_IsPhysicalSSD(*device);
}

}  // namespace

bool DiskDDB(DiskHandle* disk, DiskWriteThrough writeThrough) {
    const char* const name = disk->name.c_str();
    std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(disk->name);
    if (!backing) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.notConfigured2)Failed to configure disk '%s'. The virtual machine "
            "cannot be powered on with an unconfigured disk.\n",
            name);
        return false;
    }
    if (!DiskSettleOldRedoLog(disk->name, &*backing)) {
        return false;
    }
    if (backing->redoLog.empty()) {
        ConfigDB_SetString("", "%s.redo", name);
    }
    Log("DISK: OPEN %s '%s' %s R[%s]\n", name, backing->fileName.c_str(),
        DiskGetModeName(backing->mode).c_str(), backing->redoLog.c_str());

    Opening opening = {
        .disk = disk, .backing = *backing, .flags = GetOpenFlags(disk, writeThrough)};
    for (const auto step : {OpenChain, CheckChain, TakeSectorSizes, AdviseOnRemoteFiles}) {
        if (const DiskLibError error = step(&opening); DiskLib_Failed(error)) {
            GiveUp(&opening, error);
            return false;
        }
    }
    Adopt(&opening);
    return true;
}

void DiskUpdateChangeTracking(DiskHandle* disk) {
    const char* const path = disk->fileName.c_str();
    const bool wanted = Disk_IsChangeTrackingEnabled(disk);
    if (disk->filtersDeferred || wanted == DiskLib_BlockTrackIsActive(disk->diskLib)) {
        return;
    }
    const DiskLibError error = wanted ? DiskLib_BlockTrackActivate(disk->diskLib)
                                      : DiskLib_BlockTrackDeactivate(disk->diskLib);
    if (!DiskLib_Failed(error)) {
        Log("DISK: Change tracking for disk '%s' is now %s.\n", path,
            wanted ? "enabled" : "disabled");
    } else if (!wanted) {
        Log("DISK: Could not disable change tracking for disk '%s': %s.\n", path,
            DiskLib_Err2String(error));
    } else if (error == DiskLib_MakeErrorFromChangeTracker(CHANGETRACK_LEGACYDISK)) {
        Log("DISK: Tracking for disk '%s' is enabled in VM configuration, but disk is not "
            "trackable. Disabling tracking in VM configuration.\n",
            path);
        ConfigDB_SetBool(false, "%s.ctkEnabled", disk->name.c_str());
    } else {
        Log("DISK: Could not activate change tracking for disk '%s': %s. Tracking will remain "
            "disabled for this disk.\n",
            path, DiskLib_Err2String(error));
    }
}

// A link's extents lie beside its descriptor, unless they are a disk of the host.
void DiskAutoDetectVirtualSSD(DiskHandle* disk) {
    DiskLibInfo info;
    if (const DiskLibError error = DiskLib_GetInfo(disk->diskLib, &info); DiskLib_Failed(error)) {
        Log("DISK:%s: Failed to get disk info. Reason: %s.\n", __func__, DiskLib_Err2String(error));
        disk->extentsOnSSD = false;
    } else if (!info.deviceName.empty()) {
        disk->extentsOnSSD = Util_IsPhysicalSSD(info.deviceName);
    } else {
        disk->extentsOnSSD = std::ranges::all_of(info.linkFileNames, IsOnSSD);
    }
    const int32_t setting = ConfigDB_GetTriState(-1, "%s.virtualSSD", disk->name.c_str());
    disk->virtualSSD = HWVersionQEV_ConfigGetBool("disk.enableVirtualSSD") &&
                       (setting == -1 ? disk->extentsOnSSD : setting == 1);
    if (disk->virtualSSD) {
        Log("DISK: %s:  Disk '%s' identified as Virtual SSD device.\n", "DiskConfigureVirtualSSD",
            disk->name.c_str());
    }
}

DiskLibError Disk_Close(DiskHandle* disk) {
    if (!Disk_IsOpen(disk)) {
        return DISKLIB_SUCCESS;
    }
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING) {
        const DiskLibError error = DiskLib_GetCID(disk->diskLib, &disk->contentID);
        if (DiskLib_Failed(error)) {
            Log("%s: Unable to get ContentID of disk: %s\n", __func__, DiskLib_Err2String(error));
            disk->contentID = 0;
        }
    }
    Log("Closing disk '%s'\n", disk->name.c_str());
    DiskUpdateChangeTracking(disk);
    // After this, closing writes nothing but the disk's own records.
    const DiskLibError syncError = DiskLib_Sync(disk->diskLib);
    disk->hasLostWrites |= DiskLib_Failed(syncError);
    const DiskLibError error =
        DiskLib_FirstError(syncError, DiskLib_Close(std::exchange(disk->diskLib, nullptr)));
    if (DiskLib_Failed(error)) {
        Warning("DISK: Failed to close '%s': %s (%d).\n", disk->fileName.c_str(),
                DiskLib_Err2String(error), error);
    }
    disk->fileName.clear();
    disk->dirty = true;
    return error;
}
