// The host's GL: one context, and the windows in which it can show something.
//
// Two kinds of host provide it: GLX on an X server (glxHost.cc), and EGL off screen, also without
// an X server (eglHost.cc). "mks.enableEGL" chooses.
#pragma once

#include <cstdint>

struct SWBWindow;

// Makes the renderer's context current on the calling thread, which holds the GL lock, or gives it
// up. Nothing happens while no GL is loaded.
void GLHost_MakeCurrent();
void GLHost_ReleaseCurrent();

// For the renderer's start and stop. False, with the reason in the log. Afterwards the context is
// current.
//
// A renderer may have to start again after the X server has gone, also for a machine that is
// resumed without one. For a guest with 3D that is done off screen, so that remote viewers see the
// guest again.
enum class GLHostLoss { Fail, GoOffScreen };
[[nodiscard]] bool GLHost_Start(GLHostLoss loss);
void GLHost_Stop();

// ---- Windows. Under the MKS lock --------------------------------------------------------------

// Whether the host's windows are on the display that GL draws on. True holds the display until
// GLHost_StopCompose.
[[nodiscard]] bool GLHost_StartCompose();
void GLHost_StopCompose();
[[nodiscard]] bool GLHost_DefineWindow(const SWBWindow& window);  // creates or resizes it
void GLHost_DestroyWindow(uint32_t id);
uint32_t GLHost_FindWindow(uint64_t hostWindow);  // or SWB_NO_WINDOW
bool GLHost_GetWindowHandles(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow);
// Draws go to the window's hidden buffer from here, and appear with GLHost_SwapBuffers, which also
// ends that. False for a window that has gone.
[[nodiscard]] bool GLHost_MakeWindowCurrent(uint32_t id);
void GLHost_SwapBuffers();

// The context of GLX, for libraries that share textures with it. Null while there is none.
void* GLHostX11_GetContext();

// ---- What a kind of host fills in -------------------------------------------------------------

struct GLHostOps {
    bool (*Start)();
    void (*Stop)();
    bool (*MakeCurrent)();
    void (*ReleaseCurrent)();
    bool (*StartCompose)();
    void (*StopCompose)();
    bool (*DefineWindow)(const SWBWindow& window);
    void (*DestroyWindow)(uint32_t id);
    uint32_t (*FindWindow)(uint64_t hostWindow);
    bool (*GetWindowHandles)(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow);
    bool (*MakeWindowCurrent)(uint32_t id);
    void (*SwapBuffers)();
};
extern const GLHostOps glxHostOps;
extern const GLHostOps eglHostOps;
