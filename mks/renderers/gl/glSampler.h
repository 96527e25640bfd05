// How textures are sampled: sampler objects, or on hosts without these the parameters of the bound
// texture.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/shim/shimTypes.h"

struct GLSamplerDesc {
    std::array<float, 4> borderColor = {};
    GLint minFilter = GL_NEAREST_MIPMAP_LINEAR;
    GLint magFilter = GL_LINEAR;
    std::array<GLint, 3> wrap = {GL_REPEAT, GL_REPEAT, GL_REPEAT};
    float minLOD = -1000;
    float maxLOD = 1000;
    float lodBias = 0;
    GLint compareMode = GL_NONE;
    GLint compareFunc = GL_LEQUAL;
    float maxAnisotropy = 1;
    GLint srgbDecode = GL_DECODE_EXT;
};
GLSamplerDesc GLSamplerDesc_FromGuest(const Shim3DSamplerDesc& guest);

struct GLSampler : Shim3DSampler {
    GLSamplerDesc desc;
    // By GLSamplerUse, made when they are needed. Without sampler objects all are 0.
    std::array<GLuint, 4> names = {};
};

GLSampler* GLSampler_Create(const GLSamplerDesc& desc);
void GLSampler_Destroy(GLSampler* sampler);

// What a texture needs of its sampler.
enum GLSamplerUse : uint32_t {
    GL_SAMPLER_ALPHA_BORDER = 0x1,  // it keeps its alpha in red
    GL_SAMPLER_PLAIN = 0x2,         // its colours aren't decoded, though GL stores them as sRGB
};
// For the texture that is bound to the unit.
void GLSampler_Bind(GLSampler* sampler, GLuint unit, GLenum target, uint32_t use);

// The renderer's own. All clamp to the edge.
enum class GLFixedSampler {
    Nearest,
    Linear,
    NearestDecoding,  // of sRGB colours
    LinearDecoding,
    Count,
};
[[nodiscard]] bool GLSampler_InitFixed();
void GLSampler_ExitFixed();
GLSampler* GLSampler_GetFixed(GLFixedSampler which);
