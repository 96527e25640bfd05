// Start, stop, contexts, and the operations that need neither kind of state.
#include "mks/renderers/shim/shimOps.h"

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "mks/renderers/shim/shimInt.h"
#include "mks/renderers/shim/shimPrograms.h"
#include "mks/renderers/shim/shimQuadBlit.h"
#include "mks/renderers/shim/shimSurfaceViews.h"

// Holds all that the adapter knows between calls: the renderer's operations, the contexts by ID,
// the shader IDs and the views and states that were made. Shim3D_Start must fill it before
// anything else here is called, and Shim3D_Stop empties it again. In between, the functions keep
// their own records in step with the renderer's objects and pass the real work on through
// shim3D.ops.
Shim3DState shim3D;

namespace {

constexpr uint32_t kFirstShaderIds = 256;
constexpr uint32_t kLinearFilter = 1;

uint32_t DefineContext(Shim3DContextKind kind) {
    // The renderer chooses the ID, and nothing is recorded if it fails.
    const uint32_t cid = shim3D.ops->CreateContext(kind);
    if (cid == MKS_RENDER_NO_ID) {
        return cid;
    }
    auto context = std::make_unique<Shim3DContext>();
    StateFFP_SetContextId(&context->keys, cid);
    StateFFP_InitMatrixCache(&context->matrixCache);
    Shim3DDrawState_Init(&context->state);
    Shim3DDirtySet_Init(&context->dirty);
    // This points into the context itself, so a context must never move. It is on the heap, and
    // growing the vector moves only the pointer to it.
    context->state.elementLayout = &context->legacyLayout;
    context->samplers = Shim3DLegacySamplers_Create();
    if (cid >= shim3D.contexts.size()) {
        // IDs are used as indices, and those skipped get null entries. If there are two entries
        // and the ID is 5, the vector grows to six.
        shim3D.contexts.resize(cid + 1);
    }
    shim3D.contexts[cid] = std::move(context);
    return cid;
}

}  // namespace

// ---- Start and stop ---------------------------------------------------------------------------

void Shim3D_Start(const Shim3DOps* ops, const MKSRenderOpsTable* renderOps) {
    shim3D = {};
    // The operations are stored first, so that the parts started below can already use them.
    shim3D.ops = ops;
    shim3D.renderOps = renderOps;
    // Zero is a possible shader ID, so shaders that don't exist yet need a value of their own.
    shim3D.internalPixelShaders.fill(MKS_RENDER_NO_ID);
    MKSRenderOpsIDPool_Init(&shim3D.shaderIds, kFirstShaderIds, SHIM3D_MAX_SHADERS);
    Shim3DPrograms_Start();
    Shim3DSurfaceViews_Start();
    ops->GetCaps(&shim3D.caps);
    Log("Started Shim3D\n");
}

void Shim3D_Stop() {
    Shim3DQuadBlit_Stop();
    Shim3DPrograms_Stop();
    shim3D.legacyBlendStates.reset();
    shim3D.surfaceViews.reset();

    // What the adapter hasn't destroyed.
    const Shim3DOps& ops = *shim3D.ops;
    shim3D.renderTargetViews.Clear(ops.DestroyView);
    shim3D.depthStencilViews.Clear(ops.DestroyView);
    shim3D.shaderResourceViews.Clear(ops.DestroyView);
    shim3D.uaViews.Clear(ops.DestroyUAView);
    shim3D.samplers.Clear(ops.DestroySampler);
    shim3D.streamOutputs.Clear(ops.DestroyStreamOutput);
    shim3D.blendStates.Clear(ops.DestroyBlendState);
    StateFFP_DestroyAllDxStates();
    // The search starts again from bit 0 each time. It comes to an end because destroying a shader
    // also gives its ID back to the pool.
    for (uint32_t id; BitVector_NextBit(shim3D.shaderIds.used.get(), 0, true, &id);) {
        Shim3DDestroyShader(id);
    }
    for (std::unique_ptr<Shim3DContext>& context : shim3D.contexts) {
        // Their samplers look for the contexts that bind them.
        if (context) {
            context->samplers.reset();
        }
    }
    // The contexts themselves go here, after all their samplers. The operations are forgotten too,
    // so nothing may be destroyed through shim3D after this.
    shim3D = {};
    Log("Stopped Shim3D\n");
}

// ---- Contexts ---------------------------------------------------------------------------------

Shim3DContext& Shim3DGetContext(uint32_t cid) {
    // An ID that was never defined, or whose context is already destroyed, is a bug in the caller
    // and stops here. The reference is good until the context is destroyed.
    VERIFY(cid < shim3D.contexts.size() && shim3D.contexts[cid]);
    return *shim3D.contexts[cid];
}

uint32_t Shim3D_CreateContext() { return DefineContext(SHIM3D_CONTEXT_LEGACY); }
uint32_t Shim3D_DXDefineContext() { return DefineContext(SHIM3D_CONTEXT_DX); }

void Shim3D_DestroyContext(uint32_t cid) {
    Shim3DPrograms_RemoveContext(cid);
    // The samplers go while the context can still be found by its ID, since they look for it.
    Shim3DGetContext(cid).samplers.reset();
    shim3D.contexts[cid].reset();
    shim3D.ops->DestroyContext(cid);
}
// Both kinds of context are in the same vector, so they are destroyed the same way.
void Shim3D_DXDestroyContext(uint32_t cid) { Shim3D_DestroyContext(cid); }

// ---- Shaders ----------------------------------------------------------------------------------

uint32_t Shim3DDefineShader(VMGIProgramKind kind, std::span<const uint32_t> tokens) {
    // The count is checked first, so the pool is never asked for more IDs than it was set up for.
    if (shim3D.numShaders == SHIM3D_MAX_SHADERS) {
        return MKS_RENDER_NO_ID;
    }
    shim3D.numShaders++;
    const uint32_t shader = MKSRenderOpsIDPool_Alloc(&shim3D.shaderIds);
    shim3D.ops->DefineShader(kind, shader, tokens);
    return shader;
}

void Shim3DDestroyShader(uint32_t shader) {
    // Values outside the range of IDs are ignored. Within it the shader must exist, because the
    // count goes down without a check.
    if (shader < SHIM3D_MAX_SHADERS) {
        shim3D.ops->DestroyShader(shader);
        MKSRenderOpsIDPool_Free(&shim3D.shaderIds, shader);
        shim3D.numShaders--;
    }
}

// ---- Surfaces ---------------------------------------------------------------------------------

void Shim3D_DefineSurface(uint32_t sid, const MKSRenderSurface& surface, void* memory) {
    shim3D.ops->DefineSurface(sid, surface, memory);
}

void Shim3D_DestroySurface(uint32_t sid) {
    // What was made from the surface goes first, while the surface still exists.
    Shim3DSurfaceViews_RemoveSurface(sid);
    Shim3DDestroyDefinedViews(sid);
    shim3D.ops->DestroySurface(sid);
}

void Shim3D_SurfaceStretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                              const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                              uint32_t filter) {
    // Any filter other than linear is passed on as not linear.
    shim3D.ops->StretchBlt(src, dst, srcBox, dstBox, filter == kLinearFilter);
}

void Shim3D_GenerateMipmaps(uint32_t sid, uint32_t filter) {
    // Without a view of the surface nothing is generated, and the caller isn't told.
    if (Shim3DView* view = Shim3DSurfaceViews_GetTexture(sid, false)) {
        shim3D.ops->GenerateMipmaps(view, filter);
    }
}
