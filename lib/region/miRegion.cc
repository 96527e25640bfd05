/*
 * Keeps sets of pixels as lists of boxes and does set arithmetic on them. The boxes of a band
 * share their rows and go from left to right; the bands go from the top down. A region of one box
 * keeps it in its extents and has null data; otherwise the data is the region's own block or a
 * shared one without room. Union, intersection and subtraction settle the simple cases first, and
 * then Combine passes pairs of bands through a BandWriter, which joins equal ones. Appending gives
 * up the order until miRegionNormalize restores it.
 */
#include "lib/region/miRegion.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "lib/log/log.h"

constinit const miBox miEmptyBox = {};
// The shared blocks have size 0, which tells them from a region's own block. They must never be
// freed or written, as many regions may point to them.
constinit miRegionData miEmptyData = {};
constinit miRegionData miBrokenData = {};
miRegion miBrokenRegion = [] {
    miRegion region;
    region.data = &miBrokenData;
    return region;
}();

namespace {

// A full block doubles up to this many boxes, and grows by a fixed step from there.
constexpr int32_t kDoublingLimit = 500;
constexpr int32_t kGrowthStep = 250;
// Blocks up to this size aren't made smaller.
constexpr int32_t kSmallBlock = 50;

miBox* Boxes(miRegionData* block) { return reinterpret_cast<miBox*>(block + 1); }

// A block with the boxes of `block`, which may be null, in its place. Null when there is no memory:
// `block` stays then.
miRegionData* Resize(miRegionData* block, int64_t size) {
    if (size > INT32_MAX) {
        return nullptr;
    }
    // Read before realloc, which may move the block, and written back with the new size. Callers
    // must not shrink a block below this count.
    const int32_t count = block != nullptr ? block->numRects : 0;
    void* const memory = realloc(block, sizeof(miRegionData) + size * sizeof(miBox));
    if (memory == nullptr) {
        return nullptr;
    }
    block = static_cast<miRegionData*>(memory);
    *block = {.size = static_cast<int32_t>(size), .numRects = count};
    return block;
}

// The region's own block, for the caller to free or use, or null. The region is empty then.
miRegionData* TakeBlock(miRegion* region) {
    // Leaves the region on the shared empty block, so freeing what is returned leaves no dangling
    // pointer. A shared block, or the null of a single box, comes back as null, which free
    // accepts.
    miRegionData* const data = std::exchange(region->data, &miEmptyData);
    return data != nullptr && data->size != 0 ? data : nullptr;
}

// Returns false so that a failing operation can end with it. The region is freed of its boxes but
// may still be copied, reset or destroyed.
bool SetBroken(miRegion* region) {
    free(TakeBlock(region));
    region->extents = miEmptyBox;
    region->data = &miBrokenData;
    return false;
}

// A list of boxes that grows by bands from the top down, and joins a band with the one above it
// when they are the same but for their rows.
class BandWriter {
  public:
    // Uses `block`, which may be null, and the memory for `expected` boxes.
    BandWriter(miRegionData* block, int32_t expected) : block_(block) {
        if (block_ != nullptr) {
            block_->numRects = 0;
        }
        // After this `block_` is null only if memory has run out, since Reserve asks for at least
        // one box. EndBand and Finish count on that.
        Reserve(expected);
    }
    ~BandWriter() { free(block_); }
    BandWriter(const BandWriter&) = delete;
    BandWriter& operator=(const BandWriter&) = delete;

    // Where up to `count` further boxes may be written. Null when memory has run out.
    miBox* Reserve(int32_t count) {
        // After one failure all later calls fail, so callers may skip their writing and leave the
        // report to Finish. A call may move the block, which ends the use of pointers from earlier
        // calls.
        if (isBroken_) {
            return nullptr;
        }
        const int32_t used = block_ != nullptr ? block_->numRects : 0;
        if (block_ == nullptr || block_->size - used < count) {
            // A full block of 8 boxes grows to 8 + 8 = 16, one of 600 to 600 + 250 = 850, or
            // further if `count` asks for more.
            const int32_t step = used > kDoublingLimit ? kGrowthStep : used;
            miRegionData* const larger = Resize(block_, int64_t{used} + std::max({count, step, 1}));
            if (larger == nullptr) {
                isBroken_ = true;
                return nullptr;
            }
            block_ = larger;
        }
        return Boxes(block_) + used;
    }

