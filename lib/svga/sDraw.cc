/*
 * Turns stored pixels into four floats and back, and builds the reading, writing, filling and
 * comparing of images on that. A pixel that is a block of its own goes through SDraw_GetRaw or
 * SDraw_PutRaw: Place finds a channel's bits, EncodingOf says how they mean a number, and Decode
 * or Encode converts them. Formats whose blocks span several pixels go by sample addresses and the
 * YUV conversions instead. The predicates and the converters rest on the same format descriptions,
 * so a format that a predicate lets through needs a path in Decode and Encode. No state is kept
 * between calls.
 */
#include "lib/svga/sDraw.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <string>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/raster/rasterops.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/svga/sDraw"

namespace {

// Sizes the mask of SignificantBits, which SDraw_CompareRaw indexes by a byte's position in its
// block; a format with larger blocks would run past its end.
constexpr uint32_t kMaxBlockBytes = 16;

// Unlike a plain `flags & x`, which is true if one of several bits is set, this needs all of them.
constexpr bool HasAll(const Svga3dFormatInfo& format, uint32_t flags) {
    return (format.flags & flags) == flags;
}

// ---- Numbers ----

// How a channel's bits mean a number.
enum class Encoding { Unsigned, Signed, Float };

// The order of the tests matters: the two special cases come first because their channels differ
// from one another, and float is what is left when neither signedness flag is set.
Encoding EncodingOf(const Svga3dFormatInfo& format, SVGA3dChannel channel) {
    if (format.flags & SVGA3D_FMT_MIXED) {
        // U and V are signed. So is what is in the blue place if it is W, and not if it is
        // luminance.
        const bool isSigned = channel == SVGA3D_RED || channel == SVGA3D_GREEN ||
                              (channel == SVGA3D_BLUE && format.flags & SVGA3D_FMT_ALPHA);
        return isSigned ? Encoding::Signed : Encoding::Unsigned;
    }
    // Depth, read as red, is a float here, while the stencil in green is an integer that is scaled
    // to 0 to 1 like other unsigned channels.
    if (format.id == SVGA3D_D32_FLOAT_S8X24_UINT) {
        return channel == SVGA3D_RED ? Encoding::Float : Encoding::Unsigned;
    }
    if (format.flags & SVGA3D_FMT_UNSIGNED) {
        return Encoding::Unsigned;
    }
    return format.flags & SVGA3D_FMT_SIGNED ? Encoding::Signed : Encoding::Float;
}

// Also the border between numbers and NaNs: with the sign removed, a larger bit pattern is a NaN.
constexpr uint32_t kFloatInfinity = 0x7F800000;
constexpr uint32_t kFloatMantissaBits = 23;

// Numbers of 5 bits exponent and `mantissaBits` below, with a sign above or without one.
float DecodeSmallFloat(uint32_t bits, uint32_t mantissaBits) {
    // For half precision, `mantissaBits` is 10: 0x3C00 has mantissa 0 and exponent 15, which gives
    // 1024 * 2^(15 - 15 - 10) = 1.
    const uint32_t mantissa = bits & ((1u << mantissaBits) - 1);
    const auto exponent = static_cast<int>(bits >> mantissaBits & 0x1F);
    // The sign is the bit above the exponent. For channels of 11 and 10 bits GetChannel has masked
    // that bit away, so they come out positive.
    const auto isNegative = (bits >> mantissaBits & 0x20) != 0;
    float magnitude;
    if (exponent == 0x1F) {  // infinity, or not a number
        // The mantissa moves to the top of the float's, so that 0 stays infinity and anything else
        // stays a NaN.
        magnitude =
            std::bit_cast<float>(kFloatInfinity | mantissa << (kFloatMantissaBits - mantissaBits));
    } else if (exponent == 0) {
        // Subnormal numbers have no implied leading 1 and share the exponent of the smallest
        // normal ones. With 10 bits of mantissa, a mantissa of 1 is 2^-24.
        magnitude = std::ldexp(static_cast<float>(mantissa), -14 - static_cast<int>(mantissaBits));
    } else {
        magnitude = std::ldexp(static_cast<float>(mantissa | 1u << mantissaBits),
                               exponent - 15 - static_cast<int>(mantissaBits));
    }
    return isNegative ? -magnitude : magnitude;
}

// Half precision. Ties are rounded away from 0, where the processor would round them to even, and
// what is too small for a normal number is cut off.
uint32_t EncodeHalf(float value) {
    constexpr uint32_t kQuiet = 0x00400000;
    // Halfway between 65504, the largest finite half, and 65536. From here on rounding would reach
    // infinity.
    constexpr uint32_t kTooLarge = std::bit_cast<uint32_t>(65520.0f);
    constexpr uint32_t kSmallestNormal = std::bit_cast<uint32_t>(0x1p-14f);
    constexpr uint32_t kHalfMantissaBits = 10;
    const auto bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & 0x8000;
    const uint32_t magnitude = bits & 0x7FFFFFFF;
    // A NaN with the quiet bit keeps its sign but loses its payload. One without that bit goes on
    // to the next test and, being above kTooLarge, becomes infinity.
    if (magnitude > kFloatInfinity && magnitude & kQuiet) {
        return sign | 0x7E00;
    }
    if (magnitude >= kTooLarge) {
        return sign | 0x7C00;
    }
    constexpr uint32_t kDropped = kFloatMantissaBits - kHalfMantissaBits;
    // Works on the bit pattern as an integer: add half of the last bit that is kept, move the
    // exponent's bias from 127 to 15, drop 13 bits. For 1.0, 0x3F800000 + 0x1000 - 0x38000000 =
    // 0x07801000, and shifted that is 0x3C00. A carry out of the mantissa raises the exponent,
    // which is the right result of rounding up.
    if (magnitude >= kSmallestNormal) {
        constexpr uint32_t kOneExponent = 1u << kFloatMantissaBits;
        return sign |
               (magnitude + (1u << (kDropped - 1)) - (kSmallestNormal - kOneExponent)) >> kDropped;
    }
    // Counted in 2^-24, the smallest half.
    const uint32_t significand = (magnitude & 0x007FFFFF) | 0x00800000;
    // The value is below 2^-14, so the shift is at least 14. For 2^-15 the exponent field is 112,
    // the shift 14, and 0x800000 >> 14 = 512, which is 512 * 2^-24.
    const uint32_t shift = 126 - (magnitude >> kFloatMantissaBits);
    // Tiny values and 0 have shifts of up to 126. Shifting 32 bits by 32 or more is undefined,
    // hence the test.
    return sign | (shift < 32 ? significand >> shift : 0);
}

// `bits` holds the channel alone, moved down to bit 0, with nothing above `depth`. A depth of 0
// must be caught before, as GetChannel does, since it would divide by 0.
float Decode(uint32_t bits, uint32_t depth, Encoding encoding) {
    // In 64 bits, because a shift by a depth of 32 would be undefined in 32. The divisions below
    // are in double, since a float can't hold all integers of 32 bits.
    const uint64_t highest = (uint64_t{1} << depth) - 1;
    switch (encoding) {
        case Encoding::Unsigned:
            return static_cast<float>(bits / static_cast<double>(highest));
        case Encoding::Signed: {
            // Shifting up and back down copies the channel's sign bit into the bits above it: 8
            // bits of 0xC0 become -64.
            const int32_t value = static_cast<int32_t>(bits << (32 - depth)) >> (32 - depth);
            const auto limit = static_cast<int32_t>(highest / 2);
            // The range has one more negative value than positive ones, so the lowest two both
            // mean -1: with 8 bits the limit is 127, and 0x80 (-128) and 0x81 (-127) give the same
            // result.
            return value <= -limit ? -1.0f : static_cast<float>(value / static_cast<double>(limit));
        }
        case Encoding::Float:
            if (depth == 32) {
                return std::bit_cast<float>(bits);
            }
            if (depth == 16) {
                return DecodeSmallFloat(bits, 10);
            }
            // These have no counterpart in Encode, which is why SDraw_CanReadFormat accepts a
            // format that SDraw_CanWriteFormat refuses.
            if (depth == 11 || depth == 10) {
                return DecodeSmallFloat(bits, depth - 5);
            }
            break;
    }
    NOT_IMPLEMENTED();
}

// Returns the channel's bits at bit 0 with nothing set above `depth`, which PutChannel relies on
// when it ORs them into the pixel. Integer channels clamp what is out of range and turn a NaN into
// 0, because a NaN fails all the comparisons.
uint32_t Encode(float value, uint32_t depth, Encoding encoding) {
    const auto highest = static_cast<uint32_t>((uint64_t{1} << depth) - 1);
    const uint32_t signBit = 1u << (depth - 1);
    // Both factors are single precision; for 32 bits only the sum isn't.
    const auto rounded = [](float scaled) { return static_cast<uint32_t>(scaled + 0.5); };
    switch (encoding) {
        case Encoding::Unsigned:
            // Values from 1 up are handled before the multiplication, as the highest value of 32
            // bits rounds up to 2^32 as a float and would not fit. With 8 bits, 0.5 gives 127.5 +
            // 0.5 = 128.
            return value >= 1  ? highest
                   : value > 0 ? rounded(value * static_cast<float>(highest))
                               : 0;
        case Encoding::Signed:
            if (value >= 1) {
                return signBit - 1;
            }
            if (value <= -1) {
                return signBit;
            }
            if (value > 0) {
                return rounded(value * static_cast<float>(signBit - 1));
            }
            // Negative values are scaled by one more than positive ones, so that -1 is the lowest
            // pattern. With 8 bits, -0.5 becomes -64, which is 0xC0 after the mask has removed the
            // sign bits above the channel; 0.5 becomes 0x40.
            return value < 0 ? -rounded(-value * static_cast<float>(signBit)) & highest : 0;
        case Encoding::Float:
            if (depth == 32) {
                return std::bit_cast<uint32_t>(value);
            }
            if (depth == 16) {
                return EncodeHalf(value);
            }
            break;
    }
    NOT_IMPLEMENTED();
}

// ---- Channels ----

// Where a channel is: whole bytes, and a number of bits in them.
struct Place {
    // A channel of 10 bits at bit 10 has firstByte 1, shift 2 and (2 + 10 + 7) / 8 = 2 bytes.
    // `bytes` is computed from `shift` and `depth`, and members are initialised in the order of
    // their declaration, so it must stay declared after them.
    Place(const Svga3dFormatInfo& format, SVGA3dChannel channel)
        : depth(format.bitDepth[channel]),
          firstByte(format.bitOffset[channel] / 8u),
          shift(format.bitOffset[channel] % 8u),
          bytes((shift + depth + 7) / 8) {}

