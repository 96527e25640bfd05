// Images that this file's writer makes. 7z reads them too, so that both sides agree on the format.
#include "lib/dmg/dmg.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <fstream>
#include <random>
#include <sstream>

#include "lib/aioManagers/testing/managerTest.h"
#include "lib/dmg/testing/dmgWriter.h"

namespace {

// Checks the DMG reader against images whose content is known, because the writer keeps the plain
// disc beside the packed bytes. A test builds a DMGWriter, the fixture's Open puts the bytes into
// a file and opens it, and Read returns what one drained request brought, or its status as text.
// The tests cover ranges across all kinds of chunks, many requests at once, a second reader,
// refused images, a broken extent and random damage. Random numbers start from a fixed seed, so a
// failure can be repeated.
constexpr size_t kSector = 512;

// Counts the calls as well as keeping the status, so that a callback that comes twice or not at
// all is noticed.
struct Result {
    int count = 0;
    DMGStatus status;
    static void Take(void* data, DMGStatus status) {
        auto* const result = static_cast<Result*>(data);
        result->count++;
        result->status = status;
    }
};

class DMG : public ManagerTest {
  protected:
    std::unique_ptr<DMGImage> Open(const std::string& bytes, const char* manager = "Generic") {
        std::ofstream(directory_.Path("disk"), std::ios::trunc) << bytes;
        // The old image uses the old handle, so it has to go before file_ is replaced.
        image_.reset();
        file_ = ManagerTest::Open(manager);
        return DMG_Open(file_.get());
    }
    std::string Read(DMGImage* image, uint64_t offset, size_t length) {
        // Filled with a mark, so that bytes the read leaves untouched differ from the expected
        // ones.
        std::string data(length, '?');
        Result result;
        DMG_Read(image, {reinterpret_cast<uint8_t*>(data.data()), length}, offset, Result::Take,
                 &result);
        // data and result are locals, so the request must have ended before they go.
        DMG_Drain(image);
        EXPECT_EQ(result.count, 1);
        return result.status == DMG_OK ? data : "status " + std::to_string(result.status);
    }

