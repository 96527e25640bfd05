// The 3D state that a renderer receives with each draw and clear.
//
// The device keeps one record for each of the guest's contexts, and beside it a dirty set: what has
// changed since the renderer last took the state over. A setter stores the value and marks its
// group, no more; the renderer brings the host into line at the draw, after which the set is
// cleared.
//
// There are two kinds of contexts. Legacy ones have fixed-function state and the shaders of that
// time; their state is set value by value. DX contexts bind objects. In both records surfaces,
// shaders, views and state objects are known by the renderer's ids, kSVGA3dNoId where there is
// none: the guest's own ids are the device's affair.
//
// Numbers of states and values are the guest's (svga3dNames.h).
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <span>

#include "lib/svga/svga3dNames.h"
#include "lib/svga/svga3dSurface.h"

using Svga3dVector = std::array<float, 4>;
using Svga3dMatrix = std::array<Svga3dVector, 4>;  // rows

// ---- Legacy contexts ----

inline constexpr uint32_t kSVGA3dRenderStates = 99;
inline constexpr uint32_t kSVGA3dTextureStages = 32;
inline constexpr uint32_t kSVGA3dTextureStates = 33;
inline constexpr uint32_t kSVGA3dRenderTargets = 10;  // by SVGA3dRenderTargetType
inline constexpr uint32_t kSVGA3dTransforms = 15;     // by SVGA3dTransformType
inline constexpr uint32_t kSVGA3dLights = 8;
inline constexpr uint32_t kSVGA3dClipPlanes = 6;
inline constexpr uint32_t kSVGA3dStreams = 32;

enum SVGA3dRenderState : uint32_t {
#define RENDER_STATE(number, name, initial, limit) SVGA3D_RS_##name = number,
#define TEXTURE_STATE(number, name, initial, limit)
#include "lib/svga/svga3dState.inc"
#undef RENDER_STATE
#undef TEXTURE_STATE
};

enum SVGA3dTextureState : uint32_t {
#define RENDER_STATE(number, name, initial, limit)
#define TEXTURE_STATE(number, name, initial, limit) SVGA3D_TS_##name = number,
#include "lib/svga/svga3dState.inc"
#undef RENDER_STATE
#undef TEXTURE_STATE
};

using Svga3dTextureStage = std::array<uint32_t, kSVGA3dTextureStates>;

// By state: the values of a new context, and the limits below which a guest's values must be; 0 for
// no limit. SVGA3D_TS_TEX_INDEX begins with the stage's number.
extern const std::array<uint32_t, kSVGA3dRenderStates> svga3dRenderStateDefaultValues;
extern const std::array<uint8_t, kSVGA3dRenderStates> svga3dRenderStateMaxValues;
extern const Svga3dTextureStage svga3dTextureStateDefaultValues;
extern const std::array<uint8_t, kSVGA3dTextureStates> svga3dTextureStateMaxValues;

struct Svga3dRect {
    uint32_t x;
    uint32_t y;
    uint32_t width;
    uint32_t height;
    bool operator==(const Svga3dRect&) const = default;
};

struct Svga3dMaterial {
    Svga3dVector diffuse;
    Svga3dVector ambient;
    Svga3dVector specular;
    Svga3dVector emissive;
    float shininess;
};
static_assert(sizeof(Svga3dMaterial) == 68);

struct Svga3dLightData {  // as the guest gives it
    uint32_t type;        // SVGA3dLightType
    uint32_t inWorldSpace;
    Svga3dVector diffuse;
    Svga3dVector specular;
    Svga3dVector ambient;
    Svga3dVector position;
    Svga3dVector direction;
    float range;
    float falloff;
    float attenuation0;
    float attenuation1;
    float attenuation2;
    float theta;
    float phi;
};
static_assert(sizeof(Svga3dLightData) == 29 * 4);

struct Svga3dLight {
    uint32_t enabled;
    Svga3dLightData data;
};

// The stages of a legacy context. Guests have shaders for the first two.
enum SVGALegacyStage { SVGA_LEGACY_VERTEX, SVGA_LEGACY_PIXEL, SVGA_LEGACY_GEOMETRY };
inline constexpr uint32_t kSVGALegacyStages = 3;
inline constexpr uint32_t kSVGALegacyShaderStages = 2;

struct SVGALegacyShader {
    uint32_t id;
    uint32_t byteSize;
    const uint32_t* bytecode;  // belongs to the device, as long as the shader is bound
};

inline constexpr uint32_t kSVGA3dConstantTypes = 3;  // SVGA3dShaderConstantType
inline constexpr uint32_t kSVGA3dFloatConstants = 256;
inline constexpr uint32_t kSVGA3dIntConstants = 16;
inline constexpr uint32_t kSVGA3dBoolConstants = 16;

