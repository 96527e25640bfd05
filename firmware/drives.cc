// The list of drives, and INT 13h.
#include "firmware/drives.h"

#include "firmware/boot.h"
#include "firmware/drivers/drivers.h"
#include "firmware/memory.h"
#include "firmware/platform.h"

extern "C" uint8_t biosFloppyParameters[];  // of entry.S

uint8_t* transferBuffer;

namespace {

Drives drives;

// The floppy drive that a disc plays. It has the number 0.
struct {
    const Drive* disc;  // null: nothing is emulated
    uint32_t block;
    Drive floppy;
} emulation;

bool IsEmulated(const Drive& drive) { return &drive == &emulation.floppy; }

// ---- Geometry and numbers ----------------------------------------------------------------------

constexpr uint32_t kMaxCylinders = 1024;

Geometry FindGeometry(const Drive& drive) {
    if (drive.adapter == kIDEFunction) {
        const uint32_t answer = Backdoor_Call(BACKDOOR_DISK_GEOMETRY, 0, drive.unit).eax;
        if (answer != kNoAnswer) {
            return {static_cast<uint16_t>(answer), static_cast<uint8_t>(answer >> 16),
                    static_cast<uint8_t>(answer >> 24)};
        }
    }
    // SCSI adapters have always derived it from the size in this way.
    const uint32_t sectors = Min<uint64_t>(drive.blocks, UINT32_MAX);
    Geometry geometry = sectors < GiB / kSectorBytes       ? Geometry{0, 64, 32}
                        : sectors < 2 * GiB / kSectorBytes ? Geometry{0, 128, 32}
                                                           : Geometry{0, 255, 63};
    const uint32_t cylinders = sectors / geometry.heads / geometry.sectors;
    geometry.cylinders = cylinders == 0 ? 1 : Min(cylinders, kMaxCylinders);
    return geometry;
}

// How "bios.hddOrder" names a disk.
uint32_t DiskOrderEntry(const Drive& drive) {
    constexpr uint32_t kOnIDE = 0x40000000, kOnAdapter = 0x20000000;
    return drive.adapter == kIDEFunction ? kOnIDE | drive.unit
                                         : kOnAdapter | drive.unit << 16 | drive.adapter;
}

void NumberDisks() {
    uint8_t& count = *Pointer(kBDADisks);
    for (uint32_t i = 0, entry = 0; entry != kNoAnswer; i++) {
        entry = Boot_GetSetting(BOOT_SETTING_DISK_ORDER, i);
        // Behind the last entry come all that are left.
        for (Drive& drive : drives) {
            if (drive.kind == DriveKind::Disk && drive.number == kNoDriveNumber &&
                (entry == kNoAnswer || entry == DiskOrderEntry(drive)) &&
                kFirstDiskNumber + count < kBootCDNumber) {
                drive.number = kFirstDiskNumber + count++;
            }
        }
    }
}

// Their number goes into the word that INT 11h reports.
void CountFloppies() {
    constexpr uint16_t kSome = 0x1, kMoreShift = 6, kMask = 0xC1;
    const uint32_t count = Min(Drives_Count(DriveKind::Floppy), 4u);
    uint16_t& equipment = *Pointer<uint16_t>(kBDAEquipment);
    equipment = (equipment & ~kMask) | (count == 0 ? 0 : kSome | (count - 1) << kMoreShift);
}

// ---- INT 13h -----------------------------------------------------------------------------------

enum Function : uint8_t {
    RESET = 0x00,
    GET_STATUS = 0x01,
    READ = 0x02,
    WRITE = 0x03,
    GET_GEOMETRY = 0x08,
    GET_TYPE = 0x15,
    CHECK_EXTENSIONS = 0x41,
    READ_BLOCKS = 0x42,
    WRITE_BLOCKS = 0x43,
    GET_PARAMETERS = 0x48,
    GET_EMULATION = 0x4B,
};

enum Status : uint8_t {
    OK = 0x00,
    INVALID = 0x01,
    WRITE_PROTECTED = 0x03,
    SECTOR_NOT_FOUND = 0x04,
    CONTROLLER_FAILED = 0x20,
};

struct [[gnu::packed]] AddressPacket {
    uint8_t bytes;
    uint8_t reserved;
    uint16_t count;
    uint16_t offset;
    uint16_t segment;
    uint64_t block;
};

struct [[gnu::packed]] Parameters {
    uint16_t bytes;
    uint16_t flags;
    uint32_t cylinders;
    uint32_t heads;
    uint32_t sectors;
    uint64_t blocks;
    uint16_t blockBytes;
};

Status Transfer(const Drive& drive, uint64_t block, uint32_t count, uint8_t* data, bool write) {
    if (write && (drive.kind == DriveKind::CDROM || IsEmulated(drive))) {
        return WRITE_PROTECTED;
    }
    if (drive.kind != DriveKind::CDROM && (block > drive.blocks || count > drive.blocks - block)) {
        return SECTOR_NOT_FOUND;
    }
    const Direction direction = write ? Direction::Write : Direction::Read;
    return Drives_Transfer(drive, block, count, data, direction) ? OK : CONTROLLER_FAILED;
}

Status TransferByGeometry(const Drive& drive, Frame* frame) {
    const uint32_t cylinder = frame->c.h | (frame->c.l & 0xC0) << 2;
    const uint32_t head = frame->d.h;
    const uint32_t sector = frame->c.l & 0x3F;  // from 1
    const Geometry& geometry = drive.geometry;
    Status status = SECTOR_NOT_FOUND;
    if (sector != 0 && sector <= geometry.sectors && head < geometry.heads) {
        status = Transfer(drive, (cylinder * geometry.heads + head) * geometry.sectors + sector - 1,
                          frame->a.l, RealPointer(frame->es, frame->b.x), frame->a.h == WRITE);
    }
    frame->a.l = status == OK ? frame->a.l : 0;
    return status;
}

Status TransferByPacket(const Drive& drive, const Frame& frame) {
    auto* const packet = RealPointer<AddressPacket>(frame.ds, frame.si.x);
    if (packet->bytes < sizeof *packet) {
        return INVALID;
    }
    const Status status =
        Transfer(drive, packet->block, packet->count, RealPointer(packet->segment, packet->offset),
                 frame.a.h == WRITE_BLOCKS);
    if (status != OK) {
        packet->count = 0;
    }
    return status;
}

Status GetGeometry(const Drive& drive, Frame* frame) {
    constexpr uint8_t kFloppy1200KiB = 2, kFloppy1440KiB = 4, kFloppy2880KiB = 6;
    if (drive.kind == DriveKind::CDROM) {
        return INVALID;
    }
    const uint32_t lastCylinder = drive.geometry.cylinders - 1;
    frame->a.l = 0;
    frame->c.h = lastCylinder;
    frame->c.l = lastCylinder >> 8 << 6 | drive.geometry.sectors;
    frame->d.h = drive.geometry.heads - 1;
    frame->d.l = Drives_Count(drive.kind);
    if (drive.kind == DriveKind::Floppy) {
        frame->b.x = drive.geometry.sectors == 15   ? kFloppy1200KiB
                     : drive.geometry.sectors == 36 ? kFloppy2880KiB
                                                    : kFloppy1440KiB;
        frame->es = 0xF000;
        frame->di.x = Address(biosFloppyParameters);
    }
    return OK;
}

// Answers in AH, though it succeeds.
void GetType(const Drive* drive, Frame* frame) {
    constexpr uint8_t kNone = 0, kFloppy = 1, kDisk = 3;
    frame->SetStatus(OK);
    frame->a.h = drive == nullptr ? kNone : drive->kind == DriveKind::Floppy ? kFloppy : kDisk;
    if (frame->a.h == kDisk) {
        const uint32_t blocks = Min<uint64_t>(drive->blocks, UINT32_MAX);
        frame->c.x = blocks >> 16;
        frame->d.x = blocks;
    }
}

Status GetParameters(const Drive& drive, const Frame& frame) {
    constexpr uint16_t kGeometryValid = 0x2, kRemovable = 0x4;
    auto* const parameters = RealPointer<Parameters>(frame.ds, frame.si.x);
    if (parameters->bytes < sizeof *parameters) {
        return INVALID;
    }
    const bool isCD = drive.kind == DriveKind::CDROM;
    const bool fits = drive.geometry.cylinders < kMaxCylinders;
    *parameters = {.bytes = sizeof *parameters,
                   .flags = static_cast<uint16_t>(isCD   ? kRemovable
                                                  : fits ? kGeometryValid
                                                         : 0),
                   .cylinders = drive.geometry.cylinders,
                   .heads = drive.geometry.heads,
                   .sectors = drive.geometry.sectors,
                   .blocks = isCD ? UINT64_MAX : drive.blocks,
                   .blockBytes = static_cast<uint16_t>(drive.blockBytes)};
    return OK;
}

Status Serve(const Drive& drive, Frame* frame) {
    constexpr uint16_t kAskedSignature = 0x55AA, kAnsweredSignature = 0xAA55, kHasPackets = 0x1;
    constexpr uint8_t kEndEmulation = 0;
    if (drive.kind == DriveKind::Floppy && frame->a.h >= CHECK_EXTENSIONS &&
        !(IsEmulated(drive) && frame->a.h == GET_EMULATION)) {
        return INVALID;
    }
    switch (frame->a.h) {
        case RESET:
            return OK;
        case GET_STATUS:
            return static_cast<Status>(*Pointer(kBDADiskStatus));
        case READ:
        case WRITE:
            return TransferByGeometry(drive, frame);
        case GET_GEOMETRY:
            return GetGeometry(drive, frame);
        case CHECK_EXTENSIONS:
            if (frame->b.x != kAskedSignature) {
                return INVALID;
            }
            frame->b.x = kAnsweredSignature;
            frame->c.x = kHasPackets;
            return OK;
        case READ_BLOCKS:
        case WRITE_BLOCKS:
            return TransferByPacket(drive, *frame);
        case GET_PARAMETERS:
            return GetParameters(drive, *frame);
        case GET_EMULATION:
            if (frame->a.l > 1 || (frame->a.l == kEndEmulation && !IsEmulated(drive)) ||
                drive.kind == DriveKind::Disk) {
                return INVALID;
            }
            Boot_DescribeCD(RealPointer(frame->ds, frame->si.x));
            if (frame->a.l == kEndEmulation) {
                Drives_EndEmulation();
            }
            return OK;
        default:
            return INVALID;
    }
}

// Of the emulated floppy. Its sectors are quarters of the disc's blocks.
bool ReadImage(uint32_t sector, uint32_t count, uint8_t* data) {
    constexpr uint32_t kSectors = kCDBlockBytes / kSectorBytes;
    const Drive& disc = *emulation.disc;
    while (count != 0) {
        const uint32_t skipped = sector % kSectors;
        const uint32_t sectors = Min(count, kTransferBytes / kSectorBytes - skipped);
        if (!disc.transfer(disc, emulation.block + sector / kSectors,
                           (skipped + sectors + kSectors - 1) / kSectors, Direction::Read)) {
            return false;
        }
        memcpy(data, transferBuffer + skipped * kSectorBytes, sectors * kSectorBytes);
        sector += sectors;
        count -= sectors;
        data += sectors * kSectorBytes;
    }
    return true;
}

}  // namespace

