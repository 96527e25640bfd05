/*
 * Walks a token stream item by item and sums up what a program uses. VMGIReader_Init checks the
 * header and sets the position behind it; each VMGIReader_Next then decodes one item into
 * `reader->item` through a Cursor, which answers with zeros past the end and remembers that it
 * did. Such an item is reported as VMGI_ITEM_BROKEN and ends the walk, so the decoding functions
 * needn't check every token. VMGI_AnalyzeProgram drives this loop, passes each item to AnalyzeItem
 * and stops at the first one that is broken or out of range. The bit positions mirror those that
 * vmgiProgram.cc writes.
 */
#include "mks/lib/vmgi/vmgiReader.h"

#include <algorithm>

namespace {

constexpr uint32_t kHeaderTokens = 2;
// Position of the transformed position in the table of VMGI_SemanticFromDeclUsage; the two must
// agree.
constexpr uint32_t kUsageTransformedPosition = 9;

// Takes `count` bits from bit `low` up: Bits(0x802, 8, 4) is 8. `count` must be below 32, as a
// shift by the full width is undefined.
constexpr uint32_t Bits(uint32_t token, unsigned low, unsigned count) {
    return token >> low & ((1u << count) - 1);
}

// Reads the low four bits as two's complement, so 7 stays 7, 8 becomes -8 and 15 becomes -1.
// Higher bits are masked off, so callers can pass a word that is merely shifted.
constexpr int8_t Signed4(uint32_t value) {
    return static_cast<int8_t>((value & 0xF) >= 8 ? (value & 0xF) - 16 : value & 0xF);
}

// Reads forward. Beyond the end there are zeros, and `broken` says so.
struct Cursor {
    std::span<const uint32_t> tokens;
    uint32_t position;
    uint32_t end;
    // Once set it stays set, so one look after the whole item is decoded is enough.
    bool broken = false;

