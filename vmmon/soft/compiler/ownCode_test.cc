// Programs that change their own code: at its address or at another one, the running block, others
// in its page and those in other pages, once and again and again. Compiled, they leave the same
// registers as interpreted.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace smallGuest;
using randomCode::Dice;

constexpr uint32_t kOtherAddresses = 0x1000000;
constexpr uint32_t kTableReach = 0x200000;
constexpr uint32_t kFunctions = 12;
constexpr uint32_t kFirstFunction = 0x3000;  // from the code's start
constexpr uint32_t kOrigin = 4;              // what ".org" calls the code's start
constexpr uint32_t kFunctionBytes = 0x260;

std::string AddressOf(uint32_t function) {
    return std::to_string(CODE + kFirstFunction + function * kFunctionBytes);
}

// Adds a number, the eight bytes at label 1, which programs replace.
std::string AddNumber(Dice& dice) {
    return ".byte 0x48, 0xBB; 1: .quad " + std::to_string(dice.Below(100)) +
           "; add %rbx, %rax; rol $5, %rax; ";
}

// To a function's first number, or to the next one behind the store.
std::string Store(Dice& dice, bool isNext) {
    const std::string number = (isNext ? "1f" : AddressOf(dice.Below(kFunctions)) + " + 5") +
                               " + " + std::to_string(dice.OneIn(3) ? kOtherAddresses : 0) + " + ";
    const unsigned bytes = dice.OneOf({1, 2, 4, 8});
    const std::string suffix = bytes == 1 ? "b" : bytes == 2 ? "w" : bytes == 4 ? "l" : "q";
    const std::string place = number + std::to_string(dice.Below(9 - bytes)) + "; ";
    const std::string value = suffix + " $" + std::to_string(dice.Below(128)) + ", ";
    return dice.OneOf<std::string>({
        "mov" + value + place,
        "add" + value + place,
        "lock; inc" + suffix + " " + place,
        "xchg %rdx, " + number + "0; ",
        "movq %rax, %xmm0; movq %xmm0, " + number + "0; ",
        "mov $" + number + "0, %edi; stosq; ",
        "mov $" + number + "0, %edi; mov $" + std::to_string(1 + dice.Below(8)) +
            ", %ecx; rep stosb; ",
        "mov %rsp, %rbp; mov $" + number + "8, %esp; push %rax; mov %rbp, %rsp; ",
    });
}

// Functions begin with a store to RSI, which mostly leads elsewhere, but sometimes to the number
// behind the store.
std::string Call(Dice& dice) {
    const std::string function = AddressOf(dice.Below(kFunctions));
    return "mov $" +
           (dice.OneIn(3) ? function + " + 5 + " + std::to_string(dice.Below(8)) + " + " +
                                std::to_string(dice.OneIn(2) ? kOtherAddresses : 0)
                          : "DATA") +
           ", %esi; mov $" + function + ", %edx; call *%rdx; ";
}

std::string WriteProgram(Dice& dice) {
    std::string code = ".code64; mov $" + std::to_string(1 + dice.Below(60)) + ", %r15d; 4: ";
    for (unsigned count = 10 + dice.Below(30); count != 0; count--) {
        const std::string call = Call(dice);
        switch (dice.Below(8)) {
            case 0:
                code += Store(dice, false);
                break;
            case 1:
            case 2:
                code += Store(dice, false) + call;
                break;
            case 3:
                code += "mov $" + std::to_string(1 + dice.Below(40)) + ", %r14d; 2: " + call +
                        "dec %r14d; jnz 2b; ";
                break;
            case 4:
                code += "mov %cr4, %rdx; btc $7, %rdx; mov %rdx, %cr4; ";  // drops all translations
                break;
            case 5:
                code += ".skip " + std::to_string(1 + dice.Below(150)) + ", 0x90; ";
                break;
            default:
                code += Store(dice, true) + AddNumber(dice);
        }
    }
    code += "dec %r15d; jnz 4b; int $DONE; ";
    for (uint32_t i = 0; i < kFunctions; i++) {
        code += ".org " + std::to_string(kOrigin + kFirstFunction + i * kFunctionBytes) + "; " +
                "mov %r14b, (%rsi); " + AddNumber(dice) +
                (dice.OneIn(3) ? Store(dice, false) : "") +
                (dice.OneIn(3) ? Store(dice, true) + AddNumber(dice) : "") + "ret; ";
    }
    return code;
}

TEST(OwnCode, RunsAsItIsNow) {
    constexpr size_t kPrograms = 300;
    std::vector<std::string> sources(kPrograms);
    for (size_t seed = 0; seed < kPrograms; seed++) {
        Dice dice(seed);
        sources[seed] = WriteProgram(dice);
    }
    const std::vector<std::string> codes = SmallGuest_Assemble(sources);
    SmallGuest interpreted(SoftCompiling::Off);
    SmallGuest compiled[] = {SmallGuest(SoftCompiling::Always), SmallGuest(SoftCompiling::Often)};
    for (size_t seed = 0; seed < kPrograms && !HasFailure(); seed++) {
        const auto run = [&](SmallGuest* guest) {
            guest->Prepare(GuestMode::Long, codes[seed]);
            guest->At<uint64_t>(DIRECTORY + kOtherAddresses / kTableReach * sizeof(uint64_t)) =
                guest->At<uint64_t>(DIRECTORY);
            guest->Start();
            const std::string told = guest->Tell();
            const kvm_regs regs = guest->Registers();
            return told + "\n" + randomCode::Hex(&regs, sizeof regs);
        };
        const std::string expected = run(&interpreted);
        fprintf(stderr, "%s\n", expected.substr(0, 60).c_str());
        for (SmallGuest& guest : compiled) {
            EXPECT_EQ(run(&guest), expected) << "seed " << seed << "\n" << sources[seed];
        }
    }
}

}  // namespace
