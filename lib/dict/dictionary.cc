// Dictionaries in memory: values, queries and changes. Files are read in dictionaryLoad.cc and
// written in dictionaryWrite.cc.
#include "lib/dict/dictionary.h"

#include <locale.h>
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/dict/formattedName.h"
#include "lib/log/log.h"
#include "lib/misc/errnoGuard.h"
#include "lib/panic/panic.h"
#include "lib/string/strUtil.h"
#include "lib/user/msgList.h"

namespace {

using Type = DictionaryValueType;

constexpr size_t kFirstBuckets = 64;

char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c; }

bool EqualNoCase(std::string_view a, std::string_view b) {
    if (a.size() != b.size()) {
        return false;
    }
    if (memcmp(a.data(), b.data(), a.size()) == 0) {
        return true;
    }
    for (size_t i = 0; i < a.size(); i++) {
        if (Lower(a[i]) != Lower(b[i])) {
            return false;
        }
    }
    return true;
}

bool IsText(Type type) { return type == Type::Text || type == Type::String; }

void CheckType(Type type) { VERIFY(type >= Type::Text && type <= Type::Int64); }

DictionaryEntry*& BucketOf(Dictionary* dict, uint32_t hash) {
    return dict->buckets[hash & (dict->buckets.size() - 1)];
}

void GrowIndex(Dictionary* dict) {
    const size_t count = dict->buckets.empty() ? kFirstBuckets : dict->buckets.size() * 4;
    dict->buckets.assign(count, nullptr);
    for (DictionaryEntry& entry : dict->entries) {
        DictionaryEntry*& bucket = BucketOf(dict, entry.hash);
        entry.nextInBucket = bucket;
        bucket = &entry;
    }
}

// --- Conversions ---

const char* BoolText(bool value) { return value ? "TRUE" : "FALSE"; }
const char* TriStateText(int64_t value) {
    return value == 1 ? "TRUE" : value == -1 ? "DEFAULT" : "FALSE";
}

// As printf's "%.*g" in the C locale, whatever the process's locale is.
std::string DoubleText(double value, int digits) {
    char buffer[64];
    const auto end =
        std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, digits);
    return std::string(buffer, end.ptr);
}

std::string NumberText(Type type, int64_t number, double real, int doubleDigits) {
    switch (type) {
        case Type::Bool:
            return BoolText(number != 0);
        case Type::TriState:
            return TriStateText(number);
        case Type::Double:
            return DoubleText(real, doubleDigits);
        default:
            return std::to_string(number);
    }
}

std::string EntryText(const DictionaryEntry& entry, int doubleDigits) {
    return IsText(entry.type) ? entry.text.Get()
                              : NumberText(entry.type, entry.number, entry.real, doubleDigits);
}

enum class Parsed { Ok, Invalid, OutOfRange };

// Decimal, octal with a leading 0, hexadecimal with 0x; the empty text is 0. Unsigned numbers
// that don't fit the signed type keep their bits.
Parsed ParseInteger(const std::string& text, int64_t* number) {
    const ErrnoGuard keep;
    char* end = nullptr;
    errno = 0;
    *number = strtoll(text.c_str(), &end, 0);
    if (errno == ERANGE) {
        errno = 0;
        *number = static_cast<int64_t>(strtoull(text.c_str(), &end, 0));
        if (errno == ERANGE) {
            return Parsed::OutOfRange;
        }
    }
    return end == text.c_str() + text.size() ? Parsed::Ok : Parsed::Invalid;
}

Parsed ParseDouble(const std::string& text, double* real) {
    static const locale_t cLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    const ErrnoGuard keep;
    char* end = nullptr;
    errno = 0;
    *real = strtod_l(text.c_str(), &end, cLocale);
    if (errno == ERANGE && std::fabs(*real) == HUGE_VAL) {
        return Parsed::OutOfRange;
    }
    return end == text.c_str() + text.size() ? Parsed::Ok : Parsed::Invalid;
}

