// The state that a renderer draws with, and what of it has changed.
//
// There is one pair of these records for each context, whatever kind it has. The shared 3D
// implementation writes both; the renderer reads the state, brings the host into line with what the
// dirty set marks, and clears the set. What isn't marked is as the renderer has seen it last.
//
// Surfaces, shaders and queries are ids, MKS_RENDER_NO_ID where there is none. Views, samplers and
// state objects are the renderer's own, null where there is none.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "lib/svga/svga3dState.h"
#include "mks/lib/vmgi/stateRef.h"
#include "mks/renderers/shim/shimTypes.h"

// Vertex, pixel, geometry, hull, domain, compute: the index of a stage is its VMGIProgramKind, or
// the guest's number less one. The records have room for all; the first three are in use.
inline constexpr uint32_t SHIM3D_STAGES = kSVGADXStages;
inline constexpr uint32_t SHIM3D_ACTIVE_STAGES = 3;

// ---- The fixed parts of the pipeline ----

// The field's bit in Shim3DDirtySet::fixedState.
enum Shim3DFixedItem : uint32_t {
    SHIM3D_DEPTH_ENABLE = 0,
    SHIM3D_DEPTH_WRITE_ENABLE = 1,
    SHIM3D_ALPHA_TEST_ENABLE = 2,
    SHIM3D_DITHER_ENABLE = 3,
    SHIM3D_STENCIL_ENABLE = 4,
    SHIM3D_POINT_SPRITE_ENABLE = 5,
    SHIM3D_STENCIL_REF = 6,
    SHIM3D_STENCIL_READ_MASK = 7,
    SHIM3D_STENCIL_WRITE_MASK = 8,
    SHIM3D_POINT_SIZE = 9,
    SHIM3D_CLIP_PLANE_ENABLE = 10,
    SHIM3D_FILL_MODE = 11,
    SHIM3D_SHADE_MODE = 12,
    SHIM3D_LINE_PATTERN = 13,
    SHIM3D_CULL_MODE = 14,
    SHIM3D_DEPTH_FUNC = 15,
    SHIM3D_ALPHA_FUNC = 16,
    SHIM3D_STENCIL_FUNC = 17,
    SHIM3D_STENCIL_FAIL_OP = 18,
    SHIM3D_STENCIL_DEPTH_FAIL_OP = 19,
    SHIM3D_STENCIL_PASS_OP = 20,
    SHIM3D_ALPHA_REF = 21,
    SHIM3D_FRONT_WINDING = 22,
    SHIM3D_SCISSOR_ENABLE = 23,
    SHIM3D_BACK_STENCIL_FUNC = 24,
    SHIM3D_BACK_STENCIL_FAIL_OP = 25,
    SHIM3D_BACK_STENCIL_DEPTH_FAIL_OP = 26,
    SHIM3D_BACK_STENCIL_PASS_OP = 27,
    SHIM3D_SLOPE_SCALED_DEPTH_BIAS = 28,
    SHIM3D_DEPTH_BIAS = 29,
    SHIM3D_MULTISAMPLE_ENABLE = 30,
    SHIM3D_SAMPLE_MASK = 31,
    SHIM3D_ANTIALIASED_LINE_ENABLE = 32,
    SHIM3D_LINE_WIDTH = 33,
    SHIM3D_DEPTH_CLIP_ENABLE = 34,
    SHIM3D_PIXEL_CENTER = 35,
    SHIM3D_PRIMITIVE_RESTART_ENABLE = 36,
    SHIM3D_PRIMITIVE_RESTART_INDEX = 37,
    SHIM3D_DEPTH_BIAS_CLAMP = 38,
    SHIM3D_PROVOKING_VERTEX_LAST = 39,
    SHIM3D_NUM_FIXED_ITEMS = 40,
};

struct Shim3DLinePattern {
    uint8_t enable;
    uint8_t repeatMinus1;
    uint16_t pattern;
    bool operator==(const Shim3DLinePattern&) const = default;
};

