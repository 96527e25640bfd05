// The user's preferences and the host's defaults, for the interface that the base layer owns.
#include "lib/config/preference.h"

#include <unistd.h>

#include <atomic>
#include <memory>

#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msgList.h"

namespace {

constexpr uint32_t kPreferenceRank = 0xf0007100;

// In search order.
enum Layer { Global, NonPersistent, UserPreferences, UserDefaults, HostDefaults, SiteDefaults };
constexpr int kLayers = 6;

struct Preferences {
    std::unique_ptr<MXUserRecLock> lock{MXUser_CreateRecLock("preferenceLock", kPreferenceRank)};
    DictionaryPtr layers[kLayers];
    std::string files[kLayers];  // empty for a layer without one
};

std::atomic<Preferences*> installed = nullptr;

// The names of files that don't exist go to `missing`.
void Load(Preferences* preferences, Layer layer, std::string* missing) {
    const std::string& file = preferences->files[layer];
    MsgList messages;
    if (!file.empty() &&
        !Dictionary_LoadMsgs(preferences->layers[layer].get(), file.c_str(), &messages)) {
        if (!File_Exists(file)) {
            *missing += " " + file;
        } else {
            MsgList_Log(messages);
        }
    }
}

std::unique_ptr<Preferences> Create() {
    auto preferences = std::make_unique<Preferences>();
    for (DictionaryPtr& layer : preferences->layers) {
        layer = Dictionary_Create();
    }
    std::string* files = preferences->files;
    files[HostDefaults] = "/etc/zorvan/config";
    std::string missing;
    Load(preferences.get(), HostDefaults, &missing);
    Dictionary* host = preferences->layers[HostDefaults].get();
    const std::string library =
        Dictionary_GetString(host, nullptr, "libdir").value_or("/usr/lib/zorvan");
    files[Global] = library + "/settings";
    files[SiteDefaults] = library + "/config";
    if (Dictionary_GetBool(host, false, "disableUserPreferences")) {
        Log("PREF Disabling user preferences because disableUserPreferences is set.\n");
    } else if (getuid() != geteuid()) {
        // The files' author isn't the user whose rights the process has.
        Log("setuid: ignoring user's config and preferences\n");
    } else {
        files[UserDefaults] = Util_ExpandString("~/.zorvan/config").value_or("");
        files[UserPreferences] = Util_ExpandString("~/.zorvan/preferences").value_or("");
    }
    for (const Layer layer : {Global, SiteDefaults, UserDefaults, UserPreferences}) {
        Load(preferences.get(), layer, &missing);
    }
    if (!missing.empty()) {
        Log("PREF Optional preferences files not found:%s. Using default values.\n",
            missing.c_str());
    }
    return preferences;
}

DictionaryValue PreferenceGet(const DictionaryValue& defaultValue, const char* key) {
    Preferences* preferences = installed;
    if (preferences == nullptr) {
        Log("PREF early PreferenceGet(%s), using default\n", key);
        return defaultValue;
    }
    const DictionaryName name(key);
    const RecLockScope lock(preferences->lock.get());
    for (const DictionaryPtr& layer : preferences->layers) {
        if (Dictionary_IsDefined(layer.get(), name)) {
            return Dictionary_Get(layer.get(), defaultValue, name);
        }
    }
    return Dictionary_Get(preferences->layers[UserPreferences].get(), defaultValue, name);
}

}  // namespace

bool Preference_Init() {
    if (installed == nullptr) {
        std::unique_ptr<Preferences> preferences = Create();
        Preferences* none = nullptr;
        if (installed.compare_exchange_strong(none, preferences.get())) {
            preferences.release();
        }
    }
    return true;
}

void Preference_Exit() { delete installed.exchange(nullptr); }

void Preference_Log() {
    constexpr struct {
        const char* format;
        Layer layer;
        bool always;
    } kDumped[] = {
        {"DICT --- GLOBAL SETTINGS %s\n", Global, true},
        {"DICT --- NON PERSISTENT %s\n", NonPersistent, true},
        {"DICT --- USER PREFERENCES %s\n", UserPreferences, false},
        {"DICT --- USER DEFAULTS %s\n", UserDefaults, false},
        {"DICT --- HOST DEFAULTS %s\n", HostDefaults, true},
        {"DICT --- SITE DEFAULTS %s\n", SiteDefaults, true},
    };
    Preferences* preferences = installed;
    if (preferences == nullptr) {
        return;
    }
    const RecLockScope lock(preferences->lock.get());
    for (const auto& row : kDumped) {
        const std::string& file = preferences->files[row.layer];
        if (row.always || !file.empty()) {
            Log(row.format, file.c_str());
            Dictionary_Log(preferences->layers[row.layer].get());
        }
    }
}

bool Preference_GetBool(bool defaultValue, const char* key) {
    return PreferenceGet(DictionaryValue::Bool(defaultValue), key).number != 0;
}

int32_t Preference_GetInt32(int32_t defaultValue, const char* key) {
    return static_cast<int32_t>(PreferenceGet(DictionaryValue::Int32(defaultValue), key).number);
}

int32_t Preference_GetTriState(int32_t defaultValue, const char* key) {
    return static_cast<int32_t>(PreferenceGet(DictionaryValue::TriState(defaultValue), key).number);
}

std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key) {
    return PreferenceGet(DictionaryValue::String(defaultValue), key).text;
}

std::optional<std::string> Preference_GetPathName(const char* defaultValue, const char* key) {
    const std::optional<std::string> path = Preference_GetString(defaultValue, key);
    return path ? Util_ExpandString(*path) : std::nullopt;
}

INIT_ROW(7, "Preference", nullptr, Preference_Exit);
