/*
 * Sizes and maps the frame buffer's memory, and copies rectangles within it. SVGAGFB_Init gets the
 * sizes from the overhead model, fits the largest mode into them and writes both to registers;
 * SVGAGFB_Alloc then maps as many bytes as the VRAM_SIZE register says and stores the sizes in the
 * configuration. A restore has the two apart, so the register and not Init's answer is what links
 * them. SVGAGFB_CopyRect works on the mapped memory later and reports the changed rectangle to the
 * screens.
 */
#include "devices/svga/screen/svgaGFB.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/screen/svgaUpdate.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaConfig.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/raster/rasterops.h"
#include "lib/region/rect.h"
#include "lib/string/str.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/vmOvhd.h"

namespace {

constexpr uint32_t kMaxBytes = 0x8000000;  // what the BAR can show
// Only passed to the model as the size to aim for. The answer is cut to kMaxBytes, which is half
// of this.
constexpr uint32_t kTargetBytes = 0x10000000;
constexpr uint32_t kDefaultVRAMSize = 0x1000000;
// Just fits kMaxBytes: 6688 * 5016 * 4 is 134188032 of 134217728 bytes. SVGAGFB_FitResolution
// arrives at the same two numbers for that size.
constexpr SVGAScreenSize kLargestTopology = {6688, 5016};

// The overhead model reserved the memory, so it knows.
uint32_t AskModel(const char* question) {
    // A call in the model's language, such as (svga-get-fb-size-in-bytes #f 5 #t #f #t 268435456)
    // for a new machine with guest id 5 and 3D. The order of the arguments is what the model's
    // functions expect.
    const std::string expression = Str_AsprintfOrPanic(
        "(%s %s %d #t %s %s %d)", question, Checkpoint_IsRestoring() ? "#t" : "#f",
        static_cast<int>(GuestOS_GetId()), SVGAConfig_VgaOnly() ? "#t" : "#f",
        SVGAConfig_3DEnabled() ? "#t" : "#f", kTargetBytes);
    const VMOvhdAnswer answer = VMOvhd_Eval(expression, VMOvhdMessages::Drop);
    // Without a usable number the largest size is assumed.
    if (!answer.IsInt()) {
        return kMaxBytes;
    }
    const int64_t bytes = Scheme_GetInt(answer.value);
    // Rounds down to whole pages, since the negated page size is a mask for its multiples. With
    // pages of 4096 bytes, 10000000 becomes 9998336.
    return static_cast<uint32_t>(std::clamp<int64_t>(bytes, 0, kMaxBytes)) &
           -static_cast<uint32_t>(kPageSize);
}

void SizeScreens(SVGAShared* svga, uint32_t bytes) {
    const bool autodetect = ConfigDB_GetBool(true, "svga.autodetect");
    const int32_t maxWidth = ConfigDB_GetInt32(2560, "svga.maxWidth");
    const int32_t maxHeight = ConfigDB_GetInt32(1600, "svga.maxHeight");
    const int32_t configuredDisplays = ConfigDB_GetInt32(1, "svga.numDisplays");
    Log("SVGA-GFB: Config settings: autodetect=%d, numDisplays=%d, maxWidth=%d, maxHeight=%d\n",
        autodetect, configuredDisplays, maxWidth, maxHeight);
    SVGAScreenSize size = kLargestTopology;
    // Holds for autodetection only; the configured number replaces it otherwise.
    uint32_t numDisplays =
        GuestOS_ConfigGetBool("svga.autodetectLimitPorts") ? 2 : kSVGAMaxDisplays;
    if (!autodetect) {
        const auto limit = [](int32_t value) {
            return static_cast<uint32_t>(
                std::clamp<int32_t>(value, 0, static_cast<int32_t>(kSVGAMaxScreenSize)));
        };
        // The width is rounded up to a multiple of 8 after the clamp, so 1366 becomes 1368.
        // Negative settings become 0.
        size = {(limit(maxWidth) + 7) & ~7u, limit(maxHeight)};
        numDisplays = static_cast<uint32_t>(
            std::clamp<int32_t>(configuredDisplays, 1, static_cast<int32_t>(kSVGAMaxDisplays)));
    }
    Log("SVGA-GFB: Desired maximum display topology: wh(%d, %d)\n", size.width, size.height);
    Log("SVGA-GFB: Autodetected target gfbSize = %d\n", kTargetBytes);
    Log("SVGA-GFB: Using Initial       gfbSize = %d\n", bytes);
    // Whatever was asked for, the registers only promise a mode that fits into the memory.
    size = SVGAGFB_FitResolution(size, bytes);
    Log("SVGA-GFB: Max wh(%d, %d), number of displays: %d\n", size.width, size.height, numDisplays);
    svga->Set(SVGA_REG_MAX_WIDTH, size.width);
    svga->Set(SVGA_REG_MAX_HEIGHT, size.height);
    svga->Set(SVGA_REG_NUM_DISPLAYS, numDisplays);
}

// A machine that is migrated or powered on again is sized by these.
void StoreSizes(const SVGAShared& svga) {
    const bool gbObjects = SVGAConfig_GBObjects();
    const bool unrestricted = ConfigDB_GetBool(true, "svga.autodetect") &&
                              HWVersionQEV_ConfigGetBool("svga.enableNoBBRestriction");
    const auto primary = static_cast<int32_t>(svgaUser.maxPrimaryBytes);
    // The setting is left alone if it already has this value, for VGA alone, for 3D without
    // guest-backed objects, and where the hardware version lifts the restriction under
    // autodetection.
    if (!SVGAConfig_VgaOnly() && (gbObjects || !SVGAConfig_3DEnabled()) && !unrestricted &&
        ConfigDB_GetInt32(kDefaultVRAMSize, "svga.vramSize") != primary) {
        ConfigDB_SetInt32(primary, "svga.vramSize");
    }
    // SVGAGFB_GetCheckpointedSize reads this back for the machine that is restored.
    ConfigDB_SetInt32(static_cast<int32_t>(svgaUser.frameBufferBytes), "skelp.checkpointFBSize");
    if (gbObjects) {
        ConfigDB_SetInt32(static_cast<int32_t>(svga.Get(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM)),
                          "skelp.checkpointSVGAPrimarySize");
    }
}

// The box, unless a side is too long.
std::optional<miBox> MakeBox(uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    constexpr uint64_t kLongest = INT32_MAX - 1;
    // Added up in 64 bits, because the guest chooses all four numbers: x = 0xFFFFFFF0 with a width
    // of 0x20 would wrap to 16 and look harmless. Past this test the casts to signed numbers keep
    // their values.
    if (x + uint64_t{width} > kLongest || y + uint64_t{height} > kLongest) {
        return {};
    }
    const auto left = static_cast<int32_t>(x);
    const auto top = static_cast<int32_t>(y);
    return miBox{left, top, left + static_cast<int32_t>(width), top + static_cast<int32_t>(height)};
}

// Clips `box` to the screen, and `other` by as much. False when nothing is left.
bool ClipBoth(const miBox& screen, miBox* box, miBox* other) {
    // The distance has to be taken before the clip. On a screen 800 wide, a box from 700 to 900
    // and another from 100 to 300 are -600 apart; the first is cut to 700 to 800, and the second
    // becomes 100 to 200.
    const miPoint distance = {other->x1 - box->x1, other->y1 - box->y1};
    if (!Rect_Intersect(box, *box, screen)) {
        return false;
    }
    *other = Rect_Offset(*box, distance);
    return true;
}

}  // namespace