struct SVGALegacyConstants {
    std::array<Svga3dVector, kSVGA3dFloatConstants> floats;
    std::array<std::array<int32_t, 4>, kSVGA3dIntConstants> ints;
    std::array<uint32_t, kSVGA3dBoolConstants> bools;  // 0 or 1
};

struct Svga3dVertexBuffer {
    uint32_t surfaceId;
    uint32_t stride;
    uint32_t offset;
};

struct SVGALegacyContextState {
    Svga3dRect viewport;
    Svga3dRect scissorRect;
    std::array<float, 2> depthRange;  // lowest, highest
    std::array<Svga3dImageId, kSVGA3dRenderTargets> renderTargets;
    std::array<uint32_t, kSVGA3dRenderStates> renderStates;
    std::array<Svga3dTextureStage, kSVGA3dTextureStages> textureStages;
    uint32_t materialFace;  // SVGA3dFace
    Svga3dMaterial material;
    std::array<Svga3dVector, kSVGA3dClipPlanes> clipPlanes;
    std::array<Svga3dMatrix, kSVGA3dTransforms> transforms;
    std::array<Svga3dLight, kSVGA3dLights> lights;
    std::array<SVGALegacyShader, kSVGALegacyStages> shaders;
    std::array<SVGALegacyConstants, kSVGALegacyShaderStages> constants;
    std::array<Svga3dVertexBuffer, kSVGA3dStreams> streamSources;

    float RenderStateF(SVGA3dRenderState state) const {
        return std::bit_cast<float>(renderStates[state]);
    }
    float TextureStateF(uint32_t stage, SVGA3dTextureState state) const {
        return std::bit_cast<float>(textureStages[stage][state]);
    }
};

// Groups of SVGALegacyDirtySet.
enum SVGALegacyDirtyGroup : uint16_t {
    SVGA_LEGACY_DIRTY_VIEWPORT = 0x1,
    SVGA_LEGACY_DIRTY_SCISSOR = 0x2,
    SVGA_LEGACY_DIRTY_DEPTH_RANGE = 0x4,
    SVGA_LEGACY_DIRTY_RENDER_TARGETS = 0x8,
    SVGA_LEGACY_DIRTY_RENDER_STATES = 0x10,   // see renderStates
    SVGA_LEGACY_DIRTY_TEXTURE_STAGES = 0x20,  // see textureStages and textureStates
    SVGA_LEGACY_DIRTY_MATERIAL = 0x40,
    SVGA_LEGACY_DIRTY_CLIP_PLANES = 0x80,
    SVGA_LEGACY_DIRTY_TRANSFORMS = 0x100,
    SVGA_LEGACY_DIRTY_LIGHTS = 0x200,      // see lightData and lightEnable
    SVGA_LEGACY_DIRTY_SHADERS = 0x400,     // see shaders
    SVGA_LEGACY_DIRTY_CONSTANTS = 0x1000,  // see constants
    SVGA_LEGACY_DIRTY_STREAM_SOURCES = 0x4000,
    SVGA_LEGACY_DIRTY_STREAM_DIVISORS = 0x8000,
};

struct Svga3dRange {  // empty if lowest > highest
    int32_t lowest;
    int32_t highest;
    bool operator==(const Svga3dRange&) const = default;
};

// What has changed in a legacy context. Bits are the indexes of the state's fields.
struct SVGALegacyDirtySet {
    uint16_t groups;  // SVGALegacyDirtyGroup
    uint8_t shaders;  // by SVGALegacyStage
    uint8_t lightData;
    uint8_t lightEnable;
    uint32_t textureStages;
    std::array<uint64_t, 2> renderStates;
    std::array<uint64_t, kSVGA3dTextureStages> textureStates;
    // By stage and SVGA3dShaderConstantType.
    std::array<std::array<Svga3dRange, kSVGA3dConstantTypes>, kSVGALegacyStages> constants;

    bool HasRenderState(uint32_t state) const { return renderStates[state / 64] >> state % 64 & 1; }
};

// ---- DX contexts ----

inline constexpr uint32_t kSVGADXStages = 6;  // vertex, pixel, geometry, hull, domain, compute
inline constexpr uint32_t kSVGADXConstantBuffers = 16;
inline constexpr uint32_t kSVGADXShaderResources = 128;
inline constexpr uint32_t kSVGADXSamplers = 16;
inline constexpr uint32_t kSVGADXVertexBuffers = 32;
inline constexpr uint32_t kSVGADXRenderTargets = 8;
inline constexpr uint32_t kSVGADXUAViews = 8;
inline constexpr uint32_t kSVGADXStreamOutTargets = 4;
inline constexpr uint32_t kSVGADXViewports = 16;

struct SVGADXConstantBuffer {
    uint32_t surfaceId;
    uint32_t offset;
    uint32_t size;
};

struct SVGADXStage {
    uint32_t shaderId;
    std::array<SVGADXConstantBuffer, kSVGADXConstantBuffers> constantBuffers;
    std::array<uint32_t, kSVGADXShaderResources> shaderResourceViewIds;
    std::array<uint32_t, kSVGADXSamplers> samplerIds;
    uint32_t shaderByteSize;
    const uint32_t* shaderBytecode;  // belongs to the device, as long as the shader is bound
};

