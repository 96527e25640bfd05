// The monitor's core: it registers with vmmon, keeps the state of the whole machine, and runs the
// loop of each virtual CPU, which alternates between guest code, the exits from it, and the actions
// and messages of the process. monitor/vcpu.h describes the other files.
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/string/str.h"
#include "monitor/clock.h"
#include "monitor/hostParameters.h"
#include "monitor/vcpu.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/time/timeTrackerShared.h"
#include "vmcore/time/vcpuTimes.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/userCalls.h"
#include "vmcore/vcpuProgress.h"
#include "vmcore/vprobe/vprobeShared.h"
#include "vmmon/requests.h"

namespace {

constexpr uint32_t kPanicLeave = 4;       // "monPanicState"
constexpr uint32_t kQuietTicks = 1000;    // milliseconds
constexpr uint32_t kLongestTickMs = 250;  // a fraction of kQuietTicks
constexpr uint8_t kInvalidOpcodeVector = 6;

// ---- The machine -------------------------------------------------------------------------------

// Only out of guest code: system calls of the process's handlers are left alone. A virtual CPU that
// is about to enter looks once more at what it would be kicked for.
void KickFromGuestCode(const MonitorVCPU& vcpu) {
    if (*vcpu.runningInVMM != 0) {
        VMMonGuest_Kick(static_cast<uint32_t>(vcpu.index));
    }
}

using VCPUs = std::vector<std::unique_ptr<MonitorVCPU>>;

// Guest code runs while the gate is open, and "runningInVMM" says on which virtual CPUs. Whoever
// changes what all of them use closes it and waits until they are outside; afterwards it gets their
// attention.
class Gate {
  public:
    [[nodiscard]] bool Enter(const MonitorVCPU& vcpu) {  // false while it is closed
        *vcpu.runningInVMM = 1;
        if (!closed_) {
            return true;
        }
        Leave(vcpu);
        return false;
    }
    void Leave(const MonitorVCPU& vcpu) {
        *vcpu.runningInVMM = 0;
        if (closed_) {  // waking costs a system call
            vcpu.runningInVMM->notify_all();
        }
    }
    void Close(const VCPUs& vcpus) {
        changes_.lock();
        closed_ = true;
        for (const auto& vcpu : vcpus) {
            KickFromGuestCode(*vcpu);
        }
        for (const auto& vcpu : vcpus) {
            vcpu->runningInVMM->wait(1);
        }
    }
    void Open() {
        closed_ = false;
        changes_.unlock();
    }

  private:
    std::mutex changes_;
    std::atomic<bool> closed_ = false;
};

struct Machine {
    explicit Machine(VMMonGuest* guest);

    VCPUs vcpus;
    Gate gate;
    std::atomic<uint64_t> memoryGeneration = 0;  // changes while the gate is closed
    std::atomic<int> prepared = 0;               // virtual CPUs that can take a start-up interrupt
    std::atomic<int> running;                    // those that haven't ended
    std::atomic<int> paused = 0;
    std::atomic<int> stunned = 0;
    std::atomic<int> savesDue = 0;   // virtual CPUs, and one for what they share
    std::atomic<int> resetsDue = 0;  // virtual CPUs, and one for the interrupt controllers
    std::atomic<bool> haltReported = false;
    const uint64_t startCount = MonitorClock_Count();

