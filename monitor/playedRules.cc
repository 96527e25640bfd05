/*
 * Judges whether the records and addresses that a caller hands to the played KVM would be
 * accepted. Each check looks only at its arguments and keeps no state, so the order of calls
 * doesn't matter here. The overloads of `PlayedRules_Check` return 0 or an error number and leave
 * `errno` alone.
 */
#include "monitor/playedRules.h"

#include <algorithm>
#include <cerrno>
#include <span>

namespace {

int RefuseUnless(bool valid) { return valid ? 0 : EINVAL; }

bool IsValidRoute(const kvm_irq_routing_entry& route) {
    constexpr uint32_t kPICPins = 8;
    const uint32_t chip = route.u.irqchip.irqchip;
    return route.flags == 0 && route.type == KVM_IRQ_ROUTING_IRQCHIP &&
           chip <= KVM_IRQCHIP_IOAPIC &&
           route.u.irqchip.pin < (chip == KVM_IRQCHIP_IOAPIC ? KVM_IOAPIC_NUM_PINS : kPICPins);
}

}  // namespace

int PlayedRules_Check(const kvm_irq_routing& table) {
    constexpr uint32_t kMaxRoutes = 4096;
    if (table.nr > kMaxRoutes || table.flags != 0) {
        return EINVAL;
    }
    const std::span routes(table.entries, table.nr);
    for (const kvm_irq_routing_entry& route : routes) {
        // A line reaches each chip once.
        const auto isSame = [&](const kvm_irq_routing_entry& other) {
            // Also matches the entry itself, so a count of 1 means that there's no other.
            return other.gsi == route.gsi && other.u.irqchip.irqchip == route.u.irqchip.irqchip;
        };
        if (!IsValidRoute(route) || std::ranges::count_if(routes, isSame) != 1) {
            return EINVAL;
        }
    }
    return 0;
}

int PlayedRules_Check(const kvm_cpuid2& list) {
    constexpr uint32_t kMaxEntries = 256;
    constexpr uint32_t kAddressWidths = 0x80000008;
    if (list.nent > kMaxEntries) {
        return E2BIG;
    }
    for (const kvm_cpuid_entry2& entry : std::span(list.entries, list.nent)) {
        // Bits 8 to 15: 40 << 8 | 36 gives 40, which is refused. A width of 0 passes as not given.
        const uint32_t linearBits = entry.eax >> 8 & 0xFF;
        if (entry.function == kAddressWidths && linearBits != 0 && linearBits != 48 &&
            linearBits != 57) {
            return EINVAL;
        }
    }
    return 0;
}

int PlayedRules_Check(const kvm_sregs& sregs, uint32_t physicalBits) {
    const auto cr0 = [&](int bit) { return (sregs.cr0 >> bit & 1) != 0; };
    const bool pages = cr0(31);
    const bool longMode = (sregs.efer >> 8 & 1) != 0;
    const bool longModeActive = (sregs.efer >> 10 & 1) != 0;
    const bool extendedPages = (sregs.cr4 >> 5 & 1) != 0;
    // Paging needs protected mode, and CR0's bit 29 needs bit 30. Long mode has to be active
    // exactly when it's enabled and paging is on, and then needs CR4's bit 5. Otherwise a 64-bit
    // code segment is refused.
    const bool cpuValid =
        sregs.cr0 >> 32 == 0 && (!pages || cr0(0)) && (!cr0(29) || cr0(30)) &&
        (pages && longMode ? extendedPages && longModeActive : !longModeActive && sregs.cs.l == 0);
    // Bits 0 to 7 and bit 9. Bit 8, which marks the boot processor, may be set.
    constexpr uint64_t kReserved = 0x2FF;  // of the APIC's base register
    const bool apicOn = (sregs.apic_base >> 11 & 1) != 0;
    const bool x2apic = (sregs.apic_base >> 10 & 1) != 0;
    // `physicalBits` has to be below 64 for the shift. With 36, an address that uses bit 36 or
    // higher is refused.
    return RefuseUnless(cpuValid && sregs.apic_base >> physicalBits == 0 &&
                        (sregs.apic_base & kReserved) == 0 && (apicOn || !x2apic));
}

int PlayedRules_Check(const kvm_xcrs& xcrs) {
    // The x87 state is always on, and AVX needs that of SSE.
    const uint64_t value = xcrs.xcrs[0].value;
    // Of the two bits in 6, 2 is SSE and 4 is AVX: the values 1, 3 and 7 pass, while 5 has AVX
    // without SSE.
    return RefuseUnless(xcrs.nr_xcrs == 1 && xcrs.flags == 0 && xcrs.xcrs[0].xcr == 0 &&
                        (value & 1) != 0 && (value & 6) != 4);
}

int PlayedRules_Check(const kvm_xsave& extended) {
    constexpr size_t kMXCSR = 24 / 4;
    constexpr size_t kHeader = 512 / 4;  // two words of features, then zeros
    constexpr size_t kHeaderEnd = 576 / 4;
    const uint32_t* const words = extended.region;
    // The two feature words at the start of the header aren't judged; the other 14 have to be 0.
    return RefuseUnless(words[kMXCSR] >> 16 == 0 &&
                        std::all_of(words + kHeader + 2, words + kHeaderEnd,
                                    [](uint32_t word) { return word == 0; }));
}

int PlayedRules_Check(const kvm_debugregs& registers) {
    return RefuseUnless(registers.flags == 0 && registers.dr6 >> 32 == 0 &&
                        registers.dr7 >> 32 == 0);
}

int PlayedRules_Check(const kvm_vcpu_events& events) {
    constexpr uint32_t kKnown = KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SIPI_VECTOR |
                                KVM_VCPUEVENT_VALID_SHADOW | KVM_VCPUEVENT_VALID_SMM;
    constexpr uint8_t kNMI = 2;
    // The vector counts only when an exception is injected; otherwise any number passes. An NMI
    // has fields of its own and can't come as an exception.
    const bool hasException = events.exception.injected != 0;
    return RefuseUnless(
        (events.flags & ~kKnown) == 0 &&
        (!hasException || (events.exception.nr < 32 && events.exception.nr != kNMI)));
}

bool PlayedRules_IsKeptByKVM(uint64_t firstAddress, uint64_t bytes) {
    constexpr struct {
        uint64_t address;
        uint64_t bytes;
    } kKept[] = {{0xFEE00000, 0x1000},   // the local APICs
                 {0xFEFFC000, 0x4000}};  // an identity map and three pages of task state
    return std::ranges::any_of(kKept, [&](const auto& kept) {
        // Ranges that only touch don't overlap: 0x1000 bytes from 0xFEFFB000 end where the second
        // range begins and are free. The sum must not exceed 64 bits.
        return kept.address < firstAddress + bytes && firstAddress < kept.address + kept.bytes;
    });
}

bool PlayedRules_HasMSR(uint32_t number) {
    constexpr uint32_t kSMBase = 0x9E;
    constexpr uint32_t kBoundsConfig = 0xD90;
    return number != kSMBase && number != kBoundsConfig;
}

bool PlayedRules_CanWriteMSR(uint32_t number) {
    constexpr uint32_t kMTRRCapabilities = 0xFE;
    // This register exists and can be read, but it only reports what the processor has.
    return PlayedRules_HasMSR(number) && number != kMTRRCapabilities;
}
