// The version of the guest's tools that disks record, what the guest may ask for, and shrinking.
#include <algorithm>

#include "devices/disk/diskInt.h"
#include "devices/firmware/backdoor.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/jobs/shrink.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/memUtil.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/partition/partition.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/monitorLoop.h"

namespace {

// These keys are shared by reading and writing and are stored in the disks themselves, so renaming
// one would lose what existing disks record.
constexpr char kVersionKey[] = "toolsVersion";
constexpr char kInstallTypeKey[] = "toolsInstallType";

// The result is the default value unless the disk has a version that parses. Callers can't tell a
// failed lookup from a disk that never had tools; only the log can.
DiskToolsVersion ReadToolsVersion(DiskLibHandle* diskLib) {
    DiskToolsVersion tools;
    std::optional<std::string> text;
    if (const DiskLibError error = DiskLib_DBGetStrict(diskLib, kVersionKey, &text);
        DiskLib_Failed(error)) {
        Log("DISKUTIL: Failed to get Tools Version: %s (%d).\n", DiskLib_Err2String(error), error);
    }
    if (!text || !StrUtil_ParseInt32(&tools.version, *text)) {
        return {};
    }
    // A success is required before the text is looked at, because it still holds the version from
    // the first lookup. A bad install type is set to 0 and doesn't spoil the version.
    if (!DiskLib_Failed(DiskLib_DBGetStrict(diskLib, kInstallTypeKey, &text)) && text &&
        !StrUtil_ParseInt32(&tools.installType, *text)) {
        Log("DISKUTIL: Could not parse install type in disk database.\n");
        tools.installType = 0;
    }
    return tools;
}

// For a disk that has no open handle: its chain is opened just for this, read-only, and closed
// again when the DiskLibPtr goes out of scope.
DiskToolsVersion ReadFromClosedDisk(const std::string& name) {
    const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(name);
    if (!backing) {
        // A disk whose backing can't be found counts as one without a version. Messages left by
        // the search are dropped, so that they don't turn up with a later, unrelated one.
        Msg_Reset(true);
        return {};
    }
    // The redo log comes first if there is one, since entries written after it was made are there
    // and not in the base file.
    const std::string& path = File_Exists(backing->redoLog) ? backing->redoLog : backing->fileName;
    DiskLibPtr chain;
    const DiskLibError error =
        Disk_OpenWithRetries(path, OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY, &chain);
    if (!DiskLib_Failed(error)) {
        return ReadToolsVersion(chain.get());
    }
    Log("DISKUTIL: GetDevVersion: couldn't open file '%s' : %s (%d).\n", path.c_str(),
        DiskLib_Err2String(error), error);
    // Posts what the failed attempt has left, with the path added. If it has left nothing, the
    // user isn't bothered.
    if (Msg_HasPending()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.disk.failedOpen)Unable to open disk \"%s\".", path.c_str());
    }
    return {};
}

// The subcommand is 0 to 3 for the IDE drives; else it has a SCSI adapter above 4 bits of target.
// The answer has the cylinders in its low half, then the heads, then the sectors.
uint32_t GetDiskGeometry(void*) {
    constexpr uint32_t kMaxCylinders = 1024;
    const uint32_t drive = Backdoor_GetSubcommand();
    // Drive 2 is IDE adapter 1, unit 0. Drive 0x15 is SCSI adapter 1, target 5; the mask by 3
    // keeps the adapter within 0 to 3 whatever the guest passes in the higher bits.
    const DiskHandle* const disk = Disk_HandleLookupFromName(
        drive <= 3 ? Disk_FormatName(StorageKind::IDE, drive >> 1, drive & 1)
                   : Disk_FormatName(StorageKind::SCSI, drive >> 4 & 3, drive & 0xF));
    // UINT32_MAX can't be mistaken for a geometry, because the low half of a real answer is at
    // most 1024. Zero heads mean that there is no geometry to tell.
    if (!Disk_IsHardDisk(disk) || disk->biosGeometry.heads == 0) {
        return UINT32_MAX;
    }
    const DiskGeometry& geometry = disk->biosGeometry;
    // 2000 cylinders, 255 heads and 63 sectors give 1024, 0xFF and 0x3F, packed as 0x3FFF0400. The
    // limit also keeps the cylinders from running into the bits of the heads.
    return std::min(geometry.cylinders, kMaxCylinders) | (geometry.heads & 0xFF) << 16 |
           geometry.sectors << 24;
}

