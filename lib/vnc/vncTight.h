// The tight encoding: a rectangle is one colour, a palette with indexes, plain pixels, or a JPEG
// picture. What isn't JPEG goes through one of four zlib streams, by its kind.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "lib/vnc/vncDeflate.h"
#include "lib/vnc/vncJpeg.h"
#include "lib/vnc/vncOutput.h"
#include "lib/vnc/vncPalette.h"
#include "lib/vnc/vncPicture.h"
#include "lib/vnc/vncPixel.h"

// How a client gets a part of the picture.
enum class VNCDetail : uint8_t {
    Rough,  // as JPEG
    Exact,  // as far as its pixel format goes
};

class VNCTight {
  public:
    VNCTight();
    void Configure(const VNCPixelFormat& format, int zlibLevel, int jpegQuality);
    // What follows the rectangle's header. The box is at most RFB_TIGHT_MAX_WIDTH wide. The
    // arguments and the result are those of VNCEncoder::PutRect.
    [[nodiscard]] std::optional<VNCDetail> PutRect(const VNCPicture& picture, const miBox& box,
                                                   VNCDetail least, VNCOutput* output);

  private:
    // Each kind of data has a stream of its own, so that it compresses well.
    enum Stream : uint8_t { Plain = 0, TwoColours = 1, Indexes = 2, Streams = 3 };

    bool FindPalette();
    bool PutPalette(size_t width, VNCOutput* output);
    bool PutData(Stream stream, VNCOutput* output);

    VNCPixelConverter converter_;
    int zlibLevel_ = 1;
    int jpegQuality_ = 0;
    std::array<VNCDeflate, Streams> streams_;
    VNCJpeg jpeg_;
    VNCPalette palette_;
    std::vector<uint32_t> pixels_;
    std::vector<uint8_t> data_;  // before it is compressed
};