    // The boxes from the last Reserve up to `end` are a band.
    void EndBand(const miBox* end) {
        // The new boxes lie behind `numRects` and don't count yet. When the band is joined they
        // are simply left out of the count, and the next band overwrites them.
        miBox* const boxes = Boxes(block_);
        miBox* const band = boxes + block_->numRects;
        miBox* const above = boxes + lastBand_;
        const int64_t count = end - band;
        if (count == 0) {
            return;
        }
        const auto sameColumns = [](const miBox& a, const miBox& b) {
            return a.x1 == b.x1 && a.x2 == b.x2;
        };
        // Columns 0 to 10 and 20 to 30 for rows 0 to 5, then the same columns for rows 5 to 8,
        // become one band for rows 0 to 8. For the very first band `above` is `band` itself, and
        // the distance of 0 never equals `count`.
        if (band - above == count && above->y2 == band->y1 &&
            std::equal(above, band, band, sameColumns)) {
            std::for_each(above, band, [y2 = band->y2](miBox& box) { box.y2 = y2; });
            return;
        }
        lastBand_ = block_->numRects;
        block_->numRects += static_cast<int32_t>(count);
    }

    // Bands that are known not to join each other.
    void Append(std::span<const miBox> boxes) {
        // Leaves `lastBand_` as it is, so only Finish may follow, not another EndBand.
        if (miBox* const room = Reserve(static_cast<int32_t>(boxes.size())); room != nullptr) {
            std::copy(boxes.begin(), boxes.end(), room);
            block_->numRects += static_cast<int32_t>(boxes.size());
        }
    }

    // Makes the boxes the region's contents.
    bool Finish(miRegion* region) {
        if (isBroken_) {
            return SetBroken(region);
        }
        // Not earlier, because the region may be an operand whose boxes were read until now.
        free(TakeBlock(region));
        const int32_t count = block_->numRects;
        // TakeBlock has left the shared empty block in the region, and the extents shrink to their
        // upper left corner. The destructor frees the unused block.
        if (count == 0) {
            region->extents.x2 = region->extents.x1;
            region->extents.y2 = region->extents.y1;
            return true;
        }
        const miBox* const boxes = Boxes(block_);
        miBox extents = {boxes[0].x1, boxes[0].y1, boxes[0].x2, boxes[count - 1].y2};
        for (int32_t i = 1; i < count; i++) {
            extents.x1 = std::min(extents.x1, boxes[i].x1);
            extents.x2 = std::max(extents.x2, boxes[i].x2);
        }
        region->extents = extents;
        // A single box lives in the extents alone, with null data.
        if (count == 1) {
            region->data = nullptr;
            return true;
        }
        if (block_->size > kSmallBlock && count < block_->size / 2) {
            if (miRegionData* const smaller = Resize(block_, count); smaller != nullptr) {
                block_ = smaller;
            }
        }
        // The region owns the block now; the null left behind keeps the destructor from freeing
        // it.
        region->data = std::exchange(block_, nullptr);
        return true;
    }

