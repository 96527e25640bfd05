// The host adapter commands of a BusLogic adapter. The guest writes an opcode and its parameters to
// the data register, and reads the reply from there.
#include <algorithm>
#include <cstring>

#include "devices/busLogic/busLogic.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/user/msg.h"
#include "vmcore/memory/physMem.h"

namespace {

// Runs the dialogue on the data register, one byte at a time. BusLogicWriteData gathers a command
// in `buffer` and asks CommandLength after each byte how many are due; once none is, Execute picks
// the handler. Most handlers end in BusLogicCommandDone, BusLogicRefuseCommand or BusLogicReply,
// and a reply completes its command when BusLogicReadData hands out the last byte. Commands and
// replies share the one buffer, so parameters must be used or copied before a reply is made.
enum Opcode : uint8_t {
    TEST_INTERRUPT = 0x00,
    START_MAILBOXES = 0x02,
    INQUIRE_BOARD_ID = 0x04,
    ENABLE_OMBR_INTERRUPT = 0x05,
    SET_SELECTION_TIMEOUT = 0x06,
    SET_PREEMPT_TIME = 0x07,
    SET_TIME_OFF_BUS = 0x08,
    SET_TRANSFER_RATE = 0x09,
    INQUIRE_DEVICES_0_TO_7 = 0x0A,
    INQUIRE_CONFIGURATION = 0x0B,
    ENABLE_TARGET_MODE = 0x0C,
    INQUIRE_SETUP = 0x0D,
    ECHO = 0x1F,
    PROGRAM_EEPROM = 0x22,  // of a related family of adapters, for which drivers probe with it
    INQUIRE_DEVICES_8_TO_15 = 0x23,
    INQUIRE_TARGETS = 0x24,
    ENABLE_INTERRUPTS = 0x25,
    INITIALIZE_MAILBOXES = 0x81,
    EXECUTE_SCSI_COMMAND = 0x83,
    INQUIRE_FIRMWARE_DIGIT = 0x84,
    INQUIRE_FIRMWARE_LETTER = 0x85,
    INQUIRE_PCI_INFORMATION = 0x86,
    INQUIRE_MODEL = 0x8B,
    INQUIRE_SYNCHRONOUS_PERIOD = 0x8C,
    INQUIRE_EXTENDED_SETUP = 0x8D,
    SET_ROUND_ROBIN_MODE = 0x8F,
    STORE_LOCAL_RAM = 0x90,
    FETCH_LOCAL_RAM = 0x91,
    MODIFY_IO_ADDRESS = 0x95,
    SET_CCB_FORMAT = 0x96,
};

// The real adapter has these: 24-bit mailboxes, BIOS commands, diagnostics and flash memory.
constexpr uint8_t kUnimplemented[] = {0x01, 0x03, 0x1A, 0x1B, 0x1C, 0x1D, 0x20, 0x21,
                                      0x92, 0x94, 0x9A, 0x9B, 0xA7, 0xA8, 0xA9};

// The parameter of MODIFY_IO_ADDRESS is an index into this, so the order is part of what the guest
// sees: code 2 means 0x230.
constexpr uint16_t kISABases[] = {0x330, 0x334, 0x230, 0x234, 0x130, 0x134};

// Places in the firmware's version, "5.07B".
enum FirmwareCharacter { MAJOR = 0, FIRST_MINOR = 2, SECOND_MINOR = 3, LETTER = 4 };

// ---- Endings -----------------------------------------------------------------------------------

void BecomeReady(BusLogicAdapter* adapter) {
    // BUSLOGIC_CMDINV is left as it is, so that a refusal can still be read from the status after
    // the command has ended. The first byte of the next command clears it.
    adapter->phase = BUSLOGIC_IDLE;
    adapter->next = adapter->remaining = 0;
    adapter->ChangeStatus(BUSLOGIC_DIRRDY, BUSLOGIC_HARDY);
}

// The adapter is ready before the interrupt is raised, so a guest that answers it finds
// BUSLOGIC_HARDY set and can write its next command at once.
void BusLogicCommandDone(BusLogicAdapter* adapter) {
    BecomeReady(adapter);
    BusLogicRaiseInterrupt(adapter, BUSLOGIC_CMDC);
}

void ReplyWith(BusLogicAdapter* adapter, std::initializer_list<uint8_t> bytes) {
    BusLogicReply(adapter, bytes, static_cast<uint8_t>(bytes.size()));
}

// Takes the opcodes that have no case in Execute. Those in kUnimplemented also warn the user,
// unless their bit says that this has been done: opcode 0x1A is bit 2 of reportedOpcodes[3].
void RefuseUnknown(BusLogicAdapter* adapter, uint8_t opcode) {
    uint8_t& reported = adapter->reportedOpcodes[opcode / 8];
    const auto bit = static_cast<uint8_t>(1 << opcode % 8);
    GUEST_LOG("BUSLOGIC: Unimplemented/invalid command 0x%x\n", opcode);
    BusLogicRefuseCommand(adapter);
    if (std::ranges::count(kUnimplemented, opcode) != 0 && (reported & bit) == 0) {
        reported |= bit;
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.buslogic.unimplemented)Unable to perform SCSI operation. The guest "
            "operating system has requested that the virtual SCSI adapter perform an unsupported "
            "operation. Install a more recent BusLogic device driver in the guest or remove all "
            "virtual SCSI devices from your virtual machine configuration.\n");
    }
}

