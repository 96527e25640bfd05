// Following key locators, and the keys that were found.
#include <algorithm>
#include <deque>

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/pass2Key.h"
#include "lib/keyLocator/keyLocator.h"
#include "lib/keyLocator/keyLocatorInt.h"
#include "lib/lock/userLock.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

constexpr size_t kMaxEntries = 50;

struct Entry {
    std::string id;
    std::shared_ptr<const CryptoKey> key;
};
using Entries = std::deque<Entry>;  // newest first

const Entry* Find(const Entries& entries, std::string_view id) {
    auto found = std::ranges::find_if(
        entries, [id](const Entry& e) { return StrUtil_EqualsNoCase(e.id, id); });
    return found == entries.end() ? nullptr : &*found;
}

void Insert(Entries* entries, std::string_view id, const std::shared_ptr<const CryptoKey>& key) {
    if (entries->size() == kMaxEntries) {
        entries->pop_back();
    }
    entries->push_front({std::string(id), key});
}

KeyLocatorError DeriveKey(const KeyLocator::Phrase& phrase, std::string_view passphrase,
                          KeyLocator* next) {
    const CryptoDict dict = CryptoDict_FromText(phrase.parameters);
    const CryptoPass2Key* pass2Key;
    const CryptoCipher* cipher;
    uint64_t rounds;
    SecretBytes salt;
    std::unique_ptr<CryptoKey> key;
    if (CryptoPass2Key_FromString(CryptoDict_Get(dict, "pass2key").value_or(""), &pass2Key) !=
            CryptoError::Success ||
        CryptoCipher_FromString(CryptoDict_Get(dict, "cipher").value_or(""), &cipher) !=
            CryptoError::Success ||
        CryptoDict_GetUint(dict, "rounds", &rounds) != CryptoError::Success ||
        CryptoDict_GetBase64(dict, "salt", &salt) != CryptoError::Success ||
        CryptoPass2Key_ComputeKey(pass2Key, cipher, static_cast<int64_t>(rounds), passphrase, &salt,
                                  &key) != CryptoError::Success) {
        return KeyLocatorError::CryptoFailed;
    }
    next->data = KeyLocator::RawKey{std::move(key)};
    return KeyLocatorError::Success;
}

KeyLocatorError ReadEntries(std::string_view text, Entries* entries) {
    const CryptoDict dict = CryptoDict_FromText(text);
    uint64_t size = 0;
    if (!text.empty() && CryptoDict_GetUint(dict, "size", &size) != CryptoError::Success) {
        return KeyLocatorError::CryptoFailed;
    }
    if (size > kMaxEntries) {
        return KeyLocatorError::BadCache;
    }
    for (int i = 0; i < static_cast<int>(size); i++) {
        const std::string id(
            CryptoDict_Get(dict, Str_AsprintfOrPanic("uniqueId%d", i)).value_or(""));
        SecretBytes keyText;
        std::shared_ptr<const CryptoKey> key;
        if (CryptoDict_GetBase64(dict, Str_AsprintfOrPanic("expKey%d", i), &keyText) !=
                CryptoError::Success ||
            KeyLocatorReadKey(KEY_LOCATOR_PASSWORD, Secret_AsText(keyText), &key) !=
                CryptoError::Success) {
            return KeyLocatorError::CryptoFailed;
        }
        if (Find(*entries, id) != nullptr) {
            return KeyLocatorError::CacheCollision;
        }
        entries->push_back({id, std::move(key)});
    }
    return KeyLocatorError::Success;
}

}  // namespace

struct KeyLocatorState {
    const KeyLocatorFollowFn callback;
    void* const data;

    const std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("keyLocatorLock", 0xf0007080)};
    // By `lock`.
    bool cacheEnabled = false;
    Entries entries;
};

// ---- Following -------------------------------------------------------------------------------

KeyLocatorError KeyLocator_Follow(const KeyLocatorState* state, const KeyLocator& locator,
                                  KeyLocatorFollowFn callback, void* data, KeyLocator* next) {
    *next = {};
    if (std::holds_alternative<KeyLocator::FQID>(locator.data)) {
        return KeyLocatorError::NotInCache;
    }
    if (KeyLocator_GetId(locator) == nullptr) {
        return KeyLocatorError::WrongType;
    }
    if (callback == nullptr && state != nullptr) {
        callback = state->callback;
        data = state->data;
    }
    if (callback == nullptr) {
        return KeyLocatorError::NoCallback;
    }
    SecretText answer;
    if (!callback(data, locator, &answer)) {
        return KeyLocatorError::Unknown;
    }
    if (const auto* phrase = std::get_if<KeyLocator::Phrase>(&locator.data)) {
        return DeriveKey(*phrase, answer, next);
    }
    return std::string_view(answer).ends_with('\0') ? KeyLocatorError::BadText
                                                    : KeyLocator_Import(answer, next);
}

KeyLocatorError KeyLocator_FollowExtract(KeyLocatorState* state, const KeyLocator& locator,
                                         KeyLocatorCache cache, KeyLocatorFollowFn callback,
                                         void* data, std::shared_ptr<const CryptoKey>* key) {
    key->reset();
    const std::string* id = KeyLocator_GetId(locator);
    const bool cached = state != nullptr && cache == KeyLocatorCache::Use && id != nullptr;
    if (cached && (*key = KeyLocator_FindInCache(state, *id)) != nullptr) {
        return KeyLocatorError::Success;
    }
    KeyLocator current = locator;
    constexpr int kMaxSteps = 32;  // an answer can be the locator that it answers
    for (int step = 0; !std::holds_alternative<KeyLocator::RawKey>(current.data); step++) {
        if (step == kMaxSteps) {
            return KeyLocatorError::Unknown;
        }
        KeyLocator next;
        const KeyLocatorError error = KeyLocator_Follow(state, current, callback, data, &next);
        if (error != KeyLocatorError::Success) {
            return error;
        }
        current = std::move(next);
    }
    *key = std::get<KeyLocator::RawKey>(current.data).key;
    if (cached) {
        static_cast<void>(KeyLocator_AddToCache(state, *id, *key));
    }
    return KeyLocatorError::Success;
}

