/*
 * Copies pixels between two pictures, whole or only the tiles that a bitmap marks, turned if
 * asked. Blit_Copy2D first checks the pitches, sizes and tile grid, because the code behind it
 * does plain pointer arithmetic. Pixels then maps source coordinates to addresses on both sides,
 * so the loops walk the source row by row whatever the rotation. CopyTiles adds the comparison,
 * and Blit_CopyPlanar420 runs the same copy once for each plane, without tiles.
 */
#include "lib/region/blit2d.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "lib/log/log.h"

namespace {

constexpr uint32_t kColorBits = 0x00FFFFFF;  // of a 32-bit pixel

// Where the pixels are, and what happens to them on the way.
class Pixels {
  public:
    // The spec must have passed IsValid: the offsets below rely on a width and height of at least
    // 1.
    explicit Pixels(const BlitSpec2D& spec)
        : src_(static_cast<const uint8_t*>(spec.src)),
          srcPitch_(spec.srcPitch),
          dst_(static_cast<uint8_t*>(spec.dst)),
          bytes_(spec.bpp / 8),
          hasColors_(spec.bpp == 32),
          clearsX_(hasColors_ && spec.clearXChannel) {
        // In the destination, one pixel to the right in the source is `stepX_` bytes further, and
        // one down `stepY_`.
        const ptrdiff_t pitch = spec.dstPitch;
        const ptrdiff_t lastColumn = spec.width - 1;
        const ptrdiff_t lastRow = spec.height - 1;
        // `dst_` moves to where source pixel (0, 0) lands, and the steps lead on from there. For 3
        // by 2 pixels of 4 bytes at 90 degrees with a pitch of 8, it starts at byte 16 with steps
        // of -8 and 4, so pixel (2, 1) goes to 16 - 16 + 4 = 4, the right end of the top row.
        switch (spec.rotate) {
            case BlitRotation::None:
                stepX_ = bytes_;
                stepY_ = pitch;
                break;
            case BlitRotation::Rotate90:
                dst_ += lastColumn * pitch;
                stepX_ = -pitch;
                stepY_ = bytes_;
                break;
            case BlitRotation::Rotate180:
                dst_ += lastRow * pitch + lastColumn * bytes_;
                stepX_ = -bytes_;
                stepY_ = -pitch;
                break;
            case BlitRotation::Rotate270:
                dst_ += lastRow * bytes_;
                stepX_ = pitch;
                stepY_ = -bytes_;
                break;
        }
    }

    // Whether `count` pixels from (x, y) of the source on are the same in the destination.
    bool AreSame(size_t x, size_t y, size_t count) const {
        const uint8_t* const from = SourceAt(x, y);
        const uint8_t* const to = DestinationAt(x, y);
        // The pixels lie side by side in both pictures, so one call takes the whole run. With
        // colours memcmp won't do, as it would count byte 3 too.
        if (stepX_ == bytes_) {
            if (!hasColors_) {
                return memcmp(from, to, count * bytes_) == 0;
            }
            return HaveSameColors(from, to, count);
        }
        for (size_t i = 0; i < count; i++) {
            const uint8_t* const a = from + i * bytes_;
            const uint8_t* const b = to + static_cast<ptrdiff_t>(i) * stepX_;
            if (!(hasColors_ ? HaveSameColors(a, b, 1) : memcmp(a, b, bytes_) == 0)) {
                return false;
            }
        }
        return true;
    }

    // Checks nothing: callers keep the run within the picture. Source and destination must not
    // overlap, as memcpy requires.
    void Copy(size_t x, size_t y, size_t count) const {
        const uint8_t* const from = SourceAt(x, y);
        uint8_t* const to = DestinationAt(x, y);
        if (stepX_ == bytes_ && !clearsX_) {
            memcpy(to, from, count * bytes_);
            return;
        }
        for (size_t i = 0; i < count; i++) {
            uint8_t* const pixel = to + static_cast<ptrdiff_t>(i) * stepX_;
            memcpy(pixel, from + i * bytes_, bytes_);
            if (clearsX_) {
                pixel[3] = 0;
            }
        }
    }

  private:
    const uint8_t* SourceAt(size_t x, size_t y) const { return src_ + y * srcPitch_ + x * bytes_; }
    // The casts keep the products signed; in size_t a negative step would turn into a huge offset.
    uint8_t* DestinationAt(size_t x, size_t y) const {
        return dst_ + static_cast<ptrdiff_t>(x) * stepX_ + static_cast<ptrdiff_t>(y) * stepY_;
    }