void Drives_Init() {
    transferBuffer = Memory_Allocate(kTransferBytes, kPageSize);
    Floppy_Probe();
    static constexpr void (*kProbes[])(const PCIFunction&) = {IDE_Probe, LSILogic_Probe, AHCI_Probe,
                                                              NVMe_Probe, PVSCSI_Probe};
    for (const auto probe : kProbes) {
        for (const PCIFunction& function : PCI_GetFunctions()) {
            probe(function);
        }
    }
    NumberDisks();
    CountFloppies();
}

void Drives_Add(const Drive& drive) {
    if (drive.blockBytes != (drive.kind == DriveKind::CDROM ? kCDBlockBytes : kSectorBytes)) {
        return;
    }
    if (Drive* const added = drives.Add(drive)) {
        added->number = drive.kind == DriveKind::Floppy ? drive.unit : kNoDriveNumber;
        if (drive.kind == DriveKind::Disk) {
            added->geometry = FindGeometry(drive);
        }
    }
}

Drives& Drives_GetAll() { return drives; }

uint32_t Drives_Count(DriveKind kind) {
    uint32_t count = kind == DriveKind::Floppy && emulation.disc != nullptr;
    for (const Drive& drive : drives) {
        count += drive.kind == kind && drive.number != kNoDriveNumber;
    }
    return count;
}

