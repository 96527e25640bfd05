/*
 * Turns a parsed shader of the guest's models 4 and 5 into an intermediate program. Each stretch
 * of instructions, which is a whole program or one phase of a hull program, is walked twice: first
 * for its declarations, then for its instructions, with a context of its own that carries what the
 * first walk found to the second. Unless the options ask for direct outputs, the shader writes its
 * outputs to shadow temporaries, and an epilogue copies them to the real ones at each emitted
 * vertex, return or end. That order matters, since outputs can only be set up when all of them are
 * known. Failure shows in the program's failed flag, not in a return value.
 */
#include "mks/lib/shaders/shaderTransSM4.h"

#include <algorithm>
#include <bit>

#include "mks/lib/shaders/shaderTransSM4Int.h"

namespace {

// The most vectors a constant buffer can have in these shader models, and also the size that is
// declared when the shader gives none.
constexpr uint32_t kMaxConstantBufferVectors = 4096;

// ---- The guest's numbers and ours ----

template <typename T, size_t n>
T Map(const T (&table)[n], uint32_t value, T beyond) {
    // Numbers come from the guest's shader, so one past the table's end must give the fallback and
    // not a read beyond the array.
    return value < n ? table[value] : beyond;
}

// The table is indexed by the guest's number, so the order of its entries is the guest's order and
// can't be changed. The same goes for the tables below.
VMGIInterpolation Interpolation(uint32_t mode) {
    static constexpr VMGIInterpolation table[] = {
        VMGI_INTERPOLATION_UNDEFINED,      VMGI_INTERPOLATION_CONSTANT,
        VMGI_INTERPOLATION_LINEAR,         VMGI_INTERPOLATION_LINEAR_CENTROID,
        VMGI_INTERPOLATION_NO_PERSPECTIVE, VMGI_INTERPOLATION_NO_PERSPECTIVE_CENTROID,
        VMGI_INTERPOLATION_LINEAR_SAMPLE,  VMGI_INTERPOLATION_NO_PERSPECTIVE_SAMPLE,
    };
    return Map(table, mode, VMGI_INTERPOLATION_LINEAR);
}

VMGIResourceDimension ResourceDimension(uint32_t dimension) {
    static constexpr VMGIResourceDimension table[] = {
        VMGI_RESOURCE_NONE,
        VMGI_RESOURCE_BUFFER,
        VMGI_RESOURCE_1D,
        VMGI_RESOURCE_2D,
        VMGI_RESOURCE_2DMS,
        VMGI_RESOURCE_3D,
        VMGI_RESOURCE_CUBE,
        VMGI_RESOURCE_1D_ARRAY,
        VMGI_RESOURCE_2D_ARRAY,
        VMGI_RESOURCE_2DMS_ARRAY,
        VMGI_RESOURCE_CUBE_ARRAY,
        VMGI_RESOURCE_RAW_BUFFER,
        VMGI_RESOURCE_STRUCTURED_BUFFER,
    };
    return Map(table, dimension, VMGI_RESOURCE_2D);
}

VMGIReturnType ReturnType(uint32_t type) {
    static constexpr VMGIReturnType table[] = {
        VMGI_RETURN_UNDEFINED, VMGI_RETURN_UNORM, VMGI_RETURN_SNORM,
        VMGI_RETURN_SINT,      VMGI_RETURN_UINT,  VMGI_RETURN_FLOAT,
    };
    return Map(table, type, VMGI_RETURN_FLOAT);
}

// The gaps at 4 and 5 must stay, because the kinds with adjacency are numbers 6 and 7. Only
// numbers from 8 on fall back to points.
VMGIPrimitive InputPrimitive(uint32_t primitive) {
    static constexpr VMGIPrimitive table[] = {
        VMGI_PRIMITIVE_UNDEFINED,       VMGI_PRIMITIVE_POINTS,
        VMGI_PRIMITIVE_LINES,           VMGI_PRIMITIVE_TRIANGLES,
        VMGI_PRIMITIVE_UNDEFINED,       VMGI_PRIMITIVE_UNDEFINED,
        VMGI_PRIMITIVE_LINES_ADJACENCY, VMGI_PRIMITIVE_TRIANGLES_ADJACENCY,
    };
    return Map(table, primitive, VMGI_PRIMITIVE_POINTS);
}

// The parser lets lists of points, and strips of lines and triangles through.
VMGIPrimitive OutputTopology(uint32_t topology) {
    // Everything but 1 and 3 becomes a triangle strip, which is right only because the parser has
    // refused other values before.
    return topology == 1   ? VMGI_PRIMITIVE_POINTS
           : topology == 3 ? VMGI_PRIMITIVE_LINE_STRIP
                           : VMGI_PRIMITIVE_TRIANGLE_STRIP;
}

// In model 5's properties of tessellation the guest counts from 1 and has 0 for undefined.
uint32_t TessValue(uint32_t value, uint32_t undefined) {
    // A value of 3 becomes 2. The number for undefined differs from property to property, so the
    // caller gives it: 3 for the domain, 4 for partitioning and the output primitive.
    return value == 0 ? undefined : value - 1;
}

// What a register means to the neighbouring stages: a semantic and a number that tells registers
// of the same semantic apart.
struct Meaning {
    VMGISemantic semantic;
    uint32_t index;
};

// Values that exist once get index 0 whatever register holds them, so both stages agree on them.
// The others take the register's number as their index.
Meaning SystemValueMeaning(const SM4TransContext& context, SM4SystemValue name, uint32_t reg) {
    constexpr uint32_t kFirstTessFactor = 24;
    constexpr auto kNone = static_cast<VMGISemantic>(36);
    switch (name) {
        case SM4_SYSTEM_UNDEFINED:
            return {kNone, reg};
        case SM4_SYSTEM_POSITION:
            return {VMGI_SEMANTIC_POSITION, 0};
        case SM4_SYSTEM_CLIP_DISTANCE:
            return {VMGI_SEMANTIC_CLIP_DISTANCE, reg};
        case SM4_SYSTEM_CULL_DISTANCE:
            return {VMGI_SEMANTIC_CULL_DISTANCE, reg};
        case SM4_SYSTEM_TARGET_INDEX:
            return {VMGI_SEMANTIC_TARGET_INDEX, 0};
        case SM4_SYSTEM_VIEWPORT_INDEX:
            return {VMGI_SEMANTIC_VIEWPORT_INDEX, 0};
        case SM4_SYSTEM_VERTEX_ID:
            return {VMGI_SEMANTIC_VERTEX_ID, 0};
        case SM4_SYSTEM_PRIMITIVE_ID:
            return {VMGI_SEMANTIC_PRIMITIVE_ID, 0};
        case SM4_SYSTEM_INSTANCE_ID:
            return {VMGI_SEMANTIC_INSTANCE_ID, 0};
        case SM4_SYSTEM_IS_FRONT_FACE:
            // With the option the input is a truth value already. Without it the input is the
            // renderer's signed face value, which ConvertFrontFace turns into one.
            return {
                context.options.booleanFrontFace ? VMGI_SEMANTIC_IS_FRONT_FACE : VMGI_SEMANTIC_FACE,
                0};
        case SM4_SYSTEM_SAMPLE_INDEX:
            return {VMGI_SEMANTIC_SAMPLE_INDEX, reg};
        default:
            // The names that are left are taken as one run, in the same order on both sides:
            // SM4_SYSTEM_TESS_FIRST gives 24, the name after it 25. A name added to the guest's
            // enumeration needs a case above, or it would land in this run.
            return {static_cast<VMGISemantic>(kFirstTessFactor + name - SM4_SYSTEM_TESS_FIRST),
                    reg};
    }
}

bool IsClipOrCull(VMGISemantic semantic) {
    return semantic == VMGI_SEMANTIC_CLIP_DISTANCE || semantic == VMGI_SEMANTIC_CULL_DISTANCE;
}

// What an input is. Distances reach the next stage as a generic register, since their outputs are
// scalars.
Meaning InputMeaning(const SM4TransContext& context, const SM4Instruction& instruction,
                     uint32_t reg) {
    const bool plain =
        instruction.opcode == SM4_OP_DCL_INPUT || instruction.opcode == SM4_OP_DCL_INPUT_PS;
    const Meaning meaning = SystemValueMeaning(context, instruction.systemValue, reg);
    // This has to match DeclareOutputs, which writes the distances of a vertex or geometry program
    // as a generic register with the same number. If only one side changed, the stages would no
    // longer link.
    if (plain || (!context.options.directOutputs && IsClipOrCull(meaning.semantic))) {
        return {VMGI_SEMANTIC_GENERIC, reg};
    }
    return meaning;
}

// ---- Declarations ----

void DeclareSingleInput(SM4TransContext* context, const SM4Operand& operand) {
    // These inputs have no register number. The operand that is made here is kept in the context
    // for the instructions that read it.
    switch (operand.type) {
        case SM4_OPERAND_PRIMITIVE_ID:
            context->primitiveId = VMGIEmit_PrimitiveID(context->program);
            break;
        case SM4_OPERAND_OUTPUT_CONTROL_POINT_ID:
            context->outputControlPointId = VMGIEmit_OutputControlPointID(context->program);
            break;
        case SM4_OPERAND_FORK_INSTANCE_ID:
            context->forkInstanceId = VMGIEmit_ForkInstanceID(context->program);
            break;
        case SM4_OPERAND_DOMAIN_POINT:
            context->domainPoint = VMGIEmit_DomainPoint(context->program, operand.mask);
            break;
        default:
            break;
    }
}

void DeclareInput(SM4TransContext* context, const SM4Instruction& instruction) {
    const SM4Operand& operand = instruction.dst[0];
    if (operand.indexDim == 0) {
        DeclareSingleInput(context, operand);
        return;
    }

    // The register is the last index. In v[3][1] the first index is the number of vertices, 3, and
    // the register is 1; in v1 the only index is the register.
    const uint32_t reg = operand.index[operand.indexDim - 1].value;
    const Meaning meaning = InputMeaning(*context, instruction, reg);
    // With two indices the input is an array over vertices or control points. No operand is kept
    // in the context for it.
    if (operand.indexDim == 2) {
        const uint32_t vertices = operand.index[0].value;
        if (operand.type == SM4_OPERAND_INPUT) {
            VMGIEmit_DeclareInputArray(context->program, vertices, reg, meaning.semantic,
                                       meaning.index, operand.mask);
        } else if (operand.type == SM4_OPERAND_INPUT_CONTROL_POINT) {
            VMGIEmit_DeclareInputControlPoint(context->program, vertices, reg, operand.mask);
        }
    } else if (operand.type == SM4_OPERAND_INPUT) {
        // The operand is kept so that another one can take its place: ConvertFrontFace does that.
        context->inputs[reg] = VMGIEmit_DeclareInputRegister(
            context->program, reg, meaning.semantic, meaning.index, operand.mask);
    } else if (operand.type == SM4_OPERAND_INPUT_PATCH_CONSTANT) {
        VMGIEmit_DeclarePatchConstantInput(context->program, reg, meaning.semantic, meaning.index,
                                           operand.mask);
    }
}

void DeclarePixelInput(SM4TransContext* context, const SM4Instruction& instruction) {
    const SM4Operand& operand = instruction.dst[0];
    if (operand.type != SM4_OPERAND_INPUT) {
        return;
    }
    const uint32_t reg = operand.index[0].value;
    const Meaning meaning = InputMeaning(*context, instruction, reg);
    // A generated value doesn't vary over the primitive, so it is constant and the control field
    // isn't looked at. The others give their mode there.
    const VMGIInterpolation interpolation = instruction.opcode == SM4_OP_DCL_INPUT_PS_SGV
                                                ? VMGI_INTERPOLATION_CONSTANT
                                                : Interpolation(instruction.control);
    context->inputs[reg] = VMGIEmit_DeclareInputAt(context->program, meaning.semantic,
                                                   meaning.index, reg, interpolation, operand.mask);
    // Only noted here. The conversion emits instructions, and those have to wait until all
    // declarations are done.
    if (instruction.systemValue == SM4_SYSTEM_IS_FRONT_FACE) {
        context->frontFaceReg = reg;
        context->frontFaceMask = operand.mask;
    }
}

void DeclareOutput(SM4TransContext* context, const SM4Instruction& instruction) {
    const SM4Operand& operand = instruction.dst[0];
    // Depth and coverage have no register index, so they must be dealt with before the index is
    // read below. They are also written directly, without a shadow.
    if (operand.type == SM4_OPERAND_OUTPUT_DEPTH) {
        context->depthOutput = VMGIEmit_DepthOutput(context->program);
        return;
    }
    if (operand.type == SM4_OPERAND_OUTPUT_COVERAGE) {
        context->coverageOutput = VMGIEmit_CoverageMaskOutput(context->program);
        return;
    }
    const uint32_t reg = operand.index[0].value;
    // An output without a system value is a colour target in a pixel program and a generic
    // register in the others.
    Meaning meaning = {
        context->kind == VMGI_PROGRAM_PIXEL ? VMGI_SEMANTIC_COLOR : VMGI_SEMANTIC_GENERIC, reg};
    if (instruction.opcode != SM4_OP_DCL_OUTPUT) {
        meaning = SystemValueMeaning(*context, instruction.systemValue, reg);
    }
    // The output is only collected. DeclareOutputs needs the whole list to know how many shadows
    // to allocate and which registers are declared more than once.
    context->outputDecls.push_back({meaning.semantic, meaning.index, reg, operand.mask});
}

void DeclareIndexRange(SM4TransContext* context, const SM4Instruction& instruction) {
    const SM4Operand& operand = instruction.dst[0];
    const VMGIRegFile file = ShaderTransSM4_OperandFile(operand.type);
    // With one index it is the first register of the range. With two, the first is the number of
    // vertices and the second the first register. The control field holds the length in both
    // cases.
    if (operand.indexDim == 1) {
        VMGIEmit_DeclareIndexRange(context->program, file, operand.mask, operand.index[0].value,
                                   instruction.control);
    } else {
        VMGIEmit_DeclareIndexRange2D(context->program, file, operand.mask, operand.index[0].value,
                                     operand.index[1].value, instruction.control);
    }
}

void DeclareResource(SM4TransContext* context, const SM4Instruction& instruction) {
    const uint32_t reg = instruction.src[0].index[0].value;
    VMGIResourceInfo info;
    info.dimension = ResourceDimension(instruction.control);
    // The return type is converted for each component, as they may differ.
    std::transform(instruction.returnType.begin(), instruction.returnType.end(),
                   info.returnType.begin(), ReturnType);
    info.sampleCount = static_cast<uint8_t>(instruction.size);
    VMGIEmit_DeclareResource(context->program, reg, info);
    // Kept as the guest's number, not as the converted one in info.
    context->resourceDims[reg] = static_cast<uint8_t>(instruction.control);
}

// Opcodes that declare nothing fall through to the default, so the caller can pass every
// instruction of a stretch.
void Declaration(SM4TransContext* context, const SM4Instruction& instruction) {
    constexpr uint32_t kComparisonMode = 1;
    VMGIProgram* program = context->program;
    const uint32_t control = instruction.control;
    switch (instruction.opcode) {
        case SM4_OP_DCL_RESOURCE:
            DeclareResource(context, instruction);
            break;
        case SM4_OP_DCL_CONSTANT_BUFFER: {
            // Compilers leave the size away where the index isn't known to them.
            const uint32_t vectors = instruction.src[0].index[1].value;
            // A size of 12 stays 12, while 0 and 5000 both become 4096. Too large a size costs
            // space, but too small a one would cut off vectors the shader may index.
            VMGIEmit_DeclareConstantBuffer(program, instruction.src[0].index[0].value,
                                           vectors == 0 || vectors > kMaxConstantBufferVectors
                                               ? kMaxConstantBufferVectors
                                               : vectors);
            break;
        }
        case SM4_OP_DCL_SAMPLER:
            VMGIEmit_DeclareSampler(program, instruction.src[0].index[0].value,
                                    control == kComparisonMode);
            break;
        case SM4_OP_DCL_INDEX_RANGE:
            DeclareIndexRange(context, instruction);
            break;
        case SM4_OP_DCL_GS_OUTPUT_PRIMITIVE_TOPOLOGY:
            VMGIEmit_SetGSOutputTopology(program, OutputTopology(control));
            break;
        case SM4_OP_DCL_GS_INPUT_PRIMITIVE:
            VMGIEmit_SetGSInputPrimitive(program, InputPrimitive(control));
            break;
        case SM4_OP_DCL_MAX_OUTPUT_VERTEX_COUNT:
            VMGIEmit_SetGSMaxOutputVertices(program, control);
            break;
        case SM4_OP_DCL_INPUT:
        case SM4_OP_DCL_INPUT_SGV:
        case SM4_OP_DCL_INPUT_SIV:
            DeclareInput(context, instruction);
            break;
        case SM4_OP_DCL_INPUT_PS:
        case SM4_OP_DCL_INPUT_PS_SGV:
        case SM4_OP_DCL_INPUT_PS_SIV:
            DeclarePixelInput(context, instruction);
            break;
        case SM4_OP_DCL_OUTPUT:
        case SM4_OP_DCL_OUTPUT_SGV:
        case SM4_OP_DCL_OUTPUT_SIV:
            DeclareOutput(context, instruction);
            break;
        case SM4_OP_DCL_TEMPS:
            // An empty declaration allocates nothing and leaves tempBase as it was.
            if (control != 0) {
                context->tempBase = VMGIEmit_AllocTemps(program, control);
            }
            break;
        case SM4_OP_DCL_INDEXABLE_TEMP:
            // The number of components becomes a write mask from x on: 3 gives 7, which is xyz,
            // and 4 gives 15.
            VMGIEmit_DeclareIndexableTemp(program, control, instruction.size,
                                          static_cast<uint8_t>((1u << instruction.components) - 1));
            break;
        case SM4_OP_DCL_INPUT_CONTROL_POINT_COUNT:
            VMGIEmit_SetInputControlPointCount(program, control);
            break;
        case SM4_OP_DCL_OUTPUT_CONTROL_POINT_COUNT:
            VMGIEmit_SetOutputControlPointCount(program, control);
            break;
        case SM4_OP_DCL_TESS_DOMAIN:
            VMGIEmit_SetTessDomain(program, TessValue(control, 3));
            break;
        case SM4_OP_DCL_TESS_PARTITIONING:
            VMGIEmit_SetTessPartitioning(program, TessValue(control, 4));
            break;
        case SM4_OP_DCL_TESS_OUTPUT_PRIMITIVE:
            VMGIEmit_SetTessOutputPrimitive(program, TessValue(control, 4));
            break;
        case SM4_OP_DCL_HS_MAX_TESSFACTOR:
            // The field holds the bits of a float, so they are reinterpreted and not converted:
            // 0x42800000 is 64.0.
            VMGIEmit_SetMaxTessFactor(program, std::bit_cast<float>(control));
            break;
        case SM4_OP_DCL_HS_FORK_PHASE_INSTANCE_COUNT:
            VMGIEmit_SetForkInstanceCount(program, control);
            break;
        default:
            break;
    }
}

// ---- Outputs ----

VMGIEmitOperand Shadow(const SM4TransContext& context, uint32_t reg) {
    // Shadows lie in one block in the order of the registers: with a base of 10, output 2 is
    // temporary 12. The base is valid only once DeclareOutputs has allocated the block.
    return VMGI_Register(VMGI_FILE_TEMP, context.shadowBase + reg);
}

// Each component of a clip or cull distance is an output of its own.
void DeclareClipOutputs(SM4TransContext* context, const SM4OutputDecl& decl) {
    // The outputs are numbered through over all registers, clip and cull alike: a register with
    // xyzw and another with x give 0 to 3 and 4.
    for (unsigned component = 0; component < 4; component++) {
        if ((decl.mask >> component & 1) == 0) {
            continue;
        }
        // Checked before each component, so the list never grows beyond the limit. The failure
        // ends the translation at the next instruction.
        if (context->clipOutputs.size() == SM4_MAX_CLIP_OUTPUTS) {
            VMGIEmit_Fail(context->program);
            return;
        }
        const VMGIEmitOperand output =
            VMGIEmit_DeclareOutput(context->program, decl.semantic,
                                   static_cast<uint32_t>(context->clipOutputs.size()), VMGI_MASK_X);
        // A swizzle has two bits for each component, so multiplying by 0x55 repeats one component
        // four times: z is 2, and 2 * 0x55 is 0xAA, zzzz. The scalar output can then read any
        // component of the shadow through its x.
        context->clipOutputs.push_back(
            {VMGI_Masked(output, VMGI_MASK_X),
             VMGI_Swizzled(Shadow(*context, decl.reg), static_cast<uint8_t>(component * 0x55))});
    }
}

void DeclareOutputs(SM4TransContext* context) {
    if (context->outputDecls.empty()) {
        return;
    }
    VMGIProgram* program = context->program;
    const bool shadowed = !context->options.directOutputs;
    // Here the shader's writes go straight to the outputs, so there are no shadows and nothing to
    // copy. The lists of copies stay empty.
    if (!shadowed) {
        for (const SM4OutputDecl& decl : context->outputDecls) {
            VMGIEmit_DeclareOutputAt(program, decl.semantic, decl.semanticIndex, decl.reg,
                                     decl.mask);
        }
        return;
    }

    // The block must reach the highest register, gaps included: outputs 0 and 3 need four shadows.
    for (const SM4OutputDecl& decl : context->outputDecls) {
        context->shadowCount = std::max(context->shadowCount, decl.reg + 1);
    }
    context->shadowBase = VMGIEmit_AllocTemps(program, context->shadowCount);
    for (const SM4OutputDecl& decl : context->outputDecls) {
        VMGIEmitOperand output;
        if (!IsClipOrCull(decl.semantic)) {
            output = VMGIEmit_DeclareOutputAt(program, decl.semantic, decl.semanticIndex, decl.reg,
                                              decl.mask);
        } else if (context->kind == VMGI_PROGRAM_VERTEX || context->kind == VMGI_PROGRAM_GEOMETRY) {
            output = VMGIEmit_DeclareOutputAt(program, VMGI_SEMANTIC_GENERIC, decl.reg, decl.reg,
                                              decl.mask);
        } else {
            continue;
        }
        // A register may have a system value in some components and more in the others.
        SM4OutputCopy& copy = context->outputs[output.index0];
        // The copies are merged by register. If x was declared first and yzw now, the mask becomes
        // 1 | 14 = 15 and one move copies all four. Without the old mask the first declaration's
        // components would never be written.
        const uint8_t others = copy.dst.file == VMGI_FILE_NULL ? 0 : copy.dst.writeMask;
        copy = {VMGI_Masked(output, decl.mask | others), Shadow(*context, decl.reg)};
    }
    // A second pass, since these are lists of scalars of their own and don't take part in the
    // merging above.
    for (const SM4OutputDecl& decl : context->outputDecls) {
        if (IsClipOrCull(decl.semantic)) {
            DeclareClipOutputs(context, decl);
        }
    }
}

// Whether an epilogue also writes the scalar clip and cull outputs.
enum class Distances { Without, With };

void EmitOutputEpilogue(SM4TransContext* context, Distances distances) {
    for (const SM4OutputCopy& copy : context->outputs) {
        // The array has a slot for each register. Those that weren't declared have a null
        // destination and are skipped.
        if (copy.dst.file != VMGI_FILE_NULL) {
            VMGIEmit_Instruction(context->program, VMGI_OP_MOV, {copy.dst}, {copy.src});
        }
    }
    if (distances == Distances::With) {
        for (const SM4OutputCopy& copy : context->clipOutputs) {
            VMGIEmit_Instruction(context->program, VMGI_OP_MOV, {copy.dst}, {copy.src});
        }
    }
}

// At a return, or at the end. A geometry program has nothing to copy there.
void EmitFinalEpilogue(SM4TransContext* context) {
    if (!context->options.directOutputs && context->kind != VMGI_PROGRAM_GEOMETRY) {
        // The scalar distances matter where vertices may go on to the rasterizer. Hull and pixel
        // programs copy their registers only.
        const bool rasterized =
            context->kind == VMGI_PROGRAM_VERTEX || context->kind == VMGI_PROGRAM_DOMAIN;
        EmitOutputEpilogue(context, rasterized ? Distances::With : Distances::Without);
    }
}

// The renderer's face value is negative for back faces. The guest wants a truth value.
void ConvertFrontFace(SM4TransContext* context) {
    // A mask of 0 means that no face input was declared, because a declared one has at least one
    // component.
    if (context->options.booleanFrontFace || context->frontFaceMask == 0) {
        return;
    }
    VMGIProgram* program = context->program;
    VMGIEmitOperand& input = context->inputs[context->frontFaceReg];
    const VMGIEmitOperand face = VMGIEmit_AllocTemp(program);
    // An input register can't be written, so the value is converted in a temporary. The results
    // are the integers 0 and -1, since truth in these shader models is a word with all bits set.
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {face}, {input});
    VMGIEmit_Instruction(program, VMGI_OP_CMP, {VMGI_Masked(face, context->frontFaceMask)},
                         {face, VMGIEmit_ImmInt(program, {0}), VMGIEmit_ImmInt(program, {-1})});
    // input is a reference into the context, so from here on reads of this register find the
    // temporary.
    input = face;
}

