#include "vmmon/soft/rules.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <span>

#include "vmmon/soft/architecture.h"
#include "vmmon/soft/model.h"

namespace soft {
namespace {

int RefuseUnless(bool valid) { return valid ? 0 : EINVAL; }

bool IsValidRoute(const kvm_irq_routing_entry& route) {
    constexpr uint32_t kPICPins = 8;
    const uint32_t chip = route.u.irqchip.irqchip;
    return route.flags == 0 && route.type == KVM_IRQ_ROUTING_IRQCHIP &&
           chip <= KVM_IRQCHIP_IOAPIC &&
           route.u.irqchip.pin < (chip == KVM_IRQCHIP_IOAPIC ? KVM_IOAPIC_NUM_PINS : kPICPins);
}

// The pages that hosts with Intel's processors keep in guest memory. No slot may cover them.
bool IsKeptByKVM(uint64_t firstAddress, uint64_t bytes) {
    constexpr struct {
        uint64_t address;
        uint64_t bytes;
    } kKept[] = {{kApicAddress, kPageSize},
                 {0xFEFFC000, 4 * kPageSize}};  // an identity map and three pages of task state
    return std::ranges::any_of(kKept, [&](const auto& kept) {
        return kept.address < firstAddress + bytes && firstAddress < kept.address + kept.bytes;
    });
}

}  // namespace

int CheckRecord(const kvm_userspace_memory_region& region) {
    constexpr uint32_t kKnown = KVM_MEM_LOG_DIRTY_PAGES | KVM_MEM_READONLY;
    constexpr uint64_t kMaxBytes = uint64_t{1} << 43;
    if ((region.flags & ~kKnown) != 0 || region.memory_size >= kMaxBytes ||
        (region.guest_phys_addr | region.memory_size | region.userspace_addr) % kPageSize != 0 ||
        region.guest_phys_addr + region.memory_size < region.guest_phys_addr) {
        return EINVAL;
    }
    return region.memory_size != 0 && IsKeptByKVM(region.guest_phys_addr, region.memory_size)
               ? EEXIST
               : 0;
}

int CheckRecord(const kvm_irq_routing& table) {
    constexpr uint32_t kMaxRoutes = 4096;
    if (table.nr > kMaxRoutes || table.flags != 0) {
        return EINVAL;
    }
    const std::span routes(table.entries, table.nr);
    for (const kvm_irq_routing_entry& route : routes) {
        // A line reaches each chip once.
        const auto isSame = [&](const kvm_irq_routing_entry& other) {
            return other.gsi == route.gsi && other.u.irqchip.irqchip == route.u.irqchip.irqchip;
        };
        if (!IsValidRoute(route) || std::ranges::count_if(routes, isSame) != 1) {
            return EINVAL;
        }
    }
    return 0;
}

int CheckRecord(const kvm_cpuid2& list) {
    constexpr uint32_t kMaxEntries = 256;
    if (list.nent > kMaxEntries) {
        return E2BIG;
    }
    for (const kvm_cpuid_entry2& entry : std::span(list.entries, list.nent)) {
        const uint32_t linearBits = entry.eax >> 8 & 0xFF;
        if (entry.function == kAddressWidthsLeaf && linearBits != 0 && linearBits != 48 &&
            linearBits != 57) {
            return EINVAL;
        }
    }
    return 0;
}

bool IsValidCR0(uint64_t value) {
    return value >> 32 == 0 && (value & (kCR0PG | kCR0PE)) != kCR0PG &&
           (value & (kCR0NW | kCR0CD)) != kCR0NW;
}

bool IsValidApicBase(uint64_t value, unsigned physicalBits) {
    return value >> physicalBits == 0 &&
           (value % kPageSize & ~(kApicBaseIsBoot | kApicBaseEnabled)) == 0;
}

int CheckRecord(const kvm_sregs& sregs, unsigned physicalBits) {
    const bool isActive = (sregs.efer & kEFERLMA) != 0;
    const bool modeValid = (sregs.cr0 & kCR0PG) != 0 && (sregs.efer & kEFERLME) != 0
                               ? (sregs.cr4 & kCR4PAE) != 0 && isActive
                               : !isActive && sregs.cs.l == 0;
    return RefuseUnless(modeValid && IsValidCR0(sregs.cr0) && (sregs.cr4 & ~kCR4Known) == 0 &&
                        (sregs.efer & ~kEFERKnown) == 0 &&
                        IsValidApicBase(sregs.apic_base, physicalBits));
}

int CheckRecord(const kvm_xcrs& xcrs) {
    const uint64_t value = xcrs.xcrs[0].value;
    return RefuseUnless(xcrs.nr_xcrs == 1 && xcrs.flags == 0 && xcrs.xcrs[0].xcr == 0 &&
                        (value & ~kXSaveSSE) == kXSaveX87);
}

XSaveHeader HeaderOf(const kvm_xsave& extended) {
    XSaveHeader header;
    memcpy(&header, reinterpret_cast<const char*>(extended.region) + sizeof(FXImage),
           sizeof header);
    return header;
}

// MXCSR only counts when the header names a part that it belongs to.
int CheckRecord(const kvm_xsave& extended) {
    constexpr uint64_t kXSaveAVX = 1 << 2;
    const XSaveHeader header = HeaderOf(extended);
    const uint32_t mxcsr = extended.region[offsetof(FXImage, mxcsr) / sizeof(uint32_t)];
    return RefuseUnless(
        ((header.parts & (kXSaveX87 | kXSaveSSE | kXSaveAVX)) == 0 ||
         (mxcsr & ~kMXCSRKnown) == 0) &&
        std::ranges::all_of(header.reserved, [](uint64_t word) { return word == 0; }));
}

int CheckRecord(const kvm_debugregs& registers) {
    return RefuseUnless(registers.flags == 0 && registers.dr6 >> 32 == 0 &&
                        registers.dr7 >> 32 == 0);
}

int CheckRecord(const kvm_vcpu_events& events) {
    constexpr uint32_t kKnown = KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SIPI_VECTOR |
                                KVM_VCPUEVENT_VALID_SHADOW | KVM_VCPUEVENT_VALID_SMM;
    constexpr uint8_t kExceptions = 32;
    const bool hasException = events.exception.injected != 0;
    const bool inSMM = (events.flags & KVM_VCPUEVENT_VALID_SMM) != 0 && events.smi.smm != 0;
    return RefuseUnless(
        (events.flags & ~kKnown) == 0 && !inSMM &&
        (!hasException || (events.exception.nr < kExceptions && events.exception.nr != kNMI)));
}

}  // namespace soft
