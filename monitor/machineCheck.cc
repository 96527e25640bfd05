// Machine checks and corrected errors that the process has queued for the guest (vmce.h).
#include <algorithm>

#include "lib/log/log.h"
#include "monitor/vcpu.h"
#include "vmcore/cpu/vmceShared.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint64_t kBanks = 0xFF;  // of MCG_CAP
constexpr uint64_t kUncorrected = uint64_t{1} << 61;
constexpr uint64_t kEnabled = uint64_t{1} << 60;
constexpr uint64_t kCR4MachineCheck = 0x40;

VMCEShared* StateOf(const MonitorVCPU& vcpu) { return kSharedVMCE.Get(vcpu.index); }

// The lock is the machine's, not the virtual CPU's. It is held only while the oldest event is
// copied out and the rest move up, not while KVM is asked. When the queue is empty, the event
// stays as it was.
bool TakeEvent(VMCEShared* state, VMCEEvent* event) {
    MXLock* const lock = &kSharedVMCEMachine.Get()->lock;
    const MXLockScope scope(lock);
    const bool any = state->queueCount != 0;
    if (any) {
        *event = state->queue[0];
        std::copy(state->queue + 1, state->queue + kVMCEQueue, state->queue);
        state->queueCount--;
    }
    return any;
}

// Bank registers come in fours from 0x400, the control register first: bank 2 has it at 0x408. If
// it can't be read, the error counts as not enabled.
bool IsEnabled(const MonitorVCPU& vcpu, const VMCEEvent& event) {
    uint64_t control;  // of the bank
    return MonitorMSRs_Get(vcpu, 0x400 + 4 * uint32_t{event.bank}, &control) &&
           (control >> event.controlBit & 1) != 0;
}

bool TakesMachineChecks(MonitorVCPU* vcpu) {
    kvm_sregs sregs = {};
    MONITOR_ASK(vcpu, KVM_GET_SREGS, &sregs);
    return (sregs.cr4 & kCR4MachineCheck) != 0;
}

}  // namespace

void MonitorMachineCheck_Init(const MonitorVCPU& vcpu) {
    uint64_t possible = 0;
    uint64_t wanted = StateOf(vcpu)->mcgCap;
    if (wanted == 0 || vcpu.guest->host.Request(KVM_X86_GET_MCE_CAP_SUPPORTED, &possible) != 0) {
        return;
    }
    // The number of banks stays as the process chose it; the other bits stay only where KVM
    // supports them. With 0x10A wanted and 0x20 possible, the mask is 0xFF and 0x0A is left: ten
    // banks.
    wanted &= possible | kBanks;
    if (vcpu.unit.Request(KVM_X86_SETUP_MCE, &wanted) != 0) {
        Log("vcpu-%d: KVM gives the guest no machine checks.\n", vcpu.index);
    }
}

void MonitorMachineCheck_Serve(MonitorVCPU* vcpu) {
    VMCEShared* const state = StateOf(*vcpu);
    if (state->mcgCap == 0) {
        return;
    }
    VMCEEvent event;
    while (TakeEvent(state, &event)) {
        // A processor whose system doesn't take machine checks shuts down on one: firmware that
        // looks for ports would not survive it.
        if ((event.status & kUncorrected) != 0 && !TakesMachineChecks(vcpu)) {
            // The event has left the queue already, so it is lost, not put off. Corrected errors
            // don't get here and go to KVM whatever CR4 says.
            continue;
        }
        kvm_x86_mce check = {};
        check.status = event.status | (IsEnabled(*vcpu, event) ? kEnabled : 0);
        check.addr = event.address;
        check.misc = event.misc;
        check.mcg_status = event.mcgStatus;
        check.bank = event.bank;
        if (vcpu->unit.Request(KVM_X86_SET_MCE, &check) != 0) {
            static uint32_t logged;
            LogThrottled(&logged, "vcpu-%d: KVM refuses a machine check in bank %u.\n", vcpu->index,
                         event.bank);
        }
    }
}
