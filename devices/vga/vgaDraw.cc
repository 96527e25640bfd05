/*
 * Turns the VGA's planes and registers into 8-bit pixels and the palettes that give them colour.
 * `Update` copies the state and, for text, can rebuild the glyph table from plane 2; the drawing
 * works on that copy, so `Update` has to come first. `SetBlinkPhase` then fixes which half of the
 * blinking is drawn. `Draw` clips the area to a box of pixels, finds the characters and the scan
 * line behind each pixel row, draws them into a scratch row, and copies that out with the panning
 * skipped.
 */
#include "devices/vga/vgaDraw.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/misc/pageIn.h"

namespace {

// Pixel 16 of the attribute palette stays black.
constexpr uint8_t kBlack = 16;
// The largest picture that the chip's clocks could put on a screen. Only text goes beyond.
constexpr uint32_t kMaxGraphicsWidth = 740;
constexpr uint32_t kMaxGraphicsHeight = 480;

constexpr uint8_t kAttributeBlink = 0x80;
// With two different fonts this bit picks the glyph set. With one, both sets are equal and it is
// the fourth bit of the foreground colour.
constexpr uint8_t kAttributeFont = 0x08;
constexpr uint16_t kNinthDot = 0x8000;
constexpr uint8_t kScanLineMask = 0x1F;

// Eight pixels with the bits of a byte, the highest first.
constexpr std::array<uint64_t, 256> MakeExpansion() {
    std::array<uint64_t, 256> expansion = {};
    for (uint32_t byte = 0; byte < 256; byte++) {
        for (int pixel = 0; pixel < 8; pixel++) {
            // Bit 7 goes to the lowest byte, which memcpy puts leftmost on a little-endian host:
            // 0x81 becomes 0x0100000000000001.
            expansion[byte] |= uint64_t{byte >> (7 - pixel) & 1} << 8 * pixel;
        }
    }
    return expansion;
}
constexpr std::array<uint64_t, 256> kExpansion = MakeExpansion();

// Where the font register's selection of three bits begins in plane 2.
uint32_t GetFontOffset(uint32_t low, uint32_t high) { return low * 0x4000 + high * 0x2000; }

struct FontOffsets {
    uint32_t withoutBit3;
    uint32_t withBit3;
};
FontOffsets GetFontOffsets(const VGARegisters& r) {
    // Bits 0, 1 and 4 select the first font; 2, 3 and 5 the second. A value of 0x04 gives the
    // offsets 0 and 0x4000. The largest is 3 * 0x4000 + 0x2000 = 0xE000, so the 0x2000 bytes of a
    // font still end within a plane of 64 KB.
    const uint32_t value = r.seq[VGA_SEQ_FONTS];
    return {GetFontOffset(value & 3, value >> 4 & 1),
            GetFontOffset(value >> 2 & 3, value >> 5 & 1)};
}

}  // namespace

// What a pixel row shows.
struct VGAPainter::Line {
    // A count of characters, not an address. It may pass 16 bits; VGAMode_GetOffset wraps it.
    uint32_t firstCharacter;
    // Within the character, with doubled lines already folded into one.
    uint32_t scanLine;
    uint32_t panning;
};

VGAPainter::VGAPainter()
    : memory_(static_cast<uint8_t*>(Util_CallocOrPanic(kVGAPlanes, kVGAPlaneBytes))) {
    PageIn_ForWriting(memory_.get(), kVGAMemoryBytes);
}

void VGAPainter::Update(const VGAMode& mode, const VGARegisters& registers, const uint8_t* memory,
                        bool fonts) {
    constexpr uint32_t kTextPlanes = 2;
    mode_ = mode;
    registers_ = registers;
    const bool isText = mode.kind == VGA_MODE_TEXT;
    // Text is drawn from planes 0 and 1, characters and attributes. The font in plane 2 is read
    // only to build the glyphs, so the other planes are copied only when these may have changed.
    memcpy(memory_.get(), memory, (isText && !fonts ? kTextPlanes : kVGAPlanes) * kVGAPlaneBytes);
    // This reads the copies of registers and memory, so it has to follow both.
    if (isText && fonts) {
        UpdateGlyphs();
    }
}

