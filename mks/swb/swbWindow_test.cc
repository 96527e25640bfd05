/*
 * Checks how windows are validated, defined, grouped and destroyed, and how points are carried
 * between a window, the guest's desktop and the host's. Most tests start from one 100 x 100
 * definition, change a few fields and pass it through validation before it is defined, the order
 * that SWBWindow_Define requires. The host functions defined here answer that a display and its
 * windows exist, and the pointer's one records each change mask in a global list. Expected values
 * are worked out by hand, so a change in rounding, clamping or ring order shows up here.
 */
#include "mks/swb/swbWindow.h"

#include "lib/log/capturedLog.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/testing/screenTest.h"
#include "qev/calls/screen.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// The change masks in the order of the calls. It is global because the free function below fills
// it, so it outlives a single test.
std::vector<uint32_t> heard;

}  // namespace

// A host with a display.
bool MKSX_Start() { return true; }
void MKSX_Stop() {}
bool MKSX_HasWindow(uint64_t) { return true; }
void MKSCursorPosition_WindowChanged(const SWBWindow&, uint32_t changes) {
    heard.push_back(changes);
}

namespace {

class SWBWindowTest : public ScreenTest {
  protected:
    // Each test gets a new fixture, so no test sees the masks of the one before.
    SWBWindowTest() { heard.clear(); }

    // Shows the desktop's first 100 x 100 pixels on the host's desktop at `x`.
    static SWBWindowDef MakeWindow(uint32_t id, uint32_t group = SWB_NO_GROUP, int32_t x = 0) {
        // No source screen is given, so the source rectangle is in global coordinates unless a
        // test sets one.
        return {.id = id,
                .flags = SWB_WINDOW_IS_RENDERING | SWB_WINDOW_HAS_HOST_ORIGIN,
                .groupId = group,
                .sourceRect = {0, 0, 100, 100},
                .hostOrigin = {x, 0},
                .destRect = {0, 0, 100, 100},
                .hostWindow = 1,
                .hostWidth = 100,
                .hostHeight = 100};
    }
    // Takes a copy because validation may alter it: the test's own definition keeps its values for
    // the next change. A failed assertion leaves only this helper, and the window stays undefined.
    static void Define(SWBWindowDef window) {
        ASSERT_TRUE(SWBWindow_Validate(&window));
        SWBWindow_Define(window);
    }
    // Follows the ring from `id` until it comes round. The window must exist, and a ring that
    // didn't close would never end the loop.
    static std::vector<uint32_t> Group(uint32_t id) {
        std::vector<uint32_t> ids;
        const SWBWindow* window = SWBWindow_Get(id);
        do {
            ids.push_back(window->id);
            window = SWBWindow_NextInGroup(*window);
        } while (window->id != id);
        return ids;
    }
};

TEST_F(SWBWindowTest, DefinitionsFromOutsideAreChecked) {
    const auto max = static_cast<int32_t>(RenderMain_GetMaxTextureSize());
    struct Case {
        const char* error;  // null: accepted
        // A plain function pointer takes only lambdas without captures, so the limit is passed in.
        void (*change)(SWBWindowDef* window, int32_t max);
    };
    const Case cases[] = {
        {nullptr, [](SWBWindowDef*, int32_t) {}},
        {"invalid window id 4096", [](SWBWindowDef* window, int32_t) { window->id = 4096; }},
        {"invalid group id 4096", [](SWBWindowDef* window, int32_t) { window->groupId = 4096; }},
        {"no valid host window", [](SWBWindowDef* window, int32_t) { window->hostWindow = 0; }},
        {"invalid pixel scale 0", [](SWBWindowDef* window, int32_t) { window->pixelScale = 0; }},
        {nullptr, [](SWBWindowDef* window, int32_t max) { window->destRect.x2 = max; }},
        {"invalid dest rect",
         [](SWBWindowDef* window, int32_t max) { window->destRect.x2 = max + 1; }},
        {"invalid dest rect",
         [](SWBWindowDef* window, int32_t) { window->pixelScale = 0x80000000; }},
        {"invalid dest rect",
         [](SWBWindowDef* window, int32_t) {
             // The width is 4294967295, more than a signed 32-bit subtraction can hold. In the row
             // above, 100 times the scale is a multiple of 2^32, so a 32-bit product would be 0
             // and seem to fit.
             window->destRect = {INT32_MIN, 0, INT32_MAX, 1};
         }},
        {"invalid dest location",
         [](SWBWindowDef* window, int32_t max) {
             // One unit wide, so the size passes and the location has to be refused by itself.
             window->destRect = {max, 0, max + 1, 1};
         }},
        {"invalid source rect",
         [](SWBWindowDef* window, int32_t) {
             window->sourceRect = {5, 0, 5, 9};
         }},
        // The host's window alone may make a surface too large.
        {"invalid host window size",
         [](SWBWindowDef* window, int32_t max) { window->hostWidth = max + 1; }},
        {"invalid host window size",
         [](SWBWindowDef* window, int32_t max) {
             // The first height that is too large once scaled: with a limit of 16384, 8193 * 2 =
             // 16386. The destination, 200 pixels high, still fits.
             window->hostHeight = max / 2 + 1;
             window->pixelScale = 2;
         }},
        {"invalid host window size", [](SWBWindowDef* window, int32_t) { window->hostWidth = -9; }},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &row - cases);
        SWBWindowDef window = MakeWindow(1);
        row.change(&window, max);
        // Otherwise the message of an earlier row could satisfy this one.
        capturedLog.clear();
        EXPECT_EQ(SWBWindow_Validate(&window), row.error == nullptr);
        EXPECT_THAT(capturedLog, HasSubstr(row.error ? row.error : ""));
    }
}

