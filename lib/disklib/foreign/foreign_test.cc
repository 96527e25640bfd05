// Images of other programs, composed here byte by byte.
#include <algorithm>
#include <functional>

#include "lib/disklib/foreign/foreignImage.h"
#include "lib/disklib/testing/extentModel.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/uuid/uuid.h"

// Keeps the tests quiet unless QEV_TEST_LOG is in the environment; any value will do, even an
// empty one.
void LogV(int, const char* format, va_list arguments) {
    if (getenv("QEV_TEST_LOG") != nullptr) {
        vfprintf(stderr, format, arguments);
    }
}

namespace {

constexpr size_t kKiB = 1024;
constexpr size_t kMiB = 1024 * kKiB;

// A file in the making. It grows with what is put into it.
struct Image {
    // Bytes that nobody sets are zero, since growing fills them in. The pointer is good until the
    // next call that makes the file grow, so use it at once.
    uint8_t* At(size_t offset, size_t length) {
        bytes.resize(std::max(bytes.size(), offset + length));
        return reinterpret_cast<uint8_t*>(bytes.data() + offset);
    }
    void Put(size_t offset, std::string_view text) {
        memcpy(At(offset, text.size()), text.data(), text.size());
    }
    void Big(size_t offset, uint64_t value, size_t width = 4) {
        StoreBigEndian(At(offset, width), value, width);
    }
    // Copies the value's low bytes as they lie in memory, which is little-endian order on a
    // little-endian host. The width may be 8 at most.
    void Little(size_t offset, uint64_t value, size_t width = 4) {
        memcpy(At(offset, width), &value, width);
    }
    void Fill(size_t offset, size_t length, char value) {
        memset(At(offset, length), value, length);
    }
    // The text must be a valid GUID, as the parsed result is used without a test.
    void Guid(size_t offset, const char* text) {
        const EFIGuid guid = *UUID_ParseGuid(text);
        memcpy(At(offset, sizeof guid), &guid, sizeof guid);
    }
    // Meant for ASCII text. Shifting a character by 8 puts it into the second byte, which makes
    // the pair big-endian: "A" becomes 00 41. No NUL is added.
    void Utf16(size_t offset, std::string_view text, bool bigEndian = false) {
        for (size_t i = 0; i < text.size(); i++) {
            Little(offset + 2 * i, text[i] << (bigEndian ? 8 : 0), 2);
        }
    }
    // The field must still be zero while the bytes are summed, because it lies within the summed
    // range. So this comes last, after the other fields are set. The field's place counts from the
    // offset.
    void VhdChecksum(size_t offset, size_t length, size_t field) {
        uint32_t sum = 0;
        std::for_each_n(At(offset, length), length, [&](uint8_t byte) { sum += byte; });
        Big(offset + field, ~sum);
    }
    // The checksum covers its own field, which therefore has to be cleared first. That also makes
    // it possible to seal a structure again after a change.
    void Crc(size_t offset, size_t length) {
        Little(offset + 4, 0);
        Little(offset + 4, Crc32c_Update(0, At(offset, length), length));
    }

