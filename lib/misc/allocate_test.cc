#include "lib/misc/allocate.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

volatile size_t tooMuch = PTRDIFF_MAX;  // hidden from the compiler, which refuses it

TEST(Allocate, CopiesStrings) {
    struct Case {
        const char* string;
        size_t maxLength;
        const char* copy;
    };
    for (const Case& c : {Case{"abcdef", 3, "abc"}, Case{"ab", 10, "ab"}, Case{"ab", 2, "ab"},
                          Case{"ab", 0, ""}, Case{"ab", SIZE_MAX, "ab"}}) {
        EXPECT_STREQ(HeapPtr<char>{Util_StrndupOrPanic(c.string, c.maxLength)}.get(), c.copy);
    }
    EXPECT_EQ(Util_StrndupOrPanic(nullptr, 3), nullptr);
    EXPECT_EQ(Util_StrdupOrPanic(nullptr), nullptr);
}

TEST(Allocate, OnlyRealRequestsEndTheProcess) {
    size_t size = tooMuch;
    free(Util_MallocOrPanic(0));
    free(Util_CallocOrPanic(0, size));
    EXPECT_EQ(Util_ReallocOrPanic(Util_MallocOrPanic(1), 0), nullptr);

    EXPECT_DEATH(free(Util_MallocOrPanic(size)), "Unrecoverable memory allocation failure\n");
    EXPECT_DEATH(free(Util_CallocOrPanic(size, 16)), "Unrecoverable memory allocation failure\n");
    EXPECT_DEATH(free(Util_MallocOrPanicAt(size, -1, "a.cc", 7)), "failure at a.cc:7\n");
    EXPECT_DEATH(free(Util_ReallocOrPanicAt(nullptr, size, 42, "a.cc", 7)),
                 "failure at a.cc:7.  Bug number: 42\n");
    EXPECT_DEATH(std::vector<char>{}.reserve(size), "Unrecoverable memory allocation failure\n");
}

}  // namespace
