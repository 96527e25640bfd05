/*
 * Fills, copies and combines rectangles of pixels, sets their alpha, copies by colour key and
 * works out padded image sizes. The functions on rectangles find the first row with At and then go
 * from row to row by the stride. Logical functions work bit by bit, so one routine for bytes,
 * looked up in kRowFunctions, serves all pixel sizes; a single pixel value is first spread out as
 * a Pattern. Where source and destination may overlap, ForRows chooses the order of the rows, and
 * memmove or CombineRow takes care of the order within a row. Nothing is kept from one call to the
 * next.
 */
#include "lib/raster/rasterops.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

#include "lib/log/log.h"
#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
// The death test in rasterops_test.cc looks for this text in the message of NOT_IMPLEMENTED, so
// the two have to change together.
#define VERIFY_SOURCE "lib/raster/rasterops"

namespace {

// Callers run this before anything else, so a wrong size ends the process even for an empty
// rectangle or RASTER_OP_NOOP. Pattern relies on it too: it takes a remainder by bytesPerPixel,
// which mustn't be 0.
void CheckPixelSize(uint32_t bytesPerPixel) {
    if (bytesPerPixel < 1 || bytesPerPixel > 4) {
        Warning("Raster: Unsupported frame buffer depth\n");
        NOT_IMPLEMENTED();
    }
}

template <typename Byte>
Byte* At(Byte* buffer, uint32_t stride, uint32_t bytesPerPixel, uint32_t x, uint32_t y) {
    // The products are made in size_t, since 65536 rows of 65536 bytes would come to 0 in 32 bits.
    return buffer + size_t{y} * stride + size_t{x} * bytesPerPixel;
}

template <typename Pixel>
void Fill(uint8_t* row, size_t stride, Pixel pixel, size_t width, size_t height) {
    // Rows without a gap between them become one long row: 1920 pixels of 4 bytes at a stride of
    // 7680 and a height of 1080 turn into 2073600 pixels. With a height of 0 the width becomes 0
    // as well, so the single row that is left writes nothing.
    if (width * sizeof pixel == stride) {
        width *= height;
        height = 1;
    }
    for (; height != 0; height--, row += stride) {
        for (size_t i = 0; i < width; i++) {  // a guest's rows begin at any byte
            memcpy(row + i * sizeof pixel, &pixel, sizeof pixel);
        }
    }
}

// The same pixel again and again. The length suits pixels of every size, and whole words.
class Pattern {
  public:
    Pattern(uint32_t pixel, uint32_t bytesPerPixel) {
        for (size_t i = 0; i < bytes_.size(); i++) {
            // Lowest byte first, starting again after each pixel. At 3 bytes, 0x12F08DA7 becomes
            // A7 8D F0 A7 8D F0 and so on; the 12 is dropped.
            bytes_[i] = static_cast<uint8_t>(pixel >> (i % bytesPerPixel * 8));
        }
    }

    // Calls function(bytes of the row, bytes of the pattern, their number) along a row.
    template <typename Function>
    void Apply(uint8_t* row, size_t length, Function function) const {
        while (length != 0) {
            // Each part starts at the pattern's first byte. That keeps the pixels in step because
            // a full part ends with a whole pixel: 100 pixels of 3 bytes are done as 240 and 60
            // bytes, and the second part begins with pixel 80.
            const size_t part = std::min(length, bytes_.size());
            function(row, bytes_.data(), part);
            row += part;
            length -= part;
        }
    }