// Reads `text` as a value of `type`. False, with a message that names `fallback` as the value
// used instead, when it isn't one.
bool ParseTyped(const std::string& text, Type type, const DictionaryName& name,
                const DictionaryValue& fallback, DictionaryValue* value, MsgList* messages) {
    *value = {type, {}, 0, 0};
    const std::string variable(name.text);
    switch (type) {
        case Type::Text:
        case Type::String:
            value->text = text;
            return true;
        case Type::Bool: {
            const std::optional<bool> parsed = Dictionary_StringToBool(text);
            if (parsed) {
                value->number = *parsed;
                return true;
            }
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.notBoolean)Value \"%s\" for variable \"%s\" is "
                           "not a valid boolean value. Using value \"%s\".\n",
                           text.c_str(), variable.c_str(), BoolText(fallback.number != 0));
            return false;
        }
        case Type::TriState: {
            const std::optional<int32_t> parsed = Dictionary_StringToTriState(text);
            if (parsed) {
                value->number = *parsed;
                return true;
            }
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.notTristate)Value \"%s\" for variable \"%s\" is "
                           "not a valid tristate value. Using value \"%s\".\n",
                           text.c_str(), variable.c_str(),
                           fallback.number == -1 ? "default" : TriStateText(fallback.number));
            return false;
        }
        case Type::Int32:
            switch (ParseInteger(text, &value->number)) {
                case Parsed::Ok:
                    value->number = static_cast<int32_t>(value->number);
                    return true;
                case Parsed::OutOfRange:
                    MsgList_Append(messages,
                                   "@&!*@*@(msg.dictionary.integerOutOfRange)Value \"%s\" for "
                                   "variable \"%s\" is out of range. Using value \"%d\".\n",
                                   text.c_str(), variable.c_str(),
                                   static_cast<int32_t>(fallback.number));
                    return false;
                case Parsed::Invalid:
                    MsgList_Append(messages,
                                   "@&!*@*@(msg.dictionary.notInteger)Value \"%s\" for variable "
                                   "\"%s\" is not a valid integer value. Using value \"%d\".\n",
                                   text.c_str(), variable.c_str(),
                                   static_cast<int32_t>(fallback.number));
                    return false;
            }
            break;
        case Type::Int64:
            switch (ParseInteger(text, &value->number)) {
                case Parsed::Ok:
                    return true;
                case Parsed::OutOfRange:
                    MsgList_Append(messages,
                                   "@&!*@*@(msg.dictionary.integer64OutOfRange)Value \"%s\" for "
                                   "variable \"%s\" is out of range. Using value \"%ld\".\n",
                                   text.c_str(), variable.c_str(), long{fallback.number});
                    return false;
                case Parsed::Invalid:
                    MsgList_Append(messages,
                                   "@&!*@*@(msg.dictionary.notInteger64)Value \"%s\" for variable "
                                   "\"%s\" is not a valid integer value. Using value \"%ld\".\n",
                                   text.c_str(), variable.c_str(), long{fallback.number});
                    return false;
            }
            break;
        case Type::Double:
            switch (ParseDouble(text, &value->real)) {
                case Parsed::Ok:
                    return true;
                case Parsed::OutOfRange:
                    MsgList_Append(messages,
                                   "@&!*@*@(msg.dictionary.doubleOutOfRange)Value \"%s\" for "
                                   "variable \"%s\" is out of range. Using value \"%f\".\n",
                                   text.c_str(), variable.c_str(), fallback.real);
                    return false;
                case Parsed::Invalid:
                    MsgList_Append(messages,
                                   "@&!*@*@(msg.dictionary.notFloat)Value \"%s\" for variable "
                                   "\"%s\" is not a valid floating point value. Using value "
                                   "\"%f\".\n",
                                   text.c_str(), variable.c_str(), fallback.real);
                    return false;
            }
            break;
    }
    NOT_REACHED();
}

// --- Entries ---

DictionaryValue ValueOf(const DictionaryEntry& entry) {
    return {entry.type,
            IsText(entry.type) && entry.hasText ? std::optional<std::string>(entry.text.Get())
                                                : std::nullopt,
            entry.number, entry.real};
}

