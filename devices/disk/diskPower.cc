// The disks in the power cycle: "DiskEarly" creates the handles, "Disk" opens them, and each powers
// off as a device.
#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "devices/cdrom/cdromDevice.h"
#include "devices/cdrom/remoteCdrom.h"
#include "devices/disk/diskInt.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/snapshot/dependents.h"
#include "lib/snapshot/snapshot.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/workerLib/workerLib.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/led.h"
#include "qev/main/statusMessages.h"
#include "qev/main/vm.h"
#include "zorad/modules/Disk.h"

namespace {

constexpr uint32_t kOpenThreads = 16;
// One second. CheckDevice refuses an IDE device that is configured with a longer minimum time.
constexpr int32_t kMaxVirtualDelayUs = 1'000'000;
// The values are positions in Msg_YesNoButtons, in which form MsgQuestion takes its default and
// gives its answer.
enum YesNo : unsigned { kYes = 0, kNo = 1 };

// "DiskEarlyDevice", which powers off after all disks.
struct DiskLayer : Device {
    using Device::Device;

    // Handles are registered behind it, so that those added later keep their place in the order.
    Device* insertionPoint = nullptr;
    // Exists only while RunInParallel has jobs under way, and keeps their questions to the user
    // apart. At other times it is null.
    std::unique_ptr<MXUserExclLock> dialogLock;
    // Atomic because the jobs of RunInParallel set and read it from several threads. Once it is
    // set, DiskConfigure asks no more questions and the serial loop in OpenAll ends.
    std::atomic<bool> anyOpenFailed = false;
    bool mustDelay = false;
    // Names separated by commas, gathered by NoteFragmentation as the disks close and shown once
    // by PowerOffLayer.
    std::string fragmentedDisks;  // for the user
};
// Set by DiskEarly and null again from PowerOffLayer on.
DiskLayer* layer = nullptr;

// ---- Power-off ---------------------------------------------------------------------------------

void NoteFragmentation(const DiskHandle* disk, bool isTemporary) {
    // Asks the open disk for its counters, so CloseForGood has to call this before Disk_Close.
    DiskLibInfo info;
    if (DiskLib_Failed(DiskLib_GetInfo(disk->diskLib, &info))) {
        return;
    }
    // Added as doubles, so that two large counters can't overflow. With 30000 merged and 20000
    // split, the share is 20000 * 100 / 50000 = 40%, which just reaches the default limit below; a
    // disk without any I/O gets 0 instead of a division by zero.
    const double pieces = static_cast<double>(info.numMergedIOs) + info.numSplitIOs;
    const double percent = pieces == 0 ? 0 : info.numSplitIOs * 100.0 / pieces;
    Log("%s: numIOs = %d numMergedIOs = %d numSplitIOs = %d (%4.1f%%)\n", disk->name.c_str(),
        info.numIOs, info.numMergedIOs, info.numSplitIOs, percent);
    // Both limits must be reached, since a high share says little after a few requests. Disks
    // whose changes are thrown away and disks on an SSD are logged but not reported to the user.
    if (!isTemporary && !disk->extentsOnSSD &&
        int64_t{info.numIOs} >= ConfigDB_GetInt32(50000, "disk.fragment.minNumIOs") &&
        percent >= ConfigDB_GetInt32(40, "disk.fragment.minPercentage")) {
        layer->fragmentedDisks += (layer->fragmentedDisks.empty() ? "" : ", ") + disk->name;
    }
}

// A disk that a suspend has closed doesn't come here, and keeps its redo log for the resume. So
// does one whose resume has failed.
void CloseForGood(DiskHandle* disk) {
    const char* const name = disk->name.c_str();
    // Without a configured backing the disk counts as one to keep, and nothing is deleted.
    const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(disk->name);
    const bool isTemporary = backing && DiskIsNonPersistent(backing->mode);
    NoteFragmentation(disk, isTemporary);
    Disk_Close(disk);
    // The redo log goes only if the mode is non-persistent, a log is configured and the machine
    // was reported as powered on. After a power-on that failed before that point, the log stays.
    if (!isTemporary || backing->redoLog.empty() || !theCurrentVM->reportedPoweredOn) {
        return;
    }
    // Comes after Disk_Close, when the disk no longer has the file open. A failure is only logged,
    // and the entry in the configuration is cleared all the same.
    if (const DiskLibError error = DiskUnlink(backing->redoLog); DiskLib_Failed(error)) {
        Log("DISK: Failed to unlink '%s' : %s (%d)\n", backing->redoLog.c_str(),
            DiskLib_Err2String(error), error);
    }
    ConfigDB_SetString("", "%s.redo", name);
    // Written at once, so that the stored configuration doesn't go on naming the deleted log.
    ConfigDB_WriteConfig();
}

void PowerOffDisk(Device* device) {
    auto* const disk = static_cast<DiskHandle*>(device);
    // Jobs are stopped and the adapter is detached before the drain, which then has only the
    // requests already under way to wait for.
    DiskClassStopJobsOn(disk);
    HBACommon_DetachDisk(disk);
    // A CD-ROM drive is drained whether or not it is open. A hard disk that is closed, as after a
    // suspend, has nothing to drain and skips CloseForGood too.
    if (Disk_IsOpen(disk) || Disk_IsCDROM(disk)) {
        const int status = VUI_AddStatusMessage(
            "@&!*@*@(msg.disk.powerOff.syncing)Syncing disk '%s' for power off.",
            disk->name.c_str());
        Disk_DrainIO(disk);
        VUI_RemoveStatusMessage(status);
    }
    if (Disk_IsCDROM(disk)) {
        CDROMDevice_Close(disk);
    } else if (Disk_IsOpen(disk)) {
        CloseForGood(disk);
    }
    // Has to follow the drain, because a request that finishes there can leave a delayed
    // continuation or an armed watchdog behind.
    DiskStopPacing(disk);
    LED_Destroy(disk->led);
    // Walks along the pointers to the handles rather than the handles, so that the head of the
    // list needs no case of its own. The loop has no check for the end: the disk must be on the
    // list, where DiskNewHandle puts it before registering the device.
    DiskHandle** link = &theCurrentVM->disks;
    while (*link != disk) {
        link = &(*link)->next;
    }
    *link = disk->next;
    BlockPool_Destroy(&disk->requestPool);
    Device_DefaultPowerOff(disk);
}

void DoPeriodicWork(void*) { DiskLib_RestoreIOModeAll(); }

void PowerOffLayer(Device*) {
    // Harmless if OpenDisks never got as far as adding the callback. Function and data must be the
    // same as in its Poll_CallbackRTime call.
    Poll_CallbackRemoveRTime(DoPeriodicWork, nullptr, true);
    DiskClassForgetJobs();
    DiskStopFlushing();
    DiskForgetRoom();
    // The disks have powered off by now, so the list of names is complete.
    if (!layer->fragmentedDisks.empty()) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.disk.fragmented.low)A fragmented virtual disk is affecting the "
                 "virtual machine's performance. Defragment the following virtual disk(s): %s.\n"
                 "Power off the virtual machine, select the virtual disk in Virtual Machine "
                 "Settings, then click Defragment.\n",
                 layer->fragmentedDisks.c_str());
    }
    Disk_SetBogusMBR(false);
    // The pointer is cleared before the device goes, so that DiskGetDialogLock gives null from
    // here on.
    Device_DefaultPowerOff(std::exchange(layer, nullptr));
}