// ---- Inquiries ---------------------------------------------------------------------------------

// A byte for each of eight targets, with a bit for each of its logical units.
void InquireDevices(BusLogicAdapter* adapter, int first) {
    // Bit 0 of a byte is logical unit 0, the one unit that is reported. With targets 0 and 2
    // installed, `targets` is 0x0005 and the first eight bytes are 1, 0, 1, 0, 0, 0, 0, 0.
    const uint16_t targets = adapter->InstalledTargets();
    uint8_t reply[8];
    for (uint8_t& units : reply) {
        units = targets >> first++ & 1;
    }
    BusLogicReply(adapter, reply, sizeof reply);
}

void InquireConfiguration(BusLogicAdapter* adapter) {
    constexpr int kFirstIRQ = 9, kLastIRQ = 15, kCoprocessorIRQ = 13;
    constexpr uint8_t kNoDMAChannel = 0, kIdMask = 0x0F;
    const int irq = adapter->header.interruptLine;
    const bool hasCode = irq >= kFirstIRQ && irq <= kLastIRQ && irq != kCoprocessorIRQ;
    ReplyWith(adapter, {kNoDMAChannel, static_cast<uint8_t>(hasCode ? 1 << (irq - kFirstIRQ) : 0),
                        static_cast<uint8_t>(adapter->ram[BUSLOGIC_RAM_SCSI_ID] & kIdMask)});
}

//  0  1  options
//  4  1  number of mailboxes
//  5  3  low 24 bits of their address
// 17  3  signature
void InquireSetup(BusLogicAdapter* adapter, uint8_t length) {
    constexpr uint8_t kSynchronousAndParity = 0x03;
    uint8_t reply[20] = {kSynchronousAndParity};
    reply[4] = static_cast<uint8_t>(adapter->mailboxes.count);
    // Four bytes are stored where the field has three, and the mask makes the fourth zero. Address
    // 0x12345678 becomes 78 56 34 00.
    StoreLittleEndian<uint32_t>(&reply[5], adapter->mailboxes.address & 0xFFFFFF);
    memcpy(&reply[17], "BDF", 3);
    BusLogicReply(adapter, reply, length);
}

//  0  1  type of the host's bus
//  2  2  most segments of a scatter-gather list
//  4  1  number of mailboxes
//  5  4  their address
//  9  1  interrupt mode
// 10  3  the firmware's minor version
// 13  1  features of the SCSI bus
void InquireExtendedSetup(BusLogicAdapter* adapter, uint8_t length) {
    constexpr uint8_t kBusType = 'E', kMailboxes = 0xC0, kWideUltraFeatures = 0x1D;
    constexpr uint8_t kLevelTriggeredInRAM = 0x04, kLevelTriggered = 0x40;
    uint8_t reply[14] = {kBusType};
    StoreLittleEndian(&reply[2], kBusLogicMaxSegments);
    reply[4] = kMailboxes;
    StoreLittleEndian(&reply[5], adapter->mailboxes.address);
    if ((adapter->ram[BUSLOGIC_RAM_INTERRUPT_MODE] & kLevelTriggeredInRAM) != 0) {
        reply[9] = kLevelTriggered;
    }
    memcpy(&reply[10], &adapter->firmware[FIRST_MINOR], 3);
    reply[13] = kWideUltraFeatures;
    BusLogicReply(adapter, reply, length);
}

// ---- Settings ----------------------------------------------------------------------------------

