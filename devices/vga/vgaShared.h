// The VGA as the process and the monitor share it.
//
// The monitor serves the registers and the memory window (monitor/devices/vgaRegs.cc). From the
// registers it computes what the screen looks like, VGAMode, and it notes which characters have
// changed. The process owns the memory, and draws on the thread of the graphics adapter
// (devices/vga/vga.cc).
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "lib/misc/page.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

// ---- Memory ------------------------------------------------------------------------------------

// Four planes, one behind the other. In text modes, plane 0 has the characters, plane 1 their
// attributes and plane 2 the fonts.
inline constexpr uint32_t kVGAPlanes = 4;
inline constexpr uint32_t kVGAPlaneBytes = 0x10000;
inline constexpr uint32_t kVGAMemoryBytes = kVGAPlanes * kVGAPlaneBytes;
inline constexpr uint32_t kVGAMemoryPages = kVGAMemoryBytes >> kPageShift;

// ---- Registers ---------------------------------------------------------------------------------

enum VGAAttributeRegister : uint8_t {
    VGA_AT_PALETTE = 0,  // 16 of them
    VGA_AT_MODE = 16,
    VGA_AT_OVERSCAN = 17,
    VGA_AT_PLANE_ENABLE = 18,
    VGA_AT_PANNING = 19,
    VGA_AT_COLOR_SELECT = 20,
    kVGAAttributeRegisters = 21,
};
enum VGAAttributeMode : uint8_t {
    VGA_AT_MODE_GRAPHICS = 0x01,
    VGA_AT_MODE_MONO = 0x02,
    VGA_AT_MODE_LINE_GRAPHICS = 0x04,  // the ninth column of some characters repeats the eighth
    VGA_AT_MODE_BLINK = 0x08,
    VGA_AT_MODE_PANNING = 0x20,  // none below the line of the split
    VGA_AT_MODE_256 = 0x40,
    VGA_AT_MODE_P54 = 0x80,  // colour select replaces bits 4 and 5 of the palette's entries
};

enum VGASequencerRegister : uint8_t {
    VGA_SEQ_RESET = 0,
    VGA_SEQ_CLOCKING = 1,
    VGA_SEQ_MAP_MASK = 2,
    VGA_SEQ_FONTS = 3,
    VGA_SEQ_MEMORY_MODE = 4,
    kVGASequencerRegisters = 5,
};
enum VGASequencerBits : uint8_t {
    VGA_SEQ_CLOCKING_8_DOTS = 0x01,
    VGA_SEQ_CLOCKING_HALF = 0x08,  // each dot is two wide
    VGA_SEQ_CLOCKING_SCREEN_OFF = 0x20,
    VGA_SEQ_MEMORY_LINEAR = 0x04,  // not odd/even
    VGA_SEQ_MEMORY_CHAIN4 = 0x08,
};

enum VGAGraphicsRegister : uint8_t {
    VGA_GR_SET_RESET = 0,
    VGA_GR_SET_RESET_ENABLE = 1,
    VGA_GR_COLOR_COMPARE = 2,
    VGA_GR_ROTATE = 3,
    VGA_GR_READ_MAP = 4,
    VGA_GR_MODE = 5,
    VGA_GR_MISC = 6,
    VGA_GR_COLOR_DONT_CARE = 7,
    VGA_GR_BIT_MASK = 8,
    kVGAGraphicsRegisters = 9,
};
enum VGAGraphicsBits : uint8_t {
    VGA_GR_MODE_WRITE = 0x03,
    VGA_GR_MODE_READ_COMPARE = 0x08,
    VGA_GR_MODE_ODD_EVEN = 0x10,
    VGA_GR_MODE_INTERLEAVED = 0x20,  // the shift registers give pixels of two bits
    VGA_GR_MODE_256 = 0x40,
    VGA_GR_MISC_GRAPHICS = 0x01,
    VGA_GR_MISC_CHAIN_ODD_EVEN = 0x02,
    VGA_GR_MISC_WINDOW = 0x0C,
};

enum VGACRTCRegister : uint8_t {
    VGA_CRTC_H_TOTAL = 0,
    VGA_CRTC_H_DISPLAY_END = 1,
    VGA_CRTC_V_TOTAL = 6,
    VGA_CRTC_OVERFLOW = 7,
    VGA_CRTC_PRESET_ROW = 8,
    VGA_CRTC_MAX_SCAN_LINE = 9,
    VGA_CRTC_CURSOR_START = 10,
    VGA_CRTC_CURSOR_END = 11,
    VGA_CRTC_START_HIGH = 12,
    VGA_CRTC_START_LOW = 13,
    VGA_CRTC_CURSOR_HIGH = 14,
    VGA_CRTC_CURSOR_LOW = 15,
    VGA_CRTC_V_RETRACE_START = 16,
    VGA_CRTC_V_RETRACE_END = 17,
    VGA_CRTC_V_DISPLAY_END = 18,
    VGA_CRTC_OFFSET = 19,
    VGA_CRTC_UNDERLINE = 20,
    VGA_CRTC_MODE = 23,
    VGA_CRTC_LINE_COMPARE = 24,
    kVGACRTCRegisters = 25,
};
enum VGACRTCBits : uint8_t {
    VGA_CRTC_MAX_SCAN_LINE_DOUBLE = 0x80,
    VGA_CRTC_CURSOR_START_OFF = 0x20,
    VGA_CRTC_V_RETRACE_END_PROTECT = 0x80,  // of registers 0 to 7
    VGA_CRTC_UNDERLINE_DWORD = 0x40,
    VGA_CRTC_MODE_NOT_ROW_0 = 0x01,  // clear: bit 0 of the scan line is address bit 13
    VGA_CRTC_MODE_NOT_ROW_1 = 0x02,  // clear: bit 1 of the scan line is address bit 14
    VGA_CRTC_MODE_HALF_LINES = 0x04,
    VGA_CRTC_MODE_WRAP_15 = 0x20,  // word mode puts bit 15 into bit 0, not bit 13
    VGA_CRTC_MODE_BYTE = 0x40,
    VGA_CRTC_MODE_SYNC = 0x80,
};