// ---- Shrinking ---------------------------------------------------------------------------------

// A disk takes no requests while it shrinks, so the guest must not make any.
class GuestPause {
  public:
    // Returns once the virtual CPUs stand still or none are running. The request has to come
    // before the wait, and the VM lock is free during the wait alone, so the caller has it again
    // afterwards.
    GuestPause() {
        MonitorLoop_Pause(true);
        const DiskLockPause vmLockPause(VM_GetLock());  // which their last accesses may want
        while (MonitorLoop_VCPUsRunning() && !MonitorLoop_IsPaused()) {
            Util_SleepUsec(kPollUs);
        }
    }
    // Being a destructor, this lets the guest go on however the scope is left.
    ~GuestPause() { MonitorLoop_Pause(false); }
    GuestPause(const GuestPause&) = delete;
    GuestPause& operator=(const GuestPause&) = delete;

  private:
    static constexpr uint64_t kPollUs = 200;
};

// Callers needn't return anything: the walk goes on whatever the function finds, so they must keep
// failures in variables of their own.
template <typename Function>
void ForEachOpenHardDisk(Function function) {
    Disk_ForEach([&](DiskHandle* disk) {
        if (!Disk_IsCDROM(disk) && Disk_IsOpen(disk)) {
            function(disk);
        }
        return true;
    });
}

// ---- What the guest's tools ask for ------------------------------------------------------------

bool HasNoArgument(std::string_view arguments, std::string* reply) {
    // The reply is written only on refusal; the caller then returns false at once and leaves the
    // text as it is.
    if (!arguments.empty()) {
        *reply = "No argument expected";
    }
    return arguments.empty();
}

bool MayWipe(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    *reply = "1";
    // One open hard disk that can't shrink turns the answer to "0" for all of them, while having
    // no such disk leaves "1". The command itself succeeds in both cases, so the guest has to read
    // the reply.
    ForEachOpenHardDisk([&](const DiskHandle* disk) {
        if (!disk->canShrink) {
            *reply = "0";
        }
    });
    return true;
}

bool ShrinkOpenDisks() {
    DiskLibError result = DISKLIB_SUCCESS;
    ForEachOpenHardDisk([&](DiskHandle* disk) {
        const DiskLibError error = Disk_Shrink(disk);
        // Keeps the first failure while the remaining disks still get their turn: success, failure
        // A, failure B ends as A.
        result = DiskLib_Failed(result) ? result : error;
    });
    // Once, after the last disk, so that one correction covers the pauses of all of them. It is
    // done after failures as well, since the guest may have stood still for those too.
    DiskCatchUpGuestClock();
    return !DiskLib_Failed(result);
}

bool ShrinkAll(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    // With no virtual CPUs running, the disks are shrunk before this returns, and the result tells
    // how it went. Otherwise the work is only queued for the poll loop: true then means that it
    // was accepted, and a later failure can't reach the guest through this reply.
    if (!MonitorLoop_VCPUsRunning()) {
        return ShrinkOpenDisks();
    }
    // The guest, which has asked, runs on.
    return Poll_CallbackRTime([](void*) { DiskClassShrinkForGuest(); }, nullptr, 0, false,
                              nullptr) == PollSuccess;
}

