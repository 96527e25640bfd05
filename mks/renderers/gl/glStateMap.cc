/*
 * Turns the guest's numbers into GL enums through small tables, and builds and applies blend
 * states from them. A blend state is translated once, when GLBlendState_Create fills its eight
 * targets, so that GLBlendState_Apply has only to fit it to the formats of the bound render
 * targets. Apply sends switches through the shadow in glState, but sends the blend colour, factors
 * and equations straight to GL. The colour mask is returned, not set, so the caller has to pass it
 * on.
 */
#include "mks/renderers/gl/glStateMap.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/glManager.h"

namespace {

// The guest's values begin at `first`.
template <size_t kSize>
GLenum Look(const std::array<GLenum, kSize>& values, uint32_t first, uint32_t value,
            GLenum defaultValue) {
    // The subtraction is unsigned, so one comparison catches both ends: with `first` 1, value 0
    // becomes 0xFFFFFFFF and gets the default, as does 9 in a table of eight.
    return value - first < kSize ? values[value - first] : defaultValue;
}

// Without stored alpha it counts as 1.
GLenum FactorWithoutAlpha(GLenum factor) {
    // GL_SRC_ALPHA_SATURATE is min(As, 1 - Ad) for colours, which is 0 once Ad counts as 1.
    switch (factor) {
        case GL_DST_ALPHA:
            return GL_ONE;
        case GL_ONE_MINUS_DST_ALPHA:
        case GL_SRC_ALPHA_SATURATE:
            return GL_ZERO;
        default:
            return factor;
    }
}

// The target's red channel holds the alpha, and so does the shader's output.
GLenum FactorOfAlphaInRed(GLenum factor) {
    // Given factors of the alpha equation only. There saturate means 1, and a constant colour
    // means the constant's alpha, where red would otherwise take the constant's red.
    switch (factor) {
        case GL_SRC_ALPHA:
            return GL_SRC_COLOR;
        case GL_ONE_MINUS_SRC_ALPHA:
            return GL_ONE_MINUS_SRC_COLOR;
        case GL_DST_ALPHA:
            return GL_DST_COLOR;
        case GL_ONE_MINUS_DST_ALPHA:
            return GL_ONE_MINUS_DST_COLOR;
        case GL_SRC_ALPHA_SATURATE:
            return GL_ONE;
        case GL_CONSTANT_COLOR:
            return GL_CONSTANT_ALPHA;
        case GL_ONE_MINUS_CONSTANT_COLOR:
            return GL_ONE_MINUS_CONSTANT_ALPHA;
        default:
            return factor;
    }
}

// Formats without the colour flag count as having alpha, so neither their mask nor their factors
// change.
bool HasAlpha(uint32_t format) {
    const uint32_t flags = SVGA3dFormat_GetInfo(format).flags;
    return !(flags & SVGA3D_FMT_COLOR) || (flags & SVGA3D_FMT_ALPHA);
}

bool KeepsAlphaInRed(uint32_t format) {
    return format == SVGA3D_ALPHA8 || format == SVGA3D_A8_UNORM;
}

struct Functions {
    std::array<GLenum, 4> factors;  // source and destination of colours, then of alpha
    std::array<GLenum, 2> ops;
};

Functions GetFunctions(const GLBlendTarget& target, uint32_t format) {
    Functions functions = {
        {target.srcBlend, target.destBlend, target.srcBlendAlpha, target.destBlendAlpha},
        {target.blendOp, target.blendOpAlpha}};
    // Red is blended by the guest's alpha equation, so that one fills both halves. Alpha factors
    // GL_SRC_ALPHA and GL_ONE_MINUS_SRC_ALPHA become GL_SRC_COLOR and GL_ONE_MINUS_SRC_COLOR; the
    // guest's colour factors are dropped.
    if (KeepsAlphaInRed(format)) {
        const GLenum src = FactorOfAlphaInRed(target.srcBlendAlpha);
        const GLenum dst = FactorOfAlphaInRed(target.destBlendAlpha);
        functions = {{src, dst, src, dst}, {target.blendOpAlpha, target.blendOpAlpha}};
    } else if (format != 0 && !HasAlpha(format)) {
        std::ranges::transform(functions.factors, functions.factors.begin(), FactorWithoutAlpha);
    }
    return functions;
}

}  // namespace

GLenum GLMapCompareFunc(uint32_t func) {
    return Look<8>(
        {GL_NEVER, GL_LESS, GL_EQUAL, GL_LEQUAL, GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS}, 1,
        func, GL_NEVER);
}

GLenum GLMapFillMode(uint32_t mode) {
    return Look<3>({GL_POINT, GL_LINE, GL_FILL}, 1, mode, GL_POINT);
}

GLenum GLMapCullMode(uint32_t mode) {
    return Look<4>({GL_NONE, GL_FRONT, GL_BACK, GL_FRONT_AND_BACK}, 1, mode, GL_FRONT);
}

