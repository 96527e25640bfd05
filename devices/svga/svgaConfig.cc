/*
 * Reads the adapter's settings and turns them into registers, memory limits and display modes.
 * SVGAConfig_Read fills svgaConfig and the shared flags first; SVGAConfig_SizeMemory then needs
 * the capabilities and the frame buffer's size, and sets the memory registers and the host's
 * colours. Three switches (VGA only, 3D, guest-backed objects) are read from the configuration
 * until SVGAConfig_Freeze keeps them, under a lock of their own. A mode is first computed without
 * side effects and written to the registers only if it fits.
 */
#include "devices/svga/svgaConfig.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svga.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/config/hwversionQEV.h"

SVGAConfig svgaConfig;

namespace {

constexpr uint32_t kKiB = 1 << 10;
constexpr uint32_t kMiB = 1 << 20;
constexpr uint32_t kGiB = 1 << 30;
// Counted in KB, as are the limits it is used with: 32 * 1024 KB are 32 MiB.
constexpr uint32_t kMinGraphicsMemoryKB = 32 * kKiB;
constexpr uint32_t kMinMobBytes = 4 * kMiB;
constexpr uint32_t kPitchAlignment = 32;
// The last page boundary below 4 GiB. Frame buffers must stay below it, so their size in whole
// pages fits a 32-bit register.
constexpr uint64_t kMaxFrameBufferBytes = 0xFFFFF000;
// Drivers that don't know of surfaces in guest memory draw into this much at most.
constexpr uint32_t kMaxTracedBytes = 16 * kMiB;

constexpr uint32_t kMaxGMRPages = 0x30000;
constexpr uint32_t kMaxGMRPagesGuestBacked = 0x10000;
constexpr uint32_t kFirstPaletteBase = 17;

// With vgaOnly set the other two are false, whatever their own settings say.
struct Switches {
    bool vgaOnly;
    bool has3D;
    bool gbObjects;
};
std::mutex switchesLock;
// Empty until the first Freeze and again after Unfreeze. Guarded by switchesLock, as questions
// come from any thread.
std::optional<Switches> frozen;

Switches ReadSwitches() {
    const bool vgaOnly = HWVersionQEV_ConfigGetBool("svga.allowVgaOnlyMode") &&
                         ConfigDB_GetBool(false, "svga.vgaOnly");
    return {.vgaOnly = vgaOnly,
            .has3D = !vgaOnly && HWVersionQEV_ConfigGetBool("mks.enable3d.available") &&
                     ConfigDB_GetBool(false, "mks.enable3d"),
            .gbObjects = !vgaOnly && HWVersionQEV_ConfigGetBool("svga.enableGBObjects")};
}

// Before Freeze each call reads the configuration again, so two calls may differ; from then on the
// kept copy answers.
Switches GetSwitches() {
    const std::lock_guard lock(switchesLock);
    return frozen ? *frozen : ReadSwitches();
}

// A negative setting counts as 0. The default passes through a signed number too, so it must stay
// below 2 GiB.
uint32_t GetUint(uint32_t defaultValue, const char* key) {
    return static_cast<uint32_t>(
        std::max(0, ConfigDB_GetInt32(static_cast<int32_t>(defaultValue), "%s", key)));
}

// Cuts the setting to 1 GiB, so that the sums made from it stay small.
uint32_t GetLimitedMemory(uint32_t defaultValue, const char* key) {
    return std::min(GetUint(defaultValue, key), kGiB);
}

// An installation over VNC with 16 bits a pixel: old installers take the host's depth.
bool IsHost16Bits() {
    if (ConfigDB_GetBool(false, "svga.spoof16bppHost")) {
        return true;
    }
    // The depth counts only when it is forced as well; a depth of 16 alone leaves the host at 32
    // bits.
    if (ConfigDB_GetBool(false, "remoteDisplay.forceDepth") &&
        ConfigDB_GetInt32(0, "RemoteDisplay.depth") == 16) {
        Log("SVGA: Enabling svga.spoof16bppHost hack for autoinstalls\n");
        return true;
    }
    return false;
}

struct ColorMasks {
    uint32_t red;
    uint32_t green;
    uint32_t blue;
};
constexpr ColorMasks kMasks8 = {0xFF, 0xFF, 0xFF};
constexpr ColorMasks kMasks16 = {0xF800, 0x07E0, 0x001F};
constexpr ColorMasks kMasks32 = {0xFF0000, 0xFF00, 0xFF};

void SetMasks(SVGAShared* svga, const ColorMasks& masks) {
    svga->Set(SVGA_REG_RED_MASK, masks.red);
    svga->Set(SVGA_REG_GREEN_MASK, masks.green);
    svga->Set(SVGA_REG_BLUE_MASK, masks.blue);
}

void SetHostFormat(SVGAShared* svga) {
    const bool is16Bits = IsHost16Bits();
    // Depth counts the colour bits and not the pixel's size: 24 of 32 bits carry colour, but all
    // 16 of 16.
    svga->Set(SVGA_REG_DEPTH, is16Bits ? 16 : 24);
    svga->Set(SVGA_REG_BITS_PER_PIXEL, is16Bits ? 16 : 32);
    svga->Set(SVGA_REG_HOST_BITS_PER_PIXEL, is16Bits ? 16 : 32);
    SetMasks(svga, is16Bits ? kMasks16 : kMasks32);
}

// The first case that applies wins: a fixed limit on hardware without flexible sizes, then the
// restored value, the user's setting, and last what the enabled features call for. The result may
// be 0 or too large, since the caller brings it into range.
uint32_t WantedMobBytes(const SVGAShared& svga, uint32_t limit, uint32_t graphicsMemoryKB) {
    if (!HWVersionQEV_ConfigGetBool("svga.flexibleMobMax")) {
        return limit;
    }
    // A restored machine must get the size it ran with, even if the settings have changed.
    // SizeGuestBacked left it under this key.
    if (Checkpoint_IsRestoring()) {
        return GetUint(0, "skelp.svga.mobMaxSize");
    }
    if (const uint32_t configured = GetUint(0, "svga.mobMaxSize")) {
        return configured;
    }
    if (SVGAConfig_3DEnabled()) {
        return limit;
    }
    return SVGAConfig_GBObjects()
               ? static_cast<uint32_t>(std::min<uint64_t>(uint64_t{graphicsMemoryKB} * kKiB, limit))
               : svga.Get(SVGA_REG_MEMORY_SIZE) - svga.Get(SVGA_REG_VRAM_SIZE);
}

void SizeGuestBacked(SVGAShared* svga) {
    // Without 3D the graphics memory follows from the register of the primary bounding box, in
    // bytes, so that must be set before.
    const uint32_t graphicsMemoryKB = svga->Has(SVGA_CAP_3D)
                                          ? SVGAConfig_GraphicsMemoryKB()
                                          : svga->Get(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM) / kKiB;
    // Surfaces lie in guest memory here, so the adapter's own memory is just the frame buffer.
    // WantedMobBytes reads this register and must be called after.
    svga->Set(SVGA_REG_MEMORY_SIZE, svga->Get(SVGA_REG_VRAM_SIZE));
    svga->Set(SVGA_REG_SUGGESTED_GBOBJECT_MEM_SIZE_KB, graphicsMemoryKB);
    const uint32_t limit = HostConfig_GetBool(false, "svga.unsafeFeatures") &&
                                   ConfigDB_GetBool(false, "svga.mobMaxSize256MB")
                               ? 256 * kMiB
                               : 128 * kMiB;
    const uint32_t wanted = WantedMobBytes(*svga, limit, graphicsMemoryKB);
    // The minimum is applied last and wins: a wish for 0 gives 4 MiB, one for 1 GiB gives the
    // limit of 128 or 256 MiB.
    svgaConfig.mobMaxBytes = std::max(std::min(limit, wanted), kMinMobBytes);
    svga->Set(SVGA_REG_MOB_MAX_SIZE, svgaConfig.mobMaxBytes);
    // Kept in the configuration for a later restore, which reads it back in WantedMobBytes.
    if (HWVersionQEV_ConfigGetBool("svga.flexibleMobMax")) {
        ConfigDB_SetInt32(static_cast<int32_t>(svgaConfig.mobMaxBytes), "skelp.svga.mobMaxSize");
    }
    if (HWVersionQEV_ConfigGetBool("svga.flexibleGraphicsMemory")) {
        ConfigDB_SetInt32(static_cast<int32_t>(graphicsMemoryKB), "skelp.svga.graphicsMemoryKB");
    }
    Log("SVGA: mobMaxSize=%d\n", svgaConfig.mobMaxBytes);
    Log("SVGA: graphicsMemoryKB=%d\n", graphicsMemoryKB);
}

// What the host keeps for the guest's surfaces counts as the adapter's memory.
void SizeHostBacked(SVGAShared* svga) {
    const uint32_t configured = SVGAConfig_VramSize();
    // Frame buffer memory configured beyond 128 MiB counts for surfaces. With 1 GiB configured
    // that is 896 MiB, more than the default 768; with 128 MiB or less it is 0, and the minimum
    // holds. Taking the smaller value first keeps the subtraction from going below 0.
    const uint32_t surfaces = std::max(GetLimitedMemory(768 * kMiB, "svga.hostMinimumMemorySize"),
                                       configured - std::min(configured, 128 * kMiB));
    // Surfaces are rounded up to 64 KiB. The sum is made in 64 bits, so that it can't wrap before
    // it is cut to 1 GiB.
    const uint64_t total = uint64_t{svga->Get(SVGA_REG_VRAM_SIZE)} +
                           ((uint64_t{surfaces} + 0xFFFF) & ~uint64_t{0xFFFF});
    svga->Set(SVGA_REG_MEMORY_SIZE, static_cast<uint32_t>(std::min<uint64_t>(total, kGiB)));
    svga->Set(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM, 0);
    svga->Set(SVGA_REG_SUGGESTED_GBOBJECT_MEM_SIZE_KB, 0);
    svgaConfig.mobMaxBytes = 128 * kMiB;
}

}  // namespace

