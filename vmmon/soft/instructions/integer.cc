// Arithmetic, logic and moves on the general registers. The host computes the flags, by executing
// the same instruction; those that the manuals leave undefined are the host's or stay as they were.
#include <sched.h>

#include <bit>
#include <limits>

#include "vmmon/soft/instructions/instructions.h"
#include "vmmon/soft/model.h"

namespace soft {
namespace {

template <typename T>
constexpr unsigned kBits = 8 * sizeof(T);
template <typename T>
using Signed = std::make_signed_t<T>;

// ---- Two operands ------------------------------------------------------------------------------

struct Computes {
    // ToOperand and ToRegister consult this twice over: to decide whether the result is stored,
    // and, in ToOperand, whether the instruction may take a LOCK prefix.
    static constexpr bool kWrites = true;
};
struct Compares {
    static constexpr bool kWrites = false;
};

// Within the asm, %0 is the flags in EAX, %1 is `a`, which also receives the result, and %2 is
// `b`. In this operand order `sub` computes a - b. The flags are stored right behind the
// instruction, before anything else can change them. CMP and TEST leave `a` as it was, so for them
// the returned value is just the first operand.
#define BINARY(Name, Base, code, flagsConstraint)            \
    struct Name : Base {                                     \
        template <typename T>                                \
        SOFT_INLINE static T Apply(T a, T b, Flags& flags) { \
            asm(code " %2, %1" SOFT_STORE_FLAGS              \
                : flagsConstraint(flags), "+r"(a)            \
                : "r"(b)                                     \
                : "cc");                                     \
            return a;                                        \
        }                                                    \
    }
// With "=a" the old flags aren't an input: these instructions replace the whole of `flags`.
BINARY(Add, Computes, "add", "=a");
BINARY(Or, Computes, "or", "=a");
// ADC and SBB consume the carry, so here the flags are an input as well. The guest's carry is bit
// 8 of `flags`; BT copies it into the host's carry directly before the instruction that uses it.
BINARY(AddWithCarry, Computes, "bt $8, %%eax\n adc", "+a");
BINARY(SubtractWithBorrow, Computes, "bt $8, %%eax\n sbb", "+a");
BINARY(And, Computes, "and", "=a");
BINARY(Subtract, Computes, "sub", "=a");
BINARY(Xor, Computes, "xor", "=a");
BINARY(Compare, Compares, "cmp", "=a");
BINARY(Test, Compares, "test", "=a");

// Where the second operand of an instruction comes from.
struct FromRegister {
    template <typename T>
    SOFT_INLINE static T Get(const CPU& cpu, const Instruction& in) {
        // Registers are named by byte offsets, so that AH is RAX's offset plus 1 and one accessor
        // serves all sizes.
        return GetRegister<T>(cpu, in.reg);
    }
};
struct FromImmediate {
    template <typename T>
    SOFT_INLINE static T Get(const CPU&, const Instruction& in) {
        // Cuts the immediate down to T but doesn't extend it. A byte immediate for a wider operand
        // must therefore already be sign-extended in `in.immediate`.
        return static_cast<T>(in.immediate);
    }
};
struct FromCL {
    template <typename T>
    SOFT_INLINE static T Get(const CPU& cpu, const Instruction&) {
        // The shifts ask for a uint8_t, which leaves CL. Masking the count is up to the operation.
        return static_cast<T>(cpu.regs[RCX]);
    }
};

// Changes the operand and the flags by `Op::Apply`, and returns the operand's old value.
template <typename Op, typename T, Place kPlace, typename... Arguments>
SOFT_INLINE T ApplyToOperand(CPU& cpu, const Instruction& in, Arguments... arguments) {
    // The new flags are collected in a local and reach the CPU only after ModifyOperand has
    // returned. If the access faults instead, the guest's flags are still those from before the
    // instruction.
    Flags flags;
    const T old = ModifyOperand<T, kPlace>(
        cpu, in, [&](T value) __attribute__((always_inline)) {
            // Each call starts from the guest's flags, not from the result of an earlier call.
            // Should the operand have to be modified again with a fresh value, ADC still adds the
            // original carry.
            flags = cpu.flags;
            return Op::template Apply<T>(value, arguments..., flags);
        });
    cpu.flags = flags;
    return old;
}

template <typename Op, typename From>
struct ToOperand {
    // CMP and TEST write nothing, so a LOCK prefix isn't valid with them.
    static constexpr Kind kKind = Op::kWrites ? Kind::Lockable : Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        if constexpr (Op::kWrites) {
            ApplyToOperand<Op, T, kPlace>(cpu, in, From::template Get<T>(cpu, in));
        } else {
            // The operand is read before `cpu.flags` is handed over for writing, so a fault in the
            // read leaves the flags alone.
            const T value = ReadOperand<T, kPlace>(cpu, in);
            Op::Apply(value, From::template Get<T>(cpu, in), cpu.flags);
        }
    }
};

template <typename Op>
struct ToRegister {
    // Memory is only the source here, so there is nothing to lock.
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T source = ReadOperand<T, kPlace>(cpu, in);
        // The register is the first operand and the ModRM operand the second, the reverse of
        // ToOperand. That matters for SUB, SBB and CMP, where swapping them would change both
        // result and flags.
        const T result = Op::Apply(GetRegister<T>(cpu, in.reg), source, cpu.flags);
        if constexpr (Op::kWrites) {
            SetRegister<T>(cpu, in.reg, result);
        }
    }
};

// `digit` is used twice: it selects a block of eight opcodes, and it is the digit in the ModRM
// byte of the 80 to 83 group. For Subtract, digit 5, `first` is 0x28: 28 and 29 write to the
// operand, 2A and 2B to the register, 2C and 2D take an immediate, and the group has 80 /5 to 83
// /5.
template <typename Op>
void AddBinary(Rows& rows, int digit) {
    const auto first = static_cast<uint32_t>(8 * digit);
    using WithImmediate = ToOperand<Op, FromImmediate>;
    AddPair<ToOperand<Op, FromRegister>>(rows, first, kAnyDigit, kModRM);
    AddPair<ToRegister<Op>>(rows, first + 2, kAnyDigit, kModRM);
    // There is no ModRM byte in this form. The operand is the accumulator, which the handler
    // reaches as it does any other register operand.
    AddPair<WithImmediate>(rows, first + 4, kAnyDigit, kImm32);
    AddPair<WithImmediate>(rows, 0x80, digit, kImm32);
    // An alias of 80 that exists only outside 64-bit mode.
    rows.push_back({0x82, digit, kByte | kImm8 | kNot64, Bytes<WithImmediate>});
    // A byte immediate for a word, doubleword or quadword operand.
    rows.push_back({0x83, digit, kImm8, Words<WithImmediate>});
}

