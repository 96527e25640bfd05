// The VGA on the machine's screen, drawn by the real renderer. The test stands in for the monitor.
#include "devices/svga/svga.h"
#include "devices/vga/vga.h"
#include "devices/vga/vgaInt.h"
#include "devices/vga/vgaMode.h"
#include "firmware/vga/modeTable.h"
#include "lib/poll/poll.h"
#include "mks/swb/testing/screenTest.h"
#include "qev/main/host/ptsc.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Ticks of one phase, on the scale of `now`; it goes into the shared record as blinkPeriod.
constexpr uint64_t kBlinkPeriod = 1000;
uint64_t now;
int numRefreshes;
std::vector<uint32_t> displayModes;
PollCallbackFn handOver;

}  // namespace

uint64_t PTSC_Get() { return now; }
void MonitorAction_PostMsg(int, uint16_t, const void*, size_t, bool) { numRefreshes++; }
void MKSFrame_Request() {}
void SVGA_SVGAUserLock() {}
void SVGA_SVGAUserUnlock() {}
void SVGA_SetDisplayMode(uint32_t enable) { displayModes.push_back(enable); }
// Keeps the callback but doesn't run it, whatever the delay. A test calls VGA_HandOver itself when
// the time is to have come.
PollStatus Poll_CallbackRTime(PollCallbackFn callback, void*, int64_t, bool, MXUserRecLock*) {
    handOver = callback;
    return PollSuccess;
}
// True only if a callback was still waiting, which this call then forgets.
bool Poll_CallbackRemoveRTime(PollCallbackFn, void*, bool) {
    return std::exchange(handOver, nullptr) != nullptr;
}

namespace {

constexpr uint32_t kBlack = 0x000000;
constexpr uint32_t kWhite = 0xFFFFFF;
constexpr uint32_t kBlue = 0x0000FF;

class VGAScreen : public ScreenTest {
  protected:
    VGAScreen() : memory_(kVGAMemoryBytes) {
        MX_Setup();
        // This is 1999, the last tick of the second period: a single now++ reaches 2000 and with
        // it the next phase.
        now = 2 * kBlinkPeriod - 1;  // what blinks is shown
        numRefreshes = 0;
        displayModes.clear();
        MX_InitLock(&shared_.userLock, 1290);
        shared_.blinkPeriod = kBlinkPeriod;
        shared_.blinkEnabled = 1;
        // The screen works on the fixture's own record and memory. The destructor therefore powers
        // it off and clears these pointers before the members go away.
        vgaUser = {.shared = &shared_, .memory = memory_.data()};
        VGAScreenPowerOn();
        SetMode(3);
        // Makes 'x' a solid block: plane 2 has 32 bytes for a character, one for each scan line.
        memset(&memory_[2 * kVGAPlaneBytes + 'x' * 32], 0xFF, 32);
    }
    ~VGAScreen() override {
        VGAScreenPowerOff();
        MX_DestroyLock(&shared_.userLock);
        vgaUser = {};
        MX_Teardown();
    }

    void SetMode(uint8_t number) {
        const VideoMode& mode = *std::ranges::find(kVideoModes, number, &VideoMode::number);
        VGARegisters& r = shared_.shown;
        // Also zeroes the colours, so whatever isn't set below is black.
        r = {.atPELAccessDisable = 1, .pixelMask = 0xFF};
        // The table leaves out the reset register, so its first entry belongs to register 1.
        std::ranges::copy(mode.sequencer, r.seq + 1);
        std::ranges::copy(mode.crtc, r.crtc);
        std::ranges::copy(mode.attribute, r.at);
        std::ranges::copy(mode.graphics, r.gr);
        // A visible cursor would blink and add its cell to the damage that the tests expect.
        r.crtc[VGA_CRTC_CURSOR_START] = VGA_CRTC_CURSOR_START_OFF;
        std::ranges::fill(r.pel[7], 0x3F);
        r.pel[1][2] = 0x3F;
        // Has to follow the last change of a register, as the mode is derived from them, the
        // cursor included.
        shared_.mode = VGAMode_Describe(r);
        shared_.sizeChanged = shared_.redrawAll = 1;
    }
    // Does the monitor's part for a character in row 0: stores it and its attribute at the same
    // even offset of planes 0 and 1, and marks the cell as dirty.
    void Type(uint16_t column, char character, uint8_t attribute) {
        memory_[2 * column] = static_cast<uint8_t>(character);
        memory_[kVGAPlaneBytes + 2 * column] = attribute;
        const auto end = static_cast<uint16_t>(column + 1);
        shared_.dirty.Add({column, 0, end, 1});
    }

    // What the adapter's thread does for a request. Returns what has changed on the screen.
    std::vector<miBox> Show() {
        VGA_ModeChanged();
        VGA_PrepareFrame();
        SWBScreenComp_Compose();
        const std::vector<miBox> damage = Boxes(SWBScreenComp_GetDamage(0));
        // Without this, the next call would report the old boxes again.
        SWBScreenComp_ClearDamage();
        return damage;
    }
    static uint32_t Pixel(uint32_t x, uint32_t y) {
        return GetPixel(SWBScreenComp_GetPresentSurface(0), x, y);
    }

