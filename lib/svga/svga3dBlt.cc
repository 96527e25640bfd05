/*
 * Copies regions between surface images and converts their pixels on the way. The entry points
 * clip the region, step to its first slice and pick one converter for the pair of formats, which
 * then runs slice by slice on coordinates within both images. The choice goes from special to
 * general: video layouts, equal layouts, fast integer conversions, raw block copies, and finally
 * colors as floats through SDraw. Copies within one image take their own path, because there the
 * order of reads and writes matters, or a second image is needed.
 */
#include "lib/svga/svga3dBlt.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <vector>

#include "lib/raster/rasterConv.h"
#include "lib/svga/sDraw.h"
#include "lib/svga/svga3dCompat.h"

namespace {

// A pixel at any address: in a guest's memory it needn't be aligned.
template <typename Integer>
struct __attribute__((packed, may_alias)) Pixel {
    Integer value;
    // The implicit conversions in both directions let the converters below work on plain integers,
    // while loads and stores go through the packed type.
    Pixel(Integer initial) : value(initial) {}
    operator Integer() const { return value; }
};
using Pixel16 = Pixel<uint16_t>;
using Pixel32 = Pixel<uint32_t>;

// Alpha is the top byte of a 32-bit pixel in A8R8G8B8 as well as in R8G8B8A8, so one mask serves
// both.
constexpr uint32_t kOpaque = 0xFF000000;

// Copies `copy` between images of one slice. The region lies within both.
using Converter = void (*)(const Svga3dImageView& source, const Svga3dImageView& destination,
                           const Svga3dCopyRegion& copy);

// For formats with larger blocks x and y count blocks, not pixels. The products are widened to
// size_t first, since row times pitch can exceed 32 bits. There is no slice here: callers have
// moved `data` to it.
uint8_t* PixelAddress(const Svga3dImageView& image, uint32_t x, uint32_t y) {
    return image.data + size_t{y} * image.rowPitch +
           size_t{x} * SVGA3dFormat_GetInfo(image.format).bytesPerBlock;
}

// Applies `convert` to one pixel after another, from the top left. From and To must be as large as
// the pixels of the two formats, because PixelAddress steps by the format while the inner loop
// steps by the type.
template <typename From, typename To, typename Function>
void ConvertPixels(const Svga3dImageView& source, const Svga3dImageView& destination,
                   const Svga3dCopyRegion& copy, Function convert) {
    const uint32_t width = copy.width;  // which the pixels can't change
    for (uint32_t row = 0; row < copy.height; row++) {
        const From* from =
            reinterpret_cast<From*>(PixelAddress(source, copy.srcX, copy.srcY + row));
        To* to = reinterpret_cast<To*>(PixelAddress(destination, copy.x, copy.y + row));
        for (uint32_t i = 0; i < width; i++)
            to[i] = convert(from[i]);
    }
}

// ---- Equal layouts -----------------------------------------------------------------------------

Svga3dExtent CountBlocks(const Svga3dImageView& image) {
    // The depth is fixed at 1, as converters see one slice at a time.
    const Svga3dExtent& extent = image.extent;
    const Svga3dRegion blocks = SVGA3dRegion_ToBlocks(SVGA3dFormat_GetInfo(image.format).block,
                                                      {0, 0, 0, extent.width, extent.height, 1});
    return {blocks.width, blocks.height, blocks.depth};
}

// The blocks that a copy within one slice touches, between formats with the same blocks. False if
// there are none.
bool GetBlocks(const Svga3dImageView& source, const Svga3dImageView& destination,
               const Svga3dCopyRegion& copy, Svga3dCopyRegion* blocks) {
    const Svga3dExtent from = CountBlocks(source), to = CountBlocks(destination);
    const Svga3dExtent& shape = SVGA3dFormat_GetInfo(destination.format).block;
    // The region was clipped in pixels before. It is clipped again in blocks, against the block
    // counts of each image, so that whole blocks also stay within both.
    return SVGA3dCopyRegion_Clip(&from, &to, SVGA3dCopyRegion_ToBlocks(shape, copy), blocks);
}

// Guests may give two surfaces the same memory, so images can overlap here and below.
void CopyBlocks(const Svga3dImageView& source, const Svga3dImageView& destination,
                const Svga3dCopyRegion& copy) {
    Svga3dCopyRegion blocks;
    if (!GetBlocks(source, destination, copy, &blocks))
        return;
    const uint8_t* from = PixelAddress(source, blocks.srcX, blocks.srcY);
    uint8_t* to = PixelAddress(destination, blocks.x, blocks.y);
    const size_t bytes =
        size_t{blocks.width} * SVGA3dFormat_GetInfo(destination.format).bytesPerBlock;
    // Without padding in either image the rows are one run of memory. A single memmove then also
    // copes with overlap across rows, while the loop below does so just within a row. With
    // padding, the loop leaves the bytes between rows as they are.
    if (bytes == source.rowPitch && bytes == destination.rowPitch) {
        memmove(to, from, bytes * blocks.height);
        return;
    }
    for (uint32_t row = 0; row < blocks.height; row++) {
        memmove(to, from, bytes);
        from += source.rowPitch;
        to += destination.rowPitch;
    }
}

// ---- 2D formats --------------------------------------------------------------------------------

bool IsAlignedTo(const Svga3dImageView& image, uint32_t bytes) {
    // Tests address and pitch at once: a low bit set in either survives the OR. Data at 0x1000
    // with a pitch of 0x102 gives 0x1102, which isn't a multiple of 4, because the second row
    // would be misaligned. `bytes` has to be a power of two.
    return (reinterpret_cast<uintptr_t>(image.data) | image.rowPitch) % bytes == 0;
}

// Leaves the work to the raster code, which gets whole images if they are aligned to their pixel
// size. Otherwise each row passes through aligned buffers.
void ConvertRaster(const Svga3dImageView& source, const Svga3dImageView& destination,
                   const Svga3dCopyRegion& copy) {
    const uint32_t fromDepth = SVGA3dFormat_RasterConvDepth(source.format);
    const uint32_t toDepth = SVGA3dFormat_RasterConvDepth(destination.format);
    const uint32_t fromBytes = SVGA3dFormat_GetInfo(source.format).bytesPerBlock;
    const uint32_t toBytes = SVGA3dFormat_GetInfo(destination.format).bytesPerBlock;
    if (IsAlignedTo(source, fromBytes) && IsAlignedTo(destination, toBytes)) {
        Raster_ConvertPixels(destination.data, destination.rowPitch, toDepth, source.data,
                             source.rowPitch, fromDepth, nullptr, copy.srcX, copy.srcY, copy.x,
                             copy.y, copy.width, copy.height);
        return;
    }
    // Elements of 32 bits give the alignment and enough room for `width` pixels of up to 4 bytes.
    std::vector<uint32_t> from(copy.width), to(copy.width);
    for (uint32_t row = 0; row < copy.height; row++) {
        memcpy(from.data(), PixelAddress(source, copy.srcX, copy.srcY + row),
               size_t{copy.width} * fromBytes);
        // The buffers hold a single row, so a pitch of 0 will do.
        Raster_ConvertPixels(to.data(), 0, toDepth, from.data(), 0, fromDepth, nullptr, 0, 0, 0, 0,
                             copy.width, 1);
        memcpy(PixelAddress(destination, copy.x, copy.y + row), to.data(),
               size_t{copy.width} * toBytes);
    }
}

// The unused byte of the source can hold anything, and copied as it is it would become alpha.
void SetAlpha(const Svga3dImageView& source, const Svga3dImageView& destination,
              const Svga3dCopyRegion& copy) {
    ConvertPixels<Pixel32, Pixel32>(source, destination, copy,
                                    [](uint32_t pixel) { return pixel | kOpaque; });
}

// Rotating by 16 bits exchanges the two masked bytes, and the other two stay: 0x11223344 becomes
// 0x11443322. A second call undoes the first, so one function serves both directions.
constexpr uint32_t SwapRedBlue(uint32_t pixel) {
    return std::rotl(pixel & 0xFF00FF, 16) | (pixel & 0xFF00FF00);
}

void SwapChannels(const Svga3dImageView& source, const Svga3dImageView& destination,
                  const Svga3dCopyRegion& copy) {
    ConvertPixels<Pixel32, Pixel32>(source, destination, copy, SwapRedBlue);
}

void SwapChannelsAndSetAlpha(const Svga3dImageView& source, const Svga3dImageView& destination,
                             const Svga3dCopyRegion& copy) {
    ConvertPixels<Pixel32, Pixel32>(source, destination, copy,
                                    [](uint32_t pixel) { return SwapRedBlue(pixel) | kOpaque; });
}

// Between 16 bits and SVGA3D_R8G8B8A8_UNORM, whose bytes are red, green, blue and alpha.

constexpr uint32_t Widen5(uint32_t value) { return (value & 0x1F) << 3 | (value & 0x1F) >> 2; }
// Repeats the highest bits in the free low ones, so that 0 stays 0 and the maximum becomes 0xFF:
// 0x3F gives 0xFC | 0x03, and 0x20 gives 0x82. The Widen functions mask their argument, so callers
// can pass a shifted pixel with other channels still in it.
constexpr uint32_t Widen6(uint32_t value) { return (value & 0x3F) << 2 | (value & 0x3F) >> 4; }
// Multiplying by 0x11 repeats the four bits: 0xA gives 0xAA.
constexpr uint32_t Widen4(uint32_t value) { return (value & 0xF) * 0x11; }

// Red moves from the highest bits to the lowest byte: pure red 0xF800 becomes 0xFF0000FF.
constexpr uint32_t FromR5G6B5(uint32_t p) {
    return Widen5(p >> 11) | Widen6(p >> 5) << 8 | Widen5(p) << 16 | kOpaque;
}
constexpr uint32_t FromX1R5G5B5(uint32_t p) {
    return Widen5(p >> 10) | Widen5(p >> 5) << 8 | Widen5(p) << 16 | kOpaque;
}
// Bit 15 decides between opaque and transparent, and the color is kept either way: 0xFC00 gives
// 0xFF0000FF, 0x7C00 gives 0x000000FF.
constexpr uint32_t FromA1R5G5B5(uint32_t p) {
    return FromX1R5G5B5(p) & (p & 0x8000 ? 0xFFFFFFFF : ~kOpaque);
}
// For example 0xF123, with alpha F, red 1, green 2 and blue 3, becomes 0xFF332211.
constexpr uint32_t FromA4R4G4B4(uint32_t p) {
    return Widen4(p >> 8) | Widen4(p >> 4) << 8 | Widen4(p) << 16 | Widen4(p >> 12) << 24;
}
// Narrowing cuts off the low bits without rounding. As widening keeps the original bits on top, a
// value that was widened comes back unchanged.
constexpr uint16_t ToR5G6B5(uint32_t p) {
    return static_cast<uint16_t>((p << 8 & 0xF800) | (p >> 5 & 0x7E0) | (p >> 19 & 0x1F));
}
// One bit of alpha is set from 0x10 upwards, so 0x0F is transparent and 0x10 opaque.
constexpr uint16_t ToA1R5G5B5(uint32_t p) {
    constexpr uint32_t kOpaqueFrom = 0x10;  // alpha
    return static_cast<uint16_t>((p << 7 & 0x7C00) | (p >> 6 & 0x3E0) | (p >> 19 & 0x1F) |
                                 (p >> 24 >= kOpaqueFrom ? 0x8000 : 0));
}
// The reverse of FromA4R4G4B4: 0xFF332211 becomes 0xF123.
constexpr uint16_t ToA4R4G4B4(uint32_t p) {
    return static_cast<uint16_t>((p >> 16 & 0xF000) | (p << 4 & 0xF00) | (p >> 8 & 0xF0) |
                                 (p >> 20 & 0xF));
}

// The function is a template argument, so each instance has the plain Converter signature and can
// still have the conversion inlined in its loop.
template <uint32_t (*convert)(uint32_t)>
void WidenPixels(const Svga3dImageView& source, const Svga3dImageView& destination,
                 const Svga3dCopyRegion& copy) {
    ConvertPixels<Pixel16, Pixel32>(source, destination, copy, convert);
}
template <uint16_t (*convert)(uint32_t)>
void NarrowPixels(const Svga3dImageView& source, const Svga3dImageView& destination,
                  const Svga3dCopyRegion& copy) {
    ConvertPixels<Pixel32, Pixel16>(source, destination, copy, convert);
}

// Takes the raster kind of a 16-bit format. Whatever isn't listed is treated as A4R4G4B4, so
// callers must have checked the size.
Converter GetWidening(uint32_t kind) {
    switch (kind) {
        case SVGA3D_R5G6B5:
            return WidenPixels<FromR5G6B5>;
        case SVGA3D_X1R5G5B5:
            return WidenPixels<FromX1R5G5B5>;
        case SVGA3D_A1R5G5B5:
            return WidenPixels<FromA1R5G5B5>;
        default:
            return WidenPixels<FromA4R4G4B4>;
    }
}

Converter GetNarrowing(uint32_t kind) {
    switch (kind) {
        case SVGA3D_R5G6B5:
            return NarrowPixels<ToR5G6B5>;
        // Both share a layout. For X1R5G5B5 the unused bit also receives the alpha.
        case SVGA3D_X1R5G5B5:
        case SVGA3D_A1R5G5B5:
            return NarrowPixels<ToA1R5G5B5>;
        default:
            return NarrowPixels<ToA4R4G4B4>;
    }
}

// ---- Three and four channels of 32 bits --------------------------------------------------------

struct __attribute__((may_alias)) Pixel96 {
    // Built from packed words, so the struct is exactly 12 bytes long and needs no alignment
    // either.
    Pixel32 words[3];
};
struct __attribute__((may_alias)) Pixel128 {
    Pixel32 words[4];
};

void DropFourthChannel(const Svga3dImageView& source, const Svga3dImageView& destination,
                       const Svga3dCopyRegion& copy) {
    ConvertPixels<Pixel128, Pixel96>(source, destination, copy, [](const Pixel128& pixel) {
        return Pixel96{{pixel.words[0], pixel.words[1], pixel.words[2]}};
    });
}

void AddFourthChannel(const Svga3dImageView& source, const Svga3dImageView& destination,
                      const Svga3dCopyRegion& copy) {
    // The new channel is 1 in the type of the destination: the bits 0x3F800000 for floats, the
    // integer 1 for the others.
    const uint32_t one =
        destination.format == SVGA3D_R32G32B32A32_FLOAT ? std::bit_cast<uint32_t>(1.0f) : 1;
    ConvertPixels<Pixel96, Pixel128>(source, destination, copy, [one](const Pixel96& pixel) {
        return Pixel128{{pixel.words[0], pixel.words[1], pixel.words[2], one}};
    });
}

// Pairs of the same type, whose words can be moved unchanged. A mixed pair such as float and
// integer isn't found here and goes on to the later choices.
constexpr struct {
    uint32_t three;
    uint32_t four;
} kChannelPairs[] = {
    {SVGA3D_R32G32B32_TYPELESS, SVGA3D_R32G32B32A32_TYPELESS},
    {SVGA3D_R32G32B32_FLOAT, SVGA3D_R32G32B32A32_FLOAT},
    {SVGA3D_R32G32B32_UINT, SVGA3D_R32G32B32A32_UINT},
    {SVGA3D_R32G32B32_SINT, SVGA3D_R32G32B32A32_SINT},
};

// ---- Video -------------------------------------------------------------------------------------
//
// UYVY and YUY2 have U and V for each pair of pixels, NV12 and YV12 for 2 x 2 pixels. SDraw knows
// where they are.

bool IsVideo(uint32_t format) {
    return format == SVGA3D_UYVY || format == SVGA3D_YUY2 || format == SVGA3D_NV12 ||
           format == SVGA3D_YV12;
}

bool IsPlanar(uint32_t format) { return SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_PLANAR; }

// The image height is needed because the chroma planes of planar formats follow the luma rows.
SDrawYUVAddresses GetSamples(const Svga3dImageView& image, uint32_t x, uint32_t y) {
    return SDraw_GetYUVAddresses(image.format, image.data, image.rowPitch, image.extent.height, x,
                                 y);
}

struct SampleSteps {  // bytes from one to the next
    uint32_t luma;
    uint32_t chroma;
};
// UYVY and YUY2 have the same steps. They differ in where the first samples lie, which GetSamples
// accounts for.
constexpr SampleSteps kPackedSteps = {2, 4}, kNV12Steps = {1, 2}, kYV12Steps = {1, 1};

SampleSteps GetSteps(uint32_t format) {
    return format == SVGA3D_NV12 ? kNV12Steps : format == SVGA3D_YV12 ? kYV12Steps : kPackedSteps;
}

// BT.601 in limited range, as 8.8 fixed point.
uint32_t VideoColor(int32_t y, int32_t u, int32_t v) {
    // The shift drops the fraction, and the clamp is needed because samples can lie outside the
    // nominal range: luma 255 with neutral chroma would give 278.
    const auto clamp = [](int32_t value) {
        return static_cast<uint32_t>(std::clamp(value >> 8, 0, 0xFF));
    };
    const int32_t luma = 298 * y;
    // The constants gather the offsets of 16 for luma and 128 for chroma. For red that is 298 * 16
    // + 409 * 128 = 57120, so black (16, 128, 128) comes out as exactly 0.
    return clamp(luma + 409 * v - 57120) << 16 | clamp(luma - 100 * u - 208 * v + 34656) << 8 |
           clamp(luma + 516 * u - 70816);
}

// Converts `width` pixels, at least one, with chroma shared by two neighbours. A row that starts
// at x = 3 with a width of 4 takes pixel 3 alone, then 4 and 5 as a pair, then 6 alone.
template <SampleSteps steps>
void ConvertVideoRow(const SDrawYUVAddresses& samples, uint32_t alpha, bool startsInPair,
                     Pixel32* to, uint32_t width) {
    const uint8_t *y = samples.y, *u = samples.u, *v = samples.v;
    // An odd start is the second pixel of its pair, so the chroma moves on after one pixel instead
    // of two. From here on, even indexes begin a pair.
    if (startsInPair) {
        *to++ = VideoColor(*y, *u, *v) | alpha;
        y += steps.luma, u += steps.chroma, v += steps.chroma;
        width--;
    }
    for (uint32_t pair = 0; pair < width / 2; pair++) {
        const int32_t pairU = u[pair * steps.chroma], pairV = v[pair * steps.chroma];
        to[2 * pair] = VideoColor(y[2 * pair * steps.luma], pairU, pairV) | alpha;
        to[2 * pair + 1] = VideoColor(y[(2 * pair + 1) * steps.luma], pairU, pairV) | alpha;
    }
    if (width % 2 != 0) {
        // `last` is even here, so half of it is the index of its own chroma sample.
        const uint32_t last = width - 1;
        to[last] = VideoColor(y[last * steps.luma], u[last / 2 * steps.chroma],
                              v[last / 2 * steps.chroma]) |
                   alpha;
    }
}

template <SampleSteps steps>
void ConvertVideo(const Svga3dImageView& source, const Svga3dImageView& destination,
                  const Svga3dCopyRegion& copy) {
    // Destinations without alpha get 0 in their unused byte.
    const bool hasAlpha = SVGA3dFormat_GetInfo(destination.format).flags & SVGA3D_FMT_ALPHA;
    for (uint32_t row = 0; row < copy.height; row++) {
        // Sample addresses are looked up anew for each row, as planar rows share chroma in twos
        // and don't advance by a constant distance.
        ConvertVideoRow<steps>(
            GetSamples(source, copy.srcX, copy.srcY + row), hasAlpha ? kOpaque : 0,
            copy.srcX % 2 != 0,
            reinterpret_cast<Pixel32*>(PixelAddress(destination, copy.x, copy.y + row)),
            copy.width);
    }
}

void CopySamples(const uint8_t* from, uint32_t fromStep, uint8_t* to, uint32_t toStep,
                 uint32_t count) {
    // Tightly packed samples can be moved as one run, which also tolerates overlap.
    if (fromStep == 1 && toStep == 1) {
        memmove(to, from, count);
        return;
    }
    for (size_t i = 0; i < count; i++)
        to[i * toStep] = from[i * fromStep];
}

// Between any two video formats. Where several rows share their chroma in the destination alone,
// the last one's is kept.
void CopyVideo(const Svga3dImageView& source, const Svga3dImageView& destination,
               const Svga3dCopyRegion& copy) {
    const SampleSteps from = GetSteps(source.format), to = GetSteps(destination.format);
    // Counts the chroma samples the copy touches, including pairs it covers in part, but no more
    // than remain in either image. An image 6 pixels wide has 3 of them, and from x = 4 there is 1
    // left.
    const uint32_t pairs = std::min({SVGA3dCopyRegion_ToBlocks({2, 1, 1}, copy).width,
                                     (source.extent.width + 1) / 2 - copy.srcX / 2,
                                     (destination.extent.width + 1) / 2 - copy.x / 2});
    for (uint32_t row = 0; row < copy.height; row++) {
        const uint32_t y = copy.y + row;
        const SDrawYUVAddresses in = GetSamples(source, copy.srcX, copy.srcY + row);
        const SDrawYUVAddresses out = GetSamples(destination, copy.x, y);
        CopySamples(in.y, from.luma, out.y, to.luma, copy.width);
        // In planar destinations an even row leaves the chroma to the odd row after it, unless the
        // copy ends there. Rows 4 to 6 thus write chroma at 5 and at 6.
        if (IsPlanar(destination.format) && y % 2 == 0 && row + 1 < copy.height)
            continue;  // the next row has the same chroma
        // U and V alternate here, so one move starting at U carries both, and it copes with
        // overlap where two strided loops wouldn't.
        if (source.format == SVGA3D_NV12 && destination.format == SVGA3D_NV12) {
            memmove(out.u, in.u, size_t{pairs} * to.chroma);
        } else {
            CopySamples(in.u, from.chroma, out.u, to.chroma, pairs);
            CopySamples(in.v, from.chroma, out.v, to.chroma, pairs);
        }
    }
}

// UYVY to YUY2, and back.
void SwapLumaAndChroma(const Svga3dImageView& source, const Svga3dImageView& destination,
                       const Svga3dCopyRegion& copy) {
    Svga3dCopyRegion blocks;
    if (!GetBlocks(source, destination, copy, &blocks))
        return;
    // One word holds two pixels, and the two formats differ in the order within each 16-bit half:
    // 0x11223344 becomes 0x22114433. The region is in blocks because a block is such a word.
    ConvertPixels<Pixel32, Pixel32>(source, destination, blocks, [](uint32_t word) {
        return (word >> 8 & 0xFF00FF) | (word & 0xFF00FF) << 8;
    });
}

// ---- Everything else ---------------------------------------------------------------------------

void ConvertColors(const Svga3dImageView& source, const Svga3dImageView& destination,
                   const Svga3dCopyRegion& copy) {
    // Decodes each pixel to a color and encodes it again. Pointers advance by one block per pixel,
    // so both formats must have blocks of a single pixel.
    const Svga3dFormatInfo& from = SVGA3dFormat_GetInfo(source.format);
    const Svga3dFormatInfo& to = SVGA3dFormat_GetInfo(destination.format);
    for (uint32_t row = 0; row < copy.height; row++) {
        const uint8_t* in = PixelAddress(source, copy.srcX, copy.srcY + row);
        uint8_t* out = PixelAddress(destination, copy.x, copy.y + row);
        for (uint32_t i = 0; i < copy.width; i++) {
            SDraw_PutRaw(out, to, SDraw_GetRaw(in, from));
            in += from.bytesPerBlock;
            out += to.bytesPerBlock;
        }
    }
}

void ConvertByPosition(const Svga3dImageView& source, const Svga3dImageView& destination,
                       const Svga3dCopyRegion& copy) {
    // The slowest way, but the one that makes no assumption about where a pixel lies: SDraw finds
    // it from its coordinates. The slice is 0 because `data` already points to the right one.
    for (uint32_t row = 0; row < copy.height; row++) {
        for (uint32_t i = 0; i < copy.width; i++) {
            SDraw_WritePixel(destination, copy.x + i, copy.y + row, 0,
                             SDraw_ReadPixel(source, copy.srcX + i, copy.srcY + row, 0));
        }
    }
}

// ---- The choice --------------------------------------------------------------------------------

Converter GetVideoConverter(uint32_t from, uint32_t to) {
    const uint32_t toKind = SVGA3dFormat_RasterKind(to);
    if (IsVideo(from) && IsVideo(to)) {
        // Packed formats keep their chroma in the same block as the luma, so equal ones are copied
        // as blocks. Planar ones need CopyVideo even when equal, because their chroma lies in
        // other rows.
        if (from == to && !IsPlanar(from))
            return CopyBlocks;
        return IsPlanar(from) || IsPlanar(to) ? CopyVideo : SwapLumaAndChroma;
    }
    // Video has a fast way to these two layouts alone. Other destinations, and colors written to
    // video, go pixel by pixel.
    if (IsVideo(from) && (toKind == SVGA3D_X8R8G8B8 || toKind == SVGA3D_A8R8G8B8)) {
        if (from == SVGA3D_NV12)
            return ConvertVideo<kNV12Steps>;
        return from == SVGA3D_YV12 ? ConvertVideo<kYV12Steps> : ConvertVideo<kPackedSteps>;
    }
    return ConvertByPosition;
}

// Between two formats that 2D drawing knows, or SVGA3D_R8G8B8A8_UNORM. Null if it has no way of its
// own.
Converter GetRasterConverter(uint32_t from, uint32_t to) {
    const uint32_t fromKind = SVGA3dFormat_RasterKind(from);
    const uint32_t toKind = SVGA3dFormat_RasterKind(to);
    // A kind of 0 means that the format has no place in this scheme. Null sends GetConverter on to
    // its next choice.
    if (fromKind == 0 || toKind == 0)
        return nullptr;
    // Restricted to destinations without alpha. Those with alpha need it set or carried over,
    // which the cases below do.
    if (SVGA3dFormat_IsRaster(from) && SVGA3dFormat_IsRaster(to) &&
        !SVGA3dFormat_IsRasterWithAlpha(to))
        return ConvertRaster;
    if (SVGA3dFormat_Is16Bit(from) && toKind == SVGA3D_R8G8B8A8_UNORM)
        return GetWidening(fromKind);
    if (fromKind == SVGA3D_R8G8B8A8_UNORM && SVGA3dFormat_Is16Bit(to))
        return GetNarrowing(toKind);
    if (fromKind == SVGA3D_X8R8G8B8 && toKind == SVGA3D_A8R8G8B8)
        return SetAlpha;
    // Has to come before the general swap, which would carry the unused byte over as alpha.
    if (fromKind == SVGA3D_X8R8G8B8 && toKind == SVGA3D_R8G8B8A8_UNORM)
        return SwapChannelsAndSetAlpha;
    const bool isSwap = fromKind == SVGA3D_R8G8B8A8_UNORM || toKind == SVGA3D_R8G8B8A8_UNORM;
    // SwapChannels reads and writes 32-bit pixels in equal steps, so the sizes must agree.
    return isSwap && SVGA3dFormat_GetInfo(from).bytesPerBlock ==
                         SVGA3dFormat_GetInfo(to).bytesPerBlock
               ? SwapChannels
               : nullptr;
}

Converter GetConverter(uint32_t from, uint32_t to) {
    // Comes first, as the converters below don't know about chroma planes or shared samples.
    if (IsVideo(from) || IsVideo(to))
        return GetVideoConverter(from, to);
    if (SVGA3dFormat_IsLike(from, to))
        return CopyBlocks;
    if (const Converter converter = GetRasterConverter(from, to))
        return converter;
    for (const auto& pair : kChannelPairs) {
        if (from == pair.four && to == pair.three)
            return DropFourthChannel;
        if (from == pair.three && to == pair.four)
            return AddFourthChannel;
    }
    // Raw bits are copied after the conversions above had their turn, so a pair that needs its
    // channels changed isn't taken for a plain copy.
    if (SVGA3dFormat_IsBlockCompatible(from, to))
        return CopyBlocks;
    const Svga3dExtent pixel = {1, 1, 1};
    // ConvertColors steps from pixel to pixel in memory, which works for blocks of 1 x 1 x 1.
    // Anything else is addressed by position.
    return SVGA3dFormat_GetInfo(from).block == pixel && SVGA3dFormat_GetInfo(to).block == pixel
               ? ConvertColors
               : ConvertByPosition;
}

// Copies within one image whose places overlap.
void MoveBlocks(const Svga3dImageView& image, const Svga3dCopyRegion& copy) {
    // The blocks are worked out for a single slice at depth 0. The real slices are added as byte
    // offsets in the loop.
    Svga3dCopyRegion slicePart = copy, blocks;
    slicePart.z = slicePart.srcZ = 0;
    slicePart.depth = 1;
    if (!GetBlocks(image, image, slicePart, &blocks))
        return;
    const size_t bytes = size_t{blocks.width} * SVGA3dFormat_GetInfo(image.format).bytesPerBlock;
    // What is still to be read mustn't be written before.
    const auto order = [](uint32_t i, uint32_t count, bool isBackwards) {
        return isBackwards ? count - 1 - i : i;
    };
    for (uint32_t i = 0; i < copy.depth; i++) {
        const uint32_t slice = order(i, copy.depth, copy.srcZ < copy.z);
        const size_t from = size_t{copy.srcZ + slice} * image.slicePitch;
        const size_t to = size_t{copy.z + slice} * image.slicePitch;
        for (uint32_t j = 0; j < blocks.height; j++) {
            const uint32_t row = order(j, blocks.height, blocks.srcY < blocks.y);
            memmove(PixelAddress(image, blocks.x, blocks.y + row) + to,
                    PixelAddress(image, blocks.srcX, blocks.srcY + row) + from, bytes);
        }
    }
}

// Whether a copy within a video image writes samples that it also reads. Pixels share their chroma
// with their neighbours, so places that only touch can overlap in memory.
bool SharesSamples(const Svga3dCopyRegion& copy) {
    // Rounds to whole 2 x 2 blocks before comparing. Moving one pixel from x = 2 to x = 3 doesn't
    // overlap in pixels, but both belong to chroma column 1.
    return SVGA3dCopyRegion_SelfOverlaps(SVGA3dCopyRegion_ToBlocks({2, 2, 1}, copy));
}

// The same for video formats, whose chroma doesn't move with the pixels: by way of a second image.
void MoveVideo(const Svga3dImageView& image, const Svga3dCopyRegion& copy) {
    // The second image starts at the same parity as the source. From srcX = 5 with a width of 3, x
    // is 1 and the image is 4 pixels wide, rounded up to whole pairs.
    const uint32_t x = copy.srcX % 2, y = copy.srcY % 2;  // keeps pixels with their chroma
    Svga3dImageView second = {
        .format = image.format,
        .extent = {(x + copy.width + 1) & ~1u, (y + copy.height + 1) & ~1u, copy.depth}};
    second.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(image.format), second.extent);
    // Computing the slice pitch also stores it in `second`, which the two copies need to find
    // their slices. It depends on the row pitch set just before.
    std::vector<uint8_t> memory(size_t{SVGA3dSurface_ComputeSlicePitch(&second)} * copy.depth);
    second.data = memory.data();
    // Source and destination are different memory in both calls, so neither has to care about
    // overlap.
    SVGA3dBlt_ConvertImage(
        image, second,
        {x, y, 0, copy.width, copy.height, copy.depth, copy.srcX, copy.srcY, copy.srcZ});
    SVGA3dBlt_ConvertImage(second, image,
                           {copy.x, copy.y, copy.z, copy.width, copy.height, copy.depth, x, y, 0});
}

}  // namespace

