// The table of adapters, the check of the SCSI configuration, dialogs and settings.
#include "devices/scsi/hbaCommon.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/url.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/panic/panicSupport.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/disk.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/uuidQEV.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorLoop.h"

namespace {

std::array<HBAAdapter*, kStorageAdapters> adapters;

// ---- The configuration -------------------------------------------------------------------------

bool MayGoOnWithoutAdapter(int adapter, int target) {
    return Msg_Hint(
               MsgHintType::OkCancel,
               "@&!*@*@(msg.scsi.misconfigured)The virtual device 'scsi%d:%d' is present in "
               "the configuration, but there is no controller 'scsi%d'. The virtual device "
               "will not work correctly.\nSelect %s to continue or %s to cancel.",
               adapter, target, adapter, Msg_LocalizeButtonLabel(Msg_OKCancelButtons[0]).c_str(),
               Msg_LocalizeButtonLabel(Msg_OKCancelButtons[1]).c_str()) != MsgHintAnswer::Cancel;
}

std::string GuestName() { return GuestOS_GetDisplayName(GuestOS_GetId()); }

void AdviseOnLSILogic() {
    if (GuestOS_ConfigGetBool("lsilogic.noDriver")) {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.lsilogic.needDriverSeparate)%s has no driver for the LSI "
                          "Logic SCSI adapter. Install one in %s to use SCSI devices with %s.\n",
                          GuestName().c_str(), GuestName().c_str(), ProductState_GetName());
    }
}

bool AdviseOnBusLogic() {
    constexpr uint32_t kDriverPage = 43;
    if (GuestOS_ConfigGetBool("buslogic.noDriver")) {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.buslogic.needDriverSeparate)%s has no driver for the "
                          "BusLogic SCSI adapter. Install one in %s to use SCSI devices with %s. "
                          "See \"%s\".\n",
                          GuestName().c_str(), GuestName().c_str(), ProductState_GetName(),
                          URL_Get(kDriverPage, false).value().c_str());
    }
    MsgHintAnswer answer = MsgHintAnswer::Ok;
    if (GuestOS_GetId() == GUEST_OS_WIN95) {
        answer = Msg_Hint(MsgHintType::OkCancel,
                          "@&!*@*@(msg.disk.95buslogic)The BusLogic driver that comes with Windows "
                          "95 can corrupt data on the SCSI disks of %s. Install a newer one.\n",
                          ProductState_GetName());
    } else if (GuestOS_GetId() == GUEST_OS_WIN98) {
        answer = Msg_Hint(MsgHintType::OkCancel,
                          "@&!*@*@(msg.disk.98buslogic)The BusLogic driver that comes with Windows "
                          "98 can corrupt data on the SCSI disks of %s. Install a newer one.\n",
                          ProductState_GetName());
    }
    return answer != MsgHintAnswer::Cancel;
}

// ---- SAS addresses -----------------------------------------------------------------------------

using SASAddress = std::array<uint8_t, 8>;

// "50 a7 ce 52 34 56 79 90"
std::optional<SASAddress> ParseSASAddress(const std::string& text) {
    constexpr size_t kLength = 23;
    unsigned n[8];
    if (text.size() != kLength ||
        sscanf(text.c_str(), "%x %x %x %x %x %x %x %x", &n[0], &n[1], &n[2], &n[3], &n[4], &n[5],
               &n[6], &n[7]) != 8 ||
        std::ranges::max(n) > UINT8_MAX) {
        return {};
    }
    SASAddress address;
    std::ranges::transform(n, address.begin(), [](unsigned x) { return static_cast<uint8_t>(x); });
    return address;
}

// NAA type 5 and the maker's identifier, then 32 bits of the UUID, and 4 bits for the adapter's own
// use.
uint64_t DeriveSASAddress(const UUID& uuid, uint32_t adapterIndex) {
    constexpr uint64_t kPrefix = 0x50A7CE5000000000, kFromUUID = 0x0000000FFFFFFFF0;
    return kPrefix | ((LoadBigEndian<uint64_t>(uuid.data()) ^ adapterIndex << 8) & kFromUUID);
}

