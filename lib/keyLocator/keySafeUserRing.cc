// User rings, and their text:
//
//     userkey0=BASE64:userkey1=BASE64:numkeys=2
//
// Each value is the text of an entry:
//
//     locator=BASE64     the locator's text and a NUL
//     key=BASE64         the key's text under a fixed password; missing without a key
//     passdata=BASE64    the encrypted passphrase, if the entry has one,
//     passhmac=NAME      the keyed hash that authenticates it
//     passkey=BASE64     and its key, as above
#include "lib/crypto/cryptoDict.h"
#include "lib/keyLocator/keyLocatorInt.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/string/str.h"

namespace {

// SetKey writes and ReadKey reads under this same pair, so ring texts that are already stored stay
// readable only as long as it doesn't change.
constexpr KeyTextPassword kPassword = {"keySafe.exportPassword",
                                       "{8C61A7E2-9D15-4e27-BC06-3F9A2D7E1C84}"};

// ---- Text ------------------------------------------------------------------------------------

bool SetKey(CryptoDict* dict, std::string_view name, const CryptoKey* key) {
    SecretText text;
    // On failure nothing is put in the dict, and the false goes up through WriteEntry until
    // KeySafeUserRing_Export gives up the whole ring.
    if (KeyLocatorWriteKey(kPassword, key, &text) != CryptoError::Success) {
        return false;
    }
    CryptoDict_SetBase64(dict, name, Secret_AsBytes(text));
    return true;
}

// The inverse of SetKey, except that the caller has already undone the base64.
bool ReadKey(std::span<const uint8_t> text, std::shared_ptr<const CryptoKey>* key) {
    return KeyLocatorReadKey(kPassword, Secret_AsText(text), key) == CryptoError::Success;
}

// Fills the dict for one entry. After a false it may be half filled, say with a locator but no
// key, so the caller must drop it.
bool WriteEntry(const KeySafeUserRing::Entry& entry, KeySafePassphrases passphrases,
                CryptoDict* dict) {
    SecretText locator;
    if (KeyLocator_Export(entry.locator, &locator) != KeyLocatorError::Success) {
        return false;
    }
    // The NUL goes into the encoded bytes because ReadEntry refuses a locator whose last byte
    // isn't 0.
    locator.push_back('\0');
    CryptoDict_SetBase64(dict, "locator", Secret_AsBytes(locator));
    // An entry without a key gets no "key" at all, which ReadEntry turns back into a null key.
    if (entry.key != nullptr && !SetKey(dict, "key", entry.key.get())) {
        return false;
    }
    // With Omit the entry still carries its locator and key, and reads back as one that has no
    // passphrase.
    if (passphrases == KeySafePassphrases::Omit || entry.passphrase == nullptr) {
        return true;
    }
    // The data is already encrypted and authenticated, so it needs just base64 here. The three
    // names belong together: ReadPassphrase can do without "passhmac" but not without "passkey".
    CryptoDict_SetBase64(dict, "passdata", entry.passphrase->data);
    CryptoDict_Set(dict, "passhmac", CryptoKeyedHash_GetName(entry.passphrase->keyedHash));
    return SetKey(dict, "passkey", entry.passphrase->key.get());
}

// Runs once "passdata" is found. It takes the data over without decrypting it, so damaged data
// isn't noticed here but in KeySafePassphrase_Reveal. The entry gets its passphrase last, and
// after an error has none.
KeySafeError ReadPassphrase(const CryptoDict& dict, std::span<const uint8_t> data,
                            KeySafeUserRing::Entry* entry) {
    // HMAC-SHA-1 holds unless a nonempty "passhmac" names another hash. A name that isn't known is
    // an error and doesn't fall back to it.
    KeySafeUserRing::Passphrase passphrase{
        nullptr, CryptoKeyedHash_HMAC_SHA_1, {data.begin(), data.end()}};
    const std::string_view name = CryptoDict_Get(dict, "passhmac").value_or("");
    SecretBytes key;
    if ((!name.empty() &&
         CryptoKeyedHash_FromString(name, &passphrase.keyedHash) != CryptoError::Success) ||
        CryptoDict_GetBase64(dict, "passkey", &key) != CryptoError::Success ||
        !ReadKey(key, &passphrase.key)) {
        return KeySafeError::CryptoFailed;
    }
    entry->passphrase = std::make_shared<const KeySafeUserRing::Passphrase>(std::move(passphrase));
    return KeySafeError::Success;
}

// Fills the entry in steps, first locator, then key, then passphrase, and may leave it half filled
// on an error. KeySafeUserRing_Import therefore hands in a fresh entry and drops it if this fails.
KeySafeError ReadEntry(std::string_view text, KeySafeUserRing::Entry* entry) {
    // Parsing reports no error of its own, so a broken text shows up below as a name that can't be
    // found.
    const CryptoDict dict = CryptoDict_FromText(text);
    SecretBytes locator;
    if (CryptoDict_GetBase64(dict, "locator", &locator) != CryptoError::Success) {
        return KeySafeError::CryptoFailed;
    }
    // The test for empty must come first, as back() needs at least one byte. A locator that is
    // there but has no final NUL is BadFormat, while a missing one is CryptoFailed.
    if (locator.empty() || locator.back() != 0) {
        return KeySafeError::BadFormat;
    }
    const std::string_view locatorText = Secret_AsText(locator);
    // The text ends at its first NUL. The check above makes sure that there is one, so find()
    // can't miss.
    if (KeyLocator_Import(locatorText.substr(0, locatorText.find('\0')), &entry->locator) !=
        KeyLocatorError::Success) {
        return KeySafeError::Locator;
    }
    SecretBytes bytes;
    // Without a "key" the entry's key stays null, to be found later through the locator. One that
    // decodes but that ReadKey refuses fails the entry.
    if (CryptoDict_GetBase64(dict, "key", &bytes) == CryptoError::Success &&
        !ReadKey(bytes, &entry->key)) {
        return KeySafeError::CryptoFailed;
    }
    return CryptoDict_GetBase64(dict, "passdata", &bytes) == CryptoError::Success
               ? ReadPassphrase(dict, bytes, entry)
               : KeySafeError::Success;
}

}  // namespace

