/*
 * Creates the views through which draws read and write surfaces, and translates vertex layouts
 * into the rasterizer's elements. svga2_createView finds the surface by id, picks a format, and
 * then takes one of two paths: render targets and depth buffers get a surface, shader resources a
 * sampler view with a swizzle. The surface has to be defined before its view. Both the views and
 * the vertex elements depend on the format table behind svga2_get_format.
 */
#include <algorithm>

#include "lib/log/log.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

namespace {

constexpr SWPBinding kBindings[] = {SWP_BIND_SAMPLER_VIEW, SWP_BIND_RENDER_TARGET,
                                    SWP_BIND_DEPTH_STENCIL};  // by Shim3DViewKind

// The target and the sample count come from the resource, the format from the view, since the two
// formats may differ.
bool IsSupported(const SWPResourceDesc& desc, uint32_t format, SWPBinding binding) {
    SWPScreen* const screen = svga2->screen;
    return screen->ops->isFormatSupported(screen, format, desc.target, desc.samples, binding);
}

// Returns the native format unless the view wants sRGB and the format isn't sRGB already. Then the
// partner is taken if the screen supports it for this kind of view; if not, the linear format
// stays and the problem is only logged.
uint32_t ChooseFormat(const Shim3DViewDesc& view, const SWPResourceDesc& desc) {
    const uint32_t format = svga2_get_format(view.format).native;
    const SWPFormatDescription* description = swPlugin->GetFormatDescription(format);
    if (!view.srgb || (description && description->colorSpace == SWP_SPACE_SRGB)) {
        return format;
    }
    const uint32_t partner = st_srgb_format(format);
    if (partner && IsSupported(desc, partner, kBindings[view.kind])) {
        return partner;
    }
    Log("MKS-SWP: %s: unsupported format %s for SRGB %s\n", "svga2_createView",
        st_format_name(format), view.kind == SHIM3D_VIEW_SHADER_RESOURCE ? "read" : "write");
    return format;
}

// Where the channels come from that a format doesn't have, or has elsewhere.
std::array<uint8_t, 4> ChooseSwizzle(uint32_t svgaFormat, uint32_t format) {
    constexpr uint8_t R = SWP_SWIZZLE_X, G = SWP_SWIZZLE_Y, B = SWP_SWIZZLE_Z, A = SWP_SWIZZLE_W;
    // Formats that show only the depth or only the stencil part of a combined surface. Depth is
    // read from the first channel and stencil from the second; ATI2 has its first two channels
    // exchanged.
    switch (svgaFormat) {
        case SVGA3D_R32_FLOAT_X8X24_TYPELESS:
        case SVGA3D_R24_UNORM_X8:
            return {R, SWP_SWIZZLE_0, SWP_SWIZZLE_0, A};
        case SVGA3D_X32_G8X24_UINT:
        case SVGA3D_X24_G8_UINT:
            return {SWP_SWIZZLE_0, G, SWP_SWIZZLE_0, SWP_SWIZZLE_1};
        case SVGA3D_ATI2:
            return {G, R, SWP_SWIZZLE_1, R};
        default:
            break;
    }
    // Newer formats already have the channels where the guest expects them.
    if (!svga2_get_format(svgaFormat).isLegacy || format == SWP_FORMAT_A8) {
        return {R, G, B, A};
    }
    // Legacy depth textures give the depth in all four channels.
    if (SVGA3dFormat_GetInfo(svgaFormat).flags & SVGA3D_FMT_DEPTH) {
        return {R, R, R, R};
    }
    const SWPFormatDescription* description = swPlugin->GetFormatDescription(format);
    const auto lacks = [&](uint32_t channel) {
        // Swizzle values from SWP_SWIZZLE_0 on name no stored channel. A legacy format with only
        // red is thus read with 1 for green and blue, and not with 0.
        return description && description->swizzle[channel] >= SWP_SWIZZLE_0;
    };
    return {R, lacks(1) ? uint8_t{SWP_SWIZZLE_1} : G, lacks(2) ? uint8_t{SWP_SWIZZLE_1} : B, A};
}

// The formats of legacy vertex declarations aren't all those of textures.
uint32_t LegacyElementFormat(uint32_t svgaFormat) {
    static constexpr std::pair<SVGA3dFormat, uint8_t> kFormats[] = {
        {SVGA3D_R32G32B32_FLOAT, 30},    {SVGA3D_R16G16B16A16_SNORM, 59},
        {SVGA3D_R16G16B16A16_SINT, 63},  {SVGA3D_R10G10B10A2_UINT, 123},
        {SVGA3D_R8G8B8A8_UNORM, 67},     {SVGA3D_R8G8B8A8_UINT, 72},
        {SVGA3D_R16G16_SINT, 61},        {SVGA3D_R32G32B32A32_FLOAT, 31},
        {SVGA3D_R16G16B16A16_FLOAT, 94}, {SVGA3D_R16G16B16A16_UNORM, 51},
        {SVGA3D_R32G32_FLOAT, 29},       {SVGA3D_R10G10B10A2_UNORM, 8},
        {SVGA3D_R16G16_FLOAT, 92},       {SVGA3D_R16G16_UNORM, 49},
        {SVGA3D_R16G16_SNORM, 57},       {SVGA3D_R32_FLOAT, 28},
        {SVGA3D_B8G8R8A8_UNORM, 1}};
    const auto found = std::find_if(std::begin(kFormats), std::end(kFormats),
                                    [&](const auto& row) { return row.first == svgaFormat; });
    return found == std::end(kFormats) ? uint32_t{SWP_FORMAT_NONE} : found->second;
}

}  // namespace

