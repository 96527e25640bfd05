// A host without ICU's library, or with another version of it.
#include "lib/unicode/icu.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "lib/unicode/unicode.h"

// Takes the place of the system's dlopen in this program, so that Load fails and FoldCase has to
// do without ICU.
extern "C" void* dlopen(const char*, int) noexcept { return nullptr; }

namespace {

TEST(ICU, IsNotNeededToCompareNames) {
    constexpr struct {
        const char* a;
        const char* b;
        bool isSame;
    } kCases[] = {
        {"CAFÉ.TXT", "café.txt", true},
        {"ΟΔΟΣ", "οδος", true},
        {"Σ", "ς", true},
        {"ЖУК", "жук", true},
        {"é", "e", false},
        {"ı", "i", false},
        {"İ", "i", false},
        {"Ǆ", "ǅ", true},
        {"中", "中", true},
    };
    // If the library were there after all, the cases below would check ICU's folding instead of
    // the process's own.
    ASSERT_EQ(ICU_Get(), nullptr);
    for (const auto& [a, b, isSame] : kCases) {
        EXPECT_EQ(Unicode_CompareRange(a, 0, -1, b, 0, -1, UnicodeCase::Ignore) == 0, isSame)
            << a << ' ' << b;
    }
}

}  // namespace
