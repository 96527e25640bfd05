/*
 * Converts rectangles and single values between pixel formats that are chosen at run time. Each
 * format is a struct that can turn a colour into a pixel, a pixel into a colour, or both, and
 * WithFormat maps a depth to such a struct. Raster_ConvertPixels nests two of these choices, so
 * that Convert is compiled for a fixed pair and its inner loop has no branch on the format. A
 * palette replaces the choice of the source by Indexed, and equal depths without one are copied as
 * bytes. Raster_ConvertOnePixel uses the same structs, but works on plain numbers and treats alpha
 * differently.
 */
#include "lib/raster/rasterConv.h"

#include <array>
#include <cstddef>
#include <cstring>
#include <type_traits>

#include "lib/panic/panic.h"
#include "lib/raster/rasterops.h"

namespace {

// Every conversion goes through 32-bit colours, which loses nothing: the highest bits of a channel
// that was widened by repeating them are the channel. The compiler makes one loop of both halves.

constexpr uint32_t kOpaque = 0xFF000000;

// A channel of `bits` bits at `shift`, widened to 8.
constexpr uint32_t Widen(uint32_t value, uint32_t shift, uint32_t bits) {
    // The shift binds tighter than the mask, so this moves first and masks then.
    const uint32_t channel = value >> shift & ((1u << bits) - 1);
    // Five bits 0x10 become 0x80 | 0x04 = 0x84, and 0x1F becomes 0xFF, so full intensity stays
    // full. The second shift needs `bits` to be at least 4, since 2 * bits - 8 would wrap below
    // that.
    return channel << (8 - bits) | channel >> (2 * bits - 8);
}

// The highest `bits` bits of the channel at `from`, moved to `to`.
constexpr uint32_t Narrow(uint32_t color, uint32_t from, uint32_t to, uint32_t bits) {
    // Red 0xC0 at bit 16, narrowed to 2 bits at bit 4: the shift by 22 leaves 3, which ends up as
    // 0x30. Lower bits are cut off, not rounded.
    return (color >> (from + 8 - bits) & ((1u << bits) - 1)) << to;
}

constexpr uint32_t kRed = 16;  // where the channels of a 32-bit colour begin
constexpr uint32_t kGreen = 8;
constexpr uint32_t kBlue = 0;

// Formats: their pixels' type, what a pixel's colour is, for those that are sources, and which
// pixel a colour becomes.

struct Depth3 {
    using Pixel = uint8_t;
    // One bit a channel is a threshold at 0x80: 0x808080 sets bits 2, 5 and 7, which is 0xA4,
    // while 0x7F7F7F gives 0.
    static constexpr uint32_t FromColor(uint32_t color) {
        return Narrow(color, kRed, 2, 1) | Narrow(color, kGreen, 5, 1) | Narrow(color, kBlue, 7, 1);
    }
};

struct Depth6 {
    using Pixel = uint8_t;
    // 0xC08040 has the channels 3, 2 and 1 after narrowing, so 0x30 | 0x08 | 0x01 = 0x39.
    static constexpr uint32_t FromColor(uint32_t color) {
        return Narrow(color, kRed, 4, 2) | Narrow(color, kGreen, 2, 2) | Narrow(color, kBlue, 0, 2);
    }
};

struct Depth8 {
    using Pixel = uint8_t;
    // Blue gets just two bits to make the three channels fit a byte: pure blue is 0xC0, pure green
    // 0x38.
    static constexpr uint32_t FromColor(uint32_t color) {
        return Narrow(color, kRed, 0, 3) | Narrow(color, kGreen, 3, 3) | Narrow(color, kBlue, 6, 2);
    }
};

struct Depth15 {
    using Pixel = uint16_t;
    // Bit 15 belongs to no channel and is ignored: 0x8000 is opaque black.
    static constexpr uint32_t ToColor(uint32_t pixel) {
        return kOpaque | Widen(pixel, 10, 5) << kRed | Widen(pixel, 5, 5) << kGreen |
               Widen(pixel, 0, 5);
    }
    static constexpr uint32_t FromColor(uint32_t color) {
        return Narrow(color, kRed, 10, 5) | Narrow(color, kGreen, 5, 5) |
               Narrow(color, kBlue, 0, 5);
    }
};

struct Depth16 {
    using Pixel = uint16_t;
    // Green has a bit more than red and blue. Going from depth 15 to 16, green 0x10 widens to 0x84
    // and narrows to 0x21, so 0x0200 becomes 0x0420. The other way the lowest green bit is lost,
    // and 0x0020 becomes 0.
    static constexpr uint32_t ToColor(uint32_t pixel) {
        return kOpaque | Widen(pixel, 11, 5) << kRed | Widen(pixel, 5, 6) << kGreen |
               Widen(pixel, 0, 5);
    }
    static constexpr uint32_t FromColor(uint32_t color) {
        return Narrow(color, kRed, 11, 5) | Narrow(color, kGreen, 5, 6) |
               Narrow(color, kBlue, 0, 5);
    }
};

struct Depth24 {
    using Pixel = std::array<uint8_t, 3>;
    // The pixel is an array of bytes in memory order, blue first. Its size is 3, which Convert
    // relies on for its steps; a uint32_t would step by 4.
    static constexpr uint32_t ToColor(Pixel pixel) {
        return kOpaque | pixel[2] << kRed | pixel[1] << kGreen | pixel[0];
    }
    static constexpr Pixel FromColor(uint32_t color) {
        return {static_cast<uint8_t>(color), static_cast<uint8_t>(color >> kGreen),
                static_cast<uint8_t>(color >> kRed)};
    }
};

struct Depth32 {
    using Pixel = uint32_t;
    // No kOpaque here, so the alpha of a 32-bit source reaches a 32-bit colour unchanged.
    static constexpr uint32_t ToColor(uint32_t pixel) { return pixel; }
    static constexpr uint32_t FromColor(uint32_t color) { return color; }
};

// Has neither ToColor nor FromColor: ColorOf looks its colours up in the palette, and it can't be
// a destination. WithFormat doesn't know it, so it is named directly where a palette is given.
struct Indexed {
    using Pixel = uint8_t;
};

// Holds for formats with a ToColor. Depths 3, 6 and 8 lack one, which keeps Convert from being
// instantiated with them as sources.
template <typename Format>
concept Source = requires {
    &Format::ToColor;
};

template <typename Format>
uint32_t ColorOf(typename Format::Pixel pixel, [[maybe_unused]] const uint32_t* palette) {
    // Must be decided at compile time, as Indexed has no ToColor to call. A pixel of one byte
    // can't index beyond the palette's 256 colours.
    if constexpr (std::is_same_v<Format, Indexed>) {
        return palette[pixel];
    } else {
        return Format::ToColor(pixel);
    }
}

// The pointers are already at the rectangle's first pixel. Strides are in bytes, width and height
// in pixels.
struct Rectangle {
    uint8_t* destination;
    const uint8_t* source;
    size_t destinationStride;
    size_t sourceStride;
    uint32_t width;
    uint32_t height;
};

template <typename From, typename To>
void Convert(Rectangle rectangle, const uint32_t* palette) {
    for (uint32_t row = 0; row < rectangle.height; row++) {
        uint8_t* const to = rectangle.destination + row * rectangle.destinationStride;
        const uint8_t* const from = rectangle.source + row * rectangle.sourceStride;
#pragma GCC ivdep  // the images don't overlap
        for (uint32_t i = 0; i < rectangle.width; i++) {
            // A guest's rows begin at any byte.
            typename From::Pixel pixel;
            // Copying through a local variable allows any alignment, which a cast to a wider pixel
            // pointer would not.
            memcpy(&pixel, from + i * sizeof pixel, sizeof pixel);
            const auto converted =
                static_cast<typename To::Pixel>(To::FromColor(ColorOf<From>(pixel, palette)));
            memcpy(to + i * sizeof converted, &converted, sizeof converted);
        }
    }
}

// Calls function.operator()<Format>() for the format that `depth` names. False if there is none.
template <typename Function>
bool WithFormat(uint32_t depth, Function function) {
    // Turns a run-time depth into a type. True means just that the format exists, not that it can
    // be read, so callers who need a source have to check that themselves.
    switch (depth) {
        case 3:
            function.template operator()<Depth3>();
            return true;
        case 6:
            function.template operator()<Depth6>();
            return true;
        case 8:
            function.template operator()<Depth8>();
            return true;
        case 15:
            function.template operator()<Depth15>();
            return true;
        case 16:
            function.template operator()<Depth16>();
            return true;
        case 24:
            function.template operator()<Depth24>();
            return true;
        case 32:
            function.template operator()<Depth32>();
            return true;
        default:
            return false;
    }
}

// Rounds up to whole bytes: 3 gives 1, 15 gives 2 and 24 gives 3.
uint32_t BytesPerPixel(uint32_t depth) { return (depth + 7) / 8; }

}  // namespace