void Store(DictionaryEntry* entry, const DictionaryValue& value) {
    entry->type = value.type;
    entry->hasText = IsText(value.type) && value.text.has_value();
    entry->text.Set(entry->hasText ? std::string_view(*value.text) : std::string_view());
    entry->number = value.number;
    entry->real = value.real;
}

// Gives an entry the type that somebody has asked for. The file goes on to say what it said.
void Convert(DictionaryEntry* entry, const DictionaryValue& value) {
    if (IsText(value.type)) {
        Store(entry, value);
        return;
    }
    entry->type = value.type;
    entry->number = value.number;
    entry->real = value.real;
}

// A null string and an empty one are the same value.
bool Equal(const DictionaryEntry& entry, const DictionaryValue& value) {
    if (IsText(value.type)) {
        return entry.text.Get() == value.text.value_or("");
    }
    return value.type == Type::Double ? entry.real == value.real : entry.number == value.number;
}

// The file has something for a number that isn't one: queries go on with their default.
bool HasBrokenNumber(const DictionaryEntry& entry) {
    DictionaryValue parsed;
    return !IsText(entry.type) && entry.hasText &&
           !ParseTyped(entry.text, entry.type, entry.name.Get(), parsed, &parsed, nullptr);
}

// Defaults that are what a caller gets anyway aren't worth an entry.
bool IsWorthRecording(const DictionaryValue& value) {
    switch (value.type) {
        case Type::Text:
        case Type::String:
            return value.text.has_value();
        case Type::Bool:
            return false;
        case Type::Int32:
        case Type::TriState:
            return value.number != 0 && value.number != -1;
        case Type::Int64:
            return value.number != 0;
        case Type::Double:
            return value.real != 0;
    }
    NOT_REACHED();
}

bool WantsEncrypted(const Dictionary* dict, CfgSection section) {
    return section == CfgSection::Current ? dict->currentEncrypted
                                          : section == CfgSection::Encrypted;
}

// The entry that a query of a section may see. An unlocked dictionary keeps its sections apart:
// whoever can write the file without having its keys must not answer for sealed settings.
DictionaryEntry* FindInSection(const Dictionary* dict, CfgSection section,
                               const DictionaryName& name) {
    DictionaryEntry* entry = DictionaryFind(dict, name);
    if (entry != nullptr && dict->seal != nullptr &&
        entry->encrypted != WantsEncrypted(dict, section)) {
        return nullptr;
    }
    return entry;
}

// One bad name or value would keep the whole file from being loaded again.
bool CanStandInFile(const Dictionary* dict, const DictionaryName& name,
                    const DictionaryValue& value, MsgList* messages) {
    if (!DictLL_IsName(name.text)) {
        const std::string shown = Unicode_EscapeBuffer(
            name.text.data(), static_cast<ptrdiff_t>(name.text.size()), UnicodeEncoding::Ascii);
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.badName)\"%s\" can't be the name of a variable.\n",
                       shown.c_str());
        return false;
    }
    if (value.text && !Unicode_IsValidUTF8String(*value.text)) {
        DictionaryAppendBadInput(dict, name.text, *value.text, UnicodeEncoding::Utf8, messages);
        return false;
    }
    return true;
}

void Remove(Dictionary* dict, DictionaryEntry* entry) {
    if (!entry->isDefault) {
        dict->modified = true;
        DictionaryRememberRemoval(dict, entry->name.Get());
    }
    DictionaryRemoveEntry(dict, entry);
}

}  // namespace

// Bytes fold by setting the bit that tells the cases of a letter apart. Other bytes that this
// makes equal only share a bucket.
DictionaryName::DictionaryName(std::string_view name) : text(name) {
    constexpr uint64_t kFold = 0x2020202020202020;
    constexpr uint64_t kMultiplier = 0x9E3779B97F4A7C15;
    uint64_t mixed = name.size();
    const char* bytes = name.data();
    size_t left = name.size();
    for (; left >= 8; left -= 8, bytes += 8) {
        uint64_t word;
        memcpy(&word, bytes, 8);
        mixed = (mixed ^ (word | kFold)) * kMultiplier;
        mixed ^= mixed >> 32;
    }
    uint64_t word = 0;
    if (left > 0) {
        memcpy(&word, bytes, left);
    }
    mixed = (mixed ^ (word | kFold)) * kMultiplier;
    hash = static_cast<uint32_t>(mixed >> 32);
}

