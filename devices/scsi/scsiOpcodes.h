// Names and directions of operation codes, for logs and for devices that filter commands.
#pragma once

#include <array>
#include <cstdint>

#include "lib/scsiCdb/scsiDefs.h"

struct SCSICmdInfo {
    uint8_t opcode;
    SCSIDirection direction;
    const char* name;  // may be null
};
extern const std::array<SCSICmdInfo, 256> scsiCmdInfo;  // by opcode

// The name that every target knows, else "*UNKNOWN (0x..)*". It lives as long as the process.
const char* SCSIOpcodes_GetName(uint8_t opcode);