// ---- Settings ----------------------------------------------------------------------------------

void SVGAConfig_Read() {
    // Replaces the whole structure, so the limits for objects are 0 until SVGAConfig_SizeMemory
    // has run.
    svgaConfig = {
        .noThreadSleep = ConfigDB_GetBool(false, "svga.noThreadSleep"),
        .threadPollUs = GetUint(10000, "svga.threadPollUS"),
        .threadPollPendingFencesUs = GetUint(100, "svga.threadPollPendingFencesUS"),
        .enableScreenDMA = ConfigDB_GetBool(false, "svga.enableScreenDMA"),
        .partialCmdBufCheckpoint = HWVersionQEV_ConfigGetBool("svga.partialCmdBufCheckpoint"),
        .guestBackedPrimaryAware = ConfigDB_GetBool(false, "svga.guestBackedPrimaryAware"),
        .mobMaxBytes = 0,
        .mobMaxBytesSupported = 0,
    };
    SVGAShared* const svga = svgaUser.shared;
    svga->vgaOnly = SVGAConfig_VgaOnly();
    svga->ignoreVGAPalette = ConfigDB_GetBool(false, "svga.ignoreVGAPalette");
    // -1 stands for a setting that isn't there; any other value of the refresh tick turns traces
    // on.
    svga->forceTraces = ConfigDB_GetInt32(-1, "svga.maxFullscreenRefreshTick") != -1 ||
                        ConfigDB_GetBool(false, "svga.forceTraces");
    svga->traceIntervalUs = GetUint(10000, "svga.traceFBCoaleseUS");

    uint32_t vbe = GetUint(1, "vbios.vbeLogLevel") & SVGA_VBE_LOG_LEVEL;
    if (!GuestOS_ConfigGetBool("svga.noWidescreenVBE")) {
        vbe |= SVGA_VBE_WIDE_MODES;
    }
    // Looks at vgaOnly, which must have been set above.
    if (!ConfigDB_GetBool(false, "vbios.vbeDisable") && svga->vgaOnly == 0) {
        vbe |= SVGA_VBE_ENABLED;
    }
    svga->vbeSettings = vbe;
    // The scratch array begins with register SVGA_REG_SCRATCH, hence the subtraction.
    svga->scratch[SVGA_REG_VBE - SVGA_REG_SCRATCH] = vbe;
}

