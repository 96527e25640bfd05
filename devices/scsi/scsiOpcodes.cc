// The two tables of scsiOpcodes.inc, spread out by operation code.
#include "devices/scsi/scsiOpcodes.h"

#include <string>

#include "lib/string/str.h"

// Expands one list of operation codes twice, each time with the other macro empty: at compile time
// into directions and names, and on the first call into the names for logs. Both tables are
// indexed by the code itself, and an eight-bit code can't miss 256 entries.
constinit const std::array<SCSICmdInfo, 256> scsiCmdInfo = [] {
    std::array<SCSICmdInfo, 256> table = {};
    for (size_t opcode = 0; opcode < table.size(); opcode++) {
        table[opcode].opcode = static_cast<uint8_t>(opcode);
    }
#define TARGET_OPCODE(opcode, name)
#define COMMAND_INFO(opcode, direction, name) \
    table[opcode] = {opcode, SCSI_DIRECTION_##direction, name};
#include "devices/scsi/scsiOpcodes.inc"
#undef COMMAND_INFO
#undef TARGET_OPCODE
    return table;
}();

const char* SCSIOpcodes_GetName(uint8_t opcode) {
    static const std::array<std::string, 256> names = [] {
        std::array<std::string, 256> table;
        for (unsigned i = 0; i < table.size(); i++) {
            // Codes without a row keep this text, such as "*UNKNOWN (0xff)*".
            table[i] = Str_AsprintfOrPanic("*UNKNOWN (0x%02x)*", i);
        }
#define TARGET_OPCODE(opcode, name) table[opcode] = name;
#define COMMAND_INFO(opcode, direction, name)
#include "devices/scsi/scsiOpcodes.inc"
#undef COMMAND_INFO
#undef TARGET_OPCODE
        return table;
    }();
    return names[opcode].c_str();
}
