// A BusLogic MultiMaster adapter, model 958, between its source files:
//
//     busLogic.cc          registers, interrupts, reset, checkpoint, power-on
//     busLogicCommands.cc  the host adapter commands, which pass the data register byte by byte
//     busLogicMailbox.cc   SCSI commands: mailboxes and command control blocks (CCBs)
//     busLogicPci.cc       the PCI function and its ports
//
// Everything is called with the VM lock and the adapter's lock. Whatever waits for a target gives
// both up, so another virtual CPU may have reset the adapter by the time it returns.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "devices/busLogic/busLogicShared.h"
#include "devices/firmware/oprom.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciCap.h"
#include "devices/scsi/scsi.h"
#include "vmcore/intr/intrSource.h"

enum BusLogicStatus : uint8_t {
    BUSLOGIC_CMDINV = 0x01,  // the last command was invalid
    BUSLOGIC_DIRRDY = 0x04,  // the data register has a byte of a reply
    BUSLOGIC_HARDY = 0x10,   // ready for a command
    BUSLOGIC_INREQ = 0x20,   // the mailboxes aren't initialised
    BUSLOGIC_DACT = 0x80,    // the self-test is running
};

// The adapter's setup, in the upper half of its local RAM.
enum BusLogicRAMOffset : uint8_t {
    BUSLOGIC_RAM_SETUP = 64,
    BUSLOGIC_RAM_MODEL = 67,
    BUSLOGIC_RAM_INTERRUPT_MODE = 74,
    BUSLOGIC_RAM_SCSI_ID = 78,
    BUSLOGIC_RAM_BUS_OPTIONS = 79,
    BUSLOGIC_RAM_BIOS_OPTIONS = 82,
};

// What the data register is in the middle of.
enum BusLogicPhase : uint16_t {
    BUSLOGIC_IDLE = 0,
    BUSLOGIC_REPLYING = 1,
    BUSLOGIC_RECEIVING = 2,
};

inline constexpr uint8_t kBusLogicNarrowLuns = 7, kBusLogicWideLuns = 31;  // masks
inline constexpr uint32_t kBusLogicMailboxSize = 8;
inline constexpr uint16_t kBusLogicMaxSegments = 0x2000;  // of a scatter-gather list
inline constexpr uint8_t kBusLogicMaxCdbLength = 12;

// `count` outgoing mailboxes in guest memory, followed by as many incoming ones.
struct BusLogicMailboxes {
    uint32_t address = 0;
    uint16_t count = 0;     // 0: not initialised
    uint16_t outRotor = 0;  // the next to look at, below `count`
    uint16_t inRotor = 0;   // the same, from `count` to below twice that
};

// The parameters of EXECUTE SCSI COMMAND, which the CDB follows.
struct [[gnu::packed]] BusLogicDirectRequest {
    uint32_t dataLength;
    uint32_t dataAddress;
    uint8_t target;
    uint8_t lun;
    uint8_t control;  // as in a CCB
    uint8_t cdbLength;
};
static_assert(sizeof(BusLogicDirectRequest) == 12);

struct BusLogicAdapter : HBAAdapter {
    BusLogicAdapter(uint32_t number, BusLogicShared* shared);

    // busLogicMailbox.cc
    void Complete(SCSICommand* command) override;
    void CompleteWithError(SCSICommand* command) override;
    void Aborted(SCSICommand* command) override;
    void Flushed(SCSICommand* command) override;
    bool BuildSGList(SCSICommand* command) override;

    void ChangeStatus(uint8_t clear, uint8_t set) { status = (status & ~clear) | set; }
    uint16_t InstalledTargets() const;  // bit n: target n

    BusLogicShared* const shared;
    uint8_t status = BUSLOGIC_INREQ | BUSLOGIC_HARDY;
    uint32_t pendingInterrupts = 0;  // that wait behind the one in the register
    bool interruptsEnabled = true;

    // The host adapter command under way: its opcode and parameters, or its reply. Unless the phase
    // is idle, `remaining` bytes from `next` on are still to pass; that is at least one.
    BusLogicPhase phase = BUSLOGIC_IDLE;
    std::array<uint8_t, 512> buffer = {};
    uint32_t next = 0;
    uint32_t remaining = 0;

    std::array<uint8_t, 128> ram = {};
    std::array<uint8_t, 6> firmware = {'5', '.', '0', '7', 'B', ' '};
    std::array<uint8_t, 32> reportedOpcodes = {};  // bit n: the user knows that n is missing

    BusLogicMailboxes mailboxes;
    uint8_t scanMode = 0;  // 0: a scan ends at the first free mailbox
    uint8_t lunMask = kBusLogicNarrowLuns;
    bool announceFreeMailboxes = false;
    bool scanIsDue = false;  // only a checkpoint can say so
    uint32_t mailboxesScanned = 0;
    uint32_t commandsInFlight = 0;
    uint32_t resetDepth = 0;  // commands that end during a reset aren't reported

    PCIFunction* function = nullptr;
    PCIConfigHeader header = {};
    PCIAFCapability advancedFeatures = {};
    std::unique_ptr<OPROM> rom;
    uint32_t requester = 0;
    uint32_t portOwner = 0;
    uint16_t isaBase = 0;  // of a second set of the registers; 0: none
    // Where the two sets are registered; 0: nowhere.
    uint16_t decodedPCIBase = 0;
    uint16_t decodedISABase = 0;
};

// busLogic.cc
void BusLogicRaiseInterrupt(BusLogicAdapter* adapter, uint32_t bits);
// The IOSpaceHandler of all registers but the interrupt register; `data` is the adapter.
uint32_t BusLogicAccessPort(void* data, uint16_t port, uint32_t count, uint32_t size,
                            uint32_t direction, void* buffer);

// busLogicCommands.cc
void BusLogicWriteData(BusLogicAdapter* adapter, uint8_t value);
uint8_t BusLogicReadData(BusLogicAdapter* adapter, uint16_t port);
// The endings of a host adapter command. A reply is cut, or padded with zeros, to `length`.
void BusLogicReply(BusLogicAdapter* adapter, std::span<const uint8_t> reply, uint8_t length);
void BusLogicRefuseCommand(BusLogicAdapter* adapter);

// busLogicMailbox.cc
void BusLogicScanMailboxes(BusLogicAdapter* adapter);
// Waits for the command, and ends the host adapter command that has asked for it. `cdb` has at most
// kBusLogicMaxCdbLength bytes.
void BusLogicExecuteDirect(BusLogicAdapter* adapter, const BusLogicDirectRequest& request,
                           std::span<const uint8_t> cdb);

// busLogicPci.cc
[[nodiscard]] bool BusLogicPCI_Init(BusLogicAdapter* adapter);  // false: there is no slot
void BusLogicPCI_Exit(BusLogicAdapter* adapter);
void BusLogicPCI_Reset(BusLogicAdapter* adapter);
// Puts the ports and the ROM where the header and `isaBase` say.
void BusLogicPCI_ApplyDecoding(BusLogicAdapter* adapter);
[[nodiscard]] bool BusLogicPCI_Checkpoint(CheckpointState* state, BusLogicAdapter* adapter);
