// Surfaces, views and other objects by id: the thin part of both of the renderer's tables, which
// say what the slots do (mksRenderOpsTable.h, shimTypes.h).
#pragma once

#include "mks/renderers/mksRenderOpsTable.h"
#include "mks/renderers/shim/shimTypes.h"

void GLObjects_DefineSurface(uint32_t sid, const MKSRenderSurface& surface, void* memory);
void GLObjects_DestroySurface(uint32_t sid);
void GLObjects_ZeroSurface(uint32_t sid);
void GLObjects_SurfaceCopy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderCopyBox& box);
void GLObjects_ScaledBlit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                          const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                          const miBox& clip);
void GLObjects_DXResolveCopy(const MKSRenderImageId& dst, const MKSRenderImageId& src,
                             uint32_t format);
bool GLObjects_QueryFeature(uint32_t feature);

// The table for the shared 3D part.
extern const Shim3DOps shim3DOpsGLManager;