// Decrypts the passphrase and checks its MAC in one step, so damaged data or a wrong key gives
// CryptoFailed instead of a garbled passphrase. The text is emptied on failure and can't keep an
// older value.
KeySafeError KeySafePassphrase_Reveal(const KeySafeUserRing::Passphrase& passphrase,
                                      SecretText* text) {
    SecretBytes bytes;
    if (CryptoKey_DecryptWithMAC(passphrase.key.get(), passphrase.keyedHash, passphrase.data,
                                 &bytes) != CryptoError::Success) {
        *text = {};
        return KeySafeError::CryptoFailed;
    }
    *text = SecretText(Secret_AsText(bytes));
    return KeySafeError::Success;
}

// Adds one entry without a passphrase. The key may be null, and KeySafeUserRing_FollowAllLocators
// can then look it up by the locator.
void KeySafeUserRing_AddLocator(KeySafeUserRing* ring, const KeyLocator& locator,
                                const std::shared_ptr<const CryptoKey>& key) {
    const auto* rawKey = std::get_if<KeyLocator::RawKey>(&locator.data);
    if (rawKey == nullptr) {
        ring->entries.push_back({locator, key, nullptr});
    } else {
        // A raw key locator holds the key itself. The key moves to the entry and the locator is
        // left at its default, so that an export writes the key just once, under "key" and its
        // password. A key passed by the caller wins over the one in the locator.
        ring->entries.push_back({{}, key == nullptr ? rawKey->key : key, nullptr});
    }
}

void KeySafeUserRing_AddKey(KeySafeUserRing* ring, const std::shared_ptr<const CryptoKey>& key) {
    // The null makes KeySafeUserRing_AddLocator take the key out of the locator.
    KeySafeUserRing_AddLocator(ring, {KeyLocator::RawKey{key}}, nullptr);
}

