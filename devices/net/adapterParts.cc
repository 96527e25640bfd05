// The parts that the network adapters have in common.
#include "devices/net/adapterParts.h"

#include <cstring>

#include "devices/net/zoradEthernet.h"
#include "lib/config/configDB.h"
#include "lib/misc/page.h"
#include "qev/checkpoint/migrate.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/ports/ioSpace.h"

MXUserRecLock* Adapter_CreateLock(SharedPerVM<AdapterLocks> shared, uint32_t firstRank,
                                  int number) {
    MXUserRecLock* const lock =
        MX_CreateBoundRecLock(&shared.Get()->locks[number], firstRank + number);
    PhysMem_RegisterDeviceLock(lock, true);
    return lock;
}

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
    if (on != MAC_IsConnected(mac)) {
        if (!on) {
            MAC_Disconnect(mac, MACDisconnectMode::Notify);
        }
        if (!on || MAC_Connect(mac, &device->clientString)) {
            changed(mac->callbacks.clientData);
        } else {
            // A restored adapter may still believe in its link.
            MAC_LinkStateChanged(mac);
            result = DEVICE_CONNECT_BLOCKED;
        }
    }
    QEVZoradClassEthernet_SetConnectionStatus(mac->index, on, result, false);
    return result;
}

bool Adapter_IsRestoringClone() {
    return Adapter_IsRestoring() && Migrate_GetMigrationType() == MIGRATION_INSTANT_CLONE;
}

void AdapterWindow::Place(uint32_t region, uint64_t firstPage, uint64_t numPages, uint64_t base) {
    const uint64_t last = base | (numPages * kPageSize - 1);
    if (numPages == 0 || last == UINT32_MAX || last == UINT64_MAX) {
        base = 0;
    }
    if (base == base_) {
        return;
    }
    Hide();
    if (base != 0) {
        base_ = base;
        mapping_ = PhysMem_MapRegionRange(region, base >> kPageShift, kPhysMemAllVCPUs, firstPage,
                                          numPages, PHYSMEM_PRIORITY_DEVICE);
    }
}

void AdapterWindow::Hide() {
    if (base_ != 0) {
        PhysMem_UnmapRegion(mapping_);
        base_ = 0;
    }
}

void AdapterPorts::Place(uint64_t base, std::span<const Range> ranges, AccessFn access, void* data,
                         MXUserRecLock* lock) {
    if (base == base_ && ranges.data() == ranges_.data() && ranges.size() == ranges_.size()) {
        return;
    }
    Remove();
    if (base == 0 || base > UINT16_MAX) {
        return;
    }
    base_ = static_cast<uint16_t>(base);
    ranges_ = ranges;
    access_ = access;
    data_ = data;
    if (owner_ == 0) {
        owner_ = IOSpace_NewOwnerId();
    }
    for (const Range& range : ranges_) {
        for (uint16_t i = 0; i < range.count; i++) {
            IOSpace_RegisterPort({.port = static_cast<uint16_t>(base_ + range.offset + i),
                                  .name = range.name,
                                  .owner = owner_,
                                  .flags = IOSPACE_NO_VM_LOCK,
                                  .lock = lock},
                                 Serve, this);
        }
    }
}

void AdapterPorts::Remove() {
    for (const Range& range : ranges_) {
        IOSpace_UnregisterPorts(base_ + range.offset, range.count, owner_);
    }
    base_ = 0;
    ranges_ = {};
}

uint32_t AdapterPorts::Serve(void* ports, uint16_t port, uint32_t, uint32_t size,
                             uint32_t direction, void* buffer) {
    const auto* const self = static_cast<AdapterPorts*>(ports);
    const bool isWrite = direction == IOSPACE_OUT;
    uint32_t value = isWrite ? 0 : UINT32_MAX;
    if (isWrite) {
        memcpy(&value, buffer, size);
    }
    self->access_(self->data_, port - self->base_, isWrite, size, &value);
    if (!isWrite) {
        memcpy(buffer, &value, size);
    }
    return 1;
}
