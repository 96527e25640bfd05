// The registers of an LSI Logic adapter (devices/lsilogic/lsiShared.h).
#include <cstring>
#include <utility>

#include "devices/lsilogic/lsiShared.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/log/guestLog.h"
#include "monitor/devices/dwords.h"
#include "monitor/devices/halves.h"
#include "vmcore/monitorActionShared.h"

namespace {

constexpr uint32_t kPortOffsetMask = 0x7F;
constexpr uint32_t kNoReply = UINT32_MAX;
constexpr uint32_t kFrameSizeHint = 0x3;  // in the low bits of a request's address

// The diagnostic register takes writes after these have been written to the sequence register.
constexpr uint8_t kUnlockKeys[kLSIUnlockKeys] = {0x4, 0xB, 0x2, 0x7, 0xD};
constexpr uint32_t kDiagnosticReset = 0x04;
constexpr uint32_t kDiagnosticWasReset = 0x20;
constexpr uint32_t kDiagnosticUnlocked = 0x80;
constexpr uint32_t kDiagnosticStored = 0x13 | kDiagnosticWasReset;

// One adapter, locked, on one virtual CPU.
class Adapter {
  public:
    Adapter(MonitorVCPU* vcpu, LSILogicShared* shared)
        : vcpu_(vcpu), shared_(shared), scope_(&shared->lock) {
        shared->dirty = 1;
    }

    uint32_t Read(uint32_t offset);
    void Write(uint32_t offset, uint32_t value);
    void Ask(LSIRequest request);

  private:
    uint32_t ReadDoorbell();
    uint32_t TakeReply();
    void GiveFrame(uint32_t frame);
    void SendPendingReplies();
    void WriteKey(uint32_t value);
    void WriteDiagnostic(uint32_t value);

