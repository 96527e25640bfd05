/*
 * Gathers what a shader declares while it is being generated and turns it into a token stream,
 * phase by phase. Declarations wait in the record's tables and instructions in `body` until a
 * phase ends; then the declarations go to `main` and the body is appended behind them, so they
 * precede the instructions that use them although they become known only along the way.
 * VMGIProgram_Create empties the tables, VMGIProgramBeginPhase closes one phase and opens the
 * next, and VMGIProgram_Finalize closes the last one, completes the header and moves the stream
 * out. Once `failed` is set, neither of these two writes anything more.
 */
#include "mks/lib/vmgi/vmgiProgram.h"

#include <bit>
#include <initializer_list>
#include <new>
#include <utility>

#include "lib/panic/panic.h"
#include "mks/lib/vmgi/vmgiProgramInt.h"

namespace {

// Tokens before the first item. The first holds this number in its low byte and, once finished,
// the count of the tokens behind the header above it; the second holds the program kind.
constexpr uint32_t kHeaderTokens = 2;
// A property with its marker value is left out of the stream. ResetDeclarations stores the markers
// and WriteInputs compares with them, so both must use the same one for a field.
constexpr uint32_t kNotSet = UINT32_MAX;
constexpr uint32_t kTessDomainNotSet = 3;
constexpr uint32_t kTessPartitioningNotSet = 4;
constexpr uint32_t kTessOutputPrimitiveNotSet = 4;

// What may follow the two tokens that every declaration has.
struct DeclarationParts {
    uint8_t mask = VMGI_MASK_XYZW;
    uint32_t interpolation = 0;
    bool comparison = false;
    // A pointer, so that a dimension of 0, such as constant buffer slot 0, differs from having no
    // dimension.
    const uint32_t* dimension = nullptr;
    const VMGIProgramInput* semantic = nullptr;
    // It has no flag in the first token: a reader expects the word whenever the file is
    // VMGI_FILE_RESOURCE, so it must be set for that file and for no other.
    const VMGIResourceInfo* resource = nullptr;
};

// Packs a resource into one word: the dimension from bit 0, the return types from bits 8, 12, 16
// and 20, the sample count from bit 25. The last return type has five bits where the others have
// four. The dimension isn't masked, so it has to fit into eight bits.
uint32_t ResourceWord(const VMGIResourceInfo& info) {
    return info.dimension | (info.returnType[0] & 0xFu) << 8 | (info.returnType[1] & 0xFu) << 12 |
           (info.returnType[2] & 0xFu) << 16 | (info.returnType[3] & 0x1Fu) << 20 |
           (info.sampleCount & 0x7Fu) << 25;
}

// The optional words follow in a fixed order: dimension, semantic, resource. ReadDeclaration in
// vmgiReader.cc takes them in the same order, so a change here needs one there.
void Declare(VMGITokens* main, VMGIRegFile file, uint32_t first, uint32_t last,
             const DeclarationParts& parts = {}) {
    // Counts the two fixed tokens as well: an input with a semantic has length 3, one with an
    // array size too has 4.
    const uint32_t length = 2 + (parts.dimension != nullptr) + (parts.semantic != nullptr) +
                            (parts.resource != nullptr);
    main->push_back(VMGI_ITEM_DECLARATION | length << 3 | file << 11 | (parts.mask & 0xFu) << 16 |
                    (parts.interpolation & 0xF) << 20 | uint32_t{parts.comparison} << 24 |
                    uint32_t{parts.dimension != nullptr} << 25 |
                    uint32_t{parts.semantic != nullptr} << 26);
    // Both ends are inclusive and have 16 bits each: registers 2 to 5 become 0x00050002.
    main->push_back((first & 0xFFFF) | last << 16);
    if (parts.dimension != nullptr) {
        main->push_back(*parts.dimension & 0xFFFF);
    }
    if (parts.semantic != nullptr) {
        main->push_back((parts.semantic->semantic & 0xFF) | (parts.semantic->semanticIndex & 0xFFFF)
                                                                << 8);
    }
    if (parts.resource != nullptr) {
        main->push_back(ResourceWord(*parts.resource));
    }
}

// What an input carries besides its mask and semantic: nothing, its interpolation mode, or its
// array size as the dimension.
enum class InputForm { Plain, Interpolated, Array };

// Writes one declaration for each register, not ranges, since neighbours may differ in mask and
// semantic. Outputs take this way too, in the plain form.
void DeclareInputs(VMGITokens* main, VMGIRegFile file, std::span<const VMGIProgramInput> inputs,
                   InputForm form) {
    for (const VMGIProgramInput& input : inputs) {
        // The parts point into `inputs`; Declare copies the values into the stream before it
        // returns.
        DeclarationParts parts{.mask = input.mask, .semantic = &input};
        if (form == InputForm::Interpolated) {
            parts.interpolation = input.interpolation;
        } else if (form == InputForm::Array) {
            parts.dimension = &input.arraySize;
        }
        Declare(main, file, input.reg, input.reg, parts);
    }
}

void DeclareRanges(VMGITokens* main, VMGIRegFile file, const VMGIRangeSet& set) {
    for (const VMGIRegisterRange& range : set.Used()) {
        Declare(main, file, range.first, range.last);
    }
}

// The length counts the property's own token: one value gives 2, the four values of an index range
// give 5.
void Property(VMGITokens* main, VMGIPropertyId id, std::initializer_list<uint32_t> values) {
    const uint32_t length = 1 + static_cast<uint32_t>(values.size());
    main->push_back(VMGI_ITEM_PROPERTY | length << 3 | id << 11);
    main->insert(main->end(), values);
}

void PropertyUnless(VMGITokens* main, VMGIPropertyId id, uint32_t value, uint32_t notSet) {
    if (value != notSet) {
        Property(main, id, {value});
    }
}

// The program kind decides which register files are declared, in which form, and which properties
// may appear. A property that was set for a kind that doesn't list it here is silently left out.
void WriteInputs(const VMGIProgram& program, VMGITokens* main) {
    switch (program.kind) {
        case VMGI_PROGRAM_VERTEX:
            DeclareInputs(main, VMGI_FILE_INPUT, program.inputs.Used(), InputForm::Plain);
            break;
        case VMGI_PROGRAM_PIXEL:
            DeclareInputs(main, VMGI_FILE_INPUT, program.inputs.Used(), InputForm::Interpolated);
            PropertyUnless(main, VMGI_PROPERTY_PIXEL_USES_POSITION, program.pixelUsesPosition, 0);
            PropertyUnless(main, VMGI_PROPERTY_KNOWN_SHADER, program.knownShader, 0);
            break;
        case VMGI_PROGRAM_GEOMETRY:
            DeclareInputs(main, VMGI_FILE_INPUT, program.inputs.Used(), InputForm::Array);
            PropertyUnless(main, VMGI_PROPERTY_GS_INPUT_PRIMITIVE, program.gsInputPrimitive,
                           kNotSet);
            PropertyUnless(main, VMGI_PROPERTY_GS_OUTPUT_TOPOLOGY, program.gsOutputTopology,
                           kNotSet);
            PropertyUnless(main, VMGI_PROPERTY_GS_MAX_OUTPUT_VERTICES, program.gsMaxOutputVertices,
                           kNotSet);
            break;
        case VMGI_PROGRAM_HULL:
            DeclareInputs(main, VMGI_FILE_INPUT, program.inputs.Used(), InputForm::Array);
            DeclareInputs(main, VMGI_FILE_INPUT_CONTROL_POINT, program.controlPoints.Used(),
                          InputForm::Array);
            PropertyUnless(main, VMGI_PROPERTY_INPUT_CONTROL_POINTS, program.inputControlPointCount,
                           kNotSet);
            PropertyUnless(main, VMGI_PROPERTY_OUTPUT_CONTROL_POINTS,
                           program.outputControlPointCount, kNotSet);
            PropertyUnless(main, VMGI_PROPERTY_TESS_DOMAIN, program.tessDomain, kTessDomainNotSet);
            PropertyUnless(main, VMGI_PROPERTY_TESS_PARTITIONING, program.tessPartitioning,
                           kTessPartitioningNotSet);
            PropertyUnless(main, VMGI_PROPERTY_TESS_OUTPUT_PRIMITIVE, program.tessOutputPrimitive,
                           kTessOutputPrimitiveNotSet);
            if (program.maxTessFactor != 0.0f) {
                // The stream has only 32-bit words, so the factor travels as the bits of the
                // float: 64.0 becomes 0x42800000.
                Property(main, VMGI_PROPERTY_MAX_TESS_FACTOR,
                         {std::bit_cast<uint32_t>(program.maxTessFactor)});
            }
            PropertyUnless(main, VMGI_PROPERTY_FORK_INSTANCE_COUNT, program.forkInstanceCount,
                           kNotSet);
            break;
        case VMGI_PROGRAM_DOMAIN:
            DeclareInputs(main, VMGI_FILE_INPUT_CONTROL_POINT, program.controlPoints.Used(),
                          InputForm::Array);
            DeclareInputs(main, VMGI_FILE_PATCH_CONSTANT, program.patchConstants.Used(),
                          InputForm::Array);
            // The mask also says whether the register is used at all, so no separate flag is
            // needed.
            if (program.domainPointMask != 0) {
                Declare(main, VMGI_FILE_DOMAIN_POINT, 0, 0, {.mask = program.domainPointMask});
            }
            PropertyUnless(main, VMGI_PROPERTY_INPUT_CONTROL_POINTS, program.inputControlPointCount,
                           kNotSet);
            PropertyUnless(main, VMGI_PROPERTY_TESS_DOMAIN, program.tessDomain, kTessDomainNotSet);
            break;
        default:
            NOT_REACHED();
    }
}

// `literalsWritten` isn't reset between phases. If the first phase wrote 3 literals and the table
// holds 5 when the second ends, only entries 3 and 4 are written then. A reader numbers literals
// by counting them, so writing one twice would shift all later numbers.
void WriteImmediates(VMGIProgram* program, VMGITokens* main) {
    for (; program->literalsWritten < program->literals.count; program->literalsWritten++) {
        const VMGIProgramLiteral& literal = program->literals.entries[program->literalsWritten];
        // All four words are written, however many of them are in use, hence the fixed length of
        // 5.
        main->push_back(VMGI_ITEM_IMMEDIATE | (1 + 4) << 3 | literal.kind << 18);
        main->insert(main->end(), literal.words.begin(), literal.words.end());
    }
    if (program->icb.count != 0) {
        // The length field is wider here than in a declaration and reaches up to bit 17: a full
        // table of 4096 words gives 4097, which eight bits couldn't hold.
        main->push_back(VMGI_ITEM_IMMEDIATE | (1 + program->icb.count) << 3 |
                        VMGI_LITERAL_CONSTANT_BUFFER << 18);
        main->insert(main->end(), program->icb.Used().begin(), program->icb.Used().end());
    }
}

// Has to run when the phase's instructions are complete, as temporaries, literals and ranges may
// be added until then, and before ResetDeclarations empties the tables.
void WriteDeclarations(VMGIProgram* program) {
    VMGITokens* main = &program->main;
    WriteInputs(*program, main);
    DeclareInputs(main, VMGI_FILE_OUTPUT, program->outputs.Used(), InputForm::Plain);
    // A count of 5 declares registers 0 to 4. Without the check a count of 0 would wrap around.
    if (program->tempCount != 0) {
        Declare(main, VMGI_FILE_TEMP, 0, program->tempCount - 1);
    }
    DeclareRanges(main, VMGI_FILE_CONST, program->floatConsts);
    DeclareRanges(main, VMGI_FILE_STATE_CONST, program->stateConsts);
    DeclareRanges(main, VMGI_FILE_INT_CONST, program->intConsts);
    DeclareRanges(main, VMGI_FILE_BOOL_CONST, program->boolConsts);
    for (uint32_t slot = 0; slot < VMGI_MAX_CONSTANT_BUFFERS; slot++) {
        if (program->constantBufferDeclared[slot]) {
            // The slot goes into the dimension and the range covers the vectors: slot 2 with 16
            // vectors is declared as 0 to 15 with dimension 2.
            Declare(main, VMGI_FILE_CONSTANT_BUFFER, 0, program->constantBufferSize[slot] - 1,
                    {.dimension = &slot});
        }
    }
    // Spares programs without such arrays the walk over all 4096 numbers.
    if (program->indexableTempDeclared.any()) {
        for (uint32_t array = 0; array < VMGI_MAX_INDEXABLE_TEMPS; array++) {
            if (program->indexableTempDeclared[array]) {
                const VMGIProgramIndexableTemp& temp = program->indexableTemps[array];
                Declare(main, VMGI_FILE_INDEXABLE_TEMP, 0, temp.size - 1,
                        {.mask = temp.mask, .dimension = &array});
            }
        }
    }

    WriteImmediates(program, main);

    for (const VMGIProgramSampler& sampler : program->samplers.Used()) {
        Declare(main, VMGI_FILE_SAMPLER, sampler.index, sampler.index,
                {.comparison = sampler.comparison});
    }
    for (const VMGIProgramResource& resource : program->resources.Used()) {
        Declare(main, VMGI_FILE_RESOURCE, resource.index, resource.index,
                {.resource = &resource.info});
    }
    if (program->loopCounterUsed != 0) {
        Declare(main, VMGI_FILE_LOOP_COUNTER, 0, program->loopCounterUsed - 1);
    }
    // Each of these files has a single register, declared as register 0 when its flag is set.
    const struct {
        bool used;
        VMGIRegFile file;
    } single[] = {
        {program->primitiveIdUsed, VMGI_FILE_PRIMITIVE_ID},
        {program->depthOutputUsed, VMGI_FILE_DEPTH_OUTPUT},
        {program->coverageOutputUsed, VMGI_FILE_COVERAGE_OUTPUT},
        {program->outputControlPointIdUsed, VMGI_FILE_OUTPUT_CONTROL_POINT_ID},
        {program->forkInstanceIdUsed, VMGI_FILE_FORK_INSTANCE_ID},
    };
    for (const auto& reg : single) {
        if (reg.used) {
            Declare(main, reg.file, 0, 0);
        }
    }
    for (const VMGIIndexRange& range : program->indexRanges.Used()) {
        // The first word holds the file in its low bits, the mask in bits 27 to 30 and the flag in
        // bit 31. VMGIReader_IndexRange unpacks the same layout.
        Property(main, VMGI_PROPERTY_INDEX_RANGE,
                 {range.file | (range.mask & 0xFu) << 27 | uint32_t{range.twoDimensional} << 31,
                  range.first, range.index1, range.count});
    }
}

// Empties what is declared for each phase anew.
void ResetDeclarations(VMGIProgram* program) {
    // What isn't listed here goes on through the phases: the next input and output registers, the
    // literals, the state references and the instruction count. Table entries keep their old
    // contents; the counts and bitsets alone decide what counts as declared.
    program->inputs.count = 0;
    program->controlPoints.count = 0;
    program->patchConstants.count = 0;
    program->outputs.count = 0;
    program->tempCount = 0;
    program->tempMap.fill(0);
    program->samplers.count = 0;
    program->resources.count = 0;
    program->loopCounterUsed = 0;
    program->primitiveIdUsed = false;
    program->depthOutputUsed = false;
    program->coverageOutputUsed = false;
    program->outputControlPointIdUsed = false;
    program->forkInstanceIdUsed = false;
    program->domainPointMask = 0;
    program->icb.count = 0;
    program->floatConsts.count = 0;
    program->stateConsts.count = 0;
    program->intConsts.count = 0;
    program->boolConsts.count = 0;
    program->constantBufferDeclared.reset();
    program->indexableTempDeclared.reset();
    program->gsInputPrimitive = kNotSet;
    program->gsOutputTopology = kNotSet;
    program->gsMaxOutputVertices = kNotSet;
    program->pixelUsesPosition = 0;
    program->knownShader = 0;
    program->inputControlPointCount = kNotSet;
    program->outputControlPointCount = kNotSet;
    program->tessDomain = kTessDomainNotSet;
    program->tessPartitioning = kTessPartitioningNotSet;
    program->tessOutputPrimitive = kTessOutputPrimitiveNotSet;
    program->maxTessFactor = 0.0f;
    program->forkInstanceCount = kNotSet;
    program->indexRanges.count = 0;
}

void AppendBody(VMGIProgram* program) {
    program->main.insert(program->main.end(), program->body.begin(), program->body.end());
    program->body.clear();
}

}  // namespace