bool DiskBackdoor() {
    // The handler looks up a disk and reads its geometry, hence the VM lock in the flags. It
    // changes nothing, whoever in the guest calls it.
    Backdoor_RegisterCommand(BACKDOOR_CMD_GET_DISK_GEO, "getDiskGeoDisable", GetDiskGeometry,
                             nullptr, Device_GetDefaultLock(),
                             BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
    GuestRpc_RegisterCommand(GUESTRPC_DISK_WIPER_ENABLE, "diskWiperDisable", "disk.wiper.enable",
                             MayWipe, nullptr);
    GuestRpc_RegisterCommand(GUESTRPC_DISK_SHRINK, "diskShrinkDisable", "disk.shrink", ShrinkAll,
                             nullptr);
    return true;
}

}  // namespace

DiskToolsVersion Disk_GetToolsVersion() {
    DiskToolsVersion newest;
    std::string newestDisk;
    for (const FTConfigDevice& device :
         FTConfig_ListDevices(ConfigDB_GetCfgView(), FTCONFIG_ALL_ADAPTERS | FTCONFIG_DISKS)) {
        DiskLibHandle* const diskLib = Disk_HandleLookupFromID(device.name);
        // An open disk is asked through its handle. The others are opened for a moment, so this
        // may have to touch files for each closed disk.
        const DiskToolsVersion tools =
            diskLib != nullptr ? ReadToolsVersion(diskLib) : ReadFromClosedDisk(device.name);
        // Equal versions don't replace each other, so the order of the configured devices decides
        // between them. Version and type are copied together and always belong to one disk.
        if (tools.version > newest.version) {
            newest = tools;
            newestDisk = device.name;
        }
    }
    Log("DISKUTIL: %s : max toolsVersion = %d, type = %d\n", newestDisk.c_str(), newest.version,
        newest.installType);
    return newest;
}

void Disk_SetToolsVersion(const DiskToolsVersion& tools) {
    // Numbers are stored as decimal text, which is what ReadToolsVersion parses. Both entries go
    // to a disk in one call.
    const DiskLibDBEntry entries[] = {{kVersionKey, std::to_string(tools.version)},
                                      {kInstallTypeKey, std::to_string(tools.installType)}};
    Disk_ForEach([&](DiskHandle* disk) {
        // CD-ROMs are passed over before the test for open disks, so an empty drive leaves no line
        // in the log.
        if (Disk_IsCDROM(disk)) {
            return true;
        }
        if (!Disk_IsOpen(disk)) {
            Log("DISKUTIL: %s : Disk is not opened.\n", disk->name.c_str());
        } else if (const DiskLibError error = DiskLibDBEntriesSet(disk->diskLib, entries);
                   DiskLib_Failed(error)) {
            Log("DISKUTIL: Failed to write Tools version: %s.\n", DiskLib_Err2String(error));
        }
        return true;
    });
}

// For work that can't be cancelled: the answer of Msg_Progress is ignored and the result is always
// true.
bool DiskProgress(void*, uint64_t done, uint64_t total) {
    Msg_Progress(total == 0 ? 100 : static_cast<int>(done * 100 / total), false);
    return true;
}

// The result is turned around, since Msg_Progress says true for a cancel and the library wants
// false to stop. With a total of 0 there is nothing to divide by, and 100 is shown.
bool DiskProgressCancellable(void*, uint64_t done, uint64_t total) {
    return !Msg_Progress(total == 0 ? 100 : static_cast<int>(done * 100 / total), true);
}

DiskShrinkMode DiskGetShrinkMode(const DiskHandle* disk) {
    const std::string mode = *ConfigDB_GetString("default", "%s.shrinkMode", disk->name.c_str());
    return mode == "inPlace" ? SHRINK_IN_PLACE : mode == "copy" ? SHRINK_COPY : SHRINK_DEFAULT;
}

