// The commands of IDE drives: how they reach the SCSI core, the bus master, and what their end does
// to the registers.
#include <algorithm>
#include <utility>

#include "devices/chipset/chipset.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/vide/videInt.h"
#include "lib/log/guestLog.h"
#include "lib/panic/panic.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "qev/main/config/guestOSSettings.h"
#include "vmcore/memory/physMem.h"

namespace {

constexpr uint64_t kFirstAbortTag = 0x5C511D00;

// Places in kVIDEContinuations.
enum Continuation : uint32_t { CONTINUE_PIO, CONTINUE_DMA, CONTINUE_NON_DATA };

struct Descriptor {
    static constexpr uint16_t kLast = 0x8000;

    uint32_t address;
    uint16_t length;  // 0: 64 KB
    uint16_t flags;
};
constexpr uint32_t kMaxDescriptors = 512;

// ---- Endings -----------------------------------------------------------------------------------

// Returns whether the packet command has failed, which the registers then say.
bool TakeSense(const VIDEUnit& unit) {
    VIDEDrive* const drive = unit.drive;
    const SCSISense sense = unit.disk->pacing.action.sense;
    if (sense.key == SCSI_KEY_NO_SENSE) {
        if (!ATAPI_KeepsSense(drive->packet[0])) {
            drive->sense = {};
        }
        return false;
    }
    drive->sense = sense;
    VIDESharedFail(drive, static_cast<uint8_t>(sense.key << kATAErrorSenseKeyShift));
    drive->status |= kATAStatusDSC;
    return true;
}

void EndPacket(const VIDEUnit& unit, VIDERule rule) {
    VIDEChannel* const channel = unit.channel;
    VIDEDrive* const drive = unit.drive;
    const uint32_t numBytes = std::min<uint32_t>(unit.disk->pacing.action.numBytes, kIDEBufferSize);
    if (TakeSense(unit)) {
        drive->numSectors = 0;
        if (rule != VIDE_RULE_PACKET_DMA) {
            drive->cylinder = 0;
        }
        if (rule == VIDE_RULE_PACKET_READ) {
            drive->status &= ~kATAStatusDRDY;
        }
    } else if (numBytes == 0) {
        VIDESharedATAPIDone(drive);
    } else {
        channel->nextDataIdx = 0;
        channel->lastDataIdx = numBytes;
        VIDESharedBeginPhase(*channel, drive, VIDE_PHASE_TO_HOST);
        drive->status =
            rule == VIDE_RULE_PACKET_READ ? kVIDEStatusData : kATAStatusDSC | kATAStatusDRQ;
    }
}

// False when the guest gets no interrupt.
bool EndTransfer(const VIDEUnit& unit, VIDERule rule, int32_t result) {
    VIDEDrive* const drive = unit.drive;
    if (result == VIDE_FAILED && rule == VIDE_RULE_DMA) {
        VIDESharedFail(drive, kATAErrorICRC | kATAErrorUNC);
        drive->status |= kATAStatusDSC;
        return false;
    }
    if (result != VIDE_SUCCESS) {
        VIDESharedSetLBA(drive, drive->addrType, drive->curSector);
        VIDESharedFail(drive, kATAErrorIDNF);
    } else if (rule == VIDE_RULE_PIO_READ) {
        drive->status = kVIDEStatusData;
    } else if (rule == VIDE_RULE_PIO_WRITE && drive->numSectors != 0) {
        VIDESharedSetupPIOBlock(unit.channel, drive);
    } else {
        VIDESharedDone(drive);
    }
    return true;
}

void EndNonData(VIDEDrive* drive, int32_t result) {
    if (result != VIDE_SUCCESS) {
        // Drivers repeat a flush after any other error than one of the medium.
        const bool isFlush =
            drive->command == ATA_FLUSH_CACHE || drive->command == ATA_FLUSH_CACHE_EXT;
        VIDESharedFail(drive, isFlush && !drive->IsATAPI() ? kATAErrorUNC : kATAErrorABRT);
    } else if (drive->command == ATA_IDENTIFY || drive->command == ATA_IDENTIFY_PACKET) {
        drive->status = kVIDEStatusData;
    } else {
        VIDESharedDone(drive);
    }
}

void VIDECommonComplete(const VIDEUnit& unit, int32_t result) {
    VIDEChannel* const channel = unit.channel;
    if (&channel->Selected() != unit.drive || std::exchange(channel->ioInProgress, 0) == 0) {
        return;
    }
    const VIDERule rule = std::exchange(channel->rule, VIDE_RULE_NONE);
    if (rule == VIDE_RULE_NON_DATA) {
        EndNonData(unit.drive, result);
    } else if (unit.drive->IsATAPI()) {
        EndPacket(unit, rule);
    } else if (!EndTransfer(unit, rule, result)) {
        return;
    }
    VIDESharedRaiseIntr(channel, *unit.drive);
}

void Continue(DiskHandle* disk, int32_t result, uint32_t continuation) {
    VIDEUnit& unit = VIDEGetController()->Unit(disk->bus, disk->target);
    if (continuation == CONTINUE_DMA) {
        uint8_t& status = unit.channel->bmStatus;
        if ((status & kVIDEBMActive) != 0) {
            status &= ~kVIDEBMActive;
            status |= kVIDEBMInterrupt | (result == VIDE_FAILED ? kVIDEBMError : 0);
        }
        unit.channel->bmDrive = kVIDENoDrive;
        unit.dmaType = VIDE_DMA_NONE;
        unit.dmaActive = false;
    }
    VIDECommonComplete(unit, result);
}

// Without a result the command has been dropped.
void End(SCSICommand* ended, std::optional<VIDEResult> result) {
    const auto& command = *static_cast<VIDECommand*>(ended);
    DiskHandle* const disk = command.unit->disk;
    const VIDECommand::Kind kind = command.kind;
    if (command.generation != command.unit->generation) {
        result.reset();
    }
    if (result && Disk_IsCDROM(disk)) {
        auto& action = disk->pacing.action;
        const bool hasData = kind == VIDECommand::kPIO && command.xferType == SCSI_DIRECTION_IN;
        action.numBytes = static_cast<uint16_t>(hasData ? command.BytesTransferred() : 0);
        action.sense = *result == VIDE_SUCCESS  ? SCSISense{}
                       : *result == VIDE_FAILED ? kSenseDataPhaseError
                                                : SCSICdb_DecodeSense(command.Sense());
    }
    HBAAdapter::DeleteCommand(ended);
    if (!result) {
        Disk_EndAsyncOp(disk);
        return;
    }
    Disk_CompleteAsyncOp(disk,
                         kind == VIDECommand::kDMA   ? CONTINUE_DMA
                         : kind == VIDECommand::kPIO ? CONTINUE_PIO
                                                     : CONTINUE_NON_DATA,
                         *result);
}

void ResetDrive(VIDEUnit* unit) {
    unit->generation++;
    SCSI_AbortCommand(unit->controller->bus, kFirstAbortTag + unit->target);
    Disk_CancelDelayedContinuation(unit->disk);
    VIDESharedAbortDrive(unit->channel, unit->drive);
    unit->dmaType = VIDE_DMA_NONE;
    unit->dmaActive = false;
}

// ---- Transfers ---------------------------------------------------------------------------------

// The firmware reads the boot record by PIO; systems read by DMA.
void SubmitTransfer(VIDEUnit* unit, VIDECommand::Kind kind, const SCSITransfer& transfer) {
    Disk_SetBogusMBR(kind == VIDECommand::kPIO && transfer.read && transfer.firstBlock == 0);
    VIDECommand* const command = VIDENewCommand(unit, kind);
    command->cdbLen = SCSICdb_BuildTransfer(transfer, command->cdb);
    if (!transfer.read && !ATAIdentity_HasWriteCache(unit->identity)) {
        command->cdb[1] = kSCSIForceUnitAccess;
    }
    command->xferType = transfer.read ? SCSI_DIRECTION_IN : SCSI_DIRECTION_OUT;
    command->bufferBytes = transfer.numBlocks * unit->drive->sectorSize;
    VIDESubmit(command);
}

void WriteBuffer(VIDEUnit* unit) {
    VIDEDrive* const drive = unit->drive;
    const uint32_t count =
        std::min(unit->channel->lastDataIdx / drive->sectorSize, drive->numSectors);
    const uint64_t first = drive->curSector;
    VIDESharedBeginIO(unit->channel, drive, VIDE_RULE_PIO_WRITE);
    drive->numSectors -= count;
    drive->curSector += count;
    SubmitTransfer(unit, VIDECommand::kPIO, {first, count, false});
}

void PrepareDMA(VIDEUnit* unit) {
    VIDEDrive* const drive = unit->drive;
    VIDESharedBeginIO(unit->channel, drive, VIDE_RULE_DMA);
    drive->status |= kATAStatusDRDY | kATAStatusDRQ;
    const ATATransferCommand* const transfer = ATA_FindTransferCommand(drive->command);
    VERIFY(transfer != nullptr);
    unit->dmaType = transfer->write ? VIDE_DMA_WRITE : VIDE_DMA_READ;
    unit->startSector = drive->curSector;
    unit->numSectors = drive->numSectors;
    VIDEBusMasterSetDrive(unit);
}

void FailBusMaster(VIDEChannel* channel) {
    channel->bmDrive = kVIDENoDrive;
    channel->bmStatus = (channel->bmStatus & ~kVIDEBMActive) | kVIDEBMError;
}

void VIDEBusMasterStart(VIDEUnit* unit) {
    const bool toMemory = (unit->channel->bmCommand & kVIDEBMToMemory) != 0;
    const bool agrees = unit->dmaType == VIDE_DMA_PACKET ||
                        unit->dmaType == (toMemory ? VIDE_DMA_READ : VIDE_DMA_WRITE);
    if (unit->controller->shared->busMasterEnabled == 0 || !agrees || unit->dmaActive) {
        FailBusMaster(unit->channel);
        return;
    }
    unit->dmaActive = true;
    if (unit->dmaType == VIDE_DMA_PACKET) {
        VIDEUserSubmitATAPI(VIDENewCommand(unit, VIDECommand::kDMA), unit->drive->packet,
                            toMemory ? SCSI_DIRECTION_IN : SCSI_DIRECTION_OUT);
    } else {
        SubmitTransfer(unit, VIDECommand::kDMA, {unit->startSector, unit->numSectors, toMemory});
    }
}

void AbortDMA(VIDEUnit* unit) {
    GUEST_LOG("VIDE: Aborting DMA: Waiting for completion\n");
    ResetDrive(unit);
    GUEST_LOG("VIDE: Aborting DMA: Done waiting\n");
}

bool ListDescriptors(VIDECommand* command) {
    for (uint32_t i = 0; i < kMaxDescriptors; i++) {
        Descriptor descriptor;
        const uint64_t address = command->table + i * sizeof descriptor;
        if (!PhysMem_IsValidRange(address, sizeof descriptor)) {
            return false;
        }
        Hba_PhysMemRead(address, &descriptor, sizeof descriptor, command->requester);
        HBAHosted_AddBuffer(command, descriptor.address,
                            descriptor.length != 0 ? descriptor.length : 0x10000);
        if ((descriptor.flags & Descriptor::kLast) != 0) {
            return true;
        }
    }
    GUEST_LOG("VIDE: PRD_FLAG_EOT not correctly set by the guest\n");
    return false;
}

// ---- Other commands ----------------------------------------------------------------------------

void Identify(VIDEUnit* unit) {
    VIDEDrive* const drive = unit->drive;
    ATAIdentity_Seal(&unit->identity, drive->geometry);
    std::ranges::copy(unit->identity.Bytes(), unit->channel->Buffer());
    unit->channel->nextDataIdx = 0;
    unit->channel->lastDataIdx = kATAIdentifyLength;
    if (drive->IsATAPI()) {
        drive->sectorCount = VIDE_REASON_TO_HOST;
        drive->cylinder = kATAIdentifyLength;
        drive->sense = {};
    }
}

bool Execute(VIDEUnit* unit) {
    VIDEDrive* const drive = unit->drive;
    const auto device =
        static_cast<uint8_t>(drive->head | (drive->useLBA != 0 ? kATADeviceLBA : 0));
    ATATaskFile registers = {drive->command, drive->features, drive->sectorCount, device,
                             drive->GetAddress()};
    if (!ATA_ExecuteNonData({ATAController::IDE, unit->channel->baseAddr, &unit->identity,
                             &drive->geometry, &drive->powerMode},
                            &registers)) {
        return false;
    }
    drive->sectorCount = registers.count;
    drive->head = registers.device & kATADeviceHeadMask;
    drive->SetAddress(registers.lba);
    VIDEPublishIdentity(unit);
    return true;
}

void ExecuteNonData(VIDEUnit* unit) {
    const uint8_t ataCommand = unit->drive->command;
    VIDESharedBeginIO(unit->channel, unit->drive, VIDE_RULE_NON_DATA);
    if ((ataCommand == ATA_FLUSH_CACHE || ataCommand == ATA_FLUSH_CACHE_EXT) &&
        !unit->drive->IsATAPI()) {
        VIDECommand* const command = VIDENewCommand(unit, VIDECommand::kFlush);
        command->cdb[0] = SCSI_SYNCHRONIZE_CACHE;
        command->cdbLen = SCSICdb_GetGroupLength(SCSI_SYNCHRONIZE_CACHE);
        VIDESubmit(command);
        return;
    }
    Disk_BeginAsyncOp(unit->disk);
    if (ataCommand == ATA_SEEK) {
        // Some guests miss the interrupt of a seek that ends at once.
        const int32_t delayUs = GuestOS_ConfigGetInt32("vide.seekDelay");
        if (delayUs > 0) {
            Disk_ExtendAsyncOp(unit->disk, true, static_cast<uint32_t>(delayUs));
        }
    }
    VIDEResult result = VIDE_SUCCESS;
    if (ataCommand == ATA_IDENTIFY || ataCommand == ATA_IDENTIFY_PACKET) {
        Identify(unit);
    } else if (!Execute(unit)) {
        result = VIDE_FAILED;
    }
    Disk_CompleteAsyncOp(unit->disk, CONTINUE_NON_DATA, result);
}

}  // namespace

