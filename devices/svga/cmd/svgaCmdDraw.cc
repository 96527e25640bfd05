// Commands that draw with legacy contexts: clears, draws and queries.
//
// A draw names its vertices in one of two ways: with each command, or as streams and elements that
// the context keeps.
#include <algorithm>
#include <bit>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaSurface.h"
#include "lib/svga/svga3dSize.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Words = std::span<const uint32_t>;

// The first `count` records of `words`, whose number and length have been checked.
template <typename Record>
std::span<const Record> AsRecords(Words words, uint32_t count) {
    // The command's words are aligned to 4 bytes only. A record with a stricter alignment, say one
    // with a 64-bit member, couldn't be read in place, so it fails to compile here.
    static_assert(alignof(Record) <= alignof(uint32_t));
    return {reinterpret_cast<const Record*>(words.data()), count};
}

// ---- Queries -----------------------------------------------------------------------------------

// In guest memory. The first word is the guest's own.
struct QueryResult {
    uint32_t totalSize;
    uint32_t state;
    uint32_t result;
};
constexpr uint32_t kSucceeded = 1;

struct Query {
    uint32_t cid;
    uint32_t type;
};
// Both forms of the place are two words long, which lets one struct serve both kinds of command.
// EndQuery carries it as a single 64-bit value, and the deliver function turns it back into the
// form it expects.
struct QueryWithResult {
    Query query;
    std::array<uint32_t, 2> place;  // SVGAGuestPtr, or a memory object and an offset
};

SVGA3dContext* FindContext(const Query& c) {
    // Occlusion is the one type handled. Any other type gives null, just like an unknown context,
    // and the command is refused.
    return c.type == SVGA3D_QUERY_OCCLUSION ? SVGA3dContext_Get(c.cid) : nullptr;
}

// Whatever query was running is suspended first, so that the reset result isn't mixed with it.
// Clearing the prepared bit makes the next SVGA3dContext_Prepare for queries deal with the query
// again.
void Restart(SVGA3dContext* context) {
    SVGA3dContext_SuspendQuery(context);
    context->isQueryActive = true;
    context->queryResult = 0;
    context->prepared &= ~SVGA3D_PREPARE_QUERY;
}

SVGACmdStatus BeginQuery(const Query& c) {
    SVGA3dContext* const context = FindContext(c);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    Restart(context);
    return SVGACmdStatus::Done;
}

// An effect's data: the place, the renderer's query, and then its result.
void FetchResult(SVGAFenceEffect* effect) {
    // Reads the renderer's query id from data[1] and overwrites it with the result. StoreResult
    // can then read data[1] without knowing whether a renderer query was involved.
    effect->data[1] = SVGA3dContext_FinishQuery(static_cast<uint32_t>(effect->data[1]));
}

void StoreResult(const SVGAFenceEffect& effect, uint8_t* at) {
    const uint32_t words[] = {kSucceeded, static_cast<uint32_t>(effect.data[1])};
    // Copies 8 bytes to offset 4, just behind totalSize. State and result go together, and memcpy
    // asks nothing of the alignment of the guest's address.
    memcpy(at + offsetof(QueryResult, state), words, sizeof words);
}

void DeliverToPointer(const SVGAFenceEffect& effect) {
    const auto place = std::bit_cast<SVGAGuestPtr>(effect.data[0]);
    // The memory is looked up at delivery, not when the query ends, as the guest may have changed
    // it in between. If it can't be mapped the result is dropped, and Unmap is called only after a
    // successful Map.
    if (uint8_t* const at = SVGAGMR_Map(place, sizeof(QueryResult), SVGA_GMR_WRITE)) {
        StoreResult(effect, at);
        SVGAGMR_Unmap();
    }
}

void DeliverToMob(const SVGAFenceEffect& effect) {
    const auto place = std::bit_cast<std::array<uint32_t, 2>>(effect.data[0]);
    // Room for the whole QueryResult is asked for, though only its last 8 bytes are written. The
    // mapping lives to the end of the if statement, so the write happens while it is held.
    if (const SVGAMobMapping mapping =
            SVGAMob_MapRange(place[0], SVGA_MOB_WRITE, place[1], sizeof(QueryResult))) {
        StoreResult(effect, mapping.Data());
    }
}

