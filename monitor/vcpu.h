// The monitor: runs the guest and serves what leaves guest code. "KVM" stands for either engine
// (vmmon/engine.h).
//
//     monitor.cc    registration, the machine, the loop of a virtual CPU, actions and messages
//     cpuid.cc      what the guest's processor says that it is
//     registers.cc  the registers that the process sees ("__VC")
//     msrs.cc       the model-specific registers
//     memory.cc     the guest's memory map, as KVM's memory slots
//     access.cc     accesses to ports and registers of devices
//     devices/      who serves those accesses, and the register halves of devices
//     interrupts.cc interrupt lines and messages
//     machineCheck.cc the machine checks that the process has for the guest
//     checkpoint.cc the state of a stopped machine
//     pit.cc        that of its interval timer
//     vprobe.cc     probe scripts, and the points that the monitor fires
//     debugger.cc   breakpoints, steps and stops for a debugger outside the guest
//     fiber.h       the stack on which a virtual CPU's monitor runs
//
// Monitor code is straight-line code on a stack of its own. Whatever it wants of the process is a
// user call: Monitor_Call returns when the process has served it, on the same thread. It may hold
// shared locks (vmcore/lock/mxLock.h) meanwhile, but none while guest code runs.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "lib/misc/err.h"
#include "lib/vprobe/fire.h"
#include "monitor/devices/halves.h"
#include "monitor/fiber.h"
#include "vmcore/debugStub/debugStubShared.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/userCalls.h"
#include "vmmon/guest.h"
#include "vmmon/kvm.h"

struct IntrMSIMsg;
struct IntrRouteMsg;
struct IntrSignalMsg;
struct MonitorActionShared;
struct VCPUContext;
struct VProbeMsg;

// What a virtual CPU goes back to when it is reset.
struct MonitorResetState {
    kvm_regs regs;
    kvm_sregs sregs;
    kvm_xsave extended;
    kvm_xcrs xcrs;
    kvm_vcpu_events events;
    kvm_debugregs debugRegs;
    kvm_lapic_state lapic;
    kvm_mp_state mpState;
};

struct MonitorMSR {
    uint32_t number;
    bool placed;  // it has a place in the state that the process saves
    uint64_t value;
};

struct MonitorVCPU {
    MonitorVCPU(VMMonGuest* vmmonGuest, int number);

    VMMonGuest* const guest;
    const int index;
    const VMMonUnit unit;
    kvm_run* const run;

    // Shared with the process.
    MonitorActionShared* const actions;
    std::atomic<uint8_t>* const runningInVMM;
    VCPUContext* const registers;
    UserCallBlock* const block;

    IOSpaceLookups ports;

    Fiber fiber;
    int call = 0;        // what the process is asked for
    bool ended = false;  // `call` is the last one

    bool hasRegisters = false;     // KVM's have been in the run record
    bool registersShared = false;  // and in `registers`, since the last exit
    bool systemRegistersShared = false;
    uint64_t sharedValues[16];  // the general ones, as the process got them

    bool emulationFailureLogged = false;
    bool paused = false;
    // For a checkpoint: it is paused until the machine goes on.
    std::atomic<bool> stunned = false;
    std::atomic<bool> saveDue = false;  // it is to save its state, once all are paused
    int unservedVector = -1;            // acknowledged by the 8259s, but not delivered
    uint64_t pausedFor = 0;             // MonitorClock_PausedFor, as far as the TSC has followed it
    uint64_t tscAhead = 0;              // of MonitorClock_Count less MonitorClock_PausedFor
    std::atomic<bool> resetDue = false;    // with the whole machine
    std::atomic<bool> halted = false;      // with interrupts off, when last looked at
    std::atomic<uint32_t> quietTicks = 0;  // milliseconds since the guest last did something
    // For a debugger (debugger.cc).
    bool isDebugged = false;  // it stands, and `registers` is complete
    DebugStubReason stopReason = {};
    uint64_t watchAddress = 0;        // if that is a watchpoint
    kvm_guest_debug guestDebug = {};  // as KVM has it
    MonitorResetState resetState = {};
    std::vector<MonitorMSR> firstMSRs;  // before guest code was first entered
};

void Monitor_ServeExit(MonitorVCPU* vcpu);  // what KVM has left guest code for
// Has KVM complete what the last exit was for: its state is whole only then.
void Monitor_FinishExits(MonitorVCPU* vcpu);

