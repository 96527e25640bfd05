// The software 3D renderer: the shared 3D implementation over a rasterizer that was loaded.
//
// The rasterizer is no part of this system (plugin/swPluginLoader.h); without it the renderer
// doesn't start, and the registry tries the next one.
#include <algorithm>
#include <cmath>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/shim/shimOps.h"
#include "mks/renderers/software/SWRenderOps.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

namespace {

constexpr uint32_t kConstantBuffers = 14;

// What stands for a fence where the rasterizer has nothing to wait for.
constexpr uint64_t kNoFence = 1;

}  // namespace

const Shim3DOps& SWRenderOps_GetShimOps() {
    static const Shim3DOps ops = [] {
        Shim3DOps table = {};
        table.CreateContext = svga2_define_context;
        table.DestroyContext = svga2_destroy_context;
        table.GetSurfaceDimension = [](uint32_t sid) {
            const svga2_surface* surface = svga2->surfaces.Get(sid);
            return surface ? surface->kind : MKS_USAGE_BUFFER;
        };
        table.IsSurfaceSRGB = [](uint32_t) { return true; };
        table.CreateSampler = svga2_create_sampler;
        table.DestroySampler = [](Shim3DSampler* sampler) {
            delete static_cast<svga2_sampler*>(sampler);
        };
        table.ColorFill = svga2_color_fill;
        table.GetCaps = [](Shim3DCaps* caps) {
            *caps = {};
            caps->outputGamma = caps->alphaTest = caps->geometryPrograms = 1;
            caps->pointSprites = caps->widePoints = caps->clipPlanes = caps->knownShaders = 1;
        };
        table.DefineSurface = svga2_define_surface;
        table.DestroySurface = svga2_destroy_surface;
        table.CreateView = svga2_createView;
        table.DestroyView = svga2_destroyView;
        table.CreateBlendState = svga2_create_blend;
        table.DestroyBlendState = [](Shim3DBlendState* blend) {
            delete static_cast<svga2_blend*>(blend);
        };
        svga2_fill_draw_ops(&table);
        svga2_fill_copy_ops(&table);
        return table;
    }();
    return ops;
}

namespace {

// ---- Start and stop ----

SVGA3dRendererLimits GetLimits() {
    SWPScreen* const screen = svga2->screen;
    const auto levels = [&](SWPIntCapability capability) {
        return static_cast<uint32_t>(std::clamp(screen->ops->getInt(screen, capability), 1, 16));
    };
    const auto value = [&](SWPFloatCapability capability) {
        return screen->ops->getFloat(screen, capability);
    };
    const bool sm41 = mks.config.swEnableSM41;
    SVGA3dRendererLimits limits;
    limits.supports3D = true;
    limits.dxContext = true;
    limits.sm41 = limits.multisample2x = limits.multisample4x = sm41;
    limits.maxPointSize = value(SWP_MAX_POINT_SIZE);
    limits.maxTextureSize = 1u << (std::min(levels(SWP_LEVELS_2D), levels(SWP_LEVELS_CUBE)) - 1);
    limits.maxVolumeExtent = 1u << (levels(SWP_LEVELS_3D) - 1);
    limits.maxTextureAnisotropy = static_cast<uint32_t>(value(SWP_MAX_ANISOTROPY));
    limits.lineAA = limits.lineStipple = true;
    limits.maxLineWidth = std::trunc(value(SWP_MAX_LINE_WIDTH));
    limits.maxAALineWidth = std::trunc(value(SWP_MAX_SMOOTH_LINE_WIDTH));
    limits.dxProvokingVertex = true;
    limits.dxMaxConstantBuffers = kConstantBuffers;
    limits.logicOps = limits.logicBlendOps = limits.allowD16L16Copy = true;
    return limits;
}

bool Start(SVGA3dRendererLimits* limits) {
    *limits = {};
    if (!SVGA3DSWPlugin_Load()) {
        Log("Initialization of SW renderer plugin failed, software renderer is not available.\n");
        return false;
    }
    if (!SVGA3DSWPlugin_StartRendering3d()) {
        return false;
    }
    Shim3D_Start(&SWRenderOps_GetShimOps(), &MKSRenderOpsSW);
    *limits = GetLimits();
    return true;
}

void Stop() {
    Shim3D_Stop();
    SVGA3DSWPlugin_StopRendering3d();
}

// ---- Surfaces ----

// Callers count on getting memory. For a surface that the rasterizer doesn't have it is zeros, and
// what is written there is lost.
void MapImageBox(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
                 MKSRenderImageMap* map) {
    svga2_map(image, box, mode, map);
    if (map->data) {
        return;
    }
    map->format = mksRenderOps.surfaces[image.surfaceId].format;
    map->extent = {box.width, box.height, box.depth};
    map->rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(map->format), map->extent);
    SVGA3dSurface_ComputeSlicePitch(map);
    map->image = image;
    map->box = box;
    map->mode = mode;
    map->data = static_cast<uint8_t*>(
        MKSMemMgrSafeCalloc(MKSMemTag::Shim3D, map->extent.depth, map->slicePitch));
}

