/*
 * Checks the picture functions against pictures whose pixels can be computed by hand. Picture
 * derives the value of a pixel from its x and y, and RowOf and PixelOf read results back from
 * memory, so a wrong row, channel order or offset shows as a wrong number. The round trips stay in
 * memory: a picture is written to a DynBuf, SpanOf hands that to the reader, and the two records
 * are compared. SmallFile builds PNGs by hand, for headers and pixel data that don't agree. The
 * last test exchanges files with ImageMagick and pngcheck.
 */
#include "lib/image/imageUtil.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A view, not a copy: it holds only while the buffer is neither changed nor freed.
std::span<const uint8_t> SpanOf(const DynBuf& buffer) {
    return {reinterpret_cast<const uint8_t*>(buffer.data), buffer.size};
}

// Every pixel is different. `bpp` 16 has a depth of 15.
ImageInfo Picture(uint32_t width, uint32_t height, uint32_t bpp) {
    // Rows are padded to 4 bytes: 5 pixels of 24 bits take 15 bytes and get a stride of 16. With
    // 32 bits the depth stays 24, and the top byte is alpha.
    ImageInfo image{.width = width,
                    .height = height,
                    .depth = bpp == 16  ? 15
                             : bpp == 8 ? 8u
                                        : 24u,
                    .bpp = bpp,
                    .stride = (width * bpp / 8 + 3) / 4 * 4};
    image.data.reset(static_cast<uint8_t*>(calloc(image.stride, height)));
    for (uint32_t y = 0; y < height; y++) {
        for (uint32_t x = 0; x < width; x++) {
            // At (3, 2) this is 0x43150A05: alpha 0x40 + 3, red 3 * 7, green 2 * 5, blue 3 + 2. On
            // a little-endian host memcpy takes the low bytes, so 24 bits keep 0x150A05, 16 bits
            // 0x0A05, and 8 bits the index 5.
            const uint32_t pixel = (0x40 + x) << 24 | x * 7 << 16 | y * 5 << 8 | (x + y);
            memcpy(image.data.get() + y * image.stride + x * bpp / 8, &pixel, bpp / 8);
        }
    }
    if (bpp == 8) {
        image.numColors = 256;
        for (uint32_t i = 0; i < 256; i++) {
            // Entry 3 is 0x030603. The mask matters for entry 255, where the product is 0x100FEFF
            // and the top byte must stay 0.
            image.palette[i] = i * 0x010201 & 0xFFFFFF;
        }
    }
    return image;
}

// `y` counts rows in memory, whatever `flags` says. The padding is left out, as it isn't part of
// the picture.
Bytes RowOf(const ImageInfo& image, uint32_t y) {
    const uint8_t* const row = image.data.get() + y * image.stride;
    return {row, row + image.width * image.bpp / 8};
}

// Bytes the format lacks stay 0, so a 24-bit pixel compares as 0x00RRGGBB, and an 8-bit one is its
// palette index.
uint32_t PixelOf(const ImageInfo& image, uint32_t x, uint32_t y) {
    uint32_t pixel = 0;
    memcpy(&pixel, image.data.get() + y * image.stride + x * image.bpp / 8, image.bpp / 8);
    return pixel;
}

// Runs a program of the host. False if it isn't there.
bool HasProgram(const std::string& name) {
    return system(("command -v " + name + " >/dev/null 2>&1").c_str()) == 0;
}

