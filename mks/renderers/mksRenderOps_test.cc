#include "mks/renderers/mksRenderOps.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/testing/recordingRenderer.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

class RenderOpsTest : public testing::Test {
  protected:
    RenderOpsTest() {
        mks.config = {};
        MKSRenderOps_PowerOn();
        SVGA3dRendererLimits limits;
        (void)recordingRenderOps.Start(&limits);
        MKSRenderOps_InstallRenderer(recordingRenderOps);
    }
    ~RenderOpsTest() override {
        recordingRenderOps.Stop();
        MKSRenderOps_PowerOff();
        TakeRenderCalls();
        TakeNumRenderMaps();
    }

    static uint32_t Define(uint32_t format, uint32_t width, uint32_t height) {
        return MKSRenderOps_DefineSurface(
            {.format = format, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_GUEST});
    }

    // Bytes 0, 1, 2, ... from the surface's first pixel on.
    static void Count(uint32_t surface, uint32_t numBytes) {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_WRITE, &map);
        std::iota(map.data, map.data + numBytes, uint8_t{0});
        mksRenderOps.active.UnmapImage(&map);
    }
};

TEST(MKSRenderOpsIDPool, UsesFreedIdsLastAndGrows) {
    MKSRenderOpsIDPool pool;
    MKSRenderOpsIDPool_Init(&pool, 4, 6);
    for (uint32_t i = 0; i < 3; i++) {
        EXPECT_EQ(MKSRenderOpsIDPool_Alloc(&pool), i);
    }
    MKSRenderOpsIDPool_Free(&pool, 1);
    EXPECT_EQ(MKSRenderOpsIDPool_Alloc(&pool), 3u);
    EXPECT_EQ(MKSRenderOpsIDPool_Alloc(&pool), 1u);
    EXPECT_EQ(MKSRenderOpsIDPool_Alloc(&pool), 4u);
    EXPECT_EQ(MKSRenderOpsIDPool_Alloc(&pool), 5u);
    EXPECT_DEATH(MKSRenderOpsIDPool_Alloc(&pool), "reached maxSize=6");
}

TEST_F(RenderOpsTest, SurfacesHaveEntriesAsLongAsTheyLive) {
    uint32_t last = 0;
    for (uint32_t i = 0; i < 300; i++) {  // beyond the first size of the table
        last = Define(SVGA3D_X8R8G8B8, i + 1, 1);
    }
    ASSERT_EQ(last, 299u);
    EXPECT_EQ(MKSRenderOps_GetSurface(299)->extent.width, 300u);
    EXPECT_EQ(MKSRenderOps_GetSurface(300), nullptr);
    EXPECT_EQ(mksRenderOps.surfacesOfClass[MKS_SURFACE_GUEST], 300);
    MKSRenderOps_DestroySurface(7);
    EXPECT_EQ(MKSRenderOps_GetSurface(7), nullptr);
    EXPECT_EQ(mksRenderOps.surfacesOfClass[MKS_SURFACE_GUEST], 299);
}

TEST_F(RenderOpsTest, ACallersMemoryStaysTheCallers) {
    std::vector<uint32_t> memory(4 * 4);
    const uint32_t surface = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_X8R8G8B8, .extent = {4, 4, 1}, .usageClass = MKS_SURFACE_HOSTED},
        memory.data());
    mksRenderOps.active.FillRect({surface, 0, 0}, 0x123456, {3, 3, 1, 1});
    MKSRenderOps_DestroySurface(surface);
    EXPECT_EQ(memory[15], 0x123456u);
}

TEST_F(RenderOpsTest, FencesPassInOrderAndTheRingRetiresTheOldest) {
    for (uint64_t fence = 1; fence <= 256; fence++) {
        EXPECT_EQ(MKSRenderOps_InsertFence(), fence);
    }
    EXPECT_THAT(TakeRenderCalls(), ElementsAre());
    EXPECT_EQ(MKSRenderOps_InsertFence(), 257u);
    EXPECT_EQ(TakeRenderCalls().size(), 1u);
    MKSRenderOps_WaitFence(3);
    EXPECT_EQ(TakeRenderCalls().size(), 2u);
    const MKSRenderFenceStatus status = MKSRenderOps_PollFences(200);
    EXPECT_TRUE(status.isPassed);
    EXPECT_EQ(status.lastPassed, 200u);
    EXPECT_EQ(MKSRenderOps_PollFences(1000).lastPassed, 257u);
    EXPECT_FALSE(MKSRenderOps_PollFences(1000).isPassed);
}

