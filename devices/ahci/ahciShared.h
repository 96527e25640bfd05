// What the two halves of an AHCI adapter share: its registers as AHCI 1.3 lays them out, the
// structures in guest memory, its record, and the requests and messages between the halves.
//
// The half in the monitor (monitor/devices/ahciRegs.cc) serves the registers and decides when a
// command slot is issued. The half in the process (ahciInt.h) executes it. The adapter's lock
// guards all of this; the guest may read the register page at any time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "devices/vide/ataDefs.h"
#include "lib/scsiCdb/scsiDefs.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

inline constexpr uint32_t kAHCIMaxPorts = 30;
inline constexpr uint32_t kAHCISlots = 32;
inline constexpr uint32_t kAHCIAllPorts = (1u << kAHCIMaxPorts) - 1;

// ---- Registers ---------------------------------------------------------------------------------

struct AHCIPortRegs {
    uint32_t clb;
    uint32_t clbu;
    uint32_t fb;
    uint32_t fbu;
    uint32_t is;
    uint32_t ie;
    uint32_t cmd;
    uint32_t reserved1C;
    uint32_t tfd;  // the error register above the status
    uint32_t sig;
    uint32_t ssts;
    uint32_t sctl;
    uint32_t serr;
    uint32_t sact;
    uint32_t ci;
    uint32_t sntf;
    uint32_t reserved40[16];

    uint64_t CommandList() const { return uint64_t{clbu} << 32 | clb; }
    uint64_t ReceivedFis() const { return uint64_t{fbu} << 32 | fb; }
    bool operator==(const AHCIPortRegs&) const = default;
};

// "ahciRegs", one for each adapter.
struct AHCIRegs {
    uint32_t cap;
    uint32_t ghc;
    uint32_t is;
    uint32_t pi;
    uint32_t vs;
    uint32_t reserved14[4];
    uint32_t cap2;
    uint32_t reserved28[54];
    AHCIPortRegs ports[kAHCIMaxPorts];
};
static_assert(sizeof(AHCIPortRegs) == 0x80 && offsetof(AHCIRegs, ports) == 0x100 &&
              sizeof(AHCIRegs) == 4096);

// CAP: 64-bit addresses, native queuing, command list override, AHCI only, 32 slots.
inline constexpr uint32_t kAHCICapFixed = 0xC1041F00;
inline constexpr int kAHCICapSpeedShift = 20;
inline constexpr uint32_t kAHCIVersion = 0x00010300;

inline constexpr uint32_t kAHCIGhcHR = 1u << 0;
inline constexpr uint32_t kAHCIGhcIE = 1u << 1;
inline constexpr uint32_t kAHCIGhcAE = 1u << 31;

inline constexpr uint32_t kAHCICommandListAlignment = 1024;
inline constexpr uint32_t kAHCIReceivedFisAlignment = 256;
inline constexpr uint32_t kAHCICommandTableAlignment = 128;

// PxIS and PxIE
inline constexpr uint32_t kAHCIIntrDHRS = 1u << 0;   // a register FIS
inline constexpr uint32_t kAHCIIntrPSS = 1u << 1;    // a PIO setup FIS
inline constexpr uint32_t kAHCIIntrSDBS = 1u << 3;   // a set device bits FIS
inline constexpr uint32_t kAHCIIntrDPS = 1u << 5;    // a descriptor that asked for it is done
inline constexpr uint32_t kAHCIIntrPCS = 1u << 6;    // follows DIAG.X
inline constexpr uint32_t kAHCIIntrPRCS = 1u << 22;  // follows DIAG.N
inline constexpr uint32_t kAHCIIntrOFS = 1u << 24;   // overflow
inline constexpr uint32_t kAHCIIntrTFES = 1u << 30;  // task file error
inline constexpr uint32_t kAHCIIntrAll = 0xFDC000FF;

