// What the decoders of videoDecoder.h share.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mks/lib/vmva/videoBuffers.h"
#include "mks/renderers/video/videoCache.h"

// The bitstream to hand to a driver: with `filters`, a copy in which all but the slices is blank.
std::span<const uint8_t> VideoBitstream_Prepare(const MKSRenderVideoData& buffer, bool filters,
                                                std::vector<uint8_t>* filtered);

// Whether a decoder for pictures of that size may get this one. Drivers take its fields for
// checked: some end the process at a picture that is larger than theirs, or that isn't 4:2:0.
[[nodiscard]] bool VideoPicture_IsDecodable(const DXVA_PicParams_H264& picture,
                                            const VideoPictureSize& size);
inline constexpr uint8_t VIDEO_MAX_ACTIVE_MINUS1 = 31;  // of the references in a list

// The guest's lists are in zig-zag order, the drivers' in raster order.
void VideoScalingLists_ToRaster(const DXVA_Qmatrix_H264& matrices, uint8_t (&lists4x4)[6][16],
                                uint8_t (&lists8x8)[2][64]);