// The caller owns the view and gives it back to svga2_destroyView. The result is null only without
// a surface or its resource; a view may also come back with nothing inside it.
Shim3DView* svga2_createView(const Shim3DViewDesc& from) {
    const svga2_surface* surface = svga2->surfaces.Get(from.sid);
    if (!surface || !surface->resource) {
        return nullptr;
    }
    SWPResource* const resource = surface->resource.get();
    SWPPipe* const pipe = svga2->pipe;
    auto view = std::make_unique<svga2_view>();
    view->kind = from.kind;

    SWPViewDesc desc = {};
    desc.format = ChooseFormat(from, resource->desc);
    desc.firstLevel = from.firstMip;
    // The last level is inclusive, and a count of 0 is taken as 1: firstMip 2 with 3 levels gives
    // 2 to 4, with 0 levels 2 to 2. Layers work the same way.
    desc.lastLevel = from.firstMip + std::max(from.mipLevels, 1u) - 1;
    desc.firstLayer = from.firstSlice;
    desc.lastLayer = from.firstSlice + std::max(from.arraySize, 1u) - 1;
    const bool isBuffer = from.dimension == MKS_USAGE_BUFFER;
    if (from.kind != SHIM3D_VIEW_SHADER_RESOURCE) {
        if (!IsSupported(resource->desc, desc.format, kBindings[from.kind])) {
            Log("MKS-SWP: unsupported surface bind format, %s\n", st_format_name(desc.format));
            return view.release();  // draws leave it out
        }
        if (isBuffer) {
            desc.first = from.firstElement;
            // For a render target this is the index of the last element: first 4 and 8 elements
            // give 11.
            desc.size = from.firstElement + from.numElements - 1;
        }
        view->surface = SWPRef<SWPSurface>(pipe->ops->createSurface(pipe, resource, &desc));
        return view.release();
    }
    if (isBuffer) {
        const SWPFormatDescription* description = swPlugin->GetFormatDescription(desc.format);
        // Sampler views count in bytes and not in elements. With 32 bits per element, first 4 and
        // 8 elements become offset 16 and size 32.
        const uint32_t elementSize = description ? description->blockBits / 8 : 1;
        desc.first = from.firstElement * elementSize;
        desc.size = from.numElements * elementSize;
    } else if (from.dimension == MKS_USAGE_3D) {
        // A volume is always seen in its full depth, whatever slices the guest names.
        desc.firstLayer = 0;
        desc.lastLayer = resource->desc.depth - 1;
    }
    const std::array<uint8_t, 4> swizzle = ChooseSwizzle(from.format, desc.format);
    std::copy(swizzle.begin(), swizzle.end(), desc.swizzle);
    view->samplerView = SWPRef<SWPSamplerView>(pipe->ops->createSamplerView(pipe, resource, &desc));
    return view.release();
}

// The cast to the real type is needed for the references inside to be released.
void svga2_destroyView(Shim3DView* view) { delete static_cast<svga2_view*>(view); }

// The result is indexed by input register and not by the order of the layout. Registers 0 and 3
// give four elements, with 1 and 2 left at their defaults. If a register occurs twice the later
// element wins. layout.count must not exceed the size of layout.elements.
std::vector<SWPVertexElement> svga2_vertex_elements(const Shim3DElementLayout& layout) {
    constexpr uint32_t kOncePerDraw = UINT32_MAX;
    std::vector<SWPVertexElement> elements;
    for (const MKSRenderInputElement& from : std::span(layout.elements).first(layout.count)) {
        // Has to come before the resize, which would otherwise grow the vector to whatever
        // register the guest names.
        if (from.inputRegister >= SHIM3D_MAX_ELEMENTS || from.inputSlot >= kSVGADXVertexBuffers) {
            continue;
        }
        if (from.inputRegister >= elements.size()) {
            elements.resize(from.inputRegister + 1);
        }
        const uint32_t stepRate = from.instanceDataStepRate;
        elements[from.inputRegister] = {
            .offset = from.alignedByteOffset,
            .divisor = from.inputSlotClass == 0 ? 0
                       : stepRate               ? stepRate
                                                : kOncePerDraw,
            .buffer = from.inputSlot,
            .format = layout.isGuestDefined ? svga2_get_format(from.format).native
                                            : LegacyElementFormat(from.format),
        };
    }
    return elements;
}
