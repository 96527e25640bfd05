/*
 * Counts samples, primitives and pipeline statistics for the guest's queries, and takes
 * timestamps, by means of GL query objects. GLQuery_Begin puts a query on its context's list of
 * active queries; before a draw, GLQuery_StartObjects begins one GL object per wanted kind and
 * shares it among the active queries that need it. Whenever that list changes the running objects
 * are ended first, so an object's count belongs wholly to the queries that hold it.
 * GLQuery_Collect reads the objects, adds them into the result bytes and drops them. Predication
 * uses the same results, or hands a single object to GL's conditional rendering.
 */
#include "mks/renderers/gl/glQuery.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/host/glContextMux.h"

namespace {

// The guest's own numbers.
enum QueryType : uint32_t {
    kOcclusion = 0,           // u32 samples
    kTimestamp = 1,           // u64 nanoseconds
    kTimestampDisjoint = 2,   // u64 frequency, u32 whether it changed
    kPipelineStats = 3,       // 11 u64
    kOcclusionPredicate = 4,  // u32 whether any sample passed
    kStreamOutput = GL_QUERY_TYPE_STREAM_OUTPUT,
    kStreamOverflow = 6,  // u32 whether it did
    kOcclusion64 = 7,     // u64 samples
    kNumTypes = 8,
};
// Bytes exchanged with the guest, indexed by QueryType, so the order must follow the enum. Of the
// 11 pipeline statistics, the last three have no GLQueryKind and nothing is added to them.
constexpr std::array<uint8_t, kNumTypes> kResultSizes = {4, 8, 12, 88, 4, 16, 4, 8};
constexpr uint64_t kNanosecondsPerSecond = 1'000'000'000;
constexpr size_t kMaxObjects = 256;  // of a query, until they are added up

// Indexed by GLQueryKind. From GL_QUERY_FIRST_STATISTICS on, the order is also that of the u64s in
// the guest's result, because AddObject derives the position from the kind.
constexpr std::array<GLenum, GL_NUM_QUERY_KINDS> kTargets = {
    GL_SAMPLES_PASSED,
    GL_PRIMITIVES_GENERATED,
    GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN,
    GL_VERTICES_SUBMITTED_ARB,
    GL_PRIMITIVES_SUBMITTED_ARB,
    GL_VERTEX_SHADER_INVOCATIONS_ARB,
    GL_GEOMETRY_SHADER_INVOCATIONS,
    GL_GEOMETRY_SHADER_PRIMITIVES_EMITTED_ARB,
    GL_CLIPPING_INPUT_PRIMITIVES_ARB,
    GL_CLIPPING_OUTPUT_PRIMITIVES_ARB,
    GL_FRAGMENT_SHADER_INVOCATIONS_ARB,
};

// Gives a mask with one bit per GLQueryKind. Zero means that no object counts for the type, as
// with both timestamp types, and GLQuery_Activate then leaves the query off the list.
uint32_t KindsOf(uint32_t type) {
    constexpr uint32_t kPrimitives =
        1 << GL_QUERY_PRIMITIVES_GENERATED | 1 << GL_QUERY_PRIMITIVES_WRITTEN;
    // With 11 kinds and the first statistic at 3 this is 2048 - 8 = 2040, which is bits 3 to 10.
    constexpr uint32_t kStatistics = (1 << GL_NUM_QUERY_KINDS) - (1 << GL_QUERY_FIRST_STATISTICS);
    switch (type) {
        case kOcclusion:
        case kOcclusionPredicate:
        case kOcclusion64:
            return 1 << GL_QUERY_SAMPLES;
        case kStreamOutput:
        case kStreamOverflow:
            return kPrimitives;
        case kPipelineStats:
            return vmGL_ARB_pipeline_statistics_query.present ? kStatistics : 0;
        default:
            return 0;
    }
}

template <typename T>
T Get(const GLQuery& query, size_t index) {
    T value;
    memcpy(&value, query.result.data() + index * sizeof value, sizeof value);
    return value;
}

template <typename T>
void Set(GLQuery* query, size_t index, T value) {
    memcpy(query->result.data() + index * sizeof value, &value, sizeof value);
}

// Stops at the largest value.
template <typename T>
void Add(GLQuery* query, size_t index, uint64_t value) {
    constexpr uint64_t kMost = std::numeric_limits<T>::max();
    const uint64_t old = Get<T>(*query, index);
    // Compares by subtraction because old + value could itself wrap in 64 bits. For a u32 with old
    // 4294967290 and value 10 there is room for only 5, so 4294967295 is stored.
    Set(query, index, static_cast<T>(value > kMost - old ? kMost : old + value));
}

// Adds one object's count where the query's type wants it, waiting for the GPU if need be. The
// object must have ended, and the caller must drop it from the query afterwards, or it would count
// twice.
void AddObject(GLQuery* query, GLQueryObject* object) {
    const uint64_t value = object->Read();
    switch (query->type) {
        case kOcclusion:
            Add<uint32_t>(query, 0, value);
            break;
        case kOcclusion64:
            Add<uint64_t>(query, 0, value);
            break;
        case kOcclusionPredicate:
            // A zero is skipped rather than stored, so that it can't undo what an earlier object
            // saw.
            if (value != 0) {
                Set<uint32_t>(query, 0, 1);
            }
            break;
        case kStreamOutput:
            Add<uint64_t>(query, object->kind == GL_QUERY_PRIMITIVES_WRITTEN ? 0 : 1, value);
            break;
        case kStreamOverflow:
            // The guest's flag lies in the first 8 bytes, so the totals take the next two u64s:
            // needed at byte 8, written at byte 16. GLQuery_Collect compares them.
            Add<uint64_t>(query, object->kind == GL_QUERY_PRIMITIVES_WRITTEN ? 2 : 1, value);
            break;
        default:
            Add<uint64_t>(query, object->kind - GL_QUERY_FIRST_STATISTICS, value);
            break;
    }
}

// A query can be active while others begin and end without number.
void AddEndedObjects(GLQuery* query) {
    std::erase_if(query->objects, [=](const std::shared_ptr<GLQueryObject>& object) {
        // A running object has no result yet, so it stays in the list for later.
        if (query->context->runningObjects[object->kind] == object) {
            return false;
        }
        AddObject(query, object.get());
        return true;
    });
}

bool IsTrue(const GLQuery& query) {
    // All 64 bits have to be looked at: 4294967296 samples have a low word of zero and would pass
    // for none.
    return query.type == kOcclusion64 ? Get<uint64_t>(query, 0) != 0 : Get<uint32_t>(query, 0) != 0;
}

}  // namespace

