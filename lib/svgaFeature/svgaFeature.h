// The features of 3D graphics that a machine may need of a host.
//
// They are a small part of what a renderer can do (lib/svga/svga3dLimits.h). A machine keeps them
// among its feature requirements (lib/vmfeature), so that it only moves to hosts that have as much.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

struct SVGA3dRendererLimits;

enum SVGAFeature : size_t {
    SVGA_FEATURE_SUPPORTS_3D,
    SVGA_FEATURE_DX_CONTEXT,
    SVGA_FEATURE_MAX_POINT_SIZE,  // whole pixels
    SVGA_FEATURE_MAX_TEXTURE_SIZE,
    SVGA_FEATURE_MAX_VOLUME_EXTENT,
    SVGA_FEATURE_MAX_TEXTURE_ANISOTROPY,
    SVGA_FEATURE_SURFACE_FORMAT_AYUV,
    SVGA_FEATURE_LINE_AA,
    SVGA_FEATURE_LINE_STIPPLE,
    SVGA_FEATURE_MAX_LINE_WIDTH,     // the bits of a float, which compare like the float: none is
    SVGA_FEATURE_MAX_AA_LINE_WIDTH,  // negative
    SVGA_FEATURE_DX_PROVOKING_VERTEX,
    SVGA_FEATURE_DX_MAX_CONSTANT_BUFFERS,
    kSVGAFeatures,
};

// What one renderer can do, by SVGAFeature. Features that are there or not are 1 or 0.
using SVGAFeatureRecord = std::array<uint32_t, kSVGAFeatures>;
using SVGAFeatureList = std::vector<SVGAFeatureRecord>;

// An index past the last ends the process.
const char* SVGAFeature_Name(size_t index);     // "svga.supports3D"
bool SVGAFeature_IsBool(size_t index);          // there or not
uint32_t SVGAFeature_MinVersion(size_t index);  // of the virtual hardware; older machines need none
std::optional<size_t> SVGAFeature_Lookup(std::string_view name);

SVGAFeatureRecord SVGAFeature_FromLimits(const SVGA3dRendererLimits& limits);
// What isn't a feature is 0.
SVGA3dRendererLimits SVGAFeature_ToLimits(const SVGAFeatureRecord& record);

// Writes all records to the log. `label` says whose they are.
void SVGAFeatureList_Log(const SVGAFeatureList& list, const char* label);
