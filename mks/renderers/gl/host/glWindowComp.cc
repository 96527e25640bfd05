// Shows the host's windows with GL: the presentation back-end for the GL renderers.
#include "lib/log/log.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/renderMain.h"

namespace {

bool Start() {
    const bool isStarted = GLHost_StartCompose();
    if (isStarted) {
        Log("GLWindow: successfully started by HWinMux to do window composition.\n");
    }
    return isStarted;
}

void WindowChanged(const SWBWindow& window, uint32_t changes) {
    if (changes & SWB_WINDOW_DESTROYED) {
        GLHost_DestroyWindow(window.id);
    } else if (changes & (SWB_WINDOW_DEST | SWB_WINDOW_HOST)) {
        (void)GLHost_DefineWindow(window);  // a refusal leaves it as it was
    }
}

bool Draw(uint32_t surface, const MKSRenderBox& box, uint32_t width, uint32_t height) {
    return RenderMain_GetActiveRenderer() == MKS_RENDERER_GL_BASIC
               ? GLBasicPresentToWindow(surface, box, width, height)
               : GLSurface_Present(surface, box, width, height);
}

// The hidden buffer is lost at each swap, so all of the window is drawn.
bool PresentWindow(const SWBWindow& window, uint32_t surface, const miRegion& region) {
    if (miRegionBoxes(region).empty()) {
        return true;
    }
    const miBox rect = SWBWindow_GetHostRect(window);
    const auto width = static_cast<uint32_t>(std::max(rect.x2, 0));
    const auto height = static_cast<uint32_t>(std::max(rect.y2, 0));
    if (width == 0 || height == 0) {
        return true;
    }
    if (!GLHost_MakeWindowCurrent(window.id)) {
        return true;  // it has gone, and another attempt wouldn't help
    }
    if (!Draw(surface, {0, 0, 0, width, height, 1}, width, height)) {
        return false;
    }
    GLHost_SwapBuffers();
    return true;
}

}  // namespace

const HWinMuxBackendOps glWindowHWinCompOps = {
    .Start = Start,
    .Stop = GLHost_StopCompose,
    .WindowChanged = WindowChanged,
    .PreDefineWindow = [](const SWBWindow& window,
                          uint32_t) { return GLHost_DefineWindow(window); },
    .WindowDestroyed = [](const SWBWindow& window) { GLHost_DestroyWindow(window.id); },
    .FindWindowByHostWindow = GLHost_FindWindow,
    .GetWindowHandles = GLHost_GetWindowHandles,
    .PresentWindow = PresentWindow,
};
