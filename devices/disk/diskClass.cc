// What management clients see of the disks, CD-ROM drives and passed-through devices, and may
// change. The lists always follow the configuration.
#include "devices/disk/diskClass.h"

#include <algorithm>
#include <functional>
#include <limits>

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/zorad/zoradResult.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/deviceConnect.h"
#include "qev/zorad/hotPlugManager.h"

namespace {

using BackingType = DiskFields::BackingType;

// ---- Words of the configuration ----------------------------------------------------------------

struct Backing {
    // One single type bit, without the adapter bits that FTConfig adds to a device's flags.
    uint32_t flag;  // FTConfigDeviceFlags
    BackingType type;
};
// Searched both ways: GetFields goes from flag to type, IsBackingOf from type to flag. A new kind
// of backing needs a row here, or its devices are left out of the lists and clients can't choose
// it.
constexpr Backing kBackings[] = {
    {FTCONFIG_DISK, DiskFields::BACKING_DISK},
    {FTCONFIG_RAW_DISK, DiskFields::BACKING_DISK_RAW},
    {FTCONFIG_PLAIN_DISK, DiskFields::BACKING_DISK_PLAIN},
    {FTCONFIG_ATA_DISK, DiskFields::BACKING_DISK_HARD_ATA},
    {FTCONFIG_SCSI_DISK, DiskFields::BACKING_DISK_HARD_SCSI},
    {FTCONFIG_RAW_CDROM, DiskFields::BACKING_CDROM_RAW},
    {FTCONFIG_ATAPI_CDROM, DiskFields::BACKING_CDROM_ATAPI},
    {FTCONFIG_SCSI_CDROM, DiskFields::BACKING_CDROM_SCSI},
    {FTCONFIG_CDROM_IMAGE, DiskFields::BACKING_CDROM_IMAGE},
    {FTCONFIG_RDM, DiskFields::BACKING_NONPASSTHRU_RDM_SCSI},
    {FTCONFIG_RDM_PASSTHROUGH, DiskFields::BACKING_PASSTHRU_RDM_SCSI},
    {FTCONFIG_SCSI_PASSTHROUGH, DiskFields::BACKING_PASSTHRU_SCSI},
};

// SetBackingInfo writes these words as "deviceType". Reading doesn't use them, because FTConfig
// has already turned the configuration into flags.
constexpr CfgEnumEntry kDeviceTypes[] = {
    {"disk", DiskFields::BACKING_DISK},
    {"rawDisk", DiskFields::BACKING_DISK_RAW},
    {"plainDisk", DiskFields::BACKING_DISK_PLAIN},
    {"ata-hardDisk", DiskFields::BACKING_DISK_HARD_ATA},
    {"scsi-hardDisk", DiskFields::BACKING_DISK_HARD_SCSI},
    {"cdrom-raw", DiskFields::BACKING_CDROM_RAW},
    {"atapi-cdrom", DiskFields::BACKING_CDROM_ATAPI},
    {"scsi-cdrom", DiskFields::BACKING_CDROM_SCSI},
    {"cdrom-image", DiskFields::BACKING_CDROM_IMAGE},
    {"scsi-nonpassthru-rdm", DiskFields::BACKING_NONPASSTHRU_RDM_SCSI},
    {"scsi-passthru-rdm", DiskFields::BACKING_PASSTHRU_RDM_SCSI},
    {"scsi-passthru", DiskFields::BACKING_PASSTHRU_SCSI},
    {nullptr, -1}};
// ReadDisk reads with this table and SetMode writes with it, so a word changed here changes the
// file format in both directions.
constexpr CfgEnumEntry kModes[] = {
    {"persistent", DiskFields::DISKMODE_PERSISTENT},
    {"nonpersistent", DiskFields::DISKMODE_NONPERSISTENT},
    {"undoable", DiskFields::DISKMODE_UNDOABLE},
    {"append", DiskFields::DISKMODE_APPEND},
    {"independent-persistent", DiskFields::DISKMODE_INDEPENDENT_PERSISTENT},
    {"independent-nonpersistent", DiskFields::DISKMODE_INDEPENDENT_NONPERSISTENT},
    {nullptr, -1}};
// The first row has no word, because a disk without sharing has none in the configuration. It is
// not the end of the table: that is the row with -1.
constexpr CfgEnumEntry kSharings[] = {{nullptr, DiskFields::DISK_SHARING_NONE},
                                      {"multi-writer", DiskFields::DISK_SHARING_MULTI_WRITER},
                                      {nullptr, -1}};
constexpr CfgEnumEntry kGliskModes[] = {{"write_thru", DiskFields::DISK_GLISK_WRITE_THRU},
                                        {"write_back", DiskFields::DISK_GLISK_WRITE_BACK},
                                        {nullptr, -1}};
constexpr CfgEnumEntry kGliskConsistencies[] = {
    {"strong", DiskFields::DISK_GLISK_CONSISTENCY_TYPE_STRONG},
    {"weak", DiskFields::DISK_GLISK_CONSISTENCY_TYPE_WEAK},
    {nullptr, -1}};
constexpr CfgEnumEntry kHostBufferModes[] = {{"automatic", DiskFields::BUFFERMODE_AUTOMATIC},
                                             {"enabled", DiskFields::BUFFERMODE_ENABLED},
                                             {"disabled", DiskFields::BUFFERMODE_DISABLED},
                                             {nullptr, -1}};
constexpr CfgEnumEntry kPageAlignments[] = {{"unknown", DiskFields::ALIGNMODE_UNKNOWN},
                                            {"aligned", DiskFields::ALIGNMODE_ALIGNED},
                                            {"unaligned", DiskFields::ALIGNMODE_UNALIGNED},
                                            {nullptr, -1}};

// Stands in "fileName" where a path would be. SetBackingInfo writes it for a new device without a
// path, and ReadCDROM recognizes it.
constexpr char kAutoDetect[] = "auto detect";

// Whatever is neither a CD-ROM drive nor plain SCSI passthrough counts as a disk, both sorts of
// RDM included. GetFields sorts devices into its lists by the same rule.
DiskClassKind KindOf(uint32_t flags) {
    return (flags & FTCONFIG_CDROMS) != 0             ? DiskClassKind::CDROM
           : (flags & FTCONFIG_SCSI_PASSTHROUGH) != 0 ? DiskClassKind::Passthrough
                                                      : DiskClassKind::Disk;
}

// The cast checks nothing, so the numbers in the table must be values of Enum.
template <typename Enum>
Enum GetEnum(const std::string& key, const CfgEnumEntry* table) {
    return static_cast<Enum>(CfgView_GetEnum(ConfigDB_GetCfgView(), key, table));
}
bool GetBool(const std::string& key, bool byDefault = false) {
    return ConfigDB_GetCfgView()->GetBool(byDefault, key);
}
std::optional<std::string> GetText(const std::string& key) {
    return ConfigDB_GetCfgView()->GetString(nullptr, key);
}

// ---- The fields --------------------------------------------------------------------------------

constexpr int64_t kNoCap = -1;
constexpr int64_t kCapOff = -2;

// "NUMBER" in the cap's own unit, or "NUMBER SUFFIX" in units that the suffix gives.
int64_t Disk_GetSchedCap(const std::string& key, int unitShift) {
    // The position is the power of 1,024: J is 0, K is 1, M is 2, up to E at 6.
    constexpr std::string_view kSuffixes = "JKMGTPE";  // each is 1,024 times the one before
    const std::string text = GetText(key).value_or("none");
    if (text.empty() || text == "none") {
        return kNoCap;
    }
    if (text == "off") {
        return kCapOff;
    }
    // In a text of digits only, the search finds nothing and returns npos; min turns that into the
    // whole length.
    const size_t numDigits = std::min(text.find_first_not_of("0123456789"), text.size());
    int64_t number = 0;
    if (!StrUtil_ParseInt64(&number, text.substr(0, numDigits))) {
        Log("%s: Ignoring invalid value %s for %s.\n", __func__, text.c_str(), key.c_str());
        return kNoCap;
    }
    const size_t suffix = text.find_first_not_of(" \t", numDigits);
    // Blanks after the number don't count as a suffix. A bare "0" means the same as "off", while
    // "200" is 200 of the cap's own units.
    if (suffix == std::string::npos) {
        return number == 0 ? kCapOff : number;
    }
    // Clearing bit 0x20 makes a small ASCII letter a capital, so 'm' (0x6D) becomes 'M' (0x4D).
    // Only the first letter counts: "5MB" reads as "5M".
    const size_t power = kSuffixes.find(static_cast<char>(text[suffix] & ~0x20));
    if (power == std::string_view::npos) {
        Log("%s: Ignoring unknown multiplier %s for %s.\n", __func__, &text[suffix], key.c_str());
        // The number still holds, in the cap's own unit: "10 X" gives 10.
        return number;
    }
    // unitShift is the size of the result's unit as a power of two. "5M" with a unitShift of 10
    // gives 20 - 10 = 10, so 5 << 10 = 5120; "2048J" gives -10, so 2048 >> 10 = 2.
    const int shift = static_cast<int>(power) * 10 - unitShift;
    if (shift <= 0) {
        return number >> -shift;
    }
    constexpr int64_t kMax = std::numeric_limits<int64_t>::max();
    // The limit is shifted down rather than the number up, because the latter could overflow. For
    // "8E" with a unitShift of 0 the shift is 60 and kMax >> 60 is 7, so the result is kMax; "7E"
    // still fits.
    return number > kMax >> shift ? kMax : number << shift;
}

// The result of the last connection, of this run.
DiskFields::ConnectionState GetConnectionState(const std::string& label) {
    // A device without a recorded result counts as not connected. The number comes from the
    // configuration, so its range is tested before the cast.
    const int32_t state =
        ConfigDB_GetInt32(DiskFields::DISK_IS_NOT_CONNECTED, "%s.connectionStatus", label.c_str());
    return state < 0 || state > DiskFields::DISK_IS_NOT_CONNECTED_UNRECOVERABLE
               ? DiskFields::DISK_CONNECTION_UNKNOWN
               : static_cast<DiskFields::ConnectionState>(state);
}

// Without a known directory, relative paths count from the current one.
std::string MachineDirectory() { return ConfigDB_GetConfigDir().value_or("."); }

std::string MakeAbsolute(const std::string& path) {
    return File_IsFullPath(path) ? path : File_PathJoin(MachineDirectory(), path);
}

// This depends on the order of the enum: a type inserted before BACKING_DISK_HARD_SCSI counts as a
// disk file unless it is excluded here like the plain disk.
bool IsDiskFile(BackingType type) {
    return type <= DiskFields::BACKING_DISK_HARD_SCSI && type != DiskFields::BACKING_DISK_PLAIN;
}

DiskFields::DiskInfo ReadDisk(const std::string& label, BackingType type) {
    // For a label X the keys are "X.fileName", "sched.X.shares" and "sched.X.Glisk.enabled".
    const std::string key = label + ".";
    const std::string sched = "sched." + key;
    const std::string glisk = sched + "Glisk.";
    std::optional<std::string> path = GetText(key + "fileName");
    // Clients get full paths even where the configuration has relative ones. DiskFindFile looks
    // for a relative name, and its answer is made absolute in case it is still relative. A missing
    // or empty path and that of a plain disk are passed on unchanged.
    if (path && !path->empty() && IsDiskFile(type)) {
        path = MakeAbsolute(File_IsFullPath(*path) ? *path : DiskFindFile(*path));
    }
    std::optional<std::string> redoLog = GetText(key + "redo");
    if (redoLog && !redoLog->empty()) {
        redoLog = MakeAbsolute(*redoLog);
    }
    CfgView* const config = ConfigDB_GetCfgView();
    // The bandwidth cap is given in units of 1,024 and the throughput cap in single ones, hence
    // the shifts of 10 and 0. gliskCacheCur is a constant, as there is no cache on this host whose
    // size could be told.
    return {
        .label = label,
        .clientDevice = GetBool(key + "clientDevice"),
        .backingType = type,
        .backingPathName = path,
        .sharing = GetEnum<DiskFields::Sharing>(key + "sharing", kSharings),
        .digest = GetBool(key + "digest"),
        .ctkEnabled = GetBool(key + "ctkEnabled"),
        .writeThrough = GetBool(key + "writeThrough"),
        .shares = GetText(sched + "shares"),
        .bandwidthCap = Disk_GetSchedCap(sched + "bandwidthCap", 10),
        .throughputCap = Disk_GetSchedCap(sched + "throughputCap", 0),
        .reservation = config->GetInt32(0, sched + "reservation"),
        .mode = GetEnum<DiskFields::DiskMode>(key + "mode", kModes),
        .redoLogPath = redoLog,
        .gliskEnabled = GetBool(glisk + "enabled"),
        .gliskModule = GetText(glisk + "module"),
        .gliskMode = GetEnum<DiskFields::GliskMode>(glisk + "mode", kGliskModes),
        .gliskConsistencyType = GetEnum<DiskFields::GliskConsistencyType>(glisk + "consistencyType",
                                                                          kGliskConsistencies),
        .gliskShares = config->GetInt64(0, glisk + "shares"),
        .gliskCacheMin = config->GetInt64(0, glisk + "min"),
        .gliskCacheMax = config->GetInt64(0, glisk + "max"),
        .gliskCacheCur = 0,
        .gliskBlocksize = config->GetInt64(0, glisk + "blockSize"),
    };
}

DiskFields::CdromInfo ReadCDROM(const std::string& label, BackingType type) {
    const std::string key = label + ".";
    const std::optional<std::string> path = GetText(key + "fileName");
    // Three things mean detection: no path, the words of kAutoDetect as the path, or the
    // "autodetect" flag. The path itself is reported as it is written, without being made
    // absolute.
    return {
        .label = label,
        .exclusive = GetBool(key + "exclusive"),
        .autoDetect = !path || *path == kAutoDetect || GetBool(key + "autodetect"),
        .clientDevice = GetBool(key + "clientDevice"),
        .startConnected = GetBool(key + "startConnected", true),
        .allowGuestControl = GetBool(key + "allowGuestConnectionControl", true),
        .backingType = type,
        .backingPathName = path,
        .connectionStatus = GetConnectionState(label),
    };
}

void GetFields(Device*, DiskFields* fields) {
    // The lists are built anew from the configuration at each call, so a removed device disappears
    // without further bookkeeping.
    fields->perDisk.clear();
    fields->perCdrom.clear();
    fields->perScsipassthru.clear();
    for (const FTConfigDevice& device :
         FTConfig_ListDevices(ConfigDB_GetCfgView(), FTCONFIG_ALL_ADAPTERS | FTCONFIG_ALL_TYPES)) {
        // With the adapter bits masked off, the rest must equal one row's flag exactly. A device
        // with an unlisted type, or with two type bits at once, is logged and left out.
        const uint32_t flag = device.flags & FTCONFIG_ALL_TYPES;
        const Backing* const backing = std::ranges::find(kBackings, flag, &Backing::flag);
        if (backing == std::end(kBackings)) {
            Log("%s: Backing type map failure flags %X - device '%s' ignored.\n",
                "DiskPublishDevice", flag, device.name.c_str());
        } else if ((flag & FTCONFIG_CDROMS) != 0) {
            fields->perCdrom.push_back(ReadCDROM(device.name, backing->type));
        } else if (flag == FTCONFIG_SCSI_PASSTHROUGH) {
            fields->perScsipassthru.push_back(
                {.label = device.name,
                 .startConnected = GetBool(device.name + ".startConnected", true),
                 .backingType = backing->type,
                 .backingPathName = GetText(device.name + ".fileName"),
                 .connectionStatus = GetConnectionState(device.name)});
        } else {
            fields->perDisk.push_back(ReadDisk(device.name, backing->type));
        }
    }
    // These settings belong to the whole machine, not to one device, so they are read once after
    // the loop.
    fields->hardDiskHostBuffer =
        GetEnum<DiskFields::HardDiskHostBufferMode>("hard-disk.hostBuffer", kHostBufferModes);
    fields->hardDiskPageAlignment =
        GetEnum<DiskFields::HardDiskPageAlignmentMode>("hard-disk.pageAlignment", kPageAlignments);
    fields->hideTypeOfReadOnlyPartitions = GetBool("hard-disk.enableIBR");
    fields->ctkDisallowed = GetBool("ctkDisallowed");
    fields->diskUuidEnabled = GetBool("disk.EnableUUID");
    fields->dezaCacheEnabled = GetBool("deza.cacheEnable");
}

// ---- Settings ----------------------------------------------------------------------------------

void NotADisk(MsgList* messages, const std::string& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.disk.notDisk)Cannot modify '%s' because it is not a virtual disk.",
                   label.c_str());
}

