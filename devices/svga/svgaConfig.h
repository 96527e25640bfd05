// The adapter's settings, and what follows from them: sizes of memory, and the display modes that
// fit. With the user lock held, unless said otherwise. SVGAMode_Apply is in svga.h.
#pragma once

#include <cstdint>

struct SVGAConfig {
    bool noThreadSleep;
    uint32_t threadPollUs;
    uint32_t threadPollPendingFencesUs;  // while command buffers wait
    bool enableScreenDMA;
    bool partialCmdBufCheckpoint;   // a command buffer may be saved when it is partly done
    bool guestBackedPrimaryAware;   // the guest's driver has defined screen targets before
    uint32_t mobMaxBytes;           // the largest object in guest memory
    uint32_t mobMaxBytesSupported;  // whatever a restored machine had
};
extern SVGAConfig svgaConfig;

void SVGAConfig_Read();  // once in each power-on, before all else of this file

// Computes the registers that tell of memory and of the host's colours. The capabilities and the
// size of the frame buffer are known.
void SVGAConfig_SizeMemory();

// These three never change while the machine runs. The first call of Freeze keeps them; a later one
// that finds another setting ends the process. Questions are allowed on any thread, and before
// that.
void SVGAConfig_Freeze();
void SVGAConfig_Unfreeze();  // the machine powers off
bool SVGAConfig_VgaOnly();   // SVGAConfig_3DEnabled is in qev/calls/graphics.h
bool SVGAConfig_GBObjects();

uint32_t SVGAConfig_VramSize();  // 0: chosen by what the machine may need
uint32_t SVGAConfig_GraphicsMemoryKB();

inline constexpr uint32_t kSVGAMaxScreenSize = 8192;  // either side

// What a display mode makes of the registers.
struct SVGAMode {
    uint32_t bytesPerLine;
    uint32_t depth;
    uint32_t frameBufferBytes;  // whole pages
    uint32_t redMask;
    uint32_t greenMask;
    uint32_t blueMask;
};
// False for a mode that doesn't fit into `vramBytes`, or that no adapter has. A `pitch` that is too
// small or doesn't fit is ignored.
[[nodiscard]] bool SVGAMode_Compute(uint32_t width, uint32_t height, uint32_t bitsPerPixel,
                                    uint32_t pitch, uint32_t vramBytes, SVGAMode* mode);
