#include "lib/misc/err.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

// The host's text for a number that it doesn't use, cut within a character by the buffer.
extern "C" char* strerror_r(int number, char* buffer, size_t size) noexcept {
    errno = ERANGE;
    snprintf(buffer, size, number == 5000 ? "pass\xC3" : "error %d", number);
    return buffer;
}

namespace {

TEST(Err, OneTextForEachNumber) {
    errno = EACCES;
    const char* text = Err_ErrnoToString(ENOENT);
    EXPECT_EQ(errno, EACCES);
    EXPECT_STREQ(text, "error 2");
    EXPECT_EQ(Err_ErrnoToString(ENOENT), text);
    EXPECT_EQ(Err_LastErrnoString(), Err_ErrnoToString(EACCES));
    EXPECT_STREQ(Err_ErrnoToString(5000), "pass");

    EXPECT_EQ(Err_StringToErrno(text), ENOENT);
    EXPECT_EQ(Err_StringToErrno(std::string(text).c_str()), -1);
    EXPECT_EQ(Err_StringToErrno(nullptr), -1);
}

TEST(Err, ThreadsAgree) {
    constexpr int kNumbers = 500;
    std::vector<const char*> texts[4];
    std::vector<std::thread> threads;
    for (auto& own : texts) {
        threads.emplace_back([&own] {
            for (int number = 1000; number < 1000 + kNumbers; number++) {
                const char* text = Err_ErrnoToString(number);
                EXPECT_EQ(Err_StringToErrno(text), number);
                own.push_back(text);
            }
        });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    for (const auto& own : texts) {
        EXPECT_EQ(own, texts[0]);
    }
}

}  // namespace
