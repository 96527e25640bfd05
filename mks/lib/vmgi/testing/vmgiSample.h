// Reading the interpreter's textures.
#pragma once

#include "mks/lib/vmgi/testing/vmgiInterpreter.h"

struct VMGISampleRequest {
    VMGIWords coordinate{};  // floats, or integers with the level last for a load
    std::array<int8_t, 3> offset{};
    float level = 0;
};

// The level that fits differences from pixel to pixel.
float VMGISample_Level(const VMGITestTexture& texture, const VMGIFloats& dx, const VMGIFloats& dy);

VMGIWords VMGISample_Filtered(const VMGITestTexture& texture, const VMGITestSampler& sampler,
                              const VMGISampleRequest& request);
// 1 where the reference is at most the texel, else 0.
VMGIWords VMGISample_Compare(const VMGITestTexture& texture, const VMGITestSampler& sampler,
                             const VMGISampleRequest& request, float reference);
// One component of the four texels around the coordinate, from the lower left one
// counter-clockwise.
VMGIWords VMGISample_Gather(const VMGITestTexture& texture, const VMGITestSampler& sampler,
                            const VMGISampleRequest& request, uint32_t component);
VMGIWords VMGISample_Load(const VMGITestTexture& texture, const VMGISampleRequest& request);
// Width, height, slices or layers, and the number of levels.
VMGIWords VMGISample_Size(const VMGITestTexture& texture, uint32_t level);
