/*
 * Supplies the hooks with which ShaderTransMain turns a guest pixel shader of model 2 or 3 into an
 * intermediate program. Declarations fill the input and sampler tables, and later reads of
 * registers and textures look there. The first colour takes a detour: Begin decides whether it
 * lives in the real output or in a temporary, Destination hands that operand to the instructions,
 * and FinishOutputs adds the alpha test, fog and gamma and moves a temporary to the output. So
 * Begin has to run before any destination is asked for, and FinishOutputs after the last write of
 * the colour.
 */
#include "mks/lib/shaders/shaderTransPS.h"

#include <utility>

#include "mks/lib/shaders/shaderTransMain.h"
#include "mks/lib/shaders/shaderTransServices.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"
#include "mks/lib/vmgi/vmgiReader.h"

namespace {

enum MiscRegister : uint32_t { MISC_POSITION = 0, MISC_FACE = 1 };

constexpr uint32_t kColorInputs = 2;  // before model 3
constexpr uint32_t kTexCoordInputs = 8;
constexpr uint32_t kColorOutputs = 4;
constexpr uint32_t kModel3 = 3;
constexpr uint32_t kCentroid = 1u << 22;  // of a register token

class PixelShader : public ShaderTransMain {
  public:
    PixelShader(VMGIProgram* program, std::span<const uint32_t> tokens, const StateFFPPixelKey& key,
                const ShaderTransPSCaps& caps, const ShaderTransOptions& options)
        : ShaderTransMain(program, options, LegacyShaderKind::Pixel, tokens, caps.hasNativeLoops),
          key_(key),
          hasKnownShaders_(caps.hasKnownShaders) {}

  private:
    bool Begin() override;
    Operand Destination(uint32_t token, uint32_t address) override;
    Operand Register(uint32_t type, uint32_t number) override;
    bool MayIndex(uint32_t type, uint32_t addressType) const override {
        return type == LEGACY_REG_INPUT && addressType == LEGACY_REG_LOOP;
    }
    bool Declare(uint32_t usage, uint32_t reg) override;
    Result TranslateOwn(const ShaderTransInstruction& instruction) override;
    void FinishOutputs() override;

    bool DeclareInput(uint32_t usage, uint32_t reg);
    VMGIEmitOperand Input(VMGISemantic semantic, uint32_t index, VMGIInterpolation interpolation) {
        return VMGIEmit_DeclareInput(Program(), semantic, index, interpolation);
    }
    VMGIEmitOperand ColorOutput(uint32_t index) {
        return VMGIEmit_DeclareOutputAt(Program(), VMGI_SEMANTIC_COLOR, index, index);
    }

