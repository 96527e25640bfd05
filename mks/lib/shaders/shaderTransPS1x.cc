/*
 * Translates guest pixel shaders of model 1 in a single pass. Translate reads one instruction
 * after another, and TranslateOne sends it on to a constant definition, to arithmetic or to the
 * texture instructions, which differ for 1.4. Registers get their operands when they are first
 * used and keep them in tables that the methods share. A write that the paired instruction mustn't
 * see yet waits in held_ until that instruction is translated. What temps_[0] holds at the end is
 * the colour, which EmitColor finishes and writes out.
 */
#include "mks/lib/shaders/shaderTransPS1x.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "lib/log/log.h"
#include "mks/lib/shaders/shaderTransPS1xInt.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"

namespace {

constexpr uint32_t kColorInputs = 2;
constexpr uint32_t kCoissue = 1u << 30;  // of an instruction token

// What the result is multiplied by, by bits 24 to 27 of a destination token.
float ResultScale(uint32_t token) {
    // The four bits are a signed power of two: 1 gives 2, while 15 stands for -1 and gives 0.5,
    // and 13 stands for -3 and gives 0.125. The values from 4 to 12 leave the result as it is.
    switch (token >> 24 & 0xF) {
        case 1:
            return 2;
        case 2:
            return 4;
        case 3:
            return 8;
        case 13:
            return 0.125f;
        case 14:
            return 0.25f;
        case 15:
            return 0.5f;
        default:
            return 1;
    }
}

}  // namespace

ShaderTransPS1x::ShaderTransPS1x(VMGIProgram* program, std::span<const uint32_t> tokens,
                                 const StateFFPPixelKey& key, const ShaderTransOptions& options)
    : program_(program), key_(key), tokens_(tokens) {
    base_.program = program;
    base_.options = options;
}

bool ShaderTransPS1x::Translate() {
    if (!LegacyShaderReader_Init(&reader_, tokens_, LegacyShaderKind::Pixel)) {
        return false;
    }
    Instruction instruction;
    while (LegacyShaderReader_NextInstruction(&reader_, &instruction)) {
        // Taken out before the translation, because this instruction may leave a held write of its
        // own. Nothing is left over after the loop, since a write is only held when a next
        // instruction has been seen.
        const std::optional<Held> held = std::exchange(held_, std::nullopt);
        if (!TranslateOne(instruction)) {
            Log_Level(LOG_LEVEL_DEBUG, "ShaderTransPS1x: shader %08x refused at %08x\n",
                      reader_.version, instruction.token);
            return false;
        }
        // The paired instruction has now read the old value, so the delayed write can reach its
        // register.
        if (held) {
            Emit(VMGI_OP_MOV, held->dst, {held->value});
            VMGIEmit_FreeTemp(program_, held->value);
        }
        // Scratch registers last for one instruction. What must live longer, such as a held value,
        // needs a temporary from VMGIEmit_AllocTemp.
        ShaderTrans_ResetScratch(&base_);
    }
    EmitColor();
    // The loop ends in the same way at the shader's end and at a reading error, so the reader's
    // flag has to tell them apart.
    return !reader_.error;
}

// ---- Registers ----

VMGIEmitOperand ShaderTransPS1x::Once(VMGIEmitOperand* slot) {
    if (!IsSet(*slot)) {
        *slot = VMGIEmit_AllocTemp(program_);
    }
    return *slot;
}

VMGIEmitOperand ShaderTransPS1x::TexCoord(uint32_t stage) {
    return VMGIEmit_DeclareInput(program_, VMGI_SEMANTIC_GENERIC, stage, VMGI_INTERPOLATION_LINEAR);
}

