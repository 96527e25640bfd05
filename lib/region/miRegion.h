// Regions: sets of pixels, kept as a list of boxes. Dirty areas, the visible parts of windows and
// whatever else of a picture isn't a rectangle are regions.
//
//     miRegion dirty;                                    // empty
//     miRegionOpRect(&dirty, &dirty, box, miUnion);      // and the box
//     miIntersect(&dirty, &dirty, &visible);             // a result may be an operand
//     for (const miBox& part : miRegionBoxes(dirty)) ...
//
// The boxes are banded: sorted by y1, then x1; boxes that share rows have the same y1 and y2, don't
// overlap, and don't touch after a union. Bands that could be one are one. Two regions of the same
// pixels therefore have the same boxes, as far as the three operations made them.
//
// A region that runs out of memory doesn't end the process: it becomes "broken", which counts as
// empty and makes broken what is computed from it, and the operation returns false. Callers that
// redraw everything for a broken region need no other care.
//
// A region belongs to one thread at a time. It is released by its destructor.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "lib/region/rect.h"

// The block behind a region of several boxes, which follow it.
struct miRegionData {
    int32_t size;  // room, in boxes; 0 in the two shared blocks, which are never written or freed
    int32_t numRects;  // boxes in use
};

extern const miBox miEmptyBox;
extern miRegionData miEmptyData;
extern miRegionData miBrokenData;

struct miRegion {
    // The smallest box around all; {x, y, x, y} in an empty region.
    miBox extents = {};
    // Null: the region is just `extents`. &miEmptyData, &miBrokenData, or a block of its own.
    miRegionData* data = &miEmptyData;

    miRegion() = default;
    explicit miRegion(const miBox& box)
        : extents(Rect_IsEmpty(box) ? miBox{box.x1, box.y1, box.x1, box.y1} : box),
          data(Rect_IsEmpty(box) ? &miEmptyData : nullptr) {}
    ~miRegion();
    miRegion(const miRegion&) = delete;  // miRegionCopy reports failure
    miRegion& operator=(const miRegion&) = delete;
    miRegion(miRegion&& other) noexcept
        : extents(std::exchange(other.extents, {})),
          data(std::exchange(other.data, &miEmptyData)) {}
    miRegion& operator=(miRegion&& other) noexcept {
        std::swap(extents, other.extents);
        std::swap(data, other.data);
        return *this;
    }
};

// What miRegionCreate returns when there is no memory even for the record.
extern miRegion miBrokenRegion;

// A region on the heap, released by miRegionDestroy. Never null. `box` may be null for an empty
// one; `capacity` is the room for boxes that are expected.
[[nodiscard]] miRegion* miRegionCreate(const miBox* box, int32_t capacity);
void miRegionDestroy(miRegion* region);
// The same for a region that exists, whose contents are dropped.
void miRegionInit(miRegion* region, const miBox* box, int32_t capacity);
// Gives the memory back before the destructor does. The region is empty and usable.
void miRegionReleaseData(miRegion* region);

// The boxes in order, valid until the region changes. A region that was made of an empty box has
// that.
std::span<const miBox> miRegionBoxes(const miRegion& region);
bool miRegionNotEmpty(const miRegion* region);
bool miRegionIsBroken(const miRegion* region);
miBox miRegionExtents(const miRegion* region);
// The same boxes.
bool miRegionEqual(const miRegion* a, const miRegion* b);

enum miRegionOverlap { miRegionOut = 0, miRegionIn = 1, miRegionPart = 2 };
// How much of `box` the region covers: nothing, all, or a part. An empty box is outside.
miRegionOverlap miRegionContainsRect(const miRegion* region, const miBox& box);
// The box that holds the pixel goes to `found`, which may be null.
bool miRegionContainsPoint(const miRegion* region, int32_t x, int32_t y, miBox* found);

// These return false when memory ran out, and `result` is then broken. It may be one of the
// operands.
bool miRegionCopy(miRegion* result, const miRegion* source);
bool miUnion(miRegion* result, const miRegion* a, const miRegion* b);
bool miIntersect(miRegion* result, const miRegion* a, const miRegion* b);
bool miSubtract(miRegion* result, const miRegion* from, const miRegion* what);
// What `box` has beside the region.
bool miRegionInverse(miRegion* result, const miRegion* region, const miBox& box);
// operation(result, region, box), for one of the three above.
using miRegionOperation = bool(miRegion* result, const miRegion* a, const miRegion* b);
bool miRegionOpRect(miRegion* result, const miRegion* region, const miBox& box,
                    miRegionOperation* operation);
// The union of those boxes that `predicate` accepts. True when it accepted any.
bool miRegionSelectBoxes(miRegion* result, const miRegion* source,
                         bool (*predicate)(const miBox& box, void* data), void* data);

// Empty, with the corner of the extents where it was.
void miRegionMakeEmpty(miRegion* region);
void miRegionReset(miRegion* region, const miBox& box);

// The range of coordinates that regions made from rectangles, and moved ones, are kept in.
inline constexpr int32_t miRegionMinCoordinate = -1879048193;
inline constexpr int32_t miRegionMaxCoordinate = 268435455;
// Moves the region. What leaves the range is cut off.
void miRegionTranslate(miRegion* region, int32_t dx, int32_t dy);
void miRegionTranslateClipped(miRegion* region, int32_t dx, int32_t dy, int32_t low, int32_t high);

struct miRegionRect {
    int32_t x;
    int32_t y;
    uint16_t width;
    uint16_t height;
};
// The union of the rectangles, cut to the range. Fastest when they come in the order of a region's
// boxes.
miRegion miRegionFromRects(std::span<const miRegionRect> rects);
miRegion miRegionFromRectsClipped(std::span<const miRegionRect> rects, int32_t low, int32_t high);

// For many boxes at once, cheaper than as many unions: append regions in any order, then normalize.
// Until then the region is good for nothing else. `overlap`, which may be null, tells whether any
// two boxes had pixels in common.
bool miRegionAppendRegion(miRegion* region, const miRegion* source);
bool miRegionNormalize(miRegion* region, bool* overlap);

// A horizontal run of pixels.
struct miSpan {
    int32_t x;
    int32_t y;
    int32_t width;
};
// Cuts spans to the region, and returns how many are left. `clipped` needs room for every span
// times the boxes of the largest band. Spans that aren't sorted by y are sorted in place.
int32_t miRegionClipSpans(const miRegion* region, std::span<miSpan> spans, miSpan* clipped);
// The most boxes that share rows.
int32_t miRegionMaxBandSize(const miRegion* region);
// In pixels, modulo 2^32.
uint32_t miRegionArea(const miRegion* region);

// Whether the boxes are as described above.
bool miRegionIsValid(const miRegion* region);
// Writes the boxes to the log, and returns their number.
int32_t miRegionPrint(const miRegion* region);
