/*
 * Runs the vector operations on small requests whose bytes are distinct letters, so that a byte in
 * the wrong place shows up in a text comparison. Make builds a request and owns its memory until
 * the test ends, and Show turns a request back into text after an operation. The cases put borders
 * inside entries, at their edges and next to empty ones. Calls that break a precondition must end
 * the process with VERIFY in the message, and log texts are looked up in capturedLog, which Make
 * clears first.
 */
#include "lib/misc/containers/ioVector.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "lib/log/capturedLog.h"

namespace {

constexpr uint32_t kSectorSize = 4;

// A vector over pieces of the lengths given, filled with letters from 'a' on.
class IoVectorTest : public testing::Test {
  protected:
    IOVector* Make(uint64_t startSector, std::vector<size_t> lengths) {
        capturedLog.clear();
        auto& made = made_.emplace_back(std::make_unique<Made>());
        for (size_t length : lengths) {
            std::string& text = made->texts.emplace_back();
            for (size_t i = 0; i < length; i++) {
                text += static_cast<char>('a' + made->bytes++);
            }
        }
        // Addresses are taken only now that the list of texts is complete: a growing vector moves
        // its strings, and a short string may keep its letters inside itself.
        for (std::string& text : made->texts) {
            // An empty piece gets a null base, so the operations also meet entries without memory.
            made->entries.push_back({text.empty() ? nullptr : text.data(), text.size()});
        }
        // The sector count rounds down, so the lengths should add up to a multiple of 4.
        made->vector = {startSector, made->bytes / kSectorSize,
                        made->bytes, static_cast<uint32_t>(lengths.size()),
                        true,        made->entries.data(),
                        nullptr};
        return &made->vector;
    }

