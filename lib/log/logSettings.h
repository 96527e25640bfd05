// How an output reads its settings: see the order in lib/log/logOutput.h. Inside lib/log only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

class CfgView;

class LogSettings {
  public:
    // `outputName` is null for an output that has its kind's usual name.
    LogSettings(const char* appPrefix, const char* outputName, CfgView* dictionary,
                CfgView* config);

    bool GetBool(const char* key, bool defaultValue) const;
    int32_t GetInt(const char* key, int32_t defaultValue) const;
    std::string GetString(const char* key) const;  // empty when not set

    // A level by name or, with the second key, by number; the default for anything unknown.
    int GetLevel(const char* nameKey, const char* numberKey, int defaultLevel) const;
    // The level that the output asks for the standard error stream.
    int GetStderrLevel() const;

    // From the output's own dictionary only.
    bool GetOwnBool(const char* key, bool defaultValue) const;
    std::string GetOwnString(const char* key) const;
    // The file name: that of the configuration's key that "log.config" names, else "log.fileName".
    std::string GetFileName() const;

  private:
    template <typename Value, typename Get>
    Value Read(const char* key, const Value& defaultValue, Get get) const;

    const std::string appPrefix_;   // "APP." or empty
    const std::string nameSuffix_;  // ".NAME" or empty
    CfgView* const dictionary_;
    CfgView* const config_;
};