// The 16-bit case shows how 5-bit channels widen: 0x0A05 holds red 2, green 16 and blue 5, and
// repeating their upper bits below gives 0x10, 0x84 and 0x29. The stripped case loses its alpha of
// 0x43 and gets 0xFF from IMAGE_READ_ADD_ALPHA. The palette case sets both alpha flags (3), which
// must not widen it.
TEST(ImageUtil, PNGRoundTrip) {
    static constexpr struct {
        uint32_t bpp;
        bool stripAlpha;
        uint32_t flags;
        uint32_t resultBpp;
        uint32_t pixel;  // at (3, 2)
    } kCases[] = {
        {32, false, IMAGE_READ_KEEP_ALPHA, 32, 0x43150A05},
        {32, false, 0, 24, 0x150A05},
        {32, true, IMAGE_READ_ADD_ALPHA, 32, 0xFF150A05},
        {24, false, IMAGE_READ_KEEP_ALPHA, 24, 0x150A05},
        {16, false, 0, 24, 0x108429},
        {8, false, 3, 8, 5},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << row.bpp << " bits, flags " << row.flags);
        const ImageInfo image = Picture(5, 4, row.bpp);
        DynBuf file;
        ASSERT_TRUE(ImageUtil_ConstructPNGBuffer(image, {.stripAlpha = row.stripAlpha}, &file));
        ImageInfo read;
        ASSERT_TRUE(ImageUtil_ReadPNGBuffer(&read, SpanOf(file), row.flags));
        EXPECT_EQ(read.width, 5u);
        EXPECT_EQ(read.height, 4u);
        EXPECT_EQ(read.bpp, row.resultBpp);
        EXPECT_EQ(read.stride % 4, 0u);
        EXPECT_EQ(PixelOf(read, 3, 2), row.pixel);
        EXPECT_EQ(read.numColors, image.numColors);
        EXPECT_EQ(read.palette, image.palette);

        ImageInfo turned;
        ASSERT_TRUE(
            ImageUtil_ReadPNGBuffer(&turned, SpanOf(file), row.flags | IMAGE_READ_BOTTOM_UP));
        EXPECT_EQ(turned.flags, 0u);
        EXPECT_EQ(RowOf(turned, 3), RowOf(read, 0));
        // The reader turned the rows without saying so in `flags`. Set by hand, the flag makes the
        // writer start from the last row in memory, so the second file is upright again.
        turned.flags = IMAGE_BOTTOM_UP;
        DynBuf again;
        ASSERT_TRUE(ImageUtil_ConstructPNGBuffer(
            turned, {.compressionLevel = 1, .noFiltering = true}, &again));
        ASSERT_TRUE(ImageUtil_ReadPNGBuffer(&turned, SpanOf(again), IMAGE_READ_KEEP_ALPHA));
        EXPECT_EQ(RowOf(turned, 0), RowOf(read, 0));
    }
}

// One writer serves three pictures in turn, as its end, failed or not, leaves it ready for another
// beginning. The second picture gets one row of four, so its end fails and empties the buffer that
// still held the first file. The third has no width; beginning returns nothing, so the error shows
// in the calls after it.
TEST(ImageUtil, WritesRowByRow) {
    const ImageInfo image = Picture(5, 4, 32);
    ImageUtilPngWriter writer;
    DynBuf file;
    ImageUtil_PngWriterBegin32(&writer, 5, 4, {});
    for (uint32_t y = 0; y < 4; y++) {
        EXPECT_TRUE(ImageUtil_PngWriterWriteRow(&writer, image.data.get() + y * image.stride));
    }
    ASSERT_TRUE(ImageUtil_PngWriterEnd(&writer, &file));
    ImageInfo read;
    ASSERT_TRUE(ImageUtil_ReadPNGBuffer(&read, SpanOf(file), IMAGE_READ_KEEP_ALPHA));
    EXPECT_EQ(RowOf(read, 3), RowOf(image, 3));

    ImageUtil_PngWriterBegin32(&writer, 5, 4, {});
    EXPECT_TRUE(ImageUtil_PngWriterWriteRow(&writer, image.data.get()));
    EXPECT_FALSE(ImageUtil_PngWriterEnd(&writer, &file));  // rows are missing
    EXPECT_EQ(file.size, 0u);
    ImageUtil_PngWriterBegin32(&writer, 0, 4, {});  // no such picture
    EXPECT_FALSE(ImageUtil_PngWriterWriteRow(&writer, image.data.get()));
    EXPECT_FALSE(ImageUtil_PngWriterEnd(&writer, &file));
}