    uint32_t depth;
    uint32_t firstByte;
    uint32_t shift;
    // At most 5, for 32 bits that don't start at a whole byte, so a channel fits the 64 bits that
    // GetChannel and PutChannel load it into.
    uint32_t bytes;
};

// `absent` is returned for a channel to which the format gives no bits.
float GetChannel(const uint8_t* pixel, const Svga3dFormatInfo& format, SVGA3dChannel channel,
                 float absent) {
    const Place place(format, channel);
    if (place.depth == 0) {
        return absent;
    }
    uint64_t bits = 0;
    // Copies just the bytes that the channel touches, so nothing past the pixel is read and the
    // address needs no alignment. The bytes land at the low end of `bits`, which takes a
    // little-endian processor.
    memcpy(&bits, pixel + place.firstByte, place.bytes);
    const uint64_t mask = (uint64_t{1} << place.depth) - 1;
    return Decode(static_cast<uint32_t>(bits >> place.shift & mask), place.depth,
                  EncodingOf(format, channel));
}

// Reads, changes and writes back the bytes that the channel touches, as they may also hold bits of
// its neighbours. A channel that the format lacks is skipped.
void PutChannel(uint8_t* pixel, const Svga3dFormatInfo& format, SVGA3dChannel channel,
                float value) {
    const Place place(format, channel);
    if (place.depth == 0) {
        return;
    }
    uint64_t bits = 0;
    memcpy(&bits, pixel + place.firstByte, place.bytes);
    const uint64_t mask = ((uint64_t{1} << place.depth) - 1) << place.shift;
    const uint64_t encoded = Encode(value, place.depth, EncodingOf(format, channel));
    bits = (bits & ~mask) | encoded << place.shift;
    memcpy(pixel + place.firstByte, &bits, place.bytes);
}

// ---- Colours ----

float LinearFromSRGB(float value) {
    // Negated so that a NaN also ends here and becomes 0.
    if (!(value > 0)) {
        return 0;
    }
    if (value >= 1) {
        return 1;
    }
    return static_cast<float>(value < 0.04045 ? value / 12.92
                                              : std::pow((value + 0.055) / 1.055, 2.4));
}

// Clamps to 0 to 1 before the curve, a NaN to 0, so colours outside that range are not kept in
// sRGB formats.
float SRGBFromLinear(float value) {
    if (!(value > 0)) {
        return 0;
    }
    if (value >= 1) {
        return 1;
    }
    return static_cast<float>(value < 0.0031308 ? 12.92 * value
                                                : 1.055 * std::pow(value, 0.41666) - 0.055);
}

struct YUV {
    float y;
    float u;
    float v;
};

// The result isn't clamped: samples outside the limited range give colours below 0 or above 1.
// With neutral chroma, a `y` of 255 gives (1 - 0.0625) * 1.16894976, about 1.096.
SDrawColor ColorFromYUV(uint8_t y, uint8_t u, uint8_t v, float alpha) {
    const double luma = (y / 255.0f - 0.0625f) * 1.16894976;
    const float blueness = u / 255.0f - 0.5f;
    const float redness = v / 255.0f - 0.5f;
    return {.red = static_cast<float>(luma + 1.60228608 * redness),
            .green = static_cast<float>(luma - 0.39329792 * blueness - 0.81615616 * redness),
            .blue = static_cast<float>(luma + 2.02514176 * blueness),
            .alpha = alpha};
}

// White gives a `y` of about 0.918, which is 234 of 255, and greys give 0.5 for `u` and `v`,
// because the factors of those rows add up to 0. The callers clamp when they store the samples.
YUV YUVFromColor(const SDrawColor& color) {
    const double r = color.red;
    const double g = color.green;
    const double b = color.blue;
    return {.y = static_cast<float>(0.255785242282 * r + 0.502160190982 * g + 0.0975233252907 * b +
                                    0.0625),
            .u = static_cast<float>(-0.147644033362 * r - 0.289856268991 * g + 0.437500302353 * b +
                                    0.5),
            .v = static_cast<float>(0.437499839244 * r - 0.366351578571 * g - 0.0711482606732 * b +
                                    0.5)};
}

// Samples of images in planes or pairs are cut off, not rounded.
uint8_t SampleOf(float value) {
    return value >= 1 ? 255 : value > 0 ? static_cast<uint8_t>(value * 255) : 0;
}

// A test of a range, which holds as long as the luminance formats have consecutive ids.
bool IsLuminance(uint32_t format) {
    return format >= SVGA3D_LUMINANCE8 && format <= SVGA3D_LUMINANCE8_ALPHA8;
}

// Whether EncodingOf can tell what the channels mean. The format with depth and stencil is named
// by its id, as it is there, because its two channels have different encodings.
bool HasChannels(const Svga3dFormatInfo& format) {
    return (format.flags &
            (SVGA3D_FMT_UNSIGNED | SVGA3D_FMT_SIGNED | SVGA3D_FMT_FLOAT | SVGA3D_FMT_MIXED)) != 0 ||
           format.id == SVGA3D_D32_FLOAT_S8X24_UINT;
}

// Says what Decode and Encode can both handle. Formats with several pixels to a block pass too if
// they aren't compressed; IsOnePixelBlock tells those apart.
bool IsConvertible(const Svga3dFormatInfo& format) {
    constexpr uint32_t kUnsupported = SVGA3D_FMT_BUFFER | SVGA3D_FMT_TYPELESS |
                                      SVGA3D_FMT_COMPRESSED | SVGA3D_FMT_SHARED_EXPONENT;
    if (format.flags == 0 || (format.flags & kUnsupported) != 0) {
        return false;
    }
    return !(format.flags & SVGA3D_FMT_FLOAT) ||
           std::ranges::all_of(format.bitDepth, [](uint8_t depth) {
               // Encode has floats of 16 and 32 bits only, and a depth of 0 is a channel that the
               // format lacks.
               return depth == 0 || depth == 16 || depth == 32;
           });
}

bool IsOnePixelBlock(uint32_t format) {
    return SVGA3dFormat_GetInfo(format).block == Svga3dExtent{1, 1, 1};
}

// ---- Images ----

uint8_t* SliceAt(const Svga3dImageView& image, uint32_t z) {
    // Widened before the multiplication, as an offset into a large image may not fit 32 bits.
    return image.data + size_t{z} * image.slicePitch;
}

// Right only where a block is one pixel; other formats need YUVAt.
uint8_t* PixelAt(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z) {
    return SliceAt(image, z) + size_t{y} * image.rowPitch +
           size_t{x} * SVGA3dFormat_GetInfo(image.format).bytesPerBlock;
}

// Passes the height of the whole image, since that is where the chroma planes of a planar format
// begin.
SDrawYUVAddresses YUVAt(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z) {
    return SDraw_GetYUVAddresses(image.format, SliceAt(image, z), image.rowPitch,
                                 image.extent.height, x, y);
}

// Rounds up, so that a block that is only partly covered counts: 5 pixels in blocks of 4 take 2.
constexpr uint32_t BlocksFor(uint32_t pixels, uint32_t blockSize) {
    return (pixels + blockSize - 1) / blockSize;
}

// The bits of a block that count: those of its channels. All, where a block isn't one pixel.
std::array<uint8_t, kMaxBlockBytes> SignificantBits(const Svga3dFormatInfo& format) {
    std::array<uint8_t, kMaxBlockBytes> mask = {};
    const bool isPixel = format.block == Svga3dExtent{1, 1, 1};
    for (const SVGA3dChannel channel : {SVGA3D_BLUE, SVGA3D_GREEN, SVGA3D_RED, SVGA3D_ALPHA}) {
        const uint32_t first = format.bitOffset[channel];
        // Bits count from the lowest of byte 0 upwards. A pixel of 4 bytes with channels in bits 0
        // to 23 gives FF FF FF 00, so that its unused byte can't make two images differ.
        for (uint32_t bit = first; isPixel && bit < first + format.bitDepth[channel]; bit++) {
            mask[bit / 8] |= 1 << bit % 8;
        }
    }
    if (!isPixel) {
        mask.fill(0xFF);
    }
    return mask;
}

// The sign of infinities isn't compared. If just one side is a NaN, the difference is a NaN too,
// fails the comparison and counts as different.
bool IsSameChannel(float expected, float got, float tolerance) {
    return (std::isnan(expected) && std::isnan(got)) || (std::isinf(expected) && std::isinf(got)) ||
           std::abs(got - expected) <= tolerance;
}

}  // namespace

