/*
 * Checks copies between images byte by byte, and the rules for which formats and surfaces go
 * together. Image owns the memory that its view describes, and Convert sends the whole of one
 * image into another; the picture tests build small images from these, run a copy and compare the
 * bytes. What they expect comes from tables of single pixels, from a round trip through other
 * formats, or from the same copy made out of a second image. The SVGA3dCompat tests touch no
 * pixels and only ask about formats and surfaces.
 */
#include "lib/svga/svga3dBlt.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "lib/svga/svga3dCompat.h"

namespace {

// An image in memory of exactly its size, so that sanitizers see a step outside.
struct Image {
    // The row pitch has to be set before the slice pitch is computed, and the size in bytes
    // follows from the same pitch. `extraPitch` adds bytes after each row, so that code which
    // takes a row's width for its pitch gives wrong results. The bytes start as 0, which the test
    // of clipping relies on.
    Image(uint32_t format, Svga3dExtent extent, uint32_t extraPitch = 0) {
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        view = {.format = format, .extent = extent};
        view.rowPitch = SVGA3dFormat_GetRowPitch(info, extent) + extraPitch;
        SVGA3dSurface_ComputeSlicePitch(&view);
        bytes.resize(SVGA3dFormat_GetImageSize(info, extent, view.rowPitch));
        view.data = bytes.data();
    }
    // A copy made member by member would leave `view.data` pointing at the other image's bytes.
    // The tests of overlapping copies need two images that are really apart.
    Image(const Image& other) : view(other.view), bytes(other.bytes) { view.data = bytes.data(); }
    void Fill(uint32_t seed) {
        // A generator with a fixed seed gives the same bytes in each run, so a failure can be
        // repeated.
        std::mt19937 random(seed);
        for (uint8_t& byte : bytes)
            byte = static_cast<uint8_t>(random());
    }