    uint32_t Next() {
        if (position >= end) {
            broken = true;
            return 0;
        }
        return tokens[position++];
    }
};

// Decodes the register that supplies a relative index. The layout follows that of a source, but
// where a source has its swizzle only the two bits of a single component are read.
VMGIAddress ReadAddress(Cursor* cursor) {
    const uint32_t token = cursor->Next();
    VMGIAddress address;
    address.used = true;
    address.file = static_cast<VMGIRegFile>(Bits(token, 0, 5));
    address.component = static_cast<uint8_t>(Bits(token, 22, 2));
    address.index0 = Bits(token, 7, 15);
    // The stream doesn't tell an address register without an index from register 0 of its file.
    address.indexDim = 1;
    if (Bits(token, 6, 1) != 0) {
        // The second index has a token of its own and sits in its upper half.
        address.indexDim = 2;
        address.index1 = cursor->Next() >> 16;
    }
    return address;
}

// Reads what follows an operand's first token, in stream order: the address for the first index,
// then the token of the second index, then the address for that one. The caller knows from its own
// token whether the first two are there; whether the last is there stands in bit 0 of the second
// index's token.
void ReadIndices(Cursor* cursor, bool relative, bool second, VMGIEmitOperand* operand) {
    operand->indexDim = 1;
    if (relative) {
        operand->rel0 = ReadAddress(cursor);
    }
    if (second) {
        operand->indexDim = 2;
        const uint32_t token = cursor->Next();
        operand->index1 = token >> 16;
        if ((token & 1) != 0) {
            operand->rel1 = ReadAddress(cursor);
        }
    }
}

// A destination has a 4-bit write mask, which leaves 16 bits for its index; a source has 15, as
// its swizzle and modifiers need more room. The flags for relative and second index therefore sit
// at different bits in ReadDst and ReadSrc.
VMGIEmitOperand ReadDst(Cursor* cursor) {
    const uint32_t token = cursor->Next();
    VMGIEmitOperand operand;
    operand.file = static_cast<VMGIRegFile>(Bits(token, 0, 5));
    operand.writeMask = static_cast<uint8_t>(Bits(token, 5, 4));
    operand.index0 = Bits(token, 11, 16);
    ReadIndices(cursor, Bits(token, 9, 1) != 0, Bits(token, 10, 1) != 0, &operand);
    return operand;
}

VMGIEmitOperand ReadSrc(Cursor* cursor) {
    const uint32_t token = cursor->Next();
    VMGIEmitOperand operand;
    operand.file = static_cast<VMGIRegFile>(Bits(token, 0, 5));
    operand.swizzle = static_cast<uint8_t>(Bits(token, 22, 8));
    operand.absolute = Bits(token, 30, 1) != 0;
    operand.negate = Bits(token, 31, 1) != 0;
    operand.index0 = Bits(token, 7, 15);
    ReadIndices(cursor, Bits(token, 5, 1) != 0, Bits(token, 6, 1) != 0, &operand);
    return operand;
}

// Flags in the first token tell which optional words follow, and the file tells whether a resource
// word does. The words must be taken in the order in which Declare writes them, since each read
// moves the cursor on.
VMGIDeclaration ReadDeclaration(Cursor* cursor, uint32_t token) {
    VMGIDeclaration declaration{};
    declaration.file = static_cast<VMGIRegFile>(Bits(token, 11, 5));
    declaration.mask = static_cast<uint8_t>(Bits(token, 16, 4));
    declaration.interpolation = static_cast<VMGIInterpolation>(Bits(token, 20, 4));
    declaration.comparison = Bits(token, 24, 1) != 0;
    const uint32_t range = cursor->Next();
    // The cast keeps the lower half: 0x00050002 gives first 2 and last 5.
    declaration.first = static_cast<uint16_t>(range);
    declaration.last = static_cast<uint16_t>(range >> 16);
    if (Bits(token, 25, 1) != 0) {
        declaration.dimension = static_cast<uint16_t>(cursor->Next());
    }
    if (Bits(token, 26, 1) != 0) {
        const uint32_t semantic = cursor->Next();
        declaration.hasSemantic = true;
        declaration.semantic = static_cast<VMGISemantic>(Bits(semantic, 0, 8));
        declaration.semanticIndex = static_cast<uint16_t>(Bits(semantic, 8, 16));
    }
    if (declaration.file == VMGI_FILE_RESOURCE) {
        const uint32_t word = cursor->Next();
        // The inverse of ResourceWord in vmgiProgram.cc, with the fifth bit for the last return
        // type.
        declaration.resource = {static_cast<VMGIResourceDimension>(Bits(word, 0, 8)),
                                {static_cast<VMGIReturnType>(Bits(word, 8, 4)),
                                 static_cast<VMGIReturnType>(Bits(word, 12, 4)),
                                 static_cast<VMGIReturnType>(Bits(word, 16, 4)),
                                 static_cast<VMGIReturnType>(Bits(word, 20, 5))},
                                static_cast<uint8_t>(Bits(word, 25, 7))};
    }
    return declaration;
}

VMGIImmediateBlock ReadImmediate(Cursor* cursor, uint32_t token) {
    const uint32_t length = Bits(token, 3, 15);
    const uint32_t words = length == 0 ? 0 : length - 1;
    // The words are taken as a block and not through Next, so the remaining room has to be checked
    // here. The length includes the item's own token, so 0 can't occur in a well-formed item.
    if (length == 0 || words > cursor->end - cursor->position) {
        cursor->broken = true;
        return {};
    }
    // A view into the caller's tokens, not a copy: it is valid only as long as they are.
    const auto data = cursor->tokens.subspan(cursor->position, words);
    cursor->position += words;
    return {0, static_cast<VMGILiteralKind>(Bits(token, 18, 4)), data};
}

// Label, extended token, destinations and sources follow the first token in this order. The
// instruction is filled in place and the reader uses the same one again, so entries of `dst` and
// `src` beyond the counts may still hold operands of an earlier instruction.
void ReadInstruction(Cursor* cursor, uint32_t token, VMGIInstruction* instruction) {
    instruction->opcode = static_cast<VMGIOpcode>(Bits(token, 11, 8));
    instruction->saturate = Bits(token, 19, 1) != 0;
    instruction->testNonZero = Bits(token, 28, 1) != 0;
    instruction->hasLabel = Bits(token, 26, 1) != 0;
    instruction->label = instruction->hasLabel ? Bits(cursor->Next(), 0, 24) : 0;
    // Without the token everything in it reads as 0: target 0 and no offset. With 0x0F100 the
    // offsets are 1, -1 and 0.
    const uint32_t extended = Bits(token, 27, 1) != 0 ? cursor->Next() : 0;
    instruction->textureTarget = static_cast<uint8_t>(extended);
    instruction->texelOffset = {Signed4(extended >> 8), Signed4(extended >> 12),
                                Signed4(extended >> 16)};
    instruction->dstCount = static_cast<uint8_t>(Bits(token, 20, 2));
    instruction->srcCount = static_cast<uint8_t>(Bits(token, 22, 4));
    // The count fields can hold up to 3 and 15, more than the arrays may have room for, so this
    // check must come before the loops.
    if (instruction->dstCount > instruction->dst.size() ||
        instruction->srcCount > instruction->src.size()) {
        cursor->broken = true;
        return;
    }
    for (uint32_t i = 0; i < instruction->dstCount; i++) {
        instruction->dst[i] = ReadDst(cursor);
        // The stream has these flags once for each instruction, while the operands carry them
        // themselves: saturation goes to every destination, the test for non-zero to the first
        // source.
        instruction->dst[i].saturate = instruction->saturate;
    }
    for (uint32_t i = 0; i < instruction->srcCount; i++) {
        instruction->src[i] = ReadSrc(cursor);
    }
    if (instruction->srcCount != 0) {
        instruction->src[0].testNonZero = instruction->testNonZero;
    }
}

VMGIProperty ReadProperty(Cursor* cursor, uint32_t token) {
    VMGIProperty property{};
    const uint32_t length = Bits(token, 3, 8);
    property.id = static_cast<VMGIPropertyId>(Bits(token, 11, 8));
    // The length includes the property's own token, so an index range with length 5 has 4 values.
    // More values than the array holds make the item broken.
    if (length == 0 || length - 1 > property.values.size()) {
        cursor->broken = true;
        return property;
    }
    property.count = static_cast<uint8_t>(length - 1);
    for (uint32_t i = 0; i < property.count; i++) {
        property.values[i] = cursor->Next();
    }
    return property;
}

// Notes the highest register of each file and the semantics of inputs and outputs. False means
// that a file or register has no place in the tables.
bool AnalyzeDeclaration(const VMGIDeclaration& declaration, VMGIProgramInfo* info) {
    if (declaration.first > declaration.last) {
        // An empty range declares nothing and is passed over without an error.
        return true;
    }
    if (declaration.file >= info->highestRegister.size()) {
        return false;
    }
    int16_t& highest = info->highestRegister[declaration.file];
    // The table holds signed 16-bit numbers so that -1 can stand for a file without declarations;
    // larger registers are capped at 0x7FFF. The maximum is needed because a file can be declared
    // in several ranges and phases.
    highest = std::max(highest, static_cast<int16_t>(std::min<uint16_t>(declaration.last, 0x7FFF)));

    const bool input = declaration.file == VMGI_FILE_INPUT;
    if (input || declaration.file == VMGI_FILE_OUTPUT) {
        auto& semantics = input ? info->inputSemantic : info->outputSemantic;
        // As `first` isn't above `last`, checking `last` covers the whole range.
        if (declaration.last >= semantics.size()) {
            return false;
        }
        std::fill(semantics.begin() + declaration.first, semantics.begin() + declaration.last + 1,
                  static_cast<uint8_t>(declaration.semantic));
    } else if (declaration.file == VMGI_FILE_INDEXABLE_TEMP) {
        // One past the highest array number, not the number of declarations: arrays 0 and 3 alone
        // give 4.
        info->indexableArrayCount =
            std::max<uint32_t>(info->indexableArrayCount, declaration.dimension + 1u);
    }
    return true;
}

// The instructions that compare the sampled value with a reference; their resources are noted
// apart.
bool Compares(VMGIOpcode opcode) {
    return opcode == VMGI_OP_SAMPLE_C || opcode == VMGI_OP_SAMPLE_C_LZ ||
           opcode == VMGI_OP_GATHER4_C || opcode == VMGI_OP_GATHER4_PO_C;
}

bool AnalyzeInstruction(const VMGIInstruction& instruction, VMGIProgramInfo* info) {
    // The opcode field has eight bits, so a stream can carry numbers from VMGI_OPCODE_COUNT up to
    // 255, which no instruction has.
    if (instruction.opcode >= VMGI_OPCODE_COUNT) {
        return false;
    }
    info->callCount += instruction.opcode == VMGI_OP_CAL || instruction.opcode == VMGI_OP_CALLC;
    info->subroutineCount += instruction.opcode == VMGI_OP_BGNSUB;
    for (const VMGIEmitOperand& dst : std::span(instruction.dst).first(instruction.dstCount)) {
        info->relativeOutput |= dst.file == VMGI_FILE_OUTPUT && dst.rel0.used;
    }
    for (const VMGIEmitOperand& src : std::span(instruction.src).first(instruction.srcCount)) {
        switch (src.file) {
            case VMGI_FILE_INPUT:
                info->relativeInput |= src.rel0.used;
                // With a relative index the register isn't known here, and `index0` is only its
                // base, so just the direct form is checked.
                if (!src.rel0.used && src.index0 >= info->inputSemantic.size()) {
                    return false;
                }
                break;
            case VMGI_FILE_CONSTANT_BUFFER:
                // For a constant buffer `index1` is the slot and `index0` the vector in it. The
                // masks have 16 bits, one for each slot: slot 3 sets 0x8.
                if (src.index1 >= 16) {
                    return false;
                }
                info->constantBuffersUsed |= static_cast<uint16_t>(1u << src.index1);
                if (src.rel0.used) {
                    info->relativeConstantBuffers |= static_cast<uint16_t>(1u << src.index1);
                }
                break;
            case VMGI_FILE_RESOURCE:
                if (Compares(instruction.opcode)) {
                    if (src.index0 >= info->comparisonResources.size()) {
                        return false;
                    }
                    info->comparisonResources.set(src.index0);
                }
                break;
            default:
                break;
        }
    }
    return true;
}

bool AnalyzeItem(const VMGIItem& item, VMGIProgramInfo* info) {
    switch (item.kind) {
        case VMGI_ITEM_DECLARATION:
            return AnalyzeDeclaration(item.declaration, info);
        case VMGI_ITEM_IMMEDIATE:
            // Literal numbers only grow, so plain assignment leaves the highest: after 3 literals
            // it is 2. An immediate constant buffer behind them gets 3, the number of literals
            // before it; any value but -1 tells that there is one.
            info->highestRegister[item.immediate.kind == VMGI_LITERAL_CONSTANT_BUFFER
                                      ? VMGI_FILE_IMMEDIATE_CB
                                      : VMGI_FILE_IMMEDIATE] =
                static_cast<int16_t>(item.immediate.number);
            return true;
        case VMGI_ITEM_INSTRUCTION:
            return AnalyzeInstruction(item.instruction, info);
        case VMGI_ITEM_PROPERTY:
            if (item.property.id == VMGI_PROPERTY_INDEX_RANGE) {
                // The file has five bits, so the shift stays below 32.
                info->indexRangeFiles |= 1u << VMGIReader_IndexRange(item.property).file;
            }
            return true;
        case VMGI_ITEM_PHASE:
            return true;
        // Broken items end up here, which makes the analysis fail.
        default:
            return false;
    }
}

}  // namespace