// Derives a key from the passphrase through a new phrase locator, and keeps the passphrase too,
// encrypted, so that KeySafeUserRing_GetPassphrase can give it back. The ring grows in the last
// step, so an error leaves it as it was.
KeySafeError KeySafeUserRing_AddPassphrase(KeySafeUserRing* ring, std::string_view passphrase,
                                           std::string_view cipherName, KeyLocatorState* state) {
    KeySafeUserRing::Entry entry;
    if (KeyLocator_CreatePassphrase(cipherName, &entry.locator) != KeyLocatorError::Success ||
        KeyLocatorFollowPhrase(state, entry.locator, passphrase, &entry.key) !=
            KeyLocatorError::Success) {
        return KeySafeError::Locator;
    }
    std::unique_ptr<CryptoKey> key;
    SecretBytes data;
    // This second key is random and serves just to wrap the passphrase. It shares the cipher of
    // entry.key, the derived key, but nothing else with it.
    if (CryptoKey_Generate(CryptoKey_GetCipher(entry.key.get()), &key) != CryptoError::Success ||
        CryptoKey_EncryptWithMAC(key.get(), CryptoKeyedHash_HMAC_SHA_1, Secret_AsBytes(passphrase),
                                 &data) != CryptoError::Success) {
        return KeySafeError::CryptoFailed;
    }
    entry.passphrase =
        std::make_shared<const KeySafeUserRing::Passphrase>(KeySafeUserRing::Passphrase{
            std::move(key), CryptoKeyedHash_HMAC_SHA_1, {data.begin(), data.end()}});
    ring->entries.push_back(std::move(entry));
    return KeySafeError::Success;
}

// The key may be null here as well. The entry then holds just the link until it is followed.
KeySafeError KeySafeUserRing_AddFQID(KeySafeUserRing* ring, const std::string& server,
                                     const std::string& keyName,
                                     const std::shared_ptr<const CryptoKey>& key) {
    KeyLocator locator;
    const KeyLocatorError error = KeyLocator_CreateLinkToFQID(server, keyName, &locator);
    if (error != KeyLocatorError::Success) {
        Warning("%s: KeyLocator_CreateLinkToFQID failed: %s\n", __func__,
                KeyLocator_Err2String(error));
        return KeySafeError::Locator;
    }
    KeySafeUserRing_AddLocator(ring, locator, key);
    return KeySafeError::Success;
}

void KeySafeUserRing_AddServerRoleKey(KeySafeUserRing* ring,
                                      const std::shared_ptr<const CryptoKey>& key,
                                      KeyLocatorState* state) {
    const KeyLocator locator = KeyLocator_CreateRole(KeyLocatorRole::Server);
    // The cache is a bonus for later lookups of this role through the same state. The ring gets
    // its entry whether or not there is a state and whether or not caching works.
    if (state != nullptr) {
        // The cache may be off.
        static_cast<void>(KeyLocator_AddToCache(state, *KeyLocator_GetId(locator), key));
    }
    KeySafeUserRing_AddLocator(ring, locator, key);
}

void KeySafeUserRing_AddRing(KeySafeUserRing* ring, const KeySafeUserRing& other) {
    // `other` may be the ring itself.
    const std::vector<KeySafeUserRing::Entry> added = other.entries;
    // Inserting a vector's own range into itself isn't allowed, since growing can move the
    // elements under the iterators. With the copy, a ring of 2 entries added to itself ends with
    // 4. The copied entries share their keys and passphrases with the old ones.
    ring->entries.insert(ring->entries.end(), added.begin(), added.end());
}

// Fills in the missing keys and stops at the first locator that can't be followed. Keys found
// before that stay in the ring, so another call goes on with the entries that still lack one.
KeySafeError KeySafeUserRing_FollowAllLocators(KeyLocatorState* state, KeySafeUserRing* ring) {
    for (KeySafeUserRing::Entry& entry : ring->entries) {
        if (entry.key != nullptr) {
            continue;
        }
        const KeyLocatorError error = KeyLocator_FollowExtract(
            state, entry.locator, KeyLocatorCache::Use, nullptr, nullptr, &entry.key);
        if (error != KeyLocatorError::Success) {
            Log("%s: KeyLocator_FollowExtract failed: %s.\n", __func__,
                KeyLocator_Err2String(error));
            return KeySafeError::Locator;
        }
    }
    return KeySafeError::Success;
}

// Works for a ring of exactly one entry. Success alone doesn't mean that there is a passphrase: an
// entry without one gives Success and an empty optional.
KeySafeError KeySafeUserRing_GetPassphrase(const KeySafeUserRing& ring,
                                           std::optional<SecretText>* passphrase) {
    passphrase->reset();
    if (ring.entries.size() != 1) {
        return KeySafeError::BadParameter;
    }
    const auto& stored = ring.entries.front().passphrase;
    if (stored == nullptr) {
        return KeySafeError::Success;
    }
    // Decrypted into a local first, so that the optional stays empty when this fails.
    SecretText text;
    const KeySafeError error = KeySafePassphrase_Reveal(*stored, &text);
    if (error == KeySafeError::Success) {
        *passphrase = std::move(text);
    }
    return error;
}