// The template argument is where the result goes: to a guest pointer or to a memory object.
// Everything else about ending a query is the same for both commands.
template <void (*deliver)(const SVGAFenceEffect&)>
SVGACmdStatus EndQuery(const QueryWithResult& c) {
    SVGA3dContext* const context = FindContext(c.query);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // An end without a begin still produces a result: a query is started here and ended at once,
    // with its count starting from 0.
    if (!context->isQueryActive) {
        Restart(context);
    }
    if (!SVGA3dContext_Prepare(context, SVGA3D_PREPARE_QUERY)) {
        return SVGACmdStatus::Refused;
    }
    context->isQueryActive = false;
    context->prepared &= ~SVGA3D_PREPARE_QUERY;
    // At first data[1] holds the result that the context has already. That value is delivered as
    // it is if no renderer query is open.
    SVGAFenceEffect effect = {.deliver = deliver,
                              .data = {std::bit_cast<uint64_t>(c.place), context->queryResult}};
    // The exchange takes the id away from the context, so the query now belongs to the effect and
    // the context can't end it a second time. FetchResult later swaps the id in data[1] for the
    // result.
    if (const uint32_t query = std::exchange(context->hostQuery, kSVGA3dNoId);
        query != kSVGA3dNoId) {
        const MKSLockScope lock;
        mksRenderOps.active.EndQuery(query);
        effect.fetch = FetchResult;
        effect.data[1] = query;
    }
    SVGAFence_AddHostSync();
    SVGAFence_AddEffect(effect);
    return SVGACmdStatus::Done;
}

// The result comes by itself.
SVGACmdStatus WaitForQuery(const QueryWithResult& c) {
    // Nothing is waited for here: the command only succeeds or is refused, by the same test that
    // BeginQuery uses.
    return SVGACmd_DoneIf(FindContext(c.query) != nullptr);
}

// ---- Clears ------------------------------------------------------------------------------------

struct Clear {
    uint32_t cid;
    uint32_t flags;  // colour, depth and stencil: a bit each
    uint32_t color;
    float depth;
    uint32_t stencil;
};
constexpr uint32_t kClearBits = 0x7;
// 0x9 has a bit outside kClearBits, so it is compared as a whole value. Flags of 0 to 7 and
// exactly 9 are accepted; 8 and 11 are refused.
constexpr uint32_t kClearColorFill = 0x9;  // the colour, in a way of its own

// A clear brings the renderer only what it needs. What a draw binds stays marked: surfaces may not
// have been in the renderer yet.
void KeepBindingsMarked(SVGALegacyDirtySet* dirty) {
    // SVGA3dState_ClearChanged wipes the marks, so the old set is copied first and the parts about
    // bindings are put back from the copy.
    const SVGALegacyDirtySet before = *dirty;
    SVGA3dState_ClearChanged(dirty);
    dirty->groups = before.groups & (SVGA_LEGACY_DIRTY_TEXTURE_STAGES | SVGA_LEGACY_DIRTY_SHADERS |
                                     SVGA_LEGACY_DIRTY_STREAM_SOURCES);
    dirty->shaders = before.shaders;
    dirty->textureStages = before.textureStages;
    for (uint32_t i = 0; i < kSVGA3dTextureStages; i++) {
        // The shift binds tighter than the mask: of each stage's states only the bound texture
        // stays marked, and the rest count as sent.
        dirty->textureStates[i] = before.textureStates[i] & uint64_t{1} << SVGA3D_TS_BOUND_TEXTURE;
    }
}