// Winding 1 is GL_CW, or GL_CCW when turned, since a flipped image reverses the order of corners.
GLenum GLMapFrontFace(uint32_t winding, bool isTurned) {
    return isTurned ? Look<2>({GL_CCW, GL_CW}, 1, winding, GL_CW)
                    : Look<2>({GL_CW, GL_CCW}, 1, winding, GL_CW);
}

GLenum GLMapBlendFactor(uint32_t factor) {
    return Look<19>(
        {GL_ZERO, GL_ONE, GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA,
         GL_ONE_MINUS_SRC_ALPHA, GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA, GL_DST_COLOR,
         GL_ONE_MINUS_DST_COLOR, GL_SRC_ALPHA_SATURATE, GL_CONSTANT_COLOR,
         GL_ONE_MINUS_CONSTANT_COLOR, GL_SRC1_COLOR, GL_ONE_MINUS_SRC1_COLOR, GL_SRC1_ALPHA,
         GL_ONE_MINUS_SRC1_ALPHA, GL_CONSTANT_ALPHA, GL_ONE_MINUS_CONSTANT_ALPHA},
        1, factor, GL_ZERO);
}

GLenum GLMapBlendOp(uint32_t op) {
    return Look<5>({GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX}, 1, op,
                   GL_FUNC_ADD);
}

// Counts from 0, unlike the other tables. The default GL_COPY writes the source as it is.
GLenum GLMapLogicOp(uint32_t op) {
    return Look<16>(
        {GL_CLEAR, GL_SET, GL_COPY, GL_COPY_INVERTED, GL_NOOP, GL_INVERT, GL_AND, GL_NAND, GL_OR,
         GL_NOR, GL_XOR, GL_EQUIV, GL_AND_REVERSE, GL_AND_INVERTED, GL_OR_REVERSE, GL_OR_INVERTED},
        0, op, GL_COPY);
}

GLenum GLMapStencilOp(uint32_t op) {
    return Look<8>(
        {GL_KEEP, GL_ZERO, GL_REPLACE, GL_INCR, GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP}, 1,
        op, GL_KEEP);
}

GLenum GlMapTexAddress(uint32_t mode) {
    constexpr uint32_t kMirrorOnce = 5;
    // GL_MIRROR_CLAMP_TO_EDGE needs one of the two extensions. GL_MIRRORED_REPEAT gives the same
    // texels for coordinates from -1 to 1 and differs beyond.
    if (mode == kMirrorOnce && !vmGL_EXT_texture_mirror_clamp.present &&
        !vmGL_ARB_texture_mirror_clamp_to_edge.present) {
        static bool isLogged = false;
        if (!isLogged) {
            isLogged = true;
            Log("GlMapTexAddress: GL_EXT_texture_mirror_clamp or "
                "GL_ARB_texture_mirror_clamp_to_edge is not supported. \n");
        }
        return GL_MIRRORED_REPEAT;
    }
    return Look<6>({GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER,
                    GL_MIRROR_CLAMP_TO_EDGE, GL_CLAMP_TO_EDGE},
                   1, mode, GL_CLAMP_TO_EDGE);
}

// Callers have to compare with kGLNoTopology, because a made-up number gives no mode that GL can
// draw.
GLenum GLMapTopology(uint32_t topology) {
    return Look<10>({GL_TRIANGLES, GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_TRIANGLE_STRIP,
                     GL_TRIANGLE_FAN, GL_LINES_ADJACENCY, GL_LINE_STRIP_ADJACENCY,
                     GL_TRIANGLES_ADJACENCY, GL_TRIANGLE_STRIP_ADJACENCY},
                    1, topology, kGLNoTopology);
}

bool GLIsDualSourceFactor(GLenum factor) {
    return factor == GL_SRC1_COLOR || factor == GL_ONE_MINUS_SRC1_COLOR ||
           factor == GL_SRC1_ALPHA || factor == GL_ONE_MINUS_SRC1_ALPHA;
}

GLenum GLTextureTarget(uint32_t usageKind, uint32_t arraySize, bool isMultisampled) {
    const bool isArray = arraySize > 1;
    switch (usageKind) {
        case MKS_USAGE_BUFFER:
            return GL_TEXTURE_BUFFER;
        case MKS_USAGE_1D:
            return isArray ? GL_TEXTURE_1D_ARRAY : GL_TEXTURE_1D;
        case MKS_USAGE_3D:
            return GL_TEXTURE_3D;
        case MKS_USAGE_CUBE:
            // `arraySize` counts faces: 6 is a single cube, 12 an array of two.
            return arraySize > 6 ? GL_TEXTURE_CUBE_MAP_ARRAY : GL_TEXTURE_CUBE_MAP;
        default:
            break;
    }
    if (isMultisampled) {
        return isArray ? GL_TEXTURE_2D_MULTISAMPLE_ARRAY : GL_TEXTURE_2D_MULTISAMPLE;
    }
    return isArray ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D;
}

// ---- Blending ---------------------------------------------------------------------------------

