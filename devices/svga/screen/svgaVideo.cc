/*
 * Turns register values written by the guest into overlays on the host's screens. SVGAVideo_Escape
 * only stores values until a flush command comes; then SVGAVideoFlush validates them, computes the
 * frame's layout, makes or reuses a surface, uploads the frame from guest memory and places the
 * overlay. If any step before placing fails, the overlay is taken off the screens. A unit's index
 * in `units` is also its overlay number for the compositor. Checkpoints hold the registers alone,
 * and surfaces are made again by a flush.
 */
#include "devices/svga/screen/svgaVideo.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>
#include <vector>

#include "devices/svga/memory/svgaGMR.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/region/rect.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbScreenComp.h"

namespace {

constexpr uint32_t kUnits = 32;
constexpr uint32_t kShownUnits = 4;  // the others only have registers
constexpr uint32_t kMaxSide = 4096;
constexpr uint32_t kMaxDataBytes = 128 << 20;
// Two overlays of 1920x1080 take 16588800 bytes and fit below this limit of 16773119; a third
// doesn't.
constexpr uint32_t kMaxSurfaceBytes = 0xFFEFFF;  // of all together, at 4 bytes a pixel
constexpr uint32_t kColorKeyUsed = 0x1;          // of `flags`

// What the guest writes, by register number, and what a checkpoint has.
struct Registers {
    uint32_t enabled;
    uint32_t flags;
    uint32_t dataOffset;
    uint32_t format;  // VideoFormat
    uint32_t colorKey;
    uint32_t dataSize;
    uint32_t width;  // of the frame
    uint32_t height;
    Svga3dRect source;       // of the frame
    Svga3dRect destination;  // on the guest's desktop
    std::array<uint32_t, 3> pitches;
    // A guest that never writes this register has its frames read from the frame buffer.
    uint32_t dataGMR = kSVGAGMRFrameBuffer;
    uint32_t screen = 0xFFFFFFFF;  // none in particular
};
constexpr uint32_t kNumRegisters = 21;
// The order of the fields is the register numbering: `width` is 6, the first pitch is 16.
// SVGAVideo_Escape casts between this struct and an array of words, so there must be no padding,
// and moving a field would change both the guest's interface and the checkpoint.
static_assert(sizeof(Registers) == kNumRegisters * sizeof(uint32_t));

// Four characters.
enum VideoFormat : uint32_t {
    VIDEO_YV12 = 0x32315659,
    VIDEO_YUY2 = 0x32595559,
    VIDEO_UYVY = 0x59565955,
};

// The registers are what the guest asked for last; the other fields describe what exists on the
// host. They can differ until the next flush.
struct Unit {
    Registers registers = {};
    uint32_t surface = MKS_RENDER_NO_ID;
    // Of the surface.
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    bool isPlaced = false;

    // Format and sizes outlive a destroyed surface, hence the test. The product fits into 32 bits
    // because MakeSurface stores only sizes within kMaxSurfaceBytes.
    uint32_t SurfaceBytes() const { return surface != MKS_RENDER_NO_ID ? width * height * 4 : 0; }
};
std::array<Unit, kUnits> units;
bool isOn;

// ---- Surfaces ----------------------------------------------------------------------------------

// Two pixels share their colours, so the last one of an odd row has a neighbour that isn't shown.
uint32_t GetSurfaceWidth(const Registers& r) { return r.width + r.width % 2; }

void Remove(Unit* unit) {
    if (std::exchange(unit->isPlaced, false)) {
        const MKSLockScope lock;
        uint32_t cursor = 0;
        // The unit doesn't remember which screen it was placed on, so the overlay is cleared on
        // all of them.
        while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
            SWBScreenComp_ClearOverlay(screen->id, static_cast<uint32_t>(unit - units.data()));
        }
    }
}

