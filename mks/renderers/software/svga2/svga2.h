// The software 3D renderer's device: what it does for the shared 3D implementation (shimTypes.h),
// with a rasterizer that was loaded.
//
//     svga2Device.cc    the device and the guest's contexts
//     svga2Draw.cc      state, draws, clears, shaders and stream outputs
//     svga2State.cc     state records in the rasterizer's form
//     svga2Surface.cc   surfaces and how they are mapped
//     svga2View.cc      views and vertex layouts
//     svga2Copy.cc      copies and blits
//     svga2Raster.cc    2D drawing of the guest
//
// A surface is one resource of the rasterizer, always with one sample. All guest contexts share one
// pipe, so their state is sent anew when another one uses it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimDrawState.h"
#include "mks/renderers/shim/shimTypes.h"
#include "mks/renderers/software/plugin/swPluginTables.h"
#include "mks/renderers/software/st/stContext.h"

struct svga2_surface {
    uint32_t format;  // a typeless one is replaced by what is stored
    MKSSurfaceUsageKind kind;
    Svga3dExtent extent;
    uint32_t byteSize;
    bool isEmulated;               // another layout stands in for the format's
    SWPRef<SWPResource> resource;  // empty if the rasterizer doesn't have it

    // The stream output into it goes on where it ended, unless the offset was set.
    SWPRef<SWPStreamTarget> streamTarget;
    uint32_t streamOffset = 0;
    bool isStreamOffsetSet = false;
};

struct svga2_context {
    bool isDX;
    st_query_set queries;
};

struct svga2_view : Shim3DView {
    Shim3DViewKind kind;
    SWPRef<SWPSamplerView> samplerView;
    SWPRef<SWPSurface> surface;  // of targets
};
struct svga2_sampler : Shim3DSampler {
    SWPSampler state;
};
struct svga2_blend : Shim3DBlendState {
    SWPBlendState state;
};
struct svga2_stream_output : Shim3DStreamOutput {
    st_so_declaration_ref declaration;
};

// Objects by number.
template <typename T>
class svga2_object_table {
  public:
    T* Get(uint32_t id) const { return id < objects_.size() ? objects_[id].get() : nullptr; }
    void Put(uint32_t id, std::unique_ptr<T> object) {
        if (id >= objects_.size()) {
            objects_.resize(id + 1);
        }
        objects_[id] = std::move(object);
    }
    std::unique_ptr<T> Take(uint32_t id) {
        return id < objects_.size() ? std::move(objects_[id]) : nullptr;
    }
    // At the lowest free number.
    uint32_t Add(std::unique_ptr<T> object) {
        uint32_t id = 0;
        while (Get(id)) {
            id++;
        }
        Put(id, std::move(object));
        return id;
    }
    template <typename Visit>
    void Clear(Visit visit) {
        for (std::unique_ptr<T>& object : objects_) {
            if (object) {
                visit(std::move(object));
            }
        }
        objects_.clear();
    }

  private:
    std::vector<std::unique_ptr<T>> objects_;
};

struct svga2_device {
    SWPScreen* screen = nullptr;
    SWPPipe* pipe = nullptr;
    std::unique_ptr<st_context> st;
    svga2_object_table<svga2_surface> surfaces;
    svga2_object_table<svga2_context> contexts;
    uint32_t numContexts = 0;
    svga2_object_table<st_shader> shaders;
    svga2_object_table<st_query> queries;
    svga2_context* current = nullptr;                       // null for none of them
    std::array<uint32_t, SWP_STAGES> numSamplerViews = {};  // that were sent last
    SWPRef<SWPResource> noIndexes;                          // one 0, for draws without a buffer
    uint32_t pendingDirty = 0;  // groups that something else than a context has changed

    uint64_t surfaceBytes = 0;
    uint64_t surfaceLimit = 0;
    uint64_t reportAt = 0;
};
extern svga2_device* svga2;  // null while the renderer is stopped

// ---- svga2Device.cc ----

[[nodiscard]] bool svga2_start();
void svga2_stop();
uint32_t svga2_define_context(Shim3DContextKind kind);
void svga2_destroy_context(uint32_t cid);
// Null stands for no context.
void svga2_make_current(svga2_context* context);

// The adapter's queries.
uint32_t svga2_create_query(uint32_t cid, uint32_t kind, uint32_t flags, const void* result);
void svga2_begin_query(uint32_t query);
void svga2_end_query(uint32_t query);
bool svga2_get_query_result(uint32_t query, void* result);
void svga2_destroy_query(uint32_t query);

// ---- svga2Draw.cc ----

enum class svga2_level { Copy, Clear, Draw };  // how much of the state an operation needs
// Sends what has changed, and clears these marks. False if the context's predicate says that
// nothing is to be done.
bool svga2_validate(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                    svga2_level level);
void svga2_fill_draw_ops(Shim3DOps* ops);

// ---- svga2State.cc ----

SWPDepthStencilAlpha svga2_depth_stencil(const Shim3DFixedState& fixed);
SWPRasterizer svga2_rasterizer(const Shim3DFixedState& fixed, bool hasVertexPointSize);
SWPViewport svga2_viewport(const SVGADXViewport& viewport);
SWPScissor svga2_scissor(const SVGADXScissorRect& rect);
Shim3DSampler* svga2_create_sampler(const Shim3DSamplerDesc& desc);
Shim3DBlendState* svga2_create_blend(bool alphaToCoverage, bool independentBlend,
                                     std::span<const MKSRenderBlendTarget> targets);

// ---- svga2Surface.cc ----

struct svga2_format {
    uint16_t native;
    uint16_t emulated;
    bool isLegacy;
};
svga2_format svga2_get_format(uint32_t svgaFormat);

void svga2_define_surface(uint32_t sid, const MKSRenderSurface& surface, void* memory);
void svga2_destroy_surface(uint32_t sid);
// Null, and logged, for an image that there isn't.
svga2_surface* svga2_lookup_subresource(const MKSRenderImageId& image);
// The data is null if the image can't be mapped.
void svga2_map(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
               MKSRenderImageMap* map);
void svga2_unmap(MKSRenderImageMap* map);
void svga2_transferFromBuffer(uint32_t src, uint32_t srcOffset, uint32_t srcPitch,
                              uint32_t srcSlicePitch, const MKSRenderImageId& dst,
                              const MKSRenderBox& dstBox);

// ---- svga2View.cc ----

Shim3DView* svga2_createView(const Shim3DViewDesc& desc);
void svga2_destroyView(Shim3DView* view);
// One element of the rasterizer's for each register that is used.
std::vector<SWPVertexElement> svga2_vertex_elements(const Shim3DElementLayout& layout);

// ---- svga2Copy.cc ----

void svga2_surface_copy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderCopyBox& box);
void svga2_resolve(const MKSRenderImageId& src, const MKSRenderImageId& dst);
void svga2_stretch_blit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode);
void svga2_fill_copy_ops(Shim3DOps* ops);

// ---- svga2Raster.cc ----

void svga2_color_fill(Shim3DView* view, uint32_t color, Shim3DLogicOp op,
                      const MKSRenderRect& rect);
void svga2_bit_blit(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                    const MKSRenderCopyBox& box);
void svga2_color_key_blit(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t key,
                          uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
void svga2_alpha_blend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t alpha,
                       uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
void svga2_clear_type_blend(const MKSRenderImageId& tmp, const MKSRenderImageId& dst,
                            const MKSRenderImageId& gamma, const MKSRenderImageId& alpha,
                            int32_t gammaIndex, uint32_t color, uint32_t flags,
                            const miPoint& alphaOffset, std::span<const MKSRenderBox> boxes);
