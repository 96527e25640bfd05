/*
 * Checks the format table, the sizes and box conversions built on it, and the layout of surfaces.
 * Some tests compare worked cases with expected numbers, among them sizes that saturate. Others
 * check a rule across formats: channels do not overlap, byte views cover the whole image, and an
 * image begins where the one before it ended, after padding. The last splits copies for both
 * planar layouts.
 */
#include "lib/svga/svga3dSurface.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr uint32_t kTooMuch = 0xFFFFFFFF;

TEST(SVGA3dFormat, NamesAndNumbers) {
    EXPECT_STREQ(SVGA3dFormat_Name(0), "SVGA3D_FORMAT_INVALID");
    EXPECT_STREQ(SVGA3dFormat_Name(SVGA3D_BC5_UNORM), "SVGA3D_BC5_UNORM");
    EXPECT_STREQ(SVGA3dFormat_Name(145), "SVGA3D_FORMAT_UNKNOWN");
    // 145 is the first number past the valid formats. The lookup still returns an entry, with 0
    // bytes per block.
    EXPECT_EQ(SVGA3dFormat_GetInfo(145).bytesPerBlock, 0u);
    EXPECT_FALSE(SVGA3dFormat_IsValid(0));
    EXPECT_TRUE(SVGA3dFormat_IsValid(144));
    EXPECT_FALSE(SVGA3dFormat_IsValid(145));
}

// A channel that is there has bits, within the block and apart from the others.
TEST(SVGA3dFormat, ChannelsAreWithinTheirBlock) {
    for (const Svga3dFormatInfo& info : svga3dFormatTable) {
        SCOPED_TRACE(SVGA3dFormat_Name(info.id));
        std::vector<bool> used(info.bytesPerBlock * 8);
        for (int channel = 0; channel < 4; channel++) {
            // Bits 0 to 3 of the flags tell which channels are there. The loop below runs for the
            // others too, so a depth left in an absent channel is checked as well.
            if (info.flags >> channel & 1) {
                EXPECT_NE(info.bitDepth[channel], 0);
            }
            for (int bit = 0; bit < info.bitDepth[channel]; bit++) {
                const size_t place = info.bitOffset[channel] + bit;
                // ASSERT leaves the test here, before used is indexed past its end.
                ASSERT_LT(place, used.size());
                EXPECT_FALSE(used[place]);
                used[place] = true;
            }
        }
    }
}

TEST(SVGA3dFormat, Sizes) {
    static constexpr struct {
        uint32_t format;
        Svga3dExtent extent;
        uint32_t pitch;
        // The row pitch is the smallest one and ignores the pitch given. DXT1 at 5 x 9 x 2 has 2 x
        // 3 blocks of 8 bytes to a slice: 16 a row, 48 a slice and 96 in all. Where the pitch
        // given is 0, the slice pitch is 0 too.
        uint32_t rowPitch, imageSize, slicePitch;
    } kCases[] = {
        {SVGA3D_DXT1, {1, 1, 1}, 0, 8, 8, 0},
        {SVGA3D_DXT1, {5, 9, 2}, 16, 16, 96, 48},
        {SVGA3D_A8R8G8B8, {10, 10, 2}, 100, 40, 2000, 1000},
        {SVGA3D_NV12, {4, 4, 3}, 0, 4, 24, 0},  // has no depth
        {SVGA3D_NV12, {3, 3, 1}, 0, 4, 24, 0},
        {SVGA3D_YUY2, {3, 2, 1}, 8, 8, 16, 16},
        {SVGA3D_R32G32B32A32_FLOAT, {kTooMuch, 1, 1}, 0, kTooMuch, kTooMuch, 0},
        {SVGA3D_A8R8G8B8, {0x10000, 0x10000, 1}, 0, 0x40000, kTooMuch, 0},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << SVGA3dFormat_Name(row.format) << " " << row.extent.width
                                        << "x" << row.extent.height);
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(row.format);
        EXPECT_EQ(SVGA3dFormat_GetRowPitch(info, row.extent), row.rowPitch);
        EXPECT_EQ(SVGA3dFormat_GetImageSize(info, row.extent, row.pitch), row.imageSize);
        EXPECT_EQ(SVGA3dFormat_GetSlicePitch(info, row.extent, row.pitch), row.slicePitch);
    }
}

