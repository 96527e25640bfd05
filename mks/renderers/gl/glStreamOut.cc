/*
 * Writes vertices into guest buffers with GL's transform feedback, counts them, and draws them
 * again. GLStreamOut_Begin binds each buffer behind what it already holds, and GLStreamOut_End
 * leaves a query on the surface. Its result is added to the surface's counts only when Collect
 * runs, since reading it waits for the GPU. Whoever needs the counts of a running output has to
 * end it first, then collect. Each context has one transform feedback object, which later outputs
 * use again.
 */
#include "mks/renderers/gl/glStreamOut.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glQuery.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/surfaces/glSurface.h"

namespace {

constexpr uint32_t kAppend = UINT32_MAX;  // as an offset: behind what the buffer holds

// The fill state's words between offset and size.
uint32_t& BytesWritten(GLSurface* surface) { return surface->streamOut.reserved[0]; }
uint32_t& VerticesWritten(GLSurface* surface) { return surface->streamOut.reserved[1]; }

// Transform feedback writes strips and fans as separate primitives, so a triangle is always three
// vertices.
uint32_t VerticesPerPrimitive(GLenum mode) {
    return mode == GL_POINTS ? 1 : mode == GL_LINES ? 2 : 3;
}

// Drops a result that was not read; the counts stay as they are.
void Forget(GLSurface* surface) {
    surface->streamOutQuery = nullptr;
    surface->streamOutVertexSize = 0;
    surface->streamOutMode = GL_NONE;
}

// Adds what the last stream output wrote, which waits for the GPU.
void Collect(GLSurface* surface) {
    if (!surface->streamOutQuery) {
        return;
    }
    GLQuery_Collect(surface->streamOutQuery.get());
    uint64_t primitives = 0;
    memcpy(&primitives, surface->streamOutQuery->result.data(), sizeof primitives);
    // Ten triangles of 16-byte vertices give 30 vertices and 480 bytes.
    const uint64_t vertices = primitives * VerticesPerPrimitive(surface->streamOutMode);
    const uint64_t bytes = vertices * surface->streamOutVertexSize;
    VerticesWritten(surface) += static_cast<uint32_t>(vertices);
    // Added in 64 bits, so the sum can't wrap before it is cut to the buffer's size.
    BytesWritten(surface) =
        static_cast<uint32_t>(std::min<uint64_t>(BytesWritten(surface) + bytes, surface->Width()));
    Forget(surface);
}

// The state as a buffer of that size can have it: it has been in guest memory. A vertex has a word
// at least.
MKSRenderStreamOutState Check(const MKSRenderStreamOutState& state, uint32_t width) {
    // `& -kWord` rounds down to a multiple of 4. In a buffer of 100 bytes, offset 42 becomes 40,
    // 77 written bytes become 60, and at most 25 vertices are left.
    constexpr uint32_t kWord = sizeof(uint32_t);
    const uint32_t offset = std::min(state.offset, width) & -kWord;
    return {.offset = offset,
            .reserved = {std::min(state.reserved[0], width - offset) & -kWord,
                         std::min(state.reserved[1], width / kWord)},
            .size = state.size};
}

}  // namespace

// Defined here, where GLQuery is complete, as the targets' unique_ptr needs.
GLStreamOutContext::GLStreamOutContext() = default;
GLStreamOutContext::~GLStreamOutContext() = default;

// ---- Declarations -----------------------------------------------------------------------------

uint32_t GLStreamOutput::VertexSize(uint32_t slot) const {
    // Only slot 0 is in use, and its stride may be larger than its components. With other slots
    // the components are added up: xyz, mask 7, is 12 bytes.
    if (slots == 1) {
        return slot == 0 ? stride : 0;
    }
    uint32_t size = 0;
    for (const MKSRenderStreamOutputEntry& entry : entries) {
        if (entry.outputSlot == slot) {
            size += 4 * static_cast<uint32_t>(std::popcount(entry.registerMask));
        }
    }
    return size;
}

