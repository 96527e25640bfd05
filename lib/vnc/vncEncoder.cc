/*
 * Writes a rectangle of the picture as a header and then its pixels in the configured encoding.
 * Configure hands the settings to all three encoders, and PutRect picks one of them for each
 * rectangle. Raw pixels are fetched and converted here, in a buffer that is kept between calls.
 */
#include "lib/vnc/vncEncoder.h"

VNCEncoder::VNCEncoder() : raw_(settings_.format, VNCPixelForm::Full) {}

void VNCEncoder::Configure(const VNCEncoderSettings& settings) {
    if (settings == settings_) {
        return;
    }
    settings_ = settings;
    raw_ = VNCPixelConverter(settings.format, VNCPixelForm::Full);
    zrle_.Configure(settings.format, settings.zlibLevel);
    tight_.Configure(settings.format, settings.zlibLevel, settings.jpegQuality);
}

miPoint VNCEncoder::PieceSize() const {
    // Each choice comes to 16384 pixels: 128 by 128, 256 by 64 with ZRLE's tiles of 64, and 1024
    // by 16.
    switch (settings_.encoding) {
        case RFB_TIGHT:
            return {128, 128};
        case RFB_ZRLE:
            return {4 * RFB_ZRLE_TILE, RFB_ZRLE_TILE};
        default:
            return {1024, 16};
    }
}

std::optional<VNCDetail> VNCEncoder::PutRect(const VNCPicture& picture, const miBox& box,
                                             VNCDetail least, VNCOutput* output) {
    // The header is in the output before the encoder runs, and stays there when that fails: the
    // output then ends in an incomplete rectangle.
    VNCPutRectHeader(output, box, settings_.encoding);
    switch (settings_.encoding) {
        case RFB_TIGHT:
            return tight_.PutRect(picture, box, least, output);
        case RFB_ZRLE:
            return zrle_.PutRect(picture, box, output) ? std::optional(VNCDetail::Exact)
                                                       : std::nullopt;
        default:
            pixels_.resize(static_cast<size_t>(Rect_Width(box)) *
                           static_cast<size_t>(Rect_Height(box)));
            picture.Fetch(box, pixels_.data());
            raw_.Convert(pixels_);
            VNCPutPixels(&output->building, pixels_, raw_.bytes());
            return VNCDetail::Exact;
    }
}

void VNCPutRectHeader(VNCOutput* output, const miBox& box, int32_t encoding) {
    output->U16(static_cast<uint32_t>(box.x1));
    output->U16(static_cast<uint32_t>(box.y1));
    output->U16(static_cast<uint32_t>(Rect_Width(box)));
    output->U16(static_cast<uint32_t>(Rect_Height(box)));
    // Pseudo-encodings have negative numbers, which go out in two's complement.
    output->U32(static_cast<uint32_t>(encoding));
}
