// INT 10h: which function does what.
#include "firmware/vga/video.h"

namespace {

enum Function : uint8_t {
    SET_MODE = 0x00,
    SET_CURSOR_SHAPE = 0x01,
    SET_CURSOR = 0x02,
    GET_CURSOR = 0x03,
    GET_LIGHT_PEN = 0x04,
    SELECT_PAGE = 0x05,
    SCROLL_UP = 0x06,
    SCROLL_DOWN = 0x07,
    READ_CELL = 0x08,
    WRITE_CELLS = 0x09,
    WRITE_CHARACTERS = 0x0A,
    SET_CGA_PALETTE = 0x0B,
    WRITE_DOT = 0x0C,
    READ_DOT = 0x0D,
    TELETYPE = 0x0E,
    GET_MODE = 0x0F,
    PALETTE = 0x10,
    FONTS = 0x11,
    OPTIONS = 0x12,
    WRITE_STRING = 0x13,
    DISPLAY_COMBINATION = 0x1A,
    STATE = 0x1B,
    VBE = 0x4F,
};

constexpr uint8_t kKeepMemory = 0x80;  // of a mode's number
constexpr uint8_t kDisplayVGAColor = 0x08;
constexpr uint8_t kDone = 0x12;  // some functions answer their own number

// ---- Text on the serial port -------------------------------------------------------------------

// The machine's BIOS shows text on COM1, and goes on to do so for as long as it is in charge. Not
// when a system runs these services in virtual-8086 mode, or emulates them: the port is its own
// then. Such a system has taken the timer's interrupt, or lets its programs use ports, as the
// caller's flags tell, or is at least in protected mode. Emulators don't know the instruction that
// tells the last.
bool IsBIOSInCharge(const Frame& frame) {
    constexpr uint16_t kInterruptMask = 0x21;
    constexpr uint8_t kTimer = 0x1;
    constexpr uint16_t kProgramsUsePorts = 0x3000;
    constexpr uint16_t kProtectedMode = 0x1;
    if ((frame.flags & kProgramsUsePorts) != 0 || (In8(kInterruptMask) & kTimer) != 0) {
        return false;
    }
    uint16_t status;
    asm volatile("smsw %w0" : "=r"(status));
    return (status & kProtectedMode) == 0;
}

bool WritesText(const Frame& frame) {
    constexpr uint8_t kLastTextMode = 3;
    switch (frame.a.h) {
        case SET_MODE:
            return (frame.a.l & ~kKeepMemory) <= kLastTextMode;
        case SET_CURSOR_SHAPE:
        case SCROLL_UP:
        case SCROLL_DOWN:
        case TELETYPE:
            return true;
        case SET_CURSOR:
        case WRITE_CELLS:
        case WRITE_CHARACTERS:
        case WRITE_STRING:
            return frame.b.h == 0;  // the page
        default:
            return false;
    }
}

// The old service moves the same cursor, so it is put back for the new one.
void ShowOnSerialPort(const Frame& frame) {
    if (!WritesText(frame) || (frame.a.h != SET_MODE && ReadData(BDA_MODE) > 3) ||
        !IsBIOSInCharge(frame)) {
        return;
    }
    const uint16_t cursor = ReadData<uint16_t>(BDA_CURSORS);
    const uint16_t shape = ReadData<uint16_t>(BDA_CURSOR_SHAPE);
    RealMode_CallOldVideo(&frame);
    WriteData(BDA_CURSORS, cursor);
    WriteData(BDA_CURSOR_SHAPE, shape);
}

// ---- Options and state -------------------------------------------------------------------------

void SetFlag(uint16_t offset, uint8_t flag, bool on) {
    const uint8_t value = ReadData(offset);
    WriteData<uint8_t>(offset, on ? value | flag : value & ~flag);
}

void ServeOptions(Frame* frame) {
    enum Option : uint8_t {
        GET_MEMORY = 0x10,
        SELECT_LINES = 0x30,
        LOAD_COLORS = 0x31,
        ENABLE_VIDEO = 0x32,
        SUM_TO_GREY = 0x33,
        EMULATE_CURSOR = 0x34,
        SHOW_SCREEN = 0x36,
    };
    const bool isOff = (frame->a.l & 1) != 0;
    switch (frame->b.l) {
        case GET_MEMORY:
            frame->b.x = (ReadData<uint16_t>(BDA_CRTC_PORT) == PORT_CRTC_MONO) << 8 | 3;  // 256 KiB
            frame->c.x = ReadData(BDA_SWITCHES) & 0xF;
            return;
        case SELECT_LINES: {
            constexpr uint8_t k400Lines = 2;
            frame->a.l = frame->a.l == k400Lines ? kDone : 0;
            return;
        }
        case LOAD_COLORS:
            SetFlag(BDA_VIDEO_FLAGS, VIDEO_FLAG_KEEP_COLORS, isOff);
            break;
        case ENABLE_VIDEO: {
            constexpr uint8_t kMemoryOn = 0x02;
            const uint8_t misc = In8(PORT_MISC_OUTPUT_READ);
            Out8(PORT_MISC_OUTPUT, isOff ? misc & ~kMemoryOn : misc | kMemoryOn);
            break;
        }
        case SUM_TO_GREY:
            SetFlag(BDA_VIDEO_FLAGS, VIDEO_FLAG_GREY, !isOff);
            break;
        case EMULATE_CURSOR:
            SetFlag(BDA_VIDEO_CONTROL, VIDEO_CONTROL_NO_CURSOR_EMULATION, isOff);
            break;
        case SHOW_SCREEN: {
            constexpr uint8_t kScreenOff = 0x20;
            const uint8_t clocking = GetRegister(PORT_SEQUENCER, 1);
            SetRegister(PORT_SEQUENCER, 1, isOff ? clocking | kScreenOff : clocking & ~kScreenOff);
            break;
        }
        default:
            return;
    }
    frame->a.l = kDone;
}

void ServeDisplayCombination(Frame* frame) {
    if (frame->a.l == 0) {
        frame->b.x = ReadData(BDA_DISPLAY);
    } else {
        WriteData(BDA_DISPLAY, frame->b.l);
    }
    frame->a.l = DISPLAY_COMBINATION;
}

// What the BIOS can do, for AH = 1Bh.
ROM_CONSTANT uint8_t kAbilities[16] = {
    0xFF, 0xE0, 0x0F,  // modes 0 to 7, 0Dh to 13h
    0,    0,    0,    0,
    0x04,        // 400 lines
    2,    8,     // fonts at once, and in all
    0xED, 0x0C,  // functions
};

void GetState(Frame* frame) {
    constexpr uint16_t kBytes = 64;
    const FarPointer to = {frame->di.x, frame->es};
    const VideoMode mode = CurrentMode();
    Fill(to, 0, kBytes / 2);
    const FarPointer abilities = RomPointer(kAbilities);
    Write(to, abilities.offset);
    Write(to + 2, abilities.segment);
    Copy(to + 0x04, {BDA_MODE, 0}, BDA_CGA_PALETTE + 1 - BDA_MODE);
    Write<uint8_t>(to + 0x22, ReadData(BDA_LAST_ROW) + 1);
    Write(to + 0x23, ReadData<uint16_t>(BDA_CHARACTER_HEIGHT));
    Write(to + 0x25, ReadData(BDA_DISPLAY));
    Write<uint16_t>(to + 0x27, mode.colors == VIDEO_COLORS_256    ? 256
                               : mode.colors == VIDEO_COLORS_GREY ? 0
                               : mode.kind != VIDEO_CGA           ? 16
                               : mode.number == 6                 ? 2
                                                                  : 4);
    Write<uint8_t>(to + 0x29, mode.pageBytes == 0 ? 1 : Min(0x8000 / mode.pageBytes, 8));
    Write<uint8_t>(to + 0x2A, mode.number >= 0x11 && mode.number <= 0x12 ? 3
                              : mode.characterHeight == 14               ? 1
                              : mode.characterHeight == 8                ? 0
                                                                         : 2);  // lines
    Write<uint8_t>(to + 0x2D, 0x21 | (ReadData(BDA_VIDEO_FLAGS) & VIDEO_FLAG_GREY));
    Write<uint8_t>(to + 0x31, 3);  // 256 KiB
    frame->a.l = STATE;
}

}  // namespace

