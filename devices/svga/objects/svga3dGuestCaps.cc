/*
 * Works out which 3D capabilities the guest may see. At power-on the host's set is built from the
 * renderer's limits, adjusted, cut to fixed maxima and checked for contradictions; the guest's set
 * is then derived from it and a compatibility level. When restoring, that last step is skipped and
 * SVGA3dCaps_ClampToHost fits the saved set to the host instead. Both ways end in
 * SVGA3dCaps_DeriveFormatSets, which rebuilds the format support and publishes a copy under a lock
 * of its own. Any later change to the guest's set needs that call again, or the derived data goes
 * stale.
 */
#include "devices/svga/objects/svga3dGuestCaps.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <mutex>
#include <string>

#include "devices/svga/objects/svga3d.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaCapabilities.h"
#include "devices/svga/svgaConfig.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/vmfeature/vmFeatureSources.h"
#include "mks/swb/renderMain.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/cpu/featureCompat.h"

SVGA3dGuestCaps svga3dGuestCaps;

namespace {

// Limit cuts values down to several of these maxima and kChecksOf3D tests against the same
// constants. If the two came to differ, a value that Limit had let through could make
// SVGA3dCaps_Init panic.
constexpr uint32_t kMaxSurfaceEdge = 0x8000;
constexpr uint32_t kMaxVertexBuffers = 32;
constexpr uint32_t kMaxVertexBuffersBeforeSM41 = 16;
constexpr uint32_t kMaxTextureArraySize = 512;
constexpr uint32_t kMaxVertexShaderTextures = 4;
constexpr uint32_t kMaxConstantBuffers = 16;
constexpr uint32_t kMax2DTextureSize = 4096;
constexpr uint32_t kMax2DTextureSize8K = 8192;

// Both are read from the configuration once, at the start of SVGA3dCaps_Init.
bool dumps;
SVGA3dCapsDetail detail;

// For threads that may not take the user lock.
std::mutex publishedLock;
// A copy of the guest's set, taken in SVGA3dCaps_DeriveFormatSets. It is touched only while
// publishedLock is held.
SVGA3dCaps published;

SVGA3dCaps& Host() { return svga3dGuestCaps.host; }
SVGA3dCaps& Guest() { return svga3dGuestCaps.guest; }

void Dump(const SVGA3dCaps& caps, const SVGA3dCapSet* shown) {
    if (dumps) {
        SVGA3dCaps_Dump(caps, shown, detail);
    }
}

// Marks the first count capabilities. Bits are only added, so a second call can widen the covered
// range but not shrink it; resetting svga3dGuestCaps clears them.
void Cover(uint32_t count) {
    for (uint32_t i = 0; i < count; i++) {
        svga3dGuestCaps.covered.set(i);
    }
}

// ---- Levels ------------------------------------------------------------------------------------

struct LevelRow {
    // The lowest level at which the row applies. It goes on applying at higher levels unless a
    // later row has the same index.
    uint32_t level;
    uint32_t index;
    // The raw 32 bits; for a FLOAT_CAP these are the bits of the float, not a converted number.
    uint32_t value;
};
// The order of rows matters, since SVGA3dCaps_OfLevel lets later rows overwrite earlier ones.
// Where a capability has several rows, those of higher levels must follow those of lower ones.
constexpr LevelRow kLevelRows[] = {
#define CAP(level, name, value) {level, SVGA3D_CAP_##name, value},
#define FLOAT_CAP(level, name, value) \
    {level, SVGA3D_CAP_##name, std::bit_cast<uint32_t>(float{value})},
#define FORMAT_CAP(level, format, value) {level, SVGA3D_CAP_SURFACEFMT_##format, value},
#define DX_FORMAT_CAP(level, format, value) {level, kSVGA3dDxFormatCaps + SVGA3D_##format, value},
#include "devices/svga/objects/svga3dGuestCapsLevels.inc"
#undef CAP
#undef FLOAT_CAP
#undef FORMAT_CAP
#undef DX_FORMAT_CAP
};

// Returns one more than the highest index in use up to the level, not the number of rows: rows for
// indexes 0, 5 and 9 give 10. With no matching row the result is 0.
uint32_t CountOfLevel(uint32_t level) {
    uint32_t count = 0;
    for (const LevelRow& row : kLevelRows) {
        if (row.level <= level) {
            count = std::max(count, row.index + 1);
        }
    }
    return count;
}

// The level is the index, so 0 reads "No-Clamping" and 8 reads "Limit"; from 9 on the name is
// "Unknown".
const char* LevelName(uint32_t level) {
    constexpr const char* kNames[] = {"No-Clamping", "1", "2", "3", "4", "5", "6", "7", "Limit"};
    return level < std::size(kNames) ? kNames[level] : "Unknown";
}

// ---- The host's --------------------------------------------------------------------------------

void ClearDX(SVGA3dCaps* caps) {
    // SM41 is in the list because it builds on DX. Clearing it here also makes the following test
    // in Adjust call ClearSM41.
    for (const uint32_t cap :
         {SVGA3D_CAP_DXCONTEXT, SVGA3D_CAP_MAX_TEXTURE_ARRAY_SIZE, SVGA3D_CAP_DX_MAX_VERTEXBUFFERS,
          SVGA3D_CAP_DX_MAX_CONSTANT_BUFFERS, SVGA3D_CAP_DX_PROVOKING_VERTEX, SVGA3D_CAP_SM41,
          SVGA3D_CAP_LOGIC_BLENDOPS}) {
        caps->values[cap] = 0;
    }
    // Without dxContext, a format still marked as supported would fail IsDxFormatSound and stop
    // the power-on.
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        caps->values[SVGA3dCaps_DxFormatToIndex(format)] = 0;
    }
}

void ClearSM41(SVGA3dCaps* caps) {
    uint32_t& vertexBuffers = caps->values[SVGA3D_CAP_DX_MAX_VERTEXBUFFERS];
    // Lowers 32 to 16 but leaves a 0 from ClearDX at 0.
    vertexBuffers = std::min(vertexBuffers, kMaxVertexBuffersBeforeSM41);
    // The casts give all elements one type, which a braced list in a range-based for needs.
    for (const uint32_t cap : {uint32_t{SVGA3D_CAP_SM41}, uint32_t{SVGA3D_CAP_MULTISAMPLE_2X},
                               uint32_t{SVGA3D_CAP_MULTISAMPLE_4X},
                               SVGA3dCaps_DxFormatToIndex(SVGA3D_R10G10B10_XR_BIAS_A2_UNORM)}) {
        caps->values[cap] = 0;
    }
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        // IsDxFormatSound rejects a multisample bit when sm41 is 0, so the bit has to go together
        // with the capability.
        caps->values[SVGA3dCaps_DxFormatToIndex(format)] &= ~SVGA3D_DXFMT_MULTISAMPLE;
    }
}

