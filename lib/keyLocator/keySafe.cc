/*
 * Encrypts a secret once for each entry of a user ring and recovers it with a key that fits one of
 * the copies. New users come in through AddPairs, while unlocking goes through FindData, which
 * tries the ring before it lets the locator state look for keys. A safe is unlocked while `data`
 * holds a value; only the pairs are exported. Members of a safe's list are taken for Pairs, and
 * std::get throws on another type, so KeySafe_Import lets nothing else in.
 */
#include "lib/keyLocator/keySafe.h"

#include <cstring>
#include <iterator>

#include "lib/keyLocator/keyLocatorInt.h"

namespace {

// Indexed by the value of KeySafeError, so the order must follow the enum. KeySafe_Err2String
// needs the closing parenthesis in each text.
constexpr const char* kErrors[] = {
    "@&!*@*@(msg.keysafe.success)The operation completed successfully",
    "@&!*@*@(msg.keysafe.mem)Memory exhausted",
    "@&!*@*@(msg.keysafe.failed)Encryption failed",
    "@&!*@*@(msg.keysafe.needKey)Required key was not supplied",
    "@&!*@*@(msg.keysafe.badFormat)The import data format is not recognized",
    "@&!*@*@(msg.keysafe.unknown)Unknown error",
    "@&!*@*@(msg.keysafe.locked)This operation is not valid on locked key safe",
    "@&!*@*@(msg.keysafe.empty)Key safe contains no locators",
    "@&!*@*@(msg.keysafe.io)I/O error",
    "@&!*@*@(msg.keysafe.locator)Key locator error",
    "@&!*@*@(msg.keysafe.param)Incorrect parameter",
};

// Lockers that need no question first, then those that do.
constexpr KeyLocatorType kLockerOrder[] = {KeyLocatorType::FQID, KeyLocatorType::Role,
                                           KeyLocatorType::Script, KeyLocatorType::LDAP,
                                           KeyLocatorType::Phrase};

bool IsPhrase(const KeyLocator& locator) {
    return KeyLocator_GetType(locator) == KeyLocatorType::Phrase;
}

bool TryKey(KeyLocatorState* state, const KeyLocator::Pair& pair,
            const std::shared_ptr<const CryptoKey>& key, SecretBytes* data) {
    return key != nullptr && KeyLocator_UnlockPair(state, pair, key, KeyLocatorCache::Use, data) ==
                                 KeyLocatorError::Success;
}

bool TryEntry(KeyLocatorState* state, const KeyLocator::Pair& pair,
              const KeySafeUserRing::Entry& entry, SecretBytes* data) {
    // The entry's own key was derived with the entry's salt and wouldn't open a pair whose locker
    // has another. So the passphrase is turned into a key again, this time by the pair's locker.
    if (IsPhrase(entry.locator) && IsPhrase(*pair.locker) && entry.passphrase != nullptr) {
        SecretText passphrase;
        std::shared_ptr<const CryptoKey> key;
        return KeySafePassphrase_Reveal(*entry.passphrase, &passphrase) == KeySafeError::Success &&
               KeyLocatorFollowPhrase(nullptr, *pair.locker, passphrase, &key) ==
                   KeyLocatorError::Success &&
               TryKey(state, pair, key, data);
    }
    return TryKey(state, pair, entry.key, data);
}

// What `state` finds for the pair. A key that doesn't fit, as of a mistyped passphrase, gets
// neither into the cache, where it would stand in the way of the right one, nor into a ring, with
// which somebody might seal what nobody could open again.
bool TryLocker(KeyLocatorState* state, const KeyLocator::Pair& pair,
               std::shared_ptr<const CryptoKey>* key, SecretBytes* data) {
    const std::string* id = KeyLocator_GetId(*pair.locker);
    if (state != nullptr && id != nullptr) {
        *key = KeyLocator_FindInCache(state, *id);
        if (TryKey(state, pair, *key, data)) {
            return true;
        }
    }
    // Ignore, since the key is still unproven; TryKey offers it to the cache once it opens the
    // pair. When this returns false, `*key` may hold a key that doesn't fit, so callers must not
    // use it.
    return KeyLocator_FollowExtract(state, *pair.locker, KeyLocatorCache::Ignore, nullptr, nullptr,
                                    key) == KeyLocatorError::Success &&
           TryKey(state, pair, *key, data);
}

bool FindData(KeyLocatorState* state, const KeyLocator::List& list, const KeySafeUserRing* ring,
              SecretBytes* data) {
    if (ring != nullptr) {
        for (const KeySafeUserRing::Entry& entry : ring->entries) {
            for (const KeyLocator& member : list.members) {
                if (TryEntry(state, std::get<KeyLocator::Pair>(member.data), entry, data)) {
                    return true;
                }
            }
        }
    }
    // The type is the outer loop, so of the lockers [Phrase, Role] the Role is tried first,
    // although it stands second. Pairs whose locker has a type that isn't in kLockerOrder can be
    // opened from the ring alone.
    for (const KeyLocatorType type : kLockerOrder) {
        for (const KeyLocator& member : list.members) {
            const auto& pair = std::get<KeyLocator::Pair>(member.data);
            std::shared_ptr<const CryptoKey> key;
            if (KeyLocator_GetType(*pair.locker) == type && TryLocker(state, pair, &key, data)) {
                return true;
            }
        }
    }
    return false;
}

// The newest pair comes first.
KeySafeError AddPairs(const KeySafeUserRing& ring, std::span<const uint8_t> data,
                      KeyLocator::List* list) {
    // Collected apart from the list, which thus stays as it was when a later entry fails.
    std::vector<KeyLocator> pairs;
    // Backwards, because the whole batch goes in front: the ring [A, B] added to the list [X]
    // gives [B, A, X].
    for (auto entry = ring.entries.rbegin(); entry != ring.entries.rend(); ++entry) {
        KeyLocator pair;
        if (entry->key == nullptr || KeyLocator_CreatePair(entry->locator, entry->key.get(), data,
                                                           &pair) != KeyLocatorError::Success) {
            return KeySafeError::Locator;
        }
        pairs.push_back(std::move(pair));
    }
    list->members.insert(list->members.begin(), std::make_move_iterator(pairs.begin()),
                         std::make_move_iterator(pairs.end()));
    return KeySafeError::Success;
}

}  // namespace

