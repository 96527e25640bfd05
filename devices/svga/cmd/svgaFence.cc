/*
 * Queues what the guest or its commands wait for and retires it from the head of a ring, one ring
 * for each of the two queues. Adding an entry gives a token that counts the queue's entries since
 * power-on, so a wait is a comparison with `completed`. SVGAFence_Process retires entries until
 * one isn't done, gathers their interrupts and raises them once the results are written. A host
 * sync is at first just noted; MakeHostFence later gives those of both queues one renderer fence.
 * A queue must be selected before anything is added.
 */
#include "devices/svga/cmd/svgaFence.h"

#include <algorithm>
#include <memory>
#include <type_traits>
#include <utility>

#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/svga.h"
#include "lib/config/configDB.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"

namespace {

constexpr uint32_t kRingSize = 1024;
// With more entries than this, commands wait. The rest is for what one command may still add.
constexpr uint32_t kMaxEntries = 1020;
constexpr uint32_t kNumQueues = 2;
// Draws without a look at the queues.
constexpr uint32_t kMaxDraws = 16;

// FifoFence, BufferDone and Effect show the guest something; the syncs just hold up what is behind
// them. A host sync is a HostSync until MakeHostFence turns it into a HostFence. To give an entry
// up is to set it to Nothing, which keeps its place and so leaves all tokens valid.
enum class Kind : uint8_t {
    Nothing,  // given up
    FifoFence,
    BufferDone,
    Effect,
    MonitorSync,
    HostSync,   // to come: the renderer hasn't been told
    HostFence,  // it has
};

struct Entry {
    Kind kind = Kind::Nothing;
    uint32_t value = 0;  // of a fence, or a buffer's status
    uint32_t context = 0;
    uint64_t number = 0;  // a header's address, the monitor's sequence or the renderer's fence
    uint64_t timeUs = 0;  // when the renderer was told

    // The guest sees something of it.
    bool IsVisible() const {
        return kind == Kind::FifoFence || kind == Kind::BufferDone || kind == Kind::Effect;
    }
};

// The entries in use are the `count` ones from `head` on, wrapping at the end: with head 1022,
// position 3 is slot (1022 + 3) % 1024 = 1. An entry stays in its slot until it is retired, so
// `hostSync` may point into the ring and an effect may lie at the same index of a second array.
struct Queue {
    std::array<Entry, kRingSize> ring = {};
    std::array<SVGAFenceEffect, kRingSize> effects = {};  // of the entries of that kind
    uint32_t head = 0;
    uint32_t count = 0;
    uint64_t completed = 0;   // entries since power-on
    uint64_t waitTarget = 0;  // commands wait until `completed` reaches it
    // A host sync that further ones share until the renderer is told.
    Entry* hostSync = nullptr;
    SVGAFenceToken hostSyncToken = 0;

    Entry& At(uint32_t position) { return ring[(head + position) % kRingSize]; }
    SVGAFenceEffect& EffectOf(const Entry& entry) {
        return effects[static_cast<size_t>(&entry - ring.data())];
    }
    bool IsSettled() const { return completed >= waitTarget; }

