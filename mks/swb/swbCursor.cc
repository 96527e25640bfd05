/*
 * Keeps the guest's pointer in one record: its image as 32-bit pixels, the planes it was made
 * from, the palette and the position. A definition is checked, copied and converted before it
 * replaces the image, and a refused one leaves none. The raw planes stay because a new palette has
 * to convert them again: the pixels no longer tell the indexes. Listeners are called last, when
 * the record is complete. The functions for windows leave the record alone and work on the image
 * they are given.
 */
#include "mks/swb/swbCursor.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "lib/log/log.h"
#include "lib/raster/rasterConv.h"
#include "lib/raster/rasterops.h"
#include "mks/main/mks.h"
#include "mks/main/mksModules.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbInt.h"
#include "mks/swb/swbWindow.h"

namespace {

constexpr uint32_t kMaxImageBytes = 0x20000;  // of the image, or of both planes together
constexpr uint32_t kWhite = 0xFFFFFF;
constexpr uint32_t kOpaque = 0xFF000000;

// A plane as the guest has given it, for another palette.
struct Plane {
    uint32_t depth = 0;
    std::vector<uint8_t> bytes;
};

// The planes belong to `cursor` only while that holds masks. An alpha image or a refused
// definition can leave old planes here, so look at the cursor's type before using them.
struct State {
    SWBCursorPosition position;
    std::optional<RasterCursor> cursor;
    Plane andPlane;
    Plane xorPlane;
    std::vector<uint32_t> palette;
};
State state;

// Planes are measured at 32 bits a pixel whatever their own depth, since that is what they grow
// to. One image may take 131072 bytes, so 181 x 181 (131044) fits and 182 x 182 (132496) doesn't;
// two planes get 65536 bytes each, enough for 128 x 128.
bool IsValidSize(uint32_t width, uint32_t height, uint32_t numPlanes) {
    const uint32_t max = RenderMain_GetMaxTextureSize();
    const uint32_t size = Raster_PaddedImageSize(width, height, 32);
    if (width != 0 && height != 0 && width <= max && height <= max &&
        size <= kMaxImageBytes / numPlanes) {
        return true;
    }
    Log("MKS SWBCursor: Invalid cursor size.\n");
    return false;
}

uint32_t BitsPerPixel(uint32_t depth) { return depth == 15 ? 16 : depth; }

bool ConvertPlane(const Plane& plane, uint32_t width, uint32_t height,
                  std::vector<uint32_t>* pixels) {
    pixels->resize(size_t{width} * height);
    const uint32_t bitsPerPixel = BitsPerPixel(plane.depth);
    const bool isIndexed = plane.depth == 8 && !state.palette.empty();
    if (plane.depth == 32) {
        // 32-bit rows have no padding, and TakePlane has kept enough bytes for all of them, so one
        // copy does.
        memcpy(pixels->data(), plane.bytes.data(), pixels->size() * sizeof(uint32_t));
    } else if (plane.depth == 1) {
        Raster_CursorMaskToPixels(width, height, 32, plane.bytes.data(), pixels->data(),
                                  static_cast<uint32_t>(pixels->size() * sizeof(uint32_t)));
    } else if (Raster_IsModeSupported(plane.depth, bitsPerPixel, isIndexed)) {
        Raster_ConvertTo32(pixels->data(), width * 4, plane.bytes.data(),
                           Raster_PaddedImageSize(width, 1, bitsPerPixel), plane.depth,
                           isIndexed ? state.palette.data() : nullptr, 0, 0, 0, 0, width, height);
    } else {
        Log("MKS SWBCursor: Failed to define cursor: Unreasonable mode (depth=%d, srcBPP=%d, "
            "pseudocolor=%d).\n",
            plane.depth, bitsPerPixel, isIndexed);
        return false;
    }
    return true;
}

// 8 bits of an AND mask aren't a colour of the palette: they keep or clear those of the screen.
bool ConvertAndPlane(const Plane& plane, uint32_t width, uint32_t height,
                     std::vector<uint32_t>* pixels) {
    // Multiplying copies the byte into all four channels: 0xFF becomes 0xFFFFFFFF and 0x80 becomes
    // 0x80808080.
    constexpr uint32_t kAllChannels = 0x01010101;
    if (plane.depth != 8) {
        return ConvertPlane(plane, width, height, pixels);
    }
    // SWBCursor_SetPalette converts into the same vector again; without this the new pixels would
    // follow the old ones.
    pixels->clear();
    const uint32_t stride = Raster_PaddedImageSize(width, 1, 8);
    for (uint32_t y = 0; y < height; y++) {
        // A row of 2 pixels takes 4 bytes, of which the first 2 are read and the padding is
        // skipped.
        for (const uint8_t bits : std::span(plane.bytes).subspan(size_t{y} * stride, width)) {
            pixels->push_back(bits * kAllChannels);
        }
    }
    return true;
}

// Reads the planes in the record, so TakePlane must have filled both for this size. On failure the
// cursor may be half converted and must be dropped, as SWBCursor_Define and SWBCursor_SetPalette
// do.
bool ConvertPlanes(RasterCursor* cursor) {
    return ConvertAndPlane(state.andPlane, cursor->width, cursor->height, &cursor->andPlane) &&
           ConvertPlane(state.xorPlane, cursor->width, cursor->height, &cursor->xorPlane);
}

bool TakeAlphaImage(const SWBCursorDefinition& definition, RasterCursor* cursor) {
    const size_t count = size_t{definition.width} * definition.height;
    if (!IsValidSize(definition.width, definition.height, 1) ||
        definition.pixels.size() < count * sizeof(uint32_t)) {
        Log("MKS SWBCursor: Invalid alpha cursor size.\n");
        return false;
    }
    cursor->pixels.resize(count);
    memcpy(cursor->pixels.data(), definition.pixels.data(), count * sizeof(uint32_t));
    return true;
}

bool TakePlane(const SWBCursorDefinition& definition, uint32_t depth,
               std::span<const uint8_t> bytes, Plane* plane) {
    // Measured at the plane's own depth with padded rows: 2 x 2 pixels take 8 bytes at 1 bit, and
    // also at 8. Bytes beyond that aren't copied.
    const uint32_t size =
        Raster_PaddedImageSize(definition.width, definition.height, BitsPerPixel(depth));
    if (depth > 32 || bytes.size() < size) {
        Log("MKS SWBCursor: Invalid color cursor plane sizes.\n");
        return false;
    }
    *plane = {.depth = depth, .bytes = {bytes.begin(), bytes.begin() + size}};
    return true;
}

bool TakeMasks(const SWBCursorDefinition& definition, RasterCursor* cursor) {
    if (!IsValidSize(definition.width, definition.height, 2)) {
        Log("MKS SWBCursor: Invalid color cursor size.\n");
        return false;
    }
    return TakePlane(definition, definition.andDepth, definition.andPlane, &state.andPlane) &&
           TakePlane(definition, definition.xorDepth, definition.xorPlane, &state.xorPlane) &&
           ConvertPlanes(cursor);
}

}  // namespace