  private:
    // 240 bytes are 80 pixels of 3 bytes, 60 of 4 or 30 Words. A length that isn't a multiple of
    // the pixel size would shift the colours after each part.
    alignas(16) std::array<uint8_t, 240> bytes_;
};

// The logical functions are the same for all pixel sizes, so they work on whatever is quickest.
using Word = uint64_t;

// Combines `length` bytes, from the last to the first if `isBackward`: both may overlap.
template <typename Function>
void CombineRow(uint8_t* destination, const uint8_t* source, size_t length, bool isBackward) {
    // The argument d only tells the type of the unit; its value is overwritten at once. Both
    // operands are loaded before the store, so a unit may overlap itself, and memcpy allows
    // addresses of any alignment.
    const auto combine = [&]<typename Unit>(size_t offset, Unit d) {
        Unit s;
        memcpy(&d, destination + offset, sizeof d);
        memcpy(&s, source + offset, sizeof s);
        // A byte is widened with zeros, and the cast drops what the function makes of the upper
        // bits: NOR of 0x0F and 0xF0 gives 0xFFFFFFFFFFFFFF00 and is stored as 0x00.
        d = static_cast<Unit>(Function()(Word{s}, Word{d}));
        memcpy(destination + offset, &d, sizeof d);
    };
    const size_t words = length - length % sizeof(Word);
    if (isBackward) {
        // The odd bytes lie at the end, so going backward they come first. With 27 bytes the order
        // is 26, 25, 24, then the words at 16, 8 and 0. Starting with the words would overwrite
        // source bytes that are still to be read when the destination is a little behind the
        // source.
        for (size_t i = length; i > words; i--) {
            combine(i - 1, uint8_t{});
        }
        for (size_t i = words; i != 0; i -= sizeof(Word)) {
            combine(i - sizeof(Word), Word{});
        }
    } else {
        // Going forward suits a destination before the source: what a word overwrites there has
        // been read by this word or an earlier one.
        for (size_t i = 0; i < words; i += sizeof(Word)) {
            combine(i, Word{});
        }
        for (size_t i = words; i < length; i++) {
            combine(i, uint8_t{});
        }
    }
}

// Makes a type of a lambda, so that each function gets a CombineRow of its own. The call through
// the table then happens once for a stretch of bytes and not once for each Word.
template <auto function>
struct Op {
    Word operator()(Word s, Word d) const { return function(s, d); }
};

using RowFunction = void (*)(uint8_t* destination, const uint8_t* source, size_t length,
                             bool isBackward);

// By RasterOp. Those without an entry don't get here.
constexpr std::array<RowFunction, 16> kRowFunctions = [] {
    // RASTER_OP_COPY and RASTER_OP_NOOP stay null. Raster_RopFill and Raster_RopCopy deal with
    // both, and with numbers from 16 up, before they look here; a new caller has to do the same.
    std::array<RowFunction, 16> table = {};
    table[RASTER_OP_CLEAR] = CombineRow<Op<[](Word, Word) { return Word{0}; }>>;
    table[RASTER_OP_AND] = CombineRow<Op<[](Word s, Word d) { return s & d; }>>;
    table[RASTER_OP_AND_REVERSE] = CombineRow<Op<[](Word s, Word d) { return s & ~d; }>>;
    table[RASTER_OP_AND_INVERTED] = CombineRow<Op<[](Word s, Word d) { return ~s & d; }>>;
    table[RASTER_OP_XOR] = CombineRow<Op<[](Word s, Word d) { return s ^ d; }>>;
    table[RASTER_OP_OR] = CombineRow<Op<[](Word s, Word d) { return s | d; }>>;
    table[RASTER_OP_NOR] = CombineRow<Op<[](Word s, Word d) { return ~(s | d); }>>;
    table[RASTER_OP_EQUIV] = CombineRow<Op<[](Word s, Word d) { return ~s ^ d; }>>;
    table[RASTER_OP_INVERT] = CombineRow<Op<[](Word, Word d) { return ~d; }>>;
    table[RASTER_OP_OR_REVERSE] = CombineRow<Op<[](Word s, Word d) { return s | ~d; }>>;
    table[RASTER_OP_COPY_INVERTED] = CombineRow<Op<[](Word s, Word) { return ~s; }>>;
    table[RASTER_OP_OR_INVERTED] = CombineRow<Op<[](Word s, Word d) { return ~s | d; }>>;
    table[RASTER_OP_NAND] = CombineRow<Op<[](Word s, Word d) { return ~(s & d); }>>;
    table[RASTER_OP_SET] = CombineRow<Op<[](Word, Word) { return ~Word{0}; }>>;
    return table;
}();

// False for the functions whose entry in kRowFunctions ignores its first operand. The two lists
// have to agree.
bool ReadsSource(uint32_t op) {
    return op != RASTER_OP_CLEAR && op != RASTER_OP_INVERT && op != RASTER_OP_SET;
}

// How far `to` is behind `from` in memory. Huge when it is before it.
uintptr_t Behind(const void* to, const void* from) {
    // The subtraction is unsigned, so one comparison with a length tells whether `to` starts
    // inside the bytes from `from` on. If `to` is 16 bytes before `from`, the result wraps to 16
    // below the top of the range and is beyond any length.
    return reinterpret_cast<uintptr_t>(to) - reinterpret_cast<uintptr_t>(from);
}

// Calls copyRow(destination row, source row) for all rows, in an order that suits rectangles which
// overlap: whatever is written has been read.
template <typename Function>
void ForRows(uint8_t* destination, uint32_t destinationStride, const uint8_t* source,
             uint32_t sourceStride, uint32_t height, Function copyRow) {
    // Moving down by one row of 132 bytes gives 132, which is within the source, so the last row
    // goes first. Moving up wraps to a huge number and the first row goes first. This relies on
    // overlapping rectangles having the same stride, with rows no longer than it. For separate
    // buffers either order is right.
    if (Behind(destination, source) < size_t{sourceStride} * height) {
        // The test comes before the decrement, so a height of 0 does nothing and row 0 is still
        // copied.
        for (size_t row = height; row-- != 0;) {
            copyRow(destination + row * destinationStride, source + row * sourceStride);
        }
    } else {
        for (size_t row = 0; row < height; row++) {
            copyRow(destination + row * destinationStride, source + row * sourceStride);
        }
    }
}

// `destination` and `keyImage` already point to the first pixel of the rectangle. `key` must have
// been masked with keyMask, or a bit outside the mask would keep it from ever matching.
template <typename KeyPixel>
void CopyWhereKeyMatches(uint8_t* destination, const uint8_t* source, const uint8_t* keyImage,
                         size_t destinationStride, size_t sourceStride, size_t keyStride,
                         KeyPixel key, KeyPixel keyMask, uint32_t width, uint32_t height) {
    for (uint32_t row = 0; row < height; row++) {
        auto* const to = reinterpret_cast<uint32_t*>(destination + row * destinationStride);
        const auto* const from = reinterpret_cast<const uint32_t*>(source + row * sourceStride);
        const auto* const keys = reinterpret_cast<const KeyPixel*>(keyImage + row * keyStride);
        for (uint32_t i = 0; i < width; i++) {
            // A pixel that doesn't match is stored again with its own value, so the whole
            // rectangle is written, whatever the keys are.
            to[i] = (keys[i] & keyMask) == key ? from[i] : to[i];
        }
    }
}

}  // namespace

