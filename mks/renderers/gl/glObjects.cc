/*
 * Gives the shared 3D part its table of operations, and handles surfaces by id for both tables.
 * Calls come in with ids, which are looked up in glManager; the formats are checked where a copy
 * could be refused, and the work goes on to the drawing, copying and view modules. In the
 * functions here an id without an object makes the operation do nothing. Views, samplers and the
 * like cross the table as base pointers and are cast back unchecked, so they must come from this
 * table's own create functions.
 */
#include "mks/renderers/gl/glObjects.h"

#include "lib/panic/panic.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glDrawOps.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glSampler.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/glStreamOut.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/surfaces/glLogicOps.h"
#include "mks/renderers/gl/surfaces/glRegionCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"
#include "mks/renderers/gl/video/glVideo.h"
#include "mks/renderers/mksRenderGeneric.h"

namespace {

// Copies that a guest may ask for: between equal formats, between colours, and of 16-bit depths as
// 16-bit luminances.
bool CanCopy(uint32_t src, uint32_t dst) {
    // A D16 source with an ordinary colour target other than LUMINANCE16 fails every test, and so
    // do two different depth formats.
    return src == dst || (!GLFormat_IsDepth(src) && !GLFormat_IsDepth(dst)) ||
           (src == SVGA3D_Z_D16 && dst == SVGA3D_LUMINANCE16) ||
           (src == SVGA3D_LUMINANCE16 && dst == SVGA3D_Z_D16);
}

// Borrows surfaces that glManager owns, for the length of one call. It is true only if both ends
// exist, so a single test covers a missing source and a missing target.
struct Images {
    GLSurfaceImage src;
    GLSurfaceImage dst;
    explicit operator bool() const { return src.surface && dst.surface; }
};
Images GetImages(const MKSRenderImageId& src, const MKSRenderImageId& dst) {
    return {GLSurface_GetImage(src), GLSurface_GetImage(dst)};
}

void StretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode) {
    // The bits are independent: a mode of 0x3 smooths and encodes.
    constexpr uint32_t kSmooth = 0x1;
    constexpr uint32_t kEncode = 0x2;
    constexpr uint32_t kFromExtendedRange = 0x4;
    const Images images = GetImages(src, dst);
    if (!images) {
        return;
    }
    const uint32_t from = images.src.surface->format, to = images.dst.surface->format;
    const bool isSmooth = (mode & kSmooth) != 0;
    // Depth is copied only to the same format and without smoothing, and colour never goes to
    // depth. D16 to D16 is done with mode 0 and left out with mode 0x1. Unlike CanCopy, this has
    // no exception for D16 and LUMINANCE16.
    if (GLFormat_IsDepth(from) ? from == to && !isSmooth : !GLFormat_IsDepth(to)) {
        GLSurface_StretchBlit(
            images.src, images.dst, srcBox, dstBox,
            (isSmooth ? uint32_t{GL_BLIT_SMOOTH} : 0) |
                ((mode & kEncode) != 0 ? uint32_t{GL_BLIT_ENCODE} : 0) |
                ((mode & kFromExtendedRange) != 0 ? uint32_t{GL_BLIT_XR_BIAS} : 0));
    }
}

// Only render target views may get another format than the one asked for. The other kinds go
// through unchanged.
Shim3DView* CreateView(const Shim3DViewDesc& desc) {
    if (desc.kind != SHIM3D_VIEW_RENDER_TARGET) {
        return GLTextureView_Create(desc, false);
    }
    const GLViewFormat format = GLManagerUtil_SubstituteViewFormat(desc.format);
    // The caller's description is const, so the substitute goes into a copy. The flag tells the
    // view that its format isn't the one that was asked for.
    Shim3DViewDesc substituted = desc;
    substituted.format = format.format;
    return GLTextureView_Create(substituted, format.isSubstituted);
}

void GetCaps(Shim3DCaps* caps) {
    *caps = {};
    // Needs sRGB decoding that can be switched, and is withheld on AMD even where the extension is
    // present. CheckVendor and StartModules have set both fields by then.
    caps->outputGamma = glManager.srgbDecode && !glManager.isAMD;
    caps->geometryPrograms = 1;
    caps->pointSprites = 1;
    caps->widePoints = 1;
    caps->nativeLoops = 1;
    caps->clipPlanes = 1;
}

}  // namespace

