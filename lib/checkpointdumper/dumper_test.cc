// The checkpoint file and its compression, on files in memory.
#include "lib/checkpointdumper/dumper.h"

#include <gmock/gmock.h>

#include <random>

#include "lib/checkpointdumper/fastLZ.h"
#include "lib/checkpointdumper/testing/memoryFile.h"
#include "lib/misc/encoding/littleEndian.h"

using namespace std::string_literals;
using Bytes = std::vector<uint8_t>;

namespace {

// Tests the FastLZ coder by round trips and by handwritten streams, and the dumper through files
// held in memory. Save and Restore write and read one fixed set of groups, items and blocks, and
// most of the dumper's tests are built on them. The memory file keeps a string of the calls made
// on it and can make one of them fail, which lets the tests interrupt a save or a restore at each
// call in turn. Other tests compare exact bytes, patch headers, damage files and read values at
// other widths.
Bytes BytesOf(const std::string& text) { return {text.begin(), text.end()}; }

// The same size and seed give the same bytes on each run. Random(8191) + Random(8191) is therefore
// one stretch repeated exactly 8191 bytes later.
Bytes Random(size_t size, unsigned seed = 1) {
    std::minstd_rand random(seed);
    Bytes bytes(size);
    std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random() >> 8); });
    return bytes;
}

Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// ---- FastLZ ------------------------------------------------------------------------------------

TEST(FastLZ, GivesBackWhatItWasGiven) {
    // maxLength bounds what FastLZ_Compress makes at the level it picks by size. Random bytes
    // don't shrink, so 3 of them take 4 with the run's first byte. In the last two rows the random
    // part recurs after 70300 and 80300 bytes; level 2 reaches back 73726, so only the first of
    // them saves the second copy.
    const struct {
        Bytes input;
        size_t maxLength;
    } cases[] = {
        {Random(3), 4},
        {Random(15), 16},
        {Random(4096), FastLZ_MaxCompressedSize(4096)},
        {Bytes(4096, 7), 60},
        {Random(8191) + Random(8191), 8700},  // as far back as level 1 reaches
        {Random(8192) + Random(8192), FastLZ_MaxCompressedSize(16384)},
        {Random(300) + Bytes(70000, 1) + Random(300), 700},  // only level 2 reaches that
        {Random(300) + Bytes(80000, 1) + Random(300), 1000},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        Bytes stream(FastLZ_MaxCompressedSize(row.input.size()));
        EXPECT_LE(FastLZ_Compress(row.input, stream.data()), row.maxLength);
        // Both levels must work for inputs of any size, not just for those where FastLZ_Compress
        // would choose them.
        for (const int level : {1, 2}) {
            const std::span used(stream.data(),
                                 FastLZ_CompressLevel(level, row.input, stream.data()));
            // The top three bits of the stream's first byte hold the level less one.
            EXPECT_EQ(used[0] >> 5, level - 1);
            Bytes output(row.input.size());
            EXPECT_EQ(FastLZ_Decompress(used, output), output.size());
            EXPECT_TRUE(output == row.input);
            // With room for one byte less than the text, the decoder must refuse rather than
            // return a shortened text.
            EXPECT_EQ(FastLZ_Decompress(used, std::span(output).subspan(1)), 0u);
        }
    }
}

TEST(FastLZ, DecodesStreamsOfOthers) {
    // After the literal x comes a match of 9 + 32 * 255 + 23 = 8192 bytes at distance 0, which
    // makes 8193 times x. With the y, 8194 bytes are out, so 8193 is the largest stored distance
    // that still lies within the text.
    const std::string far = "\x20x\xE0"s + std::string(32, '\xFF') + "\x17\x00\x00y"s;  // 8193 x, y
    const struct {
        std::string stream;
        std::string text;  // empty: refused
    } cases[] = {
        {"\x01"
         "ab\x40\x01"s,
         "ababab"},
        {"\x00"
         "a\xE0\xFF\x00"s,
         std::string(265, 'a')},
        {"\x20"
         "a\xE0\xFF\x01\x00"s,
         std::string(266, 'a')},
        {far + "\x3F\xFF\x00\x02"s, std::string(8193, 'x') + "yxxx"},
        {far + "\x3F\xFF\x00\x03"s, ""},  // before the start
        {"\x00"
         "a\x20\x01"s,
         ""},
        {"\x40"
         "a"s,
         ""},  // level 3
        {"\x02"
         "ab"s,
         ""},
        {"\x00"
         "a\xE0\x00"s,
         ""},
    };
    for (const auto& row : cases) {
        Bytes output(10000);
        // A refused stream gives 0 and so an empty output, which is what an empty text in the
        // table stands for.
        output.resize(FastLZ_Decompress(BytesOf(row.stream), output));
        EXPECT_TRUE(output == BytesOf(row.text)) << &row - cases;
    }
}

