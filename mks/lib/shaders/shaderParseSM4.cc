/*
 * Reads a shader model 4 or 5 token stream word by word, checks it, and turns it into a list of
 * instructions or only a yes or no. Both entry points create one Parser, call Header, then
 * Instruction until AtEnd, and last AllBlocksClosed. An instruction is taken apart in stream
 * order: opcode and length, extended tokens, control values, destinations, sources, and then the
 * words that belong to a declaration. Constant tables say which operand forms an opcode may have
 * in a stage. Declarations are noted in the parser's state, and later operands are checked against
 * them, so the order of the stream matters. The first refusal ends the walk, and the parser can't
 * be used further after it.
 */
#include "mks/lib/shaders/shaderParseSM4.h"

#include <algorithm>
#include <bitset>

namespace {

// Limits of the format.
constexpr uint32_t kMaxConstantBuffers = 15;
constexpr uint32_t kMaxSamplers = 16;
constexpr uint32_t kMaxResources = 128;
constexpr uint32_t kMaxUavs = 8;
constexpr uint32_t kMaxRegisters = 32;  // inputs and outputs
constexpr uint32_t kMaxTemps = 4096;    // indexable ones included
// Counted in 32-bit words, so 4096 of them make 1024 vectors of four.
constexpr uint32_t kMaxConstantWords = 4096;
constexpr uint32_t kMaxPrimitiveVertices = 32;
constexpr uint32_t kMaxNesting = 64;

constexpr uint32_t kDataBlockConstants = 3;  // class of a data block
// Set in an opcode or operand token when another token that extends it follows.
constexpr uint32_t kExtended = 1u << 31;

// The count must stay below 32, because a shift by the full width is undefined. Bits(0x0A00003A,
// 24, 7) gives 10.
constexpr uint32_t Bits(uint32_t token, unsigned low, unsigned count) {
    return token >> low & ((1u << count) - 1);
}

// Reads four bits as two's complement: 7 stays 7, 8 becomes -8 and 15 becomes -1. Higher bits are
// ignored, so callers may pass a token that is shifted but not masked.
constexpr int8_t Signed4(uint32_t value) {
    return static_cast<int8_t>((value & 0xF) >= 8 ? (value & 0xF) - 16 : value & 0xF);
}

// ---- Which operands an instruction may have ----

enum class Use : uint8_t { Src, Dst };

// One row permits one form of operand: a type, read or written, with this number of indices and
// components, for opcodes from firstOpcode to lastOpcode inclusive. The range follows the order of
// the SM4Opcode values, so a changed order changes what a row covers.
struct OperandRule {
    SM4OperandType type;
    SM4Opcode firstOpcode;
    SM4Opcode lastOpcode;
    Use use;
    uint8_t indexDim;
    uint8_t components;
    uint8_t stages;
};

constexpr uint8_t kAllStages = 0xFF;
// A row that spans kFirst to kLast holds for any opcode. BuildAnyOpcodeStages recognizes such rows
// by exactly this pair.
constexpr auto kFirst = static_cast<SM4Opcode>(0);
constexpr auto kLast = static_cast<SM4Opcode>(SM4_OPCODE_COUNT - 1);

// The rows only permit: an operand passes if one row fits it, and a form without a row is refused.
// A type with several forms needs several rows, as IMMEDIATE32 has one for a single component and
// one for four.
constexpr OperandRule operandRules[] = {
    {SM4_OPERAND_NULL, kFirst, kLast, Use::Dst, 0, 0, kAllStages},
    {SM4_OPERAND_OUTPUT, kFirst, kLast, Use::Dst, 1, 4, kAllStages},
    {SM4_OPERAND_TEMP, kFirst, kLast, Use::Dst, 1, 4, kAllStages},
    {SM4_OPERAND_INDEXABLE_TEMP, kFirst, kLast, Use::Dst, 2, 4, kAllStages},
    {SM4_OPERAND_IMMEDIATE32, kFirst, kLast, Use::Src, 0, 1, kAllStages},
    {SM4_OPERAND_IMMEDIATE32, kFirst, kLast, Use::Src, 0, 4, kAllStages},
    {SM4_OPERAND_IMMEDIATE64, kFirst, kLast, Use::Src, 0, 4, kAllStages},
    {SM4_OPERAND_RASTERIZER, kFirst, kLast, Use::Src, 0, 4, kAllStages},
    {SM4_OPERAND_SAMPLER, kFirst, kLast, Use::Src, 1, 0, kAllStages},
    {SM4_OPERAND_LABEL, kFirst, kLast, Use::Src, 1, 0, kAllStages},
    {SM4_OPERAND_RESOURCE, SM4_OP_DCL_RESOURCE, SM4_OP_DCL_RESOURCE, Use::Src, 1, 0, kAllStages},
    {SM4_OPERAND_SAMPLER, SM4_OP_GATHER4, SM4_OP_GATHER4, Use::Src, 1, 4, kAllStages},
    {SM4_OPERAND_SAMPLER, SM4_OP_GATHER4_C, SM4_OP_GATHER4_PO_C, Use::Src, 1, 4, kAllStages},
    {SM4_OPERAND_IMMEDIATE_CONSTANT_BUFFER, kFirst, kLast, Use::Src, 1, 4, kAllStages},
    {SM4_OPERAND_RESOURCE, kFirst, kLast, Use::Src, 1, 4, kAllStages},
    {SM4_OPERAND_TEMP, kFirst, kLast, Use::Src, 1, 4, kAllStages},
    {SM4_OPERAND_CONSTANT_BUFFER, kFirst, kLast, Use::Src, 2, 4, kAllStages},
    {SM4_OPERAND_INDEXABLE_TEMP, kFirst, kLast, Use::Src, 2, 4, kAllStages},

    {SM4_OPERAND_INPUT, SM4_OP_DCL_INDEX_RANGE, SM4_OP_DCL_INDEX_RANGE, Use::Dst, 1, 4,
     SM4_STAGE_VERTEX | SM4_STAGE_PIXEL},
    {SM4_OPERAND_INPUT, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT_PS_SIV, Use::Dst, 1, 4,
     SM4_STAGE_VERTEX | SM4_STAGE_PIXEL},
    {SM4_OPERAND_INPUT, kFirst, kLast, Use::Src, 1, 4, SM4_STAGE_VERTEX | SM4_STAGE_PIXEL},

    {SM4_OPERAND_OUTPUT_COVERAGE, SM4_OP_DCL_OUTPUT, SM4_OP_DCL_OUTPUT, Use::Dst, 0, 0,
     SM4_STAGE_PIXEL},
    {SM4_OPERAND_OUTPUT_COVERAGE, kFirst, kLast, Use::Dst, 0, 1, SM4_STAGE_PIXEL},
    {SM4_OPERAND_OUTPUT_DEPTH, kFirst, kLast, Use::Dst, 0, 1, SM4_STAGE_PIXEL},
    {SM4_OPERAND_UAV, SM4_OP_STORE_UAV_TYPED, SM4_OP_STORE_UAV_TYPED, Use::Dst, 1, 4,
     SM4_STAGE_PIXEL},
    {SM4_OPERAND_UAV, SM4_OP_DCL_UAV_TYPED, SM4_OP_DCL_UAV_TYPED, Use::Src, 1, 0, SM4_STAGE_PIXEL},

    {SM4_OPERAND_INPUT, SM4_OP_DCL_INDEX_RANGE, SM4_OP_DCL_INDEX_RANGE, Use::Dst, 2, 4,
     SM4_STAGE_GEOMETRY},
    {SM4_OPERAND_INPUT, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT_PS_SIV, Use::Dst, 2, 4,
     SM4_STAGE_GEOMETRY},
    {SM4_OPERAND_PRIMITIVE_ID, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 0, 0,
     SM4_STAGE_GEOMETRY | SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OPERAND_PRIMITIVE_ID, kFirst, kLast, Use::Src, 0, 0, SM4_STAGE_GEOMETRY},
    {SM4_OPERAND_PRIMITIVE_ID, kFirst, kLast, Use::Src, 0, 1,
     SM4_STAGE_GEOMETRY | SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OPERAND_STREAM, kFirst, kLast, Use::Src, 1, 0, SM4_STAGE_GEOMETRY},
    {SM4_OPERAND_INPUT, kFirst, kLast, Use::Src, 2, 4, SM4_STAGE_GEOMETRY | SM4_STAGE_HULL},

    {SM4_OPERAND_OUTPUT_CONTROL_POINT_ID, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 0, 0,
     SM4_STAGE_HULL},
    {SM4_OPERAND_FORK_INSTANCE_ID, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 0, 0,
     SM4_STAGE_HULL},
    {SM4_OPERAND_INPUT, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 2, 4, SM4_STAGE_HULL},
    {SM4_OPERAND_OUTPUT_CONTROL_POINT_ID, kFirst, kLast, Use::Src, 0, 1, SM4_STAGE_HULL},
    {SM4_OPERAND_FORK_INSTANCE_ID, kFirst, kLast, Use::Src, 0, 4, SM4_STAGE_HULL},

    {SM4_OPERAND_INPUT_PATCH_CONSTANT, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 1, 4,
     SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OPERAND_INPUT_PATCH_CONSTANT, SM4_OP_DCL_INPUT_SIV, SM4_OP_DCL_INPUT_SIV, Use::Dst, 1, 4,
     SM4_STAGE_DOMAIN},
    {SM4_OPERAND_INPUT_CONTROL_POINT, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 2, 4,
     SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OPERAND_INPUT_PATCH_CONSTANT, kFirst, kLast, Use::Src, 1, 4,
     SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OPERAND_INPUT_CONTROL_POINT, kFirst, kLast, Use::Src, 2, 4,
     SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OPERAND_DOMAIN_POINT, SM4_OP_DCL_INPUT, SM4_OP_DCL_INPUT, Use::Dst, 0, 4,
     SM4_STAGE_DOMAIN},
    {SM4_OPERAND_DOMAIN_POINT, kFirst, kLast, Use::Src, 0, 4, SM4_STAGE_DOMAIN},
};

// The stages in which any instruction may have an operand of this form: most operands are found
// here. By type, use, number of indices and components.
using AnyOpcodeStages =
    std::array<std::array<std::array<std::array<uint8_t, 5>, 3>, 2>, SM4_OPERAND_COUNT>;
// Rows for a narrower range of opcodes are left out here, and OperandHead finds them by a search
// of operandRules. The innermost array has five places so that the component counts 0, 1 and 4 can
// be used as indices directly; places 2 and 3 stay empty.
constexpr AnyOpcodeStages BuildAnyOpcodeStages() {
    AnyOpcodeStages table{};
    for (const OperandRule& rule : operandRules) {
        if (rule.firstOpcode == kFirst && rule.lastOpcode == kLast) {
            table[rule.type][rule.use == Use::Dst][rule.indexDim][rule.components] |= rule.stages;
        }
    }
    return table;
}
constexpr AnyOpcodeStages anyOpcodeStages = BuildAnyOpcodeStages();

// Declarations whose operand must have plain numbers as its indices, and how many. An opcode may
// have several rows: one must hold.
struct DeclarationRule {
    SM4Opcode opcode;
    uint8_t indexDim;
    uint8_t stages;
};
// DCL_INDEX_RANGE shows how rows add up: one index is accepted in all stages, and two are accepted
// in the geometry stage as well. An opcode that has no row for the current stage isn't restricted
// by this table.
constexpr DeclarationRule declarationRules[] = {
    {SM4_OP_DCL_CONSTANT_BUFFER, 2, kAllStages},
    {SM4_OP_DCL_INDEX_RANGE, 1, kAllStages},
    {SM4_OP_DCL_INDEX_RANGE, 2, SM4_STAGE_GEOMETRY},
    {SM4_OP_DCL_OUTPUT, 1, kAllStages},
    {SM4_OP_DCL_OUTPUT, 0, SM4_STAGE_PIXEL},
    {SM4_OP_DCL_OUTPUT_SGV, 1, kAllStages},
    {SM4_OP_DCL_OUTPUT_SIV, 1, kAllStages},
    {SM4_OP_DCL_RESOURCE, 1, kAllStages},
    {SM4_OP_DCL_SAMPLER, 1, kAllStages},
    {SM4_OP_DCL_INPUT, 0, SM4_STAGE_GEOMETRY | SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OP_DCL_INPUT, 1, SM4_STAGE_VERTEX | SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OP_DCL_INPUT, 2, SM4_STAGE_GEOMETRY | SM4_STAGE_HULL | SM4_STAGE_DOMAIN},
    {SM4_OP_DCL_INPUT_SGV, 1, SM4_STAGE_VERTEX},
    {SM4_OP_DCL_INPUT_SGV, 2, SM4_STAGE_GEOMETRY},
    {SM4_OP_DCL_INPUT_SIV, 1, SM4_STAGE_VERTEX | SM4_STAGE_DOMAIN},
    {SM4_OP_DCL_INPUT_SIV, 2, SM4_STAGE_GEOMETRY},
    {SM4_OP_DCL_INPUT_PS, 1, SM4_STAGE_PIXEL},
    {SM4_OP_DCL_INPUT_PS_SGV, 1, SM4_STAGE_PIXEL},
    {SM4_OP_DCL_INPUT_PS_SIV, 1, SM4_STAGE_PIXEL},
};

// Built on the order of the opcode values: a new declaration must fall into one of these ranges or
// be named here. Otherwise Instruction won't call Declare for it, and operands that name a
// register for the first time are refused as undeclared.
bool IsDeclaration(SM4Opcode opcode) {
    return (opcode >= SM4_OP_DCL_RESOURCE && opcode <= SM4_OP_DCL_GLOBAL_FLAGS) ||
           (opcode >= SM4_OP_DCL_STREAM && opcode <= SM4_OP_DCL_RESOURCE_STRUCTURED) ||
           opcode == SM4_OP_DCL_GS_INSTANCE_COUNT;
}

// CALLC has its condition as source 0, which moves the label to source 1.
bool TakesLabel(SM4Opcode opcode, uint32_t source) {
    return (opcode == SM4_OP_CALL && source == 0) || (opcode == SM4_OP_CALLC && source == 1) ||
           (opcode == SM4_OP_LABEL && source == 0);
}

// The source's number isn't asked for, so each source of these opcodes must be a stream.
bool TakesStream(SM4Opcode opcode) {
    return (opcode >= SM4_OP_EMIT_STREAM && opcode <= SM4_OP_EMITTHENCUT_STREAM) ||
           opcode == SM4_OP_DCL_STREAM;
}

// Which sources of an instruction are a resource and a sampler, or -1. Nothing else may be there,
// and these may be nowhere else.
struct TexturePlaces {
    int8_t resource;
    int8_t sampler;
};

// Places are counted from 0 among the sources alone, without the destinations. SAMPLE has its
// coordinates at 0, the resource at 1 and the sampler at 2; the GATHER4_PO forms take an offset as
// a further source, which moves both up by one.
constexpr TexturePlaces FindTexturePlaces(SM4Opcode opcode) {
    switch (opcode) {
        case SM4_OP_SAMPLE:
        case SM4_OP_SAMPLE_B:
        case SM4_OP_SAMPLE_C:
        case SM4_OP_SAMPLE_C_LZ:
        case SM4_OP_SAMPLE_D:
        case SM4_OP_SAMPLE_L:
        case SM4_OP_LOD:
        case SM4_OP_GATHER4:
        case SM4_OP_GATHER4_C:
            return {1, 2};
        case SM4_OP_GATHER4_PO:
        case SM4_OP_GATHER4_PO_C:
            return {2, 3};
        case SM4_OP_LD:
        case SM4_OP_LD_MS:
        case SM4_OP_RESINFO:
        case SM4_OP_LD_RAW:
            return {1, -1};
        case SM4_OP_LD_STRUCTURED:
            return {2, -1};
        case SM4_OP_SAMPLE_INFO:
        case SM4_OP_SAMPLE_POS:
        case SM4_OP_BUFINFO:
        case SM4_OP_DCL_RESOURCE:
        case SM4_OP_DCL_RESOURCE_RAW:
        case SM4_OP_DCL_RESOURCE_STRUCTURED:
            return {0, -1};
        case SM4_OP_DCL_SAMPLER:
            return {-1, 0};
        default:
            return {-1, -1};
    }
}

constexpr std::array<TexturePlaces, SM4_OPCODE_COUNT> BuildTexturePlaces() {
    std::array<TexturePlaces, SM4_OPCODE_COUNT> table{};
    // Each opcode is filled in, also those without textures: an entry left at zero would mean that
    // source 0 must be a resource and a sampler at once.
    for (uint32_t opcode = 0; opcode < SM4_OPCODE_COUNT; opcode++) {
        table[opcode] = FindTexturePlaces(static_cast<SM4Opcode>(opcode));
    }
    return table;
}
constexpr std::array<TexturePlaces, SM4_OPCODE_COUNT> texturePlaces = BuildTexturePlaces();

// Each comparison works in both directions: a type is required at its place and refused elsewhere.
// For source 1 of SAMPLE, a temp fails because a resource must be there; for source 0, a resource
// fails because none may be there. A place of -1 matches no source number.
bool IsSourceKind(SM4Opcode opcode, uint32_t source, SM4OperandType type) {
    const TexturePlaces places = texturePlaces[opcode];
    const int at = static_cast<int>(source);
    // Samples are also counted and placed for what is drawn to.
    const bool target = type == SM4_OPERAND_RASTERIZER &&
                        (opcode == SM4_OP_SAMPLE_INFO || opcode == SM4_OP_SAMPLE_POS) &&
                        at == places.resource;
    return (type == SM4_OPERAND_LABEL) == TakesLabel(opcode, source) &&
           (type == SM4_OPERAND_STREAM) == TakesStream(opcode) &&
           (type == SM4_OPERAND_SAMPLER) == (at == places.sampler) &&
           (target || (type != SM4_OPERAND_RASTERIZER &&
                       (type == SM4_OPERAND_RESOURCE) == (at == places.resource)));
}

// What a closing opcode may match. Else is separate from If so that a second ELSE is refused, and
// SwitchWithDefault is separate from Switch so that a second DEFAULT is.
enum class Block : uint8_t { Loop, Switch, SwitchWithDefault, If, Else };

// One walk through a shader. Every step returns false for what it refuses, and looks only at fields
// that the same instruction has set: so one record can serve for all instructions.
class Parser {
  public:
    // The tokens aren't copied, so the caller's memory must stay valid and unchanged as long as
    // the parser is used.
    explicit Parser(std::span<const uint32_t> tokens) : tokens_(tokens) {}