void NotConnectable(MsgList* messages, const std::string& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.disk.notConnectable)Device '%s' is unsuitable for connection "
                   "controls.",
                   label.c_str());
}

// Which devices have a setting. One that is about to be added may always be given it.
enum class Having { Disks, CDROMs, Removables };

bool CheckKind(DiskClassKind kind, Having having, const std::string& label, MsgList* messages) {
    // A label that is valid but unused passes for each setting, so a caller that needs an existing
    // device has to rule Absent out itself, as DiskClassFindDisk does.
    if (kind == DiskClassKind::Absent) {
        return true;
    }
    if (having == Having::Disks && kind != DiskClassKind::Disk) {
        NotADisk(messages, label);
    } else if (having == Having::CDROMs && kind != DiskClassKind::CDROM) {
        MsgList_Append(messages, "@&!*@*@(msg.disk.notCDROM)Device '%s' is not a CDROM.",
                       label.c_str());
    } else if (having == Having::Removables && kind == DiskClassKind::Disk) {
        // Removables are CD-ROM drives and passed-through devices, so only a disk is refused here.
        // Each refusal leaves one message.
        NotConnectable(messages, label);
    } else {
        return true;
    }
    return false;
}

// Decides which dictionary Change asks for, and so whether the setting of an existing device can
// still be altered.
enum class When { Always, BeforeHotAdd };

