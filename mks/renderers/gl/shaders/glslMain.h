// Shaders as GLSL: the records that describe a translated stage, and the text around it.
//
// A stage of a program is compiled from three texts, in this order:
//
//     1  the main text       GLShaderVMGI_BuildMainText, for each program that the stage is part of
//     2  the declarations    GLShaderVMGIStage::declarations } glslBody.h, once, when the guest
//     3  the body            GLShaderVMGIStage::body         } defines the shader
//
// The body works on arrays of registers: inputs V, outputs O, temporaries R and so on, each a vec4
// whose components hold 32 bits of any type. The main text declares the variables between the
// stages and the textures, and its main() copies inputs into V, calls shader_fn and copies O out,
// with the conversions that the render targets and the next stage need.
//
//     glslMain      this text, and the names that all texts share
//     glslBody      instructions
//     glslTexture   the part of the main text that samples textures
//     glslGeometry  geometry stages for what the host can't draw by itself; video conversions
//
// All of it makes texts of records and needs no GL. Any thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "mks/lib/vmgi/vmgiReader.h"

// ---- The host --------------------------------------------------------------------------------

// What the texts depend on. The GL manager fills it when it starts, and it stays the same until
// that stops.
struct GLSLTarget {
    bool version400 = false;               // GLSL 4.00, else 1.50
    bool rendersSignedNormalized = false;  // GL 4.4
    bool compatibilityProfile = false;     // draws wide and stippled lines by itself
    // Extensions.
    bool clipControl = false;
    bool cullDistance = false;
    bool fragmentCoordConventions = false;
    bool fragmentLayerViewport = false;
    bool sampleShading = false;
    bool shaderBitEncoding = false;
    bool textureGather = false;
    bool textureQueryLevels = false;
    bool textureQueryLod = false;
    bool textureSwizzle = false;
    bool viewportArray = false;
    // Faults of the driver, and settings.
    bool emulatesPointSprites = false;
    bool buggyPointSpritePixelShader = false;
    bool buggyMix = false;
    bool buggyUintBitwise = false;
    uint32_t shadowArrayOffsetType = 0;  // of textureOffset: 2 ivec2, 1 vec2, 0 takes none
    uint32_t maxVertexAttribs = 16;
    uint32_t lineStippleVertices = 0;  // of a polyline that one geometry shader can stipple
    bool stopsLoops = false;           // of pixel stages: see glDrawParts.h
    // The driver's compiler makes wild reads of textures where it finds a place to be no number, or
    // a register that nothing has set.
    bool buggyUndefined = false;
    // It has room for as many strips of a geometry shader as there can be with a whole primitive
    // each, and writes others behind it.
    bool buggyStrips = false;
    // It makes each division with the processor's own, one lane after the other, and takes minutes
    // for some hundreds.
    bool slowDivision = false;
    // It makes code of the processor, and takes long for what that has no instruction for.
    bool slowCompiler = false;
    bool slowLoops = false;  // and far longer for each further loop: see llvmOptions.h
};

// ---- A translated stage -----------------------------------------------------------------------

inline constexpr uint32_t GLSL_STAGES = 3;  // VMGIProgramKind: vertex, pixel, geometry
inline constexpr uint32_t GLSL_MAX_SAMPLERS = 128;
inline constexpr uint32_t GLSL_CONSTANT_BUFFERS = 16;
inline constexpr uint8_t GLSL_NO_SAMPLER = 255;  // the texture is read without one

// An input or output.
struct GLSLSignatureEntry {
    uint8_t reg = 0;
    uint8_t semantic = VMGI_SEMANTIC_UNDECLARED;
    uint8_t semanticIndex = 0;
    uint8_t mask = VMGI_MASK_XYZW;
    VMGIInterpolation interpolation = VMGI_INTERPOLATION_CONSTANT;
};

struct GLShaderVMGISignature {  // at most 32 of each
    std::vector<GLSLSignatureEntry> inputs;
    std::vector<GLSLSignatureEntry> outputs;
};

// How a texture is sampled, which is part of its GLSL type.
enum GLSLDimension : uint8_t {
    GLSL_DIM_NONE = 0,
    GLSL_DIM_1D = 1,
    GLSL_DIM_2D = 2,
    GLSL_DIM_3D = 3,
    GLSL_DIM_CUBE = 4,
    GLSL_DIM_1D_SHADOW = 5,
    GLSL_DIM_2D_SHADOW = 6,
    GLSL_DIM_1D_ARRAY_SHADOW = 7,
    GLSL_DIM_2D_ARRAY_SHADOW = 8,
    GLSL_DIM_1D_ARRAY = 9,
    GLSL_DIM_2D_ARRAY = 10,
    GLSL_DIM_BUFFER = 11,
    GLSL_DIM_CUBE_SHADOW = 12,
    GLSL_DIM_2D_MS = 13,
    GLSL_DIM_2D_MS_ARRAY = 14,
    GLSL_DIM_CUBE_ARRAY = 15,
    GLSL_DIM_CUBE_ARRAY_SHADOW = 16,
    GLSL_NUM_DIMS = 17,
};

