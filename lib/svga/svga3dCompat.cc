/*
 * Decides which formats and surfaces can take each other's place in copies, views, conversions and
 * 2D drawing. Most answers come from comparing two rows of svga3dFormatTable: HaveSameLayout asks
 * whether the bits lie in the same places, AreLike also asks whether they mean the same, and the
 * public functions add exceptions by flag. The surface functions put dimension and surface flags
 * on top of the format rules. There is no state that changes, so calls need no order. A number
 * that is no format is either refused or read as row 0.
 */
#include "lib/svga/svga3dCompat.h"

#include <algorithm>
#include <initializer_list>

#include "lib/svga/svga3dBlt.h"
#include "lib/svga/svga3dLimits.h"
#include "lib/svga/svga3dSurface.h"

namespace {

// How bits are read as numbers. A format with none of these flags is like no format but itself.
constexpr uint32_t kNumberFlags = SVGA3D_FMT_FLOAT | SVGA3D_FMT_SIGNED | SVGA3D_FMT_UNSIGNED;
constexpr uint32_t kPlaneFlags =
    SVGA3D_FMT_PLANAR | SVGA3D_FMT_TWO_PLANES | SVGA3D_FMT_THREE_PLANES;
constexpr uint32_t kVideoFlags = SVGA3D_FMT_YUV | SVGA3D_FMT_MIXED | SVGA3D_FMT_CX;

constexpr bool IsBetween(uint32_t format, uint32_t first, uint32_t last) {
    return first <= format && format <= last;
}

// Depth and stencil of one layout, by the names of their parts.
constexpr bool IsDepth32Stencil(uint32_t format) {
    // Takes all numbers from the first to the last, so no unrelated format may be numbered between
    // them.
    return IsBetween(format, SVGA3D_R32G8X24_TYPELESS, SVGA3D_X32_G8X24_UINT);
}
constexpr bool IsDepth24Stencil(uint32_t format) {
    return IsBetween(format, SVGA3D_R24G8_TYPELESS, SVGA3D_X24_G8_UINT);
}

constexpr bool HaveSameLayout(const Svga3dFormatInfo& a, const Svga3dFormatInfo& b) {
    if (a.block != b.block || a.bytesPerBlock != b.bytesPerBlock ||
        a.pitchBytesPerBlock != b.pitchBytesPerBlock)
        return false;
    // The parts of a depth and stencil format may list different channels although they share
    // their bits, so for these two groups the group decides instead of the channels.
    return (a.bitDepth == b.bitDepth && a.bitOffset == b.bitOffset) ||
           (IsDepth32Stencil(a.id) && IsDepth32Stencil(b.id)) ||
           (IsDepth24Stencil(a.id) && IsDepth24Stencil(b.id));
}

constexpr bool AreLike(const Svga3dFormatInfo& a, const Svga3dFormatInfo& b) {
    constexpr uint32_t kUnlike = SVGA3D_FMT_BUFFER | SVGA3D_FMT_COMPRESSED | SVGA3D_FMT_TYPELESS |
                                 SVGA3D_FMT_BUMP | kPlaneFlags | kVideoFlags;
    // Has to come first: formats with a flag of kUnlike are still like themselves.
    if (a.id == b.id)
        return true;
    // Flags may differ in NORMALIZED alone, so sRGB, another sign or a missing alpha channel set
    // formats apart. As all other flags are equal by then, testing kUnlike on a covers b too.
    return ((a.flags ^ b.flags) & ~SVGA3D_FMT_NORMALIZED) == 0 && a.flags & kNumberFlags &&
           b.flags & kNumberFlags && !(a.flags & kUnlike) && HaveSameLayout(a, b);
}

// The formats of 2D drawing that each format is like. No format is like two of them.
constexpr std::array<uint32_t, kSVGA3dFormats> kRasterKinds = [] {
    std::array<uint32_t, kSVGA3dFormats> kinds = {};
    for (const Svga3dFormatInfo& info : svga3dFormatTable) {
        for (const uint32_t kind :
             {SVGA3D_X8R8G8B8, SVGA3D_A8R8G8B8, SVGA3D_R5G6B5, SVGA3D_X1R5G5B5, SVGA3D_A1R5G5B5,
              SVGA3D_A4R4G4B4, SVGA3D_R8G8B8A8_UNORM}) {
            // Formats without a match keep 0. A second match would replace the first, so a kind
            // added to this list mustn't be like one that is there.
            if (AreLike(info, svga3dFormatTable[kind]))
                kinds[info.id] = kind;
        }
    }
    return kinds;
}();

// A channel that the view has lies in the same bits of the surface.
bool HasChannelsOf(const Svga3dFormatInfo& a, const Svga3dFormatInfo& b) {
    for (const auto channel : {SVGA3D_BLUE, SVGA3D_GREEN, SVGA3D_RED, SVGA3D_ALPHA}) {
        // A channel's index is also its flag's bit: alpha is 3, and its flag is 1 << 3. Just b's
        // channels are compared, so a may have more of them.
        if (b.flags >> channel & 1 && (a.bitDepth[channel] != b.bitDepth[channel] ||
                                       a.bitOffset[channel] != b.bitOffset[channel]))
            return false;
    }
    return true;
}

bool IsIn(uint32_t format, std::initializer_list<uint32_t> formats) {
    return std::ranges::find(formats, format) != formats.end();
}

// Integers and compressed or shared-exponent pixels with blocks of 16, 8 and 4 bytes.
bool IsIntegerFor(uint32_t integer, uint32_t other) {
    // One integer pixel takes the place of a whole block: R32G32B32A32 has 4 * 32 bits, the 16
    // bytes of a BC3 block. The roles are fixed here, so callers have to try both orders.
    return (IsIn(integer, {SVGA3D_R32G32B32A32_UINT, SVGA3D_R32G32B32A32_SINT}) &&
            IsIn(other, {SVGA3D_BC2_UNORM_SRGB, SVGA3D_BC3_UNORM_SRGB, SVGA3D_BC5_SNORM,
                         SVGA3D_BC2_UNORM, SVGA3D_BC3_UNORM, SVGA3D_BC5_UNORM})) ||
           (IsIn(integer, {SVGA3D_R16G16B16A16_UINT, SVGA3D_R16G16B16A16_SINT, SVGA3D_R32G32_UINT,
                           SVGA3D_R32G32_SINT}) &&
            IsIn(other,
                 {SVGA3D_BC1_UNORM_SRGB, SVGA3D_BC4_SNORM, SVGA3D_BC1_UNORM, SVGA3D_BC4_UNORM})) ||
           (IsIn(integer, {SVGA3D_R32_UINT, SVGA3D_R32_SINT}) &&
            other == SVGA3D_R9G9B9E5_SHAREDEXP);
}

enum class NumberClass { Real, Unsigned, Signed };
NumberClass GetNumberClass(const Svga3dFormatInfo& info) {
    // Has to come before the signs, because normalized formats carry a sign flag too: UNORM is
    // Real, UINT is Unsigned.
    if (info.flags & (SVGA3D_FMT_DEPTH | SVGA3D_FMT_NORMALIZED))
        return NumberClass::Real;
    if (info.flags & SVGA3D_FMT_SIGNED)
        return NumberClass::Signed;
    return info.flags & SVGA3D_FMT_UNSIGNED ? NumberClass::Unsigned : NumberClass::Real;
}

bool IsVolume(const Svga3dSurfaceKind& surface) {
    // Either is enough: a surface with the flag is a volume even at depth 1, and one with several
    // slices is a volume even without the flag.
    return surface.flags & SVGA3D_SURFACE_VOLUME || surface.extent.depth > 1;
}

}  // namespace