// What only the adapter knows.
void Adjust(SVGA3dCaps* caps, bool is3DEnabled) {
    // Order matters here. DX is settled before SM41, which depends on it, and the reset for
    // missing 3D comes before the values that must survive it.
    const SVGAShared& svga = *svgaUser.shared;
    auto& values = caps->values;
    if (!ConfigDB_GetBool(true, "svga.enableDXContext") || !svga.Has(SVGA_CAP_DX) ||
        values[SVGA3D_CAP_DXCONTEXT] == 0) {
        ClearDX(caps);
    }
    if (!ConfigDB_GetBool(true, "svga.enableSM41") || values[SVGA3D_CAP_SM41] == 0 ||
        (svga.Get(SVGA_REG_CAP2) & SVGA_CAP2_DX2) == 0) {
        ClearSM41(caps);
    }
    // IsSound wants dead3 to equal the 3D capability: it is 1 here, and the reset below turns both
    // to 0 when there is no 3D.
    values[SVGA3D_CAP_DEAD3] = 1;
    values[SVGA3D_CAP_VIDEO_DECODE] = values[SVGA3D_CAP_VIDEO_PROCESS] = 0;
    // Wipes the whole record in place, so the reference values stays valid and what follows writes
    // into the emptied record.
    if (!is3DEnabled || values[SVGA3D_CAP_3D] == 0) {
        *caps = {};
    }
    values[SVGA3D_CAP_TS_COLOR_KEY] = svgaUser.gbObjects;
    // With a renderer maximum of 16384 this gives 4096, or 8192 when svga.2DMaxTextureSize8K is
    // set; a smaller renderer maximum wins over both.
    if (svgaUser.gbObjects && values[SVGA3D_CAP_3D] == 0) {
        // Surfaces without 3D, for screens.
        values[SVGA3D_CAP_MAX_TEXTURE_WIDTH] = values[SVGA3D_CAP_MAX_TEXTURE_HEIGHT] =
            std::min(RenderMain_GetMaxTextureSize(),
                     HWVersionQEV_ConfigGetBool("svga.2DMaxTextureSize8K") ? kMax2DTextureSize8K
                                                                           : kMax2DTextureSize);
    }
}