void InitializeMailboxes(BusLogicAdapter* adapter, uint8_t count, uint32_t address) {
    // Covers both halves: 32 mailboxes take 2 * 32 * 8 = 512 bytes. Scans and completions rely on
    // this check when they turn a rotor into an address.
    const size_t size = 2 * size_t{count} * kBusLogicMailboxSize;
    if (count == 0 || address == 0) {
        return BusLogicRefuseCommand(adapter);
    }
    if (!PhysMem_IsValidRange(address, size)) {
        GUEST_LOG("BUSLOGIC: bad mailbox address: 0x%08x:%zx\n", address, size);
        return BusLogicRefuseCommand(adapter);
    }
    // Both rotors start afresh, the incoming one at the first mailbox of the upper half. A refusal
    // above leaves the former mailboxes in use.
    adapter->mailboxes = {.address = address, .count = count, .outRotor = 0, .inRotor = count};
    adapter->ChangeStatus(BUSLOGIC_INREQ, 0);
    BusLogicCommandDone(adapter);
}

// Empty for an offset beyond the RAM.
std::span<uint8_t> RAMFrom(BusLogicAdapter* adapter, size_t offset) {
    return std::span(adapter->ram).subspan(std::min(offset, adapter->ram.size()));
}

void StoreLocalRAM(BusLogicAdapter* adapter, uint8_t offset, std::span<const uint8_t> bytes) {
    constexpr uint8_t kLastLoggedOffset = 29;
    const std::span<uint8_t> room = RAMFrom(adapter, offset);
    // Bytes beyond the end of the RAM are dropped: of 16 for offset 120, 8 are stored. The command
    // still ends as a success.
    std::copy_n(bytes.begin(), std::min(bytes.size(), room.size()), room.begin());
    if (uint32_t value = 0; bytes.size() <= sizeof value && offset <= kLastLoggedOffset) {
        memcpy(&value, bytes.data(), bytes.size());
        GUEST_LOG("BUSLOGIC: Store HAL[%d] = 0x%04x\n", offset, value);
    }
    BusLogicCommandDone(adapter);
}

// This command ends without an interrupt.
void ModifyIOAddress(BusLogicAdapter* adapter, uint8_t code) {
    if (code < std::size(kISABases)) {
        GUEST_LOG("BUSLOGIC: ModifyIO: NOT TESTED\n");
        adapter->isaBase = kISABases[code];
        BusLogicPCI_ApplyDecoding(adapter);
    }
    BecomeReady(adapter);
}

// Its own completion is never signalled on the line, whichever way it switches.
void EnableInterrupts(BusLogicAdapter* adapter, bool enable) {
    // The order of these three lines matters: with the requested value stored first, switching
    // interrupts on would signal this command's own completion.
    adapter->interruptsEnabled = false;
    BusLogicCommandDone(adapter);
    adapter->interruptsEnabled = enable;
}

void ExecuteSCSICommand(BusLogicAdapter* adapter, const uint8_t* parameters) {
    BusLogicDirectRequest request;
    // A copy, because the reply will overwrite the buffer. The CDB is still passed as a view of
    // it, and BusLogicExecuteDirect copies that before it starts the command.
    memcpy(&request, parameters, sizeof request);
    if (request.cdbLength == 0 || request.cdbLength > kBusLogicMaxCdbLength) {
        return BusLogicRefuseCommand(adapter);
    }
    // The wait for the target lets other virtual CPUs in. Were the phase still BUSLOGIC_RECEIVING,
    // a byte written by one of them would be appended to this command. When it is idle,
    // BusLogicWriteData takes such a byte for an opcode.
    adapter->phase = BUSLOGIC_IDLE;  // but not ready
    BusLogicExecuteDirect(adapter, request, {parameters + sizeof request, request.cdbLength});
}

// ---- The interpreter ---------------------------------------------------------------------------

