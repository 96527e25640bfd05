// What a dictionary needs of the machine's keys to keep entries secret.
//
// An encrypted dictionary file holds its plain section as ordinary lines and the other one sealed:
//
//     encryption.keySafe = "..."    the key safe, which gives the dictionary's key to its users
//     encryption.data = "..."       the lines of the sealed section: encrypted, authenticated,
//     Base64
//
// Key safes are built above this library. It asks them through this interface.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct KeyLocatorState;
struct KeySafeUserRing;
struct MsgList;

// A key safe together with the key that was taken out of it. Wipes both when it goes.
class DictionarySeal {
  public:
    virtual ~DictionarySeal() = default;

    virtual std::unique_ptr<DictionarySeal> Clone() const = 0;  // null on failure
    // The key safe's text; empty on failure, which is logged.
    virtual std::optional<std::string> ExportKeySafe() const = 0;
    // Encrypt and authenticate; empty on failure, which is logged or added to `messages`.
    virtual std::optional<std::string> Encrypt(std::string_view plain) const = 0;
    virtual std::optional<std::string> Decrypt(std::string_view sealed,
                                               MsgList* messages) const = 0;
};

enum class DictionarySealError : int { None = 0, NoKey = 1, Failed = 2 };

// Opens a key safe with the keys that the locator state or the ring can give. `error` says why
// there is none, `errorText` in words.
std::unique_ptr<DictionarySeal> DictionarySeal_Open(const std::string& keySafeText,
                                                    KeyLocatorState* keyLocator,
                                                    const KeySafeUserRing* ring,
                                                    DictionarySealError* error,
                                                    std::string* errorText);
// A new key in a new key safe that the ring's users can open. Null on failure, which is logged.
std::unique_ptr<DictionarySeal> DictionarySeal_Create(const KeySafeUserRing* ring);
