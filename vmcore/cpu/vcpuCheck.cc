/*
 * Looks for register values in a virtual CPU's state that a processor could not hold, and returns
 * the name of the first such register, or null. Bits that depend on a feature are accepted when
 * either the host's or the guest's CPUID has it. Other rules concern combinations, within one
 * register or across several, such as paging against long mode. The state is only read, so the
 * caller decides what a finding means.
 */
#include "vmcore/cpu/vcpuCheck.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmmon/device.h"

namespace {

// A bit of a register that exists with a feature. The host's features count too, as a guest may use
// those that are only hidden from it.
struct OptionalBit {
    // Position in the checked register; `feature` is the position in the CPUID word. The two are
    // unrelated: UMIP is bit 11 of CR4 and bit 2 of leaf 7's ECX.
    int bit;
    uint32_t leaf;
    uint32_t CPUIDRegs::*word;
    int feature;
};

// These bits are accepted without asking for a feature. Anything neither here nor in the table
// makes the register impossible.
constexpr uint64_t kPlainCR4 = 0x7ff;
constexpr OptionalBit kOptionalCR4[] = {
    {11, 7, &CPUIDRegs::ecx, 2},   // UMIP
    {12, 7, &CPUIDRegs::ecx, 16},  // LA57
    {13, 1, &CPUIDRegs::ecx, 5},   // VMXE
    {16, 7, &CPUIDRegs::ebx, 0},   // FSGSBASE
    {17, 1, &CPUIDRegs::ecx, 17},  // PCIDE
    {18, 1, &CPUIDRegs::ecx, 26},  // OSXSAVE
    {20, 7, &CPUIDRegs::ebx, 7},   // SMEP
    {21, 7, &CPUIDRegs::ebx, 20},  // SMAP
    {22, 7, &CPUIDRegs::ecx, 3},   // PKE
    {23, 7, &CPUIDRegs::ecx, 7},   // CET
};
constexpr uint64_t kPlainEFER = 0xd01;
constexpr OptionalBit kOptionalEFER[] = {
    {12, 0x80000001, &CPUIDRegs::ecx, 2},   // SVME
    {14, 0x80000001, &CPUIDRegs::edx, 25},  // FFXSR
    {15, 0x80000001, &CPUIDRegs::ecx, 17},  // TCE
    {21, 0x80000021, &CPUIDRegs::eax, 8},   // automatic IBRS
};
constexpr uint64_t kPlainMXCSR = 0xffff;
constexpr OptionalBit kOptionalMXCSR[] = {{17, 0x80000001, &CPUIDRegs::ecx, 7}};  // misaligned SSE

bool HasOnly(uint64_t value, uint64_t known, std::span<const OptionalBit> optional) {
    for (const OptionalBit& row : optional) {
        for (const CPUIDSet* set : {CPUID_GetHost(), CPUID_GetGuest()}) {
            // Widened before the shift, as the mask has 64 bits. A feature that is absent adds 0,
            // and one that both sets have adds the same bit twice.
            known |= uint64_t{CPUID_GetRegs(set, row.leaf).*row.word >> row.feature & 1} << row.bit;
        }
    }
    return (value & ~known) == 0;
}

constexpr uint32_t kProtected = 1;  // of CR0
constexpr uint32_t kNoWriteThrough = 1 << 29;
constexpr uint32_t kNoCache = 1 << 30;
constexpr uint32_t kPaging = 1u << 31;
constexpr uint32_t kPAE = 1 << 5;          // of CR4
constexpr uint64_t kLongEnabled = 1 << 8;  // of EFER
constexpr uint64_t kLongActive = 1 << 10;
constexpr uint16_t kLongCode = 1 << 13;  // of a segment's rights

// Long mode must be active exactly when paging and its enable bit are both set, and it then needs
// PAE. Outside it the code segment must not be a 64-bit one. With paging on and PAE set, EFER
// 0x500 passes, while 0x100 fails for lack of the active bit.
bool ModeIsPossible(const VCPUContext& context) {
    const bool active = (context.efer & kLongActive) != 0;
    return (context.cr0 & kPaging) != 0 && (context.efer & kLongEnabled) != 0
               ? active && (context.cr4 & kPAE) != 0
               : !active && (context.segments[VCPU_CS].rights & kLongCode) == 0;
}

bool ComponentsExist(uint64_t components) {
    constexpr uint64_t kLegacy = 3;  // x87 and SSE
    // EAX is widened with zeros, so components from bit 32 on are refused on every host.
    return (components & ~(CPUID_GetRegs(CPUID_GetHost(), 0xD).eax | kLegacy)) == 0;
}

bool XCR0IsPossible(uint64_t value) {
    // Each row reads: if a bit of `any` is set, all bits of `all` must be. So 0xe7 passes, while
    // 0xe3 fails the fourth row because bit 2 is missing.
    constexpr struct {
        uint64_t any;
        uint64_t all;
    } kNeeds[] = {{UINT64_MAX, 0x1}, {0x4, 0x6}, {0x18, 0x18}, {0xe0, 0xe4}, {0x60000, 0x60000}};
    return ComponentsExist(value) && std::ranges::all_of(kNeeds, [&](const auto& need) {
               return (value & need.any) == 0 || (value & need.all) == need.all;
           });
}

}  // namespace

