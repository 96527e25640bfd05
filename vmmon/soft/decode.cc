// From bytes to instruction records.
#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>

#include "lib/panic/panic.h"
#include "vmmon/soft/instructions/instructions.h"

namespace soft {
namespace {

constexpr uint8_t kEscape = 0x0F;
constexpr uint8_t kFirstLongEscape = 0x38;  // behind the other
constexpr uint8_t kSecondLongEscape = 0x3A;
constexpr uint8_t kOperandSizePrefix = 0x66;
constexpr uint8_t kAddressSizePrefix = 0x67;
constexpr uint8_t kLockPrefix = 0xF0;
constexpr uint8_t kRepeatUnequalPrefix = 0xF2;
constexpr uint8_t kRepeatPrefix = 0xF3;
constexpr uint8_t kSegmentPrefixes[kSegments] = {0x26, 0x2E, 0x36, 0x3E, 0x64, 0x65};
constexpr uint8_t kRex = 0x40;
constexpr uint8_t kRexB = 1 << 0;
constexpr uint8_t kRexX = 1 << 1;
constexpr uint8_t kRexR = 1 << 2;
constexpr uint8_t kRexW = 1 << 3;
constexpr unsigned kModRegister = 3;

bool Has(const Row& row, uint32_t trait) { return (row.traits & trait) == trait; }
bool HasModRM(const Row& row) { return row.digit != kAnyDigit || Has(row, kModRM); }

// ---- The table ---------------------------------------------------------------------------------

// What chooses among the rows of an opcode.
constexpr uint8_t kVectorPrefixes[] = {0, kOperandSizePrefix, kRepeatPrefix, kRepeatUnequalPrefix};
struct Form {
    bool is64Bit;
    unsigned prefix;  // an index of kVectorPrefixes
    unsigned digit;
    bool inMemory;
};

// Where the opcodes behind 0F, 0F 38 and 0F 3A begin.
constexpr unsigned kEscaped = 0x100;
constexpr unsigned kFirstLong = 0x200;
constexpr unsigned kSecondLong = 0x300;

// An opcode's part is filled in when the first such instruction is decoded: the whole takes longer
// than many a small guest.
class Table {
  public:
    Table();

    // Opcodes behind an escape count from kEscaped and its like on.
    bool TakesModRM(unsigned opcode) const { return takesModRM_[opcode]; }
    const Row* Find(unsigned opcode, const Form& form) {
        if (!isFilled_[opcode].load(std::memory_order_acquire)) {
            Fill(opcode);
        }
        const uint16_t number = numbers_[opcode][IndexOf(form)];
        return number == 0 ? nullptr : &rows_[number - 1];
    }

  private:
    static constexpr unsigned kOpcodes = 1024;
    static constexpr unsigned kForms = 128;
    static unsigned IndexOf(const Form& form) {
        return form.is64Bit << 6 | form.prefix << 4 | form.digit << 1 | form.inMemory;
    }
    static Form FormAt(unsigned index) {
        return {index >> 6 != 0, index >> 4 & 3, index >> 1 & 7, (index & 1) != 0};
    }
    static bool Covers(const Row& row, const Form& form);
    static unsigned FirstOpcode(const Row& row) {
        const uint32_t escapes = WithoutPrefix(row.opcode) >> 8;
        return (row.opcode & 0xFF) | (escapes == 0                                   ? 0
                                      : escapes == kEscape                           ? kEscaped
                                      : escapes == (kEscape << 8 | kFirstLongEscape) ? kFirstLong
                                                                                     : kSecondLong);
    }
    static bool Covers(const Row& row, unsigned opcode) {
        const unsigned first = FirstOpcode(row);
        return first <= opcode && opcode < first + (Has(row, kInOpcode) ? 8 : 1);
    }
    void Fill(unsigned opcode);

