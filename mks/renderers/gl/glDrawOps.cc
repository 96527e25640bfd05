/*
 * Turns the guest's draws, clears and copies into GL calls. Most draws meet in DrawVertices, which
 * finds the indexes, takes the parts from GLDrawParts one by one, and for each has GLDrawSendState
 * send the state before the GL call, with GLDraw_AfterDraw behind it. A stippled strip that passes
 * IsPolyline is drawn whole by DrawPolyline instead, and DrawAuto can leave the count to the GPU.
 * Clears call GLDraw_Begin, bind a framebuffer, neutralise the state in PrepareClear and mark what
 * they wrote. Copies go through GLDraw_Begin, too, so that the guest's predicate can forbid them,
 * and then hand over to the surface code.
 */
#include "mks/renderers/gl/glDrawOps.h"

#include <algorithm>
#include <cstring>

#include "mks/renderers/gl/glDraw.h"
#include "mks/renderers/gl/glDrawParts.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/glStreamOut.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glRegionCopy.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

// ---- Polylines --------------------------------------------------------------------------------

GLStreamBuffer polylines;  // {number of vertices, 0} of each
// Zero until the first polyline is drawn, which makes the ring as well.
GLuint polylineArray = 0;

// A stippled strip that one geometry shader draws, so that its pattern goes on from segment to
// segment: positions only, without anything that differs between vertices.
bool IsPolyline(const Shim3DDrawState& state, uint32_t vertexCount, uint32_t startVertex) {
    // Three floats without a gap. As the stride must be the same, the bytes in the buffer can be
    // handed to glUniform3fv as they are.
    constexpr uint32_t kPositionBytes = 12;
    const Shim3DFixedState& fixed = state.fixed;
    const Shim3DElementLayout* const layout = state.elementLayout;
    const GLShaderObject* const vertex = GLManager_GetShader(state.shaders[VMGI_PROGRAM_VERTEX]);
    const GLShaderObject* const pixel = GLManager_GetShader(state.shaders[VMGI_PROGRAM_PIXEL]);
    const GLSurface* const buffer = GLManager_GetSurface(state.vertexBuffers[0].surfaceId);
    // All positions travel in one uniform array, hence the limit on vertexCount. Whatever the
    // replacement program can't do rules it out: wide lines, a geometry shader of the guest's own,
    // stream output, or any input besides the position.
    if (glManager.compatibilityProfile || GLMapTopology(state.topology) != GL_LINE_STRIP ||
        !fixed.linePattern.enable || fixed.linePattern.pattern == 0 || fixed.lineWidth > 1 ||
        vertexCount > glManager.lineStippleVertices || startVertex != 0 || !layout ||
        layout->count != 1 || layout->elements[0].format != SVGA3D_R32G32B32_FLOAT ||
        layout->elements[0].inputSlot != 0 || state.vertexBuffers[0].stride != kPositionBytes ||
        !vertex || !pixel || GLManager_GetShader(state.shaders[VMGI_PROGRAM_GEOMETRY]) || !buffer ||
        state.streamOutput) {
        return false;
    }
    // True when the position, in register 0, is the one entry of the signature. Asked of both ends
    // of the vertex shader, so that nothing else would have to reach the lines.
    const auto isPosition = [](const std::vector<GLSLSignatureEntry>& list) {
        return list.size() == 1 && list[0].reg == 0 && list[0].semantic == VMGI_SEMANTIC_POSITION;
    };
    // The range that DrawPolyline maps: with offset 120 and 10 vertices it ends at 120 + 10 * 12 =
    // 240, which a buffer of 240 bytes just holds.
    const uint64_t end = uint64_t{state.vertexBuffers[0].offset} + vertexCount * kPositionBytes;
    return isPosition(vertex->stage.signature.inputs) &&
           isPosition(vertex->stage.signature.outputs) && pixel->stage.signature.inputs.empty() &&
           end <= buffer->Width();
}

