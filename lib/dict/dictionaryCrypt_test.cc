// Encrypted dictionaries.
#include <gtest/gtest.h>

#include <fstream>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionarySeal.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msgList.h"

namespace {

KeySafeUserRing MakeRing(uint8_t seed) {
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    EXPECT_EQ(CryptoCipher_FromString("AES-128", &cipher), CryptoError::Success);
    EXPECT_EQ(CryptoKey_Create(cipher, std::vector<uint8_t>(16, seed), &key), CryptoError::Success);
    KeySafeUserRing ring;
    KeySafeUserRing_AddKey(&ring, std::move(key));
    return ring;
}
const KeySafeUserRing kUsers = MakeRing(1);
const KeySafeUserRing kOthers = MakeRing(2);
const KeySafeUserRing kNobody;

DictionaryPtr Parse(const std::string& text) {
    DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_LoadFromBufferEnc(dict.get(), text, DictionaryKeep::Nothing,
                                             UnicodeEncoding::Utf8));
    return dict;
}

std::string Written(Dictionary* dict, DictionaryEncrypt encrypt = DictionaryEncrypt::Yes) {
    std::string text;
    EXPECT_TRUE(Dictionary_WriteToBuffer(dict, encrypt, &text));
    return text;
}

// Sealing draws a new vector each time: what is written is compared in the clear.
std::string Unsealed(Dictionary* dict) { return Written(dict, DictionaryEncrypt::No); }

}  // namespace

TEST(DictionaryCrypt, SealsAndUnlocks) {
    const DictionaryPtr dict = Parse("# note\ndisplayName = \"vm\"\nmemsize = 512\n");
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), &kUsers));
    Dictionary_SetStringPlain(dict.get(), "vm", "displayName");
    Dictionary_SetString(dict.get(), "s3cret", "password");
    const std::string text = Written(dict.get());
    EXPECT_TRUE(
        text.starts_with("# note\n.encoding = \"UTF-8\"\ndisplayName = \"vm\"\n"
                         "encryption.keySafe = \"zorvan:key/list/(pair/(null/"))
        << text;
    EXPECT_NE(text.find("\nencryption.data = \""), std::string::npos);
    EXPECT_EQ(text.find("s3cret"), std::string::npos);

    const DictionaryPtr locked = Parse(text);
    EXPECT_TRUE(Dictionary_IsEncrypted(locked.get()));
    for (const KeySafeUserRing* ring : {(const KeySafeUserRing*)nullptr, &kNobody, &kOthers}) {
        MsgList messages;
        EXPECT_FALSE(Dictionary_Unlock(locked.get(), nullptr, ring, &messages));
        EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.unlock.noKey");
    }
    KeySafe keySafe;
    EXPECT_EQ(Dictionary_GetKeySafe(locked.get()), nullptr);
    ASSERT_TRUE(Dictionary_CloneKeySafe(locked.get(), &keySafe));
    EXPECT_EQ(KeySafe_Unlock(nullptr, &keySafe, &kUsers), KeySafeError::Success);
    ASSERT_TRUE(Dictionary_Unlock(locked.get(), nullptr, &kUsers, nullptr));
    EXPECT_EQ(Dictionary_GetInt32(locked.get(), 0, "memsize"), 512);
    EXPECT_EQ(Dictionary_GetStringEncrypted(locked.get(), nullptr, "password"), "s3cret");
    // A section answers only for its own names.
    EXPECT_EQ(Dictionary_GetStringPlain(locked.get(), nullptr, "password"), std::nullopt);
    EXPECT_EQ(Dictionary_GetString(locked.get(), nullptr, "displayName"), std::nullopt);
    EXPECT_EQ(Dictionary_GetStringPlain(locked.get(), nullptr, "displayName"), "vm");
    EXPECT_FALSE(Dictionary_IsModified(locked.get()));
    const std::string lines =
        "# note\n.encoding = \"UTF-8\"\ndisplayName = \"vm\"\nmemsize = \"512\"\n"
        "password = \"s3cret\"\n";
    EXPECT_EQ(Unsealed(locked.get()), lines);

    const DictionaryPtr clone = Parse(Written(Dictionary_Clone(locked.get()).get()));
    ASSERT_TRUE(Dictionary_Unlock(clone.get(), nullptr, &kUsers, nullptr));
    EXPECT_EQ(Unsealed(clone.get()), lines);

    ASSERT_TRUE(Dictionary_Rekey(locked.get(), &kOthers));
    const DictionaryPtr rekeyed = Parse(Written(locked.get()));
    EXPECT_FALSE(Dictionary_Unlock(rekeyed.get(), nullptr, &kUsers, nullptr));
    EXPECT_TRUE(Dictionary_Unlock(rekeyed.get(), nullptr, &kOthers, nullptr));
    // Nobody could ever open that: the old seal stays.
    EXPECT_FALSE(Dictionary_Rekey(locked.get(), &kNobody));
    EXPECT_NE(Written(locked.get()).find("encryption.data"), std::string::npos);

    ASSERT_TRUE(Dictionary_Rekey(locked.get(), nullptr));
    EXPECT_EQ(Dictionary_GetString(locked.get(), nullptr, "password"), "s3cret");
    EXPECT_EQ(Written(locked.get()).find("encryption."), std::string::npos);
}

