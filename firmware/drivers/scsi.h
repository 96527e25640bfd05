// What SCSI and ATAPI drives have in common. Their adapter's driver only executes commands.
#pragma once

#include "firmware/drives.h"

// Asks what the unit is, and adds it if it is a disk or a CD-ROM. The caller has filled in where
// it is and `execute`.
void SCSI_AddUnit(Drive drive);

// The result of a command that has failed with this sense key.
inline SCSIResult SCSI_ResultOfSense(uint8_t key) {
    constexpr uint8_t kUnitAttention = 0x6;
    return (key & 0xF) == kUnitAttention ? SCSIResult::UnitAttention : SCSIResult::Failed;
}