void Raster_ConvertPixels(void* destination, uint32_t destinationStride, uint32_t destinationDepth,
                          const void* source, uint32_t sourceStride, uint32_t sourceDepth,
                          const uint32_t* palette, uint32_t sourceX, uint32_t sourceY,
                          uint32_t destinationX, uint32_t destinationY, uint32_t width,
                          uint32_t height) {
    // With a palette, the depth of the source isn't used beyond this check: its pixels are read as
    // one-byte indices.
    if (palette != nullptr && sourceDepth > 8) {
        Panic("Raster convert pixels invalid depth for pseudo color %d\n", sourceDepth);
    }
    // The pixel types give the horizontal offsets: at (3, 2) with a stride of 48 and depth 24, a
    // pointer moves by 2 * 48 + 3 * 3 = 105 bytes. The coordinates are widened to size_t before
    // the multiplication, so that big images don't wrap at 32 bits.
    const auto convert = [&]<typename From, typename To>() {
        Convert<From, To>(
            {.destination = static_cast<uint8_t*>(destination) +
                            size_t{destinationY} * destinationStride +
                            size_t{destinationX} * sizeof(typename To::Pixel),
             .source = static_cast<const uint8_t*>(source) + size_t{sourceY} * sourceStride +
                       size_t{sourceX} * sizeof(typename From::Pixel),
             .destinationStride = destinationStride,
             .sourceStride = sourceStride,
             .width = width,
             .height = height},
            palette);
    };
    const bool isDestination = WithFormat(destinationDepth, [&]<typename To>() {
        // Has to come before the comparison of depths: with a palette, a source of depth 8 holds
        // indices, and copying them to a destination of depth 8 would not give colours.
        if (palette != nullptr) {
            convert.template operator()<Indexed, To>();
            return;
        }
        // Besides being quicker, this lets depths 3, 6 and 8 be copied although they can't be
        // sources, and keeps bits that a conversion would drop, such as bit 15 of depth 15.
        if (sourceDepth == destinationDepth) {
            Raster_CopyRect(destination, destinationStride, source, sourceStride,
                            BytesPerPixel(sourceDepth), sourceX, sourceY, destinationX,
                            destinationY, width, height);
            return;
        }
        // Stays false both for depths that WithFormat doesn't know and for those it knows but that
        // have no ToColor, so one check covers the two.
        bool isSource = false;
        WithFormat(sourceDepth, [&]<typename From>() {
            if constexpr (Source<From>) {
                convert.template operator()<From, To>();
                isSource = true;
            }
        });
        if (!isSource) {
            Panic("Raster convert pixels invalid source depth %d\n", sourceDepth);
        }
    });
    // An unknown destination means that the function above never ran, so nothing has been written
    // yet.
    if (!isDestination) {
        Panic("Raster convert pixels invalid depth %d\n", destinationDepth);
    }
}

