// The disk target: creation, transfers, and the commands that describe the disk.
#include "devices/scsi/scsiDisk.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include "devices/scsi/hbaCommon.h"
#include "lib/config/configDB.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/ptsc.h"

namespace {

// Byte 1 of the CDBs.
constexpr uint8_t kRelativeAddress = 0x01;
// Bit 0 has this meaning in an INQUIRY. In READ, WRITE, VERIFY and READ CAPACITY(10) the same bit
// is kRelativeAddress, so the opcode has to be known before byte 1 is tested.
constexpr uint8_t kVitalProductData = 0x01;
constexpr uint8_t kServiceActionMask = 0x1F;
constexpr uint8_t kReadCapacity16Action = 0x10;
constexpr uint8_t kPartialMediumIndicator = 0x01;  // of READ CAPACITY's last but one byte

// The codes double as byte 0 of the pages that ModePage returns, so a value here must match both
// the guest's request and the page's own first byte.
enum ModePageCode : uint8_t {
    PAGE_ERROR_RECOVERY = 1,
    PAGE_FORMAT = 3,
    PAGE_GEOMETRY = 4,
    PAGE_CACHING = 8,
};
// A page added here needs a case in AnswerVitalProductData and an entry in the list that page 0x00
// returns, in ascending order.
enum VitalPageCode : uint8_t {
    VPD_SUPPORTED_PAGES = 0x00,
    VPD_SERIAL_NUMBER = 0x80,
    VPD_IDENTIFICATION = 0x83,
    VPD_CHARACTERISTICS = 0xB1,
};

constexpr uint32_t kPnPFixedDisk = 2;

// Disks that other machines use too are accepted, but their reservations aren't shared.
bool CheckSharing(const std::string& name, uint32_t adapterIndex) {
    // The sharing mode belongs to the whole bus, so it is looked up by adapter, while the .shared
    // setting further down belongs to the single disk.
    const std::string sharedBus = *ConfigDB_GetString("", "scsi%d.sharedBus", adapterIndex);
    if (StrUtil_EqualsNoCase(sharedBus, "physical")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsi.reservation.physSharedBusNotSupported2)Physical SCSI bus sharing is "
            "not supported by %s. See the documentation for instructions on how to enable a SCSI "
            "reservation for virtual device '%s'.",
            ProductState_GetName(), name.c_str());
        return false;
    }
    // Either a virtual shared bus or the disk's own .shared setting makes the disk a shared one.
    // With neither, the remaining conditions don't apply and the disk is accepted at once.
    if (!StrUtil_EqualsNoCase(sharedBus, "virtual") &&
        !ConfigDB_GetBool(false, "%s.shared", name.c_str())) {
        return true;
    }
    // Locking counts as on when the setting is absent, so a shared disk is refused until the
    // configuration turns locking off explicitly.
    if (ConfigDB_GetBool(true, "disk.locking")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsi.reservation.lockingEnabled)SCSI reservation requires that disk "
            "locking be disabled. See the documentation for instructions on how to disable disk "
            "locking and what precautions to take when disk locking is disabled.");
        return false;
    }
    // An absent mode means persistent, so a disk without the setting passes this check.
    const std::string mode = *ConfigDB_GetString("persistent", "%s.mode", name.c_str());
    if (!StrUtil_EqualsNoCase(mode, "persistent") &&
        !StrUtil_EqualsNoCase(mode, "independent-persistent")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsi.reservation.notPersistent2)Sharing is supported only for persistent "
            "SCSI disks. See the documentation for instructions on how to enable a SCSI "
            "reservation for virtual device '%s'.",
            name.c_str());
        return false;
    }
    // One flag for the whole process: exchange lets a single caller see false, so several shared
    // disks, even when created concurrently, post one warning. A disk without a file name is just
    // logged and leaves the flag as it was.
    static std::atomic<bool> warned;
    if (ConfigDB_NotSet("%s.filename", name.c_str())) {
        Log("SCSI: Disabling SCSI reservations on '%s' - no device name.\n", name.c_str());
    } else if (!warned.exchange(true)) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.scsi.reservation.notsupported)Clustering is not supported "
                          "for %s. This setting will be ignored.",
                          ProductState_GetName());
    }
    // The warning doesn't refuse the disk. It is attached all the same, without shared
    // reservations.
    return true;
}

