/*
 * Checks the SDraw pixel functions from the inside out. Tables of raw integers pin down how single
 * pixels are decoded and encoded, and a round trip over the format list shows that the two
 * directions agree. Later tests work on whole images through a helper that owns its memory and
 * fills it with a marker byte, so stray writes show up as well as missing ones. The last test
 * renders text and packs the pixels back into bits to compare glyph shapes.
 */
#include "lib/svga/sDraw.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "lib/svga/sFont.h"

// GoogleTest finds this by the namespace of its argument, so it has to stay outside the anonymous
// namespace below. Without it a failed comparison prints the raw bytes of the floats.
void PrintTo(const SDrawColor& color, std::ostream* out) {
    *out << '{' << color.red << ", " << color.green << ", " << color.blue << ", " << color.alpha
         << '}';
}

namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Hands over the address of the integer, so its lowest byte is the first byte of the pixel. A
// format may take 8 bytes at most.
SDrawColor Get(uint32_t format, uint64_t pixel) {
    return SDraw_GetRaw(&pixel, SVGA3dFormat_GetInfo(format));
}

// Starts from the bits in `before` and returns all 64, so a test also sees whether padding bits
// and the bytes behind the pixel were left alone.
uint64_t Put(uint32_t format, const SDrawColor& color, uint64_t before = 0) {
    SDraw_PutRaw(&before, SVGA3dFormat_GetInfo(format), color);
    return before;
}

TEST(SDraw, ReadsPixels) {
    // The values sit on the edges of each encoding. 0x33 is 51, and 51 / 255 is 0.2. Signed 8-bit
    // 0x80 and 0x81 both read as -1, because -128 is clamped. In the packed float format blue
    // starts at bit 22, where 0x1E0 is exponent 15 with no mantissa, thus 1. Channels that a
    // format lacks read as 0, and a missing alpha as 1.
    static constexpr struct {
        uint32_t format;
        uint64_t pixel;
        SDrawColor color;
    } kCases[] = {
        {SVGA3D_X8R8G8B8, 0x7FFF0033, {1, 0, 0.2f, 1}},
        {SVGA3D_R8G8B8A8_UNORM, 0x33FF0000, {0, 0, 1, 0.2f}},
        {SVGA3D_A1R5G5B5, 0x83FF, {0, 1, 1, 1}},
        {SVGA3D_R8_SNORM, 0x80, {-1, 0, 0, 1}},
        {SVGA3D_R8_SNORM, 0x81, {-1, 0, 0, 1}},
        {SVGA3D_R16_FLOAT, 0x7BFF, {65504, 0, 0, 1}},
        {SVGA3D_R16_FLOAT, 0x8001, {-0x1p-24f, 0, 0, 1}},
        {SVGA3D_R16_FLOAT, 0xFC00, {-kInfinity, 0, 0, 1}},
        {SVGA3D_R11G11B10_FLOAT, 0x1E0ull << 22 | 1, {0x1p-20f, 0, 1, 1}},
        {SVGA3D_R11G11B10_FLOAT, 0x3E0ull << 22 | 0x3C0 << 11, {0, 1, kInfinity, 1}},
        {SVGA3D_R11G11B10_FLOAT, 1ull << 22, {0, 0, 0x1p-19f, 1}},
        {SVGA3D_R8G8B8A8_UNORM_SRGB, 0x330000FF, {1, 0, 0, 0.2f}},
        {SVGA3D_LUMINANCE8, 0x33, {0.2f, 0.2f, 0.2f, 1}},
        {SVGA3D_LUMINANCE4_ALPHA4, 0xF3, {0.2f, 0.2f, 0.2f, 1}},
        {SVGA3D_LUMINANCE8_ALPHA8, 0x33FF, {1, 1, 1, 0.2f}},
        {SVGA3D_ALPHA8, 0x33, {0, 0, 0, 0.2f}},
        {SVGA3D_Z_D16, 0xFFFF, {1, 0, 0, 1}},
        {SVGA3D_Z_D24S8, 0xFFFFFF33, {1, 0.2f, 0, 1}},
        {SVGA3D_D24_UNORM_S8_UINT, 0x33FFFFFF, {1, 0.2f, 0, 1}},
        {SVGA3D_D32_FLOAT_S8X24_UINT, 0x333F000000, {0.5f, 0.2f, 0, 1}},
        {SVGA3D_D32_FLOAT, 0x3F000000, {0.5f, 0, 0, 1}},
        {SVGA3D_A2W10V10U10, 0xC00001FFull | 0x200ull << 10, {1, -1, 0, 1}},
        {SVGA3D_X8L8V8U8, 0x00FF817F, {1, -1, 1, 1}},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(Get(row.format, row.pixel), row.color)
            << SVGA3dFormat_Name(row.format) << std::hex << " 0x" << row.pixel;
    }
    // NaN is unequal to itself and so can't stand in the table. The sRGB curve gives no round
    // number for 0x80, hence the tolerance.
    EXPECT_TRUE(std::isnan(Get(SVGA3D_R16_FLOAT, 0x7E01).red));
    EXPECT_NEAR(Get(SVGA3D_R8G8B8A8_UNORM_SRGB, 0x80).red, 0.2158605, 1e-6);
}