// ---- One operand -------------------------------------------------------------------------------

// INC and DEC.
template <typename Op>
struct ByOne {
    template <typename T>
    SOFT_INLINE static T Apply(T value, Flags& flags) {
        // INC and DEC leave the carry alone, while the ADD or SUB that does the work sets it. It
        // is put aside here and merged back below. For example, INC of the byte 0xFF gives 0 and
        // sets the zero flag, but the carry stays what it was, though ADD would have set it.
        const Flags carry = flags & FlagsOf(kCF);
        value = Op::Apply(value, T{1}, flags);
        flags = static_cast<Flags>((flags & ~FlagsOf(kCF)) | carry);
        return value;
    }
};
struct Not {
    template <typename T>
    SOFT_INLINE static T Apply(T value, Flags&) {
        // NOT changes no flags, so ApplyToOperand writes back the ones it has read. The cast is
        // needed because `~` widens small types to int.
        return static_cast<T>(~value);
    }
};
struct Negate {
    template <typename T>
    SOFT_INLINE static T Apply(T value, Flags& flags) {
        // Subtracting from 0 gives the flags of NEG as they should be: the carry is set exactly
        // when the value isn't 0.
        return Subtract::Apply(T{0}, value, flags);
    }
};

template <typename Op>
struct Unary {
    static constexpr Kind kKind = Kind::Lockable;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // There is no second operand; Apply gets just the value and the flags.
        ApplyToOperand<Op, T, kPlace>(cpu, in);
    }
};

// ---- Shifts ------------------------------------------------------------------------------------

// With a count of 0, no flag changes. Rotations leave most flags alone with any.
#define SHIFT(Name, code, flagsConstraint)                                 \
    struct Name {                                                          \
        template <typename T>                                              \
        SOFT_INLINE static T Apply(T value, uint8_t count, Flags& flags) { \
            if ((count & (sizeof(T) == 8 ? 63 : 31)) != 0) [[likely]] {    \
                asm(code " %%cl, %1" SOFT_STORE_FLAGS                      \
                    : flagsConstraint(flags), "+r"(value)                  \
                    : "c"(count)                                           \
                    : "cc");                                               \
            }                                                              \
            return value;                                                  \
        }                                                                  \
    }
// A rotation changes only the carry and overflow flags, so the guest's flags are loaded first and
// the others pass through the host unchanged. RCL and RCR also rotate through the carry they find
// there. The `&` keeps the other operands out of EAX, which is in use before they are read.
SHIFT(RotateLeft, SOFT_LOAD_FLAGS "rol", "+&a");
SHIFT(RotateRight, SOFT_LOAD_FLAGS "ror", "+&a");
SHIFT(RotateCarryLeft, SOFT_LOAD_FLAGS "rcl", "+&a");
SHIFT(RotateCarryRight, SOFT_LOAD_FLAGS "rcr", "+&a");
// Shifts with a count other than 0 write all the arithmetic flags, so none are loaded. That makes
// the test for 0 in the macro essential: the host would leave its own flags alone, and those would
// be stored as the guest's. The mask follows the operand size: a count of 32 shifts a 64-bit
// operand by 32, but is 0 for a 32-bit one.
SHIFT(ShiftLeft, "shl", "=a");
SHIFT(ShiftRight, "shr", "=a");
SHIFT(ShiftSigned, "sar", "=a");

template <typename Op, typename From>
struct Shift {
    // Shifts and rotations don't accept a LOCK prefix.
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // The count is one byte, whatever the size of the operand. It is fetched before the
        // operand is modified, so shifting CL by itself uses the old value.
        ApplyToOperand<Op, T, kPlace>(cpu, in, From::template Get<uint8_t>(cpu, in));
    }
};

// One digit of the ModRM byte selects the operation in all three groups of opcodes.
template <typename Op>
void AddShift(Rows& rows, int digit) {
    AddPair<Shift<Op, FromImmediate>>(rows, 0xC0, digit, kImm8);
    // D0 and D1 shift by one and have no immediate byte. The handler still takes its count from
    // `in.immediate`, so it relies on finding 1 there.
    AddPair<Shift<Op, FromImmediate>>(rows, 0xD0, digit, 0);
    AddPair<Shift<Op, FromCL>>(rows, 0xD2, digit, 0);
}

// No test for a count of 0 is needed here: the guest's flags are always loaded, so when the host
// changes nothing, the same flags and value come back. `other` supplies the bits that move in and
// isn't changed.
#define DOUBLE_SHIFT(Name, code)                                                    \
    struct Name {                                                                   \
        template <typename T>                                                       \
        SOFT_INLINE static T Apply(T value, T other, uint8_t count, Flags& flags) { \
            asm(SOFT_LOAD_FLAGS code " %%cl, %2, %1" SOFT_STORE_FLAGS               \
                : "+&a"(flags), "+r"(value)                                         \
                : "r"(other), "c"(count)                                            \
                : "cc");                                                            \
            return value;                                                           \
        }                                                                           \
    }
// With 32 bits and a count of 8, the value 0x12345678 and the other operand 0xABCDEF01 give
// 0x345678AB: the top byte of the other operand moves in from the right.
DOUBLE_SHIFT(DoubleLeft, "shld");
DOUBLE_SHIFT(DoubleRight, "shrd");

template <typename Op, typename From>
struct DoubleShift {
    // Like the single shifts, these can't be locked.
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        ApplyToOperand<Op, T, kPlace>(cpu, in, GetRegister<T>(cpu, in.reg),
                                      From::template Get<uint8_t>(cpu, in));
    }
};

// ---- Products and quotients --------------------------------------------------------------------

// The register with the upper half of a product or dividend.
template <typename T>
constexpr uint8_t kUpperHalf = sizeof(T) == 1 ? OffsetOf(RAX) + 1 : OffsetOf(RDX);