    std::unique_ptr<AIOHandle> file_;
    std::unique_ptr<DMGImage> image_;  // of file_, and gone before it
};

// Sectors 0 to 63 are zlib, 64 to 73 zero and 74 to 80 stored. The second table begins at 81 with
// 20 of ADC, and twelve zlib extents of 8 follow, which makes 197 sectors in all. Tests below
// count on these places.
DMGWriter UsualImage() {
    DMGWriter writer;
    writer.Add(DMGWriter::kZlib, DMGWriter::Text(64 * kSector, 1));
    writer.Add(DMGWriter::kZero, std::string(10 * kSector, 0));
    writer.Add(DMGWriter::kStored, DMGWriter::Text(7 * kSector, 2));
    writer.NextTable();
    writer.Add(DMGWriter::kADC, DMGWriter::Text(20 * kSector, 3));
    for (int i = 0; i < 12; i++) {
        writer.Add(DMGWriter::kZlib, DMGWriter::Text(8 * kSector, 10 + i));
    }
    return writer;
}

TEST_F(DMG, ReadsAnyRange) {
    const DMGWriter writer = UsualImage();
    const std::string& disc = writer.disc;
    for (const char* const manager : {"Simple", "Generic"}) {
        image_ = Open(writer.Finish(), manager);
        ASSERT_NE(image_, nullptr);
        EXPECT_EQ(DMG_GetSize(image_.get()), disc.size());
        EXPECT_TRUE(Read(image_.get(), 0, disc.size()) == disc);
        std::mt19937 random(1);
        for (int i = 0; i < 200; i++) {
            const size_t start = random() % disc.size();
            // At least 1 and at most what is left after start, so that no read passes the end.
            const size_t length = random() % std::min<size_t>(disc.size() - start, 60'000) + 1;
            ASSERT_TRUE(Read(image_.get(), start, length) == disc.substr(start, length)) << start;
        }
        EXPECT_EQ(Read(image_.get(), disc.size() - 1, 2), "status 1");
        // Here offset plus length would wrap round to 1, so a check of the sum alone would let it
        // pass.
        EXPECT_EQ(Read(image_.get(), UINT64_MAX, 2), "status 1");
        EXPECT_EQ(Read(image_.get(), disc.size(), 0), "");
    }
}

TEST_F(DMG, ManyReadsShareTheCache) {
    const DMGWriter writer = UsualImage();
    image_ = Open(writer.Finish());
    ASSERT_NE(image_, nullptr);
    constexpr size_t kStep = 3 * kSector, kLength = 2000;
    // The disc of 100,864 bytes gives 64 reads. Each begins 1,536 bytes after the one before and
    // is 2,000 long, so neighbours share 464 bytes, and all are sent before the drain.
    std::vector<std::string> data((writer.disc.size() - kLength) / kStep, std::string(kLength, 0));
    Result result;
    for (size_t i = 0; i < data.size(); i++) {
        DMG_Read(image_.get(), {reinterpret_cast<uint8_t*>(data[i].data()), kLength}, i * kStep,
                 Result::Take, &result);
    }
    DMG_Drain(image_.get());
    EXPECT_EQ(result.count, static_cast<int>(data.size()));
    for (size_t i = 0; i < data.size(); i++) {
        EXPECT_TRUE(data[i] == writer.disc.substr(i * kStep, kLength)) << i;
    }
}

TEST_F(DMG, AgreesWithAnIndependentReader) {
    if (system("command -v 7z > /dev/null") != 0) {
        GTEST_SKIP() << "there is no 7z";
    }
    // One table here, since the extracted files are joined in the iterator's order, which isn't
    // specified.
    DMGWriter writer;
    writer.Add(DMGWriter::kZlib, DMGWriter::Text(64 * kSector, 1));
    writer.Add(DMGWriter::kZero, std::string(10 * kSector, 0));
    writer.Add(DMGWriter::kStored, DMGWriter::Text(7 * kSector, 2));
    writer.Add(DMGWriter::kADC, DMGWriter::Text(20 * kSector, 3));
    std::ofstream(directory_.Path("disc.dmg")) << writer.Finish();
    const std::string command =
        "cd " + directory_.Path() + " && 7z x -y -oout disc.dmg > /dev/null";
    ASSERT_EQ(system(command.c_str()), 0);
    std::string extracted;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(directory_.Path("out"))) {
        if (entry.is_regular_file()) {
            extracted += (std::stringstream() << std::ifstream(entry.path()).rdbuf()).str();
        }
    }
    EXPECT_TRUE(extracted == writer.disc);
}

TEST_F(DMG, RefusesWhatIsNoSoundImage) {
    EXPECT_EQ(Open("short"), nullptr);
    EXPECT_EQ(Open(std::string(100'000, 'i')), nullptr);

    DMGWriter gap = UsualImage();
    // The second table then says that it begins at 82, and sector 81 belongs to none.
    gap.firstSectorShift = 1;
    EXPECT_EQ(Open(gap.Finish()), nullptr);

    DMGWriter unknown;
    // The writer stores data of a kind it doesn't know as they are, so just the kind is wrong.
    unknown.Add(0x80000006, std::string(kSector, 'x'));
    EXPECT_EQ(Open(unknown.Finish()), nullptr);

    image_ = Open(DMGWriter().Finish());
    ASSERT_NE(image_, nullptr);
    EXPECT_EQ(Read(image_.get(), 0, 1), "status 1");
}

TEST_F(DMG, AFailedExtentFailsOnlyItsReaders) {
    const DMGWriter writer = UsualImage();
    std::string bytes = writer.Finish();
    bytes.replace(20, 4, "\xFF\xFF\xFF\xFF");  // in the first extent
    image_ = Open(bytes);
    ASSERT_NE(image_, nullptr);
    // The second round checks that a failure leaves nothing in the cache that would pass for good
    // data.
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(Read(image_.get(), 0, 100), "status 2");
        // Sectors 60 to 69 begin in the broken extent and end in the zero one; the request fails
        // as a whole.
        EXPECT_EQ(Read(image_.get(), 60 * kSector, 10 * kSector), "status 2");
        EXPECT_TRUE(Read(image_.get(), 64 * kSector, 50 * kSector) ==
                    writer.disc.substr(64 * kSector, 50 * kSector));
    }
}

// Longer runs: QEV_FUZZ_ROUNDS.
TEST_F(DMG, DamagedImagesDoNoHarm) {
    const DMGWriter writer = UsualImage();
    const std::string whole = writer.Finish();
    const char* const wanted = getenv("QEV_FUZZ_ROUNDS");
    std::mt19937 random(1);
    for (int round = wanted == nullptr ? 100 : atoi(wanted); round > 0; round--) {
        DMGWriter damaged = writer;
        // Changes one byte of each table before its base64 is made, so that the damage gets past
        // the decoding of the text.
        damaged.damage = [&](std::string* table) {
            (*table)[random() % table->size()] = static_cast<char>(random());
        };
        std::string bytes = round % 2 == 0 ? damaged.Finish() : whole;
        // Odd rounds change five bytes of the finished image instead, about half of them in the
        // first 300 of the trailer.
        for (int i = round % 2 * 5; i > 0; i--) {
            const size_t at =
                random() % 2 == 0 ? random() % bytes.size() : bytes.size() - 512 + random() % 300;
            bytes[at] = static_cast<char>(random());
        }
        image_ = Open(bytes, "Simple");
        // A refused image is fine, and so is any status. What counts is that each read still calls
        // back once.
        for (int i = 0; image_ != nullptr && i < 20; i++) {
            Read(image_.get(), random() % (writer.disc.size() + 1), random() % 50'000);
        }
    }
}

}  // namespace