// The host tells of lost writes once: the next flush succeeds without them. So the guest's driver
// must not repeat this one, as it does after most errors, but pass the failure on. Controllers that
// aren't SCSI know it by its key.
constexpr SCSISense kSenseFlushFailed = {SCSI_KEY_HARDWARE_ERROR, 0x0C, 0};

// Ends a SYNCHRONIZE CACHE, and also a forced write whose data has already been transferred. It
// calls SCSIDevice_Finish itself, so whoever starts the flush must not.
void SCSIDiskFlushDone(bool flushed, void* data) {
    auto* const command = static_cast<SCSICommand*>(data);
    if (flushed) {
        SCSI_SetGood(command);
    } else {
        SCSI_SetSense(command, kSenseFlushFailed);
        // A guest that has given the command up doesn't look at the answer, and asks again. It may
        // be about to abort the command, or to reset the disk, when this one has taken long.
        const SCSIDevice& device = *command->device;
        // More than one second's worth of PTSC ticks since the command began. The test comes
        // before SCSIDevice_Finish, while the command's fields may still be read.
        const bool hasTakenLong = PTSC_Get() - command->rtStart > ptscInfo.hz;
        // The flag accumulates: a later failure that meets none of the conditions doesn't clear a
        // loss noted before. While a checkpoint is stunning the machine, no loss is noted here.
        device.disk->hasLostWrites |=
            (hasTakenLong || device.holds != 0) && Checkpoint_GetMode() != CHECKPOINT_MODE_STUNNING;
    }
    SCSIDevice_Finish(command);
}

// In WRITE(6), byte 1 holds the top bits of the block address instead of flags, so an address such
// as 0x80000 would look like a request for forced access. Reads have nothing to flush and are left
// out as well.
bool MustReachMedium(const SCSICommand& command) {
    return !command.iov.read && command.Opcode() != SCSI_WRITE_6 &&
           (command.cdb[1] & kSCSIForceUnitAccess) != 0;
}

// Until SCSIDevice_Finish, nobody else touches the result of an active command.
void SCSIDiskRWDone(DiskIOStatus status, void* data) {
    auto* const command = static_cast<SCSICommand*>(data);
    if (status == DISK_IO_SUCCESS) {
        command->residual = 0;  // HBAHosted_PreIo has cut the buffers to the sectors
        if (MustReachMedium(*command)) {
            // The command isn't finished yet: SCSIDiskFlushDone sets the result and ends it.
            // Falling through to the end of this function would finish the same command twice.
            return Disk_Flush(command->device->disk, DiskFlushPurpose::OneWrite, SCSIDiskFlushDone,
                              command);
        }
        SCSI_SetGood(command);
    } else {
        // The direction comes from the I/O vector rather than from the opcode, so one callback
        // serves the reads and writes of all CDB sizes.
        SCSI_SetSense(command, command->iov.read ? kSenseReadError : kSenseWriteError);
    }
    SCSIDevice_Finish(command);
}

// Nothing is written; the command is only checked.
void AnswerFormatUnit(SCSICommand* command) {
    constexpr uint8_t kFormatData = 0x10, kListFormat = 0x07;  // of CDB byte 1
    constexpr uint8_t kOptionsValid = 0x80, kOptions = 0x7C;   // of header byte 1
    const auto& cdb = command->cdb;
    if (cdb[3] != 0 || cdb[4] != 0) {  // the interleave
        return SCSI_SetSense(command, kSenseInvalidParameter);
    }
    uint8_t header[8];
    // The header is taken just when the guest sent at least its 8 bytes. A shorter list stays in
    // residual and is refused below, and a command without any data succeeds.
    if ((cdb[1] & kFormatData) != 0 && command->residual >= sizeof header) {
        IOV_GatherToBuffer(command->dataEntries.Get(), header, sizeof header);
        command->residual -= sizeof header;
        if (LoadBigEndian<uint16_t>(&header[2]) != 0) {  // the length of the defect list
            return SCSI_SetSense(command, kSenseInvalidParameter);
        }
        // Only format 0 is accepted for the defect list, even though the list itself has already
        // been found empty.
        if ((cdb[1] & kListFormat) != 0) {
            return SCSI_SetSense(command, kSenseInvalidFieldInCdb);
        }
        // Option bits count as an error when the bit that validates them is clear. A header byte
        // of 0x40 is refused, while 0xC0 passes.
        if ((header[1] & kOptionsValid) == 0 && (header[1] & kOptions) != 0) {
            return SCSI_SetSense(command, kSenseInvalidParameter);
        }
    }
    // Whatever is left was not accounted for by the header: 12 bytes with kFormatData leave 4 and
    // fail, as does any data sent without kFormatData.
    if (command->residual != 0) {
        return SCSI_SetSense(command, kSenseInvalidParameter);
    }
    SCSI_SetGood(command);
}

