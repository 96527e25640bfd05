// GL_NV_vdpau_interop for tests, between the real VDPAU and a GL that lacks it.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/video/vdpauLib.h"

// Surfaces of VDPAU as textures, which no software GL has. They are filled when they are mapped.
class FakeInterop {
  public:
    // The lambdas must capture nothing to fit plain function pointers, so they reach the object
    // through the static pointer. The instance constructed last therefore gets every call, and a
    // test should keep one alive at a time.
    FakeInterop() {
        fake = this;
        vmGL_NV_vdpau_interop.present = true;
        _vmglVDPAUInitNV = [](const void*, const void*) {};
        _vmglVDPAUFiniNV = [] {};
        _vmglVDPAURegisterVideoSurfaceNV = [](const void* surface, GLenum, GLsizei,
                                              const GLuint* textures) {
            // Four textures hold a video surface: luma of both fields, then chroma of both.
            // Refusal is the handle 0, which Register never gives out.
            return fake->canShareVideo ? fake->Register(surface, textures, 4) : 0;
        };
        _vmglVDPAURegisterOutputSurfaceNV = [](const void* surface, GLenum, GLsizei,
                                               const GLuint* textures) {
            return fake->Register(surface, textures, 1);
        };
        _vmglVDPAUUnregisterSurfaceNV = [](GLvdpauSurfaceNV surface) {
            // Unregistering an unknown handle, or the same one twice, fails the test.
            EXPECT_EQ(fake->surfaces_.erase(surface), 1U);
        };
        _vmglVDPAUSurfaceAccessNV = [](GLvdpauSurfaceNV, GLenum) {};
        _vmglVDPAUMapSurfacesNV = [](GLsizei, const GLvdpauSurfaceNV* surface) {
            // Counts the calls, not the surfaces: only the first handle of the array is looked at,
            // whatever the count says.
            fake->numMapped++;
            fake->Map(&fake->surfaces_.at(*surface));
        };
        _vmglVDPAUUnmapSurfacesNV = [](GLsizei, const GLvdpauSurfaceNV* surface) {
            // The exchange yields the old state, so unmapping what isn't mapped fails the test.
            EXPECT_TRUE(std::exchange(fake->surfaces_.at(*surface).isMapped, false));
        };
    }
    ~FakeInterop() {
        // Whatever was registered must have been unregistered by now.
        EXPECT_TRUE(surfaces_.empty());
        vmGL_NV_vdpau_interop.present = false;
    }
    FakeInterop(const FakeInterop&) = delete;
    FakeInterop& operator=(const FakeInterop&) = delete;

    // The sizes of all pictures and outputs.
    uint32_t width = 0;
    uint32_t height = 0;
    bool canShareVideo = true;
    int numMapped = 0;

  private:
    struct Surface {
        uint32_t handle;
        std::vector<GLuint> textures;
        bool isMapped;
    };

    GLvdpauSurfaceNV Register(const void* surface, const GLuint* textures, size_t count) {
        // The 32-bit VDPAU handle travels in the pointer's own value, so nothing is dereferenced.
        const auto handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(surface));
        surfaces_[++last_] = {handle, {textures, textures + count}, false};
        return last_;
    }

    // The row length is in texels of the given channels, not in bytes. It goes back to 0
    // afterwards, or later uploads would skip through their data.
    static void Fill(GLuint texture, GLint format, GLenum channels, uint32_t columns, uint32_t rows,
                     uint32_t rowLength, const void* pixels) {
        _vmglBindTexture(GL_TEXTURE_2D, texture);
        _vmglPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(rowLength));
        _vmglTexImage2D(GL_TEXTURE_2D, 0, format, static_cast<GLsizei>(columns),
                        static_cast<GLsizei>(rows), 0, channels, GL_UNSIGNED_BYTE, pixels);
        _vmglPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    }

    void Map(Surface* surface) const {
        EXPECT_FALSE(std::exchange(surface->isMapped, true));
        // Four bytes a pixel suit an output surface; NV12 needs only one and a half, so it fits
        // too.
        std::vector<uint8_t> pixels(size_t{width} * height * 4);
        void* const planes[] = {pixels.data(), &pixels[size_t{width} * height]};
        _vmglActiveTexture(GL_TEXTURE0);
        // Rows are packed, and GL's default alignment of 4 would misread widths that aren't
        // multiples of it.
        _vmglPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        if (surface->textures.size() == 1) {
            const uint32_t pitch = width * 4;
            EXPECT_EQ(
                vdpau_funcs.outputSurfaceGetBitsNative(surface->handle, nullptr, planes, &pitch),
                VDP_STATUS_OK);
            Fill(surface->textures[0], GL_RGBA8, GL_BGRA, width, height, width, pixels.data());
            return;
        }
        const uint32_t pitches[] = {width, width};
        EXPECT_EQ(vdpau_funcs.videoSurfaceGetBitsYCbCr(surface->handle, VDP_YCBCR_FORMAT_NV12,
                                                       planes, pitches),
                  VDP_STATUS_OK);
        for (uint32_t field = 0; field < 2; field++) {  // every other row
            // At 176x144, field 1 starts at byte 176 and steps 352 bytes, so its 72 rows are the
            // picture's rows 1, 3 and so on up to 143.
            Fill(surface->textures[field], GL_R8, GL_RED, width, height / 2, width * 2,
                 &pixels[size_t{field} * width]);
            // A texel is two bytes here, so a row length of `width` texels again skips every other
            // row. At 176x144, field 1 starts in row 145 of the buffer, the second chroma row, and
            // takes 36 rows.
            Fill(surface->textures[field + 2], GL_RG8, GL_RG, width / 2, height / 4, width,
                 &pixels[size_t{height + field} * width]);
        }
    }

    static inline FakeInterop* fake = nullptr;
    std::map<GLvdpauSurfaceNV, Surface> surfaces_;
    GLvdpauSurfaceNV last_ = 0;
};