// Has to run before IsSound, which refuses larger sizes instead of reducing them. The number of
// constant buffers is not in this table, so a value above 16 is not reduced and fails the check.
void Limit(SVGA3dCaps* caps) {
    constexpr struct {
        SVGA3dCap cap;
        uint32_t most;
        const char* name;
    } kLimits[] = {
        {SVGA3D_CAP_MAX_TEXTURE_WIDTH, kMaxSurfaceEdge, "max texture width"},
        {SVGA3D_CAP_MAX_TEXTURE_HEIGHT, kMaxSurfaceEdge, "max texture height"},
        {SVGA3D_CAP_MAX_VOLUME_EXTENT, kMaxSurfaceEdge, "max volume extent"},
        {SVGA3D_CAP_DX_MAX_VERTEXBUFFERS, kMaxVertexBuffers, "dxMaxVertexBuffers"},
        {SVGA3D_CAP_MAX_TEXTURE_ARRAY_SIZE, kMaxTextureArraySize, "maxTextureArraySize"},
        {SVGA3D_CAP_MAX_VERTEX_SHADER_TEXTURES, kMaxVertexShaderTextures,
         "maxVertexShaderTextures"},
    };
    for (const auto& [cap, most, name] : kLimits) {
        // The reference points into the record, so the assignment below changes the caller's
        // capabilities. A width of 40000, for example, becomes 32768.
        if (uint32_t& value = caps->values[cap]; value > most) {
            Log("SVGA3dCaps: Reducing %s from %d to %d.\n", name, value, most);
            value = most;
        }
    }
}

// ---- Contradictions ----------------------------------------------------------------------------

enum class Rule { Is, AtMost, Lacks };
// One condition on one capability. Is demands exactly this value, AtMost allows everything up to
// and including it, and Lacks treats it as a mask of which no bit may be set.
struct Check {
    uint32_t index;
    const char* name;
    Rule rule;
    uint32_t value;
};

// These hold with or without 3D, while kChecksOf3D is consulted only when the 3D capability is
// set.
constexpr Check kChecks[] = {
    {SVGA3D_CAP_MISSING62, "missing62", Rule::Is, 0}, {SVGA3D_CAP_DEAD1, "dead1", Rule::Is, 0},
    {SVGA3D_CAP_DEAD2, "dead2", Rule::Is, 0},         {SVGA3D_CAP_DEAD4, "dead4", Rule::Is, 0},
    {SVGA3D_CAP_DEAD5, "dead5", Rule::Is, 0},         {SVGA3D_CAP_DEAD6, "dead6", Rule::Is, 0},
    {SVGA3D_CAP_DEAD7, "dead7", Rule::Is, 0},
};

