/*
 * Turns an intermediate program into the rasterizer's instructions, in one pass over its items
 * after an analysis has found the highest registers. Declarations fill tables from the program's
 * register numbers to the builder's registers, and instructions look their operands up there, so a
 * register must be declared before it is used. Outputs wait until the first instruction, when the
 * number of clip distances is known. Instructions with a direct counterpart go through a table,
 * and the others are spelled out with temporaries. A failure is remembered and ends the pass, and
 * calls get their targets at the very end.
 */
#include "mks/renderers/software/st/stTranslate.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <vector>

#include "mks/lib/vmgi/vmgiReader.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"

namespace {

// The rasterizer's opcodes that are used beside the table of direct counterparts.
enum Opcode : uint32_t {
    OP_MOV = 1,
    OP_RCP = 3,
    OP_RSQ = 4,
    OP_MAX = 13,
    OP_SQRT = 20,
    OP_EX2 = 28,
    OP_LG2 = 29,
    OP_COS = 36,
    OP_DISCARD = 39,
    OP_SIN = 48,
    OP_CALL = 63,
    OP_RET = 64,
    OP_BRK = 73,
    OP_UIF = 75,
    OP_ELSE = 77,
    OP_ENDIF = 78,
    OP_CONT = 96,
    OP_EMIT = 97,
    OP_ENDPRIM = 98,
    OP_BGNLOOP = 99,
    OP_ENDLOOP = 101,
    OP_FSGE = 109,
    OP_F2I = 119,
    OP_ISLT = 126,
    OP_F2U = 127,
    OP_UADD = 129,
    OP_UDIV = 130,
    OP_UMOD = 134,
    OP_UMUL = 135,
    OP_USEQ = 136,
    OP_LOAD = 146,
    OP_UCMP = 158,
    OP_IMUL_HI = 180,
    OP_UMUL_HI = 181,
};

// A row's opcode must not be 0, since the table built from these rows uses 0 for an instruction
// without a counterpart.
struct DirectOpcode {
    VMGIOpcode vmgi;
    uint8_t opcode;
};
constexpr DirectOpcode kDirectOpcodes[] = {
    {VMGI_OP_MOV, 1},        {VMGI_OP_EXP, 5},           {VMGI_OP_LOG, 6},
    {VMGI_OP_MUL, 7},        {VMGI_OP_ADD, 8},           {VMGI_OP_DP3, 9},
    {VMGI_OP_DP4, 10},       {VMGI_OP_DST, 11},          {VMGI_OP_MIN, 12},
    {VMGI_OP_MAX, 13},       {VMGI_OP_SLT, 14},          {VMGI_OP_SGE, 15},
    {VMGI_OP_MAD, 16},       {VMGI_OP_LRP, 18},          {VMGI_OP_FRC, 24},
    {VMGI_OP_FLR, 26},       {VMGI_OP_ROUND, 27},        {VMGI_OP_POW, 30},
    {VMGI_OP_DDX, 37},       {VMGI_OP_DDY, 38},          {VMGI_OP_TEX, 52},
    {VMGI_OP_TXD, 53},       {VMGI_OP_TXP, 54},          {VMGI_OP_RET, 64},
    {VMGI_OP_SSG, 65},       {VMGI_OP_CMP, 66},          {VMGI_OP_TXB, 68},
    {VMGI_OP_DIV, 70},       {VMGI_OP_DP2, 71},          {VMGI_OP_TXL, 72},
    {VMGI_OP_BRK, 73},       {VMGI_OP_IF, 75},           {VMGI_OP_ELSE, 77},
    {VMGI_OP_ENDIF, 78},     {VMGI_OP_CEIL, 83},         {VMGI_OP_I2F, 84},
    {VMGI_OP_NOT, 85},       {VMGI_OP_TRUNC, 86},        {VMGI_OP_SHL, 87},
    {VMGI_OP_AND, 89},       {VMGI_OP_OR, 90},           {VMGI_OP_XOR, 92},
    {VMGI_OP_CONT, 96},      {VMGI_OP_BGNLOOP, 99},      {VMGI_OP_BGNSUB, 100},
    {VMGI_OP_ENDLOOP, 101},  {VMGI_OP_ENDSUB, 102},      {VMGI_OP_END, 117},
    {VMGI_OP_IDIV, 120},     {VMGI_OP_IMAX, 121},        {VMGI_OP_IMIN, 122},
    {VMGI_OP_INEG, 123},     {VMGI_OP_ISGE, 124},        {VMGI_OP_ISHR, 125},
    {VMGI_OP_ISLT, 126},     {VMGI_OP_U2F, 128},         {VMGI_OP_UADD, 129},
    {VMGI_OP_UMAD, 131},     {VMGI_OP_UMAX, 132},        {VMGI_OP_UMIN, 133},
    {VMGI_OP_USEQ, 136},     {VMGI_OP_USGE, 137},        {VMGI_OP_USHR, 138},
    {VMGI_OP_USLT, 139},     {VMGI_OP_USNE, 140},        {VMGI_OP_SWITCH, 141},
    {VMGI_OP_CASE, 142},     {VMGI_OP_DEFAULT, 143},     {VMGI_OP_ENDSWITCH, 144},
    {VMGI_OP_SAMPLE, 145},   {VMGI_OP_LOAD, 146},        {VMGI_OP_SAMPLE_B, 148},
    {VMGI_OP_SAMPLE_C, 149}, {VMGI_OP_SAMPLE_C_LZ, 150}, {VMGI_OP_SAMPLE_D, 151},
    {VMGI_OP_SAMPLE_L, 152}, {VMGI_OP_GATHER4, 153},     {VMGI_OP_RESINFO, 154},
    {VMGI_OP_UIF, 75},       {VMGI_OP_EQ, 108},          {VMGI_OP_GE, 109},
    {VMGI_OP_LT, 110},       {VMGI_OP_NE, 111},          {VMGI_OP_MOVC, 158},
    {VMGI_OP_LOD, 249}};

// By VMGIOpcode; 0 for none.
constexpr auto kDirectByOpcode = [] {
    // Whatever has no row stays 0, and EmitInstruction fails on it unless one of its own cases
    // handles it.
    std::array<uint8_t, VMGI_OPCODE_COUNT> table = {};
    for (const DirectOpcode& row : kDirectOpcodes) {
        table[row.vmgi] = row.opcode;
    }
    return table;
}();

enum Semantic : uint32_t {
    SEMANTIC_POSITION = 0,
    SEMANTIC_GENERIC = 5,
    SEMANTIC_PRIMITIVE_ID = 9,
    SEMANTIC_INSTANCE_ID = 10,
    SEMANTIC_DISTANCE = 13,  // clip distances, and cull distances after them
    SEMANTIC_COVERAGE = 25,
    SEMANTIC_VERTEX_ID = 27,
};

enum Property : uint32_t {
    PROPERTY_GS_INPUT = 0,
    PROPERTY_GS_OUTPUT = 1,
    PROPERTY_GS_MAX_VERTICES = 2,
    PROPERTY_USES_POSITION = 4,
    PROPERTY_NUM_CLIP = 15,
    PROPERTY_NUM_CULL = 16,
    PROPERTY_KNOWN_SHADER = 24,
};

constexpr uint32_t kUnknownTarget = 18;
// By VMGIResourceDimension.
constexpr std::array<uint8_t, 12> kTargets = {18, 1, 2, 3, 4, 7, 9, 10, 0, 14, 15, 16};
// Dimensions beyond the table count as unknown instead of failing the translation.
uint32_t Target(uint32_t dimension) {
    return dimension < kTargets.size() ? kTargets[dimension] : kUnknownTarget;
}

constexpr uint32_t kReturnFloat = 5;
// How many loops with a pass count may be open at once; BeginLoop fails on the fifth.
constexpr uint32_t kMaxLoops = 4;

struct SemanticName {
    uint32_t semantic;
    uint32_t index;
};
// Gives the rasterizer's name for a semantic, or nothing if it has none, which makes the callers
// fail.
std::optional<SemanticName> MapSemantic(VMGISemantic semantic, uint32_t index) {
    // By VMGISemantic up to INSTANCE_ID.
    static constexpr uint8_t kFirst[] = {0, 1, 3, 4, 5, 6, 7, 8, 9, 10, 12};
    if (semantic < std::size(kFirst)) {
        return SemanticName{kFirst[semantic], index};
    }
    switch (semantic) {
        case VMGI_SEMANTIC_VIEWPORT_INDEX:
            return SemanticName{21, index};
        case VMGI_SEMANTIC_VERTEX_ID:
            return SemanticName{SEMANTIC_VERTEX_ID, index};
        case VMGI_SEMANTIC_TARGET_INDEX:
            return SemanticName{22, index};
        case VMGI_SEMANTIC_CLIP_DISTANCE:
        // Both kinds share one semantic. Outputs don't get here with them, since
        // DeclareOutputRegister handles distances itself.
        case VMGI_SEMANTIC_CULL_DISTANCE:
            return SemanticName{SEMANTIC_DISTANCE, index};
        default:
            if (semantic <= VMGI_SEMANTIC_SAMPLE_INDEX) {
                // Generic ones out of the way of the texture coordinates.
                constexpr uint32_t kIndexesEach = 32;
                // Each such semantic gets 32 generic indexes of its own: number 13 with index 2
                // becomes 2 + 32 * 3 = 98.
                return SemanticName{SEMANTIC_GENERIC, index + kIndexesEach * (semantic - 10)};
            }
            return std::nullopt;
    }
}

// ---- Registers ----

SWPSrc ToSrc(const SWPDst& dst) {
    // Reads back a register that was declared as a destination. The write mask and saturation
    // don't carry over, so the source has all four components as they are stored.
    SWPSrc src;
    src.file = dst.file;
    src.swizzle = VMGI_SWIZZLE_XYZW;
    src.indirect = dst.indirect;
    src.indirect2D = dst.indirect2D;
    src.dimension = dst.dimension;
    src.addressFile = dst.addressFile;
    src.addressComponent = dst.addressComponent;
    src.addressFile2D = dst.addressFile2D;
    src.addressComponent2D = dst.addressComponent2D;
    src.index = dst.index;
    src.addressIndex = dst.addressIndex;
    src.index2D = dst.index2D;
    src.addressIndex2D = dst.addressIndex2D;
    src.arrayId = dst.arrayId;
    return src;
}

uint8_t Compose(uint8_t base, uint8_t swizzle) {
    VMGIEmitOperand operand;
    operand.swizzle = base;
    return VMGI_Swizzled(operand, swizzle).swizzle;
}
// Selects among what the source already selects and doesn't replace it, since an immediate can
// come back from the builder with a swizzle of its own.
SWPSrc Swizzled(SWPSrc src, uint8_t swizzle) {
    src.swizzle = Compose(src.swizzle, swizzle);
    return src;
}
SWPSrc Scalar(const SWPSrc& src, unsigned component) {
    return Swizzled(src, VMGI_Swizzle(component, component, component, component));
}
SWPDst Masked(SWPDst dst, uint8_t mask) {
    dst.writeMask = mask;
    return dst;
}

// ---- The translation ----

class Translator {
  public:
    // `info` and `result` are kept by reference and pointer and must outlive the translator. It
    // serves for one Run, as its tables are not reset.
    Translator(SWPBuilder* builder, SWPStage stage, const VMGIProgramInfo& info,
               st_vmgi_result* result)
        : builder_(builder), stage_(stage), info_(info), result_(result) {}

