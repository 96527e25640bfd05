// The view of the configuration over a dictionary of its own.
#include "lib/config/cfgView.h"
#include "lib/dict/dictionary.h"
#include "lib/dict/typedCfgView.h"

namespace {

class DictionaryView : public TypedCfgView {
  public:
    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const* words,
                                           const std::string& key) override {
        return DictionaryGetEnum(dict_.get(), defaultValue, words, key, nullptr);
    }

    bool SetText(const std::string& value, const std::string& key) override {
        Set(DictionaryValue::Text(value.c_str()), key, CfgSection::Current);
        return true;
    }

    bool NotSet(const std::string& key) override { return Dictionary_NotSet(dict_.get(), key); }
    bool IsDefined(const std::string& key) override {
        return Dictionary_IsDefined(dict_.get(), key);
    }
    bool Unset(const std::string& key) override { return Dictionary_Unset(dict_.get(), key); }
    bool UnsetByPrefix(const std::string& prefix) override {
        return Dictionary_UnsetByPrefix(dict_.get(), prefix);
    }
    int Iterate(const Visitor& visitor, bool includeDefaults) override {
        return Dictionary_Iterate(dict_.get(), visitor, includeDefaults);
    }
    // Nothing saves this dictionary.
    bool IsDirty() override { return false; }

  protected:
    DictionaryValue Get(const DictionaryValue& defaultValue, const std::string& key,
                        CfgSection section) override {
        return DictionaryGetEx(dict_.get(), defaultValue, section, key, nullptr);
    }
    void Set(const DictionaryValue& value, const std::string& key, CfgSection section) override {
        Dictionary_Set(dict_.get(), value, section, key);
    }

  private:
    const DictionaryPtr dict_ = Dictionary_Create();
};

}  // namespace

std::unique_ptr<CfgView> CfgView_NewDictionary() { return std::make_unique<DictionaryView>(); }