DeviceConnectResult ConnectCDROM(Device* device, bool on) {
    auto* const disk = static_cast<DiskHandle*>(device);
    const DeviceConnectResult result =
        on ? CDROMDevice_Connect(disk) : CDROMDevice_Disconnect(disk);
    // Other results leave the LED as it was, so it shows a change only once that is complete.
    // DiskNewHandle starts it disabled.
    if (result == DEVICE_CONNECT_DONE) {
        LED_SetEnabled(disk->led, on);
    }
    return result;
}

DeviceConnectResult ConnectRemoteCDROM(Device* device, bool on) {
    auto* const disk = static_cast<DiskHandle*>(device);
    const DeviceConnectResult result = RemoteCDROMQEV_ConnectCallback(disk, on);
    if (result == DEVICE_CONNECT_DONE) {
        LED_SetEnabled(disk->led, on);
    }
    return result;
}

constexpr DeviceOps kLayerOps = {.powerOff = PowerOffLayer};
constexpr DeviceOps kHardDiskOps = {.powerOff = PowerOffDisk};
// Shares PowerOffDisk with the hard disks; that function tells the two kinds apart with
// Disk_IsCDROM.
constexpr DeviceOps kCDROMOps = {
    .powerOff = PowerOffDisk,
    .connect = ConnectCDROM,
    .connectAux = ConnectRemoteCDROM,
    .remoteData =
        [](Device* device, uint32_t, std::span<const uint8_t> message) {
            RemoteCDROMQEV_Callback(static_cast<DiskHandle*>(device), message);
            return 0;
        },
};

