// The paravirtual SCSI adapter as drivers see it, and what its two halves share.
//
// The half in the monitor (monitor/devices/pvscsiRegs.cc) serves the registers and collects the
// arguments of commands. The half in the process (pvscsiInt.h) carries the commands out, and has
// the rings. The adapter's lock guards the record.
//
// A driver enables bus mastering, gives the adapter a request ring and a completion ring of its own
// pages (PVSCSI_SETUP_RINGS), sets the interrupt mask, and from then on fills request descriptors,
// raises the request producer index and kicks the adapter. For each request it gets a completion
// descriptor, in any order, and an interrupt. It has as many requests under way as the completion
// ring has entries at most: completions that find the ring full are lost.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "lib/misc/page.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

// ---- Registers ---------------------------------------------------------------------------------
//
// In BAR 1, dwords. The two ports in BAR 0 reach them as well: the first holds the offset of the
// register that the second one reads and writes.

enum PVSCSIRegister : uint32_t {
    PVSCSI_REG_COMMAND = 0x0000,         // written: begins a command; read: the one under way
    PVSCSI_REG_COMMAND_DATA = 0x0004,    // written: its next argument; the last one starts it
    PVSCSI_REG_COMMAND_STATUS = 0x0008,  // read: what the last command has come to
    PVSCSI_REG_SCRATCH = 0x0010,         // four dwords that an option ROM may use
    PVSCSI_REG_SCRATCH_END = 0x0020,
    // Bits 0 and 1 signal completions, bits 2 and 3 messages. Written ones clear bits. Each
    // completion changes the bit that is set, so that clearing what was read keeps a newer signal.
    PVSCSI_REG_INTERRUPT_STATUS = 0x100C,
    PVSCSI_REG_INTERRUPT_MASK = 0x2000,  // set bits interrupt
    PVSCSI_REG_KICK = 0x4000,            // written, whatever it is: the request ring has entries
    PVSCSI_REG_MSIX_TABLE = 0x6000,
    PVSCSI_REG_MSIX_PENDING = 0x7000,
    PVSCSI_REG_END = 0x8000,
};

inline constexpr uint32_t kPVSCSICompletionInterrupts = 0x3;
inline constexpr uint32_t kPVSCSIMessageInterrupts = 0xC;
inline constexpr uint32_t kPVSCSIInterrupts = 0xF;

// Up to PVSCSI_GET_MAX_TARGETS, but for two, these are the guest's commands; the arguments are
// dwords. All of them are requests of the monitor's half to the process.
enum PVSCSIAction : uint32_t {
    PVSCSI_RESET = 0,               // ends all requests and drops the rings
    PVSCSI_ISSUE = 1,               // PVSCSIIssueArguments
    PVSCSI_SETUP_RINGS = 2,         // PVSCSIRingsArguments
    PVSCSI_SETUP_MESSAGE_RING = 3,  // PVSCSIMessageRingArguments
    PVSCSI_KICK = 4,                // by its register
    PVSCSI_RESET_BUS = 5,
    PVSCSI_RESET_TARGET = 6,  // the target
    PVSCSI_ABORT = 7,         // PVSCSIAbortArguments
    PVSCSI_GET_PAGE = 8,      // PVSCSIPageArguments
    PVSCSI_ACCESS_MSIX = 9,   // by its registers
    PVSCSI_UNPLUG = 13,       // PVSCSIUnplugArguments
    PVSCSI_TARGET_CHANGE = 14,
    PVSCSI_GET_MAX_TARGETS = 17,  // the status is their number
};

inline constexpr uint32_t kPVSCSINoCommand = UINT32_MAX;
// The status of a command that isn't known, or has failed where it has no other way to say so.
inline constexpr uint32_t kPVSCSIFailed = UINT32_MAX;

// ---- Commands' arguments -----------------------------------------------------------------------

inline constexpr uint32_t kPVSCSIMaxRingPages = 32;
inline constexpr uint32_t kPVSCSIMaxMessageRingPages = 16;

// Runs one request to its end, without rings.
struct PVSCSIIssueArguments {
    uint64_t descriptor;  // address of a PVSCSIRequestDescriptor
    uint64_t completion;  // address for its PVSCSICompletionDescriptor
};

// Numbers of pages are powers of two; pages are given by their numbers. The adapter zeroes them.
struct PVSCSIRingsArguments {
    uint32_t requestPages;
    uint32_t completionPages;
    uint64_t statePage;  // of a PVSCSIRingsState
    uint64_t requestRing[kPVSCSIMaxRingPages];
    uint64_t completionRing[kPVSCSIMaxRingPages];
};
static_assert(sizeof(PVSCSIRingsArguments) == 528);

