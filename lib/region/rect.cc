/*
 * Computes in 64 bits wherever a sum or product of coordinates could leave 32, and narrows the
 * result as the last step, mostly through Saturate. Scaled boxes take one of two routes.
 * Rect_ClipAndMapScaled goes through Rect_MapEdgesScaled, which measures each edge from the
 * matching edge of the frame, while Rect_MapRectScaled hands all four edges to Rect_ScaleCoord,
 * which measures from the first edge and rounds as it is told.
 */
#include "lib/region/rect.h"

namespace {

constexpr int32_t Saturate(int64_t value) {
    return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

// Unsigned addition, because signed overflow is undefined behaviour: INT32_MAX + 1 gives INT32_MIN
// here.
constexpr int32_t WrappingSum(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}

// The edges saturate one by one, so a box pushed against a limit shrinks instead of keeping its
// size. The distances are 64 bits wide because a difference of two coordinates may not fit into
// 32.
miBox Moved(const miBox& box, int64_t dx, int64_t dy) {
    return {Saturate(box.x1 + dx), Saturate(box.y1 + dy), Saturate(box.x2 + dx),
            Saturate(box.y2 + dy)};
}

// `distance` in a span of the length `from`, in one of the length `to`. Rounded towards 0.
int64_t Scaled(int64_t distance, int32_t from, int32_t to) {
    if (from == to) {
        return distance;
    }
    // Multiplying first keeps the fraction: 50 * 2 / 100 is 1, where 50 / 100 * 2 would be 0. A
    // distance below 2^32 times a length below 2^31 still fits into 64 bits.
    return from == 0 ? 0 : distance * to / from;
}

// By how much the footprint of a smoothing filter exceeds the scaled pixel.
int64_t FilterMargin(int32_t from, int32_t to) {
    // The scale rounded up to a whole number, then half of that, rounded up again: 100 to 200
    // gives 2 and a margin of 1, 100 to 250 gives 3 and a margin of 2.
    return from == 0 ? 0 : ((int64_t{to} + from - 1) / from + 1) / 2;
}

}  // namespace

void Rect_SetXYWH(miBox* box, int32_t x, int32_t y, int32_t width, int32_t height) {
    *box = {x, y, WrappingSum(x, width), WrappingSum(y, height)};
}

bool Rect_SetXYWHClamped(miBox* box, int32_t x, int32_t y, int32_t width, int32_t height) {
    const int64_t x2 = int64_t{x} + std::max(width, 0);
    const int64_t y2 = int64_t{y} + std::max(height, 0);
    *box = {x, y, Saturate(x2), Saturate(y2)};
    // A stored edge that differs from its 64-bit sum was cut off: INT32_MAX + 1 is kept as
    // INT32_MAX, and the answer is false.
    return width >= 0 && height >= 0 && box->x2 == x2 && box->y2 == y2;
}

bool Rect_Equal(const miBox& a, const miBox& b) {
    return a == b || (Rect_IsEmpty(a) && Rect_IsEmpty(b));
}

bool Rect_SameSize(const miBox& a, const miBox& b) {
    if (Rect_IsEmpty(a) || Rect_IsEmpty(b)) {
        return Rect_IsEmpty(a) && Rect_IsEmpty(b);
    }
    // Rect_Width would not do here: it stops at INT32_MAX, so two different larger widths would
    // look the same.
    return int64_t{a.x2} - a.x1 == int64_t{b.x2} - b.x1 &&
           int64_t{a.y2} - a.y1 == int64_t{b.y2} - b.y1;
}

bool Rect_ContainsRect(const miBox& outer, const miBox& inner) {
    return outer.x1 <= inner.x1 && outer.y1 <= inner.y1 && outer.x2 >= inner.x2 &&
           outer.y2 >= inner.y2;
}

bool Rect_ContainsPoint(const miBox& box, miPoint point) {
    return box.x1 <= point.x && point.x < box.x2 && box.y1 <= point.y && point.y < box.y2;
}

int32_t Rect_PointDistance(const miBox& box, miPoint point) {
    const int64_t x = point.x;
    const int64_t y = point.y;
    // Each term tells how far the point lies beyond one side, negative when it is inside. The last
    // pixel is at x2 - 1, hence the subtraction. For {0, 0, 10, 10} and (12, 13) the terms are
    // -12, -13, 3 and 4, so the result is 4.
    return Saturate(
        std::max({box.x1 - x, box.y1 - y, x - (int64_t{box.x2} - 1), y - (int64_t{box.y2} - 1)}));
}

miBox Rect_Offset(const miBox& box, miPoint offset) { return Moved(box, offset.x, offset.y); }

miBox Rect_OffsetNegated(const miBox& box, miPoint offset) {
    // Widened before the negation, since -INT32_MIN doesn't fit into 32 bits.
    return Moved(box, -int64_t{offset.x}, -int64_t{offset.y});
}

bool Rect_Intersect(miBox* result, const miBox& a, const miBox& b) {
    // Boxes that lie apart give an inverted box, such as x from 20 to 10, which Rect_IsEmpty
    // counts as empty. The local copy lets `result` point to `a` or `b`.
    const miBox common = {std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2),
                          std::min(a.y2, b.y2)};
    if (result != nullptr) {
        *result = common;
    }
    return !Rect_IsEmpty(common);
}

