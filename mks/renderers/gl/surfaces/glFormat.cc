/*
 * Tells how GL stores and transfers each guest format. A table built at compile time has a row for
 * each format, and GLManagerUtil_GetFormatInfo copies a row and adapts it to what the driver can
 * do and what the texture is for. Other functions choose a different guest format for storage or
 * for a view, or answer questions from the format's flags. Nothing is kept here, but answers
 * depend on glManager, so its capabilities must be known first, and the same format can give
 * different answers for different uses.
 */
#include "mks/renderers/gl/surfaces/glFormat.h"

#include <algorithm>

#include "lib/panic/panic.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/glManager.h"

namespace {

// Each name spells what red, green, blue and alpha are read from, with 0 and 1 as constants: kRRRG
// takes red for the three colors and green for alpha. They are at namespace scope because the
// table holds pointers to them.
constexpr GLSwizzle kRGB1 = {GL_RED, GL_GREEN, GL_BLUE, GL_ONE};
constexpr GLSwizzle kRRR1 = {GL_RED, GL_RED, GL_RED, GL_ONE};
constexpr GLSwizzle kRRRG = {GL_RED, GL_RED, GL_RED, GL_GREEN};
constexpr GLSwizzle kR001 = {GL_RED, GL_ZERO, GL_ZERO, GL_ONE};
constexpr GLSwizzle kRG01 = {GL_RED, GL_GREEN, GL_ZERO, GL_ONE};
constexpr GLSwizzle kRG11 = {GL_RED, GL_GREEN, GL_ONE, GL_ONE};
constexpr GLSwizzle kR111 = {GL_RED, GL_ONE, GL_ONE, GL_ONE};
constexpr GLSwizzle kGR11 = {GL_GREEN, GL_RED, GL_ONE, GL_ONE};
constexpr GLSwizzle k000R = {GL_ZERO, GL_ZERO, GL_ZERO, GL_RED};

// The rows come from glFormat.inc through GL_FORMAT. The short names in this lambda are the words
// those rows are written in, so they must be declared before the include.
constexpr std::array<GLFormatInfo, kSVGA3dFormats> kFormats = [] {
    using enum GLCopyClass;
    constexpr bool SAME = false, CONVERT = true;
    constexpr const GLSwizzle* NONE = nullptr;
    // Channel classes are bits that combine: SNORM is UNORM with the signed bit, and BC_SNORM adds
    // that bit to BC. So one property can be tested whatever the others are.
    constexpr uint16_t UNORM = GL_CHANNEL_NORMALIZED, FLOAT = GL_CHANNEL_FLOAT32;
    constexpr uint16_t HALF = GL_CHANNEL_FLOAT16, PACKED_FLOAT = GL_CHANNEL_PACKED_FLOAT;
    constexpr uint16_t UINT = GL_CHANNEL_INTEGER, SINT = UINT | GL_CHANNEL_SIGNED;
    constexpr uint16_t SNORM = UNORM | GL_CHANNEL_SIGNED, BUMP = GL_CHANNEL_BUMP;
    constexpr uint16_t BUMP_UNORM = BUMP | UNORM, DEPTH = GL_CHANNEL_DEPTH;
    constexpr uint16_t BC = GL_CHANNEL_COMPRESSED | UNORM, BC_SNORM = BC | GL_CHANNEL_SIGNED;
    constexpr uint16_t OTHER = GL_CHANNEL_OTHER;
    constexpr const GLSwizzle *SWIZZLE_RGB1 = &kRGB1, *SWIZZLE_RRR1 = &kRRR1,
                              *SWIZZLE_RRRG = &kRRRG, *SWIZZLE_R001 = &kR001,
                              *SWIZZLE_RG01 = &kRG01, *SWIZZLE_RG11 = &kRG11,
                              *SWIZZLE_R111 = &kR111, *SWIZZLE_GR11 = &kGR11,
                              *SWIZZLE_000R = &k000R;
    return std::array<GLFormatInfo, kSVGA3dFormats>{{
#define GL_FORMAT(format, convert, pixelFormat, pixelType, internalFormat, channels, r, g, b, a, \
                  copyClass, channelClass)                                                       \
    {format,         convert,  false,        pixelFormat, pixelType,                             \
     internalFormat, channels, {r, g, b, a}, copyClass,   channelClass},
#include "mks/renderers/gl/surfaces/glFormat.inc"
#undef GL_FORMAT
    }};
}();