    std::string bytes;
};

// ---- VHD ----------------------------------------------------------------------------------------

constexpr uint64_t kVhdSectors = 3 * 1024 - 8;  // three blocks of 512 KiB

std::string VhdFooter(uint32_t type) {
    Image footer;
    footer.Put(0, "conectix");
    footer.Big(8, 2);
    footer.Big(12, 0x10000);
    // A fixed image has no further header, which all ones express. The other types point to byte
    // 512, where DynamicVhd puts theirs.
    footer.Big(16, type == 2 ? UINT64_MAX : 512, 8);
    footer.Big(40, kVhdSectors * 512, 8);
    footer.Big(48, kVhdSectors * 512, 8);
    footer.Big(60, type);
    footer.VhdChecksum(0, 512, 64);
    return footer.bytes;
}

// The contents come first and the footer last, so the first bytes of the file belong to the guest.
// The tests with forged descriptors build on that.
Image FixedVhd(char contents) { return {std::string(kVhdSectors * 512, contents) + VhdFooter(2)}; }

// Without a block. With a parent it is a differencing image.
Image DynamicVhd(const std::string& parent = "") {
    // The layout is a copy of the footer at 0, the header at 512, the block table at 1536, the
    // locators' texts at 2048 and the last footer at 2560.
    Image image = {VhdFooter(parent.empty() ? 3 : 4)};
    image.Put(512, "cxsparse");
    image.Big(520, UINT64_MAX, 8);
    image.Big(528, 1536, 8);
    image.Big(536, 0x10000);
    image.Big(540, 3);
    image.Big(544, 512 * kKiB);
    const std::pair<const char*, std::string> locators[] = {{"W2ku", "C:\\" + parent},
                                                            {"W2ru", ".\\" + parent}};
    // Runs not at all without a parent, and the space for the texts then stays zero.
    for (size_t i = 0; i < 2 && !parent.empty(); i++) {
        image.Utf16(576, parent, true);
        image.Put(1088 + 24 * i, locators[i].first);
        // The length is in bytes, two for each character: ".\fixed.vhd" has 11 characters and
        // gives 22. With the texts 256 bytes apart, one may have 128 characters.
        image.Big(1096 + 24 * i, 2 * locators[i].second.size());
        image.Big(1104 + 24 * i, 2048 + 256 * i, 8);
        image.Utf16(2048 + 256 * i, locators[i].second);
    }
    // The sum covers the locator entries, so it must follow them. Their texts lie outside the
    // header and aren't part of it.
    image.VhdChecksum(512, 1024, 36);
    // An entry of all ones is a block that the image doesn't have.
    image.Fill(1536, 512, '\xFF');
    image.Put(2560, image.bytes.substr(0, 512));
    return image;
}

// ---- VHDX ---------------------------------------------------------------------------------------

constexpr size_t kHeader2 = 128 * kKiB, kRegions = 192 * kKiB, kLog = kMiB, kMetadata = 2 * kMiB,
                 kBAT = 3 * kMiB;
constexpr size_t kItems = kMetadata + 64 * kKiB;  // 512 bytes for each, in the order below

// Four blocks of 1 MiB: present with 'a', zero, absent, and absent.
Image Vhdx(const std::string& parent = "") {
    Image image = {"vhdxfile"};
    for (const size_t header : {64 * kKiB, kHeader2}) {
        image.Put(header, "head");
        // The sequence numbers come out as 64 and 128, so the second header is the current one.
        // That is why the tests change the header at kHeader2.
        image.Little(header + 8, header / kKiB, 8);
        image.Little(header + 66, 1, 2);
        image.Little(header + 68, kMiB);
        image.Little(header + 72, kLog, 8);
        image.Crc(header, 4 * kKiB);
    }
    image.Put(kRegions, "regi");
    image.Little(kRegions + 8, 2);
    const std::pair<const char*, size_t> regions[] = {
        {"2dc27766-f623-4200-9d64-115e9bfd4a08", kBAT},
        {"8b7ca206-4790-4b9a-b8fe-575f050f886e", kMetadata}};
    for (size_t i = 0; i < 2; i++) {
        image.Guid(kRegions + 16 + 32 * i, regions[i].first);
        image.Little(kRegions + 32 + 32 * i, regions[i].second, 8);
        // One write of 8 bytes sets two fields of 4: the length of 1 MiB in the lower half and a 1
        // in the upper. Several lines below do the same.
        image.Little(kRegions + 40 + 32 * i, kMiB | 1ull << 32, 8);
    }
    image.Crc(kRegions, 64 * kKiB);
    // The second copy is taken after the checksum was stored, so it is valid as well.
    image.Put(256 * kKiB, image.bytes.substr(kRegions, 64 * kKiB));
    const std::tuple<const char*, uint64_t, size_t> items[] = {
        {"caa16737-fa36-4d43-b3b6-33f0aa44e76b", kMiB | uint64_t{parent.empty() ? 0u : 2u} << 32,
         8},
        {"2fa54224-cd1b-4876-b211-5dbed83bf4b8", 4 * kMiB, 8},
        {"8141bf1d-a96f-4709-ba47-f233a8faab5f", 512, 4},
        {"cda348c7-445d-4471-9cc9-e9885251c556", 512, 4},
        {"beca12ab-b2e6-4523-93ef-c309e000c746", 1, 16},
        {"a8d35f2d-b30b-454d-abf7-d3d84834ab0c", 0, 512},
    };
    image.Put(kMetadata, "metadata");
    // The sixth item, the parent locator, exists for a child only. The loop below has to use the
    // same count.
    image.Little(kMetadata + 10, parent.empty() ? 5 : 6, 2);
    for (size_t i = 0; i < (parent.empty() ? 5 : 6); i++) {
        const auto& [guid, value, length] = items[i];
        image.Guid(kMetadata + 32 + 32 * i, guid);
        // The position counts from the start of the metadata region, so item i lies at kItems +
        // 512 * i in the file.
        image.Little(kMetadata + 48 + 32 * i, (64 * kKiB + 512 * i) | length << 32, 8);
        image.Little(kMetadata + 56 + 32 * i, 4);
        image.Little(kItems + 512 * i, value, 8);
    }
    if (!parent.empty()) {
        const size_t locator = kItems + 5 * 512;
        image.Guid(locator, "b04aefb7-d19e-4a81-b789-25b8e9445913");
        image.Little(locator + 18, 1, 2);
        // Key and value begin 100 and 200 bytes behind the start of the locator, where the two
        // texts are put below.
        image.Little(locator + 20, 100 | 200ull << 32, 8);
        // Both lengths are in bytes and 16 bits wide: 26 for the 13 characters of "relative_path",
        // and twice the length of the parent's name in the upper half.
        image.Little(locator + 28, 26 | 2 * parent.size() << 16);
        image.Utf16(locator + 100, "relative_path");
        image.Utf16(locator + 200, parent);
    }
    // An entry holds the block's place in the file together with a state in its low bits: 6 is
    // present and 2 is zero. The last two entries stay 0, which is absent.
    image.Little(kBAT, 4 * kMiB | 6, 8);
    image.Little(kBAT + 8, 2, 8);
    image.Fill(4 * kMiB, kMiB, 'a');
    return image;
}

// What a disk made of such blocks should read as, with 1 MiB for each character and zeros for '0'.
DiskImage Blocks(std::string_view contents) {
    DiskImage image;
    for (const char value : contents) {
        image.insert(image.end(), kMiB, value == '0' ? 0 : value);
    }
    return image;
}

// An entry of two pages, which replaces the first page of the block table; or of one, which zeroes
// it. The ring wraps.
void AddLogEntry(Image* image, size_t page, uint64_t sequence, size_t tailPage,
                 std::vector<uint64_t> table) {
    constexpr const char* kGuid = "11111111-2222-3333-4444-555555555555";
    // The header must name the same GUID as the entry for the log to count. Changing the header
    // breaks its checksum, so it is sealed again at once.
    image->Guid(kHeader2 + 48, kGuid);
    image->Crc(kHeader2, 4 * kKiB);
    const size_t length = table.empty() ? 4 * kKiB : 8 * kKiB;
    Image entry = {"loge"};
    entry.Little(8, length);
    // The tail is the byte position in the ring of the entry at which the replay begins. An entry
    // that names its own page starts a sequence of its own.
    entry.Little(12, tailPage * 4 * kKiB);
    entry.Little(16, sequence, 8);
    entry.Little(24, 1);
    entry.Guid(32, kGuid);
    entry.Little(48, 5 * kMiB, 8);
    entry.Little(56, 6 * kMiB, 8);
    entry.Put(64, table.empty() ? "zero" : "desc");
    // The first table value travels in the descriptor, because the start of the data page is taken
    // by its mark. Hence the loop below begins with 1.
    entry.Little(72, table.empty() ? 4 * kKiB : table[0], 8);
    entry.Little(80, kBAT, 8);
    entry.Little(88, sequence, 8);
    if (!table.empty()) {
        entry.Put(4 * kKiB, "data");
        for (size_t i = 1; i < table.size(); i++) {
            entry.Little(4 * kKiB + 8 * i, table[i], 8);
        }
        entry.Little(8 * kKiB - 4, sequence);
    }
    // The checksum covers both pages, so it is formed once the data page is complete.
    entry.Crc(0, length);
    for (size_t at = 0; at < length; at += 4 * kKiB) {
        // The ring has 256 pages. An entry of two pages that starts on page 255 continues on page
        // 0.
        image->Put(kLog + (page * 4 * kKiB + at) % kMiB, entry.bytes.substr(at, 4 * kKiB));
    }
}

// ---- Parallels ----------------------------------------------------------------------------------

// Blocks of 8 sectors, filled with the characters; '0' is absent.
Image Parallels(std::string_view blocks) {
    Image image = {"WithoutFreeSpace"};
    // Six fields of 4 bytes from byte 16 on. The block size ends up at byte 28 and the disk's
    // length in sectors at byte 36, where the damaged images further down change them.
    const uint64_t fields[] = {2, 1, blocks.size(), 8, blocks.size(), 8 * blocks.size()};
    for (size_t i = 0; i < std::size(fields); i++) {
        image.Little(16 + 4 * i, fields[i]);
    }
    // Fills the header up to a full sector, so that the first block begins at sector 1.
    image.At(0, 512);
    // Going backwards gives the blocks another order in the file than on the disk: for "a0b" the
    // block b lies at sector 1 and a at sector 9. A reader that ignores the table would be found
    // out.
    for (size_t i = blocks.size(); i-- > 0;) {
        if (blocks[i] != '0') {
            image.Little(64 + 4 * i, image.bytes.size() / 512);
            image.bytes.append(4 * kKiB, blocks[i]);
        }
    }
    return image;
}

// The counterpart of Blocks for these images, with 4 KiB for each character.
DiskImage SmallBlocks(std::string_view contents) {
    DiskImage image;
    for (const char value : contents) {
        image.insert(image.end(), 4 * kKiB, value == '0' ? 0 : value);
    }
    return image;
}

// A disk of 32 sectors in two halves, with a base and a snapshot for each. The second half is
// listed first, so a reader has to go by the start sectors and not by the order.
constexpr char kParallelsXml[] = R"(<?xml version="1.0"?>
<Parallels_disk_image>
 <Disk_Parameters><Disk_size>0x20</Disk_size><Cylinders>1</Cylinders><Heads>1</Heads><Sectors>32</Sectors></Disk_Parameters>
 <StorageData>
  <Storage><Start>16</Start><End>32</End><Blocksize>8</Blocksize>
   <Image><GUID>{1}</GUID><Type>Plain</Type><File>base2.hds</File></Image>
   <Image><GUID>{2}</GUID><Type>Compressed</Type><File>top2.hds</File></Image></Storage>
  <Storage><Start>0</Start><End>16</End><Blocksize>8</Blocksize>
   <Image><GUID>{1}</GUID><Type>Compressed</Type><File>base1.hds</File></Image>
   <Image><GUID>{2}</GUID><Type>Compressed</Type><File>top1.hds</File></Image></Storage>
 </StorageData>
 <Snapshots>
  <Shot><GUID>{1}</GUID><ParentGUID>{00000000-0000-0000-0000-000000000000}</ParentGUID></Shot>
  <Shot><GUID>{2}</GUID><ParentGUID>{1}</ParentGUID></Shot>
 </Snapshots>
</Parallels_disk_image>)";