void Raster_FillRect(void* buffer, uint32_t stride, uint32_t bytesPerPixel, uint32_t pixel,
                     uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    CheckPixelSize(bytesPerPixel);
    uint8_t* row = At(static_cast<uint8_t*>(buffer), stride, bytesPerPixel, x, y);
    switch (bytesPerPixel) {
        case 1:
            Fill(row, stride, static_cast<uint8_t>(pixel), width, height);
            break;
        case 2:
            Fill(row, stride, static_cast<uint16_t>(pixel), width, height);
            break;
        case 3:
            // No integer type has 3 bytes, so these rows are copied from a Pattern, which is built
            // once for all of them.
            for (const Pattern pattern(pixel, bytesPerPixel); height != 0;
                 height--, row += stride) {
                pattern.Apply(row, size_t{width} * bytesPerPixel, memcpy);
            }
            break;
        default:
            Fill(row, stride, pixel, width, height);
            break;
    }
}

void Raster_CopyRect(void* destination, uint32_t destinationStride, const void* source,
                     uint32_t sourceStride, uint32_t bytesPerPixel, uint32_t sourceX,
                     uint32_t sourceY, uint32_t destinationX, uint32_t destinationY, uint32_t width,
                     uint32_t height) {
    CheckPixelSize(bytesPerPixel);
    size_t length = size_t{width} * bytesPerPixel;
    // Only when both sides are without gaps can the rows be joined. The single memmove then copes
    // with overlap by itself. A height of 0 has to stay 0, hence the comparison and not a plain 1.
    if (length == destinationStride && length == sourceStride) {
        length *= height;
        height = height != 0;
    }
    ForRows(At(static_cast<uint8_t*>(destination), destinationStride, bytesPerPixel, destinationX,
               destinationY),
            destinationStride,
            At(static_cast<const uint8_t*>(source), sourceStride, bytesPerPixel, sourceX, sourceY),
            sourceStride, height,
            [length](uint8_t* to, const uint8_t* from) { memmove(to, from, length); });
}

void Raster_RopFill(void* buffer, uint32_t stride, uint32_t bytesPerPixel, uint32_t pixel,
                    uint32_t op, uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    CheckPixelSize(bytesPerPixel);
    if (op == RASTER_OP_COPY) {
        Raster_FillRect(buffer, stride, bytesPerPixel, pixel, x, y, width, height);
        return;
    }
    if (op == RASTER_OP_NOOP || op >= kRowFunctions.size()) {
        return;
    }
    // Built once, then started afresh at the left edge of each row, so every row begins with a
    // whole pixel.
    const Pattern pattern(pixel, bytesPerPixel);
    uint8_t* row = At(static_cast<uint8_t*>(buffer), stride, bytesPerPixel, x, y);
    for (; height != 0; height--, row += stride) {
        pattern.Apply(
            row, size_t{width} * bytesPerPixel,
            [function = kRowFunctions[op]](uint8_t* to, const uint8_t* from, size_t length) {
                // Forward will do, since the pattern is a local copy and can't overlap the row.
                function(to, from, length, false);
            });
    }
}

