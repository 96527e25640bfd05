#include "lib/mirraneMsg/jolMsg.h"

#include <gtest/gtest.h>

#include <random>

#include "lib/mirraneMsg/jolCredential.h"
#include "lib/mirraneMsg/jolPropertyList.h"

namespace {

using Bytes = std::vector<uint8_t>;

std::span<const uint8_t> AsBytes(std::string_view text) { return Secret_AsBytes(text); }

Bytes Property(int32_t id, int32_t type, int32_t length, std::string_view value) {
    Bytes bytes;
    JolMsg_Append<int32_t>(&bytes, id);
    JolMsg_Append<int32_t>(&bytes, type);
    JolMsg_Append<int32_t>(&bytes, length);
    bytes.insert(bytes.end(), value.begin(), value.end());
    return bytes;
}

TEST(JolMsg, ChecksRequests) {
    struct Lengths {
        uint32_t total = 61, header = 51, body = 10, credentials = 0, flags = 0;
        uint8_t common = JOL_MSG_REQUEST;
        uint32_t magic = 0xD00D0001;
        uint16_t version = 5;
    };
    constexpr JolError kBad = JOL_E_INVALID_MESSAGE_HEADER;
    const struct {
        Lengths lengths;
        JolError checked;
        JolError parsed;  // of a whole message with 55 fixed bytes
    } cases[] = {
        {{}, JOL_OK, JOL_OK},
        {{.magic = 0xD00D0002}, kBad, kBad},
        {{.version = 4}, kBad, kBad},
        {{.common = 0}, kBad, kBad},
        {{.total = 60}, kBad, kBad},
        {{.total = 62}, JOL_OK, kBad},  // there may be no gap
        {{.total = 54, .body = 3}, JOL_OK, kBad},
        {{.total = 65536, .body = 65485}, JOL_OK, JOL_OK},
        {{.total = 65537, .body = 65486}, kBad, kBad},
        {{.header = 50, .body = 11}, kBad, kBad},
        {{.header = 52, .body = 9}, JOL_OK, kBad},
        {{.header = 51, .body = 0xFFFFFFFF, .credentials = 11}, kBad, kBad},
        {{.total = 105, .flags = JOL_REQUEST_HAS_TRAILER}, JOL_OK, JOL_OK},
        {{.total = 104, .flags = JOL_REQUEST_HAS_TRAILER}, kBad, kBad},
    };
    for (const auto& test : cases) {
        const Lengths& lengths = test.lengths;
        JolRequestHeader header = {.common = {.magic = lengths.magic,
                                              .version = lengths.version,
                                              .totalLength = lengths.total,
                                              .headerLength = lengths.header,
                                              .bodyLength = lengths.body,
                                              .credentialLength = lengths.credentials,
                                              .flags = lengths.common},
                                   .command = JOL_COMMAND_VM_RESET,
                                   .flags = lengths.flags,
                                   .timeout = 0,
                                   .cookie = 0,
                                   .clientHandle = 0,
                                   .credentialType = 0};
        Bytes message(lengths.total);
        memcpy(message.data(), &header, std::min(message.size(), sizeof header));
        JolCursor body;
        EXPECT_EQ(JolMsg_CheckRequest(std::span(message).first(51), &header), test.checked)
            << &test - cases;
        EXPECT_EQ(JolMsg_ParseRequest(message, 55, &body), test.parsed) << &test - cases;
    }
}

TEST(JolMsg, MakesWhatItReads) {
    const Bytes request =
        JolMsg_NewRequest(JOL_COMMAND_VM_PAUSE, 77, JOL_REQUEST_ANY_STATE, AsBytes("body"));
    JolRequestHeader header;
    ASSERT_EQ(JolMsg_CheckRequest(request, &header), JOL_OK);
    EXPECT_EQ(request.size(), 55u);
    const Bytes response = JolMsg_NewResponse(&header, JOL_E_FAIL, 5, AsBytes("answer"));
    JolResponseHeader answer;
    ASSERT_EQ(JolMsg_CheckResponse(response, &answer), JOL_OK);
    EXPECT_EQ(uint64_t{answer.cookie}, 77u);
    EXPECT_EQ(uint32_t{answer.additionalError}, 5u);
    EXPECT_EQ(JolMsg_CheckResponse(request, &answer), JOL_E_INVALID_MESSAGE_HEADER);
    EXPECT_EQ(JolMsg_NewResponse(nullptr, JOL_OK, 0, Bytes(kJolMaxMessage - 51)).size(),
              kJolMaxMessage);
    EXPECT_TRUE(JolMsg_NewResponse(nullptr, JOL_OK, 0, Bytes(kJolMaxMessage - 50)).empty());
    EXPECT_STREQ(JolMsg_GetCommandName(89), "JOL_COMMAND_WRITE_VARIABLE");
    EXPECT_EQ(JolMsg_GetCommandSecurityCategory(89), JolSecurity::GuestVariables);
    EXPECT_STREQ(JolMsg_GetCommandName(500), "Unrecognized op");
}

TEST(JolMsg, ReadsTextsThatEndWhereTheyShould) {
    const struct {
        std::string_view bytes;
        size_t size;
        JolError error;
    } cases[] = {
        {std::string_view("text\0more", 9), 5, JOL_OK},
        {std::string_view("text\0more", 9), 4, JOL_E_INVALID_MESSAGE_BODY},
        {std::string_view("text\0more", 9), 6, JOL_E_INVALID_MESSAGE_BODY},
        {std::string_view("text\0more", 9), 10, JOL_E_INVALID_MESSAGE_BODY},
        {std::string_view("\xFF\0", 2), 2, JOL_E_INVALID_UTF8_STRING},
        {"", 0, JOL_OK},
    };
    for (const auto& test : cases) {
        JolCursor cursor = {.rest = AsBytes(test.bytes)};
        const std::string text = JolMsg_ReadFixedString(&cursor, test.size);
        EXPECT_EQ(cursor.error, test.error) << &test - cases;
        EXPECT_EQ(text, test.error == JOL_OK && test.size > 0 ? "text" : "") << &test - cases;
    }
    JolCursor cursor = {.rest = AsBytes("12345678")};
    EXPECT_EQ(JolMsg_Read<uint32_t>(&cursor), 0x34333231u);
    EXPECT_EQ(JolMsg_Read<uint64_t>(&cursor), 0u);
    EXPECT_EQ(JolMsg_Read<uint8_t>(&cursor), 0u);  // not what is left
    EXPECT_EQ(cursor.error, JOL_E_INVALID_MESSAGE_BODY);
}

TEST(JolPropertyList, ComesBackAsItWas) {
    JolPropertyList list;
    JolPropertyList_SetInteger(&list, 1, -5);
    JolPropertyList_SetString(&list, 2, "täxt");
    JolPropertyList_SetBool(&list, 3, true);
    JolPropertyList_SetInt64(&list, 4, int64_t{1} << 40);
    JolPropertyList_SetBlob(&list, 5, AsBytes("\xFF"));
    EXPECT_FALSE(JolPropertyList_SetInteger(&list, 2, 1));
    Bytes bytes;
    ASSERT_EQ(JolPropertyList_Serialize(list, JolProperties::All, &bytes), JOL_OK);
    EXPECT_EQ(bytes.size(), size_t{16 + 18 + 13 + 20 + 13});
    JolPropertyList copy;
    ASSERT_EQ(JolPropertyList_Deserialize(&copy, bytes), JOL_OK);
    int32_t integer = 0;
    std::string text;
    bool flag = false;
    int64_t number = 0;
    SecretBytes blob;
    EXPECT_EQ(JolPropertyList_GetInteger(copy, 1, 0, &integer), JOL_OK);
    EXPECT_EQ(JolPropertyList_GetString(copy, 2, 0, &text), JOL_OK);
    EXPECT_EQ(JolPropertyList_GetBool(copy, 3, 0, &flag), JOL_OK);
    EXPECT_EQ(JolPropertyList_GetInt64(copy, 4, 0, &number), JOL_OK);
    EXPECT_EQ(JolPropertyList_GetBlob(copy, 5, 0, &blob), JOL_OK);
    EXPECT_EQ(std::tuple(integer, text, flag, number, blob.size()),
              std::tuple(-5, "täxt", true, int64_t{1} << 40, 1u));
    EXPECT_EQ(JolPropertyList_GetString(copy, 1, 0, &text), JOL_E_TYPE_MISMATCH);
    EXPECT_EQ(JolPropertyList_GetInteger(copy, 1, 1, &integer), JOL_E_UNRECOGNIZED_PROPERTY);
    EXPECT_EQ(text, "täxt");

    // A second list replaces what has the same id, or comes behind it.
    const Bytes second = Property(1, JOL_PROPERTY_INTEGER, 4, std::string_view("\7\0\0\0", 4));
    ASSERT_EQ(JolPropertyList_Deserialize(&copy, second, JolDuplicates::Append), JOL_OK);
    EXPECT_EQ(JolPropertyList_GetInteger(copy, 1, 1, &integer), JOL_OK);
    EXPECT_EQ(integer, 7);
    ASSERT_EQ(JolPropertyList_Deserialize(&copy, second), JOL_OK);
    EXPECT_EQ(copy.values.size(), 6u);

    JolPropertyList_SetString(&list, 2, "\xFF");
    bytes.clear();
    EXPECT_EQ(JolPropertyList_Serialize(list, JolProperties::All, &bytes),
              JOL_E_INVALID_UTF8_STRING);
    EXPECT_TRUE(bytes.empty());
}

TEST(JolPropertyList, RefusesBrokenLists) {
    constexpr JolError kBroken = JOL_E_INVALID_SERIALIZED_DATA;
    const std::string_view kZeros("\0\0\0\0\0\0\0\0", 8);
    const struct {
        Bytes bytes;
        JolError error;
    } cases[] = {
        {Bytes(12), JOL_OK},
        {Property(9, JOL_PROPERTY_BLOB, 0, "x"), kBroken},
        {Property(9, JOL_PROPERTY_BLOB, 2, "x"), kBroken},
        {Property(9, JOL_PROPERTY_BLOB, -1, "x"), kBroken},
        {Property(9, JOL_PROPERTY_STRING, 1, "x"), kBroken},
        {Property(9, JOL_PROPERTY_STRING, 2, std::string_view("\xFF\0", 2)),
         JOL_E_INVALID_UTF8_STRING},
        {Property(9, JOL_PROPERTY_INTEGER, 8, kZeros), kBroken},
        {Property(9, JOL_PROPERTY_INT64, 4, kZeros.substr(4)), kBroken},
        {Property(9, 4, 4, kZeros.substr(4)), JOL_E_UNRECOGNIZED_PROPERTY},
        {Property(1, JOL_PROPERTY_BOOL, 1, "x"), JOL_E_TYPE_MISMATCH},
    };
    for (const auto& test : cases) {
        JolPropertyList list;
        JolPropertyList_SetInteger(&list, 1, 1);
        EXPECT_EQ(JolPropertyList_Deserialize(&list, test.bytes), test.error) << &test - cases;
        EXPECT_EQ(list.values.size(), test.error == JOL_OK ? 1u : 0u) << &test - cases;
    }
}

TEST(JolCredential, HidesNamesAndPasswords) {
    const SecretText text = JolMsg_EncodeNamePassword("user", "pa ss");
    EXPECT_EQ(text, "dXNlcgBwYSBzcwA=");
    SecretText name;
    SecretText password;
    ASSERT_TRUE(JolMsg_DecodeNamePassword(text, &name, &password));
    EXPECT_EQ(name, "user");
    EXPECT_EQ(password, "pa ss");
    EXPECT_EQ(
        *JolMsg_DecodeString(JolMsg_EncodeCredential(AsBytes("token"), JolCredentialPrefix::Yes)),
        "token");
    for (const char* broken : {"dXNlcg==", "dXNlcgBwYXNz", "dXNl\\", "dX\\xNl", "***"}) {
        EXPECT_FALSE(JolMsg_DecodeNamePassword(broken, &name, &password)) << broken;
    }
    EXPECT_FALSE(JolMsg_DecodeString("dXNl"));
}

}  // namespace