// Ends the machine. Doesn't return.
void Monitor_Fail(MonitorVCPU* vcpu, const std::string& reason);
// A request that KVM has no reason to refuse.
template <typename Record>
void MonitorAsk(MonitorVCPU* vcpu, VMMonUnit unit, unsigned long request, Record* record,
                const char* name) {
    if (unit.Request(request, record) < 0) {
        const int error = errno;
        Monitor_Fail(vcpu, std::string(name) + ": " + Err_ErrnoToString(error));
    }
}
#define MONITOR_ASK(vcpu, request, record) MonitorAsk(vcpu, (vcpu)->unit, request, record, #request)

// ---- cpuid.cc ----------------------------------------------------------------------------------

void MonitorCPUID_Init(MonitorVCPU* vcpu);  // before all else that KVM is told of the processor

// ---- registers.cc ------------------------------------------------------------------------------

void MonitorRegisters_Init(MonitorVCPU* vcpu);  // before guest code is first entered
// Shows the process the general registers, the instruction pointer and the flags, once for each
// exit. Nothing before the first one.
void MonitorRegisters_Share(MonitorVCPU* vcpu);
// Shows it the others, too: few handlers look at them, and KVM has to read them one by one. The
// virtual CPU is in a call, or about to make one; on any stack.
void MonitorRegisters_ShareSystem(MonitorVCPU* vcpu);
// Takes over what the process has changed, before guest code goes on. The exit has been served: its
// result is in the run record.
void MonitorRegisters_TakeBack(MonitorVCPU* vcpu);
// Has KVM complete what the last exit was for, without entering guest code. True when there was
// more to serve: the rest of an access that KVM has split, or an instruction that writes back what
// it has read.
bool MonitorRegisters_FinishExit(MonitorVCPU* vcpu);
// Has KVM complete a read that the guest waits for: it would otherwise do so later, over registers
// that have been set meanwhile.
void MonitorRegisters_FinishAccess(MonitorVCPU* vcpu);
// Gives KVM all registers that the process sees: those of a restored machine.
void MonitorRegisters_Load(MonitorVCPU* vcpu, uint64_t apicBase);

// The x87 and vector registers, which neither of the two above shows, and the way back.
void MonitorRegisters_ShareExtended(MonitorVCPU* vcpu);
void MonitorRegisters_LoadExtended(MonitorVCPU* vcpu);
// Takes over whatever the process has changed of all these, while it had the virtual CPU stand. Its
// exits are finished. Control registers and segments stay as they are.
void MonitorRegisters_TakeAllBack(MonitorVCPU* vcpu);

// ---- msrs.cc -----------------------------------------------------------------------------------

inline constexpr uint32_t kMonitorTSC = 0x10;
bool MonitorMSRs_Get(const MonitorVCPU& vcpu, uint32_t number, uint64_t* value);
// Nothing happens to registers that the host lacks.
void MonitorMSRs_Set(const MonitorVCPU& vcpu, uint32_t number, uint64_t value);
// Turns the TSC back. A host before Linux 5.16 can't: the guest sees it jump ahead by a pause.
void MonitorMSRs_TurnTSCBack(const MonitorVCPU& vcpu, uint64_t cycles);
// Before guest code is first entered, when the processor's features are set.
void MonitorMSRs_Init(MonitorVCPU* vcpu);
// Back to what they began with, but for the clocks.
void MonitorMSRs_Reset(const MonitorVCPU& vcpu);
// All but the TSC; what KVM keeps with the other registers isn't among them.
void MonitorMSRs_Save(const MonitorVCPU& vcpu);
void MonitorMSRs_Load(const MonitorVCPU& vcpu);  // the TSC and the local APIC come first

// ---- memory.cc ---------------------------------------------------------------------------------

struct MonitorMemoryPlace {
    uint32_t region;  // of vmcore/memory/physMem.h; 0: nothing is there
    uint64_t offset;  // in bytes
    bool isReadOnly;
    bool isInAperture;  // of the graphics adapter
};
// Where guest-physical addresses lead. On the thread of any virtual CPU.
MonitorMemoryPlace MonitorMemory_Find(uint64_t address);
// Takes over the process's map. No virtual CPU runs guest code.
void MonitorMemory_Load(MonitorVCPU* vcpu);
void MonitorMemory_Forget();  // the machine has gone
// Tells the process which pages the guest has written. No virtual CPU runs guest code.
void MonitorMemory_ReportWritten(MonitorVCPU* vcpu);
// Has the process give pages back to the host, as many as it has asked to be called for.
void MonitorMemory_ReleasePages(MonitorVCPU* vcpu);

// ---- access.cc ---------------------------------------------------------------------------------

void MonitorAccess_ServePort(MonitorVCPU* vcpu);
void MonitorAccess_ServeMMIO(MonitorVCPU* vcpu);

// ---- portString.cc -----------------------------------------------------------------------------