void SWBCursor_PowerOn() {
    MKS_Log(1, "MKS SWBCursor: Powering on SWBCursor\n");
    state = {};
}

void SWBCursor_PowerOff() { state = {}; }

MKS_MODULE_ROW(19, "SWBCursor", .powerOn = SWBCursor_PowerOn, .powerOff = SWBCursor_PowerOff);

void SWBCursor_Define(const SWBCursorDefinition& definition) {
    // A negative hot spot counts as one beyond the image.
    const auto clamp = [](int32_t position, uint32_t size) {
        // -1 turns into 0xFFFFFFFF and ends at size - 1, just as 40 becomes 31 in a width of 32. A
        // size of 0 wraps here, but such an image is refused below.
        return std::min(static_cast<uint32_t>(position), size - 1);
    };
    RasterCursor cursor = {.type = definition.type,
                           .hotSpotX = clamp(definition.hotX, definition.width),
                           .hotSpotY = clamp(definition.hotY, definition.height),
                           .width = definition.width,
                           .height = definition.height};
    const bool isTaken = definition.type == RasterCursorType::Alpha
                             ? TakeAlphaImage(definition, &cursor)
                             : TakeMasks(definition, &cursor);
    // A refused definition removes the former image as well, so the listeners hear of it in either
    // case.
    state.cursor = isTaken ? std::optional(std::move(cursor)) : std::nullopt;
    SWBListeners_CursorChanged();
}

void SWBCursor_Undefine() {
    state.cursor.reset();
    SWBListeners_CursorChanged();
}

void SWBCursor_SetPalette(std::span<const uint32_t> palette) {
    state.palette.assign(palette.begin(), palette.end());
    // Filled up with zeros, or cut, to 256 entries, so that any 8-bit index finds one. An empty
    // palette stays empty, which ConvertPlane takes as none.
    if (!palette.empty()) {
        state.palette.resize(256);
    }
    if (state.cursor && state.cursor->type == RasterCursorType::Masks) {
        // An 8-bit XOR plane can't be converted once the palette is gone. The image is then
        // dropped, and a later palette doesn't bring it back: the guest must define it again.
        if (!ConvertPlanes(&*state.cursor)) {
            state.cursor.reset();
        }
        SWBListeners_CursorChanged();
    }
}

void SWBCursor_SetPosition(const SWBCursorPosition& position) {
    if (position != state.position) {
        state.position = position;
        SWBListeners_CursorMoved();
    }
}