// ---- Opening -----------------------------------------------------------------------------------

// Files that are to stay as they are (Snapshot_GetNeededDisks). It changes with every snapshot.
using NeededFiles = std::map<std::string, std::string>;

NeededFiles GetNeededFiles() {
    NeededFiles needed;
    // A machine without snapshots is no error worth logging. After other errors too, the map is
    // used as it is, and the disks are still opened.
    const SnapshotError error = Snapshot_GetNeededDisks(
        {ConfigDB_GetConfigFilePath().value_or(""), ConfigDB_GetKeyLocator()}, &needed);
    if (error.Failed() && error.type != SNAPSHOT_E_NOTFOUND) {
        Log("DISK: Can't tell which files snapshots need: %s.\n", Snapshot_Err2String(error));
    }
    return needed;
}

// Main thread.
std::string& writableSnapshotFile = *new std::string;

// Another machine's disk, as one that is to be rescued. The machine's own redo log is settled
// later.
bool MayWriteForOthers(const std::string& path, const std::string& redoLog) {
    const std::string own = File_FullPath(ConfigDB_GetConfigFilePath().value_or("")).value_or("");
    std::vector<std::string> machines = Snapshot_FindMachinesOf(path, {});
    // This machine's own use of the file doesn't count against it; the files that its own
    // snapshots need are in NeededFiles.
    std::erase(machines, own);
    const std::string dependent = Snapshot_FindDependentOf(
        path, machines, SnapshotDependents::WithData, File_FullPath(redoLog).value_or(redoLog));
    // Only appends the message; the caller passes the refusal on and the message with it.
    if (!dependent.empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.neededByOthers)The disk '%s' builds on the file '%s', as after a "
            "snapshot, and would be lost with the first write to it. To see the disk's newest "
            "state, use that disk, or copy the file. If nobody needs the disk any more, delete "
            "it.\n",
            dependent.c_str(), path.c_str());
    }
    return dependent.empty();
}

// A disk that was unplugged comes back under the name that it had before a snapshot, say. With the
// first write, all that builds on the file would be lost.
bool MayWriteFile(const DiskHandle* disk, const NeededFiles& needed) {
    const char* const name = disk->name.c_str();
    const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(disk->name);
    if (!backing) {
        Msg_Reset(false);
        return true;  // DiskDDB fails for the same reason, and tells it
    }
    // The check protects the configured file from writes. A non-persistent disk has a redo log for
    // them, and a disk marked readOnlyNbd is exempt as well.
    if (DiskIsNonPersistent(backing->mode) || ConfigDB_GetBool(false, "%s.readOnlyNbd", name)) {
        return true;
    }
    // The lookup and the comparison with writableSnapshotFile work on full paths, so a relative
    // name would be missed. If the path can't be resolved, the name is used as configured.
    const std::string path = File_FullPath(backing->fileName).value_or(backing->fileName);
    const auto file = needed.find(path);
    // The one file named through Disk_SetWritableSnapshotFile is exempt even if a snapshot needs
    // it. A path that is no regular file passes too.
    if (path == writableSnapshotFile || !File_IsFile(path)) {
        return true;
    }
    // Not needed by this machine's snapshots, but another machine may still build on the file.
    if (file == needed.end()) {
        return MayWriteForOthers(path, backing->redoLog);
    }
    Log("DISK: %s: '%s' is needed as it is, newest file '%s'.\n", name, file->first.c_str(),
        file->second.c_str());
    // An empty second name means that no newer file is known to point the user to, so the advice
    // is to revert or copy. Otherwise the message names the newest file.
    if (file->second.empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.neededBySnapshot)The file '%s' belongs to a snapshot and cannot be "
            "written to. To use the disk as it was then, revert to the snapshot, or copy the "
            "file.\n",
            file->first.c_str());
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.notNewestFile)The file '%s' holds an earlier state of the disk and "
            "cannot be written to. The disk's newest file is '%s'.\n",
            file->first.c_str(), file->second.c_str());
    }
    return false;
}

