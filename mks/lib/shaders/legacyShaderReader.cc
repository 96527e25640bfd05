#include "mks/lib/shaders/legacyShaderReader.h"

#include <algorithm>

namespace {

// Of an instruction token.
constexpr uint32_t kPredicated = 1u << 28;
// Of a parameter token.
constexpr uint32_t kRelative = 1u << 13;

constexpr uint32_t pixelVersions[] = {LEGACY_PS(1, 0), LEGACY_PS(1, 1), LEGACY_PS(1, 2),
                                      LEGACY_PS(1, 3), LEGACY_PS(1, 4), LEGACY_PS(2, 0),
                                      LEGACY_PS(2, 1), LEGACY_PS(3, 0)};
constexpr uint32_t vertexVersions[] = {LEGACY_VS(1, 0), LEGACY_VS(1, 1), LEGACY_VS(2, 0),
                                       LEGACY_VS(2, 1), LEGACY_VS(3, 0)};

bool Fail(LegacyShaderReader* reader) {
    reader->error = true;
    return false;
}

bool Read(LegacyShaderReader* reader, std::span<uint32_t> words) {
    if (reader->error || words.size() > reader->tokens.size() - reader->position) {
        return Fail(reader);
    }
    std::copy_n(reader->tokens.begin() + static_cast<ptrdiff_t>(reader->position), words.size(),
                words.begin());
    reader->position += words.size();
    return true;
}

bool Read(LegacyShaderReader* reader, uint32_t* word) { return Read(reader, {word, 1}); }

bool Skip(LegacyShaderReader* reader, size_t words) {
    if (words > reader->tokens.size() - reader->position) {
        return Fail(reader);
    }
    reader->position += words;
    return true;
}

uint32_t Major(const LegacyShaderReader& reader) { return reader.version >> 8 & 0xFF; }

// The table has the oldest form of each instruction.
uint8_t SourceCount(const LegacyShaderReader& reader, const LegacyOpcodeInfo& info) {
    const bool pixel = reader.kind == LegacyShaderKind::Pixel;
    if (info.opcode == LEGACY_OP_SINCOS && Major(reader) >= 3) {
        return 1;  // without the two constants of a series
    }
    if (pixel && reader.version == LEGACY_PS(1, 4) &&
        (info.opcode == LEGACY_OP_TEXCOORD || info.opcode == LEGACY_OP_TEX)) {
        return 1;  // the coordinates
    }
    if (pixel && Major(reader) >= 2 && info.opcode == LEGACY_OP_TEX) {
        return 2;  // the coordinates and the sampler
    }
    return info.srcCount;
}

bool ReadDestination(LegacyShaderReader* reader, LegacyShaderInstruction* instruction) {
    if (!Read(reader, &instruction->dst)) {
        return false;
    }
    if (reader->kind == LegacyShaderKind::Pixel || (instruction->dst & kRelative) == 0) {
        return true;
    }
    return Major(*reader) >= 3 ? Read(reader, &instruction->dstAddress) : Fail(reader);
}

bool ReadSource(LegacyShaderReader* reader, LegacyShaderSource* source) {
    if (!Read(reader, &source->token)) {
        return false;
    }
    if ((source->token & kRelative) == 0) {
        return true;
    }
    if (Major(*reader) >= 2) {
        return Read(reader, &source->address);
    }
    source->address = LEGACY_IMPLIED_ADDRESS;
    return true;
}

bool ReadOperands(LegacyShaderReader* reader, LegacyShaderInstruction* instruction) {
    if (instruction->info.dstCount != 0 && !ReadDestination(reader, instruction)) {
        return false;
    }
    if ((instruction->token & kPredicated) != 0 && !Read(reader, &instruction->predicate)) {
        return false;
    }
    for (uint32_t i = 0; i < instruction->info.srcCount; i++) {
        if (!ReadSource(reader, &instruction->src[i])) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool LegacyShaderReader_Init(LegacyShaderReader* reader, std::span<const uint32_t> tokens,
                             LegacyShaderKind kind) {
    *reader = {};
    reader->tokens = tokens;
    reader->kind = kind;
    if (!Read(reader, &reader->version)) {
        return false;
    }
    const std::span<const uint32_t> versions = kind == LegacyShaderKind::Pixel
                                                   ? std::span<const uint32_t>(pixelVersions)
                                                   : std::span<const uint32_t>(vertexVersions);
    if (std::find(versions.begin(), versions.end(), reader->version) == versions.end()) {
        return Fail(reader);
    }
    return true;
}

bool LegacyShaderReader_NextInstruction(LegacyShaderReader* reader,
                                        LegacyShaderInstruction* instruction) {
    *instruction = {};
    if (!Read(reader, &instruction->token)) {
        return false;
    }
    switch (instruction->Opcode()) {
        case LEGACY_OP_DEF:
        case LEGACY_OP_DEFI:
            return Read(reader, instruction->declaration);
        case LEGACY_OP_DEFB:
        case LEGACY_OP_DCL:
            return Read(reader, std::span(instruction->declaration).first(2));
        case LEGACY_OP_COMMENT:
            return Skip(reader, instruction->token >> 16);
        case LEGACY_OP_END:
            return reader->position == reader->tokens.size() ? false : Fail(reader);
        case LEGACY_OP_PHASE:
            return true;
        default:
            break;
    }
    const LegacyOpcodeInfo* info = ShaderTrans_LegacyOpcodeInfo(instruction->Opcode());
    if (info == nullptr) {
        return Fail(reader);
    }
    instruction->info = *info;
    instruction->info.srcCount = SourceCount(*reader, *info);
    return ReadOperands(reader, instruction);
}