// Buffers go with buffers alone. Otherwise a raw block copy is enough, even for formats that SDraw
// can't decode; failing that, SDraw must be able to read the one and write the other.
bool SVGA3dBlt_CanConvert(uint32_t sourceFormat, uint32_t destinationFormat) {
    if ((sourceFormat == SVGA3D_BUFFER) != (destinationFormat == SVGA3D_BUFFER))
        return false;
    return SVGA3dFormat_IsBlockCompatible(sourceFormat, destinationFormat) ||
           (SDraw_CanReadFormat(sourceFormat) && SDraw_CanWriteFormat(destinationFormat));
}

void SVGA3dBlt_ConvertImage(const Svga3dImageView& source, const Svga3dImageView& destination,
                            const Svga3dCopyRegion& copy) {
    Svga3dCopyRegion clipped;
    // Parts outside either image are dropped, and a region with nothing left is no error.
    if (!SVGA3dCopyRegion_Clip(&source.extent, &destination.extent, copy, &clipped))
        return;
    Svga3dImageView from = source, to = destination;
    // The slice goes into the data pointers, which must happen before z and srcZ are cleared.
    // Converters then see images of one slice.
    from.data += size_t{clipped.srcZ} * source.slicePitch;
    to.data += size_t{clipped.z} * destination.slicePitch;
    const uint32_t slices = clipped.depth;
    clipped.depth = 1;
    clipped.z = clipped.srcZ = 0;
    // Depends on the formats alone, so one choice holds for all slices. The formats aren't checked
    // here; SVGA3dBlt_CanConvert is what tells whether a pair works.
    const Converter convert = GetConverter(source.format, destination.format);
    for (uint32_t i = 0; i < slices; i++) {
        convert(from, to, clipped);
        from.data += source.slicePitch;
        to.data += destination.slicePitch;
    }
}

void SVGA3dBlt_ConvertImageBoxes(const Svga3dImageView& source, const Svga3dImageView& destination,
                                 std::span<const Svga3dCopyRegion> copies) {
    // Copies run in the order given, each clipped by itself, so where destinations overlap the
    // later one wins.
    for (const Svga3dCopyRegion& copy : copies)
        SVGA3dBlt_ConvertImage(source, destination, copy);
}

void SVGA3dBlt_CopyWithinImage(const Svga3dImageView& image, const Svga3dCopyRegion& copy) {
    Svga3dCopyRegion clipped;
    if (!SVGA3dCopyRegion_Clip(&image.extent, &image.extent, copy, &clipped))
        return;
    // Video goes through a second image if samples are shared, and directly otherwise. Other
    // formats take MoveBlocks in either case, as its order also suits places that don't overlap.
    if (IsVideo(image.format) && SharesSamples(clipped))
        MoveVideo(image, clipped);
    else if (IsVideo(image.format))
        SVGA3dBlt_ConvertImage(image, image, clipped);
    else
        MoveBlocks(image, clipped);
}
