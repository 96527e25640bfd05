// The 3D capabilities that the graphics adapter tells its guest: 250 values of 32 bits by index.
//
//     0 to 99      limits and features, and what can be done with the formats of legacy contexts
//     100 to 243   what DX contexts can do with each format
//     244 to 249   further features
//
// They follow from the renderer's limits (svga3dLimits.h). A checkpoint keeps those that its guest
// has seen, and a machine runs only where the host has as much. The kind of an index says what "as
// much" means: some are numbers, some bits, some floats, which are here as their bit patterns.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <span>
#include <string>

#include "lib/svga/svga3dFormat.h"

enum SVGA3dCap : uint32_t {
#define CAP(index, name, kind, missing) SVGA3D_CAP_##name = index,
#define FORMAT_CAP(index, format, kind, missing) SVGA3D_CAP_SURFACEFMT_##format = index,
#include "lib/svga/svga3dCaps.inc"
#undef CAP
#undef FORMAT_CAP
};
inline constexpr uint32_t kSVGA3dCaps = 250;
inline constexpr uint32_t kSVGA3dDxFormatCaps = 99;  // + format

struct SVGA3dCaps {
    std::array<uint32_t, kSVGA3dCaps> values = {};
    bool operator==(const SVGA3dCaps&) const = default;
};
using SVGA3dCapSet = std::bitset<kSVGA3dCaps>;  // indexes

// Bits of a SURFACEFMT capability.
enum SVGA3dFormatCap : uint32_t {
    SVGA3D_FORMATCAP_TEXTURE = 1 << 0,
    SVGA3D_FORMATCAP_VOLUMETEXTURE = 1 << 1,
    SVGA3D_FORMATCAP_CUBETEXTURE = 1 << 2,
    SVGA3D_FORMATCAP_OFFSCREEN_RENDERTARGET = 1 << 3,
    SVGA3D_FORMATCAP_SAME_FORMAT_RENDERTARGET = 1 << 4,
    SVGA3D_FORMATCAP_ZSTENCIL = 1 << 6,
    SVGA3D_FORMATCAP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH = 1 << 7,
    SVGA3D_FORMATCAP_SAME_FORMAT_UP_TO_ALPHA_RENDERTARGET = 1 << 8,
    SVGA3D_FORMATCAP_OFFSCREENPLAIN = 1 << 14,
    SVGA3D_FORMATCAP_SRGBREAD = 1 << 15,
    SVGA3D_FORMATCAP_NOFILTER = 1 << 18,
    SVGA3D_FORMATCAP_SRGBWRITE = 1 << 20,
    SVGA3D_FORMATCAP_NOALPHABLEND = 1 << 21,
    SVGA3D_FORMATCAP_VERTEXTEXTURE = 1 << 23,
    SVGA3D_FORMATCAP_NOTEXCOORDWRAPNORMIP = 1 << 24,
};

// Bits of a DXFMT capability.
enum SVGA3dDxFormatCap : uint32_t {
    SVGA3D_DXFMT_SUPPORTED = 1 << 0,
    SVGA3D_DXFMT_SHADER_SAMPLE = 1 << 1,
    SVGA3D_DXFMT_RENDERTARGET = 1 << 2,
    SVGA3D_DXFMT_DEPTH_RENDERTARGET = 1 << 3,
    SVGA3D_DXFMT_BLENDABLE = 1 << 4,
    SVGA3D_DXFMT_MIPS = 1 << 5,
    SVGA3D_DXFMT_ARRAY = 1 << 6,
    SVGA3D_DXFMT_VOLUME = 1 << 7,
    SVGA3D_DXFMT_VERTEX_BUFFER = 1 << 8,
    SVGA3D_DXFMT_MULTISAMPLE = 1 << 9,
};

std::string SVGA3dCaps_IndexName(uint32_t index);      // "MAX_TEXTURE_WIDTH", "DEVCAP_UNKNOWN"
const char* SVGA3dCaps_FormatBitName(uint32_t bit);    // "TEXTURE", "UNKNOWN"; `bit` is its number
const char* SVGA3dCaps_DxFormatBitName(uint32_t bit);  // "SUPPORTED", "UNKNOWN"
uint32_t SVGA3dCaps_FormatToIndex(uint32_t format);    // of its SURFACEFMT; kSVGA3dNoCap if none
uint32_t SVGA3dCaps_IndexToFormat(uint32_t index);     // 0 for another index
uint32_t SVGA3dCaps_DxFormatToIndex(uint32_t format);  // of its DXFMT
uint32_t SVGA3dCaps_IndexToDxFormat(uint32_t index);   // 0 for another index
inline constexpr uint32_t kSVGA3dNoCap = 0xFFFFFFFF;

// An index past the last reads as 0 and isn't set. A feature that is there or not is set to 1 by
// any value but 0.
uint32_t SVGA3dCaps_Get(const SVGA3dCaps& caps, uint32_t index);
void SVGA3dCaps_Set(SVGA3dCaps* caps, uint32_t index, uint32_t value);
void SVGA3dCaps_SetMany(SVGA3dCaps* caps, std::span<const uint32_t> values);  // from index 0 on

// Reads a record as guests see it, which comes from a checkpoint or from guest memory:
//
//     word 0   the number of words of the whole record
//     word 1   its type, which the caller has checked
//     from 2   pairs of index and value
//
// `present` gets the indexes that are there; all others are 0. Of several values for one index the
// last holds. False if there was an unknown index, which is passed over. Words past the end of
// `record` aren't read, whatever it says.
bool SVGA3dCaps_ParseBlock(SVGA3dCaps* caps, std::span<const uint32_t> record,
                           SVGA3dCapSet* present);
// Gives the others the values that they had before there was an index for them.
void SVGA3dCaps_FillDefaults(SVGA3dCaps* caps, const SVGA3dCapSet& present);

// Leaves in `caps` what both have.
void SVGA3dCaps_Merge(SVGA3dCaps* caps, const SVGA3dCaps& other);

// Whether `have` lacks something that `want` has: among the indexes in `present`, or all.
bool SVGA3dCaps_Incompatible(const SVGA3dCaps& want, const SVGA3dCapSet* present,
                             const SVGA3dCaps& have);
inline bool SVGA3dCaps_IsIncompatible(const SVGA3dCaps& want, const SVGA3dCaps& have) {
    return SVGA3dCaps_Incompatible(want, nullptr, have);
}

// Writes the capabilities to the log, all or those in `present`; Verbose names the bits of formats.
enum class SVGA3dCapsDetail { Values, Verbose };
void SVGA3dCaps_Dump(const SVGA3dCaps& caps, const SVGA3dCapSet* present, SVGA3dCapsDetail detail);
// Writes what `have` lacks.
void SVGA3dCaps_DumpDiff(const SVGA3dCaps& want, const SVGA3dCaps& have);
