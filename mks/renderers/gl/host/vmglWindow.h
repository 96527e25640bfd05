// GLX and EGL of the host's GL library: see vmgl.h. Only what makes contexts and windows needs it.
#pragma once

// The order matters: X's names are mended by the first, and GL's functions declared by the second.
#include "mks/x11/mksXlib.h"
//
#include "mks/renderers/gl/host/vmgl.h"
//
#define GLX_GLXEXT_PROTOTYPES 1
#define EGL_EGLEXT_PROTOTYPES 1
#define EGL_NO_X11 1
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/glx.h>

#define GLX_FUNCTION(name) extern decltype(&name) _vm##name;
#include "mks/renderers/gl/host/glxFunctions.inc"
#undef GLX_FUNCTION
#define EGL_FUNCTION(name) extern decltype(&name) _vm##name;
#include "mks/renderers/gl/host/eglFunctions.inc"
#undef EGL_FUNCTION
