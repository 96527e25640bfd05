/*
 * Tests key locators from their text form through following them to a key, to the cache of found
 * keys. Answers plays the program's callback and replies from a table, and a local
 * Preference_GetString plays the host's settings. The latter reads the global exportPassword,
 * which the tests share, so a test that sets it has to reset it before it ends. Counting the
 * questions put to Answers shows whether a key came from the cache.
 */
#include "lib/keyLocator/keyLocator.h"

#include <algorithm>
#include <map>

#include "lib/config/preference.h"
#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/testing/cryptoTest.h"

namespace {
std::optional<std::string> exportPassword;  // the host's setting
}

// Outside the unnamed namespace, because it needs external linkage to be called from other source
// files. A null default gives nullopt, since a std::string can't be built from a null pointer.
std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key) {
    return exportPassword && key == std::string_view("keyLocator.exportPassword") ? exportPassword
           : defaultValue ? std::optional<std::string>(defaultValue)
                          : std::nullopt;
}

namespace {

constexpr char kKey[] = "2b7e151628aed2a6abf7158809cf4f3c";

KeyLocator RawKey(std::string_view hex = kKey) { return {KeyLocator::RawKey{Key("AES-128", hex)}}; }

std::string Text(const KeyLocator& locator) {
    SecretText text;
    EXPECT_EQ(KeyLocator_Export(locator, &text), KeyLocatorError::Success);
    return std::string(text);
}

// A program's callback: what it answers for each locator's id, and how often it was asked.
struct Answers {
    std::map<std::string, std::string> byId;
    int asked = 0;

