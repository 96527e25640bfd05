#include "lib/vnc/vncTight.h"

#include <algorithm>

#include "lib/vnc/rfb.h"

namespace {

// Below this a picture's own header would take more than its pixels.
constexpr size_t kMinJpegPixels = 1024;

// 7 bits a byte, the lowest first, with the highest bit set while more follow. Up to 22 bits.
void PutCompactLength(size_t length, VNCOutput* output) {
    constexpr size_t kMore = 0x80;
    for (int i = 0; i < 2 && length >= kMore; i++, length >>= 7) {
        output->U8(static_cast<uint8_t>(length | kMore));
    }
    output->U8(static_cast<uint8_t>(length));
}

}  // namespace

VNCTight::VNCTight() : converter_({}, VNCPixelForm::Tight) {}

void VNCTight::Configure(const VNCPixelFormat& format, int zlibLevel, int jpegQuality) {
    converter_ = VNCPixelConverter(format, VNCPixelForm::Tight);
    zlibLevel_ = zlibLevel;
    jpegQuality_ = format.bitsPerPixel >= 16 ? jpegQuality : 0;
}

// Collects the colours; false when there are so many that indexes don't pay.
bool VNCTight::FindPalette() {
    const size_t worthwhile = pixels_.size() / 8;
    palette_.Reset(
        converter_.bytes() == 1 ? 2 : std::clamp<size_t>(worthwhile, 2, VNCPalette::kMaxColours));
    uint32_t last = ~pixels_[0];
    for (const uint32_t pixel : pixels_) {
        if (pixel != last && palette_.Add(pixel) < 0) {
            return false;
        }
        last = pixel;
    }
    return true;
}

bool VNCTight::PutData(Stream stream, VNCOutput* output) {
    if (data_.size() < RFB_TIGHT_MIN_TO_COMPRESS) {
        output->Bytes(data_);
        return true;
    }
    std::vector<uint8_t> compressed;
    if (!streams_[stream].Compress(data_, zlibLevel_, &compressed)) {
        return false;
    }
    PutCompactLength(compressed.size(), output);
    output->Bytes(compressed);
    return true;
}

bool VNCTight::PutPalette(size_t width, VNCOutput* output) {
    const Stream stream = palette_.size() == 2 ? TwoColours : Indexes;
    data_.clear();
    if (stream == TwoColours) {  // 8 pixels a byte, the first one in the highest bit
        for (size_t row = 0; row < pixels_.size(); row += width) {
            for (size_t x = 0; x < width; x += 8) {
                unsigned byte = 0;
                for (size_t i = x; i < std::min(x + 8, width); i++) {
                    byte |= static_cast<unsigned>(palette_.Add(pixels_[row + i])) << (7 - i % 8);
                }
                data_.push_back(static_cast<uint8_t>(byte));
            }
        }
    } else {
        for (const uint32_t pixel : pixels_) {
            data_.push_back(static_cast<uint8_t>(palette_.Add(pixel)));
        }
    }
    output->U8(static_cast<uint8_t>(stream << RFB_TIGHT_STREAM_SHIFT | RFB_TIGHT_HAS_FILTER));
    output->U8(RFB_TIGHT_PALETTE);
    output->U8(static_cast<uint8_t>(palette_.size() - 1));
    converter_.Convert(palette_.colours());
    VNCPutPixels(&output->building, palette_.colours(), converter_.bytes());
    return PutData(stream, output);
}

std::optional<VNCDetail> VNCTight::PutRect(const VNCPicture& picture, const miBox& box,
                                           VNCDetail least, VNCOutput* output) {
    const auto exactIf = [](bool isDone) {
        return isDone ? std::optional(VNCDetail::Exact) : std::nullopt;
    };
    const auto width = static_cast<size_t>(Rect_Width(box));
    pixels_.resize(width * static_cast<size_t>(Rect_Height(box)));
    picture.Fetch(box, pixels_.data());
    if (FindPalette()) {
        if (palette_.size() > 1) {
            return exactIf(PutPalette(width, output));
        }
        output->U8(RFB_TIGHT_FILL);
        converter_.Convert(palette_.colours());
        VNCPutPixels(&output->building, palette_.colours(), converter_.bytes());
        return VNCDetail::Exact;
    }
    if (least == VNCDetail::Rough && jpegQuality_ > 0 && pixels_.size() >= kMinJpegPixels) {
        const std::span<const uint8_t> jpeg = jpeg_.Compress(pixels_, width, jpegQuality_);
        if (!jpeg.empty()) {
            output->U8(RFB_TIGHT_JPEG);
            PutCompactLength(jpeg.size(), output);
            output->Bytes(jpeg);
            return VNCDetail::Rough;
        }
    }
    converter_.Convert(pixels_);
    data_.clear();
    VNCPutPixels(&data_, pixels_, converter_.bytes());
    output->U8(Plain << RFB_TIGHT_STREAM_SHIFT);
    return exactIf(PutData(Plain, output));
}