GLStreamOutput* GLStreamOut_DefineDecl(std::span<const MKSRenderStreamOutputEntry> entries,
                                       uint32_t stride) {
    auto* const declaration = new GLStreamOutput{};
    declaration->stride = stride;
    for (const MKSRenderStreamOutputEntry& entry : entries) {
        const auto mask = static_cast<uint8_t>(entry.registerMask & VMGI_MASK_XYZW);
        if (entry.outputSlot >= kSVGADXStreamOutTargets || mask == 0) {
            continue;
        }
        declaration->slots |= 1 << entry.outputSlot;
        if (!declaration->entries.empty()) {
            // Joined only when the new components lie above the last ones: xy (3) and then zw (12)
            // become 15. After y, x stays an entry of its own, because a mask can't express
            // falling order.
            MKSRenderStreamOutputEntry& last = declaration->entries.back();
            if (last.outputSlot == entry.outputSlot && last.registerIndex == entry.registerIndex &&
                std::countr_zero(mask) >= std::bit_width(last.registerMask)) {
                last.registerMask |= mask;
                continue;
            }
        }
        declaration->entries.push_back(entry);
        declaration->entries.back().registerMask = mask;
    }
    for (const MKSRenderStreamOutputEntry& entry : declaration->entries) {
        declaration->captures.push_back({entry.registerIndex, entry.registerMask});
    }
    uint8_t next = 0;
    // GL's binding points are numbered without gaps: slots 1 and 3 get 0 and 1.
    for (uint32_t slot = 0; slot < kSVGADXStreamOutTargets; slot++) {
        declaration->bindings[slot] = declaration->slots >> slot & 1 ? next++ : GL_NO_BINDING;
    }
    return declaration;
}

void GLStreamOut_DestroyDecl(GLStreamOutput* declaration) {
    // A running output may point at the declaration, and GLStreamOut_End still reads vertex sizes
    // from it.
    GLStreamOut_EndCurrent();
    GLShader_DropStreamOutput(declaration);
    delete declaration;
}

// ---- Buffers ----------------------------------------------------------------------------------

void GLStreamOut_SetBufferState(uint32_t sid, const MKSRenderStreamOutState& state) {
    GLSurface* const surface = GLManager_GetSurface(sid);
    if (surface && surface->IsBuffer() && state.offset != kAppend) {
        // Ending comes first, as it can put a query on the surface. Forget then drops it, so old
        // output isn't added to the new counts.
        GLStreamOut_EndCurrent();
        Forget(surface);
        surface->streamOut = Check(state, surface->Width());
    }
}

void GLStreamOut_GetBufferState(uint32_t sid, MKSRenderStreamOutState* state) {
    GLSurface* const surface = GLManager_GetSurface(sid);
    if (surface && surface->IsBuffer()) {
        GLStreamOut_EndCurrent();
        Collect(surface);
        *state = surface->streamOut;
    }
}

void GLStreamOut_DetachBuffer(GLSurface* surface) {
    GLStreamOut_EndCurrent();
    for (const std::unique_ptr<GLContextRecord>& context : GLContextMux_GetAll()) {
        if (context) {
            // GLStreamOut_DrawAuto compares these pointers, and a later surface could get the same
            // address.
            std::ranges::replace(context->streamOut.lastTargets, surface, nullptr);
        }
    }
    Forget(surface);
}

// ---- Draws ------------------------------------------------------------------------------------

