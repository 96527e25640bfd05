// A small ordered dictionary with a text form, in which keys and what belongs to them are written.
//
//     type=key:cipher=AES-128:key=q83vASNFZ4mrze8BI0VniQ%3d%3d
//
// Records are separated by ":", or are on lines of their own. In names and values "%", ":", "="
// and everything that isn't printable ASCII are "%" and two hex digits. Readers take either form
// and any mixture, skip empty records, and leave a "%" that no digits follow as it is.
//
// A dictionary is a value: it wipes its texts when it goes. It belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "lib/crypto/cryptoError.h"
#include "lib/misc/secret.h"

struct CryptoDict {
    struct Entry {
        SecretText name;  // unique; case matters
        SecretText value;
    };
    std::vector<Entry> entries;  // in the order in which their names were first set
};

void CryptoDict_Set(CryptoDict* dict, std::string_view name, std::string_view value);
void CryptoDict_SetBase64(CryptoDict* dict, std::string_view name, std::span<const uint8_t> bytes);
void CryptoDict_SetUint(CryptoDict* dict, std::string_view name, uint64_t value);

// The value, valid until the dictionary changes. Empty when there is no such name.
std::optional<std::string_view> CryptoDict_Get(const CryptoDict& dict, std::string_view name);
// NameNotFound, or Failed when the value isn't Base64 or a number ("16", "0x10", "020").
CryptoError CryptoDict_GetBase64(const CryptoDict& dict, std::string_view name, SecretBytes* bytes);
CryptoError CryptoDict_GetUint(const CryptoDict& dict, std::string_view name, uint64_t* value);

// Any text can be read. Records that repeat a name replace its value.
CryptoDict CryptoDict_FromText(std::string_view text);
void CryptoDict_Parse(CryptoDict* dict, std::string_view text);  // adds to what is there

enum class CryptoDictForm : int {
    SingleLine = 0,  // ":" between records
    MultiLine = 1,   // each record ends in a line feed
};
SecretText CryptoDict_Write(const CryptoDict& dict, CryptoDictForm form);
