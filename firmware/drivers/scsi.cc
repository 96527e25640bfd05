// The commands that disks and CD-ROMs understand, on any adapter.
#include "firmware/drivers/scsi.h"

namespace {

enum Opcode : uint8_t {
    INQUIRY = 0x12,
    READ_CAPACITY_10 = 0x25,
    READ_10 = 0x28,
    WRITE_10 = 0x2A,
    READ_16 = 0x88,
    WRITE_16 = 0x8A,
    SERVICE_ACTION_IN_16 = 0x9E,
};
constexpr uint8_t kReadCapacity16 = 0x10;  // a service action

constexpr uint8_t kInquiryBytes = 36;
constexpr uint8_t kTypeDisk = 0x00;
constexpr uint8_t kTypeCDROM = 0x05;

constexpr int kMaxUnitAttentions = 8;

// A drive reports each reset and change of medium once, in place of doing a command.
bool Execute(const Drive& drive, const SCSICommand& command) {
    SCSIResult result = SCSIResult::UnitAttention;
    for (int i = 0; i < kMaxUnitAttentions && result == SCSIResult::UnitAttention; i++) {
        result = drive.execute(drive, command);
    }
    return result == SCSIResult::Good;
}

bool Transfer(const Drive& drive, uint64_t block, uint32_t count, Direction direction) {
    const bool write = direction == Direction::Write;
    SCSICommand command = {.direction = direction, .dataBytes = count * drive.blockBytes};
    if (block + count <= UINT32_MAX) {
        command.cdbBytes = 10;
        command.cdb[0] = write ? WRITE_10 : READ_10;
        Field<uint32_t>(command.cdb, 2) = __builtin_bswap32(block);
        Field<uint16_t>(command.cdb, 7) = __builtin_bswap16(count);
    } else {
        command.cdbBytes = 16;
        command.cdb[0] = write ? WRITE_16 : READ_16;
        Field<uint64_t>(command.cdb, 2) = __builtin_bswap64(block);
        Field<uint32_t>(command.cdb, 10) = __builtin_bswap32(count);
    }
    return Execute(drive, command);
}

// Both answers hold the last block's number and the size of a block.
bool ReadCapacity(Drive* drive) {
    if (!Execute(*drive, {.cdb = {READ_CAPACITY_10}, .cdbBytes = 10, .dataBytes = 8})) {
        return false;
    }
    uint64_t last = __builtin_bswap32(Field<uint32_t>(transferBuffer, 0));
    drive->blockBytes = __builtin_bswap32(Field<uint32_t>(transferBuffer, 4));
    if (last == UINT32_MAX) {
        SCSICommand command = {
            .cdb = {SERVICE_ACTION_IN_16, kReadCapacity16}, .cdbBytes = 16, .dataBytes = 32};
        command.cdb[13] = command.dataBytes;
        if (!Execute(*drive, command)) {
            return false;
        }
        last = __builtin_bswap64(Field<uint64_t>(transferBuffer, 0));
    }
    drive->blocks = last + 1;
    return true;
}

}  // namespace

void SCSI_AddUnit(Drive drive) {
    drive.transfer = Transfer;
    if (!Execute(drive, {.cdb = {INQUIRY, 0, 0, 0, kInquiryBytes},
                         .cdbBytes = 6,
                         .dataBytes = kInquiryBytes})) {
        return;
    }
    if (const uint8_t type = transferBuffer[0]; type == kTypeCDROM) {
        drive.kind = DriveKind::CDROM;
        drive.blockBytes = kCDBlockBytes;
        Drives_Add(drive);
    } else if (type == kTypeDisk && ReadCapacity(&drive)) {
        drive.kind = DriveKind::Disk;
        Drives_Add(drive);
    }
}