TEST(SDraw, WritesPixels) {
    // Unused bits keep what was there: 0xAB survives in the top byte of X8R8G8B8. Signed channels
    // scale by 128 below zero and by 127 above it, so -0.5 gives -64 (0xC0) and 0.5 gives 63.5,
    // rounded to 0x40. NaN becomes 0 and 7 is clamped to 0xFF. For half floats, 65519 still rounds
    // down to the largest finite value, while -70000 becomes negative infinity.
    static constexpr struct {
        uint32_t format;
        SDrawColor color;
        uint64_t before;
        uint64_t pixel;
    } kCases[] = {
        {SVGA3D_X8R8G8B8, {1, 0, 0.2f, 0}, 0xAB000000, 0xABFF0033},
        {SVGA3D_R5G6B5, {0, 1, 0, 1}, 0xFFFF, 0x07E0},
        {SVGA3D_R8_SNORM, {-1, 0, 0, 1}, 0, 0x80},
        {SVGA3D_R8_SNORM, {-0.5f, 0, 0, 1}, 0, 0xC0},
        {SVGA3D_R8_SNORM, {0.5f, 0, 0, 1}, 0, 0x40},
        {SVGA3D_R8_UNORM, {0.5f, 0, 0, 1}, 0, 0x80},
        {SVGA3D_R8_UNORM, {kNaN, 0, 0, 1}, 0xFF, 0},
        {SVGA3D_R8_UNORM, {7, 0, 0, 1}, 0, 0xFF},
        {SVGA3D_R16_FLOAT, {1, 0, 0, 1}, 0, 0x3C00},
        {SVGA3D_R16_FLOAT, {1.00048828125f, 0, 0, 1}, 0, 0x3C01},  // halfway
        {SVGA3D_R16_FLOAT, {-70000, 0, 0, 1}, 0, 0xFC00},
        {SVGA3D_R16_FLOAT, {65519, 0, 0, 1}, 0, 0x7BFF},
        {SVGA3D_R16_FLOAT, {0x1.8p-24f, 0, 0, 1}, 0, 1},
        {SVGA3D_R16_FLOAT, {0x1p-40f, 0, 0, 1}, 0, 0},
        {SVGA3D_R16_FLOAT, {0x1p-14f, 0, 0, 1}, 0, 0x0400},
        {SVGA3D_D32_FLOAT_S8X24_UINT, {0.5f, 0.2f, 0, 1}, 0xABCDEF0000000000, 0xABCDEF333F000000},
        {SVGA3D_A2R10G10B10, {1, 0, 0, 1}, 0, 0xFFF00000},
        {SVGA3D_A2W10V10U10, {1, -1, 0, 1}, 0, 0xC00001FFull | 0x200ull << 10},
        {SVGA3D_AYUV, {1, 1, 1, 1}, 0, 0xFFEA8080},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(Put(row.format, row.color, row.before), row.pixel)
            << SVGA3dFormat_Name(row.format) << ' ' << testing::PrintToString(row.color);
    }
}

