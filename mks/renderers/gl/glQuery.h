// The guest's queries, made of queries of GL.
//
// GL can count only one interval of each kind at a time, and not while another context of the guest
// is drawn for. So an object of GL counts for all of the guest's queries that are active, from one
// draw until any of them begins or ends; a query's result is the sum of its objects'.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/mksRenderTypes.h"

class GLContextRecord;

enum GLQueryKind : uint32_t {
    GL_QUERY_SAMPLES = 0,
    GL_QUERY_PRIMITIVES_GENERATED = 1,
    GL_QUERY_PRIMITIVES_WRITTEN = 2,
    GL_QUERY_FIRST_STATISTICS = 3,  // eight of pipeline statistics
    GL_NUM_QUERY_KINDS = 11,
};

// Belongs to the queries that it counts for.
class GLQueryObject {
  public:
    explicit GLQueryObject(GLQueryKind objectKind);
    ~GLQueryObject();
    GLQueryObject(const GLQueryObject&) = delete;
    GLQueryObject& operator=(const GLQueryObject&) = delete;
    uint64_t Read();  // waits for the GPU

    const GLQueryKind kind;
    GLuint name = 0;

  private:
    bool isRead_ = false;
    uint64_t value_ = 0;
};

struct GLQuery {
    GLContextRecord* context = nullptr;  // null when that is gone
    uint32_t type = 0;
    bool isHint = false;  // a predicate that may be ignored while it is undecided
    bool isActive = false;
    bool hasEnded = false;
    // As the guest gets it. The totals of stream overflow are behind its flag.
    alignas(8) std::array<uint8_t, MKS_RENDER_QUERY_RESULT_SIZE> result = {};
    std::vector<std::shared_ptr<GLQueryObject>> objects;  // that haven't been added
    GLuint timestamp = 0;

    ~GLQuery();
};

// Render operations: see mksRenderOpsTable.h.
uint32_t GLQuery_Create(uint32_t cid, uint32_t type, uint32_t flags, const void* result);
void GLQuery_Begin(uint32_t query);
void GLQuery_End(uint32_t query);
bool GLQuery_GetResult(uint32_t query, void* result);
void GLQuery_Destroy(uint32_t query);

// The same for the renderer's own queries.
std::unique_ptr<GLQuery> GLQuery_Make(GLContextRecord* context, uint32_t type);
void GLQuery_Activate(GLQuery* query);
void GLQuery_Deactivate(GLQuery* query);
void GLQuery_Collect(GLQuery* query);  // waits for the GPU

inline constexpr uint32_t GL_QUERY_TYPE_STREAM_OUTPUT = 5;  // u64 written, u64 needed

// Before each draw: starts counting for the active queries.
void GLQuery_StartObjects(GLContextRecord* context);
void GLQuery_EndObjects(GLContextRecord* context);

// Whether to draw. GL may decide it by itself, without waiting, if the work is a draw.
enum class GLPredicateUse : bool { Copy, Draw };
bool GLQuery_Predicate(GLContextRecord* context, GLQuery* query, bool value, GLPredicateUse use);
void GLQuery_EndPredication(GLContextRecord* context);
