/*
 * Tests the byte buffer and, at the end, the typed arrays built on it. The buffer tests cover the
 * growth rule, failures that must leave contents and storage alone, and storage that is handed in
 * and out, trimmed or copied. Expected sizes follow from the first block of 128 bytes and the
 * doubling after it. The array test declares its own element type through DYN_ARRAY_OF and runs it
 * through resizing, sorting and copying.
 */
#include "lib/misc/containers/dynBuf.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "lib/misc/containers/dynArray.h"

namespace {

void Append(DynBuf* buffer, std::string_view text) {
    ASSERT_TRUE(DynBuf_Append(buffer, text.data(), text.size()));
}

TEST(DynBuf, GrowsByTheRule) {
    struct Case {
        size_t allocated;
        size_t minimum;
        size_t grown;
    };
    // 262143 is the last size that doubles by less than the full step; 262144 doubles by exactly
    // that step. The last case asks for 1 byte out of 1 MiB and still grows.
    for (const Case& c : {Case{0, 1, 128}, Case{0, 1000, 1000}, Case{100, 101, 200},
                          Case{100, 1000, 1000}, Case{262143, 262144, 524286},
                          Case{262144, 262145, 524288}, Case{1 << 20, 1, (1 << 20) + 262144}}) {
        DynBuf buffer;
        DynBuf_InitWithMemory(&buffer, c.allocated, malloc(c.allocated));
        ASSERT_TRUE(DynBuf_Enlarge(&buffer, c.minimum));
        EXPECT_EQ(buffer.allocated, c.grown) << c.allocated << " to " << c.minimum;
    }
}

TEST(DynBuf, FailuresChangeNothing) {
    DynBuf buffer;
    Append(&buffer, "");
    EXPECT_EQ(buffer.data, nullptr);
    Append(&buffer, "abc");
    char* data = buffer.data;
    // 3 + SIZE_MAX doesn't fit in a size_t, so the append fails before it reads from "x" or asks
    // for memory.
    EXPECT_FALSE(DynBuf_Append(&buffer, "x", SIZE_MAX));
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they end the process
    // This sum does fit, so here it is realloc that refuses.
    EXPECT_FALSE(DynBuf_Append(&buffer, "x", PTRDIFF_MAX));
#endif
    EXPECT_EQ(DynBuf_Get(&buffer), "abc");
    EXPECT_EQ(buffer.data, data);
    EXPECT_EQ(buffer.allocated, 128u);
    // The death test runs the call in a child process. File and line are passed in to make the
    // message predictable.
    EXPECT_DEATH(DynBuf_AppendOrPanic(&buffer, "x", SIZE_MAX, "b.cc", 9),
                 "Unrecoverable memory allocation failure at b.cc:9\n");
}

TEST(DynBuf, HandsOutItsStorage) {
    DynBuf buffer;
    EXPECT_STREQ(DynBuf_DetachString(&buffer).get(), "");

    // strdup's block has 4 bytes, but the buffer is told of 3. It counts as full, and the NUL
    // makes it grow.
    DynBuf_Attach(&buffer, 3, strdup("abc"));
    EXPECT_STREQ(DynBuf_DetachString(&buffer).get(), "abc");
    EXPECT_EQ(buffer.size, 3u);

    // Used again without DynBuf_Init: the old length is filled with zeros.
    EXPECT_STREQ(DynBuf_DetachString(&buffer).get(), "");
    Append(&buffer, "d");
    // The length is given because the text starts with NULs, which would end it at once.
    EXPECT_EQ(DynBuf_Get(&buffer), std::string_view("\0\0\0d", 4));
}

TEST(DynBuf, TrimsAndCopies) {
    DynBuf buffer;
    Append(&buffer, "abc");
    DynBuf copy;
    // Gives the copy storage of its own, which DynBuf_Copy has to replace.
    Append(&copy, "old");
    ASSERT_TRUE(DynBuf_Copy(&buffer, &copy));
    EXPECT_EQ(DynBuf_Get(&copy), "abc");
    EXPECT_EQ(copy.allocated, 128u);

    ASSERT_TRUE(DynBuf_Trim(&buffer));
    EXPECT_EQ(DynBuf_Get(&buffer), "abc");
    EXPECT_EQ(buffer.allocated, 3u);
    // Lowering the size by hand is allowed. The trim then finds nothing to keep and frees the
    // block.
    buffer.size = 0;
    ASSERT_TRUE(DynBuf_Trim(&buffer));
    EXPECT_EQ(buffer.data, nullptr);
}

struct Pair {
    int32_t key;
    int32_t value;
};
DYN_ARRAY_OF(Pair);

TEST(DynArray, KeepsAndSortsElements) {
    PairArray array;
    ASSERT_TRUE(PairArray_Init(&array, 3));
    // The first block has 128 bytes and a Pair takes 8, which makes 16.
    EXPECT_EQ(PairArray_AllocCount(&array), 16u);
    for (int32_t i = 0; i < 3; i++) {
        *PairArray_Get(&array, i) = {-i, i};
    }
    // Only the size changes, so elements 1 and 2 are back unharmed after the second call.
    ASSERT_TRUE(PairArray_SetCount(&array, 1));
    ASSERT_TRUE(PairArray_SetCount(&array, 3));
    // The keys 0, -1, -2 sort to -2, -1, 0, which puts the values in the order 2, 1, 0. Keys this
    // small can't overflow the subtraction.
    PairArray_QSort(&array, [](const void* a, const void* b) {
        return static_cast<const Pair*>(a)->key - static_cast<const Pair*>(b)->key;
    });
    PairArray copy;
    ASSERT_TRUE(PairArray_Copy(&array, &copy));
    ASSERT_EQ(PairArray_Count(&copy), 3u);
    for (int32_t i = 0; i < 3; i++) {
        EXPECT_EQ(PairArray_Get(&copy, i)->value, 2 - i);
    }

    DynArray huge;
    // The product of count and width overflows, so this fails before any storage is requested and
    // the count stays 0.
    EXPECT_FALSE(DynArray_Init(&huge, UINT32_MAX, SIZE_MAX / 2));
    EXPECT_EQ(DynArray_Count(&huge), 0u);
}

}  // namespace
