// The chipset's IDE controller, by programmed I/O. A drive's `registers` is its channel's first
// port, and its `unit` is 2 * channel + drive.
#include "firmware/drivers/ata.h"
#include "firmware/drivers/drivers.h"
#include "firmware/drivers/scsi.h"

namespace {

constexpr uint16_t kChannels[] = {0x1F0, 0x170};

enum Port : uint16_t {
    DATA = 0,
    ERROR_AND_FEATURES = 1,
    COUNT = 2,
    LBA_LOW = 3,
    LBA_MID = 4,  // and the next: an ATAPI drive's count of bytes
    LBA_HIGH = 5,
    DEVICE = 6,
    STATUS_AND_COMMAND = 7,
    CONTROL = 0x206,
};
constexpr uint8_t kDeviceFixedBits = 0xA0;
constexpr int kDeviceDriveShift = 4;
constexpr uint8_t kControlNoInterrupts = 0x02;
constexpr uint8_t kNobodyAnswers = 0xFF;
constexpr uint32_t kBlocksOf28Bits = 1 << 28;

// ATAPI drives never show DRDY, so only BSY is awaited.
uint8_t AwaitStatus(const Drive& drive) {
    uint8_t status;
    const bool idle = WaitUntil([&] {
        status = In8(drive.registers + STATUS_AND_COMMAND);
        return !(status & kATABusy) || status == kNobodyAnswers;
    });
    return idle ? status : kATAError;
}

bool AwaitData(const Drive& drive) {
    return (AwaitStatus(drive) & (kATADataRequest | kATAError)) == kATADataRequest;
}

void Select(const Drive& drive, uint8_t bits = 0) {
    Out8(drive.registers + DEVICE, kDeviceFixedBits | drive.unit % 2 << kDeviceDriveShift | bits);
}

void MoveData(const Drive& drive, uint8_t* data, uint32_t bytes, Direction direction) {
    uint32_t words = (bytes + 1) / 2;
    if (direction == Direction::Read) {
        asm volatile("rep insw" : "+D"(data), "+c"(words) : "d"(drive.registers + DATA) : "memory");
    } else {
        asm volatile("rep outsw"
                     : "+S"(data), "+c"(words)
                     : "d"(drive.registers + DATA)
                     : "memory");
    }
}

bool MoveSectors(const Drive& drive, ATACommand command, uint32_t count, Direction direction) {
    Out8(drive.registers + STATUS_AND_COMMAND, command);
    for (uint32_t i = 0; i < count; i++) {
        if (!AwaitData(drive)) {
            return false;
        }
        MoveData(drive, transferBuffer + i * kSectorBytes, kSectorBytes, direction);
    }
    return !(AwaitStatus(drive) & kATAError);
}

void SetAddress(const Drive& drive, uint8_t count, uint32_t lba) {
    Out8(drive.registers + COUNT, count);
    Out8(drive.registers + LBA_LOW, lba);
    Out8(drive.registers + LBA_MID, lba >> 8);
    Out8(drive.registers + LBA_HIGH, lba >> 16);
}

bool Transfer(const Drive& drive, uint64_t block, uint32_t count, Direction direction) {
    const bool wide = block + count >= kBlocksOf28Bits;
    Select(drive, kATAUseLBA | (wide ? 0 : block >> 24));
    if (wide) {
        SetAddress(drive, 0, block >> 24);  // each register keeps its previous value too
    }
    SetAddress(drive, count, block);
    const ATACommand command = direction == Direction::Read
                                   ? (wide ? ATA_READ_SECTORS_EXT : ATA_READ_SECTORS)
                                   : (wide ? ATA_WRITE_SECTORS_EXT : ATA_WRITE_SECTORS);
    return MoveSectors(drive, command, count, direction);
}

SCSIResult Execute(const Drive& drive, const SCSICommand& command) {
    Select(drive);
    Out8(drive.registers + ERROR_AND_FEATURES, 0);
    SetAddress(drive, 0, kTransferBytes << 8);  // the most that it may offer at once
    Out8(drive.registers + STATUS_AND_COMMAND, ATA_PACKET);
    if (!AwaitData(drive)) {
        return SCSIResult::Failed;
    }
    MoveData(drive, const_cast<uint8_t*>(command.cdb), kATAPICDBBytes, Direction::Write);
    for (uint32_t done = 0; AwaitData(drive);) {
        const uint32_t bytes = In8(drive.registers + LBA_MID) | In8(drive.registers + LBA_HIGH)
                                                                    << 8;
        if (bytes == 0 || done + bytes > kTransferBytes) {
            return SCSIResult::Failed;
        }
        MoveData(drive, transferBuffer + done, bytes, command.direction);
        done += bytes;
    }
    return AwaitStatus(drive) & kATAError
               ? SCSI_ResultOfSense(In8(drive.registers + ERROR_AND_FEATURES) >> kATASenseKeyShift)
               : SCSIResult::Good;
}

}  // namespace

void IDE_Probe(const PCIFunction& function) {
    if (function.address != kIDEFunction) {
        return;
    }
    for (uint8_t unit = 0; unit < 2 * Count(kChannels); unit++) {
        Drive drive = {.adapter = kIDEFunction, .unit = unit, .registers = kChannels[unit / 2]};
        Out8(drive.registers + CONTROL, kControlNoInterrupts);
        Select(drive);
        if (MoveSectors(drive, ATA_IDENTIFY, 1, Direction::Read)) {
            drive.transfer = Transfer;
            ATA_AddDisk(drive);
        } else if (MoveSectors(drive, ATA_IDENTIFY_PACKET, 1, Direction::Read)) {
            drive.execute = Execute;
            SCSI_AddUnit(drive);
        }
    }
}
