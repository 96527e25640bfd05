// The VESA BIOS extension, version 3.0: the graphics adapter's modes, set through its registers.
//
// Modes have a linear frame buffer at BAR 1 and no window into it. What the adapter doesn't do
// (a picture that starts elsewhere in the memory, other line lengths) isn't offered.
#include "firmware/vga/video.h"

namespace {

// ---- The adapter -------------------------------------------------------------------------------

// The registers' number and value. They are at the adapter's own ports, too, but a system that runs
// these services for a program may let it have none but those below 0x400.
constexpr uint16_t kIndexPort = 0x3D0;
constexpr uint16_t kValuePort = 0x3D1;

enum AdapterRegister : uint32_t {
    ADAPTER_ENABLE = 1,
    ADAPTER_WIDTH = 2,
    ADAPTER_HEIGHT = 3,
    ADAPTER_MAX_WIDTH = 4,
    ADAPTER_MAX_HEIGHT = 5,
    ADAPTER_BITS_PER_PIXEL = 7,
    ADAPTER_BYTES_PER_LINE = 12,
    ADAPTER_FRAME_BUFFER = 13,  // its address
    ADAPTER_VRAM_SIZE = 15,
    ADAPTER_PALETTE = 1024,  // a byte each: red, green and blue of the first colour, and so on
    ADAPTER_BIOS_STATE = 1024 + 3 * 256 + 62,
    ADAPTER_BIOS = 1024 + 3 * 256 + 63,  // read: AdapterSetting; written: AdapterEvent
};
enum AdapterSetting : uint32_t {
    ADAPTER_LOG_LEVEL = 0xFF,
    ADAPTER_WIDE_MODES = 0x100,
    ADAPTER_HAS_VBE = 0x200,
};
// What the machine's log gets, or the adapter does. The value is in the lower half.
enum AdapterEvent : uint32_t {
    ADAPTER_LOG_REGISTER = 2 << 16,  // the next of six
    ADAPTER_LOG_RESULT = 3 << 16,
    ADAPTER_LOG_UNKNOWN = 4 << 16,
    ADAPTER_CLEAR = 7 << 16,      // the frame buffer
    ADAPTER_DAC_WIDTH = 8 << 16,  // bits of a colour that comes through the VGA's ports
};
enum LogLevel : uint8_t { LOG_MODES = 1, LOG_CALLS = 2 };
enum BIOSState : uint32_t { STATE_8_BIT_COLORS = 0x1 };

uint32_t ReadAdapter(uint32_t which) {
    Out32(kIndexPort, which);
    return In32(kValuePort);
}
void WriteAdapter(uint32_t which, uint32_t value) {
    Out32(kIndexPort, which);
    Out32(kValuePort, value);
}

bool HasVBE() {
    constexpr uint32_t kNoRegisters = UINT32_MAX;  // it is no more than a VGA
    const uint32_t settings = ReadAdapter(ADAPTER_BIOS);
    return settings != kNoRegisters && (settings & ADAPTER_HAS_VBE) != 0;
}

// ---- Modes -------------------------------------------------------------------------------------

struct Size {
    uint16_t width;
    uint16_t height;
    uint16_t firstNumber;  // with 8 bits a pixel; 16 and 32 bits follow
};

// The first four have the numbers that VESA gave them: those with 15 bits, which the adapter lacks,
// are at 0x110, 0x113 and so on, and the others behind them.
constexpr uint16_t kStandardSizes = 4;
constexpr uint16_t kStandardColors = 0x110;
ROM_CONSTANT Size kSizes[] = {
    {640, 480, 0x101},   {800, 600, 0x103},   {1024, 768, 0x105},  {1280, 1024, 0x107},
    {1152, 864, 0x140},  {1280, 960, 0x143},  {1400, 1050, 0x146}, {1600, 1200, 0x149},
    {1920, 1440, 0x14C}, {2048, 1536, 0x14F}, {1280, 720, 0x152},  {1280, 768, 0x155},
    {1280, 800, 0x158},  {1360, 768, 0x15B},  {1440, 900, 0x15E},  {1600, 900, 0x161},
    {1680, 1050, 0x164}, {1920, 1080, 0x167}, {1920, 1200, 0x16A}, {2560, 1440, 0x16D},
    {2560, 1600, 0x170},
};
constexpr uint16_t kModes = 3 * Count(kSizes);

struct Mode {
    uint16_t number;
    uint16_t width;
    uint16_t height;
    uint8_t bits;  // a pixel

