// The host's windows and input on real X servers. Programs of the X distribution stand for the
// user, and for other clients.
#include <dlfcn.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cstdio>
#include <deque>
#include <fstream>
#include <functional>
#include <memory>
#include <thread>
#include <utility>

#include "lib/log/capturedLog.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"
#include "lib/thread/vthread.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksKeyboard.h"
#include "mks/input/mksMouse.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksThread.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/testing/screenTest.h"
#include "mks/x11/mksX.h"
#include "mks/x11/testing/xvfb.h"
#include "mks/x11/xConnection.h"
#include "mks/x11/xInfo.h"
#include "mks/x11/xServer.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

namespace {

// What the rest of the machine does and sees.
bool isGrabbed = false;
std::vector<std::pair<uint32_t, bool>> keys;  // scan codes
std::vector<MKSMouseReport> reports;
std::string hostText;
std::string guestText;
// Filled by MKSThread_RunLater below and emptied by RunLater alone, so a test decides when
// postponed work happens and can look at the state before and after it.
std::deque<std::pair<PollCallbackFn, void*>> later;

// The entry is copied out and popped before its callback runs, so a callback may queue more work;
// that is run in the same call, in the order in which it came.
void RunLater() {
    while (!later.empty()) {
        const auto [callback, data] = later.front();
        later.pop_front();
        callback(data);
    }
}

}  // namespace

// The tests call the backends directly, so nothing else keeps this flag: they set it by hand after
// a grab and clear it after the ungrab.
bool MKS_IsGrabbed() { return isGrabbed; }
// The same id as in DefineWindow, so a grab concerns the window that the tests show.
uint32_t MKSCursorPosition_GetGrabWindow() { return 1; }
void MKSKeyboard_KeyScancode(uint32_t scancode, bool down) { keys.push_back({scancode, down}); }
void MKSKeyboard_SyncLocksAtGrab(uint32_t) {}
void MKSMouse_Report(const MKSMouseReport& report) { reports.push_back(report); }
void MKSRole_HostTextArrived(std::string_view text) { hostText = text; }
// Empty text stands for a guest without a selection. The view points into guestText, so it holds
// until a test next changes that string.
std::optional<std::string_view> MKS_GetGuestSelection() {
    return guestText.empty() ? std::nullopt : std::optional<std::string_view>(guestText);
}
// The delay is ignored; the work waits for RunLater, however short or long it was to be.
bool MKSThread_RunLater(PollCallbackFn callback, void* data, int64_t) {
    later.push_back({callback, data});
    return true;
}

namespace {

constexpr uint32_t kBlue = 0x2040FF;
constexpr uint32_t kGreen = 0x00FF00;

bool HasProgram(const char* name) {
    struct stat status;
    return stat(("/usr/bin/" + std::string(name)).c_str(), &status) == 0;
}

class X11Test : public ScreenTest {
  protected:
    // The recorded input, the texts, the log and the configuration are globals that outlive a
    // test, so each test starts by clearing or setting them.
    X11Test() {
        isGrabbed = false;
        keys.clear();
        reports.clear();
        hostText.clear();
        guestText.clear();
        later.clear();
        capturedLog.clear();
        mks.config.enableGrabbingInput = true;
        mks.config.xResetModMap = true;
        mks.config.keyboardSetHostLEDs = true;
        mks.config.xinfoNoSHMPixmapFormatCheck = true;
        mks.config.xMouseGrabEventCountMax = 1000;
        VThread_Init("test");  // the process ends with its last thread
        XConnection_Init();
    }
    // Windows go first, as they hold a reference to the machine's display. The server, a member,
    // is destroyed after this body, so the connections are closed before it is.
    ~X11Test() override {
        SWBWindow_DestroyAll();
        if (ui_ != nullptr) {
            MKSXlib_XCloseDisplay(ui_);
        }
        XConnection_Exit();
    }