// Keeps a view of the tokens, which must outlive the reader. The header gives its own size, so a
// longer one is skipped as a whole. After false the reader has no tokens, and the other functions
// mustn't be called on it.
bool VMGIReader_Init(VMGIReader* reader, std::span<const uint32_t> tokens) {
    *reader = {};
    if (tokens.size() < kHeaderTokens || Bits(tokens[0], 0, 8) < kHeaderTokens) {
        return false;
    }
    reader->tokens = tokens;
    reader->position = Bits(tokens[0], 0, 8);
    return true;
}

VMGIProgramKind VMGIReader_Kind(const VMGIReader* reader) {
    return static_cast<VMGIProgramKind>(Bits(reader->tokens[1], 0, 4));
}

uint32_t VMGIReader_End(const VMGIReader* reader) {
    const uint32_t header = reader->tokens[0];
    // The position behind the last token, as announced by the header: 0x802 gives 2 + 8 = 10. The
    // span may hold fewer tokens or more.
    return Bits(header, 0, 8) + (header >> 8);
}

bool VMGIReader_AtEnd(const VMGIReader* reader) {
    return reader->position >= VMGIReader_End(reader);
}

void VMGIReader_Next(VMGIReader* reader) {
    const uint32_t announced = VMGIReader_End(reader);
    const uint32_t present = static_cast<uint32_t>(reader->tokens.size());
    // Reading stops at whichever comes first, the announced end or the real one.
    Cursor cursor{reader->tokens, reader->position, std::min(announced, present)};
    VMGIItem& item = reader->item;
    const uint32_t token = cursor.Next();
    item.kind = static_cast<uint8_t>(Bits(token, 0, 3));
    switch (item.kind) {
        case VMGI_ITEM_DECLARATION:
            item.declaration = ReadDeclaration(&cursor, token);
            break;
        case VMGI_ITEM_IMMEDIATE:
            item.immediate = ReadImmediate(&cursor, token);
            // Numbered before counting, so the first literal is 0.
            item.immediate.number = reader->literalCount;
            // The immediate constant buffer isn't a literal: those of the next phase follow on.
            reader->literalCount += item.immediate.kind != VMGI_LITERAL_CONSTANT_BUFFER;
            break;
        case VMGI_ITEM_INSTRUCTION:
            ReadInstruction(&cursor, token, &item.instruction);
            item.instruction.number = reader->instructionCount++;
            break;
        case VMGI_ITEM_PROPERTY:
            item.property = ReadProperty(&cursor, token);
            break;
        case VMGI_ITEM_PHASE:
            item.phase = static_cast<VMGIPhase>(token >> 3);
            break;
        default:
            cursor.broken = true;
            break;
    }
    reader->position = cursor.position;
    if (cursor.broken) {
        item.kind = VMGI_ITEM_BROKEN;
        // Jumps to the end, as the start of the next item can't be known after a broken one.
        // VMGIReader_AtEnd then holds, so a loop sees a single broken item and finishes.
        reader->position = announced;
    }
}

