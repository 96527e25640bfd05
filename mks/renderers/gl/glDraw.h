// The state of draws and clears: brings GL into line with what the guest has set.
#pragma once

#include <cstdint>

#include "mks/renderers/gl/glQuery.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/shaders/glslMain.h"
#include "mks/renderers/shim/shimDrawState.h"

struct GLShaderProgram;

// How a vertex attribute lies in its buffer. The type is GL_NONE for formats that none has.
struct GLVertexFormat {
    GLenum type = GL_NONE;
    GLint size = 0;  // or GL_BGRA
    bool isNormalized = false;
    GLSLAttribType attribType = GLSLAttribType::Float;

    bool IsInteger() const {  // for GL
        return attribType != GLSLAttribType::Float && attribType != GLSLAttribType::Opaque;
    }
};
GLVertexFormat GLDraw_GetVertexFormat(uint32_t format, bool isGuestDefined);

// What a draw adds to the state.
struct GLDrawCall {
    bool isIndexed = false;
    uint32_t startInstance = 0;
    int32_t vertexBias = 0;   // in the vertex numbers that the shader sees
    bool isPolyline = false;  // see GLSL_KEY_POLYLINE
    // Of a part (glDrawParts.h).
    uint32_t firstInstance = 0;
    uint32_t firstPrimitive = 0;
};

// Makes the context the current one, and takes over what has changed in it. False when its
// predicate forbids the operation.
[[nodiscard]] bool GLDraw_Begin(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                GLPredicateUse use);

// Binds the framebuffer of the guest's targets. False when there are none, or GL refuses them.
// `written` has a bit for each colour target that the caller writes: GL draws only where all
// targets have pixels, so that smaller ones are left out unless they are needed.
[[nodiscard]] bool GLDraw_BindTargets(const Shim3DDrawState& state, uint8_t written);

// Sends all that a draw needs. Null when nothing can be drawn.
const GLShaderProgram* GLDrawSendState(uint32_t cid, const Shim3DDrawState& state,
                                       Shim3DDirtySet* dirty, const GLDrawCall& call);
void GLDraw_AfterDraw();

// Whether GL may be told where the instances begin. It would leave the place of data that is the
// same for all of them; without it, all other data begins further on.
bool GLDraw_HasBaseInstance(const Shim3DDrawState& state, uint32_t startInstance);

[[nodiscard]] bool GLDraw_Init();
void GLDraw_Exit();