    // Leaves the arrays alone: a constructor would touch all of their memory.
    void Reset() {
        head = count = 0;
        completed = waitTarget = 0;
        hostSync = nullptr;
        hostSyncToken = 0;
    }
};

// Never destroyed: the thread asks whether they are empty until its end. They are large, but all
// zeros, and so take no memory until a guest uses them.
constinit std::array<Queue, kNumQueues> queues;
static_assert(std::is_trivially_destructible_v<Queue>);

struct Fences {
    SVGAFenceQueue current = SVGAFenceQueue::None;
    uint64_t lastMonitorSync = 0;
    uint64_t maxAgeUs = 0;
    uint32_t drawsLeft = kMaxDraws;
    bool mayForce = true;
};
constinit Fences fences;

uint64_t NowUs() { return Hostinfo_MonotonicTimeNS() / 1000; }

template <typename Function>
void ForEachEntry(Function function) {
    for (Queue& queue : queues) {
        for (uint32_t i = 0; i < queue.count; i++) {
            function(&queue, &queue.At(i));
        }
    }
}

// ---- Adding ------------------------------------------------------------------------------------

SVGAFenceToken GetToken(const Queue& queue, uint32_t position) {
    // Position 1 is the oldest queued entry. With `completed` 10 and four entries queued, the last
    // is number 14, and its token is 14 << 1 = 28 in queue 0 or 29 in queue 1. Bit 0 leads back to
    // the queue.
    const auto number = static_cast<uint64_t>(&queue - queues.data());
    return (queue.completed + position) << 1 | number;
}

SVGAFenceToken Enqueue(Kind kind, uint32_t value = 0, uint64_t number = 0, uint32_t context = 0) {
    VERIFY(fences.current != SVGAFenceQueue::None);
    Queue& queue = queues[static_cast<uint32_t>(fences.current)];
    VERIFY(queue.count < kRingSize);
    Entry& entry = queue.At(queue.count++);
    entry.kind = kind;
    entry.value = value;
    entry.number = number;
    entry.context = context;
    if (entry.IsVisible() && svgaUser.shared->completionPending == 0) {
        svgaUser.shared->completionPending = 1;
    }
    // The command that adds the entry goes on, but the next ones wait until 1020 entries are left:
    // with 1021 queued, that is for position 1, the oldest. The VERIFY above stops a ring that
    // would overwrite its own head.
    if (queue.count > kMaxEntries) {
        SVGAFence_WaitToken(GetToken(queue, queue.count - kMaxEntries));
    }
    return GetToken(queue, queue.count);
}

// ---- Completing --------------------------------------------------------------------------------

struct Pass {
    uint32_t irqs = 0;
    bool mayForce = false;
    bool anyVisible = false;
};

// Returns what it interrupts for.
uint32_t PassFifoFence(uint32_t value) {
    if (!svgaUser.fifoExtended) {
        return SVGA_IRQ_ANY_FENCE;  // the word is one of a command now
    }
    svgaUser.fifo[SVGA_FIFO_FENCE].store(value, std::memory_order_release);
    // The goal register lies further back than the fence and exists only if the commands begin
    // behind it. With a smaller MIN this word would be part of a command.
    if (svgaUser.fifo[SVGA_FIFO_MIN] > SVGA_FIFO_FENCE_GOAL * sizeof(uint32_t) &&
        svgaUser.fifo[SVGA_FIFO_FENCE_GOAL] == value) {
        return uint32_t{SVGA_IRQ_ANY_FENCE} | SVGA_IRQ_FENCE_GOAL;
    }
    return SVGA_IRQ_ANY_FENCE;
}

void FinishBuffer(const Entry& entry, Pass* pass) {
    const bool isError = entry.value != SVGA_CB_COMPLETED && entry.value != SVGA_CB_PREEMPTED;
    if (isError) {
        pass->irqs |= SVGA_IRQ_ERROR;
    }
    // Read before the status is written: from then on the guest may reuse the header.
    uint32_t flags;
    PhysMem_Read(entry.number + offsetof(SVGACBHeader, flags), &flags, sizeof flags, 0,
                 svgaUser.requester);
    if ((flags & SVGA_CB_NO_IRQ) == 0) {
        pass->irqs |= SVGA_IRQ_COMMAND_BUFFER;
    }

    SVGAShared* const svga = svgaUser.shared;
    const MXLockScope lock(&svga->commandBufferLock);
    PhysMem_Write(entry.number + offsetof(SVGACBHeader, status), &entry.value, sizeof entry.value,
                  0, svgaUser.requester);
    SVGACommandContext& context = svga->contexts[entry.context];
    // Stops at 0 instead of wrapping. A preemption that was asked for ends with the last taken
    // buffer, if nothing more is queued or the context is off.
    context.taken -= context.taken != 0;
    if (context.preempt != 0 && context.taken == 0 &&
        (context.queued == 0 || context.enabled == 0)) {
        context.enabled = context.preempt = 0;
        SVGA_UpdateCmdBufPending(svga);
    }
}

// A processor does nothing until all commands are done.
bool IsGuestWaiting() {
    const SVGAShared& svga = *svgaUser.shared;
    return svga.Get(SVGA_REG_BUSY) != 0 ||
           std::ranges::any_of(svga.waitingVCPUs, [](const auto& word) { return word != 0; });
}

bool IsConsumerIdle() {
    const SVGAShared& svga = *svgaUser.shared;
    return svga.fifoOn == 0 ||
           (SVGAFifo_IsIdle() && (svga.commandBuffersPending == 0 || svga.consumerStalled != 0));
}

// Polls the renderer, or blocks until it is done if forced. Forcing needs the pass's permission
// and one of three reasons: the fence is older than the limit (100,000 us by default), commands
// wait for some entry, or the guest waits while no command is left to run. A clock behind `timeUs`
// gives age 0 rather than a huge unsigned one.
bool IsHostFencePassed(const Entry& entry, bool mayForce) {
    const uint64_t now = NowUs();
    const uint64_t ageUs = now > entry.timeUs ? now - entry.timeUs : 0;
    const bool force = mayForce && (ageUs > fences.maxAgeUs || !SVGAFence_IsSettled() ||
                                    (IsGuestWaiting() && IsConsumerIdle()));
    const MKSLockScope lock;
    if (force) {
        MKSRenderOps_WaitFence(entry.number);
        return true;
    }
    return MKSRenderOps_PollFences(entry.number).isPassed;
}

void Fetch(SVGAFenceEffect* effect) {
    // Cleared before the call, so an effect that SVGAFence_FetchEffects has fetched early isn't
    // fetched again when its turn comes.
    if (auto* const fetch = std::exchange(effect->fetch, nullptr)) {
        fetch(effect);
    }
}

// False when the entry isn't done yet.
bool Complete(Queue* queue, const Entry& entry, Pass* pass) {
    switch (entry.kind) {
        case Kind::Nothing:
            return true;
        case Kind::FifoFence:
            pass->irqs |= PassFifoFence(entry.value);
            return true;
        case Kind::BufferDone:
            FinishBuffer(entry, pass);
            return true;
        case Kind::Effect:
            Fetch(&queue->EffectOf(entry));
            queue->EffectOf(entry).deliver(queue->EffectOf(entry));
            return true;
        case Kind::MonitorSync:
            // Sequences rise by one per sync, so an answer to number 7 also settles those before
            // it.
            return svgaUser.shared->acknowledged >= entry.number;
        case Kind::HostSync:
            return false;
        case Kind::HostFence:
            return IsHostFencePassed(entry, pass->mayForce);
    }
    NOT_REACHED();
}

void ProcessQueue(Queue* queue, Pass* pass) {
    const uint64_t before = queue->completed;
    while (queue->count != 0) {
        const Entry& entry = queue->At(0);
        if (!Complete(queue, entry, pass)) {
            break;
        }
        pass->anyVisible |= entry.IsVisible();
        // At most one forced wait per pass: once an entry is retired, later fences are merely
        // polled, so that what is done reaches the guest without another block. The second queue
        // shares the pass and so the limit.
        pass->mayForce = false;
        queue->head = (queue->head + 1) % kRingSize;
        queue->count--;
        queue->completed++;
    }
    if (queue->count == 0) {
        queue->head = 0;  // the same entries again, which the processor still has in its cache
    }
    if (queue->completed != before) {
        svgaUser.shared->activity = 1;
    }
}

// Tells the renderer that everything up to now belongs to the syncs that wait.
void MakeHostFence() {
    if (std::ranges::all_of(queues, [](const Queue& q) { return q.hostSync == nullptr; })) {
        return;
    }
    uint64_t fence;
    {
        const MKSLockScope lock;
        fence = MKSRenderOps_InsertFence();
    }
    for (Queue& queue : queues) {
        // Clearing the pointer makes the next SVGAFence_AddHostSync add a new entry, as this fence
        // doesn't cover work that the renderer is given later.
        if (Entry* const entry = std::exchange(queue.hostSync, nullptr)) {
            entry->kind = Kind::HostFence;
            entry->number = fence;
            entry->timeUs = NowUs();
        }
    }
}

}  // namespace

