// Key safes: a secret that each of several users can open with a key of their own.
//
// The secret, mostly the text of a machine's or a disk's key, is encrypted once for each user and
// stored with the locator that leads the user to their key. A user ring holds the keys at hand.
//
//     KeySafeUserRing ring;
//     std::shared_ptr<const CryptoKey> key;  // null: a new one
//     KeySafe safe;
//     SecretText text;
//     if (KeySafeUserRing_AddPassphrase(&ring, passphrase, "AES-256", nullptr) ==
//             KeySafeError::Success &&
//         KeySafe_Seal(ring, &key, &safe) == KeySafeError::Success &&
//         KeySafe_Export(safe, &text) == KeySafeError::Success) {
//         ... store the text; encrypt with the key ...
//     }
//     ...
//     KeySafeError error = KeySafe_ImportAndUnlock(state, text, &ring, nullptr, &key);
//
// Safes and rings are values: copies are independent, and wipe their secrets when they go. Each
// belongs to one thread at a time. Outputs are empty unless a call succeeds.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/keyLocator/keyLocator.h"

enum class [[nodiscard]] KeySafeError : int{
    Success = 0,   NoMemory = 1, CryptoFailed = 2,
    NeedKey = 3,  // nobody at hand can open it
    BadFormat = 4, Unknown = 5,  Locked = 6,
    Empty = 7,  // the safe has no users
    IO = 8,        Locator = 9,  BadParameter = 10,
};
// As a message of lib/user/msgList.h, and in English.
const char* KeySafe_Err2MsgString(KeySafeError error);
const char* KeySafe_Err2String(KeySafeError error);

// ---- User rings ------------------------------------------------------------------------------

struct KeySafeUserRing {
    // A passphrase, encrypted under a key of its own.
    struct Passphrase {
        std::shared_ptr<const CryptoKey> key;
        const CryptoKeyedHash* keyedHash;
        std::vector<uint8_t> data;
    };
    struct Entry {
        KeyLocator locator;                    // Null for a key that nothing leads to
        std::shared_ptr<const CryptoKey> key;  // null until the locator was followed
        // With it the entry opens what was sealed for the same passphrase with another salt.
        std::shared_ptr<const Passphrase> passphrase;
    };
    std::vector<Entry> entries;
};

// Add one entry. A RawKey locator becomes Null, so that it never is next to what it encrypts.
void KeySafeUserRing_AddLocator(KeySafeUserRing* ring, const KeyLocator& locator,
                                const std::shared_ptr<const CryptoKey>& key);
void KeySafeUserRing_AddKey(KeySafeUserRing* ring, const std::shared_ptr<const CryptoKey>& key);
// Derives a key of the cipher, with a new salt: that takes milliseconds.
KeySafeError KeySafeUserRing_AddPassphrase(KeySafeUserRing* ring, std::string_view passphrase,
                                           std::string_view cipherName, KeyLocatorState* state);
// The key that a key server knows by this name.
KeySafeError KeySafeUserRing_AddFQID(KeySafeUserRing* ring, const std::string& server,
                                     const std::string& keyName,
                                     const std::shared_ptr<const CryptoKey>& key);
// A key of the server that runs machines. The state, which may be null, remembers it.
void KeySafeUserRing_AddServerRoleKey(KeySafeUserRing* ring,
                                      const std::shared_ptr<const CryptoKey>& key,
                                      KeyLocatorState* state);
void KeySafeUserRing_AddRing(KeySafeUserRing* ring, const KeySafeUserRing& other);

// Finds the keys that entries lack.
KeySafeError KeySafeUserRing_FollowAllLocators(KeyLocatorState* state, KeySafeUserRing* ring);
// Of a ring with one entry, else BadParameter. Empty when the entry has none.
KeySafeError KeySafeUserRing_GetPassphrase(const KeySafeUserRing& ring,
                                           std::optional<SecretText>* passphrase);
// What to seal with: the symmetric cipher that all keys share, "AES-128" when there is none.
KeySafeError KeySafeUserRing_GetAppropriateCipher(const KeySafeUserRing& ring,
                                                  const CryptoCipher** cipher);

// The ring as text, keys and all, hardly hidden: handle it as a secret.
enum class KeySafePassphrases { Omit, Include };
KeySafeError KeySafeUserRing_Export(const KeySafeUserRing& ring, KeySafePassphrases passphrases,
                                    SecretText* text);
KeySafeError KeySafeUserRing_Import(std::string_view text, KeySafeUserRing* ring);

// ---- Key safes -------------------------------------------------------------------------------

struct KeySafe {
    KeyLocator::List locator;         // Pairs, one for each user
    std::optional<SecretBytes> data;  // the secret, while the safe is unlocked
};

// An unlocked safe that holds the data, for the users of the ring.
KeySafeError KeySafe_Create(const KeySafeUserRing& ring, std::span<const uint8_t> data,
                            KeySafe* safe);
// The same with the text of a key. A null `*key` gets a new one, of the cipher that suits the ring.
// A safe for an empty ring can't be opened again once it is locked.
KeySafeError KeySafe_Seal(const KeySafeUserRing& ring, std::shared_ptr<const CryptoKey>* key,
                          KeySafe* safe);
// Lets more users open an unlocked safe. Unchanged on failure.
KeySafeError KeySafe_AddUserRing(KeySafe* safe, const KeySafeUserRing& ring);

// Tries the ring, then what `state` can find by itself. Both may be null.
KeySafeError KeySafe_Unlock(KeyLocatorState* state, KeySafe* safe, const KeySafeUserRing* ring);
// The users whose keys `state` can find.
KeySafeError KeySafe_GetUserRing(const KeySafe& safe, KeyLocatorState* state,
                                 KeySafeUserRing* ring);

// One line; an imported safe is locked.
KeySafeError KeySafe_Export(const KeySafe& safe, SecretText* text);
KeySafeError KeySafe_Import(std::string_view text, KeySafe* safe);
// The safe and the key that it holds; either may be null.
KeySafeError KeySafe_ImportAndUnlock(KeyLocatorState* state, std::string_view text,
                                     const KeySafeUserRing* ring, KeySafe* safe,
                                     std::shared_ptr<const CryptoKey>* key);

// What authenticates the data that the safe's key encrypts.
const CryptoKeyedHash* KeySafe_GetKeyedHash(const KeySafe& safe);
