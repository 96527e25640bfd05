// The queues, and the two devices that are nothing but a queue: "AcpiNotify" with the default one,
// and "ACPIWake".
#include "devices/chipset/acpiNotify.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <vector>

#include "devices/chipset/acpiGpe.h"
#include "devices/chipset/extCfg.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"

namespace {

constexpr uint32_t kStatusSize = 4;  // the entry follows

struct AcpiNotifyEntry {
    uint64_t tag;
    std::vector<uint8_t> bytes;  // the client's id, then the payload
};

}  // namespace

struct AcpiNotifyClient {
    AcpiNotifyQueue* queue;
    uint32_t id;
    AcpiNotifyDoneFn done;
    void* data;
};

struct AcpiNotifyQueue {
    uint32_t event;
    uint32_t windowSize;
    ExtCfgRegionPtr region;
    std::deque<AcpiNotifyEntry> entries;
    std::vector<AcpiNotifyClient*> clients;  // newest first
};

namespace {

uint32_t AcpiNotifyQueue_Read(void* data, uint32_t offset, uint32_t length, void* buffer) {
    const auto& entries = static_cast<const AcpiNotifyQueue*>(data)->entries;
    if (offset < kStatusSize) {
        return ExtCfgDevice_ReadBytes({}, 0, std::min(length, kStatusSize - offset), buffer);
    }
    return ExtCfgDevice_ReadBytes(
        entries.empty() ? std::span<const uint8_t>() : entries.front().bytes, offset - kStatusSize,
        length, buffer);
}

uint32_t AcpiNotifyQueue_Complete(void* data, uint32_t offset, uint32_t length, void* buffer) {
    auto* const queue = static_cast<AcpiNotifyQueue*>(data);
    if (offset != 0 || length < kStatusSize) {
        return length;
    }
    uint32_t status;
    memcpy(&status, buffer, sizeof status);
    if (queue->entries.empty()) {
        static uint32_t logged;
        LogThrottled(&logged, "acpiNotifyQueue: Spurious ACPI event completion, data 0x%08X.\n",
                     status);
        return length;
    }
    const AcpiNotifyEntry entry = std::move(queue->entries.front());
    queue->entries.pop_front();
    if (queue->entries.empty()) {
        AcpiGPE_Deassert(queue->event);
    }
    uint32_t id;
    memcpy(&id, entry.bytes.data(), sizeof id);
    const auto client = std::ranges::find(queue->clients, id, &AcpiNotifyClient::id);
    if (client != queue->clients.end() && (*client)->done != nullptr) {
        (*client)->done((*client)->data, entry.tag, status);
    }
    return length;
}

bool CheckpointEntry(CheckpointState* state, const AcpiNotifyQueue& queue, int index,
                     uint32_t number, AcpiNotifyEntry* entry) {
    auto size = static_cast<uint32_t>(entry->bytes.size());
    if (!Checkpoint_Uint64(state, {"anq.entry.tag", index, number}, &entry->tag) ||
        !Checkpoint_Uint32(state, {"anq.entry.size", index, number}, &size) ||
        size < sizeof AcpiNotifyClient::id || size > queue.windowSize - kStatusSize) {
        return false;
    }
    entry->bytes.resize(size);
    return Checkpoint_Block(state, {"anq.entry.data", index, number}, entry->bytes.data(), size);
}

// ---- The devices -------------------------------------------------------------------------------

struct QueueDevice : Device {
    using Device::Device;