// The bytes of a command with its opcode, as far as the part that has arrived tells.
uint32_t CommandLength(std::span<const uint8_t> command) {
    // The last of the fixed parameters counts further bytes.
    const auto counted = [&](uint32_t fixed) {
        // Element 0 is the opcode, so `command[fixed]` is the last fixed parameter.
        // EXECUTE_SCSI_COMMAND has 12 of them: the length is 13 until the 13th byte arrives, and a
        // CDB length of 6 then makes it 19. The most is 1 + 12 + 255 = 268, which the buffer
        // holds.
        return 1 + fixed + (command.size() > fixed ? command[fixed] : 0);
    };
    switch (command[0]) {
        case ENABLE_OMBR_INTERRUPT:
        case SET_PREEMPT_TIME:
        case SET_TIME_OFF_BUS:
        case SET_TRANSFER_RATE:
        case INQUIRE_SETUP:
        case ECHO:
        case ENABLE_INTERRUPTS:
        case INQUIRE_MODEL:
        case INQUIRE_SYNCHRONOUS_PERIOD:
        case INQUIRE_EXTENDED_SETUP:
        case SET_ROUND_ROBIN_MODE:
        case MODIFY_IO_ADDRESS:
        case SET_CCB_FORMAT:
            return 2;
        case FETCH_LOCAL_RAM:
            return 3;
        case SET_SELECTION_TIMEOUT:
            return 5;
        case INITIALIZE_MAILBOXES:
            return 6;
        case STORE_LOCAL_RAM:
            return counted(2);
        case EXECUTE_SCSI_COMMAND:
            return counted(sizeof(BusLogicDirectRequest));
        // Opcodes without parameters and unknown ones run on their first byte. Whatever a driver
        // sends after an unknown opcode is therefore taken for new opcodes.
        default:
            return 1;
    }
}

void Execute(BusLogicAdapter* adapter) {
    constexpr uint8_t kBoardType = 'A', kStandardFeatures = 'A', kNoISAPort = 0xFF;
    constexpr size_t kModelLength = 5;
    const uint8_t opcode = adapter->buffer[0];
    const uint8_t* const parameters = &adapter->buffer[1];
    // A leftover of an earlier command or reply if this command has no parameters. A case may use
    // it if CommandLength gives its opcode at least 2 bytes.
    const uint8_t first = parameters[0];
    const auto& firmware = adapter->firmware;
    switch (opcode) {
        case TEST_INTERRUPT:
        case SET_SELECTION_TIMEOUT:
        case SET_PREEMPT_TIME:
        case SET_TIME_OFF_BUS:
        case SET_TRANSFER_RATE:
            return BusLogicCommandDone(adapter);
        case INQUIRE_BOARD_ID:
            return ReplyWith(
                adapter, {kBoardType, kStandardFeatures, firmware[MAJOR], firmware[FIRST_MINOR]});
        case ENABLE_OMBR_INTERRUPT:
            if (first > 1) {
                return BusLogicRefuseCommand(adapter);
            }
            adapter->announceFreeMailboxes = first != 0;
            return BusLogicCommandDone(adapter);
        case INQUIRE_DEVICES_0_TO_7:
            return InquireDevices(adapter, 0);
        case INQUIRE_DEVICES_8_TO_15:
            return InquireDevices(adapter, 8);
        case INQUIRE_TARGETS: {
            uint8_t reply[sizeof(uint16_t)];
            StoreLittleEndian(reply, adapter->InstalledTargets());
            return BusLogicReply(adapter, reply, sizeof reply);
        }
        case INQUIRE_CONFIGURATION:
            return InquireConfiguration(adapter);
        case ENABLE_TARGET_MODE:
        case PROGRAM_EEPROM:
            return BusLogicRefuseCommand(adapter);
        case INQUIRE_SETUP:
            return InquireSetup(adapter, first);
        case ECHO:
            return ReplyWith(adapter, {first});
        case ENABLE_INTERRUPTS:
            return EnableInterrupts(adapter, first != 0);
        case INITIALIZE_MAILBOXES:
            return InitializeMailboxes(adapter, first, LoadLittleEndian<uint32_t>(&parameters[1]));
        case EXECUTE_SCSI_COMMAND:
            return ExecuteSCSICommand(adapter, parameters);
        case INQUIRE_FIRMWARE_DIGIT:
            return ReplyWith(adapter, {firmware[SECOND_MINOR]});
        case INQUIRE_FIRMWARE_LETTER:
            return ReplyWith(adapter, {firmware[LETTER]});
        case INQUIRE_PCI_INFORMATION:
            return ReplyWith(adapter, {kNoISAPort, adapter->header.interruptLine, 0, 0});
        case INQUIRE_MODEL:
            // The model comes from the local RAM, so a guest that has written there with
            // STORE_LOCAL_RAM gets its own bytes back.
            return BusLogicReply(adapter, {&adapter->ram[BUSLOGIC_RAM_MODEL], kModelLength}, first);
        case INQUIRE_SYNCHRONOUS_PERIOD:
            return BusLogicReply(adapter, {}, first);
        case INQUIRE_EXTENDED_SETUP:
            return InquireExtendedSetup(adapter, first);
        case SET_ROUND_ROBIN_MODE:
            adapter->scanMode = first;
            return BusLogicCommandDone(adapter);
        case STORE_LOCAL_RAM:
            return StoreLocalRAM(adapter, first, {&parameters[2], parameters[1]});
        case FETCH_LOCAL_RAM:
            // An offset of 120 with a length of 16 gives the last 8 bytes of the RAM and 8 zeros.
            return BusLogicReply(adapter, RAMFrom(adapter, first), parameters[1]);
        case MODIFY_IO_ADDRESS:
            return ModifyIOAddress(adapter, first);
        case SET_CCB_FORMAT:
            // TagOf goes by this mask too: the tag is in `control` with 32 units and in `lun` with
            // 8.
            adapter->lunMask = first != 0 ? kBusLogicWideLuns : kBusLogicNarrowLuns;
            return BusLogicCommandDone(adapter);
        default:
            return RefuseUnknown(adapter, opcode);
    }
}

}  // namespace

