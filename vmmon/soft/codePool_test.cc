// Processors that share little memory for compiled code: the oldest part goes, and nobody runs what
// was dropped.
#include "vmmon/soft/codePool.h"

#include <gtest/gtest.h>

#include <deque>
#include <optional>
#include <thread>
#include <vector>

#include "vmmon/soft/attention.h"
#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace soft {
namespace {

// The same by lists: each processor's parts in the order in which it began them.
TEST(CodePool, TakesTheOldestPart) {
    struct Part {
        size_t place;
        unsigned begun;
    };
    struct Processor {
        Attention attention;
        std::optional<CodeShare> share;
        std::deque<Part> parts;
        bool isAsked = false;
    };
    constexpr size_t kMost = 10;
    CodePool pool;
    pool.SetMostParts(kMost);
    std::vector<Processor> processors(5);
    for (Processor& processor : processors) {
        processor.share.emplace(&pool, &processor.attention);
    }
    const auto numMore = [](const Processor& processor) {
        return processor.parts.empty() ? 0 : processor.parts.size() - 1;
    };
    randomCode::Dice dice;
    size_t mostInUse = 0;
    for (unsigned step = 1; step < 100'000; step++) {
        SCOPED_TRACE(step);
        Processor& processor = processors[dice.Below(processors.size())];
        if (dice.OneIn(500)) {
            processor.attention.Take();
            processor.share->EndAll();
            processor.parts.clear();
            processor.isAsked = false;
        } else if (dice.OneIn(3)) {
            processor.attention.Take();
            const std::optional<size_t> part = processor.share->Yield();
            ASSERT_EQ(part.has_value(), processor.isAsked && numMore(processor) != 0);
            if (part) {
                ASSERT_EQ(*part, processor.parts.front().place);
                processor.parts.pop_front();
            }
            processor.isAsked = false;
        } else {
            size_t inUse = 0;
            Processor* oldest = nullptr;
            for (Processor& other : processors) {
                inUse += numMore(other);
                if (&other != &processor && !other.isAsked && numMore(other) != 0 &&
                    (oldest == nullptr ||
                     other.parts.front().begun < oldest->parts.front().begun)) {
                    oldest = &other;
                }
            }
            mostInUse = std::max(mostInUse, inUse);
            const bool isFirst = processor.parts.empty();
            const bool mayHaveMore = processor.parts.size() < CodeShare::kMostParts;
            const bool asks = !isFirst && mayHaveMore && inUse >= kMost && oldest != nullptr &&
                              (numMore(processor) == 0 ||
                               oldest->parts.front().begun < processor.parts.front().begun);
            const size_t place = processor.share->Begin();
            if (!isFirst && !asks && !(mayHaveMore && inUse < kMost)) {
                ASSERT_EQ(place, processor.parts.front().place);
                processor.parts.pop_front();
            }
            for (const Part& part : processor.parts) {
                ASSERT_NE(part.place, place);
            }
            processor.parts.push_back({place, step});
            if (asks) {
                oldest->isAsked = true;
            }
        }
        for (const Processor& other : processors) {
            ASSERT_EQ(other.attention.Word() != 0, other.isAsked);
        }
    }
    EXPECT_GE(mostInUse, kMost);
    EXPECT_LE(mostInUse, kMost + processors.size());
}

// More functions than the code of a few parts has room for, each called by all processors.
TEST(CodePool, LetsNobodyRunWhatWasDropped) {
    using namespace smallGuest;
    constexpr int kProcessors = 4;
    constexpr uint32_t kFunctions = 1 << 15;
    constexpr uint32_t kFunctionBytes = 16;
    constexpr uint32_t kFirst = 0x100000;
    constexpr uint32_t kCalls = 100'000;
    constexpr uint32_t kFactor = 0x5851F42D;
    SmallGuest guest(SoftCompiling::Always, kProcessors);
    guest.Prepare(GuestMode::Long, SmallGuest_Assemble(R"(.code64
        1:  imul $0x5851F42D, %r15, %r15; inc %r15
            mov %r15, %rax; shr $20, %rax; and $0x7FFF, %eax
            shl $4, %eax; add $0x100000, %eax; call *%rax
            dec %rdx; jnz 1b; int $DONE)"));
    const auto factorOf = [](uint32_t function) { return function * 8 + 5; };
    for (uint32_t i = 0; i < kFunctions; i++) {
        const uint32_t place = kFirst + i * kFunctionBytes;
        guest.Put(place, {"\x45\x69\xF6\0\0\0\0\x41\x81\xC6\0\0\0\0\xC3", 15});
        guest.At<uint32_t>(place + 3) = factorOf(i);  // IMUL R14D, R14D, factor
        guest.At<uint32_t>(place + 10) = i;           // ADD R14D, i; RET
    }
    std::vector<std::jthread> threads;
    for (int vcpu = 0; vcpu < kProcessors; vcpu++) {
        guest.Start(false, vcpu);
        kvm_regs regs = guest.Registers(vcpu);
        regs.rdx = kCalls;
        regs.r14 = 0;
        regs.r15 = static_cast<uint64_t>(vcpu);
        guest.Set(KVM_SET_REGS, regs, vcpu);
    }
    for (int vcpu = 0; vcpu < kProcessors; vcpu++) {
        threads.emplace_back([&, vcpu] {
            guest.Tell(vcpu);
            uint64_t state = static_cast<uint64_t>(vcpu);
            uint32_t expected = 0;
            for (uint32_t i = 0; i < kCalls; i++) {
                state = state * kFactor + 1;
                const auto function = static_cast<uint32_t>(state >> 20 & (kFunctions - 1));
                expected = expected * factorOf(function) + function;
            }
            EXPECT_EQ(guest.Registers(vcpu).r14, expected);
        });
    }
}

}  // namespace
}  // namespace soft
