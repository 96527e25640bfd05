// What the parts of the shared 3D implementation have in common: the tables of the renderer's
// objects, and the contexts.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "lib/misc/containers/hashCache.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimDrawState.h"
#include "mks/renderers/shim/shimOps.h"
#include "mks/renderers/shim/shimTypes.h"
#include "mks/renderers/shim/stateFFPDxState.h"
#include "mks/renderers/shim/vmgiShaders.h"

struct Shim3DVertexProgram;  // shimPrograms.h
struct Shim3DGeometryProgram;
struct Shim3DPixelProgram;

// Records whose memory counts as that of the 3D implementation.
struct Shim3DMemory {
    static void* operator new(size_t size) { return MKSMemMgrSafeMalloc(MKSMemTag::Shim3D, size); }
    static void operator delete(void* block) { MKSMemMgrFree(MKSMemTag::Shim3D, block); }
};

// Objects of one kind by id. Ids are the lowest free ones.
template <typename T, uint32_t capacity>
class Shim3DObjects {
  public:
    bool IsFull() const { return count_ == capacity; }

    // Not when it is full.
    uint32_t Add(T object) {
        size_t word = 0;
        while (word < used_.size() && used_[word] == UINT64_MAX) {
            word++;
        }
        if (word == used_.size()) {
            used_.push_back(0);
            objects_.resize(used_.size() * 64);
        }
        const int bit = std::countr_one(used_[word]);
        used_[word] |= uint64_t{1} << bit;
        count_++;
        const uint32_t id = word * 64 + bit;
        objects_[id] = std::move(object);
        return id;
    }

    // An empty one for MKS_RENDER_NO_ID.
    const T& Get(uint32_t id) const {
        static const T none{};
        return id < objects_.size() ? objects_[id] : none;
    }

    // Frees the id. Empty if it wasn't in use.
    T Take(uint32_t id) {
        if (id >= objects_.size() || !(used_[id / 64] >> id % 64 & 1)) {
            return {};
        }
        used_[id / 64] &= ~(uint64_t{1} << id % 64);
        count_--;
        return std::exchange(objects_[id], T{});
    }

    // Calls visit(object), which may empty it; its id stays in use.
    template <typename Visit>
    void ForEach(Visit visit) {
        std::for_each(objects_.begin(), objects_.end(), visit);
    }

    // Frees all.
    template <typename Destroy>
    void Clear(Destroy destroy) {
        for (uint32_t id = 0; id < objects_.size(); id++) {
            if (T object = Take(id)) {
                destroy(std::move(object));
            }
        }
    }

  private:
    std::vector<T> objects_;
    std::vector<uint64_t> used_;  // a bit for each object
    uint32_t count_ = 0;
};

// A view that the adapter has defined. It ends with its surface; the id is the adapter's to free.
template <typename View>
struct Shim3DDefinedView {
    View* view = nullptr;
    uint32_t sid = MKS_RENDER_NO_ID;
    operator View*() const { return view; }
};

struct Shim3DContext : Shim3DMemory {
    Shim3DDrawState state;
    Shim3DDirtySet dirty;

    // The rest but the first two is for legacy contexts.
    bool hasDxDefaults = false;
    StateFFPMultisampleMode multisampleMode = STATEFFP_MULTISAMPLE_OFF;

    StateFFPMatrixCache matrixCache = {};
    std::unique_ptr<HashCache> samplers;
    StateFFPKeyBlock keys = {};
    bool vertexProgramValid = false;
    bool geometryProgramValid = false;
    bool pixelProgramValid = false;
    bool depthRangeForced = false;  // to 0..1, for vertices that are transformed already

    Shim3DElementLayout legacyLayout = {};
    uint32_t legacyStreamCount = 0;  // vertex buffers that the layout uses

    // To do at the next draw, besides what has changed: bindings whose object was destroyed.
    uint16_t pendingLegacyDirty = 0;   // SVGALegacyDirtyGroup
    uint32_t texturesWithoutView = 0;  // a bit for each texture stage
    uint32_t texturesWithoutSampler = 0;

    bool srgbWrite = false;
    // Targets of different sizes: drivers bind a small colour target when they want none.
    bool dummyColor1x1 = false;
    bool dummyColor8x8 = false;
    bool sampleMismatch = false;  // of the colour and the depth target
};

struct Shim3DState {
    const Shim3DOps* ops = nullptr;
    const MKSRenderOpsTable* renderOps = nullptr;
    Shim3DCaps caps = {};

    // All shaders: the guest's, those of legacy contexts, and our own.
    MKSRenderOpsIDPool shaderIds;
    uint32_t numShaders = 0;

    Shim3DObjects<Shim3DDefinedView<Shim3DView>, 2048> renderTargetViews;
    Shim3DObjects<Shim3DDefinedView<Shim3DView>, 1024> depthStencilViews;
    Shim3DObjects<Shim3DDefinedView<Shim3DView>, 16384> shaderResourceViews;
    Shim3DObjects<Shim3DDefinedView<Shim3DUAView>, 1024> uaViews;
    Shim3DObjects<Shim3DSampler*, 4096> samplers;
    Shim3DObjects<Shim3DStreamOutput*, 1024> streamOutputs;
    Shim3DObjects<std::unique_ptr<Shim3DElementLayout>, 512> elementLayouts;
    Shim3DObjects<Shim3DBlendState*, 256> blendStates;

    // shimSurfaceViews.h
    std::unique_ptr<HashCache> surfaceViews;
    std::unique_ptr<HashCache> legacyBlendStates;

    // shimPrograms.h. The pointers are the entries for the keys of the current context.
    std::unique_ptr<HashCache> vertexPrograms;
    std::unique_ptr<HashCache> geometryPrograms;
    std::unique_ptr<HashCache> pixelPrograms;
    Shim3DVertexProgram* vertexProgram = nullptr;
    Shim3DGeometryProgram* geometryProgram = nullptr;
    Shim3DPixelProgram* pixelProgram = nullptr;
    uint32_t currentContext = MKS_RENDER_NO_ID;

    // shimQuadBlit.h
    uint32_t blitVertexShader = MKS_RENDER_NO_ID;
    Shim3DElementLayout blitLayout = {};
    std::array<uint32_t, VMGI_SHADER_COUNT> internalPixelShaders;
    uint32_t quadVertexBuffer = MKS_RENDER_NO_ID;

    std::vector<std::unique_ptr<Shim3DContext>> contexts;  // by the renderer's ids
};
extern Shim3DState shim3D;

Shim3DContext& Shim3DGetContext(uint32_t cid);

template <typename Visit>
void Shim3DForEachContext(Visit visit) {
    for (const std::unique_ptr<Shim3DContext>& context : shim3D.contexts) {
        if (context) {
            visit(*context);
        }
    }
}

// Destroys the views that the adapter has defined of a surface.
void Shim3DDestroyDefinedViews(uint32_t sid);

// Defines a shader and returns its id. MKS_RENDER_NO_ID when there are as many as there may be.
inline constexpr uint32_t SHIM3D_MAX_SHADERS = 0x4000;
[[nodiscard]] uint32_t Shim3DDefineShader(VMGIProgramKind kind, std::span<const uint32_t> tokens);
// Ignores MKS_RENDER_NO_ID.
void Shim3DDestroyShader(uint32_t shader);
