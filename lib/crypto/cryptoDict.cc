// Reading and writing the text form of key records.
#include "lib/crypto/cryptoDict.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <numeric>
#include <vector>

#include "lib/crypto/percentText.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"

namespace {

// A line ending in "\r\n" gives an empty record between its two characters, which CryptoDict_Parse
// skips, so both kinds of line ending read alike.
constexpr std::string_view kSeparators = ":\r\n";

// Works whether char is signed or not: a byte from 0x80 up is either negative and fails the first
// test, or too large and fails the second. A space is plain.
bool IsPlain(char c) { return c >= ' ' && c < 0x7F && c != '%' && c != ':' && c != '='; }

// Goes through the entries in order and gives null when none matches. The pointer is into the
// vector, so adding an entry may invalidate it.
const CryptoDict::Entry* Find(const CryptoDict& dict, std::string_view name) {
    auto found = std::ranges::find_if(dict.entries, [&](const auto& e) { return e.name == name; });
    return found == dict.entries.end() ? nullptr : &*found;
}

// In the place of the first, with the value of the last. Texts come from files and may have any
// number of names, so none is searched for among all others.
void KeepOneOfEachName(std::vector<CryptoDict::Entry>* entries) {
    // Positions are sorted, not the entries, because the order of the entries has to survive.
    std::vector<size_t> byName(entries->size());
    std::iota(byName.begin(), byName.end(), size_t{0});
    const auto nameOf = [&](size_t i) { return std::string_view((*entries)[i].name); };
    // Stable, so equal names stay in the order of their places: the first position of a group is
    // the place to keep, and the last one has the value to keep.
    std::ranges::stable_sort(byName, {}, nameOf);
    std::vector<bool> isRepeated(entries->size());
    // `first` is the start of the current group of equal names. "b=1:a=2:c=3:a=4:b=5" sorts to
    // positions 1, 3, 0, 4, 2: entry 1 takes the 4, entry 0 takes the 5, and entries 3 and 4 are
    // marked. Only values are moved here, as the names are still being compared.
    for (size_t first = 0, i = 1; i < byName.size(); i++) {
        if (nameOf(byName[i]) != nameOf(byName[first])) {
            first = i;
            continue;
        }
        (*entries)[byName[first]].value = std::move((*entries)[byName[i]].value);
        isRepeated[byName[i]] = true;
    }
    size_t kept = 0;
    for (size_t i = 0; i < isRepeated.size(); i++) {
        // `kept` counts only entries that stay, so the slot to fill is kept - 1. Where that is `i`
        // itself, the entry is in place already and isn't moved onto itself.
        if (!isRepeated[i] && kept++ != i) {
            (*entries)[kept - 1] = std::move((*entries)[i]);
        }
    }
    entries->resize(kept);
}

}  // namespace

void CryptoDict_Set(CryptoDict* dict, std::string_view name, std::string_view value) {
    // A known name keeps its place and gets the new value; only a new name goes to the end.
    if (auto* entry = const_cast<CryptoDict::Entry*>(Find(*dict, name))) {
        entry->value = SecretText(value);
    } else {
        dict->entries.push_back({SecretText(name), SecretText(value)});
    }
}

void CryptoDict_SetBase64(CryptoDict* dict, std::string_view name, std::span<const uint8_t> bytes) {
    SecretText text;
    text.resize(Base64_EncodedLength(bytes.size()));
    size_t length;
    // The calculated length only sizes the buffer. What is stored is cut to the length that the
    // encoder reports, and the dictionary stays as it was if encoding fails.
    if (Base64_Encode(bytes.data(), bytes.size(), text.data(), text.size(), &length)) {
        CryptoDict_Set(dict, name, std::string_view(text).substr(0, length));
    }
}

void CryptoDict_SetUint(CryptoDict* dict, std::string_view name, uint64_t value) {
    CryptoDict_Set(dict, name, std::to_string(value));
}

std::optional<std::string_view> CryptoDict_Get(const CryptoDict& dict, std::string_view name) {
    const CryptoDict::Entry* entry = Find(dict, name);
    // A name with an empty value gives an empty view, not nullopt.
    return entry == nullptr ? std::nullopt : std::optional<std::string_view>(entry->value);
}

CryptoError CryptoDict_GetBase64(const CryptoDict& dict, std::string_view name,
                                 SecretBytes* bytes) {
    bytes->clear();
    const std::optional<std::string_view> value = CryptoDict_Get(dict, name);
    if (!value) {
        return CryptoError::NameNotFound;
    }
    bytes->resize(Base64_DecodedLength(*value));
    size_t length;
    const bool decoded = Base64_Decode(*value, bytes->data(), bytes->size(), &length);
    // Applied before the result is looked at, so the decoder has to set `length` on failure too.
    bytes->resize(length);
    if (!decoded) {
        Log("base-64 decoding failed\n");
        return CryptoError::Failed;
    }
    return CryptoError::Success;
}

CryptoError CryptoDict_GetUint(const CryptoDict& dict, std::string_view name, uint64_t* value) {
    *value = 0;
    const CryptoDict::Entry* entry = Find(dict, name);
    if (entry == nullptr) {
        return CryptoError::NameNotFound;
    }
    const char* text = entry->value.c_str();
    char* end;
    // strtoull reports overflow only through errno and doesn't reset it on success, so an older
    // error would be taken for one of this call.
    errno = 0;
    const uint64_t number = strtoull(text, &end, 0);
    // strtoull itself would skip leading spaces and take a sign, turning "-1" into the largest
    // number, so the first character has to be a digit. That also refuses an empty value. The
    // comparison of `end` refuses leftovers: "12ab" stops after 2 of 4 characters.
    if (*text < '0' || *text > '9' || end != text + entry->value.size() || errno != 0) {
        return CryptoError::Failed;
    }
    *value = number;
    return CryptoError::Success;
}

void CryptoDict_Parse(CryptoDict* dict, std::string_view text) {
    while (!text.empty()) {
        const std::string_view record = text.substr(0, text.find_first_of(kSeparators));
        // Takes the separator along with the record. The last record may have none, hence the
        // limit.
        text.remove_prefix(std::min(record.size() + 1, text.size()));
        if (record.empty()) {
            continue;
        }
        // Without "=" the whole record is the name and the value is empty. Only the first "="
        // divides: "d=e=f" is "d" with "e=f".
        const size_t equals = std::min(record.find('='), record.size());
        const std::string_view value = record.substr(std::min(equals + 1, record.size()));
        // Decoding comes after the split, so a "%3d" in a name becomes "=" without dividing the
        // record.
        dict->entries.push_back({PercentText_Decode(record.substr(0, equals), nullptr),
                                 PercentText_Decode(value, nullptr)});
    }
    // Entries from before this call stand ahead of the new ones, so they keep their places and
    // take the values of new records of the same name.
    KeepOneOfEachName(&dict->entries);
}

CryptoDict CryptoDict_FromText(std::string_view text) {
    CryptoDict dict;
    CryptoDict_Parse(&dict, text);
    return dict;
}

SecretText CryptoDict_Write(const CryptoDict& dict, CryptoDictForm form) {
    SecretText text;
    for (const auto& [name, value] : dict.entries) {
        // Non-empty text means that a record came before, as even an empty name with an empty
        // value writes "=".
        if (form == CryptoDictForm::SingleLine && !text.empty()) {
            text.push_back(':');
        }
        PercentText_Append(name, IsPlain, &text);
        text.push_back('=');
        PercentText_Append(value, IsPlain, &text);
        if (form == CryptoDictForm::MultiLine) {
            text.push_back('\n');
        }
    }
    return text;
}
