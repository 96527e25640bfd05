// Compiled code keeps the translation of the page that its stack pointer is in. Random programs
// move their stack between pages, map these elsewhere, protect them and change the privilege level;
// compiled, they leave the same memory and registers as interpreted.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "lib/misc/page.h"
#include "lib/string/str.h"
#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace smallGuest;
using randomCode::Dice;

// The stacks are in a few pages of addresses, to which fewer pages of memory are mapped. The other
// addresses lead through the same page table.
constexpr uint32_t kStacks = 0x80000;
constexpr unsigned kStackPages = 4;
constexpr uint32_t kOtherAddresses = 0x1000000;
constexpr uint32_t kTableReach = 0x200000;
constexpr uint32_t kStackEntries = TABLE + kStacks / kPageSize * sizeof(uint64_t);
constexpr uint32_t kFrames = TABLE + kPageSize;
constexpr unsigned kNumFrames = 3;
constexpr uint32_t kEndOfState = kFrames + kNumFrames * kPageSize;  // all that programs change

constexpr uint32_t kSystemCall = DATA;
constexpr uint32_t kRounds = DATA + kPageSize;  // how often the program still runs

// In the entries of a page table.
constexpr uint32_t kPresent = 1;
constexpr uint32_t kWritable = 2;
constexpr uint32_t kForUsers = 4;
constexpr uint32_t kAccessedAndDirty = 0x60;
constexpr uint32_t kGlobal = 0x100;

std::string AnyAddress(Dice& dice) {
    const uint32_t offset = dice.OneIn(4) ? dice.OneOf({0u, 4u, 8u, 0x20u, 0xFBCu, 0xFC0u, 0xFF8u})
                                          : dice.Below(kPageSize) & ~7u;
    return std::to_string(kStacks + dice.Below(kStackPages) * kPageSize + offset +
                          (dice.OneIn(6) ? kOtherAddresses : 0));
}

std::string MoveStack(Dice& dice) {
    const std::string address = AnyAddress(dice);
    return dice.OneOf<std::string>({
        "mov $" + address + ", %rsp",
        "mov $" + address + ", %edx; xchg %rdx, %rsp",
        "mov $" + address + ", %edx; lea (%rdx), %rsp",
        "mov $" + address + ", %ebp; leave",
    });
}

std::string UseStack(Dice& dice) {
    const auto place = [&] {
        return std::to_string(dice.OneIn(2) ? 8 * dice.Below(8) : dice.Below(256)) + "(%rsp)";
    };
    const auto severalTimes = [&](const std::string& operation) {
        std::string code;
        for (unsigned count = 1 + dice.Below(9); count != 0; count--) {
            code += operation + dice.OneOf({" %rax;", " %rdx;", " %rbx;", " %rsi;", " %rdi;"});
        }
        return code;
    };
    return dice.OneOf<std::string>({
        severalTimes("push"),
        severalTimes("pop"),
        "push %rsp",
        "push $" + std::to_string(dice.Below(256)),
        "mov %rax, " + place(),
        "add %rax, " + place(),
        "add " + place() + ", %rax",
        "xor " + place() + ", %rbx",
        "xadd %rax, " + place(),
        "movups " + place() + ", %xmm0; movups %xmm0, " + place(),
        "call 1f; 1:",
        "lea 1f(%rip), %rdx; push %rdx; ret; 1:",
    });
}

std::string UseMemory(Dice& dice) {
    const std::string address = AnyAddress(dice);
    return dice.OneOf({"add %rax, ", "xor %rax, "}) + address + "; add " + address + ", %rbx";
}

std::string ChangePaging(Dice& dice) {
    if (dice.OneIn(5)) {
        return dice.OneOf({"mov %cr3, %rdx; mov %rdx, %cr3",
                           "mov %cr0, %rdx; btc $16, %rdx; mov %rdx, %cr0"});  // WP
    }
    const unsigned page = dice.Below(kStackPages);
    const uint32_t memory =
        dice.OneIn(40) ? NO_MEMORY : kFrames + dice.Below(kNumFrames) * kPageSize;
    const uint32_t rights = kPresent | (dice.OneIn(20) ? 0 : kWritable) |
                            (dice.OneIn(20) ? 0 : kForUsers) |
                            (dice.OneIn(2) ? kAccessedAndDirty : 0) | (dice.OneIn(3) ? kGlobal : 0);
    const uint32_t address = kStacks + page * kPageSize;
    return Str_AsprintfOrPanic("movq $%u, %zu; ", memory | rights,
                               kStackEntries + page * sizeof(uint64_t)) +
           (dice.OneIn(3)
                ? "mov %cr4, %rdx; btc $7, %rdx; mov %rdx, %cr4"  // PGE
                : Str_AsprintfOrPanic("invlpg %u; invlpg %u", address, address + kOtherAddresses));
}

