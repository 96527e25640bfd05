// Legacy 3D contexts and their shaders: fixed-function state, and the shader programs of that time.
//
// A guest sets a context's state piece by piece (cmd/svgaCmdContext.cc) and then draws with it
// (cmd/svgaCmdDraw.cc). A context of a guest with guest-backed objects lives in 16 KiB of guest
// memory. It is loaded when a command names it, and written back when the device wants the room or
// the machine is suspended. Without such objects the device gives it that memory (svgaHB.h).
//
// What is bound has two names: the guest's, and the renderer's in the state that renderers get
// (lib/svga/svga3dState.h). The latter is there only while the object exists in the renderer, and
// SVGA3dContext_Prepare sees to that before each draw. So that this is quick, a context remembers
// which parts of it have been prepared; whoever changes something about a surface or a shader has
// it forget them.
//
// On the adapter's thread with the user lock held, or while the thread is stopped. The MKS lock is
// taken here, around calls of the renderer.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "lib/svga/svga3dState.h"
#include "lib/svga/svgaObjectTable.h"
#include "mks/renderers/mksRenderTypes.h"

struct SVGASurface;

// ---- Contexts ----------------------------------------------------------------------------------

// The parts that are prepared for the renderer.
enum SVGA3dContextPart : uint32_t {
    SVGA3D_PREPARE_TEXTURES = 0x1,
    SVGA3D_PREPARE_RENDER_TARGETS = 0x2,
    SVGA3D_PREPARE_SHADERS = 0x4,
    SVGA3D_PREPARE_QUERY = 0x8,
    SVGA3D_PREPARE_STREAMS = 0x10,

    SVGA3D_PREPARE_NOTHING = 0,  // only the renderer's context
    SVGA3D_PREPARE_CLEAR = SVGA3D_PREPARE_RENDER_TARGETS,
    SVGA3D_PREPARE_DRAW_DECLS = 0xF,  // vertex buffers are the command's own
    SVGA3D_PREPARE_DRAW_STREAMS = 0x1F,
};

// An element of a vertex, as the guest's command has it; `stream` is below kSVGA3dStreams.
struct SVGA3dVertexElement {
    uint16_t offset;
    uint8_t stream;
    uint8_t type;
    uint8_t method;
    uint8_t usage;
    uint8_t usageIndex;
    uint8_t reserved;
};
static_assert(sizeof(SVGA3dVertexElement) == 8);
// Here and in MKSRenderVertexDecl.
inline constexpr uint32_t kSVGA3dMaxElementType = 16;
inline constexpr uint32_t kSVGA3dMaxElementMethod = 6;
inline constexpr uint32_t kSVGA3dMaxElementUsage = 13;

inline constexpr uint32_t kSVGA3dElements = 32;

struct SVGA3dContext {
    SVGA3dContext();  // with the initial state

    uint32_t cid = kSVGA3dNoId;
    uint32_t hostCid = kSVGA3dNoId;  // the renderer's context; none before the first draw

    SVGALegacyContextState state;  // surfaces and shaders by the renderer's ids
    SVGALegacyDirtySet dirty;

    // What the guest has bound, by its own ids.
    std::array<uint32_t, kSVGA3dRenderTargets> targetIds;
    std::array<uint32_t, kSVGA3dTextureStages> textureIds;
    std::array<uint32_t, kSVGA3dStreams> streamIds;
    // By SVGALegacyStage: keys of SVGA3dShader_Lookup.
    std::array<uint32_t, kSVGALegacyShaderStages> shaderKeys;

    std::array<SVGA3dVertexElement, kSVGA3dElements> elements = {};
    std::array<uint32_t, kSVGA3dStreams> divisors = {};  // of the streams
    // In use; at most as many as there are.
    uint32_t numElements = 0;
    uint32_t numStreams = 0;
    uint32_t numDivisors = 0;

    bool isQueryActive = false;
    uint32_t queryResult = 0;  // counted before the renderer's query began
    uint32_t hostQuery = kSVGA3dNoId;