    std::atomic<int32_t>* const pauseCount;
    std::atomic<uint8_t>* const monPaused;
    std::atomic<uint8_t>* const exiting;
    std::atomic<uint32_t>* const panicState;
    // A CheckpointMode each: what the process wants, and what has been reached.
    std::atomic<uint32_t>* const requestedMode;
    std::atomic<uint32_t>* const currentMode;
    std::atomic<bool> pollDue = false;
    // Guarded by "machineLock": where virtual time began in apparent time, with which it goes on,
    // and the latest that has been read.
    uint64_t virtualTimeStart = 0;
    uint64_t virtualTimeRead = 0;
};

// From the first entry of virtual CPU 0 to the last virtual CPU's end. The clock thread looks at it
// with the lock held.
std::mutex machineLock;
std::unique_ptr<Machine> machine;

Machine::Machine(VMMonGuest* guest)
    : running(static_cast<int>(guest->vcpus.size())),
      pauseCount(kSharedPauseCount.Get()),
      monPaused(kSharedPaused.Get()),
      exiting(kSharedVCPUsExiting.Get()),
      panicState(kSharedPanicState.Get()),
      requestedMode(kSharedRequestedCptState.Get()),
      currentMode(kSharedCurCptState.Get()) {
    MonitorClock_Start();
    for (size_t i = 0; i < guest->vcpus.size(); i++) {
        vcpus.push_back(std::make_unique<MonitorVCPU>(guest, static_cast<int>(i)));
        vcpus.back()->pausedFor = MonitorClock_PausedFor();
    }
}

// ---- Time --------------------------------------------------------------------------------------

// Time is paused at the moment at which the last virtual CPU is. The time of a restored machine
// doesn't go on before all of its virtual CPUs are there.
bool IsTimePaused() {
    return *machine->monPaused != 0 || *machine->currentMode != CHECKPOINT_MODE_IDLE ||
           machine->stunned == machine->running;
}

// The clocks move only here: at each tick, and before the process or the monitor looks at them.
void AdvanceTime() {
    const uint64_t passed = MonitorClock_Advance(PTSC_Get(), IsTimePaused());
    for (const auto& vcpu : machine->vcpus) {
        __atomic_fetch_add(&vcpuTimesPtrs[vcpu->index]->progress, passed, __ATOMIC_RELAXED);
    }
}

void FindVirtualTimeStart(Machine* of) {
    of->virtualTimeStart = MonitorClock_Now() - VCPUProgress_GetCycles(0);
}

// Time has been paused until `letGo` changes what IsTimePaused looks at. The clock thread has slept
// meanwhile, whatever was due: if it woke any earlier, it would still find time paused.
template <typename LetGo>
void ContinueTime(LetGo letGo) {
    {
        const std::lock_guard lock(machineLock);
        if (!IsTimePaused()) {
            return;  // another virtual CPU was quicker
        }
        AdvanceTime();
        FindVirtualTimeStart(machine.get());
        letGo();
    }
    VMMonGuest_WakeClock();
}

// The processors' counters have gone on while time was paused. A guest that finds its clocks to
// disagree no longer uses them.
void FollowTime(MonitorVCPU* vcpu) {
    const uint64_t pausedFor = MonitorClock_PausedFor();
    if (const uint64_t more = pausedFor - std::exchange(vcpu->pausedFor, pausedFor); more != 0) {
        MonitorMSRs_TurnTSCBack(*vcpu, more);
    }
}

// Has the others look at what has changed.
void GetAttentionOfOthers(const MonitorVCPU& self, uint32_t action) {
    for (const auto& vcpu : machine->vcpus) {
        if (vcpu.get() != &self) {
            MonitorAction_Raise(action, vcpu->index);
        }
    }
}

// In the process, until there is something that a virtual CPU serves while it is paused.
void WaitForActions(MonitorVCPU* vcpu) {
    constexpr int32_t kClass = 7;
    struct Arguments {
        int32_t actionClass;
        uint64_t timeoutUs;
    };
    Monitor_NewArguments<Arguments>(vcpu)->actionClass = kClass;
    Monitor_Call(vcpu, USERCALL_WAIT);
}

// ---- Reset -------------------------------------------------------------------------------------
//
// Each virtual CPU resets itself. When the machine is reset, none goes on before all have done so
// and the interrupt controllers, too: the first one would start others, which would then forget it.

void KeepResetState(MonitorVCPU* vcpu) {
    MonitorResetState& state = vcpu->resetState;
    MONITOR_ASK(vcpu, KVM_GET_REGS, &state.regs);
    MONITOR_ASK(vcpu, KVM_GET_SREGS, &state.sregs);
    MONITOR_ASK(vcpu, KVM_GET_XSAVE, &state.extended);
    if (vcpu->unit.Request(KVM_GET_XCRS, &state.xcrs) != 0) {
        state.xcrs.nr_xcrs = 0;
    }
    MONITOR_ASK(vcpu, KVM_GET_VCPU_EVENTS, &state.events);
    MONITOR_ASK(vcpu, KVM_GET_DEBUGREGS, &state.debugRegs);
    MONITOR_ASK(vcpu, KVM_GET_LAPIC, &state.lapic);
    MONITOR_ASK(vcpu, KVM_GET_MP_STATE, &state.mpState);
    MonitorMSRs_Init(vcpu);
}

void Reset(MonitorVCPU* vcpu) {
    MonitorRegisters_FinishAccess(vcpu);
    MonitorResetState& state = vcpu->resetState;
    MONITOR_ASK(vcpu, KVM_SET_SREGS, &state.sregs);
    MONITOR_ASK(vcpu, KVM_SET_REGS, &state.regs);
    if (state.xcrs.nr_xcrs != 0) {
        MONITOR_ASK(vcpu, KVM_SET_XCRS, &state.xcrs);
    }
    MONITOR_ASK(vcpu, KVM_SET_XSAVE, &state.extended);
    MONITOR_ASK(vcpu, KVM_SET_DEBUGREGS, &state.debugRegs);
    MONITOR_ASK(vcpu, KVM_SET_LAPIC, &state.lapic);
    MONITOR_ASK(vcpu, KVM_SET_VCPU_EVENTS, &state.events);
    MONITOR_ASK(vcpu, KVM_SET_MP_STATE, &state.mpState);
    MonitorMSRs_Reset(*vcpu);
    vcpu->run->s.regs.regs = state.regs;
    vcpu->run->kvm_dirty_regs = 0;
    vcpu->registersShared = false;
    vcpu->halted = false;
    machine->haltReported = false;
}

void ResetAll(const MonitorVCPU& self) {
    int none = 0;
    if (!machine->resetsDue.compare_exchange_strong(none,
                                                    static_cast<int>(machine->vcpus.size()) + 1)) {
        return;  // nobody has gone on since
    }
    for (const auto& vcpu : machine->vcpus) {
        vcpu->resetDue = true;
    }
    GetAttentionOfOthers(self, MONITOR_ACTION_NOP);
}

// True when the virtual CPU has waited for others: it looks at its actions again.
bool FollowReset(MonitorVCPU* vcpu) {
    if (machine->resetsDue == 0) {
        return false;
    }
    if (vcpu->resetDue.exchange(false)) {
        Reset(vcpu);
        if (--machine->resetsDue == 1 && vcpu->index != 0) {
            MonitorAction_Raise(MONITOR_ACTION_NOP, 0);
        }
    }
    if (vcpu->index == 0 && machine->resetsDue == 1) {
        MonitorInterrupts_Reset(*vcpu);
        machine->resetsDue = 0;
        GetAttentionOfOthers(*vcpu, MONITOR_ACTION_NOP);
        return false;
    }
    WaitForActions(vcpu);
    return true;
}

// ---- Start -------------------------------------------------------------------------------------

// The guest's TSC has the machine's frequency where the host can scale, else the host's.
void SetTSCFrequency(const MonitorVCPU& vcpu) {
    const uint64_t hz = *kSharedApparentHz.Get();
    if (hz == ptscInfo.hz) {
        return;
    }
    if (vcpu.guest->host.RequestValue(KVM_CHECK_EXTENSION, KVM_CAP_TSC_CONTROL) <= 0 ||
        vcpu.unit.RequestValue(KVM_SET_TSC_KHZ, (hz + 500) / 1000) != 0) {
        Log("vcpu-%d: the TSC runs at %lu Hz instead of %lu.\n", vcpu.index, ptscInfo.hz, hz);
        return;
    }
    MonitorMSRs_Set(vcpu, kMonitorTSC, 0);  // its offset was made for the speed of the host
}

// ---- Checkpoints -------------------------------------------------------------------------------
//
// Every virtual CPU stands. The last one to do so has virtual CPU 0 follow the modes that the
// process asks for, until that is "idle".
//
// The state is only saved when all stand, since they send each other interrupts until then; and it
// is saved again before the process writes it out, since devices raise interrupts while they
// complete their I/O.

void Stand(MonitorVCPU* vcpu) {
    AdvanceTime();  // which may be paused from now on
    vcpu->stunned = true;
    if (++machine->stunned == machine->running) {
        MonitorAction_Raise(MONITOR_ACTION_NOP, 0);
    }
}

// A repeated message may come late, when the machine runs again.
void Stun(MonitorVCPU* vcpu) {
    if (!vcpu->stunned && *machine->requestedMode != CHECKPOINT_MODE_IDLE) {
        MonitorDebugger_ReturnRegisters(vcpu);
        Monitor_FinishExits(vcpu);
        Stand(vcpu);
    }
}

void SaveIfDue(MonitorVCPU* vcpu) {
    if (vcpu->saveDue.exchange(false)) {
        MonitorCheckpoint_SaveVCPU(vcpu);
        if (--machine->savesDue == 1 && vcpu->index != 0) {
            MonitorAction_Raise(MONITOR_ACTION_NOP, 0);
        }
    }
}

// On virtual CPU 0, again and again. False while others are still saving themselves.
bool SaveAll(MonitorVCPU* vcpu) {
    if (machine->savesDue == 0) {
        machine->savesDue = static_cast<int>(machine->vcpus.size()) + 1;
        for (const auto& each : machine->vcpus) {
            each->saveDue = true;
        }
        GetAttentionOfOthers(*vcpu, MONITOR_ACTION_NOP);
        SaveIfDue(vcpu);
    }
    if (machine->savesDue != 1) {
        return false;
    }
    {
        // A tick that began earlier may still move the clocks.
        const std::lock_guard lastTick(machineLock);
    }
    AdvanceTime();  // the state tells how far the TSCs are ahead of it
    MonitorCheckpoint_SaveMachine(vcpu, machine->vcpus);
    machine->savesDue = 0;
    return true;
}

void ReportMode(MonitorVCPU* vcpu, uint32_t mode) {
    *Monitor_NewArguments<uint32_t>(vcpu) = mode;
    Monitor_Call(vcpu, USERCALL_CHECKPOINT_MODE);
}

void GoOn(MonitorVCPU* vcpu) {
    ContinueTime([] {
        *machine->currentMode = CHECKPOINT_MODE_IDLE;
        machine->stunned = 0;
    });
    for (const auto& other : machine->vcpus) {
        other->stunned = false;
    }
    GetAttentionOfOthers(*vcpu, MONITOR_ACTION_NOP);
    // Those that were still paused have ignored the message of another stun.
    if (*machine->requestedMode == CHECKPOINT_MODE_STUNNING) {
        MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_CHECKPOINT));
    }
}

