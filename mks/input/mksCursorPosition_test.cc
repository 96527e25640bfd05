// Where the host's pointer is for the guest, and when it leaves.
#include "mks/input/mksCursorPosition.h"

#include "lib/lock/userLock.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mksVmdb.h"
#include "mks/swb/testing/screenTest.h"

namespace {

// Tests when the host's pointer leaves the guest and how its positions are converted, with stubs
// at the end of the file in place of the grab, the role and the X server. Begin resets the state,
// Send puts one event through the two filters, and work that they defer lands in a queue that Send
// then runs. The stubs count ungrabs and drag offers for the tests to compare.
std::vector<std::function<void()>> deferred;
int ungrabs = 0;
int drags = 0;
bool isObscured = false;
// Differs from SWB_NO_WINDOW, which as a value of shownIn means that the pointer is shown in all
// windows.
constexpr uint32_t kNotShown = SWB_MAX_WINDOWS;
uint32_t shownIn = kNotShown;  // the window that shows the pointer

// A window of 400x300 at (100, 100) of the host's desktop shows a screen of twice the size.
class MKSCursorPositionTest : public ScreenTest {
  protected:
    MKSCursorPositionTest() {
        const MKSLockScope lock;
        MakeScreen(0, {0, 0}, 800, 600, 0);
        SWBWindowDef window = {
            .id = 0,
            .flags = SWB_WINDOW_ENABLE_MOUSE | SWB_WINDOW_ALLOW_GRAB | SWB_WINDOW_HAS_HOST_ORIGIN,
            .sourceRect = {0, 0, 800, 600},
            .hostOrigin = {100, 100},
            .destRect = {0, 0, 400, 300},
            .hostWindow = 1};
        EXPECT_TRUE(SWBWindow_Validate(&window));
        SWBWindow_Define(window);
    }