// A PNG with one chunk of pixels, of which there are too few.
Bytes SmallFile(uint32_t width, uint32_t height, uint8_t bitDepth, uint8_t colorType) {
    Bytes file = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    // A chunk is its length, type, data and CRC, with the numbers big-endian. The CRC covers type
    // and data, hence `start + 4` and 4 bytes more than the data. `start` is an index because
    // inserting may move the vector's storage.
    const auto addChunk = [&file](const char* type, const Bytes& data) {
        const size_t start = file.size();
        file.resize(start + 4);
        StoreBigEndian(&file[start], static_cast<uint32_t>(data.size()));
        file.insert(file.end(), type, type + 4);
        file.insert(file.end(), data.begin(), data.end());
        const auto sum = static_cast<uint32_t>(crc32(0, &file[start + 4], data.size() + 4));
        file.resize(file.size() + 4);
        StoreBigEndian(&file[file.size() - 4], sum);
    };
    Bytes header(13);
    StoreBigEndian(&header[0], width);
    StoreBigEndian(&header[4], height);
    header[8] = bitDepth;
    header[9] = colorType;
    addChunk("IHDR", header);
    Bytes packed(64);
    uLongf length = packed.size();
    // Just enough for 2 by 2 RGB: two rows of a filter byte and 2 * 3 bytes make 14. A 20 by 20
    // picture needs 20 * 61 = 1220.
    const Bytes pixels(14);
    compress(packed.data(), &length, pixels.data(), pixels.size());
    packed.resize(length);
    addChunk("IDAT", packed);
    addChunk("IEND", {});
    return file;
}

TEST(ImageUtil, RefusesBadFiles) {
    constexpr uint8_t kRGB = 2;
    ImageInfo image;
    const Bytes good = SmallFile(2, 2, 8, kRGB);
    // Leaves a good picture in `image`, so the first refusal below also has to drop old contents.
    ASSERT_TRUE(ImageUtil_ReadPNGBuffer(&image, good, 0));
    static const struct {
        const char* name;
        Bytes file;
    } kCases[] = {
        {"nothing", {}},
        {"a signature alone", {good.begin(), good.begin() + 8}},
        {"another kind of file", Bytes(100, 'x')},
        {"a header cut short", {good.begin(), good.begin() + 20}},
        {"pixels cut short", {good.begin(), good.end() - 20}},
        {"grey", SmallFile(2, 2, 8, 0)},
        {"grey with alpha", SmallFile(2, 2, 8, 4)},
        {"a palette without colours", SmallFile(2, 2, 8, 3)},
        {"fewer pixels than it says", SmallFile(20, 20, 8, kRGB)},
        {"larger than any window", SmallFile(1000000, 1000000, 8, kRGB)},
        {"more pixels than any window", SmallFile(30000, 30000, 8, kRGB)},
    };
    for (const auto& row : kCases) {
        EXPECT_FALSE(ImageUtil_ReadPNGBuffer(&image, row.file, 0)) << row.name;
        EXPECT_EQ(image.data, nullptr) << row.name;
        EXPECT_EQ(image.width, 0u) << row.name;
    }
    // Any byte may be wrong.
    DynBuf file;
    ASSERT_TRUE(ImageUtil_ConstructPNGBuffer(Picture(9, 9, 8), {}, &file));
    // Changes one byte at a time. Either outcome will do, but an accepted picture must have its
    // true width, since the header's CRC covers it.
    for (size_t i = 0; i < file.size; i++) {
        Bytes damaged(SpanOf(file).begin(), SpanOf(file).end());
        damaged[i] ^= 0x15;
        if (ImageUtil_ReadPNGBuffer(&image, damaged, 3)) {
            EXPECT_EQ(image.width, 9u);
        }
    }
}

