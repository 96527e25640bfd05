/*
 * Keeps a numbered list of waiting settings as ordinary configuration entries, so that they go
 * into the machine's file with the rest. Setting a value first drops an older one for the same key
 * and then appends; forgetting closes the gaps; applying moves the values into the Config layer
 * and empties the list. A settling step compares the noted text of each line with what the file
 * says now and drops entries whose lines a person has changed. It works on a bare dictionary and
 * takes no lock, so ConfigDB_ApplyAtPowerOn holds the lock around it.
 */
#include "qev/main/config/atPowerOn.h"

#include <algorithm>
#include <functional>

#include "lib/config/configDB.h"
#include "lib/dict/dictionaryEdits.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"

namespace {

constexpr char kCount[] = "qev.onpoweronkeys";
constexpr int32_t kMostKeys = 1000;  // clients can write any count

struct Names {
    explicit Names(int32_t index)
        : key(Of(index, ".key")), value(Of(index, ".value")), insteadOf(Of(index, ".insteadOf")) {}
    static std::string Of(int32_t index, const char* what) {
        return "qev.onpoweron" + std::to_string(index) + what;
    }

    const std::string key;
    const std::string value;
    const std::string insteadOf;
};

struct Waiting {
    std::string key;
    std::string value;
    // No value means that the file's line hasn't been noted since the setting was made; an empty
    // text means that the file has no such line.
    std::optional<std::string> insteadOf;  // not known yet
};

using Getter = std::function<std::optional<std::string>(const std::string& name)>;

std::optional<std::string> GetSetting(const std::string& name) {
    return ConfigDB_GetAsString("%s", name.c_str());
}

Dictionary* Config() { return Dictionaries[static_cast<int>(ConfigLayer::Config)]; }

int32_t CountKeys() { return std::clamp(ConfigDB_GetInt32(0, kCount), 0, kMostKeys); }

std::optional<Waiting> Read(int32_t index, const Getter& get = GetSetting) {
    const Names names(index);
    const std::string key = get(names.key).value_or("");
    const std::optional<std::string> value = get(names.value);
    // A value may be empty but a key may not. An entry that lacks either is a gap, which callers
    // skip.
    return !key.empty() && value ? std::optional(Waiting{key, *value, get(names.insteadOf)})
                                 : std::nullopt;
}

void Remove(int32_t index) {
    const Names names(index);
    for (const std::string* const name : {&names.key, &names.value, &names.insteadOf}) {
        ConfigDB_Unset("%s", name->c_str());
    }
}

void Write(int32_t index, const Waiting& waiting) {
    const Names names(index);
    ConfigDB_SetString(waiting.key.c_str(), "%s", names.key.c_str());
    ConfigDB_SetString(waiting.value.c_str(), "%s", names.value.c_str());
    if (waiting.insteadOf) {
        ConfigDB_SetString(waiting.insteadOf->c_str(), "%s", names.insteadOf.c_str());
    } else {
        // A slot can pass to another key, whose line must not be compared with the note of the
        // former one.
        ConfigDB_Unset("%s", names.insteadOf.c_str());
    }
}

}  // namespace

void ConfigDB_SetAtPowerOn(const std::string& key, const std::string& value) {
    // Comes before the count is read, because it can shorten the list.
    ConfigDB_ForgetAtPowerOn(key);
    ConfigDB_OverruleEdit(key);
    const int32_t count = CountKeys();
    Write(count, {key, value, {}});
    ConfigDB_SetInt32(count + 1, kCount);
}

bool ConfigDB_ForgetAtPowerOn(const std::string& key) {
    const int32_t count = CountKeys();
    // Never passes i, so a move overwrites only slots that have been read. With a, b and c
    // waiting, forgetting b moves c from slot 2 to 1, clears slot 2 and leaves a count of 2.
    int32_t kept = 0;
    bool found = false;
    for (int32_t i = 0; i < count; ++i) {
        const std::optional<Waiting> waiting = Read(i);
        if (!waiting || StrUtil_EqualsNoCase(waiting->key, key)) {
            found |= waiting.has_value();
            continue;
        }
        if (kept != i) {
            Write(kept, *waiting);
        }
        ++kept;
    }
    for (int32_t i = kept; i < count; ++i) {
        Remove(i);
    }
    if (kept == 0) {
        ConfigDB_Unset(kCount);
    } else if (kept != count) {
        ConfigDB_SetInt32(kept, kCount);
    }
    return found;
}

