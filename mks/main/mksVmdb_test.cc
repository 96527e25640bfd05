// What user interfaces and clients do through the tree database, up to the guest's keyboard.
#include "mks/main/mksVmdb.h"
#include "lib/keyboard/hidKeymap.h"
#include "lib/thread/vthread.h"
#include "lib/vmdbpoll/onPoll.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/main/mksInt.h"
#include "mks/main/mksLocks.h"
#include "mks/main/swbvmdb.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"
#include "qev/main/pollQEV.h"
#include "qev/main/testing/ownTree.h"
#include "qev/vmdb/cmdStatus.h"
#include "vmcore/testing/fakeGuest.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/time/vmTime.h"

// The keyboard's pauses end without it, since the time below runs fast.
PollStatus PollQEV_AddVTimeTimer(PollCallbackFn, void*, int64_t, MXUserRecLock*) {
    // The callback is dropped, so nothing in these tests may count on it being called.
    return PollSuccess;
}

// Nobody types so fast that keys have to wait.
int64_t MKS_NowUs() {
    static int64_t nowUs = 0;
    // Each reading is 10 ms after the one before, so no two keys share a time.
    return nowUs += 10'000;
}

// A host with a display.
bool MKSX_Start() { return true; }
void MKSX_Stop() {}
// Host windows needn't exist: 77, 1 and 2 below are accepted as they are.
bool MKSX_HasWindow(uint64_t) { return true; }
namespace {
// Empty until a test places it, and it stays where it was put last.
std::optional<miPoint> pointer;
// In the order of the grabs. It isn't emptied between tests.
std::vector<uint32_t> grabbed;  // windows
}  // namespace
std::optional<miPoint> MKSX_GetPointerRootPosition() { return pointer; }
bool MKS_Grab(MKSGrabCause, uint32_t windowId, miPoint) {
    // The grab counts as successful, but nothing else happens: only the window's number is kept.
    grabbed.push_back(windowId);
    return true;
}

namespace {

using Bytes = std::vector<uint8_t>;
using Nodes = std::vector<std::pair<std::string, std::string>>;

// One registration. Callback and data together identify it when it is removed.
struct Watcher {
    PollCallbackFn callback;
    void* data;
};
// No descriptor is polled: Settle calls these whether or not there is an event.
std::vector<Watcher> watchers;            // of the tree database's events
// Filled by QEVVmdbCmdSetStatus at the end of this file, in the order in which commands finish.
std::vector<QEVVmdbCmdOutcome> outcomes;  // of commands

// Powers on a guest with a keyboard and the MKS, and plays the user interface through a context of
// its own. Everything runs on the test's thread: writes take effect when Settle runs the
// callbacks, which Set and Read do by themselves.
class MKSVmdbTest : public fakeGuest::Guest {
  protected:
    void SetUp() override {
        VThread_Init("test");  // the process ends with its last thread
        Guest::SetUp();
        // At 1 MHz a cycle is a microsecond, so every reading below moves the machine's time on by
        // 20 ms.
        ttApparentMHz = 1;
        vmTimeReadCycles = [] {
            static uint64_t nowUs = 0;
            return nowUs += 20'000;
        };
        ASSERT_TRUE(PowerOnModule("A20"));
        ASSERT_TRUE(PowerOnModule("Keyboard"));
        FindInitModule("MKS").init();
        mks.config = MKS_ReadConfig();
        // This has to come after the configuration is read, which would overwrite it, and before
        // power-on. A key that is held then sends one byte sequence, which the exact comparisons
        // below need.
        mks.config.disableTypematic = true;
        MKS_ThreadPowerOn();
        ASSERT_TRUE(mks.poweredOn);
        context_ = QEVVmdb_AllocCtx();
        // Relative paths in the tests start here; those with a leading slash, such as
        // "/db/connection", don't.
        ASSERT_GE(Vmdb_SetCurrentPath(context_.get(), "mks"), 0);
        Settle();
    }
    // The bindings go first, while there is still a context to remove them with. Their results are
    // ignored because most tests never set any.
    void TearDown() override {
        (void)Vmdb_Unset(context_.get(), "keyboard/keyBindings");
        (void)Vmdb_Unset(context_.get(), "keyboard/oneToOneKeyBindings");
        context_.reset();
        MKS_ThreadPowerOff();
        FindInitModule("MKS").exit();
        Guest::TearDown();
    }

