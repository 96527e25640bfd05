// VDPAU for the 2D-only GL renderer: pictures stay in the GPU, where GL_NV_vdpau_interop is.
#include "mks/renderers/gl/vdpauInterop.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/renderers/glBasic/glBasicShader.h"
#include "mks/renderers/glBasic/glBasicVideo.h"
#include "mks/renderers/video/basicVdpau.h"

namespace {

VDPAUSharedSurface<1> shared;  // what VDPAU has drawn, as GL sees it

bool Copy(VdpOutputSurface output, const VideoPictureSize& size, uint32_t sid) {
    const GLBasicSurface& surface = glBasic.surfaces[sid];
    if (!surface.isComplete || !GLBasicUseProgram(GLBasicProgram::BlitXRGB) ||
        !shared.Register(_vmglVDPAURegisterOutputSurfaceNV, output)) {
        return false;
    }
    shared.Map();
    _vmglBindFramebuffer(GL_FRAMEBUFFER, surface.framebuffer);
    _vmglBindTexture(GL_TEXTURE_2D, shared.GetTextures()[0]);
    // It has one level, and GL expects more unless it is told.
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    const GLBasicRect all = {0, 0, width, height, width, height};
    GLBasicDrawQuad(all, all);
    shared.Unmap();
    return true;
}

constexpr BasicVdpauOutput kByGL = {
    .Start = [] { return vmGL_NV_vdpau_interop.present && VDPAUInterop_Start(); },
    .Stop = [] { _vmglVDPAUFiniNV(); },
    .Copy = Copy,
    .Forget = [] { shared.Unregister(); },
};

}  // namespace

const BasicVideoBackend glBasicVideoVDPAU = {
    .name = "BVDPAU",
    .needsLongSlices = false,
    .Start = [] { return BasicVdpau_Start(kByGL); },
    .Stop = BasicVdpau_Stop,
    .createPicture = BasicVdpau_CreatePicture,
    .CreateDecoder = VDPAU_CreateDecoder,
    .CopyPicture = BasicVdpau_CopyPicture,
};