template <bool kSigned>
struct MultiplyWide {
    // The one-operand MUL and IMUL. The product goes to AX for bytes, otherwise to the pair of rDX
    // and rAX.
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        using Factor = std::conditional_t<kSigned, Signed<T>, T>;
        using Product = std::conditional_t<kSigned, __int128, unsigned __int128>;
        // Both factors are read before a register is written, since the operand may itself be rAX
        // or rDX.
        const auto factor = static_cast<Factor>(ReadOperand<T, kPlace>(cpu, in));
        // The factor is widened first, so 128 bits hold the product of even two 64-bit numbers
        // exactly.
        const Product product = Product{factor} * GetRegister<Factor>(cpu, OffsetOf(RAX));
        SetRegister(cpu, OffsetOf(RAX), static_cast<T>(product));
        SetRegister(cpu, kUpperHalf<T>, static_cast<T>(product >> kBits<T>));
        // Carry and overflow say that the lower half alone doesn't give the product back; the
        // other flags are cleared. For signed bytes, -128 times -1 is 128: AX becomes 0x0080, but
        // the lower half read as a signed byte is -128, so both are set.
        cpu.flags = product != static_cast<Factor>(product) ? FlagsOf(kCF | kOF) : 0;
    }
};

template <typename From>
struct Multiply {
    // The IMUL forms that keep only the lower half. The product goes to `in.reg`; the factors are
    // the operand and either that same register or an immediate.
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const auto factor = static_cast<Signed<T>>(ReadOperand<T, kPlace>(cpu, in));
        Signed<T> product;
        // The builtin stores the product cut to T even when it overflows, which is what the guest
        // must see. For 16 bits, 300 times 200 is 60000, above 32767: the register gets 0xEA60,
        // and carry and overflow are set.
        const bool overflows =
            __builtin_mul_overflow(factor, From::template Get<Signed<T>>(cpu, in), &product);
        SetRegister(cpu, in.reg, static_cast<T>(product));
        cpu.flags = overflows ? FlagsOf(kCF | kOF) : 0;
    }
};

// Divides the magnitudes, so that the host never sees an overflow.
template <bool kSigned>
struct Divide {
    static constexpr Kind kKind = Kind::Faulting;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // Divisor and both halves of the dividend are copied first, and no register is written
        // until both checks have passed. A divide error therefore leaves the guest's registers as
        // they were.
        T divisor = ReadOperand<T, kPlace>(cpu, in);
        T low = GetRegister<T>(cpu, OffsetOf(RAX));
        T high = GetRegister<T>(cpu, kUpperHalf<T>);
        const bool dividendNegative = kSigned && static_cast<Signed<T>>(high) < 0;
        const bool divisorNegative = kSigned && static_cast<Signed<T>>(divisor) < 0;
        if (dividendNegative) {
            // Negates the dividend across both halves: invert and add 1, where the 1 reaches the
            // upper half only if the lower is 0. For bytes, AX = 0xFF00, which is -256, becomes
            // high 1 and low 0. `high` must be computed before `low` is overwritten.
            high = static_cast<T>(~high + (low == 0));
            low = static_cast<T>(-low);
        }
        divisor = static_cast<T>(divisorNegative ? -divisor : divisor);
        // If the upper half is no smaller than the divisor, the quotient doesn't fit in T: 0x0200
        // divided by 2 is 256, too much for a byte. A divisor of 0 is caught as well, because no
        // unsigned number is below 0. Raise has to leave the function, as the code below divides.
        if (high >= divisor) {
            Raise(kDivideError);
        }
        // The host's byte DIV takes its dividend from AX, not from a pair of registers, so bytes
        // are divided in plain C++.
        if constexpr (sizeof(T) == 1) {
            const auto dividend = static_cast<unsigned>(high << 8 | low);
            low = static_cast<T>(dividend / divisor);
            high = static_cast<T>(dividend % divisor);
        } else {
            // Can't fault on the host: the check above has ensured that `high` is below the
            // divisor, so the quotient fits.
            asm volatile("div %2" : "+a"(low), "+d"(high) : "r"(divisor) : "cc");
        }
        const bool negative = dividendNegative != divisorNegative;
        // The magnitude may fit in T and still be too large with a sign. For signed bytes the
        // limit is 127, or 128 if the quotient is negative: AX = 0xFF80, or -128, divided by 1 is
        // allowed, but 0x0080 divided by 1 raises the error.
        if (kSigned && low > static_cast<T>(T{std::numeric_limits<Signed<T>>::max()} + negative)) {
            Raise(kDivideError);
        }
        SetRegister(cpu, OffsetOf(RAX), static_cast<T>(negative ? -low : low));
        // The remainder takes the sign of the dividend, not that of the quotient: -7 divided by 2
        // gives -3, remainder -1.
        SetRegister(cpu, kUpperHalf<T>, static_cast<T>(dividendNegative ? -high : high));
    }
};

// ---- Bits --------------------------------------------------------------------------------------

enum class BitChange { None, Set, Clear, Flip };

template <BitChange kChange, typename From>
struct BitTest {
    // BT only reads, so it can't be locked; BTS, BTR and BTC can.
    static constexpr Kind kKind = kChange == BitChange::None ? Kind::Plain : Kind::Lockable;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const auto number = From::template Get<Signed<T>>(cpu, in);
        // The remainder is taken of the unsigned number, so that a negative one still gives a bit
        // inside the operand: for 32 bits, -1 gives bit 31.
        const auto bit = static_cast<T>(T{1} << (static_cast<T>(number) % kBits<T>));
        // BitChange::None would end up in the last branch, but the code below doesn't use `change`
        // for it.
        const auto change = [bit](T value) {
            return static_cast<T>(kChange == BitChange::Set     ? value | bit
                                  : kChange == BitChange::Clear ? value & ~bit
                                                                : value ^ bit);
        };
        T old;
        // In a register the bit number simply wraps around at the operand's size.
        if constexpr (kPlace == Place::Register) {
            old = kChange == BitChange::None ? ReadOperand<T, kPlace>(cpu, in)
                                             : ModifyOperand<T, kPlace>(cpu, in, change);
        } else {
            // A number in a register reaches beyond the operand, in both directions.
            const int64_t words =
                std::is_same_v<From, FromRegister> ? number >> std::countr_zero(kBits<T>) : 0;
            // The signed shift rounds down, which matches the unsigned remainder above. With 32
            // bits, number 35 is bit 3 of the word 4 bytes up, and -1 is bit 31 of the word 4
            // bytes down. An immediate number moves nothing. The sum then wraps at the address
            // size.
            const uint64_t offset = Truncate(
                AddressOf(cpu, in) + static_cast<uint64_t>(words) * sizeof(T), in.addressBytes);
            // ReadOperand and ModifyOperand would use the address without the displacement, so
            // memory is accessed directly here.
            old = kChange == BitChange::None
                      ? Read<T>(cpu, in.segment, offset)
                      : Modify<T, kPlace == Place::Locked>(cpu, in.segment, offset, change);
        }
        // The carry gets the bit as it was before the change; the other flags stay.
        SetFlags(cpu, kCF, (old & bit) != 0);
    }
};