SVGACmdStatus ClearTargets(const Clear& c, Words more) {
    if ((c.flags & ~kClearBits) != 0 && c.flags != kClearColorFill) {
        return SVGACmdStatus::Refused;
    }
    // Counted before the context is looked up, so a clear that is refused for its context or its
    // preparation counts too.
    SVGAFence_CountDraw();
    SVGA3dContext* const context = SVGA3dContext_Get(c.cid);
    if (context == nullptr || !SVGA3dContext_Prepare(context, SVGA3D_PREPARE_CLEAR)) {
        return SVGACmdStatus::Refused;
    }
    constexpr uint32_t kRectsAtOnce = 64;
    constexpr uint32_t kMaxExtent = 16384;
    const auto numRects = static_cast<uint32_t>(more.size_bytes() / sizeof(MKSRenderRect));
    const std::span rects = AsRecords<MKSRenderRect>(more, numRects);
    // Without rectangles everything is cleared.
    SVGALongList list(std::max(SVGA3dSize_CeilDivide(numRects, kRectsAtOnce), 1u));
    while (list.Next()) {
        std::span part = rects.subspan(list.Index() * kRectsAtOnce);
        part = part.first(std::min<size_t>(part.size(), kRectsAtOnce));
        for (const MKSRenderRect& rect : part) {
            // Sides are cut to 16384 for the count alone, so an oversized rectangle can't inflate
            // the amount of work. The renderer gets the rectangles unchanged.
            list.AddPixels(uint64_t{std::min(rect.width, kMaxExtent)} *
                           std::min(rect.height, kMaxExtent));
        }
        const MKSLockScope lock;
        mksRenderOps.active.ClearLegacy(context->hostCid, context->state, context->dirty, c.flags,
                                        c.color, c.stencil, c.depth, part);
        // Has to follow each part: the next one then sends only what is still marked, and a later
        // draw still finds its bindings marked.
        KeepBindingsMarked(&context->dirty);
    }
    SVGAFence_AddHostSync();
    return list.End();
}

// ---- Draws -------------------------------------------------------------------------------------

constexpr uint32_t kMaxDecls = kSVGA3dElements;
constexpr uint32_t kMaxRanges = 32;
constexpr uint32_t kUsageTransformedPosition = 9;

bool IsPrimitiveType(uint32_t type) {
    return type != SVGA3D_PRIMITIVE_INVALID && type <= SVGA3D_PRIMITIVE_TRIANGLEFAN;
}

// The common form of a draw, which DrawWithDecls and DrawWithStreams both fill in for Run. It only
// points to their local arrays, so it mustn't outlive the call. The ranges can be written because
// Run lowers their counts.
struct Draw {
    SVGA3dContext* context;
    // Surfaces by the renderer's ids.
    std::span<const MKSRenderVertexDecl> decls;
    std::span<const uint32_t> divisors;  // of the declarations; may be empty
    std::span<MKSRenderPrimitiveRange> ranges;
};

// How many records of `step` bytes the renderer's buffer has from `offset` on.
uint64_t CountRecords(uint32_t hostSid, uint32_t offset, uint32_t step) {
    const MKSRenderSurface* const buffer = MKSRenderOps_GetSurface(hostSid);
    // With no buffer, or with a step of 0, the same record is read again and again, so there is no
    // end to run past and this sets no limit.
    if (buffer == nullptr || step == 0) {
        return UINT32_MAX;  // the same value for all
    }
    // Rounds up, so a last record that is only partly in the buffer counts. With a width of 100,
    // offset 10 and step 32, the 90 bytes left make 3 records. An offset at or behind the end
    // gives 0.
    return offset < buffer->extent.width
               ? SVGA3dSize_CeilDivide(buffer->extent.width - offset, step)
               : 0;
}

// The vertices that the range can have: what lies behind a buffer's end isn't drawn.
uint64_t CountVertices(const Draw& draw, const MKSRenderPrimitiveRange& range) {
    // For an indexed draw the number of indexes is the limit, and the vertex buffers aren't looked
    // at: an index can name any vertex.
    if (range.indexSurfaceId != kSVGA3dNoId) {
        return CountRecords(range.indexSurfaceId, range.indexOffset, range.indexStride);
    }
    uint64_t count = UINT32_MAX;
    for (size_t i = 0; i < draw.decls.size(); i++) {
        // Declarations with a divisor other than 0 don't advance with each vertex, so they don't
        // limit the vertices. A declaration without an entry in divisors counts as 0. The shortest
        // of the remaining buffers decides.
        if (i >= draw.divisors.size() || draw.divisors[i] == 0) {
            const MKSRenderVertexDecl& decl = draw.decls[i];
            count = std::min(count, CountRecords(decl.surfaceId, decl.offset, decl.stride));
        }
    }
    // Vertices before the first one aren't drawn. With 100 records and a first vertex of 40, 60
    // are left; with a first vertex of 120 the result is 0, not a wrapped number. A negative bias
    // counts as 0.
    const auto first = static_cast<uint64_t>(std::max(range.indexBias, 0));
    return count > first ? count - first : 0;
}