// A machine may have more virtual CPUs than its checkpoint: those begin as new ones do.
bool IsInCheckpoint(const MonitorVCPU& vcpu) {
    const auto& reached = *kSharedCptVCPUs.Get();
    return (reached.words[vcpu.index / 64] >> vcpu.index % 64 & 1) != 0;
}

// On virtual CPU 0.
void FollowCheckpoint(MonitorVCPU* vcpu) {
    if (machine->stunned != machine->running) {
        return;
    }
    if (*machine->currentMode == CHECKPOINT_MODE_RESTORING) {
        MonitorCheckpoint_LoadMachine(vcpu);
        ReportMode(vcpu, CHECKPOINT_MODE_RESTORING);
        *machine->requestedMode = CHECKPOINT_MODE_IDLE;  // before the process asks for more
        ReportMode(vcpu, CHECKPOINT_MODE_RESTORE_SYNC);
        GoOn(vcpu);
        return;
    }
    const uint32_t mode = *machine->requestedMode;
    if (mode == *machine->currentMode) {
        return;
    }
    if (mode == CHECKPOINT_MODE_IDLE) {
        GoOn(vcpu);
        return;
    }
    if ((mode == CHECKPOINT_MODE_STUNNING || mode == CHECKPOINT_MODE_SAVING) && !SaveAll(vcpu)) {
        return;
    }
    if (mode == CHECKPOINT_MODE_STUNNING) {
        MonitorMemory_ReportWritten(vcpu);
    }
    *machine->currentMode = mode;
    ReportMode(vcpu, mode);
}

