// The interface between the software 3D renderer and the rasterizer that it loads.
//
// A rasterizer is a shared library with one function, `svga3dsw_plugin`, which gets the settings
// and returns a table of 88 functions, SWPluginTable. Its objects have tables of their own: the
// screen makes resources and the pipe, the pipe draws. Everything is called on one thread.
//
// Resources, surfaces, sampler views and stream targets are counted: whoever gets one from a
// create function holds one reference. The last one to let go has the object destroyed by its
// screen or pipe (SWPRef does so).
//
// Formats are the rasterizer's numbers; svga2Formats.inc says which one each of the adapter's has.
// Programs are built instruction by instruction with functions 28 to 58. Registers are described
// by records of two 64-bit words.
#pragma once

#include <cstdint>
#include <utility>

// Passed by pointer to the entry function, so both sides must agree on every byte. All members are
// bytes, so there is no padding: 3 flags and 11 characters make 14.
struct SWPluginSettings {
    uint8_t certification;
    uint8_t fulltc;
    uint8_t force128bitVectors;
    // Ten digits and the terminator: 2147483647, the largest int, just fits.
    char numThreads[11];  // a decimal number
};
static_assert(sizeof(SWPluginSettings) == 14);

// ---- Numbers ----------------------------------------------------------------------------------

enum SWPStage : uint32_t { SWP_VERTEX = 0, SWP_PIXEL = 1, SWP_GEOMETRY = 2 };
inline constexpr uint32_t SWP_STAGES = 3;

enum SWPTarget : uint8_t {  // of resources
    SWP_TARGET_BUFFER = 0,
    SWP_TARGET_1D = 1,
    SWP_TARGET_2D = 2,
    SWP_TARGET_3D = 3,
    SWP_TARGET_CUBE = 4,
    SWP_TARGET_RECT = 5,
    SWP_TARGET_1D_ARRAY = 6,
    SWP_TARGET_2D_ARRAY = 7,
    SWP_TARGET_CUBE_ARRAY = 8,
};

// Bits that can be joined in SWPResourceDesc::bindings: a buffer for vertices and indexes has 0x10
// | 0x20 = 0x30. isFormatSupported takes the same bits.
enum SWPBinding : uint32_t {
    SWP_BIND_DEPTH_STENCIL = 0x1,
    SWP_BIND_RENDER_TARGET = 0x2,
    SWP_BIND_SAMPLER_VIEW = 0x8,
    SWP_BIND_VERTEX_BUFFER = 0x10,
    SWP_BIND_INDEX_BUFFER = 0x20,
    SWP_BIND_CONSTANT_BUFFER = 0x40,
    SWP_BIND_STREAM_OUTPUT = 0x400,
};

enum SWPTransferUsage : uint32_t {
    SWP_TRANSFER_READ = 0x1,
    SWP_TRANSFER_WRITE = 0x2,
    SWP_TRANSFER_DISCARD_RANGE = 0x100,
    SWP_TRANSFER_UNSYNCHRONIZED = 0x400,
    SWP_TRANSFER_DISCARD_ALL = 0x1000,
};

enum SWPFormat : uint16_t {  // those that are handled by name
    SWP_FORMAT_NONE = 0,
    SWP_FORMAT_B8G8R8A8 = 1,
    SWP_FORMAT_B8G8R8X8 = 2,
    SWP_FORMAT_B5G6R5 = 7,
    SWP_FORMAT_A8 = 10,
    SWP_FORMAT_L16 = 13,
    SWP_FORMAT_UYVY = 14,
    SWP_FORMAT_YUYV = 15,
    SWP_FORMAT_Z16 = 16,
    SWP_FORMAT_Z32 = 17,
    SWP_FORMAT_Z24S8 = 20,
    SWP_FORMAT_RGBA32_FLOAT = 31,
    SWP_FORMAT_R8 = 64,  // of all buffers
    SWP_FORMAT_B8G8R8A8_SRGB = 100,
    SWP_FORMAT_B8G8R8X8_SRGB = 101,
    SWP_FORMAT_R8_UINT = 177,
};

enum SWPColorSpace : uint8_t { SWP_SPACE_RGB = 0, SWP_SPACE_SRGB = 1, SWP_SPACE_DEPTH = 3 };
// 0 to 3 pick a stored component, 4 and 5 give a constant, 6 means no source. A format that stores
// only red and reads as 0 in green and blue and 1 in alpha has 0, 4, 4, 5.
enum SWPSwizzle : uint8_t {
    SWP_SWIZZLE_X = 0,
    SWP_SWIZZLE_Y = 1,
    SWP_SWIZZLE_Z = 2,
    SWP_SWIZZLE_W = 3,
    SWP_SWIZZLE_0 = 4,
    SWP_SWIZZLE_1 = 5,
    SWP_SWIZZLE_NONE = 6,
};

