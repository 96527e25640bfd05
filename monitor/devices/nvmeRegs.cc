// The registers and doorbells of an NVMe controller (devices/nvme/nvmeShared.h).
//
// The process may give the controller's lock up during any request, so nothing that was read of a
// queue before one is used after it.
#include <algorithm>
#include <cstring>

#include "devices/nvme/nvmeShared.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/log/guestLog.h"
#include "lib/misc/page.h"
#include "monitor/devices/dwords.h"
#include "monitor/devices/halves.h"
#include "vmcore/monitorActionShared.h"

namespace {

// Byte offsets into the register region. The names ending in _HIGH are the upper dwords of 64-bit
// registers, since Read and Write handle one dword at a time.
enum Register : uint32_t {
    CAP = 0x00,
    CAP_HIGH = 0x04,
    VS = 0x08,
    INTMS = 0x0C,
    INTMC = 0x10,
    CC = 0x14,
    CSTS = 0x1C,
    AQA = 0x24,
    ASQ = 0x28,
    ASQ_HIGH = 0x2C,
    ACQ = 0x30,
    ACQ_HIGH = 0x34,
};

// Ready within 15 s, contiguous queues only; the NVM command set and pages of 4 KB.
constexpr uint32_t kCapabilities = 30u << 24 | 1u << 16 | (kNVMEMaxQueueEntries - 1);
// Bit 37 of the whole 64-bit register, which announces the NVM command set.
constexpr uint32_t kCapabilitiesHigh = 1u << 5;
// Later versions oblige a controller to list its namespaces.
constexpr uint32_t kVersion = 0x00010000;

constexpr uint32_t kEnable = 0x1;  // of CC
constexpr uint32_t kShutdown = 0xC000;
// Bits outside this mask are dropped on a write and so read back as zero.
constexpr uint32_t kWritableConfiguration = 0x00FFFFF1;
constexpr uint32_t kReady = 0x1;  // of CSTS
constexpr uint32_t kFatal = 0x2;
constexpr uint32_t kShutdownComplete = 0x8;
constexpr uint32_t kAdminSizeMask = 0xFFF;  // of each half of AQA

// A notice, with the log page of changed namespaces.
constexpr uint32_t kNamespacesChanged = 0x00040002;

// One controller, locked, on one virtual CPU.
class Controller {
  public:
    // The lock is held from construction until the object is destroyed, so a Controller should
    // live for one access or message only.
    Controller(MonitorVCPU* vcpu, NVMEShared* shared)
        : vcpu_(vcpu), shared_(shared), registers_(shared->registers), scope_(&shared->lock) {}

    void Access(uint32_t offset, uint32_t size, bool isWrite, uint64_t* value);
    void Receive(const ChannelMsg& msg);

  private:
    NVMERequest* NewRequest(NVMEAction action);
    void Ask(NVMEAction action);

    uint32_t Read(uint32_t offset) const;
    // `mask` has the bits of the bytes that the guest writes.
    void Write(uint32_t offset, uint32_t value, uint32_t mask);
    void WriteConfiguration(uint32_t value);
    void WriteAdminQueues(uint32_t offset, uint32_t value);

    // The status must equal kReady exactly: a fatal status stops the queues, and so does a
    // finished shutdown, whose 0x8 makes the status 0x9.
    bool IsRunning() const;
    void RingSubmission(uint16_t id, uint32_t tail);
    void RingCompletion(uint16_t id, uint32_t head);
    void Serve(uint16_t sqId);
    void DeliverEvents();

