#include "lib/raster/rasterScale.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <span>
#include <vector>

#include "lib/raster/rasterops.h"

// Positions in the source are counted in 65536ths of a pixel, from the corner of the source
// rectangle. Rows are first scaled horizontally, each source row once, and the results then
// vertically.

namespace {

constexpr int64_t kOne = int64_t{1} << 32;
constexpr int64_t kHalf = kOne / 2;

enum class Method { Copy, Twice, Nearest, Linear, Average };

// One axis of the mapping.
struct Axis {
    Axis(int32_t sourceLength, int32_t destinationLength, int32_t clipStart, RasterFilter filter)
        : step((sourceLength * kOne + destinationLength - 1) / destinationLength),
          first(clipStart * step),
          last((sourceLength - 1) * kOne) {
        if (step == kOne) {
            method = Method::Copy;
        } else if (filter == RasterFilter::Nearest && step == kHalf) {
            method = Method::Twice;
        } else if (filter == RasterFilter::Nearest) {
            method = Method::Nearest;
        } else if (step < 2 * kOne) {
            // Between the two source pixels that are nearest to the middle of the destination's.
            first += step / 2 - kHalf;
            method = Method::Linear;
        } else {
            method = Method::Average;  // of all that the destination's pixel covers
        }
    }

    // The source pixel at a position, which may lie outside.
    int64_t PixelAt(int64_t position) const {
        return std::clamp<int64_t>(position, 0, last) / kOne;
    }

    int64_t step;   // from one pixel of the destination to the next
    int64_t first;  // where the clip's first pixel is
    int64_t last;   // where the last source pixel is
    Method method;
};

// The weight of the second of two pixels between which a position is, of 256.
constexpr uint32_t WeightAt(int64_t position) {
    constexpr int64_t kUnit = kOne / 256;
    return static_cast<uint32_t>(((position & (kOne - 1)) + kUnit / 2) / kUnit);
}

// The four channels of a pixel with 8 bits of room above each, in the order 0, 2, 1, 3.
constexpr uint64_t kChannels = 0x00FF00FF00FF00FF;
constexpr uint64_t Spread(uint32_t pixel) { return (pixel | uint64_t{pixel} << 24) & kChannels; }
constexpr uint32_t Gather(uint64_t channels) {
    return static_cast<uint32_t>(channels | channels >> 24);
}

constexpr uint32_t Mix(uint32_t a, uint32_t b, uint32_t weightOfB) {
    return Gather((Spread(a) * (256 - weightOfB) + Spread(b) * weightOfB) >> 8 & kChannels);
}

// The part of a source pixel in the average that makes a pixel of the destination.
struct Share {
    int32_t pixel;
    uint16_t weight;  // of 256 in all, so that sums of channels fit into 16 bits
    bool isLast;      // of its destination pixel
};
constexpr uint32_t kRounding = 128;  // half of what the sums are divided by

// For `count` pixels of the destination: what the steps from one to the next cover.
std::vector<Share> SharesOf(const Axis& axis, int32_t count) {
    std::vector<Share> shares;
    if (axis.method != Method::Average) {
        return shares;
    }
    shares.reserve(count * (axis.step / kOne + 2));
    const float scale = 256.0f / static_cast<float>(axis.step);
    int64_t start = axis.first;
    for (int32_t i = 0; i < count; i++, start += axis.step) {
        const int64_t end = start + axis.step;
        uint32_t weightSoFar = 0;
        for (int64_t position = start; position < end;) {
            const int64_t pixel = axis.PixelAt(position);
            position = std::min((position / kOne + 1) * kOne, end);
            const bool isLast = position == end;
            const float weight = isLast ? 256 : static_cast<float>(position - start) * scale + 0.5f;
            shares.push_back(
                {.pixel = static_cast<int32_t>(pixel),
                 .weight = static_cast<uint16_t>(static_cast<uint32_t>(weight) - weightSoFar),
                 .isLast = isLast});
            weightSoFar = static_cast<uint32_t>(weight);
        }
    }
    return shares;
}

void ScaleRow(uint32_t* destination, int32_t width, const uint32_t* source, const Axis& axis,
              std::span<const Share> shares) {
    constexpr uint64_t kNoSums = kRounding * (kChannels / 0xFF);  // in each channel
    int64_t x = axis.first;
    uint32_t* const end = destination + width;
    switch (axis.method) {
        case Method::Copy:
            memcpy(destination, source + x / kOne, width * sizeof *source);
            break;
        case Method::Twice:
            source += x / kOne;
            if (x % kOne != 0) {
                *destination++ = *source++;
                width--;
            }
            for (int32_t i = 0; i < width / 2; i++) {
                destination[2 * i] = destination[2 * i + 1] = source[i];
            }
            if (width % 2 != 0) {
                destination[width - 1] = source[width / 2];
            }
            break;
        case Method::Nearest:
            for (; destination != end; x += axis.step) {
                *destination++ = source[axis.PixelAt(x)];
            }
            break;
        case Method::Linear:
            for (; destination != end && x < 0; x += axis.step) {
                *destination++ = source[0];
            }
            for (; destination != end && x < axis.last; x += axis.step) {
                const int64_t i = x / kOne;
                *destination++ = Mix(source[i], source[i + 1], WeightAt(x));
            }
            std::fill(destination, end, source[axis.last / kOne]);
            break;
        case Method::Average:
            for (uint64_t sums = kNoSums; const Share& share : shares) {
                sums += Spread(source[share.pixel]) * share.weight;
                if (share.isLast) {
                    *destination++ = Gather(sums >> 8 & kChannels);
                    sums = kNoSums;
                }
            }
            break;
    }
}

// Source rows, horizontally scaled. The two that were asked for last are kept.
class Rows {
  public:
    Rows(const uint8_t* source, uint32_t stride, const Axis& x, int32_t width)
        : source_(source),
          stride_(stride),
          x_(x),
          width_(width),
          shares_(SharesOf(x, width)),
          pixels_(size_t{2} * width) {}

