/*
 * Checks how capabilities are named, compared, parsed and logged, how they follow from a
 * renderer's limits, and which uses and views of formats follow in turn. Tests that need
 * capabilities fill their own SVGA3dCaps; what they share is the constant kLimits and the global
 * capturedLog, which has to be cleared before a dump is compared. Each capability is a 32-bit
 * word, even where it holds a float or a set of bits. The last two tests run the chain from limits
 * to capabilities to format support.
 */
#include "lib/svga/svga3dCaps.h"

#include <gtest/gtest.h>

#include "lib/log/capturedLog.h"
#include "lib/svga/svga3dCompat.h"
#include "lib/svga/svga3dLimits.h"

namespace {

// Float capabilities are stored as bit patterns: F(1) is 0x3F800000, where a plain conversion
// would give 1.
constexpr uint32_t F(float value) { return std::bit_cast<uint32_t>(value); }

// Fields that aren't named keep their defaults, and the tests count on that: MULTISAMPLE_2X is
// expected to be 0.
const SVGA3dRendererLimits kLimits = {.supports3D = true,
                                      .dxContext = true,
                                      .sm41 = true,
                                      .multisample4x = true,
                                      .maxPointSize = 64,
                                      .maxTextureSize = 16384,
                                      .maxVolumeExtent = 2048,
                                      .maxTextureAnisotropy = 16,
                                      .lineAA = true,
                                      .maxLineWidth = 1,
                                      .dxMaxConstantBuffers = 14,
                                      .videoDecode = 3};

TEST(SVGA3dCaps, NamesAndFormats) {
    EXPECT_EQ(SVGA3dCaps_IndexName(0), "3D");
    EXPECT_EQ(SVGA3dCaps_IndexName(161), "DXFMT_R32_FLOAT_X8X24");
    EXPECT_EQ(SVGA3dCaps_IndexName(243), "DXFMT_BC5_UNORM");
    EXPECT_EQ(SVGA3dCaps_IndexName(250), "DEVCAP_UNKNOWN");
    EXPECT_EQ(SVGA3dCaps_IndexToFormat(91), SVGA3D_YV12);
    EXPECT_EQ(SVGA3dCaps_IndexToFormat(19), 0u);
    EXPECT_EQ(SVGA3dCaps_FormatToIndex(SVGA3D_BUFFER), kSVGA3dNoCap);
    // An index that gives 0 skips the round trip below, so the count is what notices when a format
    // loses its index.
    uint32_t count = 0;
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        EXPECT_NE(SVGA3dCaps_IndexName(i), "") << i;
        if (const uint32_t format = SVGA3dCaps_IndexToFormat(i)) {
            EXPECT_EQ(SVGA3dCaps_FormatToIndex(format), i);
            count++;
        }
    }
    EXPECT_EQ(count, 43u);
}

