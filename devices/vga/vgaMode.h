// How the VGA's registers arrange its memory on the screen.
//
// The chip counts characters, turns the count into an address of the planes, and shifts the bytes
// out that it finds there. Both halves of the device follow it through these functions.
#pragma once

#include "devices/vga/vgaShared.h"

VGAMode VGAMode_Describe(const VGARegisters& registers);

// The byte of each plane that a character has on one of its scan lines.
inline uint16_t VGAMode_GetOffset(const VGAMode& mode, uint32_t character, uint32_t scanLine) {
    constexpr int kRowBit = 13;
    const uint32_t replaced = mode.rowBits;
    return static_cast<uint16_t>(((character << mode.addressShift) & ~(replaced << kRowBit)) |
                                 ((scanLine & replaced) << kRowBit));
}

// The part of the screen that shows this byte of the planes. It may be larger than that.
VGARect VGAMode_Find(const VGAMode& mode, uint16_t offset);

inline VGARect VGAMode_WholeScreen(const VGAMode& mode) { return {0, 0, mode.columns, mode.rows}; }
