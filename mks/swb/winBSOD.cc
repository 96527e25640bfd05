// A stop screen is a single screen of 640 x 480 pixels with text in white on dark blue. Each cell's
// pixels are hashed and looked up among the characters of its font. When the text hasn't changed
// for a second, the guest has stopped.
#include "mks/swb/winBSOD.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksThread.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbScreenComp.h"

namespace {

constexpr uint32_t kWidth = 640;
constexpr uint32_t kHeight = 480;
constexpr int32_t kCellWidth = 8;
constexpr int32_t kCellHeight = 14;
constexpr size_t kGlyphHeight = 13;
constexpr int32_t kColumns = kWidth / kCellWidth;
// 480 / 14 is 34, which leaves the lowest 4 lines of the screen (476 to 479) outside of any row.
// Within a row, 13 of the 14 lines are hashed.
constexpr int32_t kRows = kHeight / kCellHeight;
constexpr int64_t kQuietUs = 1'000'000;

// The top byte of a pixel may hold anything in a format without alpha. ReadCell sets it in each
// pixel, and these colours have it set too, so that a plain comparison works.
constexpr uint32_t kAlpha = 0xFF000000;
constexpr uint32_t kForeground = kAlpha | 0xFFFFFF;
constexpr uint32_t kBackground = kAlpha | 0x000082;
constexpr uint32_t kBlack = kAlpha;  // what isn't drawn yet

struct Glyph {
    uint32_t crc;
    char character;
};
constexpr Glyph kGlyphs[] = {
#define GLYPH(crc, character) {crc, character},
#include "mks/swb/winBSODGlyphs.inc"
#undef GLYPH
};

enum class State {
    Idle,       // there is no such screen
    Watching,   // until all of it has been drawn
    Capturing,  // reads what is drawn from then on
};

// The default is an empty range: left is greater than right, so the first box simply replaces both
// through min and max, and ReadRow's loop doesn't run for a row without damage.
struct DirtyRow {
    int32_t left = INT32_MAX;  // pixels
    int32_t right = 0;
};

// Under the MKS lock.
struct Detector {
    State state = State::Idle;
    int32_t screenId = SWB_NO_SCREEN;
    // Stays true until a foreign colour is met for the first time, which is forgiven; the second
    // time ends the reading of this screen.
    bool isFirstCapture = true;
    std::array<DirtyRow, kRows> dirty;
    std::array<std::string, kRows> text;

    bool hasText = false;  // that isn't reported
    bool isReported = false;
    bool isQuiet = false;  // no text has changed since the timer's last tick
    bool isTimerArmed = false;

    explicit Detector(int32_t screen = SWB_NO_SCREEN)
        : state(screen == SWB_NO_SCREEN ? State::Idle : State::Watching), screenId(screen) {
        // Each row is filled to its full 80 columns, so that ReadRow can write a character at any
        // column by index.
        text.fill(std::string(kColumns, ' '));
    }
};
Detector detector;

// ---- Report ------------------------------------------------------------------------------------

void OnTimer(void*);

// Reports at most once for each Detector, and not at all without text. The flag is set only when
// there is text, so an early call doesn't use up the report.
void Report() {
    if (detector.hasText && !std::exchange(detector.isReported, true)) {
        MKSRole_ReportBSOD();
    }
}

void ArmTimer() {
    if (!detector.isTimerArmed && !detector.isReported) {
        // Keeps what the call returned: if the timer couldn't be started, the next change of text
        // tries again.
        detector.isTimerArmed = MKSThread_RunLater(OnTimer, nullptr, kQuietUs);
    }
}

void OnTimer(void*) {
    const MKSLockScope lock;
    // A tick may already be waiting for the lock when Follow cancels the timer. The new Detector
    // has no armed timer, so such a tick ends here.
    if (!std::exchange(detector.isTimerArmed, false)) {
        return;
    }
    // The first tick after a change just sets the flag, and the next one reports if nothing has
    // cleared it since. Text that last changed 0.9 s after the timer was armed is marked at 1 s
    // and reported at 2 s, so the report comes one to two seconds after the last change.
    if (std::exchange(detector.isQuiet, true)) {
        Report();
    }
    ArmTimer();
}

// Follows another screen, or none.
void Follow(int32_t screenId) {
    // Must come before the Detector is replaced, which discards the text. A stop screen that goes
    // away before its second quiet tick is still reported this way.
    Report();
    if (detector.isTimerArmed) {
        MKSThread_Cancel(OnTimer, nullptr);
    }
    detector = Detector(screenId);
    MKSFrame_SetWatching(MKSFrameWatcher::TextScreen, screenId != SWB_NO_SCREEN);
}

// ---- Reading -----------------------------------------------------------------------------------

// A character; 0 for what isn't one. Nothing when the cell has a colour that no stop screen has.
std::optional<char> ReadCell(const MKSRenderImageMap& map, int32_t x, int32_t y) {
    // One byte for each line, with the leftmost pixel in bit 0. A line with its foreground in
    // columns 1 to 6 gives 0x7E.
    std::array<uint8_t, kGlyphHeight> rows{};
    for (size_t row = 0; row < kGlyphHeight; row++) {
        const auto* const pixels = reinterpret_cast<const uint32_t*>(
                                       map.data + (static_cast<size_t>(y) + row) * map.rowPitch) +
                                   x;
        for (int32_t column = 0; column < kCellWidth; column++) {
            const uint32_t pixel = pixels[column] | kAlpha;
            // One black pixel means that the cell isn't finished, so it gives no character and its
            // remaining pixels aren't looked at.
            if (pixel == kBlack) {
                return '\0';
            }
            if (pixel != kForeground && pixel != kBackground) {
                return std::nullopt;
            }
            rows[row] |= static_cast<uint8_t>((pixel == kForeground) << column);
        }
    }
    const uint32_t crc = Util_Crc32(rows.data(), rows.size());
    const auto* const glyph = std::find_if(std::begin(kGlyphs), std::end(kGlyphs),
                                           [crc](const Glyph& each) { return each.crc == crc; });
    return glyph == std::end(kGlyphs) ? '\0' : glyph->character;
}

// False when this isn't a stop screen.
bool ReadRow(const MKSRenderImageMap& map, int32_t row, const DirtyRow& dirty) {
    std::string& text = detector.text[static_cast<size_t>(row)];
    const std::string before = text;
    for (int32_t column = dirty.left / kCellWidth; column < dirty.right / kCellWidth; column++) {
        const std::optional<char> character = ReadCell(map, column * kCellWidth, row * kCellHeight);
        if (!character) {
            return false;
        }
        // Unfinished cells and unknown shapes keep the character read there before, so they don't
        // count as a change of text.
        if (*character != '\0') {
            text[static_cast<size_t>(column)] = *character;
        }
    }
    // Drawing the same text again neither logs nor restarts the wait; only a real change clears
    // isQuiet.
    if (text != before) {
        detector.hasText = true;
        detector.isQuiet = false;
        ArmTimer();
        Log("WinBSOD: (%2d) '%s'\n", row, text.c_str());
    }
    return true;
}

bool ReadDirtyRows() {
    const uint32_t surface = SWBScreenComp_GetPresentSurface(detector.screenId);
    // Without a surface nothing speaks against a stop screen. The dirty rows stay marked and are
    // read with the next damage.
    if (surface == MKS_RENDER_NO_ID) {
        return true;
    }
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_READ, &map);
    // ReadCell doesn't check bounds, so a surface smaller than the screen must be refused here.
    // The image is unmapped below in either case.
    bool isStopScreen = map.extent.width >= kWidth && map.extent.height >= kHeight;
    for (int32_t row = 0; row < kRows && isStopScreen; row++) {
        // Taking the range out leaves the row empty, so that it isn't read again until it is drawn
        // again.
        const DirtyRow dirty = std::exchange(detector.dirty[static_cast<size_t>(row)], {});
        isStopScreen = ReadRow(map, row, dirty);
    }
    mksRenderOps.active.UnmapImage(&map);
    return isStopScreen;
}