  private:
    miRegionData* block_;
    int32_t lastBand_ = 0;  // the index of its first box
    bool isBroken_ = false;
};

// The first band of a list that isn't empty.
std::span<const miBox> FirstBand(std::span<const miBox> boxes) {
    size_t count = 1;
    while (count < boxes.size() && boxes[count].y1 == boxes[0].y1) {
        ++count;
    }
    return boxes.first(count);
}

// The three functions combine the boxes of two bands for the rows from `top` to `bottom`, write the
// result to `out`, and return its end. They write at most as many boxes as both bands have.

miBox* UniteBands(std::span<const miBox> a, std::span<const miBox> b, int32_t top, int32_t bottom,
                  miBox* out) {
    const miBox* nextA = a.data();
    const miBox* nextB = b.data();
    const miBox* const endA = nextA + a.size();
    const miBox* const endB = nextB + b.size();
    // Takes the next box from the left out of both lists. Either list may be empty, but not both
    // at once.
    const auto takeLeftmost = [&]() -> const miBox& {
        return nextB == endB || (nextA != endA && nextA->x1 < nextB->x1) ? *nextA++ : *nextB++;
    };
    const miBox& first = takeLeftmost();
    int32_t x1 = first.x1;
    int32_t x2 = first.x2;
    while (nextA != endA || nextB != endB) {
        const miBox& box = takeLeftmost();
        // Boxes that touch are joined too: 0 to 10 and 10 to 20 become 0 to 20. Otherwise the same
        // pixels could have different lists, and miRegionEqual would tell them apart.
        if (box.x1 <= x2) {
            x2 = std::max(x2, box.x2);
        } else {
            *out++ = {x1, top, x2, bottom};
            x1 = box.x1;
            x2 = box.x2;
        }
    }
    *out++ = {x1, top, x2, bottom};
    return out;
}

miBox* IntersectBands(std::span<const miBox> a, std::span<const miBox> b, int32_t top,
                      int32_t bottom, miBox* out) {
    // The box that ends first can't meet anything further right and is left behind, or both if
    // they end together. 0 to 10 and 20 to 30 against 5 to 25 give 5 to 10 and then 20 to 25.
    for (size_t i = 0, j = 0; i < a.size() && j < b.size();) {
        const int32_t x1 = std::max(a[i].x1, b[j].x1);
        const int32_t x2 = std::min(a[i].x2, b[j].x2);
        if (x1 < x2) {
            *out++ = {x1, top, x2, bottom};
        }
        i += a[i].x2 == x2;
        j += b[j].x2 == x2;
    }
    return out;
}

miBox* SubtractBands(std::span<const miBox> from, std::span<const miBox> what, int32_t top,
                     int32_t bottom, miBox* out) {
    size_t next = 0;
    for (const miBox& box : from) {
        int32_t x = box.x1;  // the pixels to its left are done
        // These end before this box starts, and so before every later one; `next` never has to go
        // back.
        while (next < what.size() && what[next].x2 <= x) {
            ++next;
        }
        // A box that reaches beyond this one stays for the next.
        for (size_t i = next; i < what.size() && what[i].x1 < box.x2; i++) {
            // Taking 4 to 14 from 0 to 10 and 12 to 20: the first box leaves 0 to 4, then `x` is
            // 14 and nothing more remains of it. `next` stays, so the second box also moves on to
            // 14 and leaves 14 to 20.
            if (x < what[i].x1) {
                *out++ = {x, top, what[i].x1, bottom};
            }
            x = what[i].x2;
        }
        if (x < box.x2) {
            *out++ = {x, top, box.x2, bottom};
        }
    }
    return out;
}

// Union keeps the rows of both, intersection those of neither, subtraction only those of the
// region it takes from.
enum class Alone { Drop, Keep };  // rows that only one of the regions has

// Walks two regions, which aren't empty, from the top down, and combines the bands that share rows.
template <auto combineBands, Alone aloneA, Alone aloneB>
bool Combine(miRegion* result, const miRegion* a, const miRegion* b) {
    // For a region of one box the span points at its extents, which Finish overwrites only after
    // the last read.
    std::span<const miBox> boxesA = miRegionBoxes(*a);
    std::span<const miBox> boxesB = miRegionBoxes(*b);
    // The block of an operand is read to the end, and freed when the result takes its place.
    BandWriter writer(result == a || result == b ? nullptr : TakeBlock(result),
                      static_cast<int32_t>(2 * std::max(boxesA.size(), boxesB.size())));
    const auto copyBand = [&writer](std::span<const miBox> band, int32_t top, int32_t bottom) {
        miBox* out = top < bottom ? writer.Reserve(static_cast<int32_t>(band.size())) : nullptr;
        if (out != nullptr) {
            for (const miBox& box : band) {
                *out++ = {box.x1, top, box.x2, bottom};
            }
            writer.EndBand(out);
        }
    };
    // A band that reaches further down than its partner stays for the next round, and `done` tells
    // how much of it is finished. So each copy starts at the band's top or at `done`, whichever is
    // lower down.
    int32_t done = std::min(boxesA[0].y1, boxesB[0].y1);  // the rows above are finished
    std::span<const miBox> bandA = FirstBand(boxesA);
    std::span<const miBox> bandB = FirstBand(boxesB);
    while (!boxesA.empty() && !boxesB.empty()) {
        const int32_t topA = bandA[0].y1;
        const int32_t topB = bandB[0].y1;
        // In a union, say A has a band for rows 0 to 20 and B has bands for 5 to 10 and 12 to 15.
        // The first round copies A for 0 to 5 and combines 5 to 10; the second copies A for 10 to
        // 12 and combines 12 to 15. Rows 15 to 20 are left to copyRest.
        if (aloneA == Alone::Keep && topA < topB) {
            copyBand(bandA, std::max(topA, done), std::min(bandA[0].y2, topB));
        }
        if (aloneB == Alone::Keep && topB < topA) {
            copyBand(bandB, std::max(topB, done), std::min(bandB[0].y2, topA));
        }
        const int32_t top = std::max(topA, topB);
        done = std::min(bandA[0].y2, bandB[0].y2);
        if (top < done) {
            miBox* const out = writer.Reserve(static_cast<int32_t>(bandA.size() + bandB.size()));
            // The writer remembers the failure, so the copies below write nothing and Finish marks
            // the result as broken.
            if (out == nullptr) {
                break;
            }
            writer.EndBand(combineBands(bandA, bandB, top, done, out));
        }
        const bool isDoneA = bandA[0].y2 == done;
        const bool isDoneB = bandB[0].y2 == done;
        if (isDoneA) {
            boxesA = boxesA.subspan(bandA.size());
            bandA = boxesA.empty() ? boxesA : FirstBand(boxesA);
        }
        if (isDoneB) {
            boxesB = boxesB.subspan(bandB.size());
            bandB = boxesB.empty() ? boxesB : FirstBand(boxesB);
        }
    }
    // Only the first remaining band can be partly done or join what was written. The others
    // already stood apart in their own region, so they are copied in one go.
    const auto copyRest = [&](std::span<const miBox> boxes, std::span<const miBox> band) {
        if (!boxes.empty()) {
            copyBand(band, std::max(band[0].y1, done), band[0].y2);
            writer.Append(boxes.subspan(band.size()));
        }
    };
    if (aloneA == Alone::Keep) {
        copyRest(boxesA, bandA);
    }
    if (aloneB == Alone::Keep) {
        copyRest(boxesB, bandB);
    }
    return writer.Finish(result);
}

bool Overlap(const miBox& a, const miBox& b) { return Rect_Intersect(nullptr, a, b); }

// The one box of the region holds all of `other`.
bool IsBoxAround(const miRegion* region, const miRegion* other) {
    return region->data == nullptr && Rect_ContainsRect(region->extents, other->extents);
}

// The sides are widened first, since a difference may not fit a signed 32-bit number. Each is
// below 2^32, so the product fits 64 bits.
uint64_t Area(const miBox& box) {
    return Rect_IsEmpty(box) ? 0
                             : static_cast<uint64_t>(int64_t{box.x2} - box.x1) *
                                   static_cast<uint64_t>(int64_t{box.y2} - box.y1);
}

// Boxes may overlap here and count several times, so the sum can pass 64 bits.
unsigned __int128 TotalArea(std::span<const miBox> boxes) {
    unsigned __int128 sum = 0;
    for (const miBox& box : boxes) {
        sum += Area(box);
    }
    return sum;
}

bool IsBefore(const miBox& a, const miBox& b) { return a.y1 != b.y1 ? a.y1 < b.y1 : a.x1 < b.x1; }

// Boxes in the order of a region, whose bands may still have to be joined.
bool AreBanded(std::span<const miBox> boxes) {
    // Neighbours are either in one band, left to right without overlap, or the second starts at or
    // below the bottom of the first. Boxes with equal tops but different bottoms fail.
    return std::adjacent_find(boxes.begin(), boxes.end(), [](const miBox& a, const miBox& b) {
               const bool isSameBand = a.y1 == b.y1 && a.y2 == b.y2 && a.x2 <= b.x1;
               return !isSameBand && a.y2 > b.y1;
           }) == boxes.end();
}

// Makes a region of boxes that are sorted and not empty. They may overlap.
bool UniteBoxes(miRegion* result, std::span<const miBox> boxes) {
    // Splits until each part is in order. A single box always is, so the recursion ends, and the
    // halves of a sorted list stay sorted.
    if (!AreBanded(boxes)) {
        miRegion lower;
        const size_t half = boxes.size() / 2;
        return UniteBoxes(result, boxes.first(half)) && UniteBoxes(&lower, boxes.subspan(half)) &&
               miUnion(result, result, &lower);
    }
    BandWriter writer(TakeBlock(result), static_cast<int32_t>(boxes.size()));
    while (!boxes.empty()) {
        const std::span<const miBox> band = FirstBand(boxes);
        miBox* const out = writer.Reserve(static_cast<int32_t>(band.size()));
        if (out == nullptr) {
            break;
        }
        // With an empty second list UniteBands just joins the boxes that touch.
        writer.EndBand(UniteBands(band, {}, band[0].y1, band[0].y2, out));
        boxes = boxes.subspan(band.size());
    }
    return writer.Finish(result);
}

// The boxes that reach below row `y`, in a list of bands.
std::span<const miBox> BoxesBelow(std::span<const miBox> boxes, int32_t y) {
    // A binary search, which works because the bottoms never decrease along a list of bands.
    const auto first = std::partition_point(boxes.begin(), boxes.end(),
                                            [y](const miBox& box) { return box.y2 <= y; });
    return boxes.subspan(first - boxes.begin());
}

// A region of appended boxes, which nothing but miRegionNormalize understands.
bool IsUnordered(const miRegion* region) {
    // miRegionAppendRegion leaves this sign: boxes, but extents of no width, which a region in
    // order can't have.
    return region->data != nullptr && region->data->numRects != 0 &&
           region->extents.x1 == region->extents.x2;
}

}  // namespace

