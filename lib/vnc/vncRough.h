// Which parts of its picture a client has only roughly, since they were sent as JPEG. Parts that
// haven't changed for a moment are then due to be sent exactly.
//
// Boxes are whole tiles of VNC_TILE_SIZE, as far as the frame buffer has them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "lib/region/rect.h"

class VNCRough {
  public:
    // The client has a new frame buffer, all of which is going to be sent.
    void Reset(int32_t width, int32_t height);
    void Sent(const miBox& box, bool isExact);
    // The client copies a box to here, from anywhere in its picture.
    void Copied(const miBox& to, miPoint from);

    // Has to be called some times a second to let parts become due, while there are rough ones.
    void Pass(int64_t nowUs);
    bool IsAny() const { return isAny_; }
    bool IsDue() const { return isDue_; }
    // Up to `count` boxes of parts that are due, none larger than `size`. They count as sent.
    std::vector<miBox> TakeDue(miPoint size, size_t count);

  private:
    enum State : uint8_t { Exact, Fresh, Waiting, Due };  // of a tile

    // Half-open, in tiles, and inside the picture.
    miBox TilesOf(const miBox& box) const;
    State& Tile(int32_t column, int32_t row) {
        return tiles_[static_cast<size_t>(row * columns_ + column)];
    }

    int32_t columns_ = 0;
    int32_t rows_ = 0;
    std::vector<State> tiles_;
    bool isAny_ = false;
    bool isDue_ = false;
    int64_t lastPassUs_ = 0;
};
