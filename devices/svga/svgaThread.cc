/*
 * Runs the worker loop that serves posted requests, consumes guest commands, completes fences and
 * tells waiting processors when the adapter is no longer busy. Work arrives as bits in the shared
 * request word or as commands from the guest; Main alternates between Wait, which sleeps on the
 * shared event, and RunPasses, which repeats RunPass until SVGAThread_HasWork finds nothing more
 * to do. The sleeper and those who wake it agree through threadBusy and threadPolling in the
 * shared state, so the order of writes and checks around these two matters. SVGAThread_Create has
 * to come before SVGAThread_Start, and shutting down takes two semaphores: one says that the
 * thread has let go of everything, the other lets it end.
 */
#include "devices/svga/svgaThread.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <utility>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/memory/svgaGart.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/screen/svgaCursor.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaCheckpoint.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaInt.h"
#include "devices/vga/vga.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/swb/renderMain.h"
#include "mks/x11/mksX.h"
#include "qev/calls/graphics.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmmon/requests.h"

namespace {

constexpr uint32_t kLockRank = 1258;
constexpr size_t kStackBytes = 2 << 20;

// So many passes without commands, and the guest's driver wakes the thread again if it can.
constexpr uint32_t kIdlePasses = 16;
// A FIFO that brings fewer commands than this in so many passes is looked at only now and then: its
// driver writes them one by one, as drawing goes.
constexpr uint32_t kPassesBetweenLooks = 16;
constexpr uint32_t kFewCommands = 32;

struct Thread {
    // Marks the thread for whoever looks for the holders of locks.
    const std::unique_ptr<MXUserRankLock> rankLock{
        MXUser_CreateRankLock("SVGAThreadRankLock", kLockRank)};
    // Raised once, at the end of Leave; SVGAThread_Stop waits for it.
    const std::unique_ptr<MXUserSemaphore> leaving{
        MXUser_CreateSemaphore("SVGAThreadExitPollSignal", kLockRank)};
    // Raised by SVGAThread_Destroy. Until then Main stays in its last line, so the thread still
    // exists between Stop and Destroy.
    const std::unique_ptr<MXUserSemaphore> mayEnd{
        MXUser_CreateSemaphore("SVGAThreadExitSignal", kLockRank)};
    VThreadID id = 0;  // 0: there is none
    // Set by the first SVGAThread_Stop. As `leaving` is raised only once, a second wait for it
    // would never return.
    bool stopped = false;
    std::atomic<bool> exitRequested = false;
    // Passes in a row that found nothing to consume. Passes while paused or exiting don't count.
    uint32_t idlePasses = 0;
};
// Never destroyed: the process may be told to end while the machine powers on, and this still runs.
std::unique_ptr<Thread>& thread = *new std::unique_ptr<Thread>;
// True only while the main loop can run: set after the GL lock is held and the thread is
// registered with PhysMem, cleared in Leave.
std::atomic<bool> isRunning = false;
// From before the thread takes the GL lock until it has given it up: whoever wants the lock in
// between has to ask for it.
std::atomic<bool> takesRequests = false;

SVGAShared* Shared() { return svgaUser.shared; }

void Wake() {
    // Orders what the caller has just written before the read of threadBusy. RunPasses does the
    // reverse: it clears threadBusy and then looks for work. So either this sees 0 and signals, or
    // the thread finds the work by itself.
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (Shared()->threadBusy == 0) {
        MX_SignalEvent(&Shared()->semaphore);
    }
}

// False means that the request was not posted and the thread won't serve it.
bool PostIfRunning(SVGARequest request) {
    if (!takesRequests) {
        return false;
    }
    SVGAThread_PostRequest(Shared(), request);
    return true;
}

// ---- Requests ----------------------------------------------------------------------------------

void LendGLLock() {
    // The release gives whoever asked a chance to take the lock, and the thread goes no further
    // until it has it back. The user lock is not held here, since RunPass serves requests before
    // taking it; waiting for the GL lock with the user lock held would turn the usual order round.
    MKS_ReleaseGLLock();
    MKS_AcquireGLLockSVGA();
}

// Takes the user lock for one step only, so that others can get it between two requests.
void ServeLocked(void (*step)()) {
    const SVGAUserLockScope lock;
    step();
}

void ServeRequest(SVGARequest request) {
    switch (request) {
        case SVGA_REQUEST_GL_LOCK:
            return LendGLLock();
        case SVGA_REQUEST_MKS_ACTIONS:
            return MKS_RunActions();
        case SVGA_REQUEST_VGA_MODE:
            return VGA_ModeChanged();
        case SVGA_REQUEST_CHECKPOINT_SYNC:
            return SVGACheckpoint_BeginSync();
        // The bit itself is the message: it makes SVGAThread_HasWork true, which brings on a pass.
        case SVGA_REQUEST_WAKE:
            return;
        case SVGA_REQUEST_3D_ACTIVE:
            // While paused the request is dropped, because ServeRequests has already cleared its
            // bit.
            return Shared()->paused == 0 ? SVGA3d_BecomeActive() : void();
        case SVGA_REQUEST_CALL:
            return ServeLocked(SVGAServeCall);
        case SVGA_REQUEST_VGA_HAND_OVER:
            return VGA_HandOver();
        case SVGA_REQUEST_DISPATCH:
            return ServeLocked(SVGAFifo_BuildDispatch);
        case SVGA_REQUEST_3D_IDLE:
            return SVGA3d_CheckIdle();
        case SVGA_REQUEST_RENDERER:
            return ServeLocked(SVGAScreen_RefreshTargets);
        case SVGA_REQUEST_PALETTE:
            return ServeLocked(SVGAScreen_RefreshPalette);
        case SVGA_REQUEST_TRACES:
            return ServeLocked(SVGAScreen_TakeTraces);
        case SVGA_REQUEST_RECLAIM:
            return ServeLocked(SVGA3d_Maintain);
        case SVGA_REQUEST_FLUSH_SURFACES:
            return ServeLocked(SVGA3d_FlushSurfaces);
        case SVGA_REQUEST_COMPLETION:
            return ServeLocked(SVGAFence_SyncAndProcess);
        case SVGA_REQUEST_GART:
            return ServeLocked(SVGAGart_Remap);
    }
    // Nobody posts the others for what a guest does.
    Panic("SVGA Driver Error Panic\n");
}

// What is posted meanwhile waits for the next call.
void ServeRequests() {
    // Takes all bits at once and serves them from the lowest up, so the numbers in SVGARequest set
    // the order. With bits 2 and 4 set (0b10100), countr_zero gives 2, bits &= bits - 1 leaves
    // 0b10000, and 4 comes next.
    for (uint32_t bits = Shared()->requests.exchange(0); bits != 0; bits &= bits - 1) {
        ServeRequest(static_cast<SVGARequest>(std::countr_zero(bits)));
    }
}

// ---- Commands ----------------------------------------------------------------------------------

struct Consumed {
    // Also true if only the cursor had something to do, with `commands` still 0.
    bool any;
    uint32_t commands;
};

Consumed SVGA_ConsumeCommands() {
    constexpr uint32_t kOfABuffer = 32;  // what a command buffer counts for
    SVGAShared* const svga = Shared();
    // The cursor is polled before the FIFO is checked, so it keeps moving when the FIFO is off or
    // fences are not settled.
    Consumed result = {.any = SVGACursor_Poll(), .commands = 0};
    if (svga->fifoOn == 0 || !SVGAFence_IsSettled()) {
        return result;
    }
    // Makes SVGA_RendererActionsMayRun answer false while commands are being run.
    svgaUser.inConsumer = true;
    // A pass takes from one source only: command buffers go first, and the FIFO gets its turn when
    // none are pending or their consumer is stalled.
    if (svga->commandBuffersPending != 0 && svga->consumerStalled == 0) {
        SVGACB_Process();
        // A flat count equal to kFewCommands: a single pass with buffers among sixteen is enough
        // to keep RunPasses from skipping the FIFO.
        result.commands = kOfABuffer;
    } else {
        result.commands = SVGAFifo_Process();
    }
    svgaUser.inConsumer = false;
    result.any |= result.commands != 0;
    return result;
}

// One look at everything. Returns the number of commands that were run.
uint32_t RunPass() {
    SVGAShared* const svga = Shared();
    // Set before any work is taken. From here on Wake doesn't signal, which is fine because
    // RunPasses looks again once it has cleared this.
    svga->threadBusy = 1;
    ServeRequests();
    MKSX_ScheduleEvents(MKSXFlush::No);
    // Held to the end of the pass. It comes after ServeRequests, whose steps take the user lock
    // themselves or wait for the GL lock.
    const SVGAUserLockScope lock;
    SVGACheckpoint_Sync();
    uint32_t commands = 0;
    if (svga->paused == 0 && !thread->exitRequested) {
        thread->idlePasses++;
        const Consumed consumed =
            svga->IsEnabled() ? SVGA_ConsumeCommands() : Consumed{.any = false, .commands = 0};
        if (consumed.any) {
            thread->idlePasses = 0;
            svga->activity = 1;
            commands = consumed.commands;
        } else if (thread->idlePasses == kIdlePasses && svga->vgaOnly == 0) {
            // The test is for equality so that this goes out once per idle stretch: the 16th empty
            // pass in a row posts it, the 17th doesn't.
            MonitorAction_PostMsg(svga->channel, SVGA_MESSAGE_IDLE, nullptr, 0, false);
        }
    }
    // This and the next step also run when paused or exiting, so fences and waiting processors are
    // still looked after. SVGA_UpdateBusy relies on the user lock taken above.
    SVGAFence_SyncAndProcess();
    SVGA_UpdateBusy(false);
    return commands;
}

// Commands that need a GPU which the host has lost are looked at now and then.
bool IsWaitingForGPU() {
    // While that bit is set SVGAThread_HasWork stays true, so without this test RunPasses would go
    // round without ever sleeping.
    return renderMainIn.is3DAway && (Shared()->requests & 1U << SVGA_REQUEST_3D_ACTIVE) != 0;
}

// Until nothing is left to do.
void RunPasses() {
    uint32_t commands = 0;
    for (uint32_t pass = 1;; pass++) {
        commands += RunPass();
        bool skipFifo = false;
        if (pass % kPassesBetweenLooks == 0) {
            // The sum covers the last 16 passes and starts again at 0. With 31 commands in them
            // the FIFO is ignored for this check and the thread may go to Wait; with 32 it goes
            // on.
            skipFifo = std::exchange(commands, 0) < kFewCommands;
        }
        // Has to come before the check for work, or a Wake in between would see a busy thread, not
        // signal, and be missed.
        Shared()->threadBusy = 0;
        if (!SVGAThread_HasWork(skipFifo) || thread->exitRequested || IsWaitingForGPU()) {
            return;
        }
    }
}

// ---- The thread --------------------------------------------------------------------------------

bool IsAnyVCPUWaiting() {
    return std::ranges::any_of(Shared()->waitingVCPUs, [](const auto& word) { return word != 0; });
}

// Whether everything that could come wakes the thread.
bool IsWokenForAll() {
    const SVGAShared& svga = *Shared();
    // Pending fences and processors waiting for SYNC need the thread to look by itself, so it must
    // not sleep without a limit.
    if (!SVGAFence_IsEmpty() || IsAnyVCPUWaiting()) {
        return false;
    }
    // A disabled adapter has no commands to run. An enabled one must have guestKick set and have
    // been idle for as many passes as it takes RunPass to post SVGA_MESSAGE_IDLE.
    return !svga.IsEnabled() || (svga.guestKick != 0 && thread->idlePasses >= kIdlePasses);
}

void Wait() {
    SVGAShared* const svga = Shared();
    svga->threadPolling = 1;
    if (IsWokenForAll()) {
        // Clearing threadPolling announces a sleep that only a signal ends. Work is checked again
        // after the announcement, since something may have come just before it; if there is any,
        // or threadPolling has been set again meanwhile, the thread takes the timed wait instead.
        svga->threadPolling = 0;
        if (!SVGAThread_HasWork(false) && svga->threadPolling == 0) {
            return MX_WaitEvent(&svga->semaphore);
        }
        svga->threadPolling = 1;
    }
    // A configured time of 0 means no limit.
    const uint32_t timeoutUs =
        SVGAFence_IsEmpty() ? svgaConfig.threadPollUs : svgaConfig.threadPollPendingFencesUs;
    std::ignore =
        MX_TimedWaitEvent(&svga->semaphore, timeoutUs != 0 ? int64_t{timeoutUs} : MX_WAIT_INFINITE);
}

void Leave() {
    VGA_ThreadExit();
    PCIPlugin_BeforeRendererChange();
    {
        // Screens and 3D objects go while the thread still holds the GL lock, which is released
        // only further down.
        const SVGAUserLockScope lock;
        SVGAScreen_DestroyAll();
        SVGA3d_DestroyObjects();
    }
    // Serving a request may post another, and each call takes only the bits that are set at that
    // moment, so this repeats until none are left.
    while (Shared()->started != 0 && Shared()->requests != 0) {
        ServeRequests();
    }
    MKS_ReleaseGLLock();
    isRunning = takesRequests = false;
    Log("SVGA thread is exiting\n");
    MXUser_UpSemaphore(thread->leaving.get());
}

void Main(void*) {
    {
        // Given up before the wait for mayEnd below, so that SVGAThread_Destroy can take it.
        const RankLockScope rank(thread->rankLock.get());
        // Checked in a loop, since the event may be signalled before the start. An exit request
        // ends the wait too; the thread then skips the main loop but still goes through Leave,
        // which SVGAThread_Stop waits for.
        while (Shared()->started == 0 && !thread->exitRequested) {
            MX_WaitEvent(&Shared()->semaphore);
        }
        takesRequests = true;
        MKS_AcquireGLLockSVGA();
        Log("SVGA thread is alive\n");
        PhysMem_RegisterThread();
        isRunning = true;
        while (!thread->exitRequested) {
            Wait();
            RunPasses();
        }
        Leave();
    }
    PhysMem_UnregisterThread();
    MXUser_DownSemaphore(thread->mayEnd.get());
}

}  // namespace

