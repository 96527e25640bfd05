/*
 * Shows the configuration to clients as the fields of the ConfigParams device, and takes their
 * changes. A change is checked, postponed or put into the layers, noted in a list, and then
 * written and published by ConfigDB_WriteConfig. The list holds the old and new value of entries
 * in the machine's file, so that ConfigParams_TakeBackChanges can restore them until
 * ConfigParams_KeepChanges accepts them. It has no lock and belongs to the main thread, whereas
 * the two flags for refreshing are atomic.
 */
#include "qev/main/config/configParams.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshot.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "qev/zorad/zorad.h"
#include "zorad/modules/ConfigParams.h"

namespace {

using Text = std::optional<std::string>;

// Set once a client has fetched the fields. Until then ConfigParams_Refresh does nothing.
std::atomic<bool> watched = false;
std::atomic<bool> queued = false;  // the fields will be published from the poll loop

// Nobody watches a device that is powered off, so later changes queue no more refreshes.
void PowerOff(Device* device) {
    watched = false;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

// Passwords and keys are left out.
void ReadFields(ConfigParamsFields* fields) {
    // Makes a visitor that fills the given list. The list is emptied first, so reading the fields
    // again replaces the old entries instead of adding to them.
    const auto into = [](std::vector<ConfigParamsFields::Entry>* entries) {
        entries->clear();
        return [entries](const std::string& name, const std::string& text, int) {
            if (!Dictionary_IsHiddenName(name)) {
                entries->push_back({name, text});
            }
            return true;
        };
    };
    // First what the file says, then what is in effect. With "a" in the file and "b" for this run,
    // values shows "a" and volatileValues shows "b".
    ConfigDB_IterateDictionary(into(&fields->values), ConfigLayer::Config);
    ConfigDB_Iterate(into(&fields->volatileValues));
}

void FieldsGet(Device*, ConfigParamsFields* fields) {
    // Set before reading, so that a change made during the read still causes a refresh.
    watched = true;
    ReadFields(fields);
}

bool CheckName(const std::string& name) {
    return !name.empty() || Zorad_RunWithMessages([](MsgList* messages) {
        Zorad_ErrInvalidArgument(messages);
        return false;
    });
}

CfgSection SectionOf(const std::string& name) { return Snapshot_GetConfigKeySection(name); }

// Empty when the machine's file lacks the entry.
Text ReadFromFile(const std::string& name) {
    const ExclLockScope lock(ConfigDBLock());
    Dictionary* config = Dictionaries[static_cast<int>(ConfigLayer::Config)];
    // An entry that isn't set counts as absent, even if the dictionary has a default for it.
    return config == nullptr || Dictionary_NotSet(config, name)
               ? std::nullopt
               : Dictionary_GetAsStringEx(config, SectionOf(name), name);
}

// Removes the entry when there is no value.
bool WriteToFile(const std::string& name, const Text& value) {
    if (!value) {
        ConfigDB_UnsetInDictionary(ConfigLayer::Config, name);
        ConfigDB_OverruleEdit(name);
        return true;
    }
    const DictionaryValue text = DictionaryValue::Text(value->c_str());
    MsgList messages;
    {
        // The lock covers just the change. Logging and passing on the messages come after it is
        // released.
        const ExclLockScope lock(ConfigDBLock());
        Dictionary* config = Dictionaries[static_cast<int>(ConfigLayer::Config)];
        if (config != nullptr) {
            DictionarySetEx(config, text, SectionOf(name), name, &messages);
            // Marks the entry for writing even when its value equals a default.
            Dictionary_Touch(config, name);
        }
    }
    ConfigDBLogSetting(name, text);
    Msg_AppendMsgList(messages);
    return !MsgList_HasMsg(messages);
}

// What clients have changed in the machine's file since the last power-on, with one entry a name.
struct Change {
    std::string name;
    Text before;
    Text after;
};
std::vector<Change> changes;  // on the main thread

void NoteChange(const std::string& name, const Text& before) {
    // Reads the entry back instead of trusting the value asked for, so a change that didn't reach
    // the file isn't noted.
    const Text after = ReadFromFile(name);
    // Secret values aren't kept here, so changes to them can't be taken back.
    if (after == before || Dictionary_IsSecretName(name)) {
        return;
    }
    const auto known = std::ranges::find_if(
        changes, [&](const Change& change) { return StrUtil_EqualsNoCase(change.name, name); });
    if (known == changes.end()) {
        changes.push_back({name, before, after});
    } else if (known->after == before) {
        // Successive changes join into one and the oldest value stays: "1" to "2" and then "2" to
        // "3" is kept as "1" to "3". Had the machine set "5" in between, a client's change from
        // "5" to "6" would start over as "5" to "6".
        known->after = after;
    } else {  // the machine itself has changed it in between
        *known = {name, before, after};
    }
}

// Sets an entry of the machine's file, or removes it.
bool ConfigDBZoradSetEntry(Device*, const Text& nameArgument, const Text& value) {
    const std::string name = nameArgument.value_or("");
    if (!CheckName(name)) {
        return false;
    }
    // A removal has no value to validate and goes on.
    if (value && !ConfigCheck_ValidateEntry(name, *value)) {
        Log("%s: Cannot make config edit %s=\"%s\"\n", "ConfigDBZoradSetEntry", name.c_str(),
            Dictionary_IsSecretName(name) ? "<not printed>" : value->c_str());
        return false;
    }
    // A postponed setting leaves the file as it is for now, so there is nothing to note.
    if (!HardwareSettings_Postpone(name, value)) {
        // Has to be read before the write, as it is the value to go back to.
        const Text before = ReadFromFile(name);
        if (!WriteToFile(name, value)) {
            return false;
        }
        NoteChange(name, before);
    }
    // A failed write doesn't fail the call: the setting is in force all the same, and the next
    // call writes it.
    ConfigDB_WriteConfig();
    return true;
}

// The same wherever the setting stands, also for this run only.
bool ConfigDBZoradSetVolatileEntry(Device*, const Text& nameArgument, const Text& value) {
    const std::string name = nameArgument.value_or("");
    if (!CheckName(name)) {
        return false;
    }
    if (!HardwareSettings_Postpone(name, value)) {
        const Text before = ReadFromFile(name);
        if (value) {
            // The layers that hold the name decide where the value goes. A new guest variable goes
            // to this run's values, the file stays the same, and NoteChange then finds nothing to
            // note.
            ConfigDB_SetAny(*value, name);
        } else {
            const bool removed = ConfigDB_UnsetInDictionary(ConfigLayer::Config, name);
            ConfigDB_UnsetInDictionary(ConfigLayer::NonPersistent, name);
            if (!removed) {
                ConfigParams_Refresh();
            }
        }
        NoteChange(name, before);
    }
    ConfigDB_WriteConfig();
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
    // Fills the fields once at registration, so that they have contents before a client asks.
    if (ConfigParamsFields* const fields = ConfigParams_GetFields(device)) {
        ReadFields(fields);
        ConfigParams_Put(device);
    }
    // A new device starts without watchers and without a pending refresh.
    watched = false;
    queued = false;
}

// The caller may hold locks that come after the module's, and often changes several settings.
void ConfigParams_Refresh() {
    // The exchange comes last: it may set the flag only when a callback really follows, since
    // nothing else would clear it and later refreshes would be dropped. Several changes before the
    // callback runs share one refresh.
    if (watched && Zorad_LookupDevice("ConfigParams") != nullptr && !queued.exchange(true)) {
        const auto publish = [](void*) {
            // Cleared before publishing, so that a change made meanwhile queues another refresh
            // instead of getting lost.
            queued = false;
            ConfigParams_Publish();
        };
        (void)Poll_CallbackRTime(publish, nullptr, 0, false, nullptr);
    }
}

// Compares copies from before and after the callback, for changes that are made in bulk. The
// result of the callback is passed on, and changes are noted even when it is false.
bool ConfigParams_NoteChanges(const std::function<bool()>& change) {
    const DictionaryPtr before = ConfigDB_CopyConfig();
    const bool result = change();
    const DictionaryPtr after = ConfigDB_CopyConfig();
    const auto note = [&](const std::string& name, const std::string&, int) {
        const Text old = Dictionary_GetAsString(before.get(), name);
        if (old != Dictionary_GetAsString(after.get(), name)) {
            NoteChange(name, old);
        }
        return true;
    };
    // The first pass finds changed and removed entries, the second those that are new. From a=1,
    // b=2 to b=3, c=4, the first notes a and b and the second skips b and notes c, so none is
    // noted twice.
    Dictionary_Iterate(before.get(), note, false);
    Dictionary_Iterate(
        after.get(),
        [&](const std::string& name, const std::string& text, int index) {
            return !Dictionary_NotSet(before.get(), name) || note(name, text, index);
        },
        false);
    return result;
}

// Accepts the new values: from here on there is nothing to take back.
void ConfigParams_KeepChanges() { changes.clear(); }

bool ConfigParams_TakeBackChanges() {
    std::string names;
    // The list is emptied before the loop, so the same changes can't be taken back twice.
    for (const Change& change : std::exchange(changes, {})) {
        // An entry that has changed again since then keeps its newer value. One that didn't exist
        // before has an empty old value and is removed.
        if (ReadFromFile(change.name) == change.after && WriteToFile(change.name, change.before)) {
            names += (names.empty() ? "" : ", ") + change.name;
        }
    }
    // Nothing was restored, so the file needs no write, the user gets no warning, and the caller
    // learns that the settings stay as they are.
    if (names.empty()) {
        return false;
    }
    ConfigDB_WriteConfig();
    Msg_AppendAndPost(MsgSeverity::Warning,
                      "@&!*@*@(msg.config.takenBack)The running virtual machine can't go on with "
                      "its new settings. These have their old values again: %s.\n",
                      names.c_str());
    return true;
}
