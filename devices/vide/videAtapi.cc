// The packet commands of CD-ROM drives on an IDE channel.
#include <algorithm>
#include <array>
#include <utility>

#include "devices/vide/videInt.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/user/msg.h"

namespace {

using Packet = std::array<uint8_t, kSCSIMaxCdbLength>;  // with room for the longest group

// Some guests try these on every drive, and do well without them.
constexpr uint8_t kProbedOpcodes[] = {0xDE, 0xDF};

Packet Pad(const uint8_t* packet) {
    Packet padded = {};
    std::copy_n(packet, kATAPIPacketLength, padded.begin());
    return padded;
}

int64_t GetLength(const uint8_t* packet, std::span<const uint8_t> parameters = {}) {
    return SCSICdb_GetXferLength(Pad(packet).data(), parameters, kCDROMSectorSize);
}

uint32_t GetLimitedLength(const uint8_t* packet) {
    const int64_t length = GetLength(packet);
    if (length < 0) {
        GUEST_LOG("VIDE: Don't know transfer length for command 0x%02x, using %d\n", packet[0],
                  kIDEBufferSize);
    } else if (length > kIDEBufferSize) {
        GUEST_LOG("VIDE: Truncating 0x%02x from %ld bytes to %d\n", packet[0], length,
                  kIDEBufferSize);
    } else {
        return static_cast<uint32_t>(length);
    }
    return kIDEBufferSize;
}

enum class Hint : bool { No, Yes };
void VIDEUserRefuseATAPI(VIDEUnit* unit, Hint hint) {
    VIDEFailPacket(unit, kSenseInvalidOpcode);
    static bool hinted = false;
    if (hint == Hint::Yes && !std::exchange(hinted, true)) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.vide.noATAPIDMA)The virtual machine sent an ATAPI (CD-ROM) command "
                 "that is supported only when programming the drive through DMA. Configure the "
                 "guest operating system to use DMA when communicating with DVD/CD-ROM devices.\n"
                 "Some operating systems will report that DMA is available without actually using "
                 "it. In those cases, normal CD-ROM operations will still be available, but "
                 "special features will be available only if you reconfigure the virtual device "
                 "as a SCSI device.\n");
    }
}

void SubmitPIO(VIDEUnit* unit, const uint8_t* packet, SCSIDirection direction, uint32_t size) {
    VIDESharedBeginIO(unit->channel, unit->drive, VIDE_RULE_PACKET);
    VIDECommand* const command = VIDENewCommand(unit, VIDECommand::kPIO);
    command->bufferBytes = size;
    VIDEUserSubmitATAPI(command, packet, direction);
}

void Start(VIDEUnit* unit, SCSIDirection direction) {
    VIDEDrive* const drive = unit->drive;
    if (direction == SCSI_DIRECTION_NONE || (drive->features & kVIDEPacketUsesDMA) == 0) {
        SubmitPIO(unit, drive->packet, direction,
                  direction == SCSI_DIRECTION_OUT ? unit->channel->lastDataIdx
                                                  : GetLimitedLength(drive->packet));
        return;
    }
    VIDESharedBeginIO(unit->channel, drive, VIDE_RULE_PACKET_DMA);
    drive->status = kATAStatusDF | kATAStatusDRQ;
    drive->sectorCount = VIDE_REASON_FROM_HOST;
    unit->dmaType = VIDE_DMA_PACKET;
    VIDEBusMasterSetDrive(unit);
}

// The data so far may tell that there is more.
void CollectData(VIDEUnit* unit) {
    VIDEChannel* const channel = unit->channel;
    VIDEDrive* const drive = unit->drive;
    const uint8_t opcode = drive->packet[0];
    if (SCSICdb_GetGroupLength(opcode) > kATAPIPacketLength) {
        GUEST_LOG("VIDE: Guest issued bigger than 12-bytes Cmd 0x%02x.\n", opcode);
        return VIDEUserRefuseATAPI(unit, Hint::No);
    }
    const int64_t length = GetLength(drive->packet, {channel->Buffer(), channel->nextDataIdx});
    if (length < 0) {
        GUEST_LOG("VIDE: Guest didn't use DMA for unknown Cmd 0x%02x.\n", opcode);
        return VIDEUserRefuseATAPI(unit, Hint::Yes);
    }
    if (length > kIDEBufferSize) {
        GUEST_LOG("VIDE: Guest didn't use DMA for Cmd 0x%02x with %lu data transfer.\n", opcode,
                  length);
        return VIDEUserRefuseATAPI(unit, Hint::Yes);
    }
    channel->lastDataIdx = static_cast<uint32_t>(length);
    if (channel->lastDataIdx <= channel->nextDataIdx) {
        return Start(unit, SCSI_DIRECTION_OUT);
    }
    if (drive->byteLimit == 0) {
        GUEST_LOG("VIDE: Received ATAPI PIO request 0x%02x with zero fragment length.\n", opcode);
        return VIDEUserRefuseATAPI(unit, Hint::No);
    }
    VIDESharedBeginPhase(*channel, drive, VIDE_PHASE_FROM_HOST);
    drive->status = kATAStatusDRQ;
    VIDESharedRaiseIntr(channel, *drive);
}

