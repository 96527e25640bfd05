// Palettes: the 16 attribute registers, and the 256 colours of the DAC.
#include "firmware/vga/video.h"

namespace {

constexpr uint8_t kAttributeMode = 0x10;
constexpr uint8_t kAttributeOverscan = 0x11;
constexpr uint8_t kAttributeColorSelect = 0x14;
constexpr uint8_t kPaletteEntries = 16;

constexpr uint8_t kDark = 0x15;  // of 63
constexpr uint8_t kHalf = 0x2A;

struct Color {
    uint8_t red, green, blue;
};

void WriteColor(Color color) {
    constexpr uint16_t kRedShare = 77, kGreenShare = 151, kBlueShare = 28;  // of 256
    if ((ReadData(BDA_VIDEO_FLAGS) & VIDEO_FLAG_GREY) != 0) {
        const uint8_t grey =
            (color.red * kRedShare + color.green * kGreenShare + color.blue * kBlueShare) >> 8;
        color = {grey, grey, grey};
    }
    Out8(PORT_DAC_DATA, color.red);
    Out8(PORT_DAC_DATA, color.green);
    Out8(PORT_DAC_DATA, color.blue);
}

Color ReadColor() {
    const uint8_t red = In8(PORT_DAC_DATA);
    const uint8_t green = In8(PORT_DAC_DATA);
    return {red, green, In8(PORT_DAC_DATA)};
}

// ---- The colours that modes start with ---------------------------------------------------------

uint8_t Sum(uint8_t value, uint8_t halfBit, uint8_t darkBit) {
    return ((value & halfBit) != 0 ? kHalf : 0) + ((value & darkBit) != 0 ? kDark : 0);
}

Color GetEGAColor(uint8_t i) { return {Sum(i, 4, 0x20), Sum(i, 2, 0x10), Sum(i, 1, 0x08)}; }

// The lighter half is eight entries further in modes with 256 colours, else 16. Dark yellow is
// brown.
Color GetCGAColor(uint8_t i, uint8_t lightBit) {
    constexpr uint8_t kBrown = 6;
    if ((i & (lightBit | 7)) == kBrown) {
        return {kHalf, kDark, 0};
    }
    return {Sum(i, 4, lightBit), Sum(i, 2, lightBit), Sum(i, 1, lightBit)};
}

Color GetGrey(uint8_t i) {
    const uint8_t level = Sum(i, 0x08, 0x10);
    return {level, level, level};
}

ROM_CONSTANT uint8_t kGreys[16] = {0x00, 0x05, 0x08, 0x0B, 0x0E, 0x11, 0x14, 0x18,
                                   0x1C, 0x20, 0x24, 0x28, 0x2D, 0x32, 0x38, 0x3F};

// Nine circles of 24 hues: three intensities of three saturations. A circle's components take these
// five levels.
ROM_CONSTANT uint8_t kLevels[9][5] = {
    {0x00, 0x10, 0x1F, 0x2F, 0x3F}, {0x1F, 0x27, 0x2F, 0x37, 0x3F}, {0x2D, 0x31, 0x36, 0x3A, 0x3F},
    {0x00, 0x07, 0x0E, 0x15, 0x1C}, {0x0E, 0x11, 0x15, 0x18, 0x1C}, {0x14, 0x16, 0x18, 0x1A, 0x1C},
    {0x00, 0x04, 0x08, 0x0C, 0x10}, {0x08, 0x0A, 0x0C, 0x0E, 0x10}, {0x0B, 0x0C, 0x0D, 0x0F, 0x10},
};
constexpr uint8_t kHues = 24;

// A component rises for four hues, stays for eight, falls for four, and stays again.
uint8_t GetLevel(uint8_t circle, uint8_t hue) {
    const uint8_t place = hue % kHues;
    const uint8_t level = place < 4 ? place : place <= 12 ? 4 : place < 16 ? 16 - place : 0;
    return Rom(kLevels[circle][level]);
}

Color Get256Color(uint8_t i) {
    constexpr uint8_t kFirstGrey = 16, kFirstHue = 32, kFirstBlack = 248;
    if (i < kFirstGrey) {
        return GetCGAColor(i, 0x08);
    }
    if (i < kFirstHue) {
        const uint8_t grey = Rom(kGreys[i - kFirstGrey]);
        return {grey, grey, grey};
    }
    if (i >= kFirstBlack) {
        return {};
    }
    const uint8_t circle = (i - kFirstHue) / kHues;
    const uint8_t hue = (i - kFirstHue) % kHues;
    return {GetLevel(circle, hue), GetLevel(circle, hue + 16), GetLevel(circle, hue + 8)};
}

// ---- AH = 10h ----------------------------------------------------------------------------------

void SetAllRegisters(FarPointer from) {
    for (uint8_t i = 0; i < kPaletteEntries; i++) {
        SetAttribute(i, Read<uint8_t>(from + i));
    }
    SetAttribute(kAttributeOverscan, Read<uint8_t>(from + kPaletteEntries));
}

void GetAllRegisters(FarPointer to) {
    for (uint8_t i = 0; i < kPaletteEntries; i++) {
        Write(to + i, GetAttribute(i));
    }
    Write(to + kPaletteEntries, GetAttribute(kAttributeOverscan));
}

void SetColorBlock(const Frame& frame) {
    FarPointer from = {frame.d.x, frame.es};
    Out8(PORT_DAC_WRITE, frame.b.l);
    for (uint16_t i = 0; i < frame.c.x; i++, from = from + 3) {
        WriteColor({Read<uint8_t>(from), Read<uint8_t>(from + 1), Read<uint8_t>(from + 2)});
    }
}

void GetColorBlock(const Frame& frame) {
    FarPointer to = {frame.d.x, frame.es};
    Out8(PORT_DAC_READ, frame.b.l);
    for (uint16_t i = 0; i < frame.c.x; i++, to = to + 3) {
        const Color color = ReadColor();
        Write(to, color.red);
        Write(to + 1, color.green);
        Write(to + 2, color.blue);
    }
}

void SumToGrey(uint8_t first, uint16_t count) {
    const uint8_t flags = ReadData(BDA_VIDEO_FLAGS);
    WriteData<uint8_t>(BDA_VIDEO_FLAGS, flags | VIDEO_FLAG_GREY);
    for (uint16_t i = 0; i < count; i++) {
        Out8(PORT_DAC_READ, first + i);
        const Color color = ReadColor();
        Out8(PORT_DAC_WRITE, first + i);
        WriteColor(color);
    }
    WriteData(BDA_VIDEO_FLAGS, flags);
}

// The attribute controller shows 4 pages of 64 colours, or 16 of 16.
constexpr uint8_t kSmallPages = 0x80;  // of its mode

void SelectColorPage(const Frame& frame) {
    const uint8_t mode = GetAttribute(kAttributeMode);
    if (frame.b.l == 0) {
        SetAttribute(kAttributeMode, frame.b.h != 0 ? mode | kSmallPages : mode & ~kSmallPages);
    } else {
        SetAttribute(kAttributeColorSelect,
                     (mode & kSmallPages) != 0 ? frame.b.h & 0xF : frame.b.h << 2 & 0xF);
    }
}

void GetColorPage(Frame* frame) {
    const bool isSmall = (GetAttribute(kAttributeMode) & kSmallPages) != 0;
    const uint8_t select = GetAttribute(kAttributeColorSelect);
    frame->b.l = isSmall;
    frame->b.h = isSmall ? select : select >> 2;
}

}  // namespace

