/*
 * Puts together the video back-ends of the 2D GL renderer and draws their pictures into its
 * surfaces. Starting loads the XvBA library before the shared video code gets the list of
 * back-ends, and stopping ends that code before the library goes away. A back-end that has its
 * picture in a GL texture calls the copy function, which draws it into the framebuffer of the
 * target surface.
 */
#include "mks/renderers/glBasic/glBasicVideo.h"

#include <array>

#include "mks/main/mks.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/renderers/glBasic/glBasicShader.h"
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

// The first three keep pictures in the GPU, and the last copies them through memory.
constexpr std::array kBackends = {&glBasicVideoVAAPI, &glBasicVideoXvBA, &glBasicVideoVDPAU,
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

bool GLBasicVideo_CopyTexture(uint32_t texture, const VideoPictureSize& size, uint32_t sid) {
    const GLBasicSurface& surface = glBasic.surfaces[sid];
    if (!surface.isComplete || !GLBasicUseProgram(GLBasicProgram::BlitXRGB)) {
        return false;
    }
    _vmglBindFramebuffer(GL_FRAMEBUFFER, surface.framebuffer);
    _vmglBindTexture(GL_TEXTURE_2D, texture);
    // It has one level, and GL expects more unless it is told.
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    // One rectangle is both source and target, so nothing is scaled.
    const GLBasicRect all = {0, 0, width, height, width, height};
    GLBasicDrawQuad(all, all);
    return true;
}

void GLBasicVideo_Stop() {
    BasicVideo_Stop();
    XVBA_Unload();
}
