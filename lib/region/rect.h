// Rectangles and points with integer coordinates: the common currency of screens, windows, frame
// buffers and regions (miRegion.h).
//
// A box is half-open: it covers the pixels with x1 <= x < x2 and y1 <= y < y2, and is empty when
// x1 >= x2 or y1 >= y2. Sums and products that leave 32 bits end at INT32_MIN or INT32_MAX, except
// in Rect_SetXYWH, which wraps.
//
// A call that always has a result returns it. One that may come out empty returns whether it
// didn't, and writes through pointers, which come first and may point to the call's own arguments.
//
// Mappings move something between frames. A frame is the box that one picture has in a system of
// coordinates, such as that of a guest's screen or of a host's window. They always take the frame
// that the coordinates are in first, and the frame that they are wanted in second. The first must
// not be empty in an axis that is scaled; all of it ends on the other's first edge if it is.
//
// Pure functions: any thread, nothing allocated.
#pragma once

#include <algorithm>
#include <cstdint>

struct miPoint {
    int32_t x;
    int32_t y;
    bool operator==(const miPoint&) const = default;
};

struct miBox {
    int32_t x1;
    int32_t y1;
    int32_t x2;
    int32_t y2;
    // All four coordinates. Rect_Equal also takes any two empty boxes for equal.
    bool operator==(const miBox&) const = default;
};

constexpr bool Rect_IsEmpty(const miBox& box) { return box.x1 >= box.x2 || box.y1 >= box.y2; }
// 0 when the box is empty in x, whatever its y; at most INT32_MAX.
constexpr int32_t Rect_Width(const miBox& box) {
    return static_cast<int32_t>(std::clamp<int64_t>(int64_t{box.x2} - box.x1, 0, INT32_MAX));
}
constexpr int32_t Rect_Height(const miBox& box) {
    return static_cast<int32_t>(std::clamp<int64_t>(int64_t{box.y2} - box.y1, 0, INT32_MAX));
}

// {x, y, x + width, y + height}, unchecked: a sum that leaves 32 bits wraps.
void Rect_SetXYWH(miBox* box, int32_t x, int32_t y, int32_t width, int32_t height);
// The same for values from outside: a negative size counts as 0. False when one was negative or
// when a far edge didn't fit; the box is usable all the same.
bool Rect_SetXYWHClamped(miBox* box, int32_t x, int32_t y, int32_t width, int32_t height);

// Both empty, or the same coordinates.
bool Rect_Equal(const miBox& a, const miBox& b);
// Both empty, or the same width and height.
bool Rect_SameSize(const miBox& a, const miBox& b);
// By coordinates alone, also for an empty inner box.
bool Rect_ContainsRect(const miBox& outer, const miBox& inner);
bool Rect_ContainsPoint(const miBox& box, miPoint point);
// How many pixels `point` is away from the box, the larger of both axes counting. 0 on the box's
// outermost pixels, and minus the distance to them further inside: the screen nearest to a pointer
// has the smallest value.
int32_t Rect_PointDistance(const miBox& box, miPoint point);

miBox Rect_Offset(const miBox& box, miPoint offset);
miBox Rect_OffsetNegated(const miBox& box, miPoint offset);

// What both cover. False when that is empty; `result`, which may be null, is written all the same.
bool Rect_Intersect(miBox* result, const miBox& a, const miBox& b);
// Grows `box` so that it covers `other` too. Empty boxes add nothing; an empty `box` becomes
// `other`.
void Rect_Union(miBox* box, const miBox& other);
// The smallest and largest of the coordinates, those of empty boxes included.
miBox Rect_Bounds(const miBox& a, const miBox& b);
// The part of `box` inside `frame`: `absolute` in the same coordinates, `relative` counted from the
// frame's corner. False when there is none: `relative` is then all 0.
bool Rect_ClipRelative(const miBox& frame, const miBox& box, miBox* relative, miBox* absolute);

// Without scaling: by the distance of the frames' top left corners, and for the edges of a box by
// the distance of the corresponding edges.
miPoint Rect_MapPoint(const miBox& from, const miBox& to, miPoint point);
miBox Rect_MapEdges(const miBox& from, const miBox& to, const miBox& box);
// With scaling, each edge measured from the corresponding edge of the frames and rounded towards
// it.
miBox Rect_MapEdgesScaled(const miBox& from, const miBox& to, const miBox& box);
// Clips `source` to `clip`, and `destination`, onto which the whole source is scaled, by as much.
// False when nothing is left on either side: both results are then all 0. They may be null.
bool Rect_ClipAndMapScaled(miBox* clippedSource, const miBox& source, const miBox& clip,
                           miBox* clippedDestination, const miBox& destination);

enum class RectRounding { Floor, Ceiling };
// LastToLast: the last pixel of the source goes to the last pixel of the destination, also when
// that is larger, so that a pointer can reach the far edge.
enum class RectLastPixel { Scaled, LastToLast };
// Grown: wider by half the scale, for a destination that is drawn with a smoothing filter, whose
// pixels depend on the neighbours of their source too.
enum class RectFootprint { Exact, Grown };

// One coordinate from the span at `sourceStart` into that at `destinationStart`.
int32_t Rect_ScaleCoord(int32_t sourceStart, int32_t sourceLength, int32_t destinationStart,
                        int32_t destinationLength, int32_t value, RectRounding rounding,
                        RectLastPixel lastPixel = RectLastPixel::Scaled);
miPoint Rect_MapPointScaled(const miBox& from, const miBox& to, miPoint point,
                            RectLastPixel lastPixel);
// Every pixel that `box` touches in the other frame. Frames of the same size only translate, and
// `footprint` doesn't matter then.
miBox Rect_MapRectScaled(const miBox& from, const miBox& to, const miBox& box,
                         RectFootprint footprint);
