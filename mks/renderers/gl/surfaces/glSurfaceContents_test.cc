// What surfaces have after draws, copies and transfers.
#include <gtest/gtest.h>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/testing/glDrawFixture.h"

namespace {

// The tests fill surfaces through one path and read them back through another, then compare bytes
// or single pixels. Expected values depend on the host where a GL extension decides the result.
class GLSurfaceContentsTest : public GLDrawFixture {
  protected:
    // The operation gets a pitch but no size for the vector, so `rows` must cover the whole height
    // of the image's level, or it would write past the end.
    static std::vector<uint8_t> Read(const MKSRenderImageId& image, uint32_t rowPitch,
                                     uint32_t rows) {
        std::vector<uint8_t> bytes(rowPitch * rows);
        MKSRenderOps_ReadSurfaceToBuffer(image, bytes.data(), rowPitch);
        return bytes;
    }
    // Needs at least four bytes. In a little-endian word the first byte in memory is the lowest
    // one, so for B8G8R8A8 blue is in the low bits and alpha in the high ones.
    static uint32_t FirstPixel(const std::vector<uint8_t>& bytes) {
        uint32_t pixel;
        memcpy(&pixel, bytes.data(), sizeof pixel);
        return pixel;
    }
};
// Each test runs once for each of the two hosts. The host's name becomes the suffix of the test's
// name, so it has to be unique and made of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, GLSurfaceContentsTest, testing::Values(GLTestHost{}, kOldGL),
                         [](const auto& info) { return info.param.name; });

// Software GL draws in the background. It has missed what was drawn into a surface that an earlier
// draw had read.
TEST_P(GLSurfaceContentsTest, HaveTheLastDrawing) {
    constexpr uint32_t kWide = 1024, kTurns = 20;
    const auto define = [] {
        return MKSRenderOps_DefineSurface({.format = SVGA3D_B8G8R8A8_UNORM,
                                           .extent = {kWide, kWide, 1},
                                           .usageClass = MKS_SURFACE_GUEST});
    };
    const uint32_t first = define(), second = define(), copy = define();
    const uint32_t firstView =
        Ops().DXDefineRenderTargetView(first, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    const uint32_t secondView =
        Ops().DXDefineRenderTargetView(second, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    const uint32_t texture =
        Ops().DXDefineShaderResourceView(first, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1, 1});
    // Loads the texel at coordinate zero of resource 0 and returns it for the whole target.
    // Drawing with it makes GL read `first` without a sampler.
    const uint32_t reading = DefineShader(
        1, SM4Stream(SM4_PS_4_0,
                     {SM4Instr(SM4_OP_DCL_RESOURCE, {SM4Plain(SM4_OPERAND_RESOURCE), 0, 0x5555}, 3),
                      SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                      SM4Instr(SM4_OP_LD, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, 0, 0, 0, 0,
                                           SM4Src(SM4_OPERAND_RESOURCE), 0}),
                      SM4Instr(SM4_OP_RET)}));
    const std::array<uint32_t, 2> paints = {DefineShader(1, PaintShader(1, 0, 0, 1)),
                                            DefineShader(1, PaintShader(0, 1, 0, 1))};
    // The paints as words in B8G8R8A8: red has bytes 00 00 FF FF, which read as 0xFFFF0000. Turns
    // alternate between the two colours, so a read that gets the previous turn's drawing finds the
    // other colour and is counted.
    constexpr std::array<uint32_t, 2> kColors = {0xFFFF0000, 0xFF00FF00};
    state_.viewports[0] = {0, 0, kWide, kWide, 0, 1};
    for (const bool isCopied : {false, true}) {
        uint32_t numWrong = 0;
        for (uint32_t turn = 0; turn < kTurns; turn++) {
            // First `first` is read by a draw into `second`. The order matters: the painting below
            // then goes to a surface that an earlier draw has used as a texture.
            state_.stages[1].shaderId = reading;
            state_.stages[1].shaderResourceViewIds[0] = texture;
            state_.renderTargetViewIds[0] = secondView;
            Draw();
            state_.stages[1].shaderId = paints[turn % 2];
            // The view of `first` is taken out before `first` becomes the render target, as a
            // surface shouldn't be read and drawn to in the same draw.
            state_.stages[1].shaderResourceViewIds[0] = MKS_RENDER_NO_ID;
            state_.renderTargetViewIds[0] = firstView;
            Draw();
            // Drawing to `second` again moves the render target away from `first` before it is
            // read or copied.
            state_.renderTargetViewIds[0] = secondView;
            Draw();
            if (isCopied) {
                Ops().SurfaceCopy({first, 0, 0}, {copy, 0, 0}, {0, 0, 0, kWide, kWide, 1, 0, 0, 0});
            }
            const std::vector<uint8_t> bytes =
                Read({isCopied ? copy : first, 0, 0}, kWide * 4, kWide);
            // Wrong turns are counted instead of reported one by one, so that a failure which
            // comes and goes shows how often it happened.
            numWrong += FirstPixel(bytes) != kColors[turn % 2];
        }
        EXPECT_EQ(numWrong, 0u) << "of " << kTurns << (isCopied ? " copies" : " reads");
    }
}