DictionaryEntry* DictionaryFindAny(const Dictionary* dict, const DictionaryName& name) {
    if (dict->buckets.empty()) {
        return nullptr;
    }
    DictionaryEntry* entry = dict->buckets[name.hash & (dict->buckets.size() - 1)];
    while (entry != nullptr &&
           (entry->hash != name.hash || !EqualNoCase(entry->name.Get(), name.text))) {
        entry = entry->nextInBucket;
    }
    return entry;
}

DictionaryEntry* DictionaryFind(const Dictionary* dict, const DictionaryName& name) {
    DictionaryEntry* entry = DictionaryFindAny(dict, name);
    return entry != nullptr && entry->inFileOnly ? nullptr : entry;
}

DictionaryEntry* DictionaryAddEntry(Dictionary* dict, const DictionaryName& name) {
    DictionaryEntry* entry = &dict->entries.emplace_back(name);
    if (dict->entries.size() > dict->buckets.size()) {
        GrowIndex(dict);
        return entry;
    }
    DictionaryEntry*& bucket = BucketOf(dict, entry->hash);
    entry->nextInBucket = bucket;
    bucket = entry;
    return entry;
}

void DictionaryRemoveEntry(Dictionary* dict, DictionaryEntry* entry) {
    if (entry->hasLine) {
        dict->lines.remove_if([entry](const auto& line) { return line.entry == entry; });
    }
    DictionaryEntry** link = &BucketOf(dict, entry->hash);
    while (*link != entry) {
        link = &(*link)->nextInBucket;
    }
    *link = entry->nextInBucket;
    for (auto i = dict->entries.begin(); i != dict->entries.end(); ++i) {
        if (&*i == entry) {
            dict->entries.erase(i);
            return;
        }
    }
}

void DictionaryAddLine(Dictionary* dict, std::string_view text, DictionaryEntry* entry) {
    dict->lines.emplace_back(text, entry);
    if (entry != nullptr) {
        entry->hasLine = true;
    }
}

std::string DictionaryFileText(const DictionaryEntry& entry) {
    return entry.hasText ? entry.text.Get() : EntryText(entry, 9);
}

// Up to the capacity: an earlier, longer text may have stood there.
void Dictionary_Wipe(std::string* text) {
    explicit_bzero(text->data(), text->capacity());
    text->clear();
}

// --- Life cycle ---

DictionaryPtr Dictionary_Create() { return DictionaryPtr(new Dictionary); }

void Dictionary_Free(Dictionary* dict) {
    const ErrnoGuard keep;
    delete dict;
}

void Dictionary_Clear(Dictionary* dict) {
    const ErrnoGuard keep;
    dict->lines.clear();
    dict->entries.clear();
    dict->buckets.clear();
    dict->encoding = UnicodeEncoding::Unknown;
    dict->seal.reset();
    dict->currentEncrypted = false;
    dict->seenPath.clear();
    dict->removed.clear();
}

DictionaryPtr Dictionary_Clone(Dictionary* dict) {
    DictionaryPtr clone = Dictionary_Create();
    if (!Dictionary_CopyEncryption(clone.get(), dict)) {
        return nullptr;
    }
    clone->currentEncrypted = dict->currentEncrypted;
    clone->encoding = dict->encoding;
    clone->modified = true;
    clone->seenPath = dict->seenPath;
    clone->seenHash = dict->seenHash;
    clone->removed = dict->removed;
    clone->defaultEncoding = dict->defaultEncoding;
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.isDefault && !entry.hasLine) {
            continue;
        }
        DictionaryEntry* copy = DictionaryAddEntry(clone.get(), entry.name.Get());
        Store(copy, ValueOf(entry));
        copy->hasText = entry.hasText;
        copy->text.Set(entry.text.Get());
        copy->changed = entry.changed;
        copy->encrypted = entry.encrypted;
        copy->inFileOnly = entry.inFileOnly || entry.isDefault;
        copy->inMemoryOnly = entry.inMemoryOnly;
    }
    for (const DictionaryLine& line : dict->lines) {
        DictionaryAddLine(clone.get(), line.text.Get(),
                          line.entry == nullptr
                              ? nullptr
                              : DictionaryFindAny(clone.get(), line.entry->name.Get()));
    }
    return clone;
}