// ---- Instructions ----

bool IsTranslated(SM4Opcode opcode) {
    // Declarations have been dealt with in the first walk and phase markers by TranslatePhases.
    // They must not reach the emitter, and neither must custom data, empty instructions and the
    // opcodes from SM4_OP_EVAL_SNAPPED on.
    const bool declares = (opcode >= SM4_OP_DCL_RESOURCE && opcode <= SM4_OP_DCL_GLOBAL_FLAGS) ||
                          (opcode >= SM4_OP_DCL_STREAM && opcode <= SM4_OP_DCL_RESOURCE_STRUCTURED);
    const bool marksPhase = opcode >= SM4_OP_RESERVED1 && opcode <= SM4_OP_HS_JOIN_PHASE;
    return !declares && !marksPhase && opcode != SM4_OP_CUSTOMDATA && opcode != SM4_OP_NOP &&
           opcode < SM4_OP_EVAL_SNAPPED;
}

void Instruction(SM4TransContext* context, const SM4Instruction& instruction) {
    if (!IsTranslated(instruction.opcode)) {
        return;
    }
    switch (instruction.opcode) {
        case SM4_OP_EMIT:
        case SM4_OP_EMITTHENCUT:
        case SM4_OP_EMIT_STREAM:
        case SM4_OP_EMITTHENCUT_STREAM:
            // The emitted vertex takes what the real outputs hold, so the copies must come before
            // the instruction. The shadows aren't changed by it and serve the next vertex too.
            if (!context->options.directOutputs) {
                EmitOutputEpilogue(context, Distances::With);
            }
            break;
        case SM4_OP_RET:
        case SM4_OP_RETC:
            // A return in a subroutine only goes back to its caller, so nothing is copied there.
            // For a conditional return the copies run whether it is taken or not; that does no
            // harm, as the shadows stay and a later epilogue copies them again.
            if (!context->inSubroutine) {
                EmitFinalEpilogue(context);
                context->epilogueDone = true;
            }
            break;
        // A label isn't code that runs, so it leaves epilogueDone alone.
        case SM4_OP_LABEL:
            break;
        default:
            // Code after a return may write outputs again or be reached by another path, for
            // example after the end of a branch. Clearing the flag makes the end of the program
            // copy once more.
            if (!context->inSubroutine) {
                context->epilogueDone = false;
            }
            break;
    }
    ShaderTransSM4_EmitInstruction(context, instruction);
}

