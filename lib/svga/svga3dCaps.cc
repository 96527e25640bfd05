/*
 * Describes each capability of the adapter in one table and answers questions about whole sets of
 * them by walking that table. The kind of an entry decides how two values are compared (Meets),
 * joined (Common), stored and printed, so a new capability needs only a line in svga3dCaps.inc, if
 * its kind exists. A record from a guest is parsed first, which also yields the set of indexes it
 * had; that set then steers the filling of defaults, the comparison and the dump. DX formats are
 * told by their index instead of the table.
 */
#include "lib/svga/svga3dCaps.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>

#include "lib/log/log.h"
#include "lib/log/logTogether.h"
#include "lib/string/str.h"

namespace {

enum class CapKind {
    Bool,
    Count,         // more is better
    Count4,        // the same, but more than 3 is enough for everybody
    Float,         // more is better
    Bits,          // a feature each
    Format,        // uses of a format, and restrictions
    FormatSRGB,    // the same; reading and writing as sRGB isn't missed
    FormatTarget,  // the same; rendering isn't missed
};

struct CapInfo {
    const char* name;
    CapKind kind;
    uint32_t missing;  // the value where a record has none
    uint32_t format;   // of a SURFACEFMT capability; else 0
};

// The DX formats' have bits and no names here: see SVGA3dCaps_IndexName.
constexpr std::array<CapInfo, kSVGA3dCaps> kCaps = [] {
    // Indexes that the list doesn't name keep these values: no name, compared as bits, 0 where
    // missing.
    std::array<CapInfo, kSVGA3dCaps> caps;
    caps.fill({"", CapKind::Bits, 0, 0});
// The header expands the same list into its enum, so names and table entries can't drift apart. An
// index past the array stops the compilation, as the table is built at compile time.
#define CAP(index, name, kind, missing) caps[index] = {#name, CapKind::kind, missing, 0};
#define FORMAT_CAP(index, format, kind, missing) \
    caps[index] = {"SURFACEFMT_" #format, CapKind::kind, missing, SVGA3D_##format};
#include "lib/svga/svga3dCaps.inc"
#undef CAP
#undef FORMAT_CAP
    return caps;
}();

// FormatMeets takes these three as one ability: whoever has one of them counts as having all.
constexpr uint32_t kRenderTargetBits = SVGA3D_FORMATCAP_OFFSCREEN_RENDERTARGET |
                                       SVGA3D_FORMATCAP_SAME_FORMAT_RENDERTARGET |
                                       SVGA3D_FORMATCAP_SAME_FORMAT_UP_TO_ALPHA_RENDERTARGET;
// A set bit here takes something away, so these are compared the other way round from the uses.
constexpr uint32_t kRestrictionBits = SVGA3D_FORMATCAP_NOFILTER | SVGA3D_FORMATCAP_NOALPHABLEND |
                                      SVGA3D_FORMATCAP_NOTEXCOORDWRAPNORMIP;
// Bits 5 and 9 are left out for want of a name, and 18, 21 and 24 as restrictions.
constexpr uint32_t kUseBits = 0xDBFDDF;  // all bits that have a name and are no restriction

// All uses that are wanted must be there, and no restriction may be new. With TEXTURE wanted,
// TEXTURE and NOFILTER (0x40001) fails, unless NOFILTER was in the wanted value too. If no use is
// wanted, restrictions don't matter.
bool FormatMeets(uint32_t want, uint32_t have) {
    // Widening both sides lets different bits match: 0x8 wanted and 0x10 there both become 0x118.
    if (want & kRenderTargetBits)
        want |= kRenderTargetBits;
    if (have & kRenderTargetBits)
        have |= kRenderTargetBits;
    const uint32_t uses = want & kUseBits;
    if (uses & ~have)
        return false;
    return uses == 0 || (have & ~want & kRestrictionBits) == 0;
}

bool Meets(CapKind kind, uint32_t want, uint32_t have) {
    switch (kind) {
        case CapKind::Bool:
            return have != 0 || want == 0;
        case CapKind::Count:
            return have >= want;
        case CapKind::Count4:
            // 16 wanted and 4 there is enough; 3 wanted and 2 there isn't.
            return have > 3 || have >= want;
        case CapKind::Float:
            // The values are bit patterns and must be compared as floats. If one is NaN the
            // comparison is false, and the capability counts as met.
            return !(std::bit_cast<float>(want) > std::bit_cast<float>(have));
        case CapKind::Bits:
            return (want & ~have) == 0;
        case CapKind::Format:
            return FormatMeets(want, have);
        case CapKind::FormatSRGB:
            // Adds the bits to what is there, so their absence can't fail the test while other
            // uses still count.
            return FormatMeets(want, have | SVGA3D_FORMATCAP_SRGBREAD | SVGA3D_FORMATCAP_SRGBWRITE);
        case CapKind::FormatTarget:
            return FormatMeets(want, have | kRenderTargetBits);
    }
    return false;
}

// Gives a value that each of the two sides meets in the sense of Meets. A change to one of the two
// functions has to be matched in the other.
uint32_t Common(CapKind kind, uint32_t a, uint32_t b) {
    switch (kind) {
        case CapKind::Bool:
            return a != 0 && b != 0;
        case CapKind::Count:
        case CapKind::Count4:
            return std::min(a, b);
        case CapKind::Float:
            return std::bit_cast<float>(b) < std::bit_cast<float>(a) ? b : a;
        case CapKind::Bits:
            return a & b;
        case CapKind::Format:
        case CapKind::FormatSRGB:
        case CapKind::FormatTarget:
            // Uses must be in both, while a restriction of either side binds the result: 0x40009
            // and 0x1 give 0x40001. Without a common use nothing is left to restrict, so the
            // result is 0.
            const uint32_t uses = a & b & kUseBits;
            return uses == 0 ? 0 : uses | ((a | b) & kRestrictionBits);
    }
    return 0;
}

bool IsIn(const SVGA3dCapSet* present, uint32_t index) {
    return present == nullptr || present->test(index);
}

// The index must be below kSVGA3dCaps; the table is read without a check.
std::string ValueText(uint32_t index, uint32_t value) {
    return kCaps[index].kind == CapKind::Float
               ? Str_AsprintfOrPanic("%10f", std::bit_cast<float>(value))
               : Str_AsprintfOrPanic("0x%08x", value);
}

void LogFormatBits(uint32_t index, uint32_t bits) {
    const bool isDx = SVGA3dCaps_IndexToDxFormat(index) != 0;
    // A DX format has 0 as its table format, so both have to be asked before the value is taken
    // for something other than format bits.
    if (!isDx && kCaps[index].format == 0)
        return;
    // Each round clears the lowest set bit: 0b1010 names bit 1, then bit 3.
    for (; bits != 0; bits &= bits - 1) {
        const uint32_t bit = static_cast<uint32_t>(std::countr_zero(bits));
        Log("            %s\n",
            isDx ? SVGA3dCaps_DxFormatBitName(bit) : SVGA3dCaps_FormatBitName(bit));
    }
}

}  // namespace

std::string SVGA3dCaps_IndexName(uint32_t index) {
    constexpr uint32_t kShortenedFormat = SVGA3D_R32_FLOAT_X8X24_TYPELESS;
    const uint32_t dxFormat = SVGA3dCaps_IndexToDxFormat(index);
    // The one DX format whose capability isn't called just like the format.
    if (dxFormat == kShortenedFormat)
        return "DXFMT_R32_FLOAT_X8X24";
    if (dxFormat != 0)
        return "DXFMT_" + std::string(SVGA3dFormat_Name(dxFormat)).substr(strlen("SVGA3D_"));
    return index < kSVGA3dCaps ? kCaps[index].name : "DEVCAP_UNKNOWN";
}

const char* SVGA3dCaps_FormatBitName(uint32_t bit) {
    switch (bit) {
        case 0:
            return "TEXTURE";
        case 1:
            return "VOLUMETEXTURE";
        case 2:
            return "CUBETEXTURE";
        case 3:
            return "OFFSCREEN_RENDERTARGET";
        case 4:
            return "SAME_FORMAT_RENDERTARGET";
        case 6:
            return "ZSTENCIL";
        case 7:
            return "ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH";
        case 8:
            return "SAME_FORMAT_UP_TO_ALPHA_RENDERTARGET";
        case 10:
            return "DISPLAYMODE";
        case 11:
            return "3DACCELERATION";
        case 12:
            return "PIXELSIZE";
        case 13:
            return "CONVERT_TO_ARGB";
        case 14:
            return "OFFSCREENPLAIN";
        case 15:
            return "SRGBREAD";
        case 16:
            return "BUMPMAP";
        case 17:
            return "DMAP";
        case 18:
            return "NOFILTER";
        case 19:
            return "MEMBEROFGROUP_ARGB";
        case 20:
            return "SRGBWRITE";
        case 21:
            return "NOALPHABLEND";
        case 22:
            return "AUTOGENMIPMAP";
        case 23:
            return "VERTEXTEXTURE";
        case 24:
            return "NOTEXCOORDWRAPNORMIP";
        default:
            return "UNKNOWN";
    }
}

const char* SVGA3dCaps_DxFormatBitName(uint32_t bit) {
    // The place in the array is the number of the bit, so the order must follow SVGA3dDxFormatCap.
    constexpr const char* kNames[] = {
        "SUPPORTED", "SHADER_SAMPLE", "RENDERTARGET", "DEPTH_RENDERTARGET", "BLENDABLE",
        "MIPS",      "ARRAY",         "VOLUME",       "DX_VERTEX_BUFFER",   "MULTISAMPLE",
    };
    return bit < std::size(kNames) ? kNames[bit] : "UNKNOWN";
}

uint32_t SVGA3dCaps_FormatToIndex(uint32_t format) {
    if (!SVGA3dFormat_IsValid(format))
        return kSVGA3dNoCap;
    // Goes through the table from the start, so the first entry with the format wins.
    const auto found = std::ranges::find(kCaps, format, &CapInfo::format);
    return found == kCaps.end() ? kSVGA3dNoCap : static_cast<uint32_t>(found - kCaps.begin());
}

uint32_t SVGA3dCaps_IndexToFormat(uint32_t index) {
    return index < kSVGA3dCaps ? kCaps[index].format : 0;
}

uint32_t SVGA3dCaps_DxFormatToIndex(uint32_t format) { return format + kSVGA3dDxFormatCaps; }

uint32_t SVGA3dCaps_IndexToDxFormat(uint32_t index) {
    // An index below 99 wraps round to a huge number, 5 to 0xFFFFFFA2, which isn't a valid format.
    // So one check covers both ends.
    const uint32_t format = index - kSVGA3dDxFormatCaps;
    return SVGA3dFormat_IsValid(format) ? format : 0;
}

uint32_t SVGA3dCaps_Get(const SVGA3dCaps& caps, uint32_t index) {
    return index < kSVGA3dCaps ? caps.values[index] : 0;
}

void SVGA3dCaps_Set(SVGA3dCaps* caps, uint32_t index, uint32_t value) {
    // Keeping yes-or-no values at 0 or 1 lets two sets be compared with ==, whatever nonzero value
    // came in.
    if (index < kSVGA3dCaps)
        caps->values[index] = kCaps[index].kind == CapKind::Bool ? value != 0 : value;
}

void SVGA3dCaps_SetMany(SVGA3dCaps* caps, std::span<const uint32_t> values) {
    for (uint32_t i = 0; i < values.size(); i++)
        SVGA3dCaps_Set(caps, i, values[i]);
}

bool SVGA3dCaps_ParseBlock(SVGA3dCaps* caps, std::span<const uint32_t> record,
                           SVGA3dCapSet* present) {
    *caps = {};
    present->reset();
    if (record.empty())
        return true;
    bool isKnown = true;
    // The length in the record is the writer's word, so the smaller of it and the real size bounds
    // the loop.
    const size_t words = std::min<size_t>(record[0], record.size());
    // Takes whole pairs only: with 7 words it reads those at 2 and 4 and leaves the single word at
    // 6. A length of 3 or less gives no pairs.
    for (size_t i = 2; i + 1 < words; i += 2) {
        const uint32_t index = record[i];
        if (index < kSVGA3dCaps) {
            SVGA3dCaps_Set(caps, index, record[i + 1]);
            present->set(index);
        } else {
            isKnown = false;
        }
    }
    return isKnown;
}

void SVGA3dCaps_FillDefaults(SVGA3dCaps* caps, const SVGA3dCapSet& present) {
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        // Written without SVGA3dCaps_Set, so defaults of yes-or-no capabilities must be 0 or 1 in
        // the list.
        if (!present.test(i))
            caps->values[i] = kCaps[i].missing;
    }
}

