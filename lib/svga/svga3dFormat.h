// SVGA3D: the graphics adapter's view of images and 3D state, as guests, renderers and recordings
// know it. This is the header to start from: the table of image formats.
//
//   svga3dFormat     what a format's bytes are, and the size of rows and images
//   svga3dRegion     boxes in images
//   svga3dSurface    surfaces: flags, mapped images, the layout of all images of a surface
//   svga3dCompat     which formats may be copied, viewed and converted to which
//   svga3dBlt        copies between images, with conversion
//   svga3dState      the 3D state that renderers receive with a draw
//   svga3dNames      enumerations of the 3D commands, and their names
//   svga3dCaps       the capabilities that a guest sees
//   svga3dLimits     what a renderer can do, and what follows from it
//   svgaObjectTable  guests' objects by number
//
// A format is a number that guests know, 0 to 144, of which 0 is none. All sizes are in bytes and
// saturate: a size that doesn't fit in 32 bits is 0xFFFFFFFF, which no memory holds. The functions
// depend on nothing but their arguments, for any thread.
#pragma once

#include <array>
#include <cstdint>

#include "lib/svga/svga3dRegion.h"

enum SVGA3dFormat : uint32_t {
#define FORMAT(number, name, ...) name = number,
#include "lib/svga/svga3dFormat.inc"
#undef FORMAT
};
inline constexpr uint32_t kSVGA3dFormats = 145;

enum SVGA3dFormatFlags : uint32_t {
    SVGA3D_FMT_BLUE = 1 << 0,  // channels that are there
    SVGA3D_FMT_GREEN = 1 << 1,
    SVGA3D_FMT_RED = 1 << 2,  // also luminance and the channel of formats with one
    SVGA3D_FMT_ALPHA = 1 << 3,
    SVGA3D_FMT_BUFFER = 1 << 4,  // plain bytes
    SVGA3D_FMT_COMPRESSED = 1 << 5,
    SVGA3D_FMT_FLOAT = 1 << 6,
    SVGA3D_FMT_PLANAR = 1 << 7,
    SVGA3D_FMT_TWO_PLANES = 1 << 8,
    SVGA3D_FMT_THREE_PLANES = 1 << 9,
    SVGA3D_FMT_STENCIL = 1 << 11,
    SVGA3D_FMT_TYPELESS = 1 << 12,
    SVGA3D_FMT_SIGNED = 1 << 13,
    SVGA3D_FMT_UNSIGNED = 1 << 14,
    SVGA3D_FMT_NORMALIZED = 1 << 15,
    SVGA3D_FMT_SRGB = 1 << 16,
    SVGA3D_FMT_SHARED_EXPONENT = 1 << 17,
    SVGA3D_FMT_COLOR = 1 << 18,
    SVGA3D_FMT_DEPTH = 1 << 19,
    SVGA3D_FMT_BUMP = 1 << 20,
    SVGA3D_FMT_YUV = 1 << 21,
    SVGA3D_FMT_MIXED = 1 << 22,  // bump map with luminance
    SVGA3D_FMT_CX = 1 << 23,     // the third channel is computed
    SVGA3D_FMT_BC1 = 1 << 24,
    SVGA3D_FMT_BC2 = 1 << 25,
    SVGA3D_FMT_BC3 = 1 << 26,
    SVGA3D_FMT_BC4 = 1 << 27,
    SVGA3D_FMT_BC5 = 1 << 28,
    SVGA3D_FMT_BC_FAMILY = 0x1F << 24,
};

// Indexes of bitDepth and bitOffset. A channel that is there has the flag 1 << index.
enum SVGA3dChannel { SVGA3D_BLUE, SVGA3D_GREEN, SVGA3D_RED, SVGA3D_ALPHA };

struct Svga3dFormatInfo {
    uint32_t id;
    uint32_t flags;  // SVGA3dFormatFlags
    Svga3dExtent block;
    uint32_t bytesPerBlock;  // of all planes
    uint32_t pitchBytesPerBlock;
    std::array<uint8_t, 4> bitDepth;   // by SVGA3dChannel
    std::array<uint8_t, 4> bitOffset;  // within the block
    uint32_t dxUses;                   // SVGA3dDxFormatCap
    uint32_t becomes;                  // where a renderer keeps it: see SVGA3dFormat_Become
};

