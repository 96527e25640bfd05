// The version of the guest's tools that disks record, and the geometry that the BIOS asks for.
#include <algorithm>

#include "devices/disk/diskInt.h"
#include "devices/misc/firmware/backdoor.h"
#include "lib/config/cfgView.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

constexpr char kVersionKey[] = "toolsVersion";
constexpr char kInstallTypeKey[] = "toolsInstallType";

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
    if (!DiskLib_Failed(DiskLib_DBGetStrict(diskLib, kInstallTypeKey, &text)) && text &&
        !StrUtil_ParseInt32(&tools.installType, *text)) {
        Log("DISKUTIL: Could not parse install type in disk database.\n");
        tools.installType = 0;
    }
    return tools;
}

DiskToolsVersion ReadFromClosedDisk(const std::string& name) {
    const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(name);
    if (!backing) {
        Msg_Reset(true);
        return {};
    }
    const std::string& path = File_Exists(backing->redoLog) ? backing->redoLog : backing->fileName;
    DiskLibPtr chain;
    const DiskLibError error =
        Disk_OpenWithRetries(path, OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY, &chain);
    if (!DiskLib_Failed(error)) {
        return ReadToolsVersion(chain.get());
    }
    Log("DISKUTIL: GetDevVersion: couldn't open file '%s' : %s (%d).\n", path.c_str(),
        DiskLib_Err2String(error), error);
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
    const DiskHandle* const disk = Disk_HandleLookupFromName(
        drive <= 3 ? Disk_FormatName(StorageKind::IDE, drive >> 1, drive & 1)
                   : Disk_FormatName(StorageKind::SCSI, drive >> 4 & 3, drive & 0xF));
    if (!Disk_IsHardDisk(disk) || disk->biosGeometry.heads == 0) {
        return UINT32_MAX;
    }
    const DiskGeometry& geometry = disk->biosGeometry;
    return std::min(geometry.cylinders, kMaxCylinders) | (geometry.heads & 0xFF) << 16 |
           geometry.sectors << 24;
}

bool DiskBackdoor() {
    Backdoor_RegisterCommand(BACKDOOR_CMD_GET_DISK_GEO, "getDiskGeoDisable", GetDiskGeometry,
                             nullptr, Device_GetDefaultLock(),
                             BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
    return true;
}

}  // namespace

DiskToolsVersion Disk_GetToolsVersion() {
    constexpr uint32_t kHardDisks =
        FTCONFIG_ALL_TYPES & ~(FTCONFIG_CDROMS | FTCONFIG_SCSI_PASSTHROUGH | FTCONFIG_OTHER);
    DiskToolsVersion newest;
    std::string newestDisk;
    for (const FTConfigDevice& device :
         FTConfig_ListDevices(ConfigDB_GetCfgView(), FTCONFIG_ALL_ADAPTERS | kHardDisks)) {
        DiskLibHandle* const diskLib = Disk_HandleLookupFromID(device.name);
        const DiskToolsVersion tools =
            diskLib != nullptr ? ReadToolsVersion(diskLib) : ReadFromClosedDisk(device.name);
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
    const DiskLibDBEntry entries[] = {{kVersionKey, std::to_string(tools.version)},
                                      {kInstallTypeKey, std::to_string(tools.installType)}};
    Disk_ForEach([&](DiskHandle* disk) {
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

POWERON_ROW(111, "DiskBackdoor", DiskBackdoor, nullptr);