// ---- The file ----------------------------------------------------------------------------------

// Zeros, a page that shrinks, one that doesn't, and a rest.
const Bytes kBlock = Bytes(4096, 0) + Bytes(4096, 9) + Random(4096 + 100);

// Two groups with items of every kind. True when the file is whole.
bool Save(DumperMemoryFile* file, uint32_t version, DumperCompression compression = {}) {
    const DumperPtr owner = file->CreateDumper();
    Dumper* const dumper = owner.get();
    EXPECT_TRUE(Dumper_BeginSave(dumper, 2, "", version, compression));
    for (const char* group : {"first", "second"}) {
        EXPECT_TRUE(Dumper_BeginWriteGroup(dumper, group));
        const uint32_t value = 0x1234;
        Dumper_WriteItem(dumper, {"value", 1, 2}, &value, sizeof value);
        if (Dumper_BeginWriteBlock(dumper, {"block"}, kBlock.size(), 0xFF)) {
            Dumper_WriteBlockData(dumper, kBlock.data(), kBlock.size());
            EXPECT_TRUE(Dumper_EndWriteBlock(dumper));
        }
        // Stores the group's first letter, 'f' or 's', so that Restore notices when it is given
        // the wrong group's items.
        Dumper_WriteItem(dumper, {"last"}, group, 1);
        Dumper_EndWriteGroup(dumper);
    }
    // Returned rather than asserted, because some callers make a call of the file fail and expect
    // false.
    return Dumper_EndSave(dumper, 2);
}

// Reads everything backwards, and the block in odd pieces. True when all of it is as it was saved.
bool Restore(DumperMemoryFile* file) {
    const DumperPtr owner = file->CreateDumper();
    Dumper* const dumper = owner.get();
    if (Dumper_BeginRestore(dumper, "") != DUMPER_ERROR_SUCCESS) {
        return false;
    }
    bool same = true;
    // Groups and items are asked for in another order than they were written in, so the dumper has
    // to search for them.
    for (const char* group : {"second", "first"}) {
        char last = 0;
        uint32_t value = 0;
        uint64_t size = kBlock.size();
        Bytes block(size);
        same &= Dumper_BeginReadGroup(dumper, group) &&
                Dumper_ReadItem(dumper, {"last"}, &last, 1) && last == *group;
        if (Dumper_BeginReadBlock(dumper, {"block"}, &size)) {
            // Pieces of 5000 bytes don't line up with pages of 4096: the 12388 bytes are read as
            // 5000, 5000 and 2388, and a compressed page may be split between two reads.
            for (uint64_t done = 0; done < size; done += 5000) {
                same &= Dumper_ReadBlockData(dumper, &block[done], std::min(size - done, 5000ul));
            }
            Dumper_EndBlock(dumper);
        }
        // The order counts here: the item has to be there before its first read, and a second read
        // must fail. That failure must not spoil Dumper_EndRestore, or Restore could never return
        // true.
        same &= block == kBlock && Dumper_HasItem(dumper, {"value", 1, 2}) &&
                Dumper_ReadItem(dumper, {"value", 1, 2}, &value, 4) && value == 0x1234 &&
                !Dumper_ReadItem(dumper, {"value", 1, 2}, &value, 4);
        Dumper_EndReadGroup(dumper);
    }
    // Dumper_EndRestore stands first so that it runs even when a comparison has failed.
    return Dumper_EndRestore(dumper) && same;
}

TEST(Dumper, WritesExactlyTheseBytes) {
    DumperMemoryFile file;
    const DumperPtr dumper = file.CreateDumper();
    ASSERT_TRUE(Dumper_BeginSaveDefault(dumper.get(), 1, "") &&
                Dumper_BeginWriteGroup(dumper.get(), "g"));
    Dumper_WriteItem(dumper.get(), {"ab", 7}, "\x34\x12", 2);
    // The mask 0x7F makes the data begin at a multiple of 128, which the expected bytes below
    // show.
    ASSERT_TRUE(Dumper_BeginWriteBlock(dumper.get(), {"c"}, 3, 0x7F));
    Dumper_WriteBlockData(dumper.get(), "xyz", 3);
    ASSERT_TRUE(Dumper_EndWriteBlock(dumper.get()));
    Dumper_EndWriteGroup(dumper.get());
    // The save was begun for one group, so a second is refused, and the refusal must not keep
    // Dumper_EndSave from succeeding.
    EXPECT_FALSE(Dumper_BeginWriteGroup(dumper.get(), "one too many"));
    ASSERT_TRUE(Dumper_EndSave(dumper.get(), 1));
    const auto zeros = [](size_t count) { return std::string(count, '\0'); };
    // The header takes 12 bytes and the one descriptor 64 + 8 + 8, so the group begins at 92, or
    // 0x5C. The first item takes 10 bytes, and the block's name, two sizes and padding count end
    // at 92 + 10 + 3 + 16 + 2 = 123. Five bytes of padding then bring "xyz" to 128.
    EXPECT_EQ(file.bytes,
              BytesOf("\xD2\xBE\xD2\xBE\x08\0\0\0\x01\0\0\0g"s + zeros(63) + "\x5C" + zeros(7) +
                      "\x29" + zeros(7) +
                      "\x42\x02"
                      "ab\x07\0\0\0\x34\x12\x3F\x01"
                      "c\x03"s +
                      zeros(7) + "\x03" + zeros(7) + "\x05" + zeros(1 + 5) + "xyz" + zeros(4)));
}

