#include "lib/vnc/vncPixel.h"

#include <bit>
#include <cstring>

#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr uint32_t kTopByte = 0xFF000000;
constexpr uint32_t kLowestByte = 0x000000FF;

// The bits of a pixel that carry colours.
uint32_t ColourBits(const VNCPixelFormat& format) {
    const auto channel = [](uint32_t max, unsigned shift) {
        return (std::bit_ceil(max + 1) - 1) << shift;
    };
    return channel(format.redMax, format.redShift) | channel(format.greenMax, format.greenShift) |
           channel(format.blueMax, format.blueShift);
}

// One channel, as it lies in memory, for each of its 256 values.
std::array<uint32_t, 256> ChannelTable(const VNCPixelFormat& format, uint32_t max, unsigned shift) {
    std::array<uint32_t, 256> table;
    for (uint32_t value = 0; value < table.size(); value++) {
        uint32_t pixel = (value * max + 127) / 255 << shift;
        if (format.isBigEndian && format.bitsPerPixel > 8) {
            pixel = __builtin_bswap32(pixel) >> (32 - format.bitsPerPixel);
        }
        table[value] = pixel;
    }
    return table;
}

}  // namespace

VNCPixelFormat VNCPixelFormatRead(const uint8_t* bytes) {
    return {.bitsPerPixel = bytes[0],
            .depth = bytes[1],
            .isBigEndian = bytes[2] != 0,
            .isTrueColour = bytes[3] != 0,
            .redMax = LoadBigEndian<uint16_t>(bytes + 4),
            .greenMax = LoadBigEndian<uint16_t>(bytes + 6),
            .blueMax = LoadBigEndian<uint16_t>(bytes + 8),
            .redShift = bytes[10],
            .greenShift = bytes[11],
            .blueShift = bytes[12]};
}

void VNCPixelFormatWrite(const VNCPixelFormat& format, uint8_t* bytes) {
    memset(bytes, 0, RFB_PIXEL_FORMAT_LENGTH);
    bytes[0] = format.bitsPerPixel;
    bytes[1] = format.depth;
    bytes[2] = format.isBigEndian;
    bytes[3] = format.isTrueColour;
    StoreBigEndian(bytes + 4, format.redMax);
    StoreBigEndian(bytes + 6, format.greenMax);
    StoreBigEndian(bytes + 8, format.blueMax);
    bytes[10] = format.redShift;
    bytes[11] = format.greenShift;
    bytes[12] = format.blueShift;
}

bool VNCPixelFormatIsValid(const VNCPixelFormat& format) {
    const unsigned bits = format.bitsPerPixel;
    if (bits != 8 && bits != 16 && bits != 32) {
        return false;
    }
    const auto fits = [&](uint32_t max, unsigned shift) {
        return shift < bits && max > 0 && uint64_t{max} << shift >> bits == 0;
    };
    return !format.isTrueColour ||
           (fits(format.redMax, format.redShift) && fits(format.greenMax, format.greenShift) &&
            fits(format.blueMax, format.blueShift));
}

VNCPixelConverter::VNCPixelConverter(const VNCPixelFormat& format, VNCPixelForm form)
    : bytes_(format.bitsPerPixel / 8),
      kind_(Kind::Any),
      red_(ChannelTable(format, format.redMax, format.redShift)),
      green_(ChannelTable(format, format.greenMax, format.greenShift)),
      blue_(ChannelTable(format, format.blueMax, format.blueShift)) {
    const bool hasFullColours =
        format.redMax == 255 && format.greenMax == 255 && format.blueMax == 255;
    const bool mayShorten = format.bitsPerPixel == 32 && format.depth <= 24;
    if (form == VNCPixelForm::Tight && mayShorten && format.depth == 24 && hasFullColours) {
        bytes_ = 3;
        kind_ = Kind::Swapped;
        return;
    }
    if (form == VNCPixelForm::Compact && mayShorten) {
        const uint32_t colours = ColourBits(format);
        if ((colours & kTopByte) == 0 || (colours & kLowestByte) == 0) {
            bytes_ = 3;
            if (((colours & kTopByte) == 0) == format.isBigEndian) {  // the first byte is empty
                for (auto* table : {&red_, &green_, &blue_}) {
                    for (uint32_t& value : *table) {
                        value >>= 8;
                    }
                }
            }
        }
    }
    if (red_[255] == 0xFF0000 && green_[255] == 0xFF00 && blue_[255] == 0xFF && hasFullColours) {
        kind_ = Kind::Same;
    }
}

void VNCPixelConverter::Convert(std::span<uint32_t> pixels) const {
    switch (kind_) {
        case Kind::Same:
            break;
        case Kind::Swapped:
            for (uint32_t& pixel : pixels) {
                pixel = __builtin_bswap32(pixel) >> 8;
            }
            break;
        case Kind::Any:
            for (uint32_t& pixel : pixels) {
                pixel = red_[pixel >> 16 & 0xFF] | green_[pixel >> 8 & 0xFF] | blue_[pixel & 0xFF];
            }
            break;
    }
}

void VNCPutPixels(std::vector<uint8_t>* output, std::span<const uint32_t> pixels, size_t bytes) {
    if (pixels.empty()) {
        return;
    }
    const size_t start = output->size();
    // Each pixel is written whole, and the next one over what it has too much.
    output->resize(start + pixels.size() * bytes + sizeof(uint32_t) - bytes);
    uint8_t* to = output->data() + start;
    if (bytes == sizeof(uint32_t)) {
        memcpy(to, pixels.data(), pixels.size_bytes());
    } else {
        for (const uint32_t pixel : pixels) {
            memcpy(to, &pixel, sizeof pixel);
            to += bytes;
        }
    }
    output->resize(start + pixels.size() * bytes);
}
