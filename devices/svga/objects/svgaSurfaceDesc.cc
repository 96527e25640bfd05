// Which surfaces a guest may define.
#include <algorithm>
#include <bit>

#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaShared.h"

namespace {

// Decides from the guest's capabilities, the device's registers and the memory limits whether a
// surface description may be defined. SVGASurface_ValidateDesc copies the entry into a Desc,
// settles id, format and extent, and then runs a chain of checks that stops at the first refusal.
// SVGASurface_CanDefine puts the tighter rules of the legacy definition on top.
// SVGASurface_NormalizeDesc fills in what a caller says is missing, so it has to run before the
// validation. The checks read svgaUser.shared and the capability tables, which must be set up by
// then; the functions here keep no state of their own.
constexpr uint32_t kMaxArraySize = 512;
constexpr uint32_t kCubeFaces = 6;
constexpr uint32_t kMaxLegacyId = 0x7FFF;
constexpr uint32_t kMaxPattern = 2;
constexpr uint32_t kMaxQuality = 1;
constexpr uint32_t kMaxAutogenFilter = 3;
constexpr uint32_t kConstantBufferUnit = 16;  // bytes

using F = SVGA3dSurfaceFlags;
// Bit 9 is refused for buffers and for guests without 3D; the texture checks don't look at it.
constexpr uint64_t kDead2 = 1 << 9;
constexpr uint64_t kStaging = F::SVGA3D_SURFACE_STAGING_UPLOAD | F::SVGA3D_SURFACE_STAGING_DOWNLOAD;
constexpr uint64_t kTargets =
    F::SVGA3D_SURFACE_BIND_RENDER_TARGET | F::SVGA3D_SURFACE_BIND_DEPTH_STENCIL;

// Only for a guest with 3D.
constexpr uint64_t kNeeds3D =
    F::SVGA3D_SURFACE_CUBEMAP | kDead2 | F::SVGA3D_SURFACE_AUTOGENMIPMAPS |
    F::SVGA3D_SURFACE_VOLUME | F::SVGA3D_SURFACE_1D | F::SVGA3D_SURFACE_BIND_VERTEX_BUFFER |
    F::SVGA3D_SURFACE_BIND_INDEX_BUFFER | F::SVGA3D_SURFACE_BIND_CONSTANT_BUFFER |
    F::SVGA3D_SURFACE_BIND_DEPTH_STENCIL | F::SVGA3D_SURFACE_BIND_STREAM_OUTPUT |
    F::SVGA3D_SURFACE_TRANSFER_FROM_BUFFER | F::SVGA3D_SURFACE_VADECODE |
    F::SVGA3D_SURFACE_MULTISAMPLE | F::SVGA3D_SURFACE_BIND_UAVIEW |
    F::SVGA3D_SURFACE_TRANSFER_TO_BUFFER;
// Pins the bits, so that a flag added to or lost from the list stops the build. The value needs 35
// bits, so masks and flags must stay 64 bits wide.
static_assert(kNeeds3D == 0x7C6748601);

// Part of kNotLegacy too, so the legacy definition refuses these even when the device has
// SVGA_CAP_DX.
constexpr uint64_t kNeedsDX = F::SVGA3D_SURFACE_BIND_STREAM_OUTPUT | kStaging |
                              F::SVGA3D_SURFACE_TRANSFER_FROM_BUFFER |
                              F::SVGA3D_SURFACE_TRANSFER_TO_BUFFER;

// Tested only by SVGASurface_CanDefine; the general validation lets these flags through to their
// own checks.
constexpr uint64_t kNotLegacy = F::SVGA3D_SURFACE_MOB_PITCH | F::SVGA3D_SURFACE_SCREENTARGET |
                                F::SVGA3D_SURFACE_ALIGN16 | F::SVGA3D_SURFACE_BIND_CONSTANT_BUFFER |
                                F::SVGA3D_SURFACE_HINT_INDIRECT_UPDATE |
                                F::SVGA3D_SURFACE_VADECODE | F::SVGA3D_SURFACE_MULTISAMPLE |
                                F::SVGA3D_SURFACE_BIND_UAVIEW | kNeedsDX;
static_assert(kNotLegacy == 0x7FC431000);

// What excludes a use of a surface.
constexpr uint64_t kNotVolume = F::SVGA3D_SURFACE_CUBEMAP | F::SVGA3D_SURFACE_1D |
                                F::SVGA3D_SURFACE_ARRAY | F::SVGA3D_SURFACE_BIND_DEPTH_STENCIL;
// Volume and array flags are in here, so CheckVolume then holds a buffer to depth 1 and CheckArray
// to one element.
constexpr uint64_t kNotBuffer = F::SVGA3D_SURFACE_CUBEMAP | kDead2 |
                                F::SVGA3D_SURFACE_AUTOGENMIPMAPS | F::SVGA3D_SURFACE_MOB_PITCH |
                                F::SVGA3D_SURFACE_VOLUME | F::SVGA3D_SURFACE_1D |
                                F::SVGA3D_SURFACE_ARRAY | F::SVGA3D_SURFACE_MULTISAMPLE;
// Uses that belong to SVGA3D_BUFFER. The transfer to a buffer isn't among them, so a texture may
// have that flag.
constexpr uint64_t kNotTexture =
    F::SVGA3D_SURFACE_BIND_VERTEX_BUFFER | F::SVGA3D_SURFACE_BIND_INDEX_BUFFER |
    F::SVGA3D_SURFACE_BIND_CONSTANT_BUFFER | F::SVGA3D_SURFACE_BIND_STREAM_OUTPUT |
    F::SVGA3D_SURFACE_TRANSFER_FROM_BUFFER;
// Leaves the shader resource, render target and depth bindings, one of which CheckSamples asks
// for.
constexpr uint64_t kNotMultisample =
    F::SVGA3D_SURFACE_CUBEMAP | F::SVGA3D_SURFACE_AUTOGENMIPMAPS | F::SVGA3D_SURFACE_MOB_PITCH |
    F::SVGA3D_SURFACE_VOLUME | F::SVGA3D_SURFACE_SCREENTARGET | F::SVGA3D_SURFACE_1D |
    F::SVGA3D_SURFACE_TRANSFER_FROM_BUFFER | F::SVGA3D_SURFACE_VADECODE |
    F::SVGA3D_SURFACE_BIND_UAVIEW | F::SVGA3D_SURFACE_TRANSFER_TO_BUFFER;
// Render target, shader resource and a pitch of its own aren't listed, so a screen target may have
// them.
constexpr uint64_t kNotScreenTarget =
    F::SVGA3D_SURFACE_CUBEMAP | F::SVGA3D_SURFACE_AUTOGENMIPMAPS | F::SVGA3D_SURFACE_INACTIVE |
    F::SVGA3D_SURFACE_VOLUME | F::SVGA3D_SURFACE_1D | F::SVGA3D_SURFACE_BIND_VERTEX_BUFFER |
    F::SVGA3D_SURFACE_BIND_INDEX_BUFFER | F::SVGA3D_SURFACE_BIND_CONSTANT_BUFFER |
    F::SVGA3D_SURFACE_BIND_DEPTH_STENCIL | F::SVGA3D_SURFACE_BIND_STREAM_OUTPUT | kStaging |
    F::SVGA3D_SURFACE_HINT_INDIRECT_UPDATE | F::SVGA3D_SURFACE_TRANSFER_FROM_BUFFER |
    F::SVGA3D_SURFACE_VADECODE | F::SVGA3D_SURFACE_MULTISAMPLE | F::SVGA3D_SURFACE_BIND_UAVIEW |
    F::SVGA3D_SURFACE_TRANSFER_TO_BUFFER;
static_assert(kNotScreenTarget == 0x7FE74A401);
// A staging surface has no bindings: STAGING_UPLOAD alone passes, with BIND_SHADER_RESOURCE it is
// refused.
constexpr uint64_t kNotStaging =
    kSVGASurfaceBinds | F::SVGA3D_SURFACE_HINT_INDIRECT_UPDATE | F::SVGA3D_SURFACE_AUTOGENMIPMAPS;

// The index isn't checked here, so pass only the SVGA3D_CAP constants.
uint32_t Cap(uint32_t index) { return svga3dGuestCaps.guest.values[index]; }
const SVGA3dFormatSupport& Formats() { return svga3dGuestCaps.formats; }

bool IsOneOf(uint32_t format, std::initializer_list<uint32_t> formats) {
    return std::ranges::find(formats, format) != formats.end();
}

// A description with its flags in one word.
struct Desc : SVGASurfaceEntry {
    // Takes a copy, so all checks of one validation judge the same values, whatever happens to the
    // caller's entry.
    explicit Desc(const SVGASurfaceEntry& entry) : SVGASurfaceEntry(entry), flags(entry.Flags()) {}