    // Lets everything happen that isn't put off.
    static void Settle() {
        // A callback can write to the tree or queue a timer, which gives the next round something
        // to do. Five rounds let such chains run out; a longer chain would need more.
        for (int i = 0; i < 5; i++) {
            // Goes over a copy, since a callback may add or remove watchers, which would
            // invalidate the iterators.
            for (const Watcher& watcher : std::vector(watchers)) {
                watcher.callback(watcher.data);
            }
            // The queue is emptied before the timers run. What they queue themselves lands in the
            // new list and has its turn in the next round.
            const std::vector<machineTest::Timer> timers = std::exchange(machineTest::timers, {});
            for (const machineTest::Timer& timer : timers) {
                if (timer.delayUs == 0) {
                    timer.callback(timer.data);
                } else {
                    // Put back unrun, so that a delayed timer is still pending afterwards.
                    machineTest::timers.push_back(timer);
                }
            }
        }
    }
    // One transaction for all nodes, so that watchers see them together, for example a command
    // along with its arguments. On return the effects have happened.
    void Set(const Nodes& nodes) {
        ASSERT_GE(Vmdb_BeginTransaction(context_.get()), 0);
        for (const auto& [path, value] : nodes) {
            EXPECT_GE(Vmdb_Set(context_.get(), path, value), 0) << path;
        }
        ASSERT_GE(Vmdb_EndTransaction(context_.get(), VmdbEnd::Commit), 0);
        Settle();
    }
    // A missing node fails the test and gives an empty string.
    std::string Get(const std::string& path) {
        std::string value;
        EXPECT_GE(Vmdb_Get(context_.get(), path, &value), 0) << path;
        return value;
    }
    // What the guest's keyboard has sent.
    Bytes Read() {
        Bytes bytes;
        Settle();
        // Bit 0 of port 0x64 says that a byte is waiting at port 0x60. The keyboard may hand over
        // its next byte only after this one is read, hence the Settle after each.
        while ((In(0x64, 1) & 1) != 0) {
            bytes.push_back(static_cast<uint8_t>(In(0x60, 1)));
            Settle();
        }
        return bytes;
    }
    // Keys go down in the given order and come up in reverse: for Ctrl and A that is Ctrl down, A
    // down, A up, Ctrl up. The bytes arrive only once Read lets things settle.
    static void Press(std::initializer_list<uint32_t> ids) {
        for (const uint32_t id : ids) {
            MKSKeyboard_KeyUsage(HIDUsage(HID_PAGE_KEYBOARD, id), true);
        }
        for (auto id = std::rbegin(ids); id != std::rend(ids); ++id) {
            MKSKeyboard_KeyUsage(HIDUsage(HID_PAGE_KEYBOARD, *id), false);
        }
    }

