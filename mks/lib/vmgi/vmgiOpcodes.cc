/*
 * Builds the table of opcode properties at compile time from the rows of vmgiOpcodes.inc and
 * answers lookups by opcode number.
 */
#include "mks/lib/vmgi/vmgiOpcodes.h"

#include <array>
#include <cstddef>

#include "lib/panic/panic.h"

namespace {

// Bits for the last column of a row; the macro below splits them into separate bools.
enum Flags : uint8_t {
    kTexture = 1,
    kBranch = 2,
    kCloses = 4,
    kOpens = 8,
};

constexpr std::array<VMGIOpcodeInfo, VMGI_OPCODE_COUNT> opcodes = {{
#define VMGI_OPCODE(number, name, dst, src, type, flags) \
    {#name,                                              \
     VMGI_OP_##name,                                     \
     dst,                                                \
     src,                                                \
     ((flags)&kTexture) != 0,                            \
     ((flags)&kBranch) != 0,                             \
     ((flags)&kCloses) != 0,                             \
     ((flags)&kOpens) != 0,                              \
     VMGISourceType::type},
#include "mks/lib/vmgi/vmgiOpcodes.inc"
#undef VMGI_OPCODE
}};

// If the row for opcode 5 were missing, 6 would stand in its place and the build would stop.
// Lookups index the table directly and rely on this.
constexpr bool InOrder() {
    for (std::size_t i = 0; i < opcodes.size(); i++) {
        if (opcodes[i].opcode != i) {
            return false;
        }
    }
    return true;
}
static_assert(InOrder(), "a row's place is its opcode");

}  // namespace

// Takes a plain number, so a value that is no opcode may be asked for and gives null.
const VMGIOpcodeInfo* VMGIOpcode_GetInfo(uint32_t opcode) {
    return opcode < opcodes.size() ? &opcodes[opcode] : nullptr;
}

// Only for opcodes whose row names a source type: None ends in NOT_REACHED, as an unknown number
// does.
VMGISourceType VMGIOpcode_SourceType(VMGIOpcode opcode) {
    const VMGIOpcodeInfo* info = VMGIOpcode_GetInfo(opcode);
    if (info == nullptr || info->sourceType == VMGISourceType::None) {
        NOT_REACHED();
    }
    return info->sourceType;
}

// Relies on the double opcodes being numbered in one run from DADD to FTOD.
bool VMGIOpcode_IsDouble(VMGIOpcode opcode) {
    return opcode >= VMGI_OP_DADD && opcode <= VMGI_OP_FTOD;
}