const std::array<DiskContinuationFn, 3> kVIDEContinuations = {Continue, Continue, Continue};

void VIDEUserHandleRequest(VIDEUnit* unit, const VIDERequest& request) {
    switch (request.type) {
        case VIDE_REQUEST_PIO_READ:
            VERIFY(request.count <= kIDEBufferSize / unit->drive->sectorSize);
            return SubmitTransfer(unit, VIDECommand::kPIO,
                                  {request.startSector, request.count, true});
        case VIDE_REQUEST_PIO_WRITE:
            return WriteBuffer(unit);
        case VIDE_REQUEST_DMA:
            return PrepareDMA(unit);
        case VIDE_REQUEST_RESET:
            return ResetDrive(unit);
        case VIDE_REQUEST_PACKET:
            return VIDEUserHandlePacket(unit);
        case VIDE_REQUEST_BUS_MASTER_START:
            return VIDEBusMasterStart(unit);
        case VIDE_REQUEST_ABORT_DMA:
            return AbortDMA(unit);
        case VIDE_REQUEST_NON_DATA:
            return ExecuteNonData(unit);
        case VIDE_REQUEST_NEXT_FRAME:
            return VIDEUserReadNextFrame(unit);
        case VIDE_REQUEST_DISK_QUESTION:
            return HBACommon_DiskErrorDialog(SCSI_GetDevice(unit->controller->bus, unit->target),
                                             static_cast<HBADiskError>(request.count));
        case VIDE_REQUEST_FIRST_WRITE:
            return Disk_NotifyFirstWrite(unit->disk, "VIDE");
    }
    NOT_REACHED();
}

