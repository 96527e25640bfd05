// What management clients see of the floppy drives, and may change.
#include <algorithm>
#include <functional>

#include "devices/floppy/floppyInt.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/user/msgList.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/zorad.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/deviceConnect.h"
#include "zorad/modules/Floppy.h"

namespace {

using Info = FloppyFields::FloppyInfo;
using Text = std::optional<std::string>;

constexpr CfgEnumEntry kBackingTypes[] = {{"device", FloppyFields::FLOPPY_BACKING_DEVICE},
                                          {"file", FloppyFields::FLOPPY_BACKING_FILE},
                                          {nullptr, -1}};

// The settings of one drive. A value that equals its default removes the key.
struct Drive {
    unsigned number;
    std::string label = "floppy" + std::to_string(number);
    CfgView* config = ConfigDB_GetCfgView();

    std::string Key(const char* key) const { return label + "." + key; }
    bool Get(const char* key, bool byDefault) const { return config->GetBool(byDefault, Key(key)); }
    void Set(const char* key, bool byDefault, bool value) const {
        CfgView_SetBoolIfNotDefault(config, label.c_str(), key, byDefault, value);
    }
    bool IsConnected() const {
        const Device* const device = Device_Lookup(label);
        return device != nullptr && Device_IsConnected(device);
    }
};

std::vector<Drive> PresentDrives() {
    std::vector<Drive> drives;
    for (unsigned number = 0; number < kFloppyDrives; number++) {
        if (const Drive drive = {number}; drive.Get("present", number == 0)) {
            drives.push_back(drive);
        }
    }
    return drives;
}

void GetFields(Device*, FloppyFields* fields) {
    fields->syncMode = ConfigDB_GetBool(false, "floppy.synchronous");
    fields->asyncTimeoutReal = ConfigDB_GetBool(true, "floppy.asyncTimeoutReal");
    fields->asyncTimeout = ConfigDB_GetInt32(100, "floppy.asyncTimeout");
    fields->perDevice.clear();
    for (const Drive& drive : PresentDrives()) {
        const std::string path = FloppyLib_DriveDevicePath(drive.number);
        fields->perDevice.push_back(
            {.label = drive.label,
             .readOnly = drive.Get("readonly", false),
             .autoDetect = drive.Get("autodetect", false),
             .trackCache = drive.Get("trackCache", false),
             .clientDevice = drive.Get("clientDevice", false),
             .startConnected = drive.Get("startConnected", true),
             .allowGuestControl = drive.Get("allowGuestConnectionControl", true),
             .backingType = static_cast<FloppyFields::BackingType>(
                 CfgView_GetEnum(drive.config, drive.Key("fileType"), kBackingTypes)),
             .backingPathName = drive.config->GetString(path.c_str(), drive.Key("fileName")),
             .connectionStatus = static_cast<FloppyFields::ConnectionState>(drive.config->GetInt32(
                 FloppyFields::FLOPPY_IS_NOT_CONNECTED, drive.Key("connectionStatus")))});
    }
}

// `change` answers false, with a message, when it has refused.
bool Operate(const Text& label, const std::function<bool(const Drive&, MsgList*)>& change) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::vector<Drive> drives = PresentDrives();
        const auto drive = std::ranges::find(drives, label.value_or(""), &Drive::label);
        if (drive == drives.end()) {
            Zorad_ErrInvalidDeviceLabel(messages, label.value_or(""));
            return false;
        }
        const bool done = change(*drive, messages);
        if (done) {
            ConfigDB_WriteConfig();
        }
        Floppy_Publish();
        return done;
    });
}

bool MayChange(const Drive& drive, MsgList* messages) {
    if (drive.IsConnected()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.floppy.online.connected)Floppy drive '%s' is connected.",
                       drive.label.c_str());
        return false;
    }
    return true;
}

bool SetReadOnly(Device*, const Text& label, bool readOnly) {
    return Operate(label, [&](const Drive& drive, MsgList* messages) {
        if (!MayChange(drive, messages)) {
            return false;
        }
        drive.Set("readonly", false, readOnly);
        return true;
    });
}

bool SetStartConnected(Device*, const Text& label, bool startConnected) {
    return Operate(label, [&](const Drive& drive, MsgList*) {
        drive.Set("startConnected", true, startConnected);
        return true;
    });
}

bool SetAllowGuestControl(Device*, const Text& label, bool allow) {
    return Operate(label, [&](const Drive& drive, MsgList*) {
        drive.Set("allowGuestConnectionControl", true, allow);
        return true;
    });
}

bool SetBackingInfo(Device*, const Text& label, FloppyFields::BackingType type, const Text& path,
                    bool clientDevice) {
    return Operate(label, [&](const Drive& drive, MsgList* messages) {
        const bool isFile = type == FloppyFields::FLOPPY_BACKING_FILE;
        if (!MayChange(drive, messages)) {
            return false;
        }
        if (CfgEnum_FindByValue(type, kBackingTypes) == nullptr) {
            Zorad_ErrInvalidBackingType(messages, type, drive.label);
            return false;
        }
        if (isFile && clientDevice) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.floppy.invalidClientDevice)The floppy backing for file "
                           "cannot be a client device.");
            return false;
        }
        if (path == "" || (isFile && !path)) {
            Zorad_ErrInvalidBackingPath(messages);
            return false;
        }
        ConfigDB_Set(DictionaryValue::Int32(FloppyFields::FLOPPY_CONNECTION_UNKNOWN),
                     ConfigLayer::Recording, drive.Key("connectionStatus"));
        drive.Set("autodetect", false, !isFile && !path);
        drive.Set("clientDevice", false, clientDevice);
        CfgView_SetEnum(drive.config, drive.label.c_str(), "fileType", kBackingTypes, type);
        if (path) {
            CfgView_SetStringIfNotDefault(drive.config, drive.label.c_str(), "fileName",
                                          FloppyLib_DriveDevicePath(drive.number).c_str(),
                                          path->c_str());
        }
        return true;
    });
}

bool ConnectionControl(Device*, const Text& label, FloppyFields::ConnectOp operation) {
    return Operate(label, [&](const Drive& drive, MsgList* messages) {
        const bool on = operation == FloppyFields::FLOPPY_CONNECT_OP;
        if (drive.IsConnected() != on && Device_ConnectExplained(Device_Lookup(drive.label), on,
                                                                 messages) != DEVICE_CONNECT_DONE) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.floppy.onlineConnectFail)Failed to modify connection state "
                           "of floppy drive '%s'.",
                           drive.label.c_str());
            return false;
        }
        return true;
    });
}

}  // namespace

const ZoradVTable_Floppy _zoradvtable_Floppy = {
    .fieldsGet = GetFields,
    .SetReadOnly = {.sync = SetReadOnly},
    .SetStartConnected = {.sync = SetStartConnected},
    .SetAllowGuestControl = {.sync = SetAllowGuestControl},
    .SetBackingInfo = {.sync = SetBackingInfo},
    .ConnectionControl = {.sync = ConnectionControl},
};
