// A qevnet adapter that has a PCI function of its own.
#include <memory>

#include "devices/net/portFunction.h"
#include "devices/qevnet/qevnetHosted.h"
#include "lib/adapterTable/adapterRows.h"

namespace {

constexpr SharedPerVM<AdapterLocks> kSharedLocks{"qevnetLock"};
constexpr uint32_t kFirstLockRank = 311;
constexpr uint32_t kIOSize = 64;
constexpr auto kPorts = Qevnet_Ports(0);
constexpr PortFunctionIdentity kIdentity = {kPCIVendorSystem, kQevnetDeviceId, "nxbios",
                                            "qevnet.noOprom"};

struct QevnetAdapter : PortFunction {
    using PortFunction::PortFunction;

    uint32_t IOSize() const override { return kIOSize; }
    void StopDMA() override { QevnetDisable(&state); }
    // A driver can't go on with a device whose ports have moved.
    void PlacePorts() override {
        if (ports.Base() != 0 && ports.Base() != IOBase()) {
            QevnetDisable(&state);
        }
        const auto access = [](void* data, uint32_t offset, bool isWrite, uint32_t size,
                               uint32_t* value) {
            QevnetAccessPort(static_cast<QevnetState*>(data), offset, isWrite, size, value);
        };
        ports.Place(IOBase(), kPorts, access, &state, lock);
    }

    MACAdapterPtr mac;
    QevnetState state;
};

QevnetAdapter* AdapterOf(void* device) {
    return static_cast<QevnetAdapter*>(static_cast<Device*>(device));
}

bool QevnetPCICheckpoint(CheckpointState* state, QevnetAdapter* adapter) {
    const CheckpointItems item(state);
    item("pciQevnetCmd", &adapter->header.command);
    item("pciQevnetBase10", &adapter->header.bars[0]);
    item("pciQevnetIntrLine", &adapter->header.interruptLine);
    item("latencyTimer", &adapter->header.latencyTimer);
    adapter->PlacePorts();
    return PortFunction_CheckpointROM(state, adapter);
}

int32_t Checkpoint(CheckpointState* state, void* device) {
    QevnetAdapter* const adapter = AdapterOf(device);
    return Checkpoint_IsGroupMissing(state) ||
                   (QevnetCheckpoint(state, &adapter->state) && QevnetPCICheckpoint(state, adapter))
               ? CHECKPOINT_DONE
               : CHECKPOINT_FAILED;
}

int32_t Sync(CheckpointState*, void* device) {
    QevnetCheckpointSync(&AdapterOf(device)->state);
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .sync = Sync,
    .saveNeeded = [](void*) { return true; },
};

void Qevnet_PowerOff(Device* device) {
    QevnetAdapter* const adapter = AdapterOf(device);
    Device_Lock(adapter);
    QevnetPowerOffState(&adapter->state);
    PortFunction_Unregister(adapter);
    adapter->mac.reset();
    Device_Unlock(adapter);
    Device_DefaultPowerOff(adapter);
}

void Reset(Device* device) {
    QevnetState* const state = &AdapterOf(device)->state;
    QevnetPowerOffState(state);
    QevnetInitState(state, state->function, state->mac);
    QevnetBindBackend(state);
}

DeviceConnectResult QevnetConnect(Device* device, bool on) {
    return Adapter_Connect(device, AdapterOf(device)->mac.get(), on, QevnetBindBackend);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = Qevnet_PowerOff,
    .reset = Reset,
    .connect = QevnetConnect,
};

bool Qevnet_PowerOnAdapter(const std::string&, int number, Device** device) {
    auto adapter = std::make_unique<QevnetAdapter>(number, &kDeviceOps);
    adapter->lock = Adapter_CreateLock(kSharedLocks, kFirstLockRank, number);
    adapter->checkpointOps = &kCheckpointOps;
    adapter->mac = MAC_Init(number, QevnetGetCallbacks(&adapter->state, *adapter));
    if (adapter->mac == nullptr || !PortFunction_Register(adapter.get(), kIdentity)) {
        return false;
    }
    adapter->mac->callbacks.dmaRequester = adapter->requester;
    QevnetInitState(&adapter->state, adapter.get(), adapter->mac.get());
    *device = adapter.release();
    Device_Register(*device);
    return true;
}

}  // namespace

ADAPTER_TYPE_FUNCTIONS(ethernet, qevnet, Qevnet_PowerOnAdapter, nullptr);