miRegion::~miRegion() { free(TakeBlock(this)); }

miRegion* miRegionCreate(const miBox* box, int32_t capacity) {
    auto* const region = new (std::nothrow) miRegion;
    if (region == nullptr) {
        // Without memory the caller still gets a region it can pass around; miRegionDestroy knows
        // it and doesn't delete it.
        return &miBrokenRegion;
    }
    miRegionInit(region, box, capacity);
    return region;
}

void miRegionDestroy(miRegion* region) {
    if (region != &miBrokenRegion) {
        delete region;
    }
}

void miRegionInit(miRegion* region, const miBox* box, int32_t capacity) {
    *region = box != nullptr ? miRegion(*box) : miRegion();
    // The capacity is only a wish: without memory the region just has no room in advance.
    if (box == nullptr && capacity > 1) {
        if (miRegionData* const block = Resize(nullptr, capacity); block != nullptr) {
            region->data = block;
        }
    }
}

void miRegionReleaseData(miRegion* region) { miRegionMakeEmpty(region); }

std::span<const miBox> miRegionBoxes(const miRegion& region) {
    // The span points into the region itself, so it is good only until the region changes.
    if (region.data == nullptr) {
        return {&region.extents, 1};
    }
    return {Boxes(region.data), static_cast<size_t>(region.data->numRects)};
}