    // Has to precede MKSCursorPosition_SetGrabWindow in a test, since powering on forgets the grab
    // window.
    static void Begin() {
        const MKSLockScope lock;
        const ExclLockScope input(mksLocks.mksInputLock);
        MKSGamingMouse_PowerOn();
        MKSCursorPosition_PowerOn();
        mks.grabPrefs = {.motionUngrab = true};
        isObscured = false;
        deferred.clear();
        ungrabs = drags = 0;
    }
    // The order of the filters matters: the first leaves a window point and the window's id, and
    // the converter makes a screen point of them.
    static MKSInputEvent Send(miPoint point, uint32_t flags, uint16_t buttons = 0) {
        MKSInputEvent event;
        event.kind = MKSInputKind::Pointer;
        event.absolute = true;
        event.x = point.x;
        event.y = point.y;
        event.flags = flags;
        if (buttons != 0) {
            MKSInputState_AddEntry(&event, {MKSUsage_Button(0), flags, 1});
        }
        {
            const ExclLockScope input(mksLocks.mksInputLock);
            MKSInputFollowUps followUps;
            MKSCursorPosition_Filter(&event, &followUps);
            MKSCoordinateConverter_Filter(&event, &followUps);
        }
        // Loops because deferred work may defer more: the look for a covering window schedules the
        // ungrab. Each batch is moved out first, so that the queue can grow while it runs. The
        // input lock has been released by then.
        while (!deferred.empty()) {
            const MKSLockScope lock;
            for (const auto& work : std::exchange(deferred, {})) {
                work();
            }
        }
        return event;
    }
};

// The window covers 100 to 499 across and 100 to 399 down, so (300, 250) is inside, (600, 250) is
// to its right and (499, 250) is on its last column. Drags without permission make one offer and
// no ungrab; with permission they ungrab and offer nothing.
TEST_F(MKSCursorPositionTest, ThePointerLeavesWhereItMay) {
    const struct {
        const char* what;
        miPoint point;
        int ungrabs;
        uint16_t buttons = 0;
        int drags = 0;
        std::function<void()> prepare = [] {};
    } kCases[] = {
        {"inside", {300, 250}, 0},
        {"outside", {600, 250}, 1},
        {"outside, where the user wants to stay",
         {600, 250},
         0,
         0,
         0,
         [] { mks.grabPrefs.motionUngrab = false; }},
        {"dragged to the edge", {499, 250}, 0, 1, 1},
        {"dragged outside", {600, 250}, 0, 1, 1},
        {"dragged outside with permission",
         {600, 250},
         1,
         1,
         0,
         [] { MKSCursorPosition_SetButtonDownUngrab(true); }},
        {"under another window",
         {300, 250},
         1,
         0,
         0,
         [] {
             mks.grabPrefs.ungrabIfObscured = true;
             isObscured = true;
         }},
    };
    for (const auto& c : kCases) {
        Begin();
        // Not a grab by motion, so the pointer may leave with its first event.
        ASSERT_TRUE(MKSCursorPosition_SetGrabWindow(0, {10, 10}, MKSGrabByMotion::No));
        c.prepare();
        Send(c.point, MKS_INPUT_HOST_DEVICE, c.buttons);
        EXPECT_EQ(ungrabs, c.ungrabs) << c.what;
        EXPECT_EQ(drags, c.drags) << c.what;
    }
}

TEST_F(MKSCursorPositionTest, PositionsBecomeThoseOfAScreen) {
    Begin();
    // Nothing is grabbed: the host's pointer isn't the guest's.
    EXPECT_FALSE(Send({300, 250}, MKS_INPUT_HOST_DEVICE).absolute);
    ASSERT_TRUE(MKSCursorPosition_SetGrabWindow(0, {10, 10}, MKSGrabByMotion::No));
    const MKSInputEvent event = Send({300, 250}, MKS_INPUT_HOST_DEVICE);
    // (300, 250) less the origin (100, 100) is (200, 150) in the window, and twice that on the
    // screen.
    EXPECT_EQ((miPoint{event.x, event.y}), (miPoint{400, 300}));
    EXPECT_EQ(event.screen, 0);
    EXPECT_EQ(event.flags, MKS_INPUT_HOST_DEVICE | MKS_INPUT_DESKTOP);
    EXPECT_EQ(MKSCursorPosition_GetWindowPoint()->point, (miPoint{200, 150}));

    // A remote client counts from its seventh position on, and may point beyond the screen.
    for (int i = 0; i < 7; i++) {
        // Checked before each event, so the last round still sees the host's position after six
        // remote reports. The event sent in that round is the seventh.
        EXPECT_EQ(MKSCursorPosition_GetWindowPoint()->point, (miPoint{200, 150})) << i;
        // The converter takes the nearest point of the screen: 9000 becomes 599, the last of 600
        // rows.
        EXPECT_EQ(Send({100, 9000}, MKS_INPUT_REMOTE | MKS_INPUT_DESKTOP).y, 599);
    }
    EXPECT_NE(MKSCursorPosition_GetWindowPoint()->point, (miPoint{200, 150}));
}

// Where the host's own pointer doesn't show the guest's.
TEST_F(MKSCursorPositionTest, ChangedWindowsShowThePointerAgain) {
    Begin();
    MKSHostCursor_PowerOn();
    // Redefines the window with another width, runs what that deferred, and returns where the
    // pointer was shown, or kNotShown if it wasn't.
    const auto change = [](int32_t width) {
        const MKSLockScope lock;
        SWBWindowDef window = *SWBWindow_GetInfo(0);
        window.destRect.x2 = width;
        SWBWindow_Define(window);
        for (const auto& work : std::exchange(deferred, {})) {
            work();
        }
        // Resets the record, so that the next change must show the pointer anew to pass.
        return std::exchange(shownIn, kNotShown);
    };
    EXPECT_EQ(change(300), SWB_NO_WINDOW);  // in all
    ASSERT_TRUE(MKSCursorPosition_SetGrabWindow(0, {10, 10}, MKSGrabByMotion::No));
    EXPECT_EQ(change(200), 0u);
    EXPECT_EQ(change(100), 0u);
}

}  // namespace

void SWBWinComp_SetShowCursor(bool isShown, uint32_t windowId) {
    // Calls that hide the pointer leave the last window recorded.
    shownIn = isShown ? windowId : shownIn;
}
bool MKSInput_Defer(std::function<void()> work) {
    deferred.push_back(std::move(work));
    return true;
}
// Only counts: the grab window stays set after an ungrab.
void MKS_Ungrab(MKSUngrab) { ungrabs++; }
void MKSVmdb_SetAttemptDnDUngrab(miPoint) { drags++; }
void MKSVmdb_OnGHDnDUngrab() {}
bool MKSRole_GuestHasAbsPointer() { return true; }
// A drag offer therefore expires with the next pointer event.
int32_t MKSRole_DnDMouseDelayTimeout() { return 0; }
bool MKSX_IsPointObscured(uint32_t) { return isObscured; }
