// Code that changes while it runs often: nobody executes an old state of it after what was written
// later has been seen, and pages are watched where that pays.
#include "vmmon/soft/codeWatch.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <random>
#include <thread>
#include <vector>

#include "lib/misc/host/hostinfo.h"
#include "vmmon/soft/tlb.h"
#include "vmmon/testing/smallGuest.h"

namespace {

std::atomic<uint64_t> aheadNs;

}  // namespace

uint64_t Hostinfo_MonotonicTimeNS() {
    return aheadNs + static_cast<uint64_t>(std::chrono::nanoseconds(
                                               std::chrono::steady_clock::now().time_since_epoch())
                                               .count());
}

namespace {

using namespace smallGuest;

constexpr uint32_t kFunctions = 1024;
constexpr uint32_t kFirst = 0x200000;     // two in each page from here on
constexpr uint32_t kStates = 0x40000;     // of each function: the number that it returns at least
constexpr uint32_t kAddresses = 0x50000;  // of the number in each function
constexpr uint32_t kWindow = 0x70000;     // the first of eight functions that are in use
constexpr uint32_t kStop = 0x70040;
constexpr uint32_t kWriter = 0x800;

// Functions are executed at 4 MiB and written at 6 MiB, or at times where they are executed. Of
// each four, the writer changes the first, the device the next two, and the processor with a
// window in R13 the last one, which it then calls at once.
constexpr char kCode[] = R"(.code64
    1:  call 90f; and $7, %eax
        mov 0x70000, %ebx; add %eax, %ebx
        mov 0x40000(, %ebx, 4), %r9d; mov 0x50000(, %ebx, 8), %r10
        lea 0x3FFFFF(%r10), %r8
        test %r13, %r13; jz 3f
        mov %ebx, %ecx; not %ecx; test $3, %cl; jnz 3f
        test $0x3FF0000, %r15d; jnz 3f
        inc %r9d; mov %r9d, 0x600000(%r10); mov %r9d, 0x40000(, %ebx, 4)
        call *%r8; cmp %r9d, %eax; jne 9f; jmp 5f
    3:  call *%r8; cmp %r9d, %eax; jb 9f
    5:  dec %rdx; jz 8f
        test %r13, %r13; jz 1b
        inc %r14; cmp %r13, %r14; jb 1b
        xor %r14, %r14; call 90f; and $0x3F8, %eax; mov %eax, 0x70000; jmp 1b
    8:  xor %eax, %eax; int $DONE
    9:  int $DONE
    90: mov %r15, %rax; shl $13, %rax; xor %rax, %r15
        mov %r15, %rax; shr $7, %rax; xor %rax, %r15
        mov %r15, %rax; shl $17, %rax; xor %rax, %r15
        mov %r15, %rax; shr $11, %rax; ret
    .org 0x800
    1:  cmpl $0, 0x70040; jne 8b
        call 90b; and $4, %eax
        mov 0x70000, %ebx; add %eax, %ebx
        mov 0x40000(, %ebx, 4), %r9d; inc %r9d
        mov 0x50000(, %ebx, 8), %rdi; add $0x600000, %rdi
        test $0x100, %r15d; jz 2f; sub $0x200000, %rdi
    2:  mov %r9d, %eax; mov %r15, %rcx; shr $20, %rcx; and $3, %ecx
        cmp $1, %ecx; jb 3f; je 4f; test $1, %cl; jz 5f
        mov %eax, (%rdi); jmp 7f
    3:  movnti %eax, (%rdi); sfence; jmp 7f
    4:  rep stosl; jmp 7f
    5:  lock incl (%rdi)
    7:  mov %r9d, 0x40000(, %ebx, 4)
        call 90b; and $0xFFFF, %eax
    6:  dec %eax; jg 6b
        jmp 1b)";