bool miRegionNotEmpty(const miRegion* region) {
    // Null data means one box. A broken region counts as empty here, so operations ask
    // miRegionIsBroken first.
    return region->data == nullptr || region->data->numRects != 0;
}

bool miRegionIsBroken(const miRegion* region) { return region->data == &miBrokenData; }

miBox miRegionExtents(const miRegion* region) { return region->extents; }

bool miRegionEqual(const miRegion* a, const miRegion* b) {
    // Comparing lists is enough because touching boxes and equal bands are joined when a region is
    // built, which leaves one list for the same pixels. The extents of empty regions don't matter.
    const std::span<const miBox> boxesA = miRegionBoxes(*a);
    const std::span<const miBox> boxesB = miRegionBoxes(*b);
    return std::equal(boxesA.begin(), boxesA.end(), boxesB.begin(), boxesB.end());
}

miRegionOverlap miRegionContainsRect(const miRegion* region, const miBox& box) {
    uint64_t covered = 0;  // no two boxes share pixels, so the areas tell
    for (const miBox& part : BoxesBelow(miRegionBoxes(*region), box.y1)) {
        if (part.y1 >= box.y2) {
            break;
        }
        miBox common;
        Rect_Intersect(&common, part, box);
        covered += Area(common);
    }
    return covered == 0 ? miRegionOut : covered == Area(box) ? miRegionIn : miRegionPart;
}

bool miRegionContainsPoint(const miRegion* region, int32_t x, int32_t y, miBox* found) {
    for (const miBox& box : BoxesBelow(miRegionBoxes(*region), y)) {
        // Only the first band that reaches below `y` can hold the point. It goes from left to
        // right, so once a box starts beyond `x`, no later one can fit.
        if (box.y1 > y || box.x1 > x) {
            return false;
        }
        if (x < box.x2) {
            if (found != nullptr) {
                *found = box;
            }
            return true;
        }
    }
    return false;
}