    // Must come first, since it sets the version, the stage, the register limits and the end of
    // the stream. Before it, AtEnd compares 0 with 0 and returns true.
    bool Header(SM4Models models, SM4Shader* shader);
    // Equality is enough: Instruction refuses a length that goes beyond streamEnd_, so position_
    // can reach it but not pass it.
    bool AtEnd() const { return position_ == streamEnd_; }
    // Sets the fields that the opcode uses.
    bool Instruction(SM4Instruction* instruction, SM4Shader* shader);
    bool AllBlocksClosed() const { return depth_ == 0; }

  private:
    // Stops at the end of the current instruction, not of the stream, so an operand that lacks
    // words can't take them from the next instruction. The token is left unchanged on false.
    bool Next(uint32_t* token) {
        if (position_ == end_) {
            return false;
        }
        *token = tokens_[position_++];
        return true;
    }
    bool HasModel5() const { return version_ >= 50; }

    bool ExtendedTokens(uint32_t token, SM4Instruction* instruction);
    bool DataBlock(uint32_t dataClass, SM4Shader* shader);
    bool FlowControl(SM4Opcode opcode);
    bool Push(Block block);
    bool Pop(Block block);
    bool Control(uint32_t token, SM4Instruction* instruction);
    bool OperandHead(uint32_t token, SM4Opcode opcode, Use use, SM4Operand* operand) const;
    bool Modifiers(uint32_t token, SM4Operand* operand);
    bool Dst(SM4Opcode opcode, uint32_t number, SM4Operand* operand);
    bool Src(SM4Opcode opcode, const SM4OpcodeInfo& info, uint32_t number, SM4Operand* operand);
    bool Immediate(SM4Operand* operand);
    bool Indices(uint32_t token, SM4Opcode opcode, SM4Operand* operand);
    bool Index(uint32_t form, SM4Opcode opcode, SM4Index* index);
    bool Register(SM4Opcode opcode, const SM4Operand& operand) const;
    bool RegisterNumber(SM4Opcode opcode, SM4OperandType type, uint32_t mask, uint32_t number,
                        bool relative) const;
    bool DeclarationForm(const SM4Instruction& instruction) const;
    bool Declare(SM4Instruction* instruction);
    bool DeclareResource(SM4Instruction* instruction);
    bool DeclareIndexRange(SM4Instruction* instruction);
    bool DeclareComponents(std::array<uint8_t, kMaxRegisters>* masks, uint32_t limit,
                           const SM4Operand& operand);
    bool DeclareOutput(const SM4Operand& operand);
    bool DeclareIndexableTemp(const SM4Instruction& instruction);
    bool DeclareOnce(uint32_t index, auto* declared);
    void BeginPhase();

