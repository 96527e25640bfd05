// The record of a qevnet3 adapter, and the calls between the package's sources. qevnet3Regs.h
// describes the device. The adapter's lock guards the whole record and is held for all calls.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "devices/net/adapterParts.h"
#include "devices/pci/pciDevice.h"
#include "devices/qevnet3/qevnet3Regs.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMemHandle.h"

// The next descriptor of a ring.
struct Qevnet3Position {
    uint32_t index = 0;
    uint32_t generation = 1;

    void Advance(uint32_t ringSize) {
        if (++index == ringSize) {
            index = 0;
            generation ^= 1;
        }
    }
};

struct Qevnet3Queue {
    Qevnet3QueueConfig config = {};
    Qevnet3Position next;
    Qevnet3Position nextCompletion;
    Qevnet3Statistics statistics = {};

    // Only for checkpoints: generations tell whose a descriptor is, and no second ring is used.
    uint32_t producer = 0;
    uint32_t secondProducer = 0;
    uint32_t nextToComplete = 0;
    Qevnet3Position secondNext;
    bool generationValid = true;
    bool secondGenerationValid = true;
    Qevnet3QueueStatus savedStatus = {};
};

// What a reset clears. The queues that `misc` counts, and `intr`, have passed their checks.
struct Qevnet3Setup {
    Qevnet3Misc misc = {};
    Qevnet3Queue tx[kQevnet3TxQueues];
    Qevnet3Queue rx[kQevnet3RxQueues];
    Qevnet3IntrConfig intr = {};
    uint32_t rxMode = 0;
    std::vector<MACAddress> multicast;
    Qevnet3VLANFilter vlanFilter = {};
    bool filtersVLANs = false;
    Qevnet3RSSConfig rss = {};
    Qevnet3PowerConfig power = {};

    uint32_t events = 0;          // Qevnet3Event
    uint32_t posted = 0;          // a bit for each vector that waits for its delivery
    uint32_t masks = UINT32_MAX;  // likewise
    uint32_t lastCommand = 0;
    uint32_t lastResult = 0;
    bool active = false;       // by the driver's commands
    bool sharedValid = false;  // false while the device has to keep out of guest memory
};

extern const PCIDeviceOps qevnet3PCIOps;
extern const std::array<PCICapabilityPlace, 4> qevnet3Capabilities;

struct Qevnet3Adapter : Device {
    Qevnet3Adapter(int index, const DeviceOps* deviceOps)
        : Device("Ethernet" + std::to_string(index), deviceOps), number(index) {}

    uint32_t Requester() const { return mac->callbacks.dmaRequester; }
    bool IsRunning() const { return setup.active && setup.sharedValid; }
    template <typename Value>
    Value ReadGuest(uint64_t address) const {
        Value value;
        PhysMem_Read(address, &value, sizeof value, 0, Requester());
        return value;
    }
    template <typename Value>
    void WriteGuest(uint64_t address, const Value& value) const {
        PhysMem_Write(address, &value, sizeof value, 0, Requester());
    }

    const int number;
    MACAdapterPtr mac;
    IntrSource sources[kQevnet3Vectors] = {};
    PCIDevice pci{this, qevnet3PCIOps, qevnet3Capabilities, sources};
    uint32_t ioAddress = 0;  // of the register that the data port reaches

    Qevnet3Setup setup;
    uint64_t shared = 0;  // the address of the Qevnet3DriverShared
    MACAddress address = {};
    uint32_t intrMode = 0;  // a setting, which only the driver interprets
    uint32_t revisions = 0;
    uint32_t uptRevisions = 0;
    uint8_t revision = 0;  // counted from 1
    uint8_t uptRevision = 0;
    uint32_t linkStatus = 0;
    Qevnet3QueueStatus txStatus[kQevnet3TxQueues] = {};  // an error stays until the power-off
    bool changed = true;                                 // since the last checkpoint
};

// ---- qevnet3.cc --------------------------------------------------------------------------------

// `offset` lies below the MSI-X table.
uint32_t Qevnet3_ReadRegister(Qevnet3Adapter* adapter, uint32_t offset);
void Qevnet3_WriteRegister(Qevnet3Adapter* adapter, uint32_t offset, uint32_t value);
void Qevnet3_Reset(Qevnet3Adapter* adapter, bool selectRevisions);
void Qevnet3_BusMasterChanged(Qevnet3Adapter* adapter);

void Qevnet3_PostIntr(Qevnet3Adapter* adapter, uint32_t vector);
void Qevnet3_PostEvent(Qevnet3Adapter* adapter, Qevnet3Event event);
void Qevnet3_DeliverIntrs(Qevnet3Adapter* adapter);  // those that are posted and not masked

// What the driver may ask for, and a checkpoint may hold. They log why not.
bool Qevnet3_IsValidQueue(const Qevnet3QueueConfig& config, MACDirection direction);
bool Qevnet3_IsValidIntrConfig(const Qevnet3Adapter& adapter, const Qevnet3IntrConfig& config);
void Qevnet3_SetVLANFilter(Qevnet3Adapter* adapter, const Qevnet3VLANFilter& filter);

// ---- qevnet3Rings.cc ---------------------------------------------------------------------------

void Qevnet3_Tx(Qevnet3Adapter* adapter, uint32_t queueIndex);
void Qevnet3_Rx(void* adapter);
void Qevnet3_WriteQueueInfo(Qevnet3Adapter* adapter, Qevnet3Command which);

// ---- qevnet3Pci.cc -----------------------------------------------------------------------------

[[nodiscard]] bool Qevnet3_InitPCI(Qevnet3Adapter* adapter);
void Qevnet3_ExitPCI(Qevnet3Adapter* adapter);
void Qevnet3_PostPowerOn(Qevnet3Adapter* adapter);
bool Qevnet3_CheckpointPCI(CheckpointState* state, Qevnet3Adapter* adapter);

// ---- qevnet3Checkpoint.cc ----------------------------------------------------------------------

int32_t Qevnet3_Checkpoint(CheckpointState* state, Qevnet3Adapter* adapter);
