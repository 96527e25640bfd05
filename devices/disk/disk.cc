// Adapters by their index, the list of handles, and what the configuration says of a disk.
#include "devices/disk/disk.h"

#include <algorithm>

#include "devices/disk/diskInt.h"
#include "lib/config/cfgView.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/vm.h"
#include "zorad/modules/Disk.h"

namespace {

struct KindRow {
    StorageKind kind;
    const char* prefix;
    uint32_t firstIndex;
};
constexpr KindRow kKinds[] = {{StorageKind::SCSI, "scsi", 0},
                              {StorageKind::IDE, "ide", 4},
                              {StorageKind::SATA, "sata", 6},
                              {StorageKind::NVMe, "nvme", 10}};

const KindRow& KindOfIndex(uint32_t index) {
    return *std::find_if(std::rbegin(kKinds), std::rend(kKinds),
                         [=](const KindRow& row) { return row.firstIndex <= index; });
}

template <typename Value>
struct Word {
    std::string_view text;
    Value value;
};

template <typename Value, size_t count>
std::optional<Value> FindWord(const Word<Value> (&words)[count], std::string_view text) {
    for (const Word<Value>& word : words) {
        if (StrUtil_EqualsNoCase(word.text, text)) {
            return word.value;
        }
    }
    return {};
}

constexpr Word<DiskAdapterType> kSCSIAdapters[] = {
    {"buslogic", DISK_ADAPTER_BUSLOGIC},   {"qevbuslogic", DISK_ADAPTER_BUSLOGIC},
    {"lsilogic", DISK_ADAPTER_LSILOGIC},   {"qevlsilogic", DISK_ADAPTER_LSILOGIC},
    {"lsisas1068", DISK_ADAPTER_LSILOGIC}, {"pvscsi", DISK_ADAPTER_PVSCSI},
};

constexpr Word<DiskMode> kModes[] = {
    {"persistent", DiskMode::Persistent},
    {"nonPersistent", DiskMode::NonPersistent},
    {"undoable", DiskMode::Undoable},
    {"independent-persistent", DiskMode::IndependentPersistent},
    {"independent-nonpersistent", DiskMode::IndependentNonPersistent},
    {"append", DiskMode::Append},
};

uint32_t CountAdapters(StorageKind kind, DiskAdapterType type) {
    uint32_t count = 0;
    for (uint32_t number = 0; number < kStorageAdaptersPerKind; number++) {
        count += ConfigDB_GetBool(false, "%s%u.present", Disk_GetKindPrefix(kind), number) &&
                 Disk_GetAdapterTypeOfIndex(Disk_GetFirstAdapterIndex(kind) + number) == type;
    }
    return count;
}

template <typename Predicate>
DiskHandle* FindDisk(Predicate matches) {
    DiskHandle* disk = theCurrentVM == nullptr ? nullptr : theCurrentVM->disks;
    while (disk != nullptr && !matches(disk)) {
        disk = disk->next;
    }
    return disk;
}

// A configured path may be relative to the machine's directory, which needn't be the current one.
std::string MachineDirectory() { return ConfigDB_GetConfigDir().value_or("."); }

std::string GetInquiryID(const DiskHandle* disk, const char* key, const char* defaultValue) {
    std::optional<std::string> value =
        ConfigDB_GetString(nullptr, "%s.%s", disk->name.c_str(), key);
    if (!value && Disk_IsOpen(disk)) {
        static_cast<void>(DiskLib_DBGetStrict(disk->diskLib, key, &value));
    }
    return value.value_or(defaultValue);
}

}  // namespace

// ---- Adapters ----------------------------------------------------------------------------------

const char* Disk_GetKindPrefix(StorageKind kind) { return kKinds[static_cast<int>(kind)].prefix; }

std::optional<StorageKind> Disk_ParseKindPrefix(std::string_view prefix) {
    for (const KindRow& row : kKinds) {
        if (StrUtil_EqualsNoCase(row.prefix, prefix)) {
            return row.kind;
        }
    }
    return {};
}

uint32_t Disk_GetFirstAdapterIndex(StorageKind kind) {
    return kKinds[static_cast<int>(kind)].firstIndex;
}

std::string Disk_FormatName(StorageKind kind, uint32_t adapter, uint32_t unit) {
    return Str_AsprintfOrPanic("%s%u:%u", Disk_GetKindPrefix(kind), adapter, unit);
}

DiskAdapterType Disk_GetSATAAdapterType(unsigned number) {
    return StrUtil_EqualsNoCase(*ConfigDB_GetString("ahci", "sata%u.virtualDev", number), "ahci")
               ? DISK_ADAPTER_SATA
               : DISK_ADAPTER_UNKNOWN;
}