class ForeignImageTest : public DiskTest {
  protected:
    // Whether an independent reader of these formats finds the same contents. It is asked sector by
    // sector, since its long reads miss data in partly filled blocks.
    void ExpectPeerReads(const std::string& name, const DiskImage& image) {
        // Skipping returns from this helper alone, so the checks that follow in the test still
        // run, although it is then reported as skipped.
        if (Shell("/usr/bin/python3 -c 'import pyvhdi'").ends_with("FAILED")) {
            GTEST_SKIP() << "python3-libvhdi isn't installed";
        }
        EXPECT_EQ(Shell("/usr/bin/python3 -c \"import pyvhdi; f = pyvhdi.open('" + name +
                        "'); open('raw', 'wb').write(b''.join(f.read(512) "
                        "for _ in range(f.get_media_size() // 512)))\""),
                  "");
        // Comparing inside EXPECT_TRUE keeps megabytes of contents out of the message when they
        // differ.
        EXPECT_TRUE(ReadFile("raw") == std::string(image.begin(), image.end())) << name;
    }

    testing::AssertionResult Reads(const std::string& name, const DiskImage& image) {
        const TestDisk disk = Open(name, kReadOnly);
        // A disk that doesn't open becomes a failed assertion with a message, rather than a null
        // pointer for Holds.
        return disk != nullptr ? Holds(disk.get(), image)
                               : testing::AssertionFailure() << "doesn't open";
    }
};

