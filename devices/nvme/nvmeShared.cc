// Completions and interrupts of an NVMe controller, which both of its halves cause.
#include "devices/nvme/nvmeShared.h"

#include <algorithm>
#include <atomic>

#include "devices/scsi/hbaHosted.h"
#include "lib/log/guestLog.h"

namespace {

// A queue asks while it holds entries that the guest has not consumed. The mask register has one
// bit per vector and does not count under MSI-X, whose table has its own mask bits.
bool AsksForInterrupt(const NVMEShared& shared, const NVMEQueueRecord& queue) {
    return queue.IsValid() && queue.tail != queue.head &&
           (queue.flags & NVMEQueueRecord::kInterrupts) != 0 &&
           (shared.intrType == NVME_MSIX ||
            (shared.registers.interruptMask >> queue.link & 1) == 0);
}

// A source that is still at 1 from the last message would show no change, so it drops to 0 first.
void Pulse(IntrSource* source) {
    IntrSource_Set(source, 0);
    IntrSource_Set(source, 1);
}

}  // namespace

void NVMEPostCompletion(NVMEShared* shared, uint16_t sqId, uint16_t commandId, NVMEStatus status,
                        uint32_t result) {
    const NVMEQueueRecord& submissions = shared->sQueues[sqId];
    NVMEQueueRecord& queue = shared->cQueues[submissions.link];
    // Either queue may have been deleted while the command ran.
    if (!queue.IsValid() || !submissions.IsValid()) {
        GUEST_LOG("NVME-SHARED: Completion for cmd id %u not posted: completion queue deleted.\n",
                  commandId);
        return;
    }
    // The status sits above the phase bit: 0x00B with phase 1 becomes 0x17.
    const NVMECompletion entry = {
        .result = result,
        .sqHead = submissions.head,
        .sqId = sqId,
        .commandId = commandId,
        .status = static_cast<uint16_t>(status << 1 | (queue.flags & NVMEQueueRecord::kPhase))};
    // The guest may be polling the phase tag, so its dword comes last.
    constexpr size_t kLast = offsetof(NVMECompletion, commandId);
    const uint64_t address = queue.base + queue.tail * sizeof entry;
    Hba_PhysMemWrite(address, &entry, kLast, shared->requester);
    std::atomic_thread_fence(std::memory_order_release);
    Hba_PhysMemWrite(address + kLast, &entry.commandId, sizeof entry - kLast, shared->requester);
    // No check for a full queue is made here: inFlight must have reserved the slot. The phase
    // flips at each wrap, so the guest can tell new entries from those of the previous lap.
    queue.tail = queue.After(queue.tail);
    if (queue.tail == 0) {
        queue.flags ^= NVMEQueueRecord::kPhase;
    }
}

void NVMESignalQueue(NVMEShared* shared, uint32_t cqId) {
    const NVMEQueueRecord& queue = shared->cQueues[cqId];
    if (!AsksForInterrupt(*shared, queue)) {
        return;
    }
    // The line is raised here but not lowered; that takes NVMEUpdateInterrupt.
    if (shared->intrType == NVME_INTX) {
        IntrSource_Set(&shared->interrupts[0], 1);
    } else {
        Pulse(&shared->interrupts[shared->intrType == NVME_MSIX ? queue.link : 0]);
    }
}

// Lowers the INTx line once no queue asks. MSI sends one message for all queues, and MSI-X
// nothing, as the mask does not affect it.
void NVMEUpdateInterrupt(NVMEShared* shared) {
    const bool asked = std::ranges::any_of(
        shared->cQueues, [=](const auto& queue) { return AsksForInterrupt(*shared, queue); });
    if (shared->intrType == NVME_INTX) {
        IntrSource_Set(&shared->interrupts[0], asked);
    } else if (shared->intrType == NVME_MSI && asked) {
        Pulse(&shared->interrupts[0]);
    }
}
