// Copies of whole texels and blocks, mipmaps, and copies from buffers.
#pragma once

#include <cstdint>

#include "mks/renderers/gl/surfaces/glSurface.h"

struct GLTextureView;

// Bits are kept where the formats have the same size. A block of a compressed format and a texel of
// that size correspond. Sizes are the source's.
void GLSurface_CopyRegion(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                          const MKSRenderCopyBox& box);
void GLSurface_CopySurface(GLSurface* src, GLSurface* dst);  // with all images

// Faces or sheets of one mip level, between a surface and a view's own texture. Neither is synced
// or marked.
void GLSurface_CopySlices(const GLSurfaceImage& src, const GLSurfaceImage& dst, uint32_t count);

void GLTextureView_GenerateMips(GLTextureView* view, uint32_t filter);

void GLSurfaceBuffer_CopyToTexture(GLSurface* buffer, uint32_t offset, uint32_t rowPitch,
                                   uint32_t slicePitch, const GLSurfaceImage& dst,
                                   const MKSRenderBox& box);