// By format.
inline constexpr std::array<Svga3dFormatInfo, kSVGA3dFormats> svga3dFormatTable = [] {
    constexpr uint32_t R = SVGA3D_FMT_RED, G = SVGA3D_FMT_GREEN, A = SVGA3D_FMT_ALPHA;
    constexpr uint32_t RA = R | A, RG = R | G, RGB = RG | SVGA3D_FMT_BLUE, RGBA = RGB | A;
    constexpr uint32_t SIGNED = SVGA3D_FMT_SIGNED | SVGA3D_FMT_NORMALIZED;
    constexpr uint32_t UNSIGNED = SVGA3D_FMT_UNSIGNED | SVGA3D_FMT_NORMALIZED;
    constexpr uint32_t UNORM = SVGA3D_FMT_COLOR | UNSIGNED, SNORM = SVGA3D_FMT_COLOR | SIGNED;
    constexpr uint32_t UINT = SVGA3D_FMT_COLOR | SVGA3D_FMT_UNSIGNED;
    constexpr uint32_t SINT = SVGA3D_FMT_COLOR | SVGA3D_FMT_SIGNED;
    constexpr uint32_t FLOAT = SVGA3D_FMT_COLOR | SVGA3D_FMT_FLOAT;
    constexpr uint32_t SHARED_EXPONENT = SVGA3D_FMT_COLOR | SVGA3D_FMT_SHARED_EXPONENT;
    constexpr uint32_t SRGB = SVGA3D_FMT_SRGB, TYPELESS = SVGA3D_FMT_TYPELESS;
    constexpr uint32_t RAW_DEPTH = SVGA3D_FMT_DEPTH, DEPTH = RAW_DEPTH | UNSIGNED;
    constexpr uint32_t FLOAT_DEPTH = RAW_DEPTH | SVGA3D_FMT_FLOAT, STENCIL = SVGA3D_FMT_STENCIL;
    constexpr uint32_t BUMP = SVGA3D_FMT_BUMP | SIGNED, CX_BUMP = SVGA3D_FMT_CX | BUMP;
    constexpr uint32_t MIXED = SVGA3D_FMT_BUMP | SVGA3D_FMT_MIXED;
    constexpr uint32_t YUV = SVGA3D_FMT_YUV | SVGA3D_FMT_COLOR;
    constexpr uint32_t YUV_2_PLANES = YUV | SVGA3D_FMT_PLANAR | SVGA3D_FMT_TWO_PLANES;
    constexpr uint32_t YUV_3_PLANES = YUV | SVGA3D_FMT_PLANAR | SVGA3D_FMT_THREE_PLANES;
    constexpr uint32_t BC1 = SVGA3D_FMT_BC1 | SVGA3D_FMT_COMPRESSED;
    constexpr uint32_t BC2 = SVGA3D_FMT_BC2 | SVGA3D_FMT_COMPRESSED;
    constexpr uint32_t BC3 = SVGA3D_FMT_BC3 | SVGA3D_FMT_COMPRESSED;
    constexpr uint32_t BC4 = SVGA3D_FMT_BC4 | SVGA3D_FMT_COMPRESSED;
    constexpr uint32_t BC5 = SVGA3D_FMT_BC5 | SVGA3D_FMT_COMPRESSED;
    constexpr uint32_t BUFFER = SVGA3D_FMT_BUFFER;
    constexpr uint32_t SAME = 0;
    return std::array<Svga3dFormatInfo, kSVGA3dFormats>{{
#define FORMAT(number, name, flags, width, height, depth, bytes, pitchBytes, blueBits, greenBits, \
               redBits, alphaBits, blueOffset, greenOffset, redOffset, alphaOffset, dxUses,       \
               becomes)                                                                           \
    {number,                                                                                      \
     flags,                                                                                       \
     {width, height, depth},                                                                      \
     bytes,                                                                                       \
     pitchBytes,                                                                                  \
     {blueBits, greenBits, redBits, alphaBits},                                                   \
     {blueOffset, greenOffset, redOffset, alphaOffset},                                           \
     dxUses,                                                                                      \
     uint32_t{becomes} == SAME ? uint32_t{number} : uint32_t{becomes}},
#include "lib/svga/svga3dFormat.inc"
#undef FORMAT
    }};
}();

inline bool SVGA3dFormat_IsValid(uint32_t format) { return format - 1 < kSVGA3dFormats - 1; }

// The format's row; that of SVGA3D_FORMAT_INVALID, whose blocks have no bytes, for a number that is
// no format.
inline const Svga3dFormatInfo& SVGA3dFormat_GetInfo(uint32_t format) {
    return svga3dFormatTable[format < kSVGA3dFormats ? format : 0];
}

// The format that renderers make of it. Typeless ones can hold depths, too.
enum class SVGA3dTypelessUse { Color, Depth };
inline uint32_t SVGA3dFormat_Become(uint32_t format, SVGA3dTypelessUse use) {
    const bool isDepth = use == SVGA3dTypelessUse::Depth;
    return isDepth && format == SVGA3D_R32_TYPELESS   ? uint32_t{SVGA3D_D32_FLOAT}
           : isDepth && format == SVGA3D_R16_TYPELESS ? uint32_t{SVGA3D_D16_UNORM}
                                                      : SVGA3dFormat_GetInfo(format).becomes;
}

const char* SVGA3dFormat_Name(uint32_t format);  // "SVGA3D_X8R8G8B8", "SVGA3D_FORMAT_UNKNOWN"

// The bytes of a row of blocks. A planar format's row is one of its first plane.
uint32_t SVGA3dFormat_GetRowPitch(const Svga3dFormatInfo& info, const Svga3dExtent& extent);
// The bytes of one image, at a given pitch of its rows or, for 0, at the smallest. A planar image
// has no depth.
uint32_t SVGA3dFormat_GetImageSize(const Svga3dFormatInfo& info, const Svga3dExtent& extent,
                                   uint32_t rowPitch);
// The bytes from one slice of a volume to the next.
uint32_t SVGA3dFormat_GetSlicePitch(const Svga3dFormatInfo& info, const Svga3dExtent& extent,
                                    uint32_t rowPitch);

// Regions with a block's bytes as their columns and blocks as their rows, and back. Regions are
// aligned to blocks.
Svga3dRegion SVGA3dFormat_BoxToBytes(uint32_t format, const Svga3dRegion& region);
Svga3dRegion SVGA3dFormat_BoxFromBytes(uint32_t format, const Svga3dRegion& bytes);
// The region of the same bytes in an image of another format.
Svga3dRegion SVGA3dFormat_ConvertBox(uint32_t fromFormat, const Svga3dRegion& region,
                                     uint32_t toFormat);

// The bits of a pixel in 2D drawing: 32, 16, or 8 for all that isn't drawn on.
uint32_t SVGA3dFormat_GetRasterDepth(uint32_t format);