// Operations on textures: a bit for each in GLShaderVMGIStage::textureOps.
enum GLSLTextureOp : uint16_t {
    GLSL_TEX = 0x1,
    GLSL_TXD = 0x2,
    GLSL_TXP = 0x4,
    GLSL_TXB = 0x8,
    GLSL_TXL = 0x10,
    GLSL_LOAD = 0x20,
    GLSL_SAMPLE = 0x40,
    GLSL_SAMPLE_B = 0x80,
    GLSL_SAMPLE_C = 0x100,
    GLSL_SAMPLE_C_LZ = 0x200,
    GLSL_SAMPLE_D = 0x400,
    GLSL_SAMPLE_L = 0x800,
    GLSL_GATHER4 = 0x1000,
    GLSL_LOD = 0x2000,
};

// GL has one object for a texture and the way to sample it, shaders have two registers. So each
// pair that a program uses is a "combined sampler", numbered in the order of first use.
struct GLSLSampler {
    uint8_t resource = 0;
    uint8_t sampler = GLSL_NO_SAMPLER;
    bool comparison = false;
    GLSLDimension dimension = GLSL_DIM_NONE;  // the body's translation fills it
    bool operator==(const GLSLSampler&) const = default;
};
struct GLSLSamplerMap {
    std::vector<GLSLSampler> samplers;                               // at most GLSL_MAX_SAMPLERS
    std::array<VMGIReturnType, GLSL_MAX_SAMPLERS> returnTypes = {};  // by resource
    std::array<VMGIResourceDimension, GLSL_MAX_SAMPLERS> dimensions = {};
};
// False for tokens that can't be read.
[[nodiscard]] bool GLShaderVMGI_BuildSamplerMap(std::span<const uint32_t> tokens,
                                                GLSLSamplerMap* map);
// The first pair that matches; a sampler of GLSL_NO_SAMPLER matches any. 0 when there is none.
uint32_t GLShaderVMGI_FindSampler(const GLSLSamplerMap& map, uint8_t sampler, uint8_t resource,
                                  bool comparison);

struct GLShaderVMGIStage {
    VMGIProgramKind kind = VMGI_PROGRAM_VERTEX;
    std::string declarations;
    std::string body;
    GLShaderVMGISignature signature;

    // Of a geometry stage.
    VMGIPrimitive inputPrimitive = VMGI_PRIMITIVE_POINTS;
    VMGIPrimitive outputPrimitive = VMGI_PRIMITIVE_POINTS;
    uint32_t registersPerVertex = 0;
    uint32_t maxVertices = 0;  // that it makes of a primitive: others are dropped
    uint32_t maxStrips = 0;    // of these

    // One more than the highest register of the legacy constants, or 0.
    uint32_t floatConstants = 0;
    uint32_t intConstants = 0;
    uint32_t boolConstants = 0;
    uint32_t stateConstants = 0;
    std::array<uint32_t, GLSL_CONSTANT_BUFFERS> constantBufferSizes = {};  // in vec4

    GLSLSamplerMap samplerMap;
    std::array<uint16_t, GLSL_NUM_DIMS> textureOps = {};  // GLSLTextureOp, by GLSLDimension

    uint32_t clipDistanceMask = 0;  // of the distances that it writes
    bool hasLoops = false;
    uint32_t numSamples = 0;   // instructions that read textures
    uint32_t compileCost = 0;  // in plain instructions, for a compiler that makes processor code
    bool hidesValues = false;
    bool usesPrimitiveId = false;
    bool writesDepth = false;
    bool writesCoverage = false;
    bool queriesSampleCount = false;  // of a texture
    bool queriesTargetSamples = false;
    bool usesSamplePositions = false;
    bool queriesTextureSize = false;
    bool usesDoubles = false;
    bool usesRelativeConstants = false;  // legacy float constants
};

// ---- What a program was made for --------------------------------------------------------------

enum GLSLKeyFlags : uint16_t {
    GLSL_KEY_FLAT_SHADING = 0x1,
    GLSL_KEY_POINT_SPRITES = 0x2,
    GLSL_KEY_STIPPLED_LINES = 0x4,
    GLSL_KEY_WIDE_LINES = 0x8,
    GLSL_KEY_SMOOTH_LINES = 0x10,
    GLSL_KEY_CLIP_PLANES = 0x20,
    GLSL_KEY_PIXEL_CENTERS = 0x40,     // pixels are sampled at their centres, as GL does
    GLSL_KEY_ALPHA_TEST = 0x80,        // alpha to coverage without samples
    GLSL_KEY_POLYLINE = 0x100,         // one point carries a whole stippled line strip
    GLSL_KEY_PROVOKING_LINES = 0x200,  // lines get their flat colours in a geometry stage
    GLSL_KEY_DUAL_SOURCE = 0x400,
    GLSL_KEY_SPRITES_FROM_POINTS = 0x800,
    GLSL_KEY_SPRITES_FROM_TRIANGLES = 0x1000,
};

