/*
 * Cuts draws into parts that the driver gets through in a short time, and limits the pixels that
 * wait to be filled. GLDrawCost_Get estimates from the state what a primitive may cost, and
 * GLDrawParts::Next walks through the bands, the vertices and the instances by that estimate and
 * by the time that parts take. Behind each part GLDrawCost_Count adds its pixels to `drawn`, and
 * waits for a fence when too many have gathered. A draw that has used up its turn leaves its place
 * in the progress record, from which a later call goes on. Pixel shaders with loops are waited for
 * more often, and ended through mapped memory if they take too long. GLDrawParts_Init has to run
 * first, as it resets `drawn`.
 */
#include "mks/renderers/gl/glDrawParts.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/surfaces/glLogicOps.h"
#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

using std::chrono::milliseconds;

// Vertices of a part. Of those whose shaders have loops, each may take a millisecond.
constexpr uint32_t kMostWithGPU = 1 << 22;
// Also as far as GLDrawParts::Adapt lets parts grow.
constexpr uint32_t kMostWithProcessor = 1 << 16;
// At a millisecond for each vertex, such a part takes 64 ms.
constexpr uint32_t kFewest = 64;
// Strips with adjacent vertices can't be cut. No more of them is drawn.
constexpr uint32_t kMostUncut = 1 << 20;

// Parts grow and shrink by the time that the driver takes, and callers get their turn after some.
constexpr milliseconds kShortPart(4);
// Between the two limits the size of the parts stays as it is.
constexpr milliseconds kLongPart(40);
// Counted from the draw's first part, and looked at between parts, so that a slow part can exceed
// it.
constexpr milliseconds kTurn(50);

// Pixels that the driver may have to fill before it gets more: about a second's work. Twice as many
// can wait, so that it always has some. Most primitives fill far less than they may. As each wait
// costs a scene with many of them several milliseconds, more can wait while the driver is fast.
// With loops in their shader, a few thousand may wait.
constexpr uint64_t kMostPixels = uint64_t{1} << 33;
// 2^36, reached from 2^33 by doubling three times.
constexpr uint64_t kMostPixelsIfFast = 8 * kMostPixels;
constexpr milliseconds kFast(100);
// A wait between kFast and kSlow leaves the limit alone.
constexpr milliseconds kSlow(500);
constexpr uint64_t kMostLoopedPixels = 1 << 12;
// A guest that had its loops ended has less time for the next ones, for a minute.
constexpr uint32_t kLessTime = 10;
constexpr std::chrono::seconds kWithLessTime(60);

// What the driver may still have to do, for all contexts together. The pixels are estimates from
// above, and are set back by waiting rather than by measuring.
struct Drawn {
    uint64_t pixels = 0;                             // that may not have been filled yet
    uint64_t mostPixels = kMostPixels;               // from there to kMostPixelsIfFast
    uint64_t loopedPixels = 0;                       // of shaders with loops
    uint64_t fence = 0;                              // behind the pixels before these
    std::chrono::steady_clock::time_point lastStop;  // or the beginning
    // Tells shaders to end.
    GLuint stopBuffer = 0;
    GLuint stopTexture = 0;
    // Null when shaders can't be ended. HasPixelLoops is false then, which keeps SetStop from
    // being reached.
    volatile uint32_t* stop = nullptr;
    GLStreamBuffer fans;
};
Drawn drawn;

const GLShaderObject* GetShader(const Shim3DDrawState& state, VMGIProgramKind kind) {
    return GLManager_GetShader(state.shaders[kind]);
}

// ---- Primitives -------------------------------------------------------------------------------