void UnmapImage(MKSRenderImageMap* map) {
    if (map->inner) {
        svga2_unmap(map);
    } else {
        MKSMemMgrFree(MKSMemTag::Shim3D, std::exchange(map->data, nullptr));
    }
}

void MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    const Svga3dExtent size =
        SVGA3dExtent_MipLevel(mksRenderOps.surfaces[image.surfaceId].extent, image.mipLevel);
    MapImageBox(image, {0, 0, 0, size.width, size.height, size.depth}, mode, map);
}

bool QueryFeature(uint32_t feature) {
    VERIFY(feature < MKS_NUM_FEATURES);
    return feature == MKS_FEATURE_MULTIPLE_MAPS || feature == MKS_FEATURE_TRANSFER_BUFFERS ||
           feature == MKS_FEATURE_3D;
}

// ---- Fences ----

uint64_t CreateFence() {
    SWPFence* fence = nullptr;
    svga2->pipe->ops->flush(svga2->pipe, &fence, 0);
    return fence ? reinterpret_cast<uintptr_t>(fence) : kNoFence;
}

bool WaitFence(uint64_t value, uint64_t timeoutNs) {
    if (value == 0 || value == kNoFence) {
        return true;
    }
    auto* const fence = reinterpret_cast<SWPFence*>(value);
    SWPScreen* const screen = svga2->screen;
    if (!screen->ops->waitFence(screen, fence, timeoutNs)) {
        return false;
    }
    screen->ops->releaseFence(screen, fence);
    return true;
}

using Generic = MKSRenderGeneric<MKSRenderOpsSW>;

}  // namespace

