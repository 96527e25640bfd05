/*
 * Draws simple characters on a blue screen and checks what the detector logs and how often it
 * reports. The timer and the report are replaced by the definitions below, so that a test decides
 * itself when a second has passed. A test starts with StartBlue, whose full update makes the
 * detector begin reading, then uses Draw to change text and Tick to fire the timer. The counters
 * and the kept callback are globals that the fixture resets for each test.
 */
#include "mks/swb/winBSOD.h"

#include "lib/log/capturedLog.h"
#include "mks/main/mksThread.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/testing/screenTest.h"

using testing::HasSubstr;
using testing::Not;

namespace {

int numReports = 0;
PollCallbackFn timer = nullptr;

}  // namespace

void MKSRole_ReportBSOD() { numReports++; }
bool MKSThread_RunLater(PollCallbackFn callback, void*, int64_t delayUs) {
    // The detector's timer is recognised by its delay; a callback with another delay is accepted
    // but dropped.
    if (delayUs == 1'000'000) {
        timer = callback;
    }
    return true;
}
bool MKSThread_Cancel(PollCallbackFn, void*) { return std::exchange(timer, nullptr) != nullptr; }

namespace {

constexpr uint32_t kBlue = 0x000082;
constexpr uint32_t kWhite = 0xFFFFFF;
constexpr uint32_t kRed = 0xFF0000;

class WinBSODTest : public ScreenTest {
  protected:
    // Runs after ScreenTest's constructor, so whatever was logged while powering on is dropped as
    // well.
    WinBSODTest() {
        numReports = 0;
        timer = nullptr;
        capturedLog.clear();
    }
    ~WinBSODTest() override { SWBScreen_DestroyAll(); }

    void Update(const miBox& box) {
        SWBScreenComp_AddDamage(0, box);
        SWBScreenComp_Compose();
        // Must lie between adding and clearing the damage, because the detector reads which parts
        // were drawn from it.
        WinBSOD_Update(0);
        SWBScreenComp_ClearDamage();
    }
    void Fill(uint32_t x, uint32_t y, uint32_t width, uint32_t height, uint32_t color) {
        mksRenderOps.active.FillRect({surface_, 0, 0}, color, {x, y, width, height});
    }
    // Characters that are easily drawn, from the column and row on.
    void Draw(uint32_t column, uint32_t row, const std::string& text) {
        // Computed before the loop, which advances `column`. Draw(2, 3, "|-.|") gives the box {16,
        // 42, 48, 56}.
        const miBox box = {static_cast<int32_t>(column * 8), static_cast<int32_t>(row * 14),
                           static_cast<int32_t>((column + text.size()) * 8),
                           static_cast<int32_t>(row * 14 + 14)};
        for (const char character : text) {
            const uint32_t x = column++ * 8;
            const uint32_t y = row * 14;
            switch (character) {
                case '.':
                    Fill(x + 2, y + 8, 2, 2, kWhite);
                    break;
                case '-':
                    Fill(x + 1, y + 6, 6, 1, kWhite);
                    break;
                case '|':
                    Fill(x + 3, y, 1, 12, kWhite);
                    break;
            }
        }
        Update(box);
    }
    void StartBlue() {
        surface_ = MakeScreen(0, {0, 0}, 640, 480, kBlue);
        Update({0, 0, 640, 480});
    }
    // The pointer is cleared before the call, because the callback may arm the timer again and
    // that must not be overwritten. A timer has to be armed.
    static void Tick() { std::exchange(timer, nullptr)(nullptr); }

    uint32_t surface_ = 0;
};

TEST_F(WinBSODTest, TextThatStaysIsReportedOnce) {
    StartBlue();
    Draw(2, 3, "|-.|");
    EXPECT_THAT(capturedLog, HasSubstr("WinBSOD: ( 3) '  |-.|    "));
    Tick();
    Draw(10, 33, "--");
    EXPECT_THAT(capturedLog, HasSubstr("WinBSOD: (33) '          --    "));
    Tick();
    EXPECT_EQ(numReports, 0);
    Tick();
    EXPECT_EQ(numReports, 1);
    // New text after the report, and then the loss of the screen, must not lead to a second one.
    Draw(0, 5, ".");
    SWBScreen_DestroyAll();
    EXPECT_EQ(numReports, 1);
}

TEST_F(WinBSODTest, OtherScreensAreLeftAlone) {
    StartBlue();
    // This pixel lies in column 2 of row 1, which the update below covers.
    Fill(20, 20, 1, 1, kRed);
    Update({0, 14, 80, 28});  // back to waiting for a whole picture
    Draw(2, 3, "|");
    EXPECT_THAT(capturedLog, Not(HasSubstr("WinBSOD")));
    Fill(20, 20, 1, 1, kBlue);
    Update({0, 0, 640, 480});
    Draw(4, 3, "|");
    // Column 2 is still blank although a character was drawn there: the full update only restarts
    // the reading and isn't read itself.
    EXPECT_THAT(capturedLog, HasSubstr("WinBSOD: ( 3) '    |"));
    Fill(20, 20, 1, 1, kRed);
    Update({0, 14, 80, 28});  // and now it is given up, with a report of what was there
    EXPECT_EQ(numReports, 1);
    Update({0, 0, 640, 480});
    capturedLog.clear();
    Draw(6, 3, "|");
    EXPECT_THAT(capturedLog, Not(HasSubstr("WinBSOD")));

    // A single screen of another size isn't followed, so neither the full update nor the text is
    // read.
    SWBScreen_DestroyAll();
    surface_ = MakeScreen(0, {0, 0}, 1024, 768, kBlue);
    Update({0, 0, 1024, 768});
    Draw(2, 3, "|");
    EXPECT_THAT(capturedLog, Not(HasSubstr("WinBSOD")));
}

}  // namespace