struct Pattern {
    uint32_t step;     // vertices between two places where a draw can be cut; 0 for none
    uint32_t overlap;  // vertices behind the cut that the part before it needs, too
    uint32_t verticesPerPrimitive;
};
// How each topology can be cut. A triangle strip cut at 100 draws vertices 0 to 101, which are
// triangles 0 to 99, and the next part begins at vertex 100 with triangle 100. Its step of 2 keeps
// the cut at an even vertex, or all triangles behind it would be wound the wrong way.
Pattern GetPattern(GLenum mode) {
    switch (mode) {
        case GL_LINES:
            return {2, 0, 2};
        case GL_LINE_STRIP:
            return {1, 1, 1};
        case GL_TRIANGLES:
            return {3, 0, 3};
        case GL_TRIANGLE_STRIP:
            return {2, 2, 1};  // every other triangle is wound the other way
        case GL_TRIANGLE_FAN:
            // In a later part, GLDrawParts_BindFan puts the fan's first vertex in the place of the
            // first of the two.
            return {1, 2, 1};
        case GL_LINES_ADJACENCY:
            return {4, 0, 4};
        case GL_LINE_STRIP_ADJACENCY:
            return {1, 3, 1};
        case GL_TRIANGLES_ADJACENCY:
            return {6, 0, 6};
        case GL_TRIANGLE_STRIP_ADJACENCY:
            // With a step of 0, ChooseVertices takes all that is left at once.
            return {0, 0, 2};
        default:
            return {1, 0, 1};
    }
}

// Takes 1, 2 or 4 bytes at any alignment. They land in the low end of a zeroed value, as on
// little-endian processors.
uint32_t ReadIndex(const uint8_t* indexes, uint32_t size, uint32_t number) {
    uint32_t value = 0;
    memcpy(&value, indexes + size_t{number} * size, size);
    return value;
}

// Indexes can end a strip, and the next one begins behind them.
struct Strip {
    uint32_t vertexCount;  // up to where it can be cut: less than was asked for, or the same
    uint32_t primitiveCount;
};
// Moves a cut so that it is a whole number of steps behind the last restart, and counts the
// primitives before it. Wanted are 100 vertices of a triangle strip, with a restart at index 40:
// the last strip begins at 41, (100 - 41) % 2 is 1, and the cut moves to 99. Before it are 38
// triangles of the first strip and 58 of the second, 96 in all.
Strip CutStrip(const GLIndexes& indexes, uint32_t restart, uint32_t first, uint32_t vertexCount,
               const Pattern& pattern) {
    // Also the answer when the buffer can't be mapped: it is cut as if there were no restarts.
    Strip strip = {vertexCount, vertexCount};
    // The overlap is read as well, as it completes primitives of this part, but not beyond the
    // last index.
    const uint32_t end = std::min(indexes.count - first, vertexCount + pattern.overlap);
    const uint8_t* const words = GLSurfaceBuffer_Map(
        indexes.buffer, MKS_MAP_READ,
        static_cast<uint32_t>(indexes.offset + uint64_t{first} * indexes.size), end * indexes.size);
    if (!words) {
        return strip;
    }
    uint32_t begin = 0;  // of the last strip
    for (uint32_t i = 0; i < vertexCount && i < end; i++) {
        begin = ReadIndex(words, indexes.size, i) == restart ? i + 1 : begin;
    }
    // At most step - 1 vertices go. The caller asks for at least one step, so that the part can't
    // become empty and the draw gets on.
    strip.vertexCount -= (vertexCount - begin) % pattern.step;
    strip.primitiveCount = 0;
    uint32_t length = 0;
    for (uint32_t i = 0; i < end && i < strip.vertexCount + pattern.overlap; i++) {
        length = ReadIndex(words, indexes.size, i) == restart ? 0 : length + 1;
        // An index completes a primitive once its strip is longer than the overlap: from the third
        // on in a triangle strip.
        strip.primitiveCount += length > pattern.overlap;
    }
    GLSurfaceBuffer_Unmap(indexes.buffer);
    return strip;
}

// ---- What a draw may cost ---------------------------------------------------------------------

uint32_t GetMostVertices(const Shim3DDrawState& state) {
    if (!glManager.drawsWithProcessor) {
        return kMostWithGPU;
    }
    const GLShaderObject* const vertex = GetShader(state, VMGI_PROGRAM_VERTEX);
    const GLShaderObject* const geometry = GetShader(state, VMGI_PROGRAM_GEOMETRY);
    if ((vertex && vertex->stage.hasLoops) || (geometry && geometry->stage.hasLoops)) {
        return kFewest;
    }
    // Each primitive can become maxVertices vertices, so that fewer go in: with 256 it is 65536 /
    // 256 = 256. From 1024 on it stays at 64.
    return geometry
               ? std::max(kMostWithProcessor / std::max(geometry->stage.maxVertices, 1U), kFewest)
               : kMostWithProcessor;
}

