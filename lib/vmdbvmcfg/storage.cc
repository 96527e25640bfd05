/*
 * Maps disk controllers and the devices on the IDE, SCSI, NVMe and SATA buses between the
 * configuration and the tree. The controllers are described to VmdbVmCfgMapDevices, while MapBus
 * walks each controller and unit of a Bus and hands it to ReadOne or WriteOne. These settle the
 * kind of device and pass it on to MapDisk, the CD-ROM methods or the generic SCSI rows. The
 * transfer carries the direction and the running counts of disks and drives, so names and order
 * numbers continue from one bus to the next.
 */
#include "lib/vmdbvmcfg/storage.h"

#include <algorithm>
#include <cstring>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/vmdbvmcfg/deviceKind.h"

namespace {

using enum VmdbVmCfgType;

// ---- Controllers -----------------------------------------------------------------------------

constexpr int kControllers = 4;  // of each kind

// Reading passes on a missing key as an empty optional, without a default. Writing accepts just
// the three known words; with another value in the tree, the key stays as it was and the call
// still succeeds.
VmdbError MapSharedBus(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    const std::string path = device.classNode + "sharedBus";
    const std::string key = device.key + ".sharedBus";
    if (!transfer->writes) {
        return VmdbVmCfgSetString(transfer, path, transfer->view->GetString(nullptr, key));
    }
    std::string value;
    VMDB_TRY(Vmdb_Get(transfer->vmdb, path, &value));
    if (value == "physical" || value == "virtual" || value == "none") {
        VmdbVmCfgWriteStringValue(transfer, key, nullptr, value);
    }
    return VMDB_SUCCESS;
}

constexpr VmdbVmCfgRow kScsiCtlr[] = {
    {"virtualDev", "%s.virtualDev", Name, "buslogic"},
    {"pciSlotNumber", "%s.pciSlotNumber", Int, "-1"},
};
constexpr VmdbVmCfgRow kNvmeCtlr[] = {
    {"virtualDev", "%s.virtualDev", Name, "nvme"},
    {"pciSlotNumber", "%s.pciSlotNumber", Int, "-1"},
};
constexpr VmdbVmCfgRow kSataCtlr[] = {
    {"virtualDev", "%s.virtualDev", Name, "ahci"},
    {"pciSlotNumber", "%s.pciSlotNumber", Int, "-1"},
};

// ---- Buses -----------------------------------------------------------------------------------

enum BusBit : uint32_t { IDE = 1, SCSI = 2, NVME = 4, SATA = 8, ALL = 15 };

// What sets one bus apart from the others, so that MapBus and the methods below it need little
// code for a single bus. The bit lets DiskType name several buses in one mask.
struct Bus {
    BusBit bit;
    const char* key;        // "ide1:0" is unit 0 on controller 1
    const char* className;  // of its devices
    int controllers;
    int units;                // on each
    const char* oldDiskType;  // of an image before version 8 of the configuration
    const char* driveType;    // of a CD-ROM drive; null: the bus has none
    // The default of "virtualDev", where a controller comes with the first device on it.
    const char* adapter = nullptr;
};
constexpr Bus kIde = {IDE, "ide", "ideDev", 2, 2, "ata-hardDisk", "atapi-cdrom"};
constexpr Bus kScsi = {SCSI, "scsi",          "scsiDev",    kControllers,
                       16,   "scsi-hardDisk", "scsi-cdrom", "buslogic"};
constexpr Bus kNvme = {NVME, "nvme", "nvmeDev", kControllers, 15, "disk", nullptr, "nvme"};
constexpr Bus kSata = {SATA, "sata", "sataDev", kControllers, 30, "disk", "atapi-cdrom"};

// The device types of hard disks. All others are CD-ROM drives, but for those below.
struct DiskType {
    const char* word;
    // A word that is used on a bus outside this mask isn't taken for a disk there.
    uint32_t buses;
    uint32_t hostDevice;  // where it stands for a device of the host; elsewhere for an image
};
// For example, "scsi-passthru-rdm" is a host device on SCSI, an image on SATA and no disk type at
// all on IDE or NVMe. "rawDisk" stands for a host device on all four buses.
constexpr DiskType kDiskTypes[] = {
    {"disk", ALL, 0},
    {"ata-hardDisk", IDE | SATA, 0},
    {"scsi-hardDisk", SCSI | SATA, 0},
    {"rawDisk", ALL, ALL},
    {"plainDisk", ALL, 0},
    {"scsi-passthru-rdm", SCSI | SATA, SCSI},
    {"scsi-nonpassthru-rdm", SCSI | SATA, SCSI},
};
constexpr const char* kFlatDisk = "plainDisk";
constexpr const char* kPassedThroughDisk = "scsi-passthru-rdm";
constexpr const char* kGenericScsi = "scsi-passthru";
constexpr const char* kHidden = "Glisk";  // a cache, which isn't in the tree

// Compares without regard to case and returns null if the word is unknown or doesn't belong on
// this bus. "ata-hardDisk" is found on IDE and SATA but gives null on SCSI, where ReadOne then
// goes on to treat the device as a CD-ROM drive.
const DiskType* FindDiskType(const Bus& bus, const std::string& word) {
    const auto found = std::ranges::find_if(kDiskTypes, [&](const DiskType& type) {
        return (type.buses & bus.bit) != 0 && StrUtil_EqualsNoCase(word, type.word);
    });
    return found == std::end(kDiskTypes) ? nullptr : found;
}

// ---- Capacities ------------------------------------------------------------------------------
//
// A limit is a number and a unit letter in the configuration ("100M"), and a count of units of
// 2^shift in the tree.

constexpr int64_t kUnlimited = -1;
// Both special values are negative, so they can't be mistaken for a count, which is 0 or more.
constexpr int64_t kOff = -2;
constexpr char kUnits[] = {'\0', 'k', 'M', 'G', 'T', 'P', 'E'};  // 1,024 times as large each

// Returns the limit in units of 2^shift, or kUnlimited or kOff. With shift 10, "100M" has power 20
// and scale 2^10, which gives 102400. A number without a letter already counts such units, so
// "512" stays 512. Only the first character after the number and blanks is looked at, so "100MB"
// equals "100M". A missing key, an empty text and one that doesn't start with a number all mean no
// limit.
int64_t VmdbVmCfgGetDiskSchedCap(CfgView* view, const std::string& key, int shift) {
    const std::string text = view->GetString("none", key).value_or("none");
    if (text.empty() || StrUtil_EqualsNoCase(text, "none")) {
        return kUnlimited;
    }
    if (StrUtil_EqualsNoCase(text, "off")) {
        return kOff;
    }
    uint32_t number;
    const char* rest = text.c_str();
    if (!StrUtil_ScanUint32(&number, &rest)) {
        Log("%s: Ignoring invalid value %s for %s.\n", __func__, text.c_str(), key.c_str());
        return kUnlimited;
    }
    rest += strspn(rest, " \t");
    // A bare "0" means off, but a zero with a letter, such as "0k", goes on and yields 0.
    if (*rest == '\0') {
        return number == 0 ? kOff : int64_t{number};
    }
    // Setting bit 0x20 makes the comparison of letters ignore case.
    const auto sameLetter = [&](char unit) { return (unit | 0x20) == (*rest | 0x20); };
    // The search starts behind the '\0' entry, which stands for no letter and has been dealt with
    // above.
    const auto unit = std::ranges::find_if(kUnits + 1, std::end(kUnits), sameLetter);
    // 'J' isn't in kUnits but is accepted as a multiplier of 1.
    if (unit == std::end(kUnits) && !sameLetter('J')) {
        Log("%s: Ignoring unknown multiplier %s for %s.\n", __func__, rest, key.c_str());
        return number;
    }
    const int power = unit == std::end(kUnits) ? 0 : static_cast<int>(unit - kUnits) * 10;
    // With the shifts in use, 0 and 10, only 'J' with shift 10 gets here. The result is rounded
    // down: "4096J" gives 4 and "1000J" gives 0.
    if (power < shift) {
        return number >> (shift - power);
    }
    const int64_t scale = int64_t{1} << (power - shift);
    // Checked by division beforehand, because the product itself could overflow. "16E" with shift
    // 0 has scale 2^60, of which only 7 fit, so it becomes INT64_MAX.
    return number > INT64_MAX / scale ? INT64_MAX : number * scale;
}

// The reverse of VmdbVmCfgGetDiskSchedCap, with the same shift. 102400 with shift 10 starts at
// 'k', divides evenly once and becomes "100M". Zero is written as "0k" because a bare "0" would be
// read back as off. Negative values other than kOff become "none".
std::string FormatCapacity(int64_t value, int shift) {
    if (value <= 0) {
        return value == 0 ? "0k" : value == kOff ? "off" : "none";
    }
    size_t unit = static_cast<size_t>(shift) / 10;
    const auto isLast = [&] { return unit + 1 == std::size(kUnits); };
    // Divides only while nothing is lost, to get the shortest exact text.
    for (; value % 1024 == 0 && !isLast(); unit++) {
        value /= 1024;
    }
    // The reader scans a 32-bit number, so a larger value has to move to a bigger unit even if a
    // remainder is lost. 4294967297 with shift 0 becomes "4194304k", which is 1 less.
    for (; value > UINT32_MAX && !isLast(); unit++) {
        value /= 1024;
    }
    return std::to_string(std::min<int64_t>(value, UINT32_MAX)) +
           (unit == 0 ? "" : std::string(1, kUnits[unit]));
}

// When writing, compares the numbers and not the texts, so a key whose meaning hasn't changed
// keeps its spelling. With shift 0, "1024k" stays as it is while the tree says 1048576, and isn't
// rewritten as "1M".
VmdbError MapCapacity(VmdbVmCfgTransfer* transfer, const std::string& path, const std::string& key,
                      int shift) {
    const int64_t configured = VmdbVmCfgGetDiskSchedCap(transfer->view, key, shift);
    if (!transfer->writes) {
        return VmdbVmCfgSetInt(transfer, path, configured);
    }
    int64_t value;
    VMDB_TRY(Vmdb_GetLong(transfer->vmdb, path, &value));
    if (value != configured) {
        VmdbVmCfgWriteStringValue(transfer, key, "none", FormatCapacity(value, shift));
    }
    return VMDB_SUCCESS;
}

// ---- Hard disks ------------------------------------------------------------------------------

constexpr VmdbVmCfgRow kDisk[] = {
    {"file", "%s.fileName", Str},
    {"writethru", "%s.writeThrough", Bool},
    {"digest", "%s.Digest", Bool},
    {"ctkEnabled", "%s.ctkEnabled", Bool},
    {"sched/shares", "sched.%s.shares", Str},
    {"Glisk/cache/enabled", "sched.%s.Glisk.enabled", Bool},
    {"Glisk/cache/sizeMin", "sched.%s.Glisk.min", Int64},
    {"Glisk/cache/sizeMax", "sched.%s.Glisk.max", Int64},
    {"Glisk/cache/sizeShares", "sched.%s.Glisk.shares", Int64},
    {"Glisk/cache/mode", "sched.%s.Glisk.mode", Str, "write_thru"},
    {"Glisk/cache/module", "sched.%s.Glisk.module", Str},
    {"Glisk/cache/moduleVersion", "sched.%s.Glisk.moduleVersion", Str},
    {"Glisk/cache/transferType", "sched.%s.Glisk.transferType", Str, "flush"},
    {"Glisk/cache/consistencyType", "sched.%s.Glisk.consistencyType", Str, "strong"},
    {"Glisk/cache/blockSize", "sched.%s.Glisk.blockSize", Int64},
    {"Glisk/device/size", "%s.Glisk.size", Int64},
};
constexpr VmdbVmCfgEnumRow kModes[] = {
    {"persistent"}, {"nonpersistent"},          {"undoable"},
    {"append"},     {"independent-persistent"}, {"independent-nonpersistent"},
};
// Kept apart from kDisk because MapDisk doesn't take the mode from the tree for every disk type.
constexpr VmdbVmCfgRow kMode[] = {{"mode", "%s.mode", Word, "persistent", kModes}};

// Whether the tree has a "hostif/device/type" node that tells the kinds of host device apart. On
// the other buses a host device can only be a "rawDisk".
bool TellsHostDevice(const Bus& bus) { return (bus.bit & (SCSI | NVME)) != 0; }

// Splits the one device type into the nodes that FindTypeToWrite puts together again. Whether the
// type means a host device depends on the bus, so its mask is tested with the bus bit. An image is
// marked as flat only for "plainDisk", and not on SATA.
VmdbError ReadBacking(VmdbVmCfgTransfer* transfer, const Bus& bus, const DiskType& type,
                      const std::string& disk) {
    if ((type.hostDevice & bus.bit) == 0) {
        VMDB_TRY(VmdbVmCfgSetString(transfer, disk + "hostif", "file"));
        return VmdbVmCfgSetBool(transfer, disk + "hostif/file/flat",
                                type.word == std::string_view(kFlatDisk) && bus.bit != SATA);
    }
    VMDB_TRY(VmdbVmCfgSetString(transfer, disk + "hostif", "device"));
    return TellsHostDevice(bus)
               ? VmdbVmCfgSetString(transfer, disk + "hostif/device/type", type.word)
               : VMDB_SUCCESS;
}

// Works out the "deviceType" word from the backing in the tree. An image is "disk" from
// configuration version 8 on; before that it is "plainDisk" if flat and otherwise the bus's own
// word, such as "scsi-hardDisk". A combination that doesn't fit gives VMDB_BAD_ARGUMENT.
VmdbError FindTypeToWrite(VmdbVmCfgTransfer* transfer, const Bus& bus, const std::string& disk,
                          std::string* type) {
    std::string hostif;
    VMDB_TRY(Vmdb_Get(transfer->vmdb, disk + "hostif", &hostif));
    if (hostif == "device") {
        *type = "rawDisk";
        if (TellsHostDevice(bus)) {
            VMDB_TRY(Vmdb_Get(transfer->vmdb, disk + "hostif/device/type", type));
        }
        // The word comes from the tree, so it must be a type that means a host device on this very
        // bus. "disk" fails here, and on NVMe only "rawDisk" passes.
        const DiskType* const found = FindDiskType(bus, *type);
        return found != nullptr && (found->hostDevice & bus.bit) != 0 ? VMDB_SUCCESS
                                                                      : VMDB_BAD_ARGUMENT;
    }
    *type = "disk";
    // On SATA each "hostif" other than "device" counts as an image, and neither the version nor
    // the flat node is consulted.
    if (bus.bit == SATA) {
        return VMDB_SUCCESS;
    }
    if (hostif != "file") {
        return VMDB_BAD_ARGUMENT;
    }
    if (transfer->configVersion < 8) {
        bool isFlat;
        VMDB_TRY(Vmdb_GetBool(transfer->vmdb, disk + "hostif/file/flat", &isFlat));
        *type = isFlat ? kFlatDisk : bus.oldDiskType;
    }
    return VMDB_SUCCESS;
}

// Works in both directions. readType is used only when reading and is null when writing, where the
// type is found from the tree instead.
VmdbError MapDisk(VmdbVmCfgTransfer* transfer, const Bus& bus, const DiskType* readType,
                  const VmdbVmCfgDevice& device) {
    const std::string disk = device.classNode + "subclass/disk/";
    std::string type;
    if (transfer->writes) {
        VMDB_TRY(FindTypeToWrite(transfer, bus, disk, &type));
        VmdbVmCfgWriteStringValue(transfer, device.key + ".deviceType", "disk", type);
    } else {
        VMDB_TRY(ReadBacking(transfer, bus, *readType, disk));
    }
    // The type is filled in only when writing, so reading goes to the other branch. A
    // passed-through disk is written as persistent whatever mode the tree holds.
    if (type == kPassedThroughDisk) {
        VmdbVmCfgWriteStringValue(transfer, device.key + ".mode", "persistent", "persistent");
    } else {
        VMDB_TRY(VmdbVmCfgMapRows(transfer, disk, kMode, device.key));
    }
    // The two caps differ in their units: shift 0 makes the tree count single units, shift 10
    // units of 1,024. The same text "1M" therefore reads as 1048576 here and as 1024 for the
    // bandwidth.
    VMDB_TRY(
        MapCapacity(transfer, disk + "sched/limit", "sched." + device.key + ".throughputCap", 0));
    VMDB_TRY(MapCapacity(transfer, disk + "sched/bandwidthCap",
                         "sched." + device.key + ".bandwidthCap", 10));
    return VmdbVmCfgMapRows(transfer, disk, kDisk, device.key);
}

// ---- CD-ROM drives and generic SCSI devices --------------------------------------------------

constexpr const char* kAnyDrive = "auto detect";  // "fileName" then says that any will do
constexpr VmdbVmCfgRow kImage[] = {{"hostif/image/filePath", "%s.fileName", Str}};
constexpr VmdbVmCfgRow kDriveName[] = {{"hostif/device/hostdev", "%s.fileName", Str}};
constexpr VmdbVmCfgRow kDrive[] = {
    {"hostif/device/exclusive", "%s.exclusive", Bool},
    {"hostif/device/clientDevice", "%s.clientDevice", Bool},
};
constexpr VmdbVmCfgRow kGeneric[] = {{"hostdev", "%s.fileName", Str}};

// A type other than "cdrom-image" is read as a drive of the host, including words that this code
// doesn't know. Only "cdrom-raw" sets the raw node.
VmdbError ReadCdrom(VmdbVmCfgTransfer* transfer, const Bus& bus, const std::string& type,
                    const VmdbVmCfgDevice& device) {
    const std::string cdrom = device.classNode + "subclass/cdrom/";
    const bool isImage = StrUtil_EqualsNoCase(type, "cdrom-image");
    VMDB_TRY(VmdbVmCfgSetString(transfer, cdrom + "hostif", isImage ? "image" : "device"));
    if (isImage) {
        return VmdbVmCfgMapRows(transfer, cdrom, kImage, device.key);
    }
    VMDB_TRY(VmdbVmCfgMapRows(transfer, cdrom, kDriveName, device.key));
    VMDB_TRY(VmdbVmCfgMapRows(transfer, cdrom, kDrive, device.key));
    CfgView* const view = transfer->view;
    // The client's device matters on IDE alone; there a missing or "auto detect" file name doesn't
    // by itself turn on autodetection.
    const bool isOfClient = bus.bit == IDE && view->GetBool(false, device.key + ".clientDevice");
    // A missing file name counts as "auto detect".
    const std::string drive =
        view->GetString(nullptr, device.key + ".fileName").value_or(kAnyDrive);
    VMDB_TRY(VmdbVmCfgSetBool(transfer, cdrom + "hostif/device/autodetect",
                              (!isOfClient && StrUtil_EqualsNoCase(drive, kAnyDrive)) ||
                                  view->GetBool(false, device.key + ".autodetect")));
    return VmdbVmCfgSetBool(transfer, cdrom + "hostif/device/raw",
                            StrUtil_EqualsNoCase(type, "cdrom-raw"));
}

VmdbError WriteCdrom(VmdbVmCfgTransfer* transfer, const Bus& bus, const VmdbVmCfgDevice& device) {
    const std::string cdrom = device.classNode + "subclass/cdrom/";
    const std::string typeKey = device.key + ".deviceType";
    std::string hostif;
    VMDB_TRY(Vmdb_Get(transfer->vmdb, cdrom + "hostif", &hostif));
    if (hostif == "image") {
        VmdbVmCfgWriteStringValue(transfer, typeKey, "disk", "cdrom-image");
        // An image isn't a device of the client, so a setting left over from a drive is cleared.
        VmdbVmCfgWriteBoolValue(transfer, device.key + ".clientDevice", false, false);
        return VmdbVmCfgMapRows(transfer, cdrom, kImage, device.key);
    }
    bool isRaw;
    bool autodetect;
    VMDB_TRY(Vmdb_GetBool(transfer->vmdb, cdrom + "hostif/device/raw", &isRaw));
    VMDB_TRY(Vmdb_GetBool(transfer->vmdb, cdrom + "hostif/device/autodetect", &autodetect));
    VmdbVmCfgWriteStringValue(transfer, typeKey, "disk", isRaw ? "cdrom-raw" : bus.driveType);
    VMDB_TRY(VmdbVmCfgMapRows(transfer, cdrom, kDrive, device.key));
    // With autodetection the tree's drive name isn't written. A configured name is replaced with
    // "auto detect", since an old one would look like a chosen drive; a missing name is left
    // missing, because ReadCdrom takes that as "auto detect" as well.
    if (!autodetect) {
        VMDB_TRY(VmdbVmCfgMapRows(transfer, cdrom, kDriveName, device.key));
    } else if (!transfer->view->NotSet(device.key + ".fileName")) {
        VmdbVmCfgWriteStringValue(transfer, device.key + ".fileName", nullptr, kAnyDrive);
    }
    VmdbVmCfgWriteBoolValue(transfer, device.key + ".autodetect", false, autodetect);
    return VMDB_SUCCESS;
}

// ---- Devices ---------------------------------------------------------------------------------

std::string UnitNumber(int controller, int unit) {
    return std::to_string(controller) + ":" + std::to_string(unit);
}
// Unit 3 on SCSI controller 0 gets the key "scsi0:3". The medium is provisional: ReadOne and
// WriteOne set it once they know the kind of device.
VmdbVmCfgDevice MakeDevice(const Bus& bus, int controller, int unit) {
    const std::string number = UnitNumber(controller, unit);
    return VmdbVmCfgMakeDevice(bus.className, number, bus.key + number, VmdbVmCfgMedia::Fixed);
}

// Publishes one configured device and then maps its settings. The counter for its kind gives both
// name and order, so the third hard disk is "Hard Disk 3" with order 20003. The generic SCSI
// counter belongs to MapBus and starts again with each call.
VmdbError ReadOne(VmdbVmCfgTransfer* transfer, const Bus& bus, int controller, int unit,
                  int32_t* genericDevices) {
    if (!transfer->view->GetBool(false, bus.key + UnitNumber(controller, unit) + ".present")) {
        return VMDB_SUCCESS;
    }
    VmdbVmCfgDevice device = MakeDevice(bus, controller, unit);
    const std::string type =
        transfer->view->GetString("disk", device.key + ".deviceType").value_or("disk");
    const DiskType* const diskType = FindDiskType(bus, type);
    const bool isGeneric = bus.bit == SCSI && StrUtil_EqualsNoCase(type, kGenericScsi);
    // Only NVMe has no CD-ROM drives, so there a word that isn't a disk type ends the mapping with
    // an error. On the other buses such a word falls through to the CD-ROM case.
    if (diskType == nullptr && bus.driveType == nullptr) {
        return VMDB_NOT_IMPLEMENTED;
    }
    // Returns before a counter moves, so a hidden device leaves no gap in the numbers.
    if (StrUtil_EqualsNoCase(type, kHidden)) {
        return VMDB_SUCCESS;
    }
    // The CD-ROM values are the defaults, and the branches below replace them for the other kinds.
    int32_t* count = &transfer->cdroms;
    int32_t order = 30000;
    const char* name = "CD-ROM ";
    const char* subclass = "cdrom";
    if (diskType != nullptr) {
        count = &transfer->hardDisks;
        order = 20000;
        name = "Hard Disk ";
        subclass = "disk";
    } else if (isGeneric) {
        count = genericDevices;
        order = 100000;
        name = "Generic SCSI ";
        subclass = "passthru";
    }
    device.media = diskType != nullptr ? VmdbVmCfgMedia::Fixed : VmdbVmCfgMedia::Removable;
    ++*count;
    VMDB_TRY(
        VmdbVmCfgPublishDevice(transfer, device, order + *count, name + std::to_string(*count)));
    VMDB_TRY(VmdbVmCfgSetInt(transfer, device.classNode + "ctlrIx", controller));
    VMDB_TRY(VmdbVmCfgSetInt(transfer, device.classNode + "ix", unit));
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.classNode + "subclass", subclass));
    return diskType != nullptr ? MapDisk(transfer, bus, diskType, device)
           : isGeneric         ? VmdbVmCfgMapRows(transfer, device.classNode + "subclass/passthru/",
                                                  kGeneric, device.key)
                               : ReadCdrom(transfer, bus, type, device);
}