void FreeSurface(Unit* unit) {
    // The overlay must go first, so that no screen still refers to the surface when it is
    // destroyed.
    Remove(unit);
    if (unit->surface != MKS_RENDER_NO_ID) {
        const MKSLockScope lock;
        MKSRenderOps_DestroySurface(std::exchange(unit->surface, MKS_RENDER_NO_ID));
    }
}

// False when all overlays together would take too much memory.
bool MakeSurface(Unit* unit, uint32_t format) {
    const Registers& r = unit->registers;
    // Successive frames of one format and size reuse the surface, and only the pixels are uploaded
    // anew.
    if (unit->surface != MKS_RENDER_NO_ID && unit->format == format &&
        unit->width == GetSurfaceWidth(r) && unit->height == r.height) {
        return true;
    }
    // Freed before the sum, so that this unit's old surface counts as 0 bytes. If the new one is
    // then refused, the unit is left without any.
    FreeSurface(unit);
    uint64_t bytes = uint64_t{GetSurfaceWidth(r)} * r.height * 4;
    for (const Unit& other : units) {
        bytes += other.SurfaceBytes();
    }
    if (bytes > kMaxSurfaceBytes) {
        return false;
    }
    unit->format = format;
    unit->width = GetSurfaceWidth(r);
    unit->height = r.height;
    const MKSLockScope lock;
    unit->surface = MKSRenderOps_DefineSurface({.format = format,
                                                .extent = {unit->width, unit->height, 1},
                                                .usageClass = MKS_SURFACE_VIDEO_OVERLAY});
    VERIFY(unit->surface != MKS_RENDER_NO_ID);
    return true;
}

// ---- Frames ------------------------------------------------------------------------------------

bool IsSide(uint32_t length) { return length >= 1 && length <= kMaxSide; }

// The desktop has places left of its origin and above it.
bool IsPlace(uint32_t position) {
    // Registers are unsigned, but 0xFFFFFFF6 means -10 here. The upper bound of 2147479551 leaves
    // room for a side of 4096, so that ToBox can add the size without overflow.
    return static_cast<int32_t>(position) <= static_cast<int32_t>(INT32_MAX - kMaxSide);
}

bool IsGeometryValid(const Registers& r) {
    // The subtractions are unsigned and wrap when the source is larger than the frame, but then
    // the comparison of the sizes themselves refuses it. In a frame 640 wide, a source 320 wide
    // may start at 320 at most.
    return IsSide(r.width) && IsSide(r.height) && IsSide(r.source.width) &&
           IsSide(r.source.height) && IsSide(r.destination.width) && IsSide(r.destination.height) &&
           r.source.x <= r.width - r.source.width && r.source.width <= r.width &&
           r.source.height <= r.height && r.source.y <= r.height - r.source.height &&
           IsPlace(r.destination.x) && IsPlace(r.destination.y);
}

// A frame in guest memory.
struct Layout {
    uint32_t format;  // of its surface; 0 when the frame can't be
    uint64_t bytes;
};

Layout GetLayout(const Registers& r) {
    const auto [pitch, chroma1, chroma2] = r.pitches;
    switch (r.format) {
        case VIDEO_YV12:
            // The colour planes have half the width and height, so both sides must be even. A
            // frame of 640x480 with pitches of 640, 320 and 320 takes 307200 + 153600 = 460800
            // bytes.
            if (r.width % 2 != 0 || r.height % 2 != 0 || pitch < r.width || chroma1 < r.width / 2 ||
                chroma2 < r.width / 2) {
                return {};
            }
            return {SVGA3D_YV12,
                    uint64_t{pitch} * r.height + (uint64_t{chroma1} + chroma2) * (r.height / 2)};
        case VIDEO_YUY2:
        case VIDEO_UYVY:
            // Each pair of pixels takes four bytes and an odd last pixel a whole pair: a width of
            // 5 needs 12 bytes.
            if (pitch < (r.width + 1) / 2 * 4) {
                return {};
            }
            return {r.format == VIDEO_YUY2 ? SVGA3D_YUY2 : SVGA3D_UYVY, uint64_t{pitch} * r.height};
    }
    static bool logged = false;
    // Logged once only, since the guest may flush an unsupported format again for each frame.
    if (!std::exchange(logged, true)) {
        Log("%s: Video format not supported (%08x)\n", "SVGAVideoFlush", r.format);
    }
    return {};
}