TEST_F(ForeignImageTest, VhdImagesKeepWhatWasSyncedThroughAnyCrash) {
    RecordingStore store;
    for (const auto& [kind, child, held] :
         {std::tuple(EXTENT_VPCFLAT, false, true), std::tuple(EXTENT_VPCSPARSE, false, false),
          std::tuple(EXTENT_VPCSPARSE, true, true)}) {
        SCOPED_TRACE(testing::Message() << kind << (child ? " with a parent" : ""));
        const std::string bytes =
            (kind == EXTENT_VPCFLAT ? FixedVhd(0) : DynamicVhd(child ? "p" : "")).bytes;
        store.objects[RecordingStore::Uri("vhd")].assign(bytes.begin(), bytes.end());
        store.holdsRequests = held;
        // The product is 0 unless the tests are shuffled, so plain runs repeat the same steps,
        // while shuffled ones vary with the seed of the run.
        store.random.seed(testing::UnitTest::GetInstance()->random_seed() *
                          GTEST_FLAG_GET(shuffle));
        ExtentUnderTest disk;
        disk.params.kind = kind;
        disk.line = '"' + RecordingStore::Uri("vhd") + '"';
        // A child without blocks shows what lies beneath it, so the model must expect the parent's
        // pattern there instead of zeros.
        disk.underneath = child ? kParentStamp : 0;
        ExtentModel model(&store, &disk, {.steps = 20, .maxSectors = 700, .crashStride = 2});
        // A fatal failure in the run ends the test here, before any crash is tried.
        ASSERT_NO_FATAL_FAILURE(model.Run());
        model.CrashEverywhere(RecordingStore::Crash::Power);
    }
}