void SVGA3dCaps_Merge(SVGA3dCaps* caps, const SVGA3dCaps& other) {
    for (uint32_t i = 0; i < kSVGA3dCaps; i++)
        caps->values[i] = Common(kCaps[i].kind, caps->values[i], other.values[i]);
}

bool SVGA3dCaps_Incompatible(const SVGA3dCaps& want, const SVGA3dCapSet* present,
                             const SVGA3dCaps& have) {
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        // The first lack settles it; SVGA3dCaps_DumpDiff goes on and shows them all.
        if (IsIn(present, i) && !Meets(kCaps[i].kind, want.values[i], have.values[i]))
            return true;
    }
    return false;
}

void SVGA3dCaps_Dump(const SVGA3dCaps& caps, const SVGA3dCapSet* present, SVGA3dCapsDetail detail) {
    const LogTogether together;
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        if (!IsIn(present, i))
            continue;
        Log("  cap[%3d]: %s (%s)\n", static_cast<int>(i), ValueText(i, caps.values[i]).c_str(),
            SVGA3dCaps_IndexName(i).c_str());
        if (detail == SVGA3dCapsDetail::Verbose)
            LogFormatBits(i, caps.values[i]);
    }
}

void SVGA3dCaps_DumpDiff(const SVGA3dCaps& want, const SVGA3dCaps& have) {
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        const uint32_t wanted = want.values[i], there = have.values[i];
        // The same test as in SVGA3dCaps_Incompatible without a set, so lines appear exactly when
        // that returns true.
        if (Meets(kCaps[i].kind, wanted, there))
            continue;
        std::string values = ValueText(i, wanted) + ", have " + ValueText(i, there);
        if (kCaps[i].format != 0)
            values += ", diff " + ValueText(i, wanted ^ there);
        Log("  cap[%3d]: want %s (%s)\n", static_cast<int>(i), values.c_str(),
            SVGA3dCaps_IndexName(i).c_str());
        // Names bits that differ either way, also those that only `have` has: 0x3 wanted and 0x9
        // there differ by 0xA, bits 1 and 3.
        LogFormatBits(i, wanted ^ there);
    }
}
