// The life of an e1000 adapter: creation, its cable, pauses for checkpoints, and power-off.
//
// Settings, besides those of the MAC layer and of clustering:
//
//     ethernetN.wakeOnPcktRcv   TRUE: the adapter has auxiliary power and can wake the machine
//     ethernetN.opromsize       bytes of its flash; 0: none
//     ethernetN.flashWriteable  FALSE
//     ethernetN.interruptDelay, ethernetN.delayedInterruptThreshold    see E1000WriteIMS
//     e1000.msiDisable          TRUE: the 82545EM offers no MSI
//     e1000.saveNeeded          TRUE: an adapter that hasn't changed needn't be saved again
#include <algorithm>
#include <memory>

#include "devices/e1000/e1000Int.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/config/guestOSSettings.h"

namespace {

constexpr uint32_t kFirstLockRank = 601;
constexpr int32_t kDefaultROMSizes[] = {0x10000, 0x20000};  // by model

constexpr SharedPerVM<AdapterLocks> kSharedLocks{"e1000Lock"};

// The void pointer stands for a Device*, so it has to go back through that type; a direct cast
// would be wrong if the Device part didn't sit at the adapter's start.
E1000Adapter* AdapterOf(void* device) {
    return static_cast<E1000Adapter*>(static_cast<Device*>(device));
}

// ---- The cable ---------------------------------------------------------------------------------

void LinkChanged(void* data) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    E1000PhyUpdateStatus(adapter);
    E1000UpdateStatus(adapter);
    // Last, so that a driver answering the interrupt finds the PHY and the status register already
    // up to date.
    E1000RaiseIntr(adapter, E1000_ICR_LSC);
}

// Leaves the cluster and joins again under the new connection. E1000UpdateRxFilter has to run
// before E1000TxRing, because it recomputes txQueues, which depends on whether the MAC is
// connected.
void CableChanged(void* data) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    E1000ClusterLeave(adapter);
    E1000ClusterJoin(adapter);
    E1000UpdateRxFilter(adapter);
    E1000TxRing(adapter);  // a driver whose frames wait for the cable may not write TDT again
    E1000SignalWake(adapter);
}

DeviceConnectResult ConnectFunction(Device* device, bool on) {
    // A changed connection has to be in the next checkpoint, see E1000SaveNeeded.
    AdapterOf(device)->changed = true;
    return Adapter_Connect(device, AdapterOf(device)->mac.get(), on, CableChanged);
}

// ---- Checkpoints -------------------------------------------------------------------------------

int32_t E1000CheckpointSync(CheckpointState*, void* device) {
    E1000Adapter* const adapter = AdapterOf(device);
    const CheckpointMode mode = Checkpoint_GetMode();
    MAC_CheckpointNotify(adapter->mac.get(), mode);
    // Clustering, the watch on a full ring and delayed interrupts stop before the state is saved;
    // clustering and delayed interrupts come back after a restore or when the machine continues.
    // Other modes only notify the MAC layer.
    if (mode == CHECKPOINT_MODE_STUNNING) {
        // No checkpoint remembers kicks.
        if (adapter->cluster.waitingKicks != 0) {
            E1000TxRing(adapter);
        }
        E1000ClusterLeave(adapter);
        E1000StopRingFullWatch(adapter);
        E1000StopDelayedIntr(adapter);
    } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        E1000ClusterJoin(adapter);
        E1000ResumeDelayedIntr(adapter);
    }
    return CHECKPOINT_DONE;
}

bool E1000SaveNeeded(void* device) { return AdapterOf(device)->changed; }

// For e1000.saveNeeded FALSE: without the saveNeeded callback, the changed flag has no say.
constexpr CheckpointGroupOps kAlwaysSavedOps = {
    .checkpoint = E1000Checkpoint,
    .sync = E1000CheckpointSync,
};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = E1000Checkpoint,
    .sync = E1000CheckpointSync,
    .saveNeeded = E1000SaveNeeded,
};

// ---- Creation and power-off --------------------------------------------------------------------

// The lock itself lives on with guest memory, which has it registered.
void E1000PowerOff(Device* device) {
    // The teardown runs under the lock and in order: first the PCI side goes, then delayed work
    // and clustering, and only then mac, which those may still use. Device_DefaultPowerOff gets
    // the adapter last, with the lock released, and nothing here touches the adapter afterwards.
    E1000Adapter* const adapter = AdapterOf(device);
    Device_Lock(adapter);
    E1000UnregisterPCI(adapter);
    E1000StopDelayedIntr(adapter);
    E1000StopRingFullWatch(adapter);
    E1000ClusterLeave(adapter);
    adapter->mac.reset();
    Device_Unlock(adapter);
    Device_DefaultPowerOff(adapter);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = E1000PowerOff,
    .reset = [](Device* device) { E1000Reset(AdapterOf(device)); },
    .connect = ConnectFunction,
};

