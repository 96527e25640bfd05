// An NVMe controller's half in the process, between its source files. Everything is called with the
// controller's lock and the VM lock.
#pragma once

#include <array>

#include "devices/nvme/nvmeShared.h"
#include "devices/pci/pciDevice.h"
#include "devices/scsi/scsi.h"

// What the guest has set; but for the cache, resets keep it. It is saved as one block.
struct NVMEFeatures {
    uint32_t arbitration;
    uint32_t powerState;
    uint32_t temperatureThreshold;
    uint32_t errorRecovery;
    uint32_t writeCacheOff;
    uint32_t interruptCoalescing;
    uint32_t writeAtomicity;
    uint32_t eventConfiguration;
};

extern const PCIDeviceOps nvmePCIOps;
extern const std::array<PCICapabilityPlace, 4> nvmeCapabilities;

struct NVMEController : HBAAdapter {
    NVMEController(const std::string& name, uint32_t number, NVMEShared* shared);

    bool HasRoomFor(uint32_t unit) const override;

    // nvmeIo.cc
    void Complete(SCSICommand* command) override;
    void CompleteWithError(SCSICommand* command) override;
    void Aborted(SCSICommand* command) override;
    void Flushed(SCSICommand* command) override;
    bool BuildSGList(SCSICommand* command) override;

    NVMEShared* const shared;
    uint32_t numNamespaces = 0;  // ids that have been given out; none is given twice
    NVMEFeatures features = {};
    uint32_t numQueueDeletions = 0;  // that wait for the commands in flight

    PCIDevice pci{this, nvmePCIOps, nvmeCapabilities, shared->interrupts};
};

// nvme.cc
void NVME_Reset(Device* device);
// Makes the unit's disk the namespace at that index. False when the bus has no disk there.
bool NVMEShowNamespace(NVMEController* controller, uint32_t index, uint32_t unit);
// Gives disks that are no namespace yet the next ids, as a hot add does.
void NVMEShowNewDisks(NVMEController* controller);

// nvmeIo.cc
NVMEResult NVMEExecute(NVMEController* controller, uint16_t sqId, uint16_t slot);
// Posts the completion of a command that ends in the call that executes it.
NVMEResult NVMEFinish(NVMEShared* shared, uint16_t sqId, const NVMESubmission& entry,
                      NVMEStatus status, uint32_t result = 0);

// The guest is about to switch the machine off: what it has written must outlast that.
void NVMEShutDown(NVMEController* controller);

// nvmeAdmin.cc
NVMEResult NVMEExecuteAdmin(NVMEController* controller, const NVMESubmission& entry);

// nvmePci.cc
[[nodiscard]] bool NVMEPCIInit(NVMEController* controller);
void NVMEPCIReset(NVMEController* controller);
void NVMEPCIApplyPowerWrite(NVMEController* controller, const NVMEConfigWrite& write);
void NVMEPCIAccessMSIX(NVMEController* controller, NVMERequest* request);
[[nodiscard]] bool NVMEPCICheckpoint(CheckpointState* state, NVMEController* controller);

// nvmeCheckpoint.cc
extern const CheckpointGroupOps NVME_CheckpointOps;
