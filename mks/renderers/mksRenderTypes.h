// What the render operations (mksRenderOpsTable.h) take and fill: surfaces and their images, mapped
// images, and the descriptions of a Direct3D-style context's objects.
//
// Numbers that aren't explained here are the adapter's own, as the guest writes them: formats,
// comparison functions, blend factors, filters and so on.
#pragma once

#include <array>
#include <cstdint>

#include "lib/svga/svga3dState.h"
#include "lib/svga/svga3dSurface.h"

// ---- Surfaces ---------------------------------------------------------------------------------

inline constexpr uint32_t MKS_RENDER_NO_ID = kSVGA3dNoId;  // of a surface, view, shader, state, ...

// Who defined a surface. The memory-only renderers account memory by it.
enum MKSSurfaceClass : uint32_t {
    MKS_SURFACE_HOSTED = 0,           // a renderer's own, over its caller's memory
    MKS_SURFACE_GUEST = 1,            // the guest's 3D surfaces
    MKS_SURFACE_GUEST_ALTERNATE = 2,  // the same, under one of the adapter's 3D settings
    MKS_SURFACE_PRESENT = 3,          // the adapter's copies of what it presented
    MKS_SURFACE_VIDEO_OVERLAY = 4,
    MKS_SURFACE_SVGA_SCREEN = 5,
    MKS_SURFACE_UNUSED = 6,
    MKS_SURFACE_VGA_SCREEN = 7,
    MKS_SURFACE_SCREEN_COMP = 8,  // composed guest screens
    MKS_SURFACE_WIN_COMP = 9,     // host windows and what is drawn over them
    MKS_SURFACE_SCREEN_TEMP = 10,
    MKS_SURFACE_RENDERER = 11,  // a renderer's own
    MKS_SURFACE_PASSTHROUGH = 12,
    MKS_NUM_SURFACE_CLASSES = 13,
};

// What a surface may be bound as.
enum MKSSurfaceFlags : uint16_t {
    MKS_SURFACE_VERTEX_BUFFER = 0x001,
    MKS_SURFACE_INDEX_BUFFER = 0x002,
    MKS_SURFACE_CONSTANT_BUFFER = 0x004,
    MKS_SURFACE_SHADER_RESOURCE = 0x008,
    MKS_SURFACE_STREAM_OUTPUT = 0x010,
    MKS_SURFACE_RENDER_TARGET = 0x020,
    MKS_SURFACE_DEPTH_STENCIL = 0x040,
    MKS_SURFACE_TRANSFER_SOURCE = 0x080,  // a buffer that textures are filled from
    MKS_SURFACE_UA_VIEW = 0x100,
};

// How often the processor touches it.
enum MKSSurfaceBindKind : uint32_t {
    MKS_BIND_DEFAULT = 0,
    MKS_BIND_STATIC = 1,
    MKS_BIND_DYNAMIC = 2,
    MKS_BIND_STAGING = 3,  // both directions
    MKS_BIND_INDIRECT_UPDATE = 4,
    MKS_BIND_STAGING_UPLOAD = 5,
    MKS_BIND_STAGING_DOWNLOAD = 6,
};

// Its shape.
enum MKSSurfaceUsageKind : uint32_t {
    MKS_USAGE_BUFFER = 0,
    MKS_USAGE_1D = 1,
    MKS_USAGE_2D = 2,
    MKS_USAGE_3D = 3,
    MKS_USAGE_CUBE = 4,
};

enum MKSSurfaceMiscFlags : uint8_t {
    MKS_MISC_GENERATE_MIPMAPS = 0x1,
    MKS_MISC_VIDEO_DECODE = 0x2,
    MKS_MISC_SCREEN_TARGET = 0x4,
    MKS_MISC_MULTISAMPLE = 0x8,
};

// A surface as the renderers know it. Its images are numbered by face and mip level; the
// subresource index of one is face * mipLevels + mip. The defaults describe a plain 2D surface that
// can be drawn to.
struct MKSRenderSurface {
    uint32_t format;  // SVGA3dFormat; 0 for a free entry of the surface table
    Svga3dExtent extent;
    uint32_t mipLevels = 1;
    uint32_t arraySize = 1;  // faces
    uint32_t usageClass;     // MKSSurfaceClass
    uint16_t flags = MKS_SURFACE_SHADER_RESOURCE | MKS_SURFACE_RENDER_TARGET;
    uint8_t miscFlags = 0;
    uint32_t bindKind = MKS_BIND_DEFAULT;
    uint32_t usageKind = MKS_USAGE_2D;
    uint32_t sampleCount = 1;
    uint32_t samplePattern = 0;
    uint32_t qualityLevel = 0;
};

using MKSRenderImageId = Svga3dImageId;     // {surfaceId, face, mipLevel}
using MKSRenderBox = Svga3dRegion;          // {x, y, z, width, height, depth}
using MKSRenderCopyBox = Svga3dCopyRegion;  // the destination box, then {srcX, srcY, srcZ}
using MKSRenderRect = Svga3dRect;           // {x, y, width, height}

// The destination rectangle, and where the source begins.
struct MKSRenderCopyRect {
    uint32_t x, y, width, height;
    uint32_t srcX, srcY;
};

// ---- Mapped images ----------------------------------------------------------------------------

enum MKSRenderMapMode : uint32_t {
    MKS_MAP_READ = 0x1,
    MKS_MAP_WRITE = 0x2,
    MKS_MAP_DISCARD = 0x4,     // with a write: what the image holds isn't needed any more
    MKS_MAP_NO_WAIT = 0x8,     // the caller touches nothing that the renderer still uses
    MKS_MAP_BOX_WRITE = 0x10,  // the caller writes the whole box, so its old contents aren't needed
};

