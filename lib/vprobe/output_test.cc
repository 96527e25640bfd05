// The way of output: the ring, stack texts and tables.
#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/queue.h"
#include "lib/vprobe/stackText.h"

namespace {

// ---- The ring ----------------------------------------------------------------------------------

class Ring : public testing::Test {
  protected:
    // Each test starts inside a firing, with numbers taken from sequence_. A test that wants to
    // read entries must end the firing first.
    void SetUp() override { VpQueueBeginFiring(&queue_, &sequence_); }
    bool Write(size_t length) {
        const std::string payload(length, 'x');
        return VpQueueWrite(&queue_, VP_ENTRY_ERROR, payload.data(), length);
    }
    // The kind and length of the oldest entry, which is then gone.
    std::pair<uint32_t, size_t> Take() {
        // {0, 0} means there is nothing to read: the ring is empty, or its oldest firing still
        // goes on. The payload is checked before the pop, since the pointer leads into the ring
        // and the writer may use those bytes again afterwards.
        VpEntryHeader header;
        const uint8_t* payload;
        if (!VpQueuePeek(&queue_, &header, &payload)) {
            return {0, 0};
        }
        for (size_t i = 0; i < header.length; i++) {
            EXPECT_EQ(payload[i], 'x');
        }
        VpQueuePop(&queue_, header);
        return {header.kind, header.length};
    }

    // queue_ refers into storage_, so storage_ must be declared, and thereby built, first.
    const std::unique_ptr<VpQueue> storage_ = std::make_unique<VpQueue>();
    VpQueue& queue_ = *storage_;
    std::atomic<uint64_t> sequence_ = 1;
};

// Sends over 600,000 bytes through the ring, one firing at a time. An entry that starts close to
// the ring's end must come back in one piece, since Take reads its payload through a plain
// pointer.
TEST_F(Ring, EntriesStayWholeAtItsEnd) {
    for (int i = 0; i < 2000; i++) {
        ASSERT_TRUE(Write(300));
        VpQueueEndFiring(&queue_);
        VpQueueBeginFiring(&queue_, &sequence_);
        ASSERT_EQ(Take(), (std::pair<uint32_t, size_t>(VP_ENTRY_ERROR, 300)));
    }
    // Each of the 2000 firings took one number with its entry. The last one begun wrote nothing
    // and so took none.
    EXPECT_EQ(sequence_, 2001u);
}

TEST_F(Ring, RefusesAndMarksWhenFull) {
    while (queue_.Used() + 200 < kVpEntryLimit) {
        ASSERT_TRUE(Write(84));
    }
    // Leaves exactly one header's room below the limit, which the empty entry after it fills. The
    // loop's last write began with more than 200 bytes left and took 84 and a header, so the
    // difference doesn't wrap below zero.
    ASSERT_TRUE(Write(kVpEntryLimit - queue_.Used() - 2 * sizeof(VpEntryHeader)));
    ASSERT_TRUE(Write(0));
    ASSERT_EQ(queue_.Used(), kVpEntryLimit);
    EXPECT_TRUE(Write(1));  // the last one: with the longest the ring could be full
    // Now the limit is passed. This refusal puts in the overflow marker that the loop below finds
    // as the last entry.
    EXPECT_FALSE(Write(0));
    EXPECT_FALSE(Write(0));
    EXPECT_EQ(sequence_, 2u);  // all in one firing

    EXPECT_EQ(Take().first, 0u);  // which goes on
    VpQueueEndFiring(&queue_);
    std::pair<uint32_t, size_t> last;
    for (std::pair<uint32_t, size_t> entry; (entry = Take()).first != 0;) {
        last = entry;
    }
    EXPECT_EQ(last.first, VP_ENTRY_OVERFLOW);
    EXPECT_EQ(queue_.Used(), 0u);
}

// ---- Stack texts -------------------------------------------------------------------------------

TEST(StackText, Parses) {
    // An underscore starts an absolute address in hex; + and - count from the address before, even
    // across a change of domain: GUEST+1 after VMM_100 is 101. The digits of a domain become the
    // flag, 0 if there are none. A closing "_..." is passed over, and a domain alone is a valid
    // trace without addresses.
    struct Case {
        const char* text;
        const char* addresses;  // domain, flag and address of each; null: malformed
    };
    const Case kCases[] = {
        {"VMM_ff00+10-8", "VMM0:ff00 VMM0:ff10 VMM0:ff08 "},
        {"VMM_100:GUEST3_400", "VMM0:100 GUEST3:400 "},
        {"VMM_100:GUEST+1:QEV_2", "VMM0:100 GUEST0:101 QEV0:2 "},
        {"VMM_100_...", "VMM0:100 "},
        {"VMM", ""},
        {"VMM+", nullptr},
        {"VMM_100*", nullptr},
        {"VMM_100:", nullptr},
        {"VMM_100:X_1", nullptr},
        {"VMM_-1", nullptr},
        {"", nullptr},
        {"_100", nullptr},
    };
    for (const Case& test : kCases) {
        const auto parsed = VpStackParse(test.text);
        ASSERT_EQ(parsed.has_value(), test.addresses != nullptr) << test.text;
        // Stays empty for a malformed text, for which the loop doesn't run.
        std::string addresses;
        for (size_t i = 0; parsed && i < parsed->size(); i++) {
            char text[64];
            snprintf(text, sizeof text, "%s%x:%lx ", VpDomainName((*parsed)[i].domain).data(),
                     (*parsed)[i].flag, (*parsed)[i].address);
            addresses += text;
        }
        EXPECT_EQ(addresses, test.addresses != nullptr ? test.addresses : "") << test.text;
    }
}

// The expected texts keep room for "_..." behind each address. The whole text has 13 characters,
// yet at 15 the 8 is left out, as 13 and 4 make 17, while "QEV_1000+10" with its 11 just fits. At
// 14 that is too long as well.
TEST(StackText, IsCutBetweenAddresses) {
    VpStackTrace stack{
        .domain = VP_DOMAIN_QEV, .numAddresses = 3, .addresses = {0x1000, 0x1010, 8}};
    EXPECT_EQ(VpStackFormat(stack, 255), "QEV_1000+10_8");
    EXPECT_EQ(VpStackFormat(stack, 15), "QEV_1000+10_...");
    EXPECT_EQ(VpStackFormat(stack, 14), "QEV_1000_...");
}

// The symbols go in out of order. "a" covers 0x100 to 0x120 with its end included, and "b" of size
// 0 is still found at its own address.
TEST(Symbols, HoldAddresses) {
    VpDomSyms symbols;
    EXPECT_FALSE(symbols.Lookup(0x100));
    symbols.Add(0x200, 0, "b");
    symbols.Add(0x100, 0x20, "a");
    EXPECT_EQ(symbols.Lookup(0x110)->name, "a");
    EXPECT_EQ(symbols.Lookup(0x120)->offset, 0x20u);
    EXPECT_FALSE(symbols.Lookup(0x121));
    EXPECT_FALSE(symbols.Lookup(0xff));
    EXPECT_EQ(symbols.Lookup(0x200)->name, "b");
}

// ---- Tables ------------------------------------------------------------------------------------

class Table : public testing::Test {
  protected:
    // One integer key and one string key: column 0 is the integer, 1 the string, and 2 to 6 are
    // avg, count, min, max and pct.
    void SetUp() override { VpAggrDefine(&table_, "a", 1, 1); }
    void Add(uint64_t integer, const std::string& text, uint64_t value) {
        // Lays the key out as printa reads it: 8 bytes of integer, then the text with its NUL.
        std::string key(reinterpret_cast<const char*>(&integer), sizeof integer);
        key += text + '\0';
        ASSERT_TRUE(VpAggrAddSample(&table_,
                                    {.totals = {.count = 1,
                                                .sum = value,
                                                .minimum = value,
                                                .maximum = value,
                                                .overflowed = false},
                                     .keyLength = static_cast<uint16_t>(key.size()),
                                     .aggregate = 0,
                                     .next = 0},
                                    key));
    }
    std::string Print(const char* format, uint64_t flags = 0, uint64_t limit = 0) {
        std::string output;
        const auto append = [&](std::string_view text) { output += text; };
        VpAggrPrinta(table_.aggregates[0], format, flags, limit, append, append);
        return output;
    }

