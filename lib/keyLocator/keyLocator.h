// Key locators: where a key can be found.
//
// A locator names a key, holds one, or holds data that a key decrypts:
//
//     nothing       Null
//     a key         RawKey
//     who knows it  Phrase, LDAP, Script, Role, FQID
//     others        List, Pair
//
// Following a locator asks a callback for what the locator names, until there is a key. A
// KeyLocatorState holds that callback for a program, and a cache of the keys that were found.
//
//     std::shared_ptr<const CryptoKey> key;
//     SecretBytes data;
//     KeyLocatorError error = KeyLocator_FollowExtract(state, *pair.locker, KeyLocatorCache::Use,
//                                                      nullptr, nullptr, &key);
//     if (error == KeyLocatorError::Success) {
//         error = KeyLocator_UnlockPair(state, pair, key, KeyLocatorCache::Use, &data);
//     }
//
// A locator is a value: copies share their keys, which never change. It belongs to one thread at a
// time. Outputs are empty unless a call succeeds.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "lib/crypto/cryptoKey.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/misc/secret.h"

enum class [[nodiscard]] KeyLocatorError : int{
    Success = 0,         NoMemory = 1,
    Unknown = 2,  // the callback has no answer
    CacheDisabled = 3,   CacheCollision = 4, BadCache = 5,      WrongType = 6,
    BadText = 7,         IllegalType = 8,    BadElement = 9,    CryptoFailed = 10,
    NotInitialized = 11, NoCallback = 12,    BadParameter = 13, NotInCache = 14,
};
const char* KeyLocator_Err2String(KeyLocatorError error);

// The numbers are those of KeyLocator::data, counted from 1.
enum class KeyLocatorType : int {
    Null = 1,
    RawKey = 2,
    Phrase = 3,
    LDAP = 4,
    Script = 5,
    Role = 6,
    FQID = 7,
    List = 8,
    Pair = 9,
};

enum class KeyLocatorRole : int { Obfuscation = 0, AdminIdent = 1, AdminRecovery = 2, Server = 3 };

struct KeyLocator {
    struct Null {};
    struct RawKey {
        std::shared_ptr<const CryptoKey> key;
    };

    // Ids are random, and name the key in the cache.
    struct Phrase {
        std::string id;
        std::string parameters;  // of the derivation: a CryptoDict
    };
    struct LDAP {  // an entry of a directory
        std::string id;
        std::optional<std::string> host;
        std::optional<std::string> domain;
        uint32_t port;
        bool secure;
        std::string path;
    };
    struct Script {
        std::string id;
        std::string command;
        std::optional<std::string> signature;
    };
    struct Role {
        std::string id;
        KeyLocatorRole role;
    };

    struct FQID {  // a key of a key server, by the server's name and its own
        std::string server;
        std::string key;
    };

    struct List {
        std::vector<KeyLocator> members;
    };
    struct Pair {  // data encrypted with the key that the locker leads to
        std::shared_ptr<const KeyLocator> locker;
        const CryptoKeyedHash* keyedHash;
        std::vector<uint8_t> data;
    };

    std::variant<Null, RawKey, Phrase, LDAP, Script, Role, FQID, List, Pair> data;
};

KeyLocatorType KeyLocator_GetType(const KeyLocator& locator);
// Null unless keys found through the locator may be cached: Phrase, LDAP, Script and Role.
const std::string* KeyLocator_GetId(const KeyLocator& locator);

// ---- Making locators -------------------------------------------------------------------------
//
// What isn't here is made by filling a KeyLocator. A new id comes with each call.

std::string KeyLocator_NewId();
// For a key of the cipher, derived from a passphrase with 10,000 rounds and a new salt.
// CryptoFailed when the cipher is unknown.
KeyLocatorError KeyLocator_CreatePassphrase(std::string_view cipherName, KeyLocator* locator);
KeyLocator KeyLocator_CreateRole(KeyLocatorRole role);
// BadParameter unless both are valid UTF-8.
KeyLocatorError KeyLocator_CreateLinkToFQID(const std::string& server, const std::string& key,
                                            KeyLocator* locator);
