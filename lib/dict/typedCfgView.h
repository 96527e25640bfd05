// A view whose typed calls all end in two: how one value is read, and how one is set.
#pragma once

#include "lib/config/cfgView.h"
#include "lib/dict/dictionary.h"

class TypedCfgView : public CfgView {
  public:
    std::optional<std::string> GetString(const char* defaultValue, const std::string& key,
                                         CfgSection section) final {
        return Get(DictionaryValue::String(defaultValue), key, section).text;
    }
    bool GetBool(bool defaultValue, const std::string& key, CfgSection section) final {
        return Get(DictionaryValue::Bool(defaultValue), key, section).number != 0;
    }
    int32_t GetInt32(int32_t defaultValue, const std::string& key) final {
        return static_cast<int32_t>(
            Get(DictionaryValue::Int32(defaultValue), key, CfgSection::Current).number);
    }
    int64_t GetInt64(int64_t defaultValue, const std::string& key) final {
        return Get(DictionaryValue::Int64(defaultValue), key, CfgSection::Current).number;
    }
    double GetDouble(double defaultValue, const std::string& key) final {
        return Get(DictionaryValue::Double(defaultValue), key, CfgSection::Current).real;
    }

    void SetString(const char* value, const std::string& key, CfgSection section) final {
        Set(DictionaryValue::String(value), key, section);
    }
    void SetBool(bool value, const std::string& key, CfgSection section) final {
        Set(DictionaryValue::Bool(value), key, section);
    }
    void SetInt32(int32_t value, const std::string& key) final {
        Set(DictionaryValue::Int32(value), key, CfgSection::Current);
    }
    void SetInt64(int64_t value, const std::string& key) final {
        Set(DictionaryValue::Int64(value), key, CfgSection::Current);
    }
    void SetDouble(double value, const std::string& key) final {
        Set(DictionaryValue::Double(value), key, CfgSection::Current);
    }

  protected:
    virtual DictionaryValue Get(const DictionaryValue& defaultValue, const std::string& key,
                                CfgSection section) = 0;
    virtual void Set(const DictionaryValue& value, const std::string& key, CfgSection section) = 0;
};