// Both take the first frame off `packet` and leave a command for it alone in `one`. False when none
// is left.
bool TakeFrameByTime(uint8_t* packet, Packet* one) {
    constexpr int kStart = 3, kEnd = 6;  // minute, second and frame
    constexpr uint8_t kSecondsPerMinute = 60, kFramesPerSecond = 75;
    uint8_t* const time = packet + kStart;
    if (LoadBigEndian<uint32_t>(time, 3) >= LoadBigEndian<uint32_t>(packet + kEnd, 3)) {
        return false;
    }
    if (++time[2] >= kFramesPerSecond) {
        time[2] = 0;
        if (++time[1] >= kSecondsPerMinute) {
            time[1] = 0;
            time[0]++;
        }
    }
    std::copy_n(time, 3, one->begin() + kEnd);
    return true;
}
bool TakeFrameByAddress(uint8_t* packet, Packet* one) {
    constexpr int kAddress = 2, kCount = 6;
    const auto count = LoadBigEndian<uint32_t>(packet + kCount, 3);
    if (count == 0) {
        return false;
    }
    StoreBigEndian<uint32_t>(one->data() + kCount, 1, 3);
    StoreBigEndian(packet + kAddress, LoadBigEndian<uint32_t>(packet + kAddress) + 1);
    StoreBigEndian(packet + kCount, count - 1, 3);
    return true;
}

}  // namespace

void VIDEUserHandlePacket(VIDEUnit* unit) {
    const VIDEDrive& drive = *unit->drive;
    const uint8_t opcode = drive.packet[0];
    const SCSIDirection direction = SCSICdb_GetDirection(drive.packet);
    if (direction == SCSI_DIRECTION_UNKNOWN) {
        GUEST_LOG("VIDE: Unknown ATAPI command 0x%02X\n", opcode);
    }
    const bool usesDMA = (drive.features & kVIDEPacketUsesDMA) != 0;
    if (unit->channel->lastDataIdx != 0 || (!usesDMA && direction == SCSI_DIRECTION_OUT)) {
        CollectData(unit);
    } else if (!usesDMA && direction == SCSI_DIRECTION_UNKNOWN) {
        GUEST_LOG("VIDE: Guest didn't use DMA for unknown Cmd 0x%02x.\n", opcode);
        VIDEUserRefuseATAPI(unit,
                            std::ranges::count(kProbedOpcodes, opcode) ? Hint::No : Hint::Yes);
    } else {
        Start(unit, direction);
    }
}

void VIDEUserReadNextFrame(VIDEUnit* unit) {
    VIDEDrive* const drive = unit->drive;
    Packet one = Pad(drive->packet);
    const auto take = drive->packet[0] == SCSI_READ_CD_MSF ? TakeFrameByTime : TakeFrameByAddress;
    if (take(drive->packet, &one)) {
        SubmitPIO(unit, one.data(), SCSI_DIRECTION_IN, GetLimitedLength(one.data()));
        return;
    }
    drive->cylinder = 0;
    VIDESharedATAPIDone(drive);
    VIDESharedRaiseIntr(unit->channel, *drive);
}

void VIDEUserSubmitATAPI(VIDECommand* command, const uint8_t* packet, SCSIDirection direction) {
    const VIDEUnit& unit = *command->unit;
    ATAPI_PrepareCommand(ATAController::IDE, packet,
                         SCSI_GetDevice(unit.controller->bus, unit.target), &unit.drive->sense,
                         command);
    if (GetLength(packet) != 0) {
        command->xferType = direction;
    }
    VIDESubmit(command);
}
