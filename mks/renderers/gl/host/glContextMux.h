// The guest's contexts. They share the host's one, so what can't live in that is here: running
// queries, conditional rendering and stream output.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mks/renderers/gl/glQuery.h"
#include "mks/renderers/gl/glStreamOut.h"
#include "mks/renderers/shim/shimTypes.h"

class GLContextRecord {
  public:
    explicit GLContextRecord(Shim3DContextKind contextKind) : kind(contextKind) {}
    ~GLContextRecord();
    GLContextRecord(const GLContextRecord&) = delete;
    GLContextRecord& operator=(const GLContextRecord&) = delete;

    const Shim3DContextKind kind;

    // Queries that have begun and not ended, and the GL objects that count for them now.
    std::vector<GLQuery*> activeQueries;
    std::array<std::shared_ptr<GLQueryObject>, GL_NUM_QUERY_KINDS> runningObjects;
    bool isConditional = false;  // glBeginConditionalRender is in effect

    GLStreamOutContext streamOut;
};

uint32_t GLContext_Create(Shim3DContextKind kind);
void GLContext_Destroy(uint32_t cid);
GLContextRecord* GLContext_Get(uint32_t cid);  // null when there is none

// Makes it the one that is drawn for. True when that changed: all state must be sent again.
bool GLContextMux_Switch(uint32_t cid);
GLContextRecord* GLContextMux_GetCurrent();  // null for none
// Ends queries and conditional rendering, which go on with the next draw. Before the renderer draws
// or copies for itself, and before another thread takes the host's context.
void GLContextMux_Deactivate();
std::span<const std::unique_ptr<GLContextRecord>> GLContextMux_GetAll();  // with null entries
void GLContextMux_DestroyAll();