bool SDraw_CanReadFormat(uint32_t format) {
    return format == SVGA3D_R11G11B10_FLOAT || SDraw_CanWriteFormat(format);
}

bool SDraw_CanWriteFormat(uint32_t format) { return IsConvertible(SVGA3dFormat_GetInfo(format)); }

bool SDraw_CanReadImage(uint32_t format) {
    return IsOnePixelBlock(format) && SDraw_CanReadFormat(format);
}

bool SDraw_CanWriteImage(uint32_t format) {
    return IsOnePixelBlock(format) && SDraw_CanWriteFormat(format);
}

SDrawColor SDraw_GetRaw(const void* pixel, const Svga3dFormatInfo& format) {
    const auto* const bytes = static_cast<const uint8_t*>(pixel);
    if (format.id == SVGA3D_AYUV) {
        // In memory the order is V, U, Y, alpha; SDraw_PutRaw stores its samples in the same
        // order.
        return ColorFromYUV(bytes[2], bytes[1], bytes[0], bytes[3] / 255.0f);
    }
    if (!HasChannels(format)) {
        Warning("%s: src=%d\n", __func__, format.id);
        NOT_IMPLEMENTED();
    }
    SDrawColor color = {.red = GetChannel(bytes, format, SVGA3D_RED, 0),
                        .green = GetChannel(bytes, format, SVGA3D_GREEN, 0),
                        .blue = GetChannel(bytes, format, SVGA3D_BLUE, 0),
                        .alpha = GetChannel(bytes, format, SVGA3D_ALPHA, 1)};
    // Comes before the sRGB step, which converts the three colours one by one. Alpha is linear in
    // sRGB formats too and is left alone.
    if (IsLuminance(format.id)) {
        color.green = color.blue = color.red;
    }
    if (format.flags & SVGA3D_FMT_SRGB) {
        color.red = LinearFromSRGB(color.red);
        color.green = LinearFromSRGB(color.green);
        color.blue = LinearFromSRGB(color.blue);
    }
    return color;
}

