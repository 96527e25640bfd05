/*
 * Pins down the results at the edges of the number range, for empty boxes and for fractions of a
 * pixel, where a change in the order of clamping or rounding would show first. Most tests compare
 * whole boxes, so one expectation covers all four coordinates, and the PrintTo overloads make a
 * mismatch readable.
 */
#include "lib/region/rect.h"

#include <gtest/gtest.h>

#include <ostream>

// Has to stay outside the unnamed namespace: GoogleTest finds it by argument-dependent lookup,
// which searches the namespace of miBox.
void PrintTo(const miBox& box, std::ostream* out) {
    *out << '{' << box.x1 << ", " << box.y1 << ", " << box.x2 << ", " << box.y2 << '}';
}
void PrintTo(const miPoint& point, std::ostream* out) {
    *out << '(' << point.x << ", " << point.y << ')';
}

namespace {

constexpr int32_t kMin = INT32_MIN;
constexpr int32_t kMax = INT32_MAX;

TEST(Rect, SizesFromOutsideAreClamped) {
    // The last row is the largest width from the lowest start: kMin + kMax is -1, which fits, so
    // it counts as exact. In the third row kMax + 1 doesn't fit, and the edge stays at kMax.
    static constexpr struct {
        int32_t x, width;
        int32_t x2;
        bool isExact;
    } kCases[] = {
        {5, 10, 15, true}, {5, 0, 5, true},        {kMax, 1, kMax, false},
        {7, -3, 7, false}, {kMin, kMax, -1, true},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << row.x << " + " << row.width);
        miBox box;
        // The other axis gets a start of 0 and a size of 1, which can't fail, so the returned flag
        // comes from the row alone. The second call below swaps the axes.
        EXPECT_EQ(Rect_SetXYWHClamped(&box, row.x, 0, row.width, 1), row.isExact);
        EXPECT_EQ(box, (miBox{row.x, 0, row.x2, 1}));
        EXPECT_EQ(Rect_SetXYWHClamped(&box, 0, row.x, 1, row.width), row.isExact);
        EXPECT_EQ(box, (miBox{0, row.x, 1, row.x2}));
    }
    miBox wrapped;
    Rect_SetXYWH(&wrapped, kMax, 0, 1, 1);
    EXPECT_EQ(wrapped, (miBox{kMax, 0, kMin, 1}));
}

TEST(Rect, EmptyBoxesAreAllTheSame) {
    // This one is empty in both axes, the next one only in x: it still has a height of 7.
    constexpr miBox kEmpty = {5, 5, 5, 5};
    constexpr miBox kOtherEmpty = {1, 2, 1, 9};
    constexpr miBox kBox = {0, 0, 10, 10};
    EXPECT_TRUE(Rect_Equal(kEmpty, kOtherEmpty));
    EXPECT_TRUE(Rect_SameSize(kEmpty, kOtherEmpty));
    EXPECT_FALSE(Rect_Equal(kEmpty, kBox));
    EXPECT_FALSE(Rect_SameSize(kBox, kEmpty));
    EXPECT_TRUE(Rect_SameSize(kBox, {-5, 7, 5, 17}));

    miBox box = kEmpty;
    // From here on each union starts from the result of the one before, so the order of the steps
    // matters.
    Rect_Union(&box, kOtherEmpty);
    EXPECT_EQ(box, kOtherEmpty);
    Rect_Union(&box, kBox);
    EXPECT_EQ(box, kBox);
    // Without width it must add nothing; taking the bounds would give {0, 0, 100, 200}.
    Rect_Union(&box, {100, 100, 100, 200});
    EXPECT_EQ(box, kBox);
    Rect_Union(&box, {5, -5, 20, 5});
    EXPECT_EQ(box, (miBox{0, -5, 20, 10}));

    EXPECT_FALSE(Rect_Intersect(&box, kBox, {10, 0, 20, 10}));  // they only touch
    // The box is written although the call returned false: the larger left edge and the smaller
    // right edge are both 10.
    EXPECT_EQ(box, (miBox{10, 0, 10, 10}));
}

TEST(Rect, MovingStopsAtTheLimits) {
    EXPECT_EQ(Rect_Offset({0, 0, 10, kMax}, {5, 5}), (miBox{5, 5, 15, kMax}));
    // -2 - kMax is one below kMin, and 0 - kMin is one above kMax, so both saturate; 10 - kMax
    // still fits.
    EXPECT_EQ(Rect_OffsetNegated({-2, 0, 10, 10}, {kMax, kMin}),
              (miBox{kMin, kMax, 10 - kMax, kMax}));
    EXPECT_EQ(Rect_MapPoint({kMin, 0, 0, 0}, {kMax, 10, kMax, 20}, {0, 3}), (miPoint{kMax, 13}));
    EXPECT_EQ(Rect_MapEdges({0, 0, 10, 10}, {100, 100, 130, 130}, {1, 1, 9, 9}),
              (miBox{101, 101, 129, 129}));
}