    // True for one common bit: Has(kTargets) holds for a render target without depth.
    bool Has(uint64_t anyFlag) const { return (flags & anyFlag) != 0; }
    // True only if all the bits are there: HasBoth(kTargets) needs render target and depth stencil
    // together.
    bool HasBoth(uint64_t bothFlags) const { return (flags & bothFlags) == bothFlags; }

    const uint64_t flags;
};

// One function for each use. True when the surface hasn't that use, or may have it.

bool CheckVolume(const Desc& d) {
    if (!d.Has(SVGA3D_SURFACE_VOLUME)) {
        // Depth without the flag is refused: 8 x 8 x 2 needs SVGA3D_SURFACE_VOLUME.
        return d.extent.depth == 1;
    }
    // Depth isn't looked at, so a volume of depth 1 passes.
    return !d.Has(kNotVolume) && Formats().volume.test(d.format) && d.arraySize == 1 &&
           d.multisampleCount == 0;
}

// A buffer's length is its width, so the height must be 1. The depth needs no test, because
// CheckVolume has already demanded 1 of everything without the volume flag.
bool CheckBuffer(const Desc& d) {
    return !d.Has(kNotBuffer) && d.extent.height == 1 && d.multisampleCount == 0 &&
           !d.HasBoth(kTargets);
}

bool CheckSamples(const Desc& d) {
    if (!d.Has(SVGA3D_SURFACE_MULTISAMPLE)) {
        // Values without the flag are refused rather than ignored, so nothing later has to ask
        // whether they count.
        return d.multisampleCount == 0 && d.multisamplePattern == 0 && d.qualityLevel == 0;
    }
    // Two and four samples are the counts on offer, each with its own capability; 8 is refused
    // whatever the guest's capabilities say.
    const bool isCountOffered = (d.multisampleCount == 2 && Cap(SVGA3D_CAP_MULTISAMPLE_2X) != 0) ||
                                (d.multisampleCount == 4 && Cap(SVGA3D_CAP_MULTISAMPLE_4X) != 0);
    // Zero pattern and zero quality are refused here and large ones by CheckTexture, which leaves
    // patterns 1 and 2 and quality 1.
    return Cap(SVGA3D_CAP_SM41) != 0 && isCountOffered && !d.Has(kNotMultisample) &&
           d.multisamplePattern != 0 && d.qualityLevel != 0 && d.numMipLevels <= 1 &&
           Formats().multisample.test(d.format) &&
           d.Has(SVGA3D_SURFACE_BIND_SHADER_RESOURCE | kTargets);
}

bool CheckTexture(const Desc& d) {
    // The smaller capability bounds both sides: with 8192 for the width and 4096 for the height, a
    // surface 5000 wide is refused.
    uint32_t limit =
        std::min(Cap(SVGA3D_CAP_MAX_TEXTURE_WIDTH), Cap(SVGA3D_CAP_MAX_TEXTURE_HEIGHT));
    // From depth 2 on, the volume's limit holds for width and height as well, not just for the
    // depth.
    if (d.extent.depth > 1) {
        limit = std::min(limit, Cap(SVGA3D_CAP_MAX_VOLUME_EXTENT));
    }
    // The samples are checked from here, so that buffers skip them; CheckBuffer tests their count
    // by itself.
    return std::max({d.extent.width, d.extent.height, d.extent.depth}) <= limit &&
           !d.Has(kNotTexture) && !d.HasBoth(kTargets) && d.multisamplePattern <= kMaxPattern &&
           d.qualityLevel <= kMaxQuality && CheckSamples(d);
}

bool CheckBufferBinds(const Desc& d) {
    const uint64_t binds = d.flags & kSVGASurfaceBinds;
    // A constant buffer has no other binding and is made of whole units: 64 bytes pass, 65 leave a
    // remainder of 1 and are refused.
    if (d.Has(SVGA3D_SURFACE_BIND_CONSTANT_BUFFER) &&
        (binds != SVGA3D_SURFACE_BIND_CONSTANT_BUFFER ||
         d.extent.width % kConstantBufferUnit != 0)) {
        return false;
    }
    // A source of transfers from a buffer may have no binding at all.
    return !d.Has(SVGA3D_SURFACE_TRANSFER_FROM_BUFFER) || binds == 0;
}

// Formats that share colours among pixels.
bool CheckBlocks(const Desc& d) {
    const bool isEvenWidth = d.extent.width % 2 == 0;
    // Two neighbours share a pair of colours, so an odd width would leave half a pair.
    if (IsOneOf(d.format, {SVGA3D_R8G8_B8G8_UNORM, SVGA3D_G8R8_G8B8_UNORM})) {
        return isEvenWidth;
    }
    // Colours are shared by squares of 2 x 2 pixels, so the height must be even too.
    if (IsOneOf(d.format, {SVGA3D_NV12, SVGA3D_YV12})) {
        return isEvenWidth && d.extent.height % 2 == 0 && d.extent.depth == 1;
    }
    return true;
}

// A filter without the flag is refused. With it the description names one level, since the others
// are to be generated, and the filter is 0 to 3.
bool CheckAutogen(const Desc& d) {
    if (!d.Has(SVGA3D_SURFACE_AUTOGENMIPMAPS)) {
        return d.autogenFilter == 0;
    }
    return svgaUser.shared->Has(SVGA_CAP_3D) && Formats().mipGeneration.test(d.format) &&
           d.numMipLevels == 1 && d.extent.depth == 1 && !d.Has(SVGA3D_SURFACE_VOLUME) &&
           d.autogenFilter <= kMaxAutogenFilter;
}

bool CheckCube(const Desc& d) {
    if (!d.Has(SVGA3D_SURFACE_CUBEMAP)) {
        // Several elements without a cube need the DX context capability; CheckArray asks for the
        // flag and the limit.
        return d.arraySize == 1 || Cap(SVGA3D_CAP_DXCONTEXT) != 0;
    }
    // With SM41 there may be several cubes: 12 faces pass and 7 don't. Zero would pass this test,
    // but CheckArray refuses it. The limit of 512 elements leaves 510 faces, or 85 cubes.
    const bool isSizeValid =
        Cap(SVGA3D_CAP_SM41) != 0 ? d.arraySize % kCubeFaces == 0 : d.arraySize == kCubeFaces;
    return Formats().cube.test(d.format) && d.extent.width == d.extent.height &&
           !d.Has(SVGA3D_SURFACE_1D) && d.multisampleCount == 0 && isSizeValid;
}

// Each binding is judged by itself; a surface that asks for neither passes with whatever format it
// has.
bool CheckTargets(const Desc& d) {
    return (!d.Has(SVGA3D_SURFACE_BIND_RENDER_TARGET) ||
            Formats().renderTargetView.test(d.format)) &&
           (!d.Has(SVGA3D_SURFACE_BIND_DEPTH_STENCIL) || Formats().depthStencilView.test(d.format));
}

// More than one element needs the array flag, but the flag with a single element is fine if the
// format allows arrays.
bool CheckArray(const Desc& d) {
    return d.arraySize >= 1 && d.arraySize <= kMaxArraySize &&
           (d.arraySize == 1 || d.Has(SVGA3D_SURFACE_ARRAY)) &&
           (!d.Has(SVGA3D_SURFACE_ARRAY) || Formats().array.test(d.format));
}

// The largest size is read from the registers on each call, so a change there counts for the next
// description.
bool CheckScreenTarget(const Desc& d) {
    const SVGAShared& svga = *svgaUser.shared;
    return !d.Has(SVGA3D_SURFACE_SCREENTARGET) ||
           (svgaUser.gbObjects && Formats().texture2D.test(d.format) && d.numMipLevels == 1 &&
            d.arraySize == 1 && d.extent.depth == 1 && !d.Has(kNotScreenTarget) &&
            d.extent.width <= svga.Get(SVGA_REG_SCREENTARGET_MAX_WIDTH) &&
            d.extent.height <= svga.Get(SVGA_REG_SCREENTARGET_MAX_HEIGHT));
}

bool CheckPitch(const Desc& d) {
    if (!d.Has(SVGA3D_SURFACE_MOB_PITCH)) {
        // A pitch without the flag is refused, not ignored.
        return d.mobPitch == 0;
    }
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(d.format);
    // The pitch describes memory, so a memory object must be named. It has to hold a row: 32
    // pixels of 4 bytes need at least 128. UINT32_MAX stands for a size that can't be used.
    return svgaUser.gbObjects && Formats().texture2D.test(d.format) &&
           !d.Has(SVGA3D_SURFACE_MULTISAMPLE | SVGA3D_SURFACE_CUBEMAP) && d.numMipLevels <= 1 &&
           d.arraySize == 1 && d.extent.depth <= 1 && d.mobid != kSVGA3dNoId && d.mobPitch != 0 &&
           d.mobPitch >= SVGA3dFormat_GetRowPitch(info, d.extent) &&
           SVGA3dFormat_GetImageSize(info, d.extent, d.mobPitch) != UINT32_MAX;
}

// Block compressed and YUV formats are refused, since their blocks span more than one row.
bool Check1D(const Desc& d) {
    return !d.Has(SVGA3D_SURFACE_1D) ||
           (d.extent.height <= 1 && d.multisampleCount == 0 &&
            (SVGA3dFormat_GetInfo(d.format).flags & (SVGA3D_FMT_COMPRESSED | SVGA3D_FMT_YUV)) == 0);
}

bool CheckOffered(const Desc& d) {
    // Nobody decodes video.
    return !d.Has(SVGA3D_SURFACE_VADECODE) && (!d.Has(kStaging) || !d.Has(kNotStaging)) &&
           (!d.Has(kNeedsDX) || svgaUser.shared->Has(SVGA_CAP_DX)) &&
           (!d.Has(kNeeds3D) || Cap(SVGA3D_CAP_3D) != 0);
}

// A full chain halves the longest side down to 1: for 32 x 16 bit_width(32) is 6, so 6 levels pass
// and 7 don't.
bool CheckMipLevels(const Desc& d) {
    const uint32_t longest = std::max({d.extent.width, d.extent.height, d.extent.depth});
    return d.numMipLevels >= 1 &&
           d.numMipLevels <=
               std::min(static_cast<uint32_t>(std::bit_width(longest)), kSVGAMaxMipLevels) &&
           (d.numMipLevels == 1 || Formats().texture.test(d.format));
}

// Shared by CheckSize and SVGASurface_CanDefine, so that both count a surface alike. The guest's
// pitch is left out, as it concerns only the memory behind the surface.
uint32_t GetHostBytes(const Desc& d) {
    return SVGA3dSurface_GetSizeForFlags(d.format, d.flags, d.extent, d.numMipLevels, d.arraySize,
                                         d.multisampleCount);
}

// Two sizes count: that of the guest's memory, with its pitch, must be representable, and the
// renderer's must keep to both limits.
bool CheckSize(const Desc& d) {
    const uint32_t hostBytes = GetHostBytes(d);
    return SVGA3dSurface_GetBackingSize(d.format, d.flags, d.extent, d.numMipLevels, d.arraySize,
                                        d.multisampleCount, d.mobPitch) != UINT32_MAX &&
           hostBytes <= svgaConfig.mobMaxBytes && hostBytes <= SVGASurface_GetMemoryLimit();
}

}  // namespace

