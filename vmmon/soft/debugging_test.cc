// A debugger outside the guest, on both engines.
#include <string>

#include "vmmon/testing/bothEngines.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace smallGuest;

constexpr uint32_t kExecuted = 0;
constexpr uint32_t kWritten = 1;
constexpr uint32_t kAccessed = 3;
constexpr uint64_t kStepFound = 1 << 14;

#define SKIP_WITHOUT_BREAKPOINTS()              \
    if (!SmallGuest_HasBreakpoints(GetParam())) \
    GTEST_SKIP() << "this host's KVM has no breakpoints"

// Puts the next instruction at an offset from CODE.
std::string At(unsigned offset) { return "; .org " + std::to_string(offset + 4) + ", 0x90; "; }

class Debugger : public BothEngines {
  protected:
    // Point 0 of the debug registers; `length` as DR7 has it.
    static kvm_guest_debug PointAt(uint64_t address, uint32_t kind, uint32_t length = 0) {
        kvm_guest_debug request = {};
        request.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_USE_HW_BP;
        request.arch.debugreg[0] = address;
        request.arch.debugreg[7] = 0x402 | kind << 16 | length << 18;
        return request;
    }
    static kvm_guest_debug Steps() {
        return {.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_SINGLESTEP | KVM_GUESTDBG_BLOCKIRQ};
    }
    static void Ask(SmallGuest& guest, const kvm_guest_debug& request) {
        guest.Set(KVM_SET_GUEST_DEBUG, request);
    }
    // Where the debugger finds the guest, and why; "" when the guest has ended by itself.
    static std::string Stop(SmallGuest& guest) {
        guest.Run();
        const kvm_run& run = guest.RunRecord();
        if (run.exit_reason != KVM_EXIT_DEBUG) {
            return "";
        }
        const uint64_t found = run.debug.arch.dr6 & (kStepFound | 0xF);
        return (run.debug.arch.exception == 3 ? "int3"
                : found == kStepFound         ? "step"
                                              : "point " + std::to_string(found)) +
               " at " + std::to_string(run.debug.arch.pc - CODE);
    }
    static void Run(SmallGuest& guest, GuestMode mode, const std::string& code) {
        guest.Prepare(mode, SmallGuest_Assemble((mode == GuestMode::Long   ? ".code64; "
                                                 : mode == GuestMode::Real ? ".code16; "
                                                                           : ".code32; ") +
                                                code + "; int $DONE"));
        guest.Start();
    }
};

TEST_P(Debugger, StopsInTheMiddleOfALoopThatIsCompiled) {
    SKIP_WITHOUT_BREAKPOINTS();
    const std::string loop = "xor %eax, %eax" + At(16) + "add $1, %eax; nop" + At(32) +
                             "add $1, %edx; cmp $1000, %eax; jne CODE + 16";
    for (const GuestMode mode : {GuestMode::Protected, GuestMode::Paged, GuestMode::Long}) {
        SmallGuest guest(GetParam());
        Run(guest, mode, loop);
        EXPECT_EQ(guest.Tell(), "ax=3e8");
        guest.Start();
        for (unsigned round = 1; round <= 3; round++) {
            Ask(guest, PointAt(CODE + 32, kExecuted));
            ASSERT_EQ(Stop(guest), "point 1 at 32") << static_cast<int>(mode);
            EXPECT_EQ(guest.Registers().rax, round);
            Ask(guest, Steps());
            ASSERT_EQ(Stop(guest), "step at 35");
        }
        Ask(guest, {});
        EXPECT_EQ(guest.Tell(), "ax=3e8");
    }
}

// The resume flag has an instruction run in spite of its breakpoint, once.
TEST_P(Debugger, GoesOnFromABreakpoint) {
    SKIP_WITHOUT_BREAKPOINTS();
    SmallGuest guest(GetParam());
    Run(guest, GuestMode::Protected,
        "xor %eax, %eax" + At(16) + "add $1, %eax; cmp $100, %eax; jne CODE + 16");
    Ask(guest, PointAt(CODE + 16, kExecuted));
    for (unsigned round = 0; round < 100; round++) {
        ASSERT_EQ(Stop(guest), "point 1 at 16");
        kvm_regs registers = guest.Registers();
        ASSERT_EQ(registers.rax, round);
        registers.rflags |= 1 << 16;
        guest.Set(KVM_SET_REGS, registers);
    }
    EXPECT_EQ(Stop(guest), "");
}