void SDraw_PutRaw(void* pixel, const Svga3dFormatInfo& format, const SDrawColor& color) {
    auto* const bytes = static_cast<uint8_t*>(pixel);
    if (format.id == SVGA3D_AYUV) {
        const YUV yuv = YUVFromColor(color);
        const float samples[] = {yuv.v, yuv.u, yuv.y, color.alpha};
        for (size_t i = 0; i < std::size(samples); i++) {
            bytes[i] = static_cast<uint8_t>(Encode(samples[i], 8, Encoding::Unsigned));
        }
        return;
    }
    if (!HasChannels(format)) {
        Warning("%s: dest=%d\n", __func__, format.id);
        NOT_IMPLEMENTED();
    }
    const bool isSRGB = (format.flags & SVGA3D_FMT_SRGB) != 0;
    // The inverse of the last step in SDraw_GetRaw. Alpha is stored without it.
    const auto stored = [isSRGB](float value) { return isSRGB ? SRGBFromLinear(value) : value; };
    PutChannel(bytes, format, SVGA3D_RED, stored(color.red));
    PutChannel(bytes, format, SVGA3D_GREEN, stored(color.green));
    PutChannel(bytes, format, SVGA3D_BLUE, stored(color.blue));
    PutChannel(bytes, format, SVGA3D_ALPHA, color.alpha);
}

