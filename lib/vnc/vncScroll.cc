/*
 * Compares hashes of what the client has with hashes of the new picture and turns lines that moved
 * vertically into copies. Find reads the old hashes of the dirty area, has Hash replace them, lets
 * the lines vote for one distance and makes a copy of each long enough run that moved by it. The
 * hashes stay right only if the client really gets everything dirty after Find; where that is in
 * doubt, Forget sets them to 0.
 */
#include "lib/vnc/vncScroll.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <unordered_map>

namespace {

constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;  // odd, with bits all over
// Fewer lines aren't worth the search.
constexpr int32_t kMinLines = 4 * VNC_TILE_SIZE;
// The least height of a copy. Half of it is also the number of lines that a distance must exceed
// to be accepted.
constexpr int32_t kMinMoved = 2 * VNC_TILE_SIZE;
constexpr size_t kMinDirty = 8;  // one part in so many: text that scrolls leaves few places alone

uint64_t Mix(uint64_t hash, uint64_t value) {
    // A product carries bits only upwards, so the upper half is then folded into the lower one.
    hash = (hash ^ value) * kFactor;
    return hash ^ hash >> 32;
}

uint64_t HashLine(std::span<const uint32_t> pixels) {
    // The lanes don't wait for each other.
    uint64_t lanes[4] = {pixels.size(), 1, 2, 3};
    constexpr size_t kStep = 8;  // pixels, two in each lane
    while (pixels.size() >= kStep) {
        uint64_t words[std::size(lanes)];
        memcpy(words, pixels.data(), sizeof words);
        for (size_t i = 0; i < std::size(lanes); i++) {
            lanes[i] = Mix(lanes[i], words[i]);
        }
        pixels = pixels.subspan(kStep);
    }
    uint64_t hash = 0;
    for (const uint64_t lane : lanes) {
        hash = Mix(hash, lane);
    }
    // Pixels left over when the width isn't a multiple of 8, as can happen in the strip at the
    // right edge.
    for (const uint32_t pixel : pixels) {
        hash = Mix(hash, pixel);
    }
    // 0 is kept for lines that aren't known.
    return std::max<uint64_t>(hash, 1);
}

int32_t RoundUp(int32_t value, int32_t unit) { return (value + unit - 1) / unit * unit; }

// How far most of the lines have moved; 0 when too few have. Lines that exist several times tell
// nothing.
int32_t FindDistance(std::span<const uint64_t> before, std::span<const uint64_t> now) {
    constexpr int32_t kRepeated = -1;
    std::unordered_map<uint64_t, int32_t> places;
    for (size_t y = 0; y < before.size(); y++) {
        if (before[y] != 0) {
            const auto [place, isNew] = places.try_emplace(before[y], static_cast<int32_t>(y));
            if (!isNew) {
                place->second = kRepeated;
            }
        }
    }
    std::unordered_map<int32_t, int32_t> votes;
    // The start value is the threshold: with no distance above it, the result stays 0.
    std::pair<int32_t, int32_t> best = {0, kMinMoved / 2};
    for (size_t y = 0; y < now.size(); y++) {
        const auto place = places.find(now[y]);
        if (place != places.end() && place->second != kRepeated) {
            // Old place minus new place: a line that was at 100 and is now at 60 gives 40, so
            // positive means that the content moved up.
            const int32_t distance = place->second - static_cast<int32_t>(y);
            // Lines that stayed get no vote, however many they are, since there is nothing to copy
            // for them.
            const int32_t count = distance == 0 ? 0 : ++votes[distance];
            if (count > best.second) {
                best = {distance, count};
            }
        }
    }
    return best.first;
}

}  // namespace

void VNCScroll::Forget(std::span<const miBox> changed) {
    if (lines_.empty()) {
        return;
    }
    for (const miBox& box : changed) {
        // A strip that is only partly covered is forgotten over its whole width, as its hash
        // covers all of it.
        for (int32_t x = box.x1 / kStripWidth; x * kStripWidth < std::min(box.x2, width_); x++) {
            for (int32_t y = box.y1; y < std::min(box.y2, height_); y++) {
                Line(x, y) = 0;
            }
        }
    }
}

uint64_t VNCScroll::Across(int32_t firstStrip, int32_t endStrip, int32_t y) {
    uint64_t hash = 1;
    for (int32_t strip = firstStrip; strip < endStrip; strip++) {
        const uint64_t line = Line(strip, y);
        // One unknown strip makes the whole line unknown, so it can't be taken for a match.
        if (line == 0) {
            return 0;
        }
        hash = Mix(hash, line);
    }
    return hash;
}

