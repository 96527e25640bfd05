// What the drives of IDE and AHCI have in common.
#pragma once

#include "firmware/drives.h"

enum ATACommand : uint8_t {
    ATA_READ_SECTORS = 0x20,
    ATA_READ_SECTORS_EXT = 0x24,
    ATA_READ_DMA_EXT = 0x25,
    ATA_WRITE_SECTORS = 0x30,
    ATA_WRITE_SECTORS_EXT = 0x34,
    ATA_WRITE_DMA_EXT = 0x35,
    ATA_PACKET = 0xA0,
    ATA_IDENTIFY_PACKET = 0xA1,
    ATA_IDENTIFY = 0xEC,
};

// The status register.
inline constexpr uint8_t kATAError = 0x01;
inline constexpr uint8_t kATADataRequest = 0x08;
inline constexpr uint8_t kATABusy = 0x80;

inline constexpr uint8_t kATAUseLBA = 0x40;  // of the device register
inline constexpr int kATASenseKeyShift = 4;  // of an ATAPI drive's error register
inline constexpr uint32_t kATAPICDBBytes = 12;

// Adds the disk whose answer to IDENTIFY DEVICE is in the transfer buffer.
inline void ATA_AddDisk(Drive drive) {
    constexpr uint32_t kSectors28 = 2 * 60, kCommandSets = 2 * 83, kSectors48 = 2 * 100;
    constexpr uint32_t kSectorSizes = 2 * 106;
    constexpr uint16_t kHas48Bits = 1 << 10, kValidMask = 0xC000, kValid = 0x4000, kLong = 1 << 12;
    if ((Field<uint16_t>(transferBuffer, kSectorSizes) & (kValidMask | kLong)) ==
        (kValid | kLong)) {
        return;  // INT 13h has sectors of 512 bytes
    }
    drive.kind = DriveKind::Disk;
    drive.blockBytes = kSectorBytes;
    drive.blocks = Field<uint16_t>(transferBuffer, kCommandSets) & kHas48Bits
                       ? Field<uint64_t>(transferBuffer, kSectors48)
                       : Field<uint32_t>(transferBuffer, kSectors28);
    Drives_Add(drive);
}