    VpAggrTable table_;
};

TEST_F(Table, Formats) {
    // Without entries there isn't even a header line.
    EXPECT_EQ(Print(""), "");
    Add(0, "ab", 3);
    const auto error = [](const std::string& format, const std::string& reason) {
        return "VProbe drain error: printa(a): error in format string: \"" + format +
               "\": " + reason + "\n";
    };
    // The only sample is 3, so avg is 3, filled up to 003, and pct is 100.0%. With = a value takes
    // just its own length.
    EXPECT_EQ(Print("%0$=x %1$=s%% %count$=d,%avg$03u,%pct$=u"),
              "intKey0 strKey0% count,avg,pct%\n0x0 ab% 1,003,100.0%\n");
    // The labels have 7 characters and stick out of the widths 5 and 6, as padding never cuts.
    EXPECT_EQ(Print("%1$-5s|%0$6x|%0$-6X|"), "strKey0|intKey0|intKey0|\nab   |   0x0|0X0   |\n");
    // Eight specifications for seven columns.
    EXPECT_EQ(Print("%d%s%d%d%d%d%d%d"), error("%d%s%d%d%d%d%d%d", "extra conversion specifiers."));
    EXPECT_EQ(Print("%s"), error("%s", "type mismatch in conversion specifier."));
    EXPECT_EQ(Print("%q"), error("%q", "invalid flag in conversion specifier."));
    EXPECT_EQ(Print("%"), error("%", "invalid format specifier."));
    // After one selector, each later specification needs its own.
    EXPECT_EQ(Print("%0$x%d"), error("%0$x%d", "invalid field selector in specifier."));
    EXPECT_EQ(Print("%7$x"), error("%7$x", "invalid field selector in specifier."));
}

TEST_F(Table, GreatestComeLast) {
    Add(1, "", 30);
    Add(2, "", 10);
    Add(3, "", 20);
    Add(2, "", 5);
    // Key 2 adds up to 15 in two samples, so the order is 2, 3, 1 by the sums 15, 20 and 30. The
    // limit drops the front, which leaves 3 with 20 and 1 with 30.
    EXPECT_EQ(Print("%0$=d%max$=d", VP_PRINTA_LIMIT, 2), "intKey0max\n320\n130\n");
    EXPECT_EQ(Print("%0$=d", 0), "intKey0\n2\n3\n1\n");
    // No single sum overflows here, but their total does, and then no row is printed.
    Add(4, "", UINT64_MAX);
    EXPECT_EQ(Print(""),
              "VProbe drain error: aggregate samples not printed due to integer overflow\n");
}

}  // namespace
