// The keys by which generated programs are found again.
//
// A legacy context draws with programs that are generated from its state, or translated from the
// guest's shaders. All of the state that shapes them is condensed into three keys, and the three
// caches of the shared 3D implementation hold a program for each key: the vertex program by the
// vertex key, the pixel program by the pixel key, the geometry program by the vertex key with its
// extension.
//
// Keys are hashed and compared as bytes, up to a length that depends on what they hold; what lies
// beyond it may be anything. A key that names a guest's shader is short.
//
// One thread at a time: that of the render operations.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

enum StateFFPFogFunc : uint8_t {
    STATEFFP_FOG_NONE = 0,
    STATEFFP_FOG_LINEAR = 1,
    STATEFFP_FOG_EXP = 2,
    STATEFFP_FOG_EXP2 = 3,
};

// Part of both the vertex and the pixel key.
struct StateFFPSharedFlags {
    uint8_t fog : 1;
    uint8_t specular : 1;
    uint8_t fogFromW : 1;
    uint8_t pixelFogFunc : 2;  // StateFFPFogFunc
    uint8_t : 3;
    uint8_t projectedMask;  // texture stages that divide by the last coordinate
    uint16_t zero;
};
static_assert(sizeof(StateFFPSharedFlags) == 4);

// Where a stage's texture coordinates come from.
enum StateFFPTexCoordGen : uint8_t {
    STATEFFP_GEN_OFF = 0,  // the vertex
    STATEFFP_GEN_EYE_POSITION = 1,
    STATEFFP_GEN_EYE_NORMAL = 2,
    STATEFFP_GEN_REFLECTION = 3,
    STATEFFP_GEN_SPHERE = 4,
};

struct StateFFPTexCoordState {
    uint32_t index : 3;
    uint32_t transform : 4;  // coordinates that the texture's matrix gives, a bit each: s, t, r, q
    uint32_t gen : 3;        // StateFFPTexCoordGen
    uint32_t : 22;
};

// The usages of the device's vertex declarations.
enum StateFFPUsage : uint8_t {
    STATEFFP_USAGE_POSITION = 0,
    STATEFFP_USAGE_BLEND_WEIGHT = 1,
    STATEFFP_USAGE_NORMAL = 3,
    STATEFFP_USAGE_POINT_SIZE = 4,
    STATEFFP_USAGE_TEXCOORD = 5,
    STATEFFP_USAGE_POSITION_T = 9,  // transformed: a place in the window
    STATEFFP_USAGE_COLOR = 10,
    STATEFFP_USAGE_FOG = 11,
    STATEFFP_USAGE_COUNT = 14,  // stands for all higher ones
};

struct StateFFPElement {
    uint8_t components;  // of texture coordinates; else 0
    uint8_t usage;
    uint8_t usageIndex;
    uint8_t zero;
    bool operator==(const StateFFPElement&) const = default;
};

inline constexpr uint32_t STATEFFP_MAX_ELEMENTS = 31;  // what declCount can tell
inline constexpr uint32_t STATEFFP_TEXTURE_STAGES = 8;
inline constexpr uint32_t STATEFFP_SAMPLERS = 16;

struct StateFFPVertexKey {
    StateFFPSharedFlags shared;

    uint32_t declCount : 5;
    uint32_t vertexFogFunc : 2;  // StateFFPFogFunc
    uint32_t vertexBlend : 2;
    uint32_t lighting : 1;
    uint32_t normalizeNormals : 1;
    uint32_t localViewer : 1;
    uint32_t pointScale : 1;
    uint32_t lightCount : 4;
    uint32_t ambientSource : 2;
    uint32_t diffuseSource : 2;
    uint32_t specularSource : 2;
    uint32_t emissiveSource : 2;
    uint32_t : 7;

    uint8_t texCoordMask;  // sets that the pixel program reads
    uint8_t pointLightCount : 4;
    uint8_t pointSpotLightCount : 4;
    uint8_t preTransformed : 1;
    uint8_t clipPlaneMask : 6;
    uint8_t : 1;
    uint8_t zero;

    uint32_t shaderId;  // the guest's; UINT32_MAX for none, and then the rest counts as well
    uint32_t contextId;

    std::array<StateFFPTexCoordState, STATEFFP_TEXTURE_STAGES> texCoordState;
    std::array<StateFFPElement, 32> elements;  // declCount of them count
    uint32_t unused;
};
static_assert(offsetof(StateFFPVertexKey, texCoordMask) == 8);
static_assert(offsetof(StateFFPVertexKey, shaderId) == 12);
static_assert(offsetof(StateFFPVertexKey, texCoordState) == 20);
static_assert(offsetof(StateFFPVertexKey, elements) == 52);
static_assert(sizeof(StateFFPVertexKey) == 184);