// Draws a single point. The positions come from the uniform "pos" and their number from attribute
// 0, so that the whole strip is made from that one point. The program must be current, as
// glUniform writes to the current one; GLDrawSendState has to come first.
void DrawPolyline(const GLShaderProgram& program, const Shim3DDrawState& state,
                  uint32_t vertexCount) {
    // Bytes. A record takes 8 of them, so that at most 512 fit.
    constexpr uint32_t kRingSize = 4096;
    GLSurface* const buffer = GLManager_GetSurface(state.vertexBuffers[0].surfaceId);
    if (polylineArray == 0) {
        _vmglGenVertexArrays(1, &polylineArray);
        if (!GLStreamBuffer_Init(&polylines, kRingSize)) {
            return;
        }
    }
    // In bytes, 12 for each vertex, within the range that IsPolyline compared with the buffer's
    // width.
    const uint32_t size = vertexCount * 3 * sizeof(float);
    const uint8_t* const positions =
        GLSurfaceBuffer_Map(buffer, MKS_MAP_READ, state.vertexBuffers[0].offset, size);
    if (!positions) {
        return;
    }
    // The count is in vectors, not floats: 5 vertices read 15 floats. GL copies them during the
    // call, so that the buffer can be unmapped right behind it.
    _vmglUniform3fv(_vmglGetUniformLocation(program.name, "pos"), static_cast<GLsizei>(vertexCount),
                    reinterpret_cast<const GLfloat*>(positions));
    GLSurfaceBuffer_Unmap(buffer);
    const std::array<float, 2> record = {static_cast<float>(vertexCount), 0};
    uint32_t offset = 0;
    if (GLStreamBuffer_Append(&polylines,
                              {reinterpret_cast<const uint8_t*>(record.data()), sizeof record},
                              &offset)) {
        // The array object comes first: the attribute's pointer and its enabling are kept in the
        // one that is bound, and the pointer takes its buffer from the current array buffer.
        GLState_BindVertexArray(polylineArray);
        GLState_BindArrayBuffer(polylines.buffer);
        // With a buffer bound, GL takes the pointer as a distance in bytes from the buffer's
        // beginning.
        _vmglVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, sizeof record,
                                 reinterpret_cast<const void*>(uintptr_t{offset}));
        _vmglEnableVertexAttribArray(0);
        _vmglDrawArrays(GL_POINTS, 0, 1);
    }
}

// ---- Vertices ---------------------------------------------------------------------------------

struct Vertices {
    bool isIndexed;
    bool isInstanced;
    uint32_t count;  // of vertices or indexes, for each instance
    // The first vertex, or the first index if the draw is indexed.
    uint32_t start;
    // GL adds it to each index. Stays 0 without indexes.
    int32_t baseVertex = 0;
    // Stays 1 for draws without instances, so that the loop over the parts needs no case of its
    // own for them.
    uint32_t instanceCount = 1;
    uint32_t startInstance = 0;
    // Found in DrawVertices; whatever the callers leave here is overwritten.
    bool hasBaseInstance = false;  // for GL
};

// How far the shader's vertex numbers are from zero. Without indexes GL counts from the first
// vertex, so that a draw that starts at 100 has a bias of 100. With indexes the base vertex counts
// just where the driver includes it. Cutting doesn't change the bias, as a later part begins at a
// higher vertex and its numbers go on.
int32_t GetVertexBias(const Vertices& vertices) {
    return !vertices.isIndexed                           ? static_cast<int32_t>(vertices.start)
           : glManager.quirks.vertexIDIncludesBaseVertex ? vertices.baseVertex
                                                         : 0;
}

// The casts rely on DrawVertices, which has refused draws whose start and count together exceed
// INT32_MAX.
void DrawArrays(GLenum mode, const Vertices& vertices, const GLDrawPart& part) {
    const auto first = static_cast<GLint>(vertices.start + part.firstVertex);
    const auto count = static_cast<GLsizei>(part.vertexCount);
    const auto instances = static_cast<GLsizei>(part.instanceCount);
    if (!vertices.isInstanced) {
        _vmglDrawArrays(mode, first, count);
    } else if (vertices.hasBaseInstance) {
        // The part's own firstInstance isn't added: it has gone to GLDrawSendState with the rest
        // of the call, in every part.
        _vmglDrawArraysInstancedBaseInstance(mode, first, count, instances, vertices.startInstance);
    } else {
        // GL counts from instance 0 here, so that startInstance takes effect through the state
        // that was sent.
        _vmglDrawArraysInstancedARB(mode, first, count, instances);
    }
}