// On this ring the adapter tells of targets that come and go.
struct PVSCSIMessageRingArguments {
    uint32_t pages;  // 0: no ring
    uint32_t reserved;
    uint64_t ring[kPVSCSIMaxMessageRingPages];
};
static_assert(sizeof(PVSCSIMessageRingArguments) == 136);

struct PVSCSIAbortArguments {
    uint64_t context;
    uint32_t target;
    uint32_t reserved;
};

struct PVSCSIPageArguments {
    uint64_t answer;   // address for the page, behind its PVSCSIPageHeader
    uint64_t address;  // what the page describes: a PVSCSIAddressType in the upper half
    uint32_t page;     // PVSCSIPage
    uint32_t reserved;
};

struct PVSCSIUnplugArguments {
    uint64_t answer;  // address for the host status, a dword, when the target has gone
    uint32_t bus;
    uint32_t target;
    uint8_t lun[8];
};

// ---- In guest memory ---------------------------------------------------------------------------

// Indices run freely; a ring's entries are at the index modulo their number.
struct PVSCSIRingState {
    uint32_t producer;
    uint32_t consumer;
    uint32_t entriesLog2;  // written by the adapter
};
struct PVSCSIRingsState {
    PVSCSIRingState request;
    PVSCSIRingState completion;
    uint32_t callThreshold;  // the adapter ignores it, but clears it after a restore
    uint32_t reserved28[25];
    PVSCSIRingState message;
};
static_assert(offsetof(PVSCSIRingsState, message) == 0x80);

enum PVSCSIRequestFlags : uint32_t {
    PVSCSI_REQUEST_SG_LIST = 0x01,  // dataAddress is that of a list
    PVSCSI_REQUEST_NO_DATA = 0x04,
    PVSCSI_REQUEST_TO_HOST = 0x08,  // a read; with none of these three the opcode decides
    PVSCSI_REQUEST_TO_DEVICE = 0x10,
    PVSCSI_REQUEST_FLAGS = 0x1D,
};

struct PVSCSIRequestDescriptor {
    uint64_t context;  // returned in the completion
    uint64_t dataAddress;
    uint64_t dataLength;
    uint64_t senseAddress;
    uint32_t senseLength;
    uint32_t flags;
    uint8_t cdb[16];
    uint8_t cdbLength;
    uint8_t lun[8];
    uint8_t tag;  // a queue tag message
    uint8_t bus;
    uint8_t target;
    uint8_t reserved[60];
};
static_assert(sizeof(PVSCSIRequestDescriptor) == 128);

struct PVSCSICompletionDescriptor {
    uint64_t context;
    uint64_t dataLength;  // bytes that were moved
    uint32_t senseLength;
    uint16_t hostStatus;  // SCSIHostStatus
    uint16_t scsiStatus;
    uint64_t reserved;
};
static_assert(sizeof(PVSCSICompletionDescriptor) == 32);

enum PVSCSIMessageType : uint32_t { PVSCSI_TARGET_ADDED = 0, PVSCSI_TARGET_REMOVED = 1 };

struct PVSCSIMessageDescriptor {
    PVSCSIMessageType type;
    uint32_t bus;
    uint32_t target;
    uint8_t lun[8];
    uint8_t reserved[108];
};
static_assert(sizeof(PVSCSIMessageDescriptor) == 128);

// A list ends with its page at the latest; a chain entry goes on in another one.
struct PVSCSISGEntry {
    static constexpr uint32_t kChain = 0x1;

    uint64_t address;
    uint32_t length;
    uint32_t flags;
};
static_assert(sizeof(PVSCSISGEntry) == 16);

enum PVSCSIPage : uint32_t {
    PVSCSI_PAGE_CONTROLLER = 0x1958,
    PVSCSI_PAGE_PHY = 0x1959,
    PVSCSI_PAGE_DEVICE = 0x195A,
};
enum PVSCSIAddressType : uint32_t {
    PVSCSI_ADDRESS_CONTROLLER = 0x2120,
    PVSCSI_ADDRESS_TARGET = 0x2121,  // the bus above bit 16, the target below
    PVSCSI_ADDRESS_PHY = 0x2122,     // each target has one, of its number
};

struct PVSCSIPageHeader {
    uint32_t page;
    uint16_t dwords;  // of header and page
    uint16_t hostStatus;
    uint16_t scsiStatus;
    uint8_t reserved[6];
};
static_assert(sizeof(PVSCSIPageHeader) == 16);