template <BitChange kChange>
void AddBitTest(Rows& rows) {
    // Opcodes and digits follow from the order of the enumerators: None is 0FA3 and digit 4, Set
    // 0FAB and 5, Clear 0FB3 and 6, Flip 0FBB and 7. Reordering BitChange would assign the wrong
    // instructions.
    constexpr int kNumber = static_cast<int>(kChange);
    rows.push_back(
        {0x0FA3 + 8 * kNumber, kAnyDigit, kModRM, Words<BitTest<kChange, FromRegister>>});
    rows.push_back({0x0FBA, 4 + kNumber, kImm8, Words<BitTest<kChange, FromImmediate>>});
}

// Systems rely on the register staying as it is when no bit is set.
template <bool kForward>
struct BitScan {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T value = ReadOperand<T, kPlace>(cpu, in);
        SetFlags(cpu, kZF, value == 0);
        // Skipping the write also keeps the upper half of a 64-bit register, which a 32-bit write
        // would clear. For 0x50 the forward scan gives 4 and the backward one 6.
        if (value != 0) {
            SetRegister(cpu, in.reg,
                        static_cast<T>(kForward ? std::countr_zero(value)
                                                : static_cast<int>(std::bit_width(value)) - 1));
        }
    }
};

struct CountBits {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T value = ReadOperand<T, kPlace>(cpu, in);
        SetRegister(cpu, in.reg, static_cast<T>(std::popcount(value)));
        // The order matters: all arithmetic flags are cleared, then the zero flag is set if it
        // applies.
        SetFlags(cpu, kArithmeticFlags, false);
        SetFlags(cpu, kZF, value == 0);
    }
};

// CRC32: the sum has 32 bits, whatever the size of what is added.
struct AddToSum {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T value = ReadOperand<T, kPlace>(cpu, in);
        // The variable has 64 bits because the quadword form of the host's instruction wants a
        // 64-bit destination; the narrower forms use its lower half through %k0.
        uint64_t sum = GetRegister<uint32_t>(cpu, in.reg);
        if constexpr (sizeof(T) == 1) {
            asm("crc32b %1, %k0" : "+r"(sum) : "r"(value));
        } else if constexpr (sizeof(T) == 2) {
            asm("crc32w %1, %k0" : "+r"(sum) : "r"(value));
        } else if constexpr (sizeof(T) == 4) {
            asm("crc32l %1, %k0" : "+r"(sum) : "r"(value));
        } else {
            asm("crc32q %1, %0" : "+r"(sum) : "r"(value));
        }
        // Writing 32 bits clears the upper half of the register, in the quadword form too.
        SetRegister(cpu, in.reg, static_cast<uint32_t>(sum));
    }
};

struct SwapBytes {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // The register is in the opcode, hence `rm`. Swapping all 64 bits leaves the wanted bytes
        // at the top, and the shift brings them down: 0x11223344 becomes 0x4433221100000000, then
        // 0x44332211. With 16 bits the manuals leave the result undefined; here it is 0.
        const uint64_t swapped = __builtin_bswap64(GetRegister<T>(cpu, in.rm));
        SetRegister(cpu, in.rm, static_cast<T>(sizeof(T) == 2 ? 0 : swapped >> (64 - kBits<T>)));
    }
};

// ---- Exchanges ---------------------------------------------------------------------------------

struct Exchange {
    static constexpr Kind kKind = Kind::Lockable;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // XCHG with memory is atomic even without a LOCK prefix, so plain memory is treated as
        // locked.
        constexpr Place kAlwaysLocked = kPlace == Place::Register ? kPlace : Place::Locked;
        const T value = GetRegister<T>(cpu, in.reg);
        // The register is written after the memory access has succeeded, so a fault leaves both
        // sides unchanged.
        SetRegister<T>(cpu, in.reg,
                       ModifyOperand<T, kAlwaysLocked>(cpu, in, [value](T) { return value; }));
    }
};

struct ExchangeAndAdd {
    static constexpr Kind kKind = Kind::Lockable;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T old = ApplyToOperand<Add, T, kPlace>(cpu, in, GetRegister<T>(cpu, in.reg));
        // When both operands are the same register, writing the old value would destroy the sum:
        // XADD of AX with itself, holding 3, must leave 6. With memory, `rm` doesn't name the
        // destination, so the comparison counts only for registers.
        if (kPlace != Place::Register || in.reg != in.rm) {  // the sum is written last
            SetRegister<T>(cpu, in.reg, old);
        }
    }
};

// Memory is written even when the values differ; a register isn't.
struct CompareAndExchange {
    static constexpr Kind kKind = Kind::Lockable;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T expected = GetRegister<T>(cpu, OffsetOf(RAX));
        const T wanted = GetRegister<T>(cpu, in.reg);
        T old;
        // On a mismatch the register isn't even written with its own value, since a 32-bit write
        // would clear its upper half.
        if (kPlace == Place::Register && GetRegister<T>(cpu, in.rm) != expected) {
            old = GetRegister<T>(cpu, in.rm);
        } else {
            old = ModifyOperand<T, kPlace>(
                cpu, in, [=](T value) { return value == expected ? wanted : value; });
        }
        // The flags are those of CMP with the accumulator first. They are set after the operand
        // has been accessed, so a fault leaves them alone.
        Compare::Apply(expected, old, cpu.flags);
        // The accumulator is written only on a mismatch. If it is also the destination, the values
        // always match, and the new value just stored there isn't overwritten.
        if (old != expected) {
            SetRegister<T>(cpu, OffsetOf(RAX), old);
        }
    }
};