// A whole program, or a phase of a hull program, which declares its registers for itself.
void TranslateStretch(const SM4Shader& shader, std::span<const SM4Instruction> instructions,
                      const ShaderTransSM4Options& options, VMGIProgram* program) {
    // A fresh context for each stretch, so registers of one hull phase can't leak into the next.
    // Its empty state counts: a front face mask of 0 and null copies mean that nothing was
    // declared.
    SM4TransContext context{};
    context.program = program;
    context.kind = shader.kind;
    context.options = options;
    for (const SM4Instruction& instruction : instructions) {
        Declaration(&context, instruction);
    }
    // Both need the complete declarations, and both come before the first instruction: the shadows
    // must exist when it is emitted, and the face must be converted before it is read.
    DeclareOutputs(&context);
    ConvertFrontFace(&context);
    for (const SM4Instruction& instruction : instructions) {
        // After a failure the rest is left out. The program is then unfinished and mustn't be
        // used.
        if (program->failed) {
            return;
        }
        Instruction(&context, instruction);
    }
    // If the stretch ends in a subroutine, that is closed here and the main part has had its
    // epilogue at its return. Otherwise the copies are added if the last instruction wasn't a
    // return that made them.
    if (context.inSubroutine) {
        VMGIEmit_Instruction(program, VMGI_OP_ENDSUB, {}, {});
    } else if (!context.epilogueDone) {
        EmitFinalEpilogue(&context);
    }
    // Must come last, when all labels of the stretch have been passed, as a call may name one that
    // comes after it.
    ShaderTransSM4_ResolveCalls(&context);
}