    VGAShared shared_ = {};
    std::vector<uint8_t> memory_;
};

TEST_F(VGAScreen, DrawsWhatHasChanged) {
    shared_.updating = 1;
    EXPECT_THAT(Show(), ElementsAre(miBox{0, 0, 720, 400}));
    EXPECT_EQ(shared_.updating, 0);
    EXPECT_EQ(Pixel(9, 0), kBlack);

    // Colour 7 on colour 1, in the cell from x = 9 to 17. The font fills eight dots; the ninth, at
    // x = 17, keeps the background.
    Type(1, 'x', 0x17);
    EXPECT_THAT(Show(), ElementsAre(miBox{9, 0, 18, 16}));
    EXPECT_EQ(Pixel(9, 0), kWhite);
    EXPECT_EQ(Pixel(17, 15), kBlue);
    EXPECT_THAT(Show(), IsEmpty());

    SetMode(0x13);
    EXPECT_THAT(Show(), ElementsAre(miBox{0, 0, 320, 200}));
    EXPECT_EQ(SWBScreen_Get(0)->width, 320u);
}

TEST_F(VGAScreen, DrawsBlinkingPartsInEachPhase) {
    Show();
    // Bit 7 of 0x97 makes the character blink; the rest is 7 on 1 as before.
    Type(2, 'x', 0x97);
    Show();
    EXPECT_EQ(Pixel(18, 0), kWhite);
    now++;
    EXPECT_THAT(Show(), ElementsAre(miBox{18, 0, 27, 16}));
    EXPECT_EQ(Pixel(18, 0), kBlue);
    now++;
    EXPECT_THAT(Show(), IsEmpty());
}

TEST_F(VGAScreen, FollowsItsCursor) {
    Show();
    const auto moveCursor = [this](uint16_t place) {
        shared_.mode.cursor = place;
        shared_.mode.cursorShown = 1;
        shared_.mode.cursorLast = 15;
    };
    // Nothing is marked as dirty here, so the drawing has to notice by itself that the cursor has
    // moved.
    moveCursor(1);
    EXPECT_THAT(Show(), ElementsAre(miBox{9, 0, 18, 16}));
    moveCursor(82);
    // Place 82 is column 2 of row 1. The damage spans the cell that the cursor left and the one it
    // entered.
    EXPECT_THAT(Show(), ElementsAre(miBox{9, 0, 27, 32}));
}

TEST_F(VGAScreen, MakesItsSurfacesAnewForAnotherRenderer) {
    Show();
    VGA_BeforeRendererChange();
    EXPECT_EQ(SWBScreenComp_GetBackingSurface(0), MKS_RENDER_NO_ID);
    VGA_RendererChanged();
    EXPECT_THAT(Show(), ElementsAre(miBox{0, 0, 720, 400}));
    EXPECT_EQ(Pixel(0, 0), kBlack);
}

TEST_F(VGAScreen, LeavesTheScreenToTheAdapter) {
    Show();
    VGA_SetSVGAActive(true);
    EXPECT_EQ(SWBScreen_Get(0), nullptr);
    EXPECT_THAT(Show(), IsEmpty());
    EXPECT_EQ(VGA_TextSnapshot().rows, 0u);

    VGA_SetSVGAActive(false);
    EXPECT_EQ(numRefreshes, 1);
    EXPECT_THAT(Show(), ElementsAre(miBox{0, 0, 720, 400}));
    EXPECT_EQ(VGA_TextSnapshot().rows, 25u);

    // The monitor hears nothing during a stun, but before the machine runs on.
    vgaUser.isStunned = true;
    VGA_SetSVGAActive(true);
    VGA_SetSVGAActive(false);
    // Still the one message from before the stun; the new one is only noted in refreshMissed.
    EXPECT_EQ(numRefreshes, 1);
    EXPECT_TRUE(vgaUser.refreshMissed);
}

TEST_F(VGAScreen, ReturnsOnlyIfTheAdapterStaysOff) {
    EXPECT_TRUE(VGA_ArmHandOver(true));
    // True, as there was something to revoke; the same call below finds nothing and returns false.
    EXPECT_TRUE(VGA_ArmHandOver(false));
    EXPECT_EQ(handOver, nullptr);
    EXPECT_FALSE(VGA_ArmHandOver(false));
    VGA_HandOver();  // requested just before it was revoked
    EXPECT_THAT(displayModes, IsEmpty());

    EXPECT_TRUE(VGA_ArmHandOver(true));
    VGA_HandOver();
    EXPECT_THAT(displayModes, ElementsAre(0));
    EXPECT_FALSE(VGA_ArmHandOver(false));
}

}  // namespace
