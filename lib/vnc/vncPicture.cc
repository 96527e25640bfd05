#include "lib/vnc/vncPicture.h"

#include <algorithm>
#include <cstring>

#include "lib/panic/panic.h"

namespace {

constexpr int32_t kMaxSize = 65535;         // what the protocol's 16 bits hold
constexpr int32_t kEmptyDesktopSize = 512;  // while there is no screen
constexpr size_t kMaxBoxes = 4096;          // in one update
// Runs of tiles in a row with a smaller gap are one: a box of its own costs more than the gap.
constexpr uint32_t kMinGapTiles = 3;

TileBitmap NewBitmap(int32_t width, int32_t height) {
    auto bitmap = TileBitmap_CreateWithData(static_cast<uint32_t>(width),
                                            static_cast<uint32_t>(height), VNC_TILE_SIZE);
    VERIFY_ALLOCATED(bitmap);
    return std::move(*bitmap);
}

bool IsSet(const uint8_t* row, uint32_t column) { return row[column / 8] >> column % 8 & 1; }

// Calls back with each run of marked tiles in a row: first column, and the one behind the last.
template <typename Callback>
void ForEachRun(const uint8_t* row, uint32_t begin, uint32_t end, uint32_t minGap,
                Callback callback) {
    uint32_t column = begin;
    while (column < end) {
        if (column % 8 == 0 && row[column / 8] == 0) {
            column += 8;
            continue;
        }
        if (!IsSet(row, column)) {
            column++;
            continue;
        }
        const uint32_t first = column;
        uint32_t last = column;
        for (column++; column < end && column - last <= minGap; column++) {
            if (IsSet(row, column)) {
                last = column;
            }
        }
        callback(first, last + 1);
    }
}

miBox TileBox(uint32_t firstColumn, uint32_t endColumn, uint32_t row) {
    return {static_cast<int32_t>(firstColumn * VNC_TILE_SIZE),
            static_cast<int32_t>(row * VNC_TILE_SIZE),
            static_cast<int32_t>(endColumn * VNC_TILE_SIZE),
            static_cast<int32_t>((row + 1) * VNC_TILE_SIZE)};
}

// `above` with its alpha over `below`.
uint32_t Blend(uint32_t above, uint32_t below) {
    const uint32_t rest = 255 - (above >> 24);
    uint32_t result = 0;
    for (unsigned shift = 0; shift < 24; shift += 8) {
        const uint32_t sum = (above >> shift & 0xFF) + ((below >> shift & 0xFF) * rest + 127) / 255;
        result |= std::min<uint32_t>(sum, 255) << shift;
    }
    return result;
}

}  // namespace

VNCPicture::VNCPicture() : desktop_{0, 0, kEmptyDesktopSize, kEmptyDesktopSize} {
    SetClientSize(kEmptyDesktopSize, kEmptyDesktopSize);
}

bool VNCPicture::SetScreens(std::span<const VNCScreen> screens) {
    miBox desktop = {};
    for (const VNCScreen& screen : screens) {
        Rect_Union(&desktop, screen.rect);
    }
    if (Rect_IsEmpty(desktop)) {
        desktop = {0, 0, kEmptyDesktopSize, kEmptyDesktopSize};
        screens = {};
    }
    if (Rect_Width(desktop) > kMaxSize || Rect_Height(desktop) > kMaxSize ||
        screens.size() > VNC_MAX_SCREENS) {
        return false;
    }
    desktop_ = desktop;
    screens_.assign(screens.begin(), screens.end());
    changes_.clear();
    for (const VNCScreen& screen : screens_) {
        changes_.push_back(NewBitmap(Rect_Width(screen.rect), Rect_Height(screen.rect)));
    }
    TileBitmap_SetAll(&dirty_);
    return true;
}

void VNCPicture::ForgetPixels() {
    for (VNCScreen& screen : screens_) {
        screen.pixels = nullptr;
    }
}

bool VNCPicture::HasPixels() const {
    return std::ranges::all_of(screens_,
                               [](const VNCScreen& screen) { return screen.pixels != nullptr; });
}