// ---- Objects of GL ----------------------------------------------------------------------------

GLQueryObject::GLQueryObject(GLQueryKind objectKind) : kind(objectKind) {
    _vmglGenQueries(1, &name);
}

GLQueryObject::~GLQueryObject() { _vmglDeleteQueries(1, &name); }

uint64_t GLQueryObject::Read() {
    // The value is kept because several queries can share the object and each of them reads it.
    if (!isRead_) {
        if (vmGL_ARB_timer_query.present) {
            GLuint64 value = 0;
            _vmglGetQueryObjectui64v(name, GL_QUERY_RESULT, &value);
            value_ = value;
        } else {
            GLuint value = 0;
            _vmglGetQueryObjectuiv(name, GL_QUERY_RESULT, &value);
            value_ = value;
        }
        isRead_ = true;
    }
    return value_;
}

void GLQuery_StartObjects(GLContextRecord* context) {
    uint32_t wanted = 0;
    for (const GLQuery* query : context->activeQueries) {
        wanted |= KindsOf(query->type);
    }
    for (uint32_t i = 0; wanted != 0 && i < GL_NUM_QUERY_KINDS; i++) {
        // A running object already counts for every active query of its kind, because
        // GLQuery_Activate ends all objects before it lengthens the list.
        if (!(wanted >> i & 1) || context->runningObjects[i]) {
            continue;
        }
        const auto object = std::make_shared<GLQueryObject>(static_cast<GLQueryKind>(i));
        _vmglBeginQuery(kTargets[i], object->name);
        context->runningObjects[i] = object;
        for (GLQuery* query : context->activeQueries) {
            if (KindsOf(query->type) >> i & 1) {
                // Keeps the list bounded when a query stays active for long, at the price of a
                // possible wait for the GPU. The new object isn't in the list yet.
                if (query->objects.size() >= kMaxObjects) {
                    AddEndedObjects(query);
                }
                query->objects.push_back(object);
            }
        }
    }
}

void GLQuery_EndObjects(GLContextRecord* context) {
    for (uint32_t i = 0; i < GL_NUM_QUERY_KINDS; i++) {
        if (context->runningObjects[i]) {
            _vmglEndQuery(kTargets[i]);
            // Gives up the context's share only. The queries that hold the object keep it alive
            // until they have added it up.
            context->runningObjects[i] = nullptr;
        }
    }
}

// ---- Queries ----------------------------------------------------------------------------------

GLQuery::~GLQuery() {
    // The context's list holds plain pointers, so the query must leave it before its memory goes.
    GLQuery_Deactivate(this);
    if (timestamp != 0) {
        _vmglDeleteQueries(1, &timestamp);
    }
}

std::unique_ptr<GLQuery> GLQuery_Make(GLContextRecord* context, uint32_t type) {
    auto query = std::make_unique<GLQuery>();
    query->context = context;
    query->type = type;
    return query;
}

void GLQuery_Activate(GLQuery* query) {
    if (query->isActive || !query->context || KindsOf(query->type) == 0) {
        return;
    }
    GLQuery_EndObjects(query->context);  // what was drawn before doesn't count for it
    query->context->activeQueries.push_back(query);
    query->isActive = true;
}

void GLQuery_Deactivate(GLQuery* query) {
    if (!query->isActive) {
        return;
    }
    query->isActive = false;
    if (query->context) {
        // Comes before the query leaves the list, so that no later draw counts in an object that
        // it holds. Queries that remain active get new objects from the next GLQuery_StartObjects.
        GLQuery_EndObjects(query->context);
        std::erase(query->context->activeQueries, query);
        if (query->objects.size() > kMaxObjects) {
            GLQuery_Collect(query);
        }
    }
}

