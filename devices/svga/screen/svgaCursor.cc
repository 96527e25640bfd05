/*
 * Keeps one image of the guest's pointer and passes it, and the pointer's positions, to the MKS
 * code. The define functions check an image, put it into the shared `cursor` as two masks or as
 * alpha pixels, and finish with Send, which hands over whatever `cursor` holds. Positions aren't
 * kept: SVGACursor_Poll forwards them from the registers when a move is flagged, and from the FIFO
 * when the guest's counter differs from the last one handled. A checkpoint moves the same record
 * in both directions and, after a restore, sends image and position again.
 */
#include "devices/svga/screen/svgaCursor.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svgaShared.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/raster/rasterCursor.h"
#include "lib/raster/rasterops.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/main/mksLocks.h"
#include "mks/swb/swbCursor.h"

namespace {

// Both limits apply. An alpha image of 1024 by 10 has 4096 bytes a row and 40960 in all, so it
// just passes; 1024 by 11 has 45056 and is refused.
constexpr uint32_t kMaxSide = 1024;
constexpr uint32_t kMaxBytes = 40960;

// The numbers are written to checkpoints as CursorType, so they have to stay as they are.
enum CursorKind : uint32_t { CURSOR_COLOR = 0, CURSOR_ALPHA = 1 };

// For a color cursor `data` has the AND mask and then the XOR mask, each of MaskBytes(); for an
// alpha cursor it has a single image of MaskBytes(). An undefined cursor is always the default
// record, with no data.
struct Cursor {
    bool isDefined = false;
    uint32_t kind = CURSOR_COLOR;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t hotX = 0;
    uint32_t hotY = 0;
    uint32_t depth = 0;  // of the masks, which are both expanded to it
    std::vector<uint8_t> data;

    uint32_t MaskBytes() const { return Raster_PaddedImageSize(width, height, depth); }
};
Cursor cursor;

bool IsCursorDepth(uint32_t depth) { return depth == 8 || depth == 16 || depth == 32; }

// Of an image of that many bytes altogether.
bool IsSizeAllowed(uint32_t width, uint32_t height, uint64_t bytes) {
    // Takes the byte count in 64 bits, so that the doubled size of two masks can be passed without
    // wrapping. A count of zero is refused like an empty side.
    return width != 0 && width <= kMaxSide && height != 0 && height <= kMaxSide && bytes != 0 &&
           bytes <= kMaxBytes;
}

// To be called after each change of `cursor`. The planes in the definition are views into
// cursor.data, not copies, so that vector must stay unchanged until SWBCursor_Define has returned.
void Send() {
    const MKSLockScope lock;
    if (!cursor.isDefined) {
        return SWBCursor_Undefine();
    }
    const std::span<const uint8_t> data = cursor.data;
    SWBCursorDefinition definition = {.type = RasterCursorType::Alpha,
                                      .hotX = static_cast<int32_t>(cursor.hotX),
                                      .hotY = static_cast<int32_t>(cursor.hotY),
                                      .width = cursor.width,
                                      .height = cursor.height};
    if (cursor.kind == CURSOR_ALPHA) {
        definition.pixels = data;
    } else {
        definition.type = RasterCursorType::Masks;
        definition.andDepth = definition.xorDepth = cursor.depth;
        // The two masks have the same depth and so the same size: the first half of the data is
        // the AND mask, the rest the XOR mask.
        definition.andPlane = data.first(cursor.MaskBytes());
        definition.xorPlane = data.subspan(cursor.MaskBytes());
    }
    SWBCursor_Define(definition);
}

void SendPosition(const SWBCursorPosition& position) {
    const MKSLockScope lock;
    MKSCursorPosition_SetGuestCursor(position.x, position.y, position.screenId);
    MKSCursorPosition_SetGuestCursorEnabled(position.isVisible);
}

// ---- Positions in the FIFO ---------------------------------------------------------------------

bool HasBypass() {
    // The capability bit alone isn't enough: without an extended FIFO the cursor words aren't
    // looked at.
    return svgaUser.fifoExtended && (svgaUser.fifoCaps & SVGA_FIFO_CAP_CURSOR_BYPASS_3) != 0;
}

uint32_t ReadFifo(SVGAFifoRegister number) {
    return svgaUser.fifo[number].load(std::memory_order_relaxed);
}

void SendBypassPosition() {
    SWBCursorPosition position = {.isVisible = ReadFifo(SVGA_FIFO_CURSOR_ON) != 0,
                                  .x = static_cast<int32_t>(ReadFifo(SVGA_FIFO_CURSOR_X)),
                                  .y = static_cast<int32_t>(ReadFifo(SVGA_FIFO_CURSOR_Y)),
                                  .screenId = SWB_NO_SCREEN};
    const uint32_t screen = ReadFifo(SVGA_FIFO_CURSOR_SCREEN_ID);
    // The word for the screen counts only if the guest was offered screen objects. UINT32_MAX in
    // it names no screen, and the position then goes out with SWB_NO_SCREEN.
    const bool hasScreens =
        (svgaUser.fifoCaps & (SVGA_FIFO_CAP_SCREEN_OBJECT | SVGA_FIFO_CAP_SCREEN_OBJECT_2)) != 0;
    if (hasScreens && screen != UINT32_MAX) {
        if (SVGAScreen_Get(screen) != nullptr) {
            // The MKS side counts screens from 1, so the guest's screen 0 is 1 there.
            position.screenId = static_cast<int32_t>(screen + 1);
        } else {
            GUEST_LOG("SVGACursor: Invalid screen in cursor bypass 3.\n");
            // Coordinates relative to a screen that doesn't exist mean nothing, so the pointer is
            // hidden.
            position.isVisible = false;
        }
    }
    SendPosition(position);
}

}  // namespace