TEST_F(ForeignImageTest, VhdImagesAreDisksAndStayValidForOthers) {
    WriteFile("fixed.vhd", FixedVhd('f').bytes);
    WriteFile("dynamic.vhd", DynamicVhd().bytes);
    WriteFile("child.vhd", DynamicVhd("fixed.vhd").bytes);
    DiskImage fixed(kVhdSectors * 512, 'f');
    DiskImage dynamic(fixed.size());
    Scribble("fixed.vhd", &fixed, 1);
    Scribble("dynamic.vhd", &dynamic, 2);
    // The copy has to come after the writes to fixed.vhd, as the child shows its parent's contents
    // wherever it has none of its own.
    DiskImage child = fixed;
    Scribble("child.vhd", &child, 3);
    // Checked after the child was written to, so this also shows that those writes didn't reach
    // the parent.
    EXPECT_TRUE(Holds("fixed.vhd", fixed));
    EXPECT_TRUE(Holds("dynamic.vhd", dynamic));
    EXPECT_TRUE(Holds("child.vhd", child));
    ExpectPeerReads("fixed.vhd", fixed);
    ExpectPeerReads("dynamic.vhd", dynamic);

    Image old = FixedVhd('o');
    // Leaves a footer of 511 bytes, which must be recognized too. The expected contents below
    // therefore end 511 bytes before the end of the file.
    old.bytes.pop_back();
    old.Put(0, "# Disk DescriptorFile\nversion=1\n");  // as its guest may
    WriteFile("old.vhd", old.bytes);
    EXPECT_TRUE(Holds("old.vhd", DiskImage(old.bytes.begin(), old.bytes.end() - 511)));

    // The rows reach the four track lengths in turn. In the last, 20000 / 17 is 1176, and 1176 / 4
    // heads is 294 cylinders.
    const uint32_t geometries[][4] = {{83886080, 20560, 16, 255},
                                      {2097152, 2080, 16, 63},
                                      {400000, 806, 16, 31},
                                      {20000, 294, 4, 17}};
    for (const auto& [capacity, cylinders, heads, sectors] : geometries) {
        const DescriptorLegacyInfo info = ForeignImage_LegacyInfo(capacity, 1);
        EXPECT_EQ(std::tie(info.cylinders, info.heads, info.sectors),
                  std::tie(cylinders, heads, sectors));
    }
}