// ---- VERIFY ----

bool IsVerify(uint8_t opcode) { return opcode == SCSI_VERIFY_10 || opcode == SCSI_VERIFY_16; }

// A VERIFY that compares the medium with the guest's data. It reads the medium piece by piece, so
// that its memory doesn't grow with the length that the guest names. The VM lock guards it.
struct Comparison {
    static constexpr uint64_t kPieceBytes = 64 << 10;
    // Tells PieceDone whether Compare is still inside Disk_RWv (Starting) or has returned to wait
    // (Reading). Read means that the callback has run.
    enum class Piece { Starting, Reading, Read };

    SCSICommand* command;
    uint64_t nextBlock;
    uint64_t blocksLeft;  // from nextBlock on
    bool sameBlock;       // all are compared with one block of the guest's data
    // How far the guest's data has been consumed. It stays 0 when one block is compared with all.
    uint64_t dataOffset = 0;
    uint64_t pieceBytes = 0;
    Piece piece = Piece::Starting;
    DiskIOStatus status = DISK_IO_SUCCESS;
    DiskLibSectorBuffer medium = DiskLibSectorBuffer(kPieceBytes);
    // Refilled from the guest's data for each piece, or, with sameBlock, filled once by
    // StartVerify with copies of the one block.
    std::vector<uint8_t> expected = std::vector<uint8_t>(kPieceBytes);
};

// True when there is more to read. Otherwise the command has ended, and the comparison is gone.
bool ComparePiece(Comparison* comparison) {
    SCSICommand* const command = comparison->command;
    // With sameBlock the buffer already holds the repeated block, so it must not be overwritten
    // here. Otherwise the guest's next pieceBytes are fetched, and the offset moves on by what was
    // copied.
    if (!comparison->sameBlock) {
        comparison->dataOffset +=
            IOV_CopyOutAt(command->dataEntries.Get(), comparison->expected.data(),
                          comparison->pieceBytes, comparison->dataOffset);
    }
    // The read status is judged before the contents, because after a failed read the medium buffer
    // holds nothing worth comparing.
    if (comparison->status != DISK_IO_SUCCESS) {
        SCSI_SetSense(command, kSenseReadError);
    } else if (memcmp(comparison->expected.data(), comparison->medium.Data(),
                      comparison->pieceBytes) != 0) {
        SCSI_SetSense(command, kSenseMiscompare);
    } else if (comparison->blocksLeft != 0) {
        return true;
    } else {
        command->residual = 0;
        SCSI_SetGood(command);
    }
    // The comparison is freed before the command is finished, which is why its command pointer was
    // copied at the top. Callers must not touch the comparison after a false result.
    delete comparison;
    SCSIDevice_Finish(command);
    return false;
}

// Declared early because PieceDone and Compare call each other.
void Compare(Comparison* comparison);

// Completes one read. If it runs within Disk_RWv, it merely records the result and the loop in
// Compare carries on. If Compare has already returned, it compares the piece here and starts the
// next one.
void PieceDone(DiskIOStatus status, void* data) {
    auto* const comparison = static_cast<Comparison*>(data);
    // Must be taken before piece is overwritten below, since that is what tells a late completion
    // from an immediate one.
    const bool awaited = comparison->piece == Comparison::Piece::Reading;
    comparison->status = status;
    comparison->piece = Comparison::Piece::Read;
    if (awaited && ComparePiece(comparison)) {
        Compare(comparison);
    }
}