enum SWPPrimitive : uint32_t { SWP_PRIMITIVE_TRIANGLE_FAN = 6 };

enum SWPQueryType : uint32_t { SWP_QUERY_OCCLUSION_PREDICATE = 1 };

// Comes from GetFormatDescription, whose result the callers check for null. Sizes count blocks:
// with blocks of 4 x 4 and 128 bits, a row 10 wide takes 3 blocks, or 48 bytes.
struct SWPFormatDescription {
    uint32_t format;
    const char* name;
    uint32_t blockWidth;
    uint32_t blockHeight;
    uint32_t blockBits;
    uint8_t isCompressed;
    uint8_t colorSpace;  // SWPColorSpace
    uint8_t swizzle[4];  // SWPSwizzle: where red, green, blue and alpha come from
};

// ---- Objects ----------------------------------------------------------------------------------

struct SWPScreen;
struct SWPPipe;
struct SWPFence;
struct SWPQuery;
struct SWPShader;
struct SWPStateContext;
struct SWPBuilder;
struct SWPBlitter;
struct SWPRaster;
struct SWPWinsys;
struct svga2_surface;

struct SWPBox {
    int32_t x, y, z;
    int32_t width, height, depth;
};

struct SWPResourceDesc {
    // In bytes for a buffer, whose other dimensions are 1: st_reserve_constants asks for 32
    // registers of 16 bytes with a width of 512.
    uint32_t width;
    uint16_t height;
    uint16_t depth;
    // Counts the faces of a cube too: with 6, st_blit views layers 0 to 5. Without an array it is
    // 1, not 0.
    uint16_t arraySize;
    uint16_t format;
    uint8_t target;  // SWPTarget
    // An index, not a count: 0 is a single level, and a 256 x 256 texture with levels down to 1 x
    // 1 has 8.
    uint8_t lastLevel;
    uint8_t samples;
    uint8_t usage;      // 0 default, 2 dynamic
    uint32_t bindings;  // SWPBinding
    uint32_t flags;
};

// Made by createResource and destroyed through the screen kept here. The count is shared between
// threads, so it may change only by atomic operations, as in ~SWPRef.
struct SWPResource {
    int32_t references;
    SWPScreen* screen;
    SWPResourceDesc desc;
};

// What a surface or a sampler view shows: of a buffer the elements or bytes, else levels and
// layers.
struct SWPViewDesc {
    uint32_t format;
    uint32_t first;  // element of a surface, byte of a sampler view
    // Example with 16-byte elements: to show elements 16 to 47, a surface has first 16 and size
    // 47, a sampler view first 256 and size 512.
    uint32_t size;   // the last element of a surface, the bytes of a sampler view
    // Both ends are included, for the layers too: equal numbers show one level or layer.
    uint16_t firstLevel;
    uint16_t lastLevel;
    uint16_t firstLayer;
    uint16_t lastLayer;
    // Zeroed, it takes all four channels from the first component. So a sampler view starts from
    // DefaultSamplerViewTemplate, not from {} alone.
    uint8_t swizzle[4];  // SWPSwizzle
};
struct SWPSurface {
    int32_t references;
    // SWPDestroy goes through this pointer, so the pipe must outlive the last reference to the
    // surface. The same holds for sampler views and stream targets.
    SWPPipe* pipe;
    SWPResource* resource;
    SWPViewDesc desc;
    uint32_t width;
    uint32_t height;
};
struct SWPSamplerView {
    int32_t references;
    SWPPipe* pipe;
    SWPResource* resource;
    SWPViewDesc desc;
};
struct SWPStreamTarget {
    int32_t references;
    SWPPipe* pipe;
    SWPResource* resource;
};

// Describes mapped memory. In an uncompressed format, row y of layer z starts at z * layerStride +
// y * stride: with 65536 and 1024, row 3 of layer 2 is at 131072 + 3072 = 134144.
struct SWPTransfer {
    SWPResource* resource;
    uint32_t stride;
    uint32_t layerStride;
};

// ---- State records ----------------------------------------------------------------------------

struct SWPBlendTarget {
    uint8_t enable;
    uint8_t op, srcFactor, dstFactor;
    uint8_t opAlpha, srcFactorAlpha, dstFactorAlpha;
    uint8_t writeMask;
};
struct SWPBlendState {
    uint8_t alphaToCoverage;
    uint8_t independentBlend;
    uint8_t logicOpEnable;
    uint8_t logicOp;
    SWPBlendTarget targets[8];
};

