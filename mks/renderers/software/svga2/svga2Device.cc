/*
 * Starts and stops the one device of the software renderer, and keeps its contexts and the
 * adapter's queries. The device is built from screen to pipe to st_context and taken down in the
 * opposite order, after the objects that depend on them. Contexts share the pipe, so
 * svga2_make_current flushes it and moves the running queries from one context to the next. Apart
 * from svga2_start and svga2_stop, the functions here need a started device.
 */
#include "lib/log/log.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

svga2_device* svga2;

namespace {

// An index of a draw without a buffer.
SWPRef<SWPResource> CreateNoIndexes(SWPPipe* pipe) {
    const uint32_t zero = 0;
    SWPResourceDesc desc = {};
    // Four zero bytes, so that an index of 1, 2 or 4 bytes reads as 0.
    desc.width = sizeof zero;
    desc.height = desc.depth = desc.arraySize = 1;
    desc.format = SWP_FORMAT_R8;
    desc.target = SWP_TARGET_BUFFER;
    desc.bindings = SWP_BIND_INDEX_BUFFER;
    SWPRef<SWPResource> buffer(pipe->screen->ops->createResource(pipe->screen, &desc));
    if (buffer) {
        pipe->ops->writeBuffer(pipe, buffer.get(), SWP_TRANSFER_WRITE | SWP_TRANSFER_DISCARD_ALL, 0,
                               sizeof zero, &zero);
    }
    return buffer;
}

// Also takes a device that svga2_start gave up on, so the st_context, the pipe and the screen may
// each be missing.
void Destroy(std::unique_ptr<svga2_device> device) {
    // A device that failed to start wasn't published yet; code reached from here may use the
    // global.
    svga2 = device.get();
    device->surfaces.Clear([](std::unique_ptr<svga2_surface>) {});
    // Shaders are deleted through the st_context, so they have to go before it.
    device->shaders.Clear([&](std::unique_ptr<st_shader> shader) {
        st_shader_delete(device->st.get(), std::move(shader));
    });
    device->queries.Clear([](std::unique_ptr<st_query> query) { st_query_destroy(query.get()); });
    device->contexts.Clear([](std::unique_ptr<svga2_context>) {});
    // Left to the device's destructor, this reference would be dropped after the screen is gone.
    device->noIndexes = {};
    device->st.reset();
    if (device->pipe) {
        device->pipe->ops->destroy(device->pipe);
    }
    if (device->screen) {
        device->screen->ops->destroy(device->screen);
    }
    svga2 = nullptr;
}

}  // namespace

bool svga2_start() {
    if (svga2) {
        return true;
    }
    auto device = std::make_unique<svga2_device>();
    // Each step is taken only if the one before worked, so the test of st below covers all three.
    device->screen = swPlugin->CreateScreen(swPlugin->CreateWinsys());
    if (device->screen) {
        device->pipe = device->screen->ops->createPipe(device->screen, nullptr, 0);
    }
    if (device->pipe) {
        device->st = st_context_create(device->pipe);
    }
    if (!device->st) {
        Destroy(std::move(device));
        return false;
    }
    device->noIndexes = CreateNoIndexes(device->pipe);
    device->surfaceLimit = MKSMemMgr_GetPoolUsage(MKSMemPool::ThreeD).limitBytes;
    device->reportAt = device->surfaceLimit / 2;
    // The global owns the device from here on, until svga2_stop wraps it again.
    svga2 = device.release();
    Log("MKS-SWP: plugin started - %s\n", svga2->screen->ops->getName(svga2->screen));
    return true;
}

void svga2_stop() {
    Log("MKS-SWP: plugin stopped\n");
    if (svga2) {
        Destroy(std::unique_ptr<svga2_device>(svga2));
    }
}

// ---- Contexts ---------------------------------------------------------------------------------

uint32_t svga2_define_context(Shim3DContextKind kind) {
    // Checked before a number is taken, so a full set of contexts leaves the pool and the count
    // untouched.
    if (svga2->numContexts == mksRenderOps.softwareIds.maxSize) {
        return MKS_RENDER_NO_ID;
    }
    svga2->numContexts++;
    const uint32_t cid = MKSRenderOpsIDPool_Alloc(&mksRenderOps.softwareIds);
    auto context = std::make_unique<svga2_context>();
    context->isDX = kind == SHIM3D_CONTEXT_DX;
    // Every context's query set refers to the same st_context.
    context->queries.context = svga2->st.get();
    svga2->contexts.Put(cid, std::move(context));
    return cid;
}

// Take empties the slot, but the context itself lives until the end of this function, as the steps
// below still need it.
void svga2_destroy_context(uint32_t cid) {
    const std::unique_ptr<svga2_context> context = svga2->contexts.Take(cid);
    if (!context) {
        return;
    }
    // Done before the queries are destroyed, so that they are suspended first. Otherwise current
    // would point to a freed context, which the next switch would try to suspend.
    if (svga2->current == context.get()) {
        svga2_make_current(nullptr);
    }
    for (st_query* query : context->queries.slots) {
        if (query) {
            st_query_destroy(query);
        }
    }
    MKSRenderOpsIDPool_Free(&mksRenderOps.softwareIds, cid);
    svga2->numContexts--;
}

void svga2_make_current(svga2_context* context) {
    if (svga2->current == context) {
        return;
    }
    // Work of the old context is flushed before its queries are suspended. On a shared pipe they
    // would otherwise count what the next context draws.
    svga2->pipe->ops->flush(svga2->pipe, nullptr, 0);
    if (svga2->current) {
        st_query_set_suspend(&svga2->current->queries);
    }
    svga2->current = context;
    if (context) {
        st_query_set_resume(&context->queries);
    }
}

// ---- Queries ----------------------------------------------------------------------------------

uint32_t svga2_create_query(uint32_t cid, uint32_t kind, uint32_t flags, const void* result) {
    // The cid isn't checked here. If it has no context, svga2_begin_query finds none and does
    // nothing.
    std::unique_ptr<st_query> query = st_query_create(cid, kind, flags, result);
    return query ? svga2->queries.Add(std::move(query)) : MKS_RENDER_NO_ID;
}

void svga2_begin_query(uint32_t id) {
    st_query* query = svga2->queries.Get(id);
    svga2_context* context = query ? svga2->contexts.Get(query->cid) : nullptr;
    if (context) {
        st_query_begin(&context->queries, query);
    }
}

// A query that is in no set is begun first, through the context it was created for, and then ended
// at once.
void svga2_end_query(uint32_t id) {
    st_query* query = svga2->queries.Get(id);
    if (!query) {
        return;
    }
    // A timestamp is never begun.
    if (!query->set) {
        svga2_begin_query(id);
    }
    st_query_end(query);
}

bool svga2_get_query_result(uint32_t id, void* result) {
    st_query* query = svga2->queries.Get(id);
    // For an unknown number the result is left as it was.
    return query && st_query_get_result(query, result);
}

void svga2_destroy_query(uint32_t id) {
    // Take leaves null behind, so destroying a number twice does nothing the second time.
    if (const std::unique_ptr<st_query> query = svga2->queries.Take(id)) {
        st_query_destroy(query.get());
    }
}
