// What KVM refuses of the records that it is given. The software processor refuses the same, which
// catches the monitor's mistakes and bad checkpoints on every host, and what only a richer
// processor could hold.
//
// Each check returns 0 or an error number.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"

namespace soft {

int CheckRecord(const kvm_userspace_memory_region& region);
int CheckRecord(const kvm_irq_routing& table);
int CheckRecord(const kvm_cpuid2& list);
// `physicalBits`: the width of the guest's physical addresses.
int CheckRecord(const kvm_sregs& sregs, unsigned physicalBits);
int CheckRecord(const kvm_xcrs& xcrs);
int CheckRecord(const kvm_xsave& extended);
int CheckRecord(const kvm_debugregs& registers);
int CheckRecord(const kvm_vcpu_events& events);

// These hold for the guest's own writes, too.
bool IsValidCR0(uint64_t value);
bool IsValidApicBase(uint64_t value, unsigned physicalBits);

// The header that follows the FXSAVE image in a kvm_xsave.
struct XSaveHeader {
    uint64_t parts;  // that aren't in their initial state
    uint64_t reserved[7];
};
inline constexpr uint64_t kXSaveX87 = 1 << 0;
inline constexpr uint64_t kXSaveSSE = 1 << 1;
XSaveHeader HeaderOf(const kvm_xsave& extended);

}  // namespace soft
