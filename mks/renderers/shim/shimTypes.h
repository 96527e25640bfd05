// What a 3D renderer does itself: the table that it hands to the shared implementation of the 3D
// operations (shimOps.h), and the records that go with it.
//
// The shared part keeps the contexts' state, translates the guest's two kinds of state into one
// (shimDrawState.h), and has the ids and the caches. The renderer owns the real objects and draws.
//
// A renderer derives its objects from the empty types below:
//
//     struct GLView : Shim3DView { GLuint texture; ... };
//     void DestroyView(Shim3DView* view) { delete static_cast<GLView*>(view); }
//
// The slots are called by whoever calls the render operations, under the same locks.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/lib/vmgi/vmgiTokens.h"
#include "mks/renderers/mksRenderTypes.h"

struct Shim3DDrawState;
struct Shim3DDirtySet;

struct Shim3DView {};    // a shader resource, a render target or a depth-stencil target
struct Shim3DUAView {};  // unordered access
struct Shim3DSampler {};
struct Shim3DBlendState {};
struct Shim3DStreamOutput {};

// What the renderer does by itself, so that nobody needs to do it in a shader.
struct Shim3DCaps {
    uint8_t outputGamma;       // 0: encoding colours as sRGB where they are written
    uint8_t alphaTest;         // 1
    uint8_t geometryPrograms;  // 2: it has them, for fixed-function draws too
    uint8_t directOutputs;     // 3: shaders may read their outputs, and write them anywhere
    uint8_t pointSprites;      // 4
    uint8_t widePoints;        // 5: points larger than a pixel
    uint8_t boolFrontFace;     // 6: a pixel shader's face input is a truth value, not a sign
    uint8_t nativeLoops;       // 7: loops with a counter
    uint8_t clipPlanes;        // 8
    uint8_t quadBlit;          // 9: no renderer asks for it
    uint8_t knownShaders;      // 10: it has own code for some shaders, if they are named to it
};
static_assert(sizeof(Shim3DCaps) == 11);

enum Shim3DContextKind : uint32_t { SHIM3D_CONTEXT_LEGACY = 0, SHIM3D_CONTEXT_DX = 1 };

enum Shim3DViewKind : uint32_t {
    SHIM3D_VIEW_SHADER_RESOURCE = 0,
    SHIM3D_VIEW_RENDER_TARGET = 1,
    SHIM3D_VIEW_DEPTH_STENCIL = 2,
};

// What part of a surface a view shows. Of a buffer only the elements count, of others only the
// images.
struct Shim3DViewDesc {
    Shim3DViewKind kind;
    uint32_t sid;
    uint32_t format;
    bool srgb;  // colours are decoded or encoded, whatever the format says
    MKSSurfaceUsageKind dimension;
    uint32_t firstMip;
    uint32_t mipLevels;
    uint32_t firstSlice;
    uint32_t arraySize;
    uint32_t firstElement;
    uint32_t numElements;
};

struct Shim3DUAViewDesc {
    uint32_t sid;
    uint32_t format;
    MKSSurfaceUsageKind dimension;
    uint32_t mip;
    uint32_t firstSlice;
    uint32_t arraySize;
    uint32_t firstElement;
    uint32_t numElements;
    uint32_t flags;  // the guest's, of a buffer
};

enum Shim3DFilter : uint8_t {
    SHIM3D_FILTER_NONE = 0,  // between mip levels only
    SHIM3D_FILTER_POINT = 1,
    SHIM3D_FILTER_LINEAR = 2,
};

struct Shim3DSamplerDesc {
    uint32_t addressU;  // the guest's codes
    uint32_t addressV;
    uint32_t addressW;
    Shim3DFilter mipFilter;
    Shim3DFilter magFilter;
    Shim3DFilter minFilter;
    bool comparison;
    uint32_t comparisonFunc;
    bool srgbDecode;  // if the surface holds sRGB colours, they are decoded
    std::array<float, 4> borderColor;
    float minLOD;
    float maxLOD;
    float mipLODBias;
    uint32_t maxAnisotropy;  // 1 for none
};

// Bits of Clear, and of ClearDepthStencilView, where only the last two count.
enum Shim3DClearFlags : uint32_t {
    SHIM3D_CLEAR_COLOR = 0x1,
    SHIM3D_CLEAR_DEPTH = 0x2,
    SHIM3D_CLEAR_STENCIL = 0x4,
};

enum Shim3DLogicOp : uint16_t {
    SHIM3D_LOGIC_COPY = 1,
    SHIM3D_LOGIC_INVERT = 2,
    SHIM3D_LOGIC_AND = 3,
    SHIM3D_LOGIC_OR = 4,
    SHIM3D_LOGIC_XOR = 5,
    SHIM3D_LOGIC_EQUIVALENCE = 6,
};

// The operations that take a context, its state and its dirty set first bring the host into line
// with what the set marks, and then clear it (Shim3DDirtySet_Clear). All of those skip their work
// while the state's predicate forbids it.
//
// All slots must be filled, except those of unordered-access views (16, 17, 32 and 33) if the
// renderer doesn't offer the render operations for these.
//
// Sources come before destinations. A create slot returns null when it fails.
struct Shim3DOps {
    // 0, 1. The shared part keeps its own record under the id that the renderer gives. Ids should
    // be small: there is a table of them.
    uint32_t (*CreateContext)(Shim3DContextKind kind);
    void (*DestroyContext)(uint32_t cid);

