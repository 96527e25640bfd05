// MMX, SSE and SSE2. Moves and shuffles are written out; the host does the rest with the same
// instruction, on registers of its own.
#include "vmmon/soft/instructions/sse.h"

namespace soft {
namespace {

// ---- Moves -------------------------------------------------------------------------------------

template <Width kWidth>
void Store(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V value = XMM(cpu, in.reg);
    if (!in.inMemory) {
        XMM(cpu, in.rm) = Merge<kWidth>(XMM(cpu, in.rm), value);
    } else if constexpr (kWidth == k32) {
        Write(cpu, in.segment, AddressOf(cpu, in), static_cast<uint32_t>(Low(value)));
    } else if constexpr (kWidth == k64) {
        Write(cpu, in.segment, AddressOf(cpu, in), Low(value));
    } else {
        Write<V>(cpu, in.segment, CheckedAddress<kWidth>(cpu, in), value);
    }
}

// MOVQ, which clears the upper half of a register.
void StoreQuad(CPU& cpu, const Instruction& in) {
    Store<k64>(cpu, in);
    if (!in.inMemory) {
        XMM(cpu, in.rm) = Join(Low(XMM(cpu, in.rm)));
    }
}

void StoreHigh(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    Write(cpu, in.segment, AddressOf(cpu, in), High(XMM(cpu, in.reg)));
}

V OnlyLow(V, V b) { return Join(Low(b)); }
V LowToLow(V a, V b) { return Join(Low(b), High(a)); }
V HighToLow(V a, V b) { return Join(High(b), High(a)); }
V LowToHigh(V a, V b) { return Join(Low(a), Low(b)); }

void LoadGeneral(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    XMM(cpu, in.reg) = Join(ReadOperand(cpu, in, in.operandBytes));
}

void StoreGeneral(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    WriteOperand(cpu, in, Low(XMM(cpu, in.reg)), in.operandBytes);
}

void LoadMMX(CPU& cpu, const Instruction& in) {
    CheckMMX(cpu);
    SetMMX(cpu, RegisterAt(in.reg), ReadMMX(cpu, in));
}

void StoreMMX(CPU& cpu, const Instruction& in) {
    CheckMMX(cpu);
    const uint64_t value = GetMMX(cpu, RegisterAt(in.reg));
    if (in.inMemory) {
        WriteOperand(cpu, in, value, sizeof value);
        EnterMMX(cpu);
    } else {
        SetMMX(cpu, RegisterAt(in.rm), value);
    }
}

void LoadGeneralMMX(CPU& cpu, const Instruction& in) {
    CheckMMX(cpu);
    SetMMX(cpu, RegisterAt(in.reg), ReadOperand(cpu, in, in.operandBytes));
}

void StoreGeneralMMX(CPU& cpu, const Instruction& in) {
    CheckMMX(cpu);
    WriteOperand(cpu, in, GetMMX(cpu, RegisterAt(in.reg)), in.operandBytes);
    EnterMMX(cpu);
}

void MoveFromMMX(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    CheckMMX(cpu);
    XMM(cpu, in.reg) = Join(ReadMMX(cpu, in));
    EnterMMX(cpu);
}

void MoveToMMX(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    CheckMMX(cpu);
    SetMMX(cpu, RegisterAt(in.reg), Low(XMM(cpu, in.rm)));
}

void LeaveMMX(CPU& cpu, const Instruction&) {
    CheckMMX(cpu);
    EnterMMX(cpu);
    cpu.fx.tags = 0;
}

// The sign bits of the elements, into a general register.
template <typename Unit, typename T>
void GatherSigns(CPU& cpu, const Instruction& in) {
    Unit::Check(cpu);
    const V value = Unit::Get(cpu, in.rm);
    const int signs = sizeof(T) == 1   ? _mm_movemask_epi8(value)
                      : sizeof(T) == 4 ? _mm_movemask_ps(_mm_castsi128_ps(value))
                                       : _mm_movemask_pd(_mm_castsi128_pd(value));
    SetRegister(cpu, in.reg, static_cast<uint32_t>(signs));
    Unit::Complete(cpu);
}

template <typename Unit>
size_t WordNumber(const Instruction& in) {
    return static_cast<size_t>(in.immediate) % (Unit::kBytes / 2);
}

template <typename Unit>
void InsertWord(CPU& cpu, const Instruction& in) {
    Unit::Check(cpu);
    Elements<uint16_t> words = Split<uint16_t>(Unit::Get(cpu, in.reg));
    words[WordNumber<Unit>(in)] = static_cast<uint16_t>(ReadOperand(cpu, in, sizeof(uint16_t)));
    Unit::Set(cpu, in.reg, Join<uint16_t>(words));
}

template <typename Unit>
void ExtractWord(CPU& cpu, const Instruction& in) {
    Unit::Check(cpu);
    SetRegister<uint32_t>(cpu, in.reg,
                          Split<uint16_t>(Unit::Get(cpu, in.rm))[WordNumber<Unit>(in)]);
    Unit::Complete(cpu);
}

// Rearranges four elements of the source, from `kFirst` on.
template <typename Unit, typename T, unsigned kFirst>
void Shuffle(CPU& cpu, const Instruction& in) {
    Unit::Check(cpu);
    const Elements<T> source = Split<T>(Unit::Source(cpu, in));
    Elements<T> result = source;
    for (unsigned i = 0; i < 4; i++) {
        result[kFirst + i] = source[kFirst + (in.immediate >> 2 * i & 3)];
    }
    Unit::Set(cpu, in.reg, Join<T>(result));
}

// SHUFPS and SHUFPD: the lower half comes from the register, the upper one from the source.
template <typename T>
void ShuffleBoth(CPU& cpu, const Instruction& in) {
    constexpr unsigned kCount = sizeof(V) / sizeof(T);
    CheckSSE(cpu);
    const Elements<T> sources[] = {Split<T>(XMM(cpu, in.reg)),
                                   Split<T>(ReadXMM<kAligned>(cpu, in))};
    Elements<T> result;
    for (unsigned i = 0; i < kCount; i++) {
        result[i] = sources[i / (kCount / 2)][in.immediate >> i * (kCount / 2) & (kCount - 1)];
    }
    XMM(cpu, in.reg) = Join<T>(result);
}

template <typename Unit>
void StoreMasked(CPU& cpu, const Instruction& in) {
    Unit::Check(cpu);
    const Elements<uint8_t> bytes = Split<uint8_t>(Unit::Get(cpu, in.reg));
    const int mask = _mm_movemask_epi8(Unit::Get(cpu, in.rm));
    const uint64_t offset = Truncate(cpu.regs[RDI], in.addressBytes);
    CheckAccess(cpu, in.segment, offset, Unit::kBytes, Access::Write);
    for (unsigned i = 0; i < Unit::kBytes; i++) {
        if ((mask >> i & 1) != 0) {
            WriteValue(cpu, in.segment, offset + i, bytes[i], 1);
        }
    }
    Unit::Complete(cpu);
}

// ---- Integers and bits -------------------------------------------------------------------------

template <typename Unit, auto kOperation>
void ShiftByImmediate(CPU& cpu, const Instruction& in) {
    Unit::Check(cpu);
    Unit::Set(cpu, in.rm,
              kOperation(Unit::Get(cpu, in.rm), Join(static_cast<uint8_t>(in.immediate))));
}

template <bool kLeft>
V ShiftBytes(V value, V count) {
    const auto whole = __builtin_bit_cast(unsigned __int128, value);
    const uint64_t bits = 8 * Low(count);
    return Low(count) >= sizeof(V) ? V{}
                                   : __builtin_bit_cast(V, kLeft ? whole << bits : whole >> bits);
}

// CMPPS and its like, with the operations in the order of the immediate's values.
template <Width kWidth, auto... kOperations>
void CompareToMask(CPU& cpu, const Instruction& in) {
    static constexpr Operation kByPredicate[] = {kOperations...};
    CheckSSE(cpu);
    const V source = ReadXMM<kWidth>(cpu, in);
    const Operation operation =
        kByPredicate[static_cast<size_t>(in.immediate) % sizeof...(kOperations)];
    XMM(cpu, in.reg) = WithMXCSR(cpu, [&] { return operation(XMM(cpu, in.reg), source); });
}

template <auto kOperation, Width kWidth>
void CompareToFlags(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kWidth>(cpu, in);
    cpu.flags = WithMXCSR(cpu, [&] { return kOperation(XMM(cpu, in.reg), source); });
}

// An integer of 32 bits is the same number with 64.
template <Width kWidth>
void ConvertFromGeneral(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const uint64_t bits = ReadOperand(cpu, in, in.operandBytes);
    const int64_t number =
        in.operandBytes == 8 ? static_cast<int64_t>(bits) : static_cast<int32_t>(bits);
    XMM(cpu, in.reg) = WithMXCSR(cpu, [&] {
        V result = XMM(cpu, in.reg);
        if constexpr (kWidth == k32) {
            asm volatile("cvtsi2ss %1, %0" : "+x"(result) : "r"(number));
        } else {
            asm volatile("cvtsi2sd %1, %0" : "+x"(result) : "r"(number));
        }
        return result;
    });
}

#define INTEGER_ON_HOST(mnemonic)                                          \
    [](V value, unsigned bytes) {                                          \
        uint64_t number;                                                   \
        if (bytes == sizeof number) {                                      \
            asm volatile(mnemonic " %1, %0" : "=r"(number) : "x"(value));  \
        } else {                                                           \
            asm volatile(mnemonic " %1, %k0" : "=r"(number) : "x"(value)); \
        }                                                                  \
        return number;                                                     \
    }

template <auto kOperation, Width kWidth>
void ConvertToGeneral(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kWidth>(cpu, in);
    SetRegister(cpu, in.reg, WithMXCSR(cpu, [&] { return kOperation(source, in.operandBytes); }));
}

// Two integers become as many floats, which take up `kWidth`.
template <auto kOperation, Width kWidth>
void ConvertFromMMX(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    if (!in.inMemory) {
        CheckMMX(cpu);
        EnterMMX(cpu);
    }
    const V source = Join(ReadMMX(cpu, in));
    XMM(cpu, in.reg) =
        Merge<kWidth>(XMM(cpu, in.reg), WithMXCSR(cpu, [&] { return kOperation(source, source); }));
}

template <auto kOperation, Width kWidth>
void ConvertToMMX(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    CheckMMX(cpu);
    const V source = Merge<kWidth>(V{}, ReadXMM<kWidth>(cpu, in));
    EnterMMX(cpu);
    SetMMX(cpu, RegisterAt(in.reg),
           Low(WithMXCSR(cpu, [&] { return kOperation(source, source); })));
}

// ---- Control -----------------------------------------------------------------------------------

void LoadMXCSR(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const auto value = static_cast<uint32_t>(ReadOperand(cpu, in, sizeof(uint32_t)));
    if ((value & ~kMXCSRKnown) != 0) {
        Raise(kGeneralProtection);
    }
    cpu.fx.mxcsr = value;
}

void StoreMXCSR(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    WriteOperand(cpu, in, cpu.fx.mxcsr, sizeof(uint32_t));
}

// The host keeps loads in order, and stores too, since none of the guest's bypass its caches.
void OrderedAnyway(CPU&, const Instruction&) {}
void Fence(CPU&, const Instruction&) { asm volatile("lock orl $0, (%%rsp)" : : : "cc"); }
void FlushLine(CPU& cpu, const Instruction& in) {
    CheckAccess(cpu, in.segment, AddressOf(cpu, in), 1, Access::Read);
}

// ---- The rows ----------------------------------------------------------------------------------

void AddMoves(Rows& rows) {
    for (const uint32_t packed : {kPS, kPD}) {
        Add<Load<kUnaligned>>(rows, packed | 0x10);
        Add<Store<kUnaligned>>(rows, packed | 0x11);
        Add<Combine<LowToLow, k64>>(rows, packed | 0x12, kOnlyMemory);
        Add<Store<k64>>(rows, packed | 0x13, kOnlyMemory);
        Add<Combine<LowToHigh, k64>>(rows, packed | 0x16, packed == kPS ? kModRM : kOnlyMemory);
        Add<StoreHigh>(rows, packed | 0x17, kOnlyMemory);
        Add<Load<kAligned>>(rows, packed | 0x28);
        Add<Store<kAligned>>(rows, packed | 0x29);
        Add<Store<kAligned>>(rows, packed | 0x2B, kOnlyMemory);
    }
    Add<Load<k32>>(rows, kSS | 0x10);
    Add<Load<k64>>(rows, kSD | 0x10);
    Add<Store<k32>>(rows, kSS | 0x11);
    Add<Store<k64>>(rows, kSD | 0x11);
    Add<Combine<HighToLow>>(rows, kPS | 0x12, kOnlyRegister);
    Add<GatherSigns<SSEUnit, uint32_t>>(rows, kPS | 0x50, kOnlyRegister);
    Add<GatherSigns<SSEUnit, uint64_t>>(rows, kPD | 0x50, kOnlyRegister);
    Add<LoadGeneralMMX>(rows, kPS | 0x6E);
    Add<LoadGeneral>(rows, kPD | 0x6E);
    Add<LoadMMX>(rows, kPS | 0x6F);
    Add<Load<kAligned>>(rows, kPD | 0x6F);
    Add<Load<kUnaligned>>(rows, kSS | 0x6F);
    Add<Shuffle<MMXUnit, uint16_t, 0>>(rows, kPS | 0x70, kModRM | kImm8);
    Add<Shuffle<SSEUnit, uint32_t, 0>>(rows, kPD | 0x70, kModRM | kImm8);
    Add<Shuffle<SSEUnit, uint16_t, 4>>(rows, kSS | 0x70, kModRM | kImm8);
    Add<Shuffle<SSEUnit, uint16_t, 0>>(rows, kSD | 0x70, kModRM | kImm8);
    Add<LeaveMMX>(rows, kPS | 0x77, 0);
    Add<StoreGeneralMMX>(rows, kPS | 0x7E);
    Add<StoreGeneral>(rows, kPD | 0x7E);
    Add<Combine<OnlyLow, k64>>(rows, kSS | 0x7E);
    Add<StoreMMX>(rows, kPS | 0x7F);
    Add<Store<kAligned>>(rows, kPD | 0x7F);
    Add<Store<kUnaligned>>(rows, kSS | 0x7F);
    Add<InsertWord<MMXUnit>>(rows, kPS | 0xC4, kModRM | kImm8);
    Add<InsertWord<SSEUnit>>(rows, kPD | 0xC4, kModRM | kImm8);
    Add<ExtractWord<MMXUnit>>(rows, kPS | 0xC5, kOnlyRegister | kImm8);
    Add<ExtractWord<SSEUnit>>(rows, kPD | 0xC5, kOnlyRegister | kImm8);
    Add<ShuffleBoth<uint32_t>>(rows, kPS | 0xC6, kModRM | kImm8);
    Add<ShuffleBoth<uint64_t>>(rows, kPD | 0xC6, kModRM | kImm8);
    Add<StoreQuad>(rows, kPD | 0xD6);
    Add<MoveFromMMX>(rows, kSS | 0xD6, kOnlyRegister);
    Add<MoveToMMX>(rows, kSD | 0xD6, kOnlyRegister);
    Add<GatherSigns<MMXUnit, uint8_t>>(rows, kPS | 0xD7, kOnlyRegister);
    Add<GatherSigns<SSEUnit, uint8_t>>(rows, kPD | 0xD7, kOnlyRegister);
    Add<StoreMMX>(rows, kPS | 0xE7, kOnlyMemory);
    Add<Store<kAligned>>(rows, kPD | 0xE7, kOnlyMemory);
    Add<StoreMasked<MMXUnit>>(rows, kPS | 0xF7, kOnlyRegister);
    Add<StoreMasked<SSEUnit>>(rows, kPD | 0xF7, kOnlyRegister);
}

void AddIntegers(Rows& rows) {
// A shift has a second opcode, with a digit, for a count in the instruction.
#define SHIFT(opcode, mnemonic, immediateOpcode, digit)                              \
    BOTH(opcode, mnemonic);                                                          \
    Add<ShiftByImmediate<MMXUnit, ON_HOST(mnemonic)>>(rows, kPS | immediateOpcode,   \
                                                      kOnlyRegister | kImm8, digit); \
    Add<ShiftByImmediate<SSEUnit, ON_HOST(mnemonic)>>(rows, kPD | immediateOpcode,   \
                                                      kOnlyRegister | kImm8, digit)
#define LOGIC(opcode, stem)            \
    ONLY_SSE(kPS | opcode, stem "ps"); \
    ONLY_SSE(kPD | opcode, stem "pd")

    LOGIC(0x14, "unpckl");
    LOGIC(0x15, "unpckh");
    LOGIC(0x54, "and");
    LOGIC(0x55, "andn");
    LOGIC(0x56, "or");
    LOGIC(0x57, "xor");
    BOTH_OF(0x60, "punpcklbw", k32);
    BOTH_OF(0x61, "punpcklwd", k32);
    BOTH_OF(0x62, "punpckldq", k32);
    BOTH(0x63, "packsswb");
    BOTH(0x64, "pcmpgtb");
    BOTH(0x65, "pcmpgtw");
    BOTH(0x66, "pcmpgtd");
    BOTH(0x67, "packuswb");
    BOTH(0x68, "punpckhbw");
    BOTH(0x69, "punpckhwd");
    BOTH(0x6A, "punpckhdq");
    BOTH(0x6B, "packssdw");
    BOTH(0x74, "pcmpeqb");
    BOTH(0x75, "pcmpeqw");
    BOTH(0x76, "pcmpeqd");
    BOTH(0xD4, "paddq");
    BOTH(0xD5, "pmullw");
    BOTH(0xD8, "psubusb");
    BOTH(0xD9, "psubusw");
    BOTH(0xDA, "pminub");
    BOTH(0xDB, "pand");
    BOTH(0xDC, "paddusb");
    BOTH(0xDD, "paddusw");
    BOTH(0xDE, "pmaxub");
    BOTH(0xDF, "pandn");
    BOTH(0xE0, "pavgb");
    BOTH(0xE3, "pavgw");
    BOTH(0xE4, "pmulhuw");
    BOTH(0xE5, "pmulhw");
    BOTH(0xE8, "psubsb");
    BOTH(0xE9, "psubsw");
    BOTH(0xEA, "pminsw");
    BOTH(0xEB, "por");
    BOTH(0xEC, "paddsb");
    BOTH(0xED, "paddsw");
    BOTH(0xEE, "pmaxsw");
    BOTH(0xEF, "pxor");
    BOTH(0xF4, "pmuludq");
    BOTH(0xF5, "pmaddwd");
    BOTH(0xF6, "psadbw");
    BOTH(0xF8, "psubb");
    BOTH(0xF9, "psubw");
    BOTH(0xFA, "psubd");
    BOTH(0xFB, "psubq");
    BOTH(0xFC, "paddb");
    BOTH(0xFD, "paddw");
    BOTH(0xFE, "paddd");
    ONLY_SSE(kPD | 0x6C, "punpcklqdq");
    ONLY_SSE(kPD | 0x6D, "punpckhqdq");
    SHIFT(0xD1, "psrlw", 0x71, 2);
    SHIFT(0xD2, "psrld", 0x72, 2);
    SHIFT(0xD3, "psrlq", 0x73, 2);
    SHIFT(0xE1, "psraw", 0x71, 4);
    SHIFT(0xE2, "psrad", 0x72, 4);
    SHIFT(0xF1, "psllw", 0x71, 6);
    SHIFT(0xF2, "pslld", 0x72, 6);
    SHIFT(0xF3, "psllq", 0x73, 6);
    Add<ShiftByImmediate<SSEUnit, ShiftBytes<false>>>(rows, kPD | 0x73, kOnlyRegister | kImm8, 3);
    Add<ShiftByImmediate<SSEUnit, ShiftBytes<true>>>(rows, kPD | 0x73, kOnlyRegister | kImm8, 7);
}

void AddFloats(Rows& rows) {
#define SINGLES(opcode, stem)               \
    ONE(kPS | opcode, stem "ps", kAligned); \
    ONE(kSS | opcode, stem "ss", k32)
#define ALL_FOUR(opcode, stem)              \
    SINGLES(opcode, stem);                  \
    ONE(kPD | opcode, stem "pd", kAligned); \
    ONE(kSD | opcode, stem "sd", k64)
#define COMPARE(opcode, kind, width)                                                              \
    Add<CompareToMask<width, ON_HOST("cmpeq" kind), ON_HOST("cmplt" kind), ON_HOST("cmple" kind), \
                      ON_HOST("cmpunord" kind), ON_HOST("cmpneq" kind), ON_HOST("cmpnlt" kind),   \
                      ON_HOST("cmpnle" kind), ON_HOST("cmpord" kind)>>(rows, opcode,              \
                                                                       kModRM | kImm8)

    ALL_FOUR(0x51, "sqrt");
    SINGLES(0x52, "rsqrt");
    SINGLES(0x53, "rcp");
    ALL_FOUR(0x58, "add");
    ALL_FOUR(0x59, "mul");
    ALL_FOUR(0x5C, "sub");
    ALL_FOUR(0x5D, "min");
    ALL_FOUR(0x5E, "div");
    ALL_FOUR(0x5F, "max");
    COMPARE(kPS | 0xC2, "ps", kAligned);
    COMPARE(kPD | 0xC2, "pd", kAligned);
    COMPARE(kSS | 0xC2, "ss", k32);
    COMPARE(kSD | 0xC2, "sd", k64);
    Add<CompareToFlags<FLAGS_ON_HOST("ucomiss"), k32>>(rows, kPS | 0x2E);
    Add<CompareToFlags<FLAGS_ON_HOST("ucomisd"), k64>>(rows, kPD | 0x2E);
    Add<CompareToFlags<FLAGS_ON_HOST("comiss"), k32>>(rows, kPS | 0x2F);
    Add<CompareToFlags<FLAGS_ON_HOST("comisd"), k64>>(rows, kPD | 0x2F);

    ONE(kPS | 0x5A, "cvtps2pd", k64);
    ONE(kPD | 0x5A, "cvtpd2ps", kAligned);
    ONE(kSS | 0x5A, "cvtss2sd", k32);
    ONE(kSD | 0x5A, "cvtsd2ss", k64);
    ONE(kPS | 0x5B, "cvtdq2ps", kAligned);
    ONE(kPD | 0x5B, "cvtps2dq", kAligned);
    ONE(kSS | 0x5B, "cvttps2dq", kAligned);
    ONE(kPD | 0xE6, "cvttpd2dq", kAligned);
    ONE(kSS | 0xE6, "cvtdq2pd", k64);
    ONE(kSD | 0xE6, "cvtpd2dq", kAligned);
    Add<ConvertFromMMX<ON_HOST("cvtdq2ps"), k64>>(rows, kPS | 0x2A);
    Add<ConvertFromMMX<ON_HOST("cvtdq2pd"), kAligned>>(rows, kPD | 0x2A);
    Add<ConvertFromGeneral<k32>>(rows, kSS | 0x2A);
    Add<ConvertFromGeneral<k64>>(rows, kSD | 0x2A);
    Add<ConvertToMMX<ON_HOST("cvttps2dq"), k64>>(rows, kPS | 0x2C);
    Add<ConvertToMMX<ON_HOST("cvttpd2dq"), kAligned>>(rows, kPD | 0x2C);
    Add<ConvertToGeneral<INTEGER_ON_HOST("cvttss2si"), k32>>(rows, kSS | 0x2C);
    Add<ConvertToGeneral<INTEGER_ON_HOST("cvttsd2si"), k64>>(rows, kSD | 0x2C);
    Add<ConvertToMMX<ON_HOST("cvtps2dq"), k64>>(rows, kPS | 0x2D);
    Add<ConvertToMMX<ON_HOST("cvtpd2dq"), kAligned>>(rows, kPD | 0x2D);
    Add<ConvertToGeneral<INTEGER_ON_HOST("cvtss2si"), k32>>(rows, kSS | 0x2D);
    Add<ConvertToGeneral<INTEGER_ON_HOST("cvtsd2si"), k64>>(rows, kSD | 0x2D);
}

}  // namespace

void AddSSERows(Rows& rows) {
    AddMoves(rows);
    AddIntegers(rows);
    AddFloats(rows);
    Add<LoadMXCSR>(rows, 0x0FAE, kOnlyMemory, 2);
    Add<StoreMXCSR>(rows, 0x0FAE, kOnlyMemory, 3);
    Add<OrderedAnyway>(rows, 0x0FAE, kOnlyRegister, 5);
    Add<Fence>(rows, 0x0FAE, kOnlyRegister, 6);
    Add<OrderedAnyway>(rows, 0x0FAE, kOnlyRegister, 7);
    Add<FlushLine>(rows, 0x0FAE, kOnlyMemory, 7);
    AddLaterSSERows(rows);
}

}  // namespace soft
