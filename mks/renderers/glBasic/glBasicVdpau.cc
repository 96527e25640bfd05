// VDPAU for the 2D-only GL renderer: pictures stay in the GPU, where GL_NV_vdpau_interop is.
#include "mks/renderers/gl/video/vdpauInterop.h"
#include "mks/renderers/glBasic/glBasicVideo.h"
#include "mks/renderers/video/basicVdpau.h"

namespace {

VDPAUSharedSurface<1> shared;  // what VDPAU has drawn, as GL sees it

bool Copy(VdpOutputSurface output, const VideoPictureSize& size, uint32_t sid) {
    if (!shared.Register(_vmglVDPAURegisterOutputSurfaceNV, output)) {
        return false;
    }
    shared.Map();
    const bool isCopied = GLBasicVideo_CopyTexture(shared.GetTextures()[0], size, sid);
    shared.Unmap();
    return isCopied;
}

constexpr BasicVdpauOutput kByGL = {
    .Start = [] { return vmGL_NV_vdpau_interop.present && VDPAUInterop_Start(); },
    .Stop = [] { _vmglVDPAUFiniNV(); },
    .Copy = Copy,
    .Forget = [] { shared.Unregister(); },
};

}  // namespace

const BasicVideoBackend glBasicVideoVDPAU = BasicVdpau_MakeBackend<kByGL>();
