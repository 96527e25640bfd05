/*
 * Checks regions in three ways: small cases with boxes worked out by hand, random operations run
 * in step with Pixman, and allocations made to fail. Regions are mostly built by RegionOf and read
 * back through BoxesOf as vectors, so expectations cover how the pixels are divided into boxes and
 * in what order. The replaced malloc and realloc obey allocationsLeft, which the whole process
 * shares, so a test that sets it to zero must restore it before anything else allocates. Builds
 * with the address or thread sanitizer leave out both the replacements and the test that needs
 * them.
 */
#include "lib/region/miRegion.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pixman.h>

#include <ostream>
#include <random>
#include <vector>

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of miBox
// and not move into the unnamed one.
void PrintTo(const miBox& box, std::ostream* out) {
    *out << '{' << box.x1 << ", " << box.y1 << ", " << box.x2 << ", " << box.y2 << '}';
}

namespace {

// Allocations until one fails. Negative: none does.
int allocationsLeft = -1;

}  // namespace

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they have heaps of their own
// The C library's own entry points, through which the replacements reach the real heap without
// calling themselves.
extern "C" void* __libc_malloc(size_t size);
extern "C" void* __libc_realloc(void* block, size_t size);
// The compiler makes this of a realloc of nothing.
extern "C" void* malloc(size_t size) {
    // Refuses at zero but doesn't count down; only realloc uses up the allowance.
    return allocationsLeft == 0 ? nullptr : __libc_malloc(size);
}
extern "C" void* realloc(void* block, size_t size) {
    if (allocationsLeft == 0) {
        return nullptr;
    }
    // Takes one off a positive count and nothing off a negative one, so -1 stays unlimited.
    allocationsLeft -= allocationsLeft > 0;
    return __libc_realloc(block, size);
}
#endif

