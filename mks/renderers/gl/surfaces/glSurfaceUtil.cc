/*
 * Translates texels between the guest's layout and the one GL stores, and lays out the planes of
 * video frames. Both directions choose alike: formats whose pixels share red and blue have loops
 * of their own, formats with a conversion go texel by texel, and the rest are copied row by row.
 * Each direction has to undo the other, or texels would change on their way to GL and back. No
 * state is kept, and the extent of the source view rules both images, so the destination must be
 * at least as large.
 */
#include "mks/renderers/gl/surfaces/glSurfaceUtil.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

// Starts from zero so that the upper bytes of a narrow texel are clear, and uses memcpy so that
// the address needn't be aligned. Four bytes are the most that fit.
uint32_t Load(const uint8_t* from, uint32_t bytes) {
    uint32_t value = 0;
    memcpy(&value, from, bytes);
    return value;
}

void Store(uint8_t* to, uint32_t value, uint32_t bytes) { memcpy(to, &value, bytes); }

// Rescales 0..from to 0..to, rounding to the nearest: Scale(128, 255, 31) is (7936 + 255) / 510 =
// 16. The product needs 64 bits, since a 24-bit depth times 0x7FFF doesn't fit in 32.
uint32_t Scale(uint32_t value, uint32_t from, uint32_t to) {
    return static_cast<uint32_t>((uint64_t{value} * to * 2 + from) / (uint64_t{from} * 2));
}

struct Conversion {
    uint32_t guestBytes;
    uint32_t storedBytes;
    uint32_t (*toGuest)(uint32_t stored);
    uint32_t (*toStored)(uint32_t guest);
};

// Turns signed components into offset ones by flipping their top bits: 0x80, which is -128,
// becomes 0, and 0 becomes 0x80. XOR undoes itself, so the same function serves both directions.
template <uint32_t kBits>
uint32_t Flip(uint32_t texel) {
    return texel ^ kBits;
}

// Works out the third component of a unit vector from two signed bytes: guest 0x0000 gives
// 0x7F0000, while 0x007F leaves nothing and z is 0. Vectors longer than one, such as those with a
// byte of -128, make rest negative; they get 0 instead of a root that doesn't exist.
uint32_t Cx(uint32_t guest) {
    const auto component = [&](uint32_t shift) {
        return static_cast<int8_t>(guest >> shift) / 127.0;
    };
    const double rest = 1 - component(0) * component(0) - component(8) * component(8);
    const uint32_t z = rest > 0 ? static_cast<uint32_t>(std::lround(127 * std::sqrt(rest))) : 0;
    return (guest & 0xFFFF) | z << 16;
}

