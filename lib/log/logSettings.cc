/*
 * Works out a log output's settings from two views, the output's own dictionary and the
 * configuration. The typed getters pass Read the view's accessor, and Read lets a later source
 * replace an earlier one: dictionary, plain configuration key, then key with the application
 * prefix. Levels are built on these getters, while the GetOwn methods ask the dictionary alone.
 * Either view may be null; the object doesn't own them, so both must outlive it.
 */
#include "lib/log/logSettings.h"

#include <strings.h>

#include "lib/config/cfgView.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"

namespace {

// -1 for "none", empty for no level.
std::optional<int> LevelByName(const std::string& name) {
    if (strcasecmp(name.c_str(), "none") == 0) {
        return LOG_LEVEL_NONE;
    }
    // Numbers without a row in the level table are passed over, so gaps in the range do no harm.
    for (int number = LOG_LEVEL_AUDIT; number <= LOG_LEVEL_DEBUG + 10; number++) {
        const LogLevel* level = Log_LookupLevel(number);
        if (level != nullptr && strcasecmp(name.c_str(), level->name) == 0) {
            return number;
        }
    }
    return std::nullopt;
}

}  // namespace

LogSettings::LogSettings(const char* appPrefix, const char* outputName, CfgView* dictionary,
                         CfgView* config)
    : appPrefix_(appPrefix == nullptr ? "" : std::string(appPrefix) + "."),
      nameSuffix_(outputName == nullptr ? "" : std::string(".") + outputName),
      dictionary_(dictionary),
      config_(config) {}

// A value of the configuration counts when it differs from the default.
template <typename Value, typename Get>
Value LogSettings::Read(const char* key, const Value& defaultValue, Get get) const {
    // The dictionary is asked for the bare key. With prefix "app" and output name "audit",
    // "log.syslogLevel" is then sought in the configuration as "log.syslogLevel.audit" and last as
    // "app.log.syslogLevel.audit".
    Value value = dictionary_ == nullptr ? defaultValue : get(dictionary_, std::string(key));
    const auto override = [&](const std::string& configKey) {
        const Value configured = get(config_, configKey);
        // A configured value equal to the default looks like one that isn't set: with default
        // false, a true in the dictionary survives a false in the configuration.
        if (configured != defaultValue) {
            value = configured;
        }
    };
    if (config_ != nullptr) {
        override(key + nameSuffix_);
        if (!appPrefix_.empty()) {
            override(appPrefix_ + key + nameSuffix_);
        }
    }
    return value;
}

bool LogSettings::GetBool(const char* key, bool defaultValue) const {
    return Read(key, defaultValue, [&](CfgView* view, const std::string& name) {
        return view->GetBool(defaultValue, name);
    });
}

int32_t LogSettings::GetInt(const char* key, int32_t defaultValue) const {
    return Read(key, defaultValue, [&](CfgView* view, const std::string& name) {
        return view->GetInt32(defaultValue, name);
    });
}

std::string LogSettings::GetString(const char* key) const {
    return Read(key, std::string(), [](CfgView* view, const std::string& name) {
        return view->GetString(nullptr, name).value_or("");
    });
}

int LogSettings::GetLevel(const char* nameKey, const char* numberKey, int defaultLevel) const {
    const std::string name = GetString(nameKey);
    // A name shuts out the number, even a name that no level has.
    if (!name.empty()) {
        return LevelByName(name).value_or(defaultLevel);
    }
    const int number = GetInt(numberKey, defaultLevel);
    return number == LOG_LEVEL_NONE || Log_LookupLevel(number) != nullptr ? number : defaultLevel;
}

int LogSettings::GetStderrLevel() const {
    // Without prefix, output name or dictionary, each output on the same configuration gets the
    // same answer.
    return LogSettings(nullptr, nullptr, nullptr, config_)
        .GetLevel("log.stderrLevel", "log.stderrMinLevel", LOG_LEVEL_NONE);
}

bool LogSettings::GetOwnBool(const char* key, bool defaultValue) const {
    return dictionary_ == nullptr ? defaultValue : dictionary_->GetBool(defaultValue, key);
}

std::string LogSettings::GetOwnString(const char* key) const {
    return dictionary_ == nullptr ? "" : dictionary_->GetString(nullptr, key).value_or("");
}

std::string LogSettings::GetFileName() const {
    const std::string key = GetOwnString("log.config");
    // The dictionary holds the name of a key here, not a file name; that key is looked up as it
    // stands, with no prefix or suffix.
    if (!key.empty() && config_ != nullptr) {
        std::string name = config_->GetString(nullptr, key).value_or("");
        if (!name.empty()) {
            return name;
        }
    }
    return GetOwnString("log.fileName");
}