// A surface's planes follow one another without gaps, with half the pitch for the colours.
std::vector<uint8_t> PackPlanes(const Registers& r, const uint8_t* data) {
    std::vector<uint8_t> packed;
    packed.reserve(size_t{r.width} * r.height * 3 / 2);
    for (size_t plane = 0; plane < r.pitches.size(); plane++) {
        const uint32_t divisor = plane == 0 ? 1 : 2;
        // Copies the visible bytes of each row but advances by the guest's pitch. A plane starts
        // where the last full row of the previous one ends, which is how GetLayout counts the
        // bytes.
        for (uint32_t y = 0; y < r.height / divisor; y++) {
            packed.insert(packed.end(), data, data + r.width / divisor);
            data += r.pitches[plane];
        }
    }
    return packed;
}

bool Upload(const Unit& unit, uint64_t bytes) {
    const Registers& r = unit.registers;
    // The caller has limited `bytes` to kMaxDataBytes, so the cast loses nothing. When mapping
    // fails there is nothing to unmap.
    uint8_t* const data =
        SVGAGMR_Map({r.dataGMR, r.dataOffset}, static_cast<uint32_t>(bytes), SVGA_GMR_READ);
    if (data == nullptr) {
        return false;
    }
    // Declared out here because `view.data` may point into it until the surface has been written.
    std::vector<uint8_t> packed;
    MKSRenderImageMap view = {};
    view.format = unit.format;
    view.extent = {unit.width, unit.height, 1};
    view.rowPitch = r.pitches[0];
    view.data = data;
    if (unit.format == SVGA3D_YV12) {
        packed = PackPlanes(r, data);
        // The packed copy has no gaps, so the guest's pitch no longer applies. The other formats
        // are read straight from guest memory with the guest's pitch.
        view.rowPitch = r.width;
        view.data = packed.data();
    }
    // Needs the format, extent and final row pitch, so it comes after the planes are packed.
    SVGA3dSurface_ComputeSlicePitch(&view);
    {
        const MKSLockScope lock;
        mksRenderOps.active.WriteSurfaceBox(view, {unit.surface, 0, 0},
                                            MKS_MAP_WRITE | MKS_MAP_DISCARD,
                                            {0, 0, 0, unit.width, unit.height, 1, 0, 0, 0});
    }
    // The mapping is kept until the write is done, as `view` may point directly into guest memory.
    SVGAGMR_Unmap();
    return true;
}

miBox ToBox(const Svga3dRect& rect) {
    const auto x = static_cast<int32_t>(rect.x);
    const auto y = static_cast<int32_t>(rect.y);
    return {x, y, x + static_cast<int32_t>(rect.width), y + static_cast<int32_t>(rect.height)};
}

// On the first screen that the overlay meets.
void Place(Unit* unit) {
    const Registers& r = unit->registers;
    const miBox destination = ToBox(r.destination);
    // The destination may have moved to another screen, where the old overlay would otherwise
    // remain.
    Remove(unit);
    const MKSLockScope lock;
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        miBox common;
        if (Rect_Intersect(&common, destination, SWBScreen_GetRect(*screen))) {
            const bool hasKey = (r.flags & kColorKeyUsed) != 0;
            // The destination becomes relative to the screen: x of 2000 is 80 on a screen that
            // starts at 1920. The colour key is cut to 24 bits, so a real key can't be mistaken
            // for -1, which is passed when no key is used.
            SWBScreenComp_SetOverlay(
                screen->id, static_cast<uint32_t>(unit - units.data()),
                {.source = unit->surface,
                 .colorKey = hasKey ? static_cast<int32_t>(r.colorKey & 0xFFFFFF) : -1,
                 .destRect = Rect_Offset(destination, {-screen->x, -screen->y}),
                 .sourceRect = ToBox(r.source),
                 .clip = nullptr});
            unit->isPlaced = true;
            // An overlay that spans two screens shows on the first one only. If it meets none, it
            // stays unplaced but keeps its surface.
            return;
        }
    }
}

