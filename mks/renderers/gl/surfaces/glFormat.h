// How OpenGL stores the guest's surface formats.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/host/vmgl.h"

// Copies between formats of one class keep the bits.
enum class GLCopyClass : uint8_t {
    BITS_8,
    BITS_16,
    BITS_24,
    BITS_32,
    DEPTH_64,
    BITS_64,
    BITS_96,
    BITS_128,
    BC1,
    BC2,
    BC3,
    BC4,
    BC5,
};

// What the channels hold.
enum GLChannelBits : uint16_t {
    GL_CHANNEL_NORMALIZED = 0x1,
    GL_CHANNEL_FLOAT32 = 0x2,
    GL_CHANNEL_FLOAT16 = 0x4,
    GL_CHANNEL_PACKED_FLOAT = 0x8,
    GL_CHANNEL_INTEGER = 0x10,
    GL_CHANNEL_SIGNED = 0x20,
    GL_CHANNEL_BUMP = 0x40,  // signed and unsigned mixed
    GL_CHANNEL_DEPTH = 0x80,
    GL_CHANNEL_COMPRESSED = 0x100,
    GL_CHANNEL_OTHER = 0x200,  // nothing that GL knows, such as YUV
};

using GLSwizzle = std::array<GLint, 4>;

struct GLFormatInfo {
    uint32_t svgaFormat;
    bool needsConversion;  // texels are rearranged between the guest's memory and GL
    bool srgbStorage;      // stored as sRGB, though the format isn't: views can choose
    GLenum pixelFormat;    // of transfers
    GLenum pixelType;
    GLenum internalFormat;
    const GLSwizzle* swizzle;            // of channels that GL's format hasn't; null for none
    std::array<uint8_t, 4> channelBits;  // red, green, blue, alpha; or depth, stencil
    GLCopyClass copyClass;
    uint16_t channelClass;  // GLChannelBits

    bool IsDepth() const {
        return pixelFormat == GL_DEPTH_COMPONENT || pixelFormat == GL_DEPTH_STENCIL;
    }
    bool HasStencil() const { return pixelFormat == GL_DEPTH_STENCIL; }
    bool IsInteger() const { return (channelClass & GL_CHANNEL_INTEGER) != 0; }
    bool IsSigned() const { return (channelClass & GL_CHANNEL_SIGNED) != 0; }
};

// How the caller uses the surface.
enum class GLFormatUse {
    Plain,
    DepthStencil,  // typeless formats become depth formats
    BufferView,
    Shared,
};

// `allowsSRGBStorage` is false for multisampled surfaces. The format is a valid one: the device
// has checked it.
GLFormatInfo GLManagerUtil_GetFormatInfo(uint32_t format, GLFormatUse use, bool allowsSRGBStorage);

// The format of the stored texels, of which the guest's typeless and rare formats are variants.
uint32_t GLSurface_StoredFormat(uint32_t format, GLFormatUse use);

// The format to make a render target view with: before GL 4.4, signed normalized formats can't be
// drawn to, so they are stored as integers, and the shaders convert.
struct GLViewFormat {
    uint32_t format;
    bool isSubstituted;
};
GLViewFormat GLManagerUtil_SubstituteViewFormat(uint32_t format);

bool GLFormat_IsSRGB(uint32_t format);
bool GLFormat_IsDepth(uint32_t format);  // formats that can be bound as depth buffers
bool GLFormat_IsCompressed(uint32_t format);
// Two pixels side by side share colours, and GL keeps them so. It has the last pair of a row whole,
// at odd widths, too.
bool GLFormat_HasPairs(uint32_t format);
