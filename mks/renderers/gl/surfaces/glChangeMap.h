// What has changed on a screen since it was last read, found by the GPU: so only that has to come
// back over the bus.
#pragma once

#include <cstdint>
#include <span>

#include "lib/region/miRegion.h"
#include "mks/renderers/mksRenderTypes.h"

// The render operation: see mksRenderOpsTable.h. Changes come as tiles; asked for rectangles, it
// answers MKS_CHANGES_NONE. The previous image then holds what was read.
void GLChangeMap_ScreenRegionRead(const MKSRenderImageId& previous, const MKSRenderImageId& image,
                                  const miRegion& region, int32_t* format,
                                  std::span<uint8_t> changes, uint32_t* changesSize, void* pixels,
                                  uint32_t pitch);
void GLChangeMap_Exit();