// Queries convert values in memory. The sealed text goes on to say what it said.
TEST(DictionaryCrypt, KeepsTheWordsOfSealedValues) {
    const std::string lines = "a = \"0x10\"\nb = \"yes\"\nc = \"lots\"\nd = \"0.12345678901234\"\n";
    const DictionaryPtr dict = Parse(lines);
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), &kUsers));
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 0, "a"), 16);
    EXPECT_TRUE(Dictionary_GetBool(dict.get(), false, "b"));
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 5, "c"), 5);
    EXPECT_EQ(Dictionary_GetDouble(dict.get(), 0, "d"), 0.12345678901234);
    EXPECT_EQ(Unsealed(dict.get()), ".encoding = \"UTF-8\"\n" + lines);
    EXPECT_EQ(Unsealed(Dictionary_Clone(dict.get()).get()), ".encoding = \"UTF-8\"\n" + lines);
}

// A file that was edited while it became plain doesn't get its old sealed section back.
TEST(DictionaryCrypt, LeavesNoSealedSectionBehind) {
    const TestDirectory directory;
    const std::string path = directory.Path("vm.qev");
    const DictionaryPtr dict = Parse("a = 1\n");
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), &kUsers));
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path, nullptr));
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), nullptr));
    std::ofstream(path, std::ios::app) << "b = 2\n";
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path, nullptr));
    const DictionaryPtr read = Dictionary_Create();
    ASSERT_TRUE(Dictionary_LoadUTF8(read.get(), path.c_str(), nullptr));
    EXPECT_FALSE(Dictionary_IsEncrypted(read.get()));
    EXPECT_EQ(Unsealed(read.get()), ".encoding = \"UTF-8\"\nb = 2\na = \"1\"\n");
}

// Somebody has cut the sealed section out of the file: new secrets are sealed all the same.
TEST(DictionaryCrypt, StaysEncryptedWithoutData) {
    const DictionaryPtr source = Parse("");
    ASSERT_TRUE(Dictionary_Rekey(source.get(), &kUsers));
    const std::string sealed = Written(source.get());
    const DictionaryPtr dict = Parse(sealed.substr(0, sealed.find("encryption.data")) + "a = 1\n");
    ASSERT_TRUE(Dictionary_Unlock(dict.get(), nullptr, &kUsers, nullptr));
    EXPECT_TRUE(Dictionary_IsEncrypted(dict.get()));
    Dictionary_SetString(dict.get(), "s3cret", "password");
    EXPECT_EQ(Written(dict.get()).find("s3cret"), std::string::npos);
    EXPECT_NE(Written(dict.get()).find("encryption.data"), std::string::npos);
}

TEST(DictionaryCrypt, WritesToTheSectionThatTheFileChooses) {
    const DictionaryPtr source = Parse("");
    ASSERT_TRUE(Dictionary_Rekey(source.get(), &kUsers));
    Dictionary_SetStringEncrypted(source.get(), "plain", "encryption.unspecified.default");
    const DictionaryPtr dict = Parse(Written(source.get()));
    ASSERT_TRUE(Dictionary_Unlock(dict.get(), nullptr, &kUsers, nullptr));
    Dictionary_SetString(dict.get(), "x", "open");
    Dictionary_SetStringEncrypted(dict.get(), "y", "closed");
    EXPECT_NE(Written(dict.get()).find("open = \"x\"\n"), std::string::npos);
    EXPECT_EQ(Written(dict.get()).find("closed"), std::string::npos);
}

TEST(DictionaryCrypt, RefusesWhatDoesNotFit) {
    const DictionaryPtr source = Parse("");
    ASSERT_TRUE(Dictionary_Rekey(source.get(), &kUsers));
    Dictionary_SetString(source.get(), "1", "a");
    const std::string sealed = Written(source.get());
    const size_t data = sealed.find("encryption.data");
    const struct {
        std::string text;
        const char* message;
    } rows[] = {
        {"A = 2\n" + sealed, "msg.dictionary.conflicted.encryption"},
        {"encryption.keySafe = other\n", "msg.dictionary.unlock.keySafe"},
        {sealed.substr(0, data) + "encryption.data = \"*\"\n", "msg.dictionary.unlock.base64Fail"},
        {sealed.substr(0, data) + "encryption.data = \"AAAA\"\n",
         "msg.dictionary.unlock.decryptFail"},
    };
    for (const auto& row : rows) {
        const DictionaryPtr dict = Parse(row.text);
        MsgList messages;
        EXPECT_FALSE(Dictionary_Unlock(dict.get(), nullptr, &kUsers, &messages));
        EXPECT_STREQ(MsgList_GetMsgID(messages), row.message);
        // Still locked: written back, the file says what it said.
        EXPECT_EQ(Written(dict.get()), Written(Parse(row.text).get()));
    }
    EXPECT_TRUE(Dictionary_Unlock(Parse("a = 1\n").get(), nullptr, nullptr, nullptr));
}