// These shaders know numbers from -1 to 1.
VMGIEmitOperand ShaderTransPS1x::Constant(uint32_t number) {
    // The clamped copy is made at the first use and serves all later ones, which works because
    // these shaders have no branches that could skip it. A value of 3 becomes 1 and -2.5 becomes
    // -1. A constant that the shader defines already fills its slot through Define, so the
    // context's state isn't read for it.
    VMGIEmitOperand* constant = &constants_[number];
    if (!IsSet(*constant)) {
        *constant = VMGIEmit_AllocTemp(program_);
        Emit(VMGI_OP_MAX, *constant,
             {VMGIEmit_StateRefKind5(program_, STATEREF_CONST_FLOAT, number), Literal(-1)});
        Emit(VMGI_OP_MIN, *constant, {*constant, Literal(1)});
    }
    return *constant;
}

VMGIEmitOperand ShaderTransPS1x::Register(uint32_t type, uint32_t number) {
    if (type == LEGACY_REG_INPUT && number < kColorInputs) {
        return StateFFP_ColorInput(program_, number);
    }
    if (type == LEGACY_REG_CONST && number < constants_.size()) {
        return Constant(number);
    }
    if (type == LEGACY_REG_TEMP && number < kRegisters) {
        return Once(&temps_[number]);
    }
    if (type == LEGACY_REG_TEXTURE && number < kRegisters) {
        // Until something writes the texture register, it reads as the interpolated coordinates of
        // its stage.
        return IsSet(textures_[number]) ? textures_[number] : TexCoord(number);
    }
    // Any other register gets a fresh temporary instead of a refusal, so callers have no empty
    // operand to deal with.
    return VMGIEmit_AllocTemp(program_);
}

VMGIEmitOperand ShaderTransPS1x::ApplyModifier(uint32_t token, const VMGIEmitOperand& operand) {
    const uint32_t modifier = Legacy_SourceModifier(token);
    switch (modifier) {
        case LEGACY_MOD_NEG:
            return VMGI_Negated(operand);
        case LEGACY_MOD_BIAS:
        case LEGACY_MOD_BIASNEG:
        case LEGACY_MOD_SIGN:
        case LEGACY_MOD_SIGNNEG:
        case LEGACY_MOD_COMP:
        case LEGACY_MOD_X2:
        case LEGACY_MOD_X2NEG:
            break;
        default:  // texture instructions look at the others
            return operand;
    }
    // The arithmetic goes to a scratch register, so the guest's register keeps its value for later
    // reads.
    const VMGIEmitOperand result = Scratch();
    switch (modifier) {
        case LEGACY_MOD_BIAS:
        case LEGACY_MOD_BIASNEG:
            Emit(VMGI_OP_ADD, result, {operand, Literal(-0.5f)});
            break;
        case LEGACY_MOD_SIGN:
        case LEGACY_MOD_SIGNNEG:
            // Stretches 0 to 1 over -1 to 1: 0.75 becomes 0.5, and 0.25 becomes -0.5.
            Emit(VMGI_OP_MAD, result, {operand, Literal(2), Literal(-1)});
            break;
        case LEGACY_MOD_COMP:
            Emit(VMGI_OP_ADD, result, {Literal(1), VMGI_Negated(operand)});
            break;
        default:
            Emit(VMGI_OP_ADD, result, {operand, operand});
    }
    const bool isNegated = modifier == LEGACY_MOD_BIASNEG || modifier == LEGACY_MOD_SIGNNEG ||
                           modifier == LEGACY_MOD_X2NEG;
    // The negated forms share the arithmetic of the plain ones and only flip the sign of its
    // result: 0.75 with LEGACY_MOD_SIGNNEG gives -0.5.
    return isNegated ? VMGI_Negated(result) : result;
}

VMGIEmitOperand ShaderTransPS1x::Source(uint32_t token) {
    return ApplyModifier(
        token, VMGI_Swizzled(Register(Legacy_RegisterType(token), Legacy_RegisterNumber(token)),
                             Legacy_Swizzle(token)));
}