// What was read is written back as it was: for every format, and every value of its smaller
// channels.
TEST(SDraw, RoundTrips) {
    int formats = 0;
    for (uint32_t id = 0; id < kSVGA3dFormats; id++) {
        const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(id);
        // Get and Put keep a pixel in 64 bits, so larger formats would run past the variable.
        if (!SDraw_CanWriteImage(id) || id == SVGA3D_AYUV || format.bytesPerBlock > 8) {
            continue;
        }
        formats++;
        for (uint64_t step = 0; step < 1024; step++) {
            // The factor puts copies of the ten-bit step at bits 0, 4, 14, 24, 34, 44 and 54,
            // which spreads it over the channels wherever they lie.
            const SDrawColor color = Get(id, step * 0x0040100401004011);
            const uint64_t pixel = Put(id, color);
            // Colors are compared rather than pixels, since different bits can mean the same
            // color: 0x80 and 0x81 are both -1 in a signed 8-bit channel, and padding bits don't
            // count.
            const SDrawColor again = Get(id, pixel);
            for (const auto channel :
                 {&SDrawColor::red, &SDrawColor::green, &SDrawColor::blue, &SDrawColor::alpha}) {
                if (std::isnan(color.*channel)) {
                    continue;
                }
                // Negative numbers are written in other steps than positive ones, 15 with 5 bits.
                const float tolerance =
                    color.*channel < 0 && !(format.flags & SVGA3D_FMT_FLOAT) ? 1 / 14.0f : 1e-6f;
                // Equality comes first for the sake of infinities: infinity minus infinity is NaN,
                // which would fail the tolerance.
                ASSERT_TRUE(color.*channel == again.*channel ||
                            std::abs(color.*channel - again.*channel) <= tolerance)
                    << SVGA3dFormat_Name(id) << ' ' << testing::PrintToString(color) << " and "
                    << testing::PrintToString(again);
            }
        }
    }
    // Guards against a filter above that skips nearly everything and lets the test pass without
    // work.
    EXPECT_GT(formats, 70);
}

TEST(SDraw, KnowsWhatItCanDo) {
    for (const uint32_t format : {SVGA3D_FORMAT_INVALID, SVGA3D_BUFFER, SVGA3D_DXT1,
                                  SVGA3D_R8G8B8A8_TYPELESS, SVGA3D_R9G9B9E5_SHAREDEXP, SVGA3D_P8}) {
        EXPECT_FALSE(SDraw_CanReadFormat(format)) << SVGA3dFormat_Name(format);
        EXPECT_FALSE(SDraw_CanWriteFormat(format)) << SVGA3dFormat_Name(format);
    }
    // Reading and writing are separate abilities, and so are formats and images: YUY2 is a format
    // that can be written, but not by the measure of SDraw_CanWriteImage, which the round trip
    // relies on.
    EXPECT_TRUE(SDraw_CanReadImage(SVGA3D_R11G11B10_FLOAT));
    EXPECT_FALSE(SDraw_CanWriteImage(SVGA3D_R11G11B10_FLOAT));
    EXPECT_TRUE(SDraw_CanWriteFormat(SVGA3D_YUY2));
    EXPECT_FALSE(SDraw_CanWriteImage(SVGA3D_YUY2));
    uint64_t pixel = 0;
    EXPECT_DEATH(SDraw_GetRaw(&pixel, SVGA3dFormat_GetInfo(SVGA3D_DXT1 - 15)),
                 "NOT_IMPLEMENTED lib/svga/sDraw:");
    // Writing a format that can just be read ends the process instead of leaving the pixel as it
    // was, so callers have to ask beforehand.
    EXPECT_DEATH(SDraw_PutRaw(&pixel, SVGA3dFormat_GetInfo(SVGA3D_R11G11B10_FLOAT), {1, 1, 1, 1}),
                 "NOT_IMPLEMENTED");
}