constexpr uint32_t Dx(uint32_t format) { return kSVGA3dDxFormatCaps + format; }
// Each DEPTH_FORMAT yields two rows, one for the older surface format capability and one for the
// DX one, because neither may claim volume textures. The macro ends without a comma, so each use
// has to supply it.
constexpr Check kChecksOf3D[] = {
    {SVGA3D_CAP_MAX_CONTEXT_IDS, "maxContextIDs", Rule::Is, 256},
    {SVGA3D_CAP_MAX_SURFACE_IDS, "maxSurfaceIDs", Rule::Is, 0x8000},
    {SVGA3D_CAP_DX_MAX_VERTEXBUFFERS, "dxMaxVertexBuffers", Rule::AtMost, kMaxVertexBuffers},
    {SVGA3D_CAP_MAX_TEXTURE_ARRAY_SIZE, "maxTextureArraySize", Rule::AtMost, kMaxTextureArraySize},
    {SVGA3D_CAP_MAX_TEXTURE_WIDTH, "maxTextureWidth", Rule::AtMost, kMaxSurfaceEdge},
    {SVGA3D_CAP_MAX_TEXTURE_HEIGHT, "maxTextureHeight", Rule::AtMost, kMaxSurfaceEdge},
    {SVGA3D_CAP_MAX_VOLUME_EXTENT, "maxVolumeExtent", Rule::AtMost, kMaxSurfaceEdge},
    {Dx(SVGA3D_FORMAT_DEAD1), "dxFmtDead1", Rule::Is, 0},
    {SVGA3D_CAP_VIDEO_DECODE, "videoDecode", Rule::Is, 0},
    {SVGA3D_CAP_VIDEO_PROCESS, "videoProcess", Rule::Is, 0},
    {SVGA3D_CAP_DX_MAX_CONSTANT_BUFFERS, "dxMaxConstantBuffers", Rule::AtMost, kMaxConstantBuffers},
#define DEPTH_FORMAT(format)                                                               \
    {SVGA3D_CAP_SURFACEFMT_##format, "surfaceFormat_" #format, Rule::Lacks,                \
     SVGA3D_FORMATCAP_VOLUMETEXTURE},                                                      \
    {                                                                                      \
        Dx(SVGA3D_##format), "dxFmt[SVGA3D_" #format "]", Rule::Lacks, SVGA3D_DXFMT_VOLUME \
    }
    DEPTH_FORMAT(Z_D16),
    DEPTH_FORMAT(Z_D24S8),
    DEPTH_FORMAT(Z_D24X8),
    DEPTH_FORMAT(Z_DF16),
    DEPTH_FORMAT(Z_DF24),
    DEPTH_FORMAT(Z_D24S8_INT),
#undef DEPTH_FORMAT
};

// Tests one condition and logs the offending value when it fails, so that the log explains the
// panic that SVGA3dCaps_Init raises afterwards.
bool Holds(const SVGA3dCaps& caps, const Check& check) {
    const uint32_t value = caps.values[check.index];
    const bool holds = check.rule == Rule::Is       ? value == check.value
                       : check.rule == Rule::AtMost ? value <= check.value
                                                    : (value & check.value) == 0;
    // Chooses the notation for the log: decimal where a real number is expected, as the 256 of
    // maxContextIDs, and hexadecimal for masks and for values that should be 0, where the stray
    // bits are of interest.
    const bool isNumber = check.rule != Rule::Lacks && check.value != 0;
    if (!holds && isNumber) {
        Log("SVGA3dCaps: %s=%d\n", check.name, value);
    } else if (!holds) {
        Log("SVGA3dCaps: %s=0x%X\n", check.name, value);
    }
    return holds;
}

bool IsDxFormatSound(const SVGA3dCaps& caps, uint32_t format) {
    const uint32_t value = caps.values[Dx(format)];
    const uint32_t dxContext = caps.values[SVGA3D_CAP_DXCONTEXT];
    const uint32_t sm41 = caps.values[SVGA3D_CAP_SM41];
    // A format cannot be supported while DX contexts are missing altogether.
    if ((value & SVGA3D_DXFMT_SUPPORTED) != 0 && dxContext == 0) {
        Log("SVGA3dCaps: dxContext=%d, dxFmt[%d]=0x%X\n", dxContext, format, value);
        return false;
    }
    // The other bits qualify the support bit and mean nothing without it, so an unsupported format
    // must be exactly 0.
    if ((value & SVGA3D_DXFMT_SUPPORTED) == 0 && value != 0) {
        Log("SVGA3dCaps: dxFmt[%d]=0x%X\n", format, value);
        return false;
    }
    if ((value & SVGA3D_DXFMT_MULTISAMPLE) != 0 && sm41 == 0) {
        Log("SVGA3dCaps: sm41=%d, dxFmt[%d]=0x%X\n", sm41, format, value);
        return false;
    }
    return true;
}

// Stops at the first contradiction, so the log names one culprit even if there are several.
bool IsSound(const SVGA3dCaps& caps) {
    const auto holds = [&caps](const Check& check) { return Holds(caps, check); };
    const uint32_t has3D = caps.values[SVGA3D_CAP_3D];
    if (!std::ranges::all_of(kChecks, holds) ||
        !holds({SVGA3D_CAP_DEAD3, "dead3", Rule::Is, has3D})) {
        return false;
    }
    // Without 3D the remaining checks cannot apply: Adjust has emptied the record, and
    // maxContextIDs would be 0 instead of the required 256.
    if (has3D == 0) {
        return true;
    }
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        if (!IsDxFormatSound(caps, format)) {
            return false;
        }
    }
    return std::ranges::all_of(kChecksOf3D, holds);
}

