#include "lib/misc/memUtil.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/time.h>

#include <chrono>
#include <cstring>

namespace {

TEST(MemUtil, CopiesAndComparisons) {
    HeapPtr<void> copy = Util_MemDup("abc", 3);
    EXPECT_EQ(memcmp(copy.get(), "abc", 3), 0);
    EXPECT_EQ(Util_MemDup("abc", 0), nullptr);

    size_t count;
    EXPECT_TRUE(Util_ConstTimeMemDiff("abcd", "xbcy", 4, &count));
    EXPECT_EQ(count, 2u);
    EXPECT_FALSE(Util_ConstTimeMemDiff("abcd", "abcy", 3, &count));
    EXPECT_EQ(count, 0u);
    EXPECT_TRUE(Util_ConstTimeMemcmp("\x80", "\x00", 1));
}

TEST(MemUtil, SignalsDontShortenASleep) {
    struct sigaction action {};
    struct sigaction old;
    action.sa_handler = [](int) {};
    sigaction(SIGALRM, &action, &old);
    itimerval every{{0, 1000}, {0, 1000}};
    setitimer(ITIMER_REAL, &every, nullptr);
    auto start = std::chrono::steady_clock::now();
    Util_SleepUsec(20000);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
    itimerval off{};
    setitimer(ITIMER_REAL, &off, nullptr);
    sigaction(SIGALRM, &old, nullptr);
}

}  // namespace
