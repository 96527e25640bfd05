// ZRLE (RFC 6143, 7.7.6): tiles of 64 pixels a side, each by itself in the form that is shortest,
// and all of it compressed.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "lib/vnc/rfb.h"
#include "lib/vnc/vncDeflate.h"
#include "lib/vnc/vncOutput.h"
#include "lib/vnc/vncPalette.h"
#include "lib/vnc/vncPicture.h"
#include "lib/vnc/vncPixel.h"

class VNCZrle {
  public:
    VNCZrle();
    void Configure(const VNCPixelFormat& format, int zlibLevel);
    // What follows the rectangle's header.
    [[nodiscard]] bool PutRect(const VNCPicture& picture, const miBox& box, VNCOutput* output);

  private:
    void PutTile(std::span<const uint32_t> pixels, size_t width);
    void PutPacked(std::span<const uint32_t> pixels, size_t width);
    void PutRuns(std::span<const uint32_t> pixels, bool usesPalette);
    void PutPixel(uint32_t pixel) { VNCPutPixels(&tiles_, {&pixel, 1}, converter_.bytes()); }

    VNCPixelConverter converter_;
    int zlibLevel_ = 1;
    VNCDeflate stream_;
    VNCPalette palette_;
    std::array<uint32_t, RFB_ZRLE_TILE * RFB_ZRLE_TILE> pixels_;
    std::vector<uint8_t> tiles_;  // before they are compressed
};
