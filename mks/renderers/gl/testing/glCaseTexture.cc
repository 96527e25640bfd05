#include "mks/renderers/gl/testing/glCaseTexture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

std::optional<uint32_t> PackTexel(const VMGIWords& texel, const std::array<uint8_t, 4>& shifts) {
    uint32_t packed = 0;
    for (size_t i = 0; i < texel.size(); i++) {
        const float value = VMGI_Floats(texel)[i] * 255;
        if (!(value >= 0 && value <= 255) || std::fabs(value - std::round(value)) > 0.001F) {
            return {};
        }
        packed |= static_cast<uint32_t>(std::lround(value)) << shifts[i];
    }
    return packed;
}

}  // namespace

uint32_t GLCase_DefineBuffer(std::span<const std::byte> contents, uint16_t flags) {
    const uint32_t sid =
        MKSRenderOps_DefineSurface({.format = SVGA3D_BUFFER,
                                    .extent = {static_cast<uint32_t>(contents.size()), 1, 1},
                                    .usageClass = MKS_SURFACE_GUEST,
                                    .flags = flags,
                                    .usageKind = MKS_USAGE_BUFFER});
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_WRITE, &map);
    std::memcpy(map.data, contents.data(), contents.size());
    mksRenderOps.active.UnmapImage(&map);
    return sid;
}

GLCaseSurface GLCase_DefineTexture(const VMGITestTexture& texture, const GLCaseFormats& formats) {
    const bool isPacked =
        !texture.integers &&
        std::ranges::all_of(texture.levels, [&formats](const VMGITestLevel& level) {
            return std::ranges::all_of(level.texels, [&formats](const VMGIWords& texel) {
                return PackTexel(texel, formats.shifts).has_value();
            });
        });
    const VMGITestLevel& top = texture.levels[0];
    const bool volume = texture.dimension == VMGI_RESOURCE_3D;
    const bool cube = texture.dimension == VMGI_RESOURCE_CUBE;
    const auto levels = static_cast<uint32_t>(texture.levels.size());
    const uint32_t faces = volume ? 1 : top.layers;
    const uint32_t format = isPacked ? formats.packed : formats.vectors;
    const uint32_t sid = MKSRenderOps_DefineSurface(
        {.format = format,
         .extent = {top.width, top.height, volume ? top.layers : 1},
         .mipLevels = levels,
         .arraySize = faces,
         .usageClass = MKS_SURFACE_GUEST,
         .flags = MKS_SURFACE_SHADER_RESOURCE,
         .usageKind = volume ? MKS_USAGE_3D : (cube ? MKS_USAGE_CUBE : MKS_USAGE_2D)});
    for (uint32_t level = 0; level < levels; level++) {
        const VMGITestLevel& image = texture.levels[level];
        for (uint32_t face = 0; face < faces; face++) {
            MKSRenderImageMap map;
            mksRenderOps.active.MapImage({sid, face, level}, MKS_MAP_WRITE, &map);
            for (uint32_t z = 0; z < (volume ? image.layers : 1); z++) {
                for (uint32_t i = 0; i < image.width * image.height; i++) {
                    const uint32_t x = i % image.width, y = i / image.width;
                    const VMGIWords& texel = image.At(x, y, face + z);
                    const uint32_t packed = PackTexel(texel, formats.shifts).value_or(0);
                    const size_t size = isPacked ? sizeof packed : sizeof texel;
                    std::memcpy(map.data + z * map.slicePitch + y * map.rowPitch + x * size,
                                isPacked ? &packed : texel.data(), size);
                }
            }
            mksRenderOps.active.UnmapImage(&map);
        }
    }
    return {sid, format};
}
