#include "lib/crypto/testing/cryptoTest.h"
#include "lib/dict/dictionary.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

TEST(ExtractCipher, FindsThatOfThePassphrases) {
    struct User {
        const char* passphrase;  // null for a bare key
        const char* cipher;
    };
    const struct {
        std::vector<User> users;
        KeyLocatorError error;
        const char* cipher;
    } cases[] = {
        {{}, KeyLocatorError::Unknown, ""},  // not encrypted
        {{{nullptr, "AES-128"}}, KeyLocatorError::CryptoFailed, ""},
        {{{nullptr, "AES-256"}, {"one", "AES-256"}, {"two", "AES-256"}},
         KeyLocatorError::Success,
         "AES-256"},
    };
    const TestDirectory directory;
    const std::string path = directory.Path("machine.qev");
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        KeySafeUserRing ring;
        for (const User& user : c.users) {
            if (user.passphrase != nullptr) {
                ASSERT_EQ(
                    KeySafeUserRing_AddPassphrase(&ring, user.passphrase, user.cipher, nullptr),
                    KeySafeError::Success);
            } else {
                std::unique_ptr<CryptoKey> key;
                ASSERT_EQ(CryptoKey_Generate(Cipher(user.cipher), &key), CryptoError::Success);
                KeySafeUserRing_AddKey(&ring, std::move(key));
            }
        }
        const DictionaryPtr dictionary = Dictionary_Create();
        Dictionary_SetString(dictionary.get(), "Machine", "displayName");
        if (!c.users.empty()) {
            ASSERT_TRUE(Dictionary_Rekey(dictionary.get(), &ring));
        }
        ASSERT_TRUE(Dictionary_Write(dictionary.get(), path));

        std::string cipher = "old";
        EXPECT_EQ(KeyLocator_ExtractCipherFromConfigFile(path, &cipher), c.error);
        EXPECT_EQ(cipher, c.cipher);
    }
}

}  // namespace