// With 100 vertices there are 33 triangles in a list, 98 in a strip or fan, 50 lines in a list and
// 99 in a strip. Types without a case here, such as points, use one vertex each.
uint32_t CountPrimitives(uint32_t type, uint64_t vertices) {
    // Strips and fans spend their first vertices before each further one adds a primitive. With
    // fewer than that, the result is 0 where a plain subtraction would wrap.
    const auto after = [=](uint64_t first) { return vertices > first ? vertices - first : 0; };
    uint64_t count = vertices;
    switch (type) {
        case SVGA3D_PRIMITIVE_TRIANGLELIST:
            count = vertices / 3;
            break;
        case SVGA3D_PRIMITIVE_LINELIST:
            count = vertices / 2;
            break;
        case SVGA3D_PRIMITIVE_LINESTRIP:
            count = after(1);
            break;
        case SVGA3D_PRIMITIVE_TRIANGLESTRIP:
        case SVGA3D_PRIMITIVE_TRIANGLEFAN:
            count = after(2);
            break;
        default:
            break;
    }
    return SVGA3dSize_Saturate(count);
}

SVGACmdStatus Run(const Draw& draw) {
    SVGA3dContext* const context = draw.context;
    const bool isTransformed = std::ranges::any_of(draw.decls, [](const auto& decl) {
        return decl.usage == kUsageTransformedPosition && decl.usageIndex == 0;
    });
    const SVGACmdStatus status = SVGALongCommand_Draw([&] {
        // The guest's count is only ever lowered. A draw of 50 triangles as a list with 100
        // vertices in the buffers becomes 33. Doing it inside the callback means that the buffers
        // are measured right before the draw.
        for (MKSRenderPrimitiveRange& range : draw.ranges) {
            range.primitiveCount =
                std::min(range.primitiveCount,
                         CountPrimitives(range.primitiveType, CountVertices(draw, range)));
        }
        mksRenderOps.active.DrawPrimitives(context->hostCid, context->state, context->dirty,
                                           draw.decls, isTransformed, draw.divisors, draw.ranges);
    });
    SVGA3dState_ClearChanged(&context->dirty);
    SVGAFence_AddHostSync();
    return status;
}

// An active buffer that may be bound so. Null for another surface.
SVGASurface* FindBuffer(uint32_t sid, SVGA3dSurfaceFlags bind) {
    SVGASurface* const surface = SVGASurface_GetActive(sid);
    return surface != nullptr && surface->format == SVGA3D_BUFFER && surface->Has(bind) ? surface
                                                                                        : nullptr;
}

// Puts the renderer's id in the place of the guest's.
bool RealizeBuffer(uint32_t* sid, SVGA3dSurfaceFlags bind) {
    // No buffer at all is fine here and the id stays as it is. Whoever needs a buffer has to check
    // for that first, as DrawIndexed does.
    if (*sid == kSVGA3dNoId) {
        return true;
    }
    SVGASurface* const surface = FindBuffer(*sid, bind);
    if (surface == nullptr || !SVGASurface_Realize(surface)) {
        return false;
    }
    *sid = surface->hostSid;
    return true;
}