miBox VNCPicture::ScreenBox(const VNCScreen& screen) const {
    return Rect_OffsetNegated(screen.rect, origin());
}

void VNCPicture::SetClientSize(int32_t width, int32_t height) {
    width_ = width;
    height_ = height;
    dirty_ = NewBitmap(width, height);
    TileBitmap_SetAll(&dirty_);
}

std::vector<miBox> VNCPicture::TakeChanges(const VNCServerCallbacks& callbacks, void* me) {
    std::vector<miBox> boxes;
    for (size_t i = 0; i < screens_.size(); i++) {
        TileBitmap& changes = changes_[i];
        callbacks.takeChanges(me, static_cast<unsigned>(i), &changes);
        const miBox place = ScreenBox(screens_[i]);
        for (uint32_t row = 0; row < changes.rows; row++) {
            uint8_t* const bits = changes.data.data() + size_t{row} * changes.rowBytes;
            ForEachRun(bits, 0, changes.cols, 1, [&](uint32_t first, uint32_t end) {
                boxes.push_back(Rect_Offset(TileBox(first, end, row), {place.x1, place.y1}));
                MarkDirty(boxes.back());
            });
            memset(bits, 0, changes.rowBytes);
        }
    }
    return boxes;
}

miBox VNCPicture::DirtyBounds() const {
    miBox bounds = {};
    for (uint32_t row = 0; row < dirty_.rows; row++) {
        ForEachRun(
            dirty_.data.data() + size_t{row} * dirty_.rowBytes, 0, dirty_.cols, dirty_.cols,
            [&](uint32_t first, uint32_t end) { Rect_Union(&bounds, TileBox(first, end, row)); });
    }
    Rect_Intersect(&bounds, bounds, ClientBox());
    return bounds;
}

void VNCPicture::ClearDirty(const miBox& tiles) {
    for (int32_t y = tiles.y1 / VNC_TILE_SIZE; y * VNC_TILE_SIZE < tiles.y2; y++) {
        uint8_t* const bits = dirty_.data.data() + static_cast<size_t>(y) * dirty_.rowBytes;
        for (int32_t x = tiles.x1 / VNC_TILE_SIZE; x * VNC_TILE_SIZE < tiles.x2; x++) {
            bits[x / 8] &= static_cast<uint8_t>(~(1U << x % 8));
        }
    }
}

bool VNCPicture::IsDirty(const miBox& area) const {
    miBox inside;
    if (!Rect_Intersect(&inside, area, ClientBox())) {
        return false;
    }
    for (int32_t y = inside.y1 / VNC_TILE_SIZE; y * VNC_TILE_SIZE < inside.y2; y++) {
        const uint8_t* const row = dirty_.data.data() + static_cast<size_t>(y) * dirty_.rowBytes;
        bool found = false;
        ForEachRun(row, static_cast<uint32_t>(inside.x1) / VNC_TILE_SIZE,
                   static_cast<uint32_t>(inside.x2 - 1) / VNC_TILE_SIZE + 1, 1,
                   [&](uint32_t, uint32_t) { found = true; });
        if (found) {
            return true;
        }
    }
    return false;
}

