// The monitor's part for a debugger outside the guest (vmcore/debugStub/debugStubShared.h): it
// holds breakpoints and watchpoints in the processors' debug registers, stops the machine, and lets
// one virtual CPU make a step. Some of the points are those of a probe script, for which the guest
// doesn't stop.
//
// A virtual CPU that is stopped waits in the process like a paused one. Its registers are all in
// "__VC" then, where the debugger changes them, and go back to KVM when it goes on.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>

#include "lib/log/log.h"
#include "monitor/vcpu.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/vprobe/vprobeGuest.h"

namespace {

constexpr uint32_t kBreakpointVector = 3;
constexpr uint64_t kStepFound = 1 << 14;  // DR6

DebugStubShared* shared;
std::atomic<size_t> numStopped;  // virtual CPUs whose registers the debugger may see and change
// The virtual CPU whose reason the debugger is told. Of the others, those keep theirs that have met
// a watchpoint: the access has been made, while a breakpoint is met again when the guest goes on.
constexpr int kNobody = -1;
std::atomic<int> reporter;
bool waitsForDebugger;  // the guest is to begin under one

void Bind(MonitorVCPU*) {
    shared = kSharedDebugStub.Get();
    numStopped = 0;
    reporter = kNobody;
    waitsForDebugger = false;
}
MONITOR_START_HANDLER(Bind);

bool IsStepping(const MonitorVCPU& vcpu) { return shared->stepping == vcpu.index + 1; }

// ---- The debug registers -----------------------------------------------------------------------

// A register's bits in DR7: it is enabled for all tasks, and has a kind and a length.
uint64_t ControlOf(const DebugStubPoint& point, unsigned reg) {
    const uint64_t kind = point.kind == DEBUGSTUB_EXECUTE ? 0
                          : point.kind == DEBUGSTUB_WRITE ? 1
                                                          : 3;
    const uint64_t length = point.length == 8 ? 2 : point.length - 1;
    return uint64_t{2} << 2 * reg | (kind | length << 2) << (16 + 4 * reg);
}

// The host may be unable to hold interrupts back while a virtual CPU steps, whose next instruction
// is then often that of an interrupt's handler.
uint32_t StepControls(const MonitorVCPU& vcpu) {
    const int known = vcpu.guest->host.RequestValue(KVM_CHECK_EXTENSION, KVM_CAP_SET_GUEST_DEBUG2);
    return KVM_GUESTDBG_SINGLESTEP |
           (known > 0 ? static_cast<uint32_t>(known) & KVM_GUESTDBG_BLOCKIRQ : 0);
}

void UpdateGuestDebug(MonitorVCPU* vcpu) {
    constexpr uint64_t kAlwaysSet = 0x400;  // DR7
    kvm_guest_debug wanted = {};
    const uint32_t used = shared->used;
    for (unsigned reg = 0; reg < kDebugStubPoints; reg++) {
        if ((used >> reg & 1) != 0 && shared->points[reg].kind != 0) {
            wanted.control |= KVM_GUESTDBG_USE_HW_BP;
            wanted.arch.debugreg[reg] = shared->points[reg].address;
            wanted.arch.debugreg[7] |= ControlOf(shared->points[reg], reg) | kAlwaysSet;
        }
    }
    wanted.control |= shared->hasINT3 != 0 ? KVM_GUESTDBG_USE_SW_BP : 0;
    wanted.control |= IsStepping(*vcpu) ? StepControls(*vcpu) : 0;
    wanted.control |= wanted.control != 0 ? KVM_GUESTDBG_ENABLE : 0;
    if (memcmp(&wanted, &vcpu->guestDebug, sizeof wanted) == 0) {
        return;
    }
    vcpu->guestDebug = wanted;
    if (vcpu->unit.Request(KVM_SET_GUEST_DEBUG, &wanted) != 0) {
        Log("vcpu-%d: KVM refuses to debug: %s\n", vcpu->index, Err_ErrnoToString(errno));
        auto* const call = Monitor_NewArguments<DebugStubCall>(vcpu);
        call->type = DEBUGSTUB_CALL_POINT_REFUSED;
        call->address = wanted.arch.debugreg[0];
        Monitor_Call(vcpu, USERCALL_DEBUG_STUB);
    }
}

// ---- Stopping ----------------------------------------------------------------------------------

void AskForStop(MonitorVCPU* vcpu, DebugStubReason reason) {
    int nobody = kNobody;
    if (reporter.compare_exchange_strong(nobody, vcpu->index) || nobody == vcpu->index ||
        reason == DEBUGSTUB_WATCHPOINT) {
        vcpu->stopReason = reason;
    }
    MonitorControl_Set(MONITOR_CONTROL_ENABLE_GUESTDEBUGGER);
    MonitorAction_RaiseOnAll(MONITOR_ACTION_NOP);
}

void ServeChannel(MonitorVCPU* vcpu, std::string_view, const ChannelMsg& msg) {
    if (msg.argument == DEBUGSTUB_MSG_STOP) {
        if (shared->inDebugger == 0) {  // else it has stopped by itself meanwhile
            shared->stepping = 0;
            AskForStop(vcpu, DEBUGSTUB_INTERRUPT);
        }
    } else if (!vcpu->isDebugged) {  // else when it goes on
        UpdateGuestDebug(vcpu);
    }
}
MONITOR_CHANNEL_HANDLER("debugStubChannel", ServeChannel);

void EnterDebugger(MonitorVCPU* vcpu) {
    auto* const call = Monitor_NewArguments<DebugStubCall>(vcpu);
    call->type = DEBUGSTUB_CALL_ENTER;
    call->waits = std::exchange(waitsForDebugger, false);
    call->reason = std::exchange(vcpu->stopReason, DEBUGSTUB_NO_REASON);
    call->address = vcpu->watchAddress;
    reporter = kNobody;
    Monitor_Call(vcpu, USERCALL_DEBUG_STUB);
}

// The guest's own INT3, if it isn't one of the debugger's.
bool IsDebuggersINT3(MonitorVCPU* vcpu) {
    auto* const call = Monitor_NewArguments<DebugStubCall>(vcpu);
    call->type = DEBUGSTUB_CALL_IS_BREAKPOINT;
    Monitor_Call(vcpu, USERCALL_DEBUG_STUB);
    return call->isBreakpoint != 0;
}

// Runs the probes at the points. One for an instruction holds it back, and the resume flag keeps
// the processor from meeting the same breakpoint again. After an access to data the next
// instruction may have a breakpoint of the debugger's, which the flag would hide.
void ServeProbes(MonitorVCPU* vcpu, uint32_t points) {
    constexpr uint64_t kResumeFlag = 1 << 16;
    MonitorRegisters_Share(vcpu);
    VProbeGuest_Meet(points);
    for (size_t i = 0; i < kDebugStubPoints; i++) {
        if ((points >> i & 1) != 0 && shared->points[i].kind == DEBUGSTUB_EXECUTE) {
            vcpu->run->s.regs.regs.rflags |= kResumeFlag;
        }
    }
    vcpu->run->kvm_dirty_regs = KVM_SYNC_X86_REGS;
}

}  // namespace

