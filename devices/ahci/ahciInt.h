// An AHCI adapter's half in the process, between its source files. Everything is called with the
// adapter's lock and the VM lock.
#pragma once

#include <array>
#include <memory>

#include "devices/ahci/ahciShared.h"
#include "devices/firmware/oprom.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciCap.h"
#include "devices/scsi/scsi.h"
#include "devices/vide/ataIdentity.h"

struct AHCIAdapter : HBAAdapter {
    AHCIAdapter(const std::string& name, uint32_t number, AHCIShared* shared);

    // ahciCommand.cc
    void Complete(SCSICommand* command) override;
    void CompleteWithError(SCSICommand* command) override;
    void Aborted(SCSICommand* command) override;
    void Flushed(SCSICommand* command) override;
    bool BuildSGList(SCSICommand* command) override;

    std::span<AHCIPort> Ports() const { return {shared->ports, shared->numPorts}; }

    AHCIShared* const shared;
    std::array<ATAIdentity, kAHCIMaxPorts> identities;

    PCIFunction* function = nullptr;
    PCIConfigHeader header = {};
    PCIPMCapability powerManagement = {};
    PCIMSICapability msi = {};
    PCIAFCapability advancedFeatures = {};
    std::unique_ptr<OPROM> rom;
    uint32_t region = 0;   // of the register page
    uint32_t mapping = 0;  // 0: the guest doesn't see it

    // For checkpoints of changed groups: what the process changes sets `dirty`; what the monitor
    // changes is found by comparing with the copies that the last such checkpoint has made.
    bool dirty = true;
    struct Saved {
        AHCIRegs regs;
        AHCIPort ports[kAHCIMaxPorts];
        uint32_t configIndex;
        uint32_t intrLevel;
        bool intrPending;
    } saved = {};
};

// ahci.cc
enum class AHCIResetDepth { KeepAddresses, Full };
void AHCIResetPort(AHCIPort* port, AHCIResetDepth depth);
void AHCIScheduleDelayedFis(const AHCIAdapter& adapter, AHCIPort* port);  // for delayFisPostTime
void AHCIUnscheduleDelayedFis(AHCIPort* port);
// Has the register half issue the slots that have had to wait, if there are any.
void AHCIResumeIssuing(const AHCIAdapter& adapter);

// ahciCommand.cc
AHCIResult AHCIProcessCommand(AHCIAdapter* adapter, AHCIPort* port, uint32_t slot,
                              const AHCITransfer& transfer);

// ahciPci.cc
[[nodiscard]] bool AHCIPCIInit(AHCIAdapter* adapter);
void AHCIPCIExit(AHCIAdapter* adapter);
void AHCIPCIReset(AHCIAdapter* adapter);
void AHCIPCIApplyPowerWrite(AHCIAdapter* adapter, const AHCIConfigWrite& write);
// Both do nothing where there is nothing to do.
void AHCIMapBar(AHCIAdapter* adapter);
void AHCIUnmapBar(AHCIAdapter* adapter);

// ahciCheckpoint.cc
extern const CheckpointGroupOps AHCI_CheckpointOps;