bool SVGASurface_IsFlat(const SVGASurface& surface) {
    return surface.NumImages() == 1 && surface.extent.depth == 1 && !surface.Has(kNeeds3D);
}

bool SVGASurface_IsSimple(const SVGASurface& surface) {
    switch (surface.format) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_A8R8G8B8:
        case SVGA3D_R5G6B5:
        case SVGA3D_X1R5G5B5:
        case SVGA3D_A1R5G5B5:
        case SVGA3D_R8G8B8A8_UNORM:
        case SVGA3D_P8:
        case SVGA3D_B8G8R8A8_UNORM:
        case SVGA3D_B8G8R8X8_UNORM:
            return SVGASurface_IsFlat(surface);
        default:
            return false;
    }
}

// The format must be known before the format sets are asked about it, and zero extents are gone
// before the checks compute with them. CheckSize comes last, when levels and array size are
// already bounded.
bool SVGASurface_ValidateDesc(uint32_t sid, const SVGASurfaceEntry& desc) {
    const Desc d(desc);
    if (sid >= kSVGAObjectTableRemoved || !SVGA3dFormat_IsValid(d.format) ||
        !Formats().supported.test(d.format) || d.extent.width == 0 || d.extent.height == 0 ||
        d.extent.depth == 0) {
        return false;
    }
    return CheckMipLevels(d) && CheckVolume(d) &&
           (d.format == SVGA3D_BUFFER ? CheckBuffer(d) : CheckTexture(d)) && CheckBufferBinds(d) &&
           CheckBlocks(d) && CheckAutogen(d) && CheckCube(d) && CheckTargets(d) && CheckArray(d) &&
           CheckScreenTarget(d) && CheckPitch(d) && Check1D(d) && CheckOffered(d) && CheckSize(d);
}