// BindQuadState fills this in by position, so a new order of the fields would change its meaning
// without an error. The three operations are for a failed stencil test, a failed depth test and
// both passed.
struct SWPStencilFace {
    uint8_t enable;
    uint8_t func, failOp, depthFailOp, passOp;
    uint8_t valueMask, writeMask;
};
struct SWPDepthStencilAlpha {
    uint8_t depthEnable, depthWrite, depthFunc;
    SWPStencilFace stencil[2];  // front, back
    uint8_t alphaEnable, alphaFunc;
    float alphaRef;
};

struct SWPRasterizer {
    uint8_t flatShade, flatShadeFirst;
    uint8_t frontCounterClockwise;
    uint8_t cullFaces;  // 1 front, 2 back
    uint8_t fillFront, fillBack;
    uint8_t offsetPoints, offsetLines, offsetTriangles;
    uint8_t scissor, multisample, lineSmooth;
    uint8_t lineStippleEnable, lineStippleFactor;
    uint16_t lineStipplePattern;
    uint8_t halfPixelCenter, depthClip, pointQuads, pointTriangleClip, pointSizePerVertex;
    uint8_t clipPlaneEnable;
    uint16_t spriteCoordEnable;
    float lineWidth, pointSize;
    float offsetUnits, offsetScale, offsetClamp;
};

struct SWPSampler {
    uint8_t wrapS, wrapT, wrapR;
    uint8_t minFilter, mipFilter, magFilter;  // 0 nearest, 1 linear; 2 no levels
    uint8_t compareMode, compareFunc;
    uint8_t normalizedCoords, maxAnisotropy, seamlessCubeMap;
    float lodBias, minLOD, maxLOD;
    float borderColor[4];
};

// Window position = position * scale + translate. A target 640 wide has 320 for both in x: -1
// lands on 0, 0 on 320 and 1 on 640.
struct SWPViewport {
    float scale[3];
    float translate[3];
};
struct SWPScissor {
    uint16_t left, top, right, bottom;
};
struct SWPFramebuffer {
    uint32_t width, height;
    uint32_t numColors;
    // Only the first numColors count. The pointers are plain and add no reference, so the caller
    // has to keep the surfaces alive.
    SWPSurface* colors[8];
    SWPSurface* depth;
};
struct SWPVertexElement {
    uint32_t offset;
    uint32_t divisor;
    uint32_t buffer;
    uint32_t format;
};
// An element of vertex i lies at buffer offset + i * stride + element offset: with the 32-byte
// vertices of a clear, the colour of vertex 2 is at 0 + 64 + 16 = 80.
struct SWPVertexBuffer {
    uint32_t stride;
    uint32_t offset;
    SWPResource* resource;
    const void* userData;  // instead of a resource, for the next draw
};

// Words of a stream output: register bits 0-5, first component 6-7, components 8-10, buffer 11-13,
// offset in words 14-29, stream 30-31.
struct SWPStreamLayout {
    uint32_t numOutputs;
    // One for each of four buffers, so the buffer number in a word must be below 4, though its
    // three bits could hold 7.
    uint16_t strides[4];
    // Register 3, four components from the first on, buffer 1, offset 4 words, stream 0: 3 | 4 <<
    // 8 | 1 << 11 | 4 << 14 = 0x10C03.
    uint32_t outputs[64];
};
struct SWPShaderDesc {
    const uint32_t* tokens;
    SWPStreamLayout stream;
};

// Start from a zeroed record and set what the draw needs. That includes instanceCount: even a
// plain draw has 1, since 0 instances draw nothing.
struct SWPDraw {
    uint32_t primitive;
    uint32_t start, count;
    uint32_t startInstance, instanceCount;
    // Added to each index after it is read: with a bias of 100, index 5 fetches vertex 105.
    int32_t indexBias;
    uint32_t maxIndex;
    uint32_t indexSize;  // 0 without indexes
    SWPResource* indexBuffer;
    uint8_t restartEnable;
    uint32_t restartIndex;
    SWPStreamTarget* countFrom;  // draws as many vertices as were written there
};

// The same 16 bytes in three readings, with no conversion between them: 1.0 in f is 0x3F800000 in
// u. Fill the member that fits the target's format; st_clear fills f.
union SWPColor {
    float f[4];
    int32_t i[4];
    uint32_t u[4];
};

// ---- The objects' functions -------------------------------------------------------------------

