// The keys of an encrypted dictionary, and what they seal.
//
// An encrypted dictionary file holds its plain section as ordinary lines and the other one sealed:
//
//     encryption.keySafe = "..."    the key safe, which gives the dictionary's key to its users
//     encryption.data = "..."       the lines of the sealed section: encrypted, authenticated,
//                                   Base64
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "lib/keyLocator/keySafe.h"

struct MsgList;

struct DictionarySeal {
    KeySafe keySafe;
    std::shared_ptr<const CryptoKey> key;
};

// Null, with a message, when nobody at hand can open the key safe.
std::unique_ptr<DictionarySeal> DictionarySeal_Open(std::string_view keySafeText,
                                                    KeyLocatorState* keyLocator,
                                                    const KeySafeUserRing* ring, MsgList* messages);
// Appends the two lines to `out`. False, and logged, on failure.
[[nodiscard]] bool DictionaryEncryptData(const DictionarySeal& seal, std::string_view lines,
                                         std::string* out);
// `data` is the value of the second line. Adds a message on failure.
[[nodiscard]] bool DictionaryDecryptData(const DictionarySeal& seal, std::string_view data,
                                         SecretBytes* lines, MsgList* messages);