// An image with its own memory, and a view that points into it. `padding` adds bytes to the end of
// each row, which drawing must leave alone.
class Image {
  public:
    Image(uint32_t format, uint32_t width, uint32_t height, uint32_t padding = 0) {
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        view = {.format = format, .extent = {width, height, 1}};
        // The row pitch has to be final before the slice pitch and the size are computed from it.
        view.rowPitch = SVGA3dFormat_GetRowPitch(info, view.extent) + padding;
        SVGA3dSurface_ComputeSlicePitch(&view);
        // The marker 0xEE is neither zero nor a color used here, so untouched bytes can be told
        // from cleared ones.
        bytes.assign(SVGA3dFormat_GetImageSize(info, view.extent, view.rowPitch), 0xEE);
        view.data = bytes.data();
    }
    // A copy would have a view that still points to the bytes of the first image.
    Image(const Image&) = delete;
    Image& operator=(const Image&) = delete;

    Svga3dImageView view;
    std::vector<uint8_t> bytes;
};

TEST(SDraw, YUVImages) {
    for (const uint32_t format : {SVGA3D_UYVY, SVGA3D_YUY2, SVGA3D_NV12, SVGA3D_YV12}) {
        SCOPED_TRACE(SVGA3dFormat_Name(format));
        Image image(format, 6, 4, 2);
        constexpr SDrawColor kBlue = {0.1f, 0.2f, 0.9f, 1};
        // The colors change at row 2, on the border of a 2 x 2 chroma block, so no block mixes
        // them and both halves can be read back within the rounding of 8-bit samples.
        for (uint32_t y = 0; y < 4; y++) {
            for (uint32_t x = 0; x < 6; x++) {
                SDraw_WritePixel(image.view, x, y, 0, y < 2 ? kBlue : SDrawColor{1, 1, 1, 1});
            }
        }
        const SDrawColor top = SDraw_ReadPixel(image.view, 5, 1, 0);
        EXPECT_NEAR(top.red, kBlue.red, 0.02);
        EXPECT_NEAR(top.green, kBlue.green, 0.02);
        EXPECT_NEAR(top.blue, kBlue.blue, 0.02);
        const SDrawColor bottom = SDraw_ReadPixel(image.view, 0, 2, 0);
        EXPECT_NEAR(bottom.red, 1, 0.02);
        EXPECT_NEAR(bottom.blue, 1, 0.02);
    }
    uint8_t bytes[64];
    // With a pitch of 8 and 4 rows, luma takes 32 bytes. Pixel (3, 2) has its luma at 2 * 8 + 3 =
    // 19 and its chroma in column 1 of row 1. Chroma rows are 4 bytes long, and the V plane comes
    // first with 8 bytes, so U starts at 40.
    const SDrawYUVAddresses samples = SDraw_GetYUVAddresses(SVGA3D_YV12, bytes, 8, 4, 3, 2);
    EXPECT_EQ(samples.y - bytes, 19);
    EXPECT_EQ(samples.v - bytes, 32 + 4 + 1);
    EXPECT_EQ(samples.u - bytes, 40 + 4 + 1);
}

TEST(SDraw, ClearsOnlyPixels) {
    Image image(SVGA3D_R5G6B5, 3, 2, 4);
    // Three pixels of 2 bytes make 6 zeros, and the 4 bytes of padding keep their marker.
    SDraw_ClearImage(image.view);
    EXPECT_EQ(image.bytes, (std::vector<uint8_t>{0, 0, 0, 0, 0, 0, 0xEE, 0xEE, 0xEE, 0xEE,  //
                                                 0, 0, 0, 0, 0, 0, 0xEE, 0xEE, 0xEE, 0xEE}));
    // An image without memory must be accepted and ignored.
    image.view.data = nullptr;
    SDraw_ClearImage(image.view);
}

