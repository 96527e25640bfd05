// The VGA BIOS (INT 10h), by its parts.
//
//     entry.S       ROM header, vectors, fonts          realMode.h    memory, ports, constants
//     services.cc   which function does what            modeTable.h   the registers of each mode
//     modes.cc      setting modes, text screens' fonts  vbe.cc        the adapter's large modes
//     text.cc       cursor, characters, scrolling       cells.cc      the same in video memory
//     colors.cc     palettes
//
// The state is where every program looks for it, in the BIOS data area.
#pragma once

#include "firmware/vga/modeTable.h"
#include "firmware/vga/realMode.h"

// ---- The BIOS data area ------------------------------------------------------------------------

enum DataArea : uint16_t {
    BDA_EQUIPMENT = 0x410,
    BDA_MODE = 0x449,
    BDA_COLUMNS = 0x44A,
    BDA_PAGE_BYTES = 0x44C,
    BDA_PAGE_START = 0x44E,
    BDA_CURSORS = 0x450,       // column and row on each of 8 pages
    BDA_CURSOR_SHAPE = 0x460,  // last and first line
    BDA_PAGE = 0x462,
    BDA_CRTC_PORT = 0x463,
    BDA_CGA_MODE = 0x465,
    BDA_CGA_PALETTE = 0x466,
    BDA_LAST_ROW = 0x484,
    BDA_CHARACTER_HEIGHT = 0x485,
    BDA_VIDEO_CONTROL = 0x487,  // VideoControl
    BDA_SWITCHES = 0x488,
    BDA_VIDEO_FLAGS = 0x489,  // VideoFlag
    BDA_DISPLAY = 0x48A,      // index of the display combination
};
enum VideoControl : uint8_t {
    VIDEO_CONTROL_NO_CURSOR_EMULATION = 0x01,
    VIDEO_CONTROL_MEMORY_256K = 0x60,
    VIDEO_CONTROL_KEEP_MEMORY = 0x80,
};
enum VideoFlag : uint8_t {
    VIDEO_FLAG_VGA = 0x01,
    VIDEO_FLAG_GREY = 0x02,
    VIDEO_FLAG_KEEP_COLORS = 0x08,
    VIDEO_FLAG_400_LINES = 0x10,
};

template <typename T = uint8_t>
T ReadData(uint16_t offset) {
    return Read<T>({offset, 0});
}
template <typename T>
void WriteData(uint16_t offset, T value) {
    Write<T>({offset, 0}, value);
}

// Interrupt vectors that are no code: the upper half of the 8 x 8 font, and the font of graphics
// modes.
enum FontVector : uint16_t { VECTOR_UPPER_FONT = 0x1F * 4, VECTOR_FONT = 0x43 * 4 };

inline void WriteVector(uint16_t vector, FarPointer target) {
    WriteData(vector, target.offset);
    WriteData<uint16_t>(vector + 2, target.segment);
}
inline FarPointer ReadVector(uint16_t vector) {
    return {ReadData<uint16_t>(vector), ReadData<uint16_t>(vector + 2)};
}

// ---- The chip ----------------------------------------------------------------------------------

enum VideoPort : uint16_t {
    PORT_ATTRIBUTE = 0x3C0,
    PORT_ATTRIBUTE_READ = 0x3C1,
    PORT_MISC_OUTPUT = 0x3C2,
    PORT_ENABLE = 0x3C3,
    PORT_SEQUENCER = 0x3C4,
    PORT_PIXEL_MASK = 0x3C6,
    PORT_DAC_READ = 0x3C7,
    PORT_DAC_WRITE = 0x3C8,
    PORT_DAC_DATA = 0x3C9,
    PORT_MISC_OUTPUT_READ = 0x3CC,
    PORT_GRAPHICS = 0x3CE,
    PORT_CRTC_MONO = 0x3B4,
    PORT_CRTC = 0x3D4,
};
inline constexpr uint16_t kStatusFromCRTC = 6;
inline constexpr uint8_t kAttributeShowScreen = 0x20;

inline void SetRegister(uint16_t port, uint8_t index, uint8_t value) {
    Out16(port, static_cast<uint16_t>(value << 8 | index));
}
inline uint8_t GetRegister(uint16_t port, uint8_t index) {
    Out8(port, index);
    return In8(port + 1);
}
inline uint16_t CRTCPort() { return ReadData<uint16_t>(BDA_CRTC_PORT); }

// The screen stays on.
void SetAttribute(uint8_t index, uint8_t value);
uint8_t GetAttribute(uint8_t index);

// ---- Modes -------------------------------------------------------------------------------------

extern "C" const uint8_t videoFont8[256 * 8], videoFont14[256 * 14], videoFont16[256 * 16];

VideoMode CurrentMode();  // as the table has it
inline bool IsText(uint8_t kind) { return kind == VIDEO_TEXT; }
// False for a number that isn't in the table.
bool SetMode(uint8_t number, bool keepsMemory);
// AH = 11h.
void ServeFonts(Frame* frame);

// ---- Cells -------------------------------------------------------------------------------------

// The screen as characters, in every mode.
struct Screen {
    uint8_t kind;
    uint8_t columns;
    uint8_t rows;
    uint8_t characterHeight;
    uint8_t mode;
    uint16_t segment;
    uint16_t pageBytes;
};
Screen CurrentScreen();

struct Cell {
    uint8_t character;
    uint8_t colors;  // in graphics modes that of the character; bit 7: combined with what is there
};
enum class Colors { Change, Keep };

Cell ReadCell(const Screen& screen, uint8_t page, uint8_t row, uint8_t column);
void WriteCell(const Screen& screen, uint8_t page, uint8_t row, uint8_t column, Cell cell,
               Colors colors);
void CopyCells(const Screen& screen, uint8_t page, uint8_t toRow, uint8_t fromRow, uint8_t column,
               uint8_t count);
void BlankCells(const Screen& screen, uint8_t page, uint8_t row, uint8_t column, uint8_t count,
                uint8_t colors);
void ServeDot(Frame* frame);  // AH = 0Ch and 0Dh

// ---- Text --------------------------------------------------------------------------------------

void SetCursorShape(uint8_t first, uint8_t last);
void SetCursor(uint8_t page, uint8_t row, uint8_t column);
void SelectPage(uint8_t page);
void ServeText(Frame* frame);  // AH = 01h to 0Ah, 0Eh and 13h

// ---- Colours -----------------------------------------------------------------------------------

void LoadColors(uint8_t colors);     // VideoColors
void ServeCGAPalette(Frame* frame);  // AH = 0Bh
void ServePalette(Frame* frame);     // AH = 10h

// ---- The adapter -------------------------------------------------------------------------------

void ServeVBE(Frame* frame);  // AH = 4Fh
void LeaveVBEMode();          // the VGA's picture returns
void LogUnknownCall(const Frame& frame);