TEST_F(ForeignImageTest, VhdxImagesAreReadThroughTheirBitmapsAndLogs) {
    WriteFile("base.vhdx", Vhdx().bytes);
    EXPECT_TRUE(Reads("base.vhdx", Blocks("a000")));
    // Without kReadOnly the open is refused, which shows that these images can't be written.
    EXPECT_EQ(OpenResult("base.vhdx"), DISKLIB_OPENRDONLY);

    for (const size_t sectorBytes : {512, 4096}) {
        Image child = Vhdx("base.vhdx");
        child.Little(kItems + 2 * 512, sectorBytes);
        child.Fill(4 * kMiB, kMiB, 'c');
        // State 7 is a block that is present in part. The bitmap decides for each sector whether
        // it comes from the child or from the parent.
        child.Little(kBAT, 4 * kMiB | 7, 8);
        // The bitmap's entry follows those of the blocks that it serves: it is entry 4096 with
        // sectors of 512 bytes, and entry 32768 with sectors of 4096.
        child.Little(kBAT + 8 * sectorBytes * 8, 5 * kMiB | 6, 8);
        child.Fill(5 * kMiB, kMiB, 0);
        // The low four bits of the second byte stand for the sectors 8 to 11. Just these are
        // expected from the child below, and the rest from base.vhdx.
        child.Little(5 * kMiB + 1, 0x0F, 1);
        WriteFile("child.vhdx", child.bytes);
        DiskImage expected = Blocks("a000");
        std::fill_n(expected.begin() + 8 * sectorBytes, 4 * sectorBytes, 'c');
        EXPECT_TRUE(Reads("child.vhdx", expected)) << sectorBytes;
    }

    // Block 3 lies behind the file's end. The entry with the number 3 is older than the others.
    Image logged = Vhdx();
    AddLogEntry(&logged, 9, 3, 9, {2, 2, 2, 4 * kMiB | 6});
    // This entry clears the first page of the block table, so the block with 'a' is absent after
    // the replay. Had the older entry been used, 'a' would appear as block 3.
    AddLogEntry(&logged, 254, 7, 254, {});
    WriteFile("logged.vhdx", logged.bytes);
    EXPECT_TRUE(Reads("logged.vhdx", Blocks("0000")));
    // Continues the sequence that starts on page 254 and wraps around to page 0. The block at 4
    // MiB becomes block 1, and block 3 reads as zeros since the file has nothing there.
    AddLogEntry(&logged, 255, 8, 254, {0, 4 * kMiB | 6, 0, 5 * kMiB | 6});
    WriteFile("logged.vhdx", logged.bytes);
    EXPECT_TRUE(Reads("logged.vhdx", Blocks("0a00")));
    // The log was replayed for the reader alone; the file on disk must not have changed.
    EXPECT_TRUE(ReadFile("logged.vhdx") == logged.bytes);
    ExpectPeerReads("base.vhdx", Blocks("a000"));
}

TEST_F(ForeignImageTest, GuestCannotTurnItsRawImageIntoADescriptor) {
    WriteFile("secret", std::string(kVhdSectors * 512, 's'));
    WriteFile("secret.vhd", FixedVhd('s').bytes);
    // Two descriptors that name a file as their extent, and an image that names one as its parent.
    // If any were believed, the guest would read contents that aren't its own.
    const std::string forgeries[] = {
        std::string("version=1\nRW 8 FLAT \"secret\" 0\n") + '\0',
        std::string("DRIVETYPE ide\nACCESS \"secret\" 0 8\n") + '\0',
        DynamicVhd("secret.vhd").bytes,
    };
    for (const std::string& forgery : forgeries) {
        SCOPED_TRACE(testing::Message() << "row " << &forgery - forgeries);
        WriteFile("plain.hdd", forgery);
        // Refusing is the expected outcome: the bytes are neither followed as a descriptor nor
        // passed on as a plain disk.
        EXPECT_EQ(OpenResult("plain.hdd"), DISKLIB_INVALIDDISK);
    }
    // Under another name its first bytes would be believed, so no guest may get to write them.
    WriteFile("fixed.img", FixedVhd('f').bytes);
    EXPECT_EQ(OpenResult("fixed.img"), DISKLIB_INVALIDDISK);
    Image forged = FixedVhd('f');
    forged.Put(0, forgeries[0]);
    WriteFile("FIXED.VHD", forged.bytes);
    // With this name the file counts as a fixed image, in capitals too, and the forged text is
    // nothing but the disk's first bytes. The footer isn't part of the contents.
    EXPECT_TRUE(Holds("FIXED.VHD", DiskImage(forged.bytes.begin(), forged.bytes.end() - 512)));
}

