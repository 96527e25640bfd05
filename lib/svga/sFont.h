// Text in a surface, with a built-in font of 8 by 8 pixels. For any format that SDraw can write.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/svga/sDraw.h"

inline constexpr uint32_t kSFontCellSize = 8;

// Draws the set pixels only; the background stays. Characters other than 32 to 126 are framed
// boxes.
void SFont_DrawChar(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z,
                    const SDrawColor& color, char character);
// In one line, without wrapping.
void SFont_DrawString(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z,
                      const SDrawColor& color, std::string_view text);
// Fills the background of `count` characters, in an image of one slice.
void SFont_ClearText(const Svga3dImageView& image, uint32_t x, uint32_t y, const SDrawColor& color,
                     uint32_t count);