    const uint32_t* Get(int64_t row) {
        const size_t slot = row % 2;
        uint32_t* const pixels = pixels_.data() + slot * width_;
        if (rows_[slot] != row) {
            rows_[slot] = row;
            ScaleRow(pixels, width_, reinterpret_cast<const uint32_t*>(source_ + row * stride_), x_,
                     shares_);
        }
        return pixels;
    }

  private:
    const uint8_t* const source_;
    const int64_t stride_;
    const Axis& x_;
    const int32_t width_;
    const std::vector<Share> shares_;
    std::vector<uint32_t> pixels_;
    std::array<int64_t, 2> rows_ = {-1, -1};
};

void MixRows(uint32_t* destination, const uint32_t* a, const uint32_t* b, uint32_t weightOfB,
             int32_t width) {
    auto* const to = reinterpret_cast<uint8_t*>(destination);
    const auto* const bytesA = reinterpret_cast<const uint8_t*>(a);
    const auto* const bytesB = reinterpret_cast<const uint8_t*>(b);
    const auto weightB = static_cast<uint16_t>(weightOfB);
    const auto weightA = static_cast<uint16_t>(256 - weightOfB);
#pragma GCC ivdep
    for (size_t i = 0; i < width * sizeof *a; i++) {
        to[i] = static_cast<uint8_t>(
            static_cast<uint16_t>(bytesA[i] * weightA + bytesB[i] * weightB) >> 8);
    }
}

void AddRow(std::span<uint16_t> sums, const uint32_t* row, uint16_t weight) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(row);
#pragma GCC ivdep
    for (size_t i = 0; i < sums.size(); i++) {
        sums[i] = static_cast<uint16_t>(sums[i] + bytes[i] * weight);
    }
}

}  // namespace

void Raster_ScaleImage(void* destination, uint32_t destinationStride, const miBox& destinationRect,
                       const miBox& clip, const void* source, uint32_t sourceStride,
                       const miBox& sourceRect, RasterFilter filter) {
    if (Rect_IsEmpty(destinationRect) || Rect_IsEmpty(sourceRect) || Rect_IsEmpty(clip)) {
        return;
    }
    const Axis x(Rect_Width(sourceRect), Rect_Width(destinationRect), clip.x1 - destinationRect.x1,
                 filter);
    const Axis y(Rect_Height(sourceRect), Rect_Height(destinationRect),
                 clip.y1 - destinationRect.y1, filter);
    const int32_t width = Rect_Width(clip);
    const int32_t height = Rect_Height(clip);
    uint8_t* to = static_cast<uint8_t*>(destination) + int64_t{clip.y1} * destinationStride +
                  int64_t{clip.x1} * int64_t{sizeof(uint32_t)};
    const uint8_t* const from = static_cast<const uint8_t*>(source) +
                                int64_t{sourceRect.y1} * sourceStride +
                                int64_t{sourceRect.x1} * int64_t{sizeof(uint32_t)};
    if (x.method == Method::Copy && y.method == Method::Copy) {
        Raster_CopyRect(to, destinationStride, from, sourceStride, sizeof(uint32_t),
                        static_cast<uint32_t>(x.first / kOne),
                        static_cast<uint32_t>(y.first / kOne), 0, 0, width, height);
        return;
    }

    Rows rows(from, sourceStride, x, width);
    const std::vector<Share> rowShares = SharesOf(y, height);
    auto nextShare = rowShares.begin();
    const size_t rowBytes = width * sizeof(uint32_t);
    std::vector<uint16_t> sums(y.method == Method::Average ? rowBytes : 0);
    int64_t position = y.first;
    for (int32_t row = 0; row < height; row++, to += destinationStride, position += y.step) {
        auto* const pixels = reinterpret_cast<uint32_t*>(to);
        if (y.method == Method::Linear) {
            const uint32_t* const upper = rows.Get(y.PixelAt(position));
            const uint32_t* const lower = rows.Get(y.PixelAt(position + kOne));
            MixRows(pixels, upper, lower, WeightAt(position), width);
        } else if (y.method == Method::Average) {
            std::ranges::fill(sums, kRounding);
            do {
                AddRow(sums, rows.Get(nextShare->pixel), nextShare->weight);
            } while (!nextShare++->isLast);
            std::ranges::transform(sums, to, [](uint16_t sum) { return sum >> 8; });
        } else {
            memcpy(pixels, rows.Get(y.PixelAt(position)), rowBytes);
        }
    }
}
