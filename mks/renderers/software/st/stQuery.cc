// Queries of several guest contexts on one pipe.
//
// A query counts only what its own context draws. So when another context takes the pipe, the
// active queries of the first one end there, and begin again later; their results are summed up.
#include <algorithm>
#include <bit>
#include <cstring>

#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/st/stContext.h"

namespace {

enum Kind : uint32_t {
    KIND_OCCLUSION = 0,
    KIND_TIMESTAMP = 1,
    KIND_TIMESTAMP_DISJOINT = 2,
    KIND_PIPELINE_STATISTICS = 3,
    KIND_OCCLUSION_PREDICATE = 4,
    KIND_STREAM_STATISTICS = 5,
    KIND_STREAM_OVERFLOW_PREDICATE = 6,
    KIND_OCCLUSION64 = 7,
};

// By Kind. Both occlusion kinds map to the same rasterizer query; they part only in Accumulate,
// where one sum wraps at 32 bits and the other has 64.
constexpr std::array<uint32_t, 8> kPluginTypes = {0, 3, 4, 12, 1, 8, 9, 0};

// Folds the result of one stretch of drawing into the running total. Counts add up, predicates and
// the disjoint flag are or-ed, and the latest timestamp replaces the former.
void Accumulate(uint32_t kind, const std::array<uint64_t, 11>& part,
                std::array<uint64_t, 11>* result) {
    const auto add = [&](uint32_t count) {
        for (uint32_t i = 0; i < count; i++) {
            (*result)[i] += part[i];
        }
    };
    switch (kind) {
        // The sum stays in 32 bits: 0xFFFFFFFF and a part of 2 give 1.
        case KIND_OCCLUSION:
            (*result)[0] = static_cast<uint32_t>((*result)[0] + part[0]);
            break;
        case KIND_TIMESTAMP:
            (*result)[0] = part[0];
            break;
        case KIND_TIMESTAMP_DISJOINT:  // the frequency, and whether it changed
            (*result)[0] = part[0];
            (*result)[1] |= part[1];
            break;
        case KIND_PIPELINE_STATISTICS:
            add(8);
            break;
        case KIND_STREAM_STATISTICS:
            add(2);
            break;
        case KIND_OCCLUSION64:
            add(1);
            break;
        // A predicate becomes 1 once a part was other than 0, and later parts of 0 leave it there.
        default:
            (*result)[0] |= part[0] != 0;
    }
}

}  // namespace

// Makes no rasterizer query yet; st_query_begin does, once the set is known. `initialResult` must
// point to 11 values of 64 bits, as they are copied whatever the kind. Null for a kind of 8 or
// more.
std::unique_ptr<st_query> st_query_create(uint32_t cid, uint32_t kind, uint32_t flags,
                                          const void* initialResult) {
    if (kind >= kPluginTypes.size()) {
        return nullptr;
    }
    auto query = std::make_unique<st_query>();
    query->cid = cid;
    query->kind = kind;
    query->flags = flags;
    std::memcpy(query->result.data(), initialResult, sizeof query->result);
    return query;
}

void st_query_begin(st_query_set* set, st_query* query) {
    SWPPipe* const pipe = set->context->pipe;
    // The rasterizer's query is made and destroyed through the pipe of its set, so a query that
    // moves to another set gets a new one. If that can't be made, `set` stays null and
    // st_query_end does nothing.
    if (query->set != set) {
        st_query_destroy(query);
        query->object = pipe->ops->createQuery(pipe, kPluginTypes[query->kind], 0);
        if (!query->object) {
            return;
        }
        query->set = set;
    }
    // Timestamps have no span and are only ended. Without the test for a full mask the slot below
    // would be 64, past the array and the shift.
    if (query->kind == KIND_TIMESTAMP || query->slot >= 0 || set->activeMask == UINT64_MAX) {
        return;
    }
    // The lowest free slot: with a mask of 0b1011 it is 2.
    query->slot = std::countr_one(set->activeMask);
    set->slots[query->slot] = query;
    set->activeMask |= uint64_t{1} << query->slot;
    // In a set that isn't current, st_query_set_resume begins it from its slot.
    if (set->isCurrent) {
        pipe->ops->beginQuery(pipe, query->object);
    }
}

void st_query_end(st_query* query) {
    st_query_set* const set = query->set;
    if (!set) {
        return;
    }
    SWPPipe* const pipe = set->context->pipe;
    if (query->kind == KIND_TIMESTAMP) {
        query->isCached = false;
        pipe->ops->endQuery(pipe, query->object);
    } else if (query->slot >= 0) {
        if (set->isCurrent) {
            query->isCached = false;
            pipe->ops->endQuery(pipe, query->object);
        }
        set->activeMask &= ~(uint64_t{1} << query->slot);
        set->slots[query->slot] = nullptr;
        query->slot = -1;
    }
}

bool st_query_get_result(st_query* query, void* result) {
    // A part must be added just once, so isCached stays set until the query is ended on the pipe
    // again.
    if (!query->isCached && query->object) {
        SWPPipe* const pipe = query->set->context->pipe;
        std::array<uint64_t, 11> part = {};
        if (!pipe->ops->getQueryResult(pipe, query->object, true, part.data())) {
            return false;
        }
        Accumulate(query->kind, part, &query->result);
        query->isCached = true;
    }
    if (result) {
        std::memcpy(result, query->result.data(), sizeof query->result);
    }
    return true;
}

void st_query_destroy(st_query* query) {
    if (query->object) {
        // Frees the slot first, or the next suspend or resume of the set would reach a query
        // without an object.
        st_query_end(query);
        SWPPipe* const pipe = query->set->context->pipe;
        pipe->ops->destroyQuery(pipe, query->object);
        query->object = nullptr;
    }
    query->set = nullptr;
}

void st_query_set_suspend(st_query_set* set) {
    set->isCurrent = false;
    SWPPipe* const pipe = set->context->pipe;
    for (st_query* query : set->slots) {
        if (query) {
            // The part is read at once, since the same object begins anew on resume. The slot
            // stays taken so that resume finds the query.
            query->isCached = false;
            pipe->ops->endQuery(pipe, query->object);
            (void)st_query_get_result(query, nullptr);
        }
    }
}

void st_query_set_resume(st_query_set* set) {
    set->isCurrent = true;
    SWPPipe* const pipe = set->context->pipe;
    for (st_query* query : set->slots) {
        if (query) {
            pipe->ops->beginQuery(pipe, query->object);
        }
    }
}

void st_set_render_condition(st_context* context, st_query* query, bool condition) {
    if (!query || !query->object) {
        swPlugin->SetRenderCondition(context->state, nullptr, condition, 0);
        return;
    }
    const uint32_t mode = query->flags & 1;
    // A total of 0 means that no earlier stretch has decided anything, so the object's own result
    // is the whole answer.
    if (query->result[0] == 0) {
        swPlugin->SetRenderCondition(context->state, query->object, condition, mode);
        return;
    }
    // What was drawn before the last suspension has decided it: the rasterizer gets a query that
    // counts nothing where drawing must be left out.
    SWPQuery* decided = nullptr;
    if (condition) {
        if (!context->dummyQuery) {
            context->dummyQuery =
                context->pipe->ops->createQuery(context->pipe, SWP_QUERY_OCCLUSION_PREDICATE, 0);
        }
        decided = context->dummyQuery;
    }
    // The dummy's result of 0 equals the false passed here, so draws are left out. Null, for a
    // `condition` of false, lets them through.
    swPlugin->SetRenderCondition(context->state, decided, false, mode);
}