TEST(SVGA3dCaps, HaveAgainstWant) {
    // Size limits merge to the smaller value, sets of bits to the common bits: 6 and 3 for
    // VIDEO_DECODE leave 2, and the missing bit 4 makes them incompatible. The restriction 0x40000
    // works the other way: it survives a merge if either side has it, and is incompatible when
    // just the host has it. Some shortfalls are tolerated, such as 4 vertex shader textures where
    // 16 are wanted.
    static constexpr struct {
        uint32_t index;
        uint32_t want, have;
        bool isIncompatible;
        uint32_t common;
    } kCases[] = {
        {SVGA3D_CAP_MAX_POINT_SIZE, F(64), F(63.5), true, F(63.5)},
        {SVGA3D_CAP_MAX_POINT_SIZE, F(63.5), F(64), false, F(63.5)},
        {SVGA3D_CAP_LINE_AA, 0, 1, false, 0},
        {SVGA3D_CAP_LINE_AA, 1, 0, true, 0},
        {SVGA3D_CAP_MAX_TEXTURE_WIDTH, 8192, 4096, true, 4096},
        {SVGA3D_CAP_MAX_VERTEX_SHADER_TEXTURES, 16, 4, false, 4},
        {SVGA3D_CAP_VIDEO_DECODE, 6, 3, true, 2},
        // Any way to render will do.
        {SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x118, 0x8, false, 0x8},
        // A restriction that the guest doesn't know of.
        {SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x1, 0x40001, true, 0x40001},
        {SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x40001, 0x1, false, 0x40001},
        {SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x8001, 0x1, true, 0x1},
        {SVGA3D_CAP_SURFACEFMT_X1R5G5B5, 0x8001, 0x1, false, 0x1},
        {SVGA3D_CAP_SURFACEFMT_LUMINANCE8_ALPHA8, 0x9, 0x1, false, 0x1},
        {SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x1, 0x2, true, 0},
        {kSVGA3dDxFormatCaps + SVGA3D_R8_UNORM, 0x3, 0x1, true, 0x1},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(SVGA3dCaps_IndexName(row.index) + " 0x" + std::to_string(row.want));
        // New objects for each row, so that nothing but the row's index can decide the result.
        SVGA3dCaps want, have;
        SVGA3dCaps_Set(&want, row.index, row.want);
        SVGA3dCaps_Set(&have, row.index, row.have);
        EXPECT_EQ(SVGA3dCaps_IsIncompatible(want, have), row.isIncompatible);
        // With an empty set there is no capability to compare, so even rows marked incompatible
        // have to pass.
        const SVGA3dCapSet none;
        EXPECT_FALSE(SVGA3dCaps_Incompatible(want, &none, have));
        // Merging changes want in place, so it has to follow the comparisons.
        SVGA3dCaps_Merge(&want, have);
        EXPECT_EQ(SVGA3dCaps_Get(want, row.index), row.common);
    }
}

TEST(SVGA3dCaps, ReadsRecords) {
    SVGA3dCaps caps;
    SVGA3dCapSet present;
    // The first word is the length in words, with the two header words counted: 10 covers four
    // pairs and leaves out {18, 5}. Index 250 is no capability; it makes the result false but
    // doesn't stop the parse. Of the two values for 19 the later one stays, and the 7 for index 0
    // is read back as 1.
    const uint32_t record[] = {10, 0x100, 19, 4096, 250, 1, 19, 8192, 0, 7, 18, 5};
    EXPECT_FALSE(SVGA3dCaps_ParseBlock(&caps, record, &present));  // 250
    EXPECT_EQ(SVGA3dCaps_Get(caps, 19), 8192u);
    EXPECT_EQ(SVGA3dCaps_Get(caps, 0), 1u);
    EXPECT_EQ(SVGA3dCaps_Get(caps, 18), 0u);  // past the length
    // Indexes 19 and 0: the repeated one counts once, the unknown one not at all.
    EXPECT_EQ(present.count(), 2u);
    // Defaults go to what the record didn't give: 19 keeps its 8192, while 17 becomes 1.0.
    SVGA3dCaps_FillDefaults(&caps, present);
    EXPECT_EQ(SVGA3dCaps_Get(caps, 19), 8192u);
    EXPECT_EQ(SVGA3dCaps_Get(caps, 17), F(1));
    EXPECT_EQ(SVGA3dCaps_Get(caps, 31), 0x1817FFFu);

    // A length that promises more than there is, half a pair, and no pairs.
    const uint32_t lies[] = {0xFFFFFFFF, 0x100, 19, 4096, 20};
    EXPECT_TRUE(SVGA3dCaps_ParseBlock(&caps, lies, &present));
    EXPECT_EQ(present.count(), 1u);
    // The shortest length with a pair is 4: two header words, an index and a value. Below that, 19
    // and 4096 mustn't be read although they are in the span.
    for (const uint32_t length : {0, 1, 2, 3}) {
        const uint32_t empty[] = {length, 0x100, 19, 4096};
        EXPECT_TRUE(SVGA3dCaps_ParseBlock(&caps, empty, &present));
        EXPECT_TRUE(present.none());
    }
    EXPECT_TRUE(SVGA3dCaps_ParseBlock(&caps, {}, &present));
}

