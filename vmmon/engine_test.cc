// The rules of KVM's requests, which both engines keep.
#include "vmmon/engine.h"

#include <thread>

#include "vmmon/soft/rules.h"
#include "vmmon/testing/bothEngines.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace smallGuest;
using namespace std::string_view_literals;

// Every test here runs once for each engine: the parameter goes to the SmallGuest that Start
// makes, and Takes and SetLine act on that guest. They dereference guest_ unchecked, so a test has
// to call Start first.
class Engine : public BothEngines {
  protected:
    // A second call replaces the guest, so a reference from an earlier call dangles. Tests that
    // loop over cases fetch a new one each round.
    SmallGuest& Start(std::string_view code, GuestMode mode = GuestMode::Real) {
        guest_ = std::make_unique<SmallGuest>(GetParam());
        guest_->Prepare(mode, code);
        guest_->Start();
        return *guest_;
    }

    // Changes what the engine has given, and gives it back.
    template <typename Record, typename Change>
    bool Takes(unsigned long get, unsigned long set, const Change& change) {
        Record record = guest_->Get<Record>(get);
        // Handing the record back unchanged comes first, so that a refusal further down is due to
        // the change alone.
        guest_->Set(set, record);
        change(&record);
        const int result = guest_->Unit(0).Request(set, &record);
        EXPECT_TRUE(result == 0 || errno == EINVAL);
        return result == 0;
    }

    // The level stays as set until the next call, which matters for inputs that are
    // level-triggered.
    void SetLine(uint32_t number, bool on) {
        kvm_irq_level line = {.level = on};
        line.irq = number;
        guest_->Set(KVM_IRQ_LINE, line, kVMMonMachineUnit);
    }

    std::unique_ptr<SmallGuest> guest_;
};

TEST_P(Engine, CompletesAReadWithoutEntering) {
    // ADD AL, BL is 00 D8. The sv suffix keeps that zero byte, where a plain literal would be cut
    // short.
    SmallGuest& guest = Start("\xE4\x60\x00\xD8\xCD\x30"sv);  // IN AL, 0x60; ADD AL, BL; INT DONE
    ASSERT_TRUE(guest.Run());
    *guest.PortData() = 0x61;
    EXPECT_FALSE(guest.Finish());
    // The value read must be in RAX by now and RIP past the two bytes of IN. Otherwise the
    // registers written back below would lose the read or repeat it. ADD then gives 0x61 + 2 =
    // 0x63.
    kvm_regs regs = guest.Registers();
    EXPECT_EQ(regs.rax, 0x61u);
    EXPECT_EQ(regs.rip, CODE + 2);
    regs.rbx = 2;
    guest.Set(KVM_SET_REGS, regs);
    EXPECT_EQ(guest.Tell(), "ax=63");
}

TEST_P(Engine, LeavesForAKick) {
    // The string case never settles: REP leaves CX at 0, DEC makes it 0xFFFF, and the jump of -5
    // starts another 65535 loads. So the kick has to get through in the middle of a repeated
    // instruction.
    const struct {
        const char* name;
        std::string_view code;
        uint32_t mpState;
    } kCases[] = {
        {"a jump to itself", "\xEB\xFE", KVM_MP_STATE_RUNNABLE},
        {"a long string", "\x49\xF3\xAC\xEB\xFB", KVM_MP_STATE_RUNNABLE},  // DEC CX; REP LODSB
        {"HLT", "\xF4", KVM_MP_STATE_HALTED}};
    for (const auto& row : kCases) {
        SmallGuest& guest = Start(row.code);
        do {  // on a busy host the kick may come before the guest
            // The thread is joined at the end of the loop's body, before the state is read, so a
            // late kick can't spill into the next round. Only HLT can need another round, since
            // the other cases expect the state that the guest starts in.
            const std::jthread kicker([&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
                guest.Engine().Kick(0);
            });
            ASSERT_FALSE(guest.Run()) << row.name;
        } while (guest.Get<kvm_mp_state>(KVM_GET_MP_STATE).mp_state != row.mpState);
    }
}

