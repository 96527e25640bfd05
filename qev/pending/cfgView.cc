// Settings of one's own, until views of dictionaries are built: texts by key.
#include "lib/config/cfgView.h"

#include <map>

#include "qev/pending/pending.h"

namespace {

// Keeps every setting as text in one map, whatever its type. The typed getters turn their default
// into text, let GetString choose between it and the stored text, and parse the result, so a value
// set as one type can be read as another. Sections are ignored: the same key in two sections is
// one setting.
class TextView : public CfgView {
  public:
    // A stored text wins over the default. Only an absent key with a null default gives no value.
    std::optional<std::string> GetString(const char* defaultValue, const std::string& key,
                                         CfgSection) override {
        const auto found = texts_.find(key);
        if (found != texts_.end()) {
            return found->second;
        }
        return defaultValue == nullptr ? std::nullopt : std::optional<std::string>(defaultValue);
    }
    bool GetBool(bool defaultValue, const std::string& key, CfgSection) override {
        // Only the exact text "TRUE" is true: a stored "true" or "1" reads as false, even if the
        // default is true.
        return GetString(defaultValue ? "TRUE" : "FALSE", key, {}) == "TRUE";
    }
    int32_t GetInt32(int32_t defaultValue, const std::string& key) override {
        // The default is never null here, so there is always a text to parse. std::stoi throws if
        // the stored text doesn't begin with a number or exceeds the range.
        return std::stoi(*GetString(std::to_string(defaultValue).c_str(), key, {}));
    }
    int64_t GetInt64(int64_t defaultValue, const std::string& key) override {
        return std::stoll(*GetString(std::to_string(defaultValue).c_str(), key, {}));
    }
    double GetDouble(double defaultValue, const std::string& key) override {
        return std::stod(*GetString(std::to_string(defaultValue).c_str(), key, {}));
    }
    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const*,
                                           const std::string& key) override {
        // The list of allowed words isn't consulted.
        return GetString(defaultValue, key, {});
    }
    void SetString(const char* value, const std::string& key, CfgSection) override {
        texts_[key] = value;
    }
    void SetBool(bool value, const std::string& key, CfgSection) override {
        texts_[key] = value ? "TRUE" : "FALSE";
    }
    void SetInt32(int32_t value, const std::string& key) override {
        texts_[key] = std::to_string(value);
    }
    void SetInt64(int64_t value, const std::string& key) override {
        texts_[key] = std::to_string(value);
    }
    void SetDouble(double value, const std::string& key) override {
        // std::to_string keeps six decimals, so 0.1234567 is read back as 0.123457. GetDouble's
        // default takes the same way.
        texts_[key] = std::to_string(value);
    }
    bool SetText(const std::string& value, const std::string& key) override {
        texts_[key] = value;
        return true;
    }
    // A key that was set to its default value still counts as set.
    bool NotSet(const std::string& key) override { return !texts_.contains(key); }
    bool IsDefined(const std::string& key) override { return texts_.contains(key); }
    bool Unset(const std::string& key) override { return texts_.erase(key) > 0; }
    bool UnsetByPrefix(const std::string&) override { return false; }
    int Iterate(const Visitor&, bool) override { return 0; }
    bool IsDirty() override { return false; }

  private:
    std::map<std::string, std::string> texts_;
};

}  // namespace

PENDING std::unique_ptr<CfgView> CfgView_NewDictionary() { return std::make_unique<TextView>(); }