    MonitorVCPU* const vcpu_;
    LSILogicShared* const shared_;
    const MXRecLockScope scope_;
};

void Adapter::Ask(LSIRequest request) {
    request.adapterIndex = shared_->adapterIndex;
    *Monitor_NewArguments<LSIRequest>(vcpu_) = request;
    Monitor_Call(vcpu_, USERCALL_LSILOGIC);
}

uint32_t Adapter::ReadDoorbell() {
    const uint32_t value = shared_->doorbell;
    if (shared_->replyState != LSI_NO_REPLY) {
        Ask({.type = LSI_REQUEST_DOORBELL_READ});
        shared_->nextWordWaits = 1;
    }
    return value;
}

void Adapter::SendPendingReplies() {
    if (shared_->numPendingReplies != 0 && shared_->CanPostFrame()) {
        Ask({.type = LSI_REQUEST_SEND_PENDING});
    }
}

uint32_t Adapter::TakeReply() {
    const uint32_t reply =
        shared_->posted.count != 0 ? shared_->posted.Pop(shared_->postedReplies) : kNoReply;
    shared_->lastReply = reply;
    if (shared_->posted.count == 0) {
        shared_->interruptStatus &= ~kLSIReplyInterrupt;
        shared_->RecalcInterrupt();
    }
    SendPendingReplies();
    return reply;
}

void Adapter::GiveFrame(uint32_t frame) {
    if (shared_->free.IsFull()) {
        GUEST_LOG("LSI: Ignoring reply frame %#x: the queue is full.\n", frame);
        return;
    }
    shared_->free.Push(shared_->freeFrames, frame);
    SendPendingReplies();
}

void Adapter::WriteKey(uint32_t value) {
    uint8_t& right = shared_->writeSequence;
    const uint32_t key = value & 0xF;
    right = key == kUnlockKeys[right] ? right + 1 : key == kUnlockKeys[0];
    shared_->diagnostic &= ~kDiagnosticUnlocked;
    if (right == kLSIUnlockKeys) {
        right = 0;
        shared_->diagnostic |= kDiagnosticUnlocked;
    }
}

void Adapter::WriteDiagnostic(uint32_t value) {
    if ((shared_->diagnostic & kDiagnosticUnlocked) == 0) {
        return;
    }
    shared_->diagnostic = kDiagnosticUnlocked | (value & kDiagnosticStored);
    if ((value & kDiagnosticReset) != 0) {
        shared_->diagnostic = kDiagnosticWasReset;
        shared_->interruptMask = kLSIInterrupts;
        shared_->interruptStatus = 0;
        Ask({.type = LSI_REQUEST_RESET});
    }
}

uint32_t Adapter::Read(uint32_t offset) {
    switch (offset) {
        case LSI_DOORBELL:
            return ReadDoorbell();
        case LSI_DIAGNOSTIC:
            return shared_->diagnostic;
        case LSI_INTERRUPT_STATUS:
            return shared_->interruptStatus;
        case LSI_INTERRUPT_MASK:
            return shared_->interruptMask;
        case LSI_REPLY_QUEUE:
            return TakeReply();
        default:
            return 0;
    }
}

void Adapter::Write(uint32_t offset, uint32_t value) {
    switch (offset) {
        case LSI_DOORBELL:
            shared_->nextWordWaits = 0;
            return Ask({.type = LSI_REQUEST_DOORBELL_WRITE, .value = value});
        case LSI_WRITE_SEQUENCE:
            return WriteKey(value);
        case LSI_DIAGNOSTIC:
            return WriteDiagnostic(value);
        case LSI_INTERRUPT_STATUS:
            shared_->interruptStatus &= ~kLSIDoorbellInterrupt;
            shared_->RecalcInterrupt();
            if (std::exchange(shared_->nextWordWaits, 0) != 0) {
                shared_->interruptStatus |= kLSIDoorbellInterrupt;
            }
            return shared_->RecalcInterrupt();
        case LSI_INTERRUPT_MASK:
            shared_->interruptMask = value & kLSIInterrupts;
            return shared_->RecalcInterrupt();
        case LSI_REQUEST_QUEUE:
        case LSI_PRIORITY_QUEUE:
            shared_->lastRequest = value;
            if (shared_->state == kLSIStateOperational) {
                Ask({.type = LSI_REQUEST_MESSAGE,
                     .frame = uint64_t{shared_->framesHigh} << 32 | (value & ~kFrameSizeHint)});
            }
            return;
        case LSI_REPLY_QUEUE:
            return GiveFrame(value);
    }
}

// ---- The monitor's entries ---------------------------------------------------------------------

void AccessMemory(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    Adapter adapter(vcpu, SharedArea_FromRef<LSILogicShared>(access->regionValue));
    MonitorHalves_AccessDwords(
        access->offset, access->size, access->isWrite, &access->value,
        [&](uint32_t offset) { return adapter.Read(offset); },
        [&](uint32_t offset, uint32_t value, uint32_t) { adapter.Write(offset, value); });
}

void AccessPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    Adapter adapter(vcpu, static_cast<LSILogicShared*>(access->data));
    if (access->isWrite) {
        adapter.Write(access->port & kPortOffsetMask, access->value);
    } else {
        access->value = adapter.Read(access->port & kPortOffsetMask);
    }
}

void ReceiveMessage(MonitorVCPU* vcpu, std::string_view, const ChannelMsg& msg) {
    for (LSILogicShared& shared : *kSharedLSILogic.Get()) {
        if (shared.inUse != 0 && shared.channel == msg.channel &&
            msg.argument == kHBAHotPlugMessage) {
            HBAHotPlugMessage event;
            memcpy(&event, msg.payload, sizeof event);
            Adapter(vcpu, &shared)
                .Ask({.type = LSI_REQUEST_TARGET_CHANGE, .change = {event.target, event.kind}});
        }
    }
}

}  // namespace

MONITOR_MMIO_HANDLER("LSILogicMemoryMappedHandler", AccessMemory);
MONITOR_PORT_HANDLER("LSILogicCommonIOHandler", AccessPort);
MONITOR_CHANNEL_HANDLER("LSILogic", ReceiveMessage);