// An inactive description may be valid and still isn't active; the flag is tested first as the
// cheaper question.
bool SVGASurface_IsActiveDesc(uint32_t sid, const SVGASurfaceEntry& desc) {
    return (desc.Flags() & SVGA3D_SURFACE_INACTIVE) == 0 && SVGASurface_ValidateDesc(sid, desc);
}

// CheckSize compares one surface with the limit; this adds what is already defined. An inactive
// surface skips the sum but not the other checks.
bool SVGASurface_CanDefine(uint32_t sid, const SVGASurfaceEntry& desc) {
    const Desc d(desc);
    return sid <= kMaxLegacyId && !d.Has(kNotLegacy) && SVGASurface_ValidateDesc(sid, desc) &&
           (d.Has(SVGA3D_SURFACE_INACTIVE) ||
            SVGASurface_GetDefinedBytes() + GetHostBytes(d) <= SVGASurface_GetMemoryLimit());
}

void SVGASurface_NormalizeDesc(SVGASurfaceEntry* desc, uint32_t missing) {
    uint64_t flags = desc->Flags();
    if ((missing & SVGA_DESC_BINDS) != 0) {
        if (!SVGA3dFormat_IsValid(desc->format) || !Formats().supported.test(desc->format)) {
            // It will be refused.
        } else if (desc->format == SVGA3D_BUFFER) {
            flags |= SVGA3D_SURFACE_BIND_VERTEX_BUFFER | SVGA3D_SURFACE_BIND_INDEX_BUFFER;
        } else if (Formats().depthStencil.test(desc->format)) {
            // Depth formats are asked about before render targets, so a format in both sets gets
            // the depth binding.
            flags |= SVGA3D_SURFACE_BIND_DEPTH_STENCIL | SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
        } else if (Formats().renderTarget.test(desc->format)) {
            flags |= SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
        } else {
            flags |= SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
        }
        // The element count is overwritten, whatever was in it. A cube gets six and the array flag
        // with them, because CheckArray refuses more than one element without it.
        const bool isCube = (flags & SVGA3D_SURFACE_CUBEMAP) != 0;
        desc->arraySize = isCube ? kCubeFaces : 1;
        flags |= isCube ? uint64_t{SVGA3D_SURFACE_ARRAY} : 0;
    }
    // Without this CheckVolume would refuse a depth of 2 or more.
    if ((missing & SVGA_DESC_VOLUME) != 0 && desc->extent.depth >= 2) {
        flags |= SVGA3D_SURFACE_VOLUME;
    }
    // A sample count without the flag is dropped only for a guest with 3D; otherwise it stays and
    // CheckSamples refuses it.
    if ((missing & SVGA_DESC_MULTISAMPLE) != 0 && (flags & SVGA3D_SURFACE_MULTISAMPLE) == 0 &&
        Cap(SVGA3D_CAP_3D) != 0) {
        desc->multisampleCount = 0;
    }
    desc->SetFlags(flags);
}