void MonitorDebugger_Start(MonitorVCPU* vcpu) {
    waitsForDebugger = MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_GUESTDEBUGONSTART) ||
                       MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_GUESTDEBUGON64BIT) ||
                       MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_GUESTDEBUGGER);
    if (waitsForDebugger) {
        AskForStop(vcpu, DEBUGSTUB_BREAKPOINT);
    }
}

bool MonitorDebugger_Holds(MonitorVCPU* vcpu) {
    if (MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_GUESTDEBUGGER) && !IsStepping(*vcpu)) {
        return true;
    }
    if (!vcpu->isDebugged) {
        return false;
    }
    if (vcpu->stopReason == DEBUGSTUB_WATCHPOINT) {
        AskForStop(vcpu, DEBUGSTUB_WATCHPOINT);
        return true;
    }
    MonitorDebugger_ReturnRegisters(vcpu);
    UpdateGuestDebug(vcpu);
    return false;
}

void MonitorDebugger_Stop(MonitorVCPU* vcpu) {
    const size_t numVCPUs = vcpu->guest->vcpus.size();
    if (!vcpu->isDebugged) {
        Monitor_FinishExits(vcpu);
        MonitorRegisters_Share(vcpu);
        MonitorRegisters_ShareSystem(vcpu);
        MonitorRegisters_ShareExtended(vcpu);
        vcpu->isDebugged = true;
        if (++numStopped == numVCPUs) {
            MonitorAction_RaiseOnAll(MONITOR_ACTION_NOP);  // one of them has to tell
        }
    }
    if (numStopped == numVCPUs && reporter == vcpu->index && shared->inDebugger == 0 &&
        shared->stepping == 0) {
        EnterDebugger(vcpu);
    }
}

void MonitorDebugger_ReturnRegisters(MonitorVCPU* vcpu) {
    if (std::exchange(vcpu->isDebugged, false)) {
        numStopped--;
        MonitorRegisters_TakeAllBack(vcpu);
    }
}

void MonitorDebugger_ServeExit(MonitorVCPU* vcpu) {
    const kvm_debug_exit_arch exit = vcpu->run->debug.arch;
    if (exit.exception == kBreakpointVector) {
        if (IsDebuggersINT3(vcpu)) {
            AskForStop(vcpu, DEBUGSTUB_BREAKPOINT);
            return;
        }
        kvm_guest_debug request = vcpu->guestDebug;
        request.control |= KVM_GUESTDBG_INJECT_BP;
        MONITOR_ASK(vcpu, KVM_SET_GUEST_DEBUG, &request);
        return;
    }
    uint64_t points = exit.dr6 & ((1 << kDebugStubPoints) - 1);
    if (const uint32_t probes = points & shared->ofProbes; probes != 0) {
        ServeProbes(vcpu, probes);
        points &= ~uint64_t{probes};
        if (points == 0 && (exit.dr6 & kStepFound) == 0) {
            return;
        }
    }
    if (IsStepping(*vcpu)) {
        shared->stepping = 0;
    }
    if (points == 0) {
        AskForStop(vcpu, DEBUGSTUB_STEP);
        return;
    }
    const DebugStubPoint& point = shared->points[std::countr_zero(points)];
    vcpu->watchAddress = point.address;
    AskForStop(vcpu, point.kind == DEBUGSTUB_EXECUTE ? DEBUGSTUB_BREAKPOINT : DEBUGSTUB_WATCHPOINT);
}
