// The SCSI commands of a BusLogic adapter. The guest names a command control block (CCB) in an
// outgoing mailbox, and gets it back in an incoming one.
#include <algorithm>
#include <cstddef>

#include "devices/busLogic/busLogic.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/guestLog.h"
#include "vmcore/memory/physMem.h"

namespace {

// Carries SCSI commands between guest memory and the SCSI bus. BusLogicScanMailboxes finds filled
// mailboxes, and ServeOutgoing aborts a command or copies its CCB for ExecuteCCB, which submits
// it. BuildSGList describes the data buffer, and Complete, CompleteWithError or Aborted puts the
// result in the CCB and then in an incoming mailbox. BusLogicExecuteDirect shares this path, but
// its result becomes a reply on the data register. `commandsInFlight` goes up in ExecuteCCB and
// down in Flushed, to which these endings lead.
enum Action : uint8_t { ACTION_START = 1, ACTION_ABORT = 2 };
enum Completion : uint8_t { COMPLETED = 1, ABORTED = 2, NOT_FOUND = 3, FAILED = 4 };
constexpr uint8_t kFree = 0;  // in place of either

// Beside those of SCSIHostStatus.
constexpr uint8_t kHostInvalidAction = 0x15;
constexpr uint8_t kHostInvalidOpcode = 0x16;
constexpr uint8_t kHostAutoSenseFailed = 0x1B;
constexpr uint8_t kHostAborted = 0x26;

struct Mailbox {
    uint32_t ccb;
    uint8_t hostStatus;  // these two in incoming ones only
    uint8_t deviceStatus;
    uint8_t reserved;
    uint8_t code;  // Action or Completion. It hands the mailbox over: written last, read first.
};
// InitializeMailboxes checks the guest's range with the constant, while AddressOf steps by the
// size of this type, so the two must agree.
static_assert(sizeof(Mailbox) == kBusLogicMailboxSize);

// With the list opcodes `dataAddress` points to Segments rather than to the data. The residual
// ones return in `dataLength` the number of bytes that weren't transferred.
enum CCBOpcode : uint8_t {
    CCB_PLAIN = 0x00,
    CCB_LIST = 0x02,
    CCB_PLAIN_RESIDUAL = 0x03,
    CCB_LIST_RESIDUAL = 0x04,
    CCB_RESET_DEVICE = 0x81,
};

struct CCB {
    CCBOpcode opcode;
    uint8_t control;  // bits 4:3 SCSIDirection; the tag in the format with 32 logical units
    uint8_t cdbLength;
    uint8_t senseLength;
    uint32_t dataLength;   // of the buffer or the list; in the end perhaps the residual
    uint32_t dataAddress;  // of the same
    uint16_t reserved12;
    uint8_t hostStatus;
    uint8_t deviceStatus;
    uint8_t target;
    uint8_t lun;      // and the tag in the format with 8 logical units
    uint8_t cdb[18];  // a CDB of more than 12 bytes runs on into reserved ones
    uint32_t senseAddress;
};
static_assert(offsetof(CCB, cdb) == 18 && sizeof(CCB) == 40);

constexpr uint8_t kTagEnable = 0x20;
constexpr int kTagTypeShift = 6;

// Sense lengths below kFirstSenseLength are codes, and all but these two are reserved.
constexpr uint8_t kSenseDefault = 0, kSenseNotAutomatic = 1, kFirstSenseLength = 8;
constexpr uint8_t kDefaultSenseLength = 14;

struct Segment {
    uint32_t length;
    uint32_t address;
};

// In place of a CCB's address, for EXECUTE SCSI COMMAND.
constexpr uint64_t kDirectCommand = uint64_t{1} << 32;
// Far more than the mailboxes can report.
constexpr uint32_t kMaxCommandsInFlight = 1024;

// Keeps its own copy of the CCB, so later changes to the guest's original don't reach it. The
// callbacks cast to this type, so the adapter's commands have to be made as one.
struct Command : SCSICommand {
    CCB ccb;
    uint32_t bufferBytes = 0;  // that the guest has offered
};

template <typename Value>
Value ReadGuest(const BusLogicAdapter& adapter, uint64_t address) {
    Value value;
    Hba_PhysMemRead(address, &value, sizeof value, adapter.requester);
    return value;
}

template <typename Value>
void WriteGuest(const BusLogicAdapter& adapter, uint64_t address, const Value& value) {
    Hba_PhysMemWrite(address, &value, sizeof value, adapter.requester);
}

// Outgoing and incoming mailboxes form one array: with 32 of each at 0x10000, index 32 is the
// first incoming one, at 0x10100. The sum has 64 bits and can't wrap.
uint64_t AddressOf(const BusLogicMailboxes& mailboxes, uint16_t index) {
    return uint64_t{mailboxes.address} + index * sizeof(Mailbox);
}

SCSIDirection StatedDirection(uint8_t control) {
    return static_cast<SCSIDirection>(control >> 3 & 3);
}

// ---- Completion --------------------------------------------------------------------------------

void BusLogicPostIncoming(BusLogicAdapter* adapter, Completion code, uint64_t ccbAddress,
                          uint8_t hostStatus = SCSI_HOST_OK, uint8_t deviceStatus = 0) {
    BusLogicMailboxes& mailboxes = adapter->mailboxes;
    // Without this, a command that outlives its mailboxes would still raise an interrupt, with
    // nothing for the guest to find.
    if (mailboxes.count == 0) {
        GUEST_LOG("scsi adapter: count = %d, irotor = %d, max = %d\n", mailboxes.count,
                  mailboxes.inRotor, 2 * mailboxes.count);
        GUEST_LOG("BUSLOGIC: Ignoring completion of aborted command\n");
        return;
    }
    // Looks at each incoming mailbox at most once. With 32 of them the rotor runs from 32 to 63
    // and then back to 32, and it moves past those that the guest hasn't emptied.
    for (uint32_t left = mailboxes.count; left != 0; left--) {
        const uint64_t address = AddressOf(mailboxes, mailboxes.inRotor);
        if (++mailboxes.inRotor == 2 * mailboxes.count) {
            mailboxes.inRotor = mailboxes.count;
        }
        if (ReadGuest<uint8_t>(*adapter, address + offsetof(Mailbox, code)) == kFree) {
            const Mailbox mailbox = {static_cast<uint32_t>(ccbAddress), hostStatus, deviceStatus};
            // These are the first six bytes, without the code. The code follows in a write of its
            // own, so a guest that polls it doesn't take a half-filled mailbox.
            Hba_PhysMemWrite(address, &mailbox, offsetof(Mailbox, reserved), adapter->requester);
            WriteGuest(*adapter, address + offsetof(Mailbox, code), code);
            return BusLogicRaiseInterrupt(adapter, BUSLOGIC_IMBL);
        }
    }
    GUEST_LOG("BUSLOGIC: No free incoming mailbox for CCB %#lx\n", ccbAddress);
    BusLogicRaiseInterrupt(adapter, BUSLOGIC_IMBL);
}

// For the guest's own REQUEST SENSE.
void LeaveSenseWithTarget(const BusLogicAdapter& adapter, const Command& command) {
    if (SCSIDevice* const device = SCSI_GetDevice(adapter.bus, command.ccb.target)) {
        SCSIDevice_SetPendingSense(device, command.Sense());
    }
}

void DeliverSense(const BusLogicAdapter& adapter, Command* command) {
    CCB& ccb = command->ccb;
    // Code 0 stands for 14 bytes, and 8 or more is the length itself. The sense at hand limits
    // both: a length of 255 with 18 bytes of sense copies 18.
    if (ccb.senseLength == kSenseDefault || ccb.senseLength >= kFirstSenseLength) {
        const size_t length = std::min<size_t>(
            ccb.senseLength == kSenseDefault ? kDefaultSenseLength : ccb.senseLength,
            command->senseLen);
        if (!Hba_PhysMemWrite(ccb.senseAddress, command->sense, length, adapter.requester)) {
            GUEST_LOG("%s: Failed to map sense buf at 0x%lx, length %zu\n", adapter.name.c_str(),
                      uint64_t{ccb.senseAddress}, length);
        }
        return;
    }
    // With code 1 the guest fetches the sense itself, while 2 to 7 are an error. Either way the
    // sense is kept at the target.
    if (ccb.senseLength != kSenseNotAutomatic) {
        GUEST_LOG(
            "BUSLOGIC: Reserved SENSE area length %d for %s (0x%x); aborting sense data copy "
            "back\n",
            ccb.senseLength, SCSI_GetOpcodeName(adapter.bus, ccb.target, command->Opcode()),
            command->Opcode());
        ccb.hostStatus = kHostAutoSenseFailed;
    }
    LeaveSenseWithTarget(adapter, *command);
}

// Reports the command and frees it.
void BusLogicCompleteCCB(BusLogicAdapter* adapter, Command* command, uint8_t hostStatus,
                         uint8_t deviceStatus = SCSI_STATUS_GOOD) {
    CCB& ccb = command->ccb;
    // During a reset neither the CCB in guest memory nor a mailbox is written; the command is just
    // counted off and freed.
    if (adapter->resetDepth != 0) {
        GUEST_LOG(
            "BUSLOGIC: CCB %#lx btstat %#x sdstat %#x resid %d completed during adapter reset\n",
            command->ccbAddr, hostStatus, deviceStatus, command->residual);
        return adapter->Flushed(command);
    }
    ccb.hostStatus = hostStatus;
    ccb.deviceStatus = deviceStatus;
    if (ccb.opcode == CCB_PLAIN_RESIDUAL || ccb.opcode == CCB_LIST_RESIDUAL) {
        // An offered buffer of 4096 bytes of which 512 were transferred leaves 3584.
        ccb.dataLength = command->bufferBytes - command->BytesTransferred();
    }
    if (deviceStatus == SCSI_STATUS_CHECK_CONDITION) {
        DeliverSense(*adapter, command);
    }
    // A direct command has no CCB in guest memory, so nothing is written back. Its statuses are
    // the last two bytes of the reply.
    if (command->ccbAddr == kDirectCommand) {
        const uint8_t reply[] = {0, 0, hostStatus, deviceStatus};
        BusLogicReply(adapter, reply, sizeof reply);
    } else {
        const bool good = hostStatus == SCSI_HOST_OK && deviceStatus == SCSI_STATUS_GOOD;
        // The CCB goes back before the mailbox that names it, since the guest may read it as soon
        // as it sees the mailbox's code.
        WriteGuest(*adapter, command->ccbAddr, ccb);
        BusLogicPostIncoming(adapter, good ? COMPLETED : FAILED, command->ccbAddr, hostStatus,
                             deviceStatus);
    }
    // Has to come last: it deletes the command, and `ccb` is a part of that.
    adapter->Flushed(command);
}

// ---- Execution ---------------------------------------------------------------------------------

SCSITag TagOf(const BusLogicAdapter& adapter, const CCB& ccb) {
    // With 8 logical units, a `lun` of 0x63 is unit 3 with a tag: 0x20 is set, and the top two
    // bits give type 1. Without kTagEnable those two are ignored.
    const uint8_t bits = adapter.lunMask == kBusLogicWideLuns ? ccb.control : ccb.lun;
    return (bits & kTagEnable) != 0 ? static_cast<SCSITag>(SCSI_TAG_SIMPLE | bits >> kTagTypeShift)
                                    : adapter.untaggedTag;
}

SCSIDirection DirectionOf(const BusLogicAdapter& adapter, const CCB& ccb) {
    const SCSIDirection stated = StatedDirection(ccb.control);
    const SCSIDevice* const device = SCSI_GetDevice(adapter.bus, ccb.target);
    // What the guest states comes first, then what the device knows of the opcode, and last a
    // guess: a command with a data length counts as a read. Without a device the direction stays
    // unknown.
    if (stated != SCSI_DIRECTION_UNKNOWN || device == nullptr) {
        return stated;
    }
    const SCSIDirection known = device->TransferDirection(ccb.cdb[0]);
    return known != SCSI_DIRECTION_UNKNOWN ? known
           : ccb.dataLength != 0           ? SCSI_DIRECTION_IN
                                           : SCSI_DIRECTION_NONE;
}

void ExecuteCCB(BusLogicAdapter* adapter, const CCB& ccb, uint64_t address) {
    auto* const command = adapter->NewCommand<Command>();
    command->ccb = ccb;
    command->ccbAddr = address;
    command->requester = adapter->requester;
    // Preset for a command that ends before BuildSGList has run, so that its residual is the whole
    // buffer.
    command->bufferBytes = ccb.opcode == CCB_PLAIN_RESIDUAL ? ccb.dataLength : 0;
    // Counted before the first possible ending, because Flushed counts down for refused commands
    // too. With 1024 in flight, the next is refused.
    if (++adapter->commandsInFlight > kMaxCommandsInFlight) {
        return BusLogicCompleteCCB(adapter, command, SCSI_HOST_INVALID_PARAMETER);
    }
    switch (ccb.opcode) {
        case CCB_PLAIN:
        case CCB_LIST:
        case CCB_PLAIN_RESIDUAL:
        case CCB_LIST_RESIDUAL:
            std::copy_n(ccb.cdb, command->cdb.size(), command->cdb.begin());
            command->cdbLen = ccb.cdbLength;
            // The mask also strips the tag bits that `lun` carries in the format with 8 units.
            command->lun = ccb.lun & adapter->lunMask;
            command->tag = TagOf(*adapter, ccb);
            command->xferType = DirectionOf(*adapter, ccb);
            return SCSI_SubmitCommand(adapter->bus, command, ccb.target);
        case CCB_RESET_DEVICE:
            // The target is looked up after the reset, which may have waited. If there is none,
            // the guest gets a selection timeout.
            SCSI_ResetDevice(adapter->bus, ccb.target, SCSILogReset::Yes);
            return BusLogicCompleteCCB(adapter, command,
                                       SCSI_GetDevice(adapter->bus, ccb.target) != nullptr
                                           ? SCSI_HOST_OK
                                           : SCSI_HOST_SELECTION_TIMEOUT);
    }
    // The opcode comes straight from the guest's CCB and can be any byte; those without a case end
    // here.
    GUEST_LOG("BUSLOGIC: Unknown/unsupported CCB opcode 0x%x\n", ccb.opcode);
    BusLogicCompleteCCB(adapter, command, kHostInvalidOpcode);
}

// A mailbox that makes no sense stays the adapter's, and is reported by every scan that meets it.
void ServeOutgoing(BusLogicAdapter* adapter, uint16_t index, uint8_t action) {
    const uint64_t mailbox = AddressOf(adapter->mailboxes, index);
    const auto ccbAddress = ReadGuest<uint32_t>(*adapter, mailbox + offsetof(Mailbox, ccb));
    adapter->mailboxesScanned++;
    // The scan has already moved its rotor on, so a bad mailbox doesn't hold up the ones behind
    // it.
    if (action != ACTION_START && action != ACTION_ABORT) {
        GUEST_LOG("BUSLOGIC: Invalid CCB action code %d found in mailbox %#x\n", action,
                  index * kBusLogicMailboxSize);
        return BusLogicPostIncoming(adapter, FAILED, ccbAddress, kHostInvalidAction);
    }
    // All 40 bytes have to be in guest memory, because the CCB is read in full and later written
    // back in full.
    if (!PhysMem_IsValidRange(ccbAddress, sizeof(CCB))) {
        GUEST_LOG("BUSLOGIC: Invalid mailbox CCB address 0x%x+%zu\n", ccbAddress, sizeof(CCB));
        return BusLogicPostIncoming(adapter, FAILED, ccbAddress, SCSI_HOST_INVALID_PARAMETER);
    }
    // The guest may fill the mailbox again from here on. It is freed before an abort or a reset
    // can wait, since the mailboxes may have changed by the end of that.
    WriteGuest(*adapter, mailbox + offsetof(Mailbox, code), kFree);
    if (action == ACTION_START) {
        if (adapter->announceFreeMailboxes) {
            BusLogicRaiseInterrupt(adapter, BUSLOGIC_MBOA);
        }
        ExecuteCCB(adapter, ReadGuest<CCB>(*adapter, ccbAddress), ccbAddress);
    } else if (!SCSI_AbortCommand(adapter->bus, ccbAddress)) {
        GUEST_LOG("BUSLOGIC: CCB 0x%x not found to abort command\n", ccbAddress);
        BusLogicPostIncoming(adapter, NOT_FOUND, ccbAddress);
    }
}

}  // namespace