const MKSRenderOpsTable MKSRenderOpsSW = {
    .Start = Start,
    .Stop = Stop,
    .CreateContext = Shim3D_CreateContext,
    .DestroyContext = Shim3D_DestroyContext,
    .DefineSurface = Shim3D_DefineSurface,
    .DestroySurface = Shim3D_DestroySurface,
    .ClearSurface = Generic::ClearSurface,
    .SurfaceCopy = svga2_surface_copy,
    .CopyWithinSurface = Generic::CopyWithinSurface,
    .PaletteBlit = Generic::PaletteBlit,
    .ZeroSurface = Generic::ZeroSurface,
    .SurfaceStretchBlt = Shim3D_SurfaceStretchBlt,
    .ScaledBlit = Generic::ScaledBlit,
    .ColorKeyBlit = Generic::ColorKeyBlit,
    .ScreenRegionRead = Generic::ScreenRegionRead,
    .GenerateMipmaps = Shim3D_GenerateMipmaps,
    .WriteSurfaceBox = Generic::WriteSurfaceBox,
    .ReadSurfaceBox = Generic::ReadSurfaceBox,
    .WriteImages = Shim3D_WriteMultisample,
    .ReadbackImage = Shim3D_ReadMultisample,
    .MapImage = MapImage,
    .UnmapImage = UnmapImage,
    .MapImageBox = MapImageBox,
    .UnmapImageBox = UnmapImage,
    .DefineShader = Shim3D_DefineShader,
    .DestroyShader = Shim3D_DestroyShader,
    .QueryFeature = QueryFeature,
    .DrawPrimitives = Shim3D_DrawPrimitives,
    .ClearLegacy = Shim3D_ClearLegacy,
    .CreateQuery = svga2_create_query,
    .BeginQuery = svga2_begin_query,
    .EndQuery = svga2_end_query,
    .GetQueryResult = svga2_get_query_result,
    .DestroyQuery = svga2_destroy_query,
    .CreateFence = CreateFence,
    .DestroyFence = [](uint64_t fence) { WaitFence(fence, UINT64_MAX); },
    .IsFenceSignalled = [](uint64_t fence) { return WaitFence(fence, 0); },
    .LogicOpsBitBlt = svga2_bit_blit,
    .BasicBitBlt = svga2_bit_blit,
    .LogicOpsTransBlt = svga2_color_key_blit,
    .LogicOpsStretchBlt = [](const MKSRenderImageId&, const MKSRenderImageId&, uint16_t, uint16_t,
                             const MKSRenderBox&, const MKSRenderBox&) {},
    .LogicOpsColorFill = Shim3D_LogicOpsColorFill,
    .FillRect = Shim3D_FillRect,
    .LogicOpsAlphaBlend = svga2_alpha_blend,
    .BasicAlphaBlend =
        [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t flags,
           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
            svga2_alpha_blend(src, dst, 0xFF, flags, srcBox, dstBox);
        },
    .LogicOpsClearTypeBlend = svga2_clear_type_blend,
    .DebugMarker = [](const char*) {},
    .FillSurfaceOnes = Generic::FillSurfaceOnes,
    .DXDefineContext = Shim3D_DXDefineContext,
    .DXDestroyContext = Shim3D_DXDestroyContext,
    .DXDraw = Shim3D_DXDraw,
    .DXDrawIndexed = Shim3D_DXDrawIndexed,
    .DXDrawInstanced = Shim3D_DXDrawInstanced,
    .DXDrawIndexedInstanced = Shim3D_DXDrawIndexedInstanced,
    .DXDrawAuto = Shim3D_DXDrawAuto,
    .DXClearRenderTargetView = Shim3D_DXClearRenderTargetView,
    .DXClearDepthStencilView = Shim3D_DXClearDepthStencilView,
    .DXPredCopyRegion = Shim3D_DXPredCopyRegion,
    .DXPredCopy = Shim3D_DXPredCopy,
    .DXPredConvertRegion = Shim3D_DXPredConvertRegion,
    .DXPredConvert = Shim3D_DXPredConvert,
    .DXResolveCopy = [](const MKSRenderImageId& dst, const MKSRenderImageId& src,
                        uint32_t) { svga2_resolve(src, dst); },
    .DXPredResolveCopy = Shim3D_DXPredResolveCopy,
    .DXPresentBlt = Shim3D_DXPresentBlt,
    .DXGenMips = Shim3D_DXGenMips,
    .DXTransferFromBuffer = Shim3D_DXTransferFromBuffer,
    .DXPredTransferFromBuffer = Shim3D_DXPredTransferFromBuffer,
    .DXDefineShaderResourceView = Shim3D_DXDefineShaderResourceView,
    .DXDestroyShaderResourceView = Shim3D_DXDestroyShaderResourceView,
    .DXDefineRenderTargetView = Shim3D_DXDefineRenderTargetView,
    .DXDestroyRenderTargetView = Shim3D_DXDestroyRenderTargetView,
    .DXDefineDepthStencilView = Shim3D_DXDefineDepthStencilView,
    .DXDestroyDepthStencilView = Shim3D_DXDestroyDepthStencilView,
    .DXDefineElementLayout = Shim3D_DXDefineElementLayout,
    .DXDestroyElementLayout = Shim3D_DXDestroyElementLayout,
    .DXDefineBlendState = Shim3D_DXDefineBlendState,
    .DXDestroyBlendState = Shim3D_DXDestroyBlendState,
    .DXDefineDepthStencilState = Shim3D_DXDefineDepthStencilState,
    .DXDestroyDepthStencilState = Shim3D_DXDestroyDepthStencilState,
    .DXDefineRasterizerState = Shim3D_DXDefineRasterizerState,
    .DXDestroyRasterizerState = Shim3D_DXDestroyRasterizerState,
    .DXDefineSamplerState = Shim3D_DXDefineSamplerState,
    .DXDestroySamplerState = Shim3D_DXDestroySamplerState,
    .DXDefineShader = Shim3D_DXDefineShader,
    .DXDestroyShader = Shim3D_DXDestroyShader,
    .DXDefineStreamOutput = Shim3D_DXDefineStreamOutput,
    .DXDestroyStreamOutput = Shim3D_DXDestroyStreamOutput,
    .SetBufferStreamOutState = Shim3D_SetBufferStreamOutState,
    .GetBufferStreamOutState = Shim3D_GetBufferStreamOutState,
    .DXCreateQuery = svga2_create_query,
    .DXBeginQuery = svga2_begin_query,
    .DXEndQuery = svga2_end_query,
    .DXGetQueryResult = svga2_get_query_result,
    .DXDestroyQuery = svga2_destroy_query,
};