// KVM also logs pages that were only executed.
TEST_P(Engine, LogsWrittenPagesAgainAndAgain) {
    SmallGuest& guest =
        Start(SmallGuest_Assemble(
                  ".code64; 1: mov DATA, %al; mov %al, DATA + 0x1000; out %al, $0xE9; jmp 1b"),
              GuestMode::Long);
    // The bitmap must hold the whole slot, though only the first 64 pages are looked at: 0x400000
    // bytes are 1024 pages, or 16 words. Reading the log also clears it.
    const auto takeLog = [&] {
        uint64_t pages[NO_MEMORY / kPageSize / 64] = {};
        kvm_dirty_log log = {.slot = 0};
        log.dirty_bitmap = pages;
        guest.Set(KVM_GET_DIRTY_LOG, log, kVMMonMachineUnit);
        return pages[0];
    };
    const auto bitOf = [](uint64_t address) { return uint64_t{1} << address / kPageSize; };
    takeLog();
    const uint64_t stored = bitOf(DATA + 0x1000);
    // In the first round the processor also writes the four levels of page tables, to set their
    // accessed and dirty bits. In the second these are set already, so only the store remains, and
    // it must be logged anew.
    for (const uint64_t written :
         {stored | bitOf(PML4) | bitOf(PDPT) | bitOf(DIRECTORY) | bitOf(TABLE), stored}) {
        ASSERT_TRUE(guest.Run());
        EXPECT_EQ(takeLog() & (IsSoftware() ? UINT64_MAX : written), written);
        EXPECT_EQ(takeLog(), 0u);
    }
}

TEST_P(Engine, ChangesSlotsUnderARunningGuest) {
    SmallGuest& guest = Start(
        SmallGuest_Assemble(
            ".code32; 1: incb DATA + 1; mov NO_MEMORY, %al; cmp $0x61, %al; jne 1b; int $DONE"),
        GuestMode::Protected);
    // The slot shows the page at DATA a second time, at NO_MEMORY. While it exists the guest reads
    // plain memory and loops.
    guest.AddSlot(1, NO_MEMORY, DATA, kPageSize, 0);
    const std::jthread remover([&] {
        // The guest increments before it reads, so a count of 2 means that it has read through the
        // slot at least once.
        while (__atomic_load_n(guest.Memory() + DATA + 1, __ATOMIC_RELAXED) < 2) {
            std::this_thread::yield();
        }
        // A size of 0 removes the slot. The next read leaves the guest as a device access, and the
        // answer "a" is the 0x61 that ends its loop.
        guest.AddSlot(1, NO_MEMORY, DATA, 0, 0);
    });
    EXPECT_EQ(guest.Tell(), "read 400000: a\nax=61");
}

TEST_P(Engine, RefusesSlotsThatDontFit) {
    SmallGuest& guest = Start("");
    const auto memory = reinterpret_cast<uintptr_t>(guest.Memory());
    // In order: a range that overlaps slot 0, an unaligned address, an unknown flag, the removal
    // of a slot that doesn't exist, and a new size for one that does.
    const struct {
        kvm_userspace_memory_region slot;
        int error;
    } kCases[] = {{{1, 0, NO_MEMORY - kPageSize, 2 * kPageSize, memory}, EEXIST},
                  {{1, 0, NO_MEMORY + 1, kPageSize, memory}, EINVAL},
                  {{1, 0x80, NO_MEMORY, kPageSize, memory}, EINVAL},
                  {{1, 0, NO_MEMORY, 0, memory}, EINVAL},
                  {{0, 0, 0, kPageSize, memory}, EINVAL}};
    for (auto row : kCases) {
        EXPECT_EQ(guest.VM().Request(KVM_SET_USER_MEMORY_REGION, &row.slot), -1);
        EXPECT_EQ(errno, row.error) << row.slot.guest_phys_addr;
    }
}