    // Always goes to the end, so that the compiler can take many pixels at once.
    static bool HaveSameColors(const uint8_t* a, const uint8_t* b, size_t count) {
        uint32_t difference = 0;
        for (size_t i = 0; i < count * sizeof(uint32_t); i += sizeof(uint32_t)) {
            uint32_t pixelA;
            uint32_t pixelB;
            // Copied out because the address of a pixel needn't be aligned for uint32_t.
            memcpy(&pixelA, a + i, sizeof pixelA);
            memcpy(&pixelB, b + i, sizeof pixelB);
            difference |= pixelA ^ pixelB;
        }
        return (difference & kColorBits) == 0;
    }

    const uint8_t* src_;
    size_t srcPitch_;
    uint8_t* dst_;
    ptrdiff_t bytes_;  // of a pixel
    ptrdiff_t stepX_;
    ptrdiff_t stepY_;
    bool hasColors_;
    bool clearsX_;
};

// Goes along whole rows of pixels, as memory likes it, and not from tile to tile. From the first
// row on in which a tile differs, all of its rows are copied.
void CopyTiles(const BlitSpec2D& spec, const TileBitmap& tiles) {
    const Pixels pixels(spec);
    const auto width = static_cast<size_t>(spec.width);
    const auto height = static_cast<size_t>(spec.height);
    const size_t size = tiles.tileSize;
    // A bit is set once its tile has differed; from then on the tile's rows are copied without a
    // comparison.
    std::vector<uint8_t> changed(tiles.rowBytes);
    for (size_t tileRow = 0; tileRow < tiles.rows; tileRow++) {
        const std::span<uint8_t> marked =
            tiles.data.subspan(tileRow * tiles.rowBytes, tiles.rowBytes);
        std::ranges::fill(changed, spec.compare ? 0 : 0xFF);
        const size_t end = std::min((tileRow + 1) * size, height);
        for (size_t y = tileRow * size; y < end; y++) {
            for (size_t byte = 0; byte < marked.size(); byte++) {
                const size_t x = byte * 8 * size;
                // A byte stands for 8 tiles, fewer at the right edge: at a width of 30 with tiles
                // of 8, the only byte covers 30 pixels and not 64.
                const size_t pixelsOfByte = std::min(8 * size, width - x);
                // The quick way past unchanged memory is one comparison for all tiles of the byte.
                // It takes in unmarked tiles too, so a difference only means that the marked ones
                // must be looked at one by one.
                if (marked[byte] == 0 ||
                    (changed[byte] == 0 && pixels.AreSame(x, y, pixelsOfByte))) {
                    continue;
                }
                for (unsigned bits = marked[byte]; bits != 0; bits &= bits - 1) {
                    const size_t offset = std::countr_zero(bits) * size;
                    if (offset >= pixelsOfByte) {  // a spare bit
                        break;
                    }
                    const size_t count = std::min(size, pixelsOfByte - offset);
                    const unsigned bit = bits & -bits;
                    if (changed[byte] & bit || !pixels.AreSame(x + offset, y, count)) {
                        changed[byte] |= bit;
                        pixels.Copy(x + offset, y, count);
                    }
                }
            }
        }
        // Waits for the last row of the tiles, since every row reads `marked`.
        for (size_t byte = 0; spec.compare && byte < marked.size(); byte++) {
            // Spare bits keep their value: with 4 tiles, marks of 0xFF and a change in tile 1, the
            // byte becomes 0xFF & (0x02 | 0xF0) = 0xF2.
            const uint8_t spare = static_cast<uint8_t>(~TileBitmap_RowBits(tiles, byte));
            marked[byte] &= changed[byte] | spare;
        }
    }
}

// Whether the rows are apart by at least their length, and the last one ends within the memory.
bool Fits(int64_t width, int64_t height, int64_t bytesPerPixel, int64_t pitch, size_t size) {
    // In 64 bits the products can't overflow, and a negative pitch fails the first test before the
    // cast. The last row needs no padding: 20 rows of 120 bytes with a pitch of 128 need 120 + 128
    // * 19 = 2552 bytes, not 2560.
    const int64_t length = width * bytesPerPixel;
    return length <= pitch && static_cast<uint64_t>(length + pitch * (height - 1)) <= size;
}

bool IsValid(const BlitSpec2D& spec) {
    const bool isTurned =
        spec.rotate == BlitRotation::Rotate90 || spec.rotate == BlitRotation::Rotate270;
    const int bytes = spec.bpp / 8;
    bool isValid = bytes != 0 && spec.bpp % 8 == 0;
    if (spec.width < 1 || spec.height < 1) {
        Log("blit: width or height <= 0\n");
        return false;
    }
    if (!Fits(isTurned ? spec.height : spec.width, isTurned ? spec.width : spec.height, bytes,
              spec.dstPitch, spec.dstSize)) {
        Log("blit: bad destination size\n");
        isValid = false;
    }
    if (!Fits(spec.width, spec.height, bytes, spec.srcPitch, spec.srcSize)) {
        Log("blit: bad source size\n");
        isValid = false;
    }
    return isValid;
}

// CopyTiles takes its bounds from the grid, so it must be the one for this picture: in tiles of 8,
// a width of 60 has 8 columns, a width of 30 only 4.
bool AreTilesOf(const BlitSpec2D& spec, const TileBitmap& tiles) {
    TileBitmap expected;
    TileBitmap_Init(&expected, spec.width, spec.height, tiles.tileSize);
    return tiles.cols == expected.cols && tiles.rows == expected.rows;
}

}  // namespace