// The common path of the simple setters: find the device, check its kind, get a dictionary to
// write to, apply the change, and save if the device exists. Each failure before the change leaves
// the configuration untouched.
bool Change(DiskClassText label, Having having, When when,
            const std::function<void(CfgView* config)>& change) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        // No value means that the label is invalid, and DiskClassFind has already said so in
        // messages. An unused label is not an error here.
        const std::optional<DiskClassKind> kind = DiskClassFind(label, messages);
        if (!kind || !CheckKind(*kind, having, *label, messages)) {
            return false;
        }
        const bool exists = *kind != DiskClassKind::Absent;
        // The getter is told whether the device exists, and a null result means that it refused.
        // The change must go through the dictionary it returns.
        CfgView* const config = when == When::Always
                                    ? Zorad_GetDeviceParamDict(*label, exists, messages)
                                    : Zorad_GetHotAddParamDict(*label, exists, messages);
        if (config == nullptr) {
            return false;
        }
        change(config);
        // For a device still to be added the values just wait for the hot-add, so there is nothing
        // yet to write to the file or to publish.
        if (exists) {
            DiskClassSaveSettings();
        }
        return true;
    });
}

// A setting with its rules, used as a template argument by reference. Such an argument needs
// static storage, which is why the flags below are constants of the namespace.
struct Flag {
    const char* key;
    // Must agree with the default that ReadDisk, ReadCDROM or GetFields uses for the key.
    // CfgView_SetBoolIfNotDefault judges by it, so startConnected is true here and in both
    // readers.
    bool byDefault;
    Having having;
    When when;
};
constexpr Flag kExclusive = {"exclusive", false, Having::CDROMs, When::BeforeHotAdd};
constexpr Flag kAllowGuestControl = {"allowGuestConnectionControl", true, Having::CDROMs,
                                     When::Always};
