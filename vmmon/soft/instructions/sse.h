// What the instructions of MMX and SSE share. sse.cc has those up to SSE2, laterSSE.cc those that
// only some processors have.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "vmmon/soft/instructions/instructions.h"
#include "vmmon/soft/instructions/x87.h"

namespace soft {

using V = Vector128;
using Operation = V (*)(V, V);

// They are volatile so that they stay between the changes of MXCSR around them.
#define ON_HOST(mnemonic)                                    \
    [](V a, V b) {                                           \
        asm volatile(mnemonic " %1, %0" : "+x"(a) : "x"(b)); \
        return a;                                            \
    }
#define ON_HOST_MMX(mnemonic)                                                                    \
    [](uint64_t a, uint64_t b) {                                                                 \
        asm("movq %0, %%mm0\n movq %1, %%mm1\n" mnemonic " %%mm1, %%mm0\n movq %%mm0, %0\n emms" \
            : "+r"(a)                                                                            \
            : "r"(b)                                                                             \
            : "mm0", "mm1");                                                                     \
        return a;                                                                                \
    }

// ---- Operands ----------------------------------------------------------------------------------

SOFT_INLINE void CheckSSE(const CPU& cpu) {
    if ((cpu.cr0 & (kCR0EM | kCR0TS)) != 0 || (cpu.cr4 & kCR4OSFXSR) == 0) [[unlikely]] {
        Raise((cpu.cr0 & kCR0EM) != 0 || (cpu.cr4 & kCR4OSFXSR) == 0 ? kInvalidOpcode
                                                                     : kDeviceNotAvailable);
    }
}

inline void CheckMMX(const CPU& cpu) {
    if ((cpu.cr0 & (kCR0EM | kCR0TS)) != 0) {
        Raise((cpu.cr0 & kCR0EM) != 0 ? kInvalidOpcode : kDeviceNotAvailable);
    }
    CheckMathFault(cpu);
}

SOFT_INLINE V& XMM(CPU& cpu, uint8_t offset) {
    return reinterpret_cast<V&>(cpu.fx.xmm[RegisterAt(offset)]);
}
SOFT_INLINE uint64_t Low(V value) { return static_cast<uint64_t>(value[0]); }
SOFT_INLINE uint64_t High(V value) { return static_cast<uint64_t>(value[1]); }
SOFT_INLINE V Join(uint64_t low, uint64_t high = 0) {
    return V{static_cast<long long>(low), static_cast<long long>(high)};
}

// How much of an operand is in memory.
enum Width { k16 = 2, k32 = 4, k64 = 8, kAligned = 16, kUnaligned };

template <Width kWidth>
SOFT_INLINE uint64_t CheckedAddress(const CPU& cpu, const Instruction& in) {
    const uint64_t offset = AddressOf(cpu, in);
    if (kWidth == kAligned && (offset + cpu.windows[in.segment].base) % sizeof(V) != 0)
        [[unlikely]] {
        Raise(kGeneralProtection);
    }
    return offset;
}

// A register comes whole; what memory doesn't give is 0.
template <Width kWidth>
SOFT_INLINE V ReadXMM(CPU& cpu, const Instruction& in) {
    if (!in.inMemory) {
        return XMM(cpu, in.rm);
    }
    const uint64_t offset = CheckedAddress<kWidth>(cpu, in);
    if constexpr (kWidth == k16) {
        return Join(Read<uint16_t>(cpu, in.segment, offset));
    } else if constexpr (kWidth == k32) {
        return Join(Read<uint32_t>(cpu, in.segment, offset));
    } else if constexpr (kWidth == k64) {
        return Join(Read<uint64_t>(cpu, in.segment, offset));
    } else {
        return Read<V>(cpu, in.segment, offset);
    }
}

inline uint64_t ReadMMX(CPU& cpu, const Instruction& in, Width width = k64) {
    return in.inMemory ? ReadOperand(cpu, in, width) : GetMMX(cpu, RegisterAt(in.rm));
}

// `into`, with its lowest element replaced.
template <Width kWidth>
SOFT_INLINE V Merge(V into, V from) {
    constexpr uint64_t kMask = kWidth == k32 ? UINT32_MAX : UINT64_MAX;
    return kWidth >= kAligned ? from : Join((Low(into) & ~kMask) | (Low(from) & kMask), High(into));
}

template <Width kWidth>
void Load(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V value = ReadXMM<kWidth>(cpu, in);
    XMM(cpu, in.reg) = in.inMemory ? value : Merge<kWidth>(XMM(cpu, in.reg), value);
}

// ---- What both units have, on vectors that are half empty for MMX -------------------------------

struct SSEUnit {
    static constexpr unsigned kBytes = 16;
    static void Check(const CPU& cpu) { CheckSSE(cpu); }
    static V Get(CPU& cpu, uint8_t offset) { return XMM(cpu, offset); }
    static V Source(CPU& cpu, const Instruction& in) { return ReadXMM<kAligned>(cpu, in); }
    static void Set(CPU& cpu, uint8_t offset, V value) { XMM(cpu, offset) = value; }
    static void Complete(CPU&) {}  // an instruction that sets none of the unit's registers
};
struct MMXUnit {
    static constexpr unsigned kBytes = 8;
    static void Check(const CPU& cpu) { CheckMMX(cpu); }
    static V Get(CPU& cpu, uint8_t offset) { return Join(GetMMX(cpu, RegisterAt(offset))); }
    static V Source(CPU& cpu, const Instruction& in) { return Join(ReadMMX(cpu, in)); }
    static void Set(CPU& cpu, uint8_t offset, V value) {
        SetMMX(cpu, RegisterAt(offset), Low(value));
    }
    static void Complete(CPU& cpu) { EnterMMX(cpu); }
};

template <typename T>
using Elements = std::array<T, sizeof(V) / sizeof(T)>;
template <typename T>
Elements<T> Split(V value) {
    return std::bit_cast<Elements<T>>(value);
}
template <typename T>
V Join(const Elements<T>& elements) {
    return __builtin_bit_cast(V, elements);
}

// ---- Integers and bits -------------------------------------------------------------------------

template <auto kOperation, Width kWidth = kAligned>
void Combine(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kWidth>(cpu, in);
    XMM(cpu, in.reg) = kOperation(XMM(cpu, in.reg), source);
}

template <auto kOperation, Width kWidth>
void CombineMMX(CPU& cpu, const Instruction& in) {
    CheckMMX(cpu);
    const uint64_t source = ReadMMX(cpu, in, kWidth);
    SetMMX(cpu, RegisterAt(in.reg), kOperation(GetMMX(cpu, RegisterAt(in.reg)), source));
}

// ---- Floating point ----------------------------------------------------------------------------

constexpr uint32_t kExceptionFlags = 0x3F;
constexpr uint32_t kOperandExceptions = 0x7;  // found before the result is computed
constexpr uint32_t kUnderflow = 1 << 4;
constexpr unsigned kMaskShift = 7;
constexpr uint32_t kFlushToZero = 1 << 15;

[[noreturn]] inline void RaiseSIMDFault(CPU& cpu, uint32_t raised, uint32_t unmasked) {
    cpu.fx.mxcsr |= (unmasked & kOperandExceptions) != 0 ? raised & kOperandExceptions : raised;
    Raise((cpu.cr4 & kCR4OSXMMEXCPT) != 0 ? kSIMDFault : kInvalidOpcode);
}

// With the host's MXCSR as given. Returns the flags that this has raised.
template <typename Compute>
SOFT_INLINE uint32_t ComputeWith(uint32_t mxcsr, const Compute& compute) {
    uint32_t after;
    asm volatile("ldmxcsr %0" : : "m"(mxcsr));
    compute();
    asm volatile("stmxcsr %0\n ldmxcsr %1" : "=m"(after) : "m"(kMXCSRInitial));
    return after & kExceptionFlags;
}

// The host computes with the guest's rounding and all exceptions masked. A tiny result is then an
// underflow only when it's inexact, but always one for a guest that has unmasked underflows. The
// host also reports it when it flushes such results to zero.
template <typename Compute>
SOFT_INLINE auto WithMXCSR(CPU& cpu, const Compute& compute) {
    const uint32_t guest = cpu.fx.mxcsr;
    const uint32_t during = (guest & ~kExceptionFlags) | kExceptionFlags << kMaskShift;
    decltype(compute()) result;
    uint32_t raised;
    if ((guest & kUnderflow << kMaskShift) != 0) [[likely]] {
        raised = ComputeWith(during, [&] { result = compute(); });
    } else {
        raised = ComputeWith(during | kFlushToZero, [&] { result = compute(); }) & kUnderflow;
        raised |= ComputeWith(during & ~kFlushToZero, [&] { result = compute(); });
    }
    if (const uint32_t unmasked = raised & ~(guest >> kMaskShift); unmasked != 0) [[unlikely]] {
        RaiseSIMDFault(cpu, raised, unmasked);
    }
    cpu.fx.mxcsr = guest | raised;
    return result;
}

template <auto kOperation, Width kWidth>
void Calculate(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kWidth>(cpu, in);
    XMM(cpu, in.reg) = WithMXCSR(cpu, [&] { return kOperation(XMM(cpu, in.reg), source); });
}

#define FLAGS_ON_HOST(mnemonic)                                                                  \
    [](V a, V b) {                                                                               \
        Flags flags;                                                                             \
        asm volatile(mnemonic " %2, %1" SOFT_STORE_FLAGS : "=a"(flags) : "x"(a), "x"(b) : "cc"); \
        return flags;                                                                            \
    }

// ---- Rows --------------------------------------------------------------------------------------

// The prefixes of packed singles and doubles and of single ones. Integers have none for MMX, and
// that of packed doubles for SSE2.
constexpr uint32_t kPS = 0x0F00;
constexpr uint32_t kPD = 0x660F00;
constexpr uint32_t kSS = 0xF30F00;
constexpr uint32_t kSD = 0xF20F00;

#define ONLY_SSE(opcode, mnemonic) Add<Combine<ON_HOST(mnemonic)>>(rows, opcode)
#define BOTH_OF(opcode, mnemonic, mmxWidth)                               \
    Add<CombineMMX<ON_HOST_MMX(mnemonic), mmxWidth>>(rows, kPS | opcode); \
    ONLY_SSE(kPD | opcode, mnemonic)
#define BOTH(opcode, mnemonic) BOTH_OF(opcode, mnemonic, k64)
#define ONE(opcode, mnemonic, width) Add<Calculate<ON_HOST(mnemonic), width>>(rows, opcode)

template <Handler kBody>
void Add(Rows& rows, uint32_t opcode, uint32_t traits = kModRM, int digit = kAnyDigit) {
    rows.push_back({opcode, digit, traits | kVector, Stepping<kBody>});
}

// Those of laterSSE.cc.
void AddLaterSSERows(Rows& rows);

}  // namespace soft
