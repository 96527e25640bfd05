/*
 * Checks the compositor by its results: which surface is presented, which pixels it holds, which
 * boxes count as damage and which calls reach the renderer. The tests define screens through the
 * fixture, change them, compose, and look again. Clearing the damage or the recorded calls in
 * between makes each check see just the latest step.
 */
#include "mks/swb/swbScreenComp.h"

#include "mks/swb/testing/screenTest.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

class SWBScreenCompTest : public ScreenTest {};

TEST_F(SWBScreenCompTest, APlainScreenIsShownWithoutACopy) {
    const uint32_t surface = MakeScreen(2, {0, 0}, 64, 48, 0x112233);
    TakeRenderCalls();
    EXPECT_EQ(SWBScreenComp_Compose(), 1u << 2);
    EXPECT_EQ(SWBScreenComp_GetPresentSurface(2), surface);
    EXPECT_THAT(Boxes(SWBScreenComp_GetDamage(2)), ElementsAre(miBox{0, 0, 64, 48}));
    SWBScreenComp_ClearDamage();
    EXPECT_EQ(SWBScreenComp_Compose(), 0u);
    // Covers both calls of Compose: even the first, with the whole screen damaged, had nothing to
    // copy.
    EXPECT_THAT(TakeRenderCalls(), IsEmpty());
}

TEST_F(SWBScreenCompTest, AnIndexedScreenIsExpandedWhereItHasChanged) {
    const uint32_t surface = MakeScreen(0, {0, 0}, 64, 48, 7, SVGA3D_P8);
    const uint32_t palette = MakeSurface(SVGA3D_X8R8G8B8, 256, 1, 0x445566);
    // Indexed colours can't be presented as they are, and the copy is first made by a frame.
    EXPECT_EQ(SWBScreenComp_GetPresentSurface(0), MKS_RENDER_NO_ID);
    SWBScreenComp_SetPalette(0, palette);
    RunFrame();
    const uint32_t shown = SWBScreenComp_GetPresentSurface(0);
    ASSERT_NE(shown, surface);
    EXPECT_EQ(GetPixel(shown, 63, 47), 0x445566u);

    // FillRect takes x, y, width and height, while damage boxes are given by their corners: {10,
    // 10, 2, 2} and {10, 10, 12, 12} are the same pixels. Entry 8 changes in the palette, but the
    // other pixels hold 7, so damaging this box is enough.
    mksRenderOps.active.FillRect({palette, 0, 0}, 0x778899, {8, 0, 1, 1});
    mksRenderOps.active.FillRect({surface, 0, 0}, 8, {10, 10, 2, 2});
    SWBScreenComp_AddDamage(0, {10, 10, 12, 12});
    TakeRenderCalls();
    RunFrame();
    EXPECT_THAT(TakeRenderCalls(), ElementsAre("PaletteBlit 0 (10,10) to 2 (10,10 2x2)"));
    EXPECT_EQ(GetPixel(shown, 11, 11), 0x778899u);
    RunFrame();
    EXPECT_THAT(TakeRenderCalls(), IsEmpty());
}

TEST_F(SWBScreenCompTest, DamageIsClippedAndBounded) {
    MakeScreen(0, {0, 0}, 200, 100, 0);
    SWBScreenComp_ClearDamage();
    const int32_t exact = SWBScreenComp_AddTracker(0, SWBDamageAlign::Exact, 2);
    const int32_t aligned = SWBScreenComp_AddTracker(0, SWBDamageAlign::To8Pixels, 99);

    SWBScreenComp_AddDamage(0, {300, 0, 400, 9});
    EXPECT_EQ(SWBScreenComp_Compose(), 0u);
    SWBScreenComp_AddDamage(0, {9, 1, 10, 2});
    SWBScreenComp_AddDamage(0, {197, 97, 999, 999});
    EXPECT_THAT(Boxes(SWBScreenComp_GetDamage(0)),
                ElementsAre(miBox{9, 1, 10, 2}, miBox{197, 97, 200, 100}));
    EXPECT_THAT(Boxes(SWBScreenComp_GetTrackerRegion(0, exact)), SizeIs(2));
    EXPECT_THAT(Boxes(SWBScreenComp_GetTrackerRegion(0, aligned)),
                ElementsAre(miBox{8, 0, 16, 8}, miBox{192, 96, 200, 100}));

    // 65 boxes one pixel wide, with gaps of two that keep them apart, make 67 with the two above
    // and pass the limit. The single box left runs from x = 0 of the first new one and y = 1 of
    // the oldest to the corner at 200, 100.
    for (int32_t i = 0; i < 65; i++) {
        SWBScreenComp_AddDamage(0, {i * 3, 50, i * 3 + 1, 51});
    }
    EXPECT_THAT(Boxes(SWBScreenComp_GetDamage(0)), ElementsAre(miBox{0, 1, 200, 100}));
    EXPECT_THAT(Boxes(SWBScreenComp_GetTrackerRegion(0, exact)), SizeIs(1));

    SWBScreenComp_RemoveTracker(0, exact);
    // The freed slot comes back under its old number. With the aligned tracker that makes two, the
    // loop brings them to five, and the sixth is refused.
    EXPECT_EQ(SWBScreenComp_AddTracker(0, SWBDamageAlign::Exact, 2), exact);
    for (int i = 0; i < 3; i++) {
        EXPECT_GE(SWBScreenComp_AddTracker(0, SWBDamageAlign::Exact, 2), 0);
    }
    EXPECT_EQ(SWBScreenComp_AddTracker(0, SWBDamageAlign::Exact, 2), -1);
}