bool miRegionCopy(miRegion* result, const miRegion* source) {
    if (result == source) {
        return true;
    }
    // The extents take along the sign of a region with appended boxes, so its copy can still be
    // normalized.
    result->extents = source->extents;
    if (source->data == nullptr || source->data->numRects == 0) {
        // Room that the source has for boxes isn't copied; the shared blocks, which have none, are.
        const bool isShared = source->data == nullptr || source->data->size == 0;
        // What is passed on is the null of a single box or a shared block, so a copy of a broken
        // region is broken too.
        free(TakeBlock(result));
        result->data = isShared ? source->data : &miEmptyData;
        return true;
    }
    const std::span<const miBox> boxes = miRegionBoxes(*source);
    if (result->data == nullptr || result->data->size < source->data->numRects ||
        result->data->size == 0) {
        free(TakeBlock(result));
        miRegionData* const block = Resize(nullptr, source->data->numRects);
        if (block == nullptr) {
            return SetBroken(result);
        }
        result->data = block;
    }
    result->data->numRects = source->data->numRects;
    std::copy(boxes.begin(), boxes.end(), Boxes(result->data));
    return true;
}

bool miUnion(miRegion* result, const miRegion* a, const miRegion* b) {
    // Comes first, since a broken region would otherwise pass for an empty one.
    if (miRegionIsBroken(a) || miRegionIsBroken(b)) {
        return SetBroken(result);
    }
    if (a == b || !miRegionNotEmpty(b) || IsBoxAround(a, b)) {
        return miRegionCopy(result, a);
    }
    if (!miRegionNotEmpty(a) || IsBoxAround(b, a)) {
        return miRegionCopy(result, b);
    }
    return Combine<UniteBands, Alone::Keep, Alone::Keep>(result, a, b);
}

bool miIntersect(miRegion* result, const miRegion* a, const miRegion* b) {
    if (miRegionIsBroken(a) || miRegionIsBroken(b)) {
        return SetBroken(result);
    }
    if (!miRegionNotEmpty(a) || !miRegionNotEmpty(b) || !Overlap(a->extents, b->extents)) {
        miRegionMakeEmpty(result);
        return true;
    }
    if (a == b || IsBoxAround(b, a)) {
        return miRegionCopy(result, a);
    }
    if (IsBoxAround(a, b)) {
        return miRegionCopy(result, b);
    }
    // Two plain boxes need no bands. `common` is complete before `result` changes, which may be
    // one of the two.
    if (a->data == nullptr && b->data == nullptr) {
        miBox common;
        Rect_Intersect(&common, a->extents, b->extents);
        miRegionReset(result, common);
        return true;
    }
    return Combine<IntersectBands, Alone::Drop, Alone::Drop>(result, a, b);
}

bool miSubtract(miRegion* result, const miRegion* from, const miRegion* what) {
    if (miRegionIsBroken(from) || miRegionIsBroken(what)) {
        return SetBroken(result);
    }
    if (!miRegionNotEmpty(from) || !miRegionNotEmpty(what) ||
        !Overlap(from->extents, what->extents)) {
        return miRegionCopy(result, from);
    }
    if (from == what || IsBoxAround(what, from)) {
        miRegionMakeEmpty(result);
        return true;
    }
    return Combine<SubtractBands, Alone::Keep, Alone::Drop>(result, from, what);
}

bool miRegionInverse(miRegion* result, const miRegion* region, const miBox& box) {
    const miRegion whole(box);
    return miSubtract(result, &whole, region);
}

bool miRegionOpRect(miRegion* result, const miRegion* region, const miBox& box,
                    miRegionOperation* operation) {
    const miRegion other(box);
    return operation(result, region, &other);
}

bool miRegionSelectBoxes(miRegion* result, const miRegion* source,
                         bool (*predicate)(const miBox& box, void* data), void* data) {
    miRegion selected;
    for (const miBox& box : miRegionBoxes(*source)) {
        if (predicate(box, data)) {
            const miRegion part(box);
            miRegionAppendRegion(&selected, &part);
        }
    }
    // The boxes came in order, but dropping some can leave equal bands that touch, and the extents
    // have to be found. `source` may be `result`, as that changes only after the last box is read.
    miRegionNormalize(&selected, nullptr);
    *result = std::move(selected);
    return miRegionNotEmpty(result);
}