// In the order of their items. Functions, operations and modes are the guest's codes.
struct Shim3DFixedState {
    uint8_t depthEnable;
    uint8_t depthWriteEnable;
    uint8_t alphaTestEnable;
    uint8_t ditherEnable;
    uint8_t stencilEnable;
    uint8_t pointSpriteEnable;
    uint32_t stencilRef;
    uint32_t stencilReadMask;
    uint32_t stencilWriteMask;
    float pointSize;
    uint8_t clipPlaneEnable;  // a bit for each plane
    uint8_t fillMode;
    uint8_t shadeMode;
    Shim3DLinePattern linePattern;
    uint8_t cullMode;
    uint8_t depthFunc;
    uint8_t alphaFunc;
    uint8_t stencilFunc;  // these four for front faces
    uint8_t stencilFailOp;
    uint8_t stencilDepthFailOp;
    uint8_t stencilPassOp;
    float alphaRef;
    uint8_t frontWinding;
    uint8_t scissorEnable;
    uint8_t backStencilFunc;
    uint8_t backStencilFailOp;
    uint8_t backStencilDepthFailOp;
    uint8_t backStencilPassOp;
    float slopeScaledDepthBias;
    float depthBias;  // in units of the depth buffer
    uint8_t multisampleEnable;
    uint32_t sampleMask;
    uint8_t antialiasedLineEnable;
    float lineWidth;
    uint8_t depthClipEnable;
    uint8_t pixelCenter;  // pixels are sampled at their centres, not at their corners
    uint8_t primitiveRestartEnable;
    uint32_t primitiveRestartIndex;
    float depthBiasClamp;
    uint8_t provokingVertexLast;
};

// ---- The whole state ----

inline constexpr uint32_t SHIM3D_MAX_ELEMENTS = 32;
inline constexpr uint32_t SHIM3D_NO_REGISTER = 255;  // of an element that no shader reads

struct Shim3DElementLayout {
    std::array<MKSRenderInputElement, SHIM3D_MAX_ELEMENTS> elements;
    uint32_t count;
    bool isGuestDefined;  // otherwise a legacy context's own, which every draw writes anew
};

struct Shim3DStageBinding {
    Shim3DView* view;
    Shim3DSampler* sampler;  // of the first kSVGADXSamplers slots
};

struct Shim3DDrawState {
    std::array<SVGADXViewport, kSVGADXViewports> viewports;
    std::array<SVGADXScissorRect, kSVGADXViewports> scissorRects;
    std::array<Shim3DView*, kSVGADXRenderTargets> renderTargetViews;
    Shim3DView* depthStencilView;
    std::array<Shim3DUAView*, kSVGADXUAViews> uaViews;
    uint32_t uaViewSpliceIndex;
    Shim3DFixedState fixed;
    std::array<float, 4> blendFactor;
    std::array<std::array<Shim3DStageBinding, kSVGADXShaderResources>, SHIM3D_STAGES> stageBindings;
    std::array<Svga3dVector, kSVGA3dClipPlanes> clipPlanes;
    std::array<uint32_t, SHIM3D_STAGES> shaders;

    // Of a legacy context: the values of VMGI_FILE_STATE_CONST, by stage and slot; the guest's own
    // constants are in legacyState->constants. The overrides are constants that the vertex shader
    // defines itself: they replace the guest's float constants of these registers. Both pointers
    // are good for one call.
    std::array<std::array<Svga3dVector, STATEREF_SLOTS>, SHIM3D_ACTIVE_STAGES> ffpConstants;
    const SVGALegacyContextState* legacyState;
    std::span<const StateRefLiteral> vertexConstantOverrides;