// ---- Messages ----------------------------------------------------------------------------------

// Every virtual CPU gets the message of a new generation; the first one does the work. A generation
// of 0 stands for a change within the present one.
void TakeMemoryMap(MonitorVCPU* vcpu, uint64_t generation) {
    if (generation != 0 && generation <= machine->memoryGeneration) {
        return;
    }
    const auto request = [&](PhysMemRequestType type) {
        Monitor_NewArguments<PhysMemRequest>(vcpu)->type = type;
        Monitor_Call(vcpu, USERCALL_PHYS_MEM);
    };
    machine->gate.Close(machine->vcpus);
    if (generation == 0 || generation > machine->memoryGeneration) {
        machine->memoryGeneration = std::max(generation, machine->memoryGeneration.load());
        if (generation != 0) {
            request(PHYSMEM_REQUEST_ACQUIRE_LOCKS);
            request(PHYSMEM_REQUEST_REBUILD);
            request(PHYSMEM_REQUEST_RELEASE_LOCKS);
        }
        MonitorMemory_Load(vcpu);  // without the locks: it may wait for the host's memory
    }
    machine->gate.Open();
    GetAttentionOfOthers(*vcpu, MONITOR_ACTION_NOP);
}

using LoggedNumbers = std::atomic<uint64_t>[2];  // a bit for each
LoggedNumbers loggedMessages;
LoggedNumbers loggedActions;

void LogDropped(const char* what, uint32_t number, LoggedNumbers* logged) {
    const uint64_t bit = uint64_t{1} << number % 64;
    if (((*logged)[number / 64 % 2].fetch_or(bit) & bit) == 0) {
        Log("The monitor doesn't serve %s %u.\n", what, number);
    }
}

void RunSTCallback(MonitorVCPU* vcpu, const ChannelMsg& msg) {
    auto* const request = Monitor_NewArguments<STRequest>(vcpu);
    memcpy(request->payload, msg.payload, sizeof request->payload);
    request->index = static_cast<uint8_t>(msg.channel);
    Monitor_Call(vcpu, USERCALL_ST_CALLBACK);
}

void ServeMessage(MonitorVCPU* vcpu, const MonitorActionMsg& msg) {
    switch (msg.Kind()) {
        case MONITOR_MSG_CHANNEL:
        case MONITOR_MSG_CHANNEL_FLAGGED:
            MonitorHalves_ServeChannel(vcpu, msg.As<ChannelMsg>());
            break;
        case MONITOR_MSG_RESET:
            if (msg.As<uint32_t>() != 0) {
                ResetAll(*vcpu);
            } else {
                Reset(vcpu);
            }
            break;
        case MONITOR_MSG_CHECKPOINT:
            Stun(vcpu);
            break;
        case MONITOR_MSG_A20:
            TakeMemoryMap(vcpu, 0);
            break;
        case MONITOR_MSG_MEMORY_MAP:
            TakeMemoryMap(vcpu, msg.As<uint64_t>());
            break;
        case MONITOR_MSG_CPU_SIGNAL:
            MonitorInterrupts_Signal(*vcpu, msg.As<IntrSignalMsg>());
            break;
        case MONITOR_MSG_MSI:
        case MONITOR_MSG_MSI_SPECIAL:
            MonitorInterrupts_SendMSI(*vcpu, msg.As<IntrMSIMsg>());
            break;
        case MONITOR_MSG_PCI_ROUTE:
            MonitorInterrupts_UpdateRoute(*vcpu, msg.As<IntrRouteMsg>());
            break;
        case MONITOR_MSG_ST_CALLBACK:
            RunSTCallback(vcpu, msg.As<ChannelMsg>());
            break;
        case MONITOR_MSG_POLL_DEADLINE:
            VMMonGuest_WakeClock();
            break;
        case MONITOR_MSG_VPROBE:
            MonitorVProbe_Serve(vcpu, msg.As<VProbeMsg>());
            break;
        case MONITOR_MSG_PAGES_CHANGED:  // nothing here depends on what pages hold
            break;
        case MONITOR_MSG_IO_SPACE:
            Monitor_Call(vcpu, USERCALL_COMPACT_PORTS);
            break;
        default:
            LogDropped("messages of kind", msg.Kind(), &loggedMessages);
    }
}

