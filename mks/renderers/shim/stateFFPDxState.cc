/*
 * Keeps depth-stencil and rasterizer states in two tables that all callers share, and copies them
 * into the renderer's fixed state when asked. Defining a state stores it and returns its place as
 * the id; applying looks the id up, writes the fields and returns a mask of what it wrote. Stencil
 * faces that are off are made neutral when defined, while the rasterizer's values are converted
 * when applied. An id is good only until its state is destroyed, since its place is then given out
 * again.
 */
#include "mks/renderers/shim/stateFFPDxState.h"

#include <algorithm>
#include <array>
#include <optional>

namespace {

constexpr uint8_t kStencilKeep = 1;
constexpr uint8_t kCompareAlways = 8;
constexpr uint8_t kWindingClockwise = 1;
constexpr uint8_t kWindingCounterClockwise = 2;

// Sets one bit per item: ItemMask(0, 3) is 1 | 8 = 9. Items must be below 64 to fit.
template <typename... Items>
constexpr uint64_t ItemMask(Items... items) {
    return ((uint64_t{1} << items) | ...);
}

// Must name exactly the fields that StateFFP_ApplyDepthStencil writes. A field left out here would
// change without being reported.
constexpr uint64_t kDepthStencilItems = ItemMask(
    SHIM3D_DEPTH_ENABLE, SHIM3D_DEPTH_WRITE_ENABLE, SHIM3D_DEPTH_FUNC, SHIM3D_STENCIL_ENABLE,
    SHIM3D_STENCIL_REF, SHIM3D_STENCIL_READ_MASK, SHIM3D_STENCIL_WRITE_MASK, SHIM3D_STENCIL_FUNC,
    SHIM3D_STENCIL_FAIL_OP, SHIM3D_STENCIL_DEPTH_FAIL_OP, SHIM3D_STENCIL_PASS_OP,
    SHIM3D_BACK_STENCIL_FUNC, SHIM3D_BACK_STENCIL_FAIL_OP, SHIM3D_BACK_STENCIL_DEPTH_FAIL_OP,
    SHIM3D_BACK_STENCIL_PASS_OP);

// Goes with StateFFP_ApplyRasterizer in the same way. The multisample mode has no bit, as it isn't
// written to the fixed state.
constexpr uint64_t kRasterizerItems =
    ItemMask(SHIM3D_FILL_MODE, SHIM3D_CULL_MODE, SHIM3D_FRONT_WINDING, SHIM3D_PROVOKING_VERTEX_LAST,
             SHIM3D_DEPTH_CLIP_ENABLE, SHIM3D_SCISSOR_ENABLE, SHIM3D_ANTIALIASED_LINE_ENABLE,
             SHIM3D_DEPTH_BIAS, SHIM3D_DEPTH_BIAS_CLAMP, SHIM3D_SLOPE_SCALED_DEPTH_BIAS,
             SHIM3D_LINE_WIDTH, SHIM3D_LINE_PATTERN);

template <typename State>
class StateTable {
  public:
    // Takes the first empty place: with ids 0 to 2 in use and 1 removed, the next state gets 1. A
    // full table stays as it is.
    uint32_t Add(const State& state) {
        const auto place = std::find(states_.begin(), states_.end(), std::nullopt);
        if (place == states_.end()) {
            return MKS_RENDER_NO_ID;
        }
        place->emplace(state);
        return place - states_.begin();
    }
    // Ids out of range or already free are ignored, so removing twice does no harm unless the
    // place has been filled again in between.
    void Remove(uint32_t id) {
        if (id < states_.size()) {
            states_[id].reset();
        }
    }
    // The pointer leads into the table, so it mustn't be kept past the removal of that state. Null
    // means that the id has no state.
    const State* Find(uint32_t id) const {
        return id < states_.size() && states_[id] ? &*states_[id] : nullptr;
    }

  private:
    std::array<std::optional<State>, 256> states_;
};

StateTable<MKSRenderDepthStencilState> depthStencilStates;
StateTable<MKSRenderRasterizerState> rasterizerStates;

}  // namespace

