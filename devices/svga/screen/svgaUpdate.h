// Keeps the frame buffer and the screens that show it alike. Two regions tell where they differ:
// the guest has drawn into the frame buffer, and the screens' surfaces lack it; or commands have
// drawn on the surfaces, and the frame buffer lacks it. Both are in the frame buffer's coordinates.
//
// With the user lock held, on the adapter's thread or with the GL lock.
#pragma once

#include "lib/region/rect.h"

void SVGAUpdate_Init();
void SVGAUpdate_Exit();

void SVGAUpdate_AddUpdate(const miBox& box);    // the guest has drawn
void SVGAUpdate_AddReadback(const miBox& box);  // a command has

// Bring the other side up to date.
void SVGAUpdate_FlushUpdates();
void SVGAUpdate_FlushReadbacks();
void SVGAUpdate_FlushAll();
void SVGAUpdate_ReadbackBox(const miBox& box);  // the guest is about to look there

void SVGAUpdate_Discard();  // another display mode begins: nothing is owed any more
bool SVGAUpdate_IsIdle();
