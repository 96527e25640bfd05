/*
 * Turns what a renderer reports into the capability values a guest sees, and such values into sets
 * of formats by use. SVGA3dCaps_FromLimits joins the limits with a fixed table;
 * SVGA3dFormatSupport_Build starts from capabilities and device flags and doesn't see the limits.
 * Both handle legacy formats before DX ones, because later steps build on the earlier results.
 * Comparing and dumping limits goes through the capabilities too, so it works on what reaches the
 * guest.
 */
#include "lib/svga/svga3dLimits.h"

#include <algorithm>
#include <bit>
#include <initializer_list>

#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dCompat.h"

namespace {

// What doesn't depend on the renderer.
constexpr struct {
    SVGA3dCap cap;
    uint32_t value;
} kFixedCaps[] = {
    {SVGA3D_CAP_3D, 1},
    {SVGA3D_CAP_MAX_LIGHTS, 8},
    {SVGA3D_CAP_MAX_TEXTURES, 8},
    {SVGA3D_CAP_MAX_CLIP_PLANES, 8},
    {SVGA3D_CAP_VERTEX_SHADER_VERSION, 7},
    {SVGA3D_CAP_VERTEX_SHADER, 1},
    {SVGA3D_CAP_FRAGMENT_SHADER_VERSION, 13},
    {SVGA3D_CAP_FRAGMENT_SHADER, 1},
    {SVGA3D_CAP_MAX_RENDER_TARGETS, 8},
    {SVGA3D_CAP_S23E8_TEXTURES, 1},
    {SVGA3D_CAP_S10E5_TEXTURES, 1},
    {SVGA3D_CAP_MAX_FIXED_VERTEXBLEND, 4},
    {SVGA3D_CAP_D16_BUFFER_FORMAT, 1},
    {SVGA3D_CAP_D24S8_BUFFER_FORMAT, 1},
    {SVGA3D_CAP_D24X8_BUFFER_FORMAT, 1},
    {SVGA3D_CAP_QUERY_TYPES, 1},
    {SVGA3D_CAP_TEXTURE_GRADIENT_SAMPLING, 1},
    {SVGA3D_CAP_MAX_SHADER_TEXTURES, 20},
    {SVGA3D_CAP_MAX_PRIMITIVE_COUNT, 0x1FFFFF},
    {SVGA3D_CAP_MAX_VERTEX_INDEX, 0xFFFFF},
    {SVGA3D_CAP_MAX_VERTEX_SHADER_INSTRUCTIONS, 0xFFFF},
    {SVGA3D_CAP_MAX_FRAGMENT_SHADER_INSTRUCTIONS, 0xFFFF},
    {SVGA3D_CAP_MAX_VERTEX_SHADER_TEMPS, 32},
    {SVGA3D_CAP_MAX_FRAGMENT_SHADER_TEMPS, 32},
    {SVGA3D_CAP_TEXTURE_OPS, 0x3FFFFFF},
    {SVGA3D_CAP_MAX_VERTEX_SHADER_TEXTURES, 4},
    {SVGA3D_CAP_MAX_SIMULTANEOUS_RENDER_TARGETS, 8},
    {SVGA3D_CAP_AUTOGENMIPMAPS, 1},
    {SVGA3D_CAP_MAX_CONTEXT_IDS, 256},
    {SVGA3D_CAP_MAX_SURFACE_IDS, 0x8000},
    {SVGA3D_CAP_TS_COLOR_KEY, 1},

    {SVGA3D_CAP_SURFACEFMT_X8R8G8B8, 0x18EC1F},
    {SVGA3D_CAP_SURFACEFMT_A8R8G8B8, 0x18E11F},
    {SVGA3D_CAP_SURFACEFMT_A2R10G10B10, 0x8601F},
    {SVGA3D_CAP_SURFACEFMT_X1R5G5B5, 0x8601F},
    {SVGA3D_CAP_SURFACEFMT_A1R5G5B5, 0x8611F},
    {SVGA3D_CAP_SURFACEFMT_A4R4G4B4, 0x611F},
    {SVGA3D_CAP_SURFACEFMT_R5G6B5, 0x18EC1F},
    {SVGA3D_CAP_SURFACEFMT_LUMINANCE16, 0x601F},
    {SVGA3D_CAP_SURFACEFMT_LUMINANCE8_ALPHA8, 0x6007},
    {SVGA3D_CAP_SURFACEFMT_ALPHA8, 0x601F},
    {SVGA3D_CAP_SURFACEFMT_LUMINANCE8, 0x601F},
    {SVGA3D_CAP_SURFACEFMT_Z_D16, 0x40C5},
    {SVGA3D_CAP_SURFACEFMT_Z_D24S8, 0x40C5},
    {SVGA3D_CAP_SURFACEFMT_Z_D24X8, 0x40C5},
    {SVGA3D_CAP_SURFACEFMT_Z_DF16, 0x40C5},
    {SVGA3D_CAP_SURFACEFMT_Z_DF24, 0x40C5},
    {SVGA3D_CAP_SURFACEFMT_Z_D24S8_INT, 0x40C5},
    {SVGA3D_CAP_SURFACEFMT_DXT1, 0xE005},
    {SVGA3D_CAP_SURFACEFMT_DXT2, 0xE005},
    {SVGA3D_CAP_SURFACEFMT_DXT3, 0xE005},
    {SVGA3D_CAP_SURFACEFMT_DXT4, 0xE005},
    {SVGA3D_CAP_SURFACEFMT_DXT5, 0xE005},
    {SVGA3D_CAP_SURFACEFMT_ATI1, 0x6005},
    {SVGA3D_CAP_SURFACEFMT_ATI2, 0x6005},
    {SVGA3D_CAP_SURFACEFMT_BUMPX8L8V8U8, 0x14005},
    {SVGA3D_CAP_SURFACEFMT_Q8W8V8U8, 0x14005},
    {SVGA3D_CAP_SURFACEFMT_A2W10V10U10, 0x14007},
    {SVGA3D_CAP_SURFACEFMT_BUMPU8V8, 0x14007},
    {SVGA3D_CAP_SURFACEFMT_V16U16, 0x14007},
    {SVGA3D_CAP_SURFACEFMT_CxV8U8, 0x14001},
    {SVGA3D_CAP_SURFACEFMT_R_S10E5, 0x80601F},
    {SVGA3D_CAP_SURFACEFMT_R_S23E8, 0x80601F},
    {SVGA3D_CAP_SURFACEFMT_RG_S10E5, 0x80601F},
    {SVGA3D_CAP_SURFACEFMT_RG_S23E8, 0x80601F},
    {SVGA3D_CAP_SURFACEFMT_ARGB_S10E5, 0x80601F},
    {SVGA3D_CAP_SURFACEFMT_ARGB_S23E8, 0x80601F},
    {SVGA3D_CAP_SURFACEFMT_G16R16, 0x601F},
    {SVGA3D_CAP_SURFACEFMT_A16B16G16R16, 0x601F},
    {SVGA3D_CAP_SURFACEFMT_UYVY, 0x1246000},
    {SVGA3D_CAP_SURFACEFMT_YUY2, 0x1246000},
    {SVGA3D_CAP_SURFACEFMT_NV12, 0x1246000},
    {SVGA3D_CAP_SURFACEFMT_YV12, 0x1246000},
};
// Kept out of kFixedCaps because it depends on the renderer: the capability gets this value or 0,
// by surfaceFormatAYUV.
constexpr uint32_t kAYUVCaps = 0x1044000;

constexpr uint32_t kMaxVertexBuffers = 16;
constexpr uint32_t kMaxTextureArraySize = 512;

// What the renderer determines.
constexpr uint32_t kLimitCaps[] = {
    SVGA3D_CAP_3D,
    SVGA3D_CAP_MAX_POINT_SIZE,
    SVGA3D_CAP_MAX_TEXTURE_WIDTH,
    SVGA3D_CAP_MAX_TEXTURE_HEIGHT,
    SVGA3D_CAP_MAX_VOLUME_EXTENT,
    SVGA3D_CAP_MAX_TEXTURE_REPEAT,
    SVGA3D_CAP_MAX_TEXTURE_ASPECT_RATIO,
    SVGA3D_CAP_MAX_TEXTURE_ANISOTROPY,
    SVGA3D_CAP_SURFACEFMT_LUMINANCE8_ALPHA8,
    SVGA3D_CAP_SURFACEFMT_ALPHA8,
    SVGA3D_CAP_SURFACEFMT_AYUV,
    SVGA3D_CAP_VIDEO_DECODE,
    SVGA3D_CAP_VIDEO_PROCESS,
    SVGA3D_CAP_LINE_AA,
    SVGA3D_CAP_LINE_STIPPLE,
    SVGA3D_CAP_MAX_AA_LINE_WIDTH,
    SVGA3D_CAP_DXCONTEXT,
    SVGA3D_CAP_DX_MAX_CONSTANT_BUFFERS,
    SVGA3D_CAP_DX_PROVOKING_VERTEX,
    SVGA3D_CAP_SM41,
    SVGA3D_CAP_MULTISAMPLE_2X,
    SVGA3D_CAP_MULTISAMPLE_4X,
    SVGA3D_CAP_LOGIC_BLENDOPS,
    SVGA3D_CAP_ALLOW_D16_L16_COPY,
    SVGA3D_CAP_LOGICOPS,
};

// Any one of these bits makes a format a legacy render target. DxFormatCap tests its own list, so
// a change here doesn't reach the DX uses.
constexpr uint32_t kRenderTargetBits = SVGA3D_FORMATCAP_OFFSCREEN_RENDERTARGET |
                                       SVGA3D_FORMATCAP_SAME_FORMAT_RENDERTARGET |
                                       SVGA3D_FORMATCAP_SAME_FORMAT_UP_TO_ALPHA_RENDERTARGET;

// What a DX context can do with a format of legacy contexts.
uint32_t DxFormatCap(uint32_t cap) {
    // Mips and arrays come with any format that can be sampled, as no legacy bit is tested for
    // them. Volume textures need their own bit.
    constexpr uint32_t kTexture = SVGA3D_DXFMT_SUPPORTED | SVGA3D_DXFMT_SHADER_SAMPLE |
                                  SVGA3D_DXFMT_MIPS | SVGA3D_DXFMT_ARRAY;
    constexpr uint32_t kTarget = SVGA3D_DXFMT_SUPPORTED | SVGA3D_DXFMT_RENDERTARGET;
    // The cases add up. TEXTURE, VOLUMETEXTURE and OFFSCREEN_RENDERTARGET without NOALPHABLEND
    // give SUPPORTED, SHADER_SAMPLE, MIPS, ARRAY, VOLUME, RENDERTARGET and BLENDABLE.
    // VOLUMETEXTURE alone adds nothing, and 0 stays 0.
    uint32_t dx = 0;
    if (cap &
        (SVGA3D_FORMATCAP_TEXTURE | SVGA3D_FORMATCAP_CUBETEXTURE | SVGA3D_FORMATCAP_VERTEXTEXTURE))
        dx |= cap & SVGA3D_FORMATCAP_VOLUMETEXTURE ? kTexture | SVGA3D_DXFMT_VOLUME : kTexture;
    // The legacy bit forbids blending while the DX bit permits it, so the sense turns round:
    // NOALPHABLEND leaves BLENDABLE out.
    if (cap & (SVGA3D_FORMATCAP_OFFSCREEN_RENDERTARGET | SVGA3D_FORMATCAP_SAME_FORMAT_RENDERTARGET))
        dx |= cap & SVGA3D_FORMATCAP_NOALPHABLEND ? kTarget : kTarget | SVGA3D_DXFMT_BLENDABLE;
    if (cap & (SVGA3D_FORMATCAP_ZSTENCIL | SVGA3D_FORMATCAP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH))
        dx |= SVGA3D_DXFMT_SUPPORTED | SVGA3D_DXFMT_DEPTH_RENDERTARGET;
    if (cap & SVGA3D_FORMATCAP_OFFSCREENPLAIN)
        dx |= SVGA3D_DXFMT_SUPPORTED;
    return dx;
}

// Formats must be below the size of Svga3dFormatSet, as std::bitset::set throws std::out_of_range
// otherwise. Bits that are already set stay, so several lists can go into one set.
void Include(std::initializer_list<uint32_t> formats, Svga3dFormatSet* set) {
    for (const uint32_t format : formats)
        set->set(format);
}

// Only sets bits, so formats from earlier steps stay. Depth formats aren't sorted out here:
// SVGA3dFormatSupport_Build takes them from a list and keeps those in `supported`.
void AddLegacyUses(SVGA3dFormatSupport* support, uint32_t format, uint32_t cap) {
    // These bits only restrict other uses, so they don't make a format supported by themselves.
    // NOFILTER alone changes no set; NOFILTER with TEXTURE puts the format into `supported` and
    // `texture`.
    constexpr uint32_t kRestrictionBits = SVGA3D_FORMATCAP_NOFILTER |
                                          SVGA3D_FORMATCAP_NOALPHABLEND |
                                          SVGA3D_FORMATCAP_NOTEXCOORDWRAPNORMIP;
    const auto add = [format, cap](uint32_t bits, Svga3dFormatSet* set) {
        if (cap & bits)
            set->set(format);
    };
    add(~kRestrictionBits, &support->supported);
    add(SVGA3D_FORMATCAP_TEXTURE, &support->texture);
    add(SVGA3D_FORMATCAP_CUBETEXTURE, &support->cube);
    add(SVGA3D_FORMATCAP_CUBETEXTURE, &support->array);
    add(SVGA3D_FORMATCAP_VOLUMETEXTURE, &support->volume);
    add(kRenderTargetBits, &support->renderTarget);
    add(SVGA3D_FORMATCAP_OFFSCREENPLAIN, &support->offscreenPlain);
}

// Adds to what the legacy pass found and clears nothing. Without SUPPORTED the other bits are
// ignored, so a DX value can't give a format a use while leaving it out of `supported`.
void AddDxUses(SVGA3dFormatSupport* support, uint32_t format, uint32_t cap) {
    if (!(cap & SVGA3D_DXFMT_SUPPORTED))
        return;
    const auto add = [format, cap](uint32_t bits, Svga3dFormatSet* set) {
        if (cap & bits)
            set->set(format);
    };
    support->supported.set(format);
    // One DX bit can open several uses: ARRAY stands for both `cube` and `array`, RENDERTARGET for
    // both `mipGeneration` and `renderTarget`.
    add(SVGA3D_DXFMT_MIPS, &support->texture);
    add(SVGA3D_DXFMT_ARRAY, &support->cube);
    add(SVGA3D_DXFMT_ARRAY, &support->array);
    add(SVGA3D_DXFMT_VOLUME, &support->volume);
    add(SVGA3D_DXFMT_RENDERTARGET, &support->mipGeneration);
    add(SVGA3D_DXFMT_RENDERTARGET, &support->renderTarget);
    add(SVGA3D_DXFMT_DEPTH_RENDERTARGET, &support->depthStencil);
    add(SVGA3D_DXFMT_VERTEX_BUFFER, &support->vertexBuffer);
    add(SVGA3D_DXFMT_MULTISAMPLE, &support->multisample);
}

// The formats of surfaces that can be seen as a format of `viewed`, and those themselves.
Svga3dFormatSet WithViews(const SVGA3dFormatSupport& support, const Svga3dFormatSet& viewed) {
    // The loops test `viewed`, not the growing `formats`, so views aren't chained. If `viewed` has
    // only format 5, and 3 can be seen as 5 but 2 only as 3, the result is 3 and 5.
    Svga3dFormatSet formats = viewed;
    for (uint32_t surface = 1; surface < kSVGA3dFormats; surface++) {
        // Ends at the first view that fits, and doesn't start for a surface that is in the set
        // already.
        for (uint32_t view = 1; view < kSVGA3dFormats && !formats.test(surface); view++) {
            if (viewed.test(view) && SVGA3dFormat_CanView(support, surface, view))
                formats.set(surface);
        }
    }
    return formats;
}

}  // namespace