void GLObjects_DefineSurface(uint32_t sid, const MKSRenderSurface& surface, void* memory) {
    // Slots up to the new id are added as null: sid 9 in an empty vector makes ten. Growing moves
    // the owning pointers but not the surfaces, so pointers to other surfaces stay good.
    if (sid >= glManager.surfaces.size()) {
        glManager.surfaces.resize(sid + 1);
    }
    // The new surface is made first. The assignment then destroys an earlier one with the same
    // sid.
    glManager.surfaces[sid] = GLSurface_Create(surface, memory);
    // Creation can fail. The slot is null then, and later operations on this sid find no surface.
    if (glManager.surfaces[sid]) {
        glManager.surfaces[sid]->id = sid;
    }
}

void GLObjects_DestroySurface(uint32_t sid) {
    // An unknown sid leaves the dirty set alone. The slot itself remains, so the id can be defined
    // again.
    if (GLManager_GetSurface(sid)) {
        glManager.surfaces[sid] = nullptr;
        // GL has unbound it, too. Drivers would read vertices from nowhere: all is bound again.
        Shim3DDirtySet& dirty = glManager.dirty;
        dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS | SHIM3D_DIRTY_INPUT_BUFFERS |
                        SHIM3D_DIRTY_CONSTANT_BUFFERS;
        // The group bit goes together with a mask for each entry of slots. All 16 bits are set,
        // since nothing here knows where the surface was bound.
        for (SVGADXDirtySet::Slots& slots : dirty.slots) {
            slots.constantBuffers = UINT16_MAX;
        }
    }
}

void GLObjects_ZeroSurface(uint32_t sid) {
    GLSurface* const surface = GLManager_GetSurface(sid);
    // Buffers take the general path by sid, textures are cleared through their image.
    if (surface && surface->IsBuffer()) {
        MKSRenderOps_ZeroSurface(MKSRenderOpsGL, sid);
    } else if (surface) {
        GLSurfaceTextureZeroImage(surface);
    }
}

void GLObjects_SurfaceCopy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderCopyBox& box) {
    const Images images = GetImages(src, dst);
    // A pair of formats that CanCopy refuses is dropped without a word to the caller.
    if (images && CanCopy(images.src.surface->format, images.dst.surface->format)) {
        GLSurface_Blit(images.src, images.dst, box);
    }
}

void GLObjects_ScaledBlit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                          const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, const miBox&) {
    const Images images = GetImages(src, dst);
    if (!images) {
        return;
    }
    // Both sides have to shrink for the filtered path: 200x200 to 50x50 takes it, while 200x200 to
    // 50x200 is a plain smooth stretch, as is any enlargement.
    if (dstBox.width < srcBox.width && dstBox.height < srcBox.height) {
        GLSurface_FilteredStretch(images.src, images.dst, srcBox, dstBox);
    } else {
        GLSurface_StretchBlit(images.src, images.dst, srcBox, dstBox, GL_BLIT_SMOOTH);
    }
}

void GLObjects_DXResolveCopy(const MKSRenderImageId& dst, const MKSRenderImageId& src,
                             uint32_t format) {
    // The target comes first in this function's parameters but second in GetImages, so the two
    // change places here.
    if (const Images images = GetImages(src, dst)) {
        GLSurface_Resolve(images.src, images.dst, format);
    }
}

bool GLObjects_QueryFeature(uint32_t feature) {
    // Numbers out of range are the caller's mistake and are caught here. What reaches the default
    // is a valid feature that this renderer doesn't offer.
    VERIFY(feature < MKS_NUM_FEATURES);
    switch (feature) {
        case MKS_FEATURE_FAST_PRESENT:
        case 4:  // 4, 5 and 13 are known to the adapter
        case 5:
        case MKS_FEATURE_3D:
        case 13:
            return true;
        case MKS_FEATURE_TRANSFER_BUFFERS:
            return mks.config.glAllowTransferFromBuffer;
        case MKS_FEATURE_VIDEO:
            return GLVideo_IsSupported();
        default:
            return false;
    }
}

