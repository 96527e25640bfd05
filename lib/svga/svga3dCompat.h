// Which formats and surfaces go together: for copies, views and conversions.
//
// All rules follow from svga3dFormatTable. Formats are numbers from 0 to 144.
#pragma once

#include <cstdint>

#include "lib/svga/svga3dFormat.h"

struct SVGA3dFormatSupport;  // lib/svga/svga3dLimits.h

// The same blocks with the same channels in the same bits. Depth with stencil has the layout of its
// typeless and single-channel forms.
bool SVGA3dFormat_SameLayout(uint32_t a, uint32_t b);
// The same layout and the same kind of numbers: pixels can be taken over bit by bit.
bool SVGA3dFormat_IsLike(uint32_t a, uint32_t b);
// Blocks can be taken over bit by bit, with typeless formats too and within a compression family.
bool SVGA3dFormat_IsBlockCompatible(uint32_t a, uint32_t b);
// One format for all compressed formats that can be copied to each other; 0 if not compressed.
uint32_t SVGA3dFormat_CompressionFamily(uint32_t format);

// Formats that 2D drawing knows. The kind is the one of SVGA3D_X8R8G8B8, A8R8G8B8, R5G6B5,
// X1R5G5B5, A1R5G5B5, A4R4G4B4 and R8G8B8A8_UNORM that a format is like, or 0; the last two aren't
// raster formats.
uint32_t SVGA3dFormat_RasterKind(uint32_t format);
bool SVGA3dFormat_IsRaster(uint32_t format);
bool SVGA3dFormat_IsRasterWithAlpha(uint32_t format);
bool SVGA3dFormat_Is16Bit(uint32_t format);
uint32_t SVGA3dFormat_RasterConvDepth(uint32_t format);  // 32, 16 or 15

// The format that a typeless one stands for. Others stand for themselves.
uint32_t SVGA3dFormat_TypelessToTyped(uint32_t format, SVGA3dTypelessUse use);

// An integer format and a compressed or shared-exponent one with blocks of the same size.
bool SVGA3dFormat_IsCrossClassPair(uint32_t a, uint32_t b);
// Whether pixels can be converted between formats for the same kind of data.
bool SVGA3dFormat_SameClass(uint32_t a, uint32_t b);

// Whether a surface of one format can be seen as another.
bool SVGA3dFormat_CanView(const SVGA3dFormatSupport& support, uint32_t surfaceFormat,
                          uint32_t viewFormat);

struct Svga3dSurfaceKind {
    uint64_t flags;  // SVGA3dSurfaceFlags
    uint32_t format;
    Svga3dExtent extent;
};

bool SVGA3dSurface_SameDimension(const Svga3dSurfaceKind& a, const Svga3dSurfaceKind& b);
// Whether bytes can be copied from the one to the other: between equal layouts, and between the
// formats of a cross-class pair.
bool SVGA3dSurface_CanCopy(const Svga3dSurfaceKind& a, const Svga3dSurfaceKind& b);
bool SVGA3dSurface_CanCopyCrossClass(const Svga3dSurfaceKind& a, const Svga3dSurfaceKind& b);
// Whether a copy can go by way of a third format.
bool SVGA3dSurface_CanConvertThrough(const Svga3dSurfaceKind& source,
                                     const Svga3dSurfaceKind& destination, uint32_t intermediate);
