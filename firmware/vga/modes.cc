// Setting modes, and the fonts of text and graphics modes.
#include "firmware/vga/video.h"

namespace {

constexpr uint8_t kScreenOff = 0x20;  // of the sequencer's clocking mode
constexpr uint16_t kTextLines = 400;

// Null for numbers that no mode has.
const VideoMode* FindMode(uint8_t number) {
    // Without colours, as a composite screen shows them, modes are the same on this one.
    const uint8_t same = number == 0 || number == 2 ? number + 1 : number == 5 ? 4 : number;
    for (const VideoMode& mode : kVideoModes) {
        if (Rom(mode.number) == same) {
            return &mode;
        }
    }
    return nullptr;
}

const uint8_t* FindFont(uint8_t height) {
    return height == 8 ? videoFont8 : height == 14 ? videoFont14 : videoFont16;
}

// ---- Fonts in plane 2 --------------------------------------------------------------------------

struct Setting {
    uint16_t port;
    uint8_t index;
    uint8_t value;
};
ROM_CONSTANT Setting kFontAccess[] = {
    {PORT_SEQUENCER, 2, 0x04}, {PORT_SEQUENCER, 4, 0x07}, {PORT_GRAPHICS, 4, 0x02},
    {PORT_GRAPHICS, 5, 0x00},  {PORT_GRAPHICS, 6, 0x04},
};

struct Font {
    FarPointer glyphs;
    uint8_t height;
    uint16_t first;  // character
    uint16_t count;
};

void LoadFont(const Font& font, uint8_t block) {
    constexpr uint16_t kGlyphBytes = 32;
    uint8_t saved[Count(kFontAccess)];
    for (uint16_t i = 0; i < Count(kFontAccess); i++) {
        const Setting setting = Rom(kFontAccess[i]);
        saved[i] = GetRegister(setting.port, setting.index);
        SetRegister(setting.port, setting.index, setting.value);
    }
    // Blocks 0 to 3 are 16 KiB apart, 4 to 7 lie between them.
    const uint16_t start = (block & 3) * 0x4000 + (block >> 2 & 1) * 0x2000;
    for (uint16_t i = 0; i < font.count; i++) {
        const auto offset = static_cast<uint16_t>(start + (font.first + i) * kGlyphBytes);
        Copy({offset, 0xA000}, font.glyphs + i * font.height, font.height);
    }
    for (uint16_t i = 0; i < Count(kFontAccess); i++) {
        const Setting setting = Rom(kFontAccess[i]);
        SetRegister(setting.port, setting.index, saved[i]);
    }
}

// A text screen gets as many rows as fit.
void SetCharacterHeight(uint8_t height) {
    const uint16_t crtc = CRTCPort();
    const uint8_t rows = kTextLines / height;
    const uint16_t lastLine = rows * height - 1;
    constexpr uint8_t kHeightMask = 0x1F;
    SetRegister(crtc, 0x09, (GetRegister(crtc, 0x09) & ~kHeightMask) | (height - 1));
    SetRegister(crtc, 0x12, static_cast<uint8_t>(lastLine));
    WriteData<uint8_t>(BDA_LAST_ROW, rows - 1);
    WriteData<uint16_t>(BDA_CHARACTER_HEIGHT, height);
    WriteData<uint16_t>(BDA_PAGE_BYTES, (rows * ReadData(BDA_COLUMNS) * 2 + 0x100 + 0xFF) & 0xFF00);
    SetCursorShape(height - 2, height - 1);
}

// ---- Registers ---------------------------------------------------------------------------------

void ProgramChip(const VideoMode& mode) {
    const uint16_t crtc = CRTCPort();
    SetRegister(PORT_SEQUENCER, 1, mode.sequencer[0] | kScreenOff);
    SetRegister(PORT_SEQUENCER, 0, 1);
    Out8(PORT_MISC_OUTPUT, mode.miscOutput);
    for (uint8_t i = 1; i < Count(mode.sequencer); i++) {
        SetRegister(PORT_SEQUENCER, i + 1, mode.sequencer[i]);
    }
    SetRegister(PORT_SEQUENCER, 0, 3);
    SetRegister(crtc, 0x11, 0);  // takes the protection off
    for (uint8_t i = 0; i < Count(mode.crtc); i++) {
        SetRegister(crtc, i, mode.crtc[i]);
    }
    for (uint8_t i = 0; i < Count(mode.graphics); i++) {
        SetRegister(PORT_GRAPHICS, i, mode.graphics[i]);
    }
    In8(crtc + kStatusFromCRTC);
    for (uint8_t i = 0; i < Count(mode.attribute); i++) {
        Out8(PORT_ATTRIBUTE, i);
        Out8(PORT_ATTRIBUTE, mode.attribute[i]);
    }
    Out8(PORT_ATTRIBUTE, 0x14);  // colour select
    Out8(PORT_ATTRIBUTE, 0);
    Out8(PORT_ATTRIBUTE, kAttributeShowScreen);
    Out8(PORT_PIXEL_MASK, 0xFF);
}

void DescribeMode(const VideoMode& mode, uint8_t number, bool keepsMemory) {
    constexpr uint8_t kEmulatedCGAMode = 0x29;
    Fill({BDA_CURSORS, 0}, 0, 8);
    WriteData(BDA_MODE, number);
    WriteData<uint16_t>(BDA_COLUMNS, mode.columns);
    WriteData(BDA_PAGE_BYTES, mode.pageBytes);
    WriteData<uint16_t>(BDA_PAGE_START, 0);
    WriteData<uint8_t>(BDA_PAGE, 0);
    WriteData(BDA_CGA_MODE, kEmulatedCGAMode);
    WriteData<uint8_t>(BDA_LAST_ROW, mode.rows - 1);
    WriteData<uint16_t>(BDA_CHARACTER_HEIGHT, mode.characterHeight);
    const uint8_t control = ReadData(BDA_VIDEO_CONTROL) & ~VIDEO_CONTROL_KEEP_MEMORY;
    WriteData<uint8_t>(BDA_VIDEO_CONTROL, control | (keepsMemory ? VIDEO_CONTROL_KEEP_MEMORY : 0));
}

void ClearMemory(const VideoMode& mode) {
    constexpr uint16_t kBlank = 0x0720;
    constexpr uint16_t kHalfWindow = 0x4000;  // words in 32 KiB
    Fill({0, mode.segment}, IsText(mode.kind) ? kBlank : 0, kHalfWindow);
    if (mode.segment == 0xA000) {
        Fill({0x8000, mode.segment}, 0, kHalfWindow);
    }
}

}  // namespace