// How many plain pixels one takes the time of. Few shaders are so long that it matters: those of a
// usual length count as plain, as each wait has its price, too.
uint64_t GetWeight(const GLShaderVMGIStage& stage) {
    constexpr uint64_t kSampleBytes = 1400;  // that take as long
    constexpr uint64_t kUsualBytes = 4096;
    // The division rounds down: 10000 bytes and 5 samples make 17000 / 4096 = 4, and a weight of
    // 16. Below 8192 the weight is 1.
    const uint64_t length = (stage.body.size() + stage.numSamples * kSampleBytes) / kUsualBytes;
    return std::max<uint64_t>(length * length, 1);
}

// The most pixels that one primitive may fill, over all samples and colour targets, in units of
// plain pixels. Nothing is known of the real primitives, so that each counts as if it covered the
// whole viewport.
uint64_t GetPixels(const Shim3DDrawState& state, GLenum mode) {
    uint64_t most = 0;
    const auto add = [&](Shim3DView* target) {
        const auto* const view = static_cast<const GLTextureView*>(target);
        if (!view) {
            return;
        }
        const Svga3dExtent extent = GLSurface_MipExtent(*view->surface, view->firstMip);
        // A line can't cover an area. It counts as a path along both sides, 16 pixels wide:
        // 1920x1080 gives 3000 * 16 = 48000, where a triangle has 2073600.
        const bool isLine = mode == GL_LINES || mode == GL_LINE_STRIP ||
                            mode == GL_LINES_ADJACENCY || mode == GL_LINE_STRIP_ADJACENCY;
        constexpr uint64_t kLineWidth = 16;
        const SVGADXViewport& viewport = state.viewports[0];
        // The viewport counts when it is smaller than the target. Sizes below 1 and NaN fail the
        // comparison and give the whole target.
        const auto limit = [](float size, uint32_t whole) {
            return size >= 1 && size < static_cast<float>(whole) ? static_cast<uint64_t>(size)
                                                                 : uint64_t{whole};
        };
        const uint64_t width = limit(viewport.width, extent.width);
        const uint64_t height = limit(viewport.height, extent.height);
        most += (isLine ? (width + height) * kLineWidth : width * height) *
                std::max(view->surface->samples, 1U);
    };
    std::ranges::for_each(state.renderTargetViews, add);
    // Depth alone counts just when there is no colour target; with one, the same pixels would be
    // counted twice.
    if (most == 0) {
        add(state.depthStencilView);
    }
    if (const GLShaderObject* const pixel = GetShader(state, VMGI_PROGRAM_PIXEL)) {
        most *= GetWeight(pixel->stage);
    }
    const GLShaderObject* const geometry = GetShader(state, VMGI_PROGRAM_GEOMETRY);
    // Out of n vertices come n - 2 triangles.
    return geometry ? most * (std::max(geometry->stage.maxVertices, 3U) - 2) : most;
}

// The tallest target decides, so that the bands reach the last row of each. It is at least 1,
// since the number of bands is limited by it and later divides.
uint32_t GetHeight(const Shim3DDrawState& state) {
    uint32_t height = 1;
    const auto add = [&](Shim3DView* target) {
        if (const auto* const view = static_cast<const GLTextureView*>(target)) {
            height = std::max(height, GLSurface_MipExtent(*view->surface, view->firstMip).height);
        }
    };
    std::ranges::for_each(state.renderTargetViews, add);
    add(state.depthStencilView);
    return height;
}

bool HasPixelLoops(const Shim3DDrawState& state) {
    const GLShaderObject* const pixel = GetShader(state, VMGI_PROGRAM_PIXEL);
    return drawn.stop && pixel && pixel->stage.hasLoops;
}