// PxCMD
inline constexpr uint32_t kAHCICmdST = 1u << 0;
inline constexpr uint32_t kAHCICmdSUD = 1u << 1;
inline constexpr uint32_t kAHCICmdPOD = 1u << 2;
inline constexpr uint32_t kAHCICmdCLO = 1u << 3;
inline constexpr uint32_t kAHCICmdFRE = 1u << 4;
inline constexpr int kAHCICmdSlotShift = 8;
inline constexpr uint32_t kAHCICmdSlotMask = 0x1Fu << kAHCICmdSlotShift;
inline constexpr uint32_t kAHCICmdFR = 1u << 14;
inline constexpr uint32_t kAHCICmdCR = 1u << 15;  // clear while ST is set: halted by an error
inline constexpr uint32_t kAHCICmdHPCP = 1u << 18;
inline constexpr uint32_t kAHCICmdATAPI = 1u << 24;
inline constexpr uint32_t kAHCICmdDLAE = 1u << 25;

inline constexpr uint32_t kAHCITfdNoDevice = 0x7F;

inline constexpr uint32_t kAHCISigDisk = 0x00000101;
inline constexpr uint32_t kAHCISigPacket = 0xEB140101;
inline constexpr uint32_t kAHCISigNone = 0xFFFFFFFF;

// PxSSTS and PxSCTL: detection in bits 0 to 3, speed in 4 to 7, power state in 8 to 11.
inline constexpr uint32_t kAHCIDetMask = 0xF;
inline constexpr uint32_t kAHCIDetReset = 1;      // of PxSCTL
inline constexpr uint32_t kAHCIDetNoLinkYet = 1;  // of PxSSTS
inline constexpr uint32_t kAHCIDetOffline = 4;
inline constexpr int kAHCISpeedShift = 4;
inline constexpr uint32_t kAHCISpeedMask = 0xF;
inline constexpr uint32_t kAHCISstsLinkActive = 0x103;
inline constexpr uint32_t kAHCISctlWritable = 0xFFF;

// PxSERR
inline constexpr uint32_t kAHCIDiagN = 1u << 16;  // the link has come or gone
inline constexpr uint32_t kAHCIDiagX = 1u << 26;  // the device may be another

// The SATA capability's way to the registers, in configuration space.
inline constexpr uint32_t kAHCIConfigIndex = 0x68;
inline constexpr uint32_t kAHCIConfigData = 0x6C;

// ---- In guest memory ---------------------------------------------------------------------------

struct AHCICommandHeader {
    uint16_t flags;
    uint16_t prdtl;  // descriptors in the table
    uint32_t prdbc;  // bytes transferred
    uint64_t ctba;   // the command table
    uint32_t reserved[4];
};
static_assert(sizeof(AHCICommandHeader) == 32);

// A command table has the FIS, then the packet, then the descriptors.
inline constexpr uint32_t kAHCITablePacket = 0x40;
inline constexpr uint32_t kAHCITableDescriptors = 0x80;

struct AHCIDescriptor {
    uint64_t dba;
    uint32_t reserved;
    uint32_t dbc;

    uint32_t Length() const { return (dbc & 0x3FFFFF) + 1; }
    bool WantsInterrupt() const { return dbc >> 31 != 0; }
};
static_assert(sizeof(AHCIDescriptor) == 16);

enum AHCIFisType : uint8_t {
    AHCI_FIS_REGISTER_H2D = 0x27,
    AHCI_FIS_REGISTER_D2H = 0x34,
    AHCI_FIS_DMA_SETUP = 0x41,
    AHCI_FIS_PIO_SETUP = 0x5F,
    AHCI_FIS_SET_DEVICE_BITS = 0xA1,
};
inline constexpr uint8_t kAHCIFisToHost = 0x20;  // flags
inline constexpr uint8_t kAHCIFisInterrupt = 0x40;
inline constexpr uint8_t kAHCIFisIsCommand = 0x80;

// The register FISes of both directions and the PIO setup FIS.
struct AHCIRegisterFis {
    uint8_t type;
    uint8_t flags;
    uint8_t command;   // towards the host: the status
    uint8_t features;  // towards the host: the error
    uint8_t lbaLow[3];
    uint8_t device;
    uint8_t lbaHigh[3];
    uint8_t featuresHigh;
    uint8_t count;
    uint8_t countHigh;
    uint8_t icc;
    uint8_t control;
    uint16_t transferCount;  // of a PIO setup
    uint16_t reserved;

    uint64_t GetLBA() const;
    void SetLBA(uint64_t lba);
};
static_assert(sizeof(AHCIRegisterFis) == 20);