// Gives the one symmetric cipher that the ring's keys share. Entries without a key or with an
// asymmetric one have no say: RSA-2048 with AES-192 gives AES-192, but AES-256 with AES-128 is an
// error.
KeySafeError KeySafeUserRing_GetAppropriateCipher(const KeySafeUserRing& ring,
                                                  const CryptoCipher** cipher) {
    *cipher = nullptr;
    const CryptoCipher* found = nullptr;
    for (const KeySafeUserRing::Entry& entry : ring.entries) {
        const CryptoCipher* own =
            entry.key == nullptr ? nullptr : CryptoKey_GetCipher(entry.key.get());
        if (own == nullptr || CryptoCipher_GetType(own) != CryptoCipherType::Symmetric) {
            continue;
        }
        // Ciphers are compared by address, so two keys agree when both point to the same
        // CryptoCipher.
        if (found != nullptr && found != own) {
            Log("%s: mixed symmetric ciphers in input ring.\n", __func__);
            return KeySafeError::CryptoFailed;
        }
        found = own;
    }
    // Reached with null when no entry had a symmetric key, as in an empty ring, and then the
    // default cipher is used.
    if (found == nullptr &&
        CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &found) != CryptoError::Success) {
        return KeySafeError::CryptoFailed;
    }
    *cipher = found;
    return KeySafeError::Success;
}

KeySafeError KeySafeUserRing_Export(const KeySafeUserRing& ring, KeySafePassphrases passphrases,
                                    SecretText* text) {
    // Cleared before any work, so an entry that can't be written leaves no text instead of half a
    // ring.
    text->clear();
    CryptoDict dict;
    int count = 0;
    for (const KeySafeUserRing::Entry& entry : ring.entries) {
        CryptoDict inner;
        if (!WriteEntry(entry, passphrases, &inner)) {
            return KeySafeError::CryptoFailed;
        }
        // The entry's text has separators of its own, so it goes into the outer dict as base64.
        // The values within it are thereby encoded twice.
        const SecretText innerText = CryptoDict_Write(inner, CryptoDictForm::SingleLine);
        // Numbers run from 0 without gaps, as KeySafeUserRing_Import asks for them one by one up
        // to "numkeys".
        CryptoDict_SetBase64(&dict, Str_AsprintfOrPanic("userkey%d", count++),
                             Secret_AsBytes(innerText));
    }
    CryptoDict_SetUint(&dict, "numkeys", ring.entries.size());
    *text = CryptoDict_Write(dict, CryptoDictForm::SingleLine);
    return KeySafeError::Success;
}

// All or nothing: the ring is emptied at once, the entries gather in a local ring, and it gets
// them only when the last one has been read. Text after a NUL is ignored.
KeySafeError KeySafeUserRing_Import(std::string_view text, KeySafeUserRing* ring) {
    *ring = {};
    const CryptoDict dict = CryptoDict_FromText(text.substr(0, text.find('\0')));
    uint64_t count;
    // "numkeys" is itself a name in the dict, so a sound text with 2 users has 3 names and passes.
    // A count such as 4000000000 stops here, before the loop and its cast to int.
    if (CryptoDict_GetUint(dict, "numkeys", &count) != CryptoError::Success ||
        count > dict.entries.size()) {
        return KeySafeError::CryptoFailed;
    }
    KeySafeUserRing read;
    for (int i = 0; i < static_cast<int>(count); i++) {
        SecretBytes entryText;
        if (CryptoDict_GetBase64(dict, Str_AsprintfOrPanic("userkey%d", i), &entryText) !=
            CryptoError::Success) {
            return KeySafeError::CryptoFailed;
        }
        KeySafeUserRing::Entry entry;
        const KeySafeError error = ReadEntry(Secret_AsText(entryText), &entry);
        if (error != KeySafeError::Success) {
            return error;
        }
        read.entries.push_back(std::move(entry));
    }
    *ring = std::move(read);
    return KeySafeError::Success;
}