DiskAdapterType Disk_GetAdapterTypeOfIndex(unsigned adapter) {
    const KindRow& row = KindOfIndex(adapter);
    switch (row.kind) {
        case StorageKind::SCSI:
            return FindWord(kSCSIAdapters,
                            *ConfigDB_GetString("buslogic", "scsi%d.virtualDev", adapter))
                .value_or(DISK_ADAPTER_UNKNOWN);
        case StorageKind::IDE:
            return DISK_ADAPTER_IDE;
        case StorageKind::SATA:
            return Disk_GetSATAAdapterType(adapter - row.firstIndex);
        default:
            return DISK_ADAPTER_NVME;
    }
}

int Disk_GetMaxTargetsOnAdapter(int adapter) {
    const auto index = static_cast<uint32_t>(adapter);
    const KindRow& row = KindOfIndex(index);
    switch (const DiskAdapterType type = Disk_GetAdapterTypeOfIndex(index)) {
        case DISK_ADAPTER_IDE:
            return 4;  // both channels are one bus
        case DISK_ADAPTER_BUSLOGIC:
        case DISK_ADAPTER_LSILOGIC:
            return 16;
        case DISK_ADAPTER_UNKNOWN:
            Warning("%s: adapter index %u adapter type %u\n", __func__, index, type);
            return 0;
        default:
            return std::max(
                0, FTConfig_GetMaxUnits(ConfigDB_GetCfgView(),
                                        row.prefix + std::to_string(index - row.firstIndex)));
    }
}

uint32_t Disk_CountSCSIAdapters(DiskAdapterType type) {
    return CountAdapters(StorageKind::SCSI, type);
}
uint32_t Disk_CountSATAAdapters(DiskAdapterType type) {
    return CountAdapters(StorageKind::SATA, type);
}
uint32_t Disk_CountNVMeAdapters() { return CountAdapters(StorageKind::NVMe, DISK_ADAPTER_NVME); }

// ---- Handles -----------------------------------------------------------------------------------

DiskHandle* Disk_HandleLookupFromName(std::string_view name) {
    return FindDisk([=](const DiskHandle* disk) { return StrUtil_EqualsNoCase(disk->name, name); });
}

DiskLibHandle* Disk_HandleLookupFromID(std::string_view name) {
    const DiskHandle* const disk = Disk_HandleLookupFromName(name);
    return disk == nullptr ? nullptr : disk->diskLib;
}

DiskHandle* Disk_FindByDiskLib(const DiskLibHandle* diskLib) {
    return FindDisk(
        [=](const DiskHandle* disk) { return Disk_IsOpen(disk) && disk->diskLib == diskLib; });
}

bool Disk_ForEach(const std::function<bool(DiskHandle*)>& function) {
    return FindDisk([&](DiskHandle* disk) { return !function(disk); }) == nullptr;
}

DiskHandle* Disk_AttachSCSIDevice(std::string_view name, SCSIDevice* device,
                                  MXUserRecLock* controllerLock) {
    DiskHandle* const disk = Disk_HandleLookupFromName(name);
    if (disk != nullptr) {
        disk->dirty = true;
        disk->vscsiDevice = device;
        disk->controllerLock = controllerLock;
    }
    return disk;
}

bool Disk_NameIsCDROM(std::string_view name) {
    return Disk_IsCDROM(Disk_HandleLookupFromName(name));
}
bool Disk_NameIsIDE(std::string_view name) { return Disk_IsIDE(Disk_HandleLookupFromName(name)); }
bool Disk_NameIsSCSI(std::string_view name) { return Disk_IsSCSI(Disk_HandleLookupFromName(name)); }

bool Disk_IsOnSharedBus(const DiskHandle* disk) {
    if (!Disk_IsSCSI(disk)) {
        return false;
    }
    const std::string sharing = *ConfigDB_GetString("", "scsi%d.sharedBus", disk->bus);
    return StrUtil_EqualsNoCase(sharing, "virtual") || StrUtil_EqualsNoCase(sharing, "physical");
}

bool Disk_IsShared(const DiskHandle* disk) {
    return disk->filtersDeferred || Disk_IsOnSharedBus(disk) ||
           StrUtil_EqualsNoCase(*ConfigDB_GetString("", "%s.sharing", disk->name.c_str()),
                                "multi-writer");
}

bool Disk_IsChangeTrackingEnabled(const DiskHandle* disk) {
    return ConfigDB_GetBool(false, "%s.ctkEnabled", disk->name.c_str()) &&
           !ConfigDB_GetBool(false, "ctkDisallowed");
}

DiskCapacity Disk_GetCapacity(const DiskHandle* disk) {
    Log("DISKUTIL: %s : capacity=%lu logical sector size=%u\n", disk->name.c_str(), disk->capacity,
        disk->logicalSectorSize);
    return {disk->capacity, disk->logicalSectorSize, disk->physicalSectorSize};
}

