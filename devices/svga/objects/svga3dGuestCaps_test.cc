/*
 * Powers on machines with different settings on a made-up host and checks which 3D capabilities
 * their guests then see. The host is `limits`, which RenderMain_GetFullLimits hands to the
 * adapter, so a test has to change it before PowerOn and put kGoodGPU back for the tests after it.
 * Most answers are read as a guest reads them, through SVGA_REG_DEV_CAP; others come from
 * svga3dGuestCaps or from the FIFO. The last fixture fills `limits` from a real GL instead.
 */
#include "devices/svga/objects/svga3dGuestCaps.h"

#include "devices/svga/objects/svga3d.h"
#include "devices/svga/testing/svgaGuest.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

// Several values are better than what a guest may get, so that the tests can see them cut down:
// the point size of 63.5 arrives as 63, and the video decoding of 3 as 0.
constexpr SVGA3dRendererLimits kGoodGPU = {.supports3D = true,
                                           .dxContext = true,
                                           .sm41 = true,
                                           .multisample2x = true,
                                           .multisample4x = true,
                                           .maxPointSize = 63.5,
                                           .maxTextureSize = 16384,
                                           .maxVolumeExtent = 2048,
                                           .maxTextureAnisotropy = 16,
                                           .surfaceFormatAYUV = true,
                                           .lineAA = true,
                                           .lineStipple = true,
                                           .maxLineWidth = 10,
                                           .maxAALineWidth = 10,
                                           .dxProvokingVertex = true,
                                           .dxMaxConstantBuffers = 14,
                                           .videoDecode = 3,
                                           .logicOps = true,
                                           .logicBlendOps = true,
                                           .allowD16L16Copy = true};
SVGA3dRendererLimits limits = kGoodGPU;

}  // namespace

// In place of the renderers' registry.
const SVGA3dRendererLimits& RenderMain_GetFullLimits() { return limits; }

namespace {

using namespace svgaGuest;

class SVGA3dGuestCapsTest : public Guest {
  protected:
    // One register serves both ways: the write chooses the capability, and the read that follows
    // returns its value.
    uint32_t Ask(uint32_t index) {
        Set(SVGA_REG_DEV_CAP, index);
        return Get(SVGA_REG_DEV_CAP);
    }
};

// Capabilities are words of 32 bits, so one that is a float is compared by its bits.
constexpr uint32_t F(float value) { return std::bit_cast<uint32_t>(value); }
// From kSVGA3dDxFormatCaps on there is one capability for each format, at the format's number.
// Below, this one loses just 0x200 when SM41 is missing: 0x3F7 becomes 0x1F7.
constexpr uint32_t kDxMultisampled = kSVGA3dDxFormatCaps + SVGA3D_R8G8B8A8_UNORM;

TEST_F(SVGA3dGuestCapsTest, FollowTheMachinesVersionAndSettings) {
    // Each row is a machine of its own. Its settings can only take away from what kGoodGPU has,
    // and indexes from 250 on, behind the last capability, read as 0.
    static const struct {
        const char* settings;
        std::vector<std::pair<uint32_t, uint32_t>> caps;
    } kCases[] = {
        {"virtualHW.version = 16\nmks.enable3d = TRUE\n",
         {{SVGA3D_CAP_3D, 1},
          {SVGA3D_CAP_MAX_POINT_SIZE, F(63)},
          {SVGA3D_CAP_MAX_TEXTURE_WIDTH, 16384},
          {SVGA3D_CAP_VIDEO_DECODE, 0},
          {SVGA3D_CAP_DXCONTEXT, 1},
          {SVGA3D_CAP_SM41, 1},
          {kDxMultisampled, 0x3F7},
          {SVGA3D_CAP_LOGICOPS, 0},  // of a later level
          {250, 0},
          {0xFFFFFFFF, 0}}},
        {"virtualHW.version = 11\nmks.enable3d = TRUE\n",
         {{SVGA3D_CAP_3D, 1}, {SVGA3D_CAP_DXCONTEXT, 0}, {kDxMultisampled, 0}}},
        {"virtualHW.version = 16\nmks.enable3d = TRUE\nsvga.3dCompatibility = TRUE\n",
         {{SVGA3D_CAP_MAX_TEXTURE_WIDTH, 0x2000}, {SVGA3D_CAP_SM41, 0}, {kDxMultisampled, 0x1F7}}},
        {"virtualHW.version = 16\nmks.enable3d = TRUE\nsvga.enableSM41 = FALSE\n",
         {{SVGA3D_CAP_DXCONTEXT, 1},
          {SVGA3D_CAP_SM41, 0},
          {SVGA3D_CAP_MULTISAMPLE_2X, 0},
          {SVGA3D_CAP_DX_MAX_VERTEXBUFFERS, 16},
          {kDxMultisampled, 0x1F7}}},
        {"virtualHW.version = 16\nmks.enable3d = TRUE\nsvga.enableDXContext = FALSE\n",
         {{SVGA3D_CAP_3D, 1}, {SVGA3D_CAP_DXCONTEXT, 0}, {kDxMultisampled, 0}}},
        // Surfaces for screens alone.
        {"virtualHW.version = 13\n",
         {{SVGA3D_CAP_3D, 0}, {SVGA3D_CAP_MAX_TEXTURE_WIDTH, 4096}, {SVGA3D_CAP_TS_COLOR_KEY, 0}}},
        {"virtualHW.version = 14\n", {{SVGA3D_CAP_MAX_TEXTURE_HEIGHT, 8192}}},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.settings);
        PowerOn(row.settings);
        for (const auto& [index, value] : row.caps) {
            EXPECT_EQ(Ask(index), value) << SVGA3dCaps_IndexName(index);
        }
        SVGA3dCaps record;
        EXPECT_TRUE(SVGA3dCaps_GetGuestRecord(&record));
        EXPECT_EQ(record, svga3dGuestCaps.guest);
    }
    // The machine of the last row is still on: version 14, whose textures may be 8192 high too.
    EXPECT_EQ(Get(SVGA_REG_SCREENTARGET_MAX_WIDTH), 8192u);
}