struct DrawPrimitives {
    uint32_t cid;
    uint32_t numDecls;
    uint32_t numRanges;
};
SVGACmdStatus DrawWithDecls(const DrawPrimitives& c, Words more) {
    constexpr uint32_t kDeclWords = sizeof(MKSRenderVertexDecl) / sizeof(uint32_t);
    constexpr uint32_t kRangeWords = sizeof(MKSRenderPrimitiveRange) / sizeof(uint32_t);
    // Subtracting 1 makes a count of 0 wrap to the largest number, so a single comparison refuses
    // both 0 and too many. The counts are bounded before they are multiplied, so the sum of the
    // sizes can't overflow.
    if (c.numDecls - 1 >= kMaxDecls || c.numRanges - 1 >= kMaxRanges ||
        more.size() < c.numDecls * kDeclWords + c.numRanges * kRangeWords) {
        return SVGACmdStatus::Refused;
    }
    // Copied because the command's own words are const, while RealizeBuffer puts in the renderer's
    // ids and Run lowers the counts. Only the first numDecls and numRanges entries are ever set,
    // so later code must stay within them.
    std::array<MKSRenderVertexDecl, kMaxDecls> decls;
    std::ranges::copy(AsRecords<MKSRenderVertexDecl>(more, c.numDecls), decls.begin());
    more = more.subspan(c.numDecls * kDeclWords);
    std::array<MKSRenderPrimitiveRange, kMaxRanges> ranges;
    std::ranges::copy(AsRecords<MKSRenderPrimitiveRange>(more, c.numRanges), ranges.begin());
    more = more.subspan(c.numRanges * kRangeWords);

    SVGAFence_CountDraw();
    for (MKSRenderVertexDecl& decl : std::span(decls).first(c.numDecls)) {
        // The renderer gets these fields as they are, so each is held to its maximum before the
        // declaration's buffer is realized.
        if (decl.type > kSVGA3dMaxElementType || decl.method > kSVGA3dMaxElementMethod ||
            decl.usage > kSVGA3dMaxElementUsage ||
            !RealizeBuffer(&decl.surfaceId, SVGA3D_SURFACE_BIND_VERTEX_BUFFER)) {
            return SVGACmdStatus::Refused;
        }
    }
    for (MKSRenderPrimitiveRange& range : std::span(ranges).first(c.numRanges)) {
        if (!IsPrimitiveType(range.primitiveType) ||
            !RealizeBuffer(&range.indexSurfaceId, SVGA3D_SURFACE_BIND_INDEX_BUFFER)) {
            return SVGACmdStatus::Refused;
        }
    }
    SVGA3dContext* const context = SVGA3dContext_Get(c.cid);
    if (context == nullptr || !SVGA3dContext_Prepare(context, SVGA3D_PREPARE_DRAW_DECLS)) {
        return SVGACmdStatus::Refused;
    }
    // The words after the ranges are divisors, if there is one for every declaration. If there are
    // fewer, none are used and each declaration advances with the vertices.
    return Run({.context = context,
                .decls = std::span(decls).first(c.numDecls),
                .divisors = more.size() >= c.numDecls ? more.first(c.numDecls) : Words(),
                .ranges = std::span(ranges).first(c.numRanges)});
}

// ---- Vertices that a context keeps -------------------------------------------------------------

struct OfVertices {
    uint32_t cid;
    uint32_t count;
};

// Null unless the command has from 1 to 32 records of that many words.
SVGA3dContext* FindContext(const OfVertices& c, Words more, uint32_t recordWords) {
    static_assert(kSVGA3dStreams == kSVGA3dElements);
    // A count of 0 wraps and fails the first test. The product is made in size_t, and the context
    // is looked up only after the length is known to be enough.
    return c.count - 1 < kSVGA3dStreams && more.size() >= size_t{c.count} * recordWords
               ? SVGA3dContext_Get(c.cid)
               : nullptr;
}

SVGACmdStatus SetStreams(const OfVertices& c, Words more) {
    constexpr uint32_t kWords = sizeof(Svga3dVertexBuffer) / sizeof(uint32_t);
    SVGA3dContext* const context = FindContext(c, more, kWords);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    const std::span buffers = AsRecords<Svga3dVertexBuffer>(more, c.count);
    // All buffers are checked before the first is bound, so a refused command leaves the context's
    // streams as they were.
    for (const Svga3dVertexBuffer& buffer : buffers) {
        if (buffer.surfaceId != kSVGA3dNoId &&
            FindBuffer(buffer.surfaceId, SVGA3D_SURFACE_BIND_VERTEX_BUFFER) == nullptr) {
            return SVGACmdStatus::Refused;
        }
    }
    // Goes over all streams, not just the given ones: those from c.count on are unbound, so
    // nothing from an earlier and longer list stays behind.
    for (uint32_t i = 0; i < kSVGA3dStreams; i++) {
        SVGA3dContext_BindStream(context, i,
                                 i < c.count ? buffers[i] : Svga3dVertexBuffer{kSVGA3dNoId, 0, 0});
    }
    context->numStreams = c.count;
    return SVGACmdStatus::Done;
}