// ---- Images ------------------------------------------------------------------------------------

void SVGACursor_Init() { cursor = {}; }

void SVGACursor_Undefine() {
    cursor = {};
    Send();
}

uint32_t SVGACursor_ColorSize(const SVGADefineCursor& command) {
    // A 32 by 32 cursor with an AND mask of 1 bit and an XOR mask of 32 bits takes 128 + 4096 =
    // 4224 bytes. The sum is made in 64 bits because two sizes of 32 bits could wrap to a small
    // number; the cap keeps an oversized image oversized, so that IsSizeAllowed refuses it.
    const uint64_t bytes =
        uint64_t{Raster_PaddedImageSize(command.width, command.height, command.andDepth)} +
        Raster_PaddedImageSize(command.width, command.height, command.xorDepth);
    return static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX));
}

uint32_t SVGACursor_AlphaSize(const SVGADefineAlphaCursor& command) {
    return Raster_PaddedImageSize(command.width, command.height, 32);
}

bool SVGACursor_DefineColor(const SVGADefineCursor& command, std::span<const uint32_t> data) {
    // Finds the depth that both masks are expanded to: that of the mask which isn't 1 bit deep.
    // AND 1 with XOR 32 gives 32. AND 8 with XOR 16 gives 8, and the XOR mask then fails
    // isMaskDepth.
    uint32_t depth = command.andDepth != 1 ? command.andDepth : command.xorDepth;
    if (depth == 1) {  // black and white, which a palette of 8 bits may not have
        depth = svgaUser.shared->Get(SVGA_REG_BITS_PER_PIXEL);
        depth = depth != 8 ? depth : 32;
    }
    // Comes before the sizes are worked out from the depth. Here the cursor that was defined
    // earlier stays.
    if (!IsCursorDepth(depth)) {
        return false;
    }
    const auto isMaskDepth = [=](uint32_t mask) { return mask == 1 || mask == depth; };
    const uint64_t converted =
        2 * uint64_t{Raster_PaddedImageSize(command.width, command.height, depth)};
    const uint32_t bytes = SVGACursor_ColorSize(command);
    // The size is checked as sent and as expanded. Two 1-bit masks of 128 by 128 are only 4096
    // bytes in the command, but at 32 bits they would take 131072, so they are refused before the
    // buffer is allocated.
    if (!isMaskDepth(command.andDepth) || !isMaskDepth(command.xorDepth) ||
        !IsSizeAllowed(command.width, command.height, bytes) ||
        !IsSizeAllowed(command.width, command.height, converted) || data.size_bytes() < bytes) {
        SVGACursor_Undefine();
        return false;
    }
    cursor = {.isDefined = true,
              .kind = CURSOR_COLOR,
              .width = command.width,
              .height = command.height,
              .hotX = command.hotX,
              .hotY = command.hotY,
              .depth = depth,
              .data = std::vector<uint8_t>(converted)};
    const auto* const andMask = reinterpret_cast<const uint8_t*>(data.data());
    const uint32_t andBytes =
        Raster_PaddedImageSize(command.width, command.height, command.andDepth);
    // The XOR mask starts right behind the padded rows of the AND mask, at the depth the guest
    // sent and not at the expanded one.
    Raster_ConvertCursorMasks(command.width, command.height, command.andDepth, andMask,
                              command.xorDepth, andMask + andBytes, depth, cursor.data.data(),
                              static_cast<uint32_t>(cursor.data.size()));
    Send();
    return true;
}

