#include "lib/dict/dictionary.h"

#include <gtest/gtest.h>

#include "lib/unicode/unicode.h"
#include "lib/user/msgList.h"

namespace {

DictionaryPtr Parse(const std::string& text) {
    DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_LoadFromBufferEnc(dict.get(), text, DictionaryKeep::Nothing,
                                             UnicodeEncoding::Utf8));
    return dict;
}

std::string Written(Dictionary* dict) {
    std::string text;
    EXPECT_TRUE(Dictionary_WriteToBuffer(dict, DictionaryEncrypt::Yes, &text));
    return text;
}

// The id of the only message that a query adds, or "".
std::string MessageOf(Dictionary* dict, const DictionaryValue& defaultValue, const char* name,
                      DictionaryValue* value) {
    MsgList messages;
    *value = DictionaryGetEx(dict, defaultValue, CfgSection::Current, name, &messages);
    return MsgList_HasMsg(messages) ? MsgList_GetMsgID(messages) : "";
}

}  // namespace

TEST(Dictionary, ConvertsNumbers) {
    const auto i32 = DictionaryValue::Int32(7);
    const auto i64 = DictionaryValue::Int64(7);
    const auto tri = DictionaryValue::TriState(-1);
    const auto boolean = DictionaryValue::Bool(false);
    const struct {
        const char* text;
        DictionaryValue defaultValue;
        int64_t expected;
        const char* message;
    } rows[] = {
        {"", boolean, 1, ""},
        {"On", boolean, 1, ""},
        {"0", boolean, 0, ""},
        {"2", boolean, 0, "msg.dictionary.notBoolean"},
        {"0x10", i32, 16, ""},
        {"010", i32, 8, ""},
        {"4294967295", i32, -1, ""},
        {"", i32, 0, ""},
        {"12abc", i32, 7, "msg.dictionary.notInteger"},
        {"99999999999999999999", i32, 7, "msg.dictionary.integerOutOfRange"},
        {"18446744073709551615", i64, -1, ""},
        {"-9223372036854775808", i64, INT64_MIN, ""},
        {"99999999999999999999", i64, 7, "msg.dictionary.integer64OutOfRange"},
        {"0x", i64, 7, "msg.dictionary.notInteger64"},
        {"Auto", tri, -1, ""},
        {"yes", tri, 1, ""},
        {"perhaps", tri, -1, "msg.dictionary.notTristate"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        const DictionaryPtr dict = Parse("a = \"" + std::string(row.text) + "\"\n");
        DictionaryValue value;
        EXPECT_EQ(MessageOf(dict.get(), row.defaultValue, "A", &value), row.message);
        EXPECT_EQ(value.number, row.expected);
        // Converted once: no second message, no change.
        EXPECT_EQ(MessageOf(dict.get(), row.defaultValue, "A", &value), "");
        EXPECT_EQ(value.number, row.expected);
        EXPECT_FALSE(Dictionary_IsModified(dict.get()));
    }
}

TEST(Dictionary, ConvertsDoubles) {
    const struct {
        const char* text;
        double expected;
        const char* message;
    } rows[] = {
        {"1.5", 1.5, ""},
        {"", 0, ""},
        {"1,5", 2, "msg.dictionary.notFloat"},
        {"1e999", 2, "msg.dictionary.doubleOutOfRange"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        const DictionaryPtr dict = Parse("a = \"" + std::string(row.text) + "\"\n");
        DictionaryValue value;
        EXPECT_EQ(MessageOf(dict.get(), DictionaryValue::Double(2), "a", &value), row.message);
        EXPECT_EQ(value.real, row.expected);
    }
}

TEST(Dictionary, RecordsDefaultsButNeverWritesThem) {
    const DictionaryPtr dict = Parse("");
    EXPECT_FALSE(Dictionary_GetBool(dict.get(), false, "b"));
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 0, "zero"), 0);
    EXPECT_EQ(Dictionary_GetString(dict.get(), nullptr, "null"), std::nullopt);
    for (const char* name : {"b", "zero", "null"}) {
        EXPECT_FALSE(Dictionary_IsDefined(dict.get(), name)) << name;
    }
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 5, "n%d", 1), 5);
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 7, "N1"), 5);
    EXPECT_TRUE(Dictionary_IsDefined(dict.get(), "n1"));
    EXPECT_TRUE(Dictionary_NotSet(dict.get(), "n1"));
    EXPECT_EQ(Dictionary_CountSet(dict.get()), 0);
    EXPECT_TRUE(Dictionary_Unset(dict.get(), "n1"));
    EXPECT_FALSE(Dictionary_IsModified(dict.get()));
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 7, "n1"), 7);
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\n");

    Dictionary_Touch(dict.get(), "n1");
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\nn1 = \"7\"\n");
}

