// Multisampled surfaces on OpenGL: what was written into the samples comes back, and OpenGL's own
// resolve sees it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

// Round trips through the multisample transfer, run on a real OpenGL renderer. Images holds one
// memory image for each sample with a pattern that differs between samples; it is written to a
// multisampled surface, then either read back sample by sample or resolved and compared with the
// average. Both tests are skipped where OpenGL or four samples are lacking.
constexpr uint32_t kSize = 16;
constexpr uint32_t kSamples = 4;

struct Format {
    SVGA3dFormat format;
    uint16_t flags;
};

// One image for each sample.
class Images {
  public:
    explicit Images(uint32_t format) {
        for (uint32_t i = 0; i < kSamples; i++) {
            MKSRenderImageMap& map = maps_[i];
            map.format = format;
            map.extent = {kSize, kSize, 1};
            // The pitches depend on the extent and have to be known before the pixels are
            // allocated. The vectors aren't resized after this, so the pointers in the maps stay
            // valid.
            map.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(format), map.extent);
            SVGA3dSurface_ComputeSlicePitch(&map);
            pixels_[i].resize(map.slicePitch);
            map.data = pixels_[i].data();
        }
    }
    void Fill() {
        for (uint32_t i = 0; i < kSamples; i++) {
            for (size_t byte = 0; byte < pixels_[i].size(); byte++) {
                // The values wrap at 256: in sample 0, byte 85 is 255 and byte 86 is 2. The same
                // byte differs by 50 from one sample to the next, so samples that change places
                // are noticed.
                pixels_[i][byte] = static_cast<uint8_t>(byte * 3 + i * 50);
            }
        }
    }
    std::span<MKSRenderImageMap> Maps() { return maps_; }
    const std::vector<uint8_t>& Pixels(uint32_t sample) const { return pixels_[sample]; }

  private:
    std::array<MKSRenderImageMap, kSamples> maps_ = {};
    std::array<std::vector<uint8_t>, kSamples> pixels_;
};

uint32_t DefineSurface(const Format& format, uint32_t samples) {
    MKSRenderSurface surface = {
        .format = format.format, .extent = {kSize, kSize, 1}, .usageClass = MKS_SURFACE_GUEST};
    surface.flags = format.flags;
    surface.sampleCount = samples;
    // A surface with one sample stays an ordinary one, as the target of a resolve has to be.
    if (samples > 1) {
        surface.miscFlags = MKS_MISC_MULTISAMPLE;
    }
    return MKSRenderOps_DefineSurface(surface);
}

// Shaders have depths as floats, so the last of 24 bits may be lost in each direction.
bool AreSame(uint32_t format, const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
    if (format != SVGA3D_D24_UNORM_S8_UINT && format != SVGA3D_R24G8_TYPELESS) {
        return a == b;
    }
    for (size_t i = 0; i < a.size(); i += sizeof(uint32_t)) {
        uint32_t x, y;
        std::memcpy(&x, &a[i], sizeof x);
        std::memcpy(&y, &b[i], sizeof y);
        const int difference = static_cast<int>(x & 0xFFFFFF) - static_cast<int>(y & 0xFFFFFF);
        // The top 8 bits are the stencil, which must match exactly. The low 24 bits are the depth,
        // which may be off by one for the write and by one more for the read.
        if (x >> 24 != y >> 24 || std::abs(difference) > 2) {
            return false;
        }
    }
    return true;
}

TEST(ShimMultisample, SamplesComeBack) {
    GLTest gl({});
    if (!gl.Starts() || !gl.Limits().multisample4x) {
        GTEST_SKIP() << "there is no OpenGL with four samples here";
    }
    constexpr uint16_t kColor = MKS_SURFACE_RENDER_TARGET | MKS_SURFACE_SHADER_RESOURCE;
    // The flags matter as much as the formats. A colour surface without the shader resource flag
    // is read through a copy, and the typeless one without the depth flag is written through one.
    // The integer formats need other shaders than the normalized ones.
    constexpr Format kFormats[] = {{SVGA3D_B8G8R8A8_UNORM, kColor},
                                   {SVGA3D_B8G8R8A8_UNORM, MKS_SURFACE_RENDER_TARGET},
                                   {SVGA3D_A8R8G8B8, kColor},
                                   {SVGA3D_A8_UNORM, kColor},
                                   {SVGA3D_R8G8B8A8_UINT, kColor},
                                   {SVGA3D_R16G16_SINT, kColor},
                                   {SVGA3D_D16_UNORM, MKS_SURFACE_DEPTH_STENCIL},
                                   {SVGA3D_D24_UNORM_S8_UINT, MKS_SURFACE_DEPTH_STENCIL},
                                   {SVGA3D_R24G8_TYPELESS, MKS_SURFACE_SHADER_RESOURCE}};
    for (const Format& format : kFormats) {
        const uint32_t surface = DefineSurface(format, kSamples);
        // The images to read into start out as zeros, so a read that does nothing can't pass for a
        // match.
        Images written(format.format), read(format.format);
        written.Fill();
        mksRenderOps.active.WriteImages(written.Maps(), {surface, 0, 0});
        mksRenderOps.active.ReadbackImage({surface, 0, 0}, read.Maps());
        // A mismatch doesn't end the test, so the remaining samples and formats are still tried
        // and the surface is destroyed.
        for (uint32_t i = 0; i < kSamples; i++) {
            EXPECT_TRUE(AreSame(format.format, read.Pixels(i), written.Pixels(i)))
                << "sample " << i << " of " << SVGA3dFormat_Name(format.format);
        }
        MKSRenderOps_DestroySurface(surface);
    }
}

TEST(ShimMultisample, ResolvesToTheAverage) {
    GLTest gl({});
    if (!gl.Starts() || !gl.Limits().multisample4x) {
        GTEST_SKIP() << "there is no OpenGL with four samples here";
    }
    const Format format = {SVGA3D_B8G8R8A8_UNORM,
                           MKS_SURFACE_RENDER_TARGET | MKS_SURFACE_SHADER_RESOURCE};
    const uint32_t surface = DefineSurface(format, kSamples);
    const uint32_t resolved = DefineSurface(format, 1);
    Images written(format.format);
    written.Fill();
    mksRenderOps.active.WriteImages(written.Maps(), {surface, 0, 0});
    mksRenderOps.active.DXResolveCopy({resolved, 0, 0}, {surface, 0, 0}, format.format);
    std::vector<uint32_t> pixels(kSize * kSize);
    // The rows are packed, 64 bytes each, so that a byte has the same index here as in the images
    // written.
    MKSRenderOps_ReadSurfaceToBuffer({resolved, 0, 0}, pixels.data(), kSize * 4);
    const auto* bytes = reinterpret_cast<const uint8_t*>(pixels.data());
    for (uint32_t i = 0; i < pixels.size() * 4; i++) {
        uint32_t sum = 0;
        for (uint32_t sample = 0; sample < kSamples; sample++) {
            sum += written.Pixels(sample)[i];
        }
        // Byte 40 is 120, 170, 220 and, after wrapping, 14 in the four samples. The sum is 524 and
        // the average 131. The division drops the fraction while the renderer may round it, hence
        // the tolerance of 1.
        ASSERT_NEAR(bytes[i], sum / kSamples, 1) << i;
    }
}

}  // namespace