void Rect_Union(miBox* box, const miBox& other) {
    // Empty boxes are sorted out first because Rect_Bounds would stretch to their coordinates.
    if (Rect_IsEmpty(*box)) {
        *box = other;
    } else if (!Rect_IsEmpty(other)) {
        *box = Rect_Bounds(*box, other);
    }
}

miBox Rect_Bounds(const miBox& a, const miBox& b) {
    return {std::min(a.x1, b.x1), std::min(a.y1, b.y1), std::max(a.x2, b.x2), std::max(a.y2, b.y2)};
}

bool Rect_ClipRelative(const miBox& frame, const miBox& box, miBox* relative, miBox* absolute) {
    const miPoint corner = {frame.x1, frame.y1};
    miBox common;
    // When nothing is visible, `common` may be inverted, and `absolute` receives it like that;
    // only `relative` is zeroed.
    const bool isVisible = Rect_Intersect(&common, box, frame);
    *relative = isVisible ? Rect_OffsetNegated(common, corner) : miBox{};
    *absolute = common;
    return isVisible;
}

miPoint Rect_MapPoint(const miBox& from, const miBox& to, miPoint point) {
    return {Saturate(int64_t{to.x1} + point.x - from.x1),
            Saturate(int64_t{to.y1} + point.y - from.y1)};
}

// Keeps the distance to each side, not the size: when the frame grows from 10 to 30, a box inset
// by 1 grows from 8 to 28.
miBox Rect_MapEdges(const miBox& from, const miBox& to, const miBox& box) {
    return {
        Saturate(int64_t{to.x1} + box.x1 - from.x1), Saturate(int64_t{to.y1} + box.y1 - from.y1),
        Saturate(int64_t{to.x2} + box.x2 - from.x2), Saturate(int64_t{to.y2} + box.y2 - from.y2)};
}

miBox Rect_MapEdgesScaled(const miBox& from, const miBox& to, const miBox& box) {
    const int32_t fromWidth = Rect_Width(from);
    const int32_t fromHeight = Rect_Height(from);
    const int32_t toWidth = Rect_Width(to);
    const int32_t toHeight = Rect_Height(to);
    // For a box inside `from`, the far distances are 0 or negative, so rounding towards 0 moves
    // those edges outwards. From 100 to 2 pixels, the span 50 to 51 becomes 1 to 2: 50 * 2 / 100
    // is 1, and -49 * 2 / 100 is 0.
    return {Saturate(to.x1 + Scaled(int64_t{box.x1} - from.x1, fromWidth, toWidth)),
            Saturate(to.y1 + Scaled(int64_t{box.y1} - from.y1, fromHeight, toHeight)),
            Saturate(to.x2 + Scaled(int64_t{box.x2} - from.x2, fromWidth, toWidth)),
            Saturate(to.y2 + Scaled(int64_t{box.y2} - from.y2, fromHeight, toHeight))};
}

