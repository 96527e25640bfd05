// Views: how a DX context sees a surface, or a part of it, as render target, depth buffer or shader
// resource. Renderers rely on these checks: no view reaches an image that its surface doesn't have.
#include "devices/svga/dx/svgaDXView.h"

#include <algorithm>

#include "devices/svga/dx/svgaDXKind.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "lib/svga/svga3dCompat.h"

namespace {

// A cube's images are counted by face, so arraySize is 6 for one cube, and face f of cube c is
// image 6 * c + f.
constexpr uint32_t kCubeFaces = 6;

// first + count, without a sum that could wrap.
bool IsRangeInside(uint32_t first, uint32_t count, uint32_t size) {
    // The middle test also keeps size - count from going below zero. With size 6, first 3 and
    // count 0xFFFFFFFE, a plain sum would wrap to 1 and pass; here the count alone fails. An empty
    // range is refused wherever it begins.
    return count != 0 && count <= size && first <= size - count;
}

// The surface, if it may be viewed in this way.
const SVGASurface* FindSurface(const SVGADXViewEntry& view, SVGA3dSurfaceFlags bind) {
    // A view without a surface is sorted out before the lookup. The callers get nullptr for a
    // missing surface, a missing bind flag and a format that the surface can't be viewed in, so
    // they must test the result before they use it.
    const SVGASurface* const surface =
        view.sid == kSVGA3dNoId ? nullptr : SVGASurface_Get(view.sid);
    return surface != nullptr && surface->Has(bind) &&
                   SVGA3dFormat_CanView(svga3dGuestCaps.formats, surface->format, view.format)
               ? surface
               : nullptr;
}

// Only a valid format may reach the set, as a guest can put any number there; the order of the two
// tests matters.
bool IsFormatIn(const Svga3dFormatSet& set, uint32_t format) {
    return SVGA3dFormat_IsValid(format) && set.test(format);
}

// For buffers, desc[0] is the first element and desc[1] their number, while the width is in bytes.
// A width of 1024 holds 256 elements of 4 bytes: 200 + 56 fits, 200 + 57 doesn't. The test for
// zero bytes must stay ahead of the division, which rounds down, so that a partial element at the
// end can't be viewed.
bool CheckElements(const SVGASurface& surface, const SVGADXViewEntry& view) {
    const uint32_t bytes = SVGA3dFormat_GetInfo(view.format).bytesPerBlock;
    return surface.format == SVGA3D_BUFFER && bytes != 0 &&
           IsRangeInside(view.desc[0], view.desc[1], surface.extent.width / bytes);
}

// Targets see a cube as its faces.
uint32_t TargetDimension(const SVGASurface& surface) {
    // A target view that calls itself a cube therefore never matches its surface; it has to name
    // TEXTURE2D and pick faces by their index.
    const uint32_t dimension = SVGADXSurface_Dimension(surface);
    return dimension == SVGADX_TEXTURECUBE ? SVGADX_TEXTURE2D : dimension;
}

// One mip level of some faces.
bool CheckTargetImages(const SVGASurface& surface, const SVGADXViewEntry& view) {
    // Levels count from 0, so a surface with 4 of them takes 0 to 3. The fourth word isn't looked
    // at.
    const auto& [mipLevel, firstFace, faces, more] = view.desc;
    return mipLevel < surface.numMipLevels && IsRangeInside(firstFace, faces, surface.arraySize);
}

// ---- Checks ------------------------------------------------------------------------------------

bool CheckRTView(uint32_t, const SVGADXViewEntry& view) {
    // The first argument is unused; it is there because the three checks are handed to the same
    // svgaDXKind::Check template. Once the dimensions agree, the switch below can read desc in the
    // way that belongs to the surface's kind.
    const SVGASurface* const surface = FindSurface(view, SVGA3D_SURFACE_BIND_RENDER_TARGET);
    if (surface == nullptr || !IsFormatIn(svga3dGuestCaps.formats.renderTarget, view.format) ||
        view.dimension != TargetDimension(*surface)) {
        return false;
    }
    switch (view.dimension) {
        case SVGADX_BUFFER:
            return CheckElements(*surface, view);
        // Volumes are cut into slices, and a smaller level has fewer: one that is 8 deep has a
        // single slice at level 3. The level is checked first, so the extent is worked out only
        // for levels that exist.
        case SVGADX_TEXTURE3D: {
            const auto& [mipLevel, firstSlice, slices, more] = view.desc;
            return mipLevel < surface->numMipLevels &&
                   IsRangeInside(firstSlice, slices,
                                 SVGA3dExtent_MipLevel(surface->extent, mipLevel).depth);
        }
        // What is left is 1D or 2D, with cubes among the latter, as TargetDimension gives no other
        // value.
        default:
            return CheckTargetImages(*surface, view);
    }
}

bool CheckDSView(uint32_t, const SVGADXViewEntry& view) {
    const SVGASurface* const surface = FindSurface(view, SVGA3D_SURFACE_BIND_DEPTH_STENCIL);
    // Matching the surface isn't enough here: buffers and volumes would match their own dimension,
    // so the two that a depth buffer may have are listed.
    return surface != nullptr && IsFormatIn(svga3dGuestCaps.formats.depthStencil, view.format) &&
           (view.dimension == SVGADX_TEXTURE1D || view.dimension == SVGADX_TEXTURE2D) &&
           view.dimension == TargetDimension(*surface) && CheckTargetImages(*surface, view);
}

bool CheckSRView(uint32_t, const SVGADXViewEntry& view) {
    const SVGASurface* const surface = FindSurface(view, SVGA3D_SURFACE_BIND_SHADER_RESOURCE);
    // Unlike a target, a shader sees a cube as a cube, so the surface's own dimension is compared.
    // No further format set is consulted after FindSurface.
    if (surface == nullptr || view.dimension != SVGADXSurface_Dimension(*surface)) {
        return false;
    }
    // Buffers go first because their desc[1] is a count of elements, whereas the names below take
    // it for the first face.
    if (view.dimension == SVGADX_BUFFER) {
        return CheckElements(*surface, view);
    }
    // The order differs from that of target views: both starts come first, then both counts.
    // Mixing them up would check a level against the number of faces.
    const auto& [firstMip, firstFace, mipLevels, faces] = view.desc;
    if (!IsRangeInside(firstMip, mipLevels, surface->numMipLevels)) {
        return false;
    }
    switch (view.dimension) {
        // A volume has no faces to choose from, and its view takes in all slices, so one fixed
        // pair is accepted.
        case SVGADX_TEXTURE3D:
            return firstFace == 0 && faces == 1;
        case SVGADX_TEXTURECUBE: {
            // Without SM4.1 a view shows just the first cube. With it, whole cubes may be chosen,
            // such as faces 6 to 11 of a surface with 12. Zero faces would pass the test for
            // multiples of six; IsRangeInside then refuses them, as it does 12 faces of a single
            // cube.
            const bool hasCubeArrays = SVGA3d_GetDevCap(SVGA3D_CAP_SM41) != 0;
            const bool areCubes = hasCubeArrays
                                      ? firstFace % kCubeFaces == 0 && faces % kCubeFaces == 0
                                      : firstFace == 0 && faces == kCubeFaces;
            return areCubes && IsRangeInside(firstFace, faces, surface->arraySize);
        }
        default:
            return IsRangeInside(firstFace, faces, surface->arraySize);
    }
}

// ---- The renderer's views ----------------------------------------------------------------------

uint32_t DefineRTView(const SVGADXObject& object, uint32_t hostSid) {
    // The renderer gets its own surface id, hostSid, rather than the guest's view.sid, and only
    // the three words that CheckRTView has looked at.
    const auto view = object.As<SVGADXViewEntry>();
    return mksRenderOps.active.DXDefineRenderTargetView(hostSid, view.format, view.dimension,
                                                        {view.desc[0], view.desc[1], view.desc[2]});
}

uint32_t DefineDSView(const SVGADXObject& object, uint32_t hostSid) {
    const auto view = object.As<SVGADXViewEntry>();
    // The entry's fourth word is left unchecked by CheckDSView, and a constant zero is passed in
    // place of it.
    return mksRenderOps.active.DXDefineDepthStencilView(
        hostSid, view.format, view.dimension, view.desc[0], view.desc[1], view.desc[2], 0);
}

uint32_t DefineSRView(const SVGADXObject& object, uint32_t hostSid) {
    const auto view = object.As<SVGADXViewEntry>();
    return mksRenderOps.active.DXDefineShaderResourceView(hostSid, view.format, view.dimension,
                                                          view.desc);
}

// ---- Bindings ----------------------------------------------------------------------------------

uint32_t& RTViewOf(SVGADXContextState* state, uint32_t, uint32_t slot) {
    // A reference, so that the binding can be replaced through it as well as read. The stage is
    // ignored, as this kind has one.
    return state->renderTargetViewIds[slot];
}
void RTViewChanged(SVGADXContext* context, uint32_t, uint32_t slot, const SVGADXObject*) {
    SVGADXDirtySet& dirty = context->dirty;
    dirty.groups |= SVGADX_DIRTY_RENDER_TARGETS;
    // The count only grows here: a change in slot 2 makes it at least 3, and a later one in slot 0
    // leaves it so. Every changed slot thus lies below it.
    dirty.renderTargetCount = std::max(dirty.renderTargetCount, static_cast<uint8_t>(slot + 1));
    context->prepared &= ~SVGADX_PREPARED_SAMPLES;
}

void DSViewChanged(SVGADXContext* context, uint32_t, uint32_t, const SVGADXObject*) {
    // Depth buffer and render targets share a dirty group, but the count of targets is left alone,
    // since no colour slot has changed.
    context->dirty.groups |= SVGADX_DIRTY_RENDER_TARGETS;
    context->prepared &= ~SVGADX_PREPARED_SAMPLES;
}

uint32_t& SRViewOf(SVGADXContextState* state, uint32_t stage, uint32_t slot) {
    return state->stages[stage].shaderResourceViewIds[slot];
}
void SRViewChanged(SVGADXContext* context, uint32_t stage, uint32_t slot, const SVGADXObject*) {
    context->dirty.groups |= SVGADX_DIRTY_SHADER_RESOURCES;
    // One bit for each slot, in words of 64: slot 70 is bit 6 of word 1. The shifted one must be
    // 64 bits wide, or slots from 32 on would be lost.
    context->dirty.slots[stage].shaderResources[slot / 64] |= uint64_t{1} << slot % 64;
}

bool IsViewDefined(const uint8_t* entry) {
    // The surface id doubles as the mark of a free entry, which is why a view without a surface
    // can't be defined.
    return svgaDXKind::Read<SVGADXViewEntry>(entry).sid != kSVGA3dNoId;
}

}  // namespace

