// The features of 3D graphics that a machine may need of a host.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// What one renderer can do, by the index of SVGAFeature_GetName.
inline constexpr size_t kSVGAFeatures = 13;
using SVGAFeatureRecord = std::array<uint32_t, kSVGAFeatures>;
using SVGAFeatureList = std::vector<SVGAFeatureRecord>;

const char* SVGAFeature_GetName(size_t index);  // "svga.supports3D"