// Takes the presence from the device index and reports it through the pointer, which MapBus uses
// to see whether the controller is needed. The subclass in the tree then decides which settings
// are written. A CD-ROM drive on NVMe or an unknown subclass gives VMDB_BAD_ARGUMENT.
VmdbError WriteOne(VmdbVmCfgTransfer* transfer, const Bus& bus, int controller, int unit,
                   bool* present) {
    VmdbVmCfgDevice device = MakeDevice(bus, controller, unit);
    const VmdbVmCfgDevRecord* const record =
        VmdbVmCfgDevIndexLookup(transfer->devices, bus.className, controller, unit);
    *present = record != nullptr && record->present;
    if (!*present) {
        // Nobody can have removed a device that the tree doesn't show.
        const auto isHidden = [&] {
            return StrUtil_EqualsNoCase(
                transfer->view->GetString("disk", device.key + ".deviceType").value_or(""),
                kHidden);
        };
        // Written only if the configuration says the device is there, so units that were never
        // used get no key.
        if (transfer->view->GetBool(false, device.key + ".present") && !isHidden()) {
            VmdbVmCfgWriteBoolValue(transfer, device.key + ".present", false, false);
        }
        return VMDB_SUCCESS;
    }
    VmdbVmCfgWriteBoolValue(transfer, device.key + ".present", false, true);
    // The element found through the index replaces the paths from MakeDevice, and all tree access
    // below must go through it. The configuration key still comes from controller and unit.
    device.element = record->path;
    device.classNode = record->path + "class/" + bus.className + "/";
    std::string subclass;
    VMDB_TRY(Vmdb_Get(transfer->vmdb, device.classNode + "subclass", &subclass));
    // The medium has to be set before VmdbVmCfgMapMedia is given the device.
    device.media = subclass == "disk" ? VmdbVmCfgMedia::Fixed : VmdbVmCfgMedia::Removable;
    VMDB_TRY(VmdbVmCfgMapMedia(transfer, device));
    if (subclass == "disk") {
        return MapDisk(transfer, bus, nullptr, device);
    }
    if (subclass == "cdrom" && bus.driveType != nullptr) {
        return WriteCdrom(transfer, bus, device);
    }
    if (subclass == "passthru") {
        VmdbVmCfgWriteStringValue(transfer, device.key + ".deviceType", "disk", kGenericScsi);
        return VmdbVmCfgMapRows(transfer, device.classNode + "subclass/passthru/", kGeneric,
                                device.key);
    }
    return VMDB_BAD_ARGUMENT;
}

