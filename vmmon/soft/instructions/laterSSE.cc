// SSE3, SSSE3, SSE4.1, SSE4.2, AES and PCLMULQDQ, each of which only some hosts have. CRC32 and
// POPCNT are among the integers, and FISTTP is in x87.cc.
#include <algorithm>
#include <iterator>

#include "vmmon/soft/instructions/sse.h"
#include "vmmon/soft/model.h"

// In stubs.S.
extern "C" const char softVectorStubs[];
extern "C" uint64_t SoftStubs_CompareStrings(soft::V first, soft::V second, soft::Operation stub,
                                             int64_t firstLength, int64_t secondLength,
                                             soft::V* mask);

namespace soft {
namespace {

// ---- Immediates --------------------------------------------------------------------------------

// The host's instruction with this one's immediate, as a function.
Operation StubOf(const Instruction& in) {
    constexpr uint8_t kOpcodes[] = {0x08, 0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F, 0x21,
                                    0x40, 0x41, 0x42, 0x44, 0x60, 0x61, 0x62, 0x63, 0xDF};
    constexpr size_t kStubBytes = 8;
    const auto number = static_cast<size_t>(std::ranges::find(kOpcodes, in.opcode) - kOpcodes);
    const size_t stub = number << 8 | static_cast<uint8_t>(in.immediate);
    return reinterpret_cast<Operation>(reinterpret_cast<uintptr_t>(softVectorStubs) +
                                       stub * kStubBytes);
}

void CombineByImmediate(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kAligned>(cpu, in);
    XMM(cpu, in.reg) = StubOf(in)(XMM(cpu, in.reg), source);
}

template <Width kWidth>
void CalculateByImmediate(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kWidth>(cpu, in);
    XMM(cpu, in.reg) = WithMXCSR(cpu, [&] { return StubOf(in)(XMM(cpu, in.reg), source); });
}

// ---- Moves -------------------------------------------------------------------------------------

template <typename T>
size_t ElementNumber(const Instruction& in) {
    return static_cast<size_t>(in.immediate) % (sizeof(V) / sizeof(T));
}

template <typename T>
void Insert(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    Elements<T> elements = Split<T>(XMM(cpu, in.reg));
    elements[ElementNumber<T>(in)] = static_cast<T>(ReadOperand(cpu, in, sizeof(T)));
    XMM(cpu, in.reg) = Join<T>(elements);
}

// A register takes no less than 32 bits.
template <typename T>
void Extract(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    WriteOperand(cpu, in, Split<T>(XMM(cpu, in.reg))[ElementNumber<T>(in)],
                 in.inMemory ? sizeof(T) : sizeof(uint64_t));
}

// PINSRQ and PEXTRQ are PINSRD and PEXTRD with operands of 64 bits.
template <Handler kFor32, Handler kFor64>
void BySize(CPU& cpu, const Instruction& in) {
    (in.operandBytes == 8 ? kFor64 : kFor32)(cpu, in);
}

// INSERTPS, whose element in memory isn't one of several.
void InsertFloat(CPU& cpu, const Instruction& in) {
    constexpr int64_t kSourceElement = 3 << 6;
    CheckSSE(cpu);
    const V source = ReadXMM<k32>(cpu, in);
    Instruction chosen = in;
    chosen.immediate &= in.inMemory ? ~kSourceElement : ~int64_t{0};
    XMM(cpu, in.reg) = StubOf(chosen)(XMM(cpu, in.reg), source);
}

// The signs in XMM0 choose the elements that are replaced.
template <typename T>
void Blend(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const Elements<T> source = Split<T>(ReadXMM<kAligned>(cpu, in));
    const Elements<T> mask = Split<T>(XMM(cpu, OffsetOf(0)));
    Elements<T> result = Split<T>(XMM(cpu, in.reg));
    for (size_t i = 0; i < result.size(); i++) {
        result[i] = mask[i] < 0 ? source[i] : result[i];
    }
    XMM(cpu, in.reg) = Join<T>(result);
}

// PALIGNR on MMX registers: 8 bytes out of 16.
void AlignMMX(CPU& cpu, const Instruction& in) {
    CheckMMX(cpu);
    const uint64_t low = ReadMMX(cpu, in);
    const auto both = static_cast<unsigned __int128>(GetMMX(cpu, RegisterAt(in.reg))) << 64 | low;
    const size_t count = static_cast<uint8_t>(in.immediate);
    SetMMX(cpu, RegisterAt(in.reg),
           count < sizeof both ? static_cast<uint64_t>(both >> 8 * count) : 0);
}

// ---- Comparisons -------------------------------------------------------------------------------

void TestBits(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kAligned>(cpu, in);
    cpu.flags = FLAGS_ON_HOST("ptest")(XMM(cpu, in.reg), source);
}

// PCMPESTRM and its like. Without lengths in RAX and RDX, a string ends at its first zero.
enum class Result { Mask, Index };
template <Result kResult>
void CompareStrings(CPU& cpu, const Instruction& in) {
    CheckSSE(cpu);
    const V source = ReadXMM<kUnaligned>(cpu, in);
    const auto lengthIn = [&](Register reg) {  // no vector holds more than 16 elements
        const uint64_t value = cpu.regs[reg];
        return std::clamp<int64_t>(
            in.operandBytes == 8 ? static_cast<int64_t>(value) : static_cast<int32_t>(value), -16,
            16);
    };
    V mask;
    const uint64_t result = SoftStubs_CompareStrings(XMM(cpu, in.reg), source, StubOf(in),
                                                     lengthIn(RAX), lengthIn(RDX), &mask);
    cpu.flags = static_cast<Flags>(result >> 32);
    if (kResult == Result::Mask) {
        XMM(cpu, OffsetOf(0)) = mask;
    } else {
        cpu.regs[RCX] = static_cast<uint32_t>(result);
    }
}

// ---- The rows ----------------------------------------------------------------------------------

// Behind 0F 38 and 0F 3A; the first of each also has forms for MMX.
constexpr uint32_t kPS38 = 0x0F3800;
constexpr uint32_t kPD38 = 0x660F3800;
constexpr uint32_t kPS3A = 0x0F3A00;
constexpr uint32_t kPD3A = 0x660F3A00;

void AddSSE3(Rows& rows) {
    Add<Combine<ON_HOST("movddup"), k64>>(rows, kSD | 0x12);
    ONLY_SSE(kSS | 0x12, "movsldup");
    ONLY_SSE(kSS | 0x16, "movshdup");
    Add<Load<kUnaligned>>(rows, kSD | 0xF0, kOnlyMemory);  // LDDQU
    ONE(kPD | 0x7C, "haddpd", kAligned);
    ONE(kSD | 0x7C, "haddps", kAligned);
    ONE(kPD | 0x7D, "hsubpd", kAligned);
    ONE(kSD | 0x7D, "hsubps", kAligned);
    ONE(kPD | 0xD0, "addsubpd", kAligned);
    ONE(kSD | 0xD0, "addsubps", kAligned);
}

void AddSSSE3(Rows& rows) {
#define BOTH38(opcode, mnemonic)                                       \
    Add<CombineMMX<ON_HOST_MMX(mnemonic), k64>>(rows, kPS38 | opcode); \
    ONLY_SSE(kPD38 | opcode, mnemonic)

    BOTH38(0x00, "pshufb");
    BOTH38(0x01, "phaddw");
    BOTH38(0x02, "phaddd");
    BOTH38(0x03, "phaddsw");
    BOTH38(0x04, "pmaddubsw");
    BOTH38(0x05, "phsubw");
    BOTH38(0x06, "phsubd");
    BOTH38(0x07, "phsubsw");
    BOTH38(0x08, "psignb");
    BOTH38(0x09, "psignw");
    BOTH38(0x0A, "psignd");
    BOTH38(0x0B, "pmulhrsw");
    BOTH38(0x1C, "pabsb");
    BOTH38(0x1D, "pabsw");
    BOTH38(0x1E, "pabsd");
    Add<AlignMMX>(rows, kPS3A | 0x0F, kModRM | kImm8);
    Add<CombineByImmediate>(rows, kPD3A | 0x0F, kModRM | kImm8);
}

void AddSSE41(Rows& rows) {
#define EXTEND(opcode, types, width)                                           \
    Add<Combine<ON_HOST("pmovsx" types), width>>(rows, kPD38 | 0x20 | opcode); \
    Add<Combine<ON_HOST("pmovzx" types), width>>(rows, kPD38 | 0x30 | opcode)

    Add<Blend<int8_t>>(rows, kPD38 | 0x10);
    Add<Blend<int32_t>>(rows, kPD38 | 0x14);
    Add<Blend<int64_t>>(rows, kPD38 | 0x15);
    Add<TestBits>(rows, kPD38 | 0x17);
    EXTEND(0, "bw", k64);
    EXTEND(1, "bd", k32);
    EXTEND(2, "bq", k16);
    EXTEND(3, "wd", k64);
    EXTEND(4, "wq", k32);
    EXTEND(5, "dq", k64);
    ONLY_SSE(kPD38 | 0x28, "pmuldq");
    ONLY_SSE(kPD38 | 0x29, "pcmpeqq");
    Add<Load<kAligned>>(rows, kPD38 | 0x2A, kOnlyMemory);  // MOVNTDQA
    ONLY_SSE(kPD38 | 0x2B, "packusdw");
    ONLY_SSE(kPD38 | 0x38, "pminsb");
    ONLY_SSE(kPD38 | 0x39, "pminsd");
    ONLY_SSE(kPD38 | 0x3A, "pminuw");
    ONLY_SSE(kPD38 | 0x3B, "pminud");
    ONLY_SSE(kPD38 | 0x3C, "pmaxsb");
    ONLY_SSE(kPD38 | 0x3D, "pmaxsd");
    ONLY_SSE(kPD38 | 0x3E, "pmaxuw");
    ONLY_SSE(kPD38 | 0x3F, "pmaxud");
    ONLY_SSE(kPD38 | 0x40, "pmulld");
    ONLY_SSE(kPD38 | 0x41, "phminposuw");
    constexpr uint32_t kTraits = kModRM | kImm8;
    Add<CalculateByImmediate<kAligned>>(rows, kPD3A | 0x08, kTraits);  // ROUNDPS and its like
    Add<CalculateByImmediate<kAligned>>(rows, kPD3A | 0x09, kTraits);
    Add<CalculateByImmediate<k32>>(rows, kPD3A | 0x0A, kTraits);
    Add<CalculateByImmediate<k64>>(rows, kPD3A | 0x0B, kTraits);
    Add<CombineByImmediate>(rows, kPD3A | 0x0C, kTraits);  // BLENDPS, BLENDPD, PBLENDW
    Add<CombineByImmediate>(rows, kPD3A | 0x0D, kTraits);
    Add<CombineByImmediate>(rows, kPD3A | 0x0E, kTraits);
    Add<Extract<uint8_t>>(rows, kPD3A | 0x14, kTraits);
    Add<Extract<uint16_t>>(rows, kPD3A | 0x15, kTraits);
    Add<BySize<Extract<uint32_t>, Extract<uint64_t>>>(rows, kPD3A | 0x16, kTraits);
    Add<Extract<uint32_t>>(rows, kPD3A | 0x17, kTraits);  // EXTRACTPS
    Add<Insert<uint8_t>>(rows, kPD3A | 0x20, kTraits);
    Add<InsertFloat>(rows, kPD3A | 0x21, kTraits);
    Add<BySize<Insert<uint32_t>, Insert<uint64_t>>>(rows, kPD3A | 0x22, kTraits);
    Add<CalculateByImmediate<kAligned>>(rows, kPD3A | 0x40, kTraits);  // DPPS, DPPD
    Add<CalculateByImmediate<kAligned>>(rows, kPD3A | 0x41, kTraits);
    Add<CombineByImmediate>(rows, kPD3A | 0x42, kTraits);  // MPSADBW
}

void AddSSE42(Rows& rows) {
    ONLY_SSE(kPD38 | 0x37, "pcmpgtq");
    Add<CompareStrings<Result::Mask>>(rows, kPD3A | 0x60, kModRM | kImm8);
    Add<CompareStrings<Result::Index>>(rows, kPD3A | 0x61, kModRM | kImm8);
    Add<CompareStrings<Result::Mask>>(rows, kPD3A | 0x62, kModRM | kImm8);
    Add<CompareStrings<Result::Index>>(rows, kPD3A | 0x63, kModRM | kImm8);
}

void AddAES(Rows& rows) {
    ONLY_SSE(kPD38 | 0xDB, "aesimc");
    ONLY_SSE(kPD38 | 0xDC, "aesenc");
    ONLY_SSE(kPD38 | 0xDD, "aesenclast");
    ONLY_SSE(kPD38 | 0xDE, "aesdec");
    ONLY_SSE(kPD38 | 0xDF, "aesdeclast");
    Add<CombineByImmediate>(rows, kPD3A | 0xDF, kModRM | kImm8);  // AESKEYGENASSIST
}

void AddPCLMULQDQ(Rows& rows) { Add<CombineByImmediate>(rows, kPD3A | 0x44, kModRM | kImm8); }

}  // namespace

void AddLaterSSERows(Rows& rows) {
    constexpr struct {
        uint32_t feature;
        void (*add)(Rows&);
    } kSets[] = {{kFeatureSSE3, AddSSE3},   {kFeatureSSSE3, AddSSSE3},
                 {kFeatureSSE41, AddSSE41}, {kFeatureSSE42, AddSSE42},
                 {kFeatureAES, AddAES},     {kFeaturePCLMULQDQ, AddPCLMULQDQ}};
    for (const auto& set : kSets) {
        const size_t first = rows.size();
        set.add(rows);
        for (size_t i = first; i < rows.size(); i++) {
            rows[i].feature = set.feature;
        }
    }
}

}  // namespace soft