    std::span<const uint32_t> tokens_;
    size_t position_ = 0;
    size_t end_ = 0;  // of the current instruction
    // Taken from the header. It may lie before the end of tokens_, and words behind it aren't
    // read.
    size_t streamEnd_ = 0;

    // 40, 41 or 50, and 0 until Header has accepted the version.
    uint32_t version_ = 0;
    // One stage bit, which is tested against the sets of stages in the tables.
    uint8_t stage_ = 0;
    uint32_t inputLimit_ = 0;
    uint32_t outputLimit_ = 0;

    // Kept beside tempCount_ because a shader may declare zero temps, and a second declaration
    // must be refused after that too.
    bool tempsDeclared_ = false;
    uint32_t tempCount_ = 0;
    uint32_t tempsTotal_ = 0;  // with those of the indexable arrays
    uint32_t constantVectors_ = 0;
    bool depthDeclared_ = false;
    bool coverageDeclared_ = false;
    std::bitset<kMaxSamplers> samplers_;
    std::bitset<kMaxResources> resources_;
    std::bitset<kMaxUavs> uavs_;
    std::bitset<kMaxTemps> indexableTemps_;
    // Has no starting values. An entry may be read only after its bit in indexableTemps_ was found
    // set.
    std::array<uint16_t, kMaxTemps> indexableSizes_;   // in registers, of those that are declared
    std::array<uint8_t, kMaxRegisters> inputMasks_{};  // components declared
    std::array<uint8_t, kMaxRegisters> outputMasks_{};