void BusLogicScanMailboxes(BusLogicAdapter* adapter) {
    BusLogicMailboxes& mailboxes = adapter->mailboxes;
    // BusLogicRefuseCommand would also end a reply that is being read, so the status and the
    // interrupt are set directly.
    if (mailboxes.count == 0) {
        adapter->status |= BUSLOGIC_CMDINV;
        return BusLogicRaiseInterrupt(adapter, BUSLOGIC_CMDC);
    }
    // The mailboxes can change or go while an abort or a reset waits for its target.
    for (uint32_t visited = 0; visited < mailboxes.count; visited++) {
        const uint16_t index = mailboxes.outRotor;
        const auto action =
            ReadGuest<uint8_t>(*adapter, AddressOf(mailboxes, index) + offsetof(Mailbox, code));
        // The rotor stays here, so the next scan starts with this mailbox. In the other modes free
        // ones are skipped, and the scan goes once round.
        if (action == kFree && adapter->scanMode == 0) {
            return;  // the guest fills this one next
        }
        // Moved on before the mailbox is served: a wait in there may let another virtual CPU
        // initialise the mailboxes, and a rotor stored afterwards would spoil the new one. With 32
        // mailboxes, 31 is followed by 0.
        mailboxes.outRotor = static_cast<uint16_t>((index + 1) % mailboxes.count);
        if (action != kFree) {
            ServeOutgoing(adapter, index, action);
        }
    }
}