    Svga3dImageView view;
    std::vector<uint8_t> bytes;
};

// Copies the whole of one image to the top left corner of the other.
void Convert(const Image& from, const Image& to) {
    const Svga3dExtent& extent = from.view.extent;
    SVGA3dBlt_ConvertImage(from.view, to.view,
                           {0, 0, 0, extent.width, extent.height, extent.depth, 0, 0, 0});
}

// Each row of the table is one block of the source and the block that must come out, as bytes in
// memory order.
TEST(SVGA3dBlt, Pixels) {
    using Bytes = std::vector<uint8_t>;
    // Example: {0xFF, 0, 0x08, 0} is blue 0xFF, green 0 and red 0x08. In 5-6-5 bits, red becomes 1
    // and blue 0x1F, together 0x081F, which lies in memory as {0x1F, 0x08}. On the way back the 5
    // bits are spread over the whole range, so 0x1F gives 0xFF and 1 gives 0x08. The single alpha
    // bit is set from 0x10 on but not at 0x0F.
    const struct {
        uint32_t from, to;
        Bytes pixel, result;
    } kCases[] = {
        {SVGA3D_X8R8G8B8, SVGA3D_A8R8G8B8, {1, 2, 3, 4}, {1, 2, 3, 0xFF}},
        {SVGA3D_A8R8G8B8, SVGA3D_X8R8G8B8, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {SVGA3D_X8R8G8B8, SVGA3D_R8G8B8A8_UNORM, {1, 2, 3, 4}, {3, 2, 1, 0xFF}},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_A8R8G8B8, {1, 2, 3, 4}, {3, 2, 1, 4}},
        {SVGA3D_B8G8R8A8_UNORM, SVGA3D_R8G8B8A8_UNORM, {1, 2, 3, 4}, {3, 2, 1, 4}},
        {SVGA3D_X8R8G8B8, SVGA3D_R5G6B5, {0xFF, 0, 0x08, 0}, {0x1F, 0x08}},
        {SVGA3D_R5G6B5, SVGA3D_X8R8G8B8, {0x1F, 0x08}, {0xFF, 0, 0x08, 0xFF}},
        {SVGA3D_R5G6B5, SVGA3D_R8G8B8A8_UNORM, {0xE1, 0xFF}, {0xFF, 0xFF, 0x08, 0xFF}},
        {SVGA3D_A1R5G5B5, SVGA3D_R8G8B8A8_UNORM, {0xFF, 0x7F}, {0xFF, 0xFF, 0xFF, 0}},
        {SVGA3D_A1R5G5B5, SVGA3D_R8G8B8A8_UNORM, {0xFF, 0xFF}, {0xFF, 0xFF, 0xFF, 0xFF}},
        {SVGA3D_A4R4G4B4, SVGA3D_R8G8B8A8_UNORM, {0x21, 0x43}, {0x33, 0x22, 0x11, 0x44}},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_R5G6B5, {0xFF, 0x04, 0x08, 0}, {0x21, 0xF8}},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_A1R5G5B5, {0xFF, 0, 0x08, 0x0F}, {0x01, 0x7C}},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_A1R5G5B5, {0xFF, 0, 0x08, 0x10}, {0x01, 0xFC}},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_A4R4G4B4, {0x35, 0x25, 0x15, 0x45}, {0x21, 0x43}},
        {SVGA3D_UYVY, SVGA3D_YUY2, {1, 2, 3, 4}, {2, 1, 4, 3}},
        {SVGA3D_R8_UNORM, SVGA3D_R16_UNORM, {0x80}, {0x80, 0x80}},
        {SVGA3D_R8G8_UNORM, SVGA3D_R8G8_TYPELESS, {1, 2}, {1, 2}},
        {SVGA3D_BC1_UNORM, SVGA3D_BC1_TYPELESS, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 4, 5, 6, 7, 8}},
        {SVGA3D_R32G32B32_FLOAT,
         SVGA3D_R32G32B32A32_FLOAT,
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0},
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0x80, 0x3F}},
        {SVGA3D_R32G32B32_UINT,
         SVGA3D_R32G32B32A32_UINT,
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0},
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0}},
        {SVGA3D_R32G32B32A32_SINT,
         SVGA3D_R32G32B32_SINT,
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0},
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0}},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(std::string(SVGA3dFormat_Name(row.from)) + " to " + SVGA3dFormat_Name(row.to));
        EXPECT_TRUE(SVGA3dBlt_CanConvert(row.from, row.to));
        // 7 blocks, so that vectorised loops have a rest; the odd pitch leaves them unaligned.
        const Svga3dExtent& block = SVGA3dFormat_GetInfo(row.from).block;
        // Two rows and two slices bring both pitches into play, and make 28 blocks in all.
        // Multiplying by the block's size gives whole blocks for compressed and video formats too.
        const Svga3dExtent extent = {7 * block.width, 2 * block.height, 2};
        Image from(row.from, extent, 1), to(row.to, extent, 3);
        // The index splits into slice, row and column: 17 is slice 1, row 0, column 3. All blocks
        // get the same content, so the loop below can expect one result everywhere.
        for (uint32_t i = 0; i < 28; i++)
            memcpy(from.view.data + i / 14 * from.view.slicePitch + i / 7 % 2 * from.view.rowPitch +
                       i % 7 * row.pixel.size(),
                   row.pixel.data(), row.pixel.size());
        Convert(from, to);
        for (uint32_t i = 0; i < 28; i++) {
            // The same split of the index, but with the pitches and block size of the destination.
            const uint8_t* pixel = to.view.data + i / 14 * to.view.slicePitch +
                                   i / 7 % 2 * to.view.rowPitch + i % 7 * row.result.size();
            EXPECT_EQ(Bytes(pixel, pixel + row.result.size()), row.result) << i;
        }
    }
    EXPECT_FALSE(SVGA3dBlt_CanConvert(SVGA3D_BUFFER, SVGA3D_R8_UNORM));
    EXPECT_FALSE(SVGA3dBlt_CanConvert(SVGA3D_BC1_UNORM, SVGA3D_R8G8B8A8_UNORM));
    // Blocks aren't taken for pixels, which would lead out of the image.
    const Image compressed(SVGA3D_BC1_UNORM, {8, 8, 1}), plain(SVGA3D_R8G8B8A8_UNORM, {8, 8, 1});
    // The death test runs the statement in a child process, so this one lives on, and the message
    // must match the pattern.
    EXPECT_DEATH(Convert(compressed, plain), "NOT_IMPLEMENTED lib/svga/sDraw");
}