    // Only the first depth_ entries have a meaning; the innermost open block is at depth_ - 1.
    std::array<Block, kMaxNesting> blocks_;
    uint32_t depth_ = 0;
    // Counted beside the stack, so that a BREAK or CONTINUE deep inside an IF can be judged
    // without a search through blocks_.
    uint32_t openLoops_ = 0;
    uint32_t openSwitches_ = 0;
};

bool Parser::Header(SM4Models models, SM4Shader* shader) {
    // The second word is the length of the whole stream in words, these two included. It may be
    // smaller than the span but not larger: a length of 6 with 5 words given is refused.
    if (tokens_.size() < 2 || tokens_[1] < 2 || tokens_[1] > tokens_.size()) {
        return false;
    }
    const struct {
        uint32_t version;
        uint32_t number;
        SM4Models models;
    } versions[] = {{0x40, 40, SM4Models::Four},
                    {0x41, 41, SM4Models::Four},
                    {0x50, 50, SM4Models::FourAndFive}};
    for (const auto& row : versions) {
        // Depends on Four being ordered before FourAndFive: a caller that allows only Four finds
        // no row for 0x50, so version_ stays 0 and the stream is refused.
        if ((tokens_[0] & 0xFFFF) == row.version && row.models <= models) {
            version_ = row.number;
        }
    }
    if (version_ == 0) {
        return false;
    }
    // By the stream's own numbers. There is no intermediate program for compute shaders, number 5.
    const struct {
        VMGIProgramKind kind;
        SM4Stage stage;
        uint32_t inputs;
        uint32_t outputs;
    } stages[] = {
        {VMGI_PROGRAM_PIXEL, SM4_STAGE_PIXEL, 32, 8},
        {VMGI_PROGRAM_VERTEX, SM4_STAGE_VERTEX, version_ == 40 ? 16u : 32u,
         version_ == 40 ? 16u : 32u},
        {VMGI_PROGRAM_GEOMETRY, SM4_STAGE_GEOMETRY, version_ == 40 ? 16u : 32u, 32},
        {VMGI_PROGRAM_HULL, SM4_STAGE_HULL, 32, 32},
        {VMGI_PROGRAM_DOMAIN, SM4_STAGE_DOMAIN, 32, 32},
    };
    const uint32_t stage = tokens_[0] >> 16;
    // Stages 3 and 4, hull and domain, exist only from model 5 on. This check must come before the
    // table is indexed, as the table has just five rows.
    if (stage >= (HasModel5() ? 5u : 3u)) {
        return false;
    }
    stage_ = stages[stage].stage;
    inputLimit_ = stages[stage].inputs;
    outputLimit_ = stages[stage].outputs;
    shader->kind = stages[stage].kind;
    shader->version = version_;
    position_ = 2;
    streamEnd_ = tokens_[1];
    return true;
}

// The caller must have checked AtEnd, because the first token is read without a check. On success
// position_ is at the start of the next instruction; on false, position_, the block stack and the
// noted declarations may be left halfway.
bool Parser::Instruction(SM4Instruction* instruction, SM4Shader* shader) {
    const size_t start = position_;
    const uint32_t token = tokens_[position_++];
    const auto opcode = static_cast<SM4Opcode>(Bits(token, 0, 11));
    instruction->opcode = opcode;

    // The length counts the opcode token itself. Seven bits reach only 127 words, so a data block
    // has its length in a word of its own.
    size_t length = Bits(token, 24, 7);
    if (opcode == SM4_OP_CUSTOMDATA) {
        // That length counts both leading words, so less than 2 is impossible. The check also
        // keeps the subtraction in DataBlock from wrapping, as position_ is already two words past
        // start.
        if (position_ == streamEnd_ || tokens_[position_] < 2) {
            return false;
        }
        length = tokens_[position_++];
    }
    // A length of 0 would never move the walk forward. The comparison subtracts instead of adding:
    // with start 10 and streamEnd_ 20, a length of 10 passes and 11 is refused.
    if (length == 0 || length > streamEnd_ - start) {
        return false;
    }
    end_ = start + length;
    if (opcode == SM4_OP_CUSTOMDATA) {
        return DataBlock(token >> 11, shader);
    }

    const SM4OpcodeInfo* info = ShaderTrans_SM4OpcodeInfo(opcode);
    // The null test must stay first, since the other conditions read the info. Later steps index
    // texturePlaces by the opcode and rely on this lookup to return null for numbers beyond the
    // enum.
    if (info == nullptr || info->since > version_ || !FlowControl(opcode)) {
        return false;
    }
    // These two are let through in every stage.
    const bool anyStage = opcode == SM4_OP_SAMPLE || opcode == SM4_OP_SAMPLE_C;
    if (!anyStage && (info->stages & stage_) == 0) {
        return false;
    }
    // The order of the calls from here on is the order of the words in the stream: extended
    // tokens, control words, destinations, sources, and what a declaration adds. Swapping two of
    // them would read words as the wrong thing.
    if (!ExtendedTokens(token, instruction) || !Control(token, instruction)) {
        return false;
    }
    // The bit is looked at only for opcodes that can saturate, because others keep part of their
    // control value in the same bits.
    instruction->saturate = info->saturates && Bits(token, 13, 1) != 0;

    instruction->dstCount = info->dstCount;
    for (uint32_t i = 0; i < info->dstCount; i++) {
        if (!Dst(opcode, i, &instruction->dst[i])) {
            return false;
        }
    }
    instruction->srcCount = info->srcCount;
    for (uint32_t i = 0; i < info->srcCount; i++) {
        if (!Src(opcode, *info, i, &instruction->src[i])) {
            return false;
        }
    }
    // Comes after the operands because the extra words of a declaration follow them.
    // DeclarationForm goes first, so Declare doesn't note a register whose number depends on an
    // address.
    if (IsDeclaration(opcode) && (!DeclarationForm(*instruction) || !Declare(instruction))) {
        return false;
    }
    // A swizzle that repeats one component is a multiple of 0x55: 0x00, 0x55, 0xAA or 0xFF. With
    // 0xE4, which selects four different ones, the remainder is 58.
    if (opcode == SM4_OP_IF && instruction->src[0].components == 4 &&
        instruction->src[0].swizzle % 0x55 != 0) {
        return false;  // a condition is one component
    }

    // Words that the length covers but no step has read must be zero, so a longer form than the
    // one understood here is refused and not half read.
    const auto rest = tokens_.subspan(position_, end_ - position_);
    position_ = end_;
    return std::all_of(rest.begin(), rest.end(), [](uint32_t unused) { return unused == 0; });
}

bool Parser::ExtendedTokens(uint32_t token, SM4Instruction* instruction) {
    enum : uint32_t { kEmpty = 0, kSampleControls = 1, kResourceDimension = 2, kReturnType = 3 };
    // Each round replaces the token by the next one, whose top bit says whether another follows.
    // Before model 5 a single extended token is allowed. Next stops a chain that would run out of
    // the instruction.
    for (bool first = true; (token & kExtended) != 0; first = false) {
        if ((!first && !HasModel5()) || !Next(&token)) {
            return false;
        }
        switch (Bits(token, 0, 6)) {
            case kEmpty:
                break;
            case kSampleControls:
                // The offsets lie in bits 9 to 12, 13 to 16 and 17 to 20: the token 0x1E01 is of
                // kind 1 and gives the offsets -1, 0 and 0.
                instruction->texelOffset = {Signed4(token >> 9), Signed4(token >> 13),
                                            Signed4(token >> 17)};
                break;
            case kResourceDimension:
            case kReturnType:  // what the declaration of the resource says already
                if (!HasModel5()) {
                    return false;
                }
                break;
            default:
                return false;
        }
    }
    return true;
}

// Only constants matter; other blocks are comments and debugging data.
bool Parser::DataBlock(uint32_t dataClass, SM4Shader* shader) {
    // Instruction has already read the class and the length word, so what is left up to end_ is
    // the data itself.
    const auto data = tokens_.subspan(position_, end_ - position_);
    position_ = end_;
    if (dataClass != kDataBlockConstants) {
        return true;
    }
    // A shader may have one block of constants. An empty one is refused, so constantVectors_ is
    // not 0 once a block was taken, and that marks a second one. The size must be whole vectors: 8
    // words make two, 10 are refused.
    if (constantVectors_ != 0 || data.empty() || data.size() > kMaxConstantWords ||
        data.size() % 4 != 0) {
        return false;
    }
    constantVectors_ = static_cast<uint32_t>(data.size() / 4);
    shader->constants.assign(data.begin(), data.end());
    return true;
}

bool Parser::Push(Block block) {
    if (depth_ == kMaxNesting) {
        return false;
    }
    blocks_[depth_++] = block;
    return true;
}

// Closes only the innermost block, and leaves the stack alone if that is of another kind.
// FlowControl depends on this where it tries two kinds in turn.
bool Parser::Pop(Block block) {
    if (depth_ == 0 || blocks_[depth_ - 1] != block) {
        return false;
    }
    depth_--;
    return true;
}

// Keeps the stack of open blocks, and openLoops_ and openSwitches_ in step with it. It runs once
// for each instruction, so the kinds of blocks on the stack mirror the nesting at the current
// position.
bool Parser::FlowControl(SM4Opcode opcode) {
    switch (opcode) {
        case SM4_OP_IF:
            return Push(Block::If);
        case SM4_OP_ELSE:
            // The pop frees a place, so the push that follows can't fail for lack of depth.
            return Pop(Block::If) && Push(Block::Else);
        case SM4_OP_ENDIF:
            return Pop(Block::If) || Pop(Block::Else);
        case SM4_OP_LOOP:
            openLoops_++;
            return Push(Block::Loop);
        case SM4_OP_ENDLOOP:
            // With no loop open the count wraps around, but Pop then refuses the instruction and
            // the walk ends there.
            openLoops_--;
            return Pop(Block::Loop);
        case SM4_OP_SWITCH:
            openSwitches_++;
            return Push(Block::Switch);
        case SM4_OP_ENDSWITCH:
            openSwitches_--;
            return Pop(Block::Switch) || Pop(Block::SwitchWithDefault);
        case SM4_OP_CASE:
            // CASE must stand directly in the switch; inside an IF within the switch, the
            // innermost block is the If and it is refused. A case after DEFAULT is accepted.
            return depth_ != 0 && (blocks_[depth_ - 1] == Block::Switch ||
                                   blocks_[depth_ - 1] == Block::SwitchWithDefault);
        case SM4_OP_DEFAULT:
            return Pop(Block::Switch) && Push(Block::SwitchWithDefault);
        case SM4_OP_BREAK:
        case SM4_OP_BREAKC:
            // Blocks in between don't matter: a BREAK inside an IF inside a LOOP finds openLoops_
            // at 1 and passes.
            return openLoops_ + openSwitches_ != 0;
        case SM4_OP_CONTINUE:
        case SM4_OP_CONTINUEC:
            return openLoops_ != 0;
        case SM4_OP_LABEL:
            return depth_ == 0;
        default:
            return true;
    }
}

// What an opcode keeps in its first token, and in tokens before its operands.
bool Parser::Control(uint32_t token, SM4Instruction* instruction) {
    // Opcodes that aren't listed below leave control as it was, so it may only be used for those
    // that set it.
    uint32_t& control = instruction->control;
    switch (instruction->opcode) {
        case SM4_OP_BREAKC:
        case SM4_OP_CALLC:
        case SM4_OP_CONTINUEC:
        case SM4_OP_DISCARD:
        case SM4_OP_IF:
        case SM4_OP_RETC:
            instruction->testNonZero = Bits(token, 18, 1) != 0;
            return true;
        case SM4_OP_RESINFO:
        case SM4_OP_SAMPLE_INFO:
        case SM4_OP_DCL_TESS_DOMAIN:
            control = Bits(token, 11, 2);
            return true;
        case SM4_OP_DCL_RESOURCE:
            // Only taken out of the token here. DeclareResource checks the dimension and the
            // sample count once the operand has been read.
            control = Bits(token, 11, 5);
            instruction->size = Bits(token, 16, 7);
            return true;
        case SM4_OP_DCL_UAV_TYPED:
            control = Bits(token, 11, 5);
            return true;
        case SM4_OP_DCL_SAMPLER:
            control = Bits(token, 11, 4);
            return control <= 1;
        case SM4_OP_DCL_GS_OUTPUT_PRIMITIVE_TOPOLOGY:
            control = Bits(token, 11, 7);
            return control == 1 || control == 3 || control == 5;  // a list of points, or strips
        case SM4_OP_DCL_GS_INPUT_PRIMITIVE:
            control = Bits(token, 11, 6);
            // The 32 values from 8 to 39 are let through only from model 5 on.
            return (control >= 1 && control <= 3) || control == 6 || control == 7 ||
                   (HasModel5() && control >= 8 && control <= 39);
        case SM4_OP_DCL_INPUT_CONTROL_POINT_COUNT:
        case SM4_OP_DCL_OUTPUT_CONTROL_POINT_COUNT:
            control = Bits(token, 11, 6);
            return true;
        case SM4_OP_DCL_INPUT_PS:
        case SM4_OP_DCL_INPUT_PS_SIV:
            control = Bits(token, 11, 4);
            return control >= 1 && control <= (version_ == 40 ? 5u : 7u);
        case SM4_OP_DCL_TESS_PARTITIONING:
        case SM4_OP_DCL_TESS_OUTPUT_PRIMITIVE:
            control = Bits(token, 11, 3);
            return control <= 4;
        case SM4_OP_DCL_MAX_OUTPUT_VERTEX_COUNT:
        case SM4_OP_DCL_TEMPS:
        case SM4_OP_DCL_HS_MAX_TESSFACTOR:
        case SM4_OP_DCL_HS_FORK_PHASE_INSTANCE_COUNT:
        case SM4_OP_DCL_HS_JOIN_PHASE_INSTANCE_COUNT:
            return Next(&control);
        case SM4_OP_DCL_INDEXABLE_TEMP:
            // Three words in this order: the number of the array, its size in registers and its
            // components. They are checked in DeclareIndexableTemp.
            return Next(&control) && Next(&instruction->size) && Next(&instruction->components);
        case SM4_OP_HS_FORK_PHASE:
        case SM4_OP_HS_JOIN_PHASE:
            BeginPhase();
            return true;
        default:
            return true;
    }
}

// The next phase of a hull shader declares its registers anew.
void Parser::BeginPhase() {
    // Samplers, resources, UAVs, constants and the depth and coverage flags belong to the whole
    // shader and stay. The sizes of indexable arrays needn't be cleared, since the reset bits keep
    // them from being read.
    tempsDeclared_ = false;
    tempCount_ = 0;
    tempsTotal_ = 0;
    indexableTemps_.reset();
    inputMasks_.fill(0);
    outputMasks_.fill(0);
}

// ---- Operands ----

// Type, components and number of indices, if the instruction may have such an operand.
bool Parser::OperandHead(uint32_t token, SM4Opcode opcode, Use use, SM4Operand* operand) const {
    // Indexed by the two-bit field of the token: 0 means none, 1 means one, 2 means four
    // components. The value 3 has no entry and is refused below.
    constexpr uint8_t componentCounts[] = {0, 1, 4};
    // Depends on the order of the operand types, where newer versions add theirs at the end. The
    // limit also keeps the type inside anyOpcodeStages.
    const uint32_t highestType = version_ == 40   ? SM4_OPERAND_NULL
                                 : version_ == 41 ? SM4_OPERAND_OUTPUT_COVERAGE
                                                  : SM4_OPERAND_COUNT - 1;
    const uint32_t type = Bits(token, 12, 8);
    const uint32_t indexDim = Bits(token, 20, 2);
    const uint32_t components = Bits(token, 0, 2);
    if (type > highestType || indexDim > 2 || components >= std::size(componentCounts)) {
        return false;
    }
    operand->type = static_cast<SM4OperandType>(type);
    operand->indexDim = static_cast<uint8_t>(indexDim);
    operand->components = componentCounts[components];

    const uint8_t stages = anyOpcodeStages[type][use == Use::Dst][indexDim][operand->components];
    if ((stages & stage_) != 0) {
        return true;
    }
    // Reached by operands that are tied to certain opcodes. A sampler with four components isn't
    // in the table, but passes here for GATHER4, while SAMPLE needs a sampler without components.
    return std::any_of(
        std::begin(operandRules), std::end(operandRules), [&](const OperandRule& rule) {
            return rule.type == type && rule.use == use && rule.indexDim == indexDim &&
                   rule.components == operand->components && (rule.stages & stage_) != 0 &&
                   opcode >= rule.firstOpcode && opcode <= rule.lastOpcode;
        });
}

// Reads the extra token for negation and absolute value, if there is one. Both flags are cleared
// first, because the record may still hold those of an earlier instruction.
bool Parser::Modifiers(uint32_t token, SM4Operand* operand) {
    constexpr uint32_t kModifierToken = 1;
    operand->negate = false;
    operand->absolute = false;
    if ((token & kExtended) == 0) {
        return true;
    }
    // One such token is allowed, of kind 1, with bit 6 for negate and bit 7 for absolute: 0xC1
    // sets both. A value above 3 in bits 6 to 13 means something else and is refused.
    uint32_t extended;
    if (!Next(&extended) || (extended & kExtended) != 0 || Bits(extended, 0, 6) != kModifierToken ||
        Bits(extended, 6, 8) > 3) {
        return false;
    }
    operand->negate = Bits(extended, 6, 1) != 0;
    operand->absolute = Bits(extended, 7, 1) != 0;
    return true;
}

// The token for modifiers is read even here, so that its form is checked, but a destination with
// either modifier is refused.
bool Parser::Dst(SM4Opcode opcode, uint32_t number, SM4Operand* operand) {
    uint32_t token;
    if (!Next(&token) || !OperandHead(token, opcode, Use::Dst, operand) ||
        !Modifiers(token, operand) || operand->negate || operand->absolute) {
        return false;
    }
    // The division's remainder isn't written.
    if (opcode == SM4_OP_IDIV && number == 1 && operand->type != SM4_OPERAND_NULL) {
        return false;
    }
    // These two have nothing to select, so whatever the token has in the bits of the mask is
    // dropped. DeclareOutput relies on a mask of 0 for the depth output.
    const bool single = operand->indexDim == 0 && (operand->type == SM4_OPERAND_OUTPUT_DEPTH ||
                                                   operand->type == SM4_OPERAND_PRIMITIVE_ID);
    // Must be set before Indices is called, because the check of output registers compares this
    // mask with the declared components.
    operand->mask = single ? 0 : static_cast<uint8_t>(Bits(token, 4, 4));
    if (operand->indexDim != 0 && Bits(token, 2, 2) != 0) {
        return false;  // only a mask selects what is written
    }
    // With two indices, the first chooses an array or a vertex and must be a plain number in a
    // destination; only the second may depend on an address. It can be tested only after Indices
    // has set it.
    return Indices(token, opcode, operand) &&
           (operand->indexDim != 2 || !operand->index[0].relative);
}

// Checks the form and the place of the operand, then its selection of components, and last reads
// either the immediate words or the indices. Those words come straight after the operand's own
// tokens.
bool Parser::Src(SM4Opcode opcode, const SM4OpcodeInfo& info, uint32_t number,
                 SM4Operand* operand) {
    uint32_t token;
    if (!Next(&token) || !OperandHead(token, opcode, Use::Src, operand) ||
        !Modifiers(token, operand) || !IsSourceKind(opcode, number, operand->type)) {
        return false;
    }
    const bool immediate =
        operand->type == SM4_OPERAND_IMMEDIATE32 || operand->type == SM4_OPERAND_IMMEDIATE64;
    // Sources have no mask, but Register is given this field, which could still hold a value from
    // an earlier use of the record.
    operand->mask = 0;
    operand->swizzle = VMGI_SWIZZLE_XYZW;
    if (operand->components == 4) {
        enum : uint32_t { kMask = 0, kSwizzle = 1, kOneComponent = 2 };
        switch (Bits(token, 2, 2)) {
            case kMask:
                // Declarations and immediates have no selection, and registers must have one.
                if (immediate ? Bits(token, 4, 4) != 0 : !IsDeclaration(opcode)) {
                    return false;
                }
                break;
            case kSwizzle:
                operand->swizzle = static_cast<uint8_t>(Bits(token, 4, 8));
                break;
            case kOneComponent:
                operand->swizzle = static_cast<uint8_t>(Bits(token, 4, 2) * 0x55);
                // Multiplying by 0x55 copies the two bits into all four places: component 2
                // becomes 0xAA, which reads z four times.
                break;
            default:
                return false;
        }
        // For an immediate, only the mode kMask with an empty mask is left: its words are already
        // in the order of the components.
        if (immediate && Bits(token, 2, 2) != kMask) {
            return false;
        }
    }
    if (immediate) {
        // An opcode without a data type gives the words no meaning, so it can't have immediates.
        return info.dataType != SM4DataType::None && Immediate(operand);
    }
    if (!Indices(token, opcode, operand)) {
        return false;
    }
    // The registers for these must be known while parsing. By the operand rules both have exactly
    // one index, so index[0] has been set.
    const bool fixed = operand->type == SM4_OPERAND_SAMPLER || operand->type == SM4_OPERAND_LABEL;
    return !fixed || !operand->index[0].relative;
}

bool Parser::Immediate(SM4Operand* operand) {
    // One word for each component. A 64-bit immediate has four components by its rule, and its two
    // values fill the same four words.
    for (uint32_t i = 0; i < operand->components; i++) {
        if (!Next(&operand->immediate[i])) {
            return false;
        }
    }
    return true;
}

// Reads the indices in order and then checks the register they name. That check has to wait for
// both, since a register in an indexable array is judged by the array and the position together.
bool Parser::Indices(uint32_t token, SM4Opcode opcode, SM4Operand* operand) {
    for (uint32_t i = 0; i < operand->indexDim; i++) {
        // The forms are in three bits each: bits 22 to 24 for the first index and 25 to 27 for the
        // second.
        if (!Index(Bits(token, 22 + 3 * i, 3), opcode, &operand->index[i])) {
            return false;
        }
    }
    return operand->indexDim == 0 || Register(opcode, *operand);
}

// Reads one index: a number, an address register, or a number followed by an address register. For
// cb0[r1.x + 4] the second index gets the value 4, relative set, and an address of type temp,
// component 0, register 1. Other forms are refused.
bool Parser::Index(uint32_t form, SM4Opcode opcode, SM4Index* index) {
    enum : uint32_t { kNumber = 0, kRelative = 2, kNumberAndRelative = 3 };
    index->value = 0;
    index->relative = false;
    if (form != kNumber && form != kRelative && form != kNumberAndRelative) {
        return false;
    }
    if (form != kRelative && !Next(&index->value)) {
        return false;
    }
    if (form == kNumber) {
        return true;
    }

    // The address register has plain numbers as indices and gives one component.
    constexpr uint32_t kOneComponent = 2;
    index->relative = true;
    // Starts as zeros, because Register reads its mask and relative flags, and nothing below sets
    // them.
    SM4Operand address{};
    uint32_t token;
    // The address is a full operand with its own head. Its indices must have form 0, a plain
    // number, so an address can't depend on another address and Index needn't call itself.
    // Immediates fall out because they have no index.
    if (!Next(&token) || !OperandHead(token, opcode, Use::Src, &address) ||
        !Modifiers(token, &address) || address.components != 4 ||
        Bits(token, 2, 2) != kOneComponent || address.indexDim == 0 || Bits(token, 22, 3) != 0 ||
        (address.indexDim == 2 && Bits(token, 25, 3) != 0) || address.type == SM4_OPERAND_SAMPLER ||
        address.type == SM4_OPERAND_RESOURCE) {
        return false;
    }
    for (uint32_t i = 0; i < address.indexDim; i++) {
        if (!Next(&address.index[i].value)) {
            return false;
        }
    }
    index->address = {address.type, static_cast<uint8_t>(Bits(token, 4, 2)), address.indexDim,
                      address.index[0].value, address.index[1].value};
    // The address register must exist too: r5.x as an address is refused when only four temps are
    // declared.
    return Register(opcode, address);
}

// Whether the registers that the operand names are there. Of a relative index, that holds for the
// number that the address is added to.
bool Parser::Register(SM4Opcode opcode, const SM4Operand& operand) const {
    // Operands with one index go straight to RegisterNumber. With two, the first is checked here
    // by type and the second is then handed on as the register.
    const SM4Index& first = operand.index[0];
    if (operand.indexDim == 1) {
        return RegisterNumber(opcode, operand.type, operand.mask, first.value, first.relative);
    }
    switch (operand.type) {
        case SM4_OPERAND_CONSTANT_BUFFER:
            if (first.value >= kMaxConstantBuffers) {
                return false;
            }
            break;
        case SM4_OPERAND_INDEXABLE_TEMP:
            // The order matters: the range guards the bitset, and the bit guards the size, which
            // has no value before the declaration. If an array has 8 registers, position 7 passes
            // and 8 is refused; a relative position isn't compared, as the sum is known only at
            // run time.
            if (first.value >= kMaxTemps || !indexableTemps_[first.value] ||
                (!first.relative && !operand.index[1].relative &&
                 operand.index[1].value >= indexableSizes_[first.value])) {
                return false;
            }
            break;
        default:  // a vertex of the primitive; in a declaration, how many there are
            // Vertices are numbered from 0, so 31 is the last one that can be used, while a
            // declaration states a count and may say 32.
            if (first.value > kMaxPrimitiveVertices ||
                (first.value == kMaxPrimitiveVertices && !IsDeclaration(opcode))) {
                return false;
            }
            break;
    }
    return RegisterNumber(opcode, operand.type, operand.mask, operand.index[1].value,
                          operand.index[1].relative);
}

bool Parser::RegisterNumber(SM4Opcode opcode, SM4OperandType type, uint32_t mask, uint32_t number,
                            bool relative) const {
    // A declaration names a register that isn't noted yet, so only the range can be asked of it.
    const bool declares = IsDeclaration(opcode);
    switch (type) {
        case SM4_OPERAND_TEMP:
            // Before DCL_TEMPS, and again at the start of a hull shader phase, the count is 0 and
            // no temp passes.
            return number < tempCount_;
        case SM4_OPERAND_INPUT:
        case SM4_OPERAND_INPUT_CONTROL_POINT:
        case SM4_OPERAND_INPUT_PATCH_CONSTANT:
            return number < inputLimit_;
        case SM4_OPERAND_OUTPUT:
            // Each component written must have been declared: with 0x3 declared, a mask of 0x7
            // leaves 0x4 and is refused. The limit goes first because it is at most kMaxRegisters
            // and so keeps the array access in range.
            return number < outputLimit_ &&
                   (declares || relative || (mask & ~outputMasks_[number]) == 0);
        case SM4_OPERAND_SAMPLER:
            return number < kMaxSamplers && (declares || samplers_[number]);
        case SM4_OPERAND_RESOURCE:
            return number < kMaxResources && (declares || relative || resources_[number]);
        case SM4_OPERAND_UAV:
            return number < kMaxUavs && (declares || uavs_[number]);
        case SM4_OPERAND_IMMEDIATE_CONSTANT_BUFFER:
            // With an address only the presence of constants can be checked; a plain number must
            // be below the count of vectors.
            return relative ? constantVectors_ != 0 : number < constantVectors_;
        default:
            return true;
    }
}

// ---- Declarations ----

bool Parser::DeclarationForm(const SM4Instruction& instruction) const {
    // Declarations without an operand have no row in the table, so what src[0] holds for them
    // doesn't matter.
    const SM4Operand& operand = instruction.dstCount != 0 ? instruction.dst[0] : instruction.src[0];
    // Also true for an index that the operand doesn't have, so both can be asked for without
    // reading a flag left from an earlier instruction.
    const auto fixed = [&operand](uint32_t i) {
        return operand.indexDim <= i || !operand.index[i].relative;
    };
    bool hasRule = false;
    for (const DeclarationRule& rule : declarationRules) {
        if (rule.opcode == instruction.opcode && (rule.stages & stage_) != 0) {
            hasRule = true;
            if (rule.indexDim == operand.indexDim && fixed(0) && fixed(1)) {
                return true;
            }
        }
    }
    // Without a row for this opcode in this stage there is nothing to fulfil. With rows of which
    // none fits, the declaration is refused.
    return !hasRule;
}

// Refuses both a slot that is out of range and one that was declared before. The size comes first,
// because test throws for a position outside the bitset.
bool Parser::DeclareOnce(uint32_t index, auto* declared) {
    if (index >= declared->size() || declared->test(index)) {
        return false;
    }
    declared->set(index);
    return true;
}

// Notes the components of a register, each of which may be declared once.
bool Parser::DeclareComponents(std::array<uint8_t, kMaxRegisters>* masks, uint32_t limit,
                               const SM4Operand& operand) {
    // The register is the last index; in a geometry input such as v[3][1], the 3 is the number of
    // vertices and 1 the register.
    if (operand.indexDim == 0) {
        return false;
    }
    const uint32_t reg = operand.index[operand.indexDim - 1].value;
    // A register may be declared in parts: 0x3 and then 0xC fit together, but 0x4 after that
    // overlaps and is refused. An empty mask declares nothing and is refused as well.
    if (reg >= limit || operand.mask == 0 || ((*masks)[reg] & operand.mask) != 0) {
        return false;
    }
    (*masks)[reg] |= operand.mask;
    return true;
}

// Outputs with a register number are noted by component. Those without one are depth and coverage,
// and each of them may be declared once.
bool Parser::DeclareOutput(const SM4Operand& operand) {
    if (operand.indexDim != 0) {
        return DeclareComponents(&outputMasks_, outputLimit_, operand);
    }
    // What isn't depth is taken for coverage here, so the null operand, which has no index either,
    // must be turned away before the flag is set.
    bool* declared =
        operand.type == SM4_OPERAND_OUTPUT_DEPTH ? &depthDeclared_ : &coverageDeclared_;
    if (*declared || operand.mask != 0 || operand.type == SM4_OPERAND_NULL) {
        return false;
    }
    *declared = true;
    return true;
}

// Uses the dimension and the sample count that Control took from the first token, and reads one
// more word with the four return types.
bool Parser::DeclareResource(SM4Instruction* instruction) {
    constexpr uint32_t k2DMultisample = 4;
    constexpr uint32_t k2DMultisampleArray = 9;
    constexpr uint32_t kLastTexture = 10;
    uint32_t types;
    if (!Next(&types)) {
        return false;
    }
    for (uint32_t i = 0; i < 4; i++) {
        // Four bits for each component, lowest first: 0x5555 gives type 5 to all four. Zero isn't
        // a type, and the types 7 to 9 come with model 5.
        const uint32_t type = Bits(types, 4 * i, 4);
        if (type < 1 || type > (HasModel5() ? 9u : 6u)) {
            return false;
        }
        instruction->returnType[i] = static_cast<uint8_t>(type);
    }
    const uint32_t dimension = instruction->control;
    const bool multisampled = dimension == k2DMultisample || dimension == k2DMultisampleArray;
    // A sample count is allowed only for the two multisampled dimensions. The slot is noted last,
    // after the rest has passed.
    return dimension >= 1 && dimension <= kLastTexture &&
           (multisampled || instruction->size == 0) &&
           DeclareOnce(instruction->src[0].index[0].value, &resources_);
}

bool Parser::DeclareIndexRange(SM4Instruction* instruction) {
    const SM4Operand& operand = instruction->dst[0];
    if (operand.indexDim == 0 || operand.type == SM4_OPERAND_TEMP ||
        operand.type == SM4_OPERAND_INDEXABLE_TEMP) {
        return false;
    }
    const uint32_t limit = operand.type == SM4_OPERAND_OUTPUT ? outputLimit_ : inputLimit_;
    const uint32_t first = operand.index[operand.indexDim - 1].value;
    // The count is compared first, so the subtraction can't wrap. With a limit of 16 and a first
    // register of 14, a count of 2 passes and 3 is refused.
    return Next(&instruction->control) && instruction->control <= limit &&
           first <= limit - instruction->control;
}

bool Parser::DeclareIndexableTemp(const SM4Instruction& instruction) {
    // Plain temps and all arrays share one budget of 4096 registers, and tempsTotal_ never exceeds
    // it, so the subtraction can't wrap. After 96 temps, an array may have at most 4000.
    if (instruction.size < 1 || instruction.size > kMaxTemps - tempsTotal_ ||
        instruction.components < 1 || instruction.components > 4) {
        return false;
    }
    tempsTotal_ += instruction.size;
    if (!DeclareOnce(instruction.control, &indexableTemps_)) {
        return false;
    }
    indexableSizes_[instruction.control] = static_cast<uint16_t>(instruction.size);
    return true;
}

// Works in two steps: the first switch reads the system value for the opcodes that have one after
// their operand, and the second checks and notes what is declared.
bool Parser::Declare(SM4Instruction* instruction) {
    const SM4Operand& dst = instruction->dst[0];
    // Means something only for declarations that have a source; the cases for the others don't use
    // it.
    const uint32_t slot = instruction->src[0].index[0].value;
    switch (instruction->opcode) {
        case SM4_OP_DCL_INPUT_SGV:
        case SM4_OP_DCL_INPUT_SIV:
        case SM4_OP_DCL_INPUT_PS_SGV:
        case SM4_OP_DCL_INPUT_PS_SIV:
        case SM4_OP_DCL_OUTPUT_SGV:
        case SM4_OP_DCL_OUTPUT_SIV: {
            uint32_t name;
            // Only the lower 16 bits are the name. The highest one allowed depends on the model
            // and on the order of the SM4SystemValue values.
            if (!Next(&name) ||
                (name & 0xFFFF) > (HasModel5() ? SM4_SYSTEM_TESS_LAST : SM4_SYSTEM_SAMPLE_INDEX)) {
                return false;
            }
            instruction->systemValue = static_cast<SM4SystemValue>(name & 0xFFFF);
            break;
        }
        default:
            break;
    }

    uint32_t token;
    switch (instruction->opcode) {
        case SM4_OP_DCL_RESOURCE:
            return DeclareResource(instruction);
        case SM4_OP_DCL_CONSTANT_BUFFER:
            return slot < kMaxConstantBuffers;
        case SM4_OP_DCL_SAMPLER:
            return DeclareOnce(slot, &samplers_);
        case SM4_OP_DCL_INDEX_RANGE:
            return DeclareIndexRange(instruction);
        case SM4_OP_DCL_INPUT:
            // Inputs without an index, such as the primitive's number, have no register and aren't
            // noted.
            return dst.indexDim == 0 || DeclareComponents(&inputMasks_, inputLimit_, dst);
        case SM4_OP_DCL_INPUT_SGV:
        case SM4_OP_DCL_INPUT_SIV:
        case SM4_OP_DCL_INPUT_PS:
        case SM4_OP_DCL_INPUT_PS_SGV:
        case SM4_OP_DCL_INPUT_PS_SIV:
            return DeclareComponents(&inputMasks_, inputLimit_, dst);
        case SM4_OP_DCL_OUTPUT:
        case SM4_OP_DCL_OUTPUT_SGV:
        case SM4_OP_DCL_OUTPUT_SIV:
            return DeclareOutput(dst);
        case SM4_OP_DCL_TEMPS:
            // Arrays may have been declared before, so their registers count against the same
            // limit.
            if (tempsDeclared_ || instruction->control > kMaxTemps - tempsTotal_) {
                return false;
            }
            tempsDeclared_ = true;
            tempCount_ = instruction->control;
            tempsTotal_ += tempCount_;
            return true;
        case SM4_OP_DCL_INDEXABLE_TEMP:
            return DeclareIndexableTemp(*instruction);
        case SM4_OP_DCL_UAV_TYPED:
            // One word with the return types follows, of which the first four bits are checked.
            // Typed, raw and structured UAVs share one set of slots, so a slot can't be declared
            // again as another kind.
            return Next(&token) && Bits(token, 0, 4) >= 1 && Bits(token, 0, 4) <= 9 &&
                   DeclareOnce(slot, &uavs_);
        case SM4_OP_DCL_UAV_RAW:
            return DeclareOnce(slot, &uavs_);
        case SM4_OP_DCL_UAV_STRUCTURED:
            return Next(&token) && token != 0 && DeclareOnce(slot, &uavs_);
        case SM4_OP_DCL_RESOURCE_RAW:
            return DeclareOnce(slot, &resources_);
        case SM4_OP_DCL_RESOURCE_STRUCTURED:
            // The word behind the operand is the size of a structure, which can't be zero. The
            // slots are shared with the typed and raw resources.
            return Next(&token) && token != 0 && DeclareOnce(slot, &resources_);
        default:
            return true;
    }
}

}  // namespace

