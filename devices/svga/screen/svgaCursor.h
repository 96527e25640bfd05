// The guest's pointer. Its image comes by command; its position by registers, or, where the driver
// can, by words of the FIFO, which cost no exit.
//
// With the user lock held, on the adapter's thread unless said otherwise.
#pragma once

#include <cstdint>
#include <span>

#include "qev/checkpoint/checkpoint.h"

void SVGACursor_Init();
void SVGACursor_Undefine();  // any thread

// As the guest's commands have them. Behind them are the masks, AND first, or the pixels, with rows
// padded to 32 bits.
struct SVGADefineCursor {
    uint32_t id;
    uint32_t hotX;
    uint32_t hotY;
    uint32_t width;
    uint32_t height;
    uint32_t andDepth;  // 1, or the colours' own
    uint32_t xorDepth;
};
struct SVGADefineAlphaCursor {
    uint32_t id;
    uint32_t hotX;
    uint32_t hotY;
    uint32_t width;
    uint32_t height;
};
// False when the image is refused. `data` is at least as long as the functions below say.
bool SVGACursor_DefineColor(const SVGADefineCursor& command, std::span<const uint32_t> data);
bool SVGACursor_DefineAlpha(const SVGADefineAlphaCursor& command, std::span<const uint32_t> data);
// Bytes; UINT32_MAX for what is too large.
uint32_t SVGACursor_ColorSize(const SVGADefineCursor& command);
uint32_t SVGACursor_AlphaSize(const SVGADefineAlphaCursor& command);

// Passes a new position on. Returns whether there was one.
bool SVGACursor_Poll();

void SVGACursor_Checkpoint(CheckpointState* state);
