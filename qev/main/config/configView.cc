// The view over the layered configuration.
#include "lib/dict/typedCfgView.h"
#include "lib/user/msgList.h"
#include "qev/calls/tools.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// Holds no state of its own: calls go straight to the layered configuration, so a change made
// elsewhere shows at once. Keys are handed over as arguments of "%s", since a percent sign in a
// key would otherwise be taken as a format.
class LayeredView : public TypedCfgView {
  public:
    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const* words,
                                           const std::string& key) override {
        return ConfigDB_GetEnum(defaultValue, words, "%s", key.c_str());
    }

    bool SetText(const std::string& value, const std::string& key) override {
        // Guest variables are kept apart from the file's entries. GuestVars_Set returns 0 on
        // success, hence the comparison.
        return key.starts_with("guestinfo.") ? GuestVars_Set(key, value, GUESTVARS_FROM_CONFIG) == 0
                                             : ConfigDB_SetAny(value, key);
    }

    bool NotSet(const std::string& key) override { return ConfigDB_NotSet("%s", key.c_str()); }
    bool IsDefined(const std::string& key) override { return !NotSet(key); }
    bool Unset(const std::string& key) override { return ConfigDB_Unset("%s", key.c_str()); }
    bool UnsetByPrefix(const std::string& prefix) override {
        return ConfigDB_UnsetByPrefix("%s", prefix.c_str());
    }
    // The flag for defaults has no effect here.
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

// Lays a dictionary over the configuration: a key set in it hides the file's entry, and the others
// fall through. IsDefined needs no override, as it calls the virtual NotSet. The inherited setters
// write to the configuration and leave the dictionary alone.
class ViewWithOthers final : public LayeredView {
  public:
    explicit ViewWithOthers(DictionaryPtr others) : others_(std::move(others)) {}

    bool NotSet(const std::string& key) override { return !Has(key) && LayeredView::NotSet(key); }
    int Iterate(const Visitor& visitor, bool includeDefaults) override {
        if (Dictionary_CountSet(others_.get()) == 0) {
            return LayeredView::Iterate(visitor, includeDefaults);
        }
        // The configuration is copied first and the dictionary over it, so the visitor meets a
        // name that is in both once, with the dictionary's value. The other order would bring back
        // the file's.
        const DictionaryPtr all = Dictionary_Create();
        LayeredView::Iterate(
            [&all](const std::string& name, const std::string& text, int) {
                Dictionary_SetText(all.get(), text.c_str(), "%s", name.c_str());
                return true;
            },
            includeDefaults);
        Dictionary_CopySet(others_.get(), all.get());
        return Dictionary_Iterate(all.get(), visitor, false);
    }

  protected:
    DictionaryValue Get(const DictionaryValue& defaultValue, const std::string& key,
                        CfgSection section) override {
        // Complaints about a value that doesn't convert are collected here and dropped.
        MsgList messages;
        return Has(key) ? DictionaryGetEx(others_.get(), defaultValue, CfgSection::Current, key,
                                          &messages)
                        : LayeredView::Get(defaultValue, key, section);
    }

  private:
    bool Has(const std::string& key) const { return !Dictionary_NotSet(others_.get(), key); }

    const DictionaryPtr others_;
};

}  // namespace

std::unique_ptr<CfgView> ConfigDBNewCfgView(DictionaryPtr others) {
    return std::make_unique<ViewWithOthers>(std::move(others));
}

// The view is shared and stays the module's, so callers mustn't delete it. It is never destroyed,
// which keeps it usable while the process exits.
CfgView* ConfigDB_GetCfgView() {
    static LayeredView& view = *new LayeredView;
    return &view;
}