TEST(MKSRenderOpsFlags, OfSurfacesAreTranslatedBothWays) {
    for (const uint64_t flag :
         {SVGA3D_SURFACE_BIND_VERTEX_BUFFER, SVGA3D_SURFACE_BIND_RENDER_TARGET,
          SVGA3D_SURFACE_BIND_UAVIEW, SVGA3D_SURFACE_TRANSFER_FROM_BUFFER}) {
        EXPECT_EQ(MKSRenderOps_SurfaceFlagsToSVGA(MKSRenderOps_SurfaceFlagsFromSVGA(flag)), flag);
    }
    EXPECT_EQ(MKSRenderOps_SurfaceFlagsFromSVGA(SVGA3D_SURFACE_BIND_STREAM_OUTPUT),
              MKS_SURFACE_STREAM_OUTPUT);

    struct BindCase {
        uint64_t svga;
        uint32_t bindKind;
    };
    const BindCase bindCases[] = {{0, 0},          {0x2, 1},       {0x4, 2},       {0x18000000, 3},
                                  {0x20000000, 4}, {0x8000000, 5}, {0x10000000, 6}};
    for (const auto& [svga, bindKind] : bindCases) {
        EXPECT_EQ(MKSRenderOps_BindKindFromSVGA(svga), bindKind) << std::hex << svga;
        EXPECT_EQ(MKSRenderOps_BindKindToSVGA(bindKind), svga);
    }
    EXPECT_EQ(MKSRenderOps_BindKindFromSVGA(0x2 | 0x18000000), 1u);
    EXPECT_EQ(MKSRenderOps_BindKindToSVGA(7), 0u);

    EXPECT_EQ(MKSRenderOps_UsageKindFromSVGA(SVGA3D_SURFACE_CUBEMAP, SVGA3D_BUFFER), 0u);
    EXPECT_EQ(MKSRenderOps_UsageKindFromSVGA(SVGA3D_SURFACE_CUBEMAP, SVGA3D_P8), 4u);
    EXPECT_EQ(MKSRenderOps_UsageKindFromSVGA(0, SVGA3D_P8), 2u);
    EXPECT_EQ(MKSRenderOps_MiscFlagsToSVGA(0xF), 0x80010400u);
}

// ---- Generic operations -----------------------------------------------------------------------

// Renderers that can map several images at once take another way to the same picture.
class MapTogetherTest : public RenderOpsTest, public testing::WithParamInterface<bool> {
  protected:
    MapTogetherTest() {
        mks.config.allowPalletBltFallbackMultimap = GetParam();
        mks.config.allowApplyColorKeyFallbackMultimap = GetParam();
    }
};
INSTANTIATE_TEST_SUITE_P(, MapTogetherTest, testing::Bool());

TEST_P(MapTogetherTest, PaletteBlitExpandsIndexes) {
    constexpr uint32_t kWidth = 16400;  // more than one strip
    const uint32_t indexes = Define(SVGA3D_P8, kWidth, 2);
    const uint32_t palette = Define(SVGA3D_X8R8G8B8, 256, 1);
    const uint32_t screen = Define(SVGA3D_X8R8G8B8, kWidth, 3);
    Count(indexes, kWidth * 2);
    for (uint32_t i = 0; i < 256; i++) {
        mksRenderOps.active.FillRect({palette, 0, 0}, i * 0x10101, {i, 0, 1, 1});
    }
    mksRenderOps.active.FillRect({screen, 0, 0}, 0xABCDEF, {0, 0, kWidth, 3});
    MKSRenderOps_PaletteBlit(recordingRenderOps, {indexes, 0, 0}, {palette, 0, 0}, {screen, 0, 0},
                             {1, 1, kWidth - 1, 2, 0, 0});
    EXPECT_EQ(GetPixel(screen, 0, 1), 0xABCDEFu);
    EXPECT_EQ(GetPixel(screen, 4, 0), 0xABCDEFu);
    EXPECT_EQ(GetPixel(screen, 4, 1), 0x030303u);
    EXPECT_EQ(GetPixel(screen, kWidth - 1, 2), ((kWidth * 2 - 2) & 0xFF) * 0x010101u);
}