// Until the driver has filled what was sent before the last call.
void WaitForPixels() {
    // The new fence goes behind all that was sent, but the wait is for the older one. A first call
    // sets A and doesn't wait; a second sets B and waits for A, while the driver still works on
    // what lies between them.
    const uint64_t before = std::exchange(drawn.fence, GLManagerUtil_FenceCreate());
    if (before != 0) {
        const auto begin = std::chrono::steady_clock::now();
        GLManagerUtil_FenceWait(before);
        const auto time = std::chrono::steady_clock::now() - begin;
        if (time < kFast) {
            drawn.mostPixels = std::min(drawn.mostPixels * 2, kMostPixelsIfFast);
        } else if (time > kSlow) {
            drawn.mostPixels = kMostPixels;
        }
    }
    // What lies before the new fence may be unfinished, and is waited for next time.
    drawn.pixels = 0;
}

void SetStop(uint32_t value) {
    drawn.stop[0] = value;
    drawn.stop[1] = value;
}

// Until it has filled everything, or left the loops.
void WaitForLoops() {
    // Leaves a new fence behind everything, loops included, which is the one watched from here on.
    WaitForPixels();
    const auto now = std::chrono::steady_clock::now();
    const bool hasLess = now - drawn.lastStop < kWithLessTime;
    // Ten seconds, or one if shaders were ended within the last minute.
    const auto longest = hasLess ? glLongestLoops / kLessTime : glLongestLoops;
    // The flush bit makes sure that the fence reaches the driver; without it the wait could run
    // out for nothing. The count is in nanoseconds, as GL wants it.
    const GLenum result = _vmglClientWaitSync(reinterpret_cast<GLsync>(drawn.fence),
                                              GL_SYNC_FLUSH_COMMANDS_BIT, longest.count());
    if (result == GL_TIMEOUT_EXPIRED) {
        // Taken before the wait, so that the minute runs from there.
        drawn.lastStop = now;
        static uint32_t counter = 0;
        LogThrottled(&counter, "GLDraw: A pixel shader takes too long, and is ended.\n");
        SetStop(1);
    }
    // The words may go back to 0 only when the fence has been passed, or loops that are still
    // running would miss the order to end. With the fence at 0, the next WaitForPixels has nothing
    // to wait for.
    GLManagerUtil_FenceWait(std::exchange(drawn.fence, 0));
    SetStop(0);
    drawn.loopedPixels = 0;
}

}  // namespace

std::chrono::nanoseconds glLongestLoops = std::chrono::seconds(10);

// Valid while the state stays the same. Where the GPU draws, pixels are 0, which turns off the
// waits and all cutting by pixels.
GLDrawCost GLDrawCost_Get(const Shim3DDrawState& state, GLenum mode) {
    constexpr uint64_t kMostBands = 256;
    GLDrawCost cost = {.mostVertices = GetMostVertices(state),
                       .pixels = glManager.drawsWithProcessor ? GetPixels(state, mode) : 0,
                       .hasPixelLoops = HasPixelLoops(state)};
    // Vertices are written to buffers once.
    if (cost.pixels > kMostPixels && !state.streamOutput) {
        cost.height = GetHeight(state);
        // 2^35 pixels give 4 + 1 = 5 bands. No more than there are rows, so that each band has at
        // least one.
        cost.bands = static_cast<uint32_t>(
            std::min({cost.pixels / kMostPixels + 1, kMostBands, uint64_t{cost.height}}));
        // From here on the cost of one primitive in one band, as each band is counted by itself.
        cost.pixels /= cost.bands;
    }
    return cost;
}

// Called behind the GL calls, as the fences must follow the work they stand for. Loops are asked
// about first, since WaitForLoops also waits for the plain pixels.
void GLDrawCost_Count(const GLDrawCost& cost, uint64_t primitives) {
    drawn.pixels += primitives * cost.pixels;
    drawn.loopedPixels += cost.hasPixelLoops ? primitives * cost.pixels : 0;
    if (drawn.loopedPixels >= kMostLoopedPixels) {
        WaitForLoops();
    } else if (drawn.pixels >= drawn.mostPixels) {
        WaitForPixels();
    }
}

