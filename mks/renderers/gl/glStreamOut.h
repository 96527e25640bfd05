// Stream output: vertices that are written to buffers, and draws of what is there.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/shaders/glslMain.h"
#include "mks/renderers/shim/shimDrawState.h"

class GLContextRecord;
struct GLQuery;
struct GLSurface;

inline constexpr uint8_t GL_NO_BINDING = 255;

struct GLStreamOutput : Shim3DStreamOutput {
    // Components of one register that follow each other are one entry.
    std::vector<MKSRenderStreamOutputEntry> entries;
    std::vector<GLSLStreamOutEntry> captures;  // the same for the text of programs
    uint32_t stride = 0;                       // of slot 0, if that is the only one
    uint32_t slots = 0;                        // a bit for each that is written
    std::array<uint8_t, kSVGADXStreamOutTargets> bindings = {};  // of GL, by slot

    uint32_t VertexSize(uint32_t slot) const;
};

struct GLStreamOutContext {
    GLuint object = 0;
    bool isActive = false;
    const GLStreamOutput* declaration = nullptr;
    GLenum mode = GL_NONE;
    struct Target {
        GLSurface* surface = nullptr;
        std::unique_ptr<GLQuery> query;
    };
    std::array<Target, kSVGADXStreamOutTargets> targets;
    std::array<GLSurface*, kSVGADXStreamOutTargets> lastTargets = {};

    GLStreamOutContext();
    ~GLStreamOutContext();
};

GLStreamOutput* GLStreamOut_DefineDecl(std::span<const MKSRenderStreamOutputEntry> entries,
                                       uint32_t stride);
void GLStreamOut_DestroyDecl(GLStreamOutput* declaration);
void GLStreamOut_SetBufferState(uint32_t sid, const MKSRenderStreamOutState& state);
void GLStreamOut_GetBufferState(uint32_t sid, MKSRenderStreamOutState* state);

// Around each draw. `mode` is what the program gives to the rasterizer: points, lines or triangles.
void GLStreamOut_Begin(GLContextRecord* context, const Shim3DDrawState& state, GLenum mode);
void GLStreamOut_End(GLContextRecord* context);
void GLStreamOut_EndCurrent();

// How many vertices were written to the surface.
uint32_t GLStreamOut_CountVertices(uint32_t sid);
// Draws the vertices that were written to the first vertex buffer.
void GLStreamOut_DrawAuto(GLContextRecord* context, const Shim3DDrawState& state, GLenum topology);

void GLStreamOut_DetachBuffer(GLSurface* surface);  // it is being destroyed
void GLStreamOut_DestroyContext(GLContextRecord* context);