void miRegionMakeEmpty(miRegion* region) {
    free(TakeBlock(region));
    region->extents.x2 = region->extents.x1;
    region->extents.y2 = region->extents.y1;
}

void miRegionReset(miRegion* region, const miBox& box) { *region = miRegion(box); }

void miRegionTranslate(miRegion* region, int32_t dx, int32_t dy) {
    miRegionTranslateClipped(region, dx, dy, miRegionMinCoordinate, miRegionMaxCoordinate);
}

void miRegionTranslateClipped(miRegion* region, int32_t dx, int32_t dy, int32_t low, int32_t high) {
    // Cut first: then no sum can leave 32 bits, and bands that the cut made equal are joined.
    const auto before = [](int32_t limit, int32_t distance) {
        return static_cast<int32_t>(
            std::clamp<int64_t>(int64_t{limit} - distance, INT32_MIN, INT32_MAX));
    };
    // With limits of 0 and 100 and a `dx` of 30, columns -30 to 70 are kept: a box from 60 to 90
    // is cut to 60 to 70 and moves to 90 to 100.
    const miBox range = {before(low, dx), before(low, dy), before(high, dx), before(high, dy)};
    // Broken and empty regions leave here, so the loop below changes only a block of the region's
    // own.
    if (!miRegionOpRect(region, region, range, miIntersect) || !miRegionNotEmpty(region)) {
        return;
    }
    const auto move = [dx, dy](miBox& box) {
        box = {box.x1 + dx, box.y1 + dy, box.x2 + dx, box.y2 + dy};
    };
    move(region->extents);
    if (region->data != nullptr) {
        std::for_each_n(Boxes(region->data), region->data->numRects, move);
    }
}

miRegion miRegionFromRects(std::span<const miRegionRect> rects) {
    return miRegionFromRectsClipped(rects, miRegionMinCoordinate, miRegionMaxCoordinate);
}

miRegion miRegionFromRectsClipped(std::span<const miRegionRect> rects, int32_t low, int32_t high) {
    miRegion region;
    const miBox range = {low, low, high, high};
    // The pieces are only collected here and put in order once at the end. If an append runs out
    // of memory the region is broken, and later appends keep it so.
    for (const miRegionRect& rect : rects) {
        miBox box;
        Rect_SetXYWHClamped(&box, rect.x, rect.y, rect.width, rect.height);
        if (Rect_Intersect(&box, box, range)) {
            const miRegion part(box);
            miRegionAppendRegion(&region, &part);
        }
    }
    miRegionNormalize(&region, nullptr);
    return region;
}

bool miRegionAppendRegion(miRegion* region, const miRegion* source) {
    if (miRegionIsBroken(region) || miRegionIsBroken(source)) {
        return SetBroken(region);
    }
    if (!miRegionNotEmpty(source)) {
        return true;
    }
    if (!miRegionNotEmpty(region)) {
        // The first piece keeps its order and extents; it takes a second one to make the region
        // unordered.
        return miRegionCopy(region, source);
    }
    const auto added = static_cast<int32_t>(miRegionBoxes(*source).size());
    const std::span<const miBox> boxes = miRegionBoxes(*region);
    if (region->data == nullptr || region->data->size - region->data->numRects < added) {
        // At least doubles the room, so a long series of appends seldom moves the boxes: 3 boxes
        // and 1 more make a block for 6.
        const auto used = static_cast<int64_t>(boxes.size());
        miRegionData* const block =
            Resize(region->data, used + std::max<int64_t>({added, used, 1}));
        if (block == nullptr) {
            return SetBroken(region);
        }
        if (region->data == nullptr) {
            // A single box exists only in the extents, so it must be in the block before they lose
            // their width below.
            Boxes(block)[0] = region->extents;
            block->numRects = 1;
        }
        region->data = block;
    }
    // Only now, since a region may be appended to itself.
    std::copy_n(miRegionBoxes(*source).begin(), added,
                Boxes(region->data) + region->data->numRects);
    region->data->numRects += added;
    // The sign that IsUnordered looks for; miRegionNormalize works out the real extents.
    region->extents.x2 = region->extents.x1;
    return true;
}

