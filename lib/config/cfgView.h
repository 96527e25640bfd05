// A configuration source as a module sees it.
//
// A module that takes a CfgView works the same on the layered configuration, on a single
// dictionary, and on either of them below a key prefix ("serial0."). Keys are plain text, not
// formats. Views have no lock of their own: the layered view is thread-safe, the others belong to
// one thread at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Which part of an encrypted configuration file holds a value. Files that aren't encrypted have
// one section only and ignore it.
enum class CfgSection {
    Current,    // wherever the key stands, else the section that the file writes by default
    Plain,      // readable without the machine's keys
    Encrypted,  // sealed
};

class CfgView {
  public:
    // Entry by entry: name, text form of the value, running index. False ends the iteration.
    using Visitor =
        std::function<bool(const std::string& name, const std::string& text, int index)>;

    virtual ~CfgView() = default;

    // The value, or the default when the key is absent or not of that type. A null string default
    // gives an empty optional.
    virtual std::optional<std::string> GetString(const char* defaultValue, const std::string& key,
                                                 CfgSection = CfgSection::Current) = 0;
    virtual bool GetBool(bool defaultValue, const std::string& key,
                         CfgSection = CfgSection::Current) = 0;
    virtual int32_t GetInt32(int32_t defaultValue, const std::string& key) = 0;
    virtual int64_t GetInt64(int64_t defaultValue, const std::string& key) = 0;
    virtual double GetDouble(double defaultValue, const std::string& key) = 0;
    // The word of `words` (ended by a null) that the key holds, else the default.
    virtual std::optional<std::string> GetEnumWord(const char* defaultValue,
                                                   const char* const* words,
                                                   const std::string& key) = 0;

    virtual void SetString(const char* value, const std::string& key,
                           CfgSection = CfgSection::Current) = 0;
    virtual void SetBool(bool value, const std::string& key, CfgSection = CfgSection::Current) = 0;
    virtual void SetInt32(int32_t value, const std::string& key) = 0;
    virtual void SetInt64(int64_t value, const std::string& key) = 0;
    virtual void SetDouble(double value, const std::string& key) = 0;
    // Untyped text, as a person would write it into the file. False when the rules refuse it.
    virtual bool SetText(const std::string& value, const std::string& key) = 0;

    virtual bool NotSet(const std::string& key) = 0;     // true when the key holds no set value
    virtual bool IsDefined(const std::string& key) = 0;  // on a dictionary, defaults count too
    virtual bool Unset(const std::string& key) = 0;      // true when something was removed
    virtual bool UnsetByPrefix(const std::string& prefix) = 0;
    // Returns the number of entries visited.
    virtual int Iterate(const Visitor& visitor, bool includeDefaults) = 0;
    virtual bool IsDirty() = 0;  // changes that are not saved yet
};

// The view over the layered configuration. Lives as long as the process.
CfgView* ConfigDB_GetCfgView();

// A view over a new, empty dictionary of its own.
std::unique_ptr<CfgView> CfgView_NewDictionary();

// A view whose keys are the formatted prefix followed by the caller's key. `parent` must outlive
// it. Prefix and key together have at most 131 bytes.
std::unique_ptr<CfgView> CfgView_NewPrefixed(CfgView* parent, const char* prefixFormat, ...)
    __attribute__((format(printf, 2, 3)));