// The offset is in bytes, into the element buffer that the caller has bound. It must be the right
// one already, as nothing is bound here.
void DrawElements(GLenum mode, const Vertices& vertices, const GLDrawPart& part, GLenum type,
                  uint64_t offset) {
    const auto* const place = reinterpret_cast<const void*>(offset);
    const auto count = static_cast<GLsizei>(part.vertexCount);
    const auto instances = static_cast<GLsizei>(part.instanceCount);
    const int32_t bias = vertices.baseVertex;
    if (!vertices.isInstanced) {
        _vmglDrawElementsBaseVertex(mode, count, type, place, bias);
    } else if (vertices.hasBaseInstance) {
        _vmglDrawElementsInstancedBaseVertexBaseInstance(mode, count, type, place, instances, bias,
                                                         vertices.startInstance);
    } else {
        _vmglDrawElementsInstancedBaseVertex(mode, count, type, place, instances, bias);
    }
}

// Picks where the indexes come from: a list written for a later part of a fan, none, zeros in
// place of a missing buffer, or the guest's buffer. All but the plain arrays bind an element
// buffer first.
void DrawPart(GLenum mode, const Vertices& vertices, const GLDrawPart& part,
              const GLIndexes* indexes) {
    // Each triangle of a fan needs the fan's first vertex, which a part from further on doesn't
    // contain. Such a part is drawn with a list of 32-bit indexes that begins with that vertex,
    // even if the guest's draw had no indexes.
    if (mode == GL_TRIANGLE_FAN && part.firstVertex != 0) {
        uint32_t offset = 0;
        // Indexed draws pass 0, since the offset of their indexes includes the start, and the base
        // vertex is still added by GL.
        if (GLDrawParts_BindFan(part, vertices.isIndexed ? 0 : vertices.start, indexes, &offset)) {
            DrawElements(mode, vertices, part, GL_UNSIGNED_INT, offset);
        }
    } else if (!indexes) {
        DrawArrays(mode, vertices, part);
    } else if (!indexes->buffer) {
        // Each index reads as zero, so that all parts can begin at offset 0. GLIndexes_Find has
        // limited the count to kGLZeroBytes, with one byte for each.
        GLState_BindElementBuffer(GLSurfaceBuffer_GetZeros());
        DrawElements(mode, vertices, part, indexes->type, 0);
    } else {
        GLState_BindElementBuffer(indexes->buffer->buffer);
        // In 64 bits: from offset 600, a part that begins at index 300 with 2 bytes each reads
        // from 1200.
        DrawElements(mode, vertices, part, indexes->type,
                     indexes->offset + uint64_t{part.firstVertex} * indexes->size);
    }
}

// Draws part by part until GLDrawParts has no more or its turn is over. `vertices` is a copy, as
// hasBaseInstance is filled in here.
void DrawVertices(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                  Vertices vertices) {
    const GLenum mode = GLMapTopology(state.topology);
    // The numbers of all vertices are numbers to GL.
    const uint64_t end = vertices.count + uint64_t{vertices.isIndexed ? 0 : vertices.start};
    // Beyond INT32_MAX the casts to GL's signed types would turn negative. A topology that GL
    // lacks draws nothing.
    if (end > INT32_MAX || vertices.instanceCount > INT32_MAX || mode == kGLNoTopology) {
        return;
    }
    // The cost follows from the state alone, so that it is kept until something in the state or
    // the context changes. The statics serve all contexts, which is why a new cid counts as a
    // change even with nothing dirty.
    static uint32_t lastCid = MKS_RENDER_NO_ID;
    static GLDrawCost cost;
    if ((dirty->groups | glManager.dirty.groups) != 0 || cid != lastCid) {
        lastCid = cid;
        cost = GLDrawCost_Get(state, mode);
    }
    // Settled once before the loop, so that all parts use the same kind of call.
    vertices.hasBaseInstance = GLDraw_HasBaseInstance(state, vertices.startInstance);
    GLIndexes indexes = {};
    if (vertices.isIndexed) {
        // Its count can be smaller than the one asked for, when the buffer ends early. The loop
        // goes by that count.
        indexes = GLIndexes_Find(state, vertices.start, vertices.count);
    }
    for (GLDrawParts parts(state, cost, mode, vertices.isIndexed ? indexes.count : vertices.count,
                           vertices.instanceCount, vertices.isIndexed ? &indexes : nullptr);
         parts.Next();) {
        const GLDrawPart& part = parts.Get();
        // Sent again for each part: firstInstance and firstPrimitive differ between parts, and a
        // band leaves scissors behind that have to be replaced.
        const GLShaderProgram* const program =
            GLDrawSendState(cid, state, dirty,
                            {.isIndexed = vertices.isIndexed,
                             .startInstance = vertices.startInstance,
                             .vertexBias = GetVertexBias(vertices),
                             .firstInstance = part.firstInstance,
                             .firstPrimitive = part.firstPrimitive});
        // Gives up the parts that are left, too. Nothing has marked the draw as unfinished, so
        // that it won't be taken up again.
        if (!program) {
            return;
        }
        // Must follow GLDrawSendState, which would otherwise put the guest's scissors over the
        // band's.
        if (cost.bands > 1) {
            GLDrawParts_CutToBand(state, cost, part.band);
        }
        {
            const GLCompilingScope scope(program->isLong);
            DrawPart(mode, vertices, part, vertices.isIndexed ? &indexes : nullptr);
        }
        GLDraw_AfterDraw();
    }
}