// ---- The guest's -------------------------------------------------------------------------------

// Guests compare sizes of points with whole numbers.
void TruncatePointSize() {
    // The capability is stored as the bits of a float, so it is converted, truncated and converted
    // back: 63.75 becomes 63.0. Without 3D the value is left alone.
    if (Guest().values[SVGA3D_CAP_3D] != 0) {
        uint32_t& size = Guest().values[SVGA3D_CAP_MAX_POINT_SIZE];
        size = std::bit_cast<uint32_t>(std::trunc(std::bit_cast<float>(size)));
    }
}

// Used when no level is requested. The guest gets the host's values, but only as far as the
// configured level has indexes; capabilities beyond that read as 0, so that a newer host does not
// show them to an older virtual machine.
void TakeHostCaps() {
    const uint32_t count = SVGA3dCaps_LevelCount();
    Guest() = Host();
    std::fill(Guest().values.begin() + count, Guest().values.end(), 0);
    Cover(count);
    TruncatePointSize();
}

// Gives the guest the host's set merged with that of the level. A host that falls short causes a
// panic only if svga.requireMinimumCompatLevel is set; otherwise the shortfall is logged and the
// guest gets a reduced set.
void TakeLevel(uint32_t level) {
    const SVGA3dCaps wanted = SVGA3dCaps_OfLevel(level);
    if (SVGA3dCaps_IsIncompatible(wanted, Host())) {
        Warning("SVGA3dCaps: Host does not meet requirements for compatibility level: %s.\n",
                LevelName(level));
        if (ConfigDB_GetBool(false, "svga.requireMinimumCompatLevel")) {
            Panic(
                "SVGA3dCaps: Missing 3d capabilities for compat level, with "
                "svga.requireMinimumCompatLevel=TRUE.\n");
        }
        Warning("SVGA3dCaps: Continuing with reduced 3d capabilities.\n");
        SVGA3dCaps_DumpDiff(wanted, Host());
    }
    // Starting from the host's values and merging the level in keeps the guest from being promised
    // what the host lacks, even after the warning above.
    Guest() = Host();
    SVGA3dCaps_Merge(&Guest(), wanted);
    Cover(CountOfLevel(level));
    TruncatePointSize();
}