bool SVGA3dFormat_SameLayout(uint32_t a, uint32_t b) {
    // Numbers that are no format are read as row 0, so two of them have the same layout. A caller
    // for whom that matters has to check the numbers first.
    return HaveSameLayout(SVGA3dFormat_GetInfo(a), SVGA3dFormat_GetInfo(b));
}

bool SVGA3dFormat_IsLike(uint32_t a, uint32_t b) {
    return AreLike(SVGA3dFormat_GetInfo(a), SVGA3dFormat_GetInfo(b));
}

bool SVGA3dFormat_IsBlockCompatible(uint32_t a, uint32_t b) {
    const Svga3dFormatInfo& infoA = SVGA3dFormat_GetInfo(a);
    const Svga3dFormatInfo& infoB = SVGA3dFormat_GetInfo(b);
    // Comes before the test for like formats, so a planar format isn't even compatible with
    // itself.
    if ((infoA.flags | infoB.flags) & SVGA3D_FMT_PLANAR)
        return false;
    if (AreLike(infoA, infoB))
        return true;
    if (infoA.block != infoB.block || infoA.bytesPerBlock != infoB.bytesPerBlock)
        return false;
    // Has to come before the typeless case: BC1_TYPELESS and BC4_TYPELESS both have blocks of 8
    // bytes and would pass there. An uncompressed format has family 0 and so doesn't match a
    // compressed one.
    if ((infoA.flags | infoB.flags) & SVGA3D_FMT_COMPRESSED)
        return SVGA3dFormat_CompressionFamily(a) == SVGA3dFormat_CompressionFamily(b);
    if ((infoA.flags | infoB.flags) & SVGA3D_FMT_TYPELESS)
        return true;
    // NORMALIZED may differ here, but not float, sign or sRGB. The channel test goes one way, so
    // swapping a and b can change the answer.
    return infoA.flags & kNumberFlags && infoB.flags & kNumberFlags &&
           !((infoA.flags ^ infoB.flags) & (kNumberFlags | SVGA3D_FMT_SRGB)) &&
           HasChannelsOf(infoA, infoB);
}