// A controller that comes into use with a device takes the adapter kind of controller 0.
void UseController(VmdbVmCfgTransfer* transfer, const Bus& bus, int controller) {
    const std::string key = bus.key + std::to_string(controller);
    // A controller that is already present keeps its own adapter kind.
    if (!transfer->view->GetBool(false, key + ".present")) {
        VmdbVmCfgWriteBoolValue(transfer, key + ".present", false, true);
        const std::string first = std::string(bus.key) + "0.virtualDev";
        // If "scsi0.virtualDev" is "lsilogic", a new scsi1 gets "lsilogic" too. If controller 0
        // has no such key, the bus's default is used, here "buslogic".
        VmdbVmCfgWriteStringValue(
            transfer, key + ".virtualDev", bus.adapter,
            transfer->view->GetString(bus.adapter, first).value_or(bus.adapter));
    }
}

// Goes through all units of the bus in ascending order, which fixes the numbering of the devices
// when reading. The first error ends the walk, and what was mapped before it stays.
VmdbError MapBus(VmdbVmCfgTransfer* transfer, const Bus& bus) {
    int32_t genericDevices = 0;
    for (int controller = 0; controller < bus.controllers; controller++) {
        // Reading skips all units of an absent controller, except on IDE, where no such key is
        // asked for. Writing must visit them all, since a device may have been added on a
        // controller that isn't present yet, or removed from one.
        if (!transfer->writes && bus.bit != IDE &&
            !transfer->view->GetBool(false, bus.key + std::to_string(controller) + ".present")) {
            continue;
        }
        bool isInUse = false;
        for (int unit = 0; unit < bus.units; unit++) {
            if (!transfer->writes) {
                VMDB_TRY(ReadOne(transfer, bus, controller, unit, &genericDevices));
                continue;
            }
            bool present;
            VMDB_TRY(WriteOne(transfer, bus, controller, unit, &present));
            isInUse |= present;
        }
        // IDE and SATA have no default adapter, so their controllers aren't switched on here.
        if (isInUse && bus.adapter != nullptr) {
            UseController(transfer, bus, controller);
        }
    }
    return VMDB_SUCCESS;
}

}  // namespace

