/*
 * Turns a renderer's limits into a flat record of 32-bit numbers and back, and describes each
 * place of that record by name, kind and lowest version. The SVGAFeature enum is the index that
 * the table, both conversions and the log share, so the table's rows must follow its order.
 * Functions that take an index check it before they read the table.
 */
#include "lib/svgaFeature/svgaFeature.h"

#include <algorithm>
#include <bit>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dLimits.h"

namespace {

enum class Kind { Bool, Num };

// Row n describes feature n of the enum, so a new feature goes at the same place in both.
constexpr struct {
    const char* name;
    Kind kind;
    uint32_t minVersion;
} kFeatures[] = {
    {"svga.supports3D", Kind::Bool, 17},          {"svga.dxContext", Kind::Bool, 17},
    {"svga.maxPointSize", Kind::Num, 17},         {"svga.maxTextureSize", Kind::Num, 17},
    {"svga.maxVolumeExtent", Kind::Num, 17},      {"svga.maxTextureAnisotropy", Kind::Num, 17},
    {"svga.surfaceFormat_AYUV", Kind::Bool, 17},  {"svga.lineAA", Kind::Bool, 17},
    {"svga.lineStipple", Kind::Bool, 17},         {"svga.maxLineWidth", Kind::Num, 17},
    {"svga.maxAALineWidth", Kind::Num, 17},       {"svga.dxProvokingVertex", Kind::Bool, 17},
    {"svga.dxMaxConstantBuffers", Kind::Num, 17},
};
// Catches a missing or extra row, but not two rows that are swapped.
static_assert(std::size(kFeatures) == kSVGAFeatures);

}  // namespace

const char* SVGAFeature_Name(size_t index) {
    VERIFY(index < kSVGAFeatures);
    return kFeatures[index].name;
}

bool SVGAFeature_IsBool(size_t index) {
    VERIFY(index < kSVGAFeatures);
    return kFeatures[index].kind == Kind::Bool;
}

uint32_t SVGAFeature_MinVersion(size_t index) {
    VERIFY(index < kSVGAFeatures);
    return kFeatures[index].minVersion;
}

std::optional<size_t> SVGAFeature_Lookup(std::string_view name) {
    // Whole names are compared, with case. The distance from the table's start is the index:
    // "svga.lineAA" gives 7.
    const auto* found = std::ranges::find(kFeatures, name, [](const auto& f) { return f.name; });
    if (found == std::end(kFeatures))
        return std::nullopt;
    return found - kFeatures;
}

SVGAFeatureRecord SVGAFeature_FromLimits(const SVGA3dRendererLimits& limits) {
    // Starts out uninitialised, so every feature needs its assignment below.
    SVGAFeatureRecord record;
    record[SVGA_FEATURE_SUPPORTS_3D] = limits.supports3D;
    record[SVGA_FEATURE_DX_CONTEXT] = limits.dxContext;
    // Drops the fraction: 63.9 becomes 63. The limit must not be negative, as the conversion would
    // be undefined.
    record[SVGA_FEATURE_MAX_POINT_SIZE] = static_cast<uint32_t>(limits.maxPointSize);
    record[SVGA_FEATURE_MAX_TEXTURE_SIZE] = limits.maxTextureSize;
    record[SVGA_FEATURE_MAX_VOLUME_EXTENT] = limits.maxVolumeExtent;
    record[SVGA_FEATURE_MAX_TEXTURE_ANISOTROPY] = limits.maxTextureAnisotropy;
    record[SVGA_FEATURE_SURFACE_FORMAT_AYUV] = limits.surfaceFormatAYUV;
    record[SVGA_FEATURE_LINE_AA] = limits.lineAA;
    record[SVGA_FEATURE_LINE_STIPPLE] = limits.lineStipple;
    // Keeps the fraction, unlike the point size: 7.5 is stored as 0x40F00000, and 10.0 as the
    // larger 0x41200000.
    record[SVGA_FEATURE_MAX_LINE_WIDTH] = std::bit_cast<uint32_t>(limits.maxLineWidth);
    record[SVGA_FEATURE_MAX_AA_LINE_WIDTH] = std::bit_cast<uint32_t>(limits.maxAALineWidth);
    record[SVGA_FEATURE_DX_PROVOKING_VERTEX] = limits.dxProvokingVertex;
    record[SVGA_FEATURE_DX_MAX_CONSTANT_BUFFERS] = limits.dxMaxConstantBuffers;
    return record;
}

SVGA3dRendererLimits SVGAFeature_ToLimits(const SVGAFeatureRecord& record) {
    // Fields are named in the order of their declaration, as C++ demands. Any number but 0 counts
    // as true.
    return {
        .supports3D = record[SVGA_FEATURE_SUPPORTS_3D] != 0,
        .dxContext = record[SVGA_FEATURE_DX_CONTEXT] != 0,
        .maxPointSize = static_cast<float>(record[SVGA_FEATURE_MAX_POINT_SIZE]),
        .maxTextureSize = record[SVGA_FEATURE_MAX_TEXTURE_SIZE],
        .maxVolumeExtent = record[SVGA_FEATURE_MAX_VOLUME_EXTENT],
        .maxTextureAnisotropy = record[SVGA_FEATURE_MAX_TEXTURE_ANISOTROPY],
        .surfaceFormatAYUV = record[SVGA_FEATURE_SURFACE_FORMAT_AYUV] != 0,
        .lineAA = record[SVGA_FEATURE_LINE_AA] != 0,
        .lineStipple = record[SVGA_FEATURE_LINE_STIPPLE] != 0,
        .maxLineWidth = std::bit_cast<float>(record[SVGA_FEATURE_MAX_LINE_WIDTH]),
        .maxAALineWidth = std::bit_cast<float>(record[SVGA_FEATURE_MAX_AA_LINE_WIDTH]),
        .dxProvokingVertex = record[SVGA_FEATURE_DX_PROVOKING_VERTEX] != 0,
        .dxMaxConstantBuffers = record[SVGA_FEATURE_DX_MAX_CONSTANT_BUFFERS],
    };
}

void SVGAFeatureList_Log(const SVGAFeatureList& list, const char* label) {
    for (size_t id = 0; id < list.size(); id++) {
        // The id is only the record's position in the list.
        Log("SVGAFeature %s id: %d\n", label, static_cast<int>(id));
        for (size_t i = 0; i < kSVGAFeatures; i++) {
            // Line widths appear as the decimal value of their bits: 7.5 is logged as 1089470464.
            Log("SVGAFeature %s %s %s %lu\n", label, SVGAFeature_Name(i),
                SVGAFeature_IsBool(i) ? "bool" : "num", static_cast<unsigned long>(list[id][i]));
        }
    }
}