SVGACmdStatus SetElements(const OfVertices& c, Words more) {
    constexpr uint32_t kWords = sizeof(SVGA3dVertexElement) / sizeof(uint32_t);
    constexpr uint8_t kHasStream = 0x80;  // otherwise an element's stream has the same number
    SVGA3dContext* const context = FindContext(c, more, kWords);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    for (uint32_t i = 0; i < c.count; i++) {
        SVGA3dVertexElement element = AsRecords<SVGA3dVertexElement>(more, c.count)[i];
        // A stream byte of 0x83 means stream 3. Without the top bit the rest of the byte is
        // ignored, so element 2 reads from stream 2 whatever is in it.
        element.stream = static_cast<uint8_t>(
            (element.stream & kHasStream) != 0 ? element.stream & ~kHasStream : i);
        // Checked after the stream number is worked out, because that number is what gets stored.
        // DrawWithStreams uses it as an index into the context's streams and divisors without
        // another check.
        if (!SVGA3dContext_IsElementValid(element)) {
            return SVGACmdStatus::Refused;
        }
        context->elements[i] = element;
    }
    context->numElements = c.count;
    return SVGACmdStatus::Done;
}

SVGACmdStatus SetDivisors(const OfVertices& c, Words more) {
    SVGA3dContext* const context = FindContext(c, more, 1);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // Divisors are numbered by stream, not by element; DrawWithStreams looks them up through each
    // element's stream.
    std::ranges::copy(more.first(c.count), context->divisors.begin());
    context->numDivisors = c.count;
    context->dirty.groups |= SVGA_LEGACY_DIRTY_STREAM_DIVISORS;
    return SVGACmdStatus::Done;
}

// Turns the context's streams and elements into the declarations that DrawWithDecls gets from its
// command. The range is taken by value, so the index buffer's id and the count can be changed in
// place.
SVGACmdStatus DrawWithStreams(uint32_t cid, MKSRenderPrimitiveRange range) {
    if (!IsPrimitiveType(range.primitiveType)) {
        return SVGACmdStatus::Refused;
    }
    SVGAFence_CountDraw();
    if (!RealizeBuffer(&range.indexSurfaceId, SVGA3D_SURFACE_BIND_INDEX_BUFFER)) {
        return SVGACmdStatus::Refused;
    }
    SVGA3dContext* const context = SVGA3dContext_Get(cid);
    // Both lists must have been set, each with at least one entry. The streams are read only after
    // SVGA3dContext_Prepare has succeeded, as Run expects the renderer's ids in the declarations.
    if (context == nullptr || context->numElements == 0 || context->numStreams == 0 ||
        !SVGA3dContext_Prepare(context, SVGA3D_PREPARE_DRAW_STREAMS)) {
        return SVGACmdStatus::Refused;
    }
    std::array<MKSRenderVertexDecl, kMaxDecls> decls;
    std::array<uint32_t, kMaxDecls> divisors;
    const uint32_t count = context->numElements;
    for (uint32_t i = 0; i < count; i++) {
        const SVGA3dVertexElement& element = context->elements[i];
        const Svga3dVertexBuffer& stream = context->state.streamSources[element.stream];
        // The element's place within a vertex is added to the start of its stream: a stream at 256
        // and an element at 12 give 268. The stride belongs to the stream, so elements of one
        // stream share it.
        decls[i] = {.type = element.type,
                    .method = element.method,
                    .usage = element.usage,
                    .usageIndex = element.usageIndex,
                    .surfaceId = stream.surfaceId,
                    .offset = SVGA3dSize_Add(stream.offset, element.offset),
                    .stride = stream.stride,
                    .firstVertex = 0,
                    .lastVertex = 0};
        divisors[i] = context->divisors[element.stream];
    }
    // If no divisors were ever set the span is empty, which CountVertices takes as 0 for all.
    // Otherwise there is one for each declaration. The single range is passed as a span over the
    // parameter, which lives until Run returns.
    return Run({.context = context,
                .decls = std::span(decls).first(count),
                .divisors = std::span(divisors).first(context->numDivisors != 0 ? count : 0),
                .ranges = {&range, 1}});
}

