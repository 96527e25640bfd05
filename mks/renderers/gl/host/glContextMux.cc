/*
 * Keeps the guest's contexts as records indexed by id and tracks which one is being drawn for.
 * Switching or destroying the current one first ends its running query objects, conditional
 * rendering and stream output, because they occupy the single host context. Queries point back at
 * their records without owning them, so those pointers are cleared before a record goes. A freed
 * id leaves a null entry that a later context can fill.
 */
#include "mks/renderers/gl/host/glContextMux.h"

#include <algorithm>

#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/surfaces/glSurface.h"

namespace {

std::vector<std::unique_ptr<GLContextRecord>> records;  // by id
uint32_t currentId = MKS_RENDER_NO_ID;

}  // namespace

// Queries can outlive their context and must not keep a pointer to it.
GLContextRecord::~GLContextRecord() {
    for (GLQuery* query : activeQueries) {
        query->context = nullptr;
    }
    GLStreamOut_DestroyContext(this);
}

uint32_t GLContext_Create(Shim3DContextKind kind) {
    const uint32_t cid = MKSRenderOpsIDPool_Alloc(&glManager.contextIds);
    if (cid >= records.size()) {
        records.resize(cid + 1);
    }
    records[cid] = std::make_unique<GLContextRecord>(kind);
    return cid;
}

GLContextRecord* GLContext_Get(uint32_t cid) {
    return cid < records.size() ? records[cid].get() : nullptr;
}

void GLContext_Destroy(uint32_t cid) {
    if (!GLContext_Get(cid)) {
        return;
    }
    // Has to happen while the record still exists, as GLContextMux_Deactivate finds it through
    // currentId.
    if (cid == currentId) {
        GLContextMux_Deactivate();
        GLStreamOut_EndCurrent();
        currentId = MKS_RENDER_NO_ID;
    }
    for (const std::unique_ptr<GLQuery>& query : glManager.queries) {
        if (query && query->context == records[cid].get()) {
            query->context = nullptr;
        }
    }
    // A surface's stream output query isn't among glManager.queries, so it needs a pass of its
    // own.
    for (const std::unique_ptr<GLSurface>& surface : glManager.surfaces) {
        if (surface && surface->streamOutQuery &&
            surface->streamOutQuery->context == records[cid].get()) {
            surface->streamOutQuery->context = nullptr;
        }
    }
    records[cid] = nullptr;
    MKSRenderOpsIDPool_Free(&glManager.contextIds, cid);
}

// The old context is wound down before currentId changes, since both calls act on the current one.
bool GLContextMux_Switch(uint32_t cid) {
    if (cid == currentId) {
        return false;
    }
    GLContextMux_Deactivate();
    GLStreamOut_EndCurrent();
    currentId = cid;
    return true;
}

GLContextRecord* GLContextMux_GetCurrent() { return GLContext_Get(currentId); }

void GLContextMux_Deactivate() {
    if (GLContextRecord* const context = GLContextMux_GetCurrent()) {
        GLQuery_EndObjects(context);
        GLQuery_EndPredication(context);
    }
}

std::span<const std::unique_ptr<GLContextRecord>> GLContextMux_GetAll() { return records; }

void GLContextMux_DestroyAll() {
    // GLContext_Destroy empties entries without shrinking the vector, so the indices hold during
    // the loop, and ids without a record are skipped.
    for (uint32_t cid = 0; cid < records.size(); cid++) {
        GLContext_Destroy(cid);
    }
    records.clear();
    currentId = MKS_RENDER_NO_ID;
}