// Null for formats that GL stores as the guest does.
const Conversion* GetConversion(uint32_t format) {
    static constexpr Conversion k565 = {2, 4,
                                        [](uint32_t bgrx) {
                                            return Scale(bgrx >> 16 & 0xFF, 255, 31) << 11 |
                                                   Scale(bgrx >> 8 & 0xFF, 255, 63) << 5 |
                                                   Scale(bgrx & 0xFF, 255, 31);
                                        },
                                        [](uint32_t rgb) {
                                            // Truncates, yet the way back is exact: 16 becomes 16
                                            // * 255 / 31 = 131, and Scale(131, 255, 31) rounds to
                                            // 16 again. The top byte stays 0.
                                            return (rgb >> 11) * 255 / 31 << 16 |
                                                   (rgb >> 5 & 63) * 255 / 63 << 8 |
                                                   (rgb & 31) * 255 / 31;
                                        }};
    static constexpr Conversion kD15S1 = {
        2, 4,
        [](uint32_t d24s8) {
            return Scale(d24s8 >> 8, 0xFFFFFF, 0x7FFF) << 1 | ((d24s8 & 0xF) != 0 ? 1 : 0);
        },
        [](uint32_t d15s1) {
            // The one stencil bit fills the whole byte, and depth 0x7FFF becomes exactly 0xFFFFFF.
            return Scale(d15s1 >> 1, 0x7FFF, 0xFFFFFF) << 8 | (d15s1 & 1 ? 0xFF : 0);
        }};
    // Times 17 repeats a nibble, so 0xA3 is stored as 0xAA33; the way back keeps the upper nibble
    // of each byte and gives 0xA3 again.
    static constexpr Conversion kL4A4 = {
        1, 2, [](uint32_t l8a8) { return (l8a8 >> 4 & 0xF) | (l8a8 >> 8 & 0xF0); },
        [](uint32_t l4a4) { return (l4a4 & 0xF) * 17 | (l4a4 >> 4) * 17 << 8; }};
    static constexpr Conversion kMixedBump = {4, 4, Flip<0x8080>, Flip<0x8080>};
    // Bits 9, 19 and 29 are the top ones of the three 10-bit fields; the two bits above them stay
    // as they are.
    static constexpr Conversion kBump10 = {4, 4, Flip<0x20080200>, Flip<0x20080200>};
    static constexpr Conversion kCx = {2, 4, [](uint32_t texel) { return texel & 0xFFFF; }, Cx};
    // The guest's stencil is in the high byte, GL's in the low one.
    static constexpr Conversion kD24S8 = {4, 4, [](uint32_t texel) { return std::rotr(texel, 8); },
                                          [](uint32_t texel) { return std::rotl(texel, 8); }};
    switch (format) {
        case SVGA3D_R5G6B5:
        case SVGA3D_B5G6R5_UNORM:
            return &k565;
        case SVGA3D_Z_D15S1:
            return &kD15S1;
        case SVGA3D_LUMINANCE4_ALPHA4:
            return &kL4A4;
        case SVGA3D_BUMPX8L8V8U8:
        case SVGA3D_X8L8V8U8:
            return &kMixedBump;
        case SVGA3D_A2W10V10U10:
            return &kBump10;
        case SVGA3D_CxV8U8:
            return &kCx;
        case SVGA3D_R24G8_TYPELESS:
        case SVGA3D_D24_UNORM_S8_UINT:
        case SVGA3D_R24_UNORM_X8:
        case SVGA3D_X24_G8_UINT:
            return &kD24S8;
        default:
            return nullptr;
    }
}

// Calls row(from, to) for each row of both images.
template <typename Row>
void ForEachRow(const Svga3dImageView& from, const Svga3dImageView& to, Row row) {
    for (uint32_t z = 0; z < from.extent.depth; z++) {
        for (uint32_t y = 0; y < from.extent.height; y++) {
            // Widened before the product, as a depth times a slice pitch may pass 32 bits.
            row(from.data + size_t{z} * from.slicePitch + size_t{y} * from.rowPitch,
                to.data + size_t{z} * to.slicePitch + size_t{y} * to.rowPitch);
        }
    }
}

void Convert(const Svga3dImageView& from, uint32_t fromBytes, const Svga3dImageView& to,
             uint32_t toBytes, uint32_t (*convert)(uint32_t)) {
    ForEachRow(from, to, [&](const uint8_t* source, uint8_t* destination) {
        for (uint32_t x = 0; x < from.extent.width; x++) {
            Store(destination, convert(Load(source, fromBytes)), toBytes);
            source += fromBytes;
            destination += toBytes;
        }
    });
}

// The width counts blocks of the source's format, so the destination must have blocks of the same
// size.
void Copy(const Svga3dImageView& from, const Svga3dImageView& to) {
    const size_t bytes =
        size_t{from.extent.width} * SVGA3dFormat_GetInfo(from.format).bytesPerBlock;
    ForEachRow(from, to, [&](const uint8_t* source, uint8_t* destination) {
        memcpy(destination, source, bytes);
    });
}

// ---- Pairs of pixels that share red and blue ---------------------------------------------------

