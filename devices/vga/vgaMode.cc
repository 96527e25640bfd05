/*
 * Computes from the raw registers how the picture is laid out, and finds the place on the screen
 * that shows a given byte. `VGAMode_Describe` settles the kind first, since the size of a cell,
 * the panning and the treatment of the lines depend on it, and each later step reads fields that
 * an earlier one has set. When there is nothing to show it returns an empty mode, with a width of
 * 0. `VGAMode_Find` reverses the addressing, and falls back on the whole screen where a byte may
 * show more than once.
 */
#include "devices/vga/vgaMode.h"

namespace {

constexpr uint8_t kScanLineMask = 0x1F;
constexpr uint8_t kPresetBytesMask = 0x60;
constexpr int kPresetBytesShift = 5;
constexpr uint32_t kMaxWidth = 2048;
constexpr uint16_t kNoSplit = UINT16_MAX;

uint32_t Bit(uint32_t value, int from, int to) { return (value >> from & 1) << to; }

// Vertical positions have ten bits, the upper two of which are elsewhere.
uint32_t GetDisplayLines(const VGARegisters& r) {
    const uint8_t overflow = r.crtc[VGA_CRTC_OVERFLOW];
    // The register holds the last line, hence the 1: 0x8F with overflow bit 1 set is 0x18F + 1 =
    // 400 lines.
    const uint32_t lines =
        (r.crtc[VGA_CRTC_V_DISPLAY_END] | Bit(overflow, 1, 8) | Bit(overflow, 6, 9)) + 1;
    return (r.crtc[VGA_CRTC_MODE] & VGA_CRTC_MODE_HALF_LINES) != 0 ? 2 * lines : lines;
}
uint32_t GetLineCompare(const VGARegisters& r) {
    return r.crtc[VGA_CRTC_LINE_COMPARE] | Bit(r.crtc[VGA_CRTC_OVERFLOW], 4, 8) |
           Bit(r.crtc[VGA_CRTC_MAX_SCAN_LINE], 6, 9);
}

uint16_t GetPair(const VGARegisters& r, VGACRTCRegister high) {
    // The high half's register comes directly before the low half's.
    return static_cast<uint16_t>(r.crtc[high] << 8 | r.crtc[high + 1]);
}

VGAModeKind GetKind(const VGARegisters& r) {
    // The order decides: without sync nothing else matters, text ignores the graphics bits, and
    // 256 colours win over interleaving.
    if ((r.crtc[VGA_CRTC_MODE] & VGA_CRTC_MODE_SYNC) == 0) {
        return VGA_MODE_OFF;
    }
    if ((r.gr[VGA_GR_MISC] & VGA_GR_MISC_GRAPHICS) == 0) {
        return VGA_MODE_TEXT;
    }
    if ((r.at[VGA_AT_MODE] & VGA_AT_MODE_256) != 0) {
        return VGA_MODE_256_COLORS;
    }
    return (r.gr[VGA_GR_MODE] & VGA_GR_MODE_INTERLEAVED) != 0 ? VGA_MODE_4_COLORS : VGA_MODE_PLANAR;
}

// Panning counts dots. With nine of them to a character, 8 stands for none.
uint32_t GetPanning(const VGARegisters& r, const VGAMode& mode, uint32_t dots) {
    const uint32_t value = r.at[VGA_AT_PANNING] & 0xF;
    if (mode.kind == VGA_MODE_256_COLORS) {
        // A pixel takes two steps of the register here: 6 moves the picture by 3 pixels.
        return value / 2 % 4;
    }
    // With nine dots 8 gives 0, 0 gives 1 and 7 gives 8. The result stays below the cell's width,
    // on which VGAPainter::Draw relies.
    return (dots == 9 ? (value + 1) % 9 : value % 8) << mode.dotShift;
}

// Low resolutions of the VGA have large dots. Where these are square they are drawn small, and the
// viewer may enlarge them.
void ArrangeLines(const VGARegisters& r, bool wideDots, uint32_t lines, VGAMode* mode) {
    const uint8_t maxScanLine = r.crtc[VGA_CRTC_MAX_SCAN_LINE];
    uint32_t rowLines = (maxScanLine & kScanLineMask) + 1;
    const bool doubled = (maxScanLine & VGA_CRTC_MAX_SCAN_LINE_DOUBLE) != 0;
    uint32_t shrink = 0;
    if (mode->kind != VGA_MODE_TEXT && wideDots) {
        if (doubled) {
            shrink = 1;
        } else if (rowLines % 2 == 0 && mode->rowBits == 0) {
            // Without row bits both lines of a pair show the same bytes, so one can go: 400 lines
            // in rows of 2 become 200 in rows of 1. With row bits the scan line is part of the
            // address, and halving would lose data.
            shrink = 1;
            rowLines /= 2;
        }
    }
    // Doubling that hasn't been shrunk away is drawn, by repeating each line.
    mode->lineShift = doubled && shrink == 0 ? 1 : 0;
    mode->cellHeight = static_cast<uint8_t>(rowLines << mode->lineShift);
    mode->height = static_cast<uint16_t>(lines >> shrink);
    // The compare value is the last line above the split. It shrinks with the picture.
    const uint32_t split = (GetLineCompare(r) + 1) >> shrink;
    mode->split = split < mode->height ? static_cast<uint16_t>(split) : kNoSplit;
}

void PlaceCursor(const VGARegisters& r, VGAMode* mode) {
    const uint8_t first = r.crtc[VGA_CRTC_CURSOR_START];
    mode->cursorFirst = first & kScanLineMask;
    mode->cursorLast = r.crtc[VGA_CRTC_CURSOR_END] & kScanLineMask;
    // A cursor that starts below its end isn't shown.
    mode->cursorShown =
        (first & VGA_CRTC_CURSOR_START_OFF) == 0 && mode->cursorFirst <= mode->cursorLast;
    mode->cursor = GetPair(r, VGA_CRTC_CURSOR_HIGH);
}

}  // namespace

