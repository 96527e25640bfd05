// The monitor's half of the VGA: its ports, and the window through which the guest reaches the four
// planes of its memory.
//
// Every access comes here, since the chip changes what it stores: it works on all planes at once,
// combines new data with what it has read last, and spreads bytes over the planes.
//
// After a change the adapter's thread is asked to draw, at most once in 10 ms, and not again before
// it has done so: a guest that nobody watches costs nothing more.
#include <algorithm>
#include <bit>
#include <span>
#include <utility>

#include "devices/svga/svgaShared.h"
#include "devices/vga/vgaMode.h"
#include "monitor/devices/halves.h"
#include "qev/calls/graphics.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/time/timeTracker.h"

namespace {

// ---- Ports -------------------------------------------------------------------------------------

// The CRT controller and input status 1 answer at 0x3Bx or, with bit 0 of the miscellaneous output,
// at 0x3Dx.
enum Port : uint16_t {
    PORT_CRTC_MONO = 0x3B4,
    PORT_STATUS_1_MONO = 0x3BA,
    PORT_ATTRIBUTE = 0x3C0,
    PORT_ATTRIBUTE_READ = 0x3C1,
    PORT_MISC_WRITE = 0x3C2,  // read: input status 0
    PORT_ENABLE = 0x3C3,
    PORT_SEQUENCER = 0x3C4,
    PORT_PIXEL_MASK = 0x3C6,
    PORT_DAC_READ_ADDRESS = 0x3C7,  // read: the DAC's state
    PORT_DAC_ADDRESS = 0x3C8,
    PORT_DAC_DATA = 0x3C9,
    PORT_FEATURE_READ = 0x3CA,
    PORT_MISC_READ = 0x3CC,
    PORT_GRAPHICS = 0x3CE,
    PORT_CRTC = 0x3D4,
    PORT_STATUS_1 = 0x3DA,  // write: feature control
};
constexpr uint16_t kMonoToColor = 0x20;

constexpr uint8_t kMiscColor = 0x01;
constexpr uint8_t kMiscMemory = 0x02;
constexpr uint8_t kEnabled = 0x01;  // of PORT_ENABLE
constexpr uint8_t kAttributeAddressMask = 0x1F;
constexpr uint8_t kAttributeScreenOn = 0x20;
constexpr uint8_t kDACReading = 3;
constexpr uint8_t kDACMask = 0x3F;
constexpr uint8_t kStatus1Retrace = 0x08;
constexpr uint8_t kStatus1NoDisplay = 0x01;

constexpr uint64_t kFramesPerSecond = 70;
constexpr uint64_t kLinesPerFrame = 449;
constexpr uint64_t kLinesShown = 400;
// The pulse has only two lines. It lasts until the next frame here, or a guest on a slow engine
// would miss most of them.
constexpr uint64_t kRetraceLine = 412;

constexpr uint64_t kPostsPerSecond = 100;

VGAShared* vga;  // looked up before guest code runs; null for a machine without one
SVGAShared* svga;

// ---- Asking for a picture ----------------------------------------------------------------------

void ExpirePost(MonitorVCPU*);
void ExpireBlink(MonitorVCPU*);
MonitorTimer nextPost(ExpirePost);
MonitorTimer nextBlink(ExpireBlink);
uint64_t postAllowed;  // apparent time; guarded by the VGA's lock

void Post(uint64_t now) {
    if (now < postAllowed) {
        nextPost.Set(postAllowed);
        return;
    }
    postAllowed = now + *ttApparentHz / kPostsPerSecond;
    SVGAThread_PostRequest(svga, SVGA_REQUEST_VGA_MODE);
}

void Post() { Post(TimeTracker_GetApparentTime()); }

// With the user lock held: the caller has noted what has changed, and posts if this says so.
bool WantsPost() {
    const bool asked = std::exchange(vga->updating, 1) != 0;
    return vga->svgaActive == 0 && (!asked || vga->sizeChanged != 0);
}

void ExpirePost(MonitorVCPU*) {
    const MXRecLockScope lock(&vga->lock);
    Post();
}

// Both phases of blinking characters, and of the cursor.
void ExpireBlink(MonitorVCPU*) {
    const MXRecLockScope lock(&vga->lock);
    if (vga->blinkEnabled == 0) {
        return;
    }
    const uint64_t now = TimeTracker_GetApparentTime();
    bool wanted = false;
    {
        const MXLockScope userLock(&vga->userLock);
        wanted = vga->mode.kind == VGA_MODE_TEXT && WantsPost();
    }
    if (wanted) {
        Post(now);
    }
    nextBlink.Set(now + *ttApparentHz * vga->blinkPeriod / ptscInfo.hz);
}

// ---- What has changed --------------------------------------------------------------------------

// After a change of registers that the picture depends on.
void UpdateMode() {
    const VGAMode mode = VGAMode_Describe(vga->registers);
    bool wanted = false;
    {
        const MXLockScope lock(&vga->userLock);
        const VGAMode old = std::exchange(vga->mode, mode);
        vga->shown = vga->registers;
        vga->sizeChanged |= mode.width != old.width || mode.height != old.height;
        // A cursor that moves is found by who draws it.
        VGAMode moved = old;
        moved.cursor = mode.cursor;
        moved.cursorFirst = mode.cursorFirst;
        moved.cursorLast = mode.cursorLast;
        moved.cursorShown = mode.cursorShown;
        vga->redrawAll |= moved != mode;
        wanted = WantsPost();
    }
    if (wanted) {
        Post();
    }
}

void UpdatePalette() {
    bool wanted = false;
    {
        const MXLockScope lock(&vga->userLock);
        vga->shown = vga->registers;
        vga->paletteChanged = 1;
        wanted = WantsPost();
    }
    if (wanted) {
        Post();
    }
}

// Notes that the guest has written a byte of the planes. With the user lock held; false when the
// screen doesn't show it.
bool NoteWritten(uint16_t offset, uint32_t planes) {
    constexpr uint32_t kTextPlanes = 0x3;
    bool isShown = false;
    if (vga->mode.kind == VGA_MODE_TEXT) {
        isShown = (planes & ~kTextPlanes) != 0;
        vga->fontChanged |= isShown;
        if ((planes & kTextPlanes) == 0) {
            return isShown;
        }
    }
    const VGARect area = VGAMode_Find(vga->mode, offset);
    vga->dirty.Add(area);
    return isShown || !area.IsEmpty();
}

// ---- Memory ------------------------------------------------------------------------------------

// Four bytes in a word are a byte of each plane, plane 0 lowest, as in the latch.
constexpr uint32_t kEachPlane = 0x01010101;

// 0xFF in the byte of each plane whose bit is set.
constexpr uint32_t Spread(uint32_t planes) {
    return ((planes & 1) | (planes & 2) << 7 | (planes & 4) << 14 | (planes & 8) << 21) * 0xFF;
}
static_assert(Spread(0b1010) == 0xFF00FF00);

uint32_t ReadPlanes(uint16_t offset) {
    const uint8_t* const memory = vga->Memory() + offset;
    return memory[0] | uint32_t{memory[kVGAPlaneBytes]} << 8 |
           uint32_t{memory[2 * kVGAPlaneBytes]} << 16 | uint32_t{memory[3 * kVGAPlaneBytes]} << 24;
}

void WritePlanes(uint16_t offset, uint32_t value, uint32_t planes) {
    for (uint32_t plane = 0; plane < kVGAPlanes; plane++) {
        if ((planes >> plane & 1) != 0) {
            vga->Memory()[plane * kVGAPlaneBytes + offset] =
                static_cast<uint8_t>(value >> 8 * plane);
        }
    }
}

// Where a byte of the window is.
struct Place {
    uint16_t offset;  // in the planes
    uint32_t planes;  // that the address selects
};

// False when the chip doesn't answer there.
bool FindPlace(uint64_t windowOffset, Place* place) {
    const VGARegisters& r = vga->registers;
    static constexpr struct {
        uint32_t start;
        uint32_t length;
    } kWindows[] = {{0, 0x20000}, {0, 0x10000}, {0x10000, 0x8000}, {0x18000, 0x8000}};
    const auto& window = kWindows[(r.gr[VGA_GR_MISC] & VGA_GR_MISC_WINDOW) >> 2];
    const uint64_t address = windowOffset - window.start;
    if (address >= window.length || (r.miscOutput & kMiscMemory) == 0 || (r.eac & kEnabled) == 0) {
        return false;
    }
    const uint8_t memoryMode = r.seq[VGA_SEQ_MEMORY_MODE];
    if ((memoryMode & VGA_SEQ_MEMORY_CHAIN4) != 0) {
        *place = {static_cast<uint16_t>(address & ~uint64_t{3}), 1u << (address & 3)};
    } else if ((memoryMode & VGA_SEQ_MEMORY_LINEAR) == 0) {
        *place = {static_cast<uint16_t>(address & ~uint64_t{1}), (address & 1) != 0 ? 0xAu : 0x5u};
    } else {
        *place = {static_cast<uint16_t>(address), 0xF};
    }
    return true;
}

uint8_t ReadMemory(uint64_t windowOffset) {
    VGARegisters& r = vga->registers;
    Place place;
    if (!FindPlace(windowOffset, &place)) {
        return UINT8_MAX;
    }
    r.latch = ReadPlanes(place.offset);
    if ((r.gr[VGA_GR_MODE] & VGA_GR_MODE_READ_COMPARE) != 0) {
        const uint32_t different =
            (r.latch ^ Spread(r.gr[VGA_GR_COLOR_COMPARE])) & Spread(r.gr[VGA_GR_COLOR_DONT_CARE]);
        return static_cast<uint8_t>(
            ~(different | different >> 8 | different >> 16 | different >> 24));
    }
    uint32_t plane = r.gr[VGA_GR_READ_MAP] & 3;
    if ((r.seq[VGA_SEQ_MEMORY_MODE] & VGA_SEQ_MEMORY_CHAIN4) != 0) {
        plane = static_cast<uint32_t>(windowOffset & 3);
    } else if ((r.gr[VGA_GR_MODE] & VGA_GR_MODE_ODD_EVEN) != 0) {
        plane = (plane & 2) | static_cast<uint32_t>(windowOffset & 1);
    }
    return static_cast<uint8_t>(r.latch >> 8 * plane);
}

// What the arithmetic unit makes of new data and the latch.
uint32_t Combine(uint8_t rotate, uint32_t data, uint32_t latch) {
    switch (rotate >> 3 & 3) {
        case 1:
            return data & latch;
        case 2:
            return data | latch;
        case 3:
            return data ^ latch;
        default:
            return data;
    }
}

uint8_t Rotate(uint8_t value, uint8_t rotate) { return std::rotr(value, rotate & 7); }

// The bytes for the four planes.
uint32_t Compute(const VGARegisters& r, uint8_t value) {
    const uint8_t rotate = r.gr[VGA_GR_ROTATE];
    uint32_t mask = r.gr[VGA_GR_BIT_MASK] * kEachPlane;
    uint32_t data = 0;
    switch (r.gr[VGA_GR_MODE] & VGA_GR_MODE_WRITE) {
        case 0: {
            const uint32_t set = Spread(r.gr[VGA_GR_SET_RESET_ENABLE]);
            data = (Rotate(value, rotate) * kEachPlane & ~set) |
                   (Spread(r.gr[VGA_GR_SET_RESET]) & set);
            data = Combine(rotate, data, r.latch);
            break;
        }
        case 1:
            return r.latch;
        case 2:
            data = Combine(rotate, Spread(value), r.latch);
            break;
        case 3:
            mask &= Rotate(value, rotate) * kEachPlane;
            data = Spread(r.gr[VGA_GR_SET_RESET]);
            break;
    }
    return (data & mask) | (r.latch & ~mask);
}

// True when the screen shows what was written.
bool WriteMemory(uint64_t windowOffset, uint8_t value) {
    const VGARegisters& r = vga->registers;
    Place place;
    if (!FindPlace(windowOffset, &place)) {
        return false;
    }
    const uint32_t planes = r.seq[VGA_SEQ_MAP_MASK] & place.planes;
    WritePlanes(place.offset, Compute(r, value), planes);
    return planes != 0 && NoteWritten(place.offset, planes);
}

uint64_t ReadWindow(uint64_t offset, uint32_t size) {
    uint64_t value = 0;
    for (uint32_t i = 0; i < size; i++) {
        value |= uint64_t{ReadMemory(offset + i)} << 8 * i;
    }
    return value;
}

void WriteWindow(uint64_t offset, uint32_t size, uint64_t value) {
    vga->resetPending = 1;
    bool wanted = false;
    {
        const MXLockScope userLock(&vga->userLock);
        bool isShown = false;
        for (uint32_t i = 0; i < size; i++) {
            isShown |= WriteMemory(offset + i, static_cast<uint8_t>(value >> 8 * i));
        }
        wanted = isShown && WantsPost();
    }
    if (wanted) {
        Post();
    }
}

void AccessMemory(MonitorVCPU*, MonitorMMIOAccess* access) {
    const MXRecLockScope lock(&vga->lock);
    if (access->isWrite) {
        WriteWindow(access->offset, access->size, access->value);
    } else {
        access->value = ReadWindow(access->offset, access->size);
    }
}
MONITOR_MMIO_HANDLER("VGAMemRef", AccessMemory);

// ---- Registers ---------------------------------------------------------------------------------

// Input status 1, from where the beam is.
uint8_t GetBeamStatus() {
    const uint64_t frame = *ttApparentHz / kFramesPerSecond;
    const uint64_t time = TimeTracker_GetApparentTime() % frame;
    const uint64_t line = time * kLinesPerFrame / frame;
    const uint64_t inLine = time * kLinesPerFrame * 100 / frame % 100;
    constexpr uint64_t kShownPercent = 80;
    const bool retrace = line >= kRetraceLine;
    const bool noDisplay = line >= kLinesShown || inLine >= kShownPercent;
    return (retrace ? kStatus1Retrace : 0) | (noDisplay ? kStatus1NoDisplay : 0);
}

void WriteAttribute(uint8_t value) {
    VGARegisters& r = vga->registers;
    r.atAddressMode ^= 1;
    if (r.atAddressMode != 0) {
        r.atAddress = value & kAttributeAddressMask;
        const uint8_t screenOn = (value & kAttributeScreenOn) != 0;
        if (std::exchange(r.atPELAccessDisable, screenOn) != screenOn) {
            UpdateMode();
        }
        return;
    }
    if (r.atAddress >= kVGAAttributeRegisters ||
        (r.atAddress < VGA_AT_MODE && r.atPELAccessDisable != 0)) {
        return;
    }
    if (const uint8_t old = std::exchange(r.at[r.atAddress], value); old != value) {
        if (r.atAddress == VGA_AT_MODE || r.atAddress == VGA_AT_PLANE_ENABLE) {
            // Pixels depend on these, but not the mode's description.
            const MXLockScope lock(&vga->userLock);
            vga->redrawAll = 1;
            vga->fontChanged |=
                r.atAddress == VGA_AT_MODE && ((old ^ value) & VGA_AT_MODE_LINE_GRAPHICS) != 0;
        }
        UpdatePalette();
        if (r.atAddress >= VGA_AT_MODE) {
            UpdateMode();
        }
    }
}

void WriteSequencer(uint8_t value) {
    VGARegisters& r = vga->registers;
    if (r.seqAddress >= kVGASequencerRegisters) {
        return;
    }
    const uint8_t old = std::exchange(r.seq[r.seqAddress], value);
    if (old != value && r.seqAddress == VGA_SEQ_CLOCKING) {
        UpdateMode();
    } else if (old != value && r.seqAddress == VGA_SEQ_FONTS) {
        {
            const MXLockScope lock(&vga->userLock);
            vga->fontChanged = 1;
        }
        UpdateMode();
    }
}

void WriteGraphics(uint8_t value) {
    VGARegisters& r = vga->registers;
    if (r.grAddress >= kVGAGraphicsRegisters) {
        return;
    }
    const uint8_t old = std::exchange(r.gr[r.grAddress], value);
    if (old != value && (r.grAddress == VGA_GR_MISC || r.grAddress == VGA_GR_MODE)) {
        UpdateMode();
    }
}

void WriteCRTC(uint8_t value) {
    VGARegisters& r = vga->registers;
    if (r.crtcAddress >= kVGACRTCRegisters) {
        return;
    }
    if (r.crtcAddress <= VGA_CRTC_OVERFLOW &&
        (r.crtc[VGA_CRTC_V_RETRACE_END] & VGA_CRTC_V_RETRACE_END_PROTECT) != 0) {
        constexpr uint8_t kLineCompareBit8 = 0x10;
        if (r.crtcAddress != VGA_CRTC_OVERFLOW) {
            return;
        }
        value = (r.crtc[VGA_CRTC_OVERFLOW] & ~kLineCompareBit8) | (value & kLineCompareBit8);
    }
    if (std::exchange(r.crtc[r.crtcAddress], value) != value) {
        UpdateMode();
    }
}

void AdvanceColor() {
    VGARegisters& r = vga->registers;
    if (++r.pelSubaddress == 3) {
        r.pelSubaddress = 0;
        r.pelAddress++;
    }
}

// While the adapter has the screen, the DAC shows its palette, whose colours have 8 bits.
bool HasAdapterPalette() { return svga->IsEnabled() && svga->ignoreVGAPalette == 0; }

void WriteColor(uint8_t value) {
    VGARegisters& r = vga->registers;
    const uint8_t color = value & kDACMask;
    if (HasAdapterPalette()) {
        const auto stretched = static_cast<uint8_t>(color << 2 | color >> 4);
        SVGA_SetPaletteByte(svga, r.pelAddress, r.pelSubaddress,
                            svga->vbeStretchDAC != 0 ? stretched : value);
    }
    const bool changed = std::exchange(r.pel[r.pelAddress][r.pelSubaddress], color) != color;
    AdvanceColor();
    if (changed) {
        UpdatePalette();
    }
}

uint8_t ReadColor() {
    const VGARegisters& r = vga->registers;
    uint8_t value = r.pel[r.pelAddress][r.pelSubaddress];
    if (HasAdapterPalette()) {
        value = SVGA_GetPaletteByte(svga, r.pelAddress, r.pelSubaddress);
        value = svga->vbeStretchDAC != 0 ? value >> 2 : value;
    }
    AdvanceColor();
    return value;
}

void SetColorAddress(uint8_t address, uint8_t readMode) {
    VGARegisters& r = vga->registers;
    r.pelAddress = address;
    r.pelSubaddress = 0;
    r.pelReadMode = readMode;
}

void WritePort(uint16_t port, uint8_t value) {
    VGARegisters& r = vga->registers;
    switch (port) {
        case PORT_ATTRIBUTE:
            return WriteAttribute(value);
        case PORT_MISC_WRITE:
            r.miscOutput = value;
            return;
        case PORT_SEQUENCER:
            r.seqAddress = value;
            return;
        case PORT_SEQUENCER + 1:
            return WriteSequencer(value);
        case PORT_PIXEL_MASK:
            if (std::exchange(r.pixelMask, value) != value) {
                UpdatePalette();
            }
            return;
        case PORT_DAC_READ_ADDRESS:
            return SetColorAddress(value, kDACReading);
        case PORT_DAC_ADDRESS:
            return SetColorAddress(value, 0);
        case PORT_DAC_DATA:
            return WriteColor(value);
        case PORT_GRAPHICS:
            r.grAddress = value;
            return;
        case PORT_GRAPHICS + 1:
            return WriteGraphics(value);
        case PORT_CRTC:
            r.crtcAddress = value;
            return;
        case PORT_CRTC + 1:
            return WriteCRTC(value);
        case PORT_STATUS_1:
            r.featureControl = value;
            return;
    }
}

template <size_t count>
uint8_t ReadIndexed(const uint8_t (&registers)[count], uint8_t address) {
    return address < count ? registers[address] : 0;
}

uint8_t ReadPort(uint16_t port) {
    VGARegisters& r = vga->registers;
    switch (port) {
        case PORT_ATTRIBUTE:
            return r.atAddress | (r.atPELAccessDisable != 0 ? kAttributeScreenOn : 0);
        case PORT_ATTRIBUTE_READ:
            return ReadIndexed(r.at, r.atAddress);
        case PORT_MISC_WRITE:
            return r.status0;
        case PORT_SEQUENCER:
            return r.seqAddress;
        case PORT_SEQUENCER + 1:
            return ReadIndexed(r.seq, r.seqAddress);
        case PORT_PIXEL_MASK:
            return r.pixelMask;
        case PORT_DAC_READ_ADDRESS:
            return r.pelReadMode;
        case PORT_DAC_ADDRESS:
            return r.pelAddress;
        case PORT_DAC_DATA:
            return ReadColor();
        case PORT_FEATURE_READ:
            return r.featureControl;
        case PORT_MISC_READ:
            return r.miscOutput;
        case PORT_GRAPHICS:
            return r.grAddress;
        case PORT_GRAPHICS + 1:
            return ReadIndexed(r.gr, r.grAddress);
        case PORT_CRTC:
            return r.crtcAddress;
        case PORT_CRTC + 1:
            return ReadIndexed(r.crtc, r.crtcAddress);
        case PORT_STATUS_1:
            r.atAddressMode = 0;
            r.status1 = GetBeamStatus();
            return r.status1;
    }
    return UINT8_MAX;
}

// Where the port stands for a colour screen; 0 when nothing answers it now.
uint16_t Decode(uint16_t port) {
    const VGARegisters& r = vga->registers;
    const bool isColor = (r.miscOutput & kMiscColor) != 0;
    if (port < PORT_ATTRIBUTE) {
        port = isColor ? 0 : port + kMonoToColor;
    } else if (port >= PORT_ATTRIBUTE + 0x10 && !isColor) {
        port = 0;
    }
    return (r.eac & kEnabled) != 0 ? port : 0;
}

// The ports are bytes; wider accesses reach several, the lowest first.
void AccessPort(MonitorVCPU*, MonitorPortAccess* access) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < access->size; i++) {
        const auto port = static_cast<uint16_t>(access->port + i);
        const auto byte = static_cast<uint8_t>(access->value >> 8 * i);
        vga->resetPending |= access->isWrite;
        if (port == PORT_ENABLE) {
            if (access->isWrite) {
                vga->registers.eac = byte;
            }
            value |= uint32_t{vga->registers.eac} << 8 * i;
        } else if (access->isWrite) {
            WritePort(Decode(port), byte);
        } else {
            value |= uint32_t{ReadPort(Decode(port))} << 8 * i;
        }
    }
    if (!access->isWrite) {
        access->value = value;
    }
}
MONITOR_PORT_HANDLER("VGAPorts", AccessPort);

