/*
 * Reads textures on the CPU from a request's coordinate and a sampler's settings. The filtered,
 * comparing and gathering calls share one path: Find settles level, layer and position, Texel
 * applies the address mode on each axis and reads, and Linear blends several such reads. Loads and
 * size queries skip that path and work with integers. Nothing is kept between calls, and a Place
 * points into the texture it was made from, so it must not outlive it.
 */
#include "mks/lib/vmgi/testing/vmgiSample.h"

#include <algorithm>
#include <cmath>

namespace {

bool IsCube(const VMGITestTexture& texture) {
    return texture.dimension == VMGI_RESOURCE_CUBE || texture.dimension == VMGI_RESOURCE_CUBE_ARRAY;
}

bool IsArray(const VMGITestTexture& texture) {
    return texture.dimension == VMGI_RESOURCE_1D_ARRAY ||
           texture.dimension == VMGI_RESOURCE_2D_ARRAY;
}

// A direction as a face and the place on it, rows from the top.
void ToFace(VMGIFloats* coordinate, uint32_t* face) {
    // The axis with the largest magnitude picks the face, ties going to x before y before z.
    // Direction (1, 0.5, 0) gives face 0 with s = 0 and t = -0.5, so the place is (0.5, 0.25).
    const auto [x, y, z, unused] = *coordinate;
    const float ax = std::fabs(x);
    const float ay = std::fabs(y);
    const float az = std::fabs(z);
    float s;
    float t;
    float major;
    if (ax >= ay && ax >= az) {
        *face = x >= 0 ? 0 : 1;
        major = ax;
        s = x >= 0 ? -z : z;
        t = -y;
    } else if (ay >= az) {
        *face = y >= 0 ? 2 : 3;
        major = ay;
        s = x;
        t = y >= 0 ? z : -z;
    } else {
        *face = z >= 0 ? 4 : 5;
        major = az;
        s = z >= 0 ? x : -x;
        t = -y;
    }
    *coordinate = {(s / major + 1) / 2, (t / major + 1) / 2, 0, 0};
}

// The texel at a place that may be outside, or -1 for the border.
int Address(int at, uint32_t size, VMGIAddressMode mode) {
    const int n = static_cast<int>(size);
    switch (mode) {
        case VMGIAddressMode::Wrap:
            // C++ remainders keep the sign of the dividend, so n is added before the second one:
            // with n = 4, -1 becomes 3.
            return (at % n + n) % n;
        case VMGIAddressMode::Mirror: {
            // The pattern repeats every 2n texels and its second half runs backwards: with n = 4,
            // 4 reads texel 3, and -1 becomes 7, which reads texel 0.
            const int twice = (at % (2 * n) + 2 * n) % (2 * n);
            return twice < n ? twice : 2 * n - 1 - twice;
        }
        case VMGIAddressMode::Clamp:
            return std::clamp(at, 0, n - 1);
        case VMGIAddressMode::Border:
            return at >= 0 && at < n ? at : -1;
    }
    return 0;
}

// Where a request looks: a level, a layer, and texels with fractions.
struct Place {
    const VMGITestLevel* level;
    uint32_t layer = 0;
    VMGIFloats at{};  // in texels
    bool volume;
    VMGIAddressMode address;
};

Place Find(const VMGITestTexture& texture, const VMGITestSampler& sampler,
           const VMGISampleRequest& request) {
    const float highest = static_cast<float>(texture.levels.size() - 1);
    // Rounds to the nearest level, halves upward, as levels aren't blended: 1.5 reads level 2. The
    // clamp needs a texture with at least one level.
    const float level =
        sampler.useLevels ? std::clamp(std::floor(request.level + 0.5f), 0.0f, highest) : 0.0f;
    Place place;
    place.level = &texture.levels[static_cast<size_t>(level)];
    place.volume = texture.dimension == VMGI_RESOURCE_3D;
    place.address = sampler.address;
    VMGIFloats coordinate = VMGI_Floats(request.coordinate);
    if (IsCube(texture)) {
        ToFace(&coordinate, &place.layer);
        // Keeps filtering on the chosen face, whatever the sampler's address mode.
        place.address = VMGIAddressMode::Clamp;
    } else if (IsArray(texture)) {
        const float layer = coordinate[texture.dimension == VMGI_RESOURCE_1D_ARRAY ? 1 : 2];
        place.layer = static_cast<uint32_t>(
            std::clamp(std::nearbyint(layer), 0.0f, static_cast<float>(place.level->layers - 1)));
    }
    place.at = {coordinate[0] * static_cast<float>(place.level->width) + request.offset[0],
                coordinate[1] * static_cast<float>(place.level->height) + request.offset[1],
                coordinate[2] * static_cast<float>(place.level->layers) + request.offset[2], 0};
    return place;
}

// `z` counts only for a volume; elsewhere the layer that Find chose is read. With Border, one axis
// outside is enough to return the border colour.
VMGIWords Texel(const Place& place, const VMGITestSampler& sampler, int x, int y, int z) {
    x = Address(x, place.level->width, place.address);
    y = Address(y, place.level->height, place.address);
    z = place.volume ? Address(z, place.level->layers, place.address)
                     : static_cast<int>(place.layer);
    if (x < 0 || y < 0 || z < 0) {
        return VMGI_Words(sampler.border);
    }
    return place.level->At(static_cast<uint32_t>(x), static_cast<uint32_t>(y),
                           static_cast<uint32_t>(z));
}

// Rounds down, where a bare cast would round toward zero and put -0.25 in texel 0 instead of -1.
int Floor(float value) { return static_cast<int>(std::floor(value)); }

// Texel centres lie at halves, hence the 0.5: x = 2.0 becomes 1.5 and takes half of texel 1 and
// half of texel 2. Each bit of `corner` picks the upper neighbour on one axis. Without a volume
// the z fraction is 0, so four corners are enough for the weights to add up to 1.
VMGIWords Linear(const Place& place, const VMGITestSampler& sampler) {
    const std::array<float, 3> from = {place.at[0] - 0.5f, place.at[1] - 0.5f,
                                       place.volume ? place.at[2] - 0.5f : 0.0f};
    VMGIFloats sum{};
    for (int corner = 0; corner < (place.volume ? 8 : 4); corner++) {
        std::array<int, 3> at;
        float weight = 1;
        for (int i = 0; i < 3; i++) {
            const float fraction = from[i] - std::floor(from[i]);
            const bool upper = (corner >> i & 1) != 0;
            at[i] = Floor(from[i]) + upper;
            weight *= upper ? fraction : 1 - fraction;
        }
        const VMGIFloats texel = VMGI_Floats(Texel(place, sampler, at[0], at[1], at[2]));
        for (size_t i = 0; i < 4; i++) {
            sum[i] += weight * texel[i];
        }
    }
    return VMGI_Words(sum);
}

}  // namespace