struct SWPScreenOps {
    void (*destroy)(SWPScreen* screen);
    const char* (*getName)(SWPScreen* screen);
    int32_t (*getInt)(SWPScreen* screen, uint32_t capability);
    float (*getFloat)(SWPScreen* screen, uint32_t capability);
    SWPPipe* (*createPipe)(SWPScreen* screen, void* privateData, uint32_t flags);
    bool (*isFormatSupported)(SWPScreen* screen, uint32_t format, uint32_t target, uint32_t samples,
                              uint32_t bindings);
    SWPResource* (*createResource)(SWPScreen* screen, const SWPResourceDesc* desc);
    void (*destroyResource)(SWPScreen* screen, SWPResource* resource);
    // False if the time runs out first: all ones waits without a limit, 0 not at all.
    bool (*waitFence)(SWPScreen* screen, SWPFence* fence, uint64_t timeoutNs);
    void (*releaseFence)(SWPScreen* screen, SWPFence* fence);
};
// Calls go through ops, with the screen itself as the first argument. The functions are found by
// position, so their order in SWPScreenOps is part of the interface, as it is in SWPPipeOps.
struct SWPScreen {
    const SWPScreenOps* ops;
};
// Capabilities.
enum SWPIntCapability : uint32_t { SWP_LEVELS_2D = 8, SWP_LEVELS_3D = 9, SWP_LEVELS_CUBE = 10 };
enum SWPFloatCapability : uint32_t {
    SWP_MAX_LINE_WIDTH = 0,
    SWP_MAX_SMOOTH_LINE_WIDTH = 1,
    SWP_MAX_POINT_SIZE = 2,
    SWP_MAX_ANISOTROPY = 4,
};

struct SWPPipeOps {
    void (*destroy)(SWPPipe* pipe);
    // Draws with whatever is bound at the time. Much of that state is set through an
    // SWPStateContext of the same pipe, as ClearWithQuads does, and not here.
    void (*draw)(SWPPipe* pipe, const SWPDraw* draw);
    // Buffers: 1 depth, 2 stencil, 4 and up the colour targets.
    void (*clear)(SWPPipe* pipe, uint32_t buffers, const SWPColor* color, double depth,
                  uint32_t stencil);
    void (*clearColor)(SWPPipe* pipe, SWPSurface* surface, const SWPColor* color, uint32_t width,
                       uint32_t height, bool obeysCondition);
    void (*clearDepthStencil)(SWPPipe* pipe, SWPSurface* surface, uint32_t buffers, double depth,
                              uint32_t stencil, uint32_t width, uint32_t height,
                              bool obeysCondition);
    // Returns the address and stores a transfer, which has the strides and must be given to unmap.
    // After that the address is no longer valid.
    void* (*map)(SWPPipe* pipe, SWPResource* resource, uint32_t level, uint32_t usage,
                 const SWPBox* box, SWPTransfer** transfer);
    void (*unmap)(SWPPipe* pipe, SWPTransfer* transfer);
    void (*writeBuffer)(SWPPipe* pipe, SWPResource* buffer, uint32_t usage, uint32_t offset,
                        uint32_t size, const void* data);
    void (*copyRegion)(SWPPipe* pipe, SWPResource* dst, uint32_t dstLevel, uint32_t x, uint32_t y,
                       uint32_t z, SWPResource* src, uint32_t srcLevel, const SWPBox* box);
    SWPSurface* (*createSurface)(SWPPipe* pipe, SWPResource* resource, const SWPViewDesc* desc);
    void (*destroySurface)(SWPPipe* pipe, SWPSurface* surface);
    SWPSamplerView* (*createSamplerView)(SWPPipe* pipe, SWPResource* resource,
                                         const SWPViewDesc* desc);
    void (*destroySamplerView)(SWPPipe* pipe, SWPSamplerView* view);
    SWPStreamTarget* (*createStreamTarget)(SWPPipe* pipe, SWPResource* buffer, uint32_t offset,
                                           uint32_t size);
    void (*destroyStreamTarget)(SWPPipe* pipe, SWPStreamTarget* target);
    void (*setViewports)(SWPPipe* pipe, uint32_t first, uint32_t count, const SWPViewport* values);
    void (*setScissors)(SWPPipe* pipe, uint32_t first, uint32_t count, const SWPScissor* values);
    void (*setClipPlanes)(SWPPipe* pipe, const float planes[6][4]);
    void (*setConstantBuffer)(SWPPipe* pipe, uint32_t stage, uint32_t slot, SWPResource* buffer,
                              uint32_t offset, uint32_t size);
    // The fence may be null if nobody is going to wait, as in ~st_context. One that is returned
    // goes to the screen's waitFence and in the end to releaseFence.
    void (*flush)(SWPPipe* pipe, SWPFence** fence, uint32_t flags);
    // Has no counterpart among these functions: a shader is deleted by the table's function for
    // its stage, such as DeletePixelShader for SWP_PIXEL.
    SWPShader* (*createShader)(SWPPipe* pipe, uint32_t stage, const SWPShaderDesc* desc);
    SWPQuery* (*createQuery)(SWPPipe* pipe, uint32_t type, uint32_t index);
    void (*destroyQuery)(SWPPipe* pipe, SWPQuery* query);
    void (*beginQuery)(SWPPipe* pipe, SWPQuery* query);
    void (*endQuery)(SWPPipe* pipe, SWPQuery* query);
    // Comes after beginQuery, the draws and endQuery. With wait false it can return false, and
    // then the result isn't there yet. C++ passes the array as a pointer, so the compiler doesn't
    // notice one shorter than 11 words.
    bool (*getQueryResult)(SWPPipe* pipe, SWPQuery* query, bool wait, uint64_t result[11]);
};
struct SWPPipe {
    const SWPPipeOps* ops;
    SWPScreen* screen;
};

