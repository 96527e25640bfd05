// A small mark on processed video that tells which renderer made it, with
// "RemoteDisplay.debugClientH264". Without that setting, and without a mark, the calls do nothing.
#pragma once

#include "mks/renderers/mksRenderOpsTable.h"

// 16 rows of 16 characters: a blank is dark, anything else white.
inline constexpr uint32_t VIDEO_WATERMARK_SIZE = 16;

// `ops` is the renderer's own table. One mark is there for all processors; a second Create keeps
// it.
void MKSVideoWatermark_Create(const MKSRenderOpsTable& ops, const char* bitmap);
void MKSVideoWatermark_Destroy();
void MKSVideoWatermark_Draw(const MKSRenderOpsTable& ops, const MKSRenderImageId& image);