std::vector<miBox> VNCPicture::TakeDirty(const miBox& area) {
    std::vector<miBox> boxes;
    miBox inside;
    if (!Rect_Intersect(&inside, area, ClientBox())) {
        return boxes;
    }
    const uint32_t firstRow = static_cast<uint32_t>(inside.y1) / VNC_TILE_SIZE;
    const uint32_t endRow = static_cast<uint32_t>(inside.y2 - 1) / VNC_TILE_SIZE + 1;
    const uint32_t firstColumn = static_cast<uint32_t>(inside.x1) / VNC_TILE_SIZE;
    const uint32_t endColumn = static_cast<uint32_t>(inside.x2 - 1) / VNC_TILE_SIZE + 1;
    size_t above = 0;  // the boxes that reach down to this row begin here
    for (uint32_t row = firstRow; row < endRow && boxes.size() < kMaxBoxes; row++) {
        uint8_t* const bits = dirty_.data.data() + size_t{row} * dirty_.rowBytes;
        std::vector<miBox> runs;
        ForEachRun(bits, firstColumn, endColumn, kMinGapTiles, [&](uint32_t first, uint32_t end) {
            runs.push_back(TileBox(first, end, row));
            for (uint32_t column = first; column < end; column++) {
                bits[column / 8] &= static_cast<uint8_t>(~(1U << column % 8));
            }
        });
        // A row like the one above makes the boxes taller.
        const bool isSame =
            !runs.empty() && boxes.size() - above == runs.size() &&
            std::equal(runs.begin(), runs.end(), boxes.begin() + static_cast<ptrdiff_t>(above),
                       [](const miBox& run, const miBox& box) {
                           return run.x1 == box.x1 && run.x2 == box.x2 && run.y1 == box.y2;
                       });
        if (isSame) {
            for (size_t i = above; i < boxes.size(); i++) {
                boxes[i].y2 += VNC_TILE_SIZE;
            }
        } else {
            above = boxes.size();
            boxes.insert(boxes.end(), runs.begin(), runs.end());
        }
    }
    for (miBox& box : boxes) {
        Rect_Intersect(&box, box, ClientBox());
    }
    return boxes;
}

miBox VNCPicture::CursorBox() const {
    if (cursor_ == nullptr || cursor_->argb.empty()) {
        return {};
    }
    miBox box;
    Rect_SetXYWHClamped(&box, 0, 0, cursor_->width, cursor_->height);
    return Rect_Offset(box, {cursorPosition_.x - origin().x - cursor_->hotX,
                             cursorPosition_.y - origin().y - cursor_->hotY});
}

void VNCPicture::SetCursor(const VNCCursor* cursor) {
    MarkDirty(CursorBox());
    cursor_ = cursor;
    MarkDirty(CursorBox());
}

void VNCPicture::MoveCursor(miPoint position) {
    MarkDirty(CursorBox());
    cursorPosition_ = position;
    MarkDirty(CursorBox());
}

void VNCPicture::DrawCursor(const miBox& box, uint32_t* pixels) const {
    const miBox cursor = CursorBox();
    miBox part;
    if (!Rect_Intersect(&part, cursor, box)) {
        return;
    }
    const int32_t width = Rect_Width(box);
    for (int32_t y = part.y1; y < part.y2; y++) {
        const uint32_t* from = cursor_->argb.data() +
                               static_cast<ptrdiff_t>(y - cursor.y1) * cursor_->width +
                               (part.x1 - cursor.x1);
        uint32_t* to = pixels + static_cast<ptrdiff_t>(y - box.y1) * width + (part.x1 - box.x1);
        for (int32_t x = part.x1; x < part.x2; x++, from++, to++) {
            *to = Blend(*from, *to);
        }
    }
}

void VNCPicture::Fetch(const miBox& box, uint32_t* pixels) const {
    const int32_t width = Rect_Width(box);
    bool isCovered = false;
    for (const VNCScreen& screen : screens_) {
        isCovered |= screen.pixels != nullptr && Rect_ContainsRect(ScreenBox(screen), box);
    }
    if (!isCovered) {
        std::fill_n(pixels, static_cast<size_t>(width) * static_cast<size_t>(Rect_Height(box)), 0);
    }
    for (const VNCScreen& screen : screens_) {
        const miBox place = ScreenBox(screen);
        miBox part;
        if (screen.pixels == nullptr || !Rect_Intersect(&part, place, box)) {
            continue;
        }
        const auto* from = reinterpret_cast<const uint8_t*>(screen.pixels) +
                           static_cast<size_t>(part.y1 - place.y1) * screen.strideBytes +
                           static_cast<size_t>(part.x1 - place.x1) * sizeof(uint32_t);
        uint32_t* to =
            pixels + static_cast<ptrdiff_t>(part.y1 - box.y1) * width + (part.x1 - box.x1);
        for (int32_t y = part.y1; y < part.y2; y++) {
            memcpy(to, from, static_cast<size_t>(Rect_Width(part)) * sizeof(uint32_t));
            from += screen.strideBytes;
            to += width;
        }
    }
    DrawCursor(box, pixels);
}