// --- Queries ---

std::optional<bool> Dictionary_StringToBool(std::string_view text) {
    for (const char* word : {"", "true", "t", "yes", "y", "on", "1"}) {
        if (EqualNoCase(text, word)) {
            return true;
        }
    }
    for (const char* word : {"false", "f", "no", "n", "off", "0"}) {
        if (EqualNoCase(text, word)) {
            return false;
        }
    }
    return std::nullopt;
}

std::optional<int32_t> Dictionary_StringToTriState(std::string_view text) {
    for (const char* word : {"default", "dontcare", "auto"}) {
        if (EqualNoCase(text, word)) {
            return -1;
        }
    }
    const std::optional<bool> value = Dictionary_StringToBool(text);
    return value ? std::optional<int32_t>(*value) : std::nullopt;
}

DictionaryValue DictionaryGetEx(Dictionary* dict, const DictionaryValue& defaultValue,
                                CfgSection section, const DictionaryName& name, MsgList* messages) {
    const Type type = defaultValue.type;
    CheckType(type);
    DictionaryEntry* entry = FindInSection(dict, section, name);
    if (entry == nullptr) {
        // A name that another section or the file holds can't get a second entry.
        if (IsWorthRecording(defaultValue) && DictionaryFindAny(dict, name) == nullptr &&
            DictLL_IsName(name.text)) {
            entry = DictionaryAddEntry(dict, name);
            entry->isDefault = true;
            entry->encrypted = WantsEncrypted(dict, section);
            Store(entry, defaultValue);
        }
        return defaultValue;
    }
    if (entry->type == type || type == Type::Text) {
        return ValueOf(*entry);
    }
    DictionaryValue value;
    if (!ParseTyped(DictionaryFileText(*entry), type, name, defaultValue, &value, messages)) {
        value = defaultValue;
    }
    if (entry->type == Type::Text) {
        Convert(entry, value);
    }
    return value;
}

DictionaryValue Dictionary_Get(Dictionary* dict, const DictionaryValue& defaultValue,
                               const DictionaryName& name) {
    return DictionaryGetEx(dict, defaultValue, CfgSection::Current, name, nullptr);
}

std::optional<std::string> DictionaryGetEnum(Dictionary* dict, const char* defaultValue,
                                             const char* const* words, const DictionaryName& name,
                                             MsgList* messages) {
    const std::optional<std::string> value =
        DictionaryGetEx(dict, DictionaryValue::String(defaultValue), CfgSection::Current, name,
                        messages)
            .text;
    if (value) {
        for (const char* const* word = words; *word != nullptr; word++) {
            if (EqualNoCase(*value, *word)) {
                return *word;
            }
        }
    }
    const bool wrong = value && !value->empty() && value != DictionaryValue::Optional(defaultValue);
    if (defaultValue == nullptr) {
        if (wrong) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.notEnumAndNoDefault)Value \"%s\" for variable "
                           "\"%s\" is not a valid value.\n",
                           value->c_str(), std::string(name.text).c_str());
        }
        return std::nullopt;
    }
    if (wrong) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.notEnum)Value \"%s\" for variable \"%s\" is not a "
                       "valid value. Using value \"%s\".\n",
                       value->c_str(), std::string(name.text).c_str(), defaultValue);
    }
    return defaultValue;
}

std::optional<std::string> Dictionary_GetEnum(Dictionary* dict, const char* defaultValue,
                                              const char* const* words, const char* nameFormat,
                                              ...) {
    va_list args;
    va_start(args, nameFormat);
    const FormattedName name(nameFormat, args);
    va_end(args);
    return DictionaryGetEnum(dict, defaultValue, words, name.Get(), nullptr);
}