// ---- Programs ---------------------------------------------------------------------------------

enum SWPFile : uint8_t {
    // The numbers must fit the four-bit file fields of the records below. 0 is what a default
    // SWPSrc or SWPDst has: no register.
    SWP_FILE_NULL = 0,
    SWP_FILE_CONSTANT = 1,
    SWP_FILE_INPUT = 2,
    SWP_FILE_OUTPUT = 3,
    SWP_FILE_TEMPORARY = 4,
    SWP_FILE_SAMPLER = 5,
    SWP_FILE_SAMPLER_VIEW = 10,
};

struct SWPSrc {
    uint64_t file : 4 = 0;
    // 0 reads the first component four times. A plain read needs each component in its own place:
    // 0 | 1 << 2 | 2 << 4 | 3 << 6 = 0xE4, with the first one lowest.
    uint64_t swizzle : 8 = 0;  // two bits a component
    // Adds the value of an address register, given by addressFile, addressIndex and
    // addressComponent, to index: 10 with 3 in the register reads 13. indirect2D does so for
    // index2D.
    uint64_t indirect : 1 = 0;
    uint64_t indirect2D : 1 = 0;
    uint64_t dimension : 1 = 0;
    uint64_t absolute : 1 = 0;
    uint64_t negate : 1 = 0;
    uint64_t addressFile : 4 = 0;
    uint64_t addressComponent : 2 = 0;
    uint64_t addressFile2D : 4 = 0;
    uint64_t addressComponent2D : 2 = 0;
    // Fills up the first 32 bits: 29 are used above, so index starts at bit 32.
    uint64_t : 3;
    int64_t index : 16 = 0;
    int64_t addressIndex : 16 = 0;

    int64_t index2D : 16 = 0;
    int64_t addressIndex2D : 16 = 0;
    uint64_t arrayId : 10 = 0;
    uint64_t : 22;
};
static_assert(sizeof(SWPSrc) == 16);

struct SWPDst {
    uint64_t file : 4 = 0;
    // One bit a component. The default of 0 writes nothing.
    uint64_t writeMask : 4 = 0;
    uint64_t indirect : 1 = 0;
    uint64_t indirect2D : 1 = 0;
    uint64_t dimension : 1 = 0;
    uint64_t saturate : 1 = 0;
    // Starts at bit 12, whereas in SWPSrc it starts at bit 32. To read a register that was
    // written, build the SWPSrc field by field; copying the bits would not do.
    int64_t index : 16 = 0;
    uint64_t : 4;
    int64_t addressIndex : 16 = 0;
    uint64_t addressFile : 4 = 0;
    uint64_t addressComponent : 2 = 0;
    uint64_t addressFile2D : 4 = 0;
    uint64_t addressComponent2D : 2 = 0;
    uint64_t : 4;

    int64_t index2D : 16 = 0;
    int64_t addressIndex2D : 16 = 0;
    uint64_t arrayId : 10 = 0;
    uint64_t : 22;
};
static_assert(sizeof(SWPDst) == 16);

// Returned by EmitInstruction. The operands follow with EmitDst and EmitSrc, as many as were
// announced; then FixupInstructionSize takes position to set the length. extended is for
// EmitLabel.
struct SWPInstruction {  // where an open instruction is
    uint32_t position;
    uint32_t extended;
};

