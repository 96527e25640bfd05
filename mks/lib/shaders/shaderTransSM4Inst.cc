/*
 * Rewrites one guest instruction at a time as instructions of the intermediate program.
 * Destinations are turned into operands first and then sources, which may itself emit additions
 * that compute addresses, and only then does the instruction follow, through a table of opcodes or
 * one of the special emitters. The context carries what outlasts an instruction: register bases,
 * replaced inputs, recorded labels and calls still without a target. Calls are left open while
 * instructions are emitted, so ShaderTransSM4_ResolveCalls has to run after the last of them.
 */
#include <algorithm>
#include <array>
#include <bit>

#include "mks/lib/shaders/shaderTransSM4Int.h"

namespace {

// What fits in an index of a token, with room for a sign.
constexpr uint32_t kMaxRelativeBase = 0x3FFF;

// One guest opcode and the single opcode that stands for it. Cases where operands change or
// several instructions are needed are handled in ShaderTransSM4_EmitInstruction.
struct OpcodePair {
    SM4Opcode from;
    VMGIOpcode to;
};
// Pastes the name onto both prefixes, so it only serves opcodes that are spelled alike on both
// sides. The renamed ones are written out at the end of the table.
#define SAME(name) \
    { SM4_OP_##name, VMGI_OP_##name }
// Signed and unsigned guest opcodes may share an entry's target where the low 32 bits come out the
// same: IADD becomes UADD, and IMAD becomes UMAD as UMAD itself does. Comparisons by order, such
// as IGE and UGE, must stay apart.
constexpr OpcodePair opcodePairs[] = {
    SAME(ADD),
    SAME(AND),
    SAME(BREAKC),
    SAME(CALLC),
    SAME(CASE),
    SAME(DEFAULT),
    SAME(DIV),
    SAME(DP2),
    SAME(DP3),
    SAME(DP4),
    SAME(ELSE),
    SAME(EMIT),
    SAME(ENDIF),
    SAME(ENDLOOP),
    SAME(ENDSWITCH),
    SAME(EQ),
    SAME(FRC),
    SAME(GE),
    SAME(IMAX),
    SAME(IMIN),
    SAME(IMUL),
    SAME(INEG),
    SAME(ISHR),
    SAME(LT),
    SAME(MAD),
    SAME(MIN),
    SAME(MAX),
    SAME(MOV),
    SAME(MOVC),
    SAME(MUL),
    SAME(NE),
    SAME(NOT),
    SAME(OR),
    SAME(RESINFO),
    SAME(RET),
    SAME(RETC),
    SAME(RSQ),
    SAME(SAMPLE),
    SAME(SAMPLE_C),
    SAME(SAMPLE_C_LZ),
    SAME(SAMPLE_L),
    SAME(SAMPLE_D),
    SAME(SAMPLE_B),
    SAME(SQRT),
    SAME(SWITCH),
    SAME(SINCOS),
    SAME(UDIV),
    SAME(UMUL),
    SAME(UMAD),
    SAME(UMAX),
    SAME(UMIN),
    SAME(USHR),
    SAME(XOR),
    SAME(IDIV),
    SAME(LOD),
    SAME(GATHER4),
    SAME(SAMPLE_POS),
    SAME(SAMPLE_INFO),
    SAME(EMIT_STREAM),
    SAME(CUT_STREAM),
    SAME(EMITTHENCUT_STREAM),
    SAME(INTERFACE_CALL),
    SAME(BUFINFO),
    SAME(DERIV_RTX_COARSE),
    SAME(DERIV_RTX_FINE),
    SAME(DERIV_RTY_COARSE),
    SAME(DERIV_RTY_FINE),
    SAME(GATHER4_C),
    SAME(GATHER4_PO),
    SAME(GATHER4_PO_C),
    SAME(RCP),
    SAME(F32TOF16),
    SAME(F16TOF32),
    SAME(UADDC),
    SAME(USUBB),
    SAME(COUNTBITS),
    SAME(FIRSTBIT_HI),
    SAME(FIRSTBIT_LO),
    SAME(FIRSTBIT_SHI),
    SAME(UBFE),
    SAME(IBFE),
    SAME(BFI),
    SAME(BFREV),
    SAME(SWAPC),
    SAME(LD_UAV_TYPED),
    SAME(STORE_UAV_TYPED),
    SAME(LD_RAW),
    SAME(STORE_RAW),
    SAME(LD_STRUCTURED),
    SAME(STORE_STRUCTURED),
    SAME(ATOMIC_AND),
    SAME(ATOMIC_OR),
    SAME(ATOMIC_XOR),
    SAME(ATOMIC_CMP_STORE),
    SAME(ATOMIC_IADD),
    SAME(ATOMIC_IMAX),
    SAME(ATOMIC_IMIN),
    SAME(ATOMIC_UMAX),
    SAME(ATOMIC_UMIN),
    SAME(IMM_ATOMIC_ALLOC),
    SAME(IMM_ATOMIC_CONSUME),
    SAME(IMM_ATOMIC_IADD),
    SAME(IMM_ATOMIC_AND),
    SAME(IMM_ATOMIC_OR),
    SAME(IMM_ATOMIC_XOR),
    SAME(IMM_ATOMIC_EXCH),
    SAME(IMM_ATOMIC_CMP_EXCH),
    SAME(IMM_ATOMIC_IMAX),
    SAME(IMM_ATOMIC_IMIN),
    SAME(IMM_ATOMIC_UMAX),
    SAME(IMM_ATOMIC_UMIN),
    SAME(SYNC),
    SAME(DADD),
    SAME(DMAX),
    SAME(DMIN),
    SAME(DMUL),
    SAME(DEQ),
    SAME(DGE),
    SAME(DLT),
    SAME(DNE),
    SAME(DMOV),
    SAME(DMOVC),
    SAME(DTOF),
    SAME(FTOD),
    {SM4_OP_BREAK, VMGI_OP_BRK},
    {SM4_OP_CALL, VMGI_OP_CAL},
    {SM4_OP_CONTINUE, VMGI_OP_CONT},
    {SM4_OP_CONTINUEC, VMGI_OP_CONTC},
    {SM4_OP_CUT, VMGI_OP_ENDPRIM},
    {SM4_OP_DERIV_RTX, VMGI_OP_DDX},
    {SM4_OP_DERIV_RTY, VMGI_OP_DDY},
    {SM4_OP_DISCARD, VMGI_OP_DISCARDC},
    {SM4_OP_EXP, VMGI_OP_EX2},
    {SM4_OP_FTOI, VMGI_OP_F2I},
    {SM4_OP_FTOU, VMGI_OP_F2U},
    {SM4_OP_IADD, VMGI_OP_UADD},
    {SM4_OP_IEQ, VMGI_OP_USEQ},
    {SM4_OP_IF, VMGI_OP_UIF},
    {SM4_OP_IGE, VMGI_OP_ISGE},
    {SM4_OP_ILT, VMGI_OP_ISLT},
    {SM4_OP_IMAD, VMGI_OP_UMAD},
    {SM4_OP_INE, VMGI_OP_USNE},
    {SM4_OP_ISHL, VMGI_OP_SHL},
    {SM4_OP_ITOF, VMGI_OP_I2F},
    {SM4_OP_LABEL, VMGI_OP_BGNSUB},
    {SM4_OP_LD, VMGI_OP_LOAD},
    {SM4_OP_LD_MS, VMGI_OP_LOAD_MS},
    {SM4_OP_LOG, VMGI_OP_LG2},
    {SM4_OP_LOOP, VMGI_OP_BGNLOOP},
    {SM4_OP_ROUND_NE, VMGI_OP_ROUND},
    {SM4_OP_ROUND_NI, VMGI_OP_FLR},
    {SM4_OP_ROUND_PI, VMGI_OP_CEIL},
    {SM4_OP_ROUND_Z, VMGI_OP_TRUNC},
    {SM4_OP_UGE, VMGI_OP_USGE},
    {SM4_OP_ULT, VMGI_OP_USLT},
    {SM4_OP_UTOF, VMGI_OP_U2F},
};
#undef SAME

// Turns the list of pairs into an array indexed by guest opcode. An opcode without a pair keeps
// the enum's zero value, and of two pairs for one opcode the later wins, neither with any
// complaint, so a new opcode needs its pair or a case of its own.
constexpr std::array<VMGIOpcode, SM4_OPCODE_COUNT> BuildOpcodeMap() {
    std::array<VMGIOpcode, SM4_OPCODE_COUNT> map{};
    for (const OpcodePair& pair : opcodePairs) {
        map[pair.from] = pair.to;
    }
    return map;
}
// Built at compile time, so a pair whose guest opcode lies outside the array stops the build
// instead of writing past its end.
constexpr std::array<VMGIOpcode, SM4_OPCODE_COUNT> opcodeMap = BuildOpcodeMap();

// ---- Operands ----

// Where the register of an operand is, before its selection and modifiers.
VMGIEmitOperand SrcRegister(const SM4TransContext& context, SM4OperandType type, uint32_t reg) {
    // The guest's temporaries start at tempBase in the program's own numbering, other registers at
    // 0. With a tempBase of 4, the guest's temporary 3 becomes register 7.
    const uint32_t base = type == SM4_OPERAND_TEMP ? context.tempBase : 0;
    return VMGI_Register(ShaderTransSM4_OperandFile(type), base + reg);
}

// Makes an index relative. What the guest adds to the address goes with the operand's own index if
// it fits there; otherwise, as with a negative number, a temporary gets the sum.
void SetRelative(SM4TransContext* context, const SM4Index& from, uint32_t* index,
                 VMGIAddress* relative) {
    // Without an address the operand stays as the caller made it, so callers may pass each index
    // without a test.
    if (!from.relative) {
        return;
    }
    const SM4Address& guest = from.address;
    // The address is itself a register, perhaps an element of an array. The guest puts the array
    // first, the program puts it in index1: for array 1, element 2, index0 becomes 2 and index1
    // becomes 1.
    VMGIEmitOperand address =
        SrcRegister(*context, guest.type, guest.indexDim == 2 ? guest.index1 : guest.index0);
    if (guest.indexDim == 2) {
        address.indexDim = 2;
        address.index1 = guest.index0;
    }
    uint8_t component = guest.component;
    // The value is unsigned, so a negative offset shows up as a very large number and takes this
    // path too.
    if (from.value > kMaxRelativeBase) {
        const VMGIEmitOperand sum = VMGIEmit_AllocTemp(context->program);
        // The sum has to live until the instruction that reads it is out, so it is only noted
        // here; ShaderTransSM4_EmitInstruction frees it afterwards.
        context->addressTemps.push_back(sum);
        const VMGIEmitOperand offset =
            VMGIEmit_ImmInt(context->program, {std::bit_cast<int32_t>(from.value)});
        // Multiplying by 0x55 repeats a two-bit component in all four places of the swizzle: 2
        // gives 0xAA. The sum is written to x alone.
        VMGIEmit_Instruction(
            context->program, VMGI_OP_UADD, {VMGI_Masked(sum, VMGI_MASK_X)},
            {VMGI_Swizzled(address, static_cast<uint8_t>(component * 0x55)), offset});
        // From here the temporary is the address, in component x. The offset is now part of it and
        // must leave the index, or it would count twice. For offset -1 and a base of 4, the index
        // had wrapped to 3; subtracting 0xFFFFFFFF brings it back to 4.
        address = sum;
        component = 0;
        *index -= from.value;
    }
    *relative = {true, address.file, component, address.indexDim, address.index0, address.index1};
}

// Finds where a result goes. Depth and coverage have no index and come ready from the context,
// with the mask they have there; an operand without index of another type yields a default
// operand.
VMGIEmitOperand DstOperand(SM4TransContext* context, const SM4Operand& operand) {
    if (operand.indexDim == 0) {
        return operand.type == SM4_OPERAND_OUTPUT_DEPTH      ? context->depthOutput
               : operand.type == SM4_OPERAND_OUTPUT_COVERAGE ? context->coverageOutput
                                                             : VMGIEmitOperand();
    }
    // Of two indices the guest has the array first.
    const SM4Index& element = operand.index[operand.indexDim - 1];
    VMGIEmitOperand result = SrcRegister(*context, operand.type, element.value);
    // Unless outputs may be used directly, writes go to consecutive temporaries from shadowBase
    // on: with a shadowBase of 8, output 2 is temporary 10. Being consecutive, they can also be
    // addressed relatively, which is why this comes before SetRelative.
    if (operand.type == SM4_OPERAND_OUTPUT && !context->options.directOutputs) {
        result = VMGI_Register(VMGI_FILE_TEMP, context->shadowBase + element.value);
    }
    result.writeMask = operand.mask;
    SetRelative(context, element, &result.index0, &result.rel0);
    if (operand.indexDim == 2) {
        result.indexDim = 2;
        result.index1 = operand.index[0].value;
    }
    return result;
}

// Hands the literal's bits over unchanged, as the type that the opcode wants. The word 0x3F800000
// is 1.0 for a float opcode and 1065353216 for a signed one. Just the operand's own components are
// passed on, be it one or four.
VMGIEmitOperand Immediate(SM4TransContext* context, const SM4Operand& operand, SM4DataType type) {
    const std::span<const uint32_t> words = std::span(operand.immediate).first(operand.components);
    switch (type) {
        case SM4DataType::Float: {
            std::array<float, 4> values{};
            std::transform(words.begin(), words.end(), values.begin(),
                           std::bit_cast<float, uint32_t>);
            return VMGIEmit_ImmFloat(context->program,
                                     std::span<const float>(values).first(words.size()));
        }
        case SM4DataType::Untyped:
        case SM4DataType::Signed: {
            std::array<int32_t, 4> values{};
            std::transform(words.begin(), words.end(), values.begin(),
                           std::bit_cast<int32_t, uint32_t>);
            return VMGIEmit_ImmInt(context->program,
                                   std::span<const int32_t>(values).first(words.size()));
        }
        case SM4DataType::Double:
            // A double takes two words, so four words make two doubles: the first two words and
            // the last two. With fewer words the result is a default operand.
            if (words.size() == 4) {
                const auto values = std::bit_cast<std::array<double, 2>>(operand.immediate);
                return VMGIEmit_ImmDouble(context->program, values[0], values[1]);
            }
            return {};
        case SM4DataType::None:
            return {};
    }
    return {};
}

// Reads a register that has one or two indices. The last index is the element, and with two the
// first one selects the array; each may be relative and may need an address temporary of its own.
VMGIEmitOperand IndexedSrc(SM4TransContext* context, const SM4Operand& operand) {
    const SM4Index& element = operand.index[operand.indexDim - 1];
    VMGIEmitOperand result = SrcRegister(*context, operand.type, element.value);
    // An input may have been replaced by a value computed from it.
    if (operand.indexDim == 1 && operand.type == SM4_OPERAND_INPUT &&
        (!element.relative || context->inputs[element.value].file != VMGI_FILE_NULL)) {
        // A direct read always goes through the context's table. A relative one does so only if
        // the table has an entry at its base, and otherwise keeps the plain input register. Inputs
        // with two indices never get here.
        result = context->inputs[element.value];
    }
    SetRelative(context, element, &result.index0, &result.rel0);
    if (operand.indexDim == 2) {
        result.indexDim = 2;
        result.index1 = operand.index[0].value;
        SetRelative(context, operand.index[0], &result.index1, &result.rel1);
    }
    return result;
}

// The type matters to immediates alone. Values that the guest names without a register are
// operands that must be in the context before the first instruction is translated.
VMGIEmitOperand BaseSrc(SM4TransContext* context, const SM4Operand& operand, SM4DataType type) {
    switch (operand.type) {
        case SM4_OPERAND_IMMEDIATE32:
        case SM4_OPERAND_IMMEDIATE64:
            return Immediate(context, operand, type);
        case SM4_OPERAND_PRIMITIVE_ID:
            return context->primitiveId;
        case SM4_OPERAND_OUTPUT_CONTROL_POINT_ID:
            return context->outputControlPointId;
        case SM4_OPERAND_FORK_INSTANCE_ID:
            return context->forkInstanceId;
        case SM4_OPERAND_DOMAIN_POINT:
            return context->domainPoint;
        case SM4_OPERAND_RASTERIZER:
            return VMGI_Register(VMGI_FILE_RASTERIZER, 0);
        default:
            return operand.indexDim != 0 ? IndexedSrc(context, operand) : VMGIEmitOperand();
    }
}

VMGIEmitOperand SrcOperand(SM4TransContext* context, const SM4Operand& operand, SM4DataType type) {
    // An immediate has no selection of its own, so its swizzle here is the identity.
    VMGIEmitOperand result = VMGI_Swizzled(BaseSrc(context, operand, type), operand.swizzle);
    // These replace the modifiers that the base operand had, so an operand placed in the context's
    // inputs can't rely on a negate or absolute of its own.
    result.negate = operand.negate;
    result.absolute = operand.absolute;
    return result;
}

// ---- Instructions that become several ----

// Sizes are integers here; the guest may want them as floats, or as one divided by them.
void EmitResinfo(SM4TransContext* context, const SM4Instruction& instruction,
                 const VMGIEmitOperand& dst, const VMGIEmitOperand& level,
                 VMGIEmitOperand resource) {
    enum : uint32_t { kFloat = 0, kReciprocal = 1, kInteger = 2 };
    // By the guest's number of the resource's dimension: how many of the results are sizes, the
    // rest are the number of slices and of levels.
    static constexpr uint8_t sizeCounts[] = {0, 0, 1, 2, 2, 3, 2, 1, 2, 2, 2, 0, 0};

    VMGIProgram* program = context->program;
    // The guest's swizzle on the resource selects among the results. It is taken off here, so that
    // the temporary gets the results in their own order, and is applied when they are read from
    // it.
    const uint8_t swizzle = resource.swizzle;
    resource.swizzle = VMGI_SWIZZLE_XYZW;
    const VMGIEmitOperand sizes = VMGIEmit_AllocTemp(program);
    VMGIEmit_Instruction(program, VMGI_OP_RESINFO, {sizes}, {level, resource});

    // Integers are copied and floats converted, all components at once, since sizes and counts are
    // treated alike.
    if (instruction.control != kReciprocal) {
        VMGIEmit_Instruction(program, instruction.control == kInteger ? VMGI_OP_MOV : VMGI_OP_I2F,
                             {dst}, {VMGI_Swizzled(sizes, swizzle)});
        VMGIEmit_FreeTemp(program, sizes);
        return;
    }

    const uint32_t dimension =
        resource.file == VMGI_FILE_RESOURCE ? context->resourceDims[resource.index0] : 0;
    // A dimension beyond the table counts as having no sizes, so nothing is divided.
    const uint32_t sizeCount = dimension < std::size(sizeCounts) ? sizeCounts[dimension] : 0;
    // Converted in place before the loop, because both the division and the plain copy below
    // deliver floats.
    VMGIEmit_Instruction(program, VMGI_OP_I2F, {sizes}, {sizes});
    for (unsigned i = 0; i < 4; i++) {
        const uint8_t component = static_cast<uint8_t>(1u << i);
        if ((dst.writeMask & component) == 0) {
            continue;
        }
        // Whether to divide depends on the result that is selected, not on the component written.
        // With two sizes and a swizzle of 0xE4, x and y become 1.0 / x and 1.0 / y, while z and w
        // are copied. With a swizzle of 0x4E, x and y receive the third and fourth results
        // undivided.
        const uint32_t from = swizzle >> 2 * i & 3;
        const VMGIEmitOperand value = VMGI_Swizzled(sizes, static_cast<uint8_t>(from * 0x55));
        if (from < sizeCount) {
            VMGIEmit_Instruction(program, VMGI_OP_DIV, {VMGI_Masked(dst, component)},
                                 {VMGIEmit_ImmFloat(program, {1.0f}), value});
        } else {
            VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Masked(dst, component)}, {value});
        }
    }
    VMGIEmit_FreeTemp(program, sizes);
}

