// Jumps, calls and returns within a segment, and the stack.
#include "vmmon/soft/instructions/instructions.h"

namespace soft {
namespace {

// ---- Jumps -------------------------------------------------------------------------------------

// Faults unless code can be there. Only 64-bit mode has targets of 64 bits.
template <typename T>
SOFT_INLINE uint64_t Checked(const CPU& cpu, T target) {
    if (sizeof(T) == sizeof(uint64_t) ? !IsCanonical(target) : target > cpu.segments[CS].limit)
        [[unlikely]] {
        Raise(kGeneralProtection);
    }
    return target;
}

// Relative jumps are too frequent to be checked in 64-bit mode: there the fetch faults.
template <typename T>
SOFT_INLINE uint64_t RelativeTarget(CPU& cpu, const Instruction& in) {
    const auto target = static_cast<T>(cpu.NextRIP(in) + static_cast<uint64_t>(in.immediate));
    if constexpr (sizeof(T) == sizeof(uint64_t)) {
        return target;
    } else {
        cpu.current = &in;
        return Checked(cpu, target);
    }
}

template <unsigned kCondition>
struct JumpIf {
    static constexpr Kind kKind = Kind::Branching;
    template <typename T, Place>
    static void Run(CPU& cpu, const Instruction& in) {
        if (Holds<kCondition>(cpu)) {
            cpu.RIP() = RelativeTarget<T>(cpu, in);
        } else {
            RunNext(cpu, in);
        }
    }
};

// LOOPNE, LOOPE, LOOP and JCXZ, which count in the size of addresses.
struct Loop {
    static constexpr Kind kKind = Kind::Jumping;
    enum Opcode { kWhileUnequal = 0xE0, kWhileEqual, kAlways, kIfZero };
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const bool counts = in.opcode != kIfZero;
        const uint64_t count = Truncate(cpu.regs[RCX] - counts, in.addressBytes);
        const bool taken = counts ? count != 0 && (in.opcode == kAlways ||
                                                   HasFlag(cpu, kZF) == (in.opcode == kWhileEqual))
                                  : count == 0;
        cpu.RIP() = taken ? RelativeTarget<T>(cpu, in) : cpu.NextRIP(in);
        if (counts) {
            SetRegister(cpu, OffsetOf(RCX), count, in.addressBytes);
        }
    }
};

enum class Target { Relative, Operand };

template <Target kTarget, bool kCalls>
struct Jump {
    static constexpr Kind kKind = Kind::Jumping;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const uint64_t target = kTarget == Target::Relative
                                    ? RelativeTarget<T>(cpu, in)
                                    : Checked(cpu, ReadOperand<T, kPlace>(cpu, in));
        if constexpr (kCalls) {
            Push(cpu, static_cast<T>(cpu.NextRIP(in)));
        }
        cpu.RIP() = target;
    }
};

template <bool kHasCount>
struct Return {
    static constexpr Kind kKind = Kind::Jumping;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        cpu.RIP() = Checked(cpu, Peek<T>(cpu));
        Discard<T>(cpu, sizeof(T) + (kHasCount ? static_cast<uint16_t>(in.immediate) : 0));
    }
};

// ---- The stack ---------------------------------------------------------------------------------

struct PushOperand {
    static constexpr Kind kKind = Kind::Faulting;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        Push(cpu, ReadOperand<T, kPlace>(cpu, in));
    }
};

struct PushImmediate {
    static constexpr Kind kKind = Kind::Faulting;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        Push(cpu, static_cast<T>(in.immediate));
    }
};

struct PopOperand {
    static constexpr Kind kKind = Kind::Faulting;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T value = Peek<T>(cpu);
        const uint64_t before = cpu.regs[RSP];
        Discard<T>(cpu);
        if constexpr (kPlace == Place::Register) {
            SetRegister<T>(cpu, in.rm, value);
        } else {  // the address sees the new RSP, but a fault the old one
            const uint64_t offset = AddressOf(cpu, in);
            cpu.regs[RSP] = before;
            Write(cpu, in.segment, offset, value);
            Discard<T>(cpu);
        }
    }
};

constexpr unsigned kOldRegisters = 8;

void PushAll(CPU& cpu, const Instruction& in) {
    Stack stack(cpu);
    for (unsigned reg = 0; reg < kOldRegisters; reg++) {
        stack.Push(cpu.regs[reg], in.operandBytes);
    }
    cpu.regs[RSP] = stack.Pointer();
}

