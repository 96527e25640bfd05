// The view over the layered configuration.
#include "lib/dict/typedCfgView.h"
#include "qev/calls/tools.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

class LayeredView : public TypedCfgView {
  public:
    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const* words,
                                           const std::string& key) override {
        return ConfigDB_GetEnum(defaultValue, words, "%s", key.c_str());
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

  protected:
    DictionaryValue Get(const DictionaryValue& defaultValue, const std::string& key,
                        CfgSection section) override {
        return ConfigDB_Get(defaultValue, ConfigLayer::Config, key, section);
    }
    void Set(const DictionaryValue& value, const std::string& key, CfgSection section) override {
        ConfigDB_Set(value, ConfigLayer::Config, key, section);
    }
};

}  // namespace

CfgView* ConfigDB_GetCfgView() {
    static LayeredView& view = *new LayeredView;
    return &view;
}