void SetAttribute(uint8_t index, uint8_t value) {
    In8(CRTCPort() + kStatusFromCRTC);
    Out8(PORT_ATTRIBUTE, index);
    Out8(PORT_ATTRIBUTE, value);
    Out8(PORT_ATTRIBUTE, kAttributeShowScreen);
}

uint8_t GetAttribute(uint8_t index) {
    In8(CRTCPort() + kStatusFromCRTC);
    Out8(PORT_ATTRIBUTE, index);
    const uint8_t value = In8(PORT_ATTRIBUTE_READ);
    In8(CRTCPort() + kStatusFromCRTC);
    Out8(PORT_ATTRIBUTE, kAttributeShowScreen);
    return value;
}

VideoMode CurrentMode() {
    const VideoMode* const mode = FindMode(ReadData(BDA_MODE));
    return Rom(mode != nullptr ? *mode : *FindMode(3));
}

bool SetMode(uint8_t number, bool keepsMemory) {
    constexpr uint8_t kColorScreen = 0x01;
    const VideoMode* const found = FindMode(number);
    if (found == nullptr) {
        return false;
    }
    LeaveVBEMode();
    const VideoMode mode = Rom(*found);
    WriteData<uint16_t>(BDA_CRTC_PORT,
                        (mode.miscOutput & kColorScreen) != 0 ? PORT_CRTC : PORT_CRTC_MONO);
    ProgramChip(mode);
    DescribeMode(mode, number, keepsMemory);
    if ((ReadData(BDA_VIDEO_FLAGS) & VIDEO_FLAG_KEEP_COLORS) == 0) {
        LoadColors(mode.colors);
    }
    const uint8_t* const font = FindFont(mode.characterHeight);
    WriteVector(VECTOR_FONT, RomPointer(font));
    if (!keepsMemory) {
        ClearMemory(mode);
    }
    if (IsText(mode.kind)) {
        LoadFont({RomPointer(font), mode.characterHeight, 0, 256}, 0);
        SetCursorShape(mode.characterHeight - 3, mode.characterHeight - 2);
    }
    SetRegister(PORT_SEQUENCER, 1, mode.sequencer[0]);
    return true;
}