SDrawYUVAddresses SDraw_GetYUVAddresses(uint32_t format, void* slice, uint32_t rowPitch,
                                        uint32_t height, uint32_t x, uint32_t y) {
    auto* const row = static_cast<uint8_t*>(slice) + size_t{y} * rowPitch;
    // Where the planes after the first begin; the packed formats don't use it.
    auto* const chroma = static_cast<uint8_t*>(slice) + size_t{height} * rowPitch;
    // Two neighbours in a row share one pair of chroma samples: x = 2 and x = 3 are both pair 1.
    const size_t pair = x / 2;
    switch (format) {
        case SVGA3D_UYVY:
            // Four bytes hold two pixels as U Y V Y. For x = 3, `y` is at byte 7, `u` at 4 and `v`
            // at 6.
            return {.y = row + 2 * size_t{x} + 1, .u = row + 4 * pair, .v = row + 4 * pair + 2};
        case SVGA3D_YUY2:
            // The same as Y U Y V: for x = 3, `y` is at byte 6, `u` at 5 and `v` at 7.
            return {.y = row + 2 * size_t{x}, .u = row + 4 * pair + 1, .v = row + 4 * pair + 3};
        case SVGA3D_NV12: {
            // One plane of U and V in turns follows, with a row for every two rows of pixels and
            // the full pitch.
            uint8_t* const u = chroma + size_t{y / 2} * rowPitch + 2 * pair;
            return {.y = row + x, .u = u, .v = u + 1};
        }
        case SVGA3D_YV12: {
            // V has a plane of its own, then U, both with half the pitch. With a pitch of 16 and 4
            // rows, the pixel at x = 5, y = 3 has `v` at 64 + 8 + 2 = 74 and `u` at 74 + 2 * 8 =
            // 90.
            const size_t pitch = rowPitch / 2;
            uint8_t* const v = chroma + y / 2 * pitch + pair;
            return {.y = row + x, .u = v + height / 2 * pitch, .v = v};
        }
        default:
            NOT_IMPLEMENTED();
    }
}