struct SWPTexelOffset {
    int32_t index : 16;
    uint32_t file : 4;
    uint32_t x : 2;
    uint32_t y : 2;
    uint32_t z : 2;
    uint32_t : 6;
};
static_assert(sizeof(SWPTexelOffset) == 4);

// ---- The table --------------------------------------------------------------------------------

struct SWPluginTable {
    // 0 to 24. Binding of state, which is kept and can be put back.
    SWPStateContext* (*CreateStateContext)(SWPPipe* pipe, uint32_t flags);
    void (*DeletePixelShader)(SWPStateContext* context, SWPShader* shader);
    void (*DeleteGeometryShader)(SWPStateContext* context, SWPShader* shader);
    void (*DeleteVertexShader)(SWPStateContext* context, SWPShader* shader);
    void (*DestroyStateContext)(SWPStateContext* context);
    void (*RestoreState)(SWPStateContext* context);
    // Keeps the groups chosen by the mask until RestoreState. State that is set in between but
    // isn't in the mask stays changed.
    void (*SaveState)(SWPStateContext* context, uint32_t groups);
    void (*SetBlend)(SWPStateContext* context, const SWPBlendState* state);
    void (*SetBlendColor)(SWPStateContext* context, const float* color);
    void (*SetDepthStencilAlpha)(SWPStateContext* context, const SWPDepthStencilAlpha* state);
    void (*BindPixelShader)(SWPStateContext* context, SWPShader* shader);
    void (*SetFramebuffer)(SWPStateContext* context, const SWPFramebuffer* framebuffer);
    void (*BindGeometryShader)(SWPStateContext* context, SWPShader* shader);
    void (*SetRasterizer)(SWPStateContext* context, const SWPRasterizer* state);
    void (*SetRenderCondition)(SWPStateContext* context, SWPQuery* query, bool condition,
                               uint32_t mode);
    void (*SetSampleMask)(SWPStateContext* context, uint32_t mask);
    void (*SetSamplerViews)(SWPStateContext* context, uint32_t stage, uint32_t count,
                            SWPSamplerView* const* views);
    // Reads two bytes, so a pointer to a single value isn't enough.
    void (*SetStencilRef)(SWPStateContext* context, const uint8_t* frontAndBack);
    void (*SetStreamOutputs)(SWPStateContext* context, uint32_t count,
                             SWPStreamTarget* const* targets, const uint32_t* offsets);
    void (*SetVertexBuffers)(SWPStateContext* context, uint32_t first, uint32_t count,
                             const SWPVertexBuffer* buffers);
    void (*SetVertexElements)(SWPStateContext* context, uint32_t count,
                              const SWPVertexElement* elements);
    void (*BindVertexShader)(SWPStateContext* context, SWPShader* shader);
    void (*SetViewport)(SWPStateContext* context, const SWPViewport* viewport);
    void (*SetSampler)(SWPStateContext* context, uint32_t stage, uint32_t slot,
                       const SWPSampler* sampler);
    void (*CommitSamplers)(SWPStateContext* context, uint32_t stage);

    // 25 to 27.
    void (*Unused25)();
    const uint32_t* (*DuplicateTokens)(const uint32_t* tokens);
    void (*FreeTokens)(const uint32_t* tokens);

