// The layer between the software renderer's device (svga2.h) and the rasterizer: shaders, legacy
// constants, clears, blits and queries, over the rasterizer's pipe.
//
//     stContext.cc      constants, clears, blits, mip levels
//     stQuery.cc        queries of several guest contexts on one pipe
//     stShader.cc       shaders per stage, and those that stand in for none
//     stTranslate.h     intermediate programs in the rasterizer's form
//
// There is one context for the whole device. It takes no locks: see mksRenderOps.h.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mks/renderers/shim/shimTypes.h"
#include "mks/renderers/software/plugin/swPluginTables.h"
#include "mks/renderers/software/st/stTranslate.h"

struct st_so_declaration {
    std::vector<MKSRenderStreamOutputEntry> entries;
    uint32_t stride;
};
using st_so_declaration_ref = std::shared_ptr<const st_so_declaration>;

struct st_shader {
    SWPStage stage;
    const uint32_t* tokens = nullptr;  // none for the geometry shader that only streams out
    st_vmgi_layout layout;
    uint32_t outputClass = 0;  // the number of a known shader
    bool writesPointSize = false;
    SWPShader* object = nullptr;
    SWPShader* streamObject = nullptr;  // the same with a stream output
    st_so_declaration_ref streamDeclaration;
};

// ---- Queries ----

struct st_query_set;

struct st_query {
    uint32_t cid;
    uint32_t kind;  // the guest's
    uint32_t flags;
    st_query_set* set = nullptr;  // of the guest context where it was first begun
    SWPQuery* object = nullptr;
    std::array<uint64_t, 11> result;  // summed up over the times when its context was current
    bool isCached = false;
    int32_t slot = -1;  // while it is active
};

struct st_context;
struct st_query_set {
    st_context* context;
    bool isCurrent = false;
    uint64_t activeMask = 0;
    std::array<st_query*, 64> slots = {};
};

// ---- The context ----

struct st_constant_buffer {
    SWPRef<SWPResource> buffer;
    uint32_t size = 0;  // registers of 16 bytes
    bool needsBinding = false;
};

struct st_context {
    SWPPipe* pipe;
    SWPStateContext* state;
    uint32_t dirtyStages = 7;
    std::array<st_constant_buffer, SWP_STAGES> constants;
    std::array<st_shader*, SWP_STAGES> shaders = {};
    st_so_declaration_ref streamDeclaration;

    // Written by the device when it sends the state.
    uint32_t primitive = 0;
    uint32_t width = 0;  // of the framebuffer
    uint32_t height = 0;
    bool hasColorView = false;
    bool hasDepthView = false;
    bool restartEnable = false;
    uint32_t restartIndex = 0;
    bool vertexShaderWritesPointSize = false;
    bool rasterizerDirty = false;

    // Made when they are first needed, but for the first three.
    std::unique_ptr<st_shader> emptyGeometryShader;
    SWPShader* defaultPixelShader = nullptr;
    SWPShader* defaultVertexShader = nullptr;
    SWPShader* clearPixelShader = nullptr;
    SWPShader* clearVertexShader = nullptr;
    SWPQuery* dummyQuery = nullptr;
    SWPBlitter* blitter = nullptr;

    ~st_context();
};

// Null when the rasterizer can't make one.
std::unique_ptr<st_context> st_context_create(SWPPipe* pipe);

void st_set_constant_buffer(st_context* context, uint32_t stage, uint32_t slot, SWPResource* buffer,
                            uint32_t offset, uint32_t size);
// A stage has a buffer of its own for legacy constants: makes it large enough and binds it.
void st_reserve_constants(st_context* context, uint32_t stage, uint32_t count);
void st_write_constants(st_context* context, uint32_t stage, uint32_t firstRegister,
                        std::span<const std::array<uint32_t, 4>> values);

enum st_clear_buffers : uint32_t { ST_CLEAR_COLOR = 1, ST_CLEAR_DEPTH = 2, ST_CLEAR_STENCIL = 4 };
void st_clear(st_context* context, uint32_t buffers, const std::array<float, 4>& color,
              uint32_t stencil, float depth, std::span<const MKSRenderRect> rects);

// The modes of a guest's present.
enum st_blit_flags : uint32_t {
    ST_BLIT_SMOOTH = 0x1,
    ST_BLIT_ENCODE = 0x2,   // colours become sRGB, whatever the destination's format says
    ST_BLIT_XR_BIAS = 0x4,  // the source has the extended range
};

struct st_blit_side {
    SWPResource* resource;
    uint32_t level;
    uint32_t layer;
    std::array<int32_t, 4> rect;  // x0, y0, x1, y1
};
void st_blit(st_context* context, const st_blit_side& src, const st_blit_side& dst, uint32_t flags);
void st_generate_mipmap(st_context* context, const SWPSamplerView& view, uint32_t filter);

// The format whose colours are sRGB; 0 if there is none.
uint32_t st_srgb_format(uint32_t format);
const char* st_format_name(uint32_t format);

// ---- stQuery.cc ----

std::unique_ptr<st_query> st_query_create(uint32_t cid, uint32_t kind, uint32_t flags,
                                          const void* initialResult);
void st_query_begin(st_query_set* set, st_query* query);
void st_query_end(st_query* query);
// False while there is none. `result` may be null.
bool st_query_get_result(st_query* query, void* result);
void st_query_destroy(st_query* query);
// Another guest context is about to use the pipe, or this one is.
void st_query_set_suspend(st_query_set* set);
void st_query_set_resume(st_query_set* set);
// Draws only if the query's result differs from the condition; always without a query.
void st_set_render_condition(st_context* context, st_query* query, bool condition);

// ---- stShader.cc ----

std::unique_ptr<st_shader> st_shader_create(SWPStage stage, std::span<const uint32_t> tokens);
void st_shader_delete(st_context* context, std::unique_ptr<st_shader> shader);
SWPShader* st_make_default_shader(SWPPipe* pipe, SWPStage stage);
void st_delete_object(st_context* context, SWPStage stage, SWPShader* object);
void st_bind_shader(st_context* context, SWPStage stage, st_shader* shader);
void st_set_stream_output(st_context* context, st_so_declaration_ref declaration);
// Binds what has changed. Before each draw.
void st_validate_shaders(st_context* context);
