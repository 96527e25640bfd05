// The instruction CPUID, as the guest sees it: what the machine is to have
// (vmcore/cpu/cpuid.h), as far as KVM can give it.
#include "vmcore/cpu/cpuid.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "lib/cpuid/cpuidFields.h"
#include "monitor/vcpu.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/time/timeTrackerShared.h"
#include "vmmon/hostCPUs.h"

namespace {

// Leaves that describe the processor: names, caches, topology. KVM has no part in them.
bool IsDescription(uint32_t leaf) {
    switch (leaf) {
        case 0x0:
        case 0x2:
        case 0x4:
        case 0xB:
        case CPUID_LEAF_HYPERVISOR:
        case CPUID_LEAF_CLOCKS:
        case 0x80000000:
            return true;
        default:
            return leaf >= 0x80000002 && leaf <= 0x80000006;
    }
}

// KVM looks for a subleaf only where it is told that there are several. Of the leaves that it knows
// itself, it says so.
bool HasSubleaves(uint32_t description) { return description == 0x4 || description == 0xB; }

// Leaves where a bit stands for a feature, which both must have. The rest is KVM's.
void Restrict(const CPUIDRegs& wanted, kvm_cpuid_entry2* entry) {
    constexpr uint32_t kHypervisor = 1u << 31;  // of ECX. KVM leaves these two to its user.
    constexpr uint32_t kThreads = 1u << 28;     // of EDX
    switch (entry->function) {
        case 0x1:
            entry->eax = wanted.eax;
            entry->ebx = wanted.ebx;
            entry->ecx = (entry->ecx | kHypervisor) & wanted.ecx;
            entry->edx = (entry->edx | kThreads) & wanted.edx;
            break;
        case 0x7:
            entry->eax = entry->index == 0 ? entry->eax : entry->eax & wanted.eax;
            entry->ebx &= wanted.ebx;
            entry->ecx &= wanted.ecx;
            entry->edx &= wanted.edx;
            break;
        case 0xD:
            if (entry->index <= 1) {
                entry->eax &= wanted.eax;
                entry->ecx = entry->index == 0 ? entry->ecx : entry->ecx & wanted.ecx;
                entry->edx &= wanted.edx;
            }
            break;
        case 0x80000001:
            entry->eax = wanted.eax;  // the signature again, with AMD's processors
            entry->ecx &= wanted.ecx;
            entry->edx &= wanted.edx;
            break;
        case 0x80000007:
            entry->edx &= wanted.edx;
            break;
        case 0x80000008: {
            // Bits of physical addresses and, above them, of linear ones.
            const uint32_t physical =
                std::min({entry->eax & 0xFF, wanted.eax & 0xFF, *kSharedPhysAddressBits.Get()});
            entry->eax = physical | (entry->eax & 0xFF00);
            entry->ebx &= wanted.ebx;
            entry->ecx = wanted.ecx;  // the number of cores
            break;
        }
        default:
            break;
    }
}

void SetApicId(uint32_t id, kvm_cpuid_entry2* entry) {
    switch (entry->function) {
        case 0x1:
            entry->ebx = (entry->ebx & 0xFFFFFF) | id << 24;
            break;
        case 0xB:
            entry->edx = id;
            break;
        case 0x8000001E:
            entry->eax = id;
            break;
        default:
            break;
    }
}

}  // namespace

void MonitorCPUID_Init(MonitorVCPU* vcpu) {
    const std::vector<kvm_cpuid_entry2> possible =
        HostCPUs_GetGuestLeaves(vcpu->guest->engine.get());
    std::vector<kvm_cpuid_entry2> entries;
    const CPUIDSet wanted = CPUID_ArrayToSet(*kSharedGuestCPUID.Get(vcpu->index));
    for (const CPUIDLeaf& leaf : wanted.leaves) {
        kvm_cpuid_entry2 entry = {};
        if (IsDescription(leaf.leaf)) {
            entry.function = leaf.leaf;
            entry.index = leaf.subleaf;
            entry.flags = HasSubleaves(leaf.leaf) ? KVM_CPUID_FLAG_SIGNIFCANT_INDEX : 0;
            entry.eax = leaf.regs.eax;
            entry.ebx = leaf.regs.ebx;
            entry.ecx = leaf.regs.ecx;
            entry.edx = leaf.regs.edx;
        } else {
            const auto same = std::ranges::find_if(possible, [&](const kvm_cpuid_entry2& other) {
                return other.function == leaf.leaf && other.index == leaf.subleaf;
            });
            if (same == possible.end()) {
                continue;  // reads 0
            }
            entry = *same;
            Restrict(leaf.regs, &entry);
        }
        if (leaf.leaf ==
            CPUID_LEAF_CLOCKS) {  // the monitor has chosen the rate after the leaf was made
            entry.ebx = *kSharedApicBusHz.Get() / 1000;
        }
        SetApicId(vcpu->guest->vcpus[static_cast<size_t>(vcpu->index)].apicId, &entry);
        entries.push_back(entry);
    }
    const auto bytes = std::make_unique<uint64_t[]>(
        (sizeof(kvm_cpuid2) + entries.size() * sizeof(kvm_cpuid_entry2)) / sizeof(uint64_t) + 1);
    auto* const list = reinterpret_cast<kvm_cpuid2*>(bytes.get());
    list->nent = static_cast<uint32_t>(entries.size());
    std::ranges::copy(entries, list->entries);
    MONITOR_ASK(vcpu, KVM_SET_CPUID2, list);
    // KVM's own interface to guests isn't among the leaves, and its registers aren't saved with the
    // machine. Older kernels serve them all the same.
    kvm_enable_cap hidden = {};
    hidden.cap = KVM_CAP_ENFORCE_PV_FEATURE_CPUID;
    hidden.args[0] = 1;
    vcpu->unit.Request(KVM_ENABLE_CAP, &hidden);
}