    const Rows& rows_ = AllRows();
    bool takesModRM_[kOpcodes] = {};
    std::mutex lock_;  // around filling
    std::atomic<bool> isFilled_[kOpcodes] = {};
    // Of rows, from 1 on. Static, because the constructor would have to touch all of it.
    static inline constinit uint16_t numbers_[kOpcodes][kForms] = {};
};

bool Table::Covers(const Row& row, const Form& form) {
    return !Has(row, form.is64Bit ? kNot64 : kOnly64) &&
           !Has(row, form.inMemory ? kOnlyRegister : kOnlyMemory) &&
           (!Has(row, kVector) || kVectorPrefixes[form.prefix] == PrefixOf(row.opcode)) &&
           (row.digit == kAnyDigit || row.digit == static_cast<int>(form.digit));
}

Table::Table() {
    for (const Row& row : rows_) {
        for (unsigned opcode = FirstOpcode(row); Covers(row, opcode); opcode++) {
            takesModRM_[opcode] = HasModRM(row);
        }
    }
}

void Table::Fill(unsigned opcode) {
    const std::scoped_lock hold(lock_);
    if (isFilled_[opcode].load(std::memory_order_relaxed)) {
        return;
    }
    for (size_t i = 0; i < rows_.size(); i++) {
        for (unsigned index = 0; index < kForms && Covers(rows_[i], opcode); index++) {
            if (Covers(rows_[i], FormAt(index))) {
                VERIFY(numbers_[opcode][index] == 0);
                numbers_[opcode][index] = static_cast<uint16_t>(i + 1);
            }
        }
    }
    isFilled_[opcode].store(true, std::memory_order_release);
}

Table& GetTable() {
    static Table table;
    return table;
}

// ---- One instruction ---------------------------------------------------------------------------

template <Vector kFault>
void Refuse(CPU& cpu, const Instruction& in) {
    cpu.current = &in;
    Raise(kFault);
}

class Decoder {
  public:
    Decoder(std::span<const uint8_t> bytes, unsigned start, Mode mode, Instruction* in)
        : bytes_(bytes), start_(start), next_(start), mode_(mode), in_(*in) {}

    Decoded Run();

  private:
    bool Is64Bit() const { return mode_.codeBytes == 8; }
    // Zeros come after the last byte; Run finds out in the end.
    uint8_t TakeByte() { return next_++ < bytes_.size() ? bytes_[next_ - 1] : 0; }
    int64_t TakeSigned(unsigned bytes);
    uint8_t TakePrefixes();  // and the byte behind them
    const Row* TakeOpcode();
    unsigned OperandBytes(const Row& row) const;
    uint8_t RegisterOffset(unsigned number, uint8_t rexBit, bool isByte) const;
    void TakeAddress16();
    void TakeAddress();
    void SetBase(unsigned reg);
    void TakeImmediate(const Row& row);
    void AddLength();
    Handler ChooseHandler(const Row& row) const;

    const std::span<const uint8_t> bytes_;
    const unsigned start_;
    unsigned next_;
    const Mode mode_;
    Instruction& in_;