// Meant for a property with the id VMGI_PROPERTY_INDEX_RANGE; the values of others would be read
// as something they aren't.
VMGIIndexRange VMGIReader_IndexRange(const VMGIProperty& property) {
    return {static_cast<VMGIRegFile>(Bits(property.values[0], 0, 5)),
            static_cast<uint8_t>(Bits(property.values[0], 27, 4)),
            property.values[0] >> 31 != 0,
            property.values[1],
            property.values[2],
            property.values[3]};
}

bool VMGI_AnalyzeProgram(std::span<const uint32_t> tokens, VMGIProgramKind expectedKind,
                         VMGIProgramInfo* info) {
    *info = {};
    // -1 means that no register of the file was declared, which 0 couldn't say.
    info->highestRegister.fill(-1);
    info->inputSemantic.fill(VMGI_SEMANTIC_UNDECLARED);
    info->outputSemantic.fill(VMGI_SEMANTIC_UNDECLARED);

    VMGIReader reader;
    // The order matters: the kind is in the second token, which is there only if the
    // initialisation succeeded.
    if (!VMGIReader_Init(&reader, tokens) || VMGIReader_Kind(&reader) != expectedKind) {
        return false;
    }
    while (!VMGIReader_AtEnd(&reader)) {
        VMGIReader_Next(&reader);
        info->itemCount++;
        if (!AnalyzeItem(reader.item, info)) {
            // `info` then holds what was gathered up to this item, and `itemCount` includes it.
            return false;
        }
    }
    return true;
}