void SVGAVideoFlush(Unit* unit) {
    const Registers& r = unit->registers;
    // The geometry is checked first because the later arithmetic relies on sides of at most 4096.
    // The size is checked before MakeSurface, so an oversized frame doesn't cost the unit its
    // present surface.
    if (isOn && svgaUser.shared->IsEnabled() && r.enabled != 0 && IsGeometryValid(r)) {
        const Layout layout = GetLayout(r);
        if (layout.format != 0 && layout.bytes <= kMaxDataBytes &&
            MakeSurface(unit, layout.format) && Upload(*unit, layout.bytes)) {
            return Place(unit);
        }
    }
    Remove(unit);
}

}  // namespace

void SVGAVideo_Init() {
    isOn = ConfigDB_GetBool(true, "svga.enableVideoOverlays");
    // This forgets surface ids without destroying them, so existing surfaces must be released by
    // SVGAVideo_FreeAll beforehand.
    units.fill({});
}

void SVGAVideo_Escape(std::span<const uint32_t> payload) {
    enum Command : uint32_t { SET_REGISTERS = 0x20001, FLUSH = 0x20002 };
    constexpr size_t kHeader = 2;  // the command and the overlay's number
    if (payload.size() < kHeader || payload[1] >= kUnits) {
        return;
    }
    Unit& unit = units[payload[1]];
    if (payload[0] == FLUSH && payload[1] < kShownUnits) {
        SVGAVideoFlush(&unit);
        // Requested even if the flush has removed the overlay, since that changes the picture as
        // well.
        MKSFrame_Request();
    } else if (payload[0] == SET_REGISTERS) {
        auto values = std::bit_cast<std::array<uint32_t, kNumRegisters>>(unit.registers);
        // Pairs of register number and value follow the header: 0x20001, 0, 0, 1, 6, 640 enables
        // overlay 0 and sets its frame width to 640. Numbers from 21 on are skipped, and so is a
        // last word without a partner.
        for (size_t i = kHeader; i + 1 < payload.size(); i += 2) {
            if (payload[i] < values.size()) {
                values[payload[i]] = payload[i + 1];
            }
        }
        unit.registers = std::bit_cast<Registers>(values);
    }
}

void SVGAVideo_FlushAll() {
    // Higher units never get a surface, as SVGAVideo_Escape doesn't flush them either.
    for (uint32_t i = 0; i < kShownUnits; i++) {
        SVGAVideoFlush(&units[i]);
    }
}

void SVGAVideo_FreeAll() {
    // The registers stay, so SVGAVideo_FlushAll can bring the overlays back later.
    for (Unit& unit : units) {
        FreeSurface(&unit);
    }
}

void SVGAVideo_Checkpoint(CheckpointState* state) {
    uint32_t count = kUnits;
    uint32_t size = sizeof(Registers);
    Checkpoint_Uint32(state, "numOverlayUnits", &count);
    Checkpoint_Uint32(state, "overlayUnitSize", &size);
    // Count and size may come back from a checkpoint with other values. The limits here and in the
    // loop keep the blocks within Registers and `units`; with a smaller size, the fields beyond it
    // keep their values.
    size = std::min<uint32_t>(size, sizeof(Registers));
    for (uint32_t i = 0; i < std::min(count, kUnits); i++) {
        Checkpoint_Block(state, {"overlayUnit", i}, &units[i].registers, size);
    }
}
