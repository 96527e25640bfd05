// Images that xorriso makes of a tree, which must come out of them unchanged.
#include "lib/iso9660/iso9660.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <random>
#include <sstream>

#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

namespace fs = std::filesystem;

// An empty file makes the insertion set failbit on the string stream, which does no harm here:
// str() still returns the empty text.
std::string ReadAll(const fs::path& path) {
    return (std::stringstream() << std::ifstream(path).rdbuf()).str();
}

// Keys are relative to `top`, so trees in different places compare equal. Directories get a marker
// for their text, which makes a missing empty directory show up as a difference too.
std::map<std::string, std::string> TreeOf(const fs::path& top) {
    std::map<std::string, std::string> tree;
    for (const auto& entry : fs::recursive_directory_iterator(top)) {
        const std::string name = entry.path().lexically_relative(top);
        tree[name] = entry.is_directory() ? "(directory)" : ReadAll(entry.path());
    }
    return tree;
}

// The image is made once for the suite and kept in memory. Tests that need a damaged one change a
// copy of `image` and leave the original as it is for the next test.
class Iso9660 : public testing::Test {
  protected:
    // Without xorriso `directory` stays null, and SetUp then skips each test instead of failing
    // it.
    static void SetUpTestSuite() {
        if (system("command -v xorriso > /dev/null") != 0) {
            return;
        }
        directory = new TestDirectory;
        const fs::path tree = directory->Path("tree");
        fs::create_directories(tree / "deep" / "er");
        fs::create_directory(tree / "empty");
        const auto write = [&](const fs::path& name, const std::string& text) {
            std::ofstream(tree / name) << text;
        };
        // With blocks of 2048 bytes this is 6244 bytes: three full blocks and a last one that is
        // only partly filled.
        std::string sectors(3 * kIso9660BlockBytes + 100, 0);
        for (size_t i = 0; i < sectors.size(); i++) {
            // The letter changes every 100 bytes and the pattern repeats after 2600, which isn't a
            // multiple of a block. The four blocks thus begin with 'a', 'u', 'o' and 'j', and a
            // read from the wrong block is noticed.
            sectors[i] = static_cast<char>('a' + i / 100 % 26);
        }
        write("readme.txt", "hello\n");
        write("noext", "");
        write("deep/er/sectors.dat", sectors);
        write("deep/Grüße aus der Tiefe.txt", "tief\n");
        write(kLongName, "long\n");
        write("boot.img", std::string(2048, 'b'));
        // One image carries plain, Joliet (-J) and Rock Ridge (-R) names for the same files. The
        // volume name and the load size of 4 are what TellsOfVolumeAndBootEntry expects to read
        // back.
        const std::string make =
            "xorriso -as mkisofs -quiet -V TESTDISC -J -joliet-long -R -b "
            "boot.img -no-emul-boot -boot-load-size 4 -o " +
            directory->Path("disc.iso") + " " + tree.string() + " > /dev/null 2>&1";
        ASSERT_EQ(system(make.c_str()), 0);
        image = ReadAll(directory->Path("disc.iso"));
    }
    static void TearDownTestSuite() { delete std::exchange(directory, nullptr); }
    void SetUp() override {
        if (directory == nullptr) {
            GTEST_SKIP() << "there is no xorriso";
        }
    }

    // Each call overwrites the same used.iso, so be done with an earlier reader before opening the
    // next. The result code is dropped; a caller that cares looks at whether the pointer is null.
    static std::unique_ptr<Iso9660Reader> Open(uint32_t extensions, const std::string& bytes) {
        std::ofstream(directory->Path("used.iso")) << bytes;
        std::unique_ptr<Iso9660Reader> reader;
        static_cast<void>(Iso9660_OpenPath(directory->Path("used.iso"), extensions, &reader));
        return reader;
    }
    static std::vector<std::string> List(Iso9660Reader* reader, const char* path) {
        std::vector<std::string> names;
        Iso9660Handle handle;
        Iso9660DirEntry entry;
        EXPECT_EQ(Iso9660_OpenDir(reader, path, &handle), ISO9660_SUCCESS);
        while (Iso9660_ReadDir(reader, &handle, &entry) == ISO9660_SUCCESS) {
            names.push_back(entry.name);
        }
        return names;
    }
    // "copy" is one level below a freshly emptied "out", so a file that escapes by one ".." lands
    // beside it, where NamesDontLeadOutOfTheTarget looks.
    static Iso9660Result Extract(Iso9660Reader* reader) {
        fs::remove_all(directory->Path("out"));
        fs::create_directory(directory->Path("out"));
        return Iso9660_Extract(reader, "", directory->Path("out/copy"));
    }

    // Its Rock Ridge name doesn't fit its directory record.
    static const inline std::string kLongName = std::string(200, 'n') + ".txt";
    static inline TestDirectory* directory = nullptr;
    static inline std::string image;
};