    // Starts a server and a user interface with a window. False without one.
    bool Start(const std::string& screen, const char* protocol = "") {
        // On a second call the new server is started before the assignment destroys the old one,
        // so for a moment there may be both.
        server_ = std::make_unique<Xvfb>(screen);
        if (server_->Name().empty()) {
            return false;
        }
        const std::string name = protocol + server_->Name();
        mks.config.xDisplayStringOverride = name;
        // The programs that Run starts inherit this and so talk to the same server as the machine.
        setenv("DISPLAY", name.c_str(), 1);
        ui_ = MKSXlib_XOpenDisplay(name.c_str());
        // DefineWindow's hostOrigin and ShownPixel rely on this position, 100, 50.
        uiWindow_ = MKSXlib_XCreateSimpleWindow(ui_, MKSXlib_DefaultRootWindow(ui_), 100, 50, 64,
                                                48, 0, 0, 0);
        MKSXlib_XMapWindow(ui_, uiWindow_);
        // The machine uses a connection of its own, and the server keeps no order between
        // connections. After the sync the window surely exists when the machine first names it.
        MKSXlib_XSync(ui_, 0);
        return true;
    }

    void DefineWindow(int32_t width, int32_t height) {
        SWBWindowDef window = {.id = 1,
                               .flags = SWB_WINDOW_IS_RENDERING | SWB_WINDOW_ENABLE_MOUSE |
                                        SWB_WINDOW_ALLOW_GRAB | SWB_WINDOW_HAS_HOST_ORIGIN,
                               .sourceRect = {0, 0, width, height},
                               .hostOrigin = {100, 50},
                               .destRect = {0, 0, width, height},
                               .hostWindow = uiWindow_};
        // The host's window gets its size, and the server has carried that out, before the machine
        // hears of the new definition; a later call with the same id 1 changes the size of the
        // window in use.
        MKSXlib_XResizeWindow(ui_, uiWindow_, static_cast<unsigned>(width),
                              static_cast<unsigned>(height));
        MKSXlib_XSync(ui_, 0);
        ASSERT_TRUE(SWBWindow_Validate(&window));
        SWBWindow_Define(window);
    }

    // A pixel of the server's screen.
    uint32_t ShownPixel(int x, int y) {
        // Brings the machine's drawing to an end before another connection reads the screen. The
        // coordinates are the window's: ShownPixel(95, 55) reads 195, 105 of the root window.
        MKSXlib_XSync(XConnection_GetDisplay(), 0);
        XImage* const image = MKSXlib_XGetImage(ui_, MKSXlib_DefaultRootWindow(ui_), 100 + x,
                                                50 + y, 1, 1, AllPlanes, ZPixmap);
        const auto pixel = static_cast<uint32_t>(image->f.get_pixel(image, 0, 0));
        MKSXlib_XDestroyImage(image);
        return pixel;
    }

    static void HandleEvents() {
        // A round trip: events caused by earlier requests have reached the library's queue when it
        // returns, so the next step finds them.
        MKSXlib_XSync(XConnection_GetDisplay(), 0);
        MKSX_XSocketActivity();
    }
    // Takes the lock for host events first and the MKS lock second, and holds both while events
    // are processed.
    static void MKSX_XSocketActivity() {
        const ExclLockScope events(mksLocks.mksHostEventsLock);
        const MKSLockScope lock;
        MKSX_ProcessEvents();
    }

    // A picture waits for a later frame, for which the compositor asks, until the server is ready.
    static void ShowFrame() {
        RunFrame();
        HandleEvents();
        RunFrame();
    }

    // 20,000 steps of 5 ms are 100 seconds.
    static constexpr int kPatience = 20'000;  // steps of 5 ms, for a busy host

