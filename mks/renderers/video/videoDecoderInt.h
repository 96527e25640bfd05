// What the decoders of videoDecoder.h share.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mks/lib/vmva/videoBuffers.h"

// The bitstream to hand to a driver: with `filters`, a copy in which all but the slices is blank.
std::span<const uint8_t> VideoBitstream_Prepare(const MKSRenderVideoData& buffer, bool filters,
                                                std::vector<uint8_t>* filtered);

// The guest's lists are in zig-zag order, the drivers' in raster order.
void VideoScalingLists_ToRaster(const DXVA_Qmatrix_H264& matrices, uint8_t (&lists4x4)[6][16],
                                uint8_t (&lists8x8)[2][64]);