// The table is indexed by format number, so each row must stand at its own. A row left out shifts
// those after it, and the zeros that fill the end of the array fail here too.
constexpr bool RowsAreInOrder() {
    for (uint32_t i = 0; i < kFormats.size(); i++) {
        if (kFormats[i].svgaFormat != i) {
            return false;
        }
    }
    return true;
}
static_assert(RowsAreInOrder());

// Turns a color row into a depth row, with all bits in the first channel. The pixel type and copy
// class stay as they were, so a caller that needs others must set them.
void MakeDepth(GLFormatInfo* info, GLenum internalFormat, uint8_t bits) {
    info->pixelFormat = GL_DEPTH_COMPONENT;
    info->internalFormat = internalFormat;
    info->swizzle = nullptr;
    info->channelClass = GL_CHANNEL_DEPTH;
    info->channelBits = {bits, 0, 0, 0};
}

// GL reads few formats from buffers. Shaders make the others of these: see glslTexture.h.
GLenum GetBufferFormat(GLenum internalFormat) {
    switch (internalFormat) {
        case GL_RGB10_A2:
        case GL_RGB10_A2UI:
        case GL_R11F_G11F_B10F:
            // Packed formats come as one 32-bit integer, from which the shader takes the fields by
            // their bits.
            return GL_R32UI;
        case GL_SRGB8_ALPHA8:
        case GL_RGBA8_SNORM:
            // Same channels and sizes, but plain unsigned numbers. A signed byte of -127 is stored
            // as 0x81 and arrives as 129/255, from which the shader can get the byte back.
            return GL_RGBA8;
        case GL_RG8_SNORM:
            return GL_RG8;
        case GL_R8_SNORM:
            return GL_R8;
        case GL_RGBA16_SNORM:
            return GL_RGBA16;
        case GL_RG16_SNORM:
            return GL_RG16;
        case GL_R16_SNORM:
            return GL_R16;
        default:
            return internalFormat;
    }
}

}  // namespace

GLFormatInfo GLManagerUtil_GetFormatInfo(uint32_t format, GLFormatUse use, bool allowsSRGBStorage) {
    // The format is an index into the table, so it must be checked before the next line.
    VERIFY(SVGA3dFormat_IsValid(format) && format != SVGA3D_FORMAT_DEAD1);
    // A copy, so the changes below hold for this answer only.
    GLFormatInfo info = kFormats[format];
    switch (format) {
        case SVGA3D_A8R8G8B8:
            if (use == GLFormatUse::Shared && !vmGL_ARB_texture_storage.present) {
                info.internalFormat = GL_RGBA;
                break;
            }
            [[fallthrough]];
        case SVGA3D_X8R8G8B8:
        case SVGA3D_B8G8R8A8_TYPELESS:
        case SVGA3D_B8G8R8X8_TYPELESS:
            // Here sRGB storage is used for formats that aren't sRGB themselves. srgbStorage
            // records that, and the caller can rule it out with allowsSRGBStorage.
            if (glManager.srgbDecode && allowsSRGBStorage && !glManager.isAMD) {
                info.internalFormat = GL_SRGB8_ALPHA8;
                info.srgbStorage = true;
            }
            break;
        case SVGA3D_R5G6B5:
        case SVGA3D_B5G6R5_UNORM:
            // GL then takes the guest's 16-bit pixels as they are, 5 + 6 + 5 bits, without
            // conversion. Otherwise GLSurface_StoredFormat has them stored as X8R8G8B8.
            if (glManager.es2Compatibility) {
                info.needsConversion = false;
                info.pixelFormat = GL_RGB;
                info.pixelType = GL_UNSIGNED_SHORT_5_6_5;
                info.internalFormat = GL_RGB565;
                info.copyClass = GLCopyClass::BITS_16;
                info.channelBits = {5, 6, 5, 0};
            }
            break;
        case SVGA3D_Z_D24X8:
            if (!glManager.dx10_1) {
                MakeDepth(&info, GL_DEPTH_COMPONENT24, 24);
                // MakeDepth leaves the pixel type and copy class alone, so both are set here to go
                // with 24 bits.
                info.pixelType = GL_UNSIGNED_INT;
                info.copyClass = GLCopyClass::BITS_24;
            }
            break;
        case SVGA3D_R8G8B8A8_UNORM_SRGB:
        case SVGA3D_B8G8R8A8_UNORM_SRGB:
        case SVGA3D_B8G8R8X8_UNORM_SRGB:
            if (glManager.srgbDecode) {
                info.internalFormat = GL_SRGB8_ALPHA8;
            }
            break;
        case SVGA3D_R32_TYPELESS:
            // A typeless format is depth only when used so. For other uses the color row stands.
            if (use == GLFormatUse::DepthStencil) {
                MakeDepth(&info, GL_DEPTH_COMPONENT32F, 32);
            }
            break;
        case SVGA3D_R16_TYPELESS:
            if (use == GLFormatUse::DepthStencil) {
                MakeDepth(&info, GL_DEPTH_COMPONENT16, 16);
            }
            break;
        default:
            break;
    }
    // Comes last, as it translates the format chosen above: A8R8G8B8 that was given sRGB storage
    // ends as GL_RGBA8 in a buffer view.
    if (use == GLFormatUse::BufferView) {
        info.internalFormat = GetBufferFormat(info.internalFormat);
    }
    return info;
}