// Limits a draw to the rows of one band, within the guest's own scissors. It starts from the
// guest's rectangles rather than GL's, so that bands don't narrow each other.
void GLDrawParts_CutToBand(const Shim3DDrawState& state, const GLDrawCost& cost, uint32_t band) {
    const auto edge = [&](uint32_t number) {
        // Neighbours share an edge, so that no row is missed or drawn twice: 1000 rows in 3 bands
        // have edges at 0, 333, 666 and 1000.
        return static_cast<int32_t>(uint64_t{cost.height} * number / cost.bands);
    };
    const bool isCut = state.fixed.scissorEnable != 0;
    GLState_Set(GLSwitch::ScissorTest, true);
    for (uint32_t i = 0; i < std::min<uint32_t>(glManager.maxViewports, kSVGADXViewports); i++) {
        const SVGADXScissorRect& rect = state.scissorRects[i];
        const int32_t left = isCut ? std::max(rect.left, 0) : 0;
        // Not left of `left`, as GL refuses a negative width.
        const int32_t right = isCut ? std::max(rect.right, left) : INT32_MAX;
        const int32_t top = std::max(edge(band), isCut ? rect.top : 0);
        const int32_t bottom = std::min(edge(band + 1), isCut ? rect.bottom : INT32_MAX);
        // Zero when the band lies outside the guest's rectangle, and then it draws nothing.
        const GLsizei height = std::max(bottom - top, 0);
        if (vmGL_ARB_viewport_array.present) {
            _vmglScissorIndexed(i, left, top, right - left, height);
        } else if (i == 0) {
            _vmglScissor(left, top, right - left, height);
        }
    }
    // The next GLDrawSendState has to put back the guest's rectangles, and its scissor switch,
    // which is in the fixed state.
    glManager.dirty.scissorCount = kSVGADXViewports;
    glManager.dirty.groups |= SHIM3D_DIRTY_SCISSOR_RECTS | SHIM3D_DIRTY_FIXED_STATE;
    glManager.dirty.fixedState = SHIM3D_ALL_FIXED_ITEMS;
}

// ---- Indexes ----------------------------------------------------------------------------------

GLIndexes GLIndexes_Find(const Shim3DDrawState& state, uint32_t startIndex, uint32_t indexCount) {
    const SVGADXIndexBuffer& binding = state.indexBuffer;
    GLSurface* const buffer = GLManager_GetSurface(binding.surfaceId);
    if (!buffer || buffer->buffer == 0) {
        // Without a buffer all indexes are zero. One byte for each lets the most of them fit into
        // the buffer of zeros.
        return {nullptr, GL_UNSIGNED_BYTE, 1, 0, std::min(indexCount, kGLZeroBytes)};
    }
    const GLenum type = binding.indexSize == 2   ? GL_UNSIGNED_SHORT
                        : binding.indexSize == 4 ? GL_UNSIGNED_INT
                                                 : GL_UNSIGNED_BYTE;
    const uint32_t size = type == GL_UNSIGNED_BYTE ? 1 : binding.indexSize;
    const uint64_t offset = binding.offset + uint64_t{startIndex} * size;
    // Whole indexes up to the buffer's end. With 1000 bytes, a binding at 400, start 100 and 2
    // bytes each, the offset is 600 and 200 are left. A start behind the end gives an empty draw.
    const uint64_t available = offset < buffer->Width() ? (buffer->Width() - offset) / size : 0;
    return {buffer, type, size, offset,
            static_cast<uint32_t>(std::min<uint64_t>(indexCount, available))};
}

