// 2D drawing of the guest and the presentation, as rectangles drawn by the GPU. All are render
// operations: see mksRenderOpsTable.h.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "lib/region/rect.h"
#include "mks/renderers/shim/shimTypes.h"

// Does nothing if an image is missing or is a buffer.
void GLLogicOps_BitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                       const MKSRenderCopyBox& box);
void GLLogicOps_TransBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t color,
                         uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
// Filters smoothly whatever mode and op are; neither changes the result.
void GLLogicOps_StretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t mode,
                           uint16_t op, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
// The alpha runs from 0 to 255 and applies to the whole source; bit 0 of the flags asks for the
// pixels' own alpha as well.
void GLLogicOps_AlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t alpha,
                           uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);
void GLLogicOps_BasicAlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                                uint32_t alpha, const MKSRenderBox& srcBox,
                                const MKSRenderBox& dstBox);
// The contents of tmp are overwritten, from its corner, once for each box. It must be another
// image than dst, or the background would be copied over the picture.
void GLLogicOps_ClearTypeBlend(const MKSRenderImageId& tmp, const MKSRenderImageId& dst,
                               const MKSRenderImageId& gamma, const MKSRenderImageId& alpha,
                               int32_t gammaIndex, uint32_t color, uint32_t flags,
                               const miPoint& alphaOffset, std::span<const MKSRenderBox> boxes);
void GLLogicOps_FillRect(const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect);
// A null render target is ignored. The colour is ARGB, except for P8 views, which take the index
// from its low byte.
void GLLogicOps_ColorFill(Shim3DView* renderTarget, uint32_t color, Shim3DLogicOp op,
                          const MKSRenderRect& rect);
void GLManagerUtil_PaletteBlt(const MKSRenderImageId& src, const MKSRenderImageId& palette,
                              const MKSRenderImageId& dst, const MKSRenderCopyRect& rect);
void GLManagerUtil_ColorKeyOverlay(const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
                                   const MKSRenderImageId& src, uint32_t key,
                                   const miPoint& srcPoint, const miBox& rect);

// A fence must end in one wait or in a query that returns true, since both delete it. Until then
// it holds a GL object, and after that its number must not be used again.
uint64_t GLManagerUtil_FenceCreate();
void GLManagerUtil_FenceWait(uint64_t fence);
bool GLManagerUtil_FenceQuery(uint64_t fence);
