// The life of a vlance adapter, and its two personalities.
//
// A driver that knows the paravirtual interface turns the adapter into a qevnet adapter through the
// morph port. The PCI function, the MAC adapter and the lock stay; the registers of the personality
// that isn't shown keep their values, stopped.
#include <algorithm>
#include <cstring>
#include <memory>

#include "devices/vlance/vlanceInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

constexpr SharedPerVM<AdapterLocks> kSharedLocks{"vlanceLock"};
constexpr uint32_t kFirstLockRank = 301;
constexpr PortFunctionIdentity kIdentity = {0x1022, 0x2000, "nbios", "vlance.noOprom"};

constexpr uint32_t kIOSize = 32;
constexpr uint32_t kMorphableIOSize = 128;

// The morph port comes last, so that an adapter without it leaves it out.
constexpr PCIPorts::Range kMorphPort = {kLanceMorphPort, "Lance Morph"};
constexpr std::array<PCIPorts::Range, 6> LancePorts(uint16_t width) {
    const auto port = [width](LancePort index) {
        return static_cast<uint16_t>(kLanceRDPPort + index * width);
    };
    return {{{0, "Lance MAC address PROM", kLanceAPROMSize},
             {port(LANCE_RDP), "Lance RDP"},
             {port(LANCE_RAP), "Lance RAP"},
             {port(LANCE_RESET), "Lance reset"},
             {port(LANCE_BDP), "Lance BCR"},
             kMorphPort}};
}
constexpr auto kWordPorts = LancePorts(sizeof(uint16_t));
constexpr auto kDwordPorts = LancePorts(sizeof(uint32_t));
constexpr auto kQevnetPorts = [] {
    constexpr auto kOwn = Qevnet_Ports(kLanceQevnetPorts);
    std::array<PCIPorts::Range, kOwn.size() + 1> ports;
    *std::ranges::copy(kOwn, ports.begin()).out = kMorphPort;
    return ports;
}();

// Every demand is served at once, so these have no effect.
constexpr AdapterClusterSetting kSettings[] = {
    {"sendThreshold", 80},       {"sendClusterSize", 2}, {"maxSendClusterSize", 32},
    {"recalcIntervalUS", 20000}, {"recvThreshold", 40},  {"recvClusterSize", 2},
    {"maxRecvClusterSize", 32},  {"pollInterval", 1000},
};

VLanceAdapter* AdapterOf(void* device) {
    return static_cast<VLanceAdapter*>(static_cast<Device*>(device));
}

// ---- Personalities -----------------------------------------------------------------------------

bool MayBecomeQevnet(int number) {
    if (ConfigDB_GetBool(false, "vnet.disableVlanceMorphToQevnet") ||
        ConfigDB_GetBool(false, "ethernet%d.disableMorphToQevnet", number)) {
        static uint32_t complaints = 0;
        LogThrottled(&complaints, "Ethernet%d: Attempt to convert vlance to qevnet was denied\n",
                     number);
        return false;
    }
    return true;
}

// The back-end stays attached: on the NAT network, a new one would have forgotten the connections.
void VLanceMorph(VLanceAdapter* adapter, uint32_t tag) {
    if (tag == adapter->chip ||
        (tag != VLANCE_CHIP_VLANCE &&
         (tag != VLANCE_CHIP_QEVNET || !MayBecomeQevnet(adapter->number)))) {
        return;
    }
    QevnetState& qevnet = adapter->qevnet;
    adapter->StopDMA();
    adapter->chip = static_cast<uint16_t>(tag);
    MAC_SetCallbacks(adapter->mac.get(), VLanceGetCallbacks(adapter));
    if (adapter->IsQevnet()) {
        qevnet.address = VLanceGetAddress(*adapter);
        memcpy(qevnet.multicastHash.data(), &adapter->csr[CSR_LADRF], sizeof qevnet.multicastHash);
        QevnetBindBackend(&qevnet);
    } else {
        VLanceSetAddress(adapter, qevnet.address);
        memcpy(&adapter->csr[CSR_LADRF], qevnet.multicastHash.data(), sizeof qevnet.multicastHash);
        VLanceBindBackend(adapter);
        VLanceLinkStateChanged(adapter);
    }
    adapter->PlacePorts();
}

void AccessPort(void* data, uint32_t offset, bool isWrite, uint32_t size, uint32_t* value) {
    auto* const adapter = static_cast<VLanceAdapter*>(data);
    if (offset < kLanceMorphPort) {
        VLanceAccessPort(adapter, offset, isWrite, size, value);
    } else if (offset > kLanceMorphPort) {
        QevnetAccessPort(&adapter->qevnet, offset - kLanceQevnetPorts, isWrite, size, value);
    } else if (isWrite) {
        VLanceMorph(adapter, *value);
    } else {
        *value = adapter->chip;
    }
}