// True when something is to be read.
bool MarkDirty(const miBox& box) {
    const int32_t first = box.y1 / kCellHeight;
    const int32_t end = std::min((box.y2 + kCellHeight - 1) / kCellHeight, kRows);
    for (int32_t row = first; row < end; row++) {
        DirtyRow& dirty = detector.dirty[static_cast<size_t>(row)];
        dirty.left = std::min(dirty.left, box.x1);
        dirty.right = std::max(dirty.right, box.x2);
    }
    return first < end;
}

// A screen may have been defined before power-on. The empty screen passed here doesn't matter,
// since the function looks at the list of screens instead.
void PowerOn() { WinBSOD_ScreenChanged({}, SWB_SCREEN_DEFINED); }
void PowerOff() { Follow(SWB_NO_SCREEN); }

MKS_MODULE_ROW(18, "TextScreen", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

void WinBSOD_ScreenChanged(const SWBScreen&, uint32_t changes) {
    if (!(changes & (SWB_SCREEN_DEFINED | SWB_SCREEN_DESTROYED | SWB_SCREEN_RESIZED))) {
        return;
    }
    uint32_t cursor = 0;
    const SWBScreen* const screen = SWBScreen_Count() == 1 ? SWBScreen_IterNext(&cursor) : nullptr;
    const bool fits = screen != nullptr && screen->width == kWidth && screen->height == kHeight;
    const int32_t wanted = fits ? screen->id : SWB_NO_SCREEN;
    // Compares ids, so a change that leaves the followed screen suitable keeps its text and timer.
    // A second screen makes `wanted` SWB_NO_SCREEN, which ends the watch and reports any text.
    if (wanted != detector.screenId) {
        Follow(wanted);
    }
}

void WinBSOD_Update(int32_t screenId) {
    if (detector.state == State::Idle || screenId != detector.screenId) {
        return;
    }
    const miBox screen = {0, 0, kWidth, kHeight};
    bool isDirty = false;
    for (const miBox& box : miRegionBoxes(SWBScreenComp_GetDamage(screenId))) {
        miBox part;
        if (!Rect_Intersect(&part, box, screen)) {
            continue;
        }
        if (detector.state == State::Capturing) {
            isDirty |= MarkDirty(part);
        } else if (part.x2 == screen.x2 && part.y2 == screen.y2) {
            detector.state = State::Capturing;
        }
    }
    if (!isDirty || ReadDirtyRows()) {
        return;
    }
    if (std::exchange(detector.isFirstCapture, false)) {
        detector.state = State::Watching;
        detector.dirty.fill({});
    } else {
        // Follow replaces the Detector, so the id is kept across it. With the id put back and the
        // state Idle, updates are ignored, and WinBSOD_ScreenChanged doesn't take up the same
        // screen again.
        const int32_t id = detector.screenId;
        Follow(SWB_NO_SCREEN);
        detector.screenId = id;  // until the screen changes
    }
}