// Rows of a buffer needn't be whole texels apart.
TEST_P(GLSurfaceContentsTest, TransfersTakeAnyPitch) {
    constexpr uint32_t kWidth = 5, kHeight = 3, kDepth = 2, kOffset = 3;
    for (const uint32_t format : {SVGA3D_R32G32B32A32_FLOAT, SVGA3D_B8G8R8A8_UNORM,
                                  SVGA3D_R16G16B16A16_UNORM, SVGA3D_R8G8_UNORM}) {
        const uint32_t texel = SVGA3dFormat_GetInfo(format).bytesPerBlock;
        // A gap of 1 gives pitches that aren't whole texels: five texels of 4 bytes plus 1 make 21
        // bytes. GL's row length for unpacking counts pixels and can't express that. A gap of one
        // texel makes 24 bytes, which it can.
        for (const uint32_t rowGap : {0U, 1U, texel}) {
            for (const uint32_t sliceGap : {0U, 7U}) {
                const uint32_t rowPitch = kWidth * texel + rowGap;
                // With a row pitch of 21 and a slice gap of 7 this is 21 * 3 + 7 = 70, and the
                // buffer has 3 + 70 * 2 = 143 bytes. The offset of 3 also puts the first texel at
                // an odd address.
                const uint32_t slicePitch = rowPitch * kHeight + sliceGap;
                std::vector<uint8_t> bytes(kOffset + slicePitch * kDepth);
                for (size_t i = 0; i < bytes.size(); i++) {
                    // Values stay below 0x40, so no group of four bytes is a NaN or an infinity,
                    // whose bits might not survive a transfer of floats. As 5 is odd, 64 bytes in
                    // a row are all different, and a shifted row shows up.
                    bytes[i] = static_cast<uint8_t>(i * 5 & 0x3F);
                }
                const uint32_t buffer = DefineBuffer(bytes.data(), bytes.size(), 0);
                const uint32_t volume =
                    MKSRenderOps_DefineSurface({.format = format,
                                                .extent = {kWidth, kHeight, kDepth},
                                                .usageClass = MKS_SURFACE_GUEST,
                                                .usageKind = MKS_USAGE_3D});
                Ops().DXTransferFromBuffer(buffer, kOffset, rowPitch, slicePitch, {volume, 0, 0},
                                           {0, 0, 0, kWidth, kHeight, kDepth});
                MKSRenderImageMap map;
                Ops().MapImage({volume, 0, 0}, MKS_MAP_READ, &map);
                // Counts the rows of both slices in one loop: row 4 is y = 1 of slice z = 1. The
                // mapping has pitches of its own, so each side is addressed with its own, and the
                // bytes in the gaps aren't compared.
                for (uint32_t row = 0; row < kHeight * kDepth; row++) {
                    const uint32_t y = row % kHeight, z = row / kHeight;
                    EXPECT_EQ(
                        memcmp(map.data + z * map.slicePitch + y * map.rowPitch,
                               &bytes[kOffset + z * slicePitch + y * rowPitch], kWidth * texel),
                        0)
                        << SVGA3dFormat_Name(format) << " " << rowGap << " " << sliceGap << ", row "
                        << row;
                }
                Ops().UnmapImage(&map);
                MKSRenderOps_DestroySurface(volume);
                MKSRenderOps_DestroySurface(buffer);
            }
        }
    }
}