TEST(SVGA3dFormat, BoxesAsBytes) {
    // DXT5 has blocks of 4 x 4 pixels in 16 bytes: x = 4 is block 1, at byte 16, and a width of 12
    // is 3 blocks or 48 bytes. Rows count blocks, so y = 8 becomes 2.
    EXPECT_EQ(SVGA3dFormat_BoxToBytes(SVGA3D_DXT5, {4, 8, 0, 12, 16, 1}),
              (Svga3dRegion{16, 2, 0, 48, 4, 1}));
    // Four blocks of 8 bytes, as pixels of 8 bytes and back.
    const Svga3dRegion pixels = {1, 2, 0, 2, 2, 1};
    EXPECT_EQ(SVGA3dFormat_ConvertBox(SVGA3D_R16G16B16A16_UINT, pixels, SVGA3D_BC1_UNORM),
              (Svga3dRegion{4, 8, 0, 8, 8, 1}));
    EXPECT_EQ(
        SVGA3dFormat_ConvertBox(SVGA3D_BC1_UNORM, {4, 8, 0, 8, 8, 1}, SVGA3D_R16G16B16A16_UINT),
        pixels);
}

// Together the rows are all bytes of the image, whatever its size.
TEST(SVGA3dSurface, ImagesAsBytes) {
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        SCOPED_TRACE(SVGA3dFormat_Name(format));
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        // 6 x 5 is no multiple of a 4 x 4 block, so both counts must round up: DXT1 has 2 rows of
        // 16 bytes there.
        for (const Svga3dExtent extent : {Svga3dExtent{1, 1, 1}, {6, 5, 1}, {8, 8, 1}}) {
            const Svga3dExtent bytes =
                SVGA3dImage_AsBytes({.format = format, .extent = extent}).extent;
            EXPECT_EQ(bytes.width * bytes.height * bytes.depth,
                      SVGA3dFormat_GetImageSize(info, extent, 0));
        }
    }
}

TEST(SVGA3dSurface, BackingSize) {
    // Three levels take 64 + 16 + 4 = 84 bytes, and six faces 504. A fourth level is 1 x 1 again
    // and adds 4. With a pitch of 4096, 480 rows take 1966080 bytes despite the 10 levels. 512
    // slices of 0x10000000 bytes do not fit in 32 bits and saturate.
    static constexpr struct {
        const char* name;
        uint32_t format;
        uint64_t flags;
        Svga3dExtent extent;
        uint32_t mips, slices, samples, pitch;
        uint32_t size;
    } kCases[] = {
        {"mip levels", SVGA3D_A8R8G8B8, 0, {4, 4, 1}, 3, 1, 1, 0, 84},
        {"levels past 1x1", SVGA3D_A8R8G8B8, 0, {4, 4, 1}, 4, 0, 0, 0, 88},
        {"a cube", SVGA3D_A8R8G8B8, SVGA3D_SURFACE_CUBEMAP, {4, 4, 1}, 3, 6, 1, 0, 504},
        {"aligned images", SVGA3D_R8_UNORM, SVGA3D_SURFACE_ALIGN16, {3, 3, 1}, 2, 2, 1, 0, 64},
        {"samples only if multisampled", SVGA3D_R8_UNORM, 0, {4, 4, 1}, 1, 1, 4, 0, 16},
        {"samples", SVGA3D_R8_UNORM, SVGA3D_SURFACE_MULTISAMPLE, {4, 4, 1}, 1, 1, 4, 0, 64},
        {"a pitch of its own", SVGA3D_X8R8G8B8, 0, {640, 480, 1}, 10, 1, 1, 4096, 1966080},
        {"one image",
         SVGA3D_X8R8G8B8,
         SVGA3D_SURFACE_MOB_PITCH,
         {640, 480, 1},
         10,
         1,
         1,
         0,
         1228800},
        {"stream output",
         SVGA3D_BUFFER,
         SVGA3D_SURFACE_BIND_STREAM_OUTPUT,
         {100, 1, 1},
         1,
         1,
         1,
         0,
         116},
        {"too much by its state",
         SVGA3D_BUFFER,
         SVGA3D_SURFACE_BIND_STREAM_OUTPUT,
         {0xFFFFFFF0, 1, 1},
         1,
         1,
         1,
         0,
         kTooMuch},
        {"too many slices", SVGA3D_A8R8G8B8, 0, {8192, 8192, 1}, 1, 512, 1, 0, kTooMuch},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(SVGA3dSurface_GetBackingSize(row.format, row.flags, row.extent, row.mips,
                                               row.slices, row.samples, row.pitch),
                  row.size)
            << row.name;
    }
}

