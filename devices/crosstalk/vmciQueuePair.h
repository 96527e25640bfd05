// Two queues in guest memory, one for each direction, between the guest and a peer: this process,
// whose end is here, or another machine through the host's driver.
//
// The guest allocates both. Each has a header page and pages of data:
//
//     offset  size  field of the header
//     0       8     handle of the pair
//     8       8     producer tail: where this queue's producer writes next
//     16      8     consumer head: where it reads next in the other queue
//
// so each side writes its own header alone. A queue of S bytes holds at most S - 1.
//
// "Produce" and "consume" are the process's view: it produces into the guest's consume queue.
// Calls with the default device lock held, unless they say otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "devices/crosstalk/vmci.h"
#include "vmcore/memory/physMemHandle.h"

struct VMCIQueuePair {
    VMCIHandle handle = kVMCINoHandle;
    uint32_t peer = kVMCIHostContext;
    uint64_t guestProduceSize = 0;
    uint64_t guestConsumeSize = 0;
    uint64_t numProducePages = 0;  // of the guest's produce queue, with its header
    std::vector<uint64_t> pages;   // of both queues
    PhysMemHandle mapping = {};    // all of them, while the host's driver uses them
    bool isMapped = false;
    bool restored = false;  // the host's driver doesn't know it
    bool attached = false;  // to an end in this process
    bool detached = false;  // by the guest

    uint64_t ProduceSize() const { return guestConsumeSize; }
    uint64_t ConsumeSize() const { return guestProduceSize; }
};
using VMCIQueuePairRef = std::shared_ptr<VMCIQueuePair>;

// The process's end of a pair that the guest has made for this process. Null when there is none
// with that handle, and when somebody else in the process has it.
VMCIQueuePairRef VMCIQueuePair_Attach(VMCIHandle handle);
// Tells the guest that its peer is gone.
void VMCIQueuePair_Release(VMCIQueuePairRef pair);

// Bytes moved, as many as fit or are there, or an error: VMCI_ERROR_QUEUE_FULL or _EMPTY,
// VMCI_ERROR_INVALID_SIZE when the guest has broken the indexes, VMCI_ERROR_DETACHED.
int64_t VMCIQueuePair_Enqueue(VMCIQueuePair* pair, std::span<const uint8_t> data);
int64_t VMCIQueuePair_Dequeue(VMCIQueuePair* pair, std::span<uint8_t> buffer);
int64_t VMCIQueuePair_Peek(VMCIQueuePair* pair, std::span<uint8_t> buffer);

// Bytes, VMCI_ERROR_INVALID_SIZE, or 0 when the guest has detached.
int64_t VMCIQueuePair_ProduceFreeSpace(const VMCIQueuePair& pair);
int64_t VMCIQueuePair_ProduceBufReady(const VMCIQueuePair& pair);
int64_t VMCIQueuePair_ConsumeFreeSpace(const VMCIQueuePair& pair);
int64_t VMCIQueuePair_ConsumeBufReady(const VMCIQueuePair& pair);
[[nodiscard]] int32_t VMCIQueuePair_GetProduceIndexes(const VMCIQueuePair& pair, uint64_t* tail,
                                                      uint64_t* head);
[[nodiscard]] int32_t VMCIQueuePair_GetConsumeIndexes(const VMCIQueuePair& pair, uint64_t* tail,
                                                      uint64_t* head);