void SVGAFence_Init() {
    std::ranges::for_each(queues, &Queue::Reset);
    std::construct_at(&fences);
    fences.maxAgeUs = static_cast<uint64_t>(
        std::max<int64_t>(ConfigDB_GetInt64(100'000, "svga.maxFenceAgeUS"), 0));
    fences.mayForce = !ConfigDB_GetBool(false, "svga.disableForceFenceCompletion");
}

void SVGAFence_SelectQueue(SVGAFenceQueue queue) { fences.current = queue; }

// ---- What the guest waits for ------------------------------------------------------------------

SVGAFenceToken SVGAFence_AddFifoFence(uint32_t value) { return Enqueue(Kind::FifoFence, value); }

SVGAFenceToken SVGAFence_AddCBCompletion(uint64_t header, uint32_t status, uint32_t context) {
    return Enqueue(Kind::BufferDone, status, header, context);
}

SVGAFenceToken SVGAFence_AddEffect(const SVGAFenceEffect& effect) {
    const SVGAFenceToken token = Enqueue(Kind::Effect);
    Queue& queue = queues[token & 1];
    queue.EffectOf(queue.At(queue.count - 1)) = effect;
    return token;
}

void SVGAFence_FetchEffects() {
    ForEachEntry([](Queue* queue, Entry* entry) {
        if (entry->kind == Kind::Effect) {
            Fetch(&queue->EffectOf(*entry));
        }
    });
}

// ---- What the guest's commands wait for --------------------------------------------------------

SVGAFenceToken SVGAFence_AddHostSync() {
    VERIFY(fences.current != SVGAFenceQueue::None);
    Queue& queue = queues[static_cast<uint32_t>(fences.current)];
    // A later command may share a sync that lies before other entries, because the fence is
    // inserted only when MakeHostFence runs, and so behind the work of both commands.
    if (queue.hostSync == nullptr) {
        queue.hostSyncToken = Enqueue(Kind::HostSync);
        queue.hostSync = &queue.At(queue.count - 1);
    }
    return queue.hostSyncToken;
}

void SVGAFence_CountDraw() {
    // The count starts at 16, so the sixteenth draw gets here. SVGAFence_Process sets it back,
    // whoever calls it, and so it doesn't wrap.
    if (--fences.drawsLeft == 0) {
        SVGAFence_SyncAndProcess();
    }
}

SVGAFenceToken SVGAFence_AddMonitorSync() {
    const uint64_t sequence = ++fences.lastMonitorSync;
    const SVGAFenceToken token = Enqueue(Kind::MonitorSync, 0, sequence);
    MonitorAction_PostMsg(svgaUser.shared->channel, SVGA_MESSAGE_ACKNOWLEDGE, &sequence,
                          sizeof sequence, false);
    return token;
}

bool SVGAFence_IsDone(SVGAFenceToken token) { return queues[token & 1].completed >= token >> 1; }

void SVGAFence_WaitToken(SVGAFenceToken token) {
    Queue& queue = queues[token & 1];
    if (!SVGAFence_IsDone(token)) {
        // The target only grows: a wait for an older entry can't shorten one that is already set.
        queue.waitTarget = std::max(queue.waitTarget, token >> 1);
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_WAKE);
    }
}

bool SVGAFence_WaitAll() {
    for (const Queue& queue : queues) {
        SVGAFence_WaitToken(GetToken(queue, queue.count));
    }
    return SVGAFence_IsEmpty();
}

// ---- The thread's part -------------------------------------------------------------------------

bool SVGAFence_IsEmpty() {
    return std::ranges::all_of(queues, [](const Queue& q) { return q.count == 0; });
}

bool SVGAFence_IsSettled() { return std::ranges::all_of(queues, &Queue::IsSettled); }

void SVGAFence_Process() {
    fences.drawsLeft = kMaxDraws;
    Queue& normal = queues[static_cast<uint32_t>(SVGAFenceQueue::Fifo)];
    Queue& priority = queues[static_cast<uint32_t>(SVGAFenceQueue::Priority)];
    for (;;) {
        Pass pass = {.mayForce = fences.mayForce};
        ProcessQueue(&priority, &pass);
        // While the priority queue has entries left, those of the normal queue stay where they
        // are, even if they are done.
        if (priority.count == 0) {
            ProcessQueue(&normal, &pass);
        }
        if (pass.irqs != 0) {
            SVGA_RaiseIrq(pass.irqs);
        }
        if (pass.anyVisible) {
            bool isPending = false;
            ForEachEntry([&](Queue*, Entry* entry) { isPending |= entry->IsVisible(); });
            svgaUser.shared->completionPending = isPending;
            return;
        }
        // Whoever waits does so for the renderer, which may not even know.
        const bool isWanted = IsGuestWaiting() || !SVGAFence_IsSettled();
        if (!isWanted || (normal.hostSync == nullptr && priority.hostSync == nullptr)) {
            return;
        }
        // Both pointers are null afterwards, so the loop doesn't come here again unless a new sync
        // is added. The next turn looks at the fence just made.
        MakeHostFence();
    }
}

void SVGAFence_SyncAndProcess() {
    MakeHostFence();
    SVGAFence_Process();
}

void SVGAFence_FlushForStun() {
    SVGAFence_SyncAndProcess();
    // Waits for the renderer whatever `mayForce` says. What the guest can't see then becomes
    // Nothing, even a monitor sync without an answer. No entry left can block, so the last
    // SVGAFence_Process empties both queues in order.
    ForEachEntry([](Queue*, Entry* entry) {
        if (entry->kind == Kind::HostFence) {
            const MKSLockScope lock;
            MKSRenderOps_WaitFence(entry->number);
        }
        entry->kind = entry->IsVisible() ? entry->kind : Kind::Nothing;
    });
    SVGAFence_Process();
}

void SVGAFence_Discard() {
    SVGAShared* const svga = svgaUser.shared;
    ForEachEntry([=](Queue* queue, Entry* entry) {
        // Syncs keep their kind and hold up the queue until they are done.
        if (!entry->IsVisible()) {
            return;
        }
        if (entry->kind == Kind::Effect) {
            Fetch(&queue->EffectOf(*entry));
        } else if (entry->kind == Kind::BufferDone) {
            const MXLockScope lock(&svga->commandBufferLock);
            SVGACommandContext& context = svga->contexts[entry->context];
            // The guest gets neither status nor interrupt, but the buffer must still be counted
            // off, or `taken` would stay too high.
            context.taken -= context.taken != 0;
        }
        entry->kind = Kind::Nothing;
    });
    svga->completionPending = 0;
}
