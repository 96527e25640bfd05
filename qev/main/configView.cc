// The view over the layered configuration.
#include "lib/config/cfgView.h"
#include "qev/main/configDB.h"
#include "qev/main/configFile.h"
#include "qev/main/managementHooks.h"

namespace {

class LayeredView : public CfgView {
  public:
    std::optional<std::string> GetString(const char* defaultValue, const std::string& key,
                                         CfgSection section) override {
        return Get(DictionaryValue::String(defaultValue), key, section).text;
    }
    bool GetBool(bool defaultValue, const std::string& key, CfgSection section) override {
        return Get(DictionaryValue::Bool(defaultValue), key, section).number != 0;
    }
    int32_t GetInt32(int32_t defaultValue, const std::string& key) override {
        return static_cast<int32_t>(Get(DictionaryValue::Int32(defaultValue), key).number);
    }
    int64_t GetInt64(int64_t defaultValue, const std::string& key) override {
        return Get(DictionaryValue::Int64(defaultValue), key).number;
    }
    double GetDouble(double defaultValue, const std::string& key) override {
        return Get(DictionaryValue::Double(defaultValue), key).real;
    }
    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const* words,
                                           const std::string& key) override {
        return ConfigDB_GetEnum(defaultValue, words, "%s", key.c_str());
    }

    void SetString(const char* value, const std::string& key, CfgSection section) override {
        Set(DictionaryValue::String(value), key, section);
    }
    void SetBool(bool value, const std::string& key, CfgSection section) override {
        Set(DictionaryValue::Bool(value), key, section);
    }
    void SetInt32(int32_t value, const std::string& key) override {
        Set(DictionaryValue::Int32(value), key);
    }
    void SetInt64(int64_t value, const std::string& key) override {
        Set(DictionaryValue::Int64(value), key);
    }
    void SetDouble(double value, const std::string& key) override {
        Set(DictionaryValue::Double(value), key);
    }
    bool SetText(const std::string& value, const std::string& key) override {
        return key.starts_with("guestinfo.") ? GuestVars_Set(key, value, GUESTVARS_FROM_CONFIG) == 0
                                             : ConfigDB_SetAny(value, key);
    }

    bool NotSet(const std::string& key) override { return ConfigDB_NotSet("%s", key.c_str()); }
    bool IsDefined(const std::string& key) override { return !NotSet(key); }
    bool Unset(const std::string& key) override { return ConfigDB_Unset("%s", key.c_str()); }
    bool UnsetByPrefix(const std::string& prefix) override {
        return ConfigDB_UnsetByPrefix("%s", prefix.c_str());
    }
    int Iterate(const Visitor& visitor, bool) override { return ConfigDB_Iterate(visitor); }
    bool IsDirty() override { return ConfigDB_IsModified(); }

  private:
    static DictionaryValue Get(const DictionaryValue& defaultValue, const std::string& key,
                               CfgSection section = CfgSection::Current) {
        return ConfigDB_Get(defaultValue, ConfigLayer::Config, key, section);
    }
    static void Set(const DictionaryValue& value, const std::string& key,
                    CfgSection section = CfgSection::Current) {
        ConfigDB_Set(value, ConfigLayer::Config, key, section);
    }
};

}  // namespace

CfgView* ConfigDB_GetCfgView() {
    static LayeredView& view = *new LayeredView;
    return &view;
}