// A loop for the pieces that are read at once: a call for each would need a stack without limit.
void Compare(Comparison* comparison) {
    // Refers to the device, not to the comparison, and so remains usable when ComparePiece frees
    // the comparison at the end of the loop.
    const SCSIDevice& device = *comparison->command->device;
    do {
        // With 512-byte blocks a full piece has 128 of them, so 300 blocks are read as 128, 128
        // and 44.
        const uint64_t numBlocks =
            std::min(comparison->blocksLeft, Comparison::kPieceBytes / device.blockSize);
        IOVector vector;
        iovec entry;
        IOV_InitSingleEntry(&vector, &entry, comparison->nextBlock, numBlocks, device.blockSize,
                            comparison->medium.Data(), true);
        // The position moves on before the read starts, so that ComparePiece finds blocksLeft
        // counting what is still to be read after this piece.
        comparison->nextBlock += numBlocks;
        comparison->blocksLeft -= numBlocks;
        comparison->pieceBytes = vector.numBytes;
        // Reset before each read. A leftover Read from the previous piece would make a pending
        // read look completed.
        comparison->piece = Comparison::Piece::Starting;
        Disk_RWv(device.disk, vector, nullptr, PieceDone, comparison);
        // Still Starting means that the callback hasn't run. From here PieceDone owns the
        // progress, and this function must leave the comparison alone.
        if (comparison->piece == Comparison::Piece::Starting) {
            comparison->piece = Comparison::Piece::Reading;
            return;
        }
    } while (ComparePiece(comparison));
}

// Without data to compare with, only the addresses are checked. True when the command has ended.
bool StartVerify(SCSICommand* command) {
    // The values of the two-bit field in byte 1 that says what the medium is compared with.
    enum ByteCheck { CHECK_NONE = 0, CHECK_ALL = 1, CHECK_RESERVED = 2, CHECK_ONE_BLOCK = 3 };
    const uint8_t* const cdb = command->cdb.data();
    const bool isLong = cdb[0] == SCSI_VERIFY_16;
    // The two forms place their fields differently: VERIFY(10) has a 4-byte address at byte 2 and
    // a 2-byte length at byte 7, VERIFY(16) an 8-byte address at byte 2 and a 4-byte length at
    // byte 10.
    const uint64_t first =
        isLong ? LoadBigEndian<uint64_t>(cdb + 2) : LoadBigEndian<uint32_t>(cdb + 2);
    const uint64_t numBlocks =
        isLong ? LoadBigEndian<uint32_t>(cdb + 10) : LoadBigEndian<uint16_t>(cdb + 7);
    // The shift binds tighter than the mask, so byte 1 = 0x02 gives CHECK_ALL and 0x06 gives
    // CHECK_ONE_BLOCK.
    const int check = cdb[1] >> 1 & 3;
    const SCSIDevice& device = *command->device;
    const uint64_t capacity = device.disk->capacity;
    // Comparing the length first keeps the subtraction from wrapping, and the sum first +
    // numBlocks, which could overflow with a 64-bit address, is never formed.
    if (numBlocks > capacity || first > capacity - numBlocks) {
        SCSI_SetSense(command, kSenseBlockOutOfRange);
        return true;
    }
    if (check == CHECK_RESERVED) {
        SCSI_SetSenseInvalidField(command, 1);
        return true;
    }
    // A length of zero is a success, not an error, whichever valid check is asked for.
    if (check == CHECK_NONE || numBlocks == 0) {
        command->residual = 0;
        SCSI_SetGood(command);
        return true;
    }
    const bool sameBlock = check == CHECK_ONE_BLOCK;
    // The data has to cover the whole comparison before it starts: 300 blocks of 512 bytes need
    // 153600 bytes, but a single block suffices with sameBlock.
    if (command->iov.numBytes < (sameBlock ? 1 : numBlocks) * device.blockSize) {
        SCSI_SetSense(command, kSenseDataPhaseError);
        return true;
    }
    // Belongs to the chain of Compare and PieceDone from here on; ComparePiece deletes it when the
    // command ends.
    auto* const comparison = new Comparison{command, first, numBlocks, sameBlock};
    if (sameBlock) {
        // Each pass copies the guest's first block again, so the buffer ends up as that block
        // repeated, 128 times at 512 bytes. ComparePiece can then compare a full piece with one
        // memcmp.
        for (size_t at = 0; at < Comparison::kPieceBytes; at += device.blockSize) {
            IOV_GatherToBuffer(command->dataEntries.Get(), &comparison->expected[at],
                               device.blockSize);
        }
    }
    // The command may already be finished when this returns, so false tells Execute not to finish
    // it again.
    Compare(comparison);
    return false;
}

}  // namespace

