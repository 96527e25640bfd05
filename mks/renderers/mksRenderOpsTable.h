// The operations through which everything is drawn, as one table that each renderer fills.
//
// Only the wrappers of mksRenderOps.h, the adapter and the compositor call through a table, and
// only through the active one, `mksRenderOps.active`. They hold the MKS lock, and the GL lock where
// the renderer has the host's GL context.
//
// A renderer leaves out what it doesn't support. The registry (mks/swb/renderMain.h) chooses one
// that has all that the configuration needs, so only the 2D set may be called without asking:
//
//     2D set    Start, Stop, DefineSurface, DestroySurface, ClearSurface, SurfaceCopy,
//               CopyWithinSurface, PaletteBlit, ZeroSurface, SurfaceStretchBlt, ScaledBlit,
//               ColorKeyBlit, ScreenRegionRead, WriteSurfaceBox, ReadSurfaceBox, the four map
//               operations, QueryFeature, the three fence operations, BasicBitBlt, FillRect,
//               BasicAlphaBlend, DebugMarker, FillSurfaceOnes
//
// Callers have checked everything: surfaces are defined and boxes inside their images. An id that a
// define operation returns is the renderer's own; MKS_RENDER_NO_ID means that it failed.
//
// Abbreviations: cid is a context's id, sid a surface's.
#pragma once

#include <cstdint>
#include <span>

#include "lib/region/miRegion.h"
#include "mks/renderers/mksRenderTypes.h"

struct SVGA3dRendererLimits;  // lib/svga/svga3dLimits.h

// Properties of a renderer that QueryFeature tells.
enum MKSRenderFeature : uint32_t {
    MKS_FEATURE_MULTIPLE_MAPS = 0,     // several images can be mapped at once
    MKS_FEATURE_FAST_PRESENT = 1,      // windows with a limited rate are shown 20 times a second
    MKS_FEATURE_SCALED_REGIONS = 2,    // a scaled window may be redrawn piece by piece
    MKS_FEATURE_TRANSFER_BUFFERS = 6,  // textures can be filled from buffer surfaces
    MKS_FEATURE_3D = 10,
    MKS_FEATURE_VIDEO = 11,
    MKS_NUM_FEATURES = 16,  // the others are known to the adapter and its renderers
};

// What ScreenRegionRead reports about the changes, in the guest's numbering.
enum MKSChangeFormat : int32_t {
    MKS_CHANGES_TILES = -13,  // a bit for each tile of 8 x 8 pixels, rows padded to bytes
    MKS_CHANGES_RECTS = -14,  // a list of boxes
    MKS_CHANGES_NONE = -15,   // nothing: take everything as changed
};

enum MKSBitBltOp : uint16_t {  // of BasicBitBlt
    MKS_BITBLT_AND = 3,
    MKS_BITBLT_XOR = 5,
};

struct MKSRenderOpsTable {
    // 0 to 3. Start fills *limits; false when the host lacks what the renderer needs. Stop frees
    // every object.
    bool (*Start)(SVGA3dRendererLimits* limits);
    void (*Stop)();
    uint32_t (*CreateContext)();
    void (*DestroyContext)(uint32_t cid);

    // 4 to 7. The surface table has the entry already. `memory` is null, or the caller's own memory
    // for the surface, which must outlive it. ClearSurface gives a new surface zeros.
    void (*DefineSurface)(uint32_t sid, const MKSRenderSurface& surface, void* memory);
    void (*Unused5)();
    void (*DestroySurface)(uint32_t sid);
    void (*ClearSurface)(uint32_t sid);

