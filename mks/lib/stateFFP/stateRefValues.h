// The values of state references (stateRef.h), from a legacy context's state.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "lib/svga/svga3dState.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/stateRef.h"

// Matrices that follow from the context's transforms, computed when a program asks for them.
struct StateFFPMatrixCache {
    uint32_t stale;  // a bit for each
    std::array<Svga3dMatrix, 7> matrices;
};
// Also when the transforms have changed.
void StateFFP_InitMatrixCache(StateFFPMatrixCache* cache);

// The value of each of the table's references goes into the slot of its number.
void StateFFP_ComputeStateRefs(const StateRefTable& table, const SVGALegacyContextState& state,
                               const StateFFPKeyBlock& keys, StateFFPMatrixCache* cache,
                               std::span<Svga3dVector, STATEREF_SLOTS> out);

// A packed colour of the guest, alpha in its highest byte, as red, green, blue and alpha.
inline Svga3dVector StateFFP_UnpackColor(uint32_t argb) {
    const auto channel = [&](int shift) { return static_cast<float>(argb >> shift & 0xFF) / 255; };
    return {channel(16), channel(8), channel(0), channel(24)};
}

// Encodes red, green and blue.
void StateFFP_LinearToSRGB(std::array<float, 4>* color);