const char* KeySafe_Err2MsgString(KeySafeError error) {
    // A negative value wraps to a huge one, so the one comparison catches values on both sides of
    // the table.
    const auto code = static_cast<size_t>(error);
    return code < std::size(kErrors) ? kErrors[code]
                                     : "@&!*@*@(msg.keysafe.inval)Unknown Key safe error";
}

const char* KeySafe_Err2String(KeySafeError error) {
    // Skips the message id: "@&!*@*@(msg.keysafe.io)I/O error" gives "I/O error". The fallback
    // text has a parenthesis too, so strchr finds one in either case.
    return strchr(KeySafe_Err2MsgString(error), ')') + 1;
}

KeySafeError KeySafe_Create(const KeySafeUserRing& ring, std::span<const uint8_t> data,
                            KeySafe* safe) {
    *safe = {};
    const KeySafeError error = AddPairs(ring, data, &safe->locator);
    if (error == KeySafeError::Success) {
        safe->data.emplace(data.begin(), data.end());
    }
    return error;
}

KeySafeError KeySafe_Seal(const KeySafeUserRing& ring, std::shared_ptr<const CryptoKey>* key,
                          KeySafe* safe) {
    *safe = {};
    // Clears `*key` at once, so that each early return leaves it null; it is set again only after
    // the safe is made.
    const std::shared_ptr<const CryptoKey> given = std::move(*key);
    key->reset();
    KeySafeUserRing users = ring;
    KeySafeError error = KeySafeUserRing_FollowAllLocators(nullptr, &users);
    if (error != KeySafeError::Success) {
        return error;
    }
    std::shared_ptr<const CryptoKey> sealed = given;
    if (sealed == nullptr) {
        const CryptoCipher* cipher;
        error = KeySafeUserRing_GetAppropriateCipher(users, &cipher);
        if (error != KeySafeError::Success) {
            return error;
        }
        std::unique_ptr<CryptoKey> generated;
        if (CryptoKey_Generate(cipher, &generated) != CryptoError::Success) {
            return KeySafeError::CryptoFailed;
        }
        sealed = std::move(generated);
    }
    SecretText text;
    if (CryptoKey_Export(sealed.get(), nullptr, &text) != CryptoError::Success) {
        return KeySafeError::CryptoFailed;
    }
    error = KeySafe_Create(users, Secret_AsBytes(text), safe);
    if (error == KeySafeError::Success) {
        *key = std::move(sealed);
    }
    return error;
}