constexpr Flag kStartConnected = {"startConnected", true, Having::Removables, When::Always};
constexpr Flag kDigest = {"digest", false, Having::Disks, When::BeforeHotAdd};
constexpr Flag kCtkEnabled = {"ctkEnabled", false, Having::Disks, When::Always};
constexpr Flag kWriteThrough = {"writeThrough", false, Having::Disks, When::BeforeHotAdd};

// Each flag gets a function of its own, whose plain address can stand in the table at the end.
template <const Flag& flag>
bool SetFlag(Device*, DiskClassText label, bool on) {
    return Change(label, flag.having, flag.when, [&](CfgView* config) {
        CfgView_SetBoolIfNotDefault(config, label->c_str(), flag.key, flag.byDefault, on);
    });
}

bool SetMode(Device*, DiskClassText label, DiskFields::DiskMode mode) {
    // The lambda may hold references to label and mode because Change runs it before it returns.
    return Change(label, Having::Disks, When::BeforeHotAdd, [&](CfgView* config) {
        CfgView_SetEnum(config, label->c_str(), "mode", kModes, mode);
    });
}

// This host has no scheduler for disks, and no cache of their contents.
template <typename Value>
bool SetOnOtherPlatforms(Device*, DiskClassText, Value value) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        Zorad_ErrNotOnThisPlatform(messages);
        // Only text settings are compared with an empty string; for numbers and enums the
        // comparison wouldn't compile and is dropped. An absent text is not an empty one and adds
        // no second message.
        if constexpr (std::is_same_v<Value, const std::optional<std::string>&>) {
            if (value == "") {
                MsgList_Append(messages,
                               "@&!*@*@(msg.disk.noEmptyString)The string argument must not be an "
                               "empty string.");
            }
        }
        return false;
    });
}