void VNCScroll::Hash(const VNCPicture& picture, std::span<const miBox> cells) {
    for (const miBox& cell : cells) {
        // The lines are read back without gaps, each as long as the cell is wide. A cell must
        // start at a strip's edge and fit into pixels_.
        picture.Fetch(cell, pixels_.data());
        const auto length = static_cast<size_t>(Rect_Width(cell));
        for (int32_t y = cell.y1; y < cell.y2; y++) {
            Line(cell.x1 / kStripWidth, y) = HashLine(
                std::span(pixels_).subspan(static_cast<size_t>(y - cell.y1) * length, length));
        }
    }
}

std::vector<VNCCopy> VNCScroll::Find(VNCPicture* picture) {
    const miBox dirty = picture->DirtyBounds();
    std::vector<VNCCopy> copies;
    if (Rect_IsEmpty(dirty)) {
        return copies;
    }
    // After a Reset the size is taken anew, and the new entries are 0, so the first call finds no
    // copies but fills in hashes.
    if (lines_.empty()) {
        width_ = picture->ClientBox().x2;
        height_ = picture->ClientBox().y2;
        lines_.resize(static_cast<size_t>(RoundUp(width_, kStripWidth) / kStripWidth) *
                      static_cast<size_t>(height_));
    }
    // The client has everything else as it is, so nothing else needs a new hash.
    std::vector<miBox> cells;
    size_t allCells = 0;
    for (int32_t y = dirty.y1; y < dirty.y2; y += VNC_TILE_SIZE) {
        // Starts at the strip's left edge even if the dirty part begins further right, since a
        // hash needs the full strip.
        for (int32_t x = dirty.x1 / kStripWidth * kStripWidth; x < dirty.x2; x += kStripWidth) {
            const miBox cell = {x, y, std::min(x + kStripWidth, width_),
                                std::min(y + VNC_TILE_SIZE, height_)};
            allCells++;
            if (picture->IsDirty(cell)) {
                cells.push_back(cell);
            }
        }
    }
    // What moves fills whole strips; at the sides there may be things that don't move with it.
    const int32_t first = RoundUp(dirty.x1, kStripWidth) / kStripWidth;
    // Dirty columns 100 to 1000 of a wider picture give strips 2 to 15, pixels 128 to 960. If the
    // picture itself ends at 1000, the narrow last strip counts too and the end is 16.
    const int32_t end =
        (dirty.x2 == width_ ? RoundUp(width_, kStripWidth) : dirty.x2) / kStripWidth;
    if (first >= end || Rect_Height(dirty) < kMinLines || cells.size() < allCells / kMinDirty) {
        // Also needed without a search: the client gets these parts as pixels, and later calls
        // compare with their hashes.
        Hash(*picture, cells);
        return copies;
    }
    const auto count = static_cast<size_t>(Rect_Height(dirty));
    std::vector<uint64_t> before(count);
    const auto acrossAll = [&](std::vector<uint64_t>* lines) {
        for (size_t i = 0; i < count; i++) {
            (*lines)[i] = Across(first, end, dirty.y1 + static_cast<int32_t>(i));
        }
    };
    // Has to come before Hash, which overwrites the old values in place.
    acrossAll(&before);
    Hash(*picture, cells);
    std::vector<uint64_t> now(count);
    acrossAll(&now);
    const int32_t distance = FindDistance(before, now);
    if (distance == 0) {
        return copies;
    }
    // Both ends must lie within the dirty lines, as `before` covers no others. Comparing the full
    // hash also drops lines that didn't follow the chosen distance.
    const auto isMoved = [&](int32_t i) {
        const int32_t from = i + distance;
        const uint64_t line = now[static_cast<size_t>(i)];
        return from >= 0 && from < static_cast<int32_t>(count) && line != 0 &&
               line == before[static_cast<size_t>(from)];
    };
    const int32_t x2 = std::min(end * kStripWidth, width_);
    for (int32_t i = 0; i < static_cast<int32_t>(count); i++) {
        const int32_t start = i;
        while (i < static_cast<int32_t>(count) && isMoved(i)) {
            i++;
        }
        // In whole tiles, since that is what counts as dirty.
        const int32_t y1 = RoundUp(dirty.y1 + start, VNC_TILE_SIZE);
        // The end is rounded down, except at the bottom of the picture, where the last tile may be
        // cut short. A short run can end up with y2 below y1, which the height test drops.
        const int32_t y2 =
            dirty.y1 + i == height_ ? height_ : (dirty.y1 + i) / VNC_TILE_SIZE * VNC_TILE_SIZE;
        const miBox to = {first * kStripWidth, y1, x2, y2};
        if (y2 - y1 >= kMinMoved && picture->IsDirty(to)) {
            copies.push_back({.to = to, .from = {to.x1, y1 + distance}});
            // Otherwise the same area would be sent as pixels as well.
            picture->ClearDirty(to);
        }
    }
    // No copy may overwrite what a later one still needs.
    if (distance < 0) {
        std::ranges::reverse(copies);
    }
    return copies;
}
