// XvBA for the 2D-only GL renderer. Its driver writes pictures straight into GL's textures.
#include <map>
#include <utility>

#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/renderers/glBasic/glBasicVideo.h"
#include "mks/renderers/video/xvbaLib.h"

namespace {

// The last picture of each image, until its decoder takes it back.
std::map<std::pair<const VideoCacheSurface*, uint32_t>, XVBAPicture> pictures;

constexpr XVBARenderer kBasicTextures = {
    .OnDecoded =
        [](const VideoCacheKey& key, const XVBAPicture& picture) {
            pictures.insert_or_assign({key.surface, key.slice}, picture);
        },
    .OnDestroy =
        [](const VideoCacheKey& key, const XVBAPicture& picture) {
            const auto found = pictures.find({key.surface, key.slice});
            if (found != pictures.end() && found->second.surface == picture.surface) {
                pictures.erase(found);
            }
        },
};

bool CopyPicture(const VideoCacheKey& key, const VideoPicture*, const VideoPictureSize& size,
                 uint32_t sid) {
    const auto found = pictures.find({key.surface, key.slice});
    return found != pictures.end() && XVBA_CopyToTexture(found->second, GLHostX11_GetContext(),
                                                         glBasic.surfaces[sid].texture, size);
}

}  // namespace

const BasicVideoBackend glBasicVideoXvBA = {
    .host = XVBA_MakeBackend<kBasicTextures>("BXVBA"),
    .CopyPicture = CopyPicture,
};
