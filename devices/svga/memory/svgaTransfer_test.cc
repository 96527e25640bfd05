// Texels of every format on their way to OpenGL and back. Nothing of them may change.
#include "devices/svga/memory/svgaTransfer.h"

#include <random>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svgaGLGuest.h"

namespace {

// Three mip levels of this are 16x8, 8x4 and 4x2, so the last one is smaller than a block of 4x4.
constexpr Svga3dExtent kExtent = {16, 8, 1};
// In these formats the depth is a 32-bit float in the first four bytes of a block, which is where
// MakeTexels puts it.
constexpr uint32_t kFloatDepths[] = {SVGA3D_D32_FLOAT, SVGA3D_R32G8X24_TYPELESS,
                                     SVGA3D_D32_FLOAT_S8X24_UINT, SVGA3D_R32_FLOAT_X8X24_TYPELESS};

class Texels : public svga3dDriver::Driver<svgaGLGuest::Guest> {
  protected:
    void SetUp() override {
        // A skip in SetUp also keeps the test's body from running.
        if (!HasGL()) {
            GTEST_SKIP() << "there is no OpenGL here";
        }
        PowerOn("memsize = 64\nvirtualHW.version = 16\nmks.enable3d = TRUE\n");
        StartDriver();
        Put(SVGA_CMD_DEFINE_GB_CONTEXT, {0});
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    }
};

// The bits of a block that hold something.
std::vector<uint8_t> GetMask(const Svga3dFormatInfo& info) {
    if ((info.flags & (SVGA3D_FMT_COMPRESSED | SVGA3D_FMT_YUV | SVGA3D_FMT_BUFFER)) != 0) {
        // One byte is enough, since Apply repeats the mask over the texels.
        return {0xFF};
    }
    std::vector<uint8_t> mask(info.bytesPerBlock);
    for (uint32_t channel = 0; channel < info.bitDepth.size(); channel++) {
        for (uint32_t i = 0; i < info.bitDepth[channel]; i++) {
            // A channel of 10 bits at offset 10 covers bits 10 to 19. That sets 0xFC in byte 1 and
            // 0x0F in byte 2. Bits that belong to no channel stay 0 and aren't compared.
            const uint32_t bit = info.bitOffset[channel] + i;
            mask[bit / 8] |= static_cast<uint8_t>(1 << bit % 8);
        }
    }
    return mask;
}

void Apply(const std::vector<uint8_t>& mask, std::vector<uint8_t>* texels) {
    for (size_t i = 0; i < texels->size(); i++) {
        (*texels)[i] &= mask[i % mask.size()];
    }
}

// Depths as floats are from 0 to 1, all others are finite.
std::vector<uint8_t> MakeTexels(const Svga3dFormatInfo& info, uint32_t size) {
    const bool isFloatDepth = std::ranges::find(kFloatDepths, info.id) != std::end(kFloatDepths);
    const bool isFloat = (info.flags & SVGA3D_FMT_FLOAT) != 0;
    // Seeded with the format, so a failure shows the same texels on each run.
    std::mt19937 random(info.id);
    std::vector<uint8_t> texels(size);
    for (uint8_t& byte : texels) {
        byte = static_cast<uint8_t>(random());
    }
    std::vector<uint8_t> mask = GetMask(info);
    for (uint32_t channel = 0; isFloat && channel < info.bitDepth.size(); channel++) {
        if (const uint32_t bits = info.bitDepth[channel]; bits != 0) {
            // The bit below the top one: for 32 bits at offset 0 it is bit 30, or 0x40 in byte 3.
            // With it cleared, the exponent can't be all ones, which rules out infinities and
            // NaNs. Those might not keep their bits on the way.
            const uint32_t exponentTop = info.bitOffset[channel] + bits - 2;
            mask[exponentTop / 8] &= static_cast<uint8_t>(~(1 << exponentTop % 8));
        }
    }
    Apply(mask, &texels);
    // Runs after the mask, so the depth is stored whole. Stencil bytes behind it keep their random
    // values.
    for (size_t i = 0; isFloatDepth && i < size; i += info.bytesPerBlock) {
        // The largest random number rounds up to 2^32 as a float, so 1.0 itself can occur.
        const float depth = static_cast<float>(random()) / 0x1p32f;
        memcpy(&texels[i], &depth, sizeof depth);
    }
    return texels;
}

// Writes random texels for each supported format, has the renderer take them, wipes the guest's
// copy and reads it back.
TEST_F(Texels, ComeBackUnchanged) {
    uint32_t numFormats = 0;
    for (uint32_t format = 1; format < kSVGA3dFormats; format++) {
        const SVGA3dFormatSupport& formats = svga3dGuestCaps.formats;
        if (!formats.supported.test(format) || format == SVGA3D_Z_DF24) {  // OpenGL rounds it
            continue;
        }
        SCOPED_TRACE(SVGA3dFormat_Name(format));
        const bool isBuffer = format == SVGA3D_BUFFER;
        const uint64_t flags = isBuffer ? SVGA3D_SURFACE_BIND_VERTEX_BUFFER
                               : formats.depthStencil.test(format)
                                   ? SVGA3D_SURFACE_BIND_DEPTH_STENCIL
                                   : SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
        const svga3dDriver::Surface defined =
            DefineSurface({.format = format,
                           .extent = isBuffer ? Svga3dExtent{512, 1, 1} : kExtent,
                           .numMipLevels = formats.texture.test(format) ? 3u : 1u,
                           .flags = flags});
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        const std::vector<uint8_t> texels = MakeTexels(info, defined.mob.size);
        Write(defined.mob.address, texels);

        // Both locks are held to the end of the round, as the surface functions need them.
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        SVGASurface* const surface = SVGASurface_Get(defined.sid);
        ASSERT_NE(surface, nullptr);
        ASSERT_TRUE(SVGASurface_Realize(surface));
        // Nothing was drawn, so the states are set by hand. Otherwise SVGASurface_ReadbackImage
        // would return at once without copying.
        SVGAImageState_SetAllHostNewer(surface);
        // Wipes the guest's copy, so that a readback that writes nothing can't pass with the old
        // texels.
        Write(defined.mob.address, std::vector<uint8_t>(defined.mob.size, 0xEE));
        EXPECT_TRUE(SVGASurface_ReadbackAll(surface));
        std::vector<uint8_t> result = Read<uint8_t>(defined.mob.address, defined.mob.size);
        // Unused bits may come back with other values. The expected texels had theirs cleared in
        // MakeTexels.
        Apply(GetMask(info), &result);
        const auto [ours, theirs] = std::ranges::mismatch(texels, result);
        // The message is built only on failure, so the end iterator isn't read when the texels
        // match.
        EXPECT_TRUE(ours == texels.end())
            << "byte " << ours - texels.begin() << ": " << int{*ours} << ", now " << int{*theirs};
        SVGASurface_ReleaseHost(surface);
        numFormats++;
    }
    // Guards against a pass in which nearly all formats were skipped.
    EXPECT_GT(numFormats, 100u);
}

}  // namespace