// Writes the indexes of a fan's later part into a ring and binds it; `offset` is where they begin,
// in bytes. False when the guest's indexes can't be read or the ring can't take the list, and the
// caller then skips the part.
bool GLDrawParts_BindFan(const GLDrawPart& part, uint32_t startVertex, const GLIndexes* indexes,
                         uint32_t* offset) {
    std::vector<uint32_t> fan(part.vertexCount);
    for (uint32_t i = 0; i < part.vertexCount; i++) {
        // With start 10 and a part from vertex 4 on, the list is 10, 15, 16 and so on: the fan's
        // first vertex, then those behind the part's own first.
        fan[i] = startVertex + (i == 0 ? 0 : part.firstVertex + i);
    }
    if (indexes && !indexes->buffer) {
        std::ranges::fill(fan, 0);
    } else if (indexes) {
        // Mapped from the draw's first index, not the part's, since the fan's first vertex is
        // there.
        const uint32_t end = part.firstVertex + part.vertexCount;
        const uint8_t* const words =
            GLSurfaceBuffer_Map(indexes->buffer, MKS_MAP_READ,
                                static_cast<uint32_t>(indexes->offset), end * indexes->size);
        if (!words) {
            return false;
        }
        for (uint32_t i = 0; i < part.vertexCount; i++) {
            fan[i] = ReadIndex(words, indexes->size, i == 0 ? 0 : part.firstVertex + i);
        }
        GLSurfaceBuffer_Unmap(indexes->buffer);
    }
    constexpr uint32_t kRingSize = (kMostWithGPU + 2) * sizeof fan[0];  // the longest part
    const auto* const bytes = reinterpret_cast<const uint8_t*>(fan.data());
    if ((drawn.fans.buffer == 0 && !GLStreamBuffer_Init(&drawn.fans, kRingSize)) ||
        !GLStreamBuffer_Append(&drawn.fans, {bytes, fan.size() * sizeof fan[0]}, offset)) {
        return false;
    }
    GLState_BindElementBuffer(drawn.fans.buffer);
    return true;
}

// ---- Parts ------------------------------------------------------------------------------------

GLDrawParts::GLDrawParts(const Shim3DDrawState& state, const GLDrawCost& cost, GLenum mode,
                         uint32_t vertexCount, uint32_t instanceCount, const GLIndexes* indexes)
    : state_(state),
      mode_(mode),
      vertexCount_(GetPattern(mode).step == 0
                       ? std::min(vertexCount, std::max(kMostUncut, cost.mostVertices))
                       : vertexCount),
      instanceCount_(instanceCount),
      indexes_(indexes),
      cost_(cost),
      most_(cost.mostVertices) {}

// The part begins where the draw can be cut, and ends so.
void GLDrawParts::ChooseVertices(uint32_t most) {
    const Pattern pattern = GetPattern(mode_);
    // The minimum keeps the subtraction from going below zero.
    const uint32_t left = vertexCount_ - std::min(part_.firstVertex, vertexCount_);
    // A rest that fits together with the overlap is taken whole: with at most 98, a strip of 100
    // vertices needs no cut. nextVertex_ at the end tells Choose and Advance that the instance is
    // complete.
    if (pattern.step == 0 || left <= most + pattern.overlap) {
        part_.vertexCount = left;
        nextVertex_ = vertexCount_;
        return;
    }
    // Rounded down to a step, but at least one: 1000 vertices of a triangle list become 999, which
    // are 333 triangles.
    uint32_t count = std::max(most - most % pattern.step, pattern.step);
    uint32_t primitives = count / pattern.verticesPerPrimitive;
    // A restart begins a new strip at any index, odd ones included, so that counting from the
    // part's beginning no longer finds the right places to cut.
    if (indexes_ && indexes_->buffer && state_.fixed.primitiveRestartEnable &&
        pattern.overlap != 0 && mode_ != GL_TRIANGLE_FAN) {
        const Strip strip = CutStrip(*indexes_, state_.fixed.primitiveRestartIndex,
                                     part_.firstVertex, count, pattern);
        count = strip.vertexCount;
        primitives = strip.primitiveCount;
    }
    // The part draws the overlap, too, but the next one begins before it. For 1000 vertices of a
    // triangle strip, 1002 are drawn and the next part starts at 1000.
    part_.vertexCount = count + pattern.overlap;
    nextVertex_ = part_.firstVertex + count;
    nextPrimitive_ = part_.firstPrimitive + primitives;
}

