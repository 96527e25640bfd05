// The GART: the guest sees pages of its own choice behind BAR 1, in place of the frame buffer. One
// object in memory holds their numbers.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>

inline constexpr uint64_t kSVGAGartNoPage = UINT64_MAX;  // a free place in the GART

uint32_t SVGAGart_GetMob();  // kSVGA3dNoId: there is no GART
uint32_t SVGAGart_GetMaxPages();

// Shows the pages of the object. Restored machines set it first and show it when memory is there.
void SVGAGart_SetMob(uint32_t mobid);
void SVGAGart_Enable(uint32_t mobid);
void SVGAGart_Disable();
// The object's contents have changed, or guest memory or BAR 1 has. Nothing without a GART.
void SVGAGart_Remap();
