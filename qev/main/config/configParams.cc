#include "qev/main/config/configParams.h"

#include <strings.h>

#include <atomic>

#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"

namespace {

std::atomic<bool> watched = false;

void PowerOff(Device* device) {
    watched = false;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

// Whoever has these reads the machine's encrypted files.
bool IsDataKey(const std::string& name) {
    for (const char* key : kConfigDBDataKeys) {
        if (strcasecmp(name.c_str(), key) == 0) {
            return true;
        }
    }
    return false;
}

ConfigParamsFields ReadFields() {
    ConfigParamsFields fields;
    const auto into = [](ConfigParamsFields::Entries* entries) {
        return [entries](const std::string& name, const std::string& text, int) {
            if (!IsDataKey(name)) {
                entries->emplace_back(name, text);
            }
            return true;
        };
    };
    ConfigDB_IterateDictionary(into(&fields.values), ConfigLayer::Config);
    ConfigDB_Iterate(into(&fields.volatileValues));
    return fields;
}

}  // namespace

void ConfigParams_Register() {
    auto* device = new Device("ConfigParams", &kDeviceOps);
    device->lock = theCurrentVM->vmLock;
    Device_Register(device);
    ConfigParams_Put(ReadFields());
    watched = false;
}

ConfigParamsFields ConfigParams_GetFields() {
    watched = true;
    return ReadFields();
}

void ConfigParams_Refresh() {
    if (watched) {
        ConfigParams_Put(ReadFields());
    }
}

bool ConfigDBZoradSetEntry(const std::string& name, const char* value) {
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
                DictionarySetEx(config, text, ConfigDBSectionOf(name), name, &messages);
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

bool ConfigDBZoradSetVolatileEntry(const std::string& name, const char* value) {
    if (value != nullptr) {
        ConfigDB_SetAny(value, name);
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
