// The objects of a DX context as the guest describes them: entries of the context's own tables.
//
// A DX context has a table for each kind of object (SVGACOTableType), in guest memory. A define
// command writes an entry, and the adapter reads it when it first needs the object. Values are
// checked each time. Where the renderers' records have the guest's layout they are used here, too.
//
// Free entries have the values that a record is made with.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "lib/svga/svga3dSurface.h"
#include "mks/renderers/mksRenderTypes.h"

enum SVGACOTableType : uint32_t {
    SVGA_COTABLE_RTVIEW = 0,
    SVGA_COTABLE_DSVIEW = 1,
    SVGA_COTABLE_SRVIEW = 2,
    SVGA_COTABLE_ELEMENTLAYOUT = 3,
    SVGA_COTABLE_BLENDSTATE = 4,
    SVGA_COTABLE_DEPTHSTENCIL = 5,
    SVGA_COTABLE_RASTERIZERSTATE = 6,
    SVGA_COTABLE_SAMPLER = 7,
    SVGA_COTABLE_STREAMOUTPUT = 8,
    SVGA_COTABLE_DXQUERY = 9,
    SVGA_COTABLE_DXSHADER = 10,
};
inline constexpr uint32_t kSVGACOTables = 11;
inline constexpr uint32_t kSVGACOTableMaxEntries = 0xFFFD;

enum SVGADXDimension : uint32_t {
    SVGADX_BUFFER = 1,
    SVGADX_TEXTURE1D = 2,
    SVGADX_TEXTURE2D = 3,
    SVGADX_TEXTURE3D = 4,
    SVGADX_TEXTURECUBE = 5,
};

// The tables of views of all three kinds.
struct SVGADXViewEntry {
    uint32_t sid = kSVGA3dNoId;
    uint32_t format = 0;
    uint32_t dimension = 0;  // SVGADXDimension
    // By the kind of the view and its dimension:
    //
    //     buffer                    first element, number of elements
    //     render target, 3D         mip level, first slice, number of slices
    //     render target, others     mip level, first face, number of faces
    //     depth-stencil             the same, and flags that have no use
    //     shader resource, others   first mip level, first face, mip levels, faces
    std::array<uint32_t, 4> desc = {};
    uint32_t reserved = 0;
};
static_assert(sizeof(SVGADXViewEntry) == 32);

inline constexpr uint32_t kSVGADXMaxElements = 32;

struct SVGADXElementLayoutEntry {
    uint32_t id = kSVGA3dNoId;  // its own place in the table
    uint32_t numElements = 0;
    std::array<MKSRenderInputElement, kSVGADXMaxElements> elements = {};
    std::array<uint32_t, 62> reserved = {};
};
static_assert(sizeof(SVGADXElementLayoutEntry) == 1024);

struct SVGADXBlendTarget : MKSRenderBlendTarget {
    uint16_t reserved;
};
static_assert(sizeof(SVGADXBlendTarget) == 12);

struct SVGADXBlendStateEntry {
    uint8_t alphaToCoverageEnable = 0;
    uint8_t independentBlendEnable = 0;
    uint16_t reserved2 = 0;
    std::array<SVGADXBlendTarget, 8> targets = {};  // free: the first has a srcBlend of 0
    std::array<uint32_t, 7> reserved100 = {};
};
static_assert(sizeof(SVGADXBlendStateEntry) == 128);

using SVGADXDepthStencilEntry = MKSRenderDepthStencilState;  // depthFunc 0: free
static_assert(sizeof(SVGADXDepthStencilEntry) == 16);

struct SVGADXRasterizerStateEntry {
    MKSRenderRasterizerState state = {};  // cullMode 0: free
    uint32_t forcedSampleCount = 0;       // without use
};
static_assert(sizeof(SVGADXRasterizerStateEntry) == 32 &&
              offsetof(MKSRenderRasterizerState, lineStipplePattern) == 26);

struct SVGADXSamplerEntry {
    uint32_t filter = 0;
    uint8_t addressU = 0;
    uint8_t addressV = 0;
    uint8_t addressW = 0;
    uint8_t reserved7 = 0;
    float mipLODBias = 0;
    uint8_t maxAnisotropy = 0;
    uint8_t comparisonFunc = 0;  // 0: free
    uint16_t reserved14 = 0;
    std::array<float, 4> borderColor = {};
    float minLOD = 0;
    float maxLOD = 0;
    std::array<uint32_t, 6> reserved40 = {};
};
static_assert(sizeof(SVGADXSamplerEntry) == 64);

struct SVGADXStreamOutputDecl {
    uint32_t outputSlot;
    uint32_t registerIndex;
    uint8_t registerMask;
    uint8_t reserved[3];
    uint32_t stream;
};
inline constexpr uint32_t kSVGADXMaxStreamOutputDecls = 64;

struct SVGADXStreamOutputEntry {
    uint32_t numDecls = 0;  // 0: free
    std::array<SVGADXStreamOutputDecl, kSVGADXMaxStreamOutputDecls> decls = {};
    std::array<uint32_t, 4> strides = {};
    std::array<uint32_t, 251> reserved = {};
};
static_assert(sizeof(SVGADXStreamOutputEntry) == 2048 &&
              offsetof(SVGADXStreamOutputEntry, strides) == 1028);

enum SVGADXQueryState : uint8_t {
    SVGADX_QUERY_IDLE = 0,
    SVGADX_QUERY_ACTIVE = 1,    // begun
    SVGADX_QUERY_PENDING = 2,   // ended; the result is to come. Never in an entry
    SVGADX_QUERY_FINISHED = 3,  // the guest has the result
    SVGADX_QUERY_FREE = 0xFF,
};

// The result is in another object in guest memory: a word, 1 once it is there, and behind it
// SVGA3dQuery_ResultSize bytes.
struct SVGADXQueryEntry {
    uint8_t type = 0xFF;  // SVGA3dQuery; 0xFF: free
    uint8_t reserved[2] = {};
    uint8_t state = SVGADX_QUERY_FREE;
    uint32_t flags = 0;
    uint32_t mobid = kSVGA3dNoId;
    uint32_t offset = 0;
};
static_assert(sizeof(SVGADXQueryEntry) == 16);

struct SVGADXShaderEntry {
    uint32_t type = 0;  // SVGA3dShaderType; 0: free
    uint32_t sizeInBytes = 0;
    uint32_t offsetInBytes = 0;
    uint32_t mobid = kSVGA3dNoId;
    std::array<uint32_t, 4> reserved = {};
};
static_assert(sizeof(SVGADXShaderEntry) == 32);
