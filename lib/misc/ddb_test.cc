/*
 * Tests the order of names, the logging of changes, comparison and the reading of numbers. What
 * DDB_Set logs is read back from capturedLog, which is cleared first so that earlier lines don't
 * count. Numbers come from a table of texts, each read both as int32_t and as uint64_t.
 */
#include "lib/misc/ddb.h"

#include <gtest/gtest.h>

#include "lib/log/capturedLog.h"

namespace {

TEST(DDB, KeepsNamesInOrder) {
    auto db = DDB_Create();
    for (const char* name : {"b", "a", "c", "B"}) {
        DDB_Set(db.get(), name, "%s%d", name, 1);
    }
    // In byte order upper case comes before lower case: "B" is 66 and "a" is 97.
    EXPECT_EQ(DDB_ListNames(db.get()), (std::vector<std::string>{"B", "a", "b", "c"}));
    EXPECT_EQ(DDB_Get(db.get(), "b"), "b1");
    EXPECT_EQ(DDB_Get(db.get(), "A"), std::nullopt);

    capturedLog.clear();
    DDB_Set(db.get(), "b", "b1");
    EXPECT_EQ(capturedLog, "");
    DDB_Set(db.get(), "b", "new");
    EXPECT_EQ(capturedLog, "DDB: \"b\" = \"new\" (was \"b1\")\n");
    DDB_Remove(db.get(), "b");
    // Removing a name that is already gone does nothing.
    DDB_Remove(db.get(), "b");
    EXPECT_EQ(DDB_Get(db.get(), "b"), std::nullopt);
}

TEST(DDB, Compares) {
    auto a = DDB_Create();
    auto b = DDB_Create();
    EXPECT_TRUE(DDB_Equal(a.get(), b.get()));
    DDB_Set(a.get(), "x", "1");
    DDB_Set(a.get(), "y", "2");
    DDB_Set(b.get(), "y", "2");
    EXPECT_FALSE(DDB_Equal(a.get(), b.get()));
    // `b` gets its entries in the opposite order to `a`, and still compares equal.
    DDB_Set(b.get(), "x", "1");
    EXPECT_TRUE(DDB_Equal(a.get(), b.get()));
    EXPECT_FALSE(DDB_Equal(a.get(), nullptr));
    EXPECT_FALSE(DDB_Equal(nullptr, nullptr));
}

TEST(DDB, ReadsNumbers) {
    struct Case {
        const char* text;
        std::optional<int32_t> int32;
        std::optional<uint64_t> uint64;
    };
    // The cases include the largest number that each type holds and the one after it.
    for (const Case& c :
         {Case{"12abc", 12, 12}, Case{" +7", 7, 7}, Case{"-5", -5, {}}, Case{"abc", {}, {}},
          Case{"", {}, {}}, Case{"+-1", {}, {}}, Case{"2147483647", INT32_MAX, 2147483647},
          Case{"-2147483648", INT32_MIN, {}}, Case{"2147483648", {}, 2147483648},
          Case{"18446744073709551615", {}, UINT64_MAX}, Case{"18446744073709551616", {}, {}}}) {
        auto db = DDB_Create();
        DDB_Set(db.get(), "n", "%s", c.text);
        // 99 marks a value that wasn't written: it must survive a failed read.
        int32_t int32 = 99;
        EXPECT_EQ(DDB_GetInt32(db.get(), "n", &int32), c.int32.has_value()) << c.text;
        EXPECT_EQ(int32, c.int32.value_or(99)) << c.text;
        uint64_t uint64 = 99;
        EXPECT_EQ(DDB_GetUint64(db.get(), "n", &uint64), c.uint64.has_value()) << c.text;
        EXPECT_EQ(uint64, c.uint64.value_or(99)) << c.text;
    }
    int32_t unset;
    EXPECT_FALSE(DDB_GetInt32(nullptr, "n", &unset));
}

}  // namespace
