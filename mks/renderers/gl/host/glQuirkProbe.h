// The small drawings that show a driver's faults: see glQuirk.h.
//
// Each has a target of 32 by 32 pixels and reads it back. A probe that can't be set up answers as a
// sound driver would.
#pragma once

#include <cstdint>

bool GLQuirkProbe_GetTextureSubImageFails();
bool GLQuirkProbe_ViewsKeepToTheirLevels();
bool GLQuirkProbe_SRGBViewsSwapChannels();
bool GLQuirkProbe_SRGBCopiesFail();
bool GLQuirkProbe_IndexedScissorFails();
bool GLQuirkProbe_CopyAfterClearFails();
bool GLQuirkVertexIDIncludesBaseVertex();
bool GLQuirkProbe_UintBitwiseFails();
bool GLQuirkProbe_MixFails();
bool GLQuirkProbe_LinesIgnoreFirstVertex();
bool GLQuirkProbe_BorderColorIsSwizzled();
uint32_t GLQuirkProbe_GetShadowArrayOffsetType();
bool GLQuirkProbe_IntegerColorWithD16Fails();
