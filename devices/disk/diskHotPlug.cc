// Disks and CD-ROM drives that are added to a running machine or taken out of it.
#include <utility>

#include "devices/disk/diskClass.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/main/device/devicePowerOn.h"

namespace {

// CheckRemoval gives this for IDE disks, and Disk_HotRemove passes it to the callback as it is.
constexpr int kNotPluggable = -3;  // a status beside those of HotPlugStatus

// The prefix has to be a known one, since .value() has no fallback. For "scsi", 1 and 0 the
// adapter is "scsi1". Members are initialized in the order of their declaration, so kind must stay
// before prefix and name, and bus and unit before the names made from them.
struct Place {
    Place(const char* kindPrefix, unsigned adapterNumber, unsigned unitNumber)
        : kind(Disk_ParseKindPrefix(kindPrefix).value()),
          prefix(Disk_GetKindPrefix(kind)),
          bus(adapterNumber),
          unit(unitNumber),
          name(Disk_FormatName(kind, bus, unit)),
          adapter(prefix + std::to_string(bus)) {}

    const StorageKind kind;
    const char* const prefix;
    const unsigned bus;
    const unsigned unit;
    const std::string name;
    const std::string adapter;
};

bool IsPresent(const std::string& name) {
    return ConfigDB_GetBool(false, "%s.present", name.c_str());
}

bool IsSATAHotPlugDisabled(const Place& place) {
    return place.kind == StorageKind::SATA && !GuestOS_ConfigGetBool("ahci.port.hotplug.enabled");
}

void Report(HotPlugDoneFn done, void* data, int status, const MsgList& messages) {
    // With a callback the messages go to it and nothing is posted. Without one, an error is posted
    // when there is a message to show, and the status is dropped.
    if (done != nullptr) {
        done(data, status, messages);
    } else if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Error, messages);
    }
}

// ---- Adding ------------------------------------------------------------------------------------

bool MayAdd(const Place& place, const std::string& type, const std::string& mode) {
    // The first reason that applies is the only one reported; it goes to the message list that
    // Disk_HotAdd takes when the add fails.
    if (IsPresent(place.name)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.hotAddAlreadyExists)Cannot hot add '%s' because it already exists.",
            place.name.c_str());
    } else if (place.kind == StorageKind::IDE) {
        Msg_AppendFormatted("@&!*@*@(msg.disk.hotadd.noide)IDE virtual disks cannot be hot-added.");
    } else if (IsSATAHotPlugDisabled(place)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.hotadd.nosata)Hot-add of SATA devices is disabled for this guest "
            "operating system.");
    } else if (FTConfig_GetDeviceTypeFlag(type) == FTCONFIG_OTHER) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.hotadd.unknownDeviceType)%s %s devices cannot be hot-added.",
            place.prefix, type.c_str());
    } else if (!DiskParseMode(mode)) {
        Msg_AppendFormatted("@&!*@*@(msg.disk.hotadd.badMode)Disk mode \"%s\" is not supported.\n",
                            mode.c_str());
    } else if (!HBACommon_IsAdapterPresent(place.kind, place.bus) &&
               !Devices_IsHotAddQueued(place.adapter)) {
        // An adapter that is only queued doesn't get here; for such a one Add tries the disk out
        // instead of attaching it.
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.hotadd.noadapter)There is no adapter located at %s. Disks can only "
            "be hot-added to existing adapters.\n",
            place.adapter.c_str());
    } else {
        return true;
    }
    return false;
}

bool Open(const Place& place, const std::string& type) {
    const FTConfigDevice device = {place.name, place.prefix, place.bus, place.unit,
                                   FTConfig_GetDeviceTypeFlag(type)};
    if (!DiskNewHandle(device, DiskOpenTime::Now, DiskWriteThrough::AsConfigured)) {
        Msg_AppendFormatted("@&!*@*@(msg.disk.hotadd.poweron.failed)Failed to power on '%s'.\n",
                            place.name.c_str());
        return false;
    }
    return true;
}

void Close(const Place& place) {
    if (DiskHandle* const disk = Disk_HandleLookupFromName(place.name)) {
        Device_Remove(disk);
    }
}