// What the vertex stage makes of an attribute. The last three come as one integer.
enum class GLSLAttribType : uint8_t {
    Float = 0,
    Int = 1,
    Uint = 2,
    Opaque = 3,        // its alpha isn't one
    PackedUint = 4,    // 10, 10, 10 and 2 bits
    PackedScaled = 5,  // the same, as floats of these values
    PackedFloat = 6,   // 11, 11 and 10 bits
};

// What a pixel stage has to convert its colours to.
enum class GLSLTargetClass : uint8_t {
    Plain = 0,
    Snorm8 = 1,  // signed normalized, stored as integers
    Snorm16 = 2,
    Int = 3,
    Uint = 4,
    Alpha = 5,           // alpha is kept in red
    LuminanceAlpha = 6,  // alpha is kept in green
    Swapped = 7,         // red and blue
};

// By combined sampler: whether a usable texture is bound, and what glslTexture.h does with what it
// reads.
inline constexpr uint8_t GLSL_RESOURCE_BOUND = 0x80;

// The outputs that are captured.
struct GLSLStreamOutEntry {
    uint32_t reg;
    uint8_t mask;
};

struct GLSLMainTextKey {
    uint16_t flags = 0;                               // GLSLKeyFlags
    std::array<GLSLAttribType, 32> attribTypes = {};  // by input register of the vertex stage
    std::array<GLSLTargetClass, 8> targetClasses = {};
    std::span<const GLSLStreamOutEntry> streamOut;

    GLSLAttribType AttribType(uint32_t reg) const {
        return reg < attribTypes.size() ? attribTypes[reg] : GLSLAttribType::Float;
    }
};

// ---- Texts ------------------------------------------------------------------------------------

struct GLSLMainText {
    const GLShaderVMGIStage& stage;
    const GLShaderVMGISignature* previous;  // of the stage before it; null for the vertex stage
    const GLShaderVMGISignature* pixel;     // null without a pixel stage
    const GLSLMainTextKey& key;
    std::span<const uint8_t> resourceCodes;  // by combined sampler
    bool decodesGamma = false;               // some texture's colours are decoded in the shader
    bool hasGeometry = false;                // the guest's or a generated one
    bool usesUniformBlocks = true;           // for constant buffers
};
std::string GLShaderVMGI_BuildMainText(const GLSLTarget& target, const GLSLMainText& text);

// The name of a vertex stage's input, to bind its location: the register. None for those that GL
// provides.
std::optional<std::string> GLShaderVMGI_AttribName(const GLSLSignatureEntry& input);

// The name of a captured output, and how many components it has.
struct GLSLVarying {
    std::string name;
    uint32_t components;
};
GLSLVarying GLShaderVMGI_StreamOutName(const GLSLTarget& target, const GLSLSignatureEntry& output,
                                       uint8_t mask, VMGIProgramKind kind);

// ---- Shared by the text builders --------------------------------------------------------------

// Uniforms and blocks are named by stage.
const char* GLSLStagePrefix(VMGIProgramKind kind);  // "", "F" or "G", of legacy constants
std::string GLSLSamplerName(VMGIProgramKind kind, uint32_t number);      // "SV0", "S0", "SG0"
std::string GLSLConstantBlockName(VMGIProgramKind kind, uint32_t slot);  // "vs_cb_0"
std::string GLSLConstantArrayName(VMGIProgramKind kind, uint32_t slot);  // "vc_0"

// ".xy", and nothing for all four.
const char* GLSLMaskSuffix(uint8_t mask);

// The interface between vertex and geometry stage, for generated geometry stages.
struct GLSLVaryingNames {
    std::string in;   // an array, by vertex
    std::string out;  // empty for what GL itself takes, such as the position
    std::string inDeclaration;
    std::string outDeclaration;
    bool isFlat = false;
};
GLSLVaryingNames GLSLDescribeVarying(const GLSLTarget& target, const GLSLSignatureEntry& output,
                                     const GLShaderVMGISignature* pixel, bool flatShading);
// Declares vec4 xform_adjust_coordinate_system(vec4), which turns the guest's clip coordinates into
// GL's. `capture` are captured components of the position, or 0.
std::string GLSLCoordinateFunction(const GLSLTarget& target, bool adjustsPixelCenters,
                                   uint8_t capture);
// Arrays of the legacy constants that the stage uses.
std::string GLSLLegacyConstants(const GLShaderVMGIStage& stage);