SDrawColor SDraw_ReadPixel(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z) {
    if (IsOnePixelBlock(image.format)) {
        return SDraw_GetRaw(PixelAt(image, x, y, z), SVGA3dFormat_GetInfo(image.format));
    }
    const SDrawYUVAddresses samples = YUVAt(image, x, y, z);
    // These formats store no alpha, so it reads as 1.
    return ColorFromYUV(*samples.y, *samples.u, *samples.v, 1);
}

void SDraw_WritePixel(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z,
                      const SDrawColor& color) {
    if (IsOnePixelBlock(image.format)) {
        SDraw_PutRaw(PixelAt(image, x, y, z), SVGA3dFormat_GetInfo(image.format), color);
        return;
    }
    const SDrawYUVAddresses samples = YUVAt(image, x, y, z);
    // The chroma samples belong to the neighbours as well, so writing one pixel also changes their
    // colour, and the last write wins. The alpha of `color` is dropped.
    const YUV yuv = YUVFromColor(color);
    *samples.y = SampleOf(yuv.y);
    *samples.u = SampleOf(yuv.u);
    *samples.v = SampleOf(yuv.v);
}

void SDraw_ClearImage(const Svga3dImageView& image) {
    if (image.data == nullptr) {
        return;
    }
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(image.format);
    const uint32_t rowBytes = SVGA3dFormat_GetRowPitch(format, image.extent);
    // Without gaps between the rows one memset does. Planar images take this way at any pitch,
    // since the loop below counts the rows from the extent alone and would not reach the planes
    // behind the first.
    if (rowBytes == image.rowPitch || format.flags & SVGA3D_FMT_PLANAR) {
        memset(image.data, 0, SVGA3dFormat_GetImageSize(format, image.extent, image.rowPitch));
        return;
    }
    for (uint32_t z = 0; z < BlocksFor(image.extent.depth, format.block.depth); z++) {
        for (uint32_t y = 0; y < BlocksFor(image.extent.height, format.block.height); y++) {
            memset(SliceAt(image, z) + size_t{y} * image.rowPitch, 0, rowBytes);
        }
    }
}

void SDraw_FillBox(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z, uint32_t width,
                   uint32_t height, const SDrawColor& color) {
    VERIFY(z < image.extent.depth);
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(image.format);
    // The raster operations get the pixel as a pattern of 32 bits, so larger pixels take the slow
    // loop at the end.
    if (IsOnePixelBlock(image.format) && format.bytesPerBlock <= sizeof(uint32_t)) {
        // What remains of the old pixel shows in what is different after drawing over 0 and over 1.
        uint32_t overZeros = 0;
        // If a pixel has 8 unused bits on top, the two results are 00RRGGBB and FFRRGGBB. Their
        // XOR, FF000000, marks the bits to keep, and the first result is the colour with 0 in
        // those bits.
        uint32_t overOnes = 0xFFFFFFFF;
        SDraw_PutRaw(&overZeros, format, color);
        SDraw_PutRaw(&overOnes, format, color);
        // Must come before the OR: this clears the channels and keeps the rest, then the OR puts
        // the colour into the cleared bits. The other way round, the AND would wipe out the new
        // colour.
        Raster_RopFill(SliceAt(image, z), image.rowPitch, format.bytesPerBlock,
                       overZeros ^ overOnes, RASTER_OP_AND, x, y, width, height);
        Raster_RopFill(SliceAt(image, z), image.rowPitch, format.bytesPerBlock, overZeros,
                       RASTER_OP_OR, x, y, width, height);
        return;
    }
    for (uint32_t row = y; row < y + height; row++) {
        for (uint32_t column = x; column < x + width; column++) {
            SDraw_WritePixel(image, column, row, z, color);
        }
    }
}