VIDECommand* VIDENewCommand(VIDEUnit* unit, VIDECommand::Kind kind) {
    auto* const command = unit->controller->NewCommand<VIDECommand>();
    command->unit = unit;
    command->kind = kind;
    command->generation = unit->generation;
    command->table = unit->channel->bmTable;
    command->ccbAddr = kFirstAbortTag + unit->target;
    command->requester = kChipsetHandleIDE.fixed;
    command->xferType = SCSI_DIRECTION_NONE;
    command->tag = SCSI_TAG_SIMPLE;
    return command;
}

void VIDESubmit(VIDECommand* command) {
    const VIDEUnit& unit = *command->unit;
    Disk_BeginAsyncOp(unit.disk);
    SCSI_SubmitCommand(unit.controller->bus, command, unit.target);
}

void VIDEFailPacket(VIDEUnit* unit, SCSISense sense) {
    VIDESharedBeginIO(unit->channel, unit->drive, VIDE_RULE_PACKET);
    Disk_BeginAsyncOp(unit->disk);
    unit->disk->pacing.action.sense = sense;
    Disk_CompleteAsyncOp(unit->disk, CONTINUE_PIO, VIDE_PACKET_FAILED);
}

void VIDEBusMasterSetDrive(VIDEUnit* unit) {
    VIDEChannel* const channel = unit->channel;
    if (channel->bmDrive != kVIDENoDrive) {
        GUEST_LOG("PCI VIDE: DiskDev already 'ide%d:%d', got 'ide%d:%d'\n", channel->number,
                  channel->bmDrive, channel->number, unit->drive->number);
    }
    channel->bmDrive = static_cast<int8_t>(unit->drive->number);
    if ((channel->bmStatus & kVIDEBMActive) != 0) {
        VIDEBusMasterStart(unit);
    }
}

