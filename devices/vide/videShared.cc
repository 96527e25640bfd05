// The steps of the ATA protocols that both halves of the IDE controller take.
#include "devices/vide/videShared.h"

#include "vmcore/intr/intr.h"

void VIDESharedRaiseIntr(VIDEChannel* channel, const VIDEDrive& drive) {
    if (channel->intrPending == 0 && (drive.control & kATAControlNIEN) == 0) {
        channel->intrPending = 1;
        channel->bmStatus |= kVIDEBMInterrupt;
        Intr_PostEdge(channel->irq);
    }
}

void VIDESharedBeginIO(VIDEChannel* channel, VIDEDrive* drive, VIDERule rule) {
    drive->status = kATAStatusBSY;
    channel->ioInProgress = 1;
    channel->rule = rule;
}

void VIDESharedDone(VIDEDrive* drive) {
    drive->status = kVIDEStatusReady;
    drive->command = ATA_NO_COMMAND;
}

void VIDESharedFail(VIDEDrive* drive, uint8_t error) {
    drive->error = error;
    drive->status = kVIDEStatusFailed;
    drive->command = ATA_NO_COMMAND;
    if (drive->IsATAPI()) {
        drive->sectorCount = VIDE_REASON_STATUS;
        drive->atapi = VIDE_PHASE_IDLE;
    }
}

void VIDESharedATAPIDone(VIDEDrive* drive) {
    VIDESharedDone(drive);
    drive->error = kATADiagnosticPassed;
    drive->sectorCount = VIDE_REASON_STATUS;
    drive->atapi = VIDE_PHASE_IDLE;
}

void VIDESharedAbortDrive(VIDEChannel* channel, VIDEDrive* drive) {
    VIDESharedFail(drive, kATAErrorABRT);
    if (!drive->IsATAPI()) {
        drive->status |= kATAStatusDSC;
    }
    channel->bmDrive = kVIDENoDrive;
    channel->ioInProgress = 0;
    channel->rule = VIDE_RULE_NONE;
}

void VIDESharedResetDrive(VIDEDrive* drive) {
    drive->command = ATA_NO_COMMAND;
    drive->error = drive->status = 0;
    if (drive->present == 0) {
        return;
    }
    drive->error = kATADiagnosticPassed;
    drive->sectorCount = drive->sectorNum = 1;
    drive->head = 0;
    if (drive->IsATAPI()) {
        drive->cylinder = kATAPISignature;
        drive->atapi = VIDE_PHASE_IDLE;
    } else {
        drive->cylinder = 0;
        drive->status = kVIDEStatusReady;
    }
}

void VIDESharedSetLBA(VIDEDrive* drive, VIDEAddressType type, uint64_t sector) {
    const ATAGeometry& geometry = drive->geometry;
    if (type == VIDE_ADDRESS_LBA48) {
        drive->SetAddress(sector);
    } else if (type == VIDE_ADDRESS_LBA28) {
        sector = std::min<uint64_t>(sector, kATAMaxLBA28);
        drive->sectorNum = static_cast<uint8_t>(sector);
        drive->cylinder = static_cast<uint16_t>(sector >> 8);
        drive->head = static_cast<uint8_t>(sector >> 24);
    } else if (sector < geometry.capacity && geometry.sectors != 0 && geometry.heads != 0) {
        const uint64_t track = sector / geometry.sectors;
        drive->sectorNum = static_cast<uint8_t>(sector % geometry.sectors + 1);
        drive->head = static_cast<uint8_t>(track % geometry.heads);
        drive->cylinder = static_cast<uint16_t>(track / geometry.heads);
    } else {
        drive->sectorNum = 1;
        drive->head = 0;
        drive->cylinder = geometry.cylinders;
    }
}

uint32_t VIDESharedBlockSectors(const VIDEDrive& drive) {
    const ATATransferCommand* const transfer = ATA_FindTransferCommand(drive.command);
    return transfer != nullptr && transfer->protocol == ATATransferCommand::kPIOMultiple
               ? std::clamp<uint32_t>(drive.multipleCount, 1, kIDEBufferSize / drive.sectorSize)
               : 1;
}

uint32_t VIDESharedBufferSectors(const VIDEDrive& drive) {
    const uint32_t room = kIDEBufferSize / drive.sectorSize;
    const uint32_t block = VIDESharedBlockSectors(drive);
    const bool oneBlock =
        drive.command == ATA_WRITE_MULTIPLE || drive.command == ATA_WRITE_MULTIPLE_EXT;
    return std::min(drive.numSectors, oneBlock ? block : room - room % block);
}

void VIDESharedSetupPIOBlock(VIDEChannel* channel, VIDEDrive* drive) {
    channel->nextDataIdx = 0;
    channel->lastDataIdx = VIDESharedBufferSectors(*drive) * drive->sectorSize;
    drive->status = kVIDEStatusData;
    drive->completedBlocks++;
}

uint32_t VIDESharedPhaseLimit(const VIDEDrive& drive) {
    const uint32_t even = drive.byteLimit & ~1u;
    return even != 0 ? even : kIDEBufferSize;
}

void VIDESharedBeginPhase(const VIDEChannel& channel, VIDEDrive* drive, VIDEPhase phase) {
    drive->atapi = phase;
    drive->sectorCount = phase == VIDE_PHASE_TO_HOST ? VIDE_REASON_TO_HOST : VIDE_REASON_FROM_HOST;
    drive->cylinder = static_cast<uint16_t>(
        std::min(channel.lastDataIdx - channel.nextDataIdx, VIDESharedPhaseLimit(*drive)));
}