struct AHCIDeviceBitsFis {
    uint8_t type;
    uint8_t flags;
    uint8_t status;
    uint8_t error;
    uint32_t sactive;  // tags that are done
};

// ---- The adapter's record ----------------------------------------------------------------------

struct AHCIShared;

// Of AHCIPort::state.
inline constexpr uint32_t kAHCIPortCommandActive = 0x1;  // one that isn't queued
inline constexpr uint32_t kAHCIPortInSoftReset = 0x2;

inline constexpr int32_t kAHCIAwaitsErrorLog = -1;

struct AHCIPort {
    uint32_t number;
    uint32_t cmdIndex;     // the slot at which the search for the next one to issue begins
    uint32_t cmdsToIssue;  // slots of PxCI that haven't been issued
    SharedAreaRef adapterRef;
    uint32_t state;
    uint32_t reserved20;
    uint64_t reserved24;
    SCSISense sense;  // of a packet device's last failure
    ATAPowerMode powerMode;
    ATAGeometry geometry;
    uint16_t reserved46;
    // After a queued command has failed it is kAHCIAwaitsErrorLog, and the others end unnoticed.
    int32_t numOutstandingNcqCmds;
    uint32_t ncqTags;        // outstanding
    uint32_t ncqErrorNQbit;  // the failure was that of a command that wasn't queued
    uint32_t erringTag;
    uint8_t present;
    uint8_t isATAPI;
    uint8_t initRfisPending;  // unused
    uint8_t sectorShift;      // log2 of the logical sector size
    SharedAreaRef regsRef;
    uint64_t reserved72;
    int64_t delayFisPostTime;  // when the device answers a COMRESET, in the machine's time
    uint8_t delayFisDelivery;  // it is yet to
    uint8_t reserved89[7];

    AHCIShared* Adapter() const { return SharedArea_FromRef<AHCIShared>(adapterRef); }
    AHCIPortRegs* Regs() const { return SharedArea_FromRef<AHCIPortRegs>(regsRef); }
};
static_assert(offsetof(AHCIPort, geometry) == 36 && offsetof(AHCIPort, ncqTags) == 52 &&
              offsetof(AHCIPort, regsRef) == 68 && sizeof(AHCIPort) == 96);

// "ahciShared", one for each of the "numAhciAdapters" adapters, in the order of their numbers.
struct AHCIShared {
    IntrSource interrupt;
    MXRecLock lock;
    uint8_t reserved72[16];
    uint16_t channel;
    uint8_t busMaster;
    uint8_t disksAllowed;
    uint32_t number;
    uint32_t adapterIndex;
    uint32_t numPorts;
    uint64_t reserved104;
    AHCIPort ports[kAHCIMaxPorts];
    uint8_t reserved2992[16];
    uint32_t configIndex;  // kAHCIConfigIndex
    SharedAreaRef regsRef;
    uint32_t requester;  // of its accesses to guest memory
    uint32_t reserved3020;

    AHCIRegs* Regs() const { return SharedArea_FromRef<AHCIRegs>(regsRef); }
};
static_assert(offsetof(AHCIShared, channel) == 88 && offsetof(AHCIShared, ports) == 112 &&
              offsetof(AHCIShared, configIndex) == 3008 && sizeof(AHCIShared) == 3024);

inline constexpr SharedPerVM<uint32_t> kSharedNumAHCIAdapters{"numAhciAdapters"};

inline std::span<AHCIShared> AHCIGetSharedRecords() {
    const uint32_t count = *kSharedNumAHCIAdapters.Get();
    return {static_cast<AHCIShared*>(SharedArea_GetPerVM("ahciShared", count * sizeof(AHCIShared))),
            count};
}

// ---- Requests to the process -------------------------------------------------------------------

enum AHCIRequestType : uint32_t {
    AHCI_REQUEST_HOT_PLUG = 1,
    AHCI_REQUEST_DISK_QUESTION = 2,
    AHCI_REQUEST_EXECUTE = 3,
    AHCI_REQUEST_HBA_RESET = 5,
    AHCI_REQUEST_FLUSH = 6,
    AHCI_REQUEST_FLUSH_PORT = 7,
    AHCI_REQUEST_FIRST_WRITE = 8,
    AHCI_REQUEST_COMRESET = 9,
    AHCI_REQUEST_POWER_RESET = 10,
};