// The four markers have opcodes that follow each other, and TranslatePhases counts on that too.
bool BeginsPhase(const SM4Instruction& instruction) {
    return instruction.opcode >= SM4_OP_HS_DECLS && instruction.opcode <= SM4_OP_HS_JOIN_PHASE;
}

void TranslatePhases(const SM4Shader& shader, const ShaderTransSM4Options& options,
                     VMGIProgram* program) {
    static constexpr VMGIPhase phases[] = {VMGI_PHASE_DECLARATIONS, VMGI_PHASE_CONTROL_POINT,
                                           VMGI_PHASE_FORK, VMGI_PHASE_JOIN};
    std::span<const SM4Instruction> rest = shader.instructions;
    // Each round translates what comes before the next marker. The first stretch may be empty, and
    // the last one runs to the end of the list.
    while (true) {
        const auto marker = std::find_if(rest.begin(), rest.end(), BeginsPhase);
        const auto length = static_cast<size_t>(marker - rest.begin());
        TranslateStretch(shader, rest.first(length), options, program);
        if (marker == rest.end()) {
            return;
        }
        // The marker's distance from the first one picks the phase: 2 further on is the fork
        // phase. It begins only after the stretch before it is finished, so that one's epilogue
        // still belongs to its own phase.
        VMGIEmit_BeginPhase(program, phases[marker->opcode - SM4_OP_HS_DECLS]);
        // The marker itself is skipped as well. If 3 instructions came before it, 4 are dropped.
        // Otherwise the same marker would be found again for ever.
        rest = rest.subspan(length + 1);
    }
}

}  // namespace