// True also for a disk that stays closed because the user does without it.
bool DiskConfigure(DiskHandle* disk, DiskWriteThrough writeThrough, const NeededFiles& needed) {
    // The order matters: DiskDDB isn't called for a file that must not be written to.
    if (MayWriteFile(disk, needed) && DiskDDB(disk, writeThrough)) {
        DiskAutoDetectVirtualSSD(disk);
        return true;
    }
    // Held across the question, so that jobs running side by side don't put two dialogs up at
    // once.
    const ExclLockScope scope(DiskGetDialogLock());
    // After another disk has failed, the power-on fails whatever the user answers here, so there
    // is no point in asking.
    if (layer->anyOpenFailed || !ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk")) {
        return false;
    }
    const MsgList reasons = Msg_PeekList();
    if (MsgQuestion(Msg_YesNoButtons, kYes,
                    "@&!*@*@(msg.disk.notConfigured)Failed to configure disk '%s'. Do you wish to "
                    "continue with this disk disabled?\n",
                    disk->name.c_str()) == kYes) {
        // The failure has been accepted, so its messages must not turn up with a later one. The
        // disk stays closed, and OpenAll removes it.
        Msg_Reset(false);
        return true;
    }
    for (const MsgList_Message& message : reasons.messages) {  // the question has used them up
        Msg_AppendMsgList({{message}});
    }
    return false;
}

// Compares with the disks that were created earlier.
bool CheckUniqueUUID(const DiskHandle* disk) {
    // Only UUIDs that the guest can see matter here, and the configuration can switch the check
    // off.
    if (disk->uuidState != DiskUUIDState::Exposed || ConfigDB_GetBool(false, "disk.AllowDupUUID")) {
        return true;
    }
    // DiskNewHandle puts new handles at the head, so next leads to the older ones and no pair is
    // compared twice: of A, B and C, created in that order, C is compared with B and A, B with A,
    // and A with none.
    const DiskHandle* twin = disk->next;
    while (twin != nullptr &&
           (twin->uuidState != DiskUUIDState::Exposed || twin->uuid != disk->uuid)) {
        twin = twin->next;
    }
    const auto title = [](const DiskHandle* of) {
        // Both names belong to the handle, so the pointer stays valid after the lambda returns.
        return (of->fileName.empty() ? of->name : of->fileName).c_str();
    };
    // The question is asked only if there is a twin. No is the default, and only that answer
    // refuses the disk.
    if (twin == nullptr ||
        MsgQuestion(
            Msg_YesNoButtons, kNo,
            "@&!*@*@(msg.disk.duplicateUUID)Virtual disks \"%s\" and \"%s\" have the same "
            "UUID. Virtual disks with same UUID should not be assigned to a virtual machine "
            "because duplications can lead to problems when the guest boots. Make sure "
            "virtual disks have unique UUIDs. Do you want to continue?",
            title(disk), title(twin)) != kNo) {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.disk.duplicateUUID2)Virtual disks \"%s\" and \"%s\" have the same UUID.\n",
        title(disk), title(twin));
    return false;
}