// Where there is no memory that the guest may write to, it isn't atomic.
void CompareAndExchange16(CPU& cpu, const Instruction& in) {
    using Pair = unsigned __int128;
    const auto pairOf = [&](Register low, Register high) {
        return static_cast<Pair>(cpu.regs[high]) << 64 | cpu.regs[low];
    };
    if ((cpu.mode.missing & kFeatureCMPXCHG16B) != 0) {
        Raise(kInvalidOpcode);
    }
    const uint64_t offset = AddressOf(cpu, in);
    const uint64_t linear = Linearize(cpu, in.segment, offset, sizeof(Pair), Access::Write);
    // Unlike most accesses, this one must be aligned to 16 bytes. The linear address is tested, so
    // the segment's base counts too.
    if (linear % sizeof(Pair) != 0) {
        Raise(kGeneralProtection);
    }
    const Pair expected = pairOf(RAX, RDX);
    const Pair wanted = pairOf(RBX, RCX);
    Pair old = expected;
    // With a host address, the host's own instruction does the exchange, atomically with respect
    // to the other processors of the guest.
    if (void* const host =
            Translate(cpu, linear, sizeof(Pair), Access::Write, PrivilegeOf(cpu.cpl)).host) {
        // Both are input and output. On a mismatch the host loads them with what memory held; on a
        // match they keep the expected value, which is then also the old one. Either way they hold
        // the old value afterwards.
        auto low = static_cast<uint64_t>(expected);
        auto high = static_cast<uint64_t>(expected >> 64);
        asm volatile("lock cmpxchg16b (%2)"
                     : "+a"(low), "+d"(high)
                     : "r"(host), "b"(cpu.regs[RBX]), "c"(cpu.regs[RCX])
                     : "cc");
        // The asm wrote through the host address without going through WriteBytes, so the store
        // has to be reported separately.
        NoteStore(cpu, host);
        old = static_cast<Pair>(high) << 64 | low;
    } else {
        ReadBytes(cpu, in.segment, offset, &old, sizeof old);
        // Memory is written on a mismatch too, with its old value, so that an address that can be
        // read but not written faults in both cases.
        const Pair written = old == expected ? wanted : old;
        WriteBytes(cpu, in.segment, offset, &written, sizeof written);
    }
    SetFlags(cpu, kZF, old == expected);
    // Written unconditionally: on a match these are the values the registers had already. The
    // 8-byte form can't do that, as its 32-bit writes would clear upper halves.
    cpu.regs[RAX] = static_cast<uint64_t>(old);
    cpu.regs[RDX] = static_cast<uint64_t>(old >> 64);
}

struct CompareAndExchange8 {
    static constexpr Kind kKind = Kind::Lockable;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // REX.W turns CMPXCHG8B into CMPXCHG16B. T is always uint64_t here, so the size has to be
        // looked up at run time.
        if (in.operandBytes == 8) {
            CompareAndExchange16(cpu, in);
            return;
        }
        // The shift discards the upper half of RDX and the cast that of RAX, so only EDX and EAX
        // are compared.
        const uint64_t expected = cpu.regs[RDX] << 32 | static_cast<uint32_t>(cpu.regs[RAX]);
        const uint64_t wanted = cpu.regs[RCX] << 32 | static_cast<uint32_t>(cpu.regs[RBX]);
        const uint64_t old = ModifyOperand<T, kPlace>(
            cpu, in, [=](T value) { return value == expected ? wanted : value; });
        SetFlags(cpu, kZF, old == expected);
        // On a match RAX and RDX stay whole; on a mismatch they get 32 bits each and lose their
        // upper halves.
        if (old != expected) {
            cpu.regs[RAX] = static_cast<uint32_t>(old);
            cpu.regs[RDX] = old >> 32;
        }
    }
};

// A processor that spins may be waiting for one whose thread the host doesn't run.
void Pause(CPU& cpu) {
    constexpr uint32_t kPausesPerYield = 512;
    // Gives up the host's time slice on every 512th pause, and only if there are other processors
    // to wait for. The count goes on either way.
    if (++cpu.pauses % kPausesPerYield == 0 && cpu.numSiblings != 0) {
        sched_yield();
    }
}

// Opcode 90 exchanges nothing, unless a REX prefix names R8.
struct ExchangeWithRAX {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // Opcodes 90 to 97 arrive here, with the register from the opcode in `rm` and the
        // accumulator expected in `reg`. For rAX itself nothing may be written: a 32-bit exchange
        // of EAX with itself would clear the upper half of RAX. With the F3 prefix it is PAUSE.
        if (in.rm != OffsetOf(RAX)) {
            Exchange::Run<T, kPlace>(cpu, in);
        } else if (in.repeat == Repeat::WhileEqual) {
            Pause(cpu);
        }
    }
};

// ---- Moves -------------------------------------------------------------------------------------

template <typename From>
struct Store {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // A plain store: memory isn't read first, and no flags change.
        WriteOperand<T, kPlace>(cpu, in, From::template Get<T>(cpu, in));
    }
};

// MOV, MOVZX and MOVSX. A source that isn't narrower than the register has the register's size.
template <typename Source>
struct Load {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        if constexpr (sizeof(Source) >= sizeof(T)) {
            SetRegister<T>(cpu, in.reg, ReadOperand<T, kPlace>(cpu, in));
        } else {
            // Just the bytes of Source are read, so a narrow load doesn't touch memory beyond
            // them. They are read unsigned and cast to Source, whose signedness then decides the
            // extension: the byte 0x80 becomes 0x00000080 as uint8_t and 0xFFFFFF80 as int8_t.
            const auto value =
                static_cast<Source>(ReadOperand<std::make_unsigned_t<Source>, kPlace>(cpu, in));
            SetRegister(cpu, in.reg, static_cast<T>(value));
        }
    }
};

struct LoadAddress {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // Only the offset is calculated. The segment isn't used and memory isn't accessed.
        SetRegister(cpu, in.reg, static_cast<T>(AddressOf(cpu, in)));
    }
};
// It can't fault, though its operand looks like memory.
Handler ChooseLoadAddress(unsigned bytes, Place place) {
    // There is no handler for LEA with a LOCK prefix.
    return place == Place::Locked ? nullptr : BareWords<LoadAddress>(bytes, place);
}