void VIDEBusMasterStop(VIDEController* controller, VIDEChannel* channel) {
    if ((channel->bmStatus & kVIDEBMActive) == 0) {
        return;
    }
    if (channel->bmDrive != kVIDENoDrive) {
        AbortDMA(&controller->Unit(channel->number, static_cast<uint32_t>(channel->bmDrive)));
    }
    FailBusMaster(channel);
}

bool VIDEController::BuildSGList(SCSICommand* scsiCommand) {
    auto* const command = static_cast<VIDECommand*>(scsiCommand);
    if (command->xferType == SCSI_DIRECTION_NONE) {
        return true;
    }
    if (command->kind == VIDECommand::kDMA) {
        return ListDescriptors(command);
    }
    command->sgAddrType = SCSI_ADDRESS_HOST;
    HBAHosted_AddBuffer(command, reinterpret_cast<uintptr_t>(command->unit->channel->Buffer()),
                        command->bufferBytes);
    return true;
}

void VIDEController::Complete(SCSICommand* command) { End(command, VIDE_SUCCESS); }
void VIDEController::CompleteWithError(SCSICommand* command) {
    const bool isPacketDevice = static_cast<VIDECommand*>(command)->unit->drive->IsATAPI();
    End(command, command->sdstat != SCSI_STATUS_CHECK_CONDITION ? VIDE_FAILED
                 : isPacketDevice                               ? VIDE_PACKET_FAILED
                                                                : VIDE_BAD_SECTOR);
}
void VIDEController::Aborted(SCSICommand* command) { End(command, {}); }
void VIDEController::Flushed(SCSICommand* command) { End(command, {}); }
