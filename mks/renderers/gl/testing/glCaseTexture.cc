/*
 * Turns the textures, buffers and sampler settings of shader cases into surfaces and sampler
 * states for the renderer under test. A texture is first laid out in memory without gaps, in one
 * of the two formats on offer, and then copied image by image into a mapped surface. Samplers are
 * only translated. Surfaces are made and mapped through the active operations, so a renderer has
 * to be installed beforehand.
 */
#include "mks/renderers/gl/testing/glCaseTexture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// Scales every channel to 0..255 and gives nothing unless all are whole numbers there: 0.2 becomes
// 51, but 0.5 becomes 127.5 and is refused. The slack of 0.001 takes up float rounding, and the
// negated range test turns away NaN before lround sees it.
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

GLCaseImages GLCase_LayOutTexture(const VMGITestTexture& texture, const GLCaseFormats& formats) {
    // One texel that can't be packed sends the whole texture to the format of vectors, as a
    // surface has a single format. Integers are ruled out first, since PackTexel reads the words
    // as floats.
    const bool isPacked =
        !texture.integers &&
        std::ranges::all_of(texture.levels, [&formats](const VMGITestLevel& level) {
            return std::ranges::all_of(level.texels, [&formats](const VMGIWords& texel) {
                return PackTexel(texel, formats.shifts).has_value();
            });
        });
    const VMGITestLevel& top = texture.levels[0];
    const bool isVolume = texture.dimension == VMGI_RESOURCE_3D;
    GLCaseImages result = {.format = isPacked ? formats.packed : formats.vectors,
                           .extent = {top.width, top.height, isVolume ? top.layers : 1},
                           .mipLevels = static_cast<uint32_t>(texture.levels.size()),
                           .faces = isVolume ? 1 : top.layers,
                           .isVolume = isVolume,
                           .isCube = texture.dimension == VMGI_RESOURCE_CUBE,
                           .images = {}};
    for (uint32_t face = 0; face < result.faces; face++) {
        for (const VMGITestLevel& level : texture.levels) {
            std::vector<std::byte>& image = result.images.emplace_back();
            for (uint32_t z = 0; z < (isVolume ? level.layers : 1); z++) {
                for (uint32_t i = 0; i < level.width * level.height; i++) {
                    // Either `face` or `z` is 0 here, as a volume has one face and anything else
                    // one slice, so the sum is the layer in both cases.
                    const VMGIWords& texel = level.At(i % level.width, i / level.width, face + z);
                    // The 0 never reaches an image: where a texel can't be packed, its words are
                    // copied instead.
                    const uint32_t packed = PackTexel(texel, formats.shifts).value_or(0);
                    const std::span bytes = isPacked ? std::as_bytes(std::span(&packed, 1))
                                                     : std::as_bytes(std::span(texel));
                    image.insert(image.end(), bytes.begin(), bytes.end());
                }
            }
        }
    }
    return result;
}

GLCaseSurface GLCase_DefineTexture(const VMGITestTexture& texture, const GLCaseFormats& formats) {
    const GLCaseImages laidOut = GLCase_LayOutTexture(texture, formats);
    const uint32_t sid = MKSRenderOps_DefineSurface({.format = laidOut.format,
                                                     .extent = laidOut.extent,
                                                     .mipLevels = laidOut.mipLevels,
                                                     .arraySize = laidOut.faces,
                                                     .usageClass = MKS_SURFACE_GUEST,
                                                     .flags = MKS_SURFACE_SHADER_RESOURCE,
                                                     .usageKind = laidOut.isVolume ? MKS_USAGE_3D
                                                                  : laidOut.isCube ? MKS_USAGE_CUBE
                                                                                   : MKS_USAGE_2D});
    for (uint32_t i = 0; i < laidOut.images.size(); i++) {
        // Undoes the order of the layout, levels within faces: with 3 levels, image 4 is level 1
        // of face 1.
        const uint32_t face = i / laidOut.mipLevels;
        const uint32_t level = i % laidOut.mipLevels;
        const Svga3dExtent extent = SVGA3dExtent_MipLevel(laidOut.extent, level);
        // Rows of all slices are counted together, and the image's size gives the bytes of one.
        // This needs levels that shrink as SVGA3dExtent_MipLevel does.
        const size_t rows = size_t{extent.height} * extent.depth;
        const size_t rowBytes = laidOut.images[i].size() / rows;
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({sid, face, level}, MKS_MAP_WRITE, &map);
        for (size_t row = 0; row < rows; row++) {
            // The source has no gaps but the mapping has pitches of its own, so rows are copied
            // singly. With a height of 4, row 6 goes to slice 1, row 2.
            std::memcpy(map.data + row / extent.height * map.slicePitch +
                            row % extent.height * map.rowPitch,
                        laidOut.images[i].data() + row * rowBytes, rowBytes);
        }
        mksRenderOps.active.UnmapImage(&map);
    }
    return {sid, laidOut.format};
}

MKSRenderSamplerState GLCase_GetSampler(const ShaderCaseSettings& settings,
                                        const VMGITestState& state, uint32_t unit) {
    constexpr uint32_t kLinear = 0x15;
    constexpr uint32_t kCompare = 0x80;
    constexpr uint8_t kLessEqual = 4;
    constexpr uint8_t kAlways = 8;
    const auto found = state.samplers.find(unit);
    const VMGITestSampler sampler =
        found == state.samplers.end() ? VMGITestSampler() : found->second;
    MKSRenderSamplerState result = {};
    result.filter = sampler.linear ? kLinear : 0;
    result.addressU = result.addressV = result.addressW =
        std::array<uint8_t, 4>{1, 2, 3, 4}[static_cast<size_t>(sampler.address)];
    result.borderColor = sampler.border;
    // A limit of 0 keeps sampling to the first level; 1000 is beyond any chain of levels.
    result.maxLOD = sampler.useLevels ? 1000 : 0;
    result.comparisonFunc = kAlways;
    for (const ShaderCaseRow& row : settings.others) {
        // The size is tested first, or the index would wrap round on a short row. The row isn't
        // matched with `unit`: one is enough to make the sampler of any unit compare, with a
        // filter of 0x95 if it is linear.
        if (row.size() > 2 && row[row.size() - 2] == "compare") {
            result.filter |= kCompare;
            result.comparisonFunc = kLessEqual;
        }
    }
    return result;
}
