/*
 * Records for each image of a surface which copy is newer, two bits for an image and one word for
 * a face. The words are made when the first image leaves InStep and stay until the record is
 * freed, even if all of them return to zero. A state of the whole surface is kept apart and never
 * together with words: setting one image's state ends it, and setting it frees the words. The size
 * of all words is summed up to report the overhead memory.
 */
#include "devices/svga/objects/svgaImageState.h"

#include <algorithm>

#include "devices/svga/objects/svgaSurface.h"
#include "lib/misc/page.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

// Sixteen mip levels of two bits fill a face's 32-bit word exactly.
constexpr uint32_t kBits = 2;
constexpr uint32_t kMask = (1 << kBits) - 1;

uint64_t allocatedBytes = 0;  // of all surfaces

void SetFaces(SVGAImageStates* states, uint32_t count) {
    const uint64_t before = allocatedBytes;
    allocatedBytes -= states->faces.size() * sizeof(uint32_t);
    allocatedBytes += count * sizeof(uint32_t);
    // The new words are zero, which is InStep for each image. A count of 0 gives the old memory
    // back, too.
    states->faces = std::vector<uint32_t>(count);
    if (allocatedBytes / kPageSize != before / kPageSize) {
        OvhdMem_SetPages(OvhdUser_SvgaSDirtyCache,
                         static_cast<uint32_t>(allocatedBytes / kPageSize));
    }
}

// Every image of the surface has that state, and there is one.
bool AllAre(const SVGASurface& surface, SVGAImageState state) {
    // Repeats the state once for each level. With 3 levels this is 63, divided by 3 it is 21 or
    // 010101 in binary, and times Undefined it is 101010. It takes 64 bits because 16 levels shift
    // by 32.
    const uint64_t levels = (uint64_t{1} << kBits * surface.numMipLevels) - 1;
    const auto pattern = static_cast<uint32_t>(levels / kMask * static_cast<uint32_t>(state));
    return !surface.images.faces.empty() &&
           std::ranges::all_of(surface.images.faces,
                               [=](uint32_t face) { return face == pattern; });
}

}  // namespace

SVGAImageState SVGAImageState_Get(const SVGASurface& surface, uint32_t face, uint32_t mipLevel) {
    const SVGAImageStates& states = surface.images;
    if (states.faces.empty()) {
        return states.whole;
    }
    return static_cast<SVGAImageState>(states.faces[face] >> kBits * mipLevel & kMask);
}

void SVGASurface_SetImageState(SVGASurface* surface, uint32_t face, uint32_t mipLevel,
                               SVGAImageState state) {
    SVGAImageStates& states = surface->images;
    if (states.faces.empty()) {
        states.whole = SVGAImageState::InStep;
        // Images without words are in step already, so nothing is allocated for this.
        if (state == SVGAImageState::InStep) {
            return;
        }
        SetFaces(&states, surface->arraySize);
    }
    const uint32_t shift = kBits * mipLevel;
    uint32_t& word = states.faces[face];
    // For level 2 the shift is 4: GuestNewer turns a word of 0x01 into 0x31, and the other levels
    // keep their bits.
    word = (word & ~(kMask << shift)) | static_cast<uint32_t>(state) << shift;
}

void SVGAImageState_SetAllHostNewer(SVGASurface* surface) {
    for (uint32_t face = 0; face < surface->arraySize; face++) {
        for (uint32_t mipLevel = 0; mipLevel < surface->numMipLevels; mipLevel++) {
            SVGASurface_SetImageState(surface, face, mipLevel, SVGAImageState::HostNewer);
        }
    }
}

void SVGASurface_ResetStateRecord(SVGASurface* surface) {
    SVGAImageState_Free(surface);
    // Set after the call, which leaves InStep behind.
    surface->images.whole = SVGAImageState::Zeros;
}

void SVGAImageState_AddRect(SVGASurface* surface, const Svga3dRect& rect) {
    SVGAImageStates& states = surface->images;
    if (!SVGAImageState_IsRect(*surface)) {
        SVGAImageState_Free(surface);
        states.whole = SVGAImageState::Rect;
        states.rect = rect;
        return;
    }
    const Svga3dRect old = states.rect;
    const uint32_t x = std::min(old.x, rect.x);
    const uint32_t y = std::min(old.y, rect.y);
    // From x 10, y 10, size 20 by 20, and x 25, y 5, size 10 by 10, comes x 10, y 5, size 25 by
    // 25: the right edge is 35 and the lower one 30.
    states.rect = {x, y, std::max(old.x + old.width, rect.x + rect.width) - x,
                   std::max(old.y + old.height, rect.y + rect.height) - y};
}

void SVGAImageState_Free(SVGASurface* surface) {
    if (!surface->images.faces.empty()) {
        SetFaces(&surface->images, 0);
    }
    surface->images.whole = SVGAImageState::InStep;
}

bool SVGAImageState_IsClean(const SVGASurface& surface) {
    // Both are tested, since Zeros and Rect come without words, and words may all be zero.
    return surface.images.whole == SVGAImageState::InStep &&
           std::ranges::all_of(surface.images.faces, [](uint32_t face) { return face == 0; });
}

bool SVGAImageState_IsRect(const SVGASurface& surface) {
    return surface.images.whole == SVGAImageState::Rect;
}

bool SVGAImageState_IsWhole(const SVGASurface& surface) {
    return surface.images.whole == SVGAImageState::Zeros;
}

bool SVGAImageState_AllUndefined(const SVGASurface& surface) {
    return AllAre(surface, SVGAImageState::Undefined);
}

bool SVGAImageState_AnyHostNewer(const SVGASurface& surface) {
    // HostNewer is the only state whose lower bit is set and whose upper bit isn't.
    constexpr uint32_t kLowerBits = 0x55555555;
    return std::ranges::any_of(surface.images.faces, [](uint32_t face) {
        // In binary, 1101 is HostNewer at level 0 and GuestNewer at level 1. Clearing each bit
        // whose upper neighbour is set leaves 1001, and the mask leaves 0001, so level 0 is found.
        return (face & ~(face >> 1) & kLowerBits) != 0;
    });
}
