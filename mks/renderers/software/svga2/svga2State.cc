// Fixed state in the rasterizer's form. Codes of the guest are on the left.
#include <algorithm>
#include <cmath>

#include "mks/renderers/software/svga2/svga2.h"

namespace {

// Width and height are cut to this before they are halved, so the scale in svga2_viewport stays at
// 32768 or less.
constexpr float kMaxViewport = 65536;
constexpr float kMaxPointSize = 256;

// 1 never, 2 less, ... 8 always
uint8_t CompareFunc(uint32_t func) { return func >= 2 && func <= 8 ? func - 1 : 0; }

// 1 keep, 2 zero, 3 replace, 4 and 5 increment and decrement up to the limit, 6 invert, 7 and 8
// with wrapping.
uint8_t StencilOp(uint32_t op) {
    // The guest's code is the index. Entry 0 belongs to no guest operation and gives keep, as do
    // codes past the end. Code 6, invert, becomes 7, while 7 and 8, the wrapping pair, become 5
    // and 6.
    static constexpr uint8_t kOps[] = {0, 0, 1, 2, 3, 4, 7, 5, 6};
    return op < std::size(kOps) ? kOps[op] : 0;
}

// Codes 1 and 2 trade places; any other code, 0 included, gives 0.
uint8_t FillMode(uint32_t mode) { return mode == 1 ? 2 : mode == 2 ? 1 : 0; }

// 1 wrap, 2 mirror, 3 clamp, 4 border, 5 mirror once, 6 edge
uint8_t WrapMode(uint32_t mode) {
    constexpr uint8_t REPEAT = 0, CLAMP_TO_EDGE = 2, CLAMP_TO_BORDER = 3;
    constexpr uint8_t MIRROR_REPEAT = 4, MIRROR_EDGE = 6;
    static constexpr uint8_t kModes[] = {REPEAT,          REPEAT,      MIRROR_REPEAT, CLAMP_TO_EDGE,
                                         CLAMP_TO_BORDER, MIRROR_EDGE, CLAMP_TO_EDGE};
    return mode < std::size(kModes) ? kModes[mode] : REPEAT;
}

// Codes 2 to 5 move down by one. The rest give 0, the result for code 1 too, so an operation that
// was left unset acts like code 1.
uint8_t BlendOp(uint32_t op) { return op >= 2 && op <= 5 ? op - 1 : 0; }

// Zero as a factor is 17 here and not 0, so the fallback has to be named. Codes 0 and 1 and those
// above 19 give it; code 2, one, gives 1.
uint8_t BlendFactor(uint32_t factor) {
    constexpr uint8_t kZero = 17;
    static constexpr uint8_t kFactors[] = {kZero, kZero, 1, 2,  18, 3,  19, 4,  20, 5,
                                           21,    6,     7, 23, 9,  25, 10, 26, 8,  24};
    return factor < std::size(kFactors) ? kFactors[factor] : kZero;
}

// Each code from 0 to 15 has its entry. A larger one acts as a copy, 12, which is also what code 2
// gives.
uint8_t LogicOp(uint32_t op) {
    constexpr uint8_t kCopy = 12;
    static constexpr uint8_t kOps[] = {0, 15, 12, 3, 10, 5, 8, 7, 14, 1, 6, 9, 4, 2, 13, 11};
    return op < std::size(kOps) ? kOps[op] : kCopy;
}

}  // namespace