std::optional<std::string> Dictionary_GetAsStringEx(Dictionary* dict, CfgSection section,
                                                    const DictionaryName& name) {
    const DictionaryEntry* entry = FindInSection(dict, section, name);
    if (entry == nullptr || (IsText(entry->type) && !entry->hasText)) {
        return std::nullopt;
    }
    return EntryText(*entry, 6);
}

std::optional<std::string> Dictionary_GetAsString(Dictionary* dict, const DictionaryName& name) {
    return Dictionary_GetAsStringEx(dict, CfgSection::Current, name);
}

std::optional<std::string> Dictionary_GetAsStringEncrypted(Dictionary* dict,
                                                           const DictionaryName& name) {
    return Dictionary_GetAsStringEx(dict, CfgSection::Encrypted, name);
}

bool Dictionary_IsDefined(const Dictionary* dict, const DictionaryName& name) {
    return DictionaryFind(dict, name) != nullptr;
}

bool Dictionary_NotSet(const Dictionary* dict, const DictionaryName& name) {
    const DictionaryEntry* entry = DictionaryFind(dict, name);
    return entry == nullptr || entry->isDefault;
}

bool Dictionary_HasPrefix(const Dictionary* dict, std::string_view prefix) {
    for (const DictionaryEntry& entry : dict->entries) {
        if (!entry.inFileOnly && StrUtil_StartsWithNoCase(entry.name.Get(), prefix)) {
            return true;
        }
    }
    return false;
}

int Dictionary_CountSet(const Dictionary* dict) {
    int count = 0;
    for (const DictionaryEntry& entry : dict->entries) {
        count += !entry.isDefault && !entry.inFileOnly;
    }
    return count;
}

int Dictionary_Iterate(const Dictionary* dict, const DictionaryVisitor& visitor,
                       bool includeDefaults) {
    int index = 0;
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.inFileOnly || (entry.isDefault && !includeDefaults)) {
            continue;
        }
        std::string text = EntryText(entry, 6);
        const bool goOn = visitor(entry.name, text, index++);
        Dictionary_Wipe(&text);
        if (!goOn) {
            break;
        }
    }
    return index;
}

bool Dictionary_IsHiddenName(std::string_view name) {
    const auto endsWith = [name](std::string_view end) {
        return name.size() >= end.size() && EqualNoCase(name.substr(name.size() - end.size()), end);
    };
    for (const char* hidden : {"dataFileKey", "ancestorDataFileKeys", "oldNewDataFileKey",
                               "authd.scramblingKey", "encryption.obfuscationKey"}) {
        if (EqualNoCase(name, hidden)) {
            return true;
        }
    }
    // These keys are names of settings.
    const bool namesSetting = StrUtil_StartsWithNoCase(name, "qev.onpoweron");
    return endsWith("password") || (name.size() >= 5 && endsWith(".key") && !namesSetting);
}

bool Dictionary_IsSecretName(std::string_view name) {
    return Dictionary_IsHiddenName(name) || EqualNoCase(name, "annotation") ||
           StrUtil_StartsWithNoCase(name, "guestinfo.");
}

void Dictionary_Log(const Dictionary* dict) {
    for (const DictionaryEntry& entry : dict->entries) {
        const char* name = entry.name.Get().c_str();
        if (entry.isDefault || entry.inFileOnly) {
            continue;
        }
        if (Dictionary_IsSecretName(entry.name.Get())) {
            Log("DICT %25s = <not printed>\n", name);
            continue;
        }
        switch (entry.type) {
            case Type::Text:
            case Type::String:
                Log("DICT %25s = \"%s\"\n", name, entry.text.Get().c_str());
                break;
            case Type::Bool:
                Log("DICT %25s = \"%s\"\n", name, BoolText(entry.number != 0));
                break;
            case Type::Int32:
            case Type::TriState:
                Log("DICT %25s = \"%i\"\n", name, static_cast<int32_t>(entry.number));
                break;
            case Type::Int64:
                Log("DICT %25s = \"%ld\"\n", name, long{entry.number});
                break;
            case Type::Double:
                Log("DICT %25s = \"%g\"\n", name, entry.real);
                break;
            default:
                Log("DICT %25s = <unknown parameter type>\n", name);
        }
    }
}

