// For tests of video processors: the guest's record of a picture to draw.
#pragma once

#include <cstring>

#include "mks/lib/vmva/videoBuffers.h"

inline MKSRenderVideoStream VideoStream_Make(const MKSRenderRect& src, const MKSRenderRect& dst) {
    constexpr size_t kSrcOffset = 30, kDstOffset = 46;
    MKSRenderVideoStream stream = {};
    const uint32_t format = VIDEO_FRAME_PROGRESSIVE;
    memcpy(stream.bytes, &format, sizeof format);
    memcpy(stream.bytes + kSrcOffset, &src, sizeof src);
    memcpy(stream.bytes + kDstOffset, &dst, sizeof dst);
    return stream;
}