    // 28 to 58. Programs.
    SWPDst (*DeclareTemporaryArray)(SWPBuilder* builder, uint32_t size, uint32_t local);
    SWPSrc (*DeclareConstant)(SWPBuilder* builder, uint32_t index);
    void (*DeclareConstantRange)(SWPBuilder* builder, uint32_t first, uint32_t last,
                                 uint32_t buffer);
    SWPSrc (*DeclarePixelInput)(SWPBuilder* builder, uint32_t semantic, uint32_t semanticIndex,
                                uint32_t interpolation, uint32_t wrap, uint32_t location,
                                uint32_t arrayId, uint32_t arraySize);
    SWPSrc (*DeclareImmediateFloat)(SWPBuilder* builder, const float* values, uint32_t count);
    SWPSrc (*DeclareImmediateBlock)(SWPBuilder* builder, const uint32_t* values, uint32_t count);
    SWPSrc (*DeclareImmediateInt)(SWPBuilder* builder, const int32_t* values, uint32_t count);
    SWPSrc (*DeclareImmediateUint)(SWPBuilder* builder, const uint32_t* values, uint32_t count);
    SWPSrc (*DeclareGeometryInput)(SWPBuilder* builder, uint32_t semantic, uint32_t semanticIndex,
                                   uint32_t arrayId, uint32_t arraySize);
    SWPDst (*DeclareOutput)(SWPBuilder* builder, uint32_t semantic, uint32_t semanticIndex,
                            uint32_t writeMask, uint32_t arrayId, uint32_t arraySize);
    SWPSrc (*DeclareSampler)(SWPBuilder* builder, uint32_t index);
    void (*DeclareSamplerView)(SWPBuilder* builder, uint32_t index, uint32_t target, uint32_t x,
                               uint32_t y, uint32_t z, uint32_t w);
    SWPSrc (*DeclareSystemValue)(SWPBuilder* builder, uint32_t semantic, uint32_t semanticIndex);
    SWPDst (*DeclareTemporary)(SWPBuilder* builder);
    SWPSrc (*DeclareVertexInput)(SWPBuilder* builder, uint32_t index);
    SWPBuilder* (*CreateProgram)(uint32_t stage);
    void (*DestroyProgram)(SWPBuilder* builder);
    void (*EmitDst)(SWPBuilder* builder, SWPDst dst);
    SWPInstruction (*EmitInstruction)(SWPBuilder* builder, uint32_t opcode, bool saturate,
                                      uint32_t precise, uint32_t dstCount, uint32_t srcCount);
    // Stores in label the place of a jump target that may not be known yet. FixupLabel fills it in
    // later with an instruction number, which GetInstructionNumber supplies.
    void (*EmitLabel)(SWPBuilder* builder, uint32_t extended, uint32_t* label);
    void (*EmitSrc)(SWPBuilder* builder, SWPSrc src);
    const uint32_t* (*FinalizeProgram)(SWPBuilder* builder);
    void (*FixupInstructionSize)(SWPBuilder* builder, uint32_t position);
    void (*FixupLabel)(SWPBuilder* builder, uint32_t label, uint32_t instruction);
    void (*FreeProgramTokens)(const uint32_t* tokens);
    uint32_t (*GetInstructionNumber)(SWPBuilder* builder);
    const uint32_t* (*GetTokens)(SWPBuilder* builder, uint32_t* count);
    void (*EmitInstructionFull)(SWPBuilder* builder, uint32_t opcode, const SWPDst* dst,
                                uint32_t dstCount, const SWPSrc* src, uint32_t srcCount,
                                uint32_t precise);
    void (*SetProperty)(SWPBuilder* builder, uint32_t property, uint32_t value);
    // DeclareTemporary may hand out the register again, so the operand must not be used
    // afterwards.
    void (*ReleaseTemporary)(SWPBuilder* builder, SWPDst temporary);
    void (*EmitTextureInstruction)(SWPBuilder* builder, uint32_t opcode, const SWPDst* dst,
                                   uint32_t dstCount, uint32_t target, uint32_t returnType,
                                   const SWPTexelOffset* offsets, uint32_t offsetCount,
                                   const SWPSrc* src, uint32_t srcCount);

    // 59 to 65. Blits. Rectangles are x0, y0, x1, y1.
    void (*BlitPixels)(SWPBlitter* blitter, SWPResource* src, uint32_t srcLevel,
                       const int32_t* srcRect, uint32_t srcLayer, SWPSurface* dst,
                       const int32_t* dstRect, uint32_t filter, uint32_t channels);
    void (*BlitPixelsTex)(SWPBlitter* blitter, SWPSamplerView* src, const int32_t* srcRect,
                          uint32_t srcLayer, SWPSurface* dst, const int32_t* dstRect,
                          uint32_t filter, bool forced);
    // The blitter is tied to the state context and must be destroyed before it.
    SWPBlitter* (*CreateBlitter)(SWPPipe* pipe, SWPStateContext* context);
    void (*DestroyBlitter)(SWPBlitter* blitter);
    void (*LogicOpBlit)(SWPRaster* raster, SWPPipe* pipe, SWPResource* src, const int32_t* srcRect,
                        SWPResource* dst, const int32_t* dstRect, uint32_t mode, uint32_t operation,
                        uint32_t flag);
    SWPRaster* (*BeginLogicOp)(SWPPipe* pipe, const svga2_surface* dst, const svga2_surface* src,
                               uint32_t operation, uint32_t flags);
    void (*EndLogicOp)(SWPRaster* raster);