bool MatchesUUID(uint64_t address, const UUID& uuid, uint32_t adapterIndex) {
    constexpr uint64_t kCompared = 0x0000000FFFFFFFF0;
    return ((address ^ DeriveSASAddress(uuid, 0)) & kCompared) == 0 ||
           address == DeriveSASAddress(uuid, adapterIndex);
}

void PowerOff(Device*) { HBACommon_FinishRemovals(); }

}  // namespace

// ---- Adapters ----------------------------------------------------------------------------------

uint32_t HBACommon_AdapterIndex(StorageKind kind, uint32_t number) {
    VERIFY(number < kStorageAdaptersPerKind);
    return Disk_GetFirstAdapterIndex(kind) + number;
}

void HBACommon_RegisterAdapter(HBAAdapter* adapter, MXRecLock* lock, uint32_t lockRank) {
    VERIFY(HBACommon_GetAdapter(adapter->index) == nullptr);
    adapter->lock = MX_CreateBoundRecLock(lock, lockRank);
    PhysMem_RegisterDeviceLock(adapter->lock, true);
    adapter->bus = SCSI_CreateBus(adapter);
    adapters[adapter->index] = adapter;
}

void HBACommon_UnregisterAdapter(HBAAdapter* adapter) {
    const HBALockScope scope(adapter->lock);
    VERIFY(HBACommon_GetAdapter(adapter->index) == adapter);
    SCSI_DestroyBus(adapter->bus);
    adapter->bus = nullptr;
    adapters[adapter->index] = nullptr;
}

HBAAdapter* HBACommon_GetAdapter(uint32_t index) {
    VERIFY(index < adapters.size());
    return adapters[index];
}

bool HBACommon_IsAdapterPresent(StorageKind kind, uint32_t number) {
    return number < kStorageAdaptersPerKind &&
           HBACommon_GetAdapter(HBACommon_AdapterIndex(kind, number)) != nullptr;
}

void HBACommon_ForEachDisk(DeviceHotRemoveMarkFn function, bool* data, Device* device) {
    for (const auto& target : static_cast<HBAAdapter*>(device)->bus->targets) {
        if (target != nullptr && target->disk != nullptr) {
            function(data, target->disk);
        }
    }
}

bool HBACommon_PowerOnCheck() {
    bool anyDevice = false;
    for (int adapter = 0; adapter < static_cast<int>(kStorageAdaptersPerKind); adapter++) {
        const bool present = ConfigDB_GetBool(false, "scsi%d.present", adapter);
        const int numTargets = Disk_GetMaxTargetsOnAdapter(adapter);
        for (int target = 0; target < numTargets; target++) {
            if (!ConfigDB_GetBool(false, "scsi%d:%d.present", adapter, target)) {
                continue;
            }
            if (!present && !MayGoOnWithoutAdapter(adapter, target)) {
                return false;
            }
            anyDevice = anyDevice || present;
        }
    }
    if (anyDevice && Disk_CountSCSIAdapters(DISK_ADAPTER_LSILOGIC) != 0) {
        AdviseOnLSILogic();
    }
    return !anyDevice || Disk_CountSCSIAdapters(DISK_ADAPTER_BUSLOGIC) == 0 || AdviseOnBusLogic();
}

POWERON_ROW(83, "HBACommon", HBACommon_PowerOnCheck, PowerOff);

SCSIDevice* HBACommon_CreateTarget(HBAAdapter* adapter, uint32_t target) {
    const std::string name = Disk_FormatName(adapter->kind, adapter->number, target);
    if (!ConfigDB_GetBool(false, "%s.present", name.c_str())) {
        return nullptr;
    }
    const std::string type = *ConfigDB_GetString("disk", "%s.deviceType", name.c_str());
    if (adapter->kind == StorageKind::SCSI && target == kSCSIAdapterTarget) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.hbaHosted.conflict)Unable to configure virtual device '%s', whose type is "
            "%s. This virtual device is assigned a SCSI ID which is reserved for the virtual SCSI "
            "adapter. Move the virtual device to an unused SCSI ID and try again.",
            name.c_str(), type.c_str());
        return nullptr;
    }
    const HBALockScope scope(adapter->lock);
    SCSI_SetDevice(adapter->bus, target, HBAHosted_CreateDevice(adapter->bus, target, type));
    return SCSI_GetDevice(adapter->bus, target);
}