void BusLogicReply(BusLogicAdapter* adapter, std::span<const uint8_t> reply, uint8_t length) {
    // `remaining` must be at least 1 during a reply, or the first read would wrap it round. A
    // reply of no bytes is complete at once.
    if (length == 0) {
        return BusLogicCommandDone(adapter);
    }
    // `reply` must not be a view of this buffer, which is cleared before the copy.
    std::fill_n(adapter->buffer.begin(), length, 0);
    std::copy_n(reply.begin(), std::min<size_t>(reply.size(), length), adapter->buffer.begin());
    adapter->phase = BUSLOGIC_REPLYING;
    adapter->next = 0;
    adapter->remaining = length;
    adapter->ChangeStatus(BUSLOGIC_HARDY, BUSLOGIC_DIRRDY);
}

void BusLogicRefuseCommand(BusLogicAdapter* adapter) {
    adapter->status |= BUSLOGIC_CMDINV;
    BusLogicCommandDone(adapter);
}

void BusLogicWriteData(BusLogicAdapter* adapter, uint8_t value) {
    if (adapter->phase != BUSLOGIC_RECEIVING) {
        adapter->ChangeStatus(BUSLOGIC_CMDINV, 0);
        // This value is an opcode just at the start of a command; as a parameter it is stored
        // below like the others. It leaves the phase and the buffer as they are.
        if (value == START_MAILBOXES) {  // which leaves a reply that is being read alone
            return BusLogicScanMailboxes(adapter);
        }
        // BUSLOGIC_HARDY is clear while a reply is unread or a direct SCSI command is under way.
        // ENABLE_OMBR_INTERRUPT is let through all the same, and an unread reply is lost to it.
        if ((adapter->status & BUSLOGIC_HARDY) == 0 && value != ENABLE_OMBR_INTERRUPT) {
            return BusLogicRefuseCommand(adapter);
        }
        adapter->ChangeStatus(BUSLOGIC_HARDY | BUSLOGIC_DIRRDY, 0);
        adapter->phase = BUSLOGIC_RECEIVING;
        adapter->next = 0;
    }
    // For INITIALIZE_MAILBOXES the first byte makes the length 6 and `remaining` 5, and the sixth
    // brings it to 0. The length is worked out anew for each byte, because a count among the
    // parameters can raise it.
    adapter->buffer[adapter->next++] = value;
    const uint32_t length = CommandLength({adapter->buffer.data(), adapter->next});
    adapter->remaining = length - std::min(length, adapter->next);
    if (adapter->remaining == 0) {
        Execute(adapter);
    }
}

uint8_t BusLogicReadData(BusLogicAdapter* adapter, uint16_t port) {
    if (adapter->phase != BUSLOGIC_REPLYING) {
        GUEST_LOG("BUSLOGIC: DATA port=0x%x IN w/o data, status=0x%X\n", port, adapter->status);
        return 0;
    }
    // Taken before the command can end, since BecomeReady sets `next` back to 0. The fourth read
    // of a reply of 4 bytes makes the adapter ready and raises the interrupt.
    const uint8_t value = adapter->buffer[adapter->next++];
    if (--adapter->remaining == 0) {
        BusLogicCommandDone(adapter);
    }
    return value;
}