bool SetGliskCacheLimit(Device*, DiskClassText, int64_t limit) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        // Serves both the minimum and the maximum. The call fails in any case; a negative limit
        // only adds a second message.
        Zorad_ErrNotOnThisPlatform(messages);
        if (limit < 0) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.disk.invalidNumericValue)The numeric argument is invalid.");
        }
        return false;
    });
}

bool AdjustGlisk(Device*, DiskClassText label) {
    // What was staged for this label is dropped first, although the call then fails.
    ZoradHotPlugManager_DropStagedConfig(label.value_or(""));
    return Zorad_RunWithMessages([](MsgList* messages) {
        Zorad_ErrNotOnThisPlatform(messages);
        return false;
    });
}

bool RekeyByFQID(Device*, DiskClassText, const std::optional<std::string>&,
                 const std::optional<std::string>&) {
    return Zorad_RunWithMessages([](MsgList* messages) {
        Zorad_ErrNotOnThisPlatform(messages);
        return false;
    });
}

// ---- Backings ----------------------------------------------------------------------------------

using Path = std::optional<std::string>;

// A drive that the machine has stays what it is: with a disk's type, a CD-ROM drive would be lost
// to clients, and the next power-on would fail over a disc that is no disk.
bool IsBackingOf(DiskClassKind kind, BackingType type) {
    // The type comes from a client and may be any number, so one without a row is refused even for
    // a new device. A CD-ROM drive given BACKING_DISK fails because that row's flag yields the
    // kind Disk.
    const Backing* const backing = std::ranges::find(kBackings, type, &Backing::type);
    return backing != std::end(kBackings) &&
           (kind == DiskClassKind::Absent || kind == KindOf(backing->flag));
}