    AcpiNotifyQueuePtr queue;
    int checkpointIndex = 0;
    ExtCfgRegionPtr region;  // of the wake device
};

QueueDevice* DeviceOf(void* device) {
    return static_cast<QueueDevice*>(static_cast<Device*>(device));
}

void PowerOff(Device* device) {
    if (theCurrentVM->acpiNotifyQueue == DeviceOf(device)->queue.get()) {
        theCurrentVM->acpiNotifyQueue = nullptr;
    }
    Device_DefaultPowerOff(device);
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    const QueueDevice* const device = DeviceOf(data);
    return AcpiNotifyQueue_Checkpoint(state, device->queue.get(), device->checkpointIndex)
               ? CHECKPOINT_DONE
               : CHECKPOINT_FAILED;
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = [](Device* device) { AcpiNotifyQueue_Reset(DeviceOf(device)->queue.get()); },
};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

// Null without a queue.
QueueDevice* RegisterDevice(const char* name, AcpiNotifyQueuePtr queue, int checkpointIndex) {
    if (queue == nullptr) {
        return nullptr;
    }
    auto* const device = new QueueDevice(name, &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->queue = std::move(queue);
    device->checkpointIndex = checkpointIndex;
    Device_Register(device);
    return device;
}

bool PowerOnDefaultQueue() {
    constexpr uint32_t kEvent = 2;
    if (Chipset_GetVersion() == 0) {
        return true;
    }
    AcpiNotifyQueuePtr queue = AcpiNotifyQueue_Create("DefaultAcpiNotifyQueue", kEvent, 0x100, 256);
    theCurrentVM->acpiNotifyQueue = queue.get();
    return RegisterDevice("AcpiNotify", std::move(queue), 0) != nullptr;
}

// No device of this machine wakes the guest that way: the windows only read as zeros.
bool PowerOnWakeQueue() {
    constexpr uint32_t kEvent = 3;
    if (Chipset_GetVersion() == 0) {
        return true;
    }
    QueueDevice* const device = RegisterDevice(
        "ACPIWake", AcpiNotifyQueue_Create("ACPIWakeNotifyQueue", kEvent, 0x252, 46), 1);
    if (device == nullptr) {
        return false;
    }
    const auto readZeros = [](void*, uint32_t, uint32_t length, void* buffer) {
        return ExtCfgDevice_ReadBytes({}, 0, length, buffer);
    };
    device->region.reset(
        ExtCfgDevice_RegisterRegion("ACPIWake", 0x232, 32, readZeros, nullptr, nullptr));
    return true;
}

}  // namespace

POWERON_ROW(95, "AcpiNotifyQueue", PowerOnDefaultQueue, nullptr);
POWERON_ROW(99, "ACPIWake", PowerOnWakeQueue, nullptr);

AcpiNotifyQueuePtr AcpiNotifyQueue_Create(const std::string& name, uint32_t event, uint32_t offset,
                                          uint32_t size) {
    auto queue = std::make_unique<AcpiNotifyQueue>();
    queue->event = event;
    queue->windowSize = size;
    queue->region.reset(ExtCfgDevice_RegisterRegion(name, offset, size, AcpiNotifyQueue_Read,
                                                    AcpiNotifyQueue_Complete, queue.get()));
    if (queue->region == nullptr) {
        return nullptr;
    }
    AcpiGPE_RegisterEvent(event, AcpiGPEWake::No);
    return AcpiNotifyQueuePtr(queue.release());
}

void AcpiNotifyQueue_Destroy(AcpiNotifyQueue* queue) {
    AcpiGPE_UnregisterEvent(queue->event);
    delete queue;
}

void AcpiNotifyQueue_Reset(AcpiNotifyQueue* queue) {
    queue->entries.clear();
    AcpiGPE_Deassert(queue->event);
}

bool AcpiNotifyQueue_Checkpoint(CheckpointState* state, AcpiNotifyQueue* queue, int index) {
    uint32_t count = 0;
    if (Checkpoint_IsSaving()) {
        for (AcpiNotifyEntry& entry : queue->entries) {
            if (!CheckpointEntry(state, *queue, index, count++, &entry)) {
                return false;
            }
        }
        return Checkpoint_Uint32(state, {"anq.entry.count", index}, &count);
    }
    if (!Checkpoint_Uint32(state, {"anq.entry.count", index}, &count) &&
        !Checkpoint_IsGroupMissing(state)) {
        return false;
    }
    for (uint32_t number = 0; number < count; number++) {
        AcpiNotifyEntry entry = {};
        if (!CheckpointEntry(state, *queue, index, number, &entry)) {
            return false;
        }
        queue->entries.push_back(std::move(entry));
    }
    if (!queue->entries.empty()) {
        AcpiGPE_Assert(queue->event);
    }
    return true;
}

AcpiNotifyClientPtr AcpiNotifyQueue_AddClient(AcpiNotifyQueue* queue, uint32_t id,
                                              AcpiNotifyDoneFn done, void* data) {
    if (queue == nullptr && (queue = theCurrentVM->acpiNotifyQueue) == nullptr) {
        return nullptr;
    }
    AcpiNotifyClientPtr client(new AcpiNotifyClient{queue, id, done, data});
    queue->clients.insert(queue->clients.begin(), client.get());
    return client;
}

void AcpiNotifyClient_Remove(AcpiNotifyClient* client) {
    std::erase(client->queue->clients, client);
    delete client;
}

bool AcpiNotifyClient_IsHeard(const AcpiNotifyClient* client) {
    return (AcpiGPE_ReadEnable(0) >> client->queue->event & 1) != 0;
}

void AcpiNotifyClient_Post(AcpiNotifyClient* client, uint64_t tag,
                           std::span<const uint32_t> payload) {
    std::vector<uint8_t> bytes(sizeof client->id + payload.size_bytes());
    memcpy(bytes.data(), &client->id, sizeof client->id);
    if (!payload.empty()) {
        memcpy(&bytes[sizeof client->id], payload.data(), payload.size_bytes());
    }
    const RecLockScope scope(Device_GetDefaultLock());
    client->queue->entries.push_back({tag, std::move(bytes)});
    AcpiGPE_Assert(client->queue->event);
}
