// The frame buffer as one client has it: the guest's screens side by side, and what of them the
// client hasn't seen yet.
//
// Positions here are the client's: its frame buffer begins at 0, 0, where the guest's desktop has
// its upper left corner. What no screen covers is black. A client that can't follow a change of
// size keeps its own, so its frame buffer may be smaller or larger than the desktop.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "lib/region/tileBitmap.h"
#include "lib/vnc/vnc.h"

class VNCPicture {
  public:
    VNCPicture();

    // False when the protocol can't describe the desktop.
    [[nodiscard]] bool SetScreens(std::span<const VNCScreen> screens);
    void ForgetPixels();     // the screens are black from now on
    bool HasPixels() const;  // of all screens
    std::span<const VNCScreen> screens() const { return screens_; }
    miPoint origin() const { return {desktop_.x1, desktop_.y1}; }
    int32_t desktopWidth() const { return Rect_Width(desktop_); }
    int32_t desktopHeight() const { return Rect_Height(desktop_); }
    // A screen's place in the client's frame buffer.
    miBox ScreenBox(const VNCScreen& screen) const;

    // The client's frame buffer. All of it is dirty after a change.
    void SetClientSize(int32_t width, int32_t height);
    miBox ClientBox() const { return {0, 0, width_, height_}; }

    void MarkDirty(const miBox& box) { TileBitmap_SetBox(&dirty_, box); }
    // Marks what has changed on the screens, and returns it.
    std::vector<miBox> TakeChanges(const VNCServerCallbacks& callbacks, void* me);
    bool IsDirty(const miBox& area) const;
    miBox DirtyBounds() const;            // around all that is dirty
    void ClearDirty(const miBox& tiles);  // which end at tiles, or at the frame buffer's edge
    // Takes the dirty parts that touch the area, as boxes that don't overlap. When there are very
    // many, some stay dirty.
    std::vector<miBox> TakeDirty(const miBox& area);

    // A cursor that is part of the picture.
    void SetCursor(const VNCCursor* cursor);  // borrowed; null: none
    void MoveCursor(miPoint position);        // of its hot spot, on the guest's desktop

    // The pixels of a box inside the frame buffer, row after row without gaps.
    void Fetch(const miBox& box, uint32_t* pixels) const;

  private:
    miBox CursorBox() const;
    void DrawCursor(const miBox& box, uint32_t* pixels) const;

    std::vector<VNCScreen> screens_;
    std::vector<TileBitmap> changes_;  // of each screen; clear between two calls
    miBox desktop_;
    int32_t width_ = 0;
    int32_t height_ = 0;
    TileBitmap dirty_;  // of the client's frame buffer
    const VNCCursor* cursor_ = nullptr;
    miPoint cursorPosition_ = {};
};