TEST(CodeWatch, LetsNobodyRunOldCode) {
    constexpr int kReaders = 2;
    SmallGuest guest(SoftCompiling::Always, kReaders + 1);
    guest.Prepare(GuestMode::Long, SmallGuest_Assemble(kCode));
    for (const unsigned entry : {2, 3}) {
        constexpr uint64_t kLargeOpenPage = 0xE7;
        guest.At<uint64_t>(DIRECTORY + 8 * entry) = kFirst | kLargeOpenPage;
    }
    std::mt19937 random(1);
    for (uint32_t i = 0; i < kFunctions; i++) {
        // The number is aligned. Some functions go on in the next page, some of them in the number.
        const uint32_t number = i % 2 == 0 ? 0x20 + 4 * (random() % 500)
                                : random() % 2 != 0 && i + 1 != kFunctions
                                    ? kPageSize - 4 * (random() % 2)
                                    : 0x804 + 4 * (random() % 500);
        const uint32_t offset = i / 2 * kPageSize + number;
        guest.Put(kFirst + offset - 1, {"\xB8\0\0\0\0\xC3", 6});  // MOV EAX, 0; RET
        guest.At<uint64_t>(kAddresses + 8 * i) = offset;
        guest.At<uint32_t>(kStates + 4 * i) = 0;
    }
    guest.At<uint32_t>(kWindow) = guest.At<uint32_t>(kStop) = 0;
    for (int vcpu = 0; vcpu <= kReaders; vcpu++) {
        guest.Start(false, vcpu);
        kvm_regs regs = guest.Registers(vcpu);
        regs.rip += vcpu == kReaders ? kWriter : 0;
        regs.rdx = 3'000'000;
        regs.r13 = vcpu == 0 ? 20'000 : 0;
        regs.r15 = random() | 1;
        guest.Set(KVM_SET_REGS, regs, vcpu);
    }
    const std::jthread writer([&] { EXPECT_EQ(guest.Tell(kReaders), "ax=0"); });
    const std::jthread device([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const uint32_t i = __atomic_load_n(&guest.At<uint32_t>(kWindow), __ATOMIC_RELAXED) +
                               random() % 2 * 4 + 1 + random() % 2;
            const uint64_t place = kFirst + guest.At<uint64_t>(kAddresses + 8 * i);
            auto& state = guest.At<uint32_t>(kStates + 4 * i);
            guest.Pages().Hold(place / kPageSize, 1);
            __atomic_store_n(&guest.At<uint32_t>(place), state + 1, __ATOMIC_RELEASE);
            guest.Pages().Release(place / kPageSize, 1);
            __atomic_store_n(&state, state + 1, __ATOMIC_RELEASE);
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 200));
        }
    });
    {
        const std::jthread reader([&] { EXPECT_EQ(guest.Tell(1), "ax=0"); });
        EXPECT_EQ(guest.Tell(0), "ax=0");
    }
    __atomic_store_n(&guest.At<uint32_t>(kStop), 1, __ATOMIC_RELEASE);
}

// A page whose code runs all the time, and is written in one period after the other.
TEST(CodeWatch, WatchesPagesWhereThatPays) {
    constexpr uint64_t kStepMs = 5;
    alignas(kPageSize) static uint8_t memory[kPageSize];
    CodePages pages(memory, sizeof memory);
    CodePages::Page* const page = CodePages::Find(memory);
    soft::CodeWatch watch(true);
    soft::CodeWatch::Member member;
    watch.Add(&member);
    static soft::TLB supervisorTLB;  // so that they lie in zeros
    static soft::TLB userTLB;
    const struct {
        uint64_t periodMs;  // of the writes
        uint64_t leastPercent;
        uint64_t mostWatches;
    } cases[] = {
        {60'000, 99, 1}, {3000, 98, 20}, {10, 0, 60},     {3000, 90, 20},
        {300, 60, 200},  {10, 0, 60},    {60'000, 97, 1},
    };
    for (const auto& c : cases) {
        uint64_t watchedMs = 0;
        uint64_t numWatches = 0;
        uint32_t last = page->Get();
        for (uint64_t ms = 0; ms < 60'000; ms += kStepMs) {
            if (ms % c.periodMs == 0) {
                pages.Hold(0, 1);
                pages.Release(0, 1);
            }
            watch.Ask(page);
            watch.Attend(&member, &supervisorTLB, &userTLB);
            const bool isWatched = page->Get() >= CodePages::kFirstVersion;
            watchedMs += isWatched ? kStepMs : 0;
            numWatches += isWatched && page->Get() != last;
            last = page->Get();
            aheadNs += kStepMs * 1'000'000;
        }
        SCOPED_TRACE(c.periodMs);
        EXPECT_GE(watchedMs * 100 / 60'000, c.leastPercent);
        EXPECT_LE(numWatches, c.mostWatches);
    }
}

}  // namespace
