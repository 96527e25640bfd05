// The x87 unit, and the saving and loading of its state with that of SSE. The host's unit does the
// arithmetic, through stubs.S; what only moves state is done here.
#include "vmmon/soft/instructions/x87.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "vmmon/soft/instructions/instructions.h"
#include "vmmon/soft/model.h"

// Executes the x87 instructions, FXSAVE and FXRSTOR on the guest's state in cpu.fx. AddX87Rows
// lists a handler for each valid form. The arithmetic handlers check CR0, then pending exceptions,
// pass memory operands through a local buffer and let RunStub give the state to the host's unit;
// the others edit or copy cpu.fx themselves. The stack array is ordered from the top, but tag bits
// and MMX registers go by physical number, so moving the top alone means rotating the array, as
// SetTop does. State loaded from guest memory ends in Normalize, which derives the summary bits
// again.
extern "C" soft::Flags SoftStubs_RunX87(void* operand, soft::FXImage* state, unsigned stub,
                                        soft::Flags flags);

namespace soft {
namespace {

// The status word; the control word masks the exceptions by the same bits.
constexpr uint16_t kInvalidOperation = 1 << 0;
constexpr uint16_t kNumericOverflow = 1 << 3;
constexpr uint16_t kNumericUnderflow = 1 << 4;
constexpr uint16_t kExceptions = 0x3F;
constexpr uint16_t kStackError = 1 << 6;
constexpr uint16_t kSummary = 1 << 7 | 1 << 15;  // and "busy", which repeats it
constexpr unsigned kTopShift = 11;
constexpr uint16_t kTop = 7 << kTopShift;
constexpr uint16_t kControlKnown = 0x1F3F;
constexpr uint16_t kControlAlwaysSet = 0x40;
constexpr uint16_t kOpcodeMask = 0x7FF;

constexpr unsigned kStackSize = 8;
constexpr unsigned kFloatBytes = 10;
constexpr uint16_t kMaxExponent = 0x7FFF;
constexpr uint8_t kFirstOpcode = 0xD8;
constexpr unsigned kRegisterForms = 64;
// Each opcode has 64 stubs for its register forms, followed by 8 for its memory forms, one for
// each middle field of ModRM.
constexpr unsigned kStubsPerOpcode = kRegisterForms + 8;

unsigned TopOf(const FXImage& fx) { return (fx.status & kTop) >> kTopShift; }
const FXImage::Float& PhysicalRegister(const FXImage& fx, unsigned number) {
    // The array starts at the top of the stack, so with the top at 6, physical register 1 is at (1
    // - 6) % 8 = 3. The unsigned difference may wrap, which is harmless because 8 divides the
    // range.
    return fx.stack[(number - TopOf(fx)) % kStackSize];
}
// Flagged and not masked: status 0x21 with control 0x37E gives 0x01, as bit 5 is masked and bit 0
// isn't.
uint16_t PendingExceptions(const FXImage& fx) { return fx.status & ~fx.control & kExceptions; }

// Makes the bits that follow from others agree with them.
void Normalize(FXImage& fx) {
    fx.control = (fx.control & kControlKnown) | kControlAlwaysSet;
    fx.status = static_cast<uint16_t>((fx.status & ~kSummary) |
                                      (PendingExceptions(fx) != 0 ? kSummary : 0));
    fx.opcode &= kOpcodeMask;
}

// The registers keep their places in the unit.
void SetTop(FXImage& fx, unsigned top) {
    // Must run before the status changes, as TopOf reads the old top from it. Going from top 6 to
    // 0 rotates by (0 - 6) % 8 = 2, which brings physical register 0 from index 2 to index 0.
    std::rotate(fx.stack, fx.stack + (top - TopOf(fx)) % kStackSize, fx.stack + kStackSize);
    fx.status = static_cast<uint16_t>((fx.status & ~kTop) | top << kTopShift);
}

// Where a handler also calls CheckMathFault, this comes first, so an unavailable unit is reported
// before a pending exception.
void CheckAvailable(const CPU& cpu) {
    if ((cpu.cr0 & (kCR0EM | kCR0TS)) != 0) {
        Raise(kDeviceNotAvailable);
    }
}

// ---- Arithmetic --------------------------------------------------------------------------------

// `operand` is in our own memory. The host would note the stub's addresses; the guest's go there.
void RunStub(CPU& cpu, const Instruction& in, void* operand) {
    FXImage& fx = cpu.fx;
    // Taken before the stub runs, because the stub replaces the pointers in the image. An
    // instruction without a memory operand keeps the previous data pointer.
    const uint64_t data = in.inMemory ? AddressOf(cpu, in) : fx.data;
    const unsigned number = in.opcode - kFirstOpcode;
    // D9 /5 in memory is form 64 + 5 = 69 and stub 1 * 72 + 69 = 141; the register form D9 C9 is
    // form 9 and stub 81.
    const unsigned form = in.inMemory ? kRegisterForms + DigitOf(in) : in.modRM % kRegisterForms;
    cpu.flags = SoftStubs_RunX87(operand, &fx, number * kStubsPerOpcode + form, cpu.flags);
    // The low three bits of the first byte and all of ModRM, 11 bits in all: D9 E8 becomes 0x1E8.
    fx.opcode = static_cast<uint16_t>(number << 8 | in.modRM);
    fx.instruction = cpu.RIP() + in.start;
    fx.data = data;
    fx.mxcsrMask = kMXCSRKnown;
}

// `kForms`: a bit for each value of the ModRM byte's last field that is an instruction.
template <uint8_t kForms>
void Compute(CPU& cpu, const Instruction& in) {
    // With 0x33, D9 E4 passes, since bit 4 is set, and D9 E2 doesn't, since bit 2 is clear. This
    // precedes the other checks, so an undefined form is an invalid opcode even when the unit is
    // unavailable.
    if ((kForms >> in.modRM % 8 & 1) == 0) {
        Raise(kInvalidOpcode);
    }
    CheckAvailable(cpu);
    CheckMathFault(cpu);
    RunStub(cpu, in, nullptr);
}

template <unsigned kBytes>
void ComputeFromMemory(CPU& cpu, const Instruction& in) {
    CheckAvailable(cpu);
    CheckMathFault(cpu);
    // Large enough for the longest operand, of 10 bytes. It is filled before the stub runs, so a
    // fault in reading leaves the unit as it was.
    uint8_t operand[kFloatBytes];
    ReadBytes(cpu, in.segment, AddressOf(cpu, in), operand, kBytes);
    RunStub(cpu, in, operand);
}

// Some exceptions, when they aren't masked, keep the value from being stored.
template <unsigned kBytes>
void ComputeToMemory(CPU& cpu, const Instruction& in) {
    CheckAvailable(cpu);
    CheckMathFault(cpu);
    // The stub may pop the stack, so the access is checked first. If the fault came only with the
    // write, the repeated instruction would find its value gone.
    CheckAccess(cpu, in.segment, AddressOf(cpu, in), kBytes, Access::Write);
    uint8_t operand[kFloatBytes] = {};
    RunStub(cpu, in, operand);
    // CheckMathFault let nothing pending through, so what is pending here was raised by this
    // instruction. An unmasked loss of precision isn't in the list: the value is still stored, and
    // the next instruction that checks raises the fault.
    if ((PendingExceptions(cpu.fx) & (kInvalidOperation | kNumericOverflow | kNumericUnderflow)) ==
        0) {
        WriteBytes(cpu, in.segment, AddressOf(cpu, in), operand, kBytes);
    }
}

// ---- Control -----------------------------------------------------------------------------------

void Wait(CPU& cpu, const Instruction&) {
    // TS counts only together with MP here, and EM not at all, unlike in CheckAvailable.
    if ((cpu.cr0 & (kCR0MP | kCR0TS)) == (kCR0MP | kCR0TS)) {
        Raise(kDeviceNotAvailable);
    }
    CheckMathFault(cpu);
}

void Initialize(FXImage& fx) {
    // Has to come before the status is zeroed, or the old top would be lost and the registers
    // would change their physical places. Their contents stay, though the cleared tags mark them
    // all as empty.
    SetTop(fx, 0);
    fx.control = kX87InitialControl;
    fx.status = fx.opcode = fx.tags = 0;
    fx.instruction = fx.data = 0;
}

// DB E0 to E4. All but FNCLEX and FNINIT only meant something to the 8087 and 80287.
void Control(CPU& cpu, const Instruction& in) {
    constexpr uint8_t kClearExceptions = 0xE2;
    constexpr uint8_t kInitialize = 0xE3;
    constexpr uint8_t kLast = 0xE4;
    if (in.modRM > kLast) {
        Raise(kInvalidOpcode);
    }
    // No CheckMathFault follows, because FNCLEX and FNINIT must work while an exception is
    // pending; they are how a handler gets rid of it.
    CheckAvailable(cpu);
    if (in.modRM == kClearExceptions) {
        // Keeps the top and the condition codes: 0xB881 becomes 0x3800.
        cpu.fx.status &= static_cast<uint16_t>(~(kExceptions | kStackError | kSummary));
    } else if (in.modRM == kInitialize) {
        Initialize(cpu.fx);
    }
}

void LoadControl(CPU& cpu, const Instruction& in) {
    CheckAvailable(cpu);
    CheckMathFault(cpu);
    cpu.fx.control = static_cast<uint16_t>(ReadOperand(cpu, in, sizeof(uint16_t)));
    // Unmasking an exception that is already flagged makes it pending. With status 0x01, loading
    // 0x37E sets the status to 0x8081, and the next instruction that checks raises the fault, not
    // this one.
    Normalize(cpu.fx);
}

// Like StoreStatus, works with an exception pending, so that a handler can look at the state.
void StoreControl(CPU& cpu, const Instruction& in) {
    CheckAvailable(cpu);
    WriteOperand(cpu, in, cpu.fx.control, sizeof(uint16_t));
}

void StoreStatus(CPU& cpu, const Instruction& in) {
    // The register form exists for AX alone.
    if (!in.inMemory && in.modRM % 8 != RAX) {
        Raise(kInvalidOpcode);
    }
    CheckAvailable(cpu);
    if (in.inMemory) {
        WriteOperand(cpu, in, cpu.fx.status, sizeof(uint16_t));
    } else {
        SetRegister(cpu, OffsetOf(RAX), cpu.fx.status);
    }
}

// ---- The environment ---------------------------------------------------------------------------
//
// Seven fields of 16 or 32 bits, and for FNSAVE and FRSTOR the stack behind them. Selectors are
// stored as 0, as recent processors do. In real mode the pointers have their bits from 16 on in the
// next field, from bit 12 on.

enum Field { kControl, kStatus, kTags, kInstruction, kOpcode, kData, kDataHigh, kFields };
constexpr unsigned kMaxSavedBytes = kFields * sizeof(uint32_t) + kStackSize * kFloatBytes;
enum Tag : uint32_t { kValid, kZero, kSpecial, kEmpty };

unsigned FieldBytes(const Instruction& in) {
    // A 64-bit operand size still uses the 32-bit layout.
    return std::min<unsigned>(in.operandBytes, sizeof(uint32_t));
}
unsigned SavedBytes(const Instruction& in, bool withStack) {
    // 14 or 28 bytes, and with the stack 94 or 108.
    return kFields * FieldBytes(in) + (withStack ? kStackSize * kFloatBytes : 0);
}

Tag TagOf(const FXImage& fx, unsigned number) {
    const FXImage::Float& value = PhysicalRegister(fx, number);
    const uint16_t exponent = value.exponent & kMaxExponent;
    // The image has just one bit per physical register, set when in use; the kind of value has to
    // be worked out from its contents.
    if ((fx.tags >> number & 1) == 0) {
        return kEmpty;
    }
    if (exponent == 0 && value.significand == 0) {
        return kZero;
    }
    // Denormals, infinities, NaNs and values without the leading one bit are special. 1.0, with
    // exponent 0x3FFF and the top significand bit set, is valid.
    return exponent == 0 || exponent == kMaxExponent || value.significand >> 63 == 0 ? kSpecial
                                                                                     : kValid;
}

template <bool kWithStack>
void StoreEnvironment(CPU& cpu, const Instruction& in) {
    constexpr uint32_t kReserved = 0xFFFF0000;
    CheckAvailable(cpu);
    FXImage& fx = cpu.fx;
    const auto instruction = static_cast<uint32_t>(fx.instruction);
    const auto data = static_cast<uint32_t>(fx.data);
    // With 16-bit fields only the lower halves are copied out, which drops the reserved ones and,
    // outside real mode, the opcode.
    uint32_t fields[kFields] = {kReserved | fx.control,
                                kReserved | fx.status,
                                kReserved,
                                instruction,
                                uint32_t{fx.opcode} << 16,
                                data,
                                kReserved};
    for (unsigned number = 0; number < kStackSize; number++) {
        fields[kTags] |= TagOf(fx, number) << 2 * number;
    }
    if (cpu.mode.isReal) {
        fields[kInstruction] |= kReserved;
        // An instruction pointer of 0x12345 is split into 0x2345 in the field before and 0x1000
        // here, above the 11 bits of the opcode.
        fields[kOpcode] = instruction >> 16 << 12 | fx.opcode;
        fields[kData] |= kReserved;
        fields[kDataHigh] = data >> 16 << 12;
    }
    uint8_t saved[kMaxSavedBytes];
    for (unsigned i = 0; i < kFields; i++) {
        memcpy(saved + i * FieldBytes(in), &fields[i], FieldBytes(in));
    }
    for (unsigned i = 0; i < kStackSize; i++) {
        memcpy(saved + SavedBytes(in, false) + i * kFloatBytes, &fx.stack[i], kFloatBytes);
    }
    // Written before the state is changed below, so a fault leaves the unit intact and the
    // instruction can be repeated.
    WriteBytes(cpu, in.segment, AddressOf(cpu, in), saved, SavedBytes(in, kWithStack));
    if (kWithStack) {
        Initialize(fx);
    } else {
        // The flags stay in the status, but with everything masked nothing is pending, and
        // Normalize clears the summary bits.
        fx.control |= kExceptions;
        Normalize(fx);
    }
}

template <bool kWithStack>
void LoadEnvironment(CPU& cpu, const Instruction& in) {
    CheckAvailable(cpu);
    CheckMathFault(cpu);
    uint8_t saved[kMaxSavedBytes];
    ReadBytes(cpu, in.segment, AddressOf(cpu, in), saved, SavedBytes(in, kWithStack));
    // Zeroed because 16-bit fields fill only the lower halves.
    uint32_t fields[kFields] = {};
    for (unsigned i = 0; i < kFields; i++) {
        memcpy(&fields[i], saved + i * FieldBytes(in), FieldBytes(in));
    }
    FXImage& fx = cpu.fx;
    // Before the new status is assigned, since SetTop needs the old top. Without a stack in
    // memory, the registers thus keep their physical places under the new top.
    SetTop(fx, (fields[kStatus] & kTop) >> kTopShift);
    fx.control = static_cast<uint16_t>(fields[kControl]);
    fx.status = static_cast<uint16_t>(fields[kStatus]);
    fx.tags = 0;
    for (unsigned number = 0; number < kStackSize; number++) {
        // Two bits shrink to one, empty or not: 0xFFFC leaves only register 0 in use, so the tags
        // become 0x01. Tags go by physical number, while the stack copied below is in order from
        // the top.
        fx.tags |= static_cast<uint8_t>(((fields[kTags] >> 2 * number & 3) != kEmpty) << number);
        if (kWithStack) {
            memcpy(&fx.stack[number], saved + SavedBytes(in, false) + number * kFloatBytes,
                   kFloatBytes);
        }
    }
    const auto pointerAt = [&](Field field) {
        // Joins what StoreEnvironment split: 0x2345 and 0x11E8 give 0x12345.
        return cpu.mode.isReal ? (fields[field] & UINT16_MAX) | fields[field + 1] >> 12 << 16
                               : fields[field];
    };
    fx.instruction = pointerAt(kInstruction);
    fx.data = pointerAt(kData);
    fx.opcode = static_cast<uint16_t>(cpu.mode.isReal ? fields[kOpcode] : fields[kOpcode] >> 16);
    Normalize(fx);
}

// ---- FXSAVE and FXRSTOR ------------------------------------------------------------------------

// Checks the whole image, and returns how much of it counts in this mode.
unsigned CheckImage(CPU& cpu, const Instruction& in, Access access) {
    CheckAvailable(cpu);
    // The linear address has to be aligned, so the segment's base counts as well as the offset.
    if (Linearize(cpu, in.segment, AddressOf(cpu, in), sizeof(FXImage), access) %
            alignof(FXImage) !=
        0) {
        Raise(kGeneralProtection);
    }
    CheckAccess(cpu, in.segment, AddressOf(cpu, in), sizeof(FXImage), access);
    // Outside 64-bit mode the part that counts ends after XMM7.
    return offsetof(FXImage, xmm) + (cpu.Is64Bit() ? 16 : 8) * sizeof(FXImage::XMM);
}

// Without REX.W the pointers have 32 bits and a selector.
void FitPointers(const Instruction& in, FXImage* image) {
    const unsigned bytes = std::max<unsigned>(in.operandBytes, sizeof(uint32_t));
    image->instruction = Truncate(image->instruction, bytes);
    image->data = Truncate(image->data, bytes);
}

void SaveImage(CPU& cpu, const Instruction& in) {
    const unsigned bytes = CheckImage(cpu, in, Access::Write);
    // A copy, so that shortening the pointers doesn't affect the unit's own state.
    FXImage image = cpu.fx;
    FitPointers(in, &image);
    WriteBytes(cpu, in.segment, AddressOf(cpu, in), &image, bytes);
}

void RestoreImage(CPU& cpu, const Instruction& in) {
    const unsigned bytes = CheckImage(cpu, in, Access::Read);
    // Starts from the current state, so XMM8 to XMM15 survive when only the shorter part is read.
    FXImage image = cpu.fx;
    ReadBytes(cpu, in.segment, AddressOf(cpu, in), &image, bytes);
    // Checked while the image is still a local copy; a refused one changes nothing in the unit.
    if ((image.mxcsr & ~kMXCSRKnown) != 0) {
        Raise(kGeneralProtection);
    }
    FitPointers(in, &image);
    LoadFXImage(cpu, image);
}

// ---- The rows ----------------------------------------------------------------------------------

template <unsigned kBytes>
constexpr Chooser kFrom = Stepping<ComputeFromMemory<kBytes>>;
template <unsigned kBytes>
constexpr Chooser kTo = Stepping<ComputeToMemory<kBytes>>;
template <uint8_t kForms>
constexpr Chooser kSome = Stepping<Compute<kForms>>;
constexpr Chooser kAll = kSome<0xFF>;
// AddX87Rows makes no row for such an entry.
constexpr Chooser kNone = nullptr;

// By opcode from D8 on, and by the ModRM byte's middle field.
// clang-format off
constexpr Chooser kMemoryForms[8][8] = {
    {kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>},
    {kFrom<4>, kNone,    kTo<4>,   kTo<4>,   Stepping<LoadEnvironment<false>>,
     Stepping<LoadControl>, Stepping<StoreEnvironment<false>>, Stepping<StoreControl>},
    {kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>, kFrom<4>},
    {kFrom<4>, kTo<4>,   kTo<4>,   kTo<4>,   kNone,    kFrom<10>, kNone,   kTo<10>},
    {kFrom<8>, kFrom<8>, kFrom<8>, kFrom<8>, kFrom<8>, kFrom<8>, kFrom<8>, kFrom<8>},
    {kFrom<8>, kTo<8>,   kTo<8>,   kTo<8>,   Stepping<LoadEnvironment<true>>,
     kNone, Stepping<StoreEnvironment<true>>, Stepping<StoreStatus>},
    {kFrom<2>, kFrom<2>, kFrom<2>, kFrom<2>, kFrom<2>, kFrom<2>, kFrom<2>, kFrom<2>},
    {kFrom<2>, kTo<2>,   kTo<2>,   kTo<2>,   kFrom<10>, kFrom<8>, kTo<10>, kTo<8>},
};
constexpr Chooser kRegisterFormsOf[8][8] = {
    {kAll, kAll,  kAll,        kAll,        kAll,                  kAll,        kAll,  kAll},
    {kAll, kAll,  kSome<0x01>, kNone,       kSome<0x33>,           kSome<0x7F>, kAll,  kAll},
    {kAll, kAll,  kAll,        kAll,        kNone,                 kSome<0x02>, kNone, kNone},
    {kAll, kAll,  kAll,        kAll,        Stepping<Control>,     kAll,        kAll,  kNone},
    {kAll, kAll,  kNone,       kNone,       kAll,                  kAll,        kAll,  kAll},
    {kAll, kNone, kAll,        kAll,        kAll,                  kAll,        kNone, kNone},
    {kAll, kAll,  kNone,       kSome<0x02>, kAll,                  kAll,        kAll,  kAll},
    {kAll, kNone, kNone,       kNone,       Stepping<StoreStatus>, kAll,        kAll,  kNone},
};
// clang-format on

}  // namespace

FXImage InitialFXImage() {
    // The fields not named are zero, so the top is 0 and all registers are empty.
    return {.control = kX87InitialControl, .mxcsr = kMXCSRInitial, .mxcsrMask = kMXCSRKnown};
}

void LoadFXImage(CPU& cpu, const FXImage& image) {
    FXImage& fx = cpu.fx = image;
    fx.reserved = 0;
    // The mask describes the processor, so the image's value is ignored.
    fx.mxcsrMask = kMXCSRKnown;
    for (FXImage::Float& value : fx.stack) {
        std::ranges::fill(value.reserved, 0);
    }
    std::ranges::fill(fx.unused, 0);
    Normalize(fx);
}

void CheckMathFault(const CPU& cpu) {
    if (PendingExceptions(cpu.fx) != 0) {
        Raise(kMathFault);
    }
}

uint64_t GetMMX(const CPU& cpu, unsigned number) {
    return PhysicalRegister(cpu.fx, number).significand;
}

void EnterMMX(CPU& cpu) {
    // With the top at 0, array index and physical number agree, which SetMMX relies on.
    SetTop(cpu.fx, 0);
    cpu.fx.tags = UINT8_MAX;
}

void SetMMX(CPU& cpu, unsigned number, uint64_t value) {
    EnterMMX(cpu);
    // The exponent and sign become all ones, as on a real processor, so x87 code sees a NaN or an
    // infinity there.
    cpu.fx.stack[number % kStackSize] = {.significand = value, .exponent = UINT16_MAX};
}

void AddX87Rows(Rows& rows) {
    for (uint32_t number = 0; number < 8; number++) {
        for (int digit = 0; digit < 8; digit++) {
            if (const Chooser choose = kMemoryForms[number][digit]) {
                // D9 is odd too, but its /1 entry is empty, which leaves DB, DD and DF.
                const bool isFISTTP = digit == 1 && number % 2 != 0;
                rows.push_back({kFirstOpcode + number, digit, kOnlyMemory, choose,
                                isFISTTP ? kFeatureSSE3 : 0});
            }
            if (const Chooser choose = kRegisterFormsOf[number][digit]) {
                rows.push_back({kFirstOpcode + number, digit, kOnlyRegister, choose});
            }
        }
    }
    rows.insert(rows.end(), {
                                {0x9B, kAnyDigit, 0, Stepping<Wait>},
                                {0x0FAE, 0, kOnlyMemory | kVector, Stepping<SaveImage>},
                                {0x0FAE, 1, kOnlyMemory | kVector, Stepping<RestoreImage>},
                            });
}

}  // namespace soft