enum AHCIProtocol : uint16_t {
    AHCI_PROTOCOL_NO_DATA = 0,
    AHCI_PROTOCOL_PIO_IN = 1,
    AHCI_PROTOCOL_PIO_OUT = 2,
    AHCI_PROTOCOL_DMA_IN = 3,
    AHCI_PROTOCOL_DMA_OUT = 4,
    AHCI_PROTOCOL_NCQ_IN = 5,
    AHCI_PROTOCOL_NCQ_OUT = 6,
};
constexpr bool AHCI_IsQueued(AHCIProtocol protocol) {
    return protocol == AHCI_PROTOCOL_NCQ_IN || protocol == AHCI_PROTOCOL_NCQ_OUT;
}

// A command that moves sectors, as decoded from its FIS.
struct AHCITransfer {
    static constexpr uint16_t kProtocolMask = 0x1F;
    static constexpr uint16_t k48Bit = 0x20;

    uint64_t startSector;
    uint32_t numSectors;
    uint16_t flags;
    uint16_t reserved;
    uint8_t command;
    uint32_t valid;  // 0: the slot holds another kind of command

    AHCIProtocol Protocol() const { return static_cast<AHCIProtocol>(flags & kProtocolMask); }
};

enum AHCIResult : uint32_t {
    AHCI_COMPLETED = 1,
    AHCI_SUBMITTED = 2,  // the process ends it, and may have done so already
    AHCI_FAILED = 3,
};

struct AHCIConfigWrite {
    uint32_t value;
    uint32_t dword;  // of configuration space
    uint32_t flags;  // PCIConfigFlags
};

struct AHCIRequest {
    uint32_t adapter;  // its number
    AHCIRequestType type;
    uint32_t port;
    union {
        uint32_t hotPlugKind;  // HBAHotPlugKind
        struct {
            uint8_t target;
            uint32_t error;  // HBADiskError
        } question;
        AHCITransfer transfer;
        AHCIConfigWrite configWrite;
    };
    uint32_t slot;
    AHCIResult result;
};
static_assert(offsetof(AHCIRequest, transfer) == 16 && offsetof(AHCIRequest, result) == 44);

// On the channel "ahciN", beside kHBAHotPlugMessage.
enum AHCIMessage : uint16_t {
    AHCI_MESSAGE_ISSUE = 102,        // a port may have slots to issue
    AHCI_MESSAGE_NCQ_ERROR = 103,    // a port's number: it has halted with commands outstanding
    AHCI_MESSAGE_POWER_RESET = 104,  // AHCIConfigWrite: the function returns to full power
};

// ---- What both halves do -----------------------------------------------------------------------

// Sets the bits of IS for those of the ports that have a cause, and then the interrupt's level.
void AHCIUpdateIntr(AHCIShared* adapter, uint32_t portMask);
void AHCIUpdateSStatus(AHCIPort* port);
void AHCIClearNcqState(AHCIPort* port);

// False, logged, for a FIS whose numbers are impossible. `transfer->valid` tells whether it is a
// command that moves sectors.
[[nodiscard]] bool AHCISharedDecodeCFis(const AHCIRegisterFis& fis, const AHCIPort& port,
                                        AHCITransfer* transfer);

// Writes the FIS to its place in the guest's memory, if the port receives FISes.
void AHCISharedPostFis(const AHCIPort& port, const void* fis);
// These also set PxTFD, and the last two PxIS.
void AHCIPostD2H(AHCIPort* port, uint8_t status, uint8_t error, AHCIRegisterFis registers = {});
void AHCIPostSignature(AHCIPort* port);
void AHCIPostGoodD2H(AHCIPort* port, const AHCIRegisterFis& registers = {});
void AHCIPostErrorD2H(AHCIPort* port, uint8_t error, const AHCIRegisterFis& registers = {});
// The registers by which a device tells its kind.
AHCIRegisterFis AHCIGetSignature(const AHCIPort& port);

// Tells the guest that the slot's command is over: the last step, since it may be polling.
void AHCIReleaseSlot(uint32_t* slots, uint32_t slot);