// ---- Clears -----------------------------------------------------------------------------------

GLTextureView* ToView(Shim3DView* view) { return static_cast<GLTextureView*>(view); }

// GL's clears obey the scissor, the write masks and rasterizer discard, so that the guest's
// settings for draws would limit them or stop them altogether. The caller binds the framebuffer;
// GLDraw_Clear turns the scissor on again for its rectangles.
void PrepareClear(const GLColorMask& mask) {
    GLManager_MarkDisturbed();
    GLState_Set(GLSwitch::RasterizerDiscard, false);
    GLState_Set(GLSwitch::FramebufferSRGB, false);  // colours are encoded here
    GLState_Set(GLSwitch::ScissorTest, false);
    GLState_SetColorMask(mask);
    GLState_SetDepthWrite(true);
    _vmglStencilMask(UINT32_MAX);
    // GLDraw_Clear overwrites rectangle 0, so at least that one must be sent again. A greater
    // count that is already waiting, such as the one from GLDrawParts_CutToBand, is kept.
    glManager.dirty.scissorCount = std::max<uint8_t>(glManager.dirty.scissorCount, 1);
    glManager.dirty.groups |= SHIM3D_DIRTY_SCISSOR_RECTS;
}

// The bound draw buffer, in the view's format.
void ClearColor(GLint buffer, const GLTextureView& view, std::array<float, 4> color) {
    const GLFormatInfo& format = view.gl;
    // Integer targets need the iv and uiv calls: clearing them with floats is undefined in GL.
    if (format.IsInteger()) {
        std::array<GLint, 4> values = {};
        for (size_t i = 0; i < values.size(); i++) {
            // A channel that the format lacks has 0 bits; the conversions get at least 1.
            const uint32_t bits = std::max<uint32_t>(format.channelBits[i], 1);
            // A substituted view keeps normalized values in integer channels, so that the colour
            // is scaled to the channel's range. Other integer formats take the number itself.
            values[i] = view.isSubstituted ? GLManagerUtil_FloatToSnorm(bits, color[i])
                        : format.IsSigned()
                            ? GLManagerUtil_FloatToSInt(bits, color[i])
                            : static_cast<GLint>(GLManagerUtil_FloatToUInt(bits, color[i]));
        }
        if (format.IsSigned()) {
            _vmglClearBufferiv(GL_COLOR, buffer, values.data());
        } else {
            std::array<GLuint, 4> unsignedValues;
            // Keeps the bits: 0xFFFFFFFF was held as -1 in the signed array and is 0xFFFFFFFF
            // again here.
            memcpy(unsignedValues.data(), values.data(), sizeof values);
            _vmglClearBufferuiv(GL_COLOR, buffer, unsignedValues.data());
        }
        return;
    }
    // PrepareClear has turned GL's own encoding off, so that the value is stored as it is given. A
    // linear 0.5 becomes about 0.735, or 188 of 255. Alpha isn't encoded, hence three components.
    if (format.internalFormat == GL_SRGB8_ALPHA8 &&
        (GLFormat_IsSRGB(view.format) || view.decodesSRGB)) {
        std::transform(color.begin(), color.begin() + 3, color.begin(), GLManagerUtil_LinearToSRGB);
    } else if (format.pixelType == GL_HALF_FLOAT) {
        // Values beyond 65504, the largest finite half float, would otherwise become infinite.
        std::ranges::transform(color, color.begin(), GLManagerUtil_ClampToHalfRange);
    }
    switch (view.format) {  // where alpha is kept
        case SVGA3D_ALPHA8:
        case SVGA3D_A8_UNORM:
            // These formats have one channel, which is red to GL: a clear to {0, 0, 0, 1} has to
            // write 1 there.
            color[0] = color[3];
            break;
        case SVGA3D_LUMINANCE4_ALPHA4:
        // Luminance is in red already, and alpha goes to the second channel.
        case SVGA3D_LUMINANCE8_ALPHA8:
            color[1] = color[3];
            break;
        default:
            break;
    }
    // Such views hold red and blue in each other's place: {1, 0, 0, 1} is sent as {0, 0, 1, 1}.
    if (GLTextureView_NeedsOutputConversion(view)) {
        std::swap(color[0], color[2]);
    }
    _vmglClearBufferfv(GL_COLOR, buffer, color.data());
}