uint32_t SVGA3dFormat_CompressionFamily(uint32_t format) {
    constexpr struct {
        uint32_t flag, typeless;
    } kFamilies[] = {{SVGA3D_FMT_BC1, SVGA3D_BC1_TYPELESS},
                     {SVGA3D_FMT_BC2, SVGA3D_BC2_TYPELESS},
                     {SVGA3D_FMT_BC3, SVGA3D_BC3_TYPELESS},
                     {SVGA3D_FMT_BC4, SVGA3D_BC4_TYPELESS},
                     {SVGA3D_FMT_BC5, SVGA3D_BC5_TYPELESS}};
    // Those of legacy guests are only like themselves.
    if ((SVGA3D_DXT1 <= format && format <= SVGA3D_DXT5) || format == SVGA3D_ATI1 ||
        format == SVGA3D_ATI2)
        return format;
    const uint32_t flags = SVGA3dFormat_GetInfo(format).flags;
    // BC1_UNORM and BC1_UNORM_SRGB share the BC1 flag, so both give BC1_TYPELESS.
    const auto* const found = std::ranges::find_if(
        kFamilies, [flags](const auto& family) { return (flags & family.flag) != 0; });
    return found == std::end(kFamilies) ? 0 : found->typeless;
}

uint32_t SVGA3dFormat_RasterKind(uint32_t format) {
    return format < kSVGA3dFormats ? kRasterKinds[format] : 0;
}

bool SVGA3dFormat_IsRaster(uint32_t format) {
    const uint32_t kind = SVGA3dFormat_RasterKind(format);
    // Depends on the numbering: 0 lies below this range, A4R4G4B4 and R8G8B8A8_UNORM above it.
    return SVGA3D_X8R8G8B8 <= kind && kind <= SVGA3D_A1R5G5B5;
}

bool SVGA3dFormat_IsRasterWithAlpha(uint32_t format) {
    const uint32_t kind = SVGA3dFormat_RasterKind(format);
    return kind == SVGA3D_A8R8G8B8 || kind == SVGA3D_A1R5G5B5;
}