    // What a program prints, while events are handled.
    static std::string Run(const std::string& command) {
        const TestDirectory directory;
        const std::string output = directory.Path("output");
        const std::string done = directory.Path("done");
        EXPECT_EQ(
            system(
                ("{ { " + command + "; } >" + output + " 2>&1; touch " + done + "; } &").c_str()),
            0);
        for (int i = 0; i < kPatience && access(done.c_str(), F_OK) != 0; i++) {
            HandleEvents();
            usleep(5000);
        }
        // For events that the program caused just before it ended, after the loop's last look.
        HandleEvents();
        std::ifstream file(output);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::unique_ptr<Xvfb> server_;
    // A second client beside the machine. Tests that close it early set it to null, so that
    // neither the destructor nor a later Start meets a closed display.
    Display* ui_ = nullptr;
    Window uiWindow_ = 0;
};

// A macro, since GTEST_SKIP returns from the function it stands in, which has to be the test
// itself.
#define START_OR_SKIP(...)                             \
    if (!Start(__VA_ARGS__)) {                         \
        GTEST_SKIP() << "there is no Xvfb to talk to"; \
    }

TEST_F(X11Test, WindowsShowTheGuest) {
    const struct {
        const char* screen;
        const char* protocol;  // a display that isn't local has no shared memory
        // What kBlue becomes in the screen's format. With 5, 6 and 5 bits, 0x20, 0x40 and 0xFF are
        // cut to 4, 16 and 31, and 4 << 11 | 16 << 5 | 31 is 0x221F.
        uint32_t blue;
        const char* log;
    } cases[] = {
        {"640x480x24", "", kBlue, "SHM available"},
        {"640x480x24", "unix", kBlue, "Disabling SHM"},
        {"640x480x16", "", 0x221F, "Selected pixmap: depth=16"},
    };
    MakeScreen(0, {0, 0}, 100, 60, kGreen);
    for (const auto& test : cases) {
        SCOPED_TRACE(std::string(test.screen) + test.protocol);
        START_OR_SKIP(test.screen, test.protocol);
        DefineWindow(100, 60);
        ShowFrame();
        const uint32_t surface = SWBScreenComp_GetBackingSurface(0);
        // The fill takes a corner and a size, the damage below two opposite corners; both mean the
        // square of 10 pixels at the lower right.
        mksRenderOps.active.FillRect({surface, 0, 0}, kBlue, {90, 50, 10, 10});
        // The fill goes straight to the surface, so the compositor has to be told which part to
        // show again.
        SWBScreenComp_AddDamage(0, {90, 50, 100, 60});
        ShowFrame();
        EXPECT_THAT(capturedLog, HasSubstr(test.log));
        // 95, 55 lies in the new square and 80, 55 beside it, so the check tells a partial update
        // from a window that is blue all over. Column 100 is the first one right of the window,
        // where the root is black.
        EXPECT_EQ(ShownPixel(95, 55), test.blue);
        EXPECT_NE(ShownPixel(80, 55), test.blue);
        EXPECT_NE(ShownPixel(0, 0), 0u);
        EXPECT_EQ(ShownPixel(100, 59), 0u);  // outside

        // The last window takes the machine's connection with it, so the next case connects
        // afresh, to another server and under another name.
        SWBWindow_DestroyAll();
        EXPECT_EQ(XConnection_GetDisplay(), nullptr);
        MKSXlib_XCloseDisplay(std::exchange(ui_, nullptr));
    }
}

TEST_F(X11Test, TheMachineOutlivesItsServer) {
    START_OR_SKIP("640x480x24");
    MakeScreen(0, {0, 0}, 64, 48, kBlue);
    DefineWindow(64, 48);
    ShowFrame();
    EXPECT_EQ(ShownPixel(1, 1), kBlue);

    server_->Kill();
    // Gives the next frame something to send, by which the loss is noticed.
    SWBScreenComp_DamageAll();
    RunFrame();
    EXPECT_TRUE(MKSXlib_IsDisplayLost(XConnection_GetDisplay()));
    for (int i = 0; i < 10'000; i++) {  // more than the library's buffer holds
        MKSXlib_XFlush(XConnection_GetDisplay());
        MKSXlib_XNoOp(XConnection_GetDisplay());
    }
    // The lost connection isn't dropped where the loss is found: the display stays valid, though
    // lost, for callers in between, and postponed work takes it away.
    RunLater();
    EXPECT_EQ(XConnection_GetDisplay(), nullptr);
    EXPECT_FALSE(mks.hostBackendPresent);
    SWBScreenComp_DamageAll();
    RunFrame();

    // The user interface's connection is lost as well.
    MKSXlib_XSync(ui_, 0);
    MKSXlib_XCloseDisplay(std::exchange(ui_, nullptr));
    ASSERT_TRUE(Start("640x480x24"));
    DefineWindow(64, 48);
    ShowFrame();
    EXPECT_EQ(ShownPixel(1, 1), kBlue);
}

// As GL drivers do, whose requests bypass the library.
bool TakeConnectionFromLibrary(Display* display) {
    void* const bridge = dlopen("libX11-xcb.so.1", RTLD_NOW);
    void* const xcb = dlopen("libxcb.so.1", RTLD_NOW);
    if (bridge == nullptr || xcb == nullptr) {
        return false;
    }
    const auto getConnection =
        reinterpret_cast<void* (*)(Display*)>(dlsym(bridge, "XGetXCBConnection"));
    const auto sendNoOp = reinterpret_cast<unsigned (*)(void*)>(dlsym(xcb, "xcb_no_operation"));
    // A request through XCB takes the right to write to the socket from libX11, which has to get
    // it back at its next request.
    sendNoOp(getConnection(display));
    return true;
}

TEST_F(X11Test, ACallOutlivesAServerThatGoesMeanwhile) {
    START_OR_SKIP("640x480x24");
    if (!TakeConnectionFromLibrary(ui_)) {
        GTEST_SKIP() << "libX11-xcb isn't installed";
    }
    server_->Kill();
    // The first request of libX11 since then: it finds the server gone while it takes the socket
    // back, and must still return.
    MKSXlib_XMoveResizeWindow(ui_, uiWindow_, 0, 0, 10, 10);
    EXPECT_TRUE(MKSXlib_IsDisplayLost(ui_));
}

TEST_F(X11Test, AServerMayGoWhileTheMachineConnects) {
    START_OR_SKIP("640x480x24");
    ASSERT_TRUE(XConnection_ReferenceDisplay());
    server_->Kill();
    // Has the loss noticed before XInfo_Init asks its questions, which must then fail and not end
    // the process.
    MKSXlib_XSync(XConnection_GetDisplay(), kXFalse);
    EXPECT_FALSE(XInfo_Init());
    XConnection_UnreferenceDisplay();
}

TEST_F(X11Test, TwoNamesOfOneServerShareAConnection) {
    (void)Xvfb::HideOthers();  // the list of servers is short
    START_OR_SKIP("640x480x24");
    ASSERT_TRUE(XConnection_ReferenceDisplay());
    const std::string local = "unix" + server_->Name();
    ASSERT_TRUE(XConnection_ReferenceRenderingDisplay(local.c_str()));
    // ":5" and "unix:5", say, are one server, so the second reference gets the connection that is
    // there already.
    EXPECT_EQ(XConnection_GetRenderingDisplay(), XConnection_GetDisplay());
    EXPECT_THAT(XConnection_BuildRenderingDisplayStringList(100), testing::Contains(local + ".0"));

    // The two kinds of reference are counted apart: the main display is gone for its users, while
    // the rendering one keeps the shared connection open, as the request below shows.
    XConnection_UnreferenceDisplay();
    EXPECT_EQ(XConnection_GetDisplay(), nullptr);
    EXPECT_NE(MKSXlib_DefaultRootWindow(XConnection_GetRenderingDisplay()), 0u);
    Xvfb other("640x480x24");
    // The name is read again at the next reference, so the main display now goes to the other
    // server and the two connections differ.
    mks.config.xDisplayStringOverride = other.Name();
    ASSERT_TRUE(XConnection_ReferenceDisplay());
    EXPECT_NE(XConnection_GetRenderingDisplay(), XConnection_GetDisplay());
    XConnection_UnreferenceDisplay();
    XConnection_UnreferenceRenderingDisplay();
    EXPECT_EQ(XConnection_GetRenderingDisplay(), nullptr);
}

TEST_F(X11Test, AHostWithoutADisplayHasNoWindows) {
    // Start isn't called, so there is no server and ui_ stays null. Defining a window and running
    // a frame must work all the same, just without a host backend.
    mks.config.xDisplayStringOverride = ":7654";
    MakeScreen(0, {0, 0}, 64, 48, kBlue);
    SWBWindowDef window = {.id = 1,
                           .flags = SWB_WINDOW_IS_RENDERING,
                           .sourceRect = {0, 0, 64, 48},
                           .destRect = {0, 0, 64, 48},
                           .hostWindow = 1};
    ASSERT_TRUE(SWBWindow_Validate(&window));
    SWBWindow_Define(window);
    RunFrame();
    EXPECT_FALSE(mks.hostBackendPresent);
}

TEST_F(X11Test, AGrabbedKeyboardIsTheGuests) {
    START_OR_SKIP("640x480x24");
    if (!HasProgram("xdotool") || !HasProgram("xset") || !HasProgram("xmodmap")) {
        GTEST_SKIP() << "xdotool, xset or xmodmap isn't installed";
    }
    MakeScreen(0, {0, 0}, 64, 48, kBlue);
    DefineWindow(64, 48);
    // The state of the host that a grab changes: auto repeat, the lock lights and the modifier
    // map. The same text before and after means that all of it was given back.
    const std::string query = "xset q | grep -e 'repeat:' -e 'Lock'; xmodmap";
    const std::string before = Run(query);
    EXPECT_THAT(before, HasSubstr("auto repeat:  on"));

    ASSERT_TRUE(x11KeyboardBackendOps.grab());
    isGrabbed = true;
    // Without modifiers in the host's map, Ctrl is a plain key for the host while the guest has
    // the keyboard.
    EXPECT_THAT(Run(query), AllOf(HasSubstr("auto repeat:  off"), Not(HasSubstr("Control_L"))));
    Run("xdotool keydown ctrl key a keyup ctrl key Up");
    EXPECT_THAT(keys, ElementsAre(testing::Pair(0x1D, true), testing::Pair(0x1E, true),
                                  testing::Pair(0x1E, false), testing::Pair(0x1D, false),
                                  testing::Pair(0x148, true), testing::Pair(0x148, false)));
    keys.clear();
    // The capital needs Shift, 0x2A, which xdotool lets go before the letter's own key; the guest
    // must get the codes in just that order.
    Run("xdotool type Ab");
    EXPECT_THAT(keys, ElementsAre(testing::Pair(0x2A, true), testing::Pair(0x1E, true),
                                  testing::Pair(0x2A, false), testing::Pair(0x1E, false),
                                  testing::Pair(0x30, true), testing::Pair(0x30, false)));
    // Num Lock isn't among the flags, so its light has to be off: the call sets the whole state
    // and doesn't add to it.
    x11KeyboardBackendOps.setLEDs(MKS_LED_CAPS_LOCK | MKS_LED_SCROLL_LOCK);
    EXPECT_THAT(Run(query), AllOf(HasSubstr("Caps Lock:   on"), HasSubstr("Num Lock:    off"),
                                  HasSubstr("Scroll Lock: on")));

    x11KeyboardBackendOps.ungrab(false);
    isGrabbed = false;
    EXPECT_EQ(Run(query), before);
}

// A process that dies in the midst of a grab, with all locks held, leaves the keyboard as it was.
TEST_F(X11Test, ADyingProcessGivesTheKeyboardBack) {
    START_OR_SKIP("640x480x24");
    if (!HasProgram("xdotool") || !HasProgram("xset") || !HasProgram("xmodmap")) {
        GTEST_SKIP() << "xdotool, xset or xmodmap isn't installed";
    }
    MakeScreen(0, {0, 0}, 64, 48, kBlue);
    DefineWindow(64, 48);
    const std::string query = "xset q | grep -e 'repeat:' -e 'acceleration'; xmodmap";
    const std::string before = Run(query);
    // The first round ends in an orderly way, which also withdraws the pointer speed kept for a
    // rescue. The second leaves both grabs in place for MKSX_HangUp.
    for (const bool isLast : {false, true}) {
        ASSERT_TRUE(x11MouseBackendOps.grab(false));
        ASSERT_TRUE(x11KeyboardBackendOps.grab());
        EXPECT_NE(Run(query), before);
        if (!isLast) {
            x11KeyboardBackendOps.ungrab(false);
            x11MouseBackendOps.ungrab(false);
            EXPECT_EQ(Run(query), before);
        }
    }
    // One of the keys is held, and let go a moment later.
    Run("xdotool keydown ctrl");
    std::thread user([&] {
        usleep(300'000);
        EXPECT_EQ(system("xdotool keyup ctrl"), 0);
    });
    {
        const MKSLockScope lock;
        const MKSXlibDisplayScope display(XConnection_GetDisplay());
        MKSX_HangUp();
    }
    user.join();
    // Not Run, which would sync the machine's connection and handle its events after the hang-up.
    EXPECT_EQ(TestShell_Run(query).output, before);
    RunLater();
}

// The machine goes on without a server that is stopped, or that never answers.
TEST_F(X11Test, AServerThatFreezesIsGivenUp) {
    START_OR_SKIP("640x480x24");
    MakeScreen(0, {0, 0}, 64, 48, kBlue);
    DefineWindow(64, 48);
    RunFrame();
    server_->Freeze();
    {
        const MKSLockScope lock;
        // The stopped server keeps the connection open but doesn't reply, so without a limit this
        // round trip would last for good, with the MKS lock held.
        MKSXlib_XSync(XConnection_GetDisplay(), kXFalse);  // returns
    }
    EXPECT_TRUE(MKSXlib_IsDisplayLost(XConnection_GetDisplay()));
    RunLater();
    EXPECT_FALSE(mks.hostBackendPresent);
    // The server is still stopped, so a new attempt has to fail as well, and in finite time.
    EXPECT_FALSE(XConnection_ReferenceDisplay());
    server_->Kill();  // the user interface would wait for it
}

// It answers whoever asks whether it is there, and nobody after that.
TEST_F(X11Test, AServerThatFreezesWhileADisplayIsOpenedIsGivenUp) {
    if (!MKSXlib_Init()) {
        GTEST_SKIP() << "there is no libX11";
    }
    const std::string number = std::to_string(getpid());  // another user may run this test
    const std::string path = "/tmp/.X11-unix/X" + number;
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    // The first byte stays zero, which on Linux marks an abstract name. Such a name has no
    // terminator and its length counts: for process 1234 the path has 20 characters, so the length
    // is 2 + 1 + 20 = 23.
    path.copy(&address.sun_path[1], path.size());  // a name without a file
    const socklen_t length =
        static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + path.size());
    const Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(bind(listener.Get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
    ASSERT_EQ(listen(listener.Get(), 16), 0);
    std::thread server([&] {
        // One client is accepted and answered. Later ones can still connect, since the listener's
        // queue holds them, but they wait for a reply that doesn't come.
        const Descriptor client(accept(listener.Get(), nullptr, nullptr));
        // An X client opens with 12 bytes: byte order, version and the lengths of its
        // authorization.
        char hello[12];
        EXPECT_EQ(recv(client.Get(), hello, sizeof hello, MSG_WAITALL), ssize_t{sizeof hello});
        EXPECT_EQ(send(client.Get(), "\0", 1, 0), 1);
    });
    mks.config.xDisplayStringOverride = ":" + number;
    {
        const MKSLockScope lock;
        EXPECT_FALSE(XConnection_ReferenceDisplay());  // returns
    }
    server.join();
    EXPECT_THAT(capturedLog, HasSubstr("The X server doesn't answer any more."));
}

// So it is while a window manager's menu is open.
TEST_F(X11Test, AServerThatServesAnotherClientAloneIsWaitedFor) {
    START_OR_SKIP("640x480x24");
    // From here the server leaves the requests of other clients waiting until this one ends its
    // grab or its connection.
    MKSXlib_XGrabServer(ui_);
    MKSXlib_XSync(ui_, kXFalse);
    std::thread menu([socket = MKSXlib_ConnectionNumber(ui_)] {
        // Shutting the socket ends the grab after ten seconds, as the server drops the client. The
        // thread has just the socket's number and doesn't touch the Display.
        sleep(10);
        shutdown(socket, SHUT_RDWR);
    });
    {
        const MKSLockScope lock;
        // Takes about ten seconds and then gets its answer. A server that is merely busy with
        // another client must not be given up like a frozen one.
        MKSXlib_XSync(XConnection_GetDisplay(), kXFalse);
    }
    menu.join();
    EXPECT_FALSE(MKSXlib_IsDisplayLost(XConnection_GetDisplay()));
}

// Frames don't wait meanwhile, however many there are: they would have all wait who need the locks.
TEST_F(X11Test, FramesGoOnWhileTheServerServesAnotherClientAlone) {
    // At four bytes a pixel a frame is 640,000 bytes. Under the name "unix" there is no shared
    // memory, so pictures have to go through the connection itself.
    constexpr int32_t kSize = 400;  // more than a connection holds
    constexpr int kFrames = 1000;   // as many requests as well
    for (const char* const protocol : {"", "unix"}) {
        SCOPED_TRACE(protocol);
        START_OR_SKIP("640x480x24", protocol);
        MakeScreen(0, {0, 0}, kSize, kSize, kBlue);
        DefineWindow(kSize, kSize);
        ShowFrame();
        MKSXlib_XGrabServer(ui_);
        MKSXlib_XSync(ui_, kXFalse);
        const uint32_t surface = SWBScreenComp_GetBackingSurface(0);
        // Drawn once, while the server is held. Whatever frames are left out meanwhile, the last
        // state must be on the screen after the grab.
        mksRenderOps.active.FillRect({surface, 0, 0}, kGreen, {0, 0, kSize, kSize});
        for (int i = 0; i < kFrames; i++) {
            SWBScreenComp_DamageAll();
            RunFrame();
        }
        EXPECT_FALSE(MKSXlib_IsDisplayLost(XConnection_GetDisplay()));
        MKSXlib_XUngrabServer(ui_);
        MKSXlib_XSync(ui_, kXFalse);
        HandleEvents();
        ShowFrame();
        EXPECT_EQ(ShownPixel(1, 1), kGreen);
        SWBWindow_DestroyAll();
        MKSXlib_XCloseDisplay(std::exchange(ui_, nullptr));
    }
}

// Anybody may put a socket where those of servers are.
TEST_F(X11Test, OnlyTheUsersServersAreTriedUnasked) {
    if (geteuid() != 0 || !Xvfb::HideOthers()) {
        GTEST_SKIP() << "only root can play another user";
    }
    constexpr uid_t kNobody = 65534;
    const Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "/tmp/.X11-unix/X5"};
    ASSERT_EQ(bind(listener.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    // Linux notes the listener's credentials at listen, and a client that connects is told those.
    // So the user is changed for this one call, while bind still runs as root.
    ASSERT_EQ(seteuid(kNobody), 0);
    const int listened = listen(listener.Get(), 16);
    // Root again before the result is checked, as a failed assertion leaves the test at once.
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_EQ(listened, 0);
    EXPECT_EQ(XServer_Ask("unix:5", XServerOwner::UserOrRoot), XServerState::Foreign);
    START_OR_SKIP("640x480x24");
    // The dot ends the display's number, so that :1 doesn't match :10 too.
    EXPECT_THAT(XConnection_BuildRenderingDisplayStringList(100),
                testing::Each(testing::StartsWith("unix" + server_->Name() + ".")));
}

TEST_F(X11Test, AGrabbedPointerIsTheGuests) {
    START_OR_SKIP("640x480x24");
    if (!HasProgram("xdotool")) {
        GTEST_SKIP() << "xdotool isn't installed";
    }
    MakeScreen(0, {0, 0}, 200, 100, kBlue);
    DefineWindow(200, 100);
    // The window covers 100, 50 to 300, 150, so this is its middle.
    Run("xdotool mousemove 200 100");

    ASSERT_TRUE(x11MouseBackendOps.grab(false));
    isGrabbed = true;
    Run("xdotool mousemove_relative 1 0 mousemove_relative 5 3 click 1 click 4 click 7");
    const auto sum = [](auto field) {
        int total = 0;
        for (const MKSMouseReport& report : reports) {
            total += report.*field;
        }
        return total;
    };
    EXPECT_EQ(sum(&MKSMouseReport::x), 5);  // the first movement only tells where the pointer is
    EXPECT_EQ(sum(&MKSMouseReport::y), 3);
    // Wheel buttons count when pressed and not when released, so a click is one step. They don't
    // appear among the guest's buttons, where button 1 alone is seen, as bit 0.
    EXPECT_EQ(sum(&MKSMouseReport::wheel), 1);
    EXPECT_EQ(sum(&MKSMouseReport::pan), 1);
    EXPECT_EQ(sum(&MKSMouseReport::buttons), 1);

    // It never gets stuck at the window's edge, and the way back isn't told.
    reports.clear();
    // Without its outer tenth the window spans 120 to 280. The pointer goes from 206 to 236, 266
    // and 296, is put back to 200, and so on; the sum of 360 is more than the window's width. Each
    // step is a Run of its own, so that the pointer is back before the next.
    for (int i = 0; i < 12; i++) {
        Run("xdotool mousemove_relative 30 0");
    }
    EXPECT_EQ(sum(&MKSMouseReport::x), 360);
    DefineWindow(100, 50);  // the guest has changed its screen
    // The first movement after the change finds the new size and may put the pointer into the new
    // middle. It is left out of the count.
    Run("xdotool mousemove_relative 1 0");
    reports.clear();
    for (int i = 0; i < 12; i++) {
        Run("xdotool mousemove_relative 20 0");
    }
    EXPECT_EQ(sum(&MKSMouseReport::x), 240);
    x11MouseBackendOps.ungrab(false);
    isGrabbed = false;

    reports.clear();
    ASSERT_TRUE(x11MouseBackendOps.grab(true));
    isGrabbed = true;
    Run("xdotool mousemove 150 70");
    ASSERT_THAT(reports, Not(IsEmpty()));
    EXPECT_TRUE(reports.back().absolute);
    // Positions are those of the host's desktop; the window's origin isn't taken off.
    EXPECT_EQ(reports.back().x, 150);
    EXPECT_EQ(reports.back().y, 70);
    x11MouseBackendOps.ungrab(false);
}

TEST_F(X11Test, TextGoesBothWays) {
    START_OR_SKIP("640x480x24");
    if (!HasProgram("xclip")) {
        GTEST_SKIP() << "xclip isn't installed";
    }
    MakeScreen(0, {0, 0}, 64, 48, kBlue);
    DefineWindow(64, 48);

    const auto owner = [&] { return MKSXlib_XGetSelectionOwner(ui_, XA_PRIMARY); };
    // Asks the condition once more after the last step, so the result is that of the final state.
    // A patience of 60 is 0.3 seconds.
    const auto await = [](const auto& condition, int patience = kPatience) {
        for (int i = 0; i < patience && !condition(); i++) {
            HandleEvents();
            usleep(5000);
        }
        return condition();
    };
    const auto fromHost = [&](const std::string& make, int patience = kPatience,
                              int timesTaken = 0) {
        // A mark that the guest got no text, which an empty string couldn't tell from empty text.
        hostText = "nothing";
        const Window before = owner();
        // With -loops 0 xclip serves its text until another client takes the selection; with 1 it
        // ends after it has been read once.
        Run(make + " | xclip -i -selection primary -loops " + std::to_string(timesTaken));
        EXPECT_TRUE(await([&] { return owner() != before; }));  // it may return earlier
        MKSX_RequestSelection();
        await([] { return hostText != "nothing"; }, patience);
        return hostText;
    };
    EXPECT_EQ(fromHost("printf 'h\xC3\xBC'"), "h\xC3\xBC");
    // A list of copied files isn't passed on as text. Nothing is to come, so the wait is short;
    // the next line shows that "copy" alone doesn't make a list.
    EXPECT_EQ(fromHost("printf 'copy\\nfile:/tmp/a'", 60), "nothing");
    EXPECT_EQ(fromHost("printf 'copy\\nthis'"), "copy\nthis");
    // More than the server takes at once, and than the guest does. The owner ends when all of it
    // has been taken.
    EXPECT_THAT(fromHost("head -c 5000000 /dev/zero | tr '\\0' x", 2000, 1), SizeIs(65'435));
    // A selection loses its owner when that client ends, so this tells that xclip got rid of all
    // 5,000,000 bytes, though the guest was given 65,435.
    EXPECT_TRUE(await([&] { return owner() == kXNone; }));

    guestText = std::string(65'000, 'g');
    MKSX_SetSelectionOwner();
    EXPECT_TRUE(await([&] { return owner() != kXNone; }));
    // The machine owns the selection now and answers xclip from within Run's loop.
    EXPECT_EQ(Run("xclip -o -selection clipboard"), guestText);
    EXPECT_EQ(Run("xclip -o -selection primary"), guestText);
    EXPECT_THAT(Run("xclip -o -t TARGETS"), HasSubstr("UTF8_STRING"));
    EXPECT_THAT(Run("xclip -o -t image/png"), HasSubstr("not available"));
    guestText.clear();
    // With no guest text the same call gives the selection up.
    MKSX_SetSelectionOwner();
    EXPECT_TRUE(await([&] { return owner() == kXNone; }));
}

}  // namespace