VMGIProgramPtr VMGIProgram_Create(VMGIProgramKind kind) {
    // Not zeroed: counts say which entries of the tables are set, so most of their pages are never
    // touched.
    VMGIProgramPtr program(new (MKSMemMgrSafeMalloc(MKSMemTag::Shim3D, sizeof(VMGIProgram)))
                               VMGIProgram);
    // The placement new leaves plain fields undefined, so a new field needs its first value here
    // or, if it belongs to a phase, in ResetDeclarations.
    program->kind = kind;
    program->failed = false;
    program->instructionCount = 0;
    program->phase = 0;
    program->nextInput = 0;
    program->nextOutput = 0;
    program->literals.count = 0;
    program->literalsWritten = 0;
    program->literalSteps = 0;
    ResetDeclarations(program.get());
    // The part of the first token that holds the size stays 0 until VMGIProgram_Finalize.
    program->main = {kHeaderTokens, kind & 0xFu};
    return program;
}

void VMGIProgram_Destroy(VMGIProgram* program) {
    if (program != nullptr) {
        // The record was built by placement new in memory from the manager, so the destructor,
        // which frees the token buffers, is called by hand and the memory goes back under the tag
        // it was taken with.
        program->~VMGIProgram();
        MKSMemMgrFree(MKSMemTag::Shim3D, program);
    }
}