    // Static, so that it fits a plain function pointer; `data` brings the object back. Questions
    // without an answer count too. The locator must have an id, as the result is dereferenced
    // unchecked.
    static bool Answer(void* data, const KeyLocator& locator, SecretText* answer) {
        auto* self = static_cast<Answers*>(data);
        self->asked++;
        auto found = self->byId.find(*KeyLocator_GetId(locator));
        if (found != self->byId.end()) {
            *answer = SecretText(found->second);
        }
        return found != self->byId.end();
    }
};

// ---- Text ------------------------------------------------------------------------------------

TEST(KeyLocatorText, ReadsAndWrites) {
    // Keywords are read in either case but written in one: ADMINIDENT becomes adminIdent, and %3D
    // becomes %3d. The number in an LDAP locator may be 4294967295, the largest of 32 bits, but
    // not 4294967296. %3cZORVAN%2dNULL%3e is an ordinary string that spells the null marker; the
    // escapes keep the two apart. Text after a role is dropped, while after a list's closing
    // parenthesis it is an error.
    const struct {
        const char* text;
        const char* written;  // null: refused with `error`; "": as it was read
        KeyLocatorError error = KeyLocatorError::Success;
    } kCases[] = {
        {"zorvan:key/null/<ZORVAN-EMPTYSTRING>", ""},
        {"zorvan:key/role/a%3d/obfuscation", ""},
        {"ZORVAN:KEY/ROLE/a%3D/ADMINIDENT", "zorvan:key/role/a%3d/adminIdent"},
        {"zorvan:key/phrase/id/a%3db%3ac", ""},
        {"zorvan:key/ldap/id/<ZORVAN-NULL>/<ZORVAN-EMPTYSTRING>/389/TRUE/p%2fq", ""},
        {"zorvan:key/ldap/id/host/<zorvan-null>/4294967295/false/p",
         "zorvan:key/ldap/id/host/<ZORVAN-NULL>/4294967295/FALSE/p"},
        {"zorvan:key/script/id/command/%00%ff", ""},
        {"zorvan:key/script/id/command/<ZORVAN-NULL>", ""},
        {"zorvan:key/fqid/<ZORVAN-NULL>/server/%3cZORVAN%2dNULL%3e", ""},
        {"zorvan:key/list/()", ""},
        {"zorvan:key/list/(<ZORVAN-EMPTYSTRING>)", "zorvan:key/list/()"},
        {"zorvan:key/list/(role/a/server,list/(role/b/server),phrase/c/d)", ""},
        {"zorvan:key/list/(pair/(phrase/id/p,HMAC%2dSHA%2d1%2d128,AQID))", ""},
        {"zorvan:key/role/a/server/and more", "zorvan:key/role/a/server"},

        {"", nullptr, KeyLocatorError::BadText},
        {"zorvan:key", nullptr, KeyLocatorError::BadText},
        {"other:key/role/a/server", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/other/a", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/null/x", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/role/a/other", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/role/a%4/server", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/role//server", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/phrase/<ZORVAN-NULL>/p", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/ldap/id/h/d/4294967296/TRUE/p", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/ldap/id/h/d/1x/TRUE/p", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/ldap/id/h/d/1/yes/p", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/list/(<ZORVAN-NULL>)", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/list/(role/a/server", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/list/)", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/list/", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/list/()x", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/list/(role/a/server)x", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/pair/(phrase/id/p,HMAC%2dSHA%2d1,A*)", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/pair/(phrase/id/p,HMAC%2dSHA%2d1)", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/pair/()", nullptr, KeyLocatorError::BadText},
        {"zorvan:key/pair/(phrase/id/p,MD5,AQID)", nullptr, KeyLocatorError::CryptoFailed},
        {"zorvan:key/rawkey/nokey", nullptr, KeyLocatorError::CryptoFailed},
    };
    for (const auto& c : kCases) {
        // Starts with a key so that the check for Null below proves something: a failed import has
        // to clear the locator, not leave it as it was.
        KeyLocator locator = RawKey();
        EXPECT_EQ(KeyLocator_Import(c.text, &locator), c.error) << c.text;
        if (c.written != nullptr) {
            EXPECT_EQ(Text(locator), *c.written ? c.written : c.text);
        } else {
            EXPECT_EQ(KeyLocator_GetType(locator), KeyLocatorType::Null) << c.text;
        }
    }
}

TEST(KeyLocatorText, NestsOnlySoDeep) {
    // Opens and closes `levels` lists, the first of them in the prefix: nested(2) is
    // zorvan:key/list/(list/()).
    auto nested = [](int levels) {
        std::string text = "zorvan:key/list/(";
        for (int i = 1; i < levels; i++) {
            text += "list/(";
        }
        return text + std::string(static_cast<size_t>(levels), ')');
    };
    KeyLocator locator;
    // 32 levels are the most that may be read. The text with 100000 has to end in the same error
    // as 33 and not in an exhausted stack.
    EXPECT_EQ(KeyLocator_Import(nested(32), &locator), KeyLocatorError::Success);
    EXPECT_EQ(KeyLocator_Import(nested(33), &locator), KeyLocatorError::BadText);
    EXPECT_EQ(KeyLocator_Import(nested(100000), &locator), KeyLocatorError::BadText);
}

TEST(KeyLocatorText, RawKeysRoundTrip) {
    const std::string text = Text(RawKey());
    EXPECT_EQ(text.find("zorvan:key/rawkey/type%3dwrappedData%3a"), 0u);
    exportPassword = "own";
    const std::string ownText = Text(RawKey());
    // Both texts are read while the password is set, so what was written before there was one has
    // to stay readable.
    for (const std::string& readable : {ownText, text}) {
        KeyLocator read;
        ASSERT_EQ(KeyLocator_Import(readable, &read), KeyLocatorError::Success);
        EXPECT_EQ(ToHex(CryptoKey_GetKeyData(std::get<KeyLocator::RawKey>(read.data).key.get())),
                  kKey);
    }
    // Without the password, the text written under it can't be read any more. The reset also keeps
    // the setting from reaching tests that run after this one.
    exportPassword.reset();
    KeyLocator read;
    EXPECT_EQ(KeyLocator_Import(ownText, &read), KeyLocatorError::CryptoFailed);
}

// ---- Following -------------------------------------------------------------------------------

TEST(KeyLocator, UnlocksPairsWithPassphrases) {
    KeyLocator locker;
    ASSERT_EQ(KeyLocator_CreatePassphrase("AES-256", &locker), KeyLocatorError::Success);
    Answers answers{{{*KeyLocator_GetId(locker), "passphrase"}}};
    std::unique_ptr<KeyLocatorState> state = KeyLocator_Init(Answers::Answer, &answers);
    std::shared_ptr<const CryptoKey> key;
    ASSERT_EQ(KeyLocator_FollowExtract(state.get(), locker, KeyLocatorCache::Ignore, nullptr,
                                       nullptr, &key),
              KeyLocatorError::Success);
    EXPECT_EQ(CryptoKey_GetCipher(key.get()), Cipher("AES-256"));
    KeyLocator pair;
    ASSERT_EQ(KeyLocator_CreatePair(locker, key.get(), Secret_AsBytes("secret"), &pair),
              KeyLocatorError::Success);

    // As text, in another process, with a cache.
    ASSERT_EQ(KeyLocator_Import(Text(pair), &pair), KeyLocatorError::Success);
    // Refers into `pair`, as does `id` further down, so `pair` must not be assigned again from
    // here on.
    const auto& read = std::get<KeyLocator::Pair>(pair.data);
    state = KeyLocator_Init(Answers::Answer, &answers);
    KeyLocator_EnableCache(state.get());
    SecretBytes data;
    answers.byId.begin()->second = "wrong";
    // Succeeds with the wrong passphrase too, because a key can be derived from it all the same.
    // Only opening the pair shows that the key doesn't fit.
    ASSERT_EQ(KeyLocator_FollowExtract(state.get(), *read.locker, KeyLocatorCache::Ignore, nullptr,
                                       nullptr, &key),
              KeyLocatorError::Success);
    EXPECT_EQ(KeyLocator_UnlockPair(state.get(), read, key, KeyLocatorCache::Use, &data),
              KeyLocatorError::CryptoFailed);
    EXPECT_TRUE(data.empty());

    answers.byId.begin()->second = "passphrase";
    // The first round asks and the next two find the key in the cache, so three rounds make one
    // question. Their success also shows that the wrong key above wasn't kept, although
    // KeyLocator_UnlockPair was told to use the cache.
    answers.asked = 0;
    for (int i = 0; i < 3; i++) {
        ASSERT_EQ(KeyLocator_FollowExtract(state.get(), *read.locker, KeyLocatorCache::Use, nullptr,
                                           nullptr, &key),
                  KeyLocatorError::Success);
        EXPECT_EQ(KeyLocator_UnlockPair(state.get(), read, key, KeyLocatorCache::Use, &data),
                  KeyLocatorError::Success);
        EXPECT_EQ(Secret_AsText(data), "secret");
    }
    EXPECT_EQ(answers.asked, 1);

    // A key that fits takes the place of one that doesn't.
    const std::string& id = *KeyLocator_GetId(*read.locker);
    KeyLocator_ClearCache(state.get());
    ASSERT_EQ(KeyLocator_AddToCache(state.get(), id, Key("AES-128", kKey)),
              KeyLocatorError::Success);
    ASSERT_EQ(KeyLocator_UnlockPair(state.get(), read, key, KeyLocatorCache::Use, &data),
              KeyLocatorError::Success);
    // Compares pointers: the cache has to hold the very key that opened the pair, and no longer
    // the AES-128 key put there under the same id.
    EXPECT_EQ(KeyLocator_FindInCache(state.get(), id), key);
}

TEST(KeyLocator, FollowsStepByStep) {
    const std::string raw = Text(RawKey());
    // From "server" the way leads to the script locator "next" and on to the raw key, two
    // questions in all. "withNul" differs from the good answer only by a NUL at its end, which
    // makes it BadText.
    Answers answers{{
        {"server", "zorvan:key/script/next/command/x"},
        {"next", raw},
        {"withNul", raw + '\0'},
        {"empty", ""},
        {"toNothing", "zorvan:key/null/<ZORVAN-EMPTYSTRING>"},
    }};
    auto role = [](const char* id) {
        return KeyLocator{KeyLocator::Role{id, KeyLocatorRole::Server}};
    };
    // Its answer is its own locator, so without a limit on the steps it would be followed forever.
    // The table below expects Unknown for it.
    answers.byId["itself"] = Text(role("itself"));
    // The Phrase row does get an answer for "next", so its error comes after the question. The
    // FQID row expects NotInCache, as a null state brings no cache. A List isn't followed even
    // when its single member is a raw key.
    const struct {
        KeyLocator locator;
        KeyLocatorError error;
    } kCases[] = {
        {role("server"), KeyLocatorError::Success},
        {RawKey(), KeyLocatorError::Success},
        {role("unknown"), KeyLocatorError::Unknown},
        {role("itself"), KeyLocatorError::Unknown},
        {role("withNul"), KeyLocatorError::BadText},
        {role("empty"), KeyLocatorError::BadText},
        {role("toNothing"), KeyLocatorError::WrongType},
        {{KeyLocator::Phrase{"next", "pass2key=none"}}, KeyLocatorError::CryptoFailed},
        {{KeyLocator::FQID{"server", "key"}}, KeyLocatorError::NotInCache},
        {{KeyLocator::Null{}}, KeyLocatorError::WrongType},
        {{KeyLocator::List{{RawKey()}}}, KeyLocatorError::WrongType},
    };
    for (const auto& c : kCases) {
        std::shared_ptr<const CryptoKey> key;
        // No state is needed when the callback comes with the call, and asking for the cache
        // without one is no error.
        EXPECT_EQ(KeyLocator_FollowExtract(nullptr, c.locator, KeyLocatorCache::Use,
                                           Answers::Answer, &answers, &key),
                  c.error)
            << Text(c.locator);
        EXPECT_EQ(key != nullptr, c.error == KeyLocatorError::Success);
    }
    KeyLocator next;
    EXPECT_EQ(KeyLocator_Follow(nullptr, role("server"), nullptr, nullptr, &next),
              KeyLocatorError::NoCallback);
}

// ---- The cache -------------------------------------------------------------------------------

TEST(KeyLocatorCache, HoldsTheNewestKeys) {
    std::unique_ptr<KeyLocatorState> state = KeyLocator_Init(nullptr, nullptr);
    const std::shared_ptr<const CryptoKey> key = Key("AES-128", kKey);
    EXPECT_EQ(KeyLocator_AddToCache(state.get(), "a", key), KeyLocatorError::CacheDisabled);
    KeyLocator_EnableCache(state.get());
    // Adds 51 keys to a cache that holds 50, so the first, Id0, has to go and Id1 becomes the
    // oldest.
    for (int i = 0; i <= 50; i++) {
        EXPECT_EQ(KeyLocator_AddToCache(state.get(), "Id" + std::to_string(i), key),
                  KeyLocatorError::Success);
    }
    // Ids are compared without regard to case, so iD50 collides with Id50 even though the key is
    // the same.
    EXPECT_EQ(KeyLocator_AddToCache(state.get(), "iD50", key), KeyLocatorError::CacheCollision);
    EXPECT_EQ(KeyLocator_FindInCache(state.get(), "id0"), nullptr);
    EXPECT_EQ(KeyLocator_FindInCache(state.get(), "id1"), key);
    KeyLocator_DisableCache(state.get());
    EXPECT_EQ(KeyLocator_FindInCache(state.get(), "id1"), nullptr);
    // Clearing has no effect while the cache is disabled, and disabling only hides the keys: id1
    // is there again once the cache is enabled.
    KeyLocator_ClearCache(state.get());
    KeyLocator_EnableCache(state.get());
    EXPECT_EQ(KeyLocator_FindInCache(state.get(), "id1"), key);
}

TEST(KeyLocatorCache, Text) {
    std::unique_ptr<KeyLocatorState> state = KeyLocator_Init(nullptr, nullptr);
    KeyLocator_EnableCache(state.get());
    SecretText text;
    ASSERT_EQ(KeyLocator_ExportCache(state.get(), &text), KeyLocatorError::Success);
    EXPECT_EQ(text, "");
    const std::string other(32, '1');
    ASSERT_EQ(KeyLocator_AddToCache(state.get(), "old", Key("AES-128", kKey)),
              KeyLocatorError::Success);
    ASSERT_EQ(KeyLocator_AddToCache(state.get(), "new", Key("AES-128", other)),
              KeyLocatorError::Success);
    ASSERT_EQ(KeyLocator_ExportCache(state.get(), &text), KeyLocatorError::Success);

    auto changed = [&](const char* name, const char* value) {
        CryptoDict dict = CryptoDict_FromText(text);
        CryptoDict_Set(&dict, name, value);
        return std::string(CryptoDict_Write(dict, CryptoDictForm::SingleLine));
    };
    const std::string sent = std::string(text) + '\0';
    // The first row imports ids that the cache already holds and still succeeds, so an import
    // replaces the contents and doesn't add to them. 51 is one more than the cache takes, and 3
    // one more than the entries there are. Entry 1 is "old", which is why the id "NEW" for it
    // collides with "new".
    const struct {
        std::string text;
        KeyLocatorError error;
        bool filled;
    } kCases[] = {
        {sent, KeyLocatorError::Success, true},
        {std::string(1, '\0'), KeyLocatorError::Success, false},
        {changed("size", "51"), KeyLocatorError::BadCache, false},
        {changed("size", "3"), KeyLocatorError::CryptoFailed, false},
        {changed("size", ""), KeyLocatorError::CryptoFailed, false},
        {changed("uniqueId1", "NEW"), KeyLocatorError::CacheCollision, false},
        {changed("expKey1", "AAAA"), KeyLocatorError::CryptoFailed, false},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(KeyLocator_ImportCache(state.get(), c.text), c.error) << c.text;
        // A failed import mustn't leave behind what it read before the error: "new" is entry 0,
        // ahead of the entry 1 that two of the rows spoil.
        const std::shared_ptr<const CryptoKey> key = KeyLocator_FindInCache(state.get(), "new");
        ASSERT_EQ(key != nullptr, c.filled) << c.text;
        if (c.filled) {
            EXPECT_EQ(ToHex(CryptoKey_GetKeyData(key.get())), other);
        }
    }
}

}  // namespace
