/*
 * Ages each tile of the client's picture from Fresh through Waiting to Due, so that what went out
 * roughly is sent again once it has been left alone. Sent and Copied set the states, Pass moves
 * them on by the clock, and TakeDue joins Due tiles into boxes and marks them Exact. The flags
 * isAny_ and isDue_ let calls return early; they may stay true too long, but are not false while
 * such a tile exists.
 */
#include "lib/vnc/vncRough.h"

#include <algorithm>

#include "lib/vnc/vnc.h"

namespace {

// A part is due between one and two of these after it was sent.
constexpr int64_t kPeriodUs = 400'000;

int32_t TilesFor(int32_t pixels) { return (pixels + VNC_TILE_SIZE - 1) / VNC_TILE_SIZE; }

}  // namespace

void VNCRough::Reset(int32_t width, int32_t height) {
    columns_ = TilesFor(width);
    rows_ = TilesFor(height);
    tiles_.assign(static_cast<size_t>(columns_) * static_cast<size_t>(rows_), Exact);
    isAny_ = isDue_ = false;
}

// Rounds outwards, so a tile that is merely touched counts too.
miBox VNCRough::TilesOf(const miBox& box) const {
    return {std::max(box.x1 / VNC_TILE_SIZE, 0), std::max(box.y1 / VNC_TILE_SIZE, 0),
            std::min(TilesFor(box.x2), columns_), std::min(TilesFor(box.y2), rows_)};
}

void VNCRough::Sent(const miBox& box, bool isExact) {
    if (isExact && !isAny_) {
        return;
    }
    const miBox tiles = TilesOf(box);
    for (int32_t row = tiles.y1; row < tiles.y2; row++) {
        // Rough again means Fresh again, so a part that keeps changing doesn't become due.
        std::fill_n(&Tile(tiles.x1, row), tiles.x2 - tiles.x1, isExact ? Exact : Fresh);
    }
    isAny_ |= !isExact;
}

void VNCRough::Copied(const miBox& to, miPoint from) {
    if (!isAny_) {
        return;
    }
    // Source and target may overlap, so the states are read from a copy.
    const std::vector<State> before = tiles_;
    const miBox tiles = TilesOf(to);
    for (int32_t row = tiles.y1; row < tiles.y2; row++) {
        for (int32_t column = tiles.x1; column < tiles.x2; column++) {
            const int32_t x = from.x + column * VNC_TILE_SIZE - to.x1;
            const int32_t y = from.y + row * VNC_TILE_SIZE - to.y1;
            // A source that isn't aligned to tiles touches up to four of them, and one rough tile
            // among them makes the target rough.
            const miBox source = TilesOf({x, y, x + VNC_TILE_SIZE, y + VNC_TILE_SIZE});
            bool isExact = true;
            for (int32_t i = source.y1; i < source.y2; i++) {
                for (int32_t j = source.x1; j < source.x2; j++) {
                    isExact &= before[static_cast<size_t>(i * columns_ + j)] == Exact;
                }
            }
            Tile(column, row) = isExact ? Exact : Fresh;
        }
    }
}

void VNCRough::Pass(int64_t nowUs) {
    if (!isAny_ || nowUs - lastPassUs_ < kPeriodUs) {
        return;
    }
    lastPassUs_ = nowUs;
    isAny_ = false;
    for (State& tile : tiles_) {
        if (tile != Exact) {
            // With passes at 400 and 800 ms, a tile sent at 300 ms is Waiting at the first and Due
            // at the second, 500 ms after it was sent.
            tile = tile == Fresh ? Waiting : Due;
            isAny_ = true;
            isDue_ |= tile == Due;
        }
    }
}

std::vector<miBox> VNCRough::TakeDue(miPoint size, size_t count) {
    std::vector<miBox> boxes;
    if (!isDue_) {
        return boxes;
    }
    const int32_t mostColumns = size.x / VNC_TILE_SIZE;
    const int32_t mostRows = size.y / VNC_TILE_SIZE;
    const auto isRowDue = [&](const miBox& box, int32_t row) {
        return std::all_of(&Tile(box.x1, row), &Tile(box.x1, row) + (box.x2 - box.x1),
                           [](State tile) { return tile == Due; });
    };
    for (auto next = std::ranges::find(tiles_, Due); next != tiles_.end();
         next = std::find(next, tiles_.end(), Due)) {
        // Reached only with another Due tile at hand, so isDue_ rightly stays true for the next
        // call.
        if (boxes.size() == count) {
            return boxes;
        }
        const auto index = static_cast<int32_t>(next - tiles_.begin());
        miBox box = {index % columns_, index / columns_, index % columns_ + 1,
                     index / columns_ + 1};
        // Grows to the right first, then down by rows that are Due over the whole width. A `size`
        // below one tile still gives one tile.
        while (box.x2 < columns_ && box.x2 - box.x1 < mostColumns && Tile(box.x2, box.y1) == Due) {
            box.x2++;
        }
        while (box.y2 < rows_ && box.y2 - box.y1 < mostRows && isRowDue(box, box.y2)) {
            box.y2++;
        }
        boxes.push_back({box.x1 * VNC_TILE_SIZE, box.y1 * VNC_TILE_SIZE, box.x2 * VNC_TILE_SIZE,
                         box.y2 * VNC_TILE_SIZE});
        // Marks the tiles Exact, so the search doesn't find them again.
        Sent(boxes.back(), true);
    }
    isDue_ = false;
    return boxes;
}