// In order; the handlers run without the ring's lock.
void ServeMessages(MonitorVCPU* vcpu) {
    MonitorActionShared* const actions = vcpu->actions;
    for (;;) {
        MX_Lock(&actions->ringLock);
        if (actions->count == 0 && actions->overflowCount != 0) {
            Monitor_Call(vcpu, USERCALL_REFILL_MESSAGES);
        }
        if (actions->count == 0) {
            MX_Unlock(&actions->ringLock);
            return;
        }
        const MonitorActionMsg msg = actions->ring[actions->head];
        actions->head = (actions->head + 1) % kMonitorActionRingSlots;
        actions->count--;
        MX_Unlock(&actions->ringLock);
        ServeMessage(vcpu, msg);
    }
}

// ---- Actions -----------------------------------------------------------------------------------

// False when the virtual CPU is to end.
bool ServeAction(MonitorVCPU* vcpu, uint32_t action) {
    switch (action) {
        case MONITOR_ACTION_EXIT:
            if (machine->exiting->exchange(1) == 0) {
                GetAttentionOfOthers(*vcpu, MONITOR_ACTION_EXIT);
            }
            return false;
        case MONITOR_ACTION_MESSAGES:
            ServeMessages(vcpu);
            break;
        case MONITOR_ACTION_INTR:
            MonitorInterrupts_UpdateLines(*vcpu);
            break;
        case MONITOR_ACTION_MACHINE_CHECK:
            MonitorMachineCheck_Serve(vcpu);
            break;
        case MONITOR_ACTION_RELEASE_REQUESTS:
            MonitorMemory_ReleasePages(vcpu);
            break;
        case MONITOR_ACTION_PAUSE:
            GetAttentionOfOthers(*vcpu, MONITOR_ACTION_NOP);
            break;
        case MONITOR_ACTION_NOP:
        case MONITOR_ACTION_CONTROL_FLAGS:  // read where they matter
            break;
        default:
            LogDropped("action", action, &loggedActions);
    }
    return true;
}

bool ServeActions(MonitorVCPU* vcpu) {
    while (vcpu->actions->anyPending != 0) {
        vcpu->actions->anyPending = 0;  // before the actions are looked at
        for (uint32_t word = 0; word < 2; word++) {
            for (uint64_t bits = vcpu->actions->pending[word].exchange(0); bits != 0;
                 bits &= bits - 1) {
                const uint32_t bit = static_cast<uint32_t>(__builtin_ctzll(bits));
                if (!ServeAction(vcpu, word * 64 + bit)) {
                    return false;
                }
            }
        }
    }
    return true;
}

// KVM's timer has gone on while the machine's time was paused. Setting its state makes KVM forget
// the interrupts that it would catch up on.
void DropMissedTicks(const MonitorVCPU& vcpu) {
    kvm_pit_state2 state = {};
    if (vcpu.guest->vm.Request(KVM_GET_PIT2, &state) == 0) {
        vcpu.guest->vm.Request(KVM_SET_PIT2, &state);
    }
}

// True when the virtual CPU has waited: it looks at its actions again.
bool WaitWhilePaused(MonitorVCPU* vcpu) {
    if (vcpu->stunned) {
        SaveIfDue(vcpu);
    }
    if (vcpu->index == 0 && vcpu->stunned) {
        FollowCheckpoint(vcpu);
    }
    const bool isHeld = MonitorDebugger_Holds(vcpu);
    if (*machine->pauseCount <= 0 && !vcpu->stunned && !isHeld) {
        // The process sets it, too, for a pause during the power-on that may end unnoticed here.
        if (*machine->monPaused != 0) {
            ContinueTime([] { *machine->monPaused = 0; });
        }
        if (std::exchange(vcpu->paused, false)) {
            machine->paused--;
            if (vcpu->index == 0) {
                DropMissedTicks(*vcpu);
            }
        }
        return false;
    }
    if (!std::exchange(vcpu->paused, true)) {
        AdvanceTime();  // which may be paused from now on
        if (++machine->paused == machine->running) {
            *machine->monPaused = 1;
        }
    }
    if (isHeld && !vcpu->stunned) {
        MonitorDebugger_Stop(vcpu);
    }
    WaitForActions(vcpu);
    return true;
}