KeyLocatorError KeyLocatorFollowPhrase(KeyLocatorState* state, const KeyLocator& phrase,
                                       std::string_view passphrase,
                                       std::shared_ptr<const CryptoKey>* key) {
    const KeyLocatorFollowFn answerIt = [](void* data, const KeyLocator&, SecretText* answer) {
        *answer = SecretText(*static_cast<const std::string_view*>(data));
        return true;
    };
    return KeyLocator_FollowExtract(state, phrase, KeyLocatorCache::Use, answerIt, &passphrase,
                                    key);
}

KeyLocatorError KeyLocator_UnlockPair(KeyLocatorState* state, const KeyLocator::Pair& pair,
                                      const std::shared_ptr<const CryptoKey>& key,
                                      KeyLocatorCache cache, SecretBytes* data) {
    if (CryptoKey_DecryptWithMAC(key.get(), pair.keyedHash, pair.data, data) !=
        CryptoError::Success) {
        return KeyLocatorError::CryptoFailed;
    }
    const std::string* id = KeyLocator_GetId(*pair.locker);
    if (state != nullptr && cache == KeyLocatorCache::Use && id != nullptr) {
        // This key fits. The one in the cache may be that of a mistyped passphrase, with which
        // somebody might seal what nobody could open again.
        ExclLockScope lock(state->lock.get());
        if (state->cacheEnabled) {
            std::erase_if(state->entries,
                          [id](const Entry& entry) { return StrUtil_EqualsNoCase(entry.id, *id); });
            Insert(&state->entries, *id, key);
        }
    }
    return KeyLocatorError::Success;
}

// ---- The state -------------------------------------------------------------------------------

std::unique_ptr<KeyLocatorState> KeyLocator_Init(KeyLocatorFollowFn callback, void* data) {
    return std::unique_ptr<KeyLocatorState>(new KeyLocatorState{callback, data});
}

void KeyLocator_Exit(KeyLocatorState* state) { delete state; }

void KeyLocator_EnableCache(KeyLocatorState* state) {
    ExclLockScope lock(state->lock.get());
    state->cacheEnabled = true;
}

void KeyLocator_DisableCache(KeyLocatorState* state) {
    ExclLockScope lock(state->lock.get());
    state->cacheEnabled = false;
}

void KeyLocator_ClearCache(KeyLocatorState* state) {
    ExclLockScope lock(state->lock.get());
    if (state->cacheEnabled) {
        state->entries.clear();
    }
}

std::shared_ptr<const CryptoKey> KeyLocator_FindInCache(KeyLocatorState* state,
                                                        std::string_view id) {
    ExclLockScope lock(state->lock.get());
    const Entry* entry = state->cacheEnabled ? Find(state->entries, id) : nullptr;
    return entry == nullptr ? nullptr : entry->key;
}

KeyLocatorError KeyLocator_AddToCache(KeyLocatorState* state, std::string_view id,
                                      const std::shared_ptr<const CryptoKey>& key) {
    ExclLockScope lock(state->lock.get());
    if (!state->cacheEnabled) {
        return KeyLocatorError::CacheDisabled;
    }
    if (Find(state->entries, id) != nullptr) {
        return KeyLocatorError::CacheCollision;
    }
    Insert(&state->entries, id, key);
    return KeyLocatorError::Success;
}

KeyLocatorError KeyLocator_ExportCache(KeyLocatorState* state, SecretText* text) {
    text->clear();
    Entries entries;
    {
        ExclLockScope lock(state->lock.get());
        if (!state->cacheEnabled) {
            return KeyLocatorError::CacheDisabled;
        }
        entries = state->entries;
    }
    CryptoDict dict;
    if (!entries.empty()) {
        CryptoDict_SetUint(&dict, "size", entries.size());
    }
    for (int i = 0; i < static_cast<int>(entries.size()); i++) {
        SecretText key;
        if (KeyLocatorWriteKey(KEY_LOCATOR_PASSWORD, entries[i].key.get(), &key) !=
            CryptoError::Success) {
            return KeyLocatorError::CryptoFailed;
        }
        CryptoDict_Set(&dict, Str_AsprintfOrPanic("uniqueId%d", i), entries[i].id);
        CryptoDict_SetBase64(&dict, Str_AsprintfOrPanic("expKey%d", i), Secret_AsBytes(key));
    }
    *text = CryptoDict_Write(dict, CryptoDictForm::SingleLine);
    return KeyLocatorError::Success;
}

KeyLocatorError KeyLocator_ImportCache(KeyLocatorState* state, std::string_view text) {
    Entries entries;
    const KeyLocatorError error = ReadEntries(text.substr(0, text.find('\0')), &entries);
    if (error != KeyLocatorError::Success) {
        entries.clear();
    }
    ExclLockScope lock(state->lock.get());
    if (!state->cacheEnabled) {
        return KeyLocatorError::CacheDisabled;
    }
    state->entries.swap(entries);
    return error;
}