void LogLimitDifferences(const SVGA3dCaps& limit) {
    if (!ConfigDB_GetBool(false, "svga.logCapsLimitDiffs")) {
        return;
    }
    // Built anew from the renderer's limits, so the comparison shows them before Adjust and Limit
    // have changed anything.
    SVGA3dCaps renderer;
    SVGA3dCaps_FromLimits(&renderer, RenderMain_GetFullLimits());
    Log("SVGA3dCaps: renderer->limit\n");
    // The difference is dumped in both directions, once for each side taken as the wanted set.
    SVGA3dCaps_DumpDiff(renderer, limit);
    Log("SVGA3dCaps: limit->renderer\n");
    SVGA3dCaps_DumpDiff(limit, renderer);
}

// Reads the guest's final texture sizes, so it must run after the merge with the limit level.
// Width and height share the smallest of the three values: 16384 by 8192 gives at most 8192 for
// both.
void LimitScreenTargets() {
    if (svgaUser.gbObjects) {
        const uint32_t edge =
            std::min({Guest().values[SVGA3D_CAP_MAX_TEXTURE_WIDTH],
                      Guest().values[SVGA3D_CAP_MAX_TEXTURE_HEIGHT], kSVGAMaxScreenSize});
        svgaUser.shared->Set(SVGA_REG_SCREENTARGET_MAX_WIDTH, edge);
        svgaUser.shared->Set(SVGA_REG_SCREENTARGET_MAX_HEIGHT, edge);
    }
}

}  // namespace

// ---- Power -------------------------------------------------------------------------------------

void SVGA3dCaps_Init() {
    dumps = ConfigDB_GetBool(true, "svga.dump3dCaps");
    detail = ConfigDB_GetBool(false, "svga.verbose3dCapsLogging") ? SVGA3dCapsDetail::Verbose
                                                                  : SVGA3dCapsDetail::Values;
    // Drops everything from an earlier power-on, including the covered bits, which Cover would
    // otherwise only add to.
    svga3dGuestCaps = {};
    const bool is3DEnabled = SVGAConfig_3DEnabled();
    // The host's set is built even when restoring, since the saved set must later be compared with
    // it.
    SVGA3dCaps_FromLimits(&Host(), RenderMain_GetFullLimits());
    Adjust(&Host(), is3DEnabled);
    Limit(&Host());
    if (dumps) {
        Log("SVGA3dCaps: host, at power on%s\n", is3DEnabled ? "" : ": 3d disabled");
        Dump(Host(), nullptr);
    }
    if (!IsSound(Host())) {
        Panic("SVGA3dCaps: Host caps are invalid!\n");
    }
    // The guest's set will come from the checkpoint. Deriving one here from the present host and
    // configuration could differ from what the guest saw before.
    if (Checkpoint_IsRestoring()) {
        return;
    }
    // Must happen before SVGA3dCaps_ApplyCompatLevel, which ends by building the format support
    // from this register.
    if (Host().values[SVGA3D_CAP_3D] == 0) {
        SVGAShared* const svga = svgaUser.shared;
        svga->Set(SVGA_REG_CAPABILITIES, svga->Get(SVGA_REG_CAPABILITIES) & ~SVGA_CAP_3D);
    }
    SVGA3dCaps_ApplyCompatLevel();
}

void SVGA3dCaps_Exit() {
    svga3dGuestCaps = {};
    // Other threads may still ask for the published copy, so it is emptied under its lock; from
    // then on SVGA3dCaps_GetGuestRecord returns false.
    const std::lock_guard lock(publishedLock);
    published = {};
}