    // 66 to 83.
    void (*Unused66)();
    // Placeholders keep the entries after them at their numbers: the table is read by position, so
    // removing one would shift the rest.
    void (*Unused67)();
    void (*Unused68)();
    void (*Unused69)();
    void (*Unused70)();
    const SWPFormatDescription* (*GetFormatDescription)(uint32_t format);
    void (*Unused72)();
    bool (*FormatIsPureInteger)(uint32_t format);
    bool (*FormatIsPureSignedInteger)(uint32_t format);
    void (*Unused75)();
    bool (*TranslateFormat)(uint32_t dstFormat, void* dst, uint32_t dstStride, uint32_t dstX,
                            uint32_t dstY, uint32_t srcFormat, const void* src, uint32_t srcStride,
                            uint32_t srcX, uint32_t srcY, uint32_t width, uint32_t height);
    bool (*FormatsCompatible)(const SWPFormatDescription* a, const SWPFormatDescription* b,
                              uint32_t flags);
    void (*GenerateMipmap)(SWPPipe* pipe, SWPResource* resource, uint32_t format,
                           uint32_t baseLevel, uint32_t lastLevel, uint32_t firstLayer,
                           uint32_t lastLayer, bool linear);
    // Fills in the record for the whole resource, so a caller's own changes come after it, as in
    // st_blit.
    void (*DefaultSamplerViewTemplate)(SWPViewDesc* desc, SWPResource* resource, uint32_t format);
    SWPShader* (*MakePassthroughPixelShader)(SWPPipe* pipe, uint32_t semantic,
                                             uint32_t interpolation, uint32_t writesAll);
    SWPShader* (*MakePassthroughVertexShader)(SWPPipe* pipe, uint32_t count,
                                              const uint32_t* semantics, const uint32_t* indexes,
                                              uint32_t flags);
    void (*CopyBox)(void* dst, uint32_t format, uint32_t dstStride, uint32_t dstSliceStride,
                    uint32_t dstX, uint32_t dstY, uint32_t dstZ, uint32_t width, uint32_t height,
                    uint32_t depth, const void* src, uint32_t srcStride, uint32_t srcSliceStride,
                    uint32_t srcX, uint32_t srcY, uint32_t srcZ);
    void (*CopyRegion)(SWPPipe* pipe, SWPResource* dst, uint32_t dstLevel, uint32_t x, uint32_t y,
                       uint32_t z, SWPResource* src, uint32_t srcLevel, const SWPBox* box);

    // 84 to 87.
    SWPScreen* (*CreateScreen)(SWPWinsys* winsys);
    void (*Unused85)();
    void (*Unused86)();
    SWPWinsys* (*CreateWinsys)();
};
inline constexpr uint32_t SWP_TABLE_SIZE = 88;
// Catches an entry too many or too few (88 * 8 = 704 bytes with 64-bit pointers), but not two that
// are swapped.
static_assert(sizeof(SWPluginTable) == SWP_TABLE_SIZE * sizeof(void (*)()));

inline constexpr char kSWPluginEntry[] = "svga3dsw_plugin";
using SWPluginEntry = const SWPluginTable* (*)(const SWPluginSettings* settings);

// ---- References -------------------------------------------------------------------------------

inline void SWPDestroy(SWPResource* object) {
    // SWPRef picks the overload by the type of its object, so a new counted type needs one here.
    // Resources go back to their screen, the other types to their pipe.
    object->screen->ops->destroyResource(object->screen, object);
}
inline void SWPDestroy(SWPSurface* object) {
    object->pipe->ops->destroySurface(object->pipe, object);
}
inline void SWPDestroy(SWPSamplerView* object) {
    object->pipe->ops->destroySamplerView(object->pipe, object);
}
inline void SWPDestroy(SWPStreamTarget* object) {
    object->pipe->ops->destroyStreamTarget(object->pipe, object);
}

// Holds one reference. It takes over the one that a create function returned.
template <typename T>
class SWPRef {
  public:
    SWPRef() = default;
    // Adds no reference, so giving it a borrowed pointer would drop one that isn't its own. Since
    // moves are declared, C++ deletes the copies, and a reference can't be dropped twice.
    explicit SWPRef(T* object) : object_(object) {}
    SWPRef(SWPRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    SWPRef& operator=(SWPRef&& other) noexcept {
        // The old object passes to other and is released when that ends: with the statement for a
        // temporary, as in constants[stage].buffer = {}, later for a named one.
        std::swap(object_, other.object_);
        return *this;
    }
    ~SWPRef() {
        // The rasterizer's own threads hold references as well.
        if (object_ && __atomic_sub_fetch(&object_->references, 1, __ATOMIC_ACQ_REL) == 0) {
            // Only the thread that takes the count from 1 to 0 gets here. ACQ_REL first makes
            // visible what other threads wrote before they let go.
            SWPDestroy(object_);
        }
    }
    T* get() const { return object_; }
    T* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }

  private:
    T* object_ = nullptr;
};
