/*
 * Turns a legacy vertex shader into an intermediate program by filling in the vertex parts of
 * ShaderTransMain. Begin reads the whole stream ahead, because some facts must be known before the
 * first instruction is written. Declare records what each register means, and Destination and
 * Register look it up when an instruction names one; an empty operand refuses the register.
 * Position and point size may be held in temporaries while the instructions run, as may output
 * registers with several meanings. FinishOutputs moves these to the real outputs, so it has to
 * come after the last instruction.
 */
#include "mks/lib/shaders/shaderTransVS.h"

#include "mks/lib/shaders/shaderTransArith.h"
#include "mks/lib/shaders/shaderTransMain.h"
#include "mks/lib/vmgi/vmgiReader.h"

namespace {

enum RasterOutput : uint32_t { RASTER_POSITION = 0, RASTER_FOG = 1, RASTER_POINT_SIZE = 2 };

// Register numbers come straight from the guest's tokens, so they are compared with these limits
// before use.
constexpr uint32_t kColorOutputs = 2;
constexpr uint32_t kTexCoordOutputs = 8;
constexpr uint32_t kVertexSamplers = 4;
constexpr uint32_t kModel3 = 3;

// Of a sampler's declaration.
ShaderTransTarget TargetOf(uint32_t usage) {
    // Bits 27 to 30 are the texture type; bit 31 is set in the token and has to be masked off.
    // 0x90000000 gives 18 after the shift and 2 after the mask, a 2D texture.
    switch (usage >> 27 & 0xF) {
        case 2:
            return SHADERTRANS_TARGET_2D;
        case 3:
            return SHADERTRANS_TARGET_CUBE;
        case 4:
            return SHADERTRANS_TARGET_VOLUME;
        case 5:
            return SHADERTRANS_TARGET_DEPTH;
        // Declare takes this as a sampler that it can't set up.
        default:
            return SHADERTRANS_TARGET_NONE;
    }
}

class VertexShader : public ShaderTransMain {
  public:
    VertexShader(VMGIProgram* program, std::span<const uint32_t> tokens,
                 const StateFFPVertexKey& key, bool hasNativeLoops,
                 const ShaderTransOptions& options)
        : ShaderTransMain(program, options, LegacyShaderKind::Vertex, tokens, hasNativeLoops),
          clipPlanes_(key.clipPlaneMask) {}

  private:
    bool Begin() override;
    Operand Destination(uint32_t token, uint32_t address) override;
    Operand Register(uint32_t type, uint32_t number) override;
    // Only reads of constants and inputs are indexed under this rule. A relative output is a
    // destination, with a stricter rule in Destination.
    bool MayIndex(uint32_t type, uint32_t addressType) const override {
        return (type == LEGACY_REG_CONST || type == LEGACY_REG_INPUT) &&
               (addressType == LEGACY_REG_ADDR || addressType == LEGACY_REG_LOOP);
    }
    bool Declare(uint32_t usage, uint32_t reg) override;
    Result TranslateOwn(const ShaderTransInstruction& instruction) override;
    void FinishOutputs() override;

    bool Scan();
    Operand RasterDestination(uint32_t number);
    // Is called for each write and not once for each output, so it relies on a repeated
    // declaration giving the same output.
    VMGIEmitOperand Output(VMGISemantic semantic, uint32_t index) {
        return VMGIEmit_DeclareOutput(Program(), semantic, index);
    }