// One disk's opening and its outcome. The map behind needed belongs to OpenAll and is shared by
// all jobs, which only read it. The messages are filled in only on failure.
struct OpenJob {
    DiskHandle* disk;
    const NeededFiles* needed;
    bool failed = false;
    MsgList messages;
};

void RunOpenJob(void* data) {
    auto* const job = static_cast<OpenJob*>(data);
    job->failed = !DiskConfigure(job->disk, DiskWriteThrough::AsConfigured, *job->needed);
    if (job->failed) {
        layer->anyOpenFailed = true;
        // Kept with the job, so that OpenAll can report the failures in the order of the disks,
        // not in the order in which the threads came to them.
        DiskTakeMessages(&job->messages);
    }
}

void RunInParallel(std::vector<OpenJob>* jobs) {
    // Created before the first job is dispatched, since DiskConfigure fetches it from the worker
    // threads.
    layer->dialogLock.reset(MXUser_CreateExclLock("diskAsyncOpenLock", kLastRankBeforeVMLock));
    WorkerGroup* const group = Worker_CreateGroup(kOpenThreads, 0, "Disk_EarlyPowerOn");
    {
        const DiskLockPause pause(VM_GetLock());  // which the jobs take to wait for their I/O
        // Each worker gets a pointer into the vector, which therefore must not grow or go away
        // before Worker_WaitGroup returns.
        for (OpenJob& job : *jobs) {
            Worker_Dispatch(group, Worker_NewTag(), RunOpenJob, &job, nullptr, nullptr);
        }
        Worker_WaitGroup(group);
    }
    Worker_FreeGroup(group);
    // No job is left that could hold the lock. With it null again, questions asked later, as for a
    // disk that is added, go without it.
    layer->dialogLock.reset();
}

// The messages of the first failure stay pending; those of the others are posted.
bool OpenAll() {
    const NeededFiles needed = GetNeededFiles();
    std::vector<OpenJob> jobs;
    Disk_ForEach([&](DiskHandle* disk) {
        if (Disk_IsHardDisk(disk) && !Disk_IsOpen(disk)) {
            // Inserting at the front reverses the order of the walk. As new handles go to the head
            // of the list, a walk along it gives jobs in the order of creation.
            jobs.insert(jobs.begin(), {disk, &needed});
        }
        return true;
    });
    // A single disk gains nothing from worker threads and is opened on this one.
    if (jobs.size() > 1 && ConfigDB_GetBool(true, "disk.asyncOpen")) {
        RunInParallel(&jobs);
    } else {
        // Stops after the first failure. The jobs that didn't run keep failed at false and are not
        // reported.
        for (size_t i = 0; i < jobs.size() && !layer->anyOpenFailed; i++) {
            RunOpenJob(&jobs[i]);
        }
    }
    // First by position, not by time, so the main message doesn't depend on which thread was
    // quicker.
    const auto first = std::ranges::find_if(jobs, &OpenJob::failed);
    if (first == jobs.end()) {
        // A job that succeeded with its disk still closed is one that the user chose to do
        // without. Such disks are removed only here, after all jobs have ended and none has
        // failed.
        for (const OpenJob& job : jobs) {
            if (!Disk_IsOpen(job.disk)) {
                Device_Remove(job.disk);
            }
        }
        return true;
    }
    for (const OpenJob& job : std::span(first + 1, jobs.end())) {
        if (job.failed) {
            Msg_PostMsgList(MsgSeverity::Error, job.messages);
        }
    }
    // The caller needs some reason to show, so a failure that left no message gets a general one.
    if (MsgList_HasMsg(first->messages)) {
        Msg_AppendMsgList(first->messages);
    } else {
        Msg_AppendFormatted("@&!*@*@(msg.disk.async.fail)Disk power on failed.\n");
    }
    return false;
}