DictionaryPtr ConfigDB_CopyAtPowerOn() {
    DictionaryPtr all = Dictionary_Create();
    for (int32_t i = 0; i < CountKeys(); ++i) {
        if (const std::optional<Waiting> waiting = Read(i)) {
            Dictionary_SetText(all.get(), waiting->value.c_str(), "%s", waiting->key.c_str());
        }
    }
    return all;
}

std::optional<std::string> ConfigDB_GetAtPowerOn(const std::string& key) {
    return Dictionary_GetAsString(ConfigDB_CopyAtPowerOn().get(), key);
}

void ConfigDB_ReplaceAtPowerOn(Dictionary* settings) {
    ConfigDB_UnsetByPrefix("qev.onpoweron");
    const int32_t count = Dictionary_GetInt32(settings, 0, kCount);
    for (int32_t i = 0; i < std::min(count, kMostKeys); ++i) {
        const std::optional<Waiting> waiting = Read(i, [settings](const std::string& name) {
            return Dictionary_GetAsString(settings, name);
        });
        if (waiting) {
            // The other file's note is left behind: it tells of a line in that file, not in this
            // one.
            ConfigDB_SetAtPowerOn(waiting->key, waiting->value);
        }
    }
}

void ConfigDB_OverruleEdit(const std::string& key) {
    const ExclLockScope lock(ConfigDBLock());
    if (Config() != nullptr) {
        Dictionary_OverruleEdit(Config(), ConfigDBGetState().path, key);
    }
}

void ConfigDB_ApplyAtPowerOn() {
    if (ConfigDB_NotSet(kCount)) {
        return;
    }
    {
        // Held for the settling alone, as the ConfigDB calls in the loop below take the lock
        // themselves.
        const ExclLockScope lock(ConfigDBLock());
        ConfigDBSettleAtPowerOn(Config(), ConfigDBGetState().path);
    }
    const int32_t count = CountKeys();
    for (int32_t i = 0; i < count; ++i) {
        if (const std::optional<Waiting> waiting = Read(i)) {
            Log("Setting key %s to value %s while powering on.\n", waiting->key.c_str(),
                Dictionary_IsSecretName(waiting->key) ? "<not printed>" : waiting->value.c_str());
            ConfigDB_SetAnyEx(ConfigLayer::Config, waiting->value, waiting->key);
        }
        Remove(i);
    }
    ConfigDB_Unset(kCount);
    ConfigDB_WriteConfig();
}

void ConfigDBSettleAtPowerOn(Dictionary* config, const std::string& path) {
    const int32_t count = std::clamp(Dictionary_GetInt32(config, 0, kCount), 0, kMostKeys);
    if (count != 0) {
        Dictionary_TakeEdits(config, path);
    }
    for (int32_t i = 0; i < count; ++i) {
        const Names names(i);
        const std::string key = Dictionary_GetAsString(config, names.key).value_or("");
        // The note would repeat the file's text, and a secret must not get a second copy. Such a
        // setting goes on waiting even if its line is edited.
        if (key.empty() || Dictionary_IsSecretName(key)) {
            continue;
        }
        const std::string now = Dictionary_GetFileText(config, key).value_or("");
        // Without a note the present text stands in for it, so the line counts as unedited and
        // gets its first note below.
        const std::string before = Dictionary_GetAsString(config, names.insteadOf).value_or(now);
        if (before == now || Dictionary_IsChanged(config, key)) {
            Dictionary_SetString(config, now.c_str(), "%s", names.insteadOf.c_str());
            continue;
        }
        Log("ConfigDB: Somebody has edited %s in the file, so nothing waits for it any more.\n",
            key.c_str());
        // Leaves a gap and the old count; ConfigDB_ForgetAtPowerOn closes the gap when it next
        // runs.
        for (const std::string* const name : {&names.key, &names.value, &names.insteadOf}) {
            Dictionary_Unset(config, *name);
        }
    }
}
