// KVM_RUN. It keeps KVM's rules:
//
// - What the guest has read from a port or from memory arrives when the virtual CPU is entered
//   again, even with "immediate_exit" set. If registers are set before that, the value is lost.
// - REP INS may ask for several elements at once; REP OUTS leaves for each.
// - A virtual CPU that awaits its first INIT blocks, and then returns EAGAIN.
// - A halted one stays inside until an interrupt or a kick comes.
#include "vmmon/soft/vcpu.h"

#include <algorithm>
#include <utility>

#include "lib/misc/host/hostinfo.h"
#include "vmmon/soft/instructions/segments.h"
#include "vmmon/soft/memory.h"
#include "vmmon/soft/model.h"

namespace soft {
namespace {

constexpr int32_t kBlocksBetweenClocks = 2000;
// A processor that has slept for nearly all of this time gives its memory back.
constexpr uint64_t kRestNs = 60'000'000'000;
constexpr uint64_t kMostBusyNs = kRestNs / 20;

}  // namespace

VCPU::VCPU(Machine* machine, uint8_t apicId, SoftCompiling compiling)
    : machine_(*machine),
      apicId_(apicId),
      apic_(apicId, &attention_),
      codeShare_(&machine->codePool, &attention_),
      blocks_(compiling),
      mpState_(apicId == 0 ? KVM_MP_STATE_RUNNABLE : KVM_MP_STATE_UNINITIALIZED) {
    cpu_.supervisorTLB = &supervisorTLB_;
    cpu_.userTLB = &userTLB_;
    cpu_.slots = &machine->slots;
    cpu_.codeWatch = &machine->codeWatch;
    cpu_.codeShare = &codeShare_;
    cpu_.chips = &machine->chips;
    cpu_.apic = &apic_;
    cpu_.physicalBits = PhysicalBitsOf({});
    cpu_.mode.missing = MissingFeatures({});
    PowerOnCPU(cpu_);
    cpu_.msrs.tscOffset = machine->firstTSCOffset;
    machine->chips.Add(&apic_);
    machine->codeWatch.Add(&watching_);
}

void VCPU::Kick() {
    __atomic_store_n(&RunRecord()->immediate_exit, 1, __ATOMIC_SEQ_CST);
    attention_.Raise(Attention::kLook);
}

bool VCPU::IsKicked() {
    return __atomic_load_n(&RunRecord()->immediate_exit, __ATOMIC_SEQ_CST) != 0;
}

void VCPU::AddNMIs(uint8_t count) {
    const int most = cpu_.nmiBlocked ? kMaxNMIs - 1 : kMaxNMIs;
    pendingNMIs_ = static_cast<uint8_t>(std::min(pendingNMIs_ + count, most));
}

void VCPU::TakeSignals() {
    const Signals signals = machine_.chips.TakeSignals(&apic_);
    if (signals.init) {
        InitCPU(cpu_);
        cpu_.exits.ForgetAnswers();
        pendingNMIs_ = 0;
        injected_.reset();
        mpState_ = (apic_.Base() & kApicBaseIsBoot) != 0 ? KVM_MP_STATE_RUNNABLE
                                                         : KVM_MP_STATE_INIT_RECEIVED;
    }
    if (signals.startVector && mpState_ == KVM_MP_STATE_INIT_RECEIVED) {
        GoTo(cpu_, {RealSegment(cpu_, CS, static_cast<uint16_t>(*signals.startVector << 8)), 0, 0});
        mpState_ = KVM_MP_STATE_RUNNABLE;
    }
    AddNMIs(signals.nmis);
}

void VCPU::Attend(Executing* executing) {
    const uint32_t reasons = attention_.Take();
    if ((reasons & Attention::kMemory) != 0) {
        executing->unlock();
        const std::lock_guard turn(machine_.changing);
        executing->lock();
        DropTranslations(cpu_);
    }
    if ((reasons & Attention::kCode) != 0) {
        blocks_.YieldCode();
    }
    if ((reasons & Attention::kSignals) != 0) {
        TakeSignals();
    }
    machine_.codeWatch.Attend(&watching_, &supervisorTLB_, &userTLB_);
}

void VCPU::CompleteAccess() {
    Exits& exits = cpu_.exits;
    if (cpu_.RIP() != askingRIP_) {
        exits.ForgetAnswers();
        return;
    }
    const std::optional<kvm_regs> set =
        registersSet_ ? std::optional(GetRegisters()) : std::nullopt;
    exits.TakeAnswer();
    Blocks::Step(cpu_);
    if (exits.AwaitsAnswer()) {
        return;
    }
    exits.ForgetAnswers();
    if (set) {
        const uint64_t rip = cpu_.RIP();
        SetRegisters(*set);
        cpu_.RIP() = rip;
    }
}

std::optional<Event> VCPU::TakeEvent() {
    if (injected_) {
        return std::exchange(injected_, std::nullopt);
    }
    if (cpu_.shadow != 0 || cpu_.debugging.holdsInterrupts) {
        return {};
    }
    if (pendingNMIs_ != 0 && !cpu_.nmiBlocked) {
        pendingNMIs_--;
        cpu_.nmiBlocked = true;
        return Event{kNMI, Source::Interrupt};
    }
    if ((cpu_.systemFlags & kIF) != 0 && apic_.HasInterrupt()) {
        if (const std::optional<uint8_t> vector = machine_.chips.Acknowledge(&apic_)) {
            return Event{*vector, Source::Interrupt};
        }
    }
    return {};
}

void VCPU::LookAtClocks() {
    cpu_.budget = kBlocksBetweenClocks;
    if (const uint64_t deadlineNs = apic_.DeadlineNs();
        deadlineNs != kNever && deadlineNs <= Hostinfo_MonotonicTimeNS()) {
        machine_.chips.RunTimers(&apic_);
    }
}

// Until the processor has to look at something. What it has compiled can take a hundred megabytes,
// and is soon made again.
void VCPU::SleepAndGiveBack() {
    const uint64_t before = Hostinfo_MonotonicTimeNS();
    attention_.Sleep(std::min(apic_.DeadlineNs(), restStartNs_ + kRestNs));
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    sleptNs_ += now - before;
    const bool isTried = !machine_.codeWatch.Waits();
    if (now - restStartNs_ >= kRestNs || isTried) {
        if (now - restStartNs_ - sleptNs_ <= kMostBusyNs || isTried) {
            blocks_.GiveBack(cpu_);
        }
        restStartNs_ = now;
        sleptNs_ = 0;
    }
}

void VCPU::Sleep(Executing* executing) {
    executing->unlock();
    watching_.Leave();
    SleepAndGiveBack();
    watching_.Enter();  // whose loop calls Attend next
    executing->lock();
    LookAtClocks();
}

// One instruction. A halted processor first waits for an interrupt, whose handler comes later if
// the debugger holds interrupts back.
void VCPU::StepForDebugger(Executing* executing) {
    const bool hasInterrupt =
        pendingNMIs_ != 0 || ((cpu_.systemFlags & kIF) != 0 && apic_.HasInterrupt());
    if (cpu_.halted && !hasInterrupt) {
        Sleep(executing);
        return;
    }
    cpu_.halted = false;
    if (cpu_.debugging.executed == 0 || !MeetsBreakpoint(cpu_)) {
        Blocks::Step(cpu_);
        cpu_.debugging.stepped = true;
    }
}

// 0 when guest code is left for what the run record says.
int VCPU::Enter() {
    Executing executing(machine_.executing);
    const bool awaitsInit = mpState_ == KVM_MP_STATE_UNINITIALIZED;
    Attend(&executing);
    if (cpu_.exits.AwaitsAnswer()) {
        CompleteAccess();
    }
    LookAtClocks();  // any time may have passed outside
    for (;; Attend(&executing)) {
        if (cpu_.exits.TakeExit()) {
            askingRIP_ = cpu_.RIP();
            return 0;
        }
        if (std::exchange(cpu_.shutDown, false)) {
            RunRecord()->exit_reason = KVM_EXIT_SHUTDOWN;
            return 0;
        }
        if (TakeDebugExit(cpu_, RunRecord())) {
            return 0;
        }
        if (IsKicked()) {
            RunRecord()->exit_reason = KVM_EXIT_INTR;
            return -EINTR;
        }
        if (awaitsInit && mpState_ != KVM_MP_STATE_UNINITIALIZED) {
            return -EAGAIN;
        }
        if (cpu_.budget <= 0) {
            LookAtClocks();
        }
        if (mpState_ != KVM_MP_STATE_RUNNABLE) {
            Sleep(&executing);
        } else if (const std::optional<Event> event = TakeEvent()) {
            Deliver(cpu_, *event);
            cpu_.budget--;
        } else if (cpu_.debugging.steps) {
            StepForDebugger(&executing);
        } else if (cpu_.halted) {
            if (std::exchange(cpu_.shadow, 0) == 0) {  // a checkpoint may have both
                Sleep(&executing);
            }
        } else if (cpu_.shadow != 0 || (cpu_.systemFlags & kTF) != 0) {
            if (cpu_.debugging.executed == 0 || !MeetsBreakpoint(cpu_)) {
                Blocks::Step(cpu_);
            }
        } else {
            blocks_.Run(cpu_, attention_.Word());
            cpu_.budget--;  // for a fault, which the blocks don't count
        }
    }
}

int VCPU::Run() {
    constexpr uint64_t kShared = KVM_SYNC_X86_REGS | KVM_SYNC_X86_SREGS;
    kvm_run& run = *RunRecord();
    if (((run.kvm_valid_regs | run.kvm_dirty_regs) & ~kShared) != 0) {
        return -EINVAL;
    }
    const uint64_t dirty = std::exchange(run.kvm_dirty_regs, 0);
    if ((dirty & KVM_SYNC_X86_REGS) != 0) {
        SetRegisters(run.s.regs.regs);
    }
    if ((dirty & KVM_SYNC_X86_SREGS) != 0 && SetSystemRegisters(run.s.regs.sregs) != 0) {
        return -EINVAL;
    }
    hasRun_ = true;
    watching_.Enter();
    const int result = Enter();
    watching_.Leave();
    registersSet_ = false;
    if ((run.kvm_valid_regs & KVM_SYNC_X86_REGS) != 0) {
        run.s.regs.regs = GetRegisters();
    }
    if ((run.kvm_valid_regs & KVM_SYNC_X86_SREGS) != 0) {
        run.s.regs.sregs = GetSystemRegisters();
    }
    run.if_flag = (cpu_.systemFlags & kIF) != 0;
    run.cr8 = apic_.TaskPriority() >> kCR8Shift;
    run.apic_base = apic_.Base();
    return result;
}

}  // namespace soft