    uint16_t Pitch() const {
        constexpr uint16_t kAlignment = 32;
        return (width * bits / 8 + kAlignment - 1) & -kAlignment;
    }
    uint32_t Bytes() const { return uint32_t{Pitch()} * height; }
};

Mode GetMode(uint16_t index) {
    const uint16_t sizeIndex = index / 3;
    const uint16_t depth = index % 3;
    const Size size = Rom(kSizes[sizeIndex]);
    const uint16_t first = sizeIndex < kStandardSizes && depth != 0
                               ? kStandardColors + 3 * sizeIndex
                               : size.firstNumber;
    return {static_cast<uint16_t>(first + depth), size.width, size.height,
            static_cast<uint8_t>(8 << depth)};
}

// A wide screen has more than 4 pixels in a line for each 3 lines.
bool IsWide(const Mode& mode) { return mode.width * 3 > mode.height * 4 + 4; }

bool IsAvailable(const Mode& mode) {
    return mode.width <= ReadAdapter(ADAPTER_MAX_WIDTH) &&
           mode.height <= ReadAdapter(ADAPTER_MAX_HEIGHT) &&
           mode.Bytes() <= ReadAdapter(ADAPTER_VRAM_SIZE) &&
           (!IsWide(mode) || (ReadAdapter(ADAPTER_BIOS) & ADAPTER_WIDE_MODES) != 0);
}

// False when the adapter doesn't have that mode.
bool FindMode(uint16_t number, Mode* mode) {
    for (uint16_t i = 0; i < kModes; i++) {
        *mode = GetMode(i);
        if (mode->number == number) {
            return IsAvailable(*mode);
        }
    }
    return false;
}

// Of the picture that the adapter shows; false when it shows none that this BIOS has set.
bool FindCurrentMode(Mode* mode) {
    if ((ReadAdapter(ADAPTER_ENABLE) & 1) == 0) {
        return false;
    }
    for (uint16_t i = 0; i < kModes; i++) {
        *mode = GetMode(i);
        if (mode->width == ReadAdapter(ADAPTER_WIDTH) &&
            mode->height == ReadAdapter(ADAPTER_HEIGHT) &&
            mode->bits == ReadAdapter(ADAPTER_BITS_PER_PIXEL)) {
            return true;
        }
    }
    return false;
}

// ---- Information -------------------------------------------------------------------------------

constexpr uint16_t kDone = 0x004F;
constexpr uint16_t kFailed = 0x014F;
constexpr uint16_t kUnsupported = 0x024F;  // by the hardware
constexpr uint16_t kNotInThisMode = 0x034F;

constexpr uint16_t kLinear = 0x4000;  // flags of a mode's number
constexpr uint16_t kKeepMemory = 0x8000;
constexpr uint16_t kNumberMask = 0x01FF;

ROM_CONSTANT char kMaker[] = "qev";

void WriteRomPointer(FarPointer to, const void* constant) {
    const FarPointer pointer = RomPointer(constant);
    Write(to, pointer.offset);
    Write(to + 2, pointer.segment);
}

uint16_t GetInformation(const Frame& frame) {
    constexpr uint32_t kVESA = 0x41534556, kVBE2 = 0x32454256;
    constexpr uint16_t kVersion = 0x0300, kReleased = 0x0100;
    constexpr uint32_t kDACHas8Bits = 0x1;
    constexpr uint16_t kModeList = 0x22, kOldBytes = 0x100, kBytes = 0x200;
    constexpr uint32_t kMemoryUnit = 0x10000;
    const FarPointer to = {frame.di.x, frame.es};
    const bool isVBE2 = Read<uint32_t>(to) == kVBE2;
    Fill(to, 0, (isVBE2 ? kBytes : kOldBytes) / 2);
    Write(to, kVESA);
    Write(to + 0x04, kVersion);
    WriteRomPointer(to + 0x06, kMaker);
    Write(to + 0x0A, kDACHas8Bits);
    Write<uint16_t>(to + 0x0E, to.offset + kModeList);
    Write(to + 0x10, to.segment);
    Write<uint16_t>(to + 0x12, ReadAdapter(ADAPTER_VRAM_SIZE) / kMemoryUnit);
    if (isVBE2) {
        Write(to + 0x14, kReleased);
        WriteRomPointer(to + 0x16, kMaker);  // vendor
        WriteRomPointer(to + 0x1A, kMaker);  // product
        WriteRomPointer(to + 0x1E, kMaker);  // revision
    }
    FarPointer next = to + kModeList;
    for (uint16_t i = 0; i < kModes; i++) {
        if (const Mode mode = GetMode(i); IsAvailable(mode)) {
            Write(next, mode.number);
            next = next + 2;
        }
    }
    Write<uint16_t>(next, 0xFFFF);
    return kDone;
}

struct ColorFields {  // size and position of each
    uint8_t red[2], green[2], blue[2], reserved[2];
};
ROM_CONSTANT ColorFields kColorFields[] = {
    {}, {{5, 11}, {6, 5}, {5, 0}, {}}, {{8, 16}, {8, 8}, {8, 0}, {8, 24}}};

uint16_t GetModeInformation(const Frame& frame) {
    // Supported, with more information, colours and graphics; no VGA registers, no window; linear.
    constexpr uint16_t kAttributes = 0x00FB;
    constexpr uint8_t kPacked = 4, kDirect = 6;
    constexpr uint32_t kMaxPixelClock = 400'000'000;
    constexpr uint16_t kBytes = 0x100;
    const FarPointer to = {frame.di.x, frame.es};
    Mode mode;
    if (!FindMode(frame.c.x & kNumberMask, &mode)) {
        return kFailed;
    }
    const ColorFields fields = Rom(kColorFields[mode.bits / 16]);
    Fill(to, 0, kBytes / 2);
    Write(to, kAttributes);
    Write(to + 0x10, mode.Pitch());
    Write(to + 0x12, mode.width);
    Write(to + 0x14, mode.height);
    Write<uint8_t>(to + 0x16, 8);  // a character's size
    Write<uint8_t>(to + 0x17, 16);
    Write<uint8_t>(to + 0x18, 1);  // planes
    Write(to + 0x19, mode.bits);
    Write<uint8_t>(to + 0x1A, 1);  // banks
    Write(to + 0x1B, mode.bits == 8 ? kPacked : kDirect);
    Write<uint8_t>(to + 0x1E, 1);  // reserved
    Copy(to + 0x1F, StackPointer(&fields), sizeof fields);
    Write(to + 0x28, ReadAdapter(ADAPTER_FRAME_BUFFER));
    Write(to + 0x32, mode.Pitch());
    Copy(to + 0x36, StackPointer(&fields), sizeof fields);
    Write(to + 0x3E, kMaxPixelClock);
    return kDone;
}

// ---- The width of colours ----------------------------------------------------------------------

constexpr uint8_t kUsualWidth = 6;
constexpr uint8_t kFullWidth = 8;

void SetColorWidth(uint8_t width) {
    WriteAdapter(ADAPTER_BIOS_STATE, width == kFullWidth ? STATE_8_BIT_COLORS : uint32_t{0});
    WriteAdapter(ADAPTER_BIOS, ADAPTER_DAC_WIDTH | width);
}
bool Has8BitColors() { return (ReadAdapter(ADAPTER_BIOS_STATE) & STATE_8_BIT_COLORS) != 0; }

// ---- Setting modes -----------------------------------------------------------------------------

uint16_t SetVBEMode(const Frame& frame) {
    constexpr uint16_t kLastVGAMode = 0xFF;
    const uint16_t number = frame.b.x & kNumberMask;
    if (number <= kLastVGAMode) {
        return SetMode(static_cast<uint8_t>(number), (frame.b.x & kKeepMemory) != 0) ? kDone
                                                                                     : kFailed;
    }
    Mode mode;
    if (!FindMode(number, &mode)) {
        return kFailed;
    }
    LeaveVBEMode();  // and with it what a driver has arranged
    WriteAdapter(ADAPTER_WIDTH, mode.width);
    WriteAdapter(ADAPTER_HEIGHT, mode.height);
    WriteAdapter(ADAPTER_BITS_PER_PIXEL, mode.bits);
    SetColorWidth(kUsualWidth);
    if ((frame.b.x & kKeepMemory) == 0) {
        WriteAdapter(ADAPTER_BIOS, ADAPTER_CLEAR);
    }
    WriteAdapter(ADAPTER_ENABLE, 1);
    if (mode.bits == 8) {
        LoadColors(VIDEO_COLORS_256);
    }
    return kDone;
}

uint16_t GetCurrentMode(Frame* frame) {
    Mode mode;
    frame->b.x = FindCurrentMode(&mode) ? mode.number | kLinear : ReadData(BDA_MODE);
    return kDone;
}

// A line has the length that the mode gives it.
uint16_t ServeLineLength(Frame* frame) {
    enum : uint8_t { SET_PIXELS = 0, SET_BYTES = 2 };
    Mode mode;
    if (!FindCurrentMode(&mode)) {
        return kNotInThisMode;
    }
    const uint16_t pitch = ReadAdapter(ADAPTER_BYTES_PER_LINE);
    const uint16_t pixels = pitch / (mode.bits / 8);
    if ((frame->b.l == SET_PIXELS && frame->c.x > pixels) ||
        (frame->b.l == SET_BYTES && frame->c.x > pitch)) {
        return kUnsupported;
    }
    frame->b.x = pitch;
    frame->c.x = pixels;
    frame->d.x = Min<uint32_t>(ReadAdapter(ADAPTER_VRAM_SIZE) / pitch, UINT16_MAX);
    return kDone;
}

// The adapter always shows the frame buffer from its start. A caller that were allowed to ask for
// just that would take it for able to show two pictures in turn, and draw every other one in vain.
uint16_t ServeDisplayStart(Frame* frame) {
    constexpr uint8_t kGet = 1;
    if (frame->b.l != kGet) {
        return kUnsupported;
    }
    frame->b.h = 0;
    frame->c.x = frame->d.x = 0;
    return kDone;
}

// ---- Colours -----------------------------------------------------------------------------------

uint16_t ServeColorWidth(Frame* frame) {
    constexpr uint8_t kSet = 0;
    Mode mode;
    if (!FindCurrentMode(&mode) || mode.bits != 8) {
        return kNotInThisMode;
    }
    if (frame->b.l == kSet) {
        SetColorWidth(frame->b.h >= kFullWidth ? kFullWidth : kUsualWidth);
    }
    frame->b.h = Has8BitColors() ? kFullWidth : kUsualWidth;
    return kDone;
}

// Entries are blue, green, red and a byte without meaning; the adapter has 8 bits of each.
uint16_t ServeColors(const Frame& frame) {
    enum : uint8_t { SET = 0x00, GET = 0x01, SET_IN_RETRACE = 0x80 };
    constexpr uint32_t kColors = 256;
    const bool has8Bits = Has8BitColors();
    if ((frame.b.l != SET && frame.b.l != GET && frame.b.l != SET_IN_RETRACE) ||
        uint32_t{frame.d.x} + frame.c.x > kColors) {
        return kFailed;
    }
    FarPointer entry = {frame.di.x, frame.es};
    uint32_t which = ADAPTER_PALETTE + 3 * frame.d.x;
    for (uint16_t i = 0; i < frame.c.x; i++, entry = entry + 4) {
        for (uint8_t component = 0; component < 3; component++, which++) {
            const FarPointer byte = entry + (2 - component);
            if (frame.b.l == GET) {
                const uint8_t value = ReadAdapter(which);
                Write<uint8_t>(byte, has8Bits ? value : value >> 2);
            } else {
                const uint8_t value = Read<uint8_t>(byte);
                WriteAdapter(which, has8Bits ? value : (value << 2 & 0xFF) | (value >> 4 & 3));
            }
        }
    }
    return kDone;
}

// ---- The display's own description -------------------------------------------------------------

struct EDID {
    uint8_t bytes[128];
};

// A display that prefers 1024 x 768 at 60 Hz. X servers that use this BIOS would rather start with
// the largest size whose timing they don't know without this: 1920 x 1080, for example, mustn't be
// here.
ROM_CONSTANT EDID kEDID = [] {
    constexpr uint8_t kStart[] = {
        0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00,  // EDID
        0x44, 0xB6, 0x01, 0x00, 0x01, 0x00, 0x00, 0x00,  // "QEV", product 1, number 1
        0x00, 0x22, 0x01, 0x03,                          // 2024; version 1.3
        0x08, 0x00, 0x00, 0x78, 0x0A,  // analogue, of no size, gamma 2.2, RGB, preferred timing
        0xEE, 0x91, 0xA3, 0x54, 0x4C, 0x99, 0x26, 0x0F, 0x50, 0x54,  // the colours of sRGB
        0x21, 0x08, 0x00,  // 640 x 480, 800 x 600 and 1024 x 768 at 60 Hz
        0x81, 0x80, 0xA9, 0x40, 0xD1, 0x00, 0x01, 0x01,  // 1280 x 1024, 1600 x 1200, 1920 x 1200
        0x01, 0x01, 0x01, 0x01, 0x01, 0x01, 0x01, 0x01,
        // 65 MHz; 1024 + 320 pixels, 768 + 38 lines; synchronisation 24 + 136 and 3 + 6
        0x64, 0x19, 0x00, 0x40, 0x41, 0x00, 0x26, 0x30, 0x18, 0x88, 0x36, 0x00, 0x00, 0x00, 0x00,
        0x00, 0x00, 0x18,
        // 50 to 75 Hz, 30 to 100 kHz, up to 400 MHz
        0x00, 0x00, 0x00, 0xFD, 0x00, 0x32, 0x4B, 0x1E, 0x64, 0x28, 0x00, 0x0A, 0x20, 0x20, 0x20,
        0x20, 0x20, 0x20, 0x00, 0x00, 0x00, 0xFC, 0x00, 'q', 'e', 'v', '\n', ' ', ' ', ' ', ' ',
        ' ', ' ', ' ', ' ', ' ', 0x00, 0x00, 0x00, 0x10, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
        0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00};
    static_assert(sizeof kStart == sizeof(EDID) - 1);
    EDID edid = {};
    uint8_t sum = 0;
    for (size_t i = 0; i < sizeof kStart; i++) {
        edid.bytes[i] = kStart[i];
        sum += kStart[i];
    }
    edid.bytes[sizeof kStart] = -sum;
    return edid;
}();

uint16_t ServeEDID(Frame* frame) {
    enum : uint8_t { GET_ABILITY = 0, GET_EDID = 1 };
    if (frame->b.l == GET_ABILITY) {
        frame->b.x = 0x0102;  // DDC2, a second for each block
        return kDone;
    }
    if (frame->b.l != GET_EDID || frame->d.x != 0) {
        return kFailed;
    }
    Copy({frame->di.x, frame->es}, RomPointer(&kEDID), sizeof kEDID);
    return kDone;
}

void LogCall(const Frame& frame) {
    WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_REGISTER | frame.a.x);
    WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_REGISTER | frame.b.x);
    WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_REGISTER | frame.c.x);
    WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_REGISTER | frame.d.x);
    WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_REGISTER | frame.es);
    WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_REGISTER | frame.di.x);
}

}  // namespace

