/*
 * Checks which changes listeners are told when screens are defined, moved or destroyed, how a
 * point finds its screen, and how pixels convert to 16-bit absolute coordinates and back. The
 * fixture's tests call the SWBScreen functions and check either their results or `heard`, which
 * MKSControlMgr_SendScreen fills below. The coordinate test needs no screen and so no fixture.
 */
#include "mks/swb/swbScreen.h"

#include "mks/swb/swbListeners.h"
#include "mks/swb/testing/screenTest.h"

using testing::ElementsAre;

namespace {

std::vector<uint32_t> heard;  // the changes that listeners were told

}  // namespace

// Defined outside the unnamed namespaces for external linkage, so that calls from the screen code
// link to it.
void MKSControlMgr_SendScreen(const SWBScreen&, uint32_t changes) { heard.push_back(changes); }

namespace {

constexpr SWBScreenDef kScreen = {.id = 0, .flags = 0, .width = 640, .height = 480, .x = 0, .y = 0};

SWBScreenDef At(int32_t id, int32_t x, int32_t y) {
    SWBScreenDef screen = kScreen;
    screen.id = id;
    screen.x = x;
    screen.y = y;
    return screen;
}

class SWBScreenTest : public ScreenTest {
  protected:
    // `heard` is a global that outlives a test: unless it is emptied, ElementsAre would also meet
    // the changes of earlier tests.
    SWBScreenTest() { heard.clear(); }
};

TEST_F(SWBScreenTest, ListenersHearWhatHasChanged) {
    SWBScreen_Define(kScreen);
    // An equal definition is no change, and neither is the second Destroy(3) below: nine calls
    // lead to seven entries.
    SWBScreen_Define(kScreen);
    SWBScreenDef changed = kScreen;
    changed.flags = SWB_SCREEN_PRIMARY;
    SWBScreen_Define(changed);
    SWBScreen_SetFullscreenHint(0, true);
    SWBScreen_Define(At(3, 700, 0));
    SWBScreen_Define(At(3, 640, 0));
    SWBScreen_Define(At(1, 100, 0));  // within the others' bounds
    SWBScreen_Destroy(3);
    SWBScreen_Destroy(3);
    EXPECT_THAT(heard, ElementsAre(SWB_SCREEN_DEFINED | SWB_SCREEN_BOUNDS_CHANGED,
                                   SWB_SCREEN_PRIMARY_CHANGED, SWB_SCREEN_HINT_CHANGED,
                                   SWB_SCREEN_DEFINED | SWB_SCREEN_BOUNDS_CHANGED,
                                   SWB_SCREEN_MOVED | SWB_SCREEN_BOUNDS_CHANGED, SWB_SCREEN_DEFINED,
                                   SWB_SCREEN_DESTROYED | SWB_SCREEN_BOUNDS_CHANGED));
}

TEST_F(SWBScreenTest, ImpossibleScreensAreRefused) {
    SWBScreenDef screen = kScreen;
    screen.width = RenderMain_GetMaxTextureSize() + 1;
    EXPECT_EQ(SWBScreen_Define(screen), nullptr);
    EXPECT_EQ(SWBScreen_Define(At(16, 0, 0)), nullptr);
    EXPECT_EQ(SWBScreen_Define(At(-1, 0, 0)), nullptr);
    EXPECT_EQ(SWBScreen_Count(), 0u);
}

TEST_F(SWBScreenTest, BoundsAndHolesFollowTheScreens) {
    EXPECT_EQ(SWBScreen_GetBoundingBox(), miBox{});
    SWBScreen_Define(At(0, 0, 0));
    SWBScreen_Define(At(3, -640, 0));
    EXPECT_EQ(SWBScreen_GetBoundingBox(), (miBox{-640, 0, 640, 480}));
    EXPECT_TRUE(SWBScreen_IsBoundingBoxCovered());
    // One pixel down is enough: the bounding box is then 481 high, and neither row 0 left of x = 0
    // nor row 480 right of it has a screen.
    SWBScreen_Define(At(3, -640, 1));
    EXPECT_FALSE(SWBScreen_IsBoundingBoxCovered());
}

TEST_F(SWBScreenTest, APointBelongsToTheNearestScreen) {
    SWBScreen_Define(At(2, 0, 0));
    SWBScreen_Define(At(5, 740, 0));  // 100 pixels further right
    struct Case {
        miPoint point;
        int32_t containing;
        int32_t nearest;
        miPoint local;
    };
    // Screen 2 ends with column 639 and screen 5 starts with 740. Column 689 is 50 from the first
    // and 51 from the second, so it goes to screen 2; for 690 it is the other way round. `local`
    // is the closest pixel inside the chosen screen.
    const Case cases[] = {
        {{639, 479}, 2, 2, {639, 479}},           {{640, 10}, SWB_NO_SCREEN, 2, {639, 10}},
        {{689, 10}, SWB_NO_SCREEN, 2, {639, 10}},  // as far from both
        {{690, 10}, SWB_NO_SCREEN, 5, {0, 10}},   {{740, 0}, 5, 5, {0, 0}},
        {{-9, -9}, SWB_NO_SCREEN, 2, {0, 0}},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::PrintToString(row.point));
        const auto containing = SWBScreen_FindNearest(row.point, SWBNearest::ContainingOnly);
        EXPECT_EQ(containing ? containing->screen.id : SWB_NO_SCREEN, row.containing);
        const auto nearest = SWBScreen_FindNearest(row.point, SWBNearest::AllowNearest);
        ASSERT_TRUE(nearest);
        EXPECT_EQ(nearest->screen.id, row.nearest);
        EXPECT_EQ(nearest->local, row.local);
    }
}