// ---- Life cycle --------------------------------------------------------------------------------

int32_t VLanceCheckpointSync(CheckpointState*, void* device) {
    VLanceAdapter* const adapter = AdapterOf(device);
    const CheckpointMode mode = Checkpoint_GetMode();
    if (adapter->IsQevnet()) {
        QevnetCheckpointSync(&adapter->qevnet);
        return CHECKPOINT_DONE;
    }
    MAC_CheckpointNotify(adapter->mac.get(), mode);
    if (mode == CHECKPOINT_MODE_STUNNING) {
        VLanceStopPolling(adapter);
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        VLanceBindBackend(adapter);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = VLanceCheckpoint,
    .sync = VLanceCheckpointSync,
};

DeviceConnectResult VLanceConnect(Device* device, bool on) {
    VLanceAdapter* const adapter = AdapterOf(device);
    return Adapter_Connect(device, adapter->mac.get(), on,
                           adapter->IsQevnet() ? QevnetBindBackend : VLanceBindBackend);
}

void Reset(Device* device) {
    VLanceAdapter* const adapter = AdapterOf(device);
    QevnetPowerOffState(&adapter->qevnet);
    adapter->ResetByCommand();
    VLanceHardReset(adapter);
    adapter->PlacePorts();
}

void VLance_PowerOff(Device* device) {
    VLanceAdapter* const adapter = AdapterOf(device);
    Device_Lock(adapter);
    QevnetPowerOffState(&adapter->qevnet);
    Intr_Lower(adapter->line, &adapter->lineLevel);
    PortFunction_Unregister(adapter);
    adapter->mac.reset();
    Device_Unlock(adapter);
    Device_DefaultPowerOff(adapter);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = VLance_PowerOff,
    .reset = Reset,
    .connect = VLanceConnect,
};

bool VLance_PowerOnAdapter(const std::string&, int number, Device** device) {
    auto adapter = std::make_unique<VLanceAdapter>(number, &kDeviceOps);
    adapter->lock = Adapter_CreateLock(kSharedLocks, kFirstLockRank, number);
    adapter->checkpointOps = &kCheckpointOps;
    adapter->morphCapable = HWVersionQEV_ConfigGetBool("vlance.morphCapable");
    adapter->mac = MAC_Init(number, VLanceGetCallbacks(adapter.get()));
    if (adapter->mac == nullptr || !PortFunction_Register(adapter.get(), kIdentity)) {
        return false;
    }
    adapter->mac->callbacks.dmaRequester = adapter->requester;
    VLanceHardReset(adapter.get());
    QevnetInitState(&adapter->qevnet, adapter.get(), adapter->mac.get());
    *device = adapter.release();
    Device_Register(*device);
    return true;
}

bool VLance_PowerOn() {
    if (const char* const bad = Adapter_ReadClusterSettings(kSettings)) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.vlance.invalidVnetParameter)Failed to power on due to invalid "
            "VNET %1$s parameter value.\n",
            bad);
        return false;
    }
    return true;
}

}  // namespace

uint32_t VLanceAdapter::IOSize() const { return morphCapable ? kMorphableIOSize : kIOSize; }

void VLanceAdapter::PlacePorts() {
    std::span<const PCIPorts::Range> ranges = ioWidth == 2 ? kWordPorts : kDwordPorts;
    if (IsQevnet()) {
        ranges = kQevnetPorts;
        if (ports.Base() != 0 && ports.Base() != IOBase()) {
            QevnetDisable(&qevnet);
        }
    }
    ports.Place(IOBase(), ranges.first(ranges.size() - !morphCapable), AccessPort, this, lock);
}

void VLanceAdapter::StopDMA() {
    if (IsQevnet()) {
        QevnetDisable(&qevnet);
    } else {
        VLanceStop(this);
    }
}

void VLanceAdapter::ResetByCommand() { VLanceMorph(this, VLANCE_CHIP_VLANCE); }

MACCallbacks VLanceGetCallbacks(VLanceAdapter* adapter) {
    if (adapter->IsQevnet()) {
        return QevnetGetCallbacks(&adapter->qevnet, *adapter);
    }
    return {.receiveReady = VLanceRxReady,
            .poll = VLanceTransmit,
            .linkChanged = VLanceLinkStateChanged,
            .clientData = adapter,
            .lock = adapter->lock,
            .dmaRequester = adapter->requester,
            .kind = MACAdapterKind::VLance};
}

// Each adapter is powered off as a device of its own.
static void VLancePowerOffModule(Device*) {}

POWERON_ROW(86, "VLance", VLance_PowerOn, VLancePowerOffModule);
ADAPTER_TYPE_FUNCTIONS(ethernet, vlance, VLance_PowerOnAdapter, nullptr);