TEST_P(MapTogetherTest, ColorKeyBlitDrawsWhereTheKeyIs) {
    const uint32_t screen = Define(SVGA3D_X8R8G8B8, 8, 4);
    const uint32_t keys = Define(SVGA3D_R5G6B5, 8, 4);
    const uint32_t video = Define(SVGA3D_X8R8G8B8, 8, 4);
    mksRenderOps.active.FillRect({screen, 0, 0}, 1, {0, 0, 8, 4});
    mksRenderOps.active.FillRect({keys, 0, 0}, 0, {0, 0, 8, 4});
    mksRenderOps.active.FillRect({keys, 0, 0}, 0xF81F, {2, 1, 2, 2});
    mksRenderOps.active.FillRect({video, 0, 0}, 2, {0, 0, 8, 4});
    mksRenderOps.active.FillRect({video, 0, 0}, 3, {1, 0, 1, 1});
    MKSRenderOps_ColorKeyBlit(recordingRenderOps, {screen, 0, 0}, {keys, 0, 0}, {video, 0, 0},
                              0xF81F, {0, 0}, {1, 1, 8, 3});
    EXPECT_EQ(GetPixel(screen, 1, 1), 1u);
    EXPECT_EQ(GetPixel(screen, 2, 1), 3u);
    EXPECT_EQ(GetPixel(screen, 3, 2), 2u);
    EXPECT_EQ(GetPixel(screen, 4, 2), 1u);
}

TEST_F(RenderOpsTest, ZeroSurfaceClearsEveryImage) {
    const uint32_t cube = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                                      .extent = {4, 4, 1},
                                                      .mipLevels = 3,
                                                      .arraySize = 6,
                                                      .usageClass = MKS_SURFACE_GUEST});
    mksRenderOps.active.ClearSurface(cube);
    EXPECT_EQ(TakeNumRenderMaps(), 18);
    EXPECT_EQ(GetPixel(cube, 3, 3), 0u);
}

TEST_F(RenderOpsTest, FillSurfaceOnesReachesEveryByte) {
    const uint32_t screen = Define(SVGA3D_A8R8G8B8, 3, 2);
    mksRenderOps.active.FillSurfaceOnes({screen, 0, 0});
    EXPECT_THAT(TakeRenderCalls(),
                ElementsAre("DefineSurface 0 3x2", "FillRect 0 #ffffffff (0,0 3x2)"));
    const uint32_t compressed = Define(SVGA3D_DXT1, 8, 8);  // four blocks of eight bytes
    mksRenderOps.active.FillSurfaceOnes({compressed, 0, 0});
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({compressed, 0, 0}, MKS_MAP_READ, &map);
    EXPECT_THAT(std::vector<uint8_t>(map.data, map.data + 32),
                ElementsAreArray(std::vector<uint8_t>(32, 0xFF)));
}

TEST_F(RenderOpsTest, BoxesGoInAndOut) {
    const uint32_t screen = Define(SVGA3D_X8R8G8B8, 8, 8);
    mksRenderOps.active.ClearSurface(screen);
    std::vector<uint32_t> pixels = {1, 2, 3, 4, 5, 6};
    MKSRenderImageMap memory = {{.format = SVGA3D_X8R8G8B8,
                                 .extent = {3, 2, 1},
                                 .rowPitch = 12,
                                 .slicePitch = 24,
                                 .data = reinterpret_cast<uint8_t*>(pixels.data())}};
    mksRenderOps.active.WriteSurfaceBox(memory, {screen, 0, 0}, 0, {5, 6, 0, 2, 2, 1, 1, 0, 0});
    EXPECT_EQ(GetPixel(screen, 5, 6), 2u);
    EXPECT_EQ(GetPixel(screen, 6, 7), 6u);
    EXPECT_EQ(GetPixel(screen, 7, 7), 0u);
    mksRenderOps.active.ReadSurfaceBox({screen, 0, 0}, memory, {0, 1, 0, 1, 1, 1, 6, 7, 0});
    EXPECT_THAT(pixels, ElementsAre(1, 2, 3, 6, 5, 6));
}

