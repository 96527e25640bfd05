// Queues of small messages from the platform's devices to the firmware's ACPI code.
//
// A queue asserts its general-purpose event while it holds entries, and shows the oldest one in a
// window of the extended configuration space:
//
//     offset  size
//     0       4     written: completes the entry, with this status
//     4       4     the id of the client that has posted it; 0 when the queue is empty
//     8             its payload, followed by zeros
//
// Queues and clients come and go on the main thread. The default device lock guards them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

struct AcpiNotifyClient;
struct AcpiNotifyQueue;
struct CheckpointState;

// The ids on the default queue.
enum AcpiNotifyClientId : uint32_t {
    ACPI_NOTIFY_MEMORY = 1,
    ACPI_NOTIFY_VCPU = 2,
    ACPI_NOTIFY_HOT_BUTTON = 3,
    ACPI_NOTIFY_GENERATION = 4,
};

// Drops the queue's entries. Its clients have gone before.
void AcpiNotifyQueue_Destroy(AcpiNotifyQueue* queue);
// Entries that the client has left are completed without it.
void AcpiNotifyClient_Remove(AcpiNotifyClient* client);

struct AcpiNotifyDeleter {
    void operator()(AcpiNotifyQueue* queue) const { AcpiNotifyQueue_Destroy(queue); }
    void operator()(AcpiNotifyClient* client) const { AcpiNotifyClient_Remove(client); }
};
using AcpiNotifyQueuePtr = std::unique_ptr<AcpiNotifyQueue, AcpiNotifyDeleter>;
using AcpiNotifyClientPtr = std::unique_ptr<AcpiNotifyClient, AcpiNotifyDeleter>;

// Null when the machine has no extended configuration space.
AcpiNotifyQueuePtr AcpiNotifyQueue_Create(const std::string& name, uint32_t event, uint32_t offset,
                                          uint32_t size);
void AcpiNotifyQueue_Reset(AcpiNotifyQueue* queue);  // drops the entries
// `index` tells the queue's items from those of others in the group.
[[nodiscard]] bool AcpiNotifyQueue_Checkpoint(CheckpointState* state, AcpiNotifyQueue* queue,
                                              int index);

// The guest has completed an entry. On its virtual CPU's thread, with the lock held.
using AcpiNotifyDoneFn = void (*)(void* data, uint64_t tag, uint32_t status);
// A null `queue` is the default one; the result is null when the machine has none. `done` may be
// null.
AcpiNotifyClientPtr AcpiNotifyQueue_AddClient(AcpiNotifyQueue* queue, uint32_t id,
                                              AcpiNotifyDoneFn done, void* data);

// Whether the guest has enabled the queue's event, as an operating system with ACPI does.
bool AcpiNotifyClient_IsHeard(const AcpiNotifyClient* client);

// `tag` is the client's own. The payload is copied. Takes the lock.
void AcpiNotifyClient_Post(AcpiNotifyClient* client, uint64_t tag,
                           std::span<const uint32_t> payload);