bool miRegionNormalize(miRegion* region, bool* overlap) {
    bool hasOverlap = false;
    if (IsUnordered(region)) {
        const std::span<miBox> boxes(Boxes(region->data), region->data->numRects);
        if (!std::is_sorted(boxes.begin(), boxes.end(), IsBefore)) {
            std::sort(boxes.begin(), boxes.end(), IsBefore);
        }
        miRegion united;
        UniteBoxes(&united, boxes);
        // Pixels that boxes share count more than once in the first sum: two boxes of 100 pixels
        // that share 50 give 200 against 150. Boxes that only touch give equal sums.
        hasOverlap = TotalArea(boxes) != TotalArea(miRegionBoxes(united));
        *region = std::move(united);
    }
    if (overlap != nullptr) {
        *overlap = hasOverlap;
    }
    return !miRegionIsBroken(region);
}

int32_t miRegionClipSpans(const miRegion* region, std::span<miSpan> spans, miSpan* clipped) {
    const auto isAbove = [](const miSpan& a, const miSpan& b) { return a.y < b.y; };
    // This reorders the caller's spans. With rows ascending, each search below can start where the
    // last one ended.
    if (!std::is_sorted(spans.begin(), spans.end(), isAbove)) {
        std::sort(spans.begin(), spans.end(), isAbove);
    }
    miSpan* next = clipped;
    std::span<const miBox> boxes = miRegionBoxes(*region);
    for (const miSpan& span : spans) {
        boxes = BoxesBelow(boxes, span.y);
        // Just one band can hold the row, so `clipped` needs room for up to miRegionMaxBandSize
        // pieces for each span. A span from 0 to 30 across boxes 5 to 10 and 20 to 40 becomes one
        // at 5 of width 5 and one at 20 of width 10.
        for (const miBox& box : boxes) {
            if (box.y1 > span.y) {
                break;
            }
            const int64_t x1 = std::max(box.x1, span.x);
            const int64_t x2 = std::min<int64_t>(box.x2, int64_t{span.x} + span.width);
            if (x1 < x2) {
                *next++ = {static_cast<int32_t>(x1), span.y, static_cast<int32_t>(x2 - x1)};
            }
        }
    }
    return static_cast<int32_t>(next - clipped);
}

int32_t miRegionMaxBandSize(const miRegion* region) {
    size_t largest = 0;
    for (std::span<const miBox> boxes = miRegionBoxes(*region); !boxes.empty();) {
        const size_t size = FirstBand(boxes).size();
        largest = std::max(largest, size);
        boxes = boxes.subspan(size);
    }
    return static_cast<int32_t>(largest);
}

uint32_t miRegionArea(const miRegion* region) {
    // The boxes share no pixels, so the sum of their areas is the number of pixels; its low 32
    // bits are returned.
    return static_cast<uint32_t>(TotalArea(miRegionBoxes(*region)));
}

bool miRegionIsValid(const miRegion* region) {
    const std::span<const miBox> boxes = miRegionBoxes(*region);
    const miBox& extents = region->extents;
    if (boxes.empty()) {
        return extents.x1 == extents.x2 && extents.y1 == extents.y2;
    }
    miBox bounds = boxes[0];
    for (const miBox& box : boxes) {
        if (Rect_IsEmpty(box)) {
            return false;
        }
        bounds = Rect_Bounds(bounds, box);
    }
    // A single box belongs in the extents with null data, so a block that holds just one isn't
    // valid. Appended boxes fail at the extents, which have no width then.
    return bounds == extents && AreBanded(boxes) && (region->data == nullptr || boxes.size() > 1);
}

int32_t miRegionPrint(const miRegion* region) {
    const std::span<const miBox> boxes = miRegionBoxes(*region);
    const auto count = static_cast<int32_t>(boxes.size());
    const miBox& extents = region->extents;
    Warning("num: %d size: %d\n", count, region->data == nullptr ? 0 : region->data->size);
    Warning("extents: %d %d %d %d\n", extents.x1, extents.y1, extents.x2, extents.y2);
    for (const miBox& box : boxes) {
        Warning("%4d %4d %4d %4d", box.x1, box.y1, box.x2, box.y2);
    }
    Warning("\n");
    return count;
}