VGAMode VGAMode_Describe(const VGARegisters& r) {
    VGAMode mode = {};
    mode.kind = GetKind(r);
    const uint8_t clocking = r.seq[VGA_SEQ_CLOCKING];
    const uint32_t columns = r.crtc[VGA_CRTC_H_DISPLAY_END] + 1;
    const bool halfClock = (clocking & VGA_SEQ_CLOCKING_HALF) != 0;
    uint32_t dots = 8;
    if (mode.kind == VGA_MODE_TEXT) {
        dots = (clocking & VGA_SEQ_CLOCKING_8_DOTS) != 0 ? 8 : 9;
        mode.dotShift = halfClock ? 1 : 0;
        PlaceCursor(r, &mode);
    } else if (mode.kind == VGA_MODE_256_COLORS) {
        // A column is one byte of each plane, thus four pixels.
        dots = 4;
    }
    mode.cellWidth = static_cast<uint8_t>(dots << mode.dotShift);
    if (mode.kind == VGA_MODE_OFF || columns * mode.cellWidth > kMaxWidth) {
        return {};
    }
    mode.columns = static_cast<uint16_t>(columns);
    mode.width = static_cast<uint16_t>(columns * mode.cellWidth);
    // A blank mode keeps its size, so the screen stays defined and is painted black.
    mode.blank = (clocking & VGA_SEQ_CLOCKING_SCREEN_OFF) != 0 || r.atPELAccessDisable == 0;

    const uint8_t control = r.crtc[VGA_CRTC_MODE];
    if ((r.crtc[VGA_CRTC_UNDERLINE] & VGA_CRTC_UNDERLINE_DWORD) != 0) {
        mode.addressShift = 2;
    } else if ((control & VGA_CRTC_MODE_BYTE) == 0) {
        mode.addressShift = 1;
    }
    // These bits are inverted: a clear one lets the scan line replace an address bit. ArrangeLines
    // needs them, so they are set before it.
    mode.rowBits = ~control & (VGA_CRTC_MODE_NOT_ROW_0 | VGA_CRTC_MODE_NOT_ROW_1);
    ArrangeLines(r, halfClock || mode.kind == VGA_MODE_256_COLORS, GetDisplayLines(r), &mode);

    // A single line is halved to none.
    if (mode.height == 0) {
        return {};
    }

    const uint8_t preset = r.crtc[VGA_CRTC_PRESET_ROW];
    mode.presetRow =
        static_cast<uint8_t>(((preset & kScanLineMask) << mode.lineShift) % mode.cellHeight);
    // Rounded up to count rows that show in part: 400 lines with a preset of 4 and cells of 16
    // make 26 rows.
    mode.rows = static_cast<uint16_t>((mode.height + mode.presetRow + mode.cellHeight - 1) /
                                      mode.cellHeight);
    mode.start = static_cast<uint16_t>(GetPair(r, VGA_CRTC_START_HIGH) +
                                       ((preset & kPresetBytesMask) >> kPresetBytesShift));
    mode.lineOffset = static_cast<uint16_t>(2 * r.crtc[VGA_CRTC_OFFSET]);
    mode.panning = static_cast<uint8_t>(GetPanning(r, mode, dots));
    mode.splitPanning = (r.at[VGA_AT_MODE] & VGA_AT_MODE_PANNING) != 0 ? 0 : mode.panning;
    return mode;
}

VGARect VGAMode_Find(const VGAMode& mode, uint16_t offset) {
    // Below a split, and where rows overlap, a byte is shown in several places.
    if (mode.split != kNoSplit || mode.lineOffset < mode.columns) {
        return VGAMode_WholeScreen(mode);
    }
    // Where scan lines replace address bits, the rows repeat in what lies below these.
    const uint32_t mask = (mode.rowBits & 1) != 0 ? 0x1FFF : mode.rowBits != 0 ? 0x3FFF : 0xFFFF;
    // The mask also handles wrapping past the end. With start 0, a shift of 1 and 80 characters a
    // row, offset 0x142 is character 161: row 2, column 1.
    const uint32_t distance =
        ((offset - (uint32_t{mode.start} << mode.addressShift)) & mask) >> mode.addressShift;
    // The check above also keeps this from dividing by zero, as there is at least one column.
    const uint32_t row = distance / mode.lineOffset;
    const uint32_t column = distance % mode.lineOffset;
    const uint32_t shown = mode.columns + (mode.panning != 0 ? 1 : 0);
    if (row >= mode.rows || column >= shown) {
        return {};
    }
    // Panned characters straddle two columns. Of 80 columns, character 80 shows only in column 79.
    const auto left = static_cast<uint16_t>(column - (mode.panning != 0 && column != 0 ? 1 : 0));
    return {left, static_cast<uint16_t>(row),
            static_cast<uint16_t>(std::min<uint32_t>(column + 1, mode.columns)),
            static_cast<uint16_t>(row + 1)};
}
