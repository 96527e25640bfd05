// The two roads of an LSI Logic adapter's replies: the doorbell with its handshake, and the queues.
#include <algorithm>

#include "devices/lsilogic/lsiInt.h"
#include "devices/scsi/hbaHosted.h"
#include "lib/log/guestLog.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/qev.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/time/vtDelay.h"

namespace {

enum DoorbellFunction : uint8_t {
    MESSAGE_UNIT_RESET = 0x40,
    IO_UNIT_RESET = 0x41,
    HANDSHAKE = 0x42,
    REPLY_FRAME_REMOVAL = 0x43,
    STORE_BYTE = 0x80,
    LOAD_WORD = 0x81,
};

constexpr uint32_t kReplyIsFrame = 0x80000000;
// Far more than a guest that keeps to its credits can cause.
constexpr size_t kMaxPendingReplies = 1024;

// ---- The handshake -----------------------------------------------------------------------------

void EndHandshake(LSIAdapter* adapter) {
    adapter->message.clear();
    adapter->replyWords.clear();
    adapter->expectedDwords = adapter->nextReplyWord = 0;
    adapter->shared->replyState = LSI_NO_REPLY;
}

void Reply(LSIAdapter* adapter, const void* data, size_t length) {
    EndHandshake(adapter);
    adapter->replyWords.resize(length / 2);
    memcpy(adapter->replyWords.data(), data, length);
    adapter->shared->replyState = LSI_REPLY_WORDS;
    LSILogicSetDoorbell(adapter, adapter->replyWords[adapter->nextReplyWord++], true);
}

void ProcessMessage(LSIAdapter* adapter) {
    MPIMessage request = {};
    if (adapter->message.size() > 1) {
        memcpy(&request, &adapter->message[1],
               std::min(sizeof request, (adapter->message.size() - 1) * sizeof(uint32_t)));
    }
    EndHandshake(adapter);
    if (const auto reply = LSILogicProcessHandshakeMessage(adapter, request)) {
        Reply(adapter, &*reply, reply->length * size_t{4});
    } else {
        LSILogicSetDoorbell(adapter, 0, true);
    }
}

void RemoveReplyFrames(LSIAdapter* adapter) {
    LSILogicShared* const shared = adapter->shared;
    std::vector<uint32_t> frames = {std::max(shared->free.count, 1u)};
    while (shared->free.count != 0) {
        frames.push_back(shared->free.Pop(shared->freeFrames));
    }
    frames.resize(frames[0] + 1, UINT32_MAX);
    shared->free = {};
    Reply(adapter, frames.data(), frames.size() * sizeof(uint32_t));
}

// ---- Resets ------------------------------------------------------------------------------------

int64_t DoorbellDelayUs() { return GuestOS_ConfigGetInt32("lsilogic.doorbellIntDelay"); }

void RaiseDelayedInterrupt(void* data, int) {
    auto* const adapter = static_cast<LSIAdapter*>(data);
    adapter->delayedInterruptVCPU = 0;
    adapter->shared->dirty = 1;
    LSILogicSetDoorbell(adapter, static_cast<uint16_t>(adapter->shared->doorbell), true);
}

// Some guests miss an interrupt that comes at once.
void ResetWithInterrupt(LSIAdapter* adapter) {
    LSILogicResetIOC(adapter);
    if (DoorbellDelayUs() == 0) {
        return LSILogicSetDoorbell(adapter, 0, true);
    }
    adapter->delayedInterruptVCPU = static_cast<uint8_t>(std::max(QEV_GetCurrentVCPU(), 0) + 1);
    adapter->delayedInterruptStart = VmTime_ReadVirtualTime();
    LSILogicScheduleDoorbellInterrupt(adapter);
}

// ---- The queues --------------------------------------------------------------------------------

void Post(LSILogicShared* shared, uint32_t value) {
    shared->posted.Push(shared->postedReplies, value);
    shared->interruptStatus |= kLSIReplyInterrupt;
    shared->RecalcInterrupt();
}

void PostFrame(LSILogicShared* shared, MPIMessage reply) {
    const uint32_t frame = shared->free.Pop(shared->freeFrames);
    const uint32_t length = reply.length * 4u;
    if (length > shared->replyFrameSize && reply.status == MPI_SUCCESS) {
        reply.status = MPI_INVALID_FIELD;
    }
    Hba_PhysMemWrite(uint64_t{shared->framesHigh} << 32 | frame, &reply,
                     std::min<uint32_t>(length, shared->replyFrameSize), shared->requester);
    Post(shared, frame >> 1 | kReplyIsFrame);
}

}  // namespace

void LSILogicSetDoorbell(LSIAdapter* adapter, uint16_t data, bool interrupt) {
    LSILogicShared* const shared = adapter->shared;
    const bool inUse = adapter->expectedDwords != 0 || !adapter->replyWords.empty();
    shared->doorbell = (inUse ? kLSIDoorbellInUse : 0) | shared->whoInit | shared->state | data;
    if (interrupt) {
        shared->interruptStatus |= kLSIDoorbellInterrupt;
        shared->RecalcInterrupt();
    }
}

