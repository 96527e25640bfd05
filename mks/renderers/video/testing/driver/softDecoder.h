// Decodes for the test drivers, with libavcodec.
//
// A driver knows a picture by its slices and by what the caller's records say about it. Headers are
// made of the records, so that a wrong one spoils the pictures.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mks/lib/vmva/videoBuffers.h"

struct SoftPicture {
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint8_t> nv12;  // tight
    int64_t number = -1;        // of a packet that is to be decoded yet
};

uint32_t SoftPicture_ToRGB(const SoftPicture& picture, uint32_t x, uint32_t y);  // ITU-R BT.601

class SoftDecoder {
  public:
    // `units` are the slices, with start codes. The picture is decoded when it is looked at.
    void Add(const DXVA_PicParams_H264& picture, const DXVA_Qmatrix_H264& matrices,
             std::span<const uint8_t> units, SoftPicture* target);
    void Finish(SoftPicture* picture) const;

  private:
    std::vector<std::vector<uint8_t>> packets_;  // from the start of the stream
};

// The guest's order of a list that a driver got in raster order.
void SoftDecoder_ToZigZag(const uint8_t (&lists4x4)[6][16], const uint8_t (&lists8x8)[2][64],
                          DXVA_Qmatrix_H264* matrices);