// Yes/no limits need both sides, numbers take the smaller, and the video masks keep the common
// bits: sizes 16384 and 8192 give 8192, masks 0b0110 and 0b0011 give 0b0010. The result is
// complete before it is assigned, which is why `out` may be `a` or `b`. To merge several
// renderers, start with the limits of the first, since default limits would turn the result into
// no 3D. A field left out here would get its default value.
void SVGA3dRendererLimits_Merge(const SVGA3dRendererLimits& a, const SVGA3dRendererLimits& b,
                                SVGA3dRendererLimits* out) {
    *out = {
        .supports3D = a.supports3D && b.supports3D,
        .dxContext = a.dxContext && b.dxContext,
        .sm41 = a.sm41 && b.sm41,
        .multisample2x = a.multisample2x && b.multisample2x,
        .multisample4x = a.multisample4x && b.multisample4x,
        .maxPointSize = std::min(a.maxPointSize, b.maxPointSize),
        .maxTextureSize = std::min(a.maxTextureSize, b.maxTextureSize),
        .maxVolumeExtent = std::min(a.maxVolumeExtent, b.maxVolumeExtent),
        .maxTextureAnisotropy = std::min(a.maxTextureAnisotropy, b.maxTextureAnisotropy),
        .surfaceFormatAYUV = a.surfaceFormatAYUV && b.surfaceFormatAYUV,
        .lineAA = a.lineAA && b.lineAA,
        .lineStipple = a.lineStipple && b.lineStipple,
        .maxLineWidth = std::min(a.maxLineWidth, b.maxLineWidth),
        .maxAALineWidth = std::min(a.maxAALineWidth, b.maxAALineWidth),
        .dxProvokingVertex = a.dxProvokingVertex && b.dxProvokingVertex,
        .dxMaxConstantBuffers = std::min(a.dxMaxConstantBuffers, b.dxMaxConstantBuffers),
        .videoDecode = a.videoDecode & b.videoDecode,
        .videoProcess = a.videoProcess & b.videoProcess,
        .logicOps = a.logicOps && b.logicOps,
        .logicBlendOps = a.logicBlendOps && b.logicBlendOps,
        .allowD16L16Copy = a.allowD16L16Copy && b.allowD16L16Copy,
    };
}