// Gives the guest format that the texels are really kept in. R5G6B5 is widened where GL can't hold
// it, by the same test as in GLManagerUtil_GetFormatInfo, so the two must change together. Other
// formats go through SVGA3dFormat_Become, which is told whether the use is depth or color.
uint32_t GLSurface_StoredFormat(uint32_t format, GLFormatUse use) {
    if (!glManager.es2Compatibility && (format == SVGA3D_R5G6B5 || format == SVGA3D_B5G6R5_UNORM)) {
        return SVGA3D_X8R8G8B8;
    }
    return SVGA3dFormat_Become(format, use == GLFormatUse::DepthStencil ? SVGA3dTypelessUse::Depth
                                                                        : SVGA3dTypelessUse::Color);
}

// Where GL is older than 4.4, views signed normalized colors as integers with the same bits. The
// second member is true when that was done, so the caller knows that the numbers aren't
// normalized.
GLViewFormat GLManagerUtil_SubstituteViewFormat(uint32_t format) {
    constexpr uint32_t kNormalized = SVGA3D_FMT_COLOR | SVGA3D_FMT_SIGNED | SVGA3D_FMT_NORMALIZED;
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    // All three flags must be set, hence the comparison with the whole mask and not with zero.
    if (glManager.gl44 || (info.flags & kNormalized) != kNormalized ||
        GLFormat_IsCompressed(format)) {
        return {format, false};
    }
    const auto* const integer =
        std::ranges::find_if(svga3dFormatTable, [&](const Svga3dFormatInfo& other) {
            // Flags must match but for the normalized one, and so must the depth and offset of the
            // channels, so the same bits belong to the same channel. If there is no such format,
            // the guest's own is kept.
            return other.flags == (info.flags & ~SVGA3D_FMT_NORMALIZED) &&
                   other.bitDepth == info.bitDepth && other.bitOffset == info.bitOffset;
        });
    return integer == svga3dFormatTable.end() ? GLViewFormat{format, false}
                                              : GLViewFormat{integer->id, true};
}

bool GLFormat_IsSRGB(uint32_t format) {
    return (SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_SRGB) != 0;
}

bool GLFormat_IsDepth(uint32_t format) {
    return (SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_DEPTH) != 0;
}

bool GLFormat_IsCompressed(uint32_t format) {
    return (SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_COMPRESSED) != 0;
}

bool GLFormat_HasPairs(uint32_t format) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    // Both tests are needed: the flag alone would let in YUV formats with other block sizes.
    return info.block == Svga3dExtent{2, 1, 1} && (info.flags & SVGA3D_FMT_YUV);
}