TEST_F(ForeignImageTest, ParallelsImagesAreDisks) {
    WriteFile("sparse", Parallels("a0b").bytes);
    WriteFile("plain.hdd", std::string(4 * kKiB, 'p'));
    EXPECT_TRUE(Reads("plain.hdd", SmallBlocks("p")));
    const DiskImage data = SmallBlocks("x");
    EXPECT_EQ(OpenResult("sparse"), DISKLIB_OPENRDONLY);  // a guest's writes would fail
    EXPECT_TRUE(Reads("sparse", SmallBlocks("a0b")));
    WriteFile("whole", Parallels("abc").bytes);
    // Sector 16 begins the third block, which exists, so the write works. The temporary disk is
    // closed at the end of this statement, before the file is opened again.
    EXPECT_EQ(DiskLib_Write(Open("whole").get(), 16, 8, data.data()), DISKLIB_SUCCESS);
    EXPECT_TRUE(Reads("whole", SmallBlocks("abx")));

    WriteFile("base1.hds", Parallels("a0").bytes);
    WriteFile("base2.hds", std::string(8 * kKiB, 'b'));
    WriteFile("top1.hds", Parallels("00").bytes);
    WriteFile("top2.hds", Parallels("0t").bytes);
    WriteFile("DiskDescriptor.xml", kParallelsXml);
    // Opening one of the files gives the whole disk of 32 sectors. The snapshot has one block,
    // 't'; the others show through from the bases, and the second block is in neither file.
    EXPECT_TRUE(Reads("top1.hds", SmallBlocks("a0bt")));
    if (HasProgram("xmllint")) {
        EXPECT_EQ(Shell("xmllint --noout DiskDescriptor.xml"), "");
    }
    // In turn: an end before the start, a sector that no storage covers, a GUID used twice, a
    // number that isn't one, a parent that doesn't exist, and an element left open.
    const std::pair<std::string_view, const char*> damage[] = {
        {"<End>16<", "<End>0<"},
        {"<Start>16<", "<Start>17<"},
        {"<Shot><GUID>{2}", "<Shot><GUID>{1}"},
        {"<Heads>1<", "<Heads>x<"},
        {"<ParentGUID>{1}", "<ParentGUID>{3}"},
        {"</Snapshots>", ""}};
    for (const auto& [from, to] : damage) {
        std::string xml = kParallelsXml;
        // Every round starts from the intact text, so one change is tested at a time. If the text
        // to replace were missing, replace would throw and the test would fail.
        WriteFile("DiskDescriptor.xml", xml.replace(xml.find(from), from.size(), to));
        EXPECT_EQ(OpenResult("top1.hds", kReadOnly), DISKLIB_INVALIDDISK) << to;
    }
}