void SVGAConfig_Freeze() {
    // Read before the lock is taken, which then covers only the comparison and the kept copy.
    const Switches now = ReadSwitches();
    const std::lock_guard lock(switchesLock);
    if (!frozen) {
        frozen = now;
        return;
    }
    if (now.vgaOnly != frozen->vgaOnly) {
        Panic("The VM's svga.vgaOnly setting cannot be changed while the VM is running.\n");
    }
    if (now.has3D != frozen->has3D) {
        Panic("The VM's 3D settings cannot be changed while the VM is running.\n");
    }
    if (now.gbObjects != frozen->gbObjects) {
        Panic("The VM's svga.enableGBObjects setting cannot be changed while the VM is running.\n");
    }
}

// From here on questions see the live configuration again, and the next Freeze keeps whatever it
// finds then.
void SVGAConfig_Unfreeze() {
    const std::lock_guard lock(switchesLock);
    frozen.reset();
}

bool SVGAConfig_VgaOnly() { return GetSwitches().vgaOnly; }
bool SVGAConfig_3DEnabled() { return GetSwitches().has3D; }
bool SVGAConfig_GBObjects() { return GetSwitches().gbObjects; }

// ---- Memory ------------------------------------------------------------------------------------

uint32_t SVGAConfig_VramSize() {
    // While autodetect is on, which is the default, svga.vramSize is not even read.
    return ConfigDB_GetBool(true, "svga.autodetect") ? 0
                                                     : GetLimitedMemory(16 * kMiB, "svga.vramSize");
}