// --- Changes ---

bool DictionarySetEx(Dictionary* dict, const DictionaryValue& value, CfgSection section,
                     const DictionaryName& name, MsgList* messages) {
    CheckType(value.type);
    MsgList refusal;
    if (!CanStandInFile(dict, name, value, &refusal)) {
        MsgList_Log(refusal);
        MsgList_AppendList(messages, std::move(refusal));
        return false;
    }
    const bool encrypted = WantsEncrypted(dict, section);
    DictionaryEntry* entry = DictionaryFindAny(dict, name);
    if (entry == nullptr) {
        entry = DictionaryAddEntry(dict, name);
        entry->encrypted = encrypted;
        entry->changed = true;
        Store(entry, value);
        dict->modified = true;
        return true;
    }

    // The file's line of that name, which a person has added, is taken over.
    const bool isNew = entry->inFileOnly || (entry->isDefault && entry->hasLine);
    if (isNew) {
        entry->inFileOnly = false;
        entry->changed = true;
        Store(entry, value);
    } else {
        // Compared as values: "yes" and TRUE are no difference worth a new line.
        DictionaryValue next = value;
        if (entry->type != value.type) {
            DictionaryValue converted;
            if (value.type == Type::Text) {
                if (!ParseTyped(value.text.value_or(""), entry->type, name, ValueOf(*entry), &next,
                                messages)) {
                    return false;
                }
            } else if (ParseTyped(DictionaryFileText(*entry), value.type, name, value, &converted,
                                  nullptr)) {
                Convert(entry, converted);
            } else {
                entry->changed = true;
            }
        }
        if (entry->changed || !Equal(*entry, next) || HasBrokenNumber(*entry)) {
            entry->changed = true;
            Store(entry, next);
        }
    }
    entry->isDefault = false;
    if (entry->encrypted != encrypted) {
        entry->encrypted = encrypted;
        entry->changed = true;
    }
    dict->modified |= entry->changed;
    return isNew;
}

bool Dictionary_Set(Dictionary* dict, const DictionaryValue& value, CfgSection section,
                    const DictionaryName& name) {
    return DictionarySetEx(dict, value, section, name, nullptr);
}

void Dictionary_CopySet(const Dictionary* from, Dictionary* to) {
    for (const DictionaryEntry& entry : from->entries) {
        if (entry.isDefault || entry.inFileOnly) {
            continue;
        }
        const DictionaryName name(entry.name.Get());
        const DictionaryEntry* old = DictionaryFind(to, name);
        const bool encrypted = old != nullptr ? old->encrypted : entry.encrypted;
        const DictionaryValue value = {Type::Text, DictionaryFileText(entry), 0, 0};
        DictionarySetEx(to, value,
                        encrypted        ? CfgSection::Encrypted
                        : old != nullptr ? CfgSection::Plain
                                         : CfgSection::Current,
                        name, nullptr);
    }
}

bool Dictionary_SetFromString(Dictionary* dict, std::string_view assignment, MsgList* messages) {
    const size_t equals = std::min(assignment.find('='), assignment.size());
    const std::string_view value = assignment.substr(std::min(equals + 1, assignment.size()));
    MsgList own;
    DictionarySetEx(dict, DictionaryValue::Text(std::string(value).c_str()), CfgSection::Current,
                    assignment.substr(0, equals), &own);
    const bool done = !MsgList_HasMsg(own);
    MsgList_AppendList(messages, std::move(own));
    return done;
}

bool Dictionary_AddFromString(Dictionary* dict, std::string_view assignment, MsgList* messages) {
    const std::string name(assignment.substr(0, assignment.find('=')));
    if (Dictionary_IsDefined(dict, name)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.alreadyDefined.string)Variable \"%s\" is already "
                       "defined.\n",
                       name.c_str());
        return false;
    }
    return Dictionary_SetFromString(dict, assignment, messages);
}