// The address is in the instruction itself, without a ModRM byte. The size is taken from the
// instruction at run time, so one function serves both A0 and A1.
void LoadFromOffset(CPU& cpu, const Instruction& in) {
    const uint64_t offset = Truncate(static_cast<uint64_t>(in.immediate), in.addressBytes);
    SetRegister(cpu, OffsetOf(RAX), ReadValue(cpu, in.segment, offset, in.operandBytes),
                in.operandBytes);
}

void StoreToOffset(CPU& cpu, const Instruction& in) {
    const uint64_t offset = Truncate(static_cast<uint64_t>(in.immediate), in.addressBytes);
    WriteValue(cpu, in.segment, offset, cpu.regs[RAX], in.operandBytes);
}

void SetALFromCarry(CPU& cpu, const Instruction&) {
    // All ones or 0, as SBB of AL with itself would give, but without changing a flag.
    SetRegister(cpu, OffsetOf(RAX), static_cast<uint8_t>(HasFlag(cpu, kCF) ? 0xFF : 0));
}

void TranslateByte(CPU& cpu, const Instruction& in) {
    // AL counts as unsigned, and the sum wraps at the address size: with 16-bit addresses, BX =
    // 0xFFFF and AL = 2 give offset 1.
    const uint64_t offset =
        Truncate(cpu.regs[RBX] + static_cast<uint8_t>(cpu.regs[RAX]), in.addressBytes);
    SetRegister(cpu, OffsetOf(RAX), Read<uint8_t>(cpu, in.segment, offset));
}

// The operand is read, and the upper half of a register cleared, whatever the condition.
template <unsigned kCondition>
struct MoveIf {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        const T value = ReadOperand<T, kPlace>(cpu, in);
        const T old = GetRegister<T>(cpu, in.reg);
        // The mask is all ones if the condition holds, else 0. The expression below then yields
        // `value` or `old` without a branch.
        const auto mask = static_cast<T>(-T{Holds<kCondition>(cpu)});  // the host needn't guess
        SetRegister(cpu, in.reg, static_cast<T>(old ^ ((old ^ value) & mask)));
    }
};

template <unsigned kCondition>
struct SetIf {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place kPlace>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction& in) {
        // Writes a whole byte, 1 or 0, in either case.
        WriteOperand<T, kPlace>(cpu, in, Holds<kCondition>(cpu));
    }
};

// CBW, CWDE and CDQE.
struct ExtendRAX {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction&) {
        // Moves the lower half to the top, so that its sign becomes T's, and shifts it back with
        // the sign. For 32 bits, AX = 0x8000 becomes 0x80000000 and then 0xFFFF8000.
        constexpr unsigned kHalf = kBits<T> / 2;
        SetRegister(cpu, OffsetOf(RAX),
                    static_cast<T>(static_cast<Signed<T>>(cpu.regs[RAX] << kHalf) >> kHalf));
    }
};

// CWD, CDQ and CQO.
struct ExtendToRDX {
    static constexpr Kind kKind = Kind::Plain;
    template <typename T, Place>
    SOFT_INLINE static void Run(CPU& cpu, const Instruction&) {
        // Spreads the sign bit over the whole register: 0 for a number that isn't negative, else
        // all ones. That makes rDX the upper half that a signed division expects.
        SetRegister(cpu, OffsetOf(RDX),
                    static_cast<T>(static_cast<Signed<T>>(cpu.regs[RAX]) >> (kBits<T> - 1)));
    }
};

// The operand's address isn't even calculated, so hints and prefetches of unmapped memory can't
// fault.
void Nothing(CPU&, const Instruction&) {}

// ---- Flags -------------------------------------------------------------------------------------

constexpr uint8_t kAL = OffsetOf(RAX);
// One byte above AL. The same offset as AL, used with uint16_t, means AX in the decimal
// instructions below.
constexpr uint8_t kAH = kAL + 1;

void LoadAHFromFlags(CPU& cpu, const Instruction&) {
    SetRegister(cpu, kAH, static_cast<uint8_t>(cpu.RFlags()));
}
void StoreAHToFlags(CPU& cpu, const Instruction&) {
    // The mask limits the change to the low byte of RFLAGS, so the overflow flag, which is above
    // it, stays.
    cpu.SetRFlags(GetRegister<uint8_t>(cpu, kAH), UINT8_MAX);
}
void FlipCarry(CPU& cpu, const Instruction&) { cpu.flags ^= FlagsOf(kCF); }
// The odd opcode of each pair sets its flag.
void SetCarry(CPU& cpu, const Instruction& in) { SetFlags(cpu, kCF, in.opcode % 2 != 0); }
void SetDirection(CPU& cpu, const Instruction& in) {
    // The direction flag is kept with the system flags, not with the arithmetic ones in
    // `cpu.flags`. FC clears it and FD sets it.
    cpu.systemFlags = (cpu.systemFlags & ~kDF) | (in.opcode % 2 != 0 ? kDF : 0);
}

// ---- Decimal numbers ---------------------------------------------------------------------------

void SetAL(CPU& cpu, int value) {
    const auto al = static_cast<uint8_t>(value);
    SetRegister(cpu, kAL, al);
    // Testing AL against itself sets sign, zero and parity from the result, but also clears the
    // carry. Callers that report a carry must therefore set it after this call.
    Test::Apply(al, al, cpu.flags);
}

// True if the low digit isn't decimal, or if the preceding addition or subtraction carried out of
// it. It reads AL and the flags, so it has to be called before either is changed.
bool LowDigitOverflows(const CPU& cpu) { return (cpu.regs[RAX] & 0xF) > 9 || HasFlag(cpu, kAF); }

// DAA and DAS, by the sign of the correction.
template <int kSign>
void AdjustPacked(CPU& cpu, const Instruction&) {
    // An int, so that a borrow in DAS shows as a negative number. Adding 0x79 and 0x35 leaves
    // 0xAE; DAA corrects both digits to 0x114, so AL is 0x14 with the carry set, for 114.
    const int al = GetRegister<uint8_t>(cpu, kAL);
    const bool low = LowDigitOverflows(cpu);
    // Judged by the AL and carry from before the correction, which SetAL overwrites.
    const bool high = al > 0x99 || HasFlag(cpu, kCF);
    const int first = al + (low ? kSign * 6 : 0);
    SetAL(cpu, first + (high ? kSign * 0x60 : 0));
    SetFlags(cpu, kAF, low);
    // A borrow from the low digit's correction counts too: DAS with AL = 3 and only the auxiliary
    // carry set gives -3. In DAA no such test is needed, since AL must be above 0x99 for adding 6
    // to overflow.
    SetFlags(cpu, kCF, high || first < 0);
}

