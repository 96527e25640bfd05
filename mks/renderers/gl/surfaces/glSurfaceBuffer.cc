/*
 * Buffer surfaces keep their contents either in memory that the caller gives or in a GL buffer
 * object, and mapping and copying hide which of the two it is. Buffers are bound to GL's copy
 * targets, so the vertex, index and uniform bindings of draws aren't changed. A shared buffer of
 * zeros lives between its own init and exit calls. The stream ring at the end has to be
 * initialized before pieces are appended, and its `next` offset carries over from one append to
 * the following one.
 */
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "lib/log/log.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glManagerUtil.h"

namespace {

GLuint zeros = 0;

// GL takes usage as a hint about where to place the memory. A poor choice costs speed but doesn't
// change what may be done with the buffer.
GLenum GetUsageHint(const GLSurface& surface) {
    switch (surface.bindKind) {
        case MKS_BIND_STATIC:
            return GL_STATIC_DRAW;
        case MKS_BIND_DYNAMIC:
        case MKS_BIND_STAGING:
        case MKS_BIND_STAGING_UPLOAD:
            return GL_STREAM_DRAW;
        case MKS_BIND_INDIRECT_UPDATE:
            return GL_DYNAMIC_COPY;
        case MKS_BIND_STAGING_DOWNLOAD:
            return GL_STREAM_READ;
        default:
            return GL_DYNAMIC_DRAW;
    }
}

// Subtracting avoids a sum that could wrap. With a width of 100, offset 50 and length 0xFFFFFFF0
// would add up to 34 and seem to fit. The first test keeps the subtraction itself from going below
// zero.
bool IsInside(const GLSurface& surface, uint32_t offset, uint32_t length) {
    return offset <= surface.Width() && length <= surface.Width() - offset;
}

void Delete(GLuint* buffer) {
    if (*buffer != 0) {
        _vmglDeleteBuffers(1, buffer);
        *buffer = 0;
        // GL unbinds a deleted buffer and may hand its name out again, so what is remembered about
        // bound buffers no longer holds.
        GLState_ForgetBuffers();
    }
}

}  // namespace

bool GLSurfaceBuffer_Allocate(GLSurface* surface, void* memory) {
    if (memory) {
        // The pointer is kept, not its contents, so the memory must outlive the surface's use.
        // Destroying the surface doesn't free it.
        surface->memory = static_cast<uint8_t*>(memory);
        return true;
    }
    // Errors left by earlier calls would otherwise be taken for a failure of this allocation.
    GLManagerUtil_DrainErrors();
    _vmglGenBuffers(1, &surface->buffer);
    if (surface->buffer == 0) {
        Log("GLSurfaceBuffer: Failed to allocate GL buffer object.\n");
        return false;
    }
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, surface->buffer);
    _vmglBufferData(GL_COPY_WRITE_BUFFER, surface->Width(), nullptr, GetUsageHint(*surface));
    if (GLManagerUtil_DrainErrors()) {
        Log("GLSurfaceBuffer: Failed to allocate GL buffer object.\n");
        return false;
    }
    return true;
}

void GLSurfaceBuffer_Destroy(GLSurface* surface) { Delete(&surface->buffer); }

uint8_t* GLSurfaceBuffer_Map(GLSurface* surface, uint32_t mode, uint32_t offset, uint32_t length) {
    if (!IsInside(*surface, offset, length) || length == 0) {
        return nullptr;
    }
    if (surface->memory) {
        return surface->memory + offset;
    }
    GLbitfield access = 0;
    if ((mode & MKS_MAP_WRITE) == 0) {
        access = GL_MAP_READ_BIT;
    } else if (mode & MKS_MAP_READ) {
        access = GL_MAP_READ_BIT | GL_MAP_WRITE_BIT;
    } else {
        // These extra bits belong to mappings for writing alone: GL rejects them together with
        // GL_MAP_READ_BIT.
        access = GL_MAP_WRITE_BIT;
        access |= mode & MKS_MAP_DISCARD ? GL_MAP_INVALIDATE_BUFFER_BIT : 0;
        access |= mode & MKS_MAP_BOX_WRITE ? GL_MAP_INVALIDATE_RANGE_BIT : 0;
        access |= mode & MKS_MAP_NO_WAIT ? GL_MAP_UNSYNCHRONIZED_BIT : 0;
    }
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, surface->buffer);
    return static_cast<uint8_t*>(_vmglMapBufferRange(GL_COPY_WRITE_BUFFER, offset, length, access));
}

