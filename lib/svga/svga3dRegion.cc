/*
 * Works on boxes one axis at a time: each public function hands its x, y and z to the same small
 * helper, so a rule about a span holds alike in all three. Ends of spans are formed in 64 bits, by
 * subtraction after a check, or with a saturating add, because positions and sizes may lie
 * anywhere in 32 bits. Functions on copies split a copy into its source and destination regions,
 * which share one size, and reuse the region functions where they can. Mapping between boxes moves
 * when the sizes are equal and otherwise scales in 128 bits.
 */
#include "lib/svga/svga3dRegion.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "lib/svga/svga3dSize.h"

namespace {

// Testing the start first keeps `limit - start` from wrapping. An empty span that starts right at
// the limit counts as inside.
constexpr bool SpanIsInside(uint32_t start, uint32_t length, uint32_t limit) {
    return start <= limit && length <= limit - start;
}

// The ends are 64-bit sums, so a span that reaches past 32 bits still compares correctly. An empty
// span overlaps nothing, as its end is no greater than its start.
constexpr bool SpansOverlap(uint32_t a, uint32_t aLength, uint32_t b, uint32_t bLength) {
    return std::max(a, b) < std::min(uint64_t{a} + aLength, uint64_t{b} + bLength);
}

// The blocks that `length` pixels from `start` on touch.
constexpr uint32_t BlocksTouched(uint32_t start, uint32_t length, uint32_t block) {
    // Only the offset within the first block matters, and the rest is a division that rounds up.
    // Pixels 3 and 4 with blocks of 4 give (3 + 2 + 3) / 4 = 2. An empty span gives 0 on a block's
    // edge but 1 inside a block.
    return static_cast<uint32_t>((uint64_t{start % block} + length + block - 1) / block);
}

bool IsEmpty(const Svga3dCopyRegion& copy) {
    return copy.width == 0 || copy.height == 0 || copy.depth == 0;
}

constexpr int32_t SaturateSigned(int64_t value) {
    using Limits = std::numeric_limits<int32_t>;
    return static_cast<int32_t>(std::clamp<int64_t>(value, Limits::min(), Limits::max()));
}

enum class Rounding { Down, Up };

// One axis of two boxes. The product needs up to 66 bits.
int32_t MapCoordinate(int64_t value, int32_t from, uint32_t fromSize, int32_t to, uint32_t toSize,
                      Rounding rounding) {
    // A side of 0 has no scale, and dividing by it would be undefined.
    if (fromSize == 0)
        return to;
    // `value` can be the end of a region, beyond 32 bits, so the difference alone may need more
    // than 32 bits before it is multiplied.
    const __int128 product = __int128{toSize} * (value - from);
    __int128 scaled = product / fromSize;
    const __int128 rest = product % fromSize;
    // Division truncates towards 0, so a negative quotient with a rest is one too high for
    // rounding down. Scaling -1 from size 10 to 3 gives -3 / 10 = 0 with rest -3, and so -1.
    if (rounding == Rounding::Down && rest < 0)
        scaled--;
    if (rounding == Rounding::Up && rest > 0)
        scaled++;
    // What is out of range here is still out of range after `to` is added.
    constexpr int64_t kFar = int64_t{1} << 40;
    // The clamp has to come before the cast, since the quotient may not fit in 64 bits.
    return SaturateSigned(to + static_cast<int64_t>(std::clamp<__int128>(scaled, -kFar, kFar)));
}

bool HaveSameSize(const Svga3dBox& a, const Svga3dBox& b) {
    return a.width == b.width && a.height == b.height && a.depth == b.depth;
}

}  // namespace

bool SVGA3dRegion_Clip(const Svga3dExtent& extent, const Svga3dRegion& region, Svga3dRegion* out) {
    // A start at or past the edge leaves nothing, and ruling it out here keeps the subtractions
    // below from wrapping. An image with a side of 0 always ends here.
    if (region.x >= extent.width || region.y >= extent.height || region.z >= extent.depth)
        return false;
    *out = {region.x,
            region.y,
            region.z,
            std::min(region.width, extent.width - region.x),
            std::min(region.height, extent.height - region.y),
            std::min(region.depth, extent.depth - region.z)};
    // Reads `out` and not `region`, which may be the same object and already overwritten. A region
    // that was empty from the start also fails here.
    return out->width != 0 && out->height != 0 && out->depth != 0;
}