void Raster_RopCopy(void* destination, uint32_t destinationStride, const void* source,
                    uint32_t sourceStride, uint32_t bytesPerPixel, uint32_t sourceX,
                    uint32_t sourceY, uint32_t op, uint32_t destinationX, uint32_t destinationY,
                    uint32_t width, uint32_t height) {
    CheckPixelSize(bytesPerPixel);
    if (op == RASTER_OP_COPY) {
        Raster_CopyRect(destination, destinationStride, source, sourceStride, bytesPerPixel,
                        sourceX, sourceY, destinationX, destinationY, width, height);
        return;
    }
    if (op == RASTER_OP_NOOP || op >= kRowFunctions.size()) {
        return;
    }
    // These functions give the same result for any source, so the fill gets 0 as its pixel and the
    // source is never read.
    if (!ReadsSource(op)) {
        Raster_RopFill(destination, destinationStride, bytesPerPixel, 0, op, destinationX,
                       destinationY, width, height);
        return;
    }
    const size_t length = size_t{width} * bytesPerPixel;
    ForRows(At(static_cast<uint8_t*>(destination), destinationStride, bytesPerPixel, destinationX,
               destinationY),
            destinationStride,
            At(static_cast<const uint8_t*>(source), sourceStride, bytesPerPixel, sourceX, sourceY),
            sourceStride, height,
            [length, function = kRowFunctions[op]](uint8_t* to, const uint8_t* from) {
                // Within a row the direction matters only if the row moves sideways. 25 pixels of
                // 3 bytes are 75 bytes: moved right by one pixel, Behind gives 3 and the row goes
                // backward; moved down by a stride of 132, it goes forward.
                function(to, from, length, Behind(to, from) < length);
            });
}

void Raster_SetAlpha(void* buffer, uint32_t stride, uint32_t alpha, uint32_t x, uint32_t y,
                     uint32_t width, uint32_t height) {
    uint8_t* row = At(static_cast<uint8_t*>(buffer), stride, sizeof(uint32_t), x, y);
    for (; height != 0; height--, row += stride) {
        auto* const pixels = reinterpret_cast<uint32_t*>(row);
        for (uint32_t i = 0; i < width; i++) {
            // The shift pushes out all but the low byte of `alpha`: 0x1AB becomes 0xAB000000.
            pixels[i] = (pixels[i] & 0x00FFFFFF) | alpha << 24;
        }
    }
}

void Raster_ColorKeyCopy(void* destination, const void* source, const void* keyImage,
                         uint32_t destinationStride, uint32_t sourceStride, uint32_t keyStride,
                         uint32_t key, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                         uint32_t keyDepth) {
    // The type of the mask chooses the type of the key pixels, and with it their size in At. The
    // key is cut down by the same mask, so at 32 bits 0x7700000A is looked for as 0x0000000A.
    const auto copy = [&]<typename KeyPixel>(KeyPixel keyMask) {
        CopyWhereKeyMatches(
            At(static_cast<uint8_t*>(destination), destinationStride, sizeof(uint32_t), x, y),
            static_cast<const uint8_t*>(source),
            At(static_cast<const uint8_t*>(keyImage), keyStride, sizeof keyMask, x, y),
            destinationStride, sourceStride, keyStride, static_cast<KeyPixel>(key & keyMask),
            keyMask, width, height);
    };
    if (keyDepth == 32) {
        copy(uint32_t{0x00FFFFFF});
    } else if (keyDepth == 16) {
        copy(uint16_t{0xFFFF});
    } else {
        // Any depth other than 32 and 16 is read as 8 bits.
        copy(uint8_t{0xFF});
    }
}

uint32_t Raster_PaddedImageSize(uint32_t width, uint32_t height, uint32_t depth) {
    const uint64_t bits = uint64_t{width} * depth;
    // Keeps a row to at most 0x1FFFFFFC bytes, so the product with any 32-bit height below stays
    // under 2 to the power of 61. A row that is too long counts as overflow even when the height
    // is 0.
    if (bits > UINT32_MAX - 31) {
        return kRasterSizeOverflow;
    }
    // Rounds a row up to whole 32-bit units: 33 pixels of 1 bit need 2 units, or 8 bytes, and two
    // such rows 16. Sizes are multiples of 4, so a real one can't be mistaken for
    // kRasterSizeOverflow.
    const uint64_t size = (bits + 31) / 32 * 4 * height;
    return static_cast<uint32_t>(std::min<uint64_t>(size, kRasterSizeOverflow));
}