    // 8 to 15. Copies convert between formats. Source and destination of CopyWithinSurface may
    // overlap. PaletteBlit expands 8-bit indexes through the first 256 pixels of the palette,
    // into a surface with 32 bits a pixel.
    void (*SurfaceCopy)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderCopyBox& box);
    void (*CopyWithinSurface)(const MKSRenderImageId& image, const MKSRenderCopyBox& box);
    void (*PaletteBlit)(const MKSRenderImageId& src, const MKSRenderImageId& palette,
                        const MKSRenderImageId& dst, const MKSRenderCopyRect& rect);
    void (*ZeroSurface)(uint32_t sid);  // every image
    // Scales; smoothly when `filter` is 1.
    void (*SurfaceStretchBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                              const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                              uint32_t filter);
    // Scales smoothly, and draws only what lies inside `clip`: pieces that are drawn one by one
    // with the same boxes fit together.
    void (*ScaledBlit)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, const miBox& clip);
    // Where the key image has the key, `rect` of the destination gets the source's pixels.
    void (*ColorKeyBlit)(const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
                         const MKSRenderImageId& src, uint32_t key, const miPoint& srcPoint,
                         const miBox& rect);
    // Copies a region into memory of 32 bits a pixel, at the same coordinates, and reports what
    // has changed since `previous` was shown; without a previous image (MKS_RENDER_NO_ID) the
    // region itself is reported. `*format` (MKSChangeFormat) becomes MKS_CHANGES_NONE, with
    // *changesSize 0, when the report doesn't fit.
    void (*ScreenRegionRead)(const MKSRenderImageId& previous, const MKSRenderImageId& image,
                             const miRegion& region, int32_t* format, std::span<uint8_t> changes,
                             uint32_t* changesSize, void* pixels, uint32_t pitch);

    // 16 to 20. In WriteSurfaceBox and ReadSurfaceBox the box has the destination's position first,
    // whichever side is memory. `mode` has MKSRenderMapMode bits for the write. The images of
    // WriteImages and ReadImages are the samples of a multisampled image.
    void (*GenerateMipmaps)(uint32_t sid, uint32_t filter);
    void (*WriteSurfaceBox)(const MKSRenderImageMap& src, const MKSRenderImageId& dst,
                            uint32_t mode, const MKSRenderCopyBox& box);
    void (*ReadSurfaceBox)(const MKSRenderImageId& src, const MKSRenderImageMap& dst,
                           const MKSRenderCopyBox& box);
    void (*WriteImages)(std::span<const MKSRenderImageMap> src, const MKSRenderImageId& dst);
    void (*ReadbackImage)(const MKSRenderImageId& src, std::span<const MKSRenderImageMap> dst);

    // 21 to 24. `mode` has MKSRenderMapMode bits. The record is the caller's, until it is unmapped.
    void (*MapImage)(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map);
    void (*UnmapImage)(MKSRenderImageMap* map);
    void (*MapImageBox)(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
                        MKSRenderImageMap* map);
    void (*UnmapImageBox)(MKSRenderImageMap* map);

    // 25 to 29. `type` is 0 for vertex and 1 for pixel shaders. `divisors` may be empty.
    void (*DefineShader)(uint32_t cid, uint32_t shader, uint32_t type,
                         std::span<const uint8_t> bytecode);
    void (*DestroyShader)(uint32_t cid, uint32_t shader, uint32_t type);
    bool (*QueryFeature)(uint32_t feature);  // MKSRenderFeature
    void (*DrawPrimitives)(uint32_t cid, const SVGALegacyContextState& state,
                           const SVGALegacyDirtySet& dirty,
                           std::span<const MKSRenderVertexDecl> decls, uint8_t flags,
                           std::span<const uint32_t> divisors,
                           std::span<const MKSRenderPrimitiveRange> ranges);
    void (*ClearLegacy)(uint32_t cid, const SVGALegacyContextState& state,
                        const SVGALegacyDirtySet& dirty, uint32_t flags, uint32_t color,
                        uint32_t stencil, float depth, std::span<const MKSRenderRect> rects);

    // 30 to 34. `result` has MKS_RENDER_QUERY_RESULT_SIZE bytes: what the query starts from, or
    // gets. GetQueryResult is false, and writes nothing, while there is none; some renderers wait
    // for it.
    uint32_t (*CreateQuery)(uint32_t cid, uint32_t type, uint32_t flags, const void* result);
    void (*BeginQuery)(uint32_t query);
    void (*EndQuery)(uint32_t query);
    bool (*GetQueryResult)(uint32_t query, void* result);
    void (*DestroyQuery)(uint32_t query);

    // 35 to 37. DestroyFence waits for the fence; so does nobody for one that IsFenceSignalled has
    // called signalled, as that frees it. Use the calls of mksRenderOps.h.
    uint64_t (*CreateFence)();
    void (*DestroyFence)(uint64_t fence);
    bool (*IsFenceSignalled)(uint64_t fence);

    // 38 to 48. "LogicOps" are the guest's blits, "Basic" those of the presentation.
    void (*LogicOpsBitBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                           const MKSRenderCopyBox& box);
    void (*BasicBitBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        uint16_t op /* MKSBitBltOp */, const MKSRenderCopyBox& box);
    void (*LogicOpsTransBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                             uint32_t color, uint32_t flags, const MKSRenderBox& srcBox,
                             const MKSRenderBox& dstBox);
    void (*LogicOpsStretchBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                               uint16_t mode, uint16_t op, const MKSRenderBox& srcBox,
                               const MKSRenderBox& dstBox);
    void (*LogicOpsColorFill)(const MKSRenderImageId& dst, uint16_t op, uint32_t color,
                              const MKSRenderRect& rect);
    void (*FillRect)(const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect);
    void (*LogicOpsAlphaBlend)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                               uint32_t alpha, uint32_t flags, const MKSRenderBox& srcBox,
                               const MKSRenderBox& dstBox);
    // The source's colours are premultiplied; `alpha` 1 means their own alone.
    void (*BasicAlphaBlend)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                            uint32_t alpha, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
    void (*LogicOpsClearTypeBlend)(const MKSRenderImageId& tmp, const MKSRenderImageId& dst,
                                   const MKSRenderImageId& gamma, const MKSRenderImageId& alpha,
                                   int32_t gammaIndex, uint32_t color, uint32_t flags,
                                   const miPoint& alphaOffset, std::span<const MKSRenderBox> boxes);
    void (*DebugMarker)(const char* text);  // for whoever reads a recording; draws nothing
    void (*FillSurfaceOnes)(const MKSRenderImageId& image);

    // 49 to 69. `state` is the context's whole state, `dirty` what of it has changed since the
    // last operation on this context. Source and destination of a copy are in the guest's order:
    // the destination comes first.
    uint32_t (*DXDefineContext)();
    void (*DXDestroyContext)(uint32_t cid);
    void (*DXDraw)(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
                   uint32_t vertexCount, uint32_t startVertex);
    void (*DXDrawIndexed)(uint32_t cid, const SVGADXContextState& state,
                          const SVGADXDirtySet& dirty, uint32_t indexCount, uint32_t startIndex,
                          int32_t baseVertex);
    void (*DXDrawInstanced)(uint32_t cid, const SVGADXContextState& state,
                            const SVGADXDirtySet& dirty, uint32_t verticesPerInstance,
                            uint32_t instanceCount, uint32_t startVertex, uint32_t startInstance);
    void (*DXDrawIndexedInstanced)(uint32_t cid, const SVGADXContextState& state,
                                   const SVGADXDirtySet& dirty, uint32_t indicesPerInstance,
                                   uint32_t instanceCount, uint32_t startIndex, int32_t baseVertex,
                                   uint32_t startInstance);
    void (*DXDrawAuto)(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty);
    void (*DXClearRenderTargetView)(uint32_t cid, const SVGADXContextState& state,
                                    const SVGADXDirtySet& dirty, uint32_t view,
                                    const std::array<float, 4>& rgba);
    void (*DXClearDepthStencilView)(uint32_t cid, const SVGADXContextState& state,
                                    const SVGADXDirtySet& dirty, uint16_t flags, uint16_t stencil,
                                    uint32_t view, float depth);
    void (*DXClearUAViewUint)(uint32_t cid, const SVGADXContextState& state,
                              const SVGADXDirtySet& dirty, uint32_t view,
                              const std::array<uint32_t, 4>& values);
    void (*DXClearUAViewFloat)(uint32_t cid, const SVGADXContextState& state,
                               const SVGADXDirtySet& dirty, uint32_t view,
                               const std::array<float, 4>& values);
    void (*DXPredCopyRegion)(uint32_t cid, const SVGADXContextState& state,
                             const SVGADXDirtySet& dirty, uint32_t dst, uint32_t dstSubresource,
                             uint32_t src, uint32_t srcSubresource, const MKSRenderCopyBox& box);
    void (*DXPredCopy)(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
                       uint32_t dst, uint32_t src);
    void (*DXPredConvertRegion)(uint32_t cid, const SVGADXContextState& state,
                                const SVGADXDirtySet& dirty, uint32_t dst, uint32_t dstSubresource,
                                const MKSRenderBox& dstBox, uint32_t src, uint32_t srcSubresource,
                                const MKSRenderBox& srcBox);
    void (*DXPredConvert)(uint32_t cid, const SVGADXContextState& state,
                          const SVGADXDirtySet& dirty, uint32_t dst, uint32_t src);
    void (*DXResolveCopy)(const MKSRenderImageId& dst, const MKSRenderImageId& src,
                          uint32_t format);
    void (*DXPredResolveCopy)(uint32_t cid, const SVGADXContextState& state,
                              const SVGADXDirtySet& dirty, const MKSRenderImageId& dst,
                              const MKSRenderImageId& src, uint32_t format);
    void (*DXPresentBlt)(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                         const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode);
    void (*DXGenMips)(uint32_t cid, const SVGADXContextState& state, const SVGADXDirtySet& dirty,
                      uint32_t shaderResourceView);
    void (*DXTransferFromBuffer)(uint32_t src, uint32_t srcOffset, uint32_t srcPitch,
                                 uint32_t srcSlicePitch, const MKSRenderImageId& dst,
                                 const MKSRenderBox& dstBox);
    void (*DXPredTransferFromBuffer)(uint32_t cid, const SVGADXContextState& state,
                                     const SVGADXDirtySet& dirty, uint32_t src, uint32_t srcOffset,
                                     uint32_t srcPitch, uint32_t srcSlicePitch,
                                     const MKSRenderImageId& dst, const MKSRenderBox& dstBox);

    // 70 to 93. `desc` is the rest of the view's description, as the guest has it for `dimension`.
    // Shader types: 0 vertex, 1 pixel, 2 geometry.
    uint32_t (*DXDefineShaderResourceView)(uint32_t sid, uint32_t format, uint32_t dimension,
                                           const std::array<uint32_t, 4>& desc);
    void (*DXDestroyShaderResourceView)(uint32_t view);
    uint32_t (*DXDefineRenderTargetView)(uint32_t sid, uint32_t format, uint32_t dimension,
                                         const std::array<uint32_t, 3>& desc);
    void (*DXDestroyRenderTargetView)(uint32_t view);
    uint32_t (*DXDefineDepthStencilView)(uint32_t sid, uint32_t format, uint32_t dimension,
                                         uint32_t mipSlice, uint32_t firstArraySlice,
                                         uint32_t arraySize, uint32_t flags);
    void (*DXDestroyDepthStencilView)(uint32_t view);
    uint32_t (*DXDefineUAView)(uint32_t sid, uint32_t format, uint32_t dimension,
                               const std::array<uint32_t, 4>& desc, uint32_t flags);
    void (*DXDestroyUAView)(uint32_t view);
    uint32_t (*DXDefineElementLayout)(std::span<const MKSRenderInputElement> elements);
    void (*DXDestroyElementLayout)(uint32_t layout);
    uint32_t (*DXDefineBlendState)(const MKSRenderBlendState& state);
    void (*DXDestroyBlendState)(uint32_t state);
    uint32_t (*DXDefineDepthStencilState)(const MKSRenderDepthStencilState& state);
    void (*DXDestroyDepthStencilState)(uint32_t state);
    uint32_t (*DXDefineRasterizerState)(const MKSRenderRasterizerState& state);
    void (*DXDestroyRasterizerState)(uint32_t state);
    uint32_t (*DXDefineSamplerState)(const MKSRenderSamplerState& state);
    void (*DXDestroySamplerState)(uint32_t state);
    uint32_t (*DXDefineShader)(uint32_t type, std::span<const uint8_t> bytecode);
    void (*DXDestroyShader)(uint32_t shader);
    uint32_t (*DXDefineStreamOutput)(std::span<const MKSRenderStreamOutputEntry> entries,
                                     uint32_t stride);
    void (*DXDestroyStreamOutput)(uint32_t streamOutput);
    // The state may be anything that a guest has written to its memory.
    void (*SetBufferStreamOutState)(uint32_t sid, const MKSRenderStreamOutState& state);
    void (*GetBufferStreamOutState)(uint32_t sid, MKSRenderStreamOutState* state);

    // 94 to 98. Like 30 to 34.
    uint32_t (*DXCreateQuery)(uint32_t cid, uint32_t type, uint32_t flags, const void* result);
    void (*DXBeginQuery)(uint32_t query);
    void (*DXEndQuery)(uint32_t query);
    bool (*DXGetQueryResult)(uint32_t query, void* result);
    void (*DXDestroyQuery)(uint32_t query);

    // 99 to 104. Surfaces shared with other users of the host's GPU, which no host offers yet.
    void (*HostInterop0)();
    void (*HostInterop1)();
    void (*HostInterop2)();
    void (*HostInterop3)();
    bool (*HostInterop4)();
    void (*HostInterop5)();

    // 105 to 112. Decoding and scaling of video by the host's GPU. Decoder and processor ids come
    // from the pools of mksRenderOps. VideoDecodeFrame takes its input from the guest's buffers,
    // VideoDecoderQuery from memory; `flags` has MKSRenderVideoFlags. Both are false when the
    // frame was refused.
    uint32_t (*CreateVideoDecoder)(uint32_t profile, uint32_t width, uint32_t height,
                                   uint32_t outputFormat, uint32_t numRenderTargets);
    void (*DestroyVideoDecoder)(uint32_t decoder);
    bool (*VideoDecodeFrame)(uint32_t decoder, const MKSRenderImageId& target,
                             std::span<const MKSRenderVideoBuffer> buffers, uint32_t flags,
                             std::span<const MKSRenderImageId> references);
    bool (*VideoDecoderQuery)(uint32_t decoder, const MKSRenderImageId& target,
                              std::span<const MKSRenderVideoData> data, uint32_t flags);
    void (*Unused109)();
    uint32_t (*CreateVideoProcessor)(uint32_t width, uint32_t height, uint32_t framesPerSecond,
                                     uint32_t outputFormat);
    void (*DestroyVideoProcessor)(uint32_t processor);
    bool (*VideoProcessorBlt)(uint32_t processor, const MKSRenderImageId& dst,
                              std::span<const MKSRenderVideoStream> streams,
                              std::span<const MKSRenderImageId> images);
    void (*Unused113)();
};
inline constexpr uint32_t MKS_NUM_RENDER_OPS = 114;
static_assert(sizeof(MKSRenderOpsTable) == MKS_NUM_RENDER_OPS * sizeof(void (*)()));

// The renderers' tables. The registry alone refers to them.
extern const MKSRenderOpsTable MKSRenderOpsBasic;    // needs nothing but memory; 2D only
extern const MKSRenderOpsTable MKSRenderOpsSW;       // 3D by the processor
extern const MKSRenderOpsTable MKSRenderOpsGL;       // 3D by OpenGL
extern const MKSRenderOpsTable mksRenderOpsGLBasic;  // 2D, with windows and video by OpenGL
extern const MKSRenderOpsTable MKSRenderOpsVABasic;  // 2D, with video by the host's GPU
extern const MKSRenderOpsTable MKSRenderOpsVulkan;   // never starts