// The guest has red, green, blue and green, or green first. GL gets whole pixels, so that images of
// any width have all their colours: the last one of an odd row keeps the other green as alpha.
bool IsPairs(uint32_t format) {
    return format == SVGA3D_R8G8_B8G8_UNORM || format == SVGA3D_G8R8_G8B8_UNORM;
}
size_t GetFirstGreen(uint32_t format) { return format == SVGA3D_R8G8_B8G8_UNORM ? 1 : 0; }

void ConvertPairsToHost(uint32_t format, const Svga3dImageView& guest,
                        const Svga3dImageView& stored) {
    const size_t green = GetFirstGreen(format), red = 1 - green;
    ForEachRow(guest, stored, [&](const uint8_t* pairs, uint8_t* pixels) {
        for (uint32_t x = 0; x < guest.extent.width; x++) {
            // Pixels 2 and 3 both read the four bytes at offset 4. Each takes its own green and
            // keeps its neighbour's as alpha.
            const uint8_t* const pair = pairs + x / 2 * 4;
            const size_t own = green + x % 2 * 2, other = green + (1 - x % 2) * 2;
            const uint8_t pixel[] = {pair[red], pair[own], pair[red + 2], pair[other]};
            memcpy(pixels + size_t{x} * 4, pixel, sizeof pixel);
        }
    });
}

void ConvertPairsFromHost(uint32_t format, const Svga3dImageView& stored,
                          const Svga3dImageView& guest) {
    const size_t green = GetFirstGreen(format), red = 1 - green;
    ForEachRow(stored, guest, [&](const uint8_t* pixels, uint8_t* pairs) {
        for (uint32_t x = 0; x < stored.extent.width; x += 2) {
            const uint8_t* const first = pixels + size_t{x} * 4;
            // Red comes from the first pixel and blue from the second, at bytes 4 + 2 and 4 + 1
            // for its green. In an image 3 wide, pixel 2 has no neighbour: blue is then its own,
            // and the second green is the one kept in its alpha.
            const bool hasSecond = x + 1 < stored.extent.width;
            uint8_t* const pair = pairs + size_t{x} * 2;
            pair[red] = first[0];
            pair[green] = first[1];
            pair[red + 2] = first[hasSecond ? 6 : 2];
            pair[green + 2] = first[hasSecond ? 5 : 3];
        }
    });
}

}  // namespace

void GLConvertFromHost(uint32_t format, const Svga3dImageView& stored,
                       const Svga3dImageView& guest) {
    if (IsPairs(format)) {
        ConvertPairsFromHost(format, stored, guest);
    } else if (const Conversion* const conversion = GetConversion(format)) {
        Convert(stored, conversion->storedBytes, guest, conversion->guestBytes,
                conversion->toGuest);
    } else {
        Copy(stored, guest);
    }
}

void GLConvertToHost(uint32_t format, const Svga3dImageView& guest, const Svga3dImageView& stored) {
    if (IsPairs(format)) {
        ConvertPairsToHost(format, guest, stored);
    } else if (const Conversion* const conversion = GetConversion(format)) {
        Convert(guest, conversion->guestBytes, stored, conversion->storedBytes,
                conversion->toStored);
    } else {
        Copy(guest, stored);
    }
}

bool GLVideoPlaneLayout(const GLSurface& surface, GLVideoPlanes* planes) {
    const uint32_t width = std::max(surface.extent.width, 1U);
    const uint32_t height = std::max(surface.extent.height, 1U);
    switch (surface.format) {
        case SVGA3D_A8R8G8B8:
        case SVGA3D_B8G8R8A8_UNORM:
        case SVGA3D_B8G8R8X8_UNORM:
            *planes = {1, 4, {0, 0}, {width * 4, 0}, {height, 0}};
            return true;
        // The second plane follows the first directly, with rows as wide but half as many: at 320
        // x 240 it starts at byte 76800 and has 120 rows.
        case SVGA3D_NV12:
            *planes = {2, 1, {0, width * height}, {width, width}, {height, height / 2}};
            return true;
        default:
            return false;
    }
}
