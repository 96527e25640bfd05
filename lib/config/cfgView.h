// A configuration source as a module sees it.
//
// A module that takes a CfgView works the same on the layered configuration, on a single
// dictionary, and on either of them below a key prefix ("serial0."). Keys are plain text, not
// formats. Any thread may use the layered view, one thread at a time that of a dictionary; below a
// prefix the parent decides.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/config/cfgSection.h"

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
    // Over the layered configuration: what the machine's file and this run's settings say together.
    // Returns the number of entries visited.
    virtual int Iterate(const Visitor& visitor, bool includeDefaults) = 0;
    virtual bool IsDirty() = 0;  // changes that are not saved yet
};

// The view over the layered configuration. Lives as long as the process.
CfgView* ConfigDB_GetCfgView();

// A view over a new, empty dictionary of its own.
std::unique_ptr<CfgView> CfgView_NewDictionary();

// A view whose keys are the formatted prefix followed by the caller's key. `parent` must outlive
// it. Iteration isn't narrowed: it visits every key of the parent, with its whole name.
std::unique_ptr<CfgView> CfgView_NewPrefixed(CfgView* parent, const char* prefixFormat, ...)
    __attribute__((format(printf, 2, 3)));

// Removes "subKey.key", or `key` when the sub-key is null. True when something was removed.
bool CfgView_UnsetSubKey(CfgView* view, const char* subKey, const std::string& key);
// Removes every key that begins with `label` and a dot.
bool CfgView_UnsetPrefix(CfgView* view, const std::string& label);

// Keep a file free of settings that say the default: each sets "subKey.key" (or `key` when the
// sub-key is null), or removes it when the value equals the default.
void CfgView_SetBoolIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                 bool defaultValue, bool value);
void CfgView_SetIntIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                int32_t defaultValue, int32_t value);
void CfgView_SetInt64IfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                  int64_t defaultValue, int64_t value);
void CfgView_SetDoubleIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                   double defaultValue, double value);
// Null is a value of its own here, different from the empty string.
void CfgView_SetStringIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                   const char* defaultValue, const char* value);
void CfgView_SetStringPlainIfNotDefault(CfgView* view, const char* subKey, const std::string& key,
                                        const char* defaultValue, const char* value);

// Words of the configuration and the numbers that they stand for. The first row is the default; a
// row with the value -1 ends the table.
struct CfgEnumEntry {
    const char* name;  // may be null
    int32_t value;
};

// The first row with that name (exact spelling; null finds the row without a name) or value. Null
// when there is none, and for negative values.
const CfgEnumEntry* CfgEnum_FindByName(const char* name, const CfgEnumEntry* table);
const CfgEnumEntry* CfgEnum_FindByValue(int32_t value, const CfgEnumEntry* table);

// The number of the word that the key holds; that of the first row for any other word.
int32_t CfgView_GetEnum(CfgView* view, const std::string& key, const CfgEnumEntry* table);
// Sets the word for `value`. The first row's, and a value without a row, remove the key.
void CfgView_SetEnum(CfgView* view, const char* subKey, const std::string& key,
                     const CfgEnumEntry* table, int32_t value);