// ---- Creation ----------------------------------------------------------------------------------

DiskHandle* SCSIDisk_FindDisk(const std::string& name, const SCSIBus* bus) {
    // The sharing check comes first, so a refused disk is not even looked up and its message is
    // left pending for the caller.
    return CheckSharing(name, bus->adapter->index) ? Disk_HandleLookupFromName(name) : nullptr;
}

std::unique_ptr<SCSIDevice> SCSIDisk_CreateDisk(const std::string& name, SCSIBus* bus,
                                                uint32_t target) {
    DiskHandle* const disk = SCSIDisk_FindDisk(name, bus);
    if (!Disk_IsHardDisk(disk)) {
        return nullptr;
    }
    return std::make_unique<SCSIDisk>(disk, bus, target, SCSI_TYPE_DISK);
}

// The order matters: attaching yields the disk, and the LED, the block size and the mode pages are
// all taken from it.
SCSIDisk::SCSIDisk(DiskHandle* handle, SCSIBus* deviceBus, uint32_t id, SCSIDeviceType deviceType)
    : SCSIDevice(handle->name, deviceBus, id, deviceType) {
    disk = Disk_AttachSCSIDevice(name, this, Adapter()->lock);
    led = disk->led;
    blockSize = Disk_GetCapacity(disk).logicalSectorSize;
    BuildModePages();
}

// Attaching null under the same name undoes the attachment made by the constructor.
SCSIDisk::~SCSIDisk() { Disk_AttachSCSIDevice(name, nullptr, nullptr); }

void SCSIDisk::BuildModePages() {
    constexpr uint32_t kMaxHeads = 255, kMaxSectors = 63, kMaxCylinders = 0xFFFFFF;
    constexpr uint16_t kRotationsPerMinute = 7200;
    // Zero and values that are too large both become the maximum, so the divisions below can't
    // divide by zero.
    const auto within = [](uint32_t value, uint32_t max) {
        return value >= 1 && value <= max ? value : max;
    };
    const DiskGeometry geometry = Disk_GetGeometry(disk);
    const uint32_t heads = within(geometry.heads, kMaxHeads);
    const uint32_t sectors = within(geometry.sectors, kMaxSectors);
    // Derived from the capacity and the adjusted heads and sectors, rounded down: 65536 sectors
    // with 255 heads and 63 sectors give 4 cylinders. The cap is what fits the page's three bytes.
    const uint64_t cylinders = std::min<uint64_t>(disk->capacity / heads / sectors, kMaxCylinders);

    // The second byte of a mode page counts what follows it, hence 22 for these 24 bytes. The
    // assignment also zeroes the rest.
    formatPage_ = {PAGE_FORMAT, sizeof formatPage_ - 2};
    StoreBigEndian(&formatPage_[10], sectors, 2);
    StoreBigEndian(&formatPage_[12], disk->logicalSectorSize, 2);

    geometryPage_ = {PAGE_GEOMETRY, sizeof geometryPage_ - 2};
    StoreBigEndian(&geometryPage_[2], cylinders, 3);
    geometryPage_[5] = static_cast<uint8_t>(heads);
    StoreBigEndian(&geometryPage_[6], cylinders, 3);   // where write precompensation starts
    StoreBigEndian(&geometryPage_[14], cylinders, 3);  // the landing zone
    // Without an explicit width the constant's type sets the number of bytes, so it has to stay
    // uint16_t.
    StoreBigEndian(&geometryPage_[20], kRotationsPerMinute);
}

// ---- Commands ----------------------------------------------------------------------------------