// Nothing but the region is written, wherever it is cut.
TEST(SVGA3dBlt, Clips) {
    // One destination of the source's own format, one with smaller pixels and one with red and
    // blue swapped.
    for (const uint32_t format : {SVGA3D_A8R8G8B8, SVGA3D_R5G6B5, SVGA3D_R8G8B8A8_UNORM}) {
        Image from(SVGA3D_A8R8G8B8, {8, 8, 1}), to(format, {9, 9, 1});
        // White with full alpha is 0xFF in each byte of all three formats, so one check serves
        // them all.
        std::ranges::fill(from.bytes, 0xFF);
        // The source ends 2 columns after x = 6, and the destination ends 4 rows after y = 5. So
        // width is cut by one image and height by the other, which leaves columns 4 and 5 of rows
        // 5 to 8.
        SVGA3dBlt_ConvertImage(from.view, to.view, {4, 5, 0, 100, 100, 9, 6, 1, 0});
        // This region begins just past the last column of the source, so nothing may be written;
        // pixel 0, 0 has to stay 0.
        SVGA3dBlt_ConvertImage(from.view, to.view, {0, 0, 0, 1, 1, 1, 8, 0, 0});
        const uint32_t bytesPerPixel = SVGA3dFormat_GetInfo(format).bytesPerBlock;
        for (uint32_t i = 0; i < to.bytes.size(); i++) {
            // Turns the place of a byte back into its pixel. There is no extra pitch here, so each
            // byte belongs to a pixel.
            const uint32_t x = i % to.view.rowPitch / bytesPerPixel, y = i / to.view.rowPitch;
            EXPECT_EQ(to.bytes[i], x >= 4 && x < 6 && y >= 5 ? 0xFF : 0) << x << ", " << y;
        }
    }
}

constexpr uint32_t kVideoFormats[] = {SVGA3D_UYVY, SVGA3D_YUY2, SVGA3D_NV12, SVGA3D_YV12};

// Of two rows with chroma of their own, planar formats keep the last one's; so all rows are equal.
void FillVideo(const Image& image, uint8_t base) {
    Image columns(SVGA3D_UYVY, image.view.extent);
    const uint32_t bytesPerRow = columns.view.rowPitch;
    // The value depends only on the place within the row: byte 3 of a row is 20 + 3 * 7 = 41 with
    // base 20. Rows here have at most 16 bytes, so no value comes twice in a row and a swapped or
    // shifted byte shows.
    for (uint32_t i = 0; i < columns.bytes.size(); i++)
        columns.bytes[i] = static_cast<uint8_t>(base + i % bytesPerRow * 7);
    Convert(columns, image);
}

TEST(SVGA3dBlt, VideoFormatsHoldTheSamePicture) {
    // The second size has an odd number of rows, so the last row has no partner to share chroma
    // with, and 3 pairs of pixels in a row.
    for (const Svga3dExtent extent : {Svga3dExtent{8, 6, 1}, Svga3dExtent{6, 5, 1}}) {
        Image expected(SVGA3D_UYVY, extent);
        FillVideo(expected, 20);
        for (const uint32_t first : kVideoFormats) {
            for (const uint32_t second : kVideoFormats) {
                SCOPED_TRACE(std::string(SVGA3dFormat_Name(first)) + " to " +
                             SVGA3dFormat_Name(second));
                // A pitch of its own moves YV12's chroma.
                Image a(first, extent, 4), b(second, extent), result(SVGA3D_UYVY, extent);
                // The picture goes from UYVY to the first format, then to the second and back to
                // UYVY. So each format is both read and written, and must lose nothing on the way.
                FillVideo(a, 20);
                Convert(a, b);
                Convert(b, result);
                // V's and U's rows of YV12 run into each other if their number isn't even.
                if (extent.height % 2 == 0 || (first != SVGA3D_YV12 && second != SVGA3D_YV12)) {
                    // Where the condition fails, the conversions have still run, so a step outside
                    // the memory would show; only the comparison is left out.
                    EXPECT_EQ(result.bytes, expected.bytes);
                }
            }
        }
    }
}