// Takes the longer of the two steps, in texels of the largest level: 4 texels give level 2. Steps
// below one texel give a negative level, which Find clamps to 0, and no movement avoids the
// logarithm of 0.
float VMGISample_Level(const VMGITestTexture& texture, const VMGIFloats& dx, const VMGIFloats& dy) {
    const VMGITestLevel& largest = texture.levels[0];
    const float width = static_cast<float>(largest.width);
    const float height = static_cast<float>(largest.height);
    const float longest = std::max(std::hypot(dx[0] * width, dx[1] * height),
                                   std::hypot(dy[0] * width, dy[1] * height));
    return longest > 0 ? std::log2(longest) : 0;
}

VMGIWords VMGISample_Filtered(const VMGITestTexture& texture, const VMGITestSampler& sampler,
                              const VMGISampleRequest& request) {
    const Place place = Find(texture, sampler, request);
    // Integer texels are never blended, since Linear treats the words as floats.
    return sampler.linear && !texture.integers
               ? Linear(place, sampler)
               : Texel(place, sampler, Floor(place.at[0]), Floor(place.at[1]), Floor(place.at[2]));
}

VMGIWords VMGISample_Compare(const VMGITestTexture& texture, const VMGITestSampler& sampler,
                             const VMGISampleRequest& request, float reference) {
    const Place place = Find(texture, sampler, request);
    const VMGIWords texel =
        Texel(place, sampler, Floor(place.at[0]), Floor(place.at[1]), Floor(place.at[2]));
    const float passes = reference <= VMGI_Floats(texel)[0] ? 1.0f : 0.0f;
    return VMGI_Words({passes, passes, passes, passes});
}

VMGIWords VMGISample_Gather(const VMGITestTexture& texture, const VMGITestSampler& sampler,
                            const VMGISampleRequest& request, uint32_t component) {
    const Place place = Find(texture, sampler, request);
    // The half texel shift selects the same four texels that Linear would blend.
    const int x = Floor(place.at[0] - 0.5f);
    const int y = Floor(place.at[1] - 0.5f);
    return {Texel(place, sampler, x, y + 1, 0)[component],
            Texel(place, sampler, x + 1, y + 1, 0)[component],
            Texel(place, sampler, x + 1, y, 0)[component],
            Texel(place, sampler, x, y, 0)[component]};
}

VMGIWords VMGISample_Load(const VMGITestTexture& texture, const VMGISampleRequest& request) {
    const bool buffer = texture.dimension == VMGI_RESOURCE_BUFFER;
    const uint32_t level = buffer ? 0 : request.coordinate[3];
    if (level >= texture.levels.size()) {
        return {};
    }
    const VMGITestLevel& image = texture.levels[level];
    // A negative offset wraps as unsigned: 5 with -1 gives 4, while 0 with -1 gives 0xFFFFFFFF,
    // which the comparison with the width rejects. Whatever lies outside reads as zeros.
    const uint32_t x = request.coordinate[0] + static_cast<uint32_t>(request.offset[0]);
    const uint32_t y =
        buffer ? 0 : request.coordinate[1] + static_cast<uint32_t>(request.offset[1]);
    const uint32_t z = texture.dimension == VMGI_RESOURCE_3D || IsArray(texture)
                           ? request.coordinate[2] + static_cast<uint32_t>(request.offset[2])
                           : 0;
    return x < image.width && y < image.height && z < image.layers ? image.At(x, y, z)
                                                                   : VMGIWords{};
}

VMGIWords VMGISample_Size(const VMGITestTexture& texture, uint32_t level) {
    const uint32_t levels = static_cast<uint32_t>(texture.levels.size());
    if (level >= levels) {
        // A level that doesn't exist has no size, but the number of levels is still reported.
        return {0, 0, 0, levels};
    }
    const VMGITestLevel& image = texture.levels[level];
    const uint32_t layers =
        texture.dimension == VMGI_RESOURCE_3D || IsArray(texture) ? image.layers : 0;
    return {image.width, image.height, layers, levels};
}