// AAA and AAS.
template <int kSign>
void AdjustUnpacked(CPU& cpu, const Instruction&) {
    const bool overflows = LowDigitOverflows(cpu);
    // 0x106 corrects the low digit by 6 and AH by 1 in one step. After 6 + 7, AX = 0x000D becomes
    // 0x0113, and the mask leaves 0x0103, the digits 1 and 3.
    const int ax = GetRegister<uint16_t>(cpu, kAL) + (overflows ? kSign * 0x106 : 0);
    SetRegister(cpu, kAL, static_cast<uint16_t>(ax & 0xFF0F));
    SetFlags(cpu, kAF | kCF, overflows);
}

void AdjustAfterMultiply(CPU& cpu, const Instruction& in) {
    const auto base = static_cast<uint8_t>(in.immediate);
    // Tested before any register changes, since dividing by 0 must fault in the guest and not on
    // the host.
    if (base == 0) {
        Raise(kDivideError);
    }
    const uint8_t al = GetRegister<uint8_t>(cpu, kAL);
    // With base 10, AL = 63 gives AH = 6 and AL = 3. The flags come from the remainder in AL.
    SetRegister(cpu, kAH, static_cast<uint8_t>(al / base));
    SetAL(cpu, al % base);
}

void AdjustBeforeDivide(CPU& cpu, const Instruction& in) {
    // The reverse of the above: AH = 6 and AL = 3 with base 10 give 63, cut to 8 bits. AH is read
    // here and so may be cleared only afterwards.
    SetAL(cpu, GetRegister<uint8_t>(cpu, kAL) +
                   GetRegister<uint8_t>(cpu, kAH) * static_cast<uint8_t>(in.immediate));
    SetRegister(cpu, kAH, uint8_t{0});
}

struct CheckBounds {
    static constexpr Kind kKind = Kind::Faulting;
    template <typename T, Place>
    static void Run(CPU& cpu, const Instruction& in) {
        const uint64_t offset = AddressOf(cpu, in);
        // The bounds are two signed numbers next to each other in memory, the lower one first.
        // Both belong to the allowed range, so an index equal to either passes.
        const auto lowest = static_cast<Signed<T>>(ReadValue(cpu, in.segment, offset, sizeof(T)));
        const auto highest =
            static_cast<Signed<T>>(ReadValue(cpu, in.segment, offset + sizeof(T), sizeof(T)));
        if (const auto index = GetRegister<Signed<T>>(cpu, in.reg);
            index < lowest || index > highest) {
            Raise(kBoundRange);
        }
    }
};

// The digit given to AddBinary fixes the opcodes, so these pairings can't be changed.
void AddArithmetic(Rows& rows) {
    AddBinary<Add>(rows, 0);
    AddBinary<Or>(rows, 1);
    AddBinary<AddWithCarry>(rows, 2);
    AddBinary<SubtractWithBorrow>(rows, 3);
    AddBinary<And>(rows, 4);
    AddBinary<Subtract>(rows, 5);
    AddBinary<Xor>(rows, 6);
    AddBinary<Compare>(rows, 7);
    AddPair<ToOperand<Test, FromRegister>>(rows, 0x84, kAnyDigit, kModRM);
    AddPair<ToOperand<Test, FromImmediate>>(rows, 0xA8, kAnyDigit, kImm32);
    AddPair<ToOperand<Test, FromImmediate>>(rows, 0xF6, 0, kImm32);
    // Digit 1 is an alias of digit 0, also TEST.
    AddPair<ToOperand<Test, FromImmediate>>(rows, 0xF6, 1, kImm32);
    AddPair<Unary<Not>>(rows, 0xF6, 2, 0);
    AddPair<Unary<Negate>>(rows, 0xF6, 3, 0);
    AddPair<MultiplyWide<false>>(rows, 0xF6, 4, 0);
    AddPair<MultiplyWide<true>>(rows, 0xF6, 5, 0);
    AddPair<Divide<false>>(rows, 0xF6, 6, 0);
    AddPair<Divide<true>>(rows, 0xF6, 7, 0);
    AddPair<Unary<ByOne<Add>>>(rows, 0xFE, 0, 0);
    AddPair<Unary<ByOne<Subtract>>>(rows, 0xFE, 1, 0);
    AddPair<CompareAndExchange>(rows, 0x0FB0, kAnyDigit, kModRM);
    AddPair<ExchangeAndAdd>(rows, 0x0FC0, kAnyDigit, kModRM);
    // Instructions that don't come as a byte form followed by a wider one. 40 to 4F are INC and
    // DEC only outside 64-bit mode, where the same bytes are REX prefixes. The exchange at 0FC7
    // has a fixed T, since its operand size means something else.
    rows.insert(rows.end(),
                {
                    {0x27, kAnyDigit, kNot64, Pure<AdjustPacked<1>>},
                    {0x2F, kAnyDigit, kNot64, Pure<AdjustPacked<-1>>},
                    {0x37, kAnyDigit, kNot64, Pure<AdjustUnpacked<1>>},
                    {0x3F, kAnyDigit, kNot64, Pure<AdjustUnpacked<-1>>},
                    {0x40, kAnyDigit, kInOpcode | kNot64, Words<Unary<ByOne<Add>>>},
                    {0x48, kAnyDigit, kInOpcode | kNot64, Words<Unary<ByOne<Subtract>>>},
                    {0x62, kAnyDigit, kOnlyMemory | kNot64, Words<CheckBounds>},
                    {0x69, kAnyDigit, kModRM | kImm32, Words<Multiply<FromImmediate>>},
                    {0x6B, kAnyDigit, kModRM | kImm8, Words<Multiply<FromImmediate>>},
                    {0xD4, kAnyDigit, kImm8 | kNot64, Stepping<AdjustAfterMultiply>},
                    {0xD5, kAnyDigit, kImm8 | kNot64, Pure<AdjustBeforeDivide>},
                    {0x0FAF, kAnyDigit, kModRM, Words<Multiply<FromRegister>>},
                    {0x0FC7, 1, kOnlyMemory, Sized<CompareAndExchange8, uint64_t>},
                });
}