bool SVGACursor_DefineAlpha(const SVGADefineAlphaCursor& command, std::span<const uint32_t> data) {
    const uint32_t bytes = SVGACursor_AlphaSize(command);
    if (!IsSizeAllowed(command.width, command.height, bytes) || data.size_bytes() < bytes) {
        SVGACursor_Undefine();
        return false;
    }
    const auto* const pixels = reinterpret_cast<const uint8_t*>(data.data());
    // The pixels are copied, so the command's memory isn't needed after the return.
    cursor = {.isDefined = true,
              .kind = CURSOR_ALPHA,
              .width = command.width,
              .height = command.height,
              .hotX = command.hotX,
              .hotY = command.hotY,
              .depth = 32,
              .data = std::vector<uint8_t>(pixels, pixels + bytes)};
    Send();
    return true;
}

// ---- Positions ---------------------------------------------------------------------------------

bool SVGACursor_Poll() {
    SVGAShared* const svga = svgaUser.shared;
    const bool hasBypass = HasBypass();
    // Without the bypass both counters are 0, so they compare equal and the FIFO is never taken
    // for the source of a move.
    const uint32_t count = hasBypass ? ReadFifo(SVGA_FIFO_CURSOR_COUNT) : 0;
    const uint32_t lastCount = hasBypass ? ReadFifo(SVGA_FIFO_CURSOR_LAST_UPDATED) : 0;
    // Reads and clears the flag in one step, so a move flagged from here on is left for the next
    // poll.
    const bool isMoved = svga->cursorMoved.exchange(0) != 0;
    if (isMoved) {
        SendPosition({.isVisible = svga->Get(SVGA_REG_CURSOR_ON) == 1,
                      .x = static_cast<int32_t>(svga->Get(SVGA_REG_CURSOR_X)),
                      .y = static_cast<int32_t>(svga->Get(SVGA_REG_CURSOR_Y)),
                      .screenId = SWB_NO_SCREEN});
        if (count != 0) {
            // lastCount was read earlier, so this doesn't hide a bypass update that is still
            // waiting. With count 7 and lastCount 5, the registers' position goes out first and
            // the FIFO's after it, which is the one that stays.
            svgaUser.fifo[SVGA_FIFO_CURSOR_LAST_UPDATED] = count;
            GUEST_LOG("SVGA: Restoring cursor bypass 3 from vm which took 3->2->3 roundtrip\n");
        }
    }
    // Tests for a difference, not for a larger number, so a counter that wrapped or started again
    // is noticed too.
    const bool isBypassed = count != lastCount;
    if (isBypassed) {
        SendBypassPosition();
        // Stores the count read at the start. If the guest has moved the pointer since, its
        // counter is ahead of this and the next poll sends the newer position.
        svgaUser.fifo[SVGA_FIFO_CURSOR_LAST_UPDATED] = count;
    }
    return isMoved || isBypassed;
}

// ---- Checkpoint --------------------------------------------------------------------------------

