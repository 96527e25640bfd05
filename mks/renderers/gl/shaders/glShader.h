// The guest's shaders as programs of GL.
//
// A shader is translated once, when the guest defines it. A program is made of the stages that are
// bound at a draw, and of text that depends on other state, such as the formats of textures and
// targets: its key. Programs stay until one of their shaders is destroyed.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "mks/main/mksLocks.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/shaders/glslMain.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimDrawState.h"

struct GLDrawCall;
struct GLStreamOutput;
struct GLTextureView;

// What the guest defined.
struct GLShaderObject {
    GLShaderVMGIStage stage;
};

struct GLShaderProgramKey {
    std::array<const GLShaderObject*, GLSL_STAGES> stages;
    const GLStreamOutput* streamOutput;
    std::array<GLSLAttribType, 32> attribTypes;
    uint32_t gammaDecodes;  // a bit for each combined sampler of the pixel stage
    uint16_t flags;         // GLSLKeyFlags
    std::array<GLSLTargetClass, 8> targetClasses;
    std::array<std::array<uint8_t, GLSL_MAX_SAMPLERS>, GLSL_STAGES> resourceCodes;
};

// A texture unit that the program reads.
struct GLProgramSampler {
    uint8_t stage;
    uint8_t number;    // of the combined sampler
    uint8_t resource;  // the guest's slots
    uint8_t sampler;   // or GLSL_NO_SAMPLER
    bool comparison;
    GLenum target;
};

struct GLShaderProgram {
    GLuint name = 0;  // 0: the driver refused it, and nothing is drawn
    GLShaderProgramKey key = {};
    std::vector<GLProgramSampler> samplers;  // by texture unit
    uint32_t vertexInputs = 0;               // more than the host has are read in the shader

    struct Stage {  // locations, -1 where there is none
        GLint floats = -1;
        GLint ints = -1;
        GLint bools = -1;
        GLint stateConstants = -1;
        std::array<GLint, GLSL_CONSTANT_BUFFERS> constantBuffers;  // without uniform blocks
    };
    std::array<Stage, GLSL_STAGES> stages;
    GLint pixelCenterAdjustment = -1;
    GLint viewportDimension = -1;
    GLint planeEquations = -1;
    GLint enableGammaDecodes = -1;
    GLint stippleFactor = -1;
    GLint stipplePattern = -1;
    GLint lineWidth = -1;
    GLint vertexBias = -1;
    GLint instanceBias = -1;
    GLint primitiveBias = -1;
    GLint drawStop = -1;
    GLint pointSize = -1;
    GLint winding = -1;
    GLint cullFace = -1;
    GLint numRTSamples = -1;
    GLint samplePatternRT = -1;

    bool usesUniformBlocks = true;
    bool linesAreTriangles = false;  // they must not be culled
    bool writesPointSize = false;
    bool readsSamples = false;  // the pixel stage runs for each sample
    uint8_t clipDistances = 0;
    uint8_t colorOutputs = 0;  // a bit for each target that is written

    size_t textBytes = 0;
    // The driver may compile it for seconds, when it is linked and at any draw with new state.
    bool isLong = false;
    uint64_t lastUse = 0;
};

// Slots of the shared part's table (shimTypes.h).
void GLShader_Define(VMGIProgramKind kind, uint32_t shader, std::span<const uint32_t> tokens);
void GLShader_Destroy(uint32_t shader);

// The program for the state; null when there is none, or GL refuses it. Also null when the driver
// has taken long to make it and the draw's caller can come back: then the draw is unfinished.
GLShaderProgram* GLShader_BindProgram(const Shim3DDrawState& state, bool isPolyline);
// Sends what has changed; `isForced` all of it, for a program that wasn't the last one. It must be
// the current one.
void GLShader_SetProgramUniforms(const GLShaderProgram& program, const Shim3DDrawState& state,
                                 const GLDrawCall& call, bool isForced);

// Gives the MKS lock up while the driver compiles, if the caller of the draw is one who can come
// back, and so expects it.
class [[nodiscard]] GLCompilingScope {
  public:
    explicit GLCompilingScope(bool isLong) {
        if (isLong && mksRenderOps.drawProgress) {
            pause_.emplace();
        }
    }

  private:
    std::optional<MKSLockPause> pause_;
};

void GLShader_DropStreamOutput(const GLStreamOutput* streamOutput);  // it is being destroyed
void GLShader_Exit();