// Ties the render-target functions above to the handling that all kinds of objects share. With a
// single stage, RTViewOf and RTViewChanged need only the slot.
const SVGADXKind svgaDXRTViewKind = {
    .maxRecords = 2048,
    .memoryCategory = OvhdUser_SvgaDXRTViewTable,
    .prepared = SVGADX_PREPARED_RTVIEWS,
    .stages = 1,
    .slots = kSVGADXRenderTargets,
    .binding = RTViewOf,
    .changed = RTViewChanged,
    .isDefined = IsViewDefined,
    .check = svgaDXKind::Check<SVGADXViewEntry, CheckRTView>,
    .load = nullptr,
    .define = DefineRTView,
    .destroy = &MKSRenderOpsTable::DXDestroyRenderTargetView,
    .isView = true,
};

// A context has one depth buffer, so the binding is a plain field instead of an array, and
// DSViewChanged can ignore stage and slot.
const SVGADXKind svgaDXDSViewKind = {
    .maxRecords = 256,
    .memoryCategory = OvhdUser_SvgaDXDSViewTable,
    .prepared = SVGADX_PREPARED_DSVIEW,
    .stages = 1,
    .slots = 1,
    .binding = svgaDXKind::Only<&SVGADXContextState::depthStencilViewId>,
    .changed = DSViewChanged,
    .isDefined = IsViewDefined,
    .check = svgaDXKind::Check<SVGADXViewEntry, CheckDSView>,
    .load = nullptr,
    .define = DefineDSView,
    .destroy = &MKSRenderOpsTable::DXDestroyDepthStencilView,
    .isView = true,
};