uint32_t SVGAConfig_GraphicsMemoryKB() {
    // In KB, so 3 * kMiB stands for 3 GiB. A setting of 1000 is raised to 32768, and one beyond
    // the limit is cut to it.
    const uint32_t limit =
        HWVersionQEV_ConfigGetBool("svga.maxGraphicsMemory3GB") ? 3 * kMiB : 2 * kMiB;
    return std::clamp(GetUint(256 * kKiB, "svga.graphicsMemoryKB"), kMinGraphicsMemoryKB, limit);
}

uint64_t SVGAConfig_3DMemorySize() {
    // One copy answers both questions below, so they can't come from different states of the
    // settings.
    const Switches switches = GetSwitches();
    if (!switches.has3D) {
        return 0;
    }
    return switches.gbObjects ? uint64_t{SVGAConfig_GraphicsMemoryKB()} * kKiB
                              : SVGAGFB_GetVRAMSize();
}

void SVGAConfig_SizeMemory() {
    SVGAShared* const svga = svgaUser.shared;
    const bool gbObjects = svga->Has(SVGA_CAP_GBOBJECTS);
    // An ID of 0 goes with VGA-only mode, otherwise the first ID.
    svga->Set(SVGA_REG_ID, svga->vgaOnly != 0 ? 0 : kSVGAFirstID);
    svga->paletteBase = kFirstPaletteBase;
    svga->Set(SVGA_REG_SCRATCH_SIZE, kSVGAScratchRegisters);
    svga->Set(SVGA_REG_GMR_MAX_IDS, 64);
    svga->Set(SVGA_REG_GMR_MAX_DESCRIPTOR_LENGTH, 4096);
    svga->Set(SVGA_REG_MEM_REGS, svga->Has(SVGA_CAP_EXTENDED_FIFO)
                                     ? uint32_t{SVGA_FIFO_REGISTERS}
                                     : uint32_t{SVGA_FIFO_CAPABILITIES});
    svga->Set(SVGA_REG_GMRS_MAX_PAGES, gbObjects ? kMaxGMRPagesGuestBacked : kMaxGMRPages);
    gbObjects ? SizeGuestBacked(svga) : SizeHostBacked(svga);
    svgaConfig.mobMaxBytesSupported = svgaConfig.mobMaxBytes;
    SetHostFormat(svga);
}

// ---- Modes -------------------------------------------------------------------------------------

