// The video-only renderer: the basic one, with video that the host's hardware decodes.
//
// Surfaces are the basic renderer's, in memory, and so is all drawing. There is no 3D and no GL.
#include <array>

#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/video/basicVideo.h"

namespace {

// "H264" and "VA".
constexpr char kWatermark[] =
    "                "
    " * * ** *** * * "
    " * *  * *   * * "
    " *** ** *** *** "
    " * * *  * *   * "
    " * * ** ***   * "
    "                "
    "                "
    "                "
    "                "
    "  *   *   **    "
    "  *   *  *  *   "
    "   * *   ****   "
    "   * *   *  *   "
    "    *    *  *   "
    "                ";

constexpr std::array kBackends = {&basicVideoVAAPI, &basicVideoVDPAU};

bool Start(SVGA3dRendererLimits* limits) {
    if (!MKSRenderOpsBasic.Start(limits)) {
        return false;
    }
    BasicVideo_Start(MKSRenderOpsVABasic, kWatermark, kBackends);
    return true;
}

void Stop() {
    BasicVideo_Stop();
    MKSRenderOpsBasic.Stop();
}

void DestroySurface(uint32_t sid) {
    BasicVideo_SurfaceDestroyed(sid);
    MKSRenderOpsBasic.DestroySurface(sid);
}

MKSRenderOpsTable MakeTable() {
    MKSRenderOpsTable ops = MKSRenderOpsBasic;
    ops.Start = Start;
    ops.Stop = Stop;
    ops.DestroySurface = DestroySurface;
    ops.CreateVideoDecoder = VideoRenderer_DefineDecoder;
    ops.DestroyVideoDecoder = VideoRenderer_DestroyDecoder;
    ops.VideoDecodeFrame = VideoRenderer_DecodeFrame;
    ops.VideoDecoderQuery = VideoRenderer_DecodeFrameFromPtr;
    ops.CreateVideoProcessor = BasicVideo_DefineProcessor;
    ops.DestroyVideoProcessor = BasicVideo_DestroyProcessor;
    ops.VideoProcessorBlt = BasicVideo_ProcessFrame;
    return ops;
}

}  // namespace

// The basic renderer's table is constant, and so there before this one is made.
const MKSRenderOpsTable MKSRenderOpsVABasic = MakeTable();