TEST(SVGA3dCaps, Log) {
    SVGA3dCaps want, have;
    // The point size isn't set in have, so the diff has to show it there as 0.000000.
    SVGA3dCaps_Set(&want, SVGA3D_CAP_MAX_POINT_SIZE, F(1));
    SVGA3dCaps_Set(&want, SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x5);
    SVGA3dCaps_Set(&have, SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x1);
    capturedLog.clear();
    SVGA3dCaps_DumpDiff(want, have);
    // 0x5 and 0x1 differ in 0x4, so CUBETEXTURE is named and the texture bit that both have isn't.
    EXPECT_EQ(capturedLog,
              "  cap[ 17]: want   1.000000, have   0.000000 (MAX_POINT_SIZE)\n"
              "  cap[ 32]: want 0x00000005, have 0x00000001, diff 0x00000004 "
              "(SURFACEFMT_X8R8G8B8)\n"
              "            CUBETEXTURE\n");
    SVGA3dCapSet shown;
    // The set alone chooses what is shown: MAX_SHADER_TEXTURES appears although it is 0, and the
    // point size is left out although it is set.
    shown.set(SVGA3D_CAP_MAX_SHADER_TEXTURES).set(SVGA3D_CAP_SURFACEFMT_X8R8G8B8);
    capturedLog.clear();
    SVGA3dCaps_Dump(want, &shown, SVGA3dCapsDetail::Verbose);
    EXPECT_EQ(capturedLog,
              "  cap[ 18]: 0x00000000 (MAX_SHADER_TEXTURES)\n"
              "  cap[ 32]: 0x00000005 (SURFACEFMT_X8R8G8B8)\n"
              "            TEXTURE\n"
              "            CUBETEXTURE\n");
}

TEST(SVGA3dLimits, BecomeCaps) {
    SVGA3dCaps caps;
    SVGA3dCaps_FromLimits(&caps, kLimits);
    static constexpr struct {
        uint32_t index, value;
    } kCases[] = {
        {SVGA3D_CAP_3D, 1},
        {SVGA3D_CAP_MAX_POINT_SIZE, F(64)},
        {SVGA3D_CAP_MAX_TEXTURE_ASPECT_RATIO, 16384},
        {SVGA3D_CAP_SURFACEFMT_AYUV, 0},
        {SVGA3D_CAP_SM41, 1},
        {SVGA3D_CAP_MULTISAMPLE_2X, 0},
        {SVGA3D_CAP_MULTISAMPLE_4X, 1},
        {kSVGA3dDxFormatCaps + SVGA3D_A8R8G8B8, 0x3F7},
        {kSVGA3dDxFormatCaps + SVGA3D_Z_D16, 0x26B},
        {kSVGA3dDxFormatCaps + SVGA3D_DXT1, 0x63},
        {kSVGA3dDxFormatCaps + SVGA3D_BC5_UNORM, 0xE3},
    };
    for (const auto& row : kCases)
        EXPECT_EQ(SVGA3dCaps_Get(caps, row.index), row.value) << SVGA3dCaps_IndexName(row.index);

    // SM41 has to go along with the DX context, although limits.sm41 is still true.
    SVGA3dRendererLimits limits = kLimits;
    limits.dxContext = false;
    SVGA3dCaps_FromLimits(&caps, limits);
    EXPECT_EQ(SVGA3dCaps_Get(caps, SVGA3D_CAP_SM41), 0u);
    // The order is want, then have: kLimits wants a context that limits lacks, but not the
    // reverse.
    EXPECT_TRUE(SVGA3dRendererLimits_Incompatible(kLimits, limits));
    EXPECT_FALSE(SVGA3dRendererLimits_Incompatible(limits, kLimits));
    limits = kLimits;
    limits.supports3D = false;
    SVGA3dCaps_FromLimits(&caps, limits);
    // caps was filled by the calls before, so this also shows that old values are cleared.
    EXPECT_EQ(caps, SVGA3dCaps());

    // Flags remain where both sides have them, sizes take the smaller value, and videoDecode keeps
    // the common bits: 3 & 6 is 2.
    SVGA3dRendererLimits merged;
    SVGA3dRendererLimits_Merge(
        kLimits, {.supports3D = true, .maxTextureSize = 8192, .videoDecode = 6}, &merged);
    EXPECT_EQ(merged,
              (SVGA3dRendererLimits{.supports3D = true, .maxTextureSize = 8192, .videoDecode = 2}));
}