TEST_P(Engine, RefusesStateThatNoProcessorHas) {
    Start("");
    const auto takesSregs = [&](const auto& change) {
        return Takes<kvm_sregs>(KVM_GET_SREGS, KVM_SET_SREGS, change);
    };
    EXPECT_FALSE(takesSregs([](kvm_sregs* sregs) { sregs->cs.l = 1; })) << "outside long mode";
    EXPECT_FALSE(takesSregs([](kvm_sregs* sregs) { sregs->apic_base |= 1; }));
    EXPECT_FALSE(takesSregs([](kvm_sregs* sregs) { sregs->apic_base |= uint64_t{1} << 60; }));
    // XCR0 with SSE but without x87, whose bit must always be set.
    EXPECT_FALSE(Takes<kvm_xcrs>(KVM_GET_XCRS, KVM_SET_XCRS,
                                 [](kvm_xcrs* xcrs) { xcrs->xcrs[0].value = 2; }));
    for (const uint64_t parts : {soft::kXSaveX87, soft::kXSaveSSE, uint64_t{0}}) {
        EXPECT_EQ(Takes<kvm_xsave>(KVM_GET_XSAVE, KVM_SET_XSAVE,
                                   [&](kvm_xsave* state) {
                                       // The region is an array of 32-bit words, hence the
                                       // divisions by 4. Bit 20 of MXCSR is reserved.
                                       state->region[offsetof(soft::FXImage, mxcsr) / 4] = 1 << 20;
                                       // The XSAVE header follows the legacy image, and its first
                                       // field tells which parts the record holds. With none, the
                                       // bad MXCSR is ignored and the record is taken.
                                       state->region[sizeof(soft::FXImage) / 4] =
                                           static_cast<uint32_t>(parts);
                                   }),
                  parts == 0)
            << "MXCSR counts only with a part that it belongs to";
    }
    EXPECT_FALSE(Takes<kvm_debugregs>(KVM_GET_DEBUGREGS, KVM_SET_DEBUGREGS,
                                      [](kvm_debugregs* state) { state->dr7 = ~0ull; }));
    EXPECT_FALSE(Takes<kvm_vcpu_events>(KVM_GET_VCPU_EVENTS, KVM_SET_VCPU_EVENTS,
                                        [](kvm_vcpu_events* events) { events->flags = 1u << 31; }));
}

TEST_P(Engine, RefusesWhatComesTooLate) {
    SmallGuest& guest = Start("\xE6\x99");  // OUT 0x99, AL
    uint64_t identityMap = 0xFEFFC000;
    EXPECT_EQ(guest.VM().Request(KVM_SET_IDENTITY_MAP_ADDR, &identityMap), -1);
    EXPECT_EQ(guest.VM().Request(KVM_CREATE_IRQCHIP), -1);
    EXPECT_EQ(guest.VM().RequestValue(KVM_CREATE_VCPU, 0), -1) << "the id is taken";
    // The entry has to lie directly behind the list, where KVM looks for its array. In EAX, bits 8
    // to 15 are the linear width and bits 0 to 7 the physical one.
    struct {
        kvm_cpuid2 list;
        kvm_cpuid_entry2 widths;
    } cpuid = {.list = {.nent = 1},
               .widths = {.function = soft::kAddressWidthsLeaf, .eax = 40 << 8 | 36}};
    EXPECT_EQ(guest.Unit(0).Request(KVM_SET_CPUID2, &cpuid), -1) << "linear addresses of 40 bits";
    cpuid.widths.eax = 48 << 8 | 36;
    EXPECT_EQ(guest.Unit(0).Request(KVM_SET_CPUID2, &cpuid), 0);
    ASSERT_TRUE(guest.Run());
    // The physical width changes from 36 to 40, so that this list differs from the one in force.
    cpuid.widths.eax = 48 << 8 | 40;
    EXPECT_EQ(guest.Unit(0).Request(KVM_SET_CPUID2, &cpuid), -1) << "the guest has begun";
}

TEST_P(Engine, InjectsAnException) {
    SmallGuest& guest = Start("\xF4", GuestMode::Long);
    kvm_vcpu_events events = {};
    events.exception = {
        .injected = 1, .nr = soft::kGeneralProtection, .has_error_code = 1, .error_code = 0x18};
    guest.Set(KVM_SET_VCPU_EVENTS, events);
    EXPECT_EQ(guest.Tell(), "#GP(18) elsewhere");
}