// First finds the vertices for one instance. If these are the whole instance, as many instances as
// the limit allows are put together.
void GLDrawParts::Choose() {
    const uint32_t perPrimitive = GetPattern(mode_).verticesPerPrimitive;
    uint64_t most = most_;
    // All bands get the same vertices, also when the draw goes on later.
    const uint64_t pixels = cost_.bands == 1 ? drawn.mostPixels : kMostPixels;
    // In floating point, as the product of the three could exceed 64 bits. Being above the limit
    // also means that cost_.pixels isn't 0 for the division.
    if (static_cast<double>(vertexCount_) * instanceCount_ * static_cast<double>(cost_.pixels) >
        static_cast<double>(pixels)) {
        // With 2^33 pixels and 2073600 for each triangle, 4142 triangles fit, which are 12426
        // vertices. At least one primitive is let through, however large.
        most = std::min(most, std::max<uint64_t>(pixels / cost_.pixels, 1) * perPrimitive);
    }
    part_.instanceCount = std::min(instanceCount_ - part_.firstInstance, 1U);
    ChooseVertices(static_cast<uint32_t>(most));
    if (part_.firstVertex != 0 || nextVertex_ < vertexCount_) {
        return;
    }
    // Whole instances. Data that is the same for some of them changes where it would otherwise.
    uint64_t instances =
        std::min<uint64_t>(instanceCount_ - part_.firstInstance,
                           std::max<uint64_t>(most / std::max(vertexCount_, 1U), 1));
    for (uint32_t i = 0; state_.elementLayout && i < state_.elementLayout->count; i++) {
        const uint32_t step = state_.elementLayout->elements[i].instanceDataStepRate;
        // A part that begins between two changes ends at the next one: with a rate of 4 and first
        // instance 6, it has 2 instances, and the following part begins at 8.
        if (step > 1 && part_.firstInstance % step != 0) {
            instances = std::min<uint64_t>(instances, step - part_.firstInstance % step);
        }
    }
    part_.instanceCount = static_cast<uint32_t>(instances);
}

// Counts the part just drawn and moves on: bands first, then vertices, then instances. As all
// bands of some vertices are done before later vertices, each pixel gets its primitives in the
// guest's order.
void GLDrawParts::Advance() {
    const uint64_t vertices = uint64_t{part_.vertexCount} * part_.instanceCount;
    // Rounded up, so that even a tiny part counts.
    GLDrawCost_Count(cost_, vertices / GetPattern(mode_).verticesPerPrimitive + 1);
    if (part_.band + 1 < cost_.bands) {
        part_.band++;
        return;
    }
    part_.band = 0;
    if (nextVertex_ < vertexCount_) {
        part_.firstVertex = nextVertex_;
        part_.firstPrimitive = nextPrimitive_;
    } else {
        // The instance is complete, so that the next part begins at its first vertex again.
        part_.firstVertex = part_.firstPrimitive = 0;
        part_.firstInstance += part_.instanceCount;
    }
}

void GLDrawParts::Adapt(Clock::time_point now) {
    constexpr uint32_t kFactor = 8;
    if (now - partBegin_ < kShortPart) {
        // Up to 65536: a limit of 64 goes to 512, while one that is already higher, as with a GPU,
        // stays.
        most_ = std::min(most_ * kFactor, std::max(most_, kMostWithProcessor));
    } else if (now - partBegin_ > kLongPart) {
        // 8192 becomes 1024. Never 0, or the draw wouldn't get on.
        most_ = std::max(most_ / kFactor, 1U);
    }
}

