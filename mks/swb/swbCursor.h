// The guest's pointer: its image, as the adapter defines it, and its position.
//
// The listeners are told of every change: window composition, the input filters that follow the
// pointer, and the presentation back-ends. Called with the MKS lock held.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "lib/raster/rasterCursor.h"
#include "mks/swb/swbScreen.h"

struct SWBWindowDef;

struct SWBCursorPosition {
    bool isVisible = false;
    int32_t x = 0;
    int32_t y = 0;
    int32_t screenId = SWB_NO_SCREEN;  // whose local coordinates these are; or global ones
    bool operator==(const SWBCursorPosition&) const = default;
};

// What a device passes. An image with alpha has 32-bit pixels; the planes of masks have `andDepth`
// and `xorDepth` bits a pixel. Rows are padded to 32 bits. Spans that are too short for the size
// are refused.
struct SWBCursorDefinition {
    RasterCursorType type;
    int32_t hotX;
    int32_t hotY;
    uint32_t width;
    uint32_t height;
    std::span<const uint8_t> pixels = {};  // Alpha
    uint32_t andDepth = 1;                 // Masks
    uint32_t xorDepth = 1;
    std::span<const uint8_t> andPlane = {};
    std::span<const uint8_t> xorPlane = {};
};

void SWBCursor_PowerOn();
void SWBCursor_PowerOff();

// Copies the definition. One of a size that can't be leaves the guest without a pointer image.
void SWBCursor_Define(const SWBCursorDefinition& definition);
void SWBCursor_Undefine();
// The 256 colours of masks with 8 bits a pixel; empty for none. Copied.
void SWBCursor_SetPalette(std::span<const uint32_t> palette);
void SWBCursor_SetPosition(const SWBCursorPosition& position);

bool SWBCursor_IsDefined();
// There is an image, the guest shows it, and its screen exists.
bool SWBCursor_IsVisible();
// Null when none is defined. Valid until the next change.
const RasterCursor* SWBCursor_GetDefinition();
SWBCursorPosition SWBCursor_GetPosition();

// ---- Images for windows -----------------------------------------------------------------------

struct SWBScale {
    double x = 1;
    double y = 1;
};
// Of what a window shows; 1 when there is no window, or an empty one.
SWBScale SWBCursor_GetWindowScale(const SWBWindowDef* window);

// Turns masks into an image with alpha. Null when some pixel is neither transparent nor opaque, or
// would invert the screen. With AllowInvert such a pixel becomes an opaque one, often a grey.
enum class SWBInvert { Refuse, AllowInvert };
std::unique_ptr<RasterCursor> SWBCursorImage_ToAlpha(const RasterCursor& cursor, SWBInvert invert);
// The image for a window of that scale, as the settings allow. Null when it is the image itself.
std::unique_ptr<RasterCursor> SWBCursorImage_Scale(const RasterCursor& cursor, SWBScale scale);
