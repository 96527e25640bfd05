/*
 * Emits the parts of a pixel program that test or finish a colour: colour key and alpha tests that
 * discard the pixel, specular and fog, and the encoding as sRGB. What the key settles, such as the
 * comparison or the fog function, is decided while emitting and shapes the instructions. The key
 * colour, alpha reference, fog colour and fog parameters are operands that refer to state. Colours
 * are changed in place, and the temporaries taken here are freed before each function returns.
 */
#include "mks/lib/stateFFP/stateFFPPixelOps.h"

#include "lib/log/log.h"
#include "lib/svga/svga3dFormat.h"
#include "lib/svga/svga3dNames.h"

namespace {

// The sRGB curve.
constexpr float kGammaThreshold = 0.0031308f;
// About 1 / 2.4. With the scale and offset below, a channel of 1 stays 1: 1.055 - 0.055.
constexpr float kGammaExponent = 0.41666f;
constexpr float kGammaScale = 1.055f;
constexpr float kGammaOffset = -0.055f;
// For the dark part, a straight line. At the threshold both parts give about 0.04, so they meet
// without a visible jump.
constexpr float kGammaSlope = 12.92f;

// Half a step of each channel, as a key of few bits is compared with a texel of floats.
std::array<float, 4> KeyEpsilon(uint32_t format) {
    // Five bits have steps of 1 / 31, so 1 / 64 is just under half a step: rounding is tolerated,
    // but the neighbouring value doesn't match. Six bits take 1 / 128 and eight bits 1 / 512 in
    // the same way.
    switch (format) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_A8R8G8B8:
        case SVGA3D_LUMINANCE8:
        case SVGA3D_LUMINANCE8_ALPHA8:
        case SVGA3D_B8G8R8X8_UNORM:
            return {1.0f / 512, 1.0f / 512, 1.0f / 512, 1.0f / 512};
        case SVGA3D_R5G6B5:
            return {1.0f / 64, 1.0f / 128, 1.0f / 64, 1.0f / 64};
        case SVGA3D_X1R5G5B5:
            return {1.0f / 64, 1.0f / 64, 1.0f / 64, 1.0f / 64};
        case SVGA3D_A1R5G5B5:
            return {1.0f / 64, 1.0f / 64, 1.0f / 64, 0.25f};
        case SVGA3D_A4R4G4B4:
            return {1.0f / 32, 1.0f / 32, 1.0f / 32, 1.0f / 32};
        default:
            // The counter is static so that the throttling spans calls. The zeros returned here
            // leave no tolerance: only a texel equal to the key matches.
            static uint32_t count = 0;
            LogThrottled(&count, "%s:: Format %u not handled. \n", "SVGA3dGetEpsilonForFormat",
                         format);
            return {};
    }
}

struct Comparison {
    VMGIOpcode opcode;
    bool swapped;  // the reference comes first
};

// LT and GE cover four orderings by swapping the operands: alpha <= reference is emitted as
// reference >= alpha. The default serves greater or equal; the invalid function and "never" don't
// get here, as StateFFP_EmitAlphaTest deals with them first.
Comparison AlphaComparison(uint32_t function) {
    switch (function) {
        case SVGA3D_CMP_LESS:
            return {VMGI_OP_LT, false};
        case SVGA3D_CMP_EQUAL:
            return {VMGI_OP_EQ, false};
        case SVGA3D_CMP_LESS_EQUAL:
            return {VMGI_OP_GE, true};
        case SVGA3D_CMP_GREATER:
            return {VMGI_OP_LT, true};
        case SVGA3D_CMP_NOT_EQUAL:
            return {VMGI_OP_NE, false};
        default:
            return {VMGI_OP_GE, false};
    }
}

}  // namespace

VMGIEmitOperand StateFFP_ColorInput(VMGIProgram* program, uint32_t index) {
    return VMGIEmit_DeclareInput(program, VMGI_SEMANTIC_COLOR, index, VMGI_INTERPOLATION_COLOR);
}