    uint8_t rex_ = 0;
    bool otherOperandSize_ = false;
    bool otherAddressSize_ = false;
    bool locked_ = false;
    bool hasSegment_ = false;
};

int64_t Decoder::TakeSigned(unsigned bytes) {
    uint64_t value = 0;
    for (unsigned i = 0; i < bytes; i++) {
        value |= uint64_t{TakeByte()} << 8 * i;
    }
    const unsigned unused = 64 - 8 * bytes;
    return bytes == 0 ? 0 : static_cast<int64_t>(value << unused) >> unused;
}

uint8_t Decoder::TakePrefixes() {
    for (;;) {
        const uint8_t byte = TakeByte();
        if (Is64Bit() && (byte & 0xF0) == kRex) {
            rex_ = byte;
            continue;
        }
        if (byte == kOperandSizePrefix) {
            otherOperandSize_ = true;
        } else if (byte == kAddressSizePrefix) {
            otherAddressSize_ = true;
        } else if (byte == kLockPrefix) {
            locked_ = true;
        } else if (byte == kRepeatPrefix || byte == kRepeatUnequalPrefix) {
            in_.repeat = byte == kRepeatPrefix ? Repeat::WhileEqual : Repeat::WhileUnequal;
        } else if (const auto* const prefix = std::ranges::find(kSegmentPrefixes, byte);
                   prefix != std::end(kSegmentPrefixes)) {
            const auto name = static_cast<SegmentName>(prefix - kSegmentPrefixes);
            if (!Is64Bit() || name >= FS) {
                in_.segment = name;
                hasSegment_ = true;
            }
        } else {
            return byte;
        }
        rex_ = 0;  // it only counts right before the opcode
    }
}

const Row* Decoder::TakeOpcode() {
    Table& table = GetTable();
    unsigned opcode = TakePrefixes();
    if (opcode == kEscape) {
        const uint8_t second = TakeByte();
        opcode = second == kFirstLongEscape    ? kFirstLong | TakeByte()
                 : second == kSecondLongEscape ? kSecondLong | TakeByte()
                                               : kEscaped | second;
    }
    in_.opcode = static_cast<uint8_t>(opcode);
    if (table.TakesModRM(opcode)) {
        in_.modRM = TakeByte();
        in_.inMemory = in_.modRM >> 6 != kModRegister;
    }
    const unsigned prefix =
        in_.repeat != Repeat::None ? 1 + static_cast<unsigned>(in_.repeat) : otherOperandSize_;
    return table.Find(opcode, {Is64Bit(), prefix, DigitOf(in_), in_.inMemory});
}

unsigned Decoder::OperandBytes(const Row& row) const {
    if (Has(row, kByte)) {
        return 1;
    }
    if ((rex_ & kRexW) != 0 || (Is64Bit() && Has(row, kNear))) {
        return 8;
    }
    if ((!Has(row, kVector) || Has(row, kSized)) && (mode_.codeBytes == 2) != otherOperandSize_) {
        return 2;
    }
    return Is64Bit() && Has(row, kStack) ? 8 : 4;
}

// Without a REX prefix, the bytes 4 to 7 are AH to BH.
uint8_t Decoder::RegisterOffset(unsigned number, uint8_t rexBit, bool isByte) const {
    if (isByte && rex_ == 0 && number >= RSP) {
        return OffsetOf(number - RSP) + 1;
    }
    return OffsetOf(number | ((rex_ & rexBit) != 0 ? R8 : 0));
}

void Decoder::SetBase(unsigned reg) {
    in_.rm = OffsetOf(reg);
    if (!hasSegment_ && (reg == RSP || reg == RBP)) {
        in_.segment = SS;
    }
}

void Decoder::TakeAddress16() {
    constexpr uint8_t kBases[] = {RBX, RBX, RBP, RBP, RSI, RDI, RBP, RBX};
    constexpr unsigned kWithIndex = 4;
    constexpr unsigned kDirect = 6;
    const unsigned mod = in_.modRM >> 6;
    const unsigned rm = in_.modRM & 7;
    const bool isDirect = mod == 0 && rm == kDirect;
    SetBase(isDirect ? kZeroRegister : kBases[rm]);
    if (rm < kWithIndex) {
        in_.index = OffsetOf(rm % 2 == 0 ? RSI : RDI);
    }
    in_.displacement = static_cast<int32_t>(TakeSigned(isDirect ? 2 : mod));
}

void Decoder::TakeAddress() {
    const unsigned mod = in_.modRM >> 6;
    unsigned base = in_.modRM & 7;
    const bool hasSIB = base == RSP;
    if (hasSIB) {
        const uint8_t sib = TakeByte();
        base = sib & 7;
        if (const uint8_t index = RegisterOffset(sib >> 3 & 7, kRexX, false);
            index != OffsetOf(RSP)) {
            in_.index = index;
            in_.scale = sib >> 6 & 3;
        }
    }
    const bool isDirect = mod == 0 && base == RBP;
    SetBase(!isDirect              ? RegisterAt(RegisterOffset(base, kRexB, false))
            : Is64Bit() && !hasSIB ? kRIPRegister
                                   : kZeroRegister);
    in_.displacement = static_cast<int32_t>(TakeSigned(isDirect || mod == 2 ? 4 : mod));
}

void Decoder::TakeImmediate(const Row& row) {
    const unsigned bytes = Has(row, kImm16)       ? 2
                           : Has(row, kImm8)      ? 1
                           : Has(row, kImm32)     ? std::min<unsigned>(in_.operandBytes, 4)
                           : Has(row, kImmFull)   ? in_.operandBytes
                           : Has(row, kImmOffset) ? in_.addressBytes
                                                  : 0;
    in_.immediate = bytes == 0 ? 1 : TakeSigned(bytes);
    if (Has(row, kImmFar) || Has(row, kImm16 | kImm8)) {
        in_.displacement = static_cast<int32_t>(TakeSigned(Has(row, kImmFar) ? 2 : 1));
    }
}

// An address relative to RIP counts from the instruction's end, and the register from the block's
// start.
void Decoder::AddLength() {
    int64_t displacement = int64_t{in_.displacement} + next_;
    if (displacement > INT32_MAX) {
        in_.index = OffsetOf(kBiasRegister);
        displacement -= static_cast<int64_t>(kBias);
    }
    in_.displacement = static_cast<int32_t>(displacement);
}

// Null for an invalid instruction.
Handler Decoder::ChooseHandler(const Row& row) const {
    if ((locked_ && !in_.inMemory) || (Has(row, kProtected) && mode_.isReal) ||
        (row.feature & mode_.missing) != 0) {
        return nullptr;
    }
    const Place place = locked_ ? Place::Locked : in_.inMemory ? Place::Memory : Place::Register;
    const Handler handler = row.choose(in_.operandBytes, place);
    return handler != nullptr && Has(row, kPrivileged) && !mode_.isPrivileged
               ? Refuse<kGeneralProtection>
               : handler;
}

Decoded Decoder::Run() {
    in_ = {.rm = OffsetOf(RAX), .index = OffsetOf(kZeroRegister), .segment = DS};
    const Row* const row = TakeOpcode();
    if (row != nullptr) {
        in_.addressBytes = !otherAddressSize_ ? mode_.codeBytes : mode_.codeBytes == 4 ? 2 : 4;
        in_.operandBytes = static_cast<uint8_t>(OperandBytes(*row));
        in_.inMemory = in_.inMemory && !Has(*row, kIgnoresMod);
        const bool isByte = Has(*row, kByte);
        if (HasModRM(*row)) {
            in_.reg = RegisterOffset(DigitOf(in_), kRexR, isByte);
        }
        if (in_.inMemory) {
            in_.addressBytes == 2 ? TakeAddress16() : TakeAddress();
        } else if (HasModRM(*row) || Has(*row, kInOpcode)) {
            in_.rm = RegisterOffset((HasModRM(*row) ? in_.modRM : in_.opcode) & 7, kRexB,
                                    isByte || Has(*row, kByteSource));
        }
        TakeImmediate(*row);
        if (in_.rm == OffsetOf(kRIPRegister)) {
            AddLength();
        }
        in_.handler = ChooseHandler(*row);
    }
    in_.start = static_cast<uint8_t>(start_);
    in_.end = static_cast<uint8_t>(next_);
    if (next_ > bytes_.size() && bytes_.size() - start_ < kMaxInstructionBytes) {
        return Decoded::Truncated;
    }
    if (next_ - start_ > kMaxInstructionBytes) {
        in_.end = static_cast<uint8_t>(start_ + kMaxInstructionBytes);
        in_.handler = Refuse<kGeneralProtection>;
        return Decoded::EndsBlock;
    }
    if (in_.handler == nullptr) {
        in_.handler = Refuse<kInvalidOpcode>;
        return Decoded::EndsBlock;
    }
    return Has(*row, kEnds) ? Decoded::EndsBlock : Decoded::GoesOn;
}

}  // namespace

const Rows& AllRows() {
    static const Rows& all = *[] {  // virtual CPUs may run until the process ends
        auto* const rows = new Rows;
        for (const auto add : {AddIntegerRows, AddBranchRows, AddStringRows, AddSSERows, AddX87Rows,
                               AddSegmentRows, AddTransferRows, AddControlRows}) {
            add(*rows);
        }
        return rows;
    }();
    return all;
}

Decoded Decode(std::span<const uint8_t> bytes, unsigned start, Mode mode, Instruction* in) {
    return Decoder(bytes, start, mode, in).Run();
}

bool IsRefused(const Instruction& in) {
    return in.handler == Refuse<kInvalidOpcode> || in.handler == Refuse<kGeneralProtection>;
}

}  // namespace soft