bool SCSIDisk::CheckCdb(const SCSICommand& command, uint16_t* invalidField) const {
    switch (command.Opcode()) {
        case SCSI_READ_10:
        case SCSI_READ_12:
        case SCSI_WRITE_10:
        case SCSI_WRITE_12:
        case SCSI_VERIFY_10:
        case SCSI_VERIFY_16:
        case SCSI_SYNCHRONIZE_CACHE:
            *invalidField = 1;
            // The field number is set even when the check passes; it means something just when the
            // result is false.
            return (command.cdb[1] & kRelativeAddress) == 0;
        // Accepted without a look at their fields. FORMAT UNIT and the capacity commands are
        // checked when they are answered, where they can give more specific sense data.
        case SCSI_FORMAT_UNIT:
        case SCSI_READ_6:
        case SCSI_READ_16:
        case SCSI_WRITE_6:
        case SCSI_WRITE_16:
        case SCSI_PREVENT_ALLOW_REMOVAL:
        case SCSI_READ_CAPACITY:
        case SCSI_SERVICE_ACTION_IN_16:
            return true;
        default:
            return SCSIDevice::CheckCdb(command, invalidField);
    }
}

bool SCSIDisk::CanSplitEntries(uint8_t opcode) const {
    return SCSICdb_IsRead(opcode) || SCSICdb_IsWrite(opcode) || IsVerify(opcode);
}

SCSIDirection SCSIDisk::TransferDirection(uint8_t opcode) const {
    if (SCSICdb_IsRead(opcode) || opcode == SCSI_SERVICE_ACTION_IN_16) {
        return SCSI_DIRECTION_IN;
    }
    if (SCSICdb_IsWrite(opcode) || opcode == SCSI_FORMAT_UNIT) {
        return SCSI_DIRECTION_OUT;
    }
    // The opcode alone decides here, so VERIFY is listed as moving no data, although StartVerify
    // uses the guest's data when byte 1 asks for a comparison.
    switch (opcode) {
        case SCSI_REZERO_UNIT:
        case SCSI_SEEK_6:
        case SCSI_SEEK_10:
        case SCSI_VERIFY_10:
        case SCSI_VERIFY_16:
        case SCSI_SYNCHRONIZE_CACHE:
            return SCSI_DIRECTION_NONE;
        default:
            return SCSIDevice::TransferDirection(opcode);
    }
}

const char* SCSIDisk::OpcodeName(uint8_t opcode) const {
    switch (opcode) {
        case SCSI_READ_12:
        case SCSI_READ_16:
        case SCSI_WRITE_12:
        case SCSI_WRITE_16:
        case SCSI_VERIFY_16:
        case SCSI_SERVICE_ACTION_IN_16:
            // SCSICdb_GetName takes a CDB, and the opcode's address serves as one of a single
            // byte.
            return SCSICdb_GetName(&opcode);
        default:
            return SCSIDevice::OpcodeName(opcode);
    }
}

void SCSIDisk::CommandScheduled(const SCSICommand& command) {
    if (Adapter()->kind != StorageKind::IDE) {  // which knows better
        // Set afresh by each scheduled command: a read that starts at sector 0 turns it on, unless
        // it is a READ(16), and the next command of another kind turns it off.
        Disk_SetBogusMBR(SCSICdb_IsRead(command.Opcode()) && command.Opcode() != SCSI_READ_16 &&
                         command.iov.startSector == 0);
    }
}

void SCSIDisk::Execute(SCSICommand* command) {
    if (command->Opcode() == SCSI_SYNCHRONIZE_CACHE) {
        return Disk_Flush(disk, DiskFlushPurpose::AllWrites, SCSIDiskFlushDone, command);
    }
    if (IsVerify(command->Opcode())) {
        // True means that the result is set but the command not yet finished. On false the
        // comparison finishes it, perhaps before StartVerify has returned.
        if (StartVerify(command)) {
            SCSIDevice_Finish(command);
        }
        Disk_DrainIOIfSynchronous(disk);
        return;
    }
    if (!SCSICdb_IsRead(command->Opcode()) && !SCSICdb_IsWrite(command->Opcode())) {
        return SCSIDevice::Execute(command);
    }
    const IOVector& iov = command->iov;
    // Written so that nothing wraps: on a disk of 100 sectors, 2 sectors from 99 are refused
    // because 99 > 98.
    if (iov.numSectors > disk->capacity || iov.startSector > disk->capacity - iov.numSectors) {
        SCSI_SetSense(command, kSenseBlockOutOfRange);
        return SCSIDevice_Finish(command);
    }
    // Disk_RWv is given whole blocks. A vector whose byte count disagrees with its sector count is
    // a bug in the caller, not an error of the guest, so it isn't answered with sense data.
    VERIFY(iov.numBytes == iov.numSectors * blockSize && Disk_IsOpen(disk));
    Disk_RWv(disk, iov, nullptr, SCSIDiskRWDone, command);
    // Uses the disk and not the command, which SCSIDiskRWDone may have finished by now.
    Disk_DrainIOIfSynchronous(disk);
}