DiskGeometry Disk_GetGeometry(const DiskHandle* disk) {
    const DiskGeometry& geometry =
        disk->biosGeometry.cylinders != 0 ? disk->biosGeometry : disk->geometry;
    Log("DISKUTIL: %s : geometry=%u/%u/%u\n", disk->name.c_str(), geometry.cylinders,
        geometry.heads, geometry.sectors);
    return geometry;
}

std::optional<uint64_t> Disk_GetWWN(std::string_view name) {
    constexpr uint64_t kRegisteredName = uint64_t{0x50} << 56;
    const DiskHandle* const disk = Disk_HandleLookupFromName(name);
    if (disk == nullptr || disk->uuidState == DiskUUIDState::None) {
        return {};
    }
    return kRegisteredName | LoadBigEndian<uint64_t>(&disk->uuid[1], 7);
}

DiskInquiryIDs Disk_GetInquiryIDs(const DiskHandle* disk) {
    return {GetInquiryID(disk, "productID", "Zorvan Virtual SCSI Hard Drive"),
            GetInquiryID(disk, "vendorID", "Zorvan, Inc.")};
}

// ---- Configuration -----------------------------------------------------------------------------

std::string DiskFindFile(const std::string& name) {
    std::string searchPath = *ConfigDB_GetString(".", "fileSearchPath");
    const std::string workingDir = *ConfigDB_GetString("", "workingDir");
    if (!workingDir.empty()) {
        searchPath += ";" + workingDir;
    }
    const std::optional<std::string> path =
        File_FindFileInSearchPath(name, searchPath, MachineDirectory());
    if (!path) {
        Log("Unable to find file %s\n", name.c_str());
    }
    return path.value_or(name);
}

std::optional<DiskMode> DiskParseMode(std::string_view text) { return FindWord(kModes, text); }

bool DiskIsNonPersistent(DiskMode mode) {
    return mode == DiskMode::NonPersistent || mode == DiskMode::IndependentNonPersistent;
}

std::optional<DiskBacking> Disk_GetConfiguredBacking(const std::string& name) {
    const std::string fileName = *ConfigDB_GetString("", "%s.fileName", name.c_str());
    if (fileName.empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.noFile)Incorrect parameter %s.fileName: no file specified.\n",
            name.c_str());
        return {};
    }
    const std::string modeText = *ConfigDB_GetString("persistent", "%s.mode", name.c_str());
    const std::optional<DiskMode> mode = DiskParseMode(modeText);
    if (!mode) {
        Msg_AppendFormatted("@&!*@*@(msg.disk.badMode)Incorrect parameter %s.mode: \"%s\".\n",
                            name.c_str(), modeText.c_str());
        return {};
    }
    std::string redoLog = *ConfigDB_GetString("", "%s.redo", name.c_str());
    if (!redoLog.empty() && !File_IsFullPath(redoLog)) {
        redoLog = File_PathJoin(MachineDirectory(), redoLog);
    }
    return DiskBacking{DiskFindFile(fileName), *mode, redoLog};
}

std::string Disk_GetWorkingDir() {
    const std::string configured = *ConfigDB_GetString("", "workingDir");
    const std::string path =
        File_IsFullPath(configured) ? configured : File_PathJoin(MachineDirectory(), configured);
    if (configured.empty()) {
        return MachineDirectory();
    }
    if (File_IsDirectory(path)) {
        return path;
    }
    const ExclLockScope scope(DiskGetDialogLock());
    Msg_Hint(MsgHintType::Ok,
             "@&!*@*@(msg.disk.validate.dir)The directory '%s' in the configuration variable %s "
             "cannot be accessed. The value is ignored.",
             configured.c_str(), "workingDir");
    return MachineDirectory();
}

void Disk_SetConnectionStatus(const std::string& name, bool connect, DeviceConnectResult result) {
    enum Status : int32_t { kUntried, kConnected, kDisconnected, kRecoverable, kUnrecoverable };
    Status status = kUntried;
    if (result == DEVICE_CONNECT_DONE) {
        status = connect ? kConnected : kDisconnected;
    } else if (connect && result == DEVICE_CONNECT_NOT_CONNECTABLE) {
        status = kRecoverable;
    } else if (connect && result == DEVICE_CONNECT_BLOCKED) {
        status = kUnrecoverable;
    }
    ConfigDB_SetAnyEx(ConfigLayer::NonPersistent, std::to_string(status),
                      name + ".connectionStatus");
    Disk_Publish();
}

// ---- For the layer itself ----------------------------------------------------------------------

DiskKeys::DiskKeys() : ring_(ConfigDB_GetAllKeysRing()) {}

void DiskTakeMessages(MsgList* messages) {
    MsgList pending = Msg_TakeList();
    pending.messages.reverse();
    MsgList_AppendList(messages, std::move(pending));
}