    uint32_t prepared = 0;  // SVGA3dContextPart
    uint32_t preparedTargets = 0;
    uint32_t preparedTextures = 0;
};

void SVGA3dContext_Init();  // before any other call; without 3D there are no contexts
void SVGA3dContext_Exit();  // after SVGA3dContext_DestroyAll

// Null if it isn't loaded.
SVGA3dContext* SVGA3dContext_Lookup(uint32_t cid);
// The same, and loads it if the guest has defined it.
SVGA3dContext* SVGA3dContext_Get(uint32_t cid);
// Every loaded context, by SVGAObjectTable_IterFirst and _IterNext.
const SVGAObjectTable<SVGA3dContext>& SVGA3dContext_GetAll();

// A new context with the initial state; null when there are too many.
SVGA3dContext* SVGA3dContext_Create(uint32_t cid);
// In the guest's table of contexts. Always false without guest-backed objects.
bool SVGA3dContext_IsDefinedGB(uint32_t cid);

// The context's memory, whose layout is in svgaContextState.cc.
inline constexpr uint32_t kSVGA3dContextBytes = 0x4000;
void SVGA3dContext_InitStateBlock(std::span<uint8_t, kSVGA3dContextBytes> block);
SVGA3dContext* SVGA3dContext_Load(uint32_t cid);  // null without memory
void SVGA3dContext_Save(SVGA3dContext* context);
void SVGA3dContext_SaveAll();

// Unrealize destroys the renderer's context alone; the next draw makes a new one. Contexts without
// guest-backed objects are destroyed by SVGAHB_DestroyContext, with their shaders.
void SVGA3dContext_Destroy(uint32_t cid);
void SVGA3dContext_SaveAndDestroy(uint32_t cid);
void SVGA3dContext_DestroyAll();
void SVGA3dContext_SaveAndDestroyAll();
void SVGA3dContext_Unrealize(SVGA3dContext* context);
void SVGA3dContext_UnrealizeAll();
uint32_t SVGA3dContext_CountRealized();
// Part of SVGA_REQUEST_RECLAIM.
void SVGA3dContext_Reclaim();

// Repairs what a renderer couldn't take. True when there was nothing.
bool SVGA3dContext_Validate(SVGA3dContext* context);
// The same for what legacy and DX contexts have bound, and screens: a surface has another
// description.
bool SVGA3dContext_CheckAll();

// Makes the parts ready for the renderer; with them the renderer's context, if there is none. False
// when what is bound can't be drawn with.
[[nodiscard]] bool SVGA3dContext_Prepare(SVGA3dContext* context, uint32_t parts);
// All contexts forget that they have been prepared.
void SVGA3dContext_InvalidateBindings();

// Ends the renderer's query and keeps what it has counted, for the next one to go on from.
void SVGA3dContext_SuspendQuery(SVGA3dContext* context);
// The result of a renderer's query that has been ended, which is destroyed.
uint32_t SVGA3dContext_FinishQuery(uint32_t hostQuery);

// ---- A context's values ------------------------------------------------------------------------

enum SVGA3dTextureCheck : uint32_t {
    SVGA3D_CHECK_INACTIVE = 0x1,  // refuse inactive surfaces
    SVGA3D_CHECK_COMMAND = 0x2,   // only states that the guest's capabilities offer
    SVGA3D_CHECK_LOAD = 0x4,      // load the surface, and refuse one that doesn't exist
};
bool SVGA3dContext_ValidateTextureState(uint32_t state, uint32_t value, uint32_t checks);
// Whether the guest may render to the format; `slot` is SVGA3dRenderTargetType.
bool SVGA3dContext_IsRTFormat(uint32_t format, uint32_t slot);
// The flag that a surface there must have.
inline constexpr uint64_t SVGA3dContext_GetTargetBind(uint32_t slot) {
    return slot == SVGA3D_RT_DEPTH || slot == SVGA3D_RT_STENCIL ? SVGA3D_SURFACE_BIND_DEPTH_STENCIL
                                                                : SVGA3D_SURFACE_BIND_RENDER_TARGET;
}
// Whether the surface can be the target there. Doesn't look at whether it is active.
bool SVGA3dContext_CanRenderTo(const SVGASurface& surface, uint32_t slot,
                               const Svga3dImageId& image);