// Clears `caps` first, so what isn't set below reads as 0; without 3D that is everything. The
// legacy values must be in place before the last loop, which derives DX values from them.
void SVGA3dCaps_FromLimits(SVGA3dCaps* caps, const SVGA3dRendererLimits& limits) {
    *caps = {};
    if (!limits.supports3D)
        return;
    const auto set = [caps](SVGA3dCap cap, uint32_t value) { SVGA3dCaps_Set(caps, cap, value); };
    // A float is stored as its bit pattern, not converted to an integer: 1.0f becomes 0x3F800000.
    // A reader has to cast it back.
    const auto setFloat = [&set](SVGA3dCap cap, float value) {
        set(cap, std::bit_cast<uint32_t>(value));
    };
    for (const auto& [cap, value] : kFixedCaps)
        set(cap, value);
    set(SVGA3D_CAP_SURFACEFMT_AYUV, limits.surfaceFormatAYUV ? kAYUVCaps : 0);

    // maxTextureSize serves four capabilities below. With 8192, the aspect ratio is 8192 as well,
    // that of a texture 8192 wide and 1 high.
    setFloat(SVGA3D_CAP_MAX_POINT_SIZE, limits.maxPointSize);
    set(SVGA3D_CAP_MAX_TEXTURE_WIDTH, limits.maxTextureSize);
    set(SVGA3D_CAP_MAX_TEXTURE_HEIGHT, limits.maxTextureSize);
    set(SVGA3D_CAP_MAX_TEXTURE_REPEAT, limits.maxTextureSize);
    set(SVGA3D_CAP_MAX_TEXTURE_ASPECT_RATIO, limits.maxTextureSize);
    set(SVGA3D_CAP_MAX_VOLUME_EXTENT, limits.maxVolumeExtent);
    set(SVGA3D_CAP_MAX_TEXTURE_ANISOTROPY, limits.maxTextureAnisotropy);
    set(SVGA3D_CAP_VIDEO_DECODE, limits.videoDecode);
    set(SVGA3D_CAP_VIDEO_PROCESS, limits.videoProcess);
    set(SVGA3D_CAP_LINE_AA, limits.lineAA);
    set(SVGA3D_CAP_LINE_STIPPLE, limits.lineStipple);
    setFloat(SVGA3D_CAP_MAX_LINE_WIDTH, limits.maxLineWidth);
    setFloat(SVGA3D_CAP_MAX_AA_LINE_WIDTH, limits.maxAALineWidth);
    set(SVGA3D_CAP_ALLOW_D16_L16_COPY, limits.allowD16L16Copy);
    set(SVGA3D_CAP_LOGICOPS, limits.logicOps);
    // Otherwise these stay 0, even if the limits hold values for them, such as
    // dxMaxConstantBuffers.
    if (limits.dxContext) {
        set(SVGA3D_CAP_DXCONTEXT, 1);
        set(SVGA3D_CAP_DX_MAX_VERTEXBUFFERS, kMaxVertexBuffers);
        set(SVGA3D_CAP_MAX_TEXTURE_ARRAY_SIZE, kMaxTextureArraySize);
        set(SVGA3D_CAP_DX_MAX_CONSTANT_BUFFERS, limits.dxMaxConstantBuffers);
        set(SVGA3D_CAP_DX_PROVOKING_VERTEX, limits.dxProvokingVertex);
        set(SVGA3D_CAP_LOGIC_BLENDOPS, limits.logicBlendOps);
    }
    // sm41 counts only together with dxContext, and multisampling needs both: with multisample4x
    // but no sm41, MULTISAMPLE_4X stays 0.
    if (limits.dxContext && limits.sm41) {
        set(SVGA3D_CAP_SM41, 1);
        set(SVGA3D_CAP_MULTISAMPLE_2X, limits.multisample2x);
        set(SVGA3D_CAP_MULTISAMPLE_4X, limits.multisample4x);
    }

    // A format's DX value joins the uses from svga3dFormatTable with those that follow from its
    // legacy value, if it has one. A legacy value of 0 adds nothing. This runs for any renderer
    // with 3D, also without dxContext.
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        const uint32_t index = SVGA3dCaps_FormatToIndex(format);
        const uint32_t uses = svga3dFormatTable[format].dxUses;
        caps->values[SVGA3dCaps_DxFormatToIndex(format)] =
            index == kSVGA3dNoCap ? uses : uses | DxFormatCap(caps->values[index]);
    }
}