// `key` is the one that `locker` leads to.
KeyLocatorError KeyLocator_CreatePair(const KeyLocator& locker, const CryptoKey* key,
                                      std::span<const uint8_t> data, KeyLocator* pair);

// The cipher of the passphrases that open an encrypted configuration file. CryptoFailed when there
// is no passphrase or they disagree, Unknown when the file can't be read or isn't encrypted.
KeyLocatorError KeyLocator_ExtractCipherFromConfigFile(const std::string& path,
                                                       std::string* cipherName);

// ---- Text ------------------------------------------------------------------------------------
//
// One line; see keyLocatorText.cc. The text of a RawKey is its key, hardly hidden: handle it as a
// secret.

KeyLocatorError KeyLocator_Export(const KeyLocator& locator, SecretText* text);
// BadText when the text isn't of this form, or nested too deeply.
KeyLocatorError KeyLocator_Import(std::string_view text, KeyLocator* locator);

// ---- Following -------------------------------------------------------------------------------

struct KeyLocatorState;

// Answers what a locator names: the passphrase of a Phrase, and the text of another locator for
// LDAP, Script and Role. False when it can't. Called without locks.
using KeyLocatorFollowFn = bool (*)(void* data, const KeyLocator& locator, SecretText* answer);

enum class KeyLocatorCache : int { Ignore = 0, Use = 1 };

// `callback` null stands for that of `state`, which may be null too. One step, from a locator that
// names a key to the next. Keys of an FQID can't be found on this host: NotInCache.
KeyLocatorError KeyLocator_Follow(const KeyLocatorState* state, const KeyLocator& locator,
                                  KeyLocatorFollowFn callback, void* data, KeyLocator* next);
// All steps. A wrong passphrase gives a wrong key, which shows when it doesn't decrypt.
KeyLocatorError KeyLocator_FollowExtract(KeyLocatorState* state, const KeyLocator& locator,
                                         KeyLocatorCache cache, KeyLocatorFollowFn callback,
                                         void* data, std::shared_ptr<const CryptoKey>* key);
// Decrypts a pair's data. With the cache, a key that fits is remembered for the pair's locker.
KeyLocatorError KeyLocator_UnlockPair(KeyLocatorState* state, const KeyLocator::Pair& pair,
                                      const std::shared_ptr<const CryptoKey>& key,
                                      KeyLocatorCache cache, SecretBytes* data);

// ---- A program's state -----------------------------------------------------------------------
//
// The cache holds the 50 keys found last. Its calls are thread-safe, under "keyLocatorLock".

void KeyLocator_Exit(KeyLocatorState* state);  // null is allowed; a unique_ptr calls it by itself

template <>
struct std::default_delete<KeyLocatorState> {
    void operator()(KeyLocatorState* state) const { KeyLocator_Exit(state); }
};

// The cache is disabled. `callback` may be null.
std::unique_ptr<KeyLocatorState> KeyLocator_Init(KeyLocatorFollowFn callback, void* data);

void KeyLocator_EnableCache(KeyLocatorState* state);
void KeyLocator_DisableCache(KeyLocatorState* state);  // keeps the keys
void KeyLocator_ClearCache(KeyLocatorState* state);    // unless it is disabled

// Null when there is none or the cache is disabled. Ids match without regard to case.
std::shared_ptr<const CryptoKey> KeyLocator_FindInCache(KeyLocatorState* state,
                                                        std::string_view id);
// CacheCollision when the id is there already.
KeyLocatorError KeyLocator_AddToCache(KeyLocatorState* state, std::string_view id,
                                      const std::shared_ptr<const CryptoKey>& key);

// All keys as text, for another process of the same user: handle it as a secret. Importing replaces
// the cache's keys, and leaves none when it fails.
KeyLocatorError KeyLocator_ExportCache(KeyLocatorState* state, SecretText* text);
KeyLocatorError KeyLocator_ImportCache(KeyLocatorState* state, std::string_view text);
