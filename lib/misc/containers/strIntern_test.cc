/*
 * Tests that both tables give stable ids, then lets four threads intern the same strings at once.
 * Log is defined here and counts its calls, which shows in the first test when the table grows.
 * The expected numbers rest on the first size of 128 buckets and on the share of unused strings
 * that starts a collection, so they have to change along with either.
 */
#include "lib/misc/containers/strIntern.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "lib/log/log.h"

namespace {
std::atomic<int> logLines;
}

void Log(const char*, ...) { logLines++; }

namespace {

TEST(PStrIntern, GivesLastingIds) {
    auto table = PStrIntern_Init(true);
    EXPECT_EQ(PStrIntern_Lookup(table.get(), "Foo"), -1);
    EXPECT_EQ(PStrIntern_Intern(table.get(), "Foo"), 0);
    EXPECT_EQ(PStrIntern_Intern(table.get(), "FOO"), 0);
    EXPECT_EQ(PStrIntern_Lookup(table.get(), "fo"), -1);
    const char* foo = PStrIntern_GetString(table.get(), 0);
    EXPECT_STREQ(foo, "foo");
    logLines = 0;
    // "foo" has id 0, so 1 to 127 fill the rest of the 128 places. Only the last string, 128,
    // makes the table grow and log once.
    for (int i = 1; i < 129; i++) {
        EXPECT_EQ(logLines, 0);
        EXPECT_EQ(PStrIntern_Intern(table.get(), std::to_string(i)), i);
    }
    EXPECT_EQ(logLines, 1);
    for (int i = 1; i < 129; i++) {
        EXPECT_EQ(PStrIntern_Lookup(table.get(), std::to_string(i)), i);
    }
    EXPECT_EQ(PStrIntern_GetString(table.get(), 0), foo);

    auto exact = PStrIntern_Init(false);
    EXPECT_NE(PStrIntern_Intern(exact.get(), "Foo"), PStrIntern_Intern(exact.get(), "foo"));
}

TEST(PStrIntern, ServesManyThreads) {
    auto table = PStrIntern_Init(false);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            for (int number = 0; number < 2000; number++) {
                std::string string = std::to_string(number);
                int32_t id = PStrIntern_Intern(table.get(), string);
                EXPECT_EQ(PStrIntern_GetString(table.get(), id), string);
                EXPECT_EQ(PStrIntern_Lookup(table.get(), string), id);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // The threads added 2000 different strings, so ids 0 to 1999 are taken. A higher id here would
    // mean that some string got two.
    EXPECT_EQ(PStrIntern_Intern(table.get(), "new"), 2000);
}

TEST(StrIntern, CollectsWhenHalfIsUnused) {
    auto table = StrIntern_Init(false);
    int32_t a = StrIntern_Intern(table.get(), "a");
    int32_t b = StrIntern_Intern(table.get(), "b");
    int32_t c = StrIntern_Intern(table.get(), "c");
    EXPECT_EQ(StrIntern_Intern(table.get(), "c"), c);

    // One unused string isn't more than 3 / 2 = 1, so "a" stays and can be revived.
    StrIntern_Release(table.get(), a);
    EXPECT_EQ(StrIntern_Lookup(table.get(), "a"), a);
    StrIntern_AddRef(table.get(), a);
    StrIntern_Release(table.get(), b);
    EXPECT_EQ(StrIntern_Lookup(table.get(), "b"), b);
    // Now two are unused, and as 2 > 1 both are collected.
    StrIntern_Release(table.get(), a);
    EXPECT_EQ(StrIntern_Lookup(table.get(), "a"), -1);
    EXPECT_EQ(StrIntern_Lookup(table.get(), "b"), -1);
    // "c" was interned twice, so one reference remains.
    StrIntern_Release(table.get(), c);
    EXPECT_STREQ(StrIntern_GetString(table.get(), c), "c");
    EXPECT_DEATH(StrIntern_Release(table.get(), a), "VERIFY");
}

TEST(StrIntern, ServesManyThreads) {
    auto table = StrIntern_Init(true);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            std::vector<int32_t> held;
            for (int number = 0; number < 6000; number++) {
                std::string string = "x" + std::to_string(number % 300);
                held.push_back(StrIntern_Intern(table.get(), string));
                EXPECT_EQ(StrIntern_GetString(table.get(), held.back()), string);
                // 6000 is a multiple of 200, so each thread ends with no references left.
                if (held.size() == 200) {
                    for (int32_t id : held) {
                        StrIntern_Release(table.get(), id);
                    }
                    held.clear();
                }
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // The threads use 300 different strings and freed slots are reused, so the table doesn't grow
    // beyond 512 slots.
    EXPECT_LT(StrIntern_Intern(table.get(), "new"), 512);
}

}  // namespace