// Expects flags that have been through LimitToView. Without either bit it does nothing, so that
// callers needn't ask.
void ClearDepth(uint32_t flags, float depth, uint32_t stencil) {
    const bool clearsDepth = (flags & SHIM3D_CLEAR_DEPTH) != 0;
    const bool clearsStencil = (flags & SHIM3D_CLEAR_STENCIL) != 0;
    // Stencil has eight bits here: 0x1FF clears to 0xFF.
    const auto value = static_cast<GLint>(stencil & 0xFF);
    if (clearsDepth && clearsStencil) {
        _vmglClearBufferfi(GL_DEPTH_STENCIL, 0, depth, value);
    } else if (clearsDepth) {
        _vmglClearBufferfv(GL_DEPTH, 0, &depth);
    } else if (clearsStencil) {
        _vmglClearBufferiv(GL_STENCIL, 0, &value);
    }
}

// The parts of the request that the view has.
uint32_t LimitToView(uint32_t flags, const GLTextureView* depth) {
    return !depth ? 0 : depth->gl.HasStencil() ? flags : flags & ~SHIM3D_CLEAR_STENCIL;
}

// Both ends of a copy; true when both surfaces exist.
struct Images {
    GLSurfaceImage src;
    GLSurfaceImage dst;
    explicit operator bool() const { return src.surface && dst.surface; }
};

}  // namespace

// GL ignores the name 0, so that the array needn't have been made. With the name back at 0, the
// next polyline makes array and ring anew.
void GLDraw_ExitPolylines() {
    GLStreamBuffer_Destroy(&polylines);
    _vmglDeleteVertexArrays(1, &polylineArray);
    polylineArray = 0;
}

// ---- Draws ------------------------------------------------------------------------------------

void GLDraw_Draw(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                 uint32_t vertexCount, uint32_t startVertex) {
    if (!IsPolyline(state, vertexCount, startVertex)) {
        return DrawVertices(
            cid, state, dirty,
            {.isIndexed = false, .isInstanced = false, .count = vertexCount, .start = startVertex});
    }
    // GLDrawParts::Next clears this for other draws, but isn't called for a polyline.
    if (mksRenderOps.drawProgress) {
        mksRenderOps.drawProgress->isUnfinished = false;  // it is drawn at once
    }
    if (const GLShaderProgram* const program =
            GLDrawSendState(cid, state, dirty, {.isPolyline = true})) {
        DrawPolyline(*program, state, vertexCount);
        GLDraw_AfterDraw();
        // Elsewhere GLDrawParts::Advance counts the pixels. Without this, polylines would pile up
        // in the driver without a wait. The number of vertices stands for that of the segments,
        // which is one less.
        GLDrawCost_Count(GLDrawCost_Get(state, GL_LINE_STRIP), vertexCount);
    }
}

void GLDraw_DrawIndexed(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                        uint32_t indexCount, uint32_t startIndex, int32_t baseVertex) {
    DrawVertices(cid, state, dirty,
                 {.isIndexed = true,
                  .isInstanced = false,
                  .count = indexCount,
                  .start = startIndex,
                  .baseVertex = baseVertex});
}

