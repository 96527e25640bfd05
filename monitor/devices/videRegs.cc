// The task files and the bus master of the IDE controller (devices/vide/videShared.h), and the
// protocols by which ATA and packet commands pass their data.
//
// The ports are served with the VM lock and the controller's lock. The process gives both up while
// it resets a drive.
#include <algorithm>
#include <cstring>

#include "devices/vide/videShared.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "monitor/devices/halves.h"

namespace {

// Latch drops what the guest writes to these bits, and Read sets them regardless. Drive 1 in LBA
// mode with head 3 therefore reads as 0xF3.
constexpr uint8_t kDeviceObsoleteBits = 0xA0;
constexpr uint8_t kStepRateMask = 0x0F;  // of RECALIBRATE and SEEK
constexpr uint16_t k48BitEnabled = 0x0400;

enum class Register { Features, SectorCount, SectorNum, CylinderLow, CylinderHigh, Device };

// Tells the packet reads that the process serves frame by frame from those that pass through
// ReadBuffer as sectors. The stored packet keeps its answer valid until TakePacket copies in the
// next one.
bool ReadsFrames(const VIDEDrive& drive) {
    return drive.packet[0] == SCSI_READ_CD || drive.packet[0] == SCSI_READ_CD_MSF;
}

// One channel on one virtual CPU. `drive_` is the one that was selected when the access began.
class Channel {
  public:
    // The drive is looked up once, so a Channel serves a single access: after Write has changed
    // driveNum, drive_ still points to the drive selected before. WriteCommand uses this to notice
    // a selection made meanwhile.
    Channel(MonitorVCPU* vcpu, void* record)
        : vcpu_(vcpu), channel_(static_cast<VIDEChannel*>(record)), drive_(&channel_->Selected()) {}

    void AccessData(MonitorPortAccess* access);
    uint8_t Read(Register which) const;
    void Write(Register which, uint8_t value);
    uint8_t ReadStatus();
    uint8_t ReadAlternateStatus() const { return drive_->status; }
    void WriteCommand(uint8_t command);
    void WriteControl(uint8_t value);
    uint8_t ReadBusMaster(uint32_t offset) const;
    void WriteBusMaster(uint32_t offset, uint8_t value);

  private:
    void Ask(VIDERequestType type, uint64_t startSector = 0, uint32_t count = 0);
    void Interrupt() { VIDESharedRaiseIntr(channel_, *drive_); }
    void Refuse();
    void ResetDrives();

    void StartDiskCommand();
    void StartPacketDeviceCommand();
    void StartTransfer(const ATATransferCommand& transfer);
    void ReadBuffer(VIDERule rule);
    bool ConsumeBuffer();

    bool TakesData() const;
    void AdvanceSectors();
    void AdvancePacketData();
    void TakePacket();

