// The view below a prefix, and what all views share. The others are in lib/dict/dictionaryView.cc
// and qev/main/config/configView.cc.
#include "lib/config/cfgView.h"

#include <cstdarg>
#include <cstring>

#include "lib/string/str.h"

namespace {

class PrefixedView : public CfgView {
  public:
    PrefixedView(CfgView* parent, std::string prefix)
        : parent_(parent), prefix_(std::move(prefix)) {}

    std::optional<std::string> GetString(const char* defaultValue, const std::string& key,
                                         CfgSection section) override {
        return parent_->GetString(defaultValue, prefix_ + key, section);
    }
    bool GetBool(bool defaultValue, const std::string& key, CfgSection section) override {
        return parent_->GetBool(defaultValue, prefix_ + key, section);
    }
    int32_t GetInt32(int32_t defaultValue, const std::string& key) override {
        return parent_->GetInt32(defaultValue, prefix_ + key);
    }
    int64_t GetInt64(int64_t defaultValue, const std::string& key) override {
        return parent_->GetInt64(defaultValue, prefix_ + key);
    }
    double GetDouble(double defaultValue, const std::string& key) override {
        return parent_->GetDouble(defaultValue, prefix_ + key);
    }
    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const* words,
                                           const std::string& key) override {
        return parent_->GetEnumWord(defaultValue, words, prefix_ + key);
    }

    void SetString(const char* value, const std::string& key, CfgSection section) override {
        parent_->SetString(value, prefix_ + key, section);
    }
    void SetBool(bool value, const std::string& key, CfgSection section) override {
        parent_->SetBool(value, prefix_ + key, section);
    }
    void SetInt32(int32_t value, const std::string& key) override {
        parent_->SetInt32(value, prefix_ + key);
    }
    void SetInt64(int64_t value, const std::string& key) override {
        parent_->SetInt64(value, prefix_ + key);
    }
    void SetDouble(double value, const std::string& key) override {
        parent_->SetDouble(value, prefix_ + key);
    }
    bool SetText(const std::string& value, const std::string& key) override {
        return parent_->SetText(value, prefix_ + key);
    }

    bool NotSet(const std::string& key) override { return parent_->NotSet(prefix_ + key); }
    bool IsDefined(const std::string& key) override { return parent_->IsDefined(prefix_ + key); }
    bool Unset(const std::string& key) override { return parent_->Unset(prefix_ + key); }
    bool UnsetByPrefix(const std::string& prefix) override {
        return parent_->UnsetByPrefix(prefix_ + prefix);
    }
    int Iterate(const Visitor& visitor, bool includeDefaults) override {
        return parent_->Iterate(visitor, includeDefaults);
    }
    bool IsDirty() override { return parent_->IsDirty(); }

  private:
    CfgView* const parent_;
    const std::string prefix_;
};

std::string SubKey(const char* subKey, const std::string& key) {
    return subKey == nullptr ? key : std::string(subKey) + "." + key;
}

bool IsSameText(const char* a, const char* b) {
    return a == nullptr || b == nullptr ? a == b : strcmp(a, b) == 0;
}

// Removes a setting that says the default, or sets it.
template <typename Set>
void SetOrUnset(CfgView* view, const std::string& key, bool isDefault, Set set) {
    if (isDefault) {
        view->Unset(key);
    } else {
        set(key);
    }
}

}  // namespace

std::unique_ptr<CfgView> CfgView_NewPrefixed(CfgView* parent, const char* prefixFormat, ...) {
    va_list args;
    va_start(args, prefixFormat);
    std::string prefix = Str_VasprintfOrPanic(prefixFormat, args);
    va_end(args);
    return std::make_unique<PrefixedView>(parent, std::move(prefix));
}

bool CfgView_UnsetSubKey(CfgView* view, const char* subKey, const std::string& key) {
    return view->Unset(SubKey(subKey, key));
}

bool CfgView_UnsetPrefix(CfgView* view, const std::string& label) {
    return view->UnsetByPrefix(label + ".");
}

void CfgView_SetBoolIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                 bool defaultValue, bool value) {
    SetOrUnset(view, SubKey(subKey, key), value == defaultValue,
               [=](const std::string& name) { view->SetBool(value, name); });
}

void CfgView_SetIntIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                int32_t defaultValue, int32_t value) {
    SetOrUnset(view, SubKey(subKey, key), value == defaultValue,
               [=](const std::string& name) { view->SetInt32(value, name); });
}

void CfgView_SetInt64IfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                  int64_t defaultValue, int64_t value) {
    SetOrUnset(view, SubKey(subKey, key), value == defaultValue,
               [=](const std::string& name) { view->SetInt64(value, name); });
}

void CfgView_SetDoubleIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                   double defaultValue, double value) {
    SetOrUnset(view, SubKey(subKey, key), value == defaultValue,
               [=](const std::string& name) { view->SetDouble(value, name); });
}

void CfgView_SetStringIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                   const char* defaultValue, const char* value) {
    SetOrUnset(view, SubKey(subKey, key), IsSameText(value, defaultValue),
               [=](const std::string& name) { view->SetString(value, name); });
}

void CfgView_SetStringPlainIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                        const char* defaultValue, const char* value) {
    SetOrUnset(view, SubKey(subKey, key), IsSameText(value, defaultValue),
               [=](const std::string& name) { view->SetString(value, name, CfgSection::Plain); });
}

const CfgEnumEntry* CfgEnum_FindByName(const char* name, const CfgEnumEntry* table) {
    for (const CfgEnumEntry* row = table; row->value != -1; row++) {
        if (IsSameText(name, row->name)) {
            return row;
        }
    }
    return nullptr;
}

const CfgEnumEntry* CfgEnum_FindByValue(int32_t value, const CfgEnumEntry* table) {
    for (const CfgEnumEntry* row = table; value >= 0 && row->value != -1; row++) {
        if (row->value == value) {
            return row;
        }
    }
    return nullptr;
}

int32_t CfgView_GetEnum(CfgView* view, const std::string& key, const CfgEnumEntry* table) {
    const std::optional<std::string> word = view->GetString(table->name, key);
    const CfgEnumEntry* row = CfgEnum_FindByName(word ? word->c_str() : nullptr, table);
    return (row != nullptr ? row : table)->value;
}

void CfgView_SetEnum(CfgView* view, const char* subKey, const std::string& key,
                     const CfgEnumEntry* table, int32_t value) {
    const CfgEnumEntry* row = CfgEnum_FindByValue(value, table);
    CfgView_SetStringIfNotDefault(view, subKey, key, table->name,
                                  (row != nullptr ? row : table)->name);
}