void StateFFP_EmitColorKeyTest(VMGIProgram* program, ColorKeyDiscard discard,
                               const VMGIEmitOperand& color, const VMGIEmitOperand& key,
                               const VMGIEmitOperand& epsilon) {
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand x = VMGI_Masked(temp, VMGI_MASK_X);
    // The difference is taken in all four components, and SLT then puts 1 in those where it
    // exceeds epsilon. If red and alpha differ, temp is (1, 0, 0, 1) and its product with itself
    // is 2.
    VMGIEmit_Instruction(program, VMGI_OP_ADD, {temp}, {color, VMGI_Negated(key)});
    VMGIEmit_Instruction(program, VMGI_OP_SLT, {temp}, {epsilon, VMGI_Absolute(temp)});
    // The number of components that differ.
    VMGIEmit_Instruction(program, VMGI_OP_DP4, {x}, {temp, temp});
    // Turns the count around: x is now non-zero only if no component differs.
    VMGIEmit_Instruction(program, VMGI_OP_EQ, {x},
                         {temp, VMGIEmit_ImmFloat(program, {0.0f, 0.0f, 0.0f, 0.0f})});
    VMGIEmitOperand matches = VMGI_Swizzled(temp, VMGI_SWIZZLE_XXXX);
    // DISCARDC acts on zero unless testNonZero is set. So Match discards pixels that have the
    // key's colour, and otherwise those that don't have it are discarded.
    matches.testNonZero = discard == ColorKeyDiscard::Match;
    VMGIEmit_Instruction(program, VMGI_OP_DISCARDC, {}, {matches});
    VMGIEmit_FreeTemp(program, temp);
}

void StateFFP_EmitColorKeyDiscard(VMGIProgram* program, const StateFFPPixelStage& entry,
                                  uint32_t stage, const VMGIEmitOperand& texel) {
    if (entry.colorKeyEnable == 0 || entry.colorKeyFormat == 0) {
        return;
    }
    const VMGIEmitOperand key = VMGIEmit_StateRefIndexed(program, COMBINER_COLORKEY, stage);
    // The tolerance can be a constant in the program because the format is part of the pixel key.
    // The key colour isn't, so it is read from the state by stage.
    const VMGIEmitOperand epsilon = VMGIEmit_ImmFloat(program, KeyEpsilon(entry.colorKeyFormat));
    StateFFP_EmitColorKeyTest(program, ColorKeyDiscard::Match, texel, key, epsilon);
}

void StateFFP_EmitAlphaTest(VMGIProgram* program, const StateFFPPixelKey& key,
                            const VMGIEmitOperand& color) {
    if (key.alphaFunc == SVGA3D_CMP_INVALID_OP) {
        return;
    }
    if (key.alphaFunc == SVGA3D_CMP_NEVER) {
        // A constant 0 always meets the condition of DISCARDC, so no pixel is left.
        VMGIEmit_Instruction(program, VMGI_OP_DISCARDC, {}, {VMGIEmit_ImmInt(program, {0})});
        return;
    }
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand alpha = VMGI_Swizzled(temp, VMGI_SWIZZLE_YYYY);
    const VMGIEmitOperand passes = VMGI_Swizzled(temp, VMGI_SWIZZLE_ZZZZ);
    // Alpha is compared in whole steps of 0 to 255, so the reference must be on that scale too. An
    // alpha of 0.502 gives 128.01 in x and 128 in y, which equals a reference of 128; without the
    // rounding, EQ would hardly ever hold. z takes the outcome.
    VMGIEmit_Instruction(
        program, VMGI_OP_MUL, {VMGI_Masked(temp, VMGI_MASK_X)},
        {VMGI_Swizzled(color, VMGI_SWIZZLE_WWWW), VMGIEmit_ImmFloat(program, {255.0f})});
    VMGIEmit_Instruction(program, VMGI_OP_ROUND, {VMGI_Masked(temp, VMGI_MASK_Y)},
                         {VMGI_Swizzled(temp, VMGI_SWIZZLE_XXXX)});
    const VMGIEmitOperand reference =
        VMGI_Swizzled(VMGIEmit_StateRef(program, DERIVED_ALPHAREF), VMGI_SWIZZLE_XXXX);
    const Comparison comparison = AlphaComparison(key.alphaFunc);
    VMGIEmit_Instruction(
        program, comparison.opcode, {VMGI_Masked(temp, VMGI_MASK_Z)},
        {comparison.swapped ? reference : alpha, comparison.swapped ? alpha : reference});
    // A failed comparison leaves 0 in z, and DISCARDC discards on 0.
    VMGIEmit_Instruction(program, VMGI_OP_DISCARDC, {}, {passes});
    VMGIEmit_FreeTemp(program, temp);
}