// ---- Power -------------------------------------------------------------------------------------

void SVGAThread_Create() { thread = std::make_unique<Thread>(); }

void SVGAThread_Start() {
    VERIFY(VThread_CreateThreadWithStackSize(Main, nullptr, "svga", kStackBytes, &thread->id));
}

void SVGAThread_Stop() {
    if (thread == nullptr || thread->id == 0) {
        return;
    }
    // Set before the thread is woken, so that it sees the request when it looks.
    thread->exitRequested = true;
    SVGAThread_PostRequest(Shared(), SVGA_REQUEST_WAKE);  // commands that wait are left undone
    Wake();
    if (!std::exchange(thread->stopped, true)) {
        MXUser_DownSemaphore(thread->leaving.get());
    }
}

void SVGAThread_Destroy() {
    // Needs the Thread object that SVGAThread_Create made. The order is fixed: Stop returns once
    // Leave is done, mayEnd lets Main return, and only then is the thread destroyed and the object
    // with its semaphores freed.
    SVGAThread_Stop();
    if (thread->id != 0) {
        MXUser_UpSemaphore(thread->mayEnd.get());
        const RankLockScope rank(thread->rankLock.get());
        VThread_DestroyThread(std::exchange(thread->id, 0));
    }
    thread.reset();
}