VMGISemanticName VMGI_SemanticFromDeclUsage(uint32_t usage, uint32_t usageIndex) {
    // By the usages of the device's vertex declarations.
    static constexpr VMGISemantic semantics[] = {
        VMGI_SEMANTIC_POSITION,       // position
        VMGI_SEMANTIC_BLEND_WEIGHT,   // blend weight
        VMGI_SEMANTIC_BLEND_INDICES,  // blend indices
        VMGI_SEMANTIC_NORMAL,         // normal
        VMGI_SEMANTIC_POINT_SIZE,     // point size
        VMGI_SEMANTIC_GENERIC,        // texture coordinates
        VMGI_SEMANTIC_TANGENT,        // tangent
        VMGI_SEMANTIC_BINORMAL,       // binormal
        VMGI_SEMANTIC_TESS_FACTOR,    // tessellation factor
        VMGI_SEMANTIC_POSITION,       // transformed position
        VMGI_SEMANTIC_COLOR,          // colour
        VMGI_SEMANTIC_FOG,            // fog
        VMGI_SEMANTIC_DEPTH,          // depth
        VMGI_SEMANTIC_SAMPLE_INDEX,   // sample
    };
    // An unknown usage isn't refused but becomes a generic semantic with the same index.
    if (usage >= std::size(semantics)) {
        return {VMGI_SEMANTIC_GENERIC, usageIndex};
    }
    const VMGISemantic semantic = semantics[usage];
    // These two exist once, so their index is dropped: usage 9 with index 2 becomes position 0,
    // while usage 5 with index 3 stays generic 3. The test is on the usage and not on the
    // semantic, as an ordinary position keeps its index.
    const bool single = semantic == VMGI_SEMANTIC_POINT_SIZE || usage == kUsageTransformedPosition;
    return {semantic, single ? 0 : usageIndex};
}