TEST_F(SWBWindowTest, ValidationMakesTheHostWindowLargeEnough) {
    SWBWindowDef window = MakeWindow(1);
    // The width becomes 50 - (-10) = 60, the whole destination although 10 units of it are
    // scrolled out. The height becomes 60, the lower edge, and not the 55 units between the edges.
    window.destRect = {-10, 5, 50, 60};
    window.hostWidth = window.hostHeight = 0;
    window.overlays[2].bitmapId = 4096;
    ASSERT_TRUE(SWBWindow_Validate(&window));
    EXPECT_EQ(window.destRect, (miBox{-10, 5, 50, 60}));
    EXPECT_EQ(window.hostWidth, 60);
    EXPECT_EQ(window.hostHeight, 60);
    EXPECT_EQ(window.overlays[2].bitmapId, SWB_NO_BITMAP);
}

TEST_F(SWBWindowTest, ConsumersHearWhatHasChanged) {
    SWBWindowDef window = MakeWindow(7);
    Define(window);
    // An equal definition is no change, so it adds nothing to `heard`.
    Define(window);
    window.pixelScale = 2;
    window.flags ^= SWB_WINDOW_IS_RENDERING;
    Define(window);
    // This list is kept in the later definition too, where the same pointer gives no second
    // SWB_WINDOW_CLIP.
    window.clipRegion = SWBRectList_Parse("0 0 5 5");
    window.overlays[1] = {.bitmapId = 3};
    Define(window);
    window.overlays[1].destRect.x2 = 9;
    Define(window);
    // Marking reports nothing yet; the single SWB_WINDOW_DESTROYED comes from the next call, and
    // destroying the missing window again is silent.
    SWBWindow_MarkForDestroy(7);
    SWBWindow_DestroyMarked();
    SWBWindow_Destroy(7);
    EXPECT_THAT(
        heard,
        ElementsAre(SWB_WINDOW_DEFINED, SWB_WINDOW_DEST | SWB_WINDOW_RENDERING,
                    SWB_WINDOW_CLIP | SWB_WINDOW_OVERLAY_BITMAP | SWB_WINDOW_OVERLAY_0 << 1,
                    SWB_WINDOW_OVERLAY_RECT | SWB_WINDOW_OVERLAY_0 << 1, SWB_WINDOW_DESTROYED));
    EXPECT_EQ(SWBWindow_GetCount(), 0u);
}

TEST_F(SWBWindowTest, OverlaysOfOnePictureShareIt) {
    SWBWindowDef window = MakeWindow(1);
    window.overlays[0].bitmapId = window.overlays[3].bitmapId = 5;
    Define(window);
    const auto& bitmaps = SWBWindow_Get(1)->overlayBitmaps;
    ASSERT_TRUE(bitmaps[0]);
    // Compares pointers: both overlays hold the same object, not equal copies.
    EXPECT_EQ(bitmaps[0], bitmaps[3]);
    EXPECT_EQ(bitmaps[0]->width, 4u);  // the picture that stands for an unreadable one
    EXPECT_FALSE(bitmaps[1]);
}

TEST_F(SWBWindowTest, GroupsAreRings) {
    for (const uint32_t id : {4, 2, 9}) {
        Define(MakeWindow(id, 3));
    }
    Define(MakeWindow(5));
    // The ring doesn't keep the order of definition, which was 4, 2, 9.
    EXPECT_THAT(Group(4), ElementsAre(4, 9, 2));
    EXPECT_THAT(Group(5), ElementsAre(5));
    EXPECT_TRUE(SWBWindow_IsAloneInGroup(5));
    SWBWindow_Destroy(4);
    EXPECT_THAT(Group(9), ElementsAre(9, 2));
    // Defining an existing window with another group moves it: 9 is left linked to itself.
    Define(MakeWindow(2, 8));
    EXPECT_THAT(Group(9), ElementsAre(9));
    Define(MakeWindow(5, 3));
    EXPECT_THAT(Group(5), ElementsAre(5, 9));
}