bool SVGA3dFormat_Is16Bit(uint32_t format) {
    const uint32_t kind = SVGA3dFormat_RasterKind(format);
    // Unlike the raster range, this one includes A4R4G4B4, so a 16-bit format needn't be a raster
    // format.
    return SVGA3D_R5G6B5 <= kind && kind <= SVGA3D_A4R4G4B4;
}

uint32_t SVGA3dFormat_RasterConvDepth(uint32_t format) {
    switch (SVGA3dFormat_RasterKind(format)) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_A8R8G8B8:
            return 32;
        case SVGA3D_R5G6B5:
            return 16;
        // Besides the two kinds with 5 bits per color, all that isn't a raster format ends here,
        // so the result has a meaning just for formats that pass SVGA3dFormat_IsRaster.
        default:
            return 15;
    }
}

uint32_t SVGA3dFormat_TypelessToTyped(uint32_t format, SVGA3dTypelessUse use) {
    const bool isTypeless = (SVGA3dFormat_GetInfo(format).flags & SVGA3D_FMT_TYPELESS) != 0;
    // SVGA3dFormat_Become can replace typed formats too, so they have to be kept away from it. For
    // depth, R32_TYPELESS gives D32_FLOAT.
    return isTypeless ? SVGA3dFormat_Become(format, use) : format;
}

bool SVGA3dFormat_IsCrossClassPair(uint32_t a, uint32_t b) {
    return IsIntegerFor(a, b) || IsIntegerFor(b, a);
}

bool SVGA3dFormat_SameClass(uint32_t a, uint32_t b) {
    constexpr uint32_t kClassFlags = SVGA3D_FMT_COLOR | SVGA3D_FMT_DEPTH | SVGA3D_FMT_BUMP;
    const Svga3dFormatInfo& infoA = SVGA3dFormat_GetInfo(a);
    const Svga3dFormatInfo& infoB = SVGA3dFormat_GetInfo(b);
    if (!SVGA3dBlt_CanConvert(a, b))
        return false;
    // A typeless format has no class of its own, so being convertible is enough.
    if ((infoA.flags | infoB.flags) & SVGA3D_FMT_TYPELESS)
        return true;
    // UNORM and FLOAT colors are both Real and match; UNORM and UINT don't.
    return !((infoA.flags ^ infoB.flags) & kClassFlags) &&
           GetNumberClass(infoA) == GetNumberClass(infoB);
}

bool SVGA3dFormat_CanView(const SVGA3dFormatSupport& support, uint32_t surfaceFormat,
                          uint32_t viewFormat) {
    // Views choose how bits are read, so these may differ.
    constexpr uint32_t kViewFlags = SVGA3D_FMT_SRGB | SVGA3D_FMT_COLOR | SVGA3D_FMT_BUMP;
    // The checks for validity also guard the bitset tests and the direct table lookups that
    // follow.
    if (!SVGA3dFormat_IsValid(surfaceFormat) || !SVGA3dFormat_IsValid(viewFormat) ||
        !support.supported.test(surfaceFormat) || !support.supported.test(viewFormat) ||
        viewFormat == SVGA3D_P8 || viewFormat == SVGA3D_BUFFER)
        return false;
    // Plain bytes have no channels to compare with the view's, so its use for vertices decides
    // instead.
    if (surfaceFormat == SVGA3D_BUFFER)
        return support.vertexBuffer.test(viewFormat);
    const Svga3dFormatInfo& surface = svga3dFormatTable[surfaceFormat];
    const Svga3dFormatInfo& view = svga3dFormatTable[viewFormat];
    if (view.flags & SVGA3D_FMT_TYPELESS || !HaveSameLayout(surface, view))
        return false;
    const uint32_t difference = surface.flags ^ view.flags;
    // UNORM seen as UNORM_SRGB differs in SRGB alone and passes. UNORM seen as UINT differs in
    // NORMALIZED and goes on to the next test, which a typed surface fails.
    if (!(difference & ~kViewFlags))
        return true;
    // A typeless surface leaves the kind of number open, but not the compression family:
    // BC1_TYPELESS can be BC1_UNORM, not BC4_UNORM.
    return surface.flags & SVGA3D_FMT_TYPELESS && !(difference & SVGA3D_FMT_BC_FAMILY) &&
           !(view.flags & kVideoFlags);
}