void EmitSampleInfo(SM4TransContext* context, const SM4Instruction& instruction,
                    const VMGIEmitOperand& dst, const VMGIEmitOperand& src) {
    // The same field as in EmitResinfo, with other numbers: integer is 1 here and 2 there, so the
    // two can't share an enum.
    constexpr uint32_t kInteger = 1;
    if (instruction.control == kInteger) {
        VMGIEmit_Instruction(context->program, VMGI_OP_SAMPLE_INFO, {dst}, {src});
        return;
    }
    // The conversion needs an integer source, so the count goes through a temporary. Here the
    // source keeps its swizzle, and the results arrive already selected.
    const VMGIEmitOperand count = VMGIEmit_AllocTemp(context->program);
    VMGIEmit_Instruction(context->program, VMGI_OP_SAMPLE_INFO, {count}, {src});
    VMGIEmit_Instruction(context->program, VMGI_OP_I2F, {dst}, {count});
    VMGIEmit_FreeTemp(context->program, count);
}

// A subroutine may come before or after its calls, so labels are filled in at the end.
void EmitCall(SM4TransContext* context, const SM4Instruction& instruction,
              std::span<const VMGIEmitOperand> condition) {
    VMGIProgram* program = context->program;
    // Built piece by piece because the label's place must be reserved between the start of the
    // instruction and its operands. The condition is empty for CALL. Its operands were made
    // beforehand, so that no address addition lands inside the open instruction.
    const uint32_t position = VMGIEmit_BeginInstruction(program, opcodeMap[instruction.opcode],
                                                        false, instruction.testNonZero, 0,
                                                        static_cast<uint32_t>(condition.size()));
    // The label is the last source of both kinds of call; the caller leaves it out of the
    // condition.
    const uint32_t label = instruction.src[instruction.srcCount - 1].index[0].value;
    context->calls.push_back({label, VMGIEmit_ReserveLabel(program, position)});
    for (const VMGIEmitOperand& operand : condition) {
        VMGIEmit_SrcOperand(program, operand);
    }
    VMGIEmit_EndInstruction(program, position);
}

