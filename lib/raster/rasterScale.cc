#include "lib/raster/rasterScale.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <vector>

#include "lib/raster/rasterops.h"

// Positions in the source are counted in 65536ths of a pixel, from the corner of the source
// rectangle. Rows are first scaled horizontally, each source row once, and the results then
// vertically.

namespace {

constexpr int64_t kOne = 0x10000;
constexpr int64_t kHalf = kOne / 2;

enum class Method { Copy, Nearest, Linear, Average };

// One axis of the mapping.
struct Axis {
    Axis(int32_t sourceLength, int32_t destinationLength, int32_t clipStart, RasterFilter filter)
        : step(sourceLength * kOne / destinationLength),
          first(clipStart * step),
          last((sourceLength - 1) * kOne) {
        if (step == kOne) {
            method = Method::Copy;
        } else if (filter == RasterFilter::Nearest) {
            method = Method::Nearest;
        } else {
            // The filters start from the middle of the destination's pixel.
            first += step / 2 - kHalf;
            method = step < 2 * kOne ? Method::Linear : Method::Average;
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
    return static_cast<uint32_t>(((position & (kOne - 1)) + 128) >> 8);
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

// A pixel's channels as numbers that can be summed up.
using Sum = float __attribute__((vector_size(16)));
using Channels = uint8_t __attribute__((vector_size(4)));

Sum ChannelsOf(uint32_t pixel) {
    return __builtin_convertvector(reinterpret_cast<Channels&>(pixel), Sum);
}

uint32_t PixelOf(Sum sum) {
    using Integers = int32_t __attribute__((vector_size(16)));
    const auto channels =
        __builtin_convertvector(__builtin_convertvector(sum + 0.5f, Integers), Channels);
    return reinterpret_cast<const uint32_t&>(channels);
}

// Calls add(pixel, its share) for the source pixels that a step from `position` on covers.
template <typename Function>
void ForCovered(const Axis& axis, int64_t position, Function add) {
    const float share = 1.0f / static_cast<float>(axis.step);
    const int64_t end = position + axis.step;
    while (position < end) {
        const int64_t next = std::min((position / kOne + 1) * kOne, end);
        add(axis.PixelAt(position), static_cast<float>(next - position) * share);
        position = next;
    }
}

void ScaleRow(uint32_t* destination, int32_t width, const uint32_t* source, const Axis& axis) {
    int64_t x = axis.first;
    uint32_t* const end = destination + width;
    switch (axis.method) {
        case Method::Copy:
            memcpy(destination, source + x / kOne, width * sizeof *source);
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
            for (; destination != end; x += axis.step) {
                Sum sum = {};
                ForCovered(axis, x, [&](int64_t pixel, float share) {
                    sum += ChannelsOf(source[pixel]) * share;
                });
                *destination++ = PixelOf(sum);
            }
            break;
    }
}

// Source rows, horizontally scaled. The two that were asked for last are kept.
class Rows {
  public:
    Rows(const uint8_t* source, uint32_t stride, const Axis& x, int32_t width)
        : source_(source), stride_(stride), x_(x), width_(width), pixels_(size_t{2} * width) {}

    const uint32_t* Get(int64_t row) {
        const size_t slot = row % 2;
        uint32_t* const pixels = pixels_.data() + slot * width_;
        if (rows_[slot] != row) {
            rows_[slot] = row;
            ScaleRow(pixels, width_, reinterpret_cast<const uint32_t*>(source_ + row * stride_),
                     x_);
        }
        return pixels;
    }

  private:
    const uint8_t* const source_;
    const int64_t stride_;
    const Axis& x_;
    const int32_t width_;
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
    std::vector<Sum> sums(y.method == Method::Average ? width : 0);
    int64_t position = y.first;
    for (int32_t row = 0; row < height; row++, to += destinationStride, position += y.step) {
        auto* const pixels = reinterpret_cast<uint32_t*>(to);
        if (y.method == Method::Linear) {
            const uint32_t* const upper = rows.Get(y.PixelAt(position));
            const uint32_t* const lower = rows.Get(y.PixelAt(position + kOne));
            MixRows(pixels, upper, lower, WeightAt(position), width);
        } else if (y.method == Method::Average) {
            std::fill(sums.begin(), sums.end(), Sum{});
            ForCovered(y, position, [&](int64_t sourceRow, float share) {
                const uint32_t* const scaled = rows.Get(sourceRow);
                for (int32_t i = 0; i < width; i++) {
                    sums[i] += ChannelsOf(scaled[i]) * share;
                }
            });
            std::transform(sums.begin(), sums.end(), pixels, PixelOf);
        } else {
            memcpy(pixels, rows.Get(y.PixelAt(position)), width * sizeof *pixels);
        }
    }
}