bool SVGA3dSurface_SameDimension(const Svga3dSurfaceKind& a, const Svga3dSurfaceKind& b) {
    enum class Dimension { Buffer, Volume, Line, Plane };
    const auto get = [](const Svga3dSurfaceKind& surface) {
        // The order decides between overlapping cases: a buffer is one whatever its flags and
        // extent, and a 1D surface with several slices is a volume.
        if (surface.format == SVGA3D_BUFFER)
            return Dimension::Buffer;
        if (IsVolume(surface))
            return Dimension::Volume;
        return surface.flags & SVGA3D_SURFACE_1D ? Dimension::Line : Dimension::Plane;
    };
    return get(a) == get(b);
}

bool SVGA3dSurface_CanCopyCrossClass(const Svga3dSurfaceKind& a, const Svga3dSurfaceKind& b) {
    // Generated mipmaps on either side rule the copy out.
    return SVGA3dFormat_IsCrossClassPair(a.format, b.format) &&
           !((a.flags | b.flags) & SVGA3D_SURFACE_AUTOGENMIPMAPS) &&
           SVGA3dSurface_SameDimension(a, b);
}

bool SVGA3dSurface_CanCopy(const Svga3dSurfaceKind& a, const Svga3dSurfaceKind& b) {
    constexpr uint32_t kOnlyToItself = kPlaneFlags | SVGA3D_FMT_BUMP | kVideoFlags;
    if ((a.flags | b.flags) & SVGA3D_SURFACE_AUTOGENMIPMAPS || !SVGA3dSurface_SameDimension(a, b))
        return false;
    // Planar, video and bump formats can be copied to their own format, so this has to come before
    // kOnlyToItself is tested.
    if (a.format == b.format)
        return true;
    const Svga3dFormatInfo& infoA = SVGA3dFormat_GetInfo(a.format);
    const Svga3dFormatInfo& infoB = SVGA3dFormat_GetInfo(b.format);
    // Just bytes are moved, so sign, sRGB and typeless may differ as long as the bits lie alike:
    // R8G8B8A8_TYPELESS goes to R8G8B8A8_UNORM.
    return a.format != SVGA3D_BUFFER && b.format != SVGA3D_BUFFER && HaveSameLayout(infoA, infoB) &&
           !((infoA.flags ^ infoB.flags) & SVGA3D_FMT_BC_FAMILY) &&
           !((infoA.flags | infoB.flags) & kOnlyToItself);
}

bool SVGA3dSurface_CanConvertThrough(const Svga3dSurfaceKind& source,
                                     const Svga3dSurfaceKind& destination, uint32_t intermediate) {
    const auto canTake = [intermediate](uint32_t format) {
        // Each end has to be the intermediate format itself or a typeless one that could hold it.
        return SVGA3dFormat_IsValid(format) && format != SVGA3D_BUFFER &&
               (format == intermediate || svga3dFormatTable[format].flags & SVGA3D_FMT_TYPELESS);
    };
    if (!SVGA3dFormat_IsValid(intermediate) || intermediate == SVGA3D_BUFFER ||
        svga3dFormatTable[intermediate].flags & SVGA3D_FMT_TYPELESS || !canTake(source.format) ||
        !canTake(destination.format))
        return false;
    // Copies of both ends with nothing but the format replaced. Flags stay, so generated mipmaps
    // on either end still refuse the conversion.
    Svga3dSurfaceKind fromSource = source, toDestination = destination;
    fromSource.format = intermediate;
    toDestination.format = intermediate;
    return SVGA3dSurface_CanCopy(source, fromSource) &&
           SVGA3dSurface_CanCopy(toDestination, destination);
}