void GLSurfaceBuffer_Unmap(GLSurface* surface) {
    if (surface->buffer != 0) {
        // Another buffer may have been bound here since the mapping was made, so the binding is
        // set again.
        _vmglBindBuffer(GL_COPY_WRITE_BUFFER, surface->buffer);
        _vmglUnmapBuffer(GL_COPY_WRITE_BUFFER);
    }
}

void GLSurfaceBuffer_Copy(GLSurface* src, GLSurface* dst, uint32_t srcOffset, uint32_t dstOffset,
                          uint32_t length) {
    if (!IsInside(*src, srcOffset, length) || !IsInside(*dst, dstOffset, length) || length == 0) {
        return;
    }
    GLSurface_SyncMip(src, 0, 0, 1);
    GLSurface_SyncMip(dst, 0, 0, 1);
    if (src->buffer != 0 && dst->buffer != 0) {
        _vmglBindBuffer(GL_COPY_READ_BUFFER, src->buffer);
        _vmglBindBuffer(GL_COPY_WRITE_BUFFER, dst->buffer);
        _vmglCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, srcOffset, dstOffset,
                               length);
    } else if (src->memory && dst->memory) {
        // Source and destination may be the same surface with overlapping ranges, which memcpy
        // doesn't allow.
        memmove(dst->memory + dstOffset, src->memory + srcOffset, length);
    } else if (src->memory) {
        _vmglBindBuffer(GL_COPY_WRITE_BUFFER, dst->buffer);
        _vmglBufferSubData(GL_COPY_WRITE_BUFFER, dstOffset, length, src->memory + srcOffset);
    } else if (const uint8_t* const data =
                   GLSurfaceBuffer_Map(src, MKS_MAP_READ, srcOffset, length)) {
        memcpy(dst->memory + dstOffset, data, length);
        GLSurfaceBuffer_Unmap(src);
    }
    GLSurface_MarkMipWritten(dst, 0, 0, 1);
}

bool GLSurfaceBuffer_InitZeros() {
    static constexpr std::array<uint8_t, kGLZeroBytes> kData = {};
    _vmglGenBuffers(1, &zeros);
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, zeros);
    _vmglBufferData(GL_COPY_WRITE_BUFFER, kData.size(), kData.data(), GL_STATIC_DRAW);
    return zeros != 0;
}

void GLSurfaceBuffer_ExitZeros() { Delete(&zeros); }

GLuint GLSurfaceBuffer_GetZeros() { return zeros; }

// ---- Small pieces of data for each draw -------------------------------------------------------

bool GLStreamBuffer_Init(GLStreamBuffer* ring, uint32_t size) {
    *ring = {.buffer = 0, .size = size, .next = 0};
    _vmglGenBuffers(1, &ring->buffer);
    if (ring->buffer == 0) {
        return false;
    }
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, ring->buffer);
    _vmglBufferData(GL_COPY_WRITE_BUFFER, size, nullptr, GL_STREAM_DRAW);
    return true;
}

void GLStreamBuffer_Destroy(GLStreamBuffer* ring) {
    Delete(&ring->buffer);
    *ring = {};
}

bool GLStreamBuffer_Append(GLStreamBuffer* ring, std::span<const uint8_t> bytes, uint32_t* offset) {
    GLbitfield access = GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
    // `next` stays at or below `size`, so this can't wrap. In a ring of 1024 bytes with `next` at
    // 900, 200 bytes exceed the 124 left, so they go to offset 0 and `next` becomes 200.
    // Unsynchronized writes work because bytes past `next` haven't been handed out since the
    // buffer was last invalidated.
    if (bytes.size() > ring->size - ring->next) {
        ring->next = 0;
        access = GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT;
    }
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, ring->buffer);
    void* const memory = _vmglMapBufferRange(GL_COPY_WRITE_BUFFER, ring->next,
                                             static_cast<GLsizeiptr>(bytes.size()), access);
    if (!memory) {
        return false;
    }
    memcpy(memory, bytes.data(), bytes.size());
    _vmglUnmapBuffer(GL_COPY_WRITE_BUFFER);
    *offset = ring->next;
    ring->next += static_cast<uint32_t>(bytes.size());
    return true;
}