bool MayBootRawDisk(const DiskHandle* disk) {
    constexpr uint32_t kDualBootPage = 128;
    // Only a disk of type rawDisk under one of these three guests gets the hint; a disk without a
    // deviceType entry counts as "disk".
    if (!GuestOS_IsOneOf(GuestOS_GetId(), {GUEST_OS_WIN2000, GUEST_OS_WINXP, GUEST_OS_WINXP_64}) ||
        !StrUtil_EqualsNoCase(*ConfigDB_GetString("disk", "%s.deviceType", disk->name.c_str()),
                              "rawDisk")) {
        return true;
    }
    // The hint refers to this page, so without a URL it is left out and the disk may boot.
    const std::optional<std::string> url = URL_Get(kDualBootPage, false);
    return !url ||
           Msg_Hint(
               MsgHintType::OkCancel,
               "@&!*@*@(msg.disk.rawacpi)If you are dual booting a native Windows installation, "
               "problems might occur while trying to boot your system in %s. For more "
               "information, see \"%s\".\nSelect %s to continue, %s to power off.\n",
               ProductState_GetName(), url->c_str(),
               Msg_LocalizeButtonLabel(Msg_OKCancelButtons[0]).c_str(),
               Msg_LocalizeButtonLabel(Msg_OKCancelButtons[1]).c_str()) != MsgHintAnswer::Cancel;
}

void CheckAdapterType(const DiskHandle* disk) {
    const char* const path = disk->fileName.c_str();
    std::optional<std::string> stored;
    DiskLibError error = DiskLib_DBGetStrict(disk->diskLib, "adapterType", &stored);
    if (DiskLib_Failed(error)) {
        Log("DISK: Cannot get adapter type from '%s' : %s (%d).\n", path, DiskLib_Err2String(error),
            error);
    }
    // Compares only IDE against everything else: "lsilogic" stored for a BusLogic disk passes,
    // while "ide" stored for a SCSI disk is a mismatch. A disk with no stored type passes as well.
    if (!stored || StrUtil_EqualsNoCase(*stored, "ide") == Disk_IsIDE(disk)) {
        return;
    }
    Log("DISK: AdapterType mismatch for '%s': disk was created for %s\n", path, stored->c_str());
    // By default a mismatch is only logged; the disk's database is changed only if the
    // configuration asks for it.
    if (!ConfigDB_GetBool(false, "disk.fixAdapter")) {
        return;
    }
    // Whatever is neither IDE nor BusLogic is recorded as "lsilogic".
    const char* const type = Disk_IsIDE(disk)                             ? "ide"
                             : disk->adapterType == DISK_ADAPTER_BUSLOGIC ? "buslogic"
                                                                          : "lsilogic";
    error = DiskLib_DBSet(disk->diskLib, "adapterType", type);
    if (DiskLib_Failed(error)) {
        Log("DISK: Cannot set adapter type to '%s' in '%s' : %s (%d).\n", type, path,
            DiskLib_Err2String(error), error);
    }
}

// ---- The rows of the power-on table ------------------------------------------------------------

bool Disk_Ovhd() { return true; }

// Creates the handles without opening a disk; OpenDisks does that in a later row. The layer has to
// be set up and registered first, since DiskNewHandle uses its insertion point.
bool DiskEarly() {
    layer = new DiskLayer("DiskEarlyDevice", &kLayerOps);
    layer->lock = Device_GetDefaultLock();
    layer->zoradClass = Disk_GetZoradClass();
    layer->mustDelay = GuestOS_ConfigGetBool("disk.mustDelay");
    Device_Register(layer);
    Disk_Publish();
    layer->insertionPoint = new Device("DiskInsertionPoint", &Device_DefaultOps);
    Device_Register(layer->insertionPoint);
    CDROMDevice_Init();
    Checkpoint_AddStunNotifier(DiskMayStun);

    const std::vector<FTConfigDevice> devices =
        FTConfig_ListDevices(ConfigDB_GetCfgView(), FTCONFIG_ALL_ADAPTERS | FTCONFIG_ALL_TYPES);
    // Compares the whole flag word, so a device with any further flag set doesn't bring up the
    // hint.
    if (std::ranges::any_of(devices, [](const FTConfigDevice& device) {
            return device.flags == (FTCONFIG_SCSI | FTCONFIG_RAW_DISK);
        })) {
        Msg_Hint(
            MsgHintType::Ok,
            "@&!*@*@(msg.hbaHosted.rawDisk)You are using a SCSI physical disk. SCSI physical "
            "disk dual-boot performance is poor. The installed operating system might not boot "
            "correctly in the VM. However, SCSI physical disks operate normally if used "
            "exclusively within the VM.\n");
    }
    // Stops at the first device that is refused, which fails the row; the devices after it get no
    // handle.
    return std::ranges::all_of(devices, [](const FTConfigDevice& device) {
        return DiskNewHandle(device, DiskOpenTime::Later, DiskWriteThrough::AsConfigured);
    });
}

