// What the guest's tools have of the disks: a place for their version, and a text by which they
// know a disk again.
#include "devices/disk/diskInt.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/partition/partition.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

// Disk_SetToolsVersion writes under the same two keys that ReadToolsVersion looks up. Another
// spelling would hide the versions that disks already record.
constexpr char kVersionKey[] = "toolsVersion";
constexpr char kInstallTypeKey[] = "toolsInstallType";

DiskToolsVersion ReadToolsVersion(DiskLibHandle* diskLib) {
    DiskToolsVersion tools;
    std::optional<std::string> text;
    // A failure is only logged here; with no text to parse, the test below then treats the disk
    // like one without a record.
    if (const DiskLibError error = DiskLib_DBGetStrict(diskLib, kVersionKey, &text);
        DiskLib_Failed(error)) {
        Log("DISKUTIL: Failed to get Tools Version: %s (%d).\n", DiskLib_Err2String(error), error);
    }
    if (!text || !StrUtil_ParseInt32(&tools.version, *text)) {
        return {};
    }
    // The text still holds the version at this point, so it may be parsed only once the second
    // lookup has succeeded. A missing type keeps its default and an unreadable one becomes 0; the
    // version is returned either way.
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
    // A redo log that exists is preferred, as it has what was written after the base file. The
    // reference points into the backing, which must therefore live as long as the path is used.
    const std::string& path = File_Exists(backing->redoLog) ? backing->redoLog : backing->fileName;
    DiskLibPtr chain;
    const DiskLibError error =
        Disk_OpenWithRetries(path, OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY, &chain);
    if (!DiskLib_Failed(error)) {
        return ReadToolsVersion(chain.get());
    }
    Log("DISKUTIL: GetDevVersion: couldn't open file '%s' : %s (%d).\n", path.c_str(),
        DiskLib_Err2String(error), error);
    // The user hears of the failure only if the attempt has left messages; otherwise the log line
    // is all there is.
    if (Msg_HasPending()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.disk.failedOpen)Unable to open disk \"%s\".", path.c_str());
    }
    return {};
}

}  // namespace

DiskToolsVersion Disk_GetToolsVersion() {
    DiskToolsVersion newest;
    std::string newestDisk;
    for (const FTConfigDevice& device :
         FTConfig_ListDevices(ConfigDB_GetCfgView(), FTCONFIG_ALL_ADAPTERS | FTCONFIG_DISKS)) {
        DiskLibHandle* const diskLib = Disk_HandleLookupFromID(device.name);
        const DiskToolsVersion tools =
            diskLib != nullptr ? ReadToolsVersion(diskLib) : ReadFromClosedDisk(device.name);
        // Only a greater version replaces the last one, so the first of equals wins: 5, 9, 9 gives
        // the second disk. The install type comes from that same disk. If nothing beats the
        // default, the log shows an empty name.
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
    // The result is true on each path, so a disk that is closed or rejects the entries doesn't
    // keep the others from getting theirs.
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

std::optional<std::string> Disk_GetIdentification(DiskLibHandle* diskLib) {
    constexpr uint64_t kLastSector = 1;  // the MBR, and the header of a GPT
    const PartitionDisk disk = {.read = [&](uint64_t sector, uint64_t count, void* buffer) {
        // Single reads of sector 0 or 1 are served; anything else counts as a failed read and
        // never reaches the disk.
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
        // A GUID on disk has three little-endian numbers, then 8 single bytes. All are put in
        // decimal without separators or padding: 01 00 00 00, 02 00, 10 00 starts the text with
        // "1216". Any change of the format would make known disks look new.
        std::string text = std::to_string(LoadLittleEndian<uint32_t>(guid->data())) +
                           std::to_string(LoadLittleEndian<uint16_t>(guid->data() + 4)) +
                           std::to_string(LoadLittleEndian<uint16_t>(guid->data() + 6));
        for (size_t i = 8; i < guid->size(); i++) {
            text += std::to_string((*guid)[i]);
        }
        return text;
    }
    // Only a disk without a GUID gets here. Without a signature either, it has no identification,
    // which differs from an empty text.
    const std::optional<uint32_t> signature = Partition_GetMBRSignature(disk);
    return signature ? std::optional(std::to_string(*signature)) : std::nullopt;
}
