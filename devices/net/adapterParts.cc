// The parts that the network adapters have in common.
#include "devices/net/adapterParts.h"

#include <cstring>

#include "devices/net/zoradEthernet.h"
#include "lib/config/configDB.h"
#include "lib/misc/page.h"
#include "qev/checkpoint/migrate.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/ports/ioSpace.h"

// The number is both the index into the shared locks and the distance from the first rank, so it
// must be below kMACAdapters, and two adapters of a kind never share a rank.
MXUserRecLock* Adapter_CreateLock(SharedPerVM<AdapterLocks> shared, uint32_t firstRank,
                                  int number) {
    MXUserRecLock* const lock =
        MX_CreateBoundRecLock(&shared.Get()->locks[number], firstRank + number);
    PhysMem_RegisterDeviceLock(lock, true);
    return lock;
}

// Settings in front of the bad one have already been stored when this returns its name.
const char* Adapter_ReadClusterSettings(std::span<const AdapterClusterSetting> settings) {
    for (const AdapterClusterSetting& setting : settings) {
        const int32_t value = ConfigDB_GetInt32(setting.defaultValue, "vnet.%s", setting.name);
        if (value < 0) {
            return setting.name;
        }
        if (setting.value != nullptr) {
            *setting.value = value;
        }
    }
    return nullptr;
}

DeviceConnectResult Adapter_Connect(Device* device, MACAdapter* mac, bool on,
                                    void (*changed)(void* clientData)) {
    DeviceConnectResult result = DEVICE_CONNECT_DONE;
    // If the link is already as wanted, `changed` isn't called and the result is
    // DEVICE_CONNECT_DONE.
    if (on != MAC_IsConnected(mac)) {
        if (!on) {
            MAC_Disconnect(mac, MACDisconnectMode::Notify);
        }
        // MAC_Connect is tried only when connecting. Its failure leaves `changed` uncalled and
        // yields DEVICE_CONNECT_BLOCKED.
        if (!on || MAC_Connect(mac, &device->clientString)) {
            changed(mac->callbacks.clientData);
        } else {
            // A restored adapter may still believe in its link.
            MAC_LinkStateChanged(mac);
            result = DEVICE_CONNECT_BLOCKED;
        }
    }
    // Reported in every case, even if nothing has changed or the connection failed.
    QEVZoradClassEthernet_SetConnectionStatus(mac->index, on, result, false);
    return result;
}

bool Adapter_IsRestoringClone() {
    return Checkpoint_IsRestoring() && Migrate_GetMigrationType() == MIGRATION_INSTANT_CLONE;
}
