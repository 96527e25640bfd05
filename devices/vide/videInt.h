// The IDE controller's half in the process, between its source files. Everything is called with the
// controller's lock and the VM lock.
#pragma once

#include <array>

#include "devices/pci/pci.h"
#include "devices/scsi/scsi.h"
#include "devices/vide/ataIdentity.h"
#include "devices/vide/videShared.h"

enum VIDEDMAType : uint32_t { VIDE_DMA_NONE, VIDE_DMA_READ, VIDE_DMA_WRITE, VIDE_DMA_PACKET };

struct VIDEController;

// A place for a drive.
struct VIDEUnit {
    VIDEController* controller = nullptr;
    VIDEChannel* channel = nullptr;
    VIDEDrive* drive = nullptr;
    uint32_t target = 0;         // on the bus, which both channels share
    DiskHandle* disk = nullptr;  // null: the place is empty
    ATAIdentity identity;

    // The transfer that waits for the bus master, or runs.
    VIDEDMAType dmaType = VIDE_DMA_NONE;
    uint64_t startSector = 0;
    uint32_t numSectors = 0;
    bool dmaActive = false;

    uint32_t generation = 0;  // counts resets; the end of a command from before one is ignored
};

struct VIDEConfigSpace {
    PCIConfigHeader header;
    uint32_t ideTiming;  // a half for each channel
    uint32_t slaveTiming;
    uint8_t udmaControl;
    uint8_t reserved49;
    uint16_t udmaTiming;
};
static_assert(sizeof(VIDEConfigSpace) == 76);

struct VIDEController : HBAAdapter {
    VIDEController();

    // videCommand.cc
    void Complete(SCSICommand* command) override;
    void CompleteWithError(SCSICommand* command) override;
    void Aborted(SCSICommand* command) override;
    void Flushed(SCSICommand* command) override;
    bool BuildSGList(SCSICommand* command) override;

    VIDEUnit& Unit(uint32_t channelNumber, uint32_t driveNumber) {
        return units[channelNumber * kVIDEDrivesPerChannel + driveNumber];
    }

    VIDEShared* const shared;
    std::array<VIDEUnit, kVIDEChannels * kVIDEDrivesPerChannel> units;
    struct alignas(kPageSize) {
        uint8_t bytes[kIDEBufferSize];
    } buffers[kVIDEChannels] = {};

    PCIFunction* function = nullptr;
    VIDEConfigSpace config = {};
    // The ports that are registered.
    std::array<bool, kVIDEChannels> decoding = {};
    uint16_t busMasterBase = 0;
    uint32_t busMasterOwner = 0;
};

struct VIDECommand : SCSICommand {
    enum Kind { kDMA, kPIO, kFlush };

    VIDEUnit* unit;
    Kind kind;
    uint32_t generation;
    uint32_t table = 0;        // the guest's list of buffers, for DMA
    uint32_t bufferBytes = 0;  // of the channel's buffer, for programmed I/O
};

// What an operation has come to, beside the values of DiskIOStatus. It is saved in checkpoints.
enum VIDEResult : int32_t {
    VIDE_SUCCESS = DISK_IO_SUCCESS,
    VIDE_FAILED = 1977,
    VIDE_BAD_SECTOR = DISK_IO_OUT_OF_RANGE,
    VIDE_PACKET_FAILED = 1983,
};

// vide.cc
VIDEController* VIDEGetController();
// Copies into the drive's record what the register half needs of the IDENTIFY data.
void VIDEPublishIdentity(VIDEUnit* unit);

// videPci.cc
[[nodiscard]] bool VIDEPCIInit(VIDEController* controller);
void VIDEPCIExit(VIDEController* controller);
// Makes the ports and the bus master's permission what configuration space says.
void VIDEPCIApply(VIDEController* controller);

// videCommand.cc
extern const std::array<DiskContinuationFn, 3> kVIDEContinuations;
void VIDEUserHandleRequest(VIDEUnit* unit, const VIDERequest& request);
VIDECommand* VIDENewCommand(VIDEUnit* unit, VIDECommand::Kind kind);
void VIDESubmit(VIDECommand* command);
// Ends a packet command that hasn't been submitted, when a drive would have.
void VIDEFailPacket(VIDEUnit* unit, SCSISense sense);
void VIDEBusMasterSetDrive(VIDEUnit* unit);  // whose dmaType is set
void VIDEBusMasterStop(VIDEController* controller, VIDEChannel* channel);

// videAtapi.cc
void VIDEUserHandlePacket(VIDEUnit* unit);
void VIDEUserReadNextFrame(VIDEUnit* unit);
void VIDEUserSubmitATAPI(VIDECommand* command, const uint8_t* packet, SCSIDirection direction);

// videCheckpoint.cc
extern const CheckpointGroupOps VIDE_CheckpointOps;