  private:
    struct Made {
        std::vector<std::string> texts;
        std::vector<iovec> entries;
        size_t bytes = 0;
        IOVector vector;
    };
    // Held by pointer, so that a vector returned earlier stays valid when a test makes a second
    // one.
    std::vector<std::unique_ptr<Made>> made_;
};

// "start+sectors:" and the entries' texts.
std::string Show(const IOVector* vector) {
    std::string text =
        std::to_string(vector->startSector) + "+" + std::to_string(vector->numSectors) + ":";
    size_t bytes = 0;
    for (uint32_t i = 0; i < vector->numEntries; i++) {
        const iovec& entry = vector->entries[i];
        // The space comes before an empty entry too, which is why {2, 0, 6} shows two spaces
        // between "ab" and "cdefgh".
        text += " " + std::string(static_cast<char*>(entry.iov_base), entry.iov_len);
        bytes += entry.iov_len;
    }
    // Holds only where the entries are exactly as long as the request, so a zero marker cannot be
    // shown this way.
    EXPECT_EQ(vector->numBytes, bytes);
    return text;
}

TEST_F(IoVectorTest, Splits) {
    struct Case {
        std::vector<size_t> lengths;
        uint64_t numSectors;
        const char* piece;
        const char* rest;
    };
    for (const Case& c : {
             // Two sectors of {2, 4, 6} are 8 bytes: the first two entries and 2 bytes of the
             // third, whose other 4 stay in the rest. When the piece takes everything, the rest
             // keeps no entry, not even an empty one.
             Case{{4, 4}, 1, "7+1: abcd", "8+1: efgh"},
             Case{{12}, 1, "7+1: abcd", "8+2: efghijkl"},
             Case{{2, 4, 6}, 2, "7+2: ab cdef gh", "9+1: ijkl"},
             Case{{2, 0, 6}, 2, "7+2: ab  cdefgh", "9+0:"},
             Case{{4, 4}, 0, "7+0:", "7+2: abcd efgh"},
         }) {
        IOVector* vector = Make(7, c.lengths);
        auto piece = IOV_Split(vector, c.numSectors, kSectorSize);
        EXPECT_EQ(Show(piece.get()), c.piece);
        EXPECT_EQ(Show(vector), c.rest);
        EXPECT_TRUE(piece->read);
    }
    EXPECT_DEATH(static_cast<void>(IOV_Split(Make(0, {4}), 2, kSectorSize)), "VERIFY");
}

TEST_F(IoVectorTest, ZeroMarkerStaysIntact) {
    iovec entry{IOV_ZERO_MARKER, 0};
    IOVector vector{5, 3, 3 * kSectorSize, 1, false, &entry, nullptr};
    // The entry has length 0, so the split cannot count bytes in it: both halves must keep the
    // marker and share out only the sectors and bytes.
    auto piece = IOV_Split(&vector, 2, kSectorSize);
    EXPECT_TRUE(IOV_IsZeroMarker(piece.get()));
    EXPECT_EQ(piece->startSector, 5u);
    EXPECT_EQ(piece->numBytes, 2 * kSectorSize);
    EXPECT_TRUE(IOV_IsZeroMarker(&vector));
    EXPECT_EQ(vector.startSector, 7u);
    EXPECT_EQ(vector.numSectors, 1u);
    EXPECT_EQ(vector.numBytes, kSectorSize);
    EXPECT_TRUE(IOV_IsZero(&vector));
    // The marker is no usable address, so a write through it would most likely crash the test.
    IOV_Zero(&vector);
}

TEST_F(IoVectorTest, Duplicates) {
    IOVector* vector = Make(1, {4, 8});
    EXPECT_EQ(Show(IOV_Duplicate(vector).get()), "1+3: abcd efghijkl");
    // The vector has two entries: room for one sends the copy to the heap, room for two does not.
    for (size_t capacity : {1, 2}) {
        iovec entries[2];
        IOVector copy;
        IOV_DuplicateInto(vector, {entries, capacity}, &copy);
        EXPECT_EQ(Show(&copy), "1+3: abcd efghijkl");
        EXPECT_EQ(copy.allocEntries != nullptr, capacity < 2);
        free(copy.allocEntries);
    }
}

TEST_F(IoVectorTest, ZerosAndTests) {
    // The entry starts at index 1, off any alignment, and the last byte set is 1 + 199 = 200.
    char memory[201] = {};
    for (size_t length : {0, 1, 63, 64, 65, 199}) {
        for (size_t set = 0; set <= length; set++) {
            memory[1 + set] = 1;  // the last one lies behind the entry
            iovec entry;
            IOVector vector;
            // With sectors of one byte, the length is the sector count as well as the byte count.
            IOV_InitSingleEntry(&vector, &entry, 0, length, 1, memory + 1, false);
            // With `set` equal to `length`, the byte lies just behind the entry and must not
            // count.
            EXPECT_EQ(IOV_IsZero(&vector), set == length) << length << " " << set;
            IOV_Zero(&vector);
            EXPECT_TRUE(IOV_IsZero(&vector));
            memory[1 + set] = 0;
        }
    }
    IOVector* vector = Make(0, {4, 4});
    // 6 of the 8 bytes: the whole first entry and half of the second, so "gh" must survive.
    vector->numBytes = 6;
    IOV_Zero(vector);
    EXPECT_EQ(std::string(static_cast<char*>(vector->entries[1].iov_base), 4),
              std::string("\0\0gh", 4));
    vector->numBytes = 9;
    EXPECT_DEATH(IOV_Zero(vector), "VERIFY");
    vector->numEntries = 0;
    EXPECT_TRUE(IOV_IsZero(vector));
}

TEST_F(IoVectorTest, CopiesAtOffsets) {
    struct Case {
        size_t offset;
        size_t length;
        const char* copied;
        bool logs;
    };
    for (const Case& c :
         {Case{0, 3, "abc", false}, Case{2, 4, "cdef", false}, Case{3, 2, "de", false},
          Case{6, 9, "gh", false}, Case{8, 1, "", true}, Case{SIZE_MAX, 1, "", true}}) {
        // The entries are "abc", an empty one, "de" and "fgh". Offset 3 must skip the empty one
        // and land on 'd'; offset 6 leaves 2 bytes of the 9 asked for; offset 8 is the first
        // beyond the list.
        IOVector* vector = Make(0, {3, 0, 2, 3});
        std::span<const iovec> entries{vector->entries, vector->numEntries};
        char buffer[10] = {};
        EXPECT_EQ(IOV_CopyOutAt(entries, buffer, c.length, c.offset), strlen(c.copied));
        EXPECT_STREQ(buffer, c.copied);
        EXPECT_EQ(capturedLog.find("invalid iov offset\n") != capturedLog.npos, c.logs)
            << capturedLog;

        std::string expected = Show(vector);
        for (const char* letter = c.copied; *letter; letter++) {
            // Each letter occurs once in the text, so the first match is the right one.
            expected[expected.find(*letter)] = 'X';
        }
        EXPECT_EQ(IOV_CopyInAt("XXXXXXXXX", c.length, entries, c.offset), strlen(c.copied));
        EXPECT_EQ(Show(vector), expected);
    }
}

TEST_F(IoVectorTest, GathersAndScatters) {
    IOVector* vector = Make(0, {3, 5});
    std::span<const iovec> entries{vector->entries, vector->numEntries};
    char buffer[10] = {};
    // 4 bytes end inside the second entry. The next call asks for 10, gets the 8 there are, and
    // the zeros behind them end the string.
    IOV_GatherToBuffer(entries, buffer, 4);
    EXPECT_STREQ(buffer, "abcd");
    IOV_GatherToBuffer(entries, buffer, sizeof buffer);
    EXPECT_STREQ(buffer, "abcdefgh");
    IOV_ScatterFromBuffer("1234", 4, entries);
    EXPECT_EQ(Show(vector), "0+2: 123 4efgh");
    EXPECT_DEATH(IOV_ScatterFromBuffer(nullptr, 4, entries), "VERIFY");
}

TEST_F(IoVectorTest, CopiesTheOverlap) {
    // Counted in bytes, this distance overflows 64 bits to 0, so arithmetic on byte positions
    // would take the two requests for the same place.
    constexpr uint64_t kFar = 1ull << 63;
    struct Case {
        uint64_t source;
        uint64_t destination;
        const char* result;  // of the destination; null for no overlap
    };
    for (const Case& c :
         {Case{10, 10, "10+3: abc defghi jkl"}, Case{11, 10, "10+3: ABC Dabcde fgh"},
          Case{10, 11, "11+3: efg hijklI JKL"}, Case{13, 10, nullptr}, Case{10, 13, nullptr},
          Case{10, 10 + kFar, nullptr}, Case{10 + kFar, 10, nullptr}}) {
        IOVector* source = Make(c.source, {5, 7});
        IOVector* destination = Make(c.destination, {3, 6, 3});
        for (uint32_t i = 0; i < destination->numEntries; i++) {
            for (size_t j = 0; j < destination->entries[i].iov_len; j++) {
                // Capitals mark the bytes that the copy left alone. With the source at 11 and the
                // destination at 10, sectors 11 and 12 are shared: "ABCD" stays and 8 bytes from
                // the source's start follow.
                static_cast<char*>(destination->entries[i].iov_base)[j] -= 'a' - 'A';
            }
        }
        std::string before = Show(destination);
        size_t copied = IOV_CopyOverlap(source, destination, 2);
        EXPECT_EQ(Show(destination), c.result ? c.result : before);
        EXPECT_EQ(copied == 0, c.result == nullptr);
        EXPECT_EQ(capturedLog.find("- no overlap!\n") != capturedLog.npos, c.result == nullptr)
            << capturedLog;
    }
}

}  // namespace