Drive* Drives_Find(uint8_t number) {
    if (number < kFirstDiskNumber && emulation.disc != nullptr) {
        if (number == 0) {
            return &emulation.floppy;
        }
        number--;
    }
    for (Drive& drive : drives) {
        if (drive.number == number && number != kNoDriveNumber) {
            return &drive;
        }
    }
    return nullptr;
}

bool Drives_Transfer(const Drive& drive, uint64_t block, uint32_t count, uint8_t* data,
                     Direction direction) {
    if (IsEmulated(drive)) {
        return ReadImage(block, count, data);
    }
    while (count != 0) {
        const uint32_t blocks = Min(count, kTransferBytes / drive.blockBytes);
        const uint32_t bytes = blocks * drive.blockBytes;
        if (direction == Direction::Write) {
            memcpy(transferBuffer, data, bytes);
        }
        if (!drive.transfer(drive, block, blocks, direction)) {
            return false;
        }
        if (direction == Direction::Read) {
            memcpy(data, transferBuffer, bytes);
        }
        block += blocks;
        count -= blocks;
        data += bytes;
    }
    return true;
}

const Drive& Drives_EmulateFloppy(const Drive& disc, uint32_t block, const Geometry& geometry) {
    emulation.disc = &disc;
    emulation.block = block;
    emulation.floppy = {.kind = DriveKind::Floppy,
                        .blockBytes = kSectorBytes,
                        .blocks = uint32_t{geometry.cylinders} * geometry.heads * geometry.sectors,
                        .geometry = geometry};
    CountFloppies();
    return emulation.floppy;
}

void Drives_EndEmulation() {
    emulation.disc = nullptr;
    CountFloppies();
}

void Drives_Serve(Frame* frame) {
    constexpr uint8_t kExtensionsVersion = 0x21;
    constexpr uint8_t kAllEmulated = 0x7F;  // in place of a drive's number
    const uint8_t function = frame->a.h;
    const bool isForEmulated = function == GET_EMULATION && frame->d.l == kAllEmulated;
    const Drive* const drive = Drives_Find(isForEmulated ? 0 : frame->d.l);
    if (function == GET_TYPE) {
        return GetType(drive, frame);
    }
    const Status status = drive == nullptr ? INVALID : Serve(*drive, frame);
    *Pointer(kBDADiskStatus) = status;
    frame->SetStatus(status);
    if (function == CHECK_EXTENSIONS && status == OK) {
        frame->a.h = kExtensionsVersion;
    }
}