    const Shim3DElementLayout* elementLayout;
    std::array<Svga3dVertexBuffer, kSVGADXVertexBuffers> vertexBuffers;
    SVGADXIndexBuffer indexBuffer;
    uint32_t topology;
    std::array<std::array<SVGADXConstantBuffer, kSVGADXConstantBuffers>, SHIM3D_STAGES>
        constantBuffers;
    std::array<uint32_t, kSVGADXStreamOutTargets> streamOutTargets;  // surfaces
    Shim3DStreamOutput* streamOutput;
    Shim3DBlendState* blendState;
    uint32_t predicateQuery;
    uint32_t predicateValue;
};

// Nothing is bound.
void Shim3DDrawState_Init(Shim3DDrawState* state);

// ---- What has changed ----

enum Shim3DDirtyGroup : uint32_t {
    SHIM3D_DIRTY_VIEWPORTS = 0x1,       // the first viewportCount
    SHIM3D_DIRTY_SCISSOR_RECTS = 0x2,   // the first scissorCount
    SHIM3D_DIRTY_RENDER_TARGETS = 0x4,  // the first renderTargetCount, and the depth-stencil view
    SHIM3D_DIRTY_FIXED_STATE = 0x8,     // see fixedState
    SHIM3D_DIRTY_CLIP_PLANES = 0x10,
    SHIM3D_DIRTY_SHADERS = 0x20,        // see stages
    SHIM3D_DIRTY_CONSTANTS = 0x40,      // of legacy contexts: see the ranges
    SHIM3D_DIRTY_INPUT_BUFFERS = 0x80,  // the first vertexBufferCount, and the index buffer
    SHIM3D_DIRTY_ELEMENT_LAYOUT = 0x100,
    SHIM3D_DIRTY_TOPOLOGY = 0x200,
    SHIM3D_DIRTY_SHADER_RESOURCES = 0x400,  // see slots
    SHIM3D_DIRTY_STREAM_OUTPUT = 0x800,
    SHIM3D_DIRTY_PREDICATION = 0x1000,
    SHIM3D_DIRTY_BLEND_STATE = 0x2000,       // and the blend factor
    SHIM3D_DIRTY_SAMPLERS = 0x4000,          // see slots
    SHIM3D_DIRTY_CONSTANT_BUFFERS = 0x8000,  // see slots
    SHIM3D_DIRTY_UA_VIEWS = 0x10000,         // the first uaViewCount
    SHIM3D_DIRTY_ALL = 0x1FFFF,
};

inline constexpr uint64_t SHIM3D_ALL_FIXED_ITEMS = (uint64_t{1} << SHIM3D_NUM_FIXED_ITEMS) - 1;

struct Shim3DDirtySet {
    uint32_t groups;            // Shim3DDirtyGroup
    uint8_t stages;             // whose shader changed, a bit each
    uint8_t vertexBufferCount;  // the counts are one past the highest slot that changed
    uint8_t renderTargetCount;
    uint8_t uaViewCount;
    uint8_t viewportCount;
    uint8_t scissorCount;
    uint64_t fixedState;  // bits are Shim3DFixedItem

    // By stage: the guest's constants by SVGA3dShaderConstantType, and the state constants.
    std::array<std::array<Svga3dRange, kSVGA3dConstantTypes>, SHIM3D_ACTIVE_STAGES> constantRanges;
    std::array<Svga3dRange, SHIM3D_ACTIVE_STAGES> stateConstantRanges;

    std::array<SVGADXDirtySet::Slots, SHIM3D_STAGES> slots;

    void MarkFixed(Shim3DFixedItem item) {
        groups |= SHIM3D_DIRTY_FIXED_STATE;
        fixedState |= uint64_t{1} << item;
    }
};

// Makes a new record empty.
void Shim3DDirtySet_Init(Shim3DDirtySet* dirty);
// Everything, for a renderer that turns to another context.
void Shim3DDirtySet_MarkAll(Shim3DDirtySet* dirty);
// The renderer has taken the state over.
void Shim3DDirtySet_Clear(Shim3DDirtySet* dirty);
// Marks in `into` what `from` has marked.
void Shim3DDirtySet_Merge(const Shim3DDirtySet& from, Shim3DDirtySet* into);