bool SVGA3dCopyRegion_Clip(const Svga3dExtent* source, const Svga3dExtent* destination,
                           const Svga3dCopyRegion& copy, Svga3dCopyRegion* out) {
    // Takes the place of a null image, so that the same comparisons and minimums serve both cases.
    constexpr Svga3dExtent kNoLimit = {UINT32_MAX, UINT32_MAX, UINT32_MAX};
    const Svga3dExtent& src = source ? *source : kNoLimit;
    const Svga3dExtent& dst = destination ? *destination : kNoLimit;
    if (copy.srcX >= src.width || copy.x >= dst.width || copy.srcY >= src.height ||
        copy.y >= dst.height || copy.srcZ >= src.depth || copy.z >= dst.depth)
        return false;
    // Only the size shrinks; both positions stay. Each length is the least of what was asked and
    // what is left in either image: 9 pixels from 2 in a source of 10 to 4 in a destination of 8
    // become min(9, 8, 4) = 4.
    Svga3dCopyRegion clipped = copy;
    clipped.width = std::min({copy.width, src.width - copy.srcX, dst.width - copy.x});
    clipped.height = std::min({copy.height, src.height - copy.srcY, dst.height - copy.y});
    clipped.depth = std::min({copy.depth, src.depth - copy.srcZ, dst.depth - copy.z});
    *out = clipped;
    return !IsEmpty(clipped);
}

bool SVGA3dRegion_IsInside(const Svga3dRegion& region, const Svga3dExtent& extent) {
    return SpanIsInside(region.x, region.width, extent.width) &&
           SpanIsInside(region.y, region.height, extent.height) &&
           SpanIsInside(region.z, region.depth, extent.depth);
}

bool SVGA3dCopyRegion_IsInside(const Svga3dCopyRegion& copy, const Svga3dExtent& source,
                               const Svga3dExtent& destination) {
    return SVGA3dRegion_IsInside(SVGA3dCopyRegion_Source(copy), source) &&
           SVGA3dRegion_IsInside(SVGA3dCopyRegion_Destination(copy), destination);
}

bool SVGA3dRegion_Overlaps(const Svga3dRegion& a, const Svga3dRegion& b) {
    return SpansOverlap(a.x, a.width, b.x, b.width) && SpansOverlap(a.y, a.height, b.y, b.height) &&
           SpansOverlap(a.z, a.depth, b.z, b.depth);
}

bool SVGA3dCopyRegion_SelfOverlaps(const Svga3dCopyRegion& copy) {
    // Compares the coordinates of both ends directly, which means something only if they refer to
    // the same image.
    return SVGA3dRegion_Overlaps(SVGA3dCopyRegion_Source(copy), SVGA3dCopyRegion_Destination(copy));
}

Svga3dRegion SVGA3dRegion_ToBlocks(const Svga3dExtent& block, const Svga3dRegion& region) {
    // The start rounds down to the block that holds it, and the count allows for the pixels this
    // adds in front.
    return {region.x / block.width,
            region.y / block.height,
            region.z / block.depth,
            BlocksTouched(region.x, region.width, block.width),
            BlocksTouched(region.y, region.height, block.height),
            BlocksTouched(region.z, region.depth, block.depth)};
}

Svga3dRegion SVGA3dRegion_FromBlocks(const Svga3dExtent& block, const Svga3dRegion& blocks) {
    return {blocks.x * block.width,     blocks.y * block.height,      blocks.z * block.depth,
            blocks.width * block.width, blocks.height * block.height, blocks.depth * block.depth};
}

bool SVGA3dRegion_IsBlockAligned(const Svga3dExtent& block, const Svga3dRegion& region) {
    // A region is aligned if going to blocks and back changes nothing. With blocks of 4, 3 + 2
    // becomes blocks 0 and 1, which are pixels 0 + 8, so it is not.
    return SVGA3dRegion_FromBlocks(block, SVGA3dRegion_ToBlocks(block, region)) == region;
}

Svga3dCopyRegion SVGA3dCopyRegion_ToBlocks(const Svga3dExtent& block,
                                           const Svga3dCopyRegion& copy) {
    // Source and destination may start at different offsets within their blocks, but the result
    // has one size for both. The larger offset touches at least as many blocks, so it decides: 4
    // pixels from 3 to 4 have offsets 3 and 0, and give 2 blocks.
    const auto cover = [](uint32_t start, uint32_t srcStart, uint32_t length, uint32_t size) {
        return BlocksTouched(std::max(start % size, srcStart % size), length, size);
    };
    return {copy.x / block.width,
            copy.y / block.height,
            copy.z / block.depth,
            cover(copy.x, copy.srcX, copy.width, block.width),
            cover(copy.y, copy.srcY, copy.height, block.height),
            cover(copy.z, copy.srcZ, copy.depth, block.depth),
            copy.srcX / block.width,
            copy.srcY / block.height,
            copy.srcZ / block.depth};
}