// Images fill the surface without gaps or overlaps, in every layout.
TEST(SVGA3dSurface, ImagesFollowEachOther) {
    constexpr uint32_t kMips = 4, kSlices = 3, kSamples = 2;
    constexpr Svga3dExtent kExtent = {9, 5, 2};
    for (const uint32_t format : {SVGA3D_A8R8G8B8, SVGA3D_R8_UNORM, SVGA3D_BC3_UNORM}) {
        for (const uint32_t alignShift : {0u, 4u}) {
            uint64_t next = 0;
            for (uint32_t i = 0; i < kSamples * kSlices * kMips; i++) {
                // Levels change fastest, then slices, then samples: i = 17 is level 1 of slice 1
                // in sample 1.
                const uint32_t mip = i % kMips, slice = i / kMips % kSlices;
                EXPECT_EQ(SVGA3dSurface_GetImageOffset(format, kExtent, kMips, kSlices, mip, slice,
                                                       i / kMips / kSlices, alignShift),
                          next);
                next += SVGA3dFormat_GetImageSize(SVGA3dFormat_GetInfo(format),
                                                  SVGA3dExtent_MipLevel(kExtent, mip), 0);
                // Rounds up to the alignment: 90 becomes 96 with a shift of 4 and stays 90 with 0.
                next = (next + (1 << alignShift) - 1) >> alignShift << alignShift;
            }
            const uint32_t size = SVGA3dSurface_GetSerializedSize(format, kExtent, kMips, kSlices,
                                                                  kSamples, alignShift);
            // With one slice and one sample the size would lack the padding behind the last image,
            // which next includes. Rounding lets the check hold for such counts too.
            EXPECT_EQ((size + (1 << alignShift) - 1) >> alignShift << alignShift, next);
        }
    }
}

TEST(SVGA3dSurface, PlanarBoxes) {
    std::array<Svga3dCopyRegion, kSVGA3dMaxPlanarBoxes> copies;
    const Svga3dExtent extent = {64, 64, 1};
    const Svga3dCopyRegion all = {0, 0, 0, 64, 64, 1, 0, 0, 0};
    ASSERT_EQ(SVGA3dSurface_SplitPlanarCopy(SVGA3D_NV12, extent, extent, all, copies), 1u);
    EXPECT_EQ(copies[0], (Svga3dCopyRegion{0, 0, 0, 64, 96, 1, 0, 0, 0}));

    // The destination (4, 8) comes first, then the size 6 x 6, then the source (2, 10).
    const Svga3dCopyRegion part = {4, 8, 0, 6, 6, 1, 2, 10, 0};
    ASSERT_EQ(SVGA3dSurface_SplitPlanarCopy(SVGA3D_NV12, extent, extent, part, copies), 2u);
    EXPECT_EQ(copies[0], part);
    // The source's y = 10 becomes 64 + 10 / 2 = 69, and 6 luma rows have 3 chroma rows.
    EXPECT_EQ(copies[1], (Svga3dCopyRegion{4, 68, 0, 6, 3, 1, 2, 69, 0}));

    // V has chroma rows 0 to 31 and U 32 to 63; two share a row of the image.
    ASSERT_EQ(SVGA3dSurface_SplitPlanarCopy(SVGA3D_YV12, extent, extent, part, copies), 5u);
    EXPECT_EQ(copies[0], part);
    // Source chroma rows 5 to 7 begin in the right half of a row, destination rows 4 to 6 in the
    // left. Rows 5 and 7 go to 4 and 6 as one box, and row 6 goes to 5 as the next.
    EXPECT_EQ(copies[1], (Svga3dCopyRegion{2, 66, 0, 3, 2, 1, 33, 66, 0}));
    EXPECT_EQ(copies[2], (Svga3dCopyRegion{34, 66, 0, 3, 1, 1, 1, 67, 0}));
    // U repeats V's boxes 32 chroma rows, and so 16 image rows, further down.
    EXPECT_EQ(copies[3], (Svga3dCopyRegion{2, 82, 0, 3, 2, 1, 33, 82, 0}));
    EXPECT_EQ(copies[4], (Svga3dCopyRegion{34, 82, 0, 3, 1, 1, 1, 83, 0}));
    // YUY2 is not planar, so VERIFY must end the process. The pattern matches the start of the
    // source path in its message.
    EXPECT_DEATH(SVGA3dSurface_SplitPlanarCopy(SVGA3D_YUY2, extent, extent, part, copies),
                 "VERIFY lib/svga/svga3dSurface");
}

}  // namespace