KeySafeError KeySafe_AddUserRing(KeySafe* safe, const KeySafeUserRing& ring) {
    // Each new pair encrypts the secret itself, which a locked safe doesn't have at hand.
    return safe->data ? AddPairs(ring, *safe->data, &safe->locator) : KeySafeError::Locked;
}

KeySafeError KeySafe_Unlock(KeyLocatorState* state, KeySafe* safe, const KeySafeUserRing* ring) {
    // An unlocked safe succeeds without a look at the ring, so success here doesn't prove that the
    // ring fits.
    if (safe->data) {
        return KeySafeError::Success;
    }
    if (safe->locator.members.empty()) {
        return KeySafeError::Empty;
    }
    // Kept aside until a key fits: an optional that holds even empty data would count as unlocked.
    SecretBytes data;
    if (!FindData(state, safe->locator, ring, &data)) {
        return KeySafeError::NeedKey;
    }
    safe->data = std::move(data);
    return KeySafeError::Success;
}

KeySafeError KeySafe_GetUserRing(const KeySafe& safe, KeyLocatorState* state,
                                 KeySafeUserRing* ring) {
    *ring = {};
    for (const KeyLocator& member : safe.locator.members) {
        const auto& pair = std::get<KeyLocator::Pair>(member.data);
        std::shared_ptr<const CryptoKey> key;
        SecretBytes data;
        // `data` only proves that the key fits and is then dropped. Pairs that `state` can't open
        // are left out without an error, so the ring may come back empty.
        if (TryLocker(state, pair, &key, &data)) {
            KeySafeUserRing_AddLocator(ring, *pair.locker, key);
        }
    }
    return KeySafeError::Success;
}

KeySafeError KeySafe_Export(const KeySafe& safe, SecretText* text) {
    return KeyLocator_Export({safe.locator}, text) == KeyLocatorError::Success
               ? KeySafeError::Success
               : KeySafeError::Locator;
}

KeySafeError KeySafe_Import(std::string_view text, KeySafe* safe) {
    *safe = {};
    KeyLocator locator;
    // Stops at a NUL if there is one; otherwise find() gives npos and substr() keeps the whole
    // text.
    if (KeyLocator_Import(text.substr(0, text.find('\0')), &locator) != KeyLocatorError::Success) {
        return KeySafeError::Locator;
    }
    auto* list = std::get_if<KeyLocator::List>(&locator.data);
    if (list == nullptr) {
        return KeySafeError::BadFormat;
    }
    // An empty list passes, and KeySafe_Unlock then answers Empty.
    for (const KeyLocator& member : list->members) {
        if (!std::holds_alternative<KeyLocator::Pair>(member.data)) {
            return KeySafeError::BadFormat;
        }
    }
    safe->locator = std::move(*list);
    return KeySafeError::Success;
}

KeySafeError KeySafe_ImportAndUnlock(KeyLocatorState* state, std::string_view text,
                                     const KeySafeUserRing* ring, KeySafe* safe,
                                     std::shared_ptr<const CryptoKey>* key) {
    if (safe != nullptr) {
        *safe = {};
    }
    if (key != nullptr) {
        key->reset();
    }
    // A local safe, so that one that can't be unlocked isn't handed out even though its text was
    // good.
    KeySafe imported;
    KeySafeError error = KeySafe_Import(text, &imported);
    if (error == KeySafeError::Success) {
        error = KeySafe_Unlock(state, &imported, ring);
    }
    if (error != KeySafeError::Success) {
        return error;
    }
    // The secret has to be the text of a key only if the caller wants one; with a null `key`, a
    // safe with other data opens as well. This comes before the move below, which takes the data
    // out of `imported`.
    if (key != nullptr) {
        std::unique_ptr<CryptoKey> read;
        if (CryptoKey_Import(Secret_AsText(*imported.data), nullptr, &read) !=
            CryptoError::Success) {
            return KeySafeError::CryptoFailed;
        }
        *key = std::move(read);
    }
    if (safe != nullptr) {
        *safe = std::move(imported);
    }
    return KeySafeError::Success;
}

const CryptoKeyedHash* KeySafe_GetKeyedHash(const KeySafe& safe) {
    // The front pair is the newest, so adding users can change which pair answers.
    return safe.locator.members.empty()
               ? CryptoKeyedHash_HMAC_SHA_1
               : std::get<KeyLocator::Pair>(safe.locator.members.front().data).keyedHash;
}