void VGAPainter::UpdateGlyphs() {
    constexpr uint32_t kFirstLineCharacter = 0xC0;
    constexpr uint32_t kLastLineCharacter = 0xDF;
    // Line-drawing characters repeat their eighth dot in the ninth, so that lines join across
    // cells. A row of 0xFF in character 0xC4 becomes 0x80FF; in a letter it stays 0x00FF and
    // leaves a gap.
    const bool joins = (registers_.at[VGA_AT_MODE] & VGA_AT_MODE_LINE_GRAPHICS) != 0;
    const FontOffsets offsets = GetFontOffsets(registers_);
    for (size_t set = 0; set < glyphs_.size(); set++) {
        const uint8_t* const font = memory_.get() + 2 * kVGAPlaneBytes +
                                    (set == 0 ? offsets.withoutBit3 : offsets.withBit3);
        for (uint32_t i = 0; i < glyphs_[set].size(); i++) {
            const uint32_t character = i / kGlyphLines;
            const bool isLine = joins && character >= kFirstLineCharacter &&
                                character <= kLastLineCharacter && (font[i] & 1) != 0;
            glyphs_[set][i] = font[i] | (isLine ? kNinthDot : 0);
        }
    }
}

// ---- Blinking ----------------------------------------------------------------------------------

bool VGAPainter::SetBlinkPhase(bool isEnabled, bool isOn) {
    // Compared before the new phase is stored. While blinking is disabled the phase shows nowhere,
    // so a change of it alone doesn't count.
    const bool changes = mode_.kind == VGA_MODE_TEXT &&
                         (isEnabled != blinkEnabled_ || (isEnabled && isOn != blinkOn_));
    blinkEnabled_ = isEnabled;
    blinkOn_ = isOn;
    return changes;
}

bool VGAPainter::IsBlinking(uint8_t attribute) const {
    return blinkEnabled_ && (registers_.at[VGA_AT_MODE] & VGA_AT_MODE_BLINK) != 0 &&
           (attribute & kAttributeBlink) != 0;
}

VGACursor VGAPainter::GetCursor() const {
    if (mode_.kind != VGA_MODE_TEXT || mode_.cursorShown == 0) {
        return {};
    }
    // The place is found from the byte in memory, so a cursor outside the picture gives an empty
    // area. The scan lines belong to the result so that a new shape counts as a change, too.
    return {VGAMode_Find(mode_, VGAMode_GetOffset(mode_, mode_.cursor, 0)), mode_.cursorFirst,
            mode_.cursorLast};
}

VGARect VGAPainter::FindBlinking() const {
    // In graphics modes GetCursor gives an empty area, and that is the result.
    VGARect area = GetCursor().area;
    if (mode_.kind != VGA_MODE_TEXT) {
        return area;
    }
    const uint8_t* const attributes = memory_.get() + kVGAPlaneBytes;
    for (uint16_t row = 0; row < mode_.rows; row++) {
        for (uint16_t column = 0; column < mode_.columns; column++) {
            const uint32_t character = mode_.start + row * mode_.lineOffset + column;
            if (IsBlinking(attributes[VGAMode_GetOffset(mode_, character, 0)])) {
                area.Add({column, row, static_cast<uint16_t>(column + 1),
                          static_cast<uint16_t>(row + 1)});
            }
        }
    }
    return area;
}

// ---- Drawing -----------------------------------------------------------------------------------

VGAPainter::Line VGAPainter::FindLine(uint32_t y) const {
    const bool isBelowSplit = y >= mode_.split;
    const uint32_t from = isBelowSplit ? y - mode_.split : y + mode_.presetRow;
    const uint32_t row = from / mode_.cellHeight;
    return {(isBelowSplit ? 0u : mode_.start) + row * mode_.lineOffset,
            (from % mode_.cellHeight) >> mode_.lineShift,
            isBelowSplit ? mode_.splitPanning : mode_.panning};
}