void LoadColors(uint8_t colors) {
    const uint16_t count = colors == VIDEO_COLORS_256 ? 256 : 64;
    Out8(PORT_DAC_WRITE, 0);
    for (uint16_t i = 0; i < count; i++) {
        const auto entry = static_cast<uint8_t>(i);
        WriteColor(colors == VIDEO_COLORS_256    ? Get256Color(entry)
                   : colors == VIDEO_COLORS_GREY ? GetGrey(entry)
                   : colors == VIDEO_COLORS_16   ? GetCGAColor(entry, 0x10)
                                                 : GetEGAColor(entry));
    }
}

void ServeCGAPalette(Frame* frame) {
    constexpr uint8_t kSetBorder = 0;
    constexpr uint8_t kLight = 0x10;
    uint8_t palette = ReadData(BDA_CGA_PALETTE);
    if (frame->b.h == kSetBorder) {
        constexpr uint8_t kLightBit = 0x08;
        const uint8_t color = (frame->b.l & 0x7) | ((frame->b.l & kLightBit) != 0 ? kLight : 0);
        palette = (palette & ~0x1F) | (frame->b.l & 0x1F);
        SetAttribute(kAttributeOverscan, color);
        if (!IsText(CurrentMode().kind)) {
            SetAttribute(0, color);
        }
    } else {
        // Green, red and brown, or cyan, magenta and white.
        constexpr uint8_t kSecondPalette = 0x20;
        const bool isSecond = (frame->b.l & 1) != 0;
        palette = (palette & ~kSecondPalette) | (isSecond ? kSecondPalette : 0);
        for (uint8_t i = 1; i < 4; i++) {
            SetAttribute(i, kLight | 2 * i | isSecond);
        }
    }
    WriteData(BDA_CGA_PALETTE, palette);
}