void SCSIDisk::Answer(SCSICommand* command) {
    switch (command->Opcode()) {
        case SCSI_PREVENT_ALLOW_REMOVAL:
            // The medium can't be taken out, so there is nothing to lock and the request simply
            // succeeds.
            return SCSI_SetGood(command);
        case SCSI_FORMAT_UNIT:
            return AnswerFormatUnit(command);
        case SCSI_READ_CAPACITY:
            return AnswerReadCapacity(command);
        case SCSI_SERVICE_ACTION_IN_16:
            return AnswerReadCapacity16(command);
        case SCSI_INQUIRY:
            if ((command->cdb[1] & kVitalProductData) != 0) {
                return AnswerVitalProductData(command);
            }
            break;
    }
    SCSIDevice::Answer(command);
}

void SCSIDisk::AnswerReadCapacity(SCSICommand* command) const {
    const auto& cdb = command->cdb;
    if ((cdb[8] & kPartialMediumIndicator) != 0) {
        return SCSI_SetSenseInvalidField(command, 8);
    }
    if (LoadBigEndian<uint32_t>(&cdb[2]) != 0 || (cdb[1] & kRelativeAddress) != 0) {
        return SCSI_SetSenseInvalidField(command, 1);
    }
    uint8_t data[8];
    // The guest gets the address of the last block, not the number of blocks: 65535 for 65536
    // sectors. A disk of 5,000,000,000 sectors yields 0xFFFFFFFF, which sends the guest to READ
    // CAPACITY(16).
    StoreBigEndian(data, std::min<uint64_t>(disk->capacity - 1, UINT32_MAX), 4);
    StoreBigEndian(data + 4, disk->logicalSectorSize);
    SCSI_ReturnData(command, data, sizeof data);
}

void SCSIDisk::AnswerReadCapacity16(SCSICommand* command) const {
    constexpr uint8_t kLargestExponent = 15;
    const auto& cdb = command->cdb;
    if ((cdb[1] & kServiceActionMask) != kReadCapacity16Action) {
        return SCSI_SetSenseInvalidField(command, 1);
    }
    if ((cdb[14] & kPartialMediumIndicator) != 0) {
        return SCSI_SetSenseInvalidField(command, 14);
    }
    if (LoadBigEndian<uint32_t>(&cdb[2]) != 0) {
        return SCSI_SetSenseInvalidField(command, 1);
    }
    uint8_t data[32] = {};
    StoreBigEndian(data, disk->capacity - 1);
    StoreBigEndian(data + 8, disk->logicalSectorSize);
    // The number of logical blocks in a physical one, as a power of two: 4096 / 512 = 8 gives 3.
    // The field has four bits, hence the limit of 15.
    data[13] = static_cast<uint8_t>(std::min<int>(
        std::countr_zero(disk->physicalSectorSize / disk->logicalSectorSize), kLargestExponent));
    SCSI_ReturnData(command, data, sizeof data);
}

void SCSIDisk::Identify(SCSIInquiryData* data) const {
    const DiskInquiryIDs ids = Disk_GetInquiryIDs(disk);
    SCSI_FillInquiryIdentity(ids.product, ids.vendor, {}, *data);
}