void SVGA3dCaps_ApplyCompatLevel() {
    const uint32_t level = SVGA3dCaps_RequestedLevel();
    const bool is3DEnabled = SVGAConfig_3DEnabled();
    // Level 0 means no clamping. With neither 3D nor guest-backed objects, no branch is taken and
    // the guest's set stays as SVGA3dCaps_Init reset it.
    if (is3DEnabled && level != 0) {
        TakeLevel(level);
    } else if (is3DEnabled || svgaUser.gbObjects) {
        TakeHostCaps();
    }
    if (!is3DEnabled) {
        // Adjust sets this capability in the host's set whenever there are guest-backed objects,
        // even without 3D, and TakeHostCaps has copied it.
        Guest().values[SVGA3D_CAP_TS_COLOR_KEY] = 0;
    }
    // Applied whichever branch was taken, so that even an unclamped guest stays within the limit
    // level.
    const SVGA3dCaps limit = SVGA3dCaps_OfLevel(kSVGA3dLimitLevel);
    SVGA3dCaps_Merge(&Guest(), limit);
    LogLimitDifferences(limit);
    if (dumps) {
        Log("SVGA3dCaps: guest, compatibility level: %s\n", LevelName(level));
        Dump(Guest(), &svga3dGuestCaps.covered);
    }
    LimitScreenTargets();
    // Comes last because it publishes the set; a change made after it would not reach the readers
    // of the copy.
    SVGA3dCaps_DeriveFormatSets();
}

void SVGA3dCaps_DeriveFormatSets() {
    // Also depends on the capability register, not on the guest's set alone, so this has to run
    // again if either changes.
    SVGA3dFormatSupport_Build(&svga3dGuestCaps.formats, Guest(),
                              svgaUser.shared->Get(SVGA_REG_CAPABILITIES));
    // Taken only for the copy, so that readers on other threads do not wait while the format
    // support is built.
    const std::lock_guard lock(publishedLock);
    published = Guest();
}

// Fits a guest set loaded from a checkpoint to the present host. Returns false if the guest had to
// lose something; the restored device then offers less than the guest saw before.
bool SVGA3dCaps_ClampToHost() {
    if (dumps) {
        Log("SVGA3dCaps: guest, saved in checkpoint\n");
        Dump(Guest(), &svga3dGuestCaps.covered);
    }
    const bool isLess = SVGA3dCaps_IsIncompatible(Guest(), Host());
    if (isLess) {
        Log("SVGA3dCaps: guest/host differences\n");
        SVGA3dCaps_DumpDiff(Guest(), Host());
        SVGA3dCaps_Merge(&Guest(), Host());
        // The merge may have changed capabilities outside the saved covered range, so the range is
        // widened to that of the configured level.
        Cover(SVGA3dCaps_LevelCount());
    }
    if (isLess || dumps) {
        Log("SVGA3dCaps: guest, at resume%s\n", isLess ? ", after clamping to host" : "");
        // Calls the dump directly and not through Dump, because a reduced set is logged even when
        // dumps are switched off.
        SVGA3dCaps_Dump(Guest(), &svga3dGuestCaps.covered, detail);
    }
    SVGA3dCaps_DeriveFormatSets();
    return !isLess;
}

// ---- Questions ---------------------------------------------------------------------------------

uint32_t SVGA3dCaps_ConfiguredLevel() {
    // Level 7 takes two settings, one of the host and one of the virtual machine; either alone
    // falls through to the lower levels.
    if (HostConfig_GetBool(false, "svga.unsafeFeatures") &&
        HWVersionQEV_ConfigGetBool("svga.3dCompatibilityLevel7")) {
        return 7;
    }
    // Searches downwards, so the highest enabled level wins: with levels 3 and 5 both set, the
    // result is 5. Level 1 needs no setting.
    for (uint32_t level = 6; level > 1; level--) {
        if (HWVersionQEV_ConfigGetBool("svga.3dCompatibilityLevel" + std::to_string(level))) {
            return level;
        }
    }
    return 1;
}

uint32_t SVGA3dCaps_RequestedLevel() {
    // SVGA3dCaps_ConfiguredLevel returns at least 1, so 0 is free to mean that no level was asked
    // for.
    return ConfigDB_GetBool(false, "svga.3dCompatibility") ? SVGA3dCaps_ConfiguredLevel() : 0;
}

// Goes by the configured level even when svga.3dCompatibility is off, which is how TakeHostCaps
// gets its bound.
uint32_t SVGA3dCaps_LevelCount() { return CountOfLevel(SVGA3dCaps_ConfiguredLevel()); }