bool CheckBacking(DiskClassKind kind, const std::string& label, BackingType type, const Path& path,
                  MsgList* messages) {
    // A path may be left out where a device can be detected. An image is a particular file, and a
    // passed-through device must be named, so neither can do without.
    const bool mayDetect =
        kind != DiskClassKind::Passthrough && type != DiskFields::BACKING_CDROM_IMAGE;
    // The first test that fails supplies the only message. An existing disk is refused whatever
    // the type and path, so the later tests see only drives, passed-through devices and new
    // devices.
    if (kind == DiskClassKind::Disk) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.disk.noDiskChanges)Disk '%s' cannot be changed in a running "
                       "virtual machine.",
                       label.c_str());
    } else if (kind != DiskClassKind::Absent &&
               GetConnectionState(label) == DiskFields::DISK_IS_CONNECTED) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.disk.online.connected)Cannot modify '%s' because it is connected.",
            label.c_str());
    } else if (!IsBackingOf(kind, type)) {
        Zorad_ErrInvalidBackingType(messages, type, label);
    } else if (path == "" || (!path && !mayDetect)) {
        // An empty path is an error for each kind, while a missing one asks for detection if that
        // is possible.
        Zorad_ErrInvalidBackingPath(messages);
    } else {
        return true;
    }
    return false;
}

// As it is written into the machine's file, which may move together with its disks.
std::string ShortenPath(const std::string& path) {
    // The reverse of what ReadDisk does. With the machine in /vm/a, "/vm/a/d.img" becomes "d.img"
    // and "/vm/b/d.img" stays. Joining both directories with an empty name makes them end alike,
    // so that a closing separator doesn't spoil the comparison.
    std::string directory, name;
    File_SplitName(path, &directory, &name);
    return File_IsFullPath(path) &&
                   File_PathJoin(directory, "") == File_PathJoin(MachineDirectory(), "")
               ? name
               : path;
}

bool SetBackingInfo(Device*, DiskClassText label, BackingType type, const Path& path,
                    bool clientDevice) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::optional<DiskClassKind> kind = DiskClassFind(label, messages);
        // All checks come before the first write, so a refused request leaves no half-changed
        // backing.
        if (!kind || !CheckBacking(*kind, *label, type, path, messages)) {
            return false;
        }
        const bool exists = *kind != DiskClassKind::Absent;
        CfgView* const config = Zorad_GetDeviceParamDict(*label, exists, messages);
        if (config == nullptr) {
            return false;
        }
        const char* const name = label->c_str();
        CfgView_SetEnum(config, name, "deviceType", kDeviceTypes, type);
        // A passed-through device has neither of these keys. For the others, leaving out the path
        // is what turns detection on, and giving one turns it off again.
        if (*kind != DiskClassKind::Passthrough) {
            CfgView_SetBoolIfNotDefault(config, name, "autodetect", false, !path);
            CfgView_SetBoolIfNotDefault(config, name, "clientDevice", false, clientDevice);
        }
        if (path) {
            // Only a new disk's file is shortened. Paths of drives and of existing devices are
            // written just as the client gave them.
            config->SetString((!exists && IsDiskFile(type) ? ShortenPath(*path) : *path).c_str(),
                              *label + ".fileName");
        } else if (!exists) {
            // An existing drive keeps its old "fileName" instead, and the "autodetect" flag set
            // above makes ReadCDROM report detection all the same.
            config->SetString(kAutoDetect, *label + ".fileName");
        }
        if (exists) {
            // The recorded result belonged to the old backing. It is replaced before the save, so
            // that clients don't see the new backing with the old state.
            Disk_SetConnectionStatus(*label, false, DEVICE_CONNECT_LATER);  // unknown
            DiskClassSaveSettings();
        }
        return true;
    });
}