bool SVGA_IsThreadRunning() { return isRunning; }

bool SVGA_WantGLLock() { return PostIfRunning(SVGA_REQUEST_GL_LOCK); }
bool SVGA_RunMKSActions() { return PostIfRunning(SVGA_REQUEST_MKS_ACTIONS); }
bool SVGA_CheckCompletion() { return PostIfRunning(SVGA_REQUEST_COMPLETION); }

void SVGA_SyncPhysMem() {
    if (isRunning) {
        // Taking the lock and dropping it at once is the whole point: the thread holds it while it
        // runs commands, so this returns only after such work is over.
        const SVGAUserLockScope lock;
    }
}

// ---- Idleness ----------------------------------------------------------------------------------

bool SVGAThread_HasWork(bool skipFifo) {
    const SVGAShared& svga = *Shared();
    // These count even when the adapter is paused or disabled.
    if (svga.requests != 0 || SVGACheckpoint_IsSyncDue() || svgaConfig.noThreadSleep) {
        return true;
    }
    if (svga.paused != 0 || !svga.IsEnabled()) {
        return false;
    }
    // The same conditions under which SVGA_ConsumeCommands takes anything. If this were looser,
    // RunPasses would spin on work that no pass can take.
    if (svga.fifoOn != 0 && SVGAFence_IsSettled() &&
        ((svga.commandBuffersPending != 0 && svga.consumerStalled == 0) ||
         (!skipFifo && !SVGAFifo_IsIdle()))) {
        return true;
    }
    return svga.cursorMoved != 0;
}