// A count of zero passes through as it is, and ends as one empty part.
void GLDraw_DrawInstanced(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                          uint32_t verticesPerInstance, uint32_t instanceCount,
                          uint32_t startVertex, uint32_t startInstance) {
    DrawVertices(cid, state, dirty,
                 {.isIndexed = false,
                  .isInstanced = true,
                  .count = verticesPerInstance,
                  .start = startVertex,
                  .instanceCount = instanceCount,
                  .startInstance = startInstance});
}

void GLDraw_DrawIndexedInstanced(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                 uint32_t indicesPerInstance, uint32_t instanceCount,
                                 uint32_t startIndex, int32_t baseVertex, uint32_t startInstance) {
    DrawVertices(cid, state, dirty,
                 {.isIndexed = true,
                  .isInstanced = true,
                  .count = indicesPerInstance,
                  .start = startIndex,
                  .baseVertex = baseVertex,
                  .instanceCount = instanceCount,
                  .startInstance = startInstance});
}

void GLDraw_DrawAuto(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty) {
    const GLenum mode = GLMapTopology(state.topology);
    // A GPU has all that fits into a buffer drawn soon, and knows the number by itself.
    if (glManager.drawsWithProcessor) {
        // With the count in hand, the draw can be cut into parts like any other, which matters
        // where the processor draws.
        return DrawVertices(cid, state, dirty,
                            {.isIndexed = false,
                             .isInstanced = false,
                             .count = GLStreamOut_CountVertices(state.vertexBuffers[0].surfaceId),
                             .start = 0});
    }
    // The defaults fit: no indexes, no bias, and a single part that begins at zero.
    if (mode != kGLNoTopology && GLDrawSendState(cid, state, dirty, {})) {
        GLStreamOut_DrawAuto(GLContextMux_GetCurrent(), state, mode);
        GLDraw_AfterDraw();
    }
}

// ---- Clears -----------------------------------------------------------------------------------

void GLDraw_Clear(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty, uint32_t flags,
                  const std::array<float, 4>& color, uint32_t stencil, float depth,
                  std::span<const MKSRenderRect> rects) {
    // A colour clear needs all eight targets. One of depth alone needs none, so that small colour
    // targets can be left out and don't limit the area that is cleared.
    const uint8_t written = flags & SHIM3D_CLEAR_COLOR ? 0xFF : 0;
    if (!GLDraw_Begin(cid, state, dirty, GLPredicateUse::Draw) ||
        !GLDraw_BindTargets(state, written)) {
        return;
    }
    PrepareClear(kGLWriteAll);
    // Kept apart from `flags`: without a depth view it is 0, while the loop below still needs the
    // colour bit.
    const uint32_t depthFlags = LimitToView(flags, ToView(state.depthStencilView));
    constexpr MKSRenderRect kWhole = {0, 0, INT32_MAX, INT32_MAX};
    // Must come behind PrepareClear, which turns the scissor off.
    GLState_Set(GLSwitch::ScissorTest, true);
    for (const MKSRenderRect& rect : rects.empty() ? std::span(&kWhole, 1) : rects) {
        // The guest's values are unsigned. From 0x80000000 on they would be negative to GL, which
        // refuses negative sizes.
        const auto at = [](uint32_t value) {
            return static_cast<GLint>(std::min<uint32_t>(value, INT32_MAX));
        };
        if (vmGL_ARB_viewport_array.present) {
            _vmglScissorIndexed(0, at(rect.x), at(rect.y), at(rect.width), at(rect.height));
        } else {
            _vmglScissor(at(rect.x), at(rect.y), at(rect.width), at(rect.height));
        }
        for (uint32_t i = 0; (flags & SHIM3D_CLEAR_COLOR) && i < kGLDrawBuffers; i++) {
            // The slot of the view is also the number of the draw buffer. Empty slots are passed
            // over.
            if (const GLTextureView* const view = ToView(state.renderTargetViews[i])) {
                ClearColor(static_cast<GLint>(i), *view, color);
            }
        }
        ClearDepth(depthFlags, depth, stencil);
    }
    GLState_Set(GLSwitch::ScissorTest, false);
    GLFBO_MarkDrawWritten();
}

