// A program under construction, and its way into a finished token stream
// (mks/lib/vmgi/vmgiTokens.h).
//
//     VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
//     ... declare and emit with vmgiEmit.h ...
//     VMGIProgramResult result;
//     if (!VMGIProgram_Finalize(program.get(), &result)) {
//         the shader is refused
//     }
//
// **A guest's shader can't end the process.** Where it asks for more than a program holds, or for
// things that contradict each other, the emitter notes the failure in the program and answers with
// something harmless; the translation goes on and VMGIProgram_Finalize reports it. Only what our
// own code alone can cause is a broken invariant.
//
// A program belongs to one thread at a time. Its record is one allocation with fixed tables; only
// the token buffers grow.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mks/lib/vmgi/stateRef.h"
#include "mks/lib/vmgi/vmgiTokens.h"
#include "mks/main/mksMemAllocator.h"

constexpr uint32_t VMGI_MAX_REGISTERS = 32;  // inputs, outputs, control points, patch constants
constexpr uint32_t VMGI_MAX_SAMPLERS = 16;
constexpr uint32_t VMGI_MAX_RESOURCES = 128;
constexpr uint32_t VMGI_MAX_CONSTANT_BUFFERS = 15;
constexpr uint32_t VMGI_MAX_LITERALS = 4096;
constexpr uint32_t VMGI_MAX_ICB_WORDS = 4096;
constexpr uint32_t VMGI_MAX_INDEXABLE_TEMPS = 4096;
constexpr uint32_t VMGI_MAX_INDEX_RANGES = 16;
constexpr uint32_t VMGI_MAX_CONST_RANGES = 32;
constexpr uint32_t VMGI_TEMP_MAP_BITS = 4160;  // temporaries above are never used again
// What the host's compiler takes in a reasonable time. A guest's shader can have many instructions
// for each of its own.
constexpr uint32_t VMGI_MAX_INSTRUCTIONS = 65536;
// How many literals are looked at, in all, for one that has the wanted values: a thousand for each
// instruction of the longest shader, and half a second.
constexpr uint32_t VMGI_MAX_LITERAL_STEPS = 1u << 25;

using VMGITokens = std::vector<uint32_t, MKSMemAllocator<uint32_t, MKSMemTag::Shim3D>>;

struct VMGIProgram;
void VMGIProgram_Destroy(VMGIProgram* program);  // finished or not; ignores null

struct VMGIProgramDeleter {
    void operator()(VMGIProgram* program) const { VMGIProgram_Destroy(program); }
};
using VMGIProgramPtr = std::unique_ptr<VMGIProgram, VMGIProgramDeleter>;

// A finished program.
struct VMGIProgramResult {
    VMGITokens tokens;
    StateRefTable stateRefs;
};

// What a vertex program's input register takes.
struct VMGIInputMapEntry {
    VMGISemantic semantic;
    uint32_t semanticIndex;
    bool present;
};
using VMGIInputMap = std::array<VMGIInputMapEntry, VMGI_MAX_REGISTERS>;  // by register

struct VMGIOutputSemantic {
    VMGISemantic semantic;
    uint32_t semanticIndex;
};

VMGIProgramPtr VMGIProgram_Create(VMGIProgramKind kind);

// Completes the stream and moves it into the result. False if a limit was passed on the way: then
// the result is empty. The program can only be destroyed afterwards, either way.
//
// `inputs` gets the inputs by register, `outputs` the semantics of the outputs in the order in
// which they were declared; both may be null.
[[nodiscard]] bool VMGIProgram_Finalize(VMGIProgram* program, VMGIProgramResult* result,
                                        VMGIInputMap* inputs = nullptr,
                                        std::vector<VMGIOutputSemantic>* outputs = nullptr);

// The rest of this header is the record, for the emitter and for generators that look at what they
// have declared. Nothing but the emitter changes it.

struct VMGIProgramInput {
    VMGISemantic semantic;
    uint32_t semanticIndex;
    uint32_t reg;
    uint32_t arraySize;  // first dimension of an input that has two; number of control points
    VMGIInterpolation interpolation;
    uint8_t mask;  // components used, of an output those written
};