// The view covers one element of the array with its three levels. Generating mips through it must
// replace the smaller levels of that element and leave the other two elements as they were
// written.
TEST_P(GLSurfaceContentsTest, MipsAreThoseOfTheView) {
    constexpr uint32_t kElements = 3, kMips = 3, kWanted = 1;
    const uint32_t array = MKSRenderOps_DefineSurface({.format = SVGA3D_R8G8B8A8_UNORM,
                                                       .extent = {kSize, kSize, 1},
                                                       .mipLevels = kMips,
                                                       .arraySize = kElements,
                                                       .usageClass = MKS_SURFACE_GUEST});
    const auto color = [](uint32_t element, uint32_t mip) {
        // Differs for each element and level, so a level written to the wrong place is noticed.
        // Element 1, level 2 gives 0xFF004060: 0x40 in the second byte and 3 * 0x20 in the lowest.
        return 0xFF000000 | element * 0x40 << 8 | (mip + 1) * 0x20;
    };
    for (uint32_t element = 0; element < kElements; element++) {
        for (uint32_t mip = 0; mip < kMips; mip++) {
            MKSRenderImageMap map;
            Ops().MapImage({array, element, mip}, MKS_MAP_WRITE, &map);
            // Fills the whole slice, including padding after the rows, so the pitch of the rows
            // doesn't matter here.
            for (uint32_t i = 0; i < map.slicePitch; i += 4) {
                const uint32_t word = color(element, mip);
                memcpy(map.data + i, &word, 4);
            }
            Ops().UnmapImage(&map);
        }
    }
    constexpr uint32_t kArrayView = 3;
    const uint32_t view = Ops().DXDefineShaderResourceView(array, SVGA3D_R8G8B8A8_UNORM, kArrayView,
                                                           {0, kWanted, kMips, 1});
    SVGA3dState_MarkAllChanged(&dirty_);
    Ops().DXGenMips(cid_, state_, dirty_, view);
    for (uint32_t element = 0; element < kElements; element++) {
        for (uint32_t mip = 0; mip < kMips; mip++) {
            const uint32_t size = kSize >> mip;
            // A level of one colour averages to that same colour, so element 1 must have exactly
            // the colour of its level 0 everywhere, 0xFF004020, whatever filter makes the mips.
            EXPECT_EQ(FirstPixel(Read({array, element, mip}, size * 4, size)),
                      color(element, element == kWanted ? 0 : mip))
                << element << " " << mip;
        }
    }
}

// Half of a pixel's samples are white: half of the light is more than half of the number.
TEST_P(GLSurfaceContentsTest, SamplesAreAveragedAsLight) {
    if (!gl_.Limits().multisample4x) {
        GTEST_SKIP() << "this GL has one sample";
    }
    // Half of full light is about 0.735 when encoded as sRGB, and 0.735 * 255 is about 188.
    // Averaging the stored numbers 0 and 255 gives 128 instead.
    constexpr uint32_t kHalfLight = 188, kHalfNumber = 128;
    const struct {
        uint32_t surface;
        uint32_t format;  // of the view and the copy
        uint32_t wanted;
    } kCases[] = {{SVGA3D_B8G8R8A8_UNORM_SRGB, SVGA3D_B8G8R8A8_UNORM_SRGB, kHalfLight},
                  {SVGA3D_B8G8R8A8_UNORM, SVGA3D_B8G8R8A8_UNORM, kHalfNumber},
                  {SVGA3D_B8G8R8A8_TYPELESS, SVGA3D_B8G8R8A8_UNORM_SRGB, kHalfLight},
                  {SVGA3D_R8G8B8A8_TYPELESS, SVGA3D_R8G8B8A8_UNORM_SRGB, kHalfLight},
                  {SVGA3D_R8G8B8A8_TYPELESS, SVGA3D_R8G8B8A8_UNORM, kHalfNumber}};
    // A typeless surface doesn't say how its numbers are encoded, so the format given to the view
    // and to the resolve has to decide. That is why R8G8B8A8_TYPELESS occurs with both results.
    for (const auto& [surface, format, wanted] : kCases) {
        const uint32_t samples = Define(surface, 4), resolved = Define(surface, 1);
        state_.renderTargetViewIds[0] =
            Ops().DXDefineRenderTargetView(samples, format, 3, {0, 0, 1});
        SetRasterizer([](MKSRenderRasterizerState* state) { state->multisampleEnable = 1; });
        SVGA3dState_MarkAllChanged(&dirty_);
        Ops().DXClearRenderTargetView(cid_, state_, dirty_, state_.renderTargetViewIds[0],
                                      {0, 0, 0, 1});
        Paint(1, 1, 1, 1);
        // The right edge at 0.0625 lies 0.03125 of the width past the middle, which is half a
        // pixel when the target is 16 wide. The pixel at kSize / 2 then has half of its samples
        // covered.
        SetVertices({{-1, 1, 0, 1}, {0.0625F, 1, 0, 1}, {-1, -1, 0, 1}, {0.0625F, -1, 0, 1}});
        Draw();
        Ops().DXResolveCopy({resolved, 0, 0}, {samples, 0, 0}, format);
        const std::vector<uint8_t> bytes = Read({resolved, 0, 0}, kSize * 4, kSize);
        EXPECT_NEAR(bytes[kSize / 2 * 4], wanted, 2)
            << SVGA3dFormat_Name(surface) << " as " << SVGA3dFormat_Name(format);
        // The outer pixels show that the edge is where it should be: the first is wholly covered
        // and the last still has the clear colour.
        EXPECT_EQ(bytes[0], 255);
        EXPECT_EQ(bytes[(kSize - 1) * 4], 0);
    }
}