void Raster_ConvertTo32(void* destination, uint32_t destinationStride, const void* source,
                        uint32_t sourceStride, uint32_t sourceDepth, const uint32_t* palette,
                        uint32_t sourceX, uint32_t sourceY, uint32_t destinationX,
                        uint32_t destinationY, uint32_t width, uint32_t height) {
    Raster_ConvertPixels(destination, destinationStride, 32, source, sourceStride, sourceDepth,
                         palette, sourceX, sourceY, destinationX, destinationY, width, height);
}

void Raster_ConvertFrom32(void* destination, uint32_t destinationStride, uint32_t destinationDepth,
                          const void* source, uint32_t sourceStride, uint32_t sourceX,
                          uint32_t sourceY, uint32_t destinationX, uint32_t destinationY,
                          uint32_t width, uint32_t height) {
    Raster_ConvertPixels(destination, destinationStride, destinationDepth, source, sourceStride, 32,
                         nullptr, sourceX, sourceY, destinationX, destinationY, width, height);
}

void Raster_ConvertIndexedTo32(void* destination, uint32_t destinationStride, const void* source,
                               uint32_t sourceStride, const uint32_t* palette, uint32_t sourceX,
                               uint32_t sourceY, uint32_t destinationX, uint32_t destinationY,
                               uint32_t width, uint32_t height) {
    // Depth 8 is accepted as a source thanks to the palette alone. Were it null, this would end in
    // the panic about the source depth.
    Raster_ConvertPixels(destination, destinationStride, 32, source, sourceStride, 8, palette,
                         sourceX, sourceY, destinationX, destinationY, width, height);
}

