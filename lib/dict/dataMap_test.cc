#include "lib/dict/dataMap.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;
using StringList = std::vector<std::string>;
constexpr auto kNo = DataMapReplace::No;
constexpr auto kYes = DataMapReplace::Yes;

Bytes Packet(Bytes fields) {
    const auto length = static_cast<uint8_t>(fields.size());
    const Bytes word = {0, 0, 0, length};
    fields.insert(fields.begin(), word.begin(), word.end());
    return fields;
}

}  // namespace

TEST(DataMap, EncodesEveryType) {
    DataMap map;
    Bytes encoded;
    ASSERT_EQ(DataMap_Serialize(map, &encoded), DataMapResult::Success);
    EXPECT_EQ(encoded, Bytes({0, 0, 0, 0}));
    EXPECT_EQ(DataMap_Deserialize(encoded, &map), DataMapResult::Success);
    EXPECT_TRUE(map.fields.empty());

    ASSERT_EQ(DataMap_SetInt64(&map, 1, 0x0000000100000002, kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetString(&map, 2, std::string("a\0b", 3), kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetInt64List(&map, 3, {-1}, kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetStringList(&map, 0x01020304, {"x", "yz"}, kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_Serialize(map, &encoded), DataMapResult::Success);
    const Bytes expected = Packet({
        0,    0,    0,    1, 0,   0,   0, 1, 0, 0, 0, 2, 0,    0,    0,    1,           //
        0,    0,    0,    2, 0,   0,   0, 2, 0, 0, 0, 3, 'a',  0,    'b',               //
        0,    0,    0,    3, 0,   0,   0, 3, 0, 0, 0, 1, 0xff, 0xff, 0xff, 0xff, 0xff,  //
        0xff, 0xff, 0xff,                                                               //
        0,    0,    0,    4, 1,   2,   3, 4, 0, 0, 0, 2, 0,    0,    0,    1,    'x',   //
        0,    0,    0,    2, 'y', 'z',                                                  //
    });
    EXPECT_EQ(encoded, expected);

    DataMap copy;
    encoded.push_back('!');  // of the next packet
    ASSERT_EQ(DataMap_Deserialize(encoded, &copy), DataMapResult::Success);
    EXPECT_EQ(copy.fields, map.fields);

    // Cut anywhere, the packet is refused, whether its length says so or not.
    for (uint8_t length = 0; length < expected.size() - 4; length++) {
        const Bytes cut(expected.begin(), expected.begin() + 4 + length);
        EXPECT_EQ(DataMap_Deserialize(cut, &copy), DataMapResult::TooShort);
        const bool isWhole = length == 0 || length == 16 || length == 31 || length == 51;
        const Bytes shorter = Packet(Bytes(cut.begin() + 4, cut.end()));
        EXPECT_EQ(DataMap_Deserialize(shorter, &copy) == DataMapResult::Success, isWhole)
            << int{length};
    }
}

TEST(DataMap, RefusesInvalidPackets) {
    const struct {
        Bytes encoded;
        DataMapResult result;
    } kCases[] = {
        {{}, DataMapResult::TooShort},
        {{0, 0, 0}, DataMapResult::TooShort},
        {{0xff, 0xff, 0xff, 0xff}, DataMapResult::TooShort},
        {Packet({0, 0, 1}), DataMapResult::TooShort},
        {Packet({0, 0, 0, 0, 0, 0, 0, 1}), DataMapResult::UnknownType},
        {Packet({0, 0, 0, 5, 0, 0, 0, 1}), DataMapResult::UnknownType},
        {Packet({0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0}), DataMapResult::InvalidLength},
        {Packet({0, 0, 0, 2, 0, 0, 0, 1, 0xff, 0xff, 0xff, 0xff}), DataMapResult::InvalidLength},
        {Packet({0, 0, 0, 3, 0, 0, 0, 1, 0x20, 0, 0, 0}), DataMapResult::InvalidLength},
        {Packet({0, 0, 0, 4, 0, 0, 0, 1, 0, 0, 0, 1}), DataMapResult::InvalidLength},
        {Packet({0, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0, 0}),
         DataMapResult::Repeated},
    };
    for (const auto& test : kCases) {
        DataMap map;
        ASSERT_EQ(DataMap_SetInt64(&map, 1, 1, kNo), DataMapResult::Success);
        EXPECT_EQ(DataMap_Deserialize(test.encoded, &map), test.result) << "row " << &test - kCases;
        EXPECT_TRUE(map.fields.empty());
    }
}

TEST(DataMap, KeepsFieldsByNumber) {
    DataMap map;
    const std::string* text = nullptr;
    int64_t number = 5;
    ASSERT_EQ(DataMap_SetString(&map, 7, "old", kNo), DataMapResult::Success);
    EXPECT_EQ(DataMap_SetString(&map, 7, "new", kNo), DataMapResult::Exists);
    ASSERT_EQ(DataMap_GetString(map, 7, &text), DataMapResult::Success);
    EXPECT_EQ(*text, "old");
    EXPECT_EQ(DataMap_GetInt64(map, 7, &number), DataMapResult::WrongType);
    EXPECT_EQ(DataMap_GetInt64(map, 8, &number), DataMapResult::NotFound);
    EXPECT_EQ(number, 5);

    ASSERT_EQ(DataMap_SetInt64(&map, 7, -9, kYes), DataMapResult::Success);
    EXPECT_EQ(DataMap_GetInt64(map, 7, &number), DataMapResult::Success);
    EXPECT_EQ(number, -9);
    EXPECT_EQ(DataMap_GetType(map, 7), DataMapType::Int64);
    EXPECT_EQ(DataMap_GetType(map, 8), DataMapType::None);
}

TEST(DataMap, ShowsItselfInLogs) {
    DataMap map;
    ASSERT_EQ(DataMap_SetInt64(&map, 1, -1, kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetString(&map, 2, std::string("text\0", 5), kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetString(&map, 3, "\x01\x02\x03\xff\x05", kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetInt64List(&map, 4, {1, 2, 3}, kNo), DataMapResult::Success);
    ASSERT_EQ(DataMap_SetStringList(&map, 5, {"a", "bcdefg"}, kNo), DataMapResult::Success);
    const DataMapFieldName names[] = {{1, "TYPE"}, {5, "LIST"}};
    EXPECT_EQ(DataMap_ToString(map, names, 2, 4),
              "--> Begin\n"
              "--> FIELD_TYPE(1, int64): [-1]\n"
              "--> FIELD_(2, string): [\"text...\"]\n"
              "--> FIELD_(3, string): [(01,02,03,ff,...)]\n"
              "--> FIELD_(4, int64List): [1,2,...]\n"
              "--> FIELD_LIST(5, stringList): [\"a\",\"bcde...\"]\n"
              "--> End.\n");
    EXPECT_NE(DataMap_ToString(map).find("[\"text\"]"), std::string::npos);

    ASSERT_EQ(DataMap_SetString(&map, 6, std::string(20000, 'x'), kNo), DataMapResult::Success);
    const std::string cut = DataMap_ToString(map);
    EXPECT_EQ(cut.size(), 10239u);
    EXPECT_TRUE(cut.ends_with("xx DATA TRUNCATED!!!\n"));
}