// Scaled pictures keep their brightness, whichever side has sRGB colours.
TEST_P(GLSurfaceContentsTest, ScaledPicturesKeepTheirBrightness) {
    constexpr uint32_t kEncode = 2, kFromExtendedRange = 4;
    constexpr uint64_t kGray = 0xFF808080FF808080;
    constexpr uint64_t kQuarterLight = 0x3C00340034003400;  // half-floats
    constexpr uint64_t kExtendedGray = 0xE7F9FE7FE7F9FE7F;  // 639 is a half
    // A quarter of full light is 0.537 when encoded, and 0.537 * 255 is about 137. Where the
    // extension is missing, the test expects the plain number, 0.25 * 255 or about 64.
    const uint32_t encoded = vmGL_EXT_texture_sRGB_decode.present ? 137 : 64;
    const struct {
        uint32_t from, to;
        uint64_t texels;
        uint32_t mode, wanted;
    } kCases[] = {
        {SVGA3D_B8G8R8A8_UNORM_SRGB, SVGA3D_X8R8G8B8, kGray, 0, 128},
        {SVGA3D_B8G8R8A8_UNORM_SRGB, SVGA3D_A8R8G8B8, kGray, 1, 128},
        {SVGA3D_B8G8R8A8_UNORM_SRGB, SVGA3D_B8G8R8A8_UNORM, kGray, 1, 128},
        {SVGA3D_B8G8R8A8_UNORM_SRGB, SVGA3D_B8G8R8X8_UNORM_SRGB, kGray, 1, 128},
        {SVGA3D_A8R8G8B8, SVGA3D_X8R8G8B8, kGray, 1, 128},
        {SVGA3D_R16G16B16A16_FLOAT, SVGA3D_X8R8G8B8, kQuarterLight, 0, 64},
        {SVGA3D_R16G16B16A16_FLOAT, SVGA3D_X8R8G8B8, kQuarterLight, kEncode, encoded},
        {SVGA3D_R10G10B10_XR_BIAS_A2_UNORM, SVGA3D_X8R8G8B8, kExtendedGray, kFromExtendedRange,
         128},
    };
    for (const auto& [from, to, texels, mode, wanted] : kCases) {
        const uint32_t source = Define(from, 1), destination = Define(to, 1);
        MKSRenderImageMap map;
        Ops().MapImage({source, 0, 0}, MKS_MAP_WRITE, &map);
        // Eight bytes are two texels of the 4-byte formats or one of the half-float format, so one
        // loop fills both kinds.
        for (uint32_t i = 0; i < map.slicePitch; i += sizeof texels) {
            memcpy(map.data + i, &texels, sizeof texels);
        }
        Ops().UnmapImage(&map);
        // The destination is half as wide and high as the source, so this can't be done as a plain
        // copy. The source has one colour, so the result doesn't depend on the filter.
        Ops().DXPresentBlt({source, 0, 0}, {destination, 0, 0}, {0, 0, 0, kSize, kSize, 1},
                           {0, 0, 0, kSize / 2, kSize / 2, 1}, mode);
        EXPECT_NEAR(Read({destination, 0, 0}, kSize * 4, kSize)[0], wanted, 1)
            << SVGA3dFormat_Name(from) << " to " << SVGA3dFormat_Name(to) << ", mode " << mode;
    }
}

