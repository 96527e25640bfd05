/*
 * Picks the kind of host that provides GL and forwards calls to it through a table of functions.
 * GLHost_Start sets the table and GLHost_Stop clears it; in between, "host" is non-null, and
 * without it the calls do nothing or report failure. A start may replace a vanished X server by
 * EGL off screen. Each time the context is made current it is checked for loss, which is posted
 * once so that the renderer can be restarted.
 */
#include "mks/renderers/gl/host/glHost.h"

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/main/mksMsg.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/swb/swbWindow.h"
#include "qev/checkpoint/checkpoint.h"

namespace {

// Under the GL lock.
const GLHostOps* host = nullptr;  // while its context exists
bool isLostReported = false;      // of that context
bool isSubstitute = false;        // it stands in for the X server that the process had
// Set by the first successful start with GLX and never cleared, so later starts know that a server
// has gone rather than never been there.
bool hadServer = false;

// The host's GPU or its driver was reset, and took all contexts with it.
bool WasReset() {
    // Without the extension there is no function to ask, and a reset goes unnoticed here.
    return vmGL_ARB_robustness.present && _vmglGetGraphicsResetStatusARB() != GL_NO_ERROR;
}

}  // namespace

void GLHost_MakeCurrent() {
    if (!host) {
        return;
    }
    bool isLost;
    if (host->MakeCurrent()) {
        isLost = WasReset();
    } else {
        static uint32_t counter = 0;
        WarningThrottled(&counter, "GLHost: The host's GL context can't be made current\n");
        isLost = true;
    }
    // This runs very often, and a lost context stays lost. The flag limits it to one action until
    // GLHost_Start has made a new context.
    if (isLost && !isLostReported) {
        isLostReported = true;
        MKS_PostAction(MKSAction::RendererLost);
    }
}

void GLHost_ReleaseCurrent() {
    if (host) {
        if (glManager.started) {
            GLContextMux_Deactivate();  // queries don't follow the context to another thread
        }
        host->ReleaseCurrent();
    }
}

bool GLHost_Start(GLHostLoss loss) {
    const GLHostOps* ops = mks.config.enableEGL ? &eglHostOps : &glxHostOps;
    bool isStarted = ops->Start();
    // Four things must come together: the configured host failed, the caller accepts going off
    // screen, and either a server was used before or the machine is being restored. A first start
    // without a server therefore fails.
    isSubstitute =
        !isStarted && loss == GLHostLoss::GoOffScreen && (hadServer || Checkpoint_IsRestoring());
    if (isSubstitute) {
        static uint32_t counter = 0;
        LogThrottled(&counter, "GLHost: There is no X server any more. Trying without one\n");
        ops = &eglHostOps;
        isStarted = ops->Start();
    }
    if (!isStarted) {
        // The user is told only if GLX was wanted and has never worked in this process. A server
        // lost later isn't a matter of drivers.
        if (!hadServer && !mks.config.enableEGL) {
            MKS_PostMsg(MsgSeverity::Warning,
                        "@&!*@*@(msg.glX.noHardwareAccel)Hardware graphics acceleration is not "
                        "available. As a result, this virtual machine may experience very low "
                        "graphics performance. Follow the instructions provided by your graphics "
                        "card vendor or Linux distribution in order to update your computer's "
                        "OpenGL drivers.");
        }
        VMGL_UnloadGL();
        return false;
    }
    host = ops;
    hadServer |= ops == &glxHostOps;
    isLostReported = false;
    return true;
}

void GLHost_Stop() {
    // The host destroys its context while the GL library is still loaded, so unloading comes last.
    if (host) {
        host->Stop();
        host = nullptr;
        VMGL_UnloadGL();
    }
}

// What a substitute draws into windows nobody sees. Another back-end shows them.
bool GLHost_StartCompose() { return host && !isSubstitute && host->StartCompose(); }
void GLHost_StopCompose() {
    if (host) {
        host->StopCompose();
    }
}
bool GLHost_DefineWindow(const SWBWindow& window) { return host && host->DefineWindow(window); }
void GLHost_DestroyWindow(uint32_t id) {
    if (host) {
        host->DestroyWindow(id);
    }
}
uint32_t GLHost_FindWindow(uint64_t hostWindow) {
    return host ? host->FindWindow(hostWindow) : SWB_NO_WINDOW;
}
bool GLHost_GetWindowHandles(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow) {
    return host && host->GetWindowHandles(id, hostWindow, backendWindow);
}
bool GLHost_MakeWindowCurrent(uint32_t id) { return host && host->MakeWindowCurrent(id); }
void GLHost_SwapBuffers() {
    if (host) {
        host->SwapBuffers();
    }
}