TEST(Dumper, RestoresEveryVersion) {
    // The limits follow from two blocks of 12388 bytes, 24776 in all. Leaving out the page of
    // zeros in each block saves 8192 bytes and gives 16584; compressing the page of nines as well
    // brings it to about 8400. The rest is room for headers and items.
    const struct {
        uint32_t version;
        DumperCompression compression;
        size_t maxBytes;
    } cases[] = {
        {7, DumperCompression::None, 26000},   {8, DumperCompression::None, 26000},
        {11, DumperCompression::None, 26000},  {11, DumperCompression::ZeroPages, 17500},
        {11, DumperCompression::FastLZ, 9400},
    };
    for (const auto& row : cases) {
        DumperMemoryFile file;
        EXPECT_TRUE(Save(&file, row.version, row.compression) && Restore(&file)) << &row - cases;
        EXPECT_LE(file.bytes.size(), row.maxBytes) << &row - cases;
    }
    EXPECT_EQ(Dumper_ChooseVersion(false, false, 96), 7u);
    EXPECT_EQ(Dumper_ChooseVersion(true, false, 193), 9u);
    EXPECT_EQ(Dumper_ChooseVersion(true, false, 1201), 10u);
}

TEST(Dumper, AFileClaimsToBeWholeOnlyWhenItIsOnTheDisk) {
    DumperMemoryFile good;
    ASSERT_TRUE(Save(&good, 11, DumperCompression::FastLZ));
    EXPECT_THAT(good.calls, testing::EndsWith("hwshsc"));
    // The index of the last 'h', the third call from the end.
    const size_t finalHeader = good.calls.size() - 3;
    // Save must report a failure at whichever call it happens. What stays behind may pass for
    // whole only if the failure came after the final header, that is, in one of the last two
    // calls.
    for (size_t call = 0; call < good.calls.size(); call++) {
        DumperMemoryFile file = {.failingCall = call};
        EXPECT_FALSE(Save(&file, 11, DumperCompression::FastLZ)) << call;
        EXPECT_EQ(file.calls.back(), 'c');
        // Turns the failure off, so that Restore judges only the bytes that were left.
        file.failingCall = SIZE_MAX;
        EXPECT_EQ(Restore(&file), call > finalHeader) << call;
    }

    // Cleared so that the loop counts the calls of a restore alone; a failure in any of them must
    // make it return false.
    good.calls.clear();
    ASSERT_TRUE(Restore(&good));
    for (size_t call = 0; call < good.calls.size(); call++) {
        DumperMemoryFile file = {.bytes = good.bytes, .failingCall = call};
        EXPECT_FALSE(Restore(&file)) << call;
    }

    // In a stream the header can't be written again at the end, so it must appear just once.
    DumperMemoryFile stream = {.isStream = true};
    EXPECT_TRUE(Save(&stream, 8));
    EXPECT_EQ(std::ranges::count(stream.calls, 'h'), 1);
}

