// What the two halves of the IDE controller share: two channels with two drives each, and the bus
// master of the PIIX4.
//
// The half in the monitor (monitor/devices/videRegs.cc) keeps the task files and passes programmed
// I/O through each channel's buffer. It asks the half in the process (videInt.h) for whatever needs
// a drive. The controller's lock guards all of this.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "devices/vide/ataDefs.h"
#include "lib/misc/page.h"
#include "lib/scsiCdb/scsiDefs.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

inline constexpr uint32_t kVIDEChannels = 2;
inline constexpr uint32_t kVIDEDrivesPerChannel = 2;

// ---- Drives ------------------------------------------------------------------------------------

enum VIDEAddressType : uint8_t { VIDE_ADDRESS_CHS, VIDE_ADDRESS_LBA28, VIDE_ADDRESS_LBA48 };

enum VIDEPhase : uint8_t {
    VIDE_NO_PACKET_DEVICE = 0,
    VIDE_PHASE_IDLE = 1,
    VIDE_PHASE_PACKET = 2,
    VIDE_PHASE_TO_HOST = 3,
    VIDE_PHASE_FROM_HOST = 4,
};

// Why a packet device interrupts, in its sector count register.
enum VIDEReason : uint8_t {
    VIDE_REASON_FROM_HOST = 0,
    VIDE_REASON_PACKET = 1,
    VIDE_REASON_TO_HOST = 2,
    VIDE_REASON_STATUS = 3,
};

inline constexpr uint8_t kVIDEStatusReady = kATAStatusDRDY | kATAStatusDSC;
inline constexpr uint8_t kVIDEStatusData = kVIDEStatusReady | kATAStatusDRQ;
inline constexpr uint8_t kVIDEStatusFailed = kATAStatusDRDY | kATAStatusERR;
inline constexpr uint8_t kVIDEPacketUsesDMA = 0x01;  // of the features register

// The fields that end in HOB hold what the guest wrote before its last write.
struct VIDEDrive {
    uint32_t number;
    uint8_t packet[kATAPIPacketLength];
    VIDEAddressType addrType;
    SCSISense sense;
    uint8_t inReset;
    uint8_t present;
    VIDEPhase atapi;
    ATAPowerMode powerMode;
    uint8_t status;
    uint8_t command;  // ATA_NO_COMMAND between commands
    uint8_t control;
    uint8_t numTransferred;
    uint8_t error;
    uint8_t head;
    uint8_t features;
    uint8_t featuresHOB;
    uint8_t sectorCount;  // of a packet device: a VIDEReason
    uint8_t sectorCountHOB;
    uint8_t sectorNum;
    uint8_t sectorNumHOB;
    uint16_t cylinder;  // of a packet device: the bytes of this data phase
    uint16_t cylinderHOB;
    uint16_t byteLimit;  // of one data phase, as given with the packet
    uint8_t useLBA;
    uint8_t reserved43;
    uint32_t numSectors;  // that the command has yet to transfer, with those in the buffer
    uint64_t curSector;   // the first of them
    ATAGeometry geometry;
    uint16_t enabledFeatures;  // word 86 of the IDENTIFY data
    uint8_t multipleCount;
    uint8_t reserved69[3];
    uint32_t sectorSize;
    uint32_t completedBlocks;

    bool IsATAPI() const { return atapi != VIDE_NO_PACKET_DEVICE; }
    // The six address registers as one number.
    uint64_t GetAddress() const {
        return sectorNum | uint64_t{cylinder} << 8 | uint64_t{sectorNumHOB} << 24 |
               uint64_t{cylinderHOB} << 32;
    }
    void SetAddress(uint64_t address) {
        sectorNum = static_cast<uint8_t>(address);
        cylinder = static_cast<uint16_t>(address >> 8);
        sectorNumHOB = static_cast<uint8_t>(address >> 24);
        cylinderHOB = static_cast<uint16_t>(address >> 32);
    }
};
static_assert(offsetof(VIDEDrive, status) == 24 && offsetof(VIDEDrive, numSectors) == 44 &&
              offsetof(VIDEDrive, multipleCount) == 68 && sizeof(VIDEDrive) == 80);

// ---- Channels ----------------------------------------------------------------------------------

// What the end of the operation in progress does to the registers.
enum VIDERule : uint32_t {
    VIDE_RULE_NONE = 0,
    VIDE_RULE_PACKET = 1,
    VIDE_RULE_PACKET_DMA = 2,
    VIDE_RULE_PACKET_READ = 3,  // of sectors, a buffer at a time
    VIDE_RULE_PIO_READ = 4,
    VIDE_RULE_PIO_WRITE = 5,
    VIDE_RULE_DMA = 6,
    VIDE_RULE_NON_DATA = 7,
};