bool SVGAMode_Compute(uint32_t width, uint32_t height, uint32_t bitsPerPixel, uint32_t pitch,
                      uint32_t vramBytes, SVGAMode* mode) {
    // Depths other than 8, 16 and 32 bits find no masks and are turned down. `mode` is written
    // only on success.
    const ColorMasks* masks = bitsPerPixel == 8    ? &kMasks8
                              : bitsPerPixel == 16 ? &kMasks16
                              : bitsPerPixel == 32 ? &kMasks32
                                                   : nullptr;
    if (masks == nullptr || width > kSVGAMaxScreenSize || height > kSVGAMaxScreenSize) {
        return false;
    }
    // Rounds up to whole pages, in 64 bits since the guest's pitch can be any 32-bit number. With
    // pages of 4096 bytes, 600 lines of 3200 bytes take 1920000 bytes and become 1921024.
    const auto bytesFor = [=](uint32_t bytesPerLine) {
        return (uint64_t{height} * bytesPerLine + kPageSize - 1) & -uint64_t{kPageSize};
    };
    // Can't overflow: the width is at most 8192 by now, which makes 32768 bytes at 32 bits a
    // pixel.
    const uint32_t least = width * (bitsPerPixel / 8);
    // Lines are padded to 32 bytes: 801 pixels of 8 bits take 832.
    uint32_t bytesPerLine = (least + kPitchAlignment - 1) & -kPitchAlignment;
    // The guest's own pitch is taken as it is, without alignment. If it is too small or makes the
    // picture too large, the computed one stays and the mode may still succeed.
    if (pitch != 0 && pitch >= least && bytesFor(pitch) <= vramBytes) {
        bytesPerLine = pitch;
    }
    const uint64_t bytes = bytesFor(bytesPerLine);
    if (bytes >= kMaxFrameBufferBytes || bytes > vramBytes) {
        return false;
    }
    *mode = {.bytesPerLine = bytesPerLine,
             .depth = bitsPerPixel == 32 ? 24 : bitsPerPixel,
             .frameBufferBytes = static_cast<uint32_t>(bytes),
             .redMask = masks->red,
             .greenMask = masks->green,
             .blueMask = masks->blue};
    return true;
}

bool SVGAMode_Apply(uint32_t pitch) {
    SVGAShared* const svga = svgaUser.shared;
    const uint32_t width = svga->Get(SVGA_REG_WIDTH);
    const uint32_t height = svga->Get(SVGA_REG_HEIGHT);
    SVGAMode mode;
    // All checks come before the first register is written, so a mode that is turned down leaves
    // the former one in place.
    if (width > svga->Get(SVGA_REG_MAX_WIDTH) || height > svga->Get(SVGA_REG_MAX_HEIGHT) ||
        !SVGAMode_Compute(width, height, svga->Get(SVGA_REG_BITS_PER_PIXEL), pitch,
                          svga->Get(SVGA_REG_VRAM_SIZE), &mode)) {
        return false;
    }
    const bool hasPalette = mode.depth == 8;
    svga->Set(SVGA_REG_BYTES_PER_LINE, mode.bytesPerLine);
    svga->Set(SVGA_REG_DEPTH, mode.depth);
    svga->Set(SVGA_REG_PSEUDOCOLOR, hasPalette);
    SetMasks(svga, {mode.redMask, mode.greenMask, mode.blueMask});
    svga->Set(SVGA_REG_FB_OFFSET, 0);
    svga->Set(SVGA_REG_FB_SIZE, mode.frameBufferBytes);
    // For drivers without guest-backed objects, 3840 x 2160 at 32 bits has 33177600 bytes, of
    // which the first 16777216 are traced.
    svga->tracedBytes = svgaUser.gbObjects ? mode.frameBufferBytes
                                           : std::min(mode.frameBufferBytes, kMaxTracedBytes);
    if (hasPalette) {
        SVGAThread_PostRequestLazy(svga, SVGA_REQUEST_PALETTE);
    }
    // Comes last, when the registers hold the new mode in full.
    SVGAScreen_RebuildLegacy();
    return true;
}