void GLDraw_ClearRenderTargetView(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                  Shim3DView* target, const std::array<float, 4>& color) {
    GLTextureView* const view = ToView(target);
    // The order matters: GLDraw_Begin makes the context current before a framebuffer is bound in
    // it.
    if (view && GLDraw_Begin(cid, state, dirty, GLPredicateUse::Draw) &&
        GLFBO_BindView(view, GL_DRAW_FRAMEBUFFER)) {
        PrepareClear(kGLWriteAll);
        // The view is alone in its framebuffer, so that it is buffer 0 whatever slot the guest has
        // it in.
        ClearColor(0, *view, color);
        GLFBO_MarkDrawWritten();
    }
}

void GLDraw_ClearDepthStencilView(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                                  Shim3DView* target, uint16_t flags, uint16_t stencil,
                                  float depth) {
    GLTextureView* const view = ToView(target);
    if (view && GLDraw_Begin(cid, state, dirty, GLPredicateUse::Draw) &&
        GLFBO_BindView(view, GL_DRAW_FRAMEBUFFER)) {
        PrepareClear(kGLWriteAll);
        // Takes the stencil bit away when the view's format has no stencil.
        ClearDepth(LimitToView(flags, view), depth, stencil);
        GLFBO_MarkDrawWritten();
    }
}

// ---- Copies -----------------------------------------------------------------------------------

void GLDraw_PredCopyRegion(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                           const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderCopyBox& box) {
    const Images images = {GLSurface_GetImage(src), GLSurface_GetImage(dst)};
    // GLDraw_Begin stands first, so that the context takes over its changes even if an image is
    // missing.
    if (GLDraw_Begin(cid, state, dirty, GLPredicateUse::Copy) && images) {
        GLSurface_CopyRegion(images.src, images.dst, box);
    }
}

void GLDraw_PredCopy(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                     uint32_t src, uint32_t dst) {
    GLSurface* const from = GLManager_GetSurface(src);
    GLSurface* const to = GLManager_GetSurface(dst);
    if (GLDraw_Begin(cid, state, dirty, GLPredicateUse::Copy) && from && to) {
        GLSurface_CopySurface(from, to);
    }
}

void GLDraw_PredConvertRegion(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                              const MKSRenderImageId& src, const MKSRenderImageId& dst,
                              const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    // The copy box has the destination's origin, the size and the source's origin, in this order.
    // The size is srcBox's: 64x64 from (0, 0) to (16, 0) gives {16, 0, 0, 64, 64, 1, 0, 0, 0}.
    GLDraw_PredCopyRegion(cid, state, dirty, src, dst,
                          {dstBox.x, dstBox.y, dstBox.z, srcBox.width, srcBox.height, srcBox.depth,
                           srcBox.x, srcBox.y, srcBox.z});
}

void GLDraw_PredConvert(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                        uint32_t src, uint32_t dst) {
    GLDraw_PredCopy(cid, state, dirty, src, dst);
}

void GLDraw_PredResolveCopy(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                            const MKSRenderImageId& src, const MKSRenderImageId& dst,
                            uint32_t format) {
    const Images images = {GLSurface_GetImage(src), GLSurface_GetImage(dst)};
    if (GLDraw_Begin(cid, state, dirty, GLPredicateUse::Copy) && images) {
        GLSurface_Resolve(images.src, images.dst, format);
    }
}

void GLDraw_GenMips(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                    Shim3DView* view, uint32_t filter) {
    if (GLDraw_Begin(cid, state, dirty, GLPredicateUse::Copy) && view) {
        GLTextureView_GenerateMips(ToView(view), filter);
    }
}

void GLDraw_PredTransferFromBuffer(uint32_t cid, const Shim3DDrawState& state,
                                   Shim3DDirtySet* dirty, uint32_t src, uint32_t srcOffset,
                                   uint32_t srcPitch, uint32_t srcSlicePitch,
                                   const MKSRenderImageId& dst, const MKSRenderBox& dstBox) {
    GLSurface* const buffer = GLManager_GetSurface(src);
    const GLSurfaceImage image = GLSurface_GetImage(dst);
    // The source must be a surface and the destination an image that exists; otherwise nothing is
    // copied.
    if (GLDraw_Begin(cid, state, dirty, GLPredicateUse::Copy) && buffer && image.surface) {
        GLSurfaceBuffer_CopyToTexture(buffer, srcOffset, srcPitch, srcSlicePitch, image, dstBox);
    }
}