// Every way to run an instruction looks at its breakpoint: real mode, behind a load of SS, over the
// end of a page.
TEST_P(Debugger, StopsAtInstructionsThatRunAlone) {
    SKIP_WITHOUT_BREAKPOINTS();
    constexpr unsigned kOverPage = kPageSize - 2;
    struct {
        GuestMode mode;
        std::string code;
        unsigned place;
    } const kCases[] = {
        {GuestMode::Real, "mov $1, %ax" + At(16) + "mov $2, %ax", 16},
        {GuestMode::Protected, "mov %ss, %eax; mov $1, %ecx; mov %eax, %ss" + At(9) + "inc %eax",
         9},
        {GuestMode::Long, "jmp CODE + 4094" + At(kOverPage) + "mov $2, %eax", kOverPage},
    };
    for (const auto& row : kCases) {
        SmallGuest guest(GetParam());
        Run(guest, row.mode, row.code);
        Ask(guest, PointAt(CODE + row.place, kExecuted));
        EXPECT_EQ(Stop(guest), "point 1 at " + std::to_string(row.place));
    }
}

TEST_P(Debugger, StopsBehindAccessesToWatchedData) {
    SKIP_WITHOUT_BREAKPOINTS();
    const std::string code = "mov $0x6010, %ebx; mov (%ebx), %eax; mov %eax, 8(%ebx)" + At(16) +
                             "mov 4(%ebx), %eax" + At(32) + "movb $5, 7(%ebx)" + At(48) +
                             "push %eax; lock incl 4(%ebx)" + At(64) + "mov 1(%ebx), %eax" + At(80);
    struct {
        uint32_t kind;
        std::vector<std::string> stops;
    } const kCases[] = {
        {kWritten, {"point 1 at 36", "point 1 at 53"}},
        {kAccessed, {"point 1 at 19", "point 1 at 36", "point 1 at 53", "point 1 at 67"}},
    };
    for (const auto& row : kCases) {
        SmallGuest guest(GetParam());
        Run(guest, GuestMode::Paged, code);
        Ask(guest, PointAt(DATA + 0x14, row.kind, 3));
        for (const std::string& stop : row.stops) {
            EXPECT_EQ(Stop(guest), stop);
        }
        EXPECT_EQ(Stop(guest), "");
    }
}

// A step is complete when the process has served what its instruction asks for, and a string
// instruction is a step for each element.
TEST_P(Debugger, StepsThroughExitsAndHandlers) {
    SmallGuest guest(GetParam());
    Run(guest, GuestMode::Protected, "in $0x80, %al" + At(2) + "mov $0x6000, %edi; ud2");
    Ask(guest, Steps());
    EXPECT_EQ(Stop(guest), "");
    ASSERT_EQ(guest.RunRecord().exit_reason, KVM_EXIT_IO);
    *guest.PortData() = 0x42;
    EXPECT_EQ(Stop(guest), "step at 2");
    EXPECT_EQ(guest.Registers().rax & 0xFF, 0x42);
    EXPECT_EQ(Stop(guest), "step at 7");
    if (IsSoftware()) {  // KVM also runs the handler's first instruction
        guest.Run();
        EXPECT_EQ(guest.RunRecord().debug.arch.pc, HANDLERS + 6 * 4);
    }
}

TEST_P(Debugger, TakesBreakpointInstructionsOrGivesThemBack) {
    SKIP_WITHOUT_BREAKPOINTS();
    SmallGuest guest(GetParam());
    Run(guest, GuestMode::Long, "mov $7, %eax; lea CODE + 6, %ebp; int3");
    const kvm_guest_debug taken = {.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_USE_SW_BP};
    Ask(guest, taken);
    const std::string found = Stop(guest);
    const uint64_t place = guest.Registers().rip;
    EXPECT_EQ(found, "int3 at " + std::to_string(place - CODE));
    kvm_guest_debug returned = taken;
    returned.control |= KVM_GUESTDBG_INJECT_BP;
    Ask(guest, returned);
    guest.Run();
    ASSERT_TRUE(guest.IsInHandler());
    EXPECT_EQ(guest.GetEnding().vector, 3);
    EXPECT_EQ(guest.GetEnding().rip, place + 1);
}

INSTANTIATE_FOR_BOTH_ENGINES(Debugger);

}  // namespace
