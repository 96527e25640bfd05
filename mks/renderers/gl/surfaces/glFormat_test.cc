// What the guest writes into a surface it can read again, whatever the format.
#include <gtest/gtest.h>

#include <cstring>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

// Both sizes are multiples of four, so a format with 4 by 4 blocks gets whole blocks, six across
// and two down, and no partial block has to be compared.
constexpr uint32_t kWidth = 24, kHeight = 8;

// Bits that a format doesn't use, and values that GL may change.
uint32_t Significant(uint32_t format, uint32_t word, bool isOdd) {
    // The masks are for little-endian words of four bytes. An odd word is the second half of an
    // eight-byte texel, where the depth-stencil formats have eight bits of stencil and 24 unused
    // ones. X1R5G5B5 has two texels in a word, so its mask drops the top bit of both.
    switch (format) {
        case SVGA3D_Z_D24X8:
        case SVGA3D_Z_DF24:  // GL rounds it
            return word & 0xFFFF0000;
        case SVGA3D_R32G8X24_TYPELESS:
        case SVGA3D_D32_FLOAT_S8X24_UINT:
        case SVGA3D_R32_FLOAT_X8X24_TYPELESS:
        case SVGA3D_X32_G8X24_UINT:
            return isOdd ? word & 0xFF : word;
        case SVGA3D_X8R8G8B8:
        case SVGA3D_B8G8R8X8_UNORM:
        case SVGA3D_B8G8R8X8_UNORM_SRGB:
        case SVGA3D_B8G8R8X8_TYPELESS:
            return word & 0x00FFFFFF;
        case SVGA3D_X1R5G5B5:
            return word & 0x7FFF7FFF;
        default:
            return word;
    }
}

TEST(GLFormat, SurfacesKeepTheirBytes) {
    GLTest gl({});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    uint32_t count = 0;
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        if (info.bytesPerBlock == 0 || format == SVGA3D_FORMAT_DEAD1 ||
            (info.flags & SVGA3D_FMT_BUFFER)) {
            continue;
        }
        const bool isDepth = (info.flags & SVGA3D_FMT_DEPTH) != 0;
        const uint32_t surface = MKSRenderOps_DefineSurface(
            {.format = format,
             .extent = {kWidth, kHeight, 1},
             .usageClass = MKS_SURFACE_GUEST,
             .flags = static_cast<uint16_t>(isDepth ? MKS_SURFACE_DEPTH_STENCIL
                                                    : MKS_SURFACE_SHADER_RESOURCE)});
        const uint32_t rowBytes = SVGA3dFormat_GetRowPitch(info, {kWidth, kHeight, 1});
        const uint32_t size = SVGA3dFormat_GetImageSize(info, {kWidth, kHeight, 1}, 0);
        // These are rows of blocks, not of texels: with 4 by 4 blocks, the eight rows of texels
        // make two.
        const uint32_t rows = size / rowBytes;
        // The mask keeps a byte at 0x3F or less. Four such bytes are at most 0x3F3F3F3F, which is
        // about 0.75 as a float, so 32-bit float formats meet no negative number, NaN or infinity,
        // and float depth stays between 0 and 1. Byte (1, 1) is 5 + 11 + 1 = 17.
        const auto byte = [](uint32_t x, uint32_t y) {
            return static_cast<uint8_t>((x * 5 + y * 11 + 1) & 0x3F);
        };
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
        for (uint32_t y = 0; y < rows; y++) {
            for (uint32_t x = 0; x < rowBytes; x++) {
                map.data[y * map.rowPitch + x] = byte(x, y);
            }
        }
        mksRenderOps.active.UnmapImage(&map);
        mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_READ, &map);
        uint32_t numBad = 0;
        uint32_t firstGot = 0, firstWanted = 0;
        for (uint32_t y = 0; y < rows; y++) {
            for (uint32_t x = 0; x + 4 <= rowBytes; x += 4) {
                uint32_t got;
                memcpy(&got, map.data + y * map.rowPitch + x, 4);
                const uint8_t bytes[] = {byte(x, y), byte(x + 1, y), byte(x + 2, y),
                                         byte(x + 3, y)};
                uint32_t wanted;
                memcpy(&wanted, bytes, 4);
                const bool isOdd = (x & 4) != 0;
                // The count goes up for differing words alone, because of the short circuit, and
                // the first of them is kept for the message.
                if (Significant(format, got, isOdd) != Significant(format, wanted, isOdd) &&
                    numBad++ == 0) {
                    firstGot = got;
                    firstWanted = wanted;
                }
            }
        }
        mksRenderOps.active.UnmapImage(&map);
        EXPECT_EQ(numBad, 0u) << SVGA3dFormat_Name(format) << std::hex << " " << firstGot
                              << " instead of " << firstWanted;
        MKSRenderOps_DestroySurface(surface);
        count++;
    }
    // Without this, a loop that skipped too many formats would pass with next to nothing checked.
    EXPECT_GT(count, 100u);
}

}  // namespace