    std::unique_ptr<VmdbCtx> context_;
};

// Usage 4 on page 7, the keyboard's, is the A key, here with either Ctrl key. The action is left
// to the test.
const Nodes kBindA = {{"keyboard/keyBindings/#0/keyBinding/usagePage", "7"},
                      {"keyboard/keyBindings/#0/keyBinding/usageCode", "4"},
                      {"keyboard/keyBindings/#0/keyBinding/control", "oneDownOtherDontCare"}};

TEST_F(MKSVmdbTest, KeyBindingsAreTheUsersOrTheUsualOnes) {
    constexpr uint32_t kCtrl = 0xE0, kAlt = 0xE2, kInsert = 0x49, kA = 0x04;
    EXPECT_EQ(Get("hotKeyPrefix"), "Ctrl-Alt-");
    // Ctrl-Alt-Insert is Ctrl-Alt-Delete.
    Press({kCtrl, kAlt, kInsert});
    // Ctrl and Alt go down, then Delete (E0 53) goes down and up. Ctrl comes up before Alt,
    // whereas Press lets go of Alt first, so the releases aren't simply passed on.
    EXPECT_EQ(Read(), (Bytes{0x1D, 0x38, 0xE0, 0x53, 0xE0, 0xD3, 0x9D, 0xB8}));
    Set({{"hotkey/disableHotkeyInsert", "1"}});
    Press({kCtrl, kAlt, kInsert});
    // Now it is a plain Insert (E0 52), and the modifiers come up in the order of Press.
    EXPECT_EQ(Read(), (Bytes{0x1D, 0x38, 0xE0, 0x52, 0xE0, 0xD2, 0xB8, 0x9D}));
    Set({{"hotkey/disableHotkeyInsert", "0"}});

    Nodes notify = kBindA;
    notify.push_back({"keyboard/keyBindings/#0/action", "notifyUI"});
    notify.push_back({"keyboard/keyBindings/#0/action/notifyUI", "77"});
    Set(notify);
    Press({kCtrl, kA});
    // The guest sees Ctrl alone; the A is used up by the binding, whose number 77 shows up in the
    // event.
    EXPECT_EQ(Read(), (Bytes{0x1D, 0x9D}));
    EXPECT_EQ(Get("keyboard/notifyUIEvent"), "77");
    // The usual ones are gone with that.
    Press({kCtrl, kAlt, kInsert});
    EXPECT_EQ(Read(), (Bytes{0x1D, 0x38, 0xE0, 0x52, 0xE0, 0xD2, 0xB8, 0x9D}));

    Set({{"keyboard/oneToOneKeyBindings/#0/fromUsagePage", "7"},
         {"keyboard/oneToOneKeyBindings/#0/fromUsageCode", "5"},
         {"keyboard/oneToOneKeyBindings/#0/toUsagePage", "7"},
         {"keyboard/oneToOneKeyBindings/#0/toUsageCode", "6"}});
    Press({5});
    // Usage 5 is B and 6 is C: the guest gets C's scan codes, 2E and AE.
    EXPECT_EQ(Read(), (Bytes{0x2E, 0xAE}));
    Set({{"keyboard/eatKeys/lShift", "1"}});
    Press({0xE1});
    EXPECT_EQ(Read(), Bytes{});
    Set({{"keyboard/eatKeys/lShift", "0"}});
}

TEST_F(MKSVmdbTest, KeysOfTheUserInterfaceAreReported) {
    // Entries are a scan code and a mask of modifiers: 0x1e is A, matched with Ctrl for 2, and
    // 0x30 is B, matched with Ctrl and Shift for 6. An entry that can't be read is skipped without
    // losing those after it.
    Set({{"uiHookedKeys/keylist", "0x1e,2;nonsense;0x30,6"}});
    Press({0xE0, 0x04});
    EXPECT_EQ(Read(), (Bytes{0x1D, 0x9D}));
    EXPECT_EQ(Get("uiHookedKeys/pressed"), "0x1e,0x2");
    Press({0xE0, 0xE1, 0x05});
    // The bytes don't matter here, but they must be fetched: this lets the report happen and keeps
    // them out of the last comparison.
    Read();
    EXPECT_EQ(Get("uiHookedKeys/pressed"), "0x30,0x6");
    Set({{"uiHookedKeys/keylist", ""}});
    Press({0xE0, 0x04});
    EXPECT_EQ(Read(), (Bytes{0x1D, 0x1E, 0x9E, 0x9D}));
}

TEST_F(MKSVmdbTest, CommandsAreCarriedOut) {
    // Arguments are named relative to the command's "in/". A capital B is typed with Shift around
    // it. Text is converted as a whole before anything is typed: one unsuitable character after
    // 150 good ones leaves the guest with nothing. The message then quotes 97 characters and
    // "...", 100 in all. A scale can be finite and still be refused, as 1e300 is.
    const struct {
        const char* name;
        Nodes arguments;
        bool isDone;
        Bytes typed;
        std::string error = {};
    } kCases[] = {
        {"injectKeys", {{"sequence", "B"}}, true, {0x2A, 0x30, 0xB0, 0xAA}},
        {"injectKeys", {}, true, {}},
        {"injectKeys",
         {{"sequence", std::string(150, 'x') + "\xC3\xA4"}},
         false,
         {},
         "\"" + std::string(97, 'x') + "...\" cannot be converted to keystrokes."},
        {"beginRecording", {{"filename", "x"}}, false, {}, "Movie recording is unavailable."},
        {"queryButtonDownUngrab", {}, false, {}},
        {"setCursorGrabAllowed", {{"allowed", "0"}}, false, {}},
        {"dropDelayedModKeys", {}, true, {}},
        {"setScale", {{"mode", "scaleFactor"}, {"mode/scaleFactor/value", "inf"}}, false, {}},
        {"setScale", {{"mode", "scaleFactor"}, {"mode/scaleFactor/value", "1e300"}}, false, {}},
    };
    for (const auto& c : kCases) {
        const std::string op = "cmd/##1/op";
        Nodes nodes = {{op, c.name}};
        for (const auto& [name, value] : c.arguments) {
            // For example "cmd/##1/op/injectKeys/in/sequence".
            nodes.push_back({op + "/" + c.name + "/in/" + name, value});
        }
        // The count below is then that of this command alone: it must be answered exactly once.
        outcomes.clear();
        Set(nodes);
        EXPECT_EQ(Read(), c.typed) << c.name;
        ASSERT_EQ(outcomes.size(), 1u) << c.name << TakeLog();
        EXPECT_EQ(outcomes[0].result >= 0, c.isDone) << c.name;
        EXPECT_EQ(outcomes[0].error, c.error) << c.name;
    }
}

TEST_F(MKSVmdbTest, ScreensAndWindowsAreShared) {
    {
        // The GL lock is taken before the MKS lock, here and in the tests below. The block ends
        // before anything settles, because the callbacks take these locks themselves.
        const MKSGLLockScope gl;
        const MKSLockScope lock;
        SWBScreen_Define(
            {.id = 2, .flags = SWB_SCREEN_PRIMARY, .width = 640, .height = 480, .x = 0, .y = 0});
    }
    // Nothing has settled yet: the screen is in the tree as soon as it is defined.
    EXPECT_EQ(Get("screen/#2/size/width"), "640");
    EXPECT_EQ(Get("guestTopology/#2/isPrimary"), "1");
    EXPECT_EQ(Get("windowSize/height"), "480");

    Set({{"window/#3/source/rect/right", "320"},
         {"window/#3/source/rect/bottom", "200"},
         {"window/#3/dest/rect/right", "640"},
         {"window/#3/dest/rect/bottom", "400"},
         {"window/#3/overlays/#1/source/bitmapId", "7"},
         {"window/#3/flags/allowMKSGrab", "0"},
         {"window/#3/dest/hostWindow/window", "77"}});
    const std::optional<SWBWindowDef> window = SWBWindow_GetInfo(3);
    ASSERT_TRUE(window);
    // Left and top weren't written and count as 0.
    EXPECT_EQ(window->sourceRect, (miBox{0, 0, 320, 200}));
    EXPECT_EQ(window->destRect, (miBox{0, 0, 640, 400}));
    EXPECT_EQ(window->hostWindow, 77u);
    // The mouse is enabled unless the tree says otherwise; only the grab was turned off.
    EXPECT_EQ(window->flags, uint32_t{SWB_WINDOW_ENABLE_MOUSE});
    EXPECT_EQ(window->overlays[1].bitmapId, 7u);
    // A right edge left of the left one makes the window invalid. It is then gone rather than kept
    // at its last good size, and comes back from the remaining nodes once the edge is right again.
    Set({{"window/#3/dest/rect/right", "-1"}});
    EXPECT_FALSE(SWBWindow_GetInfo(3));
    Set({{"window/#3/dest/rect/right", "640"}});
    EXPECT_TRUE(SWBWindow_GetInfo(3));
    EXPECT_GE(Vmdb_Unset(context_.get(), "window/#3"), 0);
    Settle();
    EXPECT_FALSE(SWBWindow_GetInfo(3));
}

TEST_F(MKSVmdbTest, OldUserInterfacesHaveOneView) {
    {
        const MKSGLLockScope gl;
        const MKSLockScope lock;
        SWBScreen_Define(
            {.id = 0, .flags = SWB_SCREEN_PRIMARY, .width = 1024, .height = 768, .x = 0, .y = 0});
    }
    Set({{"view/val", "99"}});
    ASSERT_TRUE(SWBWindow_GetInfo(0));
    // The screen is 1024 by 768 and keeps its shape: a width of 512 gives a height of 512 * 768 /
    // 1024 = 384. The order matters: -2 is refused, so the size of the case before it, 1.5, must
    // still hold.
    const struct {
        const char* mode;
        const char* value;
        miBox size;
    } kCases[] = {
        {"targetWidth", "512", {0, 0, 512, 384}},
        {"targetHeight", "384", {0, 0, 512, 384}},
        {"scaleFactor", "1.5", {0, 0, 1536, 1152}},
        {"scaleFactor", "-2", {0, 0, 1536, 1152}},
    };
    for (const auto& c : kCases) {
        const std::string mode = "cmd/##1/op/setScale/in/mode";
        Set({{"cmd/##1/op", "setScale"},
             {mode, c.mode},
             {mode + "/" + c.mode + "/value", c.value}});
        EXPECT_EQ(SWBWindow_GetInfo(0)->destRect, c.size) << c.value;
        EXPECT_EQ(Get("windowSize/width"), std::to_string(c.size.x2)) << c.value;
    }
    // The lower right quarter is visible.
    Set({{"view/clip/x", "768"},
         {"view/clip/y", "576"},
         {"view/clip/width", "768"},
         {"view/clip/height", "576"}});
    // The clip is in scaled pixels, and the scale is still 1.5 from the last cases: 768 / 1.5 =
    // 512 and 576 / 1.5 = 384, up to 1536 / 1.5 = 1024 and 1152 / 1.5 = 768.
    EXPECT_EQ(SWBWindow_GetInfo(0)->sourceRect, (miBox{512, 384, 1024, 768}));
    // All columns are visible, though the scale is no exact number.
    {
        const MKSGLLockScope gl;
        const MKSLockScope lock;
        SWBScreen_Define(
            {.id = 0, .flags = SWB_SCREEN_PRIMARY, .width = 800, .height = 600, .x = 0, .y = 0});
    }
    Set({{"cmd/##1/op", "setScale"},
         {"cmd/##1/op/setScale/in/mode", "targetWidth"},
         {"cmd/##1/op/setScale/in/mode/targetWidth/value", "109"},
         {"view/clip/x", "0"},
         {"view/clip/width", "109"}});
    // The scale is 109 / 800 = 0.13625. Dividing 109 by it must give the full 800 columns;
    // rounding down a slightly smaller quotient would lose the last one.
    EXPECT_EQ(Rect_Width(SWBWindow_GetInfo(0)->sourceRect), 800);
    Set({{"view/val", "0"}});
    EXPECT_FALSE(SWBWindow_GetInfo(0));
    Set({{"view/clip/x", "0"},
         {"view/clip/y", "0"},
         {"view/clip/width", "0"},
         {"view/clip/height", "0"}});
}

TEST_F(MKSVmdbTest, RequestsForTheGrabAreAnswered) {
    const struct {
        const char* wanted;
        const char* status;
    } kCases[] = {{"ungrabbedHard", "done"}, {"grabbed", "done"}};
    for (const auto& c : kCases) {
        // The path in "new" is relative to that node, so it leads to "grabState/req/#1". An answer
        // is a status at the request and an emptied "new".
        Set({{"grabState/req/#1/val", c.wanted}, {"grabState/new", "../req/#1"}});
        EXPECT_EQ(Get("grabState/req/#1/status"), c.status) << c.wanted;
        EXPECT_EQ(Get("grabState/new"), "") << c.wanted;
    }
    // A request is "done" once it has been dealt with, even if the grab didn't come about.
    EXPECT_EQ(Get("grabState/val"), "ungrabbedHard");  // there is no window

    // Two windows side by side.
    for (const uint32_t id : {1u, 2u}) {
        const MKSGLLockScope gl;
        const MKSLockScope lock;
        SWBWindowDef window = {
            .id = id,
            .flags = SWB_WINDOW_ENABLE_MOUSE | SWB_WINDOW_ALLOW_GRAB | SWB_WINDOW_HAS_HOST_ORIGIN,
            .sourceRect = {0, 0, 100, 100},
            .hostOrigin = {static_cast<int32_t>(id) * 200, 0},
            .destRect = {0, 0, 100, 100},
            .hostWindow = id};
        ASSERT_TRUE(SWBWindow_Validate(&window));
        SWBWindow_Define(window);
    }
    // The windows span 200 to 300 and 400 to 500 on the host. So 450 grabs window 2, 250 grabs
    // window 1, and 350 lies in the gap and grabs nothing.
    for (const int32_t x : {450, 250, 350}) {
        pointer = {x, 50};
        Set({{"grabState/req/#1/val", "grabbedMotion"}, {"grabState/new", "../req/#1"}});
    }
    EXPECT_THAT(grabbed, testing::ElementsAre(2, 1));
}

TEST_F(MKSVmdbTest, AUserInterfaceThatDiesHoldsNoKeys) {
    const std::string ui = "/db/connection/#1/";
    const std::string client = "/db/connection/#2/";
    // Only the first connection is tagged as a user interface; the other is an ordinary client.
    Set({{ui + "tag", "ui"}, {ui + "lastError", "0"}, {client + "lastError", "0"}});
    for (const bool isUnity : {false, true}) {
        MKS_SetUnityGrabbed(isUnity);
        Set({{"useUnityGrab", isUnity ? "1" : "0"}});
        MKSKeyboard_UIKey(HIDUsage(HID_PAGE_KEYBOARD, 4), true);
        EXPECT_EQ(Read(), (Bytes{0x1E}));
        // A client that fails mustn't release the user interface's keys. The second round puts its
        // error back to 0, which mustn't release them either.
        Set({{client + "lastError", isUnity ? "0" : "-1"}});
        EXPECT_EQ(Read(), Bytes{});
        Set({{ui + "lastError", "-1"}});
        EXPECT_EQ(Read(), (Bytes{0x9E}));
        // This tells something in the second round, where the grab was set at the start: it has to
        // go along with the keys.
        EXPECT_FALSE(MKS_IsUnityGrabbed());
        Set({{ui + "lastError", "0"}});
    }
}

// Whoever writes there may be careless: a picture is used only when it is whole.
TEST_F(MKSVmdbTest, OverlaysAreCheckedBeforeUse) {
    const std::string kPixels = "AQAAAAIAAAADAAAABAAAAA==";  // 1, 2, 3, 4
    // The picture is 2 by 2 with 4 bytes a pixel, so a row takes 8 bytes and the whole 16. A pitch
    // of 4 is less than a row, and with 4000 the second row would start far past the end. The
    // largest case would need 1.6e19 bytes, more than a signed 64-bit number holds, so sizes must
    // be checked before they are multiplied.
    const struct {
        const char* what;
        Nodes nodes;
        std::vector<uint32_t> pixels;  // empty: refused
    } kCases[] = {
        {"whole", {{"imageData", kPixels}}, {1, 2, 3, 4}},
        {"as its nodes say",
         {{"imageData", kPixels}, {"pitch", "8"}, {"imageSize", "16"}},
         {1, 2, 3, 4}},
        {"rows that overlap", {{"imageData", kPixels}, {"pitch", "4"}}, {}},
        {"rows beyond the data", {{"imageData", kPixels}, {"pitch", "4000"}}, {}},
        {"a size that isn't the data's", {{"imageData", kPixels}, {"imageSize", "1000"}}, {}},
        {"too little data", {{"imageData", "AQAAAA=="}}, {}},
        {"no PNG", {{"imageData", kPixels}, {"isPng", "1"}}, {}},
        {"one colour", {{"isDamageOverlay", "1"}, {"damageColor", "7"}}, {7, 7, 7, 7}},
        {"too large", {{"width", "2000000000"}, {"height", "2000000000"}}, {}},
    };
    for (const auto& c : kCases) {
        (void)Vmdb_Unset(context_.get(), "windowOverlayBitmap/#9");
        // The usual size, which a case may overwrite with its own nodes.
        Set({{"windowOverlayBitmap/#9/width", "2"}, {"windowOverlayBitmap/#9/height", "2"}});
        for (const auto& [name, value] : c.nodes) {
            // One transaction per node, so that the watchers also come across pictures that are
            // only half written.
            Set({{"windowOverlayBitmap/#9/" + name, value}});
        }
        const std::optional<SWBOverlayBitmap> bitmap = SWBVmdb_ReadWindowOverlayBitmap(9);
        EXPECT_EQ(bitmap ? bitmap->pixels : std::vector<uint32_t>{}, c.pixels) << c.what;
    }
}

}  // namespace

// Stands in for the real poll loop: the descriptor and the flags are ignored, and Settle does the
// calling.
int VmdbOnPoll::AddFdCallback(int, PollCallbackFn callback, void* data, int) {
    watchers.push_back({callback, data});
    return VMDB_SUCCESS;
}
bool VmdbOnPoll::RemoveFdCallback(int, PollCallbackFn callback, void* data) {
    // Removes every registration of this pair, and returns false if there was none.
    return std::erase_if(watchers, [=](const Watcher& watcher) {
               return watcher.callback == callback && watcher.data == data;
           }) != 0;
}

void QEVVmdbCmdSetStatus(VmdbCtx* context, const QEVVmdbCmdOutcome& outcome) {
    outcomes.push_back(outcome);
    // The context is at the command's own element. Removing it lets the next case use "##1" again
    // for a new command.
    EXPECT_GE(Vmdb_LocalArrayUnset(context, Vmdb_GetCurrentPath(context), VmdbCommands::All), 0);
}
