// Finds what has moved up or down on the screen, as text does when it scrolls, so that the client
// can copy it from what it has.
//
// For each line of each 64 pixels it keeps a hash of what the client has there. A line whose new
// hash is known from further up or down may be copied from there.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "lib/vnc/vncPicture.h"

struct VNCCopy {
    miBox to;
    miPoint from;
};

class VNCScroll {
  public:
    // From now on nothing is known of what the client has.
    void Reset() { lines_.clear(); }
    // To be called before the dirty parts are taken, all of which the client then gets. Takes those
    // that can be copied; the copies are to be made in their order, before anything else.
    std::vector<VNCCopy> Find(VNCPicture* picture);
    // These parts changed while they were sent, so it isn't known what the client got.
    void Forget(std::span<const miBox> changed);

  private:
    static constexpr int32_t kStripWidth = 64;

    uint64_t& Line(int32_t strip, int32_t y) {
        return lines_[static_cast<size_t>(strip) * static_cast<size_t>(height_) +
                      static_cast<size_t>(y)];
    }
    // Each cell is a strip's width and a tile's height.
    void Hash(const VNCPicture& picture, std::span<const miBox> cells);
    // One hash for a line across several strips; 0 when part of it isn't known.
    uint64_t Across(int32_t firstStrip, int32_t endStrip, int32_t y);

    int32_t width_ = 0;
    int32_t height_ = 0;
    std::vector<uint64_t> lines_;  // 0: not known; empty when nothing is
    std::array<uint32_t, kStripWidth * VNC_TILE_SIZE> pixels_;
};