TEST(SVGA3dLimits, BecomeUsesOfFormats) {
    SVGA3dCaps caps;
    SVGA3dCaps_FromLimits(&caps, kLimits);
    SVGA3dFormatSupport support;
    // The capabilities are the full ones, but without the 3D and DX flags of the device few
    // formats are left, none of them for textures.
    SVGA3dFormatSupport_Build(&support, caps, SVGA3D_DEVICE_GUEST_BACKED);
    EXPECT_EQ(support.supported.count(), 6u);
    EXPECT_TRUE(support.texture.none());

    SVGA3dFormatSupport_Build(&support, caps,
                              SVGA3D_DEVICE_3D | SVGA3D_DEVICE_GUEST_BACKED | SVGA3D_DEVICE_DX);
    EXPECT_TRUE(support.renderTarget.test(SVGA3D_R8G8B8A8_UNORM));
    // A typeless format can't be drawn to as it is, but a typed view of it can, hence the
    // different answers here and in the next line.
    EXPECT_FALSE(support.renderTarget.test(SVGA3D_R8G8B8A8_TYPELESS));
    EXPECT_TRUE(support.renderTargetView.test(SVGA3D_R8G8B8A8_TYPELESS));
    EXPECT_TRUE(support.depthStencilView.test(SVGA3D_R24G8_TYPELESS));
    EXPECT_TRUE(support.renderTarget.test(SVGA3D_R8G8B8A8_SNORM));
    EXPECT_FALSE(support.mipGeneration.test(SVGA3D_R8G8B8A8_SNORM));
    EXPECT_FALSE(support.supported.test(SVGA3D_AYUV));

    // These rows need the support built for a DX device above. They cover typed views that differ
    // in sRGB or in the kind of number, typeless surfaces, compression families and buffers; 0 and
    // 145 lie just outside the valid numbers 1 to 144.
    static constexpr struct {
        uint32_t surface, view;
        bool can;
    } kViews[] = {
        {SVGA3D_R8G8B8A8_TYPELESS, SVGA3D_R8G8B8A8_UNORM_SRGB, true},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_R8G8B8A8_UNORM_SRGB, true},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_R8G8B8A8_UINT, false},
        {SVGA3D_R8G8B8A8_UNORM, SVGA3D_R8G8B8A8_TYPELESS, false},
        {SVGA3D_R32G8X24_TYPELESS, SVGA3D_X32_G8X24_UINT, true},
        {SVGA3D_BC1_TYPELESS, SVGA3D_BC1_UNORM, true},
        {SVGA3D_BC1_TYPELESS, SVGA3D_BC4_UNORM, false},
        {SVGA3D_BUFFER, SVGA3D_R32_FLOAT, true},
        {SVGA3D_BUFFER, SVGA3D_BC1_UNORM, false},
        {SVGA3D_R8_UNORM, SVGA3D_BUFFER, false},
        {0, SVGA3D_R8_UNORM, false},
        {SVGA3D_R8_UNORM, 145, false},
    };
    for (const auto& row : kViews) {
        EXPECT_EQ(SVGA3dFormat_CanView(support, row.surface, row.view), row.can)
            << SVGA3dFormat_Name(row.surface) << " as " << SVGA3dFormat_Name(row.view);
    }
}

}  // namespace
