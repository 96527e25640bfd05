// Rectangles of the picture in the encoding that a client prefers.
//
//     vncEncoder.cc  raw pixels, and the choice between the encodings
//     vncZrle.h      ZRLE
//     vncTight.h     tight, with vncJpeg.h
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "lib/vnc/rfb.h"
#include "lib/vnc/vncOutput.h"
#include "lib/vnc/vncPicture.h"
#include "lib/vnc/vncPixel.h"
#include "lib/vnc/vncTight.h"
#include "lib/vnc/vncZrle.h"

struct VNCEncoderSettings {
    RfbEncoding encoding = RFB_RAW;  // or RFB_ZRLE, or RFB_TIGHT
    VNCPixelFormat format;
    int zlibLevel = 1;    // 1 to 9
    int jpegQuality = 0;  // 1 to 100; 0: lossless

    bool operator==(const VNCEncoderSettings&) const = default;
};

class VNCEncoder {
  public:
    VNCEncoder();

    void Configure(const VNCEncoderSettings& settings);
    const VNCEncoderSettings& settings() const { return settings_; }

    // A rectangle takes well below a millisecond when it is no larger than this.
    miPoint PieceSize() const;
    // Appends the whole rectangle, with its header, in no less detail than that. Tells in which the
    // client gets it; nothing when memory runs out.
    [[nodiscard]] std::optional<VNCDetail> PutRect(const VNCPicture& picture, const miBox& box,
                                                   VNCDetail least, VNCOutput* output);

  private:
    VNCEncoderSettings settings_;
    VNCPixelConverter raw_;
    VNCZrle zrle_;
    VNCTight tight_;
    std::vector<uint32_t> pixels_;
};

// The header of a rectangle, or of what is sent in the form of one.
void VNCPutRectHeader(VNCOutput* output, const miBox& box, int32_t encoding);
