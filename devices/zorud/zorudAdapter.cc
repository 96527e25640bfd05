// The paravirtual RDMA adapter as a device of the machine, for a product that has a host for it
// (ZORUDHost). Its settings, besides those of the MAC layer:
//
//     zorud.port     0: the host's TCP port for other machines of the group; 0 takes any
//     zorud.rocev2   whether GIDs are routable, and
//     zorud.mrExt    whether machines are told of extended regions: by hardware version
#include "devices/zorud/zorudInt.h"
#include "lib/config/configDB.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kVersion = 18;
// The tables of objects are powers of two.
constexpr ZORUDDeviceCaps kCaps = {.maxMRSize = uint64_t{1} << 40,
                                   .maxQPs = 1 << 12,
                                   .maxCQs = 1 << 12,
                                   .maxCQEs = 1 << 16,
                                   .maxMRs = 1 << 16,
                                   .maxPDs = 1 << 10,
                                   .maxReads = 16,
                                   .maxUserContexts = 1 << 8,  // each has a page of doorbells
                                   .pkeyTableLength = 1,
                                   .numPorts = 1};
constexpr uint32_t kActiveMTU = 4096;
constexpr uint32_t kMaxFrames = 256;  // received in one go

ZORUDDevice* AdapterOf(void* device) {
    return static_cast<ZORUDDevice*>(static_cast<Device*>(device));
}

// A hook takes the discovery frames. The guest's other traffic goes through its Ethernet adapters.
void ReceiveFrames(void* device) {
    MACAdapter* const ethernet = AdapterOf(device)->ethernet.get();
    uint8_t frame[kMACBufferSize];
    for (uint32_t i = 0; i < kMaxFrames && MAC_HasFramesToReceive(ethernet); i++) {
        MAC_Receive(ethernet, MACSGList(frame));
    }
}

void CableChanged(void* device) {
    MACAdapter* const ethernet = AdapterOf(device)->ethernet.get();
    if (MAC_IsConnected(ethernet)) {
        MAC_SetIFFlags(ethernet, MAC_IF_UP | MAC_IF_BROADCAST);
        MAC_SetAddress(ethernet, ethernet->configuredAddress);
    }
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = [](CheckpointState* state, void* device) -> int32_t {
        return ZORUD_Checkpoint(state, AdapterOf(device)) ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
    },
    .sync = [](CheckpointState*, void* device) -> int32_t {
        const CheckpointMode mode = Checkpoint_GetMode();
        MAC_CheckpointNotify(AdapterOf(device)->ethernet.get(), mode);
        return ZORUD_CheckpointMode(AdapterOf(device), mode) ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
    },
};

constexpr DeviceOps kDeviceOps = {
    .powerOff =
        [](Device* device) {
            Device_Lock(device);
            ZORUD_Reset(AdapterOf(device));
            ZORUD_PCIDestroy(AdapterOf(device));
            AdapterOf(device)->ethernet.reset();
            Device_Unlock(device);
            Device_DefaultPowerOff(device);
        },
    .reset = [](Device* device) { ZORUD_Reset(AdapterOf(device)); },
    .connect =
        [](Device* device, bool on) {
            return Adapter_Connect(device, AdapterOf(device)->ethernet.get(), on, CableChanged);
        },
};

}  // namespace

bool ZORUD_Create(int number, ZORUDHost* host, Device** device) {
    ZORUDDeviceCaps caps = kCaps;
    caps.gidTypes =
        HWVersionQEV_ConfigGetBool("zorud.rocev2") ? ZORUD_GID_ROUTABLE : ZORUD_GID_LOCAL;
    auto* const shared = SharedArea_GetPerVM<ZORUDSharedState>("zorudUMShared");
    shared->activeMTU = kActiveMTU;
    auto adapter = std::make_unique<ZORUDDevice>("Ethernet" + std::to_string(number), kVersion,
                                                 caps, shared, host);
    adapter->ops = &kDeviceOps;
    adapter->checkpointOps = &kCheckpointOps;
    adapter->lock = Device_GetDefaultLock();
    adapter->port = static_cast<uint16_t>(ConfigDB_GetInt32(0, "zorud.port"));
    adapter->ethernet = MAC_Init(number, {.receiveReady = ReceiveFrames,
                                          .clientData = static_cast<Device*>(adapter.get()),
                                          .lock = adapter->lock});
    if (adapter->ethernet == nullptr || !ZORUD_PCIInit(adapter.get())) {
        return false;
    }
    adapter->mac = adapter->ethernet->configuredAddress;
    adapter->ethernet->callbacks.dmaRequester = adapter->requester;
    *device = adapter.release();
    Device_Register(*device);
    return true;
}
