// DX contexts: the state of a Direct3D 10 pipeline, which binds surfaces and the objects of
// svgaDX.h.
//
// A context lives in 8 KiB of guest memory (SVGADXContextImage). It is loaded when a command first
// names it, and written back when the guest asks for it, when the adapter wants the room, and
// before the machine is saved. So none of it is in a checkpoint.
//
// What is bound has two names: the guest's, in `ids`, and the renderer's, in `state`. The latter is
// there only while the renderer has the object. SVGADXContext_Prepare sees to that before each
// draw, and remembers in `prepared` what is done. Whoever takes something out of the renderer
// clears the bit of whatever may have bound it (SVGADX_ClearPrepared).
//
// On the adapter's thread with the user lock held, or while the thread is stopped. The MKS lock is
// taken here, around calls of the renderer.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "devices/svga/dx/svgaDXEntries.h"
#include "lib/svga/svga3dState.h"

inline constexpr uint32_t kSVGADXMaxId = 0xFFFF;  // of contexts and their objects
inline constexpr uint32_t kSVGADXActiveQueries = 64;
inline constexpr uint32_t kSVGADXShaderTypes = 3;  // stages in use: vertex, pixel, geometry

// What has been made ready for the renderer.
enum SVGADXPrepared : uint32_t {
    SVGADX_PREPARED_CONTEXT = 0x1,  // the renderer's context
    SVGADX_PREPARED_RTVIEWS = 0x2,
    SVGADX_PREPARED_DSVIEW = 0x4,
    SVGADX_PREPARED_SAMPLES = 0x8,  // all targets have the same number
    SVGADX_PREPARED_SRVIEWS = 0x10,
    SVGADX_PREPARED_INPUT = 0x40,  // element layout, vertex and index buffers
    SVGADX_PREPARED_BLENDSTATE = 0x80,
    SVGADX_PREPARED_DEPTHSTENCIL = 0x100,
    SVGADX_PREPARED_RASTERIZERSTATE = 0x200,
    SVGADX_PREPARED_SAMPLERS = 0x400,
    SVGADX_PREPARED_SHADERS = 0x800,
    SVGADX_PREPARED_STREAMOUTPUT = 0x1000,
    SVGADX_PREPARED_QUERIES = 0x2000,
    SVGADX_PREPARED_PREDICATION = 0x4000,
    SVGADX_PREPARED_CONSTANTBUFFERS = 0x8000,
    SVGADX_PREPARED_TOPOLOGY = 0x10000,

    // All that binds surfaces: for one that leaves the renderer, or that the guest has changed.
    SVGADX_PREPARED_SURFACES = SVGADX_PREPARED_RTVIEWS | SVGADX_PREPARED_DSVIEW |
                               SVGADX_PREPARED_SRVIEWS | SVGADX_PREPARED_INPUT |
                               SVGADX_PREPARED_STREAMOUTPUT | SVGADX_PREPARED_CONSTANTBUFFERS,

    // What commands ask for.
    SVGADX_PREPARE_DRAW = 0x1FFDF,
    SVGADX_PREPARE_COPY = SVGADX_PREPARED_CONTEXT | SVGADX_PREPARED_PREDICATION,
    SVGADX_PREPARE_QUERY = SVGADX_PREPARED_CONTEXT | SVGADX_PREPARED_QUERIES,
};

struct SVGADXContext {
    uint32_t cid = kSVGA3dNoId;
    uint32_t hostCid = kSVGA3dNoId;  // the renderer's context; none before the first draw

    // As the renderer gets it, and what of it has changed since it did.
    SVGADXContextState state;
    SVGADXDirtySet dirty;
    // The same bindings by the guest's ids. Nothing here but ids is in use.
    SVGADXContextState ids;

    uint32_t prepared = 0;  // SVGADXPrepared
    // Begun and not ended, in any order; kSVGA3dNoId in free places.
    std::array<uint32_t, kSVGADXActiveQueries> activeQueryIds;
    std::array<uint32_t, kSVGACOTables> tableMobs;  // by SVGACOTableType
};

// ---- Life --------------------------------------------------------------------------------------

// A pointer is good until another context is loaded or one is evicted.
SVGADXContext* SVGADXContext_Lookup(uint32_t cid);  // null if it isn't loaded
// The same, and loads it if the guest has defined it and given it memory.
SVGADXContext* SVGADX_GetContext(uint32_t cid);
// The one that the commands which run now act on. Null when their buffer names none.
SVGADXContext* SVGADX_GetCurrentContext();

// Writes the state to the context's memory. False when that can't be reached.
bool SVGADXContext_Readback(const SVGADXContext& context);
// Nothing happens if it isn't loaded. Evict writes the state back, Invalidate drops it.
void SVGADXContext_Evict(uint32_t cid);
void SVGADXContext_Invalidate(uint32_t cid);

// False when the renderer has no room for another context.
[[nodiscard]] bool SVGADXContext_EnsureHost(SVGADXContext* context);
void SVGADXContext_DestroyHost(SVGADXContext* context);

// Takes out of the state what no renderer could take: guests write the image as they like. True if
// there was nothing.
bool SVGADXContext_Sanitize(SVGADXContext* context);
// The same for every loaded context.
bool SVGADXContext_CheckAll();

// Of all contexts, for the calls of svgaDX.h.
void SVGADXContext_Init();
void SVGADXContext_Exit();
void SVGADXContext_ReadbackAll();
void SVGADXContext_EvictAll();
void SVGADXContext_InvalidateAll();
void SVGADXContext_DestroyAllHost();
void SVGADXContext_Maintain();

// ---- State -------------------------------------------------------------------------------------

// Makes ready what `parts` (SVGADXPrepared) names. False when something of it can't be drawn with;
// objects that don't exist are unbound.
[[nodiscard]] bool SVGADXContext_Prepare(SVGADXContext* context, uint32_t parts);

// Stages are shader types from 1 on, as in the guest's commands.
void SVGADXContext_SetConstantBuffer(SVGADXContext* context, uint32_t stage, uint32_t slot,
                                     uint32_t sid, uint32_t offset, uint32_t size);
// True for kSVGA3dNoId without offset and size, and for a surface that isn't there yet.
bool SVGADX_IsConstantBufferValid(uint32_t sid, uint32_t offset, uint32_t size);
uint32_t SVGADX_IndexSizeOfFormat(uint32_t format);  // 0: no format of indexes

// ---- For the surfaces --------------------------------------------------------------------------

// The renderer's surface of `sid` is another one, or kSVGA3dNoId. Views are made anew when they are
// needed.
void SVGADXContext_RepointSurface(uint32_t sid, uint32_t hostSid);
// The surface is unbound wherever it is bound. Views of it are dropped, and found again when there
// is a new surface of that number.
void SVGADXContext_UnbindSurface(uint32_t sid);
bool SVGADXContext_IsSurfaceBound(uint32_t sid);

// ---- The guest's memory ------------------------------------------------------------------------

inline constexpr uint32_t kSVGADXContextBytes = 0x2000;

// The state of a context that has never been used.
void SVGADX_WriteDefaultContextImage(uint8_t* image);  // kSVGADXContextBytes
// Enters the memory of an object table into the image of a context, loaded or not. False when the
// image can't be reached.
[[nodiscard]] bool SVGADXContext_SetTableMob(uint32_t cid, SVGACOTableType type, uint32_t mobid);
// Nothing when the context has no image. kSVGA3dNoId: there is no such table.
std::optional<uint32_t> SVGADXContext_GetTableMob(uint32_t cid, SVGACOTableType type);