void GLQuery_Collect(GLQuery* query) {
    if (query->context) {
        // GL refuses to give the result of an object that is still running. A query that is active
        // remains so and goes on with new objects.
        GLQuery_EndObjects(query->context);
    }
    for (const std::shared_ptr<GLQueryObject>& object : query->objects) {
        AddObject(query, object.get());
    }
    query->objects.clear();
    // More primitives needed than written means that some didn't fit. The totals span all objects,
    // so they can be compared only after the loop.
    if (query->type == kStreamOverflow && Get<uint64_t>(*query, 1) > Get<uint64_t>(*query, 2)) {
        Set<uint32_t>(query, 0, 1);
    }
    if (query->timestamp != 0) {
        GLuint64 time = 0;
        _vmglGetQueryObjectui64v(query->timestamp, GL_QUERY_RESULT, &time);
        Set<uint64_t>(query, 0, time);
    }
}

uint32_t GLQuery_Create(uint32_t cid, uint32_t type, uint32_t flags, const void* result) {
    constexpr uint32_t kHint = 1;
    GLContextRecord* const context = GLContext_Get(cid);
    if (type >= kNumTypes || !context) {
        return MKS_RENDER_NO_ID;
    }
    const uint32_t id = MKSRenderOpsIDPool_Alloc(&glManager.queryIds);
    if (id >= glManager.queries.size()) {
        glManager.queries.resize(id + 1);
    }
    std::unique_ptr<GLQuery> query = GLQuery_Make(context, type);
    query->isHint = (flags & kHint) != 0;
    if (result) {
        // For stream overflow this restores just the flag; the totals behind it start at zero.
        memcpy(query->result.data(), result, kResultSizes[type]);
    }
    glManager.queries[id] = std::move(query);
    return id;
}

void GLQuery_Begin(uint32_t id) {
    if (GLQuery* const query = GLManager_GetQuery(id)) {
        GLQuery_Deactivate(query);
        query->objects.clear();
        query->hasEnded = false;
        GLQuery_Activate(query);
    }
}

void GLQuery_End(uint32_t id) {
    GLQuery* const query = GLManager_GetQuery(id);
    if (!query) {
        return;
    }
    // Has no effect on timestamps, which are never active and so need no begin.
    GLQuery_Deactivate(query);
    query->hasEnded = true;
    if (query->type == kTimestampDisjoint) {
        Set<uint64_t>(query, 0, kNanosecondsPerSecond);
    } else if (query->type == kTimestamp && vmGL_ARB_timer_query.present) {
        if (query->timestamp == 0) {
            _vmglGenQueries(1, &query->timestamp);
        }
        // The GPU notes the time once it has finished the commands before this one.
        // GLQuery_Collect fetches it.
        _vmglQueryCounter(query->timestamp, GL_TIMESTAMP);
    }
}

bool GLQuery_GetResult(uint32_t id, void* result) {
    GLQuery* const query = GLManager_GetQuery(id);
    if (!query) {
        return false;
    }
    GLQuery_Collect(query);
    memcpy(result, query->result.data(), kResultSizes[query->type]);
    return true;
}

void GLQuery_Destroy(uint32_t id) {
    if (GLManager_GetQuery(id)) {
        GLContextMux_Deactivate();  // it may be the predicate
        glManager.queries[id] = nullptr;
        MKSRenderOpsIDPool_Free(&glManager.queryIds, id);
    }
}

// ---- Predicates -------------------------------------------------------------------------------

bool GLQuery_Predicate(GLContextRecord* context, GLQuery* query, bool value, GLPredicateUse use) {
    GLQuery_EndPredication(context);
    if (!query || !query->hasEnded) {
        return true;
    }
    // Adding more objects never turns a true result false, so a true one is final even while
    // objects are outstanding.
    const bool isDecided = query->objects.empty() || IsTrue(*query);
    if (!isDecided && query->isHint) {
        return true;
    }
    // GL leaves draws out when no sample has passed, which is the one case that it knows.
    const bool isOcclusion = KindsOf(query->type) == 1 << GL_QUERY_SAMPLES;
    // Conditional rendering takes one object. The sum so far is zero here, so a single outstanding
    // object decides the whole result. With value true, draws would have to be left out when
    // samples did pass, so that case is collected instead.
    if (!isDecided && isOcclusion && !value && use == GLPredicateUse::Draw &&
        query->objects.size() == 1) {
        GLQuery_EndObjects(context);
        _vmglBeginConditionalRender(query->objects[0]->name, GL_QUERY_WAIT);
        context->isConditional = true;
        return true;
    }
    if (!isDecided) {
        GLQuery_Collect(query);
    }
    // The work is left out when the result equals value: with value false and no samples, false !=
    // false gives false.
    return IsTrue(*query) != value;
}

void GLQuery_EndPredication(GLContextRecord* context) {
    if (context->isConditional) {
        _vmglEndConditionalRender();
        context->isConditional = false;
        // GL's condition is gone, so the predicate has to be applied again for what follows.
        glManager.dirty.groups |= SHIM3D_DIRTY_PREDICATION;
    }
}