TEST_F(RenderOpsTest, ScreenRegionReadReportsWhatFits) {
    const uint32_t screen = Define(SVGA3D_X8R8G8B8, 32, 16);
    mksRenderOps.active.FillRect({screen, 0, 0}, 5, {0, 0, 32, 16});
    miRegion region(miBox{0, 0, 2, 2});
    miRegionOpRect(&region, &region, {9, 8, 20, 10}, miUnion);

    struct Case {
        int32_t format;
        size_t room;
        int32_t expectedFormat;
        uint32_t expectedSize;
    };
    const Case cases[] = {
        {MKS_CHANGES_RECTS, 32, MKS_CHANGES_RECTS, 32},
        {MKS_CHANGES_RECTS, 31, MKS_CHANGES_NONE, 0},
        {MKS_CHANGES_TILES, 2, MKS_CHANGES_TILES, 2},
        {MKS_CHANGES_TILES, 1, MKS_CHANGES_NONE, 0},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::Message() << row.format << " in " << row.room);
        std::vector<uint32_t> pixels(32 * 16);
        std::vector<uint8_t> changes(row.room);
        int32_t format = row.format;
        uint32_t size = 99;
        mksRenderOps.active.ScreenRegionRead({MKS_RENDER_NO_ID, 0, 0}, {screen, 0, 0}, region,
                                             &format, changes, &size, pixels.data(), 32 * 4);
        EXPECT_EQ(format, row.expectedFormat);
        EXPECT_EQ(size, row.expectedSize);
        EXPECT_EQ(std::accumulate(pixels.begin(), pixels.end(), 0u), 5u * (4 + 22));
        if (format == MKS_CHANGES_TILES) {
            EXPECT_THAT(changes, ElementsAre(0b0001, 0b0110));
        }
    }
}

// ---- Drawing ----------------------------------------------------------------------------------

TEST_F(RenderOpsTest, StretchingIntoASurfaceWithAlphaMakesItOpaque) {
    const uint32_t from = Define(SVGA3D_X8R8G8B8, 1, 1);
    const uint32_t to = Define(SVGA3D_A8R8G8B8, 4, 4);
    mksRenderOps.active.FillRect({from, 0, 0}, 0x00112233, {0, 0, 1, 1});
    mksRenderOps.active.ClearSurface(to);
    mksRenderOps.active.ScaledBlit({from, 0, 0}, {to, 0, 0}, {0, 0, 0, 1, 1, 1}, {0, 0, 0, 4, 4, 1},
                                   {1, 1, 9, 3});
    EXPECT_EQ(GetPixel(to, 0, 0), 0u);
    EXPECT_EQ(GetPixel(to, 1, 1), 0xFF112233u);
    EXPECT_EQ(GetPixel(to, 3, 2), 0xFF112233u);
    EXPECT_EQ(GetPixel(to, 3, 3), 0u);
}

TEST_F(RenderOpsTest, BlitRectScalesOnlyIfItMust) {
    const uint32_t surface = Define(SVGA3D_X8R8G8B8, 16, 16);
    mksRenderOps.active.ClearSurface(surface);
    TakeRenderCalls();
    MKSRenderOps_BlitRect({surface, 0, 0}, {surface, 0, 0}, {0, 0, 2, 2}, {4, 4, 6, 6}, 0);
    MKSRenderOps_BlitRect({surface, 0, 0}, {surface, 0, 0}, {0, 0, 2, 2}, {8, 8, 12, 12}, 0);
    EXPECT_THAT(TakeRenderCalls(), ElementsAre("SurfaceCopy 0 (0,0) to 0 (4,4 2x2)",
                                               "SurfaceStretchBlt 0 (0,0 2x2) to 0 (8,8 4x4)"));
}

TEST_F(RenderOpsTest, MasksKeepAndInvert) {
    const uint32_t screen = Define(SVGA3D_X8R8G8B8, 2, 1);
    const uint32_t mask = Define(SVGA3D_X8R8G8B8, 2, 1);
    mksRenderOps.active.FillRect({screen, 0, 0}, 0x00FF00, {0, 0, 2, 1});
    mksRenderOps.active.FillRect({mask, 0, 0}, 0xFFFFFF, {0, 0, 1, 1});
    mksRenderOps.active.FillRect({mask, 0, 0}, 0, {1, 0, 1, 1});
    const MKSRenderCopyBox box = {0, 0, 0, 2, 1, 1, 0, 0, 0};
    mksRenderOps.active.BasicBitBlt({mask, 0, 0}, {screen, 0, 0}, MKS_BITBLT_AND, box);
    EXPECT_EQ(GetPixel(screen, 0, 0), 0x00FF00u);
    EXPECT_EQ(GetPixel(screen, 1, 0), 0u);
    mksRenderOps.active.BasicBitBlt({mask, 0, 0}, {screen, 0, 0}, MKS_BITBLT_XOR, box);
    EXPECT_EQ(GetPixel(screen, 0, 0), 0xFF00FFu);
    EXPECT_EQ(GetPixel(screen, 1, 0), 0u);
}

}  // namespace