void AddBits(Rows& rows) {
    AddShift<RotateLeft>(rows, 0);
    AddShift<RotateRight>(rows, 1);
    AddShift<RotateCarryLeft>(rows, 2);
    AddShift<RotateCarryRight>(rows, 3);
    AddShift<ShiftLeft>(rows, 4);
    AddShift<ShiftRight>(rows, 5);
    // Digit 6 is an alias of digit 4.
    AddShift<ShiftLeft>(rows, 6);
    AddShift<ShiftSigned>(rows, 7);
    AddBitTest<BitChange::None>(rows);
    AddBitTest<BitChange::Set>(rows);
    AddBitTest<BitChange::Clear>(rows);
    AddBitTest<BitChange::Flip>(rows);
    // Opcodes such as F30FB8 include the prefix that selects the instruction. The last field of
    // some rows names the feature that the instruction belongs to.
    rows.insert(
        rows.end(),
        {
            {0x9E, kAnyDigit, 0, Pure<StoreAHToFlags>},
            {0x9F, kAnyDigit, 0, Pure<LoadAHFromFlags>},
            {0xF5, kAnyDigit, 0, Pure<FlipCarry>},
            {0xF8, kAnyDigit, 0, Pure<SetCarry>},
            {0xF9, kAnyDigit, 0, Pure<SetCarry>},
            {0xFC, kAnyDigit, 0, Pure<SetDirection>},
            {0xFD, kAnyDigit, 0, Pure<SetDirection>},
            {0x0FA4, kAnyDigit, kModRM | kImm8, Words<DoubleShift<DoubleLeft, FromImmediate>>},
            {0x0FA5, kAnyDigit, kModRM, Words<DoubleShift<DoubleLeft, FromCL>>},
            {0x0FAC, kAnyDigit, kModRM | kImm8, Words<DoubleShift<DoubleRight, FromImmediate>>},
            {0x0FAD, kAnyDigit, kModRM, Words<DoubleShift<DoubleRight, FromCL>>},
            {0xF30FB8, kAnyDigit, kModRM | kSized, Words<CountBits>, kFeaturePOPCNT},
            {0x0FBC, kAnyDigit, kModRM, Words<BitScan<true>>},
            {0x0FBD, kAnyDigit, kModRM, Words<BitScan<false>>},
            {0x0FC8, kAnyDigit, kInOpcode, BareWords<SwapBytes>},
            {0xF20F38F0, kAnyDigit, kModRM | kSized | kByteSource, Sized<AddToSum, uint8_t>,
             kFeatureSSE42},
            {0xF20F38F1, kAnyDigit, kModRM | kSized, Words<AddToSum>, kFeatureSSE42},
        });
}

void AddMoves(Rows& rows) {
    AddPair<Exchange>(rows, 0x86, kAnyDigit, kModRM);
    AddPair<Store<FromRegister>>(rows, 0x88, kAnyDigit, kModRM);
    // No register is wider than uint64_t, so this instance of Load never extends: it is the plain
    // MOV.
    AddPair<Load<uint64_t>>(rows, 0x8A, kAnyDigit, kModRM);
    AddPair<Store<FromImmediate>>(rows, 0xC6, 0, kImm32);
    // The low four bits of the opcode are the condition, so each condition gets its own instance
    // of both handlers.
    ForEachNumber<kConditions>([&]<unsigned kCondition>() {
        rows.push_back({0x0F40 + kCondition, kAnyDigit, kModRM, Words<MoveIf<kCondition>>});
        rows.push_back({0x0F90 + kCondition, kAnyDigit, kModRM | kByte, Bytes<SetIf<kCondition>>});
    });
    // Prefetches, and the space that later processors use for hints such as ENDBR64.
    for (const uint32_t opcode : {0x0F18, 0x0F19, 0x0F1A, 0x0F1B, 0x0F1C, 0x0F1D, 0x0F1E, 0x0F1F}) {
        // The ModRM byte still has to be decoded, so that the length of the instruction is right.
        rows.push_back({opcode, kAnyDigit, kModRM, Pure<Nothing>});
    }
    // B8 is the one move that can carry a full 64-bit immediate, hence kImmFull. MOVNTI is done as
    // an ordinary store.
    rows.insert(
        rows.end(),
        {
            {0x63, kAnyDigit, kModRM | kOnly64, Words<Load<int32_t>>},
            {0x8D, kAnyDigit, kOnlyMemory, ChooseLoadAddress},
            {0x90, kAnyDigit, kInOpcode, BareWords<ExchangeWithRAX>},
            {0x98, kAnyDigit, 0, BareWords<ExtendRAX>},
            {0x99, kAnyDigit, 0, BareWords<ExtendToRDX>},
            {0xA0, kAnyDigit, kImmOffset | kByte, Stepping<LoadFromOffset>},
            {0xA1, kAnyDigit, kImmOffset, Stepping<LoadFromOffset>},
            {0xA2, kAnyDigit, kImmOffset | kByte, Stepping<StoreToOffset>},
            {0xA3, kAnyDigit, kImmOffset, Stepping<StoreToOffset>},
            {0xB0, kAnyDigit, kInOpcode | kImm8 | kByte, Bytes<Store<FromImmediate>>},
            {0xB8, kAnyDigit, kInOpcode | kImmFull, Words<Store<FromImmediate>>},
            {0xD6, kAnyDigit, kNot64, Pure<SetALFromCarry>},
            {0xD7, kAnyDigit, 0, Stepping<TranslateByte>},
            {0x0F0D, kAnyDigit, kOnlyMemory, Pure<Nothing>},
            {0x0FB6, kAnyDigit, kModRM | kByteSource, Words<Load<uint8_t>>},
            {0x0FB7, kAnyDigit, kModRM, Words<Load<uint16_t>>},
            {0x0FBE, kAnyDigit, kModRM | kByteSource, Words<Load<int8_t>>},
            {0x0FBF, kAnyDigit, kModRM, Words<Load<int16_t>>},
            {0x0FC3, kAnyDigit, kOnlyMemory | kVector, Words<Store<FromRegister>>},  // MOVNTI
        });
}

}  // namespace

// The only function here that is visible outside; everything else is reached through the handlers
// in the rows that it appends.
void AddIntegerRows(Rows& rows) {
    AddArithmetic(rows);
    AddBits(rows);
    AddMoves(rows);
}

}  // namespace soft