namespace {

using testing::ElementsAre;

// Copies the boxes, because the span is valid only until the region changes.
std::vector<miBox> BoxesOf(const miRegion& region) {
    const std::span<const miBox> boxes = miRegionBoxes(region);
    return {boxes.begin(), boxes.end()};
}

// Adds the boxes one at a time in the order given, with the region as both operand and result.
miRegion RegionOf(std::initializer_list<miBox> boxes) {
    miRegion region;
    for (const miBox& box : boxes) {
        EXPECT_TRUE(miRegionOpRect(&region, &region, box, miUnion));
    }
    return region;
}

TEST(Region, JoinsWhatBelongsTogether) {
    const miRegion sideBySide = RegionOf({{0, 0, 10, 10}, {10, 0, 20, 10}});
    EXPECT_THAT(BoxesOf(sideBySide), ElementsAre(miBox{0, 0, 20, 10}));
    EXPECT_EQ(sideBySide.data, nullptr);
    // The lower box comes first here, and the two must still become one band.
    EXPECT_THAT(BoxesOf(RegionOf({{0, 10, 10, 20}, {0, 0, 10, 10}})),
                ElementsAre(miBox{0, 0, 10, 20}));

    // Rows 0 to 4 belong to the first box alone and rows 10 to 14 to the second. In rows 5 to 9
    // they overlap and give one box from 0 to 15, hence three bands.
    const miRegion steps = RegionOf({{0, 0, 10, 10}, {5, 5, 15, 15}});
    EXPECT_THAT(BoxesOf(steps),
                ElementsAre(miBox{0, 0, 10, 5}, miBox{0, 5, 15, 10}, miBox{5, 10, 15, 15}));
    EXPECT_EQ(miRegionExtents(&steps), (miBox{0, 0, 15, 15}));

    miRegion frame(miBox{0, 0, 10, 10});
    EXPECT_TRUE(miRegionOpRect(&frame, &frame, {2, 2, 8, 8}, miSubtract));
    EXPECT_THAT(BoxesOf(frame), ElementsAre(miBox{0, 0, 10, 2}, miBox{0, 2, 2, 8},
                                            miBox{8, 2, 10, 8}, miBox{0, 8, 10, 10}));
}

TEST(Region, EmptyBoxesAddNothing) {
    // The second box is inverted, with x2 = 2 left of x1 = 9, and counts as empty too.
    miRegion region = RegionOf({{3, 3, 3, 9}, {9, 9, 2, 20}});
    EXPECT_FALSE(miRegionNotEmpty(&region));
    EXPECT_TRUE(miRegionIsValid(&region));
    region = RegionOf({{0, 0, 10, 10}, {20, 20, 30, 30}});
    // The box lies within the extents, 0 to 30, but between the columns of the two boxes, which
    // end at 10 and start at 20. Comparing extents alone can't find this result empty.
    EXPECT_TRUE(miRegionOpRect(&region, &region, {12, 0, 15, 30}, miIntersect));
    EXPECT_FALSE(miRegionNotEmpty(&region));
    EXPECT_EQ(region.data, &miEmptyData);
    EXPECT_EQ(region.extents, miBox{});
}

TEST(Region, TellsWhatItCovers) {
    const miRegion region = RegionOf({{0, 0, 10, 10}, {20, 0, 30, 10}, {0, 10, 30, 20}});
    // The upper band has a gap from x = 10 to 20, the lower one has none. {0, 5, 10, 15} is inside
    // although it takes a box from each band to cover it. The last box is wider than an int32_t
    // can express.
    static constexpr struct {
        miBox box;
        miRegionOverlap overlap;
    } kCases[] = {
        {{5, 2, 25, 8}, miRegionPart},
        {{1, 1, 9, 9}, miRegionIn},
        {{11, 0, 19, 10}, miRegionOut},
        {{0, 5, 10, 15}, miRegionIn},
        {{0, 0, 10, 21}, miRegionPart},
        {{5, 5, 5, 8}, miRegionOut},
        {{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, miRegionPart},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(miRegionContainsRect(&region, row.box), row.overlap)
            << testing::PrintToString(row.box);
    }
    miBox found;
    EXPECT_TRUE(miRegionContainsPoint(&region, 20, 9, &found));
    EXPECT_EQ(found, (miBox{20, 0, 30, 10}));
    // x2 and y2 are exclusive: x = 10 is already in the gap, and y = 20 is below the last row.
    EXPECT_FALSE(miRegionContainsPoint(&region, 10, 9, &found));
    EXPECT_FALSE(miRegionContainsPoint(&region, 0, 20, &found));

    // Out of order on purpose. At y = 5, the run from 5 to 25 is split by the gap into 5 to 10 and
    // 20 to 25, and the run from 12 to 18 vanishes in it. At y = 15, -5 to 5 loses its left half.
    // Row 99 is outside.
    miSpan spans[] = {{-5, 15, 10}, {5, 5, 20}, {0, 99, 10}, {12, 5, 6}};
    miSpan clipped[std::size(spans) * 2];
    ASSERT_EQ(miRegionMaxBandSize(&region), 2);
    ASSERT_EQ(miRegionClipSpans(&region, spans, clipped), 3);
    EXPECT_EQ(clipped[0].x, 5);
    EXPECT_EQ(clipped[0].width, 5);
    EXPECT_EQ(clipped[1].x, 20);
    EXPECT_EQ(clipped[1].width, 5);
    EXPECT_EQ(clipped[2].x, 0);
    EXPECT_EQ(clipped[2].y, 15);
    EXPECT_EQ(clipped[2].width, 5);
}

TEST(Region, MovesAndIsCutAtTheRange) {
    miRegion region = RegionOf({{0, 0, 10, 10}, {20, 0, 30, 10}, {0, 10, 10, 20}});
    miRegionTranslate(&region, 5, -5);
    EXPECT_THAT(BoxesOf(region),
                ElementsAre(miBox{5, -5, 15, 5}, miBox{25, -5, 35, 5}, miBox{5, 5, 15, 15}));
    // What is left of two bands is the same in both.
    miRegionTranslateClipped(&region, 0, 0, -10, 20);
    // The box from x = 25 is beyond the limit of 20. Without it both bands span 5 to 15 and must
    // be joined.
    EXPECT_THAT(BoxesOf(region), ElementsAre(miBox{5, -5, 15, 15}));
    // 5 + INT32_MAX doesn't fit in 32 bits; the sum must count as out of range, not wrap around to
    // the left.
    miRegionTranslate(&region, INT32_MAX, 0);
    EXPECT_FALSE(miRegionNotEmpty(&region));
}

// Pixman has regions of the same design, so the boxes must be the same, not only the pixels.
class Peer {
  public:
    Peer() { pixman_region32_init(&region); }
    ~Peer() { pixman_region32_fini(&region); }
    // A copy would share the block of boxes, and both destructors would free it.
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    std::vector<miBox> Boxes() {
        int count = 0;
        const pixman_box32_t* const boxes = pixman_region32_rectangles(&region, &count);
        std::vector<miBox> result;
        for (int i = 0; i < count; i++) {
            result.push_back({boxes[i].x1, boxes[i].y1, boxes[i].x2, boxes[i].y2});
        }
        return result;
    }

    pixman_region32_t region;
};

TEST(Region, HasTheSameBoxesAsPixmans) {
    // A fixed seed gives the same sequence in every run, so a reported round and step can be
    // reached again.
    std::mt19937 random(43);
    const auto number = [&random](int limit) { return static_cast<int>(random() % limit); };
    static constexpr struct {
        const char* name;
        miRegionOperation* ours;
        pixman_bool_t (*theirs)(pixman_region32_t*, const pixman_region32_t*,
                                const pixman_region32_t*);
    } kOperations[] = {
        {"union", miUnion, pixman_region32_union},
        {"intersect", miIntersect, pixman_region32_intersect},
        {"subtract", miSubtract, pixman_region32_subtract},
    };
    constexpr int kRegions = 4;
    for (int round = 0; round < 300; round++) {
        // At least 4, so that size / 3 below is never zero, which number() couldn't divide by.
        const int size = 4 + number(200);  // small ones touch often
        miRegion ours[kRegions];
        Peer theirs[kRegions];
        for (int step = 0; step < 60; step++) {
            const auto& operation = kOperations[number(3)];
            // Drawn independently, so the result is often one of the operands, or both operands
            // are the same region.
            const int result = number(kRegions);
            const int a = number(kRegions);
            const int b = number(kRegions);
            if (number(3) != 0) {  // keep them full
                const int x = number(size);
                const int y = number(size);
                const miBox box = {x, y, x + 1 + number(size / 3), y + 1 + number(size / 3)};
                ASSERT_TRUE(miRegionOpRect(&ours[result], &ours[a], box, miUnion));
                pixman_region32_union_rect(&theirs[result].region, &theirs[a].region, x, y,
                                           box.x2 - x, box.y2 - y);
            } else {
                ASSERT_TRUE(operation.ours(&ours[result], &ours[a], &ours[b]));
                operation.theirs(&theirs[result].region, &theirs[a].region, &theirs[b].region);
            }
            ASSERT_EQ(BoxesOf(ours[result]), theirs[result].Boxes())
                << "round " << round << ", step " << step << ": " << operation.name;
            ASSERT_TRUE(miRegionIsValid(&ours[result]));
        }
    }
}

TEST(Region, FromRectanglesInAnyOrder) {
    std::mt19937 random(7);
    // The round is also the number of rectangles, so the first one checks empty input.
    for (int round = 0; round < 200; round++) {
        std::vector<miRegionRect> rects;
        miRegion expected;
        for (int i = 0; i < round; i++) {
            // Width or height may come out as 0; such a rectangle must add nothing.
            const miRegionRect rect = {
                static_cast<int32_t>(random() % 100), static_cast<int32_t>(random() % 100),
                static_cast<uint16_t>(random() % 30), static_cast<uint16_t>(random() % 30)};
            rects.push_back(rect);
            miRegionOpRect(&expected, &expected,
                           {rect.x, rect.y, rect.x + rect.width, rect.y + rect.height}, miUnion);
        }
        const miRegion region = miRegionFromRects(rects);
        ASSERT_EQ(BoxesOf(region), BoxesOf(expected)) << round;
        ASSERT_TRUE(miRegionIsValid(&region));
    }

    miRegion apart(miBox{0, 0, 10, 10});
    const miRegion above(miBox{0, -10, 10, 0});
    const miRegion across(miBox{5, -5, 6, 5});
    // Starts as the opposite of what is expected first, so a normalize that leaves it unwritten is
    // noticed.
    bool overlap = true;
    // The two boxes meet at y = 0 without a common pixel: they are joined, yet don't overlap.
    EXPECT_TRUE(miRegionAppendRegion(&apart, &above));
    EXPECT_TRUE(miRegionNormalize(&apart, &overlap));
    EXPECT_FALSE(overlap);
    EXPECT_THAT(BoxesOf(apart), ElementsAre(miBox{0, -10, 10, 10}));
    // Lies wholly within the joined box, so only the overlap flag changes.
    EXPECT_TRUE(miRegionAppendRegion(&apart, &across));
    EXPECT_TRUE(miRegionNormalize(&apart, &overlap));
    EXPECT_TRUE(overlap);
    EXPECT_THAT(BoxesOf(apart), ElementsAre(miBox{0, -10, 10, 10}));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(Region, IsBrokenWhenMemoryRunsOut) {
    const miRegion a = RegionOf({{0, 0, 10, 10}, {20, 0, 30, 10}, {0, 20, 10, 30}});
    const miRegion b = RegionOf({{5, 5, 25, 25}, {40, 40, 50, 50}});
    for (miRegionOperation* operation : {miUnion, miIntersect, miSubtract}) {
        // A single box has no block of its own, so the result has no room to reuse and the
        // operation must allocate.
        miRegion result(miBox{1, 1, 2, 2});
        allocationsLeft = 0;
        const bool succeeded = operation(&result, &a, &b);
        // Restored before the expectations, which may allocate themselves.
        allocationsLeft = -1;
        EXPECT_FALSE(succeeded);
        EXPECT_EQ(result.data, &miBrokenData);
        EXPECT_EQ(result.extents, miBox{});
        EXPECT_FALSE(miRegionNotEmpty(&result));

        // Memory is available again, so this failure comes from the broken operand alone.
        EXPECT_FALSE(operation(&result, &a, &result));
        EXPECT_TRUE(miRegionIsBroken(&result));
        // Emptying ends the broken state, and the same region can then take a result.
        miRegionMakeEmpty(&result);
        EXPECT_TRUE(operation(&result, &a, &b));
    }
    miRegion copy;
    allocationsLeft = 0;
    const bool copied = miRegionCopy(&copy, &a);
    allocationsLeft = -1;
    EXPECT_FALSE(copied);
    EXPECT_TRUE(miRegionIsBroken(&copy));
}

#endif

}  // namespace