// ---- Guest code --------------------------------------------------------------------------------

// A halted processor without interrupts stays so; those that were never started don't count.
bool IsStuck(MonitorVCPU* vcpu) {
    kvm_mp_state state = {};
    MONITOR_ASK(vcpu, KVM_GET_MP_STATE, &state);
    return state.mp_state == KVM_MP_STATE_UNINITIALIZED ||
           state.mp_state == KVM_MP_STATE_INIT_RECEIVED ||
           (state.mp_state == KVM_MP_STATE_HALTED && vcpu->run->if_flag == 0);
}

void LookForHalt(MonitorVCPU* vcpu) {
    vcpu->halted = IsStuck(vcpu);
    if (!vcpu->halted) {
        machine->haltReported = false;
    } else if (std::ranges::all_of(machine->vcpus,
                                   [](const auto& other) { return other->halted.load(); }) &&
               !machine->haltReported.exchange(true)) {
        Monitor_Call(vcpu, USERCALL_HALTED);
    }
}

void ServeShutdown(MonitorVCPU* vcpu) {
    Monitor_NewArguments<uint64_t>(vcpu);
    Monitor_Call(vcpu, USERCALL_TRIPLE_FAULT);
    ResetAll(*vcpu);
}

// With the instruction that KVM can't emulate, if it is that, among the data.
std::string DescribeInternalError(const MonitorVCPU& vcpu) {
    const kvm_run& run = *vcpu.run;
    kvm_sregs sregs = {};  // not in the run record
    vcpu.unit.Request(KVM_GET_SREGS, &sregs);
    std::string text =
        Str_AsprintfOrPanic("KVM can't go on: suberror %u at %04x:%llx, data",
                            run.internal.suberror, sregs.cs.selector, run.s.regs.regs.rip);
    const size_t count = std::min<size_t>(run.internal.ndata, std::size(run.internal.data));
    for (const __u64 word : std::span(run.internal.data, count)) {
        text += Str_AsprintfOrPanic(" %llx", word);
    }
    return text;
}

// KVM emulates only some instructions, and a guest can make it meet the others at will, for example
// by using them on a device's registers. That is the guest's problem, not the end of the machine.
void ServeInternalError(MonitorVCPU* vcpu) {
    if (vcpu->run->internal.suberror != KVM_INTERNAL_ERROR_EMULATION) {
        Monitor_Fail(vcpu, DescribeInternalError(*vcpu));
    }
    if (!std::exchange(vcpu->emulationFailureLogged, true)) {
        Log("vcpu-%d: %s; the guest gets an invalid opcode exception\n", vcpu->index,
            DescribeInternalError(*vcpu).c_str());
    }
    kvm_vcpu_events events = {};
    MONITOR_ASK(vcpu, KVM_GET_VCPU_EVENTS, &events);
    events.exception = {};
    events.exception.injected = 1;
    events.exception.nr = kInvalidOpcodeVector;
    events.flags = 0;  // leaves alone what other threads may have queued meanwhile
    MONITOR_ASK(vcpu, KVM_SET_VCPU_EVENTS, &events);
}

// Runs guest code until something is to be done. A kick that came before the gate and the actions
// were looked at is forgotten; one that comes later keeps KVM from entering.
void RunGuestCode(MonitorVCPU* vcpu) {
    MonitorRegisters_TakeBack(vcpu);
    __atomic_store_n(&vcpu->run->immediate_exit, 0, __ATOMIC_RELAXED);  // the gate is a barrier
    if (!machine->gate.Enter(*vcpu)) {
        WaitForActions(vcpu);
        return;
    }
    int result = -1;
    int error = EINTR;
    const bool mainLoopWaits = vcpu->index == 0 && machine->pollDue;
    if (mainLoopWaits) {
        machine->pollDue = false;
    }
    if (!mainLoopWaits && vcpu->actions->anyPending == 0 && *machine->panicState != kPanicLeave) {
        result = vcpu->unit.Request(KVM_RUN);
        error = errno;
        vcpu->hasRegisters = true;
        if (result < 0) {  // KVM may leave the reason that has been served
            vcpu->run->exit_reason = KVM_EXIT_INTR;
        }
    }
    machine->gate.Leave(*vcpu);
    AdvanceTime();
    if (*machine->panicState == kPanicLeave) {
        Monitor_Call(vcpu, USERCALL_NOTHING);  // the process keeps the thread
    }
    if (mainLoopWaits) {
        Monitor_Call(vcpu, USERCALL_WAKE_MAIN_LOOP);
    }
    if (result >= 0) {
        if (vcpu->halted) {
            vcpu->halted = false;
        }
        vcpu->quietTicks.store(0, std::memory_order_relaxed);
        Monitor_ServeExit(vcpu);
    } else if (error == EINTR || error == EAGAIN) {
        if (vcpu->quietTicks >= kQuietTicks) {
            vcpu->quietTicks = 0;
            LookForHalt(vcpu);
        }
    } else {
        Monitor_Fail(vcpu, std::string("KVM_RUN: ") + Err_ErrnoToString(error));
    }
}