TEST(ImageUtil, BMPLayout) {
    const ImageInfo image = Picture(3, 2, 32);
    DynBuf file;
    ASSERT_TRUE(ImageUtil_ConstructBMPBuffer(image, &file));
    // Headers of 14 and 40 bytes, then two rows of 3 * 3 = 9 bytes padded to 12: 54 + 24 = 78.
    // Offsets 2, 10 and 34 hold the file's size, the start of the pixels and their size.
    ASSERT_EQ(file.size, 78u);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(file.data);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(bytes + 2), 78u);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(bytes + 10), 54u);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(bytes + 34), 24u);
    // The lower row first, without alpha, padded to 12 bytes.
    EXPECT_EQ(Bytes(bytes + 54, bytes + 66), (Bytes{1, 5, 0, 2, 5, 7, 3, 5, 14, 0, 0, 0}));
}

TEST(ImageUtil, Combines) {
    const ImageInfo left = Picture(2, 2, 24);
    const ImageInfo right = Picture(3, 2, 24);
    const ImageInfo indexed = Picture(3, 2, 8);
    ImageInfo result;
    const ImageInfo* const images[] = {&left, &right};
    // The smallest x and y become the result's corner, so (4, 1) is (2, 1) in `right`. The
    // pictures share a format and leave no gap, so 24 bits are enough.
    ASSERT_TRUE(ImageUtil_Combine(images, std::vector<miPoint>{{-2, 5}, {0, 5}}, &result));
    EXPECT_EQ(result.width, 5u);
    EXPECT_EQ(result.bpp, 24u);
    EXPECT_EQ(PixelOf(result, 4, 1), PixelOf(right, 2, 1));

    // One row lower, `right` leaves gaps such as (0, 2). The result gets alpha so that these can
    // be 0 while covered pixels are opaque.
    ASSERT_TRUE(ImageUtil_Combine(images, std::vector<miPoint>{{0, 0}, {2, 1}}, &result));
    EXPECT_EQ(result.height, 3u);
    EXPECT_EQ(result.bpp, 32u);
    EXPECT_EQ(PixelOf(result, 4, 2), 0xFF000000 | PixelOf(right, 2, 1));
    EXPECT_EQ(PixelOf(result, 0, 2), 0u);

    const ImageInfo* const mixed[] = {&left, &indexed};
    // There is no gap, but the formats differ, so the result has 32 bits and the index 2 + 1 = 3
    // goes through the palette.
    ASSERT_TRUE(ImageUtil_Combine(mixed, std::vector<miPoint>{{0, 0}, {2, 0}}, &result));
    EXPECT_EQ(PixelOf(result, 4, 1), 0xFF000000 | indexed.palette[3]);

    EXPECT_TRUE(ImageUtil_Combine({}, {}, &result));
    EXPECT_EQ(result.data, nullptr);
    // INT32_MAX + 3 doesn't fit a coordinate. From INT32_MAX - 9 the right edge does fit, but the
    // result would be wider than any window.
    EXPECT_FALSE(ImageUtil_Combine(images, std::vector<miPoint>{{0, 0}, {INT32_MAX, 0}}, &result));
    EXPECT_FALSE(
        ImageUtil_Combine(images, std::vector<miPoint>{{0, 0}, {INT32_MAX - 9, 0}}, &result));
}