    // 2, 3. IsSurfaceSRGB: the surface holds sRGB colours, and samplers can choose whether they are
    // decoded.
    MKSSurfaceUsageKind (*GetSurfaceDimension)(uint32_t sid);
    bool (*IsSurfaceSRGB)(uint32_t sid);

    // 4 to 8. PredCopy and PredConvert take whole surfaces, with all their images. The regions and
    // surfaces of a conversion have the same size in bytes.
    void (*PredCopyRegion)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                           const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderCopyBox& box);
    void (*PredCopy)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                     uint32_t src, uint32_t dst);
    void (*PredConvertRegion)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                              const MKSRenderImageId& src, const MKSRenderImageId& dst,
                              const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
    void (*PredConvert)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                        uint32_t src, uint32_t dst);
    void (*PredResolveCopy)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                            const MKSRenderImageId& src, const MKSRenderImageId& dst,
                            uint32_t format);

    // 9 to 11. Bit 0 of the mode asks for a smooth blit. The filter is the guest's.
    void (*StretchBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode);
    void (*GenerateMipmaps)(Shim3DView* shaderResource, uint32_t filter);
    void (*GenMips)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                    Shim3DView* shaderResource, uint32_t filter);

    // 12. The id may be used again afterwards.
    void (*DestroyShader)(uint32_t shader);

    // 13 to 17. Colours are red, green, blue, alpha. Without rectangles Clear takes all of the
    // targets that the viewport covers.
    void (*Clear)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty, uint32_t flags,
                  const std::array<float, 4>& color, uint32_t stencil, float depth,
                  std::span<const MKSRenderRect> rects);
    void (*ClearRenderTargetView)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                  Shim3DView* view, const std::array<float, 4>& color);
    void (*ClearDepthStencilView)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                  Shim3DView* view, uint16_t flags, uint16_t stencil, float depth);
    void (*ClearUAViewUint)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                            Shim3DUAView* view, const std::array<uint32_t, 4>& values);
    void (*ClearUAViewFloat)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                             Shim3DUAView* view, const std::array<float, 4>& values);

    // 18. A finished program, checked by its writer; the tokens are the caller's.
    void (*DefineShader)(VMGIProgramKind kind, uint32_t shader, std::span<const uint32_t> tokens);

    // 19, 20.
    Shim3DSampler* (*CreateSampler)(const Shim3DSamplerDesc& desc);
    void (*DestroySampler)(Shim3DSampler* sampler);

    // 21.
    void (*ColorFill)(Shim3DView* renderTarget, uint32_t color, Shim3DLogicOp op,
                      const MKSRenderRect& rect);

    // 22. Asked once, at the start.
    void (*GetCaps)(Shim3DCaps* caps);

    // 23 to 27. DrawAuto takes the number of vertices from the buffer that a stream output filled.
    void (*Draw)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                 uint32_t vertexCount, uint32_t startVertex);
    void (*DrawIndexed)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                        uint32_t indexCount, uint32_t startIndex, int32_t baseVertex);
    void (*DrawInstanced)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                          uint32_t verticesPerInstance, uint32_t instanceCount,
                          uint32_t startVertex, uint32_t startInstance);
    void (*DrawIndexedInstanced)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                 uint32_t indicesPerInstance, uint32_t instanceCount,
                                 uint32_t startIndex, int32_t baseVertex, uint32_t startInstance);
    void (*DrawAuto)(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty);

    // 28, 29. Like the render operations of these names. No cached view of the surface is left when
    // it is destroyed.
    void (*DefineSurface)(uint32_t sid, const MKSRenderSurface& surface, void* memory);
    void (*DestroySurface)(uint32_t sid);

    // 30 to 33.
    Shim3DView* (*CreateView)(const Shim3DViewDesc& desc);
    void (*DestroyView)(Shim3DView* view);
    Shim3DUAView* (*CreateUAView)(const Shim3DUAViewDesc& desc);
    void (*DestroyUAView)(Shim3DUAView* view);

    // 34 to 37.
    Shim3DStreamOutput* (*CreateStreamOutput)(std::span<const MKSRenderStreamOutputEntry> entries,
                                              uint32_t stride);
    void (*DestroyStreamOutput)(Shim3DStreamOutput* streamOutput);
    void (*SetSurfaceSOState)(uint32_t sid, const MKSRenderStreamOutState& state);
    void (*GetSurfaceSOState)(uint32_t sid, MKSRenderStreamOutState* state);

    // 38, 39. The box is the destination's.
    void (*TransferFromBuffer)(uint32_t src, uint32_t srcOffset, uint32_t srcPitch,
                               uint32_t srcSlicePitch, const MKSRenderImageId& dst,
                               const MKSRenderBox& dstBox);
    void (*PredTransferFromBuffer)(uint32_t cid, const Shim3DDrawState& state,
                                   Shim3DDirtySet* dirty, uint32_t src, uint32_t srcOffset,
                                   uint32_t srcPitch, uint32_t srcSlicePitch,
                                   const MKSRenderImageId& dst, const MKSRenderBox& dstBox);

    // 40, 41. Without independent blending the first target's description holds for all.
    Shim3DBlendState* (*CreateBlendState)(bool alphaToCoverage, bool independentBlend,
                                          std::span<const MKSRenderBlendTarget> targets);
    void (*DestroyBlendState)(Shim3DBlendState* blendState);
};
inline constexpr uint32_t SHIM3D_NUM_OPS = 42;
static_assert(sizeof(Shim3DOps) == SHIM3D_NUM_OPS * sizeof(void (*)()));