// The guest begins on virtual CPU 0, which starts the others with interrupts. True when it has
// waited for them: it looks at its actions again.
bool WaitForOthers(MonitorVCPU* vcpu) {
    if (vcpu->index != 0 || machine->prepared == static_cast<int>(machine->vcpus.size())) {
        return false;
    }
    WaitForActions(vcpu);
    return true;
}

void RunMonitor(void* data) {
    auto* const vcpu = static_cast<MonitorVCPU*>(data);
    vcpu->actions->kickMode = MONITOR_KICK_ALWAYS;
    SetTSCFrequency(*vcpu);
    MonitorCPUID_Init(vcpu);
    MonitorMachineCheck_Init(*vcpu);
    KeepResetState(vcpu);
    MonitorRegisters_Init(vcpu);
    if (++machine->prepared == static_cast<int>(machine->vcpus.size())) {
        MonitorAction_Raise(MONITOR_ACTION_NOP, 0);
    }
    if (vcpu->index == 0) {
        TakeMemoryMap(vcpu, 0);
        MonitorHalves_Start(vcpu);
    }
    if (*machine->currentMode == CHECKPOINT_MODE_RESTORING) {  // KVM reads page tables, too
        if (IsInCheckpoint(*vcpu)) {
            MonitorCheckpoint_LoadVCPU(vcpu, machine->startCount);
        } else {
            MonitorCheckpoint_AddVCPU(*vcpu, machine->startCount);
        }
        Stand(vcpu);
    }
    if (vcpu->index == 0) {
        Monitor_Call(vcpu, USERCALL_START_OTHERS);
        Monitor_Call(vcpu, USERCALL_STARTED);
        if (*machine->currentMode != CHECKPOINT_MODE_RESTORING) {
            MonitorDebugger_Start(vcpu);
        }
    }
    while (ServeActions(vcpu)) {
        if (!WaitForOthers(vcpu) && !FollowReset(vcpu) && !WaitWhilePaused(vcpu)) {
            if (vcpu->index == 0) {
                MonitorTimer::ExpireDue(vcpu);
            }
            if (MonitorPIIX4_IsAsleep(vcpu)) {
                WaitForActions(vcpu);
                AdvanceTime();
            } else {
                FollowTime(vcpu);
                RunGuestCode(vcpu);
            }
        }
    }
    vcpu->ended = true;
    Monitor_Call(vcpu, USERCALL_END_THREAD);
}

// ---- What vmmon calls ----------------------------------------------------------------------

int RunVCPU(VMMonGuest* guest, int index) {
    if (index == 0 && machine == nullptr) {
        MonitorInterrupts_Init(*guest);
        MonitorHalves_Bind();
        auto created = std::make_unique<Machine>(guest);
        FindVirtualTimeStart(created.get());
        const std::lock_guard lock(machineLock);
        machine = std::move(created);
    }
    MonitorVCPU& vcpu = *machine->vcpus[static_cast<size_t>(index)];
    vcpu.fiber.Resume();
    const int call = vcpu.call;
    if (vcpu.ended && --machine->running == 0) {
        const std::lock_guard lock(machineLock);
        machine.reset();
        MonitorMemory_Forget();
    }
    return call;
}

// True once for a deadline.
bool IsPollDue() {
    VCPUTimes& times = *vcpuTimesPtrs[0];
    uint64_t due = __atomic_load_n(&times.pollDeadline, __ATOMIC_RELAXED);
    return due != 0 && VCPUProgress_GetCycles(0) >= due &&
           __atomic_compare_exchange_n(&times.pollDeadline, &due, uint64_t{INT64_MAX}, false,
                                       __ATOMIC_RELAXED, __ATOMIC_RELAXED);
}

// Whoever looks at the clocks advances them. So without a deadline ahead, there is nothing to do
// but to look for processors that have halted for good.
uint32_t MsUntilNextTick() {
    uint64_t cycles = UINT64_MAX;
    const auto consider = [&](uint64_t due, uint64_t now) {
        cycles = std::min(cycles, due - std::min(due, now));
    };
    if (const uint64_t due = __atomic_load_n(&vcpuTimesPtrs[0]->pollDeadline, __ATOMIC_RELAXED);
        due != 0) {
        consider(due, VCPUProgress_GetCycles(0));
    }
    if (const uint64_t due = MonitorTimer::EarliestDeadline(); due != UINT64_MAX) {
        consider(due, TimeTracker_GetApparentTime());
    }
    const uint64_t cyclesPerMs = std::max<uint64_t>(*kSharedApparentHz.Get() / 1000, 1);
    return IsTimePaused() ? kLongestTickMs
                          : static_cast<uint32_t>(
                                std::min<uint64_t>(cycles / cyclesPerMs, kLongestTickMs - 1) + 1);
}

