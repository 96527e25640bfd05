// The colours of a small part of the picture, in the order in which they were first seen.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

class VNCPalette {
  public:
    static constexpr size_t kMaxColours = 256;

    // At most `limit` colours from now on.
    void Reset(size_t limit) {
        limit_ = limit;
        count_ = 0;
        if (++generation_ == 0) {  // slots of 65536 resets ago would seem to be in use
            slots_ = {};
            generation_ = 1;
        }
    }
    // The pixel's index, or -1 when there are too many colours.
    int Add(uint32_t pixel) {
        size_t at = pixel * kHashFactor >> kHashShift;
        while (slots_[at].generation == generation_) {
            if (slots_[at].pixel == pixel) {
                return slots_[at].index;
            }
            at = (at + 1) % slots_.size();
        }
        if (count_ == limit_) {
            return -1;
        }
        slots_[at] = {pixel, generation_, static_cast<uint16_t>(count_)};
        colours_[count_] = pixel;
        return static_cast<int>(count_++);
    }
    std::span<uint32_t> colours() { return std::span(colours_).first(count_); }
    size_t size() const { return count_; }

  private:
    struct Slot {
        uint32_t pixel;
        uint16_t generation;
        uint16_t index;
    };
    static constexpr uint32_t kHashFactor = 2654435769;  // 2^32 by the golden ratio
    static constexpr unsigned kHashShift = 22;

    std::array<Slot, 1024> slots_ = {};
    std::array<uint32_t, kMaxColours> colours_;
    size_t count_ = 0;
    size_t limit_ = kMaxColours;
    uint16_t generation_ = 0;
};