void VGAPainter::DrawTextLine(const Line& line, uint32_t left, uint32_t right, uint8_t* out) const {
    const FontOffsets fonts = GetFontOffsets(registers_);
    const bool hasTwoFonts = fonts.withoutBit3 != fonts.withBit3;
    const uint8_t planes = registers_.at[VGA_AT_PLANE_ENABLE] & 0xF;
    // Bit 3 can't choose a font and a colour at once. Planes that aren't enabled drop out of both
    // colours.
    const uint8_t foregroundMask = (hasTwoFonts ? 0x7 : 0xF) & planes;
    const bool bit7Blinks = blinkEnabled_ && (registers_.at[VGA_AT_MODE] & VGA_AT_MODE_BLINK) != 0;
    // While bit 7 means blinking, eight background colours remain; otherwise there are sixteen.
    const uint8_t backgroundMask = (bit7Blinks ? 0x7 : 0xF) & planes;
    const bool isMono = (registers_.at[VGA_AT_MODE] & VGA_AT_MODE_MONO) != 0;
    const bool isUnderline =
        isMono && line.scanLine == (registers_.crtc[VGA_CRTC_UNDERLINE] & kScanLineMask);
    // With blinking disabled the cursor is shown all the time.
    const bool hasCursor = mode_.cursorShown != 0 && (!blinkEnabled_ || blinkOn_) &&
                           line.scanLine >= mode_.cursorFirst && line.scanLine <= mode_.cursorLast;
    const uint32_t dots = uint32_t{mode_.cellWidth} >> mode_.dotShift;
    for (uint32_t column = left; column < right; column++) {
        // Cut to 16 bits, like the cursor's position that it is compared with.
        const auto character = static_cast<uint16_t>(line.firstCharacter + column);
        const uint16_t offset = VGAMode_GetOffset(mode_, character, 0);
        const uint8_t code = memory_[offset];
        const uint8_t attribute = memory_[kVGAPlaneBytes + offset];
        uint32_t glyph =
            glyphs_[(attribute & kAttributeFont) != 0][code * kGlyphLines + line.scanLine];
        // In the off phase only the background is left. The cursor and the underline come after
        // this, so they still show on a character that has blinked away.
        if (IsBlinking(attribute) && !blinkOn_) {
            glyph = 0;
        }
        if ((hasCursor && character == mode_.cursor) || (isUnderline && (attribute & 7) == 1)) {
            glyph = kNinthDot | 0xFF;
        }
        const uint8_t foreground = attribute & foregroundMask;
        const uint8_t background = attribute >> 4 & backgroundMask;
        // The ninth dot follows the eighth.
        const uint32_t shown = (glyph & 0xFF) << 1 | (glyph & kNinthDot) >> 15;
        for (uint32_t dot = 0; dot < dots; dot++) {
            // Dot 0 reads bit 8, the glyph's leftmost; dot 8 reads bit 0, the ninth dot, which
            // cells of eight dots don't reach.
            const uint8_t color = (shown >> (8 - dot) & 1) != 0 ? foreground : background;
            *out++ = color;
            if (mode_.dotShift != 0) {
                *out++ = color;
            }
        }
    }
}

void VGAPainter::DrawGraphicsLine(const Line& line, uint32_t left, uint32_t right,
                                  uint8_t* out) const {
    const uint8_t* const memory = memory_.get();
    const uint32_t enabled = registers_.at[VGA_AT_PLANE_ENABLE] & 0xF;
    // Repeats the four enable bits in each of the eight pixels' bytes.
    const uint64_t mask = enabled * 0x0101010101010101;
    for (uint32_t column = left; column < right; column++, out += mode_.cellWidth) {
        const uint16_t offset =
            VGAMode_GetOffset(mode_, line.firstCharacter + column, line.scanLine);
        uint8_t planes[kVGAPlanes];
        for (uint32_t plane = 0; plane < kVGAPlanes; plane++) {
            planes[plane] = memory[plane * kVGAPlaneBytes + offset];
        }
        if (mode_.kind == VGA_MODE_256_COLORS) {
            // The four planes hold four neighbouring pixels, a byte each, which is just the width
            // of a cell here.
            memcpy(out, planes, sizeof planes);
        } else if (mode_.kind == VGA_MODE_PLANAR) {
            // Each plane gives one bit of a pixel: with 0x80 in planes 0 and 2 and nothing in the
            // others, the first pixel is 5.
            const uint64_t pixels = (kExpansion[planes[0]] | kExpansion[planes[1]] << 1 |
                                     kExpansion[planes[2]] << 2 | kExpansion[planes[3]] << 3) &
                                    mask;
            memcpy(out, &pixels, sizeof pixels);
        } else {
            // Planes 0 and 1 have four pixels each; 2 and 3 add the upper half of their colours.
            for (uint32_t pixel = 0; pixel < 8; pixel++) {
                const uint32_t plane = pixel / 4;
                // The leftmost pixel is in the top two bits: 0x1B in plane 0, with plane 2 empty,
                // gives 0, 1, 2, 3.
                const uint32_t shift = 6 - 2 * (pixel % 4);
                out[pixel] = static_cast<uint8_t>(
                    ((planes[plane] >> shift & 3) | (planes[plane + 2] >> shift & 3) << 2) &
                    enabled);
            }
        }
    }
}