void BusLogicExecuteDirect(BusLogicAdapter* adapter, const BusLogicDirectRequest& request,
                           std::span<const uint8_t> cdb) {
    // At least one byte is checked even for a length of 0, which BuildSGList takes to mean the
    // whole transfer.
    if (StatedDirection(request.control) != SCSI_DIRECTION_NONE &&
        !PhysMem_IsValidRange(request.dataAddress, std::max(uint32_t{request.dataLength}, 1u))) {
        GUEST_LOG("BUSLOGIC: Invalid SCSI data address 0x%x+%d\n", request.dataAddress,
                  request.dataLength);
        return BusLogicRefuseCommand(adapter);
    }
    // The request has no sense address, so automatic sense is off, and DeliverSense leaves the
    // sense with the target.
    CCB ccb = {.opcode = CCB_PLAIN,
               .control = request.control,
               .cdbLength = request.cdbLength,
               .senseLength = kSenseNotAutomatic,
               .dataLength = request.dataLength,
               .dataAddress = request.dataAddress,
               .target = request.target,
               .lun = request.lun};
    std::ranges::copy(cdb, ccb.cdb);
    // This address is beyond 32 bits, so an abort from a mailbox can't name the command.
    ExecuteCCB(adapter, ccb, kDirectCommand);
    // Waits for the command to end. It may be deleted by then, so the target is taken from the
    // local CCB.
    SCSI_FlushDevice(adapter->bus, ccb.target);
}