void SDraw_DrawLine(const Svga3dImageView& image, uint32_t x0, uint32_t y0, uint32_t x1,
                    uint32_t y1, const SDrawColor& color) {
    VERIFY(image.extent.depth == 1);
    VERIFY(x0 == x1 || y0 == y1);
    // Both ends count, hence the + 1, and they may come in either order: from x = 5 to x = 2 fills
    // 4 pixels starting at 2. The same point twice fills one pixel.
    SDraw_FillBox(image, std::min(x0, x1), std::min(y0, y1), 0,
                  std::max(x0, x1) - std::min(x0, x1) + 1, std::max(y0, y1) - std::min(y0, y1) + 1,
                  color);
}

void SDraw_FillGradient(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t width,
                        uint32_t height, const SDrawColor& across, const SDrawColor& down) {
    VERIFY(image.extent.depth == 1);
    VERIFY(SDraw_CanWriteImage(image.format));
    const auto share = [](uint32_t i, uint32_t count) {
        // Runs from 0 at the first pixel to exactly 1 at the last: in 5 pixels, the third gets 2 /
        // 4 = 0.5. A single pixel gets 0 instead of a division by 0.
        return count > 1 ? static_cast<float>(i) / static_cast<float>(count - 1) : 0.0f;
    };
    for (uint32_t i = 0; i < height; i++) {
        for (uint32_t k = 0; k < width; k++) {
            const auto mix = [h = share(i, height), w = share(k, width)](float a, float b) {
                // The sum of both directions can pass 1 and is cut off there: with 1 in both
                // colours, everything beyond the diagonal through the middle is 1. Alpha is mixed
                // like the colours.
                return std::clamp(b * h + a * w, 0.0f, 1.0f);
            };
            SDraw_WritePixel(image, x + k, y + i, 0,
                             {.red = mix(across.red, down.red),
                              .green = mix(across.green, down.green),
                              .blue = mix(across.blue, down.blue),
                              .alpha = mix(across.alpha, down.alpha)});
        }
    }
}

// Changes the image itself, so both images need it before they are compared. Formats that aren't
// in the table stay as they are.
void SDraw_MaskIgnoredBits(const Svga3dImageView& image) {
    // Single bits of alpha, and the depth that few renderers have.
    static constexpr struct {
        uint32_t format;
        // An AND with this leaves the counting bits alone and sets the rest to 0: 0x7FFF drops the
        // single alpha bit on top, 0xFFFFFF00 the lowest 8 bits of depth.
        uint32_t bits;  // that count
    } kFormats[] = {{SVGA3D_A1R5G5B5, 0x7FFF},
                    {SVGA3D_A2R10G10B10, 0x3FFFFFFF},
                    {SVGA3D_R10G10B10A2_UNORM, 0x3FFFFFFF},
                    {SVGA3D_Z_D32, 0xFFFFFF00}};
    for (const auto& row : kFormats) {
        if (row.format == image.format) {
            for (uint32_t z = 0; z < image.extent.depth; z++) {
                Raster_RopFill(SliceAt(image, z), image.rowPitch,
                               SVGA3dFormat_GetInfo(image.format).bytesPerBlock, row.bits,
                               RASTER_OP_AND, 0, 0, image.extent.width, image.extent.height);
            }
        }
    }
}

// Both images must have the same format and extent, since those of `expected` are used for both.
// Their pitches may differ, and padding between rows isn't compared.
bool SDraw_CompareRaw(const Svga3dImageView& expected, const Svga3dImageView& got,
                      SDrawReport report) {
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(expected.format);
    const auto mask = SignificantBits(format);
    const uint32_t rowBytes = SVGA3dFormat_GetRowPitch(format, expected.extent);
    // The rows of a planar image's other planes follow those of the first.
    const uint32_t rows = BlocksFor(expected.extent.height, format.block.height) *
                          (format.flags & SVGA3D_FMT_PLANAR ? 3 : 1);
    for (uint32_t z = 0; z < BlocksFor(expected.extent.depth, format.block.depth); z++) {
        // If a planar format's blocks are two rows high, an image of 4 rows gives 2 * 3 = 6: four
        // of luma and two of chroma.
        for (uint32_t y = 0; y < rows; y++) {
            const uint8_t* const a = SliceAt(expected, z) + size_t{y} * expected.rowPitch;
            const uint8_t* const b = SliceAt(got, z) + size_t{y} * got.rowPitch;
            for (uint32_t i = 0; i < rowBytes; i++) {
                // The mask repeats with each block, so bits that belong to no channel never count
                // as a difference.
                if (((a[i] ^ b[i]) & mask[i % format.pitchBytesPerBlock]) == 0) {
                    continue;
                }
                if (report == SDrawReport::Log) {
                    // The offset is in the memory of `expected`, its padding included; in `got`
                    // the place differs if the pitch does.
                    Log("SDraw:   uint8  differs at srcOffset %u: expected 0x%02X, got 0x%02X\n",
                        static_cast<uint32_t>(a + i - expected.data), a[i], b[i]);
                }
                return false;
            }
        }
    }
    return true;
}