// Runs before the adapter exists, and so before its MAC address is known; InitFunction adds that
// with E1000EepromSetMac. The three ids are looked up for both models, though they matter to the
// 82574 alone.
E1000Eeprom CreateEeprom(E1000Model model, int number, bool wakeOnPacket) {
    const auto id = [](const char* key) {
        return static_cast<uint16_t>(GuestOS_ConfigGetInt32(key));
    };
    const E1000EepromSettings settings = {
        .wakeOnPacket = wakeOnPacket,
        .optionROMSize = static_cast<uint32_t>(ConfigDB_GetInt32(
            kDefaultROMSizes[static_cast<int>(model)], "ethernet%d.opromsize", number)),
        .msiDisabled = ConfigDB_GetBool(true, "e1000.msiDisable"),
        .deviceId = id("e1000e.pci.deviceID"),
        .subsystemVendorId = id("e1000e.pci.subVendorID"),
        .subsystemId = id("e1000e.pci.subDeviceID"),
    };
    return model == E1000Model::E1000 ? E1000EepromCreate(settings) : E1000eEepromCreate(settings);
}

// The adapter's own setting, or else the one for its guest.
uint32_t GetInterruptSetting(int number, const char* key) {
    // -1 marks a setting that is absent, so a configured -1 also falls back to the guest's. Other
    // negative numbers, from either source, end as 0: -5 becomes 0.
    const int32_t value = ConfigDB_GetInt32(-1, "ethernet%d.%s", number, key);
    return std::max(value != -1 ? value : GuestOS_ConfigGetInt32(std::string("e1000.") + key), 0);
}

// MAC_Init comes first because it supplies the configured address that goes into the EEPROM. When
// this returns false, E1000Create destroys the half-built adapter, so no step here undoes the
// earlier ones.
bool InitFunction(E1000Adapter* adapter) {
    const int number = adapter->number;
    adapter->mac = MAC_Init(
        number, {.receiveReady = E1000_Rx,
                 .linkChanged = LinkChanged,
                 .clientData = adapter,
                 .lock = adapter->lock,
                 .kind = adapter->IsExpress() ? MACAdapterKind::E1000e : MACAdapterKind::E1000});
    if (adapter->mac == nullptr) {
        Log("E1000: Failed to init MAC backend\n");
        return false;
    }
    adapter->ignoreBusMasterDisable = GuestOS_ConfigGetBool("e1000.ignoreBusMasterDisable");
    adapter->useGlobalLink = adapter->IsExpress() || GuestOS_ConfigGetBool("e1000.useGlobalLink");
    adapter->delayedIntr.delayUs = GetInterruptSetting(number, "interruptDelay");
    adapter->delayedIntr.threshold = GetInterruptSetting(number, "delayedInterruptThreshold");
    // Has to precede E1000CreateFlash, which copies the 82574's words into its flash; the other
    // way round the flash would lack the address and the checksum that covers it.
    E1000EepromSetMac(&adapter->eeprom, adapter->mac->configuredAddress);
    E1000CreateFlash(adapter, ConfigDB_GetBool(false, "ethernet%d.flashWriteable", number));
    E1000InitConfigSpace(adapter);
    E1000InitRegisters(adapter);
    E1000PhyReset(adapter);
    E1000Reset(adapter);
    return E1000CreateRegion(adapter);
}

// The unique_ptr owns the adapter until both initialization and PCI registration have succeeded;
// only then does *device receive it. On failure *device isn't written and the adapter is freed on
// return.
template <E1000Model model>
bool E1000Create(const std::string& name, int number, Device** device) {
    const bool wakeOnPacket = ConfigDB_GetBool(true, "%s.wakeOnPcktRcv", name.c_str());
    auto adapter = std::make_unique<E1000Adapter>(number, CreateEeprom(model, number, wakeOnPacket),
                                                  &kDeviceOps);
    // One setting decides both, and it has gone into the EEPROM image too, so that the three
    // agree.
    adapter->wakeOnPacket = adapter->auxPower = wakeOnPacket;
    // Has to precede InitFunction, which hands this lock to the MAC layer.
    adapter->lock = Adapter_CreateLock(kSharedLocks, kFirstLockRank, number);
    adapter->checkpointOps =
        ConfigDB_GetBool(true, "e1000.saveNeeded") ? &kCheckpointOps : &kAlwaysSavedOps;
    if (!InitFunction(adapter.get())) {
        Log("E1000: Failed to init function %u.\n", 0);
    } else if (!E1000RegisterPCI(adapter.get())) {
        Log("E1000: unable to start %s Ethernet adapter's PCI.\n",
            model == E1000Model::E1000e ? "e1000e" : "e1000");
    } else {
        *device = adapter.release();
        Device_Register(*device);
        return true;
    }
    Log("E1000: failed to init device %d.\n", number);
    return false;
}

// One function per model, since the rows below name a creation function and have no argument for
// the model.
constexpr auto kCreate82545 = E1000Create<E1000Model::E1000>;
constexpr auto kCreate82574 = E1000Create<E1000Model::E1000e>;

}  // namespace

POWERON_ROW(88, "E1000", E1000ClusterSetup, nullptr);
ADAPTER_TYPE_FUNCTIONS(ethernet, e1000, kCreate82545, nullptr);
ADAPTER_TYPE_FUNCTIONS(ethernet, e1000e, kCreate82574, nullptr);