bool ConnectionControl(Device*, DiskClassText label, DiskFields::ConnectOp operation) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::optional<DiskClassKind> kind = DiskClassFind(label, messages);
        if (!kind) {
            return false;
        }
        // Any operation other than DISK_CONNECT_OP is taken as a request to disconnect.
        const bool on = operation == DiskFields::DISK_CONNECT_OP;
        if (*kind == DiskClassKind::Disk) {
            NotConnectable(messages, *label);
        } else if (*kind == DiskClassKind::Absent) {
            // The next condition relies on short-circuiting. A device already in the wanted state
            // succeeds without being called. Only exactly DISK_IS_NOT_CONNECTED counts as
            // disconnected, so with an unknown state a disconnection is still carried out.
            Zorad_ErrDoesNotExist(messages, label);
        } else if (GetConnectionState(*label) !=
                       (on ? DiskFields::DISK_IS_CONNECTED : DiskFields::DISK_IS_NOT_CONNECTED) &&
                   Device_ConnectExplained(Device_Lookup(*label), on, messages) !=
                       DEVICE_CONNECT_DONE) {
            // This general line comes after whatever reason the device itself has put into
            // messages.
            MsgList_Append(messages,
                           "@&!*@*@(msg.disk.onlineConnectFail)Connection control operation failed "
                           "for disk '%s'.",
                           label->c_str());
        } else {
            return true;
        }
        return false;
    });
}

// ---- Hot plug ----------------------------------------------------------------------------------

void AnswerHotPlug(const ZoradDeviceRequest& target, int status, const MsgList& messages) {
    ZoradHotPlugManager_Answer(target.request, status, messages);
}

void AnswerHotRemove(const ZoradDeviceRequest& target, int status, const MsgList& messages) {
    FTConfigDevice device;
    // Only a successful removal moves the search point: taking unit 3 off a bus records 3 under
    // that bus's prefix and number. The client gets its answer in either case.
    if (status >= HOTPLUG_DONE && FTConfig_ParseDeviceName(target.name, &device)) {
        // The next search for a free unit starts there.
        ConfigDB_Set(DictionaryValue::Int32(static_cast<int32_t>(device.unit)),
                     ConfigLayer::Recording,
                     device.prefix + std::to_string(device.bus) + ".searchPoint");
    }
    AnswerHotPlug(target, status, messages);
}

void SetPresent(Device*, const ZoradRequest& request, DiskClassText label, bool present) {
    // The request is answered once: here with an error, or later by the function given to the
    // hot-plug manager. Success is therefore not reported from here.
    MsgList messages;
    if (const std::optional<DiskClassKind> kind = DiskClassFind(label, &messages)) {
        const bool exists = *kind != DiskClassKind::Absent;
        if (Disk_NameIsIDE(*label)) {
            MsgList_Append(&messages,
                           "@&!*@*@(msg.disk.noHotPlug)Hot-plug operations are not supported on "
                           "this device (%s).",
                           label->c_str());
        } else if (present && exists) {
            Zorad_ErrHotAddAlreadyExists(&messages, label);
        } else if (!present && !exists) {
            Zorad_ErrHotRemoveDoesNotExist(&messages, label);
        } else {
            // Called for the message it adds when a batch is under way; its return value isn't
            // needed.
            ZoradHotPlugManager_IsBatchActive(&messages);
        }
    }
    // A message is the only sign of failure here, an invalid label included. A new test above must
    // therefore add one, or the action is queued regardless.
    if (MsgList_HasMsg(messages)) {
        return Zorad_ReplyError(request, messages);
    }
    // The request travels with the label, so that the answer finds its client. A removal has its
    // own answer function because of the search point.
    ZoradHotPlugManager_QueueAction(
        present ? ZoradHotPlugAction::Add : ZoradHotPlugAction::RemoveAndWait, {request, *label},
        present ? AnswerHotPlug : AnswerHotRemove);
}

}  // namespace

std::optional<DiskClassKind> DiskClassFind(DiskClassText label, MsgList* messages) {
    // There are three outcomes: no value with a message for an invalid label, Absent for a valid
    // one that no device has, and otherwise the device's kind.
    CfgView* const config = ConfigDB_GetCfgView();
    FTConfigDevice device;
    // Units count from 0, so on an adapter with 16 units, 15 is the last one accepted. The tests
    // run in this order because the limit depends on the parsed prefix and bus.
    if (!label || !FTConfig_ParseDeviceName(*label, &device) ||
        static_cast<int64_t>(device.unit) >=
            FTConfig_GetMaxUnits(config, device.prefix + std::to_string(device.bus))) {
        Zorad_ErrInvalidDeviceLabel(messages, label);
        return {};
    }
    for (const FTConfigDevice& other :
         FTConfig_ListDevices(config, FTCONFIG_ALL_ADAPTERS | FTCONFIG_ALL_TYPES)) {
        // Case is ignored, so a client may spell a label differently from the configuration and
        // still mean the same device.
        if (StrUtil_EqualsNoCase(other.name, *label)) {
            return KindOf(other.flags);
        }
    }
    return DiskClassKind::Absent;
}