// An image, or a box of one, as memory. The view's sizes are the mapped part's, its data is the
// first byte of it. Valid until the unmap operation, which gets the same record back. Callers who
// hand pixels of their own to an operation fill the view alone.
struct MKSRenderImageMap : Svga3dImageView {
    MKSRenderImageId image = {};
    MKSRenderBox box = {};  // all zero for a whole image
    uint32_t mode = 0;      // MKSRenderMapMode
    void* inner = nullptr;  // the renderer's own
};

// ---- Objects of Direct3D-style contexts -------------------------------------------------------

struct MKSRenderInputElement {
    uint32_t inputSlot;
    uint32_t alignedByteOffset;
    uint32_t format;
    uint32_t inputSlotClass;
    uint32_t instanceDataStepRate;
    uint32_t inputRegister;
};

struct MKSRenderBlendTarget {
    uint8_t blendEnable;
    uint8_t srcBlend;
    uint8_t destBlend;
    uint8_t blendOp;
    uint8_t srcBlendAlpha;
    uint8_t destBlendAlpha;
    uint8_t blendOpAlpha;
    uint8_t renderTargetWriteMask;
    uint8_t logicOpEnable;
    uint8_t logicOp;
};

struct MKSRenderBlendState {
    uint8_t alphaToCoverageEnable;
    uint8_t independentBlendEnable;
    std::array<MKSRenderBlendTarget, 8> targets;
};

struct MKSRenderDepthStencilState {
    uint8_t depthEnable;
    uint8_t depthWriteMask;
    uint8_t depthFunc;
    uint8_t stencilEnable;
    uint8_t frontEnable;
    uint8_t backEnable;
    uint8_t stencilReadMask;
    uint8_t stencilWriteMask;
    uint8_t frontStencilFailOp;
    uint8_t frontStencilDepthFailOp;
    uint8_t frontStencilPassOp;
    uint8_t frontStencilFunc;
    uint8_t backStencilFailOp;
    uint8_t backStencilDepthFailOp;
    uint8_t backStencilPassOp;
    uint8_t backStencilFunc;
};

struct MKSRenderRasterizerState {
    uint8_t fillMode;
    uint8_t cullMode;
    uint8_t frontCounterClockwise;
    uint8_t provokingVertexLast;
    int32_t depthBias;
    float depthBiasClamp;
    float slopeScaledDepthBias;
    uint8_t depthClipEnable;
    uint8_t scissorEnable;
    uint8_t multisampleEnable;
    uint8_t antialiasedLineEnable;
    float lineWidth;
    uint8_t lineStippleEnable;
    uint8_t lineStippleFactor;
    uint16_t lineStipplePattern;
};

struct MKSRenderSamplerState {
    uint32_t filter;
    uint8_t addressU;
    uint8_t addressV;
    uint8_t addressW;
    uint8_t maxAnisotropy;
    uint8_t comparisonFunc;
    float mipLODBias;
    std::array<float, 4> borderColor;
    float minLOD;
    float maxLOD;
};

struct MKSRenderStreamOutputEntry {
    uint32_t outputSlot;
    uint32_t registerIndex;
    uint8_t registerMask;
    uint32_t stream;
};

// The fill state of a buffer that a stream output writes; the guest keeps it behind its copy of the
// buffer.
struct MKSRenderStreamOutState {
    uint32_t offset;
    uint32_t reserved[2];
    uint32_t size;
};

// The results of all queries fit into this many bytes.
inline constexpr uint32_t MKS_RENDER_QUERY_RESULT_SIZE = 88;

// ---- Legacy draws -----------------------------------------------------------------------------

// The layout is that of the guest's draw command.
struct MKSRenderVertexDecl {
    uint32_t type;    // 0 to 16: the element's components and their encoding
    uint32_t method;  // of tessellation: 0, as there is none
    uint32_t usage;
    uint32_t usageIndex;
    uint32_t surfaceId;
    uint32_t offset;
    uint32_t stride;
    uint32_t firstVertex;
    uint32_t lastVertex;
};
struct MKSRenderPrimitiveRange {
    uint32_t primitiveType;  // SVGA3dPrimitiveType
    uint32_t primitiveCount;
    uint32_t indexSurfaceId;  // MKS_RENDER_NO_ID without indexes
    uint32_t indexOffset;
    uint32_t indexStride;  // the size of an index
    uint32_t indexWidth;
    int32_t indexBias;  // the first vertex, or what is added to each index
};
static_assert(sizeof(MKSRenderVertexDecl) == 36 && sizeof(MKSRenderPrimitiveRange) == 28);

// ---- Video ------------------------------------------------------------------------------------

// A decoder's input in a guest's buffer surface, or in memory.
struct MKSRenderVideoBuffer {
    uint32_t type;  // of its contents, as the DXVA specification for H.264 numbers them
    uint32_t surface;
    uint32_t offset;
    uint32_t size;
};
struct MKSRenderVideoData {
    uint32_t type;
    const void* data;
    uint32_t size;
    uint32_t numMacroblocks;
};

enum MKSRenderVideoFlags : uint32_t {
    MKS_VIDEO_ALTERNATE_FORMAT = 0x1,
    MKS_VIDEO_LONG_SLICES = 0x2,
};

// One input picture of a video processor, as the guest's command has it.
struct MKSRenderVideoStream {
    uint8_t bytes[428];
};
