/*
 * Seals keys for rings of users, opens the resulting texts with other rings, and sends the rings
 * themselves through text and back. Sealed and Opened carry most of the safe tests: one turns a
 * ring and a key into a safe's text, the other turns a text and a ring into a string that shows
 * either the key or the error. Two tests read stored texts instead of fresh ones, so they fail if
 * the format changes, even where writing and reading still agree with each other.
 */
#include "lib/keyLocator/keySafe.h"

#include <fstream>

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/testing/cryptoTest.h"

namespace {

std::shared_ptr<const CryptoKey> NewKey(const char* cipher = "AES-128") {
    std::unique_ptr<CryptoKey> key;
    // EXPECT and not ASSERT, since gtest's ASSERT macros return without a value and so work only
    // in functions that return void.
    EXPECT_EQ(CryptoKey_Generate(Cipher(cipher), &key), CryptoError::Success);
    return key;
}

// Entries made this way hold a bare key, with nothing to follow or ask for.
KeySafeUserRing RingOf(std::initializer_list<std::shared_ptr<const CryptoKey>> keys) {
    KeySafeUserRing ring;
    for (const auto& key : keys) {
        KeySafeUserRing_AddKey(&ring, key);
    }
    return ring;
}

KeySafeUserRing RingOfPassphrase(std::string_view passphrase) {
    KeySafeUserRing ring;
    // Each call makes a new salt, so two rings of the same passphrase hold different keys. The
    // null state means that there is no program to ask.
    EXPECT_EQ(KeySafeUserRing_AddPassphrase(&ring, passphrase, "AES-256", nullptr),
              KeySafeError::Success);
    return ring;
}

std::string Export(const KeySafe& safe) {
    SecretText text;
    EXPECT_EQ(KeySafe_Export(safe, &text), KeySafeError::Success);
    return std::string(text);
}

// The key goes both ways: one that is set gets sealed, while a null one is replaced by a key that
// KeySafe_Seal makes, for the test to compare with later.
std::string Sealed(const KeySafeUserRing& ring, std::shared_ptr<const CryptoKey>* key) {
    KeySafe safe;
    EXPECT_EQ(KeySafe_Seal(ring, key, &safe), KeySafeError::Success);
    return Export(safe);
}

// The bytes of the key that the ring finds in the safe, or the number of the error.
std::string Opened(std::string_view text, const KeySafeUserRing* ring,
                   KeyLocatorState* state = nullptr) {
    std::shared_ptr<const CryptoKey> key;
    const KeySafeError error = KeySafe_ImportAndUnlock(state, text, ring, nullptr, &key);
    // An AES-128 key gives 32 hex digits and an error just its short number, so one comparison
    // checks both and the two can't be mixed up.
    return error == KeySafeError::Success ? ToHex(CryptoKey_GetKeyData(key.get()))
                                          : std::to_string(static_cast<int>(error));
}

std::string Hex(const std::shared_ptr<const CryptoKey>& key) {
    return ToHex(CryptoKey_GetKeyData(key.get()));
}

// A program that knows one passphrase.
bool KnowPassphrase(void* data, const KeyLocator& locator, SecretText* answer) {
    *answer = SecretText(static_cast<const char*>(data));
    // False declines locators that aren't phrases. The answer is read from the caller's buffer on
    // each call, so a test can change it by writing there.
    return KeyLocator_GetType(locator) == KeyLocatorType::Phrase;
}

// What Opened returns when the text is sound but nobody in the ring fits.
constexpr char kNeedKey[] = "3";

TEST(KeySafe, OpensForEachOfItsUsers) {
    const auto first = NewKey();
    const auto second = NewKey();
    KeySafeUserRing ring = RingOf({first, second});
    KeySafeUserRing_AddRing(&ring, RingOfPassphrase("correct horse"));
    // The ring mixes AES-128 and AES-256, from which KeySafe_Seal couldn't choose a cipher. It
    // doesn't have to, because the key is given, and that key's cipher need not be one of the
    // users'.
    std::shared_ptr<const CryptoKey> key = NewKey("XTS-AES-256");
    const std::string text = Sealed(ring, &key);

    // The third ring has a key that doesn't fit ahead of one that does, so the search must go on
    // after a miss.
    const KeySafeUserRing openers[] = {ring, RingOf({first}), RingOf({NewKey(), second}),
                                       // The same passphrase with another salt.
                                       RingOfPassphrase("correct horse")};
    for (const KeySafeUserRing& opener : openers) {
        EXPECT_EQ(Opened(text, &opener), Hex(key));
    }
    // An empty ring, a foreign key and a wrong passphrase all give the same error, and so does no
    // ring at all.
    const KeySafeUserRing strangers[] = {{}, RingOf({NewKey()}), RingOfPassphrase("horse")};
    for (const KeySafeUserRing& stranger : strangers) {
        EXPECT_EQ(Opened(text, &stranger), kNeedKey);
    }
    EXPECT_EQ(Opened(text, nullptr), kNeedKey);
    // Texts that are wrong in themselves give other numbers than kNeedKey, though the ring would
    // fit the original: an empty list, a locator that isn't a list, a list whose member isn't a
    // pair, and a text cut in half.
    EXPECT_EQ(Opened("zorvan:key/list/()", &ring), "7");
    EXPECT_EQ(Opened("zorvan:key/role/a/server", &ring), "4");
    EXPECT_EQ(Opened("zorvan:key/list/(role/a/server)", &ring), "4");
    EXPECT_EQ(Opened(text.substr(0, text.size() / 2), &ring), "9");
}

// Made with Python's hashlib and "openssl enc": machines that are encrypted today open tomorrow.
TEST(KeySafe, OpensStoredSafe) {
    const std::string text =
        "zorvan:key/list/(pair/(phrase/AAECAwQFBgc%3d/"
        "pass2key%3dPBKDF2%2dHMAC%2dSHA%2d1%3acipher%3dAES%2d128%3arounds%3d10000%3a"
        "salt%3dAAECAwQFBgcICQoLDA0ODw%253d%253d,HMAC%2dSHA%2d1,"
        "AAAAAAAAAAAAAAAAAAAAACv5hGYEp%2foAGJMR6QhohWNz1J1rQTKK9W5xjynUmGTAc6iFSJws8bOsmzEYtjG4FF"
        "ov9XCHp%2fPIMXVDQDM%2fPrBawLWg0%2fCEnza359l33maqBSyLiA%3d%3d))";
    // The ring's own key comes from AES-256 and a new salt, so it can't fit this text, which names
    // AES-128 and a salt of its own. Opening works only if the passphrase is taken from the ring
    // and derived again with the text's parameters.
    const KeySafeUserRing ring = RingOfPassphrase("correct horse");
    EXPECT_EQ(Opened(text, &ring), "404142434445464748494a4b4c4d4e4f");
    KeySafe safe;
    ASSERT_EQ(KeySafe_Import(text, &safe), KeySafeError::Success);
    // Reading and writing back must give the same characters, escapes included.
    EXPECT_EQ(Export(safe), text);
    std::string damaged = text;
    // One base64 character changes and the length stays, so the text still parses. The damage
    // shows when the data is authenticated, and counts as a key that doesn't fit.
    damaged.replace(damaged.find("PrBaw"), 1, "X");
    EXPECT_EQ(Opened(damaged, &ring), kNeedKey);
}

TEST(KeySafe, AsksTheProgramForKeys) {
    std::shared_ptr<const CryptoKey> key;
    const std::string text = Sealed(RingOfPassphrase("right"), &key);
    // The state keeps a pointer to this buffer, so overwriting it changes the program's answer.
    // Both words take 6 bytes with their NUL.
    char passphrase[] = "wrong";
    const auto state = KeyLocator_Init(KnowPassphrase, passphrase);
    KeyLocator_EnableCache(state.get());
    EXPECT_EQ(Opened(text, nullptr, state.get()), kNeedKey);
    KeySafe safe;
    KeySafeUserRing ring;
    ASSERT_EQ(KeySafe_Import(text, &safe), KeySafeError::Success);
    // A wrong answer isn't an error here: the call succeeds and the ring is just empty.
    ASSERT_EQ(KeySafe_GetUserRing(safe, state.get(), &ring), KeySafeError::Success);
    EXPECT_TRUE(ring.entries.empty());
    // The wrong key doesn't stay in the cache.
    memcpy(passphrase, "right", sizeof passphrase);
    EXPECT_EQ(Opened(text, nullptr, state.get()), Hex(key));
    // The program answers wrongly again, so the next opening can succeed only with the key that
    // the last one left in the cache.
    memcpy(passphrase, "wrong", sizeof passphrase);
    EXPECT_EQ(Opened(text, nullptr, state.get()), Hex(key));

    // The ring that such a program gets holds no passphrase, and opens the safe all the same.
    ASSERT_EQ(KeySafe_GetUserRing(safe, state.get(), &ring), KeySafeError::Success);
    EXPECT_EQ(Opened(text, &ring), Hex(key));
}

TEST(KeySafe, TakesMoreUsers) {
    const KeySafeUserRing first = RingOf({NewKey()});
    const KeySafeUserRing second = RingOf({NewKey()});
    std::shared_ptr<const CryptoKey> key;
    KeySafe safe;
    ASSERT_EQ(KeySafe_Import(Sealed(first, &key), &safe), KeySafeError::Success);
    // An imported safe is locked. A new user can be added only once the safe's own key is known,
    // as it has to be wrapped for them.
    EXPECT_EQ(KeySafe_AddUserRing(&safe, second), KeySafeError::Locked);
    ASSERT_EQ(KeySafe_Unlock(nullptr, &safe, &first), KeySafeError::Success);
    // Once unlocked, the safe needs no ring to be unlocked again.
    EXPECT_EQ(KeySafe_Unlock(nullptr, &safe, nullptr), KeySafeError::Success);
    ASSERT_EQ(KeySafe_AddUserRing(&safe, second), KeySafeError::Success);
    const std::string text = Export(safe);
    // Both rings find the same key, so adding the second neither replaced the key nor dropped the
    // first user.
    EXPECT_EQ(Opened(text, &first), Hex(key));
    EXPECT_EQ(Opened(text, &second), Hex(key));
}

TEST(KeySafe, ChoosesTheCipher) {
    const struct {
        KeySafeUserRing ring;
        const char* cipher;  // null: refused
    } rows[] = {
        {{}, "AES-128"},
        {RingOf({NewKey("AES-256"), NewKey("AES-256")}), "AES-256"},
        {RingOf({NewKey("RSA-2048"), NewKey("AES-192")}), "AES-192"},
        {RingOf({NewKey("AES-256"), NewKey("AES-128")}), nullptr},
    };
    for (const auto& row : rows) {
        // Null, so that KeySafe_Seal has to choose the cipher from the ring.
        std::shared_ptr<const CryptoKey> key;
        KeySafe safe;
        EXPECT_EQ(KeySafe_Seal(row.ring, &key, &safe),
                  row.cipher == nullptr ? KeySafeError::CryptoFailed : KeySafeError::Success);
        // EXPECT_STREQ takes two null pointers as equal, so the refused row also checks that no
        // key was made.
        EXPECT_STREQ(
            key == nullptr ? nullptr : CryptoCipher_GetName(CryptoKey_GetCipher(key.get())),
            row.cipher);
    }
}

// The ring has one entry of each kind: a phrase with its passphrase, a bare key, a role with a
// key, and a link without one.
TEST(KeySafeUserRing, TravelsAsText) {
    KeySafeUserRing ring = RingOfPassphrase("secret words");
    KeySafeUserRing_AddKey(&ring, NewKey("AES-256"));
    KeySafeUserRing_AddServerRoleKey(&ring, NewKey("AES-256"), nullptr);
    ASSERT_EQ(KeySafeUserRing_AddFQID(&ring, "server", "key", nullptr), KeySafeError::Success);
    SecretText text;
    KeySafeUserRing read;
    ASSERT_EQ(KeySafeUserRing_Export(ring, KeySafePassphrases::Include, &text),
              KeySafeError::Success);
    EXPECT_EQ(std::string_view(text).find("secret"), std::string_view::npos);
    ASSERT_EQ(KeySafeUserRing_Import(text, &read), KeySafeError::Success);
    ASSERT_EQ(read.entries.size(), 4u);
    for (size_t i = 0; i < 4; i++) {
        EXPECT_EQ(KeyLocator_GetType(read.entries[i].locator),
                  KeyLocator_GetType(ring.entries[i].locator));
        // An ASSERT, because the next line may take the key's bytes only when both sides have one.
        ASSERT_EQ(read.entries[i].key == nullptr, ring.entries[i].key == nullptr);
        EXPECT_TRUE(read.entries[i].key == nullptr ||
                    Hex(read.entries[i].key) == Hex(ring.entries[i].key));
    }
    std::optional<SecretText> passphrase;
    EXPECT_EQ(KeySafeUserRing_GetPassphrase(read, &passphrase), KeySafeError::BadParameter);
    // The passphrase was added first, so cutting the ring to one entry keeps it and makes the same
    // call valid.
    read.entries.resize(1);
    ASSERT_EQ(KeySafeUserRing_GetPassphrase(read, &passphrase), KeySafeError::Success);
    EXPECT_EQ(*passphrase, "secret words");

    ASSERT_EQ(KeySafeUserRing_Export(ring, KeySafePassphrases::Omit, &text), KeySafeError::Success);
    // The ring still holds an entry with a passphrase, so this also shows that importing replaces
    // what was there.
    ASSERT_EQ(KeySafeUserRing_Import(text, &read), KeySafeError::Success);
    EXPECT_EQ(read.entries[0].passphrase, nullptr);
}

// Machines keep the keys of their disks' ancestors as such a text.
TEST(KeySafeUserRing, ReadsStoredText) {
    // If the file can't be opened the text is empty, and the import below fails for want of
    // "numkeys".
    std::ifstream file(QEV_SOURCE_DIR "/lib/keyLocator/keySafe_test.ring");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    KeySafeUserRing ring;
    ASSERT_EQ(KeySafeUserRing_Import(text, &ring), KeySafeError::Success);
    std::optional<SecretText> passphrase;
    // Success here also means that the stored ring has a single entry.
    ASSERT_EQ(KeySafeUserRing_GetPassphrase(ring, &passphrase), KeySafeError::Success);
    EXPECT_EQ(*passphrase, "correct horse");
    ASSERT_EQ(ring.entries.size(), 1u);
    EXPECT_NE(ring.entries[0].key, nullptr);
}

TEST(KeySafeUserRing, RefusesDamagedText) {
    // Builds a ring of one entry by hand, since KeySafeUserRing_Export always adds the NUL that
    // some rows must lack.
    const auto withLocator = [](std::string_view locator) {
        CryptoDict inner;
        CryptoDict_SetBase64(&inner, "locator", Secret_AsBytes(locator));
        CryptoDict dict;
        CryptoDict_SetBase64(&dict, "userkey0",
                             Secret_AsBytes(CryptoDict_Write(inner, CryptoDictForm::SingleLine)));
        CryptoDict_SetUint(&dict, "numkeys", 1);
        return std::string(CryptoDict_Write(dict, CryptoDictForm::SingleLine));
    };
    // A string_view made from a literal leaves out the closing NUL, so the rows add it where they
    // want a valid locator.
    constexpr std::string_view kNull = "zorvan:key/null/<ZORVAN-EMPTYSTRING>";
    const struct {
        std::string text;
        KeySafeError error;
    } rows[] = {
        {"numkeys=0", KeySafeError::Success},
        {withLocator(std::string(kNull) + '\0'), KeySafeError::Success},
        {withLocator(kNull), KeySafeError::BadFormat},
        {withLocator(""), KeySafeError::BadFormat},
        {withLocator(std::string("nonsense") + '\0'), KeySafeError::Locator},
        {"", KeySafeError::CryptoFailed},
        {"numkeys=1", KeySafeError::CryptoFailed},
        {"numkeys=4000000000", KeySafeError::CryptoFailed},
        {"numkeys=1:userkey0=*", KeySafeError::CryptoFailed},
    };
    for (const auto& row : rows) {
        KeySafeUserRing ring;
        // The locator rows get their errors from ReadEntry, handed on unchanged. The last four
        // stop in KeySafeUserRing_Import itself, at the count or at a missing or undecodable
        // "userkey0".
        EXPECT_EQ(KeySafeUserRing_Import(row.text, &ring), row.error) << row.text;
    }
}

}  // namespace
