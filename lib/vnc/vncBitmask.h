// What those who show a screen remotely do with bitmaps of changed tiles, beside what every owner
// does (lib/region/tileBitmap.h). Both bitmaps are of one size.
#pragma once

#include "lib/region/rect.h"

struct TileBitmap;

// Adds the marks of `source`.
void VNCBitmask_Merge(TileBitmap* destination, const TileBitmap& source);
// Adds those of the tiles that the box touches. It is in pixels, and may reach beyond the picture.
void VNCBitmask_CopyRect(TileBitmap* destination, const TileBitmap& source, const miBox& box);