// Ask for it after the sources: a texture register that is written stands for its coordinates no
// longer.
VMGIEmitOperand ShaderTransPS1x::Destination(uint32_t token) {
    const uint32_t type = Legacy_RegisterType(token);
    const uint32_t number = Legacy_RegisterNumber(token);
    // Version 1.4 can't write its texture registers. Such a write, like one to an unknown
    // register, goes to a temporary that no table remembers, so later reads don't see it.
    const bool isKnown =
        number < kRegisters && (type == LEGACY_REG_TEMP ||
                                (type == LEGACY_REG_TEXTURE && reader_.version != LEGACY_PS(1, 4)));
    VMGIEmitOperand dst = isKnown ? Once(&(type == LEGACY_REG_TEMP ? temps_ : textures_)[number])
                                  : VMGIEmit_AllocTemp(program_);
    const uint8_t mask = Legacy_WriteMask(token);
    // An empty mask becomes x alone, so that the operand has a component to write.
    dst.writeMask = mask != 0 ? mask : uint8_t{VMGI_MASK_X};
    dst.saturate = Legacy_IsSaturated(token);
    return dst;
}

// ---- Arithmetic ----

// Whether the next instruction runs at the same time and reads what this one writes.
bool ShaderTransPS1x::IsReadByPair(const Instruction& instruction) const {
    // Looks ahead with a copy of the reader, so the walk in Translate keeps its place.
    LegacyShaderReader ahead = reader_;
    Instruction next;
    if (!LegacyShaderReader_NextInstruction(&ahead, &next) || (next.token & kCoissue) == 0) {
        return false;
    }
    const auto sources = std::span(next.src).first(next.info.srcCount);
    return std::any_of(sources.begin(), sources.end(), [&](const LegacyShaderSource& source) {
        // Collects the components that the swizzle picks, two bits for each. A source that reads
        // only w gives 8, which doesn't meet a write mask of xyz, 7, so the write needn't be
        // delayed.
        uint32_t read = 0;
        for (unsigned c = 0; c < 4; c++) {
            read |= 1u << (Legacy_Swizzle(source.token) >> 2 * c & 3);
        }
        return Legacy_RegisterType(source.token) == Legacy_RegisterType(instruction.dst) &&
               Legacy_RegisterNumber(source.token) == Legacy_RegisterNumber(instruction.dst) &&
               (read & Legacy_WriteMask(instruction.dst)) != 0;
    });
}

bool ShaderTransPS1x::Arithmetic(const Instruction& instruction) {
    std::array<VMGIEmitOperand, 3> src;
    for (uint32_t i = 0; i < instruction.info.srcCount; i++) {
        src[i] = Source(instruction.src[i].token);
    }
    VMGIEmitOperand dst = Destination(instruction.dst);
    // Take a multiplication into r0.xyz that is paired with a move of r0.z into r0.w. The move has
    // to see the old z, so the product goes into a temporary first, and Translate copies it to r0
    // after the move.
    if (IsReadByPair(instruction)) {
        VMGIEmitOperand value = VMGIEmit_AllocTemp(program_);
        held_ = {VMGI_Masked(dst, dst.writeMask), value};
        // The value is already saturated when it is written to the temporary, so the later copy
        // only has to move it.
        held_->dst.saturate = false;
        value.writeMask = dst.writeMask;
        value.saturate = dst.saturate;
        dst = value;
    }
    // A scaled result saturates when it is scaled.
    const float scale = ResultScale(instruction.dst);
    // The unscaled result goes to a scratch register without saturation. With a scale of 0.5, a
    // sum of 1.5 gives 0.75; if it were saturated first, it would give 0.5.
    const VMGIEmitOperand result = scale != 1 ? VMGI_Masked(Scratch(), dst.writeMask) : dst;
    switch (instruction.Opcode()) {
        case LEGACY_OP_SUB:
            Emit(VMGI_OP_ADD, result, {src[0], VMGI_Negated(src[1])});
            break;
        case LEGACY_OP_CMP:  // ours takes the second source below 0
            Emit(VMGI_OP_CMP, result, {src[0], src[2], src[1]});
            break;
        case LEGACY_OP_CND: {  // the second source above a half
            const VMGIEmitOperand isLow = Scratch();
            // The comparison is turned round so that exactly 0.5 counts as low and takes the third
            // source, while 0.6 takes the second.
            Emit(VMGI_OP_GE, isLow, {Literal(0.5f), src[0]});
            Emit(VMGI_OP_MOVC, result, {isLow, src[2], src[1]});
            break;
        }
        default:
            // The remaining opcodes have a direct counterpart in the instruction table and take
            // their sources in the guest's order.
            VMGIEmit_Instruction(program_, instruction.info.vmgi, {&result, 1},
                                 std::span(src).first(instruction.info.srcCount));
    }
    if (scale != 1) {
        Emit(VMGI_OP_MUL, dst, {result, Literal(scale)});
    }
    return true;
}