// Fills the shader as it goes. On false it holds whatever was read up to the refusal, with the
// refused instruction as the last entry, so the caller must not use it.
bool ShaderParseSM4_Parse(std::span<const uint32_t> tokens, SM4Shader* shader, SM4Models models) {
    *shader = {};
    Parser parser(tokens);
    if (!parser.Header(models, shader)) {
        return false;
    }
    while (!parser.AtEnd()) {
        // The limit is tested before an entry is added. Data blocks get an entry too and count
        // towards it. The pointer to the new entry stays good during the call, because Instruction
        // adds nothing to this list.
        if (shader->instructions.size() == SM4_MAX_INSTRUCTIONS ||
            !parser.Instruction(&shader->instructions.emplace_back(), shader)) {
            return false;
        }
    }
    return parser.AllBlocksClosed();
}

// Gives only the verdict, for models 4.0 and 4.1, and also demands that the stream is of the
// expected kind. The length is in bytes and must make whole words; a stream too short for a header
// is refused by Header.
bool ShaderParseSM4_Validate(VMGIProgramKind kind, const uint32_t* tokens, size_t lengthBytes) {
    if (lengthBytes % sizeof(uint32_t) != 0) {
        return false;
    }
    SM4Shader shader;
    Parser parser({tokens, lengthBytes / sizeof(uint32_t)});
    if (!parser.Header(SM4Models::Four, &shader) || shader.kind != kind) {
        return false;
    }
    // One record serves for all instructions, so the memory needed doesn't grow with their number.
    // It starts as zeros because some fields are read before an instruction has set them, such as
    // src[0] in Declare.
    SM4Instruction instruction{};
    for (uint32_t count = 0; !parser.AtEnd(); count++) {
        // The same limit as in ShaderParseSM4_Parse: exactly SM4_MAX_INSTRUCTIONS pass, and one
        // more is refused before it is read.
        if (count == SM4_MAX_INSTRUCTIONS || !parser.Instruction(&instruction, &shader)) {
            return false;
        }
    }
    return parser.AllBlocksClosed();
}
