// A PVSCSI adapter's half in the process, between its source files. Everything is called with the
// adapter's lock and the VM lock. Whatever flushes gives both up meanwhile.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "devices/pci/pciDevice.h"
#include "devices/pvscsi/pvscsiShared.h"
#include "devices/scsi/scsi.h"

inline constexpr uint64_t kPVSCSINoPage = UINT32_MAX;

// Pages of the guest that hold entries of one size.
struct PVSCSIRing {
    const uint32_t entriesPerPage;
    const uint32_t stateOffset;  // in the page of a PVSCSIRingsState
    uint32_t numPages = 0;       // 0 or a power of two
    std::array<uint64_t, kPVSCSIMaxRingPages> pages = {};

    uint32_t NumEntries() const { return numPages * entriesPerPage; }
    uint64_t AddressOf(uint32_t index) const {
        const uint32_t place = index % NumEntries();
        return pages[place / entriesPerPage] * kPageSize +
               place % entriesPerPage * (kPageSize / entriesPerPage);
    }
};

extern const PCIDeviceOps pvscsiPCIOps;
extern const std::array<PCICapabilityPlace, 4> pvscsiCapabilities;

struct PVSCSIAdapter : HBAAdapter {
    PVSCSIAdapter(uint32_t number, PVSCSIShared* shared);

    // pvscsiRings.cc
    void Complete(SCSICommand* command) override;
    void CompleteWithError(SCSICommand* command) override;
    void Aborted(SCSICommand* command) override;
    void Flushed(SCSICommand* command) override;
    bool BuildSGList(SCSICommand* command) override;

    bool TakesRequests() const {
        return requests.numPages != 0 && shared->busMaster != 0 && shared->stunned == 0;
    }

    PVSCSIShared* const shared;
    uint32_t maxTargets = 0;
    uint64_t sasWWID = 0;
    std::string romVersion = "1.1.0.0";
    std::string firmwareVersion = "1.1.0.0";

    uint64_t statePage = kPVSCSINoPage;
    PVSCSIRing requests = {32, offsetof(PVSCSIRingsState, request)};
    PVSCSIRing completions = {128, offsetof(PVSCSIRingsState, completion)};
    PVSCSIRing messages = {32, offsetof(PVSCSIRingsState, message)};
    uint32_t numInFlight = 0;  // commands

    PCIDevice pci{this, pvscsiPCIOps, pvscsiCapabilities, shared->interrupts};
};

// pvscsi.cc
void PVSCSIResetAdapter(PVSCSIAdapter* adapter);
// Moves a word of interrupt bits, the upper 30 of which are an item of their own.
void PVSCSICheckpointBits(CheckpointState* state, const std::string& item, int index,
                          uint32_t* value);

// pvscsiRings.cc
void PVSCSIDropRings(PVSCSIAdapter* adapter);
// Both refuse what can't be a ring, and leave none then.
[[nodiscard]] bool PVSCSISetupRings(PVSCSIAdapter* adapter, const PVSCSIRingsArguments& arguments);
[[nodiscard]] bool PVSCSISetupMessageRing(PVSCSIAdapter* adapter,
                                          const PVSCSIMessageRingArguments& arguments);
void PVSCSIServeRequests(PVSCSIAdapter* adapter);
// Runs a request whose completion goes to that address, or with 0 to the ring.
void PVSCSISubmit(PVSCSIAdapter* adapter, const PVSCSIRequestDescriptor& descriptor,
                  uint64_t completionAddress);
void PVSCSIPostDirectly(PVSCSIAdapter* adapter, uint64_t address,
                        PVSCSICompletionDescriptor descriptor);
void PVSCSIPostMessage(PVSCSIAdapter* adapter, PVSCSIMessageType type, uint32_t target);
void PVSCSILogRings(const PVSCSIAdapter& adapter);
// The restored machine's guest may count on a threshold that the adapter doesn't know.
void PVSCSIClearCallThreshold(PVSCSIAdapter* adapter);
[[nodiscard]] bool PVSCSICheckpointRings(CheckpointState* state, PVSCSIAdapter* adapter);

// pvscsiCommands.cc
void PVSCSIIssue(PVSCSIAdapter* adapter, const PVSCSIIssueArguments& arguments);
void PVSCSIAbort(PVSCSIAdapter* adapter, const PVSCSIAbortArguments& arguments);
void PVSCSIGetPage(PVSCSIAdapter* adapter, const PVSCSIPageArguments& arguments);
void PVSCSIUnplug(PVSCSIAdapter* adapter, const PVSCSIUnplugArguments& arguments);

// pvscsiPci.cc
[[nodiscard]] bool PVSCSIPCIInit(PVSCSIAdapter* adapter);
void PVSCSIPCIReset(PVSCSIAdapter* adapter);
void PVSCSIPCIAccessMSIX(PVSCSIAdapter* adapter, PVSCSIRequest* request);
[[nodiscard]] bool PVSCSIPCICheckpoint(CheckpointState* state, PVSCSIAdapter* adapter);
