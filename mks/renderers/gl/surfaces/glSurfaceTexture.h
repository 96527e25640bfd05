// Surfaces that are textures: their storage, and the way between it and memory. See glSurface.h.
//
// Transfers go through buffers of GL, in which each takes the next piece: so the processor fills
// one piece while the GPU still reads another.
#pragma once

#include <cstdint>

#include "mks/renderers/gl/surfaces/glSurface.h"

[[nodiscard]] bool GLSurfaceTexture_Allocate(GLSurface* surface);
// Of the bound texture. Multisampled ones have only the swizzle.
void GLSurfaceTexture_SetSwizzle(GLenum target, const GLFormatInfo& format);
void GLSurfaceTexture_SetParameters(GLenum target, uint32_t mipLevels, const GLFormatInfo& format,
                                    uint32_t storedFormat);
void GLSurfaceTextureZeroImage(GLSurface* surface);  // all of them

// Copy a box of an image from memory or into it. The view is of the box alone, in the guest's
// layout of the surface's format. Neither syncs nor marks.
void GLSurfaceTexture_Upload(const GLSurfaceImage& image, const Svga3dImageView& view,
                             const MKSRenderBox& box);
void GLSurfaceTexture_Download(const GLSurfaceImage& image, const Svga3dImageView& view,
                               const MKSRenderBox& box);
// The texels of a buffer, from an offset.
void GLSurfaceTexture_UploadFromBuffer(const GLSurfaceImage& image, GLuint buffer, uint64_t offset,
                                       uint32_t rowPitch, uint32_t slicePitch,
                                       const MKSRenderBox& box);

// For GLSurface_MapImageBox. False when there is no memory.
[[nodiscard]] bool GLSurfaceTexture_Map(const GLSurfaceImage& image, MKSRenderImageMap* map);
void GLSurfaceTexture_Unmap(const GLSurfaceImage& image, MKSRenderImageMap* map);

// The surface in which a multisampled one is resolved; null when there is no memory.
GLSurface* GLSurfaceTexture_GetResolved(GLSurface* surface);

void GLSurfaceTexture_ExitStaging();