TEST_P(GLSurfaceContentsTest, OnlyViewsInSRGBAreDecoded) {
    const uint32_t half = std::bit_cast<uint32_t>(0.5F);
    state_.stages[1].shaderId = DefineShader(
        1, SM4Stream(SM4_PS_4_0,
                     {SM4Instr(SM4_OP_DCL_SAMPLER, {SM4Plain(SM4_OPERAND_SAMPLER), 0}),
                      SM4Instr(SM4_OP_DCL_RESOURCE, {SM4Plain(SM4_OPERAND_RESOURCE), 0, 0x5555}, 3),
                      SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                      SM4Instr(SM4_OP_SAMPLE,
                               {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, half, half, half, half,
                                SM4Src(SM4_OPERAND_RESOURCE), 0, SM4Plain(SM4_OPERAND_SAMPLER), 0}),
                      SM4Instr(SM4_OP_RET)}));
    state_.stages[1].samplerIds[0] = Ops().DXDefineSamplerState(
        {.filter = 0x15, .addressU = 3, .addressV = 3, .addressW = 3, .maxLOD = 9});
    const bool canDecode = vmGL_EXT_texture_sRGB_decode.present;
    // Grey 0x80 is 0.502. Decoded from sRGB it is 0.216, and 0.216 * 255 is about 55. The other
    // formats must return the 128 that was stored, although their bits are the same.
    for (const auto& [format, wanted] : {std::pair{SVGA3D_X8R8G8B8, 128},
                                         {SVGA3D_A8R8G8B8, 128},
                                         {SVGA3D_B8G8R8A8_UNORM, 128},
                                         {SVGA3D_B8G8R8A8_UNORM_SRGB, canDecode ? 55 : 128}}) {
        const uint32_t texture = Define(format, 1);
        Ops().FillRect({texture, 0, 0}, 0xFF808080, {0, 0, kSize, kSize});
        state_.stages[1].shaderResourceViewIds[0] =
            Ops().DXDefineShaderResourceView(texture, format, 3, {0, 0, 1, 1});
        Draw();
        EXPECT_NEAR(Pixel(3, 3) & 0xFF, wanted, 1) << SVGA3dFormat_Name(format);
    }
}

// Two pixels share red and blue, also where a level has only one of them.
TEST_P(GLSurfaceContentsTest, PairsHaveTheirColorsAtAnyWidth) {
    constexpr uint32_t kWidth = 6, kMips = 3;
    constexpr uint32_t kPair = 0x40302010;
    for (const uint32_t format : {SVGA3D_R8G8_B8G8_UNORM, SVGA3D_G8R8_G8B8_UNORM}) {
        const uint32_t surface = MKSRenderOps_DefineSurface({.format = format,
                                                             .extent = {kWidth, 1, 1},
                                                             .mipLevels = kMips,
                                                             .usageClass = MKS_SURFACE_GUEST});
        // The levels are all written before the first is read, so a level that overwrites another
        // is caught too.
        for (const uint32_t mode : {MKS_MAP_WRITE, MKS_MAP_READ}) {
            for (uint32_t mip = 0; mip < kMips; mip++) {
                // Rounds up, as a last pixel without a partner still takes a whole pair. Widths of
                // 6, 3 and 1 have 3, 2 and 1 pairs.
                const uint32_t pairs = ((kWidth >> mip) + 1) / 2;
                MKSRenderImageMap map;
                Ops().MapImage({surface, 0, mip}, mode, &map);
                for (uint32_t i = 0; i < pairs; i++) {
                    // Each pair of a level gets its own word: the third is 0x40302010 + 0x02020202
                    // = 0x42322212. Swapped or repeated pairs therefore differ.
                    const uint32_t word = kPair + i * 0x01010101;
                    if (mode == MKS_MAP_WRITE) {
                        memcpy(map.data + i * 4, &word, 4);
                    } else {
                        EXPECT_EQ(memcmp(map.data + i * 4, &word, 4), 0)
                            << SVGA3dFormat_Name(format) << ", level " << mip << ", pair " << i;
                    }
                }
                Ops().UnmapImage(&map);
            }
        }
    }
}

}  // namespace