// Like SDraw_CompareRaw, takes format and extent from `expected` for both images.
bool SDraw_Compare(const Svga3dImageView& expected, const Svga3dImageView& got, SDrawReport report,
                   float tolerance) {
    // No channel of 0 to 1 can differ by more, so the images aren't even read.
    if (tolerance >= 1) {
        return true;
    }
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(expected.format);
    if (format.flags & (SVGA3D_FMT_SIGNED | SVGA3D_FMT_MIXED)) {
        tolerance *= 2;  // of a range that is twice as wide
    }
    // Signed colours have two patterns for -1.
    if (tolerance == 0 &&
        HasAll(format, SVGA3D_FMT_COLOR | SVGA3D_FMT_SIGNED | SVGA3D_FMT_NORMALIZED)) {
        // Far less than one step of a 16-bit channel, about 3e-5, so in channels of up to 16 bits
        // just the two patterns of -1 pass as equal.
        tolerance = 1e-6f;
    }
    // Formats that can't be read pixel by pixel, the packed and planar YUV ones included, are
    // compared byte for byte whatever the tolerance.
    if (tolerance == 0 || !SDraw_CanReadImage(expected.format)) {
        return SDraw_CompareRaw(expected, got, report);
    }
    static constexpr struct {
        const char* name;
        float SDrawColor::*channel;
    } kChannels[] = {{"red", &SDrawColor::red},
                     {"green", &SDrawColor::green},
                     {"blue", &SDrawColor::blue},
                     {"alpha", &SDrawColor::alpha}};
    uint32_t offset = 0;
    for (uint32_t z = 0; z < expected.extent.depth; z++) {
        for (uint32_t y = 0; y < expected.extent.height; y++) {
            // `offset` counts pixels as if the rows had no padding, unlike the offset that
            // SDraw_CompareRaw logs.
            for (uint32_t x = 0; x < expected.extent.width; x++, offset += format.bytesPerBlock) {
                const SDrawColor a = SDraw_ReadPixel(expected, x, y, z);
                const SDrawColor b = SDraw_ReadPixel(got, x, y, z);
                for (const auto& [name, channel] : kChannels) {
                    if (IsSameChannel(a.*channel, b.*channel, tolerance)) {
                        continue;
                    }
                    if (report == SDrawReport::Log) {
                        Log("SDraw: (%s) offset=%d, error=%f, tolerance=%f, lhs=%f, rhs=%f\n", name,
                            offset, b.*channel - a.*channel, tolerance, a.*channel, b.*channel);
                    }
                    return false;
                }
            }
        }
    }
    return true;
}

void SDraw_Log(const Svga3dImageView& image) {
    VERIFY(image.extent.depth == 1);
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(image.format);
    const uint32_t rowBytes = SVGA3dFormat_GetRowPitch(format, image.extent);
    const uint32_t size = SVGA3dFormat_GetImageSize(format, image.extent, image.rowPitch);
    // One line of text per row of blocks. The pitch must not be 0, or the loop would never move
    // on.
    for (uint32_t offset = 0; offset < size; offset += image.rowPitch) {
        std::string text;
        for (uint32_t i = 0; i < rowBytes; i++) {
            // Each pixel as one number, highest byte first.
            const uint32_t pixel = i / format.pitchBytesPerBlock * format.pitchBytesPerBlock;
            // Mirrors the position within the pixel. For pixels of 4 bytes, i = 4 to 7 has `pixel`
            // = 4 and visits 8 + 3 - i, that is bytes 7, 6, 5 and 4.
            const uint32_t byte = 2 * pixel + format.pitchBytesPerBlock - 1 - i;
            constexpr char kDigits[] = "0123456789ABCDEF";
            text += kDigits[image.data[offset + byte] >> 4];
            text += kDigits[image.data[offset + byte] & 0xF];
            // The lowest byte comes last, so the number is complete here.
            if (byte == pixel) {
                text += ' ';
            }
        }
        Log("%s\n", text.c_str());
    }
}
