#include "mks/renderers/glBasic/glBasicVideo.h"

#include <array>

#include "mks/main/mks.h"
#include "mks/renderers/video/xvbaLib.h"

namespace {

// "H264" and "BGL".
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
    " ***   **  *    "
    " *  * *    *    "
    " ***  * ** *    "
    " *  * *  * *    "
    " ***   **  **** "
    "                ";

constexpr std::array kBackends = {&basicVideoVAAPI, &glBasicVideoXvBA, &glBasicVideoVDPAU,
                                  &basicVideoVDPAU};

}  // namespace

void GLBasicVideo_Start() {
    if (!mks.config.enableHardwareVideo) {
        BasicVideo_Start(mksRenderOpsGLBasic, kWatermark, {});
        return;
    }
    XVBA_Load();
    BasicVideo_Start(mksRenderOpsGLBasic, kWatermark, kBackends);
}

void GLBasicVideo_Stop() {
    BasicVideo_Stop();
    XVBA_Unload();
}