    bool Run(std::span<const uint32_t> tokens);

  private:
    // One per output register of the program. `dst` can be used only after DeclareOutputs.
    struct Output {
        SWPDst dst;
        uint32_t semantic = 0;
        uint32_t index = 0;
        // The components declared so far; 0 marks a register that the program left out.
        uint8_t mask = 0;
        bool isDistance = false;  // one component, whatever the program writes
    };
    struct Loop {
        SWPDst counter;     // x the passes to go, y the counter, z scratch
        SWPDst parameters;  // x passes, y first value, z step
        // False for a REP loop, which sets and steps no counter.
        bool hasCounter;
    };
    // A call that waits for its target: `label` is the place to patch in the rasterizer's program,
    // `target` the number of the subroutine's first instruction in the intermediate one.
    struct Call {
        uint32_t label;
        uint32_t target;
    };
    struct Subroutine {
        uint32_t number;  // of its first instruction, in the intermediate program
        uint32_t start;
    };

    // Doesn't unwind: callers go on with what they have, and Run stops before the next item.
    bool Fail() {
        failed_ = true;
        return false;
    }

    // Declarations.
    void DeclareVertexInputs();
    void Declare(const VMGIDeclaration& declaration);
    void DeclareInput(const VMGIDeclaration& declaration, uint32_t reg);
    void DeclareOutputRegister(const VMGIDeclaration& declaration, uint32_t reg);
    void SetDistance(uint32_t reg, uint32_t slot);
    void DeclareOutputs();
    void Immediate(const VMGIImmediateBlock& block);
    void SetProperty(const VMGIProperty& property);

    // Operands.
    SWPDst Temporary() { return swPlugin->DeclareTemporary(builder_); }
    // A temporary for the current instruction only; Instruction gives it back. One that must live
    // on, as for loops or inputs, comes from Temporary itself.
    SWPDst Scratch() {
        scratch_.push_back(Temporary());
        return scratch_.back();
    }
    SWPSrc Uint(uint32_t value) { return swPlugin->DeclareImmediateUint(builder_, &value, 1); }
    SWPSrc Int(int32_t value) { return swPlugin->DeclareImmediateInt(builder_, &value, 1); }
    SWPSrc Float(float value) { return swPlugin->DeclareImmediateFloat(builder_, &value, 1); }
    // A register number past the table fails the translation and yields an empty operand, so
    // callers can go on without a test of their own.
    template <typename T>
    T Entry(const std::vector<T>& table, uint32_t index) {
        if (index >= table.size()) {
            failed_ = true;
            return {};
        }
        return table[index];
    }
    SWPSrc Address(const VMGIAddress& address);
    SWPSrc Base(const VMGIEmitOperand& operand);
    SWPSrc Source(const VMGIEmitOperand& operand);
    SWPDst Destination(const VMGIEmitOperand& operand);
    bool IsDistance(const VMGIEmitOperand& operand) const {
        return operand.file == VMGI_FILE_OUTPUT && operand.index0 < outputs_.size() &&
               outputs_[operand.index0].isDistance;
    }