// The adapter comes when the machine is suspended and resumed, and finds the disk in the
// configuration. The client hears now of a disk that can't be opened: the resume would fail over
// it, and then the whole batch.
bool TryOut(const Place& place, const std::string& type) {
    if (!Open(place, type)) {
        return false;
    }
    Close(place);
    return true;
}

bool Attach(const Place& place, const std::string& type) {
    if (!Open(place, type)) {
        return false;
    }
    // The disk is open before the adapter hears of it. If the adapter won't take it, the handle is
    // closed again, so a failed add leaves no open disk behind.
    if (HBACommon_HotAddTarget(place.kind, place.bus, place.unit)) {
        Devices_HotPlugNoteChange(place.name, true);
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.disk.hotadd.noAdapterData)Adapter data initialization failed.\n");
    Close(place);
    return false;
}

void QueuedAddDone(void* data, int status) {
    // Takes over the string that Add allocated, and frees it after success and failure alike. So
    // it has to be called once for each queued disk.
    const std::unique_ptr<std::string> name(static_cast<std::string*>(data));
    if (status != HOTPLUG_DONE) {
        Log("HotAdd: Hot-add of disk '%s' failed.\n", name->c_str());
        // Add wrote the entry before the adapter came. Left on, it would have the configuration
        // name a disk that isn't in the machine.
        ConfigDB_SetBool(false, "%s.present", name->c_str());
        DiskClassSaveSettings();
    }
}

bool Add(const Place& place, Dictionary* settings, bool clean) {
    const char* const name = place.name.c_str();
    // Old settings under this name would mix with the new ones, so a clean add removes them first.
    // They stay when the name is in use, where MayAdd then refuses the add, and when
    // varuru.hotplug.preserve is set.
    if (clean && !IsPresent(place.name) && !ConfigDB_GetBool(false, "varuru.hotplug.preserve")) {
        HardwareSettings_Remove(place.name);
        ConfigDB_WriteConfig();
    }
    const std::string type = DevicesGetSetting(settings, "disk", "%s.deviceType", name);
    const std::string mode = DevicesGetSetting(settings, "persistent", "%s.mode", name);
    if (!MayAdd(place, type, mode)) {
        return false;
    }
    Log("HotAdd: Adding %s with mode '%s' to %s\n", type.c_str(), mode.c_str(), name);
    // MayAdd has passed, so an adapter that isn't present is a queued one.
    const bool waitsForAdapter = !HBACommon_IsAdapterPresent(place.kind, place.bus);
    // From here to ConfigDB_EndStaging the new settings are only staged, while the disk is opened
    // with them. No return may come in between, or the staging would stay open.
    ConfigDB_BeginStaging();
    if (settings != nullptr) {
        Devices_ApplySettings(settings);
    }
    ConfigDB_SetBool(true, "%s.present", name);
    const bool added = waitsForAdapter ? TryOut(place, type) : Attach(place, type);
    const DictionaryPtr staged = ConfigDB_EndStaging();
    // The staged settings are freed here without being merged, so a failed add puts none of them
    // into the configuration: a missing file leaves no nvme1:0.present behind.
    if (!added) {
        return false;
    }
    ConfigDB_MergeStaged(staged.get(), ConfigPersistent::Yes);
    DiskClassSaveSettings();
    // The settings are merged before this, because the queued add finds the disk in the
    // configuration. The new string belongs to QueuedAddDone.
    if (waitsForAdapter) {
        Devices_QueueHotPlugAction(place.name, true, QueuedAddDone, new std::string(place.name));
    }
    return true;
}

// ---- Removing ----------------------------------------------------------------------------------