    // Held by reference, so the key must outlive the translator. ShaderTransPS_Translate uses the
    // translator within one expression, which keeps this true.
    const StateFFPPixelKey& key_;
    const bool hasKnownShaders_;
    VMGIEmitOperand color_;  // oC0, or the temporary that stands for it until the end
    // An entry stays unset until its register is declared, and Register refuses a read of an unset
    // one.
    std::array<VMGIEmitOperand, 12> inputs_{};  // of model 3
    std::array<uint8_t, 12> inputMasks_{};      // components that the first one has
};

bool PixelShader::Begin() {
    // Fog, gamma and the alpha test have to read the colour back after the shader wrote it, which
    // calls for a temporary. With none of them the shader writes the output directly and
    // FinishOutputs has nothing to move. A new step at the end that reads the colour needs its
    // condition here too.
    const bool isFinished = key_.shared.fog != 0 || key_.outputGamma != 0;
    color_ = isFinished || StateFFP_NeedsAlphaTest(key_) ? VMGIEmit_AllocTemp(Program())
                                                         : ColorOutput(0);
    // Code that the renderer puts in place of a known shader wouldn't contain the steps added
    // here, so the shader is only announced when there is no fog, gamma or alpha function. An id
    // of 0 means that it isn't known.
    if (hasKnownShaders_ && !isFinished && key_.alphaFunc == 0) {
        if (const uint32_t known = ShaderTrans_KnownShaderId(tokens_); known != 0) {
            VMGIEmit_SetPixelProperty5(Program(), known);
        }
    }
    return true;
}

// ---- Registers ----

ShaderTransMain::Operand PixelShader::Destination(uint32_t token, uint32_t) {
    const uint32_t type = Legacy_RegisterType(token);
    const uint32_t number = Legacy_RegisterNumber(token);
    if (type == LEGACY_REG_COLOROUT && number < kColorOutputs) {
        // Only colour 0 goes through the steps at the end; the other colours go straight to their
        // outputs.
        return number == 0 ? color_ : ColorOutput(number);
    }
    if (type == LEGACY_REG_DEPTHOUT && number == 0) {
        // Saturation keeps the written depth between 0 and 1.
        return VMGI_Saturated(VMGIEmit_DepthOutput(Program()));
    }
    return SharedDestination(type, number);
}

ShaderTransMain::Operand PixelShader::Register(uint32_t type, uint32_t number) {
    switch (type) {
        case LEGACY_REG_INPUT:
            // Model 3 inputs get their meaning from declarations, so an undeclared one gives an
            // empty operand. Earlier models have two fixed colours here, which need no
            // declaration.
            if (Model() >= kModel3) {
                return number < inputs_.size() && IsSet(inputs_[number]) ? Operand(inputs_[number])
                                                                         : std::nullopt;
            }
            return number < kColorInputs ? Operand(StateFFP_ColorInput(Program(), number))
                                         : std::nullopt;
        case LEGACY_REG_TEXTURE:
            return number < kTexCoordInputs
                       ? Operand(Input(VMGI_SEMANTIC_GENERIC, number, VMGI_INTERPOLATION_LINEAR))
                       : std::nullopt;
        case LEGACY_REG_MISCTYPE:
            if (number == MISC_POSITION) {
                VMGIEmit_SetPixelProperty3(Program(), 1);
                return Input(VMGI_SEMANTIC_POSITION, 0, VMGI_INTERPOLATION_NO_PERSPECTIVE);
            }
            if (number == MISC_FACE) {
                // Only x is declared for the face, and it is copied to all components so that any
                // swizzle of the guest reads the same value.
                return ShaderTrans_Replicated(
                    VMGIEmit_DeclareInput(Program(), VMGI_SEMANTIC_FACE, 0,
                                          VMGI_INTERPOLATION_CONSTANT, VMGI_MASK_X),
                    0);
            }
            return std::nullopt;
        default:
            return SharedRegister(type, number);
    }
}

bool PixelShader::DeclareInput(uint32_t usage, uint32_t reg) {
    const uint32_t number = Legacy_RegisterNumber(reg);
    // Before model 3 the inputs are declared when Register first meets them, so there is nothing
    // to do. A number past the table is passed over here too, and Register refuses it if the
    // shader reads it.
    if (Model() < kModel3 || number >= inputs_.size()) {
        return true;
    }
    if (Legacy_Usage(usage) >= STATEFFP_USAGE_COUNT) {
        return false;
    }
    const VMGISemanticName name =
        VMGI_SemanticFromDeclUsage(Legacy_Usage(usage), Legacy_UsageIndex(usage));
    // The usage decides before the centroid bit does: a colour keeps the colour interpolation even
    // if its token asks for centroid.
    const VMGIEmitOperand input =
        Input(name.semantic, name.index,
              Legacy_Usage(usage) == STATEFFP_USAGE_COLOR ? VMGI_INTERPOLATION_COLOR
              : (reg & kCentroid) != 0                    ? VMGI_INTERPOLATION_LINEAR_CENTROID
                                                          : VMGI_INTERPOLATION_LINEAR);
    VMGIEmitOperand& known = inputs_[number];
    if (!IsSet(known)) {
        known = input;
        inputMasks_[number] = Legacy_WriteMask(reg);
        return true;
    }
    // Several share the register, each with its components.
    if (known.file != VMGI_FILE_TEMP) {
        // From the second declaration on, the register is a temporary put together from several
        // inputs. If v0.xy is declared first, the table holds that input with mask 3. When v0.zw
        // follows, a temporary takes its place, gets xy from the first input and then zw from the
        // second. A third declaration finds the temporary and only adds its own move.
        const VMGIEmitOperand first = std::exchange(known, VMGIEmit_AllocTemp(Program()));
        Emit(VMGI_OP_MOV, VMGI_Masked(known, inputMasks_[number]), {first});
    }
    if (Legacy_WriteMask(reg) != 0) {
        Emit(VMGI_OP_MOV, VMGI_Masked(known, Legacy_WriteMask(reg)), {input});
    }
    return true;
}

bool PixelShader::Declare(uint32_t usage, uint32_t reg) {
    const uint32_t type = Legacy_RegisterType(reg);
    const uint32_t number = Legacy_RegisterNumber(reg);
    if (type == LEGACY_REG_INPUT) {
        return DeclareInput(usage, reg);
    }
    // The first declaration of a sampler stands and later ones change nothing. Numbers past the
    // table and other register types are accepted without effect.
    if (type == LEGACY_REG_SAMPLER && number < samplers_.size() &&
        !IsSet(samplers_[number].operand)) {
        // The texture counts, whatever the shader takes it for.
        const StateFFPSamplerKind kind = StateFFP_SamplerKind(key_, number);
        // A depth texture is sampled with a comparison, and the sampler's declaration and its
        // table entry must agree on that.
        const bool comparison = kind == STATEFFP_SAMPLER_DEPTH;
        samplers_[number] = {VMGIEmit_DeclareSampler(Program(), number, comparison),
                             ShaderTransInst_SamplerTarget(base_.options, kind), comparison};
    }
    return true;
}

// ---- Instructions ----

ShaderTransMain::Result PixelShader::TranslateOwn(const ShaderTransInstruction& instruction) {
    const LegacyShaderInstruction& guest = instruction.guest;
    const VMGIEmitOperand& dst = instruction.dst;
    const auto& src = instruction.src;
    switch (guest.Opcode()) {
        case LEGACY_OP_CMP:  // ours takes the second source below 0
            // The guest takes its second source when the first is at least 0, and its third
            // otherwise. With -1 in the first, our opcode takes the operand in second place, so
            // the guest's third source has to stand there.
            Emit(VMGI_OP_CMP, dst, {src[0], src[2], src[1]});
            return Result::Done;
        case LEGACY_OP_DSX:
        case LEGACY_OP_DSY:
            Emit(guest.info.vmgi, dst, {src[0]});
            return Result::Done;
        case LEGACY_OP_DP2ADD: {
            // The product needs a scratch register because dst may be the same register as the
            // third source, which the addition still has to read. It also leaves the mask and
            // saturation of dst to the final sum: (1, 2) and (3, 4) with 5 added give 11 + 5 = 16.
            const VMGIEmitOperand product = ShaderTrans_GetScratch(&base_);
            Emit(VMGI_OP_DP2, VMGI_Masked(product, VMGI_MASK_X), {src[0], src[1]});
            Emit(VMGI_OP_ADD, dst, {ShaderTrans_Replicated(product, 0), src[2]});
            return Result::Done;
        }
        case LEGACY_OP_TEXKILL:
            // The register to test stands in the destination field, but it is read. So it is
            // looked up as a source, and its write mask tells which components are tested.
            if (const Operand reg =
                    Register(Legacy_RegisterType(guest.dst), Legacy_RegisterNumber(guest.dst))) {
                ShaderTransInst_Kill(&base_, Legacy_WriteMask(guest.dst), *reg);
            }
            return Result::Done;
        case LEGACY_OP_TEX:
        case LEGACY_OP_TEXLDD:
        case LEGACY_OP_TEXLDL: {
            if (!Sample(instruction)) {
                return Result::Refused;
            }
            // The second source is the sampler, and its index serves as the stage number. The
            // colour key is tested on dst, so this has to follow the sampling.
            const uint32_t stage = src[1].index0;
            if (stage < STATEFFP_TEXTURE_STAGES) {  // the others have no colour key
                StateFFP_EmitColorKeyDiscard(Program(), key_.stages[stage], stage, dst);
            }
            return Result::Done;
        }
        default:
            return Result::Shared;
    }
}

void PixelShader::FinishOutputs() {
    StateFFPSharedFlags flags = key_.shared;
    flags.specular = 0;  // the shader adds it if it wants to
    // The order matters: the alpha test comes first and sees the colour as the shader left it, and
    // gamma comes last so that it covers the fogged colour. No specular operand is passed, since
    // the flag for it was cleared in the copy.
    StateFFP_EmitAlphaTest(Program(), key_, color_);
    StateFFP_EmitSpecularAndFog(Program(), flags, color_, kNone);
    StateFFP_EmitOutputGamma(Program(), key_, color_);
    // If Begin chose the output itself, the colour is already where it belongs.
    if (color_.file == VMGI_FILE_TEMP) {
        Emit(VMGI_OP_MOV, ColorOutput(0), {color_});
    }
}

}  // namespace

bool ShaderTransPS_Translate(VMGIProgram* program, std::span<const uint32_t> tokens,
                             const StateFFPPixelKey& key, const ShaderTransPSCaps& caps,
                             const ShaderTransOptions& options) {
    return PixelShader(program, tokens, key, caps, options).Translate();
}