bool SVGA_DeviceBusy() {
    // Unlike SVGAThread_HasWork, this counts queued commands even while paused or while fences are
    // not settled.
    const SVGAShared& svga = *Shared();
    if (svga.fifoOn == 0) {
        return false;
    }
    return !SVGAFifo_IsIdle() || (svga.commandBuffersPending != 0 && svga.consumerStalled == 0) ||
           svga.completionPending != 0;
}

void SVGA_UpdateBusy(bool force) {
    SVGAShared* const svga = Shared();
    if (svga->Get(SVGA_REG_BUSY) != 0) {
        const MXLockScope lock(&svga->regBusyLock);
        // Checked with regBusyLock held, together with the clearing below, so that no other holder
        // of that lock comes between. While commands remain, the waiting processors are left
        // alone, too.
        if (SVGA_DeviceBusy() && !force) {
            return;
        }
        svga->Set(SVGA_REG_BUSY, 0);
        svga->activity = 1;
    }
    if (IsAnyVCPUWaiting()) {
        VCPUSet waiting = {};
        for (size_t i = 0; i < std::size(svga->waitingVCPUs); i++) {
            // Takes and clears each word in one step, so a processor is raised once for each time
            // it has entered itself; one that enters after its word was taken is left for the next
            // call.
            waiting.words[i] = svga->waitingVCPUs[i].exchange(0);
        }
        MonitorAction_RaiseOnSet(MONITOR_ACTION_NOP, waiting);
    }
}