bool Rect_ClipAndMapScaled(miBox* clippedSource, const miBox& source, const miBox& clip,
                           miBox* clippedDestination, const miBox& destination) {
    miBox common;
    miBox mapped = {};
    // A common part that isn't empty implies a source that isn't, so the mapping below has no
    // length of 0 to divide by.
    bool isVisible = Rect_Intersect(&common, source, clip) && !Rect_IsEmpty(destination);
    if (isVisible) {
        mapped = Rect_MapEdgesScaled(source, destination, common);
        isVisible = !Rect_IsEmpty(mapped);
    }
    if (clippedSource != nullptr) {
        *clippedSource = isVisible ? common : miBox{};
    }
    if (clippedDestination != nullptr) {
        *clippedDestination = isVisible ? mapped : miBox{};
    }
    return isVisible;
}

int32_t Rect_ScaleCoord(int32_t sourceStart, int32_t sourceLength, int32_t destinationStart,
                        int32_t destinationLength, int32_t value, RectRounding rounding,
                        RectLastPixel lastPixel) {
    const int64_t distance = int64_t{value} - sourceStart;
    // From 100 to 250 pixels, value 99 goes to 249 here; scaling alone would end at 247.
    if (lastPixel == RectLastPixel::LastToLast && distance == int64_t{sourceLength} - 1) {
        return Saturate(int64_t{destinationStart} + destinationLength - 1);
    }
    if (sourceLength <= 0) {
        return destinationStart;
    }
    const int64_t product = distance * destinationLength;
    int64_t quotient = product / sourceLength;  // rounded towards 0
    // The remainder has the sign of the product, so it tells which way the division rounded. -1 *
    // 250 / 100 is -2 with remainder -50: Floor corrects it to -3, Ceiling leaves it.
    const int64_t remainder = product % sourceLength;
    if (rounding == RectRounding::Floor && remainder < 0) {
        --quotient;
    } else if (rounding == RectRounding::Ceiling && remainder > 0) {
        ++quotient;
    }
    return Saturate(destinationStart + quotient);
}

miPoint Rect_MapPointScaled(const miBox& from, const miBox& to, miPoint point,
                            RectLastPixel lastPixel) {
    return {Rect_ScaleCoord(from.x1, Rect_Width(from), to.x1, Rect_Width(to), point.x,
                            RectRounding::Floor, lastPixel),
            Rect_ScaleCoord(from.y1, Rect_Height(from), to.y1, Rect_Height(to), point.y,
                            RectRounding::Floor, lastPixel)};
}

miBox Rect_MapRectScaled(const miBox& from, const miBox& to, const miBox& box,
                         RectFootprint footprint) {
    const int32_t fromWidth = Rect_Width(from);
    const int32_t fromHeight = Rect_Height(from);
    const int32_t toWidth = Rect_Width(to);
    const int32_t toHeight = Rect_Height(to);
    // Both sizes have to match. If one axis differs, the other goes through the steps below too
    // and also gets a margin when Grown.
    if (fromWidth == toWidth && fromHeight == toHeight) {
        return Moved(box, int64_t{to.x1} - from.x1, int64_t{to.y1} - from.y1);
    }
    const auto x = [&](int32_t value, RectRounding rounding) {
        return Rect_ScaleCoord(from.x1, fromWidth, to.x1, toWidth, value, rounding);
    };
    const auto y = [&](int32_t value, RectRounding rounding) {
        return Rect_ScaleCoord(from.y1, fromHeight, to.y1, toHeight, value, rounding);
    };
    // Near edges round down and far edges up, so partly touched pixels are included: 10 to 20
    // scaled by 0.33 is 3.3 to 6.6 and becomes 3 to 7.
    const miBox covered = {x(box.x1, RectRounding::Floor), y(box.y1, RectRounding::Floor),
                           x(box.x2, RectRounding::Ceiling), y(box.y2, RectRounding::Ceiling)};
    if (footprint == RectFootprint::Exact) {
        return covered;
    }
    const int64_t marginX = FilterMargin(fromWidth, toWidth);
    const int64_t marginY = FilterMargin(fromHeight, toHeight);
    return {Saturate(covered.x1 - marginX), Saturate(covered.y1 - marginY),
            Saturate(covered.x2 + marginX), Saturate(covered.y2 + marginY)};
}