TEST(SVGA3dBlt, VideoToRGB) {
    // Colours are 0xRRGGBB. Luma 16 is black, and 235 gives 0xFE rather than 0xFF, so a change of
    // rounding or factors fails here. The last two rows lie outside the usual range of video and
    // have channels that must stop at 0 or 0xFF instead of wrapping.
    static constexpr struct {
        uint8_t y, u, v;
        uint32_t color;
    } kCases[] = {{16, 128, 128, 0},       {235, 128, 128, 0xFEFEFE}, {81, 90, 240, 0xFE0000},
                  {145, 54, 34, 0x00FF01}, {41, 240, 110, 0x0000FE},  {255, 255, 255, 0xFF7DFF},
                  {0, 0, 0, 0x008700}};
    for (const auto& row : kCases) {
        for (const uint32_t format : kVideoFormats) {
            SCOPED_TRACE(testing::Message() << SVGA3dFormat_Name(format) << " " << int{row.y});
            Image packed(SVGA3D_UYVY, {10, 4, 1}), image(format, {10, 4, 1});
            // Four bytes of UYVY hold two pixels: one U, one V and a Y each. The whole picture has
            // one colour, so sharing chroma can't change the result.
            for (uint32_t i = 0; i < packed.bytes.size(); i += 4) {
                const uint8_t pair[] = {row.u, row.y, row.v, row.y};
                memcpy(&packed.bytes[i], pair, sizeof pair);
            }
            Convert(packed, image);
            // Regions that begin or end within a pair of pixels.
            for (const uint32_t x : {0, 1}) {
                for (const uint32_t width : {1, 4, 5}) {
                    Image rgb(SVGA3D_X8R8G8B8, {width, 3, 1}), argb(SVGA3D_A8R8G8B8, {width, 3, 1});
                    // The source begins in row 1, the second of two rows that share chroma in the
                    // planar formats. With x = 1 and width 5 it takes columns 1 to 5, which cuts
                    // pairs at the left end only; width 4 cuts them at both ends.
                    const Svga3dCopyRegion copy = {0, 0, 0, width, 3, 1, x, 1, 0};
                    SVGA3dBlt_ConvertImage(image.view, rgb.view, copy);
                    SVGA3dBlt_ConvertImage(image.view, argb.view, copy);
                    for (uint32_t i = 0; i < width * 3; i++) {
                        // Read as a whole number, the pixel has blue in its lowest byte. The top
                        // byte must be 0 in X8R8G8B8 and 0xFF in A8R8G8B8.
                        uint32_t pixel;
                        memcpy(&pixel, &rgb.bytes[i * 4], 4);
                        EXPECT_EQ(pixel, row.color);
                        memcpy(&pixel, &argb.bytes[i * 4], 4);
                        EXPECT_EQ(pixel, row.color | 0xFF000000);
                    }
                }
            }
        }
    }
}