// Begins with a zeroed state and fills in the stencil and alpha parts only if their tests are on,
// so values the guest left behind for a disabled test don't get through. The depth function is
// translated even with the depth test off.
SWPDepthStencilAlpha svga2_depth_stencil(const Shim3DFixedState& fixed) {
    SWPDepthStencilAlpha state = {};
    state.depthEnable = fixed.depthEnable != 0;
    state.depthWrite = fixed.depthWriteEnable & 1;
    state.depthFunc = CompareFunc(fixed.depthFunc);
    if (fixed.stencilEnable) {
        // The leading 1 enables the face. Both faces share the read and write masks; only the
        // function and the three operations are their own.
        const auto face = [&](uint8_t func, uint8_t fail, uint8_t depthFail, uint8_t pass) {
            return SWPStencilFace{1,
                                  CompareFunc(func),
                                  StencilOp(fail),
                                  StencilOp(depthFail),
                                  StencilOp(pass),
                                  static_cast<uint8_t>(fixed.stencilReadMask),
                                  static_cast<uint8_t>(fixed.stencilWriteMask)};
        };
        state.stencil[0] = face(fixed.stencilFunc, fixed.stencilFailOp, fixed.stencilDepthFailOp,
                                fixed.stencilPassOp);
        // Without its own values the back has those of the front.
        const bool differs = fixed.backStencilFunc != fixed.stencilFunc ||
                             fixed.backStencilFailOp != fixed.stencilFailOp ||
                             fixed.backStencilDepthFailOp != fixed.stencilDepthFailOp ||
                             fixed.backStencilPassOp != fixed.stencilPassOp;
        // One differing value is enough to fill in the whole back face. Otherwise it stays zeroed
        // and thus not enabled.
        if (differs) {
            state.stencil[1] = face(fixed.backStencilFunc, fixed.backStencilFailOp,
                                    fixed.backStencilDepthFailOp, fixed.backStencilPassOp);
        }
    }
    if (fixed.alphaTestEnable) {
        state.alphaEnable = 1;
        state.alphaFunc = CompareFunc(fixed.alphaFunc);
        state.alphaRef = fixed.alphaRef;
    }
    return state;
}

SWPRasterizer svga2_rasterizer(const Shim3DFixedState& fixed, bool hasVertexPointSize) {
    constexpr uint8_t kShadeFlat = 1, kCounterClockwise = 2;
    constexpr uint16_t kAllSprites = 0x1FF;
    SWPRasterizer state = {};
    state.flatShade = fixed.shadeMode == kShadeFlat;
    // The guest's flag is about the last vertex and this field about the first, hence the
    // negation.
    state.flatShadeFirst = !fixed.provokingVertexLast;
    state.frontCounterClockwise = fixed.frontWinding == kCounterClockwise;
    // Modes 2 to 4 become 1 to 3, and anything else gives 0.
    state.cullFaces = fixed.cullMode >= 2 && fixed.cullMode <= 4 ? fixed.cullMode - 1 : 0;
    state.fillFront = state.fillBack = FillMode(fixed.fillMode);
    // Also with values that aren't numbers.
    const bool hasOffset = !(fixed.depthBias == 0) || !(fixed.slopeScaledDepthBias == 0);
    // Points, lines and triangles get the same switch, so the bias doesn't depend on the fill
    // mode.
    state.offsetPoints = state.offsetLines = state.offsetTriangles = hasOffset;
    state.offsetUnits = fixed.depthBias;
    state.offsetScale = fixed.slopeScaledDepthBias;
    state.offsetClamp = fixed.depthBiasClamp;
    state.scissor = fixed.scissorEnable;
    state.multisample = fixed.multisampleEnable;
    state.lineSmooth = fixed.antialiasedLineEnable;
    state.lineWidth = fixed.lineWidth;
    state.lineStippleEnable = fixed.linePattern.enable;
    state.lineStippleFactor = fixed.linePattern.repeatMinus1;
    state.lineStipplePattern = fixed.linePattern.pattern;
    state.halfPixelCenter = fixed.pixelCenter;
    state.depthClip = fixed.depthClipEnable;
    state.clipPlaneEnable = fixed.clipPlaneEnable;
    state.pointQuads = state.pointTriangleClip = 1;
    state.spriteCoordEnable = fixed.pointSpriteEnable ? kAllSprites : 0;
    state.pointSizePerVertex = hasVertexPointSize;
    // The comparison is negated so that NaN gives 1, as sizes below 1 do. A size of 0.5 gives 1,
    // 300 gives 256. When the vertices bring their own size the fixed one is ignored.
    state.pointSize = hasVertexPointSize || !(fixed.pointSize >= 1)
                          ? 1
                          : std::min(fixed.pointSize, kMaxPointSize);
    return state;
}

// Scale and translation take clip coordinates to pixels. For 800 by 600 at the origin, x becomes
// 400 * x + 400 and y becomes -300 * y + 300, so y = 1 lands on the top edge, 0, and y = -1 on
// 600. Depth 0 lands on minDepth and depth 1 on maxDepth.
SWPViewport svga2_viewport(const SVGADXViewport& viewport) {
    // Zero, negative and NaN sizes all fail the comparison and give 0.
    const auto half = [](float size) { return size > 0 ? std::min(size, kMaxViewport) / 2 : 0; };
    const float x = half(viewport.width);
    const float y = half(viewport.height);
    return {{x, -y, viewport.maxDepth - viewport.minDepth},
            {viewport.x + x, viewport.y + y, viewport.minDepth}};
}