TEST_F(SVGA3dGuestCapsTest, ARendererWithout3DTakesItFromTheAdapter) {
    // Without 3D the texture size still counts, as screens are surfaces: 16384 of the host become
    // 8192 for the guest.
    limits = {.maxTextureSize = 16384};
    PowerOn("virtualHW.version = 16\nmks.enable3d = TRUE\n");
    limits = kGoodGPU;
    EXPECT_EQ(Get(SVGA_REG_CAPABILITIES) & SVGA_CAP_3D, 0u);
    EXPECT_EQ(Ask(SVGA3D_CAP_3D), 0u);
    EXPECT_EQ(Ask(SVGA3D_CAP_MAX_TEXTURE_WIDTH), 8192u);
    EXPECT_TRUE(svga3dGuestCaps.formats.supported.test(SVGA3D_X8R8G8B8));
    EXPECT_FALSE(svga3dGuestCaps.formats.supported.test(SVGA3D_R32_FLOAT));
}

TEST_F(SVGA3dGuestCapsTest, RestoredOnesAreClampedToTheHost) {
    PowerOn("virtualHW.version = 16\nmks.enable3d = TRUE\n");
    EXPECT_TRUE(SVGA3dCaps_ClampToHost());
    // 0x8000 is 32768, twice what the host has, as from a checkpoint of a better one.
    svga3dGuestCaps.guest.values[SVGA3D_CAP_MAX_TEXTURE_WIDTH] = 0x8000;
    EXPECT_FALSE(SVGA3dCaps_ClampToHost());
    EXPECT_EQ(Ask(SVGA3D_CAP_MAX_TEXTURE_WIDTH), 16384u);
}

TEST_F(SVGA3dGuestCapsTest, LegacyDriversFindThemInTheFifo) {
    PowerOn("virtualHW.version = 9\nmks.enable3d = TRUE\n");
    ASSERT_FALSE(svgaUser.gbObjects);
    // SVGA_FIFO_MIN is in bytes, so commands begin at word 291. It is set before CONFIG_DONE
    // because the room in front of them limits the length of the record.
    svgaUser.fifo[SVGA_FIFO_MIN] = 291 * 4;
    Set(SVGA_REG_CONFIG_DONE, 1);
    const auto word = [](uint32_t i) { return svgaUser.fifo[SVGA_FIFO_3D_CAPS + i].load(); };
    // 2 words of header and 92 pairs of index and value make 186. The last index is thus at 2 + 2
    // * 91 = 184, its value at 185, and the 0 that ends the list at 186.
    EXPECT_EQ(word(0), 186u);  // 92 of 250, and then the list ends
    EXPECT_EQ(word(1), 0x100u);
    EXPECT_EQ(word(2 + 2 * 91), 91u);
    EXPECT_EQ(word(186), 0u);
    EXPECT_EQ(word(3), 1u);
}

TEST(SVGA3dCapsLevels, GrowAndHaveALimit) {
    EXPECT_EQ(SVGA3dCaps_OfLevel(6).values[SVGA3D_CAP_SM41], 0u);
    EXPECT_EQ(SVGA3dCaps_OfLevel(7).values[SVGA3D_CAP_SM41], 1u);
    EXPECT_EQ(SVGA3dCaps_OfLevel(5).values[SVGA3D_CAP_DX_MAX_CONSTANT_BUFFERS], 14u);
    for (uint32_t level = 2; level <= kSVGA3dLimitLevel; level++) {
        // What is needed comes first and what is there second: each level must offer at least as
        // much as the one below it.
        EXPECT_FALSE(
            SVGA3dCaps_IsIncompatible(SVGA3dCaps_OfLevel(level - 1), SVGA3dCaps_OfLevel(level)))
            << level;
    }
}

// What a machine without a GPU offers.
class SVGA3dGuestCapsOfMesa : public SVGA3dGuestCapsTest {
  protected:
    void SetUp() override {
        const GLTest gl({.egl = true});
        if (!gl.Starts()) {
            GTEST_SKIP() << "there is no GL here";
        }
        limits = gl.Limits();
    }
    // Runs after a skipped SetUp as well, and gives later tests their usual host back.
    void TearDown() override {
        SVGA3dGuestCapsTest::TearDown();
        limits = kGoodGPU;
    }
};

TEST_F(SVGA3dGuestCapsOfMesa, MeetTheLevelOfTheNewestMachines) {
    PowerOn("virtualHW.version = 16\nmks.enable3d = TRUE\n");
    EXPECT_EQ(Ask(SVGA3D_CAP_3D), 1u);
    EXPECT_EQ(Ask(SVGA3D_CAP_DXCONTEXT), 1u);
    // Looks at the host's capabilities, as the guest's are already cut down to its level.
    EXPECT_FALSE(SVGA3dCaps_IsIncompatible(SVGA3dCaps_OfLevel(6), svga3dGuestCaps.host));
}

}  // namespace