TEST(Rect, DistanceOfAPoint) {
    constexpr miBox kBox = {0, 0, 10, 10};
    // The point is 5 pixels from the first column and row but 4 from the last, pixel 9, and the
    // nearer side counts.
    EXPECT_EQ(Rect_PointDistance(kBox, {5, 5}), -4);
    EXPECT_EQ(Rect_PointDistance(kBox, {9, 5}), 0);
    EXPECT_EQ(Rect_PointDistance(kBox, {12, 13}), 4);
    // Even x2 - 1 leaves 32 bits here. The distance is 2^32 before it is cut to kMax.
    EXPECT_EQ(Rect_PointDistance({kMin, 0, kMin, 0}, {kMax, 0}), kMax);
}

TEST(Rect, ScaledCoordinates) {
    // The scale is 2.5: 99 lies at 247.5 and -1 at -2.5, so Floor and Ceiling differ on both sides
    // of 0.
    static constexpr struct {
        int32_t value;
        RectRounding rounding;
        RectLastPixel lastPixel;
        int32_t result;
    } kCases[] = {
        {99, RectRounding::Floor, RectLastPixel::Scaled, 247},
        {99, RectRounding::Floor, RectLastPixel::LastToLast, 249},
        {99, RectRounding::Ceiling, RectLastPixel::Scaled, 248},
        {-1, RectRounding::Floor, RectLastPixel::Scaled, -3},
        {-1, RectRounding::Ceiling, RectLastPixel::Scaled, -2},
        {kMax, RectRounding::Floor, RectLastPixel::Scaled, kMax},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(Rect_ScaleCoord(0, 100, 0, 250, row.value, row.rounding, row.lastPixel),
                  row.result)
            << row.value;
    }
    // A source without length sends any value to the start of the destination.
    EXPECT_EQ(Rect_ScaleCoord(0, 0, 7, 250, 5, RectRounding::Floor), 7);
}

TEST(Rect, ScaledBoxesCoverWhatTheyTouch) {
    constexpr miBox kFrame = {0, 0, 100, 100};
    constexpr miBox kBox = {10, 10, 20, 20};
    static constexpr struct {
        miBox to;
        RectFootprint footprint;
        miBox result;
    } kCases[] = {
        {{0, 0, 200, 200}, RectFootprint::Exact, {20, 20, 40, 40}},
        {{0, 0, 200, 200}, RectFootprint::Grown, {19, 19, 41, 41}},
        {{50, 50, 150, 150}, RectFootprint::Grown, {60, 60, 70, 70}},  // the same size
        {{0, 0, 33, 33}, RectFootprint::Exact, {3, 3, 7, 7}},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::PrintToString(row.to));
        EXPECT_EQ(Rect_MapRectScaled(kFrame, row.to, kBox, row.footprint), row.result);
    }
    // The last pixels are 50 + 200 - 1 and 0 + 50 - 1, one axis growing and the other shrinking.
    EXPECT_EQ(Rect_MapPointScaled(kFrame, {50, 0, 250, 50}, {99, 99}, RectLastPixel::LastToLast),
              (miPoint{249, 49}));
}

TEST(Rect, ClipsSourceAndDestinationTogether) {
    constexpr miBox kSource = {0, 0, 100, 100};
    constexpr miBox kDestination = {0, 0, 200, 200};
    miBox source = kSource;
    miBox destination = kDestination;
    // Both results overwrite the arguments they are computed from, which works only while
    // everything is read before the first write.
    EXPECT_TRUE(
        Rect_ClipAndMapScaled(&source, source, {50, 0, 150, 100}, &destination, destination));
    EXPECT_EQ(source, (miBox{50, 0, 100, 100}));
    EXPECT_EQ(destination, (miBox{100, 0, 200, 200}));
    // What is less than a pixel of the destination takes that pixel.
    EXPECT_TRUE(
        Rect_ClipAndMapScaled(&source, kSource, {50, 0, 51, 100}, &destination, {0, 0, 2, 2}));
    // Column 50 of 100 starts at 1 of 2, and its far edge is rounded up to 2.
    EXPECT_EQ(destination, (miBox{1, 0, 2, 2}));
    // The clip begins at 100, just where the source ends, so they share no pixel.
    EXPECT_FALSE(
        Rect_ClipAndMapScaled(&source, kSource, {100, 0, 150, 100}, &destination, kDestination));
    EXPECT_EQ(source, miBox{});
    EXPECT_EQ(destination, miBox{});
    EXPECT_FALSE(
        Rect_ClipAndMapScaled(nullptr, kSource, {100, 0, 150, 100}, nullptr, kDestination));

    miBox relative;
    miBox absolute;
    EXPECT_TRUE(Rect_ClipRelative({100, 100, 200, 200}, {150, 50, 250, 150}, &relative, &absolute));
    EXPECT_EQ(absolute, (miBox{150, 100, 200, 150}));
    EXPECT_EQ(relative, (miBox{50, 0, 100, 50}));
    EXPECT_FALSE(Rect_ClipRelative({100, 100, 200, 200}, {0, 0, 50, 50}, &relative, &absolute));
    EXPECT_EQ(relative, miBox{});
}

}  // namespace