// A reversed rectangle gives a zeroed scissor. One with equal edges isn't reversed and is passed
// on with its position.
SWPScissor svga2_scissor(const SVGADXScissorRect& rect) {
    if (rect.right < rect.left || rect.bottom < rect.top) {
        return {};
    }
    const auto edge = [](int32_t value) {
        // The clamp has to come before the cast, which would wrap: -1 would turn into 65535 and
        // 65536 into 0.
        return static_cast<uint16_t>(std::clamp<int32_t>(value, 0, UINT16_MAX));
    };
    return {edge(rect.left), edge(rect.top), edge(rect.right), edge(rect.bottom)};
}

// The caller owns the result, which is allocated as svga2_sampler and handed out as a
// Shim3DSampler.
Shim3DSampler* svga2_create_sampler(const Shim3DSamplerDesc& desc) {
    constexpr uint8_t kNoLevels = 2;
    const auto isLinear = [](Shim3DFilter filter) { return filter == SHIM3D_FILTER_LINEAR; };
    auto* sampler = new svga2_sampler;
    SWPSampler& state = sampler->state;
    state = {};
    state.wrapS = WrapMode(desc.addressU);
    state.wrapT = WrapMode(desc.addressV);
    state.wrapR = WrapMode(desc.addressW);
    state.minFilter = isLinear(desc.minFilter);
    state.magFilter = isLinear(desc.magFilter);
    // Gives 2 without mipmaps, 1 for linear and 0 for the remaining filters.
    state.mipFilter = desc.mipFilter == SHIM3D_FILTER_NONE ? kNoLevels : isLinear(desc.mipFilter);
    if (desc.comparison) {
        state.compareMode = 1;
        state.compareFunc = CompareFunc(desc.comparisonFunc);
    }
    state.normalizedCoords = 1;
    // A value of 0 or 1 becomes 0; 16 stays 16 and 64 is cut to 31.
    state.maxAnisotropy = desc.maxAnisotropy > 1 ? std::min(desc.maxAnisotropy, 31u) : 0;
    state.lodBias = desc.mipLODBias;
    state.minLOD = desc.minLOD;
    state.maxLOD = desc.maxLOD;
    std::copy(desc.borderColor.begin(), desc.borderColor.end(), state.borderColor);
    return sampler;
}

// The caller owns the result. Colour and alpha are translated apart, so one may add while the
// other takes the maximum.
Shim3DBlendState* svga2_create_blend(bool alphaToCoverage, bool independentBlend,
                                     std::span<const MKSRenderBlendTarget> targets) {
    auto* blend = new svga2_blend;
    SWPBlendState& state = blend->state;
    state = {};
    state.alphaToCoverage = alphaToCoverage;
    state.independentBlend = independentBlend;
    // There is one logic operation for the whole state, so only the first target is asked for it.
    if (!targets.empty() && targets[0].logicOpEnable) {
        state.logicOpEnable = 1;
        state.logicOp = LogicOp(targets[0].logicOp);
    }
    // Targets beyond the state's array are dropped. Entries for which the guest gave no target
    // stay zeroed, with a write mask of 0.
    for (size_t i = 0; i < std::min(targets.size(), std::size(state.targets)); i++) {
        const MKSRenderBlendTarget& from = targets[i];
        SWPBlendTarget& to = state.targets[i];
        // The smaller and the larger value are those of the colours themselves.
        const auto factor = [](uint32_t op, uint32_t value) {
            // Operations 4 and 5 are the minimum and the maximum. Their factors are replaced by
            // code 2, which BlendFactor turns into 1, whatever the guest has set.
            constexpr uint32_t kOne = 2;
            return BlendFactor(op == 4 || op == 5 ? kOne : value);
        };
        to.enable = from.blendEnable & 1;
        to.op = BlendOp(from.blendOp);
        to.srcFactor = factor(from.blendOp, from.srcBlend);
        to.dstFactor = factor(from.blendOp, from.destBlend);
        to.opAlpha = BlendOp(from.blendOpAlpha);
        to.srcFactorAlpha = factor(from.blendOpAlpha, from.srcBlendAlpha);
        to.dstFactorAlpha = factor(from.blendOpAlpha, from.destBlendAlpha);
        to.writeMask = from.renderTargetWriteMask & 0xF;
    }
    return blend;
}
