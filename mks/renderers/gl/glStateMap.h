// The guest's numbers as those of GL, and blending. Values that the guest made up get a default.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/shim/shimTypes.h"

GLenum GLMapCompareFunc(uint32_t func);
GLenum GLMapFillMode(uint32_t mode);
GLenum GLMapCullMode(uint32_t mode);  // GL_NONE for none
// `isTurned`: by the shaders, and faces with it.
GLenum GLMapFrontFace(uint32_t winding, bool isTurned);
GLenum GLMapBlendFactor(uint32_t factor);
GLenum GLMapBlendOp(uint32_t op);
GLenum GLMapLogicOp(uint32_t op);
GLenum GLMapStencilOp(uint32_t op);
GLenum GlMapTexAddress(uint32_t mode);
inline constexpr GLenum kGLNoTopology = GL_INVALID_ENUM;  // GL_POINTS is 0
GLenum GLMapTopology(uint32_t topology);
bool GLIsDualSourceFactor(GLenum factor);

GLenum GLTextureTarget(uint32_t usageKind, uint32_t arraySize, bool isMultisampled);

struct GLBlendTarget {
    bool blendEnable = false;
    GLenum srcBlend = GL_ONE;
    GLenum destBlend = GL_ZERO;
    GLenum blendOp = GL_FUNC_ADD;
    GLenum srcBlendAlpha = GL_ONE;
    GLenum destBlendAlpha = GL_ZERO;
    GLenum blendOpAlpha = GL_FUNC_ADD;
    uint8_t writeMask = 0xF;  // red, green, blue, alpha from the lowest bit
};
struct GLBlendState : Shim3DBlendState {
    bool alphaToCoverage = false;
    bool logicOpEnable = false;
    GLenum logicOp = GL_COPY;
    std::array<GLBlendTarget, kGLDrawBuffers> targets;

    bool IsDualSource() const;
};

GLBlendState* GLBlendState_Create(bool alphaToCoverage, bool independentBlend,
                                  std::span<const MKSRenderBlendTarget> targets);
void GLBlendState_Destroy(GLBlendState* state);

// Brings GL into line, and returns the channels that are written. `formats` are those of the bound
// render targets, 0 for none: without stored alpha, or with alpha kept in red, factors differ.
GLColorMask GLBlendState_Apply(const GLBlendState& state, const std::array<float, 4>& color,
                               const std::array<uint32_t, kGLDrawBuffers>& formats);