bool ShaderTransPS1x::Define(const Instruction& instruction) {
    const uint32_t number = Legacy_RegisterNumber(instruction.declaration[0]);
    if (number >= constants_.size()) {
        return false;
    }
    std::array<float, 4> values;
    for (size_t i = 0; i < 4; i++) {
        const float value = std::bit_cast<float>(instruction.declaration[i + 1]);
        // A value that isn't a number fails the comparison and so becomes 1. The others are held
        // between -1 and 1, as Constant does for those from the context's state.
        values[i] = value < 1 ? std::max(value, -1.0f) : 1;  // also what isn't a number
    }
    // Filling the slot makes Constant return this literal from now on.
    constants_[number] = VMGIEmit_ImmFloat(program_, values);
    return true;
}

bool ShaderTransPS1x::TranslateOne(const Instruction& instruction) {
    switch (instruction.Opcode()) {
        case LEGACY_OP_NOP:
        case LEGACY_OP_PHASE:
        case LEGACY_OP_COMMENT:
            return true;
        case LEGACY_OP_DEF:
            return Define(instruction);
        case LEGACY_OP_MOV:
        case LEGACY_OP_ADD:
        case LEGACY_OP_SUB:
        case LEGACY_OP_MAD:
        case LEGACY_OP_MUL:
        case LEGACY_OP_DP3:
        case LEGACY_OP_DP4:
        case LEGACY_OP_LRP:
        case LEGACY_OP_CND:
        case LEGACY_OP_CMP:
            return Arithmetic(instruction);
        default:
            // Opcodes that aren't listed above end up here too, so it is left to these methods to
            // refuse them.
            return reader_.version == LEGACY_PS(1, 4) ? TextureInstruction14(instruction)
                                                      : TextureInstruction(instruction);
    }
}

void ShaderTransPS1x::EmitColor() {
    // These shaders have no colour output register: what r0 holds at the end is the result. If
    // nothing has used r0, the colour is 1 in all components.
    VMGIEmitOperand color = temps_[0];
    if (!IsSet(color)) {
        color = VMGIEmit_AllocTemp(program_);
        Emit(VMGI_OP_MOV, color, {Literal(1)});
    }
    StateFFPSharedFlags flags = key_.shared;
    flags.specular = 0;  // the shader adds it if it wants to
    // The steps work on the temporary, and only the last move touches the output. The alpha test
    // comes before fog and gamma, so it sees the shader's own alpha.
    StateFFP_EmitAlphaTest(program_, key_, color);
    StateFFP_EmitSpecularAndFog(program_, flags, color, {});
    StateFFP_EmitOutputGamma(program_, key_, color);
    // Saturated only here, since the registers may hold values outside 0 to 1 until the end.
    Emit(VMGI_OP_MOV, VMGI_Saturated(VMGIEmit_DeclareOutput(program_, VMGI_SEMANTIC_COLOR, 0)),
         {color});
    VMGIEmit_Instruction(program_, VMGI_OP_END, {}, {});
}

bool ShaderTransPS1x_Translate(VMGIProgram* program, std::span<const uint32_t> tokens,
                               const StateFFPPixelKey& key, const ShaderTransOptions& options) {
    return ShaderTransPS1x(program, tokens, key, options).Translate();
}