// ---- AH = 11h ----------------------------------------------------------------------------------

namespace {

enum FontFunction : uint8_t {
    LOAD_USER = 0x00,  // + 0x10: and fit the screen to the font
    LOAD_8X14 = 0x01,
    LOAD_8X8 = 0x02,
    SELECT_BLOCKS = 0x03,
    LOAD_8X16 = 0x04,
    FIT_SCREEN = 0x10,
    SET_UPPER_FONT = 0x20,
    USE_USER = 0x21,
    USE_8X14 = 0x22,
    USE_8X8 = 0x23,
    USE_8X16 = 0x24,
    GET_INFORMATION = 0x30,
};

// 14, 8 and 16 lines, as the functions' numbers follow one another.
uint8_t HeightOf(uint8_t function) {
    const uint8_t number = function & 0xF;
    return number == LOAD_8X14 || function == USE_8X14 ? 14
           : number == LOAD_8X8 || function == USE_8X8 ? 8
                                                       : 16;
}

void LoadTextFont(const Frame& frame, uint8_t function) {
    const uint8_t which = function & 0xF;
    if (which == SELECT_BLOCKS) {
        SetRegister(PORT_SEQUENCER, 3, frame.b.l);
        return;
    }
    Font font = {{frame.bp.x, frame.es}, frame.b.h, frame.d.x, frame.c.x};
    if (which != LOAD_USER) {
        const uint8_t height = HeightOf(which);
        font = {RomPointer(FindFont(height)), height, 0, 256};
    }
    if (font.height == 0 || font.height > 32) {
        return;
    }
    LoadFont(font, frame.b.l);
    if ((function & FIT_SCREEN) != 0) {
        SetCharacterHeight(font.height);
    }
}

void UseGraphicsFont(const Frame& frame, uint8_t function) {
    uint8_t height = HeightOf(function);
    if (function == USE_USER) {
        height = frame.c.l;
        WriteVector(VECTOR_FONT, {frame.bp.x, frame.es});
    } else {
        WriteVector(VECTOR_FONT, RomPointer(FindFont(height)));
    }
    const uint8_t rows = frame.b.l == 0   ? frame.d.l
                         : frame.b.l == 1 ? 14
                         : frame.b.l == 3 ? 43
                                          : 25;
    WriteData<uint8_t>(BDA_LAST_ROW, rows - 1);
    WriteData<uint16_t>(BDA_CHARACTER_HEIGHT, height);
}

void GetFontInformation(Frame* frame) {
    enum Which : uint8_t {
        UPPER_VECTOR,
        FONT_VECTOR,
        FONT_8X14,
        FONT_8X8,
        FONT_8X8_UPPER,
        FONT_9X14,
        FONT_8X16,
        FONT_9X16,
    };
    // The fonts of nine dots list only characters that differ: none, which a zero says.
    static ROM_CONSTANT uint8_t kNoCharacters = 0;
    FarPointer font = RomPointer(&kNoCharacters);
    switch (frame->b.h) {
        case UPPER_VECTOR:
            font = ReadVector(VECTOR_UPPER_FONT);
            break;
        case FONT_VECTOR:
            font = ReadVector(VECTOR_FONT);
            break;
        case FONT_8X14:
            font = RomPointer(videoFont14);
            break;
        case FONT_8X8:
            font = RomPointer(videoFont8);
            break;
        case FONT_8X8_UPPER:
            font = RomPointer(videoFont8) + 128 * 8;
            break;
        case FONT_8X16:
            font = RomPointer(videoFont16);
            break;
    }
    frame->es = font.segment;
    frame->bp.x = font.offset;
    frame->c.x = ReadData<uint16_t>(BDA_CHARACTER_HEIGHT);
    frame->d.l = ReadData(BDA_LAST_ROW);
}

}  // namespace

void ServeFonts(Frame* frame) {
    const uint8_t function = frame->a.l;
    if (function == GET_INFORMATION) {
        GetFontInformation(frame);
    } else if (function == SET_UPPER_FONT) {
        WriteVector(VECTOR_UPPER_FONT, {frame->bp.x, frame->es});
    } else if (function >= USE_USER && function <= USE_8X16) {
        UseGraphicsFont(*frame, function);
    } else if (function < SET_UPPER_FONT && (function & 0xF) <= LOAD_8X16) {
        LoadTextFont(*frame, function);
    }
}