// Inputs 3 and 5 are raised, and the guest polls twice.
TEST_P(Engine, RanksTheInputsOfThe8259s) {
    if (!IsSoftware()) {
        GTEST_SKIP() << "a poll of KVM's 8259s puts nothing in service";
    }
    // AH holds the first poll and AL the second. A poll gives 0x80 plus the input, or 07 when
    // there is nothing to serve: "ax=8307" is input 3, then none. In the last row 0xC4 makes input
    // 4 the lowest, so 5 comes first, and 0x65 ends 5 to let 3 follow.
    const struct {
        const char* name;
        const char* first;   // before the first poll
        const char* second;  // and between it and the second
        const char* expected;
    } kCases[] = {
        {"one in service holds back the lower", "", "", "ax=8307"},
        {"until its end", "", "mov $0x20, %al; out %al, $0x20", "ax=8385"},
        {"or the special mask", "", "mov $8, %al; out %al, $0x21; mov $0x68, %al; out %al, $0x20",
         "ax=8385"},
        {"a masked input", "mov $8, %al; out %al, $0x21", "", "ax=8507"},
        {"a new lowest priority", "mov $0xC4, %al; out %al, $0x20",
         "mov $0x65, %al; out %al, $0x20", "ax=8583"},
    };
    for (const auto& row : kCases) {
        // Command 0x0C makes the next read of port 0x20 a poll, which also acknowledges the input.
        // It overwrites AL, so the first answer is moved to AH.
        const std::string poll = "; mov $0x0C, %al; out %al, $0x20; in $0x20, %al; ";
        SmallGuest& guest =
            Start(SmallGuest_Assemble(std::string(".code16; ") + row.first + poll +
                                      "mov %al, %ah; " + row.second + poll + "int $DONE"));
        SetLine(3, true);
        SetLine(5, true);
        EXPECT_EQ(guest.Tell(), row.expected) << row.name;
    }
}

TEST_P(Engine, RepeatsALevelInterruptUntilItsLineFalls) {
    // Input 20 has its entry at register 0x10 + 2 * 20, and 0x8050 means level-triggered with
    // vector 0x50. The handler writes its count to the port before it signals the end of the
    // interrupt.
    SmallGuest& guest = Start(SmallGuest_Assemble(R"(.code32
            movw $1f, IDT + 0x50 * 8; movl $0x1FF, 0xFEE000F0
            movl $0x10 + 2 * 20, 0xFEC00000; movl $0x8050, 0xFEC00010
            sti
        2:  cmp $3, %al; jb 2b
            mov $9999, %ecx; loop .
            int $DONE
        1:  inc %eax; out %al, $0xE9; movl $0, 0xFEE000B0; iret)"),
                              GuestMode::Protected);
    SetLine(20, true);
    for (uint8_t count = 1; count <= 3; count++) {
        ASSERT_TRUE(guest.Run());
        EXPECT_EQ(*guest.PortData(), count);
    }
    // The guest stands at the third OUT, ahead of its end of interrupt, so the line is low when
    // that comes. The guest's delay loop leaves time for a wrong fourth interrupt, which would
    // make AX 4.
    SetLine(20, false);
    EXPECT_EQ(guest.Tell(), "ax=3");
}

TEST_P(Engine, KeepsThePITQuietForTheHPET) {
    // The PIT counts 0x0101 = 257 ticks, about 0.2 ms, while the APIC timer's 5000000 counts take
    // far longer. A PIT that still interrupted would therefore end the HLT first, with another
    // vector.
    SmallGuest& guest = Start(SmallGuest_Assemble(R"(.code32
            mov $0x34, %al; out %al, $0x43; mov $1, %al; out %al, $0x40; out %al, $0x40
            movl $0x1FF, 0xFEE000F0; movl $0x70, 0xFEE00320; movl $5000000, 0xFEE00380
            mov $1f, %ebp; sti; hlt; 1:)"),
                              GuestMode::Protected);
    auto pit = guest.Get<kvm_pit_state2>(KVM_GET_PIT2, kVMMonMachineUnit);
    // Set before the guest programs the counter, so the flag has to outlast that.
    pit.flags |= KVM_PIT_FLAGS_HPET_LEGACY;
    guest.Set(KVM_SET_PIT2, pit, kVMMonMachineUnit);
    EXPECT_EQ(guest.Tell(), "vector 70");
}

INSTANTIATE_FOR_BOTH_ENGINES(Engine);

}  // namespace