TEST_F(SWBWindowTest, GuestPointsAndWindowPointsCorrespond) {
    MakeScreen(1, {1000, 0}, 200, 100, 0);
    SWBWindowDef window = MakeWindow(1);
    window.sourceScreenId = 1;
    window.destRect = {10, 0, 60, 50};  // at half the size
    Define(window);
    EXPECT_EQ(SWBWindow_PointToGuest(1, {10, 0}), (miPoint{1000, 0}));
    // The source is twice the destination's size: (35 - 10) * 2 = 50, plus the screen's 1000.
    EXPECT_EQ(SWBWindow_PointToGuest(1, {35, 25}), (miPoint{1050, 50}));
    // Beyond the destination: (99 - 10) * 2 = 178 is held at 99, the last pixel of the source.
    EXPECT_EQ(SWBWindow_PointToGuest(1, {99, 99}), (miPoint{1099, 99}));
    const auto onScreen = SWBWindow_PointToScreen(1, {35, 25}, SWBNearest::ContainingOnly);
    ASSERT_TRUE(onScreen);
    EXPECT_EQ(onScreen->local, (miPoint{50, 50}));
    const auto found = SWBWindow_FindAtGuestPoint(1, {50, 50}, 1);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->point, (miPoint{35, 25}));
    // Right edges are exclusive, so a source from 0 to 100 doesn't contain 100.
    EXPECT_FALSE(SWBWindow_FindAtGuestPoint(1, {100, 50}, 1));
    SWBScreen_Destroy(1);
    EXPECT_FALSE(SWBWindow_PointToGuest(1, {10, 0}));
}

TEST_F(SWBWindowTest, AHostPointBelongsToTheNearestWindowOfTheGroup) {
    Define(MakeWindow(1, 0, 0));
    Define(MakeWindow(2, 0, 100));  // next to it
    struct Case {
        int32_t x;
        uint32_t window;
        miPoint point;
        uint32_t flags;
    };
    // All rows ask for window 1. At 99 its edge isn't an outer one, since window 2 begins at 100.
    // At 205 no window contains the point, but window 2 is nearest and gets 205 - 100 = 105.
    const Case cases[] = {
        {50, 1, {50, 50}, SWB_HOST_POINT_INSIDE | SWB_HOST_POINT_OWN},
        {99, 1, {99, 50}, SWB_HOST_POINT_INSIDE | SWB_HOST_POINT_OWN | SWB_HOST_POINT_OWN_EDGE},
        {0,
         1,
         {0, 50},
         SWB_HOST_POINT_INSIDE | SWB_HOST_POINT_OWN | SWB_HOST_POINT_OWN_EDGE |
             SWB_HOST_POINT_OUTER_EDGE},
        {150, 2, {50, 50}, SWB_HOST_POINT_INSIDE},
        {205, 2, {105, 50}, 0},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.x);
        const auto found = SWBWindow_FindAtHostPoint({row.x, 50}, 1);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->windowId, row.window);
        EXPECT_EQ(found->point, row.point);
        EXPECT_EQ(found->flags, row.flags);
    }
    EXPECT_EQ(SWBWindow_ToHostPoint(2, {5, 6}), (miPoint{105, 6}));

    // What is scrolled out of the second window doesn't lie over the first.
    SWBWindowDef scrolled = MakeWindow(2, 0, 100);
    // On the host this spans 40 to 140, of which only 100 to 140 is visible. Host x 60 therefore
    // stays with window 1.
    scrolled.destRect = {-60, 0, 40, 100};
    Define(scrolled);
    EXPECT_EQ(SWBWindow_FindAtHostPoint({60, 50}, 2)->windowId, 1u);
    EXPECT_EQ(SWBWindow_FindAtHostPoint({110, 50}, 1)->windowId, 2u);
    // Guest x 30 would be at -60 + 30 = -30, out of sight, and is held at the visible edge, 0.
    // Window 1 shows it too, at 30, but the given window answers.
    EXPECT_EQ(SWBWindow_FindAtGuestPoint(SWB_NO_SCREEN, {30, 50}, 2)->point, (miPoint{0, 50}));
    EXPECT_EQ(SWBWindow_PointToGuest(2, {10, 50}), (miPoint{70, 50}));
}

TEST(SWBRectList, IsReadFromText) {
    // The first rectangle ends above its start, from 2 to -4, and is still accepted: only the form
    // of the text is checked.
    EXPECT_THAT(*SWBRectList_Parse(" 1 2\t3 -4\n5 6 7 8"),
                ElementsAre(miBox{1, 2, 3, -4}, miBox{5, 6, 7, 8}));
    // One bad or left-over number refuses the whole text, even after a complete group. The last
    // one doesn't fit in 32 bits.
    for (const char* text : {"", " ", "1 2 3", "1 2 3 x", "1 2 3 4 5", "1 2 3 99999999999"}) {
        EXPECT_EQ(SWBRectList_Parse(text), nullptr) << text;
    }
}

}  // namespace