bool StateFFP_NeedsAlphaTest(const StateFFPPixelKey& key) {
    return key.alphaFunc > SVGA3D_CMP_NEVER;
}

bool StateFFP_NeedsFogOrSpecular(const StateFFPSharedFlags& flags) {
    return flags.fog != 0 || flags.specular != 0;
}

// Writes 1 for no fog down to 0 for full fog. STATEFFP_FOG_NONE must be handled by the caller, as
// StateFFP_EmitSpecularAndFog does: here it would be treated as STATEFFP_FOG_EXP.
void StateFFP_EmitFogFactor(VMGIProgram* program, StateFFPFogFunc function, FogDistance distance,
                            const VMGIEmitOperand& dst, const VMGIEmitOperand& position) {
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand x = VMGI_Masked(temp, VMGI_MASK_X);
    const VMGIEmitOperand value = VMGI_Swizzled(temp, VMGI_SWIZZLE_XXXX);
    const VMGIEmitOperand d = distance == FogDistance::W
                                  ? VMGI_Swizzled(position, VMGI_SWIZZLE_WWWW)
                                  : VMGI_Absolute(VMGI_Swizzled(position, VMGI_SWIZZLE_ZZZZ));
    if (function == STATEFFP_FOG_LINEAR) {
        const VMGIEmitOperand line = VMGIEmit_StateRef(program, DERIVED_FOG_LINEAR);
        // A line of slope x and offset y, clamped. Fog from 10 to 20 would need -0.1 and 2: a
        // distance of 15 gives 0.5, and one of 5 gives 1.5, which saturates to 1.
        VMGIEmit_Instruction(
            program, VMGI_OP_MAD, {VMGI_Saturated(dst)},
            {VMGI_Swizzled(line, VMGI_SWIZZLE_XXXX), d, VMGI_Swizzled(line, VMGI_SWIZZLE_YYYY)});
    } else {
        const bool squared = function == STATEFFP_FOG_EXP2;
        const VMGIEmitOperand density =
            VMGIEmit_StateRef(program, squared ? DERIVED_FOG_EXP2 : DERIVED_FOG_EXP);
        // The factor is 2 to the power of -(d * density), so the density must be scaled for base
        // 2. Squaring comes after the product and thus covers the density too. A product of 2
        // gives 1 / 4, or 1 / 16 when squared.
        VMGIEmit_Instruction(program, VMGI_OP_MUL, {x}, {d, density});
        if (squared) {
            VMGIEmit_Instruction(program, VMGI_OP_MUL, {x}, {value, value});
        }
        VMGIEmit_Instruction(program, VMGI_OP_EX2, {VMGI_Saturated(dst)}, {VMGI_Negated(value)});
    }
    VMGIEmit_FreeTemp(program, temp);
}

