// The GL renderer's start and stop, and its table of render operations. See glManager.h.
#include "lib/log/log.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glObjects.h"
#include "mks/renderers/gl/glQuery.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/surfaces/glChangeMap.h"
#include "mks/renderers/gl/surfaces/glLogicOps.h"
#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/gl/video/glVideo.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/shim/shimOps.h"

namespace {

// Takes down what GLRenderer_Start built. The shim, which was handed the GL operations at the
// start, goes before the manager behind them. The host was started first and goes last.
void GLRenderer_Stop() {
    // If the manager isn't started, stopping the host is all that remains to be done.
    if (glManager.started) {
        Log("GL Renderer: Stopping\n");
        Shim3D_Stop();
        GLVideo_Stop();
        GLManager_Exit();
        GLVideo_UnloadLibraries();
    }
    GLHost_Stop();
}

// Brings up the host, the manager, video and the shim, in that order. Only the first two can make
// it return false; what happens in the video calls isn't looked at. The limits are zeroed before
// anything else, so a failed start leaves the caller with empty ones rather than old ones.
bool GLRenderer_Start(SVGA3dRendererLimits* limits) {
    *limits = {};
    if (!GLHost_Start(GLHostLoss::GoOffScreen)) {
        // Static, so that the throttling spans repeated attempts to start.
        static uint32_t counter = 0;
        WarningThrottled(&counter, "GLWindow: GLHost init failed\n");
        return false;
    }
    // GL can be asked about itself only when there is a context, so this has to wait for the host.
    VMGL_QueryInfo(VMGLReport::Log, "GLRenderer: ");
    if (!GLManager_Init()) {
        Warning("GLWindow: GLManager alloc failed\n");
        // The host is running by now, so this path has to undo that itself before it reports
        // failure.
        GLHost_Stop();
        return false;
    }
    // This is the same string by which GLQuirk_Check remembers its probes, so the log shows whose
    // quirks are in use.
    Log("GL Renderer: Starting on \"%s\"\n",
        reinterpret_cast<const char*>(_vmglGetString(GL_RENDERER)));
    GLVideo_LoadLibraries();
    GLVideo_Start();
    // Fills in the limits that were zeroed above, once the manager has been initialized.
    GLManager_GetRenderCaps(limits);
    // Comes last, when the manager and video are up, because it connects the shim to both the GL
    // operations and the table below. Many entries of that table are the shim's own functions.
    Shim3D_Start(&shim3DOpsGLManager, &MKSRenderOpsGL);
    return true;
}

using Generic = MKSRenderGeneric<MKSRenderOpsGL>;

}  // namespace

// Designated initializers must keep the order in which the struct declares its members. Entries
// named Shim3D_ go through the layer that GLRenderer_Start connects to GL, others go straight to
// GL code, and those of Generic come from a template that is given this very table. The query
// entries with and without DX are the same functions, so their ids come from one pool. UnmapImage
// and UnmapImageBox are also one function, which therefore has to finish maps of both sorts.
const MKSRenderOpsTable MKSRenderOpsGL = {
    .Start = GLRenderer_Start,
    .Stop = GLRenderer_Stop,
    .CreateContext = Shim3D_CreateContext,
    .DestroyContext = Shim3D_DestroyContext,
    .DefineSurface = Shim3D_DefineSurface,
    .DestroySurface = Shim3D_DestroySurface,
    .ClearSurface = GLObjects_ZeroSurface,
    .SurfaceCopy = GLObjects_SurfaceCopy,
    .CopyWithinSurface = Generic::CopyWithinSurface,
    .PaletteBlit = GLManagerUtil_PaletteBlt,
    .ZeroSurface = GLObjects_ZeroSurface,
    .SurfaceStretchBlt = Shim3D_SurfaceStretchBlt,
    .ScaledBlit = GLObjects_ScaledBlit,
    .ColorKeyBlit = GLManagerUtil_ColorKeyOverlay,
    .ScreenRegionRead = GLChangeMap_ScreenRegionRead,
    .GenerateMipmaps = Shim3D_GenerateMipmaps,
    .WriteSurfaceBox = Generic::WriteSurfaceBox,
    .ReadSurfaceBox = Generic::ReadSurfaceBox,
    .WriteImages = Shim3D_WriteMultisample,
    .ReadbackImage = Shim3D_ReadMultisample,
    .MapImage = GLSurface_MapImage,
    .UnmapImage = GLSurface_UnmapImage,
    .MapImageBox = GLSurface_MapImageBox,
    .UnmapImageBox = GLSurface_UnmapImage,
    .DefineShader = Shim3D_DefineShader,
    .DestroyShader = Shim3D_DestroyShader,
    .QueryFeature = GLObjects_QueryFeature,
    .DrawPrimitives = Shim3D_DrawPrimitives,
    .ClearLegacy = Shim3D_ClearLegacy,
    .CreateQuery = GLQuery_Create,
    .BeginQuery = GLQuery_Begin,
    .EndQuery = GLQuery_End,
    .GetQueryResult = GLQuery_GetResult,
    .DestroyQuery = GLQuery_Destroy,
    .CreateFence = GLManagerUtil_FenceCreate,
    .DestroyFence = GLManagerUtil_FenceWait,
    .IsFenceSignalled = GLManagerUtil_FenceQuery,
    .LogicOpsBitBlt = GLLogicOps_BitBlt,
    .BasicBitBlt = GLLogicOps_BitBlt,
    .LogicOpsTransBlt = GLLogicOps_TransBlt,
    .LogicOpsStretchBlt = GLLogicOps_StretchBlt,
    .LogicOpsColorFill = Shim3D_LogicOpsColorFill,
    .FillRect = GLLogicOps_FillRect,
    .LogicOpsAlphaBlend = GLLogicOps_AlphaBlend,
    .BasicAlphaBlend = GLLogicOps_BasicAlphaBlend,
    .LogicOpsClearTypeBlend = GLLogicOps_ClearTypeBlend,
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
    .DXResolveCopy = GLObjects_DXResolveCopy,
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
    .DXCreateQuery = GLQuery_Create,
    .DXBeginQuery = GLQuery_Begin,
    .DXEndQuery = GLQuery_End,
    .DXGetQueryResult = GLQuery_GetResult,
    .DXDestroyQuery = GLQuery_Destroy,
    .CreateVideoDecoder = VideoRenderer_DefineDecoder,
    .DestroyVideoDecoder = VideoRenderer_DestroyDecoder,
    .VideoDecodeFrame = VideoRenderer_DecodeFrame,
    .VideoDecoderQuery = VideoRenderer_DecodeFrameFromPtr,
    .CreateVideoProcessor = GLRender_VideoDefineProcessor,
    .DestroyVideoProcessor = GLRender_VideoDestroyProcessor,
    .VideoProcessorBlt = GLRender_VideoProcessFrame,
};