void DiskReportShrinkFailure(const std::string& name, const std::string& fileName,
                             DiskLibError error) {
    // A cancel was the user's own wish and goes to the log alone. The two special codes are tested
    // before the general one, which would otherwise swallow them; success passes through silently.
    if (error == DISKLIB_CANCELLED) {
        Log("User canceled shrink operation\n");
    } else if (error == DISKLIB_CANTSHRINK) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.Shrink.CantShrink)%s cannot shrink the virtual disk '%s' "
                          "because a snapshot was taken while %s was preparing to shrink the disk. "
                          "To shrink the disk, suspend or power off the virtual machine, remove "
                          "the snapshot, then shrink the virtual disk.",
                          ProductState_GetName(), name.c_str(), ProductState_GetName());
    } else if (DiskLib_Failed(error)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.Shrink.ShrinkFailed)Failed to shrink \"%s\": %s.\n",
                          fileName.c_str(), DiskLib_Err2String(error));
    }
}

void DiskCatchUpGuestClock() {
    if (ConfigDB_GetBool(true, "time.synchronize.shrink")) {
        Tools_SendTimeSync(ConfigDB_GetBool(false, "time.synchronize.shrink.backward"));
    }
}

DiskLibError Disk_Shrink(DiskHandle* disk) {
    // This stays the result for a disk that isn't shrinkable, which is reported without pausing
    // the guest.
    DiskLibError error = DISKLIB_CANTSHRINK;
    if (disk->isShrinkable) {
        const GuestPause guestPause;
        // The order matters: the guest is paused first, so that no new requests follow the drained
        // ones, and the VM lock is released last, for the long part. On leaving the block the lock
        // comes back before the guest goes on.
        Disk_DrainIO(disk);
        const DiskLockPause vmLockPause(VM_GetLock());
        Msg_Progress(-1, true, "@&!*@*@(msg.disk.shrinkStatus)Shrinking disk '%s'.",
                     disk->fileName.c_str());
        error = DiskLib_Shrink(disk->diskLib, {DiskProgressCancellable}, DiskGetShrinkMode(disk),
                               Disk_GetWorkingDir());
        Msg_Progress(101, true);
    }
    DiskReportShrinkFailure(disk->name, disk->fileName, error);
    return error;
}

std::optional<std::string> Disk_GetIdentification(DiskLibHandle* diskLib) {
    constexpr uint64_t kLastSector = 1;  // the MBR, and the header of a GPT
    const PartitionDisk disk = {.read = [&](uint64_t sector, uint64_t count, void* buffer) {
        // Reads beyond sector 1, or of several sectors at once, are refused without asking the
        // disk. Sector 1 with a count of 1 passes; sector 0 with a count of 2 doesn't.
        if (sector > kLastSector || count != 1) {
            return false;
        }
        const DiskLibError error = DiskLib_Read(diskLib, sector, count, buffer);
        if (DiskLib_Failed(error)) {
            Warning("%s: failed to read from the source disk: %s\n",
                    "DiskReadDiskIdentificationInfo", DiskLib_Err2String(error));
        }
        return !DiskLib_Failed(error);
    }};
    if (const std::optional<PartitionGuid> guid = Partition_GetDiskGUID(disk)) {
        // Follows the GUID's layout on disk: a 32-bit and two 16-bit little-endian numbers, then
        // bytes 8 to 15 one by one. Each becomes plain decimal, so a byte 0x0A adds "10" and a
        // zero adds "0".
        std::string text = std::to_string(LoadLittleEndian<uint32_t>(guid->data())) +
                           std::to_string(LoadLittleEndian<uint16_t>(guid->data() + 4)) +
                           std::to_string(LoadLittleEndian<uint16_t>(guid->data() + 6));
        for (size_t i = 8; i < guid->size(); i++) {
            text += std::to_string((*guid)[i]);
        }
        return text;
    }
    // The MBR signature is the second choice, for disks without a GUID. It is given in decimal,
    // too.
    const std::optional<uint32_t> signature = Partition_GetMBRSignature(disk);
    return signature ? std::optional(std::to_string(*signature)) : std::nullopt;
}

// DiskBackdoor has to run at power-on, before the guest can use these commands. It returns true in
// any case, so this row doesn't make a power-on fail.
POWERON_ROW(111, "DiskBackdoor", DiskBackdoor, nullptr);
