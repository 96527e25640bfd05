// A shadow of the host context's state: setters reach GL only when something changes.
//
// Whoever changes such state does it here, so the shadow is always right. On the thread that holds
// the GL lock.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/host/vmgl.h"

// Switches of glEnable.
enum class GLSwitch : uint32_t {
    PointSize,  // GL_PROGRAM_POINT_SIZE
    CullFace,
    SeamlessCube,
    LineStipple,
    LineSmooth,
    PrimitiveRestart,
    RasterizerDiscard,
    PolygonOffset,  // of fills, lines and points
    StencilTest,
    Multisample,
    DepthClamp,
    DepthTest,
    FramebufferSRGB,
    ScissorTest,
    LogicOp,
    AlphaToCoverage,
    Dither,
    Count,
};

inline constexpr uint32_t kGLDrawBuffers = 8;
inline constexpr uint32_t kGLClipDistances = 8;
inline constexpr uint8_t kGLAllDrawBuffers = 0xFF;

// For red, green, blue and alpha, a bit for each draw buffer that may be written.
using GLColorMask = std::array<uint8_t, 4>;
inline constexpr GLColorMask kGLWriteAll = {0xFF, 0xFF, 0xFF, 0xFF};

struct GLState {
    std::array<bool, static_cast<size_t>(GLSwitch::Count)> switches;
    GLuint program;
    uint8_t clipDistances;  // a bit for each that is on
    GLColorMask colorMask;
    uint8_t blendEnable;  // a bit for each draw buffer
    GLenum cullFace;
    GLenum clipOrigin;
    GLenum clipDepth;
    GLenum logicOp;
    GLenum polygonMode;
    float lineWidth;  // lines of compatibility contexts only
    GLint stippleFactor;
    uint16_t stipplePattern;
    bool provokingVertexLast;
    bool depthWrite;
    uint32_t sampleMask;  // all ones: there is none
    GLint packRowLength;
    GLint unpackRowLength;
    GLint unpackImageHeight;
    GLuint vertexArray;
    GLuint arrayBuffer;
    GLuint elementBuffer;  // of the bound vertex array
};
extern GLState glState;

// Brings the context to the shadow's first values. False when it lacks clip distances or draw
// buffers.
[[nodiscard]] bool GLState_Init();

void GLState_Set(GLSwitch which, bool isOn);
// Ends a running stream output first, which can't outlive its program.
void GLState_UseProgram(GLuint program);
void GLState_ForgetProgram(GLuint program);  // before it is deleted
void GLState_SetClipDistances(uint8_t mask);
void GLState_SetColorMask(const GLColorMask& mask);
void GLState_SetBlendEnable(uint8_t mask);
void GLState_SetCullFace(GLenum face);
void GLState_SetClipControl(GLenum origin, GLenum depth);  // where the host has it
void GLState_SetLogicOp(GLenum op);
void GLState_SetPolygonMode(GLenum mode);
void GLState_SetLine(float width, GLint stippleFactor, uint16_t stipplePattern);
void GLState_SetProvokingVertexLast(bool isLast);
void GLState_SetDepthWrite(bool isOn);
void GLState_SetSampleMask(uint32_t mask);
void GLState_SetPackRowLength(GLint length);
void GLState_SetUnpackRowLength(GLint length, GLint imageHeight);
void GLState_BindVertexArray(GLuint vertexArray);
void GLState_BindArrayBuffer(GLuint buffer);
void GLState_BindElementBuffer(GLuint buffer);
// A buffer is being deleted, which unbinds it. Transfers use the bindings for copies instead.
void GLState_ForgetBuffers();