    // Instructions.
    void Emit(uint32_t opcode, std::initializer_list<SWPDst> dst,
              std::initializer_list<SWPSrc> src) {
        // Nothing is left to write, as when a program writes components that its output doesn't
        // declare. Null destinations go through.
        if (dst.size() && dst.begin()->file != SWP_FILE_NULL && dst.begin()->writeMask == 0) {
            return;
        }
        swPlugin->EmitInstructionFull(builder_, opcode, dst.begin(), dst.size(), src.begin(),
                                      src.size(), 0);
    }
    uint32_t EmitWithLabel(uint32_t opcode, std::initializer_list<SWPSrc> src);
    void PerComponent(uint32_t opcode, const SWPDst& dst, const SWPSrc& src);
    void Texture(uint32_t opcode, const VMGIInstruction& instruction);
    void BeginLoop(const SWPSrc& parameters, bool hasCounter);
    void EndLoop();
    SWPSrc LoopCounter();
    void CallSubroutine(const VMGIInstruction& instruction);
    void Instruction(const VMGIInstruction& instruction);
    void EmitInstruction(const VMGIInstruction& instruction);

    SWPBuilder* const builder_;
    const SWPStage stage_;
    const VMGIProgramInfo& info_;
    st_vmgi_result* const result_;
    bool failed_ = false;

    // By the program's register number, and for immediates by the number of the block.
    std::vector<SWPSrc> floats_, ints_, bools_, states_, immediates_, inputs_;
    std::vector<uint8_t> inputMasks_;  // components that pixel inputs have
    std::vector<SWPDst> temps_, arrays_;
    std::vector<Output> outputs_;
    // Registers held back until DeclareOutputs, in the order of their declarations.
    std::vector<uint32_t> cullOutputs_;
    // Also the slot of the next clip distance while declarations are read.
    uint32_t numClip_ = 0;
    SWPSrc immediateBuffer_, primitiveId_;
    SWPDst depthOutput_, coverageOutput_;

    // Whether the program declares a loop counter at all; only then must calls hand it over.
    bool hasLoopCounter_ = false;
    bool isLoopCounterValid_ = false;
    std::optional<SWPDst> loopCounter_;
    std::vector<Loop> loops_;
    std::vector<Call> calls_;
    std::vector<Subroutine> subroutines_;