uint32_t Tick(VMMonGuest*, uint32_t elapsedMs) {
    const std::lock_guard lock(machineLock);
    if (machine == nullptr) {
        return kLongestTickMs;
    }
    AdvanceTime();
    if (IsPollDue()) {
        machine->pollDue = true;
        KickFromGuestCode(*machine->vcpus[0]);
    } else if (MonitorTimer::IsAnyDue()) {
        KickFromGuestCode(*machine->vcpus[0]);
    }
    for (const auto& vcpu : machine->vcpus) {
        if (vcpu->quietTicks.fetch_add(elapsedMs) % kQuietTicks + elapsedMs >= kQuietTicks) {
            KickFromGuestCode(*vcpu);
        }
    }
    return MsUntilNextTick();
}

// Without the clock's lock, which comes before others that the caller may hold.
uint64_t ReadVirtualCycles() {
    const std::lock_guard lock(machineLock);
    const uint64_t counted = VCPUProgress_GetCycles(0);
    if (machine == nullptr) {
        return counted;
    }
    const uint64_t now = MonitorClock_Now();  // before the look at the pause, which may begin
    const auto ahead = static_cast<int64_t>(now - machine->virtualTimeStart - counted);
    const uint64_t cycles =
        IsTimePaused() ? counted : counted + static_cast<uint64_t>(std::max<int64_t>(ahead, 0));
    // The clocks don't count the moment between their last advance and a pause.
    machine->virtualTimeRead = std::max(machine->virtualTimeRead, cycles);
    return machine->virtualTimeRead;
}

void FetchSystemRegisters() {
    if (const int vcpu = QEV_GetCurrentVCPU(); vcpu >= 0 && machine != nullptr) {
        MonitorRegisters_ShareSystem(machine->vcpus[static_cast<size_t>(vcpu)].get());
    }
}

constexpr VMMonMonitor kMonitor = {
    .hostParameters = kMonitorHostParameters,
    .runVCPU = RunVCPU,
    .tick = Tick,
};
[[maybe_unused]] const bool registered = [] {
    VMMonGuest_SetMonitor(&kMonitor);
    vcFetchSystemRegisters = FetchSystemRegisters;
    vmTimeReadCycles = ReadVirtualCycles;
    return true;
}();

}  // namespace

MonitorVCPU::MonitorVCPU(VMMonGuest* vmmonGuest, int number)
    : guest(vmmonGuest),
      index(number),
      unit(vmmonGuest->vcpus[static_cast<size_t>(number)].unit),
      run(vmmonGuest->vcpus[static_cast<size_t>(number)].run),
      actions(kSharedActions.Get(number)),
      runningInVMM(kSharedRunningInVMM.Get(number)),
      registers(kSharedContext.Get(number)),
      block(kSharedUserCallBlock.Get(number)),
      fiber(RunMonitor, this) {}

void Monitor_Fail(MonitorVCPU* vcpu, const std::string& reason) {
    Log("vcpu-%d: %s\n", vcpu->index, reason.c_str());
    Monitor_NewArguments<uint64_t>(vcpu);  // no check of the monitor's image
    Monitor_Call(vcpu, USERCALL_RECORD_FAILURE);
    Monitor_Call(vcpu, USERCALL_PANIC_EXIT);
}

void Monitor_ServeExit(MonitorVCPU* vcpu) {
    const kvm_run& run = *vcpu->run;
    MonitorVProbe_Fire(vcpu, VProbeStatic::HV_Exit, run.exit_reason);
    switch (run.exit_reason) {
        case KVM_EXIT_IO:
            MonitorAccess_ServePort(vcpu);
            break;
        case KVM_EXIT_MMIO:
            MonitorAccess_ServeMMIO(vcpu);
            break;
        case KVM_EXIT_DEBUG:
            MonitorDebugger_ServeExit(vcpu);
            break;
        case KVM_EXIT_SHUTDOWN:
            ServeShutdown(vcpu);
            break;
        case KVM_EXIT_INTERNAL_ERROR:
            ServeInternalError(vcpu);
            break;
        case KVM_EXIT_FAIL_ENTRY:
            Monitor_Fail(vcpu, Str_AsprintfOrPanic("KVM can't enter the guest: reason %#llx",
                                                   run.fail_entry.hardware_entry_failure_reason));
            break;
        default:
            Monitor_Fail(vcpu, "KVM gave up for reason " + std::to_string(run.exit_reason));
    }
}

void Monitor_FinishExits(MonitorVCPU* vcpu) {
    do {
        MonitorRegisters_TakeBack(vcpu);
    } while (MonitorRegisters_FinishExit(vcpu));
}

UserCallBlock* Monitor_GetCallBlock(MonitorVCPU* vcpu) { return vcpu->block; }

void Monitor_Call(MonitorVCPU* vcpu, int number) {
    MonitorRegisters_Share(vcpu);
    vcpu->call = number;
    vcpu->fiber.Suspend();
}