// Each shader stage has its own row of slots here, so SRViewOf and SRViewChanged need the stage to
// find the right one.
const SVGADXKind svgaDXSRViewKind = {
    .maxRecords = 16384,
    .memoryCategory = OvhdUser_SvgaDXSRViewTable,
    .prepared = SVGADX_PREPARED_SRVIEWS,
    .stages = kSVGADXShaderTypes,
    .slots = kSVGADXShaderResources,
    .binding = SRViewOf,
    .changed = SRViewChanged,
    .isDefined = IsViewDefined,
    .check = svgaDXKind::Check<SVGADXViewEntry, CheckSRView>,
    .load = nullptr,
    .define = DefineSRView,
    .destroy = &MKSRenderOpsTable::DXDestroyShaderResourceView,
    .isView = true,
};

// The order decides where several tests could hold. A buffer is known by its format alone, a cube
// comes before a volume, and a depth above 1 makes a volume even without the flag. Arrays have no
// dimension of their own: an array of 2D images is TEXTURE2D.
uint32_t SVGADXSurface_Dimension(const SVGASurface& surface) {
    if (surface.format == SVGA3D_BUFFER) {
        return SVGADX_BUFFER;
    }
    if (surface.Has(SVGA3D_SURFACE_CUBEMAP)) {
        return SVGADX_TEXTURECUBE;
    }
    if (surface.Has(SVGA3D_SURFACE_VOLUME) || surface.extent.depth > 1) {
        return SVGADX_TEXTURE3D;
    }
    return surface.Has(SVGA3D_SURFACE_1D) ? SVGADX_TEXTURE1D : SVGADX_TEXTURE2D;
}

void SVGADXView_MarkWritten(const SVGADXObject& target) {
    const auto view = target.As<SVGADXViewEntry>();
    // A surface can be gone while views of it remain; then there is no image left to mark.
    SVGASurface* const surface = SVGASurface_Lookup(view.sid);
    if (surface == nullptr) {
        return;
    }
    // These words are in the order of target views. A shader-resource view keeps its number of
    // levels where the number of faces is expected, so it must not be passed here.
    const auto& [mipLevel, firstFace, faces, more] = view.desc;
    switch (view.dimension) {
        // The whole buffer is one image, whichever elements the view shows.
        case SVGADX_BUFFER:
            SVGASurface_HostWrites({surface, 0, 0});
            break;
        // Slices aren't tracked one by one: the whole level counts as written, even if the view
        // shows a single slice.
        case SVGADX_TEXTURE3D:
            SVGASurface_HostWrites({surface, 0, mipLevel});
            break;
        default:
            // Each face is an image of its own: first face 2 with 3 faces marks 2, 3 and 4, all at
            // the same level.
            for (uint32_t i = 0; i < faces; i++) {
                SVGASurface_HostWrites({surface, firstFace + i, mipLevel});
            }
    }
}
