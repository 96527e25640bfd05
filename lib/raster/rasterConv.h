// Conversions between pixel formats.
//
// A format is named by its depth:
//
//   depth          bytes  channels
//   3                  1  red bit 2, green bit 5, blue bit 7
//   6                  1  red bits 4-5, green 2-3, blue 0-1
//   8                  1  red bits 0-2, green 3-5, blue 6-7; with a palette: an index into it
//   15                 2  red bits 10-14, green 5-9, blue 0-4
//   16                 2  red bits 11-15, green 5-10, blue 0-4
//   24                 3  bytes blue, green, red
//   32                 4  blue bits 0-7, green 8-15, red 16-23, alpha 24-31
//
// Beware: elsewhere "depth 24" with 32 bits a pixel is common. That is depth 32 here.
//
// `palette` has 256 colours of 32 bits for indexed sources, which have a byte a pixel, and is null
// for true colour. Depths 3, 6 and 8 without a palette are destinations only, and indexed
// destinations don't exist. Any other depth ends the process: ask Raster_IsModeSupported about what
// a guest wants.
//
// Narrower channels keep the highest bits, wider ones repeat them below. Alpha comes out as 0xFF
// where the source has none; palette colours and 32-bit pixels keep theirs.
//
// Rectangles lie within their buffers and don't overlap. Any thread.
#pragma once

#include <cstdint>

void Raster_ConvertPixels(void* destination, uint32_t destinationStride, uint32_t destinationDepth,
                          const void* source, uint32_t sourceStride, uint32_t sourceDepth,
                          const uint32_t* palette, uint32_t sourceX, uint32_t sourceY,
                          uint32_t destinationX, uint32_t destinationY, uint32_t width,
                          uint32_t height);
// The same from or to depth 32.
void Raster_ConvertTo32(void* destination, uint32_t destinationStride, const void* source,
                        uint32_t sourceStride, uint32_t sourceDepth, const uint32_t* palette,
                        uint32_t sourceX, uint32_t sourceY, uint32_t destinationX,
                        uint32_t destinationY, uint32_t width, uint32_t height);
void Raster_ConvertFrom32(void* destination, uint32_t destinationStride, uint32_t destinationDepth,
                          const void* source, uint32_t sourceStride, uint32_t sourceX,
                          uint32_t sourceY, uint32_t destinationX, uint32_t destinationY,
                          uint32_t width, uint32_t height);
void Raster_ConvertIndexedTo32(void* destination, uint32_t destinationStride, const void* source,
                               uint32_t sourceStride, const uint32_t* palette, uint32_t sourceX,
                               uint32_t sourceY, uint32_t destinationX, uint32_t destinationY,
                               uint32_t width, uint32_t height);
// One pixel's value. Depths 24 and 32 are the same here: 0x00RRGGBB, without an alpha of its own.
uint32_t Raster_ConvertOnePixel(uint32_t value, uint32_t sourceDepth, uint32_t destinationDepth,
                                const uint32_t* palette);

// Whether a mode can be converted and shown: 8 bits a pixel with a palette, 16 with depth 15 or 16,
// or 24 or 32 with depth 24.
bool Raster_IsModeSupported(uint32_t depth, uint32_t bitsPerPixel, bool isIndexed);

// Copies pixels of 3 or 4 bytes with their first and third byte exchanged.
void Raster_SwapRedBlue(void* destination, uint32_t destinationStride, const void* source,
                        uint32_t sourceStride, uint32_t bytesPerPixel, uint32_t sourceX,
                        uint32_t sourceY, uint32_t destinationX, uint32_t destinationY,
                        uint32_t width, uint32_t height);
