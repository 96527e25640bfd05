// Draws in parts.
//
// With one command a guest can have billions of vertices drawn, or a few triangles that fill
// billions of pixels, and a driver can't be interrupted. One that draws with the processor would be
// at it for hours. So it gets long draws piece by piece, and has to finish what could take seconds
// before it gets more. Callers who can come back have their turn in between (mksRenderOps.h).
//
// Nothing that shaders see tells the parts from the whole: a part says where it begins, and the
// numbers of its vertices, primitives and instances go on from there.
#pragma once

#include <chrono>
#include <cstdint>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/shim/shimDrawState.h"

struct GLShaderProgram;
struct GLSurface;

// The indexes that a draw reads. Those behind the end of their buffer aren't drawn: drivers would
// read whatever is there.
struct GLIndexes {
    GLSurface* buffer;  // null: they are all 0
    GLenum type;
    uint32_t size;  // of one
    uint64_t offset;
    uint32_t count;
};
GLIndexes GLIndexes_Find(const Shim3DDrawState& state, uint32_t startIndex, uint32_t indexCount);

struct GLDrawPart {
    uint32_t firstVertex;  // of each instance; an index if the draw has any
    uint32_t vertexCount;
    uint32_t firstInstance;
    uint32_t instanceCount;
    uint32_t firstPrimitive;  // of each instance
    uint32_t band;            // of the targets
};

// What a draw may cost. It stays the same while the context and its state do.
struct GLDrawCost {
    uint32_t mostVertices = 0;  // of a part, to begin with
    uint64_t pixels = 0;        // that a primitive may fill, in each band
    bool hasPixelLoops = false;
    // A long shader can take minutes for one primitive that fills a large target. That is then
    // drawn in horizontal bands.
    uint32_t bands = 1;
    uint32_t height = 0;  // of the targets
};
GLDrawCost GLDrawCost_Get(const Shim3DDrawState& state, GLenum mode);

// So many primitives have been drawn. Waits for the driver if it has enough to do. GLDrawParts
// calls it for its parts.
void GLDrawCost_Count(const GLDrawCost& cost, uint64_t primitives);

//     for (GLDrawParts parts(state, cost, mode, count, instances, indexes); parts.Next();) {
//         const GLDrawPart& part = parts.Get();
//
// An empty draw has one part, too.
class GLDrawParts {
  public:
    // `indexes` is null for a draw without.
    GLDrawParts(const Shim3DDrawState& state, const GLDrawCost& cost, GLenum mode,
                uint32_t vertexCount, uint32_t instanceCount, const GLIndexes* indexes);
    bool Next();
    const GLDrawPart& Get() const { return part_; }

  private:
    using Clock = std::chrono::steady_clock;

    void Choose();
    void ChooseVertices(uint32_t most);
    void Advance();
    void Adapt(Clock::time_point now);
    bool IsLast() const {
        return cost_.bands == 1 && nextVertex_ >= vertexCount_ &&
               part_.instanceCount >= instanceCount_ - part_.firstInstance;
    }

    const Shim3DDrawState& state_;
    const GLenum mode_;
    const uint32_t vertexCount_;
    const uint32_t instanceCount_;
    const GLIndexes* const indexes_;
    const GLDrawCost& cost_;

    GLDrawPart part_ = {};
    uint32_t nextVertex_ = 0;  // behind the part
    uint32_t nextPrimitive_ = 0;
    uint32_t most_;  // vertices of a part
    bool isBegun_ = false;
    Clock::time_point begin_;
    Clock::time_point partBegin_;
};

// Leaves nothing to draw to but the part's band, and what the guest's scissors leave of it. The
// next draw sends the guest's again.
void GLDrawParts_CutToBand(const Shim3DDrawState& state, const GLDrawCost& cost, uint32_t band);

// A fan has its first vertex in all triangles, so that parts behind the first one need indexes.
// Binds them: 32 bits each, as many as the part has vertices, from `offset` on. False when GL
// refuses.
[[nodiscard]] bool GLDrawParts_BindFan(const GLDrawPart& part, uint32_t startVertex,
                                       const GLIndexes* indexes, uint32_t* offset);

// ---- Endless loops ----------------------------------------------------------------------------

// Where the driver draws with the processor, pixel shaders look at each turn of a loop whether to
// leave it. They are told so when a draw takes too long, as a GPU's driver would end it.

extern std::chrono::nanoseconds glLongestLoops;  // of a draw: ten seconds

// For a program whose uniform drawStop is at `location`.
void GLDrawParts_BindStop(uint32_t unit, GLint location);

[[nodiscard]] bool GLDrawParts_Init();
void GLDrawParts_Exit();