bool OpenDisks() {
    const uint64_t startNs = Hostinfo_MonotonicTimeNS();
    readyToNativeSnapshot = 0;
    if (!OpenAll()) {
        return false;
    }
    if (theCurrentVM->disks != nullptr) {
        ConfigDB_WriteConfig();  // which names the redo logs now
        // The period is configured in milliseconds and passed in microseconds: the default 1000
        // becomes 1000000. Values below 1 count as 1, and the 64-bit product can't overflow.
        Poll_CallbackRTime(DoPeriodicWork, nullptr,
                           int64_t{std::max(ConfigDB_GetInt32(1000, "disk.period"), 1)} * 1000,
                           true, nullptr);
    }
    Log("DISK: Opening disks took %ld ms.\n", (Hostinfo_MonotonicTimeNS() - startNs) / 1'000'000);
    // These checks wait until OpenAll is through, because CheckAdapterType reads the database of
    // an open disk and CheckUniqueUUID looks at the other handles too.
    return Disk_ForEach([](DiskHandle* disk) {
        if (Disk_IsOpen(disk)) {
            CheckAdapterType(disk);
        }
        return CheckUniqueUUID(disk) && MayBootRawDisk(disk);
    });
}

// ---- Creating ----------------------------------------------------------------------------------

int32_t GetMinVirtualTimeUs(bool cdrom) {
    // The largest setting wins: a vide.vtDelay of 100 and a cdrom.minVirtualTime of 400 give 400
    // for a CD-ROM drive. The 0 keeps negative settings out.
    return std::max({GuestOS_ConfigGetInt32("vide.vtDelay"),
                     cdrom ? GuestOS_ConfigGetInt32("cdrom.minVirtualTime")
                           : ConfigDB_GetInt32(0, "hard-disk.minVirtualTime"),
                     0});
}

// Tests a device before a handle exists for it. Each refusal appends a message that says which
// setting is wrong.
bool CheckDevice(const FTConfigDevice& device, DiskAdapterType type) {
    const char* const name = device.name.c_str();
    if (type == DISK_ADAPTER_UNKNOWN) {
        Msg_AppendFormatted("@&!*@*@(msg.disk.badAdapterType)Incorrect value for %s.virtualDev.\n",
                            (device.prefix + std::to_string(device.bus)).c_str());
    } else if ((device.flags & FTCONFIG_OTHER) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.badDeviceType)Incorrect parameter : %s. The type of the device is : "
            "%s. Failed to configure %s device.\n",
            (device.name + ".deviceType").c_str(),
            ConfigDB_GetString("", "%s.deviceType", name)->c_str(), name);
    } else if (type == DISK_ADAPTER_IDE &&
               GetMinVirtualTimeUs((device.flags & FTCONFIG_CDROMS) != 0) > kMaxVirtualDelayUs) {
        // Tested for IDE only, as DiskNewHandle gives other kinds a minimum time of 0. A value of
        // exactly 1000000 still passes.
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.delayTooBig)cdrom.minVirtualTime, hard-disk.minVirtualTime or "
            "vide.vtDelay is set to an inappropriately large value.");
    } else {
        return true;
    }
    return false;
}

}  // namespace