namespace {

// The names of the items in a checkpoint, one set for each kind. Existing checkpoints are read by
// these strings.
struct ItemNames {
    const char* hotX;
    const char* hotY;
    const char* width;
    const char* height;
    const char* data;
};
constexpr ItemNames kColorItems = {"CursorHotX", "CursorHotY", "CursorWidth", "CursorHeight",
                                   "CursorData"};
constexpr ItemNames kAlphaItems = {"AlphaCursorHotX", "AlphaCursorHotY", "AlphaCursorWidth",
                                   "AlphaCursorHeight", "AlphaCursorData"};

// `index` is that of the items in an older checkpoint, else -1.
void MoveImage(CheckpointState* state, uint32_t kind, int32_t index) {
    const bool isColor = kind == CURSOR_COLOR;
    const ItemNames& names = isColor ? kColorItems : kAlphaItems;
    // A restore starts from a fresh record. The depth is set beforehand because an alpha cursor
    // has no depth item, and a color cursor starts from the depth of the screen.
    if (!Checkpoint_IsSaving()) {
        cursor = {.isDefined = true,
                  .kind = kind,
                  .depth = isColor ? svgaUser.shared->Get(SVGA_REG_BITS_PER_PIXEL) : 32};
    }
    Checkpoint_Uint32(state, {names.hotX, index}, &cursor.hotX);
    Checkpoint_Uint32(state, {names.hotY, index}, &cursor.hotY);
    Checkpoint_Uint32(state, {names.width, index}, &cursor.width);
    Checkpoint_Uint32(state, {names.height, index}, &cursor.height);
    if (isColor) {
        Checkpoint_Uint32(state, {"CursorDepth", index}, &cursor.depth);
    }
    if (!IsCursorDepth(cursor.depth)) {
        Log("SVGACursor: Invalid Cursor color depth=%d\n", cursor.depth);
        cursor = {};
        return;
    }
    // A color cursor has two masks. The check comes before the resize, so that sides read from a
    // checkpoint can't ask for a buffer of more than kMaxBytes.
    const uint64_t bytes = uint64_t{cursor.MaskBytes()} * (isColor ? 2 : 1);
    if (!IsSizeAllowed(cursor.width, cursor.height, bytes)) {
        Log("SVGACursor: %s cursor is too large.\n", isColor ? "Color" : "Alpha");
        cursor = {};
        return;
    }
    // Makes room when restoring. When saving, the vector already has this size and nothing
    // changes.
    cursor.data.resize(bytes);
    Checkpoint_Block(state, {names.data, index}, cursor.data.data(), bytes);
}

// Older checkpoints have a list of objects, of which the first pointer counts.
void RestoreFromObjects(CheckpointState* state) {
    constexpr int32_t kObjects = 500;
    constexpr uint32_t kColorObject = 3;
    constexpr uint32_t kAlphaObject = 4;
    for (int32_t i = 0; i < kObjects; i++) {
        uint32_t object = 0;
        Checkpoint_Uint32(state, {"PublicDrawingObjects", i}, &object);
        // The first of the two kinds ends the search, and its slot number also picks its items: an
        // object in slot 7 is read from the items with index 7.
        if (object == kColorObject || object == kAlphaObject) {
            const bool isColor = object == kColorObject;
            Log("SVGA: Checkpointing legacy %s cursor.\n", isColor ? "color" : "alpha");
            return MoveImage(state, isColor ? CURSOR_COLOR : CURSOR_ALPHA, i);
        }
    }
}

}  // namespace

void SVGACursor_Checkpoint(CheckpointState* state) {
    const bool saving = Checkpoint_IsSaving();
    // An undefined cursor leaves no items in the checkpoint.
    if (!svgaUser.shared->IsEnabled() || (saving && !cursor.isDefined)) {
        return;
    }
    if (!saving && Checkpoint_HasItem(state, {"PublicDrawingObjects", 0})) {
        RestoreFromObjects(state);
    }
    uint32_t kind = cursor.kind;
    // Depends on the item being there: a checkpoint with only the older list keeps the image that
    // RestoreFromObjects has just read.
    if (Checkpoint_Uint32(state, "CursorType", &kind)) {
        if (kind == CURSOR_COLOR || kind == CURSOR_ALPHA) {
            MoveImage(state, kind, -1);
        } else {
            Warning("SVGA: Unknown cursor type %d in checkpoint.\n", kind);
        }
    }
    if (!saving) {
        // Sent even when no image was restored, because the MKS side then has to drop the one it
        // may still show.
        Send();
        if (HasBypass()) {
            // Poll sends a bypass position only when the counters differ, and in a restored FIFO
            // they can be equal, so the position is sent here once without that test.
            SendBypassPosition();
        }
    }
}