// As if through a second image, whichever way the pixels move.
TEST(SVGA3dBlt, CopiesWithinAnImage) {
    // The places overlap in several directions, so no single order of rows or pixels is right for
    // all. In the fourth copy, row 0 lands on row 4, which is itself still to be read, so the rows
    // have to go from the last to the first; the fifth needs the reverse. Offsets are multiples of
    // 4 in the first seven, to fit the blocks of BC1.
    static constexpr Svga3dCopyRegion kCopies[] = {
        {4, 4, 0, 12, 12, 1, 0, 0, 0},
        {0, 0, 0, 12, 12, 1, 4, 4, 0},
        {4, 0, 0, 12, 16, 1, 0, 0, 0},
        {0, 4, 0, 16, 12, 1, 0, 0, 0},
        {0, 0, 0, 16, 12, 1, 0, 4, 0},
        {4, 0, 0, 8, 12, 1, 0, 4, 0},
        {8, 8, 0, 100, 100, 1, 0, 0, 0},
        // Places that touch, and share the chroma of a pair of pixels.
        {7, 0, 0, 6, 4, 1, 1, 0, 0},
        {0, 5, 0, 16, 4, 1, 0, 1, 0}};
    for (const uint32_t format :
         {SVGA3D_A8R8G8B8, SVGA3D_BC1_UNORM, SVGA3D_YUY2, SVGA3D_NV12, SVGA3D_YV12}) {
        for (const Svga3dCopyRegion& copy : kCopies) {
            SCOPED_TRACE(testing::Message()
                         << SVGA3dFormat_Name(format) << " from " << copy.srcX << ", " << copy.srcY
                         << " to " << copy.x << ", " << copy.y);
            Image image(format, {16, 16, 1});
            image.Fill(1);
            Image expected = image;
            // The source is a temporary copy that lives until the call is over, so writing to
            // `expected` can't change what is read.
            SVGA3dBlt_ConvertImage(Image(image).view, expected.view, copy);
            SVGA3dBlt_CopyWithinImage(image.view, copy);
            // Compares the whole image, so bytes changed outside the region fail as well.
            EXPECT_EQ(image.bytes, expected.bytes);
        }
    }
    // Slices of a volume.
    for (const bool isUp : {false, true}) {
        Image image(SVGA3D_R8_UNORM, {4, 4, 8});
        image.Fill(2);
        Image expected = image;
        // With `isUp`, slices 0 to 6 go to 1 to 7 and the last must be moved first; without it, 1
        // to 7 go to 0 to 6 and the first must be.
        const Svga3dCopyRegion copy = {0, 0, isUp, 4, 4, 7, 0, 0, !isUp};
        SVGA3dBlt_ConvertImage(Image(image).view, expected.view, copy);
        SVGA3dBlt_CopyWithinImage(image.view, copy);
        EXPECT_EQ(image.bytes, expected.bytes);
    }
}

// The pairs that fail matter as much as those that hold: they mark where each relation ends.
TEST(SVGA3dCompat, PairsOfFormats) {
    EXPECT_TRUE(SVGA3dFormat_IsLike(SVGA3D_X8R8G8B8, SVGA3D_B8G8R8X8_UNORM));
    EXPECT_TRUE(SVGA3dFormat_IsLike(SVGA3D_R8G8B8A8_UNORM, SVGA3D_R8G8B8A8_UINT));
    EXPECT_FALSE(SVGA3dFormat_IsLike(SVGA3D_R8G8B8A8_UNORM, SVGA3D_R8G8B8A8_SINT));
    EXPECT_FALSE(SVGA3dFormat_IsLike(SVGA3D_A8R8G8B8, SVGA3D_R8G8B8A8_UNORM));
    EXPECT_TRUE(SVGA3dFormat_SameLayout(SVGA3D_R32G8X24_TYPELESS, SVGA3D_X32_G8X24_UINT));
    // A pixel of R32G32B32A32 has 16 bytes, as has a block of BC5, while a block of BC1 has 8. The
    // order of the two formats must not matter.
    EXPECT_TRUE(SVGA3dFormat_IsCrossClassPair(SVGA3D_R32G32B32A32_UINT, SVGA3D_BC5_UNORM));
    EXPECT_TRUE(SVGA3dFormat_IsCrossClassPair(SVGA3D_BC5_UNORM, SVGA3D_R32G32B32A32_UINT));
    EXPECT_FALSE(SVGA3dFormat_IsCrossClassPair(SVGA3D_R32G32B32A32_UINT, SVGA3D_BC1_UNORM));
    EXPECT_TRUE(SVGA3dFormat_IsBlockCompatible(SVGA3D_BC2_UNORM, SVGA3D_BC2_UNORM_SRGB));
    EXPECT_FALSE(SVGA3dFormat_IsBlockCompatible(SVGA3D_DXT1, SVGA3D_BC1_UNORM));
    // The class goes by the kind of numbers and not by size: 8 and 32 bits match here, normalised
    // values and integers don't.
    EXPECT_TRUE(SVGA3dFormat_SameClass(SVGA3D_R8_UNORM, SVGA3D_R16G16_SNORM));
    EXPECT_FALSE(SVGA3dFormat_SameClass(SVGA3D_R8_UNORM, SVGA3D_R8_UINT));
    // Every typeless format has a type, of its own layout.
    for (const Svga3dFormatInfo& info : svga3dFormatTable) {
        for (const auto use : {SVGA3dTypelessUse::Color, SVGA3dTypelessUse::Depth}) {
            // The result is used as an index into the table below, so the table must be ordered by
            // format id.
            const uint32_t typed = SVGA3dFormat_TypelessToTyped(info.id, use);
            EXPECT_TRUE(SVGA3dFormat_SameLayout(info.id, typed)) << SVGA3dFormat_Name(info.id);
            // Id 0 is exempt. Formats that have a type already must also come out with one.
            EXPECT_TRUE(info.id == 0 || !(svga3dFormatTable[typed].flags & SVGA3D_FMT_TYPELESS));
        }
    }
}