// A difference in limits that doesn't reach the capabilities doesn't count: limits that differ
// only in multisample4x, both without sm41, give equal capabilities.
bool SVGA3dRendererLimits_Incompatible(const SVGA3dRendererLimits& want,
                                       const SVGA3dRendererLimits& have) {
    SVGA3dCaps wanted, there;
    SVGA3dCaps_FromLimits(&wanted, want);
    SVGA3dCaps_FromLimits(&there, have);
    return SVGA3dCaps_IsIncompatible(wanted, there);
}

void SVGA3dRendererLimits_DumpDiff(const SVGA3dRendererLimits& want,
                                   const SVGA3dRendererLimits& have) {
    SVGA3dCaps wanted, there;
    SVGA3dCaps_FromLimits(&wanted, want);
    SVGA3dCaps_FromLimits(&there, have);
    SVGA3dCaps_DumpDiff(wanted, there);
}

void SVGA3dRendererLimits_Dump(const SVGA3dRendererLimits& limits) {
    SVGA3dCaps caps;
    SVGA3dCaps_FromLimits(&caps, limits);
    SVGA3dCapSet shown;
    for (const uint32_t cap : kLimitCaps)
        shown.set(cap);
    SVGA3dCaps_Dump(caps, &shown, SVGA3dCapsDetail::Values);
}