void StateFFP_EmitSpecularAndFog(VMGIProgram* program, const StateFFPSharedFlags& flags,
                                 const VMGIEmitOperand& color, const VMGIEmitOperand& specular) {
    const VMGIEmitOperand rgb = VMGI_Masked(color, VMGI_MASK_XYZ);
    // Specular goes in before the fog, so that the fog covers highlights as well. The mask leaves
    // alpha alone in both steps.
    if (flags.specular != 0) {
        VMGIEmit_Instruction(program, VMGI_OP_ADD, {rgb}, {color, specular});
    }
    if (flags.fog == 0) {
        return;
    }
    const VMGIEmitOperand factor = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand x = VMGI_Masked(factor, VMGI_MASK_X);
    const auto function = static_cast<StateFFPFogFunc>(flags.pixelFogFunc);
    // Without a fog function for pixels, the factor arrives ready-made in x of the fog input.
    // Otherwise it is computed here from the pixel's position.
    const VMGIEmitOperand input = VMGIEmit_DeclareInput(
        program, function == STATEFFP_FOG_NONE ? VMGI_SEMANTIC_FOG : VMGI_SEMANTIC_POSITION, 0,
        VMGI_INTERPOLATION_NO_PERSPECTIVE);
    if (function == STATEFFP_FOG_NONE) {
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Saturated(x)},
                             {VMGI_Swizzled(input, VMGI_SWIZZLE_XXXX)});
    } else {
        StateFFP_EmitFogFactor(program, function,
                               flags.fogFromW != 0 ? FogDistance::W : FogDistance::Z, x, input);
    }
    // The factor is the share of the colour: 0.25 with a colour of 0.8 and a fog of 0.4 gives 0.2
    // + 0.3 = 0.5.
    VMGIEmit_Instruction(program, VMGI_OP_LRP, {VMGI_Saturated(rgb)},
                         {VMGI_Swizzled(factor, VMGI_SWIZZLE_XXXX), color,
                          VMGIEmit_StateRef(program, DERIVED_FOG_COLOR)});
    VMGIEmit_FreeTemp(program, factor);
}

void StateFFP_EmitOutputGamma(VMGIProgram* program, const StateFFPPixelKey& key,
                              const VMGIEmitOperand& color) {
    if (key.outputGamma == 0) {
        return;
    }
    const VMGIEmitOperand dark = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand power = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand line = VMGIEmit_AllocTemp(program);
    const auto masked = [](const VMGIEmitOperand& operand) {
        return VMGI_Masked(operand, VMGI_MASK_XYZ);
    };
    const auto literal = [program](float value) { return VMGIEmit_ImmFloat(program, {value}); };
    // Both parts of the curve are computed for each channel, and dark, 1 up to the threshold and 0
    // above it, picks one at the end without a branch. A channel of 0.002 takes the line and gives
    // about 0.026; one of 0.5 takes the power and gives about 0.735.
    VMGIEmit_Instruction(program, VMGI_OP_SGE, {masked(dark)}, {literal(kGammaThreshold), color});
    // POW gives a single value, so each channel needs its own, with the channel replicated as
    // source and 1 << i as the mask for x, y or z.
    for (unsigned i = 0; i < 3; i++) {
        VMGIEmit_Instruction(
            program, VMGI_OP_POW, {VMGI_Masked(power, static_cast<uint8_t>(1 << i))},
            {VMGI_Swizzled(color, VMGI_Swizzle(i, i, i, i)), literal(kGammaExponent)});
    }
    VMGIEmit_Instruction(program, VMGI_OP_MAD, {masked(power)},
                         {power, literal(kGammaScale), literal(kGammaOffset)});
    VMGIEmit_Instruction(program, VMGI_OP_MUL, {masked(line)}, {color, literal(kGammaSlope)});
    // With a dark of exactly 0 or 1, LRP is a plain choice between the two. It comes last because
    // it overwrites the colour that the steps above read.
    VMGIEmit_Instruction(program, VMGI_OP_LRP, {masked(color)}, {dark, line, power});
    for (const VMGIEmitOperand& temp : {dark, power, line}) {
        VMGIEmit_FreeTemp(program, temp);
    }
}