bool BusLogicAdapter::BuildSGList(SCSICommand* scsiCommand) {
    auto* const command = static_cast<Command*>(scsiCommand);
    const CCB& ccb = command->ccb;
    if (command->xferType == SCSI_DIRECTION_NONE || ccb.opcode == CCB_PLAIN ||
        ccb.opcode == CCB_PLAIN_RESIDUAL) {
        // A length of 0 is that of the whole transfer.
        command->bufferBytes =
            ccb.dataLength != 0
                ? ccb.dataLength
                : static_cast<uint32_t>(std::min<uint64_t>(command->iov.numBytes, UINT32_MAX));
        HBAHosted_AddBuffer(command, ccb.dataAddress, command->bufferBytes);
        return true;
    }
    // Bytes that don't make a whole segment are ignored: 20 give 2 segments. An empty list is
    // accepted and adds no buffer.
    const uint32_t count = ccb.dataLength / sizeof(Segment);
    // The limit bounds the loop below and keeps the list to 0x2000 * 8 bytes, or 64 KiB.
    if (count > kBusLogicMaxSegments ||
        (count != 0 && !PhysMem_IsValidRange(ccb.dataAddress, count * sizeof(Segment)))) {
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        const auto segment = ReadGuest<Segment>(*this, ccb.dataAddress + i * sizeof(Segment));
        HBAHosted_AddBuffer(command, segment.address, segment.length);
        command->bufferBytes += segment.length;
    }
    return true;
}

void BusLogicAdapter::Complete(SCSICommand* command) {
    BusLogicCompleteCCB(this, static_cast<Command*>(command), SCSI_HOST_OK);
}

void BusLogicAdapter::CompleteWithError(SCSICommand* command) {
    BusLogicCompleteCCB(this, static_cast<Command*>(command), command->btstat,
                        static_cast<uint8_t>(command->sdstat));
}

void BusLogicAdapter::Aborted(SCSICommand* command) {
    // One byte of the guest's CCB changes, at offset 14; the rest isn't written back as in the
    // other endings. It still comes before the mailbox.
    WriteGuest(*this, command->ccbAddr + offsetof(CCB, hostStatus), kHostAborted);
    BusLogicPostIncoming(this, ABORTED, command->ccbAddr);
    Flushed(command);
}

// Ends a command without reporting it, and is the last step of the endings that do report. The
// pointer is dead afterwards.
void BusLogicAdapter::Flushed(SCSICommand* command) {
    commandsInFlight--;
    DeleteCommand(command);
}
