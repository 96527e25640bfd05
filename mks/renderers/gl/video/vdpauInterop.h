// GL_NV_vdpau_interop: surfaces of VDPAU as textures of GL.
//
// Between VDPAU_Start and VDPAU_Stop, with the renderer's GL context current. _vmglVDPAUFiniNV ends
// it, when there are no shared surfaces any more.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/video/vdpauLib.h"

[[nodiscard]] inline bool VDPAUInterop_Start() {
    GLManagerUtil_DrainErrors();
    _vmglVDPAUInitNV(reinterpret_cast<const void*>(uintptr_t{vdpau_funcs.device}),
                     reinterpret_cast<const void*>(vdpau_funcs.getProcAddress));
    return !GLManagerUtil_DrainErrors();
}

// A surface of VDPAU, with its textures. GL reads it between Map and Unmap, VDPAU otherwise.
template <size_t kTextures>
class VDPAUSharedSurface {
  public:
    using RegisterFn = GLvdpauSurfaceNV (*)(const void* surface, GLenum target, GLsizei count,
                                            const GLuint* textures);

    VDPAUSharedSurface() = default;
    ~VDPAUSharedSurface() { Unregister(); }
    VDPAUSharedSurface(const VDPAUSharedSurface&) = delete;
    VDPAUSharedSurface& operator=(const VDPAUSharedSurface&) = delete;

    bool Register(RegisterFn call, uint32_t handle) {
        if (surface_ == 0) {
            _vmglGenTextures(kTextures, textures_.data());
            surface_ = call(reinterpret_cast<const void*>(uintptr_t{handle}), GL_TEXTURE_2D,
                            kTextures, textures_.data());
            if (surface_ == 0) {
                _vmglDeleteTextures(kTextures, textures_.data());
                GLManagerUtil_DrainErrors();
                return false;
            }
            _vmglVDPAUSurfaceAccessNV(surface_, GL_READ_ONLY);
        }
        return true;
    }
    void Unregister() {
        if (surface_ != 0) {
            Unmap();
            _vmglVDPAUUnregisterSurfaceNV(surface_);
            _vmglDeleteTextures(kTextures, textures_.data());
            surface_ = 0;
        }
    }
    void Map() {
        if (!isMapped_) {
            _vmglVDPAUMapSurfacesNV(1, &surface_);
            isMapped_ = true;
        }
    }
    void Unmap() {
        if (isMapped_) {
            _vmglVDPAUUnmapSurfacesNV(1, &surface_);
            isMapped_ = false;
        }
    }
    const std::array<GLuint, kTextures>& GetTextures() const { return textures_; }

  private:
    GLvdpauSurfaceNV surface_ = 0;
    std::array<GLuint, kTextures> textures_ = {};
    bool isMapped_ = false;
};