void VMGIProgramBeginPhase(VMGIProgram* program, VMGIPhase phase) {
    if (program->failed) {
        return;
    }
    // The order makes the stream: declarations of the old phase, its instructions, then the phase
    // token, behind which the next phase's declarations will land. Resetting before writing would
    // lose the old declarations.
    WriteDeclarations(program);
    ResetDeclarations(program);
    AppendBody(program);
    program->phase = phase;
    program->main.push_back(VMGI_ITEM_PHASE | phase << 3);
}

bool VMGIProgram_Finalize(VMGIProgram* program, VMGIProgramResult* result, VMGIInputMap* inputs,
                          std::vector<VMGIOutputSemantic>* outputs) {
    *result = {};
    // Cleared before the check for failure, so a refused program leaves the caller with empty
    // answers and not with old ones.
    if (inputs != nullptr) {
        inputs->fill({});
    }
    if (outputs != nullptr) {
        outputs->clear();
    }
    if (program->failed) {
        return false;
    }

    WriteDeclarations(program);
    AppendBody(program);
    // The low byte already holds 2. With 10 tokens in all the header becomes 8 << 8 | 2, that is
    // 0x802. This must follow AppendBody, or the instructions wouldn't be counted, and precede the
    // move.
    program->main[0] |= static_cast<uint32_t>(program->main.size() - kHeaderTokens) << 8;
    result->tokens = std::move(program->main);
    result->stateRefs = std::move(program->stateRefs);

    if (inputs != nullptr) {
        // Only the last phase's inputs are still in the table, as each new phase empties it. The
        // register serves as index, so it must be below VMGI_MAX_REGISTERS.
        for (const VMGIProgramInput& input : program->inputs.Used()) {
            (*inputs)[input.reg] = {input.semantic, input.semanticIndex, true};
        }
    }
    if (outputs != nullptr) {
        for (const VMGIProgramInput& output : program->outputs.Used()) {
            outputs->push_back({output.semantic, output.semanticIndex});
        }
    }
    return true;
}