VmdbError VmdbVmCfgMapScsiCtlr(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "scsiCtlr",
                                          .key = "scsi",
                                          .name = "SCSI Controller",
                                          .order = 150001,
                                          .count = kControllers,
                                          .rows = kScsiCtlr,
                                          .mapMore = MapSharedBus});
}
VmdbError VmdbVmCfgMapNvmeCtlr(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "nvmeCtlr",
                                          .key = "nvme",
                                          .name = "NVMe Controller",
                                          .order = 220001,
                                          .count = kControllers,
                                          .rows = kNvmeCtlr,
                                          .mapMore = MapSharedBus});
}
// Unlike the other two kinds, SATA controllers have no "sharedBus" setting, so there is no
// mapMore.
VmdbError VmdbVmCfgMapSataCtlr(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "sataCtlr",
                                          .key = "sata",
                                          .name = "SATA Controller",
                                          .order = 210001,
                                          .count = kControllers,
                                          .rows = kSataCtlr});
}

// When reading, the order in which these four are called with one transfer decides the numbers:
// disks on the bus mapped first get the lowest ones.
VmdbError VmdbVmCfgMapIde(VmdbVmCfgTransfer* transfer) { return MapBus(transfer, kIde); }
VmdbError VmdbVmCfgMapScsi(VmdbVmCfgTransfer* transfer) { return MapBus(transfer, kScsi); }
VmdbError VmdbVmCfgMapNvme(VmdbVmCfgTransfer* transfer) { return MapBus(transfer, kNvme); }
VmdbError VmdbVmCfgMapSata(VmdbVmCfgTransfer* transfer) { return MapBus(transfer, kSata); }