TEST_F(ForeignImageTest, HostileImagesAreRefused) {
    // Makes the second header's checksum fit again after a change, so that the open gets as far as
    // the changed field. The row without a header leaves this out on purpose.
    const auto sealed = [](Image& image) { image.Crc(kHeader2, 4 * kKiB); };
    const struct {
        const char* name;
        std::function<Image()> make;
        std::function<void(Image&)> damage;
        DiskLibError error = DISKLIB_INVALIDDISK;
    } cases[] = {
#define VHD(name, ...)                                                    \
    {                                                                     \
        name, [] { return DynamicVhd(); }, [&](Image& i) { __VA_ARGS__; } \
    }
#define VHDX(name, error, ...)                                             \
    {                                                                      \
        name, [] { return Vhdx(); }, [&](Image& i) { __VA_ARGS__; }, error \
    }
#define PARALLELS(name, ...)                                                 \
    {                                                                        \
        name, [] { return Parallels("ab"); }, [&](Image& i) { __VA_ARGS__; } \
    }
        VHD("no last footer", i.bytes.resize(2560)),
        VHD("block size", i.Big(544, 4096)),
        VHD("short table", i.Big(540, 2)),
        VHD("huge table", i.Big(540, UINT32_MAX)),
        VHD("table outside", i.Big(528, UINT64_MAX - 3, 8)),
        VHD("huge capacity", i.Big(48, UINT64_MAX, 8)),
        VHD("block outside", i.Big(1536, 5)),
        VHD("block over the table", i.Big(1536, 3); i.Put(kMiB, VhdFooter(3))),
        VHD("blocks overlap", i.Big(1536, 5); i.Big(1540, 1029); i.Put(2 * kMiB, VhdFooter(3))),
        VHD("no parent's name", i.Big(60, 4)),
        {"fixed beyond its data", [] { return FixedVhd(0); },
         [](Image& i) { i.bytes.erase(0, 512); }},
        VHDX("equal headers", DISKLIB_INVALIDDISK, i.Little(kHeader2 + 8, 64); sealed(i)),
        VHDX("no header", DISKLIB_INVALIDDISK, i.Little(64 * kKiB + 99, 1);
             i.Little(kHeader2 + 99, 1)),
        VHDX("version", DISKLIB_UNSUPPORTEDDISKVERSION, i.Little(kHeader2 + 66, 2, 2); sealed(i)),
        VHDX("empty log", DISKLIB_NEEDSREPAIR, i.Little(kHeader2 + 48, 1); sealed(i)),
        VHDX("log outside", DISKLIB_INVALIDDISK, i.Little(kHeader2 + 48, 1);
             i.Little(kHeader2 + 68, 9 * kMiB); sealed(i)),
        VHDX("torn log", DISKLIB_NEEDSREPAIR, AddLogEntry(&i, 0, 1, 0, {});
             i.Little(kLog + 999, 1)),
        VHDX("truncated", DISKLIB_NEEDSREPAIR, AddLogEntry(&i, 0, 1, 0, {}); i.bytes.pop_back()),
        VHDX("regions", DISKLIB_INVALIDDISK, i.Little(kRegions + 8, UINT32_MAX)),
        VHDX("unknown region", DISKLIB_NOTSUPPORTED, i.Little(kRegions + 16, 1)),
        VHDX("table outside", DISKLIB_INVALIDDISK, i.Little(kRegions + 32, UINT64_MAX, 8)),
        VHDX("short table", DISKLIB_INVALIDDISK, i.Little(kRegions + 40, 24)),
        VHDX("item outside", DISKLIB_INVALIDDISK, i.Little(kMetadata + 48, UINT32_MAX)),
        VHDX("no block size", DISKLIB_INVALIDDISK, i.Little(kItems, 0)),
        VHDX("no locator", DISKLIB_INVALIDDISK, i.Little(kItems + 4, 2)),
        VHDX("sector size", DISKLIB_INVALIDDISK, i.Little(kItems + 2 * 512, 1024)),
        PARALLELS("split", i.Little(24, 3)),
        PARALLELS("no block size", i.Little(28, 0)),
        PARALLELS("short table", i.Little(36, 32)),
        PARALLELS("blocks overlap", i.Little(64, 8)),
        PARALLELS("block outside", i.Little(64, 10)),
    };
    for (const auto& row : cases) {
        Image image = row.make();
        row.damage(image);
        WriteFile("image", image.bytes);
        // VHDX images are opened for reading, since an open for writing is refused even for an
        // intact one and could hide the error that the row expects.
        EXPECT_EQ(OpenResult("image", image.bytes.starts_with("vhdx") ? kReadOnly : kReadWrite),
                  row.error)
            << row.name;
        // A refused image must be left exactly as it was, even where the error asks for a repair.
        EXPECT_TRUE(ReadFile("image") == image.bytes) << row.name;
    }
}

TEST_F(ForeignImageTest, FormatsThatThisSystemLacksAreRefused) {
    // Flags of 0 ask for writing, so the two rows for EXTENT_THIRDPARTY get different errors.
    // Those share the low byte 0x2C and differ in the part above it.
    const std::tuple<DescriptorExtentKind, uint32_t, DiskLibError> cases[] = {
        {EXTENT_NBD, 0, 0x1222},
        {EXTENT_THIRDPARTY, 0, 0xA2C},
        {EXTENT_THIRDPARTY, OPEN_RDONLY, 0x12C},
        {EXTENT_KLFSRDM, 0, DISKLIB_NOTSUPPORTED}};
    for (const auto& [kind, flags, error] : cases) {
        std::unique_ptr<DiskExtent> extent;
        EXPECT_EQ(DiskExtent_Open({.flags = flags, .kind = kind}, "\"x\"", "", &extent), error);
    }
}

}  // namespace