TEST_F(Iso9660, ExtractsTheTreeUnderAllOfItsNames) {
    for (const uint32_t extension : {ISO9660_ROCK_RIDGE, ISO9660_JOLIET}) {
        auto tree = TreeOf(directory->Path("tree"));
        if (extension == ISO9660_JOLIET) {  // where names are shorter
            // The name of 204 characters is expected as 104: the stem is cut to 100 and the
            // extension kept.
            tree[std::string(100, 'n') + ".txt"] = tree[kLongName];
            tree.erase(kLongName);
        }
        const auto reader = Open(extension, image);
        ASSERT_EQ(Extract(reader.get()), ISO9660_SUCCESS);
        auto copy = TreeOf(directory->Path("out/copy"));
        copy.erase("boot.catalog");  // xorriso's own
        EXPECT_TRUE(copy == tree) << extension;
    }
    const auto plain = Open(ISO9660_PLAIN, image);
    EXPECT_EQ(List(plain.get(), "/DEEP/ER"), (std::vector<std::string>{".", "..", "SECTORS.DAT"}));
    const std::vector<std::string> names = List(plain.get(), "");
    EXPECT_NE(std::ranges::find(names, "NOEXT"), names.end());
    // 7 has the three lowest bits set, the same three from which DamagedImagesDoNoHarm picks its
    // extension.
    EXPECT_EQ(Iso9660_Probe(directory->Path("disc.iso")), 7u);
}

TEST_F(Iso9660, ReadsAtAnyPosition) {
    const std::string whole = ReadAll(directory->Path("tree/deep/er/sectors.dat"));
    const auto reader = Open(ISO9660_ROCK_RIDGE, image);
    Iso9660Handle handle;
    Iso9660DirEntry entry;
    // Backslashes, doubled separators and a trailing one must all lead to the same directory as
    // "deep/er".
    ASSERT_EQ(Iso9660_OpenDir(reader.get(), "\\deep//er/", &handle), ISO9660_SUCCESS);
    // A fresh entry has an empty name, so the loop reads at least once. If the file isn't there,
    // the assertion ends the test at the first result that isn't a success.
    while (entry.name != "sectors.dat") {
        ASSERT_EQ(Iso9660_ReadDir(reader.get(), &handle, &entry), ISO9660_SUCCESS);
    }
    // The mask keeps the file type of a POSIX mode, and 0100000 is a regular file.
    EXPECT_EQ(entry.mode & 0170000, 0100000u);
    EXPECT_GE(entry.date[0], 100);  // years since 1900
    ASSERT_EQ(Iso9660_OpenFile(entry, &handle), ISO9660_SUCCESS);
    // With blocks of 2048 bytes, {2048, 4096} is two whole blocks, {100, 6000} begins and ends
    // inside blocks, {6143, 2} straddles the boundary at 6144, and {6200, 1000} asks for more than
    // the 44 bytes that are left.
    for (const auto& [start, length] : std::initializer_list<std::pair<size_t, size_t>>{
             {0, 10}, {3000, 100}, {2048, 4096}, {100, 6000}, {6143, 2}, {6200, 1000}}) {
        std::string data(length, 0);
        size_t bytes;
        ASSERT_EQ(Iso9660_SeekFile(&handle, static_cast<int64_t>(start), Iso9660Origin::Start),
                  ISO9660_SUCCESS);
        ASSERT_EQ(Iso9660_ReadFile(reader.get(), &handle,
                                   {reinterpret_cast<uint8_t*>(data.data()), length}, &bytes),
                  ISO9660_SUCCESS);
        // substr cuts at the end of the text, so the last pair compares 44 bytes on both sides.
        EXPECT_EQ(data.substr(0, bytes), whole.substr(start, length)) << start;
    }
    uint8_t byte;
    size_t bytes;
    // The end itself is a valid position, at which a read reports the end. A position before the
    // start is refused.
    EXPECT_EQ(Iso9660_SeekFile(&handle, 0, Iso9660Origin::End), ISO9660_SUCCESS);
    EXPECT_EQ(handle.position, whole.size());
    EXPECT_EQ(Iso9660_ReadFile(reader.get(), &handle, {&byte, 1}, &bytes), ISO9660_END);
    EXPECT_EQ(Iso9660_SeekFile(&handle, -1, Iso9660Origin::Start), ISO9660_NOT_FOUND);
}

TEST_F(Iso9660, TellsOfVolumeAndBootEntry) {
    const auto reader = Open(ISO9660_PLAIN, image);
    const Iso9660VolumeInfo info = Iso9660_GetVolumeInfo(reader.get());
    EXPECT_EQ(info.volumeId, "TESTDISC");
    EXPECT_TRUE(info.hasJoliet);
    EXPECT_GE(info.created.year, 2000u);
    Iso9660BootEntry boot;
    ASSERT_EQ(Iso9660_GetBootEntry(reader.get(), 0, &boot), ISO9660_SUCCESS);
    EXPECT_EQ(boot.sectorCount, 4);
    // The boot image was filled with 'b', so its first byte tells whether loadBlock points at it.
    EXPECT_EQ(image[boot.loadBlock * size_t{kIso9660BlockBytes}], 'b');
    EXPECT_EQ(Iso9660_GetBootEntry(reader.get(), 0xEF, &boot), ISO9660_NOT_FOUND);
}