void SVGA3dCopyRegion_Bounds(std::span<const Svga3dCopyRegion> copies, Svga3dExtent* source,
                             Svga3dExtent* destination) {
    // Widens the bounds to the end of the region. An empty region still counts up to its start.
    const auto grow = [](Svga3dExtent* bounds, const Svga3dRegion& region) {
        bounds->width = std::max(bounds->width, SVGA3dSize_Add(region.x, region.width));
        bounds->height = std::max(bounds->height, SVGA3dSize_Add(region.y, region.height));
        bounds->depth = std::max(bounds->depth, SVGA3dSize_Add(region.z, region.depth));
    };
    Svga3dExtent src = {}, dst = {};
    for (const Svga3dCopyRegion& copy : copies) {
        grow(&src, SVGA3dCopyRegion_Source(copy));
        grow(&dst, SVGA3dCopyRegion_Destination(copy));
    }
    if (source)
        *source = src;
    if (destination)
        *destination = dst;
}

Svga3dExtent SVGA3dExtent_MipLevel(const Svga3dExtent& extent, uint32_t level) {
    const auto shrink = [level](uint32_t size) {
        // Shifting a 32-bit value by 32 or more is undefined, and by then every size has come down
        // to 1 anyway.
        return level < 32 ? std::max(size >> level, 1u) : 1u;
    };
    return {shrink(extent.width), shrink(extent.height), shrink(extent.depth)};
}

bool SVGA3dExtent_CheckMipSizes(std::span<const Svga3dExtent> sizes, uint32_t mipCount,
                                bool isCube) {
    constexpr size_t kCubeFaces = 6;
    const size_t faces = isCube ? kCubeFaces : 1;
    // Refusing 0 levels also ensures that `sizes[0]` exists and that the modulo below has a
    // divisor.
    if (mipCount == 0 || sizes.size() != faces * mipCount)
        return false;
    const Svga3dExtent& base = sizes[0];
    if (base.width == 0 || base.height == 0 || base.depth == 0)
        return false;
    const uint32_t largest = std::max({base.width, base.height, base.depth});
    // A full chain has as many levels as the largest side has bits: 8 gives 8, 4, 2 and 1, so 4.
    // Beyond that, MipLevel would go on returning 1 and the comparison below would accept the
    // extra levels.
    if (mipCount > static_cast<uint32_t>(std::bit_width(largest)))
        return false;
    for (size_t i = 0; i < sizes.size(); i++) {
        // The remainder is the level within a face, so every face is held against the first size.
        // With 4 levels, index 5 is level 1 of the second face.
        if (sizes[i] != SVGA3dExtent_MipLevel(base, static_cast<uint32_t>(i % mipCount)))
            return false;
    }
    return true;
}

Svga3dPoint SVGA3dBox_MapPoint(const Svga3dBox& from, const Svga3dBox& to,
                               const Svga3dPoint& point) {
    // A plain move is exact, and it also keeps the offset on an axis where both sizes are 0, which
    // scaling would drop.
    if (HaveSameSize(from, to)) {
        return {SaturateSigned(int64_t{point.x} - from.x + to.x),
                SaturateSigned(int64_t{point.y} - from.y + to.y),
                SaturateSigned(int64_t{point.z} - from.z + to.z)};
    }
    return {MapCoordinate(point.x, from.x, from.width, to.x, to.width, Rounding::Down),
            MapCoordinate(point.y, from.y, from.height, to.y, to.height, Rounding::Down),
            MapCoordinate(point.z, from.z, from.depth, to.z, to.depth, Rounding::Down)};
}

Svga3dBox SVGA3dBox_MapRegion(const Svga3dBox& from, const Svga3dBox& to, const Svga3dBox& region) {
    const Svga3dPoint start = SVGA3dBox_MapPoint(from, to, {region.x, region.y, region.z});
    // The region's own size is kept, even where the start has saturated.
    if (HaveSameSize(from, to))
        return {start.x, start.y, start.z, region.width, region.height, region.depth};
    const auto length = [](int32_t first, int64_t end, int32_t fromStart, uint32_t fromSize,
                           int32_t toStart, uint32_t toSize) {
        // The end rounds up while the start was rounded down, so the result covers all that the
        // region covers. From 10 + 10 to 0 + 3, region 11 + 5 starts at 3 / 10, down to 0, and
        // ends at 18 / 10, up to 2.
        const int32_t last = MapCoordinate(end, fromStart, fromSize, toStart, toSize, Rounding::Up);
        // The two ends can be up to 2^32 - 1 apart, which an int32_t subtraction could not hold.
        return static_cast<uint32_t>(int64_t{last} - first);
    };
    return {
        start.x,
        start.y,
        start.z,
        length(start.x, int64_t{region.x} + region.width, from.x, from.width, to.x, to.width),
        length(start.y, int64_t{region.y} + region.height, from.y, from.height, to.y, to.height),
        length(start.z, int64_t{region.z} + region.depth, from.z, from.depth, to.z, to.depth)};
}