// Collects the rows of this level and those below it. A capability without a matching row keeps
// the default value of the record.
SVGA3dCaps SVGA3dCaps_OfLevel(uint32_t level) {
    SVGA3dCaps caps;
    for (const LevelRow& row : kLevelRows) {
        if (row.level <= level) {
            caps.values[row.index] = row.value;
        }
    }
    return caps;
}

uint32_t SVGA3d_GetDevCap(uint32_t index) { return SVGA3dCaps_Get(Guest(), index); }

uint32_t SVGA3d_GetHWVersion() { return SVGACaps_3DHWVersion(); }

bool SVGA3dCaps_GetGuestRecord(SVGA3dCaps* caps) {
    const std::lock_guard lock(publishedLock);
    *caps = published;
    // An untouched record equals a default one, so the result is false until a set has been
    // published. The caller's record is overwritten either way.
    return *caps != SVGA3dCaps();
}

// Runs the renderer's features through the virtual machine's masks. Where the result is higher
// than what went in, the machine wants something this renderer lacks.
bool SVGA3dCaps_RendererMeetsVM(const SVGA3dRendererLimits& limits) {
    const VMFeatureMasks& masks = FeatureCompat_GetVMMasks();
    const SVGAFeatureRecord features = SVGAFeature_FromLimits(limits);
    SVGAFeatureList wanted = {features};
    VMFeature_SVGAApplyMasks(&wanted, masks);
    const auto version = static_cast<uint32_t>(ConfigDB_GetInt32(1, "virtualHW.version"));
    bool meets = true;
    for (size_t i = 0; i < kSVGAFeatures; i++) {
        // Wanting 4 while having 1 counts as a miss, but not if the virtual hardware is older than
        // the feature, since such a machine cannot use it.
        if (wanted[0][i] <= features[i] || version < SVGAFeature_MinVersion(i)) {
            continue;
        }
        if (ConfigDB_GetBool(false, "svga.dumpFeatureCaps")) {
            // Still true only before the first miss, so the heading is logged once; meets must
            // therefore be cleared after this test.
            if (meets) {
                Log("SVGA3dCaps: Renderer does not meet %s feature(s) below:\n", "VM");
            }
            Log("  %s: want %u, have %u\n", SVGAFeature_Name(i), wanted[0][i], features[i]);
        }
        meets = false;
    }
    return meets;
}

// ---- Records -----------------------------------------------------------------------------------

std::vector<uint32_t> SVGA3dCaps_BuildRecord(const SVGA3dCapSet* which) {
    // The layout is total length in words, record type, then a pair of index and value for each
    // chosen capability. A null set chooses all of them.
    std::vector<uint32_t> record = {0, kSVGA3dCapsRecord};
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        if (which == nullptr || which->test(i)) {
            record.insert(record.end(), {i, Guest().values[i]});
        }
    }
    // Filled in last, when the size is known. It counts the two header words too, so three
    // capabilities give 2 + 3 * 2 = 8.
    record[0] = static_cast<uint32_t>(record.size());
    return record;
}

std::vector<uint32_t> SVGA3dCaps_FifoRecord() {
    // Room for the header and 92 pairs. The strict comparison below keeps one more word of the
    // FIFO block free for the closing zero.
    constexpr size_t kMaxWords = kSVGA3dCapsRecordHeader + 2 * 92;
    static_assert(kMaxWords < SVGA_FIFO_3D_CAPS_END - SVGA_FIFO_3D_CAPS);
    std::vector<uint32_t> record = SVGA3dCaps_BuildRecord(nullptr);
    // Cuts off the pairs beyond the 92nd, or pads with zeros if there were fewer.
    record.resize(kMaxWords);
    // The length from SVGA3dCaps_BuildRecord describes the record before resizing and must be
    // replaced.
    record[0] = kMaxWords;
    // A following record of length 0 ends the list; it is not counted in the length above.
    record.push_back(0);
    return record;
}
