// What a debugger outside the guest asks of a processor with KVM_SET_GUEST_DEBUG: single steps, and
// stops before instructions and behind accesses to data.
//
// Nothing of it is looked at where guest code runs fast. A block ends before an instruction with a
// breakpoint, and one that begins there is never compiled and has a record in front that looks at
// the breakpoint. The TLBs have no entry for an access that a watchpoint could see, so that it
// comes to Translate. So whoever changes the requests drops all blocks and all translations.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"
#include "vmmon/soft/tlb.h"

namespace soft {

struct CPU;
enum class Access : uint8_t;

// The controls that are known (KVM_CAP_SET_GUEST_DEBUG2).
inline constexpr uint32_t kDebugControls = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_SINGLESTEP |
                                           KVM_GUESTDBG_USE_SW_BP | KVM_GUESTDBG_USE_HW_BP |
                                           KVM_GUESTDBG_INJECT_BP | KVM_GUESTDBG_BLOCKIRQ;

struct Debugging {
    // What is asked for. Addresses are linear.
    bool steps;
    bool holdsInterrupts;  // while it steps
    bool takesINT3;
    uint8_t executed;  // bit n: the address n stops an instruction there
    uint8_t written;
    uint8_t accessed;  // read or written
    uint64_t addresses[4];
    uint8_t bytes[4];
    // The instruction at `resumed` runs once in spite of its breakpoint: it was next when the
    // registers were set with RF.
    bool resumes;
    uint64_t resumed;

    // What has been met since guest code was last left, as DR6 has it; the INT3 apart.
    uint64_t found;
    bool foundINT3;
    bool stepped;
};

void SetDebugging(CPU& cpu, const kvm_guest_debug& request);

// The next instruction runs although it may have a breakpoint.
void ResumeAtBreakpoint(CPU& cpu);

// Whether a block has to end before the instruction at a host or linear address: these agree within
// a page, which may be mapped at several places.
bool MayBreakAt(const Debugging& debugging, uintptr_t address);
// True when the next instruction has a breakpoint: guest code is left before it.
bool MeetsBreakpoint(CPU& cpu);
// An access that isn't in the TLB. Guest code is left behind the instruction if it is watched.
void NoteAccess(CPU& cpu, uint64_t linear, unsigned bytes, Access access);
// Takes the accesses to a page that are watched out of its entry.
void HideWatched(const Debugging& debugging, uint64_t page, DataTranslation* entry);

// True when guest code is to be left, which the run record then tells.
bool TakeDebugExit(CPU& cpu, kvm_run* run);

}  // namespace soft