TEST(SWBPoint, AbsoluteCoordinatesSpanTheRectangle) {
    struct Case {
        miPoint point;
        miBox rect;
        std::optional<miPoint> refused;  // nothing when the point is outside
        miPoint clamped;
    };
    // A pixel's centre is scaled to 0xFFFF and the fraction dropped: (1023 + 0.5) * 65535 / 1024
    // gives 65503, which is 0xFFDF. In the last row that product needs more than 32 bits. An empty
    // rectangle has no pixel to hit, so even its own corner is refused, or clamped to 0, 0.
    const Case cases[] = {
        {{1023, 767}, {0, 0, 1024, 768}, {{0xFFDF, 0xFFD4}}, {0xFFDF, 0xFFD4}},
        {{0, 0}, {0, 0, 1024, 768}, {{31, 42}}, {31, 42}},
        {{1024, 0}, {0, 0, 1024, 768}, std::nullopt, {0xFFDF, 42}},
        {{5, 5}, {5, 5, 5, 5}, std::nullopt, {0, 0}},
        {{99'999, 0}, {0, 0, 100'000, 1}, {{0xFFFE, 0x7FFF}}, {0xFFFE, 0x7FFF}},
    };
    const auto toPoint = [](const std::optional<SWBAbsolute>& absolute) {
        return absolute ? std::optional(miPoint{static_cast<int32_t>(absolute->x),
                                                static_cast<int32_t>(absolute->y)})
                        : std::nullopt;
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::PrintToString(row.point));
        EXPECT_EQ(toPoint(SWBPoint_ToAbsolute(row.point, row.rect, SWBClamp::Refuse)), row.refused);
        EXPECT_EQ(toPoint(SWBPoint_ToAbsolute(row.point, row.rect, SWBClamp::Clamp)), row.clamped);
    }
    // On the way back 0xFFFF reaches the far edge, one past the last pixel: 100010 - 10 = 100000.
    // For y, 32768 * 768 / 65535 gives 384.
    EXPECT_EQ(SWBPoint_FromAbsolute({0xFFFF, 0x8000}, {-10, 0, 100'000, 768}, SWBClamp::Refuse),
              (miPoint{100'000, 384}));
    EXPECT_EQ(SWBPoint_FromAbsolute({0x10000, 0}, {0, 0, 9, 9}, SWBClamp::Refuse), std::nullopt);
    EXPECT_EQ(SWBPoint_FromAbsolute({0x10000, 0}, {0, 0, 9, 9}, SWBClamp::Clamp), (miPoint{9, 0}));
}

}  // namespace