bool Blit_Copy2D(const BlitSpec2D& spec, TileBitmap* tiles) {
    const bool hasTiles = tiles != nullptr && !tiles->data.empty();
    if (!IsValid(spec) || (hasTiles && !AreTilesOf(spec, *tiles))) {
        Log("blit: BlitSpec2D\n"
            "dst          : %p\n"
            "dstPitch     : %d\n"
            "dstSize      : %d\n"
            "src          : %p\n"
            "srcPitch     : %d\n"
            "srcSize      : %d\n"
            "bpp          : %u\n"
            "width        : %u\n"
            "height       : %u\n"
            "compare      : %u\n"
            "clearXChannel: %u\n"
            "rotate       : %u\n",
            spec.dst, spec.dstPitch, static_cast<int>(spec.dstSize), spec.src, spec.srcPitch,
            static_cast<int>(spec.srcSize), spec.bpp, spec.width, spec.height, spec.compare,
            spec.clearXChannel, static_cast<uint32_t>(spec.rotate));
        Log("blit: invalid pitch or size for copy\n");
        return false;
    }
    if (hasTiles) {
        CopyTiles(spec, *tiles);
        return true;
    }
    const Pixels pixels(spec);
    for (int32_t y = 0; y < spec.height; y++) {
        pixels.Copy(0, y, spec.width);
    }
    return true;
}

// Treats each plane as a picture of 8 bits a pixel. A plane is checked just before its own copy,
// so when a later one doesn't fit, the earlier ones are already written.
bool Blit_CopyPlanar420(void* dst, int32_t dstPitch, size_t dstSize, const void* src,
                        const std::array<int32_t, 3>& srcPitches, size_t srcSize, int32_t width,
                        int32_t height) {
    BlitSpec2D plane = {.dst = dst, .dstSize = dstSize, .src = src, .srcSize = srcSize, .bpp = 8};
    for (size_t i = 0; i < srcPitches.size(); i++) {
        const int32_t divisor = i == 0 ? 1 : 2;
        plane.dstPitch = dstPitch / divisor;
        plane.srcPitch = srcPitches[i];
        plane.width = width / divisor;
        plane.height = height / divisor;
        if (!Blit_Copy2D(plane, nullptr)) {
            return false;
        }
        // A plane is at most as large as its rows, the last of which may end the memory.
        const size_t dstBytes =
            std::min(plane.dstSize, size_t(plane.dstPitch) * size_t(plane.height));
        // The smaller value keeps the remaining size from wrapping below zero: 2 rows of 2 bytes
        // with a pitch of 3 may end after 5 bytes, where pitch times height gives 6.
        const size_t srcBytes =
            std::min(plane.srcSize, size_t(plane.srcPitch) * size_t(plane.height));
        plane.dst = static_cast<uint8_t*>(plane.dst) + dstBytes;
        plane.dstSize -= dstBytes;
        plane.src = static_cast<const uint8_t*>(plane.src) + srcBytes;
        plane.srcSize -= srcBytes;
    }
    return true;
}