// Labels and null operands name no register, so they have the null file. Types without a
// counterpart get a file of their own for that, so a caller can tell them from null.
VMGIRegFile ShaderTransSM4_OperandFile(SM4OperandType type) {
    switch (type) {
        case SM4_OPERAND_TEMP:
            return VMGI_FILE_TEMP;
        case SM4_OPERAND_INPUT:
            return VMGI_FILE_INPUT;
        case SM4_OPERAND_OUTPUT:
            return VMGI_FILE_OUTPUT;
        case SM4_OPERAND_INDEXABLE_TEMP:
            return VMGI_FILE_INDEXABLE_TEMP;
        case SM4_OPERAND_SAMPLER:
            return VMGI_FILE_SAMPLER;
        case SM4_OPERAND_RESOURCE:
            return VMGI_FILE_RESOURCE;
        case SM4_OPERAND_CONSTANT_BUFFER:
            return VMGI_FILE_CONSTANT_BUFFER;
        case SM4_OPERAND_IMMEDIATE_CONSTANT_BUFFER:
            return VMGI_FILE_IMMEDIATE_CB;
        case SM4_OPERAND_OUTPUT_DEPTH:
            return VMGI_FILE_DEPTH_OUTPUT;
        case SM4_OPERAND_LABEL:
        case SM4_OPERAND_NULL:
            return VMGI_FILE_NULL;
        case SM4_OPERAND_RASTERIZER:
            return VMGI_FILE_RASTERIZER;
        case SM4_OPERAND_OUTPUT_COVERAGE:
            return VMGI_FILE_COVERAGE_OUTPUT;
        case SM4_OPERAND_STREAM:
            return VMGI_FILE_STREAM;
        case SM4_OPERAND_INPUT_CONTROL_POINT:
            return VMGI_FILE_INPUT_CONTROL_POINT;
        case SM4_OPERAND_INPUT_PATCH_CONSTANT:
            return VMGI_FILE_PATCH_CONSTANT;
        case SM4_OPERAND_UAV:
            return VMGI_FILE_UAV;
        case SM4_OPERAND_GS_INSTANCE_ID:
            return VMGI_FILE_GS_INSTANCE_ID;
        default:
            return VMGI_FILE_UNSUPPORTED;
    }
}

void ShaderTransSM4_Translate(const SM4Shader& shader, const ShaderTransSM4Options& options,
                              VMGIProgram* program) {
    // Set once for the whole program, before any stretch, since the phases of a hull program share
    // these constants.
    if (!shader.constants.empty()) {
        VMGIEmit_SetImmediateConstantBuffer(program, shader.constants);
    }
    if (shader.kind == VMGI_PROGRAM_HULL) {
        TranslatePhases(shader, options, program);
    } else {
        TranslateStretch(shader, shader.instructions, options, program);
    }
    // The end belongs to the program and not to a stretch, so a hull program gets one after its
    // last phase and not one for each.
    VMGIEmit_Instruction(program, VMGI_OP_END, {}, {});
}
