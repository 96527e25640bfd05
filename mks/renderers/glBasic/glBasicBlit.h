// The 2D operations of the 2D-only GL renderer: see mksRenderOpsTable.h for what they do.
//
// Copies between surfaces of one layout are moved by GL's own copy, and others drawn with a
// program. What neither can do goes through memory, as in the basic renderer.
#pragma once

#include <cstdint>

#include "lib/region/miRegion.h"
#include "mks/renderers/mksRenderTypes.h"

void GLBasicClearSurface(uint32_t sid);
void GLBasicColorFill(const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect);
void GLBasicSurfaceCopy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderCopyBox& box);
void GLBasicStretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t filter);
void GLBasicWindowScaleBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                           const miBox& clip);
void GLBasicPaletteBlit(const MKSRenderImageId& src, const MKSRenderImageId& palette,
                        const MKSRenderImageId& dst, const MKSRenderCopyRect& rect);
void GLBasicApplyColorKey(const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
                          const MKSRenderImageId& src, uint32_t key, const miPoint& srcPoint,
                          const miBox& rect);
void GLBasicBitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                   const MKSRenderCopyBox& box);
void GLBasicAlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t flags,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