    // Of the current instruction.
    std::vector<SWPDst> scratch_;
    // The operands of the instruction in the rasterizer's form. Instruction fills them, and may
    // swap them for temporaries before EmitInstruction reads them.
    std::array<SWPDst, 2> dst_;
    std::array<SWPSrc, 5> src_;
};

template <typename T>
T& Slot(std::vector<T>* table, uint32_t index) {
    // Grows the table as needed, so registers may be declared in any order. A reference from here
    // is good only until the same table grows again.
    if (index >= table->size()) {
        table->resize(index + 1);
    }
    return (*table)[index];
}

// ---- Declarations ----

// Vertex inputs are numbered without gaps.
void Translator::DeclareVertexInputs() {
    // Registers with one of the three semantics tested below don't count by themselves. If 0 and 3
    // are ordinary inputs and 4 is the vertex ID, `count` becomes 4 and inputs 0 to 3 are
    // declared, 1 and 2 included.
    uint32_t count = 0;
    for (int32_t reg = 0; reg <= info_.highestRegister[VMGI_FILE_INPUT]; reg++) {
        const uint8_t semantic = info_.inputSemantic[reg];
        if (semantic != VMGI_SEMANTIC_POSITION && semantic != VMGI_SEMANTIC_INSTANCE_ID &&
            semantic != VMGI_SEMANTIC_VERTEX_ID) {
            count = reg + 1;
        }
    }
    for (uint32_t i = 0; i < count; i++) {
        swPlugin->DeclareVertexInput(builder_, i);
    }
}

void Translator::DeclareInput(const VMGIDeclaration& declaration, uint32_t reg) {
    // By VMGIInterpolation: how, and where in the pixel.
    static constexpr uint8_t kInterpolation[][2] = {{0, 0}, {1, 0}, {2, 0}, {3, 0},
                                                    {1, 1}, {1, 0}, {2, 1}, {2, 0}};
    // Without a semantic the name is 0, 0; only a semantic that can't be mapped leaves it empty.
    const std::optional<SemanticName> name =
        declaration.hasSemantic ? MapSemantic(declaration.semantic, declaration.semanticIndex)
                                : SemanticName{0, 0};
    if (!name || declaration.interpolation >= std::size(kInterpolation)) {
        Fail();
        return;
    }
    // Two references into two different tables, so that the growth of the second leaves the first
    // one valid.
    SWPSrc& input = Slot(&inputs_, reg);
    uint8_t& known = Slot(&inputMasks_, reg);
    // What earlier declarations of this register have produced, kept before `input` is
    // overwritten.
    const SWPSrc first = input;
    if (stage_ == SWP_GEOMETRY) {
        // The vertex isn't chosen here: Base adds it to each operand as a second index.
        input = swPlugin->DeclareGeometryInput(builder_, name->semantic, name->index, 0, 1);
    } else if (stage_ == SWP_VERTEX) {
        // These values don't come from a vertex buffer, so they are system values and take no
        // input number.
        const bool isSystemValue =
            name->semantic == SEMANTIC_INSTANCE_ID || name->semantic == SEMANTIC_VERTEX_ID;
        input = isSystemValue ? swPlugin->DeclareSystemValue(builder_, name->semantic, name->index)
                              : swPlugin->DeclareVertexInput(builder_, reg);
    } else {
        const auto [interpolation, location] = kInterpolation[declaration.interpolation];
        input = swPlugin->DeclarePixelInput(builder_, name->semantic, name->index, interpolation, 0,
                                            location, 0, 1);
        if (name->semantic == SEMANTIC_POSITION && declaration.mask & VMGI_MASK_W) {
            // The rasterizer has 1 / w there.
            const SWPDst position = Temporary();
            // Emitted while declarations are still being read, so it runs ahead of the program's
            // own instructions, which then see the temporary in place of the input.
            Emit(OP_MOV, {Masked(position, VMGI_MASK_XYZ)}, {input});
            Emit(OP_RCP, {Masked(position, VMGI_MASK_W)}, {Scalar(input, 3)});
            input = ToSrc(position);
        }
        // If xy was declared first and z now, `known` is 3 and the declared mask 4: the temporary
        // takes xy from the earlier source and z from the new one. A third declaration finds this
        // temporary in `first`.
        if (known != 0) {  // others share the register, each with its components
            const SWPDst shared = Temporary();
            Emit(OP_MOV, {Masked(shared, known)}, {first});
            Emit(OP_MOV, {Masked(shared, declaration.mask)}, {input});
            input = ToSrc(shared);
        }
        known |= declaration.mask;
    }
}

// Distances are packed four to an output: slot 5 goes to index 1, component y, as 5 / 4 is 1 and 1
// << 5 % 4 is 2.
void Translator::SetDistance(uint32_t reg, uint32_t slot) {
    Output& output = Slot(&outputs_, reg);
    output.semantic = SEMANTIC_DISTANCE;
    output.index = slot / 4;
    output.mask = 1 << slot % 4;
    output.isDistance = true;
}

void Translator::DeclareOutputRegister(const VMGIDeclaration& declaration, uint32_t reg) {
    // Clip distances take their slots in the order of their declarations, one for each register.
    if (declaration.hasSemantic && declaration.semantic == VMGI_SEMANTIC_CLIP_DISTANCE) {
        SetDistance(reg, numClip_++);
        return;
    }
    // Cull distances come after the last clip distance, whose slot isn't known yet, so these only
    // wait in a list.
    if (declaration.hasSemantic && declaration.semantic == VMGI_SEMANTIC_CULL_DISTANCE) {
        cullOutputs_.push_back(reg);
        return;
    }
    const std::optional<SemanticName> name =
        declaration.hasSemantic ? MapSemantic(declaration.semantic, declaration.semanticIndex)
                                : SemanticName{0, 0};
    if (!name) {
        Fail();
        return;
    }
    Output& output = Slot(&outputs_, reg);
    output.semantic = name->semantic;
    output.index = name->index;
    // Several declarations may share a register, each adding its components; the semantic is that
    // of the last.
    output.mask |= declaration.mask;
    // Set for any stage here; st_shader_create keeps it only for vertex shaders.
    result_->writesPointSize |=
        declaration.hasSemantic && declaration.semantic == VMGI_SEMANTIC_POINT_SIZE;
}

void Translator::Declare(const VMGIDeclaration& declaration) {
    const st_vmgi_layout& layout = result_->layout;
    // Legacy constants of all four kinds are read from one buffer, each kind from its own base in
    // the layout. Run must therefore have set the layout before the first declaration.
    const auto constants = [&](std::vector<SWPSrc>* table, uint32_t base, uint32_t i) {
        Slot(table, i) = swPlugin->DeclareConstant(builder_, base + i);
    };
    switch (declaration.file) {
        // `dimension` is the number of the array and `last` its highest element, so a `last` of 7
        // makes an array of 8.
        case VMGI_FILE_INDEXABLE_TEMP:
            Slot(&arrays_, declaration.dimension) =
                swPlugin->DeclareTemporaryArray(builder_, declaration.last + 1, 0);
            return;
        // Only noted; LoopCounter makes the register when it is first read.
        case VMGI_FILE_LOOP_COUNTER:
            hasLoopCounter_ = true;
            return;
        // Needs no table: Base builds these operands straight from the buffer and register
        // numbers.
        case VMGI_FILE_CONSTANT_BUFFER:
            swPlugin->DeclareConstantRange(builder_, declaration.first, declaration.last,
                                           declaration.dimension);
            return;
        case VMGI_FILE_PRIMITIVE_ID:
            primitiveId_ = swPlugin->DeclareSystemValue(builder_, SEMANTIC_PRIMITIVE_ID, 0);
            return;
        // Only z of this output exists. Instruction moves the program's x there.
        case VMGI_FILE_DEPTH_OUTPUT:
            depthOutput_ =
                swPlugin->DeclareOutput(builder_, SEMANTIC_POSITION, 0, VMGI_MASK_Z, 0, 1);
            return;
        case VMGI_FILE_COVERAGE_OUTPUT:
            coverageOutput_ =
                swPlugin->DeclareOutput(builder_, SEMANTIC_COVERAGE, 0, VMGI_MASK_X, 0, 1);
            return;
        default:
            break;
    }
    // Both ends are included, and each register of the range is declared by itself.
    for (uint32_t i = declaration.first; i <= declaration.last; i++) {
        switch (declaration.file) {
            case VMGI_FILE_CONST:
                constants(&floats_, 0, i);
                break;
            case VMGI_FILE_BOOL_CONST:
                constants(&bools_, layout.BoolBase(), i);
                break;
            case VMGI_FILE_INT_CONST:
                constants(&ints_, layout.IntBase(), i);
                break;
            case VMGI_FILE_STATE_CONST:
                constants(&states_, layout.StateBase(), i);
                break;
            case VMGI_FILE_INPUT:
                DeclareInput(declaration, i);
                break;
            case VMGI_FILE_OUTPUT:
                DeclareOutputRegister(declaration, i);
                break;
            // Lives for the whole program, unlike the scratch registers of an instruction.
            case VMGI_FILE_TEMP:
                Slot(&temps_, i) = Temporary();
                break;
            case VMGI_FILE_SAMPLER:
                swPlugin->DeclareSampler(builder_, i);
                break;
            case VMGI_FILE_RESOURCE: {
                const VMGIResourceInfo& info = declaration.resource;
                swPlugin->DeclareSamplerView(builder_, i, Target(info.dimension),
                                             info.returnType[0], info.returnType[1],
                                             info.returnType[2], info.returnType[3]);
                break;
            }
            default:
                Fail();
                return;
        }
    }
}

// Runs once, ahead of the first instruction, as only then have all the distances been seen.
void Translator::DeclareOutputs() {
    if (numClip_) {
        swPlugin->SetProperty(builder_, PROPERTY_NUM_CLIP, numClip_);
    }
    if (!cullOutputs_.empty()) {
        swPlugin->SetProperty(builder_, PROPERTY_NUM_CULL, cullOutputs_.size());
        for (uint32_t i = 0; i < cullOutputs_.size(); i++) {
            // With 3 clip and 2 cull distances, the cull distances get slots 3 and 4: w of index
            // 0, and x of index 1.
            SetDistance(cullOutputs_[i], numClip_ + i);
        }
    }
    // A register that the program leaves out still takes its place.
    uint32_t fillerIndex = 255;
    // Goes by register number, so the outputs reach the builder in the program's own order.
    for (Output& output : outputs_) {
        if (output.mask) {
            output.dst =
                swPlugin->DeclareOutput(builder_, output.semantic, output.index, output.mask, 0, 1);
        } else {
            // Fillers count down from 255 so that no two have the same name.
            swPlugin->DeclareOutput(builder_, SEMANTIC_GENERIC, fillerIndex--, VMGI_MASK_XYZW, 0,
                                    1);
        }
    }
}

void Translator::Immediate(const VMGIImmediateBlock& block) {
    const uint32_t count = block.words.size();
    switch (block.kind) {
        case VMGI_LITERAL_CONSTANT_BUFFER:
            // One block for the whole buffer; Base adds the register number to its index.
            immediateBuffer_ = swPlugin->DeclareImmediateBlock(builder_, block.words.data(), count);
            return;
        case VMGI_LITERAL_INT:
            Slot(&immediates_, block.number) = swPlugin->DeclareImmediateInt(
                builder_, reinterpret_cast<const int32_t*>(block.words.data()), count);
            return;
        case VMGI_LITERAL_FLOAT:
        case VMGI_LITERAL_BOOL: {
            std::vector<float> values;
            for (uint32_t word : block.words) {
                // Float words keep their exact bits. A boolean becomes 1.0 or 0.0, whatever other
                // value the word has.
                values.push_back(block.kind == VMGI_LITERAL_FLOAT ? std::bit_cast<float>(word)
                                                                  : word != 0);
            }
            Slot(&immediates_, block.number) =
                swPlugin->DeclareImmediateFloat(builder_, values.data(), count);
            return;
        }
        default:
            Fail();
    }
}

void Translator::SetProperty(const VMGIProperty& property) {
    const auto set = [&](Property id) { swPlugin->SetProperty(builder_, id, property.values[0]); };
    switch (property.id) {
        case VMGI_PROPERTY_GS_INPUT_PRIMITIVE:
            return set(PROPERTY_GS_INPUT);
        case VMGI_PROPERTY_GS_OUTPUT_TOPOLOGY:
            return set(PROPERTY_GS_OUTPUT);
        case VMGI_PROPERTY_GS_MAX_OUTPUT_VERTICES:
            return set(PROPERTY_GS_MAX_VERTICES);
        case VMGI_PROPERTY_PIXEL_USES_POSITION:
            return set(PROPERTY_USES_POSITION);
        // Accepted and ignored; without this case the program would fail.
        case VMGI_PROPERTY_INDEX_RANGE:
            return;
        case VMGI_PROPERTY_KNOWN_SHADER:
            // Also handed back to the caller, which st_shader_create stores as the shader's
            // outputClass.
            result_->knownShader = property.values[0];
            return set(PROPERTY_KNOWN_SHADER);
        default:
            Fail();
    }
}

// ---- Operands ----

SWPSrc Translator::Address(const VMGIAddress& address) {
    // The address register goes through Base like any other operand, so every file that Base knows
    // can serve as one.
    VMGIEmitOperand operand = VMGI_Register(address.file, address.index0);
    operand.indexDim = address.indexDim;
    operand.index1 = address.index1;
    // All four places of the swizzle hold the same component, which lets callers take it from the
    // lowest two bits.
    return Scalar(Base(operand), address.component);
}

SWPSrc Translator::Base(const VMGIEmitOperand& operand) {
    // The register alone, with no modifier of the operand; Source adds those. It may emit a move
    // for the loop counter, so operands must be resolved before the instruction that uses them.
    SWPSrc src;
    // For the files below that only set numbers, so that they read all components in order.
    src.swizzle = VMGI_SWIZZLE_XYZW;
    switch (operand.file) {
        case VMGI_FILE_CONST:
            src = Entry(floats_, operand.index0);
            break;
        case VMGI_FILE_BOOL_CONST:
            src = Entry(bools_, operand.index0);
            break;
        case VMGI_FILE_INT_CONST:
            src = Entry(ints_, operand.index0);
            break;
        case VMGI_FILE_STATE_CONST:
            src = Entry(states_, operand.index0);
            break;
        case VMGI_FILE_IMMEDIATE:
            src = Entry(immediates_, operand.index0);
            break;
        case VMGI_FILE_TEMP:
            src = ToSrc(Entry(temps_, operand.index0));
            break;
        case VMGI_FILE_INPUT: {
            // With two indices the second is the vertex.
            src = Entry(inputs_, operand.index0);
            if (operand.indexDim == 2) {
                src.dimension = 1;
                src.index2D = operand.index1;
                if (operand.rel1.used) {
                    const SWPSrc vertex = Address(operand.rel1);
                    src.indirect2D = 1;
                    src.addressFile2D = vertex.file;
                    // Address repeats one component in the swizzle, so the lowest two bits name
                    // it.
                    src.addressComponent2D = vertex.swizzle & 3;
                    src.addressIndex2D = vertex.index;
                }
            }
            break;
        }
        case VMGI_FILE_OUTPUT:
            src = ToSrc(Entry(outputs_, operand.index0).dst);
            break;
        case VMGI_FILE_IMMEDIATE_CB:
            src = immediateBuffer_;
            src.index += operand.index0;
            break;
        case VMGI_FILE_INDEXABLE_TEMP:
            // The second index names the array, the first the element, which is added to the start
            // of the array.
            src = ToSrc(Entry(arrays_, operand.index1));
            src.index += operand.index0;
            break;
        case VMGI_FILE_CONSTANT_BUFFER:
            src.file = SWP_FILE_CONSTANT;
            src.index = operand.index0;
            // The buffer is the second dimension and the register the first.
            src.dimension = 1;
            src.index2D = operand.index1;
            break;
        case VMGI_FILE_SAMPLER:
        case VMGI_FILE_RESOURCE:
            src.file = operand.file == VMGI_FILE_SAMPLER ? SWP_FILE_SAMPLER : SWP_FILE_SAMPLER_VIEW;
            src.index = operand.index0;
            break;
        case VMGI_FILE_LOOP_COUNTER:
            src = LoopCounter();
            break;
        case VMGI_FILE_PRIMITIVE_ID:
            src = primitiveId_;
            break;
        case VMGI_FILE_NULL:
        case VMGI_FILE_RASTERIZER:
            break;
        default:
            Fail();
    }
    // The constant part of the index stays in src.index; the address register comes on top of it.
    if (operand.rel0.used) {
        const SWPSrc index = Address(operand.rel0);
        src.indirect = 1;
        src.addressFile = index.file;
        src.addressComponent = index.swizzle & 3;
        src.addressIndex = index.index;
    }
    return src;
}

SWPSrc Translator::Source(const VMGIEmitOperand& operand) {
    SWPSrc src = Swizzled(Base(operand), operand.swizzle);
    // The absolute value comes first and the sign after it: an operand with both modifiers reads
    // -|x|.
    if (operand.absolute) {
        src.absolute = 1;
        src.negate = 0;
    }
    if (operand.negate) {
        // Toggled, not set, so that it also holds for a base that is negated already.
        src.negate = !src.negate;
    }
    return src;
}

SWPDst Translator::Destination(const VMGIEmitOperand& operand) {
    SWPDst dst;
    uint8_t mask = operand.writeMask;
    switch (operand.file) {
        case VMGI_FILE_NULL:
            // Returned as it is, without a mask, saturation or address.
            return dst;
        case VMGI_FILE_OUTPUT: {
            const Output output = Entry(outputs_, operand.index0);
            dst = output.dst;
            // A distance is written in its own slot's component, whichever one the program names.
            // For other outputs the components that weren't declared drop out, which can leave a
            // mask of 0.
            mask = output.isDistance ? output.mask : mask & output.mask;
            break;
        }
        case VMGI_FILE_TEMP:
            dst = Entry(temps_, operand.index0);
            break;
        case VMGI_FILE_INDEXABLE_TEMP:
            dst = Entry(arrays_, operand.index1);
            dst.index += operand.index0;
            break;
        case VMGI_FILE_DEPTH_OUTPUT:
            dst = depthOutput_;
            break;
        case VMGI_FILE_COVERAGE_OUTPUT:
            dst = coverageOutput_;
            // This output was declared with x alone, so the program's mask doesn't matter.
            mask = VMGI_MASK_X;
            break;
        default:
            Fail();
    }
    dst.writeMask = mask;
    dst.saturate = operand.saturate;
    if (operand.rel0.used) {
        const SWPSrc index = Address(operand.rel0);
        dst.indirect = 1;
        dst.addressFile = index.file;
        dst.addressComponent = index.swizzle & 3;
        dst.addressIndex = index.index;
    }
    return dst;
}

// ---- Instructions ----

uint32_t Translator::EmitWithLabel(uint32_t opcode, std::initializer_list<SWPSrc> src) {
    // The parts must come in this order: instruction, label, sources. The size is fixed last, when
    // all of them are there. Only CallSubroutine uses the label returned; it patches it later.
    const SWPInstruction instruction =
        swPlugin->EmitInstruction(builder_, opcode, false, 0, 0, src.size());
    uint32_t label = 0;
    swPlugin->EmitLabel(builder_, instruction.extended, &label);
    for (const SWPSrc& source : src) {
        swPlugin->EmitSrc(builder_, source);
    }
    swPlugin->FixupInstructionSize(builder_, instruction.position);
    return label;
}

// For instructions that read one component, and write its result to all.
void Translator::PerComponent(uint32_t opcode, const SWPDst& dst, const SWPSrc& src) {
    // The opcode reads x and only x is written, so nothing can be overwritten before it is read.
    if (dst.writeMask == VMGI_MASK_X) {
        Emit(opcode, {dst}, {src});
        return;
    }
    // The destination may be the source. For r0.xy = 1 / r0.yx, writing x first would spoil what y
    // has yet to read.
    const SWPDst copy = Scratch();
    Emit(OP_MOV, {copy}, {src});
    for (unsigned component = 0; component < 4; component++) {
        if (dst.writeMask >> component & 1) {
            // One instruction per written component, each with its own component of the source: a
            // mask of xz gives two.
            Emit(opcode, {Masked(dst, 1 << component)}, {Scalar(ToSrc(copy), component)});
        }
    }
}

void Translator::Texture(uint32_t opcode, const VMGIInstruction& instruction) {
    SWPTexelOffset offset = {};
    const std::array<int8_t, 3>& texels = instruction.texelOffset;
    const bool hasOffset = texels != std::array<int8_t, 3>{};
    if (hasOffset) {
        const int32_t values[] = {texels[0], texels[1], texels[2]};
        const SWPSrc immediate = swPlugin->DeclareImmediateInt(builder_, values, 3);
        // The offsets are named by register and component, and the builder may place them anywhere
        // in an immediate, so the components are read from its swizzle, two bits each.
        offset.index = immediate.index;
        offset.file = immediate.file;
        offset.x = immediate.swizzle & 3;
        offset.y = immediate.swizzle >> 2 & 3;
        offset.z = immediate.swizzle >> 4 & 3;
    }
    // A swizzle of the sampler or the resource is one of the result.
    uint8_t swizzle = VMGI_SWIZZLE_XYZW;
    // Takes the swizzle off the sampler operand and keeps it for the move at the end.
    for (uint32_t i = 0; i < instruction.srcCount; i++) {
        if (src_[i].file == SWP_FILE_SAMPLER && src_[i].swizzle != VMGI_SWIZZLE_XYZW) {
            swizzle = src_[i].swizzle;
            src_[i].swizzle = VMGI_SWIZZLE_XYZW;
        }
    }
    const bool isSwizzled = swizzle != VMGI_SWIZZLE_XYZW;
    // The scratch register receives all components, as the swizzle may select some that the
    // destination's mask leaves out.
    const SWPDst target = isSwizzled ? Scratch() : dst_[0];
    swPlugin->EmitTextureInstruction(
        builder_, opcode, &target, instruction.dstCount,
        instruction.textureTarget ? Target(instruction.textureTarget) : kUnknownTarget,
        kReturnFloat, hasOffset ? &offset : nullptr, hasOffset, src_.data(), instruction.srcCount);
    if (isSwizzled) {
        // Mask and saturation of the real destination apply here, after the swizzle.
        Emit(OP_MOV, {dst_[0]}, {Swizzled(ToSrc(target), swizzle)});
    }
}

// Opens a loop with a number of passes. Parameters of (3, 0, 2) run the body three times with the
// counter at 0, 2 and 4. The passes are counted down in a temporary, since the rasterizer's loop
// ends only by a break.
void Translator::BeginLoop(const SWPSrc& parameters, bool hasCounter) {
    if (loops_.size() == kMaxLoops) {
        Fail();
        return;
    }
    const Loop loop = {Temporary(), Temporary(), hasCounter};
    loops_.push_back(loop);
    const SWPSrc passes = Scalar(ToSrc(loop.counter), 0);
    Emit(OP_MOV, {Masked(loop.parameters, VMGI_MASK_XYZ)}, {parameters});
    // Without a counter only x is set, and y is neither read nor stepped.
    Emit(OP_MOV, {Masked(loop.counter, hasCounter ? VMGI_MASK_XY : VMGI_MASK_X)},
         {ToSrc(loop.parameters)});
    EmitWithLabel(OP_BGNLOOP, {});
    // Tested ahead of the body, so 0 passes run nothing. The comparison is signed, and a negative
    // number does the same.
    Emit(OP_ISLT, {Masked(loop.counter, VMGI_MASK_Z)}, {Int(0), passes});
    EmitWithLabel(OP_UIF, {Scalar(ToSrc(loop.counter), 2)});
    Emit(OP_UADD, {Masked(loop.counter, VMGI_MASK_X)}, {passes, Int(-1)});
    EmitWithLabel(OP_ELSE, {});
    Emit(OP_BRK, {}, {});
    Emit(OP_ENDIF, {}, {});
    isLoopCounterValid_ = false;
}

void Translator::EndLoop() {
    if (loops_.empty()) {
        Fail();
        return;
    }
    // Copied before the entry is removed, as the registers are needed below.
    const Loop loop = loops_.back();
    loops_.pop_back();
    if (loop.hasCounter) {
        // The mask picks y, so the first source gives the counter's y; the step is spread from z
        // to meet it there.
        Emit(OP_UADD, {Masked(loop.counter, VMGI_MASK_Y)},
             {ToSrc(loop.counter), Scalar(ToSrc(loop.parameters), 2)});
    }
    EmitWithLabel(OP_ENDLOOP, {});
    isLoopCounterValid_ = false;
}

// A register of its own, as subroutines read it as well.
SWPSrc Translator::LoopCounter() {
    if (!loopCounter_) {
        loopCounter_ = Temporary();
    }
    // With no loop open, as in the body of a subroutine, nothing is copied: the register still
    // holds what the caller put there.
    if (!isLoopCounterValid_ && !loops_.empty()) {
        Emit(OP_MOV, {Masked(*loopCounter_, VMGI_MASK_X)},
             {Scalar(ToSrc(loops_.back().counter), 1)});
        isLoopCounterValid_ = true;
    }
    return ToSrc(*loopCounter_);
}

void Translator::CallSubroutine(const VMGIInstruction& instruction) {
    // The callee can't tell which loop it was called from, so the counter must be in the shared
    // register before the call.
    if (hasLoopCounter_) {
        LoopCounter();
    }
    const bool isConditional = instruction.opcode == VMGI_OP_CALLC;
    if (isConditional) {
        EmitWithLabel(OP_UIF, {src_[0]});
    }
    // The subroutine may come later in the program, so the label is only noted; Run fills in the
    // target when everything has been read.
    calls_.push_back({EmitWithLabel(OP_CALL, {}), instruction.label});
    if (isConditional) {
        Emit(OP_ENDIF, {}, {});
    }
    // The callee may have run loops that write the shared register, so the next use copies the
    // counter again.
    isLoopCounterValid_ = false;
}

// Cases that return are complete in themselves. Those that break go on to the table, where the
// instruction is emitted with its operands as they stand.
void Translator::EmitInstruction(const VMGIInstruction& instruction) {
    const SWPDst& dst = dst_[0];
    const SWPSrc& src = src_[0];
    // Puts the plain opcode inside an if block. Instruction has already made the source one that
    // holds when it isn't 0.
    const auto conditional = [&](uint32_t opcode) {
        EmitWithLabel(OP_UIF, {src});
        Emit(opcode, {}, {});
        Emit(OP_ENDIF, {}, {});
    };
    // For instructions with two results, of which the program may drop either by naming the null
    // register.
    const auto emitIfUsed = [&](uint32_t opcode, const SWPDst& target, const SWPSrc& a,
                                const SWPSrc& b) {
        if (target.file != SWP_FILE_NULL) {
            Emit(opcode, {target}, {a, b});
        }
    };
    switch (instruction.opcode) {
        case VMGI_OP_RCP:
            return PerComponent(OP_RCP, dst, src);
        case VMGI_OP_RSQ:
            return PerComponent(OP_RSQ, dst, src);
        case VMGI_OP_EX2:
            return PerComponent(OP_EX2, dst, src);
        case VMGI_OP_LG2:
            return PerComponent(OP_LG2, dst, src);
        case VMGI_OP_SQRT:
            return PerComponent(OP_SQRT, dst, src);
        case VMGI_OP_SINCOS: {
            // The second result may need what the first one overwrites.
            const SWPDst copy = Scratch();
            Emit(OP_MOV, {copy}, {src});
            if (dst_[0].file != SWP_FILE_NULL) {
                PerComponent(OP_SIN, dst_[0], ToSrc(copy));
            }
            if (dst_[1].file != SWP_FILE_NULL) {
                PerComponent(OP_COS, dst_[1], ToSrc(copy));
            }
            return;
        }
        // Conversions saturate.
        case VMGI_OP_F2I: {
            // The comparison decides for each component: 3e9 is at least 2^31 and gives
            // 2147483647, while 1.5 takes the converted value. Neither scratch register is the
            // source, so `dst` may be.
            const SWPDst isLarge = Scratch(), value = Scratch();
            Emit(OP_FSGE, {isLarge}, {src, Float(0x1p31f)});
            Emit(OP_F2I, {value}, {src});
            return Emit(OP_UCMP, {dst}, {ToSrc(isLarge), Int(INT32_MAX), ToSrc(value)});
        }
        case VMGI_OP_F2U: {
            const SWPDst isLarge = Scratch(), value = Scratch();
            Emit(OP_FSGE, {isLarge}, {src, Float(0x1p32f)});
            // Negative values become 0 before the conversion: -5 gives 0. At the other end 5e9 is
            // at least 2^32, and UCMP picks 4294967295.
            Emit(OP_MAX, {value}, {src, Float(0)});
            Emit(OP_F2U, {value}, {ToSrc(value)});
            return Emit(OP_UCMP, {dst}, {ToSrc(isLarge), Uint(UINT32_MAX), ToSrc(value)});
        }
        case VMGI_OP_UDIV: {
            // The quotient may be written over an operand that the remainder still needs, so both
            // operands are copied.
            const SWPDst a = Scratch(), b = Scratch();
            Emit(OP_MOV, {a}, {src_[0]});
            Emit(OP_MOV, {b}, {src_[1]});
            emitIfUsed(OP_UDIV, dst_[0], ToSrc(a), ToSrc(b));
            return emitIfUsed(OP_UMOD, dst_[1], ToSrc(a), ToSrc(b));
        }
        case VMGI_OP_UMUL:
        case VMGI_OP_IMUL: {  // high, low
            // Copied, as the low half is written first and may overwrite an operand of the high
            // one. 0x10000 times 0x10000 gives low 0 and high 1.
            const SWPDst a = Scratch(), b = Scratch();
            Emit(OP_MOV, {a}, {src_[0]});
            Emit(OP_MOV, {b}, {src_[1]});
            // The low 32 bits are the same for signed and unsigned factors, so one opcode does for
            // both; only the high half differs.
            emitIfUsed(OP_UMUL, dst_[1], ToSrc(a), ToSrc(b));
            return emitIfUsed(instruction.opcode == VMGI_OP_UMUL ? OP_UMUL_HI : OP_IMUL_HI, dst_[0],
                              ToSrc(a), ToSrc(b));
        }
        case VMGI_OP_EMIT:
            return Emit(OP_EMIT, {}, {Uint(0)});
        case VMGI_OP_ENDPRIM:
            return Emit(OP_ENDPRIM, {}, {Uint(0)});
        // The source with the sample's number is dropped.
        case VMGI_OP_LOAD_MS:  // there is one sample
            return Emit(OP_LOAD, {dst}, {src_[0], src_[1]});
        case VMGI_OP_SAMPLE_POS:
            // The bits of an integer 0 are also those of 0.0.
            return Emit(OP_MOV, {dst}, {Uint(0)});
        case VMGI_OP_SAMPLE_INFO: {
            const uint32_t values[] = {1, 0, 0, 0};
            const SWPSrc info = swPlugin->DeclareImmediateUint(builder_, values, 4);
            // The source's swizzle is applied to the constant, as it would be to the values of a
            // real query.
            return Emit(OP_MOV, {dst}, {Swizzled(info, src.swizzle)});
        }
        case VMGI_OP_BREAKC:
            return conditional(OP_BRK);
        case VMGI_OP_DISCARDC:
            return conditional(OP_DISCARD);
        case VMGI_OP_CONTC:
            return conditional(OP_CONT);
        case VMGI_OP_RETC:
            return conditional(OP_RET);
        case VMGI_OP_LOOP2:
            // The first source names the counter.
            return BeginLoop(src_[instruction.srcCount - 1], true);
        case VMGI_OP_REP:
            return BeginLoop(src, false);
        case VMGI_OP_ENDLOOP2:
        case VMGI_OP_ENDREP:
            return EndLoop();
        case VMGI_OP_CAL:
        case VMGI_OP_CALLC:
            return CallSubroutine(instruction);
        case VMGI_OP_BGNSUB:
            // Noted before the instruction is emitted, so that `start` is the number of the BGNSUB
            // itself. The table then emits it.
            subroutines_.push_back({instruction.number, swPlugin->GetInstructionNumber(builder_)});
            break;
        default:
            break;
    }
    const uint32_t opcode =
        instruction.opcode < VMGI_OPCODE_COUNT ? kDirectByOpcode[instruction.opcode] : 0;
    // Neither a case above nor the table knows the instruction, so the whole program is refused.
    if (opcode == 0) {
        Fail();
        return;
    }
    // Legacy lookups are recognized by their sampler operand, others by the target that the
    // instruction carries.
    const bool isTexture =
        instruction.textureTarget ||
        std::any_of(src_.begin(), src_.begin() + instruction.srcCount,
                    [](const SWPSrc& source) { return source.file == SWP_FILE_SAMPLER; });
    if (isTexture) {
        Texture(opcode, instruction);
    } else {
        swPlugin->EmitInstructionFull(builder_, opcode, dst_.data(), instruction.dstCount,
                                      src_.data(), instruction.srcCount, 0);
    }
}

// Resolves the operands, bends those that the rasterizer reads differently, and emits. Whatever
// the steps take from Scratch is given back at the end.
void Translator::Instruction(const VMGIInstruction& instruction) {
    bool isDistance = false;
    for (uint32_t i = 0; i < instruction.dstCount; i++) {
        dst_[i] = Destination(instruction.dst[i]);
        // Saturation can come from the operand or from the instruction.
        dst_[i].saturate |= instruction.saturate && dst_[i].file != SWP_FILE_NULL;
        isDistance |= IsDistance(instruction.dst[i]);
    }
    for (uint32_t i = 0; i < instruction.srcCount; i++) {
        src_[i] = Source(instruction.src[i]);
    }
    if (isDistance && instruction.srcCount) {
        // The program writes x, but the distance may lie elsewhere. A move of r1.x to slot 5
        // writes y, so the source must give r1.x there too.
        src_[0] = Scalar(src_[0], 0);
    }

    // The rasterizer's conditions hold when a value isn't 0.
    static constexpr VMGIOpcode kConditions[] = {VMGI_OP_CALLC,    VMGI_OP_BREAKC, VMGI_OP_UIF,
                                                 VMGI_OP_DISCARDC, VMGI_OP_CONTC,  VMGI_OP_RETC};
    const bool isCondition = std::find(std::begin(kConditions), std::end(kConditions),
                                       instruction.opcode) != std::end(kConditions);
    // A minus sign on the source of an IF stands for "not": the block runs when the value is 0.
    const bool isNegatedIf = instruction.opcode == VMGI_OP_IF && src_[0].negate;
    if ((isCondition && !instruction.testNonZero) || isNegatedIf) {
        // The sign has no bearing on the test for 0. USEQ gives a value other than 0 exactly when
        // the source is 0, which turns the condition round.
        src_[0].negate = 0;
        const SWPDst isZero = Scratch();
        Emit(OP_USEQ, {isZero}, {src_[0], Uint(0)});
        src_[0] = ToSrc(isZero);
    }

    // The depth is in z of its output, and in x of the intermediate program's.
    const bool writesDepth =
        instruction.dstCount && instruction.dst[0].file == VMGI_FILE_DEPTH_OUTPUT;
    // Kept before dst_[0] is replaced, with its saturation, which then takes effect in the move
    // below.
    const SWPDst depth = dst_[0];
    if (writesDepth) {
        dst_[0] = Masked(Scratch(), depth.writeMask);
    }
    EmitInstruction(instruction);
    if (writesDepth) {
        // Only now is the value in x of the scratch register, so this must follow the instruction.
        Emit(OP_MOV, {Masked(depth, VMGI_MASK_Z)}, {Scalar(ToSrc(dst_[0]), 0)});
    }
    // Not before this point: the depth move and the instructions emitted above still read these
    // registers.
    for (const SWPDst& temporary : scratch_) {
        swPlugin->ReleaseTemporary(builder_, temporary);
    }
    scratch_.clear();
}

bool Translator::Run(std::span<const uint32_t> tokens) {
    // A highest register of -1 gives 0.
    const auto count = [&](VMGIRegFile file) { return info_.highestRegister[file] + 1u; };
    // Set before anything is declared, since Declare takes the bases of the constants from it.
    result_->layout = {.numFloats = count(VMGI_FILE_CONST),
                       .numBools = count(VMGI_FILE_BOOL_CONST),
                       .numInts = count(VMGI_FILE_INT_CONST),
                       .numStates = count(VMGI_FILE_STATE_CONST)};
    VMGIReader reader;
    if (!VMGIReader_Init(&reader, tokens)) {
        return false;
    }
    // Done ahead of the program's own declarations, which may name the inputs in any order or
    // leave some out.
    if (stage_ == SWP_VERTEX) {
        DeclareVertexInputs();
    }
    bool hasOutputs = false;
    while (!VMGIReader_AtEnd(&reader) && !failed_) {
        VMGIReader_Next(&reader);
        const VMGIItem& item = reader.item;
        switch (item.kind) {
            case VMGI_ITEM_DECLARATION:
                Declare(item.declaration);
                break;
            case VMGI_ITEM_IMMEDIATE:
                Immediate(item.immediate);
                break;
            case VMGI_ITEM_PROPERTY:
                SetProperty(item.property);
                break;
            case VMGI_ITEM_INSTRUCTION:
                // True for the first instruction alone. All declarations of outputs must come
                // before it.
                if (!std::exchange(hasOutputs, true)) {
                    DeclareOutputs();
                }
                Instruction(item.instruction);
                break;
            default:
                return false;
        }
    }
    // Every subroutine has been seen by now. A call names its target by the number in the
    // intermediate program, and `start` gives the one in the rasterizer's, which differs where an
    // instruction became several.
    for (const Call& call : calls_) {
        const auto target =
            std::find_if(subroutines_.begin(), subroutines_.end(),
                         [&](const Subroutine& sub) { return sub.number == call.target; });
        if (target != subroutines_.end()) {
            swPlugin->FixupLabel(builder_, call.label, target->start);
        }
    }
    return !failed_;
}

}  // namespace

// The analysis comes first and, if it fails, nothing is emitted. The builder stays the caller's,
// who must destroy it in either case, and `result` counts only when this returns true.
bool st_vmgi_translate(SWPBuilder* builder, SWPStage stage, std::span<const uint32_t> tokens,
                       st_vmgi_result* result) {
    VMGIProgramInfo info;
    // The cast relies on both enumerations giving the stages the same numbers.
    return VMGI_AnalyzeProgram(tokens, static_cast<VMGIProgramKind>(stage), &info) &&
           Translator(builder, stage, info, result).Run(tokens);
}