int CheckRemoval(const Place& place, MsgList* messages) {
    // HOTPLUG_DONE from these checks only means that the removal may start; nothing is removed
    // here. A refusal adds its own message and ends the checks. The adapter is looked for before
    // the disk, so a client hears of the larger lack.
    if (place.kind == StorageKind::IDE) {
        Log("HotRemove: Hot removal of IDE disks is not supported.\n");
        MsgList_Append(messages,
                       "@&!*@*@(msg.disk.hotremove.noIDE)Hot remove of IDE disks is not allowed.");
        return kNotPluggable;
    }
    if (IsSATAHotPlugDisabled(place)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.disk.hotremove.nosata)Hot-remove of SATA devices is disabled "
                       "for this guest operating system.");
        return HOTPLUG_FAILED;
    }
    if (place.kind == StorageKind::SCSI && place.unit == kSCSIAdapterTarget) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.disk.hotremove.conflict)Unable to hot-remove the SCSI adapter. "
                       "The virtual device being removed is assigned a SCSI ID which is reserved "
                       "for the virtual SCSI adapter.\n");
        return HOTPLUG_INVALID;
    }
    if (!IsPresent(place.adapter)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.disk.hotremove.noadapter)There is no adapter located at %s%u. "
                       "Disks can only be removed from existing adapters.\n",
                       place.prefix, place.bus);
        return HOTPLUG_UNKNOWN_DEVICE;
    }
    if (!IsPresent(place.name)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.zorad.hotRemoveDoesNotExist)Cannot hot remove '%s' because it "
                       "does not exist.",
                       place.name.c_str());
        return HOTPLUG_UNKNOWN_DEVICE;
    }
    // What the guest has written there would be lost.
    if (DiskHandle* const disk = Disk_HandleLookupFromName(place.name);
        disk != nullptr && Disk_IsOpen(disk) && !DiskTryForRoomOf(disk)) {
        DiskTakeMessages(messages);
        return HOTPLUG_FAILED;
    }
    // A configured disk that has no handle, or isn't open, passes without the check for room.
    return HOTPLUG_DONE;
}

}  // namespace

void Disk_HotAdd(bool, const char* prefix, unsigned bus, unsigned unit, DictionaryPtr settings,
                 bool clean, HotPlugDoneFn done, void* data) {
    const Place place(prefix, bus, unit);
    MsgList messages;
    const bool added = Add(place, settings.get(), clean);
    if (!added) {
        // The reasons collected on the way come first in the list, and the general sentence
        // follows them.
        DiskTakeMessages(&messages);
        MsgList_Append(&messages, "@&!*@*@(msg.disk.hotadd.Failed)Failed to add disk '%s'.",
                       place.name.c_str());
    }
    Report(done, data, added ? HOTPLUG_DONE : HOTPLUG_FAILED, messages);
}

void Disk_HotRemove(bool, const char* prefix, unsigned bus, unsigned unit, HotPlugDoneFn done,
                    void* data) {
    const Place place(prefix, bus, unit);
    MsgList messages;
    const int status = CheckRemoval(place, &messages);
    // Once the adapter has accepted the request, done and data are its to use, and calling Report
    // as well would answer the client twice.
    if (status == HOTPLUG_DONE &&
        HBACommon_HotRemoveTarget(&messages, place.kind, bus, unit, done, data)) {
        return;
    }
    MsgList_Append(&messages, "@&!*@*@(msg.disk.hotremove.Failed)Failed to remove '%s'.",
                   place.name.c_str());
    // The checks may have passed and the adapter refused. HOTPLUG_DONE would then read as success,
    // so it is turned into HOTPLUG_FAILED; other statuses go through unchanged.
    Report(done, data, status == HOTPLUG_DONE ? HOTPLUG_FAILED : status, messages);
}

void Disk_HotAddFile(StorageKind kind, uint32_t adapter, uint32_t unit, const std::string& fileName,
                     const std::string& mode, const std::string& deviceType, HotPlugDoneFn done,
                     void* data) {
    const std::string name = Disk_FormatName(kind, adapter, unit);
    DictionaryPtr settings = Dictionary_Create();
    for (const auto& [key, value] : {std::pair(".filename", fileName), std::pair(".mode", mode),
                                     std::pair(".deviceType", deviceType)}) {
        // An empty mode or type is left out rather than stored, so that the defaults in Add apply:
        // "persistent" and "disk". A key is the name and the suffix together, as in nvme1:0.mode.
        if (!value.empty()) {
            Dictionary_SetString(settings.get(), value.c_str(), "%s%s", name.c_str(), key);
        }
    }
    Devices_HotAdd(name, std::move(settings), true, done, data);
}

void Disk_HotRemoveByName(StorageKind kind, uint32_t adapter, uint32_t unit, HotPlugDoneFn done,
                          void* data) {
    Devices_HotRemove(Disk_FormatName(kind, adapter, unit), done, data);
}