// Programs are put together from pieces that have been assembled once.
class Programs {
  public:
    std::string Make(Dice& dice) const;

  private:
    using Pieces = std::vector<std::string>;
    static Pieces Assemble(std::string (*write)(Dice& dice)) {
        constexpr size_t kPieces = 300;
        Dice dice;
        Pieces sources(kPieces);
        std::ranges::generate(sources, [&] { return ".code64; " + write(dice); });
        return SmallGuest_Assemble(sources);
    }
    static const std::string& AnyOf(const Pieces& pieces, Dice& dice) {
        return pieces[dice.Below(pieces.size())];
    }

    const Pieces moveStack_ = Assemble(MoveStack);
    const Pieces useStack_ = Assemble(UseStack);
    const Pieces useMemory_ = Assemble(UseMemory);
    const Pieces changePaging_ = Assemble(ChangePaging);
    const std::string goToUser_ =
        SmallGuest_Assemble(".code64; mov $2, %r11d; lea 1f(%rip), %rcx; sysretq; 1:");
    const std::string goToKernel_ = SmallGuest_Assemble(".code64; syscall");
    const std::string end_ =
        SmallGuest_Assemble(".code64; decl " + std::to_string(kRounds) +
                            "; jz 1f; mov $CODE, %edx; jmp *%rdx; 1: int $DONE");
};

std::string Programs::Make(Dice& dice) const {
    std::string code = AnyOf(moveStack_, dice);
    bool isUser = false;
    for (unsigned count = 20 + dice.Below(200); count != 0; count--) {
        const unsigned kind = dice.Below(20);
        if (kind < 11) {
            code += AnyOf(useStack_, dice);
        } else if (kind < 13) {
            code += AnyOf(useMemory_, dice);
        } else if (kind < 15) {
            code += AnyOf(moveStack_, dice);
        } else if (isUser || dice.OneIn(6)) {
            code += isUser ? goToKernel_ : goToUser_;
            isUser = !isUser;
        } else {
            code += AnyOf(changePaging_, dice);
        }
    }
    return code + (isUser ? goToKernel_ : "") + end_;
}

// Faults are handled on a stack of their own, as the program's may be nowhere.
void Prepare(SmallGuest* guest, const std::string& code) {
    guest->Prepare(GuestMode::Long, code);
    for (unsigned vector = 0; vector < 256; vector++) {
        guest->At<uint8_t>(IDT + 16 * vector + 4) = 1;
    }
    guest->At<uint64_t>(DIRECTORY + kOtherAddresses / kTableReach * sizeof(uint64_t)) =
        guest->At<uint64_t>(DIRECTORY);
    for (unsigned page = 0; page < kStackPages; page++) {
        guest->At<uint64_t>(kStackEntries + page * sizeof(uint64_t)) =
            (kFrames + page % kNumFrames * kPageSize) | kPresent | kWritable | kForUsers;
    }
    guest->Put(kSystemCall, "\xFF\xE1");  // JMP RCX
    guest->Start();
    guest->SetMSR(0xC0000081, uint64_t{USER_CODE32 << 16 | CODE64} << 32);  // STAR
    guest->SetMSR(0xC0000082, kSystemCall);                                 // LSTAR
}

TEST(CompiledStack, FollowsItsPage) {
    constexpr uint64_t kPrograms = 400;
    const Programs programs;
    SmallGuest interpreted(SoftCompiling::Off);
    SmallGuest compiled(SoftCompiling::Always);
    for (uint64_t seed = 0; seed < kPrograms && !HasFailure(); seed++) {
        Dice dice(seed);
        const std::string code = programs.Make(dice);
        const uint32_t rounds = 1 + dice.Below(6);
        std::array<uint64_t, kNumFrames * kPageSize / sizeof(uint64_t)> data;
        std::ranges::generate(data, [&] { return dice.Any(); });
        const auto run = [&](SmallGuest* guest) {
            Prepare(guest, code);
            guest->At<uint32_t>(kRounds) = rounds;
            memcpy(guest->Memory() + kFrames, data.data(), sizeof data);
            const std::string told = guest->Tell();
            guest->Finish();  // Tell gives up when there are many exits
            const kvm_regs regs = guest->Registers();
            return told + "\n" + randomCode::Hex(&regs, sizeof regs);
        };
        SCOPED_TRACE("seed " + std::to_string(seed));
        EXPECT_EQ(run(&compiled), run(&interpreted));
        EXPECT_EQ(memcmp(compiled.Memory(), interpreted.Memory(), kEndOfState), 0);
    }
}

}  // namespace
