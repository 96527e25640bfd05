/*
 * Checks the buffers by comparing them with plain strings, then tests the calls that change a held
 * buffer, a very long buffer and the leak warning. The fixture owns a pool, and its helpers turn
 * strings into leaves and buffers back into strings. Warning is defined here, so a counter sees
 * what the pool and RBuf_Concat report.
 */
#include "lib/misc/containers/rbuf.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "lib/log/log.h"

namespace {
int warnings;
}

void Warning(const char*, ...) { warnings++; }

namespace {

class RBufTest : public testing::Test {
  protected:
    std::unique_ptr<RBuf> New(const std::string& text) {
        auto leaf = RBuf_New(pool_.get(), text.size());
        memcpy(RBuf_Data(leaf.get()), text.data(), text.size());
        return leaf;
    }
    static std::string Text(const RBuf* buffer) {
        std::string text(RBuf_Length(buffer), '?');
        EXPECT_TRUE(RBuf_CopyOut(buffer, text.size(), text.data()));
        return text;
    }
    // The buffers of the test's body are gone by now, so the pool has nothing to warn about unless
    // a reference was lost. The counter is cleared first because a test may have caused warnings
    // on purpose.
    void TearDown() override {
        warnings = 0;
        pool_.reset();
        EXPECT_EQ(warnings, 0) << "something leaks";
    }

    std::unique_ptr<RBufPool> pool_ = RBufPool_Create(4, 1 << 20);
};

TEST_F(RBufTest, BehavesLikeStrings) {
    std::mt19937 random{1};
    std::vector<std::pair<std::unique_ptr<RBuf>, std::string>> made;
    for (const char* text : {"", "abc", "defgh", "i"}) {
        made.emplace_back(New(text), text);
    }
    for (int i = 0; i < 3000; i++) {
        auto& [a, aText] = made[random() % made.size()];
        auto& [b, bText] = made[random() % made.size()];
        std::unique_ptr<RBuf> result;
        std::string text;
        if (random() % 2 && aText.size() + bText.size() < 1000) {
            result = RBuf_Concat(a.get(), b.get());
            text = aText + bText;
        } else {
            // The offset may equal the length, so empty slices at the very end occur too.
            size_t offset = random() % (aText.size() + 1);
            size_t length = random() % (aText.size() - offset + 1);
            result = RBuf_Slice(a.get(), offset, length);
            text = aText.substr(offset, length);
        }
        ASSERT_EQ(Text(result.get()), text);
        if (made.size() < 50) {
            made.emplace_back(std::move(result), text);
        } else {
            // Dropping a buffer here must not harm those that were cut or joined from it.
            made[random() % made.size()] = {std::move(result), text};
        }
    }
}

TEST_F(RBufTest, TakesAppendsAndLists) {
    std::unique_ptr<RBuf> held;
    RBuf_Append(&held, New("abc").get());
    RBuf_Append(&held, New("def").get());
    // This asks for bytes 2 to 6, but "abcdef" ends with byte 5, so nothing is taken.
    EXPECT_EQ(RBuf_Take(&held, 2, 5), nullptr);
    EXPECT_FALSE(RBuf_CopyOut(held.get(), 7, nullptr));
    EXPECT_EQ(Text(RBuf_Take(&held, 1, 3).get()), "bcd");
    EXPECT_EQ(Text(held.get()), "ef");

    RBuf_Append(&held, New("gh").get());
    std::span<const uint8_t> pieces[1];
    // The range "fg" of "efgh" spans two leaves. Both are counted though only the first has room.
    EXPECT_EQ(RBuf_Walk(held.get(), 1, 2, nullptr, pieces), 2u);
    ASSERT_EQ(pieces[0].size(), 1u);
    EXPECT_EQ(pieces[0][0], 'f');
}

TEST_F(RBufTest, HoldsManyFragments) {
    std::unique_ptr<RBuf> held;
    auto fragment = New("12345");
    // Makes 200,000 * 5 = 1,000,000 bytes, just under the pool's 1,048,576.
    for (int i = 0; i < 200000; i++) {
        RBuf_Append(&held, fragment.get());
    }
    EXPECT_EQ(Text(held.get()).substr(999990), "1234512345");

    // One more goes beyond the maximum length.
    warnings = 0;
    auto large = New(std::string(100000, 'x'));
    EXPECT_EQ(RBuf_Length(RBuf_Concat(held.get(), large.get()).get()), 0u);
    EXPECT_EQ(warnings, 1);
}

TEST_F(RBufTest, ReportsLeaks) {
    auto pool = RBufPool_Create(4, 100);
    auto buffer = RBuf_New(pool.get(), 1);
    warnings = 0;
    pool.reset();
    EXPECT_EQ(warnings, 1);
    // The pool is gone, so the leaf's memory is freed directly instead of through RBuf_Unref.
    free(buffer.release());
}

}  // namespace