miBox VGAPainter::GetBox(const VGARect& area) const {
    const bool isText = mode_.kind == VGA_MODE_TEXT;
    const int32_t width = isText ? mode_.width : std::min<int32_t>(mode_.width, kMaxGraphicsWidth);
    const int32_t height =
        isText ? mode_.height : std::min<int32_t>(mode_.height, kMaxGraphicsHeight);
    return {area.left * mode_.cellWidth, std::max(area.top * mode_.cellHeight - mode_.presetRow, 0),
            std::min(area.right * mode_.cellWidth, width),
            std::min(area.bottom * mode_.cellHeight, height)};
}

void VGAPainter::Draw(const VGARect& area, uint8_t* pixels, uint32_t pitch) const {
    const miBox box = GetBox(area);
    if (Rect_IsEmpty(box)) {
        return;
    }
    const size_t width = box.x2 - box.x1;
    // One character more than is shown, for panning.
    std::vector<uint8_t> characters((area.right - area.left + 1u) * mode_.cellWidth);
    for (int32_t y = box.y1; y < box.y2; y++) {
        uint8_t* const row = pixels + size_t{pitch} * y + box.x1;
        // Entry 16 is black because a blank mode uses the attribute palette, which fills only the
        // first 16 entries.
        if (mode_.blank != 0) {
            memset(row, kBlack, width);
            continue;
        }
        const Line line = FindLine(y);
        const uint32_t end = area.right + (line.panning != 0 ? 1u : 0u);
        if (mode_.kind == VGA_MODE_TEXT) {
            DrawTextLine(line, area.left, end, characters.data());
        } else {
            DrawGraphicsLine(line, area.left, end, characters.data());
        }
        // Panning is less than a cell, so the extra character suffices: 80 cells of 8 with a
        // panning of 3 copy bytes 3 to 642 of 648.
        memcpy(row, characters.data() + line.panning, width);
    }
}

// ---- Colours -----------------------------------------------------------------------------------

bool VGAPainter::UsesDACPalette() const {
    // A blank picture is drawn in entry 16, which in the DAC could be any colour.
    return mode_.kind == VGA_MODE_256_COLORS && mode_.blank == 0;
}

uint32_t VGAPainter::GetColor(uint32_t entry, bool truncate) const {
    constexpr int kKeptBits[] = {5, 6, 5};  // of 8, on a screen with 16 bits a pixel
    const uint8_t* const components = registers_.pel[entry & registers_.pixelMask];
    uint32_t color = 0;
    for (int i = 0; i < 3; i++) {
        const uint32_t value = components[i] & 0x3Fu;
        // Repeating the top bits makes 0x3F a full 0xFF. 0x20 becomes 0x82, or 0x80 when
        // truncated.
        uint32_t byte = value << 2 | value >> 4;
        if (truncate) {
            byte &= 0xFFu << (8 - kKeptBits[i]);
        }
        color = color << 8 | (byte & 0xFF);
    }
    return color;
}

VGAPalette VGAPainter::GetDACPalette(bool truncate) const {
    VGAPalette palette;
    for (uint32_t i = 0; i < kVGAColors; i++) {
        palette[i] = GetColor(i, truncate);
    }
    return palette;
}

VGAPalette VGAPainter::GetAttributePalette(bool truncate) const {
    const uint32_t select = registers_.at[VGA_AT_COLOR_SELECT];
    const bool replaces = (registers_.at[VGA_AT_MODE] & VGA_AT_MODE_P54) != 0;
    VGAPalette palette = {};
    for (uint32_t i = 0; i < kBlack; i++) {
        const uint32_t entry = registers_.at[VGA_AT_PALETTE + i];
        // The registers give six bits of the DAC's index, and the colour select the upper two, or
        // the upper four if it replaces bits 4 and 5. A select of 5 and an entry of 0x3A give
        // 0x7A, or 0x5A with replacement.
        palette[i] = GetColor(
            replaces ? (select & 0xF) << 4 | (entry & 0xF) : (select & 0xC) << 4 | (entry & 0x3F),
            truncate);
    }
    return palette;
}