void SCSIDisk::AnswerVitalProductData(SCSICommand* command) const {
    constexpr uint8_t kBinary = 0x01, kNAADesignator = 0x03, kNonRotating = 1;
    if (!CheckInquiry(command)) {
        return;
    }
    const uint8_t page = command->cdb[2];
    // A disk whose UUID isn't exposed must both refuse the two identity pages and omit them from
    // the list of supported pages; the two uses of this flag keep that consistent.
    const bool hasIdentity = disk->uuidState == DiskUUIDState::Exposed;
    if (!hasIdentity && (page == VPD_SERIAL_NUMBER || page == VPD_IDENTIFICATION)) {
        return SCSI_SetSenseInvalidField(command, 1);
    }
    // The common four-byte header. Its length byte is filled in at the end, when the size of the
    // page is known.
    std::vector<uint8_t> data = {0, page, 0, 0};
    switch (page) {
        case VPD_SUPPORTED_PAGES:
            data.push_back(VPD_SUPPORTED_PAGES);
            if (hasIdentity) {
                data.insert(data.end(), {VPD_SERIAL_NUMBER, VPD_IDENTIFICATION});
            }
            data.push_back(VPD_CHARACTERISTICS);
            break;
        case VPD_SERIAL_NUMBER:
            // Two hexadecimal digits for each byte, high half first: 0x3F becomes "3f".
            for (const uint8_t byte : disk->uuid) {
                static constexpr uint8_t kDigits[] = "0123456789abcdef";
                data.insert(data.end(), {kDigits[byte >> 4], kDigits[byte & 0xF]});
            }
            break;
        case VPD_IDENTIFICATION:
            data.insert(data.end(), {kBinary, kNAADesignator, 0, sizeof disk->uuid});
            data.insert(data.end(), disk->uuid.begin(), disk->uuid.end());
            break;
        case VPD_CHARACTERISTICS:
            // Growing the vector fills it with zeros, so a disk that isn't an SSD reports no
            // rotation rate at all.
            data.resize(64);
            data[5] = Disk_IsVirtualSSD(disk) ? kNonRotating : 0;
            break;
        default:
            GUEST_LOG("SCSI: EVPD INQUIRY request for page 0x%x requested\n", page);
            return SCSI_SetSenseInvalidField(command, 2);
    }
    // Counts the bytes after the header, 60 for the 64-byte page. It is the length of the full
    // page even if the guest's allocation length is smaller, so the guest can tell that it needs
    // to ask for more.
    data[3] = static_cast<uint8_t>(data.size() - 4);
    SCSI_ReturnData(command, data, command->cdb[4]);
}

// The spans refer to static arrays or to members of this disk, so they outlive the call, but those
// of the members not the disk.
std::span<const uint8_t> SCSIDisk::ModePage(uint8_t page) const {
    static constexpr uint8_t kErrorRecovery[8] = {PAGE_ERROR_RECOVERY, 6};
    // The host caches what is written, so guests must flush.
    static constexpr uint8_t kWriteCacheEnabled = 0x04;
    static constexpr uint8_t kCaching[20] = {PAGE_CACHING, 18, kWriteCacheEnabled};
    switch (page) {
        case PAGE_ERROR_RECOVERY:
            return kErrorRecovery;
        case PAGE_FORMAT:
            return formatPage_;
        case PAGE_GEOMETRY:
            return geometryPage_;
        case PAGE_CACHING:
            return kCaching;
        default:
            return SCSIDevice::ModePage(page);
    }
}

// ---- Flushing, checkpoints and firmware --------------------------------------------------------

void SCSIDisk::Drain() { Disk_DrainIO(disk); }

void SCSIDisk::Flush(SCSIReset reset) {
    // The handle is compared with what the name stands for now, so a disk that has been removed or
    // replaced under the same name isn't flushed through an outdated pointer.
    if (Disk_HandleLookupFromName(name) != disk) {
        Log("SCSI DISK: Not syncing disk '%s' because it was already removed or powered off.\n",
            name.c_str());
        return;
    }
    SCSIDevice::Flush(reset);
}

bool SCSIDisk::Quiesce(CheckpointMode mode) {
    // The disk is synced just when the base class has quiesced; a failure there skips the sync and
    // is passed on.
    return SCSIDevice::Quiesce(mode) && Disk_SyncWithPacing(disk, mode) == CHECKPOINT_DONE;
}

uint32_t SCSIDisk::PnPDeviceType() const { return kPnPFixedDisk; }

const char* SCSIDisk::ProductName() const { return HBACommon_GetProductName(Adapter()->index); }

SCSIGeometry SCSIDisk::Geometry() const {
    // Heads and sectors are passed on as the disk gives them, without the limits that
    // BuildModePages applies for the mode pages.
    const DiskGeometry geometry = Disk_GetGeometry(disk);
    return {disk->capacity, disk->logicalSectorSize, geometry.heads, geometry.sectors};
}