SVGAScreenSize SVGAGFB_FitResolution(SVGAScreenSize wanted, uint32_t frameBufferBytes) {
    if (uint64_t{wanted.width} * wanted.height * 4 <= frameBufferBytes) {
        return wanted;
    }
    // 4 by 3, with pixels of 4 bytes.
    const auto unit = static_cast<uint32_t>(std::sqrt(frameBufferBytes / 48));
    const SVGAScreenSize size = {4 * unit & ~7u, 3 * unit};
    Log("SVGA-GFB: Truncated maximum resolution for register modes to VRAM size: VRAM=%d bytes, "
        "max wh(%d, %d)\n",
        frameBufferBytes, size.width, size.height);
    return size;
}

void SVGAGFB_Init() {
    SVGAShared* const svga = svgaUser.shared;
    const uint32_t bytes = AskModel("svga-get-fb-size-in-bytes");
    SizeScreens(svga, bytes);
    svga->Set(SVGA_REG_VRAM_SIZE, bytes);
    // Without guest-backed objects the primary surface lives in the frame buffer, so one size
    // limits both.
    svgaUser.maxPrimaryBytes = bytes;
    if (SVGAConfig_GBObjects()) {
        svgaUser.maxPrimaryBytes = AskModel("svga-get-primary-size-in-bytes");
        svga->Set(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM, svgaUser.maxPrimaryBytes);
        Log("SVGA-GFB: MaxPrimaryMem      register = %d\n", svgaUser.maxPrimaryBytes);
    }
    if (!Checkpoint_IsRestoring()) {
        SVGAGFB_Alloc();
    }
}

