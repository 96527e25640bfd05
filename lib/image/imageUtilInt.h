// What the sources of imageUtil.h share.
#pragma once

#include "lib/image/imageUtil.h"

// Allocates rows of width * bpp bits, padded to 4 bytes and all 0, for a picture without any, and
// sets its sizes. False for a picture that is larger than any window, or when memory runs out.
[[nodiscard]] bool ImageUtilAllocate(ImageInfo* image, uint32_t width, uint32_t height,
                                     uint32_t depth, uint32_t bpp);

// The row `y` from the top of the picture.
const uint8_t* ImageUtilRow(const ImageInfo& image, uint32_t y);

// The name of the pixels' format in lib/raster/rasterConv.h, and their palette if they have one.
uint32_t ImageUtilRasterDepth(const ImageInfo& image);
const uint32_t* ImageUtilPalette(const ImageInfo& image);

// Begins a PNG of rows as the picture's, whose data aren't needed.
void ImageUtilPngWriterBegin(ImageUtilPngWriter* writer, const ImageInfo& image,
                             const ImageUtilPngOptions& options);