// ---- Disks -------------------------------------------------------------------------------------

void HBACommon_DiskErrorDialog(const SCSIDevice* device, HBADiskError error) {
    const std::string disk =
        device == nullptr
            ? Msg_LocalizeString("@&!*@*@(msg.hbacommon.unknownDisk)<>")
            : *ConfigDB_GetString(device->name.c_str(), "%s.fileName", device->name.c_str());
    if (error == HBA_DISK_OUT_OF_SPACE) {
        constexpr unsigned kRetry = 0;
        if (MsgQuestion(Msg_RetryAbortButtons, kRetry,
                        "@&!*@*@(msg.hbacommon.outofspace)There is no more space for the virtual "
                        "disk '%s'. Free some space on its volume and select %s, or select %s to "
                        "end this session.",
                        disk.c_str(), Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[0]).c_str(),
                        Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[1]).c_str()) == kRetry) {
            return;
        }
        Panic_SetCoreDumpOnPanic(false);
        MonitorLoop_SetCoreDumpOnPanic(false);
    } else if (error == HBA_DISK_CORRUPT_REDO_LOG) {
        MsgQuestion(Msg_OKButtons, 0,
                    "@&!*@*@(msg.hbacommon.corruptredo)The redo log of '%s' is corrupted. The "
                    "virtual machine will be powered off.",
                    disk.c_str());
    } else {
        MsgQuestion(Msg_OKButtons, 0,
                    "@&!*@*@(msg.hbacommon.locklost)The lock that protects '%s' has been lost. The "
                    "virtual machine will be powered off.",
                    disk.c_str());
    }
    Panic_SetMsgPostOnPanic(false);
    Panic("Exiting because of failed disk operation.\n");
}

void HBACommon_HandleFirstWrite(const HBAAdapter* adapter, uint32_t target) {
    const SCSIDevice* const device = SCSI_GetDevice(adapter->bus, target);
    if (device == nullptr || device->disk == nullptr) {
        Log("HBACommon: First write on non-disk device\n");
    } else {
        Disk_NotifyFirstWrite(device->disk, "HBACommon");
    }
}

// ---- Settings ----------------------------------------------------------------------------------

const char* HBACommon_GetProductName(uint32_t adapterIndex) {
    const bool legacy = Disk_GetAdapterTypeOfIndex(adapterIndex) == DISK_ADAPTER_LSILOGIC &&
                        ConfigDB_GetInt32(1, "virtualHW.version") <= 4;
    return legacy ? "Seagate Disk" : "Zorvan Virtual SCSI Hard Drive";
}

std::optional<uint64_t> HBACommon_GetSASWWID(uint32_t adapterIndex) {
    std::optional<UUID> uuid = UUIDQEV_GetBiosUUID();
    if (const auto text = ConfigDB_GetString(nullptr, "scsi%d.sasWWID", adapterIndex)) {
        if (const std::optional<SASAddress> bytes = ParseSASAddress(*text)) {
            const auto address = LoadBigEndian<uint64_t>(bytes->data());
            if (ConfigDB_GetBool(false, "scsi%u.sasWWIDSticky", adapterIndex) ||
                (uuid && MatchesUUID(address, *uuid, adapterIndex))) {
                return address;
            }
        } else {
            Warning("Invalid sas WWID - Trying to generate a new one\n");
        }
    }
    if (!uuid) {
        Warning("Could not get BIOS UUID.  Generating random SAS ID\n");
        uuid = UUID_ParseSpaced(UUID_CreateRandom());
    }
    if (!uuid) {
        Log("Unable to generate sas WWID\n");
        return {};
    }
    const uint64_t address = DeriveSASAddress(*uuid, adapterIndex);
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING) {
        SASAddress b;
        StoreBigEndian(b.data(), address);
        const std::string text =
            Str_AsprintfOrPanic("%02x %02x %02x %02x %02x %02x %02x %02x", b[0], b[1], b[2], b[3],
                                b[4], b[5], b[6], b[7]);
        ConfigDB_SetString(text.c_str(), "scsi%d.sasWWID", adapterIndex);
        ConfigDB_WriteConfig();
    }
    return address;
}