// An open side follows from the other: 30 * 10 / 40 = 7.5 gives 7, and 40 * 60 / 30 gives 80.
// Refused are sources that reach past x = 40, are empty or start at a negative x, and destinations
// with a width of 0, a corner other than (0, 0) or a height of 30 * INT32_MAX.
TEST(ImageUtil, CropsAndScales) {
    const ImageInfo image = Picture(40, 30, 32);
    static constexpr struct {
        miBox source, destination;
        uint32_t width, height;  // 0: refused
    } kCases[] = {
        {{0, 0, -1, -1}, {0, 0, 10, -1}, 10, 7},      {{0, 0, -1, -1}, {0, 0, -1, 60}, 80, 60},
        {{5, 6, 15, 26}, {0, 0, -1, -1}, 10, 20},     {{5, 6, 41, 26}, {0, 0, -1, -1}, 0, 0},
        {{5, 6, 5, 26}, {0, 0, -1, -1}, 0, 0},        {{-1, 0, 5, 5}, {0, 0, -1, -1}, 0, 0},
        {{0, 0, -1, -1}, {0, 0, 0, 5}, 0, 0},         {{0, 0, -1, -1}, {1, 0, 5, 5}, 0, 0},
        {{0, 0, 1, 30}, {0, 0, INT32_MAX, -1}, 0, 0},
    };
    for (const auto& row : kCases) {
        ImageInfo result;
        EXPECT_EQ(ImageUtil_CropAndScale(image, row.source, row.destination, &result),
                  row.width != 0);
        EXPECT_EQ(result.width, row.width);
        EXPECT_EQ(result.height, row.height);
    }
    ImageInfo part;
    ASSERT_TRUE(ImageUtil_CropAndScale(image, {5, 6, 15, 26}, {0, 0, -1, -1}, &part));
    EXPECT_EQ(PixelOf(part, 0, 0), PixelOf(image, 5, 6));
    EXPECT_EQ(PixelOf(part, 9, 19), PixelOf(image, 14, 25));
    ImageUtil_PremultiplyAlpha(&part);
    // The pixel was 0x4E627D27. Red is 98 * 78 / 255 = 29.98 and becomes 29, or 0x1D: fractions
    // are dropped. Alpha stays as it was.
    EXPECT_EQ(PixelOf(part, 9, 19), 0x4E1D260Bu);
}

// Other programs' files are read, and they read ours.
TEST(ImageUtil, AgreesWithOtherPrograms) {
    if (!HasProgram("convert") || !HasProgram("identify") || !HasProgram("pngcheck")) {
        GTEST_SKIP() << "needs imagemagick and pngcheck";
    }
    const TestDirectory directory;
    const std::string path = directory.Path("picture");
    const ImageInfo image = Picture(37, 21, 32);
    for (const ImageFormat format : {ImageFormat::PNG, ImageFormat::BMP}) {
        ASSERT_TRUE(ImageUtil_WriteImage(image, path, format));
        EXPECT_EQ(TestShell_Run("identify -format '%m %w %h %[colorspace] %[pixel:p{3,2}]' " + path)
                      .output,
                  format == ImageFormat::PNG ? "PNG 37 21 sRGB srgb(21,10,5)"
                                             : "BMP3 37 21 sRGB srgb(21,10,5)");
    }
    ASSERT_TRUE(ImageUtil_WritePNGFile(image, path, {}));
    EXPECT_EQ(TestShell_Run("pngcheck " + path).output.substr(0, 3), "OK:");

    // Read with both alpha flags, so RGB comes back with 32 bits. Channels of 16 bits are cut to
    // 8, and 2-bit indices are unpacked to 8. A refused file leaves the record empty, hence a bpp
    // of 0.
    static constexpr struct {
        const char* options;
        bool isRead;
        uint32_t bpp;
    } kCases[] = {
        {"-define png:color-type=2 -define png:bit-depth=16", true, 32},
        {"-define png:color-type=6 -define png:bit-depth=16", true, 32},
        {"-define png:color-type=2 -interlace PNG", true, 32},
        {"-colors 4 -define png:color-type=3 -define png:bit-depth=2", true, 8},
        {"-colorspace Gray", false, 0},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.options);
        ASSERT_EQ(system(("convert -size 9x5 xc:'srgb(200,100,50)' " + std::string(row.options) +
                          " png:" + path)
                             .c_str()),
                  0);
        ImageInfo read;
        ASSERT_EQ(ImageUtil_ReadPNGFile(&read, path, 3), row.isRead);
        EXPECT_EQ(read.bpp, row.bpp);
        if (row.isRead) {
            EXPECT_EQ(read.stride, (9 * row.bpp / 8 + 3) / 4 * 4);
            ASSERT_TRUE(ImageUtil_ReadPNGFileAs32(&read, path, 0));
            EXPECT_EQ(PixelOf(read, 8, 4) & 0xFFFFFF, 0xC86432u);
        }
    }
    ImageInfo none;
    EXPECT_FALSE(ImageUtil_ReadPNGFileAs32(&none, directory.Path("none"), 0));
}

}  // namespace
