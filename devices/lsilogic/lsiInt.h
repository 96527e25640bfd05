// An LSI Logic adapter's half in the process, between its source files: the parallel model 53C1030
// ("lsilogic") and the SAS model 1068 ("lsisas1068"). Everything is called with the adapter's lock
// and the VM lock.
#pragma once

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "devices/firmware/oprom.h"
#include "devices/lsilogic/lsiMpi.h"
#include "devices/lsilogic/lsiShared.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciCap.h"
#include "devices/scsi/scsi.h"

// The adapter's phys lead to one target each, or in wide ports to expanders, whose first phys lead
// to targets and whose last ones lead back.
struct LSITopology {
    uint64_t wwid = 0;
    uint32_t adapterPhys = 0;
    uint32_t numExpanders = 0;
    uint32_t expanderPhys = 0;
    uint32_t portWidth = 0;
    uint32_t portSCSIID = 0;

    uint32_t TargetsPerExpander() const { return expanderPhys - portWidth; }
};

// Device handles are these plus the number of the phy, the expander or the target.
inline constexpr uint32_t kLSIPhyHandles = 0xA000;
inline constexpr uint32_t kLSIExpanderHandles = 0xA800;
inline constexpr uint32_t kLSITargetHandles = 0xB000;

struct LSISASDevice {
    uint16_t handle;
    uint64_t address;
    uint32_t info;
    uint16_t flags;
    uint8_t physicalPort;
    uint16_t parent = 0;
    uint8_t parentPhy = 0;
    uint8_t target = 0;
};

struct LSIPendingReply {
    MPIMessage reply;
    uint64_t requestFrame;  // 0: unknown
};

struct LSIAdapter : HBAAdapter {
    LSIAdapter(uint32_t number, LSILogicShared* shared);

    // lsiIo.cc
    void Complete(SCSICommand* command) override;
    void CompleteWithError(SCSICommand* command) override;
    void Aborted(SCSICommand* command) override;
    void Flushed(SCSICommand* command) override;
    bool BuildSGList(SCSICommand* command) override;

    bool IsSAS() const { return shared->isSAS != 0; }
    bool HasTarget(uint32_t target) const { return SCSI_GetDevice(bus, target) != nullptr; }

    LSILogicShared* const shared;
    LSITopology sas;

    // The handshake. The message begins with the doorbell's own dword.
    std::vector<uint32_t> message;
    uint32_t expectedDwords = 0;
    std::vector<uint16_t> replyWords;
    uint32_t nextReplyWord = 0;
    uint8_t delayedInterruptVCPU = 0;  // plus one; 0: none is delayed
    int64_t delayedInterruptStart = 0;
    std::array<uint8_t, 256> opStatus = {};  // the guest's scratch bytes

    std::deque<LSIPendingReply> pendingReplies;
    std::deque<MPIMessage> events;  // that wait for their time
    int64_t nextEventTime = 0;
    int64_t eventSpacingUs = 0;
    uint32_t eventContext = 0;
    uint32_t resetDepth = 0;  // commands that end during a reset get no reply
    uint32_t numAborted = 0;

    // What the guest has set.
    uint8_t maxDevices = 255;
    uint8_t maxBuses = 1;
    uint8_t ownId = 7;
    uint32_t configuration = 6;
    uint32_t requestedParameters = 0;

    PCIFunction* function = nullptr;
    PCIConfigHeader header = {};
    PCIMSICapability msi = {};
    PCIeCapability express = {};
    PCIPMCapability powerManagement = {};
    PCIAFCapability advancedFeatures = {};
    std::unique_ptr<OPROM> rom;
    uint32_t portMask = 0;
    uint32_t portOwner = 0;
    uint16_t portBase = 0;  // 0: the ports aren't registered
    struct Window {
        int bar;
        uint32_t mask = 0;  // 0: the model hasn't this one
        uint32_t region = 0;
        uint32_t mapping = 0;
        uint64_t address = 0;  // while it is mapped
    } windows[2] = {{1}, {3}};
};

// lsiDoorbell.cc
void LSILogicSetDoorbell(LSIAdapter* adapter, uint16_t data, bool interrupt);
void LSILogicWriteDoorbell(LSIAdapter* adapter, uint32_t value);
void LSILogicReadDoorbell(LSIAdapter* adapter);
// Ends the commands without replies, empties the queues and makes the adapter ready.
void LSILogicResetIOC(LSIAdapter* adapter);
void LSILogicScheduleDoorbellInterrupt(LSIAdapter* adapter);  // if one is delayed
void LSILogicUnscheduleDoorbellInterrupt(LSIAdapter* adapter);
// False when the guest has let its queue of replies fill up.
[[nodiscard]] bool LSILogicPostContext(LSIAdapter* adapter, uint32_t context);
void LSILogicSendReply(LSIAdapter* adapter, const MPIMessage& reply, uint64_t requestFrame = 0);
void LSILogicSendPendingReplies(LSIAdapter* adapter);

// lsiMessage.cc
// Empty where the reply comes through the queue.
std::optional<MPIMessage> LSILogicProcessHandshakeMessage(LSIAdapter* adapter,
                                                          const MPIMessage& request);
void LSILogicProcessRequest(LSIAdapter* adapter, uint64_t frame);
void LSILogicDeviceChange(LSIAdapter* adapter, uint32_t target, bool removed);
void LSILogicScheduleEvents(LSIAdapter* adapter);  // if some wait
void LSILogicUnscheduleEvents(LSIAdapter* adapter);

// lsiConfig.cc
MPIMessage LSILogicProcessConfig(LSIAdapter* adapter, const MPIMessage& request);
// Empty for a handle that names no device.
std::optional<LSISASDevice> LSILogicFindSASDevice(const LSIAdapter& adapter, uint32_t handle);

// lsiIo.cc
void LSILogicProcessSCSIIO(LSIAdapter* adapter, const MPIIORequest& request, uint64_t frame);
void LSILogicManageTask(LSIAdapter* adapter, const MPIMessage& request);

// lsiPci.cc
[[nodiscard]] bool LSILogicPCIInit(LSIAdapter* adapter);
void LSILogicPCIExit(LSIAdapter* adapter);
void LSILogicPCIReset(LSIAdapter* adapter);
[[nodiscard]] bool LSILogicPCICheckpoint(CheckpointState* state, LSIAdapter* adapter);

// lsiCheckpoint.cc
extern const CheckpointGroupOps LSILogic_CheckpointOps;