// Whoever wrote the file finds everything as it was, but for the values that changed.
TEST(Dictionary, KeepsLinesAsWritten) {
    const DictionaryPtr dict = Parse(
        "#!/usr/bin/qev\n# note\n\n  Memsize=512   # MB\nsound.present = yes\nb = 'x'\n"
        "\t# end\ngone = 1\nd=0.1\ni=1\n");
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 32, "memsize"), 512);
    Dictionary_SetInt32(dict.get(), 512, "memSize");
    Dictionary_SetBool(dict.get(), true, "sound.present");
    Dictionary_SetString(dict.get(), "'x'", "b");
    Dictionary_SetText(dict.get(), "0x1", "i");
    EXPECT_TRUE(Dictionary_IsModified(dict.get()));  // untyped text is compared as text
    EXPECT_TRUE(Dictionary_Unset(dict.get(), "GONE"));
    Dictionary_SetDouble(dict.get(), 2.0 / 3, "D");
    Dictionary_SetString(dict.get(), "new \"one\"\n", "z");
    EXPECT_EQ(Written(dict.get()),
              "#!/usr/bin/qev\n# note\n.encoding = \"UTF-8\"\n\n  Memsize=512   # MB\n"
              "sound.present = yes\nb = 'x'\n\t# end\nd = \"0.666666667\"\ni = \"0x1\"\n"
              "z = \"new |22one|22|0A\"\n");
}

