// Disks, CD-ROMs and floppies: their list, what their drivers do, and INT 13h.
//
// Drivers poll, and move all data through one transfer buffer.
#pragma once

#include "firmware/pci.h"
#include "firmware/services.h"

enum class DriveKind : uint8_t { Floppy, Disk, CDROM };
enum class Direction : uint8_t { Read, Write };
enum class SCSIResult : uint8_t { Good, UnitAttention, Failed };

inline constexpr uint32_t kSectorBytes = 512;
inline constexpr uint32_t kCDBlockBytes = 2048;
inline constexpr uint32_t kTransferBytes = 32 * KiB;
extern uint8_t* transferBuffer;  // aligned to a page

struct Geometry {
    uint16_t cylinders;
    uint8_t heads;
    uint8_t sectors;
};

struct SCSICommand {
    uint8_t cdb[16];  // padded with zeros
    uint8_t cdbBytes;
    Direction direction;
    uint32_t dataBytes;  // in the transfer buffer
};

struct Drive {
    DriveKind kind;
    PCIAddress adapter;  // 0 for a floppy
    uint8_t unit;        // its place at the adapter, as "bios.hddOrder" counts
    uint32_t registers;  // the driver's own: a port or an address
    void* state;         // likewise
    uint32_t blockBytes;
    uint64_t blocks;    // 0 for a CD-ROM
    Geometry geometry;  // zeros: Drives_Add works it out

    // Moves blocks that fit into the transfer buffer. Never null.
    bool (*transfer)(const Drive& drive, uint64_t block, uint32_t count, Direction direction);
    // Only for drives that scsi.h serves.
    SCSIResult (*execute)(const Drive& drive, const SCSICommand& command);

    uint8_t number;  // for INT 13h; kNoDriveNumber until it has one
};
inline constexpr uint8_t kNoDriveNumber = 0xFF;
inline constexpr uint8_t kFirstDiskNumber = 0x80;
inline constexpr uint8_t kBootCDNumber = 0xE0;

// Finds the drives and numbers floppies and disks, and tells INT 11h of the floppies.
void Drives_Init();
// For drivers. Drives with blocks of another size than their kind's usual one are left out.
void Drives_Add(const Drive& drive);

using Drives = List<Drive, 128>;
Drives& Drives_GetAll();
uint32_t Drives_Count(DriveKind kind);
// Null when no drive has the number.
Drive* Drives_Find(uint8_t number);
// Any number of blocks, from or to anywhere in memory.
bool Drives_Transfer(const Drive& drive, uint64_t block, uint32_t count, uint8_t* data,
                     Direction direction);

// Has a CD-ROM play floppy drive 0 with the image that begins at that block. The real floppies
// follow it.
const Drive& Drives_EmulateFloppy(const Drive& disc, uint32_t block, const Geometry& geometry);
void Drives_EndEmulation();

void Drives_Serve(Frame* frame);