inline constexpr uint32_t kVGAColors = 256;

// The chip's registers, in the order in which a checkpoint holds them.
struct VGARegisters {
    uint8_t atAddress;
    uint8_t atAddressMode;       // the next write to port 0x3C0 is data
    uint8_t atPELAccessDisable;  // bit 5 of the attribute address: the screen is shown
    uint8_t at[kVGAAttributeRegisters];
    uint8_t seqAddress;
    uint8_t seq[kVGASequencerRegisters];
    uint8_t grAddress;
    uint8_t gr[kVGAGraphicsRegisters];
    uint8_t crtcAddress;
    uint8_t crtc[kVGACRTCRegisters];
    uint8_t pelAddress;
    uint8_t pelSubaddress;       // 0 to 2: the next byte is red, green or blue
    uint8_t pelReadMode;         // 3 while colours are read, else 0
    uint8_t pel[kVGAColors][3];  // 6 bits each
    uint8_t miscOutput;
    uint8_t pixelMask;
    uint8_t featureControl;
    uint8_t ema;
    uint8_t eac;
    uint8_t status0;
    uint8_t status1;
    uint32_t latch;  // a byte for each plane, plane 0 lowest
};

// ---- The screen --------------------------------------------------------------------------------

enum VGAModeKind : uint8_t {
    VGA_MODE_OFF = 0,  // nothing that could be shown
    VGA_MODE_TEXT = 1,
    VGA_MODE_PLANAR = 2,    // a bit of each plane makes a pixel
    VGA_MODE_4_COLORS = 3,  // two bits of a byte do, as the CGA had it
    VGA_MODE_256_COLORS = 4,
};

// What the registers make of the memory. A character is what the address counter steps over: of
// text, or 8 pixels of a row in graphics modes (4 with 256 colours).
struct VGAMode {
    uint8_t kind;        // VGAModeKind
    uint8_t blank;       // switched off, or being set up: the screen is black
    uint8_t cellWidth;   // pixels of a character
    uint8_t cellHeight;  // pixels of a row of characters
    uint8_t dotShift;    // a dot of a font is 1 << dotShift pixels wide
    uint8_t lineShift;   // a scan line of a row is 1 << lineShift pixels high
    uint16_t width;      // pixels
    uint16_t height;
    uint16_t columns;      // characters
    uint16_t rows;         // the last one may be cut off
    uint16_t start;        // character at the top left
    uint16_t lineOffset;   // characters from a row to the next
    uint16_t split;        // the pixel row at which character 0 follows; UINT16_MAX: none
    uint8_t addressShift;  // of characters to bytes of a plane
    uint8_t rowBits;       // 1: bit 0 of the scan line is address bit 13; 2: bit 1 is bit 14
    uint8_t panning;       // pixels that are lost at the left
    uint8_t splitPanning;  // the same below the split
    uint8_t presetRow;     // pixel rows that the first row of characters lacks
    uint8_t cursorShown;
    uint8_t cursorFirst;  // scan lines of the cell
    uint8_t cursorLast;
    uint16_t cursor;  // character

    bool operator==(const VGAMode&) const = default;
};

// Characters of the screen; empty when right <= left.
struct VGARect {
    uint16_t left;
    uint16_t top;
    uint16_t right;
    uint16_t bottom;

    bool operator==(const VGARect&) const = default;
    bool IsEmpty() const { return right <= left || bottom <= top; }
    void Add(const VGARect& other) {
        if (IsEmpty()) {
            *this = other;
        } else if (!other.IsEmpty()) {
            *this = {std::min(left, other.left), std::min(top, other.top),
                     std::max(right, other.right), std::max(bottom, other.bottom)};
        }
    }
};

// ---- The record --------------------------------------------------------------------------------

// Messages on "vgaChannel".
enum VGAMessage : uint16_t {
    VGA_MESSAGE_REFRESH = 0,  // registers or memory were replaced: look at everything anew
};

struct VGAShared {
    // Held around every access of the guest: guards the registers.
    MXRecLock lock;
    // Taken inside it, for short: guards the memory, `shown` and what follows.
    MXLock userLock;
    uint64_t memoryMPNs[kVGAMemoryPages];  // one piece of memory of the process
    VGARegisters registers;
    VGARegisters shown;  // as of the last change that `mode` shows

    VGAMode mode;
    VGARect dirty;
    uint8_t sizeChanged;
    uint8_t svgaActive;  // the screen shows the adapter's frame buffer
    uint8_t redrawAll;
    uint8_t fontChanged;
    uint8_t paletteChanged;
    uint8_t blinkEnabled;  // by the configuration
    uint8_t updating;      // the process has been asked to draw, and hasn't yet
    uint8_t resetPending;  // something has changed since the last checkpoint
    uint8_t ready;         // the machine has a VGA
    uint64_t blinkPeriod;  // of either phase, in ticks of the pseudo-TSC
    uint32_t region;       // "VGA"
    int32_t channel;       // "vgaChannel"
    uint32_t ioOwner;
    uint8_t reserved[208];

    uint8_t* Memory() const { return reinterpret_cast<uint8_t*>(memoryMPNs[0] << kPageShift); }
};
static_assert(sizeof(VGARegisters) == 848 && sizeof(VGAShared) == 2528);
inline constexpr SharedPerVM<VGAShared> kSharedVGA{"vgaStruct"};