void Disk_SetWritableSnapshotFile(const std::string& path) {
    // Stored as a full path, because MayWriteFile compares it with one. An empty path ends the
    // exemption.
    writableSnapshotFile = path.empty() ? "" : File_FullPath(path).value_or(path);
}

// Null before DiskEarly, after PowerOffLayer and whenever disks aren't being opened in parallel.
MXUserExclLock* DiskGetDialogLock() { return layer == nullptr ? nullptr : layer->dialogLock.get(); }

// Needs the layer, so it may be called only between DiskEarly and PowerOffLayer.
bool DiskGetMustDelay() { return layer->mustDelay; }

bool DiskNewHandle(const FTConfigDevice& device, DiskOpenTime openTime,
                   DiskWriteThrough writeThrough) {
    // The prefix must be one that Disk_ParseKindPrefix knows; value() throws otherwise.
    const StorageKind kind = Disk_ParseKindPrefix(device.prefix).value();
    const DiskAdapterType type =
        Disk_GetAdapterTypeOfIndex(Disk_GetFirstAdapterIndex(kind) + device.bus);
    if (!CheckDevice(device, type)) {
        return false;
    }
    // Accepted, but no handle is made for it here. The result is true so that DiskEarly goes on
    // with the other devices.
    if ((device.flags & FTCONFIG_SCSI_PASSTHROUGH) != 0) {
        return true;
    }
    const bool cdrom = (device.flags & FTCONFIG_CDROMS) != 0;
    auto* const disk = new DiskHandle(Disk_FormatName(kind, device.bus, device.unit),
                                      cdrom ? &kCDROMOps : &kHardDiskOps);
    disk->checkpointOps = cdrom ? &diskCDROMCheckpointOps : &diskCheckpointOps;
    disk->lock = Device_GetDefaultLock();
    disk->adapterType = type;
    disk->bus = device.bus;
    disk->target = device.unit;
    disk->hotRemoveOnFailAllowed = kind != StorageKind::IDE;
    // Only IDE drives are slowed down to a minimum time; with 0, Disk_CompleteAsyncOp runs the
    // continuation without delay.
    disk->pacing.minVirtualTimeUs = kind == StorageKind::IDE ? GetMinVirtualTimeUs(cdrom) : 0;
    disk->led = LED_Create(disk->name, cdrom ? LED_CDROM : LED_DISK, 0);
    if (cdrom) {
        LED_SetEnabled(disk->led, false);
        disk->logicalSectorSize = disk->physicalSectorSize = kCDROMSectorSize;
        disk->synchronous = ConfigDB_GetBool(false, "cdrom.synchronous");
        // A negative setting becomes 0, as the cast would make a huge timeout of it. A synchronous
        // drive doesn't use the value, since Disk_BeginAsyncOp arms no watchdog for it.
        disk->pacing.asyncTimeoutMs =
            static_cast<uint32_t>(std::max(ConfigDB_GetInt32(100, "cdrom.asyncTimeout"), 0));
        CDROMDevice_Create(disk);
    }
    // New handles go to the head of the list, on which CheckUniqueUUID relies to find the older
    // ones behind them.
    disk->next = std::exchange(theCurrentVM->disks, disk);
    Device_RegisterAfter(disk, layer->insertionPoint);
    // A disk that is opened at once must really be open afterwards. DiskConfigure also returns
    // true for one that the user agreed to do without, and that isn't enough here.
    if (cdrom || openTime == DiskOpenTime::Later ||
        (DiskConfigure(disk, writeThrough, GetNeededFiles()) && Disk_IsOpen(disk) &&
         CheckUniqueUUID(disk))) {
        return true;
    }
    Device_Remove(disk);
    return false;
}

POWERON_ROW(26, "Disk_Ovhd", Disk_Ovhd, nullptr);
POWERON_ROW(73, "DiskEarly", DiskEarly, nullptr);
// OpenDisks works on the layer and the handles that DiskEarly makes, so this row has to run after
// that one.
POWERON_ROW(81, "Disk", OpenDisks, nullptr);