// Designated initialisers have to follow the order in which Shim3DOps declares its members, so a
// new entry goes in at its place and not at the end. The lambdas capture nothing: they work from
// their arguments and glManager.
const Shim3DOps shim3DOpsGLManager = {
    .CreateContext = GLContext_Create,
    .DestroyContext = GLContext_Destroy,
    .GetSurfaceDimension =
        [](uint32_t sid) {
            const GLSurface* const surface = GLManager_GetSurface(sid);
            // Without a surface the answer is the 2D kind, so the caller always gets a valid
            // value.
            return static_cast<MKSSurfaceUsageKind>(surface ? surface->usageKind : MKS_USAGE_2D);
        },
    .IsSurfaceSRGB =
        [](uint32_t sid) {
            const GLSurface* const surface = GLManager_GetSurface(sid);
            // Buffers are ruled out before the texture's storage is looked at. sRGB storage counts
            // only if the host can also switch decoding.
            return surface && !surface->IsBuffer() && glManager.srgbDecode &&
                   surface->gl.srgbStorage;
        },
    .PredCopyRegion = GLDraw_PredCopyRegion,
    .PredCopy = GLDraw_PredCopy,
    .PredConvertRegion = GLDraw_PredConvertRegion,
    .PredConvert = GLDraw_PredConvert,
    .PredResolveCopy = GLDraw_PredResolveCopy,
    .StretchBlt = StretchBlt,
    .GenerateMipmaps =
        [](Shim3DView* view, uint32_t filter) {
            // A null view is skipped here, before the cast and the call.
            if (view) {
                GLTextureView_GenerateMips(static_cast<GLTextureView*>(view), filter);
            }
        },
    .GenMips = GLDraw_GenMips,
    .DestroyShader = GLShader_Destroy,
    .Clear = GLDraw_Clear,
    .ClearRenderTargetView = GLDraw_ClearRenderTargetView,
    .ClearDepthStencilView = GLDraw_ClearDepthStencilView,
    .DefineShader = GLShader_Define,
    .CreateSampler = [](const Shim3DSamplerDesc& desc) -> Shim3DSampler* {
        return GLSampler_Create(GLSamplerDesc_FromGuest(desc));
    },
    .DestroySampler =
        [](Shim3DSampler* sampler) { GLSampler_Destroy(static_cast<GLSampler*>(sampler)); },
    .ColorFill = GLLogicOps_ColorFill,
    .GetCaps = GetCaps,
    .Draw = GLDraw_Draw,
    .DrawIndexed = GLDraw_DrawIndexed,
    .DrawInstanced = GLDraw_DrawInstanced,
    .DrawIndexedInstanced = GLDraw_DrawIndexedInstanced,
    .DrawAuto = GLDraw_DrawAuto,
    .DefineSurface = GLObjects_DefineSurface,
    .DestroySurface = GLObjects_DestroySurface,
    .CreateView = CreateView,
    .DestroyView =
        [](Shim3DView* view) { GLTextureView_Destroy(static_cast<GLTextureView*>(view)); },
    .CreateStreamOutput = [](std::span<const MKSRenderStreamOutputEntry> entries, uint32_t stride)
        -> Shim3DStreamOutput* { return GLStreamOut_DefineDecl(entries, stride); },
    .DestroyStreamOutput =
        [](Shim3DStreamOutput* declaration) {
            GLStreamOut_DestroyDecl(static_cast<GLStreamOutput*>(declaration));
        },
    .SetSurfaceSOState = GLStreamOut_SetBufferState,
    .GetSurfaceSOState = GLStreamOut_GetBufferState,
    .TransferFromBuffer =
        [](uint32_t src, uint32_t srcOffset, uint32_t srcPitch, uint32_t srcSlicePitch,
           const MKSRenderImageId& dst, const MKSRenderBox& dstBox) {
            // The source is a surface id, the target an image within a surface. Both must exist
            // before the offsets and pitches are passed on.
            GLSurface* const buffer = GLManager_GetSurface(src);
            const GLSurfaceImage image = GLSurface_GetImage(dst);
            if (buffer && image.surface) {
                GLSurfaceBuffer_CopyToTexture(buffer, srcOffset, srcPitch, srcSlicePitch, image,
                                              dstBox);
            }
        },
    .PredTransferFromBuffer = GLDraw_PredTransferFromBuffer,
    .CreateBlendState = [](bool alphaToCoverage, bool independentBlend,
                           std::span<const MKSRenderBlendTarget> targets) -> Shim3DBlendState* {
        return GLBlendState_Create(alphaToCoverage, independentBlend, targets);
    },
    .DestroyBlendState =
        [](Shim3DBlendState* state) { GLBlendState_Destroy(static_cast<GLBlendState*>(state)); },
};
