#include "vmcore/cpu/vcpuCheck.h"

#include <gtest/gtest.h>

#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/intr/vcpuLapic.h"

const CPUIDSet* CPUID_GetHost() {
    // With XSAVE, AVX and addresses of 40 bits.
    static const CPUIDSet processor = {.leaves = {{1, 0, {0, 0, 1 << 26, 0}},
                                                  {0xD, 0, {7, 0, 0, 0}},
                                                  {0x80000008, 0, {40, 0, 0, 0}}},
                                       .vendor = CPUID_VENDOR_INTEL};
    return &processor;
}
const CPUIDSet* CPUID_GetGuest() { return CPUID_GetHost(); }

namespace {

VCPUContext context;
VCPULapic lapic;

TEST(VCPUCheck, NamesWhatNoProcessorCanHold) {
    const struct {
        const char* name;
        void (*change)();
    } rows[] = {
        {nullptr, [] {}},
        {nullptr, [] { context = {}; }},
        {"CR0", [] { context.cr0 = 0x80000010; }},
        {"CR0", [] { context.cr0 |= 1 << 29; }},
        {"CR3", [] { context.cr3 = uint64_t{1} << 40; }},
        {"CR4", [] { context.cr4 |= 1 << 20; }},
        {"EFER", [] { context.efer |= 1 << 12; }},
        {"EFER", [] { context.cr4 = 0; }},
        {"EFER", [] { context.efer = 0; }},
        {"DR6", [] { context.debugRegisters[6] = uint64_t{1} << 32; }},
        {"DR7", [] { context.debugRegisters[7] = uint64_t{1} << 32; }},
        {"XCR0", [] { context.xcr0 = 2; }},
        {"XCR0", [] { context.xcr0 = 5; }},
        {"XCR0", [] { context.xcr0 = 0xe7; }},
        {"MXCSR", [] { context.fxsave[26] = 1; }},
        {"XSAVE header", [] { context.xsaveHeader[0] = 8; }},
        {"XSAVE header", [] { context.xsaveHeader[15] = 0x80; }},
        {"APIC base", [] { lapic.basePage = 1 << 28; }},
        {"APIC base", [] { lapic.x2apic = 1; }},
    };
    for (const auto& row : rows) {
        context = {};
        context.cr0 = 0x80050033;
        context.cr4 = 0x406e0;
        context.efer = 0xd01;
        context.xcr0 = context.xsaveHeader[0] = 7;
        context.segments[VCPU_CS].rights = 0xa09b;
        lapic = {};
        lapic.hardwareEnabled = 1;
        lapic.basePage = 0xfee00;
        row.change();
        EXPECT_STREQ(VCPUCheck_FindImpossible(context, lapic), row.name) << &row - rows;
    }
}

}  // namespace