void ServePalette(Frame* frame) {
    enum Function : uint8_t {
        SET_REGISTER = 0x00,
        SET_OVERSCAN = 0x01,
        SET_ALL = 0x02,
        SELECT_BLINKING = 0x03,
        GET_REGISTER = 0x07,
        GET_OVERSCAN = 0x08,
        GET_ALL = 0x09,
        SET_COLOR = 0x10,
        SET_COLORS = 0x12,
        SELECT_COLOR_PAGE = 0x13,
        GET_COLOR = 0x15,
        GET_COLORS = 0x17,
        SET_MASK = 0x18,
        GET_MASK = 0x19,
        GET_COLOR_PAGE = 0x1A,
        SUM_TO_GREY = 0x1B,
    };
    switch (frame->a.l) {
        case SET_REGISTER:
            return SetAttribute(frame->b.l & 0x1F, frame->b.h);
        case SET_OVERSCAN:
            return SetAttribute(kAttributeOverscan, frame->b.h);
        case SET_ALL:
            return SetAllRegisters({frame->d.x, frame->es});
        case SELECT_BLINKING: {
            constexpr uint8_t kBlink = 0x08;
            const uint8_t mode = GetAttribute(kAttributeMode);
            return SetAttribute(kAttributeMode, frame->b.l != 0 ? mode | kBlink : mode & ~kBlink);
        }
        case GET_REGISTER:
            frame->b.h = GetAttribute(frame->b.l & 0x1F);
            return;
        case GET_OVERSCAN:
            frame->b.h = GetAttribute(kAttributeOverscan);
            return;
        case GET_ALL:
            return GetAllRegisters({frame->d.x, frame->es});
        case SET_COLOR:
            Out8(PORT_DAC_WRITE, frame->b.l);
            return WriteColor({frame->d.h, frame->c.h, frame->c.l});
        case SET_COLORS:
            return SetColorBlock(*frame);
        case SELECT_COLOR_PAGE:
            return SelectColorPage(*frame);
        case GET_COLOR: {
            Out8(PORT_DAC_READ, frame->b.l);
            const Color color = ReadColor();
            frame->d.h = color.red;
            frame->c.h = color.green;
            frame->c.l = color.blue;
            return;
        }
        case GET_COLORS:
            return GetColorBlock(*frame);
        case SET_MASK:
            return Out8(PORT_PIXEL_MASK, frame->b.l);
        case GET_MASK:
            frame->b.l = In8(PORT_PIXEL_MASK);
            return;
        case GET_COLOR_PAGE:
            return GetColorPage(frame);
        case SUM_TO_GREY:
            return SumToGrey(frame->b.l, frame->c.x);
    }
}