void LogUnknownCall(const Frame& frame) {
    if (HasVBE() && (ReadAdapter(ADAPTER_BIOS) & ADAPTER_LOG_LEVEL) != 0) {
        WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_UNKNOWN | frame.a.x);
    }
}

void LeaveVBEMode() {
    if (HasVBE() && ReadAdapter(ADAPTER_ENABLE) != 0) {
        WriteAdapter(ADAPTER_ENABLE, 0);
    }
}

void ServeVBE(Frame* frame) {
    enum Function : uint8_t {
        GET_INFORMATION = 0x00,
        GET_MODE_INFORMATION = 0x01,
        SET_MODE = 0x02,
        GET_MODE = 0x03,
        LINE_LENGTH = 0x06,
        DISPLAY_START = 0x07,
        COLOR_WIDTH = 0x08,
        COLORS = 0x09,
        DISPLAY_DATA = 0x15,
    };
    if (!HasVBE()) {
        return;  // as a BIOS without the extension
    }
    const uint8_t logLevel = ReadAdapter(ADAPTER_BIOS) & ADAPTER_LOG_LEVEL;
    const bool logs = logLevel >= (frame->a.l == SET_MODE ? LOG_MODES : LOG_CALLS);
    if (logs) {
        LogCall(*frame);
    }
    uint16_t result = kFailed;
    switch (frame->a.l) {
        case GET_INFORMATION:
            result = GetInformation(*frame);
            break;
        case GET_MODE_INFORMATION:
            result = GetModeInformation(*frame);
            break;
        case SET_MODE:
            result = SetVBEMode(*frame);
            break;
        case GET_MODE:
            result = GetCurrentMode(frame);
            break;
        case LINE_LENGTH:
            result = ServeLineLength(frame);
            break;
        case DISPLAY_START:
            result = ServeDisplayStart(frame);
            break;
        case COLOR_WIDTH:
            result = ServeColorWidth(frame);
            break;
        case COLORS:
            result = ServeColors(*frame);
            break;
        case DISPLAY_DATA:
            result = ServeEDID(frame);
            break;
    }
    if (logs) {
        WriteAdapter(ADAPTER_BIOS, ADAPTER_LOG_RESULT | result);
    }
    frame->a.x = result;
}