struct SVGADXIndexBuffer {
    uint32_t surfaceId;
    uint32_t indexSize;  // 1, 2 or 4 bytes; 0 for none
    uint32_t offset;
    uint32_t format;
};

struct SVGADXViewport {
    float x;
    float y;
    float width;
    float height;
    float minDepth;
    float maxDepth;
};

struct SVGADXScissorRect {  // right and bottom are outside
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
};

struct SVGADXContextState {
    std::array<SVGADXStage, kSVGADXStages> stages;  // by shader type - 1
    uint32_t elementLayoutId;
    std::array<Svga3dVertexBuffer, kSVGADXVertexBuffers> vertexBuffers;
    SVGADXIndexBuffer indexBuffer;
    uint32_t topology;  // SVGA3dPrimitiveType
    uint32_t blendStateId;
    std::array<float, 4> blendFactor;
    uint32_t sampleMask;
    uint32_t depthStencilStateId;
    uint32_t stencilRef;
    uint32_t rasterizerStateId;
    uint32_t depthStencilViewId;
    std::array<uint32_t, kSVGADXRenderTargets> renderTargetViewIds;
    std::array<uint32_t, kSVGADXUAViews> uaViewIds;
    uint32_t uaViewSpliceIndex;
    std::array<uint32_t, kSVGADXStreamOutTargets> streamOutTargetIds;  // surfaces
    uint32_t streamOutputId;
    std::array<SVGADXViewport, kSVGADXViewports> viewports;
    uint8_t numViewports;
    uint8_t numScissorRects;
    std::array<SVGADXScissorRect, kSVGADXViewports> scissorRects;
    uint32_t predicationQueryId;
    uint32_t predicateValue;
};

// Groups of SVGADXDirtySet.
enum SVGADXDirtyGroup : uint16_t {
    SVGADX_DIRTY_SHADERS = 0x1,  // see stages
    SVGADX_DIRTY_CONSTANT_BUFFERS = 0x2,
    SVGADX_DIRTY_SHADER_RESOURCES = 0x4,
    SVGADX_DIRTY_SAMPLERS = 0x8,
    SVGADX_DIRTY_INPUT_BUFFERS = 0x10,  // vertex buffers and the index buffer
    SVGADX_DIRTY_ELEMENT_LAYOUT = 0x20,
    SVGADX_DIRTY_TOPOLOGY = 0x40,
    SVGADX_DIRTY_BLEND_STATE = 0x80,  // with the blend factor and the sample mask
    SVGADX_DIRTY_DEPTH_STENCIL_STATE = 0x100,
    SVGADX_DIRTY_RASTERIZER_STATE = 0x200,
    SVGADX_DIRTY_RENDER_TARGETS = 0x400,  // and the depth-stencil view
    SVGADX_DIRTY_STREAM_OUTPUT = 0x800,
    SVGADX_DIRTY_VIEWPORTS = 0x1000,
    SVGADX_DIRTY_SCISSOR_RECTS = 0x2000,
    SVGADX_DIRTY_PREDICATION = 0x4000,
    SVGADX_DIRTY_UA_VIEWS = 0x8000,
};

// What has changed in a DX context. The counts are one past the highest slot that changed.
struct SVGADXDirtySet {
    uint16_t groups;  // SVGADXDirtyGroup
    uint8_t stages;   // whose shader changed: bit shader type - 1
    uint8_t vertexBufferCount;
    uint8_t renderTargetCount;
    uint8_t viewportCount;
    uint8_t scissorCount;
    uint8_t uaViewCount;
    struct Slots {
        uint16_t constantBuffers;
        uint16_t samplers;
        std::array<uint64_t, 2> shaderResources;
    };
    std::array<Slots, kSVGADXStages> slots;
};

// ---- What both have ----

// The first `values.size()` defaults of the render states.
void SVGA3dState_CopyRenderStateDefaults(std::span<uint32_t> values);

// The state of a new context.
void SVGA3dState_InitLegacy(SVGALegacyContextState* state);
void SVGA3dState_InitDxBindings(SVGADXContextState* state);

// Everything has changed: for a new context, and for a renderer that has lost the state.
void SVGA3dState_MarkAllChanged(SVGALegacyDirtySet* dirty);
void SVGA3dState_MarkAllChanged(SVGADXDirtySet* dirty);
// All constants of a legacy stage have changed.
void SVGA3dState_MarkRangeChanged(SVGALegacyDirtySet* dirty, SVGALegacyStage stage);

// Nothing has changed: the renderer has taken the state over.
void SVGA3dState_ClearChanged(SVGALegacyDirtySet* dirty);
void SVGA3dState_ClearChanged(SVGADXDirtySet* dirty);