extern "C" void Video_Start() {
    constexpr uint16_t kDisplayMask = 0x30;
    constexpr uint16_t kDisplay80Columns = 0x20;
    constexpr uint8_t kSwitchesColor = 0xF9;
    constexpr uint8_t kUpperHalf = 128;
    Out8(PORT_ENABLE, 1);
    WriteVector(VECTOR_UPPER_FONT, RomPointer(videoFont8) + kUpperHalf * 8);
    WriteData<uint16_t>(BDA_EQUIPMENT,
                        (ReadData<uint16_t>(BDA_EQUIPMENT) & ~kDisplayMask) | kDisplay80Columns);
    WriteData<uint8_t>(BDA_VIDEO_CONTROL, VIDEO_CONTROL_MEMORY_256K);
    WriteData(BDA_SWITCHES, kSwitchesColor);
    WriteData<uint8_t>(BDA_VIDEO_FLAGS, VIDEO_FLAG_VGA | VIDEO_FLAG_400_LINES);
    WriteData(BDA_DISPLAY, kDisplayVGAColor);
    SetMode(3, false);
}

extern "C" void Video_Serve(Frame* frame) {
    ShowOnSerialPort(*frame);
    switch (frame->a.h) {
        case SET_MODE:
            SetMode(frame->a.l & ~kKeepMemory, (frame->a.l & kKeepMemory) != 0);
            break;
        case GET_LIGHT_PEN:
            frame->a.h = 0;  // there is none
            break;
        case SET_CGA_PALETTE:
            ServeCGAPalette(frame);
            break;
        case WRITE_DOT:
        case READ_DOT:
            ServeDot(frame);
            break;
        case GET_MODE:
            frame->a.h = ReadData(BDA_COLUMNS);
            frame->a.l = ReadData(BDA_MODE) | (ReadData(BDA_VIDEO_CONTROL) & kKeepMemory);
            frame->b.h = ReadData(BDA_PAGE);
            break;
        case PALETTE:
            ServePalette(frame);
            break;
        case FONTS:
            ServeFonts(frame);
            break;
        case OPTIONS:
            ServeOptions(frame);
            break;
        case DISPLAY_COMBINATION:
            ServeDisplayCombination(frame);
            break;
        case STATE:
            GetState(frame);
            break;
        case VBE:
            ServeVBE(frame);
            break;
        default:
            ServeText(frame);
    }
}