TEST(SDraw, FillsAndCompares) {
    for (const uint32_t format :
         {SVGA3D_X8R8G8B8, SVGA3D_R8_SNORM, SVGA3D_R16G16B16A16_FLOAT, SVGA3D_R5G6B5}) {
        SCOPED_TRACE(SVGA3dFormat_Name(format));
        constexpr SDrawColor kColor = {0.75f, 0.25f, 0, 1};
        // The two images differ in row pitch, so the comparison has to walk them row by row and
        // skip the padding.
        Image filled(format, 9, 5);
        Image drawn(format, 9, 5, 16);
        SDraw_FillBox(filled.view, 2, 1, 0, 4, 3, kColor);
        EXPECT_FALSE(SDraw_Compare(filled.view, drawn.view, SDrawReport::Log, 0));
        // The box covers x from 2 to 5 and y from 1 to 3. Drawing from 5 to 2 shows that a line
        // may run leftwards and includes both ends.
        for (uint32_t y = 1; y < 4; y++) {
            SDraw_DrawLine(drawn.view, 5, y, 2, y, kColor);
        }
        EXPECT_TRUE(SDraw_Compare(filled.view, drawn.view, SDrawReport::Log, 0));
        // Red drops from 0.75 to 0.5. The difference of 0.25 lies between the two tolerances tried
        // next.
        SDraw_WritePixel(drawn.view, 2, 1, 0, {0.5f, 0.25f, 0, 1});
        EXPECT_FALSE(SDraw_Compare(filled.view, drawn.view, SDrawReport::Log, 0.1f));
        EXPECT_TRUE(SDraw_Compare(filled.view, drawn.view, SDrawReport::Log, 0.3f));
    }
    Image ignored(SVGA3D_X8R8G8B8, 1, 1);
    Image other(SVGA3D_X8R8G8B8, 1, 1);
    // Byte 3 is the unused X channel, which even the raw comparison ignores. Byte 2 is red and
    // counts.
    other.bytes[3] = 0;
    EXPECT_TRUE(SDraw_CompareRaw(ignored.view, other.view, SDrawReport::Silent));
    other.bytes[2] = 0;
    EXPECT_FALSE(SDraw_CompareRaw(ignored.view, other.view, SDrawReport::Silent));

    Image gradient(SVGA3D_R8_UNORM, 3, 2);
    // The first color grows from left to right, the second from top to bottom, and both are added.
    // The middle of the lower row is 0.5 + 0.2 = 0.7, stored as 179, and the last pixel is 1 +
    // 0.2, clamped to 255.
    SDraw_FillGradient(gradient.view, 0, 0, 3, 2, {1, 0, 0, 1}, {0.2f, 0, 0, 1});
    EXPECT_EQ(gradient.bytes, (std::vector<uint8_t>{0, 128, 255, 51, 179, 255}));
}

TEST(SFont, DrawsGlyphs) {
    Image image(SVGA3D_R8_UNORM, 24, 8);
    // The image starts out as 0xEE throughout, and glyphs leave their background alone, so without
    // this each pixel would count as set.
    SFont_ClearText(image.view, 0, 0, {0, 0, 0, 1}, 3);
    SFont_DrawString(image.view, 0, 0, 0, {1, 0, 0, 1}, "A\xC3\t");
    // Packs one 8 x 8 cell into a byte per row, with the leftmost pixel in the highest bit. 24 is
    // the row pitch, so pixel 10 of cell 1 is byte 1 * 24 + 8 + 2 and lands in bit 5 of row 1.
    const auto rowsOf = [&image](uint32_t cell) {
        std::vector<uint8_t> rows(8);
        for (uint32_t i = 0; i < 64; i++) {
            rows[i / 8] |= (image.bytes[i / 8 * 24 + cell * 8 + i % 8] != 0) << (7 - i % 8);
        }
        return rows;
    };
    EXPECT_EQ(rowsOf(0), (std::vector<uint8_t>{0x18, 0x38, 0x24, 0x22, 0x7E, 0x42, 0x43, 0x81}));
    EXPECT_EQ(rowsOf(1), (std::vector<uint8_t>{0x00, 0x7E, 0x5A, 0x66, 0x66, 0x5A, 0x7E, 0x00}));
    // The byte 0xC3 and the tab both lie outside the printable range and must give the same box,
    // whether or not char is signed.
    EXPECT_EQ(rowsOf(2), rowsOf(1));
}

}  // namespace