// Declarations of up to `capacity` registers, in the order in which they were asked for. The
// entries beyond `count` aren't set.
template <typename T, uint32_t capacity>
struct VMGIDeclarations {
    uint32_t count;
    std::array<T, capacity> entries;

    bool Full() const { return count == capacity; }
    std::span<T> Used() { return std::span(entries).first(count); }
    std::span<const T> Used() const { return std::span(entries).first(count); }
};

struct VMGIProgramSampler {
    uint32_t index;
    bool comparison;
};

struct VMGIProgramResource {
    uint32_t index;
    VMGIResourceInfo info;
};

struct VMGIProgramLiteral {
    std::array<uint32_t, 4> words;
    uint32_t used;
    VMGILiteralKind kind;
};

struct VMGIRegisterRange {
    uint32_t first;
    uint32_t last;
};
using VMGIRangeSet = VMGIDeclarations<VMGIRegisterRange, VMGI_MAX_CONST_RANGES>;

struct VMGIProgramIndexableTemp {
    uint32_t size;  // registers
    uint8_t mask;
};

struct VMGIProgram {
    VMGIProgramKind kind;
    bool failed;  // a limit was passed: the program won't be finished
    uint32_t instructionCount;

    VMGITokens main;  // header, declarations, and the instructions of finished phases
    VMGITokens body;  // instructions of the current phase
    uint32_t phase;

    uint32_t nextInput;  // registers that the next allocating declaration takes
    uint32_t nextOutput;
    VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS> inputs;
    VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS> controlPoints;
    VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS> patchConstants;
    VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS> outputs;

    uint32_t tempCount;  // one past the highest temporary that was ever in use
    std::array<uint64_t, VMGI_TEMP_MAP_BITS / 64> tempMap;  // a bit is set while it is in use

    VMGIDeclarations<VMGIProgramSampler, VMGI_MAX_SAMPLERS> samplers;
    VMGIDeclarations<VMGIProgramResource, VMGI_MAX_RESOURCES> resources;

    uint32_t loopCounterUsed;
    bool primitiveIdUsed;
    bool depthOutputUsed;
    bool coverageOutputUsed;
    bool outputControlPointIdUsed;
    bool forkInstanceIdUsed;
    uint8_t domainPointMask;  // 0 if it isn't used

    // Literals go on through all phases: each is written once, with the declarations of its phase.
    VMGIDeclarations<VMGIProgramLiteral, VMGI_MAX_LITERALS> literals;
    uint32_t literalsWritten;
    uint32_t literalSteps;  // see VMGI_MAX_LITERAL_STEPS
    VMGIDeclarations<uint32_t, VMGI_MAX_ICB_WORDS> icb;

    StateRefTable stateRefs;
    VMGIRangeSet floatConsts;
    VMGIRangeSet stateConsts;
    VMGIRangeSet intConsts;
    VMGIRangeSet boolConsts;

    std::bitset<VMGI_MAX_CONSTANT_BUFFERS> constantBufferDeclared;
    std::array<uint32_t, VMGI_MAX_CONSTANT_BUFFERS> constantBufferSize;  // in vectors
    std::bitset<VMGI_MAX_INDEXABLE_TEMPS> indexableTempDeclared;
    std::array<VMGIProgramIndexableTemp, VMGI_MAX_INDEXABLE_TEMPS> indexableTemps;

    // Properties. In brackets the value that means that it isn't set.
    uint32_t gsInputPrimitive;         // (UINT32_MAX)
    uint32_t gsOutputTopology;         // (UINT32_MAX)
    uint32_t gsMaxOutputVertices;      // (UINT32_MAX)
    uint32_t pixelUsesPosition;        // (0)
    uint32_t knownShader;              // (0)
    uint32_t inputControlPointCount;   // (UINT32_MAX)
    uint32_t outputControlPointCount;  // (UINT32_MAX)
    uint32_t tessDomain;               // (3)
    uint32_t tessPartitioning;         // (4)
    uint32_t tessOutputPrimitive;      // (4)
    float maxTessFactor;               // (0)
    uint32_t forkInstanceCount;        // (UINT32_MAX)
    VMGIDeclarations<VMGIIndexRange, VMGI_MAX_INDEX_RANGES> indexRanges;
};
