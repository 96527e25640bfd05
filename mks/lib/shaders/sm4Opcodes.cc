/*
 * Expands the instruction list of sm4Opcodes.inc into a table at compile time, with each entry
 * stored at its opcode's number, and looks entries up in it.
 */
#include "mks/lib/shaders/sm4Opcodes.h"

#include <array>
#include <string_view>

namespace {

// Each letter adds a bit, so "vp" gives 1 | 4 = 5. A letter other than v, g, p, c or h counts as
// the domain stage.
constexpr uint8_t Stages(std::string_view letters) {
    uint8_t stages = 0;
    for (const char letter : letters) {
        stages |= letter == 'v'   ? SM4_STAGE_VERTEX
                  : letter == 'g' ? SM4_STAGE_GEOMETRY
                  : letter == 'p' ? SM4_STAGE_PIXEL
                  : letter == 'c' ? SM4_STAGE_COMPUTE
                  : letter == 'h' ? SM4_STAGE_HULL
                                  : SM4_STAGE_DOMAIN;
    }
    return stages;
}

constexpr std::array<SM4OpcodeInfo, SM4_OPCODE_COUNT> BuildTable() {
    std::array<SM4OpcodeInfo, SM4_OPCODE_COUNT> table{};
#define SM4_OPCODE(number, name, dst, src, type, stages, since, saturates) \
    table[number] = {#name, dst, src, SM4DataType::type, Stages(stages), since, saturates};
#include "mks/lib/shaders/sm4Opcodes.inc"
#undef SM4_OPCODE
    return table;
}
constexpr std::array<SM4OpcodeInfo, SM4_OPCODE_COUNT> opcodes = BuildTable();

}  // namespace

// Without the bounds check, a larger number from a token would read past the table.
const SM4OpcodeInfo* ShaderTrans_SM4OpcodeInfo(uint32_t opcode) {
    return opcode < opcodes.size() ? &opcodes[opcode] : nullptr;
}