TEST(SVGA3dCompat, CopiesBetweenSurfaces) {
    static constexpr Svga3dExtent kSize = {16, 16, 1};
    // Neither size nor being a volume stands in the way of a copy, but a buffer, a 1D surface or
    // generated mipmaps on one side do. NV12 goes only with itself here.
    static constexpr struct {
        Svga3dSurfaceKind a, b;
        bool canCopy;
    } kCases[] = {
        {{0, SVGA3D_NV12, kSize}, {0, SVGA3D_NV12, kSize}, true},
        {{0, SVGA3D_NV12, kSize}, {0, SVGA3D_YV12, kSize}, false},
        {{0, SVGA3D_R8_UNORM, kSize}, {0, SVGA3D_R8_SNORM, kSize}, true},
        {{0, SVGA3D_R8_UNORM, kSize}, {0, SVGA3D_BUFFER, kSize}, false},
        {{0, SVGA3D_R8_UNORM, {4, 4, 2}}, {SVGA3D_SURFACE_VOLUME, SVGA3D_R8_UNORM, kSize}, true},
        {{SVGA3D_SURFACE_1D, SVGA3D_R8_UNORM, kSize}, {0, SVGA3D_R8_UNORM, kSize}, false},
        {{SVGA3D_SURFACE_AUTOGENMIPMAPS, SVGA3D_R8_UNORM, kSize},
         {0, SVGA3D_R8_UNORM, kSize},
         false},
    };
    for (const auto& row : kCases) {
        // The row's number, from its address in the table. This works only while `row` is a
        // reference.
        SCOPED_TRACE(&row - kCases);
        EXPECT_EQ(SVGA3dSurface_CanCopy(row.a, row.b), row.canCopy);
        EXPECT_EQ(SVGA3dSurface_CanCopy(row.b, row.a), row.canCopy);
    }
    const Svga3dSurfaceKind typeless = {0, SVGA3D_R32_TYPELESS, kSize};
    const Svga3dSurfaceKind typed = {0, SVGA3D_R32_FLOAT, kSize};
    // The format in the middle has to suit the typed side: R32_FLOAT does, R32_UINT doesn't,
    // though all have 32 bits.
    EXPECT_TRUE(SVGA3dSurface_CanConvertThrough(typeless, typed, SVGA3D_R32_FLOAT));
    EXPECT_FALSE(SVGA3dSurface_CanConvertThrough(typeless, typed, SVGA3D_R32_UINT));
    EXPECT_TRUE(SVGA3dSurface_CanCopyCrossClass({0, SVGA3D_R32_UINT, kSize},
                                                {0, SVGA3D_R9G9B9E5_SHAREDEXP, kSize}));
}

}  // namespace
