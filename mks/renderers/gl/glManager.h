// The GL renderer: what the host's GL can do, and all objects by id. This is the header to start
// from.
//
//     glRenderer     the table of render operations, start and stop
//     glHost         the host's context and windows: glxHost or eglHost
//     vmgl           the host's GL library      glQuirk        its driver's faults
//     llvmOptions    software GL's compiler
//     glState        the context's state        glContextMux   the guest's contexts, which share it
//     glFormat       the guest's formats        glStateMap     its other numbers
//     glSurface      surfaces: glSurfaceTexture, glSurfaceBuffer
//     glTextureView  views of surfaces          glFbo          framebuffers of views
//     glSurfaceCopy, glRegionCopy, glLogicOps   copies and 2D drawing, with glPrograms
//     glWindowComp   the host's windows         glChangeMap    what has changed on a screen
//     glslMain       shaders as GLSL            glShader       linked programs
//     glDraw         a draw's state             glDrawOps      draws and clears
//     glDrawParts    long draws                 glVideo        decoded video
//     glQuery        queries                    glStreamOut    vertices written to buffers
//
// One host context draws for all contexts of the guest. Everything here runs on the thread that
// holds the GL lock, with that context current, and takes no locks of its own.
//
// The guest chooses what is drawn, so nothing that the driver refuses ends the process: the
// operation is left out.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "mks/renderers/gl/host/glQuirk.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/shaders/glslMain.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimDrawState.h"

struct GLQuery;
struct GLShaderObject;
struct GLSurface;
struct SVGA3dRendererLimits;

inline constexpr uint32_t kGLMaxContexts = 1024;  // more than a guest and the shared 3D part make
inline constexpr uint32_t kGLMaxQueries = 8192;

struct GLManager {
    bool started = false;

    // What the host has.
    bool dx10 = false;
    bool dx10_1 = false;
    bool gl44 = false;
    bool compatibilityProfile = false;
    bool isAMD = false;
    bool isNVIDIA = false;
    bool isIntel = false;
    bool isIntelHD3000 = false;
    bool drawsWithProcessor = false;
    bool es2Compatibility = false;
    bool srgbDecode = false;
    bool stencilTexturing = false;
    bool textureSwizzle = false;
    bool noUBOsAbove14 = false;  // constant buffers are plain uniforms when there are more
    uint32_t maxSamples = 1;
    uint32_t maxViewports = 1;
    std::array<uint32_t, GLSL_STAGES> textureUnits = {};
    uint32_t combinedTextureUnits = 0;
    uint32_t maxUniformBlocks = 0;  // of a stage
    uint32_t uniformBufferOffsetAlignment = 1;
    uint32_t textureBufferOffsetAlignment = 1;
    uint32_t maxVertexAttribStride = 2048;
    uint32_t maxVertexAttribs = 16;
    uint32_t lineStippleVertices = 0;
    GLQuirks quirks;
    GLSLTarget glsl;

    // Objects by id.
    std::vector<std::unique_ptr<GLSurface>> surfaces;
    std::vector<std::unique_ptr<GLShaderObject>> shaders;
    std::vector<std::unique_ptr<GLQuery>> queries;
    MKSRenderOpsIDPool contextIds;
    MKSRenderOpsIDPool queryIds;

    // What the next draw has to send again.
    Shim3DDirtySet dirty = {};
};
extern GLManager glManager;

// Checks the current context and starts all modules. False, with the reason in the log and nothing
// left, when it won't do.
[[nodiscard]] bool GLManager_Init();
void GLManager_Exit();
void GLManager_GetRenderCaps(SVGA3dRendererLimits* limits);

// Null when there is none.
GLSurface* GLManager_GetSurface(uint32_t sid);
GLShaderObject* GLManager_GetShader(uint32_t shader);
GLQuery* GLManager_GetQuery(uint32_t query);

// An internal drawing has changed the state of whatever is drawn next.
void GLManager_MarkDisturbed();
