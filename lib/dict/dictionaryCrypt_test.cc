// Encrypted dictionaries, with a key safe that only turns bits.
#include <gtest/gtest.h>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionarySeal.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msgList.h"

namespace {

bool canClone = true;

std::string Turn(std::string_view text) {
    std::string turned(text);
    for (char& c : turned) {
        c = static_cast<char>(~c);
    }
    return turned;
}

class TurningSeal : public DictionarySeal {
  public:
    std::unique_ptr<DictionarySeal> Clone() const override {
        return canClone ? std::make_unique<TurningSeal>() : nullptr;
    }
    std::optional<std::string> ExportKeySafe() const override { return "safe"; }
    std::optional<std::string> Encrypt(std::string_view plain) const override {
        return Turn(plain);
    }
    std::optional<std::string> Decrypt(std::string_view sealed, MsgList*) const override {
        return Turn(sealed);
    }
};

KeySafeUserRing* const kRing = reinterpret_cast<KeySafeUserRing*>(1);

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

}  // namespace

std::unique_ptr<DictionarySeal> DictionarySeal_Open(const std::string& keySafe, KeyLocatorState*,
                                                    const KeySafeUserRing* ring,
                                                    DictionarySealError* error, std::string* text) {
    *error = keySafe != "safe" ? DictionarySealError::Failed
             : ring == nullptr ? DictionarySealError::NoKey
                               : DictionarySealError::None;
    *text = "broken";
    return *error == DictionarySealError::None ? std::make_unique<TurningSeal>() : nullptr;
}

std::unique_ptr<DictionarySeal> DictionarySeal_Create(const KeySafeUserRing*) {
    return std::make_unique<TurningSeal>();
}

TEST(DictionaryCrypt, SealsAndUnlocks) {
    const DictionaryPtr dict = Parse("# note\ndisplayName = \"vm\"\nmemsize = 512\n");
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), kRing));
    Dictionary_SetStringPlain(dict.get(), "vm", "displayName");
    Dictionary_SetString(dict.get(), "s3cret", "password");
    const std::string text = Written(dict.get());
    EXPECT_TRUE(
        text.starts_with("# note\n.encoding = \"UTF-8\"\ndisplayName = \"vm\"\n"
                         "encryption.keySafe = \"safe\"\nencryption.data = \""))
        << text;
    EXPECT_EQ(text.find("s3cret"), std::string::npos);

    const DictionaryPtr locked = Parse(text);
    EXPECT_TRUE(Dictionary_IsEncrypted(locked.get()));
    MsgList messages;
    EXPECT_FALSE(Dictionary_Unlock(locked.get(), nullptr, nullptr, &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.unlock.noKey");
    ASSERT_TRUE(Dictionary_Unlock(locked.get(), nullptr, kRing, nullptr));
    EXPECT_EQ(Dictionary_GetInt32(locked.get(), 0, "memsize"), 512);
    EXPECT_EQ(Dictionary_GetStringEncrypted(locked.get(), nullptr, "password"), "s3cret");
    // A section answers only for its own names.
    EXPECT_EQ(Dictionary_GetStringPlain(locked.get(), nullptr, "password"), std::nullopt);
    EXPECT_EQ(Dictionary_GetString(locked.get(), nullptr, "displayName"), std::nullopt);
    EXPECT_EQ(Dictionary_GetStringPlain(locked.get(), nullptr, "displayName"), "vm");
    EXPECT_FALSE(Dictionary_IsModified(locked.get()));
    EXPECT_EQ(Written(locked.get()), text);

    EXPECT_EQ(Written(locked.get(), DictionaryEncrypt::No),
              "# note\n.encoding = \"UTF-8\"\ndisplayName = \"vm\"\nmemsize = \"512\"\n"
              "password = \"s3cret\"\n");
    const DictionaryPtr clone = Dictionary_Clone(locked.get());
    EXPECT_EQ(Written(clone.get()), text);
    canClone = false;
    EXPECT_EQ(Dictionary_Clone(locked.get()), nullptr);
    canClone = true;
    ASSERT_TRUE(Dictionary_Rekey(locked.get(), nullptr));
    EXPECT_EQ(Dictionary_GetString(locked.get(), nullptr, "password"), "s3cret");
    EXPECT_EQ(Written(locked.get()).find("encryption."), std::string::npos);
}

// Somebody has cut the sealed section out of the file: new secrets are sealed all the same.
TEST(DictionaryCrypt, StaysEncryptedWithoutData) {
    const DictionaryPtr dict = Parse("a = 1\nencryption.keySafe = safe\n");
    ASSERT_TRUE(Dictionary_Unlock(dict.get(), nullptr, kRing, nullptr));
    EXPECT_TRUE(Dictionary_IsEncrypted(dict.get()));
    Dictionary_SetString(dict.get(), "s3cret", "password");
    EXPECT_EQ(Written(dict.get()).find("s3cret"), std::string::npos);
    EXPECT_NE(Written(dict.get()).find("encryption.data"), std::string::npos);
}

TEST(DictionaryCrypt, WritesToTheSectionThatTheFileChooses) {
    const DictionaryPtr source = Parse("");
    ASSERT_TRUE(Dictionary_Rekey(source.get(), kRing));
    Dictionary_SetStringEncrypted(source.get(), "plain", "encryption.unspecified.default");
    const DictionaryPtr dict = Parse(Written(source.get()));
    ASSERT_TRUE(Dictionary_Unlock(dict.get(), nullptr, kRing, nullptr));
    Dictionary_SetString(dict.get(), "x", "open");
    Dictionary_SetStringEncrypted(dict.get(), "y", "closed");
    EXPECT_NE(Written(dict.get()).find("open = \"x\"\n"), std::string::npos);
    EXPECT_EQ(Written(dict.get()).find("closed"), std::string::npos);
}

TEST(DictionaryCrypt, RefusesWhatDoesNotFit) {
    const DictionaryPtr source = Parse("");
    ASSERT_TRUE(Dictionary_Rekey(source.get(), kRing));
    Dictionary_SetString(source.get(), "1", "a");
    const std::string sealed = Written(source.get());
    const struct {
        std::string text;
        const char* message;
    } rows[] = {
        {"A = 2\n" + sealed, "msg.dictionary.conflicted.encryption"},
        {"encryption.keySafe = other\n", "msg.dictionary.unlock.keySafe"},
        {"encryption.keySafe = safe\nencryption.data = \"*\"\n",
         "msg.dictionary.unlock.base64Fail"},
    };
    for (const auto& row : rows) {
        const DictionaryPtr dict = Parse(row.text);
        MsgList messages;
        EXPECT_FALSE(Dictionary_Unlock(dict.get(), nullptr, kRing, &messages));
        EXPECT_STREQ(MsgList_GetMsgID(messages), row.message);
    }
    EXPECT_TRUE(Dictionary_Unlock(Parse("a = 1\n").get(), nullptr, nullptr, nullptr));
}
