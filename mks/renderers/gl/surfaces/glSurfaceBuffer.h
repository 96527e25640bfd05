// Surfaces that are buffers: vertices, indexes, constants, stream output. See glSurface.h.
#pragma once

#include <cstdint>
#include <span>

#include "mks/renderers/gl/surfaces/glSurface.h"

// `memory` is null, or holds the contents.
[[nodiscard]] bool GLSurfaceBuffer_Allocate(GLSurface* surface, void* memory);
void GLSurfaceBuffer_Destroy(GLSurface* surface);

// `mode` has MKSRenderMapMode bits. Null when the range isn't inside the buffer, or GL refuses.
uint8_t* GLSurfaceBuffer_Map(GLSurface* surface, uint32_t mode, uint32_t offset, uint32_t length);
void GLSurfaceBuffer_Unmap(GLSurface* surface);
// Ranges that aren't inside their buffers are ignored.
void GLSurfaceBuffer_Copy(GLSurface* src, GLSurface* dst, uint32_t srcOffset, uint32_t dstOffset,
                          uint32_t length);

// Zeros, for draws without buffers.
inline constexpr uint32_t kGLZeroBytes = 4096;
[[nodiscard]] bool GLSurfaceBuffer_InitZeros();
void GLSurfaceBuffer_ExitZeros();
GLuint GLSurfaceBuffer_GetZeros();

// ---- Small pieces of data for each draw -------------------------------------------------------

// A ring: a piece is written without waiting for the GPU, and when the ring begins anew the driver
// gives it fresh memory.
struct GLStreamBuffer {
    GLuint buffer = 0;
    uint32_t size = 0;
    uint32_t next = 0;
};
[[nodiscard]] bool GLStreamBuffer_Init(GLStreamBuffer* ring, uint32_t size);
void GLStreamBuffer_Destroy(GLStreamBuffer* ring);
// Appends the bytes, at most the ring's size, and returns their offset. False when GL refuses.
[[nodiscard]] bool GLStreamBuffer_Append(GLStreamBuffer* ring, std::span<const uint8_t> bytes,
                                         uint32_t* offset);