bool Dictionary_Unset(Dictionary* dict, const DictionaryName& name) {
    DictionaryEntry* entry = DictionaryFind(dict, name);
    if (entry == nullptr) {
        return false;
    }
    Remove(dict, entry);
    return true;
}

bool Dictionary_UnsetF(Dictionary* dict, const char* nameFormat, ...) {
    va_list args;
    va_start(args, nameFormat);
    const FormattedName name(nameFormat, args);
    va_end(args);
    return Dictionary_Unset(dict, name.Get());
}

bool Dictionary_UnsetByPrefix(Dictionary* dict, std::string_view prefix) {
    bool removed = false;
    for (auto next = dict->entries.begin(); next != dict->entries.end();) {
        DictionaryEntry* entry = &*next++;
        if (!entry->inFileOnly && StrUtil_StartsWithNoCase(entry->name.Get(), prefix)) {
            Remove(dict, entry);
            removed = true;
        }
    }
    return removed;
}

bool Dictionary_IsModified(const Dictionary* dict) {
    if (dict->modified) {
        return true;
    }
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.changed) {
            return true;
        }
    }
    return false;
}

void Dictionary_MarkModified(Dictionary* dict) { dict->modified = true; }

void Dictionary_Touch(Dictionary* dict, const DictionaryName& name) {
    DictionaryEntry* entry = DictionaryFind(dict, name);
    if (entry != nullptr) {
        entry->changed = true;
        entry->isDefault = false;
        dict->modified = true;
    }
}

UnicodeEncoding Dictionary_GetEncoding(const Dictionary* dict) { return dict->encoding; }

// --- Typed accessors: one definition for each type and section ---

#define GETTER(Name, Type, Default, section, make, result)                                    \
    Type Dictionary_Get##Name(Dictionary* dict, Default defaultValue, const char* nameFormat, \
                              ...) {                                                          \
        va_list args;                                                                         \
        va_start(args, nameFormat);                                                           \
        const FormattedName name(nameFormat, args);                                           \
        va_end(args);                                                                         \
        const DictionaryValue value =                                                         \
            DictionaryGetEx(dict, make(defaultValue), section, name.Get(), nullptr);          \
        return result;                                                                        \
    }
#define SETTER(Name, Type, section, make)                                                     \
    void Dictionary_Set##Name(Dictionary* dict, Type newValue, const char* nameFormat, ...) { \
        va_list args;                                                                         \
        va_start(args, nameFormat);                                                           \
        const FormattedName name(nameFormat, args);                                           \
        va_end(args);                                                                         \
        DictionarySetEx(dict, make(newValue), section, name.Get(), nullptr);                  \
    }
#define GETTERS(Name, Type, Default, make, result)                      \
    GETTER(Name, Type, Default, CfgSection::Current, make, result)      \
    GETTER(Name##Plain, Type, Default, CfgSection::Plain, make, result) \
    GETTER(Name##Encrypted, Type, Default, CfgSection::Encrypted, make, result)
#define SETTERS(Name, Type, make)                      \
    SETTER(Name, Type, CfgSection::Current, make)      \
    SETTER(Name##Plain, Type, CfgSection::Plain, make) \
    SETTER(Name##Encrypted, Type, CfgSection::Encrypted, make)

GETTERS(Bool, bool, bool, DictionaryValue::Bool, value.number != 0)
GETTERS(Int32, int32_t, int32_t, DictionaryValue::Int32, static_cast<int32_t>(value.number))
GETTERS(Int64, int64_t, int64_t, DictionaryValue::Int64, value.number)
GETTERS(Double, double, double, DictionaryValue::Double, value.real)
GETTERS(String, std::optional<std::string>, const char*, DictionaryValue::String, value.text)

SETTERS(Bool, bool, DictionaryValue::Bool)
SETTERS(Int32, int32_t, DictionaryValue::Int32)
SETTERS(Int64, int64_t, DictionaryValue::Int64)
SETTERS(Double, double, DictionaryValue::Double)
SETTERS(String, const char*, DictionaryValue::String)
SETTERS(Text, const char*, DictionaryValue::Text)