bool SVGA3dContext_IsElementValid(const SVGA3dVertexElement& element);

// Bind a surface, or none for kSVGA3dNoId, and mark what has changed.
void SVGA3dContext_BindTarget(SVGA3dContext* context, uint32_t slot, const Svga3dImageId& image);
void SVGA3dContext_BindTexture(SVGA3dContext* context, uint32_t stage, uint32_t sid);
void SVGA3dContext_BindStream(SVGA3dContext* context, uint32_t stream,
                              const Svga3dVertexBuffer& buffer);
void SVGA3dContext_BindShader(SVGA3dContext* context, SVGALegacyStage stage, uint32_t key);

// ---- For the surfaces --------------------------------------------------------------------------

// The renderer's surface of `sid` is another one, or kSVGA3dNoId.
void SVGA3dContext_RepointSurface(uint32_t sid, uint32_t hostSid);
// The surface is unbound wherever it is bound.
void SVGA3dContext_UnbindSurface(uint32_t sid);
bool SVGA3dContext_IsSurfaceBound(uint32_t sid);
// Contexts that render to the surface prepare it again.
void SVGA3dContext_TargetChanging(const SVGASurface& surface);
// For a new record of a surface: SVGA_SURFACE_TARGET says whether a context renders to it.
void SVGASurface_RecountRTBindings(SVGASurface* surface);

// ---- Shaders -----------------------------------------------------------------------------------

inline constexpr uint32_t kSVGA3dMaxShaderBytes = 0x40000;

// The type is SVGA3dShaderType, here and below.
struct SVGA3dShader {
    uint32_t key = kSVGA3dNoId;  // in the table
    uint32_t type = SVGA3D_SHADERTYPE_INVALID;
    uint32_t boundCid = kSVGA3dNoId;  // whose renderer's context has it, under its key
    std::vector<uint32_t> bytecode;
};

void SVGA3dShader_Init();  // by SVGA3dContext_Init and _Exit
void SVGA3dShader_Exit();

// The key is the guest's id of a guest-backed shader, and the slot of another (svgaHB.h).
SVGA3dShader* SVGA3dShader_Lookup(uint32_t key);
const SVGAObjectTable<SVGA3dShader>& SVGA3dShader_GetAll();
// Null when there are too many.
SVGA3dShader* SVGA3dShader_Create(uint32_t key, uint32_t type, std::span<const uint32_t> bytecode);
// From the guest's memory. Null unless the guest has defined such a shader of that type.
SVGA3dShader* SVGA3dShader_LoadFromOTable(uint32_t key, uint32_t type);
// Whether there may be such a shader: a vertex or pixel shader of whole words.
bool SVGA3dShader_CheckSize(uint32_t type, uint32_t sizeInBytes);

// Gives it to the renderer's context. It is in one at a time.
void SVGA3dShader_BindToHost(SVGA3dShader* shader, SVGA3dContext* context);
void SVGA3dShader_UnbindFromHost(SVGA3dShader* shader);
void SVGA3dShader_UnbindAll();

enum class SVGA3dUnbind {
    No,
    Yes
};  // whether contexts lose it, or find it again when it is loaded
void SVGA3dShader_Destroy(SVGA3dShader* shader, SVGA3dUnbind unbind);
void SVGA3dShader_DestroyAll(SVGA3dUnbind unbind);
uint64_t SVGA3dShader_GetTotalBytes();
uint32_t SVGA3dShader_Count(uint32_t type);
// Part of SVGA_REQUEST_RECLAIM.
void SVGA3dShader_Reclaim();