// Serves the exit of a REP INS or REP OUTS together with the rest of its string. False, with
// nothing served, for other exits and for strings that must go element by element.
bool MonitorPortString_Serve(MonitorVCPU* vcpu);

// ---- interrupts.cc -----------------------------------------------------------------------------

// Before the first virtual CPU runs. Ends the process when KVM refuses.
void MonitorInterrupts_Init(const VMMonGuest& guest);
// Passes on what the virtual CPU's action record says of lines.
void MonitorInterrupts_UpdateLines(const MonitorVCPU& vcpu);
void MonitorInterrupts_UpdateRoute(const MonitorVCPU& vcpu, const IntrRouteMsg& msg);
void MonitorInterrupts_SendMSI(const MonitorVCPU& vcpu, const IntrMSIMsg& msg);
void MonitorInterrupts_Signal(const MonitorVCPU& vcpu, const IntrSignalMsg& msg);
// What the process's counts say of those lines: a bit for each pin of the I/O APIC and each input
// of the 8259s.
struct MonitorInterruptLevels {
    uint32_t pins;
    uint32_t inputs;
};
MonitorInterruptLevels MonitorInterrupts_GetLevels(uint32_t lines = UINT32_MAX);
void MonitorInterrupts_SetAllLines(const MonitorVCPU& vcpu);  // KVM has forgotten them
// The controllers and the timer are as they were first. No virtual CPU runs guest code.
void MonitorInterrupts_Reset(const MonitorVCPU& vcpu);

// ---- machineCheck.cc ---------------------------------------------------------------------------

// Before guest code is first entered.
void MonitorMachineCheck_Init(const MonitorVCPU& vcpu);
// Injects what the process has queued.
void MonitorMachineCheck_Serve(MonitorVCPU* vcpu);

// ---- checkpoint.cc -----------------------------------------------------------------------------

// A virtual CPU's own state, on its thread. KVM has no access of it to complete.
void MonitorCheckpoint_SaveVCPU(MonitorVCPU* vcpu);
// `startCount`: MonitorClock_Count when the machine was put into the process. The TSCs go on from
// there, whenever their virtual CPUs come.
void MonitorCheckpoint_LoadVCPU(MonitorVCPU* vcpu, uint64_t startCount);
// For one that the machine has got since: its TSC is in step with the others.
void MonitorCheckpoint_AddVCPU(const MonitorVCPU& vcpu, uint64_t startCount);
// The interrupt controllers, the timer and the clocks. All virtual CPUs have saved, or loaded,
// their state.
void MonitorCheckpoint_SaveMachine(MonitorVCPU* vcpu,
                                   const std::vector<std::unique_ptr<MonitorVCPU>>& vcpus);
void MonitorCheckpoint_LoadMachine(MonitorVCPU* vcpu);

// ---- pit.cc ------------------------------------------------------------------------------------

// Between KVM and the device's state, while the virtual CPUs are paused.
void MonitorPIT_Save(MonitorVCPU* vcpu);
void MonitorPIT_Load(MonitorVCPU* vcpu);
// While the HPET is in its legacy mode, counter 0 raises no interrupts. On any thread.
void MonitorPIT_SetHPETLegacy(const MonitorVCPU* vcpu, bool on);

// ---- debugger.cc -------------------------------------------------------------------------------

// On virtual CPU 0 of a new machine: stops before its first instruction if that is asked for.
void MonitorDebugger_Start(MonitorVCPU* vcpu);
// Whether the virtual CPU is to stay outside guest code. One that may go on has its registers back.
bool MonitorDebugger_Holds(MonitorVCPU* vcpu);
// For one that is held: shows its registers and, once all are, has the process enter the debugger.
void MonitorDebugger_Stop(MonitorVCPU* vcpu);
// Gives the registers back to KVM, for others to look at. It may still be held.
void MonitorDebugger_ReturnRegisters(MonitorVCPU* vcpu);
void MonitorDebugger_ServeExit(MonitorVCPU* vcpu);  // KVM_EXIT_DEBUG

// ---- vprobe.cc ---------------------------------------------------------------------------------

void MonitorVProbe_Serve(MonitorVCPU* vcpu, const VProbeMsg& msg);  // on virtual CPU 0

// Fires a point of the monitor, whose probes may look at the guest's registers.
template <typename... Values>
void MonitorVProbe_Fire(MonitorVCPU* vcpu, VProbeStatic probe, Values... values) {
    if (vprobeExecMask.load(std::memory_order_relaxed) != 0) [[unlikely]] {
        MonitorRegisters_Share(vcpu);
        VProbe_FireStatic(probe, values...);
    }
}
