/*
 * Checks the text form from both ends: a table of texts with the entries they must give, the exact
 * text written for a small dictionary, and a round trip of all 256 byte values through both forms.
 * The typed getters then run on one parsed dictionary, including what they leave in their outputs
 * on failure. Dictionaries are compared as vectors of pairs, so the order of entries counts as
 * much as their content.
 */
#include "lib/crypto/cryptoDict.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Pairs = std::vector<std::pair<std::string, std::string>>;

Pairs PairsOf(const CryptoDict& dict) {
    Pairs pairs;
    for (const auto& [name, value] : dict.entries) {
        pairs.emplace_back(std::string_view(name), std::string_view(value));
    }
    return pairs;
}

TEST(CryptoDict, Reads) {
    const struct {
        std::string text;
        // The row with the zero byte gives its length of 2 explicitly, since a string made from
        // the bare literal would end before that byte.
        Pairs pairs;
    } kCases[] = {
        {"", {}},
        {":::", {}},
        {"a=1\r\n\nb=2", {{"a", "1"}, {"b", "2"}}},
        {"a=1:b=2\n", {{"a", "1"}, {"b", "2"}}},
        {"a=1:a=2:b=3:A=4", {{"a", "2"}, {"b", "3"}, {"A", "4"}}},
        {"b=1:a=2:c=3:a=4:b=5:a=6:d=7", {{"b", "5"}, {"a", "6"}, {"c", "3"}, {"d", "7"}}},
        {"a:b=:=c:d=e=f", {{"a", ""}, {"b", ""}, {"", "c"}, {"d", "e=f"}}},
        {"a=50%:b=%4:c=%4A%4a:d=%zz:%3d=x",
         {{"a", "50%"}, {"b", "%4"}, {"c", "JJ"}, {"d", "%zz"}, {"=", "x"}}},
        {"a=%00b", {{"a", std::string("\0b", 2)}}},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(PairsOf(CryptoDict_FromText(c.text)), c.pairs) << c.text;
    }
}

TEST(CryptoDict, Writes) {
    CryptoDict dict;
    EXPECT_EQ(CryptoDict_Write(dict, CryptoDictForm::SingleLine), "");
    CryptoDict_Set(&dict, "a", "old");
    CryptoDict_Set(&dict, "b", "");
    // Has to replace "old" and still be written ahead of "b", which was set in between.
    CryptoDict_Set(&dict, "a", "x=y:z");
    EXPECT_EQ(CryptoDict_Write(dict, CryptoDictForm::SingleLine), "a=x%3dy%3az:b=");
    EXPECT_EQ(CryptoDict_Write(dict, CryptoDictForm::MultiLine), "a=x%3dy%3az\nb=\n");

    std::string everything;
    // The counter is an int because a char can't reach 256, and the loop wouldn't end.
    for (int c = 0; c < 256; c++) {
        everything.push_back(static_cast<char>(c));
    }
    // Used as name and value alike, so separators, "%" and the zero byte have to survive on both
    // sides of the "=".
    CryptoDict_Set(&dict, everything, everything);
    for (CryptoDictForm form : {CryptoDictForm::SingleLine, CryptoDictForm::MultiLine}) {
        EXPECT_EQ(PairsOf(CryptoDict_FromText(CryptoDict_Write(dict, form))), PairsOf(dict));
    }
}

TEST(CryptoDict, TypedValues) {
    const CryptoDict dict = CryptoDict_FromText(
        "hex=0x10:rest=12ab:negative=-1:huge=99999999999999999999:empty=:"
        "octal=020:bytes=AQID:notBytes=A*");
    const struct {
        const char* name;
        CryptoError error;
        uint64_t value;
    } kNumbers[] = {
        {"hex", CryptoError::Success, 16},      {"octal", CryptoError::Success, 16},
        {"rest", CryptoError::Failed, 0},       {"negative", CryptoError::Failed, 0},
        {"huge", CryptoError::Failed, 0},       {"empty", CryptoError::Failed, 0},
        {"none", CryptoError::NameNotFound, 0},
    };
    for (const auto& c : kNumbers) {
        // Starts at a value that no row expects, so a 0 after a failure shows that the getter
        // wrote it.
        uint64_t value = 99;
        EXPECT_EQ(CryptoDict_GetUint(dict, c.name, &value), c.error) << c.name;
        EXPECT_EQ(value, c.value) << c.name;
    }
    SecretBytes bytes;
    EXPECT_EQ(CryptoDict_GetBase64(dict, "bytes", &bytes), CryptoError::Success);
    // Four Base64 characters carry three bytes: "AQID" is 1, 2, 3.
    EXPECT_EQ(bytes, (SecretBytes{1, 2, 3}));
    EXPECT_EQ(CryptoDict_GetBase64(dict, "notBytes", &bytes), CryptoError::Failed);
    // `bytes` still held the three bytes of the call before, so this shows that a failure empties
    // it.
    EXPECT_EQ(bytes, SecretBytes());
    EXPECT_EQ(CryptoDict_GetBase64(dict, "none", &bytes), CryptoError::NameNotFound);
    // A name with an empty value and a missing name have to stay distinct.
    EXPECT_EQ(CryptoDict_Get(dict, "empty"), "");
    EXPECT_EQ(CryptoDict_Get(dict, "none"), std::nullopt);
}

}  // namespace