void SVGAGFB_Alloc() {
    const SVGAShared& svga = *svgaUser.shared;
    svgaUser.frameBufferBytes = svga.Get(SVGA_REG_VRAM_SIZE);
    Log("SVGA-GFB: Allocated gfbSize=%d\n", svgaUser.frameBufferBytes);
    if (svgaUser.frameBufferBytes != 0) {
        svgaUser.frameBuffer = static_cast<uint8_t*>(
            Mem_Map(OvhdUser_SVGAFB, svgaUser.frameBufferBytes, nullptr, MEM_SHARED | MEM_KEEP));
        VERIFY_ALLOCATED(svgaUser.frameBuffer);
    }
    svgaUser.configuredVRAMSize = svgaUser.maxPrimaryBytes;
    StoreSizes(svga);
}

void SVGAGFB_Free() {
    if (svgaUser.frameBuffer != nullptr) {
        Mem_Unmap(svgaUser.frameBuffer);
    }
    // Both are cleared, so a second call finds nothing to unmap.
    svgaUser.frameBuffer = nullptr;
    svgaUser.frameBufferBytes = 0;
}

uint32_t SVGAGFB_GetCheckpointedSize() {
    const auto bytes =
        static_cast<uint32_t>(ConfigDB_GetInt32(kMaxBytes, "skelp.checkpointFBSize"));
    // SVGAGFB_Alloc stores whole pages, so another size can't have come from there.
    if (bytes % kPageSize != 0) {
        Log("SVGAGFB: Bogus checkpointedFBSize, assuming max size\n");
        return kMaxBytes;
    }
    return bytes;
}

uint32_t SVGAGFB_GetConfiguredVRAMSize() { return svgaUser.configuredVRAMSize; }

uint32_t SVGAGFB_GetVRAMSize() {
    // Can be asked before the shared state exists, and then answers 0.
    return svgaUser.shared == nullptr ? 0 : svgaUser.shared->Get(SVGA_REG_VRAM_SIZE);
}

uint32_t SVGAGFB_GetPrimaryLimit() {
    return svgaUser.gbObjects ? svgaUser.shared->Get(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM)
                              : SVGAGFB_GetVRAMSize();
}

bool SVGAGFB_CopyRect(uint32_t sourceX, uint32_t sourceY, uint32_t x, uint32_t y, uint32_t width,
                      uint32_t height) {
    const SVGAShared& svga = *svgaUser.shared;
    const std::optional<miBox> from = MakeBox(sourceX, sourceY, width, height);
    const std::optional<miBox> to = MakeBox(x, y, width, height);
    if (!from || !to) {
        return false;
    }
    miBox source = *from;
    miBox destination = *to;
    const miBox screen = {0, 0, static_cast<int32_t>(svga.Get(SVGA_REG_WIDTH)),
                          static_cast<int32_t>(svga.Get(SVGA_REG_HEIGHT))};
    // Two passes, since either rectangle may stick out. The second cut is carried back to the
    // destination, and afterwards both lie on the screen with equal sizes. If one of them vanishes
    // there is nothing to copy, which counts as success.
    if (!ClipBoth(screen, &destination, &source) || !ClipBoth(screen, &source, &destination)) {
        return true;
    }
    const uint32_t pitch = svga.Get(SVGA_REG_BYTES_PER_LINE);
    // Everything from the start of the memory to the lowest row that either rectangle touches. It
    // must lie within VRAM, and the comparison also makes the cast to 32 bits in the mapping
    // exact.
    const uint64_t bytes =
        uint64_t{pitch} * static_cast<uint32_t>(std::max(source.y2, destination.y2));
    if (bytes > svga.Get(SVGA_REG_VRAM_SIZE)) {
        return false;
    }
    // Comes before the mapping, so that updates still waiting are dealt with before the copy
    // changes the pixels.
    SVGAUpdate_FlushAll();
    uint8_t* const pixels = SVGAGMR_Map({kSVGAGMRFrameBuffer, 0}, static_cast<uint32_t>(bytes),
                                        SVGA_GMR_READ | SVGA_GMR_WRITE);
    if (pixels == nullptr) {
        return true;
    }
    // Source and destination are the same memory and may overlap. The bits are rounded up to whole
    // bytes: a depth of 15 takes 2.
    Raster_CopyRect(pixels, pitch, pixels, pitch, (svga.Get(SVGA_REG_BITS_PER_PIXEL) + 7) / 8,
                    static_cast<uint32_t>(source.x1), static_cast<uint32_t>(source.y1),
                    static_cast<uint32_t>(destination.x1), static_cast<uint32_t>(destination.y1),
                    static_cast<uint32_t>(Rect_Width(destination)),
                    static_cast<uint32_t>(Rect_Height(destination)));
    SVGAGMR_Unmap();
    return SVGAScreen_DirtyRect(destination);
}