const char* VCPUCheck_FindImpossible(const VCPUContext& context, const VCPULapic& lapic) {
    constexpr size_t kMXCSROffset = 24;
    uint32_t mxcsr;
    // Copied because the save area is plain bytes, which promise no alignment for a wider read.
    memcpy(&mxcsr, context.fxsave + kMXCSROffset, sizeof mxcsr);
    uint64_t components;
    memcpy(&components, context.xsaveHeader, sizeof components);
    const auto restOfHeader = std::span(context.xsaveHeader).subspan(sizeof components);
    // The clamp turns a missing or odd width into a usable one: 0 becomes 36. It also keeps the
    // shifts below in range, with 24 to 40 bits left for the page number.
    const uint32_t addressBits =
        std::clamp(CPUID_GetRegs(CPUID_GetGuest(), 0x80000008).eax & 0xff, 36u, 52u);
    const bool hasX2Apic = (CPUID_GetRegs(CPUID_GetGuest(), 1).ecx >> 21 & 1) != 0 ||
                           (CPUID_GetRegs(CPUID_GetHost(), 1).ecx >> 21 & 1) != 0;

    // All conditions are computed before the loop, so none may rely on an earlier one having
    // passed. The order decides which name is reported when several fail. CR0 fails for paging
    // without protected mode, and for no-write-through without no-cache. CR3 is held to the
    // address width in long mode alone.
    const struct {
        const char* name;
        bool possible;
    } checks[] = {
        {"CR0", (context.cr0 & (kPaging | kProtected)) != kPaging &&
                    (context.cr0 & (kNoWriteThrough | kNoCache)) != kNoWriteThrough},
        {"CR3", (context.efer & kLongActive) == 0 || context.cr3 >> addressBits == 0},
        {"CR4", HasOnly(context.cr4, kPlainCR4, kOptionalCR4)},
        {"EFER", HasOnly(context.efer, kPlainEFER, kOptionalEFER) && ModeIsPossible(context)},
        {"DR6", context.debugRegisters[6] >> 32 == 0},
        {"DR7", context.debugRegisters[7] >> 32 == 0},
        {"XCR0", XCR0IsPossible(context.xcr0)},
        {"MXCSR", HasOnly(mxcsr, kPlainMXCSR, kOptionalMXCSR)},
        {"XSAVE header", ComponentsExist(components) &&
                             std::ranges::all_of(restOfHeader, [](uint8_t b) { return b == 0; })},
        {"SMM", context.inSMM == 0 || !VMMonDevice_IsSoftware()},
        {"APIC base", lapic.basePage >> (addressBits - 12) == 0 &&
                          (lapic.x2apic == 0 || (lapic.hardwareEnabled != 0 && hasX2Apic))},
    };
    for (const auto& check : checks) {
        if (!check.possible) {
            return check.name;
        }
    }
    return nullptr;
}