void PopAll(CPU& cpu, const Instruction& in) {
    Stack stack(cpu);
    uint64_t values[kOldRegisters];
    for (unsigned reg = kOldRegisters; reg-- != 0;) {
        values[reg] = stack.Pop(in.operandBytes);
    }
    for (unsigned reg = 0; reg < kOldRegisters; reg++) {
        SetRegister(cpu, OffsetOf(reg), values[reg], in.operandBytes);
    }
    cpu.regs[RSP] = stack.Pointer();
}

void Enter(CPU& cpu, const Instruction& in) {
    constexpr unsigned kLevels = 32;
    const unsigned bytes = in.operandBytes;
    const unsigned level = static_cast<unsigned>(in.displacement) % kLevels;
    Stack stack(cpu);
    stack.Push(cpu.regs[RBP], bytes);
    const uint64_t frame = stack.Pointer();
    for (unsigned i = 1; i < level; i++) {
        stack.Push(ReadValue(cpu, SS, (cpu.regs[RBP] - i * bytes) & cpu.stackMask, bytes), bytes);
    }
    if (level != 0) {
        stack.Push(frame, bytes);
    }
    stack.Skip(-uint64_t{static_cast<uint16_t>(in.immediate)});
    CheckAccess(cpu, SS, stack.Pointer() & cpu.stackMask, bytes, Access::Write);
    SetRegister(cpu, OffsetOf(RBP), frame, bytes);
    cpu.regs[RSP] = stack.Pointer();
}

struct Leave {
    static constexpr Kind kKind = Kind::Faulting;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction&) {
        const T frame = Read<T>(cpu, SS, cpu.regs[RBP] & cpu.stackMask);
        SetStackPointer(cpu, cpu.regs[RBP] + sizeof(T));
        SetRegister<T>(cpu, OffsetOf(RBP), frame);
    }
};

}  // namespace

void AddBranchRows(Rows& rows) {
    constexpr uint32_t kJump = kNear | kEnds;
    ForEachNumber<kConditions>([&]<unsigned kCondition>() {
        rows.push_back(
            {0x70 + kCondition, kAnyDigit, kNear | kImm8, BareWords<JumpIf<kCondition>>});
        rows.push_back(
            {0x0F80 + kCondition, kAnyDigit, kNear | kImm32, BareWords<JumpIf<kCondition>>});
    });
    for (uint32_t opcode = Loop::kWhileUnequal; opcode <= Loop::kIfZero; opcode++) {
        rows.push_back({opcode, kAnyDigit, kJump | kImm8, BareWords<Loop>});
    }
    rows.insert(rows.end(),
                {
                    {0x50, kAnyDigit, kInOpcode | kStack, Words<PushOperand>},
                    {0x58, kAnyDigit, kInOpcode | kStack, Words<PopOperand>},
                    {0x60, kAnyDigit, kNot64, Stepping<PushAll>},
                    {0x61, kAnyDigit, kNot64, Stepping<PopAll>},
                    {0x68, kAnyDigit, kStack | kImm32, BareWords<PushImmediate>},
                    {0x6A, kAnyDigit, kStack | kImm8, BareWords<PushImmediate>},
                    {0x8F, 0, kStack, Words<PopOperand>},
                    {0xC2, kAnyDigit, kJump | kImm16, BareWords<Return<true>>},
                    {0xC3, kAnyDigit, kJump, BareWords<Return<false>>},
                    {0xC8, kAnyDigit, kStack | kImm16 | kImm8, Stepping<Enter>},
                    {0xC9, kAnyDigit, kStack, BareWords<Leave>},
                    {0xE8, kAnyDigit, kJump | kImm32, BareWords<Jump<Target::Relative, true>>},
                    {0xE9, kAnyDigit, kJump | kImm32, BareWords<Jump<Target::Relative, false>>},
                    {0xEB, kAnyDigit, kJump | kImm8, BareWords<Jump<Target::Relative, false>>},
                    {0xFF, 2, kJump, Words<Jump<Target::Operand, true>>},
                    {0xFF, 4, kJump, Words<Jump<Target::Operand, false>>},
                    {0xFF, 6, kStack, Words<PushOperand>},
                });
}

}  // namespace soft