TEST_F(SWBScreenCompTest, OverlaysAreDrawnOverTheScreen) {
    constexpr uint32_t kScreen = 0x000001;
    constexpr uint32_t kVideo = 0x0000FF;
    const uint32_t surface = MakeScreen(0, {0, 0}, 64, 48, kScreen);
    const uint32_t video = MakeSurface(SVGA3D_X8R8G8B8, 8, 8, kVideo);
    RunFrame();

    struct Case {
        const char* name;
        SWBScreenOverlay overlay;
        std::vector<miPoint> covered;
        std::vector<miPoint> free;
    };
    const Case cases[] = {
        {"partly outside",
         {.source = video, .destRect = {60, 44, 68, 52}, .sourceRect = {0, 0, 8, 8}},
         {{60, 44}, {63, 47}},
         {{59, 44}}},
        {"scaled",
         {.source = video, .destRect = {0, 0, 32, 16}, .sourceRect = {0, 0, 8, 8}},
         {{0, 0}, {31, 15}},
         {{32, 15}}},
        {"clipped",
         {.source = video,
          .destRect = {0, 0, 8, 8},
          .sourceRect = {0, 0, 8, 8},
          .clip = SWBRectList_Parse("0 0 2 2 6 6 99 99")},
         {{1, 1}, {7, 7}},
         {{2, 2}, {8, 8}}},
        {"keyed",
         {.source = video,
          .colorKey = 0x000002,
          .destRect = {0, 0, 8, 8},
          .sourceRect = {0, 0, 8, 8}},
         {{4, 4}},
         {{3, 4}}},
    };
    // The one pixel with the key colour of the last case, which is why (4, 4) shows the video
    // there and (3, 4) doesn't.
    mksRenderOps.active.FillRect({surface, 0, 0}, 0x000002, {4, 4, 1, 1});
    // All cases use slot 5, so each replaces the one before, and its free points also show that
    // nothing of the earlier picture is left. In "clipped", the box from 6 to 99 is cut at the
    // overlay's edge 8: (7, 7) is covered, (8, 8) isn't.
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        SWBScreenComp_SetOverlay(0, 5, row.overlay);
        EXPECT_EQ(SWBScreenComp_Compose(), 1u);
        const uint32_t shown = SWBScreenComp_GetPresentSurface(0);
        ASSERT_NE(shown, surface);
        for (const miPoint& point : row.covered) {
            EXPECT_EQ(GetPixel(shown, point.x, point.y), kVideo) << testing::PrintToString(point);
            EXPECT_TRUE(
                miRegionContainsPoint(&SWBScreenComp_GetDamage(0), point.x, point.y, nullptr));
        }
        for (const miPoint& point : row.free) {
            EXPECT_EQ(GetPixel(shown, point.x, point.y), kScreen) << testing::PrintToString(point);
        }
        SWBScreenComp_ClearDamage();
    }
    SWBScreenComp_ClearOverlay(0, 5);
    // The whole destRect of the last case is damaged, although its key let just one pixel through.
    EXPECT_THAT(Boxes(SWBScreenComp_GetDamage(0)), ElementsAre(miBox{0, 0, 8, 8}));
    RunFrame();
    EXPECT_EQ(SWBScreenComp_GetPresentSurface(0), surface);
}

TEST_F(SWBScreenCompTest, ASizeChangeDropsTheSurface) {
    const uint32_t surface = MakeScreen(0, {0, 0}, 64, 48, 0);
    RunFrame();
    // Only the position differs, so the surface stays. The next definition cuts the height from 48
    // to 40 and loses it.
    SWBScreen_Define({.id = 0, .flags = 0, .width = 64, .height = 48, .x = 9, .y = 0});
    EXPECT_EQ(SWBScreenComp_GetPresentSurface(0), surface);
    SWBScreen_Define({.id = 0, .flags = 0, .width = 64, .height = 40, .x = 9, .y = 0});
    EXPECT_EQ(SWBScreenComp_GetPresentSurface(0), MKS_RENDER_NO_ID);
    EXPECT_THAT(Boxes(SWBScreenComp_GetDamage(0)), ElementsAre(miBox{0, 0, 64, 40}));
    SWBScreen_Destroy(0);
    // The damage of the new size was still pending, but destroying the screen has taken back its
    // bit.
    EXPECT_EQ(SWBScreenComp_Compose(), 0u);
    EXPECT_FALSE(SWBScreenComp_IsDefined(0));
}

}  // namespace