bool GLBlendState::IsDualSource() const {
    // Create turns off blending on the other targets when this holds, so the first decides.
    // Second-source factors don't count while its blending is off.
    const GLBlendTarget& target = targets[0];
    return target.blendEnable &&
           (GLIsDualSourceFactor(target.srcBlend) || GLIsDualSourceFactor(target.destBlend) ||
            GLIsDualSourceFactor(target.srcBlendAlpha) ||
            GLIsDualSourceFactor(target.destBlendAlpha));
}

// The caller owns the result and frees it with GLBlendState_Destroy.
GLBlendState* GLBlendState_Create(bool alphaToCoverage, bool independentBlend,
                                  std::span<const MKSRenderBlendTarget> targets) {
    auto* const state = new GLBlendState{};
    state->alphaToCoverage = alphaToCoverage;
    // Without targets the defaults stand: no blending, and every channel written.
    if (targets.empty()) {
        return state;
    }
    // GL has one logic operation for all draw buffers, so the first target's is used even with
    // independent blending.
    state->logicOpEnable = targets[0].logicOpEnable != 0;
    state->logicOp = GLMapLogicOp(targets[0].logicOp);
    for (size_t i = 0; i < state->targets.size(); i++) {
        // Three targets with independent blending fill slots 0 to 2, and slots 3 to 7 repeat
        // target 2. Otherwise all eight repeat target 0.
        const MKSRenderBlendTarget& from =
            targets[independentBlend ? std::min(i, targets.size() - 1) : 0];
        state->targets[i] = {.blendEnable = from.blendEnable != 0,
                             .srcBlend = GLMapBlendFactor(from.srcBlend),
                             .destBlend = GLMapBlendFactor(from.destBlend),
                             .blendOp = GLMapBlendOp(from.blendOp),
                             .srcBlendAlpha = GLMapBlendFactor(from.srcBlendAlpha),
                             .destBlendAlpha = GLMapBlendFactor(from.destBlendAlpha),
                             .blendOpAlpha = GLMapBlendOp(from.blendOpAlpha),
                             .writeMask = from.renderTargetWriteMask};
    }
    if (state->IsDualSource()) {  // GL has the second source for one target only
        for (size_t i = 1; i < state->targets.size(); i++) {
            state->targets[i].blendEnable = false;
        }
    }
    return state;
}

void GLBlendState_Destroy(GLBlendState* state) { delete state; }

GLColorMask GLBlendState_Apply(const GLBlendState& state, const std::array<float, 4>& color,
                               const std::array<uint32_t, kGLDrawBuffers>& formats) {
    GLColorMask mask = {};
    uint8_t blendEnable = 0;
    for (uint32_t i = 0; i < kGLDrawBuffers; i++) {
        const GLBlendTarget& target = state.targets[i];
        for (uint32_t channel = 0; channel < mask.size(); channel++) {
            // A format without alpha keeps its alpha bit clear, so alpha that the host's texture
            // may have isn't overwritten. An empty slot, format 0, follows the write mask alone.
            const bool isStored = channel < 3 || formats[i] == 0 || HasAlpha(formats[i]);
            if (isStored && (target.writeMask >> channel & 1)) {
                mask[channel] |= 1 << i;
            }
        }
        if (KeepsAlphaInRed(formats[i])) {
            // Red follows the guest's alpha bit, 8. With write mask 7 on slot 1, red's bit 1 was
            // set above and is cleared here.
            const uint8_t bit = target.writeMask & 8 ? 1 << i : 0;
            mask[0] = static_cast<uint8_t>((mask[0] & ~(1 << i)) | bit);
        }
        blendEnable |= target.blendEnable ? 1 << i : 0;
    }
    GLState_Set(GLSwitch::AlphaToCoverage, state.alphaToCoverage);
    GLState_SetBlendEnable(blendEnable);
    GLState_Set(GLSwitch::LogicOp, state.logicOpEnable);
    // A logic operation overrides blending in GL, so colour and factors needn't be set.
    if (state.logicOpEnable) {
        GLState_SetLogicOp(state.logicOp);
        return mask;
    }
    // Old factors may stay in GL, as nothing blends with them; the next state that blends sets its
    // own.
    if (blendEnable == 0) {
        return mask;
    }
    _vmglBlendColor(color[0], color[1], color[2], color[3]);
    if (!vmGL_ARB_draw_buffers_blend.present) {
        // Without functions for each buffer, the first target and its format decide for all; the
        // enable bits still differ by target.
        const Functions functions = GetFunctions(state.targets[0], formats[0]);
        const auto& [factors, ops] = functions;
        _vmglBlendFuncSeparate(factors[0], factors[1], factors[2], factors[3]);
        _vmglBlendEquationSeparate(ops[0], ops[1]);
        return mask;
    }
    for (uint32_t i = 0; i < kGLDrawBuffers; i++) {
        if (blendEnable >> i & 1) {
            const Functions functions = GetFunctions(state.targets[i], formats[i]);
            const auto& [factors, ops] = functions;
            _vmglBlendFuncSeparatei(i, factors[0], factors[1], factors[2], factors[3]);
            _vmglBlendEquationSeparatei(i, ops[0], ops[1]);
        }
    }
    return mask;
}
