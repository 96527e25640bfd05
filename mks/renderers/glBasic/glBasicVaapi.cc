// VA-API for the 2D-only GL renderer: pictures stay in the GPU, where GLX makes textures of
// pixmaps.
#include "mks/renderers/gl/video/vaapiPixmap.h"
#include "mks/renderers/glBasic/glBasicVideo.h"
#include "mks/renderers/video/basicVaapi.h"

namespace {

std::unique_ptr<VAAPIPixmap> last;

bool Copy(VADisplay display, VASurfaceID picture, const VideoPictureSize& size, uint32_t sid) {
    if (!VAAPIPixmap::IsSupported()) {
        return false;
    }
    const MKSRenderRect all = {0, 0, size.width, size.height};
    VAAPIPixmap& pixmap = VAAPIPixmap_Get(&last, size);
    return pixmap.Draw(display, picture, all, all) &&
           GLBasicVideo_CopyTexture(pixmap.GetTexture(), size, sid);
}

constexpr BasicVaapiOutput kByGLX = {
    .Stop = [] { last = nullptr; },
    .Copy = Copy,
};

}  // namespace

const BasicVideoBackend glBasicVideoVAAPI = BasicVaapi_MakeBackend<kByGLX>();