// 1 points, 2 lines, 3 triangles; 0 for none of them.
enum StateFFPPrimClass : uint8_t {
    STATEFFP_PRIM_NONE = 0,
    STATEFFP_PRIM_POINTS = 1,
    STATEFFP_PRIM_LINES = 2,
    STATEFFP_PRIM_TRIANGLES = 3,
};

struct StateFFPGeometryExtension {
    uint64_t wrapMasks;  // four bits for each set of texture coordinates
    uint8_t primClass : 2;
    uint8_t pointSprite : 1;
    uint8_t pointExpand : 1;
    uint8_t : 4;
    std::array<uint8_t, 3> zero;
    uint32_t contextId;
};
static_assert(sizeof(StateFFPGeometryExtension) == 16);

struct StateFFPPixelStage {
    uint32_t colorOp : 5;
    uint32_t colorArg0 : 6;
    uint32_t colorArg1 : 6;
    uint32_t colorArg2 : 6;
    uint32_t alphaOp : 5;
    uint32_t : 4;
    uint32_t alphaArg0 : 6;
    uint32_t alphaArg1 : 6;
    uint32_t alphaArg2 : 6;
    uint32_t colorKeyEnable : 1;
    uint32_t : 13;
    uint32_t colorKeyFormat;
};
static_assert(sizeof(StateFFPPixelStage) == 12);

// Three bits of samplerKinds: see StateFFP_SamplerKind.
enum StateFFPSamplerKind : uint8_t {
    STATEFFP_SAMPLER_NONE = 0,
    STATEFFP_SAMPLER_2D = 1,
    STATEFFP_SAMPLER_VOLUME = 2,
    STATEFFP_SAMPLER_CUBE = 3,
    STATEFFP_SAMPLER_DEPTH = 4,
};

struct StateFFPPixelKey {
    uint64_t alphaFunc : 3;
    uint64_t outputGamma : 1;    // colours are encoded as sRGB where they are written
    uint64_t samplerKinds : 48;  // of 16 samplers
    uint64_t stageCount : 4;
    uint64_t : 8;
    uint32_t shaderId;  // like the vertex key's
    uint32_t contextId;
    StateFFPSharedFlags shared;
    std::array<StateFFPPixelStage, STATEFFP_TEXTURE_STAGES> stages;  // stageCount of them count
    uint32_t unused;
};
static_assert(offsetof(StateFFPPixelKey, shaderId) == 8);
static_assert(offsetof(StateFFPPixelKey, stages) == 20);
static_assert(sizeof(StateFFPPixelKey) == 120);

inline StateFFPSamplerKind StateFFP_SamplerKind(const StateFFPPixelKey& key, uint32_t sampler) {
    return static_cast<StateFFPSamplerKind>(uint64_t{key.samplerKinds} >> 3 * sampler & 7);
}

// Every legacy context has one. The geometry key is its beginning, up to the pixel key.
struct StateFFPKeyBlock {
    StateFFPVertexKey vertex;
    StateFFPGeometryExtension geometry;
    StateFFPPixelKey pixel;
};
static_assert(offsetof(StateFFPKeyBlock, geometry) == 184);
static_assert(offsetof(StateFFPKeyBlock, pixel) == 200);
static_assert(sizeof(StateFFPKeyBlock) == 320);

// Of an SVGA3dPrimitiveType.
StateFFPPrimClass StateFFP_PrimClass(uint32_t primitiveType);

// Keys hold the id of their context: programs aren't shared between contexts.
void StateFFP_SetContextId(StateFFPKeyBlock* keys, uint32_t contextId);

// For the caches, which know keys as plain pointers. A geometry key is a pointer to a whole block.
uint64_t StateFFP_HashVertexKey(const void* key);
uint64_t StateFFP_HashGeometryKey(const void* key);
uint64_t StateFFP_HashPixelKey(const void* key);
bool StateFFP_CompareVertexKeys(const void* a, const void* b);
bool StateFFP_CompareGeometryKeys(const void* a, const void* b);
bool StateFFP_ComparePixelKeys(const void* a, const void* b);
// The hash of a geometry key whose vertex key has that hash.
uint64_t StateFFP_HashGeometryExtension(const StateFFPKeyBlock& keys, uint64_t vertexHash);