bool DiskClassFindDisk(DiskClassText label, MsgList* messages) {
    const std::optional<DiskClassKind> kind = DiskClassFind(label, messages);
    // Unlike the setters, callers of this need a disk that exists, so an unused label is an error
    // with its own message.
    if (kind == DiskClassKind::Absent) {
        Zorad_ErrDoesNotExist(messages, label);
    }
    // CheckKind would accept Absent, so that case is excluded first. Then only drives and
    // passed-through devices are left for it to refuse.
    return kind && kind != DiskClassKind::Absent &&
           CheckKind(*kind, Having::Disks, *label, messages);
}

void DiskClassSaveSettings() {
    // The file is written first, so that clients are told of settings that have already been
    // handed to it.
    ConfigDB_WriteConfig();
    Disk_Publish();
}

// A .sync entry returns its result at once; an .async one gets the request and answers it itself,
// perhaps much later. ShrinkDiskCancel ignores its label and does the same as ShrinkCancel.
const ZoradVTable_Disk _zoradvtable_Disk = {
    .fieldsGet = GetFields,
    .SetPresent = {.async = SetPresent},
    .SetExclusiveAccess = {.sync = SetFlag<kExclusive>},
    .SetAllowGuestControl = {.sync = SetFlag<kAllowGuestControl>},
    .SetStartConnected = {.sync = SetFlag<kStartConnected>},
    .SetBackingInfo = {.sync = SetBackingInfo},
    .SetDigest = {.sync = SetFlag<kDigest>},
    .SetCtkEnabled = {.sync = SetFlag<kCtkEnabled>},
    .SetWriteThrough = {.sync = SetFlag<kWriteThrough>},
    .SetShares = {.sync = SetOnOtherPlatforms<DiskClassText>},
    .SetBandwidthCap = {.sync = SetOnOtherPlatforms<int64_t>},
    .SetThroughputCap = {.sync = SetOnOtherPlatforms<int64_t>},
    .SetReservation = {.sync = SetOnOtherPlatforms<int32_t>},
    .SetMode = {.sync = SetMode},
    .SetSharing = {.async = DiskClassSetSharing},
    .SetGliskEnabled = {.sync = SetOnOtherPlatforms<bool>},
    .SetGliskMode = {.sync = SetOnOtherPlatforms<DiskFields::GliskMode>},
    .SetGliskModule = {.sync = SetOnOtherPlatforms<DiskClassText>},
    .SetGliskConsistencyType = {.sync = SetOnOtherPlatforms<DiskFields::GliskConsistencyType>},
    .SetGliskShares = {.sync = SetOnOtherPlatforms<int64_t>},
    .SetGliskCacheMin = {.sync = SetGliskCacheLimit},
    .SetGliskCacheMax = {.sync = SetGliskCacheLimit},
    .SetGliskBlockSize = {.sync = SetOnOtherPlatforms<int64_t>},
    .SetPolicy = {.async = DiskClassSetPolicy},
    .Extend = {.async = DiskClassExtend},
    .Shrink = {.async = DiskClassShrink},
    .ShrinkCancel = {.async = DiskClassShrinkCancel},
    .RekeyByFQID = {.sync = RekeyByFQID},
    .ConnectionControl = {.sync = ConnectionControl},
    .AdjustGlisk = {.sync = AdjustGlisk},
    .Wipe = {.async = DiskClassWipe},
    .WipeCancel = {.async = DiskClassWipeCancel},
    .ShrinkDisk = {.async = DiskClassShrinkDisk},
    .ShrinkDiskCancel = {.async = [](Device* device, const ZoradRequest& request,
                                     DiskClassText) { DiskClassShrinkCancel(device, request); }},
    .PromoteDisk = {.async = DiskClassPromote},
    .PromoteDiskCancel = {.sync = DiskClassPromoteCancel},
    .Branch = {.async = DiskClassBranch},
    .BranchCancel = {.sync = DiskClassBranchCancel},
    .SetMetadata = {.async = DiskClassSetMetadata},
};
