// Reading finished programs (vmgiTokens.h), item by item:
//
//     VMGIReader reader;
//     if (!VMGIReader_Init(&reader, tokens)) ...
//     while (!VMGIReader_AtEnd(&reader)) {
//         VMGIReader_Next(&reader);
//         switch (reader.item.kind) ...
//     }
//
// The tokens stay the caller's and must outlive the reader. Any number of readers may walk the same
// program. They trust the emitter that wrote it, but never read beyond the tokens that they were
// given: a program that is cut off ends in an item of kind VMGI_ITEM_BROKEN.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <span>

#include "mks/lib/vmgi/vmgiOpcodes.h"
#include "mks/lib/vmgi/vmgiTokens.h"

constexpr uint8_t VMGI_ITEM_BROKEN = 7;  // beside the kinds of VMGIItemKind; the last item

struct VMGIDeclaration {
    VMGIRegFile file;
    uint8_t mask;
    VMGIInterpolation interpolation;
    bool comparison;  // of a sampler
    uint16_t first;
    uint16_t last;
    // The array size of an input with two indices, the number of control points, the slot of a
    // constant buffer or the number of an indexable array.
    uint16_t dimension;
    bool hasSemantic;
    VMGISemantic semantic;
    uint16_t semanticIndex;
    VMGIResourceInfo resource;
};

struct VMGIImmediateBlock {
    uint32_t number;  // of a literal: its index as an operand of VMGI_FILE_IMMEDIATE
    VMGILiteralKind kind;
    std::span<const uint32_t> words;
};

struct VMGIInstruction {
    uint32_t number;    // labels refer to it
    VMGIOpcode opcode;  // may be beyond VMGI_OPCODE_COUNT in a broken program
    bool saturate;
    bool testNonZero;
    bool hasLabel;
    uint32_t label;
    uint8_t textureTarget;  // 0 if it has none
    std::array<int8_t, 3> texelOffset;
    uint8_t dstCount;
    uint8_t srcCount;
    std::array<VMGIEmitOperand, 2> dst;
    std::array<VMGIEmitOperand, 5> src;
};

struct VMGIProperty {
    VMGIPropertyId id;
    uint8_t count;
    std::array<uint32_t, 8> values;
};

struct VMGIItem {
    uint8_t kind;  // VMGIItemKind; only the member of that kind is set
    VMGIDeclaration declaration;
    VMGIImmediateBlock immediate;
    VMGIInstruction instruction;
    VMGIProperty property;
    VMGIPhase phase;
};

struct VMGIReader {
    std::span<const uint32_t> tokens;
    uint32_t position = 0;  // of the next item
    uint32_t literalCount = 0;
    uint32_t instructionCount = 0;
    VMGIItem item{};
};

// False if the tokens don't begin with a header.
[[nodiscard]] bool VMGIReader_Init(VMGIReader* reader, std::span<const uint32_t> tokens);
VMGIProgramKind VMGIReader_Kind(const VMGIReader* reader);
uint32_t VMGIReader_End(const VMGIReader* reader);  // one past the last token
bool VMGIReader_AtEnd(const VMGIReader* reader);
// Reads the next item into `item`. Call it only while there is one.
void VMGIReader_Next(VMGIReader* reader);

// An index range of a property VMGI_PROPERTY_INDEX_RANGE.
VMGIIndexRange VMGIReader_IndexRange(const VMGIProperty& property);

constexpr uint8_t VMGI_SEMANTIC_UNDECLARED = 36;

// What a renderer must provide for a program.
struct VMGIProgramInfo {
    uint32_t itemCount;
    std::array<uint8_t, 32> inputSemantic;  // by register; VMGI_SEMANTIC_UNDECLARED if it has none
    std::array<uint8_t, 32> outputSemantic;
    uint32_t indexableArrayCount;          // one more than the highest number
    std::bitset<128> comparisonResources;  // read by comparing samples and gathers
    // By register file, -1 if none is declared. For the literals and the immediate constant buffer
    // it is the number of the last block.
    std::array<int16_t, 27> highestRegister;
    uint16_t constantBuffersUsed;      // a bit for each slot
    uint16_t relativeConstantBuffers;  // those read with a relative element
    uint32_t callCount;
    uint32_t subroutineCount;
    bool relativeInput;
    bool relativeOutput;
    uint32_t indexRangeFiles;  // a bit for each register file that has an index range
};

// False if the program isn't of the expected kind or isn't well formed.
[[nodiscard]] bool VMGI_AnalyzeProgram(std::span<const uint32_t> tokens,
                                       VMGIProgramKind expectedKind, VMGIProgramInfo* info);

struct VMGISemanticName {
    VMGISemantic semantic;
    uint32_t index;
};
// What an element of a guest's vertex declaration is to a program. Usages are those of the device's
// vertex declarations, 0 to 13; a higher one counts as a generic element.
VMGISemanticName VMGI_SemanticFromDeclUsage(uint32_t usage, uint32_t usageIndex);