void GLStreamOut_Begin(GLContextRecord* context, const Shim3DDrawState& state, GLenum mode) {
    GLStreamOutContext& output = context->streamOut;
    const auto* const declaration = static_cast<const GLStreamOutput*>(state.streamOutput);
    // A running output goes on through further draws, so its bindings aren't made again.
    if (!declaration || declaration->slots == 0 || !vmGL_ARB_transform_feedback2.present ||
        !vmGL_ARB_transform_feedback3.present || output.isActive) {
        return;
    }
    // Nothing is bound and no query starts until each slot in use has passed, so an early return
    // leaves no half-made output.
    std::array<GLSurface*, kSVGADXStreamOutTargets> surfaces = {};
    std::array<uint32_t, kSVGADXStreamOutTargets> offsets = {};
    for (uint32_t slot = 0; slot < surfaces.size(); slot++) {
        if (declaration->bindings[slot] == GL_NO_BINDING) {
            continue;
        }
        GLSurface* const surface = GLManager_GetSurface(state.streamOutTargets[slot]);
        if (!surface || surface->buffer == 0) {
            return;  // without all its buffers the draw captures nothing
        }
        // Earlier output decides where this one begins, so it is counted first: offset 256 with
        // 480 bytes written gives 736.
        Collect(surface);
        offsets[slot] = surface->streamOut.offset + BytesWritten(surface);
        // A full buffer fails the first test, a sum that wrapped in 32 bits the second.
        if (offsets[slot] >= surface->Width() || offsets[slot] < surface->streamOut.offset) {
            return;
        }
        surfaces[slot] = surface;
    }
    if (output.object == 0) {
        _vmglGenTransformFeedbacks(1, &output.object);
    }
    _vmglBindTransformFeedback(GL_TRANSFORM_FEEDBACK, output.object);
    // The object's vertex count will be of the new output, so it no longer fits the old buffers.
    output.lastTargets = {};
    for (uint32_t slot = 0; slot < surfaces.size(); slot++) {
        if (GLSurface* const surface = surfaces[slot]) {
            _vmglBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, declaration->bindings[slot],
                                 surface->buffer, offsets[slot],
                                 (surface->Width() - offsets[slot]) & ~3U);
            output.targets[slot].surface = surface;
            output.targets[slot].query = GLQuery_Make(context, GL_QUERY_TYPE_STREAM_OUTPUT);
            GLQuery_Activate(output.targets[slot].query.get());
        }
    }
    output.declaration = declaration;
    output.mode = mode;
    output.isActive = true;
    // Begun last, as GL allows no change of the bound ranges while feedback is active.
    _vmglBeginTransformFeedback(mode);
}

void GLStreamOut_End(GLContextRecord* context) {
    GLStreamOutContext& output = context->streamOut;
    if (!output.isActive) {
        return;
    }
    output.isActive = false;
    _vmglEndTransformFeedback();
    for (uint32_t slot = 0; slot < output.targets.size(); slot++) {
        GLStreamOutContext::Target& target = output.targets[slot];
        if (target.surface) {
            GLQuery_Deactivate(target.query.get());
            target.surface->streamOutQuery = std::move(target.query);
            // Copied, because the declaration may be gone when the result is collected.
            target.surface->streamOutVertexSize = output.declaration->VertexSize(slot);
            target.surface->streamOutMode = output.mode;
            GLSurface_MarkMipWritten(target.surface, 0, 0, 1);
        }
        output.lastTargets[slot] = std::exchange(target.surface, nullptr);
    }
    _vmglBindTransformFeedback(GL_TRANSFORM_FEEDBACK, 0);
    output.declaration = nullptr;
}

void GLStreamOut_EndCurrent() {
    if (GLContextRecord* const context = GLContextMux_GetCurrent()) {
        GLStreamOut_End(context);
    }
}

uint32_t GLStreamOut_CountVertices(uint32_t sid) {
    GLSurface* const buffer = GLManager_GetSurface(sid);
    if (!buffer || !buffer->IsBuffer()) {
        return 0;
    }
    GLStreamOut_EndCurrent();
    Collect(buffer);
    return VerticesWritten(buffer);
}

void GLStreamOut_DrawAuto(GLContextRecord* context, const Shim3DDrawState& state, GLenum topology) {
    GLSurface* const buffer = GLManager_GetSurface(state.vertexBuffers[0].surfaceId);
    if (!buffer || !buffer->IsBuffer()) {
        return;
    }
    const GLStreamOutContext& output = context->streamOut;
    // After two outputs of 30 and 12 vertices the object knows only the 12. GLStreamOut_Begin has
    // then collected the 30, so a count of 0 shows that no earlier vertices are missing from the
    // object's number.
    const bool isLast = std::ranges::find(output.lastTargets, buffer) != output.lastTargets.end();
    // GL knows the number itself if this was its only stream output into the buffer.
    if (isLast && buffer->streamOutQuery && VerticesWritten(buffer) == 0 && !output.isActive &&
        !glManager.quirks.noDrawTransformFeedback) {
        _vmglDrawTransformFeedback(topology, output.object);
        return;
    }
    Collect(buffer);
    GLQuery_StartObjects(context);  // the look at the result has ended them
    _vmglDrawArrays(topology, 0, static_cast<GLsizei>(VerticesWritten(buffer)));
}

void GLStreamOut_DestroyContext(GLContextRecord* context) {
    // GL refuses to delete an object while its feedback is active.
    GLStreamOut_End(context);
    if (context->streamOut.object != 0) {
        _vmglDeleteTransformFeedbacks(1, &context->streamOut.object);
        context->streamOut.object = 0;
    }
}