uint32_t Raster_ConvertOnePixel(uint32_t value, uint32_t sourceDepth, uint32_t destinationDepth,
                                const uint32_t* palette) {
    // Stricter than Raster_ConvertPixels: an index has to be declared as depth 8 here.
    if (palette != nullptr && sourceDepth != 8) {
        Panic("Raster convert pixels invalid depth for pseudo color %d\n", sourceDepth);
    }
    uint32_t color = value;
    if (palette != nullptr) {
        // The mask keeps the index within 256 entries whatever the higher bits of the value hold.
        // The palette's alpha survives if the destination is depth 32.
        color = palette[value & 0xFF];
    } else if (sourceDepth == destinationDepth) {
        return value;
    } else if (sourceDepth == 15) {
        // ToColor sets alpha to 0xFF, which is taken off again because single values carry none:
        // white at depth 15 becomes 0x00FFFFFF.
        color = Depth15::ToColor(value) & ~kOpaque;
    } else if (sourceDepth == 16) {
        color = Depth16::ToColor(value) & ~kOpaque;
    } else if (sourceDepth != 24 && sourceDepth != 32) {
        Panic("Raster convert one pixel invalid source depth %d\n", sourceDepth);
    }
    // Depth24 makes an array of bytes rather than a number, so the colour itself is the result.
    if (destinationDepth == 24) {
        return color;
    }
    uint32_t result = 0;
    if (!WithFormat(destinationDepth, [&]<typename To>() {
            // Depth24 returned above, but the lambda is still compiled for it, and its array can't
            // be assigned to `result`.
            if constexpr (!std::is_same_v<To, Depth24>) {
                result = To::FromColor(color);
            }
        })) {
        Panic("Raster convert one pixel invalid depth %d\n", destinationDepth);
    }
    return result;
}

bool Raster_IsModeSupported(uint32_t depth, uint32_t bitsPerPixel, bool isIndexed) {
    // Indexed modes are judged by the size of their pixels alone; the depth may be anything.
    if (isIndexed) {
        return bitsPerPixel == 8;
    }
    return bitsPerPixel == 16 ? depth == 15 || depth == 16
                              : (bitsPerPixel == 24 || bitsPerPixel == 32) && depth == 24;
}

// Sizes other than 3 and 4 bytes leave the destination as it is.
void Raster_SwapRedBlue(void* destination, uint32_t destinationStride, const void* source,
                        uint32_t sourceStride, uint32_t bytesPerPixel, uint32_t sourceX,
                        uint32_t sourceY, uint32_t destinationX, uint32_t destinationY,
                        uint32_t width, uint32_t height) {
    auto* to = static_cast<uint8_t*>(destination) + size_t{destinationY} * destinationStride +
               size_t{destinationX} * bytesPerPixel;
    const auto* from = static_cast<const uint8_t*>(source) + size_t{sourceY} * sourceStride +
                       size_t{sourceX} * bytesPerPixel;
    for (; height != 0; height--, to += destinationStride, from += sourceStride) {
        if (bytesPerPixel == 4) {
            auto* const pixels = reinterpret_cast<uint32_t*>(to);
            const auto* const sources = reinterpret_cast<const uint32_t*>(from);
#pragma GCC ivdep
            for (uint32_t i = 0; i < width; i++) {
                const uint32_t pixel = sources[i];
                // Green and alpha stay in place while the outer two channels cross: 0x04030201
                // becomes 0x04010203.
                pixels[i] = (pixel & 0xFF00FF00) | (pixel >> 16 & 0xFF) | (pixel & 0xFF) << 16;
            }
        } else if (bytesPerPixel == 3) {
            for (size_t i = 0; i < size_t{width} * 3; i += 3) {
                // Written before from[i] is read, so swapping in place would lose a byte of the
                // pixel.
                to[i] = from[i + 2];
                to[i + 1] = from[i + 1];
                to[i + 2] = from[i];
            }
        }
    }
}