void EmitLabel(SM4TransContext* context, const SM4Instruction& instruction) {
    VMGIProgram* program = context->program;
    // A label also ends the subroutine before it. ENDSUB has to be out before the count is taken
    // below. The last subroutine is still open when the instructions end, and inSubroutine stays
    // set to tell so.
    if (context->inSubroutine) {
        VMGIEmit_Instruction(program, VMGI_OP_ENDSUB, {}, {});
    }
    // The count before BGNSUB is the number of BGNSUB itself, counted from zero: with 11
    // instructions out and a subroutine open, ENDSUB makes it 12, and calls will go to instruction
    // 12.
    context->labels.emplace(instruction.src[0].index[0].value, VMGIEmit_InstructionCount(program));
    VMGIEmit_Instruction(program, VMGI_OP_BGNSUB, {}, {});
    context->inSubroutine = true;
}

}  // namespace

void ShaderTransSM4_EmitInstruction(SM4TransContext* context, const SM4Instruction& instruction) {
    VMGIProgram* program = context->program;
    // A label's operand is a number and not a register, so it leaves before operands are built.
    if (instruction.opcode == SM4_OP_LABEL) {
        EmitLabel(context, instruction);
        return;
    }

    // Of a division the quotient alone is there.
    const size_t dstCount = instruction.opcode == SM4_OP_IDIV ? 1 : instruction.dstCount;
    // Room for two destinations and five sources, the most that an instruction may bring here. All
    // are built before the instruction is emitted, as each may first emit an addition for its
    // address.
    std::array<VMGIEmitOperand, 2> dst;
    for (size_t i = 0; i < dstCount; i++) {
        dst[i] = DstOperand(context, instruction.dst[i]);
        dst[i].saturate = instruction.saturate;
    }
    // One type for all sources of the opcode; it decides how immediates are read.
    const SM4DataType type = ShaderTrans_SM4OpcodeInfo(instruction.opcode)->dataType;
    std::array<VMGIEmitOperand, 5> src;
    for (size_t i = 0; i < instruction.srcCount; i++) {
        // A label has no register to translate. Its place keeps a default operand, which the call
        // cases drop from the end.
        if (instruction.src[i].type != SM4_OPERAND_LABEL) {
            src[i] = SrcOperand(context, instruction.src[i], type);
        }
    }
    // The test belongs to the condition, which is the first source. Without sources the flag is
    // harmless, since the span below is then empty.
    src[0].testNonZero = instruction.testNonZero;

    const std::span<const VMGIEmitOperand> sources = std::span(src).first(instruction.srcCount);
    switch (instruction.opcode) {
        case SM4_OP_CALL:
        case SM4_OP_CALLC:
            EmitCall(context, instruction, sources.first(sources.size() - 1));
            break;
        // Has no entry in opcodePairs: the vertex must be emitted first and the primitive ended
        // after it.
        case SM4_OP_EMITTHENCUT:
            VMGIEmit_Instruction(program, VMGI_OP_EMIT, {}, {});
            VMGIEmit_Instruction(program, VMGI_OP_ENDPRIM, {}, {});
            break;
        case SM4_OP_RESINFO:
            EmitResinfo(context, instruction, dst[0], src[0], src[1]);
            break;
        case SM4_OP_SAMPLE_INFO:
            EmitSampleInfo(context, instruction, dst[0], src[0]);
            break;
        default:
            VMGIEmit_Instruction(program, opcodeMap[instruction.opcode],
                                 std::span<const VMGIEmitOperand>(dst).first(dstCount), sources,
                                 {instruction.texelOffset[0], instruction.texelOffset[1],
                                  instruction.texelOffset[2]});
            break;
    }

    // Only now has everything that reads these sums been emitted. Freed earlier, a temporary could
    // be handed out again, to EmitResinfo for instance, and be overwritten before its use as an
    // address.
    for (const VMGIEmitOperand& temp : context->addressTemps) {
        VMGIEmit_FreeTemp(program, temp);
    }
    context->addressTemps.clear();
}

// Fills the places that EmitCall reserved, once every label is known. Run earlier, it would take a
// subroutine that comes after its call for a missing one.
void ShaderTransSM4_ResolveCalls(SM4TransContext* context) {
    for (const SM4Call& call : context->calls) {
        const auto label = context->labels.find(call.label);
        if (label == context->labels.end()) {
            // One unknown label fails the whole program, so the remaining calls are left
            // unpatched.
            VMGIEmit_Fail(context->program);
            return;
        }
        VMGIEmit_PatchLabel(context->program, call.labelPosition, label->second);
    }
}