TEST(Dictionary, TellsChangesFromRepetitions) {
    const struct {
        const char* what;
        void (*change)(Dictionary*);
        bool modified;
    } rows[] = {
        {"same text", [](Dictionary* d) { Dictionary_SetText(d, "1", "a"); }, false},
        {"same number", [](Dictionary* d) { Dictionary_SetInt32(d, 1, "a"); }, false},
        {"same truth", [](Dictionary* d) { Dictionary_SetBool(d, true, "a"); }, false},
        {"null for empty", [](Dictionary* d) { Dictionary_SetString(d, nullptr, "e"); }, false},
        {"other number", [](Dictionary* d) { Dictionary_SetInt32(d, 2, "a"); }, true},
        {"text that doesn't convert", [](Dictionary* d) { Dictionary_SetInt32(d, 0, "t"); }, true},
        {"default for such a text",
         [](Dictionary* d) { Dictionary_SetInt32(d, Dictionary_GetInt32(d, 5, "t"), "t"); }, true},
        {"nothing there", [](Dictionary* d) { Dictionary_Unset(d, "x"); }, false},
        {"removed", [](Dictionary* d) { Dictionary_Unset(d, "a"); }, true},
        {"by prefix", [](Dictionary* d) { Dictionary_UnsetByPrefix(d, "A"); }, true},
        {"touched", [](Dictionary* d) { Dictionary_Touch(d, "a"); }, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const DictionaryPtr dict = Parse("a = 1\ne = \nt = text\n");
        row.change(dict.get());
        EXPECT_EQ(Dictionary_IsModified(dict.get()), row.modified);
    }
}

// Untyped text over a typed value takes that type, or changes nothing.
TEST(Dictionary, ReadsTextInTheTypeOfItsName) {
    const DictionaryPtr dict = Parse("n = 1\n");
    Dictionary_GetInt32(dict.get(), 0, "n");
    EXPECT_TRUE(Dictionary_SetFromString(dict.get(), "n=0x20", nullptr));
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 0, "n"), 32);
    MsgList messages;
    EXPECT_FALSE(Dictionary_SetFromString(dict.get(), "n=many", &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.notInteger");
    EXPECT_EQ(Dictionary_GetAsString(dict.get(), "n"), "32");
}

// Each of them would leave a file that can't be loaded, or that says something else.
TEST(Dictionary, RefusesWhatNoFileCanHold) {
    const DictionaryPtr dict = Dictionary_Create();
    for (const char* name : {"", "a b", "a\tb", "a\nb", "a\rb", "a#b", "\xC3\xA9", ".encoding"}) {
        SCOPED_TRACE(name);
        MsgList messages;
        EXPECT_FALSE(
            Dictionary_SetFromString(dict.get(), std::string(name) + "=evil = 1", &messages));
        EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.badName");
        EXPECT_EQ(Dictionary_GetInt32(dict.get(), 5, "%s", name), 5);
        Dictionary_Touch(dict.get(), name);
    }
    MsgList messages;
    EXPECT_FALSE(Dictionary_SetFromString(dict.get(), "a=\xE9", &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.badEncodedInputNoFile");
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\n");
}

// A value that the file's encoding lacks brings the whole file to UTF-8.
TEST(Dictionary, ConvertsLinesWithTheirComments) {
    const DictionaryPtr dict = Parse(
        ".encoding = \"windows-1252\"\n# caf\xE9\na = 1  # one\nb=\"\xE9\"   # \xE9\n"
        "c = \"|E9\"\n");
    EXPECT_EQ(Dictionary_GetString(dict.get(), nullptr, "c"), "\u00E9");
    Dictionary_SetString(dict.get(), "\u00FC", "d");
    EXPECT_EQ(Written(dict.get()),
              "# caf\xE9\n.encoding = \"windows-1252\"\na = 1  # one\nb=\"\xE9\"   # \xE9\n"
              "c = \"|E9\"\nd = \"\xFC\"\n");
    Dictionary_SetString(dict.get(), "\u4E2D", "d");
    EXPECT_EQ(Written(dict.get()),
              "# caf\u00E9\n.encoding = \"UTF-8\"\na = 1  # one\nb=\"\u00E9\"   # \u00E9\n"
              "c = \"\u00E9\"\nd = \"\u4E2D\"\n");
}

TEST(Dictionary, ReadsBackWhatItWritesInEveryEncoding) {
    for (const std::string encoding : {"windows-1252", "Shift_JIS", "UTF-16"}) {
        SCOPED_TRACE(encoding);
        const DictionaryPtr dict = Parse(".encoding = \"" + encoding + "\"\n");
        Dictionary_SetString(dict.get(), "C:\\x", "path");
        Dictionary_SetInt32(dict.get(), 12, "number");
        const DictionaryPtr read = Parse(Written(dict.get()));
        EXPECT_EQ(Dictionary_GetString(read.get(), nullptr, "path"), "C:\\x");
        EXPECT_EQ(Dictionary_GetInt32(read.get(), 0, "number"), 12);
    }
}

TEST(Dictionary, AddsOnlyNewNames) {
    const DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_AddFromString(dict.get(), "a=1=2", nullptr));
    EXPECT_TRUE(Dictionary_AddFromString(dict.get(), "b", nullptr));
    MsgList messages;
    EXPECT_FALSE(Dictionary_AddFromString(dict.get(), "A=3", &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.alreadyDefined.string");
    EXPECT_EQ(Dictionary_GetString(dict.get(), nullptr, "a"), "1=2");
    EXPECT_EQ(Dictionary_GetString(dict.get(), nullptr, "b"), "");
}

TEST(Dictionary, ChoosesWords) {
    const char* const words[] = {"disk", "cdrom", nullptr};
    const DictionaryPtr dict = Parse("a = CDROM\nb = tape\n");
    EXPECT_EQ(Dictionary_GetEnum(dict.get(), "disk", words, "a"), "cdrom");
    EXPECT_EQ(Dictionary_GetEnum(dict.get(), "disk", words, "none"), "disk");
    EXPECT_EQ(Dictionary_GetEnum(dict.get(), nullptr, words, "other"), std::nullopt);
    for (const char* defaultValue : {"disk", static_cast<const char*>(nullptr)}) {
        MsgList messages;
        EXPECT_EQ(DictionaryGetEnum(dict.get(), defaultValue, words, "b", &messages),
                  DictionaryValue::Optional(defaultValue));
        EXPECT_STREQ(MsgList_GetMsgID(messages), defaultValue != nullptr
                                                     ? "msg.dictionary.notEnum"
                                                     : "msg.dictionary.notEnumAndNoDefault");
    }
}

TEST(Dictionary, KnowsSecretNames) {
    for (const char* name :
         {"dataFileKey", "ANCESTORdataFileKeys", "oldNewDataFileKey", "annotation",
          "guestinfo.password", "RemoteDisplay.vnc.key", "remotedisplay.vnc.password",
          "keySafe.exportPassword", "encryption.obfuscationKey"}) {
        EXPECT_TRUE(Dictionary_IsSecretName(name)) << name;
    }
    for (const char* name :
         {"memsize", ".key", "monkey", "guestOS", "annotation2", "qev.onpoweron0.key"}) {
        EXPECT_FALSE(Dictionary_IsSecretName(name)) << name;
    }
}

TEST(Dictionary, IteratesInOrder) {
    const DictionaryPtr dict = Parse("b = yes\nA = 1\n");
    Dictionary_GetBool(dict.get(), false, "b");
    Dictionary_GetString(dict.get(), "d", "c");
    std::string seen;
    const auto visit = [&seen](const std::string& name, const std::string& text, int index) {
        seen += std::to_string(index) + name + text + ' ';
        return index < 2;
    };
    EXPECT_EQ(Dictionary_Iterate(dict.get(), visit, false), 2);
    EXPECT_EQ(Dictionary_Iterate(dict.get(), visit, true), 3);
    EXPECT_EQ(seen, "0bTRUE 1A1 0bTRUE 1A1 2cd ");
}

// Thousands of names, so that the index grows and names share buckets.
TEST(Dictionary, FindsEveryName) {
    const DictionaryPtr dict = Dictionary_Create();
    for (int i = 0; i < 5000; i++) {
        Dictionary_SetInt32(dict.get(), i, "scsi%d:%d.Present", i / 16, i % 16);
    }
    for (int i = 0; i < 5000; i += 2) {
        EXPECT_TRUE(Dictionary_UnsetF(dict.get(), "SCSI%d:%d.present", i / 16, i % 16));
    }
    for (int i = 0; i < 5000; i++) {
        EXPECT_EQ(Dictionary_GetInt32(dict.get(), -1, "scsi%d:%d.present", i / 16, i % 16),
                  i % 2 == 0 ? -1 : i);
    }
}