TEST(Dumper, RefusesHeaders) {
    // The count of groups is at 8 and the first descriptor at 12, with its name of 64 bytes, its
    // offset and its size. Adding 4 hits the upper half of a 64-bit field and makes it huge.
    // Version 6 gets the same error as 12, although it is older.
    const struct {
        size_t offset;
        uint32_t value;
        DumperError error;
        uint32_t flags = 0;
    } cases[] = {
        {0, DUMPER_MAGIC_IN_PROGRESS, DUMPER_ERROR_BAD_MAGIC},
        {0, DUMPER_MAGIC_IN_PROGRESS, DUMPER_ERROR_SUCCESS, DUMPER_RESTORE_IN_PROGRESS},
        {0, DUMPER_MAGIC_INCOMPLETE, DUMPER_ERROR_BAD_MAGIC, DUMPER_RESTORE_IN_PROGRESS},
        {0, DUMPER_MAGIC_VERSION7, DUMPER_ERROR_BAD_FORMAT},
        {4, 6, DUMPER_ERROR_NEWER_VERSION},
        {4, 12, DUMPER_ERROR_NEWER_VERSION},
        {8, UINT32_MAX, DUMPER_ERROR_BAD_FORMAT},            // 340 GB of descriptors
        {12 + 64 + 4, UINT32_MAX, DUMPER_ERROR_BAD_FORMAT},  // a group's offset
        {12 + 72 + 4, UINT32_MAX, DUMPER_ERROR_BAD_FORMAT},  // its size
    };
    for (const auto& row : cases) {
        DumperMemoryFile file;
        Save(&file, 10);
        StoreLittleEndian(&file.bytes[row.offset], row.value);
        EXPECT_EQ(Dumper_BeginRestore(file.CreateDumper().get(), "", row.flags), row.error)
            << &row - cases;
        // The temporary dumper is gone by now, so a refused file must have been closed too.
        EXPECT_EQ(file.calls.back(), 'c');
    }

    DumperMemoryFile file;
    Save(&file, 8);
    const DumperPtr dumper = file.CreateDumper();
    // Marking the file as resumed changes it, hence the flag for rewriting. Afterwards an ordinary
    // restore must refuse its magic.
    ASSERT_EQ(Dumper_BeginRestore(dumper.get(), "", DUMPER_RESTORE_REWRITE), DUMPER_ERROR_SUCCESS);
    EXPECT_TRUE(Dumper_EndRestore(dumper.get(), DumperEnd::MarkResumed));
    EXPECT_EQ(Dumper_BeginRestore(dumper.get(), ""), DUMPER_ERROR_BAD_MAGIC);
}

// The address sanitizer's build shows that none of these reaches beyond a buffer.
TEST(Dumper, SurvivesAnyDamage) {
    for (const uint32_t version : {7u, 11u}) {
        DumperMemoryFile good;
        Save(&good, version, version == 11 ? DumperCompression::FastLZ : DumperCompression::None);
        for (const bool isStream : {false, true}) {
            // Cuts the file at every 97th length. Refusal is demanded only up to four bytes before
            // the end.
            for (size_t length = 0; length < good.bytes.size() - 4; length += 97) {
                DumperMemoryFile file = {.bytes = good.bytes, .isStream = isStream};
                file.bytes.resize(length);
                EXPECT_FALSE(Restore(&file)) << length;
            }
            // Covers the 12 bytes of header, both descriptors up to byte 172, and the start of the
            // first group. The result is ignored, since some changes still leave a readable file.
            for (size_t offset = 0; offset < 340; offset++) {
                for (const uint8_t byte : Bytes{0x00, 0x11, 0x21, 0xFF}) {
                    DumperMemoryFile file = {.bytes = good.bytes, .isStream = isStream};
                    file.bytes[offset] = byte;
                    Restore(&file);
                }
            }
        }
    }
}

TEST(Dumper, ConvertsValuesThatFit) {
    // A value may change its width only if it reads the same with or without a sign. 0x80000000 in
    // 4 bytes could be negative and is refused for 8, while 0xFF stays at one byte and needs no
    // conversion.
    const struct {
        uint64_t value;
        size_t storedSize;
        size_t size;
        bool fits;
    } cases[] = {
        {0x7FFFFFFF, 4, 8, true}, {0x80000000, 4, 8, false}, {0x7F, 8, 1, true},
        {0x80, 8, 1, false},      {0x100, 2, 1, false},      {0xFF, 1, 1, true},
    };
    for (const auto& row : cases) {
        DumperMemoryFile file;
        const DumperPtr owner = file.CreateDumper();
        Dumper* const dumper = owner.get();
        ASSERT_TRUE(Dumper_BeginSaveDefault(dumper, 1, "") && Dumper_BeginWriteGroup(dumper, "g"));
        // Stores the low storedSize bytes of the value, which come first on a little-endian
        // machine.
        Dumper_WriteItem(dumper, {"v"}, &row.value, row.storedSize);
        Dumper_EndWriteGroup(dumper);
        ASSERT_TRUE(Dumper_EndSave(dumper, 1) &&
                    Dumper_BeginRestore(dumper, "") == DUMPER_ERROR_SUCCESS &&
                    Dumper_BeginReadGroup(dumper, "g"));
        uint64_t value = 0;
        EXPECT_EQ(Dumper_ReadItem(dumper, {"v"}, &value, row.size), row.fits) << &row - cases;
        // A refused read must leave the variable alone, and unlike a repeated read it also makes
        // Dumper_EndRestore fail.
        EXPECT_EQ(value, row.fits ? row.value : 0) << &row - cases;
        EXPECT_EQ(Dumper_EndRestore(dumper), row.fits) << &row - cases;
    }
}

}  // namespace
