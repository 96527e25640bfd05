// The memory behind the frame buffer's BAR: what register modes draw into, and where the guest
// keeps what its commands name by the region kSVGAGMRFrameBuffer. Its queries are in
// qev/calls/graphics.h. With the user lock held.
#pragma once

#include <cstdint>

// Chooses the sizes and the largest screens, writes the registers that tell them, and allocates the
// memory, unless the machine is being restored: then SVGAGFB_Alloc follows.
void SVGAGFB_Init();
void SVGAGFB_Alloc();  // VRAM_SIZE bytes
void SVGAGFB_Free();

// Of the machine that is being restored.
uint32_t SVGAGFB_GetCheckpointedSize();

// Copies a rectangle of the screen, in register modes. True when the guest sees it, or when there
// was nothing to copy; false when the rectangle can't be.
bool SVGAGFB_CopyRect(uint32_t sourceX, uint32_t sourceY, uint32_t x, uint32_t y, uint32_t width,
                      uint32_t height);

// The largest register mode for a frame buffer of that size: {width, height}.
struct SVGAScreenSize {
    uint32_t width;
    uint32_t height;
};
SVGAScreenSize SVGAGFB_FitResolution(SVGAScreenSize wanted, uint32_t frameBufferBytes);
