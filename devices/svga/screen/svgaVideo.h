// Video overlays: frames in the colour formats of films, which lie over a screen's picture. The
// guest fills the registers of an overlay and then flushes it, both by escape commands.
//
// With the user lock held, on the adapter's thread or with the GL lock.
#pragma once

#include <cstdint>
#include <span>

#include "qev/checkpoint/checkpoint.h"

void SVGAVideo_Init();

// Escape commands from 0x20000 to 0x2FFFF; `payload` begins with the command.
void SVGAVideo_Escape(std::span<const uint32_t> payload);

// Show every overlay anew from guest memory; and release all surfaces, before the renderer goes.
void SVGAVideo_FlushAll();
void SVGAVideo_FreeAll();

void SVGAVideo_Checkpoint(CheckpointState* state);