// ---- Start, reset and restore ------------------------------------------------------------------

void LookAnew() {
    const MXRecLockScope lock(&vga->lock);
    {
        const MXLockScope userLock(&vga->userLock);
        vga->sizeChanged = vga->redrawAll = vga->fontChanged = vga->paletteChanged = 1;
        vga->updating = 0;
    }
    postAllowed = 0;
    UpdateMode();
    if (vga->blinkEnabled != 0) {
        nextBlink.Set(TimeTracker_GetApparentTime());
    }
}

void ServeMessage(MonitorVCPU*, std::string_view, const ChannelMsg& msg) {
    if (msg.argument == VGA_MESSAGE_REFRESH) {
        LookAnew();
    }
}
MONITOR_CHANNEL_HANDLER("vgaChannel", ServeMessage);

void Start(MonitorVCPU*) {
    vga = kSharedVGA.Get();
    svga = kSharedSVGA.Get();
    if (vga->ready != 0) {
        LookAnew();
    }
}
MONITOR_START_HANDLER(Start);

}  // namespace

// The caller may hold the VM lock, which ranks above the VGA's.
namespace {

class DeviceLock {
  public:
    DeviceLock() { Device_Lock(device_); }
    ~DeviceLock() { Device_Unlock(device_); }
    DeviceLock(const DeviceLock&) = delete;
    DeviceLock& operator=(const DeviceLock&) = delete;

  private:
    Device* const device_ = Device_Lookup("VGA");
};

}  // namespace

bool VGA_ReadWindow(uint32_t region, uint64_t offset, std::span<uint8_t> bytes) {
    if (vga == nullptr || region != vga->region) {
        return false;
    }
    const DeviceLock lock;
    const uint32_t latch = vga->registers.latch;
    for (size_t i = 0; i < bytes.size(); i++) {
        bytes[i] = ReadMemory(offset + i);
    }
    vga->registers.latch = latch;
    return true;
}

bool VGA_WriteWindow(uint32_t region, uint64_t offset, std::span<const uint8_t> bytes) {
    if (vga == nullptr || region != vga->region) {
        return false;
    }
    const DeviceLock lock;
    for (size_t i = 0; i < bytes.size(); i++) {
        WriteWindow(offset + i, 1, bytes[i]);
    }
    return true;
}