bool SWBCursor_IsDefined() { return state.cursor.has_value(); }

bool SWBCursor_IsVisible() {
    return state.cursor && state.position.isVisible &&
           (state.position.screenId == SWB_NO_SCREEN || SWBScreen_Get(state.position.screenId));
}

const RasterCursor* SWBCursor_GetDefinition() { return state.cursor ? &*state.cursor : nullptr; }

SWBCursorPosition SWBCursor_GetPosition() { return state.position; }

// ---- Images for windows -----------------------------------------------------------------------

SWBScale SWBCursor_GetWindowScale(const SWBWindowDef* window) {
    if (!window) {
        return {};
    }
    const miBox dest = SWBWindow_GetScaledDestRect(*window);
    const miBox& source = window->sourceRect;
    if (Rect_IsEmpty(dest) || Rect_IsEmpty(source)) {
        return {};
    }
    // A source of 800 x 600 shown in 1600 x 900 gives 2 and 1.5. An empty source has returned
    // above, so nothing divides by zero.
    return {static_cast<double>(Rect_Width(dest)) / Rect_Width(source),
            static_cast<double>(Rect_Height(dest)) / Rect_Height(source)};
}

namespace {

// A pixel that changes what is below it, as an opaque one: halfway between what it shows on black
// and on white.
uint32_t Approximate(uint32_t andPixel, uint32_t xorPixel) {
    uint32_t pixel = kOpaque;
    for (unsigned shift = 0; shift < 24; shift += 8) {
        // Masks draw (screen & AND) ^ XOR, which leaves XOR on black and AND ^ XOR on white. For
        // AND 0xFF and XOR 0 a channel shows 0 and 0xFF, and the mean rounded up is 0x80.
        const uint32_t onBlack = xorPixel >> shift & 0xFF;
        const uint32_t onWhite = (andPixel ^ xorPixel) >> shift & 0xFF;
        pixel |= (onBlack + onWhite + 1) / 2 << shift;
    }
    return pixel;
}

}  // namespace

// Looks at what each pair of pixels does to the screen. Under Refuse, the first pixel that alpha
// can't express ends the work with null, so an image is converted whole or not at all.
std::unique_ptr<RasterCursor> SWBCursorImage_ToAlpha(const RasterCursor& cursor, SWBInvert invert) {
    if (cursor.type != RasterCursorType::Masks) {
        return nullptr;
    }
    auto image = std::make_unique<RasterCursor>(
        RasterCursor{.type = RasterCursorType::Alpha,
                     .hotSpotX = cursor.hotSpotX,
                     .hotSpotY = cursor.hotSpotY,
                     .width = cursor.width,
                     .height = cursor.height,
                     .pixels = std::vector<uint32_t>(cursor.andPlane.size())});
    for (size_t i = 0; i < image->pixels.size(); i++) {
        // A set mask bit has become 0xFFFFFFFF, so the top byte must go before the comparison with
        // kWhite.
        const uint32_t andPixel = cursor.andPlane[i] & kWhite;
        const uint32_t xorPixel = cursor.xorPlane[i] & kWhite;
        // An AND of 0 clears the screen, so the XOR colour alone remains; all ones with no XOR
        // leave the screen as it is, which is alpha 0.
        if (andPixel == 0) {
            image->pixels[i] = xorPixel | kOpaque;
        } else if (andPixel == kWhite && xorPixel == 0) {
            image->pixels[i] = 0;
        } else if (invert == SWBInvert::AllowInvert) {
            image->pixels[i] = Approximate(andPixel, xorPixel);
        } else {
            return nullptr;
        }
    }
    return image;
}

std::unique_ptr<RasterCursor> SWBCursorImage_Scale(const RasterCursor& cursor, SWBScale scale) {
    // Factors of 0 or less give no image. {2, 0.5} counts as larger and as smaller, so it needs
    // both settings.
    const bool isScaled = scale.x > 0 && scale.y > 0 && (scale.x != 1 || scale.y != 1);
    const bool isLarger = scale.x > 1 || scale.y > 1;
    const bool isSmaller = scale.x < 1 || scale.y < 1;
    if (!isScaled || (isLarger && !mks.config.allowCursorScaleUp) ||
        (isSmaller && !mks.config.allowCursorScaleDown)) {
        return nullptr;
    }
    // With Refuse, a pointer that inverts the screen stays as masks and is scaled as such. For an
    // alpha image the conversion returns null, and it too is scaled as it is.
    const std::unique_ptr<RasterCursor> converted =
        mks.config.convertANDXORCursor ? SWBCursorImage_ToAlpha(cursor, SWBInvert::Refuse)
                                       : nullptr;
    return Raster_ScaleCursor(converted ? *converted : cursor, scale.x, scale.y);
}
