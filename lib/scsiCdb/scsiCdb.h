// What a SCSI command descriptor block (CDB) asks for, and what sense data tells. Pure functions.
//
// A `cdb` is at least as long as the group of its operation code says.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "lib/scsiCdb/scsiDefs.h"

const char* SCSICdb_GetName(const uint8_t* cdb);
SCSIDirection SCSICdb_GetDirection(const uint8_t* cdb);

// The bytes of the command's data phase, or -1 when the CDB doesn't tell. `parameters` is the start
// of that data, as far as the caller has it: FORMAT UNIT asks for its header first.
int64_t SCSICdb_GetXferLength(const uint8_t* cdb, std::span<const uint8_t> parameters,
                              uint32_t blockSize);

// Groups without a length of their own. Both values are above every real length.
inline constexpr uint32_t kSCSICdbReservedGroup = 64;
inline constexpr uint32_t kSCSICdbVendorGroup = 65;
uint32_t SCSICdb_GetGroupLength(uint8_t opcode);

// A READ or WRITE of any CDB size.
struct SCSITransfer {
    uint64_t firstBlock;
    uint32_t numBlocks;
    bool read;
};
bool SCSICdb_IsRead(uint8_t opcode);
bool SCSICdb_IsWrite(uint8_t opcode);
std::optional<SCSITransfer> SCSICdb_ParseTransfer(const uint8_t* cdb);  // empty for other commands
// Writes the 10-byte form where the numbers fit, else the 16-byte one. Returns the length.
uint32_t SCSICdb_BuildTransfer(const SCSITransfer& transfer,
                               std::span<uint8_t, kSCSIMaxCdbLength> cdb);

// From sense data in the fixed or the descriptor format; zeros for what the data doesn't hold.
SCSISense SCSICdb_DecodeSense(std::span<const uint8_t> data);
std::array<uint8_t, SCSI_SENSE_FIXED_LENGTH> SCSICdb_EncodeSense(SCSISense sense);