// The bus master has eight ports for each channel.
inline constexpr uint32_t kVIDEBusMasterPorts = 16;
inline constexpr uint8_t kVIDEBMStart = 0x01;  // of its command register
inline constexpr uint8_t kVIDEBMToMemory = 0x08;
inline constexpr uint8_t kVIDEBMActive = 0x01;  // of its status register
inline constexpr uint8_t kVIDEBMError = 0x02;
inline constexpr uint8_t kVIDEBMInterrupt = 0x04;
inline constexpr uint8_t kVIDEBMDrive0Capable = 0x20;
inline constexpr uint8_t kVIDEBMDrive1Capable = 0x40;
inline constexpr int8_t kVIDENoDrive = -1;

struct VIDEChannel {
    uint64_t bufferPages[kIDEBufferSize / kPageSize];  // consecutive pages of the process
    uint32_t number;
    int32_t busyCount;
    uint16_t baseAddr;  // 0: the machine hasn't this channel
    uint16_t irq;
    uint32_t nextDataIdx;  // in the buffer, of the data port
    uint32_t lastDataIdx;  // where its data ends
    uint8_t driveNum;
    uint8_t intrPending;
    uint8_t reserved86;
    uint8_t ioInProgress;  // for the selected drive, which stays selected until it is over
    VIDEDrive drives[kVIDEDrivesPerChannel];
    uint32_t bmTable;
    uint8_t bmCommand;
    uint8_t bmStatus;
    int8_t bmDrive;  // whose command waits for the bus master or uses it
    uint8_t reserved255;
    uint32_t portOwner;
    VIDERule rule;

    uint8_t* Buffer() const { return reinterpret_cast<uint8_t*>(bufferPages[0] * kPageSize); }
    VIDEDrive& Selected() { return drives[driveNum]; }
};
static_assert(offsetof(VIDEChannel, drives) == 88 && offsetof(VIDEChannel, bmTable) == 248 &&
              sizeof(VIDEChannel) == 264);

struct VIDEShared {
    VIDEChannel channels[kVIDEChannels];
    uint16_t monitorChannel;
    uint16_t busMasterEnabled;
    MXRecLock lock;
};
static_assert(offsetof(VIDEShared, lock) == 536 && sizeof(VIDEShared) == 560);

inline constexpr SharedPerVM<VIDEShared> kSharedVIDE{"vide"};

// ---- Requests to the process -------------------------------------------------------------------

enum VIDERequestType : uint32_t {
    VIDE_REQUEST_PIO_READ = 0,
    VIDE_REQUEST_PIO_WRITE = 1,
    VIDE_REQUEST_DMA = 2,
    VIDE_REQUEST_RESET = 3,
    VIDE_REQUEST_PACKET = 4,
    VIDE_REQUEST_BUS_MASTER_START = 5,
    VIDE_REQUEST_ABORT_DMA = 6,
    VIDE_REQUEST_NON_DATA = 7,
    VIDE_REQUEST_NEXT_FRAME = 8,
    VIDE_REQUEST_DISK_QUESTION = 9,
    VIDE_REQUEST_FIRST_WRITE = 10,
};

struct VIDERequest {
    VIDERequestType type;
    uint32_t reserved12;
    uint8_t channel;
    uint8_t drive;
    uint32_t count;  // the sectors of a read; the HBADiskError of a question
    uint64_t startSector;
};
static_assert(offsetof(VIDERequest, count) == 12 && offsetof(VIDERequest, startSector) == 16);

// ---- What both halves do -----------------------------------------------------------------------

// Unless one is pending, or the guest has disabled the drive's.
void VIDESharedRaiseIntr(VIDEChannel* channel, const VIDEDrive& drive);
// The registers say that the drive is busy until the rule has been applied.
void VIDESharedBeginIO(VIDEChannel* channel, VIDEDrive* drive, VIDERule rule);

// These end the command, without an interrupt.
void VIDESharedDone(VIDEDrive* drive);
void VIDESharedFail(VIDEDrive* drive, uint8_t error);
void VIDESharedATAPIDone(VIDEDrive* drive);
void VIDESharedAbortDrive(VIDEChannel* channel, VIDEDrive* drive);
void VIDESharedResetDrive(VIDEDrive* drive);  // the registers get its signature

void VIDESharedSetLBA(VIDEDrive* drive, VIDEAddressType type, uint64_t sector);

// Sectors of the drive's PIO command: those between two interrupts, and those that the buffer takes
// next.
uint32_t VIDESharedBlockSectors(const VIDEDrive& drive);
uint32_t VIDESharedBufferSectors(const VIDEDrive& drive);
// Asks the guest for the next buffer of a write.
void VIDESharedSetupPIOBlock(VIDEChannel* channel, VIDEDrive* drive);

// The most bytes that one data phase of the packet command has.
uint32_t VIDESharedPhaseLimit(const VIDEDrive& drive);
// Begins a data phase with what is left of the buffer, but for the status.
void VIDESharedBeginPhase(const VIDEChannel& channel, VIDEDrive* drive, VIDEPhase phase);
