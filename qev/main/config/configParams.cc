#include "qev/main/config/configParams.h"

#include <atomic>

#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshot.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "qev/zorad/zorad.h"
#include "zorad/modules/ConfigParams.h"

namespace {

using Text = std::optional<std::string>;

std::atomic<bool> watched = false;
std::atomic<bool> queued = false;  // the fields will be published from the poll loop

void PowerOff(Device* device) {
    watched = false;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

// Passwords and keys are left out.
void ReadFields(ConfigParamsFields* fields) {
    const auto into = [](std::vector<ConfigParamsFields::Entry>* entries) {
        entries->clear();
        return [entries](const std::string& name, const std::string& text, int) {
            if (!Dictionary_IsHiddenName(name)) {
                entries->push_back({name, text});
            }
            return true;
        };
    };
    ConfigDB_IterateDictionary(into(&fields->values), ConfigLayer::Config);
    ConfigDB_Iterate(into(&fields->volatileValues));
}

void FieldsGet(Device*, ConfigParamsFields* fields) {
    watched = true;
    ReadFields(fields);
}

bool CheckName(const std::string& name) {
    return !name.empty() || Zorad_RunWithMessages([](MsgList* messages) {
        Zorad_ErrInvalidArgument(messages);
        return false;
    });
}

// Sets an entry of the machine's file, or removes it.
bool ConfigDBZoradSetEntry(Device*, const Text& nameArgument, const Text& valueArgument) {
    const std::string name = nameArgument.value_or("");
    const char* const value = valueArgument ? valueArgument->c_str() : nullptr;
    if (!CheckName(name)) {
        return false;
    }
    if (value != nullptr && !ConfigCheck_ValidateEntry(name, value)) {
        Log("%s: Cannot make config edit %s=\"%s\"\n", "ConfigDBZoradSetEntry", name.c_str(),
            Dictionary_IsSecretName(name) ? "<not printed>" : value);
        return false;
    }
    if (value == nullptr) {
        ConfigDB_UnsetInDictionary(ConfigLayer::Config, name);
    } else {
        const DictionaryValue text = DictionaryValue::Text(value);
        MsgList messages;
        {
            const ExclLockScope lock(ConfigDBLock());
            Dictionary* config = Dictionaries[static_cast<int>(ConfigLayer::Config)];
            if (config != nullptr) {
                DictionarySetEx(config, text, Snapshot_GetConfigKeySection(name), name, &messages);
                Dictionary_Touch(config, name);
            }
        }
        ConfigDBLogSetting(name, text);
        if (MsgList_HasMsg(messages)) {
            Msg_AppendMsgList(messages);
            return false;
        }
    }
    ConfigDB_WriteConfig();
    QEVVmdb_LoadConfig();
    return true;
}

// The same wherever the setting stands, also for this run only.
bool ConfigDBZoradSetVolatileEntry(Device*, const Text& nameArgument, const Text& value) {
    const std::string name = nameArgument.value_or("");
    if (!CheckName(name)) {
        return false;
    }
    if (value) {
        ConfigDB_SetAny(*value, name);
    } else {
        const bool removed = ConfigDB_UnsetInDictionary(ConfigLayer::Config, name);
        ConfigDB_UnsetInDictionary(ConfigLayer::NonPersistent, name);
        if (!removed) {
            ConfigParams_Refresh();
        }
    }
    ConfigDB_WriteConfig();
    QEVVmdb_LoadConfig();
    return true;
}

}  // namespace

const ZoradVTable_ConfigParams _zoradvtable_ConfigParams = {
    .fieldsGet = FieldsGet,
    .SetEntry = {.sync = ConfigDBZoradSetEntry},
    .SetVolatileEntry = {.sync = ConfigDBZoradSetVolatileEntry},
};

void ConfigParams_Register() {
    auto* device = new Device("ConfigParams", &kDeviceOps);
    device->lock = theCurrentVM->vmLock;
    device->zoradClass = ConfigParams_GetZoradClass();
    Device_Register(device);
    if (ConfigParamsFields* const fields = ConfigParams_GetFields(device)) {
        ReadFields(fields);
        ConfigParams_Put(device);
    }
    watched = false;
    queued = false;
}

// The caller may hold locks that come after the module's, and often changes several settings.
void ConfigParams_Refresh() {
    if (watched && Zorad_LookupDevice("ConfigParams") != nullptr && !queued.exchange(true)) {
        const auto publish = [](void*) {
            queued = false;
            ConfigParams_Publish();
        };
        (void)Poll_CallbackRTime(publish, nullptr, 0, false, nullptr);
    }
}