// Gives the first part without conditions, even an empty one. Later calls assume that the part
// before has been drawn, and count it before they choose the next.
bool GLDrawParts::Next() {
    MKSRenderDrawProgress* const progress = mksRenderOps.drawProgress;
    if (!isBegun_) {
        isBegun_ = true;
        if (progress && progress->isUnfinished) {
            // The guest may have less to draw than there was.
            part_ = {.firstVertex = std::min(progress->vertex, vertexCount_),
                     .vertexCount = 0,
                     .firstInstance = std::min(progress->instance, instanceCount_),
                     .instanceCount = 0,
                     .firstPrimitive = progress->primitive,
                     .band = std::min(progress->band, cost_.bands - 1)};
            progress->isUnfinished = false;
        } else if (progress) {
            // This one may stop before its first part, behind others of the same command.
            progress->instance = progress->vertex = progress->primitive = progress->band = 0;
        }
        // Needed when going on as well: the record has where the part begins, not how long it is.
        Choose();
        // A draw of one part never looks at the clock, as the test for the end comes before the
        // times are used.
        if (!IsLast()) {
            begin_ = partBegin_ = Clock::now();
        }
        return true;
    }
    Advance();
    if (part_.firstInstance >= instanceCount_ || vertexCount_ == 0) {
        return false;
    }
    const Clock::time_point now = Clock::now();
    // Saves the place behind Advance, so that it is the first part not drawn yet. To the caller's
    // loop this looks like the end; the flag tells the difference.
    if (progress && now - begin_ > kTurn) {
        progress->isUnfinished = true;
        progress->instance = part_.firstInstance;
        progress->vertex = part_.firstVertex;
        progress->primitive = part_.firstPrimitive;
        progress->band = part_.band;
        return false;
    }
    if (cost_.bands == 1) {  // as in Choose
        Adapt(now);
        partBegin_ = now;
    }
    // The other bands keep the vertices chosen for the first one.
    if (part_.band == 0) {
        Choose();
    }
    return true;
}

// ---- Endless loops ----------------------------------------------------------------------------

void GLDrawParts_BindStop(uint32_t unit, GLint location) {
    // Leaves the unit active. The uniform goes to the current program, and takes the unit's number
    // rather than its GL_TEXTURE name.
    _vmglActiveTexture(GL_TEXTURE0 + unit);
    _vmglBindTexture(GL_TEXTURE_BUFFER, drawn.stopTexture);
    _vmglUniform1i(location, static_cast<GLint>(unit));
}

bool GLDrawParts_Init() {
    drawn = {};
    // Without this `drawn.stop` stays null, and loops aren't watched.
    if (!glManager.glsl.stopsLoops) {
        return true;
    }
    // The shaders see at once what is written.
    constexpr GLbitfield kAccess = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
    constexpr std::array<uint32_t, 2> kGoOn = {0, 0};
    _vmglGenBuffers(1, &drawn.stopBuffer);
    _vmglBindBuffer(GL_TEXTURE_BUFFER, drawn.stopBuffer);
    // A buffer can stay mapped while it is in use just when its storage is made this way, with the
    // same persistent and coherent bits as the mapping.
    _vmglBufferStorage(GL_TEXTURE_BUFFER, sizeof kGoOn, kGoOn.data(), kAccess);
    drawn.stop = static_cast<volatile uint32_t*>(
        _vmglMapBufferRange(GL_TEXTURE_BUFFER, 0, sizeof kGoOn, kAccess));
    _vmglGenTextures(1, &drawn.stopTexture);
    _vmglActiveTexture(GL_TEXTURE0);
    _vmglBindTexture(GL_TEXTURE_BUFFER, drawn.stopTexture);
    // Shaders read the words as texels of one unsigned integer each.
    _vmglTexBuffer(GL_TEXTURE_BUFFER, GL_R32UI, drawn.stopBuffer);
    _vmglBindTexture(GL_TEXTURE_BUFFER, 0);
    return drawn.stop != nullptr;
}

void GLDrawParts_Exit() {
    // Lets the driver pass the last fence before anything that its work may use is deleted.
    if (drawn.fence != 0) {
        GLManagerUtil_FenceWait(drawn.fence);
    }
    if (drawn.stopBuffer != 0) {
        _vmglDeleteTextures(1, &drawn.stopTexture);
        // Deleting the buffer also ends its mapping. The reset below clears the pointer.
        _vmglDeleteBuffers(1, &drawn.stopBuffer);
    }
    GLStreamBuffer_Destroy(&drawn.fans);
    drawn = {};
}
