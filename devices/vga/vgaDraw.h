// The VGA's memory as pixels.
//
// A painter holds a copy of what the chip works on, so that the guest can go on while it draws. It
// makes pixels of 8 bits, and the colours that they stand for.
#pragma once

#include <array>
#include <cstdint>

#include "devices/vga/vgaMode.h"
#include "lib/misc/allocate.h"
#include "lib/region/rect.h"

using VGAPalette = std::array<uint32_t, kVGAColors>;  // 0x00RRGGBB

struct VGACursor {
    VGARect area;   // empty when it isn't shown
    uint8_t first;  // scan lines
    uint8_t last;

    bool operator==(const VGACursor&) const = default;
};

class VGAPainter {
  public:
    VGAPainter();

    // Takes over what `Draw` and the palettes need. `fonts`: the text's glyphs may have changed.
    void Update(const VGAMode& mode, const VGARegisters& registers, const uint8_t* memory,
                bool fonts);

    const VGAMode& Mode() const { return mode_; }
    // The characters that blink, and the cursor, are drawn in this phase. True if that changes
    // something.
    bool SetBlinkPhase(bool isEnabled, bool isOn);
    // The smallest area that has every blinking character and the cursor.
    VGARect FindBlinking() const;
    VGACursor GetCursor() const;

    // Draws those characters into a picture of the mode's size, in which GetBox finds them.
    void Draw(const VGARect& area, uint8_t* pixels, uint32_t pitch) const;
    miBox GetBox(const VGARect& area) const;

    // Modes with 256 colours show pixels in those of the DAC, all others through the 16 attribute
    // registers.
    bool UsesDACPalette() const;
    VGAPalette GetDACPalette(bool truncate) const;
    VGAPalette GetAttributePalette(bool truncate) const;

  private:
    struct Line;

    void UpdateGlyphs();
    bool IsBlinking(uint8_t attribute) const;
    Line FindLine(uint32_t y) const;
    void DrawTextLine(const Line& line, uint32_t left, uint32_t right, uint8_t* out) const;
    void DrawGraphicsLine(const Line& line, uint32_t left, uint32_t right, uint8_t* out) const;
    uint32_t GetColor(uint32_t entry, bool truncate) const;

    VGAMode mode_ = {};
    VGARegisters registers_ = {};
    HeapPtr<uint8_t[]> memory_;
    bool blinkEnabled_ = false;
    bool blinkOn_ = false;
    // The dots of each scan line of 256 characters, the leftmost in bit 7; bit 15: the ninth dot is
    // set, too. The first set is that of attributes without bit 3.
    static constexpr uint32_t kGlyphLines = 32;
    std::array<std::array<uint16_t, 256 * kGlyphLines>, 2> glyphs_ = {};
};