    MonitorVCPU* const vcpu_;
    NVMEShared* const shared_;
    NVMERegisters& registers_;
    const MXRecLockScope scope_;
};

// Callers fill in the remaining fields before Monitor_Call, and read any results from the same
// structure afterwards.
NVMERequest* Controller::NewRequest(NVMEAction action) {
    auto* const request = Monitor_NewArguments<NVMERequest>(vcpu_);
    request->controller = shared_->number;
    request->action = action;
    return request;
}

void Controller::Ask(NVMEAction action) {
    NewRequest(action);
    Monitor_Call(vcpu_, USERCALL_NVME);
}

// ---- Queues ------------------------------------------------------------------------------------

bool Controller::IsRunning() const {
    return (registers_.configuration & kEnable) != 0 && registers_.status == kReady &&
           shared_->busMaster != 0;
}

// Hands the commands between head and tail to the process one at a time. The loop tests everything
// again on each turn, because the lock may have been released during the call and the guest may
// have reset the controller, deleted the queue or moved its tail.
void Controller::Serve(uint16_t sqId) {
    NVMEQueueRecord& queue = shared_->sQueues[sqId];
    while (IsRunning() && queue.IsValid() && queue.head != queue.tail) {
        const uint16_t cqId = queue.link;
        NVMEQueueRecord& completions = shared_->cQueues[cqId];
        // Without room for its completion a command stays in the submission queue. RingCompletion
        // calls Serve again once the guest has consumed entries.
        if (!completions.HasRoom()) {
            return;
        }
        NVMERequest* const request = NewRequest(NVME_ACTION_EXECUTE);
        request->sqId = sqId;
        request->slot = queue.head;
        // The head moves and the completion slot is reserved before the call, so that another
        // virtual CPU entering while the lock is free neither issues the same command twice nor
        // promises the same slot twice.
        queue.head = queue.After(queue.head);
        completions.inFlight++;
        Monitor_Call(vcpu_, USERCALL_NVME);
        // For a command that is only submitted, the slot stays reserved, as its completion comes
        // later. With any other result no completion is due and the slot is given back, unless the
        // count has meanwhile fallen to zero, where a decrement would wrap around.
        if (request->result == NVME_COMPLETED || request->result == NVME_FAILED) {
            NVMESignalQueue(shared_, cqId);
        } else if (request->result != NVME_SUBMITTED && completions.inFlight != 0) {
            completions.inFlight--;
        }
    }
}

// Pairs each queued event with a command the guest left waiting for one. An event without a held
// command, or a held command without an event, stays where it is until the next call. Both arrays
// are used as stacks, taken from the end.
void Controller::DeliverEvents() {
    NVMEHeldRequests& held = shared_->heldRequests;
    NVMEQueuedEvents& queued = shared_->queuedEvents;
    NVMEQueueRecord& completions = shared_->cQueues[kNVMEAdminQueue];
    while (IsRunning() && held.count != 0 && queued.count != 0 && completions.HasRoom()) {
        completions.inFlight++;
        NVMEPostCompletion(shared_, kNVMEAdminQueue, held.commandIds[--held.count], NVME_SUCCESS,
                           queued.events[--queued.count]);
        NVMESignalQueue(shared_, kNVMEAdminQueue);
    }
}

void Controller::RingSubmission(uint16_t id, uint32_t tail) {
    NVMEQueueRecord& queue = shared_->sQueues[id];
    // A tail equal to the size is already out of range: a queue of 8 entries accepts 0 to 7. The
    // check also makes the narrowing to 16 bits lossless.
    if (!queue.IsValid() || tail >= queue.size) {
        GUEST_LOG("NVME-VMM: Ignoring tail %u of submission queue %u.\n", tail, id);
        return;
    }
    queue.tail = static_cast<uint16_t>(tail);
    Serve(id);
}

void Controller::RingCompletion(uint16_t id, uint32_t head) {
    NVMEQueueRecord& queue = shared_->cQueues[id];
    // Steps forward around the ring from the current head. With 8 entries and the head at 6, going
    // to 1 gives (1 + 8 - 6) % 8 = 3. It divides by the size, so the tests for validity and range
    // must come first below.
    const auto distance = [&](uint32_t to) { return (to + queue.size - queue.head) % queue.size; };
    // A head further on than the tail would claim entries that were not yet posted.
    if (!queue.IsValid() || head >= queue.size || distance(head) > distance(queue.tail)) {
        GUEST_LOG("NVME-VMM: Ignoring head %u of completion queue %u.\n", head, id);
        return;
    }
    // Taken before inFlight shrinks, since afterwards the queue would appear to have room.
    const bool wasFull = !queue.HasRoom();
    // inFlight covers a command from its issue until the guest consumes its completion, so the
    // entries passed by the new head are subtracted here. This must precede the change of
    // queue.head, which distance() reads by reference.
    queue.inFlight -= static_cast<uint16_t>(std::min<uint32_t>(distance(head), queue.inFlight));
    queue.head = static_cast<uint16_t>(head);
    if (shared_->intrType == NVME_INTX) {
        NVMEUpdateInterrupt(shared_);
    }
    // Only a full completion queue makes Serve or DeliverEvents stop early, so otherwise there is
    // nothing to resume. All submission queues are tried because several may share this completion
    // queue.
    if (wasFull) {
        DeliverEvents();
        for (uint16_t sqId = 0; sqId < kNVMEQueues; sqId++) {
            Serve(sqId);
        }
    }
}

// ---- Registers ---------------------------------------------------------------------------------

uint32_t Controller::Read(uint32_t offset) const {
    const NVMEQueueRecord& submissions = shared_->sQueues[kNVMEAdminQueue];
    const NVMEQueueRecord& completions = shared_->cQueues[kNVMEAdminQueue];
    // Offsets below ACQ select the submission queue, the rest the completion queue. The result
    // matters only to the four base address cases.
    const uint64_t base = (offset < ACQ ? submissions : completions).base & -kPageSize;
    switch (offset) {
        case CAP:
            return kCapabilities;
        case CAP_HIGH:
            return kCapabilitiesHigh;
        case VS:
            return kVersion;
        case INTMS:
        case INTMC:
            return registers_.interruptMask;
        case CC:
            return registers_.configuration;
        case CSTS:
            return registers_.status;
        case AQA:
            // Sizes are reported less one, completions in the upper half: 32 submission and 64
            // completion entries read as 0x003F001F. The maximum with 1 makes an unset size of 0
            // read as 0 rather than wrap.
            return (std::max<uint32_t>(completions.size, 1) - 1) << 16 |
                   (std::max<uint32_t>(submissions.size, 1) - 1);
        case ASQ:
        case ACQ:
            return static_cast<uint32_t>(base);
        case ASQ_HIGH:
        case ACQ_HIGH:
            return static_cast<uint32_t>(base >> 32);
        default:
            return 0;
    }
}

// Acts on changes of the enable and shutdown bits, not on their levels, so writing the same value
// again has no further effect.
void Controller::WriteConfiguration(uint32_t value) {
    const uint32_t old = registers_.configuration;
    // Enable goes from 1 to 0. The reset is requested while the old configuration is still in
    // place, and the new one is stored after it.
    if ((old & ~value & kEnable) != 0) {
        Ask(NVME_ACTION_RESET);
    }
    registers_.configuration = value & kWritableConfiguration;
    NVMEQueueRecord& submissions = shared_->sQueues[kNVMEAdminQueue];
    NVMEQueueRecord& completions = shared_->cQueues[kNVMEAdminQueue];
    if ((~old & value & kEnable) != 0) {
        // Enabling needs both admin queues with at least two entries, as a ring that keeps one
        // entry free could hold nothing with one. A guest that never set AQA has sizes of 0 and
        // gets the fatal status.
        if (std::min(submissions.size, completions.size) < 2) {
            registers_.status = kFatal;
            return;
        }
        submissions.flags |= NVMEQueueRecord::kValid | NVMEQueueRecord::kContiguous;
        completions.flags |=
            NVMEQueueRecord::kValid | NVMEQueueRecord::kContiguous | NVMEQueueRecord::kInterrupts;
        registers_.status = kReady;
    }
    if ((value & kShutdown) != 0 && (old & kShutdown) == 0) {
        Ask(NVME_ACTION_FLUSH);
        // Added to the status rather than replacing it, so a ready controller stays ready but
        // IsRunning turns false and no more commands are fetched.
        registers_.status |= kShutdownComplete;
    }
}

void Controller::WriteAdminQueues(uint32_t offset, uint32_t value) {
    NVMEQueueRecord& submissions = shared_->sQueues[kNVMEAdminQueue];
    NVMEQueueRecord& completions = shared_->cQueues[kNVMEAdminQueue];
    // The admin queues can't be moved or resized while either is in use.
    if (submissions.IsValid() || completions.IsValid()) {
        return;
    }
    uint64_t& base = (offset < ACQ ? submissions : completions).base;
    if (offset == AQA) {
        // Rebuilding the record keeps only the base, so the guest may write the addresses and AQA
        // in either order. Sizes arrive less one: 0x003F001F gives 32 submission and 64 completion
        // entries.
        submissions = {.base = submissions.base,
                       .size = static_cast<uint16_t>((value & kAdminSizeMask) + 1),
                       .flags = NVMEQueueRecord::kPhase};
        completions = {.base = completions.base,
                       .size = static_cast<uint16_t>((value >> 16 & kAdminSizeMask) + 1),
                       .flags = NVMEQueueRecord::kPhase};
    } else if (offset == ASQ || offset == ACQ) {
        // Replaces one half and keeps the other, then clears the offset within the page: a low
        // half of 0x12345678 is stored as 0x12345000.
        base = (base >> 32 << 32 | value) & -kPageSize;
    } else {
        base = (uint64_t{value} << 32 | (base & UINT32_MAX)) & -kPageSize;
    }
}

void Controller::Write(uint32_t offset, uint32_t value, uint32_t mask) {
    if (offset >= kNVMEDoorbells) {
        // Doorbells are dwords that alternate between the submission and completion queue of each
        // number: dword 2 is the tail of submission queue 1, dword 3 the head of completion queue
        // 1.
        const uint32_t doorbell = (offset - kNVMEDoorbells) / 4;
        if (doorbell < 2 * kNVMEQueues) {
            const auto id = static_cast<uint16_t>(doorbell / 2);
            doorbell % 2 == 0 ? RingSubmission(id, value) : RingCompletion(id, value);
        }
        return;
    }
    // Fills the bytes that the guest did not write from the current register, so that a narrow
    // write leaves the others unchanged.
    const uint32_t merged = (Read(offset) & ~mask) | value;
    switch (offset) {
        case INTMS:
        case INTMC:
            // These use the written bits alone, not the merged value. With a mask of 0x101,
            // writing the byte 0x01 to INTMC must leave 0x100; the merged value 0x101 would clear
            // both bits.
            registers_.interruptMask = offset == INTMS ? registers_.interruptMask | value
                                                       : registers_.interruptMask & ~value;
            return NVMEUpdateInterrupt(shared_);
        case CC:
            return WriteConfiguration(merged);
        case AQA:
        case ASQ:
        case ASQ_HIGH:
        case ACQ:
        case ACQ_HIGH:
            return WriteAdminQueues(offset, merged);
    }
}

void Controller::Access(uint32_t offset, uint32_t size, bool isWrite, uint64_t* value) {
    if (offset < kNVMEMSIXTable) {
        MonitorHalves_AccessDwords(
            offset, size, isWrite, value, [&](uint32_t dword) { return Read(dword); },
            [&](uint32_t dword, uint32_t data, uint32_t mask) { Write(dword, data, mask); });
        return;
    }
    auto& access = NewRequest(NVME_ACTION_MSIX)->msix;
    // The assignment replaces the whole structure, so the data has to be copied in after it.
    access = {offset, static_cast<uint16_t>(size), isWrite};
    memcpy(access.data, value, size);
    Monitor_Call(vcpu_, USERCALL_NVME);
    // Copied back for writes as well as reads; the process has handled the access by now.
    memcpy(value, access.data, size);
}

// ---- Messages ----------------------------------------------------------------------------------

void Controller::Receive(const ChannelMsg& msg) {
    switch (msg.argument) {
        case NVME_MESSAGE_ISSUE:
            // No queue is named in the message, so each is tried; Serve returns at once for those
            // that are empty or not valid.
            for (uint16_t sqId = 0; sqId < kNVMEQueues; sqId++) {
                Serve(sqId);
            }
            break;
        case NVME_MESSAGE_POWER_RESET:
            memcpy(&NewRequest(NVME_ACTION_POWER_RESET)->configWrite, msg.payload,
                   sizeof(NVMEConfigWrite));
            Monitor_Call(vcpu_, USERCALL_NVME);
            break;
        case kHBAHotPlugMessage: {
            HBAHotPlugMessage event;
            memcpy(&event, msg.payload, sizeof event);
            NVMERequest* const request = NewRequest(NVME_ACTION_HOT_PLUG);
            request->unit = event.target;
            request->hotPlugKind = event.kind;
            Monitor_Call(vcpu_, USERCALL_NVME);
            // Set only after the process has handled the hot plug, and before the guest can be
            // told of it by the event below.
            shared_->hotAddRemoveDone = 1;
            // One notice tells of any number of changes.
            shared_->queuedEvents = {1, {kNamespacesChanged}};
            DeliverEvents();
            break;
        }
    }
}

// ---- The monitor's entries ---------------------------------------------------------------------

void AccessMemory(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    // The temporary Controller lives to the end of the statement, so the lock covers the whole
    // access. The value is both input and output.
    Controller(vcpu, SharedArea_FromRef<NVMEShared>(access->regionValue))
        .Access(static_cast<uint32_t>(access->offset), access->size, access->isWrite,
                &access->value);
}

void AccessPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    auto* const shared = static_cast<NVMEShared*>(access->data);
    MonitorHalves_AccessThroughPorts(
        access, &shared->ioRegister, kNVMERegionSize,
        [=](uint32_t offset, uint32_t size, bool isWrite, uint64_t* value) {
            // A Controller is made for each register access, so the lock is not yet held by this
            // code while the port access itself is being decoded.
            Controller(vcpu, shared).Access(offset, size, isWrite, value);
        });
}

void ReceiveMessage(MonitorVCPU* vcpu, std::string_view, const ChannelMsg& msg) {
    for (NVMEShared& shared : NVMEGetSharedRecords()) {
        // Records that are not ready are passed over before their lock is touched.
        if (shared.channel == msg.channel && shared.ready != 0) {
            Controller(vcpu, &shared).Receive(msg);
        }
    }
}

}  // namespace

MONITOR_MMIO_HANDLER("NVMEMemSpaceHandler", AccessMemory);
MONITOR_PORT_HANDLER("NVMEIoSpaceHandler", AccessPort);
MONITOR_CHANNEL_HANDLER("nvme", ReceiveMessage);