// Texts are UTF-16.
struct PVSCSIControllerPage {
    PVSCSIPageHeader header;
    uint64_t wwn;
    char16_t manufacturer[64];
    char16_t serialNumber[64];
    char16_t romVersion[32];
    char16_t hardwareVersion[32];
    char16_t firmwareVersion[32];
    uint32_t numPhys;
    uint8_t consecutivePhyWWNs;
    uint8_t reserved[3];
};
static_assert(sizeof(PVSCSIControllerPage) == 480);

struct PVSCSIPhyPage {
    PVSCSIPageHeader header;
    uint64_t address;
    uint64_t attachedAddress;  // 0: no target
    uint8_t isAttached;
    uint8_t reserved[7];
};
static_assert(sizeof(PVSCSIPhyPage) == 40);

struct PVSCSIDevicePage {
    PVSCSIPageHeader header;
    uint64_t address;
    uint64_t phyAddress;
    uint32_t target;
    uint8_t phy;
    uint8_t reserved[3];
};
static_assert(sizeof(PVSCSIDevicePage) == 40);

// ---- The adapter's record ----------------------------------------------------------------------

inline constexpr uint32_t kPVSCSIVectors = 24;  // of which the adapter uses the first
inline constexpr uint32_t kPVSCSIArguments = 160;

// "pvscsiShared", one for each of the "numPvscsiAdapters" adapters, in the order of their numbers.
struct PVSCSIShared {
    IntrSource interrupts[kPVSCSIVectors];
    MXRecLock lock;
    uint8_t reserved1176[16];
    uint16_t channel;
    uint8_t ready;  // 0: the adapter has been removed
    uint8_t reserved1195;
    uint32_t number;
    uint8_t busMaster;
    uint8_t stunned;  // for a checkpoint
    uint8_t reserved1202[2];
    uint32_t reserved1204;
    uint32_t interruptStatus;
    uint32_t reserved1212[3];
    uint32_t interruptMask;
    uint32_t requester;  // of its accesses to guest memory
    uint8_t reserved1232[4];
    uint8_t revision;
    uint8_t reserved1237[3];
    uint32_t ioRegister;  // which the data port reaches
    uint32_t command;     // kPVSCSINoCommand: none is under way
    uint32_t commandStatus;
    uint32_t numArguments;  // that have been received
    uint32_t arguments[kPVSCSIArguments];
    uint32_t scratch[4];

    void UpdateInterrupt() {
        IntrSource_Set(&interrupts[0], interruptStatus & interruptMask & kPVSCSIInterrupts);
    }
};
static_assert(offsetof(PVSCSIShared, revision) == 1236 && sizeof(PVSCSIShared) == 1912);

inline constexpr SharedPerVM<uint32_t> kSharedNumPVSCSIAdapters{"numPvscsiAdapters"};

inline std::span<PVSCSIShared> PVSCSIGetSharedRecords() {
    const uint32_t count = *kSharedNumPVSCSIAdapters.Get();
    return {static_cast<PVSCSIShared*>(
                SharedArea_GetPerVM("pvscsiShared", count * sizeof(PVSCSIShared))),
            count};
}

// ---- Requests to the process -------------------------------------------------------------------

// The arguments of the guest's commands are in the record.
struct PVSCSIRequest {
    uint32_t adapter;  // its number
    PVSCSIAction action;
    union {
        struct {
            uint32_t target;
            uint32_t kind;  // HBAHotPlugKind
        } change;
        struct {
            uint32_t offset;  // of the register
            uint16_t size;
            uint16_t isWrite;
            uint8_t data[8];
        } msix;
    };
};

// How many dwords of arguments a command of the guest takes; kPVSCSINoCommand for what is none.
constexpr uint32_t PVSCSICountArguments(uint32_t command) {
    switch (command) {
        case PVSCSI_RESET:
        case PVSCSI_RESET_BUS:
        case PVSCSI_GET_MAX_TARGETS:
            return 0;
        case PVSCSI_RESET_TARGET:
            return 1;
        case PVSCSI_ISSUE:
            return sizeof(PVSCSIIssueArguments) / 4;
        case PVSCSI_SETUP_RINGS:
            return sizeof(PVSCSIRingsArguments) / 4;
        case PVSCSI_SETUP_MESSAGE_RING:
            return sizeof(PVSCSIMessageRingArguments) / 4;
        case PVSCSI_ABORT:
            return sizeof(PVSCSIAbortArguments) / 4;
        case PVSCSI_GET_PAGE:
            return sizeof(PVSCSIPageArguments) / 4;
        case PVSCSI_UNPLUG:
            return sizeof(PVSCSIUnplugArguments) / 4;
        default:
            return kPVSCSINoCommand;
    }
}
static_assert(PVSCSICountArguments(PVSCSI_SETUP_RINGS) <= kPVSCSIArguments);