    // One bit for each plane. If it isn't 0, position is written to position_ first.
    const uint32_t clipPlanes_;
    // Set by Scan and read in FinishOutputs, which must not write a size that the shader never
    // gave.
    bool writesPointSize_ = false;
    // Temporaries, because they are read before they go to their outputs.
    VMGIEmitOperand position_;  // if there are clip planes
    VMGIEmitOperand pointSize_;
    // Holds integers: the moves that write it convert their values.
    VMGIEmitOperand address_;  // a0
    // The usage token of each declared input. An empty entry is an input without a declaration,
    // and Register refuses it.
    std::array<std::optional<uint32_t>, 16> inputUsages_;
    // Of model 3. Several may share a register, each with its components: then a temporary stands
    // for it until the end.
    struct Part {
        VMGIEmitOperand output;
        uint8_t mask;
    };
    // Instructions write to operand, and parts lists the outputs that the register feeds. Without
    // parts, operand isn't set and Destination refuses the register.
    struct OutputRegister {
        VMGIEmitOperand operand;
        std::vector<Part> parts;
    };
    std::array<OutputRegister, 12> outputs_;
};

// What must be known before the first instruction.
bool VertexShader::Scan() {
    // Reads on a copy, so that reader_ still stands at the first instruction for the translation
    // proper.
    LegacyShaderReader reader = reader_;
    LegacyShaderInstruction instruction;
    while (LegacyShaderReader_NextInstruction(&reader, &instruction)) {
        for (uint32_t i = 0; i < instruction.info.srcCount; i++) {
            // A relative input sets this too, since the register type isn't looked at.
            indexesConstants_ |= Legacy_IsRelative(instruction.src[i].token);
        }
        if (instruction.info.dstCount != 0 &&
            Legacy_RegisterType(instruction.dst) == LEGACY_REG_RASTOUT &&
            Legacy_RegisterNumber(instruction.dst) == RASTER_POINT_SIZE) {
            writesPointSize_ = true;
            // The size is the x component, and FinishOutputs reads it. A write to y alone, as in
            // the token 0xC0020002, is therefore refused.
            if ((Legacy_WriteMask(instruction.dst) & VMGI_MASK_X) == 0) {
                return false;
            }
        }
    }
    return true;
}

bool VertexShader::Begin() {
    // In version 1.0 alone, scalar instructions take their source from w; TranslateOwn picks the
    // component by this flag.
    base_.scalarsReadW = Version() == LEGACY_VS(1, 0);
    if (!Scan()) {
        return false;
    }
    if (indexesConstants_) {
        // The index is known only when the program runs, so all 256 constants have to be there.
        VMGIEmit_StateRefLegacyRange(Program(), 0, 256);
    }
    // Gives the program a position output even if the shader never writes one.
    Output(VMGI_SEMANTIC_POSITION, 0);
    return true;
}

// ---- Registers ----

ShaderTransMain::Operand VertexShader::RasterDestination(uint32_t number) {
    switch (number) {
        case RASTER_POSITION:
            return clipPlanes_ != 0 ? Once(&position_) : Output(VMGI_SEMANTIC_POSITION, 0);
        case RASTER_FOG:
            return Output(VMGI_SEMANTIC_FOG, 0);
        case RASTER_POINT_SIZE:
            // Goes to a temporary with or without clip planes, because the size is clamped at the
            // end.
            return Once(&pointSize_);
        default:
            return std::nullopt;
    }
}

ShaderTransMain::Operand VertexShader::Destination(uint32_t token, uint32_t address) {
    const uint32_t type = Legacy_RegisterType(token);
    const uint32_t number = Legacy_RegisterNumber(token);
    Operand dst;
    switch (type) {
        case LEGACY_REG_ADDR:
            dst = number == 0 ? Operand(Once(&address_)) : std::nullopt;
            break;
        case LEGACY_REG_RASTOUT:
            dst = RasterDestination(number);
            break;
        case LEGACY_REG_ATTROUT:
        case LEGACY_REG_COLOROUT:
            // A number beyond the limit leaves dst empty, which refuses the write.
            if (number < kColorOutputs) {
                // Colours are clamped to 0 to 1 as they are written. Those of model 3 go through
                // outputs_ and aren't clamped here.
                dst = VMGI_Saturated(Output(VMGI_SEMANTIC_COLOR, number));
            }
            break;
        case LEGACY_REG_OUTPUT:
            // One register type has two meanings: below model 3 the number is that of a texture
            // coordinate, from model 3 on it is an output register that Declare must have set up.
            if (Model() < kModel3 && number < kTexCoordOutputs) {
                dst = Output(VMGI_SEMANTIC_GENERIC, number);
            } else if (Model() >= kModel3 && number < outputs_.size() &&
                       IsSet(outputs_[number].operand)) {
                dst = outputs_[number].operand;
            }
            break;
        default:
            dst = SharedDestination(type, number);
    }
    if (!dst || !Legacy_IsRelative(token)) {
        return dst;
    }
    const Operand aL = Register(Legacy_RegisterType(address), Legacy_RegisterNumber(address));
    // The only relative destination allowed is an output register indexed by aL. Anything else
    // that asks for an index is refused, even if the register itself is valid.
    if (type != LEGACY_REG_OUTPUT || Legacy_RegisterType(address) != LEGACY_REG_LOOP ||
        Legacy_RegisterNumber(address) != 0 || !aL) {
        return std::nullopt;
    }
    // An index is a single value, so only the lowest two bits of the swizzle, the choice for the
    // first component, are used.
    dst->rel0 = {true,         aL->file,   static_cast<uint8_t>(aL->swizzle & 3),
                 aL->indexDim, aL->index0, aL->index1};
    return dst;
}

ShaderTransMain::Operand VertexShader::Register(uint32_t type, uint32_t number) {
    if (type == LEGACY_REG_ADDR) {
        // Reads share the temporary that Destination hands out, so they see the last value moved
        // to a0.
        return number == 0 ? Operand(Once(&address_)) : std::nullopt;
    }
    if (type != LEGACY_REG_INPUT) {
        return SharedRegister(type, number);
    }
    if (number >= inputUsages_.size() || !inputUsages_[number]) {
        return std::nullopt;
    }
    const uint32_t usage = *inputUsages_[number];
    const VMGISemanticName name =
        VMGI_SemanticFromDeclUsage(Legacy_Usage(usage), Legacy_UsageIndex(usage));
    // The input is declared in the program here, at its use, and not in Declare. One that the
    // guest declares but never reads adds nothing.
    return VMGIEmit_DeclareInputRegister(Program(), number, name.semantic, name.index);
}

bool VertexShader::Declare(uint32_t usage, uint32_t reg) {
    const uint32_t number = Legacy_RegisterNumber(reg);
    switch (Legacy_RegisterType(reg)) {
        case LEGACY_REG_INPUT:
            // The first declaration of an input stays; later ones for the same number are ignored.
            if (number < inputUsages_.size() && !inputUsages_[number]) {
                inputUsages_[number] = usage;
            }
            return Legacy_Usage(usage) < STATEFFP_USAGE_COUNT;
        case LEGACY_REG_OUTPUT: {
            // Accepted but without effect. A register above 11 stays unset, so a later write to it
            // is refused in Destination.
            if (Model() < kModel3 || number >= outputs_.size()) {
                return true;
            }
            const VMGISemanticName name =
                VMGI_SemanticFromDeclUsage(Legacy_Usage(usage), Legacy_UsageIndex(usage));
            const bool isKept = clipPlanes_ != 0 && name.semantic == VMGI_SEMANTIC_POSITION;
            OutputRegister& output = outputs_[number];
            output.parts.push_back({Output(name.semantic, name.index), Legacy_WriteMask(reg)});
            // A register with one meaning needs no copy at the end: writes go straight to its
            // output, or to position_ if that is kept.
            if (output.parts.size() == 1) {
                output.operand = isKept ? Once(&position_) : output.parts[0].output;
            } else if (output.parts.size() == 2) {
                // From the second part on, writes go to a temporary. If o1.xy is one coordinate
                // and o1.zw another, FinishOutputs makes two masked moves from it. As operand
                // changes here, a register's declarations must come before the writes to it.
                output.operand = VMGIEmit_AllocTemp(Program());
            }
            return Legacy_Usage(usage) < STATEFFP_USAGE_COUNT;
        }
        case LEGACY_REG_SAMPLER: {
            const ShaderTransTarget target = TargetOf(usage);
            // The first usable declaration wins. A number above 3 or an unknown texture type
            // passes without setting up a sampler.
            if (number < kVertexSamplers && target != SHADERTRANS_TARGET_NONE &&
                !IsSet(samplers_[number].operand)) {
                const bool comparison = target == SHADERTRANS_TARGET_DEPTH;
                samplers_[number] = {VMGIEmit_DeclareSampler(Program(), number, comparison), target,
                                     comparison};
            }
            return true;
        }
        default:
            return false;
    }
}

// ---- Instructions ----

ShaderTransMain::Result VertexShader::TranslateOwn(const ShaderTransInstruction& instruction) {
    // Takes the opcodes that need vertex rules of their own and leaves the rest to the base class
    // with Result::Shared.
    const LegacyShaderInstruction& guest = instruction.guest;
    const VMGIEmitOperand& dst = instruction.dst;
    const VMGIEmitOperand& src0 = instruction.src[0];
    const VMGIEmitOperand scalar = base_.scalarsReadW ? ShaderTrans_Replicated(src0, 3) : src0;
    const bool isModel1 = Model() == 1;
    switch (guest.Opcode()) {
        case LEGACY_OP_MOV:
            if (Legacy_RegisterType(guest.dst) != LEGACY_REG_ADDR) {
                return Result::Shared;
            }
            // A move to a0 rounds down, while MOVA rounds to the nearest: 2.7 becomes 2 here and 3
            // there. F2I gets a whole number in both cases, so its own rounding doesn't matter.
            Emit(VMGI_OP_FLR, dst, {src0});
            Emit(VMGI_OP_F2I, dst, {dst});
            return Result::Done;
        case LEGACY_OP_MOVA:
            // The second step reads dst back, so it has to be a temporary and not an output.
            if (dst.file != VMGI_FILE_TEMP) {
                return Result::Refused;
            }
            Emit(VMGI_OP_ROUND, dst, {src0});
            Emit(VMGI_OP_F2I, dst, {dst});
            return Result::Done;
        case LEGACY_OP_SLT:
        case LEGACY_OP_SGE:
        case LEGACY_OP_DST:
            Emit(guest.info.vmgi, dst, {src0, instruction.src[1]});
            return Result::Done;
        case LEGACY_OP_SGN:
            Emit(VMGI_OP_SSG, dst, {src0});
            return Result::Done;
        case LEGACY_OP_LIT:
            ShaderTransInst_Lit(&base_, dst, src0);
            return Result::Done;
        case LEGACY_OP_EXP:
            Emit(VMGI_OP_EX2, dst, {scalar});
            return Result::Done;
        case LEGACY_OP_EXPP:  // of model 1 with parts of the result in the components
            Emit(isModel1 ? VMGI_OP_EXP : VMGI_OP_EX2, dst, {scalar});
            return Result::Done;
        case LEGACY_OP_LOGP:
            if (isModel1) {
                Emit(VMGI_OP_LOG, dst, {VMGI_Absolute(scalar)});
            } else {
                // Takes src0 as it is: above model 1 scalarsReadW is false, and scalar would be
                // the same operand.
                ShaderTransInst_Log(&base_, dst, src0);
            }
            return Result::Done;
        default:
            return Result::Shared;
    }
}

void VertexShader::FinishOutputs() {
    for (const OutputRegister& shared : outputs_) {
        for (const Part& part : shared.parts) {
            // A lone part was written directly. A part with an empty mask has no components to
            // move.
            if (shared.parts.size() > 1 && part.mask != 0) {
                Emit(VMGI_OP_MOV, VMGI_Masked(part.output, part.mask), {shared.operand});
            }
        }
    }
    if (writesPointSize_) {
        const VMGIEmitOperand size = Once(&pointSize_);
        // Refers to the temporary's x and not to a copy, so the MIN below sees what the MAX wrote.
        // With a range of 1 to 64, a size of 100 stays 100 and then becomes 64, and a size of 0
        // becomes 1.
        const VMGIEmitOperand value = ShaderTrans_Replicated(size, 0);
        const VMGIEmitOperand range = VMGIEmit_StateRef(Program(), DERIVED_POINT_SIZE_MINMAX);
        Emit(VMGI_OP_MAX, VMGI_Masked(size, VMGI_MASK_X),
             {value, ShaderTrans_Replicated(range, 0)});
        Emit(VMGI_OP_MIN, VMGI_Masked(Output(VMGI_SEMANTIC_POINT_SIZE, 0), VMGI_MASK_X),
             {value, ShaderTrans_Replicated(range, 1)});
    }
    if (clipPlanes_ != 0) {
        const VMGIEmitOperand position = Once(&position_);
        Emit(VMGI_OP_MOV, Output(VMGI_SEMANTIC_POSITION, 0), {position});
        VMGIEmit_ClipDistances(Program(), clipPlanes_, position);
    }
}

}  // namespace

bool ShaderTransVS_Translate(VMGIProgram* program, std::span<const uint32_t> tokens,
                             const StateFFPVertexKey& key, bool hasNativeLoops,
                             const ShaderTransOptions& options) {
    // The object lives for this one call, so no state passes from one shader to the next.
    return VertexShader(program, tokens, key, hasNativeLoops, options).Translate();
}