// The fixed state has no switch for each stencil face, so a face that is off gets values with no
// effect: its test always passes and each operation keeps the stencil. Doing this here lets
// StateFFP_ApplyDepthStencil simply copy.
uint32_t StateFFP_DefineDepthStencil(const MKSRenderDepthStencilState& state) {
    MKSRenderDepthStencilState stored = state;
    if (!state.frontEnable) {
        stored.frontStencilFailOp = kStencilKeep;
        stored.frontStencilDepthFailOp = kStencilKeep;
        stored.frontStencilPassOp = kStencilKeep;
        stored.frontStencilFunc = kCompareAlways;
    }
    if (!state.backEnable) {
        stored.backStencilFailOp = kStencilKeep;
        stored.backStencilDepthFailOp = kStencilKeep;
        stored.backStencilPassOp = kStencilKeep;
        stored.backStencilFunc = kCompareAlways;
    }
    return depthStencilStates.Add(stored);
}

void StateFFP_DestroyDepthStencil(uint32_t id) { depthStencilStates.Remove(id); }

uint32_t StateFFP_DefineRasterizer(const MKSRenderRasterizerState& state) {
    return rasterizerStates.Add(state);
}

void StateFFP_DestroyRasterizer(uint32_t id) { rasterizerStates.Remove(id); }

// After this no id has a state, applying any returns 0, and new ids start at 0 again.
void StateFFP_DestroyAllDxStates() {
    depthStencilStates = {};
    rasterizerStates = {};
}

// The reference value comes with the binding and isn't part of the stored state. If the id has no
// state, it isn't written either.
uint64_t StateFFP_ApplyDepthStencil(uint32_t id, uint32_t stencilRef, Shim3DFixedState* fixed) {
    const MKSRenderDepthStencilState* state = depthStencilStates.Find(id);
    if (!state) {
        return 0;
    }
    fixed->depthEnable = state->depthEnable;
    fixed->depthWriteEnable = state->depthWriteMask;
    fixed->depthFunc = state->depthFunc;
    fixed->stencilEnable = state->stencilEnable;
    fixed->stencilRef = stencilRef;
    fixed->stencilReadMask = state->stencilReadMask;
    fixed->stencilWriteMask = state->stencilWriteMask;
    fixed->stencilFunc = state->frontStencilFunc;
    fixed->stencilFailOp = state->frontStencilFailOp;
    fixed->stencilDepthFailOp = state->frontStencilDepthFailOp;
    fixed->stencilPassOp = state->frontStencilPassOp;
    fixed->backStencilFunc = state->backStencilFunc;
    fixed->backStencilFailOp = state->backStencilFailOp;
    fixed->backStencilDepthFailOp = state->backStencilDepthFailOp;
    fixed->backStencilPassOp = state->backStencilPassOp;
    return kDepthStencilItems;
}

// If the id has no state, multisampleMode isn't written, so the caller must give it a value first.
// Antialiased lines are turned off only for STATEFFP_MULTISAMPLE_ON; with
// STATEFFP_MULTISAMPLE_NOT_LINES they keep their own smoothing.
uint64_t StateFFP_ApplyRasterizer(uint32_t id, Shim3DFixedState* fixed,
                                  StateFFPMultisampleMode* multisampleMode) {
    const MKSRenderRasterizerState* state = rasterizerStates.Find(id);
    if (!state) {
        return 0;
    }
    *multisampleMode = static_cast<StateFFPMultisampleMode>(state->multisampleEnable);
    fixed->fillMode = state->fillMode;
    fixed->cullMode = state->cullMode;
    fixed->frontWinding =
        state->frontCounterClockwise ? kWindingCounterClockwise : kWindingClockwise;
    fixed->provokingVertexLast = state->provokingVertexLast;
    fixed->depthClipEnable = state->depthClipEnable;
    fixed->scissorEnable = state->scissorEnable;
    // Multisampling smooths the edges of lines as well.
    fixed->antialiasedLineEnable =
        state->antialiasedLineEnable && state->multisampleEnable != STATEFFP_MULTISAMPLE_ON;
    fixed->depthBias = static_cast<float>(state->depthBias);
    fixed->depthBiasClamp = state->depthBiasClamp;
    fixed->slopeScaledDepthBias = state->slopeScaledDepthBias;
    fixed->lineWidth = state->lineWidth;
    fixed->linePattern = {state->lineStippleEnable, state->lineStippleFactor,
                          state->lineStipplePattern};
    return kRasterizerItems;
}