void LSILogicWriteDoorbell(LSIAdapter* adapter, uint32_t value) {
    if (adapter->shared->replyState != LSI_NO_REPLY) {
        EndHandshake(adapter);
    }
    if (adapter->expectedDwords != 0) {
        adapter->message.push_back(value);
        if (adapter->message.size() == adapter->expectedDwords) {
            ProcessMessage(adapter);
        }
        return;
    }
    const auto index = static_cast<uint8_t>(value);
    switch (value >> 24) {
        case HANDSHAKE:
            adapter->expectedDwords = (value >> 16 & 0xFF) + 1;
            adapter->message = {value};
            if (adapter->expectedDwords == 1) {
                adapter->shared->replyState = LSI_EMPTY_MESSAGE;
            }
            return LSILogicSetDoorbell(adapter, 0, true);
        case REPLY_FRAME_REMOVAL:
            return RemoveReplyFrames(adapter);
        case MESSAGE_UNIT_RESET:
        case IO_UNIT_RESET:
            return ResetWithInterrupt(adapter);
        case STORE_BYTE:
            adapter->opStatus[index] = static_cast<uint8_t>(value >> 8);
            return;
        case LOAD_WORD: {
            const uint8_t word[] = {adapter->opStatus[index],
                                    adapter->opStatus[(index + 1) & 0xFF]};
            return Reply(adapter, word, sizeof word);
        }
        default:
            GUEST_LOG("LSI: ProcessSDRMessage: Unhandled Doorbell Message 0x%x\n", value >> 24);
            return LSILogicSetDoorbell(adapter, 0, true);
    }
}

void LSILogicReadDoorbell(LSIAdapter* adapter) {
    if (adapter->shared->replyState == LSI_EMPTY_MESSAGE) {
        ProcessMessage(adapter);
    } else if (adapter->nextReplyWord < adapter->replyWords.size()) {
        LSILogicSetDoorbell(adapter, adapter->replyWords[adapter->nextReplyWord++], true);
    } else {
        EndHandshake(adapter);
        LSILogicSetDoorbell(adapter, 0, true);
    }
}

void LSILogicResetIOC(LSIAdapter* adapter) {
    LSILogicShared* const shared = adapter->shared;
    // No request is taken while the flush has given the lock up.
    shared->state = kLSIStateReady;
    adapter->resetDepth++;
    SCSI_ResetBus(adapter->bus);
    adapter->resetDepth--;

    LSILogicUnscheduleDoorbellInterrupt(adapter);
    adapter->delayedInterruptVCPU = 0;
    LSILogicUnscheduleEvents(adapter);
    adapter->events.clear();
    shared->eventState = 0;
    EndHandshake(adapter);
    LSILogicSetDoorbell(adapter, 0, false);

    adapter->pendingReplies.clear();
    shared->numPendingReplies = 0;
    shared->free = shared->posted = {};
    std::ranges::fill(shared->freeFrames, 0);
    std::ranges::fill(shared->postedReplies, 0);
    shared->interruptStatus &= ~kLSIReplyInterrupt;
    shared->RecalcInterrupt();
}

void LSILogicScheduleDoorbellInterrupt(LSIAdapter* adapter) {
    if (adapter->delayedInterruptVCPU == 0) {
        return;
    }
    LSILogicUnscheduleDoorbellInterrupt(adapter);
    const int64_t waitedUs = VmTime_ReadVirtualTime() - adapter->delayedInterruptStart;
    VTDelay_Add(
        RaiseDelayedInterrupt, adapter,
        static_cast<uint32_t>(std::clamp<int64_t>(DoorbellDelayUs() - waitedUs, 0, INT32_MAX)),
        adapter->delayedInterruptVCPU - 1, adapter->lock, VTDelayNotify::No);
}

void LSILogicUnscheduleDoorbellInterrupt(LSIAdapter* adapter) {
    if (adapter->delayedInterruptVCPU != 0) {
        VTDelay_Remove(RaiseDelayedInterrupt, adapter, adapter->delayedInterruptVCPU - 1);
    }
}

bool LSILogicPostContext(LSIAdapter* adapter, uint32_t context) {
    if (adapter->shared->posted.IsFull()) {
        return false;
    }
    Post(adapter->shared, context);
    return true;
}

void LSILogicSendReply(LSIAdapter* adapter, const MPIMessage& reply, uint64_t requestFrame) {
    if (adapter->pendingReplies.size() >= kMaxPendingReplies) {
        GUEST_LOG("LSI: Dropping a reply: the guest doesn't take them.\n");
        return;
    }
    adapter->pendingReplies.push_back({reply, requestFrame});
    LSILogicSendPendingReplies(adapter);
}

void LSILogicSendPendingReplies(LSIAdapter* adapter) {
    while (!adapter->pendingReplies.empty() && adapter->shared->CanPostFrame()) {
        PostFrame(adapter->shared, adapter->pendingReplies.front().reply);
        adapter->pendingReplies.pop_front();
    }
    adapter->shared->numPendingReplies = static_cast<uint32_t>(adapter->pendingReplies.size());
}
