#include "lib/vnc/vncZrle.h"

#include <algorithm>
#include <limits>

namespace {

constexpr size_t kMaxRunColours = 127;

// Calls back with each run of equal pixels.
template <typename Callback>
void ForEachRun(std::span<const uint32_t> pixels, Callback callback) {
    for (size_t i = 0; i < pixels.size();) {
        const size_t start = i;
        while (i < pixels.size() && pixels[i] == pixels[start]) {
            i++;
        }
        callback(pixels[start], i - start);
    }
}

// Of an index in a packed palette.
size_t IndexBits(size_t colours) { return colours <= 2 ? 1 : colours <= 4 ? 2 : 4; }

}  // namespace

VNCZrle::VNCZrle() : converter_({}, VNCPixelForm::Compact) {}

void VNCZrle::Configure(const VNCPixelFormat& format, int zlibLevel) {
    converter_ = VNCPixelConverter(format, VNCPixelForm::Compact);
    zlibLevel_ = zlibLevel;
}

void VNCZrle::PutPacked(std::span<const uint32_t> pixels, size_t width) {
    const size_t bits = IndexBits(palette_.size());
    for (size_t row = 0; row < pixels.size(); row += width) {
        unsigned byte = 0;
        size_t used = 0;
        for (const uint32_t pixel : pixels.subspan(row, width)) {
            byte = byte << bits | static_cast<unsigned>(palette_.Add(pixel));
            used += bits;
            if (used == 8) {
                tiles_.push_back(static_cast<uint8_t>(byte));
                byte = 0;
                used = 0;
            }
        }
        if (used > 0) {  // the first pixel is in the highest bits
            tiles_.push_back(static_cast<uint8_t>(byte << (8 - used)));
        }
    }
}

void VNCZrle::PutRuns(std::span<const uint32_t> pixels, bool usesPalette) {
    constexpr uint8_t kHasLength = 0x80;
    ForEachRun(pixels, [&](uint32_t pixel, size_t length) {
        if (usesPalette) {
            const auto index = static_cast<uint8_t>(palette_.Add(pixel));
            if (length == 1) {
                tiles_.push_back(index);
                return;
            }
            tiles_.push_back(index | kHasLength);
        } else {
            PutPixel(pixel);
        }
        // One less than the length, as a sum of bytes that ends with the first one below 255.
        tiles_.resize(tiles_.size() + (length - 1) / 255, 255);
        tiles_.push_back(static_cast<uint8_t>((length - 1) % 255));
    });
}

void VNCZrle::PutTile(std::span<const uint32_t> pixels, size_t width) {
    size_t runs = 0;
    size_t singles = 0;
    bool hasPalette = true;
    palette_.Reset(kMaxRunColours);
    ForEachRun(pixels, [&](uint32_t pixel, size_t length) {
        runs++;
        singles += length == 1;
        hasPalette = hasPalette && palette_.Add(pixel) >= 0;
    });
    const size_t bytes = converter_.bytes();
    const size_t colours = palette_.size();
    if (hasPalette && colours == 1) {
        tiles_.push_back(RFB_ZRLE_SOLID);
        PutPixel(pixels[0]);
        return;
    }
    // What each form takes, long runs left aside. The shortest one also compresses best, mostly.
    const size_t rawSize = pixels.size() * bytes;
    const size_t plainRunSize = runs * (bytes + 1);
    const size_t paletteRunSize =
        hasPalette ? colours * bytes + 2 * runs - singles : std::numeric_limits<size_t>::max();
    const size_t packedSize =
        hasPalette && colours <= RFB_ZRLE_MAX_PACKED
            ? colours * bytes + (width * IndexBits(colours) + 7) / 8 * (pixels.size() / width)
            : std::numeric_limits<size_t>::max();
    const size_t best = std::min({rawSize, plainRunSize, paletteRunSize, packedSize});
    if (best == packedSize || best == paletteRunSize) {
        const bool isPacked = best == packedSize;
        tiles_.push_back(static_cast<uint8_t>(colours + (isPacked ? 0 : RFB_ZRLE_PALETTE_RLE)));
        VNCPutPixels(&tiles_, palette_.colours(), bytes);
        if (isPacked) {
            PutPacked(pixels, width);
        } else {
            PutRuns(pixels, true);
        }
    } else if (best == plainRunSize) {
        tiles_.push_back(RFB_ZRLE_PLAIN_RLE);
        PutRuns(pixels, false);
    } else {
        tiles_.push_back(RFB_ZRLE_RAW);
        VNCPutPixels(&tiles_, pixels, bytes);
    }
}

bool VNCZrle::PutRect(const VNCPicture& picture, const miBox& box, VNCOutput* output) {
    tiles_.clear();
    for (int32_t y = box.y1; y < box.y2; y += RFB_ZRLE_TILE) {
        for (int32_t x = box.x1; x < box.x2; x += RFB_ZRLE_TILE) {
            const miBox tile = {x, y, std::min(x + RFB_ZRLE_TILE, box.x2),
                                std::min(y + RFB_ZRLE_TILE, box.y2)};
            const auto width = static_cast<size_t>(Rect_Width(tile));
            const auto pixels =
                std::span(pixels_).first(width * static_cast<size_t>(Rect_Height(tile)));
            picture.Fetch(tile, pixels.data());
            converter_.Convert(pixels);
            PutTile(pixels, width);
        }
    }
    const size_t lengthAt = output->Reserve(sizeof(uint32_t));
    const size_t start = output->building.size();
    const bool isGood = stream_.Compress(tiles_, zlibLevel_, &output->building);
    StoreBigEndian(output->building.data() + lengthAt,
                   static_cast<uint32_t>(output->building.size() - start));
    return isGood;
}