struct DrawVertices {
    uint32_t cid;
    uint32_t primitiveCount;
    int32_t firstVertex;
    uint8_t primitiveType;
    uint8_t reserved[3];
};
SVGACmdStatus DrawPlain(const DrawVertices& c) {
    // The first vertex travels as the index bias, which CountVertices subtracts from what the
    // buffers hold. A negative one is refused here, as it would lie before the buffer's start.
    return c.firstVertex < 0 ? SVGACmdStatus::Refused
                             : DrawWithStreams(c.cid, {.primitiveType = c.primitiveType,
                                                       .primitiveCount = c.primitiveCount,
                                                       .indexSurfaceId = kSVGA3dNoId,
                                                       .indexOffset = 0,
                                                       .indexStride = 0,
                                                       .indexWidth = 0,
                                                       .indexBias = c.firstVertex});
}

// Fields follow one another without gaps.
struct [[gnu::packed]] PackedIndexedDraw {
    uint32_t cid;
    uint8_t primitiveType;
    uint32_t indexSurface;
    uint32_t indexOffset;
    uint8_t indexWidth;
    int32_t baseVertex;
    uint32_t primitiveCount;
    uint8_t reserved[6];
};
static_assert(sizeof(PackedIndexedDraw) == 28);
// The same 28 bytes as 7 plain words, so that the command can be handled with the alignment of a
// word. DrawIndexed converts it to the packed form by value.
struct DrawIndexes {
    std::array<uint32_t, sizeof(PackedIndexedDraw) / sizeof(uint32_t)> words;
};
SVGACmdStatus DrawIndexed(const DrawIndexes& words) {
    const auto c = std::bit_cast<PackedIndexedDraw>(words);
    // Has to be refused here: RealizeBuffer lets a missing buffer pass, and DrawWithStreams would
    // then treat the command as a draw without indexes. The indexes are taken as tightly packed,
    // so the stride equals the width.
    return c.indexSurface == kSVGA3dNoId
               ? SVGACmdStatus::Refused
               : DrawWithStreams(c.cid, {.primitiveType = c.primitiveType,
                                         .primitiveCount = c.primitiveCount,
                                         .indexSurfaceId = c.indexSurface,
                                         .indexOffset = c.indexOffset,
                                         .indexStride = c.indexWidth,
                                         .indexWidth = c.indexWidth,
                                         .indexBias = c.baseVertex});
}

using enum SVGACmdNeeds;
// The query commands come in two sets, for host-backed and guest-backed contexts. They share their
// handlers except at the end, where the row picks how the result is delivered.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<ClearTargets>(SVGA_CMD_CLEAR, Renderer3D),
    SVGACmd_Row<DrawWithDecls>(SVGA_CMD_DRAW_PRIMITIVES, Renderer3D),
    SVGACmd_Row<BeginQuery>(SVGA_CMD_BEGIN_QUERY, HostBacked3D),
    SVGACmd_Row<EndQuery<DeliverToPointer>>(SVGA_CMD_END_QUERY, HostBacked3D),
    SVGACmd_Row<WaitForQuery>(SVGA_CMD_WAIT_FOR_QUERY, HostBacked3D),
    SVGACmd_ExactRow<BeginQuery>(SVGA_CMD_BEGIN_GB_QUERY, GuestBacked3D),
    SVGACmd_ExactRow<EndQuery<DeliverToMob>>(SVGA_CMD_END_GB_QUERY, GuestBacked3D),
    SVGACmd_ExactRow<WaitForQuery>(SVGA_CMD_WAIT_FOR_GB_QUERY, GuestBacked3D),
    SVGACmd_Row<SetStreams>(SVGA_CMD_SET_STREAMS, GuestBacked3D),
    SVGACmd_Row<SetElements>(SVGA_CMD_SET_ELEMENTS, GuestBacked3D),
    SVGACmd_Row<SetDivisors>(SVGA_CMD_SET_DIVISORS, GuestBacked3D),
    SVGACmd_Row<DrawPlain>(SVGA_CMD_DRAW, GuestBacked3D),
    SVGACmd_Row<DrawIndexed>(SVGA_CMD_DRAW_INDEXED, GuestBacked3D),
};
const SVGACmdRows rows(kRows);

}  // namespace
