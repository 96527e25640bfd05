// The host's OpenGL library, which is loaded when a GL renderer starts.
//
// Every GL function NAME is called through the pointer _vmNAME, and every extension E is tested
// through vmE.present:
//
//     if (vmGL_ARB_clear_texture.present) _vmglClearTexImage(...);
//
// Drivers hand out an address for any name, so only an extension's flag, or the version, tells
// whether a function may be called. While no library is loaded, a call ends the process.
//
// The pointers of GLX and EGL are in vmglWindow.h. Loading happens on the thread that starts the
// renderer, before any other GL work.
#pragma once

#define GL_GLEXT_PROTOTYPES 1
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdint>
#include <string_view>

// Of GL_INTEL_texture_from_handle, which the headers lack: makes the texture that is bound one of
// memory of the kernel's graphics driver.
void glTextureFromHandleINTEL(GLenum target, GLint level, GLint internalFormat, GLsizei width,
                              GLsizei height, uintptr_t handle, GLenum format, GLenum type);

#define GL_FUNCTION(name) extern decltype(&name) _vm##name;
#include "mks/renderers/gl/host/glFunctions.inc"
#undef GL_FUNCTION

struct VMGLExtension {
    bool present;
    const char* name;
};
#define GL_EXTENSION(name) extern VMGLExtension vm##name;
#include "mks/renderers/gl/host/glExtensions.inc"
#undef GL_EXTENSION

// What the pointers hold while nothing is loaded.
[[noreturn]] void DLSym_Null();

// Load the libraries, once: later calls give the first one's result. EGL stays loaded. False, with
// the reason in the log.
[[nodiscard]] bool VMGL_LoadEGL();
[[nodiscard]] bool VMGL_LoadGL();
void VMGL_UnloadGL();
// Contexts are EGL's from here to VMGL_UnloadGL, and GLX's otherwise.
void VMGL_SetEGLDisplay(void* display);

// With a context current: reads its version and extensions. The settings "vmgl.EXTENSION" switch
// an extension on or off whatever the driver says.
enum class VMGLReport : bool { Quiet, Log };
void VMGL_QueryInfo(VMGLReport report, const char* prefix);
// Before there is a context: the extensions of the window system.
void VMGL_RefreshExtensions();

// All false before VMGL_QueryInfo. Versions of GLSL are 150, 400 and so on; texts are compared
// without regard to case.
bool VMGL_VersionAtLeast(int32_t major, int32_t minor);
bool VMGL_GLSLVersionAtLeast(int32_t version);
bool VMGL_VendorContains(std::string_view text);
bool VMGL_RendererContains(std::string_view text);
// The outputs stay as they are for other vendors.
void VMGL_GetNvidiaDriverVersion(int32_t* major, int32_t* minor);

const char* VMGL_ErrorString(GLenum error);
// The pending error, which is logged behind `context`; 0 for none.
GLenum VMGL_CheckError(const char* context);