TEST_F(Iso9660, NamesDontLeadOutOfTheTarget) {
    constexpr char kWhole = 0, kParent = 4;  // flags of a name
    const std::pair<std::string, char> kNames[] = {{"../out.txt", kWhole},
                                                   {"/tmp/x.txt", kWhole},
                                                   {std::string("x\0adme.txt", 10), kWhole},
                                                   {"readme.txt", kParent}};
    // Each replacement is ten bytes long, like "readme.txt", so the entry's length and all that
    // follows it stay right.
    for (const auto& [name, flags] : kNames) {
        std::string evil = image;
        const size_t at = evil.find("readme.txt");
        ASSERT_NE(at, std::string::npos);
        evil.replace(at, name.size(), name);
        // In a Rock Ridge name entry the flags are the byte right before the text.
        evil[at - 1] = flags;
        const auto reader = Open(ISO9660_ROCK_RIDGE, evil);
        ASSERT_NE(reader, nullptr);
        EXPECT_EQ(Extract(reader.get()), ISO9660_BAD_ARGUMENT) << name;
        for (const auto& entry : fs::directory_iterator(directory->Path("out"))) {
            EXPECT_EQ(entry.path().filename(), "copy");
        }
    }
}

TEST_F(Iso9660, EndlessContinuationsAreCorrupt) {
    std::string evil = image;
    bool found = false;
    for (size_t at = evil.find("CE\x1C\x01"); at != std::string::npos;
         at = evil.find("CE\x1C\x01", at + 1)) {
        auto* const entry = reinterpret_cast<uint8_t*>(&evil[at]);
        // A continuation entry holds the block at 4, the offset in it at 12 and the length at 20,
        // so this is where the continued area begins in the image.
        const size_t area = LoadLittleEndian<uint32_t>(entry + 4) * size_t{kIso9660BlockBytes} +
                            LoadLittleEndian<uint32_t>(entry + 12);
        // The root's own tells that it is Rock Ridge.
        if (LoadLittleEndian<uint32_t>(entry + 20) >= 28 && evil.compare(area, 2, "ER") != 0) {
            // The entry is copied over the start of the area it points to, which from then on
            // continues at itself. The check for 28 bytes makes sure that the copy fits in there.
            evil.replace(area, 28, evil.substr(at, 28));
            found = true;
        }
    }
    ASSERT_TRUE(found);
    const auto reader = Open(ISO9660_ROCK_RIDGE, evil);
    EXPECT_EQ(Extract(reader.get()), ISO9660_CORRUPT);
}

TEST_F(Iso9660, DirectoriesThatContainThemselvesAreCorrupt) {
    std::string evil = image;
    const auto reader = Open(ISO9660_PLAIN, image);
    Iso9660Handle root, deep;
    ASSERT_EQ(Iso9660_OpenDir(reader.get(), "", &root), ISO9660_SUCCESS);
    ASSERT_EQ(Iso9660_OpenDir(reader.get(), "DEEP", &deep), ISO9660_SUCCESS);
    // The name is at offset 33 of a directory record, so this is where the record begins.
    // Searching from the root's own extent passes over occurrences of the name before it.
    const size_t at = evil.find("DEEP", root.extent * size_t{kIso9660BlockBytes}) - 33;
    // The extent is at offset 2, little-endian half first. With the root's number there, DEEP
    // contains DEEP without end.
    StoreLittleEndian(reinterpret_cast<uint8_t*>(&evil[at + 2]), root.extent);
    EXPECT_EQ(Extract(Open(ISO9660_PLAIN, evil).get()), ISO9660_CORRUPT);
}

// Longer runs: QEV_FUZZ_ROUNDS.
TEST_F(Iso9660, DamagedImagesDoNoHarm) {
    const char* const wanted = getenv("QEV_FUZZ_ROUNDS");
    // The seed is fixed, so a round that fails damages the image in the same way in the next run.
    std::mt19937 random(1);
    const size_t metadata = std::min<size_t>(image.size(), 400'000);
    for (int round = wanted == nullptr ? 100 : atoi(wanted); round > 0; round--) {
        std::string damaged = image;
        for (int i = 0; i < 20; i++) {
            // The first 32768 bytes are the system area, which ISO 9660 leaves to others; damage
            // there would test little.
            const size_t at = 32768 + random() % (metadata - 32768);
            // One byte in three is random, the others are copied from elsewhere in the metadata.
            // Such values are more often plausible, and so get further into the reader.
            damaged[at] =
                static_cast<char>(random() % 3 == 0 ? random() : damaged[random() % metadata]);
        }
        // The shift gives 1, 2 or 4. Results are ignored from here on, because any of them will
        // do: the test fails by a crash or a hang.
        const auto reader = Open(1 << random() % 3, damaged);
        if (reader != nullptr) {
            static_cast<void>(Extract(reader.get()));
            Iso9660BootEntry boot;
            static_cast<void>(Iso9660_GetBootEntry(reader.get(), 0, &boot));
            static_cast<void>(Iso9660_GetVolumeInfo(reader.get()));
        }
    }
}

}  // namespace