void SVGA3dFormatSupport_Build(SVGA3dFormatSupport* support, const SVGA3dCaps& caps,
                               uint32_t deviceFlags) {
    *support = {};
    // Done before the check for 3D, since these formats don't need it. No other step fills
    // `texture2D`; the later ones fill `texture`. With both flags the lists add up.
    for (Svga3dFormatSet* set : {&support->supported, &support->texture2D}) {
        if (deviceFlags & SVGA3D_DEVICE_GUEST_BACKED)
            Include({SVGA3D_X8R8G8B8, SVGA3D_A8R8G8B8, SVGA3D_R5G6B5, SVGA3D_X1R5G5B5,
                     SVGA3D_A1R5G5B5, SVGA3D_P8},
                    set);
        if (deviceFlags & SVGA3D_DEVICE_DX)
            Include({SVGA3D_R8G8B8A8_UNORM, SVGA3D_B8G8R8A8_UNORM, SVGA3D_B8G8R8X8_UNORM}, set);
    }
    // Both the device flag and the capability are needed. Without either, all sets but `supported`
    // and `texture2D` stay empty.
    if (!(deviceFlags & SVGA3D_DEVICE_3D) || caps.values[SVGA3D_CAP_3D] == 0)
        return;

    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        const uint32_t index = SVGA3dCaps_FormatToIndex(format);
        if (index != kSVGA3dNoCap)
            AddLegacyUses(support, format, caps.values[index]);
    }
    if (caps.values[SVGA3D_CAP_AUTOGENMIPMAPS] != 0)
        Include({SVGA3D_A8R8G8B8, SVGA3D_X8R8G8B8, SVGA3D_R5G6B5, SVGA3D_X1R5G5B5, SVGA3D_G16R16,
                 SVGA3D_A2R10G10B10, SVGA3D_A16B16G16R16, SVGA3D_R_S10E5, SVGA3D_RG_S10E5,
                 SVGA3D_ARGB_S10E5, SVGA3D_R_S23E8, SVGA3D_RG_S23E8, SVGA3D_ARGB_S23E8},
                &support->mipGeneration);
    // Legacy formats without a capability of their own.
    for (Svga3dFormatSet* set :
         {&support->texture, &support->cube, &support->volume, &support->array})
        Include({SVGA3D_LUMINANCE4_ALPHA4, SVGA3D_BUMPL6V5U5, SVGA3D_V8U8, SVGA3D_X8L8V8U8}, set);
    // Has to come before depthStencil is masked below: Z_D32 and Z_D15S1 are in both lists and
    // would drop out if they weren't in `supported` by then.
    Include({SVGA3D_Z_D32, SVGA3D_Z_D15S1, SVGA3D_LUMINANCE4_ALPHA4, SVGA3D_BUMPL6V5U5, SVGA3D_V8U8,
             SVGA3D_X8L8V8U8, SVGA3D_BUFFER},
            &support->supported);
    Include({SVGA3D_Z_D32, SVGA3D_Z_D16, SVGA3D_Z_D24S8, SVGA3D_Z_D15S1, SVGA3D_Z_D24X8,
             SVGA3D_D32_FLOAT_S8X24_UINT, SVGA3D_D32_FLOAT, SVGA3D_D24_UNORM_S8_UINT, SVGA3D_Z_DF16,
             SVGA3D_Z_DF24, SVGA3D_Z_D24S8_INT, SVGA3D_D16_UNORM},
            &support->depthStencil);
    // Drops candidates that aren't supported so far. One such as D32_FLOAT can still come back in
    // the DX loop, if its value has SUPPORTED and DEPTH_RENDERTARGET.
    support->depthStencil &= support->supported;

    // This puts every supported format with RENDERTARGET into mipGeneration, so the formats reset
    // below must be taken out after it, not before.
    for (uint32_t format = 1; format < kSVGA3dFormats; format++)
        AddDxUses(support, format, caps.values[SVGA3dCaps_DxFormatToIndex(format)]);
    // Signed normalised formats have no mip levels generated.
    for (const uint32_t format : {SVGA3D_R16G16B16A16_SNORM, SVGA3D_R16_SNORM, SVGA3D_R8_SNORM,
                                  SVGA3D_R8G8B8A8_SNORM, SVGA3D_R16G16_SNORM, SVGA3D_R8G8_SNORM})
        support->mipGeneration.reset(format);

    support->renderTargetView = support->renderTarget;
    support->depthStencilView = support->depthStencil;
    // With a DX context the view sets also take in surfaces that can be seen as a target format.
    // SVGA3dFormat_CanView is handed the support, so the sets above are filled first.
    // `renderTarget` and `depthStencil` themselves stay as they are.
    if (caps.values[SVGA3D_CAP_DXCONTEXT] != 0) {
        support->renderTargetView = WithViews(*support, support->renderTarget);
        support->depthStencilView = WithViews(*support, support->depthStencil);
    }
}