    MonitorVCPU* const vcpu_;
    VIDEChannel* const channel_;
    VIDEDrive* const drive_;
};

// Hands work to the process by a user call, naming the channel and drive by number. Except for a
// reset, it is the last step of the methods that use it; after a reset, the channel's state must
// be read again.
void Channel::Ask(VIDERequestType type, uint64_t startSector, uint32_t count) {
    *Monitor_NewArguments<VIDERequest>(vcpu_) = {.type = type,
                                                 .channel = static_cast<uint8_t>(channel_->number),
                                                 .drive = static_cast<uint8_t>(drive_->number),
                                                 .count = count,
                                                 .startSector = startSector};
    Monitor_Call(vcpu_, USERCALL_IDE);
}

// ---- The task file -----------------------------------------------------------------------------

uint8_t Channel::Read(Register which) const {
    const VIDEDrive& drive = *drive_;
    // The count and address registers are two deep, and the HOB bit picks the earlier value. If
    // the guest wrote 0x01 and then 0x02 to the sector count, it reads 0x02 with the bit clear and
    // 0x01 with it set.
    const bool earlier = (drive.control & kATAControlHOB) != 0;
    const uint16_t cylinder = earlier ? drive.cylinderHOB : drive.cylinder;
    switch (which) {
        case Register::Features:
            return drive.error;
        case Register::SectorCount:
            return earlier ? drive.sectorCountHOB : drive.sectorCount;
        case Register::SectorNum:
            return earlier ? drive.sectorNumHOB : drive.sectorNum;
        case Register::CylinderLow:
            return static_cast<uint8_t>(cylinder);
        case Register::CylinderHigh:
            return static_cast<uint8_t>(cylinder >> 8);
        case Register::Device:
            break;
    }
    return kDeviceObsoleteBits | (drive.useLBA != 0 ? kATADeviceLBA : 0) |
           (drive.number != 0 ? kATADeviceSelect : 0) | (drive.head & kATADeviceHeadMask);
}

// Moves the register's old value to its HOB copy, from which 48-bit commands take their upper
// halves. The device register has no such copy, and its select bit is kept by Write, once for the
// channel.
void Latch(VIDEDrive* drive, Register which, uint8_t value) {
    const auto push = [=](uint8_t* current, uint8_t* earlier) {
        *earlier = *current;
        *current = value;
    };
    auto* const cylinder = reinterpret_cast<uint8_t*>(&drive->cylinder);
    auto* const cylinderHOB = reinterpret_cast<uint8_t*>(&drive->cylinderHOB);
    drive->control &= ~kATAControlHOB;
    switch (which) {
        case Register::Features:
            return push(&drive->features, &drive->featuresHOB);
        case Register::SectorCount:
            return push(&drive->sectorCount, &drive->sectorCountHOB);
        case Register::SectorNum:
            return push(&drive->sectorNum, &drive->sectorNumHOB);
        case Register::CylinderLow:
            return push(cylinder, cylinderHOB);
        case Register::CylinderHigh:
            return push(cylinder + 1, cylinderHOB + 1);
        case Register::Device:
            drive->head = value & kATADeviceHeadMask;
            drive->useLBA = (value & kATADeviceLBA) != 0;
    }
}

// Both drives of a cable take every write.
void Channel::Write(Register which, uint8_t value) {
    // A write during I/O is lost, a selection included, so it can't change the registers or the
    // selected drive under a running request.
    if (channel_->ioInProgress != 0) {
        return;
    }
    for (VIDEDrive& drive : channel_->drives) {
        if (drive.present != 0) {
            Latch(&drive, which, value);
        }
    }
    if (which == Register::Device) {
        channel_->driveNum = (value & kATADeviceSelect) != 0;
    }
}

// Reading this port acknowledges the interrupt. ReadAlternateStatus returns the same status but
// leaves the interrupt pending.
uint8_t Channel::ReadStatus() {
    channel_->intrPending = 0;
    return drive_->status;
}

void Channel::ResetDrives() {
    for (VIDEDrive& drive : channel_->drives) {
        drive.inReset = 0;
        VIDESharedResetDrive(&drive);
    }
    channel_->driveNum = 0;
    channel_->intrPending = 0;
}

// The reset bit acts by its edges. Writing 0x04 stops I/O in progress and makes the present drives
// busy; writing 0x00 after it resets them through ResetDrives, provided that no I/O is left.
void Channel::WriteControl(uint8_t value) {
    const bool wasInReset = channel_->drives[0].inReset != 0;
    const bool inReset = (value & kATAControlSRST) != 0;
    if (inReset && channel_->ioInProgress != 0) {
        Ask(VIDE_REQUEST_RESET);
    }
    for (VIDEDrive& drive : channel_->drives) {
        drive.control = value;
        drive.inReset = inReset;
        if (inReset && drive.present != 0) {
            drive.status = kATAStatusBSY;
        }
    }
    if (wasInReset && !inReset && channel_->ioInProgress == 0) {
        ResetDrives();
    }
}

// ---- Commands ----------------------------------------------------------------------------------

void Channel::Refuse() {
    VIDESharedFail(drive_, kATAErrorABRT);
    Interrupt();
}

// Clears what the last command left and passes the new one on by kind of drive. A command for a
// drive that is absent, in reset or busy is dropped silently; only DEVICE RESET gets through to a
// busy packet drive.
void Channel::WriteCommand(uint8_t command) {
    const bool resets = command == ATA_DEVICE_RESET && drive_->IsATAPI();
    if (drive_->present == 0 || drive_->inReset != 0 ||
        ((drive_->status & kATAStatusBSY) != 0 && !resets)) {
        return;
    }
    if (channel_->ioInProgress != 0) {
        Ask(VIDE_REQUEST_RESET);
        // Another virtual CPU may have selected a drive or begun a command meanwhile.
        if (drive_ != &channel_->Selected() || channel_->ioInProgress != 0) {
            return;
        }
    }
    channel_->intrPending = 0;
    // The drives share the buffer, so a data phase that the other one was left in is over.
    channel_->drives[drive_->number ^ 1].status &= ~kATAStatusDRQ;
    drive_->command = command;
    drive_->error = 0;
    // TakePacket depends on this zero: it sends the packet to the process unless a READ has set a
    // count since.
    drive_->numSectors = 0;
    // This command concerns both drives, so it comes before the question of kind. ResetDrives
    // selects drive 0, but the interrupt is raised for the drive that took the command.
    if (command == ATA_EXECUTE_DIAGNOSTIC) {
        ResetDrives();
        Interrupt();
    } else if (drive_->IsATAPI()) {
        StartPacketDeviceCommand();
    } else {
        StartDiskCommand();
    }
}

void Channel::StartDiskCommand() {
    uint8_t& command = drive_->command;
    if (const ATATransferCommand* const transfer = ATA_FindTransferCommand(command)) {
        return StartTransfer(*transfer);
    }
    // The low four bits are dropped so that one case can match them all: 0x13, a RECALIBRATE with
    // rate 3, becomes 0x10. The change is stored in the drive, since `command` is a reference.
    if ((command & ~kStepRateMask) == ATA_RECALIBRATE || (command & ~kStepRateMask) == ATA_SEEK) {
        command &= ~kStepRateMask;
    }
    switch (command) {
        // Nothing is read for these: they succeed at once, whatever address they name. SEEK isn't
        // among them and goes to the process by the default case.
        case ATA_RECALIBRATE:
        case ATA_READ_VERIFY:
        case ATA_READ_VERIFY_NO_RETRY:
        case ATA_READ_VERIFY_EXT:
            drive_->powerMode = ATA_POWER_ACTIVE;
            VIDESharedDone(drive_);
            return Interrupt();
        case ATA_DEVICE_RESET:
        case ATA_PACKET:
        case ATA_IDENTIFY_PACKET:
            return Refuse();
        default:
            return Ask(VIDE_REQUEST_NON_DATA);
    }
}

// Works out the range from the registers, then starts by protocol: DMA goes to the process, a PIO
// read fills the buffer first, and a PIO write sends no request until the guest has filled the
// buffer.
void Channel::StartTransfer(const ATATransferCommand& transfer) {
    VIDEDrive& drive = *drive_;
    if (transfer.protocol == ATATransferCommand::kQueued ||
        (transfer.protocol == ATATransferCommand::kPIOMultiple && drive.multipleCount == 0) ||
        (transfer.is48Bit && (drive.enabledFeatures & k48BitEnabled) == 0)) {
        return Refuse();
    }
    drive.powerMode = ATA_POWER_ACTIVE;
    // Both halves form a 16-bit count, so 0x01 and 0x02 give 258 sectors. In ATA a count of zero
    // stands for the maximum, 256 or 65536, which is why the helper must know the width.
    drive.numSectors = ATA_SectorCount(
        drive.sectorCount | (transfer.is48Bit ? drive.sectorCountHOB << 8 : 0), transfer.is48Bit);
    if (transfer.is48Bit) {
        drive.addrType = VIDE_ADDRESS_LBA48;
        drive.curSector = drive.GetAddress();
    } else if (drive.useLBA != 0) {
        drive.addrType = VIDE_ADDRESS_LBA28;
        // The head supplies bits 24 to 27. Head 1, cylinder 0x0203 and sector 4 give 0x01020304.
        drive.curSector = uint32_t{drive.head} << 24 | drive.cylinder << 8 | drive.sectorNum;
    } else {
        drive.addrType = VIDE_ADDRESS_CHS;
        drive.curSector = ATA_ChsToLba(drive.geometry, drive.cylinder, drive.head, drive.sectorNum);
    }
    if (transfer.protocol == ATATransferCommand::kDMA) {
        Ask(VIDE_REQUEST_DMA);
    } else if (transfer.write) {
        VIDESharedSetupPIOBlock(channel_, drive_);
    } else {
        ReadBuffer(VIDE_RULE_PIO_READ);
    }
}

void Channel::StartPacketDeviceCommand() {
    VIDEDrive& drive = *drive_;
    drive.atapi = VIDE_PHASE_IDLE;
    switch (drive.command) {
        case ATA_PACKET:
            // For PACKET, the cylinder registers hold no address but the guest's limit of bytes
            // per data phase, and the sector count returns the reason for the phase. The packet
            // then comes through the data port, without an interrupt to ask for it.
            drive.byteLimit = drive.cylinder;
            drive.atapi = VIDE_PHASE_PACKET;
            drive.sectorCount = VIDE_REASON_PACKET;
            drive.status = kVIDEStatusData;
            channel_->nextDataIdx = 0;
            channel_->lastDataIdx = kATAPIPacketLength;
            return;
        case ATA_DEVICE_RESET:
            return VIDESharedResetDrive(drive_);
        case ATA_IDENTIFY:
        case ATA_READ_SECTORS:  // by these the guest asks what kind of drive it is
            // The count is set last, so that the guest reads 1 there, as in a packet device's
            // signature, whatever the reset and the failure stored.
            VIDESharedResetDrive(drive_);
            Refuse();
            drive.sectorCount = 1;
            return;
        default:
            return Ask(VIDE_REQUEST_NON_DATA);
    }
}

// ---- Data --------------------------------------------------------------------------------------

void Channel::ReadBuffer(VIDERule rule) {
    // Fetches the next sectors from curSector on. The indices are set before the request, so the
    // guest can read from the start once the I/O is over; AccessData turns it away while
    // ioInProgress is set.
    const uint32_t count = VIDESharedBufferSectors(*drive_);
    channel_->nextDataIdx = 0;
    channel_->lastDataIdx = count * drive_->sectorSize;
    VIDESharedBeginIO(channel_, drive_, rule);
    Ask(VIDE_REQUEST_PIO_READ, drive_->curSector, count);
}

// The guest has read all of the buffer. Returns whether the command has further sectors.
bool Channel::ConsumeBuffer() {
    // This is the count that ReadBuffer used, since numSectors hasn't changed in between. If the
    // buffer held 128 sectors, a read of 300 would go by 128, 128 and 44.
    const uint32_t count = VIDESharedBufferSectors(*drive_);
    drive_->numSectors -= count;
    drive_->curSector += count;
    return drive_->numSectors != 0;
}

// A packet device goes by its phase, a disk by its command. A disk command outside the transfer
// table, such as IDENTIFY, counts as giving data.
bool Channel::TakesData() const {
    if (drive_->IsATAPI()) {
        return drive_->atapi == VIDE_PHASE_PACKET || drive_->atapi == VIDE_PHASE_FROM_HOST;
    }
    const ATATransferCommand* const transfer = ATA_FindTransferCommand(drive_->command);
    return transfer != nullptr && transfer->write;
}

// Reacts to each data access outside a packet command. Within the buffer it interrupts at block
// boundaries: with 512-byte sectors and blocks of 8, at 4096 bytes but not at 512. At the end it
// asks for the write, fetches more, or ends the read without an interrupt.
void Channel::AdvanceSectors() {
    if (channel_->nextDataIdx < channel_->lastDataIdx) {
        if (channel_->nextDataIdx % drive_->sectorSize == 0 &&
            channel_->nextDataIdx / drive_->sectorSize % VIDESharedBlockSectors(*drive_) == 0) {
            Interrupt();
        }
    } else if (TakesData()) {
        Ask(VIDE_REQUEST_PIO_WRITE);
    } else if (ConsumeBuffer()) {
        ReadBuffer(VIDE_RULE_PIO_READ);
    } else {
        VIDESharedDone(drive_);
    }
}

void Channel::TakePacket() {
    VIDEDrive& drive = *drive_;
    memcpy(drive.packet, channel_->Buffer(), sizeof drive.packet);
    channel_->nextDataIdx = channel_->lastDataIdx = 0;
    // Only PIO reads are taken apart here. With DMA, numSectors stays zero and the packet goes to
    // the process, as does a READ of zero blocks.
    if ((drive.features & kVIDEPacketUsesDMA) == 0) {
        if (ReadsFrames(drive)) {
            return Ask(VIDE_REQUEST_NEXT_FRAME);
        }
        if (drive.packet[0] == SCSI_READ_10 || drive.packet[0] == SCSI_READ_12) {
            const SCSITransfer transfer = *SCSICdb_ParseTransfer(drive.packet);
            drive.curSector = transfer.firstBlock;
            drive.numSectors = transfer.numBlocks;
        }
    }
    if (drive.numSectors != 0) {
        ReadBuffer(VIDE_RULE_PACKET_READ);
    } else {
        Ask(VIDE_REQUEST_PACKET);
    }
}

// Data passes in pieces of at most the phase limit, each with its own interrupt: of 4096 bytes
// with a limit of 2048, the second piece is announced when 2048 have passed. Unlike a disk's read,
// the command also ends with an interrupt.
void Channel::AdvancePacketData() {
    const VIDEPhase phase = drive_->atapi;
    if (channel_->nextDataIdx < channel_->lastDataIdx) {
        if (phase != VIDE_PHASE_PACKET &&
            channel_->nextDataIdx % VIDESharedPhaseLimit(*drive_) == 0) {
            VIDESharedBeginPhase(*channel_, drive_, phase);
            Interrupt();
        }
    } else if (phase == VIDE_PHASE_PACKET) {
        TakePacket();
    } else if (phase == VIDE_PHASE_FROM_HOST) {
        Ask(VIDE_REQUEST_PACKET);
    } else if (ReadsFrames(*drive_)) {
        Ask(VIDE_REQUEST_NEXT_FRAME);
    } else if (ConsumeBuffer()) {
        ReadBuffer(VIDE_RULE_PACKET_READ);
    } else {
        VIDESharedATAPIDone(drive_);
        Interrupt();
    }
}

// Moves bytes between the access and the buffer, then lets the Advance methods react to the new
// index. An access outside a data phase, during I/O, past the end or in the wrong direction
// changes nothing, not even a read's value.
void Channel::AccessData(MonitorPortAccess* access) {
    uint32_t& next = channel_->nextDataIdx;
    if ((drive_->status & kATAStatusDRQ) == 0 || channel_->ioInProgress != 0 ||
        next >= channel_->lastDataIdx || access->isWrite != TakesData()) {
        return;
    }
    // A 4-byte read with 2 bytes left takes those 2, and the rest of the value is zero.
    const uint32_t size = std::min(access->size, channel_->lastDataIdx - next);
    if (access->isWrite) {
        memcpy(channel_->Buffer() + next, &access->value, size);
    } else {
        access->value = 0;
        memcpy(&access->value, channel_->Buffer() + next, size);
    }
    next += size;
    // A packet device's IDENTIFY PACKET data passes as plain sectors, so the kind of drive alone
    // can't decide.
    if (drive_->command == ATA_PACKET && drive_->IsATAPI()) {
        AdvancePacketData();
    } else {
        AdvanceSectors();
    }
}

// ---- The bus master ----------------------------------------------------------------------------

constexpr uint32_t kBMCommandPort = 0;
constexpr uint32_t kBMStatusPort = 2;
constexpr uint32_t kBMTablePort = 4;
constexpr uint32_t kBMPortsPerChannel = 8;

uint8_t Channel::ReadBusMaster(uint32_t offset) const {
    return offset >= kBMTablePort
               ? static_cast<uint8_t>(channel_->bmTable >> 8 * (offset - kBMTablePort))
           : offset == kBMCommandPort ? channel_->bmCommand
           : offset == kBMStatusPort  ? channel_->bmStatus
                                      : 0;
}

void Channel::WriteBusMaster(uint32_t offset, uint8_t value) {
    uint8_t& status = channel_->bmStatus;
    if (offset >= kBMTablePort) {
        reinterpret_cast<uint8_t*>(&channel_->bmTable)[offset - kBMTablePort] = value;
        // The descriptor table is aligned to 4 bytes, so the low two bits don't stick.
        channel_->bmTable &= ~3u;
    } else if (offset == kBMStatusPort) {
        constexpr uint8_t kStored = kVIDEBMDrive0Capable | kVIDEBMDrive1Capable;
        // Error and interrupt are cleared by writing ones, the capable bits are stored as written,
        // and active can't be changed here. With the standard bit values, writing 0x24 over 0x26
        // leaves 0x22: the interrupt is gone and the error stays.
        status &= ~(kStored | (value & (kVIDEBMError | kVIDEBMInterrupt)));
        status |= value & kStored;
    } else if (offset == kBMCommandPort) {
        // This is compared before bmCommand is overwritten. Only a change of the start bit has an
        // effect; repeating it just updates the direction.
        const bool changed = ((channel_->bmCommand ^ value) & kVIDEBMStart) != 0;
        const bool wasActive = (status & kVIDEBMActive) != 0;
        const bool start = (value & kVIDEBMStart) != 0;
        channel_->bmCommand = value & (kVIDEBMStart | kVIDEBMToMemory);
        if (!changed) {
            return;
        }
        status = start ? status | kVIDEBMActive : status & ~kVIDEBMActive;
        // A stop is passed on only if the status still showed the transfer as active.
        if (channel_->bmDrive == channel_->driveNum && (start || wasActive)) {
            Ask(start ? VIDE_REQUEST_BUS_MASTER_START : VIDE_REQUEST_ABORT_DMA);
        }
    }
}

// ---- The monitor's entries ---------------------------------------------------------------------

void AccessData(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    Channel(vcpu, access->data).AccessData(access);
}

template <Register which>
void AccessRegister(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    Channel channel(vcpu, access->data);
    if (access->isWrite) {
        channel.Write(which, static_cast<uint8_t>(access->value));
    } else {
        access->value = channel.Read(which);
    }
}

void AccessCommand(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    Channel channel(vcpu, access->data);
    if (access->isWrite) {
        channel.WriteCommand(static_cast<uint8_t>(access->value));
    } else {
        access->value = channel.ReadStatus();
    }
}

void AccessControl(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    Channel channel(vcpu, access->data);
    if (access->isWrite) {
        channel.WriteControl(static_cast<uint8_t>(access->value));
    } else {
        access->value = channel.ReadAlternateStatus();
    }
}

// Splits the access into bytes, as it may cover several registers or both channels: 4 bytes at
// offset 6 are the end of channel 0's table address and the first two ports of channel 1. Bytes
// beyond the block are left alone.
void AccessBusMaster(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    auto* const shared = static_cast<VIDEShared*>(access->data);
    auto* const bytes = reinterpret_cast<uint8_t*>(&access->value);
    const uint32_t first = access->port % kVIDEBusMasterPorts;
    for (uint32_t i = 0; i < std::min(access->size, kVIDEBusMasterPorts - first); i++) {
        Channel channel(vcpu, &shared->channels[(first + i) / kBMPortsPerChannel]);
        if (access->isWrite) {
            channel.WriteBusMaster((first + i) % kBMPortsPerChannel, bytes[i]);
        } else {
            bytes[i] = channel.ReadBusMaster((first + i) % kBMPortsPerChannel);
        }
    }
}

}  // namespace

MONITOR_PORT_HANDLER("hdData", AccessData);
MONITOR_PORT_HANDLER("hdError", AccessRegister<Register::Features>);
MONITOR_PORT_HANDLER("hdSectorCount", AccessRegister<Register::SectorCount>);
MONITOR_PORT_HANDLER("hdSectorNum", AccessRegister<Register::SectorNum>);
MONITOR_PORT_HANDLER("hdCylLow", AccessRegister<Register::CylinderLow>);
MONITOR_PORT_HANDLER("hdCylHigh", AccessRegister<Register::CylinderHigh>);
MONITOR_PORT_HANDLER("hdDriveHead", AccessRegister<Register::Device>);
MONITOR_PORT_HANDLER("hdStatusCmd", AccessCommand);
MONITOR_PORT_HANDLER("hdAltstatCtrl", AccessControl);
// This entry needs the whole VIDEShared as its data; the others cast theirs to a single
// VIDEChannel.
MONITOR_PORT_HANDLER("VIDEBusMasterReg", AccessBusMaster);
